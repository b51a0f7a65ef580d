/*
 * Plays tones, noise and silence through single pedals and measures what comes out. CTestPedal
 * gets a pedal from the factory, sets its parameters by number, and its Play collects the output
 * of all calls in m_vSound, so tests either clear that before the part they measure or count
 * frames from the first call. Parameter changes fall between calls of Play and so on block
 * boundaries. Many tests compare with a limit that a click, a late echo or a cycle out of place
 * would exceed.
 */
#include "Sound.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <tuple>

namespace {
// A plug-in under test whose output piles up over several calls. The constructor stops the test if
// the pedal can't be made or refuses a value, so later checks never run on a pedal that is set up
// only in part.
class CTestPedal : public CTestPlugIn
{
public:
    explicit CTestPedal(ESBBaseStompBoxType eType, std::initializer_list<std::pair<long, float>> values = {})
        : CTestPlugIn(CStompBoxFactory::GetPedal(eType).m_pfnNew(true), 1)
    {
        REQUIRE(m_lStatus == 0);
        for (const auto& [lIndex, fValue] : values)
            Set(lIndex, fValue);
    }
    void Set(long lIndex, float fValue) { REQUIRE(m_pPlugIn->CtrlSetValue(lIndex, fValue)); }
    void Play(const std::vector<float>& vIn) // into m_vSound
    {
        // Whole blocks only: up to 511 frames at the end of vIn are not played, so m_vSound can be
        // shorter than the input. Each input channel gets the same signal, and only the first
        // output is kept.
        for (size_t i = 0; i + 512 <= vIn.size(); i += 512) {
            for (auto& v : CTestPlugIn::m_vIn)
                std::copy_n(vIn.data() + i, 512, v.begin());
            Run(512);
            m_vSound.insert(m_vSound.end(), m_vOut[0].begin(), m_vOut[0].end());
        }
    }
    std::vector<float> m_vSound;
};
}

TEST_CASE("A synced sweep stands where the song stands, wherever that starts")
{
    // 94 blocks are 48128 frames. Being a multiple of 512, it makes both runs below share their
    // block boundaries.
    constexpr size_t kSecond = 94 * 512; // nearly
    const auto vIn = Noise(4 * kSecond, 0.05f);
    for (const auto& [eType, lSync, lRate] : { std::tuple(eSBBaseTypeChorus, 2, 3),
                                               { eSBBaseTypeFlanger, 2, 3 },
                                               { eSBBaseTypeWhirlPhase, 2, 3 },
                                               { eSBBaseTypePhaser, 2, 3 },
                                               { eSBBaseTypeDuoSweep, 2, 3 },
                                               { eSBBaseTypeVibrato, 2, 3 },
                                               { eSBBaseTypeTremolo, 2, 3 },
                                               { eSBBaseTypeGrandTremolo, 2, 3 },
                                               { eSBBaseTypeDEzor, 3, 2 } }) {
        CAPTURE(eType);
        std::vector<float> avSound[2];
        for (size_t k = 0; k < 2; ++k) { // from the beginning, and from a second later on
            CTestPedal pedal(eType, { { lSync, 1.0f }, { lRate, 0.375f } });
            pedal.m_Transport.SetTempo(120.0);
            // 120 beats per minute are 2 quarters a second, so the second run starts 2.005
            // quarters into the song.
            pedal.m_Transport.JumpTo(2.0 * double(k * kSecond) / 48000.0);
            pedal.m_Transport.Play();
            pedal.Play({ vIn.begin() + long(k * kSecond), vIn.end() });
            // The last second has the same input and the same place in the song in both runs.
            // Before it, one run has played three seconds and the other two, enough for their
            // different beginnings to fade.
            avSound[k].assign(pedal.m_vSound.end() - long(kSecond), pedal.m_vSound.end());
        }
        CHECK(Difference(avSound[0], avSound[1]) < 0.03f * Peak(avSound[0]));
    }
}

TEST_CASE("A phaser that is tied to the song while it plays gets there without a click")
{
    for (const auto& [eType, lSync] : { std::pair(eSBBaseTypePhaser, 2), { eSBBaseTypeDEzor, 3 } }) {
        CAPTURE(eType);
        CTestPedal pedal(eType);
        // 187.5 Hz has a period of 256 frames, so a sine of whole blocks ends where the next one
        // begins and the input has no bend between two calls of Play.
        pedal.Play(Sine(100 * 512, 187.5f, 0.3f));
        pedal.m_vSound.clear();
        pedal.Set(lSync, 1.0f);
        pedal.Play(Sine(20 * 512, 187.5f, 0.3f));
        CHECK(LargestBend(pedal.m_vSound) < 0.0005f); // 0.002 and more with a jump
    }
}

