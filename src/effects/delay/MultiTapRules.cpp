/*
 * Rules that answer a moved parameter of the multi-tap delay by setting others. While kSync is on,
 * CDEPTapQuantize ties the time of a tap in use to a position on the note grid; CDEPTapOrdering
 * keeps the taps in use sorted by time and fills the menus from that list. Both work in
 * UpdateRequest, where the mode tells a loading setting from other changes, and a setting is
 * followed rather than corrected. Menus hold tap numbers, with -1 for none, and CDEPTapVoiceSelect
 * reads kDisplayedTap that way to see whether there is a tap to turn.
 */
#include "effects/delay/MultiTapRules.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/Collections.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;
using namespace MultiTap;

static constexpr long kQuietly = C::kSnap | C::kFilter;

CDEPTapQuantize::CDEPTapQuantize(CPlugInShell* pShell, float fBPM) : CDEPDependency(Need(pShell)), m_fBPM(fBPM)
{
    for (int i : { kSync, kGrid, kSwing })
        Watch(Need(i), C::kUpdateRules, C::kFlagLeads);
    for (long t = 0; t < kTaps; ++t) {
        Watch(Need(Index(t, kUse)), C::kUpdateRules, C::kFlagLeads);
        // Time and grid position both lead and are led: Snap derives the position from the time,
        // FollowGrid the time from the position.
        Watch(Need(Index(t, kTime)), C::kFilterRules | C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
        Watch(Need(Index(t, kGridPosition)), C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed);
    }
}

long CDEPTapQuantize::FilterRequest(long lIndex, long lPosition, long)
{
    // Goes from knob position to value, to the nearest grid time and back to a position. Without
    // sync the position passes unchanged.
    C* const pTime = m_pShell->GetController(int(lIndex));
    float fTime;
    if (IsSynced() && pTime->MapFaderPosToValue(lPosition, fTime)) {
        const TGrid grid = Grid();
        pTime->MapValueToFaderPos(grid.TimeOf(grid.Nearest(fTime)), lPosition);
    }
    return lPosition;
}

void CDEPTapQuantize::Snap(long lTap)
{
    C &time = *m_pShell->GetController(Index(lTap, kTime)),
      &position = *m_pShell->GetController(Index(lTap, kGridPosition));
    const TGrid grid = Grid();
    // The nearest position is found before either parameter is written. The time is written too,
    // because it may lie off the grid when sync or the tap has just come on.
    const long lGrid = grid.Nearest(time.GetValue());
    position.SetFaderPosition(lGrid, C::kModeHost, this, -1, kSourceLibrary, false);
    time.SetValue(grid.TimeOf(lGrid), C::kModeHost, this, -1, kSourceLibrary);
}

void CDEPTapQuantize::FollowGrid(long lTap, long lMode)
{
    m_pShell->GetController(Index(lTap, kTime))
        ->SetValue(Grid().TimeOf(m_pShell->GetController(Index(lTap, kGridPosition))->GetPosition()), lMode, this, -1,
                   kSourceLibrary);
}

static bool IsUsed(CPlugInShell& shell, long lTap) { return shell.GetController(Index(lTap, kUse))->GetPosition() > 0; }

void CDEPTapQuantize::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const bool bLoads = C::IsLoading(lMode), bSynced = IsSynced();
    if (IsOfTap(lIndex)) {
        // Settings bring the grid's positions before they switch the tap on
        const long t = TapOf(lIndex);
        // A tap that is off is left alone until kUse switches it on. When a setting does that, the
        // position leads; by hand, the time leads.
        if (bSynced && IsUsed(*m_pShell, t)) {
            if (ParamOf(lIndex) == kGridPosition || bLoads)
                FollowGrid(t, lMode);
            else
                Snap(t);
        }
        return;
    }
    if (lIndex == kSync)
        for (int i : { kGrid, kSwing })
            bSynced ? m_pShell->GetController(i)->ClrFlag(C::kFlagDisabled)
                    : m_pShell->GetController(i)->SetFlag(C::kFlagDisabled);
    for (long t = 0; t < kTaps; ++t) {
        if (lIndex == kSync) { // settings only bring back the parameter that leads
            m_pShell->GetController(Index(t, bSynced ? kTime : kGridPosition))->SetFlag(C::kFlagNotSaved);
            m_pShell->GetController(Index(t, bSynced ? kGridPosition : kTime))->ClrFlag(C::kFlagNotSaved);
        }
        // While a setting loads, the taps wait for their own kUse, which comes after their
        // positions.
        if (bLoads || !bSynced || !IsUsed(*m_pShell, t))
            continue;
        // Swing keeps the positions and moves the times. Sync and grid start from the times and
        // look for new positions.
        if (lIndex == kSwing)
            FollowGrid(t, lMode);
        else
            Snap(t);
    }
}

