// Every function on vectors against a plain loop: at lengths around those of registers, on arrays that begin anywhere
#include "platform/VectorDSP.h"
#include <doctest/doctest.h>
#include <functional>
#include <vector>

namespace {
using Vec::TLen;
// Lengths run from 0 to 33, one more than 32, so whole registers occur with and without a
// remainder. The largest shift used is 6, which ends the data at 8 + 6 + 33 = 47 of 49 elements
// and leaves at least two marks behind it.
constexpr TLen kLongest = 33, kRoom = kLongest + 16;

// An array that begins uShift elements behind a border of 64 bytes, with marks behind its end
template <class T> struct TGuarded
{
    // m_p points into the object's own array. A copy takes the pointer over as it is, so the
    // copy's m_p still leads to the original; read a copy through its m_a.
    TGuarded(TLen uShift, TLen n, unsigned uSeed) : m_p(m_a + 8 + uShift), m_uEnd(8 + uShift + n)
    {
        std::fill(m_a, m_a + kRoom, kMark);
        for (TLen i = 0; i < n; ++i) {
            // A simple generator whose unsigned arithmetic wraps around. The same seed gives the
            // same numbers, so a failure can be repeated.
            uSeed = uSeed * 1664525u + 1013904223u;
            // The upper 16 bits become a multiple of 1/8192, which float holds exactly: 0 gives
            // -4, and 65535 gives just under 4.
            m_p[i] = T(int(uSeed >> 16) - 32768) / T(8192); // -4 to 4
        }
    }
    // Looks at the elements before and behind the data, not at the data itself. With a length of 0
    // that is the whole array, so an empty call must write nothing.
    bool NothingElseWritten() const
    {
        return std::all_of(m_a, static_cast<const T*>(m_p), [](T x) { return x == kMark; }) &&
               std::all_of(m_a + m_uEnd, m_a + kRoom, [](T x) { return x == kMark; });
    }
    static constexpr T kMark = T(12345);
    // The fixed alignment makes the shift alone decide how the data lies relative to a register.
    alignas(64) T m_a[kRoom];
    T* m_p;
    TLen m_uEnd;
};

// Equal but for the rounding of a few steps
template <class T> bool Same(T a, T b)
{
    // The first comparison also covers equal infinities, whose difference would be NaN. Two NaNs
    // count as the same because roots and logarithms get negative input here. The tolerance grows
    // with values above 1 and stays fixed below: at 4 it is 128 epsilon, at 0.01 it is 32.
    return a == b || (std::isnan(a) && std::isnan(b)) ||
           std::abs(a - b) <= 32 * std::numeric_limits<T>::epsilon() * std::max(std::abs(b), T(1));
}

template <class T> struct TElement // all that one output may depend on
{
    T a, b, c;
    // The ramps depend on the position, and one that must hit its end value depends on the length
    // too.
    TLen i, n;
};
template <class T> struct TElementwise
{
    // Appears in the message of a failed check, as all rows share the same loop.
    char const* m_pName;
    // All operations are called in this one form and ignore the inputs they don't need. Plain
    // function pointers suffice, since the lambdas capture nothing.
    void (*m_pVector)(const T* a, const T* b, const T* c, T* out, TLen n);
    T (*m_pPlain)(const TElement<T>&);
};

// Neighbours jump up and down (-3, 4, 1, -2 and so on), so reading a wrong entry gives a clearly
// wrong result.
template <class T> T Table(long i) { return T((i * 7) % 10) - T(3); } // of 10 entries
template <class T> const T* TablePointer()
{
    // Built on the first call for each type and kept, so the pointer stays valid for all later
    // calls.
    static const std::vector<T> s_v = [] {
        std::vector<T> v;
        for (long i = 0; i < 10; ++i)
            v.push_back(Table<T>(i));
        return v;
    }();
    return s_v.data();
}

template <class T> void CheckElementwise()
{
    using P = const T*;
    using X = const TElement<T>&;
    // The highest power comes first and 3 is the degree, not the count: at x = 2 the result is 4 -
    // 8 + 2 + 3 = 1.
    static const T aPoly[] = { T(0.5), T(-2), T(1), T(3) };
    // A row pairs the vector call with the formula for a single element. The formula sees the
    // inputs as they were before the call. Some fix a convention: fractions and remainders keep
    // the sign of the dividend, so the fraction of -2.25 is -0.25, and a RampTo of length 1 gives
    // its end value.
    const TElementwise<T> aRows[] = {
        { "Clear", [](P, P, P, T* o, TLen n) { Vec::Clear(o, n); }, [](X) { return T(0); } },
        { "Clear, stride", [](P, P, P, T* o, TLen n) { Vec::Clear(o, 1, n); }, [](X) { return T(0); } },
        { "Fill", [](P, P, P, T* o, TLen n) { Vec::Fill(2, o, n); }, [](X) { return T(2); } },
        { "Fill, stride", [](P, P, P, T* o, TLen n) { Vec::Fill(2, o, 1, n); }, [](X) { return T(2); } },
        { "Copy", [](P a, P, P, T* o, TLen n) { Vec::Copy(a, o, n); }, [](X x) { return x.a; } },
        { "Copy, stride", [](P a, P, P, T* o, TLen n) { Vec::Copy(a, 1, o, 1, n); }, [](X x) { return x.a; } },
        { "Negate", [](P a, P, P, T* o, TLen n) { Vec::Negate(a, o, n); }, [](X x) { return -x.a; } },
        { "Abs", [](P a, P, P, T* o, TLen n) { Vec::Abs(a, o, n); }, [](X x) { return std::abs(x.a); } },
        { "Scale", [](P a, P, P, T* o, TLen n) { Vec::Scale(a, 3, o, n); }, [](X x) { return x.a * 3; } },
        { "AddScalar", [](P a, P, P, T* o, TLen n) { Vec::AddScalar(a, 3, o, n); }, [](X x) { return x.a + 3; } },
        { "ScaleAddScalar", [](P a, P, P, T* o, TLen n) { Vec::ScaleAddScalar(a, 3, 5, o, n); }, [](X x) { return x.a * 3 + 5; } },
        { "Scale, stride", [](P a, P, P, T* o, TLen n) { Vec::Scale(a, 1, 3, o, 1, n); }, [](X x) { return x.a * 3; } },
        { "Add, stride", [](P a, P b, P, T* o, TLen n) { Vec::Add(a, 1, b, 1, o, 1, n); }, [](X x) { return x.a + x.b; } },
        { "ScalarDiv", [](P a, P, P, T* o, TLen n) { Vec::ScalarDiv(3, a, o, n); }, [](X x) { return 3 / x.a; } },
        { "Reciprocal", [](P a, P, P, T* o, TLen n) { Vec::Reciprocal(a, o, n); }, [](X x) { return 1 / x.a; } },
        { "Clip", [](P a, P, P, T* o, TLen n) { Vec::Clip(a, -2, 1, o, n); }, [](X x) { return std::min(std::max(x.a, T(-2)), T(1)); } },
        { "Threshold", [](P a, P, P, T* o, TLen n) { Vec::Threshold(a, 1, o, n); }, [](X x) { return std::max(x.a, T(1)); } },
        { "Square", [](P a, P, P, T* o, TLen n) { Vec::Square(a, o, n); }, [](X x) { return x.a * x.a; } },
        { "Sqrt", [](P a, P, P, T* o, TLen n) { Vec::Sqrt(a, o, n); }, [](X x) { return std::sqrt(x.a); } },
        { "Floor", [](P a, P, P, T* o, TLen n) { Vec::Floor(a, o, n); }, [](X x) { return std::floor(x.a); } },
        { "Exp", [](P a, P, P, T* o, TLen n) { Vec::Exp(a, o, n); }, [](X x) { return std::exp(x.a); } },
        { "Exp2", [](P a, P, P, T* o, TLen n) { Vec::Exp2(a, o, n); }, [](X x) { return std::pow(T(2), x.a); } },
        { "Log", [](P a, P, P, T* o, TLen n) { Vec::Log(a, o, n); }, [](X x) { return std::log(x.a); } },
        { "Log2", [](P a, P, P, T* o, TLen n) { Vec::Log2(a, o, n); }, [](X x) { return std::log(x.a) / T(M_LN2); } },
        { "Log10", [](P a, P, P, T* o, TLen n) { Vec::Log10(a, o, n); }, [](X x) { return std::log(x.a) / T(M_LN10); } },
        { "Sin", [](P a, P, P, T* o, TLen n) { Vec::Sin(a, o, n); }, [](X x) { return std::sin(x.a); } },
        { "Cos", [](P a, P, P, T* o, TLen n) { Vec::Cos(a, o, n); }, [](X x) { return std::cos(x.a); } },
        { "Tan", [](P a, P, P, T* o, TLen n) { Vec::Tan(a, o, n); }, [](X x) { return std::tan(x.a); } },
        { "Fraction", [](P a, P, P, T* o, TLen n) { Vec::Fraction(a, o, n); }, [](X x) { return std::fmod(x.a, T(1)); } },
        { "AmpToDb", [](P a, P, P, T* o, TLen n) { Vec::AmpToDb(a, 2, o, n); }, [](X x) { return 20 * std::log10(x.a / 2); } },
        { "PowerToDb", [](P a, P, P, T* o, TLen n) { Vec::PowerToDb(a, 2, o, n); }, [](X x) { return 10 * std::log10(x.a / 2); } },
        { "Add", [](P a, P b, P, T* o, TLen n) { Vec::Add(a, b, o, n); }, [](X x) { return x.a + x.b; } },
        { "Sub", [](P a, P b, P, T* o, TLen n) { Vec::Sub(a, b, o, n); }, [](X x) { return x.a - x.b; } },
        { "Mul", [](P a, P b, P, T* o, TLen n) { Vec::Mul(a, b, o, n); }, [](X x) { return x.a * x.b; } },
        { "Div", [](P a, P b, P, T* o, TLen n) { Vec::Div(a, b, o, n); }, [](X x) { return x.a / x.b; } },
        { "Max", [](P a, P b, P, T* o, TLen n) { Vec::Max(a, b, o, n); }, [](X x) { return std::max(x.a, x.b); } },
        { "Min", [](P a, P b, P, T* o, TLen n) { Vec::Min(a, b, o, n); }, [](X x) { return std::min(x.a, x.b); } },
        { "Fmod", [](P a, P b, P, T* o, TLen n) { Vec::Fmod(a, b, o, n); }, [](X x) { return x.a - x.b * std::trunc(x.a / x.b); } },
        { "Pow", [](P a, P b, P, T* o, TLen n) { Vec::Pow(a, b, o, n); }, [](X x) { return std::pow(x.a, x.b); } },
        { "Atan2", [](P a, P b, P, T* o, TLen n) { Vec::Atan2(a, b, o, n); }, [](X x) { return std::atan2(x.a, x.b); } },
        { "MulAdd", [](P a, P b, P c, T* o, TLen n) { Vec::MulAdd(a, b, c, o, n); }, [](X x) { return x.a * x.b + x.c; } },
        { "MulSub", [](P a, P b, P c, T* o, TLen n) { Vec::MulSub(a, b, c, o, n); }, [](X x) { return x.a * x.b - x.c; } },
        { "AddMul", [](P a, P b, P c, T* o, TLen n) { Vec::AddMul(a, b, c, o, n); }, [](X x) { return (x.a + x.b) * x.c; } },
        { "ScaleAdd", [](P a, P b, P, T* o, TLen n) { Vec::ScaleAdd(a, 3, b, o, n); }, [](X x) { return x.a * 3 + x.b; } },
        { "Poly", [](P a, P, P, T* o, TLen n) { Vec::Poly(aPoly, 3, a, o, n); },
          [](X x) { return T(0.5) * x.a * x.a * x.a - 2 * x.a * x.a + x.a + 3; } },
        { "Ramp", [](P, P, P, T* o, TLen n) { Vec::Ramp(5, T(0.1), o, n); }, [](X x) { return 5 + T(x.i) * T(0.1); } },
        { "RampTo", [](P, P, P, T* o, TLen n) { Vec::RampTo(1, 3, o, n); },
          [](X x) { return x.n == 1 ? T(3) : 1 + 2 * T(x.i) / T(x.n - 1); } },
        { "RampMul", [](P a, P, P, T* o, TLen n) { T f = 2; Vec::RampMul(a, f, T(0.5), o, n); CHECK(f == 2 + T(n) / 2); },
          [](X x) { return x.a * (2 + T(x.i) / 2); } },
        { "TableLookup", [](P a, P, P, T* o, TLen n) { Vec::TableLookup(a, 2, 3, TablePointer<T>(), 10, o, n); },
          [](X x) {
              // The input is scaled and shifted to a table position, then held within 0 to 9: 1.25
              // becomes 5.5, halfway between entries 5 and 6, while 4 would give 11 and ends at 9.
              const T p = std::clamp(x.a * 2 + 3, T(0), T(9));
              // At most 8, so that entry j + 1 exists. Position 9 then counts as entry 8 plus a
              // fraction of 1, which is the last entry.
              const long j = std::min(long(p), 8l);
              return Table<T>(j) + (p - T(j)) * (Table<T>(j + 1) - Table<T>(j));
          } },
        { "InterpLinear", [](P a, P, P, T* o, TLen n) { Vec::AddScalar(a, 4, o, n); Vec::InterpLinear(TablePointer<T>(), o, o, n); },
          [](X x) {
              // Adding 4 moves the inputs to between 0 and just under 8, since positions must not
              // be negative. For -2.5 the position is 1.5, halfway from 4 to 1, which gives 2.5.
              // The positions lie in the output array, so this interpolation runs in place in all
              // cases.
              const T p = x.a + 4;
              const long j = long(p);
              return Table<T>(j) + (p - T(j)) * (Table<T>(j + 1) - Table<T>(j));
          } },
        { "InterpQuadratic", [](P a, P, P, T* o, TLen n) { Vec::AddScalar(a, 4, o, n); Vec::InterpQuadratic(TablePointer<T>() + 1, o, o, n); },
          [](X x) { // the parabola through three points
              const T p = x.a + 4, f = p - T(long(p));
              // The function also reads the entry before its position, so it gets the table from
              // its second entry on. The formula counts from the first, hence the 1.
              const long j = long(p) + 1;
              const T before = Table<T>(j - 1), here = Table<T>(j), after = Table<T>(j + 1);
              // Passes through all three entries: a fraction of 0 leaves "here", and a fraction of
              // 1 adds up to "after".
              return here + f * (after - before) / 2 + f * f * (after - 2 * here + before) / 2;
          } },
    };
    for (const TElementwise<T>& row : aRows) {
        CAPTURE(row.m_pName);
        for (TLen n = 0; n <= kLongest; ++n)
            for (int iPlace = 0; iPlace < 4; ++iPlace) { // of the result: its own, or that of an input
                // Changes with length and place, so the inputs begin at varying offsets, each one
                // element further than the one before. The separate output has a shift of its own,
                // up to 6.
                const TLen uShift = (n + TLen(iPlace)) % 5;
                TGuarded<T> a(uShift, n, 1), b(uShift + 1, n, 2), c(uShift + 2, n, 3), own((uShift + 3) % 7, n, 4);
                // Copied before the call, because for places 1 to 3 the output overwrites a, b or
                // c.
                const TGuarded<T> in[] = { a, b, c };
                TGuarded<T>& out = iPlace == 0 ? own : iPlace == 1 ? a : iPlace == 2 ? b : c;
                row.m_pVector(a.m_p, b.m_p, c.m_p, out.m_p, n);
                long lWrong = -1;
                for (TLen i = 0; i < n && lWrong < 0; ++i) {
                    // Goes through m_a and the shift; m_p of these copies leads to the arrays that
                    // the call may have changed.
                    const auto At = [i](const TGuarded<T>& g, TLen uFirst) { return g.m_a[8 + uFirst + i]; };
                    const TElement<T> x = { At(in[0], uShift), At(in[1], uShift + 1), At(in[2], uShift + 2), i, n };
                    if (!Same(out.m_p[i], row.m_pPlain(x)))
                        lWrong = long(i);
                }
                CAPTURE(n);
                CAPTURE(iPlace);
                // One check per vector, with the index of the first wrong element in the message.
                REQUIRE(lWrong == -1);
                REQUIRE(out.NothingElseWritten());
            }
    }
}

template <class T> void CheckReductions()
{
    using P = const T*;
    // Runs in double even for float, so the expected value has hardly any rounding error of its
    // own. For an empty vector it returns the start value.
    const auto Fold = [](P p, TLen n, double dFirst, auto&& step) {
        for (TLen i = 0; i < n; ++i)
            dFirst = step(dFirst, double(p[i]), i);
        return dFirst;
    };
    for (TLen n = 0; n <= kLongest; ++n)
        for (TLen uShift = 0; uShift < 5; ++uShift) {
            CAPTURE(n);
            CAPTURE(uShift);
            const TGuarded<T> a(uShift, n, unsigned(n)), b(uShift + 1, n, 2);
            // The first elements of both arrays. b is shifted by one more than a, so the two never
            // have the same alignment.
            P const p = a.m_a + 8 + uShift, q = b.m_a + 9 + uShift;
            const double dSum = Fold(p, n, 0.0, [](double d, double x, TLen) { return d + x; });
            const double dSquares = Fold(p, n, 0.0, [](double d, double x, TLen) { return d + x * x; });
            const double dDot = Fold(p, n, 0.0, [q](double d, double x, TLen i) { return d + x * double(q[i]); });
            const double dMax = Fold(p, n, -INFINITY, [](double d, double x, TLen) { return std::max(d, x); });
            const double dMin = Fold(p, n, INFINITY, [](double d, double x, TLen) { return std::min(d, x); });
            REQUIRE(Same(Vec::Sum(p, n), T(dSum)));
            // The mean of nothing is 0, not the NaN of 0 / 0.
            REQUIRE(Same(Vec::Mean(p, n), n ? T(dSum / double(n)) : T(0)));
            REQUIRE(Same(Vec::SumSquares(p, n), T(dSquares)));
            REQUIRE(Same(Vec::MeanSquare(p, n), n ? T(dSquares / double(n)) : T(0)));
            REQUIRE(Same(Vec::Dot(p, q, n), T(dDot)));
            // Compared exactly, since an extreme is one of the inputs and not the result of
            // arithmetic. An empty vector gives minus infinity here and plus infinity for the
            // minimum.
            REQUIRE(Vec::MaxValue(p, n) == T(dMax));
            REQUIRE(Vec::MinValue(p, n) == T(dMin));
            // The largest magnitude belongs to either the maximum or the minimum: with 2 and -3 it
            // is 3. Empty input gives 0.
            REQUIRE(Vec::MaxMagnitude(p, n) == (n ? T(std::max(dMax, -dMin)) : T(0)));
            // Compares the value at the index, not the index, because equal elements leave more
            // than one right answer. An empty vector has no index and is left out.
            REQUIRE((n ? p[Vec::MaxIndex(p, n)] : T(dMax)) == T(dMax));
            REQUIRE((n ? p[Vec::MinIndex(p, n)] : T(dMin)) == T(dMin));
        }
}

// Those with two outputs, or that change what they are given
template <class T> void CheckOthers()
{
    for (TLen n = 0; n <= kLongest; ++n) {
        CAPTURE(n);
        const TGuarded<T> inA(1, n, 5), inB(2, n, 6);
        T const *const a = inA.m_a + 9, *const b = inB.m_a + 10;
        // True if all n elements match the formula and nothing was written around them. The
        // formula gets the index and reads the inputs, which no call here changes.
        const auto Compare = [n](const TGuarded<T>& out, std::function<T(TLen)> plain) {
            for (TLen i = 0; i < n; ++i)
                if (!Same(out.m_p[i], plain(i)))
                    return false;
            return out.NothingElseWritten();
        };
        TGuarded<T> x(1, n, 1), y(2, n, 2);
        Vec::SinCos(a, x.m_p, y.m_p, n);
        REQUIRE(Compare(x, [=](TLen i) { return std::sin(a[i]); }));
        REQUIRE(Compare(y, [=](TLen i) { return std::cos(a[i]); }));

        T fStart = 2;
        Vec::RampMulStereo(a, b, fStart, T(0.5), x.m_p, y.m_p, n);
        // The start value is passed by reference and moves on by n steps, so that the next block
        // can continue the ramp: with n = 4 it goes from 2 to 4.
        REQUIRE(fStart == 2 + T(n) / 2);
        REQUIRE(Compare(x, [=](TLen i) { return a[i] * (2 + T(i) / 2); }));
        REQUIRE(Compare(y, [=](TLen i) { return b[i] * (2 + T(i) / 2); }));
        // Back to the beginning, as the call above has moved it on.
        fStart = 2;
        Vec::RampMulAddStereo(a, b, fStart, T(0.5), x.m_p, y.m_p, n); // comes to twice as much
        REQUIRE(fStart == 2 + T(n) / 2);
        REQUIRE(Compare(x, [=](TLen i) { return a[i] * (4 + T(i)); }));
        REQUIRE(Compare(y, [=](TLen i) { return b[i] * (4 + T(i)); }));

        Vec::Copy(a, x.m_p, n);
        Vec::Copy(b, y.m_p, n);
        Vec::Swap(x.m_p, y.m_p, n);
        // Reversed after the swap, so y holds the elements of a from last to first while x holds b
        // as it was.
        Vec::Reverse(y.m_p, n);
        REQUIRE(Compare(x, [=](TLen i) { return b[i]; }));
        REQUIRE(Compare(y, [=](TLen i) { return a[n - 1 - i]; }));

        for (bool bRising : { true, false }) {
            std::vector<T> vSorted(a, a + n);
            std::sort(vSorted.begin(), vSorted.end());
            if (!bRising)
                std::reverse(vSorted.begin(), vSorted.end());
            Vec::Sort(x.m_p, n, bRising);
            Vec::Copy(a, x.m_p, n);
            Vec::Sort(x.m_p, n, bRising);
            // Sorting moves elements without changing them, so they must match exactly.
            REQUIRE(std::equal(vSorted.begin(), vSorted.end(), x.m_p));
            // Filled with 0 to n - 1 first, since SortIndices rearranges the indices it finds and
            // leaves a as it is.
            std::vector<unsigned long> vIndices(n);
            for (TLen i = 0; i < n; ++i)
                vIndices[i] = i;
            Vec::SortIndices(a, vIndices.data(), n, bRising);
            // Compares the elements that the indices lead to, so equal ones may come in either
            // order.
            REQUIRE(
                std::equal(vSorted.begin(), vSorted.end(), vIndices.begin(), [a](T f, TLen u) { return a[u] == f; }));
        }

        // The points are (2.5, 1), (7, -8) and (20, 5), evaluated at the indices 0, 1, 2 and so
        // on. The slopes are -9 / 4.5 = -2 and 13 / 13 = 1, so index 5 gives -4 and index 10 gives
        // -5. Before the first point and after the last the end values hold.
        const T aX[] = { T(2.5), 7, 20 }, aY[] = { 1, -8, 5 };
        Vec::PiecewiseLinear(aX, aY, 3, x.m_p, n);
        REQUIRE(Compare(x, [&](TLen i) {
            return i <= 2 ? T(1) : i <= 7 ? 1 - 2 * (T(i) - T(2.5)) : std::min(-8 + (T(i) - 7), T(5));
        }));

        for (bool bPeriodic : { true, false }) {
            const auto Cosines = [=](double a0, double a1, double a2) {
                return [=](TLen i) {
                    // A periodic window divides by n, a symmetric one by n - 1. So a Hann window
                    // of 4 is 0, 0.5, 1, 0.5 if periodic, and one of 5 ends with another 0 if
                    // symmetric. A length of 1 is set apart to avoid 0 / 0.
                    const double d = n == 1 ? 0.0 : 2.0 * M_PI * double(i) / double(bPeriodic ? n : n - 1);
                    return T(a0 - a1 * std::cos(d) + a2 * std::cos(2.0 * d));
                };
            };
            Vec::Hann(x.m_p, n, bPeriodic);
            REQUIRE(Compare(x, Cosines(0.5, 0.5, 0.0)));
            Vec::Hamming(x.m_p, n, bPeriodic);
            REQUIRE(Compare(x, Cosines(0.54, 0.46, 0.0)));
            Vec::Blackman(x.m_p, n, bPeriodic);
            REQUIRE(Compare(x, Cosines(0.42, 0.5, 0.08)));
        }
    }
}
}

