/*
 * Moves up to D levels together from point to point, with a hold at the sustain point, a loop that
 * ends there and another in the release. Process lets Step advance the running segment; when that
 * ends, DoNextSeg asks ChooseNext for the next point and sets up target, length and shape from the
 * current output, so that levels go on without a jump. The output is the sum of m_aValue and
 * m_aOffset. SetStart has to come before Start, and SetStop before Stop, because they only store
 * the factors that DoNextSeg reads when it begins a segment.
 */
#include "dsp/oscillators/envelopes/SegEnv.h"
#include "dsp/oscillators/LaneGroup.h"
#include "framework/ControlSteps.h"
#include "platform/Convert.h"
#include <cmath>

inline namespace vxdsp {

// In place of a time's index: the time of the segment that leads to the target point; the time that is left
static constexpr long kFromTarget = -1, kSameLength = -2;

// Set-up

template <int D>
TSegEnv<D>::TSegEnv(CProcData& procData, long lPoints, long lDims)
    : CGen(procData), m_lDims(std::clamp(lDims, 1L, long(D))), m_lEndDim(m_lDims),
      m_lEnd(std::clamp(lPoints, 2L, kMaxPoints) - 1), m_lSustain(m_lEnd - 1)
{
    // Unconnected outputs write to a dummy buffer and absent maps read from a null buffer, so the
    // processing loops need no test for missing pointers.
    m_apOutputs.fill(m_pDummyBuf);
    for (TPoint& point : m_aPoints)
        point.m_apMaps.fill(m_pNullBuf);
}

template <int D> void TSegEnv<D>::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < D)
        m_apOutputs[lIndex] = Out(pBuffer);
}

// A value read from the old buffer must not outlive it, so the curve and map depth modulations go
// back to 0 here. The time scale goes to 1 only if nothing is connected now; otherwise it stays,
// since Process needs the old value to stretch the running segment by the ratio of new to old.
template <int D> void TSegEnv<D>::SetModulation(long lIndex, float* pBuffer)
{
    pBuffer = In(pBuffer);
    switch (lIndex) {
    case 0:
        m_pCurveMod = pBuffer;
        m_fCurveModValue = 0.0f;
        break;
    case 1:
        m_pTimeScaleMod = pBuffer;
        m_fTimeScale = pBuffer == m_pNullBuf ? 1.0f : m_fTimeScale;
        break;
    case 2:
        m_pMapDepthMod = pBuffer;
        m_fMapDepthModValue = 0.0f;
        break;
    default: break;
    }
}

// Puts only the running state back; points, times and loop settings stay. With value and offset at
// 0, a first note that doesn't restart from point 0 rises from silence.
template <int D> void TSegEnv<D>::Reset()
{
    m_lDirection = 1;
    m_lPoint = -1;
    m_lTime = 0;
    m_lKind = kSilent;
    m_lPhase = kPhaseNone;
    m_fBlocksLeft = m_fCarry = 0.0f;
    m_bActive = m_bGate = m_bInLoop = m_bReleaseLoopActive = m_bSyncArmed = false;
    m_lLoopsLeft = 0;
    m_lSyncCountdown = -1;
    m_aValue = m_aOffset = {};
    m_fAttackLevel = m_fReleaseLevel = m_fLevelScale = m_fVelocityLevel = 1.0f;
    m_fDecayTimeFactor = m_fAttackTimeFactor = m_fReleaseTimeFactor = 1.0f;
    m_fCurveModValue = m_fMapDepthModValue = 0.0f;
}

template <int D> void TSegEnv<D>::AllDirty()
{
    m_bGraphDirty = true;
    for (TPoint& point : m_aPoints)
        point.m_bDirty = true;
}

// Copies only the dimensions from m_lFirstDim up to m_lEndDim, at their own places in pLevels; the
// maximum makes a reversed range empty. The attack peak depends on the levels only when there is a
// single dimension.
template <int D> void TSegEnv<D>::DoSetLevel(long lPoint, float const* pLevels)
{
    if (lPoint < 0 || lPoint >= kMaxPoints)
        return;
    std::copy(pLevels + m_lFirstDim, pLevels + std::max(m_lEndDim, m_lFirstDim),
              Point(lPoint).m_aLevels.begin() + m_lFirstDim);
    m_bGraphDirty = true;
    if (!kVector)
        CalcAttackPeak();
}

template <int D> void TSegEnv<D>::SetTime(long lPoint, float fTime, long lTimeMode)
{
    if (!IsSegment(lPoint) || lTimeMode < 0 || lTimeMode > 2)
        return;
    TPoint& point = Point(lPoint);
    point.m_lTimeMode = lTimeMode;
    point.m_fRelativeTime = fTime;
    point.m_fTime = lTimeMode == 0 ? fTime : fTime * m_afDuration[lTimeMode - 1];
    m_bGraphDirty = true;
    CalcLoopDuration();
}
// No segment leads to point 0, so its time serves for the jump from one end of a loop to the
// other.
template <int D> void TSegEnv<D>::SetLoopTime(float fTime)
{
    m_aPoints[0].m_fTime = fTime;
    CalcLoopDuration();
}
template <int D> void TSegEnv<D>::SetShape(long lPoint, long lKind)
{
    if (!IsSegment(lPoint) || lKind < kLinear || lKind > kArchedMap)
        return;
    Point(lPoint).m_lShape = lKind;
    SegmentDirty(lPoint);
}
template <int D> void TSegEnv<D>::SetCurve(long lPoint, float f)
{
    if (!IsSegment(lPoint))
        return;
    Point(lPoint).m_fCurve = f;
    SegmentDirty(lPoint);
}
template <int D> void TSegEnv<D>::SetMapDepth(long lPoint, float f)
{
    if (!IsSegment(lPoint))
        return;
    Point(lPoint).m_fMapDepth = f;
    SegmentDirty(lPoint);
}
// Keeps the pointers, not copies, so the maps must live as long as the point uses them. Without a
// map the length is 1, which lets MapTerm read one entry of the null buffer instead of dividing
// the cases.
template <int D> void TSegEnv<D>::DoSetMap(long lPoint, float const* const* ppMaps, long lLength)
{
    if (!IsSegment(lPoint))
        return;
    TPoint& point = Point(lPoint);
    const bool bMap = ppMaps && lLength > 0;
    for (int d = 0; d < D; ++d)
        point.m_apMaps[d] = bMap && d < m_lDims && ppMaps[d] ? ppMaps[d] : m_pNullBuf;
    point.m_lMapLength = bMap ? lLength : 1;
    SegmentDirty(lPoint);
}

