#include "Parameters.h"
#include "Arguments.h"
#include "AskedParameters.h"
#include "Errors.h"
#include "HostedPlugIn.h"
#include "PlugInCatalogue.h"
#include "framework/PlugInShell.h"
#include "params/NumberText.h"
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
    ctrl.MapFaderPosToValue(0, p.m_fMin);
    ctrl.MapFaderPosToValue(p.m_lPositions, p.m_fMax);
    float &fLow = p.m_fMin <= p.m_fMax ? p.m_fMin : p.m_fMax, &fHigh = p.m_fMin <= p.m_fMax ? p.m_fMax : p.m_fMin;
    for (long l = 1; l < p.m_lPositions; ++l)
        if (float f; ctrl.MapFaderPosToValue(l, f)) {
            fLow = std::min(fLow, f);
            fHigh = std::max(fHigh, f);
        }
    p.m_fValue = ctrl.GetValue();
    p.m_sDefaultText = Shown(ctrl, std::max(ctrl.GetPosition(), 0L));
    if (ShowsOthers(ctrl))
        p.m_sRange = Shown(ctrl, 0) + " to " + Shown(ctrl, p.m_lPositions);
    if (ctrl.m_pFormatter)
        ctrl.m_pFormatter->MakeValueString(aText, sizeof aText, 0.0f); // its unit then has no prefix
    p.m_sUnit = ctrl.GetUnitString() ? ctrl.GetUnitString() : "";
    if (!ShowsOthers(ctrl))
        p.m_sRange = NumberText(p.m_fMin) + " to " + NumberText(p.m_fMax) + (p.m_sUnit.empty() ? "" : " " + p.m_sUnit);
    p.m_lFlags = ctrl.GetFlags();
    for (long e = 0; ctrl.CheckFlag(CCTRLController::kFlagMenu) && e <= p.m_lPositions; ++e) {
        float fValue = 0.0f;
        ctrl.MapFaderPosToString(aText, sizeof aText, e);
        ctrl.MapFaderPosToValue(e, fValue);
        p.m_vEntries.push_back({ e, aText, fValue });
    }
    return p;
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

std::string PlainText(std::string s) // some menus put blanks around their texts
{
    for (size_t u; (u = s.find("\u00A0")) != std::string::npos;)
        s.replace(u, 2, " ");
    const size_t uFirst = std::min(s.find_first_not_of(' '), s.size());
    return LowerCase(s.substr(uFirst, s.find_last_not_of(' ') + 1 - uFirst));
}

// The number alone, when the parameter's unit stands behind it
static std::string WithoutUnit(const std::string& sText, const std::string& sUnit)
{
    const size_t uEnd = sText.size() - std::min(sUnit.size(), sText.size());
    if (sUnit.empty() || PlainText(sText.substr(uEnd)) != PlainText(sUnit))
        return sText;
    const std::string sNumber = sText.substr(0, uEnd);
    return sNumber.substr(0, sNumber.find_last_not_of(' ') + 1);
}

long FindParameter(CPlugInShell& plugIn, const std::string& sKey, const std::string& sValue)
{
    double dIndex;
    const bool bIndex = ReadNumber(sKey, dIndex);
    const std::string sPlain = PlainText(sKey);
    std::vector<long> vFound;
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
        const std::string sName = PlainText(pCtrl ? aName : AskForName(plugIn, i));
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
        throw TUsageError("no parameter '" + sKey + "'; 'vxhost show' lists them");
    return vFound[0];
}

// Of a text that the parameter reads; -1 for one beyond its range
static long PositionOfText(CCTRLController& ctrl, const TParameter& p, const std::string& sText)
{
    double dValue;
    float fValue, fFirst, fLast;
    if (ctrl.m_pStringMapper) {
        const auto shown = [&](long l, float& f) { // 50 ms are less than 2 s
            const std::string s = Shown(ctrl, l);
            return ctrl.m_pFormatter ? ctrl.m_pFormatter->ReadValue(s.c_str(), f) : ParseNumber(s.c_str(), f);
        };
        if (ReadNumber(sText, dValue) && shown(0, fFirst) && shown(p.m_lPositions, fLast)) {
            const double dRounding = 1e-5 * std::max(std::abs(fFirst), std::abs(fLast));
            if (dValue < std::min(fFirst, fLast) - dRounding || dValue > std::max(fFirst, fLast) + dRounding)
                return -1;
        }
    } else if (!ctrl.m_pFormatter->ReadValue(sText.c_str(), fValue) || fValue < std::min(p.m_fMin, p.m_fMax) ||
               fValue > std::max(p.m_fMin, p.m_fMax)) {
        return -1;
    }
    long lPosition;
    return ctrl.MapStringToFaderPos(sText.c_str(), lPosition) ? lPosition : -1;
}

