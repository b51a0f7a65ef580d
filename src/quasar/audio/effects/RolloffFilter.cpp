/*
 * Filters a block with a chain of one-pole low-passes; a high-pass subtracts the low-pass from its
 * input. When the kind changes, the old chain runs on a copy and the new one on the block, and the
 * two are blended. Both use m_aaLow, so the old chain has to finish before the state is set anew.
 */
#include "quasar/audio/effects/RolloffFilter.h"
#include "quasar/Types.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

void RolloffFilter::process(int iKind, float fFrequency, float fSampleRate, float* pLeft, float* pRight)
{
    if (iKind == m_iKind && iKind == kThrough)
        return;
    // The share of the distance to the input that is covered in each frame: about 0.133 for 1000
    // Hz at 44100 Hz.
    const float fWeight = 1.0f - std::exp(-6.2831853f * fFrequency / fSampleRate);
    if (m_iKind == -1 || iKind == m_iKind) {
        if (m_iKind == -1)
            std::fill_n(m_aaLow[0], 8, 0.0f);
        m_iKind = iKind;
        return Run(iKind, fWeight, pLeft, pRight);
    }

    float aaOld[2][kQuasarBlock];
    std::copy_n(pLeft, kQuasarBlock, aaOld[0]);
    std::copy_n(pRight, kQuasarBlock, aaOld[1]);
    Run(m_iKind, fWeight, aaOld[0], aaOld[1]);
    for (auto& stage : m_aaLow) { // low-passes begin as if the first sample had lasted for long
        stage[0] = iKind < kThrough ? pLeft[0] : 0.0f;
        stage[1] = iKind < kThrough ? pRight[0] : 0.0f;
    }
    m_iKind = iKind;
    Run(iKind, fWeight, pLeft, pRight);
    for (int i = 0; i < kQuasarBlock; ++i) {
        // Falls from 63/64 to 0, so the block ends on the new kind alone.
        const float fOld = 1.0f - float(i + 1) / float(kQuasarBlock);
        pLeft[i] += fOld * (aaOld[0][i] - pLeft[i]);
        pRight[i] += fOld * (aaOld[1][i] - pRight[i]);
    }
}

void RolloffFilter::Run(int iKind, float fWeight, float* pLeft, float* pRight)
{
    const bool bHigh = iKind > kThrough;
    for (int k = 0; k < std::abs(iKind - kThrough); ++k) {
        float fLeft = m_aaLow[k][0], fRight = m_aaLow[k][1];
        for (int i = 0; i < kQuasarBlock; ++i) {
            fLeft += fWeight * (pLeft[i] - fLeft);
            fRight += fWeight * (pRight[i] - fRight);
            pLeft[i] = bHigh ? pLeft[i] - fLeft : fLeft;
            pRight[i] = bHigh ? pRight[i] - fRight : fRight;
        }
        m_aaLow[k][0] = fLeft;
        m_aaLow[k][1] = fRight;
    }
}

} // namespace QuasarAudioLib2
