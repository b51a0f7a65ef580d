#pragma once
#include "quasar/audio/sources/spectral/SpectralEffect.h"

// Effects that move sound along the frequency axis, or choose what remains of it

namespace QuasarAudioLib2 {

// "Freq Shift": copies of the spectrum, each further up or down than the one before, and softer
class SpectralEffectBinShift final : public SpectralEffect
{
    void reset() override {}
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    int m_iShift, m_iCopies, m_iCutoff; // bins; from the cutoff on, nothing is left
    float m_fFeedback;
};

// "Freq Stretch": each peak moves with its surroundings, by more the higher it is
class SpectralEffectStretch final : public SpectralEffect
{
public:
    explicit SpectralEffectStretch(VXRandomnessSource& random) : m_Random(random) {}

private:
    void reset() override {}
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    VXRandomnessSource& m_Random;
    float m_fAlpha, m_fBeta, m_fVariance;
};

// "Metallize": narrow bands that ring on, at the pitch and at multiples of half of it, stretched by an interval
class SpectralEffectFilterBank final : public SpectralEffect
{
    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;
    void place(int iBin, int iWidth);

    float m_fFeedback;
    float m_aMask[Spectrum::kSize];
    Spectrum m_Last;
};

// "Glide": a hundred band-passes that rise and fall at random
class SpectralEffectGliding final : public SpectralEffect
{
public:
    explicit SpectralEffectGliding(VXRandomnessSource& random) : m_Random(random) {}

private:
    void reset() override;
    void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) override;
    void process(Spectrum& x, float fTempo) override;

    struct Glider
    {
        int m_iFrames; // left; 0: it has just ended, -1: it starts
        float m_fHz, m_fRatio;
    };
    VXRandomnessSource& m_Random;
    Glider m_aGliders[100];
    float m_fHighestHz, m_fShift;
    int m_iWidth; // bins
};
}
