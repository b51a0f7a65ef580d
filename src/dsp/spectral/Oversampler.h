#pragma once
#include "dsp/spectral/BufferUpDownSampler.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Brings channels to two, four or eight times their rate and back, so that a nonlinear curve in between doesn't alias.
// Flat up to 80 % of the low rate's Nyquist frequency, at least 80 dB down from 102 % on.
//     float* const pHigh = m_Oversampler.Up(c, pIn, lFrames);
//     for (long i = 0; i < lFrames * m_Oversampler.GetFactor(); ++i)
//         pHigh[i] = Curve(pHigh[i]);
//     m_Oversampler.Down(c, pOut, lFrames);
class COversampler
{
public:
    COversampler(long lFactor, long lChannels, long lMaxFrames); // 1, 2, 4 or 8; up to 32 channels

    long GetFactor() const { return 1L << m_vStages.size(); }
    long GetLatency() const { return LatencyOf(GetFactor()); } // of both ways together, in frames of the low rate
    static long LatencyOf(long lFactor);
    void Reset();
    float* Up(long lChannel, const float* pIn, long lFrames); // answers the channel's block at the high rate
    void Down(long lChannel, float* pOut, long lFrames);
    // The channel's block at the high rate, for callers that only need Down
    float* High(long lChannel) { return m_vHigh[lChannel].data(); }

private:
    std::vector<CBufferUpDownSampler> m_vStages;   // from the low rate up
    std::vector<CAlignedBuffer<float>> m_vBetween; // at 2 and 4 times the rate
    std::vector<CAlignedBuffer<float>> m_vHigh;    // by channel
};
}
