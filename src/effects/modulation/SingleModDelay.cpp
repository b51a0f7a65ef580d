#include "effects/modulation/SingleModDelay.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using namespace ModulationDelay;

static constexpr float kGlideMs = 40.0f;

// The interpolation of the de-warbling delay needs so many samples after the one that it reads
static constexpr long kReach = 3;

static long LineLength(const CProcData& procData, float fMaxDelayMs)
{
    return long(std::bit_ceil((unsigned long)std::max(0.001f * fMaxDelayMs * procData.m_fFs, 16.0f)));
}

// The smoothing weight of one sample. Above 48 kHz it is smaller, so that the smoothing takes the same time.
static float Smoothing(float fFs) { return fFs > 48000.0f ? 1.0f - std::pow(0.999f, 48000.0f / fFs) : 0.001f; }

CSingleModDelay::CSingleModDelay(CProcData& procData, float fMaxDelayMs, bool bFine)
    : CGen(procData), m_bFine(bFine), m_Line(LineLength(procData, fMaxDelayMs), procData.m_lMaxFrames),
      m_Counter(LineLength(procData, fMaxDelayMs) + procData.m_lMaxFrames + 8),
      m_lLength(LineLength(procData, fMaxDelayMs)), m_Cuts(1, 4, procData, true, false),
      m_fSmoothing(Smoothing(procData.m_fFs))
{
    for (CGlide* p : { &m_MixGlide, &m_FeedbackGlide, &m_VolumeGlide, &m_AllpassGlide, &m_AllpassCoeffGlide,
                       &m_CounterGlide, &m_DepthGlide })
        p->SetLength(CGlide::Frames(kGlideMs, procData.m_fFs));
    m_VolumeJump.SetLength(CGlide::Frames(10.0f, procData.m_fFs));
    m_Counter.m_iInterpolation = CInterpolatedDelayLine::kSixPoints;
    if (bFine) // both taps take 2 dB at 10 kHz: songs rely on it
        m_Line.SetTap(0.125f, 0.75f, 0.125f);
    else
        m_Line.SetTap(0.5f, 0.5f, 0.0f);
    for (CAlignedBuffer<float>* p : { &m_vCut, &m_vWidth, &m_vSweep, &m_vWet, &m_vDry })
        p->Allocate(size_t(procData.m_lMaxFrames));

    // Filters of fourth order, nearly Chebyshev, with ripples of 1.9 dB
    for (int b = 0; b < 4; ++b) {
        m_Cuts.SetType(-1, b, b < 2 ? eBQHighPass : eBQLowPass, false);
        m_Cuts.SetAiBi(-1, b, b % 2 ? 0.3039f : 2.2904f, b % 2 ? 1.1697f : 4.1301f, false);
        m_Cuts.SetActive(-1, b, false, true);
    }
    SetParameter(kDelaySamples, 0.0f);
    Reset();
}

void CSingleModDelay::SetBaseDelay(long lSamples)
{
    m_lDelay = std::clamp(lSamples, 1L, m_lLength - 1);
    m_Delay.Set(float(m_lDelay));
    SetWidth(m_Width.m_fTarget);
}

void CSingleModDelay::SetWidth(float fSamples)
{
    m_Width.Set(std::clamp(fSamples, 0.0f,
                           std::min(float(m_lLength - m_lDelay), m_bFine ? WidestSweep(m_pProcData.m_fFs) : 1e9f)));
}

// The second delay moves against the first one, by a share of the movement that depends on the mix: none for the dry
// sound, half for equal parts, all for the delayed sound
static float CounterDepth(float fMix)
{
    const double q = fMix, dPi = 3.14159265358979;
    return float(q <= 0.5 ? 0.25 * std::cos(4.0 * dPi * q * q) - 0.25
                          : -0.25 * std::cos(4.0 * dPi * (q - 1.0) * (q - 1.0)) - 0.75);
}

void CSingleModDelay::SetParameter(TParaID eID, float fValue)
{
    switch (eID) {
    case kMix:
        m_fMix = 0.01f * fValue;
        m_fCounterDepth = CounterDepth(m_fMix);
        break;
    case kDelaySamples: SetBaseDelay(long(std::clamp(fValue, 3.0f, 1e9f)) + m_bFine); break;
    case kWidthSamples: SetWidth(fValue); break;
    case kDeWarble: m_bDeWarble = fValue > 0.0f; break;
    case kDeWarbleBypass: m_bDeWarbleBypass = fValue > 0.0f; break;
    case kVolumeMod: m_fVolumeMod = 0.01f * fValue; break;
    case kAllpassOn: m_bAllpass = fValue == 1.0f; break;
    case kAllpassFreq:
        m_fAllpass = 1.0f / (1.0f + std::tan(3.1415927f * std::min(fValue / m_pProcData.m_fFs, 0.499f)));
        break;
    case kFeedback: m_fFeedback = std::clamp(0.01f * fValue, -0.99f, 0.99f); break;
    case kSmoothTime: m_fSmoothing = SmoothingWeight(fValue, m_pProcData.m_fFs); break;
    case kLowCut:
    case kHighCut: {
        float& fFreq = eID == kLowCut ? m_fLowCut : m_fHighCut;
        if (fFreq == fValue)
            break;
        fFreq = fValue;
        const int iFirst = eID == kLowCut ? 0 : 2;
        for (int b = iFirst; b < iFirst + 2; ++b) {
            m_Cuts.SetFrequency(-1, b, std::min(fFreq, 0.45f * m_pProcData.m_fFs), false);
            m_Cuts.SetActive(-1, b, eID == kLowCut ? fFreq > 20.0f : fFreq < 20000.0f, true);
        }
        break;
    }
    default: break;
    }
}

