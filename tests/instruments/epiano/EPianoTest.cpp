/*
 * Plays short note patterns through two plug-in shells and judges the rendered sound by numbers
 * such as peak level, cents off pitch and largest jump; one test drives the tines directly. Notes
 * are lists of start, length, key and, where it matters, velocity, with times in seconds from the
 * start of that rendering. Successive renderings on one plug-in continue each other, so a key held
 * past the end of one still rings in the next. Tests therefore either chain renderings on purpose
 * or use Reset or a new plug-in to begin from silence. Each test names the parameter indices it
 * needs in its own enum, which must agree with the plug-in's numbering.
 */
#include "../Player.h"
#include "instruments/epiano/Tines.h"
#include "platform/SystemServices.h"
#include <cstring>
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCMarlinShell();
CPlugInShell* NewInstanceCRhodesShell();

// Takes times in seconds and looks at the first channel alone. The sound must have been rendered
// at 48000 Hz and reach at least to dTo, as the index is used as it comes. From 0.1 to 0.4 it
// reads samples 4800 to 19199; an empty range gives 0.
static float PeakOf(const TSound& sound, double dFrom, double dTo)
{
    float f = 0.0f;
    for (long i = long(dFrom * 48000.0); i < long(dTo * 48000.0); ++i)
        f = std::max(f, std::abs(sound[0][size_t(i)]));
    return f;
}

TEST_CASE("Electric pianos: every model is in tune, and a note that joins others is as loud as a first one")
{
    enum : long { kModel = 1, kWarmth = 11 };
    for (int iModel = 0; iModel < 19; ++iModel) {
        CAPTURE(iModel);
        CTestPlugIn plugIn(NewInstanceCMarlinShell(), 1, 48000.0f);
        plugIn->CtrlSetValue(kModel, float(iModel));
        plugIn->CtrlSetValue(kWarmth, 0.0f);
        // Key 57 is 220 Hz. It is released at 0.4 s and struck again at 0.7 s, and key 60 joins at
        // velocity 1, too soft to add much to the peak itself. Pitch is measured from 1.0 s on,
        // when the joining note has been released and key 57 is still down.
        const TSound out = PlayNotes(plugIn, { { 0.0, 0.4, 57 }, { 0.7, 0.7, 57 }, { 0.72, 0.1, 60, 1 } }, 1.5);
        CHECK(std::abs(CentsOff(out[0], 1.0, 220.0, 48000.0)) < 2.0);
        // A factor of 1.3 leaves the second strike about 2.3 dB of room above the first.
        CHECK(PeakOf(out, 0.7, 1.1) < 1.3f * PeakOf(out, 0.0, 0.4));
    }
}

TEST_CASE("Electric pianos: every key of every model answers to the touch")
{
    enum : long { kModel = 1 };
    for (int iModel = 0; iModel < 19; ++iModel)
        for (int iKey = 28; iKey <= 100; iKey += 12) {
            CAPTURE(iModel);
            CAPTURE(iKey);
            CTestPlugIn plugIn(NewInstanceCMarlinShell(), 1, 48000.0f);
            plugIn->CtrlSetValue(kModel, float(iModel));
            // Returns decibels. Reset comes first so that the strike before does not ring into
            // this one, which also makes the three calls below independent of their order.
            const auto level = [&](int iVelocity) {
                plugIn->Reset();
                return 20.0f * std::log10(Peak(PlayNotes(plugIn, { { 0.0, 0.4, iKey, iVelocity } }, 0.4)));
            };
            // The difference in decibels is a ratio of peaks: 9.5 to 20.5 dB means that velocity
            // 120 gives about 3 to 10.6 times the peak of velocity 40.
            const float fTouch = level(120) - level(40), fLevel = level(100);
            CHECK(fTouch > 9.5f);
            CHECK(fTouch < 20.5f);
            CHECK(fLevel > -24.0f);
            CHECK(fLevel < -6.0f);
        }
}

