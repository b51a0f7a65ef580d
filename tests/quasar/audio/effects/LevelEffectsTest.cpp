/*
 * Checks effects that change level against numbers from their curves, mostly by feeding constant
 * samples, for which one output value tells the gain. Settled repeats a constant until a
 * compressor has come to rest, and the distortion curves are read from a single block. The exciter
 * needs tones instead, as its gain depends on frequency.
 */
#include "quasar/audio/effects/Amplifier.h"
#include "quasar/audio/effects/Distortion.h"
#include "quasar/audio/effects/KACompressor.h"
#include "quasar/audio/effects/PowerCompressor.h"
#include <algorithm>
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;
using doctest::Approx;

static constexpr float kFs = 48000.0f;

// What a constant becomes after some blocks; left and right have to be alike
template <class F> static float Settled(float fLevel, int iBlocks, F&& process)
{
    float aLeft[64], aRight[64];
    for (int b = 0; b < iBlocks; ++b) {
        std::fill_n(aLeft, 64, fLevel);
        std::fill_n(aRight, 64, fLevel);
        process(aLeft, aRight);
        CHECK(std::equal(aLeft, aLeft + 64, aRight));
    }
    return aLeft[63];
}

TEST_CASE("Quasar effects: compressors hold levels as their curves say")
{
    // Twice as loud, with a soft curve above 0.31; what is beyond full scale stays there
    const struct
    {
        float m_fAmount, m_fIn, m_fOut;
    } aSimple[] = {
        { 0.0f, 0.5f, 0.5f }, { 0.5f, 0.1f, 0.198f }, { 0.5f, 0.3f, 0.5247f },
        { 0.5f, 1.0f, 1.0f }, { 0.5f, 3.0f, 1.0f },   { 0.0f, 3.0f, 1.0f },
    };
    for (const auto& c : aSimple) {
        CAPTURE(c.m_fAmount);
        CAPTURE(c.m_fIn);
        KACompressor compressor;
        compressor.reset(kFs);
        const float f = Settled(
            c.m_fIn, 1, [&](float* l, float* r) { compressor.process(true, c.m_fAmount, 1.0f, 64, l, r, false); });
        CHECK(f == Approx(c.m_fOut).epsilon(0.002));
    }

    // Threshold -24 dB where a doubling counts 6; the knee is 8.16 dB wide
    const struct
    {
        float m_fLevelDb, m_fRatio, m_fGainDb;
    } aPower[] = {
        { -36.0f, 4.0f, 0.0f },
        { -24.0f, 4.0f, -0.765f },
        { -12.0f, 4.0f, -9.0f },
        { 0.0f, 2.0f, -12.0f },
    };
    // Above the knee the gain is -(level - threshold) * (1 - 1/ratio): 12 dB over at 4:1 gives -9,
    // and 24 dB over at 2:1 gives -12. At the threshold itself a quadratic knee gives an eighth of
    // its width times 0.75, which is 0.765.
    for (const auto& c : aPower) {
        CAPTURE(c.m_fLevelDb);
        PowerCompressor compressor;
        compressor.reset(kFs);
        // Six to a doubling, not 6.02, so -36 is exactly 1/64. The check below converts back in
        // the same way.
        const float fIn = std::exp2(c.m_fLevelDb / 6.0f);
        const float f = Settled(fIn, 1000, [&](float* l, float* r) {
            compressor.process(false, 10.0f, 200.0f, -24.0f, c.m_fRatio, 12.0f, 64, l, r);
        });
        CHECK(std::abs(6.0f * std::log2(f / fIn) - c.m_fGainDb) < 0.02f);
    }
}

TEST_CASE("Quasar effects: distortion, gain and pan")
{
    const auto shape = [](float fIn, void (*process)(float*, int, float, float), float fAmount) {
        float af[64];
        std::fill_n(af, 64, fIn);
        process(af, 64, fAmount, fAmount);
        return af[10];
    };
    // Full scale stays put whatever the amount, while small input to the tube curve grows by up to
    // five times.
    for (const float fAmount : { 0.0f, 0.25f, 1.0f }) {
        CHECK(shape(1.0f, Distortion::processMech, fAmount) == Approx(1.0f));
        CHECK(shape(-1.0f, Distortion::processTube, fAmount) == Approx(-1.0f));
        CHECK(shape(0.1f, Distortion::processTube, fAmount) == Approx(0.1f * (1.0f + 4.0f * fAmount)));
    }
    // Beyond full scale the tube curve turns back: 2 comes out as 0.18, and 20 ends at the
    // opposite limit.
    CHECK(shape(2.0f, Distortion::processTube, 0.25f) == Approx(0.18f).epsilon(0.01));
    CHECK(shape(20.0f, Distortion::processTube, 0.25f) == -1.0f);

    float aBits[] = { 0.1f, -0.1f, 0.3f, -0.3f, 1e-6f };
    Distortion::processBitRed(aBits, 5, 1, false);
    // With one bit the steps are 0.5, so 0.3 goes to 0.5. Both 0.1 and -0.1 give plus 1/32768
    // instead of zero, and only the tiny value becomes a true zero.
    const float aWanted[] = { 1.0f / 32768.0f, 1.0f / 32768.0f, 0.5f, -0.5f, 0.0f };
    for (int i = 0; i < 5; ++i)
        CHECK(aBits[i] == aWanted[i]);

    // The exciter leaves lows alone and lifts highs
    for (const float fHz : { 200.0f, 10000.0f }) {
        CAPTURE(fHz);
        Exciter exciter;
        exciter.setSampleRate(kFs);
        float fPeak = 0.0f;
        for (int b = 0; b < 300; ++b) {
            float aLeft[64], aRight[64];
            // fmod keeps the argument within one cycle, as a float sine of a large angle loses
            // accuracy.
            for (int i = 0; i < 64; ++i)
                aLeft[i] = aRight[i] = 0.1f * std::sin(6.2831853f * std::fmod(fHz / kFs * float(64 * b + i), 1.0f));
            exciter.process(aLeft, aRight, 64, 1.0f, 1.0f);
            if (b > 250)
                fPeak = std::max(fPeak, *std::max_element(aLeft, aLeft + 64));
        }
        // The extra parentheses hand doctest a single bool, since it would otherwise split the
        // expression at the first comparison.
        CHECK((fHz < 1000.0f ? std::abs(fPeak - 0.1f) < 0.005f : fPeak > 0.3f));
    }

    Amplifier amplifier(kFs);
    float aLeft[64], aRight[64];
    for (int b = 0; b < 2; ++b) {
        std::fill_n(aLeft, 64, 1.0f);
        std::fill_n(aRight, 64, 1.0f);
        amplifier.process(2.0f, 64, aLeft, aRight);
        CHECK(aLeft[0] == 2.0f); // the racks fade it in
    }
    Panner panner;
    panner.reset(kFs);
    for (int b = 0; b < 2; ++b) {
        std::fill_n(aLeft, 64, 1.0f);
        std::fill_n(aRight, 64, 1.0f);
        panner.process(0.25f, 64, aLeft, aRight);
    }
    // The squares of the two gains add up to about 1.97, close to the 2 of the input.
    CHECK(aLeft[0] == Approx(1.2797f).epsilon(0.001));
    CHECK(aRight[63] == Approx(0.5734f).epsilon(0.001));
}
