#pragma once
#include "dsp/filters/BiquadChain.h"

inline namespace vxdsp {

// Processes a new recording in place: removes rumble below 30 Hz if kWithoutRumble is set, and changes the level.
// Interleaved mono or stereo; other sounds only get the gain. One thread at a time. For callers outside the library.
class VXDSPMusicRecDSP
{
public:
    enum EFlag { kWithoutRumble = 2 };

    VXDSPMusicRecDSP(float fFs, int iFlags);
    ~VXDSPMusicRecDSP();

    void Reset();
    void SetGaindB(float fDB);
    float GaindB() const;
    void Process(float* pSound, int iFrames, int iChannels);        // up to kMaxFrames
    void GWRecordingDSP(float* pSound, int iFrames, int iChannels); // any number

    static constexpr int kMaxFrames = 1024;

private:
    const bool m_bWithoutRumble;
    float m_fGainDb = 0.0f;
    CProcData m_ProcData;
    CBiquadChain m_Filter;
    float m_aChannels[2][kMaxFrames];
};
}
