/*
 * Loads presets written as text in the formats of versions 1 to 165 and checks which values the
 * preset ends up with. oldText builds such a text from a version and a list of lines, loadOld
 * reads it into the preset of a ZoneRig, and the checks look at the preset's fields. A table
 * covers conversions of single parameters, while cases with subcases cover modulators, effects and
 * arpeggiator patterns, where counts and sections have to agree. The last two cases go beyond
 * plain loading: one plays automation, saves, reopens and edits, the other feeds values far out of
 * range.
 */
#include "quasar/FilterInfo.h"
#include "quasar/PlayingThread.h"
#include "quasar/preset/legacy/OldText.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include <doctest/doctest.h>
#include <cmath>
#include <functional>

typedef QuasarPreset P;

TEST_CASE("Old presets: texts of all versions load")
{
    for (int v = 1; v <= 165; ++v) {
        CAPTURE(v);
        ZoneRig rig;
        CHECK(loadOld(rig, oldText(v, {})) == kLoadOK);
        // This goes into the same rig as the load before, so it also shows that a text loads over
        // a preset that is already filled.
        CHECK(loadOld(rig, oldText(v, {}), kLoadModeHostProject) == kLoadOK);
        CHECK(rig->LfoNum == 1);
        CHECK_FALSE(rig->LegV1Arp);
    }
}

TEST_CASE("Old presets: songs open with the MIDI settings of a new instance, not with those of the song before")
{
    // Two settings are changed in one rig only, then both load the same text. The fresh rig
    // supplies the expected values, so no default has to be written down here.
    ZoneRig fresh, used;
    used->MidiMonoMode = 16;
    used->MIDICtrl[0] = 33;
    for (ZoneRig* p : { &fresh, &used })
        REQUIRE(loadOld(*p, oldText(100, {}), kLoadModeHostProject) == kLoadOK);
    CHECK(used->MidiMonoMode == fresh->MidiMonoMode);
    CHECK(std::equal(std::begin(used->MIDICtrl), std::end(used->MIDICtrl), std::begin(fresh->MIDICtrl)));
}

