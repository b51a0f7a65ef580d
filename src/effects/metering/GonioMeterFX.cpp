/*
 * Draws the active channels as a path of x/y points while the sound passes through. OnProcess
 * weights each channel by its direction, scales the sums by a gain that can follow the envelope,
 * and puts points that moved far enough into a ring. A reader asks GetXYPathNumPoints and fetches
 * the newest points with GetXYPath. The two sides meet in the ring and two running counts, without
 * a lock.
 */
#include "effects/metering/GonioMeterFX.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kDiagonal = 0.70710677f;

CGonioMeterFX::CGonioMeterFX(float fFs, long lChannels, long lMaxFrames, long lMaxPoints)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Follower(m_ProcData), m_Envelope(size_t(m_ProcData.m_lNumControlBlocks)), m_vPath(size_t(2 * lMaxPoints)),
      m_lMaxPoints(lMaxPoints)
{
    if (lChannels < 2 || lChannels > kMaxChannels)
        throw std::invalid_argument("CGonioMeterFX: channel configuration issue");
    m_Follower.SetAttack(1.0f);
    m_Follower.SetRelease(500.0f);
    // The follower keeps this address, so m_Envelope mustn't be resized later. It has one value
    // for each control block.
    m_Follower.SetOutput(0, m_Envelope.data());
    SelectPair(0, 1);
}

void CGonioMeterFX::Reset()
{
    m_Follower.Reset();
    // Counts the points so far as read; the ring itself needn't be cleared.
    m_uRead = m_uWritten.load();
}

void CGonioMeterFX::SetAngle(long lChannel, float fDegrees)
{
    if (lChannel < 0 || lChannel >= m_lNumInputs)
        return;
    // -45 degrees gives x = -0.707 and y = 0.707, the same direction as the left channel in
    // SelectPair.
    m_afX[lChannel] = std::sin(fDegrees * float(M_PI / 180.0));
    m_afY[lChannel] = std::cos(fDegrees * float(M_PI / 180.0));
}
void CGonioMeterFX::SetActive(long lChannel, bool bOn)
{
    const bool bAll = lChannel < 0 || lChannel >= m_lNumInputs;
    for (long c = 0; c < m_lNumInputs; ++c)
        if (bAll || c == lChannel)
            m_abActive[c] = bOn;
}
void CGonioMeterFX::SelectPair(long lLeft, long lRight)
{
    SetActive(-1, false);
    for (const auto& [lChannel, fX] : { std::pair(lLeft, -kDiagonal), { lRight, kDiagonal } }) {
        SetActive(lChannel, true);
        if (lChannel >= 0 && lChannel < m_lNumInputs) {
            m_afX[lChannel] = fX;
            m_afY[lChannel] = kDiagonal;
        }
    }
}

long CGonioMeterFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    struct TSource
    {
        float const* m_p;
        float m_fX, m_fY;
    } aSources[kMaxChannels];
    long lSources = 0;
    for (long c = 0; c < m_lNumInputs; ++c) {
        // The flags are read once per block. Channels that are on are packed at the front of
        // aSources, so the sample loop needn't test them.
        float* const p = m_abActive[c] ? pInfo->m_ppInputs[c] : nullptr;
        m_Follower.SetInput(c, p);
        if (p)
            aSources[lSources++] = { p, m_afX[c], m_afY[c] };
    }
    m_Follower.Process();

    const float fAutoGain = m_fAutoGain, fThreshold = m_fThreshold * m_fThreshold;
    // With a NaN as the last point each distance below would be NaN too, and no point would ever
    // pass again.
    float fLastX = std::isfinite(m_fLastX) ? m_fLastX : 0.0f, fLastY = std::isfinite(m_fLastY) ? m_fLastY : 0.0f;
    uint64_t uWritten = m_uWritten.load(std::memory_order_relaxed);
    const long lBlock = m_ProcData.m_lControlBlockSize;
    for (long lStart = 0, j = 0; lStart < pInfo->m_lFrames; lStart += lBlock, ++j) {
        // With m_fAutoGain at 1 an envelope of 0.25 gives 0.5 / 0.25 = 2. The tiny addend keeps
        // silence from dividing by zero, and 1000 is the limit.
        const float fGain =
            fAutoGain != 0.0f ? std::min(0.5f * std::pow(m_Envelope[j] + 1e-10f, -fAutoGain), 1000.0f) : 0.5f;
        for (long i = lStart; i < std::min(lStart + lBlock, pInfo->m_lFrames); ++i) {
            float x = 0.0f, y = 0.0f;
            for (long s = 0; s < lSources; ++s) {
                x += aSources[s].m_fX * aSources[s].m_p[i];
                y += aSources[s].m_fY * aSources[s].m_p[i];
            }
            x *= fGain;
            y *= fGain;
            const float dx = x - fLastX, dy = y - fLastY;
            // Compares squares to save the root. At a threshold of 0.1 a point 0.5 from the centre
            // has to move by about 0.05; the addend keeps a small minimum at the centre. Written
            // with a negation so that NaN is skipped too.
            if (!(dx * dx + dy * dy > fThreshold * (x * x + y * y + 0.0001f)))
                continue;
            m_afPointsX[uWritten % kPoints] = fLastX = x;
            m_afPointsY[uWritten % kPoints] = fLastY = y;
            // Stored after the coordinates, with release, so a reader that sees the new count sees
            // the point as well.
            m_uWritten.store(++uWritten, std::memory_order_release);
        }
    }
    m_fLastX = fLastX;
    m_fLastY = fLastY;
    Bypass(pInfo, -1);
    return pInfo->m_lFrames;
}

long CGonioMeterFX::GetXYPathNumPoints() const
{
    const uint64_t uUnread = m_uWritten.load(std::memory_order_acquire) - m_uRead.load(std::memory_order_relaxed);
    // One less than the ring holds, since the slot after the newest point is the next to be
    // overwritten.
    return std::min(long(std::min<uint64_t>(uUnread, kPoints - 1)), m_lMaxPoints);
}

long CGonioMeterFX::GetXYPath(long lPoints, float* pX, float* pY)
{
    const long lCount = std::clamp(lPoints, 0L, GetXYPathNumPoints());
    const uint64_t uEnd = m_uWritten.load(std::memory_order_acquire);
    for (long i = 0; i < lCount; ++i) {
        // With uEnd at 1000 and 10 points wanted, these are points 990 to 999 in slots 222 to 231.
        // Older unread ones are given up, as m_uRead then moves to uEnd.
        const size_t u = size_t(uEnd - uint64_t(lCount - i)) % kPoints;
        pX[i] = 0.5f * m_afPointsX[u] + 0.5f;
        pY[i] = 0.5f * m_afPointsY[u] + 0.5f;
    }
    m_uRead.store(uEnd, std::memory_order_relaxed);
    return lCount;
}
float* CGonioMeterFX::GetXYPath(long lPoints)
{
    lPoints = std::clamp(lPoints, 0L, m_lMaxPoints);
    // The y values start at the clamped lPoints even if fewer points were unread, so ask
    // GetXYPathNumPoints first.
    GetXYPath(lPoints, m_vPath.data(), m_vPath.data() + lPoints);
    return m_vPath.data();
}
}
