#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

inline float LevelGain(float fControl) { return 2.0f * fControl * fControl * fControl; } // of volume controls

// The gain of one side. fShare: of the pan, 0 to 1. Silent at 0, unchanged in the centre, 3 dB louder at 1
inline float PanGain(float fShare)
{
    constexpr float c = 0.70794578f; // -3 dB
    constexpr float fFirst = (4.0f * c - 1.0f) / c, fSecond = (2.0f - 4.0f * c) / c;
    return fShare * (fFirst + fShare * fSecond);
}

// The gains of both sides at a block's five points, from volume and pan at each of them. Mostly nothing moves, so equal
// points are copied
struct SideGains
{
    template <class F> SideGains(const float* pPan, const float* pVolume, bool bMono, F&& level)
    {
        for (int k = 0; k < kQuasarBlockPoints; ++k) {
            if (k > 0 && pPan[k] == pPan[k - 1] && pVolume[k] == pVolume[k - 1]) {
                m_aLeft[k] = m_aLeft[k - 1];
                m_aRight[k] = m_aRight[k - 1];
                continue;
            }
            const float fLevel = level(pVolume[k]), fPan = pPan[k] > 0.0f ? (pPan[k] < 1.0f ? pPan[k] : 1.0f) : 0.0f;
            m_aLeft[k] = bMono ? fLevel : fLevel * PanGain(1.0f - fPan);
            m_aRight[k] = bMono ? fLevel : fLevel * PanGain(fPan);
        }
    }
    float m_aLeft[kQuasarBlockPoints], m_aRight[kQuasarBlockPoints];
};

// Calls with gains on the lines between a block's five points, for eight frames at a time
template <class F> void ForPoints(const float* pPoints, F&& call)
{
    constexpr TFloat8 kFrames = { 0.0f, 1.0f / 16, 2.0f / 16, 3.0f / 16, 4.0f / 16, 5.0f / 16, 6.0f / 16, 7.0f / 16 };
    for (int q = 0; q < kQuasarBlockPoints - 1; ++q) {
        const float fWay = pPoints[q + 1] - pPoints[q];
        const TFloat8 vFirst = Splat8(pPoints[q]) + Splat8(fWay) * kFrames;
        call(16 * q, vFirst);
        call(16 * q + 8, vFirst + Splat8(0.5f * fWay));
    }
}

inline void MulPoints(const float* pIn, const float* pPoints, float* pOut)
{
    ForPoints(pPoints, [=](int i, TFloat8 vGain) { Store8(pOut + i, Load8(pIn + i) * vGain); });
}

inline void MulAddPoints(const float* pIn, const float* pPoints, float* pOut)
{
    ForPoints(pPoints, [=](int i, TFloat8 vGain) { Store8(pOut + i, Load8(pOut + i) + Load8(pIn + i) * vGain); });
}

inline void MulAddPoints(const float* pIn, const float* pPoints, float* pLeft, float* pRight) // the same to both
{
    ForPoints(pPoints, [=](int i, TFloat8 vGain) {
        const TFloat8 v = Load8(pIn + i) * vGain;
        Store8(pLeft + i, Load8(pLeft + i) + v);
        Store8(pRight + i, Load8(pRight + i) + v);
    });
}
}
