/*
 * Plays tones, noise and constant levels through a CZestFXShell and checks what comes out and what
 * the host is told: changes without clicks, modulation that doesn't depend on the blocks, latency
 * and ringing, names of targets, and settings in older formats. The sound tests build a TZest, set
 * parameters around calls of Play and compare what they get by difference, peak or sharpest bend.
 * The shell keeps its state from one Play to the next, so the order of Set, Reset and Play is part
 * of what is tested.
 */
#include "Sound.h"
#include "loops/multifx/MultiFX.h"
#include "loops/multifx/ZestFXShell.h"
#include <doctest/doctest.h>
#include <cstring>

using namespace Zest;

// The shell under test, with its parameters set from lists of number and value. The constructor
// resets after the list is applied, so that a test begins with its settings in force and not on
// the way to them.
struct TZest : TMultiFX
{
    using TSettings = std::vector<std::pair<int, float>>;
    explicit TZest(TSettings const& settings = {}, long lLayout = 2) : TMultiFX(new CZestFXShell, 1000, lLayout)
    {
        Set(settings);
        m_pPlugIn->Reset();
    }
    using TMultiFX::Set;
    // A list is applied from front to back, so a later pair for the same parameter wins. Without
    // the using-declaration above, this overload would hide the base's Set, and the call in the
    // loop wouldn't compile.
    void Set(TSettings const& settings)
    {
        for (auto const& [iParam, fValue] : settings)
            Set(iParam, fValue);
    }
};

// Several modules at work at once, so that a new order or one switch has something to disturb. A
// case of the click test overrides single values of it.
static const TZest::TSettings kAllOn = { { kBandPassOn, 1 },  { kDistortionOn, 1 }, { kDistortionType1, 7 },
                                         { kDrive1, 0.3f },   { kFilterOn, 1 },     { kCutoff, 0.7f },
                                         { kModFXOn, 1 },     { kBassOn, 1 },       { kCompressorOn, 1 } };

TEST_CASE("Nothing clicks when modules change their order, their type or their switch")
{
    // Parameter 0 marks the case that changes the order. For the others m_fBefore holds during the
    // first half of the tone and m_fAfter is set between the halves.
    const struct { char m_aWhat[24]; int m_iParam; float m_fBefore, m_fAfter; } aCases[] = {
        { "order", 0, 0, 0 },                               { "band pass off", kBandPassOn, 1, 0 },
        { "band pass type", kBandPassType, 0, 3 },          { "distortion on", kDistortionOn, 0, 1 },
        { "distortion type", kDistortionType1, 7, 2 },      { "filter off", kFilterOn, 1, 0 },
        { "filter type", kFilterType, 0, 31 },              { "modulation on", kModFXOn, 0, 1 },
        { "modulation mode", kModFXMode, 0, 3 },            { "bass mode", kBassMode, 2, 0 },
        { "compressor mode", kCompressorMode, 0, 4 },       { "limiter", kLimiter, 1, 2 },
        { "compressor amount", kCompressorAmount, 0.99f, 0 },
        { "what the pad moves", kXTarget1, kCutoff, kOutput },
    };
    // The change comes at sample 30720 and has to be over 9600 samples later, at 40320; the whole
    // tone is 61440 long.
    constexpr size_t kChange = 60 * 512, kSettled = kChange + 9600;
    const std::vector<float> vTone = Sine(2 * kChange, 220.0f, 0.3f);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TZest zest(kAllOn);
        // The pad has to pull at something, or a new target for it would change nothing: at
        // position 1 with a depth of -0.3 it does.
        zest.Set({ { kX, 1.0f }, { kXDepth1, -0.3f } });
        if (c.m_iParam)
            zest.Set(c.m_iParam, c.m_fBefore);
        // Makes the value before the change the starting point, so that the change in the middle
        // is the one transition in the recording.
        zest->Reset();
        std::vector<float> v = zest.Play({ vTone.begin(), vTone.begin() + kChange });
        if (c.m_iParam)
            zest.Set(c.m_iParam, c.m_fAfter);
        else
            zest.SetOrder({ "compressor", "bassenhancer", "dist3", "modfx", "filter", "dist2", "dist1", "bandpass",
                            "bandreject" });
        const std::vector<float> vAfter = zest.Play({ vTone.begin() + kChange, vTone.end() });
        v.insert(v.end(), vAfter.begin(), vAfter.end());
        // The yardstick is the sharpest bend in the steady stretches, from 18720 to 30704 and from
        // 40320 on. It takes the larger of the two, since a harsher setting on either side bends
        // more by itself without any click.
        const float fAround = std::max(LargestBend(v, kChange - 12000, kChange - 16), LargestBend(v, kSettled));
        // The window opens 16 samples before the change so that the join lies inside it. The 0.001
        // leaves some room where the steady sound hardly bends.
        CHECK(LargestBend(v, kChange - 16, kSettled) < 1.5f * fAround + 0.001f);
        CHECK(Difference(std::vector<float>(v.end() - 4800, v.end()),
                         std::vector<float>(v.begin() + 4800, v.begin() + 9600)) > 1e-4f); // it is heard
    }
}

