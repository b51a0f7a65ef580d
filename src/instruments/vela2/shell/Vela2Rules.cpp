/*
 * Rules that tie parameters together, and a control that shows a time. A rule watches its
 * parameters when it is built and finds them again by index, in the order of the Watch calls.
 * Their changes arrive in UpdateRequest, which moves or sets other parameters with the rule as
 * sender. The macro keeps for each client the position it would have with the macro at 0 and adds
 * the macro's share to that, so a stop at an end is undone when the macro turns back.
 */
#include "instruments/vela2/shell/Vela2Rules.h"
#include "framework/PlugInShell.h"
#include "instruments/vela2/Vela2Controls.h"
#include "instruments/vela2/Vela2Params.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;
using namespace Vela2Param;

static long PositionOf(C const& controller, float fValue, long lElse)
{
    long p;
    return controller.MapValueToFaderPos(fValue, p) ? p : lElse;
}

// Macros

static constexpr int kMacro = 0; // the first that is watched

CDEPGenericMacro::CDEPGenericMacro(CPlugInShell* pShell, long lMacro) : CDEPDependency(Need(pShell))
{
    C* const pMacro = Need(lMacro);
    Watch(pMacro, C::kUpdateRules | C::kMouseRules, 0);
    m_fMacro = pMacro->GetValue();
}

void CDEPGenericMacro::RegisterClientControl(long lIndex)
{
    C* const p = m_pShell->GetController(int(lIndex));
    if (!p)
        return;
    float fFirst;
    // Position 0 is tried first, so a control that starts at the value 0 has exactly 0 as its
    // zero, which CalcReferencePos treats as one-sided.
    const long lZero = p->MapFaderPosToValue(0, fFirst) && fFirst == 0.0f ? 0 : PositionOf(*p, 0.0f, 0);
    // The side starts at 0, so the macro passes over a new client until CalcReferencePos has run
    // for it.
    m_vClients.push_back({ Watch(p, C::kUpdateRules, C::kFlagLed), lZero, lZero, 0L, p->GetMaxPosition() });
}

CDEPGenericMacro::TClient* CDEPGenericMacro::FindClient(long lIndex)
{
    const auto it = std::find_if(m_vClients.begin(), m_vClients.end(),
                                 [&](TClient const& client) { return IsWatched(client.m_iWatched, lIndex); });
    return it == m_vClients.end() ? nullptr : &*it;
}

// Takes the macro's share off the position. With centre 0, end 127, macro 0.5 and position 100 the
// share is 63 and the reference 37. At macro 1 UpdateRequest gets 37 + 127 = 164 and stops at 127;
// back at 0 it gets 37 again.
void CDEPGenericMacro::CalcReferencePos(TClient& client, long lPosition) const
{
    const long lCentre = client.m_lCentre;
    // A centre of 0 has nothing below it, so a client standing there counts as above and can still
    // be moved.
    client.m_iSide = lPosition < lCentre ? -1 : lPosition > lCentre || lCentre == 0 ? 1 : 0;
    client.m_lReference = lCentre <= lPosition ? lPosition - long(m_fMacro * float(client.m_lHigh - lCentre))
                                               : lPosition + long(m_fMacro * float(lCentre - client.m_lLow));
}

void CDEPGenericMacro::ActivateClientControl(long lIndex, bool bActive)
{
    TClient* const p = FindClient(lIndex);
    // The macro may have moved while the client was inactive; with the old reference the client
    // would jump at the macro's next move.
    if (p && p->m_bActive.Exchange(bActive) != bActive && bActive)
        CalcReferencePos(*p, WatchedPosition(p->m_iWatched));
}

