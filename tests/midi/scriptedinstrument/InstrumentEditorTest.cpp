/*
 * Works the instrument editor's window as a user would, with clicks, menu choices, typed text and
 * drags, then compares the instrument's model with what the controls show. Each test case makes
 * its own CEditedInstrument, which opens the editor when it is built, and reaches cells by table,
 * column and row. Because a change can replace cells, controllers are mostly fetched again for
 * each step instead of being kept. Tests that read or write files give the file panel its answer
 * before the action that opens it, and remove the file at the end.
 */
#include "EditorUser.h"
#include "InstrumentUser.h"
#include "midi/scriptedinstrument/editor/ComponentsEditor.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include "midi/scriptedinstrument/editor/ModifierRows.h"
#include "midi/scriptedinstrument/editor/VariablesEditor.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include "platform/Preferences.h"
#include "platform/SystemServices.h"
#include "platform/kit/FilePanel.h"
#include <doctest/doctest.h>
#include <cstdio>

using M = GenericMapper;
using O = M::Observation;

// The editor's window, and somebody who uses it
class CEditedInstrument : public CScriptedInstrument
{
public:
    // View() reaches the window through m_Desktop. As a member, that exists before this body runs,
    // and the CScriptedInstrument base is built before both.
    CEditedInstrument() { Shell().OpenPresetInEditor(""); }
    GenericScriptedInstrumentViewController& View()
    {
        // Needs an opened window whose delegate is this controller. The result is dereferenced at
        // once, so a delegate of another class can't be used here.
        return *dynamic_cast<GenericScriptedInstrumentViewController*>(
            static_cast<KitWindowDelegate*>(m_Desktop.m_pLastWindow->delegate));
    }
    template <class T> T* Cell(KitTableView* pTable, long lColumn, long lRow)
    {
        // A cell of another class gives null, and REQUIRE then ends the test case here, before a
        // caller can use the pointer.
        T* const p = dynamic_cast<T*>(pTable->viewAtColumn_row(lColumn, lRow, true));
        REQUIRE(p);
        return p;
    }
    template <class T> T* In(KitTableView* pTable, long lRow) // the controller of a cell, in the last column
    {
        // Counting the columns lets one call serve tables of different widths, outlines included:
        // with seven columns it looks in column 6.
        return Cell<CControllerCell<T>>(pTable, long(pTable->Columns().size()) - 1, lRow)->controller.Get();
    }
    InstrumentModifierRowView* Expanded(long lRow)
    {
        // The expand button belongs to the summary that a collapsed row shows, so it is looked up
        // only when the model says the row is collapsed. The row number is also the index into the
        // model's modifiers.
        if (!Model().modifiers[size_t(lRow)]->expanded)
            Click(In<ModifierSummaryViewController>(View().ModifiersTableView, lRow)->expandButton);
        // Looked up after the click, since the full row view stands in column 0 only once the row
        // is expanded.
        return Cell<InstrumentModifierRowView>(View().ModifiersTableView, 0, lRow);
    }
    std::string Alert()
    {
        // Gives the message of the latest alert, or an empty string if there was none. Earlier
        // ones in the same batch are dropped.
        const auto v = TakeAlerts();
        return v.empty() ? "" : v.back().message;
    }

    CTestEditorHost m_Desktop;
};

static bool Press(KitView* pView, char const* pTitle) // the first button with that title
{
    // Looks at direct subviews only, not deeper. The result tells whether a button was found, not
    // what its click achieved. Returning right after the click also means the loop never goes on
    // over a list that the click may have changed.
    for (auto const& p : pView->Subviews())
        if (auto* const pButton = dynamic_cast<KitButton*>(p.Get()); pButton && pButton->title == pTitle) {
            Click(pButton);
            return true;
        }
    return false;
}

