#pragma once
#include "platform/KolxObject.h"
#include "platform/kit/Drawing.h"
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

// A user interface without a screen: views keep their state, drawing is recorded, and code that holds a view can act as
// its user. Everything here belongs on the main thread.

// Base of objects to which KitWeak can point
class KitObject : public KolxObject
{
protected:
    KitObject();
    ~KitObject() override { *m_pSelf = nullptr; }

private:
    template <class T> friend class KitWeak;
    std::shared_ptr<KitObject*> m_pSelf;
};

// Points to an object without retaining it; null once the object is gone
template <class T> class KitWeak
{
public:
    KitWeak() = default;
    KitWeak(T* p)
    {
        if (p)
            m_pSelf = p->m_pSelf;
    }
    KitWeak(const KolxRef<T>& ref) : KitWeak(ref.Get()) {}
    T* Get() const { return m_pSelf ? static_cast<T*>(*m_pSelf) : nullptr; }
    T* operator->() const { return Get(); }
    operator T*() const { return Get(); }

private:
    std::shared_ptr<KitObject*> m_pSelf;
};

template <class T, class... TArgs> KolxRef<T> KitNew(TArgs&&... args)
{
    return KolxAdopt(new T(std::forward<TArgs>(args)...));
}

enum class KitKey { Character, Return, Delete, Left, Right, Up, Down };
struct KitEvent
{
    enum EKind { kMouseDown, kMouseDragged, kMouseUp, kKeyDown };
    enum EModifier : unsigned { kShift = 1, kControl = 2, kOption = 4, kCommand = 8, kFunction = 16 };
    EKind kind = kKeyDown;
    KitPoint point; // in the window's coordinates
    KitKey key = KitKey::Character;
    std::u16string characters{};
    unsigned modifiers = 0;
    bool Has(unsigned uModifiers) const { return (modifiers & uModifiers) != 0; }
};

class KitWindow;

class KitView : public KitObject
{
public:
    explicit KitView(KitRect const& frame = {}) : m_Frame(frame) {}
    ~KitView() override;

    KitRect const& Frame() const { return m_Frame; } // in the superview's coordinates
    void SetFrame(KitRect const& frame);
    KitRect Bounds() const { return { 0.0, 0.0, m_Frame.width, m_Frame.height }; }
    KitPoint ConvertPointFromWindow(KitPoint point) const;

    KitView* Superview() const { return m_pSuperview; }
    std::vector<KolxRef<KitView>> const& Subviews() const { return m_vSubviews; } // the last one is on top
    void AddSubview(KitView* pView);                                              // removes it from its old superview
    void AddSubview(KolxRef<KitView> const& pView) { AddSubview(pView.Get()); }
    void RemoveFromSuperview();
    void RemoveAllSubviews();
    KitView* ViewWithTag(long lTag); // this view or one below it
    KitWindow* Window() const;

    void SetNeedsDisplay() { m_bNeedsDisplay = true; }
    bool NeedsDisplay() const { return m_bNeedsDisplay; }
    KitCanvas Display(); // draws the view, without its subviews

    virtual void drawRect(KitCanvas&, KitRect const&) {}
    // Events that a view doesn't handle go to its superview
    virtual void mouseDown(KitEvent const& event);
    virtual void mouseDragged(KitEvent const& event);
    virtual void mouseUp(KitEvent const& event);
    virtual void keyDown(KitEvent const& event);
    virtual void viewDidMoveToSuperview() {}
    virtual void viewDidMoveToWindow() {}

    long tag = 0;
    std::string identifier;
    bool hidden = false;

private:
    friend class KitWindow;
    void Leave();
    void TellMovedToWindow();

    KitRect m_Frame;
    KitView* m_pSuperview = nullptr;
    KitWindow* m_pWindow = nullptr; // only set for a content view
    std::vector<KolxRef<KitView>> m_vSubviews;
    bool m_bNeedsDisplay = true;
};

class KitWindowDelegate
{
public:
    virtual ~KitWindowDelegate() = default;
    virtual void windowWillClose(KitWindow*) {}
    virtual void windowDidBecomeKey(KitWindow*) {}
};

// The desktop retains each window from Open until it is closed for good
class KitWindow : public KitObject
{
public:
    static KitWindow* Open(char const* pTitle, KitView* pContent); // the window isn't in front yet
    static std::vector<KolxRef<KitWindow>> const& All();

    KitView* ContentView() const { return m_pContent.Get(); }
    std::string const& Title() const { return m_sTitle; }
    bool IsVisible() const { return m_bVisible; }
    void MakeKeyAndOrderFront();
    void Close(); // only hides it, unless releasedWhenClosed
    void MakeFirstResponder(KitView* pView) { m_pFirstResponder = pView; }
    KitView* FirstResponder() const { return m_pFirstResponder; }

    KitWindowDelegate* delegate = nullptr; // must remove itself before it is deleted
    bool releasedWhenClosed = true;

private:
    KitWindow(char const* pTitle, KitView* pContent);
    ~KitWindow() override;

    std::string m_sTitle;
    KolxRef<KitView> m_pContent;
    KitWeak<KitView> m_pFirstResponder;
    bool m_bVisible = false;
};
}
