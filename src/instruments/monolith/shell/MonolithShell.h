#pragma once
#include "framework/PlugInShell.h"
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include "params/MenuKnobs.h"

inline namespace vxdsp {

class CChunkReader;
class CDEPMIDICtrlLearn;

// The physical-modelling synthesizer as a plug-in. Its parameters stand at the indices by which the engine knows them.
class CMonolithShell final : public CPlugInShell
{
public:
    // Properties of Monolith. Each segment of an envelope has a property of its own: up to 50 floats, for the morph pad
    // 30, which tell how far it bends from the straight line between its two points. A graph is announced in each
    // IdleTick until it has been asked for. Pairs are a dictionary with the keys 0 and 1, and a
    // VXPlugInUserDataCpp_Data for each.
    enum EOwnProperty : long {
        kObject1Types = 1000, // how many entries the menu of types has; never announced
        kObject2Types,
        kObject3Types,
        kHasMorph,         // always true
        kStringGraph,      // a pair of 1004 floats: the lowest and the highest place of the string from end to end
        kMorphGraph,       // of the first of eight segments: a pair, in X and in Y
        kEnv1Graph = 1013, // of the first of four segments
        kEnv1Waits = 1017, // whether recording is armed and hasn't begun; announced in each IdleTick while it is true
        kEnv2Graph,
        kEnv2Waits = 1022,
        kMorphWaits,
        kLfo1Graph, // two cycles: 100 floats from -0.45 to 0.45
        kLfo2Graph,
        kVibratoGraph,
        kBodyGraph // the body's equaliser: 100 floats from 20 Hz to 20 kHz, evenly spaced in octaves. 1 is 48 dB.
    };

    using enum Monolith::EParam;
    static constexpr int kFirstAssignment = kVibratoAssign, kLastAssignment = kMorphYAssign;

    CMonolithShell();
    ~CMonolithShell() override;
    static void DeallocateStaticData(); // forgets what was copied

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kLegacySurround + 1; }
    long GetSpecialControl(TSpecialControl e) const override;

    unsigned GetPeculiarities() const override { return kLetsGoOnLoad; }                   // loading disarms recordings
    bool ComesBackOtherwise(long lIndex) const override { return lIndex == kAssignments; } // only defaults restore it

    long OnSetup() override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override
    {
        m_BodyKnobs.CtrlSetFaderPosition(lIndex, lPosition, eSource);
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override { m_pSynth->Coefficients(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pSynth->Process(pInfo);
        if (!SettingOperation())
            m_pSynth->FollowMidi(); // automation has to find the morph pad where a joystick has left it
    }
    void OnReset() override { m_pSynth->Reset(); }
    void OnIdle() override;
    void OnCatchUp() override;

    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void SetPBRangeFromRPN(int iRange, bool bOtherChannel) override;
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }

    short GetCurrentSettingsVersion() override { return 6; }
    using CPlugInShell::OnSetSettings;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    // Editors
    bool SupportsEditorViewControllers() override { return true; }
    int DelayedParameterChangeCapacity() override { return 100; }
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override
    {
        if (pValue)
            CPlugInShell::SetProperty(pID, pValue);
    }
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;
    // After a set-up. Envelopes: 0 and 1 control envelopes, -1 the morph pad's. Segments count from 0.
    void const* GetProperty_StringGraphData();
    void const* GetProperty_GraphMorphXYSegment(unsigned uSegment);
    void const* GetProperty_GraphEnvelopeSegment(unsigned uEnvelope, unsigned uSegment);
    void const* GetProperty_GraphEnvelopeRecordEnabled(int iEnvelope); // armed, but not recording yet
    void const* GetProperty_GraphLFO(unsigned uGraph);                 // 3 vibrato, 4 and 5 the LFOs
    void const* GetProperty_GraphBodyEQ();
    void const* GetProperty_EnvelopeOrigTimeStruct(unsigned uEnvelope);

private:
    void TellTail();
    void FollowBendRange();

    // Set-up
    void CreateSynthCore();
    void AddParameters();
    void AddMonoMode();
    void AddModulationMenus();
    void AddMorphPoints();
    std::unique_ptr<CCTRLController> CreateModulationTargetMenu(char const* pName, char const* pShortName, bool bShort);
    std::unique_ptr<CCTRLController> CreateModulationViaMenu(char const* pName, char const* pShortName);
    void AddSyncDependencies();
    void AddViewDependencies();
    void AddMidiCtrlDependencies();
    void ResetToDefaultValue();
    // The parameters of the morph's points: 0 the centre, 1 to 4 the corners
    static constexpr long kMorphPoints = CMonolithBackplane::kMorphPoints,
                          kMorphValues = CMonolithBackplane::kMorphValues;
    static int MorphValue(long lPoint, long lValue) { return Monolith::MorphParam(int(lPoint), int(lValue)); }

    void ResetToDefault(long lIndex, long lMode);
    void EnableEntry(long lMenu, float fValue, bool bEnable);

    // Actions
    struct TRecording // one channel behind the other
    {
        long m_lLength = 0, m_lKeyOff = -1;
        std::vector<float> m_vPath, m_vTimes; // the latter as GetRecordedTimes has them
    };
    struct TEnvelope
    {
        long m_lEnv, m_lRecord, m_lRunMode, m_lFirst, m_lCount, m_lChannels;
    };
    // In the order of the menus kMorphEnvAction, kEnv1Action and kEnv2Action
    static constexpr TEnvelope kEnvelopes[] = { { -1, kMorphRecord, kMorphRunMode, kMorphEnvTimeMode, 51, 2 },
                                                { 0, kEnv1Record, kEnv1RunMode, kEnv1TimeMode, 34, 1 },
                                                { 1, kEnv2Record, kEnv2RunMode, kEnv2TimeMode, 34, 1 } };
    void AssignControllers(bool bFromSetting);
    void DoPointAction(long lAction);
    void DoEnvelopeAction(TEnvelope const& env, long lAction);
    void PasteEnvelope(TEnvelope const& env);
    void DoDelayAction(long lAction);
    TRecording GetRecording(TEnvelope const& env);
    void SetRecording(TEnvelope const& env, TRecording& recording);
    void SetDataMode(TEnvelope const& env, float fMode); // after SetRecording
    void EndSuspension();
    bool CtrlToClipboard(long lFirst, long lCount, float* pValues);
    bool ClipboardToCtrl(long lFirst, long lCount, float const* pValues, long lMode);
    bool ClipboardXCtrl(long lFirst, long lCount, float* pValues, long lMode); // exchanges them

    // Settings
    void RestoreRecordings(CChunkReader& chunks);
    void RestoreKeyScales(CChunkReader& chunks);
    void RestoreMorphPoints(CChunkReader& chunks);

    // Clipboards that all instances share; an empty one has nothing to paste. Main thread.
    struct TCopiedEnvelope
    {
        std::vector<float> m_vValues;
        TRecording m_Recording;
    };
    struct TClipboards
    {
        TCopiedEnvelope m_MorphEnv, m_FreeEnv;
        std::vector<float> m_vDelay;
    };
    static TClipboards& Clipboards();
    static TClipboards* s_pClipboards; // made for the first copy, gone with the last instance
    static std::atomic<int32_t> m_i32Instances;

    std::unique_ptr<CMonolith> m_pSynth;
    CMenuKnobs m_BodyKnobs{ *this, { kEQModel }, { kEQLow, kEQMid, kEQHigh, kEQMidFreq } };
    CDEPMIDICtrlLearn* m_pMIDICtrlLearn = nullptr; // belongs to the list of rules
    bool m_bMultiChannelOut = false;
    std::vector<int> m_vViaMenus;
    char m_aacControllerNames[2][64] = { "Ctrl A", "Ctrl B" }, m_aacCompareTexts[2][64] = { "Empty", "Empty" };
    float m_afSavedCtrlAssign[kLastAssignment - kFirstAssignment + 1] = {};
    float m_afPointClipboard[kMorphValues] = {};
    bool m_bPointClipboardOK = false;
    bool m_abCanPaste[3] = {}; // morph envelope, control envelope, delay: as the menus show it
    // Bend ranges received as MIDI, which the parameters have yet to follow; -1: none
    TShared<int> m_iNewBendRange{ -1 }, m_iNewMonoBendRange{ -1 };
    TShared<bool> m_bNewString{ false }, m_bNewMorphView{ false }; // editors have to redraw
};
}
