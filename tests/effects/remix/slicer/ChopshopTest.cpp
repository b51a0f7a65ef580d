/*
 * Plays noise, sines, rising lines and short hits through a ChopshopShell and compares the samples
 * that come out with arithmetic on tempo and frames. TChopshop is the common fixture; controls and
 * transport are set between calls of Play, which goes on from the song's place, so the order of
 * calls is part of each check. Turns made by the song come from a std::thread that is joined at
 * once, while Idle runs on the test's own thread. A CTestHome comes first in each case, since the
 * user's library is a file beneath it. At 48000 frames a second and 120 BPM a beat has 24000
 * frames and the loop of four beats 96000, from which many numbers below follow.
 */
#include "Sound.h"
#include "effects/remix/slicer/ChopshopShell.h"
#include "effects/remix/slicer/PatternFile.h"
#include "TestHome.h"
#include "framework/TestPlayer.h"
#include <doctest/doctest.h>
#include <cstring>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

using namespace Chopshop;
using TBlocks = std::vector<long>;

// The transport runs from construction on, so the first Play begins at the song's start and each
// further one continues there. A case that needs another place has to call JumpTo.
struct TChopshop : CTestPlayer
{
    explicit TChopshop(double dTempo = 120.0) : CTestPlayer(new ChopshopShell)
    {
        m_Host.m_bRecord = false;
        m_Transport.SetTempo(dTempo);
        m_Transport.Play();
    }
    void Set(int iIndex, float fValue) { m_pPlugIn->CtrlSetValue(iIndex, fValue); }
    void Set(SliceHandler::Param eParam, int iSlice, float fValue) { Set(ControlOf(eParam, iSlice), fValue); }
    float Get(SliceHandler::Param eParam, int iSlice) { return m_pPlugIn->CtrlValue(ControlOf(eParam, iSlice)); }
    // Goes by the text that the library control shows, not by a position, because positions shift
    // as the user's library grows. The result is false for a name that isn't there, and the
    // pattern then stays as it was.
    bool Choose(std::string const& sName)
    {
        return m_pPlugIn->GetController(kLibrary)->SetValueFromString(sName.c_str(), CCTRLController::kModeHost);
    }
    // Stands in for the editor, which sends its requests as a message with a dictionary. One key
    // is enough for each request used here; which key it must be depends on the request.
    void Ask(long lRequest, char const* pKey, void const* pNew)
    {
        const auto pData = KolxAdopt(__KolxDictionary::CreateMutable());
        pData->Put(pKey, pNew);
        m_pPlugIn->Notify(lRequest, pData.Get());
    }
};

TEST_CASE("Slices begin on their frame at any tempo, in blocks of any length")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(400000);
    // At 120 BPM a beat has exactly 24000 frames; at the others it ends between frames, for
    // example after 20571.43 at 140. Errors of rounding would add up over the loops and show as a
    // shift.
    for (const double dTempo : { 120.0, 140.0, 97.3, 61.7 })
        for (const TBlocks& vBlocks : { TBlocks{ 512 }, { 64 }, { 441, 1, 100, 512 } }) {
            CAPTURE(dTempo);
            CAPTURE(vBlocks.size());
            TChopshop plain(dTempo);
            // Compared bit for bit: a pattern that moves nothing must not even interpolate between
            // frames or scale by a gain of almost 1.
            CHECK(plain.Play(vIn, vBlocks) == vIn);
            plain.Set(kNumSlices, 7.0f); // shares that no fader shows exactly
            CHECK(plain.Play(vIn, vBlocks) == vIn);

            // Beats 1 and 3 change places, which delays both by half a loop
            TChopshop swapped(dTempo);
            REQUIRE(swapped.Choose("Swap 1 and 3"));
            swapped.Set(kDeclick, 0.0f);
            const std::vector<float> vOut = swapped.Play(vIn, vBlocks);
            const double dBeat = 60.0 / dTempo * 48000.0;
            // The first loop is left out because its beat 0 asks for a beat from before the song's
            // start. The upper bound drops the last beat, which the input doesn't fill: at 120 BPM
            // beats 4 to 15 are checked.
            for (long lBeat = 4; lBeat < long(double(vIn.size()) / dBeat); ++lBeat) {
                CAPTURE(lBeat);
                // A slice starts on the first whole frame at or after its beat: beat 4 at 140 BPM
                // lies at 82285.71, so on frame 82286. The 1e-3 keeps a beat that is a whole
                // number, but was computed a hair too high, from moving to the next frame.
                const long lFrom = long(std::ceil(double(lBeat) * dBeat - 1e-3)),
                           lTo = long(std::ceil(double(lBeat + 1) * dBeat - 1e-3));
                const auto isDelayedBy = [&](long l) {
                    return std::equal(vOut.begin() + lFrom, vOut.begin() + lTo, vIn.begin() + lFrom - l);
                };
                // Even beats come from two beats ago, 48000 frames at 120 BPM; odd ones aren't
                // moved. At 140 BPM two beats are 41142.86 frames, so a delay of either 41142 or
                // 41143 is accepted, but it must be the same one for the whole beat.
                const long lDelay = lBeat % 2 ? 0 : long(2.0 * dBeat);
                CHECK((isDelayedBy(lDelay) || (lDelay > 0 && isDelayedBy(lDelay + 1))));
            }
        }
}

