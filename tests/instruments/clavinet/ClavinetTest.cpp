/*
 * Plays short phrases through a clavinet plug-in, its simplified variant and an electric piano,
 * then checks the sound or the parameters that come out. A case builds a new CTestPlugIn around a
 * factory's shell, sets parameters, lets PlayNotes run it for some seconds and measures pitch,
 * level or difference. Further PlayNotes calls on the same instance go on where the last one
 * ended, so a note that outlasts one call is still held in the next. Events sent by hand carry the
 * current position as their time and have to be sent before the PlayNotes call that is to hear
 * them. Settings are loaded as raw bytes, which lets cases alter single values first.
 */
#include "../../effects/OldSetting.h"
#include "../Player.h"
#include "instruments/clavinet/ClavinetParams.h"
#include "synth/Synth.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCClavinetShell();
CPlugInShell* NewInstanceCClavinetShell_30();
CPlugInShell* NewInstanceCMarlinShell();

using namespace ClavinetParam;

// Mean power of the first channel over 0.1 s from dFrom, in dB. A sine with a peak of 1 has a mean
// square of 0.5 and gives about -3 dB. There is no bounds check: the sound must last at least
// dFrom + 0.1 s, and dFs must be the rate it was played at.
static float LoudnessAt(const TSound& sound, double dFrom, double dFs)
{
    double dSum = 0.0;
    // 4800 samples at 48 kHz, 9600 at 96 kHz: the window keeps its length in time, so levels at
    // different rates compare.
    const long n = long(0.1 * dFs);
    for (long i = 0; i < n; ++i)
        dSum += double(sound[0][size_t(long(dFrom * dFs) + i)]) * double(sound[0][size_t(long(dFrom * dFs) + i)]);
    // The small addend makes digital silence -200 dB, so that the logarithm never sees zero and
    // comparisons with a threshold still work.
    return float(10.0 * std::log10(dSum / double(n) + 1e-20));
}

TEST_CASE("Clavinet: strings are in tune, an octave down, and end with their key")
{
    // The rates, models and keys multiply to 18 instances, and the captured values tell which one
    // failed.
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fModel : { 0.0f, 3.0f, 11.0f })
            for (int iKey : { 45, 62, 86 }) {
                CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, fFs);
                plugIn->CtrlSetValue(kModel, fModel);
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, iKey } }, 2.0);
                CAPTURE(fFs);
                CAPTURE(fModel);
                CAPTURE(iKey);
                // Key 81 stands for 440 Hz here, not the usual 69, which puts the strings an
                // octave down: key 45 is expected at 440 * 2^-3 = 55 Hz, key 62 near 146.8 Hz and
                // key 86 near 587.3 Hz.
                CHECK(std::abs(CentsOff(out[0], 0.4, 440.0 * std::exp2((iKey - 81) / 12.0), double(fFs))) < 2.0);
                // At 0.8 s the key is still down, as it is let go at 1.0 s. The next check looks
                // 0.8 s behind the release, where the string has to be quiet.
                CHECK(LoudnessAt(out, 0.8, double(fFs)) > -60.0f);
                CHECK(LoudnessAt(out, 1.8, double(fFs)) < -70.0f);
            }
}

TEST_CASE("Clavinet: with more tension loud notes go as sharp at every rate")
{
    double dAt48 = 0.0;
    for (const float fFs : { 48000.0f, 96000.0f, 192000.0f }) {
        CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, fFs);
        plugIn->CtrlSetValue(kTensionMod, 0.5f);
        const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, 69 } }, 0.5);
        // Key 69 is 220 Hz by the same octave shift, so whatever the tension adds shows up as
        // positive cents.
        const double dCents = CentsOff(out[0], 0.1, 220.0, double(fFs));
        // The first rate in the list sets the reference, and later ones leave it alone because it
        // is positive by then. Moving 48000 from the front would change what the others are
        // compared with.
        dAt48 = dAt48 > 0.0 ? dAt48 : dCents;
        CAPTURE(fFs);
        CHECK(dCents > 5.0);
        // doctest scales the tolerance by 1 plus the larger value: at 10 cents, 0.2 * 11 allows
        // 2.2 cents either way.
        CHECK(dCents == doctest::Approx(dAt48).epsilon(0.2));
    }
}

