#include "../../EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

using namespace QuasarSharedLib2;

namespace {
// Counts what the host hears
struct Shell : EmptyShell
{
    // Counts calls whatever the argument, so the tests can tell one report from two.
    void setSettingDirty(bool) override { ++iDirty; }
    void requestParameterListRefresh() override { bListChanged = true; }
    bool canChangeMIDIMonoMode() const override { return true; }
    // Gives the same list for every type of resource, so file parameters have texts to show
    // without any files on disk.
    std::vector<std::string> const* getResourceFileList(ResourceType, bool) const override { return &vFiles; }
    int iDirty = 0;
    bool bListChanged = false;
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

    // Has to stand before pPreset: members are made in this order and destroyed in reverse, so the
    // shell is there for the whole life of the preset that points to it.
    Shell shell;
    std::unique_ptr<QuasarPreset> pPreset;
};

// Sets a parameter to what it shows at many places, and looks whether it still shows it. Counts the texts
int ShownAgain(QuasarPreset& preset, QuasarParamID id)
{
    // Menus with up to 41 values are tried item by item, longer ones at 41 evenly spread points. A
    // parameter without countable values has iItems at 0 or less and is tried at 21 points.
    const int iItems = preset.getValueCount(id) - 1, iSteps = iItems > 0 ? std::min(iItems, 40) : 20;
    int iShown = 0;
    for (int i = 0; i <= iSteps; ++i) {
        preset.setParamFloat(id, float(i) / float(iSteps), true, kSourceUser);
        const std::string sText = preset.getParamString(id, -1, true);
        if (sText.empty())
            continue;
        ++iShown;
        const float fValue = preset.convertStringToValue(id, sText);
        // Moves the parameter to one end first. Otherwise the old value would still be there, and
        // a setter that did nothing would pass.
        preset.setParamFloat(id, i % 2 ? 0 : 1, true, kSourceUser);
        preset.setParamFloat(id, fValue, true, kSourceUser);
        const std::string sAgain = preset.getParamString(id, -1, true);
        // A negative value means that the shown text wasn't understood.
        if (fValue < 0 || sAgain != sText) {
            FAIL_CHECK(preset.getParamName(id, true, false, true)
                       << " at " << i << ": " << sText << " became " << sAgain << " (" << fValue << ")");
            break;
        }
    }
    return iShown;
}
}

TEST_CASE("Quasar preset: every visible parameter, set to a text that it shows, shows that text again")
{
    Preset preset;
    preset.switchAllOn();
    int iShown = 0;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        const QuasarParamID id = QuasarParamID(record.id);
        if (preset->isParamHidden(id))
            continue;
        if (record.type != kParamText) {
            iShown += ShownAgain(*preset.pPreset, id);
            continue;
        }
        const std::string sText = preset->getParamString(id, -1, true); // setting it would load a file
        // The position from 0 to 1 is turned into an item number: with 9 values, 0.25 * 8 is item
        // 2. Adding 0.5 before the cut rounds to the nearest item.
        const float fPlace = preset->convertStringToValue(id, sText) * float(preset->getValueCount(id) - 1);
        CHECK((sText.empty() || int(fPlace + 0.5f) == preset->getParamInt(id, true)));
    }
    // Guards against a pass in which nearly everything was hidden or showed no text.
    CHECK(iShown > 10000);
}

TEST_CASE("Quasar preset: every parameter can be read, and short and long questions have one answer")
{
    Preset preset;
    preset.switchAllOn();
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        const QuasarParamID id = QuasarParamID(record.id);
        CAPTURE(id);
        // The result isn't compared; reading has to work for every record, hidden ones included.
        preset->getParamInt(id, true);
        bool bValue = false;
        int iValue = 0;
        float fValue = 0.0f;
        // The long form reports whether there is a value, and the short one must give false where
        // there is none. The same holds below for 0 and 0.0f.
        if (record.type == kParamBool)
            CHECK(preset->getBoolParamValue(id) == (preset->getBoolParamValue(id, &bValue) && bValue));
        if (record.type == kParamInt || record.type == kParamBool)
            CHECK(preset->getIntParamValue(id) == (preset->getIntParamValue(id, &iValue) ? iValue : 0));
        if (record.type == kParamFloat)
            CHECK(preset->getFloatParamValue(id) == (preset->getFloatParamValue(id, &fValue) ? fValue : 0.0f));
        if (record.type == kParamModulated)
            CHECK(preset->getCSParamValue(id) == preset->getCSParamValue(id, false));
    }
}