TEST_CASE("Old presets: each becomes what it is today")
{
    // Takes the highest entry 0 of the snapshots, so a row needn't know which block kContrl1
    // fills. The search starts at 0, so negative values wouldn't show. A value of 1.3 must come
    // out as 1 from version 148 but stay 1.3 from version 149.
    const auto highestInSnapshot = [](P& p) {
        float f = 0.0f;
        for (PerformValueBlock const& block : p.performValues)
            f = std::max<float>(f, block.snapshot[0]);
        return f;
    };
    // A value of 0.3 with one modulation slot: the third number counts the slots that follow. Id 9
    // is the entry of performValues that kXyPad1y fills. Version 154 ran this axis the other way,
    // so 0.3 becomes 1 - 0.3 = 0.7, and what moves it has to turn as well: the pad's 0.2 becomes
    // 0.8 and the wheel's 9 becomes 9 + 16. The second pad fills entry 11, which isn't named here,
    // and keeps its 0.2.
    static const std::string kByPad = "0.3 0 1\nType = 6\nId = 9\nModMap = 0\nDepth = 0.8 0 0";
    const struct
    {
        char const* m_pWhat;
        // Several rows stand in pairs on both sides of the version where a conversion ends. A
        // cutoff of 0.3 becomes 0.4 from version 25, an octave being a tenth of the range, but
        // stays 0.3 from version 26. Likewise morph mode 4 becomes 5 from version 100 and stays 4
        // from version 101. Moving such a limit by one breaks a row of its pair.
        int m_iVersion;
        // An entry is a section, a parameter and its value. With QuasarParamID(0) the value is
        // whole lines of text instead, which lets a row use names that no parameter has today,
        // such as SFmACtr.
        OldLines m_vLines;
        // Returns a float so that modes, flags and levels share one comparison. Some rows pack
        // several fields into one number: 104 is type 4 plus 100 for Fat, 11 is SpMode 1 plus 10
        // for SpOn, and 4 in the row of flags means that LegClip alone is set. Where a lambda can
        // return -1, it does so when the switches around the value are wrong, and -1 then can't
        // match.
        std::function<float(P&)> m_pValue;
        // Some of these are rounded to four decimals. The 1.1331 for a volume of 0.9, for
        // instance, is close to 0.9 times 10 to the power of 0.1, which is 1.1330.
        float m_fExpected;
    } aCases[] = {
        { "legato", 3, { { kInMaster, kPlayMode, "1" } }, [](P& p) { return float(p.PlayMode[0]); }, 2 },
        { "one voice",
          3,
          { { kInMaster, kPlayMode, "2" }, { kInMaster, kNmVoices, "8" } },
          [](P& p) { return float(p.NmVoices[0]); },
          1 },
        { "two of four morph",
          5,
          { { kInMorph, kMorAll, "1" }, { kInSourceA, kSMorph, "1" }, { kInSourceC, kSMorph, "1" } },
          [](P& p) { return float(p.MorAll); },
          3 },
        { "one can't morph",
          5,
          { { kInMorph, kMorAll, "1" }, { kInSourceA, kSMorph, "1" } },
          [](P& p) { return float(p.MorAll); },
          2 },
        { "a filter renumbered twice",
          6,
          { { kInFilters, kF1Type, "8" } },
          [](P& p) { return float(p.mainFilters[0].Type); },
          13 },
        { "and one of a source",
          6,
          { { kInSourceB, kSF2Type, "16" } },
          [](P& p) { return float(p.sources[1].F[1].Type); },
          21 },
        { "monophonic modes",
          13,
          { { kInMaster, kPlayMode, "0" }, { kInMaster, kNmVoices, "1" } },
          [](P& p) { return float(p.PlayMode[0]); },
          1 },
        { "with many voices they stay",
          13,
          { { kInMaster, kPlayMode, "0" }, { kInMaster, kNmVoices, "4" } },
          [](P& p) { return float(p.PlayMode[0]); },
          0 },
        { "partials with variation",
          19,
          { { kInSourceB, kSAdMode, "0" } },
          [](P& p) { return p.sources[1].AdPVar.m_fValue; },
          1 },
        { "ring modulators had no drive",
          23,
          { { kInFilters, kF2Type, "11" } },
          [](P& p) { return p.mainFilters[1].Drive.m_fValue; },
          1 },
        { "filters an octave too low",
          25,
          { { kInFilters, kF1Type, "20" }, { kInFilters, kF1Cut, "0.3" } },
          [](P& p) { return p.mainFilters[0].Cut.m_fValue; },
          0.4f },
        { "no longer",
          26,
          { { kInFilters, kF1Type, "20" }, { kInFilters, kF1Cut, "0.3" } },
          [](P& p) { return p.mainFilters[0].Cut.m_fValue; },
          0.3f },
        { "snapshots within the range of their controls",
          148,
          { { kInPerform, kContrl1, "1.3" } },
          highestInSnapshot,
          1 },
        { "later edits may go on behind it", 149, { { kInPerform, kContrl1, "1.3" } }, highestInSnapshot, 1.3f },
        { "formants had other names",
          130,
          { { kInSourceB, QuasarParamID(0), "SFmACtr = 0.3" } },
          [](P& p) { return p.sources[1].FmtACe.m_fValue; },
          0.3f },
        { "and so had the limits of small devices",
          130,
          { { kInMaster, QuasarParamID(0), "NmVZoCall3 = 2\nNmVZoCall4 = 2\nNmVZoSlate1 = 2\nNmVZoSlate2 = 5" } },
          [](P& p) { return float(p.NmViVel2); },
          5 },
        { "which some texts call as the parameters",
          130,
          { { kInMaster, QuasarParamID(0), "NmViKra3 = 2\nNmViKra4 = 2\nNmViVel1 = 2\nNmViVel2 = 5" } },
          [](P& p) { return float(p.NmViVel2); },
          5 },
        { "volume", 33, { { kInMaster, kVolume, "0.9" } }, [](P& p) { return p.Volume.m_fValue; }, 1.1331f },
        { "resyntheses join",
          35,
          { { kInMorph, kMorAll, "1" },
            { kInSourceA, kSOn, "1" },
            { kInSourceA, kSAdOn, "1" },
            { kInSourceA, kSAdMode, "0" },
            { kInSourceC, kSOn, "1" },
            { kInSourceC, kSAdOn, "1" },
            { kInSourceC, kSAdMode, "1" } },
          [](P& p) { return float(p.sources[0].AdMode); },
          1 },
        { "all filters or none",
          44,
          { { kInMorph, kMorAll, "1" }, { kInSourceB, kSF2On, "1" } },
          [](P& p) { return float(p.sources[1].F[0].On + p.sources[1].F[2].On + p.sources[0].F[0].On); },
          2 },
        { "flags",
          55,
          {},
          [](P& p) { return float(p.LegBtRed + 2 * p.LegPorta + 4 * p.LegClip + 8 * p.LegSpVol); },
          4 },
        { "a flag that turns round", 70, { { kInHeader, kLegAdGai, "1" } }, [](P& p) { return float(p.LegAdGai); }, 0 },
        { "old grains",
          70,
          { { kInSourceD, kSGrOn, "1" }, { kInSourceD, kSGrMode, "0" } },
          [](P& p) { return float(p.LegGrFB); },
          1 },
        { "pitch correction",
          92,
          { { kInSourceA, kSOn, "1" },
            { kInSourceA, kSAdOn, "1" },
            { kInSourceA, kSAdMode, "1" },
            { kInSourceA, kSAdPVar, "0.8" } },
          [](P& p) { return p.sources[0].PCorOn ? p.sources[0].PCorAm.m_fValue.Get() : -1.0f; },
          0.4f },
        { "amplifiers had another law", 130, {}, [](P& p) { return float(p.LegEfAmp); }, 1 },
        { "they have today's", 131, {}, [](P& p) { return float(p.LegEfAmp); }, 0 },
        { "morph modes", 100, { { kInMorph, kMorAll, "4" } }, [](P& p) { return float(p.MorAll); }, 5 },
        { "morph modes of today", 101, { { kInMorph, kMorAll, "4" } }, [](P& p) { return float(p.MorAll); }, 4 },
        { "versions of filters", 108, {}, [](P& p) { return float(p.mainFilters[0].Ver); }, 0 },
        { "spectral modes",
          114,
          { { kInSourceC, kSSpOn, "1" }, { kInSourceC, kSSpMode, "2" } },
          [](P& p) { return float(p.sources[2].SpMode + 10 * p.sources[2].SpOn); },
          11 },
        { "noise was one",
          114,
          { { kInSourceD, kSOn, "1" },
            { kInSourceD, kSSpOn, "1" },
            { kInSourceD, kSSpMode, "0" },
            { kInSourceD, kSSpVol, "0.3" } },
          [](P& p) { return p.sources[3].NsOn && !p.sources[3].SpOn ? p.sources[3].NsVol.m_fValue.Get() : -1.0f; },
          0.3f },
        { "volume of samples",
          115,
          { { kInSourceA, kSGrVol, "0.4" } },
          [](P& p) { return p.sources[0].SampVl.m_fValue; },
          0.4f },
        { "one switch for three filters",
          124,
          { { kInSourceA, QuasarParamID(0), "SFiOn = 0" }, { kInSourceA, kSF1On, "1" } },
          [](P& p) { return float(p.sources[0].F[0].On); },
          0 },
        { "a fat filter",
          128,
          { { kInFilters, kF1Type, "1" } },
          [](P& p) { return float(p.mainFilters[0].Type + 100 * p.mainFilters[0].Fat); },
          104 },
        { "filters without three that are gone",
          129,
          { { kInFilters, kF1Type, "17" } },
          [](P& p) { return float(p.mainFilters[0].Type); },
          15 },
        { "the last of these",
          147,
          { { kInFilters, kF1Type, "41" } },
          [](P& p) { return float(p.mainFilters[0].Type); },
          38 },
        { "today's", 148, { { kInFilters, kF1Type, "17" } }, [](P& p) { return float(p.mainFilters[0].Type); }, 17 },
        { "spectral effects renumbered twice",
          135,
          { { kInSourceA, kSSpEfT1, "15" } },
          [](P& p) { return float(p.sources[0].SpEfT[0]); },
          kSpectralShimmer },
        { "and once",
          136,
          { { kInSourceA, kSSpEfT1, "15" } },
          [](P& p) { return float(p.sources[0].SpEfT[0]); },
          kSpectralShuffle },
        { "up was down", 154, { { kInMorph, kMorAllY, "0.3" } }, [](P& p) { return p.MorAllY.m_fValue; }, 0.7f },
        { "up is up", 155, { { kInMorph, kMorAllY, "0.3" } }, [](P& p) { return p.MorAllY.m_fValue; }, 0.3f },
        { "a pad is turned with it",
          154,
          { { kInPerform, kXyPad1y, "Label" }, { kInPerform, kXyPad1y, "0.2" }, { kInMorph, kMorAllY, kByPad } },
          [](P& p) { return p.performValues[9].snapshot[0]; },
          0.8f },
        { "so the wheel that turns it goes the other way",
          154,
          { { kInPerform, kPerModWl, "9" }, { kInMorph, kMorAllY, kByPad } },
          [](P& p) { return float(p.PerModWl); },
          9 + 16 },
        { "another one isn't",
          154,
          { { kInPerform, kXyPad2y, "Label" }, { kInPerform, kXyPad2y, "0.2" }, { kInMorph, kMorAllY, kByPad } },
          [](P& p) { return p.performValues[11].snapshot[0]; },
          0.2f },
        { "analog elements",
          161,
          { { kInSourceB, kSOn, "1" },
            { kInSourceB, kSAdOn, "1" },
            { kInSourceB, kSAdMode, "0" },
            { kInSourceB, kSAdShpe, "Quasar/Libraries/WaveOsc/Basic/Saw.raw" },
            { kInSourceB, kSAdAmpS, "Fundamental.csv" },
            { kInSourceB, kSAdPanS, "Unison.csv" },
            { kInSourceB, kSAdPitS, "Unison.csv" },
            { kInSourceB, kSAdVol, "1" } },
          [](P& p) { return p.sources[1].VAOn && !p.sources[1].AdOn ? p.sources[1].VAVol.m_fValue.Get() : -1.0f; },
          0.7372f },
        { "grains morph with the spectra",
          163,
          { { kInMorph, kMorAll, "5" },
            { kInMorph, QuasarParamID(0), "MorGranX = 0.2" },
            { kInSourceA, kSOn, "1" },
            { kInSourceB, kSOn, "1" },
            { kInSourceB, kSGrOn, "1" } },
          [](P& p) { return p.MorSpecX.m_fValue; },
          0.2f },
        { "mix of ring modulators",
          165,
          { { kInFilters, kF1Type, "36" }, { kInFilters, kF1Res, "1" } },
          [](P& p) { return p.mainFilters[0].Res.m_fValue; },
          0.5f },
    };
    for (const auto& c : aCases) {
        CAPTURE(std::string(c.m_pWhat));
        // A new rig for each row keeps one conversion from leaving flags or values behind for the
        // next.
        ZoneRig rig;
        CHECK(loadOld(rig, oldText(c.m_iVersion, c.m_vLines)) == kLoadOK);
        // The tolerance has to cover the rounded numbers of the table, yet stay far below the
        // smallest step that a wrong mode or type would make, which is 1.
        CHECK(std::abs(c.m_pValue(*rig.m_p) - c.m_fExpected) < 0.0002f);
    }
}

