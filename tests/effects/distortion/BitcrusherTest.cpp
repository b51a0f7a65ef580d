/*
 * Checks the bitcrusher engine on its own and inside its two plug-ins. Constants show the limits
 * and steps, a ramp shows how frames are averaged and held, and a sine shows the delay of the
 * second model. In the engine tests, Coefficients followed by Reset gives a fresh start;
 * Coefficients alone changes a running effect and keeps its count, which some checks depend on.
 * The plug-in tests look at compatible settings and at the curve data handed to editors.
 */
#include "effects/distortion/Bitcrusher.h"
#include "../dynamics/Run.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <cstring>

CPlugInShell* NewInstanceCBitcrusherShell();
CPlugInShell* NewInstanceCBitcrusher2Shell();

TEST_CASE("Bitcrusher: limits and steps")
{
    const struct
    {
        // Mode 1 clips, mode 2 starts again from zero beyond the limit (1.2 gives 0.2), and mode 3
        // turns back at the limit and again at zero, with the sign kept: 2.5 goes up to 1, down to
        // 0 and up to 0.5. The steps are 2 / 2^bits: with 3 bits 0.25, so 0.4 goes to 0.5, and
        // half the mix gives 0.45.
        float m_fClipLevel, m_fMode, m_fBits, m_fMix, m_fIn, m_fOut;
    } aCases[] = {
        { 0.0f, 1.0f, 24.0f, 1.0f, 1.2f, 1.0f },
        { 0.0f, 1.0f, 24.0f, 1.0f, -1.2f, -1.0f },
        { 0.0f, 2.0f, 24.0f, 1.0f, 1.2f, 0.2f },
        { 0.0f, 2.0f, 24.0f, 1.0f, -1.5f, -0.5f },
        { 0.0f, 2.0f, 24.0f, 1.0f, 1e30f, 0.0f }, // ends at once, somewhere within the limit
        { 0.0f, 3.0f, 24.0f, 1.0f, 1.2f, 0.8f },
        { 0.0f, 3.0f, 24.0f, 1.0f, -2.5f, -0.5f },
        { -20.0f, 3.0f, 24.0f, 1.0f, 0.25f, 0.05f },
        { 0.0f, 1.0f, 1.0f, 1.0f, 0.4f, 0.0f },
        { 0.0f, 1.0f, 1.0f, 1.0f, -0.6f, -1.0f },
        { 0.0f, 1.0f, 3.0f, 1.0f, 0.4f, 0.5f },
        { 0.0f, 1.0f, 3.0f, 0.5f, 0.4f, 0.45f },
        { 0.0f, 1.0f, 2.5f, 1.0f, 0.0f, 0.0f }, // half bits keep silence too
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fIn);
        CAPTURE(c.m_fOut);
        CBitcrusher fx(48000.0f, 1, 512, false);
        CHECK(fx.Coefficients(0.0f, c.m_fClipLevel, c.m_fMode, c.m_fBits, 1.0f, c.m_fMix) == 0);
        fx.Reset();
        const float f = Run(fx, { std::vector<float>(100, c.m_fIn) })[0][50];
        // For 1e30 a float has no digits left to say where it ends up, so only the limit itself is
        // checked.
        CHECK(std::abs(f - c.m_fOut) < (c.m_fIn > 1e3f ? 1.0f : 1e-5f));
    }
}

