// A source; its groups and zones follow
#include "quasar/AudioInterface.h"
#include "quasar/ProgressBar.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// --- Lines

// Three effects on partials and two on spectra; older texts had a third one on spectra
static void EffectSwitchLines(SectionLines& text, SourceSettings& source, bool bPartials)
{
    // Effects on partials got their switch and type in the same version, 126. For spectra the
    // types came with 113 and the switches with 114, so a text of version 113 has types alone.
    if (bPartials) {
        if (text.hasSince(126))
            for (int i = 0; i < 3; ++i) {
                text.line(kSAdE1On + i, source.AdEOn[i]);
                text.line(kSAdEfT1 + i, source.AdEfT[i]);
            }
        return;
    }
    for (int i = 0; i < 2; ++i) {
        if (text.hasSince(114))
            text.line(kSSpE1On + i, source.SpEOn[i]);
        if (text.hasSince(113))
            text.line(kSSpEfT1 + i, source.SpEfT[i]);
    }
}

// False while saving, so the third effect is read from old texts but not written.
static bool HasThirdSpectralEffect(SectionLines const& text)
{
    return text.isLoading() && !text.loader()->getSummary().has(QuasarPresetSummary::kNewSpectralEffects);
}

static void SwitchLines(SectionLines& text, SourceSettings& source, bool& bOldFilters)
{
    bool b = false;
    int i = 0;
    text.line(kSAdOn, source.AdOn);
    text.line(kSAdMode, source.AdMode);
    text.path(kSAdShpe, source.AdShpe);
    if (text.hasSince(163))
        text.line(kSAdShMd, source.AdShMd);
    text.path(kSAdAmpS, source.AdAmpS);
    text.path(kSAdPanS, source.AdPanS);
    text.path(kSAdPitS, source.AdPitS);
    EffectSwitchLines(text, source, true);
    if (text.hasSince(85)) {
        text.line(kSVAOn, source.VAOn);
        text.path(kSVAShpe, source.VAShpe);
    }
    if (text.hasSince(86))
        text.line(kSNsOn, source.NsOn);
    if (text.hasSince(128))
        text.path(kSNsShpe, source.NsShpe);
    text.line(kSSpOn, source.SpOn);
    text.line(kSSpMode, source.SpMode);
    if (text.hasSince(5))
        text.line(kSSpKtrk, source.SpKtrk);
    // A plain line, not a path, as this one names a modulation map or "Off" and no file; AdAmpS
    // above may also name an old table.
    text.line(kSSpAmpS, source.SpAmpS);
    EffectSwitchLines(text, source, false);
    if (HasThirdSpectralEffect(text)) {
        if (text.hasSince(114))
            text.line(kSSpE3On, b);
        if (text.hasSince(113))
            text.line(kSSpEfT3, i);
    }
    text.line(kSGrOn, source.GrOn);
    text.line(kSGrMode, source.GrMode);
    text.path(kSGrWind, source.GrWind);
    if (text.hasSince(89))
        text.line(kSGrSRev, source.GrSRev);
    // Stands in old texts only. For newer ones and while saving, bOldFilters keeps what the caller
    // set; loadSource hands it to updateOldSourceValues.
    if (text.hadBefore(125))
        text.line(kSFiOn, bOldFilters);
    text.line(kSFiPar, source.FiPar);
    // One id per filter, side by side: the third filter's switch is kSF1On + 2. LastLines has
    // another spacing.
    for (int f = 0; f < 3; ++f)
        text.line(kSF1On + f, source.F[f].On);
    for (int f = 0; f < 3; ++f)
        text.line(kSF1Type + f, source.F[f].Type);
    if (text.hasSince(109))
        for (int f = 0; f < 3; ++f)
            text.line(kSF1Ver + f, source.F[f].Ver);
    if (text.hasSince(133))
        for (int f = 0; f < 3; ++f)
            text.line(kSF1Fat + f, source.F[f].Fat);
}

