/*
 * Computes the gains of three feedback compressors, which measure the side chain after multiplying
 * it by their own last gain. Follow is the loop for the SSL and FET types, which differ in how a
 * state becomes a gain; the opto type has its own loop around a model of a photo resistor. Both
 * loops end in Finish. The GainRedCurve methods let the same laws settle for given levels, and
 * SetStateFor goes the other way, from a gain to the state that causes it.
 */
#include "effects/dynamics/FeedbackCompressor.h"
#include "dsp/FastMath.h"
#include "dsp/Units.h"
#include <cmath>

inline namespace vxdsp {

void CFeedbackCompressor::OnReset()
{
    m_fState = 0.0f;
    SetMeter(kRest);
    TakeMeterNew();
}

long CFeedbackCompressor::Coefficients(long lIndex, float fValue)
{
    // The auto gain takes long to compute: only after real changes
    const auto isNew = [](TShared<float>& fShared, float f) { return fShared.Exchange(f) != f; };
    bool bNew = false;
    switch (lIndex) {
    // Stored as a factor, so that a level at the threshold becomes 1: -20 dB gives 10.
    case kThresholdDb: bNew = isNew(m_fInvThreshold, GainFromDb(-fValue)); break;
    case kRatio: {
        // A ratio of 1 gives a factor of 0, no compression, as 0.2695 + 0.3325 - 0.602 is 0. A
        // ratio of 4 gives about 0.74. Above about 6.2 the steeper line fSteep takes over: 10
        // gives 3.15. The inner max keeps std::pow from a negative base.
        const float fSteep = 0.445f * fValue - 1.3f;
        const float f = 1.0f + std::pow(std::max(fValue - 1.0f, 0.0f), 1.4f);
        bNew = isNew(m_fRatioFactor, std::max({ 0.0f, fSteep, 0.2695f / (f * f) + 0.3325f * fValue - 0.602f }));
        break;
    }
    case kKnee: bNew = isNew(m_fKnee, (1.0f - fValue) * 0.057022f); break;
    // The times change how fast the loop settles, not where, so these cases skip the auto gain.
    case kAttackMs: m_fAttack = SmoothingWeight(std::max(5.0f * fValue, m_fMinAttackMs), m_pProcData.m_fFs); return 0;
    case kReleaseMs:
        m_fReleaseMs = std::max(fValue, 5.0f);
        CalcRelease();
        return 0;
    case kReleaseFactor:
        m_fReleaseFactor = fValue;
        CalcRelease();
        return 0;
    default: SetCommonCoefficient(lIndex, fValue); return 0;
    }
    if (bNew) {
        CalcAutoGain();
        m_bSmooth = true;
    }
    return 0;
}

void CFeedbackCompressor::SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp)
{
    TakeOver(fGain, fAutoGain, fMakeUp);
    SetStateFor(fGain);
}

void CFeedbackCompressor::FinishCurve(float* pGains, float* pLevels, long lCount) const
{
    // A single level is the auto gain's case and leaves the limiter out: with fLimit at 0 the
    // divisor stays 1.
    const float fScale = Scale(lCount), fLimit = lCount == 1 ? 0.0f : LimiterScale();
    for (long i = 0; i < lCount; ++i)
        pGains[i] = std::min(fScale * pGains[i], fScale / std::max(1.0f, fLimit * pLevels[i]));
}

void CFeedbackCompressor::Finish(float fMinGain)
{
    MeterBlock(fMinGain);
    if (m_bLimiter)
        ProcessLimiter();
    FinishBlock();
}

// GainRedCurve runs the feedback loop for a given number of steps, except for the VCA's auto gain. With weights for
// this sample rate the loop settles equally far at any sample rate.
static constexpr float kCurveRate = 44100.0f;

// 20 dB less for each 1 of the state
static float BelsGain(float fState) { return ExactExp2(-3.3219281f * fState); }

// 1 for a state of 0, and never below 0.107
static float FetGain(float fState)
{
    // The gain falls with the fourth power of 1 + fState: a state of 1 gives 1.3416 * (0.6654 / 16
    // + 0.08), about 0.163.
    const float f = 1.0f / ((1.0f + fState) * (1.0f + fState));
    return 1.341567f * (0.665397f * f * f + 0.08f);
}

