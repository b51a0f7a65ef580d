/*
 * Ties gain, Q-Factor and heard Q of each registered peak together through one scale. The
 * constructor watches the coupling's two parameters, and RegisterControlSet adds a set of three
 * for each peak. After that, FilterRequest limits a requested heard Q, and UpdateRequest brings
 * the other values in line after a change. Both use the strength and asymmetry cached by
 * ReadStrength, which runs at construction and when switch or mode changes.
 */
#include "effects/eq/channel/DEPGainQCoupling.h"
#include "framework/PlugInShell.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

static constexpr float kProportional = 10.0f, kCutFactor = 3.0f;

CDEPGainQCoupling::CDEPGainQCoupling(CPlugInShell* pShell, long lSwitch, long lMode) : CDEPDependency(Need(pShell))
{
    C *pSwitch = Need(lSwitch), *pMode = Need(lMode);
    m_iSwitch = Watch(pSwitch, C::kUpdateRules, 0);
    m_iMode = Watch(pMode, C::kUpdateRules, 0);
    // Has to follow both Watch calls, since it reads the parameters through the indices they
    // return.
    ReadStrength();
}

void CDEPGainQCoupling::RegisterControlSet(long lGain, long lQFactor, long lRealQ)
{
    C *pGain = m_pShell->GetController(int(lGain)), *pQFactor = m_pShell->GetController(int(lQFactor)),
      *pRealQ = m_pShell->GetController(int(lRealQ));
    if (!pGain || !pQFactor || !pRealQ)
        return;
    constexpr int kFollows = C::kFlagLeads | C::kFlagLed;
    TSet set;
    // Fader position 0 gives the lowest Q-Factor, from which FilterRequest derives the lowest
    // heard Q.
    pQFactor->MapFaderPosToValue(0, set.m_fMinQ);
    set.m_iGain = Watch(pGain, C::kUpdateRules, C::kFlagLeads);
    set.m_iRealQ = Watch(pRealQ, C::kFilterRules | C::kUpdateRules | C::kMouseRules, kFollows);
    set.m_iQFactor = Watch(pQFactor, C::kUpdateRules, kFollows);
    m_vSets.push_back(set);
}

float CDEPGainQCoupling::Value(int iWatched) const
{
    C const* p = Watched(iWatched);
    return p ? p->GetValue() : 0.0f;
}

// The sign of the mode only selects the asymmetry: a mode of -2 with the switch at 1 gives
// strength 2, and cuts count three times.
float CDEPGainQCoupling::Strength(float fSwitch, float fMode) { return std::abs(fMode) * fSwitch; }
float CDEPGainQCoupling::Asymmetry(float fMode) { return fMode >= 0.0f ? 1.0f : kCutFactor; }

void CDEPGainQCoupling::ReadStrength()
{
    const float fMode = Value(m_iMode);
    m_fStrength = Strength(Value(m_iSwitch), fMode);
    m_fAsymmetry = Asymmetry(fMode);
}

// Strength 1 at +6 dB gives 1 + 6 * (0.06 + 0.03375) = 1.5625; at -6 dB with asymmetry 3 it is
// 2.6875. With no negative strength or asymmetry the result is at least 1, so UpdateRequest can
// divide by it.
float CDEPGainQCoupling::GetQScaleFromGainAndStrength(float fGain, float fStrength, float fAsymmetry)
{
    const float fLevel = std::abs(fGain);
    // Strengths within 0.5 of 10 use the gain's amplitude ratio instead, about 2 at 6 dB, and
    // ignore the asymmetry.
    if (std::abs(fStrength - kProportional) < 0.5f)
        return std::pow(10.0f, 0.05f * fLevel);
    return 1.0f + fLevel * (fGain < 0.0f ? fStrength * fAsymmetry : fStrength) * (0.06f + 0.005625f * fLevel);
}