TEST_CASE("The limiter comes back when the order changes just after its mode")
{
    // The limiter goes from mode 2 to 1, and 1024 samples later the order changes as well, so that
    // the second change follows closely on the first. After 9600 samples to settle, a sine with a
    // peak of 2.0 has to come out below 1.0.
    TZest zest({ { kFilterOn, 1 }, { kCutoff, 1 }, { kLimiter, 2 } });
    zest.Play(Sine(4800, 200.0f, 0.5f));
    zest.Set(kLimiter, 1);
    zest.Play(Sine(1024, 200.0f, 0.5f));
    zest.SetOrder(
        { "filter", "bandpass", "dist1", "dist2", "modfx", "dist3", "bassenhancer", "compressor", "bandreject" });
    zest.Play(Sine(9600, 200.0f, 0.5f));
    CHECK(Peak(zest.Play(Sine(4800, 200.0f, 2.0f))) < 1.0f);
}

TEST_CASE("What the band pass takes away comes back with the reject mix")
{
    const std::vector<float> vNoise = Noise(9600, 0.3f);
    // For both types the band pass must first take something away, or the second comparison would
    // prove nothing; then the band and the rest have to add up to the input.
    for (float fType : { 0.0f, 2.0f }) {
        TZest zest({ { kBandPassOn, 1 }, { kLowCutoff, 0.4f }, { kHighCutoff, 0.6f }, { kBandPassType, fType } });
        CHECK(Difference(zest.Play(vNoise), vNoise) > 0.1f);
        zest.Set(kRejectMix, 1.0f);
        // The second pass is compared with the input from its first sample on, so neither a mix
        // still on its way nor a remainder of the first pass may be left in it.
        zest->Reset();
        CHECK(Difference(zest.Play(vNoise), vNoise) < 1e-5f);
    }
}

TEST_CASE("What the band pass took away doesn't stop at once when its type changes")
{
    // With the reject mix at 1 the part that is taken away is heard too, so a sudden end of it
    // would show as a bend in the output.
    TZest zest(
        { { kBandPassOn, 1 }, { kLowCutoff, 0.2f }, { kHighCutoff, 0.8f }, { kBandPassType, 1 }, { kRejectMix, 1 } });
    // 110 periods fill the 48000 samples, so the second pass joins the first without a step, and a
    // sharper bend can't be blamed on the seam.
    const std::vector<float> vTone = Sine(48000, 110.0f, 0.25f); // whole periods
    zest.Play(vTone);
    zest.Set(kBandPassType, 2);
    CHECK(LargestBend(zest.Play(vTone)) < 1.5f * LargestBend(vTone));
}

TEST_CASE("An LFO moves filters alike in blocks of any length")
{
    const struct { char m_aWhat[12]; int m_iTarget; TZest::TSettings m_Settings; } aCases[] = {
        { "band pass", kLowCutoff, { { kBandPassOn, 1 }, { kLowCutoff, 0.3f }, { kHighCutoff, 0.7f } } },
        { "comb", kCutoff, { { kFilterOn, 1 }, { kFilterType, 31 }, { kCutoff, 0.3f }, { kResonance, 0.5f } } },
    };
    // The noise puts something at other frequencies than the sine's 300 Hz, so that a moving
    // filter has something to change wherever it stands.
    const std::vector<float> vIn = Sum(Sine(48000, 300.0f, 0.2f), Noise(48000, 0.03f));
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Builds a new plug-in for each division into blocks and resets it once the LFO is set, so
        // that the runs differ in nothing but the lengths of their blocks.
        const auto play = [&](std::vector<long> const& vBlocks) {
            TZest zest(c.m_Settings);
            zest.Set({ { kLfo1On, 1 }, { kLfo1Depth, 0.5f }, { kLfo1Sync, 0 }, { kLfo1Rate, 5.3f } });
            zest.Set(kLfo1Target, float(c.m_iTarget));
            zest->Reset();
            return zest.Play(vIn, vBlocks);
        };
        const std::vector<float> v = play({ 512 });
        // Neither 33 nor 500 divides 512, so the blocks begin at other places of the LFO's cycle
        // than in the reference. The bound is relative: a difference of 2 percent of the peak is
        // allowed.
        for (long lBlock : { 33, 500 })
            CHECK(Difference(play({ lBlock }), v) < 0.02f * Peak(v));
    }
}

