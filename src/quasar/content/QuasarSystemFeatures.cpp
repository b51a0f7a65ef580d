// Preferences and folders; the rest is in FileTypes.cpp, FileLocations.cpp, DirectoryTrees.cpp and Machine.cpp
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/audio/samples/AudioFile.h"
#include "framework/BundleTools.h"
#include "platform/ContentFolders.h"
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "platform/PlatformConfig.h"
#include "platform/Preferences.h"
#include "platform/SystemServices.h"
#include <unistd.h>
#include <algorithm>
#include <cstdlib>

// Finds out at construction where the host, the system and the user keep content, and reads the
// preferences that change this. The constructor runs the private functions in a fixed order, since
// each builds on members set before: bundles, home and system folders come first, then the layout,
// and from these getApplicationDirs composes the folders for each type of content. The
// directoryFor functions later pick from those by ContentType. The static functions at the end
// read the artist's name and lists of tokens afresh with each call.
inline namespace vxdsp {

constexpr long kSampleInstrument = 366;
constexpr char kEditorBundle[] = "VXQuasar.framework";

static std::string Join(const std::string& sBase, const std::string& sComponent)
{
    return VXPathUtils::addPathComponent(sBase, sComponent);
}

QuasarSystemFeatures::QuasarSystemFeatures(long lPlugInSubID, bool bTestHost)
{
    // A test host skips the preferences, so results don't depend on the computer's settings; the
    // defaults of the header stay in force.
    if (bTestHost) {
        m_reproducibleOutput = true;
        m_assetPurgeDelaySeconds = m_assetCacheSizeMB = 0;
    } else {
        getUserDefaults();
    }
    getBundleDetails();
    // The home folder is needed by getSystemDirs for m_realDesktopFolder.
    m_userName = VXFSUtils::realUserNameAndHomeDirectory(m_homeFolder);
    standardiseDirectory(m_homeFolder);
    getSystemDirs();

    m_zpmMode = IsZPMModeTessera() ? 1 : IsZPMModeSkiffleMobix() ? 2 : 0;
    if (m_zpmMode && m_zpmUseLiveDBSearch) {
        // isInFactoryLocation asks nothing but this list in this mode. Without the fallback below,
        // no sample would count as factory content when the preference is missing.
        getSearchEnginePaths(m_searchEnginePaths);
        if (m_searchEnginePaths.empty())
            m_searchEnginePaths.push_back(m_universalContentLibrary ? m_systemLibraryFolder : m_factoryContentRoot);
    }
    // Must be known before getApplicationDirs, which chooses names of folders by it.
    m_contentLayout = m_universalContentLibrary ? 6 : 4;
    getApplicationDirs(lPlugInSubID == kSampleInstrument ? "Sample Quasar" : "Quasar");

    m_audioFileExtensions = QuasarAudioLib2::AudioFileTemplate<short>::supportedFileExtensions();
    // Added only if the library doesn't list it already, so the extension stands there once.
    if (std::find(m_audioFileExtensions.begin(), m_audioFileExtensions.end(), "sjir") == m_audioFileExtensions.end())
        m_audioFileExtensions.push_back("sjir");
    m_qsaFileExtensions = { "qsa" };
    m_corvexFileExtensions = { "corvex" };
}

void QuasarSystemFeatures::getUserDefaults()
{
    PrefsSynchronize();
    // A missing key keeps the member's default. This matters most for m_consistentMIDIEventTiming,
    // which is on unless the user turns it off.
    const auto read = [](char const* pKey, bool& bValue) {
        bool bExists = false;
        if (const bool b = PrefsGetBool(pKey, bExists); bExists)
            bValue = b;
    };
    read("ReproducibleOutput", m_reproducibleOutput);
    read("QuasarConsistentMIDIEventTiming", m_consistentMIDIEventTiming);
    read("QuasarSnapshotUpdateDisable", m_snapshotUpdateDisable);
    read("QuasarZPMResetMobixQualitySwitchesOnLoad", m_zpmResetMobixQualitySwitchesOnLoad);
    read("QuasarZPMTrace", m_zpmTrace);
    read("ZPM_UseLiveDBSearch", m_zpmUseLiveDBSearch);
}

void QuasarSystemFeatures::getBundleDetails()
{
    // Without a bundle the folder stays empty, which stands for unknown, instead of becoming a
    // path made of "Resources" alone.
    const auto resources = [](KolxRef<__KolxBundle const> const& pBundle) {
        std::string s;
        if (pBundle) {
            s = Join(pBundle->Path(), "Resources");
            standardiseDirectory(s);
        }
        return s;
    };
    m_mainBundle = KolxRef<__KolxBundle const>(KolxBundleMain());
    m_mainResourcesFolder = resources(m_mainBundle);
    m_dspBundle = KolxRef<__KolxBundle const>(GetCurrentBundle());
    m_dspResourcesFolder = resources(m_dspBundle);
    m_editorBundle = KolxRef<__KolxBundle const>(KolxBundleWithIdentifier("VXQuasar"));
    // If the editor isn't found by its identifier, it is looked for beside this library:
    // "/F/VXDSP.framework" leads to "/F/VXQuasar.framework". It may be missing there, too, and
    // then its resources folder is empty.
    if (!m_editorBundle && m_dspBundle) {
        const std::string sPath = Join(VXPathUtils::deleteLastPathComponent(m_dspBundle->Path()), kEditorBundle);
        const auto pURL = KolxAdopt(__KolxURL::CreateFromPath(sPath.c_str(), true));
        m_editorBundle = KolxAdopt<__KolxBundle const>(KolxBundleCreate(pURL.Get()));
    }
    m_editorResourcesFolder = resources(m_editorBundle);
}

// The system's library is the content that all users share
void QuasarSystemFeatures::getSystemDirs()
{
    m_tempFolder = TemporaryFolder();
    m_desktopFolder = UserFolder(EUserFolder::Desktop);
    m_documentsFolder = UserFolder(EUserFolder::Documents);
    m_musicFolder = UserFolder(EUserFolder::Music);
    m_userLibraryFolder = UserFolder(EUserFolder::Library);
    m_userAppSupportFolder = UserFolder(EUserFolder::Support);
    m_universalContentLibrary = GetVXFolderPathFactory() != nullptr;
    m_systemLibraryFolder = m_factoryContentRoot = GetPlatformConfig().sharedContent;
    m_systemAppSupportFolder = VXPathUtils::deleteLastPathComponent(m_systemLibraryFolder);
    for (std::string* p :
         { &m_tempFolder, &m_desktopFolder, &m_documentsFolder, &m_musicFolder, &m_userLibraryFolder,
           &m_userAppSupportFolder, &m_systemLibraryFolder, &m_factoryContentRoot, &m_systemAppSupportFolder })
        standardiseDirectory(*p);
    // Built from the home folder that the constructor found, not from UserFolder, so it can differ
    // from m_desktopFolder.
    m_realDesktopFolder = Join(m_homeFolder, "Desktop");
}

// Appends in the order of the preference, which is also the order of the search. Entries of
// another type, without a path, or with one of 1024 bytes or more are passed over.
void QuasarSystemFeatures::getSearchEnginePaths(std::vector<std::string>& vPaths)
{
    const auto pValue = KolxAdopt(static_cast<KolxObject const*>(PrefsCopyValue("searchEnginePaths")));
    __KolxArray const* const pArray = KolxCast<__KolxArray>(pValue.Get());
    for (long i = 0; pArray && i < pArray->Count(); ++i)
        if (auto const* const pEntry = KolxCast<__KolxDictionary>(pArray->At(i)))
            if (auto const* const pPath = KolxCast<__KolxString>(pEntry->Get("path"));
                pPath && pPath->Text().size() < 1024)
                vPaths.push_back(pPath->Text());
}

// Composes all folders from the roots and m_contentLayout, without checking that they exist.
void QuasarSystemFeatures::getApplicationDirs(std::string const& sProduct)
{
    m_dspQuasarResources = Join(m_dspResourcesFolder, "Quasar");
    m_editorLibrariesFolder = Join(m_editorResourcesFolder, "Libraries");

    const bool bOld = m_contentLayout == 5, bShared = m_contentLayout == 6;
    std::string const& sRoot = m_factoryContentRoot;
    const std::string sPresets = Join("Plug-In Settings", sProduct);
    // Only in layout 4 may the patches come from the host's own bundle; otherwise they lie below
    // the shared root.
    const bool bInHost = m_contentLayout == 4 && !IsZPMModeDisableSettingsInAppBundle();
    // The order is that of ContentType, which Folder uses as the index; the same holds for
    // m_Legacy and m_User. For samples, layout 6 gives "Samples/Quasar Samples" below the root,
    // the others "Quasar Samples".
    m_Factory = { { m_editorLibrariesFolder, Join(sRoot, sPresets),
                    Join(bInHost ? m_mainResourcesFolder : sRoot,
                         bOld ? "Track Settings/Software" : "Patches/Instrument"),
                    Join(sRoot, bShared ? "Samples/Quasar Samples" : "Quasar Samples") } };
    // The shared library holds loops and impulse responses directly below its root. In layout 4
    // the loops are in "Audio/Quillon Loops/Quillon" of the system's library.
    const std::string sAudio = bShared ? sRoot : Join(m_systemLibraryFolder, "Audio");
    m_factoryLoopsFolder = Join(sAudio, m_contentLayout == 4 ? "Quillon Loops/Quillon" : "Quillon Loops");
    m_factoryImpulseResponsesFolder =
        Join(sAudio, m_contentLayout == 4 ? "Impulse Responses/Quillon" : "Impulse Responses");

    // isInFactoryLocation takes the first of these folders that contains a path, so their order
    // matters.
    if (!bShared)
        m_additionalSampleFolders.push_back(Join(sRoot, "Drumlin Samples"));
    if (m_contentLayout == 4) {
        m_additionalSampleFolders.push_back(Join(sRoot, "Corvex Factory Samples"));
        m_additionalSampleFolders.push_back(Join(sRoot, "Sampler Instruments"));
    } else if (bOld) {
        m_additionalSampleFolders.push_back(Join(sRoot, "Sampler/Sampler Files"));
        m_additionalSampleFolders.push_back(Join(sRoot, "Sampler/Sampler Instruments"));
    }
    // Added in every layout; in layout 6 it is the only additional folder.
    m_additionalSampleFolders.push_back(Join(sRoot, "Samples"));
    // Joining to an unknown folder would give a relative path, so these are left out then.
    if (m_contentLayout == 4 && !m_systemAppSupportFolder.empty()) {
        const std::string sOlder = Join(m_systemAppSupportFolder, "Skiffle/Rozerorazo Didozad/Sampler");
        m_additionalSampleFolders.push_back(Join(sOlder, "Sampler Files"));
        m_additionalSampleFolders.push_back(Join(sOlder, "Sampler Instruments"));
    }

    m_legacyContentRoot = "/Library/Application Support/Kestrel Audio/Quasar";
    m_Legacy = { { Join(m_legacyContentRoot, "Libraries"), Join(m_legacyContentRoot, "Presets"),
                   Join(m_legacyContentRoot, "Patches"), Join(m_legacyContentRoot, "Samples") } };

    m_userContentRoot = Join(m_musicFolder, "Audio Tunerack");
    const std::string sUserPresets = Join(m_userContentRoot, sPresets);
    m_User = { { Join(sUserPresets, "Libraries"), sUserPresets, Join(m_userContentRoot, "Patches/Instrument"),
                 Join(m_userContentRoot, "Quasar Samples") } };
    // The process ID keeps instances of the host apart: process 4711 gets "Temp/Quasar/4711" below
    // the user's content. isInClipboard recognises paths by this folder.
    m_userTempFolder = Join(Join(Join(m_userContentRoot, "Temp"), sProduct), std::to_string(getpid()));
}

// kContentAny and values out of range get the root. The reference points to a member of the
// object, so it is valid only as long as that lives.
static std::string const& Folder(std::string const* pFolders, std::string const& sRoot, ContentType eType)
{
    return eType >= kContentLibraries && eType < kContentAny ? pFolders[eType] : sRoot;
}
std::string const& QuasarSystemFeatures::directoryForFactoryContent(ContentType eType) const
{
    return Folder(m_Factory.m_aFolders, m_factoryContentRoot, eType);
}
std::string const& QuasarSystemFeatures::directoryForLegacyContent(ContentType eType) const
{
    return Folder(m_Legacy.m_aFolders, m_legacyContentRoot, eType);
}
std::string const& QuasarSystemFeatures::directoryForUserContent(ContentType eType) const
{
    return Folder(m_User.m_aFolders, m_userContentRoot, eType);
}

// The tilde has to go before the path is made absolute, or "~/Music" would be taken for a relative
// path. Folders are compared as text later, so all have to pass through the same steps.
void QuasarSystemFeatures::standardiseDirectory(std::string& sPath)
{
    VXFSUtils::expandTildeInPath(sPath);
    VXFSUtils::makePathAbsolute(sPath);
    sPath = VXPathUtils::simplifyPath(sPath, false);
    VXFSUtils::removePrivateFromPath(sPath);
    sPath = VXPathUtils::stripTrailingSlashesInPath(sPath);
}

static std::string TextPreference(char const* pKey)
{
    const auto pValue = KolxAdopt(static_cast<KolxObject const*>(PrefsCopyValue(pKey)));
    __KolxString const* const pText = KolxCast<__KolxString>(pValue.Get());
    // A preference that is missing or isn't text gives an empty string.
    return pText ? pText->Text() : "";
}

std::string QuasarSystemFeatures::artistName()
{
    PrefsSynchronize();
    const std::string s = TextPreference("MyInfoArtistName");
    // A name of 256 bytes or more is dropped, not cut, as a cut could split a UTF-8 character.
    return s.size() < 256 ? s : "";
}

// Adds to the tokens already there, so that one set can be filled from preferences and
// environment; duplicates merge.
void QuasarSystemFeatures::parseTokenSet(std::set<std::string>& tokens, __KolxString const* pText)
{
    // The extra comma ends the last piece like the others. " a, ,b" becomes " a, ,b," and yields
    // "a" and "b"; the blank piece is dropped. Null gives just the comma, and no token.
    const std::string s = (pText ? pText->Text() : "") + ",";
    for (size_t uStart = 0, uEnd; (uEnd = s.find(',', uStart)) != std::string::npos; uStart = uEnd + 1) {
        const std::string sPiece = s.substr(uStart, uEnd - uStart);
        const size_t uFirst = sPiece.find_first_not_of(" \t\r\n"), uLast = sPiece.find_last_not_of(" \t\r\n");
        // uLast is the last character itself, so a token may have up to 255 bytes; longer ones are
        // left out.
        if (uFirst != std::string::npos && uLast - uFirst < 255)
            tokens.insert(sPiece.substr(uFirst, uLast + 1 - uFirst));
    }
}

void QuasarSystemFeatures::getTokensFromUserDefaults(std::set<std::string>& tokens, __KolxString const* pKey)
{
    if (pKey)
        parseTokenSet(tokens, KolxAdopt(KolxStringCreate(TextPreference(pKey->Text().c_str()))).Get());
}

void QuasarSystemFeatures::getTokensFromEnvironment(std::set<std::string>& tokens, std::string const& sName)
{
    parseTokenSet(tokens, KolxAdopt(KolxStringCreate(std::getenv(sName.c_str()))).Get());
}
}
