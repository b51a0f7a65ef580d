/*
 * Saves parts of a preset to files of their own, loads them into the same or another preset and
 * compares the results, mostly as text. A table gives each kind of module the same three
 * functions, so that two of the cases can run over all of them: one for complete and broken files
 * between presets, one for heavily modulated modules within one preset. The other cases deal with
 * single kinds, where the receiving preset decides how the content is converted, or where numbers
 * and old texts need limits. Files go to a temporary home, which has to exist before a path in it
 * is used.
 */
#include "TestHome.h"
#include "platform/FileTools.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/LibraryShell.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <fstream>
#include <random>

using namespace QuasarSharedLib2;

namespace {
// The preset keeps working with the shell it was built on, so the shell is declared first and
// destroyed last.
struct TPreset
{
    LibraryShell m_Shell;
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(&m_Shell);
    QuasarPreset* operator->() { return m_p.get(); }
};

// Plain function pointers, so the lambdas in the table can't capture anything: which LFO, slot or
// zone is meant is written into each of them.
struct TModule
{
    char const* m_pName;
    bool (*m_pSave)(QuasarPreset&, std::string const&);
    bool (*m_pLoad)(QuasarPreset&, std::string const&);
    void (*m_pWrite)(QuasarPreset&, QuasarSaveManager&); // the same as m_pSave
    char const* m_pLater = nullptr;                      // lines that begin like this are missing in old files
};
}

