// Locations of paths, and how presets refer to files
#include "quasar/content/QuasarSystemFeatures.h"
#include "platform/ContentFolders.h"
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "platform/PlatformConfig.h"
#include <algorithm>

// Tells which content folder a path lies in, and turns paths into the references that presets
// store and back. The location functions answer the position behind the folder, so one number
// serves as yes or no and as the start of the remaining path. The members compare text with the
// folders that the constructor collected, and follow a link in the folder if plain comparison
// fails. The static ones with a VXPathClassifier read it component by component instead, so their
// order of questions matters. The functions for references and existence come last and use no
// state of the object.
inline namespace vxdsp {

// Compares the names as they stand first, since that needs no look at the disk. Only the folder is
// resolved for the second try, never sPath.
size_t QuasarSystemFeatures::isPathInDir(std::string const& sPath, std::string const& sFolder)
{
    // An empty folder is an unknown one, and nothing may count as lying in it.
    if (sPath.empty() || sFolder.empty())
        return 0;
    if (const size_t u = VXPathUtils::isPathWithinDirectory(sPath, sFolder, true))
        return u;
    // The position counts in sPath behind the resolved folder, whose length can differ from that
    // of sFolder. Callers must cut sPath with this number and not with the folder's size.
    std::string sResolved;
    return VXFSUtils::resolvePath(sFolder, sResolved, false, true, true, 2) && sResolved != sFolder
               ? VXPathUtils::isPathWithinDirectory(sPath, sResolved, true)
               : 0;
}

size_t QuasarSystemFeatures::isInFactoryLocation(std::string const& sPath, ContentType eType) const
{
    if (sPath.empty())
        return 0;
    // Ends at the first folder that contains the path, so the order of the list decides which
    // position comes back when folders lie within each other.
    const auto inOneOf = [&](std::vector<std::string> const& vFolders) {
        size_t u = 0;
        for (size_t i = 0; i < vFolders.size() && !u; ++i)
            u = isPathInDir(sPath, vFolders[i]);
        return u;
    };
    // Content other than samples has a single folder. For kContentAny that is the root of the
    // factory content.
    if (eType != kContentSamples)
        return isPathInDir(sPath, directoryForFactoryContent(eType));
    // Here the search paths replace the usual folders altogether. The constructor puts one entry
    // into the list if the preferences give none.
    if (m_zpmMode && m_zpmUseLiveDBSearch)
        return inOneOf(m_searchEnginePaths);
    // The narrow folder has to be asked first. In layout 6 it is "Samples/Quasar Samples", which
    // lies within "Samples" from the additional folders; the other order would give a position
    // that is too far to the left.
    if (const size_t u = isPathInDir(sPath, directoryForFactoryContent(eType)))
        return u;
    if (const size_t u = inOneOf(m_additionalSampleFolders))
        return u;
    return inOneOf({ m_factoryLoopsFolder, m_factoryImpulseResponsesFolder });
}

size_t QuasarSystemFeatures::isInLegacyLocation(std::string const& sPath, ContentType eType) const
{
    return isPathInDir(sPath, directoryForLegacyContent(eType));
}

// The user's folder of libraries lies inside that of presets, so a path there is found for both
// types.
size_t QuasarSystemFeatures::isInUserLocation(std::string const& sPath, ContentType eType) const
{
    return isPathInDir(sPath, directoryForUserContent(eType));
}

// The factory content may be a link. A path below the link's target is answered as a path below the link
bool QuasarSystemFeatures::isRelocatedContentPath(std::string const& sPath, std::string& sRelocated) const
{
    // Emptied before sPath is read, so both must not be the same string.
    sRelocated.clear();
    std::string sTarget;
    // With a root "/A/Content" that links to "/B/Content", the path "/B/Content/x.qvr" becomes
    // "/A/Content/x.qvr". Relative paths are never matched.
    if (sPath.starts_with("/") && VXFSUtils::isSymLink(m_factoryContentRoot) &&
        VXFSUtils::readSymLink(m_factoryContentRoot, sTarget))
        if (const size_t u = VXPathUtils::isPathWithinDirectory(sPath, sTarget, false))
            sRelocated = VXPathUtils::addPathComponent(m_factoryContentRoot, sPath.substr(u));
    return !sRelocated.empty();
}

// If one of the names comes next: the position behind it. Else 0
static size_t Next(VXPathClassifier& c, std::initializer_list<char const*> names)
{
    const bool bNext =
        std::any_of(names.begin(), names.end(), [&](char const* p) { return c.nextComponentIs(p, true, true); });
    return bNext ? c.nextComponentPos() : 0;
}

// Call it before Next: the names that callers ask for afterwards are those behind the content
// folder.
static int ContentFolder(VXPathClassifier& c) { return VXContentIdentifier().identifyContentDir(c); }

size_t QuasarSystemFeatures::isQuasarFactoryResource(VXPathClassifier& c)
{
    if (c.location != VXPathClassifier::kInBundle || !c.hasComponents())
        return 0;
    if (c.bundleKind == 1)
        return c.libraryCode ? Next(c, { "QuasarLibraries" }) : 0;
    if (c.bundleKind != 2)
        return 0;
    // These names repeat the folders that getApplicationDirs builds in the bundles of the editor
    // and of this library, and have to change with them.
    if (c.bundleName == "VXQuasar.framework")
        return Next(c, { "Libraries" });
    for (char const* p : { "VXDSP.framework", "VXDSPResources.bundle", "VXDSPResourcesLite.bundle" })
        if (c.bundleName == p)
            return Next(c, { "Quasar" });
    return 0;
}

// Libraries get 0 here because they lie in a bundle, where isQuasarFactoryResource finds them.
size_t QuasarSystemFeatures::isQuasarFactoryContent(VXPathClassifier& c, ContentType eType)
{
    if (c.domain == VXPathClassifier::kNoDomain || !c.hasComponents())
        return 0;
    const int iFolder = ContentFolder(c);
    const bool bInstruments = c.location == VXPathClassifier::kInstrumentLibrary;
    switch (eType) {
    case kContentPresets:
        return iFolder == VXContentIdentifier::kPlugInSettings ? Next(c, { "Quasar", "Sample Quasar" }) : 0;
    case kContentPatches:
        // The same two places as in getApplicationDirs: "Track Settings/Software" for layout 5,
        // "Patches/Instrument" for the others.
        return bInstruments ? iFolder == VXContentIdentifier::kTrackSettings ? Next(c, { "Software" }) : 0
               : iFolder == VXContentIdentifier::kPatches ? Next(c, { "Instrument" })
                                                          : 0;
    case kContentSamples: return iFolder == VXContentIdentifier::kSamples ? Next(c, { "Quasar Samples" }) : 0;
    default: return 0;
    }
}

size_t QuasarSystemFeatures::isQuasarDeskoOSFactorySample(VXPathClassifier& c)
{
    if (c.domain != VXPathClassifier::kSystem || c.relocated)
        return 0;
    const int iFolder = ContentFolder(c);
    if (c.location == VXPathClassifier::kSystemAudio)
        return iFolder == VXContentIdentifier::kLoops || iFolder == VXContentIdentifier::kImpulseResponses
                   ? Next(c, { "Quillon" })
                   : 0;
    const bool bHost = c.location == VXPathClassifier::kHostContent;
    if (!bHost && c.location != VXPathClassifier::kInstrumentLibrary)
        return 0;
    // The whole folder counts, so no further name is asked for, unlike with samples, where only
    // certain folders do.
    if (iFolder == VXContentIdentifier::kSamplerInstruments)
        return c.nextComponentPos();
    if (iFolder != VXContentIdentifier::kSamples)
        return 0;
    return bHost ? Next(c, { "Quasar Samples", "Corvex Factory Samples", "Drumlin Samples" })
                 : Next(c, { "Sampler Files" });
}

size_t QuasarSystemFeatures::isQuasarLegacyContent(VXPathClassifier& c, ContentType eType)
{
    // Next stands last in the condition on purpose: it has to get past "Quasar" before the switch
    // asks for the folder below it. For kContentAny the position behind "Quasar" is the answer.
    if (c.location != VXPathClassifier::kLegacy || !c.hasComponents() || !Next(c, { "Quasar" }))
        return 0;
    switch (eType) {
    case kContentLibraries: return Next(c, { "Libraries" });
    case kContentPresets: return Next(c, { "Presets" });
    case kContentSamples: return Next(c, { "Samples" });
    case kContentAny: return c.nextComponentPos();
    default: return 0;
    }
}

size_t QuasarSystemFeatures::isAdditionalContent(VXPathClassifier& c)
{
    return c.relocated && c.additional && c.libraryCode == 5 && c.domain == VXPathClassifier::kSystem
               ? c.nextComponentPos()
               : 0;
}

std::string QuasarSystemFeatures::getResourcePath(std::string const& sRelative, bool bEditorLibraries) const
{
    return VXPathUtils::addPathComponent(directoryForFactoryResource(bEditorLibraries), sRelative);
}

// A directory is made at the whole path, so sRelative must name a folder and not a file. The path
// is returned whether or not that worked.
std::string QuasarSystemFeatures::getUserLibraryPath(std::string const& sRelative) const
{
    const std::string s = VXPathUtils::addPathComponent(directoryForUserContent(kContentLibraries), sRelative);
    VXFSUtils::createDirectory(s, true);
    return s;
}

std::string QuasarSystemFeatures::projectDirectory(CFileRef const& project, QuasarProjDirType eType)
{
    // The import cache is a subfolder of the folder of kind 19, so both ask for the same one.
    // Other types ask with 0.
    const int iKind = eType == kProjectFolder14                                   ? 14
                      : eType == kProjectFolder19 || eType == kProjectImportCache ? 19
                                                                                  : 0;
    const CFileRef folder = GetProjectDirectoryRefForBase(project, iKind, false, 0, -1);
    // Callers have to expect an empty text when the project has no such folder.
    if (!folder.IsValid())
        return "";
    return eType == kProjectImportCache ? VXPathUtils::addPathComponent(folder.GetPath(), "Import Cache")
                                        : folder.GetPath();
}

std::string QuasarSystemFeatures::savedFileReference(std::string const& sPath, bool bContentToken)
{
    // Shared content first: it may lie below the home folder, and elsewhere on the next computer
    if (bContentToken)
        if (const size_t u = isPathInDir(sPath, GetPlatformConfig().sharedContent))
            return "TESSERA_CONTENT/" + sPath.substr(u);
    // A path below the home folder gets a tilde, so that the preset also works for a user with
    // another home. convertFileReference expands it again.
    std::string s = sPath;
    VXFSUtils::abbrevPathWithTilde(s, "");
    return s;
}

// Undoes the tilde of savedFileReference, but leaves a leading "TESSERA_CONTENT/" as it is.
std::string QuasarSystemFeatures::convertFileReference(std::string const& sStored)
{
    std::string s = sStored;
    // Has to come first, so that the calls below meet one kind of separator: "~\Music\a.wav" is
    // "~/Music/a.wav" by the time the tilde is expanded.
    std::replace(s.begin(), s.end(), '\\', '/');
    VXFSUtils::expandTildeInPath(s);
    VXFSUtils::removePrivateFromPath(s);
    return s;
}

std::string QuasarSystemFeatures::resolveAliasesInPath(std::string const& sPath, bool bResolve)
{
    std::string s = sPath;
    VXFSUtils::resolvePath(sPath, s, false, bResolve, true, 2);
    VXFSUtils::removePrivateFromPath(s);
    return s;
}

bool QuasarSystemFeatures::doesPathExist(std::string const& sPath, bool bFirstOnly)
{
    std::string sResolved;
    return doesPathExist(sPath, sResolved, bFirstOnly, true);
}

bool QuasarSystemFeatures::doesPathExist(std::string const& sPath, std::string& sResolved, bool bFirstOnly,
                                         bool bOption)
{
    const std::string s = VXPathUtils::stripTrailingSlashesInPath(sPath);
    std::string sFound; // sResolved may be sPath itself
    // The second try takes the path without following links, and is left out if bFirstOnly is set.
    for (const bool bFollowLinks : { true, false }) {
        if (!s.empty() && VXFSUtils::resolvePath(s, sFound, false, bFollowLinks, bOption, 2) &&
            VXFSUtils::fileSizeAndTimes(sFound, nullptr, nullptr, nullptr)) {
            // Only after the test for existence, which needs the path as it was resolved.
            VXFSUtils::removePrivateFromPath(sFound);
            sResolved = sFound;
            return true;
        }
        if (bFirstOnly)
            break;
    }
    // A failure never leaves an old path behind. sPath is no longer needed here, so this also
    // holds if both are one string.
    sResolved.clear();
    return false;
}
}
