/*
 * Keeps one or two amount faders at a fixed distance from a main fader. The constructor watches
 * the faders and measures the distances; from then on UpdateRequest either measures a distance
 * again, when its own fader moves, or moves the amounts along with the main fader. The distances
 * in m_alOffset are what counts: a fader that is held at an end of its scale no longer shows its
 * own, so HiddenDistances packs them for settings, and TakeHiddenDistances restores them after
 * TakePositions has measured.
 */
#include "instruments/drumlin/DEPModulationSlider.h"
#include "params/CTRLController.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

CDEPModulationSlider::CDEPModulationSlider(CPlugInShell* pShell, long lMain, long lMod, long lVia)
    : CDEPDependency(Need(pShell)), m_iFaders(lVia == lMod ? kVia : kNumFaders)
{
    C* const apFaders[kNumFaders] = { Need(lMain), Need(lMod), Need(lVia) };
    for (int i = 0; i < m_iFaders; ++i)
        Watch(apFaders[i], C::kUpdateRules, i == kMain ? C::kFlagLeads : C::kFlagLed);
    TakePositions();
}

void CDEPModulationSlider::TakePositions()
{
    for (int i = 0; i < m_iFaders; ++i) {
        m_alOffset[i] = WatchedPosition(i) - WatchedPosition(kMain);
        if (i > kMain && Watched(i) && Watched(i - 1))
            Watched(i)->SetPresetValue(Watched(i - 1)->GetValue(), this);
    }
}

void CDEPModulationSlider::ModViaAmnt(float& fMod, float& fVia) const
{
    fMod = float(m_alOffset[kMod]);
    fVia = float(m_alOffset[m_iFaders - 1]);
}

void CDEPModulationSlider::InitModViaAmnt(long lMod, long lVia)
{
    m_alOffset[kMod] = lMod;
    m_alOffset[kVia] = lVia;
}

static constexpr long kPlaces = 1024, kNoDistance = kPlaces / 2; // more than these faders have positions

float CDEPModulationSlider::HiddenDistances() const
{
    bool bHidden = false;
    for (int i = kMod; i < m_iFaders; ++i)
        bHidden = bHidden || WatchedPosition(i) - WatchedPosition(kMain) != m_alOffset[i];
    // The clamp keeps both places within 1 to 1023, so the number is at least 1025, can't be
    // mistaken for 0 and stays below 2^20, which a float holds exactly. Distances 100 and -20 give
    // 1024 * 612 + 492 = 627180.
    const auto place = [this](int i) { return std::clamp(m_alOffset[i] + kNoDistance, 1L, kPlaces - 1); };
    return bHidden ? float(kPlaces * place(kMod) + place(m_iFaders - 1)) : 0.0f;
}

void CDEPModulationSlider::TakeHiddenDistances(float f)
{
    if (!(f >= float(kPlaces) && f < float(kPlaces * kPlaces)) || !Watched(kMain))
        return;
    const long alTo[kNumFaders] = { 0, long(f) / kPlaces - kNoDistance, long(f) % kPlaces - kNoDistance };
    const long lMain = WatchedPosition(kMain), lMost = Watched(kMain)->GetMaxPosition();
    for (int i = kMod; i < m_iFaders; ++i)
        // Unless the number belongs to other positions
        if (std::clamp(lMain + alTo[i], 0L, lMost) == WatchedPosition(i))
            m_alOffset[i] = alTo[i];
}

void CDEPModulationSlider::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (C::IsLoading(lMode)) // all positions come as they were saved
        return;
    for (int i = kMod; i < m_iFaders; ++i) {
        if (IsWatched(i, lIndex)) {
            m_alOffset[i] = std::max(lPosition, 0L) - WatchedPosition(kMain);
            if (i + 1 < m_iFaders && Watched(i + 1))
                Watched(i + 1)->SetPresetValue(Watched(i)->GetValue(), this);
        } else if (IsWatched(kMain, lIndex) && Watched(i)) {
            Watched(i)->SetPresetValue(Watched(i - 1)->GetValue(), this);
            // The distance stays as it is when the clamp bites: with 100 and a top of 1000, moving
            // the main fader to 950 shows 1000, and moving it back to 800 shows 900.
            const long lTo = std::clamp(std::max(lPosition, 0L) + m_alOffset[i], 0L, Watched(kMain)->GetMaxPosition());
            Watched(i)->SetFaderPosition(lTo, C::kModeRule, this, lIndex, eSource, false);
        }
    }
}
}
