/*
 * Turns folders on disk into KATree nodes or plain name lists. getDirectoryList adds a single
 * level and filters it for browsing, while getDirectoryTree descends through all folders and
 * numbers the files as it meets them. getFlatListFromDirectoryTree then makes display names from
 * such a tree, relying on the depth and leaf values that KATree::Add has set.
 */
#include "quasar/content/KATree.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "platform/Folders.h"
#include "platform/Paths.h"
#include <set>

inline namespace vxdsp {

KATree& KATree::operator=(const KATree& other)
{
    if (this == &other)
        return *this;
    // The copies are complete before anything in this node changes, so other may be one of its own
    // descendants. That is also why children is replaced last: doing so can destroy other.
    std::vector<std::unique_ptr<KATree>> vChildren;
    for (const auto& pChild : other.children) {
        vChildren.push_back(std::make_unique<KATree>(*pChild));
        vChildren.back()->parent = this;
    }
    // parent isn't copied, as the node keeps its place in its own tree. depth is taken from other
    // unchanged, even if this node sits at another level.
    name = other.name;
    depth = other.depth;
    fileIndex = other.fileIndex;
    leaf = other.leaf;
    children = std::move(vChildren);
    return *this;
}

KATree& KATree::Add(std::string sName, bool bLeaf)
{
    // Each node has its own allocation, so the returned reference stays valid while more siblings
    // are added and the vector grows.
    KATree& child = *children.emplace_back(std::make_unique<KATree>());
    child.name = std::move(sName);
    child.parent = this;
    child.depth = depth + 1;
    child.leaf = bLeaf;
    return child;
}

constexpr unsigned kScanFlag = 0x8;

void QuasarSystemFeatures::getDirectoryList(std::string const& sFolder, KATree& tree,
                                            std::vector<std::string> const& vExtensions, int iDepth,
                                            bool bPackagesAsFolders, bool bScanFlag)
{
    // The resolved path serves only to recognise the root and the volumes directly below /Volumes;
    // the scan uses the folder as given.
    const std::string sResolved = QuasarSystemFeatures::resolveAliasesInPath(sFolder, true);
    const bool bRoot = VXPathUtils::comparePaths(sResolved, "/");
    const bool bVolume =
        !bRoot && VXPathUtils::comparePaths(VXPathUtils::deleteLastPathComponent(sResolved), "/Volumes");
    std::vector<VXDirEntry> vEntries;
    VXDirEntry::scanDirectory(sFolder, vEntries, "", "*consolidated*.caf", vExtensions, 1, 0,
                              0x645 | (bScanFlag ? kScanFlag : 0) |
                                  (bPackagesAsFolders ? 0 : unsigned(VXDirEntry::kMarkPackages)));
    for (const VXDirEntry& entry : vEntries) {
        const bool bFolder = entry.flags & VXDirEntry::kFolder;
        const bool bPackage = !bPackagesAsFolders && (entry.flags & VXDirEntry::kPackage);
        // Hidden entries are dropped, except for Volumes in the root, which leads to the mounted
        // disks.
        if ((entry.flags & VXDirEntry::kHidden) && !(bRoot && bFolder && entry.name == "Volumes"))
            continue;
        // Leaves out folders in which the search finds no supported file. In the root, at the top
        // of a volume, or with iDepth below 1 this isn't checked and folders are listed
        // regardless.
        if (!bRoot && bFolder && iDepth >= 1 && !bVolume &&
            !VXDirEntry::directoryContainsSupportedFiles(entry.fullPath, vExtensions, iDepth, false, true, true,
                                                         !bPackagesAsFolders))
            continue;
        // A package counts as a leaf unless the caller wants packages treated as folders.
        tree.Add(entry.name, !bFolder || bPackage);
    }
}

static void AddTree(std::string const& sFolder, KATree& tree, unsigned long& uFiles,
                    std::vector<std::string> const& vExtensions, unsigned uOptions, std::set<std::string>& seen)
{
    // Comparing resolved paths ends the recursion when an alias leads back to a folder above it. A
    // folder reached a second time keeps the node its caller has added, but without children.
    if (!seen.insert(QuasarSystemFeatures::resolveAliasesInPath(sFolder, true)).second)
        return;
    std::vector<VXDirEntry> vEntries;
    VXDirEntry::scanDirectory(sFolder, vEntries, "", "", vExtensions, 1, 0, uOptions);
    for (const VXDirEntry& entry : vEntries) {
        const bool bFolder = entry.flags & VXDirEntry::kFolder;
        KATree& child = tree.Add(entry.name, !bFolder);
        // The counter is passed down by reference, so numbering continues across folders: if a
        // subfolder takes files 0 and 1, the next file beside it gets 2. Folders use no number.
        if (bFolder)
            AddTree(entry.fullPath, child, uFiles, vExtensions, uOptions, seen);
        else
            child.fileIndex = unsigned(uFiles++);
    }
}

void QuasarSystemFeatures::getDirectoryTree(std::string const& sFolder, KATree& tree, unsigned long& uFiles,
                                            std::vector<std::string> const& vExtensions, bool bScanFlag)
{
    // Folders are remembered for one call only. uFiles isn't reset, so a caller can scan several
    // folders and keep numbering on.
    std::set<std::string> seen;
    AddTree(sFolder, tree, uFiles, vExtensions, 0x6C5 | (bScanFlag ? kScanFlag : 0), seen);
}

unsigned long QuasarSystemFeatures::getDirectoryTree(std::string const& sFolder, KATree& tree,
                                                     std::vector<std::string> const& vExtensions, bool bScanFlag)
{
    // Starting from 0 makes the final counter the number of files.
    unsigned long uFiles = 0;
    getDirectoryTree(sFolder, tree, uFiles, vExtensions, bScanFlag);
    return uFiles;
}

unsigned long QuasarSystemFeatures::getDirectoryTree(std::string const& sFolder, std::vector<std::string>& vNames,
                                                     std::vector<std::string> const& vExtensions, bool bScanFlag)
{
    std::vector<VXDirEntry> vEntries;
    VXDirEntry::scanDirectory(sFolder, vEntries, "", "", vExtensions, 0, 0, 0x2C5 | (bScanFlag ? kScanFlag : 0));
    // Earlier names are discarded, unlike in getFlatListFromDirectoryTree, which appends to what
    // is there.
    vNames.clear();
    for (const VXDirEntry& entry : vEntries)
        vNames.push_back(entry.name);
    return vNames.size();
}

void QuasarSystemFeatures::getFlatListFromDirectoryTree(KATree const& tree, std::vector<std::string>& vNames)
{
    // Goes depth first and puts only the nearest folder before a name. Below a root of depth 0,
    // Kick.wav gives "Kick", Drums/Kick.wav gives "Drums/Kick", and Drums/Old/Kick.wav gives
    // "Old/Kick". Folders without files add nothing.
    for (const auto& pChild : tree.children)
        if (!pChild->leaf)
            getFlatListFromDirectoryTree(*pChild, vNames);
        else
            vNames.push_back((pChild->depth >= 2 ? tree.name + "/" : "") +
                             VXPathUtils::deleteFilenameExtension(pChild->name));
}
}
