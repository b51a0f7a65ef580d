#pragma once
#include "dsp/glide/Glide.h"
#include "effects/distortion/MBWaveShaperFX.h"
#include "params/ParamTable.h"

inline namespace vxdsp {

// The output stage of the vintage equalisers: saturation in three bands with three characters, or none. Works in place.
// The saturator only runs while it is heard.
class COutputDrive
{
public:
    enum EMode : long { kSilky, kPunchy, kSmooth, kOff };
    static constexpr TParamEntry kModes[] = { { "Silky (Tube EQ)", kSilky, "Silky" },
                                              { "Punchy (Graphic EQ)", kPunchy, "Punchy" },
                                              { "Smooth (Console EQ)", kSmooth, "Smooth" },
                                              { "Off", kOff } };

    COutputDrive(float fFs, long lChannels, long lMaxFrames);

    // Designs the filters between the bands, which takes longer than everything else. On any thread, but one at a time.
    void DesignCrossovers(long lMode, bool bLinear);

    // No sound comes out until one of these has been called
    void SetMode(long lMode); // modes above kOff count as kOff
    void SetDrive(float f)    // 0 to 1
    {
        m_fDrive = 127.0f * f;
        Apply();
    }
    void SetVolume(float fDB)
    {
        m_fVolume = fDB;
        Apply();
    }
    void Apply();

    void Reset();
    void Process(TProcessInfo* pInfo); // works on the outputs
    static long DelayAt(float fFs, long lMode, bool bLinear)
    {
        return lMode < kOff ? CMBWaveShaperFX::DelayAt(fFs, !bLinear, true) : 0;
    }

private:
    CMBWaveShaperFX m_Saturator;
    long m_lChannels, m_lMode = kSilky;
    float m_fDrive = 0.0f, m_fVolume = 0.0f; // 0 to 127, dB
    CGlide m_Input, m_Driven, m_Clean;       // gains
    std::vector<CAlignedBuffer<float>> m_vClean;
    long m_lFilled = 0; // frames that the saturator has got since its reset
};
}