// A rising line tells from where a sample comes
TEST_CASE("A slice reads where, how fast and how often it says")
{
    const CTestHome home("Plug-In Settings");
    // Four slices in a loop of 96000 frames, of which the second one is changed: it starts at
    // 24000, that is at 0.25.
    constexpr double kLoop = 96000.0, kLength = 24000.0;
    // The path of a slice with curve 1, from 0 to 1 over its length. It starts 101 times as fast
    // and ends at 1/101 of the speed: after a hundredth of the slice it is at 1.01 / 2 = 0.505
    // already.
    const auto bent = [](double u) { return 101.0 * u / (100.0 * u + 1.0); };
    // m_pFrom takes frames since the slice began and returns the frame it should read, counted
    // from the same point, so negative results lie in the past. What would lie in the future is
    // taken one loop earlier, hence the "- kLoop": backwards from 0.5, frame x reads 24000 - x,
    // which has been played only once x reaches 12000. A null m_pFrom stands for the bent path,
    // which is worked out in the loop below.
    const struct { char m_aWhat[50]; float m_fInput, m_fSpeed, m_fCurve, m_fRepeats; double (*m_pFrom)(double x); } aCases[] = {
        { "as it comes in",                 0.25f,  1.0f, 0.0f, 1, [](double x) { return x; } },
        { "an earlier beat",                0.0f,   1.0f, 0.0f, 1, [](double x) { return x - kLength; } },
        { "a later beat, of the last loop", 0.5f,   1.0f, 0.0f, 1, [](double x) { return x + kLength - kLoop; } },
        { "half the speed",                 0.25f,  0.5f, 0.0f, 1, [](double x) { return 0.5 * x; } },
        { "slow, then ahead of the time",   0.25f,  1.5f, -0.3f, 1, [](double x) {
            // Here k is about 1.194, so the slice starts at 1.5 / 2.194 = 0.68 of the normal speed
            // and gets faster. It overtakes the song where k + 1 - k * u falls below 1.5, at u =
            // 0.58 or about frame 13950, and reads from the loop before after that.
            const double k = 0.3 * std::pow(100.0, 0.3), u = x / kLength, d = 1.5 * x / (k + 1.0 - k * u);
            return d > x ? d - kLoop : d;
        } },
        { "twice, all from the last loop",  0.25f,  2.0f, 0.0f, 1, [](double x) { return 2.0 * x - kLoop; } },
        { "backwards, at first of the last loop", 0.5f, -1.0f, 0.0f, 1,
          [](double x) { return kLength - x - (x < 0.5 * kLength ? kLoop : 0.0); } },
        { "eight times: round after round", 0.25f,  8.0f, 0.0f, 1, [](double x) { return 8.0 * x - (x < 13474.0 ? kLoop : 2.0 * kLoop); } },
        { "a sample that stands",           0.25f,  0.0f, 0.0f, 1, [](double) { return 0.0; } },
        { "a sixteenth, four times",        0.25f,  1.0f, 0.0f, 4, [](double x) { return std::fmod(x, 6000.0); } },
        { "a triplet",                      0.25f,  1.0f, 0.0f, 3, [](double x) { return std::fmod(x, 8000.0); } },
        { "fast, then slower",              0.25f,  1.0f, 1.0f, 1, nullptr },
    };
    // Sample i has the value i / 1000000. A float near 0.33 has steps of about 3e-8, or 0.03
    // frames, which leaves room within the tolerance of 0.1 frames used below.
    std::vector<float> vIn(400000);
    for (size_t i = 0; i < vIn.size(); ++i)
        vIn[i] = 1e-6f * float(i);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TChopshop chop;
        // With fades, samples near the edges would be mixtures of two places, and their values
        // would no longer name one frame.
        chop.Set(kDeclick, 0.0f);
        chop.Set(kNumSlices, 4.0f);
        chop.Set(SliceHandler::InputTimeStart, 1, c.m_fInput);
        chop.Set(SliceHandler::InputTimeSlope, 1, c.m_fSpeed);
        chop.Set(SliceHandler::InputTimeCurve, 1, c.m_fCurve);
        chop.Set(SliceHandler::Repetitions, 1, c.m_fRepeats);
        const std::vector<float> vOut = chop.Play(vIn);
        // Frame 312000, the second slice of the fourth loop. The slice at eight times the speed
        // reaches back two loops, so there have to be earlier ones that are complete.
        const long lStart = long(3.0 * kLoop + kLength);
        // Chosen around the edges: 5999 and 6000 lie on both sides of a sixteenth's repetition,
        // 8001 just behind that of a triplet, and 23999 is the slice's last frame. Odd values at
        // half speed fall between two frames and so check the interpolation.
        for (long x : { 240L, 1000L, 5999L, 6000L, 8001L, 23990L, 23999L }) {
            CAPTURE(x);
            // The bent path runs ahead of the song at each of these frames, so all of it comes
            // from the loop before. At x = 240 it is at 0.505 * 24000 = 12120.
            const double dFrom = c.m_pFrom ? c.m_pFrom(double(x)) : kLength * bent(double(x) / kLength) - kLoop;
            CHECK(std::abs(1e6 * double(vOut[size_t(lStart + x)]) - double(lStart) - dFrom) < 0.1);
        }
        // The frames next to the slice on both sides must be untouched, which shows that it
        // neither starts early nor ends late.
        CHECK(vOut[size_t(lStart - 1)] == vIn[size_t(lStart - 1)]);
        CHECK(vOut[size_t(lStart) + size_t(kLength)] == vIn[size_t(lStart) + size_t(kLength)]);
    }
}

// The input rises by 1e-6 a frame, so the difference between two outputs tells how far the slice
// has read in between.
TEST_CASE("A slice whose speed moves goes on from where it is")
{
    const CTestHome home("Plug-In Settings");
    std::vector<float> vIn(200000);
    for (size_t i = 0; i < vIn.size(); ++i)
        vIn[i] = 1e-6f * float(i);
    for (long lBlock : { 64L, 512L }) {
        CAPTURE(lBlock);
        TChopshop chop;
        const std::vector<float> vLoop = chop.Play({ vIn.begin(), vIn.begin() + 96000 });
        float fLast = vLoop.back();
        // Starts with the second loop and stops short of its end at 192000, where the slice would
        // begin anew and the line would fall. Over this stretch the speed sinks from 1 to about
        // 0.25.
        for (long i = 96000; i + lBlock < 191500; i += lBlock) { // a tape that stops
            chop.Set(SliceHandler::InputTimeSlope, 0, 1.0f - 0.75f * float(i - 96000) / 96000.0f);
            const std::vector<float> v = chop.Play({ vIn.begin() + i, vIn.begin() + i + lBlock }, { lBlock });
            // A block may advance by 0.2 to 1.1 times its length, around the speeds of 0.25 to 1
            // that are set. If the place were computed anew as speed times elapsed frames, it
            // would turn back after two thirds of the loop, since x * (1 - 0.75 * x / 96000) falls
            // from x = 64000 on.
            CHECK(v.back() > fLast + 0.2e-6f * float(lBlock));
            CHECK(v.back() < fLast + 1.1e-6f * float(lBlock));
            fLast = v.back();
        }
    }
}

TEST_CASE("Hits on slices are as loud as always while another slice moves, or behind one that is muted")
{
    const CTestHome home("Plug-In Settings");
    for (double dTempo : { 128.0, 97.3 })
        for (long lBlock : { 64L, 441L, 512L }) {
            CAPTURE(dTempo);
            CAPTURE(lBlock);
            const double dSixteenth = 15.0 / dTempo * 48000.0;
            // The first frame of sixteenth i, rounded as slices are. At 128 BPM a sixteenth has
            // exactly 5625 frames, at 97.3 BPM about 7399.8.
            const auto at = [=](int i) { return size_t(std::ceil(double(i) * dSixteenth - 1e-3)); };
            // Three loops of sixteenths with a hit of 5 ms on each. The first loop gives the level
            // to compare with, and the changes begin in the second.
            std::vector<float> vHits(at(48));
            for (int i = 0; i < 48; ++i)
                std::fill_n(vHits.begin() + long(at(i)), 240, 0.5f);
            TChopshop chop(dTempo);
            REQUIRE(chop.Choose("Gate 16ths"));
            std::vector<float> vOut;
            for (size_t i = 0; i < vHits.size(); i += size_t(lBlock)) {
                // The value grows with the number of the block, so each block brings a real change
                // and not a repetition of the last value. Slice 31 is the last of this pattern's
                // 32.
                if (i > at(16)) // a muted one
                    chop.Set(SliceHandler::InputTimeSlope, 31, 1.0f + 0.001f * float(i / size_t(lBlock)));
                const auto end = vHits.begin() + long(std::min(i + size_t(lBlock), vHits.size()));
                const std::vector<float> v = chop.Play({ vHits.begin() + long(i), end }, { lBlock });
                vOut.insert(vOut.end(), v.begin(), v.end());
            }
            for (int i = 16; i < 47; ++i) {
                CAPTURE(i);
                // Hit 4 was played before anything moved, so it stands for how loud a hit should
                // be. A fade that restarts with each change would make the later ones quieter.
                CHECK(Peak(vOut, at(i), at(i) + 240) == doctest::Approx(Peak(vOut, at(4), at(4) + 240)).epsilon(0.02));
            }
        }

    // Its sound comes from the loop before
    std::vector<float> vHits(288000);
    // A hit on each beat, while the slices are half beats of 12000 frames. Slice 2 starts on a
    // beat, and slice 1 in front of it is muted.
    for (size_t i = 0; i < vHits.size(); i += 24000)
        std::fill_n(vHits.begin() + long(i), 240, 0.5f);
    TChopshop chop;
    chop.Set(kNumSlices, 8.0f);
    chop.Set(kDeclick, 0.0f);
    chop.Set(SliceHandler::VolumeStart, 1, -60.0f);
    chop.Set(SliceHandler::InputTimeSlope, 2, 2.0f);
    // Frame 216000 is where slice 2 begins in the third loop. At double speed it runs ahead of the
    // song, so it reads from frame 120000, where there is a hit too. Without fades its edge must
    // be there at full level within 48 frames, though a silent slice came before.
    CHECK(Peak(chop.Play(vHits), 216000, 216048) > 0.4f);
}