static void LevelLines(SectionLines& text, SourceSettings& source)
{
    ControlSignalCSD unused;
    text.line(kSAmp, source.Amp);
    text.line(kSPan, source.Pan);
    text.line(kSTunCrs, source.TunCrs);
    text.line(kSTunFin, source.TunFin);
    text.line(kSPos, source.Pos);
    text.line(kSStrtch, source.Strtch);
    text.line(kSFilMix, source.FilMix);
    text.line(kSAdVol, source.AdVol);
    text.line(kSAdSym, source.AdSym);
    text.line(kSAdPVar, source.AdPVar);
    text.line(kSAdNOsc, source.AdNOsc);
    text.line(kSAdPtch, source.AdPtch);
    text.line(kSAdAmp, source.AdAmp);
    if (text.isLoading())
        text.line(kSAdAmp, unused); // some texts have this line twice
    text.line(kSAdPan, source.AdPan);
    text.line(kSAdDet, source.AdDet);
    if (text.hasSince(126))
        text.lines(kSAdEP1, source.AdEP);
    if (text.hasSince(85)) {
        text.line(kSVAVol, source.VAVol);
        text.line(kSVASym, source.VASym);
        text.line(kSVAPhas, source.VAPhas);
        text.line(kSVAUnis, source.VAUnis);
        text.line(kSVANOsc, source.VANOsc);
    }
    if (text.hasSince(127))
        text.line(kSVASync, source.VASync);
    if (text.hasSince(86))
        text.line(kSNsVol, source.NsVol);
    // Presets have this line in their extensions section
    if (text.isLoading() || text.saver()->getMode() == kSaveModeSource)
        text.line(kSNsTun, source.NsTun);
    if (text.hasSince(86)) {
        text.line(kSNsHp, source.NsHp);
        text.line(kSNsLp, source.NsLp);
    }
    text.line(kSSpVol, source.SpVol);
    if (text.hasSince(5))
        text.line(kSSpAmp, source.SpAmp);
    text.line(kSSpHp, source.SpHp);
    text.line(kSSpLp, source.SpLp);
    // Eight parameters since version 126, four from 112 to 125 and none before: a text of 120
    // fills SpEP[0] to SpEP[3], and the others keep what they had.
    for (int i = 0; i < (text.hasSince(126) ? 8 : text.hasSince(112) ? 4 : 0); ++i)
        text.line(kSSpEP1 + i, source.SpEP[i]);
    // Parameters 9 to 12 were those of the third effect; their lines are read and dropped.
    if (text.hasSince(126) && HasThirdSpectralEffect(text))
        for (int i = 8; i < 12; ++i)
            text.line(kSSpEP1 + i, unused);
    text.line(kSGrVol, source.GrVol);
    text.line(kSGrSize, source.GrSize);
    text.line(kSGrDens, source.GrDens);
    text.line(kSGrRTim, source.GrRTim);
    text.line(kSGrRPan, source.GrRPan);
    if (text.hasSince(87))
        text.line(kSGrTaps, source.GrTaps);
    if (text.hasSince(117))
        text.line(kSGrSpac, source.GrSpac);
    if (text.hasSince(88))
        text.line(kSGrStOf, source.GrStOf);
    if (text.hasSince(116))
        text.line(kSSampVl, source.SampVl);
}

