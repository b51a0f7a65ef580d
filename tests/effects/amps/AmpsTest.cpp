/*
 * Tests guitar amplifier and cabinet effects on their own, then a whole plug-in, and last a spring
 * reverb in two instances. The effects get sines, noise or an impulse by way of Through and are
 * judged by peaks, harmonics and frequency response. The plug-in is worked through its controllers
 * and through the bytes of saved settings. An effect keeps its state from one call of Through to
 * the next, which the test of the jumping gain relies on.
 */
#include "Sound.h"
#include "effects/amps/GuitarAmp2FX.h"
#include "effects/amps/SpeakerAndMicFX.h"
#include "framework/BundleTools.h"
#include "framework/TestHost.h"
#include "platform/Bundles.h"
#include <doctest/doctest.h>
#include <filesystem>
#include <fstream>

CPlugInShell* NewInstanceCGuitarAmp2Shell();

// Processes in place, with the same buffer as input and output, on a copy of the caller's samples.
// The whole vector goes through as a single block.
static std::vector<float> Through(CBasicFX& fx, std::vector<float> v)
{
    float* p = v.data();
    TProcessInfo info(0, long(v.size()), &p, &p);
    fx.Process(&info);
    return v;
}

TEST_CASE("Guitar amplifiers: clean ones stay clean, lead ones don't, and all are about equally loud")
{
    constexpr float kLevel = 0.1259f; // -18 dBFS
    const std::vector<float> vSine = Sine(24000, 200.0f, kLevel);
    const auto has = [](std::initializer_list<long> ids, long l) { return std::ranges::find(ids, l) != ids.end(); };
    for (const TGuitarAmp& amp : GuitarAmps()) {
        CAPTURE(amp.m_lID);
        CGuitarAmp2FX fx(48000.0f, 1, nullptr, true);
        for (long i = CGuitarAmp2FX::kGain; i <= CGuitarAmp2FX::kMaster; ++i)
            fx.Coefficients(i, 5.0f);
        fx.Coefficients(CGuitarAmp2FX::kModel, float(amp.m_lID));
        fx.Coefficients(CGuitarAmp2FX::kToneStack, float(amp.m_lToneStack));
        const std::vector<float> v = Through(fx, vSine);
        // Skips 14400 samples (0.3 s) for settling, then takes 9600, which hold exactly 40 periods
        // of 200 Hz. Every harmonic thus fits in whole cycles and none leaks into another.
        const auto partial = [&](int k) { return std::norm(Partial(&v[14400], 9600, 200.0 * k / 48000.0)); };
        double dRest = 0.0;
        for (int k = 2; k < 16; ++k)
            dRest += partial(k);
        // The partials are powers, so the root gives the ratio of amplitudes: harmonics 2 to 15
        // with a hundredth of the fundamental's power make 10 percent.
        const double dPercent = 100.0 * std::sqrt(dRest / partial(1));
        if (has({ 1, 6, 7, 8, 15, 26 }, amp.m_lID))
            CHECK(dPercent < 3.0);
        if (has({ 4, 12, 13, 24, 25 }, amp.m_lID))
            CHECK(dPercent > 20.0);
        const float fPeak = Peak(v, 14400);
        CHECK(fPeak > 0.03f);
        CHECK(fPeak < 0.7f);
    }
}

TEST_CASE("Guitar amplifiers: a gain knob that jumps is never louder on its way than at both ends")
{
    const std::vector<float> vSine = Sine(24000, 200.0f, 0.1f);
    for (float fModel : { 2.0f, 15.0f, 24.0f }) {
        // One effect runs through all three passes. A new one per pass would start at its gain and
        // never show the jump.
        CAPTURE(fModel);
        CGuitarAmp2FX fx(48000.0f, 1, nullptr, true);
        for (long i = CGuitarAmp2FX::kGain; i <= CGuitarAmp2FX::kMaster; ++i)
            fx.Coefficients(i, i == CGuitarAmp2FX::kGain ? 0.0f : 5.0f);
        fx.Coefficients(CGuitarAmp2FX::kModel, fModel);
        const float fQuiet = Peak(Through(fx, vSine), 12000);
        fx.Coefficients(CGuitarAmp2FX::kGain, 10.0f);
        const std::vector<float> vUp = Through(fx, vSine);
        const float fLoud = Peak(vUp, 18000);
        CHECK(fLoud > fQuiet);
        // The peak is taken over the whole pass with the jump in it, while fLoud comes from its
        // last quarter, when the gain has arrived. The factor 1.3 leaves about 2.3 dB of room.
        CHECK(Peak(vUp) < 1.3f * fLoud);
        fx.Coefficients(CGuitarAmp2FX::kGain, 0.0f);
        CHECK(Peak(Through(fx, vSine)) < 1.3f * fLoud);
    }
}

