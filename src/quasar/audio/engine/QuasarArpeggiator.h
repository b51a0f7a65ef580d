#pragma once
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/HeldNote.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/signals/StepSequencer.h"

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

    void updateArpStatus(int iArp, const EngineBlock& block, bool bSuppressEvents);
    void processNoteOnMidiEvent(int iArp, const EngineBlock& block, const HeldNote& note, int iOffset, bool bFirstNote);
    void processNoteOffMidiEvent(int iNote, bool bSustain);
    void allNotesOff(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset);
    void switchOffSustain(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, int iOffset);
    void advanceArpSequencers(int iArp, const EngineBlock& block, QuasarVoiceManager& voices);
    void process(int iArp, const EngineBlock& block, QuasarVoiceManager& voices, const bool* pSources);

    bool isOn() const { return m_iMode != 0; }
    bool takes(int iNote) const { return isOn() && iNote <= m_iSplit; } // this key is played by the arpeggiator
    const HeldNotes& notes() const { return m_Notes; }
    float getArpSequencerPhase(int iPattern) const;

private:
    HeldNotes m_Notes; // in the order in which they came
    int m_iMode = 0, m_iSplit = 0, m_iLatch = 0, m_iPattern = 0;
};
}
