/*
 * Serves as data source, cell factory and text field delegate for the table of an instrument's
 * variables. Edits of all columns end in small handlers that differ only in the setting they name
 * and in how they read the control. They share two helpers that look up the row and tell the
 * instrument.
 */
#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

class VariablesTableDelegate final : public KitObject,
                                     public KitTableDelegate,
                                     public KitTextFieldDelegate,
                                     public CInstrumentEditorPart
{
public:
    // 0 without an instrument, which keeps the table from asking for cells that would need one.
    long numberOfRowsInTableView(KitTableView*) override { return instrument ? long(instrument->variables.size()) : 0; }
    bool tableView_shouldEditTableColumn_row(KitTableView*, KitTableColumn const* pColumn, long) override
    {
        // Only these two columns hold typed text; menus and checkboxes report through their own
        // actions.
        return pColumn->identifier == "init" || pColumn->identifier == "name";
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const* pColumn, long lRow) override;
    double tableView_heightOfRow(KitTableView*, long) override { return 22.0; }
    void textDidEndEditing(KitTextField* pField) override { numberInitValueChanged(pField); }

    void ShowCurrentValues(KitTableView* pTable); // only in cells that exist

private:
    void variableNameChanged(KitControl* p);
    void typeButtonChanged(KitControl* p);
    void triggeredByButtonChanged(KitControl* p) { TellText(CShell::VariableTriggeredBy, p); }
    void holdButtonChanged(KitControl* p) { TellText(CShell::VariableUpdateMode, p); }
    // Any text but "True" counts as false and stores 0.0.
    void booleanInitValueChanged(KitControl* p) { TellInitValue(p, p->StringValue() == "True" ? 1.0 : 0.0); }
    void numberInitValueChanged(KitControl* p) { TellInitValue(p, p->DoubleValue()); }
    void userFacingControlChanged(KitControl* p);
    void TellText(CShell::GenericInstrumentSetting eSetting, KitControl* p);
    void TellInitValue(KitControl* p, double dValue);
};
}