// An envelope that need not wait for the note's end leaves its hold at once. One that does wait,
// and is at the old sustain point or on its way there, goes to the point behind the new one if the
// sustain moves forward in the list.
template <int D> void TSegEnv<D>::SetSustainSeg(long lPoint)
{
    if (lPoint >= 0 && lPoint <= m_lEnd) {
        const long lOld = std::exchange(m_lSustain, lPoint);
        m_bGraphDirty = true;
        if (m_bLinked)
            m_bLoopBeforeSustain = m_lLoop <= lPoint;
        if (m_lStopMode != kReleaseAtStop && m_lKind == kSustainHold) {
            m_lDirection = 1;
            DoNextSeg(m_aValue, -1, kFromTarget);
        } else if (m_lStopMode == kReleaseAtStop && m_bActive && m_lPoint == lOld && lPoint < lOld) {
            m_lDirection = 1;
            DoNextSeg(m_aValue, lPoint + 1, kFromTarget);
        }
    }
    CalcLoopDuration();
}
template <int D> void TSegEnv<D>::SetEndSeg(long lPoint)
{
    lPoint = std::clamp(lPoint, 1L, kMaxPoints - 1);
    if (lPoint == m_lEnd)
        return;
    m_bGraphDirty = true;
    m_lEnd = lPoint;
    // Asks for a point beyond the new end on purpose: DoNextSeg then finishes the envelope and
    // holds it at the end point. This also applies if it was still on its way to that point.
    if (m_lPoint >= lPoint)
        DoNextSeg(m_aValue, lPoint + 1, kFromTarget);
}
template <int D> void TSegEnv<D>::SetLoopMode(long lMode)
{
    m_lLoopMode = std::clamp(lMode, long(kNoLoop), long(kAlternating));
    if (m_bLinked)
        m_lReleaseLoopMode = m_lLoopMode;
    // Only backward and alternating loops can run against the order of the points, so a change to
    // another mode in the middle of a way back has to turn the direction round.
    if (lMode < kBackward)
        m_lDirection = 1;
    CalcLoopDuration();
}
template <int D> void TSegEnv<D>::SetRLoopMode(long lMode)
{
    if (lMode > kAlternating)
        return;
    m_lReleaseLoopMode = m_bLinked ? m_lLoopMode : std::max(lMode, long(kNoLoop));
    if (m_lReleaseLoopMode < kBackward)
        m_lDirection = 1;
    CalcLoopDuration();
}
// A count of 0 or less means endless. It is stored as -1, because the loops test for a rest other
// than 0 and counting down from -1 doesn't meet 0.
template <int D> void TSegEnv<D>::SetLoopCnt(long lCount)
{
    m_lLoopCount = lCount > 0 ? lCount : -1;
    if (m_bLinked)
        m_lReleaseLoopCount = m_lLoopCount;
}
template <int D> void TSegEnv<D>::SetLoopSeg(long lPoint)
{
    if (lPoint >= 0 && lPoint <= m_lEnd) {
        m_lLoop = lPoint;
        if (m_bLinked) {
            m_lReleaseLoop = lPoint;
            // When linked, one point serves both loops, and its place relative to the sustain
            // point decides which of them runs. A release loop under way ends if the point moves
            // to the sustain point or before it.
            m_bLoopBeforeSustain = lPoint <= m_lSustain;
            if (m_bLoopBeforeSustain && m_bReleaseLoopActive) {
                m_bReleaseLoopActive = false;
                m_lDirection = 1;
            }
        }
    }
    CalcLoopDuration();
}
template <int D> void TSegEnv<D>::SetRLoopSeg(long lPoint)
{
    if (lPoint >= 0 && lPoint <= m_lEnd)
        m_lReleaseLoop = lPoint;
    CalcLoopDuration();
}

// Natural durations of the loops, without the factors of key and velocity
template <int D> void TSegEnv<D>::CalcLoopDuration()
{
    // Returns the inverse, so that scaling to a wanted length is a single product. Segments of 100
    // and 200 ms with a jump of 50 ms give 1/350 for a one-way loop. An alternating loop has no
    // jump but runs each segment twice, which gives 1/600.
    const auto Inverse = [&](long lFirst, long lLast, bool bThereAndBack, auto&& scale) {
        float fSum = 0.0f;
        for (long t = lFirst; t <= lLast; ++t)
            fSum += Point(t).m_fTime * scale(t);
        fSum = bThereAndBack ? 2.0f * fSum : fSum + m_aPoints[0].m_fTime * m_fRelAttack;
        return fSum > 0.0f ? 1.0f / fSum
                           : m_pProcData.m_fFs * m_pProcData.m_fInvControlRate * 0.001f; // one control block
    };
    m_fInvLoop =
        m_lSustain <= m_lLoop ? 1.0f : Inverse(m_lLoop + 1, m_lSustain, m_lLoopMode == kAlternating, [&](long t) {
            return t <= m_lAttackPeak ? m_fRelAttack : m_fRelDecay;
        });
    m_fInvReleaseLoop = m_lReleaseLoop <= m_lSustain
                            ? 1.0f
                            : Inverse(m_lSustain + 1, m_lReleaseLoop, m_lReleaseLoopMode == kAlternating,
                                      [&](long) { return m_fRelRelease; });
}

// Times that change while the envelope runs

template <int D> void TSegEnv<D>::Stretch(float fRatio)
{
    // The ratio is new length to old. An old length of 0 makes it infinite or not a number, and
    // then the running segment keeps its length; the new time counts from the next segment. Held
    // and silent states have nothing to stretch.
    if (!std::isfinite(fRatio) || !(fRatio > 0.0f) || std::abs(1.0f - fRatio) <= 1e-10f || m_lKind > kArchedMap)
        return;
    m_fBlocksLeft *= fRatio;
    m_fPositionStep /= fRatio;
    // The factor applies once per block, so the product over all blocks must stay the same: at a
    // ratio of 2, a factor of 0.25 becomes 0.5 and two blocks do the work of one.
    m_fFactor = std::pow(m_fFactor, 1.0f / fRatio);
    for (float& f : m_aIncrement)
        f /= fRatio;
}

template <int D> void TSegEnv<D>::SetDuration(float& fDuration, float fTime, long lTimeMode)
{
    if (fTime == fDuration) // owners call this in every block
        return;
    fDuration = fTime;
    for (long i = 0; i <= m_lEnd; ++i) {
        TPoint& point = Point(i);
        if (point.m_lTimeMode != lTimeMode)
            continue;
        // Only points whose time is given in this mode follow the duration. The segment being
        // played is recognised by m_lTime, not m_lPoint, because on the way back the two differ.
        const float fOld = std::exchange(point.m_fTime, point.m_fRelativeTime * fTime);
        if (m_bActive && m_lTime == i)
            Stretch(point.m_fTime / fOld);
    }
}

// While a loop is held to a wanted length, the running segment is not stretched: the relative
// factors are part of the loop's natural duration too, and so change only the shares of its
// segments. CalcLoopDuration must therefore see the new factor first.
template <int D> void TSegEnv<D>::SetRelative(float& fRelative, float f, bool bRunning)
{
    m_bGraphDirty = true;
    const float fOld = std::exchange(fRelative, f);
    CalcLoopDuration();
    if (bRunning && !LoopIsStretched())
        Stretch(f / fOld);
}

template <int D> void TSegEnv<D>::SetDesLoopDur(float fTime)
{
    const float fOld = std::exchange(m_fDesLoop, fTime);
    if (m_bLinked)
        m_fDesReleaseLoop = fTime;
    if (LoopIsStretched())
        Stretch(fTime / fOld);
}

