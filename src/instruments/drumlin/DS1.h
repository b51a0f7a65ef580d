#pragma once
#include "instruments/drumlin/DS1Backplane.h"

inline namespace vxdsp {

// Assigns notes of keys from 60 up to the eight slots of the last drum, which play at the keys' pitch. It only assigns
// them: the drums' backplane renders the sound.
class CDS1KeyArbiter final : public CSynth
{
public:
    CDS1KeyArbiter(CSynth& parent, CDS1Backplane& backplane);
    void Handle(TEvent const& event); // at once
};

// The drum synthesizer: 25 drums on the keys from 36 on, and their step sequencer. Events are played to the sample.
class CDS1 final : public CSynth
{
public:
    static constexpr long kMaxFrames = 512, kFirstKey = 36, kFirstPitchedKey = 60;

    // lInputs: channels of the side chain. lOutputs: as many as the groups have channels. At least one group is stereo.
    CDS1(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lStereoGroups, long lMonoGroups);
    ~CDS1() override;
    CDS1Backplane& Backplane() { return static_cast<CDS1Backplane&>(*m_pBackplane); }
    CDS1Seq& Seq() { return Backplane().Seq(); }

    void ResetFX() override;
    void ProcessAux(long lFrames, long lPosition) override;
    void ShutdownAllVoices() override { Backplane().ShutdownAllVoices(); }
    void MidiAction() override;
    long GetNumActiveVoices() override { return GetNumVoicesInUse(); }

    // Any thread
    void SetMiniSynthKybdMode(bool bPolyphonic); // for the pitched keys
    // A click on a drum; bPreListen: of the second kit
    void PrepareDS1VoiceMousePlay(bool bDown, long lDrum, bool bPreListen);

private:
    void PlayNote(TEvent& event, bool bOn);
    void PlayClicks(bool bPreListen, long lTime);
    void RunSequencer(long lFrames, long lPosition);
    void Queue(tDS1SeqEvent const& event);
    bool IsForAllNotes(TEvent const& event);

    // One bit for each drum. Lower half: drums that are pressed now; upper half: drums pressed since the last block.
    struct TClicks
    {
        std::atomic<uint64_t> m_uPressed{ 0 };
        uint32_t m_uPlayed = 0; // drums whose clicks have started a note that hasn't ended
    };
    TClicks m_aClicks[2]; // [1]: for drums of the second kit
    std::unique_ptr<CDS1KeyArbiter> m_pKeyArbiter;
    TShared<bool> m_bPolyphonicKeys{ true };
    // Numbers of the sequencer's notes: of the newest one, and of the newest one at the last stop. Notes up to the
    // latter don't begin any more.
    uint64_t m_uSeqNotes = 0, m_uSeqStoppedAt = 0;
    long m_lBlockStart = 0;
};
}
