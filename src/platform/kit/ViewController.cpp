/*
 * Keeps layouts by name and builds a controller's view on the first call of View, running the
 * layout before the two hooks.
 */
#include "platform/kit/ViewController.h"
#include <map>

inline namespace vxdsp {

static std::map<std::string, KitLayout>& Layouts()
{
    static std::map<std::string, KitLayout> s_Layouts;
    return s_Layouts;
}

bool KitRegisterLayout(char const* pName, KitLayout pLayout)
{
    Layouts()[pName] = pLayout;
    return true;
}

KitView* KitViewController::View()
{
    if (!m_pView) {
        // Set before layout and hooks run, so that a call of View from them returns this view
        // instead of building again.
        m_pView = KitNew<KitView>(KitRect{ 0.0, 0.0, 640.0, 480.0 });
        if (const auto it = Layouts().find(m_sLayout); it != Layouts().end())
            it->second(*this, *m_pView);
        awakeFromNib();
        viewDidLoad();
    }
    return m_pView.Get();
}
}
