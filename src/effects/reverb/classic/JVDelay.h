#pragma once
#include "effects/reverb/network/ReverbLine.h"

inline namespace vxdsp {

// A comb whose loop averages neighbouring samples, so that high tones die sooner
class CJVDelay
{
public:
    static constexpr long kMaxFrames = CReverbLine<float>::kMaxFrames; // per call; no delay is shorter
    struct TLoop
    {
        long m_lDelay = kMaxFrames;
        float m_fGain = 0.0f;
        bool operator==(const TLoop&) const = default;
    };

    void Allocate(long lMaxDelay, size_t uShift) { m_Line.Allocate(lMaxDelay + 1, uShift); }
    void Begin(size_t uNow) { m_Line.Begin(uNow); }

    // Adds the comb's sound to pSum, from one setting to the next. The input of a new comb fades in, the output of one
    // that is removed fades out.
    void Process(size_t uNow, const TLoop& old, const TLoop& now, const TPlanShare<float>& share, EPart ePart,
                 const float* pIn, float* pSum, long lFrames)
    {
        float aRead[kMaxFrames + 1], aNew[kMaxFrames];
        const float* const p = m_Line.Read(uNow, old.m_lDelay + 1, now.m_lDelay + 1, share, aRead, lFrames + 1);
        if (share.Moves()) {
            const TPlanShare<float> all, rest{ 1.0f - share.m_From, -share.m_Step };
            const TPlanShare<float>&input = ePart == EPart::Comes ? share : all,
                  &output = ePart == EPart::Leaves ? rest : all;
            for (long i = 0; i < lFrames; ++i) {
                const float f = 0.5f * (p[i] + p[i + 1]);
                pSum[i] += output.At(i) * f;
                aNew[i] = share.Mix(old.m_fGain, now.m_fGain, i) * (f + input.At(i) * pIn[i]);
            }
        } else {
            const float fGain = now.m_fGain;
            for (long i = 0; i < lFrames; ++i) {
                const float f = 0.5f * (p[i] + p[i + 1]);
                pSum[i] += f;
                aNew[i] = fGain * (f + pIn[i]);
            }
        }
        m_Line.Write(uNow, aNew, lFrames);
    }

private:
    CReverbLine<float> m_Line;
};
}
