#include "ParameterPlaces.h"
#include "Arguments.h"
#include "Parameters.h"
#include "Texts.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cctype>
#include <cmath>
#include <limits>

static VXPlugInUserDataCpp_ParameterValue Ask(CPlugInShell& plugIn, CPlugInShell::EProperty eQuestion, long lIndex,
                                              char const* pKey, KolxObject const* pAbout)
{
    VXPlugInUserDataCpp_Dictionary question;
    question.SetValueForKey(KolxLend(KolxNumberWithLong(lIndex)), "parameterID");
    question.SetValueForKey(KolxLend(pAbout), pKey);
    return VXPlugInUserDataCpp_ParameterValue(plugIn.GetProperty(MakeCustomPropertyID(eQuestion, 0, question)));
}

TShown ShownAt(CPlugInShell& plugIn, long lIndex, long lPosition)
{
    const KolxReleaseScope scope;
    const auto value =
        Ask(plugIn, CPlugInShell::kPropMapPosition, lIndex, "position", KolxNumberWithLong(std::max(lPosition, 0L)));
    if (!value.IsValid())
        return {};
    return { true, value.GetText() ? value.GetText()->Text() : "", value.GetUnit() ? value.GetUnit()->Text() : "",
             value.GetValue() };
}

// The position that the plug-in itself finds for a text, which it may read in another way; -1: none
static long Placed(CPlugInShell& plugIn, long lIndex, const std::string& sText)
{
    const KolxReleaseScope scope;
    const auto value = Ask(plugIn, CPlugInShell::kPropMapText, lIndex, "string", KolxStringCreate(sText));
    return value.IsValid() ? value.GetPosition() : -1;
}

static bool IsNoteValue(const std::string& s) // "1/8t", "2 Bars"
{
    const size_t u = s.find('/');
    return s.ends_with(" Bar") || s.ends_with(" Bars") ||
           (u != std::string::npos && u > 0 && std::isdigit((unsigned char)s[u - 1]) &&
            std::isdigit((unsigned char)s[u + 1]));
}

// Whether the text isn't a number, whatever value it stands for
static bool IsWord(const std::string& sShown)
{
    double d;
    return !IsNoteValue(sShown) && !ReadQuantity(sShown, UnitBehind(sShown), d);
}

// Reads the number in a shown text. On a scale that mixes bars and seconds, a number without a unit only counts if it
// is 0.
static bool ReadShown(const std::string& sShown, const std::string& sUnit, double& dValue)
{
    return ReadQuantity(sShown, sUnit, dValue) && (dValue == 0.0 || sUnit.empty() || !UnitBehind(sShown).empty());
}

// Half a step of the last digit
static double Rounding(const std::string& sShown, const std::string& sUnit)
{
    const size_t uEnd = std::min(sShown.find_first_not_of("+-0123456789."), sShown.size()), uPoint = sShown.find('.');
    const size_t uDecimals = uPoint < uEnd ? uEnd - uPoint - 1 : 0;
    double d;
    return ReadQuantity("0." + std::string(uDecimals, '0') + "5" + UnitBehind(sShown), sUnit, d) ? std::abs(d) : 0.0;
}

// The unit of a number that is typed without one. If the scale has several, such as ms and s, it is the one that the
// plug-in assumes.
static std::string FindUnit(CPlugInShell& plugIn, const TParameter& p)
{
    std::vector<std::string> vShown, vUnits;
    bool bNotes = false;
    for (const long l : { plugIn.GetParameterPositionValue(p.m_lIndex), p.m_lPositions, 0L }) {
        const TShown shown = ShownAt(plugIn, p.m_lIndex, l);
        const std::string s = shown.All();
        double d;
        if (IsNoteValue(s)) {
            bNotes = true;
            continue;
        }
        if (!ReadQuantity(s, UnitBehind(s), d))
            continue;
        vShown.push_back(s);
        // The text may contain a prefix: "k Hz" as well as "Hz"
        for (const std::string& sUnit : { UnitBehind(s), UnitBehind("1 " + shown.m_sUnit) })
            if (std::find(vUnits.begin(), vUnits.end(), sUnit) == vUnits.end())
                vUnits.push_back(sUnit);
    }
    if (vUnits.size() > 1 || bNotes)
        for (const std::string& sShown : vShown)
            for (const std::string& sUnit : vUnits)
                if (double d; ReadQuantity(sShown, sUnit, d))
                    if (const long l = Placed(plugIn, p.m_lIndex, NumberText(float(d)));
                        l >= 0 && ShownAt(plugIn, p.m_lIndex, l).All() == sShown)
                        return sUnit;
    return vUnits.empty() || bNotes ? "" : vUnits[0];
}

