#pragma once
#include "dsp/spectral/UpDownSampler.h"
#include <algorithm>
#include <memory>
#include <vector>

inline namespace vxdsp {

// Lets sound pass at a multiple of its sample rate, one channel after the other. At four times the rate and with 2^6
// taps its latency is 48 frames. COversampler has steeper filters and 57 frames.
class CTubeOversampling
{
public:
    // The filters have 2^(iSizeExponent - 1) taps at the high rate; a factor of 1 changes nothing. Throws
    // std::invalid_argument without frames or factor.
    CTubeOversampling(CProcData& procData, long lChannels, int iFactor, int iSizeExponent);

    void Reset();
    long GetLatency() const { return m_iFactor < 2 ? 0 : (3L << m_iSizeExponent) / 2 / m_iFactor; }
    CProcData& HighData() { return m_HighData; } // its blocks are pieces of the owner's

    // Calls process(pHigh, lHighFrames) for all of the context's current frames; the sound is changed in place
    template <class F> void Process(long lChannel, float* pSound, F&& process)
    {
        TChannel& channel = m_vChannels[lChannel];
        const long lFrames = long(m_Data.m_lFrames), lPiece = long(m_HighData.m_lMaxFrames) / m_iFactor;
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, lPiece);
            if (!channel.m_pUp) {
                process(pSound + lDone, n);
                continue;
            }
            m_HighData.BeginBlock(n * m_iFactor, (long(m_Data.m_lPosition) + lDone) * m_iFactor);
            channel.m_pUp->SetInput(0, pSound + lDone);
            channel.m_pDown->SetOutput(0, pSound + lDone);
            channel.m_pUp->ProcessAndGetLength();
            process(m_High.data(), n * m_iFactor);
            channel.m_pDown->ProcessAndGetLength();
        }
    }

private:
    struct TChannel
    {
        std::unique_ptr<CUpSampler> m_pUp;
        std::unique_ptr<CDownSampler> m_pDown;
    };
    CProcData& m_Data;
    const int m_iFactor, m_iSizeExponent;
    CProcData m_HighData;
    CAlignedBuffer<float> m_High;
    std::vector<TChannel> m_vChannels;
};
}
