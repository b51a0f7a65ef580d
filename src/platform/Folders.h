#pragma once
#include <string>
#include <vector>

inline namespace vxdsp {

// An entry of a folder
struct VXDirEntry
{
    enum EFlag : unsigned { kFolder = 1, kPackage = 8, kHidden = 16 }; // a package: a folder that counts as a file
    enum EOption : unsigned {
        kWithExtension = 0x40, // of files only those with one of vExtensions, unless that is empty
        kNoHidden = 0x80,
        kMarkPackages = 0x100,
        kFiles = 0x200,
        kFolders = 0x400
    };

    std::string name, fullPath;
    unsigned flags = 0;
    unsigned long long size = 0;

    // Appends the entries of the folder, sorted by name without regard to case. sInclude and sExclude are patterns with
    // "*" and "?"; empty: none. The two numbers have no effect.
    static bool scanDirectory(const std::string& sFolder, std::vector<VXDirEntry>& vEntries,
                              const std::string& sInclude, const std::string& sExclude,
                              const std::vector<std::string>& vExtensions, int, int, unsigned uOptions);
    // Whether a file with one of the extensions lies in the folder, up to iDepth levels deep; 1: the folder alone
    static bool directoryContainsSupportedFiles(const std::string& sFolder, const std::vector<std::string>& vExtensions,
                                                int iDepth, bool, bool, bool, bool bPackagesAsFiles);
    // The first entry with the same content, or null
    static const VXDirEntry* findFirstIdenticalFile(const std::string& sPath, const std::vector<VXDirEntry>& vEntries);
    static const VXDirEntry* findFirstIdenticalFile(const void* pData, size_t uSize,
                                                    const std::vector<VXDirEntry>& vEntries);
};
}
