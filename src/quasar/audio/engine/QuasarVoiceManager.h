#pragma once
#include "platform/AlignedBuffer.h"
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/HeldNote.h"
#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

inline namespace vxdsp {
class KAZoneGroup;
}

namespace QuasarAudioLib2 {
class QuasarArpeggiator;
class QuasarVoice;
struct VoiceShared;

// Which notes keep their voices when there are too few: the numbers of "Priority"
enum VoicePriorityType : int { kPriorityNewest, kPriorityOldest, kPriorityLowest, kPriorityHighest };

// Numbers of "PlayMode"
enum PlayMode : int { kPlayAlways, kPlayRetrigger, kPlayLegato };

// Owns all voices and arpeggiators, and decides which voice plays what. Arrays of five belong to the whole instrument
// first, then to sources A to D: their index is source + 1. A voice's context is 0 for notes that were played, else the
// number of its arpeggiator + 1; contexts take voices from each other only where the limit is one voice.
// All functions need the preset's mutex, except those that say otherwise.
class QuasarVoiceManager
{
public:
    QuasarVoiceManager(VoiceShared& shared, float fSampleRate);
    ~QuasarVoiceManager();

    void reset(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset);
    void clearNotes(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset);

    // The voices of one block, and the arpeggiators before them
    void processArp(const EngineBlock& block);
    void process(const EngineBlock& block);

    // Notes from outside
    void processNoteOnMidiEvent(const EngineBlock& block, const HeldNote& note, int iOffset);
    // iChannel matters only where each note has a channel of its own
    void processNoteOffMidiEvent(const EngineBlock& block, int iNote, int iOffset, int iChannel);
    // The note-off comes later in this block: until then, no voice returns to this key
    void expectNoteOff(const EngineBlock& block, int iNote, int iChannel);
    void setSustain(const EngineBlock& block, bool bDown, int iOffset);
    void allNotesOff(const EngineBlock& block, int iOffset);
    void allSoundOff();

    // Notes whose sources are known, also those of arpeggiators
    bool noteOn(const EngineBlock& block, const VoiceNote& note); // false: no source took it
    void noteOff(const EngineBlock& block, int iNote, int iContext, int iOffset, int iChannel = -1);
    void resetNoteSteppedAModulationSources(int iSlot);

    // Keys move between voices and arpeggiators when those are switched: transferred keys are played again with the
    // next block
    void transferAllHeldNotes();
    template <class F> void transferHeldNotesMatching(F&& matches)
    {
        for (const HeldNote& note : m_HeldNotes)
            if (matches(note))
                m_TransferredNotes.push_back(note);
        m_HeldNotes.erase_if(matches);
    }
    void addToTransferredNotes(const HeldNotes& notes); // before those that are there
    void addToTransferredNotes(const HeldNote& note) { m_TransferredNotes.push_back(note); }
    void processNoteOnsForTransferredNotes(const EngineBlock& block);

    // Controllers. iRow: 0 for all channels, else the channel + 1
    void setPitchbendMod(int iRow, float fValue);
    void setAftertouch(int iRow, float fValue);
    void setModWheel(int iRow, float fValue);
    void setModMidiValue(int iController, int iRow, float fValue); // "Ctrl A" to "Ctrl D"
    float setPolytouch(float fValue, int iKey);                    // answers the largest pressure of all voices
    void setPolyMod(int iMod, int iArp, float fValue);

    // A voice that is killed fades within 5 ms
    void killAllVoices();
    void killTransferredVoices();
    void killVoicesOfContext(int iContext);
    void releaseVoicesOfContext(const EngineBlock& block, int iContext, int iOffset);
    bool killNVoices(int iCount, VoicePriorityType ePriority);
    bool killVoicesToN(int iCount, VoicePriorityType ePriority); // false: nothing to do
    // The index of a used voice, -1: none. iSource -2, iContext -1 and no group: any
    int findVoiceToKill(VoicePriorityType ePriority, int iSource, int iContext, const KAZoneGroup* pGroup) const;

    // Null: none sounds
    QuasarVoice* getNewestVoice() const;
    QuasarVoice* getNewestVoiceForSource(int iSource) const;          // of voices for this source alone
    QuasarVoice* getNewestVoicePrioritisingSource(int iSource) const; // or any, when that source has none

    bool hasVoiceOnChannel(int iChannel) const;
    void updateArpStatus(const EngineBlock& block, bool bSuppressEvents);
    void propagateEnvFollowerModValuesToAllVoices(QuasarPresetInterface& preset, int iCount, const float* pValues);
    void computeGlobalEnvFollowerModValues(QuasarPresetInterface& preset, int iSource, int iFollower, float* pOut);
    float getSignalLevel(int iIndex) const; // of the voices' last block