// For the VCA and the FET: the excess charges a state, which releases by fFastRelease while there is still an excess
template <class F>
static float Charge(float fExcess, float& fState, float fAttack, float fRelease, float fFastRelease, F&& gain)
{
    // The state rises towards the excess but falls towards 0. With a state of 0.5 and an excess of
    // 0.2 it sinks by the fast release until it is below the excess, then rises again.
    fState += fExcess > fState ? fAttack * (fExcess - fState) : -(fExcess > 0.0f ? fFastRelease : fRelease) * fState;
    return gain(fState);
}

template <class F> void CFeedbackCompressor::Follow(F&& gain, float fAllowance)
{
    // An empty block would otherwise report a gain of 1 to the meter.
    if (m_pProcData.m_lFrames < 1)
        return;
    // Read once, so that a change of the coefficients can't take effect in the middle of a block.
    const float fInvThreshold = m_fInvThreshold, fKnee = m_fKnee, fRatio = m_fRatioFactor, fAttack = m_fAttack,
                fRelease = m_fRelease, fFast = m_fFastRelease;
    float fState = m_fState, fGain = gain(fState), fMin = 1.0f;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const float fExcess = Excess(Level(fInvThreshold * fGain, m_pSideChain[i]), fKnee, fRatio);
        // The excess falls while the state rises: the state has to stop where they meet, not go on to the old excess
        const float fWeight = fAttack / (1.0f + fAttack * fAllowance * (fExcess + fRatio));
        fGain = Charge(fExcess, fState, fWeight, fRelease, fFast, gain);
        fMin = std::min(fMin, fGain);
        m_pGains[i] = fGain;
    }
    m_fState = fState;
    Finish(fMin);
}

// The slope of 10^-x is -ln 10 times its value, so this allowance tells how fast the excess falls
// as the state rises. With an attack weight of 0.5, an excess of 1 and a factor of 2, the weight
// drops to about 0.11.
void CCompressorSSL::Process() { Follow(BelsGain, float(M_LN10)); }

// The inverse of BelsGain: 0.5 gives 0.301. The clamp avoids the logarithm of 0 and holds the
// state between 0 and 6.
void CCompressorSSL::SetStateFor(float fGain) { m_fState = -std::log10(std::clamp(fGain, 1e-6f, 1.0f)); }

void CCompressorSSL::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const float fAttack = SmoothingWeight(2.0f, kCurveRate), fRelease = SmoothingWeight(6.0f, kCurveRate);
    float fState = 0.0f;
    if (lCount == 1) { // for the auto gain, with every move of the threshold: finds where a long tone settles
        const auto excess = [&](float f) {
            return Excess(Level(m_fInvThreshold * BelsGain(f), pLevels[0]), m_fKnee, m_fRatioFactor);
        };
        // The excess shrinks as the state grows, so the state that equals its own excess lies
        // between 0 and the excess without any reduction.
        float fHighest = excess(0.0f);
        for (int n = 0; n < 24; ++n) {
            // Halves the interval: while the excess is above the middle, the answer is higher and
            // the lower end moves up. After 24 rounds the interval is about 17 million times
            // smaller.
            const float fMiddle = 0.5f * (fState + fHighest);
            (excess(fMiddle) > fMiddle ? fState : fHighest) = fMiddle;
        }
        pGains[0] = BelsGain(fState);
        return;
    }
    for (long p = 0; p < lCount; ++p) {
        float fGain = 1.0f;
        for (long n = 10 * (p + 1); n > 0; --n)
            fGain = Charge(Excess(Level(m_fInvThreshold * fGain, pLevels[p]), m_fKnee, m_fRatioFactor), fState, fAttack,
                           fRelease, fRelease, BelsGain);
        pGains[p] = fGain;
    }
    FinishCurve(pGains, pLevels, lCount);
}

void CCompressorFET::Process() { Follow(FetGain, 0.0f); }

void CCompressorFET::SetStateFor(float fGain) // the inverse of FetGain
{
    // Below a gain of about 0.107, which FetGain can't reach, the base would be 0 or negative; the
    // floor of 1e-5 limits the state to about 35. The outer max turns gains above 1 into a state
    // of 0.
    m_fState = std::max(2.0195f * std::pow(std::max(25.0f * fGain / 1.341567f - 2.0f, 1e-5f), -0.25f) - 1.0f, 0.0f);
}

