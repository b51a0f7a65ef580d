/*
 * Builds the cells of a table of script variables and carries the user's changes to the
 * instrument. Cells are made from the instrument's variables, with a control that fits the column
 * and, for the initial value, the variable's type. A control's action finds its row from the
 * control itself and passes the new value on through Tell; a control without a row changes
 * nothing. Current values are shown by one helper, both in new cells and when existing cells are
 * refreshed.
 */
#include "midi/scriptedinstrument/editor/VariablesEditor.h"
#include "params/NumberText.h"

inline namespace vxdsp {

using CDelegate = VariablesTableDelegate;

// Booleans are stored as numbers: whatever is above 0 reads as True, while 0 and negative values
// read as False.
static void ShowCurrentValue(KitControl& field, GSIVariable const& variable)
{
    if (variable.type == GSIVariable::kBoolean)
        field.SetStringValue(variable.currentValue > 0.0 ? "True" : "False");
    else
        field.SetDoubleValue(variable.currentValue);
}

KolxRef<KitView> CDelegate::tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const* pColumn, long lRow)
{
    // The row isn't checked, and neither is the instrument. Both hold as long as lRow is below
    // what numberOfRowsInTableView returned, which is 0 without an instrument.
    GSIVariable const& variable = instrument->variables[lRow];
    using TAction = void (CDelegate::*)(KitControl*);
    // Items are added in the order of names, so iSelected must be an index into that same list.
    const auto menu = [this](auto const& names, int iSelected, TAction pAction) -> KolxRef<KitView> {
        const auto pButton = KitNew<KitPopUpButton>(KitRect{ 0.0, 0.0, 200.0, 100.0 });
        for (char const* pName : names)
            pButton->AddItem(pName);
        pButton->SelectItemAtIndex(iSelected);
        pButton->action = On(this, pAction);
        return pButton;
    };
    // A null action makes the field read-only, as the current value needs it.
    const auto field = [this](TAction pAction) {
        const auto pField = KitNew<KitTextField>();
        pField->fontSize = 12.0;
        pField->editable = pAction != nullptr;
        if (pAction)
            pField->action = On(this, pAction);
        return pField;
    };
    std::string const& sColumn = pColumn->identifier;
    if (sColumn == "name") {
        const auto pField = field(&CDelegate::variableNameChanged);
        pField->SetStringValue(variable.name);
        return pField;
    }
    if (sColumn == "type")
        return menu(variable.typeNames, variable.type, &CDelegate::typeButtonChanged);
    if (sColumn == "triggeredby")
        return menu(variable.triggeredByNames, variable.triggeredBy, &CDelegate::triggeredByButtonChanged);
    if (sColumn == "updatemode")
        return menu(variable.updateModeNames, variable.updateMode, &CDelegate::holdButtonChanged);
    if (sColumn == "init" && variable.type == GSIVariable::kBoolean) {
        // The order matters, since index 0 is chosen for values above 0. So does the spelling:
        // booleanInitValueChanged compares the chosen text with "True".
        static constexpr char const* kTruth[] = { "True", "False" };
        return menu(kTruth, variable.initValue > 0.0 ? 0 : 1, &CDelegate::booleanInitValueChanged);
    }
    if (sColumn == "init") {
        const auto pField = field(&CDelegate::numberInitValueChanged);
        pField->squareBezel = true;
        // As the field's delegate, this object also stores the number when editing ends, by way of
        // textDidEndEditing.
        pField->delegate = this;
        // Even the largest double fits: 309 digits, a sign, a point and six decimals make 317
        // characters, plus the final zero.
        char ac[400];
        PrintNumber(ac, sizeof ac, "%f", variable.initValue.Get());
        pField->SetStringValue(ac);
        return pField;
    }
    if (sColumn == "currentvalue") {
        const auto pField = field(nullptr);
        ShowCurrentValue(*pField, variable);
        return pField;
    }
    // Any column not named above gets the checkbox, so a new column needs its own branch before
    // this line.
    const auto pCheckbox = KitNew<KitButton>(KitButton::kCheckbox);
    pCheckbox->tag = lRow;
    pCheckbox->SetState(variable.userFacing);
    pCheckbox->action = On(this, &CDelegate::userFacingControlChanged);
    return pCheckbox;
}

void CDelegate::ShowCurrentValues(KitTableView* pTable)
{
    // The column's name is tested in the inner loop's condition, so other columns end at once
    // without asking for a view. The cast skips cells that are missing or hold no text field.
    auto const& vColumns = pTable->Columns();
    for (long lColumn = 0; lColumn < long(vColumns.size()); ++lColumn)
        for (long lRow = 0; vColumns[lColumn].identifier == "currentvalue" && lRow < numberOfRowsInTableView(pTable);
             ++lRow)
            if (auto* const pField = dynamic_cast<KitTextField*>(pTable->viewAtColumn_row(lColumn, lRow, false)))
                ShowCurrentValue(*pField, instrument->variables[lRow]);
}

void CDelegate::variableNameChanged(KitControl* p)
{
    const int iRow = RowOf(p);
    // The name goes by pointer, and the field then shows what the string holds after the call,
    // which may differ from what was typed.
    std::string sName = p->StringValue();
    if (iRow < 0 || !Tell(CShell::VariableName, &sName, iRow))
        return;
    p->SetStringValue(sName);
    ReloadModifiers();
}
void CDelegate::typeButtonChanged(KitControl* p)
{
    // The type must be stored before the reload, because new cells are built from the variable.
    // The initial value's cell can change too, between a True/False menu and a number field.
    TellText(CShell::VariableType, p);
    if (KitTableView* const pTable = Enclosing<KitTableView>(p)) // its values are shown differently
        pTable->reloadData();
}
void CDelegate::userFacingControlChanged(KitControl* p)
{
    if (const int iRow = RowOf(p); iRow >= 0)
        Tell(CShell::VariableUserFacing, p->IntValue() != 0, iRow);
}
void CDelegate::TellText(CShell::GenericInstrumentSetting eSetting, KitControl* p)
{
    // A menu's choice travels as its text, not as its index.
    if (const int iRow = RowOf(p); iRow >= 0)
        Tell(eSetting, p->StringValue(), iRow);
}
void CDelegate::TellInitValue(KitControl* p, double dValue)
{
    if (const int iRow = RowOf(p); iRow >= 0)
        Tell(CShell::VariableInitValue, dValue, iRow);
}
}
