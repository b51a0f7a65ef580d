#pragma once
#include "dsp/models/ModelRuntime.h"
#include "platform/FFT.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// How likely each pitch is, from 1024 samples at 16 kHz: 360 values from 0 to 1 for pitches 20 cents apart from 32.7 Hz
// on, the largest of them the confidence. From 0.2 on a sound counts as voiced. Found in the normalised
// autocorrelation. Does not allocate; one thread at a time.
class CPitchActivations
{
public:
    static constexpr int kSamples = 1024, kPitches = 360;

    CPitchActivations();
    void Compute(float const* pSamples, float* pActivations);

private:
    static constexpr int kFFTOrder = 11, kLags = 513;

    void Correlate(float const* pSamples);

    struct TDestroy
    {
        void operator()(OpaqueFFTSetup* p) const { FFTDestroy(p); }
    };
    std::unique_ptr<OpaqueFFTSetup, TDestroy> m_pFFT;
    alignas(64) float m_aRe[kSamples], m_aIm[kSamples];
    float m_aLikeness[kLags]; // normalised autocorrelation, by lag; 1: identical
};

// The activations for a pitch tracker, on the audio thread or a worker
class WrappedNeuralPitchTrackerRT
{
public:
    void Predict(float const* pSamples, std::vector<float>& vActivations) // which holds 360
    {
        m_Activations.Compute(pSamples, vActivations.data());
    }

private:
    CPitchActivations m_Activations;
};

// The activations for the analysis of files: 16224 samples give the output "Identity", 96 rows of activations, 160
// samples apart
class PT final : public MLModel
{
public:
    explicit PT(MLModelConfig const&) {}
    bool Predict(MLArray const& input, MLPredictOptions const& options) override;

private:
    CPitchActivations m_Activations;
};
}
