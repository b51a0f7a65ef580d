#pragma once
#include "effects/remix/BipolarCutoff.h"
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SweptFilters.h"

inline namespace vxdsp {

// Rounds the samples to few steps and adds the rounding error, low-passed or high-passed, to the sound
class CLiveRemixerFX_BitCrusher final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_BitCrusher(TRemixStage& stage);

    void SetCrush(float f) { m_Bits.Set(24.0f / (24.0f * f + 1.0f)); }
    void SetCutoff(float f); // up to 0 low-pass, above high-pass
    void SetResonance(float f) { m_Sweep.SetResonance(f); }

private:
    void FXStart() override;
    void FXProcess() override;

    CGlide m_Bits, m_Low, m_High;
    CBipolarCutoff m_Sweep;
    CAlignedBuffer<float> m_vSteps;
    std::vector<CAlignedBuffer<float>> m_vError;
    std::vector<float*> m_vpError;
    CSweptFilters m_LowPasses, m_HighPasses;
};
}
