/*
 * Turns texts that people write into something that can be compared, converted or shown: names,
 * quantities with units, and note values. PlainText is the common ground, since names, numbers,
 * units and note endings go through it before they are compared. Units pass through UnitName and
 * then FindUnit, whose table gives each one a kind and a factor, and ReadQuantity converts by the
 * ratio of two factors. Nothing here keeps state beyond constant tables, so the calls may come in
 * any order.
 */
#include "Texts.h"
#include "Arguments.h"
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

std::string LowerCase(std::string s)
{
    // The parameter is an unsigned char because std::tolower is undefined for negative values,
    // which bytes of UTF-8 are where char is signed.
    std::transform(s.begin(), s.end(), s.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return s;
}

std::string PlainText(std::string s)
{
    // A no-break space takes two bytes in UTF-8. They must become plain spaces before std::unique,
    // or a mix of both kinds would not shrink to one.
    for (size_t u; (u = s.find("\u00A0")) != std::string::npos;)
        s.replace(u, 2, " ");
    s.erase(std::unique(s.begin(), s.end(), [](char a, char b) { return a == ' ' && b == ' '; }), s.end());
    // A text without anything but spaces gives npos here. The minimum turns that into the size,
    // from which substr returns an empty text instead of throwing.
    const size_t uFirst = std::min(s.find_first_not_of(' '), s.size());
    return LowerCase(s.substr(uFirst, s.find_last_not_of(' ') + 1 - uFirst));
}

std::string WithoutSpaces(const std::string& s)
{
    std::string sPlain = PlainText(s);
    std::erase(sPlain, ' ');
    return sPlain;
}

std::string Printable(std::string s)
{
    // Packs the kept bytes to the front of the same string. u never gets ahead of the byte being
    // read, so nothing is overwritten before its turn.
    size_t u = 0;
    for (char c : s)
        if ((c & 0xE0) == 0x80 && u > 0 && s[u - 1] == '\xC2') // U+0080 to U+009F
            --u;
        else if (((unsigned char)c >= 32 && c != 127) || c == '\n' || c == '\t')
            s[u++] = c;
    s.resize(u);
    return s;
}

// How many letters have to be changed, added or removed
static size_t Distance(const std::string& a, const std::string& b)
{
    // One row of the edit distance table is enough: v[j] is the cost of turning the letters of a
    // read so far into the first j letters of b. Letters are bytes here, so a letter beyond ASCII
    // counts more than once.
    std::vector<size_t> v(b.size() + 1);
    std::iota(v.begin(), v.end(), size_t(0));
    for (size_t i = 1; i <= a.size(); ++i) {
        // uDiagonal holds the value up and to the left, which the row itself has already lost. It
        // has to be saved before v[j] is overwritten.
        size_t uDiagonal = std::exchange(v[0], i);
        for (size_t j = 1; j <= b.size(); ++j) {
            const size_t uChanged = uDiagonal + (a[i - 1] != b[j - 1]);
            uDiagonal = v[j];
            v[j] = std::min({ uChanged, v[j] + 1, v[j - 1] + 1 });
        }
    }
    return v.back();
}

// One slip is allowed, and one more for every four letters of the shorter text. "gian" and "gain"
// differ by 2 and have a limit of 1 + 4 / 4 = 2, so they are near; "ab" and "cd" also differ by 2,
// but their limit is 1.
static bool IsNear(size_t uDistance, const std::string& a, const std::string& b)
{
    return uDistance <= 1 + std::min(a.size(), b.size()) / 4;
}
// Compares the texts as they are: a difference in case counts as a change unless the caller has
// removed it.
bool AreAlike(const std::string& a, const std::string& b) { return IsNear(Distance(a, b), a, b); }

std::string DidYouMean(const std::string& sText, const std::vector<std::string>& vNames)
{
    constexpr size_t kMost = 3;
    const std::string sWanted = PlainText(sText);
    std::vector<std::pair<size_t, std::string>> vNear;
    for (const std::string& sName : vNames) {
        const std::string sPlain = PlainText(sName);
        // Part of a name counts even if the rest makes the distance too large: "thresh" is 3
        // letters short of "Threshold", where the limit is 2. Texts of one or two letters are left
        // out, as they occur in too many names.
        const bool bPart = sWanted.size() > 2 && sPlain.find(sWanted) != std::string::npos;
        const size_t uDistance = bPart ? 2 : Distance(sWanted, sPlain);
        if ((bPart || IsNear(uDistance, sWanted, sPlain)) &&
            std::none_of(vNear.begin(), vNear.end(), [&](auto& near) { return near.second == sName; }))
            vNear.emplace_back(uDistance, sName);
    }
    // Stable, so that equally near names stay in the order of vNames. Parts of names rank like two
    // slips.
    std::stable_sort(vNear.begin(), vNear.end(), [](auto& a, auto& b) { return a.first < b.first; });
    std::string s;
    const size_t uCount = std::min(vNear.size(), kMost);
    for (size_t i = 0; i < uCount; ++i)
        s += (i == 0 ? "; did you mean '" : i + 1 == uCount ? " or '" : ", '") + vNear[i].second + "'";
    return s.empty() ? s : s + "?";
}

enum class EKind { Frequency, Time, Pitch, Level, Angle, Share, Length, Frames, Tempo };
static constexpr struct
{
    // Has to be in the form that UnitName returns, in lower case and without spaces, because
    // FindUnit compares exactly.
    char const* m_pName;
    EKind m_eKind;
    double m_dFactor; // factor to the first unit of its kind
} kUnits[] = {
    { "hz", EKind::Frequency, 1.0 },   { "khz", EKind::Frequency, 1e3 },   { "s", EKind::Time, 1.0 },
    { "sec", EKind::Time, 1.0 },       { "second", EKind::Time, 1.0 },     { "seconds", EKind::Time, 1.0 },
    { "ms", EKind::Time, 1e-3 },       { "msec", EKind::Time, 1e-3 },      { "us", EKind::Time, 1e-6 },
    { "µs", EKind::Time, 1e-6 },       { "semi", EKind::Pitch, 1.0 },      { "semis", EKind::Pitch, 1.0 },
    { "semitone", EKind::Pitch, 1.0 }, { "semitones", EKind::Pitch, 1.0 }, { "st", EKind::Pitch, 1.0 },
    { "c", EKind::Pitch, 0.01 },       { "ct", EKind::Pitch, 0.01 },       { "cent", EKind::Pitch, 0.01 },
    { "cents", EKind::Pitch, 0.01 },   { "oct", EKind::Pitch, 12.0 },      { "octave", EKind::Pitch, 12.0 },
    { "octaves", EKind::Pitch, 12.0 }, { "db", EKind::Level, 1.0 },        { "dbfs", EKind::Level, 1.0 },
    { "lufs", EKind::Level, 1.0 },     { "lkfs", EKind::Level, 1.0 },      { "°", EKind::Angle, 1.0 },
    { "deg", EKind::Angle, 1.0 },      { "degrees", EKind::Angle, 1.0 },   { "%", EKind::Share, 1.0 },
    { "percent", EKind::Share, 1.0 },  { "m", EKind::Length, 1.0 },        { "cm", EKind::Length, 0.01 },
    { "samples", EKind::Frames, 1.0 }, { "sample", EKind::Frames, 1.0 },   { "sam", EKind::Frames, 1.0 },
    { "frames", EKind::Frames, 1.0 },  { "bpm", EKind::Tempo, 1.0 },
};

// Returns null for an unknown or empty name. The pointer goes into the constant table and stays
// valid.
static auto const* FindUnit(const std::string& sName)
{
    auto const* const p =
        std::find_if(std::begin(kUnits), std::end(kUnits), [&](auto& unit) { return sName == unit.m_pName; });
    return p == std::end(kUnits) ? nullptr : p;
}

// Some parameters have spaces before their unit, or dots or a remark behind it, such as "50 % (-6 dB)"
static std::string UnitName(const std::string& s)
{
    // The search for the bracket begins at the second letter, so a unit that itself begins with a
    // bracket isn't cut to nothing. " % (-6 dB)" becomes "%(-6db)" and then "%".
    const std::string sAll = WithoutSpaces(s), sName = sAll.substr(0, sAll.find('(', 1));
    return sName.substr(0, sName.find_last_not_of('.') + 1);
}

static bool IsSameUnit(const std::string& a, const std::string& b)
{
    // Without this limit "m" and "ms" would pass for singular and plural, and metres for
    // milliseconds.
    constexpr size_t kWord = 3; // letters from which on a plural counts: "1 grain", "2 grains"
    return a == b || (a.size() >= kWord && a + "s" == b) || (b.size() >= kWord && b + "s" == a);
}

// The number goes into dValue before its unit is looked at, so a caller must not use dValue after
// false: it may hold the unconverted number.
bool ReadQuantity(const std::string& sText, const std::string& sUnit, double& dValue)
{
    const std::string s = PlainText(sText);
    // std::from_chars doesn't accept a leading plus. For an empty text s[0] is the terminating
    // zero, which is fine to read.
    const char* const pBegin = s.c_str() + (s[0] == '+');
    auto number = std::from_chars(pBegin, s.c_str() + s.size(), dValue);
    if (double dPower; number.ec == std::errc() && *number.ptr == '^') { // "10^3"
        number = std::from_chars(number.ptr + 1, s.c_str() + s.size(), dPower);
        dValue = std::pow(dValue, dPower);
    }
    // std::from_chars also reads "inf" and "nan", which are no quantities, and a power can
    // overflow.
    if (number.ec != std::errc() || !std::isfinite(dValue))
        return false;
    const std::string sGiven = UnitName(number.ptr), sWanted = UnitName(sUnit);
    // A number alone counts as being in sUnit already. Equal names pass without the table, so
    // units that it doesn't list work too, as long as nothing has to be converted.
    if (sGiven.empty() || IsSameUnit(sGiven, sWanted))
        return true;
    auto const* const pWanted = FindUnit(sWanted);
    // A lone "k" means thousand. For a frequency it means kHz: "2k" gives 2000 for Hz, but 2 for
    // kHz, as 1e3 / 1e3 is 1.
    if (sGiven == "k") {
        dValue *= pWanted && pWanted->m_eKind == EKind::Frequency ? 1e3 / pWanted->m_dFactor : 1e3;
        return true;
    }
    auto const* const pGiven = FindUnit(sGiven);
    if (!pGiven || !pWanted || pGiven->m_eKind != pWanted->m_eKind)
        return false;
    // By way of the first unit of the kind: 250 ms in s is 250 * 0.001 / 1 = 0.25, and 1 octave in
    // cents is 1 * 12 / 0.01 = 1200.
    dValue *= pGiven->m_dFactor / pWanted->m_dFactor;
    return true;
}

std::string PitchUnit(const std::string& sUnit)
{
    auto const* const p = FindUnit(UnitName(sUnit));
    // The factor tells the names apart: below 1 are cents, 1 are semitones, and above 1 are
    // octaves, which keep their name.
    return !p || p->m_eKind != EKind::Pitch || p->m_dFactor > 1.0 ? sUnit : p->m_dFactor < 1.0 ? "ct" : "st";
}

std::string UnitBehind(const std::string& sText)
{
    double d;
    // The first character that can't belong to a number ends it. ReadQuantity then checks that
    // what stands before is one: "-" alone or an empty beginning gives an empty result.
    const size_t uEnd = sText.find_first_not_of("+-0123456789.^ ");
    if (uEnd == std::string::npos || !ReadQuantity(sText.substr(0, uEnd), "", d) || sText[uEnd] == '/' ||
        sText[uEnd] == '|' || sText.find(':', uEnd + 1) != std::string::npos)
        return "";
    return sText.substr(uEnd, sText.find(" (", uEnd) - uEnd);
}

std::vector<std::string> SameNoteValue(const std::string& sText)
{
    static const std::vector<std::vector<std::string>> s_Ends = { { "t", " triplet", "T", " Triplet", " t" },
                                                                  { "d", " dotted", "*", ".", " Dotted", " d" } };
    std::vector<std::string> v = { sText };
    // For "1/8t" uEnd is 3, the place of the "t". A text without a slash, without digits behind it
    // or without an ending comes back alone.
    const size_t uSlash = sText.find('/'), uEnd = sText.find_first_not_of("0123456789", uSlash + 1);
    if (uSlash == std::string::npos || uEnd == std::string::npos || uEnd == uSlash + 1)
        return v;
    // The whole list that contains the ending is added, so the given spelling occurs again behind
    // the first entry.
    for (const auto& vEnds : s_Ends)
        if (std::any_of(vEnds.begin(), vEnds.end(),
                        [&](const std::string& s) { return PlainText(s) == PlainText(sText.substr(uEnd)); }))
            for (const std::string& sEnd : vEnds)
                v.push_back(sText.substr(0, uEnd) + sEnd);
    return v;
}
