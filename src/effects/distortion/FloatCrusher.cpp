/*
 * Clears low bits of each sample's mantissa and blends from the input to the amplified rounding
 * error, not to the rounded sound.
 */
#include "effects/distortion/FloatCrusher.h"
#include "dsp/Units.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

CFloatCrusher::CFloatCrusher(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, 0), m_Amount(CGlide::Frames(20.0f, fFs), 1.0f)
{}

void CFloatCrusher::Coefficients(long lParameter, float fValue)
{
    if (lParameter == kCrush) {
        const float fBits = std::clamp(fValue, 0.0f, 23.0f);
        // At most the 23 mantissa bits go, so sign and exponent survive. With 22 cleared, 1.75
        // becomes 1.5; the error of -0.25, raised by 6 dB, comes out as about -0.5 at full amount.
        m_uMask = ~0u << int(fBits);
        m_fGain = GainFromDb(6.0f * (23.0f - fBits)); // 6 dB for each bit that is left
    } else if (lParameter == kAmount) {
        m_Amount.Set(0.01f * fValue);
    }
}

long CFloatCrusher::OnProcess(TProcessInfo* pInfo)
{
    const int n = int(pInfo->m_lFrames);
    const TRamp amount = m_Amount.Next(n);
    const uint32_t uMask = m_uMask;
    const float fGain = m_fGain;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const float* const pIn = pInfo->m_ppInputs[c];
        float* const pOut = pInfo->m_ppOutputs[c];
        for (int i = 0; i < n; ++i) {
            const float x = pIn[i], fRounded = std::bit_cast<float>(std::bit_cast<uint32_t>(x) & uMask);
            pOut[i] = x + amount.At(i) * (fGain * (fRounded - x) - x);
        }
    }
    return n;
}
}
