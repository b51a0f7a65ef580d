/*
 * Renders output blocks from frames that a client delivers, with the ranges of a time map laid out
 * as segments of client frames. resample walks through a block piece by piece: EnterRange gives a
 * range its segment, rests are cleared, and Render fetches frames and interpolates between them.
 * Frames read ahead stay in m_vHistory from call to call, and a jump discards them.
 * FillDblMarkerRangeForPosition tells which range a client position belongs to, also for ranges
 * still to come. Unrelated sound needs a reset first.
 */
#include "analysis/stretch/SFResampler.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Convert.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr unsigned kMaxRatio = 8; // up to this ratio a whole block is rendered in one piece
static constexpr int64_t kJump = 8;      // frames that are a jump for certain, though some are read ahead

CSFResampler::CSFResampler(unsigned uChannels, unsigned uMaxFrames, CSFResamplerClient* pClient)
    : m_uChannels(uChannels), m_uMaxRequest(kMaxRatio * std::max(uMaxFrames, 16u) + kAhead), m_pClient(pClient),
      m_vpScratch(uChannels), m_Index(uMaxFrames), m_Fraction(uMaxFrames)
{
    for (unsigned c = 0; c < uChannels; ++c)
        m_vHistory.emplace_back(m_uMaxRequest + kAhead + 1);
}

void CSFResampler::reset()
{
    m_Range = {};
    m_Checker.Reset();
    m_Segment = {};
    m_bFilled = false;
    m_dPhase = m_dCarry = 0.0;
    m_iRead = 0;
    m_dFactor = m_dTarget;
    for (auto& history : m_vHistory)
        history.Clear();
}

void CSFResampler::setResampleFactor(double dFactor, bool bNow)
{
    m_dTarget = dFactor;
    if (!bNow || dFactor == m_dFactor)
        return;
    if (m_pProvider && m_Range.iWarpLength > 0 && m_dFactor > 0.0) {
        // The range goes on from here at the new speed: its start moves so that the present place stays
        const double dRatio = dFactor / m_dFactor, dHere = CurrentPosition();
        // From factor 1 to 2 at client frame 200, a segment from 100 with 400 frames becomes one
        // from 0 with 800: the 300 frames that were left are now 600.
        m_Segment = { dHere + (m_Segment.m_dStart - dHere) * dRatio, m_Segment.m_dLength * dRatio };
    }
    m_dFactor = dFactor;
}

void CSFResampler::Clear(float** ppOut, unsigned uFrom, unsigned uTo) const
{
    for (unsigned c = 0; c < m_uChannels; ++c)
        Vec::Clear(ppOut[c] + uFrom, uTo - uFrom);
}

// In client frames, for a range that comes next and so has the new speed
double CSFResampler::SegmentLength(tMarkerRange const& range, double& dCarry) const
{
    // Segments have whole lengths, and the fraction goes into the next one, so that no drift
    // builds up. At factor 1.125, two ranges of 100 frames get 112 and 113.
    const double dExact = dCarry + NoteFactor(range) * m_dTarget * double(range.iWarpLength);
    const double dWhole = std::floor(dExact);
    dCarry = dExact - dWhole;
    return dWhole;
}

double CSFResampler::ClientPosition(double dPosition) const
{
    return m_Segment.m_dStart +
           m_Segment.m_dLength / double(m_Range.iWarpLength) * (dPosition - double(m_Range.iWarpPos));
}

// Rounding lets the expected and the actual place drift apart by a frame or so; more is a jump
bool CSFResampler::IsJump(double dPosition) const
{
    return std::abs(std::floor(ClientPosition(dPosition)) - CurrentPosition()) > 3.0;
}

// True: the map has changed while the current range plays, but not the place in the source at dPosition
bool CSFResampler::GoesOn(tMarkerRange const& range, double dPosition) const
{
    return range.iWarpPos < m_Range.WarpEnd() && !IsJump(dPosition) && range.SamePlace(m_Range, dPosition);
}