TEST_CASE("Quasar preset: the same for parameters of effects and of all types of filters")
{
    Preset preset;
    // Puts each effect in the slot that its number leads to, 16 to a rack: effect 18 would go to
    // rack 1, slot 2. The loops below find it again by the same division.
    for (int iEffect = kEffectDelay; iEffect <= kEffectWaveshaper; ++iEffect)
        preset->SltType[iEffect / 16][iEffect % 16] = iEffect;
    for (bool bOn : { false, true }) {
        // Both passes are needed, since these switches change which texts the same values show.
        preset->FilterFreqNoteMode = bOn;
        preset->effectSettings[0][kEffectDelay][kFxDelSync] =
            preset->effectSettings[1][kEffectPhaser - 16][kFxPhaSync] = bOn;
        for (int iEffect = kEffectDelay; iEffect <= kEffectWaveshaper; ++iEffect)
            for (int iPlace = 0; iPlace < kQuasarSlotParams; ++iPlace) {
                // ShownAgain returns the number of texts, so a described place that shows none
                // fails here.
                if (getEffectParameterInfo(iEffect, true, iPlace))
                    CHECK(ShownAgain(*preset.pPreset, QuasarEffectParam(iEffect / 16, iEffect % 16, iPlace)));
                // ShownAgain leaves a parameter at its last step. Trying the delay's sync would
                // therefore change it for the places after it, and bOn would no longer say how
                // they read.
                if (getEffectParameterInfo(iEffect, false, iPlace) && iPlace != kFxDelSync)
                    CHECK(ShownAgain(*preset.pPreset, QuasarEffectSetting(iEffect / 16, iEffect % 16, iPlace)));
            }
        for (int iFilter = 0; iFilter < 39; ++iFilter) {
            preset->mainFilters[0].Type = iFilter;
            // The main filter keeps its type as a number, the effect as a fraction: type 19 of 0
            // to 38 is stored as 0.5.
            preset->effectSettings[0][kEffectFilter][kFxFilType] = float(iFilter) / 38;
            for (int i = 0; i < 3; ++i) {
                // Cutoff and the two parameters after it are reached by adding to the identifier.
                // Some filter types may show no text here, so the count isn't checked.
                ShownAgain(*preset.pPreset, kF1Cut + i);
                ShownAgain(*preset.pPreset, QuasarEffectParam(0, kEffectFilter, kFxFilCut + i));
            }
        }
    }
}

TEST_CASE("Quasar preset: texts may be typed in any case, and MIDI controllers by their number")
{
    Preset preset;
    const struct
    {
        QuasarParamID m_eID;
        char const *m_pTyped, *m_pShown; // null: refused
    } aCases[] = { { kSlt1On, "On", "on" },
                   { kF1Type, "lp 24DB rich", "LP 24dB Rich" },
                   { kMIDICtrlA, "74", "74 Bright" },
                   { kMIDICtrlA, "1", nullptr },
                   { kAAdShpe, "basic/SAW", "Basic/Saw" } };
    for (const auto& c : aCases) {
        CAPTURE(std::string(c.m_pTyped));
        const float fValue = preset->convertStringToValue(c.m_eID, c.m_pTyped);
        // Refusal is reported as a negative value, and null in the table expects just that.
        REQUIRE((fValue >= 0) == (c.m_pShown != nullptr));
        if (c.m_pShown) {
            // The value is turned back into an item number, rounded so that a product just below a
            // whole number doesn't name the item before it.
            const float fPosition = std::round(fValue * float(preset->getValueCount(c.m_eID) - 1));
            CHECK(preset->getParamString(c.m_eID, fPosition, true).starts_with(c.m_pShown));
        }
    }
}

TEST_CASE("Quasar preset: times and rates read as their own LFO or envelope plays them")
{
    Preset preset;
    // The cursors point to the second LFO and envelope, which are synced in the loop below while
    // the first ones run freely. So kLfoRate has to read like kLfo2Rate and not like kLfo1Rate.
    preset->LfoCur = preset->AhdCur = 1;
    for (int i = 0; i < 2; ++i)
        preset->lfos[i].Sync = preset->ahdsrs[i].Sync = i == 1;
    const struct
    {
        QuasarParamID m_eID;
        char const *m_pText, *m_pUnit;
    } aCases[] = { { kLfo1Rate, "3.50", "Hz" }, { kLfo2Rate, "1/4", "" },   { kLfoRate, "1/4", "" },
                   { kLfo1Attck, "0.37", "s" }, { kLfo2Delay, "1/4*", "" }, { kAhd1Relse, "0.37", "s" },
                   { kAhd2Hold, "1/4*", "" },   { kAhdDecay, "1/4*", "" },  { kEf2Attck, "0.37", "s" } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_eID);
        CHECK(preset->getParamString(c.m_eID, 0.5f, true) == c.m_pText);
        CHECK(preset->getParamLabel(c.m_eID) == c.m_pUnit);
        // Seconds as well as note lengths have to be understood when typed, each under the setting
        // of its own modulator.
        const float fTyped = preset->convertStringToValue(c.m_eID, c.m_pText);
        CHECK(preset->getParamString(c.m_eID, fTyped, true) == c.m_pText);
    }
}

