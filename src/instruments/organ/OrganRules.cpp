/*
 * Carries out three rules between parameters, each as a dependency that watches its controllers
 * and answers in UpdateRequest. The constructors watch them in the order of the class's enum, by
 * which UpdateRequest later asks for them, so both must change together. Each rule first drops the
 * changes it doesn't answer, then sets the controllers that are led.
 */
#include "instruments/organ/OrganRules.h"
#include "params/CTRLMIDICtrlSelect.h"
#include <iterator>

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

CDEPMorphVsLeslie::CDEPMorphVsLeslie(CPlugInShell* pShell, long lMorph, long lWah, long lSpeed)
    : CDEPDependency(Need(pShell))
{
    C *const pMorph = Need(lMorph), *const pWah = Need(lWah), *const pSpeed = Need(lSpeed);
    Watch(pMorph, 0, C::kFlagLed);
    Watch(pWah, 0, C::kFlagLed);
    Watch(pSpeed, C::kUpdateRules, C::kFlagLeads);
}

void CDEPMorphVsLeslie::UpdateRequest(long lIndex, long, long lMode, EventSource)
{
    if (C::IsLoading(lMode) || !IsWatched(kSpeed, lIndex))
        return;
    // Same order as the menu in COrganBackplane::SetSpeedControl, without its first entry: the
    // menu's value 3 is index 2 here and means controller 64.
    static constexpr long kControllers[] = {
        1, S::kAftertouch, 64, 64, 1, 1, S::kAftertouch, 18, 18, 19, 19, 66, 66, 67, 67
    };
    const long lSource = long(Watched(kSpeed)->GetValue()) - 1;
    const long lController = lSource >= 0 && lSource < std::ssize(kControllers) ? kControllers[lSource] : S::kOff,
               lBlocked = m_lBlocked;
    for (const int i : { int(kMorph), int(kWah) }) {
        auto* const p = dynamic_cast<S*>(Watched(i));
        if (!p)
            continue;
        // Frees the controller blocked before, unless the new choice uses the same one, as the
        // values 3 and 4 do.
        if (lBlocked != S::kOff && lBlocked != lController)
            p->EnableValue(float(lBlocked), true);
        if (lController == S::kOff)
            continue;
        // A selector that stands on this controller is switched off before the entry is disabled.
        if (p->GetValue() == float(lController))
            p->SetValue(float(S::kOff));
        p->EnableValue(float(lController), false);
    }
    // Only after the loop, since both selectors need the old value.
    m_lBlocked = lController;
}

CDEPVaryToggle::CDEPVaryToggle(CPlugInShell* pShell, long lToggle, long lA, long lB, long lTarget)
    : CDEPDependency(Need(pShell))
{
    C* const ap[] = { Need(lToggle), Need(lA), Need(lB), Need(lTarget) };
    for (C* p : ap)
        Watch(p, C::kUpdateRules, p == ap[kTarget] ? C::kFlagLed : C::kFlagLeads);
}

void CDEPVaryToggle::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    if (IsWatched(kTarget, lIndex) || !Watched(kToggle) || !Watched(kA) || !Watched(kB) || !Watched(kTarget))
        return;
    const bool bB = Watched(kToggle)->GetValue() != 0.0f;
    const float a = Watched(kA)->GetValue(), b = Watched(kB)->GetValue();
    const auto set = [&](int i, float f) { Watched(i)->SetValue(f, lMode, this, lIndex, eSource); };
    // If A rises to 0.6 while B is 0.5, B is pulled to 0.6; if B falls below A, A follows it down.
    // Moving the switch pulls nothing.
    const bool bPulls = a > b && !IsWatched(kToggle, lIndex), bByA = IsWatched(kA, lIndex);
    if (bPulls)
        set(bByA ? kB : kA, bByA ? a : b);
    // The target changes only if the switch, the chosen value or a pulled pair did. a and b were
    // read before the pull, so the moved one is taken.
    if (bPulls || IsWatched(kToggle, lIndex) || IsWatched(bB ? kB : kA, lIndex))
        set(kTarget, bPulls ? (bByA ? a : b) : bB ? b : a);
}

CDEPMIDIChannel::CDEPMIDIChannel(CPlugInShell* pShell, long lUpper, long lLower, long lPedal)
    : CDEPDependency(Need(pShell))
{
    C *const pUpper = Need(lUpper), *const pLower = Need(lLower), *const pPedal = Need(lPedal);
    Watch(pUpper, C::kUpdateRules, C::kFlagLeads);
    Watch(pLower, C::kUpdateRules, C::kFlagLed);
    Watch(pPedal, C::kUpdateRules, C::kFlagLed);
}

void CDEPMIDIChannel::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    if (C::IsLoading(lMode) || !IsWatched(kUpper, lIndex))
        return;
    const long lPosition = WatchedPosition(kUpper), lChannels = Watched(kUpper)->GetMaxPosition() + 1;
    // The enum values 1 and 2 serve as the distance from the upper channel. With 16 channels,
    // position 15 wraps to 0 for the lower manual and 1 for the pedal.
    for (const int i : { int(kLower), int(kPedal) })
        if (C* const p = Watched(i))
            p->SetFaderPosition((lPosition + i) % lChannels, lMode, this, lIndex, eSource, false);
}
}
