#include "../../EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <memory>

using namespace QuasarSharedLib2;

namespace {
// Counts what the host hears
struct Shell : EmptyShell
{
    void setSettingDirty(bool) override { ++iDirty; }
    bool canChangeMIDIMonoMode() const override { return true; }
    std::vector<std::string> const* getResourceFileList(ResourceType, bool) const override { return &vFiles; }
    int iDirty = 0;
    std::vector<std::string> vFiles = { "Basic/Saw", "Basic/Sine", "White",    "Tukey", "Vowel1 A",
                                        "Vowel1 E",  "Vowel1 I",   "Vowel1 U", "" };
};

struct Preset
{
    Preset() : pPreset(std::make_unique<QuasarPreset>(&shell)) {}
    QuasarPreset* operator->() { return pPreset.get(); }

    // Everything on, so that as many parameters as possible are shown
    void switchAllOn()
    {
        QuasarPreset& preset = *pPreset;
        for (SourceSettings& source : preset.sources)
            source.On = source.AdOn = source.AdShMd = source.SpOn = source.GrOn = source.VAOn = source.NsOn =
                source.FmtAOn = source.FmtSOn = true;
        preset.LfoNum = preset.AhdNum = preset.MsgNum = preset.SeqNum = preset.EfNum = kQuasarModulators;
        preset.MmpNum = kQuasarModMaps;
    }

    Shell shell;
    std::unique_ptr<QuasarPreset> pPreset;
};

// Sets parameters to what they show at many places, and looks whether they still show it
int CountShownAgain(QuasarPreset& preset)
{
    int iShown = 0;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        const QuasarParamID id = QuasarParamID(record.id);
        if (preset.isParamHidden(id))
            continue;
        if (record.type == kParamText) { // loads a file; that is for whoever loads them
            const std::string sText = preset.getParamString(id, -1, true);
            const float fPlace = preset.convertStringToValue(id, sText) * float(preset.getValueCount(id) - 1);
            CHECK((sText.empty() || int(fPlace + 0.5f) == preset.getParamInt(id, true)));
            continue;
        }
        const int iSteps = std::max(std::min(preset.getValueCount(id) - 1, 40), 0);
        for (int i = 0; i <= (iSteps ? iSteps : 20); ++i) {
            preset.setParamFloat(id, float(i) / float(iSteps ? iSteps : 20), true, kSourceUser);
            const std::string sText = preset.getParamString(id, -1, true);
            if (sText.empty())
                continue;
            ++iShown;
            const float fValue = preset.convertStringToValue(id, sText);
            preset.setParamFloat(id, i % 2 ? 0 : 1, true, kSourceUser);
            preset.setParamFloat(id, fValue, true, kSourceUser);
            const std::string sAgain = preset.getParamString(id, -1, true);
            if (fValue < 0 || sAgain != sText) {
                FAIL_CHECK(std::string(record.key)
                           << " at " << i << ": " << sText << " became " << sAgain << " (" << fValue << ")");
                break;
            }
        }
    }
    return iShown;
}
}

TEST_CASE("Quasar preset: every visible parameter, set to a text that it shows, shows that text again")
{
    Preset preset;
    preset.switchAllOn();
    CHECK(CountShownAgain(*preset.pPreset) > 10000);
}
