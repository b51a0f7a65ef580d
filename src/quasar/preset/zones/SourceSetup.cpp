// Resets sources, and prepares them for imports and editors
#include "quasar/ShellInterface.h"
#include "quasar/ElementModes.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/preset/text/ShapeData.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <cmath>

namespace QuasarSharedLib2 {

// Puts a source back to its defaults: parameters first, then groups, then zones. bWholePreset is
// handed on to clearZones and also updates the legacy settings at the end; without bDefaultGroup,
// clearZones gets a null group.
void QuasarPreset::clearSource(int iSource, bool bWholePreset, bool bDefaultGroup, bool bClearGroups)
{
    const FullLock lock(*this);
    ++m_auSounds[iSource];
    // The ids listed are those of source 0. Adding iSource gives the same parameter of another
    // source, so kAPan + 2 belongs to the third; this needs the ids of the sources to be
    // consecutive.
    const auto reset = [&](std::initializer_list<QuasarParamID> ids) {
        for (QuasarParamID id : ids)
            setParamToDefault(id + iSource);
    };
    // Written directly, since setSpectralEffectType would also set values of other sources in a
    // morph.
    for (TShared<int>& iType : sources[iSource].SpEfT)
        iType = kSpectralNone;
    reset({ kAFile,   kAOn,     kAAmp,    kAPan,    kATunCrs, kATunFin, kAPos,    kAStrtch, kAFilMix,
            kAAdVol,  kAAdSym,  kAAdPVar, kAAdNOsc, kAAdPtch, kAAdAmp,  kAAdPan,  kAAdDet,  kAVAVol,
            kAVASym,  kAVAPhas, kAVANOsc, kAVAUnis, kAVASync, kANsVol,  kANsTun,  kANsHp,   kANsLp,
            kASpVol,  kASpAmp,  kASpHp,   kASpLp,   kASpEP1,  kASpEP2,  kASpEP3,  kASpEP4,  kASpEP5,
            kASpEP6,  kASpEP7,  kASpEP8,  kASampVl, kAGrVol,  kAGrSize, kAGrDens, kAGrRTim, kAGrRPan,
            kAGrTaps, kAGrSpac, kAGrStOf, kAF1Cut,  kAF1Res,  kAF1Drv,  kAF2Cut,  kAF2Res,  kAF2Drv,
            kAF3Cut,  kAF3Res,  kAF3Drv,  kAPCorAm, kAPCorSp, kAIntKSw, kAWait,   kAEnd,    kASSTempo,
            kAKeyTrk, kAMorph,  kAStereo, kAFmtASh, kAFmtASi, kAFmtASm, kAFmtSSh, kAFmtSSi, kAFmtSCe,
            kAFmtSSe, kAFmtAKT, kAFmtACe, kAFmtAOn, kAFmtSOn, kAFmtSS1, kAFmtSS2, kAFmtSS3, kAFmtSS4 });
    clearAdditive(iSource);
    initVATables(iSource);
    reset({ kAVAOn,   kANsOn,   kANsShpe, kAVAShpe, kAVAWideUnison, kASpOn,   kASpMode,  kASpKtrk,
            kASpE1On, kASpE2On, kASpAmpS, kAGrOn,   kAGrMode,       kAGrWind, kAGrSRev,  kAFiPar,
            kAF1On,   kAF2On,   kAF3On,   kAF1Type, kAF2Type,       kAF3Type, kAF1Ver,   kAF2Ver,
            kAF3Ver,  kAF1Fat,  kAF2Fat,  kAF3Fat,  kAPCorMd,       kAPCorOn, kSAEfxRot, kS1LegacySpectralNoiseGain });
    sources[iSource].grainsFollowWave = false;
    // Has to come after the resets above. It takes the first value of each spectral slot from the
    // present SpEP, and it replaces the given values that clearAdditive stored through
    // setAdditiveEffectType. With false, no slot is marked as set, so joinMorphedEffects may fill
    // them later.
    findGivenEffects(iSource, false);

    if (bClearGroups)
        clearGroups(iSource);
    // The default group is looked up only now, after clearGroups may have changed the groups.
    clearZones(iSource, bDefaultGroup ? getDefaultGroup(iSource) : nullptr, bWholePreset);
    if (bWholePreset) {
        updateSpectralLegacyFlags();
        updateLegacyNoiseVolume();
    }
}

void QuasarPreset::clearAdditive(int iSource)
{
    // setAdditiveEffectType locks m_Mutex again on this thread, so the mutex must be recursive.
    const std::lock_guard lock(m_Mutex);
    for (QuasarParamID id : { kAAdOn, kAAdShMd, kAAdMode, kAAdNOsc, kAAdShpe })
        setParamToDefault(id + iSource);
    // Otherwise the old sound's curve would shape the new one
    m_pShapes->m_aSources[iSource].m_pAdditiveCurve = nullptr;
    sources[iSource].AdAmpS = getParameterInfoRecord(kAAdAmpS)->defaultValue.m_p;
    // True skips the followers: their effect values, and what counts as never set in other
    // sources, stay as they are.
    setAdditiveEffectType(iSource, 0, kAdditiveAmpVA, true);
    setAdditiveEffectType(iSource, 1, kAdditiveNone, true);
    setAdditiveEffectType(iSource, 2, kAdditiveNone, true);
    for (QuasarParamID id : { kAAdE1On, kAAdE2On, kAAdE3On, kAAdPhLk })
        setParamToDefault(id + iSource);
}

// Leaves the source one zone, which will be drawn by hand
static void StartDrawing(QuasarPreset& preset, int iSource)
{
    // The zone must exist before findZone is asked for it, as the result is used without a null
    // check. The current zone then goes to 0, because an earlier choice such as 5 would lie past
    // the only zone left.
    preset.setNumZones(iSource, 1, true);
    findZone(preset, iSource, 0)->setupZoneForEditorData();
    preset.currentZones[iSource] = 0;
    preset.sources[iSource].File.clear();
}

// Returns false if the source keeps an analysis it already had, and true if drawing starts afresh
// or bKeepZones left the zones unexamined. bKeepParams protects the switches and levels, but not
// the number of partials, which is still handled below. bSwitchOn has no effect together with
// bKeepParams.
bool QuasarPreset::initAdditiveForSource(int iSource, int iPartials, bool bRaiseOnly, bool bForceRaise, bool,
                                         bool bKeepParams, bool bKeepZones, bool bSwitchOn)
{
    const EditLock lock(*this);
    ensureAtLeastOneZone(iSource);
    const auto setFloat = [&](QuasarParamID id, float f) { setParamFloat(id + iSource, f, true, kSourceLibrary); };
    const auto setInt = [&](QuasarParamID id, int i) { setParamInt(id + iSource, i, true, kSourceLibrary); };
    if (!bKeepParams) {
        if (bSwitchOn) {
            setInt(kAOn, 1);
            setFloat(kAAdSym, 0.5f);
        }
        setInt(kAAdOn, 1);
        setInt(kAGrOn, 0);
        setInt(kAVAOn, 0);
        setFloat(kAAdVol, 0.7943f);
        setFloat(kAAdPVar, 1.0f);
        setInt(kAAdMode, 1);
        const int iMaster = getMasterAdditiveSource(iSource);
        if (iMaster == iSource) {
            setParamString(kAAdShpe + iSource, "Quasar/Libraries/WaveOsc/Basic/Sine.raw", true, kSourceLibrary);
            setInt(kAAdShMd, 0);
            // Choosing an effect resets its four values even if the type stays the same, so the
            // call is left out where it would only lose the user's values.
            if (sources[iSource].AdEfT[0] != kAdditiveAmpHarmonic)
                setAdditiveEffectType(iSource, 0, kAdditiveAmpHarmonic, false);
        } else {
            setParamString(kAAdShpe + iSource, sources[iMaster].AdShpe, false, kSourceLibrary);
            sources[iSource].AdShMd = sources[iMaster].AdShMd;
            // The source's own effect is only heard when it plays alone
            setAdditiveEffectType(iSource, 0, AdditiveEffectType(sources[iMaster].AdEfT[0].Get()), true);
        }
    }

    const QuasarParamID eNumber = kAAdNOsc + iSource;
    const float fNumber = convertNumPartialsToParam(iPartials);
    // With bRaiseOnly, a request for 130 partials lifts a source that has 1, but one with 40 only
    // if bForceRaise is set. A source with 200 keeps them either way.
    const bool bRaise =
        iPartials >= 1 && (bForceRaise || getParamInt(eNumber, true) < 2) && getParamFloat(eNumber, true) < fNumber;
    if (!bRaiseOnly || bRaise)
        setFloat(kAAdNOsc, fNumber);

    if (bKeepZones)
        return true;
    // Zone 0 speaks for all zones here. If it lacks a file name or an analysis, every zone is
    // replaced by a single one to draw in.
    if (getZoneAudioFilename(iSource, 0).empty() || !qsaOf(iSource, 0)) {
        StartDrawing(*this, iSource);
        return true;
    }
    if (getZoneName(iSource, 0).empty())
        forEachZone(*this, iSource, [](QuasarZone& zone) { zone.setEditorData(); });
    return false;
}

bool QuasarPreset::initSpectralForSource(int iSource, bool, bool bKeepParams, bool bLowerVolume, bool bKeepZones,
                                         bool bSwitchOn)
{
    const EditLock lock(*this);
    ensureAtLeastOneZone(iSource);
    if (!bKeepParams) {
        if (bSwitchOn) {
            setParamInt(kAOn + iSource, 1, true, kSourceLibrary);
            setParamInt(kASpMode + iSource, 0, false, kSourceLibrary);
            setParamFloat(kASpHp + iSource, 0.0f, true, kSourceLibrary);
            setParamFloat(kASpLp + iSource, 1.0f, true, kSourceLibrary);
        }
        // Additive synthesis isn't switched off here, which lets initSourceForAnalysisType combine
        // it with spectra.
        for (QuasarParamID id : { kASpOn, kAGrOn, kAVAOn })
            setParamInt(id + iSource, id == kASpOn, false, kSourceLibrary);
        setParamFloat(kASpVol + iSource, bLowerVolume ? 0.7937005f : 0.7943f, true, kSourceLibrary);
    }
    if (bKeepZones)
        return true;
    // Unlike in initAdditiveForSource, an analysis without a file name is enough to keep the
    // zones.
    if (!qsaOf(iSource, 0)) {
        StartDrawing(*this, iSource);
        return true;
    }
    if (getZoneName(iSource, 0).empty())
        forEachZone(*this, iSource, [](QuasarZone& zone) {
            zone.setEditorData();
            // Must precede getQsa: a loaded or shared analysis is replaced by a copy, and a
            // pointer fetched earlier would lead to the one that other zones may use.
            zone.setDirtyQsa(true);
            if (QuasarZone::QsaFile* pQsa = zone.getQsa())
                pQsa->spectralData->analysisFileFlag = false;
        });
    return false;
}

static float Louder(float fVolume, float fDecibels) // on the cubic scale of levels
{
    // A level is the cube of the volume, hence 60 instead of 20. 0.7943 is about -6 dB; 1.5 dB
    // more gives about 0.841. Zero has no logarithm and is put at -137.5 dB.
    const float f = fVolume > 0.0f ? 60.0f * std::log10(fVolume) + fDecibels : -137.5f;
    // Values just below 0 dB become exactly 1, which hides rounding. There is no upper limit: 1
    // raised by 1.5 dB gives about 1.059.
    return f < -138.0f ? 0.0f : f > -0.001f && f <= 0.0f ? 1.0f : std::cbrt(std::pow(10.0f, f / 20.0f));
}

void QuasarPreset::initSourceForAnalysisType(TImportAnalysisType eType, bool bFormants, int iSource,
                                             bool bBoostSpectral, bool bFreshSource)
{
    const EditLock lock(*this);
    const auto set = [&](QuasarParamID id, int i) { setParamInt(id + iSource, i, false, kSourceLibrary); };
    // All three go off first, because the init functions below leave some of them alone:
    // initAdditiveForSource, for one, doesn't touch kASpOn, and old spectra would go on sounding.
    for (QuasarParamID id : { kAAdOn, kASpOn, kAGrOn })
        set(id, 0);
    switch (eType) {
    case kImportSpectral:
        initSpectralForSource(iSource, false, false, false, true, bFreshSource);
        // initSpectralForSource has just set the volume to a fixed value, so repeated imports
        // don't add up their boosts.
        if (bBoostSpectral)
            setParamFloat(kASpVol + iSource, Louder(getParamFloat(kASpVol + iSource, true), 1.5f), true,
                          kSourceLibrary);
        break;
    case kImportGranular:
    case kImportSampler:
        if (sources[iSource].AdMode == kAdditiveResynthesis)
            clearAdditive(iSource);
        set(kAGrOn, 1);
        set(kAGrMode, eType == kImportSampler);
        break;
    case kImportAdditive:
    case kImportAdditiveSpectral:
        // A source that isn't fresh asks for the number it already has, so its partials stay as
        // they are.
        initAdditiveForSource(iSource, bFreshSource ? 130 : getParamInt(kAAdNOsc + iSource, true), true, true, false,
                              false, true, bFreshSource);
        if (eType == kImportAdditiveSpectral) {
            // kASpMode is set after this call, which puts it to 0 for a fresh source.
            initSpectralForSource(iSource, false, false, false, true, bFreshSource);
            set(kASpMode, 1);
        }
        break;
    default: break;
    }
    set(kAFmtAOn, bFormants);
    setParamInt(kAVAOn + iSource, 0, true, kSourceLibrary);
    setParamInt(kANsOn + iSource, 0, true, kSourceLibrary);
}

// Reads back from the switches what initSourceForAnalysisType has set. Grains are tested first and
// win over additive synthesis, and whatever matches nothing else counts as spectral, even with
// kASpOn off.
TImportAnalysisType QuasarPreset::analysisTypeForSource(int iSource, bool& bFormants)
{
    const auto get = [&](QuasarParamID id) { return getParamInt(id + iSource, false); };
    bFormants = get(kAFmtAOn) != 0;
    const bool bAdditive = get(kAAdOn) && get(kAAdMode) == 1;
    if (get(kAGrOn))
        return get(kAGrMode) ? kImportSampler : kImportGranular;
    if (bAdditive)
        return get(kASpOn) ? kImportAdditiveSpectral : kImportAdditive;
    return kImportSpectral;
}

} // namespace QuasarSharedLib2