// The pointer leads into m_vSets, so it must not be kept across a RegisterControlSet.
CDEPGainQCoupling::TSet const* CDEPGainQCoupling::FindRealQ(long lIndex) const
{
    for (TSet const& set : m_vSets)
        if (IsWatched(set.m_iRealQ, lIndex))
            return &set;
    return nullptr;
}

// Limits the heard Q, so that the Q-Factor that follows from it stays in its range
long CDEPGainQCoupling::FilterRequest(long lIndex, long lPosition, long)
{
    TSet const* pSet = m_fStrength == 0.0f ? nullptr : FindRealQ(lIndex);
    C const* pRealQ = pSet ? Watched(pSet->m_iRealQ) : nullptr;
    float fQ = 0.0f;
    if (!pRealQ || !pRealQ->MapFaderPosToValue(lPosition, fQ))
        return lPosition;
    // With a lowest Q-Factor of 0.1 and a scale of 1.5625, a requested 0.12 is raised to 0.15625.
    const float fLowest = GetQScaleFromGain(Value(pSet->m_iGain)) * pSet->m_fMinQ;
    if (fQ < fLowest)
        pRealQ->MapValueToFaderPos(fLowest, lPosition);
    return lPosition;
}

// The heard Q is always computed from the Q-Factor as it was rounded to its steps: only the Q-Factor is saved, and a
// setting has to sound the same when it is loaded
void CDEPGainQCoupling::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    const auto Set = [&](int iWatched, float fValue) {
        if (C* p = Watched(iWatched))
            p->SetValue(fValue, lMode, this, lIndex, eSource);
    };
    if (IsWatched(m_iSwitch, lIndex) || IsWatched(m_iMode, lIndex)) {
        // The old values are kept before ReadStrength overwrites them, because the old scale is
        // needed below.
        const float fStrength = m_fStrength, fAsymmetry = m_fAsymmetry;
        ReadStrength();
        if (m_fStrength == fStrength && m_fAsymmetry == fAsymmetry)
            return;
        for (TSet const& set : m_vSets) {
            const float fGain = Value(set.m_iGain), fScale = GetQScaleFromGain(fGain);
            const float fOld = GetQScaleFromGainAndStrength(fGain, fStrength, fAsymmetry);
            // Keeps the heard Q: if the scale goes from 1 to 1.5625, a Q-Factor of 1 becomes 0.64.
            // The next line reads the Q-Factor back, so that its rounding is included.
            Set(set.m_iQFactor, Value(set.m_iQFactor) * fOld / fScale);
            Set(set.m_iRealQ, Value(set.m_iQFactor) * fScale);
        }
        return;
    }
    for (TSet const& set : m_vSets) {
        const float fScale = GetQScaleFromGain(Value(set.m_iGain));
        // Without strength the scale is 1 at any gain, so a gain change then leaves the heard Q
        // alone.
        if (IsWatched(set.m_iQFactor, lIndex) || (IsWatched(set.m_iGain, lIndex) && m_fStrength != 0.0f))
            return Set(set.m_iRealQ, Value(set.m_iQFactor) * fScale);
        // While a setting loads, the heard Q must not write back to the Q-Factor, which is the
        // saved one of the two.
        if (IsWatched(set.m_iRealQ, lIndex) && !C::IsLoading(lMode)) {
            Set(set.m_iQFactor, Value(set.m_iRealQ) / fScale);
            return Set(set.m_iRealQ, Value(set.m_iQFactor) * fScale);
        }
    }
}

// Dragging the heard Q on the graph is reported to the host as a touch of the Q-Factor
bool CDEPGainQCoupling::MouseRequest(long lIndex, bool bDown)
{
    TSet const* pSet = FindRealQ(lIndex);
    if (C* pQFactor = pSet ? Watched(pSet->m_iQFactor) : nullptr)
        pQFactor->ChangeMouseState(bDown, this, lIndex);
    return true;
}
}
