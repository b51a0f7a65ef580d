#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// The swell pedal: when it closes, bass and treble stay a little longer than the middle
class COrganExpression
{
public:
    explicit COrganExpression(CProcData& procData);

    void SetPedal(float f); // 0 closed, 1 open
    void SetLevel(float fGain) { m_fLevel = fGain; }
    void Reset();
    void Process(float* pInOut);

private:
    CProcData& m_ProcData;
    CBiquadChain m_Shelves;
    CAlignedBuffer<float> m_Coloured;
    CGlide m_Dry, m_Wet;
    float m_fDry = 1.0f, m_fWet = 0.022f, m_fLevel = 1.0f;
    float m_fFadeOut; // below this position bass and treble fade, too; 0: never
};
}
