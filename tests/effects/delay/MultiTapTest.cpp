/*
 * Tests the multi-tap delay at two levels. The first four cases drive the engine CMultiTapDelay
 * directly: they set taps and levels, push impulses, tones or noise through Process in blocks, and
 * check frames, partials and peaks of the output. The others go through CJigsaw, which wraps the
 * whole plug-in: a control is turned, and the test reads what became of other controls, of the
 * stored setting or of the sound. Within a case the order matters, since each turn acts on the
 * state that the one before has left.
 */
#include "../OldSetting.h"
#include "RunDelay.h"
#include "effects/delay/MultiTapDelay.h"
#include "effects/delay/MultiTapParams.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>

using namespace MultiTap;
using TTap = CMultiTapDelay::TTap;

CPlugInShell* NewInstanceCMultiTapDelayShell();

// At -100 dB the dry sound is down to a factor of 0.00001, so a tone of 0.5 leaves 0.000005 of
// itself, well below the 1e-4 that counts as silence ahead of the echo.
static const CMultiTapDelay::TLevels kOnlyEchoes = { .m_fDry = -100.0f };

TEST_CASE("Multi-tap delay: each tap comes at its time, as loud and where it is set")
{
    // One block is shorter than each tap time, the other longer: with 5000 frames the impulse and
    // its echoes at 240, 480 and 4800 fall into the same Process call, with 64 into different
    // ones.
    for (long lBlock : { 64L, 5000L }) {
        CMultiTapDelay delay(48000.0f, 1, 2, nullptr);
        delay.SetLevels({});
        delay.SetTap(0, { .m_bOn = true, .m_fTime = 100.0f, .m_fPan = -100.0f });
        delay.SetTap(7, { .m_bOn = true, .m_fTime = 5.0f, .m_fLevel = -20.0f, .m_fPan = 100.0f });
        // The flip puts the echo on the other side: pan 100 alone would be right, as for tap 7,
        // but this one is expected in out[0].
        delay.SetTap(25, { .m_bOn = true, .m_fTime = 10.0f, .m_fPan = 100.0f, .m_bFlip = true });
        std::vector<float> vIn(10000);
        vIn[0] = 1.0f;
        float* pIn = vIn.data();
        TSound out(2, std::vector<float>(vIn.size()));
        for (size_t u = 0; u < vIn.size(); u += size_t(lBlock)) {
            float *apIn[] = { pIn + u }, *apOut[] = { out[0].data() + u, out[1].data() + u };
            // The last block may be short: 10000 frames are 156 blocks of 64 and a rest of 16.
            TProcessInfo info(long(u), std::min(lBlock, long(vIn.size() - u)), apIn, apOut);
            delay.Process(&info);
        }
        const float fDry = out[0][0];
        CHECK(fDry > 0.5f);
        CHECK(out[1][0] == fDry);
        // Times become frames at 48 per millisecond: 100 ms is frame 4800, 5 ms is 240. The level
        // of -20 dB makes the second echo 0.1.
        CHECK(out[0][4800] == doctest::Approx(1.0f));
        CHECK(out[1][240] == doctest::Approx(0.1f));
        CHECK(out[0][480] == doctest::Approx(1.0f));
        // Once the expected frames are wiped, whatever is left is wrong: an echo on the other side
        // too, or one smeared over its neighbours.
        for (size_t u : { 0u, 240u, 480u, 4800u })
            out[0][u] = out[1][u] = 0.0f;
        CHECK(Peak(out) < 1e-5f);
    }
}

