/*
 * Fills the table of an instrument's components and turns edits in its cells into settings for the
 * shell. The table delegate builds plain controls for four columns and, for the trigger column, a
 * cell with a view controller of its own, whose layout is registered here by name. Edits leave
 * through Tell together with the component's number. The instrument stays the only source of what
 * is shown, so a handler that changes a type, a trigger or a direction reads it again through
 * reloadData.
 */
#include "midi/scriptedinstrument/editor/ComponentsEditor.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"

inline namespace vxdsp {

using CShell = CMidiGenericScriptedInstrumentShell;
using TComponent = Instrument::GSIComponentData;
using CTrigger = ComponentTriggeredByViewController;

static constexpr char kTriggerLayout[] = "GenericScriptedInstrumentComponentTriggeredBy";

static void LayOut(KitViewController& viewController, KitView& view)
{
    // The cast relies on this layout being loaded for a CTrigger, as the trigger column below
    // does.
    auto& c = static_cast<CTrigger&>(viewController);
    view.SetFrame({ 0.0, 0.0, 430.0, 24.0 });
    // No action is set here: the submenu items that reloadData adds carry it.
    c.triggeredByPopUpButton = AddView<KitPopUpButton>(view, KitRect{ 0.0, 0.0, 180.0, 24.0 });
    c.ccOrPBSelectorPopUpButton = AddView<KitPopUpButton>(view, KitRect{ 185.0, 0.0, 85.0, 24.0 });
    c.ccOrPBSelectorPopUpButton->action = On(&c, &CTrigger::controlTypeChanged);
    c.increasingRadioButton =
        AddView<KitButton>(view, KitButton::kRadio, "Increasing", KitRect{ 275.0, 0.0, 75.0, 24.0 });
    c.increasingRadioButton->action = On(&c, &CTrigger::increaseTrackMovementButtonClicked);
    c.decreasingRadioButton =
        AddView<KitButton>(view, KitButton::kRadio, "Decreasing", KitRect{ 352.0, 0.0, 75.0, 24.0 });
    c.decreasingRadioButton->action = On(&c, &CTrigger::decreaseTrackMovementButtonClicked);
}
// The flag exists only for its initialiser, which registers LayOut under the name that MakeCell
// hands to a new controller.
[[maybe_unused]] static const bool s_bLaidOut = KitRegisterLayout(kTriggerLayout, LayOut);

KolxRef<KitView> ComponentTableDelegate::tableView_viewForTableColumn_row(KitTableView* pTable,
                                                                          KitTableColumn const* pColumn, long lRow)
{
    TComponent const& component = instrument->components[lRow];
    // Controls keep this number and send it with their edits. The row is no more than an index
    // into components.
    const int iNumber = component.componentNumber;
    const bool bGenerated = instrument->IsGenerated(iNumber);
    const auto paint = [](KitTextField& field) {
        field.fontSize = 10.0;
        field.backgroundColor = InstrumentColors::kCell;
        field.textColor = InstrumentColors::kAmber;
        field.bezeled = field.bordered = false;
    };
    if (pColumn->title == "Layer") {
        const auto pField = KitNew<ComponentNameTextField>(pColumn->width);
        paint(*pField);
        // Without Join the field has neither instrument nor shell, and textDidEndEditing would
        // return at once.
        pField->Join(*this);
        pField->associatedComponentNum = iNumber;
        pField->SetStringValue(component.name);
        return pField;
    }
    if (pColumn->title == "Enable by ArtID") {
        const auto pField = KitNew<KitTextField>();
        paint(*pField);
        pField->editable = false;
        pField->enabled = !bGenerated;
        pField->SetStringValue(bGenerated ? "generated" : std::to_string(iNumber));
        return pField;
    }
    // Both checkbox columns share this branch, and bMute picks the rule to show and the action. A
    // column with any title not tested here gets the trigger cell below.
    if (const bool bMute = pColumn->title == "Mute"; bMute || pColumn->title == "Default Enabled") {
        const auto pCheckbox = KitNew<KitButton>(KitButton::kCheckbox);
        RulesForAComponent const* const pRules = instrument->FindRules(iNumber);
        pCheckbox->tag = iNumber;
        pCheckbox->enabled = !bGenerated;
        // A component that is generated or has no rules leaves the checkbox in its initial state.
        if (pRules && !bGenerated)
            pCheckbox->SetState(bMute ? pRules->muted : pRules->defaultEnabled);
        pCheckbox->action = On(this, bMute ? &ComponentTableDelegate::enabledComponentChanged
                                           : &ComponentTableDelegate::defaultEnableComponentChanged);
        return pCheckbox;
    }
    // The cell may have served another row before, so its parts, number and content are set each
    // time. reloadData looks the component up by number and therefore comes last.
    const auto pCell = MakeCell<CTrigger>(pTable, "ComponentTriggeredByCellView", kTriggerLayout);
    pCell->controller->Join(*this);
    pCell->controller->component = iNumber;
    pCell->controller->reloadData();
    return pCell;
}

void ComponentTableDelegate::enabledComponentChanged(KitControl* p)
{
    // The first member of the switch tells the columns apart: 0 is Mute, 1 is Default Enabled. The
    // shell receives the address of the value, so its type has to stay the one that the setting
    // expects.
    Tell(CShell::ComponentEnable, CShell::TComponentSwitch{ 0, int(p->tag) }, p->FloatValue());
}
void ComponentTableDelegate::defaultEnableComponentChanged(KitControl* p)
{
    Tell(CShell::ComponentEnable, CShell::TComponentSwitch{ 1, int(p->tag) }, p->FloatValue());
}

void ComponentNameTextField::textDidEndEditing()
{
    if (!instrument)
        return;
    // The result, not the typed text, is both sent and shown, so field and request agree.
    const std::string sName = instrument->UniqueComponentName(StringValue(), associatedComponentNum);
    Tell(CShell::RenameComponent, associatedComponentNum, sName);
    SetStringValue(sName);
    ReloadModifiers();
}

// Triggers

void CTrigger::reloadData()
{
    // If there is no instrument or the number isn't found, the controls stay as they are.
    TComponent const* const p = instrument ? instrument->FindComponent(component) : nullptr;
    if (!p)
        return;
    triggeredByPopUpButton->RemoveAllItems();
    // The first item sums up the current choice and has no action. The items after it are the
    // possible types, with their triggers as submenus.
    triggeredByPopUpButton->AddItem(std::string(p->componentTypeNames[p->componentType]) + " triggered by " +
                                    p->triggeredByNames[p->componentTriggeredBy]);
    // A type's position in componentTypeNames is used as its enum value, so the two orders must
    // match.
    for (std::string const& sType : p->getComponentTypesThisCanBe())
        AddItem(triggeredByPopUpButton.Get(), sType,
                p->componentOfTypeCanBeTriggeredByThese(
                    TComponent::GSIComponentTypes(IndexOfName(p->componentTypeNames, sType))),
                this, &CTrigger::submenuItemClicked);
    // Positions equal controller numbers: "Pitch Bend" takes 0, so "cc 64" is item 64. There is no
    // item for cc 0.
    ccOrPBSelectorPopUpButton->RemoveAllItems();
    ccOrPBSelectorPopUpButton->AddItem("Pitch Bend");
    for (int i = 1; i < 128; ++i)
        ccOrPBSelectorPopUpButton->AddItem("cc " + std::to_string(i));
    // Pitch bend wins if both flags are set, and item 0 is also chosen if neither is.
    ccOrPBSelectorPopUpButton->SelectItemAtIndex(!p->triggeredByPitchBend && p->triggeredByCC ? p->ccNumber : 0);
    const bool bMovement = p->componentTriggeredBy == TComponent::kByMovementStart ||
                           p->componentTriggeredBy == TComponent::kByMovementStop;
    ccOrPBSelectorPopUpButton->hidden = increasingRadioButton->hidden = decreasingRadioButton->hidden = !bMovement;
    increasingRadioButton->SetState(p->tracksIncreasingMovement);
    decreasingRadioButton->SetState(!p->tracksIncreasingMovement);
}

void CTrigger::submenuItemClicked(KitMenuItem* pItem)
{
    // The clicked item is the trigger and the item above its submenu is the type. The type goes
    // first because the trigger was picked from the list for that type.
    const std::string sType = pItem->ParentItem()->title, sTrigger = pItem->title;
    Tell(CShell::ComponentType, component, sType);
    Tell(CShell::ComponentTriggeredBy, component, sTrigger);
    reloadData();
    ReloadModifiers();
}
void CTrigger::controlTypeChanged(KitControl*)
{
    // The index needs no conversion: 0 means pitch bend, 1 to 127 the controller.
    Tell(CShell::ComponentControlType, component, int(ccOrPBSelectorPopUpButton->IndexOfSelectedItem()));
}
void CTrigger::increaseTrackMovementButtonClicked(KitControl*)
{
    Tell(CShell::ComponentTrackMovement, component, increasingRadioButton->State() != 0);
    reloadData();
}
void CTrigger::decreaseTrackMovementButtonClicked(KitControl*)
{
    // Both radio buttons set one flag, where true means increasing. A click turns this button on,
    // so State() == 0 is false and decreasing is sent; reloadData then switches the other button
    // off.
    Tell(CShell::ComponentTrackMovement, component, decreasingRadioButton->State() == 0);
    reloadData();
}
}
