/*
 * Records the input without a break and plays slices of it at the song's position in the loop.
 * OnProcess takes over new recordings and patterns, records the block, asks the clock for the
 * phase, lets Play cut the block into stretches that Render computes, and mixes the result with
 * the input. One reader plays the present slice, a second one the sound that is fading out, so
 * only one join can run at a time; other changes wait in m_bNews or m_bElsewhere. Frames are
 * counted in m_lNow, which recordings and readers share.
 */
#include "effects/remix/slicer/ChopshopFX.h"
#include "dsp/FiniteSound.h"
#include "effects/remix/slicer/SliceHandler.h"
#include "framework/Smoothing.h"
#include "platform/MusicalContext.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

namespace Chopshop {

// In frames: hosts round the song's position
static constexpr double kSameFrame = 2.0;
static constexpr float kFadeMs = 10.0f, kJoinMs = 5.0f, kSplitMs = 150.0f; // kSplitMs: to a new frequency

static std::vector<float*> Pointers(std::vector<CAlignedBuffer<float>>& vBuffers)
{
    std::vector<float*> vp;
    for (auto& buffer : vBuffers)
        vp.push_back(buffer.data());
    return vp;
}

ChopshopFX::ChopshopFX(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_Declick(0.5f, fFs), m_Clock(fFs),
      m_ProcData(kMaxFrames, fFs, 1L),
      m_Crossover(m_ProcData, lChannels, 2, MinimalPhaseCrossoverFilterTypes::eFourthOrder),
      m_Mix(CGlide::Frames(kFadeMs, fFs), 1.0f), m_Split(CGlide::Frames(kFadeMs, fFs)),
      m_Bypass(CGlide::Frames(kFadeMs, fFs))
{
    for (TBuffers* p : { &m_vLow, &m_vHigh, &m_vWet, &m_vLeavingWet })
        for (long c = 0; c < lChannels; ++c)
            p->emplace_back(size_t(kMaxFrames));
    for (long c = 0; c < lChannels; ++c) {
        m_Crossover.SetOutputForBand(c, 0, m_vLow[c].data());
        m_Crossover.SetOutputForBand(c, 1, m_vHigh[c].data());
    }
    m_vpWet = Pointers(m_vWet);
    m_vpLeaving = Pointers(m_vLeavingWet);
    // Room for the largest pattern is made here, so that TakeNews and Turn can copy slices on the
    // audio thread without allocating.
    m_vSlices.reserve(size_t(kMaxSlices));
    for (Pattern& pattern : m_aTurned)
        pattern.m_vSlices.reserve(size_t(kMaxSlices));
    m_dFramesPerQuarter = 60000.0 * double(fFs) / double(CMusicalContext(0, 0, fFs).lTempo);
    m_lRecordingFrames = FramesNeeded();
    m_pRecording = MakeRecording(m_lRecordingFrames);
    // Something must be published before the first block, because TakeNews dereferences what it
    // gets from m_Patterns.
    SetPatterns(TPatterns());
}

// The recording

std::unique_ptr<ChopshopFX::TRecording> ChopshopFX::MakeRecording(long lFrames) const
{
    auto p = std::make_unique<TRecording>();
    p->m_vLines.reserve(size_t(m_lNumInputs));
    for (long c = 0; c < m_lNumInputs; ++c)
        p->m_vLines.emplace_back(lFrames);
    return p;
}

// Two loops: one that comes in, and the one before it
long ChopshopFX::FramesNeeded() const
{
    const double dLoops = std::min(2.0 * double(m_fLongestLoop) * m_dFramesPerQuarter, 600.0 * double(m_fFs));
    // At least twelve seconds, then up to a power of two: at 48000 Hz a need of 576000 frames
    // becomes 1048576. Most changes of tempo therefore need no new recording.
    return long(std::bit_ceil((unsigned long)(std::max(dLoops + 2.0 * double(kMaxFrames), 12.0 * double(m_fFs)))));
}

void ChopshopFX::Update()
{
    // The new recording is made before the lock is taken. The old one is freed after the lock is
    // released, as pMade was declared first and so dies last; the audio thread doesn't miss its
    // try_lock because of an allocation.
    const long lNeeded = FramesNeeded();
    std::unique_ptr<TRecording> pMade;
    if (lNeeded > m_lRecordingFrames) {
        pMade = MakeRecording(lNeeded);
        m_lRecordingFrames = lNeeded;
    }
    const bool bMade = bool(pMade);
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // The one made earlier still waits for the audio thread. Without this return, the swap would
    // throw it away and put nothing in its place.
    if (!bMade && m_bHasNextRecording)
        return;
    m_pOtherRecording.swap(pMade); // gets the old one, which is no longer played
    m_bHasNextRecording = bMade;
}

void ChopshopFX::TakeRecording()
{
    // The new recording takes over once it reaches back as far as the present one. If it began at
    // frame 200000 and the present one holds 1048576 frames, that is at frame 1248576.
    const bool bTakesOver = m_bFillsNext && m_pNextRecording->m_lFrom <= std::max(m_lNow - m_pRecording->Frames(), 0L);
    if (!bTakesOver && !m_bHasNextRecording)
        return;
    // The audio thread never waits here: if the lock is taken, all stays as it is and the next
    // block tries again.
    const std::unique_lock<std::mutex> lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock())
        return;
    if (bTakesOver) {
        m_pRecording.swap(m_pNextRecording);
        m_bFillsNext = false;
    } else {
        m_pNextRecording.swap(m_pOtherRecording);
        m_pNextRecording->m_lFrom = m_lNow;
        m_bHasNextRecording = false;
        m_bFillsNext = true;
    }
}

void ChopshopFX::Record(TProcessInfo const* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp split = m_Split.Next(lFrames);
    m_bSplit = !split.Is(0.0f);
    if (m_bSplit) {
        for (long c = 0; c < m_lNumInputs; ++c)
            m_Crossover.SetInput(c, pInfo->m_ppInputs[c]);
        if (m_SplitFrequency.Step(SmoothingWeight(kSplitMs, m_fFs / float(lFrames))))
            m_Crossover.SetFrequencyForIdx(0, m_SplitFrequency.Freq());
        m_ProcData.BeginBlock(lFrames);
        m_Crossover.Process();
    }
    // What gets recorded is m_vHigh: the whole input, or the upper band when split. While the
    // split fades in, both bands grow as the plain input shrinks: at 0.5, m_vHigh is half input
    // and half upper band, and the lower band, which Mix adds later, is at half level.
    for (size_t c = 0; c < size_t(m_lNumInputs); ++c) {
        float *const pHigh = m_vHigh[c].data(), *const pLow = m_vLow[c].data();
        if (!m_bSplit) {
            CopyFinite(pInfo->m_ppInputs[c], pHigh, lFrames);
        } else {
            split.Mix(pInfo->m_ppInputs[c], pHigh, pHigh, lFrames);
            CopyFinite(pHigh, pHigh, lFrames);
            split.Scale(pLow, pLow, lFrames);
        }
        m_pRecording->m_vLines[c].WriteAtPosition(m_lNow, pHigh, lFrames);
        if (m_bFillsNext)
            m_pNextRecording->m_vLines[c].WriteAtPosition(m_lNow, pHigh, lFrames);
    }
    m_bInputOnly = !m_bSplit;
}

// The pattern

void ChopshopFX::SetPatterns(TPatterns const& patterns, uint32_t uTurns)
{
    float fLongest = 0.0f;
    for (Pattern const& pattern : patterns)
        fLongest = std::max(fLongest, pattern.m_fLoopLength);
    m_fLongestLoop = fLongest;
    m_Patterns.Publish(std::make_unique<TKnownPatterns const>(patterns, uTurns));
}

void ChopshopFX::SelectPattern(int iPattern)
{
    m_iPattern = std::clamp(iPattern, 0, kNumPatterns - 1);
    m_bNews = true;
}

void ChopshopFX::BeginTurns()
{
    // Equal counts mean that the published patterns contain every turn, so the song's own copies
    // can go. If the main thread has only seen 4 of 5 turns, the copies stay, or the fifth would
    // be lost.
    if (m_Patterns.TakeNew()->m_uTurns == m_uTurns)
        m_Turned.reset();
}

Pattern& ChopshopFX::Turn(int iPattern)
{
    Pattern& turned = m_aTurned[iPattern];
    // Only the first turn copies the published pattern; later ones build on what the song has
    // already changed.
    if (!m_Turned[size_t(iPattern)]) {
        Pattern const& pattern = m_Patterns.TakeNew()->m_aPatterns[iPattern];
        turned.m_vSlices = pattern.m_vSlices; // there is room for all
        turned.m_fLoopLength = pattern.m_fLoopLength;
        turned.m_fClickReduction = pattern.m_fClickReduction;
    }
    m_Turned.set(size_t(iPattern));
    return turned;
}

void ChopshopFX::HasTurned()
{
    for (size_t i = 0; i < m_aTurned.size(); ++i)
        if (m_Turned[i]) // the main thread may hear of it much later
            m_fLongestLoop = std::max(float(m_fLongestLoop), m_aTurned[i].m_fLoopLength);
    m_bNews = true;
    m_uTurns += 1;
}

void ChopshopFX::TakeNews()
{
    if (!m_bNews || m_lJoinLeft > 0) // one change at a time
        return;
    m_bNews = false;
    TKnownPatterns const& known = *m_Patterns.TakeNew();
    if (known.m_uTurns == m_uTurns)
        m_Turned.reset();
    // A pattern changed by the song goes before the published one. New click reduction alone takes
    // effect at once; other slices or another length make Play look for its place again, with a
    // join.
    Pattern const& pattern = (m_Turned[size_t(m_iPattern)] ? m_aTurned : known.m_aPatterns)[m_iPattern];
    m_Declick = TDeclick(pattern.m_fClickReduction, m_fFs);
    m_Reader.SetDeclick(m_Declick);
    if (pattern.m_vSlices == m_vSlices && pattern.m_fLoopLength == m_fQuarterNotes)
        return;
    m_vSlices = pattern.m_vSlices; // there is room for all
    m_fQuarterNotes = pattern.m_fLoopLength;
    m_bElsewhere = true;
}

long ChopshopFX::FramesToEnd() const
{
    // Rounded up, but an excess within the tolerance doesn't add a frame. The result may be zero
    // or less when the phase has passed the end; Play then goes on to the next slice.
    const double d = (EndOf(m_vSlices, size_t(m_lSlice)) - m_dPhase) * m_Clock.Frames();
    return long(std::ceil(d - LoopCalculator::kTolerance));
}

// bFollows: the slice before it has ended
void ChopshopFX::StartSlice(long lFrame, bool bFollows)
{
    Slice const& slice = m_vSlices[m_lSlice];
    // When the song lands inside a slice, its start is dated back, as if it had played all along:
    // at phase 0.3, a slice from 0.25 in a loop of 96000 frames began 4800 frames ago.
    const double dLoop = m_Clock.Frames(), dPassed = (m_dPhase - slice.m_dOutputTime) * dLoop;
    const long lNow = m_lNow + lFrame,
               lStart = bFollows ? lNow : lNow - std::max(long(dPassed + LoopCalculator::kTolerance), 0L);
    const CSliceReader before = m_Reader;
    m_Reader.Start(slice, m_Declick, EndOf(m_vSlices, size_t(m_lSlice)) - slice.m_dOutputTime, dLoop, lStart, lNow,
                   m_Tempos, m_bPlays && !bFollows);
    if (!m_bPlays)
        return;
    const bool bBegins = bFollows || dPassed < kSameFrame;
    if (bFollows) {
        m_Reader.KeepLevel(before);
        // A slice that follows needs no join if the one before fades out by itself, if both read
        // the same place to within a thousandth of a frame, or if the reader leads over on its
        // own.
        if (before.FadesOut() || std::abs(before.Position(lNow) - m_Reader.Position(lNow)) <= 1e-3 ||
            m_Reader.LeadOver(before))
            return;
    } else if (bBegins) { // the level at the end of the slice before, as in each round of the loop
        const size_t uLast = (size_t(m_lSlice) + m_vSlices.size() - 1) % m_vSlices.size();
        Slice const& last = m_vSlices[uLast];
        m_Reader.SetLevel(CVolumeEnvelope(last, EndOf(m_vSlices, uLast) - last.m_dOutputTime).Gain(1.0));
    }
    m_Leaving = before;
    // m_lReaderEnd is still the end of the old sound here; the callers set the new one after this
    // call, and must keep to that order.
    m_lLeavingEnd = m_lReaderEnd;
    m_bJoinsStart = !bFollows && bBegins;
    m_lJoin = m_lJoinLeft = m_bJoinsStart ? m_Declick.m_lFadeIn : CGlide::Frames(kJoinMs, m_fFs);
}

void ChopshopFX::FindSlice(double dPhase)
{
    m_dPhase = dPhase - std::floor(dPhase);
    // Searches from the back, so the slices must be sorted by output time, and there must be at
    // least one. A phase before the first slice also gives slice 0.
    m_lSlice = long(m_vSlices.size()) - 1;
    while (m_lSlice > 0 && m_dPhase < m_vSlices[m_lSlice].m_dOutputTime - LoopCalculator::kTolerance / m_Clock.Frames())
        --m_lSlice;
    // Too close to the end to be worth starting: in a loop of 96000 frames, phase 0.49999 is about
    // one frame before a slice at 0.5, so that slice is taken from its start.
    if (const double dEnd = EndOf(m_vSlices, size_t(m_lSlice)); (dEnd - m_dPhase) * m_Clock.Frames() < kSameFrame) {
        m_lSlice = (m_lSlice + 1) % long(m_vSlices.size());
        m_dPhase = m_vSlices[m_lSlice].m_dOutputTime;
    }
}

void ChopshopFX::NextSlice(long lFrame)
{
    // The leaving reader is still busy with a join, so the present slice plays on until that is
    // done. m_bElsewhere then makes Play find the slice that is due, and keeps it from resetting
    // the longer end.
    if (m_lJoinLeft > 0 && !m_Reader.FadesOut()) { // the next one may have to be joined too
        m_bElsewhere = true;
        m_lReaderEnd = m_lNow + lFrame + m_lJoinLeft;
        return;
    }
    m_lSlice = (m_lSlice + 1) % long(m_vSlices.size());
    if (m_bElsewhere)
        m_dPhase = m_vSlices[m_lSlice].m_dOutputTime;
    else if (m_lSlice == 0)
        m_dPhase -= 1.0;
    StartSlice(lFrame, true);
    // At least one frame, so that Play moves on even if the slice has no length.
    m_lReaderEnd = m_lNow + lFrame + std::max(FramesToEnd(), 1L);
}

// Frames for which a change waits: right before a slice it waits for the slice, whose first hit counts, unless the
// present sound ends earlier. 0: it doesn't wait.
long ChopshopFX::FramesToWait(long lNow) const
{
    // FindSlice has either left two frames or more to the end or moved to a slice's start, so a
    // wait is never confused with the 0 for none. At 48000 Hz a change 100 frames before the next
    // slice waits for it, as 5 ms are 240 frames.
    const long lToNext = FramesToEnd();
    const bool bBegins = (m_dPhase - m_vSlices[m_lSlice].m_dOutputTime) * m_Clock.Frames() < kSameFrame;
    return m_bPlays && !bBegins && lToNext < CGlide::Frames(kJoinMs, m_fFs) &&
                   double(lNow + lToNext - m_lReaderEnd) <= kSameFrame
               ? lToNext
               : 0;
}

// Plays a part of the block, at whose first frame the song has this phase
void ChopshopFX::Play(long lFrom, long lTo, double dPhase)
{
    // The song goes on, perhaps a little faster or slower than it said, or it has jumped
    constexpr double kStillTheSame = 0.003; // seconds
    // Rounding takes out whole loops: from 0.9995 to 0.0005 is a drift of 0.001, not -0.999. In a
    // loop of 96000 frames at 48000 Hz that makes 96 frames, below the limit of 144, so the phase
    // is only corrected.
    const double dStep = dPhase - m_dPhase, dDrift = dStep - std::round(dStep);
    if (std::abs(dDrift) * m_Clock.Frames() > kStillTheSame * double(m_fFs))
        m_bElsewhere = true;
    else if (!m_bElsewhere)
        m_dPhase += dDrift;

    for (long i = lFrom; i < lTo;) {
        long lWait = lTo - i;
        if (m_bElsewhere && m_lJoinLeft == 0) { // one change at a time; until then the slice goes on as it was
            FindSlice(dPhase + double(i - lFrom) / m_Clock.Frames());
            if (const long lToNext = FramesToWait(m_lNow + i)) {
                lWait = lToNext;
                m_lReaderEnd = std::max(m_lReaderEnd, m_lNow + i + lToNext);
            } else {
                StartSlice(i, false);
                // Set after StartSlice, which must still see whether anything played before: if
                // not, there is nothing to join with.
                m_bPlays = true;
                m_bElsewhere = false;
            }
        }
        if (!m_bElsewhere)
            m_lReaderEnd = m_lNow + i + FramesToEnd();
        const long lLeft = m_lReaderEnd - (m_lNow + i);
        if (lLeft <= 0) {
            NextSlice(i);
            continue;
        }
        // Each stretch ends where something changes: the part, the slice, the wait or the join.
        // Render can thus treat it as uniform.
        const long n = std::min({ lTo - i, lLeft, lWait, m_lJoinLeft > 0 ? m_lJoinLeft : lTo - i });
        Render(i, n);
        m_dPhase += double(n) / m_Clock.Frames();
        i += n;
    }
}

void ChopshopFX::Render(long lFrom, long lFrames)
{
    const long lNow = m_lNow + lFrom;
    // The reader would give back the input itself. As long as that holds for the whole unsplit
    // block, nothing is copied here and Mix passes the input on.
    if (m_lJoinLeft == 0 && m_Reader.IsInput(lNow, m_lReaderEnd, lFrames)) {
        for (size_t c = 0; c < m_vWet.size() && !m_bInputOnly; ++c)
            Vec::Copy(m_vHigh[c].data() + lFrom, m_vWet[c].data() + lFrom, Vec::TLen(lFrames));
        return;
    }
    if (m_bInputOnly) { // until now: the block's part before this has to be there as well
        m_bInputOnly = false;
        for (size_t c = 0; c < m_vWet.size(); ++c)
            Vec::Copy(m_vHigh[c].data(), m_vWet[c].data(), Vec::TLen(lFrom));
    }
    for (size_t c = 0; c < m_vWet.size(); ++c) {
        m_vpWet[c] = m_vWet[c].data() + lFrom;
        m_vpLeaving[c] = m_vLeavingWet[c].data();
    }
    m_Reader.Read(m_pRecording->m_vLines, lNow, m_lReaderEnd, lFrames, m_vpWet.data());
    if (m_lJoinLeft == 0)
        return;
    m_Leaving.Read(m_pRecording->m_vLines, lNow, m_lLeavingEnd, lFrames, m_vpLeaving.data());
    // With 60 of 240 frames left, the share of the new sound starts at 0.75. It carries on across
    // stretches and blocks because it is derived from m_lJoinLeft.
    const float fStep = 1.0f / float(m_lJoin), fShare = 1.0f - fStep * float(m_lJoinLeft);
    const bool bFadesIn = m_Reader.FadesIn(); // by itself
    for (size_t c = 0; c < m_vWet.size() && m_bJoinsStart; ++c)
        for (long i = 0; i < lFrames; ++i) {
            // An S-curve from 0 to 1: a quarter of the way gives 0.156. If the new slice fades in
            // by itself it is left alone and only the old sound is faded, or its first hit would
            // be weakened twice.
            const float f = fShare + fStep * float(i), g = f * f * (3.0f - 2.0f * f);
            m_vpWet[c][i] = bFadesIn ? m_vpWet[c][i] + (1.0f - g) * m_vpLeaving[c][i]
                                     : m_vpLeaving[c][i] + g * (m_vpWet[c][i] - m_vpLeaving[c][i]);
        }
    for (size_t c = 0; c < m_vWet.size() && !m_bJoinsStart; ++c)
        for (long i = 0; i < lFrames; ++i)
            m_vpWet[c][i] = m_vpLeaving[c][i] + (fShare + fStep * float(i + 1)) * (m_vpWet[c][i] - m_vpLeaving[c][i]);
    m_lJoinLeft -= lFrames;
}

void ChopshopFX::Mix(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // Both glides advance even when the input is passed on, so they don't lag behind when slices
    // are heard again.
    const TRamp mix = m_Mix.Next(lFrames), bypass = m_Bypass.To(m_bBypassed ? 1.0f : 0.0f, lFrames);
    for (size_t c = 0; c < size_t(m_lNumOutputs); ++c) {
        float *const pIn = pInfo->m_ppInputs[c], *const pOut = pInfo->m_ppOutputs[c], *const pWet = m_vWet[c].data();
        if (m_bInputOnly) {
            Vec::Copy(pIn, pOut, Vec::TLen(lFrames));
            continue;
        }
        // The mix works on the sliced band only; the lower band is added afterwards at its own
        // level, and the bypass fades between that sum and the untouched input.
        mix.Mix(m_vHigh[c].data(), pWet, pWet, lFrames);
        if (m_bSplit)
            Vec::Add(pWet, m_vLow[c].data(), pWet, Vec::TLen(lFrames));
        bypass.Mix(pWet, pIn, pOut, lFrames);
    }
}

long ChopshopFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (lFrames < 1)
        return lFrames;
    if (lFrames > CFilterGlide::kMaxFrames && m_bSplit && m_SplitFrequency.Moves()) {
        ProcessPieces(pInfo, CFilterGlide::kMaxFrames);
        return lFrames;
    }
    // TakeNews acts only at the start of a block. With 100 frames of the join left in a block of
    // 512, cutting there starts the change at frame 100 instead of 512.
    if (m_bNews && m_lJoinLeft > 0 && m_lJoinLeft < lFrames) { // a waiting change begins right after the join
        ProcessPieces(pInfo, lFrames, m_lJoinLeft);
        return lFrames;
    }
    // The order matters: the recordings change before the block is written to them, the pattern's
    // length is known before the clock uses it, and the block is recorded before Play may read it.
    TakeRecording();
    TakeNews();
    Record(pInfo);
    const double dLoop = m_Clock.Frames();
    m_Clock.Begin(pInfo->m_lPosition, lFrames, m_fQuarterNotes);
    if (constexpr double kSameTempo = 0.002; std::abs(m_Clock.Frames() - dLoop) > kSameTempo * dLoop)
        m_bElsewhere = true; // the slice ends at another time
    m_dFramesPerQuarter = m_Clock.FramesPerQuarter();
    m_Tempos.Set(m_lNow, m_Clock.FramesPerQuarter(), m_pRecording->Frames());
    m_Pictures.Begin(std::lround(m_Clock.Frames()));
    // Recording has gone on, so there are slices to play as soon as the bypass ends. m_bPlays is
    // cleared so that the restart doesn't join with a sound from before.
    if (m_bBypassed && m_Bypass.Value() == 1.0f) { // it starts again where the song is then
        for (long c = 0; c < m_lNumOutputs; ++c)
            Vec::Copy(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], Vec::TLen(lFrames));
        m_lNow += lFrames;
        m_bElsewhere = true;
        m_lJoinLeft = 0;
        m_bPlays = false;
        return lFrames;
    }

    const double dPhase = m_Clock.Phase();
    if (m_Pictures.IsDrawing())
        m_Pictures.Draw(CLoopPictures::kInput, dPhase, pInfo->m_ppInputs, m_lNumInputs, lFrames);

    // When the song jumps within the block, each side is played with its own phase.
    Play(0, m_Clock.Jump(), dPhase);
    if (m_Clock.Jump() < lFrames)
        Play(m_Clock.Jump(), lFrames, m_Clock.JumpPhase());
    Mix(pInfo);
    m_lNow += lFrames;
    // The phase minus how far the reader lags: at 0.75, reading 48000 frames back in a loop of
    // 96000, it is 0.25.
    const double dRead = m_dPhase + (m_Reader.Position(m_lNow) - double(m_lNow)) / m_Clock.Frames();
    m_dReadPhase = dRead - std::floor(dRead);

    if (m_Pictures.IsDrawing())
        m_Pictures.Draw(CLoopPictures::kOutput, dPhase, pInfo->m_ppOutputs, m_lNumOutputs, lFrames);
    return lFrames;
}

