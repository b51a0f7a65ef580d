/*
 * Gates the bins of a spectrum in frames of 1024 samples that overlap by half. Core collects input
 * and plays the hop that was finished before; at each full hop, ProcessFrame transforms the last
 * two hops, applies the gains and adds the result to the tail of the frame before. A sample plays
 * two hops after it came in, which is kDelay. The channels share m_aRe and m_aIm as work space, so
 * they must run one after another.
 */
#include "effects/dynamics/SpectralGate.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CSpectralGate::CSpectralGate(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames),
      m_vChannels(size_t(lInputs == lOutputs && (lInputs == 1 || lInputs == 2)
                             ? lInputs
                             : throw std::invalid_argument("configuration issue")))
{
    Vec::Hann(m_aHann, kSize, true);
    // A cleared window keeps the output silent until Coefficients has run.
    Vec::Clear(m_aWindow, kSize);
}

long CSpectralGate::Coefficients(float fThreshold, float fBelow, float fAbove, float fSpeed, float fCentre,
                                 float fCentreMod, float fWidth, float fWidthMod, float fLow, float fHigh, float fGain,
                                 float fFs)
{
    CRangeCheck clamp;
    const auto level = [&](float fDB) { return GainFromDb(clamp(fDB, -100.0f, 20.0f)); };
    fFs = clamp(fFs, 11000.0f, 400000.0f);
    // A bin is twice the plain sum
    const float fMagnitude = float(kSize) * GainFromDb(clamp(fThreshold, -100.0f, 0.0f) + 6.0f);
    // Squared, so that ProcessFrame can compare powers without a root. For -30 dB, 1024 times the
    // gain of -24 dB is about 64.6, squared about 4175.
    m_fThreshold = fMagnitude * fMagnitude;
    m_fBelow = level(fBelow);
    m_fAbove = level(fAbove);
    m_fLow = level(fLow);
    m_fHigh = level(fHigh);
    // The phase covers 2 in a cycle and moves once in kSize / 2 frames, hence kSize. 0.5 Hz at 48
    // kHz gives 0.0107 a hop, so a cycle takes 187.5 hops, or 2 s.
    m_fPhaseStep = float(kSize) * clamp(fSpeed, 0.01f, 2.0f) / fFs;
    constexpr float kBinsPerPercent = 0.01f * float(kSize);
    fCentre = clamp(fCentre, 0.0f, 100.0f);
    fWidth = 0.5f * clamp(fWidth, 0.0f, 100.0f);
    m_fLowerEdge = 1.0f + kBinsPerPercent * (fCentre - fWidth);
    m_fUpperEdge = 1.0f + kBinsPerPercent * (fCentre + fWidth);
    m_fCentreMod = 0.5f * kBinsPerPercent * clamp(fCentreMod, 0.0f, 100.0f);
    m_fWidthMod = 0.5f * kBinsPerPercent * clamp(fWidthMod, 0.0f, 100.0f);
    // Starts from the plain m_aHann, so that repeated calls don't pile up gain.
    Vec::Scale(m_aHann, GainFromDb(clamp(fGain, -20.0f, 20.0f)) / float(2 * kSize), m_aWindow, kSize);
    m_lRegionGate = 2 * kSize;
    return clamp.Status();
}

void CSpectralGate::Reset()
{
    for (TChannel& channel : m_vChannels)
        channel = {};
}

void CSpectralGate::ProcessFrame(TChannel& channel)
{
    channel.m_fPhase += m_fPhaseStep;
    if (channel.m_fPhase >= 1.0f)
        channel.m_fPhase -= 2.0f;
    const float fSway = std::abs(channel.m_fPhase), fLower = m_fLowerEdge + fSway * (m_fCentreMod - m_fWidthMod),
                fUpper = m_fUpperEdge + fSway * (m_fCentreMod + m_fWidthMod);
    // Splits bins 1 to 511 without gap or overlap: below lFirst, from lFirst up to lAbove, and
    // from lAbove on.
    const long lLast = kHop - 1, lFirst = std::clamp(long(fLower), 1L, lLast), lEnd = std::min(long(fUpper), lLast),
               lAbove = std::clamp(long(fUpper), 1L, lLast);

    for (long i = 0; i < kHop; ++i) {
        m_aRe[i] = channel.m_aIn[2 * i];
        m_aIm[i] = channel.m_aIn[2 * i + 1];
    }
    const DSPSplitComplex spectrum = { m_aRe, m_aIm };
    m_FFT.FwdFFT_R_IP(&spectrum);
    // In this packed format m_aIm[0] holds the real Nyquist bin. It gets the upper gain here and
    // is put back later, because the scaling of the low bins also hits index 0.
    const float fNyquist = m_aIm[0] * m_fHigh, fThreshold = m_fThreshold, fBelow = m_fBelow, fAbove = m_fAbove;
    for (long k = lFirst; k < lEnd; ++k) {
        const float fGain = m_aRe[k] * m_aRe[k] + m_aIm[k] * m_aIm[k] < fThreshold ? fBelow : fAbove;
        m_aRe[k] *= fGain;
        m_aIm[k] *= fGain;
    }
    for (float* p : { m_aRe, m_aIm }) {
        Vec::Scale(p, m_fLow, p, Vec::TLen(lFirst));
        Vec::Scale(p + lAbove, m_fHigh, p + lAbove, Vec::TLen(kHop - lAbove));
    }
    m_aIm[0] = fNyquist;
    m_FFT.InvFFT_R_IP(&spectrum);

    for (long i = 0; i < kHop / 2; ++i) {
        const long j = i + kHop / 2;
        channel.m_aOut[2 * i] = channel.m_aTail[2 * i] + m_aRe[i] * m_aWindow[2 * i];
        channel.m_aOut[2 * i + 1] = channel.m_aTail[2 * i + 1] + m_aIm[i] * m_aWindow[2 * i + 1];
        channel.m_aTail[2 * i] = m_aRe[j] * m_aWindow[2 * j];
        channel.m_aTail[2 * i + 1] = m_aIm[j] * m_aWindow[2 * j + 1];
    }
}

void CSpectralGate::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    TChannel& channel = m_vChannels[lChannel];
    for (long i = 0; i < lFrames;) {
        const long n = std::min(lFrames - i, kHop - channel.m_lPosition);
        // Input is taken before output is written, so pIn and pOut may be the same buffer.
        std::copy_n(pIn + i, n, channel.m_aIn + kHop + channel.m_lPosition);
        std::copy_n(channel.m_aOut + channel.m_lPosition, n, pOut + i);
        channel.m_lPosition += n;
        i += n;
        if (channel.m_lPosition == kHop) {
            channel.m_lPosition = 0;
            ProcessFrame(channel);
            // Has to wait until ProcessFrame has used the older hop, which this overwrites.
            std::copy_n(channel.m_aIn + kHop, kHop, channel.m_aIn);
        }
    }
}

long CSpectralGate::OnProcess(TProcessInfo* pInfo)
{
    Independent_Channel_Processing(pInfo);
    return pInfo->m_lFrames;
}
}
