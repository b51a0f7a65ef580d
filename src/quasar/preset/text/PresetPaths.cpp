#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"

namespace QuasarSharedLib2 {

void QuasarPreset::parsePresetPath(std::string const& sPath, std::string& sName, std::string& sParent,
                                   std::string& sGrandparent, std::string& sRoot)
{
    sName = VXPathUtils::nameFromPath(sPath);
    std::string sRest = VXPathUtils::deleteLastPathComponent(sPath);
    for (std::string* pFolder : { &sParent, &sGrandparent }) {
        if (sRest.empty() || sRest == "/")
            return;
        *pFolder = VXPathUtils::lastPathComponent(sRest);
        sRest = VXPathUtils::deleteLastPathComponent(sRest);
    }
    sRoot = sRest;
}

bool QuasarPreset::isInFactoryOrLegacyLocation(std::string const& sPath, ContentType eType) const
{
    QuasarSystemFeatures const* pFeatures = const_cast<QuasarPreset*>(this)->getShellInterface()->getSystemFeatures();
    return pFeatures && (pFeatures->isInFactoryLocation(sPath, eType) || pFeatures->isInLegacyLocation(sPath, eType));
}
}