TEST_CASE("Cabinets: none is exactly the sound itself, others dull it, and more so at the speaker's edge")
{
    const std::vector<float> vNoise = Noise(24000, 0.3f);
    CSpeakerAndMicFX direct(48000.0f, 1, nullptr, 512, ECabinetGrid::Guitar, false);
    // No cabinet is chosen here, only a microphone, which must then make no difference.
    direct.Coefficients(CSpeakerAndMicFX::kMicrophone, 2.0f);
    CHECK(Difference(Through(direct, vNoise), vNoise) < 1e-6f);

    // Answers how strong 4 kHz is against 400 Hz in the impulse response. As a ratio it is
    // independent of the overall level, which may change with the position too.
    const auto bright = [&](float fX) {
        CSpeakerAndMicFX fx(48000.0f, 1, nullptr, 512, ECabinetGrid::Guitar, false);
        fx.Coefficients(CSpeakerAndMicFX::kCabinet, 3.0f);
        fx.Coefficients(CSpeakerAndMicFX::kPositionX, fX);
        std::vector<float> v(2048);
        v[0] = 1.0f;
        v = Through(fx, v);
        const auto level = [&](double dHz) { return std::abs(ResponseAt(v, dHz / 48000.0)); };
        CHECK(level(10000.0) < 0.1 * level(1000.0));
        return level(4000.0) / level(400.0);
    };
    const double dCentre = bright(0.0f), dBetween = bright(0.6f), dEdge = bright(1.0f);
    CHECK(dBetween < 0.9 * dCentre);
    CHECK(dEdge < 0.9 * dBetween);
}

TEST_CASE("Cabinet files that are damaged are refused, and what was loaded stays")
{
    CFileRef file;
    REQUIRE(SetFileRefToDataFileInBundle(file, "1953981560", "data", nullptr));
    const std::vector<unsigned char> vGood = ReadWholeFile(file);
    // One 32-bit value to write over a good file, at a byte offset from its beginning.
    struct TDamage
    {
        char m_aWhat[40];
        size_t m_uAt;
        uint32_t m_uValue;
    };
    // The cabinet's head has 16 bytes, a microphone's 12; the first response follows
    static constexpr TDamage kDamages[] = { { "another cabinet", 8, 1 },
                                            { "a chunk longer than the file", 20, 0x7FFFFFFF },
                                            { "a place that isn't there", 36, 77 },
                                            { "no sample rate", 44, 0 },
                                            { "more samples than there are", 52, 100000 },
                                            { "a sample that is no number", 56, 0x7FC00000 } };
    // mkdtemp writes the folder's real name over the X's, so this has to be a writable array.
    char aFolder[] = "/tmp/vxdsp-cabinets-XXXXXX";
    REQUIRE(mkdtemp(aFolder));
    const std::filesystem::path folder(aFolder);
    std::filesystem::create_directories(folder / "Resources");
    const auto pURL = KolxAdopt(__KolxURL::CreateFromPath(aFolder, true));
    const auto pBundle = KolxAdopt(KolxBundleCreate(pURL.Get()));
    // The good bytes were read before this, from the real bundle. The override has to be taken
    // back before the folder is removed and the last read is made.
    SetOverrideBundle(pBundle.Get());
    for (const TDamage& damage : kDamages) {
        CAPTURE(damage.m_aWhat);
        std::vector<unsigned char> v = vGood;
        std::memcpy(&v[damage.m_uAt], &damage.m_uValue, 4);
        // The stream is a temporary that closes at the end of the statement, so the bytes are on
        // disk when ReadCabinet opens the file.
        std::ofstream(folder / "Resources" / "1953981560.data", std::ios::binary)
            .write(reinterpret_cast<char const*>(v.data()), long(v.size()));
        TCabinetResponses responses;
        CHECK(!ReadCabinet(2, 0, ECabinetGrid::Guitar, 48000.0f, responses));
        CHECK(responses.m_vResponses.empty());
    }
    SetOverrideBundle(nullptr);
    std::filesystem::remove_all(folder);
    // The same cabinet reads well from the undamaged file, so the refusals above are due to the
    // damage and not to the arguments.
    TCabinetResponses responses;
    REQUIRE(ReadCabinet(2, 0, ECabinetGrid::Guitar, 48000.0f, responses));
    CHECK(responses.m_vResponses.size() == 10);
}

