#include "effects/distortion/OpAmpSim.h"
#include "dsp/Units.h"
#include "platform/LaneLimits.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

COpAmpSim::COpAmpSim(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Oversampler(kOver, lChannels, lMaxFrames)
{
    if (lChannels < 1 || lChannels > kMaxChannels)
        throw std::invalid_argument("configuration issue");
    for (long c = 0; c < lChannels; ++c)
        m_aInput[c].Allocate(size_t(kOver * lMaxFrames));
    for (CGlide& setting : m_aSettings)
        setting = CGlide(CGlide::Frames(20.0f, fFs), 1.0f);
    m_aSettings[kSlewAsymmetry].Set(0.0f);
}

void COpAmpSim::Coefficients(int iParameter, float fValue)
{
    const float fRate = float(kOver) * m_fFs;
    switch (iParameter) {
    case kInputGain:
    case kOutputGain: fValue = GainFromDb(fValue); break;
    case kGain: fValue = GainFromDb(-fValue); break; // gain of the feedback
    case kInputCutoff:
    case kCommonModeCutoff: fValue = float(-std::expm1(-2000.0 * M_PI * double(fValue) / double(fRate))); break;
    case kSlewRate: fValue *= 1e6f / fRate; break;
    case kDiffVoltage:
    case kSlewAsymmetry:
    case kSupply: break;
    default: return;
    }
    m_aSettings[iParameter].Set(fValue);
}

void COpAmpSim::Reset()
{
    m_Oversampler.Reset();
    for (CGlide& setting : m_aSettings)
        setting.Jump();
    m_vDifference = m_vCommon = m_vOut = TFloat4{};
}

// Factors at the high rate, valid while no setting moves. Voltages are relative to the supply where no comment says
// "volts".
struct COpAmpSim::TFactors
{
    float m_fSupply, m_fBack, m_fIn, m_fBackIn, m_fKept, m_fKeptStep, m_fRiseStep, m_fBent, m_fBentStep,
        m_fCommonWeight;

    // Steps until it doesn't matter any more where the output began. For small signals, output and difference are a
    // linear system of second order, and the slower of its two modes counts.
    float StepsToForget() const
    {
        const float fHalf = 0.5f * (1.0f + m_fKept - 0.5f * m_fBentStep * m_fBackIn), fRoot = fHalf * fHalf - m_fKept;
        const float fLeft = fRoot < 0.0f ? std::sqrt(m_fKept) : std::abs(fHalf) + std::sqrt(fRoot);
        return fLeft < 1.0f ? -16.0f / std::log(fLeft) : 1e6f;
    }
};

COpAmpSim::TFactors COpAmpSim::FactorsAt(const TRamp* pSettings, long lFrame)
{
    const auto at = [=](EParameter e) { return pSettings[e].At(lFrame); };
    const float fVoltage = at(kDiffVoltage), fFeedback = at(kGain), fWeight = at(kInputCutoff), fSupply = at(kSupply);
    // Limited, because a step that takes the output past its target would make it oscillate for ever
    const float fStep = std::min(at(kSlewRate) / fVoltage, 1.5f / fFeedback) / fSupply;
    TFactors f;
    f.m_fSupply = fSupply;
    f.m_fBack = fFeedback * fSupply; // volts
    f.m_fIn = 2.0f / fVoltage;
    f.m_fBackIn = f.m_fIn * f.m_fBack;
    f.m_fKept = 1.0f - fWeight;
    f.m_fKeptStep = fStep * f.m_fKept;
    f.m_fRiseStep = fStep * at(kSlewAsymmetry);
    f.m_fBent = fWeight * fVoltage; // volts
    f.m_fBentStep = fStep * f.m_fBent;
    f.m_fCommonWeight = at(kCommonModeCutoff);
    return f;
}

template <class V> struct COpAmpSim::TState
{
    V m_vDifference, m_vCommon; // volts
    V m_vOut;                   // behind the soft limit
    V m_vHard, m_vHard8;        // before the soft limit, and its eighth power

    // Each step waits for the one before it. So everything that doesn't depend on that one is calculated earlier, and
    // the feedback contains the soft limit's formula.
    V Next(V x, const TFactors& f)
    {
        const V vIn = ClampLanes(f.m_fIn * x, -1e6f, 1e6f); // so that its fifth power stays finite
        const V vDriven = (vIn - f.m_fBackIn * m_vHard) + ((f.m_fBackIn * kSoft) * m_vHard) * m_vHard8;
        // With t = |vDriven|, tanh(t / 2) is e / (e + 2), where e is exp(t) - 1, here its first terms. The sum with 2
        // is made apart, so that the division needn't wait for it.
        const V t = Size(vDriven), t2 = vDriven * vDriven;
        const V vMiddle = 0.5f + 0.16666667f * t, vHigh = (t2 * t2) * (0.041666664f + 0.0083f * t);
        const V vBent = ((t + t2 * vMiddle) + vHigh) / (((2.0f + t) + t2 * vMiddle) + vHigh);
        const auto signedBy = [sign = TBits(vDriven) & INT32_MIN](float f) { return V(TBits(V{} + f) ^ sign); };

        const V vRise = MaxLanes(x, f.m_fBack * m_vOut) - m_vCommon;
        m_vCommon += f.m_fCommonWeight * vRise;
        const V vRest = m_vOut + f.m_fKeptStep * m_vDifference + f.m_fRiseStep * vRise;
        m_vDifference = f.m_fKept * m_vDifference + signedBy(f.m_fBent) * vBent;
        m_vHard = vRest + signedBy(f.m_fBentStep) * vBent;
        if (AnyNegativeLane(V(~(Size(m_vHard) <= kLimit)))) [[unlikely]] // also NaN
            m_vHard = ClampLanes(m_vHard, -kLimit, kLimit);
        const V v2 = m_vHard * m_vHard, v4 = v2 * v2;
        m_vHard8 = v4 * v4;
        m_vOut = m_vHard - (kSoft * m_vHard) * m_vHard8;
        return f.m_fSupply * m_vOut;
    }
    using TBits = decltype(V{} < V{});
    static V Size(V v) { return V(TBits(v) & INT32_MAX); }
    static constexpr float kLimit = 1.125f, kSoft = 0.043304928f; // reaches the supply with a slope of 0
};

// Runs all steps one after the other
void COpAmpSim::Run(float* const* ppHigh, long lFrom, long lTo, const TFactors& f)
{
    float* const pLeft = ppHigh[0];
    float* const pRight = ppHigh[m_lNumOutputs - 1]; // may be the left one
    const TFloat4 vOut = m_vOut / f.m_fSupply;
    TState<TFloat4> state = { m_vDifference, m_vCommon, vOut, vOut, TFloat4{} };
    for (long k = kOver * lFrom; k < kOver * lTo; ++k) {
        const TFloat4 v = state.Next(TFloat4{ pLeft[k], pRight[k], 0.0f, 0.0f }, f);
        pRight[k] = v[1];
        pLeft[k] = v[0];
    }
    m_vDifference = state.m_vDifference;
    m_vCommon = state.m_vCommon;
    m_vOut = f.m_fSupply * state.m_vOut;
}

// Runs four parts of the block side by side, because one alone waits for its own results most of the time. All but the
// first begin early with a guessed state, which they have forgotten when their own frames come. Answers the frame up to
// which the result is right.
long COpAmpSim::RunParts(float* const* ppHigh, long lFrom, long lTo, const TFactors& f)
{
    constexpr int kParts = 4, kLanes = kMaxChannels * kParts; // the left channel's parts first
    const float fEarly = f.StepsToForget() / float(kOver) + 4.0f;
    if (fEarly > 0.5f * float(lTo - lFrom))
        return lFrom;
    const long lEarly = long(fEarly), lPart = (lTo - lFrom - lEarly) / kParts;

    const float* apIn[kLanes];
    float* apOut[kLanes];
    TState<TFloat8> state = {};
    for (int l = 0; l < kLanes; ++l) {
        const long c = std::min(long(l / kParts), m_lNumOutputs - 1);
        if (l % kParts == 0)
            std::copy(ppHigh[c] + kOver * lFrom, ppHigh[c] + kOver * lTo, m_aInput[c].data() + kOver * lFrom);
        apOut[l] = ppHigh[c] + kOver * (lFrom + l % kParts * lPart);
        apIn[l] = m_aInput[c].data() + (apOut[l] - ppHigh[c]);
        const bool bFirst = l % kParts == 0;
        state.m_vDifference[l] = bFirst ? m_vDifference[l / kParts] : 0.0f;
        state.m_vCommon[l] = bFirst ? m_vCommon[l / kParts] : *apIn[l];
        state.m_vOut[l] = bFirst ? m_vOut[l / kParts] / f.m_fSupply : std::clamp(*apIn[l] / f.m_fBack, -1.0f, 1.0f);
    }
    state.m_vHard = state.m_vOut;
    const auto run = [&](long lStart, long lEnd, int iStored) { // iStored: 1 stores all parts, kParts only the first
        for (long i = kOver * lStart; i < kOver * lEnd; i += kOver) {
            TFloat8 av[kOver];
            for (int l = 0; l < kLanes; ++l)
                av[l] = Load8(apIn[l] + i);
            Transpose8(av);
            for (TFloat8& v : av)
                v = state.Next(v, f);
            Transpose8(av);
            for (int l = 0; l < kLanes; l += iStored)
                Store8(apOut[l] + i, av[l]);
        }
    };
    run(0, lEarly, kParts);
    const TState<TFloat8> begin = state;
    run(lEarly, lEarly + lPart, 1);

    // At a part's end, the state has to be the one with which the next part began
    const auto differs = [&](int l) {
        const auto apart = [l](TFloat8 a, TFloat8 b) { return !(std::abs(a[l] - b[l + 1]) < 1e-6f); };
        return apart(state.m_vOut, begin.m_vOut) || apart(state.m_vDifference, begin.m_vDifference) ||
               apart(state.m_vCommon, begin.m_vCommon);
    };
    int iLast = 0;
    while (iLast < kParts - 1 && !differs(iLast) && !differs(iLast + kParts))
        ++iLast;
    const long lDone = lFrom + lEarly + (iLast + 1) * lPart;
    for (int c = 0; c < kMaxChannels; ++c) {
        const int l = c * kParts + iLast;
        m_vDifference[c] = state.m_vDifference[l];
        m_vCommon[c] = state.m_vCommon[l];
        m_vOut[c] = f.m_fSupply * state.m_vOut[l];
    }
    for (long c = 0; c < m_lNumOutputs && iLast < kParts - 1; ++c)
        std::copy(m_aInput[c].data() + kOver * lDone, m_aInput[c].data() + kOver * lTo, ppHigh[c] + kOver * lDone);
    return lDone;
}

long COpAmpSim::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    TRamp aSettings[kOutputGain + 1];
    long lMoving = 0; // frames
    for (int i = 0; i <= kOutputGain; ++i) {
        aSettings[i] = m_aSettings[i].Next(lFrames);
        if (i != kInputGain && i != kOutputGain)
            lMoving = std::max(lMoving, aSettings[i].m_lMoving);
    }
    float* apHigh[kMaxChannels] = {};
    for (long c = 0; c < m_lNumOutputs; ++c) {
        aSettings[kInputGain].Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], lFrames);
        apHigh[c] = m_Oversampler.Up(c, pInfo->m_ppOutputs[c], lFrames);
    }
    for (long i = 0; i < lMoving; ++i)
        Run(apHigh, i, i + 1, FactorsAt(aSettings, i));
    const TFactors factors = FactorsAt(aSettings, lFrames);
    Run(apHigh, RunParts(apHigh, lMoving, lFrames, factors), lFrames, factors);
    if (!std::isfinite(Sum4(m_vDifference + m_vCommon + m_vOut))) // NaN and infinity don't stay
        m_vDifference = m_vCommon = m_vOut = TFloat4{};

    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Oversampler.Down(c, pInfo->m_ppOutputs[c], lFrames);
        aSettings[kOutputGain].Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
}
