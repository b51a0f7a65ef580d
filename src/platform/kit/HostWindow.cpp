/*
 * Shows an editor's view in a window that a host supplies in answer to a notification, and closes
 * that window again.
 */
#include "platform/kit/HostWindow.h"
#include "platform/Notifications.h"
#include "platform/kit/View.h"

inline namespace vxdsp {

KitWindow* KitShowInHostWindow(char const* pNotification, char const* pTitle, KitView* pView,
                               KitWindowDelegate* pDelegate)
{
    // The window is looked up right after posting, so a host has to answer during the post. A view
    // that still has its window skips this and is just brought to the front.
    if (!pView->Window()) {
        const auto pInfo = KolxAdopt(__KolxDictionary::CreateMutable());
        pInfo->Set("view", pView);
        pInfo->Put("title", KolxStringCreate(pTitle));
        KolxNotificationCenter::Default().Post(pNotification, nullptr, pInfo.Get());
    }
    KitWindow* const pWindow = pView->Window();
    if (pWindow) {
        pWindow->releasedWhenClosed = false;
        pWindow->delegate = pDelegate;
        pWindow->MakeKeyAndOrderFront();
    }
    return pWindow;
}

void KitCloseHostWindow(KitView* pView)
{
    if (KitWindow* const pWindow = pView->Window()) {
        pWindow->releasedWhenClosed = true;
        pWindow->Close();
    }
}
}
