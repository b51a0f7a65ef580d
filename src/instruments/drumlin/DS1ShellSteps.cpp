// The sequencer as the editor shows and edits it: one pattern, the row of one drum, one step
#include "instruments/drumlin/DS1Shell.h"
#include "params/CTRLMenu.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

// Keeps the controls of the editor and the data of the sequencer in step, for the selected
// pattern, drum and step. Changes enter through SequencerChange, which sorts them by parameter
// number and passes them to the methods for rows, menus and offsets. These change the sequencer or
// the drums first and then write the result back to the controls, mostly with kQuietly. They share
// m_lDrum, m_lStep, which is -1 if no step is selected, and the selected pattern, which must be
// set before anything is shown.
inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;

static constexpr long kSteps = CDS1Seq::kSteps;
// Parameter 1005 thus has its fader at kStepOffsets + 5, and subtracting kOffsetBlock leads back
// to 1005.
static constexpr long kOffsetBlock = kStepOffsets - 1000; // plus the number of a drum's parameter, from 1000 on

// Also tells real entries of the offset menu from unused ones, which carry just their row number
// as value.
static bool IsParam(long l) { return l >= CDS1Voice::kFirstParam && l < CDS1Voice::kFirstParam + B::kVoiceWords; }

// Ranges of numbers are tested first, single parameters after them. Several branches call Set for
// another parameter, and its change then does the work.
void CDS1Shell::SequencerChange(long lIndex, float f)
{
    const long l = long(f);
    if (lIndex >= kGrid && lIndex < kGrid + kDrums * kSteps) {
        // Number 2 * kSteps + 5 within the grid is step 5 of drum 2.
        const long d = (lIndex - kGrid) / kSteps, s = (lIndex - kGrid) % kSteps, p = Seq().GetSelectedPattern();
        // The selected drum takes the way of its row, where RowChange also shortens the note
        // before and updates the grid. For other drums only the trigger changes.
        if (d == m_lDrum)
            return Set(kRowTrigger + s, f);
        tDS1SeqStep step = Seq().GetStep(p, d, s);
        step.m_uTrigger = l != 0;
        Seq().SetStep(p, d, s, step);
        return RowsChanged();
    }
    // Outside the edit mode a move of these faders has no effect on the steps.
    if (lIndex >= kStepOffsets && lIndex < kStepOffsets + CDS1Voice::kNumParams)
        return IsOn(B::kSeqEditMode) ? StepOffsetChange(lIndex) : void();
    if (lIndex >= kRowTrigger && lIndex < kRowOffset + kSteps)
        return RowChange(lIndex, f);
    if (lIndex >= kTrigMenu && lIndex <= kPatternMenu)
        return StepMenu(lIndex, l);
    switch (lIndex) {
    case B::kSequencer: SetNeedPermanentProcess(l != 0 || m_bConnected); break;
    case kSeqStates:
        if (!IsOn(B::kSequencer))
            Set(B::kSequencer, 1.0f);
        m_bPlayPressed = true;
        ControllerChanged();
        break;
    case B::kSeqEditMode: SetEditMode(l != 0); break;
    case B::kPattern: SelectPattern(l); break;
    case B::kVoiceTrigMode: m_lLinked = 0; break;
    case kGlobalModifier:
        if (l >= 1)
            Seq().CopyPatternToClipboard(); // to be pasted where the user goes next
        break;
    case kGlobalModifier2: m_lLinked = l; break;
    case kSelectsPlayed: Drums().SetSelectsPlayedVoice(l != 0); break;
    case kSwingSel: SetRowFlag(CDS1Seq::kSwing, l != 0); break;
    case kAccentSel: SetRowFlag(CDS1Seq::kNoAccent, l != 0); break;
    case kOffsetState:
        // State 3 is both bits at once. If the entry is muted and nothing else, asking for both
        // gives solo alone, so solo takes over from mute.
        if (l == 3 && Drums().SelectedOffset().m_uFlags == tDS1SeqOffset::kMute)
            return Set(kOffsetState, float(tDS1SeqOffset::kSolo));
        Drums().SetDS1SeqOffsetState(int(l));
        RecreateDS1SeqOffsetParamSelectMenu(false);
        break;
    case kOffsetParam:
        // Rows without an entry fail IsParam, so choosing one registers nothing. A result of 0
        // means that the parameter was new, as in StepOffsetChange.
        if (IsParam(l) && Drums().RegisterDS1SeqOffsetIndex(int(l)) != 0) {
            SetDS1SeqStepOffsetFaders(-1, false);
            TellProperty(kPropStepMuted);
            TellProperty(kPropStepSoloed);
        }
        break;
    case kCorvexBank:
        if (m_SecondKit.IsValid())
            DistributeCorvexKit(m_SecondKit, true, l);
        break;
    case kStepSelect: SetSelectedStep(l); break;
    case kTempVoice: m_lTempVoice = l; break;
    default: break;
    }
}