void CCompressorFET::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const float fWeight = SmoothingWeight(2.0f, kCurveRate);
    float fState = 0.0f, fGain = 1.0f;
    // Each point goes on from the state of the one before, so 30 steps suffice when neighbouring
    // levels are close.
    for (long p = 0; p < lCount; ++p) {
        for (int n = 0; n < 30; ++n) {
            fState += fWeight * (Excess(Level(m_fInvThreshold * fGain, pLevels[p]), m_fKnee, m_fRatioFactor) - fState);
            fGain = FetGain(fState);
        }
        pGains[p] = fGain;
    }
    FinishCurve(pGains, pLevels, lCount);
}

static constexpr float kDivider = 100.0f; // resistor in a voltage divider with the photo resistor

// The floor of 0.001 sets the resistance in the dark, about 148000, which gives a gain of 0.9993.
// An excess of 1 gives 37.15 and a gain of 0.27.
static float LitResistance(float fExcess) { return 37.15f * ExactExp2(-1.2f * ExactLog2(std::max(fExcess, 0.001f))); }

CCompressorOpto::CCompressorOpto(CProcData& procData)
    : CFeedbackCompressor(procData, 0.2f), m_fFall(SmoothingWeight(0.2f, procData.m_fFs)),
      m_fRise(SmoothingWeight(10.0f, procData.m_fFs))
{}

void CCompressorOpto::OnReset()
{
    CFeedbackCompressor::OnReset();
    m_fResistance = m_fOldExcess = 0.0f;
}

void CCompressorOpto::Process()
{
    const float fInvThreshold = m_fInvThreshold, fKnee = m_fKnee, fRatio = m_fRatioFactor, fAttack = m_fAttack,
                fRelease = m_fRelease, fFast = m_fFastRelease;
    float fEnvelope = m_fState, fResistance = m_fResistance, fExcess = m_fOldExcess, fMin = 1.0f;
    float fGain = fResistance > 0.0f ? fResistance / (fResistance + kDivider) : 1.0f;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const float fLevel = Level(fInvThreshold * fGain, m_pSideChain[i]);
        // Unlike in Follow, it is the level that is smoothed, before the excess is taken. The last
        // sample's excess chooses the release.
        fEnvelope +=
            fLevel > fEnvelope ? fAttack * (fLevel - fEnvelope) : -(fExcess > 0.0f ? fFast : fRelease) * fEnvelope;
        fExcess = Excess(fEnvelope, fKnee, fRatio);
        const float fTarget = LitResistance(fExcess);
        // From 1000 towards 100 with a weight of 0.5 this gives 182, where a plain step would give
        // 550.
        if (fTarget < fResistance) // light acts on the conductance: a dark resistor is as quick as a lit one
            fResistance *= fTarget / (fTarget + m_fFall * (fResistance - fTarget));
        else
            fResistance += m_fRise * (fTarget - fResistance);
        fGain = fResistance / (fResistance + kDivider);
        fMin = std::min(fMin, fGain);
        m_pGains[i] = fGain;
    }
    m_fState = fEnvelope;
    m_fResistance = fResistance;
    m_fOldExcess = fExcess;
    if (m_pProcData.m_lFrames > 0)
        Finish(fMin);
}

void CCompressorOpto::SetStateFor(float fGain)
{
    const float fRest = LitResistance(0.0f), fRatio = m_fRatioFactor;
    // Solves the divider for the resistance: a gain of 0.5 gives 100. From a gain of 1 on the
    // division would fail, so the resistance in the dark is used, which also caps the result.
    m_fResistance = fGain < 1.0f ? std::min(kDivider * fGain / (1.0f - fGain), fRest) : fRest;
    // The inverse of LitResistance: 100 gives an excess of about 0.44.
    m_fOldExcess = m_fResistance < fRest ? std::pow(m_fResistance / 37.15f, -1.0f / 1.2f) : 0.0f;
    m_fState = fRatio > 0.0f ? 1.0f + m_fOldExcess / fRatio : 1.0f; // the level that keeps the resistance there
}

void CCompressorOpto::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const float fWeight = SmoothingWeight(2.0f, kCurveRate);
    float fEnvelope = 0.0f, fGain = 1.0f;
    for (long p = 0; p < lCount; ++p) {
        for (int n = 0; n < 30; ++n) {
            fEnvelope += fWeight * (Level(m_fInvThreshold * fGain, pLevels[p]) - fEnvelope);
            // Takes the resistance without its inertia, since only the settled gain counts here.
            const float fResistance = LitResistance(Excess(fEnvelope, m_fKnee, m_fRatioFactor));
            fGain = fResistance / (fResistance + kDivider);
        }
        pGains[p] = fGain;
    }
    FinishCurve(pGains, pLevels, lCount);
}
}
