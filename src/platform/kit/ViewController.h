#pragma once
#include "platform/kit/View.h"

class __KolxBundle;

// Owns a view, which its layout makes when somebody first asks for it
class KitViewController : public KitObject
{
public:
    explicit KitViewController(char const* pLayoutName = "", __KolxBundle const* = nullptr) : m_sLayout(pLayoutName) {}
    KitView* View();
    bool IsViewLoaded() const { return bool(m_pView); }
    virtual long long PlugInUserID() const { return 0; } // 0: none

protected:
    virtual void awakeFromNib() {} // every view is there
    virtual void viewDidLoad() {}

private:
    std::string m_sLayout;
    KolxRef<KitView> m_pView;
};

// A layout fills the controller's view, and connects what stands in it to the controller. An unknown name leaves the
// view empty.
using KitLayout = void (*)(KitViewController& controller, KitView& view);
bool KitRegisterLayout(char const* pName, KitLayout pLayout);
