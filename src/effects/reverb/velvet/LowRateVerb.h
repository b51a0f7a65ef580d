#pragma once
#include "dsp/spectral/Oversampler.h"
#include "effects/reverb/velvet/VelvetVerb.h"

inline namespace vxdsp {

// CVelvetVerb at about 24 kHz: darker, and far cheaper. A call takes up to CVelvetVerb::kMaxFrames frames.
class CLowRateVerb
{
public:
    explicit CLowRateVerb(float fFs);
    static long LatencyAt(float fFs); // frames

    void Set(const CVelvetVerb::TSettings& settings) { m_Verb.Set(settings); }
    void SetFreeze(bool bFreeze) { m_Verb.SetFreeze(bFreeze); }
    void Reset();
    void TickleMemory() const { m_Verb.TickleMemory(); }
    void Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames); // in place too

private:
    static constexpr long kMaxFactor = 8, kMaxFrames = CVelvetVerb::kMaxFrames + kMaxFactor;

    const long m_lFactor;
    COversampler m_Rate;
    CVelvetVerb m_Verb;
    // Input frames that don't fill one at the low rate yet, and output frames that are ready: one less than m_lFactor
    // in all
    long m_lWaiting = 0;
    float m_aaWaiting[2][kMaxFactor] = {}, m_aaReady[2][kMaxFactor + kMaxFrames] = {};
};
}
