#pragma once
#include "platform/kit/View.h"
#include <functional>
#include <map>

inline namespace vxdsp {

class KitTableView;

struct KitTableColumn
{
    std::string identifier{}, title{};
    double width = 100.0;
};

// Tells a table what it shows
class KitTableDelegate
{
public:
    virtual ~KitTableDelegate() = default;
    virtual long numberOfRowsInTableView(KitTableView*) { return 0; }
    virtual KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView*, KitTableColumn const*, long)
    {
        return nullptr;
    }
    virtual double tableView_heightOfRow(KitTableView*, long) { return 17.0; }
    virtual bool tableView_shouldEditTableColumn_row(KitTableView*, KitTableColumn const*, long) { return true; }
};

class KitTableCellView : public KitView
{
public:
    using KitView::KitView;
};

// Rows of cells, which are made when they are first asked for. A cell is a subview of its row's view, which is a
// subview of the table.
class KitTableView : public KitView
{
public:
    using KitView::KitView;
    using TCellFactory = std::function<KolxRef<KitView>(KolxObject* pOwner)>;

    void AddColumn(KitTableColumn column) { m_vColumns.push_back(std::move(column)); }
    std::vector<KitTableColumn> const& Columns() const { return m_vColumns; }
    long NumberOfRows();       // at the last reload or change
    virtual void reloadData(); // puts all cells aside for reuse
    void LayoutAll();          // makes all missing cells
    void InsertRow(long lRow);
    void RemoveRow(long lRow);

    long selectedRow() const { return m_lSelected; } // -1: none
    void SelectRow(long lRow);
    long rowForView(KitView const* pView) const; // -1: it isn't in a row
    KitView* viewAtColumn_row(long lColumn, long lRow, bool bMakeIfNecessary);

    // A cell that was left over from a reload, else a new one from the template; null if there is no template. pOwner:
    // the object to which the template connects its controls.
    KolxRef<KitView> makeViewWithIdentifier(std::string const& sIdentifier, KolxObject* pOwner);
    void RegisterTemplate(std::string const& sIdentifier, TCellFactory factory)
    {
        m_Templates[sIdentifier] = std::move(factory);
    }

    KitTableDelegate* delegate = nullptr; // not retained
    std::optional<KitColor> backgroundColor;
    bool allowsColumnSelection = true, allowsTypeSelect = true, allowsEmptySelection = true;

protected:
    virtual long CountRows() { return delegate ? delegate->numberOfRowsInTableView(this) : 0; }
    virtual KolxRef<KitView> MakeCell(KitTableColumn const& column, long lRow)
    {
        return delegate ? delegate->tableView_viewForTableColumn_row(this, &column, lRow) : nullptr;
    }
    virtual double HeightOfRow(long lRow) { return delegate ? delegate->tableView_heightOfRow(this, lRow) : 17.0; }

private:
    struct TRow
    {
        KolxRef<KitView> m_pView;               // null until the row has a cell
        std::vector<KolxRef<KitView>> m_vCells; // by column
    };
    void Load();
    void PutAside(TRow& row);
    bool Has(long lRow) const { return lRow >= 0 && lRow < long(m_vRows.size()); }

    std::vector<KitTableColumn> m_vColumns;
    std::vector<TRow> m_vRows;
    std::map<std::string, TCellFactory> m_Templates;
    std::multimap<std::string, KolxRef<KitView>> m_LeftOver;
    long m_lSelected = -1;
    bool m_bLoaded = false;
};

class KitOutlineView;

// Tells an outline what it shows. The root is a null item.
class KitOutlineDelegate
{
public:
    virtual ~KitOutlineDelegate() = default;
    virtual KolxRef<KolxObject> outlineView_child_ofItem(KitOutlineView*, long, KolxObject*) { return nullptr; }
    virtual bool outlineView_isItemExpandable(KitOutlineView*, KolxObject*) { return false; }
    virtual long outlineView_numberOfChildrenOfItem(KitOutlineView*, KolxObject*) { return 0; }
    virtual KolxRef<KitView> outlineView_viewForTableColumn_item(KitOutlineView*, KitTableColumn const*, KolxObject*)
    {
        return nullptr;
    }
};

// A table whose rows are the visible items of a tree. It keeps the items that its delegate has made, by their
// positions.
class KitOutlineView : public KitTableView
{
public:
    using KitTableView::KitTableView;
    void reloadData() override;                                 // asks for all items again; all are collapsed then
    void Expand(KolxObject* pItem, bool bWithChildren = false); // null: the root
    KolxObject* ParentOf(KolxObject* pItem) const;              // null for items at the top
    long ChildIndexOf(KolxObject* pItem) const;                 // -1: not in this outline
    KolxObject* ItemAtRow(long lRow);

    KitOutlineDelegate* outlineDelegate = nullptr; // not retained

protected:
    long CountRows() override;
    KolxRef<KitView> MakeCell(KitTableColumn const& column, long lRow) override;

private:
    struct TNode
    {
        KolxRef<KolxObject> m_pItem;
        TNode* m_pParent = nullptr;
        long m_lIndex = 0;
        bool m_bExpanded = false;
        std::vector<std::unique_ptr<TNode>> m_vChildren{}; // made when the item is expanded
    };
    TNode* Find(KolxObject* pItem) const;
    void Open(TNode& node, bool bWithChildren);
    static TNode* FindBelow(TNode const& node, KolxObject* pItem);
    static void ListBelow(TNode const& node, std::vector<TNode*>& vNodes);

    std::unique_ptr<TNode> m_pRoot;
    std::vector<TNode*> m_vVisible;
};
}