bool CDEPTapQuantize::MouseRequest(long lIndex, bool bDown)
{
    // The time moves along with the grid position, so it counts as held for as long as the
    // position is.
    if (IsSynced())
        m_pShell->GetController(Index(TapOf(lIndex), kTime))->ChangeMouseState(bDown, this, -1);
    return false;
}

void CDEPTapQuantize::SetTempo(float fBPM)
{
    // Grid() reads m_fBPM, so the new tempo must be in place before the times are worked out.
    m_fBPM = fBPM;
    for (long t = 0; t < kTaps; ++t)
        if (IsSynced() && IsUsed(*m_pShell, t))
            FollowGrid(t, C::kModeHost);
}

static CCTRLMenu& Menu(CPlugInShell& shell, int iIndex)
{
    return *static_cast<CCTRLMenu*>(shell.GetController(iIndex));
}

CDEPTapOrdering::CDEPTapOrdering(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
{
    for (int i : { kDisplayedTap, kTapByName, kTapByTime, kFeedbackTap })
        Watch(Need(i), 0, C::kFlagLed);
    for (long t = 0; t < kTaps; ++t)
        for (int i : { kUse, kTime })
            Watch(Need(Index(t, i)), C::kUpdateRules, C::kFlagLeads);
    // Tap 0 stands for all taps. This must be read before the first Offer, which sets
    // kFlagTakenOver itself and would make slots look absent from the layout.
    for (int i = 0; i < kTapSlots; ++i)
        if (C const* const p = pShell->GetController(Index(0, i)))
            m_abVisible[i] = !p->CheckFlag(C::kFlagTakenOver);
    FillMenus();
}

long CDEPTapOrdering::RankOf(long lTap) const
{
    // A tap that isn't in use isn't found, and its rank is then m_lCount.
    return std::find(m_alTaps.begin(), m_alTaps.begin() + m_lCount, lTap) - m_alTaps.begin();
}

// A user and automation may turn times at once. So each call sorts a copy: sorting values that change meanwhile could
// run beyond the array.
void CDEPTapOrdering::Sort()
{
    std::array<std::pair<float, long>, kTaps> aUsed;
    long lCount = 0;
    for (long t = 0; t < kTaps; ++t)
        if (IsUsed(*m_pShell, t))
            aUsed[lCount++] = { m_pShell->GetController(Index(t, kTime))->GetValue(), t };
    // Pairs compare by time and then by tap, so equal times have a fixed order: taps 3 and 1 at
    // the same time become 1, 3.
    std::sort(aUsed.begin(), aUsed.begin() + lCount);
    for (long i = 0; i < lCount; ++i)
        m_alTaps[i] = aUsed[i].second;
    // Set after the entries, so that the count doesn't grow before they are filled in. Entries
    // from the count on are leftovers and don't count.
    m_lCount = lCount;
}

// Lists the taps by letter in the menu of names, and by time in the others. The menus keep their choices.
void CDEPTapOrdering::FillMenus()
{
    static constexpr char const* kRanks[] = { "1.",  "2.",  "3.",  "4.",  "5.",  "6.",  "7.",  "8.",  "9.",
                                              "10.", "11.", "12.", "13.", "14.", "15.", "16.", "17.", "18.",
                                              "19.", "20.", "21.", "22.", "23.", "24.", "25.", "26." };
    // One copy of the count serves the whole call, as another thread may sort meanwhile.
    const long lCount = m_lCount;
    std::array<long, kTaps> alByName;
    std::copy(m_alTaps.begin(), m_alTaps.end(), alByName.begin());
    std::sort(alByName.begin(), alByName.begin() + lCount);
    // Read before the entries change, because a tap may stand at another place afterwards.
    // SetValue below chooses it again by its number.
    const float fDisplayed = Menu(*m_pShell, kDisplayedTap).GetValue(),
                fFeedback = Menu(*m_pShell, kFeedbackTap).GetValue();
    for (int iMenu : { kTapByName, kTapByTime, kFeedbackTap }) {
        CCTRLMenu& menu = Menu(*m_pShell, iMenu);
        for (long i = 0; i < kTaps; ++i) {
            // With tap 0 at time 500 and tap 2 at 100, the menu of names lists 0, 2 and the others
            // list 2, 0.
            const long t = iMenu == kTapByName ? alByName[i] : TapAt(i);
            const char* const pNone = i > 0 ? "" : iMenu == kTapByTime ? "--" : "None";
            menu.SetSelectionName(int(i),
                                  i >= lCount           ? pNone
                                  : iMenu == kTapByTime ? kRanks[i]
                                                        : TapName(t),
                                  nullptr, nullptr, i < lCount ? float(t) : -1.0f, false);
            // The first entry stays enabled even without taps, because it then stands for none.
            menu.EnableSelection(int(i), i < std::max(lCount, 1L), false);
        }
        // The max keeps the rank from becoming -1 when no tap is in use.
        const long lPreset = iMenu == kTapByName     ? alByName[0]
                             : iMenu == kFeedbackTap ? TapAt(std::max(lCount - 1, 0L))
                                                     : TapAt(0);
        menu.SetPresetValue(lCount > 0 ? float(lPreset) : -1.0f, this);
        menu.SetValue(iMenu == kFeedbackTap ? fFeedback : fDisplayed, kQuietly, this, -1, kSourceLibrary);
        m_pShell->AutomationCallback(iMenu, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
}

void CDEPTapOrdering::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource)
{
    const long t = TapOf(lIndex), lOldCount = m_lCount;
    // Kept for comparison: a time that is turned without passing another tap leaves the menus as
    // they are.
    const auto alOld = m_alTaps;
    Sort();
    if (ParamOf(lIndex) == kUse && lPosition > 0 && !m_abOffered[t])
        SwitchedOn(t, lMode);
    else if (ParamOf(lIndex) == kUse && lPosition == 0)
        SwitchedOff(t, lMode);
    else if (m_lCount != lOldCount || alOld != m_alTaps)
        FillMenus();
}

void CDEPTapOrdering::Offer(long lTap, bool bOffer)
{
    // Exchange gives the old state, so the two automation hints go out only for a tap that was on
    // offer until now, not for one that is switched off again.
    const bool bWithdrawn = m_abOffered[lTap].Exchange(bOffer) && !bOffer;
    for (int i = 0; i < kTapSlots; ++i)
        if (C* const p = m_pShell->GetController(Index(lTap, i)); p && m_abVisible[i]) {
            bOffer ? p->ClrFlag(C::kFlagTakenOver) : p->SetFlag(C::kFlagTakenOver);
            for (const TAutoCallbackHint eHint : { kHintDropAutomation, kHintReadAutomation })
                if (bWithdrawn)
                    m_pShell->AutomationCallback(Index(lTap, i), eHint, -1, kSourceLibrary);
        }
    m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CDEPTapOrdering::SwitchedOn(long lTap, long lMode)
{
    Offer(lTap, true);
    // The feedback menu must list the new tap before a value can choose it there.
    FillMenus();
    Menu(*m_pShell, kDisplayedTap).SetValue(float(lTap), lMode, this, -1, kSourceLibrary);
    if (Menu(*m_pShell, kFeedbackTap).GetValue() < 0.0f)
        Menu(*m_pShell, kFeedbackTap).SetValue(float(TapAt(0)), C::kModeHost, this, -1, kSourceLibrary);
}

// The nearest tap is shown instead, and the last one is fed back instead
void CDEPTapOrdering::SwitchedOff(long lTap, long lMode)
{
    const auto timeOf = [this](long t) { return m_pShell->GetController(Index(t, kTime))->GetValue(); };
    CCTRLMenu &displayed = Menu(*m_pShell, kDisplayedTap), &feedback = Menu(*m_pShell, kFeedbackTap);
    if (displayed.GetValue() == float(lTap) || m_lCount == 0) {
        long lNearest = -1;
        // Sort has already dropped lTap, so only the others compete. They come in order of time,
        // and <= lets the later one win a tie: for a tap at 300 between 200 and 400, the one at
        // 400 is shown. Without others, -1 remains.
        for (long i = 0; i < m_lCount; ++i)
            if (lNearest < 0 || std::abs(timeOf(TapAt(i)) - timeOf(lTap)) <= std::abs(timeOf(lNearest) - timeOf(lTap)))
                lNearest = TapAt(i);
        displayed.SetValue(float(lNearest), C::kModeHost, this, -1, kSourceLibrary);
    }
    // Asked before FillMenus takes the tap off the feedback menu.
    const bool bFedBack = feedback.GetValue() == float(lTap);
    FillMenus();
    if (bFedBack)
        feedback.SetValue(m_lCount > 0 ? float(TapAt(m_lCount - 1)) : -1.0f, C::kModeHost, this, -1, kSourceLibrary);
    // The defaults must wait until the search above is done, which still needs the tap's own time.
    for (int i = kTime; i < kTapSlots; ++i)
        if (C* const p = m_pShell->GetController(Index(lTap, i)))
            p->SetValue(p->GetPresetValue(), C::kModeLoad, this, -1, kSourceLibrary);
    Offer(lTap, false);
}

CDEPTapVoiceSelect::CDEPTapVoiceSelect(CPlugInShell* pShell, int iParam)
    : CDEPVoiceSelect(pShell, kDisplayedTap, Index(kShown, iParam), Index(0, iParam), kTapSlots),
      m_iProxy(Index(kShown, iParam))
{
    C* const pProxy = pShell->GetController(m_iProxy);
    Watch(pProxy, C::kFilterRules, 0);
    pProxy->ClrFlag(C::kFlagHidden);
}

bool CDEPTapVoiceSelect::ShowsTap() const { return m_pShell->GetController(kDisplayedTap)->GetValue() >= 0.0f; }

long CDEPTapVoiceSelect::FilterRequest(long, long lPosition, long) { return ShowsTap() ? lPosition : -1; }

void CDEPTapVoiceSelect::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (ShowsTap() || lIndex == kDisplayedTap) // also without a tap, because the last one's knob may still be held
        CDEPVoiceSelect::UpdateRequest(lIndex, lPosition, lMode, eSource);
    C* const p = m_pShell->GetController(m_iProxy);
    if (lIndex != kDisplayedTap || !p)
        return;
    // Without a tap the proxy rests at its preset instead of keeping the last tap's value.
    if (!ShowsTap())
        p->SetValue(p->GetPresetValue(), kQuietly | C::kReport, this, -1, kSourceLibrary);
    // Other rules hear of it even if it hasn't moved
    p->SetFaderPosition(p->GetPosition(), C::kUpdate | C::kReport | C::kAnnounce, this, -1, kSourceLibrary, false);
}

bool CDEPTapVoiceSelect::MouseRequest(long lIndex, bool bDown)
{
    return !ShowsTap() || CDEPVoiceSelect::MouseRequest(lIndex, bDown);
}

void CDEPTapVoiceSelect::PresetRequest(long lIndex, float fValue)
{
    if (ShowsTap() && lIndex != m_iProxy)
        CDEPVoiceSelect::PresetRequest(lIndex, fValue);
}

CDEPTapButtons::CDEPTapButtons(CPlugInShell* pShell, TTouched touched)
    : CDEPDependency(Need(pShell)), m_Touched(std::move(touched))
{
    for (int i : { kTapRecord, kLastTap })
        Watch(Need(i), C::kUpdateRules, C::kFlagLeads);
}

void CDEPTapButtons::UpdateRequest(long lIndex, long lPosition, long, EventSource eSource)
{
    // The return of the button to 0 is ignored, so that a press counts once.
    if (lPosition > 0)
        m_Touched(lIndex, eSource == kSourceAutomation);
}

CDEPEnableUponEdit::CDEPEnableUponEdit(CPlugInShell* pShell, long lTarget, long lOff, long lOn,
                                       std::initializer_list<int> knobs)
    : CDEPDependency(Need(pShell)), m_lTarget(lTarget), m_lOff(lOff), m_lOn(lOn)
{
    Watch(Need(lTarget), C::kUpdateRules, C::kFlagLed);
    for (int i : knobs)
        if (C* const p = pShell->GetController(i))
            Watch(p, C::kUpdateRules, C::kFlagLeads);
}

void CDEPEnableUponEdit::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (lIndex == m_lTarget) {
        // A setting arms the rule only if it leaves the target at m_lOff. Afterwards a change in
        // kModeHost disarms it, so a target that someone has switched off isn't switched on again
        // by the next knob.
        m_bArmed = C::IsLoading(lMode) ? lPosition == m_lOff : m_bArmed && lMode != C::kModeHost;
    } else if (lMode == C::kModeHost && m_bArmed && m_pShell->GetController(int(lIndex))->IsMouseDown()) {
        // Disarmed before the target moves, so that it happens once per setting. The mouse has to
        // be down, so automation of a knob alone doesn't get here.
        m_bArmed = false;
        m_pShell->GetController(int(m_lTarget))->SetFaderPosition(m_lOn, C::kModeRule, this, lIndex, eSource, false);
    }
}
}