TEST_CASE("Quasar preset: in a morph, a source's filter knob reads as the filter that plays")
{
    Preset preset;
    // The cursor is on source B, but in this morph the filter of source A plays. Name, unit and
    // text therefore follow A's compressor, with "Thresh" in dB.
    preset->MorAll = 3;
    preset->sources[0].On = preset->sources[1].On = true;
    preset->sources[0].F[0].Type = 30; // Compressor
    preset->SCur = 1;
    CHECK(preset->getParamName(kSF1Cut, true, false, false) == "Thresh");
    CHECK(preset->getParamLabel(kSF1Cut) == "dB");
    CHECK(preset->getParamString(kSF1Cut, preset->convertStringToValue(kSF1Cut, "-12"), true) == "-12");
}

TEST_CASE("Quasar preset: names follow what a parameter does")
{
    Preset preset;
    preset->sources[0].F[0].Type = 27; // Comb PM
    preset->mainFilters[0].Type = 35;  // Peaking
    preset->SltType[1][2] = kEffectDelay;
    preset->sources[1].AdEfT[0] = kAdditiveAmpHarmonic;
    preset->LfoCur = preset->CSLfoCur = 4;
    preset->FilterFreqNoteMode = false;
    // Rack 1 is called A and slots are shown from 1, so slot 2 appears as "FX A03".
    const QuasarParamID eDelay = QuasarEffectParam(1, 2, kFxDelLRate);
    const struct
    {
        std::string m_sIs, m_sExpected;
    } aCases[] = {
        { preset->getParamName(kAAmp, false, false, false), "A-Amp" },
        { preset->getParamName(kAAmp, true, false, false), "Volume A" },
        { preset->getParamName(kMidiMonoPitchbendRange, true, true, true), "Mono PB Range" },
        { preset->getParamName(kAF1Cut, true, false, true), "Filter 1 Note A" },
        { preset->getParamName(kAF1Cut, true, false, false), "Note" },
        { preset->getParamName(kF1Drive, true, false, true), "Filter 1 BW" },
        { preset->getParamName(eDelay, true, false, true), "FX A03 Delay L Rate" },
        { preset->getParamName(eDelay, false, false, false), "DelLRate" },
        { preset->getParamName(QuasarEffectParam(4, 15, 0), true, false, true), "" },
        { preset->getParamName(kBAdEP2, true, false, true), "Additive FX Harmonic: Octaves B" },
        { preset->getParamCSDisplayName(kAF1Cut, -1), "Filter 1 Note A" },
        { preset->getParamCSDisplayName(kLfoRate, 2), "LFO 3 Rate" },
        { preset->getParamCSDisplayName(kLfoRate, -1), "LFO 5 Rate" },
        { preset->getParamCSDisplayName(kSAmp, -1), "Volume A" },
        { preset->getParamLabel(kAF1Cut), "Hz" },
        { preset->getParamLabel(kF1Drive), "" },
        { preset->getParamString(kF1Drive, 0.5f, true), "1" }, // octave
        { preset->getParamLabel(kPorto), "%" },
        { preset->getParamLabel(eDelay), "" },
        { preset->getCategoryName(QuasarParamCategory(208)), "Effects D:Slot 16" },
        { preset->getCategoryName(QuasarParamCategory(209)), "" },
    };
    for (const auto& c : aCases)
        CHECK(c.m_sIs == c.m_sExpected);

    std::vector<std::string> vTargets; // of modulation, by identifier
    preset->getParamItemValues(kCSCur, vTargets);
    // The list is indexed by identifier, so it needs an entry for each number below 3525, also for
    // those that aren't targets.
    REQUIRE(vTargets.size() == 3525);
    CHECK(vTargets[eDelay] == "Effects A:Slot 3:FX A03 Delay L Rate");
    CHECK(vTargets[kAF1Cut] == "Source A:Filter 1:Filter 1 Note A");

    // Slot 9 counts from 0 and is shown as 10.
    preset->setEffectCategoryName(0, 9, "Reverb");
    CHECK(preset->getCategoryName(QuasarParamCategory(134)) == "Effects Main:10 Reverb");
    for (auto [sName, sPrefix, sRest] : { std::array<std::string, 3>{ "Filter 1 Cutoff", "Filter 1", "Cutoff" },
                                          { "LFO", "", "LFO" },
                                          { "Filter 12", "Filter 1", "2" } }) {
        // The prefix is cut from the argument itself, which is why sName is a copy. The match goes
        // by characters alone: "Filter 12" is split into "Filter 1" and "2". Without a known
        // prefix the name stays whole.
        CHECK(preset->getPrefixAndRemoveFromName(sName) == sPrefix);
        CHECK(sName == sRest);
    }
}

