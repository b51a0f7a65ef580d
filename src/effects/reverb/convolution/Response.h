#pragma once
#include <algorithm>
#include <array>
#include <string>
#include <vector>

inline namespace vxdsp {

// A response from a source to an output
struct TResponsePath
{
    long m_lSource; // an input; the number of inputs: the sum of them all
    long m_lSink;
    std::vector<float> m_vSamples;
    long m_lStart = 0; // of the samples in the response; only while it is being made

    // The part of a stretch of the response that these samples cover, as [first, last) in the stretch
    struct TMeeting
    {
        long m_lFirst, m_lLast;
        float* m_pSamples; // at m_lFirst
    };
    TMeeting Meet(long lStart, long lFrames)
    {
        const long lFirst = std::clamp(m_lStart - lStart, 0L, lFrames),
                   lLast = std::clamp(m_lStart + long(m_vSamples.size()) - lStart, lFirst, lFrames);
        return { lFirst, lLast, m_vSamples.data() + (lFirst < lLast ? lStart + lFirst - m_lStart : 0) };
    }
};

struct TResponse
{
    // An output's gains for W, X, Y and Z of a recorded sound field
    using TDecoder = std::array<float, 4>;

    long Length() const
    {
        size_t u = 0;
        for (TResponsePath const& path : m_vPaths)
            u = std::max(u, path.m_vSamples.size());
        return long(u);
    }

    std::vector<TResponsePath> m_vPaths; // those that end at the split may be shorter
    bool m_bPerSource = false;           // every source has its own response; from the split on they share one
    long m_lSplit = 0;
    TResponsePath m_Unheard{}; // the part that the shorter paths leave out; counts only for the loudness
    float m_fSumGain = 1.0f;
    std::vector<TDecoder> m_vDecoders; // by output, when the sinks are W, X, Y and Z

    bool m_bDamaged = false; // the file can't be read to its end

    // Shown to users
    std::string m_sKind = "No mode set";
    float m_fSeconds = 0.0f; // of the file, or as synthesized
};
}
