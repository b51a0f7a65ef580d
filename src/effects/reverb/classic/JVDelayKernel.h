#pragma once
#include <cstddef>
#include <cstdint>

// One stretch of a delay line for callers outside the library. The layout is fixed.
struct TJVDelayKernel
{
    float m_fFraction; // 0 to 1: how much of the sample before each one is read with it
    float m_fImpose;   // of what the output holds already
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

// The caller moves its places on by itself
extern "C" void ZUDOrarivo_CJVDelay_Process(TJVDelayKernel const* pKernel);
