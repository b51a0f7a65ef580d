#include "analysis/stretch/timing/Slicer.h"
#include <algorithm>
#include <bit>

CSlicer::CSlicer(float fFs, long lChannels)
    : m_Listener(fFs), m_lLatency(long(COnsetListener::kKnownAfter * double(fFs)) + COnsetListener::kMaxBlock),
      m_lFade(long(0.005f * fFs)), m_vRing(size_t(lChannels)), m_uMask(std::bit_ceil(size_t(2.0f * fFs)) - 1)
{
    for (auto& v : m_vRing)
        v.resize(m_uMask + 1);
    Reset();
}

void CSlicer::Reset()
{
    m_Listener.Reset();
    for (auto& v : m_vRing)
        std::fill(v.begin(), v.end(), 0.0f);
    m_llOut = -m_lLatency;
    m_Slices.clear();
    m_Slices.push_back({ -kOpen, kOpen, 0 });
}

void CSlicer::Write(float const* const* ppIn, long lFrames)
{
    for (size_t c = 0; c < m_vRing.size(); ++c)
        for (long i = 0; i < lFrames; ++i)
            m_vRing[c][size_t(m_Listener.Received() + i) & m_uMask] = ppIn[c][i];
    m_Listener.Listen(ppIn, m_vRing.size(), lFrames);
}

// The fade ends before the hit
void CSlicer::StartSlice(int64_t llOnset, long lDelay)
{
    const int64_t llStart = llOnset - m_lFade;
    m_Slices.erase_if([this](TSlice const& s) { return s.m_llEnd + s.m_lDelay + m_lFade < m_llOut; });
    if (m_Slices.full())
        m_Slices.erase(m_Slices.begin());
    if (!m_Slices.empty())
        m_Slices.back().m_llEnd = std::max(m_Slices.back().m_llStart, llStart);
    m_Slices.push_back({ llStart, kOpen, std::clamp(lDelay, 0L, long(m_uMask) - m_lLatency - 2 * m_lFade) });
    m_Listener.Forget(llOnset);
}

void CSlicer::Play(float** ppOut, long lFrames)
{
    for (size_t c = 0; c < m_vRing.size(); ++c)
        std::fill_n(ppOut[c], lFrames, 0.0f);
    const float fStep = 1.0f / float(m_lFade);
    for (TSlice const& s : m_Slices) {
        const int64_t llFrom = m_llOut - s.m_lDelay;
        const long lFirst = long(std::clamp<int64_t>(s.m_llStart - llFrom, 0, lFrames));
        const long lLast = long(std::clamp<int64_t>(s.m_llEnd + m_lFade - llFrom, 0, lFrames));
        for (long i = lFirst; i < lLast; ++i) {
            const int64_t ll = llFrom + i;
            const float fIn = ll - s.m_llStart < m_lFade ? float(ll - s.m_llStart) * fStep : 1.0f;
            const float fOut = ll > s.m_llEnd ? 1.0f - float(ll - s.m_llEnd) * fStep : 1.0f;
            for (size_t c = 0; c < m_vRing.size(); ++c)
                ppOut[c][i] += std::min(fIn, fOut) * m_vRing[c][size_t(ll) & m_uMask];
        }
    }
    m_llOut += lFrames;
}
