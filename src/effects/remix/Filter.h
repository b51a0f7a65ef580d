#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include "effects/remix/BipolarCutoff.h"
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SweptFilters.h"

inline namespace vxdsp {

// One control from a low-pass over no filter to a high-pass, with state-variable filters or with those of an analog
// synthesizer, which can be driven
class CLiveRemixerFX_Filter final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Filter(TRemixStage& stage);

    void SetCutoff(float f); // below 0 low-pass, above high-pass
    void SetResonance(float f) { m_Sweep.SetResonance(f); }
    void SetMode(bool bAnalog);
    void SetDrive(float f) { m_Drive.SetValue(f, false); } // of the analog filters

private:
    enum ESort { kLow, kHigh, kAnalogLow, kAnalogHigh, kNumSorts };

    void FXStart() override;
    void FXProcess() override;
    void Choose();
    void Restart(int iSort);
    void Run(int iSort);

    float m_fCutoff = 0.0f;
    bool m_bAnalog = false;
    CBipolarCutoff m_Sweep;
    CSource m_Drive;
    CAlignedBuffer<float> m_vDrive;
    CSweptFilters m_LowPasses, m_HighPasses;
    std::vector<std::unique_ptr<CMMFilterType>> m_avAnalog[2]; // low-passes, high-passes
    std::vector<CAlignedBuffer<float>> m_vFiltered;
    std::vector<float*> m_vpFiltered;
    CGlide m_Dry, m_aLevels[kNumSorts];
    bool m_abRuns[kNumSorts] = {};
};
}
