#pragma once
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include "framework/MidiEventQueue.h"
#include "framework/PlugInShell.h"
#include "framework/ProcData.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <vector>

inline namespace vxdsp {

class CSynthBackplane;

class CSynthDefines
{
public:
    static constexpr long kMaxVoices = 96;
    static constexpr float kNoPitch = -100.0f;
    // kStartRestart: in place if the voice sounds; also begins legato phrases. kStartAgain: in key-voice mode, a key
    // whose last note isn't released yet
    enum EStartMode : long { kStartAttack, kStartRestart, kStartLegato, kStartAgain };
};

// Core of the instruments: acts on MIDI events, on a grid of control blocks, and decides which voice plays what. The
// instrument's backplane owns and renders the voices. All on the audio thread, but for Reset, ResetNoFX and
// NotifyTuningChanged.
class CSynth : public CBasicFX, public CSynthDefines, public CMIDINoteDetuneTarget
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    enum TKybdMode : int32_t {
        kKeyVoices, // every key has its voice
        kPoly,
        kPolyRestart,
        kMono,
        kLegato,
        kMonoRestart,
        kLegatoRestart, // "Restart": a key that sounds starts again in place
        kPolyReuse      // a key takes the voice that it had
    };

    // fControlTime: seconds per control block, about
    CSynth(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, float fControlTime);
    ~CSynth() override;
    void SetBackplane(CSynthBackplane* pBackplane); // takes it over

    void TickleMemory() override;
    void Reset() override;
    void ResetNoFX(); // leaves the effect section alone
    void ResetMIDIHandlingVoiceAllocationAndBackplane();
    // The keyboard mode, polyphony, unison or model has changed, behind a block that faded out: what sounds ends, and
    // keys that went down in that block start again. Volume, pedal and the like stay where the player has them.
    void RestartVoices();
    void RestartNewNotes(); // the same, but what rang before goes on
    // Before a block in which the output fades out for a change: the effects behind the voices hear that, too, or they
    // would repeat what the change cuts off
    void FadeOutBlock(long lFrames)
    {
        m_bFadesOut = true;
        m_Fade.SetLength(lFrames);
    }
    long OnProcess(TProcessInfo* pInfo) override;
    long NotifyTuningChanged(long lTime) override;
    virtual long GetNumActiveVoices();
    virtual void ResetFX() {}
    virtual void ProcessFX(TProcessInfo*) {}                 // in place, at the end of each OnProcess
    virtual void ProcessAux(long lFrames, long lPosition) {} // before the first voice
    virtual void ShutdownAllVoices();
    virtual void MidiAction(); // acts on the first event that waits
    virtual void OutOfRangeNoteOn(unsigned char uKey, unsigned char uVelocity) {}
    virtual void OutOfRangeNoteOff(unsigned char uKey, unsigned char uVelocity) {}

    int MidiEvent(TEvent* pEvent, bool); // CMidiEventQueue::EStatus
    // A MIDI controller moves a parameter
    void MidiChangedCtrl(long lIndex, float fValue, EventSource eSource = kSourceLibrary);
    void SetKeyboardMode(TKybdMode eMode) { m_eKybdMode = eMode; }
    // For controllers that play each note on a channel of its own: the channel that speaks for all notes. Outside 0
    // to 15: off.
    void SetBaseChannel(long lChannel);
    long GetMaxNumVoicesInUse(bool bReset);
    long GetNumVoicesInUse() const;
    void EnableMidiVol(bool b);
    CBasicFXHost* Host() const { return m_pHost; }

    // Voices
    long AllocateVoice(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity,
                       float fDetune, long lTime, long lTag);
    long DeallocateVoice(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity, long lTime,
                         bool bForced);
    // The voice that has to end for a new one, or -1. pExcluded marks voices that may not end.
    long FindVoiceRobbingCandidate(bool const* pExcluded) const;
    long FindVoiceRobbingCandidateFullyPolyphonic(bool bReleased, bool const* pExcluded) const;
    long FindVoiceRobbingCandidatePolyphonicPreflight(long lKey, long lChannel) const; // for this key; may be free
    long FindVoiceRobbingCandidatePolyphonic(long lKey, bool const* pExcluded) const;
    long FindVoiceRobbingCandidateMonophonic(bool const* pExcluded) const;
    bool StopSpecificVoice(long lVoice, float fRelease);
    bool StopFastSpecificVoice(long lVoice);
    int UnisonStackVoice(int iVoice, int iIndex) const; // -1: none
    // True: the voices of a stack are out of tune, so their phases don't stay together
    bool DriftsApart() const;
    long UnisonSize() const;
    float GetVoiceDetune(long lVoice, int iIndex, float fKey) const;
    float GetVoiceDetuneMonophonic(int iIndex, float fKey) const;
    unsigned char GetMostRecentlyPressedAndHeldNote() const; // 128: none
    bool IsAnyNoteHeld() const;                              // by its key or the pedal; one that just begins isn't yet

    // What an instrument sets
    float const* m_pfStretchTune = m_fStretchTune; // cents by key, or null
    static float const m_fStretchTune[128];
    long m_lNumVoices = -1, m_lLowestKey = 21; // m_lLowestKey: for kKeyVoices
    TShared<long> m_lPolyphony{ 1 }, m_lUnison{ 0 };
    TShared<TKybdMode> m_eKybdMode{ kPoly };
    long m_lMaxVoicesPerNote = 0, m_lMaxReleasingVoices = 0; // kPoly only; 0: no limit
    TShared<float> m_fBendUp{ 2.0f }, m_fBendDown{ 2.0f }, m_fChannelBendRange{ 48.0f }, m_fTune{ 0.0f },
        m_fTranspose{ 0.0f }; // semitones
    TShared<float> m_fUnisonDetune{ 0.0f }, m_fDetuneKeyScaling{ 0.0f }, m_fStretchBelow{ 0.0f },
        m_fStretchAbove{ 0.0f };
    long m_lStretchRefKey = 69, m_lShutdownBlocks = 8;
    bool m_bSustainAsController = false, m_bVelocityAsController = false, m_bPressureToVoices = false,
         m_bRoundRobin = false;
    bool m_bUnisonDetuneComp = false, m_bUnisonLevelComp = false;
    bool m_bUnisonVaries = false; // the voices of a stack differ, and drift apart in tune too
    // 0: as sent; 1: that of the note-on until one other than 64 has been sent; 2: always that of the note-on
    int32_t m_lReleaseVelocityMode = 1;
    TShared<uint8_t> m_cBaseChannel{ uint8_t(255) };
    CProcData m_ProcData; // the stretch that is being rendered
    std::unique_ptr<CSynthBackplane> m_pBackplane;
    float m_fLastPitch = kNoPitch; // pitch of the note that started last, in semitones

protected:
    virtual void TakeTuning(long lTime); // applies the host's tuning to the sounding voices

    static constexpr size_t kVoiceControllers = 120; // controllers from 120 on are commands
    static constexpr long kReleased = 2000000, kPedal = 1000000, kOldestHeld = 999999, kOldestPedal = 1999999;

    // An older voice has a larger age: counted in notes while held, from kPedal on while only the pedal holds it
    struct TVoice
    {
        long m_lKey = 0, m_lChannel = 0, m_lAge = 0;
        bool m_bActive = false;
        float m_fGlideStart = kNoPitch; // pitch from which its note glides
    };
    // m_uPressed: number of the note, counted up; 0 while it starts and once neither key nor pedal holds it
    struct TNote
    {
        uint64_t m_uPressed = 0;
        long m_lHeld = 0;
        uint8_t m_uVelocity = 0;
        long m_lStart = 0; // host position of the last note-on
    };
    struct THeldNote
    {
        uint8_t m_uKey, m_uChannel, m_uVelocity;
    };
    struct TWaitingNote
    {
        uint8_t m_uKey, m_uChannel, m_uVelocity;
        float m_fDetune;
    };

    static constexpr uint64_t kNoFade = ~uint64_t(0);
    static constexpr long kStartsAgain = -1; // an event's tag
    TVoice m_aVoice[kMaxVoices];
    TNote m_aNote[128];
    // m_uPressedBefore: m_uPressed when the host's block began, or earlier (m_uPressedBeforeFade) if MIDI had asked for
    // a change that fades out in this block
    uint64_t m_uPressed = 0, m_uPressedBefore = 0, m_uPressedBeforeFade = kNoFade;
    std::vector<THeldNote> m_HeldNotes;       // in the order of pressing
    float m_fGlideStart = kNoPitch;           // glide start of a note that starts again
    bool m_abVoicePending[kMaxVoices] = {};   // a note waits until the voice has faded out
    TWaitingNote m_aWaiting[kMaxVoices] = {}; // that note, in the polyphonic modes
    // What each channel holds, also while it has no notes of its own
    float m_afChannelBend[16] = {}, m_afChannelPressure[16] = {};
    std::array<std::array<uint8_t, kVoiceControllers>, 16> m_aaChannelControls{};
    float m_afKeyPressure[128] = {}; // also of keys that are not down yet: a drum pad tells its accent first
    bool m_abControlSeen[kVoiceControllers] = {}, m_bKeyPressureSeen = false;
    bool m_bSustain = false, m_bReleaseVelocitySeen = false;
    // By MIDI, in this block: the change has to reach the engine before the next note starts
    bool m_bParametersMoved = false;
    uint8_t m_uSustainChannel = 0; // channel of the pedal
    // Channels that last moved what all notes share; 255: none
    uint8_t m_uBendChannel = 255, m_uPressureChannel = 255, m_uWheelChannel = 255;
    long m_lRobCounter = 0, m_lLastVoice = 0;
    TShared<long> m_lMaxVoicesInUse{ 0 };
    CMidiEventQueue m_MidiQueue, m_DeferredQueue; // m_DeferredQueue: notes that wait for a robbed voice

    void ResetVoices();
    void ResetControllers();
    void HandOverParameters(); // those that MIDI has moved, before a note starts
    // Starts the note in the next block, ahead of events that this one left over. It glides from where it did before.
    void StartAgain(TEvent noteOn, float fGlideStart = kNoPitch);
    float GlideStartOf(long lKey) const;
    bool IsMono() const
    {
        const TKybdMode e = m_eKybdMode;
        return e >= kMono && e <= kLegatoRestart;
    }
    bool IsPoly() const
    {
        const TKybdMode e = m_eKybdMode;
        return e == kPoly || e == kPolyRestart || e == kPolyReuse;
    }
    bool IsMemberChannel(long lChannel) const
    {
        return lChannel != 255 && m_cBaseChannel < 255 && m_cBaseChannel != lChannel;
    }

private:
    void DoPendingResets(bool bFX);
    void MeetBlock(long lPosition);
    void RenderUpTo(long lEnd, long lFrames);
    void ClearDeferred();
    void StartDeferred();
    void ReleaseStrays(long lKey);

    void HandleNoteOn(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity, float fDetune,
                      long lTime);
    void HandleNoteOff(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity, long lTime);
    void HandleControlChange(unsigned char uChannel, unsigned char uController, unsigned char uValue, long lTime);
    void HandleCCAllNotesOff(long lTime);
    void HandleCCAllSoundOff(long lTime);
    void HandleCCSustain(unsigned char uChannel, unsigned char uValue, long lTime);
    void HandlePitchBend(unsigned char uChannel, int iBend);
    void HandleChannelPressure(unsigned char uChannel, unsigned char uValue);
    void BendAll(int iBend);
    void PressAll(float fPressure);
    void HandlePolyPressure(unsigned char uChannel, unsigned char uKey, unsigned char uValue);
    void HandleKillVoices(long lAmount);
    uint8_t ReleaseVelocity(TEvent const& event, uint8_t uChannel, uint8_t uKey, uint8_t uVelocity);
    template <class F> void ForMemberVoices(long lChannel, bool bActiveOnly, F&& f);
    template <class F> void ForStack(long lVoice, F&& f) const // the voice and its unison partners, with their index
    {
        f(lVoice, 0);
        for (int i = 1, iSize = int(UnisonSize()); i < iSize; ++i)
            if (const int iPartner = UnisonStackVoice(int(lVoice), i); iPartner >= 0 && iPartner != lVoice)
                f(long(iPartner), i);
    }

    long PolyRange() const;
    template <class F> long Oldest(long lVoices, bool const* pExcluded, F&& wanted) const;
    bool InUse(long lVoice) const;
    // The voice's key, or that of the note that waits for it
    long KeyOf(long lVoice) const
    {
        return m_abVoicePending[lVoice] ? m_aWaiting[lVoice].m_uKey : m_aVoice[lVoice].m_lKey;
    }
    long ChannelOf(long lVoice) const
    {
        return m_abVoicePending[lVoice] ? m_aWaiting[lVoice].m_uChannel : m_aVoice[lVoice].m_lChannel;
    }
    bool IsHeld(long lKey) const { return lKey >= 0 && lKey < 128 && m_aNote[lKey].m_lHeld > 0; }
    bool IsHeldOn(uint8_t uKey, uint8_t uChannel) const // by this channel's own key
    {
        return std::any_of(m_HeldNotes.begin(), m_HeldNotes.end(),
                           [=](THeldNote const& n) { return n.m_uKey == uKey && n.m_uChannel == uChannel; });
    }
    float PitchOffset(long lKey, float fDetune) const;
    float Tuning(long lKey, long lTime) const;
    bool FadeOut(long lVoice); // with its partners; false: the next note needn't wait
    void StartVoice(long lVoice, int iIndex, float fDetune, uint8_t uChannel, long lKey, float fPitch, float fTuning,
                    float fVelocity, long lMode);
    void Defer(TEvent const& event, uint8_t uChannel, uint8_t uKey, uint8_t uVelocity, float fDetune, long lTime,
               long lTag);
    long AllocateKeyVoice(TEvent& event, uint8_t uChannel, long lKey, uint8_t uVelocity, float fOffset, float fTuning);
    void AllocatePoly(TEvent& event, uint8_t uChannel, long lKey, uint8_t uVelocity, float fDetune, float fPitch,
                      float fTuning, long lTag);
    bool AllocateMono(TEvent& event, uint8_t& uChannel, uint8_t& uKey, uint8_t& uVelocity, float fDetune, long lTime,
                      long lTag);
    bool Plays(long lVoice, uint8_t uKey, uint8_t uChannel) const;
    // The voice that the end of one note releases; -1: none
    long FindEndingVoice(uint8_t uKey, uint8_t uChannel, long lTime) const;
    bool Release(long lVoice, float fRelease); // with its partners; true: the pedal holds them instead
    bool ReleaseMono(TEvent& event, uint8_t uKey, float fRelease, long lTime); // true: the pedal holds it
    void GrowOlder(long lVoices);
    void HoldByPedal(long lVoice) { m_aVoice[lVoice].m_lAge = kPedal; }
    void MarkStopped(long lVoice);

    CMidiEventQueue m_LeftOver; // events of the last block that came too late for its grid
    std::atomic<uint32_t> m_u32ResetRequest{ 0 }, m_u32ResetFXRequest{ 0 };
    uint32_t m_u32ResetDone = 0, m_u32ResetFXDone = 0;
    std::atomic<uint32_t> m_u32TuningRequest{ 0 };
    uint32_t m_u32TuningDone = 0;
    TShared<long> m_lTuningTime{ 0 }; // time of the last request
    TShared<bool> m_bProcessing{ false };
    long m_lExpectedPosition = 0; // where the next block begins if it follows this one
    bool m_bFadesOut = false;
    CGlide m_Fade{ 0, 1.0f };
    // The present block
    std::vector<float*> m_vpInputs, m_vpOutputs; // at the position reached
    long m_lBlockPosition = 0, m_lDone = 0;
    long Now() const { return m_lBlockPosition + m_lDone; }
};
}