// The wanted length divided by the natural one: 700 ms for a loop of 350 ms gives 2. Without a
// wanted length or a valid loop it is 1.
template <int D> float TSegEnv<D>::GetLoopTimeScale() const
{
    if (LoopIsReleaseLoop())
        return GetRLoopTimeScale();
    return m_fDesLoop == 0.0f || m_lLoopMode == kNoLoop || m_lLoop >= m_lSustain ? 1.0f : m_fDesLoop * m_fInvLoop;
}
template <int D> float TSegEnv<D>::GetInvLoopDuration() const
{
    if (LoopIsReleaseLoop())
        return GetInvRLoopDuration();
    return m_lLoopMode == kNoLoop || m_lLoop >= m_lSustain ? 0.0f : m_fInvLoop;
}

// The first call within a loop notes the place: point, direction and blocks left. Later calls
// start a countdown in frames, after which Process goes back to that place. The blocks are kept
// without the loop's scale, which Process applies afresh: 20 blocks at a scale of 2 are stored as
// 10 and become 15 if the scale is 1.5 by then.
template <int D> void TSegEnv<D>::SetLoopSyncPoint(long lFrames)
{
    if (!m_bInLoop && !m_bReleaseLoopActive) {
        m_lSyncCountdown = -1;
    } else if (!m_bSyncArmed) {
        m_bSyncArmed = true;
        m_lSyncCountdown = -1;
        m_lSyncPoint = m_lPoint;
        m_lSyncDirection = m_lDirection;
        m_fSyncBlocks = m_fBlocksLeft / GetLoopTimeScale();
    } else {
        m_lSyncCountdown = lFrames;
    }
}

// Segments

template <int D> float TSegEnv<D>::GetTimeScale(long t) const
{
    // Time 0, the jump of a loop, counts as attack, as in CalcLoopDuration. With the peak at 1,
    // sustain at 3 and the end at 5, times 2 and 3 are decay and 4 and 5 release if the envelope
    // releases at the stop; otherwise 2 to 4 are decay and only 5 is release.
    if (t <= m_lAttackPeak)
        return m_fAttackTimeFactor * m_fRelAttack;
    return (m_lStopMode == kReleaseAtStop ? t <= m_lSustain : t < m_lEnd) ? m_fDecayTimeFactor * m_fRelDecay
                                                                          : m_fReleaseTimeFactor * m_fRelRelease;
}

// The scale for the level of point s, and its phase. The attack test comes first, so a sustain
// point at or before the peak is approached with the attack's level.
template <int D> float TSegEnv<D>::LevelScale(long s, long& lPhase) const
{
    if (s <= m_lAttackPeak) {
        lPhase = kPhaseAttack;
        return m_fAttackLevel;
    }
    const bool bHolds = m_lStopMode == kReleaseAtStop;
    if (bHolds && s == m_lSustain) {
        lPhase = kPhaseSustain;
        return m_fVelocityLevel * m_fRelSustain;
    }
    const bool bDecay = s < (bHolds ? m_lSustain : m_lEnd);
    lPhase = bDecay ? kPhaseDecay : kPhaseRelease;
    return bDecay ? m_fVelocityLevel : m_fReleaseLevel;
}

// The loop's scale applies only to the segments that belong to the active loop, and to time 0, its
// jump. A segment that leads into the loop keeps its own time.
template <int D> float TSegEnv<D>::SegmentBlocks(long t) const
{
    float fLoop = 1.0f;
    if (m_bReleaseLoopActive) {
        if (m_fDesReleaseLoop > 0.0f && (t == 0 || (t > m_lSustain && t <= m_lReleaseLoop)))
            fLoop = m_fDesReleaseLoop * m_fInvReleaseLoop;
    } else if (m_fDesLoop > 0.0f && m_lLoopMode != kNoLoop && (t == 0 || (t > m_lLoop && t <= m_lSustain))) {
        fLoop = m_fDesLoop * m_fInvLoop;
    }
    const float fTime = Point(t).m_fTime * GetTimeScale(t) * (LoopIsStretched() ? 1.0f : m_fTimeScale) * fLoop;
    // Rounds to whole control blocks, so that a segment's end falls on a block. With m_fFs at
    // 48000 and m_fInvControlRate at 1/32, 10 ms are 15 blocks. The comparison also turns a result
    // that is not a number into one block, which keeps later divisions by the length valid.
    const double dBlocks =
        std::floor(double(fTime) * 0.001 * double(m_pProcData.m_fFs) * double(m_pProcData.m_fInvControlRate) + 0.5);
    return dBlocks >= 1.0 ? float(dBlocks) : 1.0f;
}

// The first dimension alone decides between rise and fall, because all dimensions share one kind
// and one position.
template <int D> typename TSegEnv<D>::EKind TSegEnv<D>::KindOf(long t, float fDelta) const
{
    switch (m_eMode) {
    case kAllExponential: return kExponential;
    case kAutomatic: return fDelta >= 0.0f ? kLinear : kExponential;
    case kShapes: return EKind(Point(t).m_lShape);
    case kAllCurved: return kCurved;
    default: return kLinear;
    }
}

template <int D> typename TSegEnv<D>::TShape TSegEnv<D>::ShapeOf(long t, EKind eKind, float fCurveMod) const
{
    const bool bShapes = m_eMode == kShapes;
    float c = m_fGlobalCurve + fCurveMod;
    // The clamp keeps 1 - c above 0 for the logarithm in DoNextSeg, and c away from 0, by which
    // the shape divides. In kShapes the point's curve multiplies the global one here, while the
    // other kinds add it.
    if (eKind == kExponential)
        return { eKind, std::clamp(bShapes ? c * Point(t).m_fCurve : c, 0.01f, 0.99f) };
    c += bShapes ? Point(t).m_fCurve : 0.0f;
    if (eKind == kArched || eKind == kArchedMap)
        return { eKind, c * std::abs(c) };
    // Makes positive and negative curves mirror each other. For c = 0.5, g is -6.25 and the result
    // about -0.984; for c = -0.5 it is 62.5. Halfway through the segment the shape then has done
    // about 0.984 or 0.016 of its way.
    const float g = -100.0f * std::abs(c) * c * c * c;
    return { eKind, g >= 0.0f ? g / 0.1f : g / (0.1f - g) };
}

// The distance from the start at position p, from 0 at p = 0 to fDelta at p = 1. The arch adds
// m_fCurve at the middle whatever fDelta is, so a segment between equal levels still bends.
template <int D> float TSegEnv<D>::TShape::operator()(float fDelta, float p) const
{
    switch (m_eKind) {
    case kExponential: return fDelta * (1.0f - std::pow(1.0f - m_fCurve, p)) / m_fCurve;
    case kCurved:
    case kCurvedMap: return fDelta * p / ((1.0f - p) * m_fCurve + 1.0f);
    case kArched:
    case kArchedMap: return fDelta * p + m_fCurve - 4.0f * m_fCurve * (p - 0.5f) * (p - 0.5f);
    default: return fDelta * p;
    }
}