TEST_CASE("Clavinet: every model's lowest strings sound")
{
    // Models count from 0 to 13. By the tuning in the first case key 28 lies near 20.6 Hz, so the
    // window holds about two periods.
    for (int iModel = 0; iModel < 14; ++iModel) {
        CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
        plugIn->CtrlSetValue(kModel, float(iModel));
        CAPTURE(iModel);
        CHECK(LoudnessAt(PlayNotes(plugIn, { { 0.0, 0.5, 28 } }, 0.5), 0.3, 48000.0) > -45.0f);
    }
}

TEST_CASE("Clavinet: the damper mutes sounding strings")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    // Plays the same note from a reset plug-in and measures while the key is still down, so
    // neither an earlier note nor the release takes part. It relies on Reset leaving the damper
    // parameter as it was set, or the second call would measure an open string again.
    const auto held = [&] {
        plugIn->Reset();
        return LoudnessAt(PlayNotes(plugIn, { { 0.0, 1.0, 57 } }, 0.9), 0.7, 48000.0);
    };
    const float fOpen = held();
    plugIn->CtrlSetValue(kDamper, 1.0f);
    // 15 dB less is under a fifth of the amplitude.
    CHECK(held() < fOpen - 15.0f);
}

TEST_CASE("Clavinet: the pickup switches and their mode show the same")
{
    // The mode holds the two switches as bits: AB counts 1 and CD counts 2. Both on is 3, taking
    // AB away leaves 2, and setting the mode to 1 turns AB on and CD off. A change on either side
    // has to update the other.
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    CHECK(plugIn->CtrlValue(kPickupMode) == 3.0f);
    plugIn->CtrlSetValue(kPickupAB, 0.0f);
    CHECK(plugIn->CtrlValue(kPickupMode) == 2.0f);
    plugIn->CtrlSetValue(kPickupMode, 1.0f);
    CHECK(plugIn->CtrlValue(kPickupAB) == 1.0f);
    CHECK(plugIn->CtrlValue(kPickupCD) == 0.0f);
}

TEST_CASE("Clavinet: first settings come in the current order")
{
    // Builds a setting of 50 values in the older order, loads it, and compares parameters by their
    // current index. Old values may be translated on the way: -1 in place 36 comes back as kWahOn
    // 0, and -1 in place 22 as a release of 0.54.
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    std::vector<float> vOld(50);
    vOld[10] = 12; // Dulcitone
    vOld[22] = -1; // release
    vOld[24] = 2;
    vOld[31] = 1;
    vOld[35] = 2;
    vOld[36] = -1; // no wah
    vOld[40] = 10;
    vOld[46] = 5;
    vOld[47] = 0.7f;
    vOld[48] = 1;
    std::vector<char> v = Setting(*plugIn.m_pPlugIn, vOld);
    // Byte 4 is the low byte of the header's version field.
    v[4] = 3; // the version
    REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    static constexpr std::pair<long, float> kExpected[] = {
        { kModel, 12 }, { kVelocityCurve, 0.7f }, { kRelease, 0.54f }, { kPickupMode, 2 },
        { kPickupAB, 0 }, { kPickupCD, 1 }, { kBrilliant, 1 }, { kOrder, 538 },
        { kCompRatio, 5 }, { kDistGain, 10 }, { kModMode, 1 }, { kWahOn, 0 },
        { kDistOn, 1 }, { kCompOn, 1 }, { kModOn, 1 }, { kWahMode, 6 },
    };
    for (const auto& [lIndex, fValue] : kExpected) {
        CAPTURE(lIndex);
        // With doctest's tolerance of 0.01 * (1 + value) small values are held tightly, but 538
        // could be off by about 5. The last check of this case asks for that value exactly.
        CHECK(plugIn->CtrlValue(lIndex) == doctest::Approx(fValue).epsilon(0.01));
    }
    // Twenty bytes are five floats, which leaves 45 values.
    v.resize(v.size() - 20); // fewer values than there ever were
    const uint32_t auShort[] = { uint32_t(v.size()), 3, uint32_t(vOld.size() - 5) };
    // Size at byte 0 and count at byte 8 are made to agree with the shortened data, so the refusal
    // is about the number of values and not about a header that contradicts itself.
    std::memcpy(v.data(), auShort, 4);
    std::memcpy(v.data() + 8, auShort + 2, 4);
    CHECK(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) != 0);
    // A refused setting must leave the parameters of the one loaded before.
    CHECK(plugIn->CtrlValue(kOrder) == 538.0f);
}

