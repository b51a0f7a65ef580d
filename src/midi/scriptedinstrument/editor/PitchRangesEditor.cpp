/*
 * Edits the pitch ranges of an instrument: a slider view with a bar for each range, a table for
 * labels and offsets, and radio buttons for the polyphony mode. The slider view keeps no pitches.
 * Each draw asks dataSource for them and records the bars' pixel edges in uiLowHighs, which
 * mouseDown then searches. A drag goes to the delegate, which sends the new bound with Tell and
 * reloads the table, and the next draw picks up the result. The table and the buttons send their
 * changes with Tell as well.
 */
#include "midi/scriptedinstrument/editor/PitchRangesEditor.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include <cmath>

inline namespace vxdsp {

using CShell = CMidiGenericScriptedInstrumentShell;
static constexpr double kBarHeight = 0.75; // of the view; the numbers stand above
static constexpr double kLabelWidth = 35.0, kLabelHeight = 15.0;

// A value takes up one step, ending at its high edge. With minimum 0 and a Step of 10, value 3
// lies from 20 to 30, so a range of 3 to 5 is drawn from 20 to 50. Both edges are cut to whole
// pixels: with a Step of 7.5, value 3 gives 22 and then 14.
int MultisliderView::valueToHorizontalLocation_isLow(int iValue, bool bLow) const
{
    const int iHigh = int(float(iValue - minimum) * Step());
    return bLow ? int(float(iHigh) - Step()) : iHigh;
}

// Picks the step whose centre is nearest to x and returns its number, counted from 1. With a Step
// of 10, x = 25 is 20 from the first centre, 10 from the second and 0 from the third, so the
// result is 3. On a tie the lower one stays, as at x = 20, which gives 2. If no centre is nearer
// than the width of the view, the result is 0.
int MultisliderView::horizontalLocationToValue(int x) const
{
    int iBest = int(Frame().width), iValue = 0;
    for (int i = 0; i < maximum - minimum; ++i) {
        const float fDistance = std::abs(float(i) * Step() + 0.5f * Step() - float(x));
        if (fDistance < float(iBest)) {
            iValue = i + 1;
            iBest = int(fDistance);
        }
    }
    return iValue;
}

// Clears the selection alone. The ranges come from dataSource and are drawn as before, without the
// black frame.
void MultisliderView::removeSelectedRange()
{
    selectedIndex = -1;
    SetNeedsDisplay();
}
void MultisliderView::removeAllRanges()
{
    selectedIndex = idxOfDraggedRange = -1;
    draggedRangeIsLow = true;
    // Without recorded edges, a click before the next draw hits nothing.
    uiLowHighs.clear();
    // With no subviews left the count cannot match in drawRect, so the next draw makes the labels
    // again.
    RemoveAllSubviews();
    SetNeedsDisplay();
}

// Label 0 goes with the selected range; range i has label 2i + 1 for its low pitch and 2i + 2 for
// its high one. Three ranges thus need 7 labels. Only label 0 is enabled and may take the focus.
void MultisliderView::MakeLabels(int iRanges)
{
    RemoveAllSubviews();
    for (int i = 0; i < 2 * iRanges + 1; ++i) {
        KitTextField* const pLabel = AddLabel(*this, { 0.0, kBarHeight * Frame().height, kLabelWidth, kLabelHeight });
        pLabel->textColor = InstrumentColors::kBlack;
        pLabel->fontSize = 10.0;
        pLabel->enabled = i == 0;
        pLabel->refusesFirstResponder = i > 0;
    }
}

void MultisliderView::drawRect(KitCanvas& canvas, KitRect const&)
{
    constexpr KitColor kBlue = { 0.0f, 0.0f, 1.0f, 0.5f };
    const double dHeight = kBarHeight * Frame().height;
    const int iRanges = dataSource ? dataSource->amountOfRanges() : 0;
    canvas.FillRect(Bounds(), InstrumentColors::kWhite);
    // Remakes the labels when the number of ranges has changed. Label(i) below relies on the count
    // being right, so this comes before the loop.
    if (Subviews().size() != size_t(2 * iRanges + 1))
        MakeLabels(iRanges);
    const auto label = [&](int i, double x, int iValue) {
        Label(i)->SetFrame({ x, dHeight, kLabelWidth, kLabelHeight });
        Label(i)->SetIntValue(iValue);
    };
    // Filled again in step with the ranges, so that an index found by mouseDown is also an index
    // for dataSource.
    uiLowHighs.clear();
    for (int i = 0; i < iRanges; ++i) {
        const auto [iLow, iHigh] = dataSource->rangeForIndex(i);
        const int xLow = valueToHorizontalLocation_isLow(iLow, true),
                  xHigh = valueToHorizontalLocation_isLow(iHigh, false);
        canvas.FillRect({ double(xLow), 0.0, double(xHigh - xLow), dHeight }, kBlue);
        uiLowHighs.emplace_back(xLow, xHigh);
        label(2 * i + 1, double(xLow), iLow);
        // Starts two steps left of the high edge, so that the number stands near the end of its
        // bar.
        label(2 * i + 2, double(float(xHigh) - 2.0f * Step()), iHigh);
    }
    // The selection may be older than the ranges, so it is checked against the present count
    // before uiLowHighs is indexed.
    if (selectedIndex >= 0 && selectedIndex < iRanges) {
        const auto [xLow, xHigh] = uiLowHighs[selectedIndex];
        const double x0 = xLow, x1 = xHigh;
        canvas.StrokePath({ { x0, 0.0 }, { x1, 0.0 }, { x1, dHeight }, { x0, dHeight }, { x0, 0.0 } }, 5.0,
                          InstrumentColors::kBlack);
        // The label's left side is put at the middle of the bar: for edges 20 and 50 that is 35.
        Label(0)->SetFrame({ double(xLow + (xHigh - xLow) / 2), dHeight, kLabelWidth, kLabelHeight });
    }
    // Lines stand between steps only, so 10 steps have 9 lines and the outer edges have none.
    for (int k = 1; k < maximum - minimum; ++k) {
        const double x = double(float(double(k) * Frame().width / double(maximum - minimum)));
        canvas.StrokePath({ { x, 0.0 }, { x, dHeight } }, 1.0, InstrumentColors::kGrey);
    }
}

void MultisliderView::mouseDown(KitEvent const& event)
{
    const double x = ConvertPointFromWindow(event.point).x;
    // Near means less than one pixel outside the edge, or within two steps inside it. With a Step
    // of 10 and a bar from 20 to 100, x = 35 grips the low edge and x = 90 the high one.
    const auto isNear = [this](double dDistance) { return dDistance > -1.0 && float(int(dDistance)) < 2.0f * Step(); };
    selectedIndex = -1;
    for (size_t i = 0; i < uiLowHighs.size(); ++i) { // later ones lie on top
        const double xLow = uiLowHighs[i].first, xHigh = uiLowHighs[i].second;
        if (isNear(x - xLow) || isNear(xHigh - x)) {
            idxOfDraggedRange = int(i);
            // In a narrow bar both edges can be near, and then the low one is taken: with a bar
            // from 20 to 50, x = 35 is 15 from either.
            draggedRangeIsLow = isNear(x - xLow);
        }
        // Selecting needs x within the bar, while the grip above also allows just under a pixel
        // outside. A click off the bars leaves -1, set before the loop.
        if (x >= xLow && x <= xHigh)
            selectedIndex = int(i);
    }
    SetNeedsDisplay();
}

void MultisliderView::mouseDragged(KitEvent const& event)
{
    // There is nothing to move unless mouseDown gripped an edge, and without a delegate no one
    // would store the change.
    if (idxOfDraggedRange == -1 || !delegate)
        return;
    const int x = int(ConvertPointFromWindow(event.point).x);
    delegate->changedRangeOfIndex_forLow_withValue(idxOfDraggedRange, draggedRangeIsLow, horizontalLocationToValue(x));
    SetNeedsDisplay();
}

void MultisliderView::mouseUp(KitEvent const&)
{
    if (!Subviews().empty())
        Label(0)->hidden = true;
    // Ends the grip, so that a later drag has no effect until mouseDown finds an edge again.
    idxOfDraggedRange = -1;
    draggedRangeIsLow = true;
}

std::pair<int, int> PitchRangesMultisliderDelegate::rangeForIndex(int iRange)
{
    // iRange must be a valid index into state.ranges, and an instrument must be set.
    MonophonicRange const& range = instrument->state.ranges[iRange];
    return { range.lowPitch, range.highPitch };
}
void PitchRangesMultisliderDelegate::changedRangeOfIndex_forLow_withValue(int iRange, bool bLow, int iValue)
{
    // The table shows the note names of both bounds, so it is reloaded after the new bound has
    // been sent.
    Tell(CShell::PitchRangeBound, CShell::TRangeEdge{ iRange, bLow }, iValue);
    if (genericScriptedInstVC)
        genericScriptedInstVC->PitchRangeOffsetsTableView->reloadData();
}

// Labels and offsets

KolxRef<KitView> PitchRangeOffsetsTableDelegate::tableView_viewForTableColumn_row(KitTableView*,
                                                                                  KitTableColumn const* pColumn,
                                                                                  long lRow)
{
    // One field is made for each cell. The identifier of the column decides its content, and a
    // column other than "rangeInfo" and "rangeLabel" gets the pitch offset.
    MonophonicRange const& range = instrument->state.ranges[lRow];
    const auto pField = KitNew<KitTextField>();
    pField->fontSize = 12.0;
    if (pColumn->identifier == "rangeInfo") {
        pField->editable = false;
        pField->SetStringValue(instrument->noteNames[range.lowPitch] + " - " + instrument->noteNames[range.highPitch]);
    } else if (pColumn->identifier == "rangeLabel") {
        pField->SetStringValue(range.label);
        pField->action = On(this, &PitchRangeOffsetsTableDelegate::rangeLabelChanged);
    } else {
        pField->SetIntValue(range.pitchOffset);
        pField->action = On(this, &PitchRangeOffsetsTableDelegate::returnKeyPressed);
    }
    return pField;
}

void PitchRangeOffsetsTableDelegate::rangeLabelChanged(KitControl* pField)
{
    // The row is looked up when the edit arrives instead of being stored in the field. A negative
    // row means that the field has none, and the edit is dropped.
    const int iRow = RowOf(pField);
    if (iRow < 0)
        return;
    Tell(CShell::RangeLabel, instrument->state.getUniqueNewLabel(pField->StringValue(), iRow), iRow);
    // The label made unique may differ from what was typed, so the field is set to the stored one.
    pField->SetStringValue(instrument->state.ranges[iRow].label);
}
void PitchRangeOffsetsTableDelegate::returnKeyPressed(KitControl* pField)
{
    const int iRow = RowOf(pField);
    if (iRow < 0)
        return;
    Tell(CShell::RangePitchOffset, pField->IntValue(), iRow);
    // Shows the offset that the range now holds, whatever was typed.
    pField->SetIntValue(instrument->state.ranges[iRow].pitchOffset);
}

// Polyphony

PolyphonyModeRadioButtonView::PolyphonyModeRadioButtonView(KitRect const& frame) : KitView(frame)
{
    static constexpr char const* kTitles[] = { "Polyphonic", "Monophonic", "Monophonic per Range" };
    KitWeak<KitButton>* const apButtons[] = { &polyphonicButton, &monophonicButton, &monophonicPerRangeButton };
    // Buttons stand 25 apart from the top down, at y = 55, 30 and 5. The tag is sent as the mode
    // by radioButtonChange, so kTitles and apButtons must keep the same order, and that order
    // decides which number each button sends.
    for (int i = 0; i < 3; ++i) {
        auto* const pButton = AddView<KitButton>(*this, KitButton::kRadio, kTitles[i],
                                                 KitRect{ 10.0, 55.0 - 25.0 * i, frame.width - 20.0, 20.0 });
        pButton->tag = i;
        pButton->action = On(this, &PolyphonyModeRadioButtonView::radioButtonChange);
        *apButtons[i] = pButton;
    }
}

void PolyphonyModeRadioButtonView::reloadData()
{
    if (!instrument)
        return;
    // All three states are set from the one mode, so no earlier choice stays lit.
    const int iMode = instrument->state.polyphonyMode;
    polyphonicButton->SetState(iMode == InstrumentState::kPolyphonic);
    monophonicButton->SetState(iMode == InstrumentState::kMonophonic);
    monophonicPerRangeButton->SetState(iMode == InstrumentState::kMonophonicPerRange);
}

void PolyphonyModeRadioButtonView::radioButtonChange(KitControl* pButton)
{
    Tell(CShell::PolyphonyMode, nullptr, int(pButton->tag));
}
}
