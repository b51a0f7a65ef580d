/*
 * Tests the sample instrument through its shell and its preset: play and synth modes, modulators,
 * recordings that are still on their way, saved songs, pasting, history and automation. A case
 * makes a temporary home and then its own instruments. Changes go in by Choose, by set on the
 * preset, or by properties and commands; Finish lets the analyses that they start run out, and
 * then the case checks fields or listens. Songs travel as the bytes of SettingOf into SetSettings,
 * often of a second instrument, which has to end in the same state. Where Finish is left out, the
 * overlap with pending work is what counts.
 */
#include "platform/Bundles.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/SampleInstrument.h"
#include <chrono>
#include <filesystem>
#include <thread>

TEST_CASE("Sample instrument: each play mode moves through the recording in its own way")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    const struct
    {
        char m_aWhat[48];
        long m_lPosition;
        float m_fControl;
        bool m_bHighFirst, m_bHighThen, m_bGoesOn; // heard in the first half second, in the next two, and afterwards
    } aCases[] = {
        { "classic: once, as it is", 0, 0.5f, false, true, false },
        { "loop: again and again", 1, 0.5f, false, true, true },
        { "scrub: around the handle", 2, 0.5f, false, false, true },
        { "bow: to and fro", 3, 0.0f, false, true, true },
        { "arp: always from the handle on", 4, 0.5f, false, false, true },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CSampleInstrument instrument;
        instrument.Load(file);
        instrument.Choose(kQAPlayMode, c.m_lPosition);
        instrument.m_Preset.setFloat(kXyPad1x, c.m_fControl);
        instrument.m_Preset.setFloat(kContrl3, 1.0f); // where the loop ends
        instrument.Note(instrument.m_lPosition, 60, 100);
        const auto first = instrument.Listen(0.5);
        CHECK(first.m_fLow > 0.02f);
        CHECK((first.m_fHigh > 0.02f) == c.m_bHighFirst);
        // Listen renders two more seconds inside the check. Without this call the last measurement
        // would begin at 0.5 s instead of 2.5 s, and the mode that plays once would still be
        // heard.
        CHECK((instrument.Listen(2.0).m_fHigh > 0.02f) == c.m_bHighThen);
        const auto last = instrument.Listen(2.0);
        CHECK((last.m_fLow + last.m_fHigh > 0.02f) == c.m_bGoesOn);
    }
}

TEST_CASE("Sample instrument: a modulator without a chosen target is none")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    instrument.m_Preset.set(kCSCur, 0);
    instrument.m_Preset.set(kQAModSource1, 1); // "Waveform Y"
    CHECK(instrument.m_Preset.quick.ModSource[0] == 1);
}

TEST_CASE("Sample instrument: a modulator that is off for the moment shows its depth, and stays in the song")
{
    const CTestHome home("x");
    CSampleInstrument instrument, opened;
    instrument.m_Preset.set(kQASelectedParamID, kAPan);
    instrument.m_Preset.set(kQAModSource2, 3); // velocity
    instrument.m_Preset.setFloat(kMr2Depth, 0.85f);
    // Switched off after its depth was set: the row has to keep source 3 and depth 0.85 while it
    // is off, and the song has to carry both.
    instrument.m_Preset.set(kMr2On, 0);
    const std::vector<char> v = SettingOf(instrument.m_Shell);
    REQUIRE(opened.m_Shell.SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    // The row shows the modulator of the selected parameter, so the opened instrument selects the
    // same one before its values are compared.
    opened.m_Preset.set(kQASelectedParamID, kAPan);
    for (CSampleInstrument* p : { &instrument, &opened }) {
        CHECK(p->m_Preset.getParamInt(kMr2On, true) == 0);
        CHECK(p->m_Preset.getParamInt(kQAModSource2, true) == 3);
        CHECK(p->m_Preset.getParamFloat(kMr2Depth, true) == doctest::Approx(0.85f));
    }
}

TEST_CASE("Sample instrument: of quick changes the last mode holds, and its sound is there")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    instrument.Load(file);
    SampleQuasarPreset& preset = instrument.m_Preset;
    const struct
    {
        int m_aModes[3];
        bool m_bFinishBetween;
    } aCases[] = { { { kQuickAdditive, kQuickSpectral, kQuickAdditive }, false },
                   { { kQuickGranular, kQuickAdditive, kQuickSpectral }, false },
                   { { kQuickAdditive, kQuickGranular, kQuickGranular }, true } };
    for (auto const& c : aCases) {
        for (int iMode : c.m_aModes) {
            instrument.Choose(kQAS1SynthMode, iMode);
            if (c.m_bFinishBetween)
                instrument.Finish();
        }
        instrument.Finish();
        const int iMode = c.m_aModes[2];
        CAPTURE(iMode);
        CHECK(preset.quick.SynthMode[0] == iMode);
        CHECK(preset.sources[0].AdOn == (iMode == kQuickAdditive));
        CHECK(preset.sources[0].SpOn == (iMode == kQuickSpectral));
        CHECK(preset.sources[0].GrOn == (iMode == kQuickGranular));
        instrument.Note(instrument.m_lPosition, 60, 100);
        CHECK(instrument.Listen(0.5).m_fLow > 0.02f);
        // Velocity 0 ends the note, and the second of rendering lets it fade, so the next set
        // starts from silence and its level is its own.
        instrument.Note(instrument.m_lPosition, 60, 0);
        instrument.Listen(1.0);
    }
    // A recording that is still on its way arrives all the same
    const TTempSoundFile other(std::vector<float>(size_t(kFs), 0.25f));
    const KolxReleaseScope scope;
    instrument.m_Shell.SetProperty(MakePropertyID(1005), KolxLend(KolxStringCreate(other.m_sPath)));
    // The mode is chosen before Finish, while the recording is still being loaded. Neither request
    // may cancel the other: the last two checks want the new path and the spectral mode together.
    instrument.Choose(kQAS1SynthMode, kQuickSpectral);
    instrument.Finish();
    CHECK(preset.getZoneSourceSampleFilename(0, 0) == other.m_sPath);
    CHECK(preset.sources[0].SpOn);
}

TEST_CASE("Sample instrument: menus with an order of their own, and what follows a choice")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    const struct
    {
        int m_id;
        long m_lPosition;
        int m_iStored;
        char m_aText[16];
    } aCases[] = { { kQAPlayMode, 1, kQuickLoop, "Loop" },
                   { kQAPlayMode, 2, kQuickScrub, "Scrub" },
                   { kQAS1SynthModeAdd, 4, kQuickAddFormantSynth, "Formant Synth" },
                   { kQAS1SynthModeSpec, 5, kQuickNoise, "Noise" } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aText);
        instrument.Choose(c.m_id, c.m_lPosition);
        CHECK(preset.getParamInt(c.m_id, true) == c.m_iStored);
        CHECK(instrument.m_Shell.CtrlGetFaderPosition(c.m_id) == c.m_lPosition);
        CHECK(preset.getParamString(QuasarParamID(c.m_id), -1.0f, true) == c.m_aText);
        // Writes the parameter's own float back to it. A rounding loss on the way from value to
        // float and back would land on a neighbouring entry here.
        preset.setParamFloat(c.m_id, preset.getParamFloat(c.m_id, true), true, kSourceUser);
        CHECK(preset.getParamInt(c.m_id, true) == c.m_iStored);
    }

    // Loops have two sources; the others come back afterwards
    preset.set(kQAPlayMode, kQuickClassic);
    preset.set(kCOn, 1);
    preset.set(kQAPlayMode, kQuickLoop);
    CHECK_FALSE(preset.isSourceOn(2));
    // Loop mode has sources 0 and 1, so choosing 3 has to end at 1, the last one there.
    preset.set(kSCur, 3);
    CHECK(preset.SCur == 1);
    // After these two lines B is off by choice, while C is off because of the mode. Going on to
    // the arpeggiator must therefore bring C back and leave B off.
    preset.set(kBOn, 1);
    preset.set(kBOn, 0); // a choice of its own
    preset.set(kQAPlayMode, kQuickLoop);
    preset.set(kQAPlayMode, kQuickArp);
    CHECK(preset.isSourceOn(2));
    CHECK_FALSE(preset.isSourceOn(1));
    CHECK(preset.arps[0].NStep[0] == 16);
    // A and C take turns, so C has the second half of a cycle and its curve is 1 at 0.75. The map
    // constants lie one above the index of their curve, as in kMapApplied - 1 further down, so
    // kMapArpStep + 1 belongs to the third source and kMapArpStep to B, which is off and has an
    // empty curve.
    CHECK(preset.modMapCurves[SampleQuasarPreset::kMapArpStep + 1].getCurveValueAt(0.75f) == 1.0f); // C, the second
    CHECK(preset.modMapCurves[SampleQuasarPreset::kMapArpStep].empty());

    // Several sources that are edited change together
    preset.set(kQAPlayMode, kQuickClassic);
    preset.set(kSCur, 0);
    for (int s = 0; s < 3; ++s)
        preset.set(kQAS1Edit + s, s != 1);
    preset.setFloat(kAPan, 0.25f);
    CHECK(preset.getParamFloat(kCPan, true) == 0.25f);
    CHECK(preset.getParamFloat(kBPan, true) == 0.5f);
    preset.sources[2].Pan.setSlotDepth(0, 0.5f); // left by an earlier modulator
    preset.set(kQASelectedParamID, kAPan);
    preset.set(kQAModSource1, 15);
    for (int s : { 0, 2 }) {
        CAPTURE(s);
        CHECK(preset.sources[s].Pan.getSlotSelector(0) == kModLfo);
        CHECK(preset.sources[s].Pan.getSlotDepth(0) == 1.0f);
    }
    preset.set(kQASelectedParamID, kAPos); // stays selected with another source
    preset.set(kSCur, 2);
    preset.set(kQAModSource1, 15);
    for (int s : { 0, 2 })
        CHECK(preset.sources[s].Pos.getSlotSelector(7) == kModLfo);
    for (int s = 0; s < 3; ++s)
        preset.set(kQAS1Edit + s, s == 2);
    // The selected parameter is still A's position, though C is now the current source and the
    // only one marked. Both the marks and the current source give way to the selection: A changes
    // to 13, and C keeps what it got from 15.
    preset.set(kQAModSource1, 13); // only for the selected one
    CHECK(preset.sources[0].Pos.getSlotSelector(7) == kModAhdsr);
    CHECK(preset.sources[2].Pos.getSlotSelector(7) == kModLfo);
}

