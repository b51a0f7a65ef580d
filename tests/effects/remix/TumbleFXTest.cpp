/*
 * Plays noise, tones and constant levels through the remix effects and compares the output with
 * what can be reckoned from the input, often frame by frame. TTumble holds a plug-in in a host
 * whose song plays at a given tempo; its Play cuts the sound into blocks and can turn one
 * parameter at an exact frame, so a test decides where in the song an effect comes in. TLines
 * gives the frames on which notes begin. Other tests work on the pads and faders: how they move
 * the engine's parameters, follow transport and automation, and are stored.
 */
#include "Sound.h"
#include "effects/remix/LiveRemixerShell.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <cmath>
#include <cstring>
#include <random>
#include <thread>
#include <tuple>

using namespace Tumble;

namespace {
using TBlocks = std::vector<long>;

struct TTumble : CTestPlugIn
{
    // At the default of 120 beats a minute a quarter is 24000 frames at 48 kHz and a whole note
    // 96000. Many fixed frame numbers in the tests rest on this. The song already plays when the
    // constructor is done.
    explicit TTumble(double dTempo = 120.0, long lLayout = 1) : CTestPlugIn(new CLiveRemixerShell, lLayout)
    {
        m_Host.m_bRecord = false;
        m_Transport.SetTempo(dTempo);
        m_Transport.Play();
    }
    void Set(int iIndex, float fValue) { m_pPlugIn->CtrlSetValue(iIndex, fValue); }
    std::string Text(int iIndex)
    {
        char aText[100] = "";
        CCTRLController* const p = m_pPlugIn->GetController(iIndex);
        p->MapFaderPosToString(aText, sizeof aText, p->GetPosition());
        return aText;
    }
    void SetSomething() // to all effects
    {
        // None of the effects is switched on here. The values only see to it that each one changes
        // the sound when a test turns it on.
        static constexpr struct
        {
            int m_iIndex;
            float m_fValue;
        } kValues[] = {
            { kFilterCutoff, -0.4f },    { kFilterQ, 0.3f },          { kGaterRate, 9 },
            { kGaterNoiseLevel, 0 },     { kFlangerFrequency, 0.4f }, { kFlangerDepth, 0.3f },
            { kFlangerRate, 7 },         { kFlangerFeedback, 0.3f },  { kPhaserRate, 7 },
            { kPhaserFeedback, 0.3f },   { kBitcrusherCrush, 0.6f },  { kTapeDelayFeedback, 0.5f },
            { kTapeDelayLevel, 0.6f },   { kRepeatRate, 8 },          { kFreezeReverbMix, 0.8f },
            { kAutofilterCutoff, 0.4f }, { kAutofilterQ, 0.2f },      { kAutofilterRate, 7 },
            { kAutofilterDepth, 0.3f },  { kReverseRate, 8 },         { kScratcherSlope, 0.7f },
            { kScratcherRate, 8 },
        };
        for (auto const& value : kValues)
            Set(value.m_iIndex, value.m_fValue);
    }
    // The first channel; a parameter is turned before the block that begins at a frame or behind it
    std::vector<float> Play(std::vector<float> const& vIn, TBlocks const& vBlocks, long lAt = -1, int iIndex = 0,
                            float fValue = 1.0f)
    {
        std::vector<float> vOut;
        for (long lDone = 0, b = 0, n; lDone < long(vIn.size()); lDone += n, ++b) {
            n = std::min(vBlocks[size_t(b) % vBlocks.size()], long(vIn.size()) - lDone);
            // Shortens a block so that the next one begins exactly at lAt. With blocks of 512 and
            // lAt = 1000 there come 512 and 488 frames, then the parameter is turned and a block
            // of a single frame follows, since the maximum keeps n from becoming 0. The default of
            // -1 neither cuts nor turns anything.
            if (lAt >= lDone)
                n = std::min(n, std::max(lAt - lDone, 1L));
            if (lDone == lAt)
                Set(iIndex, fValue);
            for (auto& v : m_vIn)
                std::copy_n(vIn.data() + lDone, n, v.data());
            Run(n);
            vOut.insert(vOut.end(), m_vOut[0].data(), m_vOut[0].data() + n);
        }
        return vOut;
    }
};
// The odd lengths reach from a single frame to 512 and add up to 1135, so that their borders keep
// wandering against beats and against the even blocks.
const TBlocks kEven = { 512 }, kOdd = { 64, 441, 1, 100, 512, 17 };
constexpr int kRepeat = 28, kReverse = 41;
}

TEST_CASE("Tumble FX: each effect sounds the same in blocks of any length")
{
    const std::vector<float> vIn = Noise(60000, 0.3f);
    for (int i : { kFilterOn, kGaterOn, kFlangerOn, kPhaserOn, kBitcrusherOn, kTapeDelayOn, kRepeaterOn, kTapeStopOn,
                   kFreezeReverbOn, kAutofilterOn, kReverseOn, kDownsamplerOn, kScratcherOn }) {
        CAPTURE(i);
        const auto play = [&](TBlocks const& vBlocks) {
            TTumble plugIn(133.0);
            plugIn.SetSomething();
            std::vector<float> v;
            // It goes off for less time than it takes to fade out
            for (auto [lTo, f] : { std::pair(9000L, 1.0f), { 29500L, 0.0f }, { 30000L, 1.0f }, { 60000L, 1.0f } }) {
                const auto from = vIn.begin() + long(v.size());
                const std::vector<float> vPart = plugIn.Play({ from, vIn.begin() + lTo }, vBlocks);
                v.insert(v.end(), vPart.begin(), vPart.end());
                // Turned behind each part, so the first 9000 frames are dry. The effect is on
                // until frame 29500, off for 500 frames, which is about 10 ms, and then on to the
                // end; the last call has no sound behind it.
                plugIn.Set(i, f);
            }
            return v;
        };
        const std::vector<float> vSound = play(kEven);
        CHECK(Difference(vSound, vIn) > 0.01f);
        const float d = Difference(play(kOdd), vSound);
        CAPTURE(d);
        CHECK(d < 1e-3f);
    }
}

// Lines of the song, to the frame
struct TLines
{
    double m_dFrames, m_dShift = 0.0;
    // The first whole frame on or behind the line. The thousandth taken off keeps a rounding error
    // such as 24000.0000001 from moving the line to 24001.
    long At(long k) const { return long(std::ceil((double(k) + m_dShift) * m_dFrames - 1e-3)); }
    long Before(long lFrame) const // the last one
    {
        long k = long(double(lFrame) / m_dFrames) + 1;
        while (At(k) > lFrame)
            --k;
        return k;
    }
};

static constexpr struct TNoteCase
{
    double m_dTempo;
    float m_fNotes; // in a whole one
    double m_dAt;   // notes until it is switched on
    float m_fRatio = 1.0f;
} kNoteCases[] = {
    { 120.0, 4.0f, 2.26 },     { 120.0, 4.0f, 2.92 },      { 120.0, 4.0f, 2.98 },  { 93.7, 8.0f, 4.4 },
    { 174.3, 16.0f, 20.05 },   { 61.0, 2.0f, 1.5 },        { 133.33, 12.0f, 9.5 }, { 98.6, 32.0f, 40.3 },
    { 63.0, 1.0f, 1.4, 2.0f }, { 100.0, 3.0f, 3.3, 2.0f },
};

