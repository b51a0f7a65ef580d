#include "Parameters.h"
#include "Arguments.h"
#include "AskedParameters.h"
#include "Errors.h"
#include "HostedPlugIn.h"
#include "Texts.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include <cxxabi.h>
#include <algorithm>
#include <cmath>
#include <cstdlib>

static std::string ClassName(const CCTRLController& ctrl)
{
    int iStatus;
    char* p = abi::__cxa_demangle(typeid(ctrl).name(), nullptr, nullptr, &iStatus);
    const std::string s = p ? p : "";
    std::free(p);
    return s;
}

static std::string Shown(CCTRLController& ctrl, long lPosition)
{
    char aText[256] = "", aUnit[256] = "";
    ctrl.MapFaderPosToString(aText, sizeof aText, lPosition);
    ctrl.GetUnitString(aUnit, sizeof aUnit); // after the text: a special one has no unit
    return aText + (*aUnit ? std::string(" ") + aUnit : "");
}

// Whether it shows other numbers than its values
static bool ShowsOthers(const CCTRLController& ctrl) { return ctrl.m_pStringMapper || ctrl.m_pFormatter; }

// Its values at both ends of the fader. Some scales begin and end in their middle: then the extremes, the first one
// first.
static void FindEnds(const CCTRLController& ctrl, TParameter& p)
{
    constexpr long kLooks = 200; // some faders have millions of positions
    ctrl.MapFaderPosToValue(0, p.m_fMin);
    ctrl.MapFaderPosToValue(p.m_lPositions, p.m_fMax);
    if (ctrl.CheckFlag(CCTRLController::kFlagMenu))
        return;
    float &fLow = p.m_fMin <= p.m_fMax ? p.m_fMin : p.m_fMax, &fHigh = p.m_fMin <= p.m_fMax ? p.m_fMax : p.m_fMin;
    for (long l = 1; l < p.m_lPositions; l += std::max(p.m_lPositions / kLooks, 1L))
        if (float f; ctrl.MapFaderPosToValue(l, f)) {
            fLow = std::min(fLow, f);
            fHigh = std::max(fHigh, f);
        }
}

// Where a parameter shows other numbers than its values, those count: people see them and type them in
static void TakeShownNumbers(CCTRLController& ctrl, TParameter& p)
{
    const std::string sFirst = Shown(ctrl, 0), sLast = Shown(ctrl, p.m_lPositions);
    p.m_sRange = sFirst + " to " + sLast;
    if (ctrl.m_pFormatter) {
        char aText[256];
        ctrl.m_pFormatter->MakeValueString(aText, sizeof aText, 0.0f); // its unit then has no prefix
        p.m_sUnit = ctrl.GetUnitString() ? ctrl.GetUnitString() : "";
    }
    if (p.m_sUnit.empty() && UnitBehind(sFirst) == UnitBehind(sLast))
        p.m_sUnit = UnitBehind(sFirst);
    double dFirst, dLast, dNow;
    if (ReadQuantity(sFirst, p.m_sUnit, dFirst) && ReadQuantity(sLast, p.m_sUnit, dLast) &&
        ReadQuantity(p.m_sDefaultText, p.m_sUnit, dNow)) {
        p.m_fMin = float(dFirst);
        p.m_fMax = float(dLast);
        p.m_fValue = float(dNow);
    }
}

static TParameter Describe(CCTRLController& ctrl)
{
    char aText[256];
    TParameter p = {};
    p.m_lIndex = ctrl.GetIndex();
    ctrl.GetName(aText, sizeof aText);
    p.m_sName = aText;
    p.m_sShortName = ctrl.m_pShortName ? ctrl.m_pShortName : ctrl.m_pName;
    p.m_sGroup = ctrl.m_pPath ? ctrl.m_pPath : "";
    p.m_sKind = ClassName(ctrl);
    p.m_lPositions = ctrl.GetMaxPosition();
    p.m_lFlags = ctrl.GetFlags();
    p.m_fValue = ctrl.GetValue();
    p.m_sDefaultText = Shown(ctrl, std::max(ctrl.GetPosition(), 0L));
    p.m_sUnit = ctrl.GetUnitString() ? ctrl.GetUnitString() : "";
    FindEnds(ctrl, p);
    if (p.m_lFlags & CCTRLController::kFlagMenu) {
        for (long l = 0; l <= p.m_lPositions; ++l) {
            float fValue = 0.0f;
            ctrl.MapFaderPosToString(aText, sizeof aText, l);
            ctrl.MapFaderPosToValue(l, fValue);
            p.m_vEntries.push_back({ l, aText, fValue });
        }
    } else if (ShowsOthers(ctrl)) {
        TakeShownNumbers(ctrl, p);
    } else {
        p.m_sRange = NumberText(p.m_fMin) + " to " + NumberText(p.m_fMax) + (p.m_sUnit.empty() ? "" : " " + p.m_sUnit);
    }
    return p;
}

