/*
 * Keeps parameters in step by two sets of rules: one moves a parameter's partner along with it,
 * the other translates between a preset number and ten single parameters, both ways. Each reacts
 * in UpdateRequest to a change of something it watches and may then set other parameters. The
 * order of the Watch calls gives each parameter its place, which the enums of the classes name, so
 * the two have to agree.
 */
#include "effects/delay/StereoDelayRules.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

CDEPStereoLink::CDEPStereoLink(CPlugInShell* pShell, long lSwitch, long lInverter) : CDEPDependency(Need(pShell))
{
    C *const pSwitch = Need(lSwitch), *const pInverter = Need(lInverter);
    Watch(pSwitch, 0, C::kFlagTakenOver);
    Watch(pInverter, 0, C::kFlagTakenOver);
}

void CDEPStereoLink::RegisterCtrlPair(long lLeft, long lRight)
{
    C *const pLeft = Need(lLeft), *const pRight = Need(lRight);
    // Measure writes to the new slot, so it has to be there first. The second call, with both
    // sides watched, gives the distance that counts.
    m_vDistances.push_back(0);
    for (C* p : { pLeft, pRight })
        Measure(Watch(p, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed));
}

int CDEPStereoLink::Partner(long lIndex) const
{
    // Pairs lie side by side from place 2 on: 2 and 3, then 4 and 5. Place 5 is a right side, so
    // its partner is 4.
    for (int i = kFirstPair, iEnd = kFirstPair + 2 * int(m_vDistances.size()); i < iEnd; ++i)
        if (IsWatched(i, lIndex))
            return IsRight(i) ? i - 1 : i + 1;
    return -1;
}

void CDEPStereoLink::Measure(int iPartner)
{
    const int iLeft = IsRight(iPartner) ? iPartner - 1 : iPartner;
    Distance(iLeft) = WatchedPosition(iLeft + 1) - WatchedPosition(iLeft);
}

void CDEPStereoLink::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const int iPartner = Partner(lIndex);
    C* const pPartner = iPartner < 0 ? nullptr : Watched(iPartner);
    if (!pPartner)
        return;
    if (!C::IsLoading(lMode) && IsLinked() && (eSource == kSourceUser || eSource == kSourceLibrary)) {
        // With left at 40 and right at 55 the distance is 15. Left to 50 takes right to 65; right
        // to 60 takes left to 45. Left to 90 of 100 stops right at 100, and as nothing is measured
        // then, left back at 80 brings it to 95.
        const long lTo = std::clamp(lPosition + (IsRight(iPartner) ? 1 : -1) * Distance(iPartner), 0L,
                                    pPartner->GetMaxPosition()); // at an end the distance stays
        pPartner->SetFaderPosition(lTo, lMode, this, lIndex, kSourceLibrary, false);
        if (pPartner->GetPosition() == lTo)
            return;
    }
    Measure(iPartner); // also when other rules kept the partner where it was
}

bool CDEPStereoLink::MouseRequest(long lIndex, bool bDown)
{
    const int iPartner = Partner(lIndex);
    if (iPartner < 0 || !Watched(iPartner))
        return true;
    if (!bDown)
        Measure(iPartner);
    // One bit for each place, which leaves room for 31 pairs.
    const uint64_t uPartner = uint64_t(1) << iPartner;
    if (bDown && IsLinked())
        m_uHeld |= uPartner;
    // Asks for the bit and not for the link, so that a partner once pressed is also released if
    // the link went off in between.
    if (m_uHeld & uPartner)
        Watched(iPartner)->ChangeMouseState(bDown, this, lIndex);
    if (!bDown)
        m_uHeld &= ~uPartner;
    return true;
}

