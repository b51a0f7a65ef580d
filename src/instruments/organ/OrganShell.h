#pragma once
#include "dsp/HalfRateWrapperFX.h"
#include "framework/PlugInShell.h"
#include "instruments/organ/Organ.h"
#include "instruments/organ/OrganParams.h"
#include "instruments/organ/OrganPresets.h"
#include "params/MenuKnobs.h"

inline namespace vxdsp {

// What the organ's two plug-ins share: the way from parameters to the engine, and settings, which both can read
class COrganShellBase : public CPlugInShell
{
public:
    // Properties of Heirloom B3
    enum EOwnProperty : long {
        // An array of the positions of nine drawbars, from 0 to 8; sub-identifier: the preset, from 0 to 12
        kLowerPositions = 1000,
        kUpperPositions,
        // Set to a dictionary with a code by key: 0x90 (pressed) or 0x80 (let go), plus the manual, an organ::EManual.
        // Keys of the pedals are 24 higher than those that they play.
        kNotes = 1003,
        kRotors // four floats: a CLeslie::TRotorState; only comes with PropertyChanged, in each IdleTick
    };

    using enum organ::EOrganParam;

    using CPlugInShell::CPlugInShell;

    long GetNumControllers() const override { return kNumParams; }
    long GetProcessDelay() override { return m_pHalfRate ? m_pHalfRate->GetProcessDelay() : 0; }
    // The rotors' speed that MIDI has chosen outlasts a reset; keys are looked at once a control block
    unsigned GetPeculiarities() const override { return kGoesOnThroughReset | kOwnTimeGrid; }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pOrgan.get(); }
    void OnTickleMemory() override;
    void OnIdle() override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_Drawbars.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override { Engine().Process(pInfo); }
    void OnReset() override { Engine().Reset(); }

    // Settings, in OrganSettings.cpp
    short GetCurrentSettingsVersion() override { return 2; }
    bool CheckSettingVersion(short sVersion) override { return sVersion >= 0 && sVersion <= 2; }
    using CPlugInShell::OnSetSettings;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;

protected:
    void MakeOrgan(bool bHalfRate, bool bSimple);

    std::unique_ptr<COrgan> m_pOrgan;
    std::unique_ptr<COrganPresets> m_pPresets;
    std::unique_ptr<CHalfRateWrapperFX> m_pHalfRate;
    TShared<bool> m_bLoaded{ false }; // a setting was loaded since the last block

private:
    enum EStale : unsigned {
        kStaleEQ = 1,
        kStaleDrive = 2,
        kStaleReverb = 4,
        kStaleWah = 8,
        kStaleHorn = 16,
        kAllStale = 31
    };

    CBasicFX& Engine() { return m_pHalfRate ? static_cast<CBasicFX&>(*m_pHalfRate) : *m_pOrgan; }
    void PushDrawbars();
    void PushEffects();

    // Both manuals' drawbars, which their presets set, and the heading between them
    CMenuKnobs m_Drawbars{ *this,
                           { kUpperPreset, kLowerPreset },
                           CMenuKnobs::Row(kUpperDrawbars, kLowerDrawbars + organ::kDrawbars - kUpperDrawbars) };
    unsigned m_uStale = kAllStale;     // effects of the engine whose parameters have changed
    long m_alPlayed[2] = { -1, -1 };   // the presets that the engine plays
    TShared<bool> m_bTickled{ false }; // the host keeps the memory awake
    double m_dLastTickle = 0.0;
};
}
