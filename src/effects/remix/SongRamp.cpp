/*
 * Chooses the run the ramp follows and starts one fade at a time.
 */
#include "effects/remix/SongRamp.h"

inline namespace vxdsp {

void CSongRamp::Follow(CLiveRemixerLFObank const& song)
{
    // A jump leaves an offset other than 0, so m_Now differs from next and fades like a new
    // period.
    m_Now.m_dOffset -= song.Jump();
    m_Before.m_dOffset -= song.Jump();
    const TRun next{ song.TicksOf(m_eDuration), 0.0 };
    if (m_Now.m_dTicks == 0.0) {
        m_Now = next;
        m_Fade.JumpTo(1.0f);
    } else if (m_Now != next && !m_Fade.Moves()) {
        m_Before = m_Now;
        m_Now = next;
        m_Fade.JumpTo(0.0f);
    }
}
}