TEST_CASE("Electric piano: a ringing key that another model strikes again is as loud as any")
{
    enum : long { kModel = 1 };
    CTestPlugIn plugIn(NewInstanceCMarlinShell(), 1, 48000.0f);
    for (int iFirst = 0; iFirst < 19; ++iFirst)
        for (int iThen = 0; iThen < 19; ++iThen) {
            CAPTURE(iFirst);
            CAPTURE(iThen);
            // One plug-in serves all 361 pairs of models, so what the last pair left ringing must
            // go before the next first model is chosen.
            plugIn->Reset();
            plugIn->CtrlSetValue(kModel, float(iFirst));
            // Only 0.1 s of the 0.2 s notes is rendered, so both keys are still down when the
            // model changes below.
            TSound out = PlayNotes(plugIn, { { 0.0, 0.2, 67 }, { 0.0, 0.2, 81 } }, 0.1);
            const float fFirst = PeakOf(out, 0.0, 0.1);
            plugIn->CtrlSetValue(kModel, float(iThen));
            // The second strike is soft, at velocity 30, so a peak far above the first one can
            // only come from the handover between the models.
            out = PlayNotes(plugIn, { { 0.0, 0.05, 67, 30 }, { 0.0, 0.05, 81, 30 } }, 0.1);
            CHECK(PeakOf(out, 0.0, 0.1) < 3.0f * fFirst);
        }
}

TEST_CASE("Electric piano: a key has its place, however many old sounds are ending")
{
    CProcData procData(256, 48000.0f, 0.0004f);
    CTines tines(procData);
    for (int iModel : { 0, 1 }) // the first model's sounds end while the second one's begin
        for (int iKey = 0; iKey < CTines::kKeys / 2; ++iKey)
            tines.Start(iKey, { .m_iModel = iModel }, 1.0f);
    // Half the keys started with two models make as many starts as there are keys, and nothing is
    // processed between them, so no old sound has had time to end. This key lies outside the
    // struck half and still has to find a place.
    tines.Start(CTines::kKeys - 1, {}, 1.0f);
    CHECK(tines.Sounds(CTines::kKeys - 1));
}

TEST_CASE("Electric piano: controllers that turn parameters count for the chord that comes with them")
{
    enum : int { kModelControl = 12, kDecayControl };
    // Renders the same chord with the controller sent either 0.512 s ahead of it or at the very
    // position where it starts. The two must sound alike, whether or not another key is ringing at
    // the time.
    const auto play = [](int iController, bool bAhead, bool bRings) {
        CTestPlugIn plugIn(NewInstanceCMarlinShell());
        const auto control = [&] {
            // The position is read when the lambda runs, so the event falls at the start of the
            // next rendering. 0xB0 is a control change on the first channel, here with the value
            // 0.
            CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, 0xB0, iController, 0);
            plugIn->MidiEvent(&event);
        };
        if (bAhead)
            control();
        // With bRings, key 40 is struck at 0.3 s and is still down when this rendering ends at
        // 0.512 s. Otherwise the entry is a note without length or velocity, and the time that
        // passes is the same.
        PlayNotes(plugIn, { { 0.3, bRings ? 0.5 : 0.0, 40, bRings ? 20 : 0 } }, 0.512);
        if (!bAhead)
            control();
        const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, 60 }, { 0.0, 1.0, 64 } }, 1.0);
        // The early window shows the sound of the strike, the late one how far it has died away,
        // where a changed decay tells most.
        return std::pair(PeakOf(out, 0.05, 0.2), PeakOf(out, 0.7, 0.9));
    };
    for (int iController : { kModelControl, kDecayControl })
        for (const bool bRings : { false, true }) {
            CAPTURE(iController);
            CAPTURE(bRings);
            const auto [fWith, fWithLater] = play(iController, false, bRings);
            const auto [fAhead, fAheadLater] = play(iController, true, bRings);
            CHECK(fWith == doctest::Approx(fAhead).epsilon(0.15));
            CHECK(fWithLater == doctest::Approx(fAheadLater).epsilon(0.15));
        }
}

