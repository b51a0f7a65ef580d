/*
 * Saves presets as text, loads that text into a second preset and compares the two. The helpers
 * saved and load cover both directions in memory, and difference names the first line in which two
 * saved texts disagree. Several cases change the text in between, by cutting it off, by putting in
 * absurd values or by giving it the marks of an older version. Others change the first preset
 * through its setters and look at what arrives in the second. Most cases use fresh rigs, so what
 * the second one shows can only come from the text or from its own defaults.
 */
#include "TestHome.h"
#include "platform/FileTools.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/zones/ZoneRig.h"
#include <doctest/doctest.h>
#include <chrono>
#include <sstream>

namespace {
// As hosts get it, with analyses that have no file
std::string saved(ZoneRig& rig)
{
    // The path is empty because no file is written: finalise writes to a FileIO whose bytes are
    // returned as the string.
    QuasarSaveManager saver("", rig.m_p.get(), kSaveModeHostProject,
                            kSaveFlagEmbedFiles | kSaveFlagEmbedAnalysisOnly | kSaveFlagKeepAnalysisInPlace |
                                kSaveFlagKeepReferences);
    CHECK(rig->save(saver));
    return QuasarAudioLib2::WrittenBytes(
        [&](QuasarAudioLib2::FileIO& io) { return saver.finalise(io, nullptr, false); });
}

// Runs the steps a load needs in their order. The preset is read only if the header was accepted,
// but finalise is called in both cases and is told the error.
QuasarLoadError load(ZoneRig& rig, std::string const& sText, QuasarLoadMode eMode = kLoadModeHostProject)
{
    QuasarSettingsLoader text(sText.data(), sText.size());
    QuasarLoadManager loader("", rig.m_p.get(), eMode, kLoadFlagInstance);
    QuasarLoadError eError = loader.initialise(text);
    if (eError == kLoadOK)
        eError = rig->load(loader, nullptr);
    loader.finalise(eError);
    return eError;
}

// The first line that differs, with its number
std::string difference(std::string const& sA, std::string const& sB)
{
    // Both texts must contain a '<', otherwise substr throws.
    std::istringstream a(sA.substr(sA.find('<'))), b(sB.substr(sB.find('<'))); // behind the analyses
    std::string sLineA, sLineB;
    for (int i = 1; std::getline(a, sLineA), std::getline(b, sLineB); ++i)
        if (sLineA != sLineB && !sLineA.starts_with("ZnFile")) // drawn sounds get a name with their first file
            return std::to_string(i) + ": " + sLineA + " instead of " + sLineB;
    return "";
}

// Nothing is as in a new preset
void changeEverything(QuasarPreset& preset)
{
    // Goes through the parameter table, so a new parameter with storage is covered without a
    // change here, provided its type is one of those below.
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        QuasarParamStorage* p = preset.getParamStorageRecord(record.id);
        if (!p || !p->m_pStorage)
            continue;
        // Values from 0 to 0.88 that differ between neighbouring ids, so that two swapped
        // parameters are noticed: id 100 gives 0.11, id 101 gives 0.12.
        const float f = float(record.id % 89) / 100.0f;
        switch (record.type) {
        case kParamModulated: {
            auto& signal = *static_cast<ControlSignalCSD*>(p->m_pStorage);
            signal.m_fValue = f;
            // One modulation slot is filled as well, with an LFO whose number and depth depend on
            // the id too.
            signal.setSlotActive(2, true);
            signal.setSlotSelector(2, kModLfo);
            signal.setSlotId(2, record.id % 16);
            signal.setSlotDepth(2, f);
            break;
        }
        case kParamFloat: *static_cast<TShared<float>*>(p->m_pStorage) = f; break;
        case kParamBool: *static_cast<TShared<bool>*>(p->m_pStorage) = !record.defaultValue.m_i; break;
        case kParamInt:
            // Numbers without a count of values are left alone, and so are the ids from kSCur to
            // kSSTempo. The others go one up from their default, within their limits.
            if (record.valueCount && (record.id < kSCur || record.id > kSSTempo))
                *static_cast<TShared<int>*>(p->m_pStorage) = limitParamInt(preset, record, record.defaultValue.m_i + 1);
            break;
        default: break;
        }
    }
    // Must come after the loop, which has overwritten the pad's position and the current snapshot
    // independently of each other.
    preset.computePerCurFromXY(false, -1); // follows the pad
    for (SourceSettings& source : preset.sources)
        source.FmtAOn = false; // goes off when there are no formants
    preset.sources[2].grainsFollowWave = true;
    preset.LegV1Arp = false; // ends with a load
}
}

