/*
 * Plays a note backwards by reading the memory along a falling line: frame t plays frame m_lLast -
 * t. FXStart picks the note, PlanPass works out the line for one pass, and Turn replaces it when a
 * pass ends or the song jumps. FXProcess stores the input before it reads any of it, then builds
 * the block in pieces and fades from the old line to the new one.
 */
#include "effects/remix/Reverse.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CLiveRemixerFX_Reverse::CLiveRemixerFX_Reverse(TRemixStage& stage)
    : CLiveRemixerFX(stage, true), m_Memory(stage.m_lChannels, stage.m_Before.Size()),
      m_lJoin(CGlide::Frames(5.0f, stage.m_fFs)), m_Mix(CGlide::Frames(20.0f, stage.m_fFs), 1.0f),
      m_vBefore(size_t(TRemixStage::kMaxFrames))
{}

void CLiveRemixerFX_Reverse::SetRate(float fNotes)
{
    if (fNotes > 0.0f)
        m_dNotes = double(fNotes);
}

long CLiveRemixerFX_Reverse::FXWaits(long)
{
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const CLiveRemixerLFObank::TPass note = song.PassAt(song.TicksOfNote(m_dNotes), m_Stage.Now());
    return song.IsForNext(note, song.kHandsEarly) ? note.m_lTo - m_Stage.Now() : 0; // a wrong note would stay
}

void CLiveRemixerFX_Reverse::FXStart()
{
    const long lNow = m_Stage.Now();
    m_Passes.Start(m_Stage.m_Song, m_dNotes, lNow);
    // If the sound isn't known from there on: the next note
    m_lStart = m_Passes.From() < KnowsFrom(m_Memory) ? m_Passes.To() : m_Passes.From();
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const double dPeriod = 48.0 * song.TicksOf(CLiveRemixerLFObank::kWhole), dNote = song.TicksOfNote(m_dNotes);
    const CLiveRemixerLFObank::TPass period = song.PassAt(dPeriod, m_lStart);
    const double dShare = double(m_lStart - period.m_lFrom) / double(period.m_lTo - period.m_lFrom);
    // Rounded to a whole number of notes, so that Turn can find the same place for another length.
    m_dStartTicks = std::round(dShare * dPeriod / dNote) * dNote;
    // In a song that gets slower a pass reaches back to before the note
    Remember(m_Memory, m_lStart - long(0.25f * m_Stage.m_fFs));
    // If the note is still to come, the turning point falls on the end of this pass, so the rest
    // of it is plain input.
    PlanPass();
    m_lJoinLeft = 0;
    m_bElsewhere = false;
    m_Mix.Jump();
}

// A pass plays the note from its last frame back to its first one. Frames that are still to come are heard as they come
// in.
void CLiveRemixerFX_Reverse::PlanPass()
{
    // With note and pass both at 1000 to 1099, m_lLast is 2099 and the turn is at 1050, which
    // plays 1049, a frame that is already in. One pass later they are 2199 and 1100, so that pass
    // runs backwards from its start.
    m_lLast = m_Passes.From() + m_lStart + m_Passes.Frames() - 1;
    m_lForwardTo = (m_lLast + 1) / 2;
}

void CLiveRemixerFX_Reverse::Turn(long lFrame)
{
    const bool bForwards = lFrame <= m_lForwardTo;
    // Needs the old plan, so it comes before PlanPass. After plain input the old way has no
    // falling line yet; this one turns round at lFrame.
    m_lLastBefore = bForwards ? 2 * lFrame - 1 : m_lLast;
    const double dStart = m_dStartTicks / m_Stage.m_Song.TicksOfNote(m_dNotes);
    // A quarter that began 5 quarters into the period gives 5 / 2 = 2.5 for half notes, so their
    // lines are shifted by 0.5.
    m_Passes.Start(m_Stage.m_Song, m_dNotes, lFrame, dStart - std::floor(dStart));
    PlanPass();
    m_lJoinLeft = bForwards && lFrame <= m_lForwardTo ? 0 : m_lJoin;
}

void CLiveRemixerFX_Reverse::ReadBackwards(long c, long lFrom, long lFrames, float* pOut) const
{
    m_Memory.Read(c, lFrom - lFrames + 1, lFrames, pOut);
    std::reverse(pOut, pOut + lFrames);
}

void CLiveRemixerFX_Reverse::FXProcess()
{
    const long lNow = m_Stage.Now(), lFrames = m_Stage.Frames();
    m_Memory.Write(m_Stage.m_vpIn.data(), lFrames);
    // Another note begins with the next pass
    m_bElsewhere = !m_Passes.Follow(m_Stage.m_Song) || m_bElsewhere;
    if (m_bElsewhere && m_lJoinLeft == 0) {
        Turn(lNow);
        m_bElsewhere = false;
    }

    for (long i = 0, n; i < lFrames; i += n) {
        const long lAt = lNow + i;
        if (lAt >= m_Passes.To() && m_lJoinLeft == 0) // one join at a time
            Turn(lAt);
        const bool bForwards = lAt < m_lForwardTo;
        // During a join the pass may already be over and To() - lAt no longer positive, so the
        // join limits the piece instead.
        n = std::min({ lFrames - i, m_lJoinLeft > 0 ? m_lJoinLeft : m_Passes.To() - lAt,
                       bForwards ? m_lForwardTo - lAt : lFrames });
        for (long c = 0; c < m_Stage.m_lChannels; ++c) {
            float* const pOut = m_Stage.Out(c) + i;
            if (bForwards)
                Vec::Copy(m_Stage.In(c) + i, pOut, Vec::TLen(n));
            else
                ReadBackwards(c, m_lLast - lAt, n, pOut);
            if (m_lJoinLeft == 0)
                continue;
            ReadBackwards(c, m_lLastBefore - lAt, n, m_vBefore.data());
            // With a join of 240 frames the old sound starts at 1; after a piece of 100 frames the
            // next one goes on at 140 / 240.
            const float fStep = 1.0f / float(m_lJoin), fOld = fStep * float(m_lJoinLeft);
            for (long k = 0; k < n; ++k)
                pOut[k] += (fOld - fStep * float(k)) * (m_vBefore[k] - pOut[k]);
        }
        m_lJoinLeft = std::max(m_lJoinLeft - n, 0L);
    }
    const TRamp mix = m_Mix.Next(lFrames);
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        mix.Mix(m_Stage.In(c), m_Stage.Out(c), m_Stage.Out(c), lFrames);
}
}