TEST_CASE("Sample instrument: a modulator in place of the jitter's control leaves the source near its handle")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    preset.set(kQAPlayMode, kQuickScrub);
    preset.set(kQASelectedParamID, kXyPad1x);
    auto& jitter = *preset.sources[0].Pos.getSlotSignal(1); // 0.5: none
    constexpr int kVelocity = 3, kKeyFollow = 4;
    for (int iFrom : { kVelocity, kKeyFollow, 0 }) {
        CAPTURE(iFrom);
        preset.set(kQAModSource3, iFrom);
        CHECK(jitter.m_fValue == 0.5f);
        if (iFrom == 0)
            continue;
        const float fCentre = iFrom == kKeyFollow ? 0.5f : 0.0f; // what a modulator at rest adds
        // Option 2 holds the number of a curve counted from 1, so 1 is subtracted for the index.
        // The difference is what the curve adds to a resting modulator: for key follow a value of
        // 0.505 at 0.5 gives 0.005, within the 0.01 that is allowed.
        const float f = preset.modMapCurves[jitter.getSlotOption(2) - 1].getCurveValueAt(fCentre) - fCentre;
        CHECK(f >= 0.0f);
        CHECK(f <= 0.01f);
    }
}

TEST_CASE("Sample instrument: the main filter stays on when its mode is chosen again, and is off in a new sound")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    preset.set(kF1On, 1);
    preset.set(kQAFilterGlobalMode, 1);
    CHECK(preset.mainFilters[0].On);
    preset.set(kQAFilterGlobalMode, 0);
    CHECK_FALSE(preset.mainFilters[0].On);
    preset.clear({});
    CHECK(preset.quick.FilterGlobalMode);
    CHECK_FALSE(preset.mainFilters[0].On);
    CHECK(preset.mainFilters[0].Type == SampleQuasarPreset::quickFilterType(preset.quick.FilterType)); // as it says
}

TEST_CASE("Sample instrument: each source's control moves the modulated rate of the arpeggiator")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    preset.set(kQAPlayMode, kQuickArp);
    preset.set(kQASelectedParamID, kXyPad1x);
    preset.set(kQAModSource3, 3); // velocity
    // Sets a control and reads the applied curve at 0, the low end of velocity. The curve has to
    // be recalculated by setFloat itself, since nothing renders or idles in between.
    const auto rate = [&](int id, float fValue) {
        preset.setFloat(id, fValue);
        return preset.modMapCurves[SampleQuasarPreset::kMapApplied - 1].getCurveValueAt(0.0f);
    };
    const float fSlow = rate(kXyPad1x, 0.1f), fFast = rate(kXyPad1x, 0.9f);
    CHECK(fSlow != fFast);
    CHECK(rate(kXyPad1y, 0.1f) == fSlow);
}

TEST_CASE("Sample instrument: what modulates the arpeggiator's rate does so whatever was chosen before")
{
    const CTestHome home("x");
    constexpr int kWaveformY = 1, kVelocity = 3;
    // Measures how many cycles the arpeggiator makes in a second, after choosing the given
    // modulators one after the other. A new instrument is made for each call, so results differ by
    // the arguments alone.
    const auto rate = [](std::vector<int> const& vModulators, int iSource = 0, bool bOtherMode = false) {
        CSampleInstrument instrument;
        SampleQuasarPreset& preset = instrument.m_Preset;
        preset.set(kQASelectedParamID, kAPan);
        preset.set(kQAModSource1, kWaveformY); // shown in a row that the rate doesn't have
        preset.set(kQAPlayMode, kQuickArp);
        preset.set(kAOn + iSource, 1);
        preset.set(kAOn, iSource == 0);
        preset.set(kQASelectedParamID, kXyPad1x);
        for (int iModulator : vModulators)
            preset.set(kQAModSource3, iModulator);
        if (bOtherMode)
            for (int iMode : { kQuickBow, kQuickArp })
                preset.set(kQAPlayMode, iMode);
        QuasarAudioInterface& engine = *preset.getShellInterface()->getAudio();
        instrument.Note(instrument.m_lPosition, 60, 100);
        instrument.Run(512);
        float fCycles = 0.0f, fBefore = engine.getArpSequencerPhase(0);
        for (int i = 0; i < 750; ++i) { // a second
            instrument.Run(64);
            const float fNow = engine.getArpSequencerPhase(0);
            // The phase runs from 0 to 1 and starts again. From 0.98 to 0.03 the difference is
            // -0.95, and adding 1 gives the 0.05 that it really moved. This holds as long as 64
            // samples take less than a full cycle.
            fCycles += fNow < fBefore ? fNow - fBefore + 1.0f : fNow - fBefore;
            fBefore = fNow;
        }
        return fCycles;
    };
    const auto same = [](float f) { return doctest::Approx(f).epsilon(0.02); };
    const float fOwn = rate({}), fHeight = rate({ kWaveformY }), fVelocity = rate({ kVelocity });
    CHECK(fOwn > 0.1f);
    CHECK(fHeight > 1.5f * fOwn); // it adds to what the control says
    // A trailing 0 takes the modulator away, which has to bring the plain rate back. The next
    // checks reach one state by different ways and allow 2 percent between the counts.
    CHECK(rate({ kWaveformY, 0 }) == same(fOwn));
    CHECK(rate({ kVelocity, kWaveformY }) == same(fHeight));
    CHECK(rate({ kWaveformY }, 0, true) == same(fHeight));
    CHECK(rate({ kVelocity }, 1) == same(fVelocity));
}

TEST_CASE("Sample instrument: a song takes nothing over from the one before")
{
    const CTestHome home("x");
    CSampleInstrument song, used;
    song.m_Preset.set(kQAPlayMode, kQuickArp);
    const std::vector<char> vSong = SettingOf(song.m_Shell);
    SampleQuasarPreset& preset = used.m_Preset;
    preset.set(kQASelectedParamID, kXyPad1y);
    preset.set(kQAModSource3, 3); // velocity
    for (int iMode : { kQuickScrub, kQuickClassic })
        preset.set(kQAPlayMode, iMode);
    for (int id : { int(kBOn), int(kQAPlayMode), int(kQAFilterType) }) // they wait for the next idle work
        used.m_Shell.CtrlSetFaderPosition(id, 1, kSourceAutomation);
    // The three automated changes are still waiting when the song arrives. Idle comes after it, so
    // changes left in the queue would now alter the song, and the comparison byte by byte would
    // notice.
    REQUIRE(used.m_Shell.SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0);
    used.m_Shell.Idle();
    CHECK(SettingOf(used.m_Shell) == vSong);
    preset.set(kQAPlayMode, kQuickClassic);
    CHECK_FALSE(preset.sources[1].Strtch.isSlotActive(SampleQuasarPreset::kPlayModeModSlot));
}