// The summed depths count from 1: a sum of 0 gives a factor of exactly 1, a sum of 1 gives 10, and
// -1 or less gives 0.
template <int D> float TSegEnv<D>::MapFactor(long t, float fModulation) const
{
    const float m = m_fGlobalMapDepth + m_fMapDepthModDepth * fModulation +
                    (m_eMode == kShapes ? Point(t).m_fMapDepth : 0.0f) + 1.0f;
    return m < 0.0f ? 0.0f : 4.0f / 7.0f * m * m * m * m + 3.0f / 7.0f * m;
}

// Interpolates between neighbouring entries. With 4 entries, p = 0.75 gives q = 3, and the last
// entry holds from there to the end, so nothing is read behind the map.
template <int D> float TSegEnv<D>::MapTerm(long t, int iDim, float p) const
{
    float const* pMap = Point(t).m_apMaps[iDim];
    const long n = Point(t).m_lMapLength;
    const float q = p * float(n);
    const long i = std::max(0L, long(ToInt64(q)));
    if (i >= n - 1)
        return pMap[n - 1];
    const float f = q - float(i);
    return (1.0f - f) * pMap[i] + f * pMap[i + 1];
}

template <int D> typename TSegEnv<D>::TLevels TSegEnv<D>::Output() const
{
    TLevels a = m_aValue;
    for (size_t d = 0; d < size_t(D); ++d)
        a[d] += m_aOffset[d];
    return a;
}

// Chooses the point s and the time t that follow m_lPoint and sets the direction; returns false if
// the envelope holds instead. With the loop point at 1 and sustain at 3, an alternating loop runs
// 1, 2, 3, 2, 1, 2, 3. The release loop is tested first, because its range begins at the sustain
// point, which would otherwise be taken for the end of the first loop.
template <int D> bool TSegEnv<D>::ChooseNext(long& s, long& t)
{
    const long c = m_lPoint, lDirection = m_lDirection, lTime = t;
    const auto Go = [&](long lNewDirection, long lPoint, long lNewTime) {
        m_lDirection = lNewDirection;
        s = lPoint;
        t = lNewTime;
        return true;
    };
    if (m_bReleaseLoopActive && m_lLoopsLeft != 0) {
        if (c == m_lReleaseLoop) {
            --m_lLoopsLeft;
            return m_lReleaseLoopMode >= kBackward ? Go(-1, c - 1, kFromTarget) : Go(1, m_lSustain, 0);
        }
        if (c == m_lSustain && lDirection == -1) {
            if (m_lReleaseLoopMode == kAlternating)
                return Go(1, c + 1, kFromTarget);
            --m_lLoopsLeft;
            return Go(-1, m_lReleaseLoop, 0);
        }
        return Go(lDirection, c + lDirection, lTime);
    }
    if (c == m_lSustain) {
        // Here the first loop goes round as long as its count lasts. Then the envelope waits for
        // the note's end, if it releases at the stop, or simply moves on.
        if (m_lStopMode == kReleaseAtStop || (m_bLinked && m_bLoopBeforeSustain) || m_lReleaseLoopMode == kNoLoop) {
            if (m_lLoopsLeft != 0 && m_lLoopMode != kNoLoop) {
                --m_lLoopsLeft;
                m_bInLoop = true;
                return m_lLoopMode >= kBackward ? Go(-1, c - 1, kFromTarget) : Go(1, m_lLoop, 0);
            }
            m_bInLoop = false;
            if (m_lStopMode == kReleaseAtStop && m_bGate) {
                m_fLevelScale = m_fVelocityLevel * m_fRelSustain;
                Hold(kSustainHold);
                return false;
            }
            return Go(1, c + 1, lTime);
        }
        // Reached only by envelopes that don't wait for the note's end. The first arrival at the
        // sustain point starts the release loop; a later one, with the count used up, passes
        // through.
        if (m_bReleaseLoopActive) {
            m_bInLoop = false;
            return Go(1, c + 1, lTime);
        }
        m_bReleaseLoopActive = true;
        m_lLoopsLeft = m_lReleaseLoopCount;
        if (c >= m_lEnd) {
            Hold(kPointHold);
            return false;
        }
        return Go(1, c + 1, kFromTarget);
    }
    // The near end of the first loop on a way back. An alternating loop turns round here, while a
    // backward loop jumps to the sustain point, and goes forward from there once its count is used
    // up.
    if (c <= m_lLoop && lDirection == -1) {
        if (m_lLoopMode == kAlternating)
            return Go(1, m_lLoop < m_lEnd ? m_lLoop + 1 : c + 1, kFromTarget); // never beyond the end, which would jump
        m_bInLoop = m_lLoopsLeft != 0;
        if (m_bInLoop)
            --m_lLoopsLeft;
        return Go(m_bInLoop ? lDirection : 1, m_lSustain, 0);
    }
    return Go(lDirection, c + lDirection, lTime);
}

// s is the target point, or negative to let ChooseNext decide; t is the index of the time to use,
// or one of the two constants above. aValue must be without the offset, since Output adds the one
// still in force to find the start. It comes by value because callers pass m_aValue itself, which
// is rewritten here.
template <int D> void TSegEnv<D>::DoNextSeg(TLevels aValue, long s, long t)
{
    m_aValue = aValue;
    if (s < 0) {
        if (!ChooseNext(s, t))
            return;
        if (s < 0) { // a loop back to point 0 turns round there
            m_lDirection = 1;
            s = 1;
        }
    }
    m_lPoint = s;
    // Must come before the levels are read, as s may be one past the last entry of the array.
    if (s > m_lEnd) {
        m_bActive = false;
        m_lPoint = m_lEnd;
        Hold(kPointHold);
        return;
    }
    m_fLevelScale = LevelScale(s, m_lPhase);
    m_aStart = Output();
    TLevels aDelta;
    for (size_t d = 0; d < size_t(D); ++d) {
        m_aTarget[d] = Point(s).m_aLevels[d] * m_fLevelScale;
        aDelta[d] = m_aTarget[d] - m_aStart[d];
    }
    if (t == kSameLength) {
        m_fBlocksLeft = std::max(m_fBlocksLeft, 1.0f);
    } else {
        // Times belong to the segment before their point. On the way back from point 3 to point 2,
        // the segment is therefore that of point 3, one above the target.
        m_lTime = std::min(t == kFromTarget ? s + (m_lDirection == -1) : t, kMaxPoints - 1);
        m_fBlocksLeft = SegmentBlocks(m_lTime);
    }
    const EKind eKind = KindOf(m_lTime, aDelta[0]);
    m_lKind = eKind;
    m_Shape = ShapeOf(m_lTime, eKind, m_fCurveModValue);
    m_fPosition = 0.0f;
    m_fPositionStep = 1.0f / m_fBlocksLeft;
    if (eKind == kExponential)
        m_fFactor = std::exp(std::log(1.0f - m_Shape.m_fCurve) / m_fBlocksLeft);
    // The exponential multiplies a value measured from the level it would reach in the end. From 1
    // to 0 with a curve of 0.5, the value starts at 2 with an offset of -1; by the end it has
    // halved to 1, and the sum is 0. Linear segments need no offset, and the other kinds start at
    // 0 with the offset as their start.
    for (size_t d = 0; d < size_t(D); ++d) {
        m_aIncrement[d] = aDelta[d] * m_fPositionStep;
        m_aValue[d] = eKind == kLinear ? m_aStart[d] : eKind == kExponential ? -aDelta[d] / m_Shape.m_fCurve : 0.0f;
        m_aOffset[d] = eKind == kLinear ? 0.0f : m_aStart[d] - m_aValue[d];
    }
}