// Versions 118 to 135 have other keys for formants. False: a line is missing that has no default.
static bool ReadOldFormants(QuasarLoadManager& loader, SourceSettings& source)
{
    // Ties each parameter to its old key and the first version that had it. A text of version 118
    // gives the first seven, 119 one more and 120 all nine.
    const struct
    {
        int m_iSince;
        QuasarParamID m_eID;
        char const* m_pKey;
        ControlSignalCSD& m_Signal;
    } aSignals[] = {
        { 118, kSFmtASh, "SFmtSlp", source.FmtASh }, { 118, kSFmtASi, "SFmtSiz", source.FmtASi },
        { 118, kSFmtASm, "SFmtFla", source.FmtASm }, { 118, kSFmtSSh, "SFmtFmt", source.FmtSSh },
        { 118, kSFmtSSi, "SFmtStr", source.FmtSSi }, { 118, kSFmtSCe, "SFmtCtr", source.FmtSCe },
        { 118, kSFmtSSe, "SFmtSel", source.FmtSSe }, { 119, kSFmtAKT, "SFmtSmF", source.FmtAKT },
        { 120, kSFmtACe, "SFmACtr", source.FmtACe },
    };
    for (const auto& signal : aSignals)
        if (loader.getVersion() >= signal.m_iSince)
            loader.readControlSignalParam(signal.m_Signal, signal.m_eID, signal.m_pKey);
    int iType;
    bool bAnalysis = source.FmtAOn, bSynthesis = source.FmtSOn;
    loader.readBoolParamValue(bAnalysis, kSFmtAOn);
    loader.readBoolParamValue(bSynthesis, kSFmtSOn, "SFmtFOn");
    source.FmtAOn = bAnalysis;
    source.FmtSOn = bSynthesis;
    // The type isn't used any more, but its line has to be there: without it loadSource gives up
    // with kLoadBadText.
    if (!loader.readIntValue(iType, "SFmtTyp"))
        return false;
    // Keys count from 1, so FmtSS[0] comes from SFmtPh1.
    for (int k = 0; k < 4; ++k)
        loader.readPathParamValue(source.FmtSS[k], kSFmtSS1 + k, "SFmtPh" + std::to_string(k + 1));
    return true;
}

// False only for an old text with a line missing, so saveSource can ignore the result. hadBefore
// is false while saving, which leads to the present keys.
static bool FormantLines(SectionLines& text, SourceSettings& source)
{
    if (text.hadBefore(118))
        return true;
    if (text.hadBefore(136)) {
        if (!ReadOldFormants(*text.loader(), source))
            return false;
    } else {
        text.line(kSFmtASh, source.FmtASh);
        text.line(kSFmtASi, source.FmtASi);
        text.line(kSFmtASm, source.FmtASm);
        text.line(kSFmtSSh, source.FmtSSh);
        text.line(kSFmtSSi, source.FmtSSi);
        text.line(kSFmtSCe, source.FmtSCe);
        text.line(kSFmtSSe, source.FmtSSe);
        text.line(kSFmtAKT, source.FmtAKT);
        text.line(kSFmtACe, source.FmtACe);
        text.line(kSFmtAOn, source.FmtAOn);
        text.line(kSFmtSOn, source.FmtSOn);
        for (int k = 0; k < 4; ++k)
            text.path(kSFmtSS1 + k, source.FmtSS[k]);
    }
    if (text.hasSince(123))
        text.line(kSIntKSw, source.IntKSw);
    if (text.hasSince(140))
        text.line(kSWait, source.Wait);
    return true;
}

static void LastLines(SectionLines& text, QuasarPreset& preset, SourceSettings& source)
{
    for (int f = 0; f < 3; ++f) {
        // The ids of Cut, Res and Drv take turns, so the next filter is three ids on: the second
        // one's Cut is kSF1Cut + 3.
        text.line(kSF1Cut + 3 * f, source.F[f].Cut);
        text.line(kSF1Res + 3 * f, source.F[f].Res);
        if (text.hasSince(122))
            text.line(kSF1Drv + 3 * f, source.F[f].Drive);
    }
    if (text.hasSince(90)) {
        text.line(kSPCorAm, source.PCorAm);
        text.line(kSPCorSp, source.PCorSp);
    }
    if (text.hasSince(102))
        text.line(kSPCorOn, source.PCorOn);
    if (text.hasSince(90))
        text.line(kSPCorMd, source.PCorMd);
    // Overwrites the routings of other sources too; loadSource puts those back when only one
    // source is loaded.
    if (text.hasSince(75))
        text.ofSources(kSAEfxRot, preset, &SourceSettings::EfxRot); // each source's section has the routings of all
    text.line(kAdPhLk, source.AdPhLk);
}