// Changes the sequencer at once: editing must not wait until the engine gets the values
void CDS1Shell::PatternParamChange(long lIndex, float f)
{
    const long p = (lIndex - B::kSeqLength) % CDS1Seq::kPatterns;
    switch (lIndex - p) {
    case B::kSeqLength: Seq().SetLength(p, long(f)); break;
    case B::kSeqAccent: Seq().SetAccentAmnt(p, f); break;
    case B::kSeqSwing: Seq().SetShuffleAmnt(p, f); break;
    case B::kSeqResolution: Seq().SetResolution(p, long(f)); break;
    }
}

// Seq().SelectPattern has to be first, because the calls after it ask the sequencer which pattern
// is selected.
void CDS1Shell::ShowPattern(long p)
{
    Seq().SelectPattern(p);
    SelectDS1SeqStep(false);
    SetAllDS1SeqFaders(true);
    ShowStepOffsets();
    RowsChanged();
}

// A choice of the user, not of keys: only users copy patterns, and what they choose to play is part of the song
void CDS1Shell::SelectPattern(long p)
{
    Drums().m_News.m_lNewPattern = -1; // this replaces what keys chose before
    ShowPattern(p);
    if (IsOn(kGlobalModifier)) {
        Seq().SelectPattern(p); // a key may have gone elsewhere meanwhile
        // The menu rests on another item, so 1 counts as a move and StepMenu carries it out on the
        // pattern just selected.
        Set(kPatternMenu, 1.0f, kIfMoved);
    }
    SetSettingDirty(true);
}

void CDS1Shell::SetEditMode(bool bOn)
{
    if (bOn) {
        // Looks for a step that plays before the faders show its offsets.
        SelectDS1SeqStep(false);
        SetDS1SeqStepOffsetFaders(-1, false);
        ShowStepOffsets();
    }
    GetDS1GraphData();
}

// Changes one bit and keeps the others: with flags 3 and bit 2, off gives 1 and on gives 3. The
// result goes through the drum's parameter, so its words know it too.
void CDS1Shell::SetRowFlag(long lBit, bool bOn)
{
    const long p = Seq().GetSelectedPattern(), lFlags = Seq().GetRowFlags(p, m_lDrum);
    Drums().SetDS1VoiceParam(m_lDrum, CDS1Seq::kFirstFlagParam + p, float((lFlags & ~lBit) | (bOn ? lBit : 0)));
}

// The opposite way to SetRowFlag: after the sequencer has changed flags by itself, by a menu, a
// paste or a swap, the words of the drum must follow, or they would still hold the old flags.
void CDS1Shell::TakeRowFlags(long lDrum)
{
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        Drums().VoiceWord(lDrum, CDS1Seq::kFirstFlagParam - CDS1Voice::kFirstParam + p) =
            float(Seq().GetRowFlags(p, lDrum));
}

// Steps

void CDS1Shell::SetSelectedStep(long lStep)
{
    // Any number outside the row means that no step is selected. The faders below then show the
    // offsets of all steps instead of one.
    m_lStep = lStep >= 0 && lStep < kSteps ? lStep : -1;
    Drums().SetSelectedStep(m_lStep);
    SetDS1SeqStepOffsetFaders(m_lStep, false);
}

