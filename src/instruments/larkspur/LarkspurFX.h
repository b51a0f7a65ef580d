#pragma once
#include "dsp/glide/Glide.h"
#include "effects/modulation/ModulationDelay.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

struct TLarkspurFXSettings
{
    enum EType : int { kChorus, kFlanger };
    bool m_bOn = false;
    int m_iType = kChorus;
    float m_fIntensity = 0.75f; // 0 to 1; at 1 dry and wet sound are equally loud
    float m_fRate = 0.2f;       // Hz
};

// The effects behind the voices, of which one plays
class CLarkspurFX
{
public:
    CLarkspurFX(float fFs, long lMaxFrames);
    void Set(TLarkspurFXSettings const& settings);
    void Process(TProcessInfo* pInfo); // in place
    void Reset();
    void Jump(); // to the present settings, without a glide

private:
    CModulationDelay m_aEffects[2]; // by EType
    TLarkspurFXSettings m_Settings;
    const long m_lFill;  // frames until a delay line that was empty can be heard without a jump
    long m_lFilling = 0; // frames of these that are left
    CGlide m_Wet;
    CAlignedBuffer<float> m_aDry[2];
};
}