// Processing

template <int D> bool TSegEnv<D>::Step(float fShare)
{
    // Advances by fShare control blocks and returns whether the segment is over. What goes beyond
    // its end is carried into the next one: with 0.4 blocks left and a share of 1, 0.6 go over.
    // The carry is taken out first, so it counts once.
    fShare += std::exchange(m_fCarry, 0.0f);
    const float fLeft = m_fBlocksLeft - fShare, fMoved = std::min(fShare, m_fBlocksLeft);
    // The tolerance absorbs rounding in the sum of shares, which could otherwise leave a tiny rest
    // for an extra step. At the end the values are set from the target, so errors don't pass into
    // the next segment.
    const bool bEnds = fLeft < 1e-3f;
    m_fBlocksLeft = fLeft;
    const size_t uDims = kVector ? size_t(m_lDims) : 1;
    switch (m_lKind) {
    case kLinear:
        for (size_t d = 0; d < uDims; ++d)
            m_aValue[d] = bEnds ? m_aTarget[d] : m_aValue[d] + m_aIncrement[d] * fMoved;
        break;
    case kExponential: {
        const float fFactor = fMoved == 1.0f ? m_fFactor : std::pow(m_fFactor, fMoved);
        for (size_t d = 0; d < uDims; ++d)
            m_aValue[d] = bEnds ? m_aTarget[d] - m_aOffset[d] : m_aValue[d] * fFactor;
        break;
    }
    default:
        m_fPosition = bEnds ? 1.0f : std::min(m_fPosition + m_fPositionStep * fMoved, 1.0f);
        for (size_t d = 0; d < uDims; ++d) {
            // Computed afresh from the position rather than step by step. On the way back the map
            // is read from its end, so that it belongs to the same places of the segment.
            m_aValue[d] = m_Shape(m_aTarget[d] - m_aStart[d], m_fPosition);
            if (m_lKind == kCurvedMap || m_lKind == kArchedMap)
                m_aValue[d] +=
                    m_fMapFactor * MapTerm(m_lTime, int(d), m_lDirection == 1 ? m_fPosition : 1.0f - m_fPosition);
        }
        break;
    }
    if (bEnds)
        m_fCarry = std::max(0.0f, -fLeft);
    return bEnds;
}

// Advances without output. The first Step takes the whole distance, and the following ones only
// the carry that the last segment left. A Step with no carry leaves a new segment where it is and
// ends the loop.
template <int D> void TSegEnv<D>::CatchUp(float fBlocks)
{
    constexpr int kMost = 1000; // segments: a short loop may have gone round for hours
    for (int i = 0; i < kMost && m_lKind < kSustainHold && Step(i == 0 ? fBlocks : 0.0f); ++i)
        DoNextSeg(m_aValue, -1, kFromTarget);
    m_fCarry = 0.0f;
    m_lSyncCountdown = -1; // its moment has passed
}

// At the sustain point the scale is worked out anew instead of taken from m_fLevelScale, so that a
// change of m_fRelSustain is heard during the hold.
template <int D> float TSegEnv<D>::HeldScale(long& lPoint) const
{
    lPoint = m_lKind == kSustainHold ? m_lSustain : m_lPoint;
    return lPoint == m_lSustain ? m_fVelocityLevel * m_fRelSustain : m_fLevelScale;
}

// True if further processing would change nothing. The exact comparison works because HoldFor ends
// on the target value itself. Time scale modulation and an armed sync point still need Process, so
// they rule it out.
template <int D> bool TSegEnv<D>::Rests() const
{
    if (m_lKind < kSustainHold || m_lKind == kSilent || m_pTimeScaleMod != m_pNullBuf || m_bSyncArmed)
        return false;
    long lPoint;
    const float fScale = HeldScale(lPoint);
    for (long d = 0; d < m_lDims; ++d)
        if (m_aValue[d] != Point(lPoint).m_aLevels[d] * fScale)
            return false;
    return true;
}

// Usually all envelopes of a group hold at levels that they have reached: then writes them side by side. Else false.
template <int D> bool TSegEnv<D>::HoldGroup(long lCount, ICGen** ppNodes)
{
    // The vectors read eight levels and eight output pointers, which a smaller D doesn't have, and
    // more than eight used dimensions would not fit.
    if (D < 8 || m_lDims > 8 || lCount < 1 || lCount > 4)
        return false;
    const TInt8 used = TInt8{ 0, 1, 2, 3, 4, 5, 6, 7 } < int32_t(m_lDims);
    const auto outputs = [](TSegEnv const& env, int i) { // pointers as bits, four at once
        return TInt8(Load8(reinterpret_cast<float const*>(env.m_apOutputs.data() + i)));
    };
    TInt8 differ = {};
    TFloat8 av[4];
    // Tests all four lanes before anything is changed, so that on false the usual path finds the
    // envelopes untouched. In a group of fewer than four, the last envelope fills the free lanes.
    // All of them must share the same output buffers, because they are written together.
    for (long k = 0; k < 4; ++k) {
        TSegEnv& env = *static_cast<TSegEnv*>(ppNodes[std::min(k, lCount - 1)]);
        if (!env.m_lUsed || env.m_lKind < kSustainHold || env.m_lKind == kSilent || env.m_pTimeScaleMod != m_pNullBuf)
            return false;
        long lPoint;
        const float fScale = env.HeldScale(lPoint);
        av[k] = Load8(env.m_aValue.data());
        differ |= (av[k] != Load8(env.Point(lPoint).m_aLevels.data()) * fScale) & used;
        differ |= (outputs(env, 0) != outputs(*this, 0)) | (outputs(env, 4) != outputs(*this, 4));
    }
    if (AnyLane(differ))
        return false;
    // Does what Process and HoldFor would have done to the state, so that the next segment starts
    // from the same curve modulation and without a carry.
    for (long k = 0; k < lCount; ++k) {
        TSegEnv& env = *static_cast<TSegEnv*>(ppNodes[k]);
        env.m_fCurveModValue = env.m_fCurveModDepth * env.m_pCurveMod[k];
        env.m_fCarry = 0.0f;
    }
    // Turns rows of envelopes into rows of dimensions: afterwards av[d & 3] has dimension d of the
    // four envelopes in its lower half and d + 4 in the upper one. Dimension 6 is thus the upper
    // half of av[2].
    Transpose4(av);
    const long lValues = 4 * m_pProcData.m_lNumSubBlocks;
    WriteLanes(lCount, [&](auto write) {
        for (long d = m_lFirstDim; d < m_lEndDim; ++d) {
            const TFloat8 v = av[d & 3];
            const TFloat4 vHeld =
                d < 4 ? __builtin_shufflevector(v, v, 0, 1, 2, 3) : __builtin_shufflevector(v, v, 4, 5, 6, 7);
            float* const pOutput = m_apOutputs[d];
            for (long j = 0; j < lValues; j += 4)
                write(pOutput + j, vHeld);
        }
    });
    return true;
}