TEST_CASE("Quasar preset: what doesn't apply to the sound is hidden")
{
    Preset preset;
    preset->sources[0].On = preset->sources[0].AdOn = true;
    preset->sources[1].On = false;
    preset->LfoNum = 3;
    const struct
    {
        QuasarParamID m_eID;
        // Source B is off, so its level is hidden, but its switch stays visible or nobody could
        // turn it on. With three LFOs the third is shown and the fourth isn't.
        bool m_bHidden;
    } aCases[] = { { kAAmp, false },    { kBAmp, true },      { kBOn, false },     { kAFile, true },
                   { kAAdShpe, false }, { kLfo3Rate, false }, { kLfo4Rate, true }, { kZnKey, true },
                   { kDelMix, true },   { kLegComp, true },   { kNoParam, true } };
    for (const auto& c : aCases)
        CHECK_MESSAGE(preset->isParamHidden(c.m_eID) == c.m_bHidden, int(c.m_eID));
    // The old delay can't be chosen for a slot any more, neither by sight nor as an item.
    CHECK_FALSE(preset->isParamItemEnabled(kSlt1Type, kEffectOldDelay));
    CHECK_FALSE(preset->isParamItemVisible(kSlt1Type, kEffectOldDelay));
    CHECK(preset->isParamItemVisible(kSlt1Type, kEffectPhaser));
    for (const auto& [iItem, bEnabled] : { std::pair(0, true), { 1, false }, { 2, true }, { 4, false }, { 5, true } })
        CHECK_MESSAGE(preset->isParamItemEnabled(kMIDICtrlA, iItem) == bEnabled, iItem); // off, a line, learn, a title
    // The list of targets follows the same rule as the parameters: source A is on and source B
    // off.
    CHECK(preset->isParamItemVisible(kCSCur, kAAmp));
    CHECK_FALSE(preset->isParamItemVisible(kCSCur, kBAmp));
}

TEST_CASE("Quasar preset: what is set is limited to what the engine can take")
{
    Preset preset;
    preset->setParamFloat(kAAmp, 5.0f, true, kSourceUser);
    CHECK(preset->getParamFloat(kAAmp, true) == 1.0f);
    // NAN fails every comparison, so a plain limit could let it through. The stored 1.0 from the
    // line before must survive it.
    preset->setParamFloat(kAAmp, NAN, true, kSourceUser);
    CHECK(preset->getParamFloat(kAAmp, true) == 1.0f);
    // The cursor indexes the modulators directly, so it has to end at the last of the sixteen.
    preset->setParamInt(kLfoCur, 1000, true, kSourceUser);
    CHECK(preset->LfoCur == 15);
    preset->setParamInt(kPbDown, -100, true, kSourceUser);
    CHECK(preset->PbDown[0] == -36);

    // 0.51 * 96 is 48.96, and the nearest whole step is 49.
    preset->setParamFloat(kATunCrs, 0.51f, true, kSourceUser); // whole semitones
    CHECK(preset->getParamFloat(kATunCrs, true) == doctest::Approx(49 / 96.0));
    // With the lock on, the range downwards follows the one upwards: the full 36 semitones up also
    // give -36. Index 0 belongs to the whole sound, index 1 to the first source.
    preset->PbDownLk[1] = true;
    preset->setParamFloat(kS1PbUp, 1, true, kSourceUser);
    CHECK(preset->PbDown[1] == -36);
    preset->setParamInt(kAAdNOsc, 300, true, kSourceUser);
    CHECK(preset->getParamInt(kAAdNOsc, true) == 300);
    preset->setParamToDefault(kPbDown);
    CHECK(preset->PbDown[0] == -2);

    // Types of modulators have different numbers of them
    preset->setParamInt(kMr1On, 1, true, kSourceUser);
    preset->setParamInt(kMr1Type, kModNoteProperty, true, kSourceUser);
    // The limit depends on the type, so the type has to be set before the number; 34 would be too
    // high for an LFO.
    preset->setParamInt(kMr1Id, 34, true, kSourceUser); // "Playhead D"
    CHECK(preset->getParamInt(kMr1Id, true) == 34);
    preset->setParamInt(kEf1Type, kModLfo, true, kSourceUser);
    preset->setParamInt(kEf1Src, 12, true, kSourceUser);
    CHECK(preset->getEnvFollowerSource(0) == 12);
    // Writing the field directly goes past the setter, so the source stays 12. The getter has to
    // limit it to the last of the four MIDI controls, index 3.
    preset->envFollowers[0].Type = kModMidi; // as a damaged preset may have it
    CHECK(preset->getEnvFollowerSource(0) == 3);
}

TEST_CASE("Quasar preset: the default that hosts are told is what a reset gives")
{
    Preset preset;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        const QuasarParamID id = QuasarParamID(record.id);
        const bool bStored = id <= kMIDICtrlBipolar && !record.currentSourceBaseID;
        if (record.type > kParamBool || !bStored || preset->isParamHidden(id))
            continue;
        preset->setParamToDefault(id);
        // An exact comparison: even a small rounding difference between the reported and the
        // stored default counts as an error.
        CHECK_MESSAGE(preset->getParamFloat(id, false) == preset->getParamDefaultFloat(id), std::string(record.key));
    }
}

