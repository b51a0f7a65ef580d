/*
 * Plays the organ through a test host and judges it by its sound and by the values of its
 * parameters. The usual path is to create an instance, strip it with Bare, set parameters, render
 * with PlayNotes and measure the result with Level, Peak, CentsOff or LargestBend. An instance
 * keeps its state and its position between calls, so one PlayNotes goes on where the last one
 * stopped, and a call without notes just lets time pass. Settings are often followed by such a
 * pause, or by a block from Run, before a key goes down; where that pause is left out, the missing
 * time is what is being tested.
 */
#include "../Player.h"
#include "instruments/organ/OrganParams.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Collections.h"
#include <cstring>
#include <doctest/doctest.h>

using namespace organ;

// Both shells answer to the same parameter numbers; the second is the one that the tests call
// simple.
CPlugInShell* NewInstanceCOrganShell();
CPlugInShell* NewInstanceCOrganShell_25();

// The generator alone: nothing leaks, turns or echoes
static void Bare(CTestPlugIn& organ)
{
    // Drawbars, presets and the keyboard mode stay as they are. A test that needs one of the
    // parameters below has to set it after this call, or it is switched off again.
    for (const long i : { kRotorOn, kReverb, kDrawbarLeak, kVibratoUpper, kVibratoLower, kPercussionOn, kLeakage,
                          kCrosstalk, kRandomFM, kClickOn, kClickOff })
        organ->CtrlSetValue(i, 0.0f);
}

// Strength of one frequency in the first channel, taken over 9600 samples (0.2 s) from dFrom
// seconds on. The recording must reach that far: with the default of 0.5 it needs at least 0.7 s.
static double Level(const TSound& out, double dHz, double dFrom = 0.5)
{
    return std::abs(Partial(out[0].data() + long(48000.0 * dFrom), 9600, dHz / 48000.0));
}

TEST_CASE("Organ: each drawbar adds its harmonic, in tune to two cents")
{
    // Frequencies of the nine drawbars as multiples of the key's own, in the order of the
    // parameters. The third one, with 1.0, is the key's pitch.
    static constexpr double kRatios[] = { 0.5, 1.5, 1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 8.0 };
    for (long d = 0; d < 9; ++d) {
        CAPTURE(d);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        for (long i = 0; i < 9; ++i)
            organ->CtrlSetValue(kUpperDrawbars + i, i == d ? 8.0f : 0.0f);
        const TSound out = PlayNotes(organ, { { 0.0, 1.0, 60 } }, 1.5);
        // The wheels follow equal temperament, so the expected pitch is the harmonic rounded to a
        // whole semitone. The ratio 3 is 19.02 semitones, which becomes 19, and 784.0 Hz instead
        // of 784.9.
        const double dEqual = std::round(12.0 * std::log2(kRatios[d])) / 12.0, dHz = 261.6256 * std::exp2(dEqual);
        CHECK(std::abs(CentsOff(out[0], 0.5, dHz, 48000.0)) < 2.0);
        for (long i = 0; i < 9; ++i)
            if (i != d)
                CHECK(Level(out, dHz) > 20.0 * Level(out, 261.6256 * kRatios[i]));
        // The key goes up after 1 s; from 1.25 s on there must be silence.
        CHECK(Peak(out[0], 60000) < 1e-5f);
    }
}

TEST_CASE("Organ: percussion sounds with the first key only, and dies away in its time")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    organ->CtrlSetValue(kPercussionOn, 1.0f);
    organ->CtrlSetValue(kPercTime, 200.0f);
    for (long i = 0; i < 9; ++i)
        organ->CtrlSetValue(kUpperDrawbars + i, 0.0f);
    // All drawbars are in, so the percussion is the one thing left to hear. It sounds at three
    // times the key's frequency. The second key goes down while the first is still held, and must
    // therefore get none.
    const TSound out = PlayNotes(organ, { { 0.0, 2.0, 60 }, { 1.0, 1.0, 61 } }, 2.0); // 784 and 831 Hz
    const double d = Level(out, 784.0, 0.05), dLater = Level(out, 784.0, 0.25);
    // The two measurements lie 0.2 s apart, which is the 200 ms set above: the percussion time is
    // the time for a fall of 20 dB.
    CHECK(20.0 * std::log10(d / dLater) == doctest::Approx(20.0).epsilon(0.03));
    // Measured as long after the second key as d was after the first.
    CHECK(Level(out, 830.6, 1.05) < 0.01 * d);
}

TEST_CASE("Organ: after a bend it is in tune again, and blocks of any length sound alike")
{
    TSound aOut[3];
    // The first round is the reference, the second plays in blocks of 100 samples instead of 512,
    // and the third bends up and back before it plays.
    for (size_t i = 0; i < 3; ++i) {
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kPitchbendUp, 12.0f);
        if (i == 2)
            for (const int iBend : { 127, 64 }) {
                // The last data byte is the high one of the bend; 64 with a low byte of 0 is the
                // bender at rest.
                CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xE0, 0, iBend);
                organ->MidiEvent(&event);
                PlayNotes(organ, { { 0.0, 0.9, 69 } }, 1.0);
            }
        aOut[i] = PlayNotes(organ, { { 0.0, 1.0, 69 } }, 1.0, i == 1 ? 100 : 512);
    }
    // Compared with the organ that was never bent and not with 440 Hz, because the wheels
    // themselves may be some cents off. The limit here is much narrower than theirs.
    CHECK(std::abs(CentsOff(aOut[2][0], 0.5, 440.0, 48000.0) - CentsOff(aOut[0][0], 0.5, 440.0, 48000.0)) < 0.05);
    const float fPeak = Peak(aOut[0]);
    CHECK(Largest(0, 48000, [&](size_t i) { return aOut[0][0][i] - aOut[1][0][i]; }) < 0.01f * fPeak);
}

