#pragma once
#include "instruments/glint1/MiniFMBackplane.h"

inline namespace vxdsp {

// The small FM synthesizer: a modulator with ten waves moves the phases of two sines
class CMiniFM : public CSynth
{
public:
    CMiniFM(float fFs, CBasicFXHost* pHost, long lMaxFrames); // stereo

    void Set(TMiniFMSettings const& settings);

private:
    static constexpr long kMaxFrames = 512;
    CMiniFMBackplane& Backplane() { return static_cast<CMiniFMBackplane&>(*m_pBackplane); }
    void SetVoices(long lVoices, bool bUnison);

    long m_lVoices = -1;
    bool m_bUnison = false;
};
}