TEST_CASE("Tumble FX: repeats begin on the beat and stay on it, to the frame")
{
    const std::vector<float> vIn = Noise(1500000, 0.5f);
    for (TNoteCase const& c : kNoteCases)
        for (TBlocks const& vBlocks : { kEven, kOdd }) {
            CAPTURE(c.m_dTempo);
            CAPTURE(c.m_fNotes);
            CAPTURE(vBlocks.size());
            // 240 / tempo is a whole note in seconds, that is four beats. At 120 beats a minute
            // and 4 notes this gives 24000 frames, and the beat ratio stretches it.
            const TLines notes{ 48000.0 * 240.0 / c.m_dTempo / double(c.m_fNotes) * double(c.m_fRatio) };
            const long lOn = long(c.m_dAt * notes.m_dFrames), lNote = notes.Before(lOn);
            TTumble plugIn(c.m_dTempo);
            plugIn.Set(kBeatRatio, c.m_fRatio);
            plugIn.Set(kRepeatRate, c.m_fNotes);
            const std::vector<float> v = plugIn.Play(vIn, vBlocks, lOn, kRepeat);
            // It takes the note that has begun, or the next one when that is near
            const bool bNext = c.m_dTempo == 120.0 && c.m_dAt > 2.75;
            // Of all cases only 2.92 and 2.98 at 120 beats are near enough to the next note: the
            // first is switched on 1920 frames before it. There the sound passes until that note
            // begins.
            const long lStart = notes.At(bNext ? lNote + 1 : lNote);
            // The share of a note that is used to fade into its next repeat. A quarter gives 4 /
            // 32 = 1/8, which is 3000 of 24000 frames, so the fade lasts a thirty-second; from
            // thirty-seconds on it fills the whole note.
            const double dLeadIn = double(std::min(c.m_fNotes / 32.0f, 1.0f));
            CHECK(Largest(size_t(lOn + 2500), v.size(), [&](size_t u) {
                      const long t = long(u), k = notes.Before(t), lFrom = notes.At(k), lTo = notes.At(k + 1);
                      if (t < lStart)
                          return v[u] - vIn[u];
                      const float fShare =
                          float(std::min(double(lTo - t) / std::floor(dLeadIn * double(lTo - lFrom)), 1.0));
                      // Towards its end the repeated note fades into the sound that came just
                      // before its own start. The last frame is mostly vIn[lStart - 1], and the
                      // next repeat begins with vIn[lStart], so the seam is as smooth as the input
                      // was there.
                      return v[u] - fShare * vIn[size_t(lStart + t - lFrom)] -
                             (1.0f - fShare) * vIn[size_t(lStart - (lTo - t))];
                  }) < 2e-3f);
        }
}

TEST_CASE("Tumble FX: notes are reversed between two beats, to the frame")
{
    const std::vector<float> vIn = Noise(1500000, 0.5f);
    for (TNoteCase const& c : kNoteCases)
        for (TBlocks const& vBlocks : { kEven, kOdd }) {
            CAPTURE(c.m_dTempo);
            CAPTURE(c.m_fNotes);
            CAPTURE(vBlocks.size());
            const TLines notes{ 48000.0 * 240.0 / c.m_dTempo / double(c.m_fNotes) * double(c.m_fRatio) };
            const long lOn = long(c.m_dAt * notes.m_dFrames);
            long lNote = notes.Before(lOn);
            // Near means within 2400 frames, or a quarter of the note where that is less. At 120
            // beats and quarters, 2.92 leaves 1920 frames and so takes the next note, while 2.26
            // leaves 17760 and keeps its own.
            if (double(notes.At(lNote + 1) - lOn) <= std::min(2400.0, notes.m_dFrames / 4.0)) // it means the next one
                ++lNote;
            const long lStart = notes.At(lNote), lEnd = notes.At(lNote + 1);
            TTumble plugIn(c.m_dTempo);
            plugIn.Set(kBeatRatio, c.m_fRatio);
            plugIn.Set(kReverseRate, c.m_fNotes);
            const std::vector<float> v = plugIn.Play(vIn, vBlocks, lOn, kReverse);
            CHECK(Largest(size_t(lOn + 2500), v.size(), [&](size_t u) {
                      const long t = long(u), k = notes.Before(t), lFrom = notes.At(k), lTo = notes.At(k + 1);
                      // A note can't be played backwards before it has been heard. In the first
                      // one the sound therefore runs forward to the middle, where the mirrored
                      // position is the present one, and from there back to its beginning. The
                      // notes behind it play the whole note in reverse.
                      if (t < lEnd && 2 * t < lStart + lEnd) // what comes in, until the middle of the note
                          return v[u] - vIn[u];
                      // The first 240 frames of each later note, or 5 ms, aren't compared. Two
                      // backward passes meet there, from the beginning of the note to its end.
                      if (t >= lEnd && t < lFrom + 240) // from note to note it fades
                          return 0.0f;
                      return v[u] - vIn[size_t(lStart + lTo - 1 - t)];
                  }) < 1e-6f);
        }
}

TEST_CASE("Tumble FX: a reversed note that gets longer goes on from its own end")
{
    const std::vector<float> vIn = Noise(400000, 0.5f);
    for (long lQuarter : { 0L, 1L, 2L, 3L })
        for (long lLonger : { 3L, 4L }) { // quarters later
            CAPTURE(lQuarter);
            CAPTURE(lLonger);
            TTumble plugIn;
            plugIn.Set(kReverseRate, 4);
            // The effect comes in 5000 frames behind a quarter, and the rate changes 9000 frames
            // before one that lies three or four quarters later. The change thus falls into the
            // middle of a repeated note.
            const long lStart = 24000 * lQuarter, lChange = lStart + 24000 * lLonger - 9000;
            std::vector<float> v = plugIn.Play({ vIn.begin(), vIn.begin() + lChange }, kEven, lStart + 5000, kReverse);
            plugIn.Set(kReverseRate, 2);
            const std::vector<float> vRest = plugIn.Play({ vIn.begin() + lChange, vIn.end() }, kOdd);
            v.insert(v.end(), vRest.begin(), vRest.end());
            const long lPass = lStart + 4 * 24000; // two quarters each, from where the note ends
            CHECK(Largest(size_t(lPass + 24000), v.size(), [&](size_t u) {
                      const long t = (long(u) - lPass) % 48000;
                      // The half note begins at lStart, where the first quarter began, even if
                      // that is no line of half notes in the song. With lQuarter = 1 the passes
                      // play frames 24000 to 71999 backwards, over and over.
                      return t < 240 ? 0.0f : v[u] - vIn[size_t(lStart + 47999 - t)];
                  }) < 1e-6f);
        }
}

TEST_CASE("Tumble FX: effects that come in together play in an order that makes sense")
{
    // What is repeated has been through the filter: the repeats are all alike
    const std::vector<float> vIn = Noise(200000, 0.5f);
    TTumble plugIn;
    plugIn.SetSomething();
    plugIn.Set(kRepeatRate, 4);
    plugIn.Set(kAutofilterRate, 6);
    plugIn.Set(kAutofilterOn, 1);
    plugIn.Set(kRepeaterOn, 1);
    plugIn->Reset();
    const std::vector<float> v = plugIn.Play(vIn, kEven);
    // The filter moves at its own pace, so two neighbouring quarters of its output differ. They
    // can only be alike when the repeater stands behind it and repeats a filtered quarter. The
    // last 1000 frames of the quarter are left out.
    CHECK(Largest(72000, 96000 - 1000, [&](size_t u) { return v[u] - v[u + 24000]; }) < 1e-3f);
}