void CSFResampler::EnterRange(tMarkerRange range, double dPosition)
{
    const bool bFirst = m_Checker.IsVoid();
    // Unless the sound goes on, an endless range is only left by a jump
    bool bSamePlace = bFirst || m_Range.WarpEnd() == tMarkerRange::kEndless;
    const bool bNew = m_Checker.SetAndCheckNewMarker(range, true, &bSamePlace);
    // Where ranges overlap, the later one begins behind the other one, and stays so
    if (!bNew)
        range = range.CutBefore(m_Range.iWarpPos);
    else if (!bFirst && dPosition >= double(m_Range.WarpEnd()) && !IsJump(dPosition))
        range = range.CutBefore(m_Range.WarpEnd());
    const double dNoteFactor = NoteFactor(range);
    if (bNew || dNoteFactor != m_dNoteFactor) {
        // This compares with the old range and segment, so it has to come before they change.
        const bool bGoesOn = !bFirst && GoesOn(range, dPosition);
        m_dFactor = m_dTarget;
        m_dNoteFactor = dNoteFactor;
        m_Segment.m_dStart = bSamePlace ? double(range.iWarpPos) : m_Segment.End();
        if (const int64_t iRest = range.iWarpPos - m_Range.WarpEnd(); iRest > 0 && !bSamePlace) {
            // Even a rest of 2 frames moves the start by 8, more than the 3 that IsJump tolerates.
            m_Segment.m_dStart += double(std::max(iRest, kJump)); // so that the client begins anew
            m_dCarry = 0.0;
        }
        if (bGoesOn) {
            const double dPast = m_dFactor * m_dNoteFactor * (dPosition - double(range.iWarpPos));
            // Lays the new segment so that the present place keeps its client position. At frame
            // 1000 and phase 0.25, 300 frames into a range with factor 1.5, the start is 1000.25 -
            // 450 = 550.25: 550, and 0.25 is carried.
            const double dStart = CurrentPosition() + m_dPhase - dPast;
            m_Segment.m_dStart = std::floor(dStart);
            m_dCarry = dStart - m_Segment.m_dStart;
            m_pClient->MapChanged();
        }
        m_Segment.m_dLength = SegmentLength(range, m_dCarry);
    }
    m_Range = range;
}

// uFrames must not exceed the uMaxFrames of the constructor, which sizes the interpolation tables.
// Each pass handles one stretch of silence, or as much of one range as fits into a request.
void CSFResampler::resample(double dPosition, unsigned uFrames, float** ppOut, bool bReverse)
{
    m_bReverse = bReverse;
    for (unsigned uDone = 0; uDone < uFrames;) {
        unsigned n = uFrames - uDone;
        double dRatio = m_dFactor;
        if (m_pProvider) {
            const int64_t iPosition = ToInt64(dPosition);
            const tMarkerRange range = m_pProvider->PlayedAt(dPosition, bReverse);
            const bool bRest = range.IsVoid();
            if (!bRest)
                EnterRange(range, dPosition);
            // A rest, or the source begins later, maybe behind the range
            const int64_t iSilent = bRest ? m_pProvider->RestLength(dPosition, bReverse)
                                          : std::min(m_Range.iWarpPos, range.WarpEnd()) - iPosition;
            if (iSilent > 0) {
                n = unsigned(std::min<int64_t>(n, iSilent));
                Clear(ppOut, uDone, uDone + n);
                dPosition += double(n);
                uDone += n;
                continue;
            }
            n = unsigned(std::min<int64_t>(n, m_Range.WarpEnd() - iPosition));
            dRatio = m_dFactor * m_dNoteFactor;
            // What was read ahead belongs to the old place, so the client is asked anew from the
            // new one.
            if (IsJump(dPosition)) {
                m_iRead = ToInt64(std::floor(ClientPosition(dPosition)));
                m_bFilled = false;
                m_dPhase = 0.0;
            }
        }
        m_Ahead = {}; // the map may have changed
        dRatio = std::clamp(dRatio, 0.0, double(m_uMaxRequest - kAhead - 1));
        const double dRoom = double(m_uMaxRequest - kAhead) - m_dPhase;
        // Limits one request to the buffers: with 512 frames a block there is room for 4096, so
        // ratio 10 renders 409 frames and leaves the others to the next pass. Ratio 0 never gets
        // to the division.
        if (double(n) * dRatio > dRoom)
            n = std::max(unsigned(dRoom / dRatio), 1u);
        Render(dRatio, n, ppOut, uDone);
        dPosition += double(n);
        uDone += n;
    }
}