TEST_CASE("Multi-tap delay: the tap that is fed back repeats, also unheard, and is held when it gains")
{
    CMultiTapDelay delay(48000.0f, 2, 2, nullptr);
    // -6.0206 dB is a factor of 0.5, so each round trip through tap 1 halves the sound.
    CMultiTapDelay::TLevels levels = { .m_fDry = -100.0f, .m_fFeedback = -6.0206f, .m_lFeedbackTap = 1 };
    delay.SetLevels(levels);
    delay.SetTap(0, { .m_bOn = true, .m_fTime = 20.0f });
    // This tap is off and must not be heard at 2400, yet its 50 ms set the length of a round,
    // because it is the feedback tap.
    delay.SetTap(1, { .m_bOn = false, .m_fTime = 50.0f });
    const TSound out = Play(delay, Impulses(12000, 1.0f, 0.5f), 512);
    // Tap 0 is heard at 960 and again after each round of 2400 frames: 960, 3360 and 5760 with 1,
    // 0.5 and 0.25 on the left, and half of that on the right.
    for (size_t uRound : { 0u, 1u, 2u })
        for (size_t c : { 0u, 1u })
            CHECK(out[c][960 + uRound * 2400] == doctest::Approx((c ? 0.5f : 1.0f) / float(1 << uRound)).epsilon(1e-3));

    // +6 dB nearly doubles the sound in each round, and ten seconds hold 200 rounds of 50 ms.
    // Without something that holds it, the peak would grow beyond all bounds; above 1 it shows
    // that the feedback did gain.
    levels.m_fFeedback = 6.0f;
    delay.SetLevels(levels);
    const float fPeak = Peak(Play(delay, { Noise(480000, 0.5f, 1), Noise(480000, 0.5f, 2) }, 512));
    CHECK(fPeak > 1.0f);
    CHECK(fPeak < 20.0f);
}

TEST_CASE("Multi-tap delay: filters and pitch change a tap, not its time")
{
    const float fHz = 1000.0f;
    const struct
    {
        TTap m_Tap;
        float m_fHeardHz, m_fLevel;
    } aCases[] = {
        { { .m_bFilter = true, .m_fLowPass = 1000.0f }, fHz, 0.707f },
        { { .m_bFilter = true, .m_bSteep = true, .m_fHighPass = 4000.0f }, fHz, 0.06f },
        { { .m_bFilter = true, .m_bSteep = true, .m_fHighPass = 8000.0f, .m_fLowPass = 125.0f }, fHz, 0.03f },
        { { .m_bPitch = true, .m_fSemitones = 12.0f }, 2.0f * fHz, 1.0f },
        { { .m_bPitch = true, .m_fSemitones = -12.0f }, 0.5f * fHz, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fHeardHz);
        CMultiTapDelay delay(48000.0f, 2, 2, nullptr);
        delay.SetLevels(kOnlyEchoes);
        TTap tap = c.m_Tap;
        tap.m_bOn = true;
        tap.m_fTime = 100.0f;
        delay.SetTap(0, tap);
        const std::vector<float> vIn = Sine(48000, fHz, 0.5f);
        const std::vector<float> v = Play(delay, { vIn, vIn }, 512)[1];
        // Measures from frame 19200 on, long after the echo has begun at 4800. The 19200 frames
        // are 0.4 s and hold whole periods of 500, 1000 and 2000 Hz (200, 400 and 800), so one
        // pitch doesn't leak into the reading of another.
        const auto level = [&](float f) { return float(std::abs(Partial(v.data() + 19200, 19200, f / 48000.0))); };
        CHECK(level(c.m_fHeardHz) == doctest::Approx(0.5f * c.m_fLevel).epsilon(0.2));
        // Only the transposed cases get here: the original pitch must be gone, not just joined by
        // the new one.
        if (c.m_fHeardHz != fHz)
            CHECK(level(fHz) < 0.01f);
        CHECK(Peak(v, 0, 3800) < 1e-4f); // the shifter's taps swing around the time
        CHECK(Peak(v, 4800, 5300) > 0.01f);
    }
}

