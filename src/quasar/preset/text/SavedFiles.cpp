/*
 * Fills one record per zone or impulse response with the path the text will name, the path to read
 * from, the path to write to, and whether to convert the file or keep it in memory.
 * computeSavedFile creates the record and passes analyses to computeSavedQsaFile and samples to
 * computeSavedSampleFile, which use the location tests to choose between keeping a file and
 * copying it. The text gets its names from these records through referenceFilename and
 * referenceOriginFilename, so the records must exist first. m_AnalysisFiles is shared by all zones
 * of a save and keeps the names of different analyses apart.
 */
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "platform/SongFiles.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include "quasar/preset/zones/QuasarZone.h"

// Which files are saved with a preset, under which names and where. Nothing is written here.
namespace QuasarSharedLib2 {

static constexpr char kNativeExtension[] = "caf";

static std::string Join(std::string const& sFolder, std::string const& s)
{
    return VXPathUtils::addPathComponent(sFolder, s);
}

static std::string FolderOf(std::string const& sPath) { return VXPathUtils::deleteLastPathComponent(sPath); }
static bool Exists(std::string const& sPath) { return !sPath.empty() && CFileRef(sPath.c_str()).Exists(); }

// Changes only the name, such as "Warm.wav" to "Warm.caf". The data is converted only if the
// record's convert flag is set as well.
static std::string InNativeFormat(std::string const& sPath)
{
    return VXPathUtils::addFilenameExtension(VXPathUtils::deleteFilenameExtension(sPath), kNativeExtension);
}

static bool IsNative(std::string const& sPath)
{
    return VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath), { kNativeExtension }, false);
}

// --- Places

bool QuasarSaveManager::isSavedFileInDataDir(std::string const& sPath) const { return FolderOf(sPath) == m_sDataDir; }

bool QuasarSaveManager::isInFactorySampleDir(std::string const& sPath) const
{
    // Without features nothing counts as factory content. In ZPM mode the library folder counts
    // too.
    return m_pFeatures && ((m_uZPMMode && QuasarSystemFeatures::isPathInDir(sPath, m_sLibraryDir)) ||
                           m_pFeatures->isInFactoryLocation(sPath, kContentSamples));
}

// Presets that outlive this process mustn't need files on the clipboard. Steps of the undo history don't outlive it.
bool QuasarSaveManager::isOnlyOnClipboard(std::string const& sPath) const
{
    return m_pFeatures && !hasFlag(kSaveFlagEmbedAnalysisOnly) && m_pFeatures->isInClipboard(sPath);
}

// Tells whether a file may stay where it is. Strict means that only the data folder will do, or a
// factory folder when saving factory content. Otherwise a file may stay anywhere unless samples
// are to be copied, and then factory files may still stay if they needn't be included.
bool QuasarSaveManager::isSavedFileInCorrectLocation(std::string const& sPath, bool bStrict) const
{
    // Tested before the clipboard, so a file in the data folder is accepted whatever else is true
    // of it.
    if (isSavedFileInDataDir(sPath))
        return true;
    if (isOnlyOnClipboard(sPath))
        return false;
    if (bStrict)
        return isFactorySave() && isInFactorySampleDir(sPath);
    if (!hasFlag(kSaveFlagCopySamples))
        return true;
    return !hasFlag(kSaveFlagIncludeFactoryAssets) &&
           (isInFactorySampleDir(sPath) || m_pPreset->isInFactoryOrLegacyLocation(sPath, kContentPresets));
}

// --- Records

std::shared_ptr<QuasarSavedFile> QuasarSaveManager::getSavedFile(int iFirst, int iSecond, bool bZone) const
{
    // The first index is checked before it selects a list. A zone that has no record yet lies past
    // the end of its list and gives null, as does a gap in it.
    if (iFirst < 0 || iSecond < 0 || iFirst >= (bZone ? kQuasarSources : kQuasarRacks) ||
        size_t(iSecond) >= (bZone ? m_aZoneFiles[iFirst].size() : size_t(kQuasarRackSlots)))
        return nullptr;
    return bZone ? m_aZoneFiles[iFirst][size_t(iSecond)] : m_aEffectFiles[iFirst][iSecond];
}