void DescribeScale(CPlugInShell& plugIn, TParameter& p)
{
    const auto At = [&](long l) { return ShownAt(plugIn, p.m_lIndex, l); };
    const long lLast = p.m_lPositions, lMiddle = (lLast + 1) / 2;
    TShown first = At(0), last = At(lLast);
    p.m_sUnit = FindUnit(plugIn, p);
    double dFirst, dLast, d;
    // Some scales have their lowest or highest value in the middle
    for (long l = std::max(lMiddle - 1, 0L); l <= std::min(lMiddle + 1, lLast); ++l)
        if (const TShown shown = At(l); ReadShown(first.All(), p.m_sUnit, dFirst) &&
                                        ReadShown(last.All(), p.m_sUnit, dLast) &&
                                        ReadShown(shown.All(), p.m_sUnit, d) &&
                                        d != std::clamp(d, std::min(dFirst, dLast), std::max(dFirst, dLast)))
            ((d < dFirst) == (dFirst <= dLast) ? first : last) = shown;
    p.m_sRange = (first.m_sUnit == last.m_sUnit ? first.m_sText : first.All()) + " to " + last.All();

    // Uses the numbers that are shown, or if any of the four isn't a number, the values behind them
    if (double dNow, dDefault; ReadShown(first.All(), p.m_sUnit, dFirst) && ReadShown(last.All(), p.m_sUnit, dLast) &&
                               ReadShown(p.m_sText, p.m_sUnit, dNow) && ReadShown(p.m_sDefault, p.m_sUnit, dDefault)) {
        p.m_fMin = float(dFirst);
        p.m_fMax = float(dLast);
        p.m_fValue = float(dNow);
        p.m_fDefault = float(dDefault);
        return;
    }
    p.m_fMin = first.m_fValue;
    p.m_fMax = last.m_fValue;
    // The values may be in another unit than the texts, such as a gain from 0 to 1
    for (const TShown& shown : { first, At(lMiddle), last })
        if (const std::string s = shown.All();
            IsNoteValue(s) ||
            (ReadShown(s, p.m_sUnit, d) && std::abs(d - double(shown.m_fValue)) > Rounding(s, p.m_sUnit)))
            p.m_bInUnit = false;
}

// The position that shows exactly this text, with or without its unit or a menu's sub-menu
static long FindText(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    constexpr long kFew = 1000; // up to this many positions it looks at each
    const std::string sPlain = PlainText(sText);
    // Many buttons show the same text whether they are pressed or not; that text presses them
    const bool bButton = p.m_lFlags & CCTRLController::kFlagMomentary &&
                         std::all_of(p.m_vEntries.begin(), p.m_vEntries.end(), [&](const TParameter::TEntry& entry) {
                             return entry.m_sText == p.m_vEntries[0].m_sText;
                         });
    const long lStands = bButton ? plugIn.GetParameterPositionValue(p.m_lIndex) : -1;
    long lFound = -1;
    for (const TParameter::TEntry& entry : p.m_vEntries)
        if (const std::string sEntry = PlainText(entry.m_sText);
            sEntry == sPlain || sEntry.ends_with(": " + sPlain) || sEntry.ends_with(":" + sPlain)) {
            lFound = entry.m_lPosition;
            if (lFound != lStands)
                break;
        }
    if (lFound >= 0)
        return lFound;
    double d;
    const bool bNumber = ReadNumber(sText, d); // a number without a unit is in the parameter's unit
    const auto Shows = [&](long l, const std::string& sWanted) {
        const TShown shown = l < 0 ? TShown() : ShownAt(plugIn, p.m_lIndex, l);
        return shown.m_bThere && (WithoutSpaces(shown.All()) == sWanted ||
                                  (WithoutSpaces(shown.m_sText) == sWanted &&
                                   (!bNumber || shown.m_sUnit.empty() || shown.m_sUnit == p.m_sUnit)));
    };
    for (const std::string& s : SameNoteValue(sText)) {
        const std::string sWanted = WithoutSpaces(s);
        for (const long l :
             { Placed(plugIn, p.m_lIndex, s), plugIn.GetParameterPositionValue(p.m_lIndex), 0L, p.m_lPositions })
            if (Shows(l, sWanted))
                return l;
        for (long l = 0; l <= p.m_lPositions && p.m_lPositions <= kFew && !bNumber; ++l)
            if (Shows(l, sWanted))
                return l;
    }
    return -1;
}