// A sequencer's section, as arpeggiators' patterns were stored
static std::string oldPattern(std::string const& sValues, std::string const& sTies, std::string const& sDuration = "10")
{
    // The values and ties are lists with one number per step, and the count is fixed at 4, so
    // callers have to pass four of each or replace the count in the result.
    return "<seq>\nSeqTrig = 1\nSeqDur = " + sDuration + "\nSeqNStep = 4\nValue = " + sValues + "\nTie = " + sTies;
}

TEST_CASE("Old presets: modulators")
{
    const QuasarParamID none = QuasarParamID(0);
    const std::string sNone = "0", sOne = "1";
    // The numbers of LFOs, envelopes and sequencers have to match the sections given in the last
    // argument. The kinds that no subcase uses are set to 0, so that no section is expected for
    // them.
    const auto text = [&](int iVersion, std::string const& sLfos, std::string const& sAhdsrs, std::string const& sSeqs,
                          std::string const& sSections) {
        return oldText(iVersion, { { kInModulators, kLfoNum, sLfos },
                                   { kInModulators, kAhdNum, sAhdsrs },
                                   { kInModulators, kMsgNum, sNone },
                                   { kInModulators, kSeqNum, sSeqs },
                                   { kInModulators, kMmpNum, sNone },
                                   { kInModulators, kArpNum, sNone },
                                   { kInModulators, none, sSections } });
    };
    // doctest runs the whole case again for each subcase, so each one starts with a new rig.
    ZoneRig rig;
    SUBCASE("synced rates")
    {
        REQUIRE(loadOld(rig, text(17, sOne, sNone, sNone,
                                  "<lfo>\n" + oldKey(17, kLfoSync) + " = 1\n" + oldKey(17, kLfoRate) + " = 0.5")) ==
                kLoadOK);
        // The comparison is exact: the 0.5 of the text has to arrive as the very float 17 / 31,
        // about 0.548, and not merely near it.
        CHECK(rig->lfos[0].Rate.m_fValue == 17.0f / 31.0f);
    }
    SUBCASE("attacks")
    {
        REQUIRE(loadOld(rig, text(19, sNone, sOne, sNone, "<ahdsr>\n" + oldKey(19, kAhdAttck) + " = 0.001")) ==
                kLoadOK);
        // An attack of 0.001 has to arrive as 0.008, eight times as long in the units of the
        // control.
        CHECK(rig->ahdsrs[0].Attck.m_fValue == 0.008f);
    }
    SUBCASE("ties")
    {
        // The first and the last step are tied in the text, and both have to come out untied. The
        // duration of 4 passes through unchanged, which shows that only the ties are converted
        // here.
        REQUIRE(loadOld(rig, text(21, sNone, sNone, sOne, oldPattern("1 1 1 1", "1 0 0 1", "4"))) == kLoadOK);
        CHECK_FALSE(rig->sequencers[0].ties[0]);
        CHECK_FALSE(rig->sequencers[0].ties[3]); // the first isn't tied any more
        CHECK(rig->sequencers[0].Dur == 4);
    }
}

