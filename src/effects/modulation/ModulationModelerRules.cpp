/*
 * Two rules that set parameters when others change. Their constructors register the parameters in
 * the order of the class's enum, because UpdateRequest finds them by that number. CDEPLink copies
 * a value to its partner, while CDEPSweepRange turns delays into frequencies to show.
 */
#include "effects/modulation/ModulationModelerRules.h"
#include "framework/PlugInShell.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;
static constexpr int kLeadsAndLed = C::kFlagLeads | C::kFlagLed;

CDEPLink::CDEPLink(CPlugInShell* pShell, long lSwitch, long lA, long lB) : CDEPDependency(Need(pShell))
{
    C *const pA = Need(lA), *const pB = Need(lB), *const pSwitch = Need(lSwitch);
    Watch(pA, C::kUpdateRules, kLeadsAndLed);
    Watch(pB, C::kUpdateRules, kLeadsAndLed);
    Watch(pSwitch, C::kUpdateRules, C::kFlagLeads);
}

void CDEPLink::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    // If the switch itself changed, its new position comes with the call; otherwise it is read
    // from the switch.
    const bool bLinked = IsWatched(kSwitch, lIndex) ? lPosition == 1 : WatchedPosition(kSwitch) >= 1;
    // B is the source only if B is what changed, so turning the switch on copies A over B.
    const int iFrom = IsWatched(kB, lIndex) ? kB : kA, iTo = iFrom == kA ? kB : kA;
    if (!C::IsLoading(lMode) && bLinked && Watched(iFrom) && Watched(iTo)) // loaded settings contain both
        Watched(iTo)->SetValue(Watched(iFrom)->GetValue(), lMode, this, lIndex, eSource);
}

CDEPSweepRange::CDEPSweepRange(CPlugInShell* pShell, long lDelay, long lWidth, long lMinimum, long lMaximum)
    : CDEPDependency(Need(pShell))
{
    C *const pDelay = Need(lDelay), *const pWidth = Need(lWidth), *const pMinimum = Need(lMinimum),
             *const pMaximum = Need(lMaximum);
    Watch(pDelay, C::kUpdateRules, 0);
    Watch(pWidth, C::kUpdateRules, 0);
    Watch(pMinimum, 0, C::kFlagFixed);
    Watch(pMaximum, 0, C::kFlagFixed);
}

void CDEPSweepRange::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    if (!Watched(kDelay) || !Watched(kWidth))
        return;
    const float fDelay = Watched(kDelay)->GetValue(), fLongest = fDelay + Watched(kWidth)->GetValue();
    // A delay of 0.5 ms and a width of 5 ms show 1000 / 0.5 = 2000 Hz and 1000 / 5.5 = 182 Hz. The
    // limit of 0.01 ms prevents a division by zero.
    const auto show = [=, this](int iCtrl, float fMs) {
        if (Watched(iCtrl))
            Watched(iCtrl)->SetValue(1000.0f / std::max(fMs, 0.01f), lMode, this, lIndex, eSource);
    };
    show(kMaximum, fDelay);
    show(kMinimum, fLongest);
}
}
