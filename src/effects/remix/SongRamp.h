#pragma once
#include "dsp/glide/Glide.h"
#include "effects/remix/LiveRemixerLFObank.h"
#include <algorithm>

// Falls from +1 to -1 in time with the song, over and over. Another period, or a jump of the song, fades in.
class CSongRamp
{
public:
    explicit CSongRamp(float fFs) : m_Fade(CGlide::Frames(50.0f, fFs), 1.0f) {}

    void SetDuration(float f) // one of CLiveRemixerLFObank's
    {
        m_eDuration = CLiveRemixerLFObank::Duration(std::clamp(int(f), 0, CLiveRemixerLFObank::kNumDurations - 1));
    }
    void Reset() { m_Now.m_dTicks = 0.0; } // nothing to fade from
    void Write(CLiveRemixerLFObank const& song, float* pOut, long lFrames);

private:
    struct TRun
    {
        double m_dTicks = 0.0, m_dOffset = 0.0; // a run that began before a jump doesn't see it
        bool operator==(TRun const&) const = default;
    };
    CLiveRemixerLFObank::Duration m_eDuration = CLiveRemixerLFObank::k8Bars;
    TRun m_Now, m_Before;
    CGlide m_Fade;
};
