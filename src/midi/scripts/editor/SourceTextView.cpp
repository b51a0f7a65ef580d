/*
 * Shows script source with coloured syntax and line numbers, and edits it line by line. A change
 * of the text or of the keywords leads to didChangeText and from there to ColorText, at once or
 * later if a subclass puts it off. ColorText lets parseSource cut the text into segments, looks up
 * the words of plain code in the keyword map and gives other segments the colour of their kind. It
 * ends with ShowLineNumbers, since the ruler's width depends on the number of lines. Line marks
 * are background colours in the same text, so each colouring removes them.
 */
#include "midi/scripts/editor/SourceTextView.h"
#include "platform/Collections.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr char kFontSizeKey[] = "LWSourceFontSize";
static constexpr double kEndless = 1e7;

static double PreferredFontSize()
{
    bool bExists = false;
    const double dSize = PrefsGetDouble(kFontSizeKey, bExists);
    // A stored size that isn't positive counts as missing.
    return bExists && dSize > 0.0 ? dSize : 10.0;
}

JavaScriptSourceTextView::JavaScriptSourceTextView(KitRect const& frame)
    : KitTextView(frame), m_dFontSize(PreferredFontSize())
{
    font = KitFont::Monospaced(m_dFontSize);
    style.maxSize = { kEndless, kEndless };
    style.smartInsertDelete = false;
}

// Syntax

void JavaScriptSourceTextView::parseSource(std::u16string_view s, TSegment const& callback)
{
    if (!callback)
        throw KitException{ "callback cannot be NULL", "0 is invalid" };
    const long lLength = long(s.size());
    // Outside the text this gives 0, so the looks at i - 1 and i + 1 below need no checks of their
    // own.
    const auto at = [&](long i) { return i >= 0 && i < lLength ? s[i] : u'\0'; };
    long lStart = 0;
    EKind eKind = kCode;
    // Hands over the segment so far and starts the next where it ends, so segments follow each
    // other without gaps, and empty ones are left out. The text a="x"; gives code {0, 2}, a string
    // {2, 3} and code {5, 1}.
    const auto end = [&](long lEnd) {
        if (lEnd > lStart)
            callback(eKind, { lStart, lEnd - lStart });
        lStart = lEnd;
    };
    for (long i = 0; i < lLength; ++i) {
        EKind eNew = eKind;
        const char16_t c = at(i);
        const bool bEscaped = at(i - 1) == u'\\';
        if (c >= u'0' && c <= u'9') {
            // A digit starts a number only behind one of these, so the 1 in a=1 is a number and
            // the 1 in x1 stays code. The empty branch for "." and "f" below keeps 1.5f in one
            // piece, as the last branch would end the number there.
            constexpr std::u16string_view kBefore = u"\t\n (*+,-/={[";
            if (eKind == kCode && i > 0 && kBefore.find(at(i - 1)) != std::u16string_view::npos)
                eNew = kNumber;
        } else if (c == u'.' || c == u'f') { // these may be part of a number
        } else if (c == u'/') {
            if ((eKind == kCode || eKind == kPreprocessor) && (at(i + 1) == u'/' || at(i + 1) == u'*'))
                eNew = at(++i) == u'/' ? kLineComment : kBlockComment;
        } else if (c == u'*') {
            if (eKind == kBlockComment && at(i + 1) == u'/') {
                // Steps onto the slash, so that it is still coloured as part of the comment.
                ++i;
                eNew = kCode;
            }
        } else if (c == u'\n') {
            // Strings and block comments go on across lines.
            if (eKind == kLineComment || eKind == kPreprocessor || eKind == kNumber)
                eNew = kCode;
        } else if (c == u'"') {
            if ((eKind == kCode || eKind == kDoubleQuoted) && !bEscaped)
                eNew = eKind == kCode ? kDoubleQuoted : kCode;
        } else if (c == u'\'') {
            if ((eKind == kCode || eKind == kSingleQuoted) && !bEscaped)
                eNew = eKind == kCode ? kSingleQuoted : kCode;
        } else if (c == u'#' && eKind == kCode) {
            eNew = kPreprocessor;
        } else if (eKind == kNumber) {
            eNew = kCode;
        }
        if (eNew == eKind)
            continue;
        // What closes a string, a block comment or a preprocessor line belongs to it
        const bool bCloses = eNew == kCode && eKind != kNumber && eKind != kLineComment;
        end(bCloses ? i + 1 : eNew == kLineComment || eNew == kBlockComment ? i - 1 : i);
        eKind = eNew;
    }
    // The last segment has nothing behind it that would close it.
    end(lLength);
}