void CSingleModDelay::Reset()
{
    m_Line.Reset();
    m_Counter.Clear();
    m_Cuts.Reset();
    m_lWrite = 0;
    m_VolumeJump.JumpTo(0.0f);
    m_aAllpass[0] = m_aAllpass[1] = 0.0f;
    m_bStarts = true;
}

// Computes the tap's distance from the base delay: m_vSweep. The modulation is smoothed, and so is a new width.
void CSingleModDelay::Sweep(long lFrames)
{
    const float fWeight = m_fSmoothing, fHalf = 0.5f * fWeight;
    const double dKeep = 1.0 - double(fWeight), dKeep2 = dKeep * dKeep, dKeep4 = dKeep2 * dKeep2;
    const float* pMod = m_pModulation;
    float* const pSweep = m_vSweep.data();
    double d = m_dPosition; // in single precision its rounding would move the tap
    if (m_bStarts)
        d = 0.5 + 0.5 * double(pMod[0]);
    // Smooths four frames among themselves, then adds what remains of the state before them: so the next four frames
    // only wait for a single step
    const float fKeep = float(dKeep), fKeep2 = float(dKeep2);
    const TFloat4 vZero = {}, vBefore = { fKeep, fKeep2, float(dKeep2 * dKeep), float(dKeep4) };
    long i = 0;
    for (; i + 4 <= lFrames; i += 4) {
        TFloat4 v = fHalf * Load4(pMod + i) + fHalf;
        v += fKeep * __builtin_shufflevector(vZero, v, 0, 4, 5, 6);
        v += fKeep2 * __builtin_shufflevector(vZero, v, 0, 1, 4, 5);
        Store4(pSweep + i, v + float(d) * vBefore);
        d = dKeep4 * d + double(v[3]);
    }
    for (; i < lFrames; ++i) {
        d = dKeep * d + double(fHalf * pMod[i] + fHalf);
        pSweep[i] = float(d);
    }
    m_dPosition = d;

    float* const pWidth = m_vWidth.data();
    if (m_Width.m_fRest == 0.0f) {
        Vec::Fill(m_Width.m_fTarget, pWidth, Vec::TLen(lFrames));
    } else {
        for (long i = 0; i < lFrames; ++i) {
            m_Width.Step(fWeight);
            pWidth[i] = m_Width.m_fTarget + m_Width.m_fRest;
        }
    }
    for (long i = 0; i < lFrames; ++i)
        pSweep[i] *= pWidth[i];
}

// The tap's distance from the new base delay while the delay glides there: by at most half a sample a frame, or the
// sound would stand still
const float* CSingleModDelay::ShiftsOfNewDelay(long lFrames)
{
    float *const p = m_vDry.data(), fRest = m_Delay.m_fRest;
    for (long i = 0; i < lFrames; ++i) {
        m_Delay.Step(m_fSmoothing);
        m_Delay.m_fRest = fRest = std::clamp(m_Delay.m_fRest, fRest - 0.5f, fRest + 0.5f);
        p[i] = m_vSweep[i] + fRest;
    }
    return p;
}

// Two first-order allpasses, which turn the phase without touching the level
const float* CSingleModDelay::DryWithAllpass(long lFrames)
{
    const TRamp amount = m_AllpassGlide.To(m_bAllpass && m_fMix != 0.0f ? 1.0f : 0.0f, lFrames),
                coeff = m_AllpassCoeffGlide.To(m_fAllpass, lFrames);
    if (amount.Is(0.0f))
        return m_pInput;
    const float* pIn = m_pInput;
    float* const pDry = m_vDry.data();
    float s1 = m_aAllpass[0], s2 = m_aAllpass[1];
    for (long i = 0; i < lFrames; ++i) {
        const float c = coeff.At(i), x = pIn[i], a = c * x - s1, y = c * a - s2;
        s1 = x - c * a;
        s2 = a - c * y;
        pDry[i] = y;
    }
    m_aAllpass[0] = KeptSample(s1);
    m_aAllpass[1] = KeptSample(s2);
    if (!amount.Is(1.0f))
        amount.Mix(pIn, pDry, pDry, lFrames);
    return pDry;
}