TEST_CASE("Clavinet: a patch leaves the player's pedals")
{
    // Parameter 47 assigns a controller and stands at 4 in a new instance. Loading with kLoadSound
    // spares that assignment, while the damper's own value still comes from the patch. Loading the
    // same bytes with no flag brings the assignment back to 4.
    constexpr long kWahController = 47;
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    std::vector<char> v = SettingOf(*plugIn);
    plugIn->CtrlSetValue(kWahController, 11.0f);
    plugIn->CtrlSetValue(kDamper, 0.5f);
    REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), CPlugInShell::kLoadSound, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kWahController) == 11.0f);
    CHECK(plugIn->CtrlValue(kDamper) == 0.0f);
    REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kWahController) == 4.0f);
}

TEST_CASE("Clavinet: an effect that is switched on again has forgotten what it heard before")
{
    // These local names hide those of the ClavinetParam namespace within this case. Numbers that
    // aren't written follow on, so kIntensity is 54.
    enum : long { kModMode = 53, kIntensity, kBypass = 56, kModOn = 60 };
    for (float fMode : { 1.0f, 2.0f })
        for (long lSwitch : { long(kModOn), long(kBypass), long(kModMode) }) {
            CAPTURE(fMode);
            CAPTURE(lSwitch);
            CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
            plugIn->CtrlSetValue(kModMode, fMode);
            plugIn->CtrlSetValue(kIntensity, 100.0f);
            plugIn->CtrlSetValue(kModOn, 1.0f);
            // Loud notes fill the effect, and both end just before the call does.
            PlayNotes(plugIn, { { 0.0, 0.19, 45, 127 }, { 0.0, 0.19, 52, 127 } }, 0.2);
            const float fOn = plugIn->CtrlValue(lSwitch);
            // The mode switches to its other value, 3 - 1 = 2 or 3 - 2 = 1, and the other two
            // parameters flip between 0 and 1. Taking 1 - fOn works whichever way a switch stands,
            // which matters as bypass and on have opposite senses.
            plugIn->CtrlSetValue(lSwitch, lSwitch == kModMode ? 3.0f - fMode : 1.0f - fOn);
            // Four seconds without notes let the strings die away, so what is heard after
            // switching back can only have been kept by the effect.
            PlayNotes(plugIn, {}, 4.0);
            plugIn->CtrlSetValue(lSwitch, fOn);
            CHECK(Peak(PlayNotes(plugIn, { { 0.0, 0.1, 28, 1 } }, 0.018)) < 1e-3f); // the string itself is later
        }
}

TEST_CASE("Clavinet: the phaser ends with the phrase")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell());
    for (auto [lIndex, f] : { std::pair(long(kModMode), 3.0f), { kModIntensity, 100.0f }, { kModOn, 1.0f } })
        plugIn->CtrlSetValue(lIndex, f);
    const TSound out = PlayNotes(plugIn, { { 0.0, 0.3, 48 }, { 0.3, 0.3, 52 }, { 0.6, 0.3, 55 } }, 2.5);
    // The last note ends at 0.9 s, so this looks a full second later.
    CHECK(LoudnessAt(out, 1.9, 48000.0) < -60.0f);
}