// The remainder gives the step, and lIndex - s the first number of its block, which says what was
// changed.
void CDS1Shell::RowChange(long lIndex, float f)
{
    const long s = (lIndex - kRowTrigger) % kSteps, l = long(f), p = Seq().GetSelectedPattern();
    tDS1SeqStep step = Seq().GetStep(p, m_lDrum, s);
    switch (lIndex - s) {
    case kRowTrigger: {
        // Goes in as this step and comes back as the step of the note before, whose new gate is
        // the result.
        long lBefore = s;
        const long lGate = Seq().SetStepTrig(lBefore, l != 0);
        SetDS1SeqStepFader(s);
        if (lGate >= 1) // the note before ends where this one begins
            Set(kRowGate + lBefore, float(lGate), kQuietly);
        // Must not go on to SetStep below: the copy in step was made before SetStepTrig and would
        // undo the change.
        return RowsChanged();
    }
    case kRowVelocity: step.m_uVelocity = uint8_t(l); break;
    case kRowGate: step.m_uGate = uint8_t(l); break;
    // Accents belong to the pattern and not to a drum, so this one counts for all rows.
    case kRowAccent: return Seq().SetAccent(p, s, l != 0);
    case kRowOffset:
        m_lStep = s;
        Drums().SetSelectedStep(s);
        // If no parameter is moved by steps there is no entry to write to, and the faders go back
        // to what is stored.
        if (Drums().CurrentOffsets().m_iCount == 0)
            return SetDS1SeqStepOffsetFaders(-1, false);
        Drums().SelectedOffset().m_aiValues[s] = int8_t(l);
        if (IsOn(B::kSeqEditMode))
            SetDS1SeqStepOffsetFaders(s, false);
        return;
    }
    Seq().SetStep(p, m_lDrum, s, step);
}

// Copies a step to its controls in the row and to its cell in the grid, which show the same
// trigger. All is set quietly, because a change reported from here would come back as an edit.
void CDS1Shell::SetDS1SeqStepFader(long s)
{
    const long p = Seq().GetSelectedPattern();
    const tDS1SeqStep step = Seq().GetStep(p, m_lDrum, s);
    Set(kRowTrigger + s, step.m_uTrigger, kQuietly);
    Set(kRowVelocity + s, step.m_uVelocity, kQuietly);
    Set(kRowGate + s, step.m_uGate, kQuietly);
    Set(kRowAccent + s, Seq().GetAccent(p, s), kQuietly);
    Set(kGrid + kSteps * m_lDrum + s, step.m_uTrigger, kQuietly);
}

void CDS1Shell::SetAllDS1SeqStepFaders(bool bAllDrums)
{
    const long p = Seq().GetSelectedPattern();
    // The flag is part of the loop condition: without it the loop ends at once, and only the row
    // of the selected drum is set.
    for (long d = 0; d < kDrums && bAllDrums; ++d)
        for (long s = 0; s < kSteps; ++s)
            Set(kGrid + kSteps * d + s, Seq().GetStep(p, d, s).m_uTrigger, kQuietly);
    for (long s = 0; s < kSteps; ++s)
        SetDS1SeqStepFader(s);
}

void CDS1Shell::SetAllDS1SeqFaders(bool bAllDrums)
{
    const long p = Seq().GetSelectedPattern();
    const bool bShown = long(CtrlValue(B::kPattern)) == p; // else a key has just chosen it, and "Pattern" follows
    // If a key chose pattern 4 while "Pattern" still says 2, the values go to the parameters of
    // pattern 4, because the shown faders still stand for pattern 2.
    const auto set = [&](long lShown, long lFirst, float f) { Set(bShown ? lShown : lFirst + p, f, kIfMoved); };
    set(kShownAccent, B::kSeqAccent, Seq().GetAccentAmnt(p));
    set(kShownSwing, B::kSeqSwing, Seq().GetShuffleAmnt(p));
    set(kShownLength, B::kSeqLength, float(Seq().GetLength(p)));
    set(kShownResolution, B::kSeqResolution, float(Seq().GetResolution(p)));
    const long lFlags = Seq().GetRowFlags(p, m_lDrum);
    Set(kSwingSel, lFlags & CDS1Seq::kSwing ? 1.0f : 0.0f, kQuietly);
    Set(kAccentSel, lFlags & CDS1Seq::kNoAccent ? 1.0f : 0.0f, kQuietly);
    SetAllDS1SeqStepFaders(bAllDrums);
    SetDS1SeqStepOffsetFaders(-1, false);
    m_bRowsChanged = true;
}

