#pragma once
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/filters/KAFilterBiquad.h"

namespace QuasarAudioLib2 {

// Three bells in series
class ThreeBandEQ final : public KAEffect
{
public:
    static constexpr int kBands = 3;

    ThreeBandEQ() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    // dB, Hz and octaves of the three bands
    void process(const float* pGains, const float* pFrequencies, const float* pBandwidths, int iFrames, float* pLeft,
                 float* pRight);

    // Octaves: 0.1 at 0, 1.5 at 0.5, 7 at 1
    static float convertParamToBW(float fValue);
    static float convertBWToParam(float fOctaves);

private:
    struct TBand
    {
        float m_fGain = 0.0f, m_fFrequency = -1.0f, m_fBandwidth = 0.0f; // of the present design; -1: none
        KAFilterBiquad m_Left, m_Right;
    };
    TBand m_aBands[kBands];
};

} // namespace QuasarAudioLib2
