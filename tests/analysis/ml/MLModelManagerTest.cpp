/*
 * Sends sines, clicks, noise and silence through a model manager and checks the delay, the
 * changeovers between models, the refusals and the loudness curve. The tests ask for a model with
 * UpdateModelsOnMainThread and then let TPlayer push a stream through ProcessModel, since a
 * pending swap is carried out by playing. The player, the processing data and the manager share
 * the song position, which runs on from one Play to the next. One test plays on a second thread
 * while the main thread keeps choosing models.
 */
#include "Sound.h"
#include "analysis/ml/MLModelManager.h"
#include <doctest/doctest.h>
#include <stdexcept>
#include <thread>

using VAVozivuzOvuzadov::ModelLoudnessPair;
using VAVozivuzOvuzadov::RealtimeFXModel;

static MLModelManager::TModelSet Models(std::initializer_list<int> models)
{
    MLModelManager::TModelSet set;
    for (int i : models)
        set.insert(RealtimeFXModel(i));
    return set;
}

// Plays a stream through a manager in blocks of the given lengths, in turn
struct TPlayer
{
    // The last block is cut to what is left: 480 samples in blocks of kOdd go through as 1, 37 and
    // 442. The lengths must be positive and the list not empty, or the loop would never advance or
    // would read past the list.
    std::vector<float> Play(const std::vector<float>& vIn, std::initializer_list<long> blocks)
    {
        std::vector<float> vOut;
        auto it = blocks.begin();
        for (size_t i = 0; i < vIn.size();) {
            const long n = std::min<long>(*it, long(vIn.size() - i));
            // The input is const but the manager takes pointers to writable samples, so it works
            // on a copy of the block.
            std::vector<float> vBlock(vIn.begin() + long(i), vIn.begin() + long(i) + n);
            float* p = vBlock.data();
            // Length and position must be announced before the manager processes the block that
            // they describe.
            m_ProcData.BeginBlock(n, m_lPosition);
            const std::span<float*> out = m_Manager.ProcessModel({ &p, 1 }, int(n));
            vOut.insert(vOut.end(), out[0], out[0] + n);
            m_lPosition += n;
            i += size_t(n);
            it = ++it == blocks.end() ? blocks.begin() : it;
        }
        return vOut;
    }
    CProcData& m_ProcData;
    MLModelManager& m_Manager;
    // Kept between calls of Play, so that several calls make one continuous stream; adding to it
    // from outside makes the song jump.
    long m_lPosition = 0;
};

static constexpr std::initializer_list<long> kEven = { 512 }, kOdd = { 1, 37, 501, 64 };

TEST_CASE("Model manager: as late as it says and alike in blocks of any length, also at half the rate")
{
    for (float fFs : { 48000.0f, 192000.0f }) {
        CAPTURE(fFs);
        std::vector<float> vIn(8000), aOut[2];
        vIn[1001] = 0.1f;
        for (int i = 0; i < 2; ++i) {
            CProcData procData(512, fFs, 32L);
            MLModelManager manager(procData, 1, 20.0f, Models({ 10, 12 }));
            manager.UpdateModelsOnMainThread(RealtimeFXModel(10));
            aOut[i] = TPlayer{ procData, manager }.Play(vIn, i == 0 ? kEven : kOdd);
            // The click is the one sample that isn't zero, so the highest output sample shows
            // where it came out. Its distance from 1001 is the real delay, and one sample of
            // rounding is allowed.
            const auto it = std::ranges::max_element(aOut[i]);
            CHECK(std::abs(it - aOut[i].begin() - 1001 - long(manager.GetMaximumLatency())) <= 1);
        }
        CHECK(Difference(aOut[0], aOut[1]) < 1e-5f);
    }
}

TEST_CASE("Model manager: models change without a click, and the last one asked for plays")
{
    CProcData procData(512, 48000.0f, 32L);
    MLModelManager manager(procData, 1, 20.0f, Models({ 0, 3, 6 }));
    float fControl = 0.7f;
    manager.UpdateConditioning({ &fControl, 1 });
    const std::vector<float> vIn = Sine(48000, 100.0f, 0.1f);
    const auto Ask = [&](int iModel) { manager.UpdateModelsOnMainThread(RealtimeFXModel(iModel)); };

    TPlayer player{ procData, manager };
    Ask(0);
    CHECK(manager.IsSwapPending());
    const std::vector<float> vFirst = player.Play(vIn, kOdd);
    CHECK_FALSE(manager.IsSwapPending());
    constexpr float kClick = 1e-3f;

    Ask(3);
    // 480 samples are 10 ms, and also exactly one cycle of 100 Hz. The next stream therefore goes
    // on in phase, and a bend at the seam can't come from the input.
    std::vector<float> vChange = player.Play(Sine(480, 100.0f, 0.1f), kOdd); // in the middle of its fade
    Ask(0);
    const std::vector<float> vBack = player.Play(vIn, kOdd);
    // Joined before measuring, so that the seam between the two calls is checked for a click as
    // well.
    vChange.insert(vChange.end(), vBack.begin(), vBack.end());
    CHECK(LargestBend(vChange) < kClick);
    // vBack had the same input and ends on the same model as vFirst, so once the fades are over
    // its last 4800 samples must match sample for sample.
    CHECK(Largest(43200, 48000, [&](size_t i) { return vBack[i] - vFirst[i]; }) < 1e-4f);

    Ask(6);
    CHECK(LargestBend(player.Play(vIn, kOdd)) < kClick);
    CHECK_FALSE(manager.IsSwapPending());
    manager.Idle();
    Ask(0); // made ready again
    CHECK(LargestBend(player.Play(vIn, kOdd)) < kClick);
}