// Selects a step that plays, as long as there is any; bCreate: else makes one
void CDS1Shell::SelectDS1SeqStep(bool bCreate)
{
    const long p = Seq().GetSelectedPattern(), lLength = Seq().GetLength(p);
    const auto plays = [&](long s) { return Seq().GetStep(p, m_lDrum, s).m_uTrigger != 0; };
    if (m_lStep >= 0 && plays(m_lStep))
        return;
    if (bCreate && m_lStep >= 0 && Seq().GetSeqFlag(p, m_lDrum) == 0)
        return Set(kRowTrigger + m_lStep, 1.0f);
    for (long s = 0; s < lLength; ++s)
        if (plays(s))
            return Set(kStepSelect, float(s));
    if (bCreate)
        Set(kRowTrigger, 1.0f);
}

// What patterns hold

void CDS1Shell::MarkPattern(long p)
{
    bool bAny = false;
    for (long d = 0; d < kDrums && !bAny; ++d)
        bAny = Seq().GetSeqFlag(p, d) > 0;
    char* const pMark = m_Texts.m_aacPatterns[p] + TDS1Texts::kPatternMark;
    char const* const pNew = bAny ? "sq" : "  ";
    if (std::strncmp(pMark, pNew, 2) == 0)
        return;
    std::memcpy(pMark, pNew, 2);
    static_cast<CCTRLMenu*>(GetController(B::kPattern))
        ->SetSelectionName(int(p), m_Texts.m_aacPatterns[p], nullptr, nullptr, float(p), true);
}

void CDS1Shell::RowsChanged()
{
    m_bRowsChanged = true;
    MarkPattern(Seq().GetSelectedPattern());
}

// Menus of commands

void CDS1Shell::StepMenu(long lIndex, long lItem)
{
    long lRest = 0;
    switch (lIndex) {
    case kTrigMenu: {
        // In the full view the command goes to the row in m_lTempVoice, if that is a drum, and
        // otherwise to the selected drum.
        const long lRow =
            m_lTempVoice >= 0 && m_lTempVoice < kDrums && IsOn(kSeqFullView) ? m_lTempVoice : m_lDrum.Get();
        lRest = CDS1Seq::kTrigItems;
        Seq().SelectMenuAction(CDS1Seq::kTriggerActions, lItem, lRow);
        TakeRowFlags(lRow);
        SetAllDS1SeqFaders(true);
        ShowStepOffsets();
        RowsChanged();
        break;
    }
    case kVelGateMenu:
        lRest = CDS1Seq::kVelGateItems;
        Seq().SelectMenuAction(CDS1Seq::kVelGateActions, lItem, -1);
        SetAllDS1SeqStepFaders(false);
        SetSettingDirty(true); // the menu itself is not saved
        break;
    case kOffsetMenu: {
        lRest = CDS1Seq::kOffsetItems;
        constexpr long kReset = 2, kDelete = 3;
        // Deleting is a reset followed by taking the entry off the list. An entry that the action
        // reports as empty goes the same way.
        const bool bEmpty = Seq().SelectOffsetMenuAction(Drums().SelectedOffset(), lItem == kDelete ? kReset : lItem);
        if (bEmpty || lItem == kDelete)
            Drums().UnregisterDS1SeqOffsetIndex();
        RecreateDS1SeqOffsetParamSelectMenu(false);
        SetDS1SeqStepOffsetFaders(-1, false);
        // The call before sets the offsets of all steps in the row; this one sets the parameters
        // as the selected step moves them, and puts back those that no entry moves any more.
        SetDS1SeqStepOffsetFaders(m_lStep, true);
        RowsChanged();
        break;
    }
    case kPatternMenu:
        lRest = CDS1Seq::kPatternItems;
        Seq().SelectMenuAction(CDS1Seq::kPatternActions, lItem, -1);
        // This item skips the refresh but not the return to the resting item after the switch.
        if (lItem == 0)
            break;
        for (long d = 0; d < kDrums; ++d)
            TakeRowFlags(d);
        SetAllDS1SeqFaders(true);
        ShowStepOffsets();
        RowsChanged();
        break;
    }
    Set(lIndex, float(lRest), kQuietly);
}

