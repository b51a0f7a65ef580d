/*
 * Describes a plug-in's parameters by questioning it through its Ctrl calls, and turns typed text
 * back into fader positions. AskForParameter collects names, range, current value and menu entries
 * in a TParameter; AskForPosition later takes that description to interpret a text. Numbers are
 * read from the texts that the plug-in displays where possible, so limits and typed values are in
 * the units that people see. A position found for a text is only accepted after a check, because
 * the plug-in may map any text to something.
 */
#include "AskedParameters.h"
#include "Arguments.h"
#include "Texts.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

// What a call writes into a buffer
template <class F> static std::string Text(F&& call)
{
    // Starts empty, so a call that writes nothing gives an empty text.
    char aText[256] = "";
    call(aText, sizeof aText);
    return aText;
}

static std::string ValueText(CPlugInShell& plugIn, long l, long lPosition)
{
    return Text([&](char* p, size_t u) { plugIn.CtrlGetValueString(l, p, u, lPosition); });
}

static std::string Unit(CPlugInShell& plugIn, long l)
{
    return Text([&](char* p, size_t u) { plugIn.CtrlGetUnitString(l, p, u); });
}

static std::string WithUnit(const std::string& sText, const std::string& sUnit)
{
    // A position without a text stays empty instead of showing a lone unit.
    return sText + (sUnit.empty() || sText.empty() ? "" : " " + sUnit);
}

bool IsAskedParameter(CPlugInShell& plugIn, long l)
{
    return !plugIn.GetController(int(l)) && l > 0 && plugIn.CtrlGetRange(l) > 0;
}

bool IsListed(CPlugInShell& plugIn, long l)
{
    return IsAskedParameter(plugIn, l) && !(plugIn.CtrlGetFlags(l) & CCTRLController::kFlagHidden);
}

std::string AskForName(CPlugInShell& plugIn, long l)
{
    return Text([&](char* p, size_t u) { plugIn.CtrlGetName(l, p, u); });
}

std::string AskForGroup(CPlugInShell& plugIn, long l)
{
    return Text([&](char* p, size_t u) { plugIn.CtrlGetPath(l, p, u); });
}

static std::vector<TParameter::TEntry> AskForEntries(CPlugInShell& plugIn, long l)
{
    const KolxReleaseScope scope;
    const VXPlugInUserDataCpp_ParameterMenuItems items(plugIn.GetParameterMenuItems(l));
    std::vector<TParameter::TEntry> vEntries;
    for (long i = 0; items.IsValid() && i < items.Count(); ++i) {
        const VXPlugInUserDataCpp_ParameterMenuItem item(items.At(i));
        // Only visible entries with a title can be chosen by name.
        if (item.IsEnd() || item.IsSeparator() || !item.IsVisible() || !item.GetTitle())
            continue;
        float fValue = 0.0f;
        // The tag of an item is its fader position. An item "Hall" with the path "Large" becomes
        // "Large: Hall".
        plugIn.CtrlMapFaderPosToValue(l, item.GetTag(), fValue);
        const std::string sPath = item.GetPath() ? item.GetPath()->Text() : "";
        vEntries.push_back({ item.GetTag(), (sPath.empty() ? "" : sPath + ": ") + item.GetTitle()->Text(), fValue });
    }
    return vEntries;
}

// Some have it in their texts alone
static std::string UnitOf(const TParameter& p) { return p.m_sUnit.empty() ? UnitBehind(p.m_sDefaultText) : p.m_sUnit; }