TEST_CASE("Nothing clicks, neither between slices nor when something changes")
{
    const CTestHome home("Plug-In Settings");
    // 720000 frames are 3300 whole periods at 220 Hz, so another sine that starts at zero can
    // follow without a step of its own.
    const std::vector<float> vIn = Sine(720000, 220.0f, 0.5f);
    constexpr float kLimit = 0.005f; // a cut bends by up to 1
    for (char const* pName : { "Swap 1 and 3", "Reversed Beats", "Stutter Ends", "Triplet Roll", "Build-Up", "Shuffle",
                               "Gate 16ths", "Half Speed", "Tape Stop" }) {
        CAPTURE(pName);
        TChopshop chop(140.0);
        REQUIRE(chop.Choose(pName));
        const std::vector<float> vOut = chop.Play(vIn);
        // Starts at index 2 because a bend needs the two samples before it.
        CHECK(LargestBend(vOut, 2) < kLimit);
        // Silence has no clicks either, so the case also asks for sound.
        CHECK(Peak(vOut, 400000) > 0.3f);
    }

    // The second difference of a sine grows with the square of its pitch: at 220 Hz and 0.5 it is
    // about 0.0004, at eight times the pitch about 0.027. That is more than kLimit though nothing
    // is cut.
    constexpr float kFast = 10.0f * kLimit; // for a sound eight times as high, and cross-fades of it
    // The changes add up on one player, so the order counts: the pattern is switched off and on
    // again, the mix goes to dry and back, and the split ends at 0. The speed of -8 stays, which
    // is why what follows it is measured with kFast.
    const struct { char m_aWhat[40]; int m_iIndex; float m_fValue, m_fLimit; } aChanges[] = {
        { "another pattern",    kSlot,                                       0.0f, kLimit },
        { "and back",           kSlot,                                       1.0f, kLimit },
        { "another sound",      ControlOf(SliceHandler::InputTimeStart, 0),  0.3f, kLimit },
        { "level",              ControlOf(SliceHandler::VolumeStart, 0),    -3.0f, kLimit },
        { "dry",                kMix,                                        0.0f, kLimit },
        { "wet",                kMix,                                        1.0f, kLimit },
        { "the low band apart", kBypassBelow,                                200.0f, kLimit },
        { "another low band",   kBypassBelow,                                300.0f, kLimit },
        { "all together",       kBypassBelow,                                0.0f, kLimit },
        { "faster",             ControlOf(SliceHandler::InputTimeSlope, 0),  8.0f, kFast },
        { "backwards",          ControlOf(SliceHandler::InputTimeSlope, 0), -8.0f, kFast },
        { "more than was recorded", kLength,                                 16.0f, kFast },
    };
    TChopshop chop(140.0);
    std::vector<float> vOut = chop.Play(vIn);
    // 52800 frames are 242 periods. The bend is measured from the first new sample on, and since
    // vOut still holds the samples before it, a step at the joint counts as well.
    const auto play = [&] { // whole periods, so the sine goes on
        const std::vector<float> v = chop.Play(Sine(52800, 220.0f, 0.5f));
        vOut.insert(vOut.end(), v.begin(), v.end());
        return LargestBend(vOut, vOut.size() - v.size());
    };
    for (const auto& c : aChanges) {
        CAPTURE(c.m_aWhat);
        chop.Set(c.m_iIndex, c.m_fValue);
        CHECK(play() < c.m_fLimit);
    }
    chop.m_Transport.JumpTo(3.3);
    CHECK(play() < kFast);
    chop->SetBypass();
    // The first play after the bypass still contains the fade out of the fast slice and gets the
    // wide limit. The second one is the plain sine and has to meet the narrow one.
    CHECK(play() < kFast);
    CHECK(play() < kLimit);
    chop->ClrBypass();
    CHECK(play() < kFast);

    // A song that gets faster
    TChopshop faster(100.0);
    REQUIRE(faster.Choose("Shuffle"));
    faster.Play(vIn);
    vOut.clear();
    for (size_t i = 0; i < vIn.size(); i += 480) {
        // A step each 10 ms, from 100 to almost 160 BPM over 1500 blocks. Slices thus change their
        // length while they are heard, and so do the places they read from.
        faster.m_Transport.SetTempo(100.0 + 0.04 * double(i / 480));
        const std::vector<float> v = faster.Play({ vIn.begin() + long(i), vIn.begin() + long(i) + 480 });
        vOut.insert(vOut.end(), v.begin(), v.end());
    }
    CHECK(LargestBend(vOut, 2) < kLimit);
}

TEST_CASE("Changes that follow each other closely don't click, and none is louder than the sound")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Sine(960000, 110.0f, 0.5f);
    TChopshop chop(118.0);
    // The cycle is 5.37 beats long, so its end cuts through a beat and it doesn't hold whole
    // loops. Each return is a jump to another place within the pattern.
    chop.m_Transport.SetCycle(1.0, 6.37);
    for (const auto& [iSlot, pName] : { std::pair(1, "Swap 1 and 3"), { 2, "Gate 16ths" }, { 3, "Shuffle" } }) {
        chop.Set(kSlot, float(iSlot));
        REQUIRE(chop.Choose(pName));
    }
    // The seed is fixed and the engine's sequence is part of the standard, so a failure can be
    // repeated. One more or one less call of random() changes all that comes after it.
    std::mt19937 random{ 1 };
    std::vector<float> vOut;
    // Blocks of 2 ms, of which about one in six begins with a change: on average one each 12 ms,
    // and often several in a row.
    for (size_t i = 0; i < vIn.size(); i += 96) {
        if (random() % 6 == 0) {
            const unsigned u = random();
            switch (random() % 6) {
            case 0: chop.Set(kSlot, float(u % 4)); break;
            case 1: chop.Set(kBypassBelow, u % 2 ? 20.5f : 500.0f); break;
            // From 0.5 to 1.0, never 0, because without fades the limit on bends below couldn't
            // hold.
            case 2: chop.Set(kDeclick, 0.5f + 0.1f * float(u % 6)); break;
            case 3: chop.m_Transport.SetTempo(80.0 + double(u % 80)); break;
            case 4: chop.m_Transport.JumpTo(0.1 * double(u % 60)); break;
            default: u % 2 ? chop->SetBypass() : chop->ClrBypass();
            }
        }
        const std::vector<float> v = chop.Play({ vIn.begin() + long(i), vIn.begin() + long(i) + 96 });
        vOut.insert(vOut.end(), v.begin(), v.end());
    }
    CHECK(LargestBend(vOut, 2) < 0.005f);
    CHECK(Peak(vOut) < 1.1f); // the low band and a slice of the upper one

    // Without fades it may click, but what leaves for another pattern still has an end
    for (int i = 0; i < 4; ++i) {
        chop.Set(kSlot, float(i));
        chop.Set(kDeclick, 0.0f);
    }
    vOut.clear();
    for (size_t i = 0; i < 192000; i += 96) {
        if (random() % 6 == 0)
            chop.Set(kSlot, float(random() % 4));
        const std::vector<float> v = chop.Play({ vIn.begin() + long(i), vIn.begin() + long(i) + 96 });
        vOut.insert(vOut.end(), v.begin(), v.end());
    }
    // The input peaks at 0.5, so two sounds on top of each other stay at 1.0 or below. A third one
    // that was never ended would go beyond the limit.
    CHECK(Peak(vOut) < 1.1f);
}

