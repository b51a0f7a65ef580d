#pragma once
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/HeldNote.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/signals/StepSequencer.h"
#include <bitset>

namespace QuasarAudioLib2 {
class QuasarVoiceManager;

// Plays the keys that are held for it one after another, in patterns of steps. Number 0 plays all sources, 1 to 4 play
// A to D. In each block: updateArpStatus, the block's notes, advanceArpSequencers, process.
class QuasarArpeggiator
{
public:
    void reset();
    void clearNotes() { m_Notes.clear(); }
    void clearState();

    void updateArpStatus(int iArp, const EngineBlock& block, bool bRuns, bool bSuppressEvents);
    void stayOff() // in place of updateArpStatus
    {
        m_eEvent = kNothing;
        m_iGlideFrom = -1;
    }
    void processNoteOnMidiEvent(int iArp, const EngineBlock& block, const HeldNote& note, int iOffset, bool bFirstNote);
    void processNoteOffMidiEvent(int iNote, bool bSustain);
    void allNotesOff(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset);
    void switchOffSustain(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset);
    void advanceArpSequencers(int iArp, const EngineBlock& block, QuasarVoiceManager& voices);
    void restPatterns() // in place of advanceArpSequencers; parameters that change meanwhile hold from the next key on
    {
        m_PatternRenderer.reset();
        m_Renderers.m_Rate.reset();
        m_Renderers.m_Swing.reset();
        m_Renderers.m_Length.reset();
    }
    void process(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources);

    bool isOn() const { return m_Status.m_iMode != kArpOff; }
    // Whether the arpeggiator plays this key
    bool takes(int iNote) const { return isOn() && iNote <= m_Status.m_iSplit; }
    const HeldNotes& notes() const { return m_Notes; }
    bool rests() const { return m_Notes.empty() && m_eEvent == kNothing && m_Place.m_iSounding < 0; }
    float getArpSequencerPhase(int iPattern) const { return m_aSequencers[iPattern].getPhase(); }

private:
    enum Mode { kArpOff, kArpUp, kArpDown, kArpUpDown, kArpDownUp, kArpAsPlayed, kArpRandom, kArpChord };
    enum Latch { kLatchOff, kLatchHold, kLatchAdd }; // hold: until a key comes over 1 s after the last one
    enum Event { kNothing, kPhraseStarts, kSwitched, kNewChord, kUnlatched, kSplitMoved, kPatternWrapped };
    enum Lane { kLaneGate, kLaneTune, kLanePan, kLaneMod1, kLaneMod2, kNumLanes };

    static int choice(const EngineBlock& block, ControlSignalRenderer& renderer, const ControlSignal* pSignal,
                      int iLast);
    bool isByPitch() const { return m_Status.m_iMode >= kArpUp && m_Status.m_iMode <= kArpDownUp; }
    int orderOf(const HeldNote& note) const;
    void takeAway(HeldNote* pNote);
    void forgetPlace();
    template <class F> void takeAwayIf(F&& gone)
    {
        for (size_t i = m_Notes.size(); i-- > 0;)
            if (gone(m_Notes[i]))
                takeAway(&m_Notes[i]);
    }
    void beginPatterns(int iOffset);
    void followSong(int iArp, const EngineBlock& block, const StepSequencer::Pattern& pattern, ArpTriggerMode eTrigger,
                    double dBlockBeats);
    bool movePatterns(int iArp, const EngineBlock& block, double dStep, double dBeats, double dJump, double dNear);
    void answerEvent(int iArp, const EngineBlock& block, QuasarVoiceManager& voices);
    void startNotes(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources, float fGate,
                    int iOffset);
    void joinChord(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources, float fGate);
    void startNote(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources, float fGate,
                   int iOffset, const HeldNote& held);
    int pitchOf(const HeldNote& held) const; // the pitch at which this step plays a key
    const HeldNote& nextNote(const EngineBlock& block) const;
    void beginOrder();
    void goOn();

    HeldNotes m_Notes; // in the order in which they came
    struct Status
    {
        int m_iMode = kArpOff, m_iSplit = 127, m_iLatch = kLatchOff;
    };
    Status m_Status;
    int m_iPattern = 0;
    Event m_eEvent = kNothing; // since the last block
    // Seconds
    float m_fSinceKey = 0.0f;
    float m_fSinceHand = 0.0f;    // since the first key of a chord, before which none was held
    float m_fSinceWrap = 0.0f;    // since the pattern's last wrap, which lets the order of keys begin anew
    float m_fLastRound = 0.0f;    // between the last two wraps
    float m_fSinceTrigger = 0.0f; // since the patterns were triggered

    // The patterns. All of them keep time, also those that aren't heard
    StepSequencer m_aSequencers[kQuasarArpPatterns];
    static constexpr int kUnheardBlocks = 16;
    int m_iHeardPattern = 0;      // of the last block. The others are behind it by:
    int m_iUnheardBlocks = 0;     // blocks, up to kUnheardBlocks
    double m_dUnheardBeats = 0.0; // the same in beats
    int m_iStep = 0;              // of the pattern; -1: it hasn't begun
    float m_aLanes[kNumLanes][kQuasarBlockPoints] = {};

    // The place in the order of keys
    struct Place
    {
        int m_iOctave = -1, m_iDirection = 1;         // -1: where the mode begins
        int m_iNextOctave = -1, m_iNextDirection = 1; // as the last note left them
        int m_iPosition = 0;                          // in the order: of the key that sounds, or of the next one
        int m_iKey = -1;                              // the last one played; -1: none yet
        int m_iSounding = -1; // pitch of the sounding note, in a chord of the first one; -1: silence
        // The key that sounds isn't held any more: m_iPosition is that of the key before it
        bool m_bLetGo = false;
    };
    Place m_Place;
    std::bitset<128> m_Struck; // keys that the last step has played
    int m_iOctaves = 1;
    double m_dSounding = 0.0; // beats since a note began
    double m_dNextBeat = 0.0; // where the song should be in the next block
    float m_aTempos[2] = {};  // of the last two blocks
    bool m_bOutdated = false; // the sounding note is from before a jump of the song, and a step has begun since
    int m_iGlideFrom = -1;    // pitch of a tied step, whose note ends when the next one has begun; -1: none

    struct Renderers
    {
        ControlSignalRenderer m_Rate, m_Length, m_Swing, m_Mode, m_Octave, m_Split, m_Latch;
    };
    Renderers m_Renderers;
    ControlSignalRenderer m_PatternRenderer;
};
}