TEST_CASE("Old presets: effects become those of a rack")
{
    // Fills the slots of the first rack from the left, one per type, and then adds the lines with
    // the effects' own parameters. Those parameters carry no slot number, since the old texts hold
    // them once per kind of effect. A failed load ends the case, because the checks afterwards
    // would read a preset without these effects.
    const auto rack = [](ZoneRig& rig, int iVersion, std::initializer_list<int> types, OldLines const& vLines) {
        OldLines vAll;
        int i = 0;
        for (const int iType : types) {
            vAll.push_back({ kInEffects, QuasarSlotOn(0, i), "1" });
            // The index moves on only here, after both lines of a slot have used it.
            vAll.push_back({ kInEffects, QuasarSlotType(0, i++), std::to_string(iType) });
        }
        vAll.insert(vAll.end(), vLines.begin(), vLines.end());
        REQUIRE(loadOld(rig, oldText(iVersion, vAll)) == kLoadOK);
    };
    ZoneRig rig;
    // This is a reference to the array in the preset, so it shows the types after a load although
    // it is taken before.
    const auto& aTypes = rig->SltType[0];
    const auto param = [&](int iSlot, int iPlace) { return rig->effectParams[0][iSlot][iPlace].m_fValue; };
    // Settings are stored as fractions from 0 to 1, also for switches and lists.
    const auto setting = [&](int iSlot, int iPlace) { return rig->effectSettings[0][iSlot][iPlace]; };
    SUBCASE("each has the last slot that names it")
    {
        // Slots 0 and 3 both name type 1. As the text holds the delay's parameters only once, slot
        // 3 keeps the effect and slot 0 becomes empty. Type 14 in slot 1 comes out as a delay too,
        // but doesn't count as a repetition of type 1.
        rack(rig, 70, { 1, 14, 0, 1, 2 },
             { { kInEffects, kDelFback, "0.2" },
               { kInEffects, kDelMix, "0.3" },
               { kInEffects, kDelSync, "7" },
               { kInEffects, kRevMix, "0.4" } });
        CHECK(std::vector<int>(aTypes, aTypes + 5) ==
              std::vector<int>{ 0, kEffectDelay, 0, kEffectDelay, kEffectReverb });
        CHECK(param(3, kFxDelFback) == 0.2f);
        CHECK(param(3, kFxDelMix) == 0.3f);
        // Sync is a switch now, so the 7 of the text has to arrive as 1.
        CHECK(setting(3, kFxDelSync) == 1.0f);
        CHECK(param(4, kFxRevMix) == 0.4f);
        // An old parameter ID names no slot. It has to lead to the slot that kept the effect, here
        // 3, and not to the other delay in slot 1.
        CHECK(rig->convertLegacyEffectParam(kDelMix) == QuasarEffectParam(0, 3, kFxDelMix));
        CHECK(rig->LegEfAmp);
    }
    SUBCASE("filters of version 6, an octave too low")
    {
        rack(rig, 6, { kEffectFilter }, { { kInEffects, kFilType, "2" }, { kInEffects, kFilCut, "0.3" } });
        // The setting holds the type divided by 38. Multiplying by 38 and adding 0.5 before the
        // cut to an integer gives the type back in spite of float errors.
        CHECK(int(setting(0, kFxFilType) * 38 + 0.5f) == 0); // 15 in version 7
        CHECK(std::abs(param(0, kFxFilCut) - 0.4f) < 1e-5f);
    }
    SUBCASE("fat filters")
    {
        // One old type becomes two settings: type 1 turns into type 4 with the fat switch on, as
        // it does for the main filters in the table above.
        rack(rig, 74, { kEffectFilter }, { { kInEffects, kFilType, "1" } });
        CHECK(int(setting(0, kFxFilType) * 38 + 0.5f) == 4);
        CHECK(setting(0, kFxFilFat) == 1.0f);
    }
    SUBCASE("the longest synced time of a delay")
    {
        // With sync on, a rate at the very top of the range has to stay exactly 1 and must not be
        // moved past the end or down a step.
        rack(rig, 17, { kEffectDelay }, { { kInEffects, kDelLRate, "1" }, { kInEffects, kDelSync, "1" } });
        CHECK(param(0, kFxDelLRate) == 1.0f);
    }
    SUBCASE("files of a rack have no version, and today's filters")
    {
        // The same FilType = 1 turns into type 4 when it comes from version 74. A rack's text
        // carries no version, so here it has to stay 1.
        const std::string sText = "<effects>\nSlt1On = 1\nSlt1Type = 5\nFilType = 1\nEnd = 0\n";
        QuasarSettingsLoader text(sText.data(), sText.size());
        QuasarLoadManager loader("", rig.m_p.get(), kLoadModeEffectRack, 0);
        // The loader needs its text before loadEffectsCompatibility can read the slots from it, so
        // a failure ends the subcase.
        REQUIRE(loader.initialise(text) == kLoadOK);
        float aPeaks[kQuasarModulators] = {};
        REQUIRE(rig->loadEffectsCompatibility(loader, aPeaks, 0, false, 0));
        CHECK(aTypes[0] == kEffectFilter);
        CHECK(int(setting(0, kFxFilType) * 38 + 0.5f) == 1);
    }
    SUBCASE("an equalizer of three levels")
    {
        // The expected gains fit twice the cube of the old value, in decibels on a scale from -18
        // to 18. 0.7937 cubed is 0.5, doubled 1, so 0 dB or the middle, 0.5. 1 gives 2, about 6.02
        // dB, so 0.5 + 6.02 / 36 = 0.6672. 0.2 gives 0.016, about -36 dB, which is below the scale
        // and ends at 0.
        rack(rig, 20, { kEffectThreeBandEQ },
             { { kInEffects, kEq3LoGai, "0.7937" },
               { kInEffects, kEq3MiGai, "0.2" },
               { kInEffects, kEq3HiGai, "1" },
               { kInEffects, kEq3LoFrq, "0" },
               { kInEffects, kEq3HiFrq, "0" } });
        CHECK(std::abs(param(0, kFxEq3LoGai) - 0.5f) < 1e-4f);
        CHECK(param(0, kFxEq3MiGai) == 0.0f);
        CHECK(std::abs(param(0, kFxEq3HiGai) - 0.6672f) < 1e-4f);
        CHECK(std::abs(param(0, kFxEq3LoBw) - 0.1429f) < 1e-4f);
        CHECK(param(0, kFxEq3MiBw) == 0.0f);
    }
    SUBCASE("distortion")
    {
        rack(rig, 44, { 0, 0, kEffectDistortion }, { { kInEffects, kDsPrGain, "0.2" } });
        // 0.5039684 is 0.2 times the cube root of 16, so the cube of the control grows 16 times.
        // The effect sits in slot 2 because two empty slots come before it.
        CHECK(std::abs(param(2, kFxDsPrGain) - 0.5039684f) < 1e-5f);
    }
}