TEST_CASE("Sample instrument: sources keep their tuning, tempo and knobs through other synth modes")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kBOn, 1);
    preset.set(kSCur, 0);
    for (int id : { kQAS1Edit, kQAS2Edit }) // together
        preset.set(id, 1);
    preset.setFloat(kZnTunFin, 0.75f);
    preset.setFloat(kSSTempo, 0.09f);
    preset.setFloat(kQAS1SynthModeParam1, 0.2f);
    const auto choose = [&](int id, int iValue) {
        preset.set(id, iValue);
        instrument.Finish();
    };
    choose(kQAS1SynthMode, kQuickAdditive);
    choose(kQAS1SynthModeAdd, kQuickPartials);
    // The knob goes from 0.05 with Partials to the default with Harmonic and to 0.05 again on the
    // way back. The value is kept for the effect while the parameter itself returns to its
    // default, or a setting without a knob would go on shaping the sound.
    preset.setFloat(kAAdNOsc, 0.05f);
    choose(kQAS1SynthModeAdd, kQuickHarmonic); // it has no knob for the number of partials
    CHECK(preset.getParamFloat(kAAdNOsc, true) == preset.getParamDefaultFloat(kAAdNOsc));
    choose(kQAS1SynthModeAdd, kQuickPartials);
    CHECK(preset.getParamFloat(kAAdNOsc, true) == 0.05f);
    choose(kQAS1SynthMode, kQuickGranular);
    for (int s : { 0, 1 }) {
        CAPTURE(s);
        CHECK(findZone(preset, s, 0)->fineTune == 0.75f);
        CHECK(preset.sources[s].SSTempo == 0.09f);
        // This was set as the first knob while the source had grains. The same control stands for
        // other parameters in other modes, and here it has to be back as the grain size, in both
        // edited sources.
        CHECK(preset.getParamFloat(kAGrSize + s, true) == 0.2f);
    }
    preset.clearCurrentSource();
    CHECK(preset.quick.SynthModeParam[preset.SCur][0] == preset.getParamDefaultFloat(kAGrSize));
}

// As hosts hand them over
static KolxRef<__KolxDictionary> ImportOf(std::vector<std::string> const& vFiles, std::vector<long> const& vRange = {})
{
    const auto pFiles = KolxAdopt(__KolxArray::CreateMutable()), pRange = KolxAdopt(__KolxArray::CreateMutable());
    for (std::string const& s : vFiles)
        pFiles->Append(KolxAdopt(__KolxURL::CreateFromPath(s.c_str(), false)).Get());
    for (long l : vRange)
        pRange->Append(KolxAdopt(KolxNumberWithLong(l)).Get());
    auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    pDictionary->Put("SettingsContext", KolxNumberWithInt(14));
    pDictionary->Set("SettingsImportFileURLs", pFiles.Get());
    if (!vRange.empty())
        pDictionary->Set("SettingsImportSampleStartEnd", pRange.Get());
    return pDictionary;
}

TEST_CASE("Sample instrument: hosts hand it recordings in place of settings")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 1046.5)), other(Tones(440.0, 440.0));
    const struct
    {
        char m_aWhat[40];
        std::vector<std::string> m_vFiles;
        std::vector<long> m_vRange;
        long m_lStatus, m_lStart, m_lEnd;
    } aCases[] = {
        { "whole", { file.m_sPath }, {}, 0, 0, 96000 },
        { "a part of it", { file.m_sPath }, { 12000, 60000 }, 0, 12000, 60000 },
        { "a range that ends before it begins", { file.m_sPath }, { 60000, 12000 }, 0, 0, 96000 },
        { "half a range", { file.m_sPath }, { 12000 }, 0, 0, 96000 },
        { "two files", { file.m_sPath, other.m_sPath }, {}, -1006, -1, -1 },
        { "none", {}, {}, -1006, -1, -1 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CSampleInstrument instrument;
        // An import that is still waiting when the next one comes. Its range of 1000 to 30000 must
        // not stay behind: the case without a range expects 0 to 96000, and the refused ones
        // expect no recording at all.
        instrument.m_Shell.OnSetNonPSTSettings(nullptr, 0, 0, ImportOf({ "/none.wav" }, { 1000, 30000 }).Get());
        CHECK(instrument.m_Shell.OnSetNonPSTSettings(nullptr, 0, 0, ImportOf(c.m_vFiles, c.m_vRange).Get()) ==
              c.m_lStatus);
        instrument.Finish();
        if (c.m_lStatus != 0) {
            CHECK(instrument.m_Preset.getZoneSourceSampleFilename(0, 0).empty());
            continue;
        }
        for (int s = 0; s < kQuasarSources; ++s) {
            long lStart = -1, lEnd = -1, lFrames = -1;
            instrument.m_Preset.getZoneSamplePositions(s, 0, lStart, lEnd, lFrames);
            CHECK(std::abs(lStart - c.m_lStart) <= 1);
            CHECK(std::abs(lEnd - c.m_lEnd) <= 1);
            // The handle is in seconds, the zone in frames: a start at 12000 is 0.25 s at 48000
            // per second. The handle must not lie before the part that plays.
            CHECK(instrument.m_Preset.getHandlePosition(s) >= double(lStart - 1) / double(kFs));
        }
    }
    { // one that is removed while it analyses
        CSampleInstrument instrument;
        const KolxReleaseScope scope;
        instrument.m_Shell.SetProperty(MakePropertyID(1005), KolxLend(KolxStringCreate(file.m_sPath)));
    }
    // The instrument is gone by now. Work that its analysis left on the main loop gets its turn
    // here and must not reach for it.
    MainLoop::Run(0.02);
}

TEST_CASE("Sample instrument: what is asked for while a recording is on its way comes with it, or without it")
{
    const CTestHome home("x");
    // Declared before the instrument, so it is destroyed after it: the instrument is given the
    // address of this host and never gets its first one back.
    struct : CTestHost
    {
        CFileRef* GetProjectFile() override { return new CFileRef(m_sProject.c_str()); }
        std::string m_sProject;
    } host; // reversed recordings are files of the project
    host.m_sProject = home.Path() + "/x/song";
    const TTempSoundFile file(Tones(261.6, 1046.5)), other(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.m_Shell.SetHost(&host);
    instrument.Load(other);
    const auto part = [&] {
        long lStart = -1, lEnd = -1, lFrames = -1;
        preset.getZoneSamplePositions(0, 0, lStart, lEnd, lFrames);
        return std::to_string(lStart) + "-" + std::to_string(lEnd);
    };
    // Imports the middle second of the file: half a second of the low tone, then half a second of
    // the high one.
    const auto drop = [&] {
        instrument.m_Shell.OnSetNonPSTSettings(nullptr, 0, 0, ImportOf({ file.m_sPath }, { 24000, 72000 }).Get());
    };
    const std::vector<char> vSong = SettingOf(instrument.m_Shell);
    // The import is overtaken by a song before it arrives. It has to be dropped, or it would later
    // replace the recording that the song brought back.
    drop();
    REQUIRE(instrument.m_Shell.SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0); // undone at once
    instrument.Finish();
    CHECK(preset.getZoneSourceSampleFilename(0, 0) == other.m_sPath);
    CHECK(part() == "0-96000");

    for (int iMode : { kQuickGranular, kQuickSpectral }) {
        CAPTURE(iMode);
        preset.set(kQAPitchLock, 0);
        preset.set(kQASampleReverse, 0);
        instrument.Finish();
        drop();
        // Three requests reach the preset while the dropped file is still on its way. They have to
        // be applied to that file once it is there, instead of to the recording that it replaces.
        preset.set(kQAPitchLock, 1);
        preset.set(kQAS1SynthMode, iMode);
        preset.set(kQASampleReverse, 1);
        instrument.Finish();
        CHECK(preset.quick.PitchLock);
        CHECK(preset.quick.SampleReverse);
        CHECK(preset.getZoneSourceSampleFilename(0, 0) == file.m_sPath);
        CHECK(preset.quick.SynthMode[0] == iMode);
        // A reversal mirrors positions: 96000 - 72000 is 24000 and 96000 - 24000 is 72000, so this
        // part is its own mirror image and the text is the same in either direction.
        CHECK(part() == "24000-72000");
        preset.set(kQAPitchLock, 0);
        instrument.Finish();
        instrument.Note(instrument.m_lPosition, 60, 100);
        CHECK(instrument.Listen(0.3).m_fHigh > 0.02f); // the end comes first
        instrument.Note(instrument.m_lPosition, 60, 0);
        instrument.Listen(1.0);
    }
}

TEST_CASE("Sample instrument: a new recording leaves modulators, and what depends on its length and tempo follows")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kQAPlayMode, kQuickBow);
    instrument.Choose(kQAS1SynthMode, kQuickAdditive);
    instrument.Finish();
    preset.setFloat(kSSTempo, 0.12f);
    preset.set(kQAS1SpeedSync, 1);
    instrument.m_Shell.OnSetNonPSTSettings(nullptr, 0, 0, ImportOf({ file.m_sPath }, { 24000, 48000 }).Get());
    instrument.Finish();
    CHECK(preset.sources[0].AdSym.getSlotSelector(0) == kModPerform); // the handle's height
    CHECK_FALSE(preset.quick.SpeedSync[0]);                           // there is nothing that it could follow
    const auto way = [&] { return preset.modMapCurves[SampleQuasarPreset::kMapLfoDepth - 1].getCurveValueAt(0.9f); };
    const float fShort = way();
    preset.calculateLFODepthModMap();
    CHECK(way() == fShort);
    const KolxReleaseScope scope;
    const auto pPart = KolxAdopt(__KolxDictionary::CreateMutable());
    pPart->Put("startSamplePos", KolxNumberWithLong(0));
    pPart->Put("endSamplePos", KolxNumberWithLong(96000));
    instrument.m_Shell.SetProperty(MakePropertyID(kPropPositions), pPart.Get());
    // The part grows from 24000 to 96000 frames, four times as long, so the depth has to fall to a
    // quarter.
    CHECK(way() == doctest::Approx(0.25f * fShort));
}

