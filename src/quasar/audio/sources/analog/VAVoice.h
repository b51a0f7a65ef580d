#pragma once
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/VANoise.h"

namespace QuasarAudioLib2 {
class SynthWaveform;

constexpr int kMaxUnison = 16; // oscillators of a source

// Up to 16 oscillators and a noise for each of a voice's four sources. Oscillators read a wave whose two halves can be
// of different length, and which can restart with another, slower wave.
class VAVoice
{
public:
    // What unison oscillators differ in, by oscillator. Null: in nothing
    struct Spread
    {
        const float* m_pPans = nullptr;          // 0 to 1
        const float* m_pRatios = nullptr;        // of frequencies, without detune
        const float* m_pDetunedRatios = nullptr; // with all of it
    };
    struct Settings
    {
        const SynthWaveform* m_pWave = nullptr; // null: oscillators are silent
        Spread m_Spread;
        bool m_bWide = false; // a centre and pairs around it, which come in two by two
        ValuePair m_Count = { 1.0f, 1.0f };
        ValuePair m_Gain; // of each oscillator, 1 being very loud
        ValuePair m_Hz;
        ValuePair m_Detune, m_Symmetry = { 0.5f, 0.5f }, m_Sync; // 0 to 1
        float m_fPhase = 1.0f;                                   // at the start; 1: anywhere
        float m_aSides[2] = { 1.0f, 1.0f };                      // gains of left and right, behind the first one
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

    // Of the last block; null: both sides were the same
    const float* lastPans(int iSource) const { return m_aUnisons[iSource].m_Spread.m_pPans; }

    static float getGainCompensation(float fCount); // what a wide unison is too loud

private:
    struct Oscillator
    {
        uint32_t m_uPhase, m_uMaster; // of the cycle, and of the one that restarts it
        float m_fSymmetry;            // of the current cycle; 0: none has begun
    };
    struct Run; // what one oscillator does in a block

    void Start(int iSource, float fPhase, VXRandomnessSource& random);
    void AddOscillators(int iSource, const Settings& settings, float* pLeft, float* pRight);
    void Walk(Oscillator& oscillator, const Run& run, struct BandReader& reader, float* pValues) const;

    float m_fSampleRate = 44100.0f;
    bool m_aFirstBlock[kQuasarSources] = { true, true, true, true };
    struct Unison // as it was in the last block; one side has no places
    {
        Spread m_Spread;
        bool m_bWide = false;
    };
    Unison m_aUnisons[kQuasarSources];
    Oscillator m_aOscillators[kQuasarSources][kMaxUnison] = {};
    VANoise m_aNoises[kQuasarSources];
};
}
