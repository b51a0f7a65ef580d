#pragma once
#include "dsp/glide/Glide.h"
#include "effects/remix/LiveRemixerLFObank.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Falls from +1 to -1 in time with the song, over and over. Shapes made of it must be equal at +1 and -1, where the
// ramp starts again. A new period, or a jump of the song, fades in.
class CSongRamp
{
public:
    explicit CSongRamp(float fFs) : m_Fade(CGlide::Frames(50.0f, fFs), 1.0f) {}

    void SetDuration(float f) // a CLiveRemixerLFObank::Duration
    {
        m_eDuration = CLiveRemixerLFObank::Duration(std::clamp(int(f), 0, CLiveRemixerLFObank::kNumDurations - 1));
    }
    void Reset() { m_Now.m_dTicks = 0.0; } // nothing to fade from

    // Writes shape(ramp, frame)
    template <class F> void Write(CLiveRemixerLFObank const& song, float* pOut, long lFrames, F&& shape)
    {
        Follow(song);
        song.WriteRamp(m_Now.m_dTicks, m_Now.m_dOffset, pOut, 0, lFrames);
        for (long i = 0; i < lFrames; ++i)
            pOut[i] = shape(pOut[i], i);
        const TRamp fade = m_Fade.To(1.0f, lFrames);
        constexpr long kPiece = 64;
        for (long lDone = 0; lDone < std::min(fade.m_lMoving, lFrames); lDone += kPiece) {
            float aBefore[kPiece];
            const long n = std::min(lFrames - lDone, kPiece);
            song.WriteRamp(m_Before.m_dTicks, m_Before.m_dOffset, aBefore, lDone, n);
            for (long i = 0; i < n; ++i) {
                const float fBefore = shape(aBefore[i], lDone + i);
                pOut[lDone + i] = fBefore + fade.At(lDone + i) * (pOut[lDone + i] - fBefore);
            }
        }
    }
    void WriteAbsolute(CLiveRemixerLFObank const& song, float* pOut, long lFrames)
    {
        Write(song, pOut, lFrames, [](float x, long) { return std::abs(x); });
    }

private:
    struct TRun
    {
        double m_dTicks = 0.0, m_dOffset = 0.0; // m_dOffset: takes back jumps since the run began
        bool operator==(TRun const&) const = default;
    };
    void Follow(CLiveRemixerLFObank const& song);

    CLiveRemixerLFObank::Duration m_eDuration = CLiveRemixerLFObank::k8Bars;
    TRun m_Now, m_Before;
    CGlide m_Fade;
};
}
