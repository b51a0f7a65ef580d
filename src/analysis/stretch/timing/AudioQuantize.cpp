/*
 * Plays the input a fixed delay later while the song plays, and shifts onsets to lines of the grid
 * by lengthening or shortening the sound between them. OnProcess stores the block in a ring and
 * lets the listener look for onsets; Play then fills the output from segments. When one is used
 * up, StartSegment takes the next point from m_Points, planning new ones if there are none, and
 * Splice turns it into a segment. m_Last carries the source and target positions reached; their
 * difference is the present shift.
 */
#include "analysis/stretch/timing/AudioQuantize.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

inline namespace vxdsp {

CAudioQuantizeFX::CAudioQuantizeFX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, std::min(lMaxFrames, kBlock)), m_lDelay(long(fFs)),
      m_lTolerance(long(0.008f * fFs)), m_lSpacing(long(0.08f * fFs)), m_Listener(fFs), m_vRing(size_t(lChannels)),
      m_uMask(std::bit_ceil(size_t(2.0f * fFs)) - 1), m_Delayed(CGlide::Frames(10.0f, fFs))
{
    // The size is a power of two of at least two seconds, so that a mask can wrap positions: 88200
    // frames at 44100 Hz become 131072.
    for (auto& v : m_vRing)
        v.resize(m_uMask + 1);
    for (auto& v : m_vOut)
        v.resize(size_t(kBlock));
    Reset();
}

void CAudioQuantizeFX::SetGrid(float fIntensity, int iDivisions)
{
    static constexpr struct
    {
        int m_iDivisions;
        float m_fFrom, m_fStrength, m_fSlope; // the lowest intensity; the slope adds strength for each percent
        int m_iUsed;
    } kChoices[] = {
        { 16, 75.0f, 1.0f, 0.0f, 16 },        { 16, 33.0f, 0.5f, 0.0f, 8 },  { 16, 20.0f, 0.25f, 0.0f, 4 },
        { 16, 0.0f, 0.0f, 0.25f / 19.0f, 4 }, { 12, 75.0f, 1.0f, 0.0f, 12 }, { 12, 33.0f, 0.5f, 0.0f, 4 },
        { 12, 0.0f, 0.0f, 0.5f / 33.0f, 4 },  { 8, 75.0f, 1.0f, 0.0f, 8 },   { 8, 33.0f, 0.5f, 0.0f, 4 },
        { 8, 0.0f, 0.0f, 0.5f / 33.0f, 4 },   { 4, 75.0f, 1.0f, 0.0f, 4 },   { 4, 0.0f, 0.0f, 1.0f / 75.0f, 4 },
    };
    // The first row that fits wins, so the rows of a division must stand in falling order of
    // m_fFrom. Division 16 at 40 % takes the second row: strength 0.5 on a grid of eighths. An
    // unknown division leaves the grid as it was.
    for (const auto& choice : kChoices)
        if (choice.m_iDivisions == iDivisions && fIntensity >= choice.m_fFrom) {
            m_fStrength = choice.m_fStrength + choice.m_fSlope * fIntensity;
            m_iDivisions = choice.m_iUsed;
            return;
        }
}

void CAudioQuantizeFX::Reset()
{
    m_Listener.Reset();
    m_Points.clear();
    m_llReceived = 0;
    m_lExpected = 0;
    m_Tempos.Clear();
    m_Last = {};
    // With m_Last at zero, this segment makes target frame 0 sound m_lDelay frames after the
    // reset.
    m_Segment = { .m_llStart = -m_lDelay, .m_lBefore = m_lDelay, .m_lLength = m_lDelay }; // silence
    m_lDone = m_lHabit = 0;
    m_iPlannedDivisions = 0;
    m_Delayed.Jump();
}

long CAudioQuantizeFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lPosition = pInfo->m_lPosition - m_lDelay;
    const CMusicalContext song(lPosition, lFrames, m_fFs);
    if (lPosition < m_lExpected && m_llReceived > 0)
        Reset();
    m_lExpected = lPosition + lFrames;
    m_Delayed.Set(song.bPlaying ? 1.0f : 0.0f);
    const TRamp delayed = m_Delayed.Next(lFrames);

    float* apOut[2] = { m_vOut[0].data(), m_vOut[1].data() };
    if (delayed.Is(0.0f)) {
        for (long c = 0; c < m_lNumOutputs; ++c)
            std::copy_n(pInfo->m_ppInputs[c], lFrames, pInfo->m_ppOutputs[c]);
        return lFrames;
    }
    m_dQuarter = std::max(60000.0 * double(m_fFs) / double(song.lTempo), 1.0); // else a search for lines never ends
    // Must come before Write, which moves m_llReceived on from the first frame of the block to its
    // end.
    m_Tempos.Set(m_llReceived, m_dQuarter, m_lDelay);
    // The context is that of a second ago; the tempo is taken to be the same since
    m_dBar = m_Tempos.Quarters(double(m_llReceived)) - double(m_lDelay) / m_dQuarter -
             double(song.lBlockStart - song.lBarStart) / kSongUnitsPerQuarter;
    m_Listener.Listen(pInfo->m_ppInputs, m_vRing.size(), lFrames);
    Write(pInfo);
    Play(apOut, lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        delayed.Mix(pInfo->m_ppInputs[c], apOut[c], pInfo->m_ppOutputs[c], lFrames);
    return lFrames;
}

void CAudioQuantizeFX::Write(TProcessInfo const* pInfo)
{
    for (size_t c = 0; c < m_vRing.size(); ++c)
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            m_vRing[c][size_t(m_llReceived + i) & m_uMask] = pInfo->m_ppInputs[c][i];
    m_llReceived += pInfo->m_lFrames;
}

void CAudioQuantizeFX::Play(float** ppOut, long lFrames)
{
    for (long lAt = 0, n; lAt < lFrames; lAt += n) {
        // No piece crosses the end of a segment. Each new segment has at least one frame, so both
        // loops come to an end.
        while (m_lDone >= m_Segment.m_lLength)
            StartSegment();
        n = std::min(lFrames - lAt, m_Segment.m_lLength - m_lDone);
        PlayPiece(ppOut, lAt, n);
        m_lDone += n;
    }
}

void CAudioQuantizeFX::PlayPiece(float** ppOut, long lAt, long lFrames)
{
    TSegment const& s = m_Segment;
    if (s.m_llStart < 0) { // there was nothing yet; the ring may hold what was played before the reset
        for (size_t c = 0; c < m_vRing.size(); ++c)
            std::fill_n(ppOut[c] + lAt, lFrames, 0.0f);
        return;
    }
    for (size_t c = 0; c < m_vRing.size(); ++c)
        for (long i = 0; i < lFrames; ++i) {
            // Counts from the start of the fade. Where m_lFade is 0 the last branch is never
            // reached, so nothing is divided by zero.
            const long l = m_lDone + i, lIn = l - s.m_lBefore;
            const int64_t llFirst = s.m_llStart + l, llThen = llFirst + s.m_lSkip;
            if (lIn < 0) {
                ppOut[c][lAt + i] = At(c, llFirst);
            } else if (lIn >= s.m_lFade) {
                ppOut[c][lAt + i] = At(c, llThen);
            } else { // 0.7 of each in the middle
                const float x = float(lIn) / float(s.m_lFade), fNear = std::min(x, 1.0f - x);
                const float fRising = 1.414213f * fNear, fFalling = 1.0f - 0.5857864f * fNear;
                ppOut[c][lAt + i] = x < 0.5f ? fFalling * At(c, llFirst) + fRising * At(c, llThen)
                                             : fRising * At(c, llFirst) + fFalling * At(c, llThen);
            }
        }
}

// The lines from the end of the last segment on. A line must be so near that most onsets around it are known.
CAudioQuantizeFX::TGridLines CAudioQuantizeFX::GridLines() const
{
    const double dAhead = double(m_lDelay) - COnsetListener::kKnownAfter * double(m_fFs);
    double dStep = 4.0 / m_iDivisions, dStrength = double(m_fStrength);
    // Halving the step and doubling the strength keep the reach the same until the strength is 1:
    // a step of 1 with 0.5 and a step of 0.5 with 1 both reach 0.25 quarter notes.
    while (dStep * m_dQuarter * (1.0 + 0.25 * dStrength) > dAhead) {
        dStep *= 0.5;
        dStrength = std::min(2.0 * dStrength, 1.0);
    }
    const double dHere = double(m_Last.m_llTarget);
    // With a bar at 3.0, steps of 0.5 and the output at 4.2, the next line is 4.5. A line less
    // than two tolerances away is passed over: a segment that short has no room for a splice.
    double dFirst = m_dBar + std::ceil((m_Tempos.Quarters(dHere) - m_dBar) / dStep) * dStep;
    if (m_Tempos.Frame(dFirst) - dHere < 2.0 * double(m_lTolerance))
        dFirst += dStep;
    return { dFirst, dStep, 0.5 * dStrength * dStep * m_dQuarter };
}

