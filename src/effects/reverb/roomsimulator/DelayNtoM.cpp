/*
 * Stores all inputs in delay lines, then reads each output from its tap, scaled by a gliding
 * level. SetTap only notes a wish: Process starts a fade to it once no other fade runs, while
 * Reset takes it over at once. m_uNow is the write position that all lines share.
 */
#include "effects/reverb/roomsimulator/DelayNtoM.h"
#include "effects/reverb/roomsimulator/RoomSettings.h"

inline namespace vxdsp {

DelayNtoM::DelayNtoM(float fFs, long lInputs, long lOutputs, float fLongestMs)
    : m_fFs(fFs), m_vLines(size_t(lInputs)), m_vTaps(size_t(lOutputs))
{
    // One frame more than the truncated length, as SetTap rounds.
    for (size_t i = 0; i < m_vLines.size(); ++i)
        m_vLines[i].Allocate(long(0.001f * fLongestMs * fFs) + 1, i);
    const long lGlide = CGlide::Frames(20.0f, fFs);
    for (TTap& tap : m_vTaps) {
        tap.m_Share = CGlide(lGlide, 1.0f);
        tap.m_Level = CGlide(lGlide);
    }
}

void DelayNtoM::SetTap(long lOutput, long lInput, float fMs)
{
    const long lLongest = m_vLines.empty() ? 0 : m_vLines[0].MaxDelay();
    m_vTaps[lOutput].m_Wanted = { lInput, std::clamp(std::lround(0.001f * fMs * m_fFs), 0L, lLongest) };
}

void DelayNtoM::SetLevel(long lOutput, float fLevel) { m_vTaps[lOutput].m_Level.Set(fLevel); }

void DelayNtoM::Reset()
{
    for (CReverbLine<float>& line : m_vLines)
        line.Begin(m_uNow);
    for (TTap& tap : m_vTaps) {
        tap.m_To = tap.m_Wanted;
        tap.m_Share.JumpTo(1.0f);
        tap.m_Level.Jump();
    }
}

void DelayNtoM::TickleMemory() const
{
    for (const CReverbLine<float>& line : m_vLines)
        line.TickleMemory();
}

// May answer a pointer into a line and leave pScratch untouched, so callers must use the result. A
// negative input becomes a huge size_t and so matches no line.
const float* DelayNtoM::Read(const TPlace& place, float* pScratch, long lFrames) const
{
    if (size_t(place.m_lInput) < m_vLines.size())
        return m_vLines[place.m_lInput].Read(m_uNow, place.m_lDelay);
    std::fill_n(pScratch, lFrames, 0.0f);
    if (place.m_lInput == TRoomOutput::kAllInputs)
        for (const CReverbLine<float>& line : m_vLines) {
            const float* const p = line.Read(m_uNow, place.m_lDelay);
            for (long i = 0; i < lFrames; ++i)
                pScratch[i] += p[i] / float(m_vLines.size());
        }
    return pScratch;
}

void DelayNtoM::Process(const float* const* ppIn, float* const* ppOut, long lFrames)
{
    // Every input is stored before an output is written: they may share buffers.
    for (size_t i = 0; i < m_vLines.size(); ++i)
        m_vLines[i].Write(m_uNow, ppIn[i], lFrames);
    for (size_t o = 0; o < m_vTaps.size(); ++o) {
        TTap& tap = m_vTaps[o];
        // Wishes made during a fade wait for its end, and only the newest is kept.
        if (!tap.m_Share.Moves() && tap.m_Wanted != tap.m_To) { // one change at a time
            tap.m_From = tap.m_To;
            tap.m_To = tap.m_Wanted;
            tap.m_Share.JumpTo(0.0f);
        }
        // Both glides advance even for a silent output, so its fade goes on unheard.
        const TRamp share = tap.m_Share.To(1.0f, lFrames), level = tap.m_Level.Next(lFrames);
        if (level.Is(0.0f)) {
            std::fill_n(ppOut[o], lFrames, 0.0f);
            continue;
        }
        float aNew[kMaxFrames], aOld[kMaxFrames];
        const float* pNew = Read(tap.m_To, aNew, lFrames);
        if (!share.Is(1.0f)) {
            share.Mix(Read(tap.m_From, aOld, lFrames), pNew, aNew, lFrames);
            pNew = aNew;
        }
        level.Scale(pNew, ppOut[o], lFrames);
    }
    m_uNow += size_t(lFrames);
}
}
