/*
 * Sends one or two channels through a swept peak filter and then through eight first-order allpass
 * stages. OnProcess lets FindPlaces turn the oscillator and the offset into sweep positions,
 * doubles the rate of sound and controls in high quality, runs one of the two sections and blends
 * its two results. The sections keep separate filter states, so a change of quality clears the one
 * that takes over. m_bStarts makes the first block after Reset begin at the set values instead of
 * gliding there.
 */
#include "effects/modulation/DovuvoduzPhaserFX.h"
#include "dsp/FastMath.h"
#include "effects/modulation/AllpassLanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// kOctaves is the base 2 logarithm of 1000, the ratio of the two ends.
static constexpr float kLowest = 20.0f, kOctaves = 9.9657843f; // the stages sweep from 20 Hz to 20 kHz

CDovuvoduzPhaserFX::TSection::TSection(float fFs, long lChannels, long lMaxFrames)
    : m_ProcData(lMaxFrames, fFs, 1L),
      m_Peak(m_ProcData, std::max(lChannels, 1L), eType_StateVarTV_Peak, { .m_bOversample = true }),
      m_vCutoff(size_t(lMaxFrames))
{
    // Slot 0 keeps this buffer for good, and Run refills it for each block. The resonance in slot
    // 1 is handed over anew by every Run.
    m_Peak.SetModulation(0, m_vCutoff.data());
    m_Peak.SetDrive(0.0f);
}

void CDovuvoduzPhaserFX::TSection::Reset()
{
    m_Peak.Reset();
    std::fill_n(m_avState, kStages, TFloat4{});
}

// The peak keeps away from both ends of the sweep
static float CutoffOfPlace(float fPlace)
{
    // Works on the distance from the middle. Up to 0.65 the place is unchanged, so 0.75 stays
    // 0.75; beyond that it flattens, and the two pieces meet at 0.65. Place 1 becomes about 0.94
    // and place 0 about 0.06.
    const float u = 2.0f * fPlace - 1.0f, f = std::abs(u);
    const float g = f < 0.65f ? f : 1.0056852f - 2.5f * ExactExp2(-4.3280851f * f); // e to the power of -3f
    return 0.5f + 0.5f * (u < 0.0f ? -g : g);
}

// Runs the peak filter in place. ppPlaces: positions of the sweep, 0 to 1. pPeak and pPhased get half the sum of the
// channels behind the peak filter and behind the stages.
void CDovuvoduzPhaserFX::TSection::Run(float* const* ppChannels, long lChannels, const float* const* ppPlaces,
                                       const float* pResonance, float* pPeak, float* pPhased, long lFrames)
{
    m_ProcData.BeginBlock(lFrames);
    // The peak filter has one cutoff for both channels, taken from the first channel's place. The
    // stages below follow each channel's own place.
    for (long i = 0; i < lFrames; ++i)
        m_vCutoff[i] = CutoffOfPlace(ppPlaces[0][i]);
    m_Peak.SetModulation(1, const_cast<float*>(pResonance));
    for (long c = 0; c < lChannels; ++c) {
        m_Peak.SetInput(c, ppChannels[c]);
        m_Peak.SetOutput(c, ppChannels[c]);
    }
    m_Peak.Process();

    const float fRadians = 3.1415927f * kLowest / m_ProcData.m_fFs;
    TFloat4 avState[kStages];
    std::copy_n(m_avState, kStages, avState);
    for (long i = 0; i < lFrames; ++i) {
        const TFloat4 vPlace = { ppPlaces[0][i], ppPlaces[1][i], 0.0f, 0.0f };
        // The tangent has its pole at 1.571. At 44.1 kHz the upper end of the sweep would give
        // 1.425, which is cut to 1.41.
        const TFloat4 w = Min4(fRadians * ExactExp2(kOctaves * vPlace), Splat4(1.41f)); // below Nyquist
        // Equals (tan w - 1) / (tan w + 1), the coefficient of a first-order allpass. It is 0
        // where w is a quarter of pi.
        const TFloat4 a = 1.0f - 2.0f * OneOverOnePlusTan(w);
        TFloat4 v = { ppChannels[0][i], lChannels > 1 ? ppChannels[1][i] : 0.0f, 0.0f, 0.0f };
        // Taken before the stages overwrite v.
        pPeak[i] = 0.5f * (v[0] + v[1]);
        for (long k = 0; k < kStages; ++k)
            v = Allpass1(v, a, avState[k]);
        pPhased[i] = 0.5f * (v[0] + v[1]);
    }
    for (long k = 0; k < kStages; ++k)
        m_avState[k] = Kept(avState[k]);
}

