/*
 * Builds and runs the editor for one observation: a strip of buttons and menus with a smaller
 * editor for the constant value inside it. Show joins the instrument, stores the address of the
 * observation and fills the controls from it. User actions go the other way: a handler sends the
 * new value with Tell, and ReloadHost then refreshes the condition outline or the modifier row
 * around the view. The value editor reaches the same host through parentObsVC. A table delegate
 * puts this editor into the rows for a modifier's inputs.
 */
#include "midi/scriptedinstrument/editor/ObservationEditor.h"
#include "midi/scriptedinstrument/editor/ModifierRows.h"

inline namespace vxdsp {

using CShell = CMidiGenericScriptedInstrumentShell;
using CUnitVC = UnitValueViewController;
using CObservationVC = ObservationViewController;
using Observation = GenericMapper::Observation;
using Unit = GenericMapper::Unit;

static constexpr char kUnitLayout[] = "GenericScriptedInstrumentUnitValue";

// The menu and the number field fill the same 80 by 22 area. CUnitVC::reloadData hides one of
// them, so they are not seen together.
static void LayOutUnit(KitViewController& viewController, KitView& view)
{
    // The cast is unchecked, so kUnitLayout must be used with a CUnitVC only.
    auto& c = static_cast<CUnitVC&>(viewController);
    view.SetFrame({ 0.0, 0.0, 80.0, 22.0 });
    c.displayOptionsPopUpButton = AddView<KitPopUpButton>(view, view.Bounds());
    c.displayOptionsPopUpButton->action = On(&c, &CUnitVC::displayOptionChanged);
    c.displayNumberTextField = AddView<KitTextField>(view, view.Bounds());
    c.displayNumberTextField->action = On(&c, &CUnitVC::numberTextChanged);
    c.displayNumberTextField->backgroundColor = c.displayOptionsPopUpButton->bezelColor = InstrumentColors::kEditor;
    c.displayNumberTextField->textColor = InstrumentColors::kWhite;
    c.displayOptionsPopUpButton->contentTintColor = InstrumentColors::kWhite;
}

// Places the controls from left to right in the order of the calls below. Their widths add up to
// the 420 of the frame: 30 + 110 + 80 + 30 + 60 + 30 + 40 + 20 + 20. A new or wider control needs
// a wider frame too.
static void LayOutObservation(KitViewController& viewController, KitView& view)
{
    auto& c = static_cast<CObservationVC&>(viewController);
    view.SetFrame({ 0.0, 0.0, 420.0, 24.0 });
    double x = 0.0;
    // std::exchange hands back the old x and moves it on by the width. The first three calls, with
    // 30, 110 and 80, start at 0, 30 and 140.
    const auto next = [&x](double dWidth) { return KitRect{ std::exchange(x, x + dWidth), 0.0, dWidth, 24.0 }; };
    const auto menu = [&](double dWidth, void (CObservationVC::*pAction)(KitControl*)) {
        auto* const p = AddView<KitPopUpButton>(view, next(dWidth));
        p->action = On(&c, pAction);
        return p;
    };
    const auto button = [&](KitButton::EKind eKind, char const* pTitle, double dWidth,
                            void (CObservationVC::*pAction)(KitControl*)) {
        auto* const p = AddView<KitButton>(view, eKind, pTitle, next(dWidth));
        p->action = On(&c, pAction);
        p->bezelColor = InstrumentColors::kEditor;
        p->contentTintColor = InstrumentColors::kWhite;
        return p;
    };
    c.notCheckBox = button(KitButton::kCheckbox, "not", 30.0, &CObservationVC::notChanged);
    c.observationTypePopUpButton = menu(110.0, &CObservationVC::observationTypeChanged);
    // An empty holder. CObservationVC::reloadData puts the value editor into it, whose layout is
    // also 80 wide.
    c.constantValueView = AddView<KitView>(view, next(80.0));
    c.variableButton = button(KitButton::kPush, "Variable", 30.0, &CObservationVC::variableButtonPushed);
    c.componentToObservePopUpButton = menu(60.0, &CObservationVC::componentToObserveChanged);
    c.componentToObservePopUpButton->bezelColor = InstrumentColors::kEditor;
    c.componentToObservePopUpButton->contentTintColor = InstrumentColors::kWhite;
    c.absoluteValueCheckBox = button(KitButton::kCheckbox, "abs", 30.0, &CObservationVC::absoluteValueChanged);
    c.beatUnitMenu = menu(40.0, &CObservationVC::beatUnitChanged);
    // The position in this list is the stored beat unit: "1/8" is index 2, both when it is
    // selected in reloadData and when beatUnitChanged sends it. Reordering the titles would change
    // the meaning of stored values.
    for (char const* pTitle : { "1/2", "1/4", "1/8", "1/16", "1/32" })
        c.beatUnitMenu->AddItem(pTitle);
    c.pitchRangeRadioButton = button(KitButton::kRadio, "range", 20.0, &CObservationVC::rangeRadioButtonsClicked);
    c.globalRangeRadioButton = button(KitButton::kRadio, "all", 20.0, &CObservationVC::rangeRadioButtonsClicked);
    // rangeRadioButtonsClicked serves both radio buttons and tells them apart by this identifier.
    c.globalRangeRadioButton->identifier = "global";
}
// The initialiser is run for its effect, and nothing reads the flag. The && chain stops at the
// first registration that returns false. Three names share one observation layout.
[[maybe_unused]] static const bool s_bLaidOut =
    KitRegisterLayout(kUnitLayout, LayOutUnit) &&
    KitRegisterLayout("GenericScriptedInstrumentObservation", LayOutObservation) &&
    KitRegisterLayout("GenericScriptedInstrumentObservation2", LayOutObservation) &&
    KitRegisterLayout("GenericScriptedInstrumentObservation3", LayOutObservation);

// Units

void CUnitVC::reloadData()
{
    // Nothing can be shown before the owner has set unitValue.
    if (!unitValue)
        return;
    // The result is dropped. The call comes first because the two controls used below are assigned
    // by the layout function.
    View();
    // These three kinds use the text field, and a unit of another kind gets the menu.
    const bool bField =
        unitValue->kind == Unit::kWhole || unitValue->kind == Unit::kDecimal || unitValue->kind == Unit::kText;
    displayNumberTextField->hidden = !bField;
    displayOptionsPopUpButton->hidden = bField;
    // Text is shown but cannot be typed over; whole and decimal numbers can.
    displayNumberTextField->editable = unitValue->kind != Unit::kText;
    if (bField) {
        displayNumberTextField->SetStringValue(unitValue->getStringRepresentation());
        return;
    }
    displayOptionsPopUpButton->RemoveAllItems();
    for (std::string const& sOption : unitValue->getDisplayStringOptions())
        displayOptionsPopUpButton->AddItem(sOption);
    // The selection goes by title, so the option for the value has to be spelled as in the list
    // just added.
    displayOptionsPopUpButton->SelectItemWithTitle(unitValue->getDisplayOptionForValue(unitValue->value));
}

void CUnitVC::displayOptionChanged(KitControl*)
{
    // The menu is not refilled here; with a parent, its host is reloaded, which can show the
    // observation anew.
    Tell(CShell::UnitDisplayOption, displayOptionsPopUpButton->TitleOfSelectedItem(), unitValue);
    if (parentObsVC)
        parentObsVC->ReloadHost();
}
void CUnitVC::numberTextChanged(KitControl*)
{
    // Suppose 0.333 is shown as 0.33: leaving the field untouched would otherwise store 0.33 and
    // lose the rest.
    if (displayNumberTextField->StringValue() == unitValue->getStringRepresentation()) // the shown text may be rounded
        return;
    Tell(CShell::UnitValue, displayNumberTextField->FloatValue(), unitValue);
    // Replaces the typed text by the representation of the value now held, even when there is no
    // parent to reload.
    reloadData();
    if (parentObsVC)
        parentObsVC->ReloadHost();
}

// Observations

void CObservationVC::Show(Observation& o, CInstrumentEditorPart const& from)
{
    // Join comes before reloadData, which returns at once unless both the instrument and the
    // observation are set.
    Join(from);
    // Only the address is kept, so the observation must not move or go away before the next Show.
    observation = &o;
    reloadData();
}

void CObservationVC::reloadData()
{
    if (!observation || !instrument)
        return;
    View();
    Observation const& o = *observation;
    // Hides a control whose parameter does not apply to this type of observation. If the
    // observation is disabled, the rest is hidden as well, except the variable button, which stays
    // as long as its own parameter is enabled. The "not" box does not pass through here and keeps
    // its visibility.
    const auto show = [&o](KitView* pView, Observation::ObservationParam eParam) {
        constexpr int kAlways = Observation::kParamVariable;
        pView->hidden = !o.isParameterEnabled(eParam) || (!o.enabled && eParam != kAlways);
    };
    absoluteValueCheckBox->SetState(o.absoluteValue);
    notCheckBox->SetState(o.negate);
    // The two radio buttons are set from one flag, so exactly one of them is on.
    pitchRangeRadioButton->SetState(!o.rangeIsGlobal);
    globalRangeRadioButton->SetState(o.rangeIsGlobal);

    // The value editor is made once and added to its holder. Later reloads use it again, since
    // another one would lie on top of the first.
    if (!constantUnitValueVC) {
        constantUnitValueVC = KitNew<CUnitVC>(kUnitLayout);
        constantValueView->AddSubview(constantUnitValueVC->View());
    }
    constantUnitValueVC->Join(*this);
    // Set anew on each reload, because Show may have switched to another observation since the
    // last one.
    constantUnitValueVC->unitValue = &observation->constantValue;
    constantUnitValueVC->parentObsVC = this;
    constantUnitValueVC->reloadData();

    componentToObservePopUpButton->RemoveAllItems();
    for (auto const& component : instrument->components)
        componentToObservePopUpButton->AddItem(component.name);
    // If the observed component is not found, no item is selected here.
    if (auto const* const p = instrument->FindComponent(o.componentToObserve))
        componentToObservePopUpButton->SelectItemWithTitle(p->name);

    observationTypePopUpButton->RemoveAllItems();
    // The current type comes first, written with its subsetting. The types it can be changed to
    // follow, each with its subsettings, whose clicks go to submenuItemClicked.
    observationTypePopUpButton->AddItem(o.getStringWithSubsetting());
    for (int iType : o.getObservationTypesThisObservationCanBe())
        AddItem(observationTypePopUpButton.Get(), o.getStringForObservationType(iType), o.getSubsettings(iType), this,
                &CObservationVC::submenuItemClicked);
    beatUnitMenu->SelectItemAtIndex(o.beatUnit);

    show(observationTypePopUpButton, Observation::kParamType);
    show(absoluteValueCheckBox, Observation::kParamAbsolute);
    show(pitchRangeRadioButton, Observation::kParamRange);
    show(globalRangeRadioButton, Observation::kParamRange);
    show(constantValueView, Observation::kParamConstant);
    show(componentToObservePopUpButton, Observation::kParamComponent);
    show(beatUnitMenu, Observation::kParamBeatUnit);
    show(variableButton, Observation::kParamVariable);
}

void CObservationVC::ReloadHost()
{
    // The outline is tried first, so an observation in an outline that itself lies in a modifier
    // row reloads the outline alone. With neither around it, nothing happens.
    if (KitOutlineView* const pOutline = Enclosing<KitOutlineView>(View()))
        ReloadOutline(pOutline);
    else if (auto* const pRow = Enclosing<InstrumentModifierRowView>(View()))
        pRow->reloadData();
}

void CObservationVC::observationTypeChanged(KitControl*)
{
    Tell(CShell::ObservationType, observationTypePopUpButton->TitleOfSelectedItem(), observation);
    // A new type can enable other parameters, so the controls are filled and shown or hidden again
    // before the host is reloaded.
    reloadData();
    ReloadHost();
}
void CObservationVC::submenuItemClicked(KitMenuItem* pItem)
{
    // A submenu item gives two facts: its parent's title is the type, its own title the
    // subsetting. Both are taken before reloadData empties the menu that the item belongs to.
    const std::string sType = pItem->ParentItem()->title;
    const int iSubsetting = GenericMapper::SubsettingForName(pItem->title);
    Tell(CShell::ObservationType, sType, observation);
    // Sent after the type, so that the subsetting reaches an observation that already has its new
    // type.
    Tell(CShell::ObservationSubsetting, CShell::TSubsetting{ iSubsetting, 1.0 }, observation);
    reloadData();
    ReloadHost();
}
void CObservationVC::componentToObserveChanged(KitControl*)
{
    // The menu holds names, but the setting takes the component's number, so the title is looked
    // up first.
    Change(CShell::ObservationComponent,
           instrument->getComponentNumberForName(componentToObservePopUpButton->TitleOfSelectedItem(),
                                                 instrument->components));
}
void CObservationVC::absoluteValueChanged(KitControl*)
{
    Change(CShell::ObservationAbsolute, absoluteValueCheckBox->State() != 0);
}
void CObservationVC::notChanged(KitControl*) { Change(CShell::ObservationNot, notCheckBox->State() != 0); }
void CObservationVC::rangeRadioButtonsClicked(KitControl* pButton)
{
    // Sends true for the "all" button and false for the "range" button.
    Change(CShell::ObservationRange, pButton->identifier == "global");
}
void CObservationVC::beatUnitChanged(KitControl*)
{
    Change(CShell::ObservationBeatUnit, int(beatUnitMenu->IndexOfSelectedItem()));
}
// The setting carries no value of its own, so nullptr is passed and T becomes std::nullptr_t.
void CObservationVC::variableButtonPushed(KitControl*) { Change(CShell::ObservationPercentChanceVariable, nullptr); }

KolxRef<KitView> InputObservationTableDelegate::tableView_viewForTableColumn_row(KitTableView* pTable,
                                                                                 KitTableColumn const*, long lRow)
{
    const auto pCell =
        MakeCell<CObservationVC>(pTable, "InputObservationCellView", "GenericScriptedInstrumentObservation");
    // Row 0 is the mapper's single inputObservation, and later rows are shifted by one: row 2
    // shows inputObservations[1]. A null mapper gives a row count of 0, so the table has no row to
    // ask for.
    pCell->controller->Show(
        lRow == 0 ? genericMapper->inputObservation : genericMapper->inputObservations[size_t(lRow) - 1], *this);
    return pCell;
}
}
