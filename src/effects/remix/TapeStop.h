#pragma once
#include "effects/remix/LiveRemixerFX.h"

inline namespace vxdsp {

// A tape machine that is switched off: the input gets slower, lower and softer, until it stands still after a note
class CLiveRemixerFX_TapeStop final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_TapeStop(TRemixStage& stage);

    void SetStopRate(float fNotes) { m_dNotes = fNotes > 0.0f ? double(fNotes) : 1.0; } // that many in a whole note
    void TickleMemory() override { m_Memory.TickleMemory(); }

private:
    long FXWaits(long lFrames) override;
    void FXStart() override;
    void FXProcess() override;

    CSoundMemory m_Memory;
    double m_dNotes = 1.0;
    double m_dSpeed = 1.0, m_dPosition = 0.0;
    double m_aPosition[TRemixStage::kMaxFrames];
    float m_aLoudness[TRemixStage::kMaxFrames];
};
}
