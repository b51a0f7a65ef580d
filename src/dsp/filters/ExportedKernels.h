#pragma once
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// Filter kernels that code outside the library calls. The records' layout is fixed.

struct TBiquadMonoKernel // one section in transposed form
{
    float m_fS1, m_fS2; // state, in and out
    float m_fB1, m_fMinusA1;
    float m_aB0[4], m_aB2[2], m_aMinusA2[2], m_aDirect[4], m_aOffset[4]; // the offset, 1e-10, is added to the input
    const float *m_pIn, *m_pIn4, *m_pIn8; // the buffers, and the same some samples further
    float *m_pOut, *m_pOut4;
    int32_t m_iFrames;
};
static_assert(offsetof(TBiquadMonoKernel, m_pIn) == 80 && offsetof(TBiquadMonoKernel, m_iFrames) == 120);

struct TBiquadStereoKernel // a section of its own for the left and the right channel
{
    struct
    {
        float m_fB0, m_fB0PlusB1;
    } m_aFront[2];
    float m_aB2[2][2], m_aA2[2][2], m_aDirect[2][2]; // each twice
    float m_aA1[2], m_aB1[2], m_aOffset[4];
    struct
    {
        float m_fS1, m_fS2;
    } m_aState[2]; // in and out
    const float* m_apIn[2];
    float* m_apOut[2];
    int32_t m_iFrames;
};
static_assert(offsetof(TBiquadStereoKernel, m_aState) == 96 && offsetof(TBiquadStereoKernel, m_iFrames) == 144);

struct TFIRMonoKernel // a convolution in groups of four samples
{
    const float* m_pIn; // moves on, as does the output
    float* m_pOut;
    float* m_pRing;  // past input, the newest first
    float* m_pGroup; // where in the ring the next four samples go; moves down and around
    float* m_pRingEnd;
    const float* m_pInEnd;
    const float *m_pTaps, *m_pTapsEnd;
};

extern "C" void ZUDOrarivo_CBiquadChain_TransposedMono1(TBiquadMonoKernel* pKernel);
extern "C" void ZUDOrarivo_CBiquadChain_TransposedStereo1(TBiquadStereoKernel* pKernel);
extern "C" void ZUDOrarivo_CFIRFilter_MonoNoFade(TFIRMonoKernel* pKernel);
}
