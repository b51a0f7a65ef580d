#include "effects/distortion/OpAmpSim.h"
#include "dsp/Units.h"
#include <algorithm>
#include <stdexcept>

COpAmpSim::COpAmpSim(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Oversampler(kOver, lChannels, lMaxFrames)
{
    if (lChannels < 1 || lChannels > kMaxChannels)
        throw std::invalid_argument("configuration issue");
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
    case kGain: fValue = GainFromDb(-fValue); break; // what is fed back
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

// tanh of half of t, from the first terms of its exponential; t from 0 on
static inline TFloat4 Bend(TFloat4 t)
{
    const TFloat4 t2 = t * t;
    const TFloat4 e = t + 0.5f * t2 + t * t2 * (0.16666667f + 0.041666664f * t + 0.0083f * t2); // less 1
    return e / (e + 2.0f);
}

long COpAmpSim::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    TRamp aSettings[kOutputGain + 1];
    for (int i = 0; i <= kOutputGain; ++i)
        aSettings[i] = m_aSettings[i].Next(lFrames);
    float* apHigh[kMaxChannels] = {};
    for (long c = 0; c < m_lNumOutputs; ++c) {
        aSettings[kInputGain].Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], lFrames);
        apHigh[c] = m_Oversampler.Up(c, pInfo->m_ppOutputs[c], lFrames);
    }

    float* const pLeft = apHigh[0];
    float* const pRight = apHigh[m_lNumOutputs - 1]; // may be the left one
    const TFloat4 vLimit = Splat4(1.125f);
    TFloat4 vDifference = m_vDifference, vCommon = m_vCommon, vOut = m_vOut;
    for (long i = 0; i < lFrames; ++i) {
        const auto at = [&](EParameter e) { return aSettings[e].At(i); };
        const float fVoltage = at(kDiffVoltage), fInvVoltage = 1.0f / fVoltage, fFeedback = at(kGain),
                    fDiffWeight = at(kInputCutoff), fCommonWeight = at(kCommonModeCutoff),
                    fAsymmetry = at(kSlewAsymmetry), fSupply = at(kSupply), fInvSupply = 1.0f / fSupply;
        // A step that takes the output past where the feedback wants it swings to and fro for ever
        const float fStep = std::min(at(kSlewRate) * fInvVoltage, 1.5f / fFeedback) * fInvSupply;
        // Each step waits for the one before it, so everything that can be known earlier is: the output is counted in
        // supplies, and only the bent difference comes last.
        const float fBack = fFeedback * fSupply, fIn = 2.0f * fInvVoltage, fBackIn = fIn * fBack,
                    fBent = fDiffWeight * fVoltage, fKept = 1.0f - fDiffWeight, fBentStep = fStep * fBent,
                    fKeptStep = fStep * fKept, fRiseStep = fStep * fAsymmetry;
        TFloat4 v = vOut * fInvSupply;
        for (long k = kOver * i; k < kOver * (i + 1); ++k) {
            const TFloat4 x = { pLeft[k], pRight[k], 0.0f, 0.0f };
            const TFloat4 vFedBack = fBackIn * v; // first, so that the compiler fuses this product and not the other
            const TFloat4 vDriven = fIn * x - vFedBack;
            const TFloat4 vBent = Bend(Min4(Abs4(vDriven), Splat4(200.0f)));
            const TInt4 below = vDriven < 0.0f;
            const TFloat4 vRise = Max4(x, fBack * v) - vCommon;
            vCommon += fCommonWeight * vRise;
            const TFloat4 vRest = v + fKeptStep * vDifference + fRiseStep * vRise;
            vDifference = fKept * vDifference + (below ? Splat4(-fBent) : Splat4(fBent)) * vBent;
            const TFloat4 vNew = vRest + (below ? Splat4(-fBentStep) : Splat4(fBentStep)) * vBent;
            const TFloat4 z = Max4(Min4(vNew, vLimit), -vLimit), z2 = z * z, z4 = z2 * z2;
            v = z - (0.043304928f * z) * (z4 * z4); // meets the supply without an edge
            const TFloat4 vVolts = fSupply * v;
            pRight[k] = vVolts[1];
            pLeft[k] = vVolts[0];
        }
        vOut = fSupply * v;
    }
    const bool bSound = std::isfinite(Sum4(vDifference + vCommon + vOut)); // a damaged sample doesn't stay
    m_vDifference = bSound ? vDifference : TFloat4{};
    m_vCommon = bSound ? vCommon : TFloat4{};
    m_vOut = bSound ? vOut : TFloat4{};

    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Oversampler.Down(c, pInfo->m_ppOutputs[c], lFrames);
        aSettings[kOutputGain].Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
