/*
 * Plays notes through a whole engine whose sources read analysed test tones, and measures how loud
 * certain frequencies are in its output. A test gives recordings to the preset, sets controls, and
 * gets the left channel of a note from Play. Notes go on sounding until they are cleared, so a
 * test that reuses a rig clears them before it plays again. Levels are mostly compared with an
 * earlier run, as the gain of the engine is not known here.
 */
#include <doctest/doctest.h>
#include "SpectralPreset.h"

using namespace QuasarAudioLib2;

typedef EngineRig<SpectralPreset> Rig;

static std::vector<float> Play(Rig& rig, int iNote, float fSeconds = 1.0f)
{
    rig.NoteOn(iNote);
    // The start of the note is run but thrown away, so that attack and settling don't disturb the
    // levels. Both channels are cleared to keep them equally long.
    rig.RunSeconds(0.2f);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    rig.RunSeconds(fSeconds);
    return rig.m_vLeft;
}

TEST_CASE("Spectral element: notes play a recording at their pitch and at any speed")
{
    const auto pTone = Analyse(Tone(kMiddleC, 2.0f));
    // The last case is seven semitones down on a control that spans 96 around 0.5: 261.63 / 1.4983
    // = 174.61 Hz.
    const struct
    {
        char m_aWhat[40];
        QuasarParamID m_eParam;
        float m_fValue;
        int m_iNote;
        float m_fHz;
    } aCases[] = {
        { "as recorded", kNoParam, 0.0f, 60, kMiddleC },
        { "an octave higher", kNoParam, 0.0f, 72, 2.0f * kMiddleC },
        { "at a quarter of its speed", kAStrtch, 0.125f, 72, 2.0f * kMiddleC },
        { "tuned down by a fifth", kATunCrs, 0.5f - 7.0f / 96.0f, 60, 174.6141f },
    };
    float fLevel = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // A new rig for each case, so that neither settings nor notes carry over.
        Rig rig;
        rig.m_Preset.Play(0, pTone, 2.0);
        if (c.m_eParam != kNoParam)
            rig.m_Preset.Set(c.m_eParam, c.m_fValue);
        const auto v = Play(rig, c.m_iNote);
        // The first case sets the reference. The later ones must match it in loudness and not only
        // in pitch.
        if (fLevel == 0.0f)
            fLevel = LevelAt(v, 48000.0f, c.m_fHz);
        CHECK(ToneError(v, 48000.0f, c.m_fHz, fLevel) < 0.12f);
    }
    Rig fixed; // without the keys
    fixed.m_Preset.Play(0, pTone, 2.0);
    fixed.m_Preset.Set(kASpKtrk, 0);
    // Key 72 would double the pitch, but without key tracking it stays at the root.
    CHECK(ToneError(Play(fixed, 72), 48000.0f, kMiddleC, fLevel) < 0.12f);
}

