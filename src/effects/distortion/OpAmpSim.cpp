#include "effects/distortion/OpAmpSim.h"
#include "dsp/Units.h"
#include <algorithm>
#include <stdexcept>

COpAmpSim::COpAmpSim(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Oversampler(kOver, lChannels, lMaxFrames),
      m_Input(CGlide::Frames(20.0f, fFs), 1.0f), m_Output(CGlide::Frames(20.0f, fFs), 1.0f)
{
    if (lChannels > kMaxChannels)
        throw std::invalid_argument("configuration issue");
}

void COpAmpSim::Coefficients(int iParameter, float fValue)
{
    const float fRate = float(kOver) * m_fFs;
    const auto weight = [=] { return float(-std::expm1(-2000.0 * M_PI * double(fValue) / double(fRate))); };
    switch (iParameter) {
    case kInputGain: m_Input.Set(GainFromDb(fValue)); break;
    case kDiffVoltage: m_fDiffVoltage = fValue; break;
    case kInputCutoff: m_fDiffWeight = weight(); break;
    case kSlewRate: m_fSlew = 1e6f * fValue / fRate; break;
    case kCommonModeCutoff: m_fCommonWeight = weight(); break;
    case kSlewAsymmetry: m_fAsymmetry = fValue; break;
    case kGain: m_fFeedback = GainFromDb(-fValue); break;
    case kSupply: m_fSupply = fValue; break;
    case kOutputGain: m_Output.Set(GainFromDb(fValue)); break;
    }
}

void COpAmpSim::Reset()
{
    m_Oversampler.Reset();
    m_Input.Jump();
    m_Output.Jump();
    m_vDifference = m_vCommon = m_vOut = TFloat4{};
}

// tanh, from the first terms of its exponential
static inline TFloat4 Bend(TFloat4 x)
{
    const TFloat4 t = 2.0f * Min4(Abs4(x), Splat4(100.0f));
    const TFloat4 e = t * (1.0f + t * (0.5f + t * (0.16666667f + t * (0.041666664f + t * 0.0083f)))); // less 1
    const TFloat4 y = e / (e + 2.0f);
    return x < 0.0f ? -y : y;
}

long COpAmpSim::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp input = m_Input.Next(lFrames), output = m_Output.Next(lFrames);
    float* apHigh[kMaxChannels] = {};
    for (long c = 0; c < m_lNumOutputs; ++c) {
        input.Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], lFrames);
        apHigh[c] = m_Oversampler.Up(c, pInfo->m_ppOutputs[c], lFrames);
    }

    // A step that takes the output past where the feedback wants it swings to and fro for ever
    const float fVoltage = m_fDiffVoltage, fInvVoltage = 1.0f / fVoltage, fFeedback = m_fFeedback,
                fStep = std::min(m_fSlew * fInvVoltage, 1.5f / fFeedback), fSupply = m_fSupply,
                fInvSupply = 1.0f / fSupply;
    const TFloat4 vLimit = Splat4(1.125f);
    TFloat4 vDifference = m_vDifference, vCommon = m_vCommon, vOut = m_vOut;
    for (long i = 0; i < kOver * lFrames; ++i) {
        TFloat4 x{};
        for (long c = 0; c < m_lNumOutputs; ++c)
            x[c] = apHigh[c][i];
        const TFloat4 vBack = fFeedback * vOut;
        vDifference += m_fDiffWeight * (fVoltage * Bend((x - vBack) * fInvVoltage) - vDifference);
        const TFloat4 vRise = Max4(x, vBack) - vCommon;
        vCommon += m_fCommonWeight * vRise;
        vOut += fStep * (vDifference + m_fAsymmetry * vRise);
        const TFloat4 z = Max4(Min4(vOut * fInvSupply, vLimit), -vLimit), z2 = z * z, z4 = z2 * z2;
        vOut = fSupply * z * (1.0f - 0.043304928f * z4 * z4); // meets the supply without an edge
        for (long c = 0; c < m_lNumOutputs; ++c)
            apHigh[c][i] = vOut[c];
    }
    const bool bSound = std::isfinite(Sum4(vDifference + vCommon + vOut)); // a damaged sample doesn't stay
    m_vDifference = bSound ? vDifference : TFloat4{};
    m_vCommon = bSound ? vCommon : TFloat4{};
    m_vOut = bSound ? vOut : TFloat4{};

    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Oversampler.Down(c, pInfo->m_ppOutputs[c], lFrames);
        output.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
