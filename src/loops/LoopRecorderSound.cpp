// What the recorder plays and records
#include "loops/LoopRecorderFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

// Plays the loop and mixes the input into it. Render cuts a block into pieces at the end of a pass
// and where the punch-out has yet to write. For each piece it sounds what is stored, records, lets
// the punch-out write and then moves the position, in this order. The tail is added last, over the
// finished block. Positions count in playing direction; Read and Write turn them round for a
// reversed loop. m_aMix and m_aMoved are scratch buffers that these methods share, so their
// content lasts for one step only.
inline namespace vxdsp {

static constexpr float kHeard = 0.00316f; // -50 dB: a layer that is never louder is no take
using TChannels = std::array<float*, CLoopBuffers::kMaxChannels>;

// lOffset may be negative, as in RecordMissed. Entries beyond lChannels stay null.
static TChannels From(float* const* pp, long lChannels, long lOffset)
{
    TChannels ap = {};
    for (size_t c = 0; c < size_t(lChannels); ++c)
        ap[c] = pp[c] + lOffset;
    return ap;
}

// Reads from a loop of lLoop frames, forwards or backwards
static void Read(CLoopStream const& sound, long lLoop, bool bReversed, long lPosition, float* const* ppTo, long lFrames,
                 long lChannels)
{
    // Backwards, the block is mirrored in the loop: with 1000 frames, position 100 and 50 frames
    // to read, it takes frames 850 to 899 and reverses them, so 899 comes first.
    sound.Read(bReversed ? lLoop - lPosition - lFrames : lPosition, ppTo, lFrames);
    for (long c = 0; bReversed && c < lChannels; ++c)
        Vec::Reverse(ppTo[c], Vec::TLen(lFrames));
}

// Reverses ppFrom in place for a reversed loop, so the caller can't use its buffer afterwards.
// False if the stream could not be written.
static bool Write(CLoopStream& sound, long lLoop, bool bReversed, long lPosition, float* const* ppFrom, long lFrames,
                  long lChannels)
{
    for (long c = 0; bReversed && c < lChannels; ++c)
        Vec::Reverse(ppFrom[c], Vec::TLen(lFrames));
    return sound.Write(bReversed ? lLoop - lPosition - lFrames : lPosition, ppFrom, lFrames);
}

void CLoopRecorderFX::ReadLoop(TRecordedLoop const& loop, long lPosition, float* const* ppTo, long lFrames,
                               long lChannels)
{
    Read(loop.m_Sound, loop.m_lFrames, loop.m_bReversed, lPosition, ppTo, lFrames, lChannels);
}

// The cross-fade at the end of a pass that leaves frames out: share of the later position, from 0 to 1
float CLoopRecorderFX::ShareMoved(long lPosition) const
{
    // With m_lShort at 240, a position 60 frames before the end of the pass gives 1 - 60 / 240 =
    // 0.75, which ShortFade then shapes. More than 240 frames before the end it is clamped to 0.
    return ShortFade(std::clamp(1.0f - float(m_lPassFrames - lPosition) / float(m_lShort), 0.0f, 1.0f));
}

// Reads within one pass, with this cross-fade
void CLoopRecorderFX::ReadPass(TRecordedLoop const& loop, long lPosition, float* const* ppTo, long lFrames)
{
    ReadLoop(loop, lPosition, ppTo, lFrames, m_lChannels);
    const long lOut = LeftOut(loop), lFrom = FirstMoving(lPosition);
    if (lOut == 0 || lFrom >= lFrames)
        return;
    // ppTo must not be m_aMoved, which is overwritten here. That is why Sound reads the fading
    // loop into m_aMix.
    const TChannels apMoved{ m_aMoved[0].data(), m_aMoved[1].data() };
    ReadLoop(loop, lPosition + lFrom + lOut, apMoved.data(), lFrames - lFrom, m_lChannels);
    for (size_t c = 0; c < size_t(m_lChannels); ++c)
        for (long i = lFrom; i < lFrames; ++i)
            ppTo[c][i] += ShareMoved(lPosition + i) * (apMoved[c][i - lFrom] - ppTo[c][i]);
}

// Renders the loop from lPosition on, within one pass, with a cleared loop that still fades out. Answers the frames
// that are left of this fade-out.
long CLoopRecorderFX::Sound(long lPosition, float* const* ppTo, long lFrames, long lFadeOutLeft)
{
    ReadPass(m_Loop, lPosition, ppTo, lFrames);
    const long n = std::min(lFrames, lFadeOutLeft);
    if (n < 1)
        return 0;
    const TChannels apOld{ m_aMix[0].data(), m_aMix[1].data() };
    ReadPass(m_Fading, lPosition, apOld.data(), n);
    const float fStep = 1.0f / float(m_lFadeOutLength);
    for (size_t c = 0; c < size_t(m_lChannels); ++c)
        for (long i = 0; i < n; ++i) {
            // The gain is squared: halfway through the fade-out g is 0.5, and the old loop sounds
            // at 0.25.
            const float g = float(lFadeOutLeft - i) * fStep;
            ppTo[c][i] += g * g * apOld[c][i];
        }
    return lFadeOutLeft - n;
}

// ppOut is written before ppIn is read, so the two must not share memory.
void CLoopRecorderFX::Render(float* const* ppIn, float* const* ppOut, long lFrames)
{
    if (lFrames < 1)
        return;
    if (isPlaying()) {
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, m_lPassFrames - m_lPosition);
            // With the position at 100 and the punch-out at 150, n is at most 50. The punch-out
            // then writes 150 to 199 before the next piece reads them.
            if (m_PunchOut.m_lLeft > 0 && m_PunchOut.m_lPosition > m_lPosition) // the sound there isn't written yet
                n = std::min(n, m_PunchOut.m_lPosition - m_lPosition);
            m_lFadeOutLeft = Sound(m_lPosition, From(ppOut, m_lChannels, lDone).data(), n, m_lFadeOutLeft);
            const TChannels apIn = From(ppIn, m_lChannels, lDone);
            if (IsTaking())
                Record(apIn.data(), n);
            RenderPunchOut(apIn.data(), n);
            m_lPosition += n;
            // EndPass has to leave the position below m_lPassFrames, or the next n would be 0 and
            // the loop would never end.
            if (m_lPosition >= m_lPassFrames)
                EndPass();
        }
        m_lSinceStart += lFrames;
        // Comes before RenderTail, so that the fade-in doesn't dampen the tail of what sounded
        // before.
        RenderAntiClickStartingFadeIn(ppOut, lFrames, 0);
    } else {
        for (long c = 0; c < m_lChannels; ++c)
            Vec::Clear(ppOut[c], Vec::TLen(lFrames));
        // A punch-out goes on while the loop is stopped, as it keeps its own position.
        RenderPunchOut(ppIn, lFrames);
    }
    RenderTail(ppOut, lFrames);
}

