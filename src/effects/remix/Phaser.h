/*
 * Joins a ramp that follows the song to a phaser: setters go straight to either part, and each
 * block passes from the ramp through a shared buffer.
 */
#pragma once
#include "effects/modulation/Phaser.h"
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongRamp.h"

inline namespace vxdsp {

// A phaser that sweeps in time with the song
class CLiveRemixerFX_Phaser final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Phaser(TRemixStage& stage);

    void SetRate(float f) { m_Ramp.SetDuration(f); }
    void SetMix(float f) { m_Phaser.SetMix(f); }
    void SetFeedback(float f) { m_Phaser.SetFeedback(f); }

private:
    void FXStart() override;
    void FXProcess() override;

    CSongRamp m_Ramp;
    // The phaser holds its address, so don't resize it.
    CAlignedBuffer<float> m_vSweep;
    CPhaser m_Phaser;
};
}
