/*
 * Connects views for an instrument's pitch ranges and its polyphony mode with the instrument's
 * state. The multislider knows no instrument: it asks a data source for the number of ranges and
 * for their values, and a delegate hears which edge was given which value. One object plays both
 * roles and counts the ranges in the instrument's state. The table delegate takes its rows from
 * the same list, so both show equally many ranges.
 */
#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

class MultisliderViewDataSource
{
public:
    virtual ~MultisliderViewDataSource() = default;
    virtual int amountOfRanges() = 0;
    virtual std::pair<int, int> rangeForIndex(int iRange) = 0; // low, high
};
class MultisliderViewDelegate
{
public:
    virtual ~MultisliderViewDelegate() = default;
    // bLow tells which edge of the range gets iValue: true for the low one, false for the high
    // one.
    virtual void changedRangeOfIndex_forLow_withValue(int iRange, bool bLow, int iValue) = 0;
};

// Ranges of whole numbers as bars over one axis. A click selects a range, and its edges can be dragged.
class MultisliderView final : public KitView
{
public:
    using KitView::KitView;
    int valueToHorizontalLocation_isLow(int iValue, bool bLow) const;
    int horizontalLocationToValue(int x) const;
    void removeSelectedRange(); // from the view: the instrument no longer has it
    void removeAllRanges();
    void drawRect(KitCanvas& canvas, KitRect const&) override;
    void mouseDown(KitEvent const& event) override;
    void mouseDragged(KitEvent const& event) override;
    void mouseUp(KitEvent const& event) override;

    int selectedIndex = -1; // -1: none
    int maximum = 127, minimum = 1;
    // Not owned
    MultisliderViewDataSource* dataSource = nullptr;
    MultisliderViewDelegate* delegate = nullptr;

private:
    // Width of one value on the axis. A view 252 wide with values 1 to 127 has 126 steps of 2.0
    // each. An empty or reversed span gives 0 in place of a division by zero, so whoever divides
    // by the result must test it first.
    float Step() const { return maximum > minimum ? float(Frame().width) / float(maximum - minimum) : 0.0f; }
    // 3 ranges need 1 + 2 * 3 = 7 labels.
    void MakeLabels(int iRanges); // one over the selection, and two for each range
    // Neither the index nor the cast is checked: i must be below the number of subviews, and the
    // subview there must be a text field.
    KitTextField* Label(int i) { return static_cast<KitTextField*>(Subviews()[i].Get()); }

    int idxOfDraggedRange = -1;
    bool draggedRangeIsLow = true;
    std::vector<std::pair<int, int>> uiLowHighs; // where the ranges were drawn
};

class PitchRangesMultisliderDelegate final : public KitObject,
                                             public MultisliderViewDataSource,
                                             public MultisliderViewDelegate,
                                             public CInstrumentEditorPart
{
public:
    // Without an instrument there are no ranges, and so no valid index for rangeForIndex.
    int amountOfRanges() override { return instrument ? int(instrument->state.ranges.size()) : 0; }
    std::pair<int, int> rangeForIndex(int iRange) override;
    void changedRangeOfIndex_forLow_withValue(int iRange, bool bLow, int iValue) override;
};

// The ranges' labels and transpositions
class PitchRangeOffsetsTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    long numberOfRowsInTableView(KitTableView*) override
    {
        return instrument ? long(instrument->state.ranges.size()) : 0;
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const* pColumn, long lRow) override;

private:
    void rangeLabelChanged(KitControl* pField);
    void returnKeyPressed(KitControl* pField);
};

class PolyphonyModeRadioButtonView final : public KitView, public CInstrumentEditorPart
{
public:
    explicit PolyphonyModeRadioButtonView(KitRect const& frame);
    void reloadData();
    void drawRect(KitCanvas& canvas, KitRect const&) override { canvas.FillRect(Bounds(), InstrumentColors::kWhite); }

    KitWeak<KitButton> polyphonicButton, monophonicButton, monophonicPerRangeButton;

private:
    void radioButtonChange(KitControl* pButton);
};
}
