#include "dsp/blocks/delay/DelayLine.h"
#include "platform/Convert.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>

CDelayLine::CDelayLine(long lMaxLength) : m_uMask(std::bit_ceil(size_t(std::max(lMaxLength, 0L)) + 1) - 1)
{
    m_Ring.Allocate(m_uMask + 1 + kGuard);
}

CDelayLine::CDelayLine(long lMaxLength, long lDelay) : CDelayLine(std::max(lMaxLength, lDelay))
{
    m_lDelay = lDelay;
    Reset();
}

void CDelayLine::Allocate(unsigned long uSize, unsigned long uSplit)
{
    CAlignedBuffer<float> ring(uSize + kGuard);
    const size_t uOld = m_uMask + 1, uKeep = std::min(uOld, size_t(uSplit));
    if (uOld < uSize && uKeep) {
        std::copy_n(m_Ring.data(), uKeep, ring.data());
        std::copy_n(m_Ring.data() + uKeep, uOld - uKeep, ring.data() + uSize - (uOld - uKeep));
    }
    m_Ring.Swap(ring);
    m_uMask = uSize - 1;
}

void CDelayLine::Reset()
{
    m_Ring.Clear();
    m_lWrite = 0;
    m_lRead = MovePosition(0, -m_lDelay);
}

void CDelayLine::SetDelayTimeInSamples(long lDelay)
{
    m_lDelay = std::min(lDelay, long(m_uMask));         // one less than the ring: written first, a whole ring would be no delay
    Reset();
}

void CDelayLine::TickleMemory() const { TickleMemoryRange(m_Ring.data(), m_Ring.size() * sizeof(float)); }

void CDelayLine::ReadAtPosition(long lPosition, float* pOut, long lCount)
{
    ForEachStretch(lPosition, lCount, [=](float* p, long lFirst, long lPart) { Vec::Copy(p, pOut + lFirst, Vec::TLen(lPart)); });
}

void CDelayLine::WriteAtPosition(long lPosition, const float* pIn, long lCount)
{
    ForEachStretch(lPosition, lCount, [=](float* p, long lFirst, long lPart) { Vec::Copy(pIn + lFirst, p, Vec::TLen(lPart)); });
}

// Each reads between p[1] and p[2]; the quadratic one also uses the sample before them, the cubic one both neighbours
static inline float Linear(const float* p, float f) { return p[1] + f * (p[2] - p[1]); }
static inline float Quadratic(const float* p, float f)
{
    return p[1] + f * 0.5f * (f * (p[0] - 2.0f * p[1] + p[2]) + (p[2] - p[0]));
}
static inline float Hermite(const float* p, float f)
{
    const float a = 3.0f * (p[1] - p[2]) - p[0] + p[3];
    const float b = 2.0f * p[0] - 5.0f * p[1] + 4.0f * p[2] - p[3];
    return p[1] + f * 0.5f * (f * (f * a + b) + (p[2] - p[0]));
}

float CInterpolatedDelayLine::ReadBetween(long lPosition, float fShift) const
{
    const float fWhole = std::floor(fShift), f = fShift - fWhole;
    const long l = lPosition + ToInt64(fWhole);
    const float a[4] = { At(l - 1), At(l), At(l + 1), At(l + 2) };
    return m_iInterpolation == kQuadratic ? Quadratic(a, f) : m_iInterpolation == kHermite ? Hermite(a, f) : Linear(a, f);
}

// `position(i, whole)` gives the whole part by reference and returns the fraction
template <class F>
void CInterpolatedDelayLine::ReadBlock(F&& position, float* pOut, long lCount)
{
    float* pRing = m_Ring.data();
    for (size_t i = 0; i < kGuard; ++i)
        pRing[m_uMask + 1 + i] = pRing[i & m_uMask];
    const auto uMask = uint32_t(m_uMask);
    const auto read = [&](auto interpolate) {
        for (int32_t i = 0; i < int32_t(lCount); ++i) {
            int32_t iWhole;
            const float f = position(i, iWhole);
            pOut[i] = interpolate(pRing + (uint32_t(iWhole - 1) & uMask), f);
        }
    };
    if (m_iInterpolation == kQuadratic)
        read([](const float* p, float f) { return Quadratic(p, f); });
    else if (m_iInterpolation == kHermite)
        read([](const float* p, float f) { return Hermite(p, f); });
    else
        read([](const float* p, float f) { return Linear(p, f); });
}

void CInterpolatedDelayLine::ReadInterpolatedAtPosition(float const* pPositions, float* pOut, long lCount)
{
    ReadBlock([=](int32_t i, int32_t& iWhole) {
        const float fWhole = std::floor(pPositions[i]);
        iWhole = int32_t(fWhole);
        return pPositions[i] - fWhole;
    }, pOut, lCount);
}

void CInterpolatedDelayLine::ReadMoving(long lPosition, float const* pShifts, float fScale, float* pOut, long lCount)
{
    const auto iFirst = int32_t(lPosition & long(m_uMask));
    ReadBlock([=](int32_t i, int32_t& iWhole) {
        const float fShift = fScale * pShifts[i], fWhole = std::floor(fShift);
        iWhole = int32_t(uint32_t(iFirst) + uint32_t(i) + uint32_t(int32_t(fWhole)));
        return fShift - fWhole;
    }, pOut, lCount);
}
