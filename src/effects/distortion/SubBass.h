#pragma once
#include "dsp/filters/TwoPole.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Adds tones below a sound. Two bands each find the pitch of a region of the input by its zero crossings, divide it by
// a whole number and make a bass tone of it that is as loud as the region. Stereo channels share one generator.
class CSubBass final : public CBasicFX
{
public:
    CSubBass(float fFs, long lInputs, long lOutputs); // throws std::invalid_argument unless mono or stereo

    // %, % (100: only the high band), 1 to 8, 1 to 8, for either band Hz and bandwidth / centre, % (up to 1000).
    // Values out of range are clamped and reported.
    long Coefficients(float fDry, float fFreqMix, float fRatioHigh, float fRatioLow, float fCenterHigh,
                      float fBandwidthHigh, float fCenterLow, float fBandwidthLow, float fWet);
    long RegionGate() const { return long(0.5f * m_fFs); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512;

    class CBand
    {
    public:
        void Set(float fCenter, float fBandwidth, float fRatio, float fFs);
        void Reset();
        void Run(const float* pIn, float* pOut, float fRelease, long lFrames);

    private:
        CTwoPole m_Input, m_Divided, m_LowPass;
        long m_lRatio = 2, m_lCrossings = 0;
        float m_fEnvelope = 0.0f;
        float m_fSign = 1.0f, m_fSquare = 1.0f; // sign of the input, and the divided square wave
    };

    const float m_fRelease;
    CGlide m_Dry, m_High, m_Low; // gains
    CBand m_HighBand, m_LowBand;
    float m_aIn[kMaxFrames], m_aTone[kMaxFrames], m_aSub[kMaxFrames];
};
}