TEST_CASE("Instrument editor: components")
{
    CEditedInstrument e;
    auto& view = e.View();
    KitTableView* const pTable = view.componentTableView;
    view.addModifierRow(nullptr); // nothing to modify yet
    CHECK(e.Model().modifiers.empty());
    for (int i = 0; i < 3; ++i)
        view.addComponent(nullptr);
    // The new modifier is for the component in row 0: its summary names Pad below, and it
    // disappears together with that component.
    view.addModifierRow(nullptr);
    CHECK(EditText(e.Cell<KitTextField>(pTable, 0, 0), "Pad"));
    // Names are kept unique by a suffix, so the second Pad becomes Pad_1.
    CHECK(EditText(e.Cell<KitTextField>(pTable, 0, 1), "Pad"));
    CHECK(e.Cell<KitTextField>(pTable, 0, 1)->StringValue() == "Pad_1");
    // Typing a component's own name again must not count as a duplicate: it stays Pad and gets no
    // suffix.
    CHECK(EditText(e.Cell<KitTextField>(pTable, 0, 0), "Pad"));
    CHECK(e.Model().components[0].name == "Pad");
    CHECK(e.In<ModifierSummaryViewController>(view.ModifiersTableView, 0)->outputText->StringValue() ==
          "Velocity of Pad");

    // Component numbers start at 1, so the component in row 1 has number 2, which is what
    // FindRules is asked for.
    Click(e.Cell<KitButton>(pTable, 3, 1));
    CHECK(e.Model().FindRules(2)->defaultEnabled);
    auto* const pTrigger = e.In<ComponentTriggeredByViewController>(pTable, 1);
    CHECK(pTrigger->ccOrPBSelectorPopUpButton->hidden);
    // Choosing from a submenu makes a title of both parts, the menu's and the item's. The selector
    // for the controller number is shown only once a CC is the trigger.
    CHECK(Choose(pTrigger->triggeredByPopUpButton, "CC", "Control Started Moving"));
    CHECK(pTrigger->triggeredByPopUpButton->TitleOfSelectedItem() == "CC triggered by Control Started Moving");
    CHECK(!pTrigger->ccOrPBSelectorPopUpButton->hidden);
    CHECK(Choose(pTrigger->ccOrPBSelectorPopUpButton, "cc 64"));
    Click(pTrigger->decreasingRadioButton);
    CHECK(e.Model().components[1].ccNumber == 64);
    // The model keeps one flag for the direction, so choosing decreasing clears
    // tracksIncreasingMovement.
    CHECK(!e.Model().components[1].tracksIncreasingMovement);

    view.removeComponent(nullptr); // none is selected
    // The removal without a selection took nothing, so three rows less this one leaves two.
    pTable->SelectRow(0);
    view.removeComponent(nullptr);
    CHECK(pTable->NumberOfRows() == 2);
    CHECK(view.ModifiersTableView->NumberOfRows() == 0); // it was for that component
    view.addComponent(nullptr);
    // Number 1 became free with the removed component and is used again, although the new
    // component stands last in the list.
    CHECK(e.Model().components.back().componentNumber == 1);
}

TEST_CASE("Instrument editor: pitch ranges")
{
    CEditedInstrument e;
    auto& view = e.View();
    MultisliderView* const pSlider = view.pitchRangesView;
    // 252 points at two for each key make room for 126 keys.
    pSlider->SetFrame({ 0.0, 0.0, 252.0, 80.0 }); // two points for each key
    view.addPitchRange(nullptr);
    // The first range already takes up pitches 126-127, so this one is refused with an alert and
    // ranges[0] stays the only range.
    view.addPitchRange(nullptr);
    CHECK(e.Alert() == "Please free up pitches 126-127 to add a range");
    // The edge is named by the range's index and a flag, true for the low bound and false for the
    // high one. Pitches 60 to 64 are five keys with both ends counted, hence the mark 10 points
    // wide.
    e.Do(CScriptedInstrument::CShell::PitchRangeBound, CScriptedInstrument::CShell::TRangeEdge{ 0, true }, 60);
    e.Do(CScriptedInstrument::CShell::PitchRangeBound, CScriptedInstrument::CShell::TRangeEdge{ 0, false }, 64);
    auto const vMarks = pSlider->Display().Marks();
    CHECK(vMarks[1].rect == KitRect{ 116.0, 0.0, 10.0, 60.0 });
    CHECK(pSlider->Subviews()[2]->Frame().x == 122.0);
    // Starts close to the left end of the mark, so the low bound moves and the high one stays.
    Drag(pSlider, { 117.0, 10.0 }, { 121.0, 10.0 });
    CHECK(e.Model().state.ranges[0].lowPitch == 61);
    pSlider->Display();
    // Takes hold of the right end and lets go far outside the 252 points. The high bound stops at
    // 126 instead of following the mouse.
    Drag(pSlider, { 125.0, 10.0 }, { 400.0, 10.0 });
    CHECK(e.Model().state.ranges[0].highPitch == 126);
    CHECK(pSlider->selectedIndex == 0);

    KitTableView* const pTable = view.PitchRangeOffsetsTableView;
    // Pitch 60 is C3 in this naming, so 61 is C#3, and 126, which is 65 semitones higher, is F#8.
    CHECK(e.Cell<KitTextField>(pTable, 0, 0)->StringValue() == "C#3 - F#8");
    CHECK(EditText(e.Cell<KitTextField>(pTable, 2, 0), "-12"));
    CHECK(EditText(e.Cell<KitTextField>(pTable, 1, 0), "Top"));
    // As with components, the range's own label is no duplicate of itself and stays Top.
    CHECK(EditText(e.Cell<KitTextField>(pTable, 1, 0), "Top"));
    CHECK(e.Model().state.ranges[0].pitchOffset == -12);
    CHECK(e.Model().state.ranges[0].label == "Top");
    Click(view.polyphonyModeRadioButtons->monophonicPerRangeButton);
    CHECK(e.Model().state.polyphonyMode == InstrumentState::kMonophonicPerRange);
    // The drags left range 0 selected, and it is the only one, so nothing remains.
    view.removePitchRange(nullptr);
    CHECK(e.Model().state.ranges.empty());
    CHECK(pSlider->Display().Marks().size() == 126); // the background and the grid
}

