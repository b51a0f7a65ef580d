/*
 * Implements controls whose value is a text: numbers are parsed from it on reading and turned into
 * text on writing. Clicks update a button's state first and then run the action, so the action
 * sees the new state. Menus own their items, while the pointers back from item to menu and from
 * submenu to item are plain and get cleared when the link ends.
 */
#include "platform/kit/Controls.h"
#include <algorithm>
#include <charconv>
#include <cmath>

inline namespace vxdsp {

void KitControl::SetStringValue(std::string sValue)
{
    m_sValue = std::move(sValue);
    SetNeedsDisplay();
}

double KitControl::DoubleValue() const
{
    const std::string sValue = StringValue();
    char const *p = sValue.data(), *const pEnd = p + sValue.size();
    // std::from_chars accepts neither leading blanks nor a plus sign. It stops at the first
    // character that doesn't fit, so "+12.5 dB" reads as 12.5, and text without a number as 0.
    while (p < pEnd && (*p == ' ' || *p == '\t' || *p == '+'))
        ++p;
    double dValue = 0.0;
    return std::from_chars(p, pEnd, dValue).ec == std::errc() && std::isfinite(dValue) ? dValue : 0.0;
}
// Clamped before the cast, which is undefined for values outside int.
int KitControl::IntValue() const { return int(std::clamp(DoubleValue(), -2147483648.0, 2147483647.0)); }

template <class T> static std::string ShortestText(T value)
{
    // std::to_chars writes the shortest text that reads back as the same value, so T matters: 0.1f
    // gives "0.1", but more digits once widened to double.
    char aText[64];
    return std::string(aText, std::to_chars(aText, std::end(aText), value).ptr);
}
void KitControl::SetFloatValue(float fValue) { SetStringValue(ShortestText(fValue)); }
void KitControl::SetDoubleValue(double dValue) { SetStringValue(ShortestText(dValue)); }

void KitControl::SendAction()
{
    // Keeps the control alive should the action drop the last other reference to it.
    const KolxRef<KitControl> pKept(this);
    if (const auto f = action; f && enabled) // a copy, because the action may give the control another one
        f(this);
}

void KitButton::SetState(int iState)
{
    m_iState = iState;
    SetNeedsDisplay();
}

void KitButton::Click()
{
    if (!enabled)
        return;
    if (kind == kCheckbox)
        SetState(m_iState == 0);
    if (kind == kRadio) {
        // Turns off all radio buttons in the same superview, this one included, before it goes on.
        if (Superview())
            for (auto const& pView : Superview()->Subviews())
                if (auto* const p = dynamic_cast<KitButton*>(pView.Get()); p && p->kind == kRadio)
                    p->SetState(0);
        SetState(1);
    }
    SendAction();
}

KitMenuItem::~KitMenuItem()
{
    if (m_pSubmenu)
        m_pSubmenu->m_pSuperItem = nullptr;
}
KitMenuItem* KitMenuItem::ParentItem() const { return m_pMenu ? m_pMenu->SuperItem() : nullptr; }
void KitMenuItem::SetSubmenu(KolxRef<KitMenu> pMenu)
{
    if (m_pSubmenu)
        m_pSubmenu->m_pSuperItem = nullptr;
    m_pSubmenu = std::move(pMenu);
    if (m_pSubmenu)
        m_pSubmenu->m_pSuperItem = this;
}

KitMenu::~KitMenu() { RemoveAllItems(); }
KitMenuItem* KitMenu::AddItem(std::string sTitle, long lTag)
{
    m_vItems.push_back(KitNew<KitMenuItem>(std::move(sTitle), lTag));
    m_vItems.back()->m_pMenu = this;
    return m_vItems.back().Get();
}
void KitMenu::RemoveAllItems()
{
    // An item can outlive the menu if others hold it, so it mustn't keep a pointer to it.
    for (auto const& pItem : m_vItems)
        pItem->m_pMenu = nullptr;
    m_vItems.clear();
}
long KitMenu::IndexOf(std::string const& sTitle) const
{
    const auto it = std::find_if(m_vItems.begin(), m_vItems.end(), [&](auto const& p) { return p->title == sTitle; });
    return it == m_vItems.end() ? -1 : it - m_vItems.begin();
}

KitMenuItem* KitPopUpButton::AddItem(std::string sTitle, long lTag)
{
    KitMenuItem* const pItem = m_pMenu->AddItem(std::move(sTitle), lTag);
    // The first item added becomes the selection.
    if (NumberOfItems() == 1)
        m_lSelected = 0;
    return pItem;
}
void KitPopUpButton::RemoveAllItems()
{
    m_pMenu->RemoveAllItems();
    m_lSelected = -1;
}

void KitSlider::SetStringValue(std::string sValue)
{
    KitControl::SetStringValue(std::move(sValue));
    // Text within the range stays as given; with a range of 1 to 10, "12" is replaced by "10".
    const float fValue = FloatValue(), fInside = std::min(std::max(fValue, minValue), maxValue);
    if (fInside != fValue)
        KitControl::SetStringValue(ShortestText(fInside));
}
}