    // Any thread
    int getNumUsedVoices() const { return m_iNumUsedVoices.load(std::memory_order_relaxed); }
    int getMaxNumUsedVoices(bool bReset);
    void prepareSpectra(QuasarPresetInterface& preset); // any thread but the audio thread

    // The preset's mutex is held
    const std::vector<QuasarVoice*>& usedVoices() const { return m_vUsedVoices; } // in order of allocation
    QuasarArpeggiator& arpeggiator(int iArp);
    const HeldNotes& heldNotes() const { return m_HeldNotes; }
    bool hasKeys() const;    // held for voices or arpeggiators
    bool holdsNotes() const; // keys, or voices that only the pedal still holds
    bool isSustainDown() const { return m_bSustain; }

private:
    struct SourceSettings; // how a source, or the whole instrument, takes its notes
    struct HeldVoices;

    // QuasarVoiceManager.cpp
    QuasarVoice* allocateVoice(); // null: all are sounding
    void dropFinishedVoices();
    void limitZoneGroups(const EngineBlock& block);
    void updateDisplayedVoices(const EngineBlock& block);
    template <class F> QuasarVoice* newestVoice(F&& counts) const;
    template <class F> int countVoices(F&& counts) const;

    // NoteStarts.cpp
    void playKey(const EngineBlock& block, const HeldNote& note, int iOffset);
    // The sources that no arpeggiator plays; false: none
    bool chooseSources(const EngineBlock& block, VoiceNote& note) const;
    float readForNote(const EngineBlock& block, const SourceSettings& settings, int iNote, float fPitchOffset,
                      int iVelocity, int* pKeyswitches) const;
    bool noteOnForSource(const EngineBlock& block, const VoiceNote& note, int iSource);
    HeldVoices findHeldVoices(const SourceSettings& settings, const VoiceNote& note) const;
    QuasarVoice* findVoiceToGlide(const SourceSettings& settings, const VoiceNote& note, const HeldVoices& held) const;
    bool startVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note, QuasarVoice& voice,
                    float fStartPitch, bool bLegato, bool bFirst);
    bool glideVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note, QuasarVoice& voice,
                    float fStartPitch);
    bool restartVoice(const EngineBlock& block, const SourceSettings& settings, const VoiceNote& note,
                      QuasarVoice& voice, bool bLegato);
    void limitVoices(const SourceSettings& settings, int iContext, QuasarVoice* pFirst);
    NoteSteps noteSteps(int iSlot) const;
    NoteSteps takeNoteSteps(int iSlot); // the present steps; advances the counters
    void publishNoteSteps(const EngineBlock& block, int iVelocity, const NoteSteps& steps) const;
    void publishNote(const EngineBlock& block, const QuasarVoice& voice) const;
    void publishKey(const EngineBlock& block, int iNote, float fPitchOffset) const;
    void publishPolyphony(const EngineBlock& block) const;

    // NoteEnds.cpp
    HeldNote* oldestOfKey(int iNote, int iChannel); // the key's oldest note that is down; null: none. Channel -1: any
    void noteOffForSource(const EngineBlock& block, int iNote, int iContext, int iOffset, int iChannel, int iSource);
    void releaseVoice(const EngineBlock& block, QuasarVoice& voice, int iOffset);
    bool returnToHeldNote(const EngineBlock& block, QuasarVoice& voice, const SourceSettings& settings, int iOffset);

    const int m_iMaxVoices; // there is one more, for a voice that is still fading
    std::vector<std::unique_ptr<QuasarVoice>> m_vVoices;
    std::vector<QuasarVoice*> m_vUsedVoices; // has room for all
    CAlignedBuffer<float> m_Scratch;         // kVoiceScratch for each of the used voices
    std::unique_ptr<QuasarArpeggiator[]> m_aArpeggiators;

    uint8_t m_auStrikes[128] = {}; // note-ons of each key whose note-offs are still to come: drawn notes may overlap
    HeldNotes m_HeldNotes;
    TBoundedList<HeldNote, 5 * 128> m_TransferredNotes;
    bool m_bSustain = false;
    float m_fPressure = 0.0f;      // of all channels; single keys may have their own
    int m_aLastNotes[kQuasarArps]; // -1: none
    float m_fNoteSpeed = 0.5f;     // how long the last note was held; 1: 3 s or more

    // Counts of notes, each with a cycle of its own
    enum StepCounter { kFlipFlop, kFlipFlop2, kSteppedA2, kSteppedA3, kSteppedA4, kStepped4, kStepped8, kStepped16 };
    static constexpr int kStepCycles[] = { 2, 4, 2, 3, 4, 4, 8, 16 };
    int m_aSteps[kQuasarArps][std::size(kStepCycles)] = {};

    std::atomic<int> m_iNumUsedVoices{ 0 }, m_iMaxNumUsedVoices{ 0 };
};
}
