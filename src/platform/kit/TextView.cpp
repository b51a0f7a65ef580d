/*
 * Holds editable UTF-16 text with its attributes, selection, keyboard handling, undo steps and
 * scrolling. Attributes are kept in a map from the place where a run begins to its values; a run
 * lasts until the next one, and the run at 0 must exist because lookups step back from
 * upper_bound. Keys end up either in ReplaceRange, which edits text and runs together, or in Move,
 * which changes the selection. The scroll view stores an offset from the top and limits it to the
 * document's present height when it is read.
 */
#include "platform/kit/TextView.h"
#include <algorithm>
#include <iterator>

inline namespace vxdsp {

// An undo step registers its own inverse while it runs, which then goes to the redo list. In a
// redo it goes back to the undo list, and the remaining redo steps survive; a fresh change while
// idle clears them.
void KitUndoManager::Register(std::function<void()> undo)
{
    (m_eState == eUndoing ? m_vRedo : m_vUndo).push_back(std::move(undo));
    if (m_eState == eIdle)
        m_vRedo.clear();
}

bool KitUndoManager::Run(std::vector<std::function<void()>>& vFrom, EState eState)
{
    // A step that itself calls undo or redo is refused here.
    if (vFrom.empty() || m_eState != eIdle)
        return false;
    const auto step = std::move(vFrom.back());
    vFrom.pop_back();
    m_eState = eState;
    step();
    m_eState = eIdle;
    return true;
}

// Limits a range to the text: with 10 units, { 8, 5 } becomes { 8, 2 } and { 12, 3 } becomes { 10,
// 0 }.
KitRange KitTextView::Cut(KitRange range) const
{
    const long lStart = std::clamp(range.location, 0L, Length());
    return { lStart, std::clamp(range.length, 0L, Length() - lStart) };
}

void KitTextView::SetString(std::u16string sText)
{
    m_sText = std::move(sText);
    m_Runs = { { 0, {} } };
    m_Selection = Cut(m_Selection);
    SetNeedsDisplay();
}

// New text gets the attributes of the text before it
void KitTextView::ReplaceRange(KitRange range, std::u16string_view sText)
{
    range = Cut(range);
    // Gives the text behind the range a run of its own, as the run that covers it may begin inside
    // the range and be dropped below.
    if (range.length > 0)
        Split(range.End());
    const long lLength = Length() - range.length + long(sText.size());
    std::map<long, KitTextAttributes> runs;
    // Replacing { 1, 3 } of "abcdef" by "x", with runs at 0 and 2, first splits at 4. Run 0 stays,
    // run 2 is dropped, and run 4 moves to 4 + 4 - 6 = 2, where "ef" now begins. Length() must
    // still be the old length here, so the text is replaced afterwards.
    for (auto& [lPlace, attributes] : m_Runs) {
        const long l = lPlace < range.End() || lPlace == 0 ? lPlace : lPlace + lLength - Length();
        // When the beginning of the text is deleted, the run behind it moves to 0 and replaces the
        // one there.
        if (lPlace == 0 || lPlace < range.location || (lPlace >= range.End() && l < lLength))
            runs.insert_or_assign(l, std::move(attributes));
    }
    m_Runs = std::move(runs);
    m_sText.replace(size_t(range.location), size_t(range.length), sText);
    m_Selection = { range.location + long(sText.size()), 0 };
    SetNeedsDisplay();
}

void KitTextView::InsertText(std::u16string_view sText)
{
    ReplaceRange(m_Selection, sText);
    didChangeText();
}

void KitTextView::DeleteBackward()
{
    if (m_Selection.length == 0 && m_Selection.location > 0) {
        const char16_t c = m_sText[size_t(m_Selection.location) - 1];
        // A low surrogate is the second half of a pair, so both units are deleted together.
        const long lUnits = c >= 0xDC00 && c < 0xE000 && m_Selection.location > 1 ? 2 : 1;
        m_Selection = { m_Selection.location - lUnits, lUnits };
    }
    if (m_Selection.length > 0)
        InsertText({});
}

// Attributes

void KitTextView::Split(long lPlace)
{
    // If a run already begins at this place, emplace leaves it as it is.
    if (lPlace > 0 && lPlace < Length())
        m_Runs.emplace(lPlace, std::prev(m_Runs.upper_bound(lPlace))->second);
}

template <class F> void KitTextView::Change(KitRange range, F&& change)
{
    range = Cut(range);
    if (range.length == 0)
        return;
    Split(range.location);
    Split(range.End());
    auto it = m_Runs.find(range.location);
    for (; it != m_Runs.end() && it->first < range.End(); ++it)
        change(it->second);
    // The first run after the range is included, since it may now equal the last one inside.
    // Colouring { 2, 3 } in plain text of 10 units gives runs at 0, 2 and 5; taking the colour off
    // again joins them into one.
    const auto itEnd = it == m_Runs.end() ? it : std::next(it);
    for (it = m_Runs.find(range.location); it != itEnd;) // joins neighbours with equal attributes
        it = it != m_Runs.begin() && std::prev(it)->second == it->second ? m_Runs.erase(it) : std::next(it);
    SetNeedsDisplay();
}

void KitTextView::SetTextColor(KitRange range, std::optional<KitColor> color)
{
    Change(range, [&](KitTextAttributes& a) { a.textColor = color; });
}
void KitTextView::SetBackgroundColor(KitRange range, std::optional<KitColor> color)
{
    Change(range, [&](KitTextAttributes& a) { a.backgroundColor = color; });
}
KitTextAttributes KitTextView::AttributesAt(long lPlace) const
{
    return std::prev(m_Runs.upper_bound(std::max(lPlace, 0L)))->second;
}

// Keys

void KitTextView::keyDown(KitEvent const& event)
{
    // Reports the beginning at the first key, and not again while m_bEditing stays set.
    if (!std::exchange(m_bEditing, true))
        textDidBeginEditing();
    switch (event.key) {
    case KitKey::Character:
        if (!event.Has(KitEvent::kCommand | KitEvent::kControl))
            InsertText(event.characters);
        break;
    case KitKey::Return: insertNewline(); break;
    case KitKey::Delete: DeleteBackward(); break;
    default: Move(event); break;
    }
}

// Moves the caret: with Command to the end of the line or the text; with Shift it extends the selection. The caret is
// the moving end of the selection, here always the end in the arrow's direction.
void KitTextView::Move(KitEvent const& event)
{
    const bool bForward = event.key == KitKey::Right || event.key == KitKey::Down;
    const bool bVertical = event.key == KitKey::Up || event.key == KitKey::Down;
    const bool bFar = event.Has(KitEvent::kCommand | KitEvent::kControl), bGrow = event.Has(KitEvent::kShift);
    // If there is no line break before, rfind returns npos, and adding 1 wraps it to 0, the start
    // of the text.
    const auto lineStart = [&](long l) { return l > 0 ? long(m_sText.rfind(u'\n', size_t(l - 1)) + 1) : 0; };
    const auto lineEnd = [&](long l) { return long(std::min(m_sText.find(u'\n', size_t(l)), m_sText.size())); };
    const long lFrom = bForward ? m_Selection.End() : m_Selection.location;
    long lTo;
    if (bVertical && bFar) {
        lTo = bForward ? Length() : 0;
    } else if (bVertical) {
        const long lStart = lineStart(lFrom), lColumn = lFrom - lStart;
        if (bForward) {
            const long lNext = lineEnd(lFrom) + 1;
            // The column is kept as far as the next line reaches: Down from place 4 in "abcde\nfg"
            // aims at 6 + 4 = 10 and stops at 8.
            lTo = lNext > Length() ? Length() : std::min(lNext + lColumn, lineEnd(lNext));
        } else {
            // lStart - 1 is the line break that ends the previous line, so the caret can't pass
            // that line's end.
            lTo = lStart == 0 ? 0 : std::min(lineStart(lStart - 1) + lColumn, lStart - 1);
        }
    } else if (bFar) {
        lTo = bForward ? lineEnd(lFrom) : lineStart(lFrom);
    } else if (m_Selection.length > 0 && !bGrow) {
        // A plain arrow with a selection just collapses it to the end in the arrow's direction.
        lTo = lFrom;
    } else {
        lTo = std::clamp(lFrom + (bForward ? 1 : -1), 0L, Length());
    }
    if (lTo > 0 && lTo < Length() && m_sText[lTo] >= 0xDC00 && m_sText[lTo] < 0xE000)
        lTo += bForward ? 1 : -1; // don't stop within a surrogate pair
    const long lOther = bForward ? m_Selection.location : m_Selection.End();
    // Shift with Left on { 3, 2 } holds the end at 5 and gives { 2, 3 }.
    m_Selection = !bGrow ? KitRange{ lTo, 0 } : KitRange{ std::min(lTo, lOther), std::abs(lTo - lOther) };
}

void KitTextView::mouseDown(KitEvent const&)
{
    if (KitWindow* const pWindow = Window())
        pWindow->MakeFirstResponder(this);
}

KitScrollView* KitTextView::EnclosingScrollView() const
{
    for (KitView* p = Superview(); p; p = p->Superview())
        if (auto* const pScroll = dynamic_cast<KitScrollView*>(p))
            return pScroll;
    return nullptr;
}

long KitTextView::NumberOfLines() const { return 1 + std::count(m_sText.begin(), m_sText.end(), u'\n'); }

// Scrolling

void KitScrollView::SetDocumentView(KitTextView* pView)
{
    if (m_pDocument)
        m_pDocument->RemoveFromSuperview();
    m_pDocument = pView;
    AddSubview(pView);
}

// The height of the document that doesn't fit into the view, which is also the largest offset.
double KitScrollView::Beyond() const
{
    return m_pDocument ? std::max(m_pDocument->ContentHeight() - Frame().height, 0.0) : 0.0;
}
// The text may have become shorter since the offset was set. m_dTop isn't changed, so the old
// position returns if the text grows again.
double KitScrollView::VisibleTop() const { return std::min(m_dTop, Beyond()); }
// When everything fits, the result is 1, which also avoids a division by 0.
double KitScrollView::VerticalScroller() const { return Beyond() > 0.0 ? VisibleTop() / Beyond() : 1.0; }
void KitScrollView::SetVerticalScroller(double dValue)
{
    // With content 300 high in a view of 100, 0.25 gives an offset of 0.25 * 200 = 50.
    m_dTop = std::clamp(dValue, 0.0, 1.0) * Beyond();
    if (m_pRuler)
        m_pRuler->SetNeedsDisplay();
}

void KitScrollView::SetVerticalRuler(KolxRef<KitRulerView> pRuler)
{
    if (m_pRuler) {
        // The old ruler may be held elsewhere and outlive this view, so its pointer back is
        // cleared.
        m_pRuler->m_pScrollView = nullptr;
        m_pRuler->RemoveFromSuperview();
    }
    m_pRuler = std::move(pRuler);
    if (!m_pRuler)
        return;
    m_pRuler->m_pScrollView = this;
    m_pRuler->SetFrame({ 0.0, 0.0, m_pRuler->thickness, Frame().height });
    AddSubview(m_pRuler);
}
}
