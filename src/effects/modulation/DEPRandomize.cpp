/*
 * Answers the choice of one menu entry by shifting each registered parameter a random distance
 * from where it stands. Menu and amount are watched first, RegisterControl adds the targets behind
 * them, and UpdateRequest walks these up to m_iEnd.
 */
#include "effects/modulation/DEPRandomize.h"
#include "framework/PlugInShell.h"
#include "platform/Random.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

CDEPRandomize::CDEPRandomize(CPlugInShell* pShell, long lMenu, long lCommand, long lAfterwards, long lAmount)
    : CDEPDependency(Need(pShell)), m_lCommand(lCommand), m_lAfterwards(lAfterwards), m_bAmount(lAmount >= 0)
{
    Watch(Need(lMenu), C::kUpdateRules, C::kFlagLeads);
    Watch(m_bAmount ? pShell->GetController(int(lAmount)) : nullptr, 0, 0);
}

void CDEPRandomize::RegisterControl(CCTRLController* pControl)
{
    if (pControl)
        m_iEnd = Watch(pControl, 0, C::kFlagLed) + 1;
}

void CDEPRandomize::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource)
{
    if (!IsWatched(kMenu, lIndex) || lPosition != m_lCommand)
        return;
    const float fAmount = m_bAmount && Watched(kAmount) ? 0.01f * Watched(kAmount)->GetValue() : 1.0f;
    for (int i = kFirstControl; i < m_iEnd; ++i) {
        C* const pControl = Watched(i);
        if (!pControl || pControl->CheckFlag(C::kFlagFixed))
            continue;
        const long lMax = pControl->GetMaxPosition(), lBefore = std::max(pControl->GetPosition(), 0L);
        // With 100 positions and an amount of 50 %, the move lies between -25 and 25. From
        // position 10, a move of -20 ends at 0 through the clamp below.
        double dMove = (double(PlatformRandom32()) * 0x1p-32 - 0.5) * double(fAmount) * double(lMax);
        if (lBefore == 0) // a parameter at one of its ends can only move away from it
            dMove = std::abs(dMove);
        else if (lBefore == lMax)
            dMove = -std::abs(dMove);
        pControl->SetFaderPosition(std::clamp(std::lround(double(lBefore) + dMove), 0L, lMax), lMode);
    }
    // Comes last, after every target has moved.
    Watched(kMenu)->SetFaderPosition(m_lAfterwards, C::kSnap | C::kFilter);
}
}
