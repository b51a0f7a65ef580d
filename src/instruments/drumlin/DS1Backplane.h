#pragma once
#include "framework/Source.h"
#include "instruments/drumlin/DS1Seq.h"
#include "instruments/drumlin/DS1Voice.h"
#include "instruments/drumlin/TailRing.h"
#include "platform/ObjectHandOver.h"
#include "synth/SynthBackplane.h"
#include <bitset>

// What the audio thread has changed by itself. The shell shows it when it is idle.
struct TDS1News
{
    TShared<uint32_t> m_uMutes{ 0 };   // drums that notes have muted or not: GetMixerState tells
    TShared<long> m_lPlayedDrum{ -1 }; // the newest one, to be selected
    TShared<uint32_t> m_uSounding{ 0 };
    // The sequencer's
    TShared<long> m_lStep{ -1 };       // for its light; -1: none
    TShared<long> m_lState{ 0 };       // CDS1Seq::EState
    TShared<long> m_lNewPattern{ -1 }; // that it has gone to, until somebody takes it
};

// The 25 drums of the kit: which voices play their notes, how they are mixed, and what controls them. A slot is a
// voice: each drum has one of its own, the last one eight, for keys from 60 up, and 18 serve drums whose hits overlap.
//
// Parameters and global values may be read and voice parameters set on any thread, all else but what is marked belongs
// to the audio thread.
class CDS1Backplane final : public CSynthBackplane
{
public:
    static constexpr long kDrums = 25, kKeyDrum = 24, kSlots = 50, kFirstKeySlot = 24, kFirstSpareSlot = 32;
    static constexpr long kVoiceWords = 355; // of a stored drum; the first ones are its parameters, from 1000 on
    static constexpr long kClipboardWords = 360;
    enum ETag : long { // of notes; a key that is held comes back behind a later note
        kPlayed = 0, kClick = 1, kPreListen = 2, kReturned = 3, kFromSequencer = 128
    };
    enum EGlobal : long {
        kMasterLevel = 201, kVoiceSelect, kMaxActiveVoices = 204, kControllerA, kInputMapping = 209, kLevel = 240,
        kPanning = 265, kOutput = 290, kMute = 340, kSolo = 365, kSequencer = 391, kSeqEditMode = 393, kPattern,
        kPatTrigMode = 396, kVoiceTrigMode, kSeqLength = 400, kSeqAccent = 424, kSeqSwing = 448, kSeqResolution = 472,
        kGroupLevel = 496, kFirstGlobal = 200, kEndGlobal = 528
    };
    enum EInputMapping : long { kByKey, kGeneralMidi, kOneDrum };
    enum EMixerState : uint8_t { kMuted = 1, kSoloed = 2 };

    // Outputs: the stereo groups first, then the mono ones
    CDS1Backplane(CProcData& procData, CBasicFXHost* pHost, long lOutputs, long lStereoGroups, long lMonoGroups);
    ~CDS1Backplane() override;
    void SetKeyPlane(CSynthBackplane* p) { m_pKeyPlane = p; } // of the synth that plays the key slots
    CDS1Seq& Seq() { return m_Seq; }

    // Parameters, any thread. The second kit lies beside the one that plays.
    void SetDS1VoiceParam(long lDrum, long lParam, float fValue);
    void SetAllDS1VoiceParams(long lDrum, bool bSecondKit); // after its words were written
    TShared<float>& VoiceWord(long lDrum, long lWord, bool bSecondKit = false)
    {
        return m_aaafWords[bSecondKit][lDrum][lWord];
    }
    float GetGlobal(long lID) const { return m_afGlobal[lID - kFirstGlobal]; }
    long GetMixerState(long lDrum) const { return m_auMixer[lDrum]; }
    // The targets of pan modulation keep their distance to a new pan, which comes back in fMod and fVia
    void AssignPan(long lDrum, float fPan, float& fMod, float& fVia, bool bUpdateParams);
    void RegisterSampleInfo(long lDrum, bool bSecondKit, TSampleList samples); // one thread at a time
    void DeleteReturnedSamples();                                              // the same thread, now and then
    void PreviewSample(long lDrum, bool bPreview, bool bRepeat, bool bFullVoice);
    void SetBypass(bool bOn) { m_bBypassWanted = bOn; }
    void SetSelectedStep(long lStep) { m_lSelectedStep = lStep; } // outside 0 to 31: none
    void SetSelectsPlayedVoice(bool bOn) { m_bSelectsPlayed = bOn; }
    long GetNumActiveDS1Voices() { return m_lActiveVoices.Exchange(0); } // since the last call
    TDS1News m_News;