void JavaScriptSourceTextView::ColorWords(KitRange range)
{
    const auto isWord = [&](long i) {
        const char16_t c = string()[i];
        return (c >= u'0' && c <= u'9') || c == u'#' || (c >= u'A' && c <= u'Z') || c == u'_' ||
               (c >= u'a' && c <= u'z');
    };
    for (long i = range.location; i < range.End();) {
        long lEnd = i;
        while (lEnd < range.End() && isWord(lEnd))
            ++lEnd;
        // The whole word is looked up, so a keyword inside a longer name isn't coloured.
        if (const auto it = m_KeywordColors.find(string().substr(size_t(i), size_t(lEnd - i)));
            it != m_KeywordColors.end())
            SetTextColor({ i, lEnd - i }, it->second);
        // At a character that isn't part of a word lEnd equals i, and without the + 1 the loop
        // would stand still.
        i = std::max(lEnd, i + 1);
    }
}

void JavaScriptSourceTextView::ColorText()
{
    // Indexed by EKind, so the order has to follow that enum. Code has no name, as it goes to
    // ColorWords instead.
    static constexpr char const* kNames[] = { nullptr,   "string",       "string", "comment",
                                              "comment", "preprocessor", "number" };
    const KitRange all{ 0, Length() };
    // Reset first, since the segments below set a colour only where they have one, and old colours
    // would otherwise stay on changed text.
    SetTextColor(all, KitColor::Text());
    SetBackgroundColor(all, std::nullopt);
    // parseSource reads the live text while this runs, so the callback may set colours but must
    // not edit.
    parseSource(string(), [this](EKind eKind, KitRange range) {
        if (eKind == kCode)
            ColorWords(range);
        else if (const auto color = KitColor::Named(nullptr, kNames[eKind]))
            SetTextColor(range, color);
    });
    ShowLineNumbers();
}

void JavaScriptSourceTextView::setKeywordColors(std::unordered_map<std::u16string, KitColor> colors)
{
    m_KeywordColors = std::move(colors);
    didChangeText();
}

void JavaScriptSourceTextView::setSource(std::u16string sText)
{
    // Setting an equal text causes no new colouring and no didChangeText.
    if (sText == string())
        return;
    SetString(std::move(sText));
    didChangeText();
}

// Lines

void JavaScriptSourceTextView::MarkLine(long lLine, std::optional<KitColor> color)
{
    // At most one line is marked, so an error mark and a highlight replace each other. A line of 0
    // or less just removes the mark, and so does one behind the end of the text.
    SetBackgroundColor({ 0, Length() }, std::nullopt);
    size_t uStart = 0;
    for (long l = 1; l < lLine && uStart != std::u16string::npos; ++l)
        if ((uStart = string().find(u'\n', uStart)) != std::u16string::npos)
            ++uStart;
    if (lLine > 0 && uStart != std::u16string::npos)
        SetBackgroundColor({ long(uStart), long(std::min(string().find(u'\n', uStart), string().size()) - uStart) },
                           color);
}
void JavaScriptSourceTextView::setErrorLine(long lLine) { MarkLine(lLine, KitColor::Named(nullptr, "error")); }
void JavaScriptSourceTextView::setHighlightLine(long lLine) { MarkLine(lLine, KitColor::Named(nullptr, "highlight")); }