TEST_CASE("What the song turns is heard at once, and people see it later")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(4800);
    TChopshop chop;
    chop.Play(vIn);
    const int iMute = ControlOf(SliceHandler::VolumeStart, 0);
    // Turns a control and plays on a thread of its own, as a host does while it plays a song. The
    // join makes it safe to read vOut here. The peak counts from the second half of the block on,
    // when the fade to the new value is over.
    const auto automate = [&](int iIndex, long lPosition) {
        std::vector<float> vOut;
        std::thread([&] {
            chop->CtrlSetFaderPosition(iIndex, lPosition, kSourceAutomation);
            vOut = chop.Play(vIn);
        }).join();
        return Peak(vOut, 2400);
    };
    CHECK(automate(iMute, 0) < 1e-3f);
    chop->Idle();
    // Idle brings the controls in line with what the song turned. It must not send the old value
    // of the control back to the sound.
    CHECK(Peak(chop.Play(vIn)) < 1e-3f);
    CHECK(automate(iMute, chop->CtrlGetRange(iMute)) > 0.5f);
    CHECK(automate(iMute, 0) < 1e-3f);
    CHECK(automate(kSlot, 0) > 0.5f); // as it comes in
    // The level turned in pattern 1 has to be there on the return to it, although Idle has not run
    // since.
    CHECK(automate(kSlot, 1) < 1e-3f);
    // The song's last turns still wait for Idle at this point. A turn made here is newer, so Idle
    // must not overwrite it with one of them.
    chop.Set(iMute, 0.0f); // somebody turns it at the same time
    chop->Idle();
    CHECK(Peak(chop.Play(vIn), 2400) > 0.5f);
}

TEST_CASE("What the song turns in one pattern stays there when it goes on to another one")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(4800);
    TChopshop chop;
    chop.Play(vIn);
    const int iMute = ControlOf(SliceHandler::VolumeStart, 0);
    // A block is played after each turn, but Idle comes once at the end, so it has to sort turns
    // of several patterns that have piled up.
    const auto automate = [&](std::vector<std::pair<int, long>> const& vTurns) {
        std::thread([&] {
            for (auto const& [iIndex, lPosition] : vTurns) {
                chop->CtrlSetFaderPosition(iIndex, lPosition, kSourceAutomation);
                chop.Play(vIn);
            }
        }).join();
        chop->Idle();
    };
    // The first play lets the change of pattern fade out and the second one is judged.
    const auto hears = [&](float fSlot) {
        chop.Set(kSlot, fSlot);
        chop.Play(vIn);
        return Peak(chop.Play(vIn)) > 0.5f;
    };
    // Position 0 of the level is its lowest value, -60. The slot changes first, so it is pattern 2
    // that gets muted, and pattern 1 must still sound.
    automate({ { kSlot, 2 }, { iMute, 0 } });
    CHECK(!hears(2.0f));
    CHECK(hears(1.0f));
    // The level belongs to pattern 1, which the song leaves after it, and the number of slices to
    // pattern 3. Positions of that control start at 0 for one slice, so position 1 means two.
    automate({ { iMute, 0 }, { kSlot, 3 }, { kNumSlices, 1 }, { kSlot, 1 } }); // and back
    CHECK(!hears(1.0f));
    CHECK(chop->CtrlValue(kNumSlices) == 1.0f);
    CHECK(hears(3.0f));
    CHECK(chop->CtrlValue(kNumSlices) == 2.0f);
    TChopshop other;
    REQUIRE(other.Load(chop.Settings()) == 0);
    other.Set(kSlot, 2.0f);
    // Pattern 2 was not the chosen one when the settings were taken, so turns by the song have to
    // reach the patterns in the background too.
    CHECK(other->CtrlValue(iMute) == -60.0f);
}

TEST_CASE("A song leaves the patterns as the same turns by hand do")
{
    const CTestHome home("Plug-In Settings");
    std::mt19937 random{ 1 };
    // Two players get the same random turns, one from another thread and one from this thread. The
    // second is the measure, so no expected values have to be worked out.
    for (int iSong = 0; iSong < 40; ++iSong) {
        const bool bBlocks = iSong % 2; // or the song's place only moves
        CAPTURE(iSong);
        TChopshop song, hand;
        // Each slot gets a different number of slices, so a turn that ends up in the wrong pattern
        // shows. Slot 1 comes last and is where both players start.
        for (TChopshop* p : { &song, &hand })
            for (const auto& [fSlot, fSlices] : { std::pair(2.0f, 3.0f), { 3.0f, 7.0f }, { 1.0f, 2.0f } }) {
                p->Set(kSlot, fSlot);
                p->Set(kNumSlices, fSlices);
            }
        for (int iBar = 0; iBar < 6; ++iBar) {
            std::vector<std::pair<int, long>> vTurns;
            for (unsigned u = random() % 6 + 1; u > 0; --u) {
                // Up to seven slices are addressed, though a pattern may have fewer at that
                // moment. Turns of slices that don't exist have to come out the same as well.
                const int iSlice = int(random() % 7);
                const std::pair<int, long> aTurns[] = {
                    { kSlot, random() % 4 },
                    { kNumSlices, random() % 8 },
                    { kLength, random() % 12 },
                    { ControlOf(SliceHandler::OutputTime, iSlice), random() % 1025 },
                    { ControlOf(SliceHandler::InputTimeStart, iSlice), random() % 1025 },
                    { ControlOf(SliceHandler::VolumeStart, iSlice), random() % 9 }
                };
                const auto& turn = aTurns[random() % 6];
                // Within a bar a control other than the slot is turned once at most, while the
                // slot may change several times. Turns before and after such a change belong to
                // different patterns.
                if (turn.first == kSlot ||
                    std::none_of(vTurns.begin(), vTurns.end(), [&](auto const& t) { return t.first == turn.first; }))
                    vTurns.push_back(turn);
            }
            const auto turn = [&](TChopshop& chop) {
                for (auto const& [iIndex, lPosition] : vTurns)
                    chop->CtrlSetFaderPosition(iIndex, lPosition, kSourceAutomation);
                if (bBlocks)
                    chop.Run(64);
            };
            std::thread(turn, std::ref(song)).join();
            turn(hand);
            // In songs without blocks, Idle runs after each bar. In the others it doesn't run
            // until all six bars are over, so the turns of a whole song are waiting.
            for (int i = 0; i < 2 && !bBlocks; ++i)
                song->Idle();
        }
        const std::vector<float> vIn = Noise(48000);
        // Compared before Idle, so it is the sound of the turns themselves. The loop below then
        // checks what Idle has left in the three patterns and their controls.
        CHECK(song.Play(vIn) == hand.Play(vIn));
        song->Idle();
        for (float fSlot : { 1.0f, 2.0f, 3.0f }) {
            CAPTURE(fSlot);
            song.Set(kSlot, fSlot);
            hand.Set(kSlot, fSlot);
            CHECK(song.Play(vIn) == hand.Play(vIn));
            for (int i : { int(kLength), int(kNumSlices), ControlOf(SliceHandler::OutputTime, 1) })
                CHECK(song->CtrlValue(i) == hand->CtrlValue(i));
        }
    }
}

TEST_CASE("Hosts that say again where everything stands change nothing")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(200000);
    TChopshop chop;
    chop.Set(kNumSlices, 7.0f); // no fader shows sevenths exactly
    // A fader has steps. On a grid of 1024, one seventh lies at 146.29; if position 146 were taken
    // at its word, a slice would move by about 27 frames at 120 BPM and the output would no longer
    // equal the input. A position that is the current one must therefore not replace the finer
    // value.
    std::thread([&] {
        for (int i :
             { int(kNumSlices), ControlOf(SliceHandler::OutputTime, 1), ControlOf(SliceHandler::InputTimeStart, 2) })
            chop->CtrlSetFaderPosition(i, chop->GetController(i)->GetPosition(), kSourceAutomation);
    }).join();
    CHECK(chop.Play(vIn) == vIn);
    chop->Idle();
    // Once more after Idle, which must not round the values to the fader's steps either.
    CHECK(chop.Play(vIn) == vIn);
}