// --- Saving

static std::string SampleReference(QuasarSaveManager& saver, int iSource)
{
    // For the sample instrument the sample is fetched and named by the file it is saved to. If it
    // can't be fetched, and for other presets, the stored name is converted instead. Empty if
    // there is no file, or if a preset other than the instrument's is being validated.
    QuasarPreset& preset = saver.getPreset();
    const bool bInstrument = preset.getPlugInSubID() == kSampleInstrument;
    std::string const& sFile = preset.sources[iSource].File;
    if (sFile.empty() || (saver.hasFlag(kSaveFlagValidate) && !bInstrument))
        return {};
    AudioAssetManager* pAssets = preset.getShellInterface()->getAudioAssetManager();
    if (AudioAssetRef asset = bInstrument && pAssets ? pAssets->getSampleAsset(sFile) : AudioAssetRef())
        return saver.referenceFilename(saver.computeSavedFile(iSource, 0, true, asset, "", "", ""));
    return saver.convertSavedFilename(sFile);
}

// Small devices get the zones around one note
static int NoteOfCategory(QuasarSaveManager& saver, int iSource)
{
    // Only for the first source, so that the warning doesn't come once for each.
    if (saver.getCategoryDir() == "Drums" && iSource == 0)
        saver.addValidationWarning("Drum category detected", true);
    return saver.getCategoryDir() == "Bass" ? 48 : saver.getCategoryDir() == "Drums" ? 36 : 66;
}

static void GroupsAndZones(SectionLines& text, QuasarPreset& preset, int iSource)
{
    QuasarSaveManager& saver = *text.saver();
    std::vector<std::shared_ptr<QuasarZone>> vZones;
    std::vector<int> vIndices;
    // Keeps each zone's place in the source beside it, since saveZone is given that place even
    // when zones in between have been left out.
    for (auto const& pZone : preset.sourceZones[iSource]) {
        vIndices.push_back(int(vZones.size()));
        vZones.push_back(std::static_pointer_cast<QuasarZone>(pZone));
    }
    const bool bReduced = saver.getZPMMode() == 2 &&
                          saver.filterSourceZonesForZPM(iSource, NoteOfCategory(saver, iSource), vZones, vIndices);
    // The number of zones comes before the groups and the zones after them, the order in which
    // loadSource reads.
    saver.saveIntParamValue(kZnNum, int(vZones.size()));
    const std::vector<std::shared_ptr<KAZoneGroup>> vGroups =
        bReduced ? std::vector{ preset.getDefaultGroup(iSource) } : preset.sourceGroups[iSource];
    saver.saveIntParamValue(kGpNum, int(vGroups.size()));
    for (auto const& pGroup : vGroups)
        preset.saveGroup(saver, pGroup);
    for (size_t i = 0; i < vZones.size(); ++i)
        saveZone(saver, *vZones[i], iSource, vIndices[i]);
}

// Whole presets have these in other places. They end a source's own file: older readers stop before them
static void ExtensionLines(SectionLines& text, SourceSettings& source)
{
    // While loading, the text may end here or have no such section; then the settings aren't
    // touched. While saving, expectMore is true.
    if (!text.expectMore() || !text.section(kSectionExtensions))
        return;
    text.line(kS1LegacySpectralNoiseGain, source.LegacySpectralNoiseGain);
    text.line(kAEnd, source.End);
    // Eight decimals instead of the usual three, so that 120.12345678 isn't shortened to 120.123.
    text.line(kASSTempo, source.SSTempo, 8);
    text.line(kAVAWideUnison, source.VAWideUnison);
    text.line(kSAEfxRot, source.EfxRot);
    text.flag("GrainsFollowWave", source.grainsFollowWave);
}