TEST_CASE("Spectral element: controls and effects reach the sound, and notes give their effects back")
{
    Rig rig;
    rig.m_Preset.Play(0, Analyse(Tone(300.0f, 2.0f)), 2.0);
    const float fPlain = LevelAt(Play(rig, 60), 48000.0f, 300.0f);
    // The level goes with the cube of the control: 0.7937 cubed is 0.5, which is 6 dB.
    rig.m_Preset.Set(kASpVol, 0.7943f * 0.7937f); // 6 dB less
    rig.m_Audio.clearNotes(&rig.m_Preset);
    CHECK(LevelAt(Play(rig, 60), 48000.0f, 300.0f) / fPlain == doctest::Approx(0.5).epsilon(0.05));
    // The control covers 120 semitones from key 12 on. Key 67 is 392 Hz, so the tone at 300 Hz
    // lies below the cutoff.
    rig.m_Preset.Set(kASpHp, (67.0f - 12.0f) / 120.0f); // 392 Hz
    rig.m_Audio.clearNotes(&rig.m_Preset);
    CHECK(LevelAt(Play(rig, 60), 48000.0f, 300.0f) / fPlain < 0.02f);

    // "Freq Shift" in the second slot: all partials 12 bins up
    rig.m_Preset.Set(kASpHp, 0.0f);
    rig.m_Preset.Set(kASpE2On, 1);
    rig.m_Preset.Set(kASpEfT2, kSpectralFreqShift);
    // These are the strength, the shift and the upper limit of the second slot. A shift of 0.53 is
    // 0.03 above the middle, which makes 12 bins where 0.025 makes 10.
    rig.m_Preset.Set(kASpEP5, 1.0f);
    rig.m_Preset.Set(kASpEP6, 0.53f);
    rig.m_Preset.Set(kASpEP8, 1.0f);
    // If cleared notes kept their effects, the places would run out and the note measured below
    // would sound without its shift.
    for (int i = 0; i < 2200; ++i) { // more notes than there are places for effects
        rig.m_Audio.clearNotes(&rig.m_Preset);
        rig.NoteOn(60);
        rig.Run(1);
    }
    rig.m_Audio.clearNotes(&rig.m_Preset);
    const auto v = Play(rig, 60);
    // 12 bins of 21.53 Hz are 258 Hz, so the first partial moves from 300 to 558 Hz and leaves
    // nothing behind.
    CHECK(LevelAt(v, 48000.0f, 300.0f + 12.0f * 44100.0f / 2048.0f) / fPlain > 0.3f);
    CHECK(LevelAt(v, 48000.0f, 300.0f) / fPlain < 0.05f);
}

TEST_CASE("Spectral element: sources morph into each other without steps")
{
    Rig rig;
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Play(0, Analyse(Tone(kMiddleC, 2.0f)), 2.0);
    rig.m_Preset.Play(1, Analyse(Tone(1.5f * kMiddleC, 2.0f)), 2.0);
    // Clearing the notes makes the new note start at the new place instead of gliding there. The
    // result is the level of each source's own pitch.
    const auto At = [&](float fPlace) {
        rig.m_Preset.Set(kMorAllX, fPlace);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        const auto v = Play(rig, 60);
        return std::pair(LevelAt(v, 48000.0f, kMiddleC), LevelAt(v, 48000.0f, 1.5f * kMiddleC));
    };
    const auto [fA, fNoB] = At(0.0f);
    const auto [fNoA, fB] = At(1.0f);
    CHECK(fA > 0.01f);
    CHECK(fB == doctest::Approx(double(fA)).epsilon(0.1));
    CHECK(std::max(fNoA, fNoB) < 0.01f * fA);
    const auto [fHalfA, fHalfB] = At(0.5f);
    CHECK(fHalfA == doctest::Approx(double(fHalfB)).epsilon(0.1));
    CHECK(fHalfA > 0.2f * fA);

    // Across in a second: nothing that jumps
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.NoteOn(60);
    rig.m_Preset.Set(kMorAllX, 0.0f);
    rig.RunSeconds(0.2f);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    // The note is held while the place moves in 750 small steps, one before each call of Run.
    for (int i = 0; i < 750; ++i) {
        rig.m_Preset.Set(kMorAllX, float(i) / 750.0f);
        rig.Run();
    }
    float fStep = 0.0f;
    // The second difference shows jumps: it is small for a smooth wave (0.017 of the height for a
    // sine of 1000 Hz at 48000 Hz) but as high as the step itself where the sound breaks.
    for (size_t n = 2; n < rig.m_vLeft.size(); ++n)
        fStep = std::max(fStep, std::abs(rig.m_vLeft[n] - 2.0f * rig.m_vLeft[n - 1] + rig.m_vLeft[n - 2]));
    CHECK(fStep < 0.2f * rig.Peak());
}