TEST_CASE("Quasar preset: arpeggiators and menus of files have the defaults of a new sound")
{
    Preset preset;
    // Nothing is set here: a fresh preset has to hold the reported defaults already.
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
        if (const QuasarParamID id = QuasarParamID(record.id);
            record.type == kParamText || (id >= kSAArpCur && id <= kS4ArpLat))
            CHECK_MESSAGE(preset->getParamDefaultFloat(id) == doctest::Approx(preset->getParamFloat(id, false)),
                          std::string(record.key));
}

TEST_CASE("Quasar preset: only changes by a user mark the setting as changed")
{
    Preset preset;
    // Making the preset may have called the shell already, so counting starts here.
    preset.shell.iDirty = 0;
    preset->setParamFloat(kAAmp, 0.1f, true, kSourceRule);
    CHECK(preset.shell.iDirty == 0);
    preset->setParamFloat(kAAmp, 0.2f, true, kSourceUser);
    // The same value a second time isn't a change and must not be counted.
    preset->setParamFloat(kAAmp, 0.2f, true, kSourceUser);
    CHECK(preset.shell.iDirty == 1);
}

TEST_CASE("Quasar preset: parameters that stand for others read and write these")
{
    Preset preset;
    preset->SCur = 2;
    preset->setParamInt(kSKeyTrk, 1, true, kSourceUser);
    CHECK(preset->sources[2].KeyTrk == 1);
    preset->LfoCur = 3;
    preset->setParamInt(kLfoSync, 1, true, kSourceUser);
    CHECK(preset->lfos[3].Sync);
    preset->setParamFloat(kLfoRate, 0.25f, true, kSourceUser);
    CHECK(preset->lfos[3].Rate.m_fValue == 0.25f);
    // With MxyCurEn on, the envelope is chosen by MxyCurY, so the mode has to arrive at number 5.
    preset->MxyCurEn = 1;
    preset->MxyCurY = 5;
    preset->setParamInt(kMxyMode, 2, true, kSourceUser);
    CHECK(preset->msegs[5].Mode == 2);
    preset->ArpSourc = 1;
    preset->setParamFloat(kArpRate, 0.5f, true, kSourceUser);
    CHECK(preset->arps[1].Rat[0].m_fValue == 0.5f);
    // SCur is still 2, so kSSpEP1 stands for the first effect value of source C. Its default
    // depends on the chosen effect, not on the place alone.
    preset->sources[2].SpEfT[0] = kSpectralSmear; // the default goes with the effect
    CHECK(preset->getParamDefaultFloat(kSSpEP1) == preset->getParamDefaultFloat(kCSpEP1));
}

TEST_CASE("Quasar preset: controllers 71 to 78 may go both ways")
{
    Preset preset;
    preset->MIDICtrlBipolar = true;
    // The numbers on both sides of the range show that 71 and 78 belong to it and 70 and 79 don't.
    for (const auto& [pNumber, bBipolar] :
         { std::pair("70", false), { "71", true }, { "78", true }, { "79", false } }) {
        preset->setParamFloat(kMIDICtrlA, preset->convertStringToValue(kMIDICtrlA, pNumber), true, kSourceUser);
        CHECK_MESSAGE(preset->isModBiPolar(kModMidi, 0) == bBipolar, std::string(pNumber));
    }
}

TEST_CASE("Quasar preset: a modulator that was cleared leaves its control free")
{
    Preset preset;
    // The slot is emptied first, so that control 7 is the only modulator on the rate.
    preset->clearModulation(kLfo1Rate, -1, -1, -1, true);
    preset->setModulatorType(kLfo1Rate, -1, -1, -1, kModPerform, 7, -1);
    REQUIRE_FALSE(preset->performModulation(7).empty());
    preset->LfoCur = 0;
    // The "Clear" entry of the LFO's file menu has to remove what was routed to the LFO, not only
    // reset its values. Otherwise control 7 would still count as used.
    preset->setParamInt(kModLfoFile, 3, true, kSourceUser); // "Clear"
    CHECK(preset->performModulation(7).empty());
}

