#include "effects/remix/Repeater.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr float kLeadInNotes = 32.0f; // each pass fades for this note, or for all of a shorter one
static constexpr long kTolerance = 2;        // frames between two ways to compute the same line

// Room for a whole note that begins up to a whole note from now, and for the lead-ins before now
CLiveRemixerFX_Repeater::CLiveRemixerFX_Repeater(TRemixStage& stage)
    : CLiveRemixerFX(stage, true),
      m_Memory(stage.m_lChannels, long(2.2 * CLiveRemixerLFObank::kLongestNote * double(stage.m_fFs))),
      m_Fade(CGlide::Frames(20.0f, stage.m_fFs), 1.0f), m_Wet(CGlide::Frames(20.0f, stage.m_fFs), 1.0f),
      m_Dry(CGlide::Frames(20.0f, stage.m_fFs)), m_vBefore(stage.m_vOut), m_LeadIn(size_t(TRemixStage::kMaxFrames))
{}

// In the middle both are at -3 dB
void CLiveRemixerFX_Repeater::SetMix(float fMix)
{
    const auto curve = [](float x) { return x < 0.5f ? 1.41421356f * x : 0.41421356f + 0.58578644f * x; };
    m_Wet.Set(curve(fMix));
    m_Dry.Set(curve(1.0f - fMix));
}

void CLiveRemixerFX_Repeater::SetRate(float fNotes)
{
    for (size_t i = 0; i < kNumNotes; ++i)
        if (kNotes[i].m_fNotes == fNotes)
            m_uNote = i;
}

// Waits for a line that is about to come: until then there is nothing to repeat. Effects that come in on the same line
// do so together, in their order.
long CLiveRemixerFX_Repeater::FXWaits(long)
{
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const double dGrid = song.TicksOfNote(double(kNotes[m_uNote].m_fGrid));
    const CLiveRemixerLFObank::TPass grid = song.PassAt(dGrid, m_Stage.Now());
    return song.IsForNext(grid, song.kHandsEarly) ? grid.m_lTo - m_Stage.Now() : 0;
}

void CLiveRemixerFX_Repeater::FXStart()
{
    CLiveRemixerLFObank const& song = m_Stage.m_Song;
    const long lNow = song.Now();
    long lFirst = lNow;
    for (size_t i = 0; i < kNumNotes; ++i) {
        TNote const& note = kNotes[i];
        const CLiveRemixerLFObank::TPass grid = song.PassAt(song.TicksOfNote(double(note.m_fGrid)), lNow);
        // Right at the border the line before counts: hosts send automation for a line on time or somewhat early
        const bool bNext = float(grid.m_lTo - lNow + kTolerance) < note.m_fSnap * float(grid.m_lTo - grid.m_lFrom);
        m_alStarts[i] = bNext || grid.m_lFrom < KnowsFrom(m_Memory) ? grid.m_lTo : grid.m_lFrom;
        lFirst = std::min(lFirst, m_alStarts[i]);
    }
    const long lLeadIn = long(song.FramesOfNote(double(kLeadInNotes))) + 1;
    Remember(m_Memory, lFirst - 3 * lLeadIn); // three, because it grows when the song gets slower
    m_Loop = MakeLoop();
    m_bElsewhere = false;
    m_Fade.JumpTo(1.0f);
    m_Wet.Jump();
    m_Dry.Jump();
}

CLiveRemixerFX_Repeater::TLoop CLiveRemixerFX_Repeater::MakeLoop() const
{
    TLoop loop;
    loop.m_uNote = m_uNote;
    loop.m_lStart = m_alStarts[m_uNote];
    loop.m_Passes.Start(m_Stage.m_Song, double(kNotes[m_uNote].m_fNotes), m_Stage.Now());
    loop.m_bWaits = loop.m_lStart > loop.m_Passes.From() + kTolerance;
    if (!loop.m_bWaits) // nothing may be read before it has come in
        loop.m_lStart = std::min(loop.m_lStart, loop.m_Passes.From());
    if (m_Stage.Now() >= loop.m_Passes.To() - LeadIn(loop))
        loop.m_lLeadIn = LeadIn(loop);
    return loop;
}

long CLiveRemixerFX_Repeater::LeadIn(TLoop const& loop)
{
    const float fShare = std::min(kNotes[loop.m_uNote].m_fNotes / kLeadInNotes, 1.0f);
    return std::max(long(fShare * float(loop.m_Passes.Frames())), 1L);
}

void CLiveRemixerFX_Repeater::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    m_Memory.Write(m_Stage.m_vpIn.data(), lFrames);

    m_bElsewhere = !m_Loop.m_Passes.Follow(m_Stage.m_Song, LeadIn(m_Loop)) || m_bElsewhere;
    if ((m_bElsewhere || m_Loop.m_uNote != m_uNote) && !m_Fade.Moves()) {
        m_Before = m_Loop;
        m_Loop = MakeLoop();
        m_bElsewhere = false;
        m_Fade.JumpTo(0.0f);
    }
    Play(m_Loop, !m_bElsewhere, m_Stage.m_vOut);
    const TRamp fade = m_Fade.To(1.0f, lFrames), wet = m_Wet.Next(lFrames), dry = m_Dry.Next(lFrames);
    if (!fade.Is(1.0f))
        Play(m_Before, false, m_vBefore);
    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float* const pOut = m_Stage.Out(c);
        fade.Mix(m_vBefore[c].data(), pOut, pOut, lFrames);
        wet.Scale(pOut, pOut, lFrames);
        dry.Add(m_Stage.In(c), pOut, lFrames);
    }
}

void CLiveRemixerFX_Repeater::Play(TLoop& loop, bool bInTime, std::vector<CAlignedBuffer<float>>& vOut)
{
    const long lNow = m_Stage.Now(), lFrames = m_Stage.Frames();
    for (long i = 0, n; i < lFrames; i += n) {
        const long lAt = lNow + i;
        if (lAt >= loop.m_Passes.To()) {
            loop.m_lLeadIn = 0;
            if (!bInTime)
                loop.m_Passes.RunOn();
            else if (!loop.m_Passes.Next(m_Stage.m_Song))
                m_bElsewhere = true;
            if (loop.m_bWaits && lAt >= loop.m_lStart - kTolerance) {
                loop.m_bWaits = false;
                loop.m_lStart = lAt;
            }
        }
        const long lTo = loop.m_Passes.To();
        n = std::min(lFrames - i, lTo - lAt);
        if (loop.m_bWaits) { // plays the input
            for (size_t c = 0; c < vOut.size(); ++c)
                Vec::Copy(m_Stage.In(long(c)) + i, vOut[c].data() + i, Vec::TLen(n));
            continue;
        }
        if (const long lBefore = lTo - LeadIn(loop) - lAt; lBefore > 0)
            n = std::min(n, lBefore);
        else if (loop.m_lLeadIn == 0)
            loop.m_lLeadIn = lTo - lAt;
        for (size_t c = 0; c < vOut.size(); ++c) {
            float* const pOut = vOut[c].data() + i;
            m_Memory.Read(long(c), loop.m_lStart + lAt - loop.m_Passes.From(), n, pOut);
            if (loop.m_lLeadIn == 0)
                continue;
            m_Memory.Read(long(c), loop.m_lStart - (lTo - lAt), n, m_LeadIn.data());
            const float fStep = 1.0f / float(loop.m_lLeadIn), fShare = float(lTo - lAt) * fStep;
            for (long k = 0; k < n; ++k)
                pOut[k] = m_LeadIn[k] + (fShare - fStep * float(k)) * (pOut[k] - m_LeadIn[k]);
        }
    }
}
}
