#pragma once
#include "platform/HandOver.h"
#include "quasar/audio/sources/additive/AdditiveVoice.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/spectral/LegacySpectralVoice.h"
#include "quasar/audio/sources/spectral/SpectralVoice.h"
#include "quasar/audio/voice/SourceTime.h"

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {
struct VoiceShared;

// Plays one zone on its own as a preview: no modulators, filters or effects
class QuasarPreviewVoice
{
public:
    // Any thread
    void noteOn(int iSource, int iZone, float fNote, int iVelocity);
    void noteOff();

    // With the preset's mutex
    void reset(float fSampleRate);
    void process(QuasarPresetInterface& preset, VoiceShared& shared, VXRandomnessSource& random, float* pLeft,
                 float* pRight); // adds a block

private:
    struct Note
    {
        bool m_bOn = false;
        int m_iSource = 0, m_iZone = 0;
        float m_fNote = 60.0f, m_fGain = 1.0f;
    };
    void start(QuasarPresetInterface& preset);
    void stop();
    // One block: its place in the recording, and its output
    struct Sound
    {
        QuasarPresetInterface& m_Preset;
        VoiceShared& m_Shared;
        VXRandomnessSource& m_Random;
        float m_fStart, m_fEnd; // seconds in the recording
        ValuePair m_Loop;       // seconds between which it loops
        float* m_pLeft;
        float* m_pRight; // null: mono
    };
    bool move(Sound& sound); // false: there is nothing to play
    void playSample(const Sound& sound);
    void playPartials(const Sound& sound);
    void playSpectra(const Sound& sound);

    THandOver<Note> m_Notes;
    Note m_Note;
    float m_fSampleRate = 44100.0f;
    bool m_bPlays = false, m_bFirstBlock = false;
    float m_fReleased = -1.0f; // seconds since the key came up; -1: it is down
    float m_fHz = 440.0f;
    SourcePlace m_Place;
    GranularVoice m_Granular;
    AdditiveVoice m_Additive;
    SpectralVoice m_Spectral;
    LegacySpectralVoice m_LegacySpectral;
};
}