TEST_CASE("Multi-tap delay: nothing clicks while it is turned")
{
    const std::vector<float> vIn = Sine(96000, 200.0f, 0.25f);
    // Each differs from its neighbour in ways that could click: time, place and flip, filters, and
    // at last being switched off.
    const TTap aTaps[] = {
        { .m_bOn = true, .m_fTime = 101.0f },
        { .m_bOn = true, .m_fTime = 333.0f, .m_fPan = 50.0f, .m_bFlip = true },
        { .m_bOn = true, .m_fTime = 333.0f, .m_bFilter = true, .m_fHighPass = 2000.0f, .m_fLowPass = 50.0f },
        { .m_bOn = false, .m_fTime = 333.0f },
    };
    for (long lBlock : { 16L, 1000L }) {
        CMultiTapDelay delay(48000.0f, 2, 2, nullptr);
        delay.SetTap(0, aTaps[0]);
        const TSound out = Play(delay, { vIn, vIn }, lBlock, [&](size_t uFrame) {
            // Sets the tap again before each block, mostly to what it is already, and moves on
            // every 20000 frames; from 80000 on the first one is back. Feedback and wet level
            // change at other frames, so that the changes also meet taps in mid-course.
            delay.SetTap(0, aTaps[uFrame / 20000 % 4]);
            delay.SetLevels({ .m_fWet = uFrame > 50000 ? -6.0f : 0.0f,
                              .m_lFeedbackTap = uFrame > 30000 && uFrame < 45000 ? 0 : -1 });
        });
        // The bend of the plain tone is the yardstick, with room for the sum of dry sound, echo
        // and feedback. The search starts at 16000, when the first echo at 4848 has long set in,
        // because that onset is itself a bend.
        for (const auto& v : out)
            CHECK(LargestBend(v, 16000) < 5.0f * LargestBend(vIn));
    }
}

// The whole plug-in with shortcuts for its controls. The constructor gives tap t the time
// vTimes[t] and switches it on; the time is set first, so a tap comes into use where it belongs.
// Turn reports the user as the source, and the values that the plug-in derives from it can be read
// at once with Value. Load is true if SetSettings returns 0.
class CJigsaw : public CTestPlugIn
{
public:
    explicit CJigsaw(long lLayout = 2, std::vector<float> vTimes = {})
        : CTestPlugIn(NewInstanceCMultiTapDelayShell(), lLayout)
    {
        for (size_t t = 0; t < vTimes.size(); ++t) {
            Turn(Index(long(t), kTime), vTimes[t]);
            Turn(Index(long(t), kUse), 1.0f);
        }
    }
    void Turn(int iIndex, float fValue)
    {
        m_pPlugIn->GetController(iIndex)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    }
    float Value(int iIndex) { return m_pPlugIn->CtrlValue(iIndex); }
    float TimeOf(long lTap) { return Value(Index(lTap, kTime)); }
    std::vector<char> Setting() { return SettingOf(*m_pPlugIn); }
    bool Load(const std::vector<char>& v) { return m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0; }
};

TEST_CASE("Taps in time lie on a grid that may swing, and stay on it when the tempo changes")
{
    CJigsaw delay;
    // At 120 BPM a quarter lasts 500 ms, and the grid used here has steps of a quarter of that,
    // 125 ms.
    delay->SetBPM(120.0f);
    delay->Idle();
    delay.Turn(kSync, 1.0f);
    const auto turnTo = [&](float f) {
        delay.Turn(Index(0, kTime), f);
        return delay.TimeOf(0);
    };
    // The nearest step wins: 180 is 55 from 125 and 70 from 250, while 190 is 65 from 125 and 60
    // from 250.
    CHECK(turnTo(180.0f) == 125.0f);
    CHECK(turnTo(190.0f) == 250.0f);
    CHECK(turnTo(5.0f) == 125.0f);         // never now
    // The second turn snaps to the time the tap has already. The shown knob must still jump from
    // 1030 back to 1000, although the tap itself doesn't move.
    for (float f : { 1040.0f, 1030.0f }) { // the shown tap's knob goes there, too
        delay.Turn(Index(kShown, kTime), f);
        CHECK(delay.TimeOf(0) == 1000.0f);
        CHECK(delay.Value(Index(kShown, kTime)) == 1000.0f);
    }
    turnTo(125.0f);
    // Swing moves the middle of each pair of steps: 66 % of 250 ms is 165. So 200 now goes to 165,
    // which is 35 away, and not to 250, which is 50 away.
    delay.Turn(kSwing, 66.0f);
    CHECK(delay.TimeOf(0) == 165.0f);
    CHECK(turnTo(200.0f) == 165.0f);
    CHECK(turnTo(240.0f) == 250.0f);
    // Half the tempo doubles the step, and the tap keeps its place on the grid: 250 ms become 500.
    delay->SetBPM(60.0f);
    delay->Idle();
    CHECK(delay.TimeOf(0) == 500.0f);
    char acText[32];
    CHECK(delay->GetController(Index(0, kGridPosition))->MapFaderPosToString(acText, sizeof acText, 21));
    CHECK(std::string(acText) == "2:2:2");
}

