/*
 * Plays a synthesizer plug-in offline and measures the rendered sound: its pitch, level, bends
 * between frames, and differences between two renderings. A setup is a list of parameters and
 * values that Turn applies in order, mostly on top of the one-oscillator sound from Alone.
 * PlayNotes then renders from where the plug-in stands, so a long note from one call still sounds
 * in the next, and settings can be turned between the two calls. Tests that compare renderings
 * build a new plug-in for each, and those that involve chance seed the random numbers first. A few
 * tests reach through the shell to the synth itself to read or edit its vector envelope.
 */
#include "../History.h"
#include "EngineShell.h"
#include "params/CTRLMenu.h"
#include "platform/Random.h"
#include <cstring>
#include <tuple>
#include <doctest/doctest.h>

using namespace Vela2Param;
using TChanges = std::vector<std::pair<long, float>>;

// Applies the changes strictly in their order. Later entries override earlier ones, and
// kSelectPoint decides which point a following kTime or kOscX belongs to, so lists can't be sorted
// or merged freely.
static void Turn(CPlugInShell& plugIn, TChanges const& changes)
{
    for (auto [l, f] : changes)
        plugIn.CtrlSetValue(l, f);
}

// Reads the value back from the controller, so it shows what the plug-in made of a setting, such
// as a limited number of voices, and not what was asked for.
static float Value(CPlugInShell& plugIn, long lParam) { return plugIn.GetController(int(lParam))->GetValue(); }

// One oscillator alone, through an open filter
static TChanges Alone(long lOsc, float fWave)
{
    // Moves the mix to the place of the wanted oscillator: (1, 1.1547) for 0, (0, 0) for 1 and (1,
    // 0) for 2. Without this, the oscillator that is left on could be mixed low or not at all.
    TChanges v{ { kCutoff1, 1.0f }, { kOscX, lOsc == 1 ? 0.0f : 1.0f }, { kOscY, lOsc == 0 ? 1.1547f : 0.0f } };
    for (long i = 0; i < 3; ++i)
        v.push_back({ kOscOn + i * kPerOsc, i == lOsc ? 1.0f : 0.0f });
    // The parameters of an oscillator repeat every kPerOsc, so lOsc 2 sets kWave + 2 * kPerOsc.
    v.push_back({ kWave + lOsc * kPerOsc, fWave });
    return v;
}

// Tries every combination of two sample rates, three oscillators and six waves on a plug-in of its
// own, so that no tuning state carries over from one to the next.
TEST_CASE("Vela2: every oscillator is in tune with every kind of wave")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (long lOsc = 0; lOsc < 3; ++lOsc)
            for (float fWave : { 0.0f, 2.0f, 3.0f, 4.0f, 5.0f, 30.0f }) {
                CTestPlugIn plugIn(new CEngineShell, 0, fFs);
                Turn(*plugIn, Alone(lOsc, fWave));
                CAPTURE(fFs);
                CAPTURE(lOsc);
                CAPTURE(fWave);
                // Key 57 is an octave below 69, so 440 / 2 = 220 Hz. The second oscillator is
                // rendered in blocks of 100 frames instead of 512, which covers a length that
                // isn't a power of two.
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.5, 57 } }, 1.0, lOsc == 1 ? 100 : 512);
                CHECK(std::abs(CentsOff(out[0], 0.5, 220.0, double(fFs))) < 0.3);
                // A pitch measured on near silence would say nothing, so the second half of the
                // sound has to be loud as well. At 44100 Hz it begins at frame 22050.
                CHECK(Peak(out[0], size_t(0.5f * fFs)) > 0.2f);
            }
}

TEST_CASE("Vela2: a constant beat is the same on every key")
{
    // The beat that 50 cents make at 262 Hz, close to middle C: 262 * (2^(50/1200) - 1) is about
    // 7.68 Hz.
    const double dBeat = 262.0 * (std::exp2(50.0 / 1200.0) - 1.0);
    for (int iKey : { 45, 69 })
        for (float fShare : { 0.0f, 4.0f }) {
            CTestPlugIn plugIn(new CEngineShell, 0);
            Turn(*plugIn, Alone(0, 0.0f));
            Turn(*plugIn, { { kDetune, 50.0f }, { kBeatDetune, fShare } });
            // With the constant beat, key 45 should sound at 110 + 7.68 = 117.68 Hz, and without
            // it at 110 * 1.0293 = 113.22 Hz. For key 69 it is 447.68 against 452.89 Hz. One key
            // is below 262 Hz and one above, so the two rules differ in opposite directions.
            const double dKey = 440.0 * std::exp2((iKey - 69) / 12.0),
                         dHz = fShare > 0.0f ? dKey + dBeat : dKey * std::exp2(50.0 / 1200.0);
            CAPTURE(iKey);
            const TSound out = PlayNotes(plugIn, { { 0.0, 1.5, iKey } }, 1.0);
            CHECK(std::abs(CentsOff(out[0], 0.5, dHz, 48000.0)) < 0.5);
        }
}

