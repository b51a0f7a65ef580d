/*
 * Puts the samples and analyses of a preset on disk. saveAudio handles one saved file: it first
 * places the files that the sound came from with putFile, then writes the sound through saveSample
 * or saveQsa, and at last lets the zone or the asset refer to the new place. m_Copies remembers
 * where a source went, so a later request for it reuses the first copy. An analysis that gets
 * replaced first leaves its old content beside it under the ending .old, listed in m_vReplaced.
 * bringBackFiles moves these back after a failed save, while the destructor removes those that are
 * still listed.
 */
#include "platform/AudioContainer.h"
#include "platform/FileTools.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <filesystem>

// Writes the files that are saved with a preset. Existing files are never lost: another file of the same name stays,
// and each file is written beside its target first.
namespace QuasarSharedLib2 {

namespace fs = std::filesystem;

static bool MakeFolderOf(std::string const& sPath)
{
    // A path without a folder part counts as success, since there is nothing to create.
    const std::string sFolder = VXPathUtils::deleteLastPathComponent(sPath);
    return sFolder.empty() || VXFSUtils::createDirectory(sFolder, true);
}

// The name itself, or with "_2", "_3" and so on: the first that is free, or whose file is the same already
template <class IsSame> static std::string FreeName(std::string const& sPath, IsSame&& isSame, bool& bSame)
{
    // The number goes between stem and extension: if Kick.wav is taken by another sound,
    // Kick_2.wav is tried next.
    const std::string sStem = VXPathUtils::deleteFilenameExtension(sPath),
                      sExtension = VXPathUtils::filenameExtension(sPath);
    std::string s = sPath;
    std::error_code error;
    bSame = false;
    // symlink_status looks at the link itself, so a link whose target is gone still counts as a
    // taken name. After the loop, bSame is true if it stopped at a file with the same content, and
    // false if the name is free.
    for (int n = 2; fs::exists(fs::symlink_status(s, error)) && !(bSame = isSame(s)); ++n) {
        s = sStem + "_" + std::to_string(n);
        if (!sExtension.empty())
            s = VXPathUtils::addFilenameExtension(s, sExtension);
    }
    return s;
}

static bool HaveSameContent(std::string const& sA, std::string const& sB)
{
    std::error_code error;
    // Two links to one file are equal without reading them, as when an earlier save linked the
    // sample to its source.
    if (fs::equivalent(sA, sB, error))
        return true;
    // file_size sets error anew, so a failed equivalent doesn't matter below. If the size can't be
    // read, the files count as different and FreeName goes on to the next number.
    const uintmax_t uSize = fs::file_size(sB, error);
    const std::vector<VXDirEntry> vOther = { { "", sB, 0, uSize } };
    return !error && VXDirEntry::findFirstIdenticalFile(sA, vOther);
}

static bool Convert(std::string const& sSource, std::string const& sTo, AudioAsset* pAsset, bool bMono)
{
    const auto write = [&](QuasarAudioLib2::AudioFileTemplate<short> const& sound) {
        return sound.saveAsFormat(sTo, kAudioFileTypeNative, 16, bMono) == 0;
    };
    // A sample that is already loaded is written from memory. Without such an asset, as for the
    // origin files that saveAudio passes with nullptr, the source is read from disk.
    if (pAsset && pAsset->getType() == kAssetSample && pAsset->getSample())
        return write(*pAsset->getSample());
    QuasarAudioLib2::AudioFileTemplate<short> sound;
    return sound.load(sSource, 0, 2, 0, 0, false) && write(sound);
}

// sTarget is the wanted path on the way in and, after success, the path really used, which may
// have a number added. After false it mustn't be relied on.
bool QuasarSaveManager::putFile(std::string const& sSource, std::string& sTarget, bool bConvert, AudioAsset* pAsset)
{
    // A source that was placed before isn't written again, even if this request asks for another
    // name: the caller gets the first target.
    if (const auto i = m_Copies.find(sSource); i != m_Copies.end()) {
        sTarget = i->second;
        return true;
    }
    if (!MakeFolderOf(sTarget))
        return false;
    // This name is built before FreeName may change sTarget, so it stays right for the rename and
    // the delete below. The conversion has to exist before names are compared, because existing
    // files are compared with the converted content, not with the source.
    const std::string sConverted = sTarget + ".tmp";
    std::string const& sContent = bConvert ? sConverted : sSource;
    bool bSame = false;
    const bool bMono = m_uZPMMode && !m_pPreset->MobixStereoVoices;
    bool bDone = !bConvert || Convert(sSource, sConverted, pAsset, bMono);
    if (bDone) {
        sTarget = FreeName(
            sTarget, [&](std::string const& s) { return HaveSameContent(sContent, s); }, bSame);
        std::error_code error;
        if (bSame)
            bDone = true;
        else if (bConvert)
            fs::rename(sConverted, sTarget, error);
        else if (hasFlag(kSaveFlagLinkSamples))
            fs::create_symlink(sSource, sTarget, error);
        else {
            CFileReplacement copy(sTarget);
            bDone = VXFSUtils::copyFile(sSource, copy.Path()) && copy.Finish();
        }
        // Renaming and linking report through error, copying through bDone. Both must be good.
        bDone = bDone && !error;
    }
    // After a successful rename nothing is left under this name. Otherwise this removes a
    // conversion that failed or that turned out to be on disk already.
    if (bConvert)
        VXFSUtils::deleteFile(sConverted);
    // A failed source isn't remembered, so another file that needs it tries again.
    if (bDone)
        m_Copies[sSource] = sTarget;
    return bDone;
}

bool QuasarSaveManager::saveSample(QuasarSavedFile& file)
{
    if (file.inMemory) // the host copies the file
        return true;
    if (m_uZPMMode && !chooseReducedSample(file))
        file.convert = false;
    const bool bPut = putFile(file.sourcePath, file.targetPath, file.convert, file.asset.get());
    // After a failure the name falls back to the source, not to a target that wasn't written.
    file.assetFilename = bPut ? file.targetPath : file.sourcePath;
    return bPut;
}

static std::string BeforeIt(std::string const& sPath) { return sPath + ".old"; }

bool QuasarSaveManager::replaceQsa(QuasarSavedFile& file, std::string const& sData)
{
    const std::string sOld = BeforeIt(file.targetPath);
    std::error_code error;
    // A leftover from earlier must go first: neither the hard link nor the copy replaces an
    // existing file.
    fs::remove(sOld, error);
    // A hard link keeps the old content under a second name without copying it. The copy below is
    // for places where links aren't possible.
    fs::create_hard_link(file.targetPath, sOld, error);
    if (error)
        fs::copy_file(file.targetPath, sOld, error);
    // This is listed before the write, so bringBackFiles also covers a write that fails.
    if (!error) // else there was none
        m_vReplaced.emplace_back(file.targetPath, file.asset);
    return MakeFolderOf(file.targetPath) && ReplaceFileContent(file.targetPath, sData);
}

void QuasarSaveManager::bringBackFiles()
{
    std::error_code error;
    for (const auto& [sPath, asset] : m_vReplaced) {
        // The rename puts the old content over the new file and uses up the .old name. Clearing
        // the list afterwards leaves the destructor nothing to remove.
        fs::rename(BeforeIt(sPath), sPath, error);
        asset->setFlag(AudioAsset::kEdited, true); // the next try writes it again
    }
    m_vReplaced.clear();
}

// Whoever wants the old files back must call bringBackFiles before the manager goes, because their
// .old copies are deleted here.
QuasarSaveManager::~QuasarSaveManager()
{
    std::error_code error;
    for (const auto& [sPath, asset] : m_vReplaced)
        fs::remove(BeforeIt(sPath), error);
}

bool QuasarSaveManager::saveQsa(QuasarSavedFile& file, QuasarAudioLib2::QsaMarkers const* pMarkers)
{
    SourceSettings const& source = m_pPreset->sources[file.sourceIndex];
    QuasarAudioLib2::QsaFile const* pQsa = file.asset->getQsa();
    // The analysis names its source at the new place if that was put there, else at the old one.
    // saveAudio therefore places the source first and clears the target path if that fails.
    std::string const& sOrigin = file.qsaSourceTargetPath.empty() ? file.qsaSourcePath : file.qsaSourceTargetPath;
    // Everything, also what is off for the moment. Only small devices get no more than the source plays
    const bool bWhole = !m_uZPMMode, bOwnFile = file.targetPath == file.asset->getFilename();
    std::string sData = QuasarAudioLib2::WrittenBytes([&](QuasarAudioLib2::FileIO& io) {
        // For small devices AdOn alone isn't enough: with AdMode 0 that part is left out as well.
        return pQsa &&
               pQsa->save(io, sOrigin, pMarkers, bWhole || (source.AdOn && source.AdMode > 0), bWhole || source.SpOn,
                          bWhole || source.FmtAOn, m_uZPMMode ? m_pPreset->zpmMaxWrittenPartials(file.sourceIndex) : 0,
                          m_uZPMMode, m_uZPMMode && !m_pPreset->MobixStereoVoices);
    });
    // Empty data is a failure that ends here, before a file on disk is touched.
    if (sData.empty())
        return false;
    if (file.inMemory) {
        file.data = std::move(sData);
        return true;
    }
    // A factory save refers to an identical file in m_vFactoryFiles instead of writing another.
    if (isFactorySave())
        if (VXDirEntry const* pSame = VXDirEntry::findFirstIdenticalFile(sData.data(), sData.size(), m_vFactoryFiles)) {
            file.assetFilename = file.targetPath = pSame->fullPath;
            return true;
        }
    // This stays false when no free name is looked for, and the target is then replaced. Example
    // for a full save of a preset file without kSaveFlagPreventOverwrite: an analysis from a/x.qsa
    // going to b/x.qsa, where another one lies, becomes b/x_2.qsa, but going to a/x.qsa again it
    // replaces its own file.
    bool bSame = false;
    // Another sound's file stays: a song may play it, also when its preset is replaced
    if (m_eMode < kSaveModePresetFile || hasFlag(kSaveFlagPreventOverwrite) || (!m_uZPMMode && !bOwnFile))
        file.assetFilename = file.targetPath = FreeName(
            file.targetPath,
            [&](std::string const& s) {
                std::string sOther;
                return ReadFileContent(s, sOther) && sOther == sData;
            },
            bSame);
    if (bSame || replaceQsa(file, sData))
        return true;
    file.data = std::move(sData); // a host can keep the data instead
    return false;
}

// Whether other instances play this sound, too: their songs mustn't need this preset's files
bool QuasarSaveManager::isUsedElsewhere(AudioAssetRef const& asset) const
{
    // Counts the references that this save and its preset hold. With one zone and one file entry
    // that makes 2, so a use count of 3 means that somebody else has the sound. The asset comes by
    // reference and adds none. A new member that holds assets must be counted here too, or its
    // reference would look like another instance.
    int iHere = 0;
    for (const auto& vFiles : m_aZoneFiles)
        for (auto const& pFile : vFiles)
            iHere += pFile && pFile->asset == asset;
    for (auto const& replaced : m_vReplaced)
        iHere += replaced.second == asset;
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(*m_pPreset, s, [&](QuasarZone const& zone) { iHere += zone.audioAsset == asset; });
    return asset->getUseCount() > iHere;
}

bool QuasarSaveManager::saveAudio(std::shared_ptr<QuasarSavedFile> const& pFile,
                                  QuasarAudioLib2::QsaMarkers const* pMarkers)
{
    QuasarSavedFile& file = *pFile;
    // The entry that this one equals must have been saved before. Its new path is passed on to
    // this zone only if the asset has that name by now, which isn't so when references were left
    // alone.
    if (file.sameAs) {
        if (file.sameAs->saved && file.asset->getFilename() == file.sameAs->targetPath)
            m_pPreset->setZoneFilename(file.sourceIndex, file.zoneNumber - 1, file.sameAs->targetPath);
        return true;
    }
    if (!file.needsSave)
        return true;

    const bool bAnalysis = file.asset->getType() == kAssetAnalysis;
    bool bAll = true;
    // These come before the sound itself, because saveQsa writes the path of the source into the
    // analysis and putFile may still change that path. A failure here doesn't stop the sound from
    // being saved, but makes the result false.
    for (const auto& [pSource, pTarget] : { std::pair{ &file.originPath, &file.originTargetPath },
                                            std::pair{ &file.qsaSourcePath, &file.qsaSourceTargetPath } })
        if (!pTarget->empty() && *pTarget != *pSource &&
            !putFile(*pSource, *pTarget, hasFlag(kSaveFlagConvertSamples), nullptr)) {
            pTarget->clear(); // the text then names the file at its old place
            bAll = false;
        }
    file.saved = bAnalysis ? saveQsa(file, pMarkers) : saveSample(file);
    if (!file.saved)
        return false;
    if (m_uZPMMode) {
        unsigned long long ullSize = 0;
        VXFSUtils::fileSizeAndTimes(file.targetPath, &ullSize, nullptr, nullptr);
        m_llFileBytes += int64_t(ullSize);
        m_llMemory += estimateMemoryForZPM(file);
    }
    // Returning here leaves the file names and the flags of the asset as they were, so the preset
    // goes on playing from the old place.
    if (hasFlag(kSaveFlagKeepReferences) || (!file.isImpulseResponse && isUsedElsewhere(file.asset)))
        return bAll;

    if (file.asset->getFilename() != file.targetPath) {
        if (!file.isImpulseResponse && file.zoneNumber > 0)
            m_pPreset->setZoneFilename(file.sourceIndex, file.zoneNumber - 1, file.targetPath);
        else if (AudioAssetManager* pManager = m_pPreset->getShellInterface()->getAudioAssetManager())
            pManager->setAudioAssetFilename(file.asset, file.targetPath);
    }
    if (bAnalysis) {
        // The loaded analysis gets the same source path that saveQsa wrote into the file.
        if (!file.qsaSourceTargetPath.empty() && file.zoneNumber > 0)
            m_pPreset->setQsaSourceFilename(file.sourceIndex, file.zoneNumber - 1, file.qsaSourceTargetPath);
        if (!hasFlag(kSaveFlagEmbedAnalysisOnly)) { // otherwise the disk still has the old analysis
            file.asset->setFlag(AudioAsset::kNotSaved, false);
            file.asset->setFlag(AudioAsset::kEdited, false);
        }
    }
    return bAll;
}
}
