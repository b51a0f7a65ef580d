#pragma once
#include "quasar/audio/sources/spectral/SpectralEffect.h"
#include <cstdint>

// Effects that blur sound over the time, or scatter it

namespace QuasarAudioLib2 {

// "Smear": the mean of the last frames, up to seven seconds of them
class SpectralEffectAveraging final : public SpectralEffect
{
public:
    explicit SpectralEffectAveraging(VXRandomnessSource& random) : m_Random(random) {}

private:
    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;
    void sum(int iAge, double dGain);

    static constexpr int kMostFrames = 600;
    VXRandomnessSource& m_Random;
    int m_iLength, m_iSpan; // how many frames are wanted, and how many the sum has
    int m_iFrames;          // since the reset
    bool m_bRandomPhases, m_bTilted;
    RandomPhases m_Phases;
    float m_aTilt[Spectrum::kSize];
    double m_aSumRe[Spectrum::kSize], m_aSumIm[Spectrum::kSize]; // floats would leave a trace of all that went through
    Spectrum m_aHistory[kMostFrames + 1];                        // only frames since the reset are read
};

// "Blur": each bin goes in a straight line from one value to a later one
class SpectralEffectBlur final : public SpectralEffect
{
public:
    explicit SpectralEffectBlur(VXRandomnessSource& random) : m_Random(random) {}

private:
    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    VXRandomnessSource& m_Random;
    float m_fSeconds, m_fVariance;
    float m_fThreshold; // 0: none
    bool m_bFirstWays;  // before its first way, each bin is silent for a random time
    RandomPhases m_Phases;
    int m_aFrames[Spectrum::kSize]; // left
    Spectrum m_Now, m_Step;
};

// "Shuffle": groups of bins change places
class SpectralEffectShuffle final : public SpectralEffect
{
public:
    explicit SpectralEffectShuffle(VXRandomnessSource& random) : m_Random(random) {}

private:
    void reset() override { m_Phases.fill(m_iBins, m_Random); }
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    VXRandomnessSource& m_Random;
    int m_iSwaps, m_iRange, m_iGroup;
    RandomPhases m_Phases;
};

// "Shimmer": each bin has a delay of its own, up to three seconds. The delays swing.
class SpectralEffectShimmer final : public SpectralEffect
{
    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    static constexpr int kFrames = 256, kWords = Spectrum::kMaxBins / 64 + 1;
    double m_dPhase; // of the swing, in cycles
    float m_fRateHz, m_fMostFrames, m_fFeedback;
    int m_iFrame;
    Spectrum m_Last;
    uint64_t m_aFilled[kFrames][kWords]; // a bit for each bin: the others may hold anything
    Spectrum m_aDelayed[kFrames];        // the coming frames
};
}
