/*
 * Makes buttons choose a menu entry. The menu is watched as index 0 and the entry's value is
 * converted to a fader position once; each button then adds its own watched index and on position,
 * which UpdateRequest compares with a reported change.
 */
#include "effects/eq/match/DEPButtonOnSetsMenu.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

CDEPButtonOnSetsMenu::CDEPButtonOnSetsMenu(CPlugInShell* pShell, long lMenu, float fEntry)
    : CDEPDependency(Need(pShell))
{
    Watch(Need(lMenu), 0, C::kFlagLed);
    Watched(0)->MapValueToFaderPos(fEntry, m_lEntry);
}

void CDEPButtonOnSetsMenu::RegisterButton(long lButton, float fOn)
{
    C* pButton = m_pShell->GetController(int(lButton));
    long lOn = 0;
    // The value is converted first, so a button that lacks it is never watched.
    if (pButton && pButton->MapValueToFaderPos(fOn, lOn))
        m_vButtons.push_back({ Watch(pButton, C::kUpdateRules, C::kFlagLeads), lOn });
}

void CDEPButtonOnSetsMenu::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (C::IsLoading(lMode))
        return;
    for (TButton const& button : m_vButtons)
        if (IsWatched(button.m_iWatched, lIndex) && lPosition == button.m_lOn && Watched(0))
            Watched(0)->SetFaderPosition(m_lEntry, C::kModeHost, this, lIndex, eSource, false);
}
}
