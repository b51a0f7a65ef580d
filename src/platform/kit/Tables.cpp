/*
 * Keeps the rows and cells of a table, and of an outline that is a table over a tree. Both ask
 * their delegate for a count at the first access or at a reload, and for a cell when one is
 * requested. Cells dropped by a reload or a row removal wait under their identifier until a
 * delegate asks for such a cell again. The outline supplies its count and cells by overriding two
 * hooks, and flattens the expanded part of its tree into a list of visible nodes, indexed by row.
 */
#include "platform/kit/Tables.h"
#include <algorithm>

inline namespace vxdsp {

// Loads the table when it is first asked for something
void KitTableView::Load()
{
    if (!m_bLoaded)
        reloadData();
}
long KitTableView::NumberOfRows()
{
    Load();
    return long(m_vRows.size());
}

// Keeps cells for reuse. A table is often changed by an action of a control in a cell, so the cell has to live on.
void KitTableView::PutAside(TRow& row)
{
    for (auto& pCell : row.m_vCells)
        if (pCell) {
            KolxLend(KolxRetain(pCell.Get()));
            pCell->RemoveFromSuperview();
            if (!pCell->identifier.empty())
                m_LeftOver.emplace(pCell->identifier, pCell);
        }
    if (row.m_pView)
        row.m_pView->RemoveFromSuperview();
}

void KitTableView::reloadData()
{
    // Set before the delegate is asked for the count, because a delegate that asks the table for
    // its rows meanwhile would otherwise start the load again without end.
    m_bLoaded = true;
    std::vector<TRow> vOld;
    vOld.swap(m_vRows);
    for (TRow& row : vOld)
        PutAside(row);
    m_vRows.resize(size_t(std::max(CountRows(), 0L)));
    // The selection is kept by row number, not by content, and is dropped when that row no longer
    // exists.
    if (!Has(m_lSelected))
        m_lSelected = -1;
    SetNeedsDisplay();
}

void KitTableView::LayoutAll()
{
    for (long r = 0; r < NumberOfRows(); ++r)
        for (long c = 0; c < long(m_vColumns.size()); ++c)
            viewAtColumn_row(c, r, true);
}

// The delegate's data must already contain the new row, since the count is asked for here. The
// final resize makes the rows agree with that count even if lRow was out of range.
void KitTableView::InsertRow(long lRow)
{
    Load();
    const size_t uCount = size_t(std::max(CountRows(), 0L));
    if (lRow >= 0 && lRow <= long(m_vRows.size()) && m_vRows.size() < uCount) {
        m_vRows.emplace(m_vRows.begin() + lRow);
        // With row 3 selected, an insertion at 1 moves the selection to 4, and one at 5 leaves it.
        // No selection, -1, is below any valid row and stays.
        m_lSelected += m_lSelected >= lRow;
    }
    m_vRows.resize(uCount);
}

void KitTableView::RemoveRow(long lRow)
{
    Load();
    if (Has(lRow)) {
        TRow row = std::move(m_vRows[lRow]);
        m_vRows.erase(m_vRows.begin() + lRow);
        PutAside(row);
        // With row 3 selected, removing row 1 gives 2, and removing row 3 itself gives -1.
        m_lSelected = m_lSelected == lRow ? -1 : m_lSelected - (m_lSelected > lRow);
    }
    m_vRows.resize(size_t(std::max(CountRows(), 0L)));
    if (!Has(m_lSelected))
        m_lSelected = -1;
}

void KitTableView::SelectRow(long lRow)
{
    Load();
    m_lSelected = Has(lRow) ? lRow : -1;
}

long KitTableView::rowForView(KitView const* pView) const
{
    // Climbs from a control inside a cell to the view directly below the table, which is the row's
    // view.
    while (pView && pView->Superview() != this)
        pView = pView->Superview();
    for (size_t r = 0; pView && r < m_vRows.size(); ++r)
        if (m_vRows[r].m_pView.Get() == pView)
            return long(r);
    return -1;
}

KitView* KitTableView::viewAtColumn_row(long lColumn, long lRow, bool bMake)
{
    Load();
    if (!Has(lRow) || lColumn < 0 || lColumn >= long(m_vColumns.size()))
        return nullptr;
    const auto cell = [&]() -> KitView* {
        TRow const& row = m_vRows[lRow];
        return size_t(lColumn) < row.m_vCells.size() ? row.m_vCells[lColumn].Get() : nullptr;
    };
    if (cell() || !bMake)
        return cell();
    const KolxRef<KitView> pCell = MakeCell(m_vColumns[lColumn], lRow);
    // The delegate ran in MakeCell and may have changed the table, so the row is checked again.
    if (!pCell || !Has(lRow))
        return nullptr;
    double dTop = 0.0, dLeft = 0.0, dWidth = 0.0;
    const double dHeight = HeightOfRow(lRow);
    for (long r = 0; r < lRow; ++r)
        dTop += HeightOfRow(r);
    for (size_t c = 0; c < m_vColumns.size(); ++c) {
        dLeft += c < size_t(lColumn) ? m_vColumns[c].width : 0.0;
        dWidth += m_vColumns[c].width;
    }
    TRow& row = m_vRows[lRow];
    if (!row.m_pView) {
        row.m_pView = KitNew<KitView>();
        AddSubview(row.m_pView);
    }
    // Tops are summed downwards, but y points upwards. In a table 100 high with rows of 17, row 1
    // gets y = 100 - 17 - 17 = 66.
    row.m_pView->SetFrame({ 0.0, Frame().height - dTop - dHeight, dWidth, dHeight });
    pCell->SetFrame({ dLeft, 0.0, m_vColumns[lColumn].width, dHeight });
    row.m_vCells.resize(m_vColumns.size());
    row.m_vCells[lColumn] = pCell;
    row.m_pView->AddSubview(pCell);
    return pCell.Get();
}

KolxRef<KitView> KitTableView::makeViewWithIdentifier(std::string const& sIdentifier, KolxObject* pOwner)
{
    if (const auto it = m_LeftOver.find(sIdentifier); it != m_LeftOver.end()) {
        // This reference keeps the cell alive when its entry is erased. pOwner plays no part for a
        // reused cell, which keeps the connections it was made with.
        const KolxRef<KitView> pCell = it->second;
        m_LeftOver.erase(it);
        return pCell;
    }
    const auto it = m_Templates.find(sIdentifier);
    if (it == m_Templates.end())
        return nullptr;
    const KolxRef<KitView> pCell = it->second(pOwner);
    // Without the identifier, PutAside would not keep the cell for reuse.
    if (pCell)
        pCell->identifier = sIdentifier;
    return pCell;
}

// Outlines

KitOutlineView::TNode* KitOutlineView::FindBelow(TNode const& node, KolxObject* pItem)
{
    for (auto const& pChild : node.m_vChildren) {
        if (pChild->m_pItem.Get() == pItem)
            return pChild.get();
        if (TNode* const p = FindBelow(*pChild, pItem))
            return p;
    }
    return nullptr;
}
KitOutlineView::TNode* KitOutlineView::Find(KolxObject* pItem) const
{
    // A null item stands for the root, which is itself null until the rows have been counted once.
    return !m_pRoot || !pItem ? m_pRoot.get() : FindBelow(*m_pRoot, pItem);
}

// Parents come before their children: with A expanded over A1 and followed by B, the rows are A,
// A1, B. Children of a collapsed node are left out, though they stay in the tree.
void KitOutlineView::ListBelow(TNode const& node, std::vector<TNode*>& vNodes)
{
    for (auto const& pChild : node.m_vChildren) {
        vNodes.push_back(pChild.get());
        if (pChild->m_bExpanded)
            ListBelow(*pChild, vNodes);
    }
}

void KitOutlineView::Open(TNode& node, bool bWithChildren)
{
    KolxObject* const pItem = node.m_pItem.Get();
    if (!outlineDelegate || (pItem && !outlineDelegate->outlineView_isItemExpandable(this, pItem)))
        return;
    node.m_bExpanded = true;
    // Children that exist are kept, so their items and expanded states survive another call.
    if (node.m_vChildren.empty())
        for (long i = 0, n = outlineDelegate->outlineView_numberOfChildrenOfItem(this, pItem); i < n; ++i)
            node.m_vChildren.emplace_back(
                new TNode{ outlineDelegate->outlineView_child_ofItem(this, i, pItem), &node, i });
    for (size_t i = 0; bWithChildren && i < node.m_vChildren.size(); ++i)
        Open(*node.m_vChildren[i], true);
}

long KitOutlineView::CountRows()
{
    if (!m_pRoot) {
        m_pRoot = std::make_unique<TNode>();
        Open(*m_pRoot, false);
    }
    m_vVisible.clear();
    ListBelow(*m_pRoot, m_vVisible);
    return long(m_vVisible.size());
}

void KitOutlineView::reloadData()
{
    // The visible list points into the tree, so it is emptied before the tree goes.
    m_vVisible.clear();
    m_pRoot.reset();
    KitTableView::reloadData();
}

void KitOutlineView::Expand(KolxObject* pItem, bool bWithChildren)
{
    // Loads the outline if needed, so that there is a tree to search.
    NumberOfRows();
    if (TNode* const p = Find(pItem)) {
        Open(*p, bWithChildren);
        // Calls the base version on purpose: the outline's own reloadData would discard the tree
        // and with it the expansion just made.
        KitTableView::reloadData();
    }
}

KolxObject* KitOutlineView::ParentOf(KolxObject* pItem) const
{
    TNode const* const p = pItem ? Find(pItem) : nullptr;
    // Find doesn't return the root for an item that isn't null, so there is a parent here. For top
    // items it is the root, whose item is null.
    return p ? p->m_pParent->m_pItem.Get() : nullptr;
}
long KitOutlineView::ChildIndexOf(KolxObject* pItem) const
{
    TNode const* const p = pItem ? Find(pItem) : nullptr;
    return p ? p->m_lIndex : -1;
}
KolxObject* KitOutlineView::ItemAtRow(long lRow)
{
    return lRow >= 0 && lRow < NumberOfRows() ? m_vVisible[lRow]->m_pItem.Get() : nullptr;
}

KolxRef<KitView> KitOutlineView::MakeCell(KitTableColumn const& column, long lRow)
{
    KolxObject* const pItem = ItemAtRow(lRow);
    return outlineDelegate && pItem ? outlineDelegate->outlineView_viewForTableColumn_item(this, &column, pItem)
                                    : nullptr;
}
}
