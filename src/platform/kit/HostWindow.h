#pragma once

class KitView;
class KitWindow;
class KitWindowDelegate;

// Editors that stand in a window of the host's. It puts the "view" of the notification into one with its "title"; when
// the user shuts it, it is only hidden.
KitWindow* KitShowInHostWindow(char const* pNotification, char const* pTitle, KitView* pView,
                               KitWindowDelegate* pDelegate); // null when no host has answered
void KitCloseHostWindow(KitView* pView);                      // for good
