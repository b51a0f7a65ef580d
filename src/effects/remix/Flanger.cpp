/*
 * Runs one comb filter per channel, all tuned by the same curve. In each block the song's ramp is
 * written to m_vTuning, then scaled by the depth and raised by the frequency in place, and only
 * then the combs read it.
 */
#include "effects/remix/Flanger.h"
#include <cmath>

inline namespace vxdsp {

CLiveRemixerFX_Flanger::CLiveRemixerFX_Flanger(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Ramp(stage.m_fFs), m_Frequency(CGlide::Frames(100.0f, stage.m_fFs)),
      m_Depth(CGlide::Frames(50.0f, stage.m_fFs)), m_vTuning(size_t(stage.kMaxFrames))
{
    // Keeps the combs from being moved while more are added.
    m_vCombs.reserve(size_t(stage.m_lChannels));
    for (long c = 0; c < stage.m_lChannels; ++c) {
        CCombFilter& comb = m_vCombs.emplace_back(stage.m_ProcData);
        comb.SetInput(0, stage.In(c));
        comb.SetOutput(0, stage.Out(c));
        comb.SetModulation(0, m_vTuning.data());
    }
}

void CLiveRemixerFX_Flanger::SetMix(float f)
{
    for (CCombFilter& comb : m_vCombs)
        comb.SetMix(f);
}
void CLiveRemixerFX_Flanger::SetFeedback(float f)
{
    for (CCombFilter& comb : m_vCombs)
        comb.SetFeedback(0.99f * f); // at 1 it would never end
}

void CLiveRemixerFX_Flanger::FXStart()
{
    m_Ramp.Reset();
    m_Frequency.Jump();
    m_Depth.Jump();
    for (CCombFilter& comb : m_vCombs)
        comb.Reset();
}

void CLiveRemixerFX_Flanger::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    const TRamp frequency = m_Frequency.Next(lFrames), depth = m_Depth.Next(lFrames);
    m_Ramp.WriteAbsolute(m_Stage.m_Song, m_vTuning.data(), lFrames);
    for (long i = 0; i < lFrames; ++i) {
        float& f = m_vTuning[i];
        // A negative depth acts like a positive one: frequency 0.3, depth -0.5 and ramp 0.8 give
        // 0.7. Sums above 1 stay at 1.
        f = std::min(f * std::abs(depth.At(i)) + frequency.At(i), 1.0f);
    }
    for (CCombFilter& comb : m_vCombs)
        comb.Process();
}
}