int64_t CAudioQuantizeFX::OnsetNear(double dLine, double dReach, int64_t llAfter) const
{
    int64_t llBest = -1;
    for (int64_t ll : m_Listener.Onsets())
        if (ll > llAfter && std::abs(double(ll) - dLine) < dReach &&
            (llBest < 0 || std::abs(double(ll) - dLine) < std::abs(double(llBest) - dLine)))
            llBest = ll;
    return llBest;
}

// Looks for the next onset that belongs to a line of the grid. Without one, all stays as it is up to the next line.
void CAudioQuantizeFX::Plan()
{
    const TGridLines grid = GridLines();
    const int64_t llShift = m_Last.m_llTarget - m_Last.m_llSource;
    const double dKnown = double(m_Last.m_llTarget + m_lDelay) - COnsetListener::kKnownAfter * double(m_fFs);
    m_Listener.Forget(m_Last.m_llSource);
    for (double d = grid.m_dFirst, dLine; (dLine = m_Tempos.Frame(d)) < dKnown; d += grid.m_dStep) {
        // Searches where onsets usually fall: with a habit of 100 frames late, 60 after the line.
        // The reach ends at dKnown, beyond which a nearer onset could still turn up.
        const double dUsual = dLine + 0.6 * double(m_lHabit), dReach = std::min(grid.m_dReach, dKnown - dUsual);
        const int64_t llOnset = OnsetNear(dUsual, dReach, m_Last.m_llSource + m_lSpacing);
        if (llOnset < 0)
            continue;
        // The mean of the new deviation and the old habit: 300 after 100 gives 200.
        m_lHabit = long(std::llround(double(llOnset) - dLine) + m_lHabit) / 2;
        // An onset that the present shift already brings within the tolerance of the line keeps
        // that shift, so no splice is made for it.
        const int64_t llLine = std::llround(dLine), llAsItIs = llOnset + llShift;
        return PlanPoints({ llOnset, std::abs(llAsItIs - llLine) < m_lTolerance ? llAsItIs : llLine });
    }
    // Goes only as far as the first line, with the shift unchanged; the next plan can then draw on
    // more onsets.
    const int64_t llLine = std::llround(m_Tempos.Frame(grid.m_dFirst));
    m_Points.push_back({ llLine - llShift, llLine });
}

// Onsets on the way move along with the anchor
void CAudioQuantizeFX::PlanPoints(TPoint anchor)
{
    const TPoint from = m_Last;
    const double dSource = double(anchor.m_llSource - from.m_llSource);
    // Counted from the last point, an anchor at 10000 that is to sound at 11000 gives 1.1, and an
    // onset at 5000 moves to 5500. An anchor wanted at 20000 is held to 17000; what is missing is
    // left to later plans.
    const double dRatio = std::clamp(double(anchor.m_llTarget - from.m_llTarget) / dSource, 0.5, 1.7);
    const auto target = [&](int64_t ll) {
        return from.m_llTarget + std::llround(dRatio * double(ll - from.m_llSource));
    };
    for (int64_t ll : m_Listener.Onsets())
        if (ll > from.m_llSource + m_lSpacing && ll < anchor.m_llSource - m_lSpacing)
            m_Points.push_back({ ll, target(ll) });
    m_Points.push_back({ anchor.m_llSource, target(anchor.m_llSource) });
}

// Whether to return to the original timing: without an intensity, and once when the grid has changed. The tempo is no
// reason: it may change all the time.
bool CAudioQuantizeFX::StartsAnew()
{
    // The exchange must run on each call, even when the strength is 0, so that a change of grid
    // counts just once.
    const int iBefore = std::exchange(m_iPlannedDivisions, m_iDivisions);
    return m_fStrength == 0.0f || (iBefore != 0 && iBefore != m_iDivisions);
}