TEST_CASE("Taps are listed by name and by time, and the nearest one takes a deleted one's place")
{
    CJigsaw delay(2, { 700.0f, 300.0f, 500.0f });
    delay.Turn(kFeedbackTap, 2.0f);
    delay.Turn(kDisplayedTap, 2.0f);
    // By name the shown tap 2 stands at position 2. By time the order is 300, 500, 700, and its
    // 500 ms put it at position 1.
    CHECK(delay->GetController(kTapByName)->GetPosition() == 2);
    CHECK(delay->GetController(kTapByTime)->GetPosition() == 1);
    delay.Turn(Index(kShown, kLevel), -10.0f);
    CHECK(delay.Value(Index(2, kLevel)) == doctest::Approx(-10.0f).epsilon(0.02));
    // Brings tap 0 within 50 ms of tap 2, while tap 1 at 300 is 200 away. So tap 0 has to take
    // over both as shown tap and as feedback tap.
    delay.Turn(Index(0, kTime), 550.0f);
    delay.Turn(kDeleteTap, 1.0f);
    CHECK(delay.Value(Index(2, kUse)) == 0.0f);
    CHECK(delay.Value(Index(2, kLevel)) == 0.0f);
    CHECK(delay.Value(kDisplayedTap) == 0.0f);
    CHECK(delay.Value(kFeedbackTap) == 0.0f); // the last one
    // The new tap takes the freed place 2, behind the latest one at 550, and is shown at once.
    delay.Turn(kAddTap, 1.0f);
    CHECK(delay.TimeOf(2) == 650.0f);
    CHECK(delay.Value(kDisplayedTap) == 2.0f);
    // Each turn to 1 deletes again. When no tap is left, shown tap and feedback tap are both -1.
    for (int i = 0; i < 3; ++i)
        delay.Turn(kDeleteTap, 1.0f);
    CHECK(delay.Value(kDisplayedTap) == -1.0f);
    CHECK(delay.Value(kFeedbackTap) == -1.0f);
}

TEST_CASE("Taps can be recorded by touch")
{
    CJigsaw delay(2, { 1000.0f, 500.0f, 100.0f });
    delay.Turn(kFeedbackOn, 1.0f);
    MainLoop::Advance(3.0);
    // The first touch sets the zero point and makes no tap; feedback is off until the recording
    // ends. Touches after 0.25 s and another 0.5 s become taps at 250 and 750 ms.
    delay.Turn(kTapRecord, 1.0f);
    CHECK(delay.Value(kFeedbackOn) == 0.0f);
    MainLoop::Advance(0.25);
    delay.Turn(kTapRecord, 1.0f);
    MainLoop::Advance(0.5);
    delay.Turn(kLastTap, 1.0f);
    CHECK(delay.TimeOf(0) == doctest::Approx(250.0f).epsilon(0.05));
    CHECK(delay.TimeOf(1) == doctest::Approx(750.0f).epsilon(0.05));
    // The recording replaces all taps, so the third of the old ones is gone. Feedback comes back
    // on, from the last recorded tap.
    CHECK(delay.Value(Index(2, kUse)) == 0.0f);
    CHECK(delay.Value(kFeedbackOn) == 1.0f);
    CHECK(delay.Value(kFeedbackTap) == 1.0f);

    // The next try may begin at once, but not while somebody taps on behind a full one
    for (float fSeconds : { 0.3f, 0.1f }) {
        // The first try follows 0.3 s after a recording that was ended by kLastTap. The second
        // comes 1.1 + 0.1 = 1.2 s after the last touch behind a full one.
        MainLoop::Advance(fSeconds);
        delay.Turn(kTapRecord, 1.0f);
        CHECK(delay.Value(Index(0, kUse)) == 0.0f);
        for (long t = 0; t < kTaps; ++t) {
            MainLoop::Advance(0.1);
            delay.Turn(kTapRecord, 1.0f);
        }
        // The zero touch is followed by one every 0.1 s, so the last tap lies at 2600 ms, and then
        // all places are taken.
        CHECK(delay.TimeOf(kTaps - 1) == doctest::Approx(2600.0f).epsilon(0.05));
        MainLoop::Advance(1.0);
        delay.Turn(kTapRecord, 1.0f);
        // A second after the full recording a touch must not start a new one, which would have
        // cleared this tap.
        CHECK(delay.Value(Index(kTaps - 1, kUse)) == 1.0f);
        MainLoop::Advance(1.1);
    }

    // What a song touches counts by what has been played, however long a bounce takes for that
    CJigsaw bounce;
    for (int i = 0; i < 3; ++i) {
        // Each round plays 50 blocks of 480 frames, which is 24000 frames or 500 ms, while 11 s
        // pass in the main loop. Counted by the clock the taps would lie 11 s apart.
        bounce->CtrlSetFaderPosition(kTapRecord, 1, kSourceAutomation);
        for (int k = 0; k < 50; ++k)
            bounce.Run(480);
        MainLoop::Advance(11.0);
        bounce->Idle();
    }
    CHECK(bounce.TimeOf(0) == doctest::Approx(500.0f).epsilon(0.01));
    CHECK(bounce.TimeOf(1) == doctest::Approx(1000.0f).epsilon(0.01));
}