// Finds a number that a menu shows in another way, or the value behind an entry
static long FindEntry(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    const bool bValues = plugIn.GetController(int(p.m_lIndex));
    long lFound = -1;
    for (const TParameter::TEntry& entry : p.m_vEntries) {
        const std::string sShown = ShownAt(plugIn, p.m_lIndex, entry.m_lPosition).All();
        double dWanted, dThere;
        if (!ReadQuantity(sText, UnitBehind(sShown), dWanted) || !ReadQuantity(sShown, UnitBehind(sShown), dThere) ||
            float(dThere) != float(dWanted))
            continue;
        if (bValues && entry.m_fValue == float(dWanted)) // prefers "-1 s" to "-1 Oct"
            return entry.m_lPosition;
        if (lFound < 0)
            lFound = entry.m_lPosition;
    }
    if (lFound >= 0)
        return lFound;
    double d;
    if (bValues && ReadNumber(sText, d))
        for (const TParameter::TEntry& entry : p.m_vEntries)
            if (entry.m_fValue == float(d))
                return entry.m_lPosition;
    return -1;
}

// If a scale only shows words, a number means the value behind one of them, as for a menu's entries
static long FindValue(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    double d;
    if (!plugIn.GetController(int(p.m_lIndex)) || IsNoteValue(p.m_sRange) || !ReadNumber(sText, d) ||
        d != std::clamp(d, double(std::min(p.m_fMin, p.m_fMax)), double(std::max(p.m_fMin, p.m_fMax))))
        return -1;
    const KolxReleaseScope scope;
    const auto value = Ask(plugIn, CPlugInShell::kPropMapValue, p.m_lIndex, "floating", KolxNumberWithFloat(float(d)));
    return value.IsValid() ? value.GetPosition() : -1;
}