// All sizes follow from kPiece and not from the last argument. The buffers hold twice a piece
// because Double expands its values in place, and m_High gets both the doubled rate and the
// doubled length.
CDovuvoduzPhaserFX::CDovuvoduzPhaserFX(float fFs, long lChannels, long)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kPiece), m_Lfo(fFs, kPiece, 1.0f),
      m_Normal(fFs, std::clamp(lChannels, 1L, 2L), kPiece),
      m_High(2.0f * fFs, std::clamp(lChannels, 1L, 2L), 2 * kPiece), m_Oversampler(2, 2, kPiece),
      m_vResonance(2 * kPiece)
{
    for (int c = 0; c < 2; ++c)
        for (auto* p : { &m_avWork[c], &m_avPlace[c], &m_avOut[c] })
            p->Allocate(2 * kPiece);
    for (CGlide* p : { &m_IntensityGlide, &m_ResonanceGlide, &m_ManualGlide })
        p->SetLength(CGlide::Frames(50.0f, fFs));
}

void CDovuvoduzPhaserFX::Coefficients(long lParam, float fValue)
{
    switch (lParam) {
    case kOffset: m_Lfo.SetOffset(fValue); break;
    case kIntensity: m_fIntensity = fValue; break;
    case kRate: m_Lfo.SetRate(fValue); break;
    case kRange: m_Lfo.SetRange(fValue); break;
    case kStereoWidth: m_Lfo.SetStereoWidth(fValue); break;
    case kManual: m_bManual = fValue > 0.0f; break;
    case kResonance: m_fResonance = fValue; break;
    case kHighQuality: m_bHighQuality = fValue > 0.0f; break;
    default: break;
    }
}

void CDovuvoduzPhaserFX::Reset()
{
    m_Lfo.Reset();
    m_Normal.Reset();
    m_High.Reset();
    m_Oversampler.Reset();
    m_bStarts = true;
}

// Positions of each channel's sweep between 20 Hz (0) and 20 kHz (1): the oscillator's, which doesn't quite reach
// either end, or in manual mode the offset alone
void CDovuvoduzPhaserFX::FindPlaces(long lFrames)
{
    m_Lfo.Process(lFrames);
    // The switch becomes a ramp between 0 and 1, so that changing to manual mode blends the two
    // places.
    const TRamp manual = m_ManualGlide.To(m_bManual, lFrames);
    const float* const pOffset = m_Lfo.Offset();
    for (int c = 0; c < 2; ++c) {
        const float* const pSwing = m_Lfo.Swing(c);
        for (long i = 0; i < lFrames; ++i) {
            const float fOffset = pOffset[i], fManual = 0.5f + 0.5f * fOffset;
            // The swing shrinks as the offset grows, which keeps their sum within -1 to 1 for a
            // swing in that range. With offset 0.5 a full swing counts half and moves the sum
            // between 0 and 1.
            const float f =
                0.0751031f + 0.9039023f * (0.5f + 0.5f * (fOffset + pSwing[i] * (1.0f - std::abs(fOffset))));
            m_avPlace[c][i] = f + manual.At(i) * (fManual - f);
        }
    }
}

