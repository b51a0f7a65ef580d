#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"
#include "midi/arpeggiator/MidiArpNoteQueue.h"
#include "platform/MusicTheory.h"
#include <climits>
#include <span>

inline namespace vxdsp {

// Steps through the ordered notes in a rhythm: when each one falls, how long it lasts and how loud it is
class CMidiArpNotePlayerBase
{
public:
    // How the next note is chosen: in order, or by one of the four variations of the random order
    enum ERandomVariation : int { kInOrder, kAnyNote, kEachOnce, kMoreLowNotes, kMoreHighNotes };
    struct TSettings
    {
        long m_lRateNumerator = 1, m_lRateDenominator = 16; // a step's length in whole notes
        bool m_bStartsAtOnce = true;                        // otherwise with the song's next step
        int m_iRandomVariation = kInOrder;
        int m_iCycleLength = 0; // -1: the rhythm's, 0: until every note was played
        int m_iPatternLength = 1;
        float m_fNoteLength = 0.9f, m_fNoteLengthRandom = 0.0f; // steps; the share by which they vary
        float m_fSwing = 0.0f;                                  // by how much of a step every second one is late
        int m_iVelocityBase = 80, m_iVelocityRange = 100, m_iVelocityRandom = 0;
        bool m_bCrescendo = false; // instead of random velocities
        int m_iCrescendo = 0;      // change of the velocity over a cycle, with a grid over a pattern of single steps
        int m_iScale = kChromaticScale, m_iRoot = 0;
    };

    CMidiArpNotePlayerBase();
    virtual ~CMidiArpNotePlayerBase() = default;

    virtual void SetSettings(TSettings const& settings);
    void SetTranspose(int iTranspose);
    // bGrid: the steps are cut or filled up to the pattern's length and have velocities of their own
    void SetRhythm(TArpSteps const& steps, bool bGrid);
    // Both need the notes to stay where they are until they are set again. bChordsBetween: chord steps were entered
    // between the notes, and don't take a note's turn in the order.
    void SetNotes(std::span<CArpMidiNote const> notes, bool bChordsBetween);
    void SetChord(std::span<CArpMidiNote const> notes) { m_Chord = notes; }
    void JoinChord(long lTime); // keys that have come since join the chord that sounds, and end with it

    void Update(bool bPlay, bool bRestart);
    bool Play(long lPosition, long lFrames); // plans the notes that begin there; true: there is something new to show
    void Move(long lFrames)                  // the host's position has jumped: notes last as long as without the jump
    {
        m_Queue.Move(lFrames);
        m_Struck.m_lOn += lFrames;
        m_Struck.m_lOff += lFrames;
        m_lDisplayEnd += lFrames;
    }
    CMidiArpNoteQueue& GetQueue() { return m_Queue; }
    int FindPitch(CArpMidiNote const& note) const; // -1: silent

    bool IsPlaying() const { return m_bPlaying; }
    int GetCycleSteps() const { return m_Notes.empty() ? 0 : m_iCycleSteps; } // 0: there is no arpeggio
    int GetStepCounter() const { return m_iStepCounter; }
    int GetDisplayVelocity() const { return m_iDisplayVelocity; }

protected:
    virtual double FindStepSamples(long lPosition) = 0;
    virtual long FramesToJump(long lPosition) const { return LONG_MAX; } // until the song jumps
    // 0 or 1: an even or an odd step begins in these frames; -1: none. They are half a step at most.
    virtual int FindStep(long lPosition, long lFrames, long& lOffset, bool bStarts) = 0;

    TSettings m_Settings;

private:
    struct TStruck // a step that has notes
    {
        CArpStep m_Step;
        long m_lOn = 0, m_lOff = 0;
        float m_fCrescendo = 0.0f;
        int32_t m_i32Newest = 0; // arrival of the chord's newest key
    };

    void Rewind();
    void MakeSteps();
    bool TakesNote(CArpStep const& step) const;
    void MakeCycle();
    void FindPlace();
    void Shuffle();
    bool PlayStep(long lPosition, long lFrames);
    bool FindRhythmStep(bool bWrapped, bool& bNotesBegin); // false: the last step goes on
    void PlayNotes(CArpStep const& step, bool bOdd, long lTime);
    void PlanChord(long lOn);
    void Plan(CArpMidiNote note, long lOn);
    size_t ChooseNote();
    float Random(); // -1 to 1
    float Uniform() { return Random() * 0.5f + 0.5f; }
    float Spread() { return (Random() + Random()) * 0.5f; } // most often near 0

    TArpSteps m_Rhythm, m_Steps;
    std::span<CArpMidiNote const> m_Notes, m_Chord;
    TBoundedList<uint16_t, 8 * kMaxArpNotes + 8> m_Shuffled;
    CMidiArpNoteQueue m_Queue;
    TStruck m_Struck; // the last step that was played since the hand has begun
    CScaleHeavy m_Scale;
    uint32_t m_uRandom;
    int m_iTranspose = 0, m_iRhythmSteps = 0, m_iCycleSteps = 0;
    bool m_bGrid = false, m_bChordsBetween = false, m_bChanged = true, m_bNewPattern = true;
    bool m_bPlaying = false, m_bJustStarted = false;

    // Where it is; -1 before the first step
    int m_iNote = -1, m_iStep = -1, m_iStepCounter = -1, m_iCyclePosition = -1, m_iStepsSinceStart = -1;
    int m_iStepsPlayed = -1; // steps of the rate since the start
    double m_dStepSamples = 0.0;
    float m_fStepRemaining = 0.0f, m_fCrescendo = 0.0f;
    int m_iDisplayVelocity = 0;
    long m_lDisplayEnd = 0;
};

// Follows the host's song
class CMidiArpNotePlayer final : public CMidiArpNotePlayerBase
{
public:
    explicit CMidiArpNotePlayer(float fFs);
    void SetSettings(TSettings const& settings) override;

private:
    double FindStepSamples(long lPosition) override;
    long FramesToJump(long lPosition) const override;
    int FindStep(long lPosition, long lFrames, long& lOffset, bool bStarts) override;

    float m_fFs;
    CStepSync m_Sync;
};

// Plays from sample 0 on in a tempo of its own
class CMidiArpNotePlayerOffline final : public CMidiArpNotePlayerBase
{
public:
    static constexpr float kTempo = 108.0f;
    explicit CMidiArpNotePlayerOffline(float fFs) : m_fFs(fFs) {}
    long GetArpeggioLengthInSamples() { return long(FindStepSamples(0) * GetCycleSteps()); }

private:
    double FindStepSamples(long) override
    {
        return double(m_fFs) * 240.0 / double(kTempo) * double(m_Settings.m_lRateNumerator) /
               double(m_Settings.m_lRateDenominator);
    }
    int FindStep(long lPosition, long lFrames, long& lOffset, bool) override;

    float m_fFs;
};
}
