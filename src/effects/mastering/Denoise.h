#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include <vector>

// Takes steady noise away: whatever part of the spectrum stays below a threshold is turned down
class CDenoise final : public CBasicFX
{
public:
    CDenoise(float fFs, long lChannels); // throws std::invalid_argument unless mono or stereo

    // dB, dB, how the threshold rises with the frequency (-1 to 1), Hz and ms that the gains are spread over, and how
    // sharply they follow the threshold. Values out of range are clamped and reported.
    long Coefficients(float fThreshold, float fReduction, float fSlope, float fFreqSmoothing, float fTimeSmoothing,
                      float fTransition);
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
    long m_lFilled = 0;                                 // of the hop
    float m_aWindow[kFrame], m_aThresholds[kBins] = {}; // powers
    float m_fFloor = 1.0f, m_fTimeWeight = 1.0f, m_fFallPerBin = 1.0f, m_fTransition = 1.0f;
};