// Renders one rich sound without an extra route, then once more for each source and each target,
// and expects each route to change the result. The first route's parameters are the ones that
// vary. The routes in the rich sound sit at higher offsets, so they stay as they are.
TEST_CASE("Vela2: each source and each target of the modulation matrix is heard")
{
    // Everything that a target could need to be heard
    const TChanges rich = {
        { kOscStart, 1.0f },    { kFilterBlend, 0.0f }, { kResonance1, 0.5f },   { kResonance2, 0.5f },
        { kSineLevel, 0.3f },   { kFilterFM, 0.1f },    { kWave, 0.0f },         { kWave + 5, 0.0f },
        { kWave + 10, 0.0f },   { kTable + 5, 13.0f },  { kTable + 10, 40.0f },  { kKeyboardMode, 1.0f },
        { kAttack, 50.0f },     { kAttackSoft, 50.0f }, { kSustain, 0.5f },      { kSustain + 7, 0.5f },
        { kEnv1Decay, 300.0f }, { kPadX, 0.5f },        { kPadY, 0.5f },         { kGlide, 50.0f },
        { kCtrlA, 20.0f },      { kCtrlA + 1, 21.0f },  { kCtrlA + 2, 22.0f },   { kCtrlA + 3, 23.0f },
        { kCtrlA + 4, 24.0f },  { kCtrlA + 5, 25.0f },  { kSource + 45, 0.0f },  { kTarget + 45, 14.0f },
        { kAmount + 45, 0.2f }, { kSource + 40, 3.0f }, { kTarget + 40, 14.0f }, { kAmount + 40, 0.2f },
        { kSource + 35, 0.0f }, { kTarget + 35, 5.0f }, { kAmount + 35, 0.12f }, { kTable, 52.0f },
    };
    const auto play = [&](TChanges const& route) {
        // Seeded before the plug-in is built, so that whatever its construction draws is the same
        // in every run.
        SeedPlatformRandom32(1);
        CTestPlugIn plugIn(new CEngineShell, 1); // in surround, for the diversity
        Turn(*plugIn, rich);
        Turn(*plugIn, route);
        // Seeded again, because the settings differ between runs and could use up different
        // amounts of random numbers. From here on, each run plays with the same sequence.
        SeedPlatformRandom32(1);
        // Gives the MIDI sources a value away from rest: modulation wheel, channel pressure, pitch
        // bend (100 * 128 = 12800, where the middle is 8192) and controllers 20 to 25, the numbers
        // that kCtrlA to kCtrlA + 5 are set to. A source that stays at zero would make its route
        // inaudible.
        for (auto [iStatus, iData1, iData2] : { std::tuple(0xB0, 1, 100),
                                                { 0xD0, 100, 0 },
                                                { 0xE0, 0, 100 },
                                                { 0xB0, 20, 100 },
                                                { 0xB0, 21, 100 },
                                                { 0xB0, 22, 100 },
                                                { 0xB0, 23, 100 },
                                                { 0xB0, 24, 100 },
                                                { 0xB0, 25, 100 } }) {
            CMidiEvent<ZeroExtension> event(0, uint8_t(iStatus), iData1, iData2);
            plugIn->MidiEvent(&event);
        }
        // Feeds a 300 Hz sine to the plug-in's inputs, so that a source or target that depends on
        // the incoming sound has something to work on.
        for (auto& v : plugIn.m_vIn)
            std::ranges::copy(Sine(v.size(), 300.0f, 0.8f), v.begin());
        // The second note begins 50 ms after the first is let go, on another key. That gives the
        // glide a distance to cover and lets the release be heard.
        return PlayNotes(plugIn, { { 0.0, 0.2, 50 }, { 0.25, 0.15, 62 } }, 0.55);
    };
    const TSound plain = play({});
    // Two runs with the same settings have to match exactly. Otherwise the differences below could
    // come from chance and not from the route.
    CHECK(Difference(plain, play({})) == 0.0f);
    for (int i = 0; i < CVela2Router::kSources; ++i) {
        CAPTURE(i);
        CHECK(Difference(plain, play({ { kSource, float(i) }, { kTarget, 14.0f }, { kAmount, 0.5f } })) > 0.005f);
        if (i > 0)
            CHECK(Difference(plain, play({ { kVia, float(i) }, { kTarget, 14.0f }, { kAmountVia, 0.5f } })) > 0.005f);
    }
    // Target 0 is left out, as it is the entry that the menu test uses for a route that leads
    // nowhere yet.
    for (int i = 1; i < CVela2Router::kTargets; ++i) {
        CAPTURE(i);
        // Targets of level 3 can follow a source that moves during the note. The others get the
        // velocity, which is known when the note begins.
        const float fSource = CVela2Router::TargetLevel(i, true) == 3 ? 0.0f : 7.0f; // LFO 1, or velocity
        CHECK(Difference(plain, play({ { kSource, fSource }, { kTarget, float(i) }, { kAmount, 0.5f } })) > 0.001f);
    }
}

// Each case holds a sine, turns something under it and looks for a sudden bend in the sound that
// follows. The sine is smooth itself, so a jump stands out.
TEST_CASE("Vela2: settings that change while a note sounds don't click")
{
    const TChanges smooth = {
        { kAttack + 7, 20.0f }, { kAttackSoft + 7, 20.0f }, { kCutoff1, 0.8f }, { kCutoff2, 0.8f }
    };
    const struct
    {
        // Room for 39 characters and the terminating zero. A longer literal doesn't compile.
        char m_aWhat[40];
        // m_Before belongs to the sound from the start of the note, m_Change is turned while it is
        // held.
        TChanges m_Before, m_Change;
    } aCases[] = {
        { "blend from filter 1 to 2", {}, { { kFilterBlend, 1.0f } } },
        { "routing", { { kFilterBlend, 0.5f } }, { { kFilterRouting, 1.0f } } },
        { "no filters", {}, { { kFilterActivity, 1.0f } } },
        { "filter 1 as high-pass", {}, { { kFilter1Mode, 1.0f } } },
        { "filter 2 as 12 dB", { { kFilterBlend, 1.0f } }, { { kFilter2Mode, 0.0f } } },
        { "filter 2 fat", { { kFilterBlend, 1.0f }, { kResonance2, 0.5f } }, { { kFatness, 1.0f } } },
        { "an oscillator goes", {}, { { kOscOn, 0.0f } } },
        { "filter 2 fat, with FM",
          { { kFilterBlend, 1.0f }, { kResonance2, 0.5f }, { kFilterFM, 0.02f } },
          { { kFatness, 1.0f } } },
        { "another wave", {}, { { kWave, 5.0f } } },
        { "another digital wave", {}, { { kTable, 1.0f } } },
        { "more frequency modulation",
          { { kOscOn + 5, 1.0f }, { kWave + 5, 0.0f }, { kWave, 5.0f } },
          { { kWave, 9.0f } } },
        { "a route to the amplitude", { { kAmount, 1.0f } }, { { kTarget, 21.0f } } },
        { "a route to the pitch", { { kAmount, 0.5f } }, { { kTarget, 1.0f } } },
        { "a bypassed route", { { kAmount, 1.0f }, { kTarget, 21.0f } }, { { kRouteBypass, 1.0f } } },
        { "another source", { { kAmount, 1.0f }, { kTarget, 21.0f } }, { { kSource, 0.0f } } },
        { "the triangle", {}, { { kOscX, 0.0f } } },
        { "a point that doesn't play", {}, { { kSelectPoint, 5.0f } } },
        { "the vector envelope lets go",
          { { kVectorMode, 0.0f }, { kOscX, 0.3f }, { kVectorMode, 3.0f } },
          { { kVectorMode, 0.0f } } },
        { "chorus", {}, { { kModIntensity, 50.0f } } },
        { "phaser", { { kModType, 2.0f } }, { { kModIntensity, 50.0f } } },
    };
    for (long lBlock : { 512L, 64L })
        for (const auto& c : aCases) {
            CAPTURE(c.m_aWhat);
            CTestPlugIn plugIn(new CEngineShell, 0);
            Turn(*plugIn, Alone(0, 0.0f)); // a sine
            Turn(*plugIn, smooth);
            // Comes after the common settings, so that a case can override them.
            Turn(*plugIn, c.m_Before);
            // The note lasts 9 seconds and is therefore still held in the next call. After 0.501
            // s, 220 Hz has gone through 110.22 periods, which is near the crest of a sine. A gain
            // that jumps at a zero crossing would go unnoticed.
            PlayNotes(plugIn, { { 0.0, 9.0, 57 } }, 0.501, lBlock); // not where the waves cross 0
            Turn(*plugIn, c.m_Change);
            const TSound out = PlayNotes(plugIn, {}, 0.3, lBlock);
            // A 220 Hz sine of full level at 48000 Hz has a second difference of at most (2 * pi *
            // 220 / 48000)^2, about 0.0008, so the limit leaves room for a quick fade but not for
            // a step.
            CHECK(LargestBend(out[0]) < 0.0035f); // a jump by a hundredth would bend it by more than 0.01
        }
}

