/*
 * Takes paths apart and puts them together, and does the file work that goes with them. The
 * VXPathUtils functions handle text alone and never look at the disk, so they also work for paths
 * that don't exist. The VXFSUtils functions ask the system and build on them, mostly stripping or
 * simplifying a path before it is used. Failures come back as false, an empty string or an
 * unchanged path, and the std::filesystem calls that touch the disk are given an error code so
 * that they don't throw for them.
 */
#include "platform/Paths.h"
#include "platform/FileTools.h"
#include "platform/PlainLocale.h"
#include "platform/PlatformConfig.h"
#include <pwd.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <filesystem>

inline namespace vxdsp {

namespace fs = std::filesystem;

// "/a/b//" becomes "/a/b". A path of slashes only keeps one, so the root stays the root, and an
// empty path stays empty.
std::string VXPathUtils::stripTrailingSlashesInPath(const std::string& sPath)
{
    const size_t u = sPath.find_last_not_of('/');
    return u == std::string::npos ? sPath.substr(0, 1) : sPath.substr(0, u + 1);
}

// Exactly one slash joins the parts: "/a/" and "/b" give "/a/b". If either part is empty, the
// other comes back unchanged.
std::string VXPathUtils::addPathComponent(const std::string& sBase, const std::string& sComponent)
{
    if (sBase.empty() || sComponent.empty())
        return sBase + sComponent;
    const std::string sFolder = stripTrailingSlashesInPath(sBase);
    const size_t u = sComponent.find_first_not_of('/');
    return (sFolder == "/" ? sFolder : sFolder + "/") + (u == std::string::npos ? "" : sComponent.substr(u));
}

// "/a/b/" gives "b"; the root gives an empty string.
std::string VXPathUtils::lastPathComponent(const std::string& sPath)
{
    const std::string s = stripTrailingSlashesInPath(sPath);
    return s.substr(s.rfind('/') + 1); // if there is no '/', npos + 1 is 0
}

std::string VXPathUtils::nameFromPath(const std::string& sPath)
{
    return deleteFilenameExtension(lastPathComponent(sPath));
}

// The cut keeps the slash, so that "/a" gives "/" and not an empty string. A lone name has no
// folder and gives an empty one.
std::string VXPathUtils::deleteLastPathComponent(const std::string& sPath)
{
    const std::string s = stripTrailingSlashesInPath(sPath);
    const size_t u = s.rfind('/');
    return u == std::string::npos ? "" : stripTrailingSlashesInPath(s.substr(0, u + 1));
}

std::string VXPathUtils::currPathComponent(const std::string& sPath, size_t uPosition)
{
    // In the last component find answers npos; the count is then far too large, and substr cuts it
    // at the end of the string.
    return uPosition < sPath.size() ? sPath.substr(uPosition, sPath.find('/', uPosition) - uPosition) : "";
}

// Position of the dot before the extension, or npos
static size_t ExtensionDot(const std::string& sPath)
{
    // Without a slash, npos + 1 makes the name start at 0. A dot that opens the name, as in
    // "/a/.x", or that belongs to a folder, as in "/a.b/c", starts no extension.
    const size_t uName = sPath.rfind('/') + 1, uDot = sPath.rfind('.');
    return uDot == std::string::npos || uDot <= uName ? std::string::npos : uDot;
}

std::string VXPathUtils::filenameExtension(const std::string& sPath)
{
    const size_t u = ExtensionDot(sPath);
    return u == std::string::npos ? "" : sPath.substr(u + 1);
}

std::string VXPathUtils::addFilenameExtension(const std::string& sName, const std::string& sExtension)
{
    return sName + "." + sExtension;
}

std::string VXPathUtils::deleteFilenameExtension(const std::string& sPath)
{
    // With npos, substr takes the whole path.
    return sPath.substr(0, ExtensionDot(sPath));
}

bool VXPathUtils::isValidFilenameExtension(const std::string& sExtension, const std::vector<std::string>& vExtensions,
                                           bool bCaseSensitive)
{
    // strcasecmp goes by the current locale, so this object has to live until the search is over.
    const CPlainLocale plain;
    return std::any_of(vExtensions.begin(), vExtensions.end(), [&](const std::string& s) {
        return bCaseSensitive ? s == sExtension : strcasecmp(s.c_str(), sExtension.c_str()) == 0;
    });
}

// Answers where the rest of the path begins: for "/a/b/c" in "/a/b" it is 5. 0 means outside, or
// the folder itself. "/a/bc" is outside, because a slash must follow the folder's name.
size_t VXPathUtils::isPathWithinDirectory(const std::string& sPath, const std::string& sFolder, bool)
{
    const std::string s = stripTrailingSlashesInPath(sFolder);
    if (s.empty() || !sPath.starts_with(s) || (s != "/" && sPath.size() > s.size() && sPath[s.size()] != '/'))
        return 0;
    const size_t u = sPath.find_first_not_of('/', s.size());
    return u == std::string::npos ? 0 : u;
}

static std::string OneSlashEach(const std::string& sPath)
{
    std::string s;
    for (const char c : sPath)
        if (c != '/' || s.empty() || s.back() != '/')
            s += c;
    return VXPathUtils::stripTrailingSlashesInPath(s);
}

bool VXPathUtils::comparePaths(const std::string& sA, const std::string& sB)
{
    return OneSlashEach(sA) == OneSlashEach(sB);
}

// Resolves "." and ".." by text: "/a/./b/../c/" becomes "/a/c". Links are not looked up.
std::string VXPathUtils::simplifyPath(const std::string& sPath, bool)
{
    return sPath.empty() ? "" : stripTrailingSlashesInPath(fs::path(sPath).lexically_normal().string());
}

// stat follows links, so the values are those of the target. The times are in seconds, and
// pChanged gets the last change of status, not the creation. Any pointer may be null; on failure
// nothing is written.
bool VXFSUtils::fileSizeAndTimes(const std::string& sPath, unsigned long long* pSize, long* pChanged, long* pModified)
{
    struct stat info;
    if (stat(sPath.c_str(), &info) != 0)
        return false;
    if (pSize)
        *pSize = static_cast<unsigned long long>(info.st_size);
    if (pChanged)
        *pChanged = info.st_ctime;
    if (pModified)
        *pModified = info.st_mtime;
    return true;
}

bool VXFSUtils::createDirectory(const std::string& sPath, bool bWithParents)
{
    std::error_code error;
    bWithParents ? fs::create_directories(sPath, error) : fs::create_directory(sPath, error);
    // The create calls also answer false for a folder that was there already, so success is judged
    // by whether it exists now.
    return isDirectory(sPath);
}

bool VXFSUtils::resolvePath(const std::string& sPath, std::string& sResult, bool, bool bFollowLinks, bool, int)
{
    std::string sAbsolute = sPath;
    expandTildeInPath(sAbsolute);
    makePathAbsolute(sAbsolute);
    const fs::path path = VXPathUtils::simplifyPath(sAbsolute);
    std::error_code error;
    // The last name need not exist, but its folder must. simplifyPath has removed a trailing
    // slash, without which parent_path would answer the path itself.
    if (path.empty() || !fs::is_directory(path.parent_path(), error))
        return false;
    const fs::path resolved = bFollowLinks ? fs::weakly_canonical(path, error) : path;
    if (error) // for instance a link to itself
        return false;
    sResult = VXPathUtils::stripTrailingSlashesInPath(resolved.string());
    return true;
}

void VXFSUtils::makePathAbsolute(std::string& sPath)
{
    std::error_code error;
    if (!sPath.empty())
        if (const fs::path absolute = fs::absolute(sPath, error); !error)
            sPath = absolute.string();
}

void VXFSUtils::expandTildeInPath(std::string& sPath)
{
    // "~name/x" is left alone; only the current home is filled in.
    if (sPath == "~" || sPath.starts_with("~/"))
        sPath.replace(0, 1, homeDirectoryForUser(""));
}

void VXFSUtils::abbrevPathWithTilde(std::string& sPath, const std::string& sUser)
{
    const std::string sHome = homeDirectoryForUser(sUser);
    // The home folder itself needs its own case, since isPathWithinDirectory answers 0 for it.
    if (VXPathUtils::comparePaths(sPath, sHome))
        sPath = "~";
    else if (const size_t u = VXPathUtils::isPathWithinDirectory(sPath, sHome))
        sPath = "~/" + sPath.substr(u);
}

bool VXFSUtils::isSymLink(const std::string& sPath)
{
    std::error_code error;
    // With a slash at the end, the system would follow the link and describe its target.
    return fs::is_symlink(VXPathUtils::stripTrailingSlashesInPath(sPath), error);
}

bool VXFSUtils::readSymLink(const std::string& sPath, std::string& sTarget)
{
    std::error_code error;
    const fs::path target = fs::read_symlink(VXPathUtils::stripTrailingSlashesInPath(sPath), error);
    if (error)
        return false;
    // The target as the link stores it, so it may be relative to the link's folder.
    sTarget = target.string();
    return true;
}

bool VXFSUtils::isDirectory(const std::string& sPath)
{
    std::error_code error;
    return fs::is_directory(sPath, error);
}

bool VXFSUtils::deleteFile(const std::string& sPath, bool)
{
    // A link to a file is removed itself, not its target; a link to a folder counts as a folder
    // and is refused.
    return !sPath.empty() && !isDirectory(sPath) && unlink(sPath.c_str()) == 0;
}

bool VXFSUtils::deleteDirectory(const std::string& sPath, bool, bool bWithContent)
{
    std::error_code error;
    const std::string s = sPath.empty() ? "" : fs::weakly_canonical(sPath, error).string();
    // The root and the home folder are refused. Both sides are compared in canonical form, so a
    // detour through ".." or a link is recognised, too.
    if (error || s.empty() || s == "/" || s == fs::weakly_canonical(homeDirectoryForUser(""), error) || !isDirectory(s))
        return false;
    if (isSymLink(sPath)) // removing would delete the link or its target, and neither was asked for
        return false;
    // On failure remove_all answers the largest unsigned number, which is also above 0, so the
    // error must be checked as well. rmdir removes only an empty folder.
    return bWithContent ? fs::remove_all(s, error) > 0 && !error : rmdir(s.c_str()) == 0;
}

bool VXFSUtils::copyFile(const std::string& sFrom, const std::string& sTo)
{
    std::error_code error;
    if (!fs::is_regular_file(sFrom, error))
        return false;
    // A file copied onto itself counts as done and is not touched.
    if (fs::equivalent(sFrom, sTo, error))
        return true;
    return ReplaceFile(sTo, [&](const std::string& sPart) { return fs::copy_file(sFrom, sPart, error); });
}

// Without a user the home comes from the configuration, not from the password database. An unknown
// user gives an empty string.
std::string VXFSUtils::homeDirectoryForUser(const std::string& sUser)
{
    if (sUser.empty())
        return GetPlatformConfig().home;
    passwd const* pUser = getpwnam(sUser.c_str());
    return pUser && pUser->pw_dir ? pUser->pw_dir : "";
}

// The name belongs to the real user ID, while the home is the configured one, so the two need not
// match.
std::string VXFSUtils::realUserNameAndHomeDirectory(std::string& sHome)
{
    sHome = GetPlatformConfig().home;
    passwd const* pUser = getpwuid(getuid());
    return pUser && pUser->pw_name ? pUser->pw_name : "";
}
}