void CDEPGenericMacro::RestrictClientRange(long lIndex, long lLow, long lHigh)
{
    TClient* const p = FindClient(lIndex);
    if (!p)
        return;
    lLow = std::max(lLow, 0L);
    if (lHigh < 0)
        lHigh = Watched(p->m_iWatched)->GetMaxPosition();
    p->m_lLow = lLow;
    p->m_lHigh = lHigh;
    // A zero outside the new range gives way to the nearer end: zero 0 in the range 1 to 4 makes
    // the centre 1. The bounds are sorted because std::clamp needs the lower one first.
    p->m_lCentre = std::clamp(p->m_lZero, std::min(lLow, lHigh), std::max(lLow, lHigh));
    CalcReferencePos(*p, WatchedPosition(p->m_iWatched));
}

void CDEPGenericMacro::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (!IsWatched(kMacro, lIndex)) {
        // Runs first because it may change the client's range, on which the reference depends.
        // During the macro's own moves no reference is taken here, since a position stopped at an
        // end would replace the true one.
        OnUpdateRequest(lIndex, lPosition);
        if (TClient* const p = FindClient(lIndex); p && !m_bMoves)
            CalcReferencePos(*p, lPosition);
        return;
    }
    const float f = Watched(kMacro)->GetValue();
    // The value is stored even while loading, so that references taken afterwards count with it.
    if (m_fMacro.Exchange(f) == f || C::IsLoading(lMode))
        return;
    m_bMoves = true;
    for (TClient const& client : m_vClients) {
        // Copied first, because moving the client leads back into UpdateRequest, where
        // OnUpdateRequest can change these fields.
        const long lReference = client.m_lReference, lCentre = client.m_lCentre, lLow = client.m_lLow,
                   lHigh = client.m_lHigh;
        const int iSide = client.m_iSide;
        C* const p = Watched(client.m_iWatched);
        if (!p || !client.m_bActive || iSide == 0)
            continue;
        const long lTo = iSide > 0 ? std::clamp(lReference + long(f * float(lHigh - lCentre)), lCentre, lHigh)
                                   : std::clamp(lReference - long(f * float(lCentre - lLow)), lLow, lCentre);
        p->SetFaderPosition(lTo, lMode, this, lIndex, eSource, false);
    }
    m_bMoves = false;
}

bool CDEPGenericMacro::MouseRequest(long lIndex, bool bDown)
{
    for (TClient const& client : m_vClients)
        if (C* const p = Watched(client.m_iWatched); p && IsWatched(kMacro, lIndex))
            p->ChangeMouseState(bDown, this, lIndex);
    return true;
}

void CDEPGenericMacroVela2Wave::OnUpdateRequest(long lIndex, long lPosition)
{
    for (long i = 0; i < 3; ++i) {
        const long lWave = kWave + i * kPerOsc, lTable = kTable + i * kPerOsc,
                   lLastPlain = i == 0 ? long(kNarrowPulse1) : long(kSaw);
        if (lIndex != lWave)
            continue;
        ActivateClientControl(lWave, lPosition != 0);
        ActivateClientControl(lTable, lPosition == 0);
        // Each group of waveforms gets a range of its own, so the macro can't carry a wave from
        // one group into another.
        if (lPosition == 0)
            RestrictClientRange(lWave, 0, 0);
        else if (lPosition <= lLastPlain)
            RestrictClientRange(lWave, 1, lLastPlain);
        else // degrees of frequency modulation, or widths of a pulse
            RestrictClientRange(lWave, lLastPlain + 1, -1);
    }
}

// The triangle of the oscillators

