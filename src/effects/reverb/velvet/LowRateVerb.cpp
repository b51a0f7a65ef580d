/*
 * Runs the reverb at a half, a quarter or an eighth of the host's rate. Frames wait until they
 * fill one at the low rate, and finished frames are kept ready, so calls of any length up to the
 * limit work with a constant latency.
 */
#include "effects/reverb/velvet/LowRateVerb.h"

inline namespace vxdsp {

static long FactorAt(float fFs) { return fFs < 88000.0f ? 2 : fFs < 176000.0f ? 4 : 8; }

CLowRateVerb::CLowRateVerb(float fFs)
    : m_lFactor(FactorAt(fFs)), m_Rate(m_lFactor, 2, kMaxFrames / m_lFactor), m_Verb(fFs / float(m_lFactor), false)
{}

long CLowRateVerb::LatencyAt(float fFs)
{
    const long lFactor = FactorAt(fFs);
    // The oversampler's latency counts low-rate frames, hence the factor; the rest is the frames
    // waiting or ready.
    return lFactor * COversampler::LatencyOf(lFactor) + lFactor - 1;
}

void CLowRateVerb::Reset()
{
    m_Rate.Reset();
    m_Verb.Reset();
    m_lWaiting = 0;
    for (auto& aReady : m_aaReady)
        std::fill_n(aReady, kMaxFactor, 0.0f);
}

void CLowRateVerb::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    // With factor 4, 3 frames waiting and 6 new ones, lLow is 2 and lHigh 8: 5 frames are taken
    // and 1 waits. Then 8 - 6 = 2 are ready, again 3 in all.
    const long lReady = m_lFactor - 1 - m_lWaiting, lLow = (m_lWaiting + lFrames) / m_lFactor, lHigh = lLow * m_lFactor;
    const long lTaken = std::max(lHigh - m_lWaiting, 0L); // of the new frames
    float aaIn[2][CVelvetVerb::kMaxFrames], aaWet[2][CVelvetVerb::kMaxFrames];
    if (lLow > 0) {
        for (long c = 0; c < 2; ++c) {
            std::copy_n(m_aaWaiting[c], m_lWaiting, m_Rate.High(c));
            std::copy_n(apIn[c], lTaken, m_Rate.High(c) + m_lWaiting);
            m_Rate.Down(c, aaIn[c], lLow);
        }
        m_Verb.Process({ aaIn[0], aaIn[1] }, { aaWet[0], aaWet[1] }, lLow);
        m_lWaiting = 0;
    }
    for (long c = 0; c < 2; ++c) {
        std::copy(apIn[c] + lTaken, apIn[c] + lFrames, m_aaWaiting[c] + m_lWaiting);
        if (lLow > 0)
            std::copy_n(m_Rate.Up(c, aaWet[c], lLow), lHigh, m_aaReady[c] + lReady);
        std::copy_n(m_aaReady[c], lFrames, apOut[c]);
        std::copy(m_aaReady[c] + lFrames, m_aaReady[c] + lReady + lHigh, m_aaReady[c]);
    }
    m_lWaiting += lFrames - lTaken;
}
}
