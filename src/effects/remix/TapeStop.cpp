#include "effects/remix/TapeStop.h"
#include <cmath>

inline namespace vxdsp {

static constexpr long kHeadLate = 3; // frames that interpolation needs behind the head

// Until the tape stands, it plays half of the sound that comes in; the slowest note lasts two whole ones
CLiveRemixerFX_TapeStop::CLiveRemixerFX_TapeStop(TRemixStage& stage)
    : CLiveRemixerFX(stage, true, 1.0f, 10.0f),
      m_Memory(stage.m_lChannels, long(0.55 * CLiveRemixerLFObank::kLongestNote * double(stage.m_fFs)))
{}

// A switch shortly before a line of the song is meant for the line
long CLiveRemixerFX_TapeStop::FXWaits(long)
{
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const CLiveRemixerLFObank::TPass sixteenth = song.PassAt(song.TicksOf(CLiveRemixerLFObank::k16th), m_Stage.Now());
    return song.IsPlaying() && song.IsForNext(sixteenth) ? sixteenth.m_lTo - m_Stage.Now() : 0;
}

void CLiveRemixerFX_TapeStop::FXStart()
{
    const long lNow = m_Stage.Now();
    Remember(m_Memory, lNow - 2 * kHeadLate);
    m_dSpeed = 1.0;
    m_dPosition = double(lNow - kHeadLate);
}

void CLiveRemixerFX_TapeStop::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    m_Memory.Write(m_Stage.m_vpIn.data(), lFrames);

    // The speed moves from 1 towards -9: after a tenth of the way the tape stands
    constexpr double kTarget = -9.0;
    const double dWeight = -std::expm1(std::log(0.9) / m_Stage.m_Song.FramesOfNote(m_dNotes));
    for (long i = 0; i < lFrames; ++i) {
        m_aPosition[i] = m_dPosition;
        m_aLoudness[i] = float(std::sqrt(m_dSpeed));
        m_dSpeed = std::max(m_dSpeed + dWeight * (kTarget - m_dSpeed), 0.0);
        m_dPosition += m_dSpeed;
    }
    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float* const pOut = m_Stage.Out(c);
        m_Memory.ReadBetween(c, m_aPosition, lFrames, pOut);
        for (long i = 0; i < lFrames; ++i)
            pOut[i] *= m_aLoudness[i];
    }
}
}