TEST_CASE("Quasar preset: modulation slots of the target, and of the depths below it")
{
    Preset preset;
    preset->CSCur = kAF1Cut;
    // An empty slot reads as full depth, the value that a modulator gets if no one sets another.
    CHECK(preset->getParamFloat(kM10Depth, true) == 1.0f); // nothing there yet
    preset->setParamInt(kMr1Type, kModNoteProperty, true, kSourceUser);
    preset->setParamInt(kMr1Id, 1, true, kSourceUser);
    preset->setParamInt(kMr1On, 1, true, kSourceUser);
    preset->setParamFloat(kMr1Depth, 0.75f, true, kSourceUser);
    QuasarAudioLib2::ControlSignal& cutoff = preset->sources[0].F[0].Cut;
    // The parameter shows 1 while the cutoff stores 1 + 25 = 26, so the getter has to take the
    // offset off again.
    CHECK(cutoff.getSlotId(0) == 26); // cutoffs follow the pitch
    CHECK(preset->getParamInt(kMr1Id, true) == 1);
    CHECK(cutoff.getSlotDepth(0) == 0.75f);

    // From here the slot parameters show the modulators on the depth of the target's first slot. 0
    // would mean the target itself, so slots count from 1 here.
    preset->CSCurDep = 1;
    preset->setParamInt(kMr2Type, kModLfo, true, kSourceUser);
    CHECK(cutoff.getSlotSignal(0)->getSlotSelector(1) == kModLfo);
    preset->setParamInt(kMr1Type, kModNoteProperty, true, kSourceUser);
    preset->setParamInt(kMr1Id, 1, true, kSourceUser);
    // The number is stored as given on a depth, both through the parameters and through this
    // direct call with a fixed slot.
    preset->setModulatorType(kAF1Cut, -1, 0, -1, kModNoteProperty, 2, 2);
    CHECK(cutoff.getSlotSignal(0)->getSlotId(0) == 1); // depths don't, nor when the song is opened again
    CHECK(cutoff.getSlotSignal(0)->getSlotId(2) == 2);
    // One level further down, a slot has a depth but no control signal behind it. So the pointer
    // is null, although the same parameter can still be set and read as a number.
    preset->CSCurDp2 = 1;
    CHECK(preset->getCSParamValue(kMr1Depth, false) == nullptr);
    preset->setParamFloat(kMr1Depth, 0.25f, true, kSourceUser);
    CHECK(cutoff.getSlotSignal(0)->getSlotSignal(0)->getSlotDepth(0) == 0.25f);
    // Writing to a second slot here must neither create one nor land in the first.
    preset->setParamFloat(kMr2Depth, 0.5f, true, kSourceUser); // there is only one slot
    CHECK(preset->getParamFloat(kMr1Depth, true) == 0.25f);

    preset->CSCurDep = preset->CSCurDp2 = 0;
    preset->lfos[0].BiPol = false;
    preset->setParamInt(kMr1Type, kModLfo, true, kSourceUser);
    preset->setParamInt(kMr1Id, 0, true, kSourceUser);
    cutoff.m_fValue = 0.5f;
    float fMin, fMax;
    // The depth still has modulators from above, which would widen the range. They are cleared
    // before the depth is set, so the limits come from the LFO alone.
    cutoff.getSlotSignal(0)->reset();
    cutoff.setSlotDepth(0, 0.75f);
    // Depth 0.75 is amount 0.5. An LFO that only goes up covers 0.5 to 1.0; one that goes both
    // ways covers the same width around the value, 0.25 to 0.75.
    preset->getParamMinMax(kAF1Cut, fMin, fMax, false);
    CHECK(fMin == 0.5f);
    CHECK(fMax == 1.0f);
    preset->lfos[0].BiPol = true;
    preset->getParamMinMax(kAF1Cut, fMin, fMax, false);
    CHECK(fMin == 0.25f);
    CHECK(fMax == 0.75f);
}

TEST_CASE("Quasar preset: a modulator that is chosen for an empty slot is heard")
{
    Preset preset;
    preset->CSCur = kAPan;
    QuasarAudioLib2::ControlSignal& pan = preset->sources[0].Pan;
    for (EventSource eSource : { kSourceUser, kSourceAutomation }) {
        const auto choose = [&](ModType eType) { preset->setParamInt(kMr1Type, eType, true, eSource); };
        choose(kModLfo);
        // Nobody has turned the slot on or set a depth: choosing a type for an empty slot does
        // both.
        CHECK(pan.isSlotActive(0));
        CHECK(pan.getSlotDepth(0) == 1.0f);
        // What was switched off stays off, and shows what is in it
        preset->setParamInt(kMr1On, 0, true, kSourceUser);
        choose(kModMseg);
        CHECK_FALSE(pan.isSlotActive(0));
        CHECK(preset->getParamInt(kMr1Type, true) == kModMseg);

        choose(kModNone);
        // The undo entry has to be made while the slot is still empty and inactive. Restoring the
        // type alone wouldn't be enough, as the choice has also switched the slot on.
        preset->createUndoParam(kMr1Type);
        const std::vector<ChunkParamEntry> vBefore = preset->m_vUndo;
        choose(kModLfo);
        CHECK(pan.isSlotActive(0));
        CHECK(preset->restoreUndoParams(vBefore));
        CHECK_FALSE(pan.isSlotActive(0));
        // Clears the slot for the second round, which otherwise would find it as the first had
        // left it.
        preset->clearModulation(kAPan, -1, -1, -1, true); // as other sounds do
    }
}