bool TParameter::IsReadOut() const // other fixed ones follow from something that can change, and some menus can be set
{
    using C = CCTRLController;
    return m_lFlags & C::kFlagFixed && m_lFlags & C::kFlagNotSaved && !(m_lFlags & C::kFlagMenu);
}

std::vector<TParameter> ListParameters(CPlugInShell& plugIn)
{
    std::vector<TParameter> vParameters;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i)
        if (CCTRLController* pCtrl = plugIn.GetController(int(i))) {
            vParameters.push_back(Describe(*pCtrl));
            vParameters.back().m_lIndex = i;
        } else if (IsListed(plugIn, i)) {
            vParameters.push_back(AskForParameter(plugIn, i));
        }
    return vParameters;
}

long FindParameter(CPlugInShell& plugIn, const std::string& sKey, const std::string& sValue)
{
    double dIndex;
    const bool bIndex = ReadNumber(sKey, dIndex);
    const std::string sPlain = PlainText(sKey);
    std::vector<long> vFound;
    std::vector<std::string> vNames;
    bool bGroups = false;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i) {
        if (bIndex && double(i) != dIndex)
            continue;
        CCTRLController* const pCtrl = plugIn.GetController(int(i));
        if (!pCtrl && !(bIndex ? IsAskedParameter(plugIn, i) : IsListed(plugIn, i)))
            continue;
        if (bIndex)
            return i;
        if (pCtrl && pCtrl->CheckFlag(CCTRLController::kFlagPlaceholder)) // a heading may have a parameter's name
            continue;
        char aName[256];
        if (pCtrl)
            pCtrl->GetName(aName, sizeof aName);
        vNames.push_back(pCtrl ? aName : AskForName(plugIn, i));
        const std::string sName = PlainText(vNames.back());
        const std::string sGroup = !pCtrl ? AskForGroup(plugIn, i) : pCtrl->m_pPath ? pCtrl->m_pPath : "";
        if (sName != sPlain && PlainText(sGroup) + "/" + sName != sPlain)
            continue;
        bGroups |= !sGroup.empty();
        vFound.push_back(i);
    }
    // Of menus with the same name, the one that has such an item is meant
    if (vFound.size() > 1) {
        std::vector<long> vFitting;
        std::copy_if(vFound.begin(), vFound.end(), std::back_inserter(vFitting), [&](long i) {
            return !plugIn.GetController(int(i)) && AskForPosition(plugIn, AskForParameter(plugIn, i), sValue) >= 0;
        });
        if (vFitting.size() == 1)
            return vFitting[0];
        throw TUsageError("'" + sKey + "' names several parameters, " + std::to_string(vFound[0]) + " and " +
                          std::to_string(vFound[1]) + "; use the index" + (bGroups ? " or Group/Name" : ""));
    }
    if (vFound.empty())
        throw TUsageError("no parameter '" + sKey + "'; 'vxhost show' lists them" + DidYouMean(sKey, vNames));
    return vFound[0];
}

// Whether this is what the parameter shows there, with or without its unit
static bool ShowsThere(CCTRLController& ctrl, long lPosition, const std::string& sText)
{
    char aText[256] = "";
    ctrl.MapFaderPosToString(aText, sizeof aText, lPosition);
    const std::string sWanted = WithoutSpaces(sText);
    return WithoutSpaces(aText) == sWanted || WithoutSpaces(Shown(ctrl, lPosition)) == sWanted;
}

