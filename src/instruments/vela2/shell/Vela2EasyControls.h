#pragma once
#include "framework/BasicFXHost.h"
#include "params/ScaleControllers.h"

inline namespace vxdsp {

// A control of the small instruments, and what it moves of the large one
struct TMacroPara
{
    struct TTarget
    {
        short m_iParam = 0, m_iFrom = 0, m_iTo = 0; // positions with the control at 0 and at its end
        short m_iCurve = -1;                        // a curve instead of a straight way between the positions; -1: none
    };
    short m_iIndex;
    char const* m_pName;
    float m_fPreset;
    TTarget m_aTargets[10]; // up to the first one without a parameter
};

class CCTRLMacroVela2 final : public CCTRLLinear
{
public:
    CCTRLMacroVela2(TMacroPara const& para, CCTRLDelegate* pDelegate, CBasicFXHost* pParams);
    void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                          bool bFlag) override;

private:
    TMacroPara const& m_Para;
    CBasicFXHost* const m_pParams;
};
}