    // The editor's thread. Pictures come from voices of their own: one has the parameters of the drum, the other, with
    // bGraphVoice, what it was given by GraphVoice.
    bool GetDS1VoiceGraphData(long lDrum, long lGraph, long lPart, float* pBuffer, long lPoints, bool bGraphVoice);
    CDS1Voice& GraphVoice() { return *m_apGraphVoice[1]; }
    // A drum on the clipboard that all instances share: its words, then five for the shell, which knows the mixer. The
    // pattern says which rows go along: -1 none, 24 all.
    void CopyDS1VoiceToClipboard(long lDrum, bool bSecondKit, long lPattern);
    void PasteDS1VoiceFromClipboard(long lDrum, long lPattern);
    static float* Clipboard();

    // How steps move parameters: the record of the pattern and drum that are being edited
    int RegisterDS1SeqOffsetIndex(int iParam); // -1: no parameter, 0: new, 1: was there, 2: full
    void UnregisterDS1SeqOffsetIndex();
    void SetDS1SeqOffsetState(int iFlags); // tDS1SeqOffset::EFlags
    bool DS1SeqOffsetHasMultiMuteSolo(int iMask);
    std::vector<int> GetDS1SeqOffsetIndexList();
    tDS1VoiceOffsets& CurrentOffsets() { return m_Seq.GetOffsets(m_Seq.GetSelectedPattern(), m_Seq.GetCurrentRow()); }
    tDS1SeqOffset& SelectedOffset();
    static long MovedPosition(CCTRLController const& fader, long lPercent); // so much of its way from where it stands
    long DS1SeqOffsetsParamSize() const;                                    // bytes; 0 for none
    void CreateDataFromDS1SeqOffsets(float* pData) const;                   // at least 4 bytes
    void SetAllDS1SeqOffsetParams(void const* pData, long lBytes);
    void UpdateDS1SeqParamsFromSteps(float* pfSteps, long lPattern, long lRow) const;
    void UpdateDS1SeqStepsFromParams(float const* pfSteps, long lPattern, long lRow, bool bSecondKit);
    std::vector<int32_t> GetAllDS1SeqMidiEvents() const; // see CDS1Seq::GetAllEvents