// Knobs

void ChopshopFX::SetMix(float fMix)
{
    if (fMix >= 0.0f && fMix <= 1.0f)
        m_Mix.Set(fMix);
}

void ChopshopFX::SetXOverFrequency(float fHz)
{
    const bool bOn = fHz >= 20.0f && fHz <= 10000.0f;
    if (bOn) {
        // Old filter states are cleared only when the split is fully off; clearing them while it
        // is heard or fading would click.
        if (m_Split.Value() == 0.0f && !m_Split.Moves()) {
            m_Crossover.Reset();
            m_SplitFrequency.Reset();
        }
        m_SplitFrequency.SetFreq(fHz);
    }
    m_Split.Set(bOn ? 1.0f : 0.0f);
}

void ChopshopFX::Reset()
{
    // With no frame recorded since the last reset the lines are still empty, and the costly
    // clearing is skipped.
    if (m_lNow > 0)
        for (TRecording* p : { m_pRecording.get(), m_pNextRecording.get() })
            if (p) {
                for (CInterpolatedDelayLine& line : p->m_vLines)
                    line.Clear();
                // Frames count from 0 again. A recording that was being filled now knows as much
                // as the present one and can take over at the next block.
                p->m_lFrom = 0;
            }
    m_lNow = 0;
    m_Clock = CLoopClock(m_fFs);
    m_Tempos.Clear();
    m_bElsewhere = true;
    m_lJoinLeft = 0;
    m_bPlays = false;
    m_bNews = true;
    m_Crossover.Reset();
    m_SplitFrequency.Reset();
    m_Mix.Jump();
    m_Split.Jump();
    m_Bypass.JumpTo(m_bBypassed ? 1.0f : 0.0f);
}

void ChopshopFX::TickleMemory()
{
    // Keeps TakeRecording from swapping m_pRecording while its lines are in use here.
    const std::lock_guard<std::mutex> lock(m_Mutex);
    for (CInterpolatedDelayLine const& line : m_pRecording->m_vLines)
        line.TickleMemory();
}
}
}