// The first call for a place decides. Later calls return the same record, whatever arguments they
// pass, so a file isn't renamed twice during a save.
std::shared_ptr<QuasarSavedFile> QuasarSaveManager::computeSavedFile(int iFirst, int iSecond, bool bZone,
                                                                     AudioAssetRef const& asset,
                                                                     std::string const& sOrigin,
                                                                     std::string const& sZoneName,
                                                                     std::string const& sRememberedName)
{
    if (std::shared_ptr<QuasarSavedFile> pFile = getSavedFile(iFirst, iSecond, bZone))
        return pFile;

    std::shared_ptr<QuasarSavedFile> pSame;
    const auto look = [&](std::shared_ptr<QuasarSavedFile> const& p) {
        // Only records that don't point to another are taken. sameAs therefore never forms a
        // chain, and referenceFilename needs to follow it just once.
        if (!pSame && p && p->asset == asset && !p->sameAs)
            pSame = p;
    };
    const bool bMissing = asset && asset->hasFlag(AudioAsset::kMissing);
    // Zones that play the same asset share one file, unless files are embedded, when each zone
    // gets its own. Missing assets and impulse responses aren't shared either.
    if (asset && !bMissing && bZone && !hasFlag(kSaveFlagEmbedFiles))
        for (const auto& vFiles : m_aZoneFiles)
            for (const auto& p : vFiles)
                look(p);

    const auto pFile = std::make_shared<QuasarSavedFile>();
    QuasarSavedFile& file = *pFile;
    file.asset = asset;
    file.assetFilename = asset ? asset->getFilename() : std::string();
    file.originPath = sOrigin;
    // Zone numbers are one higher than the preset's index, so number 0 has no index to ask with.
    if (bZone && iSecond > 0)
        file.qsaSourcePath = m_pPreset->getQsaSourceFilename(iFirst, iSecond - 1);
    file.sourceIndex = iFirst;
    file.zoneNumber = iSecond;
    file.isImpulseResponse = !bZone;
    file.sameAs = pSame;
    // Stored before the early returns below, so that missing, shared and text-only files are found
    // by the next call too.
    if (bZone) {
        if (m_aZoneFiles[iFirst].size() <= size_t(iSecond)) // a zone was added meanwhile
            m_aZoneFiles[iFirst].resize(size_t(iSecond) + 1);
        m_aZoneFiles[iFirst][size_t(iSecond)] = pFile;
    } else
        m_aEffectFiles[iFirst][iSecond] = pFile;
    if (bMissing && m_uZPMMode)
        addValidationWarning("References a missing file " + file.assetFilename, true);
    // These records get no paths to read or write. They keep the asset's present filename, which
    // the text then names unless sameAs leads to another record.
    if (!asset || bMissing || pSame || hasFlag(kSaveFlagTextOnly))
        return pFile;

    // From here on, sourcePath keeps the file to read, while assetFilename may still change to the
    // name that goes into the text.
    file.sourcePath = file.assetFilename;
    if (!bZone) { // impulse responses stay where they are
        // In ZPM mode a converted copy is written each time, but assetFilename still holds the old
        // name, which referenceTo translates later.
        if (m_uZPMMode) {
            file.targetPath = convertFactoryPathForZPM(InNativeFormat(file.assetFilename), file.sourcePath);
            file.needsSave = file.convert = true;
        }
        return pFile;
    }
    SourceSettings const& source = m_pPreset->sources[iFirst];
    const bool bAnalysis = asset->getType() == kAssetAnalysis;
    // An analysis plays only if its source uses it, for additive resynthesis or for spectral data.
    const bool bPlays = (source.AdOn && source.AdMode == kAdditiveResynthesis) ||
                        (source.SpOn && m_pPreset->hasSpectralData(iFirst)),
               bHasFile = !asset->hasFlag(AudioAsset::kNotSaved) && !asset->hasFlag(AudioAsset::kEdited);
    // An analysis that doesn't play isn't worth a copy if its file is up to date and in an
    // acceptable place. If it was edited or never saved, the file can't stand in for it.
    if (bAnalysis && !bPlays && bHasFile &&
        (m_uZPMMode || file.sourcePath.empty() || isSavedFileInCorrectLocation(file.sourcePath, false)))
        return pFile; // the file stays where it is
    // Done before the two calls below, since they test this path. In the data folder it counts as
    // well placed, so an analysis that was saved before can keep the remembered name.
    if (hasFlag(kSaveFlagUseZoneSampleName) && !sRememberedName.empty())
        file.assetFilename = Join(m_sDataDir, VXPathUtils::lastPathComponent(sRememberedName));
    bAnalysis ? computeSavedQsaFile(file, sZoneName) : computeSavedSampleFile(file, sZoneName);
    return pFile;
}

