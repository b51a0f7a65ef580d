// Properties and notifications for editors of the multi-tap delay
#include "effects/delay/MultiTapDelayShell.h"
#include "platform/Collections.h"
#include "platform/MainLoop.h"
#include <numeric>
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;
using namespace MultiTap;

// A negative value sends the notification without a number.
void CMultiTapDelayShell::Tell(ENews e, long lValue)
{
    const auto pValue = lValue < 0 ? KolxRef<__KolxNumber>() : KolxAdopt(KolxNumberWithLong(lValue));
    BroadcastNotification(e, pValue.Get(), false);
}

void const* CMultiTapDelayShell::OnGetProperty(void const* pID)
{
    // Reading such a flag clears it, so only the first one who asks hears of the change.
    const auto once = [](bool& b) { return KolxNumberWithBool(std::exchange(b, false)); };
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kPairLength: return KolxLend(KolxNumberWithFloat(m_pQuantize->Grid().m_fPair));
    case kRecords: return KolxNumberWithBool(m_iRecorded >= 0);
    case kSinceRecordStart: return KolxLend(KolxNumberWithFloat(float(MainLoop::Now() - m_dRecordStart)));
    // This is -1 while nothing records, and 0 after the touch that started the clock.
    case kRecorded: return KolxLend(KolxNumberWithInt(m_iRecorded));
    case kUsed: return KolxLend(KolxNumberWithLong(m_pOrdering->Count()));
    case kNewSteps: return once(m_bStepsChanged);
    case kNewZoom: return once(m_bZoomRestored);
    case kNewGraph: return once(m_bGraphRestored);
    case kNewSetting: return once(m_bSettingRestored);
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void CMultiTapDelayShell::Notify(long lCode, void const* pData)
{
    // Before the setup, kGridAsked goes on to the base class. kGridAskedAgain sends nothing by
    // itself; it makes the next SendGridLines send even an unchanged grid.
    if (lCode == kGridAsked && IsSetUp())
        SendGridLines();
    else if (lCode == kGridAskedAgain)
        m_bGridAsked = true;
    else
        CPlugInShell::Notify(lCode, pData);
}

bool CMultiTapDelayShell::EnableGraphValueSync(bool bOn, int iID)
{
    Tell(bOn ? kManyChanged : kManyChange, iID);
    return true;
}
void CMultiTapDelayShell::RequestUpdateTimeEditStepsSize() { m_bStepsChanged = true; }

// Sends bars, beats, eighths and the steps between them to editors, if they have changed or an editor asks again
void CMultiTapDelayShell::SendGridLines()
{
    if (!m_pQuantize->IsSynced())
        return;
    const long lNumerator = m_Meter.m_lNumerator, lDenominator = m_Meter.m_lDenominator;
    SetPosition(kMeterNumerator, lNumerator, C::kSnap | C::kFilter);
    SetPosition(kMeterDenominator, lDenominator, C::kSnap | C::kFilter);
    const TGrid grid = m_pQuantize->Grid();
    // The exchange stands first, so the request is used up even when the grid has changed. Without
    // sync the function has already returned, and the request waits.
    if (!std::exchange(m_bGridAsked, false) && grid.m_fPair == m_SentGrid.m_fPair &&
        grid.m_fSwing == m_SentGrid.m_fSwing && lNumerator == m_lSentNumerator && lDenominator == m_lSentDenominator)
        return;
    m_SentGrid = grid;
    m_lSentNumerator = lNumerator;
    m_lSentDenominator = lDenominator;

    TGridStep const& step = kGridSteps[Position(kGrid)];
    // lBar is a bar in steps: for 1/16 in 4/4, lBarSteps is 64 and lCommon 4, so 4 * 64 / 16 = 16.
    const long lBarSteps = step.m_iA * step.m_iB * lNumerator, lCommon = std::gcd(lBarSteps, lDenominator),
               lBar = lDenominator * lBarSteps / (lCommon * lCommon);
    // A beat is a quarter here whatever the denominator, so 4 steps of 1/16. On 1/6 a quarter
    // would be 1.5 steps, so 3 steps are taken.
    const long lBeat = step.m_iA < 4 ? (step.m_iB == 2 ? 1 : 3) : step.m_iA / 4 * step.m_iB;
    // Grids coarser than 1/32 get 1, so their lines between the beats all have priority 2.
    const long lEighth = step.m_iA > 15 ? step.m_iA / 8 * step.m_iB : 1;
    const long lPairs = long(TGrid::kLongest / grid.m_fPair);
    const long lLines = 2 * lPairs + 1 + (TGrid::kLongest - float(lPairs) * grid.m_fPair >= grid.m_fSwing);
    Tell(kGridBegins);
    for (long i = 0; i < lLines; ++i) {
        const int iPriority = lBar > 1 && i % lBar == 0 ? 0 : i % lBeat == 0 ? 1 : i % lEighth == 0 ? 2 : 3;
        VXPlugInUserDataCpp_Dictionary line;
        line.SetValueForKey(KolxAdopt(KolxNumberWithInt(iPriority)).Get(), "priority");
        line.SetValueForKey(KolxAdopt(KolxNumberWithInt(int(i))).Get(), "index");
        line.SetValueForKey(KolxAdopt(KolxNumberWithFloat(grid.TimeOf(i))).Get(), "time");
        BroadcastNotification(kGridLine, line, false);
    }
}
}