TEST_CASE("Vela2: repeated and stolen notes don't click, and all of them end")
{
    // Each entry is a keyboard mode, a number of voices and unison off or on. They differ in how
    // soon a new note has to take over a voice that still sounds.
    for (auto [fMode, fVoices, fUnison] : { std::tuple(0.0f, 2.0f, 0.0f),
                                            { 0.0f, 8.0f, 1.0f },
                                            { 1.0f, 1.0f, 0.0f },
                                            { 2.0f, 1.0f, 0.0f },
                                            { 1.0f, 4.0f, 1.0f } }) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 0.0f));
        Turn(*plugIn, { { kAttack + 7, 20.0f },
                        { kAttackSoft + 7, 20.0f },
                        { kVelocity + 7, 0.0f },
                        { kKeyboardMode, fMode },
                        { kVoices, fVoices },
                        { kUnison, fUnison } });
        std::vector<TTestNote> vNotes;
        // A note begins every 70 ms. Odd ones last 200 ms and still sound when the next two begin,
        // even ones end 10 ms before the next. Most are on key 57, so note 2 strikes it at 0.14 s
        // while note 1 holds it until 0.27 s. Every third varies between 55 and 58.
        for (int i = 0; i < 20; ++i)
            vNotes.push_back({ 0.07 * i, i % 2 ? 0.2 : 0.06, i % 3 ? 57 : 55 + i % 4 });
        // The last note begins at 19 * 0.07 = 1.33 s and ends at 1.53 s, which leaves almost a
        // second for the releases.
        const TSound out = PlayNotes(plugIn, vNotes, 2.5);
        CAPTURE(fMode);
        CAPTURE(fVoices);
        // The allowed bend grows with the level, but the level counts as at least 0.5, so that a
        // quiet result isn't held to an impossibly small limit. A straight fade over 128 frames
        // changes by 1 / 128, about 0.0078, per frame and fits in.
        CHECK(LargestBend(out[0]) < 0.012f * std::max(Peak(out[0]), 0.5f)); // a straight fade in 128 frames
        // Silence alone isn't enough: a voice that is still counted as used would go on costing
        // time and be missing for later notes.
        CHECK(plugIn->GetNumUsedVoices() == 0);
        CHECK(Peak(out[0], out[0].size() - 4800) < 1e-4f);
    }
}

TEST_CASE("Vela2: a phaser that is turned up fully rings out behind the last note")
{
    // The effect has to ring out alike whether full intensity was there from the start or is only
    // set after the key is up.
    for (const float fBefore : { 100.0f, 50.0f }) { // 50: it is only turned up behind the note
        CAPTURE(fBefore);
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, { { kModType, 2.0f }, { kModRate, 0.3f }, { kModIntensity, fBefore } });
        // The key goes up at 2.2 s, so the intensity is turned 50 ms into the release.
        PlayNotes(plugIn, { { 0.0, 2.2, 48 } }, 2.25);
        Turn(*plugIn, { { kModIntensity, 100.0f } });
        const TSound out = PlayNotes(plugIn, {}, 6.0);
        // Frames 57600 to 62400 are 1.2 to 1.3 s into the tail. It still has to be there, which
        // rules out an effect that is switched off along with the last voice.
        CHECK(Peak(out[0], 57600, 62400) > 1e-4f);
        CHECK(Peak(out[0], 4 * 48000) < 1e-5f); // so that its end isn't heard
        // Exactly zero from 5 s on: the tail has to come to an end and not go on shrinking
        // forever.
        CHECK(Peak(out[0], 5 * 48000) == 0.0f);
    }
}

// Renders the same chord with four block lengths and compares them with blocks of 512. The
// tolerance depends on how the length fits: 64 divides 512 evenly, while 500 and 37 don't, and may
// shift the moments at which settings are evaluated.
TEST_CASE("Vela2: sounds the same in blocks of any length")
{
    for (const TChanges& changes : { TChanges{},
                                     { { kFilterBlend, 0.3f }, { kDrive, 0.5f }, { kResonance2, 0.3f } },
                                     { { kPointSolo, 0.0f }, { kSustainSeg, 2.0f }, { kOscX, 1.0f }, { kOscY, 0.0f } },
                                     { { kModIntensity, 50.0f }, { kDistGain, 10.0f } } }) {
        const auto play = [&](long lBlock) {
            CTestPlugIn plugIn(new CEngineShell, 0);
            SetStartSound(*plugIn);
            // Lets each note begin alike. With oscillators that start anywhere, two renderings
            // would differ whatever the block length.
            plugIn->CtrlSetValue(kOscStart, 1.0f);
            Turn(*plugIn, changes);
            return PlayNotes(plugIn, { { 0.0, 2.0, 48 }, { 0.0, 2.0, 55 }, { 0.0, 2.0, 59 } }, 1.0, lBlock);
        };
        const TSound out = play(512);
        CHECK(Difference(out, play(64)) < 1e-6f);
        CHECK(Difference(out, play(500)) < 1e-3f);
        CHECK(Difference(out, play(37)) < 0.02f); // attacks follow the control blocks
    }
}

TEST_CASE("Vela2: a note after a chord sounds as one without")
{
    // Both runs spend the same 0.5 s before the note that is compared, with or without a chord in
    // it. Anything that runs on by itself therefore stands at the same place, and only what the
    // chord left behind can make a difference.
    const auto play = [](std::vector<TTestNote> const& vBefore) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 0.0f));
        // It is loud
        Turn(*plugIn, { { kOscStart, 1.0f }, { kFilterActivity, 1.0f }, { kTarget, 10.0f }, { kAmount, 1.0f } });
        PlayNotes(plugIn, vBefore, 0.5);
        return PlayNotes(plugIn, { { 0.0, 2.0, 57 } }, 1.5);
    };
    const TSound after = play({ { 0.0, 0.1, 48 }, { 0.0, 0.1, 52 }, { 0.0, 0.1, 55 }, { 0.0, 0.1, 59 } });
    CHECK(Difference(after, play({})) < 1e-4f);
}

