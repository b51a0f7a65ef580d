/*
 * Runs the noise gate and the ducker with a main signal and a key, and checks what level comes
 * out, how a change of settings sounds, and how old settings and automation are translated.
 * Constant inputs make the last sample of a run equal to the settled gain times the input. The
 * state of a plug-in carries over from one call of Play to the next, so the order of the steps
 * within a test matters. For the key filter the monitor makes the key itself audible, and one test
 * uses the bare effect to see whether a filter's transient opens the gate.
 */
#include "Run.h"
#include "dsp/blocks/dynamics/NoisegateFX.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <cstring>

// Parameters, by the numbers that songs store
enum : int {
    kThreshold = 1, kReduction = 3, kRelease = 6, kHighCutoff, kLowCutoff, kMonitor = 10, kCharacteristics = 12,
    kFilterOn, kMode, kDucking
};
// The ducker numbers its parameters differently from the gate, so the two lists can't be mixed.
enum : int { kDuckerDucking = 1, kDuckerLookahead = 7 };

CPlugInShell* NewInstanceCNoisegateShell();
CPlugInShell* NewInstanceCTalkOverShell();

// Fills the inputs with constants and returns the last sample of the first output. Inputs with an
// index below the number of outputs are the main signal, the ones after them the key. The default
// of 100 blocks is 51200 frames, about a second at 48 kHz, which gives the gain time to settle;
// fewer blocks catch it while a delay is still running out. Nothing is reset here.
static float Play(CTestPlugIn& plugIn, float fMain, float fKey, int iBlocks = 100)
{
    for (size_t c = 0; c < plugIn.m_vIn.size(); ++c)
        plugIn.m_vIn[c].assign(512, c < plugIn.m_vOut.size() ? fMain : fKey);
    for (int i = 0; i < iBlocks; ++i)
        plugIn.Run(512);
    return plugIn.m_vOut[0][511];
}

TEST_CASE("Noise gate and ducker: what comes out while the key is quiet or loud")
{
    CTestPlugIn gate(NewInstanceCNoisegateShell()), ducker(NewInstanceCTalkOverShell());
    // The closed gate turns down by 100 dB, a factor of 1e-5.
    CHECK(Play(gate, 0.5f, 0.01f) == doctest::Approx(0.5f * 1e-5f).epsilon(0.01));
    CHECK(Play(gate, 0.5f, 0.9f) == doctest::Approx(0.5f));
    gate->CtrlSetValue(kMode, 1.0f); // ducks by 20 dB
    CHECK(Play(gate, 0.5f, 0.9f) == doctest::Approx(0.05f));
    CHECK(Play(gate, 0.5f, 0.01f) == doctest::Approx(0.5f));

    // The ducker adds the key to its output: 0.5 + 0.001 while the key is quiet. A loud key lowers
    // only the main signal by 20 dB, which gives 0.05 + 0.2 in the next check.
    CHECK(Play(ducker, 0.5f, 0.001f, 200) == doctest::Approx(0.501f));
    CHECK(Play(ducker, 0.5f, 0.2f) == doctest::Approx(0.05f + 0.2f));
    ducker->CtrlSetValue(kDuckerLookahead, 1.0f);
    CHECK(ducker->GetProcessDelay() == 4800);
    ducker->CtrlSetValue(kDuckerDucking, 0.0f); // off: a plain sum without delay
    CHECK(ducker->GetProcessDelay() == 0);
    CHECK(Play(ducker, 0.5f, 0.2f) == doctest::Approx(0.7f));
}

TEST_CASE("Ducker: a key that went plays to its end, and nothing of it comes back with the next one")
{
    CTestPlugIn ducker(NewInstanceCTalkOverShell());
    ducker->CtrlSetValue(kDuckerLookahead, 1.0f); // late by 4800 frames
    Play(ducker, 0.0f, 0.5f);
    // The pointers are kept so that the key can be taken away, as by a host that disconnects it,
    // and later be put back.
    const std::vector<float*> vpAll = ducker.m_vpIn;
    std::fill(ducker.m_vpIn.begin() + 2, ducker.m_vpIn.end(), nullptr);
    // 5 blocks are 2560 frames, fewer than the 4800 of delay, so the old key still has to be
    // heard. The 20 blocks after that take it past its end.
    CHECK(Play(ducker, 0.0f, 0.0f, 5) == doctest::Approx(0.5f));
    CHECK(Play(ducker, 0.0f, 0.0f, 20) == 0.0f);
    ducker.m_vpIn = vpAll;
    // Again less than the delay: if the delay line had merely stood still without a key, its old
    // content would come out here.
    CHECK(Play(ducker, 0.0f, 0.0f, 5) == 0.0f);
}

