/*
 * Plays the user of an editor in tests: clicks, drags, menu choices, text entry and key presses go
 * to the views as events or as the calls that such an act would cause. Mouse positions are given
 * in the view's own coordinates and converted on the way. Choose and EditText return false when
 * the control refuses, so a test can check that too. CTestEditorHost stands in for the host and
 * opens a window for each view that a plug-in announces by notification.
 */
#pragma once
#include "platform/Collections.h"
#include "platform/Notifications.h"
#include "platform/kit/Controls.h"
#include "platform/kit/TextView.h"
#include <initializer_list>

// Acts on views as their user does. What they put off runs with MainLoop::Advance.

inline void ClickAt(KitView* pView, double x, double y)
{
    KitPoint at{ x, y };
    // Stops before the topmost view, whose own frame is not added. A click at (3, 4) in a view at
    // (10, 20), whose parent at (5, 5) lies in the topmost view, lands at (18, 29).
    for (KitView const* p = pView; p->Superview(); p = p->Superview()) {
        at.x += p->Frame().x;
        at.y += p->Frame().y;
    }
    pView->mouseDown({ KitEvent::kMouseDown, at });
    pView->mouseUp({ KitEvent::kMouseUp, at });
}
inline void Click(KitView* pView)
{
    if (auto* const pButton = dynamic_cast<KitButton*>(pView))
        pButton->Click();
    else
        ClickAt(pView, pView->Frame().width / 2, pView->Frame().height / 2);
}
inline void Drag(KitView* pView, KitPoint from, KitPoint to)
{
    for (KitView const* p = pView; p->Superview(); p = p->Superview())
        for (KitPoint* const pPoint : { &from, &to }) {
            pPoint->x += p->Frame().x;
            pPoint->y += p->Frame().y;
        }
    // The mouse goes to the end in a single step, so a view sees one drag event and no places in
    // between.
    pView->mouseDown({ KitEvent::kMouseDown, from });
    pView->mouseDragged({ KitEvent::kMouseDragged, to });
    pView->mouseUp({ KitEvent::kMouseUp, to });
}

// An item of the menu, or one of its submenu. False when there is none, or the user can't choose it.
inline bool Choose(KitPopUpButton* pButton, char const* pTitle, char const* pSubTitle = nullptr)
{
    // The action may make the editor drop its button, which is still needed until the end.
    const KolxRef<KitPopUpButton> pKept(pButton);
    const long lItem = pButton->Menu()->IndexOf(pTitle);
    // The index is not checked here, so ItemAt has to give null for a title that IndexOf did not
    // find.
    KolxRef<KitMenuItem> pItem(pButton->ItemAt(lItem));
    if (pItem && pSubTitle)
        pItem = KolxRef<KitMenuItem>(pItem->Submenu() ? pItem->Submenu()->ItemAt(pItem->Submenu()->IndexOf(pSubTitle))
                                                      : nullptr);
    if (!pButton->enabled || !pItem || !pItem->enabled)
        return false;
    // With a submenu the button's own selection stays as it was; the item's action has to do the
    // rest.
    if (!pSubTitle)
        pButton->SelectItemAtIndex(lItem);
    // An item's own action goes first; the button's is sent just for items without one.
    if (const auto action = pItem->action)
        action(pItem.Get());
    else
        pButton->SendAction();
    return true;
}

inline bool EditText(KitTextField* pField, char const* pText)
{
    const KolxRef<KitTextField> pKept(pField);
    if (!pField->enabled || !pField->textShouldBeginEditing())
        return false;
    pField->textDidBeginEditing();
    pField->SetStringValue(pText);
    // When the field refuses to end, the new text is already in it, but no action has been sent.
    if (!pField->textShouldEndEditing())
        return false;
    pField->textDidEndEditing();
    pField->SendAction();
    return true;
}

inline void Press(KitView* pView, KitKey eKey, unsigned uModifiers = 0)
{
    pView->keyDown({ KitEvent::kKeyDown, {}, eKey, u"", uModifiers });
}
inline void Press(KitView* pView, char16_t c, unsigned uModifiers = 0)
{
    pView->keyDown({ KitEvent::kKeyDown, {}, KitKey::Character, std::u16string(1, c), uModifiers });
}
inline void TypeText(KitView* pView, char const* pText)
{
    // Goes by UTF-16 units, so a character beyond the first 65536 arrives as two presses.
    for (char16_t c : UTF16FromUTF8(pText))
        if (c == u'\n')
            Press(pView, KitKey::Return);
        else
            Press(pView, c);
}

// A host that shows the editors that plug-ins ask it to
class CTestEditorHost
{
public:
    CTestEditorHost()
    {
        for (char const* pName :
             { "jsMidiOpenScriptEditorNotification", "openGenericScriptedInstrumentEditorNotification" })
            KolxNotificationCenter::Default().AddObserver(this, pName, nullptr, [this](Notification const& news) {
                // A notification whose object is no KitView opens nothing and isn't counted.
                if (auto* const pView = dynamic_cast<KitView*>(
                        static_cast<KolxObject*>(const_cast<void*>(news.userInfo->Get("view"))))) {
                    auto const* const pTitle = KolxCast<__KolxString>(news.userInfo->Get("title"));
                    m_pLastWindow = KitWindow::Open(KolxStringUTF8(pTitle), pView);
                    ++m_iOpened;
                }
            });
    }
    ~CTestEditorHost() { KolxNotificationCenter::Default().RemoveObserver(this); }
    // The observers hold this object's address, so a copy would have none of its own.
    CTestEditorHost(const CTestEditorHost&) = delete;

    KitWeak<KitWindow> m_pLastWindow;
    int m_iOpened = 0;
};