// --- Analysis files

void QuasarSaveManager::computeSavedQsaFile(QuasarSavedFile& file, std::string const& sZoneName)
{
    const std::string sOld = file.assetFilename;
    bool bStrict = true;
    // An edited analysis is held to the strict rule, because its old file no longer has the right
    // content. Unedited ones may stay in place if the flag says so, or if they are factory files
    // that needn't be included.
    if (!file.asset->hasFlag(AudioAsset::kEdited)) {
        if (hasFlag(kSaveFlagKeepAnalysisInPlace))
            bStrict = false;
        else if (!hasFlag(kSaveFlagIncludeFactoryAssets))
            bStrict = !isInFactorySampleDir(sOld) && !m_pPreset->isInFactoryOrLegacyLocation(sOld, kContentPresets);
    }
    bool bNewName =
        file.asset->hasFlag(AudioAsset::kNotSaved) || sOld.empty() || !isSavedFileInCorrectLocation(sOld, bStrict);
    // Under the strict rule an existing file falls through and is written again under its old
    // name. The same happens if the file has vanished from its place.
    if (!bNewName && Exists(sOld)) {
        // In host projects a file from an Autosave folder isn't relied on, but gets a new name and
        // is written again.
        if (m_eMode == kSaveModeHostProject && !hasFlag(kSaveFlagUseZoneSampleName) &&
            sOld.find("/Autosave/") != sOld.npos)
            bNewName = true;
        else if (!bStrict && !m_uZPMMode)
            return; // the file is used where it is
        else if (!bStrict)
            bNewName = true;
    }
    // A new name is built from the parts, with the zone's name looked up if the caller passed
    // none.
    if (bNewName)
        computeQsaFilename(file, sZoneName.empty() ? m_pPreset->getZoneNameForAudioAsset(file.asset) : sZoneName);
    else if (file.asset->hasFlag(AudioAsset::kEdited)) // others may still play the old file
        file.assetFilename = ownFilename(sOld, file.asset.get());
    file.needsSave = true;
    // With kSaveFlagEmbedFiles alone, only analyses bound for the data folder stay in memory.
    // Those bound for factory folders are still written as files.
    file.inMemory = hasFlag(kSaveFlagEmbedFiles) &&
                    (hasFlag(kSaveFlagEmbedAnalysisOnly) || isSavedFileInDataDir(file.assetFilename));
    file.targetPath = m_uZPMMode ? convertFactoryPathForZPM(file.assetFilename, sOld) : file.assetFilename;

    // Needs targetPath, because originals are put into the folder of the analysis.
    file.originTargetPath = targetForOrigin(file, file.originPath);
    if (m_pPreset->getPlugInSubID() == kSampleInstrument && Exists(file.qsaSourcePath)) {
        file.qsaSourceTargetPath = targetForOrigin(file, file.qsaSourcePath);
        // The zone's origin and the source of its analysis may have the same file name and go to
        // the same folder. The prefix keeps them apart: "Warm.wav" becomes "Pad-Warm.wav".
        if (!file.qsaSourceTargetPath.empty() && !file.originPath.empty() && !m_bNameFromTime)
            file.qsaSourceTargetPath =
                Join(FolderOf(file.qsaSourceTargetPath),
                     m_sSaveName + "-" + VXPathUtils::lastPathComponent(file.qsaSourceTargetPath));
    }
}

// Lists what the analysis contains and its source also uses, in the fixed order A, S, F. Partials
// and spectral frames with both parts switched on give "AS", but with the spectral part off just
// "A".
static std::string ContentLetters(AudioAsset& asset, SourceSettings const& source)
{
    QuasarAudioLib2::QsaFile const* pQsa = asset.getQsa();
    std::string s;
    if (!pQsa)
        return s;
    if (source.AdOn && source.AdMode > 0 && pQsa->additiveData->numPartials > 0)
        s += 'A';
    if (source.SpOn && pQsa->spectralData->getNumFrames() > 0)
        s += 'S';
    if (source.FmtAOn && !pQsa->formantEnvelope.empty() && pQsa->formantEnvelope.getNumValuesPerPoint() > 0)
        s += 'F';
    return s;
}