TEST_CASE("An LFO keeps its rate while the song stands, whatever position the host tells")
{
    // The input is constant and the LFO moves the output level, so the result is a picture of the
    // LFO itself. In one run the position is put back to 0 before each of the 300 blocks, in the
    // other it is left alone; the transport is stopped in both.
    const auto play = [](bool bStands) {
        TZest zest({ { kLfo1On, 1 }, { kLfo1Target, kOutput }, { kLfo1Depth, 0.5f }, { kLfo1Sync, 0 } });
        zest.m_Transport.Stop();
        std::vector<float> vOut;
        for (int i = 0; i < 300; ++i) {
            if (bStands)
                zest.m_lPosition = 0;
            const std::vector<float> v = zest.Play(std::vector<float>(100, 0.2f), { 100 });
            vOut.insert(vOut.end(), v.begin(), v.end());
        }
        return vOut;
    };
    CHECK(Difference(play(true), play(false)) < 1e-5f);
}

TEST_CASE("An LFO in time with the song goes on when that stops")
{
    // Here the sync stays as it is by default, unlike in the test before. Both runs play 38424
    // samples with the transport as it was, and what is compared is the 48000 after that, with and
    // without a stop in between.
    const auto play = [](bool bStops) {
        TZest zest({ { kLfo1On, 1 }, { kLfo1Target, kOutput }, { kLfo1Depth, 0.5f } });
        zest.Play(std::vector<float>(38424, 0.2f), { 100 });
        if (bStops)
            zest.m_Transport.Stop();
        return zest.Play(std::vector<float>(48000, 0.2f), { 100 });
    };
    CHECK(Difference(play(true), play(false)) < 1e-4f);
}

TEST_CASE("The host hears how long a comb rings")
{
    for (float fResonance : { 0.3f, 0.65f }) { // feedback of both signs
        CAPTURE(fResonance);
        TZest zest({ { kFilterOn, 1 }, { kFilterType, 29 }, { kCutoff, 0.0f }, { kResonance, fResonance } });
        zest.Play(Noise(24000, 0.3f));
        // Plays silence for as long as the plug-in says it rings; what is still to be heard after
        // that must stay below 0.003.
        zest.Play(std::vector<float>(size_t(zest->GetRegionGate())));
        CHECK(Peak(zest.Play(std::vector<float>(4800))) < 3e-3f);
        // Without the comb the answer has to come down again, to 24000 samples at most, or the
        // host would go on processing silence for nothing.
        zest.Set(kFilterOn, 0);
        CHECK(zest->GetRegionGate() <= 24000);
    }
}

TEST_CASE("The pad doesn't move what it aims at from where it was when an axis was switched off")
{
    const std::vector<float> vTone = Sine(48000, 110.0f, 0.2f);
    // Both runs end with the same settings, X at 0.1 and the axis on. They differ in where X stood
    // when the axis was switched off, 0.9 or 0.1, so a pad that resumed from its old place would
    // make the last pass differ.
    const auto play = [&](float fBefore) {
        TZest zest({ { kXTarget1, kOutput }, { kXDepth1, 0.5f }, { kX, fBefore }, { kOutput, 0.4f } });
        zest.Play(vTone);
        zest.Set(kXOn, 0);
        zest.Play(vTone);
        zest.Set(kX, 0.1f);
        zest.Play(vTone);
        zest.Set(kXOn, 1);
        return zest.Play(vTone);
    };
    CHECK(Difference(play(0.9f), play(0.1f)) < 1e-5f);
}

