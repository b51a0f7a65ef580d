#pragma once
#include "platform/Bundles.h"
#include <string>

inline namespace vxdsp {

// The names of a side chain in the host's menus. Either both are set or none.
struct TSideChainTexts
{
    explicit TSideChainTexts(std::string const& sPlugIn) // the plug-in's name in the library's texts
    {
        auto const *const pMenu = VXLocalizedKolxString((sPlugIn + "SideChainMenuName").c_str()),
                          *const pItem = VXLocalizedKolxString((sPlugIn + "SideChainDefaultItemName").c_str());
        if (pMenu && pItem) {
            m_sMenu = pMenu->Text();
            m_sItem = pItem->Text();
        }
    }
    std::string m_sMenu, m_sItem;
};
}