void CLoopRecorderFX::Record(float* const* ppIn, long lFrames)
{
    const TChannels apMix{ m_aMix[0].data(), m_aMix[1].data() };
    // The piece that reaches the end of the pass also fills the frames left out behind it. With
    // 256 frames and lOut at 10, 266 are written, the last 10 from input frames 246 to 255.
    const long lOut = LeftOut(m_Loop), lWritten = lFrames + (m_lPosition + lFrames == m_lPassFrames ? lOut : 0);
    if (m_Loop.m_Sound.IsEmpty())
        m_lHole = m_lPassFrames;
    // Has to follow the check for an empty loop, and that check has to precede Write. A pass of
    // 1000 frames in pieces of 256 leaves 744, 488, 232, then 0.
    m_lHole = std::max(m_lHole - lFrames, 0L);
    ReadLoop(m_Loop, m_lPosition, apMix.data(), lWritten, m_lChannels);
    const long lFade = std::min(m_lRecordFadeLeft, lFrames);
    const auto level = [this](long i) {
        return ShortFade(std::min(float(m_lShort - m_lRecordFadeLeft + i) / float(m_lShort), 1.0f));
    };
    for (size_t c = 0; c < size_t(m_lChannels); ++c) {
        for (long i = 0; i < lFade; ++i)
            apMix[c][i] += level(i) * ppIn[c][i];
        Vec::Add(apMix[c] + lFade, ppIn[c] + lFade, apMix[c] + lFade, Vec::TLen(lFrames - lFade));
        // Mirrors the cross-fade of ReadPass: towards the end of the pass, input moves to the
        // place lOut frames later. i - lOut can be negative, so earlier input must lie in front of
        // ppIn.
        for (long i = lOut > 0 ? FirstMoving(m_lPosition) : lFrames; i < lFrames; ++i)
            apMix[c][i] += level(i) * ShareMoved(m_lPosition + i) * (ppIn[c][i - lOut] - ppIn[c][i]);
        for (long i = lFrames; i < lWritten; ++i)
            apMix[c][i] += level(i) * ppIn[c][i - lOut];
        m_bHeard = m_bHeard || Vec::MaxMagnitude(ppIn[c], Vec::TLen(lFrames)) > kHeard;
    }
    // Only now, since level() counts from the old value.
    m_lRecordFadeLeft -= lFade;
    m_lTaken += lFrames;
    if (!Write(m_Loop.m_Sound, m_Loop.m_lFrames, m_Loop.m_bReversed, m_lPosition, apMix.data(), lWritten, m_lChannels))
        m_bOutOfMemory = true;
    Changed();
}

