/*
 * Plays a song-locked phaser by filling one sweep buffer from the song position in every block and
 * then letting the phaser, wired once to the stage's channels and that buffer, process them.
 */
#include "effects/remix/Phaser.h"

inline namespace vxdsp {

CLiveRemixerFX_Phaser::CLiveRemixerFX_Phaser(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Ramp(stage.m_fFs), m_vSweep(size_t(stage.kMaxFrames)),
      m_Phaser(stage.m_ProcData, int(stage.m_lChannels))
{
    for (long c = 0; c < stage.m_lChannels; ++c) {
        m_Phaser.SetInput(c, stage.In(c));
        m_Phaser.SetOutput(c, stage.Out(c));
    }
    m_Phaser.SetModulation(-1, m_vSweep.data());
    m_Phaser.SetSweepStart(600.0f);
    m_Phaser.SetSweepStop(6000.0f);
    m_Phaser.SetOrder(4);
    m_Phaser.SetFeedbackLowCut(200.0f);
    m_Phaser.SetFeedbackHiCut(4000.0f);
}

void CLiveRemixerFX_Phaser::FXStart()
{
    m_Ramp.Reset();
    m_Phaser.Reset();
}

void CLiveRemixerFX_Phaser::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    // The sweep has to be there first, because Process takes its modulation from this buffer.
    m_Ramp.WriteAbsolute(m_Stage.m_Song, m_vSweep.data(), lFrames);
    m_Phaser.Process();
}
}