TEST_CASE("Old presets: patterns that moved things as modulators are lanes of the arpeggiator")
{
    const QuasarParamID none = QuasarParamID(0);
    // A modulation slot of type 8 takes its signal from a pattern, and the Id is the pattern's
    // index from 0. The depth comes last and is text, so that a caller can append a modulation of
    // the depth itself.
    const auto slot = [](int iPattern, std::string const& sDepth) {
        return "\nType = 8\nId = " + std::to_string(iPattern) + "\nModMap = 0\nDepth = " + sDepth;
    };
    // Two patterns are declared, so the sections have to begin with two of them, followed by as
    // many maps as iMaps says. The lines of the caller come first, those of the modulators after
    // them.
    const auto preset = [&](OldLines vLines, int iMaps, std::string const& sSections) {
        const OldLines vModulators = { { kInModulators, kLfoNum, "0" },
                                       { kInModulators, kAhdNum, "0" },
                                       { kInModulators, kMsgNum, "0" },
                                       { kInModulators, kSeqNum, "0" },
                                       { kInModulators, kMmpNum, std::to_string(iMaps) },
                                       { kInModulators, kArpNum, "2" },
                                       { kInModulators, none, sSections } };
        vLines.insert(vLines.end(), vModulators.begin(), vModulators.end());
        return oldText(80, vLines);
    };
    // The two patterns differ in values and in duration, so the checks can tell which of them a
    // lane or a rate came from.
    const std::string sPatterns =
        oldPattern("0.1 0.2 0.3 0.4", "0 0 0 0", "0.5") + "\n" + oldPattern("1 0 1 0", "0 0 0 0", "0.75");
    ZoneRig rig;
    const ArpSettings& arp = rig->arps[0];
    SUBCASE("one is heard, the other opens a filter")
    {
        // Pattern 0 moves the arpeggiator's amplitude and pattern 1 the cutoff. The first becomes
        // the Amp lane; the second has no lane of its own there and goes to ArpMod1, with 1 at
        // steps 0 and 2 and 0 at the others.
        REQUIRE(loadOld(rig, preset({ { kInFilters, kF1Cut, "0.5 0 1" + slot(1, "0.75") },
                                      { kInArp, kArpMode, "0.2" },
                                      { kInArp, kArpAmp, "1 0 1" + slot(0, "1") } },
                                    0, sPatterns)) == kLoadOK);
        CHECK(arp.NStep[0] == 4);
        CHECK(arp.steps[0][1].Amp == 0.2f);
        CHECK(arp.steps[0][2].ArpMod1 == 1.0f);
        CHECK(arp.steps[0][3].ArpMod1 == 0.0f);
        // The rate follows the pattern that is heard, with its duration of 0.5, and not the 0.75
        // of the one that moves the filter.
        CHECK(arp.Rat[0].m_fValue == 0.5f);
        const ControlSignalCSD& cutoff = rig->mainFilters[0].Cut;
        // The slot that named pattern 1 now has to read a property of the note, or the filter
        // would lose its movement. The depth of 0.75 is kept.
        CHECK(cutoff.getSlotSelector(0) == kModNoteProperty);
        CHECK(cutoff.getSlotId(0) == 18);
        CHECK(cutoff.getSlotDepth(0) == 0.75f);
    }
    SUBCASE("the other one is longer, and has steps of its own length")
    {
        const std::string sRhythm = oldPattern("0.1 0.2 0.3 0.4", "0 0 0 0", "0.5");
        const OldLines lines = { { kInArp, kArpMode, "0.2" },
                                 { kInArp, kArpAmp, "1 0 1" + slot(0, "1") },
                                 { kInArp, kArpTCrs, "0.5 0 1" + slot(1, "0.75") } };
        std::string sMelody = oldPattern("0 0 0 0 1 1 1 1", "0 0 0 0 0 0 0 0", "0.5");
        // oldPattern writes a count of 4, which has to become 8 to match the eight values. If the
        // text weren't found, replace would throw instead of leaving a wrong count.
        sMelody.replace(sMelody.find("Step = 4"), 8, "Step = 8");
        REQUIRE(loadOld(rig, preset(lines, 0, sRhythm + "\n" + sMelody)) == kLoadOK);
        // The lanes share one number of steps, so the shorter pattern is repeated: step 5 has the
        // amplitude of step 1, 0.2. For the tune, steps with 0 keep the base of 0.5; those with 1
        // would reach 0.5 + 0.75 = 1.25 and end at 1.
        CHECK(arp.NStep[0] == 8);
        for (int k = 0; k < 8; ++k) {
            CHECK(arp.steps[0][k].Amp == 0.1f * float(k % 4 + 1));
            CHECK(arp.steps[0][k].Tune == (k < 4 ? 0.5f : 1.0f));
        }
    }
    SUBCASE("a control chooses one of them")
    {
        // A curve of four points, with the places first and then the values. Two points at 0.5
        // make it jump there instead of sloping.
        const auto map = [](char const* pPlaces, char const* pValues) {
            return "\n<modmap>\nMmpSnapX = 0\nMmpSnapY = 0\nMmpMap = 4 1\n" + std::string(pPlaces) + "\n" + pValues;
        };
        // This text is used as the depth of a pattern's slot, so the depth is itself moved by
        // control 9 through a map. Maps count from 1 here, so choice(1) means the first section.
        const auto choice = [](int iMap) {
            return "0.5 0 1\nType = 6\nId = 9\nModMap = " + std::to_string(iMap) + "\nDepth = 1 0 0";
        };
        // Below the middle of control 9 the first map gives 1 and the second 0, so pattern 0 is
        // heard; above it pattern 1 takes over.
        REQUIRE(loadOld(rig, preset({ { kInArp, kArpMode, "0.2" },
                                      { kInArp, kArpAmp, "0 0 2" + slot(0, choice(1)) + slot(1, choice(2)) } },
                                    2, sPatterns + map("0 0.5 0.5 1", "1 1 0 0") + map("0 0.5 0.5 1", "0 0 1 1"))) ==
                kLoadOK);
        // The choice between patterns becomes a modulation of Cur, which needs a curve of its own:
        // a third map joins the two of the text. Slots count maps from 1, so option 3 is
        // modMapCurves[2].
        CHECK(rig->MmpNum == 3);
        CHECK(arp.Cur.getSlotSelector(0) == kModPerform);
        CHECK(arp.Cur.getSlotId(0) == 9);
        CHECK(arp.Cur.getSlotOption(0) == 3);
        CHECK(arp.Cur.getSlotDepth(0) == 1.0f);
        CHECK(rig->modMapCurves[2].getCurveValueAt(0.25f) == 0.0f);
        // The curve gives the pattern's index divided by 15, so index 1 is 1 / 15.
        CHECK(std::abs(rig->modMapCurves[2].getCurveValueAt(0.75f) - 1.0f / 15.0f) < 1e-6f);
        CHECK(arp.steps[0][1].Amp == 0.2f);
        CHECK(arp.steps[1][1].Amp == 0.0f);

        // The other way round
        REQUIRE(loadOld(rig, preset({ { kInArp, kArpMode, "0.2" },
                                      { kInArp, kArpAmp, "0 0 2" + slot(0, choice(1)) + slot(1, choice(2)) } },
                                    2, sPatterns + map("0 0.5 0.5 1", "0 0 1 1") + map("0 0.5 0.5 1", "1 1 0 0"))) ==
                kLoadOK);
        for (int i = 0; i <= 10; ++i) {
            CAPTURE(i);
            // Scaling by 15 and rounding gives back the index, which is compared with a bool: 1
            // for i from 0 to 4, and 0 from 5 on. At exactly 0.5 the values behind the jump
            // already count.
            CHECK(std::lround(15.0f * rig->modMapCurves[2].getCurveValueAt(float(i) / 10.0f)) == (i < 5));
        }
    }
    SUBCASE("nothing moves, and the tune stays")
    {
        // No slot uses the patterns here, so the plain tune of 0.75 has to reach the steps by
        // itself.
        REQUIRE(loadOld(rig, preset({ { kInArp, kArpMode, "0.2" }, { kInArp, kArpTCrs, "0.75" } }, 0, sPatterns)) ==
                kLoadOK);
        CHECK(arp.steps[0][2].Tune == 0.75f);
    }
}

