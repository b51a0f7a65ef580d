#pragma once
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "platform/Bundles.h"

inline namespace vxdsp {

// Makes pedals and knows their names
class CStompBoxFactory
{
public:
    enum EMade { kPlain, kSlotOnly, kTest, kNever }; // a plug-in too; on boards alone; for routing tests; not offered

    struct TPedal
    {
        ESBBaseStompBoxType m_eType;
        char const *m_pName, *m_pShortName;
        long m_lControllers;
        EMade m_eMade;
        char const* m_pSimpleName;
        long m_lCategory;
        char const *m_pWhat, *m_pDescription;
        CStompBoxBaseShell* (*m_pfnNew)(bool bStandAlone); // null: no file defines the pedal
    };

    static char const *const s_pStompBoxDistortionPath,
        *const s_pStompBoxModulationPath, *const s_pStompBoxFilterPath, *const s_pStompBoxDelayPath,
                                                                            *const s_pStompBoxDynamicsPath,
                                                                                *const s_pStompBoxUtilityPath,
                                                                                    *const s_pStompBoxPitchPath;

    // Null for a type that is not offered, and when it can't be made
    static CStompBoxBaseShell* CreateStompBox(ESBBaseStompBoxType eType, bool bStandAlone);
    static CStompBoxBaseShell* CreateTestStompBox(ESBBaseStompBoxType eType, bool bStandAlone);
    static CStompBoxBaseShell* CreateDevStompBox(ESBBaseStompBoxType, bool) { return nullptr; }

    static __KolxString const* GetSimpleNameForStompBoxType(ESBBaseStompBoxType eType);
    static __KolxString const* GetDescriptionForStompBoxType(ESBBaseStompBoxType eType);
    static long GetCategoryForStompBoxType(ESBBaseStompBoxType eType); // -2: none
    static char const* GetPlugInPathForStompBoxType(ESBBaseStompBoxType eType);
    static TPedal const& GetPedal(ESBBaseStompBoxType eType); // unknown types: one named "#entry missing#"
};
}
