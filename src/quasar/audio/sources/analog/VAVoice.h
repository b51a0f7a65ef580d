#pragma once
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/VANoise.h"

namespace QuasarAudioLib2 {
class SynthWaveform;

constexpr int kMaxUnison = 16; // oscillators of a source

// Up to 16 oscillators and a noise for each of a voice's four sources. Oscillators read a wave whose two halves can be
// of different length, and which another, slower wave can restart (sync).
class VAVoice
{
public:
    // Differences between unison oscillators: one value for each. Null: none
    struct Spread
    {
        const float* m_pPans = nullptr;          // 0 to 1
        const float* m_pRatios = nullptr;        // of frequencies, at detune 0
        const float* m_pDetunedRatios = nullptr; // of frequencies, at detune 1
    };
    struct Settings
    {
        const SynthWaveform* m_pWave = nullptr; // null: oscillators are silent
        Spread m_Spread;
        bool m_bWide = false; // unison is a centre and pairs around it, and fades in pair by pair
        ValuePair m_Count = { 1.0f, 1.0f };
        ValuePair m_Gain; // of each oscillator; 1 plays the wave at a fifth of its level
        ValuePair m_Hz;
        ValuePair m_Detune, m_Symmetry = { 0.5f, 0.5f }, m_Sync; // 0 to 1
        float m_fPhase = 1.0f;                                   // at the start, in cycles; 1: random
        float m_aSides[2] = { 1.0f, 1.0f };                      // gains of left and right, applied after m_Gain
    };

    void reset(float fSampleRate, const NoiseTable* pNoises, VXRandomnessSource& random); // for the next note
    // Both add a block. pRight null: mono
    void processOscillators(int iSource, const Settings& settings, float* pLeft, float* pRight,
                            VXRandomnessSource& random);
    void processNoise(int iSource, const VANoise::Settings& settings, const NoiseTable& table, float* pLeft,
                      float* pRight, VXRandomnessSource& random)
    {
        m_aNoises[iSource].process(settings, table, pLeft, pRight, random);
    }

    // Pans of the oscillators in the last block; null: they had none
    const float* lastPans(int iSource) const { return m_aUnisons[iSource].m_Spread.m_pPans; }

    static float getGainCompensation(float fCount); // makes up for the loudness of a wide unison

private:
    struct Oscillator
    {
        uint32_t m_uPhase, m_uMaster; // of the wave, and of the master that restarts it
        float m_fSymmetry;            // of the current cycle; 0: none has begun
        // At the end of the last block: the wave (null: there was no such block), and its value
        const SynthWaveform* m_pWave;
        float m_fValue;
    };
    struct Run; // pitch, sync and symmetry of one oscillator in a block

    void Start(int iSource, float fPhase, VXRandomnessSource& random);
    void AddOscillators(int iSource, const Settings& settings, float* pLeft, float* pRight);
    void Walk(Oscillator& oscillator, const Run& run, struct BandReader& reader, float* pValues) const;

    float m_fSampleRate = 44100.0f;
    bool m_aFirstBlock[kQuasarSources] = { true, true, true, true };
    struct Unison // as it was in the last block; in mono without pans
    {
        Spread m_Spread;
        bool m_bWide = false;
    };
    Unison m_aUnisons[kQuasarSources];
    Oscillator m_aOscillators[kQuasarSources][kMaxUnison] = {};
    VANoise m_aNoises[kQuasarSources];
};
}
