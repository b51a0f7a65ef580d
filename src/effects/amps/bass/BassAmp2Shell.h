#pragma once
#include "effects/amps/bass/BassAmp2Rig.h"
#include "framework/PlugInShell.h"
#include "framework/TimedIdle.h"
#include "params/MenuKnobs.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

// Bass Amp Jigsaw: a bass player's rig, each of its devices to choose. Mobile hosts show fewer parameters.
class CBassAmp2Shell final : public CPlugInShell, public CTimedIdleClient
{
public:
    // Properties of Bass Amp Jigsaw
    enum EOwnProperty : long {
        // A float. 0: the compressor is off, 1: it does nothing, 2: it takes 10 dB or more away. While it is on,
        // announced in each IdleTick.
        kMeterProperty = 1000
    };

    CBassAmp2Shell();
    ~CBassAmp2Shell() override { UnregisterFromTimedIdle(); }

    long GetNumControllers() const override;
    std::vector<int> GetMostImportantParameterIDs() override;
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override;

    long OnSetup() override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_AttackKnobs.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_bEditorBypass ? m_pRig->Bypass(pInfo, -1) : (void)m_pRig->Process(pInfo);
    }
    void OnReset() override { m_pRig->Reset(); }
    void OnTickleMemory() override { m_pRig->TickleMemory(); }

    void GetSyncCtrlIDs(std::vector<int>& vIDs) override;
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    void const* OnGetProperty(void const* pID) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void UserIdle() override;
    void TimedIdle() override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    void BypassFromEditor(bool bBypass) { m_bEditorBypass = bBypass; }

    // For callers outside the library. "Para" and lParam count a device's own parameters, as its EParam does.
    long MapCabinetFader2Speaker(float fValue); // the cabinet's number
    long MapFader2AmpPara(long lFader);         // -1: none
    long MapAmpPara2Fader(long lParam);
    void SetGraphParEQActive(float fValue);
    void SetAmpParameter(long lParam, float fValue); // the knob stays as it is, and counts again once it is turned
    void SetCabinetParameter(long lParam, float fValue);
    void SetDIParameter(long lParam, float fValue);

private:
    enum ECompressor { kAmount, kMakeUp, kNumCompressor };

    // Values that callers outside the library set for one device, until the audio thread takes them
    template <long N> class TDeviceValues
    {
    public:
        TDeviceValues();
        bool Put(long lParam, float fValue); // false: there is no such parameter, or fValue isn't finite
        void Take(auto& device);

    private:
        TShared<float> m_afValues[N];
    };

    long AmpNumber() const; // 1 to 6
    long AmpLatency() const;
    float TrimGain(int iIndex) const;
    void PresetTrims();
    void ShowEQType();

    const bool m_bFull = !m_bSimplifyPlugInsForSXMobix;
    TShared<bool> m_bEditorBypass{ false };
    TShared<float> m_aaCompressor[2][kNumCompressor] = { { { 0.0f }, { 5.0f } }, { { 0.0f }, { 5.0f } } }; // soft, hard
    CMenuKnobs m_AttackKnobs;
    TDeviceValues<CBassAmp2FX::kNumParams> m_AmpValues;
    TDeviceValues<CSpeakerAndMicFX::kNumParams> m_CabinetValues;
    TDeviceValues<CBassAmp2DIFX::kNumParams> m_DIValues;
    std::unique_ptr<CBassAmp2Rig> m_pRig;
    CSyncValues m_Meters{ this };
    // Used by the audio thread only
    long m_lAmp = 1;
    float m_fTone = 0.0f;
    bool m_bNewAmp = false;
};
}
