/*
 * Builds names for analysis files from preset, source, zone and content, and takes such names
 * apart again. constructQsaFilename joins the parts with hyphens. The two functions after it
 * recover the zone's name or cut off the preset's, so a change to the format must be made in the
 * patterns as well. The functions work on strings alone and don't look at the disk.
 */
#include "quasar/preset/text/SavedFileNames.h"
#include "platform/Paths.h"
#include <regex>

namespace QuasarSharedLib2 {

std::string fileNameFrom(std::string s)
{
    // The cast matters where char is signed: bytes of UTF-8 letters would be negative there, count
    // as less than a blank and be replaced.
    for (char& c : s)
        if (c == '/' || (unsigned char)c < ' ' || c == 0x7F)
            c = '_';
    // "..a" becomes "__a", so the result can't be "." or ".." and isn't hidden.
    for (size_t i = 0; i < s.size() && s[i] == '.'; ++i)
        s[i] = '_';
    return s;
}

std::string constructQsaFilename(std::string const& sName, std::string const& sZone, std::string const& sContent,
                                 int iSource, int iIndex)
{
    std::string s;
    const auto add = [&s](std::string const& sPart) {
        if (!sPart.empty())
            (s += s.empty() ? "" : "-") += sPart;
    };
    // The source letter and the number come only with a preset name. Without one, "Warm" and "AS"
    // give just "Warm-AS.qsa".
    if (!sName.empty()) {
        char a[24];
        std::snprintf(a, sizeof a, "%c%04d", char('A' + iSource), iIndex);
        add(fileNameFrom(sName) + a);
    }
    add(fileNameFrom(sZone));
    add(sContent);
    return VXPathUtils::addFilenameExtension(s, "qsa");
}

std::string extractZoneNameFromQsaFilename(std::string const& sName, bool bLegacy)
{
    // Today's names, those without a preset's, old ones, very old ones; and samples cut out of others
    static const std::regex patterns[] = {
        std::regex("^.*?[A-D][0-9]{2,4}-(.*?)-(A|S|AF|SF|AS|ASF)(_[0-9]+)?$"),
        std::regex("^(.*?)(-[A-D])?-(A|S|AF|SF|AS|ASF)(-?[0-9]{1,4})?(_[0-9]+)?$"),
        std::regex("^.*?[A-D][0-9]{2,4}-(.*?)(-S[A-D]Z[0-9]+)?$"),
        std::regex("^(.*?)[A-D][0-9]{2,4}$"),
        std::regex("^(.*?)_[0-9]+(-[0-9]+-[0-9]+)?(_[rpo25])?$"),
    };
    // The order matters because several patterns can match. "PadA0005-Warm-AS" gives "Warm" with
    // today's order, but "Warm-AS" with the legacy one, which tries the old form first.
    static constexpr int kOrder[2][5] = { { 0, 1, 2, 3, 4 }, { 2, 3, 0, 1, 4 } };
    std::smatch match;
    if (sName.size() < 256) // as long as names of files are; matching takes stack for each letter
        for (const int i : kOrder[bLegacy])
            if (std::regex_match(sName, match, patterns[i]))
                return match[1];
    return sName;
}

std::string stripPresetNameFromQsaFilename(std::string const& sPath, std::string const& sPreset, int iSource, int iZone)
{
    const std::string sFile = VXPathUtils::lastPathComponent(sPath);
    const std::string sStem = VXPathUtils::deleteFilenameExtension(sFile), sSource = sPreset + char('A' + iSource);
    char a[16];
    std::snprintf(a, sizeof a, "%02d-", iZone);
    // For preset "Pad", source 0 and zone 5, both "PadA-Warm.qsa" and "PadA05-Warm.qsa" give
    // "Warm.qsa". A stem that consists of the prefix alone is left whole, so that a name remains.
    for (std::string const& sPrefix : { sSource + "-", sSource + a })
        if (sPrefix.size() < sStem.size() && sStem.starts_with(sPrefix))
            return sFile.substr(sPrefix.size());
    return sFile;
}
}
