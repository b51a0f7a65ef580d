#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongRamp.h"
#include "effects/remix/SweptFilters.h"
#include "framework/Source.h"

inline namespace vxdsp {

// A low-pass whose cutoff swings in time with the song, up or down from the set cutoff
class CLiveRemixerFX_AutoFilter final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_AutoFilter(TRemixStage& stage);

    void SetCutoff(float f) { m_Cutoff.SetValue(f, false); }
    void SetResonance(float f) { m_Resonance.SetValue(f, false); }
    void SetRate(float f) { m_Ramp.SetDuration(f); }
    void SetDepth(float f) { m_Depth.SetValue(f, false); } // -1 to 1

private:
    void FXStart() override;
    void FXProcess() override;

    CProcData m_ProcData; // shorter control blocks than the other effects have, for fast sweeps
    CSongRamp m_Ramp;
    CSource m_Cutoff, m_Depth, m_Resonance;
    CAlignedBuffer<float> m_vRamp, m_vCutoff, m_vDepth, m_vResonance;
    CSweptFilters m_Filters;
};
}