// Records the input since the point at which recording should have begun
void CLoopRecorderFX::RecordMissed(float* const* ppIn)
{
    // Never goes back beyond the start of the pass: with 300 frames missed at position 200, 200
    // are recorded. Record doesn't move the position, so it is set back and restored here.
    const long n = std::min(m_lMissed, m_lPosition);
    if (n < 1)
        return;
    m_lPosition -= n;
    Record(From(ppIn, m_lChannels, -n).data(), n);
    m_lPosition += n;
}

void CLoopRecorderFX::RenderPunchOut(float* const* ppIn, long lFrames)
{
    TPunchOut& p = m_PunchOut;
    if (p.m_lLeft < 1)
        return;
    const TChannels apMix{ m_aMix[0].data(), m_aMix[1].data() };
    for (long lDone = 0, n; lDone < lFrames && p.m_lLeft > 0; lDone += n) {
        if (p.m_lPosition >= m_Loop.m_lFrames)
            p.m_lPosition = 0;
        n = std::min({ lFrames - lDone, p.m_lLeft, m_Loop.m_lFrames - p.m_lPosition });
        Read(*p.m_pSound, m_Loop.m_lFrames, p.m_bReversed, p.m_lPosition, apMix.data(), n, m_lChannels);
        for (size_t c = 0; c < size_t(m_lChannels); ++c)
            for (long i = 0; i < n; ++i) {
                // Full level until m_lLeft falls to m_lLength: with 1000 left and a length of 240,
                // the fade begins after 760 frames. At a seam the stored sound gives way by the
                // same share; otherwise the input is added to it.
                const float g = ShortFade(std::min(float(p.m_lLeft - i) / float(p.m_lLength), 1.0f));
                apMix[c][i] = (p.m_bSeam ? 1.0f - g : 1.0f) * apMix[c][i] + g * p.m_fLevel * ppIn[c][lDone + i];
            }
        Write(*p.m_pSound, m_Loop.m_lFrames, p.m_bReversed, p.m_lPosition, apMix.data(), n, m_lChannels);
        p.m_lPosition += n;
        p.m_lLeft -= n;
    }
    // The punch-out may be writing into another sound than the loop's; then there is nothing to
    // publish or commit.
    if (p.m_pSound != &m_Loop.m_Sound)
        return;
    Changed();
    if (p.m_lLeft == 0 && !IsTaking())
        Commit();
}

// What sounds now fades out over 5 ms, whatever comes next. A fade-out that was on its way ends with it.
void CLoopRecorderFX::TakeTail()
{
    if (!isPlaying())
        return;
    TChannels apNew = {};
    for (size_t c = 0; c < size_t(m_lChannels); ++c) {
        float* const p = m_aTail[c].data();
        // Moves the unplayed rest to the front: with m_lShort at 240 and 100 left, frames 140 to
        // 239 go to 0 to 99 and the others are cleared. The second half of the buffer takes the
        // new sound.
        std::copy(p + m_lShort - m_lTailLeft, p + m_lShort, p);
        std::fill(p + m_lTailLeft, p + m_lShort, 0.0f);
        apNew[c] = p + m_lShort;
    }
    long lFadeOut = m_lFadeOutLeft;
    // Renders ahead with a local position, so call this before the loop or its position changes.
    for (long lDone = 0, lPosition = m_lPosition, n; lDone < m_lShort; lDone += n) {
        n = std::min(m_lShort - lDone, m_lPassFrames - lPosition);
        lFadeOut = Sound(lPosition, From(apNew.data(), m_lChannels, lDone).data(), n, lFadeOut);
        lPosition = (lPosition + n) % m_lPassFrames;
    }
    RenderAntiClickStartingFadeIn(apNew.data(), m_lShort, 0);
    for (size_t c = 0; c < size_t(m_lChannels); ++c)
        for (long i = 0; i < m_lShort; ++i)
            m_aTail[c][i] = ShortFade(float(m_lShort - i) / float(m_lShort)) * (m_aTail[c][i] + apNew[c][i]);
    m_lTailLeft = m_lShort;
    // The rest of the fading loop is part of the tail now and would otherwise sound twice.
    m_lFadeOutLeft = 0;
}

