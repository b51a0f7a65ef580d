#pragma once
#include "dsp/filters/BiquadDesign.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

// Up to eight transient detectors side by side: each filters its band and follows it with a fast and a slow envelope.
// Where the fast one rises above the slow one, there is more sound than before. The largest rise since the last low is
// reported once it has stood unbeaten for the lane's time.
class alignas(64) CTransientLanes
{
public:
    static constexpr long kLanes = 8, kSections = 3;
    static constexpr long kStep = 256; // frames that are worked on at a time

    // A lane without a filter follows the whole sound
    void SetFilter(long lLane, const TCoreCoeffs (&aSections)[kSections]);
    void SetRelease(long lLane, float fWeight) { m_vRelease[lLane] = fWeight; }
    void SetStand(long lLane, long lFrames) { m_vStand[lLane] = int32_t(lFrames); }
    void SetHistory(long lFrames); // how far back rises are kept; allocates when that grows
    void Reset();

    // The next frames of a step, at most to its end
    void Feed(const float* pIn, long lFrames);
    // Follows the frames that were fed, up to the next rise that has stood long enough. False at their end.
    bool FindRise();
    bool HasRisen(long lLane) const { return m_vDue[lLane] == m_iTime; } // after FindRise was true
    long Heard() const { return m_lFollowed; }                           // frames of the step, up to here
    void EndStep();                                                      // when all its frames were followed

    float Newest(long lLane) const { return m_lFollowed ? m_aRises[m_lFollowed - 1][lLane] : m_vNewest[lLane]; }
    float Slow(long lLane) const { return m_vSlow[lLane]; }
    float Highest(long lLane) const { return m_vHighest[lLane]; }
    float Lowest(long lLane) const { return m_vLowest[lLane]; }
    void SetLowest(long lLane, float f) { m_vLowest[lLane] = f; }

    // Rises of earlier steps: a ring, and the place in it of the rise that FindRise has just found
    const float* History(long lLane) const { return m_History.data() + size_t(lLane) * Stride(); }
    uint32_t Mask() const { return m_uMask; }
    uint32_t RisenAt(long lLane) const { return (m_uWrite + uint32_t(m_lFollowed - 2 - m_vStand[lLane])) & m_uMask; }

private:
    // Second-order sections. At low frequencies their two states nearly cancel, so the second one is kept as the sum of
    // both: y = through x + z, z' = z + (in x - back z + sum), sum' = inSum x - backSum z + sum.
    struct TSections
    {
        TFloat8 m_vThrough = Splat8(1.0f), m_vIn = {}, m_vInSum = {}, m_vBack = {}, m_vBackSum = {};
        TFloat8 m_vZ = {}, m_vSum = {};

        TFloat8 Run(TFloat8 vIn);
    };

    size_t Stride() const { return size_t(m_uMask) + 1 + 80; } // rings side by side would fight for places in the cache
    long FramesToDue() const;
    void Follow(long lFrames);

    TSections m_aSections[kSections];
    TFloat8 m_vRelease = Splat8(1.0f), m_vFast = {}, m_vSlow = {}, m_vHighest = {}, m_vLowest = {}, m_vNewest = {};
    TInt8 m_vStand = TInt8{} + (1 << 30); // lanes without a detector never report any
    TInt8 m_vDue = {};                    // when the highest rise will have stood long enough
    int32_t m_iTime = 0;                  // of the last frame that was followed
    TFloat8 m_aBands[kStep], m_aRises[kStep];
    long m_lFed = 0, m_lFollowed = 0; // frames of the step
    bool m_bFilters = false;
    CAlignedBuffer<float> m_History;
    uint32_t m_uMask = 0, m_uWrite = 0;
};
}
