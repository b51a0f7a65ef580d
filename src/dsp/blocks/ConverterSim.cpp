/*
 * Rounds each sample to a whole-number code and adds up the weights of the code's set bits, so
 * that changed weights distort the result.
 */
#include "dsp/blocks/ConverterSim.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

ConverterSim::ConverterSim(CProcData& procData, unsigned long uChannels, unsigned long uBits)
    : CGenXFade(procData, int(uChannels), int(uChannels), nullptr, 20.0f, 20.0f), m_vIn(uChannels, m_pNullBuf),
      m_vOut(uChannels, m_pDummyBuf), m_vWeights(std::min(uBits, 24ul), TShared<float>(1.0f))
{}

void ConverterSim::OnProcess()
{
    const size_t uBits = m_vWeights.size();
    const float fCodes = float(1u << uBits), fHalf = 0.5f * fCodes, fAmplitude = m_fAmplitude,
                fScale = fHalf / fAmplitude;
    float aWeights[24];
    for (size_t b = 0; b < uBits; ++b)
        aWeights[b] = m_vWeights[b] * float(1u << b) / fHalf;
    for (size_t c = 0; c < m_vIn.size(); ++c)
        for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
            // With 8 bits and amplitude 1, 0.5 becomes code 192, whose top two bits weigh 1 and
            // 0.5: 1.5 - 1 gives 0.5 again. An input of 1 would be code 256 and is held at 255;
            // NaN becomes code 0.
            const float f = m_vIn[c][i] * fScale + fHalf;
            const auto iCode = int32_t(std::nearbyint(f > 0.0f ? std::min(f, fCodes - 1.0f) : 0.0f));
            float fSum = 0.0f;
            for (size_t b = 0; b < uBits; ++b)
                fSum += iCode >> b & 1 ? aWeights[b] : 0.0f;
            m_vOut[c][i] = fSum * fAmplitude - fAmplitude;
        }
}
}
