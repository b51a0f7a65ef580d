// The section of values that were added after all other sections, with a list of the features that the text's writer
// knew already; and updates for texts whose writer didn't know them
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// The limits that small devices had before they could be chosen
static void SetOldDeviceLimits(QuasarPreset& preset)
{
    // Sets all seven limits, including ones that were just read, so that a text with only some of
    // the lines doesn't end up with a mixture.
    preset.MobixMaxVoices = 6;
    preset.MobixStereoVoices = preset.MobixFilterOversampling = false;
    preset.MobixAcousticReverbMaxQuality = 14;
    preset.MobixGranularMaxDensity = 4;
    preset.MobixGranularMaxTaps = 2;
    preset.MobixPhaserMaxPoles = 8;
}

static void ResetDeviceLimits(QuasarPreset& preset)
{
    preset.setParamToDefault(kMaxPartials);
    preset.setParamToDefault(kMobixMaxVoices, kMobixThreeQuarterSR);
    // Has to follow the defaults, since it replaces the number of voices that was just set.
    if (preset.getPlugInSubID() == kSampleInstrument)
        preset.MobixMaxVoices = 0;
}

// Used both for a section without the limiter's line and for a text without the section, so the
// two cases agree.
static bool HasLimiterByDefault(QuasarPreset const& preset) { return preset.getPlugInSubID() != kSampleInstrument; }

// Saves and loads with the same calls, so their order is the order of the lines in the text. pLoad
// is null when saving. False means that there is no section, and loadExtensions() then sets the
// values itself.
bool extensionsSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad)
{
    if (!text.section(kSectionExtensions))
        return false;
    const bool bZPM = text.saver() && text.saver()->getZPMMode();
    // Settings of the instance are always saved, but taken from a text only if the load asks for
    // them.
    const bool bSettings = !pLoad || pLoad->takesInstanceSettings;
    const bool bWindow =
        !pLoad || pLoad->loader.getMode() == kLoadModeHostProject || pLoad->loader.hasFlag(kLoadFlagInstance);
    // For lines that older sections may lack: the fallback replaces the value only if the line
    // isn't there. Without it, the value of the previous preset would stay.
    const auto lineOr = [&](QuasarParamID id, auto& value, auto missing) {
        if (!text.lineIfThere(id, value))
            value = missing;
    };

    // Copies, for two reasons: in ZPM mode 1 and 48 are written without changing the preset, and
    // when loading, the lines are read in any case but taken over only with bSettings.
    int iMonoMode = bZPM ? 1 : preset.MidiMonoMode.Get(), iMonoRange = bZPM ? 48 : preset.MidiMonoPitchbendRange.Get();
    text.line(kMidiMonoMode, iMonoMode);
    text.line(kMidiMonoPitchbendRange, iMonoRange);
    if (pLoad && bSettings) {
        preset.MidiMonoMode = iMonoMode;
        preset.MidiMonoPitchbendRange = iMonoRange;
    }
    text.line(kMorAutoGain, preset.MorAutoGain);
    text.capability(kCapLegacySpectralFX, false);
    text.capability(kCapLegacyCRStartEnd, false);
    text.ofSources(kS1LegacySpectralNoiseGain, preset, &SourceSettings::LegacySpectralNoiseGain);
    text.line(kLegMorphLinXF, preset.LegMorphLinXF);
    // Saving writes 3. When loading, a missing line means 1, and other numbers are brought into 0
    // to 3, so 7 becomes 3.
    int iMilestone = 3;
    lineOr(kPresetMilestone, iMilestone, 1);
    if (pLoad)
        preset.PresetMilestone = std::clamp(iMilestone, 0, 3);
    text.capability(kCapMobileQualityMode, true);
    text.capability(kCapNewAddMagnetRange, true);
    text.line(kMorTimeAlign, preset.MorTimeAlign);
    text.ofSources(kANsTun, preset, &SourceSettings::NsTun);
    text.capability(kCapNewAdditiveEffects, true);
    text.capability(kCapNormalisedLfos, true);
    for (int a = 0; a < kQuasarArps; ++a)
        lineOr(kSAArpCycleReset + a, preset.arps[a].CycleReset, false);
    text.capability(kCapModTriggerModes, true);
    text.capability(kCapSteppedNoteProperties, true);
    lineOr(kMaxPartials, preset.MaxPartials, 256);
    text.capability(kCapMidiModulators, true);
    for (int i = 0; i < 4; ++i)
        text.lineIf(bSettings, kMIDICtrlA + i, preset.MIDICtrl[i]);
    text.capability(kCapSyncedLfoAttackAndDelay, true);
    text.line(kZPMAudioDataLimitMB, preset.ZPMAudioDataLimitMB);
    lineOr(kOutputLimiterOn, preset.OutputLimiterOn, HasLimiterByDefault(preset));
    text.line(kMobixMaxVoices, preset.MobixMaxVoices);
    text.line(kMobixStereoVoices, preset.MobixStereoVoices);
    text.line(kMobixFilterOversampling, preset.MobixFilterOversampling);
    text.line(kMobixAcousticReverbMaxQuality, preset.MobixAcousticReverbMaxQuality);
    text.line(kMobixGranularMaxDensity, preset.MobixGranularMaxDensity);
    text.line(kMobixGranularMaxTaps, preset.MobixGranularMaxTaps);
    // The last of the limits stands for all of them: if its line is missing, the limits read above
    // are replaced, too.
    if (!text.lineIfThere(kMobixPhaserMaxPoles, preset.MobixPhaserMaxPoles))
        SetOldDeviceLimits(preset);
    text.capability(kCapRescaledAcousticReverbGateAttack, true);
    text.capability(kCapExtraLoopAndTempoParameters, true);
    text.ofSources(kAEnd, preset, &SourceSettings::End);
    for (int s = 0; s < kQuasarSources; ++s)
        text.line(kASSTempo + s, preset.sources[s].SSTempo, 8);
    text.capability(kCapConvertedRingModMix, true);
    lineOr(kMobixThreeQuarterSR, preset.MobixThreeQuarterSR, true);
    text.lineIf(bWindow, kTransformPadHeight, preset.TransformPadHeight);
    text.lineIf(bWindow, kATransformPadResizable, preset.ATransformPadResizable);
    // Only the first source's line is checked for being there. The result is used below to switch
    // wide unison off for all sources if the text didn't have it.
    const bool bWideUnison = text.lineIfThere(kAVAWideUnison, preset.sources[0].VAWideUnison);
    for (int s = 1; s < kQuasarSources; ++s)
        text.line(kAVAWideUnison + s, preset.sources[s].VAWideUnison);
    text.line(kFilterFreqNoteMode, preset.FilterFreqNoteMode);
    text.line(kMIDICtrlBipolar, preset.MIDICtrlBipolar);
    text.capability(kCapMidiCC74AutoAssignment, true);
    if (!pLoad) // saving changes nothing, since the engine may read all this
        return true;

    // Numbers from a text may be anything, so 900 partials become 600 and -1 becomes 0.
    preset.MaxPartials = std::clamp<int>(preset.MaxPartials, 0, 600);
    preset.MobixPhaserMaxPoles = std::clamp<int>(preset.MobixPhaserMaxPoles, 0, 32);
    // Without the first line, the sources would otherwise keep the switches of the preset that was
    // there before.
    for (SourceSettings& source : preset.sources)
        source.VAWideUnison = source.VAWideUnison && bWideUnison;
    return true;
}