void CDS1Shell::PasteDS1Seq(long lDrum, long lPattern)
{
    Seq().PasteSequenceFromClipboard(lPattern, lDrum);
    TakeRowFlags(lDrum);
    SetAllDS1SeqFaders(false);
    ShowStepOffsets();
    // All patterns are marked, as RowsChanged would look at the selected one only.
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        MarkPattern(p);
}

// Updates flags and marks only; the faders of the row are not touched here.
void CDS1Shell::SwapDS1Seq(long lDrum, long lPattern)
{
    Seq().SwapSequenceWithClipboard(lPattern, lDrum);
    TakeRowFlags(lDrum);
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        MarkPattern(p);
}

// How steps move the parameters of their drum

void CDS1Shell::ShowStepOffsets()
{
    RecreateDS1SeqOffsetParamSelectMenu(false);
    if (IsOn(B::kSeqEditMode))
        SetDS1SeqStepOffsetFaders(m_lStep, true);
}

// Rebuilds all rows of the menu from the list of the selected drum and pattern. bSelectLast is for
// an entry just added, which stands at the end.
void CDS1Shell::RecreateDS1SeqOffsetParamSelectMenu(bool bSelectLast)
{
    static constexpr char const* kStates[4] = { "  ", "nA", " S", "MS" };
    auto& menu = static_cast<CCTRLMenu&>(*GetController(kOffsetParam));
    auto& commands = static_cast<CCTRLMenu&>(*GetController(kOffsetMenu));
    tDS1VoiceOffsets const& offsets = Drums().CurrentOffsets();
    // Clamped because the count is used as a bound for the array of entries.
    const long lCount = std::clamp(long(offsets.m_iCount), 0L, tDS1VoiceOffsets::kMax);
    for (long k = 0; k < tDS1VoiceOffsets::kMax; ++k) {
        tDS1SeqOffset const& entry = offsets.m_aEntries[k];
        char* const pText = m_Texts.m_aacOffsets[k];
        char const* const pName = k < lCount ? GetStepOffsetName(entry.m_iParam) : nullptr;
        // Names are padded to 20 characters so that the states line up behind them. The two low
        // bits pick the state, so 3 shows "MS".
        if (pName)
            std::snprintf(pText, TDS1Texts::kName, "%-20s%s", pName, kStates[entry.m_uFlags & 3]);
        else
            *pText = 0;
        // Rows past the last entry get an empty text and their own number as value, which IsParam
        // refuses when one is chosen.
        menu.SetSelectionName(int(k), pText, nullptr, nullptr, k < lCount ? float(entry.m_iParam) : float(k),
                              k + 1 == tDS1VoiceOffsets::kMax);
    }
    for (int i = 0; i < CDS1Seq::kOffsetItems; ++i)
        commands.EnableSelection(i, lCount > 0, true);
    // With an empty list the last row would be -1, so the next line raises it to 0.
    const long lShown = bSelectLast ? lCount - 1 : std::clamp(long(offsets.m_iSelected), 0L, std::max(lCount - 1, 0L));
    menu.SetFaderPosition(std::max(lShown, 0L), kQuietly);
    TellProperty(kPropStepMuted);
    TellProperty(kPropStepSoloed);
}