void JavaScriptSourceTextView::insertNewline()
{
    const size_t uCaret = size_t(SelectedRange().location);
    // The search starts before the caret, so a break right behind the caret isn't taken for the
    // start of the line. In the first line rfind gives npos, which the + 1 turns into 0.
    const size_t uStart = uCaret == 0 ? 0 : string().rfind(u'\n', uCaret - 1) + 1;
    // Only the part of the indent that lies before the caret is copied. This also covers a line of
    // nothing but spaces and tabs.
    const size_t uEnd = std::min(string().find_first_not_of(u" \t", uStart), uCaret);
    InsertText(u'\n' + string().substr(uStart, uEnd - uStart));
}

void JavaScriptSourceTextView::Shift(KitRange range, bool bRight)
{
    const std::u16string& s = string();
    // Looks from l - 1, so a position that already starts a line is its own result.
    const auto lineStart = [&](long l) { return l > 0 ? long(s.rfind(u'\n', size_t(l - 1)) + 1) : 0L; };
    // The last selected character decides, not the position behind it. A selection that ends right
    // behind a line break therefore leaves the next line alone.
    const long lFirst = lineStart(range.location),
               lLast = lineStart(range.length > 0 ? range.End() - 1 : range.location); // start of the last line
    // s is the live text, so the new lines are gathered here and put in with one replacement.
    std::u16string sNew;
    KitRange moved = range;
    long l = lFirst;
    for (bool bMore = true; bMore;) {
        bMore = l < lLast;
        // The next line starts behind the break, or at the end of the text if there is none. In an
        // empty text both size() - 1 and the + 1 wrap around, and the result is 0.
        const long lNext = long(std::min(s.find(u'\n', size_t(l)), s.size() - 1) + 1);
        const bool bTab = l < Length() && s[l] == u'\t';
        if (bRight)
            sNew += u'\t';
        const long lKept = l + (bTab && !bRight);
        sNew += std::u16string_view(s).substr(size_t(lKept), size_t(lNext - lKept));
        if (bRight || bTab) {
            const long lChange = bRight ? 1 : -1;
            // A tab before the selection moves it, and a tab inside it changes its length. With
            // "a", break, "b" selected as {0, 3}, a shift to the right gives {0, 5}, both tabs
            // included. The lower bound keeps a caret from leaving its line when the tab goes.
            if (l < range.location || (l == range.location && range.length == 0))
                moved.location = std::max(moved.location + lChange, l);
            else
                moved.length = std::max(moved.length + lChange, 0L);
        }
        l = lNext;
    }
    ReplaceRange({ lFirst, l - lFirst }, sNew);
    if (moved != range)
        Undo().Register([this, moved, bRight] { Shift(moved, !bRight); });
    SetSelectedRange(moved);
    // An override of didChangeText may colour later, so the moved lines get their colours here at
    // once.
    ColorText();
    didChangeText();
}

void JavaScriptSourceTextView::setFontSize(double dSize)
{
    if (dSize == m_dFontSize)
        return;
    m_dFontSize = dSize;
    font = KitFont::Monospaced(dSize);
    didChangeText();
    // The ruler's width depends on the font size, and an override of didChangeText may not reach
    // ShowLineNumbers until later.
    ShowLineNumbers();
}

void JavaScriptSourceTextView::keyDown(KitEvent const& event)
{
    const bool bSize = event.key == KitKey::Character && event.Has(KitEvent::kOption | KitEvent::kFunction) &&
                       (event.characters == u"+" || event.characters == u"-");
    if (!bSize)
        return KitTextView::keyDown(event);
    // The size stays between 5 and 50, so from 49 a step up leads to 50 and the next step down to
    // 48.
    setFontSize(event.characters == u"+" ? std::min(m_dFontSize + 2.0, 50.0) : std::max(m_dFontSize - 2.0, 5.0));
    // Views made after this start with the stored size.
    PrefsSet(kFontSizeKey, KolxAdopt(KolxNumberWithDouble(m_dFontSize)).Get());
    PrefsSynchronize();
}

