/*
 * Process only reads a block while its samples stay within bounds. The first bad one sets a flag,
 * and later calls just clear the buffer until Reset.
 */
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

void CBoundGuard::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pBuffer = pBuffer != m_pNullBuf ? pBuffer : nullptr;
}

void CBoundGuard::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!GetUsed() || !m_pBuffer)
        return;
    if (m_bTripped) {
        Vec::Clear(m_pBuffer, Vec::TLen(lFrames));
        return;
    }
    const float fThreshold = m_fThreshold;
    // Negated so that NaN, which fails both comparisons, counts as bad. The second test finds
    // infinity even if the threshold is infinite.
    const auto isBad = [=](float f) {
        return !(std::abs(f) <= fThreshold && std::abs(f) < std::numeric_limits<float>::infinity());
    };
    int32_t iBad = 0; // counts first: quick while all is well
    for (long i = 0; i < lFrames; ++i)
        iBad += isBad(m_pBuffer[i]);
    if (!iBad)
        return;
    m_bTripped = true;
    const long lFirst = std::find_if(m_pBuffer, m_pBuffer + lFrames, isBad) - m_pBuffer;
    // If sample 60 is the first bad one, 30 samples fade and the rest is cleared; at 0 or 1 the
    // whole block is.
    const long lFade = std::min(lFirst / 2, 100L);
    for (long i = 0; i < lFade; ++i)
        m_pBuffer[i] *= 1.0f - float(i + 1) / float(lFade);
    Vec::Clear(m_pBuffer + lFade, Vec::TLen(lFrames - lFade));
}
}