TEST_CASE("Echoes come in time, and stay on the beat where the tape is too short for the note")
{
    constexpr long kSync = 2, kTime = 3;
    // The note is a fraction of four quarters: 0.25 at 120 is one quarter, 0.5 s, and 1.0 is 2 s.
    // At 30 the whole note would last 8 s; the echo is expected at half of that, 4 s, which is
    // still two beats of 2 s.
    for (const auto& [fTempo, fNote, fSeconds] :
         { std::tuple(120.0, 0.25f, 0.5), { 120.0, 1.0f, 2.0 }, { 30.0, 1.0f, 4.0 } }) {
        CAPTURE(fSeconds);
        CTestPedal pedal(eSBBaseTypeEcho, { { kSync, 1.0f }, { kTime, fNote } });
        pedal.m_Transport.SetTempo(fTempo);
        std::vector<float> vIn = Sine(480, 800.0f, 0.5f);
        // The 2048 extra frames make sure that more than 1500 are played behind the echo's start,
        // even after Play drops an incomplete block.
        vIn.resize(size_t(fSeconds * 48000.0) + 2048);
        pedal.Play(vIn);
        const size_t uEcho = size_t(fSeconds * 48000.0);
        // Silence from behind the burst until just before the echo shows that none comes early.
        CHECK(Peak(pedal.m_vSound, 4800, uEcho - 480) < 0.001f);
        CHECK(Peak(pedal.m_vSound, uEcho - 480) > 0.05f);
    }
}

TEST_CASE("A reversed bar comes back whole, also where the tape is too short for it")
{
    constexpr long kSync = 2, kTime = 3, kRepeats = 4, kMix = 5;
    CTestPedal pedal(eSBBaseTypeReverseDelay,
                     { { kSync, 1.0f }, { kTime, 1.0f }, { kRepeats, 0.0f }, { kMix, 100.0f } });
    // A quarter lasts 1.5 s at 40, so the bar of four has 6 s.
    pedal.m_Transport.SetTempo(40.0); // 6 s
    pedal.m_Transport.Play();
    pedal->Reset();
    std::vector<float> vIn(12 * 48000);
    std::ranges::copy(Sine(4800, 800.0f, 0.5f), vIn.begin() + 48000);
    pedal.Play(vIn);
    // The burst lies at 1.0 to 1.1 s of the first bar. Mirrored in the second, which begins at 6
    // s, it comes from 10.9 to 11.0 s, so the four seconds from 6 to 10 have to be silent.
    CHECK(Peak(pedal.m_vSound, 6 * 48000, 10 * 48000) < 0.01f);
    CHECK(Peak(pedal.m_vSound, 10 * 48000, 11 * 48000) > 0.05f); // as long before the end as it was behind the start
}

TEST_CASE("The muted echo goes on with what it has")
{
    constexpr long kTime = 3, kMix = 5, kMute = 7;
    CTestPedal pedal(eSBBaseTypeEcho, { { kTime, 250.0f }, { kMix, 50.0f } });
    // 24 blocks are 12288 frames, just more than the delay of 250 ms, 12000 frames, so the tape is
    // filled once.
    pedal.Play(Sine(24 * 512, 800.0f, 0.3f));
    pedal.Set(kMute, 1.0f);
    pedal.Play(std::vector<float>(2 * 24 * 512));
    // Blocks 25 to 47 come after the mute, with silence at the input: what sounds there is the
    // echo of the first tone. So muting must not cut off echoes that are already on the tape.
    const float fBefore = Peak(pedal.m_vSound, 25 * 512, 47 * 512);
    CHECK(fBefore > 0.05f);
    pedal.m_vSound.clear();
    const auto vNew = Sine(100 * 512, 800.0f, 0.3f);
    pedal.Play(vNew);
    // 0.70711 is the share of the dry sound at a mix of 50. What remains without it must be less
    // than a fifth of the earlier echo, so the new tone hasn't reached the tape and the old one
    // has faded.
    CHECK(Largest(80 * 512, 100 * 512, [&](size_t i) { return pedal.m_vSound[i] - 0.70711f * vNew[i]; }) <
          0.2f * fBefore);
}