void CSFResampler::Render(double dRatio, unsigned n, float** ppOut, unsigned uAt)
{
    const bool bStraight = dRatio == 1.0 && m_dPhase == 0.0;
    // The client writes straight into the output. Its last frame is kept as the one before the
    // present place, which interpolation needs if the speed changes next.
    if (bStraight && !m_bFilled) { // nothing to interpolate, and nothing was read ahead
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpScratch[c] = ppOut[c] + uAt;
        m_pClient->getData(double(m_iRead), n, m_vpScratch.data());
        m_iRead += n;
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vHistory[c][0] = ppOut[c][uAt + n - 1];
        return;
    }

    const double dEnd = m_dPhase + double(n) * dRatio;
    // History holds the frame before the present place, then the present one and those ahead.
    // Ratio 1.5 from phase 0.25 for 4 frames ends at 6.25: 6 frames are consumed and 0.25 stays as
    // phase. A small ratio may consume none, and then nothing is fetched.
    const unsigned uConsumed = unsigned(dEnd), uHeld = m_bFilled ? kAhead + 1 : 1;
    const unsigned uWanted = uConsumed + (m_bFilled ? 0 : kAhead);
    if (uWanted) {
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpScratch[c] = m_vHistory[c].data() + uHeld;
        m_pClient->getData(double(m_iRead), uWanted, m_vpScratch.data());
        m_iRead += uWanted;
    }
    if (!bStraight)
        for (int k = 0; k < int(n); ++k) {
            const double x = m_dPhase + double(k) * dRatio;
            m_Index[k] = int(x);
            m_Fraction[k] = float(x - double(int(x)));
        }
    for (unsigned c = 0; c < m_uChannels; ++c) {
        float *pHistory = m_vHistory[c].data(), *pOut = ppOut[c] + uAt;
        if (bStraight) {
            Vec::Copy(pHistory + 1, pOut, n);
        } else {
            int const* pIndex = m_Index.data();
            float const* pFraction = m_Fraction.data();
            for (unsigned k = 0; k < n; ++k) {
                float const* p = pHistory + pIndex[k];
                pOut[k] = Lagrange(p[0], p[1], p[2], p[3], pFraction[k]);
            }
        }
        // Moves the frames still needed to the front, where the next call expects them.
        std::copy(pHistory + uConsumed, pHistory + uConsumed + kAhead + 1, pHistory);
    }
    m_bFilled = true;
    m_dPhase = dEnd - double(uConsumed);
}

long CSFResampler::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse)
{
    tDblMarkerRange range;
    FillDblMarkerRangeForPosition(&range, dPosition, bReverse);
    *pRange = range.Whole();
    return 0;
}

long CSFResampler::FillDblMarkerRangeForPosition(tDblMarkerRange* pRange, double dPosition, bool bReverse)
{
    static constexpr int kMaxSteps = 1000;
    const auto fill = [pRange](tMarkerRange const& range, TSegment const& segment) {
        *pRange = { double(range.iOriginalPos), double(range.iOriginalLength), segment.m_dStart,
                    segment.m_dLength,          range.bStartAtTransient,       range.bEndAtTransient };
        return 0L;
    };
    if (m_Segment.Has(dPosition))
        return fill(m_Range, m_Segment);
    if (!m_pProvider)
        return 0;
    if (dPosition < m_Segment.m_dStart) { // before the current range, the sound plays as it is
        // With a segment from 1000 that plays the source from 5000, position 900 gets 100 source
        // frames from 4900 at their own speed.
        const double dLength = m_Segment.m_dStart - dPosition;
        *pRange = {
            double(m_Range.iOriginalPos) - dLength, dLength, dPosition, dLength, false, m_Range.bStartAtTransient
        };
        return 0;
    }
    // The coming ranges, as they will be
    auto& [range, segment, dCarry] = m_Ahead;
    // The walk goes on from the last answer, and starts over from the current range only for an
    // earlier position. It works on a copy of the carry, so that looking ahead doesn't alter the
    // lengths to be played.
    if (range.IsVoid() || dPosition < std::floor(segment.m_dStart))
        m_Ahead = { m_Range, m_Segment, m_dCarry };
    for (int i = 0; i < kMaxSteps && !segment.Has(dPosition); ++i) {
        const int64_t iEnd = range.WarpEnd();
        range = m_pProvider->PlayedAt(double(iEnd), bReverse || m_bReverse).CutBefore(iEnd);
        segment = { segment.End(), SegmentLength(range, dCarry) };
        // The walk ends at a rest or after kMaxSteps, so the range answered may lie before
        // dPosition.
        if (range.IsVoid())
            break;
    }
    return fill(range, segment);
}
}
