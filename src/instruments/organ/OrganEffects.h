#pragma once
#include "effects/analog/tube/TubePowerAmp.h"
#include "effects/distortion/VariDistortion.h"
#include "effects/filters/Wah.h"
#include "effects/reverb/classic/VovorVerb.h"
#include "effects/reverb/convolution/AirReverb.h"
#include "instruments/organ/OrganExpression.h"
#include "instruments/organ/rotary/Leslie.h"

inline namespace vxdsp {

// The effects behind an organ's manuals: the swell pedal, an equaliser, a wah and a distortion in any order, and the
// rotary speaker, with a reverb before or behind it. Audio thread.
class COrganEffects
{
public:
    enum EDistortion : long { kVariTypes = 3, kSoftTubes = 3, kHardTubes = 5 }; // below 3: types of CVariDistortion
    enum EReverb : long { kBox, kSmall, kMedium, kLarge, kBig, kSpring, kAir = 7 };

    // bSimple: without responses of cabinets
    COrganEffects(CProcData& procData, long lOutputs, bool bSimple);

    void Reset();
    void JumpToLevels();                          // after a rest
    void Rest() { m_Rotary.ProcessModulation(); } // no sound: the rotors keep turning
    // pPedal: the pedal's sound if it bypasses the chain of effects, else null. The outputs are overwritten.
    void Process(float* pSound, const float* pPedal, float** ppOut);
    void TickleMemory() { m_Rotary.TickleMemory(); }

    void SetEQ(int iBand, float fdB); // 0 low, 1 middle, 2 high
    void SetEQLevel(float fdB);
    void SetDistortionType(long lType);
    void SetDrive(float f); // 0 to 1; 0: off
    void SetTone(float fdB);
    void SetChain(long lChain);
    void SetReverb(bool bOn, long lMode, float fIntensity); // %
    void SetReverbBehind(bool b);
    void SetCabinet(long lType);

    COrganExpression m_Expression;
    CWah m_Wah;
    CLeslie m_Rotary;

private:
    enum EEffect : char { kEQ, kWah, kDistortion };

    void ShareReverb();
    void Run(EEffect e, float* pInOut);
    void Reverberate(CVovorVerb& room, float** ppInOut, long lChannels);

    CProcData& m_ProcData;
    const long m_lOutputs;
    CBiquadChain m_EQ;
    CVariDistortion m_Distortion;
    CTubePowerAmp m_Tubes;
    CVovorVerb m_ReverbBefore, m_ReverbBehind;
    CAirReverb m_Air; // before or behind the speaker
    long m_lChain = 0, m_lDistortion = 0;
    long m_lReverb = kAir;
    float m_fReverb = 0.0f; // %
    bool m_bReverb = false, m_bReverbBehind = false, m_bRotary = true;
};
}