// Turns a position of the output knob into a gain, so the cases below can be written in positions:
// 0.5 gives about 0.15.
static float LevelOf(float fOutput) { return std::pow(fOutput, 2.737f); } // the output's scale

TEST_CASE("Modulators move their targets as far as their depths say")
{
    // The last two numbers are the lowest and highest position that the output, set to 0.5, may
    // reach. An LFO with depth 0.5 moves it by 0.25 either way, to 0.25 and 0.75. The pad at 0.4
    // with depth -0.5 adds -0.2, which makes 0.3. The pad at 0.2 with depth 1 gives the LFO a
    // depth of 0.2, hence 0.4 to 0.6. The envelope comes to 2 and adds 2 times 0.1, hence 0.7, and
    // begins at 0.5.
    const struct { char m_aWhat[40]; TZest::TSettings m_Settings; float m_fLow, m_fHigh; } aCases[] = {
        { "an LFO, by half its depth either way", { { kLfo1On, 1 }, { kLfo1Target, kOutput }, { kLfo1Depth, 0.5f } }, 0.25f, 0.75f },
        { "the pad", { { kYTarget2, kOutput }, { kYDepth2, -0.5f }, { kY, 0.4f } }, 0.3f, 0.3f },
        { "the pad's other axis is off", { { kXTarget1, kOutput }, { kXDepth1, 0.5f }, { kX, 0.4f }, { kXOn, 0 } }, 0.5f, 0.5f },
        { "the pad moves an LFO's depth", { { kLfo1On, 1 }, { kLfo1Target, kOutput }, { kXTarget1, kLfo1Depth }, { kXDepth1, 1 }, { kX, 0.2f } }, 0.4f, 0.6f },
        { "the envelope follows the level", { { kEnvelopeTarget, kOutput }, { kEnvelopeDepth, 0.1f }, { kAttack, 0 } }, 0.5f, 0.7f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // The limiter is set to 0 so that the gain measured below is the output's own.
        TZest zest({ { kOutput, 0.5f }, { kLimiter, 0 } });
        zest.Set(c.m_Settings);
        zest->Reset();
        const std::vector<float> v = zest.Play(std::vector<float>(48000, 0.2f)); // times 10 is 2
        // The input is a constant 0.2, so five times an output sample is the gain at that moment,
        // and the extremes of the output are those of the modulation. The second that is played
        // has to be long enough for both to be reached.
        CHECK(5.0f * *std::min_element(v.begin(), v.end()) == doctest::Approx(LevelOf(c.m_fLow)).epsilon(0.02));
        CHECK(5.0f * *std::max_element(v.begin(), v.end()) == doctest::Approx(LevelOf(c.m_fHigh)).epsilon(0.02));
    }
}

TEST_CASE("What a knob does depends only on where it is now")
{
    const struct { char m_aWhat[40]; TZest::TSettings m_Settings; int m_iParam; float m_fBefore, m_fAfter; } aCases[] = {
        { "a compressor's amount", { { kCompressorOn, 1 }, { kCompressorMode, 8 } }, kCompressorAmount, 0.5f, 0.9f },
        { "the depth of a slow envelope", { { kOutput, 0.3f }, { kEnvelopeTarget, kOutput } }, kEnvelopeDepth, 0, 0.1f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<std::vector<float>> vOut;
        // The first run turns the knob from the old value to the new one, the second has it at the
        // new one from the start. Once the turn has settled, both must sound alike.
        for (float fBefore : { c.m_fBefore, c.m_fAfter }) {
            TZest zest(c.m_Settings);
            zest.Set(c.m_iParam, fBefore);
            zest->Reset();
            // A long stretch with the old value, so that whatever follows the level slowly has
            // moved far from its start. If it stood still at a depth of 0, the first run would lag
            // behind the second here.
            zest.Play(Noise(240000, 0.1f));
            zest.Set(c.m_iParam, c.m_fAfter);
            zest.Play(Noise(24000, 0.1f));
            vOut.push_back(zest.Play(Noise(4800, 0.1f)));
        }
        CHECK(Difference(vOut[0], vOut[1]) < 0.01f * Peak(vOut[1]));
    }
}

TEST_CASE("The pad moves an LFO's rate up to the end of its scale")
{
    TZest zest({ { kOutput, 0.5f }, { kLfo1On, 1 }, { kLfo1Target, kOutput }, { kLfo1Depth, 0.5f }, { kLfo1Sync, 0 } });
    zest.Set({ { kLfo1Rate, 2.0f }, { kXTarget1, kLfo1Rate }, { kXDepth1, -1 }, { kX, 1.0f } });
    // Measures how far the output level moves in 4800 samples. The reset lets both measurements
    // begin at the same point of the LFO.
    const auto swing = [&] { // within a tenth of a second
        zest->Reset();
        const std::vector<float> v = zest.Play(std::vector<float>(4800, 0.2f));
        return Peak(v) - *std::min_element(v.begin(), v.end());
    };
    // At 0.01 Hz a tenth of a second is a thousandth of a cycle, so the level hardly moves. The
    // rate's own setting of 2 would already cover a fifth of a cycle.
    CHECK(swing() < 0.01f); // a hundredth of a hertz
    zest.Set(kXDepth1, 1);
    // At 200 Hz twenty cycles fit in, so the gain runs between LevelOf(0.25) and LevelOf(0.75),
    // about 0.02 and 0.46. That is a swing of some 0.43, well over the bound.
    CHECK(5.0f * swing() > 0.2f); // 200 Hz
}

TEST_CASE("Soft limiting comes late by what the host is told at once")
{
    TZest zest;
    CHECK(zest->GetProcessDelay() == 0);
    zest.Set(kLimiter, 2);
    // Asked before any reset or sound, as the new delay has to be known as soon as the mode is
    // set.
    CHECK(zest->GetProcessDelay() == 139);
    zest->Reset();
    std::vector<float> vClick(512);
    vClick[100] = 0.5f;
    const std::vector<float> v = zest.Play(vClick);
    // The click went in at sample 100 and comes out 139 later, at 239, so the delay that is told
    // is the real one.
    CHECK(std::max_element(v.begin(), v.end()) - v.begin() == 239);
}

static std::string Targets(TZest& zest, int iMenu, int iTarget) // the entry's text, with "off" when it is disabled
{
    CCTRLController* const p = zest->GetController(iMenu);
    // A position in a menu is not the number of a target, so each is mapped to its value before it
    // is compared. The highest position is an entry too, hence the <=. A target without an entry
    // gives "none".
    for (long i = 0; i <= p->GetMaxPosition(); ++i)
        if (float f; p->MapFaderPosToValue(i, f) && f == float(iTarget)) {
            char aText[64];
            p->MapFaderPosToString(aText, sizeof aText, i);
            return std::string(aText) + (p->GetFaderPosEnabled(i) ? "" : " off");
        }
    return "none";
}

TEST_CASE("Knobs and targets tell what they do with the filter's type, and are offered while their module is on")
{
    // The expected texts per filter type. Brackets and "off" go with a knob that the type doesn't
    // use; whether the drive is then hidden as well is checked apart from that.
    const struct { float m_fType; char m_aCutoff[24], m_aResonance[24], m_aDrive[24], m_aName[16]; bool m_bDriveHidden; } aCases[] = {
        { 37, "Filter Cutoff", "Filter Gain", "Filter Bandwidth", "BW", false },
        { 28, "Filter Amount", "[Filter Resonance] off", "[Filter Drive] off", "Drive", true },
        { 14, "Filter Cutoff", "Filter Resonance", "[Filter Drive] off", "Drive", true },
        { 30, "Filter Frequency", "Filter Feedback", "Filter Damp", "Damp", false },
        { 0, "Filter Cutoff", "Filter Resonance", "Filter Drive", "Drive", false },
    };
    TZest zest({ { kFilterOn, 1 } });
    for (const auto& c : aCases) {
        CAPTURE(c.m_fType);
        zest.Set(kFilterType, c.m_fType);
        for (int iMenu : { kLfo1Target, kEnvelopeTarget, kYTarget2 }) {
            CHECK(Targets(zest, iMenu, kCutoff) == c.m_aCutoff);
            CHECK(Targets(zest, iMenu, kResonance) == c.m_aResonance);
            CHECK(Targets(zest, iMenu, kFilterDrive) == c.m_aDrive);
        }
        CHECK(zest->GetController(kX)->m_pName == c.m_aCutoff + std::string(" - X")); // which moves it
        CHECK(std::string(zest->GetController(kFilterDrive)->m_pName) == c.m_aName);
        CHECK(zest->GetController(kFilterDrive)->CheckFlag(CCTRLController::kFlagHidden) == c.m_bDriveHidden);
    }
    // A name follows the type even while its module is off; being off only disables the entry.
    zest.Set(kFilterOn, 0);
    zest.Set(kFilterType, 37);
    CHECK(Targets(zest, kXTarget1, kResonance) == "Filter Gain off");
    zest.Set(kDistortionType2, 7);
    CHECK(Targets(zest, kXTarget1, kDrive2) == "Distortion Tube off");
    zest.Set(kDistortionOn, 1);
    CHECK(Targets(zest, kXTarget1, kDrive2) == "Distortion Tube");
}

TEST_CASE("A filter that is tried by hand doesn't howl, and leaves the next one's resonance as it was")
{
    // Three types that use the resonance in different ways, as gain or feedback or plain
    // resonance, which is why a value that suits one can be wrong for the next.
    static constexpr float kLowPass = 8, kCombPM = 29, kPeaking = 37;
    // One change, who makes it, and the value that the resonance must have right after it.
    struct TStep
    {
        EventSource m_eSource;
        int m_iParam;
        float m_fValue, m_fResonance; // the latter: then
    };
    // A comb chosen by the user puts the resonance at 0.5, and the old value returns with a type
    // such as the low pass. The song's changes of type don't put in a 0.5 of their own. A
    // resonance that the user turns, before or while the comb is on, is his choice and stays: 0.7
    // is still 0.7 with the low pass.
    const struct
    {
        char const* m_pWhat;
        std::vector<TStep> m_vSteps;
    } aCases[] = {
        { "by hand",
          { { kSourceUser, kFilterType, kCombPM, 0.5f },
            { kSourceUser, kFilterType, kPeaking, 0.5f },
            { kSourceUser, kFilterType, kLowPass, 0 } } },
        { "by the song", { { kSourceAutomation, kFilterType, kCombPM, 0 } } },
        { "between changes of the song",
          { { kSourceUser, kFilterType, kCombPM, 0.5f },
            { kSourceAutomation, kFilterType, kLowPass, 0 },
            { kSourceAutomation, kFilterType, kPeaking, 0 },
            { kSourceAutomation, kFilterType, kCombPM, 0.5f } } }, // as recorded
        { "turned before",
          { { kSourceUser, kResonance, 0.5f, 0.5f },
            { kSourceUser, kFilterType, kCombPM, 0.5f },
            { kSourceUser, kFilterType, kLowPass, 0.5f } } },
        { "turned meanwhile",
          { { kSourceUser, kFilterType, kCombPM, 0.5f },
            { kSourceUser, kResonance, 0.7f, 0.7f },
            { kSourceUser, kFilterType, kLowPass, 0.7f } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        TZest zest({ { kFilterOn, 1 } });
        for (TStep const& step : c.m_vSteps) {
            // Goes through the controller itself instead of Set, since the source of the change is
            // what the cases are about.
            zest->GetController(step.m_iParam)
                ->SetValue(step.m_fValue, CCTRLController::kModeHost, nullptr, -1, step.m_eSource);
            CHECK(zest.Get(kResonance) == step.m_fResonance);
        }
    }
}

// Writes the bytes of a value into raw settings. The type of the argument decides how many:
// uint16_t(6) writes two, a plain int 4 on the usual platforms. It copies bytes because an offset
// may be odd, as 9 and 13 are in the presets below. The vector isn't enlarged, so it must already
// reach that far.
static void Put(std::vector<unsigned char>& v, size_t uAt, auto value)
{
    std::memcpy(v.data() + uAt, &value, sizeof value);
}

TEST_CASE("The order of modules is complete or stays")
{
    const std::string sFirst = "bandpass dist1 dist2 filter modfx dist3 bassenhancer compressor bandreject ",
                      sOther = "filter bandpass dist1 dist2 modfx dist3 bassenhancer compressor bandreject ";
    TZest zest;
    CHECK(zest.Order() == sFirst);
    // Nine names, but one of them twice and the band pass missing; the next call has too few. Both
    // must leave the order as it was.
    zest.SetOrder(
        { "filter", "filter", "dist1", "dist2", "modfx", "dist3", "bassenhancer", "compressor", "bandreject" });
    zest.SetOrder({ "filter", "bandpass" });
    CHECK(zest.Order() == sFirst);
    zest.SetOrder(
        { "filter", "bandpass", "dist1", "dist2", "modfx", "dist3", "bassenhancer", "compressor", "bandreject" });
    CHECK(zest.Order() == sOther);

    std::vector<unsigned char> vSettings = zest.Settings();
    TZest loaded;
    CHECK(loaded.Load(vSettings) == 0);
    CHECK(loaded.Order() == sOther);
    // The order takes up 36 bytes, nine entries of four, in front of the last eight. Overwriting
    // the first entry makes its number occur twice. Loading succeeds nevertheless, with the usual
    // order in place of the damaged one.
    Put(vSettings, vSettings.size() - 8 - 36, 5); // twice
    TZest damaged;
    CHECK(damaged.Load(vSettings) == 0);
    CHECK(damaged.Order() == sFirst);
}

TEST_CASE("Settings of the version before have their values under other numbers")
{
    // Builds old settings by hand: a header of 24 bytes with the total size, version 6 and the
    // count, then 89 floats, 380 bytes altogether. Starting from current settings gives the header
    // its other fields.
    constexpr uint32_t kCount = 89;
    std::vector<unsigned char> v = TZest().Settings();
    v.resize(24 + 4 * kCount);
    Put(v, 0, uint32_t(v.size()));
    Put(v, 4, uint16_t(6));
    Put(v, 8, kCount);
    std::fill(v.begin() + 24, v.end(), uint8_t(0));
    // Pairs of old index and value. Targets are stored as such numbers too, so they need
    // translating like the indices: index 11 becomes kDrive1, and the 11 stored at index 59 has to
    // arrive as kDrive1 in kXTarget1.
    const std::pair<size_t, float> aOld[] = { { 11, 0.75f }, { 14, 1.0f },  { 16, 1.0f },  { 18, 25.0f },
                                              { 59, 11.0f }, { 60, 76.0f }, { 85, 14.0f }, { 42, 0.5f },
                                              { 45, 1.0f },  { 46, 14.0f }, { 52, 1.0f }, { 53, 24.0f } };
    for (const auto& [uIndex, fValue] : aOld)
        Put(v, 24 + 4 * uIndex, fValue);

    TZest zest;
    const std::string sOrder = zest.Order(); // the only one that there was
    const std::vector<char const*> vOther = { "filter", "bandpass",     "dist1",      "dist2",     "modfx",
                                              "dist3",  "bassenhancer", "compressor", "bandreject" };
    // Without another order beforehand the check after loading would pass even if the loading
    // never touched the order.
    zest.SetOrder(vOther);
    CHECK(zest.Load(v) == 0);
    CHECK(zest.Order() == sOrder);
    const std::pair<int, float> aNew[] = {
        { kDrive1, 0.75f }, { kDistortionOn, 0.0f }, { kFilterOn, 1.0f }, { kMix, 0.5f }, { kXTarget1, kDrive1 }, { kYTarget1, kNoTarget }, { kXTarget2, kNoTarget },
        { kFilterType, 25.0f },
        { kLfo1On, 0.0f }, // it moved what is gone
        { kLfo2On, 1.0f }, { kLfo2Target, kResonance },
    };
    for (const auto& [iParam, fValue] : aNew) {
        CAPTURE(iParam);
        CHECK(zest.Get(iParam) == doctest::Approx(fValue));
    }
    float f = 0.0f;
    // Reads one value straight from the old bytes, which needs the same translation of numbers as
    // a full load.
    CHECK(zest->GetValueFromSetting(v.data(), long(v.size()), kDrive1, f));
    CHECK(f == 0.75f);

    // A host brings a library up to date without loading it
    TZest other;
    auto& shell = static_cast<CZestFXShell&>(*other);
    tSetHeader header;
    // Copied out, because the bytes of a vector can't simply be read as a header.
    std::memcpy(&header, v.data(), sizeof header);
    CHECK(shell.IsLegacySettingType(header));
    // The converted settings come as a new array that the caller has to delete, or as null.
    const std::unique_ptr<unsigned char[]> pNew(shell.CreateVersion7SettingFromLegacySetting(v.data(), long(v.size())));
    REQUIRE(pNew);
    // Settings that are up to date already, 1004 bytes of them, are refused with null instead of
    // being converted twice.
    CHECK(!shell.CreateVersion7SettingFromLegacySetting(pNew.get(), 1004));
    CHECK(other.Load({ pNew.get(), pNew.get() + 1004 }) == 0);
    CHECK(other.Get(kDrive1) == 0.75f);
    CHECK(other.Get(kLfo2Target) == kResonance);
    CHECK(shell.ConvertLegacyParameter(0.5f, kModFXMix, false) == 0.25f);
}

TEST_CASE("Presets of the predecessor find their exciter a place among the distortions")
{
    // Lays out a preset: the version as a float, a name with its closing zero, the count at byte 9
    // and the values from byte 13. There is always room for 53 values whatever the count says, so
    // a false count can be tried.
    const auto preset = [](float fVersion, int iCount, std::vector<std::pair<size_t, float>> const& values) {
        std::vector<unsigned char> v(4 + 5 + 4 + 4 * 53);
        Put(v, 0, fVersion);
        std::memcpy(v.data() + 4, "Name", 5);
        Put(v, 9, iCount);
        for (const auto& [uIndex, fValue] : values)
            Put(v, 13 + 4 * uIndex, fValue);
        return v;
    };
    TZest zest;
    // An LFO at the exciter, which is target 8; grit is in use, the bit crusher is not
    CHECK(zest.Load(preset(2.0f, 53, { { 7, 1.0f }, { 9, 0.4f }, { 11, 0.7f }, { 33, 0.08f }, { 35, 0.25f } })) == 0);
    // The exciter moves into the first distortion with its 0.7, as that place is free, and the LFO
    // that aimed at it has to follow to kDrive1. The target is stored in hundredths: 0.08 is 8.
    CHECK(zest.Get(kDistortionType1) == float(CZestDistortion::kExciter));
    CHECK(zest.Get(kDrive1) == doctest::Approx(0.7f));
    CHECK(zest.Get(kDrive2) == doctest::Approx(0.4f));
    CHECK(zest.Get(kLfo1Target) == float(kDrive1));
    CHECK(zest.Get(kLfo1Depth) == doctest::Approx(0.25f));
    // No place is free: the LFO has nothing to move
    CHECK(zest.Load(preset(
              2.0f, 53,
              { { 7, 1.0f }, { 8, 0.5f }, { 9, 0.4f }, { 10, 0.4f }, { 11, 0.7f }, { 32, 1.0f }, { 33, 0.08f } })) ==
          0);
    // With the bit crusher in use too, the first place keeps it. The exciter is dropped, and the
    // LFO is switched off so that it doesn't move something else.
    CHECK(zest.Get(kDistortionType1) == float(CZestDistortion::kBitCrusher));
    CHECK(zest.Get(kLfo1On) == 0.0f);

    zest.Set(kMix, 0.3f);
    // Has no zero byte after the version, so the name never ends within the data, and a reader
    // that looked for its end without a limit would run past it.
    std::vector<unsigned char> vNoName = preset(2.0f, 53, {});
    std::fill(vNoName.begin() + 4, vNoName.end(), uint8_t('x'));
    // Refused are a version that is too high, more values than there is data for, a negative
    // count, version 1.0 with 18 values, and the endless name.
    for (auto const& v :
         { preset(4.0f, 53, {}), preset(2.0f, 54, {}), preset(2.0f, -1, {}), preset(1.0f, 18, {}), vNoName })
        CHECK(zest.Load(v) != 0);
    CHECK(zest.Get(kMix) == doctest::Approx(0.3f)); // a refused one changes nothing

    // Before the set-up a song is saved with what it will play
    const std::vector<unsigned char> vGood = preset(2.0f, 53, { { 30, 0.6f } });
    // A shell that hasn't been set up yet gets current settings, a good preset and a bad one. The
    // second has to replace the first, and the third must not replace the second.
    auto pEarly = std::make_unique<CZestFXShell>();
    for (auto const& v : { zest.Settings(), vGood, vNoName })
        pEarly->SetSettings(v.data(), long(v.size()), 0, nullptr);
    CHECK(SettingOf<unsigned char>(*pEarly) == vGood);
    // The set-up happens now, and only then are the kept bytes turned into parameters: the 0.6 at
    // index 30 has to appear as the mix.
    CHECK(CTestPlugIn(pEarly.release())->CtrlValue(kMix) == doctest::Approx(0.6f));
}
