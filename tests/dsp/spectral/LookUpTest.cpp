/*
 * Checks table lookup nodes, interpolation formulas and small vector helpers against values worked
 * out by hand. The table nodes are filled, finalized and then run both by block and by sample,
 * which must agree. The edges get most of the attention: input beyond the table, NaN, denormals,
 * too few points and refused memory. The last case forks while another thread allocates, to catch
 * a child left waiting for a lock.
 */
#include "dsp/spectral/LagrangeInterpolation.h"
#include "dsp/spectral/MyInterpol.h"
#include "dsp/spectral/TableLookUp.h"
#include "dsp/spectral/VectorStatistics.h"
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <thread>

TEST_CASE("Table lookup: entries, ends and what lies between and beyond them")
{
    CProcData data(16, 48000.0f, 4L);
    int iSize;
    CLinearTableLookUp linear(data, 3);
    const float aCurve[3] = { 0, 1, 4 };
    std::copy_n(aCurve, 3, linear.Table(iSize));
    linear.FinalizeTable();
    CHermiteTableLookUp cubic(data, 4, 1);
    for (int i = 0; i < 4; ++i)
        cubic.Table(iSize, 0)[i] = float(i);
    cubic.FinalizeTable();

    float aIn[6] = { -1, 0, 0.5f, 1, 2, -INFINITY }, aOut[6];
    // Input -1..1 spans the table. 0.5 is position 1.5 in the linear one, between 1 and 4, so 2.5.
    // In the cubic one it is 2.25; the last entry is repeated as the missing neighbour, which
    // flattens the slope there and gives 2.2734 instead of 2.25.
    const float aLinear[6] = { 0, 1, 2.5f, 4, 4, 0 }, aCubic[6] = { 0, 1.5f, 2.2734375f, 3, 3, 0 };
    data.BeginBlock(6);
    for (ICGen* pNode : { static_cast<ICGen*>(&linear), static_cast<ICGen*>(&cubic) }) {
        pNode->SetInput(aIn);
        pNode->SetOutput(aOut);
        pNode->Process();
        for (int i = 0; i < 6; ++i) {
            float f = aIn[i];
            pNode == &linear ? linear.ProcessSample(f) : cubic.ProcessSample(f);
            CHECK(aOut[i] == doctest::Approx((pNode == &linear ? aLinear : aCubic)[i]));
            CHECK(f == doctest::Approx(aOut[i]));
        }
    }
    aIn[2] = NAN; // the block takes the table's middle
    cubic.Process();
    CHECK((aOut[0] == 1.5f && aOut[5] == 1.5f));
    // Here only the damaged sample falls back, to the first entry, while the cubic node above gave
    // up its whole block.
    linear.Process();
    CHECK(aOut[2] == 0.0f);
}

TEST_CASE("Table lookup: several tables blend, and the modulation stays as it was")
{
    CProcData data(16, 48000.0f, 4L);
    CHermiteTableLookUp lookUp(data, 4, 3);
    int iSize;
    for (int t = 0; t < 3; ++t)
        std::fill_n(lookUp.Table(iSize, t), 4, float(4 * t));
    lookUp.FinalizeTable();
    // Modulation 0..1 spans the three tables of 0, 4 and 8: 0.125 is position 0.25, hence 1, and 7
    // is held at the last table.
    float aIn[5] = {}, aModulation[5] = { 0, 0.125f, 0.75f, 1, 7 }, aOut[5];
    const float aExpected[5] = { 0, 1, 6, 8, 8 };
    lookUp.SetInput(aIn);
    lookUp.SetOutput(aOut);
    lookUp.SetModulation(0, aModulation);
    data.BeginBlock(5);
    // Scaling the modulation in place would show in the second pass, where 0.125 would have become
    // 0.25 and given 2.
    for (int iPass = 0; iPass < 2; ++iPass) { // two channels share one modulation
        lookUp.Process();
        for (int i = 0; i < 5; ++i)
            CHECK(aOut[i] == doctest::Approx(aExpected[i]));
    }
}