// Zones change places and files keep their names, so another zone's file may have the number of this zone
std::string QuasarSaveManager::ownFilename(std::string const& sPath, AudioAsset const* pAsset)
{
    // Filled by the first call of a save. emplace keeps an entry that is already there, which is
    // why the order of the two passes decides who owns a name.
    if (m_AnalysisFiles.empty())
        for (const bool bEdited : { false, true }) // a file belongs to the zone whose analysis wasn't edited
            for (int s = 0; s < kQuasarSources; ++s)
                forEachZone(*m_pPreset, s, [=, this](QuasarZone const& zone) {
                    if (zone.getQsa() && zone.audioAsset->hasFlag(AudioAsset::kEdited) == bEdited)
                        m_AnalysisFiles.emplace(zone.audioAsset->getFilename(), zone.audioAsset.get());
                });
    const std::string sStem = VXPathUtils::deleteFilenameExtension(sPath),
                      sExtension = VXPathUtils::filenameExtension(sPath);
    std::string s = sPath;
    // emplace either reserves the name or returns its present owner, and the loop ends once the
    // owner is this asset. If another asset has "Warm.qsa", this one tries "Warm_2.qsa", then
    // "Warm_3.qsa". Only names within this save are compared, not files on the disk.
    for (int n = 2; m_AnalysisFiles.emplace(s, pAsset).first->second != pAsset; ++n)
        s = VXPathUtils::addFilenameExtension(sStem + "_" + std::to_string(n), sExtension);
    return s;
}

void QuasarSaveManager::computeQsaFilename(QuasarSavedFile& file, std::string const& sZoneName)
{
    const std::string sContent = ContentLetters(*file.asset, m_pPreset->sources[file.sourceIndex]);
    // Back from the zone number to the preset's index, so number 0 becomes -1.
    const int iIndex = file.zoneNumber - 1;
    std::string sFolder = m_sDataDir, sName = m_sSaveName, sZone = sZoneName;
    if (isFactorySave()) {
        static constexpr char kNoSource[] = "EditorData";
        std::string const& sSource = file.asset->getQsa()->sourceFilename;
        // A factory analysis goes next to its sample if that is factory content itself, otherwise
        // into the category's Custom folder.
        sFolder = sSource != kNoSource && isInFactorySampleDir(sSource)
                      ? FolderOf(sSource)
                      : Join(m_pFeatures->directoryForFactoryContent(kContentSamples), m_sCategoryDir + "/Custom");
        (sZone == kNoSource ? sZone : sName).clear();
    } else if (m_pPreset->getPlugInSubID() != kSampleInstrument && (m_uZPMMode || isInFactorySampleDir(m_sDataDir)))
        sName.clear();
    // Without a preset name there is no source letter or number either, so two zones called "Warm"
    // would get the same name. ownFilename makes the second one "Warm-AS_2.qsa".
    file.assetFilename =
        ownFilename(Join(sFolder, constructQsaFilename(sName, fileNameFrom(sZone), sContent, file.sourceIndex, iIndex)),
                    file.asset.get());
}

// --- Samples

std::string QuasarSaveManager::targetForOrigin(QuasarSavedFile const& file, std::string const& sPath) const
{
    // An empty result means that no copy is made, and referenceOriginFilename then names the
    // original path.
    if (sPath.empty() || isSavedFileInCorrectLocation(sPath, false) || !MayJoinSong(sPath.c_str()))
        return {};
    const std::string sTarget = Join(FolderOf(file.targetPath), VXPathUtils::lastPathComponent(sPath));
    return hasFlag(kSaveFlagConvertSamples) && !IsNative(sTarget) ? InNativeFormat(sTarget) : sTarget;
}