TEST_CASE("Instrument editor: variables")
{
    CEditedInstrument e;
    auto& view = e.View();
    KitTableView* const pTable = view.variablesTableView;
    view.addVariable(nullptr);
    view.addVariable(nullptr);
    // The first variable got this name when it was added, so the second one receives a suffix.
    CHECK(EditText(e.Cell<KitTextField>(pTable, 0, 1), "Variable1"));
    CHECK(e.Model().variables[1].name == "Variable1_1");
    CHECK(EditText(e.Cell<KitTextField>(pTable, 0, 0), "volume")); // menus have that already
    CHECK(e.Model().variables[0].name == "volume_1");
    // Column 2 holds the initial value and column 5 the current one. The edit reaches the model at
    // once, while column 5 is read again only after Idle and a tenth of a second of the main loop.
    CHECK(e.Cell<KitTextField>(pTable, 5, 1)->StringValue() == "0");
    CHECK(EditText(e.Cell<KitTextField>(pTable, 2, 1), "0.5"));
    CHECK(e.Model().variables[1].initValue == 0.5);
    e->Idle();
    MainLoop::Advance(0.1);
    CHECK(e.Cell<KitTextField>(pTable, 5, 1)->StringValue() == "0.5");
    // The new type replaces the text field in column 2 with a menu. The old 0.5 isn't zero, so it
    // reads as True, and choosing False stores 0.0.
    CHECK(Choose(e.Cell<KitPopUpButton>(pTable, 1, 1), "Boolean"));
    CHECK(e.Cell<KitPopUpButton>(pTable, 2, 1)->TitleOfSelectedItem() == "True");
    CHECK(Choose(e.Cell<KitPopUpButton>(pTable, 2, 1), "False"));
    CHECK(e.Model().variables[1].initValue == 0.0);
    Click(e.Cell<KitButton>(pTable, 6, 1));
    char ac[32];
    e->CtrlGetName(20, ac, sizeof ac);
    // The std::string makes this compare the characters, not two addresses.
    CHECK(ac == std::string("Variable1_1"));
    pTable->SelectRow(0);
    view.removeVariable(nullptr);
    CHECK(pTable->NumberOfRows() == 1);
}