// Doubles the number of values in place and puts means between them. fLast: the last value of the block before.
static void Double(float* p, long lFrames, float& fLast)
{
    // Read first, since the loop overwrites this element.
    const float fNewLast = p[lFrames - 1];
    // Runs backwards because the writes at 2i and 2i + 1 would otherwise destroy values not yet
    // read. { 2, 4 } after a last value of 0 becomes { 1, 2, 3, 4 }.
    for (long i = lFrames; i-- > 0;) {
        const float f = p[i];
        p[2 * i] = 0.5f * ((i > 0 ? p[i - 1] : fLast) + f);
        p[2 * i + 1] = f;
    }
    fLast = fNewLast;
}

long CDovuvoduzPhaserFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lChannels = m_lNumOutputs;
    if ((lChannels != 1 && lChannels != 2) || lFrames == 0)
        return 0;
    // Has to precede FindPlaces and the resonance ramp, which already advance these glides.
    if (m_bStarts) {
        m_IntensityGlide.JumpTo(m_fIntensity);
        m_ResonanceGlide.JumpTo(m_fResonance);
        m_ManualGlide.JumpTo(m_bManual);
    }
    FindPlaces(lFrames);
    m_ResonanceGlide.To(m_fResonance, lFrames).Write(m_vResonance.data(), lFrames);
    if (m_bPlaysHigh != m_bHighQuality) { // the section that takes over starts in silence
        m_bPlaysHigh = m_bHighQuality;
        (m_bPlaysHigh ? m_High : m_Normal).Reset();
        m_Oversampler.Reset();
    }
    float* apWork[2] = { m_avWork[0].data(), m_avWork[1].data() };
    const float* const apPlaces[2] = { m_avPlace[0].data(), m_avPlace[1].data() };
    float *const pPeak = m_avOut[0].data(), *const pPhased = m_avOut[1].data();
    const TRamp intensity = m_IntensityGlide.To(m_fIntensity, lFrames);
    for (long c = 0; c < lChannels; ++c) {
        const float* const pIn = pInfo->m_ppInputs[c];
        // A missing input counts as silence. Otherwise a copy is needed, because the peak filter
        // works in place and must not change the caller's input.
        if (pIn)
            Vec::Copy(pIn, apWork[c], Vec::TLen(lFrames));
        else
            Vec::Clear(apWork[c], Vec::TLen(lFrames));
        // From here on apWork points to the buffer that Up returned. The blend is written back
        // there, and Down is given no other source.
        if (m_bPlaysHigh)
            apWork[c] = m_Oversampler.Up(c, apWork[c], lFrames);
    }
    if (m_bPlaysHigh) {
        // The first block has no predecessor, so its own first values stand in and the means don't
        // start from 0.
        if (m_bStarts) {
            m_fLastResonance = m_vResonance[0];
            m_aLastPlace[0] = m_avPlace[0][0];
            m_aLastPlace[1] = m_avPlace[1][0];
        }
        for (int c = 0; c < 2; ++c)
            Double(m_avPlace[c].data(), lFrames, m_aLastPlace[c]);
        Double(m_vResonance.data(), lFrames, m_fLastResonance);
    }
    const int iShift = m_bPlaysHigh ? 1 : 0;
    const long lMany = lFrames << iShift;
    (m_bPlaysHigh ? m_High : m_Normal).Run(apWork, lChannels, apPlaces, m_vResonance.data(), pPeak, pPhased, lMany);
    // The ramp has one value per frame at the normal rate, hence the shift: in high quality,
    // values 4 and 5 both use frame 2. Intensity 0 leaves the peak filter's sound, 1 the phased
    // one.
    for (long i = 0; i < lMany; ++i)
        apWork[0][i] = pPeak[i] + intensity.At(i >> iShift) * (pPhased[i] - pPeak[i]);
    if (lChannels > 1)
        Vec::Copy(pPeak, apWork[1], Vec::TLen(lMany));
    for (long c = 0; c < lChannels; ++c)
        if (float* const pOut = pInfo->m_ppOutputs[c]; pOut && m_bPlaysHigh)
            m_Oversampler.Down(c, pOut, lFrames);
        else if (pOut)
            Vec::Copy(apWork[c], pOut, Vec::TLen(lFrames));
    // Cleared at the end, because both the glides and the doubling above depend on it.
    m_bStarts = false;
    return lFrames;
}
}
