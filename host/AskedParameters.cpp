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
        if (item.IsEnd() || item.IsSeparator() || !item.IsVisible() || !item.GetTitle())
            continue;
        float fValue = 0.0f;
        plugIn.CtrlMapFaderPosToValue(l, item.GetTag(), fValue);
        const std::string sPath = item.GetPath() ? item.GetPath()->Text() : "";
        vEntries.push_back({ item.GetTag(), (sPath.empty() ? "" : sPath + ": ") + item.GetTitle()->Text(), fValue });
    }
    return vEntries;
}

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
    p.m_sKind = p.m_lFlags & CCTRLController::kFlagSwitch ? "Switch"
                : p.m_lFlags & CCTRLController::kFlagMenu ? "Menu"
                                                          : "Value";
    plugIn.CtrlMapFaderPosToValue(l, 0, p.m_fMin);
    plugIn.CtrlMapFaderPosToValue(l, p.m_lPositions, p.m_fMax);
    plugIn.CtrlGetValue(l, p.m_fValue);
    p.m_sDefaultText = WithUnit(ValueText(plugIn, l, plugIn.CtrlGetFaderPosition(l)), p.m_sUnit);
    p.m_sRange = WithUnit(ValueText(plugIn, l, 0), p.m_sUnit) + " to " +
                 WithUnit(ValueText(plugIn, l, p.m_lPositions), p.m_sUnit);
    if (p.m_lFlags & CCTRLController::kFlagMenu)
        p.m_vEntries = AskForEntries(plugIn, l);
    return p;
}

// The first number of a text. "k" behind it counts.
static bool NumberIn(const std::string& s, double& d)
{
    char* pEnd;
    d = std::strtod(s.c_str(), &pEnd);
    if (pEnd == s.c_str() || !std::isfinite(d))
        return false;
    while (*pEnd == ' ')
        ++pEnd;
    if (*pEnd == 'k')
        d *= 1000.0;
    return true;
}

static std::string WithoutBlanks(const std::string& sText) // notes may be shown as "C 3"
{
    std::string s = PlainText(sText);
    std::erase(s, ' ');
    return s;
}

long AskForPosition(CPlugInShell& plugIn, const TParameter& p, const std::string& sText)
{
    for (const TParameter::TEntry& entry : p.m_vEntries)
        if (const std::string sEntry = PlainText(entry.m_sText), sWanted = PlainText(sText);
            sEntry == sWanted || sEntry.ends_with(": " + sWanted) || sEntry.ends_with(":" + sWanted))
            return entry.m_lPosition;
    long lPosition;
    if (!plugIn.CtrlMapStringToFaderPos(p.m_lIndex, sText.c_str(), lPosition))
        return -1;
    const std::string sShown = ValueText(plugIn, p.m_lIndex, lPosition), sWanted = WithoutBlanks(sText);
    if (WithoutBlanks(sShown) == sWanted || WithoutBlanks(sShown + p.m_sUnit) == sWanted)
        return lPosition;
    // It reads any text as some value. Right is a number between those at the ends.
    double dWanted, dFirst, dLast;
    if (!p.m_vEntries.empty() || !NumberIn(sText, dWanted))
        return -1;
    if (NumberIn(ValueText(plugIn, p.m_lIndex, 0), dFirst) &&
        NumberIn(ValueText(plugIn, p.m_lIndex, p.m_lPositions), dLast)) {
        const double dRounding = 1e-5 * std::max(std::abs(dFirst), std::abs(dLast));
        if (dWanted < std::min(dFirst, dLast) - dRounding || dWanted > std::max(dFirst, dLast) + dRounding)
            return -1;
    }
    return lPosition;
}