// In tune with each other, oscillators and stacked voices are only as loud as they are together in phase
TEST_CASE("Vela2: notes are as loud after anything as when the song has just been loaded")
{
    const TChanges sineAndSecond = { { kOscOn, 0.0f },   { kOscOn + kOsc3, 0.0f }, { kOscX, 0.0f },
                                     { kCutoff1, 1.0f }, { kWave + kOsc2, 0.0f },  { kSineLevel, 1.0f } };
    TChanges synced = sineAndSecond;
    // Relies on the order of the list above: entry 4 is the wave of the second oscillator. An
    // entry put in before it would change another parameter here without an error.
    synced[4].second = 2.0f;
    for (const THistory& history : std::initializer_list<THistory>{
             { "the song was stopped often", {}, {}, 200 },
             { "an oscillator was off", {}, { { kOscOn + kOsc2, 0.0f } } },
             { "one was noise", {}, { { kWave + kOsc3, 1.0f } } },
             { "unison was off", { { kUnison, 1.0f } }, { { kUnison, 0.0f } } },
             { "it was monophonic", { { kUnison, 1.0f } }, { { kKeyboardMode, 1.0f } } },
             { "voices drifted apart", { { kUnison, 1.0f } }, { { kAnalog, 0.5f } } },
             { "the sine was off", sineAndSecond, { { kSineLevel, 0.0f } } },
             { "the sine was off, the first one on", sineAndSecond, { { kSineLevel, 0.0f }, { kOscOn, 1.0f } } },
             { "the second one keeps to the sine", synced, {} },
             { "it didn't keep to the sine", synced, { { kWave + kOsc2, 5.0f } } } }) {
        CAPTURE(history.m_aWhat);
        // Hands over a factory and not a plug-in, so that LevelChange can build new ones for its
        // comparison.
        CHECK(LevelChange([] { return new CEngineShell; }, history) < 0.1);
    }
}

// With a sustain of 0, the note has died away long before the key goes up at 1.5 s, while a key
// held for 10 ms goes up during the sound. The next note has to be the same after both.
TEST_CASE("Vela2: a key that is let go after its note has died away leaves nothing for the next one")
{
    const auto second = [](double dHeld) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 2.0f));
        Turn(*plugIn, { { kOscStart, 1.0f }, // each note begins alike
                        { kCutoff1, 0.3f },
                        { kSource, 3.0f }, // slowly opened by envelope 2
                        { kTarget, 14.0f },
                        { kAmount, 0.5f },
                        { kAttack, 500.0f },
                        { kAttackSoft, 500.0f },
                        { kSustain + kEnv3, 0.0f } });
        // Always 2 s long, so that the second note begins at the same time in both runs, whatever
        // dHeld is.
        PlayNotes(plugIn, { { 0.0, dHeld, 48 } }, 2.0);
        // 0.1 s is well inside the 500 ms attack of the envelope that opens the filter. An
        // envelope that didn't start from the bottom would be heard as a brighter beginning.
        return PlayNotes(plugIn, { { 0.0, 0.1, 48 } }, 0.1);
    };
    CHECK(Difference(second(1.5), second(0.01)) < 1e-4f);
}

TEST_CASE("Vela2: an LFO that follows the song is on the beat as soon as it is heard")
{
    const TChanges quarters{ { kLfo2Rate, -14.0f } }, route{ { kTarget, 21.0f } };
    // Plays one held note with the song running. What is in before counts from the start, what is
    // in during is turned after 0.64 s under the note.
    const auto play = [&](TChanges const& before, TChanges const& during) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 0.0f));
        Turn(*plugIn, { { kOscStart, 1.0f }, { kSource, 1.0f }, { kAmount, 0.5f } });
        Turn(*plugIn, before);
        plugIn.m_Transport.Play();
        PlayNotes(plugIn, { { 0.0, 9.0, 57 } }, 0.64); // neither a beat nor a bar
        Turn(*plugIn, during);
        // Left out of the comparison, as the change may need a moment to fade in.
        PlayNotes(plugIn, {}, 0.1);
        return PlayNotes(plugIn, {}, 0.5);
    };
    const TSound all = play({ quarters[0], route[0] }, {});
    // Here the LFO already follows the song but isn't heard until its route gets a target. In the
    // next line the route is there and the LFO starts to follow late. Both have to end up where
    // the LFO is when all was set from the start.
    CHECK(Difference(all, play(quarters, route)) < 0.01f);
    CHECK(Difference(all, play(route, quarters)) < 0.01f);
}

// Does something different before the song reaches position 5.0 each time, then plays the same
// note. An LFO that counted its own time since the last change or note would stand elsewhere and
// make the note louder or softer.
TEST_CASE("Vela2: an LFO of several bars stands where the song does, whatever came before")
{
    const auto play = [](auto&& before) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 0.0f));
        Turn(*plugIn, { { kOscStart, 1.0f },
                        { kLfo2Rate, -25.0f }, // four bars
                        { kSource, 1.0f },
                        { kTarget, 21.0f },
                        { kAmount, 0.5f } });
        plugIn.m_Transport.Play();
        PlayNotes(plugIn, { { 0.0, 0.1, 57 } }, 0.64);
        before(plugIn);
        // Brings all runs to the same song position, within a block of 64 frames, however long
        // before took. It must leave the transport running and without a cycle, or the position
        // doesn't get to 5.0 and the loop doesn't end.
        while (plugIn.m_Transport.Position() < 5.0)
            plugIn.Run(64);
        return PlayNotes(plugIn, { { 0.0, 1.0, 57 } }, 0.5);
    };
    const TSound plain = play([](CTestPlugIn&) {});
    // Turns a parameter away and back, with a note after each step, so that the settings end as
    // they began but the voices have worked with the other value in between.
    const auto turn = [](long lParam, float fThere, float fBack) {
        return [=](CTestPlugIn& plugIn) {
            for (float f : { fThere, fBack }) {
                plugIn->CtrlSetValue(lParam, f);
                PlayNotes(plugIn, { { 0.0, 0.31, 57 } }, 0.32); // it still rings
            }
        };
    };
    CHECK(Difference(plain, play([](CTestPlugIn& plugIn) { plugIn->Reset(); })) < 0.01f);
    CHECK(Difference(plain, play(turn(kLfo2Rate, -20.0f, -25.0f))) < 0.01f);
    CHECK(Difference(plain, play(turn(kVoices, 7.0f, 8.0f))) < 0.01f);
    CHECK(Difference(plain, play([](CTestPlugIn& plugIn) {
                         plugIn.m_Transport.Stop();
                         PlayNotes(plugIn, {}, 0.9);
                         plugIn.m_Transport.Play();
                     })) < 0.01f);
    // The cycle sends the song back from 1.5 to 0, so the position jumps while the LFO runs.
    // Setting both ends to 0 switches it off again, which the wait for 5.0 needs.
    CHECK(Difference(plain, play([](CTestPlugIn& plugIn) {
                         plugIn.m_Transport.SetCycle(0.0, 1.5);
                         PlayNotes(plugIn, {}, 1.0);
                         plugIn.m_Transport.SetCycle(0.0, 0.0);
                     })) < 0.01f);
}

