/*
 * Stores samples in a ring whose length is a power of two, so that a bit mask wraps a position,
 * even a negative one. Plain reads and writes copy the stretches between wraps, while interpolated
 * reads use ReadBlock for eight outputs at a time or Between for one. The ring is followed by
 * kGuard more samples, which ReadBlock fills from the ring's start so that its loads may run over
 * the end. Clearing after a reset is put off, so the interpolated reads, which go straight to the
 * memory, need ClearOld first.
 */
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/CubicInterpolation.h"
#include "dsp/SixPointInterpolation.h"
#include "platform/Convert.h"
#include "platform/Lanes.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

inline namespace vxdsp {

// A length of 1000 gives 1024 samples and a mask of 1023.
CDelayLine::CDelayLine(long lLength) : m_uMask(std::bit_ceil(size_t(std::max(lLength, 1L))) - 1)
{
    m_Ring = CLazyClearBuffer(m_uMask + 1 + kGuard);
}

// The ring holds at least one sample more than the delay, as the newest sample is written before
// the oldest is read.
CDelayLine::CDelayLine(long lMaxLength, long lDelay) : CDelayLine(std::max(lMaxLength, lDelay + 1))
{
    m_lDelay = lDelay;
    m_lRead = MovePosition(0, -m_lDelay);
}

// uSize has to be a power of two, since the mask comes from it. When the ring grows, samples
// before uSplit stay and the rest move to the new end, so the gap opens at uSplit: from 8 to 16
// with a split at 3, samples 0 to 2 stay and 3 to 7 go to 11 to 15. Without growth, or with a
// split at 0, the old samples are dropped.
void CDelayLine::Allocate(unsigned long uSize, unsigned long uSplit)
{
    CLazyClearBuffer ring(uSize + kGuard);
    const size_t uOld = m_uMask + 1, uKeep = std::min(uOld, size_t(uSplit));
    if (uOld < uSize && uKeep) {
        const float* const p = m_Ring.Use(0, uOld);
        std::copy_n(p, uKeep, ring.Use(0, uKeep));
        std::copy_n(p + uKeep, uOld - uKeep, ring.Use(uSize - (uOld - uKeep), uOld - uKeep));
    }
    m_Ring = std::move(ring);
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
    m_lDelay = std::min(lDelay, long(m_uMask)); // one less than the ring: written first, a whole ring would be no delay
    Reset();
}

void CDelayLine::TickleMemory() const { TickleMemoryRange(m_Ring.data(), m_Ring.size() * sizeof(float)); }

void CDelayLine::ReadAtPosition(long lPosition, float* pOut, long lCount)
{
    ForEachStretch(lPosition, lCount,
                   [=](float* p, long lFirst, long lPart) { Vec::Copy(p, pOut + lFirst, Vec::TLen(lPart)); });
}

void CDelayLine::WriteAtPosition(long lPosition, const float* pIn, long lCount)
{
    ForEachStretch(lPosition, lCount,
                   [=](float* p, long lFirst, long lPart) { Vec::Copy(pIn + lFirst, p, Vec::TLen(lPart)); });
}

namespace {
// Interpolations between x[kBefore] and the next sample, for one output or eight at once
struct TLinear
{
    static constexpr int kBefore = 0, kPoints = 2;
    template <class T> T operator()(const T* x, T f) const { return x[0] + f * (x[1] - x[0]); }
};
struct TQuadratic
{
    static constexpr int kBefore = 1, kPoints = 3;
    template <class T> T operator()(const T* x, T f) const
    {
        // The straight line plus a correction by the second difference, which vanishes at f = 0
        // and f = 1. For the samples 1, 0, 1 of a parabola, f = 0.5 gives 0.5 - 0.125 * 2 = 0.25.
        return x[1] + f * (x[2] - x[1]) - 0.5f * (f - f * f) * (x[0] - x[1] + (x[2] - x[1]));
    }
};
struct THermite
{
    static constexpr int kBefore = 1, kPoints = 4;
    template <class T> T operator()(const T* x, T f) const { return Hermite(x[0], x[1], x[2], x[3], f); }
};
struct TSixPoints
{
    static constexpr int kBefore = 2, kPoints = 6;
    template <class T> T operator()(const T* x, T f) const { return SixPoints(x, f); }
};
} // namespace

// Hands f the kind as a type, so its inner loop has no choice to make. An unknown kind counts as
// linear.
template <class F> static auto WithInterpolation(int iKind, F&& f)
{
    switch (iKind) {
    case CInterpolatedDelayLine::kQuadratic: return f(TQuadratic());
    case CInterpolatedDelayLine::kHermite: return f(THermite());
    case CInterpolatedDelayLine::kSixPoints: return f(TSixPoints());
    default: return f(TLinear());
    }
}

template <class T> float CInterpolatedDelayLine::Between(T interpolate, long lPosition, float fShift) const
{
    // Rounds down for negative shifts too: -2.25 becomes -3 with a fraction of 0.75.
    const float fWhole = std::floor(fShift);
    const long l = lPosition + ToInt64(fWhole);
    float a[T::kPoints];
    // Each point wraps by itself, so this works without the guard samples.
    for (int k = 0; k < T::kPoints; ++k)
        a[k] = m_Ring.data()[size_t(l - T::kBefore + k) & m_uMask];
    return interpolate(a, fShift - fWhole);
}

// Comes before samples around lPosition + i + shift(i) are read; shift answers one value or eight
template <class F> void CInterpolatedDelayLine::ClearOld(long lPosition, F&& shift, long lCount)
{
    if (!m_Ring.HasOld() || lCount < 1)
        return;
    // The second argument of shift only selects the type of its answer, one value or eight.
    float fMin = shift(0, float()), fMax = fMin;
    TFloat8 vMin = TFloat8() + fMin, vMax = vMin;
    long i = 0;
    for (; i + 8 <= lCount; i += 8) {
        const TFloat8 v = shift(i, TFloat8());
        vMin = v < vMin ? v : vMin;
        vMax = v > vMax ? v : vMax;
    }
    for (; i < lCount; ++i) {
        fMin = std::min(fMin, shift(i, float()));
        fMax = std::max(fMax, shift(i, float()));
    }
    for (int k = 0; k < 8; ++k) {
        fMin = std::min(fMin, vMin[k]);
        fMax = std::max(fMax, vMax[k]);
    }
    constexpr long kAround = 4; // samples, more than any interpolation needs on either side
    // If the shifts spread over a whole ring, all of it is cleared. Otherwise 64 frames with
    // shifts from -20 to -10 need 83 samples from lPosition - 24 on.
    const bool bPart = fMax - fMin < float(Size());
    ForEachStretch(bPart ? lPosition + ToInt64(fMin) - kAround : 0,
                   bPart ? lCount + long(fMax - fMin) + 2 * kAround + 1 : Size(), [](auto...) {});
}

float CInterpolatedDelayLine::ReadBetween(long lPosition, float fShift)
{
    ClearOld(
        lPosition, [=]<class T>(long, T) { return T() + fShift; }, 1);
    return WithInterpolation(m_iInterpolation,
                             [=, this](auto interpolate) { return Between(interpolate, lPosition, fShift); });
}

template <class T> static T LoadAs(const float* p)
{
    T v;
    // A copy, as p needn't be aligned for eight values.
    std::memcpy(&v, p, sizeof v);
    return v;
}

// Reads at lPosition + i + shift(i), where shift answers one value or eight. Samples whose shifts have the same whole
// part lie in one piece. Slow movements make that the rule, so the last whole part is assumed to go on: then no load
// waits for the shifts.
template <class F> void CInterpolatedDelayLine::ReadBlock(long lPosition, F&& shift, float* pOut, long lCount)
{
    if (lCount < 1)
        return;
    ClearOld(lPosition, shift, lCount);
    // The guard is refreshed on each call, because writes to the ring's start don't reach it. A
    // ring that is shorter than the guard is repeated as often as needed.
    float* const pRing = m_Ring.Use(0, kGuard);
    if (m_uMask >= kGuard)
        std::copy_n(pRing, kGuard, pRing + m_uMask + 1);
    else
        for (size_t i = 0; i < kGuard; ++i)
            pRing[m_uMask + 1 + i] = pRing[i & m_uMask];
    WithInterpolation(m_iInterpolation, [=, this, uMask = m_uMask](auto interpolate) {
        TFloat8 vMinusWhole;
        size_t uFrom;
        constexpr int kBefore = interpolate.kBefore, kPoints = interpolate.kPoints;
        const auto follow = [&](int32_t iWhole) {
            vMinusWhole = TFloat8() - float(iWhole); // 0 rather than -0, which would count as negative
            uFrom = size_t(lPosition + iWhole - kBefore);
        };
        follow(ToInt32(std::floor(shift(0, float()))));
        long i = 0;
        for (; i + 8 <= lCount; i += 8) {
            const TFloat8 vShift = shift(i, TFloat8()), vFraction = vShift + vMinusWhole;
            // f - f * f is negative just outside 0 to 1: both -0.25 and 1.25 give -0.3125. A
            // fraction of exactly 1 is fine, as it lands on the next sample.
            if (!AnyNegative8(vFraction - vFraction * vFraction)) { // all from 0 to 1
                // Only the first position is wrapped. Six points for eight outputs reach 12
                // samples beyond it, which the guard has to cover.
                const float* p = pRing + ((uFrom + size_t(i)) & uMask);
                TFloat8 a[kPoints];
                for (int k = 0; k < kPoints; ++k)
                    a[k] = Load8(p + k);
                Store8(pOut + i, interpolate(a, vFraction));
                continue;
            }
            // The whole parts differ: eight samples from anywhere
            TInt8 vWhole = __builtin_convertvector(vShift, TInt8);
            // The conversion cuts towards zero, and a true comparison counts as -1, so this rounds
            // down: -2.25 gives -2 and then -3.
            vWhole += TInt8(__builtin_convertvector(vWhole, TFloat8) > vShift);
            // 32 bits suffice, since the bits lost in overflow lie above the mask.
            const TUInt8 vuFrom =
                (TUInt8(vWhole) + TUInt8{ 0, 1, 2, 3, 4, 5, 6, 7 } + uint32_t(lPosition + i - kBefore)) &
                uint32_t(uMask);
            // Rounded up to whole groups of four, the unit that Transpose4 turns: three points
            // take 4 places, six take 8.
            TFloat8 a[(kPoints + 3) & ~3];
            for (int k4 = 0; k4 < kPoints; k4 += 4) {
                for (int k = 0; k < 4; ++k)
                    a[k4 + k] = Join8(Load4(pRing + vuFrom[k] + k4), Load4(pRing + vuFrom[k + 4] + k4));
                // Before this each row holds four neighbouring samples for outputs k and k + 4;
                // afterwards each holds one point for all eight outputs.
                Transpose4(a + k4);
            }
            Store8(pOut + i, interpolate(a, vShift - __builtin_convertvector(vWhole, TFloat8)));
            // The last of the eight is the best guess for the next group.
            follow(vWhole[7]);
        }
        for (; i < lCount; ++i)
            pOut[i] = this->Between(interpolate, lPosition + i, shift(i, float()));
    });
}

void CInterpolatedDelayLine::ReadInterpolatedAtPosition(float const* pPositions, float* pOut, long lCount)
{
    // ReadBlock adds the frame number to each position, so it is taken off here: position 25.5 for
    // frame 10 becomes a shift of 15.5. The first entry serves single values, the whole table
    // groups of eight.
    [[maybe_unused]] static const float s_aLane[] = { 0.0f, 1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f };
    ReadBlock(
        0, [=]<class T>(long i, T) { return LoadAs<T>(pPositions + i) - (float(int32_t(i)) + LoadAs<T>(s_aLane)); },
        pOut, lCount);
}

void CInterpolatedDelayLine::ReadMoving(long lPosition, float const* pShifts, float fScale, float* pOut, long lCount)
{
    ReadBlock(
        lPosition, [=]<class T>(long i, T) { return fScale * LoadAs<T>(pShifts + i); }, pOut, lCount);
}

void CInterpolatedDelayLine::ReadDelayed(long lPosition, long lAhead, float const* pDelays, float* pOut, long lCount)
{
    // Delays from which on six or four points have been written
    const float fSix = 2.0f - float(lAhead), fFour = fSix - 1.0f;
    // With an lAhead of 9, six points are used from a delay of -7 on, four from -8 on and two
    // below that. A single delay under the first limit sends the whole piece through the slower
    // loop.
    if (lCount > 0 && Vec::MinValue(pDelays, Vec::TLen(lCount)) >= fSix) {
        // This choice outlasts the call, so a caller that also uses ReadMoving has to set its own
        // kind again.
        m_iInterpolation = kSixPoints;
        return ReadMoving(lPosition, pDelays, -1.0f, pOut, lCount);
    }
    // Between doesn't clear anything itself, unlike ReadMoving above, which does so through
    // ReadBlock.
    ClearOld(
        lPosition, [=]<class T>(long i, T) { return -LoadAs<T>(pDelays + i); }, lCount);
    for (long i = 0; i < lCount; ++i) {
        const float f = pDelays[i];
        pOut[i] = f >= fSix    ? Between(TSixPoints(), lPosition + i, -f)
                  : f >= fFour ? Between(THermite(), lPosition + i, -f)
                               : Between(TLinear(), lPosition + i, -f);
    }
}
}