TEST_CASE("Amp Jigsaw: a model brings its rig, and a rig of one's own survives saving")
{
    // Controller indices of the plug-in; those without a number count on from kModel, so kAmp is
    // 11 and kX is 15.
    enum { kOutput = 8, kModel = 10, kAmp, kToneStack, kSpeaker, kMicrophone, kX, kCustomEQ = 20, kReverbType = 32 };
    CTestPlugIn amp(NewInstanceCGuitarAmp2Shell(), 0);
    const auto turn = [&](int i, float f) {
        amp->GetController(i)->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    };
    const auto shows = [&](std::initializer_list<std::pair<int, float>> values) {
        for (auto [i, f] : values) {
            CAPTURE(i);
            CHECK(amp->CtrlValue(i) == f);
        }
    };
    shows({ { kModel, 1 }, { kAmp, 2 }, { kSpeaker, 2 }, { kMicrophone, 2 }, { kX, 0 }, { kToneStack, 2 } });
    turn(kModel, 4.0f);
    shows({ { kAmp, 4 }, { kSpeaker, 4 }, { kMicrophone, 1 }, { kX, 0.25f }, { kToneStack, 0 }, { kReverbType, 6 } });
    // Another microphone leaves the model's number standing, but after the speaker and the tone
    // stack are turned below it reads 0, a rig of one's own.
    turn(kMicrophone, 5.0f);
    shows({ { kModel, 4 } });
    turn(kSpeaker, 2.0f);
    turn(kToneStack, 3.0f);
    shows({ { kModel, 0 }, { kCustomEQ, 1 } });

    std::vector<char> vSetting = SettingOf(*amp);
    // Moves the knobs away from what was saved, so that the values checked next can only come from
    // the setting.
    turn(kModel, 3.0f);
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    shows({ { kModel, 0 }, { kAmp, 4 }, { kSpeaker, 2 }, { kToneStack, 3 }, { kMicrophone, 5 }, { kReverbType, 6 } });

    // A mobile host stored the rig only, and was louder
    std::memcpy(&vSetting[vSetting.size() - 8], "01XS", 4);
    const float fModel = 5.0f, fOutput = 0.0f;
    // The values follow a header of 24 bytes, 4 bytes each, so kModel lies at 24 + 4 * 10 = 64.
    // The stored amplifier 4 and speaker 2 stay in the bytes, yet the model's own rig must win.
    std::memcpy(&vSetting[24 + 4 * kModel], &fModel, 4);
    std::memcpy(&vSetting[24 + 4 * kOutput], &fOutput, 4);
    CHECK(amp->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    shows({ { kModel, 5 }, { kAmp, 5 }, { kSpeaker, 5 }, { kMicrophone, 2 } });
    // Approx scales its tolerance by one plus the value, so this allows about 0.03 * 6.4 = 0.19
    // either way.
    CHECK(amp->CtrlValue(kOutput) == doctest::Approx(-5.4f).epsilon(0.03));
}

TEST_CASE("Springs that amplifiers share sound as their own, also when the first one has gone")
{
    // Answers the wet response to one impulse over 100 blocks of 512 frames, a little more than a
    // second. Reset comes first so that nothing of an earlier run sounds along.
    const auto play = [](CProcData& data, CSpringReverb& spring) {
        std::vector<float> vBlock(512), vOut;
        spring.SetDry(0.0f);
        spring.SetWet(1.0f);
        spring.SetInput(0, vBlock.data());
        spring.SetOutput(0, vBlock.data());
        spring.Reset();
        for (long i = 0; i < 100; ++i) {
            std::fill(vBlock.begin(), vBlock.end(), 0.0f);
            vBlock[0] = i == 0;
            data.BeginBlock(512, 512 * i);
            spring.Process();
            vOut.insert(vOut.end(), vBlock.begin(), vBlock.end());
        }
        return vOut;
    };
    static constexpr CSpringReverb::TSpring kSprings[] = { { "visp", 1.0f, 0.4f }, { "brsp", 0.5f, 0.4f } };
    CProcData data(512L, 48000.0f, 16L);
    auto pFirst = std::make_unique<CSpringReverb>(data, 1, 2, false);
    pFirst->LoadSprings("Test", kSprings);
    const std::vector<float> vFirst = play(data, *pFirst);
    CHECK(Peak(vFirst) > 1e-3f);
    CSpringReverb second(data, 1, 2, false);
    second.LoadSprings("Test", kSprings);
    // The second reverb loaded its springs while the first was alive and plays them only now that
    // it is gone. The results must be equal to the last bit.
    pFirst.reset();
    CHECK(play(data, second) == vFirst);
}
