#pragma once
#include "dsp/oscillators/NoiseGen.h"
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongRamp.h"
#include "effects/remix/SweptFilters.h"
#include "framework/Source.h"

inline namespace vxdsp {

// Chops the sound in time with the song, and filtered noise with it while the song plays
class CLiveRemixerFX_Gater final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Gater(TRemixStage& stage);

    void SetRate(float f) { m_Ramp.SetDuration(f); }
    void SetDepth(float f) { m_Closed.Set(1.0f - f); }
    void SetPulsewidth(float f) { m_Edge.Set(0.9f - 1.8f * f); } // 1: open nearly all the time
    void SetNoiseLevel(float f);                                 // 0: none; above, -60 to 0 dB
    void SetNoiseCutoff(float f) { m_NoiseCutoff.SetValue(f, false); }
    void SetNoiseMute(bool b);

private:
    void FXStart() override;
    void FXProcess() override;

    CSongRamp m_Ramp;
    CGlide m_Closed, m_Edge, m_NoiseLevel;
    float m_fNoiseLevel = 0.0f;
    bool m_bNoiseMuted = true; // until the song plays
    CSource m_NoiseCutoff;
    CAlignedBuffer<float> m_vGate, m_vCutoff;
    std::vector<CNoiseGen> m_vNoises;
    CSweptFilters m_NoiseFilters;
};
}
