#include "effects/remix/SongRamp.h"

void CSongRamp::Write(CLiveRemixerLFObank const& song, float* pOut, long lFrames)
{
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
    song.WriteRamp(m_Now.m_dTicks, m_Now.m_dOffset, pOut, 0, lFrames);
    const TRamp fade = m_Fade.To(1.0f, lFrames);
    if (fade.Is(1.0f))
        return;
    constexpr long kPiece = 64;
    for (long lDone = 0; lDone < std::min(fade.m_lMoving, lFrames); lDone += kPiece) {
        float aBefore[kPiece];
        const long n = std::min(lFrames - lDone, kPiece);
        song.WriteRamp(m_Before.m_dTicks, m_Before.m_dOffset, aBefore, lDone, n);
        for (long i = 0; i < n; ++i)
            pOut[lDone + i] = aBefore[i] + fade.At(lDone + i) * (pOut[lDone + i] - aBefore[i]);
    }
}
