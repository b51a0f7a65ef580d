/*
 * Builds the names of analysis files from their parts and finds the zone's name in such a name
 * again. Reading tries several patterns in turn, and a name that fits none is returned whole.
 */
#include "quasar/preset/text/AnalysisFilenames.h"
#include "platform/Forever.h"
#include "platform/Paths.h"
#include <array>
#include <cstdio>
#include <regex>

namespace QuasarSharedLib2 {

static constexpr char kExtension[] = "qsa";

bool isAnalysisFilename(std::string const& sPath)
{
    return VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath), { kExtension }, false);
}

std::string constructQsaFilename(std::string const& sName, std::string const& sZone, std::string const& sContent,
                                 int iSource, int iIndex)
{
    std::string s;
    if (!sName.empty()) {
        char acNumber[16];
        // The letter, any int and the final zero fit into 16 bytes.
        std::snprintf(acNumber, sizeof acNumber, "%c%04d", 'A' + iSource, iIndex);
        s = "-" + sName + acNumber;
    }
    for (std::string const* p : { &sZone, &sContent })
        if (!p->empty())
            s += "-" + *p;
    // Each part came with a hyphen in front, so the first one is dropped. substr(1) would throw on
    // an empty text.
    return VXPathUtils::addFilenameExtension(s.empty() ? s : s.substr(1), kExtension);
}

std::string extractZoneNameFromQsaFilename(std::string const& sName, bool bLegacy)
{
    static const TForever kPatterns = std::array{
        std::regex("^.*?[A-D][0-9]{2,4}-(.*?)-(A|S|AF|SF|AS|ASF)(_[0-9]+)?$"),
        std::regex("^(.*?)(-[A-D])?-(A|S|AF|SF|AS|ASF)(-?[0-9]{1,4})?(_[0-9]+)?$"),
        std::regex("^.*?[A-D][0-9]{2,4}-(.*?)(-S[A-D]Z[0-9]+)?$"),
        std::regex("^(.*?)[A-D][0-9]{2,4}$"),
        std::regex("^(.*?)_[0-9]+(-[0-9]+-[0-9]+)?(_[rpo25])?$"),
    };
    // A name can fit several patterns, so the order decides: `PadA0005-Warm-AS` gives `Warm` by
    // the first, but `Warm-AS` by the third, with which the old library's order begins.
    static constexpr int kOrder[2][5] = { { 0, 1, 2, 3, 4 }, { 2, 3, 0, 1, 4 } };
    // Longer texts are no filenames, and matching them would take a lot of stack
    constexpr size_t kLongestFilename = 255;
    std::smatch match;
    if (sName.size() <= kLongestFilename)
        for (int i : kOrder[bLegacy])
            if (std::regex_match(sName, match, (*kPatterns)[i]))
                return match[1];
    return sName;
}

} // namespace QuasarSharedLib2
