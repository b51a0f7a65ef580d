#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {
class QuasarPresetInterface;
class VXRandomnessSource;
}

namespace QuasarAudioLib2 {
class QuasarAudio;
struct ModSources;

constexpr int kNumPerformValues = 17;
constexpr int kNumMidiModulators = 4; // "Ctrl A" to "Ctrl D"
constexpr int kModInstances[kNumModTypes] = { 0, 16, 16, 16, 16, kNumNoteProperties, kNumPerformValues, 16, 16, 4 };

// Where each kind of modulator begins in an array of all their values, five points for each instance
constexpr int ModValueOffset(int eType)
{
    int iOffset = 0;
    for (int i = 0; i < eType; ++i)
        iOffset += kModInstances[i] * kQuasarBlockPoints;
    return iOffset;
}
constexpr int kNumModValues = ModValueOffset(kNumModTypes); // 760

inline void FillPoints(float* pPoints, float fValue)
{
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pPoints[k] = fValue;
}

// Faster than std::copy_n, which calls a function for these few values
inline void CopyPoints(const float* pFrom, float* pTo)
{
    float aPoints[kQuasarBlockPoints];
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        aPoints[k] = pFrom[k];
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pTo[k] = aPoints[k];
}

// Not inline: for a constant length, the compiler would choose an instruction that is slow to start
void ClearBlocks(float* p, int iBlocks);

// "Key Follow" and "Key Follow Pitch": 0 at note 60; the second one follows the preset's tuning
inline float KeyFollow(int iNote) { return float(iNote - 60) / 120.0f; }
float TunedKeyFollow(QuasarPresetInterface& preset, float fNote);

// The memory in which a voice works: nine buses of 64 frames, left and right. Each voice has its own until the block is
// done.
constexpr int kVoiceScratch = 9 * 2 * kQuasarBlock;
constexpr int kBendRows = 17; // 0: all channels; then one for each

// The data that all voices and arpeggiators share while one block is rendered
struct EngineBlock
{
    QuasarAudio& m_Audio;
    QuasarPresetInterface& m_Preset;
    VXRandomnessSource& m_Random;
    float m_fSampleRate;
    float m_fTempo;         // beats a minute
    double m_dSongPosition; // beats, at the block's start
    bool m_bRunning;        // the host runs, or voices have sounded ever since it stopped
    bool m_bSongStarts;     // the host starts with this block
    bool m_bTempoTold;      // by the host; else m_fTempo is a default
    int m_iHostFrames;      // length of the host's block that this one is cut from
    bool m_bSilent = false; // neither voices nor effects sound so far

    const ModSources& m_Mods;  // the following, for control signals
    float** m_ppModValues;     // the engine's modulators by ModType; null for kModNone
    float* m_pModStore;        // the same kNumModValues floats in one piece
    const bool* m_pLfoBipolar; // 16
    const int* m_pKeyswitches; // 0 to 9, one for each source
    bool m_bPerSource;         // each source has voices of its own
    bool m_bEqualPowerXFade;
    bool m_bShown;      // the editor shows what plays
    bool m_bSameChance; // random values are the same after each reset

    // MIDI. Mode 0: all channels are alike; else each note has a channel of its own, and the mode is the base channel's
    // number, from 1
    int m_iMidiMonoMode, m_iBaseChannel;
    int m_iBendRange;                            // semitones, on all channels but the base channel
    const float (*m_pBends)[kQuasarBlockPoints]; // kBendRows rows of -0.5 to 0.5

    // Voices add into these
    float* m_pLeft;
    float* m_pRight;
    float* m_pBuses; // for each of the five racks 64 frames left, then 64 right

    float* NoteProperty(int eProperty) const
    {
        return m_ppModValues[kModNoteProperty] + eProperty * kQuasarBlockPoints;
    }
    const float* CommonBend() const { return m_pBends[0]; }
    const float* BendOf(int iChannel) const { return m_pBends[m_iMidiMonoMode ? iChannel + 1 : 0]; }
    int BendRangeOf(int iChannel) const { return m_iMidiMonoMode && iChannel != m_iBaseChannel ? m_iBendRange : 0; }
};

// For a new note: the values of all note properties that count notes
struct NoteSteps
{
    float m_fSpeed;
    float m_fFlipFlop, m_fFlipFlop2;
    float m_fSteppedA2, m_fSteppedA3, m_fSteppedA4;
    float m_fStepped4, m_fStepped8, m_fStepped16;
};

// A note for a voice
struct VoiceNote
{
    int m_iNote;
    float m_fPitchOffset = 0.0f; // semitones
    int m_iOriginalKey;          // before an arpeggiator moved it
    int m_iVelocity;
    bool m_bHeld = true; // false: only the pedal holds it
    int m_iOffset = 0;   // frame within the block
    int m_iContext = 0;  // 0: played; else the arpeggiator's number + 1
    int m_iChannel = 0;
    float m_fPanOffset = 0.0f;
    bool m_aSources[kQuasarSources] = { true, true, true, true }; // which of them the note is for
};

// How a voice starts the note
struct VoiceStart
{
    int m_iSource;             // -1: one voice for all sources
    bool m_bLegato;            // another note of the same source and context is held
    float m_fGlideTime = 0.0f; // seconds; 0: none
    float m_fStartPitch = -1;  // where the glide begins; up to 0: at the voice's last pitch
    NoteSteps m_Steps;
};
}
