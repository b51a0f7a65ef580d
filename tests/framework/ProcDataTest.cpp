#include "framework/Gen.h"
#include "framework/ProcessInfo.h"
#include "framework/Source.h"
#include <doctest/doctest.h>
#include <cmath>
#include <cstdlib>
#include <stdexcept>
#include <vector>

TEST_CASE("Context: control rate and the most control blocks a block can have")
{
    const struct { float m_fFs, m_fSeconds; long m_lMax, m_lBlock, m_lCount; } aCases[] = {
        { 44100.0f, 0.001f, 512, 32, 16 },
        { 48000.0f, 0.001333f, 512, 64, 8 },
        { 44100.0f, 0.001f, 441, 32, 14 },              // not a whole number of control blocks
        { 44100.0f, 0.001f, 16, 16, 1 },                // shorter than one
        { 1000.0f, 0.001f, 8, 1, 8 },
        { 0.0f, 1.0f, 8, 1, 8 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lMax);
        CProcData procData(c.m_lMax, c.m_fFs, c.m_fSeconds);
        CHECK(procData.m_lControlBlockSize == c.m_lBlock);
        CHECK(procData.m_lNumControlBlocks == c.m_lCount);
        CHECK(procData.m_fInvControlRate * float(procData.m_lControlBlockSize) == doctest::Approx(1.0f));
        procData.BeginBlock(c.m_lMax);
        CHECK(procData.m_lNumSubBlocks <= procData.m_lNumControlBlocks);
    }
    CProcData variable(512, 48000.0f, 1, true);
    variable.SetControlRate(64);
    CHECK(variable.m_lControlBlockSize == 64);
    CHECK(variable.m_lNumControlBlocks == 512); // the rate may go back to 1
    CProcData tooLong(8193, 48000.0f, 32L);
    CHECK_THROWS_AS(CGen{ tooLong }, std::logic_error);
}

TEST_CASE("Processing record: a copy owns what its source owns")
{
    float aSamples[2] = { 1.0f, 2.0f };
    float** ppIn = static_cast<float**>(std::calloc(2, sizeof(float*)));
    ppIn[0] = static_cast<float*>(std::calloc(2, sizeof(float)));
    ppIn[0][1] = 2.0f;
    TProcessInfo source(0, 2, ppIn, nullptr);
    source.m_lNumInputs = 2;
    source.m_lOwnedFrames = 2;
    TProcessInfo copy(source);
    CHECK(copy.m_ppInputs[0] != ppIn[0]);
    CHECK(copy.m_ppInputs[0][1] == 2.0f);
    CHECK(copy.m_ppInputs[1][1] == 0.0f); // a missing channel becomes silence
    float* apIn[] = { aSamples };
    TProcessInfo borrowed(0, 2, apIn, nullptr);
    copy = borrowed;
    CHECK(copy.m_ppInputs == apIn);
}

TEST_CASE("Control source: glides, ramps and jumps")
{
    CProcData procData(320, 32000.0f, 32L); // one control block is a millisecond
    CSource source(procData, 2);
    float aOut[10] = {};
    source.SetOutput(0, aOut);
    const auto Run = [&](long lTicks) {
        procData.BeginBlock(32 * lTicks);
        source.Process();
    };

    source.SetTime(10.0f);
    source.SetValue(1.0f, false); // the first value jumps
    Run(1);
    CHECK(aOut[0] == doctest::Approx(1.0f));
    source.SetValue(0.0f, false);
    Run(10);
    CHECK(aOut[9] == doctest::Approx(std::exp(-2.3)).epsilon(0.001)); // 90 % done in the set time

    source.SetMode(false);
    source.SetValue(1.0f, true);
    source.SetTime(4.0f);
    source.SetValue(3.0f, false);
    Run(3);
    Run(3);
    CHECK(aOut[0] == doctest::Approx(3.0f));
    source.SetTime(0.5f); // shorter than a control block: there at once
    source.SetValue(5.0f, false);
    Run(1);
    CHECK(aOut[0] == 5.0f);
    source.SetTime(4.0f);
    source.SetValue(6.0f, false); // and the next ramp starts from there
    Run(1);
    CHECK(aOut[0] == doctest::Approx(5.25f));

    // The first of a group runs the others: each fills its own lane
    CSource second(procData, 0);
    float aLanes[4] = {};
    ICGen* apGroup[] = { &source, &second };
    source.SetValue(7.0f, true);
    second.SetValue(8.0f, true);
    source.SetOutput(0, aLanes);
    second.SetOutput(0, aLanes);
    procData.BeginBlock(64);
    source.Process(2, 2, apGroup);
    CHECK(std::vector<float>(aLanes, aLanes + 4) == std::vector<float>{ 7.0f, 8.0f, 7.0f, 8.0f });

    source.SetSubValue(1.0f, 0, true);
    source.SetSubValue(2.0f, 1, true);
    source.SetSubValue(9.0f, 2, true);
    CHECK(source.GetValue(true) == 3.0f);
}
