#pragma once
#include "framework/Source.h"
#include "instruments/drumlin/DS1Seq.h"
#include "instruments/drumlin/DS1Voice.h"
#include "instruments/drumlin/TailRing.h"
#include "platform/ObjectHandOver.h"
#include "synth/SynthBackplane.h"
#include <bitset>

inline namespace vxdsp {

// What the audio thread has changed by itself. The shell shows it when it is idle.
struct TDS1News
{
    TShared<uint32_t> m_uMutes{ 0 };   // drums that keys have muted or unmuted; see GetMixerState
    TShared<long> m_lPlayedDrum{ -1 }; // the newest one, to be selected; -1: none
    TShared<uint32_t> m_uSounding{ 0 };
    // From the sequencer
    TShared<long> m_lStep{ -1 };       // the step whose light is on; -1: none
    TShared<long> m_lState{ 0 };       // CDS1Seq::EState
    TShared<long> m_lNewPattern{ -1 }; // the pattern that the sequencer has switched to; -1: none since it was read
};

// The 25 drums of the kit: assigns notes to voices, mixes the drums, and applies parameters and controllers. A slot
// holds one voice: each drum has a slot of its own, the last drum eight, for keys from 60 up, and 18 serve drums whose
// hits overlap.
//
// Any thread may read parameters and global values, and set voice parameters. Everything else belongs to the audio
// thread, unless marked otherwise.
class CDS1Backplane final : public CSynthBackplane
{
public:
    static constexpr long kDrums = 25, kKeyDrum = 24, kSlots = 50, kFirstKeySlot = 24, kFirstSpareSlot = 32;
    static constexpr long kVoiceWords = 355; // of a stored drum; the first 283 are its parameters, from 1000 on
    static constexpr long kClipboardWords = 360;
    // Where notes come from. kReturned: a held key sounds again, because a later note has ended.
    enum ETag : long { kPlayed = 0, kClick = 1, kPreListen = 2, kReturned = 3, kFromSequencer = 128 };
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
    void SetKeyPlane(CSynthBackplane* p) { m_pKeyPlane = p; } // the backplane of the synth that assigns the key slots
    CDS1Seq& Seq() { return m_Seq; }

    // Parameters, any thread. The second kit is kept beside the playing one.
    void SetDS1VoiceParam(long lDrum, long lParam, float fValue);
    void SetAllDS1VoiceParams(long lDrum, bool bSecondKit); // after its words were written
    TShared<float>& VoiceWord(long lDrum, long lWord, bool bSecondKit = false)
    {
        return m_aaafWords[bSecondKit][lDrum][lWord];
    }
    float GetGlobal(long lID) const { return m_afGlobal[lID - kFirstGlobal]; }
    long GetMixerState(long lDrum) const { return m_auMixer[lDrum]; }
    // Tells the modulation of a drum's pan the new pan. fMod and fVia receive the distances of its two targets from the
    // last pan; with bUpdateParams the targets move along.
    void AssignPan(long lDrum, float fPan, float& fMod, float& fVia, bool bUpdateParams);
    void RegisterSampleInfo(long lDrum, bool bSecondKit, TSampleList samples); // one thread at a time
    void DeleteReturnedSamples();                                              // the same thread, now and then
    void PreviewSample(long lDrum, bool bPreview, bool bRepeat, bool bFullVoice);
    void SetBypass(bool bOn) { m_bBypassWanted = bOn; }
    void SetSelectedStep(long lStep) { m_lSelectedStep = lStep; } // outside 0 to 31: none
    void SetSelectsPlayedVoice(bool bOn) { m_bSelectsPlayed = bOn; }
    // In the last block; also 0 if there was no block since the last call
    long GetNumActiveDS1Voices() { return m_lActiveVoices.Exchange(0); }
    TDS1News m_News;

    // The editor's thread. Graphs are drawn by voices of their own. One takes the parameters of the drum. The other,
    // chosen by bGraphVoice, keeps what was set through GraphVoice and takes only the drum's equaliser.
    bool GetDS1VoiceGraphData(long lDrum, long lGraph, long lPart, float* pBuffer, long lPoints, bool bGraphVoice);
    CDS1Voice& GraphVoice() { return *m_apGraphVoice[1]; }
    // All instances share a clipboard for one drum: its words, then five that the shell fills, which knows the mixer.
    // lPattern: the pattern whose row is copied, too. Pasting puts it into the selected pattern. -1: none; 24: all, and
    // each is pasted into its own pattern.
    void CopyDS1VoiceToClipboard(long lDrum, bool bSecondKit, long lPattern);
    void PasteDS1VoiceFromClipboard(long lDrum, long lPattern);
    static float* Clipboard();

    // Step offsets, which say how steps move parameters. The first functions work on those of the selected pattern and
    // drum.
    int RegisterDS1SeqOffsetIndex(int iParam); // -1: iParam is 0, 0: added, 1: was there, 2: the list is full
    void UnregisterDS1SeqOffsetIndex();
    void SetDS1SeqOffsetState(int iFlags); // tDS1SeqOffset::EFlags
    bool DS1SeqOffsetHasMultiMuteSolo(int iMask);
    std::vector<int> GetDS1SeqOffsetIndexList();
    tDS1VoiceOffsets& CurrentOffsets() { return m_Seq.GetOffsets(m_Seq.GetSelectedPattern(), m_Seq.GetCurrentRow()); }
    tDS1SeqOffset& SelectedOffset();
    // The fader's position, moved by a part of its range
    static long MovedPosition(CCTRLController const& fader, long lPercent);
    long DS1SeqOffsetsParamSize() const;                  // of all patterns and drums, in bytes; 0: none
    void CreateDataFromDS1SeqOffsets(float* pData) const; // at least 4 bytes, for their number
    void SetAllDS1SeqOffsetParams(void const* pData, long lBytes);
    void UpdateDS1SeqParamsFromSteps(float* pfSteps, long lPattern, long lRow) const;
    void UpdateDS1SeqStepsFromParams(float const* pfSteps, long lPattern, long lRow, bool bSecondKit);
    std::vector<int32_t> GetAllDS1SeqMidiEvents() const; // see CDS1Seq::GetAllEvents

    // The audio thread
    void SetDS1GlobalParam(long lID, float fValue);
    void BeginBlock(long lFrames); // applies changes from other threads
    void Reset() override;
    void Setup() override {}
    void TickleMemory() override;
    void Start(CSynth::TEvent& event, long lSlot, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Start(long, float, float, float, long) override {}
    void Stop(long lSlot, float) override; // for a drum's own slot: releases all hits of the drum
    // Releases voices that the event's key has started, the oldest first, until one is left for each note that still
    // holds the key. bPedal: they only end with ReleasePedal.
    void StopNote(CSynth::TEvent const& event, bool bPedal, long lStillDown);
    void ReleasePedal();
    void ReleaseAll();
    void StopPreListen(long lDrum);
    void ShutdownAllVoices();
    void PrepareShutdown(long lSlot); // fades its sound out; the slot is free at once
    void Process(float** ppIn, float** ppOut) override;
    bool PlaysOneDrum() const { return m_lInputMapping == kOneDrum; }   // on all keys
    bool KeysMute() const { return GetGlobal(kVoiceTrigMode) != 0.0f; } // instead of playing drums
    void OnMidiStart() override { m_bSeqNotes = true; }
    void OnMidiContinue() override { m_bSeqNotes = true; }
    void OnMidiStop() override { m_bSeqNotes = false; }
    void OnSetControlChange(long lController, float fValue) override;
    void SetPolyPressure(long lKey, float f) override; // the accent of all drums, whatever the key
    void SetNRPN14(long lNumber, long lValue) override;

private:
    struct TSlot
    {
        std::unique_ptr<CDS1Voice> m_pVoice;
        long m_lDrum = -1;
        uint64_t m_uStarted = 0; // number of the note that started it
        long m_lAge = 0;         // spare slots: overlapping hits of its drum since
        // The note
        int m_iKey = 0;
        long m_lTag = 0;
        uint64_t m_uNote = 0;
        bool m_bHeld = false, m_bPedal = false;
        // Whose words the voice has, and from which revision
        long m_lWordsOf = -1;
        uint32_t m_uRevision = 0;
        std::bitset<CDS1Voice::kNumParams> m_Moved; // parameters that steps have moved
        long m_lPattern = 0, m_lStep = 0;           // the pattern and step that moved them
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
    struct TChanges // of a drum
    {
        std::bitset<CDS1Voice::kNumParams> m_Params; // those that have other values than before
        bool m_bWhole = false;                       // all were set together, as by loading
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
    float AccentFor(long lDrum, float fDB) const; // 0 if the drum's row takes no accents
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
    TChanges TakeChanges(long lDrum);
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
    CProcData m_VoiceData; // the block that voices render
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
    std::bitset<kSlots> m_Previews; // the audio thread's: slots that play samples without a note
    TObjectHandOver<TSampleList> m_aaSamples[2][kDrums];
    // The editor's
    std::unique_ptr<CDS1Voice> m_apGraphVoice[2];
    TSampleList m_avShownSamples[kDrums];
    std::vector<double> m_vSines; // for equaliser curves

    // The audio thread's. m_aAudio, m_aControl: work memory of the voices in a group
    CAlignedBuffer<float> m_aAudio[CDS1Voice::kMaxGroup], m_aControl[CDS1Voice::kMaxGroup];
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
    TRamp m_aFadeRamps[kDrums]; // in the block at hand
    long m_lFadeFrames;
    long m_lHeardPattern = 0; // the pattern whose step offsets apply to sounding voices
    // m_auRevision counts the changes of a drum's words. m_aNRPN: parameters that controllers move for its next note
    uint32_t m_auRevision[kDrums] = {};
    float m_aafTaken[kDrums][CDS1Voice::kNumParams] = {}; // the words as the voices know them
    TNRPNList m_aNRPN[kDrums];
    float m_fAccent = 0.0f; // dB, set by polyphonic pressure
    bool m_bBypass = false, m_bSeqNotes;
    long m_lInputMapping = kByKey, m_lMaxVoices = kSlots;
    uint64_t m_uNotes = 0;
    float const* m_apSide[2] = {}; // the side chain from the current frame on, and how many frames are left of it
    long m_lSideLeft = 0;
};
}
