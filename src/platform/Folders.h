#pragma once
#include <string>
#include <vector>

// One thing in a folder
struct VXDirEntry
{
    enum EFlag : unsigned { kFolder = 1, kPackage = 8, kHidden = 16 }; // a package is a folder to be taken as a file
    enum EOption : unsigned {
        kWithExtension = 0x40, // files only with one of the extensions, if there are any
        kNoHidden = 0x80,
        kMarkPackages = 0x100,
        kFiles = 0x200,
        kFolders = 0x400
    };

    std::string name, fullPath;
    unsigned flags = 0;
    unsigned long long size = 0;

    // Appends what lies in the folder, by name without regard to case. Include and exclude are patterns with "*" and
    // "?", empty for none; the two numbers change nothing.
    static bool scanDirectory(const std::string& sFolder, std::vector<VXDirEntry>& vEntries,
                              const std::string& sInclude, const std::string& sExclude,
                              const std::vector<std::string>& vExtensions, int, int, unsigned uOptions);
    // Whether a file with one of the extensions lies in the folder, or up to so many levels deep; 1 is the folder alone
    static bool directoryContainsSupportedFiles(const std::string& sFolder, const std::vector<std::string>& vExtensions,
                                                int iDepth, bool, bool, bool, bool bPackagesAsFiles);
    // The first entry with the same bytes, or null
    static const VXDirEntry* findFirstIdenticalFile(const std::string& sPath, const std::vector<VXDirEntry>& vEntries);
    static const VXDirEntry* findFirstIdenticalFile(const void* pData, size_t uSize,
                                                    const std::vector<VXDirEntry>& vEntries);
};
