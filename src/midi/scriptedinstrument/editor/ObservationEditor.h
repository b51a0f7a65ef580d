/*
 * Declares the editors for an observation and for the value inside it, and the table delegate that
 * lists a modifier's input observations. The observation editor holds its value editor, which
 * points back weakly so that its changes can reload the same host. Both work directly on model
 * objects through plain pointers, which have to be set before reloadData shows anything.
 */
#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

class ObservationViewController;

// A value with its unit: a number, a menu or the name of a variable
class UnitValueViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void reloadData();
    void displayOptionChanged(KitControl*);
    void numberTextChanged(KitControl*);

    // Points into the observation being shown, at its constantValue, when an
    // ObservationViewController sets it.
    GenericMapper::Unit* unitValue = nullptr;
    KitWeak<ObservationViewController> parentObsVC; // or none
    KitWeak<KitPopUpButton> displayOptionsPopUpButton;
    KitWeak<KitTextField> displayNumberTextField;
};

// An observation, wherever the editor shows one
class ObservationViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void Show(GenericMapper::Observation& o, CInstrumentEditorPart const& from);
    void reloadData();
    // Finds the host from the enclosing views, so it has an effect only once this view has been
    // placed in one.
    void ReloadHost(); // the condition or the modifier that the observation belongs to
    void observationTypeChanged(KitControl*);
    void submenuItemClicked(KitMenuItem* pItem);
    void componentToObserveChanged(KitControl*);
    void absoluteValueChanged(KitControl*);
    void notChanged(KitControl*);
    void rangeRadioButtonsClicked(KitControl* pButton);
    void beatUnitChanged(KitControl*);
    void variableButtonPushed(KitControl*);

    KitWeak<KitPopUpButton> observationTypePopUpButton, componentToObservePopUpButton, beatUnitMenu;
    KitWeak<KitButton> absoluteValueCheckBox, notCheckBox, pitchRangeRadioButton, globalRangeRadioButton,
        variableButton;
    KitWeak<KitView> constantValueView;
    // Empty until the first reloadData that has an observation and an instrument.
    KolxRef<UnitValueViewController> constantUnitValueVC;

private:
    // Sends one setting and leaves the refresh to the host; it does not call this controller's own
    // reloadData. The type handlers do without it because they refill their controls in between.
    template <class T> void Change(CShell::GenericInstrumentSetting eSetting, T value)
    {
        Tell(eSetting, value, observation);
        ReloadHost();
    }
    GenericMapper::Observation* observation = nullptr;
};

// The inputs of a modifier's functions
class InputObservationTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    long numberOfRowsInTableView(KitTableView*) override
    {
        // The one fixed observation plus the list: with two entries in inputObservations there are
        // 3 rows.
        return genericMapper ? 1 + long(genericMapper->inputObservations.size()) : 0;
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const*, long lRow) override;
    // Equal to the height of the observation layout.
    double tableView_heightOfRow(KitTableView*, long) override { return 24.0; }

    GenericMapper* genericMapper = nullptr;
};
}