// Controller 74 at 0 closes the filter. A change of the number of voices must keep it closed, and
// only Reset may open it.
TEST_CASE("Vela2: new voices leave controller 74 where the player has it, until a reset")
{
    CTestPlugIn plugIn(new CEngineShell, 0);
    // The downcast holds because the plug-in was built around a CEngineShell in the line before.
    static_cast<CEngineShell&>(*plugIn).m_pSynth->EnableFilter1CC74Modulation(true);
    CMidiEvent<ZeroExtension> event(0, 0xB0, 74, 0);
    plugIn->MidiEvent(&event);
    // Leaves out the first 4800 frames, 0.1 s, so that the attack doesn't count.
    const auto level = [&] { return Peak(PlayNotes(plugIn, { { 0.0, 9.0, 48 } }, 0.3)[0], 4800); };
    const float fDark = level();
    Turn(*plugIn, { { kVoices, 7.0f } });
    PlayNotes(plugIn, {}, 0.1);
    // Twice the level is allowed, but a filter that had opened would exceed it by far: after the
    // reset below, more than ten times is expected.
    CHECK(level() < 2.0f * fDark);
    plugIn->Reset();
    CHECK(level() > 10.0f * fDark);
}

TEST_CASE("Vela2: the fifth note of a chord is panned and modulated as the first one")
{
    // Gives the power of the right channel divided by that of the left, for a chord of iNotes keys
    // from 48 up in steps of three. The ratio doesn't depend on how loud the chord is, so one note
    // can be compared with eight.
    const auto balance = [](int iNotes) {
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, { { kVectorMode, 0.0f }, { kTarget, 11.0f }, { kAmount, 0.3f } });
        CMidiEvent<ZeroExtension> pan(0, 0xB0, 10, 96);
        plugIn->MidiEvent(&pan);
        std::vector<TTestNote> vNotes;
        for (int i = 0; i < iNotes; ++i)
            vNotes.push_back({ 0.0, 1.0, 48 + 3 * i });
        const TSound out = PlayNotes(plugIn, vNotes, 0.5);
        // The squares of many thousands of frames are summed in double, as a float sum would lose
        // the small ones.
        double adPower[2] = {};
        for (size_t c = 0; c < 2; ++c)
            for (float f : out[c])
                adPower[c] += double(f) * double(f);
        return adPower[1] / adPower[0];
    };
    // Pan 96 of 128 is 0.75 of the way to the right. Gains of 0.75 and 0.25 give a power ratio of
    // (0.75 / 0.25)^2 = 9.
    CHECK(balance(1) == doctest::Approx(9.0).epsilon(0.1)); // to three quarters of the way
    CHECK(balance(8) == doctest::Approx(balance(1)).epsilon(0.05));
}

TEST_CASE("Vela2: a note that is bent on a channel of its own is still modulated by its key")
{
    CTestPlugIn plugIn(new CEngineShell, 0);
    Turn(*plugIn, Alone(0, 0.0f));
    Turn(*plugIn, { { kMidiMonoMode, 0.0f }, { kSource, 6.0f }, { kTarget, 1.0f }, { kAmount, 1.0f } });
    // Both messages are on the second channel, and the bend comes first, so the note begins bent.
    // 80 * 128 = 10240 is 2048 above the middle, a quarter of the way up, and as that makes an
    // octave, the full range is 48 semitones.
    for (auto [iStatus, i1, i2] : { std::tuple(0xE1, 0, 80), { 0x91, 60, 100 } }) { // an octave up
        CMidiEvent<ZeroExtension> event(0, uint8_t(iStatus), i1, i2);
        plugIn->MidiEvent(&event);
    }
    // Key 60 is 261.63 Hz, and an octave higher is 523.25 Hz. The route to the pitch has to add
    // nothing for key 60. If it took the bent pitch for the key, the note would be off by far more
    // than 2 cents.
    CHECK(std::abs(CentsOff(PlayNotes(plugIn, {}, 0.5)[0], 0.1, 523.25, 48000.0)) < 2.0);
}