TEST_CASE("Clavinet: a melody that is played legato from now on is struck, whatever was let go before")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell_30());
    // Keys 64 and 67 are meant to last 9 s and are still down when this call returns, while key 60
    // has just been let go at 0.95 s.
    PlayNotes(plugIn, { { 0.0, 0.95, 60 }, { 0.0, 9.0, 64 }, { 0.0, 9.0, 67 } }, 1.0);
    plugIn->CtrlSetValue(kVoices, 0.0f);
    // The new key arrives while others are held. If it merely took over a sounding string it would
    // lack the attack and fall well below the fresh instance, which plays the same note with no
    // past.
    const float fNow = LoudnessAt(PlayNotes(plugIn, { { 0.0, 0.2, 72 } }, 0.2), 0.05, 48000.0);
    CTestPlugIn fresh(NewInstanceCClavinetShell_30());
    CHECK(fNow > LoudnessAt(PlayNotes(fresh, { { 0.0, 0.2, 72 } }, 0.2), 0.05, 48000.0) - 4.0f);
}

TEST_CASE("Clavinet: a chord rings on under the pedal, however often another key is struck")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    CMidiEvent<ZeroExtension> pedal(0, 0xB0, 64, 127);
    // Controller 64 is the sustain pedal. It goes down before the first note, so the chord rings
    // on after its keys are let go at 0.1 s.
    plugIn->MidiEvent(&pedal);
    std::vector<TTestNote> vNotes = { { 0.0, 0.1, 55 }, { 0.0, 0.1, 64 } };
    // Sixteen strikes from 0.2 s to 0.95 s. If each one kept a voice of its own under the pedal,
    // they could push the chord out.
    for (int i = 0; i < 16; ++i)
        vNotes.push_back({ 0.2 + 0.05 * i, 0.03, 79 });
    const TSound out = PlayNotes(plugIn, vNotes, 1.5);
    // Measures the last 0.4 s, from sample 52800 (1.1 s) to 72000, at the fundamentals of the
    // chord, about 98 and 165 Hz. The repeated key 79 lies at 392 Hz and doesn't stand in for
    // them.
    for (const int iKey : { 55, 64 })
        CHECK(std::abs(Partial(out[0].data() + 52800, 19200, 440.0 * std::exp2((iKey - 81) / 12.0) / 48000.0)) > 1e-4);
}

TEST_CASE("Clavinet: a soft key is soft right behind a loud one")
{
    // With channels of their own another key takes the channel's string. The pedal goes down with the soft key.
    for (const auto& [bOwnChannels, bPedal] : { std::pair(false, false), { true, false }, { false, true } }) {
        CAPTURE(bOwnChannels);
        CAPTURE(bPedal);
        // Strikes a key with the given velocity, follows it a quarter of a second later with a
        // soft one and returns the level 0.1 s into that. Without own channels the same key is let
        // go and struck again. With them key 55 stays down and key 58 on the same channel takes
        // over.
        const auto level = [=](int iVelocityBefore) {
            CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
            plugIn.Run(512);
            if (bOwnChannels)
                static_cast<CSynth&>(*plugIn->GetMIDIDetuneTarget()).SetBaseChannel(0);
            plugIn.Note(plugIn.m_lPosition, 55, iVelocityBefore, 2);
            PlayNotes(plugIn, {}, 0.25);
            if (!bOwnChannels)
                plugIn.Note(plugIn.m_lPosition, 55, 0, 2);
            CMidiEvent<ZeroExtension> pedal(plugIn.m_lPosition, 0xB0, 64, bPedal ? 127 : 0);
            plugIn->MidiEvent(&pedal);
            plugIn.Note(plugIn.m_lPosition, bOwnChannels ? 58 : 55, 25, 2);
            return LoudnessAt(PlayNotes(plugIn, {}, 0.3), 0.1, 48000.0);
        };
        // The two calls differ in the first velocity alone, so the loud note may add no more than
        // 3 dB to the soft one.
        CHECK(level(120) < level(25) + 3.0f);
    }
}

