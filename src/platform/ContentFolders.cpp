/*
 * Builds the paths of users' and projects' folders, and sorts a given path into known content
 * locations. classify matches the path against a list of root folders and leaves a position behind
 * the matching root. nextComponentIs moves that position on, one matched name at a time, and
 * identifyContentDir uses it to turn a folder name into a code. So classify has to come first, and
 * each later answer depends on the steps already taken.
 */
#include "platform/ContentFolders.h"
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "platform/PlatformConfig.h"
#include <strings.h>
#include <filesystem>

inline namespace vxdsp {

static std::string Join(const std::string& sBase, char const* pComponent)
{
    return VXPathUtils::addPathComponent(sBase, pComponent);
}

std::string UserFolder(EUserFolder eFolder)
{
    // Indexed by EUserFolder, so the order must follow the enum. Library and Support share one
    // folder.
    char const* const aNames[] = { "Desktop", "Documents", "Music", ".local/share", ".local/share" };
    return Join(GetPlatformConfig().home, aNames[int(eFolder)]);
}

std::string TemporaryFolder()
{
    std::error_code error;
    // The overload with an error code doesn't throw; on failure it returns an empty path.
    return VXPathUtils::stripTrailingSlashesInPath(std::filesystem::temp_directory_path(error).string());
}

CFileRef GetProjectDirectoryRefForBase(CFileRef const& project, int iKind, bool, int, int)
{
    if (!project.IsValid())
        return {};
    // A project may be a folder or a file; for a file, its parent counts as the project's folder.
    // Kinds other than 14 and 19 get this folder unchanged.
    CFileRef folder = project.IsFolder() ? project : project.Parent();
    if (iKind == 14 || iKind == 19)
        folder.AddToPath(iKind == 14 ? "Samples" : "Imported Audio", true);
    return folder;
}

void VXPathClassifier::classify(const std::string& sPath)
{
    *this = {};
    m_sPath = sPath;
    const PlatformConfig& config = GetPlatformConfig();
    // The other framework is looked up beside this one, in the folder that contains bundleRoot.
    const std::string sFrameworks = VXPathUtils::deleteLastPathComponent(config.bundleRoot);
    const struct
    {
        std::string m_sRoot;
        ELocation m_eLocation;
        EDomain m_eDomain;
        char const* m_pBundle = nullptr;
    } aRoots[] = {
        { Join(config.bundleRoot, "Resources"), kInBundle, kSystem, "VXDSP.framework" },
        { Join(sFrameworks, "VXQuasar.framework/Resources"), kInBundle, kSystem, "VXQuasar.framework" },
        { Join(config.sharedContent, "Audio"), kSystemAudio, kSystem },
        { config.sharedContent, kHostContent, kSystem },
        { HostDataFolder(), kHostContent, kUser },
        { Join(UserFolder(EUserFolder::Music), "Audio Tunerack"), kHostContent, kUser },
        { "/Library/Application Support/Kestrel Audio", kLegacy, kSystem },
    };
    // Roots may lie inside each other, so the longest match wins whatever their order. If
    // sharedContent is "/s", then "/s/Audio/x" matches "/s" and "/s/Audio", and the latter decides
    // with length 8. Between roots of equal length the first one stays.
    size_t uLongest = 0;
    for (const auto& root : aRoots)
        if (root.m_sRoot.size() > uLongest && VXPathUtils::isPathWithinDirectory(m_sPath, root.m_sRoot)) {
            uLongest = root.m_sRoot.size();
            location = root.m_eLocation;
            domain = root.m_eDomain;
            bundleKind = root.m_pBundle ? 2 : 0;
            bundleName = root.m_pBundle ? root.m_pBundle : "";
        }
    // Without a match this is 0, and stepping begins at the path's first component.
    m_uPosition = uLongest;
}

std::string VXPathClassifier::nextComponent() const
{
    // The position stays where it is, so repeated calls give the same component.
    return VXPathUtils::currPathComponent(m_sPath, m_sPath.find_first_not_of('/', m_uPosition));
}

bool VXPathClassifier::nextComponentIs(char const* pName, bool, bool)
{
    // The name may be several components
    const size_t uLength = std::string_view(pName).size(), uStart = m_sPath.find_first_not_of('/', m_uPosition);
    // If the path is shorter than the name, the comparison ends at the terminator of c_str() and
    // fails.
    if (uStart == std::string::npos || strncasecmp(m_sPath.c_str() + uStart, pName, uLength) != 0)
        return false;
    // The name must end where a component ends: "Samples" matches "samples/kick" but not "Samples
    // 2". After a failure the position is unchanged, so callers can try one name after another.
    const size_t uEnd = uStart + uLength;
    if (uEnd < m_sPath.size() && m_sPath[uEnd] != '/')
        return false;
    m_uPosition = uEnd;
    return true;
}

size_t VXPathClassifier::hasTunerackSearchPrefix(const std::string& sPath, int& iKind)
{
    // The place in this list, counted from 1, is the iKind that callers get, so the order must
    // stay. "./kick.wav" gives kind 2 and length 2. Unlike nextComponentIs, this comparison heeds
    // case.
    char const* const aPrefixes[] = { "TESSERA_CONTENT/", "./", "Quasar/Libraries/", "Quasar/Presets/",
                                      "Quasar/Samples/" };
    iKind = 0;
    for (char const* pPrefix : aPrefixes) {
        ++iKind;
        if (sPath.starts_with(pPrefix))
            return std::string_view(pPrefix).size();
    }
    iKind = 0;
    return 0;
}

int VXContentIdentifier::identifyContentDir(VXPathClassifier& classifier)
{
    const struct
    {
        char const* m_pName;
        ECode m_eCode;
    } aFolders[] = { { "Plug-In Settings", kPlugInSettings },
                     { "Track Settings", kTrackSettings },
                     { "Patches", kPatches },
                     { "Samples", kSamples },
                     { "Sampler Instruments", kSamplerInstruments },
                     { "Quillon Loops", kLoops },
                     { "Impulse Responses", kImpulseResponses } };
    for (const auto& folder : aFolders)
        if (classifier.nextComponentIs(folder.m_pName))
            return folder.m_eCode;
    // Not stepped over, because callers ask next whose samples the folder holds
    const std::string s = classifier.nextComponent();
    // "Drum Samples" gives kSamples here, with the classifier still in front of it.
    return s.ends_with("Samples") || s.ends_with("Sampler Files") ? kSamples : 0;
}
}
