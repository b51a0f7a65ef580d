#pragma once
#include "dsp/filters/CombFilter.h"
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongRamp.h"

inline namespace vxdsp {

// A comb filter whose frequency swings in time with the song, from the set frequency upwards
class CLiveRemixerFX_Flanger final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Flanger(TRemixStage& stage);

    void SetFrequency(float f) { m_Frequency.Set(f); } // 0 to 1: 20 Hz to 20 kHz
    void SetDepth(float f) { m_Depth.Set(f); }
    void SetRate(float f) { m_Ramp.SetDuration(f); }
    void SetMix(float f);
    void SetFeedback(float f);

private:
    void FXStart() override;
    void FXProcess() override;

    CSongRamp m_Ramp;
    CGlide m_Frequency, m_Depth;
    CAlignedBuffer<float> m_vTuning;
    std::vector<CCombFilter> m_vCombs;
};
}
