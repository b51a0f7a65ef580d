#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SweptFilters.h"
#include "framework/Source.h"

// Rounds the samples to few steps and adds what that changes, low-passed or high-passed, to the sound
class CLiveRemixerFX_BitCrusher final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_BitCrusher(TRemixStage& stage);

    void SetCrush(float f) { m_Bits.Set(24.0f / (24.0f * f + 1.0f)); }
    void SetCutoff(float f); // up to 0 low-pass, above high-pass
    void SetResonance(float f) { m_Resonance.SetValue(f, false); }

private:
    void FXStart() override;
    void FXProcess() override;

    CGlide m_Bits, m_Low, m_High;
    CSource m_LowCutoff, m_HighCutoff, m_Resonance;
    CAlignedBuffer<float> m_vLowCutoff, m_vHighCutoff, m_vResonance;
    CAlignedBuffer<float> m_vSteps;
    std::vector<CAlignedBuffer<float>> m_vError;
    std::vector<float*> m_vpError;
    CSweptFilters m_LowPasses, m_HighPasses;
};
