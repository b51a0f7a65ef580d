/*
 * Drives the matching engine without its shell: gives it spectra, by playing sound or by handing
 * in a curve, and reads its filter back both from the graph and from an impulse played through it.
 */
#pragma once
#include "Sound.h"
#include "effects/dynamics/Run.h"
#include "effects/eq/match/MatchEQ.h"

struct CEngine : CMatchEQFX
{
    explicit CEngine(long lChannels = 1, float fFs = 48000.0f) : CMatchEQFX(fFs, lChannels, nullptr) {}

    void Learn(ELearn eLearn, TSound const& sound)
    {
        Coefficients(kLearn, float(eLearn));
        Run(*this, sound, { 512, 100 });
        Coefficients(kLearn, kLearnNothing);
    }
    // A curve as a spectrum of all channels
    template <class F> void Hand(ESpectrum eSet, F&& curve)
    {
        // The curve is sampled at the engine's own frequencies, so that it fits its grid.
        const std::vector<float> vHz = GetSpecData(eSet, true)->m_vHz;
        std::vector<float> v;
        for (float fHz : vHz)
            v.push_back(curve(fHz));
        float const* p = v.data();
        SetSpecData(eSet, 1, long(v.size()), vHz.data(), &p);
        UpdateCoeffAndCaches();
    }
    float FilterAt(float fHz, long lChannel = 0) // dB, as drawn
    {
        std::vector<float> v(static_cast<size_t>(GetNumGraphPoints()));
        GetGraphData(kGraphFilter, lChannel, v.data(), long(v.size()));
        // Rounds to the nearest point of the graph.
        return v[size_t(GraphFreqToRelX(fHz * 1.001f) * float(v.size()) + 0.5f)];
    }
    // dB, as heard
    double HeardAt(float fHz, long lChannel = 0)
    {
        std::vector<float> v(16384);
        v[0] = 1.0f;
        // Clears earlier sound, so that the output is the impulse response alone; what lies beyond
        // 16384 frames isn't measured.
        Reset();
        v = Run(*this, TSound(size_t(GetNumInputs()), v), { 480 })[size_t(lChannel)];
        return 20.0 * std::log10(std::abs(ResponseAt(v, double(fHz) / double(m_fFs))));
    }
};