TEST_CASE("Old presets: a song's automation was made for their ways, which only an edit ends")
{
    const struct
    {
        char m_aWhat[40];
        int m_iVersion;
        OldLines m_vLines;
        QuasarParamID m_eID;
        // The two values between which the automation switches. The old way is looked for at the
        // chorus, where the effect or mode in question is on.
        int m_iChorus, m_iVerse;
        // Tells whether the preset still works in the old way. One row asks for the absence of
        // EPXfade, so true doesn't always mean that a flag is set.
        std::function<bool(P&)> m_pKept;
    } aCases[] = {
        { "noise",
          57,
          { { kInSourceA, kSSpOn, "1" }, { kInSourceA, kSSpMode, "0" } },
          kANsOn,
          1,
          0,
          [](P& p) { return bool(p.LegSpVol); } },
        { "noise, saved while it was off", 57, {}, kANsOn, 1, 0, [](P& p) { return bool(p.LegSpVol); } },
        { "glides", 54, {}, kPortMode, 1, 0, [](P& p) { return bool(p.LegPorta); } },
        { "level of a morph", 45, {}, kMorAll, 3, 2, [](P& p) { return !p.EPXfade; } },
        { "first morphs", 31, {}, kMorAll, 3, 2, [](P& p) { return p.isLegacyMorph(); } },
        { "amplifier",
          130,
          {},
          QuasarParamID(kSlt1On + 1),
          kEffectAmplifier,
          kEffectDelay,
          [](P& p) { return bool(p.LegEfAmp); } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        ZoneRig rig, opened;
        const auto automate = [&c](ZoneRig& any, bool bChorus) {
            // This has to be a named local: a temporary would be gone before setParamInt runs.
            const CPlayingThread playing;
            any->setParamInt(c.m_eID, bChorus ? c.m_iChorus : c.m_iVerse, true, kSourceAutomation);
        };
        REQUIRE(loadOld(rig, oldText(c.m_iVersion, c.m_vLines), kLoadModeHostProject) == kLoadOK);
        // Switching off and on again must not end the old way, so it is checked both before and
        // after a verse.
        for (const bool bChorus : { true, false, true }) {
            automate(rig, bChorus);
            if (bChorus)
                CHECK(c.m_pKept(*rig.m_p));
        }
        // The song is saved during a verse, so the text holds the value that is off and the old
        // way has to be stored apart from it.
        automate(rig, false);
        QuasarSaveManager saver("", rig.m_p.get(), kSaveModeHostProject, kSaveFlagTextOnly | kSaveFlagKeepReferences);
        REQUIRE(rig->save(saver));
        // A second rig opens the saved text, so nothing can survive merely by staying in memory.
        REQUIRE(loadOld(opened, saver.getText(), kLoadModeHostProject) == kLoadOK);
        automate(opened, true);
        CHECK(c.m_pKept(*opened.m_p));
        // The preset stands at the chorus already, so the edit goes to the verse first; that way
        // the second call changes the value too. Only the source differs from the automation
        // above, and it alone has to end the old way.
        for (const int iValue : { c.m_iVerse, c.m_iChorus })
            opened->setParamInt(c.m_eID, iValue, true, kSourceUser);
        CHECK_FALSE(c.m_pKept(*opened.m_p));
    }
}

TEST_CASE("Old presets: absurd values stay inside all tables")
{
    // These versions also occur in the conversions tested above, so the absurd values pass through
    // many different tables. 33 is an ordinary number, but still too high for the duration and the
    // morph mode.
    for (const int v : { 3, 6, 17, 25, 44, 74, 100, 114, 128, 147 })
        for (std::string const sValue : { "2000000000", "-2000000000", "33", "nan" }) {
            CAPTURE(v);
            CAPTURE(sValue);
            ZoneRig rig;
            OldLines vLines = { { kInMaster, kPlayMode, sValue },
                                { kInMaster, kNmVoices, sValue },
                                { kInFilters, kF1Type, sValue },
                                { kInMorph, kMorAll, sValue },
                                { kInSourceA, kSAdMode, sValue },
                                { kInSourceA, kSSpMode, sValue },
                                { kInSourceA, kSF1Type, sValue },
                                { kInModulators, kLfoNum, "0" },
                                { kInModulators, kAhdNum, "0" },
                                { kInModulators, kMsgNum, "0" },
                                { kInModulators, kSeqNum, "1" },
                                { kInModulators, kMmpNum, "0" },
                                { kInModulators, kArpNum, "0" },
                                { kInModulators, QuasarParamID(0), oldPattern("1 0 1 0", "0 1 0 1", sValue) } };
            // The old effect lines go only to versions below 75. Slots 1 and 2 name a filter and a
            // delay, so that kFilType and kDelF1Typ have an effect to belong to, while slot 3 gets
            // the absurd type itself.
            if (v < 75)
                vLines.insert(vLines.end(), { { kInEffects, kSlt1Type, "5" },
                                              { kInEffects, kSlt2Type, "1" },
                                              { kInEffects, kSlt3Type, sValue },
                                              { kInEffects, kDelF1Typ, sValue },
                                              { kInEffects, kFilType, sValue } });
            // Bad values are no reason to refuse a preset: it has to load, with the values brought
            // into range.
            REQUIRE(loadOld(rig, oldText(v, vLines)) == kLoadOK);
            const auto isFilter = [](int iType) { return iType >= 0 && iType < kNumFilterTypes; };
            CHECK(isFilter(rig->mainFilters[0].Type));
            CHECK(isFilter(rig->sources[0].F[0].Type));
            CHECK(rig->MorAll >= 0);
            CHECK(rig->MorAll <= 5);
            CHECK(rig->sequencers[0].Dur >= 0);
            CHECK(rig->sequencers[0].Dur <= 31);
            // A NaN fails here as well, since comparisons with it are false. The inner parentheses
            // are needed because doctest can't take apart an expression with && by itself.
            for (auto const& slot : rig->effectSettings[0])
                for (const float f : slot)
                    CHECK((f >= 0.0f && f <= 1.0f));
        }
}
