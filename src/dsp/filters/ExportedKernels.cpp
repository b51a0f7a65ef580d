#include "dsp/filters/ExportedKernels.h"

inline namespace vxdsp {

namespace {
struct TSection
{
    float m_fDirect, m_fB0, m_fB1, m_fB2, m_fA1, m_fA2, m_fOffset;
};
} // namespace

static void Run(const TSection& s, float& fS1, float& fS2, const float* pIn, float* pOut, int32_t iFrames)
{
    float s1 = fS1, s2 = fS2;
    for (int32_t i = 0; i < iFrames; ++i) {
        const float x = pIn[i] + s.m_fOffset, w = s.m_fB0 * x + s1;
        s1 = s.m_fB1 * x - s.m_fA1 * w + s2;
        s2 = s.m_fB2 * x - s.m_fA2 * w;
        pOut[i] = s.m_fDirect * x + w;
    }
    fS1 = s1;
    fS2 = s2;
}

void ZUDOrarivo_CBiquadChain_TransposedMono1(TBiquadMonoKernel* p)
{
    Run({ p->m_aDirect[0], p->m_aB0[0], p->m_fB1, p->m_aB2[0], -p->m_fMinusA1, -p->m_aMinusA2[0], p->m_aOffset[0] },
        p->m_fS1, p->m_fS2, p->m_pIn, p->m_pOut, p->m_iFrames);
}

void ZUDOrarivo_CBiquadChain_TransposedStereo1(TBiquadStereoKernel* p)
{
    for (int c = 0; c < 2; ++c)
        Run({ p->m_aDirect[c][0], p->m_aFront[c].m_fB0, p->m_aB1[c], p->m_aB2[c][0], p->m_aA1[c], p->m_aA2[c][0],
              p->m_aOffset[0] },
            p->m_aState[c].m_fS1, p->m_aState[c].m_fS2, p->m_apIn[c], p->m_apOut[c], p->m_iFrames);
}

void ZUDOrarivo_CFIRFilter_MonoNoFade(TFIRMonoKernel* p)
{
    while (p->m_pIn < p->m_pInEnd) {
        for (int j = 0; j < 4; ++j)
            p->m_pGroup[3 - j] = p->m_pIn[j];
        float aSum[4] = {};
        const float* pPast = p->m_pGroup;
        // The last output begins at the newest sample, the first three later
        float a = pPast[0], b = pPast[1], c = pPast[2];
        pPast += 3;
        for (const float* pTap = p->m_pTaps; pTap < p->m_pTapsEnd; ++pTap) {
            if (pPast == p->m_pRingEnd)
                pPast = p->m_pRing;
            const float d = *pPast++;
            aSum[0] += *pTap * d;
            aSum[1] += *pTap * c;
            aSum[2] += *pTap * b;
            aSum[3] += *pTap * a;
            a = b;
            b = c;
            c = d;
        }
        for (int j = 0; j < 4; ++j)
            p->m_pOut[j] = aSum[j];
        p->m_pGroup = p->m_pGroup - 4 < p->m_pRing ? p->m_pRingEnd - 4 : p->m_pGroup - 4;
        p->m_pIn += 4;
        p->m_pOut += 4;
    }
}
}
