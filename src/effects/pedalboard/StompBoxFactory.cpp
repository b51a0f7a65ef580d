/*
 * Turns a pedal's type number into an instance, a name, a description or a menu path.
 * PedalTable.inc is expanded three times, each time with another PEDAL: to declare the makers, to
 * fill the table in GetPedal, and to define one entry function per row. The lookups go through
 * GetPedal, which answers a substitute row for an unknown type, so callers need no null check on
 * it. Creation first looks at the row's m_eMade and then calls its maker through Make, which
 * answers null on failure.
 */
#include "effects/pedalboard/StompBoxFactory.h"
#include <algorithm>

#define PEDAL(iType, Name, Class, ...) CStompBoxBaseShell* New##Class(bool bStandAlone);
#include "effects/pedalboard/PedalTable.inc"
#undef PEDAL
// Being weak, this may stay undefined without breaking the link; its address is then null and so
// is the row's m_pfnNew, which Make tests before the call.
__attribute__((weak)) CStompBoxBaseShell* NewCStompBoxTemplate(bool bStandAlone); // null: that pedal is never made

inline namespace vxdsp {

char const* const CStompBoxFactory::s_pStompBoxDistortionPath = "Amps and Pedals:Stompboxes:Distortion";
char const* const CStompBoxFactory::s_pStompBoxModulationPath = "Amps and Pedals:Stompboxes:Modulation";
char const* const CStompBoxFactory::s_pStompBoxFilterPath = "Amps and Pedals:Stompboxes:Filter";
char const* const CStompBoxFactory::s_pStompBoxDelayPath = "Amps and Pedals:Stompboxes:Delay";
char const* const CStompBoxFactory::s_pStompBoxDynamicsPath = "Amps and Pedals:Stompboxes:Dynamics";
char const* const CStompBoxFactory::s_pStompBoxUtilityPath = "Amps and Pedals:Stompboxes";
char const* const CStompBoxFactory::s_pStompBoxPitchPath = "Amps and Pedals:Stompboxes:Pitch";

static char const kMissing[] = "#entry missing#";

CStompBoxFactory::TPedal const& CStompBoxFactory::GetPedal(ESBBaseStompBoxType eType)
{
    // Built on the first call and kept, so the references handed out stay valid. The initializers
    // go by position, so PEDAL must list its values in the order of TPedal's members.
    static const TPedal kPedals[] = {
#define PEDAL(iType, Name, Class, pName, pShortName, lControllers, eMade, pSimpleName, lCategory, pWhat, pDescription) \
    {                                                                                                                  \
        eSBBaseType##Name, pName,     pShortName, lControllers, eMade,                                                 \
        pSimpleName,       lCategory, pWhat,      pDescription, New##Class                                             \
    },
#include "effects/pedalboard/PedalTable.inc"
#undef PEDAL
    };
    // Its kNever makes both creators answer null, and its category of -2 leads to the utility
    // path. Its m_eType is 0 whatever type was asked for.
    static const TPedal kNone = {
        eSBBaseTypePhaserSecondary, kMissing, kMissing, 0, kNever, kMissing, -2, nullptr, kMissing, nullptr
    };
    const auto* const p =
        std::find_if(std::begin(kPedals), std::end(kPedals), [eType](const TPedal& t) { return t.m_eType == eType; });
    return p == std::end(kPedals) ? kNone : *p;
}

static CStompBoxBaseShell* Make(const CStompBoxFactory::TPedal& pedal, bool bStandAlone)
{
    // A pedal whose constructor throws looks to the caller just like one that has no maker: the
    // answer is null.
    try {
        return pedal.m_pfnNew ? pedal.m_pfnNew(bStandAlone) : nullptr;
    } catch (...) {
        return nullptr;
    }
}

CStompBoxBaseShell* CStompBoxFactory::CreateStompBox(ESBBaseStompBoxType eType, bool bStandAlone)
{
    const TPedal& pedal = GetPedal(eType);
    // A pedal for boards alone is made as a module even if the caller asks for a stand-alone one.
    // Test pedals and those never offered give null here.
    return pedal.m_eMade == kPlain      ? Make(pedal, bStandAlone)
           : pedal.m_eMade == kSlotOnly ? Make(pedal, false)
                                        : nullptr;
}
CStompBoxBaseShell* CStompBoxFactory::CreateTestStompBox(ESBBaseStompBoxType eType, bool bStandAlone)
{
    const TPedal& pedal = GetPedal(eType);
    return pedal.m_eMade == kTest ? Make(pedal, bStandAlone) : nullptr;
}

__KolxString const* CStompBoxFactory::GetSimpleNameForStompBoxType(ESBBaseStompBoxType eType)
{
    char const* const pName = GetPedal(eType).m_pSimpleName;
    std::string sKey = "ChineseOnly_StopBoxType_" + std::string(pName);
    std::replace(sKey.begin(), sKey.end(), ' ', '_');
    // The key is made from the simple name, with "A B" ending in "A_B". Auto Swell has a fixed
    // key, so its lookup does not depend on the name in the table.
    return VXLocalizedKolxStringWithDefaultValue(
        eType == eSBBaseTypeAutoSwell ? "ChineseOnly_StopBoxType_AutoSwell" : sKey.c_str(), pName);
}
__KolxString const* CStompBoxFactory::GetDescriptionForStompBoxType(ESBBaseStompBoxType eType)
{
    return VXLocalizedKolxString(GetPedal(eType).m_pDescription);
}

long CStompBoxFactory::GetCategoryForStompBoxType(ESBBaseStompBoxType eType) { return GetPedal(eType).m_lCategory; }
char const* CStompBoxFactory::GetPlugInPathForStompBoxType(ESBBaseStompBoxType eType)
{
    static char const* const kPaths[] = { s_pStompBoxDistortionPath, s_pStompBoxModulationPath, s_pStompBoxFilterPath,
                                          s_pStompBoxDelayPath,      s_pStompBoxDynamicsPath,   s_pStompBoxUtilityPath,
                                          s_pStompBoxPitchPath };
    const long lCategory = GetCategoryForStompBoxType(eType);
    // The category is the index into kPaths, so the order there is tied to the table's numbers 0
    // to 6: 3 gives the delay path, while -2 falls back to the utility path.
    return lCategory >= 0 ? kPaths[lCategory] : s_pStompBoxUtilityPath;
}

// Single pedals by name, for callers from outside; null for those that are no plug-ins of their own
static CPlugInShell* NewSinglePedal(ESBBaseStompBoxType eType)
{
    // This test can't be left to CreateStompBox, which would answer a module for a pedal that
    // exists on boards alone.
    return CStompBoxFactory::GetPedal(eType).m_eMade == CStompBoxFactory::kPlain
               ? CStompBoxFactory::CreateStompBox(eType, true)
               : nullptr;
}
}

#define PEDAL(iType, Name, ...) \
    CPlugInShell* NewInstanceCPedalBoardShelleSBBaseType##Name() { return NewSinglePedal(eSBBaseType##Name); }
#include "effects/pedalboard/PedalTable.inc"
#undef PEDAL
// The secondary phaser number stands in the enum but outside the table, so the macro above makes
// no function for it.
CPlugInShell* NewInstanceCPedalBoardShelleSBBaseTypePhaserSecondary() { return nullptr; }
CPlugInShell* NewInstanceCPedalBoardShelleSBBaseTypeDiduduz() { return nullptr; } // another name of the freezer