void CSingleModDelay::DeWarble(long lFrames)
{
    const TRamp amount = m_CounterGlide.To(m_bDeWarble && !m_bDeWarbleBypass && m_fMix != 0.0f ? 1.0f : 0.0f, lFrames),
                depth = m_DepthGlide.To(m_fCounterDepth, lFrames);
    float *const pWet = m_vWet.data(), *const pShift = m_vSweep.data();
    const float* const pWidth = m_vWidth.data();
    m_Counter.WriteAtPosition(m_lWrite, pWet, lFrames);
    if (amount.Is(0.0f))
        return;
    for (long i = 0; i < lFrames; ++i)
        pShift[i] = std::max(pWidth[i] + depth.At(i) * pShift[i], 0.0f);
    float* const pLate = m_vDry.data();
    m_Counter.ReadMoving(m_lWrite - kReach, pShift, -1.0f, pLate, lFrames);
    amount.Mix(pWet, pLate, pWet, lFrames);
}

// Some waveforms jump, and any waveform may at a new rate. The volume then glides to the new value.
void CSingleModDelay::ModulateVolume(TRamp const& volume, long lFrames)
{
    const float *const pMod = m_pModulation, *const pWet = m_vWet.data();
    float* const pOut = m_pOutput;
    const auto run = [&](long lFrom, long lTo) {
        const TRamp jump = m_VolumeJump.To(0.0f, lTo - lFrom);
        if (volume.Moves() || !jump.Is(0.0f))
            for (long i = lFrom; i < lTo; ++i)
                pOut[i] = pWet[i] * (1.0f - volume.At(i) * (0.5f + 0.5f * (pMod[i] + jump.At(i - lFrom))));
        else
            for (long i = lFrom; i < lTo; ++i)
                pOut[i] = pWet[i] * (1.0f - volume.m_fTo * (0.5f + 0.5f * pMod[i]));
    };
    const float fLargest = 480.0f / m_pProcData.m_fFs; // a triangle of 120 Hz moves so far in a sample
    int iJumps = std::abs(m_fLastMod - pMod[0]) >= fLargest;
    for (long i = 1; i < lFrames; ++i) // jumps are counted first, as most blocks have none
        iJumps += std::abs(pMod[i - 1] - pMod[i]) >= fLargest;
    long lFrom = 0;
    for (long i = 0; i < lFrames && iJumps > 0; ++i) {
        const float fJump = (i > 0 ? pMod[i - 1] : m_fLastMod) - pMod[i];
        if (std::abs(fJump) < fLargest)
            continue;
        --iJumps;
        run(lFrom, i);
        lFrom = i;
        m_VolumeJump.JumpTo(m_VolumeJump.Value() + fJump);
    }
    run(lFrom, lFrames);
    m_fLastMod = pMod[lFrames - 1];
}

void CSingleModDelay::Process()
{
    if (!m_lUsed)
        return;
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    if (m_bStarts) { // settings from before the first sound take effect at once
        m_Delay.m_fRest = m_Width.m_fRest = 0.0f;
        m_MixGlide.JumpTo(m_fMix);
        m_FeedbackGlide.JumpTo(m_fFeedback);
        m_VolumeGlide.JumpTo(m_fMix * m_fVolumeMod);
        m_AllpassCoeffGlide.JumpTo(m_fAllpass);
        m_AllpassGlide.JumpTo(m_bAllpass && m_fMix != 0.0f ? 1.0f : 0.0f);
        m_DepthGlide.JumpTo(m_fCounterDepth);
        m_CounterGlide.JumpTo(m_bDeWarble && !m_bDeWarbleBypass && m_fMix != 0.0f ? 1.0f : 0.0f);
    }
    Sweep(lFrames);
    if (std::exchange(m_bStarts, false))
        m_fLastMod = m_pModulation[0];

    m_Cuts.SetInput(0, m_pInput);
    m_Cuts.SetOutput(0, m_vCut.data());
    m_Cuts.Process();
    const float* const pShifts = m_Delay.m_fRest == 0.0f ? m_vSweep.data() : ShiftsOfNewDelay(lFrames);
    const TRamp feedback = m_FeedbackGlide.To(m_fFeedback, lFrames), mix = m_MixGlide.To(m_fMix, lFrames);
    if (mix.Is(0.0f) && feedback.Is(0.0f))
        m_Line.Skip(m_vCut.data(), m_lDelay, pShifts, lFrames);
    else
        m_Line.Process(m_vCut.data(), m_lDelay, pShifts, feedback, m_vWet.data(), lFrames);
    const float* pDry = DryWithAllpass(lFrames);
    float* const pWet = m_vWet.data();
    mix.Mix(pDry, pWet, pWet, lFrames);
    DeWarble(lFrames);

    const TRamp volume = m_VolumeGlide.To(m_fMix * m_fVolumeMod, lFrames);
    if (volume.Is(0.0f)) {
        Vec::Copy(pWet, m_pOutput, Vec::TLen(lFrames));
        m_fLastMod = m_pModulation[lFrames - 1];
    } else {
        ModulateVolume(volume, lFrames);
    }
    m_lWrite += lFrames;
}
}
