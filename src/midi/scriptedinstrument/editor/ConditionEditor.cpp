/*
 * Shows the condition of a modifier as an outline and the components it modifies as a table of
 * pop-up buttons, and sends what is chosen to the shell. The outline has one top item, the root
 * node, and its node items wrap raw pointers into the modifier's tree. The parts of a comparison
 * are empty items, told apart by their parent and position. Once a node's type or comparator is
 * changed, the whole outline is reloaded, because child counts and expression texts depend on it.
 */
#include "midi/scriptedinstrument/editor/ConditionEditor.h"
#include "midi/scriptedinstrument/editor/InstrumentEditor.h"
#include "midi/scriptedinstrument/editor/ModifierRows.h"
#include "midi/scriptedinstrument/editor/ObservationEditor.h"

inline namespace vxdsp {

using CShell = CMidiGenericScriptedInstrumentShell;
using CNodeVC = BooleanNodeViewController;
using CComparatorVC = BooleanComparatorViewController;
using TNode = GenericMapper::BooleanTreeNode;

static constexpr char kNodeLayout[] = "GenericScriptedInstrumentBooleanNode",
                      kComparatorLayout[] = "GenericScriptedInstrumentComparator",
                      kGenerate[] = "Generate Input Event...";

static void LayOutNode(KitViewController& viewController, KitView& view)
{
    auto& c = static_cast<CNodeVC&>(viewController);
    view.SetFrame({ 0.0, 0.0, 420.0, 24.0 });
    c.nodeTypePopUpButton = AddView<KitPopUpButton>(view, KitRect{ 0.0, 0.0, 100.0, 24.0 });
    // The order is that of the nodeType values: reloadData selects by nodeType and
    // popUpButtonChanged sends the index back.
    for (char const* pTitle : { "and", "or", "not", "comparison" })
        c.nodeTypePopUpButton->AddItem(pTitle);
    c.nodeTypePopUpButton->action = On(&c, &CNodeVC::popUpButtonChanged);
    c.booleanExpressionText = AddLabel(view, { 105.0, 0.0, 315.0, 24.0 });
    c.booleanExpressionText->backgroundColor = InstrumentColors::kEditor;
    c.booleanExpressionText->textColor = InstrumentColors::kWhite;
}
static void LayOutComparator(KitViewController& viewController, KitView& view)
{
    auto& c = static_cast<CComparatorVC&>(viewController);
    view.SetFrame({ 0.0, 0.0, 100.0, 24.0 });
    c.comparatorTypePopUpButton = AddView<KitPopUpButton>(view, view.Bounds());
    // The position is the stored comparator, counted from 0, so "=" is 2 and "is true" is 6. A new
    // title in between would change the meaning of existing conditions.
    for (char const* pTitle : { ">", ">=", "=", "not=", "<", "<=", "is true" })
        c.comparatorTypePopUpButton->AddItem(pTitle);
    c.comparatorTypePopUpButton->action = On(&c, &CComparatorVC::popUpButtonChanged);
}
// With &&, the second layout is registered only if the first registration returned true.
[[maybe_unused]] static const bool s_bLaidOut =
    KitRegisterLayout(kNodeLayout, LayOutNode) && KitRegisterLayout(kComparatorLayout, LayOutComparator);

void CNodeVC::reloadData()
{
    // treeNode is read without a check, so it has to be set before this call.
    nodeTypePopUpButton->SelectItemAtIndex(treeNode->nodeType);
    booleanExpressionText->SetStringValue(treeNode->getStringRepresentation());
}
void CNodeVC::popUpButtonChanged(KitControl*)
{
    if (treeNode)
        Tell(CShell::BooleanNodeType, int(nodeTypePopUpButton->IndexOfSelectedItem()), treeNode);
    // A new type can change the number of children, so reloading this one cell would not do. The
    // reload may drop the cell, but On holds a reference to the controller until the action
    // returns.
    if (KitOutlineView* const pOutline = Enclosing<KitOutlineView>(View()))
        ReloadOutline(pOutline);
}

void CComparatorVC::reloadData() { comparatorTypePopUpButton->SelectItemAtIndex(*expression); }
void CComparatorVC::popUpButtonChanged(KitControl*)
{
    // expression is a pointer already, so Tell passes on the address of the node's own comparator,
    // while the index goes as the address of a copy.
    if (expression)
        Tell(CShell::BooleanComparator, int(comparatorTypePopUpButton->IndexOfSelectedItem()), expression);
    if (KitOutlineView* const pOutline = Enclosing<KitOutlineView>(View()))
        ReloadOutline(pOutline);
}

// The outline

static TNode* NodeOf(KolxObject* pItem)
{
    // Gives null for a null item, for a part of a comparison and for an item whose branch is
    // missing. The methods below rely on this to tell nodes from the rest.
    auto* const p = dynamic_cast<BooleanTreeNode*>(pItem);
    return p ? p->treeNodePointer : nullptr;
}

KolxRef<KolxObject> BooleanSentenceOutlineDelegate::outlineView_child_ofItem(KitOutlineView*, long lIndex,
                                                                             KolxObject* pItem)
{
    class CPlainItem final : public KitObject
    {};
    // A null item stands for the invisible root, whose single child is the whole condition. The
    // pointer leads into genericMapper, so items are valid only as long as the mapper is.
    if (!pItem)
        return KitNew<BooleanTreeNode>(&genericMapper->booleanSentence);
    // NodeOf can't be null here as long as the outline asks only for children that were counted:
    // items without a node report 0.
    TNode const& node = *NodeOf(pItem);
    if (node.nodeType == TNode::kComparison)
        return KitNew<CPlainItem>();
    // "not" counts one child and so uses firstChild alone.
    return KitNew<BooleanTreeNode>((lIndex == 0 ? node.firstChild : node.secondChild).get());
}

bool BooleanSentenceOutlineDelegate::outlineView_isItemExpandable(KitOutlineView*, KolxObject* pItem)
{
    return !pItem || NodeOf(pItem);
}

long BooleanSentenceOutlineDelegate::outlineView_numberOfChildrenOfItem(KitOutlineView*, KolxObject* pItem)
{
    if (!pItem)
        return genericMapper ? 1 : 0;
    TNode const* const p = NodeOf(pItem);
    if (!p)
        return 0;
    // The three are left observation, comparator and right observation. With the right one
    // disabled the comparator goes too, and only index 0 remains.
    if (p->nodeType == TNode::kComparison)
        return p->rightObservation.enabled ? 3 : 1;
    return p->nodeType == TNode::kNot ? 1 : 2;
}

KolxRef<KitView> BooleanSentenceOutlineDelegate::outlineView_viewForTableColumn_item(KitOutlineView* pOutline,
                                                                                     KitTableColumn const*,
                                                                                     KolxObject* pItem)
{
    if (TNode* const pNode = NodeOf(pItem)) {
        const auto pCell = MakeCell<CNodeVC>(pOutline, "BooleanNodeCellView", kNodeLayout);
        pCell->controller->Join(*this);
        pCell->controller->treeNode = pNode;
        pCell->controller->reloadData();
        return pCell;
    }
    // A plain item holds no data, so parent and position decide what it shows. An "and" with an
    // empty second child also ends up here, since its item wraps a null pointer; its parent is no
    // comparison, so it gets no view.
    TNode* const pParent = NodeOf(pOutline->ParentOf(pItem));
    if (!pParent || pParent->nodeType != TNode::kComparison) // a branch that doesn't exist
        return nullptr;
    const long lIndex = pOutline->ChildIndexOf(pItem);
    if (lIndex == 1) {
        const auto pCell = MakeCell<CComparatorVC>(pOutline, "BooleanComparatorCellView", kComparatorLayout);
        pCell->controller->Join(*this);
        pCell->controller->expression = &pParent->comparator;
        pCell->controller->reloadData();
        return pCell;
    }
    // Only index 0 or 2 is left here: the left or the right observation.
    const auto pCell =
        MakeCell<ObservationViewController>(pOutline, "ObservationCellView", "GenericScriptedInstrumentObservation2");
    pCell->controller->Show(lIndex == 0 ? pParent->leftObservation : pParent->rightObservation, *this);
    return pCell;
}

// Components to modify

KolxRef<KitView> ComponentsToModifyTableDelegate::tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const*,
                                                                                   long lRow)
{
    GenericMapper const& mapper = *genericMapper;
    const auto pButton = KitNew<KitPopUpButton>(KitRect{ 0.0, 0.0, 200.0, 100.0 });
    for (std::string const& sName :
         lRow == 0 ? mapper.getComponentsThisModifierCanBe() : mapper.getComponentsMoreComponentsToModifyCanBe())
        pButton->AddItem(sName);
    // This item has to stay last, because componentToModifyChanged knows it by its position.
    if (!mapper.generates)
        pButton->AddItem(kGenerate);
    // Row 0 is the first component and the others follow one place later: row 2 shows
    // moreComponentsToModify[1].
    const int iComponent = lRow == 0 ? mapper.firstComponentToModify : mapper.moreComponentsToModify[size_t(lRow) - 1];
    const std::string sName = instrument->getComponentNameForNumber(iComponent, instrument->components);
    pButton->SelectItemWithTitle(sName); // none for a component that was not chosen yet
    pButton->action = On(this, &ComponentsToModifyTableDelegate::componentToModifyChanged);
    pButton->enabled = mapper.isParameterEnabled(GenericMapper::kParamComponents);
    pButton->hidden = !mapper.isParameterNotHidden(GenericMapper::kParamComponents);
    return pButton;
}

