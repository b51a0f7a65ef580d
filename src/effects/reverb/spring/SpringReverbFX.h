#pragma once
#include "dsp/glide/Glide.h"
#include "effects/reverb/network/ReverbLine.h"
#include "effects/reverb/spring/SchroederPhase.h"

inline namespace vxdsp {

// A spring as two waves that run along it, one to each side. They meet in the middle, come back from both ends, and
// lose their shape on the way. All channels share the spring; there is no dry sound.
class CSpringReverbFX final : public CBasicFX
{
public:
    enum ECoefficient : long {
        kForward1, kForward2, kBackward1, kBackward2, // ms, up to 1 s: to the middle, and on to the other end
        kForwardTwang, kBackwardTwang,                // -0.5 to 0.5, see CSchroederPhaseFilter
        kReflectStart, kReflectMid, kReflectEnd,      // -1 to 1
        kNumCoefficients
    };

    CSpringReverbFX(float fFs, long lChannels);
    void SetCoefficient(ECoefficient eWhich, float fValue);
    long GetProcessDelay() override { return kBlock + m_aTwang[0].GetDelay(); } // without the spring's own delays
    long RegionGate();                                                          // frames until the spring is at rest
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    // The waves meet once in so many frames, whatever blocks the host has
    static constexpr long kBlock = CReverbLine<float>::kMaxFrames, kDelays = 4;

    void RunSpring();
    void RunDelay(long lWhich, const TPlanShare<float>& share, float* pInOut);

    CProcData m_ProcData;
    CSchroederPhaseFilter m_aTwang[2]; // forward, backward
    CReverbLine<float> m_aLines[kDelays];
    size_t m_uNow = 0;
    long m_aNextDelays[kDelays] = {}, m_aDelays[kDelays] = {}, m_aOldDelays[kDelays] = {};
    CPlanFade m_Fade;
    CGlide m_Start, m_Mid, m_End;
    float m_aEnds[2] = {}; // gains of their reflections

    long m_lFilled = 0;
    float m_aIn[kBlock] = {}, m_aOut[kBlock] = {};
    float m_aForward[kBlock] = {}, m_aBackward[kBlock] = {}; // waves that come back from the far and from the near end
};
}
