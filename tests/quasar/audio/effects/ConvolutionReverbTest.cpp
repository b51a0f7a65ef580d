#include "quasar/audio/effects/ConvolutionReverb.h"
#include "quasar/ParamIDs.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <chrono>
#include <cmath>
#include <doctest/doctest.h>
#include <numeric>
#include <thread>

using namespace QuasarAudioLib2;

// Sample i holds i + 1 steps of 0.0001, on both channels. Starting at 1 and not 0 keeps the first
// sample fit to divide by.
static StereoSound Ramp(int iFrames)
{
    StereoSound sound;
    for (auto& v : sound.m_avChannels)
        for (int i = 0; i < iFrames; ++i)
            v.push_back(0.0001f * float(i + 1));
    return sound;
}

TEST_CASE("Quasar convolution: a response is the part of the sound that is set, as long as it should be")
{
    Envelope none, half;
    half.insert(0.0f, 1.0f);
    half.insert(1.0f, 0.5f);
    const struct
    {
        char m_aWhat[40];
        ResponseShape m_Shape;
        const Envelope& m_Envelope;
        float m_fSampleRate;
        int m_iLength;
        // Rows follow from the step through the source: 500 samples at twice the rate advance by
        // 0.5, so the last of 1000 is 1 + 999 * 0.5 = 500.5. A stretch of 1 turns 200 samples into
        // 1000 and ends at 1 + 999 * 0.2 = 200.8. Backwards, start and end count from the end of
        // the sound.
        float m_fFirst, m_fLast; // in samples of the ramp
    } aCases[] = {
        { "as it is", { 0.0f, 1.0f, 0.5f, false, false }, none, 44100.0f, 1000, 1.0f, 1000.0f },
        { "a part", { 0.25f, 0.75f, 0.5f, false, false }, none, 44100.0f, 500, 251.0f, 750.0f },
        { "the same backwards", { 0.25f, 0.75f, 0.5f, true, false }, none, 44100.0f, 500, 750.0f, 251.0f },
        { "the end of it backwards", { 0.0f, 0.25f, 0.5f, true, false }, none, 44100.0f, 250, 1000.0f, 751.0f },
        { "another sample rate, no curve", { 0.0f, 0.5f, 0.5f, false, true }, none, 88200.0f, 1000, 1.0f, 500.5f },
        { "stretched", { 0.0f, 0.2f, 1.0f, false, false }, none, 44100.0f, 1000, 1.0f, 200.8f },
        { "with a curve", { 0.0f, 1.0f, 0.5f, false, true }, half, 44100.0f, 1000, 1.0f, 500.5f },
        { "a curve that is off", { 0.0f, 1.0f, 0.5f, false, false }, half, 44100.0f, 1000, 1.0f, 1000.0f },
        { "shrunk to nothing", { 0.0f, 1.0f, 0.0f, false, false }, none, 44100.0f, 0, 0.0f, 0.0f },
        { "an end before the start", { 0.5f, 0.4f, 0.5f, false, false }, none, 44100.0f, 0, 0.0f, 0.0f },
    };
    const StereoSound ramp = Ramp(1000);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        const StereoSound response = MakeConvolutionResponse(ramp, c.m_Shape, c.m_Envelope, c.m_fSampleRate);
        REQUIRE(response.Length() == c.m_iLength);
        if (!response.Length())
            continue;
        // Its energy may be limited
        const auto& v = response.m_avChannels[1];
        double dEnergy = 0.0;
        for (const float f : v)
            dEnergy += double(f) * double(f);
        CHECK(dEnergy < 1.0001);
        // Compares last to first, because a limit on the energy scales both alike.
        CHECK(std::abs(v.back() / v.front() - c.m_fLast / c.m_fFirst) < 0.005f * c.m_fLast / c.m_fFirst);
    }

    // As loud at any sample rate, also where the energy isn't limited
    for (const int iFrames : { 100, 1000 }) {
        // The sum is the gain for a constant input. At 96000 Hz there are about 2.2 times as many
        // samples, so they must be quieter to match. The ramp of 100 has an energy of 0.0034, far
        // below the limit; that of 1000 would have 3.3.
        const auto gain = [&](float fSampleRate) {
            const StereoSound response =
                MakeConvolutionResponse(Ramp(iFrames), { 0.0f, 1.0f, 0.5f, false, false }, none, fSampleRate);
            return std::accumulate(response.m_avChannels[0].begin(), response.m_avChannels[0].end(), 0.0f);
        };
        CHECK(std::abs(gain(96000.0f) / gain(44100.0f) - 1.0f) < 0.01f);
    }
}

