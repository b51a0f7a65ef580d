#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Convert.h"
#include "platform/Lanes.h"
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

// Each reads between x0 and x1, one sample or eight at once; x and y are their outer neighbours
struct TLinear
{
    template <class T> T operator()(T, T x0, T x1, T, T f) const { return x0 + f * (x1 - x0); }
};
struct TQuadratic
{
    template <class T> T operator()(T x, T x0, T x1, T, T f) const { return x0 + f * 0.5f * (f * (x - 2.0f * x0 + x1) + (x1 - x)); }
};
struct THermite
{
    template <class T> T operator()(T x, T x0, T x1, T y, T f) const { return Hermite(x, x0, x1, y, f); }
};

template <class F> static auto WithInterpolation(int iKind, F&& f)
{
    return iKind == CInterpolatedDelayLine::kQuadratic ? f(TQuadratic()) : iKind == CInterpolatedDelayLine::kHermite ? f(THermite()) : f(TLinear());
}

float CInterpolatedDelayLine::ReadBetween(long lPosition, float fShift) const
{
    const float fWhole = std::floor(fShift), f = fShift - fWhole;
    const long l = lPosition + ToInt64(fWhole);
    return WithInterpolation(m_iInterpolation, [=, this](auto interpolate) { return interpolate(At(l - 1), At(l), At(l + 1), At(l + 2), f); });
}

template <class T> static T LoadAs(const float* p)
{
    if constexpr (std::is_same_v<T, float>)
        return *p;
    else
        return Load8(p);
}

// Reads at lPosition + i + shift(i), which tells one shift or eight. Samples whose shifts have the same whole part lie in
// one piece, and slow movements make that the rule.
template <class F>
void CInterpolatedDelayLine::ReadBlock(long lPosition, F&& shift, float* pOut, long lCount)
{
    float* pRing = m_Ring.data();
    if (m_uMask >= kGuard)
        std::copy_n(pRing, kGuard, pRing + m_uMask + 1);
    else
        for (size_t i = 0; i < kGuard; ++i)
            pRing[m_uMask + 1 + i] = pRing[i & m_uMask];
    WithInterpolation(m_iInterpolation, [&](auto interpolate) {
        const auto single = [&](long i) {
            const float f = shift(i, float()), fWhole = std::floor(f);
            const float* p = pRing + (size_t(lPosition + i + int32_t(fWhole) - 1) & m_uMask);
            pOut[i] = interpolate(p[0], p[1], p[2], p[3], f - fWhole);
        };
        const auto together = [&](long i, auto groups) {
            constexpr int kGroups = decltype(groups)::value;
            const float fWhole = std::floor(shift(i, float()));
            typedef uint32_t TUInt8 __attribute__((vector_size(32)));
            typedef int64_t TLong4 __attribute__((vector_size(32)));
            TFloat8 aFraction[kGroups];
            TUInt8 vuHighest = {};                      // as whole numbers, negative fractions are higher than all others
            for (int g = 0; g < kGroups; ++g) {
                aFraction[g] = shift(i + 8 * g, TFloat8()) - fWhole;
                const auto vu = TUInt8(aFraction[g]);
                vuHighest = vu > vuHighest ? vu : vuHighest;
            }
            const auto d = TLong4(vuHighest >= 0x3f800000u);
            if ((d[0] | d[1]) | (d[2] | d[3]))
                return false;
            const float* p = pRing + (size_t(lPosition + i + int32_t(fWhole) - 1) & m_uMask);
            for (int g = 0; g < kGroups; ++g, p += 8)
                Store8(pOut + i + 8 * g, interpolate(Load8(p), Load8(p + 1), Load8(p + 2), Load8(p + 3), aFraction[g]));
            return true;
        };
        long i = 0;
        while (i < lCount) {
            if (i + 32 <= lCount && together(i, std::integral_constant<int, 4>())) {
                i += 32;
                continue;
            }
            for (const long lEnd = std::min(i + 32, lCount); i < lEnd;) {
                if (i + 8 <= lEnd && together(i, std::integral_constant<int, 1>()))
                    i += 8;
                else
                    for (const long lStop = std::min(i + 8, lEnd); i < lStop; ++i)
                        single(i);
            }
        }
    });
}

void CInterpolatedDelayLine::ReadInterpolatedAtPosition(float const* pPositions, float* pOut, long lCount)
{
    ReadBlock(0, [=]<class T>(long i, T) {
        T first = T() + float(int32_t(i));
        if constexpr (!std::is_same_v<T, float>)
            first += T{ 0.0f, 1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f };
        return LoadAs<T>(pPositions + i) - first;
    }, pOut, lCount);
}

void CInterpolatedDelayLine::ReadMoving(long lPosition, float const* pShifts, float fScale, float* pOut, long lCount)
{
    ReadBlock(lPosition, [=]<class T>(long i, T) { return fScale * LoadAs<T>(pShifts + i); }, pOut, lCount);
}