TEST_CASE("Organ: a bender that is held follows its range")
{
    // As kPitchbendDown this is no range of 13 semitones: it lets the wheels run down. Two cases
    // use it, one to leave it and one to enter it.
    static constexpr float kBrake = 13.0f;
    const struct
    {
        // The range changes from m_fBefore to m_fNow while the bender stays where it is, and
        // m_dHertz is where key 69 must then sound: two semitones above 440 Hz are 493.9 Hz. Fully
        // up is 8191 of 8192 steps, so an octave ends at 879.9 and not at 880. A frequency of 0
        // means that the pitch is not checked.
        long m_lParam;
        int m_iBend;
        float m_fBefore, m_fNow;
        double m_dHertz;
    } aCases[] = {
        { kPitchbendUp, 127, 12.0f, 2.0f, 493.9 }, { kPitchbendUp, 127, 0.0f, 12.0f, 879.9 },
        { kPitchbendDown, 0, 12.0f, 0.0f, 440.0 }, { kPitchbendDown, 0, kBrake, 12.0f, 220.0 },
        { kPitchbendDown, 0, 12.0f, kBrake, 0.0 }, // they come to rest within many seconds
    };
    for (const auto& c : aCases) {
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(c.m_lParam, c.m_fBefore);
        CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xE0, c.m_iBend, c.m_iBend);
        organ->MidiEvent(&event);
        // A note under the old range makes sure that the bend is in force before the range
        // changes.
        PlayNotes(organ, { { 0.0, 0.5, 69 } }, 0.6);
        organ->CtrlSetValue(c.m_lParam, c.m_fNow);
        const TSound out = PlayNotes(organ, { { 0.0, 1.0, 69 } }, 1.0);
        CAPTURE(c.m_fBefore);
        CAPTURE(c.m_fNow);
        CHECK(Peak(out) < 1.0f);
        if (c.m_dHertz > 0.0)
            CHECK(std::abs(CentsOff(out[0], 0.5, c.m_dHertz, 48000.0)) < 1.0);
    }
}

TEST_CASE("Organ: the pedal clicks as loud as it is told to")
{
    float aPeaks[2];
    for (size_t i = 0; i < 2; ++i) {
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kKeyboardMode, 0.0f);
        organ->CtrlSetValue(kClickOn, 10.0f);
        organ->CtrlSetValue(kPedalClick, float(i));
        // One block lets the settings take hold, so that the recording holds the key's click and
        // not the change.
        organ.Run(512);
        // In keyboard mode 0 the channel chooses the manual, and 2 is the pedal.
        organ.Note(organ.m_lPosition, 24, 127, 2);
        aPeaks[i] = LargestBend(PlayNotes(organ, {}, 0.02)[0]);
    }
    CHECK(aPeaks[1] > 3.0f * aPeaks[0]);
}

TEST_CASE("Organ: a key clicks as brightly alone as over a bass")
{
    float aClicks[2] = {};
    for (const bool bBass : { false, true }) {
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kClickOn, 3.0f);
        organ->Reset();
        // Twelve bass keys are held through the second round; without bBass the loop ends before
        // its first turn.
        for (int iKey = 36; iKey < 48 && bBass; ++iKey)
            organ.Note(0, iKey, 100, 1);
        PlayNotes(organ, {}, 0.5);
        // Five strikes are added up, so that a single strong or weak click decides little. The
        // range of 240 samples takes in the first 5 ms of each.
        for (int i = 0; i < 5; ++i)
            aClicks[bBass] += LargestBend(PlayNotes(organ, { { 0.0, 0.2, 84, 127 } }, 0.5)[0], 1, 240);
    }
    CHECK(aClicks[0] > 0.6f * aClicks[1]);
}

// A parameter that still glides from its old value when the note starts would make the beginning
// louder or softer than the rest. So the peak of the first 25 ms is held against that from half a
// second on, and may differ by a fifth.
TEST_CASE("Organ: what is set in a rest holds from the first sound on")
{
    const struct { char m_aWhat[16]; long m_lParam; float m_fBefore, m_fAfter; } aCases[] = {
        { "volume", kVolume, 0.0f, -100.0f },
        { "expression", kExpression, 1.0f, 0.2f },
        { "equaliser", kEQLevel, 12.0f, -12.0f },
        { "rotor cabinet", kRotorOn, 1.0f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(c.m_lParam, c.m_fBefore);
        // The note is short and the recording long: the change below has to fall into silence.
        PlayNotes(organ, { { 0.0, 0.2, 60 } }, 3.0);
        organ->CtrlSetValue(c.m_lParam, c.m_fAfter);
        PlayNotes(organ, {}, 0.1);
        const TSound out = PlayNotes(organ, { { 0.0, 0.9, 60 } }, 1.0);
        const float fFirst = Peak(out[0], 0, 1200), fLast = Peak(out[0], 24000);
        CHECK(fFirst <= 1.2f * fLast);
        CHECK(fFirst >= 0.8f * fLast);
    }
}

TEST_CASE("Organ: after a reset the same notes sound the same")
{
    for (const auto& pNew : { NewInstanceCOrganShell, NewInstanceCOrganShell_25 }) {
        CTestPlugIn organ(pNew());
        TSound aOut[2];
        for (TSound& out : aOut) {
            // Both rounds begin with a reset, the first one too, so that they start from the same
            // state. Bare is not called here, which means that the effects have to come back to
            // their beginning as well.
            organ->Reset();
            out = PlayNotes(organ, { { 0.0, 0.4, 60 }, { 0.1, 0.4, 67 } }, 1.0);
        }
        CHECK(Difference(aOut[0], aOut[1]) < 1e-4f * Peak(aOut[0]));
    }
}

// Controller 7 is the MIDI volume as long as no parameter claims it. At 64 the organ gets softer;
// once the wah takes the controller, the volume no longer counts and the level rises; with the wah
// at -1, which is no controller, the earlier volume must be back without a new event.
TEST_CASE("Organ: the MIDI volume counts again when nothing else uses its controller")
{
    for (const float fMode : { 1.0f, 2.0f }) { // split, single
        CAPTURE(fMode);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kKeyboardMode, fMode);
        CMidiEvent<ZeroExtension> event(0, 0xB0, 7, 64);
        organ->MidiEvent(&event);
        // Key 72 has its own pitch at 523.25 Hz, and lies high enough to reach the same drawbars
        // in both modes.
        const auto level = [&] { return Level(PlayNotes(organ, { { 0.0, 0.9, 72 } }, 1.0), 523.2511); };
        const double dBefore = level();
        organ->CtrlSetValue(kWahController, 7.0f);
        CHECK(level() > 3.0 * dBefore);
        organ->CtrlSetValue(kWahController, -1.0f);
        CHECK(level() == doctest::Approx(dBefore).epsilon(0.05));
    }
}