void CLoopRecorderFX::RenderTail(float* const* ppOut, long lFrames)
{
    const long n = std::min(m_lTailLeft, lFrames);
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Add(ppOut[c], m_aTail[c].data() + m_lShort - m_lTailLeft, ppOut[c], Vec::TLen(n));
    m_lTailLeft -= n;
}

// In a copy of the loop, a recording that still goes on fades out at its present end
void CLoopRecorderFX::EndHere(TRecordedLoop& loop)
{
    // Near the start of the loop the fade is shorter: an end at frame 100 leaves 100 frames, and
    // at 0 nothing happens.
    const long lEnd = m_PunchOut.FillsUp() ? m_PunchOut.m_lPosition : m_lPosition, n = std::min(m_lShort, lEnd),
               lFrom = lEnd - n;
    const TChannels apMix{ m_aMix[0].data(), m_aMix[1].data() }, apBefore{ m_aMoved[0].data(), m_aMoved[1].data() };
    ReadLoop(loop, lFrom, apMix.data(), n, m_lChannels);
    if (m_lTake >= 0)
        Read(m_aTakes[m_lTake % kTakes], loop.m_lFrames, loop.m_bReversed, lFrom, apBefore.data(), n, m_lChannels);
    for (size_t c = 0; c < size_t(m_lChannels); ++c)
        for (long i = 0; i < n; ++i) {
            // Fades to the stored take, or to silence if there is none.
            const float fBefore = m_lTake >= 0 ? apBefore[c][i] : 0.0f;
            apMix[c][i] = fBefore + ShortFade(float(n - i) / float(n)) * (apMix[c][i] - fBefore);
        }
    Write(loop.m_Sound, loop.m_lFrames, loop.m_bReversed, lFrom, apMix.data(), n, m_lChannels);
}

// Updates the shown state, and hands out the loop for saving. Its blocks are shared then, and copied before more is
// recorded into them, so while recording that happens only once a second.
void CLoopRecorderFX::Publish(long lFrames)
{
    if (m_lFadeOutLeft == 0 && !m_Fading.m_Sound.IsEmpty())
        m_Fading.m_Sound.Clear();
    const bool bLoop = m_lLength != 0 && !m_Loop.m_Sound.IsEmpty();
    m_lShownPosition = m_lPosition;
    // The remainder measures the distance around the loop: position 10 and song position 990 in a
    // cycle of 1000 are 20 frames apart, not 980.
    m_bWhereSongIs = bLoop && isPlaying() &&
                     std::abs(std::remainder(double(m_lPosition) - SongPosition(lFrames), Cycle())) < double(m_lShort);
    m_lShownCycle = bLoop ? m_Loop.m_lFrames.Get() : std::lround(FramesPerBeat() * double(looperLength()));
    m_dShownTempo = bLoop ? TempoOf(m_lLength, Cycle()) : m_eSyncMode == kSyncOff ? m_dTempo : HostTempo();
    // Counts without changes too, so the first change after a quiet second is published at once.
    m_lSincePublished += lFrames;
    const bool bFillsUp = m_PunchOut.FillsUp(), bRecords = m_eMode == kLooperRecording || bFillsUp;
    if (!m_bChanged.load(std::memory_order_relaxed) || (m_PunchOut.m_lLeft > 0 && !bFillsUp) ||
        (bRecords && double(m_lSincePublished) < double(m_fFs)))
        return;
    m_lSincePublished = 0;
    m_Loop.m_lBeats = m_lLength;
    // Before the first take has set a length, the loop reaches as far as the position.
    if (m_lLength == 0)
        m_Loop.m_lFrames = m_lPosition;
    m_Loop.m_uVersion = ++m_uVersions;
    if (bRecords) {
        m_Unfinished = m_Loop;
        // Works on the copy, so the loop that is being recorded keeps its full level.
        EndHere(m_Unfinished);
        m_Loops.Publish(m_Unfinished);
        m_Unfinished.m_Sound.Clear();
    } else {
        m_Loops.Publish(m_Loop);
    }
    m_bChanged.store(false, std::memory_order_release);
    if (m_iImport.load(std::memory_order_relaxed) == kNoImport)
        m_bHasSound = !m_Loop.m_Sound.IsEmpty();
    m_bWaveformChanged = true;
}
}