// A negative lStep sets the offsets of the selected entry for all steps, and otherwise just for
// that one. Only with a step are the moved parameters shown where it takes them. bResetOthers puts
// the rest back to the drum's own positions.
void CDS1Shell::SetDS1SeqStepOffsetFaders(long lStep, bool bResetOthers)
{
    tDS1VoiceOffsets const& offsets = Drums().CurrentOffsets();
    tDS1SeqOffset const& selected = Drums().SelectedOffset();
    const long lCount = std::clamp(long(offsets.m_iCount), 0L, tDS1VoiceOffsets::kMax), lDrum = m_lDrum;
    if (IsParam(selected.m_iParam))
        Set(kOffsetParam, float(selected.m_iParam), kQuietly);
    Set(kOffsetState, float(selected.m_uFlags & 3), kQuietly);
    for (long s = lStep < 0 ? 0 : lStep; s < (lStep < 0 ? kSteps : lStep + 1); ++s)
        Set(kRowOffset + s, float(selected.m_aiValues[s]), kQuietly);

    // Shows a parameter where this step moves it
    const auto show = [&](long lParam, long lPercent) {
        // The drum's own fader: parameter 1010 of drum 2 is controller 1810. The position to show
        // is derived from it, and it is not changed itself.
        C const* const pDrum = GetController(int(400 * lDrum + lParam));
        C* const pShown = GetController(int(kOffsetBlock + lParam));
        if (!pDrum || !pShown)
            return;
        const long lTo = B::MovedPosition(*pDrum, lPercent);
        // Leaves out the graph as well, so that only faders that really move cause drawing.
        if (pShown->GetPosition() == lTo)
            return;
        pShown->SetFaderPosition(lTo, kQuietly);
        GraphUpdateFromIndex(lParam, 0, true);
    };
    const auto isMoved = [&](long lParam) {
        return std::any_of(offsets.m_aEntries, offsets.m_aEntries + lCount,
                           [=](tDS1SeqOffset const& entry) { return entry.m_iParam == lParam; });
    };
    for (long k = 0; k < lCount && lStep >= 0; ++k)
        if (IsParam(offsets.m_aEntries[k].m_iParam))
            show(offsets.m_aEntries[k].m_iParam, offsets.m_aEntries[k].m_aiValues[lStep]);
    // The list of parameters ends with 0. A move of 0 percent stands for the drum's own value.
    // Without a step, entries in the list are put back too.
    for (long r = 0; GetStepOffsetParam(r) != 0 && bResetOthers; ++r)
        if (!isMoved(GetStepOffsetParam(r)) || lStep < 0)
            show(GetStepOffsetParam(r), 0);
    TellProperty(kPropNumOffsets);
    TellProperty(kPropOffsetsSet);
}

// A parameter was moved for the selected step. The first move only says that steps move it.
void CDS1Shell::StepOffsetChange(long lIndex)
{
    const long lParam = lIndex - kOffsetBlock, lDrum = m_lDrum;
    const int iResult = Drums().RegisterDS1SeqOffsetIndex(int(lParam));
    SetSettingDirty(true);
    // The parameter is new in the list. It gets its menu row, and a step that plays is found or
    // made, but the distance moved is not stored yet.
    if (iResult == 0) {
        RecreateDS1SeqOffsetParamSelectMenu(true);
        SelectDS1SeqStep(true);
        SetDS1SeqStepOffsetFaders(-1, false);
        return RowsChanged();
    }
    if (iResult != 1)
        return;
    C const *const pShown = GetController(int(lIndex)), *const pDrum = GetController(int(400 * lDrum + lParam));
    // Measured before another step can be selected, because that may set the shown fader anew and
    // lose the move.
    const long lMax = pShown->GetMaxPosition(),
               lMove = std::max(pShown->GetPosition(), 0L) - (pDrum ? std::max(pDrum->GetPosition(), 0L) : 0);
    Set(kOffsetParam, float(lParam), kQuietly);
    SelectDS1SeqStep(false); // may go to another step, where the fader then stands
    if (lMax >= 1 && m_lStep >= 0) {
        // Rounds to the nearest percent of the full range: a move of 10 out of 127 is 7.87 and
        // gives 8, and -10 gives -8. The test of lMax keeps the division from a range of 0, and
        // the clamp makes the result fit into int8_t.
        const float fPercent = std::floor(100.0f * float(lMove) / float(lMax) + 0.5f);
        Drums().SelectedOffset().m_aiValues[m_lStep] = int8_t(std::clamp(fPercent, -100.0f, 100.0f));
    }
    SetDS1SeqStepOffsetFaders(-1, false);
    TellProperty(kPropStepMuted);
    TellProperty(kPropStepSoloed);
    GraphUpdateFromIndex(lParam, 0, true);
}
}