void ComponentsToModifyTableDelegate::componentToModifyChanged(KitControl* pControl)
{
    auto* const pButton = static_cast<KitPopUpButton*>(pControl);
    const int iRow = RowOf(pButton);
    const long lChosen = pButton->IndexOfSelectedItem();
    // The row is -1 if the button is in no table, the choice is negative if nothing is selected.
    if (iRow < 0 || lChosen < 0)
        return;
    // Looked up before anything is sent, because a reload could take the button out of its row.
    auto* const pRowView = Enclosing<InstrumentModifierRowView>(pButton);
    // With three component names the pop-up has four items, and index 3 is the one that generates.
    // If the mapper generates already, that item was not added and the last one is an ordinary
    // component.
    if (!genericMapper->generates && lChosen == pButton->NumberOfItems() - 1) {
        Tell(CShell::GenerateInputEvent, nullptr, genericMapper);
        if (genericScriptedInstVC)
            genericScriptedInstVC->componentTableView->InsertRow(lChosen);
    } else {
        const int iComponent =
            instrument->getComponentNumberForName(pButton->TitleOfSelectedItem(), instrument->components);
        // The slot pairs the table row, where 0 is the first component, with the component's
        // number.
        Tell(CShell::ComponentToModify, CShell::TSlot{ iRow, iComponent }, genericMapper);
        if (genericScriptedInstVC) // the component may no longer be generated
            genericScriptedInstVC->componentTableView->reloadData();
    }
    if (pRowView)
        pRowView->reloadData();
}
}