TEST_CASE("Sample instrument: what comes over a song before the set-up is saved with it or in its place")
{
    const CTestHome home("x");
    const std::vector<char> vSong = SettingOf(CSampleInstrument().m_Shell),
                            vQuasar = SettingOf(*CTestPlugIn(CreateQ2Instance(), 0, kFs)), vOther(400, 'x');
    const struct
    {
        char m_aWhat[32];
        std::vector<char> m_vSetting; // empty: a dictionary alone
        KolxRef<__KolxDictionary> m_pDictionary;
        std::vector<char> m_vSaved;
        bool m_bImport;
    } aCases[] = { { "the synthesizer's", vQuasar, {}, vQuasar, false },
                   { "a recording", {}, ImportOf({ "/a.wav" }), vSong, true },
                   { "two recordings", {}, ImportOf({ "/a.wav", "/b.wav" }), vSong, false },
                   { "something else", vOther, {}, vSong, false } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Made without CTestPlugIn, which is given the sample rate, so both settings reach the
        // shell before it is set up.
        const std::unique_ptr<CPlugInShell> pEarly(CreateSampleQuasarInstance());
        pEarly->SetSettings(vSong.data(), long(vSong.size()), 0, nullptr);
        pEarly->SetSettings(c.m_vSetting.empty() ? nullptr : c.m_vSetting.data(), long(c.m_vSetting.size()), 0,
                            c.m_pDictionary.Get());
        CHECK(SettingOf(*pEarly) == c.m_vSaved);
        const auto pSaved = KolxAdopt(__KolxDictionary::CreateMutable());
        pEarly->GetSettings(nullptr, pSaved.Get());
        CHECK((pSaved->Get("SettingsImportFileURLs") != nullptr) == c.m_bImport);
    }
    // Without a song below them, recordings take each other's place
    const std::unique_ptr<CPlugInShell> pEarly(CreateSampleQuasarInstance());
    // The second import has no range. Merging it key by key into the first would leave 12000 to
    // 30000 behind, so the key has to be gone at the end.
    for (std::vector<long> const& vRange : { std::vector<long>{ 12000, 30000 }, {} })
        pEarly->SetSettings(nullptr, 0, 0, ImportOf({ "/a.wav" }, vRange).Get());
    const auto pSaved = KolxAdopt(__KolxDictionary::CreateMutable());
    pEarly->GetSettings(nullptr, pSaved.Get());
    CHECK(pSaved->Get("SettingsImportSampleStartEnd") == nullptr);
}

TEST_CASE("Sample instrument: settings bring back sound and modes, and leave a locked recording")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6)), other(Tones(1046.5, 1046.5));
    CSampleInstrument saved;
    saved.Load(file);
    saved.Choose(kBOn, 1);
    saved.Choose(kQAS2SynthMode, kQuickSpectral);
    saved.Finish();
    saved.Choose(kQAPlayMode, 3); // Bow
    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    // Asked without a buffer first, GetSettings returns the size that the second call then fills.
    // The dictionary goes along in both calls and is handed to SetSettings together with the
    // bytes.
    std::vector<char> vSettings(size_t(saved.m_Shell.GetSettings(nullptr, pDictionary.Get())));
    saved.m_Shell.GetSettings(vSettings.data(), pDictionary.Get());

    for (const bool bLocked : { false, true }) {
        CAPTURE(bLocked);
        CSampleInstrument instrument;
        instrument.Load(other);
        instrument.Choose(kQASampleLock, bLocked);
        for (int i = 0; i < 2; ++i) // the next one comes before the locked recording is there
            REQUIRE(instrument.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()),
                                                   CPlugInShell::kLoadAsDefault, pDictionary.Get()) == 0);
        instrument.Finish();
        SampleQuasarPreset& preset = instrument.m_Preset;
        CHECK(preset.quick.PlayMode == kQuickBow);
        CHECK(preset.quick.SynthMode[1] == kQuickSpectral);
        CHECK(preset.isSpectralOn(1));
        CHECK(preset.getZoneSourceSampleFilename(0, 0) == (bLocked ? other : file).m_sPath);
        // Played at the root key, the recording keeps its own pitch, so the two files can be told
        // apart by level: 1046.5 Hz sounds with the lock, 261.6 Hz without.
        instrument.Note(instrument.m_lPosition, preset.quick.RootKey, 100);
        const auto heard = instrument.Listen(1.0);
        CHECK((heard.m_fHigh > heard.m_fLow) == bLocked);
        CHECK(heard.m_fHigh + heard.m_fLow > 0.02f);
    }
}

TEST_CASE("Sample instrument: what was saved before a new mode's sound was there has that mode all the same")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument saved, restored;
    saved.Load(file);
    saved.Choose(kQAS1SynthMode, kQuickSpectral);
    // Saved without Finish, while the spectral analysis may still be running. The song has to
    // carry the chosen mode, not the grains that it replaces, and the restored instrument has to
    // get the sound by itself.
    const std::vector<char> vSettings = SettingOf(saved.m_Shell);
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    restored.Finish();
    CHECK(restored.m_Preset.sources[0].SpOn);
    CHECK_FALSE(restored.m_Preset.sources[0].GrOn);
    restored.Note(restored.m_lPosition, 60, 100);
    CHECK(restored.Listen(0.5).m_fLow > 0.02f);
}

