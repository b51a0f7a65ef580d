#pragma once
#include <string>

inline namespace vxdsp {

class CFileRef;

// Folders in which systems keep users' files. All folders of the user lie below PlatformConfig's home.
enum class EUserFolder { Desktop, Documents, Music, Library, Support };
std::string UserFolder(EUserFolder eFolder);
std::string TemporaryFolder();

// A content library that several programs share, if a host has one. Here there is none, and callers do without.
inline void const* GetVXFolderPathFactory() { return nullptr; }

// A folder of the project: kind 0 the project's own, 14 its samples, 19 what was imported. Empty without a project;
// nothing is created.
CFileRef GetProjectDirectoryRefForBase(CFileRef const& project, int iKind, bool, int, int);

// Tells in which of the known folders a path lies, and then steps through the rest of the path
class VXPathClassifier
{
public:
    enum ELocation {
        kElsewhere,
        kInBundle,
        kSystemAudio = 3,
        kHostContent,
        kInstrumentLibrary,
        kSharedContent,
        kLegacy
    };
    enum EDomain { kNoDomain, kUser, kSystem };

    void classify(const std::string& sPath); // absolute
    // Steps over the next component if it has this name; case doesn't matter
    bool nextComponentIs(char const* pName, bool = true, bool = true);
    size_t nextComponentPos() const { return m_uPosition; } // behind the components that were stepped over
    bool hasComponents() const { return m_uPosition < m_sPath.size(); }
    std::string nextComponent() const;

    ELocation location = kElsewhere;
    EDomain domain = kNoDomain;
    int bundleKind = 0; // 1 a library, 2 a bundle with a name
    std::string bundleName;
    int libraryCode = 0;
    bool relocated = false, additional = false; // for other systems' content; always false here

    // Length of the prefix that stands for a folder in stored paths; 0: there is none. iKind: 1 shared content, 2 the
    // file's own folder, 3 libraries, 4 presets, 5 samples
    static size_t hasTunerackSearchPrefix(const std::string& sPath, int& iKind);

private:
    std::string m_sPath;
    size_t m_uPosition = 0;
};

// Which kind of content folder comes next in a classified path
class VXContentIdentifier
{
public:
    enum ECode {
        kPlugInSettings = 4,
        kTrackSettings = 6,
        kPatches = 8,
        kSamples = 9,
        kSamplerInstruments = 10,
        kLoops = 11,
        kImpulseResponses = 12
    };
    void clear() {}
    // 0: none of them. Steps over the folder, unless its name only ends in "Samples" or "Sampler Files".
    int identifyContentDir(VXPathClassifier& classifier);
};
}