static long PositionInMenu(CCTRLController& ctrl, const TParameter& p, const std::string& sText)
{
    for (const std::string& s : SameNoteValue(sText))
        for (const TParameter::TEntry& entry : p.m_vEntries)
            if (ShowsThere(ctrl, entry.m_lPosition, s))
                return entry.m_lPosition;
    double dValue;
    if (ReadQuantity(sText, p.m_sUnit, dValue))
        for (const TParameter::TEntry& entry : p.m_vEntries)
            if (entry.m_fValue == float(dValue))
                return entry.m_lPosition;
    return -1;
}

// -1 for a number beyond its range
static long PositionOfNumber(CCTRLController& ctrl, const TParameter& p, float fNumber)
{
    const float fRounding = ShowsOthers(ctrl) ? 1e-5f * std::max(std::abs(p.m_fMin), std::abs(p.m_fMax)) : 0.0f;
    if (fNumber < std::min(p.m_fMin, p.m_fMax) - fRounding || fNumber > std::max(p.m_fMin, p.m_fMax) + fRounding)
        return -1;
    long lPosition;
    const std::string sNumber = NumberText(fNumber) + (ctrl.m_pFormatter ? " " + p.m_sUnit : "");
    const bool bRead = ShowsOthers(ctrl) ? ctrl.MapStringToFaderPos(sNumber.c_str(), lPosition)
                                         : ctrl.MapValueToFaderPos(fNumber, lPosition);
    if (!bRead)
        return -1;
    for (const long l : { lPosition - 1, lPosition + 1 }) // texts are rounded: a neighbour may show this very number
        if (double dThere, dBeside;
            l >= 0 && l <= p.m_lPositions && ReadQuantity(Shown(ctrl, lPosition), p.m_sUnit, dThere) &&
            float(dThere) != fNumber && ReadQuantity(Shown(ctrl, l), p.m_sUnit, dBeside) && float(dBeside) == fNumber)
            return l;
    return lPosition;
}

// The position that shows or means a value; -1 when there is none
static long PositionOf(CCTRLController& ctrl, const TParameter& p, const std::string& sText)
{
    if (!p.m_vEntries.empty())
        return PositionInMenu(ctrl, p, sText);
    // Old instruments write "s" for semitones
    const std::string sUnit = PlainText(p.m_sUnit) == "s" && p.m_fMin < 0.0f ? "semi" : p.m_sUnit;
    if (double d; ReadQuantity(sText, sUnit, d) || ReadQuantity(sText, p.m_sUnit, d))
        if (const long l = PositionOfNumber(ctrl, p, float(d)); l >= 0)
            return l;
    for (const long l : { 0L, p.m_lPositions }) // what is shown may be rounded to beyond the range
        if (ShowsThere(ctrl, l, sText))
            return l;
    long lPosition;
    for (const std::string& s : SameNoteValue(sText)) // or a text for one value, as "Off"
        if (ctrl.MapStringToFaderPos(s.c_str(), lPosition) && ShowsThere(ctrl, lPosition, s))
            return lPosition;
    // Other forms of what is shown, as "C3" for "C3 (60)"
    float fValue, fThere;
    if (double d; !ReadQuantity(sText.substr(0, sText.find_first_not_of("+-0123456789.")), "", d) &&
                  ctrl.m_pFormatter && ctrl.m_pFormatter->ReadValue(sText.c_str(), fValue) &&
                  ctrl.MapValueToFaderPos(fValue, lPosition) && ctrl.MapFaderPosToValue(lPosition, fThere) &&
                  std::abs(fThere - fValue) < 1e-5f * std::max(std::abs(fValue), 1.0f))
        return lPosition;
    return -1;
}

// Does the change. A button, or a menu entry as "Load…", does its work and then falls back: it counts as taken.
template <class F> static bool Take(CHostedPlugIn& hosted, long lIndex, long lPosition, F&& change)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    bool bTaken = false;
    hosted.Host().m_onChange = [&](long l) {
        bTaken |= l == lIndex && plugIn.GetParameterPositionValue(lIndex) == lPosition;
    };
    change();
    hosted.Host().m_onChange = nullptr;
    hosted.Host().Check();
    return bTaken || plugIn.GetParameterPositionValue(lIndex) == lPosition;
}

static std::string Choice(const TParameter& p)
{
    std::string s;
    for (const TParameter::TEntry& entry : p.m_vEntries)
        if (!PlainText(entry.m_sText).empty())
            s += (s.empty() ? "" : ", ") + entry.m_sText;
    return s.empty() ? p.m_sRange : s;
}

