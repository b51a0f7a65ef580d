/*
 * Runs each effect model on noise, silence, broken input and sines, and judges it by level,
 * harmonics and independence of block lengths. Make builds a model ready to play, Play sends a
 * sound through it in blocks, and Partial reads the amplitude of one frequency from the settled
 * end. The last test feeds a pickup model with overlapping windows of string movement instead.
 */
#include "Sound.h"
#include "dsp/models/EffectModels.h"
#include <doctest/doctest.h>
#include <cstring>

using namespace VAVozivuzOvuzadov;

// Gives null for a number outside 0 to 49 or a sample rate the model doesn't accept, so the result
// has to be checked before use. Otherwise the model has its memory, a clean state and has been
// started, in this order.
static std::unique_ptr<ModelData> Make(int iModel, double dRate = 48000.0)
{
    auto pData = ModelFactory::createModelData(RealtimeFXModel(iModel), dRate, 1);
    if (pData) {
        pData->model->Allocate();
        pData->model->Clear();
        pData->model->Start();
    }
    return pData;
}

// Runs a sound through a model in blocks of uBlock, with one control value for those that take it
static std::vector<float> Play(ModelData& data, int iModel, const std::vector<float>& vIn, size_t uBlock,
                               float fControl = 0.5f)
{
    const bool bControl = Helpers::numConditioningValues(RealtimeFXModel(iModel)) > 0;
    // Holds one value per frame of a full block, which is also enough for a shorter last one.
    const std::vector<float> vControl(uBlock, fControl);
    std::vector<float> vOut;
    for (size_t i = 0; i < vIn.size(); i += uBlock) {
        const size_t n = std::min(uBlock, vIn.size() - i);
        float const* const p =
            bControl ? data.model->Process(&vIn[i], vControl.data(), int(n)) : data.model->Process(&vIn[i], int(n));
        // The model returns a pointer to its output, which is copied before the next call can
        // write over it.
        vOut.insert(vOut.end(), p, p + n);
    }
    return vOut;
}

// Models 16 to 23 don't take a plain sound; the pickup test shows number 16 reading six strings
// side by side.
static bool IsEffect(int iModel) { return iModel < 16 || iModel > 23; }

// The amplitude of a sine in the last 4800 frames, which hold whole periods of multiples of 10 Hz
static double Partial(const std::vector<float>& v, double dHz)
{
    // Correlates with one frequency only. Over whole periods other multiples of 10 Hz cancel out,
    // and the factor 2 / 4800 turns the sum into an amplitude.
    std::complex<double> sum = 0.0;
    for (size_t i = v.size() - 4800; i < v.size(); ++i)
        sum += double(v[i]) * std::polar(1.0, -2.0 * M_PI * dHz * double(i) / 48000.0);
    return 2.0 * std::abs(sum) / 4800.0;
}

TEST_CASE("Effect models: bounded, silent for silence, and the same in blocks of any length")
{
    const std::vector<float> vNoise = Noise(9000, 0.5f);
    for (int i = 0; i < 50; ++i) {
        CAPTURE(i);
        auto pData = Make(i);
        REQUIRE(bool(pData));
        if (!IsEffect(i))
            continue;
        CHECK(pData->latency == Make(i < 24 ? 0 : 24)->latency);
        const std::vector<float> vLong = Play(*pData, i, vNoise, 8192);
        // Both runs have to start from the same state, or the end of the first would count as a
        // difference.
        pData->model->Clear();
        const std::vector<float> vShort = Play(*pData, i, vNoise, 37);
        float fDifference = 0.0f;
        for (size_t k = 0; k < vLong.size(); ++k)
            KeepLargest(fDifference, vLong[k] - vShort[k]);
        CHECK(fDifference < 1e-3f);

        pData->model->Clear();
        float fSilence = 0.0f, fWild = 0.0f;
        for (float f : Play(*pData, i, std::vector<float>(3000), 512))
            KeepLargest(fSilence, f);
        CHECK(fSilence < 1e-4f);
        std::vector<float> vWild(5000);
        // Most samples are close to the largest float; of each seventh one, the even are NaN and
        // the odd are -3e38. The state isn't cleared afterwards, so the noise that follows shows
        // whether the model recovers by itself.
        for (size_t k = 0; k < vWild.size(); ++k)
            vWild[k] = k % 7 ? 3e38f : k % 2 ? -3e38f : NAN;
        Play(*pData, i, vWild, 512);
        for (float f : Play(*pData, i, vNoise, 512))
            KeepLargest(fWild, f);
        CHECK(fWild < 20.0f);
    }
    CHECK_FALSE(bool(Make(50)));
    CHECK_FALSE(bool(Make(-1)));
    // Model 3 refuses 192 kHz, while model 17 runs at it.
    CHECK_FALSE(bool(Make(3, 192000.0)));
    CHECK(bool(Make(17, 192000.0)));
}