TEST_CASE("What people turn stays, though the song says with each block where it stands")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(4800);
    const int iLevel = ControlOf(SliceHandler::VolumeStart, 1), iOther = ControlOf(SliceHandler::VolumeStart, 0);
    for (bool bCurve : { false, true })
        for (bool bIdle : { false, true }) { // before the song changes the slices
            CAPTURE(bCurve);
            CAPTURE(bIdle);
            TChopshop chop;
            chop.Set(kNumSlices, 4.0f);
            std::vector<float> vOut;
            // Plays one bar, 20 blocks of 4800 frames, and repeats the number of slices before
            // each block. With bCurve the level of slice 0 really moves as well, so repetitions
            // and true changes arrive together.
            const auto play = [&](long lSlices) {
                std::thread([&] {
                    vOut.clear();
                    for (long i = 0; i < 20; ++i) { // a bar
                        chop->CtrlSetFaderPosition(kNumSlices, lSlices - 1, kSourceAutomation);
                        if (bCurve)
                            chop->CtrlSetFaderPosition(iOther, 50 + i, kSourceAutomation);
                        const std::vector<float> v = chop.Play(vIn);
                        vOut.insert(vOut.end(), v.begin(), v.end());
                    }
                }).join();
            };
            play(4);
            chop->Idle();
            play(4);
            // Turned on this thread between two bars. The song goes on to send its own values and
            // has never touched this control, so it has no say in it.
            chop.Set(iLevel, -60.0f);
            if (bIdle)
                chop->Idle();
            play(4);
            // With four slices, slice 1 lasts from 24000 to 48000. The window stays clear of the
            // fades at both ends.
            CHECK(Peak(vOut, 27000, 47000) < 1e-3f);
            play(6);
            // With six slices it lasts from 16000 to 32000. A new cut by the song keeps the level
            // that was turned by hand with its slice.
            CHECK(Peak(vOut, 19000, 31000) < 1e-3f);
            TChopshop other;
            REQUIRE(other.Load(chop.Settings()) == 0);
            CHECK(other->CtrlValue(iLevel) == -60.0f);
            CHECK(other->CtrlValue(kNumSlices) == 6.0f);
        }
}

TEST_CASE("The song chooses from the library on its beats, however seldom the host is idle")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(96000);
    // Looks the position up by name, since it depends on what the library holds.
    const auto position = [](TChopshop& chop, char const* pName) {
        long l = 0;
        chop->GetController(kLibrary)->MapStringToFaderPos(pName, l);
        return l;
    };
    for (int iIdle : { 0, 1, 3 }) { // bars from one idle call to the next
        CAPTURE(iIdle);
        TChopshop song, hand;
        for (TChopshop* p : { &song, &hand })
            REQUIRE(p->Choose("Half Speed"));
        // Each row is turned just before a bar. Row 3 goes to the library's last entry, so the
        // step to the next one in row 4 has to wrap. A button is pressed with 1 and let go with 0;
        // both turns arrive before a single block is played.
        const std::pair<int, long> aTurns[][2] = {
            { { kSlot, 2 }, { kLibrary, position(song, "Half Speed") } },
            { { kLibrary, position(song, "Swap 1 and 3") }, { ControlOf(SliceHandler::VolumeStart, 1), 20 } },
            { { kLibrary, song->CtrlGetRange(kLibrary) }, { kMix, 100 } },
            { { kNext, 1 }, { kNext, 0 } }, // round to the first one, which leaves the pattern as it is
            { { kNext, 1 }, { kNext, 0 } },
            { { kNext, 1 }, { kNext, 0 } },
            { { kSlot, 1 }, { kPrevious, 1 } },
        };
        for (size_t i = 0; i < std::size(aTurns); ++i) {
            CAPTURE(i);
            const auto turn = [&](TChopshop& chop) {
                for (auto const& [iIndex, lPosition] : aTurns[i])
                    chop->CtrlSetFaderPosition(iIndex, lPosition, kSourceAutomation);
            };
            std::vector<float> vOut;
            std::thread([&] {
                turn(song);
                vOut = song.Play(vIn);
            }).join();
            turn(hand);
            // The bar must be right from its first sample on, before any Idle: what the song
            // chooses can't wait for the thread that keeps the library.
            CHECK(vOut == hand.Play(vIn));
            // With 0, nothing is idle until all seven bars are over; with 3, it happens after the
            // third and the sixth.
            if (iIdle && (i + 1) % size_t(iIdle) == 0)
                song->Idle();
        }
        song->Idle();
        CHECK(song.Text(kLibrary) == hand.Text(kLibrary));
        CHECK(song.Play(vIn) == hand.Play(vIn));
    }
}

TEST_CASE("A bounce records loops as long as the song has them")
{
    const CTestHome home("Plug-In Settings");
    TChopshop chop(35.0); // 16 beats: 27.4 s
    const KolxReleaseScope scope;
    // Told before the length is turned. The length then arrives from another thread and no Idle
    // follows, so the recording has to be long enough without one.
    chop->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    std::thread([&] { chop->CtrlSetFaderPosition(kLength, chop->CtrlGetRange(kLength), kSourceAutomation); }).join();
    chop.Set(kNumSlices, 4.0f);
    chop.Set(SliceHandler::InputTimeStart, 1, 0.3125f); // of the loop before
    const std::vector<float> vIn = Noise(3200000);
    // A loop has 1316571 frames. The slice starts at 1/4 and asks for 5/16, which is 1/16 ahead of
    // the song, so it reads 15/16 of a loop ago. uFrom lies in that slice in the third loop, 10000
    // frames behind its start.
    const size_t uLoop = size_t(16.0 * 60.0 / 35.0 * 48000.0), uFrom = uLoop * 9 / 4 + 10000, uAgo = uLoop * 15 / 16;
    const std::vector<float> vOut = chop.Play(vIn);
    float fLeast = 1.0f; // the rounding of a frame or two
    // Tries the five delays around the computed one and keeps the smallest of their largest
    // differences. With noise a delay that is wrong by a single frame gives large differences, so
    // just the true one can pass.
    for (size_t u = uAgo - 2; u <= uAgo + 2; ++u) {
        float f = 0.0f;
        for (size_t i = uFrom; i < uFrom + 10000; ++i)
            f = std::max(f, std::abs(vOut[i] - vIn[i - u]));
        fLeast = std::min(fLeast, f);
    }
    CHECK(fLeast < 1e-3f);
}

TEST_CASE("Songs and hardware buttons go through the library")
{
    const CTestHome home("Plug-In Settings");
    for (const auto& [iIndex, fValue] : { std::pair(int(kPrevious), 1.0f), { kAction, 9.0f } }) {
        CAPTURE(iIndex);
        TChopshop chop, hand;
        const std::string sBefore = chop.Text(kLibrary);
        // The library is turned away from the main thread, so the change of its text is looked for
        // after Idle. The second player gets the same value directly and shows which entry is
        // right.
        std::thread([&, i = iIndex, f = fValue] {
            chop.Set(i, f);
            if (i == kPrevious)
                chop.Set(i, 0.0f); // let go
        }).join();
        chop->Idle();
        hand.Set(iIndex, fValue);
        CHECK(chop.Text(kLibrary) != sBefore);
        CHECK(chop.Text(kLibrary) == hand.Text(kLibrary));
    }
}