TEST_CASE("Sample instrument: a mode that was chosen while the recording was missing sounds once it is back")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    const struct
    {
        int m_iSaved, m_iChosen, m_iEffect; // modes
    } aCases[] = {
        { kQuickGranular, kQuickAdditive, kQuickHarmonic },
        { kQuickGranular, kQuickSpectral, kQuickLowHighCut },
        { kQuickAdditive, kQuickGranular, -1 },
        { kQuickSpectral, kQuickAdditive, kQuickAddFormant }, // both have formants
        { kQuickAdditive, kQuickAdditive, -1 },               // as it was: nothing to do
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iSaved);
        CAPTURE(c.m_iChosen);
        const std::string sElsewhere = home.Path() + "/" + std::to_string(&c - aCases) + ".wav"; // in nobody's memory
        CSampleInstrument saved, away, back;
        saved.Load(file);
        saved.m_Preset.set(kQAS1SynthMode, c.m_iSaved);
        saved.Finish();
        std::vector<char> vSettings = SettingOf(saved.m_Shell);
        if (c.m_iSaved == kQuickGranular) {
            std::string sText(vSettings.begin(), vSettings.end());
            // Replaces the path wherever it occurs. The new path must not contain the old one, or
            // the search would find it again without end.
            for (size_t u; (u = sText.find(file.m_sPath)) != sText.npos;)
                sText.replace(u, file.m_sPath.size(), sElsewhere);
            vSettings.assign(sText.begin(), sText.end());
        }
        // The recording now lies under a name that the settings don't know, with neither its first
        // path nor the replaced one leading to it, so the next instrument opens without it.
        std::filesystem::rename(file.m_sPath, sElsewhere + "~");
        REQUIRE(away.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
        away.m_Preset.set(kQAS1SynthMode, c.m_iChosen);
        if (c.m_iEffect >= 0)
            away.m_Preset.set(c.m_iChosen == kQuickAdditive ? kQAS1SynthModeAdd : kQAS1SynthModeSpec, c.m_iEffect);
        away.Finish();
        // Two rounds of saving and opening while the recording is missing: a choice that can't be
        // carried out yet has to survive being written, read and written again.
        for (int i = 0; i < 2; ++i) { // opened and saved again meanwhile
            vSettings = SettingOf(away.m_Shell);
            REQUIRE(away.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
            away.Finish();
        }
        std::filesystem::rename(sElsewhere + "~", file.m_sPath);
        std::filesystem::copy_file(file.m_sPath, sElsewhere);
        for (int i = 0; i < 2; ++i) { // and it is analysed once
            REQUIRE(back.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
            // Work is expected in the first round alone, and just if the chosen mode differs from
            // the saved one. The second round opens what the first has saved after its analysis,
            // so progress is complete at once.
            CHECK((back.m_Shell.GetPendingTaskProgress() < 100.0f) == (i == 0 && c.m_iSaved != c.m_iChosen));
            back.Finish();
            back.Note(back.m_lPosition, 60, 100);
            CHECK(back.Listen(0.5).m_fLow > 0.1f);
            back.Note(back.m_lPosition, 60, 0);
            back.Listen(0.5);
            vSettings = SettingOf(back.m_Shell);
        }
    }
}

TEST_CASE("Sample instrument: a soft pure tone has one partial, and isn't analysed anew whenever it is opened")
{
    const CTestHome home("x");
    std::vector<float> vTone = Tones(261.6, 261.6);
    for (size_t i = 0; i < vTone.size(); ++i) { // without clicks, or there would be more
        // Rises from 0 to 1 over the first 4800 samples and falls in the same way at the end. The
        // factor f * f * (3 - 2f) has no slope at either end, so no corner is left: at sample 2400
        // f is 0.5, the factor is 0.5, and the amplitude is 0.5 * 0.02 * 0.5 = 0.005.
        const float f = 10.0f / kFs * float(std::min({ i, vTone.size() - i, size_t(kFs) / 10 }));
        vTone[i] *= 0.02f * f * f * (3.0f - 2.0f * f);
    }
    const TTempSoundFile file(vTone);
    CSampleInstrument saved, opened;
    saved.Load(file);
    saved.m_Preset.set(kQAS1SynthMode, kQuickAdditive);
    saved.Finish();
    REQUIRE(findZone(saved.m_Preset, 0, 0)->getQsa()->additiveData->numPartials == 1);
    const std::vector<char> vSettings = SettingOf(saved.m_Shell);
    REQUIRE(opened.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    // Nothing has run since the settings were opened, so 100 means that no analysis was asked for.
    // A result with so few partials must not be taken for a missing one.
    CHECK(opened.m_Shell.GetPendingTaskProgress() == 100.0f);
}

TEST_CASE("Sample instrument: a source whose sound is there doesn't wait for others that are analysed")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument, restored;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kBOn, 1);
    preset.set(kSCur, 0);
    // The wait at the start of each round concerns the mode before it, so the spectral analysis of
    // the last round is still due when the source is cleared and the song saved.
    for (int iMode : { kQuickAdditive, kQuickSpectral }) { // C and D follow A, B has grains
        instrument.Finish();
        preset.set(kQAS1SynthMode, iMode);
    }
    preset.clearCurrentSource();
    CHECK(preset.sources[0].GrOn);
    const std::vector<char> vSettings = SettingOf(instrument.m_Shell);
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    restored.Finish();
    restored.m_Preset.set(kBOn, 0);
    restored.Note(restored.m_lPosition, 60, 100);
    CHECK(restored.Listen(0.5).m_fLow > 0.02f);
}

TEST_CASE("Sample instrument: what is chosen while a new mode is analysed comes with it, also in the song")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument, restored;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kBOn, 1);
    preset.set(kSCur, 0);
    preset.set(kQAS1SynthMode, kQuickAdditive);
    constexpr int kVelocity = 3;
    // Additive synthesis isn't there yet, so modulator, depth and effect are asked for ahead of it
    // and have to reach the parameter of the new mode, not that of the grains.
    preset.set(kQAModSource1, kVelocity);
    preset.setFloat(kMr1Depth, 0.27f);
    preset.set(kQAS1SynthModeAdd, kQuickHarmonic); // needs no analysis of its own
    preset.set(kQAS2SynthMode, kQuickSpectral);
    const std::vector<char> vSettings = SettingOf(instrument.m_Shell);
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    for (CSampleInstrument* p : { &instrument, &restored }) {
        CAPTURE(p == &restored);
        p->Finish();
        // The first knob stands for a parameter that depends on the mode, so the ID is looked up
        // in the preset instead of being fixed. Velocity, 3 in the menu, is kModNoteProperty in
        // the slot.
        auto const& signal = *p->m_Preset.signalOf(p->m_Preset.getQuickQuasarSynthIDs(0).ids[0]);
        CHECK(signal.getSlotSelector(0) == kModNoteProperty);
        CHECK(signal.getSlotDepth(0) == 0.27f);
        CHECK(p->m_Preset.sources[1].SpOn);
        p->m_Preset.set(kBOn, 0);
        p->Note(p->m_lPosition, 60, 100);
        CHECK(p->Listen(0.5).m_fLow > 0.02f);
    }
}

TEST_CASE("Sample instrument: a reversed recording changes its mode in a song without a project, too")
{
    const CTestHome home("Music");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    struct : CTestHost
    {
        CFileRef* GetProjectFile() override { return new CFileRef(m_sProject.c_str()); }
        std::string m_sProject;
    } host;
    host.m_sProject = home.Path() + "/Music/song";
    CSampleInstrument saved, restored;
    saved.m_Shell.SetHost(&host);
    saved.Load(file);
    saved.m_Preset.set(kQASampleReverse, 1);
    saved.Finish();
    const std::vector<char> vSettings = SettingOf(saved.m_Shell);
    saved.m_Shell.SetHost(&saved.m_Host);
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    for (int iMode : { kQuickSpectral, kQuickGranular }) { // from a sample, and from an analysis
        CAPTURE(iMode);
        restored.m_Preset.set(kQAS1SynthMode, iMode);
        restored.Finish();
        restored.Note(restored.m_lPosition, restored.m_Preset.quick.RootKey, 100);
        CHECK(restored.Listen(0.3).m_fHigh > 0.02f); // the end comes first
        restored.Note(restored.m_lPosition, restored.m_Preset.quick.RootKey, 0);
        restored.Listen(1.0);
    }
}

TEST_CASE("Sample instrument: a new mode gets its sound, though the recording can't be turned round at the same time")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    for (const bool bModeFirst : { true, false }) {
        CAPTURE(bModeFirst);
        CSampleInstrument instrument; // whose song was never saved
        instrument.Load(file);
        for (const int id :
             { bModeFirst ? kQAS1SynthMode : kQASampleReverse, bModeFirst ? kQASampleReverse : kQAS1SynthMode })
            instrument.m_Preset.set(id, 1);
        instrument.Finish();
        // Reversed recordings are written into the project, which this instrument lacks. The
        // reversal is given up and its switch returns to off, but the mode asked for along with it
        // must come through in both orders.
        CHECK(!instrument.m_Preset.quick.SampleReverse);
        instrument.Note(instrument.m_lPosition, 60, 100);
        CHECK(instrument.Listen(0.5).m_fLow > 0.1f);
    }
}

TEST_CASE("Sample instrument: a song saved right after a recording was chosen has it")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument saved, restored;
    {
        const KolxReleaseScope scope;
        saved.m_Shell.SetProperty(MakePropertyID(1005), KolxLend(KolxStringCreate(file.m_sPath)));
    }
    // Saved with the recording still on its way: the path has to be in the song before the
    // analysis is done.
    const std::vector<char> vSettings = SettingOf(saved.m_Shell);
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    restored.Finish();
    restored.Note(restored.m_lPosition, 60, 100);
    CHECK(restored.Listen(0.5).m_fLow > 0.02f);
}

TEST_CASE("Sample instrument: the automated depth of a height keeps its middle, as one set by hand")
{
    const CTestHome home("x");
    const auto balance = [](EventSource eSource) {
        CSampleInstrument instrument;
        instrument.m_Shell.CtrlSetFaderPosition(kMr1Depth, 6000, eSource);
        // Automation is applied in Idle, a user's change at once. Both have to go through the same
        // correction of the stored depth, so the second check asks for exact equality.
        instrument.m_Shell.Idle();
        return instrument.m_Preset.signalOf(kAGrSize)->getSlotDepth(SampleQuasarPreset::kMaxSlot);
    };
    CHECK(balance(kSourceUser) == doctest::Approx(0.45).epsilon(0.001));
    CHECK(balance(kSourceAutomation) == balance(kSourceUser));
}

