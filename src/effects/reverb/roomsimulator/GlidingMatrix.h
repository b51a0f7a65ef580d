#pragma once
#include "dsp/blocks/mixing/MixFrames.h"
#include <vector>

inline namespace vxdsp {

// Mixes each input into each output with a gain of its own. After a change all gains glide to their targets together.
class CGlidingMatrix
{
public:
    CGlidingMatrix(long lInputs, long lOutputs, long lGlideFrames, bool bAdds = false); // bAdds: to the outputs

    void SetGain(long lInput, long lOutput, float fGain);                // heard from the next block on
    void Reset();                                                        // jumps to the newest gains
    void Process(float* const* ppIn, float* const* ppOut, long lFrames); // no output may be an input

private:
    struct TGain // at the beginning and the end of a piece
    {
        float m_fFrom = 0.0f, m_fTo = 0.0f;
    };
    size_t Index(long lInput, long lOutput) const { return size_t(lInput * m_lOutputs + lOutput); }
    void FindHeard();
    void Mix(float* const* ppIn, float* const* ppOut, long lFirst, long lFrames, bool bStill);

    const long m_lInputs, m_lOutputs, m_lGlide;
    const bool m_bAdds;
    std::vector<float> m_vTargets;
    std::vector<TGain> m_vGains;
    std::vector<char> m_vHeard; // inputs that some output gets
    std::vector<TMixInput> m_vMix;
    bool m_bChanged = false;
    long m_lGlideLeft = 0;
};
}