TEST_CASE("Instrument editor: a modifier's observations, functions and targets")
{
    CEditedInstrument e;
    auto& view = e.View();
    view.addComponent(nullptr);
    view.addModifierRow(nullptr);
    view.addVariable(nullptr);
    // Refers to the mapper itself, not to its place in the list. It must not be used once this
    // modifier is removed further down.
    M& m = *e.Model().modifiers[0];
    InstrumentModifierRowView* pRow = e.Expanded(0);

    // Another mode and back: a constant stays
    m.functions[0].functionType = M::kConstant;
    m.functions[0].outputLow.value = 100.0;
    CHECK(Choose(pRow->modificationPopUpButton, "Delay", "beats"));
    CHECK(Choose(pRow->modificationPopUpButton, "Velocity"));
    CHECK(m.functions[0].outputLow.value == 100.0);
    m.functions[0].functionType = M::kCurve;

    // What a menu shows first changes nothing when it is chosen
    CHECK(Choose(pRow->modificationPopUpButton, "Delay", "beats"));
    CHECK(pRow->modificationPopUpButton->TitleOfSelectedItem() == "Delay (beats)");
    CHECK(Choose(pRow->modificationPopUpButton, "Delay (beats)"));
    CHECK(m.modifyMode == M::kDelay);
    CHECK(!m.timeInMilliseconds);
    // Fetches the controller anew at each use, because a choice in its menu can rebuild the cell.
    const auto input = [&] { return e.In<ObservationViewController>(pRow->inputObservationTableView, 0); };
    CHECK(Choose(input()->observationTypePopUpButton, "time difference", "beats"));
    CHECK(Choose(input()->observationTypePopUpButton, "time difference (beats)"));
    CHECK(m.inputObservation.observationType == O::kTimeDifference);
    CHECK(!input()->beatUnitMenu->hidden);
    CHECK(Choose(input()->observationTypePopUpButton, "% chance"));
    CHECK(EditText(input()->constantUnitValueVC->displayNumberTextField, "70"));
    CHECK(m.inputObservation.constantValue.value == 70.0);
    // With a variable as the source the field shows the variable's name in place of the 70, and
    // can't be edited.
    Click(input()->variableButton);
    CHECK(input()->constantUnitValueVC->displayNumberTextField->StringValue() == "Variable1");
    CHECK(!input()->constantUnitValueVC->displayNumberTextField->editable);

    const auto function = [&](long l) { return e.In<ModifierFunctionsViewController>(pRow->functionsTableView, l); };
    CHECK(Press(pRow, "Add") == true); // an input: now it is a function of two
    CHECK(m.functions[0].functionType == M::kImportLattice);
    CHECK(pRow->inputObservationTableView->NumberOfRows() == 2);
    CHECK(Choose(function(0)->functionType, "User"));
    m.functions[0].inputLow = { 0, 0.0 };
    m.functions[0].inputHigh = { 0, 127.0 };
    ModifierFunctionCurveView* const pCurve = function(0)->functionView;
    const double dWidth = pCurve->Frame().width, dHeight = pCurve->Frame().height;
    // Only the end of a drag leaves an entry. Input 5.7 is cut to the whole number 5, with height
    // 0.25. The next drag ends beyond both edges, at input 130 and twice the height, and is held
    // to 127 and 1.0.
    Drag(pCurve, { 0.0, 0.0 }, { 5.7 / 127.0 * dWidth, 0.25 * dHeight });
    Drag(pCurve, { 0.0, 0.0 }, { 130.0 / 127.0 * dWidth, 2.0 * dHeight });
    CHECK(m.functions[0].table.entries == std::vector<std::pair<double, float>>{ { 5.0, 0.25f }, { 127.0, 1.0f } });
    CHECK(pCurve->Display().Marks().size() == 102);

    // A factor is shown, and what is shown doesn't replace it
    CHECK(Choose(function(0)->functionType, "Multiply Value"));
    const auto factor = [&] { return function(0)->functionObservationVC->constantUnitValueVC->displayNumberTextField; };
    CHECK(EditText(factor(), "0.125"));
    // The field shows two decimals, so its text is no longer exactly 0.125. Entering that same
    // text must leave the exact value in the model.
    CHECK(EditText(factor(), factor()->StringValue().c_str()));
    CHECK(m.functions[0].observation.constantValue.value == 0.125);
    CHECK(EditText(factor(), "0.5"));
    CHECK(factor()->StringValue() == "0.50");

    // This also adds a component for the generated event, which appears as row 1 of the component
    // table.
    CHECK(Choose(e.Cell<KitPopUpButton>(pRow->componentToModifyTableView, 0, 0), "Generate Input Event..."));
    CHECK(m.generates);
    CHECK(pRow->componentToModifyFORLabel->StringValue() == "GENERATE");
    CHECK(e.Cell<KitTextField>(view.componentTableView, 1, 1)->StringValue() == "generated");
    Click(pRow->collapseButton);
    CHECK(view.ModifiersTableView->delegate->tableView_heightOfRow(view.ModifiersTableView, 0) == 60.0);
    view.ModifiersTableView->SelectRow(0);
    view.duplicateSelectedModifier(nullptr);
    // Each function points back to its mapper. The copy's functions must point to the copy, since
    // the original is removed next.
    CHECK(e.Model().modifiers[1]->functions[0].mapper == e.Model().modifiers[1].get());
    view.removeModifierRow(nullptr);
    CHECK(view.componentTableView->NumberOfRows() == 2); // which the copy still generates
    view.ModifiersTableView->SelectRow(0);
    // No modifier generates the event any more, so its component goes too and only the one added
    // by hand is left.
    view.removeModifierRow(nullptr);
    CHECK(view.componentTableView->NumberOfRows() == 1);
    CHECK(view.ModifiersTableView->NumberOfRows() == 0);
}