// Holds, or goes to the level in equal steps that end with the call
template <int D> void TSegEnv<D>::HoldFor(long lValues, long lOffset, long lStride)
{
    // Values are taken as whole outputs here. A silent envelope aims at 0, which fades out what is
    // left.
    long lPoint;
    const float fScale = HeldScale(lPoint);
    for (long d = 0; d < m_lDims; ++d) {
        float& fValue = m_aValue[d];
        const float fTarget = m_lKind == kSilent ? 0.0f : Point(lPoint).m_aLevels[d] * fScale;
        const bool bWrite = d >= m_lFirstDim && d < m_lEndDim;
        if (fValue == fTarget) { // the usual case
            for (long j = 0; bWrite && j < lValues; ++j)
                m_apOutputs[d][lOffset + j * lStride] = fTarget;
            continue;
        }
        // From 0 to 1 in four values gives 0.25, 0.5, 0.75 and 1. The last is set directly, so the
        // test for equality succeeds in the next call. Dimensions outside the written range move
        // as well.
        const float fStep = (fTarget - fValue) / float(lValues);
        for (long j = 1; j <= lValues; ++j) {
            fValue = j == lValues ? fTarget : fValue + fStep;
            if (bWrite)
                m_apOutputs[d][lOffset + (j - 1) * lStride] = fValue;
        }
    }
    m_fCarry = 0.0f;
}

template <int D> void TSegEnv<D>::Process()
{
    if (GetUsed())
        Process(1, 0, nullptr);
}

// Values of several envelopes lie interleaved: with a stride of 4 and an offset of 2, this one
// uses places 2, 6, 10 and so on. If ppNodes is given with a stride of 4, lOffset comes in as the
// number of envelopes, and RunGroup returns the offset to use.
template <int D> void TSegEnv<D>::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    if constexpr (kVector)
        if (ppNodes && lStride == 4 && HoldGroup(lOffset, ppNodes))
            return;
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    const TControlSteps steps(m_pProcData);
    if (steps.m_lCount < 1)
        return;
    // Read once per call. The new scale is stored in any case, but the running segment follows it
    // only outside a loop held to a wanted length, as SegmentBlocks leaves the scale out there.
    if (m_pTimeScaleMod != m_pNullBuf) {
        const float f = std::pow(10.0f, m_fTimeScaleModDepth * m_pTimeScaleMod[lOffset]),
                    fOld = std::exchange(m_fTimeScale, f);
        if (!LoopIsStretched())
            Stretch(f / fOld);
    }
    bool bSync = m_bSyncArmed && m_lSyncCountdown >= 0;
    for (long j = 0; j < steps.m_lCount; ++j) {
        const long lAt = lOffset + j * lStride;
        m_fCurveModValue = m_fCurveModDepth * m_pCurveMod[lAt];
        // Nothing but an event from outside ends a hold, so the rest of the call is done in one
        // go.
        if (m_lKind >= kSustainHold) {
            HoldFor(steps.m_lCount - j, lAt, lStride);
            return;
        }
        if (m_lKind == kCurvedMap || m_lKind == kArchedMap) {
            m_fMapDepthModValue = m_pMapDepthMod[lAt];
            m_fMapFactor = MapFactor(m_lTime, m_fMapDepthModValue);
        }
        // The output is written before the next segment is set up, so the point's own level
        // appears before the envelope moves on.
        const bool bEnds = Step(steps.Share(j));
        for (long d = m_lFirstDim; d < m_lEndDim; ++d)
            m_apOutputs[d][lAt] = m_aValue[d] + m_aOffset[d];
        if (bSync) {
            // Counts frames, and the last control block of a call may be shorter than the others.
            m_lSyncCountdown -=
                std::min(m_pProcData.m_lControlBlockSize, m_pProcData.m_lFrames - j * m_pProcData.m_lControlBlockSize);
            if (m_lSyncCountdown < 0) {
                m_lSyncCountdown = -1;
                bSync = false;
                // Heads for the noted point with the noted time left, but from the present output,
                // so that the correction makes no jump. The new segment replaces the one that Step
                // may have finished, hence the test of bEnds is skipped.
                m_lDirection = m_lSyncDirection;
                m_fBlocksLeft = GetLoopTimeScale() * m_fSyncBlocks;
                DoNextSeg(m_aValue, m_lSyncPoint, kSameLength);
                continue;
            }
        }
        if (bEnds)
            DoNextSeg(m_aValue, -1, kFromTarget);
    }
}

// Notes

static float VelocityScale(float fAmount, float fVelocity)
{
    // A positive amount lowers soft notes and leaves a velocity of 1 at 1: amount 0.5 and velocity
    // 0.5 give 0.625. A negative amount lowers hard notes instead and leaves a velocity of 0 at 1.
    return fAmount * fVelocity * fVelocity + 1.0f - std::max(fAmount, 0.0f);
}

// Only stores factors for the segments that begin later. With a wanted loop length the times keep
// a factor of 1. Otherwise, at a key scale of 1, each 0.1875 more in fKey doubles them, and
// velocity changes the attack further.
template <int D> void TSegEnv<D>::SetStart(float fVelocity, float fKey, bool bRestart)
{
    m_fVelocityLevel = VelocityScale(m_fVeloToLevel, fVelocity);
    m_fAttackLevel = m_fVelocityLevel * VelocityScale(m_fVeloToAttackLevel, fVelocity);
    m_fDecayTimeFactor = m_fAttackTimeFactor = 1.0f;
    if (m_fDesLoop == 0.0f) {
        m_fDecayTimeFactor = std::exp2(fKey * 64.0f / 12.0f * m_fKeyScaleToTime);
        m_fAttackTimeFactor = m_fDecayTimeFactor * std::pow(10.0f, fVelocity * fVelocity * m_fVeloToAttackTime);
    }
    m_bRestart = bRestart;
}

// Builds on the level and time factors of SetStart, so the release keeps the note's own scaling.
template <int D> void TSegEnv<D>::SetStop(float fReleaseVelocity)
{
    m_fReleaseLevel = m_fVelocityLevel * (m_fRVeloToReleaseLevel * fReleaseVelocity + 1.0f);
    m_fReleaseTimeFactor = m_fDecayTimeFactor * std::pow(10.0f, m_fRVeloToReleaseTime * fReleaseVelocity);
}