TEST_CASE("Tumble FX: after a damaged input every effect sounds again")
{
    const std::vector<float> vIn = Noise(48000, 0.5f);
    for (float fBad : { std::numeric_limits<float>::infinity(), std::numeric_limits<float>::quiet_NaN() })
        for (int i : { kFilterOn, kGaterOn, kFlangerOn, kPhaserOn, kBitcrusherOn, kTapeDelayOn, kTapeStopOn,
                       kFreezeReverbOn, kAutofilterOn, kDownsamplerOn })
            for (float fMode : { 0.0f, 1.0f }) {
                CAPTURE(i);
                TTumble plugIn;
                plugIn.SetSomething();
                plugIn.Set(kFilterMode, fMode);
                plugIn.Set(kTapeStopRate, 0.5f);
                plugIn.Set(i, 1);
                plugIn.Play(vIn, kEven);
                // The damaged sound is one single frame in a block of its own. One infinity or NaN
                // is enough to stay for ever in a filter or a feedback loop that doesn't clear
                // itself.
                plugIn.Play({ fBad }, kEven);
                plugIn.Play({ vIn.begin(), vIn.begin() + 512 }, kEven);
                const std::vector<float> v = plugIn.Play(vIn, kEven);
                CHECK(std::all_of(v.begin(), v.end(), [](float f) { return std::isfinite(f); }));
                // A tape that has stopped is silent by nature, so there it is enough that all
                // values are finite. The others must be heard again half a second later.
                CHECK((i == kTapeStopOn || Peak(v, 24000) > 0.01f));
            }
}

TEST_CASE("Tumble FX: a record is scratched to and fro between the song's lines")
{
    // Half an eighth at 120 beats a minute; half way between lines
    constexpr long kSweep = 6000, kOn = 19000, kTurn = 21000;
    const std::vector<float> vIn = Noise(100000, 0.5f);
    for (TBlocks const& vBlocks : { kEven, kOdd }) {
        TTumble plugIn;
        plugIn.Set(kScratcherSlope, 0);
        plugIn.Set(kScratcherRate, 8);
        const std::vector<float> v = plugIn.Play(vIn, vBlocks, kOn, 46);
        CHECK(Largest(kOn, v.size(), [&](size_t u) {
                  const long t = long(u), lSweep = (t - kTurn) / kSweep, lDone = (t - kTurn) % kSweep + 1;
                  if (t < kTurn)
                      return v[u] - vIn[u];
                  if (t < kOn + 2500 || lDone < 5) // it fades in; it turns
                      return 0.0f;
                  // Even sweeps run backwards from the turn and odd ones forward again. Frame
                  // 21000 plays vIn[20999], frame 26999 plays vIn[15000], and frame 27000 turns
                  // and plays vIn[15001]. At this slope the record moves at the speed at which it
                  // was heard.
                  return v[u] - vIn[size_t(kTurn - (lSweep % 2 == 0 ? lDone : kSweep - lDone))];
              }) < 1e-4f);
    }
}

TEST_CASE("Tumble FX: nothing clicks, whatever is switched while the song cycles and changes its tempo")
{
    std::vector<float> vIn(300000);
    for (size_t i = 0; i < vIn.size(); ++i)
        vIn[i] = 0.5f * float(std::sin(2.0 * M_PI * 110.0 * double(i) / 48000.0));
    const std::vector<std::vector<int>> vSwitches = {
        { 1 },  { 4 },  { 10 }, { 16 }, { 24 }, { 28 },
        { kTapeStopOn }, { kFreezeReverbOn }, { kAutofilterOn }, { kReverseOn }, { kScratcherOn }, { kFilterOn, kGaterOn, kFlangerOn, kPhaserOn, kRepeaterOn, kTapeStopOn, kFreezeReverbOn, kAutofilterOn, kReverseOn, kScratcherOn }
    };
    for (std::vector<int> const& vOf : vSwitches) {
        CAPTURE(vOf[0]);
        TTumble plugIn(118.0);
        plugIn.SetSomething();
        plugIn.m_Transport.SetCycle(1.0, 6.37);
        // Seeded with the first switch of the set, so each set has its own course of events and
        // repeats it exactly in every run.
        std::mt19937 random{ unsigned(vOf[0]) };
        const auto chance = [&random](unsigned u) { return random() % u == 0; };
        std::vector<float> v;
        double dTempo = 118.0;
        for (long lDone = 0; lDone < long(vIn.size()); lDone += 100) {
            // A block has 100 frames, so on average something is switched every 5000 frames, a
            // rate changes every 10000, and the tempo jumps every 30000, to a value from 80 to
            // 159.
            if (chance(50)) {
                const int i = vOf[random() % vOf.size()];
                plugIn.Set(i, 1.0f - plugIn->CtrlValue(i));
            }
            if (chance(100)) // notes and rates
                plugIn->SetParameterPositionValue(std::vector{ kGaterRate, kFlangerRate, kPhaserRate, kTapeDelayRate,
                                                               kRepeatRate, kAutofilterRate, kReverseRate,
                                                               kScratcherRate }[random() % 8],
                                                  long(random() % 10));
            // Over the 3000 blocks this alone would bring the tempo down to about three quarters,
            // so the length of the notes never stands still under an effect.
            dTempo *= 0.9999; // it gets slower all the time
            if (chance(300))
                dTempo = 80.0 + double(random() % 80);
            plugIn.m_Transport.SetTempo(dTempo);
            for (auto& c : plugIn.m_vIn)
                std::copy_n(vIn.data() + lDone, 100, c.data());
            plugIn.Run(100);
            v.insert(v.end(), plugIn.m_vOut[0].data(), plugIn.m_vOut[0].data() + 100);
        }
        // The sine of 110 Hz itself bends by about 0.0001 from frame to frame, so the limit leaves
        // room for filters and fades, but not for a step.
        CHECK(LargestBend(v) < 0.02f); // a jump of the sine makes up to 1
    }
}

TEST_CASE("Tumble FX: what the effects do to a sound")
{
    const auto play = [](std::vector<float> const& vIn, int iSwitch,
                         std::vector<std::pair<int, float>> const& vValues) {
        TTumble plugIn;
        for (auto [i, f] : vValues)
            plugIn.Set(i, f);
        return plugIn.Play(vIn, kEven, 0, iSwitch);
    };
    const auto sine = [](double dHz, float fLevel) {
        std::vector<float> v(96000);
        for (size_t i = 0; i < v.size(); ++i)
            v[i] = fLevel * float(std::sin(2.0 * M_PI * dHz * double(i) / 48000.0));
        return v;
    };
    const auto level = [](std::vector<float> const& v, double dHz, size_t uFrom = 48000, long lFrames = 48000) {
        return float(std::abs(Partial(v.data() + uFrom, lFrames, dHz / 48000.0)));
    };
    const std::vector<float> vConstant(96000, 0.5f);

    // Half way up and down the filters stand at 632 Hz: two octaves off, two poles take 24 dB and four 48
    CHECK(level(play(sine(2530.0, 0.1f), kFilterOn, { { kFilterCutoff, -0.5f } }), 2530.0) ==
          doctest::Approx(0.1 / 16.0).epsilon(0.1));
    // 158 Hz lies two octaves below 632 Hz. Four poles take a factor of 256 there, and the check
    // is content with 200.
    CHECK(level(play(sine(158.0, 0.1f), kFilterOn, { { kFilterCutoff, 0.5f }, { kFilterMode, 1 } }), 158.0) <
          0.1f / 200.0f);
    // A gate of quarters is open in their first half
    const std::vector<float> vGated = play(vConstant, kGaterOn, { { kGaterRate, 7 }, { kGaterNoise, 0 } });
    CHECK(vGated[48000 + 9000] == 0.5f);
    CHECK(vGated[48000 + 15000] == 0.0f);
    // Half a second after the switch a tape that stops within a second has slowed down to -9 + 10 * 0.9^0.5
    const double dSlow = 1000.0 * (10.0 * std::sqrt(0.9) - 9.0);
    const std::vector<float> vSlow = play(sine(1000.0, 0.5f), kTapeStopOn, { { kTapeStopRate, 2 } });
    // The formula gives about 487 Hz at this moment. The pitch keeps falling, so the window is
    // just 20 ms around it. The level is expected to sink with the square root of the speed, to
    // about 0.35.
    CHECK(level(vSlow, dSlow, 24000 - 480, 960) > 0.9f * 0.5f * float(std::sqrt(dSlow / 1000.0)));
    CHECK(Peak(vSlow, 49000) == 0.0f);
    // 830.6 samples a second: the first image of 300 Hz, as holding damps it
    const auto held = [](double dHz) { return 0.5f * float(std::sin(M_PI * dHz / 830.6) / (M_PI * dHz / 830.6)); };
    // The image lies at 830.6 - 300 = 530.6 Hz. Holding each value weakens it by sin(x) / x, with
    // x = pi * 530.6 / 830.6.
    CHECK(level(play(sine(300.0, 0.5f), kDownsamplerOn, { { kDownsamplerFrequency, 80 } }), 530.6) ==
          doctest::Approx(held(530.6)).epsilon(0.02));
    // In this mode the image is measured at 115.3 Hz, which is 300 Hz taken from half the rate,
    // 415.3. Its damping is still reckoned with the full 830.6.
    CHECK(level(play(sine(300.0, 0.5f), kDownsamplerOn, { { kDownsamplerFrequency, 80 }, { kDownsamplerMode, 1 } }),
                115.3) == doctest::Approx(held(115.3)).epsilon(0.02));
    // Four steps between -1 and 1
    CHECK(play(vConstant, kBitcrusherOn, { { kBitcrusherCrush, 1 } })[90000] == doctest::Approx(0.257).epsilon(0.05));
    CHECK(Peak(play(std::vector<float>(48000), kBitcrusherOn, { { kBitcrusherCrush, 1 } })) < 1e-8f);
}

