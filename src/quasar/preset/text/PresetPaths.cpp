/*
 * Lists the files that a preset refers to and points it to new places for them. FilesOf pairs each
 * path with a function that replaces it; getAllFilePaths uses the paths alone, while
 * setAllFilePaths looks each one up among the old paths and calls its function. Both hold
 * m_EditMutex throughout, because these functions keep pointers to zones and references to strings
 * of the preset. Two helpers at the end split a preset's path into folders and test its location.
 */
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include <algorithm>
#include <functional>
#include <map>

namespace QuasarSharedLib2 {

namespace {
// A file that the preset uses: its path, and the function that replaces it by a file at another place
struct FileReference
{
    std::string m_sPath;
    std::function<bool(std::string const& sNew)> m_Replace; // false: it couldn't be loaded
};
}

// Before a sound's name changes, which all who play it share: if other songs do, this preset's zones get a copy
static void SeparateFromOthers(QuasarPreset& preset, QuasarZone const& zone, std::string const& sNewName)
{
    AudioAsset const* const pAsset = zone.audioAsset.get();
    if (pAsset->getUseCount() == 1)
        return;
    std::vector<QuasarZone*> vZones;
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(preset, s, [&](QuasarZone& other) {
            if (other.audioAsset.get() == pAsset)
                vZones.push_back(&other);
        });
    // If 3 users face 3 zones of this preset, nobody else has the sound and it can be renamed in
    // place. With 4 users, the 3 zones move to one common copy, so they go on sharing among
    // themselves.
    if (pAsset->getUseCount() == int(vZones.size()))
        return;
    AudioAssetManager& assets = *preset.getShellInterface()->getAudioAssetManager();
    const AudioAssetRef copy = assets.copyAudioAsset(zone.audioAsset, sNewName);
    for (QuasarZone* p : vZones)
        p->setAudioAsset(copy);
}

static std::vector<FileReference> FilesOf(QuasarPreset& preset, bool bRenameOnly)
{
    const bool bSampleInstrument = preset.getShellInterface()->getPlugInSubID() == kSampleInstrument;
    std::vector<FileReference> vFiles;
    const auto add = [&](std::string const& sPath, auto&& replace) {
        // An empty path is left out, so setAllFilePaths doesn't count it as a file without a new
        // place.
        if (!sPath.empty())
            vFiles.push_back({ sPath, replace });
    };
    const auto store = [](std::string& s) {
        // The function refers to the preset's own string, so it must not be called after that
        // string is gone.
        return [&s](std::string const& sNew) {
            s = sNew;
            return true;
        };
    };
    for (int s = 0; s < kQuasarSources; ++s) {
        if (bSampleInstrument)
            add(preset.sources[s].File, store(preset.sources[s].File));
        for (int z = 0; z < preset.numZones[s]; ++z) {
            QuasarZone* pZone = findZone(preset, s, z);
            if (!pZone)
                continue;
            add(pZone->audioAsset ? pZone->audioAsset->getFilename() : "", [=, &preset](std::string const& sNew) {
                // In this branch only the name changes and no audio is read. SeparateFromOthers
                // has to come first, or the new name would reach other songs too.
                if (bRenameOnly || pZone->audioAsset->hasFlag(AudioAsset::kNotSaved)) { // there is no file yet
                    SeparateFromOthers(preset, *pZone, sNew);
                    pZone->setFilename(sNew);
                    return true;
                }
                std::string sPath = sNew;
                VXFSUtils::resolvePath(sNew, sPath, false, true, true, 0);
                VXFSUtils::makePathAbsolute(sPath);
                std::vector<AudioAssetRef> vWholeFiles;
                const bool bLoaded = loadZoneAudioData(preset, *pZone, s, sPath, sPath, vWholeFiles, {});
                // The analysis and the partial weights are brought up to date even if the load
                // failed; the caller learns of the failure from bLoaded alone.
                updateFormantAnalysis(preset, s);
                pZone->forgetPartialWeights(); // they belong to the sound that was there until now
                return bLoaded;
            });
            if (!bSampleInstrument)
                continue;
            add(preset.getQsaSourceFilename(s, z), [=, &preset](std::string const& sNew) {
                SeparateFromOthers(preset, *pZone, {});
                preset.setQsaSourceFilename(s, z, sNew);
                return true;
            });
            add(pZone->sourceFilename, store(pZone->sourceFilename));
        }
    }
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int i = 0; i < kQuasarRackSlots; ++i)
            if (ConvolutionWaveformInfo const* pInfo = preset.getConvolutionWaveformInfo(r, i); pInfo && pInfo->m_Asset)
                add(pInfo->m_Asset->getFilename(), [=, &preset, info = *pInfo](std::string const& sNew) {
                    if (!bRenameOnly)
                        return preset.convolutionWaveformLoad(r, i, sNew, info.m_sReference);
                    AudioAssetManager& assets = *preset.getShellInterface()->getAudioAssetManager();
                    // The slot is asked again at the time of the call instead of relying on pInfo.
                    // If it is empty by then, there is nothing to rename and the answer is still
                    // true.
                    if (ConvolutionWaveformInfo* const p = preset.getConvolutionWaveformInfo(r, i))
                        p->m_Asset = assets.copyAudioAsset(p->m_Asset, sNew); // others keep the old name
                    return true;
                });
    return vFiles;
}

void QuasarPreset::getAllFilePaths(std::vector<std::string>& vPaths)
{
    const std::lock_guard edit(m_EditMutex); // an import may replace the zones
    // The flag makes no difference here, because no replacing function is called. Paths are
    // appended to vPaths, and a file that two zones use appears twice.
    for (FileReference& file : FilesOf(*this, true))
        vPaths.push_back(std::move(file.m_sPath));
}

bool QuasarPreset::setAllFilePaths(std::vector<std::string> const& vNew, std::vector<std::string> const& vOld,
                                   bool bRenameOnly)
{
    const std::lock_guard edit(m_EditMutex);
    // The list is complete before the first replacement, so each lookup uses the path from before.
    // Exchanging a and b therefore works.
    const std::vector<FileReference> vFiles = FilesOf(*this, bRenameOnly);
    std::map<std::string, std::string> moved; // by path: hosts aren't told of all files
    // Entries beyond the shorter list are ignored. If an old path occurs twice, emplace keeps the
    // first: a, a with b, c moves a to b.
    for (size_t i = 0; i < std::min(vNew.size(), vOld.size()); ++i)
        moved.emplace(vOld[i], vNew[i]);
    bool bAll = true;
    for (FileReference const& file : vFiles) {
        const auto it = moved.find(file.m_sPath);
        // A path that isn't in the map gives false, and one that stays the same counts as done
        // without a call. &= doesn't stop at a failure, so the remaining files still get their
        // turn.
        bAll &= it != moved.end() && (it->second == it->first || file.m_Replace(it->second));
    }
    return bAll;
}

void QuasarPreset::parsePresetPath(std::string const& sPath, std::string& sName, std::string& sParent,
                                   std::string& sGrandparent, std::string& sRoot)
{
    sName = VXPathUtils::nameFromPath(sPath);
    std::string sRest = VXPathUtils::deleteLastPathComponent(sPath);
    // "/Presets/Bass/Deep/Sub" gives the parent "Deep", the grandparent "Bass" and the root
    // "/Presets". With "/Bass/Sub" the loop ends early, and grandparent and root keep what the
    // caller had in them.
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
    // Without system features the answer is false.
    return pFeatures && (pFeatures->isInFactoryLocation(sPath, eType) || pFeatures->isInLegacyLocation(sPath, eType));
}
}
