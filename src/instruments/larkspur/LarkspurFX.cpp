/*
 * Runs a chorus or a flanger over the finished stereo sound, in place, and blends it with the dry
 * signal. The constructor gives both delays their fixed character from a table; Set chooses one
 * and passes on its rate, and Process runs the chosen one. A freshly chosen effect starts with an
 * empty delay line, so the wet level stays at 0 until the line has had time to fill.
 */
#include "instruments/larkspur/LarkspurFX.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

using namespace ModulationDelay;

// m_lFill must stay declared before m_Wet, which is built from it.
CLarkspurFX::CLarkspurFX(float fFs, long lMaxFrames)
    : m_aEffects{ { fFs, 2, 2, lMaxFrames, 60.0f, 0, false }, { fFs, 2, 2, lMaxFrames, 100.0f, 0, false } },
      m_lFill(long(0.02f * fFs)), m_Wet(m_lFill)
{
    for (auto& dry : m_aDry)
        dry.Allocate(size_t(lMaxFrames));
    struct TRow
    {
        TParaID m_eID;
        float m_fChorus, m_fFlanger;
    };
    static constexpr TRow kRows[] = {
        { kMix, 100.0f, 100.0f }, // Process adds the dry sound
        { kDelayMs, 0.3f, 0.5f },
        { kWidthMs, 9.13f, 5.0f },
        { kFeedback, 1.0f, 51.0f },
        { kUnlinkLfos, 0.0f, 0.0f },
        { kAllpassFreqL, 20000.0f, 1000.0f },
        { kAllpassFreqR, 10000.0f, 1000.0f },
        { kSmoothTime, 52.1f, 52.1f },
        { kPhaseSpread, 180.0f, 180.0f },
    };
    for (TRow const& row : kRows) {
        m_aEffects[0].SetParameter(row.m_eID, row.m_fChorus);
        m_aEffects[1].SetParameter(row.m_eID, row.m_fFlanger);
    }
    for (CModulationDelay& effect : m_aEffects)
        for (TParaID eID : { kLfo1RateL, kLfo1RateR })
            effect.SetParameter(eID, m_Settings.m_fRate);
}

void CLarkspurFX::Set(TLarkspurFXSettings const& s)
{
    const TLarkspurFXSettings old = std::exchange(m_Settings, s);
    CModulationDelay& effect = m_aEffects[s.m_iType];
    if (s.m_bOn && (!old.m_bOn || s.m_iType != old.m_iType)) {
        effect.Reset(); // it still holds sound from long ago
        m_Wet.JumpTo(0.0f);
        m_lFilling = m_lFill;
    }
    // The effect that isn't chosen keeps its old rate, so a change of type has to send the rate
    // again.
    for (TParaID eID : { kLfo1RateL, kLfo1RateR })
        if (s.m_fRate != old.m_fRate || s.m_iType != old.m_iType)
            effect.SetParameter(eID, s.m_fRate);
}

void CLarkspurFX::Process(TProcessInfo* pInfo)
{
    if (!m_Settings.m_bOn)
        return;
    const long lFrames = pInfo->m_lFrames;
    for (size_t c = 0; c < 2; ++c)
        std::copy_n(pInfo->m_ppOutputs[c], lFrames, m_aDry[c].data());
    TProcessInfo fx(pInfo->m_lPosition, lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_aEffects[m_Settings.m_iType].Process(&fx);
    // Counted down before the test: at 48 kHz 960 frames are to be filled, so with blocks of 512
    // the first leaves 448 and stays dry, and the second leaves 0 and starts the glide.
    m_lFilling = std::max(m_lFilling - lFrames, 0L);
    const TRamp wet = m_Wet.To(m_lFilling > 0 ? 0.0f : 0.5f * m_Settings.m_fIntensity, lFrames);
    for (size_t c = 0; c < 2; ++c)
        wet.Mix(m_aDry[c].data(), pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
}

void CLarkspurFX::Reset()
{
    for (CModulationDelay& effect : m_aEffects)
        effect.Reset();
    Jump();
}

void CLarkspurFX::Jump()
{
    m_Wet.JumpTo(0.5f * m_Settings.m_fIntensity);
    m_lFilling = 0;
}
}
