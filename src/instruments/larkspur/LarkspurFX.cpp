#include "instruments/larkspur/LarkspurFX.h"

using namespace ModulationDelay;

CLarkspurFX::CLarkspurFX(float fFs, long lMaxFrames)
    : m_aEffects{ { fFs, 2, 2, lMaxFrames, 60.0f, 0, false }, { fFs, 2, 2, lMaxFrames, 100.0f, 0, false } }
{
    struct TRow
    {
        TParaID m_eID;
        float m_fChorus, m_fFlanger;
    };
    static constexpr TRow kRows[] = {
        { kDelayMs,      0.3f,     0.5f },
        { kWidthMs,      9.13f,    5.0f },
        { kFeedback,     1.0f,     51.0f },
        { kUnlinkLfos,   0.0f,     0.0f },
        { kAllpassFreqL, 20000.0f, 1000.0f },
        { kAllpassFreqR, 10000.0f, 1000.0f },
        { kSmoothTime,   52.1f,    52.1f },
        { kPhaseSpread,  180.0f,   180.0f },
    };
    for (TRow const& row : kRows) {
        m_aEffects[0].SetParameter(row.m_eID, row.m_fChorus);
        m_aEffects[1].SetParameter(row.m_eID, row.m_fFlanger);
    }
    Set({});
}

void CLarkspurFX::Set(TLarkspurFXSettings const& s)
{
    const TLarkspurFXSettings old = m_Settings;
    m_Settings = s;
    CModulationDelay& effect = m_aEffects[s.m_iType];
    if (s.m_bOn && (!old.m_bOn || s.m_iType != old.m_iType))
        effect.Reset(); // what it heard last is long ago
    effect.SetParameter(kMix, 50.0f * s.m_fIntensity);
    effect.SetParameter(kLfo1RateL, s.m_fRate);
    effect.SetParameter(kLfo1RateR, s.m_fRate);
}

void CLarkspurFX::Process(TProcessInfo* pInfo)
{
    if (!m_Settings.m_bOn)
        return;
    TProcessInfo fx(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_aEffects[m_Settings.m_iType].Process(&fx);
}

void CLarkspurFX::Reset()
{
    for (CModulationDelay& effect : m_aEffects)
        effect.Reset();
}
