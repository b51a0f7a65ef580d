#pragma once
#include "quasar/content/FileTypes.h"
#include "platform/Bundles.h"
#include <memory>
#include <set>
#include <string>
#include <vector>

inline namespace vxdsp {

class CFileRef;
class KATree;
class VXPathClassifier;

enum ContentType : int { kContentLibraries, kContentPresets, kContentPatches, kContentSamples, kContentAny };

// The computer as the synthesizer sees it: preferences, and the folders of its content. Made with each instrument and
// only read afterwards, by any thread. Folders of the system are absolute, without a slash at the end, or empty if
// unknown.
class QuasarSystemFeatures
{
public:
    QuasarSystemFeatures(long lPlugInSubID, bool bTestHost);
    QuasarSystemFeatures(const QuasarSystemFeatures&) = delete;
    QuasarSystemFeatures& operator=(const QuasarSystemFeatures&) = delete;

    int m_zpmMode = 0;       // content comes packed: 1 with the main host, 2 with the mobile one
    int m_contentLayout = 4; // 4: of the main host, 5: of an older one, 6: a library that several hosts share
    bool m_reproducibleOutput = false;
    bool m_consistentMIDIEventTiming = true; // events keep their distances, and come a block late
    bool m_snapshotUpdateDisable = false;
    bool m_zpmResetMobixQualitySwitchesOnLoad = false;
    bool m_zpmTrace = false;
    bool m_zpmUseLiveDBSearch = false;
    int64_t m_assetPurgeDelaySeconds = -1, m_assetCacheSizeMB = -1; // of sounds that nobody uses; -1: as usual
    bool m_checkFactoryLocationOnLoad = false;
    bool m_universalContentLibrary = false;
    std::vector<std::string> m_searchEnginePaths;

    KolxRef<__KolxBundle const> m_mainBundle, m_dspBundle, m_editorBundle; // of the host, this library and its editor
    std::string m_mainResourcesFolder, m_dspResourcesFolder, m_editorResourcesFolder;

    std::string m_userName, m_homeFolder, m_tempFolder, m_realDesktopFolder, m_desktopFolder, m_documentsFolder,
        m_musicFolder, m_systemLibraryFolder, m_userLibraryFolder, m_systemAppSupportFolder, m_userAppSupportFolder;

    std::string m_factoryContentRoot, m_legacyContentRoot, m_userContentRoot;
    std::string m_editorLibrariesFolder; // factory content for the editor
    std::string m_dspQuasarResources;    // factory content of this library: waves, tables, presets of modules
    std::string m_userTempFolder;        // for clipboards; only this process uses it
    std::string m_factoryLoopsFolder, m_factoryImpulseResponsesFolder;
    std::vector<std::string> m_additionalSampleFolders;

    std::vector<std::string> m_audioFileExtensions, m_qsaFileExtensions, m_corvexFileExtensions;

    // Folders
    std::string const& directoryForFactoryResource(bool bEditorLibraries) const
    {
        return bEditorLibraries ? m_editorLibrariesFolder : m_dspQuasarResources;
    }
    std::string const& directoryForFactoryContent(ContentType eType) const;
    std::string const& directoryForLegacyContent(ContentType eType) const;
    std::string const& directoryForUserContent(ContentType eType) const;
    std::string getResourcePath(std::string const& sRelative, bool bEditorLibraries) const;
    std::string getUserLibraryPath(std::string const& sRelative) const; // makes the folder
    static std::string projectDirectory(CFileRef const& project, QuasarProjDirType eType);
    static void standardiseDirectory(std::string& sPath);

    // The location of a path: the position behind the folder; 0: it lies elsewhere
    size_t isInFactoryLocation(std::string const& sPath, ContentType eType) const;
    size_t isInLegacyLocation(std::string const& sPath, ContentType eType) const;
    size_t isInUserLocation(std::string const& sPath, ContentType eType) const;
    size_t isInAdditionalLocation(std::string const&) const { return 0; } // isInFactoryLocation finds these
    size_t isInClipboard(std::string const& sPath) const { return isPathInDir(sPath, m_userTempFolder); }
    static size_t isPathInDir(std::string const& sPath, std::string const& sFolder); // sFolder may contain links
    bool isRelocatedContentPath(std::string const& sPath, std::string& sRelocated) const;
    // The same for paths that have been classified
    static size_t isQuasarFactoryResource(VXPathClassifier& c);
    static size_t isQuasarFactoryContent(VXPathClassifier& c, ContentType eType);
    static size_t isQuasarDeskoOSFactorySample(VXPathClassifier& c);
    static size_t isQuasarLegacyContent(VXPathClassifier& c, ContentType eType);
    static size_t isAdditionalContent(VXPathClassifier& c);

    // Paths in presets
    static std::string savedFileReference(std::string const& sPath, bool bContentToken);
    static std::string convertFileReference(std::string const& sStored);
    static std::string resolveAliasesInPath(std::string const& sPath, bool bResolve);
    static bool doesPathExist(std::string const& sPath, bool bFirstOnly);
    static bool doesPathExist(std::string const& sPath, std::string& sResolved, bool bFirstOnly, bool bOption);

    // Kinds of files
    static std::string fileExtensionForFileType(eAudioFileTypeMask eType); // empty for sounds and for several kinds
    static void fileExtensionsForResourceType(ResourceType eType, std::vector<std::string>& vExtensions);
    // Below the library's folder. Presets of single modules lie in "Subsettings", unless the plain name is asked for.
    static std::string subdirectoryForResourceType(ResourceType eType, bool bPlain);

    // Lists one level: the folder's files with one of the extensions, and its folders. iDepth 0: all of them; else only
    // those in which such files are found, iDepth levels deep at most.
    static void getDirectoryList(std::string const& sFolder, KATree& tree, std::vector<std::string> const& vExtensions,
                                 int iDepth, bool bPackagesAsFolders, bool bScanFlag);
    // Everything below a folder, each real folder once: links may point upwards. Numbers the files on from uFiles.
    static void getDirectoryTree(std::string const& sFolder, KATree& tree, unsigned long& uFiles,
                                 std::vector<std::string> const& vExtensions, bool bScanFlag);
    static unsigned long getDirectoryTree(std::string const& sFolder, KATree& tree,
                                          std::vector<std::string> const& vExtensions, bool bScanFlag);
    // Only the names of a folder's files
    static unsigned long getDirectoryTree(std::string const& sFolder, std::vector<std::string>& vNames,
                                          std::vector<std::string> const& vExtensions, bool bScanFlag);
    // Appends the files without their extensions, behind the name of their folder unless they lie in the root
    static void getFlatListFromDirectoryTree(KATree const& tree, std::vector<std::string>& vNames);

    // The user
    static std::string artistName();
    static void parseTokenSet(std::set<std::string>& tokens, __KolxString const* pText); // between commas
    static void getTokensFromUserDefaults(std::set<std::string>& tokens, __KolxString const* pKey);
    static void getTokensFromEnvironment(std::set<std::string>& tokens, std::string const& sName);
    static bool showAlert(std::string const& sTitle, std::string const& sMessage);

    // The machine
    struct TFree
    {
        void operator()(void* p) const;
    };
    static bool processorInfo(int& iType, int& iSubType);
    static bool processorCount(int& iPhysical, int& iThreads);
    static bool hasFastCPU() { return true; }
    static void* allocateMemory(size_t uSize, size_t uAlignment, bool bZero); // for free()
    static std::unique_ptr<void, TFree> allocateBuffer(size_t uSize, size_t uAlignment, bool bZero)
    {
        return std::unique_ptr<void, TFree>(allocateMemory(uSize, uAlignment, bZero));
    }
    static void pageInMemory(void const* pBegin, void const* pEnd); // reads memory that the audio thread needs soon

private:
    void getUserDefaults();
    void getBundleDetails();
    void getSystemDirs();
    void getApplicationDirs(std::string const& sProduct);
    static void getSearchEnginePaths(std::vector<std::string>& vPaths);

    struct TFolders // of libraries, presets, patches and samples
    {
        std::string m_aFolders[kContentAny];
    };
    TFolders m_Legacy, m_User, m_Factory;
};
}