TEST_CASE("A hit on the beat keeps its edge when the song jumps there or another pattern begins there")
{
    const CTestHome home("Plug-In Settings");
    const auto hits = [](size_t uBeats) { // of 1 ms
        std::vector<float> v(24000 * uBeats);
        for (size_t i = 0; i < v.size(); ++i)
            v[i] = i % 24000 < 48 ? 0.5f : 0.0f;
        return v;
    };
    for (const TBlocks& vBlocks : { TBlocks{ 512 }, { 64 }, { 441 } })
        for (bool bJumps : { true, false }) {
            CAPTURE(bJumps);
            TChopshop chop;
            for (float fSlot : { 2.0f, 1.0f }) {
                chop.Set(kSlot, fSlot);
                REQUIRE(chop.Choose(fSlot == 1.0f ? "Swap 1 and 3" : "Reversed Beats"));
            }
            // With a jump, pattern 1 plays for 9 beats and the song then leaps from beat 9 to beat
            // 12, a loop's start. Without one, pattern 2 plays two whole loops and pattern 1 takes
            // over on beat 8. The hits stay on the beat in both cases.
            chop.Set(kSlot, bJumps ? 1.0f : 2.0f);
            chop.Play(hits(bJumps ? 9 : 8), vBlocks);
            if (bJumps)
                chop.m_Transport.JumpTo(12.0);
            else
                chop.Set(kSlot, 1.0f);
            const std::vector<float> vOut = chop.Play(hits(5), vBlocks);
            // A hit lasts 48 frames, so a fade-in that starts on the beat would swallow its edge.
            // The same place of the pattern one loop later, 4 * 24000 frames on, tells how loud it
            // has to be.
            CHECK(Peak(vOut, 0, 100) > 0.3f);
            CHECK(Peak(vOut, 0, 100) == doctest::Approx(Peak(vOut, 4 * 24000)).epsilon(0.05));
        }
}

TEST_CASE("A pattern that one instance copies can be pasted in another one")
{
    const CTestHome home("Plug-In Settings");
    TChopshop from, to;
    from.Set(kNumSlices, 5.0f);
    // Action 11 copies and 12 pastes. The test hands nothing from one player to the other, so the
    // copy has to be kept outside of both.
    from.Set(kAction, 11.0f);
    to->Idle();
    to.Set(kAction, 12.0f);
    CHECK(to->CtrlValue(kNumSlices) == 5.0f);
}

TEST_CASE("The pattern follows the song through its cycle")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(400000);
    const auto play = [&](double dEnd) {
        TChopshop chop(140.0);
        chop.Choose("Swap 1 and 3");
        chop.m_Transport.SetCycle(0.0, dEnd);
        return chop.Play(vIn);
    };
    // A cycle from 0 to 0 has no length, so this is the song played straight on.
    const std::vector<float> vStraight = play(0.0);
    CHECK(Difference(play(8.0), vStraight) < 1e-6f); // whole loops: nothing changes
    // After 5 beats the first one again, which is the third of the loop before
    const std::vector<float> vOut = play(5.0);
    // Five beats at 140 BPM are 102857.14 frames, so 102858 is the first frame after the return.
    // Up to there both runs must be equal.
    const size_t uFrom = size_t(5.0 * 60.0 / 140.0 * 48000.0) + 1;
    CHECK(std::equal(vOut.begin(), vOut.begin() + long(uFrom) - 1, vStraight.begin()));
    // 41143 frames are two beats, rounded: the swapped beat reads from the sound two beats back,
    // across the return. 25000 frames on, the second beat has begun, which is not swapped and
    // comes through as it is.
    CHECK(vOut[uFrom + 2000] == vIn[uFrom + 2000 - 41143]);
    CHECK(vOut[uFrom + 25000] == vIn[uFrom + 25000]);
}

TEST_CASE("A slice finds its beat however long the beats since then were")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(300000);
    TChopshop chop;
    REQUIRE(chop.Choose("Swap 1 and 3"));
    // First frame of each beat so far, so its last entry is where the present one starts.
    std::vector<long> vBeats{ 0 };
    for (long lFrames : { 24000, 25600, 22500, 25000, 20000, 30000, 24000, 32000, 18000, 25600, 25000, 22500 }) {
        const long lBeat = long(vBeats.size()) - 1, lFrom = vBeats.back(), lSource = lBeat % 2 ? lBeat : lBeat - 2;
        CAPTURE(lBeat);
        // A tempo that gives the beat this length: 2880000 frames are a minute. Beat 2 has 22500
        // frames, and two such beats are 45000, but beat 0 began 24000 + 25600 = 49600 frames
        // before. A delay computed from the present tempo would miss it by 4600.
        chop.m_Transport.SetTempo(2880000.0 / double(lFrames));
        const std::vector<float> v = chop.Play({ vIn.begin() + lFrom, vIn.begin() + lFrom + lFrames });
        if (lSource >= 0) // its neighbours fade
            CHECK(std::equal(v.begin() + 300, v.end() - 300, vIn.begin() + vBeats[size_t(lSource)] + 300));
        vBeats.push_back(lFrom + lFrames);
    }
}

TEST_CASE("A fast slice stays on the beat after a new tempo")
{
    const CTestHome home("Plug-In Settings");
    TChopshop chop(100.0);
    chop.Set(SliceHandler::InputTimeSlope, 0, 8.0f);
    std::vector<float> vOut;
    double dNext = 0.0;
    for (int iBeat = 0; iBeat < 24; ++iBeat) {
        const double dBeat = 2880000.0 / (iBeat < 8 ? 100.0 : 130.0);
        chop.m_Transport.SetTempo(2880000.0 / dBeat);
        // dNext keeps the fraction, since a beat at 130 BPM has 22153.85 frames. Adding rounded
        // lengths would let the hits drift away from the song's beats.
        const auto lFrom = long(std::ceil(dNext - 1e-3)), lTo = long(std::ceil(dNext + dBeat - 1e-3));
        std::vector<float> vHit(size_t(lTo - lFrom));
        std::fill_n(vHit.begin(), 480, 0.5f);
        const std::vector<float> v = chop.Play(vHit);
        // The tempo changes on beat 8 and the checks start on beat 12, one loop later. At eight
        // times the speed a beat of hits passes in an eighth of a beat, so seven more are heard
        // between two beats; i = 1 lies 2769 frames in.
        for (int i = 1; i < 8 && iBeat >= 12; ++i) {
            CAPTURE(iBeat);
            CAPTURE(i);
            const auto uHit = size_t(0.125 * double(i) * dBeat);
            CHECK(Peak(v, uHit - 100, uHit - 10) < 0.01f);
            // A hit of 480 frames is 60 long at this speed. The quiet stretch in front shows that
            // it isn't early, the peak that it isn't late.
            CHECK(Peak(v, uHit, uHit + 60) > 0.2f);
        }
        dNext += dBeat;
    }
}

TEST_CASE("Fades are heard from the next repetition on")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(48000);
    std::vector<std::vector<float>> vOut;
    for (float fBefore : { 0.0f, 1.0f }) {
        TChopshop chop;
        chop.Set(kLength, 16.0f);
        // Eight repetitions in 16 beats last two beats each, 48000 frames, so each play is one
        // repetition and the fade is turned on just between two of them.
        chop.Set(SliceHandler::Repetitions, 0, 8.0f);
        chop.Set(kDeclick, fBefore);
        chop.Play(vIn);
        chop.Play(vIn);
        chop.Set(kDeclick, 1.0f);
        // The repetition in which the change takes hold is not compared. The next one must be bit
        // for bit the same, whether there were fades before or not.
        chop.Play(vIn);
        vOut.push_back(chop.Play(vIn));
    }
    CHECK(vOut[0] == vOut[1]);
}

