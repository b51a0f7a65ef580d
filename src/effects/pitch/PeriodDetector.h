#pragma once
#include "dsp/filters/TwoPole.h"

inline namespace vxdsp {

// Finds where the waves of a sound begin, by its strongest low partials
class CPeriodDetector
{
public:
    explicit CPeriodDetector(float fFs);
    void Reset();
    // Writes the frames at which a wave begins to pStarts, which has room for lFrames, and answers how many there are.
    // pIn: without NaN or infinite values.
    long Process(const float* pIn, long* pStarts, long lFrames);

private:
    CTwoPole m_aLowPass[2];
    float m_fWeight; // of the envelopes
    float m_fTop = 0.0f, m_fBottom = 0.0f;
    bool m_bAbove = false;
};
}
