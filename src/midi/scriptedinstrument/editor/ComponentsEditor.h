/*
 * Declares the table of an instrument's components and the two kinds of cell that need more than a
 * plain control: the name field and the trigger chooser. Both get instrument and shell from the
 * table delegate through Join, and the number of their component, before they are used.
 */
#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

class ComponentTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    long numberOfRowsInTableView(KitTableView*) override
    {
        return instrument ? long(instrument->components.size()) : 0;
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const* pColumn,
                                                      long lRow) override;
    // Matches the height of the name field and of the trigger layout.
    double tableView_heightOfRow(KitTableView*, long) override { return 24.0; }

private:
    void enabledComponentChanged(KitControl* pCheckbox);
    void defaultEnableComponentChanged(KitControl* pCheckbox);
};

class ComponentNameTextField final : public KitTextField, public CInstrumentEditorPart
{
public:
    explicit ComponentNameTextField(double dWidth) : KitTextField(KitRect{ 0.0, 0.0, dWidth, 24.0 }) {}
    void textDidEndEditing() override;

    // Set by the table delegate after construction; a rename is sent for this number.
    int associatedComponentNum = 0;
};

// What a component is, and what triggers it
class ComponentTriggeredByViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void reloadData();
    void submenuItemClicked(KitMenuItem* pItem);
    void controlTypeChanged(KitControl*);
    void increaseTrackMovementButtonClicked(KitControl*);
    void decreaseTrackMovementButtonClicked(KitControl*);

    int component = 0; // its number
    // The view holds the controls. These pointers are filled when the layout runs, so reloadData
    // needs a loaded view.
    KitWeak<KitPopUpButton> triggeredByPopUpButton, ccOrPBSelectorPopUpButton;
    KitWeak<KitButton> increasingRadioButton, decreasingRadioButton;
};
}
