/*
 * Sends both channels through three peaking filters, one after the other, in place. The first
 * process turns parameters into dB, Hz and octaves for the second, which computes a band's
 * coefficients only when one of its values changes.
 */
#include "quasar/audio/effects/ThreeBandEQ.h"
#include "quasar/ControlScales.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void ThreeBandEQ::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    for (TBand& band : m_aBands) {
        band.m_Left.setSampleRate(fSampleRate);
        band.m_Right.setSampleRate(fSampleRate);
        // -1 stands for no design, so the next block computes the band anew at this rate.
        band.m_fFrequency = -1.0f;
    }
}

float ThreeBandEQ::convertParamToBW(float fValue)
{
    // Two straight pieces meet at 0.5: 0.25 gives 0.8 octaves and 0.75 gives 4.25.
    // convertBWToParam is the inverse.
    const float u = 2.0f * fValue;
    return u < 1.0f ? (1.0f - u) * 0.1f + u * 1.5f : (2.0f - u) * 1.5f + (u - 1.0f) * 7.0f;
}

float ThreeBandEQ::convertBWToParam(float fOctaves)
{
    const float f = std::clamp(fOctaves, 0.1f, 7.0f);
    return 0.5f * (f < 1.5f ? (f - 0.1f) / 1.4f : (f - 1.5f) / 5.5f + 1.0f);
}

void ThreeBandEQ::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    float aGains[kBands], aFrequencies[kBands], aBandwidths[kBands];
    for (int b = 0; b < kBands; ++b) {
        // Parameters come in threes: gains at 0 to 2, frequencies at 3 to 5, bandwidths at 6 to 8.
        // A gain parameter of 0.75 means 9 dB; 0 to 1 spans -18 to 18 dB.
        aGains[b] = 36.0f * (Param(b, params) - 0.5f);
        aFrequencies[b] = HzOfControl(Param(kBands + b, params));
        aBandwidths[b] = convertParamToBW(Param(2 * kBands + b, params));
    }
    process(aGains, aFrequencies, aBandwidths, kQuasarBlock, pLeft, pRight);
}

void ThreeBandEQ::process(const float* pGains, const float* pFrequencies, const float* pBandwidths, int iFrames,
                          float* pLeft, float* pRight)
{
    for (int b = 0; b < kBands; ++b) {
        TBand& band = m_aBands[b];
        const float fFrequency = KAFilterBiquad::NextFrequency(band.m_fFrequency, pFrequencies[b]);
        if (pGains[b] != band.m_fGain || fFrequency != band.m_fFrequency || pBandwidths[b] != band.m_fBandwidth) {
            band.m_fGain = pGains[b];
            band.m_fFrequency = fFrequency;
            band.m_fBandwidth = pBandwidths[b];
            band.m_Left.makePeakingEQFilterMZTi(m_fSampleRate, band.m_fFrequency, band.m_fBandwidth, band.m_fGain,
                                                false);
            band.m_Right.copyFilterCoeffs(band.m_Left);
        }
        band.m_Left.process2(pLeft, pRight, iFrames, &band.m_Right);
    }
}

} // namespace QuasarAudioLib2
