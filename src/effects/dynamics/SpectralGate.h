#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// A gate for the bins of a spectrum, for one or two channels. Inside a band, bins below a threshold get one gain and
// bins above it another; the ranges below and above the band have fixed gains. The band's centre and width are
// modulated.
class CSpectralGate final : public CBasicFX
{
public:
    static constexpr long kSize = 1024, kHop = kSize / 2, kDelay = kSize;

    // Throws std::invalid_argument for other numbers of channels
    CSpectralGate(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    // Units: dB, dB, dB, Hz, % of the sample rate, %, % of the sample rate, %, dB, dB, dB, Hz. On the audio thread.
    // Answers kOutOfRange when a value was out of range and was clamped.
    long Coefficients(float fThreshold, float fBelow, float fAbove, float fSpeed, float fCentre, float fCentreMod,
                      float fWidth, float fWidthMod, float fLow, float fHigh, float fGain, float fFs);
    long RegionGate() const { return m_lRegionGate; }
    long GetProcessDelay() override { return kDelay; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    struct TChannel
    {
        alignas(64) float m_aIn[kSize] = {};         // the last hop and the one that is being filled
        float m_aOut[kHop] = {}, m_aTail[kHop] = {}; // the hop that plays; the second half of the last frame
        long m_lPosition = 0;
        float m_fPhase = 0.0f; // of the band's modulation, -1 to 1
    };
    void ProcessFrame(TChannel& channel);

    CLibFFT m_FFT{ 10 };
    std::vector<TChannel> m_vChannels;
    alignas(64) float m_aRe[kHop], m_aIm[kHop], m_aHann[kSize], m_aWindow[kSize]; // m_aWindow: with the output gain
    float m_fThreshold = 0.0f;                                                    // power of a bin
    float m_fBelow = 1.0f, m_fAbove = 1.0f, m_fLow = 1.0f, m_fHigh = 1.0f, m_fPhaseStep = 0.0f;
    float m_fLowerEdge = 0.0f, m_fUpperEdge = 0.0f, m_fCentreMod = 0.0f, m_fWidthMod = 0.0f; // bins
    long m_lRegionGate = 0;
};
}
