#pragma once
#include "platform/Lanes.h"
#include <algorithm>
#include <cstdint>

inline namespace vxdsp {

// Writes the sound of a moving source into a delay line, also between its cells: each sample is spread over up to four
// cells as a triangle, whose width follows the source's speed. The cells stay in a register while the source keeps its
// distance.
class CMovingWrite
{
public:
    static constexpr long kCells = 4;

    // 1 / half the triangle's width. fSpeed: cells per frame by which the source moves ahead; it is limited to nearly
    // the speed of sound, for sources that jump.
    static float Slope(float fSpeed) { return 1.0f / (1.0f + std::clamp(fSpeed, -0.9375f, 0.9375f)); }

    // pNow: the cell that is read in this frame, one further with each call. The triangle's middle lies iCell + fMiddle
    // ahead of it, where fMiddle is 1 to 2.
    void Add(float* pNow, int32_t iCell, float fMiddle, float fSlope, float fSample)
    {
        constexpr TFloat4 kLanes = { 0.0f, 1.0f, 2.0f, 3.0f };
        float* const p = pNow + iCell;
        if (iCell == m_iCell) {
            m_vCells = __builtin_shufflevector(m_vCells, Splat4(p[kCells - 1]), 1, 2, 3, 4);
        } else {
            m_vCells = Load4(p);
            m_iCell = iCell;
        }
        m_vCells += fSample * Max4(TFloat4{}, 1.0f - fSlope * Abs4(kLanes - fMiddle));
        Store4(p, m_vCells);
    }

private:
    TFloat4 m_vCells{};
    int32_t m_iCell = -1;
};
}
