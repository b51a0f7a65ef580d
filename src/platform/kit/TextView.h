#pragma once
#include "platform/kit/View.h"
#include <functional>
#include <map>
#include <string_view>

inline namespace vxdsp {

class KitScrollView;

// Runs undo and redo actions. Each undo action registers the action for redo while it runs.
class KitUndoManager
{
public:
    void Register(std::function<void()> undo);
    bool Undo() { return Run(m_vUndo, eUndoing); }
    bool Redo() { return Run(m_vRedo, eRedoing); }

private:
    enum EState { eIdle, eUndoing, eRedoing };
    bool Run(std::vector<std::function<void()>>& vFrom, EState eState);
    std::vector<std::function<void()>> m_vUndo, m_vRedo;
    EState m_eState = eIdle;
};

struct KitTextAttributes
{
    std::optional<KitColor> textColor, backgroundColor;
    bool operator==(const KitTextAttributes&) const = default;
};

// A text that the user edits. Positions and lengths count UTF-16 units; ranges are clipped to the text.
class KitTextView : public KitView
{
public:
    explicit KitTextView(KitRect const& frame = {}) : KitView(frame) {}

    std::u16string const& string() const { return m_sText; }
    long Length() const { return long(m_sText.size()); }
    // Doesn't call didChangeText; of all changes by a program only InsertText and DeleteBackward do
    void SetString(std::u16string sText);
    void ReplaceRange(KitRange range, std::u16string_view sText);
    void InsertText(std::u16string_view sText); // replaces the selection, as if typed
    void DeleteBackward();
    KitRange SelectedRange() const { return m_Selection; }
    void SetSelectedRange(KitRange range) { m_Selection = Cut(range); }

    void SetTextColor(KitRange range, std::optional<KitColor> color);
    void SetBackgroundColor(KitRange range, std::optional<KitColor> color);
    KitTextAttributes AttributesAt(long lPlace) const;

    virtual void insertNewline() { InsertText(u"\n"); }
    virtual void didChangeText() {}               // called after each edit by the user and each InsertText
    virtual void textDidBeginEditing() {}         // called before the first key
    void keyDown(KitEvent const& event) override; // text, return, delete and arrows
    void mouseDown(KitEvent const& event) override;

    KitScrollView* EnclosingScrollView() const;
    KitUndoManager& Undo() { return m_Undo; }
    long NumberOfLines() const; // 1 for an empty text
    double ContentHeight() const { return double(NumberOfLines()) * font.LineHeight(); }

    KitFont font; // for the whole text
    // Only stored, for a program that shows the text
    struct TStyle
    {
        double tabInterval = 0.0;
        KitFont typingFont;
        double typingTabInterval = 0.0;
        bool rich = true, findBar = false, incrementalSearch = false, fontPanel = true, undo = true;
        bool dashSubstitution = true, quoteSubstitution = true, smartInsertDelete = true;
        KitSize containerSize{ 0.0, 0.0 }, maxSize{ 0.0, 0.0 };
        bool containerTracksWidth = true, containerTracksHeight = false, resizesHorizontally = false;
    } style;

private:
    KitRange Cut(KitRange range) const;
    template <class F> void Change(KitRange range, F&& change);
    void Split(long lPlace);
    void Move(KitEvent const& event);

    std::u16string m_sText;
    KitRange m_Selection;
    std::map<long, KitTextAttributes> m_Runs{ { 0, {} } }; // by their start
    KitUndoManager m_Undo;
    bool m_bEditing = false;
};

// Draws beside the text of its scroll view
class KitRulerView : public KitView
{
public:
    using KitView::KitView;
    KitScrollView* ScrollView() const { return m_pScrollView; }
    double thickness = 16.0;
    KitWeak<KitView> clientView;
    bool clipsToBounds = false;

private:
    friend class KitScrollView;
    KitScrollView* m_pScrollView = nullptr;
};

class KitScrollView : public KitView
{
public:
    explicit KitScrollView(KitRect const& frame = {}) : KitView(frame) {}
    ~KitScrollView() override { SetVerticalRuler(nullptr); }
    void SetDocumentView(KitTextView* pView);
    KitTextView* DocumentView() const { return m_pDocument; }

    double VisibleTop() const;       // points from the document's top
    double VerticalScroller() const; // 0: top, 1: end; also 1 if everything is visible
    void SetVerticalScroller(double dValue);
    void ScrollToEnd() { SetVerticalScroller(1.0); }

    KitRulerView* VerticalRuler() const { return m_pRuler.Get(); }
    void SetVerticalRuler(KolxRef<KitRulerView> pRuler);
    void MakeVerticalRuler() { SetVerticalRuler(rulerFactory ? rulerFactory() : KitNew<KitRulerView>()); }

    std::function<KolxRef<KitRulerView>()> rulerFactory;
    bool rulersVisible = false, hasHorizontalScroller = false;
    double lineScroll = 10.0;

private:
    double Beyond() const; // height of the document that doesn't fit into the view

    KitWeak<KitTextView> m_pDocument;
    KolxRef<KitRulerView> m_pRuler;
    double m_dTop = 0.0;
};
}