TEST_CASE("Clavinet: a key that is struck while its channel is bent sounds bent")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    plugIn.Run(512);
    auto& synth = static_cast<CSynth&>(*plugIn->GetMIDIDetuneTarget());
    synth.SetBaseChannel(0);
    synth.m_fChannelBendRange = 24.0f;
    // The high data byte of 80 gives 80 * 128 = 10240, which is 2048 above the centre of 8192, or
    // a quarter. Of 24 semitones that makes 6. Key 57 sounds an octave down at 45, and bent at 51,
    // near 155.6 Hz. The bend has to arrive before the note.
    CMidiEvent<ZeroExtension> bend(plugIn.m_lPosition, 0xE1, 0, 80); // up by a quarter of the range
    plugIn->MidiEvent(&bend);
    plugIn.Note(plugIn.m_lPosition, 57, 100, 1);
    CHECK(std::abs(CentsOff(PlayNotes(plugIn, {}, 0.7)[0], 0.3, 440.0 * std::exp2((51 - 69) / 12.0), 48000.0)) < 3.0);
}

TEST_CASE("Clavinet: with one output everything comes from the middle")
{
    // Layout 0 has one output and layout 1 two. A high key with full key stereo and the pan at its
    // end would be far off the middle in stereo, yet through one output it has to match a centred
    // note's first channel.
    const auto play = [](long lLayout, float fStereo, int iPan) {
        CTestPlugIn plugIn(NewInstanceCClavinetShell(), lLayout, 48000.0f);
        plugIn->CtrlSetValue(kBrilliance, -1.0f); // no noise
        plugIn->CtrlSetValue(kKeyStereo, fStereo);
        CMidiEvent<ZeroExtension> pan(0, 0xB0, 10, iPan);
        plugIn->MidiEvent(&pan);
        return LoudnessAt(PlayNotes(plugIn, { { 0.0, 0.5, 90 } }, 0.5), 0.1, 48000.0);
    };
    CHECK(play(0, 1.0f, 127) == doctest::Approx(play(1, 0.0f, 64)).epsilon(0.01));
}

TEST_CASE("Clavinet: a value that a setting leaves out keeps its parameter")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    std::vector<char> v = SettingOf(*plugIn);
    // Address of value i: values are floats of 4 bytes right behind the header. They are copied
    // with memcpy because the buffer holds plain chars.
    const auto at = [&](int i) { return v.data() + sizeof(tSetHeader) + 4 * i; };
    for (int i : { 0, 45, 63 }) { // belong to no parameter
        float f;
        std::memcpy(&f, at(i), 4);
        CHECK(f == 1e30f);
    }
    // 1e30 marks a value as left out. The comparison above can be exact as both sides are the same
    // float.
    const float fNone = 1e30f;
    for (int i : { int(kLevel), int(kTune), int(kRelease) })
        std::memcpy(at(i), &fNone, 4);
    plugIn->CtrlSetValue(kLevel, -6.0f);
    plugIn->CtrlSetValue(kTune, 12.0f);
    // The model isn't marked, so it has to return from 3 to the saved 0, which proves that the
    // setting was really read.
    plugIn->CtrlSetValue(kModel, 3.0f);
    REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kLevel) == doctest::Approx(-6.0f));
    CHECK(plugIn->CtrlValue(kTune) == doctest::Approx(12.0f));
    CHECK(plugIn->CtrlValue(kModel) == 0.0f);

    tSetHeader header; // a setting without any value
    std::memcpy(&header, v.data(), sizeof header);
    header.size = sizeof header;
    header.count = 0;
    CHECK(plugIn->SetSettings(&header, long(sizeof header), 0, nullptr) == 0);
}