TEST_CASE("Electric piano: the first settings still load")
{
    enum : long { kDecay = 2 };
    CTestPlugIn plugIn(NewInstanceCMarlinShell(), 1, 48000.0f);
    plugIn->CtrlSetValue(kDecay, 1000.0f);
    std::vector<char> v = SettingOf(*plugIn);
    // Moves the parameter away from the saved value; otherwise the last check would pass even if
    // nothing were loaded.
    plugIn->CtrlSetValue(kDecay, 10.0f);
    v[4] = 1;                       // the version
    std::memcpy(&v[16], "PMAS", 4); // the type
    REQUIRE(plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kDecay) == doctest::Approx(1000.0f));
}

TEST_CASE("Electric piano modeler: breakpoints are heard, stay in the setting, and damaged ones change nothing")
{
    enum : long { kBreakpoint = 6, kFollow = 7, kCommand = 8, kCoilVolume = 29 };
    CTestPlugIn plugIn(NewInstanceCRhodesShell(), 1, 48000.0f);
    // Idle goes first because parameter changes are taken up there, then Reset silences what still
    // rings. The window leaves out the first 0.1 s, so the level is that of the ringing tone and
    // not of the attack.
    const auto loudness = [](CTestPlugIn& p) {
        p->Idle();
        p->Reset();
        return PeakOf(PlayNotes(p, { { 0.0, 0.4, 60 } }, 0.4), 0.1, 0.4);
    };
    // Following is switched off because a played key would otherwise move the chosen breakpoint,
    // as the end of this test shows, and the edits are meant for the one chosen at the start.
    plugIn->CtrlSetValue(kFollow, 0.0f);
    const float fOne = loudness(plugIn);
    // Guards the comparison below, which silence on both sides would pass.
    CHECK(fOne > 1e-4f);
    plugIn->CtrlSetValue(kCoilVolume, 4.0f);
    CHECK(loudness(plugIn) == doctest::Approx(4.0f * fOne).epsilon(0.1));
    plugIn->CtrlSetValue(kCommand, 7.0f); // a built-in model
    const float fModel = loudness(plugIn);
    // The command works like a button: once loudness has run Idle, it reads 0 again.
    CHECK(plugIn->CtrlValue(kCommand) == 0.0f);

    std::vector<char> v = SettingOf(*plugIn);
    CTestPlugIn other(NewInstanceCRhodesShell(), 1, 48000.0f);
    other->CtrlSetValue(kCoilVolume, 20.0f); // not yet followed, and replaced by the setting
    REQUIRE(other->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(loudness(other) == doctest::Approx(fModel).epsilon(0.01));

    std::vector<char> vSwapped = v; // of the other byte order, but for the breakpoints
    PSwapInt32(vSwapped.data(), 57);
    // This has to come after the swap, which would turn these bytes round as well. The count is
    // given because the text begins with a zero byte.
    std::copy_n("\0\6\1\0", 4, &vSwapped[4]); // version, byte order, sub-type
    // Sets a value that differs from the saved one again, so that a load without effect shows in
    // the checks below.
    other->CtrlSetValue(kCoilVolume, 20.0f);
    REQUIRE(other->SetSettings(vSwapped.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(other->CtrlValue(kCoilVolume) == plugIn->CtrlValue(kCoilVolume));
    CHECK(loudness(other) == doctest::Approx(fModel).epsilon(0.01));

    const int32_t iTooLong = 1 << 30;
    std::memcpy(v.data() + 24, &iTooLong, 4);
    // A refused setting must leave the plug-in as it was, so the loudness is compared after the
    // refusal, too.
    CHECK(other->SetSettings(v.data(), long(v.size()), 0, nullptr) != 0);
    CHECK(loudness(other) == doctest::Approx(fModel).epsilon(0.01));
    // A fresh copy, since the length in the old one is damaged and would cause the refusal by
    // itself.
    v = SettingOf(*plugIn);
    constexpr size_t kValueAt = 561; // the first of the lowest breakpoint
    const float fNone = NAN;
    // The offset 561 is no multiple of 4, so the float is copied bytewise instead of written
    // through a pointer. NaN makes every ordered comparison false, so a test for "below the
    // minimum or above the maximum" would let it through.
    std::memcpy(v.data() + kValueAt, &fNone, 4);
    CHECK(other->SetSettings(v.data(), long(v.size()), 0, nullptr) != 0);
    CHECK(loudness(other) == doctest::Approx(fModel).epsilon(0.01));

    other->CtrlSetValue(kFollow, 1.0f);
    for (int i = 0; i < 2; ++i) { // the same key again
        other->CtrlSetValue(kBreakpoint, 40.0f);
        loudness(other);
        // The Idle inside loudness ran before the note was played, so another one is needed for
        // the breakpoint to move to key 60. The second round makes sure that this also happens
        // when the key equals the last one followed.
        other->Idle();
        CHECK(other->CtrlValue(kBreakpoint) == 60.0f);
    }
}

TEST_CASE("Electric piano modeler: keys are in tune")
{
    CTestPlugIn plugIn(NewInstanceCRhodesShell(), 1, 48000.0f);
    for (int iKey : { 48, 57, 69 }) {
        CAPTURE(iKey);
        // Equal temperament around key 69: key 57 lies 12 semitones lower and gives 440 / 2 = 220
        // Hz.
        const double dHz = 440.0 * std::exp2((iKey - 69) / 12.0);
        CHECK(std::abs(CentsOff(PlayNotes(plugIn, { { 0.0, 0.5, iKey } }, 0.9)[0], 0.15, dHz, 48000.0)) < 0.3);
    }
}

TEST_CASE("Electric piano modeler: high keys are heard")
{
    CTestPlugIn plugIn(NewInstanceCRhodesShell(), 1, 48000.0f);
    const auto level = [&](int iKey) { return Peak(PlayNotes(plugIn, { { 0.0, 0.4, iKey } }, 0.9)); };
    CHECK(level(96) > 0.05f * level(60));
}

TEST_CASE("Electric piano modeler: a hammer that is long when soft and short when hard has its limits")
{
    enum : long { kSoftFall = 10, kHardFall = 11 };
    CTestPlugIn plugIn(NewInstanceCRhodesShell(), 1, 48000.0f);
    plugIn->CtrlSetValue(kSoftFall, 1.0f);
    plugIn->CtrlSetValue(kHardFall, 0.0f);
    plugIn->Idle();
    // The limit of 10 is 20 dB above full scale. It is there to catch a sound that runs away, not
    // to judge a normal level.
    CHECK(Peak(PlayNotes(plugIn, { { 0.0, 0.4, 60, 127 } }, 0.4)) < 10.0f);
}

TEST_CASE("Electric piano modeler: a coil that is tuned near half the rate stays quiet")
{
    enum : long { kCoilFrequency = 27 };
    for (float fFs : { 8000.0f, 16000.0f, 44100.0f }) {
        CTestPlugIn plugIn(NewInstanceCRhodesShell(), 1, fFs);
        // The frequency goes with the rate, 2000, 4000 and 11025 Hz, so each rate meets the same
        // relation between the two.
        plugIn->CtrlSetValue(kCoilFrequency, fFs / 4.0f);
        plugIn->Idle();
        CAPTURE(fFs);
        CHECK(Peak(PlayNotes(plugIn, { { 0.0, 0.4, 96 } }, 0.4)) < 10.0f);
    }
}

TEST_CASE("Electric piano: a new tuning of the host takes the place of the last one")
{
    enum : long { kWarmth = 11 };
    CTestPlugIn plugIn(NewInstanceCMarlinShell(), 1, 48000.0f);
    plugIn->CtrlSetValue(kWarmth, 0.0f);
    // Gives all 128 keys the same offset in the host's table first and notifies the plug-in
    // afterwards, so that the new values are there when it is told.
    const auto tune = [&](float fCents) {
        std::fill_n(plugIn.m_Host.m_aNoteTuning, 128, fCents);
        plugIn->NotifyTuningChanged(plugIn.m_lPosition);
    };
    const auto cents = [&] { return CentsOff(PlayNotes(plugIn, { { 0.0, 0.5, 57 } }, 0.5)[0], 0.15, 220.0, 48000.0); };
    // Offsets are measured against an untuned 220 Hz. If they added up, the second round would
    // still read 20 cents instead of 0, and the third 5 instead of -15.
    for (float fCents : { 20.0f, 0.0f, -15.0f }) { // told while the last note rings
        tune(fCents);
        CHECK(std::abs(cents() - double(fCents)) < 1.5);
    }
}

TEST_CASE("Electric piano: low notes die away as fast at high rates")
{
    // Compares the peak at 2.2 to 2.4 s with that at 0.2 to 0.4 s, so the overall level cancels
    // out. Key 28 is about 41 Hz, which puts some eight periods into each window.
    const auto fall = [](float fFs) {
        CTestPlugIn piano(NewInstanceCMarlinShell(), 1, fFs);
        const std::vector<float> v = PlayNotes(piano, { { 0.0, 2.5, 28 } }, 2.5)[0];
        const auto peak = [&](double dFrom) { return Peak(v, size_t(dFrom * fFs), size_t((dFrom + 0.2) * fFs)); };
        return peak(2.2) / peak(0.2);
    };
    CHECK(fall(96000.0f) == doctest::Approx(fall(48000.0f)).epsilon(0.02));
}

TEST_CASE("Electric piano: a tremolo in the song's time is as soft wherever the song starts, and behind any pause")
{
    enum : long { kRate = 19, kDepth, kStereo, kSync = 38 };
    const double dNote = 7.6; // late in the soft half of a bar
    const auto play = [=](double dFrom, const std::vector<TTestNote>& vBefore) {
        CTestPlugIn plugIn(NewInstanceCMarlinShell());
        for (auto [lIndex, f] :
             { std::pair(long(kSync), 1.0f), { kRate, 1.0f }, { kDepth, 100.0f }, { kStereo, 0.0f } })
            plugIn->CtrlSetValue(lIndex, f);
        plugIn.m_Transport.Play();
        // The song position runs at two per second: a start at 7.6 s is position 15.2.
        plugIn.m_Transport.JumpTo(2.0 * dFrom);
        plugIn->Reset();
        std::vector<TTestNote> v = vBefore;
        // Note times count from the start of the rendering, so the song time is turned into an
        // offset. Each rendering ends at 8 s of the song, wherever it began.
        v.push_back({ dNote - dFrom, 0.3, 60 });
        return 20.0f * std::log10(PeakOf(PlayNotes(plugIn, v, 8.0 - dFrom), dNote - dFrom, dNote - dFrom + 0.1));
    };
    const float fShort = play(0.0, { { dNote - 1.0, 0.1, 60 } });
    // Makes sure that the note really falls into the soft part; without any tremolo the
    // comparisons below would agree as well.
    CHECK(fShort < -20.0f);
    // Here the pause before the note lasts 2.9 s instead of 0.9 s; in the next line the song
    // starts right at the note.
    CHECK(std::abs(play(0.0, { { dNote - 3.0, 0.1, 60 } }) - fShort) < 0.5f);
    CHECK(std::abs(play(dNote, {}) - fShort) < 0.5f);
}

TEST_CASE("Electric piano: a drive that comes on leaves held notes without a crack and new ones their attack")
{
    enum : long { kGain = 14, kDrive = 32, kMode = 39 };
    for (const float fMode : { 0.0f, 2.0f }) {
        CAPTURE(fMode);
        // The drive is turned on dAhead seconds before the measured stretch. The held note is
        // always 1.0 s old by then, so both variants differ only in how long the drive has been
        // on.
        const auto play = [=](double dAhead, bool bNewNote) {
            CTestPlugIn plugIn(NewInstanceCMarlinShell());
            for (auto [lIndex, f] : { std::pair(long(kMode), fMode), { kGain, 15.0f }, { kDrive, 0.0f } })
                plugIn->CtrlSetValue(lIndex, f);
            PlayNotes(plugIn, { { 0.0, 9.0, 48 } }, 1.0 - dAhead);
            plugIn->CtrlSetValue(kDrive, 1.0f);
            PlayNotes(plugIn, {}, dAhead);
            return PlayNotes(plugIn, { { 0.0, bNewNote ? 9.0 : 0.0, 60, bNewNote ? 100 : 0 } }, 0.1);
        };
        // The reference has had the drive on for 0.5 s, so it contains the jumps that belong to
        // the driven sound itself. Anything well beyond them comes from switching it on.
        CHECK(LargestJump(play(0.0, false)[0]) < 2.0f * LargestJump(play(0.5, false)[0]));
        CHECK(PeakOf(play(0.0, true), 0.0, 0.03) > 0.9f * PeakOf(play(0.5, true), 0.0, 0.03));
    }
}

TEST_CASE("Electric piano: a first note has its attack when \"Treble\" is turned up together with it")
{
    enum : long { kTreble = 12 };
    // The time before the note is 0.3 s in all cases; dAhead only decides how much of it the new
    // treble has to settle.
    const auto attack = [](double dAhead) {
        CTestPlugIn plugIn(NewInstanceCMarlinShell());
        PlayNotes(plugIn, {}, 0.3 - dAhead);
        plugIn->CtrlSetValue(kTreble, 12.0f);
        PlayNotes(plugIn, {}, dAhead);
        return LargestBend(PlayNotes(plugIn, { { 0.0, 9.0, 60 } }, 0.02)[0], 256, 960); // behind the first block
    };
    CHECK(attack(0.0) > 0.9f * attack(0.1));
}

TEST_CASE("Electric piano: a ringing key goes on until a late hammer arrives, also when two come one after the other")
{
    enum : long { kHardDelay = 29 };
    CTestPlugIn plugIn(NewInstanceCMarlinShell());
    plugIn->CtrlSetValue(kHardDelay, 20.0f);
    const TSound out = PlayNotes(plugIn, { { 0.0, 9.0, 60 }, { 0.5, 9.0, 60 }, { 0.51, 9.0, 60 } }, 1.0);
    CHECK(PeakOf(out, 0.515, 0.525) > 0.8f * PeakOf(out, 0.48, 0.49));
    // The keys go down at samples 24000 and 24480. The first range covers both moments, the second
    // what follows them, so a ringing tone cut off at key down would show as a sharper bend in the
    // first.
    CHECK(LargestBend(out[0], 23900, 25200) < 1.5f * LargestBend(out[0], 25200, 30000));
}

TEST_CASE("Electric piano: nothing hums behind a note that no damper meets")
{
    enum : long { kModel = 1, kDamper = 5 };
    for (const float fModel : { 15.0f, 17.0f }) {
        CAPTURE(fModel);
        CTestPlugIn plugIn(NewInstanceCMarlinShell());
        plugIn->CtrlSetValue(kModel, fModel);
        plugIn->CtrlSetValue(kDamper, 0.0f);
        // The key is released at 0.6 s, so the sound has half a second to fall below 1e-4, which
        // is -80 dB.
        CHECK(PeakOf(PlayNotes(plugIn, { { 0.1, 0.5, 60 } }, 1.2), 1.1, 1.2) < 1e-4f);
    }
}