TEST_CASE("Commands for several taps: what was copied is repeated, times are doubled and halved")
{
    enum { kCopy, kPaste, kDouble = 5, kHalve };
    CJigsaw delay(2, { 100.0f, 200.0f, 300.0f, 400.0f, 500.0f });
    delay.Turn(Index(1, kPan), 30.0f);
    // The tap selection is a bit mask: 3 is taps 0 and 1, 12 is taps 2 and 3, 31 is all five.
    // Selection and tap must be set before kAction, which acts as soon as it is turned and then
    // stands at 9 again.
    const auto act = [&](float fTaps, float fWhich, float fAction) {
        delay.Turn(kSelectedTaps, fTaps);
        delay.Turn(kActionTap, fWhich);
        delay.Turn(kAction, fAction);
        CHECK(delay.Value(kAction) == 9.0f);
    };
    act(3.0f, 0.0f, kCopy);
    // Two copied taps go round over five: 0, 1, 0, 1, 0, so the pan of 30 lands on taps 1 and 3.
    // The times stay: tap 2 still has its 300 ms, which the next step doubles to 600.
    act(31.0f, 1.0f, kPaste);
    for (long t = 0; t < 5; ++t)
        CHECK(delay.Value(Index(t, kPan)) == (t % 2 ? 30.0f : 0.0f));
    act(12.0f, 2.0f, kDouble);
    act(12.0f, 0.0f, kHalve); // one that isn't selected stands alone
    const float afTimes[] = { 50.0f, 200.0f, 600.0f, 800.0f, 500.0f };
    for (long t = 0; t < 5; ++t)
        CHECK(delay.TimeOf(t) == afTimes[t]);
}