// Without a restart the note goes on from the present output, for which value and offset are
// merged first. A solo point or a sustain point at 0 leaves no segment to run, so the envelope
// holds at once.
template <int D> void TSegEnv<D>::Start()
{
    m_bSyncArmed = false;
    m_lSyncCountdown = -1;
    m_lLoopsLeft = m_lLoopMode != kNoLoop && m_lLoop < m_lSustain ? m_lLoopCount : 0;
    m_bReleaseLoopActive = m_bInLoop = false;
    m_bGate = m_bActive = true;
    m_lDirection = 1;
    m_fCarry = 0.0f;
    m_aValue = Output();
    m_aOffset = {};
    if (m_lSolo >= 0) {
        m_aValue = Point(m_lSolo).m_aLevels;
        SoloPoint();
    } else if (m_lSustain == 0) {
        m_lPoint = 0;
        m_lKind = kSustainHold;
        m_lPhase = kPhaseSustain;
        m_fLevelScale = m_fVelocityLevel * m_fRelSustain;
        m_aValue = Point(0).m_aLevels;
    } else {
        if (m_bRestart)
            for (size_t d = 0; d < size_t(D); ++d)
                m_aValue[d] = Point(0).m_aLevels[d] * m_fAttackLevel;
        DoNextSeg(m_aValue, 1, kFromTarget);
    }
}

// The gate falls even if the envelope is finished or held at a solo point, since ChooseNext and
// DoSetSoloPoint read it. With a stop mode other than the two below, the envelope runs on to its
// end.
template <int D> void TSegEnv<D>::Stop()
{
    m_bGate = m_bInLoop = false;
    if (!m_bActive || m_lSolo >= 0)
        return;
    m_lDirection = 1;
    if (m_lStopMode == kEndAtStop) {
        DoNextSeg(m_aValue, m_lEnd, kFromTarget);
    } else if (m_lStopMode == kReleaseAtStop) {
        m_bReleaseLoopActive = !(m_bLinked && m_bLoopBeforeSustain) && m_lReleaseLoopMode != kNoLoop;
        if (m_bReleaseLoopActive)
            m_lLoopsLeft = m_lReleaseLoopCount;
        // SetEndSeg doesn't move the sustain point, so it may lie behind the end; then there is no
        // release to go to. If both are equal, the next point is past the end and the envelope
        // finishes.
        if (m_lEnd >= m_lSustain)
            DoNextSeg(m_aValue, m_lSustain + 1, kFromTarget);
    }
}

// Editing

template <int D> void TSegEnv<D>::FindAttackPeak()
{
    const long lOld = m_lAttackPeak;
    m_lAttackPeak = 1;
    // Levels of 0, 0.5, 1 and 0.8 give 2, while 0, 1 and 0.5 give 1. If the first segment doesn't
    // rise, the result is 0 and only time 0 counts as attack. With several dimensions there is no
    // common rise, so it stays at 1.
    if (!kVector) { // the end of the first rise, at most point 2
        long k = 1;
        while (k < 3 && Point(k).m_aLevels[0] > Point(k - 1).m_aLevels[0])
            ++k;
        m_lAttackPeak = k - 1;
    }
    // The peak decides which times take the attack's factor, so the loop durations depend on it.
    if (m_lAttackPeak != lOld)
        CalcLoopDuration();
}
template <int D> void TSegEnv<D>::CalcAttackPeak()
{
    if (m_bAutoAttackPeak)
        FindAttackPeak();
}
template <int D> void TSegEnv<D>::SetAttackPeak(long lPoint)
{
    m_bGraphDirty = true;
    m_bAutoAttackPeak = lPoint < 0;
    if (m_bAutoAttackPeak) {
        FindAttackPeak();
    } else if (std::exchange(m_lAttackPeak, lPoint) != lPoint) {
        CalcLoopDuration();
    }
}

// Merges value and offset, because HoldFor treats the value as the whole output and moves it to
// the solo point's level.
template <int D> void TSegEnv<D>::SoloPoint()
{
    if (m_lSolo < 0)
        return;
    m_aValue = Output();
    m_aOffset = {};
    m_lPoint = m_lSolo;
    m_lKind = kPointHold;
    m_lPhase = kPhaseSustain;
    m_fLevelScale = m_lSolo > m_lAttackPeak ? m_fVelocityLevel : m_fAttackLevel;
}

// Returns the point's levels, or null if there is none to show. While a note is held the change
// takes effect at once: a point behind the end fades to silence, and a negative p resumes with the
// segment to the former solo point, or to point 1 if that isn't an inner point.
template <int D> float* TSegEnv<D>::DoSetSoloPoint(long p)
{
    if (p >= kMaxPoints)
        return nullptr;
    const long lOld = m_lSolo;
    if (p != lOld) {
        m_lSolo = p;
        if (m_bGate) {
            if (p > m_lEnd) {
                m_aValue = Output();
                m_aOffset = {};
                m_lPoint = -1;
                m_lKind = kSilent;
            } else if (p < 0) {
                DoNextSeg(m_aValue, lOld >= 1 && lOld < m_lEnd ? lOld : 1, kFromTarget);
            } else {
                SoloPoint();
            }
        }
    }
    return p < 0 || p > m_lEnd ? nullptr : Point(p).m_aLevels.data();
}

// A new point on the line of the segment behind lPoint; the two halves keep its shape and together its time
template <int D> float* TSegEnv<D>::DoInsertBreakpoint(long lPoint, float fFraction)
{
    // Refuses if the array is full. With lPoint at -1 the new point goes before the first one, and
    // with lPoint at the end it is appended; in both cases it copies its neighbour, time included.
    if (lPoint < -1 || m_lEnd > kMaxPoints - 2 || m_lEnd < lPoint)
        return nullptr;
    const long lNew = lPoint + 1;
    if (lPoint == m_lEnd)
        Point(lNew) = Point(lPoint);
    else
        std::copy_backward(m_aPoints.begin() + lNew, m_aPoints.begin() + m_lEnd + 1, m_aPoints.begin() + m_lEnd + 2);
    ++m_lEnd;
    if (lPoint >= 0 && lNew < m_lEnd) {
        // After the shift the new point is still a copy of the one behind it, with its shape and
        // time. With levels 0 and 1, a time of 200 ms and a fraction of 0.25, it gets level 0.25
        // and 50 ms, and the point behind it keeps 150 ms.
        for (size_t d = 0; d < size_t(D); ++d)
            Point(lNew).m_aLevels[d] =
                Point(lPoint).m_aLevels[d] + (Point(lNew + 1).m_aLevels[d] - Point(lPoint).m_aLevels[d]) * fFraction;
        Point(lNew).m_fTime *= fFraction;
        Point(lNew).m_fRelativeTime *= fFraction;
        Point(lNew + 1).m_fTime *= 1.0f - fFraction;
        Point(lNew + 1).m_fRelativeTime *= 1.0f - fFraction;
    }
    for (long* pl : { &m_lSustain, &m_lLoop, &m_lReleaseLoop })
        *pl = std::min(*pl + (*pl > lPoint), kMaxPoints - 1); // these points may lie behind the end
    // Keeps a running envelope on its way to the same point, whose index has grown.
    m_lPoint += m_lPoint > lPoint;
    AllDirty();
    CalcLoopDuration();
    CalcAttackPeak();
    return Point(lNew).m_aLevels.data();
}

