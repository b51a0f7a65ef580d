#pragma once
#include "quasar/audio/engine/EngineBlock.h"

class KAZoneGroup;

namespace QuasarAudioLib2 {
struct VoiceShared;

// One note. The voice manager makes all voices with the engine, and they are played again and again. Audio thread only,
// except for the constructor and what says otherwise.
class QuasarVoice
{
public:
    QuasarVoice(VoiceShared& shared, float fSampleRate);
    ~QuasarVoice();
    QuasarVoice(const QuasarVoice&) = delete;

    void reset(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface* pPreset); // silent at once

    // Notes. A voice for which no zone answers isn't playing afterwards
    void noteOn(const EngineBlock& block, const VoiceNote& note, const VoiceStart& start);
    // The note's modulators start again, and zones are chosen for the new velocity
    void retrigger(const EngineBlock& block, int iVelocity, int iOffset, const NoteSteps& steps, bool bLegato,
                   bool bKeepLevels);
    void noteOff(const EngineBlock& block, int iOffset); // nothing when it was released before
    void kill();                                         // fades within 5 ms
    // To another note without a new start; false: no zone for it, nothing has changed
    bool setGlide(const EngineBlock& block, int iNote, float fPitchOffset, int iOriginalKey, float fGlideTime,
                  int iChannel);

    // A block in three steps, each for all voices before the next, so that main filters can share lanes.
    // pScratch: kVoiceScratch floats, the voice's own until the last step
    void processSources(const EngineBlock& block, float* pScratch);
    static void processMainFilters(const EngineBlock& block, QuasarVoice* const* ppVoices, int iVoices);
    void processOutput(const EngineBlock& block); // adds to the block's buses; a voice that has faded ends here

    bool isPlaying() const { return m_bPlaying; }
    bool isKilled() const { return m_bKilled; }
    bool isGateOpen() const { return m_bGate; }   // no note-off yet
    bool isKeyDown() const { return m_bKeyDown; } // false with an open gate: the pedal holds it
    void setKeyDown(bool b) { m_bKeyDown = b; }
    void setDisplayed(bool b) { m_bDisplayed = b; } // the editor shows what this voice plays
    int getSource() const { return m_iSource; }     // -1: all
    int getContext() const { return m_iContext; }   // 0: played; else its arpeggiator + 1
    int getChannel() const { return m_iChannel; }
    int getNote() const { return m_iNote; }
    float getPitchOffset() const { return m_fPitchOffset; }
    int getOriginalKey() const { return m_iOriginalKey; }
    int getVelocity() const { return m_iVelocity; }
    float getTime() const { return m_fTime; } // seconds since it started
    bool isGliding() const { return m_fGlideEnd > m_fTime; }
    float getPitch() const;               // as it sounds now, while it glides
    float getSignalLevel(int iBus) const; // the louder channel; 0, 1: main filters, 2 to 5: sources

    float* getModValues(ModType eType) { return m_aModValues + ModValueOffset(eType); }

    // Zones
    static constexpr int kMaxActiveZones = 8;
    int getActiveGroupsWithPoly(const KAZoneGroup** ppGroups) const; // one for each zone whose group is limited
    bool hasActiveZoneWithinGroup(const KAZoneGroup* pGroup) const;
    void killVoiceZoneWithinGroup(const KAZoneGroup* pGroup);

    int getFirstActiveZoneWithinSource(int iSource) const; // -1: none

    // For the editor
    float getZoneTime(int iSource, int iZone, QuasarPresetInterface* pPreset) const; // 0 to 1; -1: doesn't play
    const float* getSpectralDisplayData(int iSource, QuasarPresetInterface* pPreset, int& iCount) const;
    int getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) const; // 600 of each
    // iIndex below 0: the level of an audio input, -1 being source A
    void getModulatorDisplayData(ModType eType, int iIndex, float* pValues, bool bBipolar) const;
    float getAhdsrTime(int i) const; // Ahdsr::getDisplayTime of its own, as all three
    float getMsegTime(int i) const;
    float getSequencerPhase(int i) const;

    // Controllers. iRow: 0 for all channels, else the channel + 1
    void setModMidiValue(int iController, int iRow, float fValue);
    void setAftertouch(int iRow, float fValue);
    void setPitchbendMod(int iRow, float fValue);
    void setModWheel(int iRow, float fValue);
    float getAftertouch(int iRow) const;
    void setPolyMod(int iMod, int iSource, float fValue);

    // The preset's mutex is held
    void setAdditiveEffectType(int iSource, int iSlot, AdditiveEffectType eType);
    void setSpectralEffectType(int iSource, int iSlot, SpectralEffectType eType);

private:
    bool m_bPlaying = false, m_bKilled = false, m_bGate = false, m_bKeyDown = false, m_bDisplayed = false;
    int m_iSource = -1, m_iContext = 0, m_iChannel = 0;
    int m_iNote = 0, m_iOriginalKey = 0, m_iVelocity = 0;
    float m_fPitchOffset = 0.0f;
    float m_fTime = 0.0f, m_fGlideEnd = 0.0f;
    float m_aModValues[kNumModValues] = {};
};
}
