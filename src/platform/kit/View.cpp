/*
 * Keeps the tree of views and the list of open windows. A superview retains its subviews, while
 * the pointer back to it is bare and is cleared when either side leaves or dies. Only the root of
 * a tree knows its window, so Window climbs up to it. Moves change the tree first and then call
 * the hooks, the one for the superview before the one for the window. Events climb from view to
 * superview until an override keeps them.
 */
#include "platform/kit/View.h"
#include "platform/Forever.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

inline namespace vxdsp {

KitObject::KitObject() : m_pSelf(std::make_shared<KitObject*>(this))
{
#ifdef VXDSP_DEBUG
    if (!IsMainThread()) {
        std::fprintf(stderr, "views belong on the main thread\n");
        std::abort();
    }
#endif
}

KitView::~KitView()
{
    for (auto const& pView : m_vSubviews)
        pView->m_pSuperview = nullptr;
}

void KitView::SetFrame(KitRect const& frame)
{
    m_Frame = frame;
    SetNeedsDisplay();
}

KitPoint KitView::ConvertPointFromWindow(KitPoint point) const
{
    // Stops at the root without subtracting its origin. A view at (10, 5) in one at (100, 50)
    // below the root turns (120, 60) into (10, 5).
    for (KitView const* p = this; p->m_pSuperview; p = p->m_pSuperview) {
        point.x -= p->m_Frame.x;
        point.y -= p->m_Frame.y;
    }
    return point;
}

KitWindow* KitView::Window() const
{
    KitView const* p = this;
    while (p->m_pSuperview)
        p = p->m_pSuperview;
    return p->m_pWindow;
}

void KitView::TellMovedToWindow()
{
    viewDidMoveToWindow();
    // A copy, since a hook may add or remove subviews, which would invalidate the loop; it also
    // retains them meanwhile.
    const auto vSubviews = m_vSubviews;
    for (auto const& pView : vSubviews)
        pView->TellMovedToWindow();
}

void KitView::Leave()
{
    KitView* const pOld = std::exchange(m_pSuperview, nullptr);
    if (pOld)
        std::erase_if(pOld->m_vSubviews, [this](auto const& p) { return p.Get() == this; });
}

void KitView::AddSubview(KitView* pView)
{
    if (!pView)
        return;
    // Leave may drop the last reference to the view.
    const KolxRef<KitView> pKept(pView);
    // Read before Leave, which cuts the way to the old window; moves within one window don't call
    // the window hook.
    KitWindow* const pWindow = pView->Window();
    pView->Leave();
    pView->m_pSuperview = this;
    m_vSubviews.push_back(pKept);
    SetNeedsDisplay();
    pView->viewDidMoveToSuperview();
    if (Window() != pWindow)
        pView->TellMovedToWindow();
}

void KitView::RemoveFromSuperview()
{
    if (!m_pSuperview)
        return;
    const KolxRef<KitView> pKept(this);
    const bool bHadWindow = Window() != nullptr;
    m_pSuperview->SetNeedsDisplay();
    Leave();
    viewDidMoveToSuperview();
    if (bHadWindow)
        TellMovedToWindow();
}

void KitView::RemoveAllSubviews()
{
    while (!m_vSubviews.empty())
        m_vSubviews.back()->RemoveFromSuperview();
}

KitView* KitView::ViewWithTag(long lTag)
{
    if (tag == lTag)
        return this;
    for (auto const& pView : m_vSubviews)
        if (KitView* const p = pView->ViewWithTag(lTag))
            return p;
    return nullptr;
}

KitCanvas KitView::Display()
{
    KitCanvas canvas;
    // Cleared before drawing, so that a request made by drawRect itself survives.
    m_bNeedsDisplay = false;
    drawRect(canvas, Bounds());
    return canvas;
}

void KitView::mouseDown(KitEvent const& event)
{
    if (m_pSuperview)
        m_pSuperview->mouseDown(event);
}
void KitView::mouseDragged(KitEvent const& event)
{
    if (m_pSuperview)
        m_pSuperview->mouseDragged(event);
}
void KitView::mouseUp(KitEvent const& event)
{
    if (m_pSuperview)
        m_pSuperview->mouseUp(event);
}
void KitView::keyDown(KitEvent const& event)
{
    if (m_pSuperview)
        m_pSuperview->keyDown(event);
}

// Windows

static std::vector<KolxRef<KitWindow>>& Windows()
{
    static TForever<std::vector<KolxRef<KitWindow>>> s_vWindows;
    return *s_vWindows;
}
std::vector<KolxRef<KitWindow>> const& KitWindow::All() { return Windows(); }

KitWindow* KitWindow::Open(char const* pTitle, KitView* pContent)
{
    KitWindow* const pWindow = new KitWindow(pTitle, pContent);
    Windows().push_back(KolxAdopt(pWindow));
    pContent->TellMovedToWindow();
    return pWindow;
}

KitWindow::KitWindow(char const* pTitle, KitView* pContent) : m_sTitle(pTitle ? pTitle : ""), m_pContent(pContent)
{
    m_pContent->m_pWindow = this;
}
KitWindow::~KitWindow() { m_pContent->m_pWindow = nullptr; }

void KitWindow::MakeKeyAndOrderFront()
{
    m_bVisible = true;
    if (delegate)
        delegate->windowDidBecomeKey(this);
}

void KitWindow::Close()
{
    // Keeps this object alive while the list drops its reference and the delegate runs.
    const KolxRef<KitWindow> pKept(this);
    if (delegate && m_bVisible)
        delegate->windowWillClose(this);
    m_bVisible = false;
    if (releasedWhenClosed)
        std::erase_if(Windows(), [this](auto const& p) { return p.Get() == this; });
}
}