TEST_CASE("Simplified clavinet: settings of another sound are refused")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell_30(), 1, 48000.0f);
    const std::vector<char> vOwn = SettingOf(*plugIn);
    // Raises the given values by 1 over the plug-in's present ones in a copy of its own setting,
    // and tells whether that is accepted. Two differences pass and six that count don't, so the
    // limit lies somewhere between.
    const auto load = [&](std::initializer_list<int> changed) {
        std::vector<char> v = vOwn;
        for (int i : changed) {
            const float f = plugIn->CtrlValue(i) + 1.0f;
            std::memcpy(v.data() + sizeof(tSetHeader) + 4 * i, &f, 4);
        }
        return plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0;
    };
    CHECK(load({}));
    CHECK(load({ kTune, kWarmth }));
    CHECK(load({ kWahRange, kModMode, kModRate, kWahMode, kTune, kWarmth })); // the first four don't count
    CHECK(!load({ kTune, kWarmth, kStretch, kShape, kBrilliance, kClick }));
}

TEST_CASE("Clavinet and electric piano: a synced phaser that has rested is where the song is")
{
    using TSettings = std::vector<std::pair<long, float>>;
    const struct
    {
        // The second instrument's parameters are given by number, in the same order as the named
        // ones of the first.
        CPlugInShell* (*m_pFactory)();
        TSettings m_vSettings; // sync, then a cycle in each bar, on, intensity
    } kCases[] = { { NewInstanceCClavinetShell,
                     { { kModSync, 1 }, { kModRate, 1 }, { kModOn, 1 }, { kModIntensity, 100 } } },
                   { NewInstanceCMarlinShell, { { 37, 1 }, { 16, 1 }, { 33, 1 }, { 17, 80 } } } };
    for (auto const& c : kCases) {
        CTestPlugIn plugIn(c.m_pFactory(), 1, 48000.0f);
        for (const auto& [lIndex, fValue] : c.m_vSettings)
            plugIn->CtrlSetValue(lIndex, fValue);
        plugIn.m_Transport.Play();
        // The notes are 4 s apart, two bars of 2 s, so a phaser with one cycle per bar is at the
        // same phase for both. It rests in the long gap and must still come back where a running
        // one would be.
        const TSound sound = PlayNotes(plugIn, { { 0.5, 0.3, 57 }, { 4.5, 0.3, 57 } }, 5.0); // two bars apart
        // Three windows shifted by 20 ms compare the course of the sweep and not just one level.
        for (double dAfter : { 0.0, 0.02, 0.04 })
            CHECK(std::abs(LoudnessAt(sound, 0.5 + dAfter, 48000.0) - LoudnessAt(sound, 4.5 + dAfter, 48000.0)) < 0.4f);
    }
}

TEST_CASE("Clavinet: a synced sweep turns on the beat")
{
    for (float fMode : { 1.0f, 2.0f }) {
        CAPTURE(fMode);
        const auto play = [&](double dQuarters) {
            CTestPlugIn plugIn(NewInstanceCClavinetShell(), 0, 48000.0f);
            for (auto [i, f] : { std::pair(int(kModMode), fMode),
                                 { int(kModSync), 1.0f },
                                 { int(kModRate), 32.0f }, // bars, so that it hardly moves within a note
                                 { int(kModOn), 1.0f },
                                 { int(kModIntensity), 100.0f } })
                plugIn->CtrlSetValue(i, f);
            plugIn.m_Transport.Play();
            plugIn.m_Transport.JumpTo(dQuarters);
            return PlayNotes(plugIn, { { 0.0, 0.2, 57 } }, 0.2);
        };
        // A sweep of 32 bars takes 128 quarters. Positions 16 and 112 are each 16 away from its
        // turning point at 0 or 128, so a sweep that turns on the beat has the same value at both.
        const TSound sound = play(16.0);
        CHECK(Difference(sound, play(128.0 - 16.0)) < Peak(sound)); // as far from the turn, on its other side
    }
}

