/*
 * Adds deeper tones made from the input. Two bands each pick out a frequency region of the mono
 * sum, count its zero crossings to drive a slower square wave, give that the region's loudness and
 * filter it. OnProcess weights both bands, sums them in m_aSub and adds this same signal to every
 * output beside the dry sound.
 */
#include "effects/distortion/SubBass.h"
#include "dsp/RangeCheck.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <stdexcept>

inline namespace vxdsp {

CSubBass::CSubBass(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_fRelease(SmoothingWeight(160.0f, fFs))
{
    if (lInputs < 1 || lInputs > 2 || lInputs != lOutputs)
        throw std::invalid_argument("configuration issue");
    for (CGlide* p : { &m_Dry, &m_High, &m_Low })
        p->SetLength(CGlide::Frames(20.0f, fFs));
}

long CSubBass::Coefficients(float fDry, float fFreqMix, float fRatioHigh, float fRatioLow, float fCenterHigh,
                            float fBandwidthHigh, float fCenterLow, float fBandwidthLow, float fWet)
{
    CRangeCheck clamp;
    const float fMix = 0.01f * clamp(fFreqMix, 0.0f, 100.0f), fLevel = 0.01f * clamp(fWet, 0.0f, 1000.0f);
    m_Dry.Set(0.01f * clamp(fDry, 0.0f, 100.0f));
    // The mix shares the wet level between the bands: at a mix of 25 and a wet level of 200, the
    // high band gets 0.5 and the low one 1.5.
    m_High.Set(fMix * fLevel);
    m_Low.Set((1.0f - fMix) * fLevel);
    m_HighBand.Set(clamp(fCenterHigh, 20.0f, 2000.0f), clamp(fBandwidthHigh, 0.1f, 2.0f), clamp(fRatioHigh, 1.0f, 8.0f),
                   m_fFs);
    m_LowBand.Set(clamp(fCenterLow, 20.0f, 2000.0f), clamp(fBandwidthLow, 0.1f, 2.0f), clamp(fRatioLow, 1.0f, 8.0f),
                  m_fFs);
    return clamp.Status();
}

void CSubBass::CBand::Set(float fCenter, float fBandwidth, float fRatio, float fFs)
{
    const auto region = [=](CTwoPole& filter, double dHz) {
        const double dAngle = 2.0 * M_PI * dHz / double(fFs);
        // The bandwidth is relative to the frequency: 1 at 100 Hz is about 100 Hz wide. The
        // divided region is thus narrower in hertz by the same ratio.
        filter.SetPoles(1.0 - 0.5 * dAngle * double(fBandwidth), dAngle);
    };
    region(m_Input, fCenter);
    region(m_Divided, fCenter / fRatio);
    m_LowPass.SetPrototype(2.0f * fCenter / fRatio, 1.2872, 0.4142, fFs); // critically damped
    m_lRatio = long(fRatio);
}

void CSubBass::CBand::Reset()
{
    for (CTwoPole* p : { &m_Input, &m_Divided, &m_LowPass })
        p->Reset();
    m_lCrossings = 0;
    m_fEnvelope = 0.0f;
    // These two change only by a flip of sign, so they have to start at something other than zero.
    m_fSign = m_fSquare = 1.0f;
}

void CSubBass::CBand::Run(const float* pIn, float* pOut, float fRelease, long lFrames)
{
    CBand b = *this; // in registers
    for (long i = 0; i < lFrames; ++i) {
        const float fRegion = b.m_Input.BandPass(pIn[i]), fLevel = std::abs(fRegion);
        // Rises at once with a peak and falls slowly, so the envelope bridges the dips within each
        // wave.
        b.m_fEnvelope = fLevel > b.m_fEnvelope ? fLevel : b.m_fEnvelope + fRelease * (fLevel - b.m_fEnvelope);
        // With an envelope of 0.4 and a positive sign, the region has to fall below -0.2. In
        // silence both sides are zero and nothing flips.
        if (fRegion * b.m_fSign < -0.5f * b.m_fEnvelope) { // small ripples don't count as crossings
            b.m_fSign = -b.m_fSign;
            // A wave crosses zero twice per period. At a ratio of 2 the square flips at every
            // second crossing, so its period is twice as long, an octave lower.
            if (++b.m_lCrossings >= b.m_lRatio) {
                b.m_lCrossings = 0;
                b.m_fSquare = -b.m_fSquare;
            }
        }
        pOut[i] = b.m_LowPass.LowPass(b.m_Divided.BandPass(b.m_fEnvelope * b.m_fSquare));
    }
    *this = b;
    // Checked once per block, after the state is written back. m_Divided needs no test of its own,
    // as it feeds m_LowPass.
    if (!std::isfinite(m_fEnvelope) || !m_Input.IsFinite() || !m_LowPass.IsFinite())
        Reset(); // NaN and infinity don't stay
}

void CSubBass::Reset()
{
    for (CGlide* p : { &m_Dry, &m_High, &m_Low })
        p->Jump();
    m_HighBand.Reset();
    m_LowBand.Reset();
}

long CSubBass::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    float** const ppIn = pInfo->m_ppInputs;
    if (m_lNumInputs == 2)
        Vec::Add(ppIn[0], ppIn[1], m_aIn, Vec::TLen(lFrames)); // not halved: songs rely on it
    else
        Vec::Copy(ppIn[0], m_aIn, Vec::TLen(lFrames));
    m_HighBand.Run(m_aIn, m_aTone, m_fRelease, lFrames);
    // Has to come before the low band runs, which reuses m_aTone. Scale starts m_aSub afresh and
    // the later Add builds on it.
    m_High.Next(lFrames).Scale(m_aTone, m_aSub, lFrames);
    m_LowBand.Run(m_aIn, m_aTone, m_fRelease, lFrames);
    m_Low.Next(lFrames).Add(m_aTone, m_aSub, lFrames);
    const TRamp dry = m_Dry.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        dry.Scale(ppIn[c], pInfo->m_ppOutputs[c], lFrames);
        Vec::Add(pInfo->m_ppOutputs[c], m_aSub, pInfo->m_ppOutputs[c], Vec::TLen(lFrames));
    }
    return lFrames;
}
}
