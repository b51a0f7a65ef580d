/*
 * Declares the outline for a modifier's condition, the controllers of its cells, and the table of
 * the components that the modifier changes. Items and cells hold raw pointers into the modifier's
 * data and own none of it, so the outline must be reloaded when the tree changes. The delegates
 * need Join as well as their genericMapper before they can show anything.
 */
#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

// An item of the outline for a node of the condition. The parts of a comparison are plain items.
class BooleanTreeNode final : public KitObject
{
public:
    explicit BooleanTreeNode(GenericMapper::BooleanTreeNode* pNode) : treeNodePointer(pNode) {}
    // Null if the branch is missing; such an item counts as having no children.
    GenericMapper::BooleanTreeNode* const treeNodePointer;
};

class BooleanNodeViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    void reloadData();
    void popUpButtonChanged(KitControl*);

    // Must be set before reloadData, which doesn't check it. The action does check it.
    GenericMapper::BooleanTreeNode* treeNode = nullptr;
    KitWeak<KitPopUpButton> nodeTypePopUpButton;
    KitWeak<KitTextField> booleanExpressionText;
};

class BooleanComparatorViewController final : public KitViewController, public CInstrumentEditorPart
{
public:
    using KitViewController::KitViewController;
    // Reads through expression, which must point to a comparator by then.
    void reloadData();
    void popUpButtonChanged(KitControl*);

    int* expression = nullptr; // a node's comparator
    KitWeak<KitPopUpButton> comparatorTypePopUpButton;
};

// The condition of a modifier as a tree
class BooleanSentenceOutlineDelegate final : public KitObject, public KitOutlineDelegate, public CInstrumentEditorPart
{
public:
    KolxRef<KolxObject> outlineView_child_ofItem(KitOutlineView*, long lIndex, KolxObject* pItem) override;
    bool outlineView_isItemExpandable(KitOutlineView*, KolxObject* pItem) override;
    long outlineView_numberOfChildrenOfItem(KitOutlineView*, KolxObject* pItem) override;
    KolxRef<KitView> outlineView_viewForTableColumn_item(KitOutlineView* pOutline, KitTableColumn const*,
                                                         KolxObject* pItem) override;

    // With null the outline has no top item, so the other methods are not asked about nodes.
    GenericMapper* genericMapper = nullptr;
};

class ComponentsToModifyTableDelegate final : public KitObject, public KitTableDelegate, public CInstrumentEditorPart
{
public:
    long numberOfRowsInTableView(KitTableView*) override
    {
        // The first component always has its row, even if none is chosen; two more components make
        // three rows. Without a mapper there are no rows, which lets the cell method use
        // genericMapper unchecked.
        return genericMapper ? 1 + long(genericMapper->moreComponentsToModify.size()) : 0;
    }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const*, long lRow) override;
    double tableView_heightOfRow(KitTableView*, long) override { return 24.0; }
    void componentToModifyChanged(KitControl* pButton);

    GenericMapper* genericMapper = nullptr;
};
}
