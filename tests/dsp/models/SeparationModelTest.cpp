/*
 * Runs the bundled separation model once on a made stereo mix and checks the spectra it returns
 * for six stems. The mix gives each stem under test a sound of its own: notes and tones on one
 * channel or both, and clicks. First the stems are added up and held against a transform of the
 * left channel, then Share measures how much of the power at a sound's frequency went to its stem.
 */
#include "Sound.h"
#include "dsp/models/SeparationModel.h"
#include "platform/Bundles.h"
#include <doctest/doctest.h>

TEST_CASE("Separation model: stems add up to the mix, and each holds its own")
{
    const KolxRef<__KolxURL> pURL = KolxAdopt(ke77nsfms3_8024::URLOfModelInThisBundle());
    const auto pModel = MLModel::Load(pURL.Get(), {});
    REQUIRE(bool(pModel));
    CHECK_FALSE(bool(MLModel::Load(nullptr, {})));

    constexpr long kSamples = CSeparationModel::kSamples, kFrames = CSeparationModel::kFrames,
                   kBins = CSeparationModel::kBins;
    const auto pIn = MLArray::Create({ 1, 2, kSamples });
    const auto pRe = MLArray::Create({ 1, 12, kFrames, kBins }), pIm = MLArray::Create({ 1, 12, kFrames, kBins });
    float *const pLeft = pIn->Data(), *const pRight = pLeft + kSamples;
    const auto Tone = [](double dHz, long i) { return 0.2f * float(std::sin(2.0 * M_PI * dHz * double(i) / 44100.0)); };
    for (long i = 0; i < kSamples; ++i) {
        // The long note ends at the centre of frame 1000 and the short one spans about frames 1061
        // to 1083, which sets the ranges checked below.
        const bool bBass = i < 512000 || (i >= 543000 && i < 555000); // the last note is a short one
        const float fMiddle = (bBass ? Tone(58.1, i) : 0.0f) + Tone(990.5, i) + (i % 22050 == 11025 ? 3.0f : 0.0f);
        pLeft[i] = fMiddle + Tone(2002.6, i) + Tone(193.8, i);
        pRight[i] = fMiddle + Tone(3999.3, i);
    }
    REQUIRE(pModel->Predict(*pIn, { { { "var_11707", pRe.get() }, { "var_11751", pIm.get() } } }));

    // The spectra themselves: frame 600 against a plain transform, in which all stems take part
    const auto At = [&](const MLArray& array, long lStem, long lChannel, long t, long lBin) {
        // Twelve planes, two channels for each of six stems, then frames, then bins.
        return array.Data()[((2 * lStem + lChannel) * kFrames + t) * kBins + lBin];
    };
    for (long lBin : { 0L, 3L, 46L, 93L, 500L, 1024L }) {
        CAPTURE(lBin);
        std::complex<double> expected = 0.0, sum = 0.0;
        // Frame 600 is centred on sample 600 * 512, under a Hann window of 2048. The remainder
        // keeps the angle small and leaves the phase as it is.
        for (long n = 0; n < 2048; ++n)
            expected += 0.5 * (1.0 - std::cos(2.0 * M_PI * double(n) / 2047.0)) * double(pLeft[600 * 512 - 1024 + n]) *
                        std::polar(1.0, -2.0 * M_PI * double(n * lBin % 2048) / 2048.0);
        for (long s = 0; s < 6; ++s)
            sum += std::complex<double>(At(*pRe, s, 0, 600, lBin), At(*pIm, s, 0, 600, lBin));
        CHECK(std::abs(sum - expected) < 1e-3);
    }

    // The share of a stem in the power around a frequency, over both channels and a frame or all of them
    const auto Share = [&](EStem eStem, double dHz, long lFirst, long lEnd) {
        double dAll = 0.0, dStem = 0.0;
        // A bin is 44100 / 2048 = 21.533 Hz wide, and four around the frequency are taken: 58.1 Hz
        // gives 2.7, so bins 1 to 4.
        for (long t = lFirst; t < lEnd; ++t)
            for (long lBin = long(dHz / 21.533) - 1; lBin < long(dHz / 21.533) + 3; ++lBin)
                for (long c = 0; c < 2; ++c)
                    for (long s = 0; s < 6; ++s) {
                        const double d = std::hypot(At(*pRe, s, c, t, lBin), At(*pIm, s, c, t, lBin));
                        dAll += d * d;
                        dStem += s == long(eStem) ? d * d : 0.0;
                    }
        return dStem / dAll;
    };
    CHECK(Share(EStem::Bass, 58.1, 100, 1000) > 0.95); // as wide as a drum, but it lasts
    CHECK(Share(EStem::Bass, 58.1, 1061, 1085) > 0.9);
    CHECK(Share(EStem::Centre, 990.5, 100, 1000) > 0.9);
    CHECK(Share(EStem::Left, 2002.6, 100, 1000) > 0.9);
    CHECK(Share(EStem::Left, 193.8, 100, 1000) > 0.8); // no bass
    CHECK(Share(EStem::Right, 3999.3, 100, 1000) > 0.9);
    // The eleventh click is at sample 231525, just after the centre of frame 452, and no tone lies
    // near 8000 Hz.
    const long lClick = (11025 + 10 * 22050) / 512;
    CHECK(Share(EStem::Percussion, 8000.0, lClick, lClick + 1) > 0.9);
}