// The position that shows or means a value; throws TUsageError with what would be right
static long PositionOf(CCTRLController& ctrl, const std::string& sValue)
{
    const TParameter p = Describe(ctrl);
    long lPosition = -1;
    double dValue;
    std::string sRight;
    for (const TParameter::TEntry& entry : p.m_vEntries) {
        if (PlainText(entry.m_sText) == PlainText(sValue))
            lPosition = entry.m_lPosition;
        sRight += (sRight.empty() ? "" : ", ") + entry.m_sText;
    }
    if (p.m_vEntries.empty() && ShowsOthers(ctrl)) {
        lPosition = PositionOfText(ctrl, p, sValue);
    } else if (lPosition < 0 && ReadNumber(WithoutUnit(sValue, p.m_sUnit), dValue)) {
        const float fValue = float(dValue);
        if (p.m_vEntries.empty()) {
            if (fValue >= std::min(p.m_fMin, p.m_fMax) && fValue <= std::max(p.m_fMin, p.m_fMax))
                ctrl.MapValueToFaderPos(fValue, lPosition);
        } else {
            for (const TParameter::TEntry& entry : p.m_vEntries)
                if (entry.m_fValue == fValue)
                    lPosition = entry.m_lPosition;
        }
    }
    char aText[256] = "";
    if (long l; lPosition < 0 && ctrl.MapStringToFaderPos(sValue.c_str(), l) &&
                ctrl.MapFaderPosToString(aText, sizeof aText, l) && PlainText(aText) == PlainText(sValue))
        lPosition = l; // a note value, or a text for one value as "Off"
    if (lPosition < 0)
        throw TUsageError(p.m_sName + " can't be '" + sValue + "'; it takes " +
                          (p.m_vEntries.empty() ? p.m_sRange : sRight));
    return lPosition;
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

static void SetAskedParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    const TParameter p = AskForParameter(plugIn, lIndex);
    const long lPosition = AskForPosition(plugIn, p, sValue);
    if (lPosition < 0) {
        std::string sRight;
        for (const TParameter::TEntry& entry : p.m_vEntries)
            sRight += (sRight.empty() ? "" : ", ") + entry.m_sText;
        throw TUsageError(p.m_sName + " can't be '" + sValue + "'; it takes " + (sRight.empty() ? p.m_sRange : sRight));
    }
    const bool bTaken =
        Take(hosted, lIndex, lPosition, [&] { plugIn.CtrlSetFaderPosition(lIndex, lPosition, eSource); });
    if (!bTaken && p.m_vEntries.empty()) // entries may be commands
        throw TUsageError(p.m_sName + " can't be '" + sValue + "' with the other settings; it is " +
                          AskForParameter(plugIn, lIndex).m_sDefaultText);
}

void SetParameter(CHostedPlugIn& hosted, long lIndex, const std::string& sValue, EventSource eSource)
{
    CPlugInShell& plugIn = hosted.PlugIn();
    if (!plugIn.GetController(int(lIndex))) {
        SetAskedParameter(hosted, lIndex, sValue, eSource);
        return;
    }
    const long lPosition = PositionOf(*plugIn.GetController(int(lIndex)), sValue);
    const bool bTaken = Take(hosted, lIndex, lPosition, [&] {
        plugIn.GetController(int(lIndex))
            ->SetFaderPosition(lPosition, CCTRLController::kModeHost, nullptr, -1, eSource, false);
    });
    if (CCTRLController& ctrl = *plugIn.GetController(int(lIndex));
        !bTaken && !ctrl.CheckFlag(CCTRLController::kFlagMomentary)) {
        char aName[256];
        ctrl.GetName(aName, sizeof aName);
        throw TUsageError(std::string(aName) + " can't be '" + sValue + "' with the other settings; the nearest is " +
                          Shown(ctrl, ctrl.GetPosition()));
    }
}
