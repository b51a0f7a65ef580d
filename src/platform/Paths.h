#pragma once
#include <string>
#include <vector>

inline namespace vxdsp {

// Paths as texts: UTF-8 with "/". Nothing here looks at the disk.
class VXPathUtils
{
public:
    static std::string addPathComponent(const std::string& sBase, const std::string& sComponent);
    static std::string lastPathComponent(const std::string& sPath);       // "a/b/" has "b"
    static std::string nameFromPath(const std::string& sPath);            // without folder and extension
    static std::string deleteLastPathComponent(const std::string& sPath); // "/x" leaves "/", "x" nothing
    static std::string currPathComponent(const std::string& sPath, size_t uPosition);
    static std::string filenameExtension(const std::string& sPath); // without its dot; ".hidden" has none
    static std::string addFilenameExtension(const std::string& sName, const std::string& sExtension);
    static std::string deleteFilenameExtension(const std::string& sPath); // keeps the folder
    static bool isValidFilenameExtension(const std::string& sExtension, const std::vector<std::string>& vExtensions,
                                         bool bCaseSensitive);
    // Where the part of the path inside the folder begins; 0: the path doesn't lie in the folder
    static size_t isPathWithinDirectory(const std::string& sPath, const std::string& sFolder, bool = false);
    static bool comparePaths(const std::string& sA, const std::string& sB);  // ignores doubled and trailing slashes
    static std::string simplifyPath(const std::string& sPath, bool = false); // without "//", "/./" and "x/.."
    static std::string stripTrailingSlashesInPath(const std::string& sPath);
};

// Files and folders by their paths. Any thread but the audio thread; nothing throws.
class VXFSUtils
{
public:
    // False if nothing lies there. Times are in seconds since 1970: pChanged of the last change of any kind, pModified
    // of the content's.
    static bool fileSizeAndTimes(const std::string& sPath, unsigned long long* pSize, long* pChanged, long* pModified);
    static bool createDirectory(const std::string& sPath, bool bWithParents); // true if the folder exists afterwards
    // The absolute path, with links followed or not. The last component may be missing, but its folder must exist.
    static bool resolvePath(const std::string& sPath, std::string& sResult, bool, bool bFollowLinks, bool, int);
    static void makePathAbsolute(std::string& sPath);
    static void expandTildeInPath(std::string& sPath);
    static void abbrevPathWithTilde(std::string& sPath, const std::string& sUser); // "": the current user
    static void removePrivateFromPath(std::string&) {} // other systems put a prefix before some folders
    static bool isSymLink(const std::string& sPath);
    static bool readSymLink(const std::string& sPath, std::string& sTarget);
    static bool isDirectory(const std::string& sPath);
    static bool deleteFile(const std::string& sPath, bool = false);
    static bool deleteDirectory(const std::string& sPath, bool, bool bWithContent);
    static bool copyFile(const std::string& sFrom, const std::string& sTo); // replaces an existing file
    static std::string homeDirectoryForUser(const std::string& sUser);
    static std::string realUserNameAndHomeDirectory(std::string& sHome); // answers the name
};
}