template <int D> float* TSegEnv<D>::DoDeleteBreakpoint(long lPoint)
{
    // The last point can't be deleted, nor any if the end would fall below 2.
    if (lPoint < 0 || m_lEnd < 3 || lPoint >= m_lEnd)
        return nullptr;
    // Read before the copy overwrites it. Segments of 100 and 200 ms become one of 300, so the
    // points behind stay at their places in time.
    const float fTime = Point(lPoint).m_fTime;
    std::copy(m_aPoints.begin() + lPoint + 1, m_aPoints.begin() + m_lEnd + 1, m_aPoints.begin() + lPoint);
    --m_lEnd;
    TPoint& point = Point(lPoint); // takes over the time of the segment before it as well
    point.m_fTime += fTime;
    // Uses the time mode of the point that moved up, since the sum may come from two different
    // modes. In mode 1, 300 ms at a duration of 500 are stored as 0.6.
    point.m_fRelativeTime =
        point.m_lTimeMode == 0 ? point.m_fTime : point.m_fTime / m_afDuration[point.m_lTimeMode - 1];
    for (long* pl : { &m_lSustain, &m_lLoop, &m_lReleaseLoop })
        *pl -= *pl > lPoint;
    // If it was on its way there, it goes on to the next point
    m_lPoint -= m_lPoint > lPoint || (m_lPoint == lPoint && m_lKind < kSustainHold);
    AllDirty();
    // Both calls are needed: FindAttackPeak works out the durations again only if the peak has
    // moved, and does not run at all if the peak was set by hand.
    CalcLoopDuration();
    CalcAttackPeak();
    return point.m_aLevels.data();
}

// Display

template <int D> float TSegEnv<D>::GetDuration(float* pWholeNotes) const
{
    // Milliseconds with the factors of key, velocity and phase, each segment once; repeats of a
    // loop don't count.
    float fSum = 0.0f;
    for (long t = 0; t <= m_lEnd; ++t)
        fSum += Point(t).m_fTime * GetTimeScale(t);
    if (pWholeNotes)
        *pWholeNotes = fSum / m_afDuration[0];
    return fSum;
}

template <int D>
bool TSegEnv<D>::DoGetActPos(float& fFraction, float& fElapsed, float& fWholeNotes, float* pValues) const
{
    const TLevels aOutput = Output();
    std::copy_n(aOutput.begin(), std::min(m_lDims, long(D)), pValues);
    float fUpTo = 0.0f;
    for (long t = 0; t <= m_lPoint; ++t)
        fUpTo += Point(t).m_fTime * GetTimeScale(t);
    // The time up to the target point, less what is left on the way there. With 100 and 200 ms for
    // points 1 and 2, and 50 ms left before point 2, that is 250. On the way back to point 1 the
    // rest is added instead, which gives 150.
    fElapsed = fUpTo - float(m_lDirection) * m_fBlocksLeft * float(m_pProcData.m_lControlBlockSize) * 1000.0f /
                           m_pProcData.m_fFs;
    const float fTotal = GetDuration(nullptr);
    fFraction = fTotal > 0.0f ? fElapsed / fTotal : 0.0f;
    fWholeNotes = fElapsed / m_afDuration[0];
    return m_bActive;
}

template <int D> bool TSegEnv<D>::GetGraphDirty(long lSegment) const
{
    return lSegment < 0 ? m_bGraphDirty : lSegment < kMaxPoints && Point(lSegment).m_bDirty;
}

// Renders the whole envelope, or one segment if lSegment isn't negative, and returns the number of
// values per dimension. At most lMaxPoints are written to each buffer from m_lFirstDim up to
// m_lEndDim. Uses the same kinds, shapes and times as playback, but no modulation.
template <int D> long TSegEnv<D>::DoGetGraphData(float* const* ppOut, long lMaxPoints, long lSegment)
{
    if (lSegment >= kMaxPoints || lMaxPoints < 1)
        return 0;
    const bool bAll = lSegment < 0;
    const long lFirst = bAll ? 1 : lSegment, lLast = bAll ? m_lEnd : lSegment;
    const double dBlocksPerMs = 0.001 * double(m_pProcData.m_fFs) * double(m_pProcData.m_fInvControlRate);
    // The upper limit keeps the sum of all segments from overflowing; the lower one gives each
    // segment at least one value. With room for 100 values, three segments and 1000 blocks, lRoom
    // is 94 and every 11th block is drawn.
    const auto blocks = [&](long t) {
        return std::clamp(long(ToInt64(double(Point(t).m_fTime * GetTimeScale(t)) * dBlocksPerMs + 0.5)), 1L, 1L << 40);
    };
    long lAllBlocks = 0;
    for (long t = lFirst; t <= lLast; ++t)
        lAllBlocks += blocks(t);
    // One value for every lEvery control blocks, so that all segments fit
    const long lRoom = std::max(1L, lMaxPoints - 2 * (lLast - lFirst) - 2), lEvery = lAllBlocks / (lRoom + 1) + 1;

    long lCount = 0;
    TLevels aStart = bAll ? Point(0).m_aLevels : TLevels{}, aOut = aStart;
    const auto Put = [&] {
        if (lCount >= lMaxPoints)
            return;
        for (long d = m_lFirstDim; d < m_lEndDim; ++d)
            ppOut[d][lCount] = aOut[d];
        ++lCount;
    };
    if (!bAll)
        Put(); // a segment alone shows its bend only, between zeros
    for (long t = lFirst; t <= lLast; ++t) {
        const TPoint& point = Point(t);
        const EKind eKind = KindOf(t, bAll ? point.m_aLevels[0] - aStart[0] : 0.0f);
        const TShape shape = ShapeOf(t, eKind, 0.0f);
        const float fMap = eKind == kCurvedMap || eKind == kArchedMap ? MapFactor(t, 0.0f) : 0.0f;
        const long lBlocks = blocks(t);
        const auto Render = [&](long i) {
            const float p = float(i + 1) / float(lBlocks);
            for (int d = 0; d < m_lDims; ++d) {
                const float fDelta = bAll ? point.m_aLevels[d] - aStart[d] : 0.0f;
                aOut[d] = aStart[d] + shape(fDelta, p) + (fMap != 0.0f ? fMap * MapTerm(t, d, p) : 0.0f);
            }
        };
        // The first value belongs to the end of the first block, not to the start level, as in
        // playback.
        for (long i = 0; i < lBlocks && lCount < lMaxPoints; i += lEvery) {
            Render(i);
            Put();
        }
        // The thinned loop may miss the segment's last block, so it is worked out here, without
        // being written, as the exact start of the next segment.
        Render(lBlocks - 1);
        aStart = aOut;
    }
    (bAll ? m_bGraphDirty : Point(lSegment).m_bDirty) = false;
    return lCount;
}

// The members are defined in this source file, so only the sizes named here can be linked; another
// number of dimensions needs its own line.
template class TSegEnv<1>;
template class TSegEnv<10>;
}
