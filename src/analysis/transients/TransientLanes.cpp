/*
 * Follows one sound in several lanes at once, each with its own filter, and reports when a rise in
 * level has stood for a lane's set time. Feed filters frames into m_aBands, FindRise follows them
 * and stops at each frame where a lane is due, and EndStep moves the finished step into the ring
 * of past rises. A step is kStep frames: feed them, call FindRise until it is false, then call
 * EndStep. SetHistory has to come before the first EndStep, as it provides the ring.
 */
#include "analysis/transients/TransientLanes.h"
#include "platform/LaneLimits.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

void CTransientLanes::SetFilter(long lLane, const TCoreCoeffs (&aSections)[kSections])
{
    for (long s = 0; s < kSections; ++s) {
        const TCoreCoeffs& c = aSections[s];
        // Rewrites a section for Run, whose m_vSum holds the sum of both filter states. For low
        // frequencies the feedback factors become small numbers: a1 = -1.98 and a2 = 0.9801 give
        // 0.02 and 0.0001. Worked out in double, they keep digits that a float of a1 would lose.
        const double dIn1 = c.b1 - c.a1 * c.b0, dIn2 = c.b2 - c.a2 * c.b0;
        m_aSections[s].m_vThrough[lLane] = float(c.direct + c.b0);
        m_aSections[s].m_vIn[lLane] = float(dIn1);
        m_aSections[s].m_vInSum[lLane] = float(dIn1 + dIn2);
        m_aSections[s].m_vBack[lLane] = float(2.0 + c.a1);
        m_aSections[s].m_vBackSum[lLane] = float(1.0 + c.a1 + c.a2);
    }
    m_bFilters = true;
}

void CTransientLanes::SetHistory(long lFrames)
{
    // A power of two lets a mask do the wrapping: 1064 frames give a ring of 2048 and a mask of
    // 2047. m_uWrite stays as it is, so a change of size needs a Reset after it.
    const size_t uRing = std::bit_ceil(size_t(lFrames + kStep));
    m_uMask = uint32_t(uRing - 1);
    if (m_History.size() < kLanes * Stride())
        m_History.Allocate(kLanes * Stride());
}

void CTransientLanes::Reset()
{
    for (TSections& sections : m_aSections)
        sections.m_vZ = sections.m_vSum = TFloat8{};
    m_vFast = m_vSlow = m_vHighest = m_vLowest = m_vNewest = TFloat8{};
    // Time starts at 0, so -1 is already past and no lane comes due until a rise has moved.
    m_vDue = TInt8{} - 1;
    m_iTime = 0;
    m_lFed = m_lFollowed = 0;
    m_uWrite = 0;
    m_History.Clear();
}

inline TFloat8 CTransientLanes::TSections::Run(TFloat8 vIn)
{
    // The state from before this frame is needed in all three lines below.
    const TFloat8 vZ = m_vZ;
    m_vZ = vZ + ((m_vIn * vIn + m_vSum) - m_vBack * vZ);
    m_vSum = (m_vInSum * vIn + m_vSum) - m_vBackSum * vZ;
    return m_vThrough * vIn + vZ;
}

void CTransientLanes::Feed(const float* pIn, long lFrames)
{
    TFloat8* pBands = m_aBands + m_lFed;
    m_lFed += lFrames;
    if (!m_bFilters) {
        for (long i = 0; i < lFrames; ++i)
            pBands[i] = Splat8(pIn[i]);
        return;
    }
    // Works on copies, so the states can stay in registers during the loop; they must be written
    // back after it.
    TSections a = m_aSections[0], b = m_aSections[1], c = m_aSections[2];
    for (long i = 0; i < lFrames; ++i)
        pBands[i] = c.Run(b.Run(a.Run(Splat8(pIn[i]))));
    m_aSections[0] = a;
    m_aSections[1] = b;
    m_aSections[2] = c;
}