// Finds the position that shows the nearest number. The search begins at the position that the plug-in finds, because
// texts have fewer digits than values, and some faders have millions of positions.
static TPlace FindNumber(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    constexpr long kLooks = 200;
    constexpr double kExact = 1e-6;
    double dWanted;
    std::string sUnit = p.m_sUnit;
    if (!ReadQuantity(sText, sUnit, dWanted) && !(p.IsInSemitones() && ReadQuantity(sText, "semi", dWanted))) {
        sUnit = UnitBehind(sText);
        if (sUnit.empty() || !ReadQuantity(sText, sUnit, dWanted))
            return {};
    }

    struct TLook
    {
        long m_lPosition = -1;
        double m_dNumber = 0.0;
        std::string m_sShown;
    } best, lowest, highest;
    double dBest = std::numeric_limits<double>::infinity();
    const double dExact = kExact * std::max(std::abs(dWanted), kExact);
    const auto Look = [&](long l) {
        const std::string sShown = l < 0 || l > p.m_lPositions ? "" : ShownAt(plugIn, p.m_lIndex, l).All();
        double d;
        if (!ReadShown(sShown, sUnit, d))
            return;
        if (std::abs(d - dWanted) < dBest - dExact) {
            dBest = std::abs(d - dWanted);
            best = { l, d, sShown };
        }
        if (lowest.m_lPosition < 0 || d < lowest.m_dNumber)
            lowest = { l, d, sShown };
        if (highest.m_lPosition < 0 || d > highest.m_dNumber)
            highest = { l, d, sShown };
    };
    const std::string sNumber = NumberText(float(dWanted));
    for (const std::string& s : { sNumber + " " + sUnit, sText, sNumber })
        Look(Placed(plugIn, p.m_lIndex, s));
    if (dBest <= dExact)
        return { best.m_lPosition };
    // The value may be shown as a word, such as "Off" for 0, or as a pair, such as "0 | 100" for 100
    if (const long l = Placed(plugIn, p.m_lIndex, sNumber); l >= 0 && sUnit == p.m_sUnit)
        if (const TShown shown = ShownAt(plugIn, p.m_lIndex, l);
            shown.m_fValue == float(dWanted) && IsWord(shown.All()))
            return { l };

    // Looks all over the scale, then closer and closer around the best position
    for (long lFrom = 0, lTo = p.m_lPositions, lStep = 0; lStep != 1;) {
        lStep = std::max((lTo - lFrom) / kLooks, 1L);
        for (long l = lFrom; l < lTo; l += lStep)
            Look(l);
        Look(lTo);
        lFrom = std::max(best.m_lPosition - lStep, 0L);
        lTo = std::min(best.m_lPosition + lStep, p.m_lPositions);
    }
    if (best.m_lPosition < 0) {
        const long l = FindValue(plugIn, p, sText);
        return { l, std::abs(double(ShownAt(plugIn, p.m_lIndex, l).m_fValue) - dWanted) > dExact };
    }
    // Words at the ends may stand for values beyond the numbers, such as "Mute" for -96 dB or "-inf dB"
    const bool bEndless = p.m_sRange.starts_with("-inf") || p.m_sRange.starts_with("-∞");
    double dLow = lowest.m_dNumber, dHigh = highest.m_dNumber;
    for (const long l : { 0L, p.m_lPositions })
        if (const TShown end = ShownAt(plugIn, p.m_lIndex, l); sUnit == p.m_sUnit && IsWord(end.All())) {
            dLow = std::min(dLow, double(end.m_fValue));
            dHigh = std::max(dHigh, double(end.m_fValue));
        }
    if ((dWanted < dLow - Rounding(lowest.m_sShown, sUnit) - dExact && !bEndless) ||
        dWanted > dHigh + Rounding(highest.m_sShown, sUnit) + dExact)
        return {};
    // Numbers may be shown rounded or cut off, while the value behind is far nearer. A value in another unit doesn't
    // help here, but positions beside this one may then show the same number.
    const long l = best.m_lPosition;
    const double dBehind = double(ShownAt(plugIn, p.m_lIndex, l).m_fValue), dOff = std::abs(dBehind - dWanted),
                 dRounding = Rounding(best.m_sShown, sUnit) + dExact;
    const auto ReadsSame = [&](long i) {
        return i >= 0 && i <= p.m_lPositions && ShownAt(plugIn, p.m_lIndex, i).All() == best.m_sShown;
    };
    const bool bSame = dOff <= dExact || (std::abs(dBehind - best.m_dNumber) <= 2.0 * dRounding
                                              ? dOff <= 0.1 * dBest
                                              : dBest <= dRounding && (ReadsSame(l - 1) || ReadsSame(l + 1)));
    return { l, dBest > dExact && !bSame };
}

TPlace FindPlace(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    if (const long l = FindText(plugIn, p, sText); l >= 0)
        return { l };
    if (!p.m_vEntries.empty())
        return { FindEntry(plugIn, p, sText) };
    if (const TPlace place = FindNumber(plugIn, p, sText); place.m_lPosition >= 0)
        return place;
    // The text may be a part of what is shown, such as "C3" or "60" of "C3 (60)"
    const std::string sWanted = WithoutSpaces(sText);
    const long l = Placed(plugIn, p.m_lIndex, sText);
    const std::string sShown = l < 0 ? "" : WithoutSpaces(ShownAt(plugIn, p.m_lIndex, l).All());
    const bool bPart = !sWanted.empty() && (sShown.starts_with(sWanted + "(") || sShown.ends_with("(" + sWanted + ")"));
    return { bPart ? l : -1 };
}