TEST_CASE("Organ: the MIDI volume stays when keys are let go")
{
    // Each of these changes makes the organ let go of its keys. That must not put the controllers
    // back to their initial values, or the volume of 40 sent below would be lost.
    const std::pair<long, float> aChanges[] = {
        { kPedalSustain, 500.0f }, { kUpperSplit, 62.0f }, { kKeyboardMode, 1.0f }, { kExtendedBass, 1.0f }
    };
    for (const auto& [lParam, fValue] : aChanges) {
        CAPTURE(lParam);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ.Run(512);
        CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xB0, 7, 40);
        organ->MidiEvent(&event);
        const auto level = [&] { return Level(PlayNotes(organ, { { 0.0, 0.9, 72 } }, 1.0), 523.2511); };
        const double dBefore = level();
        organ->CtrlSetValue(lParam, fValue);
        CHECK(level() == doctest::Approx(dBefore).epsilon(0.05));
        // The wah takes controller 7 for one block and then gives it back.
        for (const float f : { 7.0f, -1.0f }) { // another use of its controller, for a while
            organ->CtrlSetValue(kWahController, f);
            organ.Run(512);
        }
        CHECK(level() == doctest::Approx(dBefore).epsilon(0.05));
    }
}

TEST_CASE("Organ: a reverb that moves has forgotten what it heard there before")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    organ->CtrlSetValue(kReverb, 200.0f);
    organ->CtrlSetValue(kReverbPosition, 1.0f);
    const double dThen = Level(PlayNotes(organ, { { 0.0, 0.9, 60 } }, 1.0), 261.6256);
    // Away from its place and back again, with a second of silence at each. An echo that was
    // merely frozen on leaving would go on after the return.
    for (const float f : { 0.0f, 1.0f }) {
        organ->CtrlSetValue(kReverbPosition, f);
        PlayNotes(organ, {}, 1.0);
    }
    // Key 90 has nothing near 261.6 Hz, as even its lowest drawbar lies at 740 Hz. What is found
    // there can only be left over from key 60.
    CHECK(Level(PlayNotes(organ, { { 0.0, 0.1, 90 } }, 1.0), 261.6256, 0.2) < 0.01 * dThen);
}

// Each case plays a key through some stage, switches that stage away while the key is down, lets
// the key go, and switches back. A stage that isn't processed keeps its buffers and envelopes, and
// would let the old sound out on its return unless it is cleared.
TEST_CASE("Organ: what stood still has forgotten what it heard")
{
    static constexpr std::pair<long, float> kTubes{ kDistType, 3.0f };
    const struct
    {
        char m_acWhat[24];
        // What the stage needs to be in use at all; m_lParam then moves to m_fAway and back.
        std::vector<std::pair<long, float>> m_vSetting;
        long m_lParam;
        float m_fAway;
    } aCases[] = {
        { "percussion", { { kPercussionOn, 1.0f }, { kPercTime, 1000.0f } }, kPercussionOn, 0.0f },
        { "effect chain", {}, kFXChain, 4.0f },
        { "type of distortion", { kTubes, { kDistDrive, 0.8f } }, kDistType, 0.0f },
        { "distortion", { kTubes, { kDistDrive, 0.8f } }, kDistDrive, 0.0f },
        { "kind of reverb", { { kReverb, 100.0f }, { kReverbMode, 7.0f } }, kReverbMode, 0.0f },
        { "reverb", { { kReverb, 100.0f }, { kReverbMode, 4.0f } }, kReverbOn, 0.0f },
        { "all effects", { { kReverb, 100.0f }, { kReverbMode, 4.0f } }, kMasterFX, 0.0f },
        { "place of the reverb",
          { { kRotorOn, 1.0f }, { kReverb, 100.0f }, { kReverbMode, 7.0f }, { kReverbPosition, 1.0f } },
          kReverbPosition,
          0.0f },
        { "vibrato", { { kVibratoUpper, 1.0f } }, kVibratoUpper, 0.0f },
        { "vibrato's circuit", { { kVibratoUpper, 1.0f }, { kScannerMode, 1.0f } }, kScannerMode, 0.0f },
        { "percussion for each key", { { kPercussionOn, 1.0f }, { kPercTime, 500.0f } }, kPercussionPolyphonic, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_acWhat);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        for (const auto& [lParam, fValue] : c.m_vSetting)
            organ->CtrlSetValue(lParam, fValue);
        // Read back from the organ, because the parameter may stand at its default, as with the
        // effect chain, which has no settings of its own.
        const float fThere = organ->CtrlValue(c.m_lParam);
        PlayNotes(organ, {}, 0.1);
        organ.Note(organ.m_lPosition, 36, 100);
        CHECK(Peak(PlayNotes(organ, {}, 0.3)) > 0.1f);
        // The key must still be down here, so that the stage is left in the middle of a sound.
        organ->CtrlSetValue(c.m_lParam, c.m_fAway);
        PlayNotes(organ, {}, 0.1);
        // A velocity of 0 lets the key go, here while the stage is out of use.
        organ.Note(organ.m_lPosition, 36, 0);
        PlayNotes(organ, {}, 1.5);
        organ->CtrlSetValue(c.m_lParam, fThere);
        // No key is down any more, so whatever sounds now was kept from before.
        CHECK(Peak(PlayNotes(organ, {}, 0.3)) < 1e-5f);
    }
}

TEST_CASE("Organ: a shorter sustain ends what rings already")
{
    for (const long m : { 0L, 1L, 2L }) { // manual
        CAPTURE(m);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kKeyboardMode, 0.0f);
        // The three sustains follow one another as the channels do in keyboard mode 0, so m serves
        // for both.
        organ->CtrlSetValue(kUpperSustain + m, 5000.0f);
        organ.Run(512);
        organ.Note(organ.m_lPosition, 48, 100, int(m));
        PlayNotes(organ, {}, 0.3);
        organ.Note(organ.m_lPosition, 48, 0, int(m));
        // It must ring on 0.1 s after the key went up, otherwise the silence below would prove
        // nothing.
        CHECK(Peak(PlayNotes(organ, {}, 0.2)[0], 4800) > 0.01f);
        // The note is already in its release: the new time has to reach a fall that has begun, not
        // just the next one.
        organ->CtrlSetValue(kUpperSustain + m, 10.0f);
        CHECK(Peak(PlayNotes(organ, {}, 0.3)[0], 9600) < 1e-5f);
    }
}

