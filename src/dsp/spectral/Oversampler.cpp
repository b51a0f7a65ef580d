#include "dsp/spectral/Oversampler.h"
#include <algorithm>

inline namespace vxdsp {

// The first filter has to be steep, the others only have to remove the images around whole multiples of the low rate.
// With these lengths the latency of both ways together is a whole number of frames.
static constexpr int kStages = 3, kTaps[kStages] = { 103, 25, 17 };
static constexpr float kStopBandDB = 85.0f, kCutoff[kStages] = { 0.45f, 0.5f, 0.5f };

COversampler::COversampler(long lFactor, long lChannels, long lMaxFrames)
{
    for (int i = 0; i < kStages && lFactor >> i > 1; ++i) {
        m_vStages.emplace_back(2, kTaps[i], kStopBandDB, kCutoff[i]);
        m_vBetween.emplace_back(size_t(lMaxFrames << (i + 1)));
    }
    m_vHigh.assign(size_t(lChannels), CAlignedBuffer<float>(size_t(lMaxFrames * GetFactor())));
}

long COversampler::LatencyOf(long lFactor)
{
    long lFrames = 0;
    for (int i = 0; i < kStages && lFactor >> i > 1; ++i)
        lFrames += (kTaps[i] - 1) / 2 >> i;
    return lFrames;
}

void COversampler::Reset()
{
    for (CBufferUpDownSampler& stage : m_vStages)
        stage.Reset();
}

float* COversampler::Up(long lChannel, const float* pIn, long lFrames)
{
    float* const pHigh = m_vHigh[lChannel].data();
    if (m_vStages.empty())
        std::copy_n(pIn, lFrames, pHigh);
    for (size_t i = 0; i < m_vStages.size(); ++i) {
        float* const pOut = i + 1 < m_vStages.size() ? m_vBetween[i].data() : pHigh;
        m_vStages[i].UpSampleChannel(lChannel, lFrames << i, pIn, pOut);
        pIn = pOut;
    }
    return pHigh;
}

void COversampler::Down(long lChannel, float* pOut, long lFrames)
{
    const float* pIn = m_vHigh[lChannel].data();
    if (m_vStages.empty())
        std::copy_n(pIn, lFrames, pOut);
    for (size_t i = m_vStages.size(); i-- > 0;) {
        float* const pTo = i > 0 ? m_vBetween[i - 1].data() : pOut;
        m_vStages[i].DownSampleChannel(lChannel, lFrames << (i + 1), pIn, pTo);
        pIn = pTo;
    }
}
}