TEST_CASE("Quasar preset: a modulator's parameters may come in any order")
{
    Preset preset;
    preset->CSCur = kAPan;
    preset->setModulatorType(kAPan, -1, -1, -1, kModLfo, 0, 5);
    // next_permutation stops when it is back at the sorted order, so the identifiers have to start
    // in ascending order for all six orders to be tried.
    std::array<int, 3> aOrder = { kMr1On, kMr1Type, kMr1Depth };
    do
        for (float fDepth : { -1.0f, 0.5f, 0.75f }) { // the first: nobody sets it
            preset->clearModulation(kAPan, -1, -1, -1, true);
            for (int id : aOrder)
                if (id != kMr1Depth)
                    preset->setParamInt(id, id == kMr1On ? 1 : int(kModLfo), true, kSourceAutomation);
                else if (fDepth >= 0.0f)
                    preset->setParamFloat(id, fDepth, true, kSourceAutomation);
            const auto check = [&] {
                CHECK(preset->getParamFloat(kMr1Depth, true) == doctest::Approx(std::abs(fDepth)));
                CHECK(preset->sources[0].Pan.getSlotDepth(0) == doctest::Approx(std::abs(fDepth)));
            };
            check();
            // Emptying the slot and choosing another type must keep the depth, whether it was set
            // or came by itself.
            preset->setParamInt(kMr1Type, kModNone, true, kSourceAutomation);
            preset->setParamInt(kMr1Type, kModMseg, true, kSourceAutomation);
            check();
        }
    while (std::next_permutation(aOrder.begin(), aOrder.end()));
}

TEST_CASE("Quasar preset: what else changes when a parameter was set")
{
    Preset preset;
    preset->setParamInt(kBF2Type, 3, true, kSourceUser);
    CHECK(preset->sources[1].F[1].On);
    // The old clipping is shared by both main filters. It may go only once no other filter that is
    // on depends on it, so the same choice is made twice, with filter 2 on and then off.
    preset->LegClip = true;
    preset->mainFilters[1].On = true;
    preset->setParamInt(kF1Type, 5, true, kSourceUser);
    CHECK(preset->LegClip); // the other filter still sounds as before
    preset->mainFilters[1].On = false;
    preset->setParamInt(kF1Type, 6, true, kSourceUser);
    CHECK_FALSE(preset->LegClip);
    // Typing a label switches its automatic naming off, or the next rule would overwrite it.
    preset->setParamString(kCont3Lbl, "Growl", true, kSourceUser);
    CHECK_FALSE(preset->LblAto[2]);
    CHECK(preset->getParamName(kContrl3, true, false, true) == "Growl");
    preset->setParamInt(kEf3Type, kModNoteProperty, true, kSourceUser);
    preset->setParamInt(kEf3Src, 30, true, kSourceUser);
    // MIDI has no source 30, so the setter goes back to 0. This differs from a preset with a bad
    // value, where the getter takes the last source.
    preset->setParamInt(kEf3Type, kModMidi, true, kSourceUser);
    CHECK(preset->envFollowers[2].Src == 0);
    preset->setParamInt(kMidiMonoMode, 0, true, kSourceUser);
    CHECK(preset->getParamStorageRecord(kMidiMonoPitchbendRange)->m_uState == 2);
}

TEST_CASE("Quasar preset: hosts are told when a switch or a menu changes how others read")
{
    Preset preset;
    preset.switchAllOn();
    preset->sources[2].On = preset->sources[3].On = false; // as the others
    preset->LfoNum = preset->AhdNum = preset->MsgNum = preset->SeqNum = preset->EfNum = preset->MmpNum = 2;
    preset->PerSrcVc = true;
    for (EffectType eEffect : { kEffectDelay, kEffectPhaser, kEffectFilter, kEffectConvolution })
        preset->SltType[0][eEffect % kQuasarRackSlots] = eEffect;
    std::vector<QuasarParamID> vVisible;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
        if (const QuasarParamID id = QuasarParamID(record.id); !preset->isParamHidden(id))
            vVisible.push_back(id);
    // Joins the name, text and unit of all that is visible into one string, without the parameter
    // that was turned, since that may change unannounced. One that gets hidden drops out, so this
    // counts as a change, too.
    const auto read = [&](QuasarParamID idTurned) {
        std::string s;
        for (const QuasarParamID id : vVisible)
            if (id != idTurned && !preset->isParamHidden(id))
                s += preset->getParamName(id, true, false, true) + preset->getParamString(id, 0.3f, true) +
                     preset->getParamLabel(id) + "|";
        return s;
    };
    for (const QuasarParamID id : vVisible) {
        const ParamType eType = getParameterInfoRecord(id)->type;
        const bool bTellsOfEach = id == kCSCur; // of the modulation slots that it shows
        if (bTellsOfEach || (eType != kParamInt && eType != kParamBool && !IsQuasarEffectSetting(id)))
            continue;
        std::string sBefore = read(id);
        // The list is filled before the first change, so its last entry brings back the value that
        // the parameter had.
        for (const float f : { 0.0f, 0.7f, 1.0f, preset->getParamFloat(id, true) }) {
            preset.shell.bListChanged = false;
            preset->setParamFloat(id, f, true, kSourceUser);
            const std::string s = read(id);
            // Only the missing report is an error; a refresh without a visible change is allowed.
            if (s != sBefore)
                CHECK_MESSAGE(preset.shell.bListChanged, preset->getParamName(id, true, false, true));
            sBefore = s;
        }
    }
}