TParameter AskForParameter(CPlugInShell& plugIn, long l)
{
    TParameter p = {};
    p.m_lIndex = l;
    p.m_sName = AskForName(plugIn, l);
    p.m_sShortName = Text([&](char* pText, size_t u) { plugIn.CtrlGetShortName(l, pText, u); });
    p.m_sGroup = AskForGroup(plugIn, l);
    p.m_sUnit = Unit(plugIn, l);
    p.m_lPositions = plugIn.CtrlGetRange(l);
    p.m_lFlags = plugIn.CtrlGetFlags(l);
    // A parameter with both flags counts as a switch here, but still gets menu entries below.
    p.m_sKind = p.m_lFlags & CCTRLController::kFlagSwitch ? "Switch"
                : p.m_lFlags & CCTRLController::kFlagMenu ? "Menu"
                                                          : "Value";
    // These values are the plug-in's own. They remain if its texts can't be read as numbers.
    plugIn.CtrlMapFaderPosToValue(l, 0, p.m_fMin);
    plugIn.CtrlMapFaderPosToValue(l, p.m_lPositions, p.m_fMax);
    plugIn.CtrlGetValue(l, p.m_fValue);
    // This is the text at the fader's position at the time of the call, so an earlier change of
    // the parameter shows up here.
    p.m_sDefaultText = WithUnit(ValueText(plugIn, l, plugIn.CtrlGetFaderPosition(l)), p.m_sUnit);
    p.m_sRange = WithUnit(ValueText(plugIn, l, 0), p.m_sUnit) + " to " +
                 WithUnit(ValueText(plugIn, l, p.m_lPositions), p.m_sUnit);
    // People see these numbers and type them in
    const auto Number = [&](long lPosition, float& f) {
        double d;
        const bool bNumber = ReadQuantity(WithUnit(ValueText(plugIn, l, lPosition), p.m_sUnit), UnitOf(p), d);
        // Without a number f keeps its value, which the last call below relies on.
        f = bNumber ? float(d) : f;
        return bNumber;
    };
    float fFirst, fLast;
    long lFirst = 0; // may be called -∞
    // Looks for the first readable position in growing steps: 0, 1, 3, 7, 15 and so on. With 100
    // positions the last one tried is 63, since 31 is still below 50.
    while (!Number(lFirst, fFirst) && lFirst < p.m_lPositions / 2)
        lFirst = 2 * lFirst + 1;
    // Both ends must be readable, else the limits would mix displayed numbers with the plug-in's
    // own values.
    if (!(p.m_lFlags & CCTRLController::kFlagMenu) && Number(lFirst, fFirst) && Number(p.m_lPositions, fLast)) {
        p.m_fMin = p.m_fValue = fFirst;
        p.m_fMax = fLast;
        // If the current text is no number, such as -∞, the value stays at the minimum set above.
        Number(plugIn.CtrlGetFaderPosition(l), p.m_fValue);
    }
    if (p.m_lFlags & CCTRLController::kFlagMenu)
        p.m_vEntries = AskForEntries(plugIn, l);
    return p;
}

static long PositionOf(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    long lPosition;
    if (!plugIn.CtrlMapStringToFaderPos(p.m_lIndex, sText.c_str(), lPosition))
        return -1;
    // Asks for the text at the position found and compares it with the wanted one, with and
    // without the unit.
    const std::string sShown = ValueText(plugIn, p.m_lIndex, lPosition), sWanted = WithoutSpaces(sText);
    if (WithoutSpaces(sShown) == sWanted || WithoutSpaces(sShown + p.m_sUnit) == sWanted) // notes are shown as "C 3"
        return lPosition;
    // It reads any text as some value. Right is a number between those at the ends.
    double dWanted;
    // A menu has no values between its entries, so only an exact text counts there.
    if (!p.m_vEntries.empty() || !ReadQuantity(sText, UnitOf(p), dWanted))
        return -1;
    // The displayed ends are rounded, so a little more is allowed: from -60 to 12 the margin is
    // 0.0006. Min and max are needed because a range may run downwards.
    const float fRounding = 1e-5f * std::max(std::abs(p.m_fMin), std::abs(p.m_fMax));
    return float(dWanted) < std::min(p.m_fMin, p.m_fMax) - fRounding ||
                   float(dWanted) > std::max(p.m_fMin, p.m_fMax) + fRounding
               ? -1
               : lPosition;
}

long AskForPosition(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    // The title alone is enough: "Hall" finds "Large: Hall". If several entries share a title, the
    // first one wins.
    for (const TParameter::TEntry& entry : p.m_vEntries)
        if (const std::string sEntry = PlainText(entry.m_sText), sWanted = PlainText(sText);
            sEntry == sWanted || sEntry.ends_with(": " + sWanted) || sEntry.ends_with(":" + sWanted))
            return entry.m_lPosition;
    // "0.5 s" as the plug-in writes it, "500 ms". A unit "s" with negative numbers means semitones.
    const std::string sUnit = UnitOf(p);
    // Only for texts with a unit of their own. "500 ms" for a parameter in "s" is passed on as
    // "0.5 s", and the answer is final even if it is -1. The float keeps the digits of the
    // converted number few.
    if (double d;
        p.m_vEntries.empty() && !UnitBehind(sText).empty() &&
        (ReadQuantity(sText, sUnit, d) || (sUnit == "s" && p.m_fMin < 0.0f && ReadQuantity(sText, "semitones", d))))
        return PositionOf(plugIn, p, NumberText(float(d)) + " " + sUnit);
    // Plain numbers, note values and menu texts that matched no entry end up here. The first
    // spelling that PositionOf accepts wins.
    for (const std::string& s : SameNoteValue(sText))
        if (const long l = PositionOf(plugIn, p, s); l >= 0)
            return l;
    return -1;
}