TEST_CASE("Vela2: points of the vector envelope come and go, and the times stay what they were")
{
    CTestPlugIn plugIn(new CEngineShell, 0);
    CVela2& synth = *static_cast<CEngineShell&>(*plugIn).m_pSynth;
    // The time of each point is counted from the point before it, so the list starts at point 1
    // and the sum is the length of the envelope.
    const auto times = [&] {
        std::vector<float> v;
        for (long i = 1; i <= synth.GetVecEnvEndSeg(); ++i)
            v.push_back(synth.m_atVecSegData[i].fTime);
        return v;
    };
    const auto text = [&](long lPoint) {
        char aValue[16], aUnit[16];
        CHECK(synth.GetVecEnvTimeString(lPoint, aValue, 16, aUnit, 16));
        return std::string(aValue) + aUnit;
    };
    Turn(*plugIn, { { kEndSeg, 3.0f }, { kSustainSeg, 3.0f } });
    for (long i = 1; i < 4; ++i)
        Turn(*plugIn, { { kSelectPoint, float(i) }, { kTime, 100.0f * float(i) } });
    CHECK(times() == std::vector{ 100.0f, 200.0f, 300.0f });
    // Splits the 200 ms between points 1 and 2 at a quarter: 50 ms to the new point and 150 ms
    // from there to the old one. The points behind move up by one, and the sustain point with
    // them, from 3 to 4.
    CHECK(synth.VecEnvInsertBreakpoint(1, 0.25f));
    CHECK(times() == std::vector{ 100.0f, 50.0f, 150.0f, 300.0f });
    CHECK(Value(*plugIn, kSustainSeg) == 4.0f);
    CHECK(Value(*plugIn, kSelectPoint) == 2.0f);
    CHECK(Value(*plugIn, kTime) == 50.0f); // though point 2 may have been selected before
    // Now the 50 ms are halved into 25 and 25. Deleting point 2 twice joins them again, first 25 +
    // 25 = 50, then 50 + 150 = 200.
    CHECK(synth.VecEnvInsertBreakpoint(1, 0.5f));
    CHECK(Value(*plugIn, kTime) == 25.0f);
    CHECK(synth.VecEnvDeleteBreakpoint(2));
    CHECK(synth.VecEnvDeleteBreakpoint(2));
    CHECK(times() == std::vector{ 100.0f, 200.0f, 300.0f });

    // Moving a point leaves those behind it in their places; it can't pass the next one
    Turn(*plugIn, { { kSelectPoint, 1.0f }, { kRelTime, 150.0f } });
    // Point 1 goes from 100 to 150 ms, and its follower gives up the same 50 ms, from 200 to 150,
    // so that it stays at 300 ms.
    CHECK(times() == std::vector{ 150.0f, 150.0f, 300.0f });
    // 900 ms would pass point 2, which is at 300 ms. Point 1 stops there and leaves a time of 0
    // between the two.
    Turn(*plugIn, { { kRelTime, 900.0f } });
    CHECK(times() == std::vector{ 300.0f, 0.0f, 300.0f });
    CHECK(Value(*plugIn, kTime) == 300.0f);

    // A loop of 600 ms in a second, and half as fast: what is heard becomes the times
    CHECK(text(0) == "---");
    Turn(*plugIn, { { kLoopMode, 1.0f }, { kLoopSmooth, 0.0f }, { kLoopRate, 1.0f }, { kTimeScale, 50.0f } });
    // With a loop rate, a time is shown as its share of the loop: 300 of 600 ms is 50.0%.
    CHECK(text(1) == "50.0%");
    Turn(*plugIn, { { kFixTimeScale, 1.0f } });
    // The 600 ms are stretched to the 1000 ms that are heard, so 300 becomes 300 * 1000 / 600 =
    // 500.
    CHECK(times() == std::vector{ 500.0f, 0.0f, 500.0f });
    CHECK(text(1) == "500ms");
    // The scale is now part of the times. If it stayed at 50, it would be applied twice.
    CHECK(Value(*plugIn, kTimeScale) == 100.0f);
}

TEST_CASE("Vela2: the vector envelope moves the levels in its times, in a loop too")
{
    CTestPlugIn plugIn(new CEngineShell, 0);
    // From oscillator 1 to silence and back, as the others are off
    Turn(*plugIn, { { kOscOn + 5, 0.0f },
                    { kOscOn + 10, 0.0f },
                    { kCutoff1, 1.0f },
                    { kPointSolo, 0.0f },
                    { kLoopMode, 1.0f },
                    { kLoopSmooth, 0.0f },
                    { kSustainSeg, 2.0f } });
    // Each tuple is a point and its place. The point is selected first, as the settings behind it
    // go to the selected one. The way is loud to silent in 200 ms and back in another 200 ms, so
    // the loop takes 400 ms.
    for (auto [fPoint, fX, fY] : { std::tuple(0.0f, 1.0f, 1.1547f), { 1.0f, 0.0f, 0.57735f }, { 2.0f, 1.0f, 1.1547f } })
        Turn(*plugIn, { { kSelectPoint, fPoint }, { kOscX, fX }, { kOscY, fY }, { kTime, 200.0f } });
    const TSound out = PlayNotes(plugIn, { { 0.0, 3.0, 69 } }, 1.5);
    // Looks at 10 ms, which hold more than four periods of 440 Hz, so the peak does reach the
    // crest of the wave.
    const auto level = [&](double dAt) { return Peak(out[0], size_t(dAt * 48000.0), size_t((dAt + 0.01) * 48000.0)); };
    // The silent point comes at 200, 600 and 1000 ms, in the middle of each window. 200 ms later
    // the level is full, and halfway, after 100 ms, it is half of that.
    for (double dAt : { 0.195, 0.595, 0.995 }) {
        CAPTURE(dAt);
        CHECK(level(dAt) < 0.05f * level(dAt + 0.2));
        CHECK(level(dAt + 0.1) == doctest::Approx(0.5f * level(dAt + 0.2)).epsilon(0.1));
    }
}

TEST_CASE("Vela2: a held note stays where it is while points of the vector envelope come and go")
{
    for (const bool bInserts : { false, true }) {
        CAPTURE(bInserts);
        CTestPlugIn plugIn(new CEngineShell, 0);
        CVela2& synth = *static_cast<CEngineShell&>(*plugIn).m_pSynth;
        // Loud at the sustain point alone, as the other oscillators are off
        Turn(*plugIn, { { kOscOn + 5, 0.0f },
                        { kOscOn + 10, 0.0f },
                        { kCutoff1, 1.0f },
                        { kPointSolo, 0.0f },
                        { kEndSeg, 5.0f },
                        { kSustainSeg, 3.0f } });
        // Point 3 alone is loud. If the note moved even briefly to a neighbour when points are
        // renumbered, its level would drop.
        for (long i = 0; i < 6; ++i)
            Turn(*plugIn, { { kSelectPoint, float(i) },
                            { kOscX, i == 3 ? 1.0f : 0.0f },
                            { kOscY, i == 3 ? 1.1547f : 0.57735f },
                            { kTime, 50.0f } });
        // The sustain point is reached after 3 * 50 = 150 ms. Measuring from frame 20000, about
        // 0.42 s, catches only the held level.
        const float fHeld = Peak(PlayNotes(plugIn, { { 0.0, 9.0, 69 } }, 0.5)[0], 20000);
        // Both edits happen before the sustain point, so its index changes from 3 to 4 or to 2
        // under the held note. doctest takes the expression apart at its operators, so the
        // conditional needs parentheses of its own.
        CHECK((bInserts ? synth.VecEnvInsertBreakpoint(1, 0.5f) : synth.VecEnvDeleteBreakpoint(1)));
        const TSound out = PlayNotes(plugIn, {}, 0.5);
        // Goes through the half second in steps of 10 ms, as a peak over the whole of it would
        // hide a short gap.
        for (size_t i = 0; i < 24000; i += 480)
            CHECK(Peak(out[0], i, i + 480) == doctest::Approx(fHeld).epsilon(0.05));
    }
}