// Line numbers

void JavaScriptSourceTextView::viewDidMoveToSuperview()
{
    if (KitScrollView* const pScroll = EnclosingScrollView())
        pScroll->lineScroll = 14.0;
    ShowLineNumbers();
}

void JavaScriptSourceTextView::setHasLineNumbers(bool b)
{
    m_bLineNumbers = b;
    ShowLineNumbers();
}

void JavaScriptSourceTextView::ShowLineNumbers()
{
    KitScrollView* const pScroll = EnclosingScrollView();
    // Before the view is inside a scroll view there is no ruler to set up. viewDidMoveToSuperview
    // calls this again.
    if (!pScroll)
        return;
    pScroll->rulersVisible = pScroll->hasHorizontalScroller = style.resizesHorizontally = m_bLineNumbers;
    style.containerTracksWidth = !m_bLineNumbers;
    style.containerTracksHeight = false;
    style.containerSize = { m_bLineNumbers ? kEndless : 260.0, kEndless }; // with line numbers, lines aren't wrapped
    if (!m_bLineNumbers)
        return pScroll->SetVerticalRuler(nullptr);
    // The cast gives null both without a ruler and with one of another kind, and either is
    // replaced. A ruler of this kind is kept, and just its size is worked out again.
    auto* pRuler = dynamic_cast<JavaScriptSourceRulerView*>(pScroll->VerticalRuler());
    if (!pRuler) {
        pScroll->SetVerticalRuler(KitNew<JavaScriptSourceRulerView>());
        pRuler = static_cast<JavaScriptSourceRulerView*>(pScroll->VerticalRuler());
        pRuler->clipsToBounds = true;
        pRuler->clientView = this;
        pRuler->setSourceView(this);
    }
    pRuler->thickness = pRuler->requiredThickness();
    pRuler->SetFrame({ 0.0, 0.0, pRuler->thickness, pScroll->Frame().height });
}

double JavaScriptSourceRulerView::requiredThickness() const
{
    if (!m_pSourceView)
        return 0.0;
    const size_t uDigits = std::to_string(m_pSourceView->NumberOfLines()).size();
    const double dSize = m_pSourceView->font.size > 0.0 ? m_pSourceView->font.size : 12.0;
    return double(m_pSourceView->Length() == 0 ? 1 : std::max<size_t>(uDigits, 2)) * dSize;
}

void JavaScriptSourceRulerView::drawRect(KitCanvas& canvas, KitRect const&)
{
    const KitRect bounds = Bounds();
    canvas.FillRect(bounds, KitColor::Background());
    canvas.StrokePath({ { bounds.width, 0.0 }, { bounds.width, bounds.height } }, 1.0, KitColor::Separator());
    // A source view that is gone gives a height of 0, which returns below. The code behind that
    // can use the view and divide by dLine.
    const double dLine = m_pSourceView ? m_pSourceView->font.LineHeight() : 0.0;
    if (dLine < 1.0 || !ScrollView())
        return;
    const double dTop = ScrollView()->VisibleTop();
    // Scrolled down by 35 with lines of 14, the first number is 3, and that line starts 7 above
    // the visible part. In a height of 100 that makes 9 lines, which covers those cut off at both
    // ends.
    const long lFirst = long(dTop / dLine) + 1, lCount = long(std::ceil(bounds.height / dLine + 1.0));
    for (long i = 0; i < lCount; ++i)
        canvas.DrawText(std::to_string(lFirst + i),
                        { 0.0, bounds.height + std::fmod(dTop, dLine) - double(i + 1) * dLine },
                        KitFont::System(m_pSourceView->font.size), KitColor::Text());
}
}