TEST_CASE("Clavinet and electric piano: notes sound the same in blocks of any length")
{
    for (CPlugInShell* (*pFactory)() : { NewInstanceCClavinetShell, NewInstanceCMarlinShell }) {
        const auto play = [&](long lBlock) {
            CTestPlugIn plugIn(pFactory(), 1, 48000.0f);
            if (pFactory == NewInstanceCClavinetShell) {
                plugIn->CtrlSetValue(kBrilliance, -1.0f); // no noise
                plugIn->CtrlSetValue(kTensionMod, 0.9f);
            }
            // 0.1037 s is sample 4977.6 and falls inside a block at all the tested lengths. The
            // three notes also overlap, so one starts while others sound.
            return PlayNotes(plugIn, { { 0.01, 0.3, 57 }, { 0.1037, 0.3, 69, 127 }, { 0.2, 0.3, 73 } }, 0.7, lBlock)[0];
        };
        const std::vector<float> v = play(512);
        for (long lBlock : { 32, 64, 100, 500 }) {
            CAPTURE(lBlock);
            CHECK(Difference(play(lBlock), v) < 1e-4f);
        }
    }
}

// Sends a controller on the first channel at the present position, so it takes effect with the
// next audio that is played.
static void Control(CTestPlugIn& plugIn, int iController, int iValue)
{
    CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, 0xB0, iController, iValue);
    plugIn->MidiEvent(&event);
}

TEST_CASE("Clavinet and electric piano: a song that is loaded keeps its knobs, whatever the one before assigned")
{
    enum : long { kTremoloDepth = 20, kMidiMode = 30 };
    const struct
    {
        CPlugInShell* (*m_pNew)();
        long m_lAssignment, m_lKnob;
        float m_fOther, m_fKnob; // an assignment without the wheel
    } kCases[] = { { NewInstanceCClavinetShell, kDamperController, kDamper, 11.0f, 0.6f },
                   { NewInstanceCClavinetShell, kWahController, kPedal, 11.0f, 0.6f },
                   { NewInstanceCMarlinShell, kMidiMode, kTremoloDepth, 2.0f, 20.0f } };
    for (auto const& c : kCases) {
        CAPTURE(c.m_lKnob);
        CTestPlugIn song(c.m_pNew()), plugIn(c.m_pNew());
        // The assignment is set ahead of the knob in the song that will be saved.
        song->CtrlSetValue(c.m_lAssignment, c.m_fOther);
        song->CtrlSetValue(c.m_lKnob, c.m_fKnob);
        const std::vector<char> v = SettingOf(*song);
        // This assignment isn't on the wheel in a new instance, so it is put there first.
        // Otherwise moving the wheel below would prove nothing.
        if (c.m_lAssignment == kWahController)
            plugIn->CtrlSetValue(kWahController, 1.0f);
        PlayNotes(plugIn, { { 0.0, 0.1, 57 } }, 0.2);
        REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        // The wheel goes to its end after loading. If the assignment from before the load were
        // still at work, the knob would leave the song's value.
        Control(plugIn, 1, 127);
        PlayNotes(plugIn, {}, 0.1);
        CHECK(plugIn->CtrlValue(c.m_lKnob) == doctest::Approx(c.m_fKnob));
    }
}

