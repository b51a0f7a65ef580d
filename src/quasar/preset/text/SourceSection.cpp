// A source with its groups of zones and its zones
#include "platform/Paths.h"
#include "quasar/AudioInterface.h"
#include "quasar/ProgressBar.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// --- Lines

// Three effects on partials and two on spectra; texts before the current ones had a third
static void EffectSwitchLines(SectionLines& text, SourceSettings& source, bool bPartials)
{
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
    if (text.hadBefore(125))
        text.line(kSFiOn, bOldFilters);
    text.line(kSFiPar, source.FiPar);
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
        text.line(kSAdAmp, unused); // some have it twice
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
    if (text.isLoading() || text.saver()->getMode() == kSaveModeSource) // presets have it among their extensions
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
    for (int i = 0; i < (text.hasSince(126) ? 8 : text.hasSince(112) ? 4 : 0); ++i)
        text.line(kSSpEP1 + i, source.SpEP[i]);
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

// Versions 118 to 135 have other names. False: one is missing that has no default
static bool ReadOldFormants(QuasarLoadManager& loader, SourceSettings& source)
{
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
        { 120, kSFmtACe, "SFmtACtr", source.FmtACe },
    };
    for (const auto& signal : aSignals)
        if (loader.getVersion() >= signal.m_iSince)
            loader.readControlSignalParam(signal.m_Signal, signal.m_eID, signal.m_pKey);
    int iType;
    loader.readBoolParamValue(source.FmtAOn, kSFmtAOn);
    loader.readBoolParamValue(source.FmtSOn, kSFmtSOn, "SFmtFOn");
    if (!loader.readIntValue(iType, "SFmtTyp"))
        return false;
    for (int k = 0; k < 4; ++k)
        loader.readPathParamValue(source.FmtSS[k], kSFmtSS1 + k, "SFmtPh" + std::to_string(k + 1));
    return true;
}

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
    if (text.hasSince(75))
        text.ofSources(kSAEfxRot, preset, &SourceSettings::EfxRot); // each source has those of all
    text.line(kAdPhLk, source.AdPhLk);
}

// --- Groups of zones

namespace {
struct StartValues
{
    int m_iType = kStartAlways, m_iOp = kStartAnd, m_iPosition = 0, m_iFrom = 0, m_iTo = 0, m_iController = 0;
    float m_fFrom = 0.0f, m_fTo = 0.0f;
};
}

static void StartLines(SectionLines& text, StartValues& values)
{
    text.lineIfThere(kStType, values.m_iType); // of a kind that isn't known, nothing becomes
    text.line(kStLgcOp, values.m_iOp);
    switch (values.m_iType) {
    case kStartRoundRobin: text.line(kStRRPos, values.m_iPosition); break;
    case kStartKeyswitch:
        text.line(kStKSFrom, values.m_iFrom);
        text.line(kStKSTo, values.m_iTo);
        break;
    case kStartController:
        text.line(kStCtlID, values.m_iController);
        text.line(kStCtlFrm, values.m_fFrom);
        text.line(kStCtlTo, values.m_fTo);
        break;
    default: break;
    }
}

static StartValues ValuesOf(KAZoneGroup const& group, int iStart)
{
    const std::shared_ptr<KAZoneStartInterface> pStart = group.getStart(iStart);
    StartValues values;
    values.m_iType = pStart->getType();
    values.m_iOp = group.getLogicOp(iStart);
    if (values.m_iType == kStartRoundRobin)
        values.m_iPosition = static_cast<KAZoneStartRoundRobin const&>(*pStart).getPosition();
    else if (values.m_iType == kStartKeyswitch) {
        auto const& start = static_cast<KAZoneStartKeyswitch const&>(*pStart);
        values.m_iFrom = start.m_iFrom;
        values.m_iTo = start.m_iTo;
    } else if (values.m_iType == kStartController) {
        auto const& start = static_cast<KAZoneStartController const&>(*pStart);
        values.m_iController = start.m_eController;
        values.m_fFrom = start.m_fFrom;
        values.m_fTo = start.m_fTo;
    }
    return values;
}

// Each source has its own round robin and its own key switches
static void AddStart(QuasarPreset& preset, int iSource, KAZoneGroup& group, StartValues const& values)
{
    std::shared_ptr<KAZoneStartInterface> pStart;
    auto const& pRoundRobin = preset.roundRobinManagers[iSource];
    if (values.m_iType == kStartAlways)
        pStart = std::make_shared<KAZoneStartAlways>();
    else if (values.m_iType == kStartRoundRobin && pRoundRobin)
        pStart = std::make_shared<KAZoneStartRoundRobin>(pRoundRobin, std::clamp(values.m_iPosition, 0, kMaxZones));
    else if (values.m_iType == kStartRandomRoundRobin && pRoundRobin)
        pStart = std::make_shared<KAZoneStartRandomRoundRobin>(pRoundRobin);
    else if (values.m_iType == kStartKeyswitch)
        pStart = std::make_shared<KAZoneStartKeyswitch>(preset.keyswitchManagers[iSource],
                                                        std::clamp(values.m_iFrom, 0, kLastNoteKeyswitch),
                                                        std::clamp(values.m_iTo, 0, kLastNoteKeyswitch));
    else if (values.m_iType == kStartController)
        pStart = std::make_shared<KAZoneStartController>(
            preset.controllerManagers[iSource],
            KAZoneStartControllerID(std::clamp(values.m_iController, 0, kFirstMidiController + 127)), values.m_fFrom,
            values.m_fTo);
    if (pStart)
        group.addStart(pStart, KAZoneStartLogicOp(std::clamp(values.m_iOp, 0, int(kStartAndNot))));
}

