#pragma once
#include "effects/eq/vintage/VintageCircuits.h"
#include "framework/PlugInShell.h"
#include "params/StringMappers.h"

inline namespace vxdsp {

// A parameter that moves a control of the circuit to scale * value + offset
struct TCircuitParam
{
    int m_iIndex, m_iControl;
    float m_fScale = 1.0f, m_fOffset = 0.0f;
};

// What distinguishes the vintage equalisers, which share one shell
struct TVintageEQ
{
    char const *m_pName, *m_pShortName, *m_pWhat;
    long m_lID;
    TPassiveModel const& m_Circuit;
    std::span<TParamRow const> m_Params;
    std::span<TCircuitParam const> m_Controls;
    int m_iNumParams;
    int m_iPhase, m_iOutputMode, m_iDrive, m_iVolume, m_iOn, m_iDetune; // the engine's parameters; 0: none
};

class CVintageEQShell : public CPlugInShell
{
public:
    explicit CVintageEQShell(TVintageEQ const& eq);

    long GetNumControllers() const override { return m_EQ.m_iNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { m_EQ.m_iDrive, m_EQ.m_iOutputMode }; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override;
    float GetPendingTaskProgress() override;

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void const* GetValueForKey(void const* pKey) override
    {
        return IsKey(pKey, kOfflineKey) && IsOffline() ? kKolxTrue : kKolxFalse;
    }

private:
    TVintageEQ const& m_EQ;
    std::unique_ptr<CPassiveEQFX> m_pFX;
};

// Menus that all have at the output. Both change its latency.
inline constexpr TParamEntry kPhases[] = { { "Natural" }, { "Linear" } };
inline constexpr TParamMore kPhaseMenu = { .softMute = true, .sharedMenu = kPhases };
inline constexpr TParamMore kOutputModeMenu = { .softMute = true, .sharedMenu = COutputDrive::kModes };
}
