#pragma once
#include "dsp/FiniteSound.h"
#include "dsp/glide/Glide.h"
#include "framework/ProcessInfo.h"

inline namespace vxdsp {

// Fades the input in when devices begin anew: filters that start in the middle of a tone click
class CSoftStart
{
public:
    explicit CSoftStart(float fFs) : m_Level(CGlide::Frames(10.0f, fFs), 1.0f) {}

    void Begin() { m_Level.JumpTo(0.0f); }
    void Skip() { m_Level.JumpTo(1.0f); }

    // Copies the block's inputs to its outputs, fading in if necessary, and answers the outputs. Damaged samples (NaN,
    // infinite) become silence, because they would go on in the filters.
    float* const* Inputs(const TProcessInfo& info, long lChannels)
    {
        const TRamp level = m_Level.To(1.0f, info.m_lFrames);
        for (long c = 0; c < lChannels; ++c) {
            CopyFinite(info.m_ppInputs[c], info.m_ppOutputs[c], info.m_lFrames);
            level.Scale(info.m_ppOutputs[c], info.m_ppOutputs[c], info.m_lFrames);
        }
        return info.m_ppOutputs;
    }

private:
    CGlide m_Level;
};
}
