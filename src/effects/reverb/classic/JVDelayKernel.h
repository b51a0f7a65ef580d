#pragma once
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// Describes a block to be processed in a delay line, for callers outside the library. The layout is fixed.
struct TJVDelayKernel
{
    float m_fFraction; // 0 to 1, for interpolation: share of the sample before the one that is read
    float m_fImpose;   // gain of what the output already holds
    float m_fFeedback, m_fInputGain, m_fUnused, m_fFeedForward;
    float m_fGuard;           // added to the input, against denormals
    float m_fBefore;          // the sample before the first one to read
    int64_t m_llSize;         // of the line, in bytes
    float *m_pEnd, *m_pLast4; // of the line
    float const* m_pInput;
    float* m_pOutput;
    float* m_pRead;
    float* m_pWrite; // may lie up to a whole line beyond the end
    uint32_t m_uFrames;
};
static_assert(offsetof(TJVDelayKernel, m_llSize) == 32 && offsetof(TJVDelayKernel, m_uFrames) == 88);

// Doesn't change the kernel: the caller advances m_pRead, m_pWrite and m_fBefore itself
extern "C" void ZUDOrarivo_CJVDelay_Process(TJVDelayKernel const* pKernel);
}