TEST_CASE("Spectral element: a morphed source is heard where the first one has no zone, with the settings of all")
{
    const auto pTone = Analyse(Tone(kMiddleC, 2.0f));
    for (const bool bKeyTrack : { true, false }) {
        CAPTURE(bKeyTrack);
        Rig rig;
        rig.m_Preset.m_bMorphed = true;
        rig.m_Preset.Set(kMorAllX, 0.5f);
        for (int s = 0; s < 2; ++s) {
            rig.m_Preset.Play(s, pTone, 2.0);
            rig.m_Preset.Set(kASpKtrk + s, bKeyTrack);
        }
        // Note 72 is now outside of the first source's zone, so only the second one can be heard.
        rig.m_Preset.m_apZones[0]->m_iHiKey = 50;
        const float fHz = kMiddleC * (bKeyTrack ? 2.0f : 1.0f);
        const float fLevel = LevelAt(Play(rig, 72), 48000.0f, fHz);
        CHECK(fLevel > 0.01f);
        struct QuietZone : StandInZone
        {
            float getVolume() const override { return 0.5f * StandInZone::getVolume(); } // 18 dB less
        };
        // Zone volume is cubed as well: half of it gives 0.125 of the level.
        rig.m_Preset.m_apZones[1] = std::make_shared<QuietZone>();
        rig.m_Audio.clearNotes(&rig.m_Preset);
        CHECK(LevelAt(Play(rig, 72), 48000.0f, fHz) == doctest::Approx(0.125 * double(fLevel)).epsilon(0.05));
        rig.m_Preset.m_apZones[1] = std::make_shared<StandInZone>();
        rig.m_Preset.Set(kASpE1On, 1);
        rig.m_Preset.Set(kASpEfT1, kSpectralFreqShift);
        // The ids of a control follow each other by source. Both sources get the same values, so
        // those between them are the same too.
        for (int s = 0; s < 2; ++s)
            for (const auto& [id, f] : { std::pair(kASpEP1, 1.0f), { kASpEP2, 0.53f }, { kASpEP4, 1.0f } })
                rig.m_Preset.Set(id + s, f);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        // The partials have moved up by 258 Hz, so little may be left at the old pitch.
        CHECK(LevelAt(Play(rig, 72), 48000.0f, fHz) < 0.01f);
    }
}

TEST_CASE("Spectral element: pitches that were edited are heard, in a morph as well")
{
    for (const bool bMorphed : { false, true }) {
        CAPTURE(bMorphed);
        Rig rig;
        rig.m_Preset.m_bMorphed = bMorphed;
        rig.m_Preset.Play(0, Analyse(Tone(kMiddleC, 1.0f)), 1.0);
        // The recording was found to be 0.5 semitones off and is edited to 7.5. The difference of
        // 7 semitones is heard, a factor of 1.4983.
        rig.m_Preset.m_FoundPitch.insert(0.0f, 0.5f);
        rig.m_Preset.m_Pitch.insert(0.0f, 7.5f);
        if (bMorphed)
            rig.m_Preset.Play(1, rig.m_Preset.m_apData[0], 1.0);
        const auto v = Play(rig, 60);
        CHECK(LevelAt(v, 48000.0f, kMiddleC * 1.4983f) > 20.0f * LevelAt(v, 48000.0f, kMiddleC));
    }
}

TEST_CASE("Spectral element: old spectra morph with those of today")
{
    Rig rig;
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kMorAllX, 0.5f);
    // 400 frames at a distance of 128 samples last 1.16 s, enough for the marker at one second.
    // The frames have 256 bins against 1024 in the other source.
    rig.m_Preset.Play(0, OldData(2000.0f, 256, 400), 1.0);
    rig.m_Preset.Play(1, Analyse(Tone(kMiddleC, 1.0f)), 1.0);
    const auto v = Play(rig, 60, 0.5f);
    // 2000 Hz is no harmonic of middle C (the eighth is 2093 Hz), so it can only come from the old
    // data.
    CHECK(LevelAt(v, 48000.0f, 2000.0f) > 0.01f);
    CHECK(LevelAt(v, 48000.0f, kMiddleC) > 0.01f);
}