// One organ has the harmonic from the start, the other gets it 0.2 s after the key went down. The
// levels must agree, so the change neither strikes the percussion anew nor leaves it out: it has
// to join the decay at the point that this has reached.
TEST_CASE("Organ: another percussion harmonic sounds under held keys as if it had been there before")
{
    for (const float fMode : { 0.0f, 1.0f }) { // mono, poly
        CAPTURE(fMode);
        double aLevels[2];
        for (const bool bLate : { false, true }) {
            CTestPlugIn organ(NewInstanceCOrganShell());
            Bare(organ);
            organ->CtrlSetValue(kPercussionOn, 1.0f);
            organ->CtrlSetValue(kPercTime, 900.0f);
            organ->CtrlSetValue(kPercussionPolyphonic, fMode);
            organ->CtrlSetValue(kPercHarmonic, bLate ? 1.0f : 0.0f);
            organ.Run(512);
            organ.Note(organ.m_lPosition, 60, 100);
            PlayNotes(organ, {}, 0.2);
            // For the organ that isn't late this sets the value it has already. With 0 the
            // percussion is the second harmonic, 523.25 Hz for key 60.
            organ->CtrlSetValue(kPercHarmonic, 0.0f);
            aLevels[bLate] = Level(PlayNotes(organ, {}, 0.5), 523.2511, 0.1);
        }
        CHECK(aLevels[0] > 0.01);
        CHECK(aLevels[1] == doctest::Approx(aLevels[0]).epsilon(0.05));
    }
}

// The nine drawbars from lFirst on as digits from 0 to 8. Fractions are cut off, so a mixture that
// stands at 4.7 shows as 4.
static std::string Drawbars(CPlugInShell& organ, long lFirst = kUpperDrawbars)
{
    std::string s;
    for (long i = 0; i < 9; ++i)
        s += char('0' + int(organ.CtrlValue(lFirst + i)));
    return s;
}

TEST_CASE("Organ: preset keys and parameters choose registrations, the morph mixes them, cancel silences")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    CHECK(Drawbars(*organ) == "888000000");
    organ->CtrlSetValue(kUpperPreset, 4.0f);
    CHECK(Drawbars(*organ) == "088800880");
    // A drawbar that is moved changes the chosen preset, number 4 here, and the change is still
    // there after a visit to another one.
    organ->CtrlSetValue(kUpperDrawbars, 3.0f);
    organ->CtrlSetValue(kUpperPreset, 11.0f);
    organ->CtrlSetValue(kUpperPreset, 4.0f);
    CHECK(Drawbars(*organ) == "388800880");

    // Moving the morph chooses preset 12, whose drawbars are the mixture. At 0.5 it lies right on
    // one registration, so the digits are exactly those of that one.
    organ->CtrlSetValue(kMorph, 0.5f);
    CHECK(organ->CtrlValue(kUpperPreset) == 12.0f);
    CHECK(Drawbars(*organ) == "004685300"); // that of F#
    // Works like a button: it writes the mixture into preset 1 and springs back to 0.
    organ->CtrlSetValue(kSaveMorphTo, 1.0f);
    CHECK(organ->CtrlValue(kSaveMorphTo) == 0.0f);
    organ->CtrlSetValue(kMorph, 0.0f);
    CHECK(Drawbars(*organ) == "888000000");
    organ->CtrlSetValue(kUpperPreset, 1.0f);
    CHECK(Drawbars(*organ) == "004685300");

    // Cancel also springs back; what remains is preset 0, which has no sound.
    organ->CtrlSetValue(kUpperCancel, 1.0f);
    CHECK(organ->CtrlValue(kUpperCancel) == 0.0f);
    CHECK(organ->CtrlValue(kUpperPreset) == 0.0f);
    CHECK(Peak(PlayNotes(organ, { { 0.0, 0.5, 60 } }, 0.5)) < 1e-4f);

    organ->CtrlSetValue(kMidiToPresetKeys, 0.0f);
    // Keys from 24 upwards now choose presets: 24 cancels, and 26 is preset 26 - 24 = 2.
    PlayNotes(organ, { { 0.0, 0.1, 26 } }, 0.2);
    CHECK(organ->CtrlValue(kUpperPreset) == 2.0f);
    CHECK(Drawbars(*organ) == "008408004");
}

TEST_CASE("Organ: preset keys that were down when the keys were let go hold nothing")
{
    enum { kReset, kAllNotesOff, kTransposed };
    for (const int iEnd : { kReset, kAllNotesOff, kTransposed })
        for (const int iKey : { 24, 26 }) { // cancel, and a preset
            CAPTURE(iEnd);
            CAPTURE(iKey);
            CTestPlugIn organ(NewInstanceCOrganShell());
            organ->CtrlSetValue(kMidiToPresetKeys, 0.0f);
            organ.Run(512);
            // The release of this key is never sent. Each of the three ends has to forget it on
            // its own; if it still counted as held, cancel or the old preset could win over what
            // is chosen afterwards.
            organ.Note(organ.m_lPosition, iKey, 100);
            organ.Run(512);
            if (iEnd == kAllNotesOff) {
                // Controller 123 is MIDI's "all notes off".
                CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xB0, 123, 0);
                organ->MidiEvent(&event);
            } else if (iEnd == kTransposed) {
                organ->CtrlSetValue(kTransposeLower, 1.0f);
            } else {
                organ->Reset();
            }
            organ.Run(512);
            CHECK(organ->CtrlValue(kUpperCancel) == 0.0f);
            // 27 - 24 is preset 3, which must be taken even though the earlier key never came up.
            PlayNotes(organ, { { 0.0, 0.1, 27 } }, 0.2);
            CHECK(organ->CtrlValue(kUpperPreset) == 3.0f);
            organ->CtrlSetValue(kUpperCancel, 1.0f);
            CHECK(organ->CtrlValue(kUpperPreset) == 0.0f);
        }
}