TEST_CASE("Noise gate: settings and automation from before the mode")
{
    CTestPlugIn gate(NewInstanceCNoisegateShell());
    // The values stand at the index of their parameter. The reduction at index 3 is +6, and a
    // positive one used to mean ducking, so it has to arrive as mode 1 with a ducking of -6.
    float aValues[12] = { 0, -30, -3, 6, 1, 0, 3, 20000, 20, 0, 0, 1 };
    std::vector<char> vBlob(sizeof(tSetHeader) + sizeof aValues);
    std::vector<char> vNow = SettingOf(*gate);
    tSetHeader header;
    // The header is copied from a current setting to keep its other fields valid; size, count and
    // version are then changed to describe twelve values of version 1. The size includes the
    // header.
    std::memcpy(&header, vNow.data(), sizeof header);
    header.size = uint32_t(vBlob.size());
    header.count = 12;
    header.version = 1;
    std::memcpy(vBlob.data(), &header, sizeof header);
    std::memcpy(vBlob.data() + sizeof header, aValues, sizeof aValues);
    std::vector<TConvertAutoParam> vParams;
    CHECK(gate->CheckCompatibility(vBlob.data(), long(vBlob.size()), &vParams));
    CHECK(vParams.size() == 1);
    CHECK(gate->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(gate->CtrlValue(kThreshold) == -30.0f);
    CHECK(gate->CtrlValue(kMode) == 1.0f);
    CHECK(gate->CtrlValue(kDucking) == -6.0f);

    std::vector<TConvertAutoEvent> vIn(2), vOut;
    vIn[0].index = vIn[1].index = kReduction;
    vIn[0].position = 110; // 10 dB: ducking
    vIn[1].position = 60;  // -40 dB
    CHECK(gate->ConvertLegacyAutomation(vIn, vOut, vBlob.data(), long(vBlob.size())));
    REQUIRE(vOut.size() == 4);
    // One old event becomes two, as the mode has to follow the sign. Position 100 is 0 dB: 110 was
    // +10 dB and turns into a ducking of -10 dB, position 90, with mode 1, while 60 stays a
    // reduction with mode 0.
    const long aExpected[4][2] = { { kDucking, 90 }, { kMode, 1 }, { kReduction, 60 }, { kMode, 0 } };
    for (size_t i = 0; i < 4; ++i) {
        CHECK(vOut[i].index == aExpected[i][0]);
        CHECK(vOut[i].position == aExpected[i][1]);
    }
}

TEST_CASE("Noise gate: a new reduction glides while the gate is closed, even with the shortest release")
{
    CTestPlugIn gate(NewInstanceCNoisegateShell());
    gate->CtrlSetValue(kRelease, 0.0f);
    gate->CtrlSetValue(kReduction, -1.0f);
    // The closed gate starts at -1 dB, about 0.0089, and has to reach 0.0001. In steps below
    // 0.0002 that takes at least 44 samples. Starting from the last sample of Play includes the
    // step at the moment of the change.
    float fLast = Play(gate, 0.01f, 0.0f), fJump = 0.0f;
    gate->CtrlSetValue(kReduction, -40.0f);
    for (int i = 0; i < 10; ++i) {
        gate.Run(512);
        for (const float f : gate.m_vOut[0]) {
            KeepLargest(fJump, f - fLast);
            fLast = f;
        }
    }
    CHECK(fJump < 0.0002f);
    CHECK(fLast == doctest::Approx(0.0001f).epsilon(0.01));
}

TEST_CASE("Noise gate: what the key filter lets through")
{
    // With the monitor on, between 200 Hz and 2 kHz
    const struct { char m_aWhat[32]; float m_fFilterOn, m_fReject, m_fHz, m_fdB; } aCases[] = {
        { "off",                   0, 1, 632,   0 },
        { "band-pass, inside",     1, 0, 632,   -0.7f },
        { "band-pass, below",      1, 0, 50,    -17.7f },
        { "band-pass, above",      1, 0, 10000, -23.6f },
        { "band-reject, inside",   1, 1, 632,   -10.3f },
        { "band-reject, below",    1, 1, 50,    -0.2f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn gate(NewInstanceCNoisegateShell());
        for (const auto& [iParam, f] : { std::pair{ kHighCutoff, 2000.0f },
                                         { kLowCutoff, 200.0f },
                                         { kMonitor, 1.0f },
                                         { kCharacteristics, c.m_fReject },
                                         { kFilterOn, c.m_fFilterOn } })
            gate->CtrlSetValue(iParam, f);
        const std::vector<float> v = Sine(48000, c.m_fHz, 0.5f);
        float fPeak = 0.0f;
        // The tone goes in as consecutive pieces of 480 samples. A period at 50 Hz is 960 samples
        // long, so the peak is gathered over many blocks, and only from the second half, when the
        // filter has settled.
        for (size_t i = 0; i + 480 <= v.size(); i += 480) {
            for (auto& in : gate.m_vIn)
                std::copy_n(v.begin() + long(i), 480, in.begin());
            gate.Run(480);
            if (i > 24000)
                fPeak = std::max(fPeak, Peak(gate.m_vOut[0], 0, 480));
        }
        CHECK(std::abs(20.0f * std::log10(fPeak / 0.5f) - c.m_fdB) < 0.2f);
    }
}

TEST_CASE("Noise gate: a key that is heard doesn't click when its filter becomes another one")
{
    CTestPlugIn gate(NewInstanceCNoisegateShell(), 0);
    for (const auto& [lIndex, f] :
         { std::pair{ kMonitor, 1.0f }, { kFilterOn, 1.0f }, { kHighCutoff, 5000.0f }, { kLowCutoff, 100.0f } })
        gate->CtrlSetValue(lIndex, f);
    gate->Reset();
    const std::vector<float> vIn = Sine(512 * 40, 93.75f, 0.5f); // a period a block
    std::vector<float> vOut;
    for (long b = 0; b < 40; ++b) {
        if (b % 8 == 0)
            gate->CtrlSetValue(kCharacteristics, float(b / 8 % 2));
        // Turning the period by a quarter, 128 of 512 samples, puts the peak at the start of a
        // block, where the new filter takes over and a jump would be large.
        for (auto& v : gate.m_vIn)
            std::rotate_copy(vIn.begin(), vIn.begin() + 128, vIn.begin() + 512, v.begin()); // each begins with a peak
        gate.Run(512);
        vOut.insert(vOut.end(), gate.m_vOut[0].begin(), gate.m_vOut[0].end());
    }
    CHECK(Peak(vOut) > 0.1f);
    CHECK(LargestBend(vOut, 512) < 0.01f);
}

TEST_CASE("Noise gate: a key filter that jumps doesn't open it")
{
    // The two tones together reach at most 0.18, or -14.9 dB, just under the threshold of -14. A
    // filter that overshoots by a single dB would therefore open the gate, and with attack, hold
    // and release at 0 nothing would hide it.
    const std::vector<float> v = Sum(Sine(24000, 500.0f, 0.1f), Sine(24000, 90.0f, 0.08f));
    for (const long lFrames : { 32L, 64L, 512L }) {
        CAPTURE(lFrames);
        CNoisegateFX gate(48000.0f, 0, 1, 512, false);
        const auto set = [&](float fHighCut, float fLowCut, int iMode = 0) {
            gate.Coefficients({ .m_fThreshold = -14.0f,
                                .m_fReduction = -100.0f,
                                .m_fAttackMs = 0.0f,
                                .m_fHoldMs = 0.0f,
                                .m_fReleaseMs = 0.0f,
                                .m_fHighCut = fHighCut,
                                .m_fLowCut = fLowCut,
                                .m_iFilterMode = iMode });
        };
        set(10000.0f, 5000.0f);
        // The only reset for this gate: the later settings meet a filter that is still full of the
        // tones, and its first samples are checked too.
        gate.Reset();
        CHECK(Peak(Run(gate, { v }, { lFrames })[0]) < 0.001f);
        set(10000.0f, 100.0f);
        CHECK(Peak(Run(gate, { v }, { lFrames })[0]) < 0.001f);
        set(300.0f, 100.0f);
        CHECK(Peak(Run(gate, { v }, { lFrames })[0]) < 0.001f);
        set(12000.0f, 25.0f);
        CHECK(Peak(Run(gate, { v }, { lFrames })[0]) < 0.001f);
        set(12000.0f, 25.0f, 1);
        CHECK(Peak(Run(gate, { v }, { lFrames })[0]) < 0.001f);
    }
}