using TSaver = QuasarSaveManager;
// Loading an LFO hands back a peak by reference. It is static because a lambda without captures
// can still reach it; the tests that use the table don't look at it.
static float s_fPeak;
// The indices here must match those that MakeSound fills, or a module would be saved as it is in a
// new preset and the first REQUIRE of the round trip would stop. The follower is number 0, zone
// and source belong to source 1, and the effect lies in the rack that the last entry saves as a
// whole.
static const TModule kModules[] = {
    { "LFO", [](QuasarPreset& p, std::string const& s) { return p.saveLfo(2, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadLfo(2, s, s_fPeak); },
      [](QuasarPreset& p, TSaver& s) { p.saveLfo(s, 2, true, false); }, "LegL" },
    { "AHDSR", [](QuasarPreset& p, std::string const& s) { return p.saveAhdsr(2, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadAhdsr(2, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveAhdsr(s, 2, true); } },
    { "MSEG", [](QuasarPreset& p, std::string const& s) { return p.saveMseg(2, s); },
      [](QuasarPreset& p, std::string const& s) { return p.loadMseg(2, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveMseg(s, 2, false); } },
    { "sequencer", [](QuasarPreset& p, std::string const& s) { return p.saveSeq(2, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadSeq(2, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveSeq(s, 2, true, false); }, "Length" },
    { "follower", [](QuasarPreset& p, std::string const& s) { return p.saveEnvFollower(0, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadEnvFollower(0, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveEnvFollower(s, 0, true); } },
    { "map", [](QuasarPreset& p, std::string const& s) { return p.saveModMap(2, s); },
      [](QuasarPreset& p, std::string const& s) { return p.loadModMap(2, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveModMap(s, 2); } },
    { "pattern", [](QuasarPreset& p, std::string const& s) { return p.saveArp(2, s); },
      [](QuasarPreset& p, std::string const& s) { return p.loadArp(2, s); },
      [](QuasarPreset& p, TSaver& s) { p.saveArp(s, 0, 2); } },
    { "effect", [](QuasarPreset& p, std::string const& s) { return p.saveEffect(2, 5, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadEffect(2, 5, true, s, kEffectConvolution); },
      [](QuasarPreset& p, TSaver& s) {
          // The file of an effect holds its parameters and then its curves, so both are written
          // here, in this order, to get the same text.
          p.saveEffect(s, 2, 5, true);
          saveEffectCurves(s, 2, 5, p.SltType[2][5]);
      } },
    { "zone", [](QuasarPreset& p, std::string const& s) { return p.saveZone(1, 1, s); },
      [](QuasarPreset& p, std::string const& s) { return p.loadZone(1, 1, s); },
      [](QuasarPreset& p, TSaver& s) { saveZone(s, *findZone(p, 1, 1), 1, 1); } },
    { "source", [](QuasarPreset& p, std::string const& s) { return p.saveSource(1, s, true); },
      [](QuasarPreset& p, std::string const& s) { return p.loadSource(1, s, false); },
      [](QuasarPreset& p, TSaver& s) { p.saveSource(1, s, true); }, "extensions" },
    { "rack", [](QuasarPreset& p, std::string const& s) { return p.saveEffects(s, true, false, 2); },
      [](QuasarPreset& p, std::string const& s) { return p.loadEffects(s, 2, 120); },
      [](QuasarPreset& p, TSaver& s) { p.saveEffects(s, true, false, 2); } },
};

// Nothing in these modules is as in a new preset
static void MakeSound(QuasarPreset& preset, std::string const& sResponse)
{
    // A fixed seed makes each run use the same sound. The raw numbers of this generator are laid
    // down by the standard, while its distributions may differ between libraries, hence the
    // modulo: 0 to 1 in steps of 0.001.
    std::mt19937 random(1);
    const auto value = [&] { return float(random() % 1001) * 0.001f; };
    // Gives each signal a value and a modulator in slot 1, then modulates the amount of that slot
    // as well. The second connection needs the signal of the first, so their order is fixed. This
    // makes the files carry modulation of modulation.
    const auto modulate = [&](std::initializer_list<ControlSignalCSD*> signals) {
        for (ControlSignalCSD* p : signals) {
            p->m_fValue = value();
            connectSlot(*p, 1, kModAhdsr, 1, value());
            connectSlot(*p->getSlotSignal(1), 0, kModPerform, 3, value());
        }
    };
    LfoSettings& lfo = preset.lfos[2];
    float fPeak;
    preset.loadLfoShape(2, "Quasar/Libraries/WaveLfo/Basic/Random Glide.raw", fPeak);
    lfo.Trig = 2;
    lfo.BiPol = lfo.Sync = false;
    lfo.LegRG = lfo.LegRGS = true;
    // Derived from the shape, so it is computed after that has been loaded. The round trip
    // compares it as a field at the end.
    lfo.shapeMode = preset.computeLfoShapeMode(2);
    modulate({ &lfo.Rate, &lfo.Delay, &lfo.Attck, &lfo.Phase });
    AhdsrSettings& ahdsr = preset.ahdsrs[2];
    ahdsr.Trig = 1;
    ahdsr.Sync = true;
    ahdsr.AttcS = ahdsr.DecaS = ahdsr.RelsS = 2;
    modulate({ &ahdsr.Attck, &ahdsr.Hold, &ahdsr.Decay, &ahdsr.Sustn, &ahdsr.Relse });
    MsegSettings& mseg = preset.msegs[2];
    mseg.Sync = true;
    mseg.Loop = 1;
    // The loop ends at point 4, which exists once the six points below are inserted.
    mseg.LoopE = 4;
    ModMapSettings& map = preset.modMaps[2];
    map.SnapX = 3;
    map.Mode = true;
    for (Envelope* p : { &mseg.envelope, &preset.modMapCurves[2] }) {
        p->clear();
        // Points at 0, 0.2 and so on up to 1, with two random values each. The braces guarantee
        // that the values are drawn from left to right, so the sequence stays the same with any
        // compiler.
        for (int n = 0; n < 6; ++n)
            p->insert(float(n) * 0.2f, { value(), value() });
    }
    SequencerSettings& seq = preset.sequencers[2];
    seq.Dur = 15;
    seq.NStep = 7;
    modulate({ &seq.Shuff, &seq.Attck, &seq.Sustn, &seq.Relse });
    preset.arps[0].NStep[2] = 5;
    // Fills five steps of both, though the sequencer has seven; its last two stay as they were.
    for (int i = 0; i < 5; ++i) {
        seq.values[i] = value();
        seq.ties[i] = i % 2;
        seq.lengths[i] = value();
        preset.arps[0].steps[2][i] = { i == 1, value(), value(), value(), value(), value(), value(), value(), value() };
    }
    EnvFollowerSettings& follower = preset.envFollowers[0];
    follower.Type = 2;
    follower.Src = 0;
    modulate({ &follower.Gain, &follower.Attck, &follower.Relse });

    SourceSettings& source = preset.sources[1];
    source.On = source.SpOn = source.F[1].On = true;
    source.SSTempo = 0.097f;
    source.VAWideUnison = false;
    source.EfxRot = 3;
    modulate({ &source.Amp, &source.AdVol, &source.VASym, &source.F[1].Cut, &source.NsTun, &source.End });
    // The caller must have given source 1 two zones before, since the result is dereferenced at
    // once.
    QuasarZone& zone = *findZone(preset, 1, 1);
    zone.loKey = 20;
    zone.volume = 0.25f;

    preset.setEffectType(2, 1, kEffectDelay, false);
    preset.setEffectType(2, 5, kEffectConvolution, false);
    preset.setEffectType(2, 9, kEffectWaveshaper, false);
    preset.SltOn[2][5] = true;
    modulate({ &preset.effectParams[2][1][2], &preset.effectParams[2][5][6], &preset.effectParams[2][9][0] });
    preset.effectSettings[2][1][3] = 12 / 38.0f; // a filter's type
    Envelope curve(1);
    curve.insert(0.25f, 0.5f);
    preset.setConvRevEnv(2, 5, curve);
    // The rest makes no sense without a response, so the test stops here if it can't be loaded.
    // Its path is compared again after the round trip.
    REQUIRE(preset.convolutionWaveformLoad(2, 5, sResponse, sResponse));
    Envelope shape(2);
    shape.insert(0, { 1, 0.25f });
    preset.setWaveshaperEnv(2, 9, shape, true);
}

// Writes a module to memory as its file would have it. Two presets can then be compared by text,
// and a file with them, without knowing the fields.
static std::string TextOf(TModule const& module, QuasarPreset& preset)
{
    QuasarSaveManager saver("", &preset, kSaveModeSource, 0);
    module.m_pWrite(preset, saver);
    return saver.getText();
}

TEST_CASE("Module files: all comes back in another preset, and files that break off change nothing")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/module";
    std::string sSound;
    // One has the sound, one receives the good files, and one gets only broken ones and must stay
    // new throughout.
    TPreset preset, copy, untouched;
    for (TPreset* p : { &preset, &copy, &untouched })
        (*p)->setNumZones(1, 2, false);
    // Each pass overwrites the last path, and the order is up to the file system. Which one
    // remains doesn't matter, as the checks compare with this variable.
    for (auto const& entry : std::filesystem::recursive_directory_iterator(LibraryShell::Folder() + "WaveNoise"))
        sSound = entry.path(); // as good as a room
    MakeSound(*preset.m_p, sSound);

    for (TModule const& module : kModules) {
        CAPTURE(module.m_pName);
        const std::string sText = TextOf(module, *preset.m_p), sBefore = TextOf(module, *untouched.m_p);
        std::string sFile;
        // If both texts were equal, neither a load that does nothing nor one that wrongly changes
        // something could be noticed.
        REQUIRE(sText != sBefore);
        REQUIRE(module.m_pSave(*preset.m_p, sPath));
        // From here on the text in memory stands for the file, and the shortened files below are
        // cut from it.
        CHECK((ReadFileContent(sPath, sFile) && sFile == sText));
        CHECK(module.m_pLoad(*copy.m_p, sPath));
        CHECK(TextOf(module, *copy.m_p) == sText);

        const size_t uEnd = sText.find_last_not_of(" \t\r\n") + 1; // the last line break may be missing
        std::ofstream(sPath) << sText.substr(0, uEnd);
        CHECK(module.m_pLoad(*copy.m_p, sPath));
        CHECK(TextOf(module, *copy.m_p) == sText);
        // Finds the start of the last line that isn't indented: lines that begin with a space
        // continue the one before, so the search steps back over them.
        size_t uLast = sText.rfind('\n', uEnd); // with a value in this line, it might be all
        while (sText[uLast + 1] == ' ')
            uLast = sText.rfind('\n', uLast - 1);
        // The longest cut must still lack a value. If the text ends with "End = 0", uLast is the
        // space after the equals sign and the loop's last cut is "End = ". Where values are
        // separated by tabs, the last tab sets the limit if it comes earlier; without a tab the
        // search gives npos, which the minimum drops.
        uLast = std::min(sText.find("= ", uLast) + 1, sText.find_last_of("\t", uEnd - 1));
        // Starts with an empty file and grows by one byte at a time, so breaks inside names,
        // numbers and line ends are all tried.
        for (size_t u = 0; u <= uLast + 1; ++u) {
            const std::string sStart = sText.substr(0, u);
            // A cut just before such a line leaves a complete old file, which may rightly be
            // taken. Cuts in the middle of the line are still tried.
            if (module.m_pLater && sStart.ends_with('\n') && sText.substr(u).starts_with(module.m_pLater))
                continue;
            CAPTURE(sStart);
            std::filesystem::remove(sPath); // much faster than writing over it
            std::ofstream(sPath) << sStart;
            // FAIL ends the test case at once. After a broken file has been taken, this preset is
            // no longer new and the comparisons that follow would mean nothing.
            if (module.m_pLoad(*untouched.m_p, sPath))
                FAIL("it was taken");
            if (TextOf(module, *untouched.m_p) != sBefore)
                FAIL("it has changed");
        }
    }
    // Equal texts can't reveal a value that is never written, so some fields are compared
    // directly.
    CHECK(copy->getConvolutionWaveformInfo(2, 5)->m_Asset->getFilename() == sSound);
    CHECK(copy->lfos[2].shapeMode == preset->lfos[2].shapeMode);
    CHECK(copy->sources[1].SSTempo == 0.097f); // its loop keeps time with other songs, too
    CHECK(copy->sources[1].End.m_fValue == doctest::Approx(preset->sources[1].End.m_fValue));
    CHECK(untouched->EfNum == 1);
    // In the second pass the copy still holds true from the first, so loading has to clear it and
    // not merely leave it alone.
    for (const bool bFollow : { true, false }) { // a line that only new recordings have
        preset->sources[1].grainsFollowWave = bFollow;
        REQUIRE(preset->saveSource(1, sPath, true));
        CHECK(copy->loadSource(1, sPath, false));
        CHECK(copy->sources[1].grainsFollowWave == bFollow);
    }
}

TEST_CASE("Module files: copies, and what stays because a file is refused, are modulated as before")
{
    const CTestHome home("x");
    // Declared before the preset, which may ask it for the features for as long as it lives.
    struct Shell : LibraryShell
    {
        QuasarSystemFeatures* getSystemFeatures() override { return &m_Features; }
        QuasarSystemFeatures m_Features{ 0, true };
    } shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    QuasarPreset& preset = *pPreset;
    // The slots below refer to modulators 1 and the modules to number 2, so there have to be
    // enough of them.
    preset.LfoNum = preset.AhdNum = preset.MsgNum = preset.SeqNum = preset.EfNum = 4;
    preset.envFollowers[1].Type = kModLfo;
    // The follower module saves number 0, but the slots below point to this one. Its gain must
    // survive all loads and is checked at the end.
    preset.envFollowers[1].Gain.m_fValue = 0.8f;
    preset.setEffectType(2, 5, kEffectDelay, false);
    preset.setNumZones(1, 2, false);
    SourceSettings& source = preset.sources[1];
    for (ControlSignalCSD* p : { &source.Amp, &source.VASym, &preset.effectParams[2][5][2], &preset.lfos[2].Rate,
                                 &preset.ahdsrs[2].Attck, &preset.sequencers[2].Shuff, &preset.envFollowers[0].Gain }) {
        // Each signal gets one slot for each of the eight types, numbered 0 to 7, and the amount
        // of slot 0 is itself modulated. Losing or renumbering one of these connections should
        // show in the text.
        int iSlot = 0;
        for (const int iType :
             { kModLfo, kModAhdsr, kModMseg, kModSequencer, kModNoteProperty, kModPerform, kModEnvFollower, kModMidi })
            connectSlot(*p, iSlot++, iType, 1, 0.75f);
        connectSlot(*p->getSlotSignal(0), 0, kModEnvFollower, 1, 0.6f);
    }
    preset.updatePerformModulationCache();
    // Does the work of TextOf for this preset, but with the flag for new followers. Both sides of
    // each comparison come from here, so they are written alike.
    const auto textOf = [&](TModule const& module) {
        QuasarSaveManager saver("", &preset, kSaveModeSource, kSaveFlagNewEnvFollowers);
        module.m_pWrite(preset, saver);
        return saver.getText();
    };
    for (TModule const& module : kModules) {
        CAPTURE(module.m_pName);
        const std::string sBefore = textOf(module), sClipboard = preset.clipboardFilename("x"),
                          sFile = home.Path() + "/x/module";
        // The preset loads its own copy over the original, so the text has to be the same
        // afterwards, connections included.
        REQUIRE(module.m_pSave(preset, sClipboard));
        CHECK(module.m_pLoad(preset, sClipboard));
        CHECK(textOf(module) == sBefore);
        std::string sText;
        REQUIRE(module.m_pSave(preset, sFile));
        REQUIRE(ReadFileContent(sFile, sText));
        // Two thirds, so 600 of 900 bytes, is far enough for a good part of the values to be read
        // before the text breaks off. A refusal must still leave the module with its old
        // modulation.
        REQUIRE(ReplaceFileContent(sFile, sText.substr(0, sText.size() * 2 / 3)));
        CHECK_FALSE(module.m_pLoad(preset, sFile));
        CHECK(textOf(module) == sBefore);
    }
    CHECK(preset.EfNum == 4);
    CHECK(preset.envFollowers[1].Gain.m_fValue == 0.8f);
}

TEST_CASE("Module files: in an old song, a noise that is loaded has today's level, a copied one its own")
{
    const CTestHome home("x");
    struct Shell : LibraryShell
    {
        QuasarSystemFeatures* getSystemFeatures() override { return &m_Features; }
        QuasarSystemFeatures m_Features{ 0, true };
    } shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    QuasarPreset& preset = *pPreset;
    const std::string sFile = home.Path() + "/x/source", sClipboard = preset.clipboardFilename("x");
    preset.sources[0].On = preset.sources[0].NsOn = true;
    // The same source goes into both files; what tells a copy from a loaded file is the name
    // alone.
    REQUIRE(preset.saveSource(0, sFile, true));
    REQUIRE(preset.saveSource(0, sClipboard, true));
    for (const bool bOther : { true, false }) // has a noise, too
        for (const bool bCopy : { true, false }) {
            CAPTURE(bOther);
            CAPTURE(bCopy);
            preset.sources[1].On = preset.sources[1].NsOn = bOther;
            // Set again in each round, as the load before may have cleared it.
            preset.LegSpVol = true;
            REQUIRE(preset.loadSource(0, bCopy ? sClipboard : sFile, false));
            // Cleared in one of four cases: an ordinary file is loaded and no other source has a
            // noise. A copy needs the old level for itself, and another source's noise must not
            // change because of this load.
            CHECK(preset.LegSpVol == (bOther || bCopy));
        }
}

TEST_CASE("Module files: a zone keeps its loop when it leaves a morph or comes into one")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/zone";
    ZoneMarkers others; // those without a morph
    // The two last numbers are indices, so the loop runs from marker 1 to marker 2, from 1.0 to
    // 3.0.
    others.set({ 0.0, 1.0, 3.0, 4.0 }, 1, 2);
    struct
    {
        char m_aWhat[32];
        std::initializer_list<double> m_Times;
        // Indices into the times. In the first row 5 and 7 mean 1.0 and 3.0, the same loop as
        // without a morph, while 6 and 8 in the second mean 2.0 and 4.0.
        int m_iStart, m_iEnd;
        bool m_bTells; // by itself which list it is
    } const aMorphs[] = {
        { "aligned: many markers", { 0.0, 0.2, 0.4, 0.6, 0.8, 1.0, 2.0, 3.0, 4.0 }, 5, 7, true },
        { "with another loop", { 0.0, 0.2, 0.4, 0.6, 0.8, 1.0, 2.0, 3.0, 4.0 }, 6, 8, true },
        { "a marker of the user's own", { 0.0, 1.0, 2.0, 3.0, 4.0 }, 1, 3, true },
        { "which has another loop", { 0.0, 1.0, 2.0, 2.5, 4.0 }, 1, 3, false },
        { "as a whole", { 1.0, 3.0 }, 0, 1, true },
    };
    for (auto const& morph : aMorphs)
        for (int i = 0; i < 8; ++i) {
            // The three bits of i give all eight combinations of origin, target and age of the
            // file.
            const bool bFrom = i & 1, bTo = i & 2, bOldFile = i & 4;
            if (!morph.m_bTells && (bOldFile || !bFrom))
                continue; // names tell it only for what comes from a morph
            CAPTURE(morph.m_aWhat);
            CAPTURE(bFrom);
            CAPTURE(bTo);
            CAPTURE(bOldFile);
            ZoneMarkers ofMorphing;
            ofMorphing.set(morph.m_Times, morph.m_iStart, morph.m_iEnd);
            TPreset from, to;
            from->MorAll = bFrom ? 3 : 2;
            to->MorAll = bTo ? 3 : 2;
            // A morph needs a partner that is on, so two sources play.
            to->sources[0].On = to->sources[1].On = true;
            from->setNumZones(0, 1, false);
            to->setNumZones(0, 1, false);
            QuasarZone& zone = *findZone(*from.m_p, 0, 0);
            // A zone has two lists: markers is the one in use, otherMarkers waits for the other
            // state, and this flag tells which is which. All three have to agree before saving.
            zone.morphMarkersCurrent = bFrom;
            (bFrom ? zone.markers : zone.otherMarkers) = ofMorphing;
            (bFrom ? zone.otherMarkers : zone.markers) = others;
            REQUIRE(from->saveZone(0, 0, sPath));
            if (std::string sText; bOldFile) {
                REQUIRE(ReadFileContent(sPath, sText));
                // In the imitated old file the names tell nothing about morphing: the list that
                // comes first is called ZnWarpMk, the second ZnSlceMk. Both names have eight
                // characters, so the first replacement doesn't shift the place of the second.
                const size_t uWarp = sText.find("ZnWarpMk"), uSlice = sText.find("ZnSlceMk");
                sText.replace(std::min(uWarp, uSlice), 8, "ZnWarpMk");
                sText.replace(std::max(uWarp, uSlice), 8, "ZnSlceMk");
                REQUIRE(ReplaceFileContent(sPath, sText));
            }
            REQUIRE(to->loadZone(0, 0, sPath));
            // What is expected depends on the receiving preset alone, wherever the zone comes
            // from.
            ZoneMarkers const &loaded = findZone(*to.m_p, 0, 0)->markers, &wanted = bTo ? ofMorphing : others;
            CHECK(loaded.times.getNumPoints() >= wanted.times.getNumPoints()); // as many as others in the morph
            // Times are compared, not indices: marker 5 of nine and marker 1 of four can both lie
            // at 1.0.
            CHECK(loaded.timeOf(loaded.loopStart) == wanted.timeOf(wanted.loopStart));
            CHECK(loaded.timeOf(loaded.loopEnd) == wanted.timeOf(wanted.loopEnd));
        }
}

TEST_CASE("Module files: a snapshot is taken when all of its controls are there")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/snapshot";
    TPreset preset;
    // The small offset shows whether fine digits survive. Control 8 gets 8 / 16 + 0.0003 = 0.5003,
    // the value looked for below.
    for (int c = 0; c < kPerformSources; ++c)
        preset->performValues[c].snapshot[2] = float(c) / 16 + 0.0003f;
    preset->performVolume.snapshot[2] = 0.25f;
    REQUIRE(preset->saveSnapshot(2, sPath));
    // Saved from place 2 and loaded into 5, so the file must not be bound to the place it came
    // from.
    CHECK(preset->loadSnapshot(5, sPath));
    CHECK(std::abs(preset->performValues[8].snapshot[5] - 0.5003f) < 1e-5f);
    CHECK(preset->performVolume.snapshot[5] == 0.25f);

    std::string sText;
    REQUIRE(ReadFileContent(sPath, sText));
    const size_t uLast = sText.find("Per16"), uVolume = sText.find("PerVol");
    // Without the last control the file is refused, and control 8, although it is in the text,
    // must not arrive in snapshot 1.
    REQUIRE(ReplaceFileContent(sPath, sText.substr(0, uLast)));
    CHECK_FALSE(preset->loadSnapshot(1, sPath));
    CHECK(std::abs(preset->performValues[8].snapshot[1] - 0.5003f) > 1e-5f);
    REQUIRE(ReplaceFileContent(sPath, sText.substr(0, uVolume))); // older ones have none
    CHECK(preset->loadSnapshot(1, sPath));
    // A missing volume is no reason to refuse; the current one is taken instead.
    CHECK(preset->performVolume.snapshot[1] == preset->performVolume.current);
}

TEST_CASE("Module files: effects bring their modulators along, as many as there is room for")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/x/rack";
    TPreset from, to;
    from->LfoNum = 6;
    from->MmpNum = 4;
    from->setEffectType(1, 0, kEffectFilter, false);
    ControlSignalCSD& cutoff = from->effectParams[1][0][0];
    // Builds a chain: the cutoff is modulated by LFO 3, whose rate is modulated by LFO 5. The
    // option of the slot is one more than the index of a map, so 4 means modMaps[3].
    connectSlot(cutoff, 0, kModLfo, 3, 0.75f);
    cutoff.setSlotOption(0, 4);
    connectSlot(from->lfos[3].Rate, 0, kModLfo, 5, 0.6f);
    from->lfos[3].Delay.m_fValue = 0.125f;
    from->modMaps[3].SnapX = 5;
    REQUIRE(from->saveEffects(sPath, true, true, 1));
    CHECK(cutoff.getSlotId(0) == 3); // as it was

    // With 15 in use there is room for one more, but the chain needs two. The LFO next to the
    // effect has to win.
    to->LfoNum = 15;
    connectSlot(to->Volume, 0, kModLfo, 14, 0.75f); // all are needed
    REQUIRE(to->loadEffects(sPath, 2, 120));
    CHECK(to->LfoNum == 16);
    CHECK(to->MmpNum == 2);
    CHECK(to->lfos[15].Delay.m_fValue == 0.125f);
    CHECK(to->modMaps[1].SnapX == 5);
    ControlSignalCSD& copy = to->effectParams[2][0][0];
    CHECK(copy.getSlotId(0) == 15);
    // The map has moved from index 3 to 1, so the option must follow from 4 to 2.
    CHECK(copy.getSlotOption(0) == 2);
    CHECK(to->lfos[15].Rate.getNumSlotsOn() == 0); // the other one didn't fit
    // A signal's id belongs to its place. If it had been copied along, it would still be that of
    // LFO 3 and not the one after LFO 14.
    CHECK(to->lfos[15].Rate.m_iParamID == to->lfos[14].Rate.m_iParamID + 1);
}

TEST_CASE("Module files: amplifiers are as loud in another preset, whatever law theirs follow")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/rack.qvr";
    // Translates a value to loudness by the law of its preset: the old one is linear, the other 8
    // times the fourth power. A value of 0.4 thus means 0.4 or about 0.2, and a gain of 1 needs 1
    // or about 0.595.
    const auto gain = [](TPreset& preset, int iSlot) {
        const float f = preset->effectParams[1][iSlot][0].m_fValue;
        return preset->LegEfAmp ? f : 8.0f * f * f * f;
    };
    for (const bool bOldFrom : { false, true })
        for (const bool bOldTo : { false, true }) {
            CAPTURE(bOldFrom);
            CAPTURE(bOldTo);
            TPreset from, to;
            from->setEffectType(1, 0, kEffectAmplifier, false);
            from->LegEfAmp = bOldFrom;
            from->effectParams[1][0][0].m_fValue = 0.4f;
            to->setEffectType(0, 0, kEffectAmplifier, false);
            to->setEffectType(1, 3, kEffectAmplifier, false); // goes
            to->LegEfAmp = bOldTo;
            REQUIRE(from->saveEffects(sPath, true, true, 1));
            REQUIRE(to->loadEffects(sPath, 1, 120.0f));
            // The amplifier in rack 0 isn't replaced and its value stands for a gain under the
            // present law. So the law stays and the loaded value is converted.
            CHECK(to->LegEfAmp == bOldTo); // the other rack's
            CHECK(gain(to, 0) == doctest::Approx(gain(from, 0)).epsilon(0.01));
            to->setEffectType(1, 5, kEffectAmplifier, false);
            CHECK(gain(to, 5) == doctest::Approx(1.0f));

            // The last of the old ones keeps the old law, and its automation, if what replaces it isn't too loud for it
            to->setEffectType(0, 0, kEffectNone, false);
            // The old law reaches a gain of 1 at most for values up to 1. The 0.8 under the other
            // law means 8 * 0.4096, about 3.28, which can't be expressed in it, so the receiving
            // preset has to give it up.
            from->effectParams[1][0][0].m_fValue = bOldFrom ? 1.0f : 0.8f;
            REQUIRE(from->saveEffects(sPath, true, true, 1));
            REQUIRE(to->loadEffects(sPath, 1, 120.0f));
            CHECK(to->LegEfAmp == (bOldTo && bOldFrom));
            CHECK(gain(to, 0) == doctest::Approx(gain(from, 0)).epsilon(0.01));
        }
}

TEST_CASE("Module files: numbers out of range are limited or refused, old texts are translated")
{
    TPreset preset;
    // Puts a header with the given version before the text and hands the loader to the function
    // under test. Reading is skipped if the header fails, but finalise is called in either case.
    // The result is true when both steps succeed.
    const auto load = [&](std::string const& sText, int iVersion, auto&& read) {
        const std::string s = "<quasarpreset>\r\nVersion = " + std::to_string(iVersion) + "\r\n" + sText;
        QuasarSettingsLoader text(s.data(), s.size());
        QuasarLoadManager loader("", preset.m_p.get(), kLoadModeHostProject, 0);
        bool b = loader.initialise(text) == kLoadOK;
        b = b && read(loader);
        loader.finalise(kLoadOK);
        return b;
    };
    const auto loadMseg = [&](QuasarLoadManager& loader) { return preset->loadMseg(loader, 0); };
    // The envelope has three points, so both ends of the loop are limited to index 2, and the
    // value 1.5 to 1.
    CHECK(load("\r\n<mseg>\r\nMsgLoopS = 5\r\nMsgLoopE = 50\r\nMsegEnv = 3 2\r\n0 1 2\r\n0 1.5 1\r\n0 0 0\r\n", 166,
               loadMseg));
    CHECK(preset->msegs[0].LoopS == 2);
    CHECK(preset->msegs[0].LoopE == 2);
    CHECK(preset->msegs[0].envelope.getValue(1, 0) == 1.0f);

    // Times of synced LFOs were seconds; without a wave, a sine plays
    float fPeak = 0;
    const auto loadLfo = [&](QuasarLoadManager& loader) { return preset->loadLfo(loader, 0, fPeak, false, 0); };
    CHECK(
        load("\r\n<lfo>\r\nLfoShape = Quasar/Libraries/WaveLfo/Gone.raw\r\nLfoSync = 1\r\nLfoDelay = 0.5\r\nLfoAttck = "
             "0.75\r\nLfoPhase = 0\r\nEnd = 0\r\n",
             56, loadLfo));
    // On a scale of 24 steps, 0 to 23, half a second becomes step 9 and 0.75 seconds step 18.
    CHECK(preset->lfos[0].Delay.m_fValue == doctest::Approx(9 / 23.0f));
    CHECK(preset->lfos[0].Attck.m_fValue == doctest::Approx(18 / 23.0f));
    CHECK(preset->lfos[0].LegRGS);
    // The path is kept although the wave is gone; the peak of 1 comes from the sine in its place.
    CHECK(preset->lfos[0].shapePath == "Quasar/Libraries/WaveLfo/Gone.raw");
    CHECK(fPeak == doctest::Approx(1.0f).epsilon(0.01));

    const auto loadArp = [&](QuasarLoadManager& loader) { return preset->loadArp(loader, 1, 0); };
    // The same huge number of steps is limited in a text of version 166 but refused in one of
    // version 91.
    CHECK(load("arpNumSteps = 2000000000\r\nArpDefault = 1\r\n", 166, loadArp));
    CHECK(preset->arps[0].NStep[1] == kQuasarSteps);
    CHECK(!load("arpTrig = 1\r\narpDurFree = 0\r\narpNumSteps = 2000000000\r\narpTie = 0\r\n", 91, loadArp));

    // Shared by all rows below, so only rack, slot and type decide. It announces six parameters,
    // which the type must be able to hold.
    const std::string sEffect =
        "ExtraData = n/a\r\nAutomatableParams = 6\r\nNonAutomatableParams = 0\r\nRevSize = 1\r\n";
    // With -1 for both, rack and slot come from the text and have to be checked before they are
    // used as indices.
    const auto loadEffect = [&](QuasarLoadManager& loader) { return preset->loadEffect(loader, true, -1, -1); };
    const struct
    {
        char const* m_pPlace;
        bool m_bTaken;
    } aCases[] = {
        { "EffectRack = 1\r\nEffectSlot = 3\r\nEffectType = 2\r\n", true },
        { "EffectRack = 99\r\nEffectSlot = 3\r\nEffectType = 2\r\n", false },
        { "EffectRack = 1\r\nEffectSlot = -1\r\nEffectType = 2\r\n", false },
        { "EffectRack = 1\r\nEffectSlot = 3\r\nEffectType = 24\r\n", false },
        { "EffectRack = 1\r\nEffectSlot = 3\r\nEffectType = 9\r\n", false }, // has one parameter only
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pPlace);
        CHECK(load(c.m_pPlace + sEffect + "End = 0\r\n", 166, loadEffect) == c.m_bTaken);
    }
}
