#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/zones/ZoneRig.h"
#include <doctest/doctest.h>
#include <chrono>
#include <sstream>

namespace {
// As hosts get it, with analyses that have no file
std::string saved(ZoneRig& rig)
{
    QuasarSaveManager saver("", rig.m_p.get(), kSaveModeHostProject,
                            kSaveFlagEmbedFiles | kSaveFlagEmbedAnalysisOnly | kSaveFlagKeepAnalysisInPlace |
                                kSaveFlagKeepReferences);
    CHECK(rig->save(saver));
    return QuasarAudioLib2::WrittenBytes(
        [&](QuasarAudioLib2::FileIO& io) { return saver.finalise(io, nullptr, false); });
}

QuasarLoadError load(ZoneRig& rig, std::string const& sText, QuasarLoadMode eMode = kLoadModeHostProject)
{
    QuasarSettingsLoader text(sText.data(), sText.size());
    QuasarLoadManager loader("", rig.m_p.get(), eMode, kLoadFlagHost1);
    QuasarLoadError eError = loader.initialise(text);
    if (eError == kLoadOK)
        eError = rig->load(loader, nullptr);
    loader.finalise(eError);
    return eError;
}

// The first line that differs, with its number
std::string difference(std::string const& sA, std::string const& sB)
{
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
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        QuasarParamStorage* p = preset.getParamStorageRecord(record.id);
        if (!p || !p->m_pStorage)
            continue;
        const float f = float(record.id % 89) / 100.0f;
        switch (record.type) {
        case kParamModulated: {
            auto& signal = *static_cast<ControlSignalCSD*>(p->m_pStorage);
            signal.m_fValue = f;
            signal.setSlotActive(2, true);
            signal.setSlotSelector(2, kModLfo);
            signal.setSlotId(2, record.id % 16);
            signal.setSlotDepth(2, f);
            break;
        }
        case kParamFloat: *static_cast<float*>(p->m_pStorage) = f; break;
        case kParamBool: *static_cast<bool*>(p->m_pStorage) = !record.defaultValue.m_i; break;
        case kParamInt:
            if (record.valueCount && (record.id < kSCur || record.id > kSSTempo))
                *static_cast<int*>(p->m_pStorage) = limitParamInt(preset, record, record.defaultValue.m_i + 1);
            break;
        default: break;
        }
    }
    preset.computePerCurFromXY(false, -1); // follows the pad
    for (SourceSettings& source : preset.sources)
        source.FmtAOn = false; // goes off when there are no formants
}
}

TEST_CASE("Whole presets: what was saved comes back")
{
    ZoneRig first, second;
    SUBCASE("a new one") {}
    SUBCASE("with all parameters changed") { changeEverything(*first.m_p); }
    const std::string sText = saved(first);
    REQUIRE(load(second, sText) == kLoadOK);
    CHECK(difference(saved(second), sText) == "");
}

TEST_CASE("Whole presets: files that break off anywhere change nothing and say why")
{
    ZoneRig rig;
    const std::string sFile = saved(rig);
    const size_t uText = sFile.find('<'), uExtensions = sFile.find("<extensions>") + 14;
    rig->Name = "Mine";
    rig->sources[0].VAVol.m_fValue = 0.25f;
    const std::string sBefore = saved(rig);
    for (size_t u = uText; u < uExtensions; u += u < uText + 3000 ? 61 : 1999) {
        CAPTURE(u);
        CHECK(load(rig, sFile.substr(uText, u - uText), kLoadModePresetFile) != kLoadOK);
        CHECK(!rig.m_Shell.m_sAlert.empty());
        rig.m_Shell.m_sAlert.clear();
    }
    CHECK(difference(saved(rig), sBefore) == "");
}

TEST_CASE("Whole presets: absurd counts and values are limited or refused")
{
    ZoneRig source;
    const std::string sText = saved(source);
    static constexpr char const* kCounts[] = { "LfoNum", "AhdNum", "MsgNum", "SeqNum",   "MmpNum", "SeqNStep", "arpNumSteps",
                                               "GpNum",  "StNum",  "ZnNum",  "ArpSourc", "MorAll", "NmVoices", "F1Type",
                                               "PerCur", "GpTrig", "StType", "SAdEfT1",  "SSpEfT1", "PbDown",  "MaxPartials" };
    for (char const* pKey : kCounts)
        for (char const* pValue : { "2000000000", "-2000000000", "17", "nan", "" }) {
            CAPTURE(pKey);
            CAPTURE(pValue);
            std::string s = sText;
            const size_t u = s.find("\n" + std::string(pKey) + " = ");
            REQUIRE(u != s.npos);
            const size_t uValue = s.find('=', u) + 2;
            s.replace(uValue, s.find('\r', uValue) - uValue, pValue);
            ZoneRig rig;
            load(rig, s);
            CHECK(rig->LfoNum <= 16);
            CHECK(rig->MmpNum <= 32);
            CHECK(rig->sequencers[0].NStep <= 128);
            CHECK(rig->arps[0].NStep[0] <= 128);
            CHECK(rig->sourceGroups[0].size() <= 5000);
            CHECK(rig->NmVoices[0] >= 1);
            CHECK(load(rig, saved(rig)) == kLoadOK); // whatever came of it is a preset
        }
}
