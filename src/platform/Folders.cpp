/*
 * Reads folders into lists of entries, and uses such lists to tell whether a folder tree holds
 * files of given kinds and which entry has the same bytes as a file or a block of memory. The
 * search for files relies on the flags that the scan sets, to tell packages from plain folders.
 * The comparison of contents relies on the sizes from the scan and reads only files whose size
 * fits.
 */
#include "platform/Folders.h"
#include "platform/FileTools.h"
#include "platform/Forever.h"
#include "platform/Paths.h"
#include "platform/PlainLocale.h"
#include <fnmatch.h>
#include <strings.h>
#include <algorithm>
#include <cstring>
#include <filesystem>

inline namespace vxdsp {

namespace fs = std::filesystem;

static bool IsPackage(const std::string& sName)
{
    // TForever keeps the list readable while static objects are being destroyed.
    static const TForever s_vPackages = std::vector<std::string>{ "bundle", "framework", "app" };
    return VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sName), *s_vPackages, true);
}

static bool Matches(const std::string& sPattern, const std::string& sName)
{
    // Without flags "*" also covers a leading dot, so it takes kNoHidden, not a pattern such as
    // "*.wav", to leave out hidden names.
    return fnmatch(sPattern.c_str(), sName.c_str(), 0) == 0;
}

bool VXDirEntry::scanDirectory(const std::string& sFolder, std::vector<VXDirEntry>& vEntries,
                               const std::string& sInclude, const std::string& sExclude,
                               const std::vector<std::string>& vExtensions, int, int, unsigned uOptions)
{
    std::error_code error;
    // Only what this call appends gets sorted; entries that the caller already had stay in front
    // as they were.
    const size_t uFirst = vEntries.size();
    fs::directory_iterator i(sFolder, fs::directory_options::skip_permission_denied, error);
    if (error)
        return false;
    for (; !error && i != fs::directory_iterator(); i.increment(error)) {
        std::error_code ignored;
        VXDirEntry entry{ i->path().filename().string(), i->path().string() };
        // Follows links, so a link to a folder is a folder. If the type can't be found out, the
        // entry counts as a file.
        const bool bFolder = i->is_directory(ignored);
        entry.flags = (bFolder ? kFolder : 0u) | (entry.name[0] == '.' ? kHidden : 0u);
        if (bFolder && (uOptions & kMarkPackages) && IsPackage(entry.name))
            entry.flags |= kPackage;
        // The type picks the option to test: with kFiles alone, a folder is tested against
        // kFolders and left out.
        if (!(uOptions & (bFolder ? kFolders : kFiles)) || ((uOptions & kNoHidden) && (entry.flags & kHidden)) ||
            (!sInclude.empty() && !Matches(sInclude, entry.name)) ||
            (!sExclude.empty() && Matches(sExclude, entry.name)))
            continue;
        if (!bFolder && (uOptions & kWithExtension) && !vExtensions.empty() &&
            !VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(entry.name), vExtensions, false))
            continue;
        // The size stays 0 if the system can't tell it, as for a pipe.
        if (!bFolder)
            if (const auto u = i->file_size(ignored); !ignored)
                entry.size = u;
        vEntries.push_back(std::move(entry));
    }
    const CPlainLocale plain; // the same order everywhere, because automation of menus counts files
    std::sort(vEntries.begin() + long(uFirst), vEntries.end(), [](const VXDirEntry& a, const VXDirEntry& b) {
        // "a" and "A" are equal here, so the exact comparison decides and puts "A" first;
        // std::sort alone promises no order for equals.
        const int i = strcasecmp(a.name.c_str(), b.name.c_str());
        return i ? i < 0 : a.name < b.name;
    });
    // After an error midway the entries read so far are in the list, sorted, although the answer
    // is false.
    return !error;
}

bool VXDirEntry::directoryContainsSupportedFiles(const std::string& sFolder,
                                                 const std::vector<std::string>& vExtensions, int iDepth, bool b1,
                                                 bool b2, bool b3, bool bPackagesAsFiles)
{
    std::vector<VXDirEntry> vEntries;
    scanDirectory(sFolder, vEntries, "", "", vExtensions, 0, 0,
                  kFiles | kFolders | kWithExtension | kNoHidden | kMarkPackages);
    const auto isFile = [&](const VXDirEntry& entry) {
        if (!(entry.flags & kFolder))
            return true;
        // A package counts only if its own extension is wanted.
        return bPackagesAsFiles && (entry.flags & kPackage) &&
               VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(entry.name), vExtensions, false);
    };
    if (std::any_of(vEntries.begin(), vEntries.end(), isFile))
        return true;
    // Goes deeper only when this level has no match. The falling iDepth also ends loops made by
    // links. Packages that count as files aren't entered.
    return iDepth > 1 && std::any_of(vEntries.begin(), vEntries.end(), [&](const VXDirEntry& entry) {
               return (entry.flags & kFolder) && !(bPackagesAsFiles && (entry.flags & kPackage)) &&
                      directoryContainsSupportedFiles(entry.fullPath, vExtensions, iDepth - 1, b1, b2, b3,
                                                      bPackagesAsFiles);
           });
}

const VXDirEntry* VXDirEntry::findFirstIdenticalFile(const std::string& sPath, const std::vector<VXDirEntry>& vEntries)
{
    std::string sContent;
    return ReadFileContent(sPath, sContent) ? findFirstIdenticalFile(sContent.data(), sContent.size(), vEntries)
                                            : nullptr;
}

const VXDirEntry* VXDirEntry::findFirstIdenticalFile(const void* pData, size_t uSize,
                                                     const std::vector<VXDirEntry>& vEntries)
{
    std::string sContent;
    // The size is compared again after reading, because the file may have changed since the scan
    // and memcmp must not run past its end. The answer points into vEntries and is valid only as
    // long as that list is unchanged.
    for (const VXDirEntry& entry : vEntries)
        if (!(entry.flags & kFolder) && entry.size == uSize && ReadFileContent(entry.fullPath, sContent) &&
            sContent.size() == uSize && std::memcmp(sContent.data(), pData, uSize) == 0)
            return &entry;
    return nullptr;
}
}
