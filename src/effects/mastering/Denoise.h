#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Removes steady noise: all parts of the spectrum that are below a threshold are turned down
class CDenoise final : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fThreshold, m_fReduction = 0.0f;                // dB
        float m_fSlope = 0.0f;                                  // how the threshold rises with the frequency, -1 to 1
        float m_fFreqSmoothing = 0.0f, m_fTimeSmoothing = 0.0f; // Hz, and twice the ms, within which gains fall
        float m_fTransition = 1.0f;                             // how sharply the gains change at the threshold
    };

    CDenoise(float fFs, long lChannels); // throws std::invalid_argument unless mono or stereo

    long Coefficients(const TSettings& settings); // values out of range are clamped and reported
    static constexpr long kFrame = 1024;
    long GetProcessDelay() override { return kFrame; }
    long RegionGate() const { return 2 * kFrame; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kOrder = 10, kHop = kFrame / 2, kBins = kFrame / 2;

    struct TChannel
    {
        float m_aIn[kFrame] = {};  // the last frame; its second half is being filled
        float m_aOut[kFrame] = {}; // the sum of the frames; its first half is being played
        float m_aGains[kBins] = {};
    };
    void DoFrame(TChannel& channel);
    void FindGains(const DSPSplitComplex& spectrum, float* pGains) const;

    CLibFFT m_FFT{ kOrder };
    std::vector<TChannel> m_vChannels;
    long m_lFilled = 0;                                 // frames of the present hop
    float m_aWindow[kFrame], m_aThresholds[kBins] = {}; // m_aThresholds: powers
    float m_fFloor = 1.0f, m_fTimeWeight = 1.0f, m_fFallPerBin = 1.0f, m_fTransition = 1.0f;
};
}
