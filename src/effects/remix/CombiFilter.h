#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "effects/remix/LiveRemixerFX.h"
#include "framework/Source.h"
#include <array>

// One control from a low-pass over no filter to a high-pass, with state-variable filters or with those of an analog
// synthesizer, which can be driven
class CLiveRemixerFX_Filter final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Filter(TRemixStage& stage);

    void SetCutoff(float f); // below 0 low-pass, above high-pass
    void SetResonance(float f) { m_Resonance.SetValue(f, false); }
    void SetMode(bool bAnalog);
    void SetDrive(float f); // of the analog ones

private:
    enum ESort { kLow, kHigh, kAnalogLow, kAnalogHigh, kNumSorts };

    void FXStart() override;
    void FXProcess() override;
    void Choose();
    CGen& Filter(int iSort, long c) { return *m_aavpFilters[size_t(iSort)][size_t(c)]; }

    float m_fCutoff = 0.0f;
    bool m_bAnalog = false;
    CSource m_LowCutoff, m_HighCutoff, m_Resonance;
    CAlignedBuffer<float> m_vLowCutoff, m_vHighCutoff, m_vResonance, m_vFiltered;
    std::array<std::vector<std::unique_ptr<CGen>>, kNumSorts> m_aavpFilters;
    std::vector<CMMFilterType*> m_vpAnalog;
    CGlide m_Dry, m_aLevels[kNumSorts];
    bool m_abRuns[kNumSorts] = {};
};