    // The audio thread
    void SetDS1GlobalParam(long lID, float fValue);
    void BeginBlock(long lFrames); // takes over what has changed
    void Reset() override;
    void Setup() override {}
    void TickleMemory() override;
    void Start(CSynth::TEvent& event, long lSlot, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Start(long, float, float, float, long) override {}
    void Stop(long lSlot, float) override; // every hit of it
    // Those that its key has started, the oldest ones first, until there is one for each note that still holds it
    void StopNote(CSynth::TEvent const& event, bool bPedal, long lStillDown);
    void ReleasePedal();
    void ReleaseAll();
    void StopPreListen(long lDrum);
    void ShutdownAllVoices();
    void PrepareShutdown(long lSlot); // fades it out; the slot is free at once
    void Process(float** ppIn, float** ppOut) override;
    bool PlaysOneDrum() const { return m_lInputMapping == kOneDrum; }   // on all keys
    bool KeysMute() const { return GetGlobal(kVoiceTrigMode) != 0.0f; } // and play nothing
    void OnMidiStart() override { m_bSeqNotes = true; }
    void OnMidiContinue() override { m_bSeqNotes = true; }
    void OnMidiStop() override { m_bSeqNotes = false; }
    void OnSetControlChange(long lController, float fValue) override;
    void SetPolyPressure(long lKey, float f) override; // whatever the key
    void SetNRPN14(long lNumber, long lValue) override;

private:
    struct TSlot
    {
        std::unique_ptr<CDS1Voice> m_pVoice;
        long m_lDrum = -1;
        uint64_t m_uStarted = 0; // counts notes
        long m_lAge = 0;         // how many its drum has started since
        // The note
        int m_iKey = 0;
        long m_lTag = 0;
        uint64_t m_uNote = 0;
        bool m_bHeld = false, m_bPedal = false;
        // Which words the voice has
        long m_lWordsOf = -1;
        uint32_t m_uRevision = 0;
        std::bitset<CDS1Voice::kNumParams> m_Moved; // by steps
        long m_lPattern = 0, m_lStep = 0;           // the one that did
        bool m_bPlayed = false;                     // since the last reset
    };
    struct TGroup
    {
        CTailRing m_Tails;
        TShared<float> m_fLevel{ 0.0f };
    };
    struct TOffset
    {
        long m_lParam;
        int8_t m_iPercent;
    };
    struct TNRPNList
    {
        long m_lCount = 0;
        TOffset m_aOffsets[56];
    };

    float Word(long lDrum, long lWord) const { return m_aaafWords[0][lDrum][lWord]; }
    float HeardWord(TSlot& slot, long lDrum, long k);
    bool AnySolo() const;
    bool IsAudible(long lDrum, bool bAnySolo) const { return m_auMixer[lDrum] == (bAnySolo ? kSoloed : 0); }
    bool IsAudible(long lDrum) const { return IsAudible(lDrum, AnySolo()); }
    float AccentFor(long lDrum, float fDB) const; // unless its row takes none
    long GroupOf(long lDrum) const;
    long FirstOutput(long lGroup) const { return lGroup < m_lStereo ? 2 * lGroup : m_lStereo + lGroup; }
    void SetMixerState(long lDrum, uint8_t uBit, bool bOn);
    void SetMidiController(long lIndex, long lController);

    template <class F> void ForSlotsOf(long lDrum, F&& f)
    {
        for (long i = 0; i < kSlots; ++i)
            if (m_aSlots[i].m_lDrum == lDrum)
                f(i);
    }
    void TakeParams();
    void TakeSamples();
    void TakePreview();
    void Choke(long lDrum);
    long ChooseSlot(long lDrum);
    long ChooseSpareSlot(long lDrum);
    void Equip(TSlot& slot, long lDrum);
    void MoveParams(TSlot& slot, long lStep);
    void MoveBack(TSlot& slot, bool bSounds);
    bool ValueAt(long lDrum, long lParam, long lPercent, float& fValue) const;
    long StepOf(CSynth::TEvent const& event) const;
    void StartPreListen(long lDrum, float fVelocity);
    void Release(long lSlot);
    void Shed(long lActive);
    void RunControllers(long lFrames);
    void FadeAway(CDS1Voice& voice, CTailRing& ring, bool bStereo, float fGain);
    void Mix(long lSlot, float** ppOut);

    CBasicFXHost* const m_pHost; // may be null
    CSynthBackplane* m_pKeyPlane = nullptr;
    const long m_lStereo, m_lGroups;
    CProcData m_VoiceData; // of what is being rendered
    CDS1Seq m_Seq;

    // Any thread
    TShared<float> m_aaafWords[2][kDrums][kVoiceWords];
    std::atomic<uint64_t> m_aauChanged[kDrums][(CDS1Voice::kNumParams + 63) / 64] = {};
    TShared<bool> m_bParamsChanged{ false }, m_bSamplesChanged{ false }, m_bBypassWanted{ false },
        m_bSelectsPlayed{ false };
    TShared<float> m_afGlobal[kEndGlobal - kFirstGlobal];
    TShared<float> m_afPanShown[kDrums]; // the last one that AssignPan was given
    TShared<uint8_t> m_auMixer[kDrums];
    TShared<long> m_lSelectedStep{ 0 }, m_lActiveVoices{ 0 };
    TShared<uint32_t> m_uPreview{ 0 };
    std::bitset<kSlots> m_Previews; // that sound without a note
    TObjectHandOver<TSampleList> m_aaSamples[2][kDrums];
    // The editor's
    std::unique_ptr<CDS1Voice> m_apGraphVoice[2];
    TSampleList m_avShownSamples[kDrums];
    std::vector<double> m_vSines; // for equaliser curves

    // The audio thread's
    CAlignedBuffer<float> m_aAudio[CDS1Voice::kMaxGroup], m_aControl[CDS1Voice::kMaxGroup]; // of voices in a group
    CAlignedBuffer<float> m_GraphControl;
    CFilterLanes m_Lanes;
    TSlot m_aSlots[kSlots];
    std::unique_ptr<CDS1Voice> m_pPreListen;
    long m_lPreListenDrum = -1;
    std::vector<TGroup> m_vGroups;
    CAlignedBuffer<float> m_aOut[2], m_aTail[2];
    CSource m_aControllers[4];
    CAlignedBuffer<float> m_aControllerValues[4];
    CDS1Voice::TControllers m_Controllers;
    long m_alControllers[4] = { -1, -1, -1, -1 };
    CGlide m_aFades[kDrums];    // mutes
    TRamp m_aFadeRamps[kDrums]; // in this stretch
    long m_lFadeFrames;
    long m_lHeardPattern = 0; // whose steps move what sounds
    uint32_t m_auRevision[kDrums] = {};
    TNRPNList m_aNRPN[kDrums];
    float m_fAccent = 0.0f; // dB, played
    bool m_bBypass = false, m_bSeqNotes;
    long m_lInputMapping = kByKey, m_lMaxVoices = kSlots;
    uint64_t m_uNotes = 0;
    float const* m_apSide[2] = {}; // the side chain from here on, and how much there is of it
    long m_lSideLeft = 0;
};