std::shared_ptr<KAZoneGroup> copyGroupFor(QuasarPreset& preset, int iSource, KAZoneGroup const& group)
{
    const auto pCopy = std::make_shared<KAZoneGroup>(iSource);
    pCopy->clear();
    pCopy->m_sName = group.m_sName;
    pCopy->m_eTrigger = group.m_eTrigger;
    pCopy->m_fFadeTime = group.m_fFadeTime;
    pCopy->m_iPolyphony = group.m_iPolyphony;
    for (int i = 0; i < group.getNumStarts(); ++i)
        AddStart(preset, iSource, *pCopy, ValuesOf(group, i));
    return pCopy;
}

static void GroupLines(SectionLines& text, KAZoneGroup& group, int& iStarts)
{
    int iTrigger = text.isLoading() ? int(kTriggerNoteStart) : group.m_eTrigger;
    if (text.hadBefore(84))
        group.m_sName.clear();
    else
        text.line(kGpName, group.m_sName);
    text.lineIfThere(kGpTrig, iTrigger); // without one it would never start
    if (text.isLoading())
        group.m_eTrigger = KAZoneTrigger(iTrigger & 15);
    text.line(kGpFadTim, group.m_fFadeTime);
    text.line(kGpPoly, group.m_iPolyphony);
    text.line(kStNum, iStarts);
}

bool QuasarPreset::saveGroup(QuasarSaveManager& saver, std::shared_ptr<KAZoneGroup> const& pGroup)
{
    const std::lock_guard lock(m_GroupMutex);
    SectionLines text(saver, false);
    int iStarts = pGroup->getNumStarts();
    GroupLines(text, *pGroup, iStarts);
    for (int i = 0; i < iStarts; ++i) {
        StartValues values = ValuesOf(*pGroup, i);
        StartLines(text, values);
    }
    return true;
}

// Counts may say anything: what has no line doesn't exist
static size_t LineOf(QuasarLoadManager const& loader) { return loader.getText().getLineNumber(); }

bool QuasarPreset::loadGroup(QuasarLoadManager& loader, int iSource, KAZoneGroup& group)
{
    const size_t uFirst = LineOf(loader);
    SectionLines text(loader);
    int iStarts = 0;
    group.clear();
    GroupLines(text, group, iStarts);
    for (int i = 0; i < std::min(iStarts, kMaxZones); ++i) {
        const size_t uStart = LineOf(loader);
        StartValues values;
        StartLines(text, values);
        if (LineOf(loader) == uStart)
            break;
        AddStart(*this, iSource, group, values);
    }
    return LineOf(loader) != uFirst;
}

void loadGroups(QuasarLoadManager& loader, int iSource)
{
    QuasarPreset& preset = loader.getPreset();
    int iGroups = 0;
    loader.readIntParamValue(iGroups, kGpNum);
    for (int i = 0; i < std::min(iGroups, kMaxZones); ++i) {
        const auto pGroup = std::make_shared<KAZoneGroup>(iSource);
        if (!preset.loadGroup(loader, iSource, *pGroup))
            break;
        preset.addGroup(iSource, pGroup);
    }
}

// --- Saving

static std::string SampleReference(QuasarSaveManager& saver, int iSource)
{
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
    if (saver.getCategoryDir() == "Drums" && iSource == 0)
        saver.addValidationWarning("Drum category detected", true);
    return saver.getCategoryDir() == "Bass" ? 48 : saver.getCategoryDir() == "Drums" ? 36 : 66;
}

static void GroupsAndZones(SectionLines& text, QuasarPreset& preset, int iSource)
{
    QuasarSaveManager& saver = *text.saver();
    std::vector<std::shared_ptr<QuasarZone>> vZones;
    std::vector<int> vIndices;
    for (auto const& pZone : preset.sourceZones[iSource]) {
        vIndices.push_back(int(vZones.size()));
        vZones.push_back(std::static_pointer_cast<QuasarZone>(pZone));
    }
    const bool bReduced = saver.getZPMMode() == 2 &&
                          saver.filterSourceZonesForZPM(iSource, NoteOfCategory(saver, iSource), vZones, vIndices);
    saver.saveIntParamValue(kZnNum, int(vZones.size()));
    const std::vector<std::shared_ptr<KAZoneGroup>> vGroups =
        bReduced ? std::vector{ preset.getDefaultGroup(iSource) } : preset.sourceGroups[iSource];
    saver.saveIntParamValue(kGpNum, int(vGroups.size()));
    for (auto const& pGroup : vGroups)
        preset.saveGroup(saver, pGroup);
    for (size_t i = 0; i < vZones.size(); ++i)
        saveZone(saver, *vZones[i], iSource, vIndices[i]);
}