TEST_CASE("Whole presets: what was saved comes back")
{
    ZoneRig first, second;
    SUBCASE("a new one") {}
    // The body runs once for each subcase, with two new rigs every time.
    SUBCASE("with all parameters changed") { changeEverything(*first.m_p); }
    const std::string sText = saved(first);
    REQUIRE(load(second, sText) == kLoadOK);
    // Saving the loaded preset must give the same text again, which covers whatever the text
    // contains without listing it here.
    CHECK(difference(saved(second), sText) == "");
    for (const auto pFlag : { &QuasarPreset::LegComp, &QuasarPreset::LegAdOpt, &QuasarPreset::LegModWl })
        CHECK((*second.m_p).*pFlag == (*first.m_p).*pFlag); // of old presets, which go on sounding like these
    for (int s = 0; s < kQuasarSources; ++s)
        CHECK(second->sources[s].grainsFollowWave == first->sources[s].grainsFollowWave);
}

TEST_CASE("Whole presets: files that break off anywhere change nothing and say why")
{
    ZoneRig rig;
    const std::string sFile = saved(rig);
    const size_t uText = sFile.find('<'), uExtensions = sFile.find("<extensions>");
    // The search begins in front of the line breaks before the tag, so it finds the break ahead of
    // the last row and not the one behind it.
    const size_t uLastRow = sFile.rfind('\n', uExtensions - 5); // of the last modulator
    rig->Name = "Mine";
    rig->sources[0].VAVol.m_fValue = 0.25f;
    rig->createEmptyAdditivePartials(2, 0, 7, 0.5f); // drawn for an element that is off
    // Taken after the three changes above, which sFile doesn't have. A load that got halfway would
    // bring back values of sFile and show up as a difference.
    const std::string sBefore = saved(rig);
    // Cuts every 61 bytes in the first 3000 and every 1999 after that. The first cut leaves an
    // empty text, which has to fail with a message like the others.
    for (size_t u = uText; u < uLastRow; u += u < uText + 3000 ? 61 : 1999) {
        CAPTURE(u);
        CHECK(load(rig, sFile.substr(uText, u - uText), kLoadModePresetFile) != kLoadOK);
        CHECK(!rig.m_Shell.m_sAlert.empty());
        // Otherwise the message of one round would satisfy the check of the next.
        rig.m_Shell.m_sAlert.clear();
    }
    CHECK(difference(saved(rig), sBefore) == "");
    // The partials need a check of their own, because difference skips what stands in front of the
    // text.
    CHECK(rig->getZoneAdditiveNumPartials(2, 0) == 7);

    // What follows the modulators may be missing, and the last line break
    for (const size_t u : { uExtensions - 4, uExtensions, uExtensions + 5, uExtensions + 300, sFile.size() - 2 }) {
        CAPTURE(u);
        // sFile was saved with another volume, so 0.25 disappears exactly when the load has taken
        // effect.
        rig->sources[0].VAVol.m_fValue = 0.25f;
        CHECK(load(rig, sFile.substr(uText, u - uText), kLoadModePresetFile) == kLoadOK);
        CHECK(rig->sources[0].VAVol.m_fValue != 0.25f);
        CHECK(rig->OutputLimiterOn);
    }
}