TEST_CASE("Tumble FX: a room and a tape hold what they have heard")
{
    std::vector<float> vIn = Noise(480000, 0.3f);
    // Two seconds of noise and eight of silence. What is heard from second 2 on can only come from
    // an effect's memory.
    std::fill(vIn.begin() + 96000, vIn.end(), 0.0f);
    const auto level = [](std::vector<float> const& v, long lSecond) {
        double dSum = 0.0;
        for (long i = 48000 * lSecond; i < 48000 * (lSecond + 1); ++i)
            dSum += double(v[size_t(i)]) * double(v[size_t(i)]);
        return std::sqrt(dSum / 48000.0);
    };
    {
        TTumble plugIn;
        plugIn.Set(kFreezeReverbMix, 1); // most of the mix: nothing new comes in
        plugIn.Set(kFreezeReverbTime, 200);
        const std::vector<float> v = plugIn.Play(vIn, kEven, 90000, 33);
        CHECK(level(v, 3) > 0.01);
        CHECK(level(v, 9) > 0.4 * level(v, 3)); // high tones die in two seconds, the others don't
    }
    // Half a second after the sound there is still a good deal of it. Before a beat it comes in at once.
    for (const long lAt : { 96000L + 27600L, 96000L + 22500L }) {
        TTumble plugIn;
        plugIn.Set(kFreezeReverbMix, 1);
        plugIn.Set(kFreezeReverbTime, 200);
        const std::vector<float> v = plugIn.Play(vIn, kEven, lAt, 33);
        CHECK(level(v, 3) > 0.001);
        // The second switch, at 118500, comes 1500 frames before the beat at 120000. The window
        // ends on that beat, so a room that waited for it would be found silent.
        CHECK(Peak(v, size_t(lAt), size_t(lAt) + 1500) > 1e-4f);
    }
    {
        // Let go in a break, it goes on dying away, and is there when it is wanted again
        TTumble plugIn;
        plugIn.Set(kFreezeReverbMix, 1);
        plugIn.Set(kFreezeReverbTime, 200);
        plugIn.Play({ vIn.begin(), vIn.begin() + 96000 }, kEven);
        plugIn.Set(kFreezeReverbOn, 1);
        const std::vector<float> vSilence(48000), vHeld = plugIn.Play(vSilence, kEven);
        plugIn.Set(kFreezeReverbOn, 0);
        plugIn.Play({ vSilence.begin(), vSilence.begin() + 4800 }, kEven);
        plugIn.Set(kFreezeReverbOn, 1);
        // Compares the first second of holding with a second one after a break of 0.1 seconds.
        // Above 1.2 the room went on dying away while it was off; below 3 it wasn't emptied or
        // started anew.
        const double dSofter = level(vHeld, 0) / level(plugIn.Play(vSilence, kEven), 0);
        CHECK(dSofter > 1.2);
        CHECK(dSofter < 3.0);
    }
    TTumble plugIn;
    plugIn.Set(kTapeDelayFeedback, 0.95f);
    plugIn.Set(kTapeDelayLevel, 1);
    const std::vector<float> v = plugIn.Play(vIn, kEven, 48000, 24);
    CHECK(level(v, 3) > 0.01);
    // If each round lost the 5 percent that a feedback of 0.95 suggests, only about 90 percent
    // would be left after two rounds. The level must hardly change over six seconds, so the tape
    // is held as it is.
    CHECK(level(v, 9) == doctest::Approx(level(v, 3)).epsilon(0.05));
}

TEST_CASE("Tumble FX: the gater's noise waits for the song")
{
    TTumble plugIn;
    plugIn.m_Transport.Stop();
    plugIn.Set(kGaterNoise, 1);
    plugIn.Set(kGaterNoiseLevel, 1);
    plugIn.Set(kGaterOn, 1);
    const std::vector<float> vSilence(24000);
    // The input is silent, so whatever is heard is the gater's own noise. With the transport
    // stopped there may be none at all, although the gater is on.
    CHECK(Peak(plugIn.Play(vSilence, kEven)) == 0.0f);
    plugIn.m_Transport.Play();
    CHECK(Peak(plugIn.Play(vSilence, kEven)) > 0.01f);
}

TEST_CASE("Tumble FX: on mobile hosts every note value is one of its menu")
{
    struct TMobile : CRuntimeFeatures
    {
        TMobile() { m_bSimplifyPlugInsForSXMobix = true; }
        // The flag is taken back when the test is left, also by an exception. As mobile is
        // declared before the plug-in, it is set when that is built and stays so until it is gone.
        ~TMobile() { m_bSimplifyPlugInsForSXMobix = false; }
    } mobile;
    TTumble plugIn;
    for (int i = kReverseL; i <= kTapeStopR; ++i) {
        CAPTURE(i);
        char aText[100] = "";
        CCTRLController* const p = plugIn->GetController(i);
        p->MapFaderPosToString(aText, sizeof aText, p->GetPosition());
        CHECK(std::strlen(aText) > 0);
    }
}