TEST_CASE("Clavinet and electric piano: a note on the first beat of a loaded sound has that sound, and others ring on")
{
    using TSettings = std::vector<std::pair<long, float>>;
    const struct
    {
        CPlugInShell* (*m_pNew)();
        TSettings m_vBefore, m_vLoaded;
    } kCases[] = { { NewInstanceCClavinetShell, {}, { { kVelocityCurve, -0.75f }, { kTune, 30.0f } } },
                   { NewInstanceCClavinetShell, { { kVoices, 0.0f } }, { { kVelocityCurve, -0.75f } } },
                   { NewInstanceCMarlinShell, {}, { { 2, 20.0f }, { 4, 5.0f } } } }; // decay, bell
    for (auto const& c : kCases) {
        // Loads a song's setting into a plug-in that may already be playing, waits dPause, plays v
        // and measures 0.4 s in. The settings in m_vBefore go into both instances, so that loading
        // changes just those in m_vLoaded.
        const auto level = [&](double dPause, const std::vector<TTestNote>& vBefore, const std::vector<TTestNote>& v) {
            CTestPlugIn plugIn(c.m_pNew()), song(c.m_pNew());
            for (const auto& [lIndex, f] : c.m_vBefore) {
                plugIn->CtrlSetValue(lIndex, f);
                song->CtrlSetValue(lIndex, f);
            }
            for (const auto& [lIndex, f] : c.m_vLoaded)
                song->CtrlSetValue(lIndex, f);
            PlayNotes(plugIn, vBefore, 0.2);
            const std::vector<char> vSetting = SettingOf(*song);
            REQUIRE(plugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
            PlayNotes(plugIn, {}, dPause);
            return LoudnessAt(PlayNotes(plugIn, v, 0.6), 0.4, 48000.0);
        };
        CAPTURE(&c - kCases);
        // A note right behind the load has to be as loud as one that comes 0.1 s later, when the
        // new sound has surely settled.
        CHECK(std::abs(level(0.0, {}, { { 0.0, 0.9, 60 } }) - level(0.1, {}, { { 0.0, 0.9, 60 } })) < 0.5f);
        // Here the note began before the load, no other follows, and it must still sound
        // afterwards.
        CHECK(level(0.0, { { 0.0, 9.0, 40 } }, {}) > -50.0f);
    }
}

TEST_CASE("Clavinet: a pedal that moves with a note counts from its beginning")
{
    for (long lAssignment : { long(kDamperController), long(kWahController) }) {
        const auto attack = [=](bool bUsed) {
            CTestPlugIn plugIn(NewInstanceCClavinetShell());
            plugIn->CtrlSetValue(kBrilliance, -1.0f); // no noise
            plugIn->CtrlSetValue(kWahOn, 1.0f);
            plugIn->CtrlSetValue(lAssignment, 2.0f);
            plugIn.Run(512);
            Control(plugIn, 2, bUsed ? 127 : 0);
            PlayNotes(plugIn, { { 0.0, 0.1, 57 } }, 3.0);
            // The pedal goes back at the very moment the second note begins. A pedal value that
            // glides would still be on its way and colour the attack, which is compared with a run
            // where the pedal never moved.
            Control(plugIn, 2, 0);
            return LoudnessAt(PlayNotes(plugIn, { { 0.0, 0.2, 57, 30 } }, 0.2), 0.0, 48000.0);
        };
        CAPTURE(lAssignment);
        CHECK(std::abs(attack(true) - attack(false)) < 0.1f);
    }
}

TEST_CASE("Clavinet: a note stays where the player's pan was when it began")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell());
    Control(plugIn, 10, 10);
    PlayNotes(plugIn, { { 0.0, 9.0, 57 } }, 0.2);
    Control(plugIn, 10, 120);
    plugIn->CtrlSetValue(kDecay, 0.1f); // the strings take it while they sound
    const TSound sound = PlayNotes(plugIn, {}, 0.2);
    // The note began with the pan far left. Moving the pan and then updating the sounding strings
    // must not carry it to the right.
    CHECK(Peak(sound[0]) > 2.0f * Peak(sound[1]));
}

TEST_CASE("Clavinet: the end of a key's first note leaves its second one alone, which began under the pedal")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell());
    Control(plugIn, 64, 127);
    plugIn.Note(0, 55, 100);
    PlayNotes(plugIn, {}, 0.3);
    plugIn.Note(plugIn.m_lPosition, 55, 100);
    PlayNotes(plugIn, {}, 0.1);
    Control(plugIn, 64, 0);
    // Key 55 was struck twice and is let go once, so this release belongs to the first strike. The
    // second one is still held and has to sound half a second later.
    plugIn.Note(plugIn.m_lPosition, 55, 0);
    CHECK(LoudnessAt(PlayNotes(plugIn, {}, 0.5), 0.4, 48000.0) > -40.0f);
}
