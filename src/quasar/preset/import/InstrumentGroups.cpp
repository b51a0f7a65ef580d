// Merges groups of an instrument that have the same start conditions, and names them after the words that they have in
// common
#include "quasar/preset/import/InstrumentLoader.h"
#include "quasar/audio/zones/ZoneStart.h"
#include <algorithm>
#include <string_view>
#include <tuple>

namespace QuasarSharedLib2 {

static constexpr char kMerged[] = "*#MERGED#*"; // the name of groups that have lost their zones
// The first number counts characters, the second one bytes.
static constexpr size_t kLeastLetters = 2, kLongestName = 63;

// Bytes of UTF-8 characters beyond ASCII fail both tests, whether char is signed or not.
static bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

// Characters in UTF-8 may be several bytes long, and none is ever cut
typedef std::vector<std::string_view> Letters;

// The views point into s, so the text has to outlive the result.
static Letters LettersOf(std::string_view s)
{
    Letters v;
    for (size_t u = 0, uNext; u < s.size(); u = uNext) {
        uNext = u + 1;
        while (uNext < s.size() && (s[uNext] & 0xC0) == 0x80)
            ++uNext;
        v.push_back(s.substr(u, uNext - u));
    }
    return v;
}

// Positions and length count entries of Letters, not bytes.
struct CommonPart
{
    size_t m_uInA = 0, m_uInB = 0, m_uLetters = 0;
};

// The longest common part; of several with the same length, the first in alphabetical order
static CommonPart LongestCommonPart(Letters const& a, Letters const& b)
{
    CommonPart best;
    std::vector<size_t> vLengths(b.size() + 1); // at k + 1: of the common part that ends at a[i] and b[k]
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t k = b.size(); k-- > 0;) {
            const size_t u = vLengths[k + 1] = a[i] == b[k] ? vLengths[k] + 1 : 0;
            const auto pNew = a.begin() + long(i + 1 - u), pBest = a.begin() + long(best.m_uInA);
            if (u > best.m_uLetters || (u > 0 && u == best.m_uLetters &&
                                        std::lexicographical_compare(pNew, pNew + long(u), pBest, pBest + long(u))))
                best = { i + 1 - u, 0, u };
        }
    const auto pPart = a.begin() + long(best.m_uInA);
    // The loop leaves the place in b open, as b may contain the part several times; the first
    // place is taken. An empty part gives 0.
    best.m_uInB = size_t(std::search(b.begin(), b.end(), pPart, pPart + long(best.m_uLetters)) - b.begin());
    return best;
}

// Takes the longest common part, then does the same with what is before it and behind it, so the
// parts keep their order. "Piano Soft Left" and "Piano Hard Left" share "Piano " and then " Left".
static void AddCommonParts(std::string& sOut, Letters const& a, Letters const& b, size_t uLeast)
{
    const CommonPart part = LongestCommonPart(a, b);
    // The test for 0 is needed even if uLeast is 0, or the recursion would go on with empty parts
    // forever.
    if (part.m_uLetters == 0 || part.m_uLetters < uLeast)
        return;
    const auto before = [](Letters const& v, size_t u) { return Letters(v.begin(), v.begin() + long(u)); };
    const auto behind = [&](Letters const& v, size_t u) {
        return Letters(v.begin() + long(u + part.m_uLetters), v.end());
    };
    AddCommonParts(sOut, before(a, part.m_uInA), before(b, part.m_uInB), uLeast);
    // Parts that were apart in the names must not grow together into one word.
    if (!sOut.empty() && !IsSpace(sOut.back()) && !IsSpace(a[part.m_uInA][0]))
        sOut += ' ';
    for (size_t u = 0; u < part.m_uLetters; ++u)
        sOut += a[part.m_uInA + u];
    AddCommonParts(sOut, behind(a, part.m_uInA), behind(b, part.m_uInB), uLeast);
}

std::string InstrumentLoader::commonSubstrings(std::string const& a, std::string const& b, size_t uLeastLetters)
{
    std::string s;
    AddCommonParts(s, LettersOf(a), LettersOf(b), uLeastLetters);
    if (s.size() > kLongestName) {
        // Steps back to the start of the character that the limit would cut. If one takes up bytes
        // 62 and 63, the name ends after 62 bytes.
        size_t u = kLongestName;
        while (u > 0 && (s[u] & 0xC0) == 0x80)
            --u;
        s.resize(u);
    }
    return s;
}

// Drops words that are too short and keeps one space behind each of the others, so "Piano  Left"
// with two spaces becomes "Piano Left".
std::string InstrumentLoader::minWordSize(std::string const& s, size_t uLeastLetters)
{
    std::string sOut;
    for (auto it = s.begin(); it != s.end();) {
        const auto itEnd = std::find_if(it, s.end(), IsSpace);
        const std::string_view word(it, itEnd);
        it = std::find_if_not(itEnd, s.end(), IsSpace);
        if (word.empty() || LettersOf(word).size() < uLeastLetters)
            continue;
        sOut += word;
        if (itEnd != s.end())
            sOut += *itEnd;
    }
    while (!sOut.empty() && IsSpace(sOut.back()))
        sOut.pop_back();
    return sOut;
}

// Zones move to another group by having their groupIndex rewritten. Emptied groups stay in the
// list under the name kMerged, because removing them would shift the indices of the others.
// Returns whether anything was moved.
bool InstrumentLoader::mergeInstrGroups(InstrRegions& vRegions, InstrRegions& vGroups)
{
    const auto startOf = [](InstrRegion const& g) {
        // Values without their condition count as -1, so leftovers in unused fields don't keep
        // groups apart.
        return std::tuple(g.trigger, g.hasKeyswitch ? g.keyswitch : -1, g.hasController ? g.controller : -1,
                          g.hasController ? g.controllerLo : -1, g.hasController ? g.controllerHi : -1);
    };
    // Groups that take turns stay as they are, since merging would lose their positions.
    const auto canMerge = [](InstrRegion const& g) { return !g.seqPositionSet && g.name != kMerged; };
    const auto moveZones = [&](int iFrom, int iTo) {
        for (InstrRegion& r : vRegions)
            if (r.groupIndex == iFrom)
                r.groupIndex = iTo;
        vGroups[size_t(iFrom)].name = kMerged;
    };
    bool bMerged = false;
    for (int i = 0; i < int(vGroups.size()); ++i) {
        InstrRegion& group = vGroups[size_t(i)];
        if (!canMerge(group))
            continue;
        // A group that simply starts with the note adds no condition, so its zones do without one
        // and get the index -1.
        if (group.trigger == kTriggerNoteStart && !group.hasKeyswitch && !group.hasController) {
            moveZones(i, -1);
            bMerged = true;
            continue;
        }
        for (int k = i + 1; k < int(vGroups.size()); ++k) {
            InstrRegion const& other = vGroups[size_t(k)];
            if (!canMerge(other) || startOf(other) != startOf(group))
                continue;
            // The name shrinks with each group that joins, to what it still has in common with the
            // next name.
            group.name = minWordSize(commonSubstrings(group.name, other.name, kLeastLetters), kLeastLetters);
            if (group.name.empty())
                group.name = "Merged Group";
            moveZones(k, i);
            bMerged = true;
        }
    }
    return bMerged;
}

} // namespace QuasarSharedLib2