TEST_CASE("Multi-tap settings: whole, between stereo and surround, older and broken ones")
{
    const long lSurround = 16; // of a stereo input
    CJigsaw stereo(2, { 100.0f, 250.0f });
    stereo.Turn(Index(1, kPan), 40.0f);
    stereo.Turn(Index(1, kSpread), 50.0f);
    std::vector<char> vBlob = stereo.Setting();
    // 104 bytes come ahead of the taps, then 88 for each tap in use.
    CHECK(vBlob.size() == 104 + 2 * 88);

    CJigsaw other(2, { 1.0f, 2.0f, 3.0f, 4.0f }), surround(lSurround);
    REQUIRE(surround->NumOutputChannels() > 2);
    REQUIRE(surround->NumInputChannels() == 2);
    CHECK(other.Load(vBlob));
    // Byte for byte the same, although four taps were in use before: loading must clear those that
    // the setting doesn't have.
    CHECK(other.Setting() == vBlob);
    CHECK(surround.Load(vBlob));
    CHECK(surround.TimeOf(1) == 250.0f);
    // The stereo pan of 40 becomes a direction of 18, and the spread of 50 an angle of 90.
    CHECK(surround.Value(Index(1, kDirection)) == 18.0f);
    CHECK(surround.Value(Index(1, kAngle)) == 90.0f);
    CHECK(surround.Value(kLegacyLevels) == 0.0f);

    CJigsaw turned(lSurround, { 100.0f });
    // 162 is 180 - 18, the mirror image of the direction above. In stereo it has the same pan of
    // 40, and the sign of the spread tells the two apart.
    turned.Turn(Index(0, kDirection), 162.0f);
    CHECK(other.Load(turned.Setting()));
    CHECK(other.Value(Index(0, kPan)) == 40.0f);
    CHECK(other.Value(Index(0, kSpread)) == -50.0f);
    CHECK(other.Value(Index(1, kUse)) == 0.0f);

    // From stereo a tap's radius is a diversity, from surround an amount
    CJigsaw around(lSurround + 1, { 100.0f });
    REQUIRE(around->NumInputChannels() > 2);
    turned.Turn(Index(0, kRadius), 60.0f);
    around.Turn(Index(0, kRadius), 20.0f);
    // Both settings are taken before anything is loaded, because the first load already overwrites
    // the radius of 60 in the plug-in called turned.
    const std::vector<char> vTurned = turned.Setting(), vAround = around.Setting();
    const auto radius = [](CJigsaw& to, std::vector<char> const& vSetting) {
        CHECK(to.Load(vSetting));
        return to.Value(Index(0, kRadius));
    };
    CHECK(radius(turned, vAround) == 70.0f);
    CHECK(radius(turned, vTurned) == 60.0f);
    CHECK(radius(around, vTurned) == 0.0f);
    CHECK(radius(around, vAround) == 20.0f);

    // Older ones end before the level mode, which then is the old one
    CHECK(surround.Load(Setting(*surround, std::vector<float>(13))));
    CHECK(surround.Value(kLegacyLevels) == 1.0f);

    // Blocks whose size leads nowhere are no taps
    for (uint32_t uSize : { 0u, 7u, 0xFFFFFFFFu }) {
        std::vector<char> vBroken = vBlob;
        // Overwrites the size field, four bytes into the last tap block. A reader that goes on by
        // this size would stand still at 0 and run past the end at 0xFFFFFFFF. The setting still
        // loads, with the tap before it and without this one.
        std::memcpy(vBroken.data() + vBlob.size() - 88 + 4, &uSize, 4);
        CHECK(other.Load(vBroken));
        CHECK(other.Value(Index(0, kUse)) == 1.0f);
        CHECK(other.Value(Index(1, kUse)) == 0.0f);
    }
}

TEST_CASE("A transposition shows as semitones and cents")
{
    CJigsaw delay(2, { 100.0f });
    const struct
    {
        float m_fWhole, m_fCoarse, m_fFine;
    } aCases[] = { { 3.3f, 3.0f, 30.0f }, { -2.7f, -3.0f, 30.0f }, { 12.5f, 12.0f, 50.0f }, { 0.0f, 0.0f, 0.0f } };
    // The coarse part rounds down, so the fine part is never negative: -2.7 is -3 and 30 cents.
    // The values are compared exactly, though 3.3f - 3.0f isn't quite 0.3, so the cents must come
    // out whole.
    for (const auto& c : aCases) {
        delay.Turn(Index(kShown, kTranspose), c.m_fWhole);
        CHECK(delay.Value(kCoarsePitch) == c.m_fCoarse);
        CHECK(delay.Value(kFinePitch) == c.m_fFine);
    }
    delay.Turn(kCoarsePitch, -5.0f);
    delay.Turn(kFinePitch, 20.0f);
    CHECK(delay.Value(Index(0, kTranspose)) == doctest::Approx(-4.8f));

    // A new tap begins where it stands, not where a deleted one stood
    delay.Turn(kDeleteTap, 1.0f);
    delay.Turn(kAddTap, 1.0f);
    CHECK(delay.Value(kCoarsePitch) == 0.0f);
    // With the old -5 left in the coarse part, one cent would give -4.99 here.
    delay.Turn(kFinePitch, 1.0f);
    CHECK(delay.Value(Index(0, kTranspose)) == doctest::Approx(0.01f));
}