TEST_CASE("Quasar preset: a song that says again what is there changes nothing")
{
    Preset preset;
    preset.switchAllOn();
    for (int s = 0; s < kQuasarRackSlots; ++s)
        preset->setEffectType(0, s, EffectType(1 + s), false);
    // Taken once, so all later readings compare the same parameters in the same order. Files are
    // left out.
    std::vector<QuasarParamID> vShown;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
        if (!preset->isParamHidden(QuasarParamID(record.id)) && record.type != kParamText)
            vShown.push_back(QuasarParamID(record.id));
    // Moves the knobs off their defaults. Otherwise a repeated menu choice that resets them would
    // go unnoticed.
    for (QuasarParamID id : vShown)
        if (getParameterInfoRecord(id)->type == kParamModulated)
            preset->setParamFloat(id, 0.3f, true, kSourceUser);
    const auto sound = [&] {
        std::vector<float> v;
        for (QuasarParamID id : vShown)
            v.push_back(preset->getParamFloat(id, true));
        return v;
    };
    const std::vector<float> vBefore = sound();
    for (QuasarParamID id : vShown)
        if (const ParamType eType = getParameterInfoRecord(id)->type; eType == kParamInt || eType == kParamBool) {
            // Sets what was just read, as automation in a song would do. Any side effect, such as
            // fresh defaults for an effect, shows up in the exact comparison.
            preset->setParamInt(id, preset->getParamInt(id, true), true, kSourceAutomation);
            CHECK_MESSAGE(sound() == vBefore, preset->getParamName(id, true, false, true));
        }
    preset->setParamInt(kF1Type, preset->mainFilters[0].Type, true, kSourceUser); // who chooses it wants to hear it
    CHECK(preset->mainFilters[0].On);

    // The pad stays beside a snapshot that is repeated, and goes to one that is new in the lane
    for (const int iSnapshot : { 1, 2 }) {
        preset->setParamInt(kPerCur, 1, true, kSourceAutomation);
        preset->setParamFloat(kRemixX, iSnapshot == 1 ? 0.4f : 0.6f, true, kSourceAutomation);
        preset->setParamInt(kPerCur, iSnapshot, true, kSourceAutomation);
        CHECK(preset->RemixX == doctest::Approx(iSnapshot == 1 ? 0.4 : 2.0 / 3.0));
    }
}

TEST_CASE("Quasar preset: choices for several arpeggiators or modulators, and what each of them had")
{
    Preset preset;
    preset->ArpSourc = 1;
    for (int a = 1; a < kQuasarArps; ++a) {
        preset->arps[a].Mod.m_fValue = 0.3f;
        preset->arps[a].Trig[0] = a;
    }
    // The common triggers cover up what each arpeggiator had. Choosing the customized entry last
    // has to bring back the different values set above, not the last common one.
    for (const int iTrigger : { 3, 5, int(kSimpleArpCustomized) })
        preset->setParamInt(kSimpleArpTrig, iTrigger, true, kSourceAutomation);
    for (int a = 1; a < kQuasarArps; ++a)
        CHECK(preset->arps[a].Trig[0] == a);

    preset->LfoNum = 5;
    preset->envFollowers[0].Type = kModLfo;
    preset->envFollowers[0].Src = 4;
    // The follower listens to LFO 4, which disappears. It has to be moved to the last one left,
    // number 1, or it would point beyond LfoNum.
    preset->setParamInt(kLfoNum, 2, true, kSourceUser);
    CHECK(preset->LfoNum == 2);
    CHECK(preset->envFollowers[0].Src == 1); // the last one that is left
}

TEST_CASE("Quasar preset: an edit is taken back with what says where it belongs")
{
    Preset preset;
    preset->LfoCur = 2;
    preset->setParamFloat(kLfoRate, 0.3f, true, kSourceUser);
    preset->createUndoParam(kLfoRate);
    // A copy is needed, because saveUndoStep empties m_vUndo.
    const std::vector<ChunkParamEntry> vBefore = preset->m_vUndo;
    preset->setParamFloat(kLfoRate, 0.9f, true, kSourceUser);
    CHECK(preset->hasUndoParamChanged());
    preset->saveUndoStep();
    CHECK(preset->m_vUndo.empty());

    preset->LfoCur = 7;
    // kLfoRate alone doesn't say which LFO was edited. The cursor is restored along with it, so
    // the value goes back to LFO 2 although number 7 is selected by now.
    CHECK(preset->restoreUndoParams(vBefore));
    CHECK(preset->LfoCur == 2);
    CHECK(preset->lfos[2].Rate.m_fValue == 0.3f);
    ChunkParamEntry wrong;
    // An identifier that leads to no parameter makes the whole call report failure.
    wrong.m_uID = 4000;
    CHECK_FALSE(preset->restoreUndoParams({ wrong }));
}
