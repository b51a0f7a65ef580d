#pragma once
#include "framework/PlugInShell.h"
#include "instruments/vela2/Vela2.h"
#include "instruments/vela2/shell/Vela2EasyControls.h"

inline namespace vxdsp {

class CDEPGenericMacro;
class CDEPMIDICtrlLearn;

// The large analog synthesizer, and eight small instruments that are one sound of it with seven controls each. Which
// one it is says the sub-identifier: 0 the synthesizer, 67 to 74 the others.
class CVela2Shell final : public CPlugInShell
{
public:
    // Properties of Vela2, Analog Basic, Analog Mono, Analog Pad, Analog Swirl and Analog Sync
    // Properties of Digital Basic, Digital Mono and Digital Stepper
    // All are of the vector envelope, whose points count from 0.
    enum EOwnProperty : long {
        kNumPoints = 1000,
        kPointTimes // by point: "Value" and "Unit", texts of the time from the point before
    };
    enum ECommand : long {
        kInsertsPoint = 1000, // "segment", the point before the new one; "time", its share of the way to the next point
        kDeletesPoint         // "segment", the point
    };

    explicit CVela2Shell(long lSubID);
    ~CVela2Shell() override;
    static void DeallocateStaticData(); // forgets the copied envelope

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override;
    std::vector<int> GetMostImportantParameterIDs() override;
    long GetSpecialControl(TSpecialControl e) const override;
    // Notes begin on a grid. If two threads move a small instrument's control at once, the parameters that it moves may
    // not fit it until a sound is loaded.
    unsigned GetPeculiarities() const override
    {
        return m_lPlugInSubID == 0 ? kOwnTimeGrid : kOwnTimeGrid | kGoesOnThroughReset;
    }
    bool ComesBackOtherwise(long lIndex) const override;

    long OnSetup() override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { m_pSynth->Coefficients(lIndex, fValue); }
    void ControllerChange(CCTRLController*) override
    {
        m_pSynth->ApplyChanges();
        if (IsSoftMuted()) // notes that began during the fade have lost their attack
            m_pSynth->RestartNewNotes();
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    void OnFadeOut(long lFrames) override { m_pSynth->FadeOutBlock(lFrames); }
    void OnTickleMemory() override;
    void OnIdle() override;

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool bOtherChannel) override;
    void SetValueForKey(void const* pKey, void const* pValue) override;
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

    using CPlugInShell::CheckCompatibility;
    using CPlugInShell::OnSetSettings;
    bool CheckCompatibility(tSetHeader const& header) override;
    short GetCurrentSettingsVersion() override { return 4; }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    using TPoint = CVela2::TVectorSegData;
    static constexpr char const *kFilter1Key = "F1NoCC74Hardwire", *kFilter2Key = "F2NoCC74Hardwire";
    static const TMacroPara m_tMacroPara[56];

    // Set-up
    void AddParameters();
    void AddMatrix();
    void AddControllerOsc1WaveformSelection();
    void AddControllerOsc23WaveformSelection(bool bSecond);
    void AddWaveforms(long lIndex, float fPreset, std::span<TParamEntry const> menu);
    std::unique_ptr<CCTRLController> CreateModulationSourceMenu();
    std::unique_ptr<CCTRLController> CreateModulationViaMenu();
    std::unique_ptr<CCTRLController> CreateModulationTargetMenu(char const* pName, char const* pShortName,
                                                                bool bVector);
    std::unique_ptr<CCTRLController> MakeSourceMenu(char const* pName, char const* pShortName,
                                                    std::span<TParamEntry const> entries);
    void SetSections();
    void SetUpMonoMode();
    void AddRules();
    void AddMacroRules();
    void SetupDoubleSliderDependencies();
    void SetStartSound();
    void ResetAllVela2ControllersToDefaultValue();
    static bool GetEasyControlActive(long lSubID, long lIndex);

    void TellTail();
    void ResetToDefault(long lIndex, long lMode);
    void EnableEntry(long lMenu, float fValue, bool bEnable);
    void Tell(EOwnProperty e) { BroadcastPropertyChange(MakePropertyID(e), nullptr, false); }

    // Vector envelope and matrix
    void DoVectorAction(long lAction);
    void SetSegmentsToAverageTime(long lPoint);
    void InitLoop(long lPoint, long lSteps);
    void ClearEnvelope();
    void CopyEnvelope();
    void PasteEnvelope();
    void SetVectorFadersFromData(TPoint const& point, bool bWithTime, long lMode);
    void const* GetProperty_VectorEnvTimeStrings();
    void ModMatrixClear();
    void ModMatrixClipboardCopy();
    void ModMatrixClipboardPaste();

    // Settings
    struct TSetting;
    bool FitsVariant(TSetting const& setting) const;
    void RestoreValues(TSetting const& setting, bool bSound);
    void ConvertAnalog(TSetting const& setting);
    void ConvertFilterFM(float fAmount);
    void RestoreEnvelope(TSetting const& setting);
    void RestoreEasyControls(TSetting const& setting);
    bool IsInTolerantFixedList(long lIndex) const;

    // Clipboards that all instances share. That of the envelope is forgotten with the last instance.
    struct TRoute
    {
        bool m_bActive, m_bInverted;
        int m_iSource, m_iVia, m_iTarget;
        float m_fAmount, m_fAmountVia;
    };
    static constexpr size_t kEnvelopeParams = 13;
    static std::atomic<int32_t> m_i32Instances;
    static TPoint m_atStaticVecEnvClipboard[CVela2Controls::kPoints];
    static float m_afStaticVecEnvParams[kEnvelopeParams];
    static TRoute m_atStaticModMatrixClipboard[10];
    static TShared<bool> m_bStaticVecEnvClipboardOK, m_bStaticModMatrixClipboardOK;

    std::unique_ptr<CVela2> m_pSynth;
    // Belongs to the dependencies, like the macros below, which share the time of envelope 1
    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    CDEPGenericMacro *m_pMacroDecay = nullptr, *m_pMacroRelease = nullptr;
    bool m_bSurround = false;
    char m_aacCtrlNames[6][64] = { "Ctrl A", "Ctrl B", "Ctrl C", "Ctrl D", "Ctrl E", "Ctrl F" };
    TPoint m_CopiedPoint;
    bool m_bPointCopied = false;
    bool m_bCanPasteEnvelope = false, m_bCanPasteMatrix = false; // as the menus show it
};
}
