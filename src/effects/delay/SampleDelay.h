#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Delays every channel by whole samples of its own: to align them, or to look ahead. A new delay cross-fades. Belongs
// to the audio thread.
class CSampleDelay : public CBasicFX
{
public:
    // bMonoInput: all channels hear input 0. lLongest: samples.
    CSampleDelay(float fFs, bool bMonoInput, long lChannels, long lLongest);

    void Coefficients(long lChannel, float fSamples); // rounded; a channel that isn't there is ignored
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override; // pOut may be pIn
    using CBasicFX::Core;
    long RegionGate() const; // frames that sound after the input has ended

private:
    std::vector<CFadingDelay> m_vDelays;
};
}