TEST_CASE("What lies below the split is neither cut nor muted")
{
    const CTestHome home("Plug-In Settings");
    for (const auto& [fHz, bPasses] : { std::pair(50.0f, true), { 9000.0f, false } }) {
        CAPTURE(fHz);
        TChopshop chop;
        chop.Set(SliceHandler::VolumeStart, 0, -60.0f);
        chop.Set(kBypassBelow, 1000.0f);
        const std::vector<float> vOut = chop.Play(Sine(48000, fHz, 0.5f));
        // The first half second is left out, in which the filters settle. Around zero the
        // tolerance is absolute: doctest adds a scale of 1 to the value, so epsilon 0.02 allows a
        // rest of about 0.02.
        CHECK(Peak(vOut, 24000) == doctest::Approx(bPasses ? 0.5f : 0.0f).epsilon(0.02));
    }
}

TEST_CASE("A song at a slow tempo has its whole loop recorded, also from the moment at which it slows down")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(3000000);
    TChopshop chop(60.0);
    chop.Set(kLength, 16.0f);
    chop.Set(kNumSlices, 2.0f);
    chop.Set(kDeclick, 0.0f);
    // A short play at 60 BPM first, where the loop has half as many frames, so that the longer
    // loop is asked of a player that is already running.
    chop.Play({ vIn.begin(), vIn.begin() + 1000 });
    chop.m_Transport.SetTempo(30.0); // 1536000 frames, of which the second half is the first one's
    chop.m_Transport.JumpTo(0.0);
    // Slice 1 is the second half and now reads from the loop's start, 768000 frames ago, the
    // longest way back that this pattern needs.
    chop.Set(SliceHandler::InputTimeStart, 1, 0.0f);
    chop->Idle();
    const std::vector<float> v = chop.Play({ vIn.begin(), vIn.begin() + 512 });
    chop->Idle();
    const std::vector<float> vOut = chop.Play({ vIn.begin() + 512, vIn.end() });
    // vOut begins 512 frames into the loop, so its index 768000 is frame 768512, which reads frame
    // 512. The end stays short of the loop's last frames.
    CHECK(std::equal(vOut.begin() + 768000, vOut.begin() + 1535000, vIn.begin() + 512));
}

TEST_CASE("Settings bring back every pattern as it was, and damaged ones change nothing")
{
    const CTestHome home("Plug-In Settings");
    const std::vector<float> vIn = Noise(200000);
    TChopshop chop;
    chop.Set(kNumSlices, 3.0f); // thirds
    chop.Set(SliceHandler::Repetitions, 2, 4.0f);
    // A name of many characters that take several bytes each has to come back whole. It belongs to
    // pattern 1, which is then left for pattern 4, so the settings must hold more than the chosen
    // pattern.
    chop.Ask(ChopshopShell::kRename, "Pattern", KolxStringCreate("ビートを細かく切り刻んで逆さまに並べ替えるパターン"));
    chop.Set(kSlot, 4.0f);
    REQUIRE(chop.Choose("Gate 16ths"));
    chop.Set(kMix, 0.5f);
    const std::vector<unsigned char> vSettings = chop.Settings();

    // As a machine of the other byte order wrote it: the patterns are bytes
    std::vector<unsigned char> vSwapped = vSettings;
    // Where the values end: 24 bytes of header and 302 values of 4 bytes, so 1232. The reversal
    // goes 16 bytes further, up to 1248; what lies behind is left alone.
    const long lValues = 24 + 4 * 302;
    const auto reverse = [&](size_t uAt, size_t n) { std::reverse(&vSwapped[uAt], &vSwapped[uAt] + n); };
    for (long i = 24; i < lValues + 16; i += 4)
        reverse(size_t(i), 4);
    // The header is not uniform: five fields of 4 bytes and one of 2 bytes at offset 4 are turned
    // round, and the byte at 6 is set by itself.
    for (size_t i : { 0u, 8u, 12u, 16u, 20u })
        reverse(i, 4);
    reverse(4, 2);
    vSwapped[6] = 1;

    for (std::vector<unsigned char> const* pSettings : { &vSettings, &std::as_const(vSwapped) }) {
        TChopshop other;
        REQUIRE(other.Load(*pSettings) == 0);
        CHECK(other.Settings() == vSettings); // by the bytes hosts see whether something has changed
        CHECK(other.Text(kSlot) == "Gate 16ths");
        CHECK(other->CtrlValue(kNumSlices) == 32.0f);
        // Both players have to start from an empty recording and the same place, or what chop
        // played in the round before would be heard in the comparison.
        other->Reset();
        chop->Reset();
        chop.m_Transport.JumpTo(0.0);
        CHECK(other.Play(vIn) == chop.Play(vIn));
        other.Set(kSlot, 1.0f);
        CHECK(other.Text(kSlot) == "ビートを細かく切り刻んで逆さまに並べ替えるパターン");
        CHECK(other.Get(SliceHandler::Repetitions, 2) == 4.0f);
        // With a single repetition and the full mix nothing is left that changes the sound, so the
        // output equals the input if the slices lie exactly where they were cut. One third falls
        // between a fader's steps, so it has to be stored as a number.
        other.Set(SliceHandler::Repetitions, 2, 1.0f);
        other.Set(kMix, 1.0f);
        other->Reset();
        CHECK(other.Play(vIn) == vIn); // so they are thirds still
    }

    TChopshop other;
    other.Set(kMix, 0.25f);
    std::vector<unsigned char> vBad = vSettings;
    // Damages 24 bytes at 1248, behind the values, which are intact themselves. Still, none of
    // them may be taken over: the mix stays at 0.25 and the name at "Pattern 1".
    std::fill(vBad.begin() + lValues + 16, vBad.begin() + lValues + 40, uint8_t(7));
    CHECK(other.Load(vBad) != 0);
    CHECK(other->CtrlValue(kMix) == 0.25f);
    CHECK(other.Text(kSlot) == "Pattern 1");
    // Asked for this part alone, the call succeeds but must leave controls and patterns as they
    // are.
    CHECK(other->SetSettings(vSettings.data(), long(vSettings.size()), CPlugInShell::kLoadPlayersPart, nullptr) == 0);
    CHECK(other->CtrlValue(kMix) == 0.25f);
    CHECK(other.Text(kSlot) == "Pattern 1");
    // Before there were patterns
    vBad = vSettings;
    // Ends at 1240, before any pattern data, and the size in the first 4 bytes is made to fit. The
    // values are taken, so the mix is 0.5, but there is one slice instead of the 32 of the pattern
    // that was chosen.
    vBad.resize(size_t(lValues) + 8);
    const uint32_t uSize = uint32_t(vBad.size());
    std::memcpy(vBad.data(), &uSize, 4);
    CHECK(other.Load(vBad) == 0);
    CHECK(other->CtrlValue(kMix) == 0.5f);
    CHECK(other->CtrlValue(kNumSlices) == 1.0f);
}