TEST_CASE("Bitcrusher: holds the mean of so many frames, whatever the blocks, and goes on when there are fewer")
{
    CBitcrusher fx(48000.0f, 1, 512, false);
    fx.Coefficients(0.0f, 0.0f, 1.0f, 24.0f, 40.0f, 1.0f);
    fx.Reset();
    std::vector<float> vIn(400);
    for (size_t i = 0; i < vIn.size(); ++i)
        vIn[i] = 0.002f * float(i);
    const std::vector<float> vOut = Run(fx, { vIn }, { 7, 64, 1 })[0];
    // (i + 1) / 40 * 40 counts the frames in full groups. Frame 39 completes the first: the mean
    // of 0 to 39 is 19.5, which is 40 - 20.5. It is held up to frame 78, and frame 79 brings 59.5.
    for (size_t i = 39; i < vIn.size(); ++i)
        CHECK(std::abs(vOut[i] - 0.002f * (float((i + 1) / 40 * 40) - 20.5f)) < 1e-5f);

    // The 400 frames before were ten full groups, so the count now stands at 30. An effect that
    // waited for exactly 10 would never finish a group again.
    Run(fx, { std::vector<float>(30) }); // the count is past 10 now
    fx.Coefficients(0.0f, 0.0f, 1.0f, 24.0f, 10.0f, 1.0f);
    CHECK(Run(fx, { std::vector<float>(30, 0.5f) })[0][25] == doctest::Approx(0.5f));

    fx.Coefficients(0.0f, 0.0f, 1.0f, 24.0f, 1.0f, 1.0f);
    Run(fx, { std::vector<float>(30, 0.5f) });
    fx.Coefficients(0.0f, 0.0f, 1.0f, 24.0f, 40.0f, 1.0f);
    CHECK(Run(fx, { std::vector<float>(30, 0.5f) })[0][5] == doctest::Approx(0.5f)); // no gap before the first mean
}

TEST_CASE("Bitcrusher II: its dry sound is as late as the other, and it takes settings of the first one")
{
    CBitcrusher fx(48000.0f, 1, 512, true);
    fx.Coefficients(0.0f, 0.0f, 1.0f, 24.0f, 1.0f, 0.5f);
    fx.Reset();
    const std::vector<float> vIn = Sine(4800, 5000.0f, 0.5f), vOut = Run(fx, { vIn }, { 100, 13 })[0];
    const size_t uLate = size_t(fx.GetProcessDelay());
    // With 24 bits and groups of one frame the crushed half is nearly the input, only late. A dry
    // half with another delay would partly cancel it, as a period of 5000 Hz is just 9.6 frames.
    CHECK(Largest(1000, 4800, [&](size_t i) { return vOut[i] - vIn[i - uLate]; }) < 1e-3f);

    CTestPlugIn plugIn(NewInstanceCBitcrusher2Shell());
    tSetHeader header{};
    std::vector<char> vBlob = SettingOf(*plugIn);
    header = ReadSetHeader(vBlob.data());
    for (uint32_t uID : { 163u, 282u, 164u }) {
        header.plugInID = uID;
        CHECK(plugIn->CheckCompatibility(header) == (uID != 164));
    }
}

TEST_CASE("Bitcrushers: editors see what becomes of a sine")
{
    CTestPlugIn first(NewInstanceCBitcrusherShell()), second(NewInstanceCBitcrusher2Shell());
    constexpr int kDrive = 1;
    for (CTestPlugIn* p : { &first, &second })
        (*p)->CtrlSetValue(kDrive, 0.0f);
    const VXPlugInUserDataCpp_Data points(first->GetProperty(MakePropertyID(1000))),
        offsets(second->GetProperty(MakePropertyID(1000)));
    // Must hold before the copies below, which take the size of the arrays and not that of the
    // data.
    REQUIRE((points.GetLength() == 135 * 4 && offsets.GetLength() == 141 * 4));
    float aPoints[135];
    int32_t aOffsets[141];
    std::memcpy(aPoints, points.GetBytes(), sizeof aPoints);
    std::memcpy(aOffsets, offsets.GetBytes(), sizeof aOffsets);
    // 135 points span one period with both ends, hence 134 steps. With 12 bits a step is 2 / 4096
    // = 1 / 2048.
    CHECK(std::abs(aPoints[11] - std::sin(2.0 * M_PI * 11.0 / 134.0)) < 1.0f / 2048.0f); // 12 bits
    CHECK((aOffsets[2] == 0 && aOffsets[138] == 0));
    // The offsets have three entries ahead of the 135 points and three behind, so point 11 is
    // entry 14. A full swing is 55 units.
    CHECK(std::abs(float(aOffsets[3 + 11]) + 55.0f * aPoints[11]) < 1.5f); // upwards is less
}