TEST_CASE("Organ: keys find their manual by channel, or by their place")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    for (long i = 0; i < 9; ++i) {
        // Each manual gets one drawbar of its own: the upper one sounds at the key's pitch, the
        // lower one an octave above. The frequency thus tells which manual has played key 60,
        // 261.63 Hz or 523.25 Hz.
        organ->CtrlSetValue(kUpperDrawbars + i, i == 2 ? 8.0f : 0.0f);
        organ->CtrlSetValue(kLowerDrawbars + i, i == 3 ? 8.0f : 0.0f);
    }
    // Each call plays on for half a second and listens from 0.2 s, when the keys let go before it
    // have faded.
    const auto hears = [&](double dHz) {
        const TSound out = PlayNotes(organ, {}, 0.5);
        return Level(out, dHz, 0.2) > 0.01;
    };
    organ->CtrlSetValue(kKeyboardMode, 0.0f);
    organ.Run(512);
    organ.Note(organ.m_lPosition, 60, 100, 1);
    CHECK(hears(523.25));
    organ.Note(organ.m_lPosition, 60, 0, 1);
    organ.Note(organ.m_lPosition, 60, 100, 0);
    CHECK(hears(261.63));
    CHECK(!hears(523.25));
    organ.Note(organ.m_lPosition, 60, 0, 0);
    organ.Note(organ.m_lPosition, 60, 100, 9); // nobody's
    CHECK(!hears(261.63));
    organ->CtrlSetValue(kKeyboardMode, 1.0f);
    organ.Run(512);
    // In split mode the channel no longer decides: 59 lies below the split, and so sounds on the
    // lower manual, an octave up.
    organ.Note(organ.m_lPosition, 59, 100);
    CHECK(hears(2.0 * 246.94));
    organ.Note(organ.m_lPosition, 59, 0);
    CHECK(!hears(2.0 * 246.94));
}

// A key goes down, a setting changes under it, and then it is ended in one of four ways. A change
// that moves the key to other wheels or another manual must not lose track of it, since its
// release would then find nothing to stop.
TEST_CASE("Organ: no key goes on sounding once it is up, whatever changed meanwhile")
{
    enum { kPedalUp, kAllNotesOff, kAllSoundOff, kKeyUp };
    const struct
    {
        char m_acWhat[48];
        long m_lKeyboardMode, m_lParam;
        float m_fValue;
        int m_iEnd;
    } aCases[] = {
        { "the pedal held it", 2, kPage, 0, kPedalUp },
        { "the pedal changes the rotors now", 2, kSpeedControl, 4, kKeyUp },
        { "the deepest octave got wheels of its own", 2, kUltraBass, 1, kKeyUp },
        { "the manual got longer", 2, kExtendedBass, 1, kKeyUp },
        { "it plays another octave", 2, kTransposeUpper, 1, kKeyUp },
        { "the host stops all notes of a split keyboard", 1, kPage, 0, kAllNotesOff },
        { "the host silences what rings for long", 2, kUpperSustain, 5000, kAllSoundOff },
        { "a controller is learnt", 2, kMorphController, CCTRLMIDICtrlSelect::kLearnMIDI, kPedalUp },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_acWhat);
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        // Key 41 lies above this split, so it plays the upper manual in split mode too.
        organ->CtrlSetValue(kUpperSplit, 36.0f);
        organ->CtrlSetValue(kKeyboardMode, float(c.m_lKeyboardMode));
        organ.Run(512);
        const auto control = [&](int iController, int iValue) {
            CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xB0, iController, iValue);
            organ->MidiEvent(&event);
        };
        // The pedal goes down before the key. In the kKeyUp cases it is never released, and the
        // key must fall silent all the same, because the change of setting ends the hold.
        if (c.m_iEnd == kPedalUp || c.m_iEnd == kKeyUp)
            control(64, 127);
        organ.Note(organ.m_lPosition, 41, 100);
        CHECK(Peak(PlayNotes(organ, {}, 0.3)) > 0.01f);
        organ->CtrlSetValue(c.m_lParam, c.m_fValue);
        PlayNotes(organ, {}, 0.1);
        // Controller 123 lets all keys go, and 120 silences also what would ring on, as with a
        // sustain of 5000. Neither case sends a release for the key itself.
        if (c.m_iEnd == kAllNotesOff || c.m_iEnd == kAllSoundOff)
            control(c.m_iEnd == kAllNotesOff ? 123 : 120, 0);
        else
            organ.Note(organ.m_lPosition, 41, 0);
        // The key is up and the pedal still holds it, so there must be sound until the pedal is
        // released. In the last case that release comes while the morph waits to learn a
        // controller, and still has to end the note.
        if (c.m_iEnd == kPedalUp) {
            CHECK(Peak(PlayNotes(organ, {}, 0.3)[0], 9600) > 0.01f);
            control(64, 0);
        }
        CHECK(Peak(PlayNotes(organ, {}, 0.5)[0], 12000) < 1e-4f);
    }
}

TEST_CASE("Organ: a key that goes down while the keyboard and the distortion change is heard, and ends")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    organ.Run(512);
    for (const float fMode : { 0.0f, 1.0f, 2.0f }) {
        CAPTURE(fMode);
        organ->CtrlSetValue(kKeyboardMode, fMode);
        organ->CtrlSetValue(kDistType, fMode); // behind a block that fades out
        // No block runs between the settings and the key. The old sound may still be fading out
        // when the key arrives, and the key must neither be dropped nor be stuck afterwards.
        organ.Note(organ.m_lPosition, 72, 100);
        CHECK(Peak(PlayNotes(organ, {}, 0.3)[0], 4800) > 0.01f);
        organ.Note(organ.m_lPosition, 72, 0);
        CHECK(Peak(PlayNotes(organ, {}, 0.5)[0], 12000) < 1e-4f);
    }
}

