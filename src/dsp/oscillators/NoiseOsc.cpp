/*
 * Sends pseudo-random values through a resonant low-pass whose cutoff follows the oscillator's
 * step, so that the noise takes on a pitch. The base class fills the step buffer first if
 * m_bAllowStepCalc is set, and the wave shape sets the damping once per control block.
 */
#include "dsp/oscillators/NoiseOsc.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CNoiseOsc::CNoiseOsc(CProcData& procData) : COscillator(procData)
{
    SetBase(1.0f);
    // If all words were even, their sums would stay even too, and zeros would stay zeros.
    for (int i = 0; i < 4; ++i)
        m_aWords[i] = uint16_t(PlatformRandom32() | (i == 1)); // an odd word keeps the ring going
}

void CNoiseOsc::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 1)
        m_pShapeMod = In(pBuffer);
    else
        COscillator::SetModulation(lIndex, pBuffer);
}

void CNoiseOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!GetUsed())
        return;
    for (long k = 0; ppOscs && k < lCount; ++k)
        static_cast<CNoiseOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
    if (ppOscs || !HasOutput())
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lCount);
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    float* pOut = m_pOutput + lCount;
    float fBand = m_fBand, fLow = m_fLow;
    long j = lCount;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const float fShape = m_fShape + m_pShapeMod[j];
        // Shape 1 gives a damping of 0.001, 0 gives 0.1 and -1 gives 1.4; the two slopes meet at
        // 0.
        const float fDamping = std::clamp(fShape > 0.0f ? 0.1f - 0.099f * fShape : 0.1f - 1.3f * fShape, 0.001f, 1.4f);
        // 0.8: the filter is stable up to 1, but near 1 it rings far above its level
        const float fStable = 0.8f * (0.207f * fDamping * fDamping + 2.0f - fDamping);
        const float g = std::min(2.0f * std::sin(std::clamp(m_pStepBuf[j], 0.0f, 0.5f) * float(M_PI)), fStable);
        for (long i = std::min(lBlock, lFrames - lStart); i > 0; --i, pOut += lStride) {
            const float fHigh = Next() - fDamping * fBand - fLow;
            // The low-pass takes the band value just updated; the stability limit counts on this
            // order.
            fBand += g * fHigh;
            fLow += g * fBand;
            *pOut = fLow;
        }
    }
    m_fBand = fBand;
    m_fLow = fLow;
}
}