TEST_CASE("Whatever slices a file holds, they make a pattern")
{
    // Start times go in and those that are left come out. The first slice is pulled to 0; one goes
    // if the next starts at the same time or earlier, so 0.5 falls when 0.25 follows; and 1.0 is
    // the loop's end, where none can start.
    const struct { char m_aWhat[30]; std::vector<double> m_vStarts; std::vector<double> m_vExpected; } aCases[] = {
        { "none",                 {},                          { 0.0 } },
        { "a late first one",     { 0.25, 0.5 },               { 0.0, 0.5 } },
        { "one without a length", { 0.0, 0.5, 0.5 },           { 0.0, 0.5 } },
        { "one that is overtaken", { 0.0, 0.5, 0.25, 0.75 },   { 0.0, 0.25, 0.75 } },
        { "beyond the end",       { 0.0, 1.0, 3.0 },           { 0.0 } },
        { "no numbers",           { NAN, 0.5, INFINITY },      { 0.0 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<Slice> v;
        for (double d : c.m_vStarts) {
            // The start goes into the speed as well, so the last case also has a NaN and an
            // infinity in a field that has nothing to do with the order.
            v.push_back({ .m_dOutputTime = d, .m_fInputTimeSlope = float(d) });
        }
        // The handler works on the vector it is given, so v itself gets shorter.
        SliceHandler(v).Repair();
        REQUIRE(v.size() == c.m_vExpected.size());
        for (size_t i = 0; i < v.size(); ++i) {
            CHECK(v[i].m_dOutputTime == c.m_vExpected[i]);
            CHECK(std::isfinite(v[i].m_fInputTimeSlope));
        }
    }
    std::vector<Slice> v(100);
    for (size_t i = 0; i < v.size(); ++i)
        v[i].m_dOutputTime = double(i) / 100.0;
    SliceHandler(v).Repair();
    // 32 is the largest number of slices a pattern keeps, even if their starts are all valid and
    // in order.
    CHECK(v.size() == 32);
}

TEST_CASE("The user's library keeps what several instances save, and a file that can't be read")
{
    const CTestHome home("Plug-In Settings");
    TChopshop a, b;
    // Makes a new player for each call, so the list is what an instance that starts now would
    // find, not what a or b remember. The last position is a valid one, hence the "<=", and
    // entries without a menu path are passed over.
    const auto names = [] {
        std::string s;
        TChopshop c;
        for (long i = 0; i <= c->GetController(kLibrary)->GetMaxPosition(); ++i)
            if (char const* pPath = c->GetController(kLibrary)->GetMenuPathForFaderPos(i);
                pPath && !std::strcmp(pPath, "User")) {
                char aName[100];
                c->GetController(kLibrary)->MapFaderPosToString(aName, sizeof aName, i);
                s += std::string(aName) + " ";
            }
        return s;
    };
    a.Set(kNumSlices, 5.0f);
    a.Ask(ChopshopShell::kSaveAs, "Pattern", KolxStringCreate("Five"));
    CHECK(a.Text(kLibrary) == "Five");
    b.Ask(ChopshopShell::kSaveAs, "Pattern", KolxStringCreate("One"));
    // Both entries are there although b existed before a saved its own: b must add to the file,
    // not write back the list it started with.
    CHECK(names() == "Five One ");
    CHECK(!b.Choose("Nobody's"));
    REQUIRE(b.Choose("Five"));
    // b can also load what a has saved in the meantime, and its pattern takes the entry's name.
    CHECK(b->CtrlValue(kNumSlices) == 5.0f);
    CHECK(b.Text(kSlot) == "Five");
    // A name that is taken is asked for first
    a.Set(kNumSlices, 6.0f);
    a.Ask(ChopshopShell::kSaveAs, "Pattern", KolxStringCreate("One"));
    REQUIRE(b.Choose("One"));
    // Still one slice, so the request to save under a taken name has left the entry as it was. It
    // takes kReplace to overwrite it.
    CHECK(b->CtrlValue(kNumSlices) == 1.0f);
    a.Ask(ChopshopShell::kReplace, "Pattern", KolxStringCreate("One"));
    b.Set(kAction, 2.0f); // deletes the chosen one
    CHECK(b.Text(kLibrary) == "Custom");
    CHECK(names() == "Five ");

    // From Custom one step back is the last entry
    b.Set(kPrevious, 1.0f);
    CHECK(b.Text(kLibrary) == "Five");
    // The button comes back to 0 by itself, so the next 1 is a new press.
    CHECK(b->CtrlValue(kPrevious) == 0.0f);
    b.Set(kNext, 1.0f);
    CHECK(b.Text(kLibrary) == "Custom");

    std::filesystem::path file;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(home.Path()))
        if (entry.path().filename() == "Patterns.plist")
            file = entry.path();
    REQUIRE(!file.empty());
    // The stream is a temporary and closes at the end of the statement, so the broken text is on
    // disk before the next action. It is 22 bytes long.
    std::ofstream(file) << "<plist><dict><key>Mine";
    a.Set(kAction, 0.0f);
    // The size is still that of the broken text: what can't be read is not replaced by a new
    // library, since the user may want to rescue it.
    CHECK(std::filesystem::file_size(file) == 22);
}

TEST_CASE("The editor cuts slices, joins them, and sees them and their sound")
{
    const CTestHome home("Plug-In Settings");
    const KolxReleaseScope scope;
    TChopshop chop;
    chop.Ask(ChopshopShell::kSplit, "SliceValue", KolxNumberWithFloat(0.5f));
    // 0.51 is 0.01 away from the slice at 0.5, less than 1/32 = 0.03125. The cut isn't refused but
    // moves to the nearest allowed place, 0.5 + 0.03125 = 0.53125.
    chop.Ask(ChopshopShell::kSplit, "SliceValue", KolxNumberWithFloat(0.51f)); // not closer than a 32nd
    CHECK(chop->CtrlValue(kNumSlices) == 3.0f);
    CHECK(chop.Get(SliceHandler::OutputTime, 2) == 0.53125f);
    // True if the bit of value 32 is clear in the flags. The controls of the new slice 2 have to
    // appear along with it.
    CHECK(chop->GetController(ControlOf(SliceHandler::VolumeStart, 2))->GetFlags() % 64 < 32); // to be seen
    // Joins slice 1 to the one before it: the start at 0.5 goes and that at 0.53125 becomes the
    // start of slice 1.
    chop.Ask(ChopshopShell::kMerge, "SliceIndex", KolxNumberWithInt(1));
    CHECK(chop->CtrlValue(kNumSlices) == 2.0f);
    CHECK(chop.Get(SliceHandler::OutputTime, 1) == 0.53125f);

    // Off is off
    chop.Set(kSlot, 0.0f);
    chop.Ask(ChopshopShell::kSplit, "SliceValue", KolxNumberWithFloat(0.5f));
    chop.Choose("Gate 16ths");
    CHECK(chop->CtrlValue(kNumSlices) == 1.0f);
    chop.Set(kSlot, 1.0f);
    CHECK(chop->CtrlValue(kNumSlices) == 2.0f);

    const auto get = [&](long l) { return VXPlugInUserDataCpp_Array(chop->GetProperty(MakePropertyID(l))); };
    const VXPlugInUserDataCpp_Array graphs = get(ChopshopShell::kPropInputTime);
    REQUIRE(graphs.Count() == 2);
    auto const* const pGraph = KolxCast<__KolxData>(VXPlugInUserDataCpp_Dictionary(graphs.At(1)).GetObject("y"));
    // A graph has as many points as its slice is long, 800 for the whole loop: slice 1 lasts
    // 0.46875 of it, which gives 375 floats. Point 200 is 200 / 800 = 0.25 behind its start, and
    // since the slice plays straight, input time equals output time there.
    REQUIRE(pGraph->Length() == 375 * 4);
    CHECK(static_cast<float const*>(pGraph->Bytes())[200] == doctest::Approx(0.53125 + 0.25));

    const std::vector<float> vIn = Noise(96000);
    // The sound is asked for once before the loop is played, as an editor that is open does. The
    // jump to 0 then puts the first sample of vIn on the loop's first frame.
    chop.Play({ 0.0f });
    get(ChopshopShell::kPropInputSound);
    chop.m_Transport.JumpTo(0.0);
    chop.Play(vIn);
    for (long l : { ChopshopShell::kPropInputSound, ChopshopShell::kPropOutputSound }) {
        const VXPlugInUserDataCpp_Array sound = get(l);
        // The array holds an address as a number, then the count of frames, here one whole loop.
        // The count is required first because the comparison reads that many floats from the
        // address. The slices play straight, so input and output are both equal to vIn.
        REQUIRE(LongFromKolxNumber(sound.At(1)) == 96000);
        CHECK(std::equal(vIn.begin(), vIn.end(), reinterpret_cast<float const*>(LongFromKolxNumber(sound.At(0)))));
    }
}