// The same note is played twice: at once after the settings, and 0.1 s later, when they have
// surely taken hold. Equal levels show that a note at the same position doesn't start with the old
// settings.
TEST_CASE("Organ: a note on the beat of other settings sounds with these")
{
    const struct
    {
        char m_acWhat[32];
        std::vector<std::pair<long, float>> m_vNew;
        int m_iPresetKey, m_iKey, m_iChannel;
        double m_dHz;
    } aCases[] = {
        { "pedal that rings on", { { kFXChain, 1.0f }, { kPedalSustain, 390.0f } }, 0, 36, 2, 65.41 },
        { "percussion of each key", { { kFXChain, 1.0f }, { kPercussionPolyphonic, 1.0f } }, 0, 60, 0, 784.0 },
        { "preset key with percussion", {}, 35, 60, 0, 784.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_acWhat);
        const auto level = [&](double dAhead) {
            CTestPlugIn organ(NewInstanceCOrganShell());
            Bare(organ);
            for (const auto& [lParam, f] :
                 { std::pair(long(kKeyboardMode), 0.0f), { kPercussionOn, 1.0f }, { kMidiToPresetKeys, 0.0f } })
                organ->CtrlSetValue(lParam, f);
            // Starts at preset 3, so that key 35, which stands for 35 - 24 = 11, has something to
            // change.
            if (c.m_iPresetKey > 0)
                organ->CtrlSetValue(kUpperPreset, 3.0f);
            PlayNotes(organ, {}, 0.1);
            for (const auto& [lParam, f] : c.m_vNew)
                organ->CtrlSetValue(lParam, f);
            if (c.m_iPresetKey > 0)
                organ.Note(organ.m_lPosition, c.m_iPresetKey, 100);
            // With dAhead at 0 no sample is rendered here, and the note falls on the very position
            // of the changes.
            PlayNotes(organ, {}, dAhead);
            organ.Note(organ.m_lPosition, c.m_iKey, 100, c.m_iChannel);
            return Level(PlayNotes(organ, {}, 0.3), c.m_dHz, 0.05);
        };
        CHECK(level(0.0) / level(0.1) == doctest::Approx(1.0).epsilon(0.1));
    }
}

TEST_CASE("Organ: a bass in octaves keeps its deepest wheels")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    organ->CtrlSetValue(kUltraBass, 1.0f);
    organ->CtrlSetValue(kExtendedBass, 1.0f);
    // 32.7 Hz is the pitch of key 24 and also the lowest drawbar of key 36, so both keys want the
    // deepest octave at the same time.
    const auto level = [&] { return Level(PlayNotes(organ, { { 0.0, 0.4, 24 }, { 0.0, 0.4, 36 } }, 0.5), 32.7, 0.15); };
    const double dFirst = level();
    // Wheels that were not handed back after a note would run short over these repetitions, and
    // the last level would be lower than the first.
    for (int i = 0; i < 8; ++i)
        level();
    CHECK(level() / dFirst == doctest::Approx(1.0).epsilon(0.05));
}

TEST_CASE("Organ: the percussion goes off under held keys without a click")
{
    for (const auto& pNew : { NewInstanceCOrganShell, NewInstanceCOrganShell_25 }) {
        CTestPlugIn organ(pNew());
        Bare(organ);
        organ->CtrlSetValue(kPercussionOn, 1.0f);
        organ->CtrlSetValue(kPercTime, 1000.0f); // it never dies away
        PlayNotes(organ, {}, 0.1);
        for (const int iKey : { 48, 55 })
            organ.Note(organ.m_lPosition, iKey, 100);
        // The measure is the sound of the held keys themselves, taken from 0.25 s on, when their
        // beginning is over.
        const float fBend = LargestBend(PlayNotes(organ, {}, 0.5)[0], 12000);
        organ->CtrlSetValue(kPercussionOn, 0.0f);
        // A sudden stop would bend the curve much more sharply than the steady sound does; a fifth
        // more is allowed.
        CHECK(LargestBend(PlayNotes(organ, {}, 0.2)[0]) < 1.2f * fBend);
    }
}

TEST_CASE("Organ: in a bounce, where nobody idles, automation finds the speed that the wheel has made")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    organ->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
    organ.Run(512);
    CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xB0, 1, 127);
    organ->MidiEvent(&event);
    // Idle is never called here. In real time it carries the new speed to the parameter, as other
    // tests do it; when rendering offline the block has to do so itself.
    organ.Run(512);
    CHECK(organ->CtrlValue(kRotorSpeed) == 2.0f);
}

TEST_CASE("Organ: settings keep registrations, take damaged ones, older ones and those of the simple organ")
{
    CTestPlugIn organ(NewInstanceCOrganShell()), other(NewInstanceCOrganShell()), simple(NewInstanceCOrganShell_25());
    const auto load = [](CTestPlugIn& to, const std::vector<char>& v) {
        return to->SetSettings(v.data(), long(v.size()), 0, nullptr);
    };
    organ->CtrlSetValue(kUpperPreset, 3.0f);
    organ->CtrlSetValue(kUpperDrawbars, 5.0f);
    organ->CtrlSetValue(kUpperPreset, 2.0f);
    std::vector<char> v = SettingOf(*organ);
    // A fixed size, on which the byte positions used below depend.
    CHECK(v.size() == 1640);
    CHECK(load(other, v) == 0);
    CHECK(Drawbars(*other) == "008408004");
    // Preset 3 was edited and then left. Its new first drawbar comes along although preset 2 was
    // the chosen one.
    other->CtrlSetValue(kUpperPreset, 3.0f);
    CHECK(Drawbars(*other) == "508080840");

    const int32_t iWild = 1000000;
    // The registrations start at byte 24 and take nine numbers of 4 bytes each, so this is the
    // first drawbar of number 5. Loading doesn't refuse the settings but limits the value to 8,
    // the most that a drawbar can have.
    std::memcpy(v.data() + 24 + 36 * 5, &iWild, 4);
    CHECK(load(other, v) == 0);
    other->CtrlSetValue(kUpperPreset, 5.0f);
    CHECK(Drawbars(*other) == "808088000");

    simple->CtrlSetValue(kPercTime, 400.0f);
    other->CtrlSetValue(kMasterFX, 0.0f);
    // The simple organ has one percussion time, which arrives as the fast one. The parameters that
    // it doesn't have get a value too: kMasterFX doesn't keep the 0 set just before.
    CHECK(load(other, SettingOf(*simple)) == 0);
    CHECK(other->CtrlValue(kMasterFX) == 1.0f);
    CHECK(other->CtrlValue(kWahOn) == 0.0f);
    CHECK(other->CtrlValue(kPercSlow) == 500.0f);
    CHECK(other->CtrlValue(kPercFast) == doctest::Approx(400.0f));

    v[4] = 1; // its places have other meanings
    // The parameters are floats from byte 960 on, so place 35 lies at byte 1100.
    const auto put = [&v](long lPlace, float f) { std::memcpy(v.data() + 960 + 4 * lPlace, &f, 4); };
    // Fewer values than before: 155 of them end at byte 1580, within the 1640 that are there.
    const uint32_t uCount = 155;
    std::memcpy(v.data() + 8, &uCount, 4);
    put(35, 50.0f);
    put(45, 4.0f);
    put(94, 6.0f);
    put(48, 300.0f);
    // The numbers read below differ from the ones put in, because loading converts them to the
    // present scales.
    CHECK(load(other, v) == 0);
    CHECK(other->CtrlValue(kClickOn) == doctest::Approx(10.0f));
    CHECK(other->CtrlValue(kClickMax) == doctest::Approx(8.0f));
    CHECK(other->CtrlValue(kReverbOn) == 0.0f);
    CHECK(other->CtrlValue(kReverbMode) == 7.0f);
}