TEST_CASE("Sample instrument: its sounds open in the synthesizer, which has other uses for idle controls")
{
    const CTestHome home("Music");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    instrument.Load(file);
    std::vector<char> vSettings = SettingOf(instrument.m_Shell);
    CTestPlugIn synthesizer(CreateQ2Instance(), 0, kFs);
    auto const& preset = *static_cast<QuasarPreset*>(static_cast<QuasarBaseShell&>(*synthesizer).getPreset());
    for (const bool bAgain : { false, true }) { // from its own songs they come as they are
        CAPTURE(bAgain);
        REQUIRE(synthesizer->SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
        CHECK(preset.labels[0] == "Position A");
        CHECK(preset.labels[1] == "Cutoff");
        vSettings = SettingOf(*synthesizer);
    }
}

TEST_CASE("Sample instrument: a pasted source follows its own handle, and songs need no clipboard")
{
    const CTestHome home("Music");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    for (int iMode : { kQuickGranular, kQuickSpectral }) {
        CAPTURE(iMode);
        CSampleInstrument instrument;
        SampleQuasarPreset& preset = instrument.m_Preset;
        instrument.Load(file);
        preset.set(kQAS1SynthMode, iMode);
        preset.set(kQAS1SynthModeSpec, kQuickNoise);
        instrument.Finish();
        preset.set(kQASelectedParamID, kAPan);
        preset.set(kQAModSource2, 1); // its height
        preset.copyCurrentSource();
        // Switching B on also makes it the current source, so the paste goes there; the checks of
        // sources[1] rely on that.
        preset.set(kBOn, 1);
        preset.pasteCurrentSource();
        instrument.Finish();
        preset.set(kAOn, 0);
        CHECK(preset.sources[1].Pan.getSlotId(1) == 5);
        CHECK(preset.sources[1].SpMode == kSpectralNoise);
        preset.setFloat(kContrl1, 0.0f);
        // A's handle is at the start and B's at 0.6 of the recording, which is 1.2 s and lies in
        // the high tone. Had the copy kept following A's control, the low tone would be heard
        // instead.
        preset.setFloat(kContrl2, 0.6f);
        instrument.Note(instrument.m_lPosition, 60, 100);
        const auto heard = instrument.Listen(0.3);
        CHECK(heard.m_fHigh > 0.02f);
        CHECK(heard.m_fHigh > 5.0f * heard.m_fLow);

        const std::vector<char> vSettings = SettingOf(instrument.m_Shell);
        const std::string sText(vSettings.begin(), vSettings.end());
        CHECK(sText.find(file.m_sPath) != sText.npos);
        CHECK(sText.find("/Temp/") == sText.npos);
    }
}

TEST_CASE("Sample instrument: pasting brings the own copy, and leaves recording, key and tempo as they are now")
{
    const CTestHome home("Music");
    const TTempSoundFile before(Tones(261.6, 261.6)), now(Tones(1046.5, 1046.5));
    CSampleInstrument instrument, other, restored;
    for (CSampleInstrument* p : { &instrument, &other }) {
        p->Load(before);
        p->m_Preset.set(kQAS1SynthMode, p == &other ? kQuickAdditive : kQuickSpectral);
        p->m_Preset.setFloat(kAPan, p == &other ? 0.8f : 0.2f);
        p->Finish();
        p->m_Preset.sources[0].grainsFollowWave = false; // an old recording
        // The second instrument copies last. If both shared one clipboard, the first would now
        // paste additive synthesis with pan 0.8; it has to bring its own spectral copy with 0.2.
        p->m_Preset.copyCurrentSource();
    }
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(now);
    preset.set(kQAS1SynthMode, kQuickGranular);
    instrument.Finish();
    // Recording, key and tempo change after the copy was made. The paste has to take the present
    // ones, so it can't just restore the copied source as a whole.
    preset.set(kQARootKey, 84);
    preset.setFloat(kSSTempo, 0.12f);
    for (int s = 0; s < kQuasarSources; ++s) {
        preset.set(kAOn + s, 1);
        preset.set(kSCur, s);
        preset.pasteCurrentSource();
    }
    const std::vector<char> vSettings = SettingOf(instrument.m_Shell); // while it is analysed
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    for (CSampleInstrument* p : { &instrument, &restored }) {
        CAPTURE(p == &restored);
        p->Finish();
        for (int s = 0; s < kQuasarSources; ++s) {
            CAPTURE(s);
            CHECK(p->m_Preset.sources[s].SpOn);
            CHECK(p->m_Preset.getParamFloat(kAPan + s, true) == 0.2f);
            CHECK(p->m_Preset.sources[s].SSTempo == 0.12f);
            CHECK(p->m_Preset.sources[s].grainsFollowWave);
            CHECK(findZone(p->m_Preset, s, 0)->rootKey == 84);
            CHECK(p->m_Preset.getZoneSourceSampleFilename(s, 0) == now.m_sPath);
        }
        p->Note(p->m_lPosition, 84, 100);
        CHECK(p->Listen(0.5).m_fHigh > 0.02f);
    }
}

TEST_CASE("Sample instrument: pasted into an empty sound, a source brings its recording for all")
{
    const CTestHome home("Music");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument, restored;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kQAS1SynthMode, kQuickAdditive);
    instrument.Finish();
    preset.set(kQARootKey, 67);
    preset.copyCurrentSource();
    // Clears the sound but not the clipboard. The paste that follows has no recording to adapt to,
    // so the copied one and its root key become those of the whole sound, unlike in the case
    // above, where the present ones stay.
    preset.clearToInitialState();
    preset.set(kBOn, 1);
    preset.pasteCurrentSource();
    const std::vector<char> vSettings = SettingOf(instrument.m_Shell); // while the others are analysed
    REQUIRE(restored.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), 0, nullptr) == 0);
    for (CSampleInstrument* p : { &instrument, &restored }) {
        CAPTURE(p == &restored);
        p->Finish();
        CHECK(p->m_Preset.quick.RootKey == 67);
        CHECK(p->m_Preset.sources[1].AdOn);
        p->m_Preset.set(kBOn, 0);
        p->Note(p->m_lPosition, 67, 100);
        CHECK(p->Listen(0.5).m_fLow > 0.02f);
    }
}

TEST_CASE("Sample instrument: one step of the history takes back all that a command does to sources")
{
    const CTestHome home("Music");
    const TTempSoundFile file(Tones(261.6, 261.6));
    struct : CTestHost
    {
        long NotifyAutomation(long, TAutoCallbackHint eHint, long, EventSource) override
        {
            // Saves the settings at the moment a step is announced. The instrument has to announce
            // it before it changes something, as this is the state that undoing returns to.
            if (eHint == kHintUndoStep && m_pPlugIn)
                m_vSteps.push_back(SettingOf(*m_pPlugIn));
            return 0;
        }
        CPlugInShell* m_pPlugIn = nullptr;
        std::vector<std::vector<char>> m_vSteps;
    } host;
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.m_Shell.SetHost(&host);
    instrument.Load(file);
    for (int s = 0; s < kQuasarSources; ++s) {
        preset.set(kAOn + s, 1);
        // Modes 0, 1, 2, 0 and pans 0, 0.2, 0.4, 0.6 make neighbouring sources differ, so a copy,
        // a paste or a clearing shows in the text that describes the state.
        preset.set(kQAS1SynthMode + s, s % 3);
        preset.setFloat(kAPan + s, 0.2f * float(s));
        instrument.Finish();
    }
    const auto state = [&] {
        std::string sState;
        for (int s = 0; s < kQuasarSources; ++s)
            sState += std::to_string(preset.quick.SynthMode[s]) + ":" +
                      std::to_string(preset.getParamFloat(kAPan + s, true)) + " ";
        return sState;
    };
    preset.set(kSCur, 2);
    preset.copyCurrentSource();
    preset.set(kSCur, 1);
    const std::string sBefore = state();
    enum { kClear = 1001, kClearSources, kSourceCommand = 1007 };
    constexpr int kPaste = 3, kCopyToAll = 4;
    const std::pair<long, int> aCommands[] = { { kSourceCommand, kCopyToAll },
                                               { kSourceCommand, kPaste },
                                               { kSourceCommand, 0 }, // clears it
                                               { kClearSources, 0 },
                                               { kClear, 0 } };
    for (auto const& [lCommand, iItem] : aCommands) {
        CAPTURE(lCommand);
        CAPTURE(iItem);
        host.m_vSteps.clear();
        host.m_pPlugIn = &instrument.m_Shell;
        const KolxReleaseScope scope;
        instrument.m_Shell.Notify(lCommand, KolxLend(KolxNumberWithInt(iItem)));
        instrument.Finish();
        host.m_pPlugIn = nullptr;
        CHECK(state() != sBefore);
        // A command that touches several sources still makes one step. A second one would mean
        // that a user has to undo twice for one command.
        REQUIRE(host.m_vSteps.size() == 1);
        instrument.m_Shell.SetSettings(host.m_vSteps[0].data(), long(host.m_vSteps[0].size()), 0, nullptr);
        instrument.Finish();
        CHECK(state() == sBefore);
        preset.set(kSCur, 1);
    }
    instrument.m_Shell.SetHost(&instrument.m_Host);
}

