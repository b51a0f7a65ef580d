/*
 * Blends dry and wet and applies the output gain, one control block at a time. Mix and gain run in
 * straight lines to each block's values, and m_fMix and m_fGain carry the ends over to the next
 * block and the next call, so that nothing jumps. After Reset the first block starts at its goals.
 */
#include "loops/multifx/MixStage.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CMixStage::Process(float const* pMix, float const* pOutput, float const* const* ppDry, float const* const* ppWet,
                        float* const* ppOut, long lChannels)
{
    const long lFrames = m_ProcData.m_lFrames, lBlock = m_ProcData.m_lControlBlockSize;
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const int n = int(std::min(lBlock, lFrames - lFrom));
        const float fMix = std::clamp(pMix[k], 0.0f, 1.0f);
        // The power is computed only when the scale's value changes.
        if (pOutput[k] != m_fScale) {
            m_fScale = pOutput[k];
            m_fScaleGain = std::pow(m_fFullLevel * std::clamp(m_fScale, 0.0f, 1.0f), 2.737f);
        }
        const float fGain = m_fScaleGain;
        if (m_bStarts) {
            m_fMix = fMix;
            m_fGain = fGain;
            m_bStarts = false;
        }
        const float fMixFrom = m_fMix, fGainFrom = m_fGain, fMixStep = (fMix - fMixFrom) / float(n),
                    fGainStep = (fGain - fGainFrom) / float(n);
        const bool bRests = fMix == fMixFrom && fGain == fGainFrom;
        // Going down, output 1 is written while the shared input is still intact; output 0
        // overwrites it last.
        for (long c = lChannels - 1; c >= 0; --c) { // output 0 may be the buffer of the only input
            float const *const pDry = ppDry[c] + lFrom, *const pWet = ppWet[c] + lFrom;
            float* const pOut = ppOut[c] + lFrom;
            if (bRests && fMix == 1.0f)
                for (int i = 0; i < n; ++i)
                    pOut[i] = fGain * pWet[i];
            else
                for (int i = 0; i < n; ++i)
                    pOut[i] = (fGainFrom + fGainStep * float(i + 1)) *
                              (pDry[i] + (fMixFrom + fMixStep * float(i + 1)) * (pWet[i] - pDry[i]));
        }
        m_fMix = fMix;
        m_fGain = fGain;
    }
}
}