TEST_CASE("Whole presets: absurd counts and values are limited or refused")
{
    ZoneRig source;
    const std::string sText = saved(source);
    static constexpr char const* kCounts[] = { "LfoNum",      "AhdNum",      "MsgNum",     "SeqNum",  "MmpNum",
                                               "SeqNStep",    "arpNumSteps", "GpNum",      "StNum",   "ZnNum",
                                               "ArpSourc",    "MorAll",      "NmVoices",   "F1Type",  "PerCur",
                                               "GpTrig",      "StType",      "SAdEfT1",    "SSpEfT1", "PbDown",
                                               "MaxPartials", "GpPoly",      "NmVZoSlate2" };
    // 17 is just one too many for LfoNum but within the limit of MmpNum, so it tries both an
    // overrun by one and an ordinary value.
    for (char const* pKey : kCounts)
        for (char const* pValue : { "2000000000", "-2000000000", "17", "nan", "" }) {
            CAPTURE(pKey);
            CAPTURE(pValue);
            std::string s = sText;
            // The line break in front and the " = " behind keep a key from being found inside a
            // longer one. REQUIRE reports a key that is no longer saved, which would otherwise go
            // untested.
            const size_t u = s.find("\n" + std::string(pKey) + " = ");
            REQUIRE(u != s.npos);
            const size_t uValue = s.find('=', u) + 2;
            // Lines end with "\r\n", so the value reaches up to the '\r'.
            s.replace(uValue, s.find('\r', uValue) - uValue, pValue);
            ZoneRig rig;
            // The result doesn't matter here: the text may be refused or its values limited, but
            // the bounds below have to hold either way.
            load(rig, s);
            CHECK(rig->LfoNum <= 16);
            CHECK(rig->MmpNum <= 32);
            CHECK(rig->sequencers[0].NStep <= 128);
            CHECK(rig->arps[0].NStep[0] <= 128);
            CHECK(rig->sourceGroups[0].size() <= 5000);
            CHECK(rig->NmVoices[0] >= 1);
            for (auto const& pGroup : rig->sourceGroups[0])
                CHECK(pGroup->m_iPolyphony >= 0);
            CHECK(load(rig, saved(rig)) == kLoadOK); // whatever came of it is a preset
        }
}