TEST_CASE("Instrument editor: conditions")
{
    CEditedInstrument e;
    auto& view = e.View();
    view.addComponent(nullptr);
    view.addModifierRow(nullptr);
    M& m = *e.Model().modifiers[0];
    InstrumentModifierRowView* const pRow = e.Expanded(0);
    KitOutlineView* const pOutline = pRow->booleanSentenceOutlineView;
    Click(pRow->ifButton);
    CHECK(pOutline->NumberOfRows() == 4); // the comparison, and its three parts
    // Both helpers take a row of the outline as it is at that moment. Row numbers shift whenever
    // the condition gains or loses parts.
    const auto observe = [&](long lRow, char const* pType) {
        return Choose(e.In<ObservationViewController>(pOutline, lRow)->observationTypePopUpButton, pType);
    };
    const auto text = [&](long lRow) {
        return e.In<BooleanNodeViewController>(pOutline, lRow)->booleanExpressionText->StringValue();
    };
    CHECK(observe(1, "input pitch"));
    CHECK(Choose(e.In<ObservationViewController>(pOutline, 3)->constantUnitValueVC->displayOptionsPopUpButton, "C3"));
    CHECK(Choose(e.In<BooleanComparatorViewController>(pOutline, 2)->comparatorTypePopUpButton, "not="));
    CHECK(text(0) == "input pitch (untranslated) not= C3");
    // The old comparison moves down under the new "and": row 0 is the "and", rows 1 to 4 the old
    // comparison, row 5 the new one and row 6 its left side. Once that is a truth, its comparator
    // and right side go, leaving seven rows.
    CHECK(Press(pRow, "and"));
    CHECK(observe(6, "is note off"));
    CHECK(pOutline->NumberOfRows() == 7); // a truth needs no comparison
    // The node that was here becomes the first child of the "not", which is why the note-off is
    // found one level deeper below.
    CHECK(Choose(e.In<BooleanNodeViewController>(pOutline, 5)->nodeTypePopUpButton, "not"));
    CHECK(text(0) == "(input pitch (untranslated) not= C3) and (not (is note off))");
    CHECK(m.booleanSentence.secondChild->firstChild->leftObservation.observationType == O::kIsNoteOff);
    // Going back to a comparison keeps the first branch and drops the second.
    CHECK(Choose(e.In<BooleanNodeViewController>(pOutline, 0)->nodeTypePopUpButton, "comparison"));
    CHECK(text(0) == "input pitch (untranslated) not= C3");
    CHECK(pOutline->NumberOfRows() == 4);
}