TEST_CASE("Sample instrument: a source that is copied to all brings the modulator of its speed")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    preset.set(kQASelectedParamID, kXyPad1x);
    preset.set(kQAModSource3, 3); // velocity
    preset.copyCurrentSourceToAll();
    for (SourceSettings const& source : preset.sources) {
        CHECK(source.Strtch.isSlotActive(SampleQuasarPreset::kPlayModeModSlot));
        CHECK(source.Strtch.getSlotSelector(SampleQuasarPreset::kPlayModeModSlot) == kModNoteProperty);
    }
}

TEST_CASE("Sample instrument: a resonance that its filter's type has moved goes back in all sources that got a copy")
{
    const CTestHome home("x");
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    constexpr int kLowPass = 0, kCombPM = 16;
    // -1 means that the knob isn't touched. The filter type moves the resonance to 0.5 by itself,
    // and going back to low-pass returns it to 0. In the second round the same 0.5 is set by hand,
    // which makes it the user's value, and it stays although the number hasn't changed.
    for (const float fTurned : { -1.0f, 0.5f }) { // by hand it stays
        CAPTURE(fTurned);
        instrument.Choose(kQAS1FilterType, kCombPM);
        REQUIRE(preset.getParamFloat(kAF1Res, true) == 0.5f);
        if (fTurned >= 0.0f)
            preset.setFloat(kAF1Res, fTurned);
        preset.copyCurrentSourceToAll();
        for (int s = 0; s < kQuasarSources; ++s) {
            instrument.Choose(kQAS1FilterType + s, kLowPass);
            CHECK(preset.getParamFloat(kAF1Res + s, true) == std::max(fTurned, 0.0f));
        }
    }
}

TEST_CASE(
    "Sample instrument: a knob's modulator waits for an effect that has the knob, and goes when sources are cleared")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    const auto choose = [&](int id, int iValue) {
        preset.set(id, iValue);
        instrument.Finish();
    };
    constexpr int kVelocity = 3;
    auto const& size = preset.sources[0].FmtASi; // the third knob of "Formant"
    choose(kQAS1SynthMode, kQuickSpectral);
    for (const bool bCleared : { false, true }) {
        CAPTURE(bCleared);
        preset.set(kQASelectedParamID, kQAS1SynthModeParam3);
        preset.set(kQAModSource1, kVelocity);
        choose(kQAS1SynthModeSpec, kQuickLowHighCut);
        if (bCleared)
            preset.clearSourcesAndModulation();
        choose(kQAS1SynthModeSpec, kQuickSpecFormant);
        CHECK((size.getSlotSelector(0) == kModNoteProperty && size.isSlotActive(0)) == !bCleared);
    }
    // No knob would show what is left
    choose(kQAS1SynthModeSpec, kQuickLowHighCut);
    preset.set(kQASelectedParamID, kQAS1SynthModeParam1);
    preset.set(kQAModSource1, 1); // "Waveform Y"
    auto const& lowCut = preset.sources[0].SpHp;
    REQUIRE(lowCut.isSlotActive(0));
    // The cleared source goes back to grains, where no knob stands for the low cut. A modulator
    // left on it would come to light with the next spectral mode, so its slot has to be empty,
    // while the grain size gets the modulator that new sounds have.
    preset.clearCurrentSource();
    instrument.Finish();
    CHECK_FALSE(lowCut.isSlotActive(0));
    CHECK(preset.sources[0].GrSize.isSlotActive(0));
    choose(kQAS1SynthMode, kQuickSpectral);
    CHECK(preset.sources[0].FmtASh.isSlotActive(0)); // where new sounds have it
}

TEST_CASE("Sample instrument: sources take turns after they were cleared, and each has what is meant for it")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kBOn, 1);
    preset.set(kQAPlayMode, kQuickArp);
    // Clears modulation as well, yet the arpeggiator's own slots in Amp have to be there
    // afterwards; without them A and B would sound together instead of in turn.
    preset.clearSourcesAndModulation();
    for (int iSlot : { 7, 9 }) // turns, and the fade at the end
        CHECK(preset.sources[0].Amp.isSlotActive(iSlot));

    // B has two knobs, and its rows are its own
    for (int s = 0; s < kQuasarSources; ++s)
        preset.set(kQAS1Edit + s, s == 1);
    preset.set(kSCur, 1);
    preset.set(kQAS1SynthModeSpec + 1, kQuickLowHighCut);
    instrument.Finish();
    preset.set(kSCur, 0);
    // The third knob of A is selected, and then the current source becomes B, whose effect has
    // two. The selection can't move to a knob that isn't there and goes to B's first one, whose ID
    // is one above A's.
    preset.set(kQASelectedParamID, kQAS1SynthModeParam3);
    preset.set(kSCur, 1);
    CHECK(preset.quick.SelectedParamID == kQAS1SynthModeParam1 + 1);

    // The speed's modulator is copied to sources that change their mode with it
    preset.set(kQAPlayMode, kQuickClassic);
    preset.set(kSCur, 0);
    preset.set(kQASelectedParamID, kXyPad1x);
    preset.set(kQAModSource3, 3); // velocity
    preset.set(kQAS1SpeedSync, 1);
    auto const& speed = preset.sources[0].Strtch;
    CHECK(preset.modMapCurves[speed.getSlotOption(2) - 1].getNumPoints() > 4); // steps
    preset.copyCurrentSourceToAll();
    instrument.Finish();
    CHECK(preset.sources[1].Strtch.getSlotSelector(2) == kModNoteProperty);
}

TEST_CASE("Sample instrument: what the editor types, holds and pastes")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.Load(file);
    preset.set(kQAPlayMode, kQuickArp);
    // Each text goes to a position and back to a text. It has to return unchanged, so these rates
    // need distinct positions.
    for (char const* pRate : { "1/4", "1/4*", "1/16", "1/32T" }) {
        long lPosition = -1;
        char aText[16] = "";
        CHECK(instrument.m_Shell.CtrlMapStringToFaderPos(kXyPad1x, pRate, lPosition));
        instrument.m_Shell.CtrlGetValueString(kXyPad1x, aText, sizeof aText, lPosition);
        CHECK(std::string(aText) == pRate);
    }
    CHECK(preset.getParamDefaultFloat(kQAS1SynthModeAdd) == preset.getParamFloat(kQAS1SynthModeAdd, true));

    preset.set(kQAPlayMode, kQuickLoop);
    // Sends the command with which the editor holds a source's position: source 0, and 1 or 0 for
    // held or released. No note is played, so what is heard comes from this alone.
    const auto hold = [&](int iOn) {
        const KolxReleaseScope scope;
        __KolxDictionary* const p = __KolxDictionary::CreateMutable();
        p->Put("sourceIndex", KolxNumberWithInt(0));
        p->Put("onPosition", KolxNumberWithInt(iOn));
        instrument.m_Shell.Notify(1000, KolxLend(p));
    };
    hold(1);
    CHECK(instrument.Listen(0.5).m_fLow > 0.02f);
    // The preview is switched off while the source is held. The release that follows has to end
    // the sound all the same, or it would go on with nothing left to stop it.
    preset.set(kQAPreview, 0);
    hold(0);
    instrument.Listen(1.0);
    CHECK(instrument.Listen(0.5).m_fLow < 0.001f);

    preset.set(kQAS1FilterType, 5);
    preset.copyCurrentSource();
    // Changed after the copy, so that the 5 in the check can come from the clipboard alone.
    preset.set(kQAS1FilterType, 0);
    preset.pasteCurrentSource();
    CHECK(preset.quick.SourceFilterType[0] == 5);
}

TEST_CASE("Sample instrument: low keys, which choose snapshots, leave a new sound as it is")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 261.6));
    CSampleInstrument instrument;
    instrument.Load(file);
    for (int iKey = 0; iKey < 8; ++iKey) {
        CAPTURE(iKey);
        // Each low key is followed by key 60 on the same instrument. Silence for the low key isn't
        // enough: had it recalled an empty snapshot, key 60 would lose its sound as well.
        for (int iNote : { iKey, 60 }) {
            instrument.Note(instrument.m_lPosition, iNote, 100);
            CHECK((instrument.Listen(0.3).m_fLow > 0.3f) == (iNote == 60));
            instrument.Note(instrument.m_lPosition, iNote, 0);
            instrument.Listen(0.5);
        }
    }
}

