/*
 * Records the input and plays it back in slices, each read from the same delay lines with its own
 * delay. Positions count frames since the reset, alike for lines, onsets and slices; m_llOut, the
 * position of the output, lags behind by the latency. Process calls Write, then StartSlice for the
 * onsets that are due, then Play.
 */
#include "analysis/stretch/timing/Slicer.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CSlicer::CSlicer(float fFs, long lChannels)
    : m_Listener(fFs), m_lLatency(long(COnsetListener::kKnownAfter * double(fFs)) + COnsetListener::kMaxBlock),
      m_lFade(long(0.005f * fFs)), m_vLines(size_t(lChannels), CDelayLine(long(2.0f * fFs), 0))
{
    Reset();
}

void CSlicer::Reset()
{
    m_Listener.Reset();
    for (CDelayLine& line : m_vLines)
        line.Clear();
    m_llOut = -m_lLatency;
    m_Slices.clear();
    m_Slices.push_back({ -kOpen, kOpen, 0 });
}

void CSlicer::Write(float const* const* ppIn, long lFrames)
{
    // Received() is still the position of this block's first frame here. Listen moves it on, so it
    // has to come second.
    for (size_t c = 0; c < m_vLines.size(); ++c)
        m_vLines[c].WriteAtPosition(m_Listener.Received(), ppIn[c], lFrames);
    m_Listener.Listen(ppIn, m_vLines.size(), lFrames);
}

// The fade ends before the hit
void CSlicer::StartSlice(int64_t llOnset, long lDelay)
{
    const int64_t llStart = llOnset - m_lFade;
    m_Slices.erase_if([this](TSlice const& s) { return s.m_llEnd + s.m_lDelay + m_lFade < m_llOut; });
    if (m_Slices.full())
        m_Slices.erase(m_Slices.begin());
    // The end is kept from falling before the slice's own start, because Play relies on that
    // order.
    if (!m_Slices.empty())
        m_Slices.back().m_llEnd = std::max(m_Slices.back().m_llStart, llStart);
    // With a longer delay, the slice would read what the line has already overwritten.
    m_Slices.push_back({ llStart, kOpen, std::clamp(lDelay, 0L, m_vLines[0].Size() - 1 - m_lLatency - 2 * m_lFade) });
    // Without this, the loop in Process would find the same onset again and never end.
    m_Listener.Forget(llOnset);
}

void CSlicer::Play(float** ppOut, long lFrames)
{
    float afGains[COnsetListener::kMaxBlock];
    for (size_t c = 0; c < m_vLines.size(); ++c)
        std::fill_n(ppOut[c], lFrames, 0.0f);
    const float fStep = 1.0f / float(m_lFade);
    for (TSlice const& s : m_Slices) {
        const int64_t llFrom = m_llOut - s.m_lDelay;
        const long lFirst = long(std::clamp<int64_t>(s.m_llStart - llFrom, 0, lFrames));
        const long lLast = long(std::clamp<int64_t>(s.m_llEnd + m_lFade - llFrom, 0, lFrames));
        for (long i = lFirst; i < lLast; ++i) {
            const int64_t ll = llFrom + i;
            const float fIn = ll - s.m_llStart < m_lFade ? float(ll - s.m_llStart) * fStep : 1.0f;
            // With equal delays, the gains of two neighbours add up to 1: 60 frames into a fade of
            // 240 they are 0.25 and 0.75.
            const float fOut = ll > s.m_llEnd ? 1.0f - float(ll - s.m_llEnd) * fStep : 1.0f;
            afGains[i] = std::min(fIn, fOut);
        }
        for (size_t c = 0; c < m_vLines.size(); ++c)
            m_vLines[c].ForEachStretch(llFrom + lFirst, lLast - lFirst, [&](float* p, long lDone, long lPart) {
                const long l = lFirst + lDone;
                Vec::MulAdd(p, afGains + l, ppOut[c] + l, ppOut[c] + l, Vec::TLen(lPart));
            });
    }
    m_llOut += lFrames;
}
}