TEST_CASE("The last tap goes while its knob is held: the host hears that it is let go")
{
    CJigsaw delay(2, { 100.0f });
    // Holding the knob of the shown tap also holds the one of tap 0 behind it. Deleting the tap
    // must release that one, as no mouse-up needs to follow.
    delay->GetController(Index(kShown, kHighPass))->ChangeMouseState(true, nullptr, -1);
    CHECK(delay->GetController(Index(0, kHighPass))->IsMouseDown());
    delay.Turn(kDeleteTap, 1.0f);
    CHECK(!delay->GetController(Index(0, kHighPass))->IsMouseDown());
}

TEST_CASE("A deleted tap fades as it sounded last")
{
    const auto loudest = [](int iSwitch, float fTo) { // of a tap that cuts nearly all of a low tone
        CJigsaw delay(2, { 100.0f });
        delay.Turn(kDry, -100.0f);
        delay.Turn(Index(0, kFilterOn), 1.0f);
        delay.Turn(Index(0, kHighPass), 8000.0f);
        const std::vector<float> vTone = Sine(48000, 110.0f, 0.5f);
        float f = 0.0f;
        for (long l = 0; l + 512 < 48000; l += 512) {
            // The switch comes at block 60, when the echo has long settled; the peak is taken from
            // block 41 on, so it covers the time before and after.
            if (l == 512 * 60)
                delay.Turn(iSwitch, fTo);
            for (auto& v : delay.m_vIn)
                std::copy_n(vTone.data() + l, 512, v.data());
            delay.Run(512);
            if (l > 512 * 40)
                f = std::max(f, Peak(delay.m_vOut[0]));
        }
        return f;
    };
    // Muting fades the tap with its filter still on. If deleting reset the filter before the fade
    // was over, the 110 Hz tone would come through almost whole and be far louder than that.
    CHECK(loudest(kDeleteTap, 1.0f) < 1.5f * loudest(Index(0, kMute), 1.0f));
}

TEST_CASE("Taps in time with the song have names, and the host forgets those that go")
{
    const bool bOld = std::exchange(CRuntimeFeatures::m_bMusicalContextIsProvided, true);
    CJigsaw delay;
    // Put back before the first REQUIRE, which leaves the case when it fails and would otherwise
    // leave the flag set for later cases.
    CRuntimeFeatures::m_bMusicalContextIsProvided = bOld;
    REQUIRE(delay.Value(kSync) == 1.0f);
    CHECK(delay.Value(kTapByName) == 0.0f);
    CHECK(delay.Value(kDisplayedTap) == 0.0f);
    CHECK(!delay->GetController(Index(0, kLevel))->CheckFlag(CCTRLController::kFlagTakenOver));
    // Empties the list, so that what is found below stems from the deletion.
    delay.m_Host.TakeReports();
    delay.Turn(kDeleteTap, 1.0f);
    const std::string sLevel = std::to_string(Index(0, kLevel)), sReports = delay.m_Host.TakeReports();
    // The spaces around it keep the index from matching the end of a longer number.
    CHECK(sReports.find(" " + sLevel + ":13 ") != std::string::npos);
    CHECK((TGrid{ 250.0f, 125.0f }.Nearest(10000.0f)) == 80); // later ones are as late
}

TEST_CASE("Multi-tap delay: in surround the dry sound keeps its level")
{
    CJigsaw delay(11);
    REQUIRE(delay.m_vIn.size() == 6);
    // One channel at a time carries a constant, so sound that leaks in from another or a wrong
    // gain shows. It is read at the end of the fourth block, 2048 frames after the change.
    for (size_t c = 0; c < 6; ++c) {
        for (size_t k = 0; k < 6; ++k)
            std::fill(delay.m_vIn[k].begin(), delay.m_vIn[k].end(), k == c ? 0.5f : 0.0f);
        for (int i = 0; i < 4; ++i)
            delay.Run(512);
        CHECK(delay.m_vOut[c].back() == doctest::Approx(0.5f).epsilon(0.02));
    }
}
