#pragma once
#include "platform/kit/TextView.h"
#include <unordered_map>

inline namespace vxdsp {

// Source code with coloured syntax, line numbers and indenting
class JavaScriptSourceTextView : public KitTextView
{
public:
    // Kinds of text
    enum EKind { kCode, kSingleQuoted, kDoubleQuoted, kLineComment, kBlockComment, kPreprocessor, kNumber };
    using TSegment = std::function<void(EKind eKind, KitRange range)>;
    static void parseSource(std::u16string_view sText, TSegment const& callback); // throws KitException without one

    explicit JavaScriptSourceTextView(KitRect const& frame = {});

    void setSource(std::u16string sText);
    std::u16string const& source() const { return string(); }
    void setErrorLine(long lLine);     // counts from 1; 0 takes the mark away
    void setHighlightLine(long lLine); // the same in another colour
    double fontSize() const { return m_dFontSize; }
    void setFontSize(double dSize);
    bool hasLineNumbers() const { return m_bLineNumbers; }
    void setHasLineNumbers(bool b);
    void shiftLeft(KitRange range) { Shift(range, false); } // removes a tab at the start of its lines
    void shiftRight(KitRange range) { Shift(range, true); }
    void setKeywordColors(std::unordered_map<std::u16string, KitColor> colors);

    void insertNewline() override; // indented like the line before it
    void didChangeText() override { ColorText(); }
    void keyDown(KitEvent const& event) override; // Option with + and - changes the size
    void viewDidMoveToSuperview() override;

protected:
    void ColorText();

private:
    void MarkLine(long lLine, std::optional<KitColor> color);
    void Shift(KitRange range, bool bRight);
    void ColorWords(KitRange range);
    void ShowLineNumbers();

    std::unordered_map<std::u16string, KitColor> m_KeywordColors;
    double m_dFontSize;
    bool m_bLineNumbers = true;
};

class JavaScriptSourceRulerView final : public KitRulerView
{
public:
    void setSourceView(JavaScriptSourceTextView* pView) { m_pSourceView = pView; }
    double requiredThickness() const; // wide enough for the number of the last line
    void drawRect(KitCanvas& canvas, KitRect const& rect) override;

private:
    KitWeak<JavaScriptSourceTextView> m_pSourceView;
};
}