// How presets of earlier versions sound, as far as no other section tells, and which sources have a newer sound.
// Without this section, the sound would change when a song is opened for the second time.
void oldSoundSection(SectionLines& text, QuasarPreset& preset)
{
    // True only when saving a preset file. The wheel's line is then written from bOff, while all
    // other cases, loading among them, use the preset's own flag through the reference.
    const bool bToFile = text.saver() && text.saver()->getMode() == kSaveModePresetFile;
    TShared<bool> bOff = false, &bWheel = bToFile ? bOff : preset.LegModWl; // the wheel's flag belongs to the instance
    const bool bNewGrains = std::any_of(std::begin(preset.sources), std::end(preset.sources),
                                        [](SourceSettings const& source) { return bool(source.grainsFollowWave); });
    // Saving leaves the section out if all of it is off. Loading has no saver and so always goes
    // on to look for it.
    if (text.saver() && !preset.LegComp && !preset.LegAdOpt && !bWheel && !bNewGrains)
        return;
    if (!text.section(kSectionOldSound))
        return;
    text.line(kLegComp, preset.LegComp);
    text.line(kLegAdOpt, preset.LegAdOpt);
    text.line(kLegModWl, bWheel);
    // The sources have letters: source 0 gives "A-GrainsFollowWave", source 1
    // "B-GrainsFollowWave".
    for (int s = 0; s < kQuasarSources; ++s)
        text.flag(std::string(1, char('A' + s)) + "-GrainsFollowWave", preset.sources[s].grainsFollowWave);
}

// Must agree with the fallbacks in extensionsSection(): limiter, device limits, sample rate switch
// and wide unison get the same values as from a section that lacks their lines.
static void BeWithoutExtensions(PresetLoad const& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    if (load.takesInstanceSettings) // otherwise the previous song's settings would stay
        preset.setParamToDefault(kMidiMonoMode, kMIDICtrlD);
    preset.OutputLimiterOn = HasLimiterByDefault(preset);
    SetOldDeviceLimits(preset);
    preset.MobixThreeQuarterSR = true;
    for (SourceSettings& source : preset.sources)
        source.VAWideUnison = false;
}

