#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/glide/DelayFade.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Widens a sound: each of one or two channels has a short delay that sweeps, one half a cycle away from the other
class CSpreader final : public CBasicFX
{
public:
    enum EParam : long { kIntensity = 1, kRate, kChannelDelay, kMix }; // %, sweeps up or down a second, samples, %

    // Throws std::invalid_argument for layouts that it can't serve
    CSpreader(float fFs, long lInputs, long lOutputs);

    void Coefficients(long lParam, float fValue);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;

private:
    static constexpr long kPiece = 256;
    struct TChannel
    {
        explicit TChannel(long lLength) : m_Line(lLength) {}
        CInterpolatedDelayLine m_Line;
        float m_aTap[2] = {};  // the last two values of the tap
        float m_fDepth = 0.0f; // smoothed; samples
    };

    std::vector<TChannel> m_vChannels;
    float m_fIntensity = 20.0f, m_fRate = 1.0f, m_fMix = 1.0f, m_fScale;
    long m_lDelay = 0, m_lWrite = 0;
    double m_dPhase = 0.0; // cycles
    CGlide m_MixGlide;
    TRamp m_Mix;
    CDelayFade m_DelayFade;
    bool m_bStarts = true;
    CAlignedBuffer<float> m_vShift, m_vTap, m_vOld;
};
}
