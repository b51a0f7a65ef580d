/*
 * Connects the controls of a vintage equaliser to a CPassiveEQFX, guided by a TVintageEQ instead
 * of code for each model. OnSetup builds the effect and the controls, EngineChange passes values
 * on to the effect, and ControlChange reports a new delay when phase, output mode or the on switch
 * changes.
 */
#include "effects/eq/vintage/VintageEQShell.h"

inline namespace vxdsp {

CVintageEQShell::CVintageEQShell(TVintageEQ const& eq) : CPlugInShell(eq.m_pName, eq.m_pShortName, nullptr, 0), m_EQ(eq)
{
    SetPluginInfo(EPlugInID(eq.m_lID), m_bSimplifyPlugInsForSXdeskoOS ? kHasEditor | kNotOffered : long(kHasEditor),
                  s_pVintageEQPath, nullptr);
    m_pWhat = eq.m_pWhat;
}

long CVintageEQShell::GetProcessDelay()
{
    // Worked out from the controls and not from m_pFX, so the effect need not exist yet.
    return CPassiveEQFX::DelayAt(GetSampleRate(), CtrlValue(m_EQ.m_iPhase) > 0.0f,
                                 m_EQ.m_iOn == 0 || CtrlValue(m_EQ.m_iOn) > 0.0f, long(CtrlValue(m_EQ.m_iOutputMode)));
}

float CVintageEQShell::GetPendingTaskProgress()
{
    // The answer is -1 while the latest settings still wait for their response.
    return m_pFX && !m_pFX->IsReady() ? -1.0f : CPlugInShell::GetPendingTaskProgress();
}

long CVintageEQShell::OnSetup()
{
    // Comes before the controls get their values, because EngineChange uses m_pFX without testing
    // it.
    m_pFX = std::make_unique<CPassiveEQFX>(GetSampleRate(), GetMaxFrames(), NumInputChannels(), NumOutputChannels(),
                                           false, &m_EQ.m_Circuit);
    AddControllers(m_EQ.m_Params);
    ResetAllControllersToDefaultValue();
    return 0;
}

void CVintageEQShell::ControlChange(long lIndex)
{
    // Index 0 marks a control that this equaliser lacks, so it must not match one.
    if (lIndex > 0 && (lIndex == m_EQ.m_iPhase || lIndex == m_EQ.m_iOutputMode || lIndex == m_EQ.m_iOn))
        SetProcessDelayChanged();
}

void CVintageEQShell::EngineChange(long lIndex, float fValue)
{
    for (const TCircuitParam& p : m_EQ.m_Controls)
        if (p.m_iIndex == lIndex)
            return m_pFX->Coefficients(CPassiveEQFX::kModel + p.m_iControl, p.m_fScale * fValue + p.m_fOffset);
    // Drive 5.5 of 11 becomes 0.5, and a detune of 1 becomes 100 cents.
    if (lIndex == m_EQ.m_iPhase)
        m_pFX->Coefficients(CPassiveEQFX::kPhase, fValue);
    else if (lIndex == m_EQ.m_iOutputMode)
        m_pFX->Coefficients(CPassiveEQFX::kOutputMode, fValue);
    else if (lIndex == m_EQ.m_iDrive)
        m_pFX->Coefficients(CPassiveEQFX::kDrive, fValue / 11.0f);
    else if (lIndex == m_EQ.m_iVolume)
        m_pFX->Coefficients(CPassiveEQFX::kOutputVolume, fValue);
    else if (lIndex == m_EQ.m_iOn)
        m_pFX->Coefficients(CPassiveEQFX::kEQOn, fValue);
    else if (lIndex == m_EQ.m_iDetune)
        m_pFX->Coefficients(CPassiveEQFX::kDetune, 100.0f * fValue);
}
}
