#pragma once
#include "platform/kit/View.h"

inline namespace vxdsp {

class __KolxBundle;

// Owns a view, which is made by its layout when it is first asked for
class KitViewController : public KitObject
{
public:
    explicit KitViewController(char const* pLayoutName = "", __KolxBundle const* = nullptr) : m_sLayout(pLayoutName) {}
    KitView* View();
    bool IsViewLoaded() const { return bool(m_pView); }
    virtual long long PlugInUserID() const { return 0; } // 0: none

protected:
    virtual void awakeFromNib() {} // called when all views exist
    virtual void viewDidLoad() {}

private:
    std::string m_sLayout;
    KolxRef<KitView> m_pView;
};

// Fills the controller's view, and connects its controls to the controller. A layout name that isn't registered leaves
// the view empty.
using KitLayout = void (*)(KitViewController& controller, KitView& view);
bool KitRegisterLayout(char const* pName, KitLayout pLayout);
}
