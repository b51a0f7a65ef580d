#include "Parameters.h"
#include "Arguments.h"
#include "Errors.h"
#include "PlugInCatalogue.h"
#include "framework/PlugInShell.h"
#include <cxxabi.h>
#include <algorithm>
#include <cstdlib>

static std::string ClassName(const CCTRLController& ctrl)
{
    int iStatus;
    char* p = abi::__cxa_demangle(typeid(ctrl).name(), nullptr, nullptr, &iStatus);
    const std::string s = p ? p : "";
    std::free(p);
    return s;
}

std::vector<TParameter> ListParameters(CPlugInShell& plugIn)
{
    std::vector<TParameter> vParameters;
    for (long i = 0; i < plugIn.GetNumControllers(); ++i) {
        CCTRLController* pCtrl = plugIn.GetController(int(i));
        if (!pCtrl)
            continue;
        char aText[256];
        TParameter p = {};
        p.m_lIndex = i;
        pCtrl->GetName(aText, sizeof aText);
        p.m_sName = aText;
        p.m_sShortName = pCtrl->m_pShortName ? pCtrl->m_pShortName : pCtrl->m_pName;
        p.m_sGroup = pCtrl->m_pPath ? pCtrl->m_pPath : "";
        p.m_sKind = ClassName(*pCtrl);
        p.m_lPositions = pCtrl->GetMaxPosition();
        pCtrl->MapFaderPosToValue(0, p.m_fMin);
        pCtrl->MapFaderPosToValue(p.m_lPositions, p.m_fMax);
        p.m_fValue = pCtrl->GetValue();
        pCtrl->MapFaderPosToString(aText, sizeof aText, std::max(pCtrl->GetPosition(), 0L));
        p.m_sDefaultText = aText;
        aText[0] = 0;
        pCtrl->GetUnitString(aText, sizeof aText);      // after the text: a special one has no unit
        if (*aText)
            p.m_sDefaultText += std::string(" ") + aText;
        p.m_sUnit = pCtrl->GetUnitString() ? pCtrl->GetUnitString() : "";
        p.m_lFlags = pCtrl->GetFlags();
        for (long e = 0; pCtrl->CheckFlag(CCTRLController::kFlagMenu) && e <= p.m_lPositions; ++e) {
            float fValue = 0.0f;
            pCtrl->MapFaderPosToString(aText, sizeof aText, e);
            pCtrl->MapFaderPosToValue(e, fValue);
            p.m_vEntries.push_back({ e, aText, fValue });
        }
        vParameters.push_back(std::move(p));
    }
    return vParameters;
}

// Without regard to case, and a no-break space is a space
static std::string Plain(std::string s)
{
    for (size_t u; (u = s.find("\u00A0")) != std::string::npos;)
        s.replace(u, 2, " ");
    return LowerCase(s);
}

static const TParameter& FindParameter(const std::vector<TParameter>& vParameters, const std::string& sKey)
{
    double dIndex;
    const bool bIndex = ReadNumber(sKey, dIndex);
    const TParameter* pFound = nullptr;
    for (const TParameter& p : vParameters) {
        if (bIndex ? double(p.m_lIndex) != dIndex : Plain(p.m_sName) != Plain(sKey) && Plain(p.m_sGroup + "/" + p.m_sName) != Plain(sKey))
            continue;
        if (pFound)
            throw TUsageError("'" + sKey + "' names several parameters, " + std::to_string(pFound->m_lIndex) + " and " + std::to_string(p.m_lIndex) +
                              "; use Group/Name or the index");
        pFound = &p;
    }
    if (!pFound)
        throw TUsageError("no parameter '" + sKey + "'; 'vxhost show' lists them");
    return *pFound;
}

void SetParameter(CPlugInShell& plugIn, const std::string& sSetting)
{
    const size_t uEquals = sSetting.find('=');
    if (uEquals == std::string::npos)
        throw TUsageError("--set takes KEY=VALUE, not '" + sSetting + "'");
    const std::string sValue = sSetting.substr(uEquals + 1);
    const std::vector<TParameter> vParameters = ListParameters(plugIn);
    const TParameter& p = FindParameter(vParameters, sSetting.substr(0, uEquals));
    CCTRLController& ctrl = *plugIn.GetController(int(p.m_lIndex));
    long lPosition = -1;
    double dValue;
    std::string sRight;
    for (const TParameter::TEntry& entry : p.m_vEntries) {
        if (Plain(entry.m_sText) == Plain(sValue))
            lPosition = entry.m_lPosition;
        sRight += (sRight.empty() ? "" : ", ") + entry.m_sText;
    }
    if (lPosition < 0 && ReadNumber(sValue, dValue)) {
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
    if (lPosition < 0)
        throw TUsageError(p.m_sName + " can't be '" + sValue + "'; it takes " +
                          (p.m_vEntries.empty() ? NumberText(p.m_fMin) + " to " + NumberText(p.m_fMax) + (p.m_sUnit.empty() ? "" : " " + p.m_sUnit) : sRight));
    ctrl.SetFaderPosition(lPosition, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
}