TEST_CASE("Interpolation by polynomials and by lines")
{
    const float aCubes[4] = { 0, 1, 8, 27 };
    // The fraction counts from the second of four points, so this is 1.5 cubed. With eight points
    // it counts from the fourth.
    CHECK(LagrangeInterpolation4(aCubes, 0.5f) == doctest::Approx(3.375f));
    CHECK(LagrangeInterpolation4(std::span<const float>(aCubes, 3), 0.5f) == 0.0f);
    float aPower[8];
    for (int k = 0; k < 8; ++k)
        aPower[k] = std::pow(float(k) - 3.0f, 7.0f);
    for (float f : { 0.0f, 0.3f, 1.0f })
        CHECK(LagrangeInterpolation8(aPower, f) == doctest::Approx(std::pow(f, 7.0f)).epsilon(1e-4));

    CMyInterpol lines(3);
    float aValues[3] = { 1, 3, 5 };
    lines.SetBreakpoints(1, 10.0f);
    lines.SetValues(aValues);
    CHECK(lines.GetValue(5.0f) == 2.0f);
    CHECK(lines.GetValue(-1L) == 1.0f);
    // Only the breakpoint at 10 was set; from there on the last value holds, not the 3 in between.
    CHECK(lines.GetValue(10L) == 5.0f);
    CHECK(lines.GetValue(NAN) == 1.0f);
}

TEST_CASE("Vector statistics")
{
    float aFlush[9] = { 1e-40f, -1e-40f, 1e-38f, 2e-38f, -0.0f, 0.0f, 1.17549435e-38f, NAN, -INFINITY };
    CHECK(FlushDenormalsToZero(aFlush, 9) == aFlush);
    // Anything below the smallest normal float, 1.1755e-38, becomes a positive zero, while a zero
    // that was already negative keeps its sign.
    CHECK((aFlush[0] == 0.0f && !std::signbit(aFlush[1]) && aFlush[2] == 0.0f && aFlush[3] == 2e-38f));
    CHECK((std::signbit(aFlush[4]) && aFlush[6] == 1.17549435e-38f && std::isnan(aFlush[7]) && std::isinf(aFlush[8])));

    float fOffset;
    CHECK(Maximum(1, 2, 1, &fOffset) == 2.0f);
    // The parabola through 0, 1, 1 peaks half a step to the right of the middle, at 1 + 0.125.
    // Three equal values have no peak to solve for and return the value itself.
    CHECK(Maximum(0, 1, 1, &fOffset) == 1.125f);
    CHECK(fOffset == 0.5f);
    CHECK(Maximum(1, 1, 1, nullptr) == 1.0f);
    CHECK(median({ 3, 1, 2 }) == 2.0f);
    CHECK(median({ 4, 1, 3, 2 }) == 2.5f);
    // The squares around the mean of 5 add up to 32, divided by n - 1 = 7; a single value would
    // divide by zero and gives 0 instead.
    CHECK(stddev({ 2, 4, 4, 4, 5, 5, 7, 9 }) == doctest::Approx(2.13809));
    CHECK(stddev({ 5 }) == 0.0f);
    CHECK(CFloatVec::AllocateIfAvailable(16, [](unsigned long long) { return false; }) == nullptr);
    // The callback is asked in bytes, 17 * 4 = 68. The memory arrives zeroed and is released with
    // free.
    float* const p = CFloatVec::AllocateIfAvailable(17, [](unsigned long long uBytes) { return uBytes == 68; });
    REQUIRE(p);
    CHECK(p[16] == 0.0f);
    std::free(p);
}

TEST_CASE("A forked child gets memory, even if another thread of its parent was just getting some")
{
    std::atomic<bool> bStop{ false };
    std::thread loader([&] {
        while (!bStop)
            std::free(CFloatVec::AllocateIfAvailable(1 << 22, nullptr));
    });
    for (int i = 0; i < 5; ++i) {
        const pid_t child = fork();
        // Only the forking thread lives on in the child, so a lock held by the loader would never
        // be released there. The alarm turns such a hang into a failing status, and _exit skips
        // the parent's exit handlers.
        if (child == 0) {
            alarm(10);
            _exit(!CFloatVec::AllocateIfAvailable(16, nullptr));
        }
        // -1 makes the check fail if waitpid never fills in a status.
        int iStatus = -1;
        waitpid(child, &iStatus, 0);
        CHECK(iStatus == 0);
    }
    bStop = true;
    loader.join();
}
