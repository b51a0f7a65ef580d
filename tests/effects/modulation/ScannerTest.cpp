/*
 * Tests the scanner vibrato as an effect and as a node. Delays reads the delay of the line from a
 * rising input, which shows both depth and speed of the vibrato; noise and sines serve to compare
 * channels and block lengths and to find clicks. The last test stops the rotor and measures the
 * circuit's line by the phase of a sine.
 */
#include "effects/modulation/ScannerVibFX.h"
#include "Knobs.h"
#include <doctest/doctest.h>

static constexpr float kFs = 48000.0f;

// What the sound of a rising line tells: by how many frames it is late, and with it how fast the pitch moves
static std::vector<float> Delays(eVibratoMode eMode)
{
    CScannerVibFX fx(kFs, 1, 1, 512);
    fx.SetMode(eMode);
    fx.GetScanner(0).SetFilterInt(0.0f);
    fx.Reset();
    std::vector<float> v(24000);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 1e-4f * float(i);
    v = Run(fx, { v })[0];
    // The line's gain of 1.45 is divided out before the delay is read. At frame 10000 a delay of
    // 20 frames gives 1.45 * 0.998 = 1.4471, which is turned back into 9980, and 10000 - 9980 =
    // 20.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(i) - 1e4f * v[i] / 1.45f;
    return v;
}

TEST_CASE("Scanner: each vibrato runs along its part of the line, 6.9 times a second")
{
    const struct
    {
        eVibratoMode m_eMode;
        float m_fFrames;
    } aCases[] = { { eVibratoV1, 21.1f }, { eVibratoV2, 31.7f }, { eVibratoV3, 48.0f }, { eVibratoC0, 0.0f } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_eMode);
        const std::vector<float> v = Delays(c.m_eMode);
        // These 7000 frames are just longer than the cycle of 6991, so both turning points lie
        // within them.
        const auto [pLeast, pMost] = std::minmax_element(v.begin() + 1000, v.begin() + 8000);
        // Approx adds 1 to the size it scales by, so the case of 0 frames still has a leeway of
        // about 0.02.
        CHECK(*pMost - *pLeast == doctest::Approx(c.m_fFrames).epsilon(0.02));
        CHECK(Largest(4000, 8000, [&](size_t i) { return v[i + 6991] - v[i]; }) < 0.1f);
    }
}

TEST_CASE("Scanner: mono in place to stereo, the right rotor ahead, in any block length")
{
    const std::vector<float> vNoise = Noise(24000, 0.5f);
    const auto play = [&](long lOutputs, std::vector<long> vBlocks) {
        CScannerVibFX fx(kFs, 1, lOutputs, 512);
        fx.SetMode(eVibratoC3);
        fx.SetStereoPhase(0.25f);
        fx.Reset();
        TSound out(size_t(lOutputs), vNoise);
        for (long i = 0, n = 0; i < 24000; ++n) {
            const long lFrames = std::min(vBlocks[size_t(n) % vBlocks.size()], 24000 - i);
            // The input is the first output buffer itself, so Process has to read a frame before
            // it overwrites it. With one output both pointers are the same.
            float *apOut[2] = { out[0].data() + i, out.back().data() + i }, *pIn = apOut[0];
            TProcessInfo info(i, lFrames, &pIn, apOut);
            fx.Process(&info);
            i += lFrames;
        }
        return out;
    };
    const TSound stereo = play(2, { 512 });
    CHECK(Difference(stereo[0], play(1, { 512 })[0]) < 1e-4f);
    CHECK(Difference(stereo, play(2, { 100, 1, 37 })) < 1e-3f);
    CScannerVibFX ahead(kFs, 1, 1, 512);
    ahead.SetMode(eVibratoC3);
    ahead.Reset();
    // A stereo phase of 0.25 corresponds to 0.5 here; the two calls count differently.
    ahead.GetScanner(0).SetPhase(0.5f);
    CHECK(Difference(stereo[1], Run(ahead, { vNoise })[0]) < 1e-3f);
}

TEST_CASE("Scanner: no click when it is switched, and the rotor is where the song wants it")
{
    CScannerVibFX fx(kFs, 1, 1, 512);
    CScannerVibrato& scanner = fx.GetScanner(0);
    fx.SetMode(eVibratoV3);
    scanner.SetBypass(1, 1.0f); // all rests when the other input goes round it, too
    fx.Reset();
    const std::vector<float> out = Run(fx, { Sine(96000, 200.0f, 0.5f) }, { 480 }, [&](long lFrame) {
        // A change comes every tenth block, by turns of mode and bypass: step 5 sets mode 2, step
        // 6 sets the bypass to 1. The 20 steps reach all seven modes.
        const long lStep = lFrame / 4800;
        if (lFrame % 4800)
            return;
        if (lStep % 2)
            fx.SetMode(eVibratoMode(lStep / 2 % 7));
        else
            scanner.SetBypass(0, float(lStep / 2 % 2));
    })[0];
    CHECK(Peak(out) > 0.4f);
    CHECK(LargestBend(out, 4000) < 1.5e-3f);

    // Step 18 left the bypass at 1, and the rotor would rest.
    scanner.SetBypass(0, 0.0f);
    scanner.SetLfoSyncPoint(100);
    Run(fx, { std::vector<float>(100) });
    // The remainder is the distance to the nearest whole turn, so a phase just below 1 counts as
    // close to 0.
    CHECK(std::abs(std::remainder(scanner.GetPhase(), 1.0f)) < 1e-4f);
}

TEST_CASE("Scanner: the circuit's line is as long as its coils and capacitors make it")
{
    CProcData procData(512, kFs, 0.001f);
    CScannerVibrato scanner(procData, true);
    scanner.SetMode(eVibratoV3);
    scanner.SetRate(0.0f);
    scanner.SetScannerMode(1.0f);
    scanner.Reset();
    long lFrame = 0;
    const auto play = [&](long lFrames, float fHz) { // the last blocks
        std::vector<float> vIn(512), vOut(512), v;
        scanner.SetInput(0, vIn.data());
        scanner.SetOutput(0, vOut.data());
        for (long i = 0; i < lFrames; i += 512, lFrame += 512) {
            for (size_t k = 0; k < 512; ++k)
                vIn[k] = float(std::sin(2.0 * M_PI * double(fHz) * double(lFrame + long(k)) / double(kFs)));
            procData.BeginBlock(512, lFrame);
            scanner.Process();
            v.insert(v.end(), vOut.begin(), vOut.end());
        }
        return v;
    };
    const auto partial = [&](float fPhase) {
        scanner.SetPhase(fPhase);
        const std::vector<float> v = play(32768, 375.0f);
        // The first half is left to settle. The second holds 128 whole periods of 128 frames, so
        // the partial is measured without leakage.
        return Partial(v.data() + 16384, 16384, 375.0 / 48000.0);
    };
    // Between the two ends the sine falls behind by about 0.35 of a period at 375 Hz. That is less
    // than half, so the angle below is unambiguous.
    const std::complex<double> begin = partial(0.0f), end = partial(0.5f);
    // 17 1/2 times the root of 0.5 H * 5.6 nF is 0.93 ms
    CHECK(-std::arg(end / begin) / (2.0 * M_PI * 375.0) == doctest::Approx(0.93e-3).epsilon(0.05));
    CHECK(std::abs(begin) > 0.5);
    CHECK(std::abs(end) > 0.4);
}