static void SetAskedParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    const TParameter p = AskForParameter(plugIn, lIndex);
    const long lPosition = AskForPosition(plugIn, p, sValue);
    if (lPosition < 0)
        throw TUsageError(p.m_sName + " can't be '" + sValue + "'; it takes " + Choice(p));
    const bool bTaken =
        Take(hosted, lIndex, lPosition, [&] { plugIn.CtrlSetFaderPosition(lIndex, lPosition, eSource); });
    if (!bTaken && p.m_vEntries.empty()) // entries may be commands
        throw TUsageError(p.m_sName + " can't be '" + sValue + "' with the other settings; it is " +
                          AskForParameter(plugIn, lIndex).m_sDefaultText);
}

// Answers why it can't be, or nothing
static std::string TrySet(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    const TParameter p = Describe(*plugIn.GetController(int(lIndex)));
    if (p.IsReadOut())
        return p.m_sName + " can't be set: it only shows something";
    const long lPosition = PositionOf(*plugIn.GetController(int(lIndex)), p, sValue);
    if (lPosition < 0)
        return p.m_sName + " can't be '" + sValue + "'; it takes " + Choice(p);
    if (plugIn.GetController(int(lIndex))->GetPosition() == lPosition)
        return "";
    const bool bTaken = Take(hosted, lIndex, lPosition, [&] {
        plugIn.GetController(int(lIndex))
            ->SetFaderPosition(lPosition, CCTRLController::kModeHost, nullptr, -1, eSource, false);
    });
    CCTRLController& ctrl = *plugIn.GetController(int(lIndex));
    if (bTaken || ctrl.CheckFlag(CCTRLController::kFlagMomentary))
        return "";
    return p.m_sName + " can't be '" + sValue + "' with the other settings; the nearest is " +
           Shown(ctrl, ctrl.GetPosition());
}

// Which other parameter is in the way of a value that was refused: tries them. Leaves the plug-in as it falls.
static std::string FindObstacle(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    constexpr double kPatience = 1.0; // seconds
    constexpr long kMostEntries = 40;
    CPlugInShell& plugIn = hosted.PlugIn();
    hosted.Host().m_vFiles.clear(); // no entry may find a file to write
    SetAlertHandler([](AlertRecord const&) { return 0; });
    const double dEnd = MainLoop::Now() + kPatience;
    for (long i = 1; i < plugIn.GetNumControllers(); ++i) {
        CCTRLController* const pOther = plugIn.GetController(int(i));
        if (i == lIndex || !pOther || !pOther->CheckFlag(CCTRLController::kFlagMenu | CCTRLController::kFlagSwitch) ||
            pOther->CheckFlag(CCTRLController::kFlagMomentary | CCTRLController::kFlagHidden) ||
            pOther->GetMaxPosition() > kMostEntries)
            continue;
        const long lBefore = pOther->GetPosition();
        const auto Set = [&](long l) {
            plugIn.GetController(int(i))->SetFaderPosition(l, CCTRLController::kModeHost, nullptr, -1, eSource, false);
        };
        for (long l = 0; l <= plugIn.GetController(int(i))->GetMaxPosition() && MainLoop::Now() < dEnd; ++l) {
            if (l == lBefore)
                continue;
            Set(l);
            if (plugIn.GetController(int(lIndex)) && TrySet(hosted, lIndex, sValue, eSource).empty()) {
                const TParameter other = Describe(*plugIn.GetController(int(i)));
                return "; --set \"" + other.m_sName + "=" + other.m_sDefaultText + "\" before it allows that";
            }
        }
        Set(lBefore);
    }
    return "";
}

void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    if (!hosted.PlugIn().GetController(int(lIndex))) {
        SetAskedParameter(hosted, lIndex, sValue, eSource);
        return;
    }
    std::string sWhyNot = TrySet(hosted, lIndex, sValue, eSource);
    if (sWhyNot.empty())
        return;
    try {
        sWhyNot += FindObstacle(hosted, lIndex, sValue, eSource);
    } catch (const TFailure&) { // one that was tried wants more than a new value
    }
    throw TUsageError(sWhyNot);
}