TEST_CASE("Model manager: a model that is chosen again has forgotten what it played")
{
    for (const int iModel : { 0, 5, 10, 30 })
        for (const bool bReset : { false, true }) {
            CAPTURE(iModel);
            CAPTURE(bReset);
            // The manager refuses models that differ in their number of conditioning values, as 3
            // and 12 do, so the partner has to suit the model: 0 and 5 get 3, 10 gets 12, and 30
            // gets 26.
            const int iOther = iModel < 10 ? 3 : iModel < 16 ? 12 : 26;
            CProcData procData(512, 48000.0f, 32L);
            MLModelManager manager(procData, 1, 20.0f, Models({ iModel, iOther }));
            TPlayer player{ procData, manager };
            const std::vector<float> vSilence(24000);
            const auto play = [&](int i, std::vector<float> const& vIn) {
                manager.UpdateModelsOnMainThread(RealtimeFXModel(i));
                return player.Play(vIn, kEven);
            };
            // What a model gives for silence need not be zero, so its own resting level is the
            // yardstick for the check at the end.
            const float fResting = Peak(play(iModel, vSilence));
            play(iModel, Noise(24000, 2.0f));
            play(iOther, Noise(24000, 2.0f));
            // Two ways to make the model forget: an explicit Reset after it has been chosen again
            // for one block, or just a song position that doesn't follow on from the last block.
            if (bReset) {
                play(iModel, std::vector<float>(512));
                manager.Reset();
            } else {
                player.m_lPosition += 100000; // the song jumps
            }
            CHECK(Peak(play(iModel, vSilence)) < fResting + 1e-3f);
        }
}

TEST_CASE("Model manager: models are chosen, released and turned while they play")
{
    CProcData procData(64, 48000.0f, 32L);
    MLModelManager manager(procData, 1, 1.0f, Models({ 0, 1, 2 }));
    std::atomic<bool> bEnd{ false };
    std::thread player([&] {
        TPlayer player{ procData, manager };
        const std::vector<float> vIn = Noise(6400, 0.1f);
        while (!bEnd)
            CHECK(Peak(player.Play(vIn, { 64, 17 })) < 2.0f);
    });
    for (int i = 0; i < 300; ++i) {
        // Asks for 0, 1, 1, 0, 1, 1 and so on, so the same model is also requested twice in a row.
        manager.UpdateModelsOnMainThread(RealtimeFXModel(i * i % 3));
        float fControl = 0.01f * float(i % 100);
        manager.UpdateConditioning({ &fControl, 1 });
        manager.Idle();
    }
    // The player looks at the flag between whole streams, so it may finish one more before it
    // ends. It must be joined before the manager and the data that it uses go out of scope.
    bEnd = true;
    player.join();
}

TEST_CASE("Model manager: what can't be played is refused")
{
    CProcData procData(64, 48000.0f, 32L), fastData(64, 400000.0f, 32L);
    const auto Make = [](CProcData& data, std::initializer_list<int> models) {
        return MLModelManager(data, 2, 10.0f, Models(models)).GetMaximumLatency();
    };
    CHECK_THROWS_WITH_AS(Make(procData, {}), "no models provided", std::runtime_error);
    CHECK_THROWS_WITH_AS(Make(procData, { 3, 12 }), "all models must have the same number of conditioning values",
                         std::runtime_error);
    CHECK_THROWS_WITH_AS(Make(fastData, { 3 }), "Not all models available for current or half samplerate!",
                         std::runtime_error);
    // An unknown model beside a known one doesn't stop the construction; the refusal comes when it
    // is asked for.
    MLModelManager manager(procData, 2, 10.0f, Models({ 12, 99 }));
    CHECK_THROWS_WITH_AS(manager.UpdateModelsOnMainThread(RealtimeFXModel(99)), "Selected model type is not available!",
                         std::runtime_error);
}

TEST_CASE("The loudness at a control value lies on the lines through the pairs")
{
    const std::vector<ModelLoudnessPair> vLine = { { 0.0f, 0.0f }, { 0.5f, 6.0f }, { 1.0f, -6.0f } };
    // Without pairs the gain is 0 dB, one pair holds everywhere, and of two pairs at one value the
    // first counts. Outside the pairs the outer lines go on: at 1.25 the last line, which falls 24
    // dB per unit, gives -6 - 24 * 0.25 = -12 dB.
    const struct { std::vector<ModelLoudnessPair> m_vPairs; float m_fValue, m_fDB; } aCases[] = {
        { {}, 0.3f, 0.0f },
        { { { 0.5f, 3.0f } }, 0.9f, 3.0f },
        { { { 0.5f, 3.0f }, { 0.5f, 9.0f } }, 0.5f, 3.0f },
        { vLine, 0.25f, 3.0f },
        { vLine, 0.75f, 0.0f },
        { vLine, -0.5f, -6.0f },
        { vLine, 1.25f, -12.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fValue);
        CHECK(20.0f * std::log10(CalculateLoudnessCompensation(c.m_vPairs, c.m_fValue)) ==
              doctest::Approx(c.m_fDB).epsilon(1e-3));
    }
}