TEST_CASE("Effect models: each does what it is for")
{
    const std::vector<float> vQuiet = Sine(48000, 200.0f, 0.125f), vLoud = Sine(48000, 200.0f, 0.5f);
    // The strength of the harmonics 2 to 19, from 400 to 3800 Hz, relative to the 200 Hz sine
    // itself.
    const auto Distortion = [](const std::vector<float>& v) {
        double d = 0.0;
        for (int k = 2; k < 20; ++k)
            d += std::norm(Partial(v, 200.0 * k));
        return std::sqrt(d) / Partial(v, 200.0);
    };
    for (int i = 10; i < 16; ++i) { // mastering chains colour a little
        CAPTURE(i);
        const std::vector<float> v = Play(*Make(i), i, vQuiet, 512);
        CHECK(Distortion(v) < 0.01);
        CHECK(Distortion(v) > 1e-5);
        CHECK(std::abs(20.0 * std::log10(Partial(v, 200.0) / 0.125) + 1.2) < 1.0); // music then keeps its loudness
    }
    for (int i : { 0, 1, 2, 3, 4, 5, 8, 9 }) { // more drive, more harmonics, and the table keeps the loudness
        CAPTURE(i);
        auto pData = Make(i);
        // Both settings play on the same model without a reset. That does no harm, as only the
        // last 4800 of 48000 frames are measured.
        const std::vector<float> vClean = Play(*pData, i, vQuiet, 512, 0.0f),
                                 vDriven = Play(*pData, i, vQuiet, 512, 1.0f);
        CHECK(Distortion(vDriven) > 2.0 * Distortion(vClean));
        CHECK(Distortion(vDriven) > 0.02);
        REQUIRE(pData->loudness.size() >= 2);
        CHECK(std::abs(pData->loudness.front().dB) < 12.0f);
        CHECK(pData->loudness.back().dB < pData->loudness.front().dB);
    }
    for (int i : { 6, 7, 10, 11, 12, 13, 14, 15, 47 }) { // 12 dB in, less out
        CAPTURE(i);
        // The inputs differ by a factor of 4. A ratio below 2.6 means that at most 8.3 dB of the
        // 12 come out, and above 1 that louder still stays louder.
        const double dRatio =
            Partial(Play(*Make(i), i, vLoud, 512), 200.0) / Partial(Play(*Make(i), i, vQuiet, 512), 200.0);
        CHECK(dRatio < 2.6);
        CHECK(dRatio > 1.0);
    }
    for (int i : { 24, 25, 27, 30, 35, 37, 38, 40 }) {
        CAPTURE(i);
        CHECK(Distortion(Play(*Make(i), i, vQuiet, 512)) > 0.2);
    }
    const std::vector<float> vOctave = Play(*Make(39), 39, vQuiet, 512);
    CHECK(Partial(vOctave, 400.0) > Partial(vOctave, 200.0));
}

TEST_CASE("Pickup models: a pickup doesn't hear what has a node where it sits")
{
    // Low E string, neck pickup 160 mm from the bridge: half a wave fits in at 82.41 Hz * 648 / 160 = 333.8 Hz
    auto pNeck = Make(16, 44100.0);
    // Moves a window of 266 frames on by 16 and collects the 16 frames each call returns. Only the
    // first of the six strings sounds. Dividing the squares of 1600 frames by 800 gives twice
    // their mean, so the root is the amplitude of a sine.
    const auto Level = [&](double dHz) {
        std::vector<float> vStrings(266 * 6);
        double dPower = 0.0;
        for (int iHop = 0; iHop < 100; ++iHop) {
            for (int t = 0; t < 266; ++t)
                vStrings[size_t(6 * t)] = float(std::sin(2.0 * M_PI * dHz * (16 * iHop + t) / 44100.0));
            float const* const p = pNeck->model->Process(vStrings.data(), 1596);
            for (int i = 0; i < 16; ++i)
                dPower += p[i] * p[i] / 800.0;
        }
        return std::sqrt(dPower);
    };
    CHECK(Level(333.8) < 0.1);
    CHECK(Level(333.8 / 2) > 1.7); // in the middle of the half wave both ways add up
    // The way to the bridge and back is now one and a half waves, and the wave returns inverted,
    // so both add up again. At 333.8 Hz it is one whole wave and they cancel.
    CHECK(Level(333.8 * 1.5) > 1.7);
}