TEST_CASE_TEMPLATE("Vectors: element by element, in place too", T, float, double) { CheckElementwise<T>(); }
TEST_CASE_TEMPLATE("Vectors: sums and extremes", T, float, double) { CheckReductions<T>(); }
TEST_CASE_TEMPLATE("Vectors: several outputs, order, windows", T, float, double) { CheckOthers<T>(); }

TEST_CASE("Vectors: conversions round to nearest, ties to even, and hold what doesn't fit")
{
    // Seven values in rotation, an odd number, so each of them comes to lie in different places of
    // a register.
    const float aIn[] = { 0.5f, 1.5f, -2.5f, 0.49f, 40000.0f, -40000.0f, 32767.4f };
    // The ties 0.5, 1.5 and -2.5 go to 0, 2 and -2. For 16 bits 40000 and -40000 are held at 32767
    // and -32768 instead of wrapping; 32 bits have room for them.
    const int aInt32[] = { 0, 2, -2, 0, 40000, -40000, 32767 }, aInt16[] = { 0, 2, -2, 0, 32767, -32768, 32767 };
    for (TLen n = 0; n <= kLongest; ++n) {
        // One element more than converted: it gives even the empty case valid storage, and the 99
        // at the end of the integer vectors shows a write too far.
        std::vector<float> vIn(n + 1), vBack(n + 1);
        std::vector<double> vDouble(n + 1);
        std::vector<int32_t> v32(n + 1, 99);
        std::vector<int16_t> v16(n + 1, 99);
        for (TLen i = 0; i < n; ++i)
            vIn[i] = aIn[i % 7];
        Vec::FloatToInt32(vIn.data(), v32.data(), n);
        Vec::FloatToInt16(vIn.data(), v16.data(), n);
        Vec::FloatToDouble(vIn.data(), vDouble.data(), n);
        Vec::DoubleToFloat(vDouble.data(), vBack.data(), n);
        // Exact, since double holds all float values.
        REQUIRE(vBack == vIn);
        // Starts from the 16-bit results, so 40000 comes back as 32767.
        Vec::Int16ToFloat(v16.data(), vBack.data(), n);
        for (TLen i = 0; i < n; ++i) {
            REQUIRE(v32[i] == aInt32[i % 7]);
            REQUIRE(v16[i] == aInt16[i % 7]);
            REQUIRE(vBack[i] == float(aInt16[i % 7]));
        }
        REQUIRE(v32[n] == 99);
        REQUIRE(v16[n] == 99);
    }
}