void loadExtensions(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    SectionLines text(load.loader);
    if (!extensionsSection(text, preset, &load))
        BeWithoutExtensions(load);
    QuasarSystemFeatures const* pFeatures = preset.getShellInterface()->getSystemFeatures();
    // Comes after the section so that the defaults win over the text's limits. A restored instance
    // keeps what was saved with it.
    if (preset.m_bMobileHost && !load.restoresInstance && pFeatures->m_zpmResetMobixQualitySwitchesOnLoad)
        ResetDeviceLimits(preset);
}

// --- Texts whose writers knew less

// The end of the loop used to be set by the speed
static void SeparateLoopEnd(QuasarPreset& preset, int iSource)
{
    SourceSettings& source = preset.sources[iSource];
    // Applies in all loop modes, whereas the end is moved only for the two modes below.
    source.SSTempo = 0.0f;
    const int iMode = preset.getSourceLoopMode(iSource);
    if (iMode != kLoopStartEnd && iMode != kLoopStartLength)
        return;
    // Value and modulation have to be copied before the speed is reset. A speed value of 0.7
    // becomes an end of 0.7, and the speed returns to its default without the modulation being
    // lost.
    source.End.m_fValue = source.Strtch.m_fValue;
    preset.copyModulation(&source.Strtch, &source.End, true, true);
    resetSignal(source.Strtch, getParameterInfoRecord(kAStrtch)->defaultValue.m_f);
}

// Start and end of impulse responses counted from the other side while they were reversed
static void TurnResponses(QuasarPreset& preset)
{
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s) {
            const auto id = [&](int iPlace) { return QuasarEffectSetting(r, s, iPlace); };
            if (preset.SltType[r][s] != kEffectConvolution || !preset.getParamInt(id(kFxCRRevrse), true))
                continue;
            // Both are read before either is written, because each new value depends on the other
            // old one. A start of 0.1 and an end of 0.7 become 0.3 and 0.9, so the part in use is
            // still 0.6 long.
            const float fStart = preset.getParamFloat(id(kFxCRStart), true);
            const float fEnd = preset.getParamFloat(id(kFxCREnd), true);
            preset.setParamFloat(id(kFxCRStart), 1.0f - fEnd, true, kSourceLibrary);
            preset.setParamFloat(id(kFxCREnd), 1.0f - fStart, true, kSourceLibrary);
        }
}

// Makes room for a new mode at 0: 0 becomes 1 and 1 becomes 2, while other values stay. A second
// call would move 0 on to 2, so this must run once per load.
static void AddTriggerMode(TShared<int>& iTrigger)
{
    if (iTrigger == 0 || iTrigger == 1)
        ++iTrigger;
}

// Changes loaded values in place, so it must run after the sections that load them. Several steps
// would do harm if repeated or applied to today's texts: turning the responses twice, for example,
// gives the old values again. That is why they depend on the summary.
void updateByCapabilities(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    QuasarPresetSummary const& summary = load.loader.getSummary();
    typedef QuasarPresetSummary S;
    if (!summary.has(S::kNormalisedLfos))
        for (int i = 0; i < preset.LfoNum; ++i)
            if (load.lfoPeaks[i] > 0.0f && load.lfoPeaks[i] != 1.0f) // 0: no shape was loaded
                preset.applyFactorToDepthOfModulation(kModLfo, i, load.lfoPeaks[i], true);
    if (!summary.has(S::kModTriggerModes)) {
        for (int i = 0; i < preset.LfoNum; ++i)
            AddTriggerMode(preset.lfos[i].Trig);
        for (int i = 0; i < preset.AhdNum; ++i)
            AddTriggerMode(preset.ahdsrs[i].Trig);
        for (int i = 0; i < preset.MsgNum; ++i)
            AddTriggerMode(preset.msegs[i].Trig);
        for (int i = 0; i < preset.SeqNum; ++i)
            AddTriggerMode(preset.sequencers[i].Trig);
    }
    if (!summary.has(S::kNewCRStartEnd))
        TurnResponses(preset);
    // A text that has this feature already has its own loop end, which the speed must not
    // overwrite.
    if (!summary.has(S::kExtraLoopAndTempoParameters))
        for (int s = 0; s < kQuasarSources; ++s)
            SeparateLoopEnd(preset, s);
    if (!summary.has(S::kConvertedRingModMix))
        preset.convertRingModMixParameters();
    // Done for all texts, whatever features their writers knew.
    preset.validateEnvFollowerSources();
    if (!summary.has(S::kMidiCC74AutoAssignment))
        preset.autoAssignMidiCtrlToLPFilters(74, 0.6f);
}
}
