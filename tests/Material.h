#pragma once
#include "Sound.h"
#include <array>
#include <functional>

// Music-like sounds whose rhythm, pitch and notes are known, the same at every run, for whoever analyses sound

// A rhythm: hits with their places in seconds
struct TRhythm
{
    std::vector<float> m_vSound;
    std::vector<double> m_vOnsets;
};

struct TRhythmSettings
{
    double m_dSeconds = 10.0;
    double m_dSwing = 0.5; // where the second eighth falls in its beat: 0.5 straight, 0.667 triplets
    float m_fNoise = 0.0f; // level beneath the hits
    double m_dLoose = 0.0; // seconds that a player is early or late, at most
    double m_dStart = 0.1; // of the first hit
    uint32_t m_uSeed = 1;
};

// Adds a decaying sound: a sine that falls, noise, or both
inline void AddHit(std::vector<float>& v, double dTime, float fFs, float fLevel, float fHz, float fNoise, double dDecay,
                   uint32_t uSeed)
{
    const size_t uStart = size_t(std::lround(dTime * double(fFs)));
    const std::vector<float> vNoise = Noise(size_t(6.0 * dDecay * double(fFs)), fNoise, uSeed);
    double dPhase = 0.0;
    for (size_t i = 0; i < vNoise.size() && uStart + i < v.size(); ++i) {
        const double t = double(i) / double(fFs);
        dPhase += 2.0 * M_PI * double(fHz) * (1.0 + std::exp(-t / 0.01)) / double(fFs);
        v[uStart + i] +=
            fLevel * float(std::exp(-t / dDecay)) * ((fHz > 0.0f ? float(std::sin(dPhase)) : 0.0f) + vNoise[i]);
    }
}

// A beat of short ticks
inline TRhythm Clicks(double dBpm, float fFs, const TRhythmSettings& s = {})
{
    TRhythm r{ Noise(size_t(s.m_dSeconds * double(fFs)), s.m_fNoise, s.m_uSeed), {} };
    for (double t = s.m_dStart; t < s.m_dSeconds - 0.05; t += 60.0 / dBpm) {
        AddHit(r.m_vSound, t, fFs, 0.7f, 2000.0f, 0.2f, 0.005, 7);
        r.m_vOnsets.push_back(t);
    }
    return r;
}

// Bass drum on one and three, snare on two and four, hi-hat in eighths
inline TRhythm Drums(double dBpm, float fFs, const TRhythmSettings& s = {})
{
    TRhythm r{ Noise(size_t(s.m_dSeconds * double(fFs)), s.m_fNoise, s.m_uSeed), {} };
    uint32_t uRandom = s.m_uSeed;
    for (long lEighth = 0;; ++lEighth) {
        const double dBeat = 60.0 / dBpm;
        uRandom = uRandom * 1664525u + 1013904223u;
        const double dLoose = s.m_dLoose * (double(uRandom >> 8) / 8388608.0 - 1.0);
        const double t = s.m_dStart + dBeat * (double(lEighth / 2) + (lEighth % 2 ? s.m_dSwing : 0.0)) + dLoose;
        if (t > s.m_dSeconds - 0.05)
            return r;
        AddHit(r.m_vSound, t, fFs, 0.15f, 0.0f, 1.0f, 0.02, uint32_t(lEighth) + 20);
        if (lEighth % 4 == 0)
            AddHit(r.m_vSound, t, fFs, 0.6f, 55.0f, 0.02f, 0.08, 3);
        if (lEighth % 4 == 2)
            AddHit(r.m_vSound, t, fFs, 0.35f, 180.0f, 0.8f, 0.05, uint32_t(lEighth) + 40);
        r.m_vOnsets.push_back(t);
    }
}

// A voice-like tone along a pitch over time, in Hz; 0 is silence
inline std::vector<float> Sung(double dSeconds, float fFs, const std::function<double(double)>& pitch,
                               float fLevel = 0.3f, float fBreath = 0.0f)
{
    std::vector<float> v = Noise(size_t(dSeconds * double(fFs)), fBreath, 5);
    double dPhase = 0.0, dLoud = 0.0;
    for (size_t i = 0; i < v.size(); ++i) {
        const double dHz = pitch(double(i) / double(fFs));
        dPhase += dHz / double(fFs);
        dLoud += ((dHz > 0.0 ? 1.0 : 0.0) - dLoud) / (0.01 * double(fFs));
        // Partials fall by 6 dB an octave, with a formant around 800 Hz
        double d = 0.0;
        for (int k = 1; k <= 12 && dHz * k < 0.45 * double(fFs) && dLoud > 1e-4; ++k) {
            const double x = (dHz * k - 800.0) / 400.0;
            d += (1.0 + 2.0 / (1.0 + x * x)) / k * std::sin(2.0 * M_PI * std::fmod(dPhase * k, 1.0));
        }
        v[i] += fLevel * float(0.4 * dLoud * d);
    }
    return v;
}

inline double NoteHz(double dNote) { return 440.0 * std::exp2((dNote - 69.0) / 12.0); } // 69 is A at 440 Hz

// A plucked note of several partials
inline void AddNote(std::vector<float>& v, double dTime, double dLength, double dNote, float fFs, float fLevel = 0.2f,
                    int iPartials = 8)
{
    const double dHz = NoteHz(dNote);
    const size_t uStart = size_t(dTime * double(fFs)), uFrames = size_t(dLength * double(fFs));
    for (size_t i = 0; i < uFrames && uStart + i < v.size(); ++i) {
        const double t = double(i) / double(fFs), dEnd = double(uFrames - i) / double(fFs);
        const double dEnvelope = std::min(t / 0.003, 1.0) * std::min(dEnd / 0.01, 1.0) * std::exp(-0.8 * t);
        double d = 0.0;
        for (int k = 1; k <= iPartials && dHz * k < 0.45 * double(fFs); ++k)
            d += std::exp(-0.5 * t * k) / k * std::sin(2.0 * M_PI * dHz * k * t + k);
        v[uStart + i] += fLevel * float(dEnvelope * d);
    }
}

inline std::vector<float> Chord(const std::vector<double>& vNotes, double dSeconds, float fFs, int iPartials = 8)
{
    std::vector<float> v(size_t(dSeconds * double(fFs)));
    for (double dNote : vNotes)
        AddNote(v, 0.05, dSeconds - 0.1, dNote, fFs, 0.4f / float(vNotes.size()), iPartials);
    return v;
}