TEST_CASE("Sample instrument: what a song sets on one beat is there with it, each value in its own source")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    for (const bool bBounce : { false, true }) {
        CAPTURE(bBounce);
        CSampleInstrument instrument;
        instrument.Load(file);
        SampleQuasarPreset& preset = instrument.m_Preset;
        // Sends the changes as automation and renders one block. In a bounce it ends there, so one
        // block has to be enough for the values to be in place; otherwise Idle and Finish do the
        // rest.
        const auto automate = [&](std::initializer_list<std::pair<int, long>> changes) {
            for (auto const& [id, lPosition] : changes)
                instrument.m_Shell.CtrlSetFaderPosition(id, lPosition, kSourceAutomation);
            instrument.Run(512);
            if (bBounce)
                return;
            instrument.m_Shell.Idle();
            instrument.Finish();
        };
        for (int s = 0; s < 3; ++s)
            preset.set(kAOn + s, 1);
        preset.set(kQAPlayMode, kQuickArp);
        const KolxReleaseScope scope;
        instrument.m_Shell.SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")),
                                          bBounce ? kKolxTrue : kKolxFalse);

        automate({ { kBOn, 0 }, { kCOn, 0 } });
        CHECK_FALSE(preset.sources[0].Amp.isSlotActive(7)); // A plays all the time
        automate({ { kQAPlayMode, 0 } });
        preset.set(kQAAllSources, 1);
        automate({ { kXyPad1x, 3000 }, { kXyPad1y, 8000 }, { kQAS1FilterType, 3 }, { kQAS1FilterType + 1, 4 } });
        CHECK(preset.getParamFloat(kXyPad1x, true) == 0.3f);
        CHECK(preset.getParamFloat(kXyPad1y, true) == 0.8f);
        CHECK(preset.quick.SourceFilterType[0] == 3);

        // Modes bring values of their own, behind which a knob has to wait
        constexpr int kKnobA = kQAS1SynthModeParam2, kKnobB = kKnobA + 1, kOddEven = kAAdEP1 + 2 * kQuasarSources;
        const float fDensity = preset.getParamFloat(kAGrDens, true);
        // For A the mode comes before its knob, for B after it. The knob's meaning depends on the
        // mode: if 7000 were applied first, it would change the density of the grains, which the
        // checks of kAGrDens would notice, and the additive parameter would keep the mode's own
        // value.
        automate({ { kQAS1SynthMode, kQuickAdditive },
                   { kKnobA, 1200 },
                   { kKnobB, 7000 }, // hosts send them in any order
                   { kQAS1SynthMode + 1, kQuickAdditive } });
        CHECK(preset.sources[0].AdOn);
        CHECK(preset.getParamFloat(kOddEven, true) == 0.12f);
        CHECK(preset.getParamFloat(kOddEven + 1, true) == 0.7f);
        CHECK(preset.getParamFloat(kAGrDens, true) == fDensity);
        CHECK(preset.getParamFloat(kAGrDens + 1, true) == doctest::Approx(fDensity).epsilon(0.001));
        // The mode is the one that the source has, so no analysis comes that a waiting knob could
        // follow. The 8000 must not wait for one.
        automate({ { kQAS1SynthMode, kQuickAdditive }, { kKnobA, 8000 } }); // again what is there already
        CHECK(preset.getParamFloat(kOddEven, true) == 0.8f);
    }
}

TEST_CASE("Sample instrument: hosts record neither what follows from a song's menus nor what is loaded")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 1046.5));
    CSampleInstrument instrument;
    // Lists the IDs that a host would record: those reported as changed with a source other than
    // automation. It empties the reports, so each call covers what happened since the last.
    const auto recorded = [&] {
        std::string s;
        for (const CTestHost::TReport& report : instrument.m_Host.m_vReports)
            if (report.m_eHint == kHintChanged && report.m_eSource != kSourceAutomation)
                s += std::to_string(report.m_lID) + " ";
        instrument.m_Host.TakeReports();
        return s;
    };
    instrument.Load(file);
    CHECK(recorded() == "");
    const std::vector<char> vSetting = SettingOf(instrument.m_Shell);
    CHECK(instrument.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(recorded() == "");
    for (const int id : { int(kQAFilterType), int(kQAPlayMode), int(kQAS1SynthMode) }) { // the last one analyses anew
        CAPTURE(id);
        instrument.m_Shell.CtrlSetFaderPosition(id, 1, kSourceAutomation);
        // What follows from a menu, such as switches and knobs that a mode moves, is applied here.
        // It must not be reported as if done by hand, since the host would write it beside its
        // automation and play both.
        instrument.m_Shell.Idle();
        instrument.Finish();
        CHECK(recorded() == "");
    }
    instrument.Choose(kQAS1SynthModeParam1, 1200);
    // A change by the user is reported once, under its own ID, so the empty lists above don't come
    // from a host that hears nothing.
    CHECK(recorded() == std::to_string(kQAS1SynthModeParam1) + " ");
}

TEST_CASE("Sample instrument: everything may change while notes play")
{
    const CTestHome home("x");
    const TTempSoundFile file(Tones(261.6, 523.3));
    CSampleInstrument instrument;
    instrument.Load(file);
    SampleQuasarPreset& preset = instrument.m_Preset;
    std::atomic<bool> bStop{ false }, bFinite{ true }, bAutomation{ false };
    std::thread audio([&] {
        for (int i = 0; !bStop; ++i) {
            instrument.Note(instrument.m_lPosition, 48 + i % 24, i % 3 ? 100 : 0);
            instrument.Run(512);
            std::this_thread::sleep_for(std::chrono::microseconds(200)); // as hosts pause: others get the preset
            for (float f : instrument.m_vOut[0])
                if (!std::isfinite(f))
                    bFinite = false;
            if (!bAutomation)
                continue;
            instrument.m_Shell.CtrlSetFaderPosition(kContrl1 + i % 12, i % 10000, kSourceAutomation);
            instrument.m_Shell.CtrlSetFaderPosition(kQAS1SynthModeParam1 + i % 16, i % 10000, kSourceAutomation);
            if (i % 50 == 0)
                instrument.m_Shell.CtrlSetFaderPosition(kBOn, i / 50 % 2, kSourceAutomation);
        }
    });
    // The main thread's share of the work. Finish can't be used while the audio thread runs,
    // because it renders by itself and two threads would then be in Run at once.
    const auto pump = [&](int iTimes) {
        for (int i = 0; i < iTimes; ++i) {
            MainLoop::Run(0.001);
            instrument.m_Shell.Idle();
        }
    };
    unsigned u = 1;
    // A fixed sequence, so a second run makes the same choices. Unsigned overflow wraps, and the
    // shift takes the better mixed upper bits: the first draw is 1015568748, shifted 15496, and
    // any(8) makes 0 of it, a change of the play mode.
    const auto any = [&](int iCount) { return int((u = u * 1664525 + 1013904223) >> 16) % iCount; };
    for (int i = 0; i < 150; ++i) {
        switch (any(8)) {
        case 0: instrument.Choose(kQAPlayMode, any(5)); break;
        case 1: instrument.Choose(kQAS1SynthMode + any(4), any(3)); break;
        case 2:
            instrument.Choose(kQASelectedParamID, SampleQuasarPreset::getModulationTargets()[any(50)]);
            instrument.Choose(kQAModSource1 + any(4), any(25));
            break;
        case 3: instrument.Choose(kAOn + any(4), any(2)); break;
        case 4: instrument.Choose(kQAS1SynthModeAdd + any(8), any(5)); break;
        case 5: instrument.Choose(kQARecordEnable, any(2)); break;
        case 6: preset.notifyTouchedNote(any(2), any(4)); break;
        default: {
            const KolxReleaseScope scope;
            instrument.m_Shell.Notify(1007, KolxLend(KolxNumberWithInt(any(5)))); // commands of sources
        }
        }
        pump(any(4));
    }
    // Waits like Finish but without rendering, which the audio thread does. Automation starts
    // after this, so it doesn't mix with the random changes.
    for (int i = 0; i < 20000 && instrument.m_Shell.GetPendingTaskProgress() < 0.0f; ++i)
        pump(1);
    bAutomation = true;
    pump(100);
    bStop = true;
    audio.join();
    CHECK(bFinite);
    CHECK(instrument.m_Shell.GetPendingTaskProgress() == 100.0f);
    // Whatever happened, a source plays what its mode says
    instrument.Choose(kAOn, 1);
    instrument.Choose(kQAPlayMode, 0);
    instrument.Choose(kQAS1SynthMode, kQuickGranular);
    instrument.Finish();
    CHECK(preset.sources[0].GrOn);
    CHECK(findZone(preset, 0, 0)->getSample());
}