TEST_CASE("Whole presets: performance controls of older versions")
{
    // Each case names one member to look at, either a float or an int, and leaves the other
    // pointer null.
    const struct
    {
        char const* m_pWhat;
        int m_iVersion;
        std::string m_sLines;
        TShared<float> QuasarPreset::*m_pValue;
        TShared<int> QuasarPreset::*m_pNumber;
        float m_fExpected;
    } aCases[] = {
        { "the pad stood on its head", 154, "_RemixX = 0.5\n_RemixY = 0.25\n", &QuasarPreset::RemixY, nullptr, 0.75f },
        { "and so did its snapshots", 154, "_RemixX = 0.5\n_RemixY = 0.25\n", nullptr, &QuasarPreset::PerCur, 2 },
        { "today it doesn't", 155, "_RemixX = 0.5\n_RemixY = 0.25\n", nullptr, &QuasarPreset::PerCur, 6 },
        { "no pad", 25, "", nullptr, &QuasarPreset::PerCur, 0 },
        { "the wheel moves control 2", 153, "PerModWl = 1\n", nullptr, &QuasarPreset::PerModWl, 7 },
        { "or inverts it", 156, "PerModWl = 17\n", nullptr, &QuasarPreset::PerModWl, 17 },
        { "or a pad", 153, "PerModWl = 25\n", nullptr, &QuasarPreset::PerModWl, 25 },
        { "far off the pad", 160, "_RemixX = 7\n_RemixY = -2\n", nullptr, &QuasarPreset::PerCur, 7 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        ZoneRig rig;
        // Reads the one section directly instead of loading a preset, so a header and a few lines
        // are enough.
        const std::string s =
            "<quasarpreset>\nVersion = " + std::to_string(c.m_iVersion) + "\n\n<perform>\n" + c.m_sLines;
        QuasarSettingsLoader text(s.data(), s.size());
        QuasarLoadManager loader("", rig.m_p.get(), kLoadModePresetFile, 0);
        REQUIRE(loader.initialise(text) == kLoadOK);
        PresetLoad load(loader);
        SectionLines lines(loader);
        REQUIRE(performSection(lines, *rig.m_p, &load));
        // The inner choice follows the null pointer of the case. Integers are compared as floats,
        // which is exact for numbers this small.
        CHECK((c.m_pValue ? ((*rig.m_p).*c.m_pValue).Get() : float((*rig.m_p).*c.m_pNumber)) == c.m_fExpected);
        loader.finalise(kLoadOK);
    }
}

TEST_CASE("Whole presets: what was turned between two snapshots comes back for the whole pad")
{
    ZoneRig first, second;
    first->setParamFloat(kRemixX, 0.5f, true, kSourceUser);
    // The pad has to be moved first, since moving it sets the controls anew. This value is then
    // one turned by hand between two snapshots.
    first->setParamFloat(kContrl1, 0.9f, true, kSourceUser);
    REQUIRE(load(second, saved(first)) == kLoadOK);
    for (float fX : { 0.4f, 0.5f, 0.6f }) {
        // Both presets make the same move, so the first one shows what the second should arrive
        // at.
        for (ZoneRig* p : { &first, &second })
            (*p)->setParamFloat(kRemixX, fX, true, kSourceUser);
        CHECK(second->performValues[0].current == doctest::Approx(first->performValues[0].current).epsilon(0.01));
    }
}

TEST_CASE("Whole presets: controls come back as finely as they are set")
{
    constexpr float kStep = 1e-4f; // of their knobs. As the place in a recording of a minute it is 6 ms
    ZoneRig first, second;
    first->setParamFloat(kRemixX, 1.0f / 3.0f, true, kSourceUser);     // on the second snapshot
    first->setParamFloat(kRemxRate, 13.0f / 32.0f, true, kSourceUser); // below it begins another note value
    // Returns pointers into the rig, the volume first and then the 16 controls. They are valid as
    // long as the rig is.
    const auto blocks = [](ZoneRig& rig) {
        std::vector<PerformValueBlock*> v{ &rig->performVolume };
        for (int c = 0; c < 16; ++c)
            v.push_back(&rig->performValues[c]);
        return v;
    };
    float fValue = 0.1234f;
    // 17 blocks of 8 snapshots get 136 different values, from 0.1285 to about 0.817, so none can
    // be mistaken for another and none leaves the range from 0 to 1.
    for (PerformValueBlock* p : blocks(first)) {
        for (TShared<float>& f : p->snapshot)
            f = fValue += 0.0051f;
        // The pad stands on the second snapshot, so the controls have to agree with it before the
        // preset is saved.
        p->current = p->pending = p->snapshot[1].Get();
    }
    REQUIRE(load(second, saved(first)) == kLoadOK);
    for (size_t b = 0; b < 17; ++b) {
        CAPTURE(b);
        // The vectors are gone after this line, but the references are to blocks in the rigs and
        // stay valid.
        PerformValueBlock const &before = *blocks(first)[b], &after = *blocks(second)[b];
        CHECK(std::abs(after.current - before.current) < 0.1f * kStep);
        for (int i = 0; i < 8; ++i)
            CHECK(std::abs(after.snapshot[i] - before.snapshot[i]) < 0.1f * kStep);
    }
    CHECK(std::abs(second->RemixX - first->RemixX) < 0.1f * kStep);
    // Compared exactly, unlike the others: 13/32 is the lower edge of a note value, and the
    // slightest loss would fall into the one below.
    CHECK(second->RemxRate == first->RemxRate);
}

TEST_CASE(
    "Whole presets: who comes into a morph has its effects as they come, unless somebody has set or stored others")
{
    // The ids of one kind of parameter lie side by side for the sources, so adding kQuasarSources
    // leads to the second effect of the same source.
    constexpr int kMorphAllXY = 3, kType2A = kAAdEfT1 + kQuasarSources;
    constexpr QuasarParamID kPitchB = kBAdEP5;
    constexpr float kNoShift = 0.5f;
    // Applies the steps one by one as a user would, since the order is what the cases differ in.
    const auto set = [](ZoneRig& rig, std::initializer_list<std::pair<int, int>> steps) {
        for (auto const& [id, iValue] : steps)
            rig->setParamInt(id, iValue, true, kSourceUser);
    };
    // All the orders end in the same state: everything morphed, with kAdditiveDissShift as the
    // second effect of A.
    const struct
    {
        char m_aOrder[40];
        std::initializer_list<std::pair<int, int>> m_Steps;
    } aCases[] = {
        { "the effect in the morph", { { kMorAll, kMorphAllXY }, { kType2A, kAdditiveDissShift } } },
        { "the effect before it", { { kType2A, kAdditiveDissShift }, { kMorAll, kMorphAllXY } } },
        { "B comes last", { { kBOn, 0 }, { kMorAll, kMorphAllXY }, { kType2A, kAdditiveDissShift }, { kBOn, 1 } } },
        { "A leads later",
          { { kType2A, kAdditiveDissShift }, { kAAdOn, 0 }, { kMorAll, kMorphAllXY }, { kAAdOn, 1 } } },
        { "A leads once it plays its recording",
          { { kType2A, kAdditiveDissShift }, { kBAdMode, 1 }, { kMorAll, kMorphAllXY }, { kAAdMode, 1 } } },
        { "another effect between two morphs",
          { { kType2A, kAdditiveAmpBright },
            { kMorAll, kMorphAllXY },
            { kMorAll, 2 },
            { kType2A, kAdditiveDissShift },
            { kMorAll, kMorphAllXY } } },
    };
    for (auto const& order : aCases) {
        CAPTURE(order.m_aOrder);
        ZoneRig rig, opened;
        set(rig, { { kBOn, 1 }, { kAAdOn, 1 }, { kBAdOn, 1 } });
        set(rig, order.m_Steps);
        // Whichever way the morph was reached, B has joined with the value that shifts nothing,
        // and that is its default as well.
        CHECK(rig->getParamFloat(kPitchB, false) == kNoShift);
        CHECK(rig->getParamDefaultFloat(kPitchB) == kNoShift);

        // A value somebody has set must outlast solo, another source and leaving the morph and
        // coming back. 0 is used because the default, 0.5, would look the same as a reset.
        const auto stays = [&](ZoneRig& any) {
            for (auto const& [id, iValue] : { std::pair(kS1Solo, 1), { kS1Solo, 0 }, { kCOn, 1 }, { kMorAll, 2 } }) {
                set(any, { { id, iValue } });
                CHECK(any->getParamFloat(kPitchB, false) == 0.0f);
            }
            set(any, { { kMorAll, kMorphAllXY } });
            CHECK(any->getParamFloat(kPitchB, false) == 0.0f);
        };
        rig->setParamFloat(kPitchB, 0.0f, false, kSourceUser);
        rig->setParamFloat(kPitchB + kQuasarSources, 0.0f, false, kSourceUser);
        // Saved before stays, which switches another source on and changes the morph.
        const std::string sSong = saved(rig);
        stays(rig);
        REQUIRE(load(opened, sSong) == kLoadOK);
        stays(opened);
        set(opened, { { kMorAll, 2 }, { kType2A, kAdditiveAmpBright }, { kMorAll, kMorphAllXY } });
        CHECK(opened->getParamFloat(kPitchB, false) == 0.5f); // they were meant for the other effect
    }
}

TEST_CASE("Whole presets: groups and zones with their conditions")
{
    ZoneRig first, second;
    const auto pGroup = first->createNewGroup(1, kTriggerRelease, 3, 40);
    // One start is added by hand. The other two of the three counted below come from
    // createNewGroup.
    pGroup->addStart(std::make_shared<KAZoneStartController>(first->controllerManagers[1], KAZoneStartControllerID(20),
                                                             0.25f, 0.75f),
                     kStartAndNot);
    first->setNumZones(1, 3, false);
    first->setZoneGroup(1, 2, pGroup);
    first.zone(1, 2).loKey = 60;
    first.zone(1, 2).loopCrossfade = 2.5f; // seconds
    first.zone(1, 1).markers.set({ 0.0, 0.5, 1.5, 2.0 }, 1, 2);
    // The loop is given by index: 2 and 3 are the times 0.5 and 1.5 here, while the same times are
    // 1 and 2 in the zone above.
    first.zone(1, 0).markers.set({ 0.0, 0.2, 0.5, 1.5, 2.0 }, 2, 3); // one more in front of the loop
    REQUIRE(load(second, saved(first)) == kLoadOK);
    // The checks below reach into these zones, so there is no point in going on without them.
    REQUIRE(second->getNumZones(1) == 3);
    CHECK(second.zone(1, 2).loKey == 60);
    CHECK(second.zone(1, 2).loopCrossfade == 2.5f);
    CHECK(timesOf(second.zone(1, 1).markers.times) == std::vector{ 0.0, 0.5, 1.5, 2.0 });
    ZoneMarkers const& looped = second.zone(1, 0).markers;
    // Looked up by time, so the check holds whatever index the start of the loop has after
    // loading.
    CHECK(looped.timeOf(looped.loopStart) == 0.5);
    CHECK(looped.timeOf(looped.loopEnd) == 1.5);
    REQUIRE(second.zone(1, 2).group);
    CHECK(second.zone(1, 2).group->getNumStarts() == 3);
    CHECK(second->roundRobinManagers[1]->getMaxRoundRobinPosition() == 3);
    CHECK(difference(saved(second), saved(first)) == "");
}

TEST_CASE("Whole presets: a room comes back as it was chosen")
{
    ZoneRig first, second;
    first->setEffectType(0, 3, kEffectAmbience, false);
    TShared<float>& variation = first->effectSettings[0][3][kFxAcoVar]; // of a random network, which it seeds
    for (const float f : { 0.123456f, 0.5004321f, 0.9876543f }) {
        variation = f;
        // Compared without tolerance: a seed that is off in its last digit makes another network,
        // so the text needs enough digits for the exact float.
        REQUIRE(load(second, saved(first)) == kLoadOK);
        CHECK(second->effectSettings[0][3][kFxAcoVar] == f);
    }
}

TEST_CASE("Whole presets: reversed impulse responses of old presets counted start and end from the other side")
{
    typedef std::vector<float> TSettings; // start, pre-delay, end, stretch, reversed, filter 1 on
    const struct
    {
        // Reversed, the old start 0.1 and end 0.7 become 1 - 0.7 = 0.3 and 1 - 0.1 = 0.9. What
        // isn't reversed stays as it is, and so do the other settings.
        TSettings m_vOld, m_vNew;
    } aCases[] = {
        { { 0.1f, 0.2f, 0.7f, 0.6f, 1, 0 }, { 0.3f, 0.2f, 0.9f, 0.6f, 1, 0 } },
        { { 0.1f, 0.2f, 0.7f, 0.6f, 0, 1 }, { 0.1f, 0.2f, 0.7f, 0.6f, 0, 1 } },
    };
    for (const auto& c : aCases) {
        ZoneRig first, second;
        first->setEffectType(2, 3, kEffectConvolution, false);
        // Copies six settings in a row, so the order in TSettings has to be that of the effect's
        // parameters from kFxCRStart on.
        std::copy(c.m_vOld.begin(), c.m_vOld.end(), &first->effectSettings[2][3][kFxCRStart]);
        std::string sText = saved(first);
        // The flag in the text is what makes the preset an old one. Both strings are 20 characters
        // long.
        const size_t uFlag = sText.find("LegacyCRStartEnd = 0");
        REQUIRE(uFlag != sText.npos);
        sText.replace(uFlag, 20, "LegacyCRStartEnd = 1");
        REQUIRE(load(second, sText) == kLoadOK);
        for (size_t i = 0; i < c.m_vNew.size(); ++i)
            CHECK(float(second->effectSettings[2][3][kFxCRStart + i]) == doctest::Approx(c.m_vNew[i]));
    }
}

TEST_CASE("Whole presets: a song keeps its sound when the project's folder can't be written to")
{
    ZoneRig first, second;
    // /dev/null is no folder, so nothing can be created below it, whatever rights the test runs
    // with.
    first.m_Shell.m_sProject = "/dev/null/project";
    first->sources[1].On = first->sources[1].AdOn = true;
    first->sources[1].AdMode = 1;
    first->createEmptyAdditivePartials(1, 0, 7, 0.5f); // a drawn sound, which no file has
    first->setNumZones(1, 2, false);
    // Two zones share one sound, and both must have it again after loading.
    first->setAudioAsset(1, 1, first.zone(1, 0).audioAsset);
    const std::string sChunk =
        QuasarAudioLib2::WrittenBytes([&](QuasarAudioLib2::FileIO& io) { return first->saveToHost(io, nullptr); });
    // The sound travels inside the chunk, but the user still has to hear that the folder failed.
    CHECK(!first.m_Shell.m_sAlert.empty());
    REQUIRE(load(second, sChunk) == kLoadOK);
    CHECK(second->getZoneAdditiveNumPartials(1, 0) == 7);
    CHECK(second->getZoneAdditiveNumPartials(1, 1) == 7);
}

TEST_CASE("Whole presets: a recording that can't be read is told once, a missing one only to the host")
{
    const CTestHome home("a");
    const std::string sFile = home.Path() + "/a/1.wav";
    ZoneRig first, second;
    first->setNumZones(0, 2, false);
    // Two zones refer to the same file, so a message for each zone would appear twice in the text
    // compared below.
    for (int z = 0; z < 2; ++z)
        first->setMissingAudioAsset(0, z, sFile, kAssetSample);
    REQUIRE(load(second, saved(first)) == kLoadOK);
    CHECK(second.m_Shell.m_sAlert == "");
    // From here on the file exists but holds no audio, which is the case that gets a message.
    REQUIRE(ReplaceFileContent(sFile, "no sound"));
    REQUIRE(load(second, saved(first)) == kLoadOK);
    CHECK(second.m_Shell.m_sAlert == "The sound of " + sFile + " cannot be read");
    // Emptied so that the next load proves it stays silent about a file it has already reported.
    second.m_Shell.m_sAlert.clear();
    REQUIRE(load(second, saved(first)) == kLoadOK); // an undo
    CHECK(second.m_Shell.m_sAlert == "");
}

TEST_CASE("Whole presets: formants stay on while one recording of the source has some")
{
    ZoneRig first, second;
    first->setNumZones(1, 2, false);
    for (int z = 0; z < 2; ++z)
        first->createEmptyAdditivePartials(1, z, 7, 0.5f);
    // A reference into the first zone, refilled in each round. The second zone has partials but no
    // formants throughout.
    auto& formants = first.zone(1, 0).getQsa()->formantEnvelope;
    for (const bool bFormants : { true, false }) {
        CAPTURE(bFormants);
        formants = QuasarAudioLib2::Envelope(2);
        if (bFormants)
            formants.insert(0.1f, { 0.1f, 0.2f });
        // Switched on before each save, so it is the load that turns it off when no recording has
        // formants.
        first->sources[1].FmtAOn = true;
        REQUIRE(load(second, saved(first)) == kLoadOK);
        CHECK(second->sources[1].FmtAOn == bFormants);
    }
}

TEST_CASE("Whole presets: a source plays its partials while one of its recordings has some")
{
    for (const int iPartials : { 7, 0 }) {
        ZoneRig first, second;
        first->setNumZones(1, 2, false);
        first->sources[1].On = first->sources[1].AdOn = true;
        first->sources[1].AdMode = 1;
        first->createEmptyAdditivePartials(1, 0, 0, 0.5f); // a silent one
        // The first recording has no partials in either round, so the second alone decides whether
        // the source stays on.
        first->createEmptyAdditivePartials(1, 1, iPartials, 0.5f);
        REQUIRE(load(second, saved(first)) == kLoadOK);
        CHECK(second->sources[1].AdOn == (iPartials > 0));
    }
}

TEST_CASE("Whole presets: a curve for the volumes of partials stays until it is switched off, and then it is")
{
    ZoneRig first, second;
    // Exactly as many maps as "Fmt 3" needs. The clean-up below would take the third away if the
    // reference to it weren't counted.
    first->MmpNum = 3;
    first->sources[1].AdOn = true;
    first->setParamString(kBAdAmpS, "Fmt 3", true, kSourceUser);
    first->removeUnreferencedModMaps();
    REQUIRE(load(second, saved(first)) == kLoadOK);
    CHECK(second->MmpNum == 3);
    CHECK(second->getAdditiveEnvelope(1) == &second->modMapCurves[2]);
    first->setParamString(kBAdAmpS, "Off", true, kSourceUser);
    // Loads into the same preset again, where the curve of the first load has to go.
    REQUIRE(load(second, saved(first)) == kLoadOK);
    CHECK_FALSE(second->getAdditiveEnvelope(1));
}

TEST_CASE("Whole presets: while one source is alone, all that were on are saved")
{
    ZoneRig first, second;
    first->sources[2].On = true;
    // While source 2 is alone, source 0 is silent, but it was on before and has to be saved that
    // way. The solo itself is not kept.
    first->updateSoloState(2, true);
    REQUIRE(load(second, saved(first)) == kLoadOK);
    CHECK(second->sources[0].On);
    CHECK(second->sources[2].On);
    CHECK_FALSE(second->sources[1].On);
    CHECK_FALSE(second->sources[2].Solo);
}

TEST_CASE("Whole presets: only files that were taken give the preset their name")
{
    const CTestHome home("x");
    ZoneRig rig;
    rig->Name = "Mine";
    const std::string sFile = saved(rig), sNewer = "<quasarpreset>\r\nVersion = 167\r\n";
    // The one file that loads comes last, because the others expect the name to be "Mine" still.
    const struct
    {
        char const* m_pName;
        std::string m_sContent;
        QuasarLoadError m_eError;
    } aCases[] = {
        { "Missing", "", kLoadNoFile },   { "Letter", "Dear Sir or Madam,\r\n", kLoadNoPreset },
        { "Newer", sNewer, kLoadTooNew }, { "Half", sFile.substr(0, sFile.size() / 2), kLoadBadText },
        { "Pad", sFile, kLoadOK },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        const std::string sPath = home.Path() + "/" + c.m_pName + ".qvr";
        // The empty content stands for a file that isn't there, so none is written.
        if (!c.m_sContent.empty())
            ReplaceFileContent(sPath, c.m_sContent);
        CHECK(rig->load(sPath, false, nullptr) == c.m_eError);
        // The name comes from the file, without its folder and extension.
        CHECK(rig->Name == (c.m_eError == kLoadOK ? c.m_pName : "Mine"));
    }
}
