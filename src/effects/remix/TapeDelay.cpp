/*
 * Turns a note of the song into an echo time and decides in each block whether the tape freezes.
 * The setters only store values and mark the change; FXProcess hands them to the tape before it
 * computes the next block. FXStart erases the tape and restarts the count of frames on which
 * freezing depends.
 */
#include "effects/remix/TapeDelay.h"
#include <utility>

inline namespace vxdsp {

static constexpr float kFreezes = 0.9f; // above this feedback

CLiveRemixerFX_TapeDelay::CLiveRemixerFX_TapeDelay(TRemixStage& stage)
    : CLiveRemixerFX(stage, false),
      m_Tape(stage.m_fFs, stage.m_lChannels, stage.kMaxFrames, CTapeDelay::EFeedbackLaw::Soft)
{
    m_Settings.m_fDry = 100.0f;
    m_Settings.m_fHighCut = 8000.0f;
    m_Settings.m_fClip = -9.0f;
}

void CLiveRemixerFX_TapeDelay::SetMix(float f)
{
    m_Settings.m_fWet = 100.0f * f;
    m_bChanged = true;
}

void CLiveRemixerFX_TapeDelay::SetFeedback(float f)
{
    m_fFeedback = f;
    m_Settings.m_fFeedback = 70.0f * f;
    m_bNewFeedback = m_bChanged = true;
}

void CLiveRemixerFX_TapeDelay::FXStart()
{
    m_Tape.EraseTape();
    m_Tape.Reset();
    m_lFills = 0;
    m_Settings.m_bFreeze = false;
    m_bChanged = true;
}

void CLiveRemixerFX_TapeDelay::FXProcess()
{
    constexpr double kLongestMs = 5000.0;
    double dMs = 1000.0 * m_Stage.m_Song.FramesOfNote(m_dNotes) / double(m_Stage.m_fFs);
    while (dMs > kLongestMs) // half the time is still in time with the song
        dMs *= 0.5;
    // The tape doesn't freeze before it has gone round twice. Then it stays frozen, and follows a new time slowly.
    const bool bFull = double(m_lFills) >= 0.002 * dMs * double(m_Stage.m_fFs);
    // The flag is cleared even if the tape is full. At 500 ms and 48000 Hz it is full after 48000
    // frames; new feedback before that restarts the count.
    if (std::exchange(m_bNewFeedback, false) && !bFull)
        m_lFills = 0;
    m_lFills += m_Stage.Frames();
    // The state of the block before keeps the tape frozen when a longer time raises the count that
    // bFull asks for.
    const bool bFreeze = (bFull || m_Settings.m_bFreeze) && m_fFeedback > kFreezes;
    if (m_bChanged || float(dMs) != m_Settings.m_fTime || bFreeze != m_Settings.m_bFreeze) {
        m_bChanged = false;
        m_Settings.m_fTime = float(dMs);
        m_Settings.m_bFreeze = bFreeze;
        m_Settings.m_fSmoothing = bFreeze ? 2000.0f : 10.0f;
        m_Settings.m_fFastest = bFreeze ? 0.1f : CTapeDelay::TSettings().m_fFastest;
        m_Settings.m_bJumps = !bFreeze;
        m_Tape.Set(m_Settings);
    }
    TProcessInfo info(m_Stage.Now(), m_Stage.Frames(), m_Stage.m_vpIn.data(), m_Stage.m_vpOut.data());
    m_Tape.Process(&info);
}
}
