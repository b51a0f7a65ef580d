#pragma once
#include "dsp/glide/Glide.h"
#include "effects/modulation/ChannelLanes.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include <vector>

inline namespace vxdsp {

// The core of the phasers: first-order allpasses in series whose common frequency sweeps with every sample, in a loop
// with an optional band limit and soft clipper. Four channels run side by side. Whatever is set glides.
class CPhaserStages
{
public:
    static constexpr long kMaxStages = 12;

    CPhaserStages(float fFs, long lChannels);

    // Hz, at positions 0 and 1; each stage turns the phase by 90 degrees at about half this frequency
    void SetSweep(float fStart, float fStop, bool bExponential);
    void SetStages(long lStages);                  // 1 to 12
    void SetFeedback(float f) { m_fFeedback = f; } // 0 to 1; an odd number of stages inverts it
    void SetWarmth(bool b) { m_bWarmth = b; }
    void SetBandLimit(bool b) { m_bBandLimit = b; } // of the feedback
    void SetLowCut(float fHz) { m_fLowCut = FilterWeight(fHz < 0.04535f * m_fFs ? fHz : 0.04535f * m_fFs); }
    void SetHighCut(float fHz) { m_fHighCut = FilterWeight(fHz); }
    void Reset(); // settings from before take effect at once

    // All buffers hold groups of four channels, each lFrames long. pPosition: the sweep's position, from 0 to 1. pWet
    // may be pIn; it is in phase with the input at low frequencies.
    void Process(const TFloat4* pIn, const TFloat4* pPosition, TFloat4* pWet, long lFrames);
    long GetNumGroups() const { return long(m_vGroups.size()); }

private:
    struct TGroup
    {
        TFloat4 m_avStage[kMaxStages] = {};
        TFloat4 m_vLast = {}, m_vHigh = {}, m_vLow = {};
    };
    struct TControls
    {
        TRamp m_Feedback, m_Start, m_Stop, m_LogStart, m_LogStop, m_Exponential, m_Warmth, m_BandLimit, m_LowCut,
            m_HighCut, m_Fade;
    };
    float FilterWeight(float fHz) const;
    float LoopGain() const;
    template <bool kMoves, bool kExponential>
    void Run(TGroup& group, const TControls& c, const TFloat4* pIn, const TFloat4* pPosition, TFloat4* pWet,
             long lFrames) const;

    float m_fFs;
    std::vector<TGroup> m_vGroups;
    float m_fStart = 600.0f, m_fStop = 6000.0f, m_fFeedback = 0.0f, m_fLowCut = 1.0f, m_fHighCut = 1.0f;
    bool m_bExponential = false, m_bWarmth = false, m_bBandLimit = false, m_bStarts = true;
    long m_lStages = 4, m_lPlaying = 4, m_lNext = 4; // while the last two differ, they cross-fade
    CGlide m_Feedback, m_Start, m_Stop, m_LogStart, m_LogStop, m_Exponential, m_Warmth, m_BandLimit, m_LowCut,
        m_HighCut, m_Fade;
};

// Mixes the phased sound with the channels; a mix below 0 inverts it
void MixPhased(const TRamp& mix, const TFloat4* pWet, CChannelLanes& channels, long lFrames);
}