// Presets from number 1 on: inputs of both delays (as in the input menus), shares of the feedback, and its signs
static constexpr struct
{
    int m_aInputs[2];
    float m_aShares[4];
    int m_aSigns[4];
} kPresets[] = {
    { 1, 2, { 0.5f, 0, 0, 0.5f }, { 1, 1, 1, 1 } },            // Straight
    { 2, 1, { 0, 0.5f, 0.5f, 0 }, { 1, 1, 1, 1 } },            // Crossfeed
    { 1, 2, { 0.45f, 0.05f, 0.05f, 0.45f }, { 1, 1, 1, 1 } },  // 90/10
    { 1, 2, { 0.05f, 0.45f, 0.45f, 0.05f }, { 1, 1, 1, 1 } },  // 10/90
    { 3, 0, { 0, 0.5f, 0.5f, 0 }, { 1, 1, 1, 1 } },            // Ping Pong L
    { 0, 3, { 0, 0.5f, 0.5f, 0 }, { 1, 1, 1, 1 } },            // Ping Pong R
    { 3, 0, { 0.375f, 0.25f, 0, 0.375f }, { 1, 1, 1, 1 } },    // Pan L to R
    { 0, 3, { 0.375f, 0, 0.25f, 0.375f }, { 1, 1, 1, 1 } },    // Pan R to L
    { 0, 3, { 0, 0.333f, 0.333f, 0.333f }, { 1, -1, 1, -1 } }, // Rotate L
    { 3, 0, { 0.333f, 0.333f, 0.333f, 0 }, { -1, 1, -1, 1 } }, // Rotate R
};

CDEPRoutingPreset::CDEPRoutingPreset(CPlugInShell* pShell, std::array<long, kNumParams> const& aIndices)
    : CDEPDependency(Need(pShell))
{
    for (long l : aIndices)
        Watch(Need(l), C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
}

float CDEPRoutingPreset::Value(int i) const { return Watched(i) ? Watched(i)->GetValue() : 0.0f; }

void CDEPRoutingPreset::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    auto* const pMenu = static_cast<CCTRLMenu*>(Watched(kMenu));
    if (!pMenu)
        return;
    // A menu that is set by loading goes on to Recognise as well: there the parameters decide what
    // the menu shows.
    if (!IsWatched(kMenu, lIndex)) {
        float fSum = 0.0f;
        for (int i = 0; i < 4; ++i)
            fSum += Value(kFirstAmount + i);
        m_fSum = fSum;
    } else if (!C::IsLoading(lMode)) {
        // Rounds to the nearest number. Customized (0) and the dash (-1) both end up as 0, which
        // Apply turns down.
        Apply(long(Value(kMenu) + 0.5f), eSource);
        return;
    }
    const long lPreset = Recognise();
    pMenu->EnableValue(0.0f, lPreset == 0, true, false);
    pMenu->SetValue(float(lPreset), C::kSnap | C::kFilter);
}

void CDEPRoutingPreset::Apply(long lPreset, EventSource eSource)
{
    if (lPreset < 1 || lPreset > long(std::size(kPresets)))
        return;
    const auto& preset = kPresets[lPreset - 1];
    const auto set = [&](int i, float fValue) {
        if (Watched(i))
            Watched(i)->SetValue(fValue, C::kModeLoad, this, Watched(kMenu)->GetIndex(), eSource);
    };
    set(kLeftInput, float(preset.m_aInputs[0]));
    set(kRightInput, float(preset.m_aInputs[1]));
    // A sum of 100 with 90/10 gives 45, 5, 5 and 45.
    for (int i = 0; i < 4; ++i)
        set(kFirstAmount + i, m_fSum * preset.m_aShares[i]);
    for (int i = 0; i < 4; ++i)
        set(kFirstPhase + i, float(preset.m_aSigns[i]));
    static_cast<CCTRLMenu*>(Watched(kMenu))->EnableValue(0.0f, false, true, false);
}

// The preset that the parameters match, or 0. The amounts are rounded to 1 %.
long CDEPRoutingPreset::Recognise() const
{
    // Rounding shifts an amount by up to 0.5, which 0.6 covers. Inputs and signs are whole
    // numbers, so for them it means equal.
    const auto is = [this](int i, float fValue) { return std::abs(Value(i) - fValue) < 0.6f; };
    // The first match wins: with all amounts at 0, Straight and 90/10 look alike and Straight is
    // shown.
    for (size_t n = 0; n < std::size(kPresets); ++n) {
        const auto& preset = kPresets[n];
        bool bIsIt = is(kLeftInput, float(preset.m_aInputs[0])) && is(kRightInput, float(preset.m_aInputs[1]));
        for (int i = 0; i < 4; ++i)
            bIsIt = bIsIt && is(kFirstAmount + i, m_fSum * preset.m_aShares[i]) &&
                    is(kFirstPhase + i, float(preset.m_aSigns[i]));
        if (bIsIt)
            return long(n) + 1;
    }
    return 0;
}
}