CDEPOscMixTriangle::CDEPOscMixTriangle(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
{
    // The order of these calls must match kX, kY and kLevels, which serve as the indices.
    Watch(Need(kOscX), C::kUpdateRules, C::kFlagLeads);
    Watch(Need(kOscY), C::kUpdateRules | C::kFilterRules, C::kFlagLed);
    for (long l = kOsc1Level; l <= kOsc3Level; ++l)
        Watch(Need(l), 0, C::kFlagLed | C::kFlagFixed);
}

long CDEPOscMixTriangle::FilterRequest(long lIndex, long lPosition, long)
{
    float fY;
    if (!IsWatched(kY, lIndex) || !Watched(kX) || !Watched(kY)->MapFaderPosToValue(lPosition, fY))
        return lPosition;
    const float fInside = CVela2Controls::InTriangle(Watched(kX)->GetValue(), fY);
    return fInside == fY ? lPosition : PositionOf(*Watched(kY), fInside, lPosition);
}

void CDEPOscMixTriangle::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    C *const pX = Watched(kX), *const pY = Watched(kY);
    if (!pX || !pY)
        return;
    const float fX = pX->GetValue(), fInside = CVela2Controls::InTriangle(fX, pY->GetValue());
    // FilterRequest fitted Y to the old X, so a new X can leave it outside.
    if (IsWatched(kX, lIndex) && !C::IsLoading(lMode) && fInside != pY->GetValue())
        if (const long p = PositionOf(*pY, fInside, -1); p >= 0)
            pY->SetFaderPosition(p, lMode, this, lIndex, eSource, true);
    float afLevels[3];
    CVela2Controls::OscLevelsFromXY(fX, pY->GetValue(), afLevels);
    for (int i = 0; i < 3; ++i)
        if (C* const p = Watched(kLevels + i))
            p->SetValue(100.0f * afLevels[i], C::kModeHost, this, lIndex, eSource);
}

CDEPSelectionAndModeBasedSwitch::CDEPSelectionAndModeBasedSwitch(CPlugInShell* pShell, std::vector<long> vSelections,
                                                                 float fValue, long lMode, std::vector<float> vModes,
                                                                 void const* pKey)
    : CDEPDependency(Need(pShell)), m_iSelections(int(vSelections.size())), m_fValue(fValue),
      m_vModes(std::move(vModes)), m_pKey(static_cast<KolxObject const*>(pKey))
{
    for (long l : vSelections)
        Watch(Need(l), C::kUpdateRules, 0);
    if (lMode >= 0)
        m_iMode = Watch(Need(lMode), C::kUpdateRules, 0);
}

void CDEPSelectionAndModeBasedSwitch::UpdateRequest(long, long, long, EventSource)
{
    bool b = false;
    // Positions are compared, not values. A menu without m_fValue gives -1 and so doesn't match
    // while it stands at an entry.
    for (int i = 0; i < m_iSelections; ++i)
        b = b || (Watched(i) && WatchedPosition(i) == PositionOf(*Watched(i), m_fValue, -1));
    if (m_iMode >= 0 && Watched(m_iMode))
        for (float f : m_vModes)
            b = b || std::abs(f - Watched(m_iMode)->GetValue()) < 1e-6f;
    m_pShell->SetValueForKey(m_pKey.Get(), b ? kKolxTrue : kKolxFalse);
}

// The loop's way back

CCTRLLoopSmooth::CCTRLLoopSmooth(CCTRLDelegate* pDelegate, CVela2Controls const& controls)
    : CCTRLPoly("Loop Smooth", "LpSmo", "", 0.0f, 10000.0f, 4, 127, pDelegate, false, "#3.2f", 2, 0.000125f),
      m_Controls(controls)
{}

// The text is the time that the envelope has now, not one worked out from the position that is
// asked for.
bool CCTRLLoopSmooth::MapFaderPosToString(char* pBuffer, unsigned long uSize, long)
{
    char acValue[32], acUnit[8];
    if (!pBuffer || !uSize || !m_Controls.GetVecEnvTimeString(0, acValue, sizeof acValue, acUnit, sizeof acUnit))
        return false;
    std::snprintf(pBuffer, uSize, "%s%s", acValue, acUnit);
    return true;
}

bool CCTRLLoopSmooth::MapStringToFaderPos(char const* pText, long& lPosition)
{
    char acNow[40];
    // The shown time isn't on this control's own scale, so getting the same text back means the
    // present position. Other text is read by the base class.
    if (pText && MapFaderPosToString(acNow, sizeof acNow, 0) && std::strcmp(acNow, pText) == 0) {
        lPosition = std::max(GetPosition(), 0L); // also where it has no time: "---"
        return true;
    }
    return CCTRLPoly::MapStringToFaderPos(pText, lPosition);
}
}