void QuasarSaveManager::computeSavedSampleFile(QuasarSavedFile& file, std::string const& sZoneName)
{
    // Samples that were made from another file are named after their zone: "Pad-Warm", or just
    // "Warm" if the name comes from the time. Folder and extension stay the same.
    if (!file.originPath.empty() && !sZoneName.empty() && isNamedByFile()) {
        const std::string sName = fileNameFrom(m_bNameFromTime ? sZoneName : m_sSaveName + "-" + sZoneName);
        const std::string sExtension = VXPathUtils::filenameExtension(file.assetFilename);
        file.assetFilename = Join(FolderOf(file.assetFilename),
                                  sExtension.empty() ? sName : VXPathUtils::addFilenameExtension(sName, sExtension));
    }
    if (m_uZPMMode) {
        const std::string sNative = InNativeFormat(file.assetFilename);
        file.targetPath = convertFactoryPathForZPM(sNative, file.sourcePath);
        long lModified = 0;
        // Written only if the target can't be found or is older than the asset, so files that are
        // up to date aren't converted again.
        file.needsSave = file.convert = !VXFSUtils::fileSizeAndTimes(file.targetPath, nullptr, nullptr, &lModified) ||
                                        file.asset->getFileTime() > lModified;
        if (file.needsSave)
            file.originTargetPath = targetForOrigin(file, file.originPath);
        return;
    }
    // Host projects refer to samples where they are, except those that exist only on the
    // clipboard. Samples in an acceptable place stay there as well.
    if ((m_eMode == kSaveModeHostProject && !isOnlyOnClipboard(file.assetFilename)) ||
        isSavedFileInCorrectLocation(file.assetFilename, isFactorySave())) {
        // Takes back the new name from above, since no file with that name will be written.
        file.assetFilename = file.sourcePath;
        return;
    }
    const bool bConvert = hasFlag(kSaveFlagConvertSamples) && !IsNative(file.assetFilename);
    // A factory file with the same content is used instead of another copy. Samples that need
    // converting are left out, since their copy will have different content.
    if (!bConvert && isFactorySave())
        if (VXDirEntry const* pSame = VXDirEntry::findFirstIdenticalFile(file.sourcePath, m_vFactoryFiles)) {
            file.sourcePath = file.assetFilename = pSame->fullPath;
            return;
        }
    file.assetFilename = Join(m_sDataDir, VXPathUtils::lastPathComponent(file.assetFilename));
    if (bConvert)
        file.assetFilename = InNativeFormat(file.assetFilename);
    // The sample already is the file it would be copied to, so there is nothing to write.
    if (file.assetFilename == file.sourcePath)
        return;
    file.needsSave = true;
    file.convert = bConvert;
    // Samples stay in memory only for zone numbers above 0, and not if just the analyses are to be
    // embedded.
    file.inMemory = hasFlag(kSaveFlagEmbedFiles) && file.zoneNumber > 0 && !hasFlag(kSaveFlagEmbedAnalysisOnly);
    file.targetPath = file.assetFilename;
    file.originTargetPath = targetForOrigin(file, file.originPath);
}

// --- Names of the files in the text

std::string QuasarSaveManager::referenceTo(std::string const& sPath, bool bInMemory)
{
    if (sPath.empty())
        return sPath;
    // In ZPM mode, files from elsewhere are named as if they were in the factory sample folder.
    // Only the last component of their path is kept.
    if (m_uZPMMode && !isInFactorySampleDir(sPath))
        return convertSavedFilename(
            Join(m_pFeatures->directoryForFactoryContent(kContentSamples), VXPathUtils::lastPathComponent(sPath)));
    // Warnings don't change the reference. A file in memory isn't looked for on the disk, as it
    // needn't be there.
    if (hasFlag(kSaveFlagValidate) && !m_uZPMMode) {
        if (!isInFactorySampleDir(sPath))
            addValidationWarning("Audio file " + sPath + " is not in a factory location");
        else if (!bInMemory && !QuasarSystemFeatures::doesPathExist(sPath, true))
            addValidationWarning("Audio file " + sPath + " does not exist");
    }
    return convertSavedFilename(sPath);
}

std::string QuasarSaveManager::referenceFilename(std::shared_ptr<QuasarSavedFile> const& pFile)
{
    if (!pFile)
        return {};
    // A zone that shares a file has no paths of its own to write, so both the name and the memory
    // flag come from the record it points to.
    QuasarSavedFile const& file = pFile->sameAs ? *pFile->sameAs : *pFile;
    return referenceTo(file.assetFilename, file.inMemory);
}

std::string QuasarSaveManager::referenceOriginFilename(std::shared_ptr<QuasarSavedFile> const& pFile)
{
    // Names the copy of the original if one is to be made, otherwise the original itself.
    return !pFile ? std::string()
                  : referenceTo(pFile->originTargetPath.empty() ? pFile->originPath : pFile->originTargetPath, false);
}
}