namespace {
struct Rig
{
    Rig()
    {
        m_Reverb.setPresetInterface(&m_Preset);
        m_Reverb.setEffectIndex(17);
        m_Reverb.reset(48000.0f);
        for (const auto& [iParam, f] :
             { std::pair(kFxCRDry, 0.0f), std::pair(kFxCRWet, 1.0f), std::pair(kFxCRSpread, 1.0f) })
            m_Preset.Set(QuasarEffectParam(1, 1, iParam), f);
        SetSetting(kFxCREnd, 1.0f);
        SetSetting(kFxCRStrtch, 0.5f);
    }
    void SetSetting(int iSetting, float f) { m_Preset.Set(QuasarEffectSetting(1, 1, iSetting), f); }
    std::vector<float> Response(int iBlocks, float fImpulse = 1.0f)
    {
        std::vector<float> v;
        for (int b = 0; b < iBlocks; ++b) {
            float aLeft[64] = {}, aRight[64] = {};
            aLeft[0] = b ? 0.0f : fImpulse;
            const float* apValues[kNumModTypes] = {};
            static constexpr bool kBipolar[kQuasarModulators] = {};
            const ModSources mods(m_Preset, 48000.0f, apValues, kBipolar);
            m_Reverb.process(aLeft, aRight, 64, { mods, m_aScratch[0], m_aScratch[1] }, 120.0f, 0.0);
            v.insert(v.end(), aLeft, aLeft + 64);
        }
        return v;
    }
    // Declared before the reverb, so it is destroyed after it: the reverb was given a pointer to
    // it.
    StandInPreset m_Preset;
    ConvolutionReverb m_Reverb{ 48000.0f };
    float m_aScratch[2][64];
};
}

TEST_CASE("Quasar convolution: plays its newest response, and what comes in where there is none")
{
    Rig rig;
    CHECK(rig.Response(1)[0] == 1.0f);
    CHECK_FALSE(rig.m_Reverb.render());

    std::vector<float> vSound(500);
    vSound[0] = 0.5f;
    vSound[300] = -0.25f;
    rig.m_Reverb.setWaveform(vSound.data(), vSound.data(), 500, 48000.0f);
    vSound.assign(500, 9.0f); // nobody keeps it for the reverb
    REQUIRE(rig.m_Reverb.render());
    rig.Response(20);
    // A damaged sample goes through the reverb, and the next run must show no trace of it.
    rig.Response(20, NAN);
    std::vector<float> v = rig.Response(20);
    // Output comes 128 frames late, so samples 0 and 300 of the sound appear at 128 and 428. The
    // rates are equal, which keeps their distance.
    CHECK(v[128] == doctest::Approx(0.5));
    CHECK(v[428] == doctest::Approx(-0.25));
    CHECK(std::abs(v[0]) < 1e-6f);

    // A setting that changes is heard in a while, without being asked for
    rig.SetSetting(kFxCRStart, 0.6f);
    // No render() here, so the new response may take a while: blocks go on and the loop waits up
    // to 1000 rounds. A start of 0.6 skips 300 of the 500 samples, which brings the -0.25 to frame
    // 128.
    for (int i = 0; i < 1000 && std::abs(v[128] + 0.25f) > 1e-4f; ++i) {
        v = rig.Response(20);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    CHECK(v[128] == doctest::Approx(-0.25));

    // Takes the sound away. Once the old response is gone the input passes again, although the dry
    // level is 0.
    rig.m_Reverb.setWaveform(nullptr, nullptr, 0, 44100.0f);
    rig.m_Reverb.render();
    rig.Response(20);
    CHECK(rig.Response(1)[0] == 1.0f);
}
