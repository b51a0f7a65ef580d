#pragma once
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Cuts the lowest bits off the samples' mantissas and plays the difference, made as loud as the sound
class CFloatCrusher final : public CBasicFX
{
public:
    enum EParameter : long { kCrush = 1, kAmount };     // bits (0 to 23); %: share of the result

    CFloatCrusher(float fFs, long lChannels);
    void Coefficients(long lParameter, float fValue);
    void Reset() override { m_Amount.Jump(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    float m_fGain = 0.0f;
    uint32_t m_uMask = ~0u;
    CGlide m_Amount;
};
}