// Writes the section in the order in which loadSource reads it. False if the audio of a zone
// couldn't be saved; the text is finished all the same.
bool QuasarPreset::saveSource(int iSource, QuasarSaveManager& saver, bool bModulation)
{
    SourceSettings& source = sources[iSource];
    SectionLines text(saver, bModulation);
    text.section(kSectionSource);
    // While one source is alone, the others are off only for the moment
    const bool bSolo = std::any_of(std::begin(sources), std::end(sources), [](auto const& each) { return each.Solo; });
    bool bOn = bSolo ? m_aOnBeforeSolo[iSource] : source.On, bOldFilters = true;
    // A copy, as the name in the text can differ from the one the preset goes on using.
    std::string sFile = SampleReference(saver, iSource);
    text.line(kSOn, bOn);
    text.line(kSKeyTrk, source.KeyTrk);
    text.line(kSMorph, source.Morph);
    text.line(kSStereo, source.Stereo);
    text.path(kSFile, sFile);
    SwitchLines(text, source, bOldFilters);
    LevelLines(text, source);
    FormantLines(text, source);
    LastLines(text, *this, source);

    // Unlike &&, the &= below goes on after a failure: if the second of three zones fails, the
    // third is still saved.
    bool bAll = true;
    for (int z = 0; z < numZones[iSource]; ++z)
        bAll &= saveZoneAudio(saver, iSource, z);
    GroupsAndZones(text, *this, iSource);
    if (saver.getMode() == kSaveModeSource)
        ExtensionLines(text, source);
    return bAll;
}

// --- Loading

static void LoadShapes(QuasarPreset& preset, int iSource, int iVersion)
{
    SourceSettings& source = preset.sources[iSource];
    const bool bOldGain = preset.LegAdGai; // only a user who chooses another shape ends the old gain
    preset.loadAdditiveShape(iSource, source.AdShpe);
    preset.LegAdGai = bOldGain;
    // Names of old tables aren't passed on here, since loadAdditiveAmpOption would replace an
    // effect and its parameter because of them.
    if (iVersion >= 126 && source.AdAmpS.find("Fmt ") != std::string::npos)
        preset.loadAdditiveAmpOption(iSource, source.AdAmpS);
    // Needs additiveShapeIsSine from loadAdditiveShape above. The switch ends up on if the text
    // set it, if the wave isn't a sine or if AdSym is modulated; a sine without modulators leaves
    // it as it was.
    source.AdShMd = source.AdShMd || !source.additiveShapeIsSine || source.AdSym.m_uNumModulators > 0;
    preset.loadVAShape(iSource, source.VAShpe);
    preset.loadNoiseShape(iSource, source.NsShpe);
    // Text that is neither "Off" nor a map is dropped, so it isn't saved again.
    if (!preset.loadSpectralAmpOption(iSource, source.SpAmpS))
        source.SpAmpS.clear();
    preset.loadGranularWindow(iSource, source.GrWind);
    for (int k = 0; k < 4; ++k)
        preset.loadFormantShape(iSource, k, source.FmtSS[k]);
}

// Tells a running engine which effects the source has. Without an engine, or with the source off,
// nothing is sent.
static void TellEngine(QuasarPreset& preset, int iSource)
{
    QuasarAudioInterface* pAudio = preset.getShellInterface()->getAudio();
    SourceSettings const& source = preset.sources[iSource];
    if (!pAudio || !source.On)
        return;
    const std::lock_guard lock(preset.m_Mutex);
    // An effect on partials that is switched off is sent as kAdditiveNone; for spectra, below, the
    // type goes out whatever the switch says.
    for (int i = 0; i < 3 && source.AdOn; ++i)
        pAudio->setAdditiveEffectType(iSource, i,
                                      source.AdEOn[i] ? AdditiveEffectType(source.AdEfT[i].Get()) : kAdditiveNone);
    for (int i = 0; i < 2 && source.SpOn; ++i)
        pAudio->setSpectralEffectType(iSource, i, SpectralEffectType(source.SpEfT[i].Get()));
}

