/*
 * Turns one position per control block into four gains, from each input side to each output side,
 * and glides to them over that block while mixing the channels in place.
 */
#include "loops/multifx/BriskFXPan.h"

inline namespace vxdsp {

void CBriskFXPan::Process()
{
    if (!GetUsed())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const long n = std::min(lBlock, lFrames - lFrom);
        // Towards the right, the left channel moves over to the right one; towards the left, the right channel moves
        // over
        const float fLeft = std::clamp(m_pPlace[k], 0.0f, 1.0f), fRight = std::clamp(-m_pPlace[k], 0.0f, 1.0f);
        const auto stays = [](float f) { return 1.0f - f * f; };
        // At position 0.5 the gains are 0.75 left to left, 0.75 left to right, 0 right to left and
        // 1 right to right.
        const float aGains[] = { stays(fLeft), stays(1.0f - fLeft), stays(1.0f - fRight), stays(fRight) };
        TRamp aRamps[kNumGains];
        for (int i = 0; i < kNumGains; ++i) {
            if (m_bStarts)
                m_aGains[i].JumpTo(aGains[i]);
            aRamps[i] = m_aGains[i].To(aGains[i], n);
        }
        m_bStarts = false;
        // Skipping relies on the outputs being the input buffers, which then already hold the
        // result.
        if (aRamps[kLeftToLeft].Is(1.0f) && aRamps[kRightToRight].Is(1.0f))
            continue;
        float *const pLeft = m_apOut[0] + lFrom, *const pRight = m_apOut[1] + lFrom;
        for (long i = 0; i < n; ++i) {
            const float l = m_apIn[0][lFrom + i], r = m_apIn[1][lFrom + i];
            pLeft[i] = aRamps[kLeftToLeft].At(i) * l + aRamps[kRightToLeft].At(i) * r;
            pRight[i] = aRamps[kLeftToRight].At(i) * l + aRamps[kRightToRight].At(i) * r;
        }
    }
}
}
