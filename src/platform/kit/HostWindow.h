#pragma once

inline namespace vxdsp {

class KitView;
class KitWindow;
class KitWindowDelegate;

// For editors in a window of the host's. The host puts the "view" of the notification into a window with its "title".
// When the user closes the window, it is only hidden.
KitWindow* KitShowInHostWindow(char const* pNotification, char const* pTitle, KitView* pView,
                               KitWindowDelegate* pDelegate); // null if no host has answered
void KitCloseHostWindow(KitView* pView);                      // closes the window for good
}