TEST_CASE("Instrument editor: files with commas")
{
    CEditedInstrument e;
    auto& view = e.View();
    view.addComponent(nullptr);
    view.addModifierRow(nullptr);
    M& m = *e.Model().modifiers[0];
    InstrumentModifierRowView* pRow = e.Expanded(0);
    constexpr char kPath[] = "scripted-instrument-test.csv";
    constexpr char kCSV[] = "Import CSV", kLattice[] = "Import Multi-Dimensional Gridded Lattice Dataset CSV";
    const auto import = [&](char const* pType, char const* pText) { // null: the user cancels
        if (pText)
            ReplaceFileContent(kPath, pText);
        // Must come before the choice, which opens the panel. An empty path stands for cancelling,
        // and the function then keeps its type.
        KitFilePanel::PrepareAnswer(pText ? kPath : "");
        return Choose(e.In<ModifierFunctionsViewController>(pRow->functionsTableView, 0)->functionType, pType);
    };
    CHECK(import(kCSV, nullptr));
    CHECK(m.functions[0].functionType == M::kCurve);
    // The lines needn't be in order. The text abc reads as input 0, so its 25 replaces the 0 of
    // the first line. Outputs are stored as parts of the highest one: 25 / 100 = 0.25 and 50 / 100
    // = 0.5. The line for 10 supplies the high ends and has no entry in the table.
    CHECK(import(kCSV, "0,0\r\n10,100\r\n5,50\r\nabc,25\r\n"));
    CHECK(m.functions[0].functionType == M::kImportCSV);
    CHECK(m.functions[0].inputHigh.value == 10.0);
    CHECK(m.functions[0].outputHigh.value == 100.0);
    CHECK(m.functions[0].table.entries == std::vector<std::pair<double, float>>{ { 0.0, 0.25f }, { 5.0, 0.5f } });
    CHECK(m.functions[0].computeMappingFunction(5.0, {}) == 50.0);

    // What is no grid leaves the function as it is
    CHECK(import(kLattice, "x,out\n1,2\n"));
    CHECK(e.Alert() == "Error: Input dimension size is < 2 for multidimensional function");
    CHECK(import(kLattice, "a,b,out\n0,0,0\n0,1,0.5\n1,0,0.25\n"));
    CHECK(e.Alert() == "Error: Data is not a gridded lattice.");
    CHECK(m.functions[0].functionType == M::kImportCSV);
    CHECK(m.functions[0].table.entries.size() == 2);
    // Two values of a and three of b make six points, given here in any order and with 0,0 twice.
    CHECK(import(kLattice, "a,b,out\n1,1,1\n0,0,0\n0,10,0.5\n0,0,9\n1,10,0.25\n0,1,0.125\n1,0,0\n"));
    CHECK(m.functions[0].functionType == M::kImportLattice);
    const double dNear = 7.0;
    // The nearest point counts, without interpolation: 0.2 goes to 0 and 7 goes to 10, being 3
    // away from it but 6 from 1. That point holds 0.5, which makes 50 in an output range up to
    // 100.
    CHECK(m.functions[0].computeMappingFunction(0.2, { &dNear, 1 }) == 50.0);

    // A case of the condition for each line
    CHECK(Press(pRow, "Import Variables..."));
    CHECK(e.Alert() == "No variables in boolean sentence");
    view.addVariable(nullptr);
    view.addVariable(nullptr);
    pRow = e.Expanded(0);
    Click(pRow->ifButton);
    KitOutlineView* const pOutline = pRow->booleanSentenceOutlineView;
    // Rows 1 and 3 are the two sides of the comparison, and row 2 between them keeps its
    // comparator.
    for (long l : { 1L, 3L })
        CHECK(Choose(e.In<ObservationViewController>(pOutline, l)->observationTypePopUpButton,
                     l == 1 ? "Variable1" : "Variable1_1"));
    const auto variables = [&](char const* pText) {
        ReplaceFileContent(kPath, pText);
        KitFilePanel::PrepareAnswer(kPath);
        Press(pRow, "Import Variables...");
        return m.importCount;
    };
    // The header ties columns to variables, ignoring the blank after the comma. Each line then
    // becomes a copy of the condition with its numbers filled in, and the copies are joined by
    // "or" from the left.
    CHECK(variables("Variable1, Variable1_1\r\n1,2\r\n3,4\r\n5,6\r\n") == 3);
    CHECK(m.importTree->getStringRepresentation() == "((1.00 > 2.00) or (3.00 > 4.00)) or (5.00 > 6.00)");
    // The condition also needs Variable1_1, which this file has no column for, so no case is
    // imported.
    CHECK(variables("Variable1\n1\n") == 0);
    CHECK(e.Alert() == "Some variable imports failed");
    auto* const pLeft = e.In<ObservationViewController>(pOutline, 1);
    CHECK(Choose(pLeft->observationTypePopUpButton, "% chance"));
    // Fetched again after the choice of type. The chance now comes from Variable1, whose 0.5 is
    // turned into 50 percent.
    Click(e.In<ObservationViewController>(pOutline, 1)->variableButton);
    CHECK(variables("Variable1,Variable1_1\n0.5,1\n") == 1);
    CHECK(m.importTree->getStringRepresentation() == "% chance 50.00");
    std::remove(kPath);
}