// Reads lines, then groups and zones, and turns to shape files and the engine once these are in
// place. The order is that of the text, with steps for older versions in between. On kLoadBadText
// the settings read so far stay in the source.
QuasarLoadError QuasarPreset::loadSource(QuasarLoadManager& loader, int iSource, QuasarProgressBar* pBar, bool bLegacy)
{
    const FullLock lock(*this);
    const int iVersion = loader.getVersion();
    SourceSettings& source = sources[iSource];
    SectionLines text(loader);
    // Modes are compared by their order: those before kLoadModePresetFile load into a preset that
    // still has old values.
    if (loader.getMode() < kLoadModePresetFile) // a whole preset has been cleared
        clearSource(iSource, false, false, true);
    if (!text.section(kSectionSource))
        return kLoadBadText;
    int iOldLoop = kLoopContinuous, iZones = 1;
    bool bOldFilters = true;
    text.line(kSOn, source.On);
    text.line(kSKeyTrk, source.KeyTrk);
    text.line(kSMorph, source.Morph);
    text.line(kSStereo, source.Stereo);
    // The loop mode belonged to the source before version 98; it is handed to each zone below.
    if (iVersion < 98)
        text.line(kSLoop, iOldLoop);
    if (iVersion >= 74)
        text.path(kSFile, source.File);
    SwitchLines(text, source, bOldFilters);
    LevelLines(text, source);
    if (!FormantLines(text, source))
        return kLoadBadText;
    // LastLines is about to overwrite these, so they are kept first.
    int aRoutings[kQuasarSources];
    for (int s = 0; s < kQuasarSources; ++s)
        aRoutings[s] = sources[s].EfxRot;
    LastLines(text, *this, source);
    // The routings of other sources belong to the preset that the file comes from
    for (int s = 0; s < kQuasarSources; ++s)
        if (loader.getMode() == kLoadModeSource && s != iSource)
            sources[s].EfxRot = aRoutings[s];
    // This call doesn't limit the value, so a negative number is possible and is dealt with below.
    text.lineIfThere(kZnNum, iZones);

    updateOldSourceValues(loader, iSource, bOldFilters);
    if (iVersion >= 110)
        loadGroups(loader, iSource);
    updateOldSourceElements(loader, iSource);

    iZones = std::max(iZones, 0);                // each has a section of its own, or the text is bad
    std::vector<std::shared_ptr<KAZone>> vZones; // later the old zones, which are freed last
    {
        const QuasarJobContext steps({ nullptr, pBar }, unsigned(iZones));
        for (int z = 0; z < iZones; ++z) {
            const std::shared_ptr<QuasarZone> pZone = readZone(loader, iSource, z, bLegacy);
            // Returning here drops the zones read so far, before replaceZones has given any to the
            // source.
            if (!pZone)
                return kLoadBadText;
            // An old value outside the range is brought to its nearest end: -1 becomes 0.
            if (iVersion < 98)
                pZone->loopMode = std::clamp(iOldLoop, 0, int(kLoopStartLength));
            vZones.push_back(pZone);
            if (pBar)
                pBar->increment();
        }
    }
    replaceZones(iSource, vZones);
    updateFormantAnalysis(*this, iSource);
    LoadShapes(*this, iSource, iVersion);
    updateOldSourceShapes(loader, iSource);
    updateOldSourceEffects(loader, iSource);
    // saveSource writes these last, so they can only be read after the zones.
    if (loader.getMode() == kLoadModeSource)
        ExtensionLines(text, source);
    // Comes last so that the engine gets the types that the updates for old texts have settled on.
    TellEngine(*this, iSource);
    return kLoadOK;
}
}