TEST_CASE("Tumble FX: a new one shows what it plays")
{
    TTumble plugIn;
    const auto text = [&](int i) { return plugIn.Text(i); };
    for (auto [iPlayed, iEngine] : { std::pair(int(kPlayedWobbleRate), int(kAutofilterRate)),
                                     { kPlayedOrbitRate, kPhaserRate },
                                     { kPlayedRepeaterRate, kRepeatRate },
                                     { kPlayedDelayRate, kTapeDelayRate },
                                     { kPlayedGaterRate, kGaterRate },
                                     { kPlayedDownsamplerFrequency, kDownsamplerFrequency },
                                     { kPlayedReverseRate, kReverseRate },
                                     { kPlayedScratcherRate, kScratcherRate },
                                     { kPlayedTapeStopSpeed, kTapeStopRate } }) {
        CAPTURE(iPlayed);
        CHECK(text(iPlayed) == text(iEngine));
    }
    CHECK(plugIn->CtrlValue(kPlayedFilterCutoff) == doctest::Approx(0.5f).epsilon(0.02)); // open
    // What a pad moves besides stands there already
    TTumble turned;
    // Each control is moved away and put back where it was. If the engine then differs from that
    // of an untouched plug-in, a new one has shown something else than it played.
    for (int i : { kPlayedFilterCutoff, kPlayedWobbleRate, kPlayedOrbitRate, kPlayedRepeaterMix, kPlayedDelayRate }) {
        const float f = turned->CtrlValue(i);
        turned.Set(i, 0.7f);
        turned.Set(i, f);
    }
    for (int i = kFilterQ; i < kEngineBeatRatio; ++i) {
        CAPTURE(i);
        CHECK(turned->CtrlValue(i) == plugIn->CtrlValue(i));
    }
    TTumble loaded;
    const std::vector<char> vSetting = SettingOf(*plugIn);
    REQUIRE(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    for (int i : { kPadLX, kPadRX, kPadRY, kVertical1, kVertical2, kHorizontal1, kHorizontal2, kHorizontal3 }) {
        CAPTURE(i);
        CHECK(loaded->CtrlValue(i) == plugIn->CtrlValue(i));
    }
}

TEST_CASE("Tumble FX: with everything off the sound passes")
{
    TTumble plugIn;
    const std::vector<float> vIn = Noise(5000);
    CHECK(plugIn.Play(vIn, kOdd) == vIn);
}

TEST_CASE("Tumble FX: pads and faders play the effects")
{
    TTumble plugIn;
    const auto move = [&](int iIndex, float f) { plugIn->SetParameterPositionValue(iIndex, std::lround(100.0f * f)); };
    const auto text = [&](int i) { return plugIn.Text(i); };
    // The left pad starts with the filter, and leaves its drive to others
    plugIn->CtrlSetValue(kFilterDrive, 1.0f);
    move(kPadLX, 1.0f);
    CHECK(plugIn->CtrlValue(kFilterCutoff) == 1.0f);
    CHECK(plugIn->CtrlValue(kFilterDrive) == 1.0f);
    // The right pad starts with the repeater
    for (auto const& [f, pNote] : { std::pair(0.0f, "1/1"), std::pair(0.5f, "1/8"), std::pair(1.0f, "1/64") }) {
        // Ends and middle of a pad meet the notes 1/1, 1/64 and, in the middle of the seven that
        // double from one to the other, 1/8.
        move(kPadRX, f);
        CHECK(text(kRepeatRate) == std::string(pNote));
    }
    CHECK(plugIn->CtrlValue(kRepeaterOn) == 0.0f);
    move(kPadRZ, 1.0f);
    CHECK(plugIn->CtrlValue(kRepeaterOn) == 1.0f);
    move(kPadRZ, 0.0f);
    CHECK(plugIn->CtrlValue(kRepeaterOn) == 0.0f);

    // Triplets only; a grid for the editor
    plugIn.Set(kRepeaterGrid, 2);
    move(kPadRX, 0.0f);
    CHECK(text(kRepeatRate) == "1/2T");
    const KolxReleaseScope scope;
    const VXPlugInUserDataCpp_Dictionary grid(plugIn->GetProperty(MakePropertyID(CLiveRemixerShell::kPropGridR)));
    CHECK(grid.GetLong("Columns") == 5);

    // The pads swap their effects
    plugIn.Set(kEffectL, 3);
    // Effect 3 was on the right pad. Choosing it on the left sends the left one's filter, number
    // 0, over to the right, so no effect is on both pads.
    CHECK(plugIn->CtrlValue(kEffectR) == 0.0f);

    // A horizontal fader goes from one note to the other
    plugIn.Set(kReverseL, 2);
    plugIn.Set(kReverseR, 16);
    for (auto const& [f, pNote] : { std::pair(0.0f, "1/2"), std::pair(1.0f, "1/16") }) {
        move(kHorizontal1, f);
        CHECK(text(kReverseRate) == std::string(pNote));
    }
    // It stays where it is when a song chooses effects on its own thread
    move(kHorizontal1, 0.0f);
    // The thread is joined at once, so nothing runs at the same time; it only matters that the
    // call comes from elsewhere. What it leaves to be done happens in Idle, and that must not put
    // the fader's rate back.
    std::thread([&] { plugIn.Set(kEffectL, 1); }).join();
    plugIn->Idle();
    CHECK(text(kReverseRate) == "1/2");

    // What is held goes off with the song, and on again
    move(kVertical1Z, 1.0f);
    for (const bool bPlays : { true, false, true }) {
        bPlays ? plugIn.m_Transport.Play() : plugIn.m_Transport.Stop();
        // The plug-in learns in a block whether the song plays, and Idle then moves the controls.
        // The fader stays held all the time.
        plugIn.Run(64);
        plugIn->Idle();
        CHECK(plugIn->CtrlValue(kGaterOn) == float(bPlays));
    }
}

TEST_CASE("Tumble FX: what is played on the surface sounds as the host records it")
{
    TTumble hand, song;
    for (int iEffect = 0; iEffect < 6; ++iEffect)
        for (int iControl :
             { int(kPadLX), int(kPadLY), int(kPadLZ), int(kVertical1), int(kVertical2Z), int(kHorizontal1) }) {
            CAPTURE(iEffect);
            CAPTURE(iControl);
            int iOff = 0;
            for (TTumble* p : { &hand, &song })
                p->Set(kEffectL, float(iEffect));
            for (long x = 0; x <= 100; ++x) {
                hand->SetParameterPositionValue(iControl, x);
                // Copies every control of the surface as automation would bring it, after each
                // single step of the hand. The loop counts on the numbers from kPadEffects to
                // kPlayedTapeStopOn being without a gap.
                for (int i = kPadEffects; i <= kPlayedTapeStopOn; ++i)
                    song->CtrlSetFaderPosition(i, hand->GetController(i)->GetPosition(), kSourceAutomation);
                // Counts the engine parameters in which the two differ. One check at the end
                // covers all 101 positions of a control instead of thousands of its own.
                for (int i = kFilterOn; i <= kFilterDrive; ++i)
                    iOff += song->CtrlValue(i) != hand->CtrlValue(i);
            }
            CHECK(iOff == 0);
        }
}

TEST_CASE("Tumble FX: a locked effect stays as it was when the pad is let go, and a touch counts behind automation")
{
    TTumble plugIn;
    const auto transport = [&](bool bPlays) {
        bPlays ? plugIn.m_Transport.Play() : plugIn.m_Transport.Stop();
        plugIn.Run(64);
        plugIn->Idle();
    };
    transport(true);
    plugIn.Set(kLockL, 1);
    plugIn->SetParameterPositionValue(kPadLZ, 80);
    transport(false);
    // The pad is let go while the song stands still. The effect is off then anyway, but the lock
    // must keep the touch in mind, since it has to come back when the song plays again.
    plugIn->SetParameterPositionValue(kPadLZ, 0);
    CHECK(plugIn->CtrlValue(kFilterOn) == 0.0f);
    transport(true);
    CHECK(plugIn->CtrlValue(kFilterOn) == 1.0f);

    plugIn.Set(kPlayedRepeaterOn, 1); // shown as a touch of the right pad
    plugIn.Set(kEffectR, 1);
    // The right pad already shows as touched, from the automation. This touch must count all the
    // same and switch on effect 1, which was chosen for the pad in between.
    plugIn->SetParameterPositionValue(kPadRZ, 100);
    CHECK(plugIn->CtrlValue(kAutofilterOn) == 1.0f);
}

TEST_CASE("Tumble FX: a bounce has what is held, though its host is never idle")
{
    const KolxReleaseScope scope;
    TTumble plugIn;
    plugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    plugIn->SetParameterPositionValue(kVertical1Z, 50);
    for (const bool bPlays : { true, false, true }) {
        bPlays ? plugIn.m_Transport.Play() : plugIn.m_Transport.Stop();
        // No Idle follows here. During an offline run the block itself has to switch the held
        // gater on and off with the song.
        plugIn.Run(64);
        CHECK(plugIn->CtrlValue(kGaterOn) == float(bPlays));
    }
}

TEST_CASE("Tumble FX: a switch on a line of the song means that line in blocks of any length")
{
    const std::vector<float> vIn = Noise(200000, 0.5f);
    // The frames are lines at 120 beats a minute: 96000 is the fourth quarter. The scratcher turns
    // half way between lines that are 6000 apart, and 99000 is 16.5 times that. 114000 lies three
    // quarters into a note, where the repeater's choice goes over to the next one.
    const struct { int m_iSwitch, m_iRate; float m_fNotes; long m_lAt; } aCases[] = {
        { kReverseOn,      kReverseRate,   4.0f,  96000 },
        { kReverseOn,      kReverseRate,   16.0f, 96000 },
        { kScratcherOn,    kScratcherRate, 8.0f,  99000 }, // its lines lie between those of the song
        { kFreezeReverbOn, kRepeatRate,    4.0f,  96000 },
        { kRepeaterOn,     kRepeatRate,    4.0f,  114000 }, // the border between two notes
        { kRepeaterOn,     kRepeatRate,    16.0f, 99000 },
        { kTapeStopOn,     kTapeStopRate,  1.0f,  96000 },
        { kTapeStopOn,     kTapeStopRate,  16.0f, 114000 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_iSwitch);
        CAPTURE(c.m_fNotes);
        // A switch can only act at the border of a block, so one that is meant for a line may come
        // early. Up to 1000 frames ahead, which is nearly two blocks of 512, it still has to mean
        // that line.
        const auto play = [&](long lEarly) {
            TTumble plugIn;
            plugIn.Set(c.m_iRate, c.m_fNotes);
            plugIn.Set(kFreezeReverbMix, 1);
            return plugIn.Play(vIn, kEven, c.m_lAt - lEarly, c.m_iSwitch);
        };
        const std::vector<float> vOnLine = play(0);
        for (long lEarly : { 1L, 300L, 1000L }) {
            CAPTURE(lEarly);
            std::vector<float> v = play(lEarly);
            // Puts the reference over everything up to 2500 frames behind the line. The fade of an
            // early switch begins sooner, and only what is heard after it has to agree.
            std::copy_n(vOnLine.begin(), c.m_lAt + 2500, v.begin()); // the fade
            CHECK(Difference(v, vOnLine) < 1e-3f);
        }
    }
}

TEST_CASE("Tumble FX: what is switched on together for a line of the song has the same order in blocks of any length")
{
    const std::vector<float> vIn = Noise(200000, 0.5f);
    const auto play = [&](int iOther, long lEarly) {
        const auto at = vIn.begin() + 96000 - lEarly;
        TTumble plugIn;
        plugIn.Set(kPhaserMix, 0.0f);
        plugIn.Play({ vIn.begin(), at }, kEven);
        plugIn.Set(iOther, 1); // or nothing else
        plugIn.Set(kReverseOn, 1);
        plugIn.Set(kRepeaterOn, 1);
        const std::vector<float> v = plugIn.Play({ at, vIn.end() }, kEven);
        // Drops the early frames and the fade, so that both runs begin 2500 frames behind the line
        // and can be compared index by index.
        return std::vector<float>(v.begin() + lEarly + 2500, v.end()); // behind the fade
    };
    for (int iOther : { int(kReverseOn), int(kPhaserOn) })
        CHECK(Difference(play(iOther, 300), play(iOther, 0)) < 0.1f); // the phaser itself has begun earlier
}

TEST_CASE("Tumble FX: an effect that comes back while another one is on plays the sound, not its own repeats")
{
    constexpr long kBeat = 24000;
    std::vector<float> vIn(size_t(40 * kBeat));
    // The level tells which beat is heard: beat 0 has 0.01, beat 4 has 0.05, and so on. The
    // changing sign keeps it from being a constant, which a filter could take away.
    for (size_t i = 0; i < vIn.size(); ++i) // louder from beat to beat
        vIn[i] = 0.01f * float(i / kBeat + 1) * (i % 2 ? 1.0f : -1.0f);
    for (int iEffect : { int(kRepeaterOn), int(kReverseOn) })
        for (long lBeats : { 1L, 32L })      // which may be longer than it remembers
            for (long lOther : { 1L, 5L }) { // before it came in, and behind that
                CAPTURE(iEffect);
                CAPTURE(lBeats);
                CAPTURE(lOther);
                TTumble plugIn;
                plugIn.Set(kPhaserMix, 0.0f);
                std::vector<std::pair<long, std::pair<int, float>>> vTurns{
                    { lOther * kBeat + 2000, { kPhaserOn, 1.0f } },
                    { 4 * kBeat, { iEffect, 1.0f } },
                    { (4 + lBeats) * kBeat + 10000, { iEffect, 0.0f } },
                    { (4 + lBeats) * kBeat + 14000, { iEffect, 1.0f } }
                };
                // The other effect comes in before or behind the first one, depending on lOther.
                // Sorting by frame lets one loop play all cases in the order of time.
                std::sort(vTurns.begin(), vTurns.end());
                long lDone = 0;
                for (auto const& [lAt, turn] : vTurns) {
                    plugIn.Play({ vIn.begin() + lDone, vIn.begin() + lAt }, kEven);
                    plugIn.Set(turn.first, turn.second);
                    lDone = lAt;
                }
                plugIn.Play({ vIn.begin() + lDone, vIn.begin() + (6 + lBeats) * kBeat }, kEven);
                // The input is now the quietest beat of all, at 0.01. Anything louder is what the
                // effect holds.
                const std::vector<float> v = plugIn.Play({ vIn.begin(), vIn.begin() + kBeat }, kEven);
                // With lBeats = 1 the limit is 0.055. Beat 5, which was heard when the effect came
                // back, has 0.06 and passes; its old repeats are of beat 4 with 0.05 and fail.
                // Four places spread over the beat also find gaps.
                for (size_t u : { 3000, 8000, 16000, 21000 })
                    CHECK(Peak(v, u, u + 100) > 0.01f * float(4 + lBeats) + 0.005f);
            }
}

TEST_CASE("Tumble FX: an effect that was on before the song started plays the song, unless it holds live input")
{
    // The last one is the quiet ring behind a song that has ended. At 0.004 it lies below the
    // limit of 0.01, so an effect that holds it instead of the new song is found out.
    const std::vector<float> vSound = Noise(96000, 0.3f), vSilence(96000), vRings = Noise(96000, 0.004f);
    enum : int { kNothing, kLiveInput, kEndOfSong };
    for (int iEffect : { int(kRepeaterOn), int(kReverseOn), int(kScratcherOn), int(kFreezeReverbOn) })
        for (int iOther : { iEffect, int(kPhaserOn) })
            for (int iTakesIn : { kNothing, kLiveInput, kEndOfSong }) {
                CAPTURE(iEffect);
                CAPTURE(iOther);
                CAPTURE(iTakesIn);
                TTumble plugIn;
                if (iTakesIn == kEndOfSong)
                    plugIn.Play(vSound, kEven);
                plugIn.m_Transport.Stop();
                plugIn->Reset();
                plugIn.m_Transport.JumpTo(6.5);
                plugIn.Set(kFreezeReverbMix, 1);
                plugIn.Set(kFreezeReverbTime, 200);
                plugIn.Set(kPhaserMix, 0.0f);
                plugIn.Play(iTakesIn == kLiveInput ? vSound : iTakesIn == kEndOfSong ? vRings : vSilence, kEven);
                plugIn.Set(iEffect, 1);
                // If both are the same effect, this changes nothing and it plays alone. The phaser
                // has no share in the mix and only counts as another effect that is on.
                plugIn.Set(iOther, 1);
                plugIn.Play(iTakesIn == kEndOfSong ? vRings : vSilence, kEven);
                for (int i = 0; i < 9; ++i) // longer than any of them remembers
                    plugIn.Play(vSilence, kEven);
                plugIn.m_Transport.Play();
                // In the case of live input the song brings silence, so the sound of before must
                // still be held. In the other two it brings noise, which the effect has to take
                // in. The silence that follows shows what it has kept.
                plugIn.Play(iTakesIn == kLiveInput ? vSilence : vSound, kEven);
                CHECK(Peak(plugIn.Play(vSilence, kEven)) > 0.01f);
            }
}

TEST_CASE("Tumble FX: a whole note that is still to come is remembered whole, also in slow songs")
{
    const std::vector<float> vIn = Noise(48000 * 24, 0.5f);
    const struct
    {
        int m_iEffect, m_iRate;
        // At 40 beats a whole note is 288000 frames, or 6 seconds; at 30.5 it is almost 8. The
        // song starts a little behind a line, so the memory has to hold what is to come for that
        // long.
        double m_dTempo, m_dStart; // quarter note on which the song starts
        long m_lOn;
    } aCases[] = { { kReverseOn, kReverseRate, 40.0, 0.25, 54000 }, { kRepeaterOn, kRepeatRate, 30.5, 0.02, 9600 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_dTempo);
        TTumble plugIn(c.m_dTempo);
        plugIn.m_Transport.JumpTo(c.m_dStart);
        plugIn.Set(c.m_iRate, 1);
        const std::vector<float> v = plugIn.Play(vIn, kEven, c.m_lOn, c.m_iEffect);
        // From the twelfth second on each piece of 0.15 seconds must be loud. A memory shorter
        // than the note would leave a silent stretch in every pass.
        for (size_t u = 48000 * 12; u < v.size(); u += 7200)
            CHECK(Peak(v, u, u + 7200) > 0.3f);
    }
}

TEST_CASE("Tumble FX: another set of notes is heard at once, whoever chooses it")
{
    for (bool bSong : { false, true }) {
        CAPTURE(bSong);
        TTumble plugIn;
        // Joining at once keeps the order of the calls the same in both cases. Only the thread
        // differs, as when a song's automation sets values away from the user interface.
        const auto turn = [&](auto&& f) { bSong ? std::thread(f).join() : f(); };
        for (auto [iGrid, iPlayed, iEngine] :
             { std::tuple(int(kRepeaterGrid), int(kPlayedRepeaterRate), int(kRepeatRate)),
               { kWobbleGrid, kPlayedWobbleRate, kAutofilterRate },
               { kDelayGrid, kPlayedDelayRate, kTapeDelayRate },
               { kGaterGrid, kPlayedGaterRate, kGaterRate } }) {
            CAPTURE(iGrid);
            // The names from the structured binding are copied into captures of their own, because
            // a lambda can't capture them directly before C++20. No Idle comes in between: the
            // engine must show the new notes at once.
            turn([&, i = iGrid] { plugIn.Set(i, 2); });
            CHECK(plugIn.Text(iEngine).back() == 'T');
            CHECK(plugIn.Text(iEngine) == plugIn.Text(iPlayed));
            turn([&, i = iPlayed] { plugIn.Set(i, 0.9f); });
            CHECK(plugIn.Text(iEngine) == plugIn.Text(iPlayed));
        }
        turn([&] { plugIn.Set(kOrbitMode, 2); });
        CHECK(plugIn->CtrlValue(kPhaserMix) == 0.0f);
        // A fader's new end takes the rate along, until somebody moves it
        turn([&] {
            plugIn.Set(kReverseR, 16);
            plugIn.Set(kPlayedReverseRate, 0);
        });
        plugIn->Idle();
        CHECK(plugIn.Text(kReverseRate) == plugIn.Text(kPlayedReverseRate));
    }
}

TEST_CASE("Tumble FX: an effect ends with the song, also behind a preset that was saved while none played")
{
    TTumble plugIn;
    const std::vector<char> vPreset = SettingOf(*plugIn);
    plugIn.Run(64);
    plugIn->Idle();
    // The setting was saved before any block had run, but the plug-in now knows that the song
    // plays. Loading must not make it forget this, or it would miss the stop below and leave the
    // locked effect on.
    CHECK(plugIn->SetSettings(vPreset.data(), long(vPreset.size()), 0, nullptr) == 0);
    plugIn.Set(kLockR, 1);
    plugIn.Set(kPadRZ, 1);
    CHECK(plugIn->CtrlValue(kRepeaterOn) == 1.0f);
    plugIn.m_Transport.Stop();
    plugIn.Run(64);
    plugIn->Idle();
    CHECK(plugIn->CtrlValue(kRepeaterOn) == 0.0f);
}

TEST_CASE("Tumble FX: what came out of effects comes back, also when none was on for a while")
{
    const std::vector<float> vIn = Noise(240000, 0.3f);
    for (int iAgain : { int(kRepeaterOn), int(kReverseOn) }) {
        CAPTURE(iAgain);
        TTumble plugIn;
        plugIn.Set(kRepeatRate, 1);
        plugIn.Set(kReverseRate, 1);
        plugIn.Set(kFilterCutoff, -0.9f);
        plugIn.Set(kPhaserMix, 0.0f);
        const auto play = [&](long lFrom, long lTo) {
            return plugIn.Play({ vIn.begin() + lFrom, vIn.begin() + lTo }, kEven);
        };
        plugIn.Set(kFilterOn, 1);
        play(0, 24000);
        plugIn.Set(kFilterOn, 0);
        play(24000, 36000);
        plugIn.Set(kPhaserOn, 1);
        play(36000, 60000);
        plugIn.Set(iAgain, 1);
        play(60000, 96000);
        // The whole note again, or backwards
        const std::vector<float> v = play(96000, 192000);
        // A whole note is 96000 frames, of which the first 24000 went through the nearly closed
        // filter. Forwards, their middle is heard from 6000 to 22000; backwards the same frames
        // come from 74000 to 90000. Both stay clear of the fades at the edges.
        const size_t uFiltered = iAgain == kRepeaterOn ? 6000 : 96000 - 22000;
        CHECK(Peak(v, uFiltered, uFiltered + 16000) < 0.1f);
        // This stretch was played without the filter, first with no effect and then beside the
        // phaser, and has to be loud in both directions.
        CHECK(Peak(v, 40000, 56000) > 0.2f);
    }
}

TEST_CASE("Tumble FX: longer notes count for what an effect holds, not those with which it began")
{
    // The record goes by as fast as it was heard
    TTumble scratcher;
    scratcher.Set(kScratcherSlope, 0);
    scratcher.Set(kScratcherRate, 32);
    scratcher.Set(kScratcherOn, 1);
    const std::vector<float> vTone = Sine(48000 * 12, 1000.0f, 0.5f);
    scratcher.Play({ vTone.begin(), vTone.begin() + 9600 }, kEven);
    scratcher.Set(kScratcherRate, 1);
    const std::vector<float> v = scratcher.Play({ vTone.begin() + 9600, vTone.end() }, kEven);
    // 9600 frames are 200 whole waves of 1000 Hz. A sweep stretched or squeezed to fit a memory of
    // the wrong length would move the tone away from there.
    CHECK(std::abs(Partial(v.data() + 48000 * 9, 9600, 1000.0 / 48000.0)) > 0.4);

    // A tape is full before it goes round as it is
    TTumble tape;
    tape.Set(kTapeDelayLevel, 1);
    tape.Set(kTapeDelayRate, 16);
    tape.Set(kTapeDelayOn, 1);
    tape.Play(Noise(24000, 0.3f), kEven);
    tape.Set(kTapeDelayRate, 1);
    tape.Play(Noise(512, 0.3f), kEven);
    // The new round is 96000 frames long, but only 512 of them have been recorded when the
    // feedback is closed. The tape has to go on recording until the round is full; the check then
    // finds no empty piece in it.
    tape.Set(kTapeDelayFeedback, 1);
    tape.Play(Noise(48000 * 5, 0.3f), kEven);
    const std::vector<float> vRound = tape.Play(std::vector<float>(96000), kEven);
    for (size_t u = 0; u < 96000; u += 4800)
        CHECK(Peak(vRound, u, u + 4800) > 0.02f);
}

TEST_CASE("Tumble FX: settings, old automation, and the state that cell grids share")
{
    TTumble saved, loaded;
    saved.Set(kEffectL, 2);
    saved.Set(kRepeaterGrid, 1);
    saved->SetParameterPositionValue(kPadLZ, 100);
    saved->GetSettings(nullptr, nullptr); // a host may only ask for the size
    // Turned after the first request for the size, so the setting written below must hold the
    // values of its own moment and not those of that request.
    saved.Set(kBeatRatio, 2);
    std::vector<char> vBlob(size_t(saved->GetSettings(nullptr, nullptr)));
    CHECK(saved->GetSettings(vBlob.data(), nullptr) == long(vBlob.size()));
    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    CHECK(loaded->SetSettings(vBlob.data(), long(vBlob.size()), 0, pDictionary.Get()) == 0);
    CHECK(loaded->CtrlValue(kEffectL) == 2.0f);
    CHECK(loaded->CtrlValue(kRepeaterGrid) == 1.0f);
    CHECK(loaded->CtrlValue(kBeatRatio) == 2.0f);
    // The left pad was touched when the setting was saved, and its effect, number 2, is the
    // phaser. A touch belongs to a finger, so it isn't brought back by loading.
    CHECK(loaded->CtrlValue(kPhaserOn) == 0.0f); // nobody touches the pad any more
    float fRatio = 0.0f;
    CHECK(loaded->GetValueFromSetting(vBlob.data(), long(vBlob.size()), kBeatRatio, fRatio));
    CHECK(fRatio == 2.0f);

    for (float f : { 0.25f, 0.5f }) { // as large as it was
        saved.Set(kFilterQ, f);
        // Written into the same buffer without asking for the size again, which only works as long
        // as another value doesn't make the setting longer.
        saved->GetSettings(vBlob.data(), nullptr);
        CHECK(loaded->GetValueFromSetting(vBlob.data(), long(vBlob.size()), kFilterQ, fRatio));
        CHECK(fRatio == f);
    }

    // The first version has the values behind the header
    tSetHeader header = ReadSetHeader(vBlob.data());
    header.version = 1;
    header.count = 3;
    // Three floats of 4 bytes follow the header. Copying with memcpy avoids reading or writing a
    // header at an address in a char buffer that may not suit its alignment.
    header.size = sizeof header + 12;
    const float aValues[] = { 0.0f, 1.0f, -0.5f };
    std::vector<char> vOld(header.size);
    std::memcpy(vOld.data(), &header, sizeof header);
    std::memcpy(vOld.data() + sizeof header, aValues, sizeof aValues);
    CHECK(loaded->SetSettings(vOld.data(), long(vOld.size()), 0, nullptr) == 0);
    CHECK(loaded->CtrlValue(kFilterOn) == 1.0f);
    CHECK(loaded->CtrlValue(kFilterCutoff) == -0.5f);
    // The old setting has only three values and none for the pads, so the effect loaded before
    // must still be there.
    CHECK(loaded->CtrlValue(kEffectL) == 2.0f);

    std::vector<TConvertAutoEvent> vIn(3), vOut;
    vIn[0].index = 459;
    vIn[1].index = 457;
    vIn[2].index = kEffectL;
    for (TConvertAutoEvent& event : vIn)
        event.position = 64;
    CHECK(CLiveRemixerShell().ConvertLegacyAutomation(vIn, vOut, nullptr, 0)); // hosts may ask before the set-up
    CHECK((vOut[0].index == kPlayedWobbleOn && vOut[0].position == 1));        // a switch
    CHECK((vOut[1].index == kPlayedFilterCutoff && vOut[1].position == 64));
    CHECK((vOut[2].index == kEffectL && vOut[2].position == 64));

    // "Orbit" on the left, "Delay" on the right and locked
    const KolxReleaseScope scope;
    VXPlugInUserDataCpp_Dictionary state, locks, selected;
    selected.SetValueForKey(KolxAdopt(KolxNumberWithInt(48)).Get(), 20000);
    selected.SetValueForKey(KolxAdopt(KolxNumberWithInt(96)).Get(), 20001);
    // The choice is stored by pad, with 20000 for the left and 20001 for the right, but the lock
    // by effect. 96 is on the right pad, so that is the one that gets locked.
    locks.SetValueForKey(KolxAdopt(KolxNumberWithInt(1)).Get(), 96);
    state.SetValueForKey(static_cast<void const*>(locks), "LatchStateDict");
    state.SetValueForKey(static_cast<void const*>(selected), "SelectedFxDict");
    loaded->SetValueForKey(kTumbleFxState, state);
    CHECK(loaded->CtrlValue(kEffectL) == 2.0f);
    CHECK(loaded->CtrlValue(kEffectR) == 5.0f);
    CHECK(loaded->CtrlValue(kLockL) == 0.0f);
    CHECK(loaded->CtrlValue(kLockR) == 1.0f);
}

TEST_CASE("Tumble FX: one user at a time moves the effects, as long as it lives")
{
    TTumble plugIn;
    const KolxReleaseScope scope;
    void const* const pID = MakePropertyID(CLiveRemixerShell::kPropMotionMaster);
    const auto claim = [&](int iUser) { plugIn->SetProperty(pID, KolxAdopt(KolxNumberWithInt(iUser)).Get()); };
    const auto master = [&] { return LongFromKolxNumber(plugIn->GetProperty(pID)); };
    CHECK(master() == -1);
    claim(7);
    claim(8);
    // The first user keeps the motion, and the claim of the second is ignored, not queued: later
    // on the property goes back to -1 and not to 8.
    CHECK(master() == 7);
    plugIn.Set(kMotionL, 1);
    // Frames the limit from both sides. 80 idle calls without a sign of life leave user 7 in
    // charge; after the sign there come 20 here and 90 below, and those 110 end it, together with
    // the motion itself.
    for (int i = 0; i < 100; ++i) {
        if (i == 80)
            plugIn->Notify(CLiveRemixerShell::kMotionMasterLives, nullptr);
        plugIn->UserIdle();
    }
    CHECK(master() == 7);
    for (int i = 0; i < 90; ++i)
        plugIn->UserIdle();
    CHECK(master() == -1);
    CHECK(plugIn->CtrlValue(kMotionL) == 0.0f);
}