TEST_CASE("Organ: registrations come back as they were left")
{
    CTestPlugIn organ(NewInstanceCOrganShell()), other(NewInstanceCOrganShell());
    const auto load = [&](long lFlags = 0) {
        const std::vector<char> v = SettingOf(*organ);
        CHECK(other->SetSettings(v.data(), long(v.size()), lFlags, nullptr) == 0);
    };
    // This changes the preset of the other organ and leaves it there, which matters for the checks
    // that follow a call.
    const auto shows = [&](float fPreset) {
        other->CtrlSetValue(kUpperPreset, fPreset);
        return Drawbars(*other);
    };
    organ->CtrlSetValue(kMorph, 0.5f); // 004685300
    // Preset 12 is chosen since the morph moved, so this edits the mixture: 004685300 becomes
    // 704685300.
    organ->CtrlSetValue(kUpperDrawbars, 7.0f);
    organ->CtrlSetValue(kUpperPreset, 4.0f);
    load();
    CHECK(Drawbars(*other) == "088800880");
    CHECK(shows(12.0f) == "704685300");

    organ->CtrlSetValue(kUpperPreset, 5.0f);
    organ->CtrlSetValue(kDrawbarAffects, 1.0f);
    // The drawbars now belong to the lower manual, yet what gets stored in number 11 is the
    // registration of preset 5, and it can be called up on either manual.
    organ->CtrlSetValue(kSaveMorphTo, 11.0f);
    CHECK(Drawbars(*organ, kLowerDrawbars) == "608088000");
    load();
    other->CtrlSetValue(kDrawbarAffects, 0.0f);
    CHECK(shows(11.0f) == "608088000");

    organ->CtrlSetValue(kDrawbarAffects, 0.0f);
    // Preset 5 now differs between the two organs: it begins with 1 here and still with 6 in the
    // other one.
    organ->CtrlSetValue(kUpperDrawbars, 1.0f);
    organ->CtrlSetValue(kKeyboardMode, 1.0f);
    CHECK(shows(5.0f) == "608088000");
    // This flag brings the keyboard mode over but leaves the other organ's registrations alone, so
    // its preset 5 keeps the 6.
    load(VXDSPPlugIn::kLoadPlayersPart);
    CHECK(other->CtrlValue(kKeyboardMode) == 1.0f);
    CHECK(Drawbars(*other) == "608088000");
    CHECK(shows(11.0f) == "608088000");
    CHECK(shows(5.0f) == "608088000");
}

TEST_CASE("Organ: a pedal that comes up finds the rotors' speed from before, and a song keeps its own")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    organ->CtrlSetValue(kRotorSpeed, 1.0f); // they stand
    organ->CtrlSetValue(kSpeedControl, 4.0f);
    organ.Run(512);
    const std::vector<char> song = SettingOf(*organ);
    const auto press = [&](int iValue) {
        CMidiEvent<ZeroExtension> event(organ.m_lPosition, 0xB0, 64, iValue);
        organ->MidiEvent(&event);
        organ.Run(512);
    };
    // The pedal takes the rotors to 2, and Idle brings that to the parameter. On release they go
    // back to the speed from before, 1, and not to some fixed slow one.
    press(127);
    organ->Idle();
    CHECK(organ->CtrlValue(kRotorSpeed) == 2.0f);
    organ.Run(512);
    press(0);
    organ->Idle();
    CHECK(organ->CtrlValue(kRotorSpeed) == 1.0f);
    // Idle is left out after this press, so the pedal's speed is still on its way to the parameter
    // when the song is loaded. It must be dropped then, or it would overwrite the song's own 1.
    press(127);
    organ->SetSettings(song.data(), long(song.size()), 0, nullptr);
    organ->Idle();
    CHECK(organ->CtrlValue(kRotorSpeed) == 1.0f);
}

TEST_CASE("Organ: rules between its parameters")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    // The fast time may not be longer than the slow one, so whichever is set moves the other
    // along. kPercTime shows the one in use, here the fast one.
    organ->CtrlSetValue(kPercFast, 600.0f);
    CHECK(organ->CtrlValue(kPercSlow) == 600.0f);
    CHECK(organ->CtrlValue(kPercTime) == 600.0f);
    organ->CtrlSetValue(kPercSlow, 100.0f); // pulls the other one, which is chosen
    CHECK(organ->CtrlValue(kPercFast) == 100.0f);
    CHECK(organ->CtrlValue(kPercTime) == 100.0f);
    // The channels follow one another and wrap around after 16: lower is 1, pedal is 2.
    organ->CtrlSetValue(kUpperChannel, 16.0f);
    CHECK(organ->CtrlValue(kLowerChannel) == 1.0f);
    CHECK(organ->CtrlValue(kPedalChannel) == 2.0f);
    // A controller can have one use. Controller 64 goes to the rotors with the speed control, and
    // the morph is left with none.
    organ->CtrlSetValue(kMorphController, 64.0f);
    organ->CtrlSetValue(kSpeedControl, 4.0f);
    CHECK(organ->CtrlValue(kMorphController) == -1.0f);

    // The pedal turns the rotors, and the parameter follows
    CMidiEvent<ZeroExtension> event(0, 0xB0, 64, 127);
    organ->MidiEvent(&event);
    organ.Run(512);
    organ->Idle();
    CHECK(organ->CtrlValue(kRotorSpeed) == 2.0f);

    CTestPlugIn simple(NewInstanceCOrganShell_25());
    simple->CtrlSetValue(kMorph, 0.37f);
    simple->CtrlSetValue(kUpperDrawbars, 1.0f);
    CHECK(simple->CtrlGetFaderPosition(kMorph) == 819);
    // A value of 1 leaves kPercussionOn at 0, not at 1.
    simple->CtrlSetValue(kSimplePercussion, 1.0f);
    CHECK(simple->CtrlValue(kPercussionOn) == 0.0f);
    simple->CtrlSetValue(kPercussionLevel, -50.0f);
    CHECK(simple->CtrlValue(kPercLevel) == doctest::Approx(1.0f).epsilon(0.05));
    CHECK(simple->CtrlValue(kPercHarmonic) == 0.0f);
}