// Compares a note whose settings were there from the start with one whose settings arrive on the
// very block it begins in. The older note keeps the synth busy, so that values computed for it
// could wrongly be used for the new one.
TEST_CASE("Vela2: what is automated on the beat counts for the note that begins there, while an older one rings")
{
    const struct
    {
        char m_aWhat[40];
        TChanges m_Sound, m_Change;
    } aCases[] = {
        { "how a route moves an attack",
          { { kAttackSoft + kEnv3, 100.0f }, { kAttack + kEnv3, 100.0f }, { kTarget, 36.0f }, { kSource, 7.0f } },
          { { kAmount, 1.0f } } },
        { "what moves it",
          { { kAttackSoft + kEnv3, 100.0f }, { kAttack + kEnv3, 100.0f }, { kTarget, 36.0f }, { kAmount, 1.0f } },
          { { kSource, 11.0f } } },
        { "the vector envelope's times",
          { { kPointSolo, 0.0f }, { kSelectPoint, 0.0f }, { kOscX, 0.0f }, { kSelectPoint, 1.0f }, { kTime, 3000.0f } },
          { { kTime, 20.0f } } },
        { "and its levels",
          { { kPointSolo, 0.0f }, { kSustainSeg, 2.0f }, { kSelectPoint, 1.0f }, { kOscX, 0.0f }, { kTime, 100.0f } },
          { { kOscX, 1.0f } } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        // The bool below is the index: 0 holds the peak with the change made early, 1 the one with
        // the change made on the beat.
        float afPeaks[2];
        for (const bool bAtOnce : { false, true }) {
            CTestPlugIn plugIn(new CEngineShell, 0);
            Turn(*plugIn, Alone(0, 2.0f));
            Turn(*plugIn, c.m_Sound);
            if (!bAtOnce)
                Turn(*plugIn, c.m_Change);
            // Velocity 1 keeps the older note too quiet to hide the new one. 0.5 s is 24000
            // frames, exactly 50 blocks of 480, so the change falls between two blocks.
            PlayNotes(plugIn, { { 0.0, 9.0, 36, 1 } }, 0.5, 480);
            if (bAtOnce)
                Turn(*plugIn, c.m_Change);
            // Measures from frame 3600, which is 75 to 100 ms into the note. An attack of 100 ms
            // is still rising there, so a change of its length shows in the level.
            afPeaks[bAtOnce] = Peak(PlayNotes(plugIn, { { 0.0, 9.0, 69, 127 } }, 0.1, 480)[0], 3600);
        }
        CHECK(afPeaks[1] == doctest::Approx(afPeaks[0]).epsilon(0.1));
    }
}

// A source that nobody listens to might not be computed. When its route is turned on late, it has
// to be where it would have been if the route had been on all along.
TEST_CASE("Vela2: a route that is turned on under a chord finds its source where it would have been")
{
    for (const float fSource : { 0.0f, 2.0f, 3.0f, 13.0f }) { // LFO 1, envelopes 1 and 2, the pad
        CAPTURE(fSource);
        // With 0.4 s the key goes up within the 1500 ms attack, with 2.5 s after attack and decay,
        // which take 1500 + 800 = 2300 ms.
        for (const double dHeld : { 0.4, 2.5 }) { // the latter: on in the release
            CAPTURE(dHeld);
            TSound aSounds[2];
            for (const bool bLate : { false, true }) {
                CTestPlugIn plugIn(new CEngineShell, 0);
                Turn(*plugIn, Alone(0, 2.0f));
                // The long release keeps the chord audible, as the measurement comes after the
                // keys are up.
                Turn(*plugIn, { { kCutoff1, 0.3f }, { kLfo1Rate, 0.3f }, { kRelease + kEnv3, 4000.0f } });
                for (long l : { long(kAttackSoft), long(kAttack), long(kEnv1AttackSoft), long(kEnv1Attack) })
                    Turn(*plugIn, { { l, 1500.0f } });
                Turn(*plugIn, { { kEnv1Mode, 1.0f }, { kDecay, 800.0f }, { kSustain, 0.5f }, { kRelease, 3000.0f } });
                Turn(*plugIn, { { kPointSolo, 0.0f }, { kVectorMode, 2.0f }, { kTime, 2000.0f }, { kPadX, 1.0f } });
                Turn(*plugIn, { { kTarget, 14.0f }, { kSource, fSource }, { kAmount, 0.5f }, { kRouteBypass, 1.0f } });
                // The reference run has its route on from the first frame. The same setting is
                // repeated for both later on, where it changes nothing for this one.
                if (!bLate)
                    Turn(*plugIn, { { kRouteBypass, 0.0f } });
                PlayNotes(plugIn, { { 0.0, dHeld, 48 }, { 0.0, dHeld, 55 } }, dHeld + 0.3);
                Turn(*plugIn, { { kRouteBypass, 0.0f } });
                // Not measured, to give the route that comes in a moment to settle.
                PlayNotes(plugIn, {}, 0.1);
                aSounds[bLate] = PlayNotes(plugIn, {}, 0.5);
            }
            // Compares the peaks of five windows of 0.1 s and not single frames, as the
            // oscillators may start in different phases in the two runs.
            for (size_t i = 0; i < 24000; i += 4800)
                CHECK(Peak(aSounds[1][0], i, i + 4800) ==
                      doctest::Approx(Peak(aSounds[0][0], i, i + 4800)).epsilon(0.05));
        }
    }
}

TEST_CASE("Vela2: a filter that comes in under a chord doesn't ring from the chord's beginning")
{
    // Two ways to bring in a filter that hasn't been heard so far: through the blend, or by
    // switching the filters on.
    for (const long lTurned : { long(kFilterBlend), long(kFilterActivity) }) {
        CAPTURE(lTurned);
        CTestPlugIn plugIn(new CEngineShell, 0);
        Turn(*plugIn, Alone(0, 2.0f));
        Turn(*plugIn, { { kFilterReset, 1.0f }, { kResonance1, 0.6f }, { kResonance2, 0.6f } });
        Turn(*plugIn, { { kCutoff1, 0.1f }, { kCutoff2, 0.1f }, { kFilterActivity, 1.0f } });
        // For the blend, the filters have to be active already, so that the blend is the only
        // thing that changes under the chord.
        if (lTurned == kFilterBlend)
            Turn(*plugIn, { { kFilterActivity, 0.0f } });
        const float fBefore = Peak(PlayNotes(plugIn, { { 0.0, 9.0, 48 } }, 2.0)[0], 48000);
        Turn(*plugIn, { { lTurned, 0.0f } });
        // With this much resonance, a filter that resumed from the state at the start of the note
        // would ring out loudly at once. Twice the former level is the limit.
        CHECK(Peak(PlayNotes(plugIn, {}, 0.1)[0]) < 2.0f * fBefore);
    }
}

// Reads back how the number of voices is limited by unison and keyboard mode, then randomizes over
// and over and checks that this number stays and that the sound doesn't run away.
TEST_CASE("Vela2: unison shares the voices, and chance leaves their number alone")
{
    CTestPlugIn plugIn(new CEngineShell, 0);
    const auto voices = [&] { return Value(*plugIn, kVoices); };
    Turn(*plugIn, { { kUnison, 1.0f } });
    CHECK(voices() == 4.0f);
    Turn(*plugIn, { { kVoices, 30.0f } });
    // 30 is more than this mode allows with unison and comes back as 16. In keyboard mode 1 it
    // comes back as 32.
    CHECK(voices() == 16.0f);
    Turn(*plugIn, { { kKeyboardMode, 1.0f } });
    CHECK(voices() == 32.0f);
    // Keyboard mode and unison are put back before the voices are set to 8, because both of them
    // change that number.
    Turn(*plugIn, { { kKeyboardMode, 0.0f }, { kUnison, 0.0f }, { kVoices, 8.0f }, { kRandomIntensity, 100.0f } });
    // 30 rounds of 18 groups on the same plug-in, so the random settings pile up and meet in
    // combinations that a fresh sound wouldn't have.
    for (int i = 0; i < 30; ++i)
        for (float fGroup = 0.0f; fGroup < 18.0f; ++fGroup) {
            Turn(*plugIn, { { kRandomGroup, fGroup }, { kRandomize, 1.0f } });
            CHECK(voices() == 8.0f);
            // kRandomize acts as a button: setting it to 1 triggers the change, and it goes back
            // to 0 by itself.
            CHECK(Value(*plugIn, kRandomize) == 0.0f);
            const TSound out = PlayNotes(plugIn, { { 0.0, 0.01, 50 } }, 0.02);
            CHECK(Peak(out) < 100.0f);
        }
}

TEST_CASE("Vela2: chance moves the points of a vector envelope that was off")
{
    for (float fGroup : { 10.0f, 11.0f, 12.0f, 15.0f, 16.0f }) {
        CAPTURE(fGroup);
        CTestPlugIn plugIn(new CEngineShell, 0);
        CVela2::TVectorSegData const* const p = static_cast<CEngineShell&>(*plugIn).m_pSynth->m_atVecSegData;
        // Copies the four coordinates of the first three points. The lambda holds only the pointer
        // into the synth, so each call sees the current values.
        const auto places = [=] {
            std::vector<float> v;
            for (long i = 0; i < 3; ++i)
                v.insert(v.end(), { p[i].fX, p[i].fY, p[i].fPadX, p[i].fPadY });
            return v;
        };
        Turn(*plugIn, { { kVectorMode, 0.0f }, { kRandomIntensity, 100.0f }, { kRandomGroup, fGroup } });
        const auto vBefore = places();
        Turn(*plugIn, { { kRandomize, 1.0f } });
        CHECK(places() != vBefore);
    }
}

// Checks both directions: a chosen target limits the sources, and a chosen source limits the
// targets.
TEST_CASE("Vela2: menus of a route offer what can follow one another")
{
    CTestPlugIn plugIn(new CEngineShell(true), 0);
    const auto isOffered = [&](long lParam, long lEntry) {
        return plugIn->GetController(int(lParam))->GetFaderPosEnabled(lEntry);
    };
    Turn(*plugIn, { { kTarget, 23.0f } }); // the rate of LFO 1: envelopes fit, that LFO doesn't
    CHECK(isOffered(kSource, 2));
    CHECK(!isOffered(kSource, 0));
    CHECK(!isOffered(kVia, 15));
    // The target is cleared first, so that only the source decides which targets are offered.
    Turn(*plugIn, { { kTarget, 0.0f }, { kSource, 2.0f } });
    CHECK(isOffered(kTarget, 23));
    CHECK(!isOffered(kTarget, 35)); // an envelope's attack is set as the note starts
    CHECK(!isOffered(kTarget, 41)); // stereo has no diversity
}

// Lets two notes settle for 2.5 s, turns one thing and compares with a run in which nothing was
// turned. Values that are kept while a note is at rest must be computed anew as soon as something
// they depend on changes.
TEST_CASE("Vela2: whatever is turned under a note that has come to rest is heard")
{
    // A negative lParam turns nothing and gives the reference, 0 stands for the pitch bend, and
    // anything above is set as a parameter.
    const auto play = [](long lParam, float fValue) {
        // The same seed for every run, so that a difference between two of them comes from what
        // was turned and not from chance.
        SeedPlatformRandom32(1);
        CTestPlugIn plugIn(new CEngineShell, 0);
        SetStartSound(*plugIn);
        PlayNotes(plugIn, { { 0.0, 9.0, 45 }, { 0.0, 9.0, 52 } }, 2.5, 64);
        // The temporary event lives until the end of the full expression, so it is there for the
        // whole call. It carries the current position, as the plug-in has already run for 2.5 s.
        if (lParam == 0) // the bender
            plugIn->MidiEvent(std::make_unique<CMidiEvent<ZeroExtension>>(plugIn.m_lPosition, 0xE0, 0, 100).get());
        else if (lParam > 0)
            plugIn->CtrlSetValue(lParam, fValue);
        // Gives the change 0.2 s to take effect before the 0.1 s that are compared.
        PlayNotes(plugIn, {}, 0.2, 64);
        return PlayNotes(plugIn, {}, 0.1, 64)[0];
    };
    const std::vector<float> vBefore = play(-1, 0.0f);
    for (auto [lParam, fValue] : { std::pair(0L, 0.0f),
                                   { kSustain + kEnv3, 0.3f },
                                   { kSustain, 1.0f },
                                   { kSemitone + kOsc2, 7.0f },
                                   { kDetune + kOsc3, 40.0f },
                                   { kOscX, 0.0f },
                                   { kCutoff1, 0.1f },
                                   { kAmount + 6 * kPerRoute, 0.0f },
                                   { kTarget + 6 * kPerRoute, 1.0f } }) {
        CAPTURE(lParam);
        const std::vector<float> vAfter = play(lParam, fValue);
        float fMost = 0.0f;
        // Takes the largest difference of any frame. Both vectors have the same length, as play
        // always renders the same time.
        for (size_t i = 0; i < vAfter.size(); ++i)
            fMost = std::max(fMost, std::abs(vAfter[i] - vBefore[i]));
        CHECK(fMost > 0.01f);
    }
}