// Frames until the first rise can have stood long enough: new ones only push that back
long CTransientLanes::FramesToDue() const
{
    // Lanes due now or earlier don't count, so the answer is at least 1 and FindRise gets on after
    // a hit.
    const TInt8 vLeft = m_vDue - m_iTime;
    int32_t iLeast = kStep;
    for (long l = 0; l < kLanes; ++l)
        if (vLeft[l] > 0 && vLeft[l] < iLeast)
            iLeast = vLeft[l];
    return iLeast;
}

void CTransientLanes::Follow(long lFrames)
{
    static constexpr float kTiny = 1e-10f; // keeps silence from slowing the processor down
    const TFloat8 vRelease = m_vRelease, vKeep = 1.0f - vRelease;
    const TFloat8* pBands = m_aBands + m_lFollowed;
    TFloat8* pRises = m_aRises + m_lFollowed;
    TFloat8 vFast = m_vFast, vSlow = m_vSlow, vHighest = m_vHighest, vLowest = m_vLowest;
    TInt8 vDue = m_vDue, vNewDue = m_vStand + m_iTime + 1;
    for (long i = 0; i < lFrames; ++i) {
        const TFloat8 vLevel = Max8(pBands[i], -pBands[i]);
        const TFloat8 vNew = vRelease * vLevel + kTiny;
        // The fast level jumps up at once, the slow one creeps. After silence, a steady level of 1
        // with a release of 0.1 gives rises of 0.9, then 0.81.
        vFast = Max8(vLevel, vKeep * vFast + vNew);
        vSlow = vKeep * vSlow + vNew;
        const TFloat8 vRise = Max8(vFast - vSlow, TFloat8{});
        pRises[i] = vRise;
        // A new low or high starts to stand
        vNewDue += 1;
        // Equality with the low counts as a move, so a flat stretch there keeps pushing the due
        // time back. A new low also restarts the high from there.
        const TInt8 vMoves = (vRise <= vLowest) | (vRise > vHighest);
        vHighest = vMoves ? vRise : vHighest;
        vLowest = Min8(vLowest, vRise);
        vDue = vMoves ? vNewDue : vDue;
    }
    m_vFast = vFast;
    m_vSlow = vSlow;
    m_vHighest = vHighest;
    m_vLowest = vLowest;
    m_vDue = vDue;
    m_iTime += int32_t(lFrames);
    m_lFollowed += lFrames;
}

bool CTransientLanes::FindRise()
{
    while (m_lFollowed < m_lFed) {
        // Goes no further than the nearest due time, so m_iTime can be compared for equality and
        // no lane is passed over.
        Follow(std::min(FramesToDue(), m_lFed - m_lFollowed));
        // A true comparison sets every bit of its lane, including the sign bit that is tested
        // here. The rest of the frames wait for the next call.
        if (AnyNegative8(TFloat8(m_vDue == m_iTime)))
            return true;
    }
    return false;
}

void CTransientLanes::EndStep()
{
    for (long i = 0; i < kStep; i += 4) {
        TFloat8 a[4] = { m_aRises[i], m_aRises[i + 1], m_aRises[i + 2], m_aRises[i + 3] };
        // Turns four frames of eight lanes into rows of four frames per lane: a[k] then holds lane
        // k in its lower half and lane k + 4 in its upper one. The ring keeps each lane in one
        // piece, Stride() apart.
        Transpose4(a);
        float* pTo = m_History.data() + m_uWrite + i;
        const size_t uStride = Stride();
        for (size_t k = 0; k < 4; ++k) {
            Store4(pTo + k * uStride, __builtin_shufflevector(a[k], a[k], 0, 1, 2, 3));
            Store4(pTo + (k + 4) * uStride, __builtin_shufflevector(a[k], a[k], 4, 5, 6, 7));
        }
    }
    m_vNewest = m_aRises[kStep - 1];
    // Wraps between steps but not within one, so kStep has to divide the size of the ring.
    m_uWrite = (m_uWrite + uint32_t(kStep)) & m_uMask;
    m_lFed = m_lFollowed = 0;
}
}