TEST_CASE("The reverse delay can listen while it is off, and then plays at once")
{
    constexpr long kTime = 3, kMix = 5, kListen = 8;
    const auto vIn = Noise(100 * 512, 0.1f);
    for (const bool bListens : { false, true }) {
        CTestPedal pedal(eSBBaseTypeReverseDelay,
                         { { kTime, 250.0f }, { kMix, 100.0f }, { kListen, bListens ? 1.0f : 0.0f } });
        pedal->SetBypass();
        pedal.Play(vIn);
        CHECK(std::equal(pedal.m_vSound.end() - 512, pedal.m_vSound.end(), vIn.end() - 512));
        pedal->ClrBypass();
        pedal.m_vSound.clear();
        // 8 blocks are 85 ms, less than the delay of 250 ms, and the input is silent. Anything
        // heard here was recorded while the pedal was off.
        pedal.Play(std::vector<float>(8 * 512));
        CHECK((Peak(pedal.m_vSound, 2048) > 0.01f) == bListens);
    }
}

TEST_CASE("The speed of the big tremolo has buttons beside its menu")
{
    constexpr long kSpeed = 10, kHalf = 11, kDouble = 12;
    CTestPedal pedal(eSBBaseTypeGrandTremolo);
    // Each call goes on from the state the previous one left: letting go of kDouble returns the
    // speed to 1 only because the call before pressed it.
    const auto check = [&](long lIndex, float fValue, float fSpeed, float fHalf, float fDouble) {
        pedal.Set(lIndex, fValue);
        CHECK(pedal->CtrlValue(kSpeed) == fSpeed);
        CHECK(pedal->CtrlValue(kHalf) == fHalf);
        CHECK(pedal->CtrlValue(kDouble) == fDouble);
    };
    check(kHalf, 1.0f, 0.5f, 1.0f, 0.0f);
    check(kDouble, 1.0f, 2.0f, 0.0f, 1.0f);
    check(kDouble, 0.0f, 1.0f, 0.0f, 0.0f);
    check(kSpeed, 2.0f, 2.0f, 0.0f, 1.0f);
}

TEST_CASE("The pitch pedal changes its direction without playing what was long ago")
{
    constexpr long kPosition = 2, kTune = 3, kMix = 4;
    CTestPedal pedal(eSBBaseTypeWhammy, { { kPosition, 1.0f }, { kMix, 100.0f }, { kTune, -12.0f } });
    // One second at 6 kHz is the old material. The low tone that follows is what should be heard,
    // so a read position that goes too far back shows up as steep jumps.
    pedal.Play(Sine(94 * 512, 6000.0f, 0.3f));
    pedal.Play(Sine(40 * 512, 187.5f, 0.3f));
    // Each value has the other sign than the one before, starting from -12, so the direction turns
    // every time.
    for (float fTune : { 12.0f, -5.0f, 7.0f }) {
        pedal.Set(kTune, fTune);
        pedal.m_vSound.clear();
        pedal.Play(Sine(16 * 512, 187.5f, 0.3f));
        CHECK(LargestJump(pedal.m_vSound) < 0.02f); // 0.015 an octave above, 0.2 at 6 kHz
    }
}

TEST_CASE("A wah sweeps without steps")
{
    constexpr long kPosition = 2;
    for (ESBBaseStompBoxType eType : { eSBBaseTypeClassicWah, eSBBaseTypeModernWah }) {
        CAPTURE(eType);
        CTestPedal pedal(eType);
        pedal.Play(Sine(32 * 512, 187.5f, 0.3f));
        pedal.m_vSound.clear();
        for (int i = 1; i <= 12; ++i) { // an eighth of a second
            pedal.Set(kPosition, float(i) / 12.0f);
            // 512 frames are two whole periods, so the input runs on smoothly and a bend can only
            // come from the moving filter.
            pedal.Play(Sine(512, 187.5f, 0.3f));
        }
        CHECK(LargestBend(pedal.m_vSound) < 0.0005f); // 0.001 and more with a step in each control block
    }
}

static constexpr long kFreeze = 2;

TEST_CASE("The frozen sound goes on")
{
    for (const bool bFrozen : { false, true }) {
        CTestPedal pedal(eSBBaseTypeFreezer);
        pedal.Play(Sine(94 * 512, 440.0f, 0.3f));
        pedal.Set(kFreeze, bFrozen ? 1.0f : 0.0f);
        pedal.Play(Sine(10 * 512, 440.0f, 0.3f));
        pedal.Play(std::vector<float>(300 * 512));
        const double dLevel =
            std::abs(Partial(pedal.m_vSound.data() + pedal.m_vSound.size() - 48000, 48000, 440.0 / 48000.0));
        // doctest adds its scale of 1 to the value before it applies epsilon: frozen passes from
        // about 0.17 to 0.44, not frozen below about 0.11.
        CHECK(dLevel == doctest::Approx(bFrozen ? 0.3 : 0.0).epsilon(0.1));
    }
}