TEST_CASE("Instrument editor: presets, and windows that outlive what they show")
{
    constexpr char kPath[] = "scripted-instrument-editor.ari";
    // Declared outside the block so that this reference keeps the view after the instrument is
    // destroyed.
    KolxRef<KitView> pView;
    {
        CEditedInstrument e;
        auto& view = e.View();
        view.addComponent(nullptr);
        KitFilePanel::PrepareAnswer(kPath);
        view.savePreset(nullptr);
        // Added after saving, so loading must take it away again and leave one row.
        view.addComponent(nullptr);
        KitFilePanel::PrepareAnswer(kPath);
        view.loadPreset(nullptr);
        CHECK(view.presetText->StringValue() == kPath);
        CHECK(view.componentTableView->NumberOfRows() == 1);
        // A file that can't be read must leave the instrument untouched, with its one component
        // still there.
        ReplaceFileContent(kPath, "no preset");
        KitFilePanel::PrepareAnswer(kPath);
        view.loadPreset(nullptr);
        CHECK(e.Alert() == "The preset can't be read. The instrument is as it was.");
        CHECK(view.componentTableView->NumberOfRows() == 1);
        std::remove(kPath);
        e.m_Desktop.m_pLastWindow->Close();
        CHECK(e->IsSettingDirty());
        // Closing only hides the window: opening shows the same one, and the count of opened
        // windows stays at 1.
        e.Shell().OpenPresetInEditor(""); // the same one again
        CHECK(e.m_Desktop.m_iOpened == 1);
        CHECK(e.m_Desktop.m_pLastWindow->IsVisible());

        PrefsUseMemoryStore();
        // Without the preference set below, the instrument reports no editor and makes no view.
        // Setting it changes the count to 1.
        CHECK(e->GetNumEditors() == 0);
        CHECK(e->MakeEditorView(0, VXPlugInUserCommunicationChannel()) == nullptr);
        PrefsSet("DuruvidiVorizizuzuZadazidudiMainUI", kKolxTrue);
        CHECK(e->GetNumEditors() == 1);
        pView = KolxRef<KitView>(static_cast<KitView*>(e->MakeEditorView(0, VXPlugInUserCommunicationChannel())));
        REQUIRE(pView);
        // Two editors: neither shows what the other one has taken away
        view.addModifierRow(nullptr);
        Click(e.Expanded(0)->ifButton);
        // Holds the view of a condition's node, so that it can still be asked for its window after
        // its row is gone.
        const auto pNode =
            KolxRef(e.In<BooleanNodeViewController>(e.Expanded(0)->booleanSentenceOutlineView, 0)->View());
        REQUIRE(pNode->Window());
        // A copy, so that the clicks can't change the list being walked. Remove acts on the
        // selected row, so a table has to come before its button in this order.
        const auto vSubviews = pView->Subviews();
        for (auto const& p : vSubviews)
            if (auto* const pTable = dynamic_cast<KitTableView*>(p.Get()))
                pTable->SelectRow(0);
            else if (auto* const pButton = dynamic_cast<KitButton*>(p.Get()); pButton && pButton->title == "Remove")
                Click(pButton);
        // The removal was made in the other editor, yet this window follows. The modifier goes
        // with its component, which takes the node's view out of the window.
        CHECK(view.componentTableView->NumberOfRows() == 0);
        CHECK(!pNode->Window());
        // Starts again with a store that lacks the preference, so that it doesn't carry over into
        // other tests.
        PrefsUseMemoryStore();
        TakeLog();
    }
    // The instrument no longer exists here, but the view still has its buttons. The checks prove
    // that each one is found, and its click has to return without an instrument behind it.
    for (char const* pTitle : { "Add", "Remove", "Save..." })
        CHECK(Press(pView.Get(), pTitle));
}