TEST_CASE("Organ: its editor reads registrations and plays notes")
{
    CTestPlugIn organ(NewInstanceCOrganShell());
    Bare(organ);
    // The second number is the registration: number 4 is 088800880, so its second drawbar is 8.
    // There are none beyond 12, and asking for 13 gives null.
    const auto* const pPositions = KolxCast<__KolxArray>(organ->GetProperty(MakeCompletePropertyID(1001, 4)));
    REQUIRE(pPositions);
    CHECK(pPositions->Count() == 9);
    CHECK(IntFromKolxNumber(pPositions->At(1)) == 8);
    CHECK(!organ->GetProperty(MakeCompletePropertyID(1001, 13)));

    // The editor's keys travel as a dictionary from key number to MIDI status, 0x90 for down and
    // 0x80 for up.
    const auto pNotes = KolxAdopt(__KolxDictionary::CreateMutable());
    const auto pKey = KolxAdopt(KolxNumberWithInt(60)), pOn = KolxAdopt(KolxNumberWithInt(0x90)),
               pOff = KolxAdopt(KolxNumberWithInt(0x80));
    pNotes->Set(static_cast<void const*>(pKey.Get()), pOn.Get());
    organ->SetProperty(MakePropertyID(1003), pNotes.Get());
    // Keys from the editor come without any MIDI from the host, so the organ has to ask to be
    // processed all the time.
    CHECK(organ->GetNeedPermanentProcess());
    CHECK(Peak(PlayNotes(organ, {}, 0.5)) > 0.05f);
    // The same key gets a new status, which replaces the old one; the property must be set again
    // for the organ to notice.
    pNotes->Set(static_cast<void const*>(pKey.Get()), pOff.Get());
    organ->SetProperty(MakePropertyID(1003), pNotes.Get());
    CHECK(Peak(PlayNotes(organ, {}, 0.5)[0], 12000) < 1e-4f);
}

TEST_CASE("Organ: a simple one plays what it shows, and a morph leaves its presets alone")
{
    CTestPlugIn organ(NewInstanceCOrganShell_25());
    CHECK(organ->CtrlValue(kSimplePercussion) == 0.0f);
    CHECK(organ->CtrlValue(kPercHarmonic) == 0.0f); // 2nd
    CHECK(organ->CtrlValue(kPercLevel) == doctest::Approx(2.0f).epsilon(0.02));
    // Visits three presets to read them, and ends at number 11, so a call also changes what is
    // chosen.
    const auto presets = [&] {
        std::string s;
        for (const float f : { 4.0f, 5.0f, 10.0f }) {
            organ->CtrlSetValue(kUpperPreset, f);
            s += Drawbars(*organ) + " ";
        }
        organ->CtrlSetValue(kUpperPreset, 11.0f);
        return s;
    };
    const std::string sBefore = presets();
    // The morph mixes two neighbours into drawbars of its own, and must not write the result back
    // into either.
    organ->CtrlSetValue(kMorph, 0.72f); // between two of them
    CHECK(Drawbars(*organ) != "000000000");
    CHECK(presets() == sBefore);
    organ->CtrlSetValue(kMorph, 0.02f); // as good as off
    // So close to 0 the morph counts as off, and the edit goes to preset 11 instead of the
    // mixture.
    organ->CtrlSetValue(kUpperDrawbars + 8, 8.0f);
    organ->CtrlSetValue(kUpperPreset, 11.0f);
    CHECK(Drawbars(*organ).back() == '8');

    organ->CtrlSetValue(kMorph, 0.2f); // it points to the preset that is edited
    organ->CtrlSetValue(kUpperPreset, 9.0f);
    organ->CtrlSetValue(kUpperDrawbars, 1.0f);
    // The morph at 0.2 stands right on preset 9. Its edit must show both in the mixture, preset
    // 12, and in the preset itself.
    for (const float f : { 12.0f, 9.0f }) {
        organ->CtrlSetValue(kUpperPreset, f);
        CHECK(Drawbars(*organ) == "188800000");
    }

    organ->CtrlSetValue(kMorph, 0.55f); // halfway between two
    // Between two presets there is none that an edit could belong to, so it stays with the
    // mixture, and the presets read below are unchanged.
    organ->CtrlSetValue(kUpperDrawbars, 5.0f);
    const std::string sMixture = Drawbars(*organ);
    CHECK(presets() == sBefore);
    // The reverse: an edit to a preset doesn't reach a mixture that was edited by hand.
    organ->CtrlSetValue(kUpperPreset, 2.0f);
    organ->CtrlSetValue(kUpperDrawbars, 5.0f);
    organ->CtrlSetValue(kUpperPreset, 12.0f);
    CHECK(Drawbars(*organ) == sMixture);
}

TEST_CASE("Organ: the most wheels that may turn")
{
    double aLevels[2];
    for (const bool bLimited : { false, true }) {
        CTestPlugIn organ(NewInstanceCOrganShell());
        Bare(organ);
        organ->CtrlSetValue(kMaxWheels, bLimited ? 1.0f : 91.0f);
        for (long i = 0; i < 9; ++i)
            organ->CtrlSetValue(kUpperDrawbars + i, 8.0f);
        // With all drawbars out, key 60 wants nine wheels, and 1046.5 Hz is its fourth harmonic.
        // If just one wheel may turn, that one has to be missing.
        aLevels[bLimited] = Level(PlayNotes(organ, { { 0.0, 1.0, 60 } }, 1.0), 1046.5);
    }
    CHECK(aLevels[1] < 0.01 * aLevels[0]);
}