TEST_CASE("The frozen sound gives way to the new one without a click")
{
    CTestPedal pedal(eSBBaseTypeFreezer);
    // One sine is cut into three parts, so the input stays continuous. Its own steepest step is
    // 0.3 * 2 pi * 201.7 / 48000 = 0.008, which leaves little below the limit of 0.01 for the
    // change from frozen to new sound.
    const auto vIn = Sine(300 * 512, 201.7f, 0.3f);
    pedal.Play({ vIn.begin(), vIn.begin() + 100 * 512 });
    pedal.Set(kFreeze, 1.0f);
    pedal.Play({ vIn.begin() + 100 * 512, vIn.begin() + 200 * 512 });
    pedal.m_vSound.clear();
    pedal.Set(kFreeze, 0.0f);
    pedal.Play({ vIn.begin() + 200 * 512, vIn.end() });
    CHECK(LargestJump(pedal.m_vSound) < 0.01f); // 0.3 with a cut
}

TEST_CASE("Pedals that live on boards alone make a sound")
{
    for (ESBBaseStompBoxType eType : { eSBBaseTypeDEzor, eSBBaseTypeOctaver2, eSBBaseTypeDummyDelay }) {
        CAPTURE(eType);
        CTestPedal pedal(eType);
        for (long i = 2; i < pedal->GetNumControllers(); ++i)
            if (pedal->GetController(int(i))) { // all the way, one by one
                // Each parameter stays at its top while the next goes up, so in the end they are
                // all there together. Some numbers have no controller and are passed over.
                pedal->CtrlSetFaderPosition(i, pedal->CtrlGetRange(i), kSourceUser);
                pedal.Play(Noise(8 * 512, 0.1f));
            }
        // Bounds the sound over all settings, so feedback that builds up fails; the next check
        // wants sound at the very end, with everything turned up.
        CHECK(Peak(pedal.m_vSound) < 100.0f);
        CHECK(Peak(pedal.m_vSound, pedal.m_vSound.size() - 2048) > 0.001f);
    }
}

TEST_CASE("An echo that is mixed out hears what comes in, and is there when it is opened")
{
    constexpr long kMix = 5;
    for (const auto eType : { eSBBaseTypeEcho, eSBBaseTypeTapeDelay, eSBBaseTypeReverseDelay }) {
        CAPTURE(int(eType));
        CTestPedal pedal(eType, { { kMix, 0.0f } });
        pedal.Play(Noise(512 * 40, 0.3f));
        pedal.Set(kMix, 33.0f);
        pedal.Play(std::vector<float>(512 * 40));
        // m_vSound still holds the first 40 blocks. From block 44 on, the input has been silent
        // for 4 blocks, so the sound must come from noise taken in while the mix was 0.
        CHECK(Peak(pedal.m_vSound, 512 * 44) > 0.01f);
    }
}

TEST_CASE("Echoes, vibrato and spring begin without an edge when their mix comes back from 0")
{
    std::vector<float> vTone = Sine(512 * 150, 150.0f, 0.2f);
    for (const auto eType : { eSBBaseTypeEcho, eSBBaseTypeTapeDelay, eSBBaseTypeVibrato, eSBBaseTypeSpringBox }) {
        CAPTURE(int(eType));
        CTestPedal pedal(eType);
        long lMix = 1;
        // Looks the parameter up by name, since its number differs between pedals; a missing
        // controller counts as an empty name. REQUIRE ends the search at 20, so a renamed
        // parameter fails instead of looping on.
        while (std::string(pedal->GetController(int(lMix)) ? pedal->GetController(int(lMix))->m_pName : "") !=
               (eType == eSBBaseTypeVibrato ? "Depth" : "Mix"))
            REQUIRE(++lMix < 20);
        pedal.Set(lMix, 0.0f);
        pedal.Play({ vTone.begin(), vTone.begin() + 512 * 41 });
        pedal.Set(lMix, 50.0f);
        pedal.Play({ vTone.begin() + 512 * 41, vTone.end() });
        // Starts one block ahead of the change, so the edge itself is included. The limit is
        // relative to the tone's own bend, and the tone runs on without a break across the two
        // calls.
        CHECK(LargestBend(pedal.m_vSound, 512 * 40) < 5.0f * LargestBend(vTone));
    }
}
