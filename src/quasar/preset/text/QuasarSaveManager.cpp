/*
 * Prepares the saving of a preset and puts out the result at the end. The constructor settles
 * name, flags, data folder and category in this order, as later steps use what earlier ones left
 * in the members. finalise() then works on m_sText, the text gathered so far, and on m_aZoneFiles,
 * whose entries tell which files the host still has to get. These go into a chunk in front of the
 * text or into the host's dictionary, not both.
 */
#include "quasar/preset/text/QuasarSaveManager.h"
#include "platform/Bundles.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/text/QuasarSettingsLoader.h" // kMaxZones
#include <algorithm>
#include <ctime>

namespace QuasarSharedLib2 {

static std::string Join(std::string const& sFolder, std::string const& s)
{
    return VXPathUtils::addPathComponent(sFolder, s);
}

std::string QuasarSaveManager::fileNameFrom(std::string s)
{
    // Works on bytes. Without the cast, those from 0x80 on would be negative where char is signed
    // and count as control characters, which would spoil names in UTF-8.
    for (char& c : s)
        if (c == '/' || (unsigned char)c < ' ' || c == 0x7F)
            c = '_';
    // Replaces all dots at the front, so the result can't be a step up in the path: ../a becomes
    // ___a. An empty name stays empty.
    for (size_t i = 0; i < s.size() && s[i] == '.'; ++i)
        s[i] = '_';
    return s;
}

static std::string TimeAsName()
{
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char a[64];
    return std::string(a, std::strftime(a, sizeof a, "%Y-%m-%d_%H-%M", &local));
}

uint32_t QuasarSaveManager::defaultFlagsForMode(QuasarSaveMode eMode)
{
    // Relies on the order of the enum: the modes before kSaveModePresetFile save parts of a
    // preset, and their samples aren't converted.
    return eMode < kSaveModePresetFile ? kSaveFlagCopySamples : kSaveFlagCopySamples | kSaveFlagConvertSamples;
}

QuasarSaveMode QuasarSaveManager::settingsContextToSaveModeAndFlags(int iContext, uint32_t& uFlags)
{
    // The row is the number of the context. The flags are sums of QuasarSaveFlags: 0x118 is 0x100
    // + 0x10 + 0x8, so kSaveFlagNamedDataFolder, kSaveFlagPreventOverwrite and
    // kSaveFlagKeepAnalysisInPlace. If values in that enum change, these have to follow.
    static constexpr struct
    {
        QuasarSaveMode m_eMode;
        uint32_t m_uFlags;
    } kContexts[] = {
        { kSaveModeHostData, 0x118 },    { kSaveModePresetFile, 0x10248 }, { kSaveModeHostData, 0x118 },
        { kSaveModeHostFile, 0x10060 },  { kSaveModeHostPatch, 0x10061 },  { kSaveModeHostData, 0x118 },
        { kSaveModeHostProject, 0x808 }, { kSaveModeHostProject, 0x18 },   { kSaveModeHostProject, 0x30 },
        { kSaveModeHostProject, 0x18 },  { kSaveModeHostProject, 0x18 },   { kSaveModeHostProject, 0x18 },
        { kSaveModeHostProject, 0xB },   { kSaveModeHostProject, 0xB },    { kSaveModeHostData, 0x118 },
        { kSaveModeHostData, 0x118 },    { kSaveModePresetFile, 0x10260 },
    };
    // A number outside the table counts as context 0.
    const auto& context = kContexts[iContext >= 0 && iContext < int(std::size(kContexts)) ? iContext : 0];
    uFlags = context.m_uFlags;
    return context.m_eMode;
}

// The preset and its shell interface must not be null. The system features may be; the steps that
// need them are then left out.
QuasarSaveManager::QuasarSaveManager(std::string const& sPath, QuasarPreset* pPreset, QuasarSaveMode eMode,
                                     uint32_t uFlags)
    : m_pPreset(pPreset), m_pFeatures(pPreset->getShellInterface()->getSystemFeatures()), m_eMode(eMode),
      m_uFlags(uFlags), m_sPresetPath(sPath)
{
    m_sSaveName = fileNameFrom(isNamedByFile() ? VXPathUtils::nameFromPath(sPath) : pPreset->Name);
    if (m_sSaveName.empty()) {
        m_sSaveName = TimeAsName();
        m_bNameFromTime = true;
    }
    // Comes before the next steps because it can add flags that they ask for, such as
    // kSaveFlagNamedDataFolder for the folder and kSaveFlagFactoryFolder for isFactorySave().
    completeFlags();
    chooseDataDir();
    if (m_pFeatures && isFactorySave())
        listFactoryFiles();
    if (m_pFeatures && isNamedByFile())
        m_sCategoryDir = findCategory();
    // Zones count from 1, so 3 zones need the entries 0 to 3. A negative number counts as no
    // zones. Entry 0 thus exists in each list, and size() - 1 can't wrap further down.
    for (int s = 0; s < kQuasarSources; ++s)
        m_aZoneFiles[s].resize(size_t(std::max<int>(pPreset->numZones[s], 0)) + 1);
}

// Adds the flags that follow from the given ones, from what is saved, and from its place
void QuasarSaveManager::completeFlags()
{
    if (hasFlag(kSaveFlagEmbedAnalysisOnly))
        m_uFlags |= kSaveFlagEmbedFiles;
    if (hasFlag(kSaveFlagIncludeFactoryAssets))
        m_uFlags |= kSaveFlagCopySamples;
    if (m_pPreset->getPlugInSubID() == kSampleInstrument)
        m_uFlags |= kSaveFlagSampleInstrument;
    if (m_eMode >= kSaveModePresetFile && m_pPreset->hasNewEnvFollowers()) // parts of presets don't bring them along
        m_uFlags |= kSaveFlagNewEnvFollowers;
    // Stands after the first test, so a patch loses the flag even if kSaveFlagEmbedAnalysisOnly
    // has just brought it in.
    if (m_eMode == kSaveModeHostPatch)
        m_uFlags &= ~kSaveFlagEmbedFiles;
    const bool bReduced = isNamedByFile() && m_pFeatures && m_pFeatures->m_zpmMode == 2;
    if (isNamedByFile() && !bReduced)
        m_uFlags |= kSaveFlagNamedDataFolder;
    if (!m_pFeatures)
        return;

    // Only kSaveFlagIncludeFactoryAssets is taken back here; the kSaveFlagCopySamples that it
    // brought in above stays.
    if (m_eMode == kSaveModePresetFile && m_pFeatures->m_checkFactoryLocationOnLoad &&
        m_pFeatures->isInFactoryLocation(m_sPresetPath, kContentPresets))
        m_uFlags = (m_uFlags & ~kSaveFlagIncludeFactoryAssets) | kSaveFlagFactoryFolder | kSaveFlagKeepAnalysisInPlace;
    // Has to follow the test above, which can add kSaveFlagFactoryFolder. A factory save takes
    // this branch and so doesn't begin reduced content.
    if (isFactorySave())
        m_uFlags |= kSaveFlagValidate | kSaveFlagPreventOverwrite;
    else if (bReduced && !hasFlag(kSaveFlagFactory))
        beginReducedContent();
    else if (hasFlag(kSaveFlagFactoryFolder) && !hasFlag(kSaveFlagFactory))
        m_uFlags |= kSaveFlagValidate;
}

// Chooses the folder for files that are saved with the preset
void QuasarSaveManager::chooseDataDir()
{
    // Up to kSaveModeHostPatch the files go beside the preset. For the later modes the path is a
    // folder; if it's empty, the shell is asked for one, and m_sPresetPath keeps the answer.
    if (m_eMode < kSaveModeHostProject)
        m_sDataDir = VXPathUtils::deleteLastPathComponent(m_sPresetPath);
    else {
        if (m_sPresetPath.empty())
            m_sPresetPath = m_pPreset->getShellInterface()->projectDirectory(kProjectFolder14);
        m_sDataDir = !m_sPresetPath.empty() ? Join(m_sPresetPath, "Quasar Samples")
                     : m_pFeatures          ? m_pFeatures->directoryForUserContent(kContentSamples)
                                            : std::string();
    }
    // A name made from the time gets no folder of its own, as it changes from save to save.
    if (hasFlag(kSaveFlagNamedDataFolder) && !m_bNameFromTime)
        m_sDataDir = Join(m_sDataDir, m_sSaveName);
}

// Lists the factory's files, since files that exist already aren't written again
void QuasarSaveManager::listFactoryFiles()
{
    // m_pFeatures is used without a test here and in findCategory(); the constructor calls both
    // only if it's set.
    std::vector<std::string> vExtensions = m_pFeatures->m_audioFileExtensions;
    vExtensions.insert(vExtensions.end(), m_pFeatures->m_qsaFileExtensions.begin(),
                       m_pFeatures->m_qsaFileExtensions.end());
    for (std::string const& sFolder :
         { m_pFeatures->directoryForFactoryContent(kContentSamples), m_pFeatures->m_factoryLoopsFolder,
           m_pFeatures->m_factoryImpulseResponsesFolder })
        VXDirEntry::scanDirectory(sFolder, m_vFactoryFiles, "", "", vExtensions, 0, 0,
                                  VXDirEntry::kFiles | VXDirEntry::kWithExtension);
}

// The preset's folder, if it lies below that of all presets or patches
std::string QuasarSaveManager::findCategory() const
{
    const ContentType eType = m_eMode == kSaveModeHostPatch ? kContentPatches : kContentPresets;
    size_t u = m_pFeatures->isInFactoryLocation(m_sPresetPath, eType);
    if (u == 0)
        u = m_pFeatures->isInUserLocation(m_sPresetPath, eType);
    if (u == 0 && m_uZPMMode)
        u = isInSharedPresets(m_sPresetPath);
    // At the end of the path nothing is left that could name a category, and behind it substr()
    // would throw.
    if (u == 0 || u >= m_sPresetPath.size())
        return {};
    // If Pads/Warm/Foo follows the root folder, Foo is removed and Warm is the result, the
    // innermost folder.
    return VXPathUtils::lastPathComponent(VXPathUtils::deleteLastPathComponent(m_sPresetPath.substr(u)));
}

// --- The end

static bool IsForHost(std::shared_ptr<QuasarSavedFile> const& pFile)
{
    return pFile && pFile->inMemory && pFile->saved;
}

// Through saved, a file can't pass both this and IsForHost(). Data is required here, while a file
// for the host may have just a path.
static bool IsUnwritten(std::shared_ptr<QuasarSavedFile> const& pFile)
{
    return pFile && !pFile->saved && !pFile->data.empty();
}

// A file that is the same as another takes the data from there, one step deep. The view points
// into that file's data, so the file must outlive it.
static std::string_view AnalysisOf(std::shared_ptr<QuasarSavedFile> const& pFile)
{
    auto const& pSaved = pFile && pFile->sameAs ? pFile->sameAs : pFile;
    return IsForHost(pSaved) || IsUnwritten(pSaved) ? std::string_view(pSaved->data) : "";
}

// The order of the writes is the format: mark, version, kind and number of sources, then for each
// source its number of zones, and for each zone a size and that many bytes. The casts settle the
// type of each number.
void QuasarSaveManager::writeQsaFilesToChunk(QuasarAudioLib2::FileIO& output) const
{
    output.writeBytes("qvr", 3);
    output.writeValue(uint32_t(kPresetVersion));
    output.writeValue(uint8_t(QuasarSettingsLoader::kAnalysisFiles));
    output.writeValue(uint32_t(kQuasarSources));
    for (const auto& vFiles : m_aZoneFiles) {
        const size_t uZones = std::min(vFiles.size() - 1, size_t(kMaxZones));
        output.writeValue(uint32_t(uZones));
        for (size_t n = 1; n <= uZones; ++n) {
            const std::string_view sData = AnalysisOf(vFiles[n]);
            // A zone without data still gets its size of 0, so the later ones keep their places:
            // with data in zones 1 and 3 only, the sizes may be 500, 0, 300.
            output.writeValue(uint32_t(sData.size()));
            output.writeBytes(sData.data(), int(sData.size()));
        }
    }
}

bool QuasarSaveManager::writeFilesToSettingsDictionary(__KolxDictionary* pDictionary) const
{
    if (!pDictionary)
        return false;
    const auto pFiles = KolxAdopt(__KolxDictionary::CreateMutable());
    bool bAll = true;
    for (const auto& vFiles : m_aZoneFiles)
        for (size_t n = 1; n < vFiles.size(); ++n) {
            if (!IsForHost(vFiles[n]))
                continue;
            QuasarSavedFile const& file = *vFiles[n];
            KolxRef<KolxObject const> pValue;
            // The contents go to the host if they are in memory, otherwise just the source's path,
            // as a URL if samples are linked and as a string if not.
            if (!file.data.empty())
                pValue = KolxAdopt<KolxObject const>(__KolxData::Create(file.data.data(), long(file.data.size())));
            else if (hasFlag(kSaveFlagLinkSamples))
                pValue = KolxAdopt<KolxObject const>(__KolxURL::CreateFromPath(file.sourcePath.c_str(), false));
            else
                pValue = KolxAdopt<KolxObject const>(KolxStringCreate(file.sourcePath));
            // A file without a key or value is left out and makes the result false, but the others
            // still go to the host.
            if (const auto pKey = KolxAdopt(KolxStringCreate(file.targetPath)); pKey && pValue)
                pFiles->Set(pKey.Get(), pValue.Get());
            else
                bAll = false;
        }
    pDictionary->Set("SettingsQuasarFilesToSave", pFiles.Get());
    return bAll;
}

bool QuasarSaveManager::finalise(QuasarAudioLib2::FileIO& output, __KolxDictionary* pDictionary, bool bFailed)
{
    // Comes before the test of bFailed, so that a failed save gets here, too.
    if (m_uZPMMode)
        endReducedContent();
    if (bFailed)
        return false;
    const auto hasFiles = [this](auto&& is) {
        return std::any_of(std::begin(m_aZoneFiles), std::end(m_aZoneFiles),
                           [&](auto const& vFiles) { return std::any_of(vFiles.begin(), vFiles.end(), is); });
    };
    const bool bFiles = hasFiles(IsForHost);
    bool bAll = true;
    // A single unwritten file is enough for the chunk. AnalysisOf() then puts the host's files in
    // there as well, and the dictionary stays untouched. A null pDictionary matters only in the
    // other branch, where it makes the result false.
    if ((bFiles && hasFlag(kSaveFlagEmbedAnalysisOnly)) || hasFiles(IsUnwritten))
        writeQsaFilesToChunk(output);
    else if (bFiles)
        bAll = writeFilesToSettingsDictionary(pDictionary);
    output.writeBytes(m_sText.data(), int(m_sText.size())); // needed even if files are missing
    return bAll;
}

void QuasarSaveManager::showWarnings()
{
    if (!hasFlag(kSaveFlagValidate) || m_vWarnings.empty())
        return;
    std::string s = "The following issues were detected when saving this preset:\n";
    for (std::string const& sWarning : m_vWarnings) {
        // The test doesn't count the 3 characters around a warning: 2000 so far and a warning of
        // 44 make 2044 and pass, and the text grows to 2047. The first warning that doesn't fit
        // ends the list, even if shorter ones follow.
        if (s.size() + sWarning.size() >= 2045) {
            s += "\n...\n";
            break;
        }
        s += "\n" + sWarning + ".\n";
    }
    m_pPreset->getShellInterface()->showAlert(s.c_str(), false);
}
}
