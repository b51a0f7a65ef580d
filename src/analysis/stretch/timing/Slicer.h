#pragma once
#include "analysis/stretch/timing/OnsetListener.h"
#include "dsp/blocks/delay/DelayLine.h"
#include <vector>

inline namespace vxdsp {

// Cuts a live sound at its onsets and plays each slice with the delay that its owner chooses, otherwise unchanged
class CSlicer
{
public:
    CSlicer(float fFs, long lChannels);
    void Reset();
    long GetLatency() const { return m_lLatency; }
    // delay answers the delay of a slice; it gets its onset, in frames since the reset
    template <class F> void Process(float const* const* ppIn, float** ppOut, long lFrames, F&& delay)
    {
        Write(ppIn, lFrames);
        const int64_t llEnd = m_llOut + lFrames + 2 * m_lFade;
        while (!m_Listener.Onsets().empty() && m_Listener.Onsets().front() < llEnd)
            StartSlice(m_Listener.Onsets().front(), delay(m_Listener.Onsets().front()));
        Play(ppOut, lFrames);
    }
    int64_t Played() const { return m_llOut; } // frames since the reset minus the latency

private:
    struct TSlice
    {
        int64_t m_llStart, m_llEnd; // in the input; there it fades in and out
        long m_lDelay;
    };
    static constexpr int64_t kOpen = INT64_MAX / 2; // the end isn't known yet

    void Write(float const* const* ppIn, long lFrames);
    void StartSlice(int64_t llOnset, long lDelay);
    void Play(float** ppOut, long lFrames);

    COnsetListener m_Listener;
    const long m_lLatency, m_lFade;
    std::vector<CDelayLine> m_vLines; // by channel
    TBoundedList<TSlice, 32> m_Slices;
    int64_t m_llOut = 0;
};
}