bool QuasarPreset::saveSource(int iSource, QuasarSaveManager& saver, bool bModulation)
{
    SourceSettings& source = sources[iSource];
    SectionLines text(saver, bModulation);
    text.section(kSectionSource);
    // While one source is alone, the others are off only for the moment
    const bool bSolo = std::any_of(std::begin(sources), std::end(sources), [](auto const& each) { return each.Solo; });
    bool bOn = bSolo ? m_aOnBeforeSolo[iSource] != 0 : source.On, bOldFilters = true;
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

    bool bAll = true;
    for (int z = 0; z < numZones[iSource]; ++z)
        bAll &= saveZoneAudio(saver, iSource, z);
    GroupsAndZones(text, *this, iSource);
    return bAll;
}

// --- Loading

static void LoadShapes(QuasarPreset& preset, int iSource, int iVersion)
{
    SourceSettings& source = preset.sources[iSource];
    const bool bOldGain = preset.LegAdGai; // only another shape of the user's would end that
    preset.loadAdditiveShape(iSource, source.AdShpe);
    preset.LegAdGai = bOldGain;
    if (iVersion >= 126 && source.AdAmpS.find("Fmt ") != std::string::npos)
        preset.loadAdditiveAmpOption(iSource, source.AdAmpS);
    source.AdShMd |= !source.additiveShapeIsSine || source.AdSym.m_uNumModulators > 0;
    preset.loadVAShape(iSource, source.VAShpe);
    preset.loadNoiseShape(iSource, source.NsShpe);
    if (!preset.loadSpectralAmpOption(iSource, source.SpAmpS))
        source.SpAmpS.clear();
    preset.loadGranularWindow(iSource, source.GrWind);
    for (int k = 0; k < 4; ++k)
        preset.loadFormantShape(iSource, k, source.FmtSS[k]);
}

static void TellEngine(QuasarPreset& preset, int iSource)
{
    QuasarAudioInterface* pAudio = preset.getShellInterface()->getAudio();
    SourceSettings const& source = preset.sources[iSource];
    if (!pAudio || !source.On)
        return;
    const std::lock_guard lock(preset.m_Mutex);
    for (int i = 0; i < 3 && source.AdOn; ++i)
        pAudio->setAdditiveEffectType(iSource, i,
                                      source.AdEOn[i] ? AdditiveEffectType(source.AdEfT[i]) : kAdditiveNone);
    for (int i = 0; i < 2 && source.SpOn; ++i)
        pAudio->setSpectralEffectType(iSource, i, SpectralEffectType(source.SpEfT[i]));
}

QuasarLoadError QuasarPreset::loadSource(QuasarLoadManager& loader, int iSource, QuasarProgressBar* pBar, bool bLegacy)
{
    const FullLock lock(*this);
    const int iVersion = loader.getVersion();
    SourceSettings& source = sources[iSource];
    SectionLines text(loader);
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
    if (iVersion < 98)
        text.line(kSLoop, iOldLoop);
    if (iVersion >= 74)
        text.path(kSFile, source.File);
    SwitchLines(text, source, bOldFilters);
    LevelLines(text, source);
    if (!FormantLines(text, source))
        return kLoadBadText;
    LastLines(text, *this, source);
    text.lineIfThere(kZnNum, iZones);

    updateOldSourceValues(loader, iSource, bOldFilters);
    if (iVersion >= 110)
        loadGroups(loader, iSource);
    updateOldSourceElements(loader, iSource);

    iZones = std::clamp(iZones, 0, kMaxZones);
    std::vector<std::shared_ptr<KAZone>> vZones; // what was there before goes with it
    {
        const QuasarJobContext steps({ nullptr, pBar }, unsigned(iZones));
        for (int z = 0; z < iZones; ++z) {
            const std::shared_ptr<QuasarZone> pZone = readZone(loader, iSource, z, bLegacy);
            if (!pZone)
                return kLoadBadText;
            if (iVersion < 98)
                pZone->loopMode = std::clamp(iOldLoop, 0, int(kLoopStartLength));
            vZones.push_back(pZone);
            if (pBar)
                pBar->increment();
        }
    }
    replaceZones(iSource, vZones);
    LoadShapes(*this, iSource, iVersion);
    updateOldSourceShapes(loader, iSource);
    updateOldSourceEffects(loader, iSource);
    TellEngine(*this, iSource);
    return kLoadOK;
}
}