// Returns to the original timing, up to an onset near the next line, or to the line itself
void CAudioQuantizeFX::PlanAnew()
{
    const TGridLines grid = GridLines();
    const int64_t llShift = m_Last.m_llTarget - m_Last.m_llSource;
    const int64_t llLeast = m_Last.m_llSource + std::abs(llShift) + 2 * m_lSpacing; // with room for a splice
    double d = grid.m_dFirst;
    while (llShift != 0 && m_Tempos.Frame(d) < double(llLeast))
        d += grid.m_dStep;
    const double dLine = m_Tempos.Frame(d);
    m_Listener.Forget(m_Last.m_llSource);
    const int64_t llOnset = llShift != 0 ? OnsetNear(dLine, 0.5 * grid.m_dStep * m_dQuarter, llLeast) : -1;
    const int64_t llEnd = llOnset < 0 ? std::llround(dLine) : llOnset;
    m_lHabit = 0;
    // Points planned for the old grid must go. The new one has equal source and target, which
    // brings the shift to zero.
    m_Points.clear();
    m_Points.push_back({ llEnd, llEnd });
}

void CAudioQuantizeFX::StartSegment()
{
    // Asked first, since a return to the original timing overrides points that still wait.
    const bool bAnew = StartsAnew();
    if (bAnew)
        PlanAnew();
    else if (m_Points.empty())
        Plan();
    const TPoint next = m_Points.front();
    m_Points.erase(m_Points.begin());
    const long lSource = long(std::max<int64_t>(next.m_llSource - m_Last.m_llSource, 1));
    const long lTarget = long(std::max<int64_t>(next.m_llTarget - m_Last.m_llTarget, 1));
    m_Segment = Splice(m_Last.m_llSource, lSource, lTarget, bAnew);
    m_lDone = 0;
    // The target advances by the length made, not the one asked for, because Splice may move less
    // or a little more. The next plan sees the remainder in the shift.
    m_Last = { next.m_llSource, m_Last.m_llTarget + m_Segment.m_lLength };
}

// The splice lies in the decay before the next onset, where both places are most alike
CAudioQuantizeFX::TSegment CAudioQuantizeFX::Splice(int64_t llStart, long lSource, long lTarget, bool bExactly) const
{
    const auto frames = [this](float fSeconds) { return long(fSeconds * m_fFs); };
    const long lMove = std::abs(lTarget - lSource), lSlack = bExactly ? 0 : std::min(lMove / 2, m_lTolerance);
    const long lFade = std::clamp(lMove, m_lTolerance, 4 * m_lTolerance), lHead = frames(0.007f) + lFade / 2;
    const long lTail = std::clamp(lSource / 10, frames(0.0015f), frames(0.01f));
    // The middle of the fade at the earlier of the two places. Tail, half the fade, slack and move
    // must all fit between it and the next onset.
    long lPlace = lSource - lTail - lFade / 2 - lSlack - lMove, lBest = lMove;
    if (lMove < (bExactly ? 1 : m_lTolerance))
        return { llStart, lSource, 0, lSource, 0 };
    if (lPlace >= lHead) {
        if (!bExactly)
            lBest = BestSplice(llStart + lPlace - m_lTolerance / 2, lMove - lSlack, lMove + lSlack);
        if (lBest == lMove - lSlack) // none is better: in silence, say
            lBest = lMove;
    } else { // little room: less is moved
        lBest = std::min(lMove, lSource - lTail - lFade / 2 - lHead);
        lPlace = lHead;
        if (lBest < lFade)
            return { llStart, lSource, 0, lSource, 0 };
    }
    const bool bLonger = lTarget > lSource;
    const long lSkip = bLonger ? -lBest : lBest;
    // To lengthen by 1000, with a fade of 1000 and lPlace at 7636, the source plays alone up to
    // 8136, then fades to a place 1000 frames earlier. To shorten, the fade is centred on lPlace
    // and leads ahead.
    return { llStart, lPlace + (bLonger ? lBest : 0) - lFade / 2, lFade, lSource - lSkip, lSkip };
}

// The distance between two places at which the sound differs least
long CAudioQuantizeFX::BestSplice(int64_t llPlace, long lFrom, long lTo) const
{
    long lBest = lFrom;
    float fBest = INFINITY;
    for (long l = lFrom; l < lTo;) {
        float fDifference = 0.0f;
        for (long i = 0; i < m_lTolerance; i += 2)
            fDifference += std::abs(At(0, llPlace + i) - At(0, llPlace + l + i));
        // Only channel 0 is compared. Equal differences keep the shorter distance, so in silence
        // the answer is lFrom, which Splice looks out for.
        if (fDifference < fBest) {
            fBest = fDifference;
            lBest = l;
        }
        l += fDifference <= 1.125f * fBest ? 1 : fDifference <= 1.5f * fBest ? 4 : 14; // larger steps if unlike
    }
    return lBest;
}
}
