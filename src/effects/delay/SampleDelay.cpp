/*
 * Holds one CFadingDelay per output channel: Coefficients sets its length, and Core, run for each
 * channel through the base class, moves the audio through it.
 */
#include "effects/delay/SampleDelay.h"
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

CSampleDelay::CSampleDelay(float fFs, bool bMonoInput, long lChannels, long lLongest)
    : CBasicFX(fFs, bMonoInput ? 1 : lChannels, lChannels, nullptr, 0),
      m_vDelays(size_t(lChannels), CFadingDelay(lLongest, CGlide::Frames(20.0f, fFs)))
{}

void CSampleDelay::Coefficients(long lChannel, float fSamples)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vDelays.size())
        m_vDelays[lChannel].SetDelay(long(fSamples + 0.5f));
}

void CSampleDelay::Reset()
{
    for (CFadingDelay& delay : m_vDelays)
        delay.Reset();
}

long CSampleDelay::OnProcess(TProcessInfo* pInfo)
{
    if (m_lNumInputs == 1)
        Independent_Channel_Processing_MonoIn(pInfo);
    else
        Independent_Channel_Processing(pInfo);
    return pInfo->m_lFrames;
}

void CSampleDelay::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    CFadingDelay& delay = m_vDelays[lChannel];
    // A CFadingDelay takes at most kMaxFrames at once, so longer buffers go through in pieces.
    // Each piece is written before it is read, which is what lets pOut be pIn.
    for (long lDone = 0; lDone < lFrames; lDone += CFadingDelay::kMaxFrames) {
        const long n = std::min(CFadingDelay::kMaxFrames, lFrames - lDone);
        delay.Write(pIn + lDone, n);
        delay.ReadWritten(pOut + lDone, n);
    }
}

long CSampleDelay::RegionGate() const
{
    long l = 0;
    // The channel with the longest delay is the last to fall silent.
    for (const CFadingDelay& delay : m_vDelays)
        l = std::max(l, delay.Delay());
    return l;
}
}
