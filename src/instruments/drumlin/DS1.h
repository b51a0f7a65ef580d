#pragma once
#include "instruments/drumlin/DS1Backplane.h"

// Gives keys from 60 up the eight slots of the last drum, which they play at their pitch. It only sorts notes: the
// drums' backplane renders them.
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

    // The inputs are the side chain; as many outputs as the groups have channels, at least one stereo group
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
    void SetMiniSynthKybdMode(bool bPolyphonic);                            // of the pitched keys
    void PrepareDS1VoiceMousePlay(bool bDown, long lDrum, bool bPreListen); // a click on a drum

private:
    void PlayNote(TEvent& event, bool bOn);
    void PlayClicks(bool bPreListen, long lTime);
    void RunSequencer(long lFrames, long lPosition);
    void Queue(tDS1SeqEvent const& event);
    bool IsForAllNotes(TEvent const& event);

    // One bit for each drum: below those that are pressed, above those that were since the last block
    struct TClicks
    {
        std::atomic<uint64_t> m_uPressed{ 0 };
        uint32_t m_uPlayed = 0; // and not ended
    };
    TClicks m_aClicks[2]; // the second ones pre-listen
    std::unique_ptr<CDS1KeyArbiter> m_pKeyArbiter;
    uint64_t m_uSeqNotes = 0, m_uSeqStoppedAt = 0; // numbers of the sequencer's notes: up to here none begins any more
    long m_lBlockStart = 0;
};
