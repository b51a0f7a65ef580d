#pragma once

inline namespace vxdsp {

// One phase of a half-band filter: its even or its odd taps, without those that are zero
struct TUpDownPhase
{
    long lTaps = 0;
    float aCoeff[64];
    long aDelay[64]; // in samples of the low rate
};

// Arguments of the filter kernels, for one channel. The history holds the newest 64 samples of each half stream.
struct TUpDownLanes
{
    const TUpDownPhase* pEven;
    const TUpDownPhase* pOdd;
    float (*pHistory)[64];
    const float* pIn;
    float* pOut;
    long lFrames; // of the input
};
extern "C" void ZUDOrarivo_CBufferUpDownSampler_Down(TUpDownLanes* pLanes);
extern "C" void ZUDOrarivo_CBufferUpDownSampler_Up(TUpDownLanes* pLanes);

// Halves and doubles the rate of planar buffers with a linear-phase filter. Both directions have their own
// history, so one object serves a pair around processing at half rate. Up to 32 channels; a null channel is left out.
class CBufferUpDownSampler
{
public:
    static constexpr int kMaxChannels = 32, kMaxTaps = 128;

    // fCutoff: the frequency with -6 dB, as a share of the high rate's Nyquist frequency. With 0.5 every other tap is
    // 0: twice as fast.
    CBufferUpDownSampler(int, int iTaps, float fStopBandDB, float fCutoff = 0.5f);
    virtual ~CBufferUpDownSampler() = default;

    void Reset();
    long GetLatency(bool bHighRate) const { return bHighRate ? m_lTaps / 2 + 1 : (m_lTaps / 2 + 2) / 2; }

    // iFrames: frames of the input; even for DownSampleBuffers
    void DownSampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut);
    void UpSampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut);
    void DownSampleChannel(long lChannel, long lFrames, const float* pIn, float* pOut);
    void UpSampleChannel(long lChannel, long lFrames, const float* pIn, float* pOut);
    // Only puts zeros between the samples, which are doubled
    void UpSampleBuffersWithoutFiltering(int iChannels, int iFrames, float** ppIn, float** ppOut);

    const float* GetCoeffs() const { return m_aCoeff; }

private:
    void CalcOVFirCoeffs(float fStopBand, float fCutoff);

    long m_lTaps;
    float m_aCoeff[kMaxTaps] = {};
    TUpDownPhase m_Even, m_Odd; // taps with an even and with an odd index
    TUpDownPhase m_OddDown;     // down-sampling meets the odd taps one sample later
    float m_aDown[kMaxChannels][2][64], m_aUp[kMaxChannels][1][64];
};
}
