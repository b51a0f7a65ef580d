#pragma once
#include "platform/kit/View.h"
#include <cstdlib>
#include <functional>

inline namespace vxdsp {

// A view with a value that the user changes, and an action that is called afterwards. The value is stored as text; read
// as a number it is the number that the text begins with, or 0.
class KitControl : public KitView
{
public:
    using KitView::KitView;

    virtual std::string StringValue() const { return m_sValue; }
    virtual void SetStringValue(std::string sValue);
    int IntValue() const;
    float FloatValue() const { return float(DoubleValue()); }
    double DoubleValue() const;
    void SetIntValue(int iValue) { SetStringValue(std::to_string(iValue)); }
    void SetFloatValue(float fValue);
    void SetDoubleValue(double dValue);
    void SendAction(); // does nothing while the control is disabled

    std::function<void(KitControl*)> action;
    bool enabled = true, refusesFirstResponder = false;
    double fontSize = 13.0;
    KitColor textColor = KitColor::Text();
    std::optional<KitColor> backgroundColor, bezelColor, contentTintColor;

private:
    std::string m_sValue;
};

class KitTextField;
class KitTextFieldDelegate
{
public:
    virtual ~KitTextFieldDelegate() = default;
    virtual bool textShouldBeginEditing(KitTextField*) { return true; }
    virtual void textDidBeginEditing(KitTextField*) {}
    virtual bool textShouldEndEditing(KitTextField*) { return true; }
    virtual void textDidEndEditing(KitTextField*) {}
};

class KitTextField : public KitControl
{
public:
    using KitControl::KitControl;
    virtual bool textShouldBeginEditing() { return editable && (!delegate || delegate->textShouldBeginEditing(this)); }
    virtual void textDidBeginEditing()
    {
        if (delegate)
            delegate->textDidBeginEditing(this);
    }
    virtual bool textShouldEndEditing() { return !delegate || delegate->textShouldEndEditing(this); }
    virtual void textDidEndEditing()
    {
        if (delegate)
            delegate->textDidEndEditing(this);
    }

    KitTextFieldDelegate* delegate = nullptr; // not retained
    bool editable = true, bezeled = true, bordered = false, squareBezel = false;
};

class KitButton : public KitControl
{
public:
    enum EKind { kPush, kCheckbox, kRadio };
    explicit KitButton(EKind eKind = kPush, std::string sTitle = "", KitRect const& frame = {})
        : KitControl(frame), kind(eKind), title(std::move(sTitle))
    {}
    // The value of a button is its state
    int State() const { return m_iState; }
    void SetState(int iState);
    std::string StringValue() const override { return std::to_string(m_iState); }
    void SetStringValue(std::string sValue) override { SetState(std::atoi(sValue.c_str())); }
    void Click(); // acts like a click by the user; other radio buttons of the same view go off when this one goes on

    const EKind kind;
    std::string title;

private:
    int m_iState = 0;
};

class KitMenu;
class KitMenuItem : public KitObject
{
public:
    explicit KitMenuItem(std::string sTitle, long lTag = 0) : title(std::move(sTitle)), tag(lTag) {}
    ~KitMenuItem() override;
    KitMenu* Menu() const { return m_pMenu; }
    KitMenuItem* ParentItem() const; // the item that opens the submenu in which this one stands
    KitMenu* Submenu() const { return m_pSubmenu.Get(); }
    void SetSubmenu(KolxRef<KitMenu> pMenu);

    std::string title;
    long tag;
    bool enabled = true;
    std::function<void(KitMenuItem*)> action; // call it instead of the button's SendAction

private:
    friend class KitMenu;
    KitMenu* m_pMenu = nullptr;
    KolxRef<KitMenu> m_pSubmenu;
};

class KitMenu : public KitObject
{
public:
    ~KitMenu() override;
    KitMenuItem* AddItem(std::string sTitle, long lTag = 0);
    void RemoveAllItems();
    long Count() const { return long(m_vItems.size()); }
    KitMenuItem* ItemAt(long i) const { return i >= 0 && i < Count() ? m_vItems[i].Get() : nullptr; }
    long IndexOf(std::string const& sTitle) const; // -1: none
    KitMenuItem* SuperItem() const { return m_pSuperItem; }

private:
    friend class KitMenuItem;
    std::vector<KolxRef<KitMenuItem>> m_vItems;
    KitMenuItem* m_pSuperItem = nullptr;
};

// Shows the selected item of its menu. The first item that is added gets selected.
class KitPopUpButton : public KitControl
{
public:
    using KitControl::KitControl;
    KitMenu* Menu() const { return m_pMenu.Get(); }
    KitMenuItem* AddItem(std::string sTitle, long lTag = 0);
    void RemoveAllItems();
    long NumberOfItems() const { return m_pMenu->Count(); }
    KitMenuItem* ItemAt(long i) const { return m_pMenu->ItemAt(i); }
    void SelectItemAtIndex(long i) { m_lSelected = m_pMenu->ItemAt(i) ? i : -1; }
    void SelectItemWithTitle(std::string const& sTitle) { m_lSelected = m_pMenu->IndexOf(sTitle); }
    long IndexOfSelectedItem() const { return m_lSelected; } // -1: none
    KitMenuItem* SelectedItem() const { return m_pMenu->ItemAt(m_lSelected); }
    std::string TitleOfSelectedItem() const { return SelectedItem() ? SelectedItem()->title : std::string(); }
    std::string StringValue() const override { return TitleOfSelectedItem(); }
    void SetStringValue(std::string sValue) override { SelectItemWithTitle(sValue); }

private:
    KolxRef<KitMenu> m_pMenu = KitNew<KitMenu>();
    long m_lSelected = -1;
};

class KitSlider : public KitControl
{
public:
    using KitControl::KitControl;
    void SetStringValue(std::string sValue) override; // clipped to minValue and maxValue
    float minValue = 0.0f, maxValue = 1.0f;
};

class KitImageView : public KitControl
{
public:
    using KitControl::KitControl;
};
}
