/*
 * Converts between the three forms of a file parameter: a number in a list, a name, and the thing
 * loaded from it. setIntViaFileList turns a number into a name for setParamString, and
 * placeInFileList finds the number of a name. setStringParamValue sends a text to the loader for
 * its id; for a module's picker, PickModule finds the file and lets loadModule fill the selected
 * module. Lists hold names without extension, while names set from a number carry one. Zones are
 * reached under m_EditMutex, texts in storage records under m_Mutex.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "platform/Paths.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

// Parameters that name a file. Hosts and editors see them as the number of a file in a list; setting them loads the
// file.
namespace QuasarSharedLib2 {

static bool IsPicker(int id) { return id >= kEffectFileFactory && id <= kModArpFileUser; }
static bool IsUserPicker(int id) { return id >= kEffectFileUser && id <= kModArpFileUser; }

std::string resourceFolder(ResourceType eType)
{
    const std::string sFolder = QuasarSystemFeatures::subdirectoryForResourceType(eType, false);
    return sFolder.empty() ? "" : VXPathUtils::addPathComponent("Quasar/Libraries", sFolder);
}

// The first extension listed for a type counts as its own, with the dot added here; empty if the
// type has none.
std::string resourceExtension(ResourceType eType)
{
    std::vector<std::string> vExtensions;
    QuasarSystemFeatures::fileExtensionsForResourceType(eType, vExtensions);
    return vExtensions.empty() ? "" : "." + vExtensions[0];
}

std::string userLibraryFolder(QuasarPreset& preset, std::string const& sKind)
{
    QuasarSystemFeatures const* pSystem = preset.getShellInterface()->getSystemFeatures();
    return pSystem ? pSystem->getUserLibraryPath(sKind) : std::string();
}

// Numbers outside the list and empty entries are ignored, so choosing the empty last entry loads
// nothing.
void QuasarPreset::setIntViaFileList(QuasarParamID id, int iIndex, bool bWithPrefix)
{
    const ResourceType eType = fileListParamToResourceType(id);
    std::vector<std::string> const* pFiles =
        eType == kNumResourceTypes ? nullptr : getShellInterface()->getResourceFileList(eType, IsUserPicker(id));
    if (!pFiles || iIndex < 0 || iIndex >= int(pFiles->size()) || (*pFiles)[iIndex].empty())
        return;
    // The entry "Bass/Deep" becomes that path plus the extension; with a prefix, the type's folder
    // under Quasar/Libraries goes in front.
    const std::string sName =
        VXPathUtils::addPathComponent(bWithPrefix ? resourceFolder(eType) : std::string(), (*pFiles)[iIndex]);
    setParamString(id, sName + resourceExtension(eType), true, kSourceLibrary);
}

int QuasarPreset::getIntFromFileList(QuasarParamID id, bool bWithPrefix)
{
    std::string sName;
    getStringParamValue(id, &sName);
    return placeInFileList(id, std::move(sName), bWithPrefix);
}

// The number of a file in the parameter's list. If it isn't there: the last entry, if that is empty, or else the first.
int QuasarPreset::placeInFileList(QuasarParamID id, std::string sFile, bool bWithPrefix)
{
    const ResourceType eType = fileListParamToResourceType(id);
    std::vector<std::string> const* pFiles =
        eType == kNumResourceTypes ? nullptr : getShellInterface()->getResourceFileList(eType, IsUserPicker(id));
    if (!pFiles || pFiles->empty())
        return 0;
    // In a list of 5 entries with an empty one at the end, this is 4.
    const int iNone = pFiles->back().empty() ? int(pFiles->size()) - 1 : 0;
    if (sFile.empty())
        return iNone;
    // isPathWithinDirectory gives the length of the part to cut off, and 0 for a name outside the
    // folder, which then stays whole.
    if (bWithPrefix)
        sFile.erase(0, VXPathUtils::isPathWithinDirectory(sFile, resourceFolder(eType)));
    const auto it = std::find(pFiles->begin(), pFiles->end(), VXPathUtils::deleteFilenameExtension(sFile));
    return it == pFiles->end() ? iNone : int(it - pFiles->begin());
}

std::string* moduleName(QuasarPreset& preset, ResourceType eType)
{
    // Has to come before currentModule, whose default would answer for the arpeggiator. The result
    // points into the preset, at the module selected now, so it must be fetched again after the
    // selection changes.
    if (eType == kNumResourceTypes)
        return nullptr;
    const int i = currentModule(preset, eType);
    switch (eType) {
    case kResourceEffects: return &preset.effectPresetPaths[i];
    case kResourceLfo: return &preset.lfos[i].presetName;
    case kResourceAhdsr: return &preset.ahdsrs[i].presetName;
    case kResourceMseg: return &preset.msegs[i].presetName;
    case kResourceSequencer: return &preset.sequencers[i].presetName;
    case kResourceEnvFollow: return &preset.envFollowers[i].presetName;
    case kResourceModMap: return &preset.modMaps[i].presetName;
    case kResourceArp: return &preset.arpPresetNames[i];
    default: return nullptr;
    }
}

static std::string* PickedName(QuasarPreset& preset, int id) // null: not a picker
{
    return IsPicker(id) ? moduleName(preset, fileListParamToResourceType(id)) : nullptr;
}

// Labels that hosts read while another sound loads; null: another parameter
static CSharedText* LabelOf(QuasarPreset& preset, int id)
{
    return id >= kCont1Lbl && id <= kXy2yLbl  ? &preset.labels[id - kCont1Lbl]
           : id >= kPad1Lbl && id <= kPad8Lbl ? &preset.PadLbl[id - kPad1Lbl]
                                              : nullptr;
}

bool QuasarPreset::getStringParamValue(QuasarParamID id, std::string* pValue)
{
    // The special ids come first; pValue is left alone whenever the answer is false.
    if (std::string const* pName = PickedName(*this, id)) {
        *pValue = *pName;
        return true;
    }
    if (CSharedText const* pLabel = LabelOf(*this, id)) {
        *pValue = *pLabel;
        return true;
    }
    if (id == kLfoShape) {
        const CStoreLock lock(m_Mutex);
        *pValue = lfos[std::clamp<int>(LfoCur, 0, kQuasarModulators - 1)].shapePath;
        return true;
    }
    if (id == kZnFile || id == kZnFileSrc) {
        // Held until the zone's name is copied, so that an edit can't replace the zone in between.
        const std::lock_guard edit(m_EditMutex);
        const auto pZone = getCurrentZone();
        if (pZone)
            *pValue = id == kZnFileSrc ? pZone->sourceFilename : getZoneAudioFilename(SCur, currentZones[SCur]);
        return bool(pZone);
    }
    // The type is checked before the record is used, because the cast below is only right for
    // parameters of text.
    QuasarParamStorage const* pStorage = getParameterType(id) == kParamText ? getParamStorageRecord(id) : nullptr;
    if (!pStorage || !pStorage->m_pStorage)
        return false;
    const CStoreLock lock(m_Mutex);
    *pValue = *static_cast<std::string const*>(pStorage->m_pStorage);
    return true;
}

// The folder with the presets of a kind of module
static std::string ModuleFolder(QuasarPreset& preset, ResourceType eType, bool bUser)
{
    if (bUser)
        return userLibraryFolder(preset, QuasarSystemFeatures::subdirectoryForResourceType(eType, true));
    // resolveResourcePath reports an error by a nonzero result; PickModule takes the empty folder
    // as a reason to stop.
    std::string sFolder;
    return preset.getShellInterface()->resolveResourcePath(resourceFolder(eType), sFolder, false, false) ? std::string()
                                                                                                         : sFolder;
}

// Loads a preset of a module by its name in the library. Names come from presets, too, so they can't lead out of it
static void PickModule(QuasarPreset& preset, QuasarParamID id, std::string const& sName)
{
    const std::string sFolder = ModuleFolder(preset, fileListParamToResourceType(id), IsUserPicker(id));
    // Dots in the name are resolved before the test, so a name such as "../Other/File" ends
    // outside the folder and is refused without a message.
    const std::string sPath = VXPathUtils::simplifyPath(VXPathUtils::addPathComponent(sFolder, sName));
    if (sFolder.empty() || !VXPathUtils::isPathWithinDirectory(sPath, sFolder))
        return;
    // loadModule clears the name on success, so it is set afterwards. A failed load keeps the old
    // one.
    if (loadModule(preset, fileListParamToResourceType(id), sPath))
        *PickedName(preset, id) = sName;
}

void QuasarPreset::setStringParamValue(QuasarParamID id, std::string const& sText)
{
    const auto in = [id](int iFirst, int iLast) { return id >= iFirst && id <= iLast; };
    // Ids in a family go through the sources first: with four sources, kAFmtSS1 + 6 means source 6
    // % 4 = 2 and shape 6 / 4 = 1. This also needs each family to start a multiple of
    // kQuasarSources after kAAdShpe. For other ids the value means nothing and isn't used.
    const int iSource = (id - kAAdShpe) % kQuasarSources; // all families below begin with source A
    QuasarShellInterface& shell = *getShellInterface();
    float fPeak;
    if (in(kAAdShpe, kDAdShpe))
        loadAdditiveShape(iSource, sText);
    else if (in(kAAdAmpS, kDAdAmpS))
        loadAdditiveAmpOption(iSource, sText);
    else if (in(kAAdPanS, kDAdPanS))
        loadAdditivePanOption(iSource, sText);
    else if (in(kAAdPitS, kDAdPitS))
        loadAdditivePitchOption(iSource, sText);
    else if (in(kAVAShpe, kDVAShpe)) {
        loadVAShape(iSource, sText);
        shell.broadcastParameterMenuItemsChange(kS1SourceFile + iSource);
        if (!shell.isValueBroadcastSuppressed())
            shell.requestParameterListRefresh();
    } else if (in(kANsShpe, kDNsShpe))
        loadNoiseShape(iSource, sText);
    else if (in(kASpAmpS, kDSpAmpS))
        loadSpectralAmpOption(iSource, sText);
    else if (in(kAGrWind, kDGrWind))
        loadGranularWindow(iSource, sText);
    else if (in(kAFmtSS1, kDFmtSS4))
        loadFormantShape(iSource, (id - kAFmtSS1) / kQuasarSources, sText);
    else if (id == kLfoShape)
        loadLfoShape(std::clamp<int>(LfoCur, 0, kQuasarModulators - 1), sText, fPeak);
    else if (CSharedText* pLabel = LabelOf(*this, id)) {
        const CStoreLock lock(m_Mutex);
        *pLabel = sText;
    } else if (IsPicker(id)) {
        PickModule(*this, id, sText);
        if (!shell.isValueBroadcastSuppressed())
            shell.requestParameterListRefresh();
    } else if (id == kZnFileSrc) {
        // Only the recorded name changes; no audio is loaded. kZnFile can be read but is ignored
        // here.
        const std::lock_guard edit(m_EditMutex);
        if (const auto pZone = getCurrentZone())
            pZone->sourceFilename = sText;
    } else if (id != kZnFile)
        if (QuasarParamStorage const* pStorage =
                getParameterType(id) == kParamText ? getParamStorageRecord(id) : nullptr)
            if (pStorage->m_pStorage) {
                // The copy is made before the lock and the old text is freed after it, because
                // sNew outlives the lock; inside, only a swap takes place. That keeps the time
                // under m_Mutex short.
                std::string sNew = sText;
                const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
                static_cast<std::string*>(pStorage->m_pStorage)->swap(sNew);
            }
}
}
