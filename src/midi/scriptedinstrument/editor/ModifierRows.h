/*
 * Shows the modifiers of a scripted instrument in two forms, a one-line summary and a row in which
 * everything can be edited, with a table delegate that counts one row per modifier. Both forms
 * point at a GenericMapper through a plain pointer. In the editing row the controls lead to
 * private handlers, and the two written out here pass their new state on through TellRow. An
 * observation editor nested in the row looks for it as its enclosing view and calls its reloadData
 * after a change, so that method has to stay public.
 */
#pragma once
#include "midi/scriptedinstrument/editor/ConditionEditor.h"
#include "midi/scriptedinstrument/editor/ModifierFunctions.h"

inline namespace vxdsp {

class ModifiersTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    // Without an instrument the table has no rows, so the pointer is not followed before there is
    // one.
    long numberOfRowsInTableView(KitTableView*) override { return instrument ? long(instrument->modifiers.size()) : 0; }
    double tableView_heightOfRow(KitTableView*, long lRow) override;
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const*, long lRow) override;
};

// A modifier in one line
class ModifierSummaryViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void reloadData();
    void expandWasPushed(KitControl*);

    // Null until set. The mapper must stay in place for as long as this pointer is in use.
    GenericMapper* genericMapper = nullptr;
    KitWeak<KitButton> expandButton;
    KitWeak<KitTextField> outputText, inputText, conditionalText, conditionalIFLabel, domainText, rangeText,
        functionSummaryText;
    KitWeak<ModifierFunctionSummaryView> functionSummaryView;
    KitWeak<KitImageView> inputArrow, outputArrow;
};

// A modifier with everything that can be changed
class InstrumentModifierRowView final : public KitTableCellView, public CInstrumentEditorPart
{
public:
    InstrumentModifierRowView();
    ~InstrumentModifierRowView() override;
    void Show(GenericMapper& mapper, CInstrumentEditorPart const& from);
    // ObservationViewController::ReloadHost also calls this, when the changed observation sits in
    // this row but not in an outline view.
    void reloadData();

    GenericMapper* genericMapper = nullptr;
    KitWeak<KitButton> collapseButton, ifButton, isEnabledButton, importVariablesButton, isOffsetCheckbox,
        addComponentToModifyButton, removeComponentToModifyButton;
    KitWeak<KitOutlineView> booleanSentenceOutlineView;
    KitWeak<KitTableView> inputObservationTableView, functionsTableView, componentToModifyTableView;
    KitWeak<KitPopUpButton> modificationPopUpButton;
    KitWeak<KitTextField> componentToModifyFORLabel, modifyModeMODIFYLabel;

private:
    using CSetting = CShell::GenericInstrumentSetting;
    template <class T> void TellRow(CSetting eSetting, T first); // of this modifier
    // Adds an entry to a list, or takes the selected one away
    template <class V> void AddEntry(CSetting eSetting, V const& vList);
    template <class V> void RemoveEntry(CSetting eSetting, V const& vList, KitTableView* pTable);

    void collapseButtonPressed(KitControl*);
    // The comparison makes T a bool, so a state of 1 is sent as true and 0 as false.
    void isEnabledChanged(KitControl* p) { TellRow(CShell::ModifierEnabled, p->IntValue() != 0); }
    void ifButtonChanged(KitControl* p);
    void andTopLevel(KitControl*);
    void orTopLevel(KitControl*);
    void changedModificationDestination(KitControl* p);
    void submenuItemClicked(KitMenuItem* pItem);
    void isOffsetClicked(KitControl* p) { TellRow(CShell::ModifierIsOffset, p->IntValue() != 0); }
    void addInputObservationClicked(KitControl*);
    void removeInputObservationClicked(KitControl*);
    void addFunctionClicked(KitControl*);
    void removeFunctionClicked(KitControl*);
    void addComponentToModify(KitControl*);
    void removeComponentToModify(KitControl*);
    void importVariablesClicked(KitControl*);

    // The row holds its delegates by KolxRef but refers to its controls by KitWeak, so it does not
    // keep a removed control alive.
    KolxRef<BooleanSentenceOutlineDelegate> booleanSentenceOutlineDelegate;
    KolxRef<InputObservationTableDelegate> inputObservationTableViewDelegate;
    KolxRef<ModifierFunctionsTableDelegate> functionsTableViewDelegate;
    KolxRef<ComponentsToModifyTableDelegate> componentsToModifyTableViewDelegate;
};
}
