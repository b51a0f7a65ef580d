/*
 * Switches sources between modes and effects and keeps their knobs in step with the parameters
 * behind them. getQuickQuasarSynthIDs finds these parameters from the effect held in quick, so old
 * values and modulation have to be saved before quick changes. changeSynthMode does that, then
 * either completes the change at once through postChangeSynthMode, or notes it in m_uStaleSources,
 * m_uChanged and m_uModeChanged, with one bit per source, and starts an analysis.
 * endSynthModeChanges completes what was noted. Values are kept in m_aStoredValues by knob, mode
 * and effect, but modulation in m_aSynthControls by knob alone.
 */
#include "platform/FileRef.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// How sources play the recording: as grains, as partials or as spectra, each with one effect. A source's four knobs
// stand for the parameters that matter for this effect
namespace QuasarSharedLib2 {

// Indexed with quick.SynthMode, so the order has to be that of the modes. The source number is
// added to the entry.
static constexpr int kEffectParams[] = { kQAS1SynthModeGran, kQAS1SynthModeAdd, kQAS1SynthModeSpec }; // by mode

// Formants need an analysis of their own
static bool NeedsFormants(int iMode, int iEffect)
{
    // The two formant synth effects don't count here, although they have formant knobs as well.
    return (iMode == kQuickAdditive && iEffect == kQuickAddFormant) ||
           (iMode == kQuickSpectral && iEffect == kQuickSpecFormant);
}

// The position in the result is the number of the knob, and kNoParam marks a knob without a
// parameter. Only the mode comes from the argument. The effect is the one that quick holds for
// that mode, so the answer changes as soon as SynthModeAdd or SynthModeSpec is written.
SampleQuasarPreset::SynthTargets SampleQuasarPreset::getQuickQuasarSynthIDs(int iSource, int iMode) const
{
    typedef SynthTargets T;
    constexpr T kGrains = { { kAGrSize, kAGrDens, kAGrRTim, kAGrRPan } };
    constexpr T kFormants = { { kAFmtASh, kAFmtAKT, kAFmtASi, kAFmtACe } };
    constexpr T kFormantSynth = { { kAFmtSSh, kAFmtSSi, kAFmtSCe, kAFmtSSe } };
    // Parameters of one kind lie side by side for the sources, so a step of kQuasarSources leads
    // to the next kind. With four sources, kAdEP + 2 * kStep for source 1 becomes kAAdEP1 + 9.
    constexpr int kAdEP = kAAdEP1, kStep = kQuasarSources;
    const auto targets = [&]() -> T {
        if (iMode == kQuickAdditive)
            switch (quick.SynthModeAdd[iSource]) {
            case kQuickHarmonic: return { { kAdEP + 2 * kStep, kAdEP + 3 * kStep, kAdEP + kStep, kAdEP } };
            case kQuickPulseSaw: return { { kAdEP, kAdEP + kStep, kAdEP + 2 * kStep, kAdEP + 3 * kStep } };
            case kQuickPartials: return { { kAdEP + 2 * kStep, kAAdSym, kAAdPVar, kAAdNOsc } };
            // The same four parameters as for kQuickPartials, with the first two exchanged.
            // Modulation is kept by knob, so between these two effects that of the first knob
            // moves from one parameter to the other.
            case kQuickPartialsLock: return { { kAAdSym, kAdEP + 2 * kStep, kAAdPVar, kAAdNOsc } };
            case kQuickAddFormant: return kFormants;
            case kQuickAddFormantSynth: return kFormantSynth;
            case kQuickBeating: return { { kAdEP + 4 * kStep, kAdEP + 5 * kStep, kAdEP + 6 * kStep, kNoParam } };
            case kQuickStretch:
            case kQuickShift: return { { kAdEP + 4 * kStep, kAdEP + 5 * kStep, kNoParam, kNoParam } };
            default: return { { kAdEP + 8 * kStep, kAdEP + 9 * kStep, kAdEP + 10 * kStep, kAdEP + 11 * kStep } };
            }
        if (iMode == kQuickSpectral)
            switch (quick.SynthModeSpec[iSource]) {
            case kQuickSpecFormant: return kFormants;
            case kQuickSpecFormantSynth: return kFormantSynth;
            case kQuickLowHighCut:
            case kQuickNoise: return { { kASpHp, kASpLp, kNoParam, kNoParam } };
            default: return { { kASpEP1, kASpEP1 + kStep, kASpEP1 + 2 * kStep, kASpEP1 + 3 * kStep } };
            }
        return kGrains;
    }();
    SynthTargets result;
    // kNoParam must stay as it is: with the source number added, the callers' comparisons would no
    // longer recognise it.
    for (int k = 0; k < 4; ++k)
        result.ids[k] = targets.ids[k] == kNoParam ? int(kNoParam) : targets.ids[k] + iSource;
    return result;
}

// Changing modes

void SampleQuasarPreset::changeSynthMode(QuickSynthMode eMode, int iEffect, int iSource)
{
    // An iSource of -1 means the sources that the loop below picks, and an iEffect of -1 keeps the
    // effect that a source last had in this mode.
    if (iSource < -1 || iSource >= kQuasarSources || eMode < 0 || eMode > kQuickSpectral)
        return;
    // A reference to the array in quick, not a copy, so writing to aEffects[s] below changes the
    // setting itself.
    TShared<int>(&aEffects)[kQuasarSources] = eMode == kQuickAdditive   ? quick.SynthModeAdd
                                              : eMode == kQuickSpectral ? quick.SynthModeSpec
                                                                        : quick.SynthModeGran;
    // Bit s stands for source s, so sources 0 and 2 together give 5. uChanged has mode and effect
    // changes, uModeChanged only those of the mode, and uAnalyse those for which the recording has
    // to be analysed again.
    unsigned uChanged = 0, uModeChanged = 0, uAnalyse = 0;
    for (int s = 0; s < kQuasarSources; ++s) {
        const unsigned uBit = 1u << s;
        // Without a given source, those that are on and being edited change, and also those that
        // are off and still have their defaults.
        if (iSource == -1 ? !((sources[s].On && quick.Edit[s]) || sourceOffAndUnchangedFromDefault(s)) : s != iSource)
            continue;
        if (quick.SynthMode[s] != eMode) {
            uChanged |= uBit;
            uModeChanged |= uBit;
            uAnalyse |= uBit;
        } else if (iEffect != -1 && aEffects[s] != iEffect) {
            uChanged |= uBit;
            // Within a mode, only going to or from formants needs a new analysis: kQuickAddFormant
            // to kQuickBeating does, kQuickBeating to kQuickStretch doesn't.
            if (NeedsFormants(eMode, iEffect) != NeedsFormants(eMode, aEffects[s]))
                uAnalyse |= uBit;
        }
    }
    // Returns before the HistoryStep, so choosing what is already there makes none.
    if (!uChanged)
        return;
    const bool bLoading = isLoading();
    const HistoryStep step(*this);
    // A running analysis does for this change, too, unless a source needs another one
    const bool bAnalyse = !bLoading && (uAnalyse || (m_uStaleSources && !m_pImport));
    const std::shared_ptr<SampleImport> pUnfinished = bAnalyse ? finishPendingImport() : nullptr;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!(uChanged >> s & 1))
            continue;
        // Has to come before quick.SynthMode and aEffects change, because storedValue chooses the
        // place by them. Afterwards the old knobs' values would land in the entry of the new mode.
        if (!m_bRepeating && !bLoading) // otherwise the source is being replaced
            storeSynthModeValues(s);
        storeSynthControlModulationData(s, quick.SynthMode[s], false);
        quick.SynthMode[s] = eMode;
        if (iEffect != -1) {
            // Still goes by the old effect, whose parameters are to lose their modulation. Once
            // aEffects has the new one, getQuickQuasarSynthIDs no longer leads to them.
            clearSynthControlModulationData(s, eMode);
            aEffects[s] = iEffect;
            setSynthModeType(eMode, iEffect, s);
        }
        // The new knobs are there at once, so that changes during the analysis go to them
        recallSynthControlModulationData(s, eMode, -1);
        // Comes after setSynthModeType, which resets parameters such as AdSym and SpHp that may be
        // knobs of the new effect.
        setSynthModeValuesToPreviousOrDefault(s);
    }
    if (getParamIDFromSynthID(quick.SelectedParamID) != kNoParam)
        setCurrentCSFromQQSynthParam(quick.SelectedParamID);
    // Sources with a change that still waits for an analysis are left out, since
    // endSynthModeChanges will complete them. Unless settings are loading, uModeChanged is 0 here,
    // because a new mode also sets uAnalyse and so bAnalyse.
    if (!bAnalyse)
        return postChangeSynthMode(uChanged & ~m_uChanged, uModeChanged, false);
    // Added to what is already waiting, so that several changes made during one analysis are
    // completed together.
    m_uStaleSources |= uAnalyse;
    m_uChanged |= uChanged;
    m_uModeChanged |= uModeChanged;
    analyseStaleSources(pUnfinished);
}

// Takes only the given sources out of the masks: with m_uChanged at 6 and uSources at 2, source 1
// is completed and 4 remains for source 2. The bits are cleared first, so that those set during
// postChangeSynthMode aren't lost.
void SampleQuasarPreset::endSynthModeChanges(unsigned uSources)
{
    const unsigned uChanged = m_uChanged & uSources, uModeChanged = m_uModeChanged & uSources;
    m_uChanged &= ~uSources;
    m_uModeChanged &= ~uSources;
    if (uChanged)
        postChangeSynthMode(uChanged, uModeChanged, true);
}

// A mode that was chosen while the recording was missing has no sound, or that of the mode before
bool SampleQuasarPreset::lacksSoundOfMode(int iSource)
{
    // A source without a recording has nothing to analyse, so it doesn't count as lacking a sound.
    QuasarZone const* const pZone = findZone(*this, iSource, 0);
    if (!pZone || !pZone->audioAsset)
        return false;
    QuasarAudioLib2::QsaFile const* const pQsa = pZone->getQsa();
    const int iMode = quick.SynthMode[iSource];
    // An analysis as spectra also has one quiet partial. A pure tone has one partial, too, but no spectra
    const bool bSpectra = pQsa && pQsa->spectralData->getNumFrames() > 0;
    // Grains play the recording itself and want no analysis. One with 100 frames of spectra and a
    // single partial serves the spectral mode but not the additive one, while one with no frames
    // and a single partial serves the additive mode.
    const bool bThere = iMode == kQuickGranular   ? !pQsa
                        : iMode == kQuickAdditive ? pQsa && (!bSpectra || pQsa->additiveData->numPartials > 1)
                                                  : bSpectra;
    // The analysis needs the original file, so while that can't be found, the answer is false.
    return !bThere && CFileRef(getZoneSourceSampleFilename(iSource, 0).c_str()).IsFile();
}

// Settings that were saved while a new mode or effect still waited for its analysis, or for the recording, have the
// sound of the old one, or none. The rest of that change is made here
void SampleQuasarPreset::completeSynthModes()
{
    for (int s = 0; s < kQuasarSources; ++s) {
        SourceSettings const& source = sources[s];
        const bool aOn[] = { source.GrOn, source.AdOn, source.SpOn }; // by mode
        const int iMode = quick.SynthMode[s];
        if (iMode < kQuickGranular || iMode > kQuickSpectral)
            continue;
        // Sometimes no element is on, because partials that weren't there have been switched off. Sounds of the
        // synthesizer may have several on
        const auto iOn = std::count(aOn, aOn + 3, true);
        // The sound is only looked at if the mode's own element is the single one on, or if none
        // is on in additive mode. With two elements on, bLacks is false.
        const bool bLacks = (iOn ? iOn == 1 && aOn[iMode] : iMode == kQuickAdditive) && lacksSoundOfMode(s);
        if (!iOn && !bLacks)
            continue;
        // The mode that the source sounds like now. With only GrOn set and the spectral mode
        // chosen, this is 0, for grains. The search can't run past the end: if no element is on,
        // bLacks is true at this point.
        const int iSounds = aOn[iMode] || bLacks ? iMode : int(std::find(aOn, aOn + 3, true) - aOn);
        bool bFormants;
        analysisTypeForSource(s, bFormants);
        // Nothing is left to do if the right element plays and the formant analysis is on or off
        // as the effect wants it. Grains have no such choice.
        if (iSounds == iMode && !bLacks && (iMode == kQuickGranular || bFormants == source.FmtAOn))
            continue;
        const SynthTargets targets = getQuickQuasarSynthIDs(s);
        // Tells whether the modulation is already at the knobs of the chosen mode. If not, it is
        // fetched from the parameters of the mode that still sounds.
        const bool bOwn = std::any_of(std::begin(targets.ids), std::end(targets.ids),
                                      [this](int id) { return id != kNoParam && signalOf(id)->m_uNumModulators > 0; });
        storeSynthControlModulationData(s, bOwn ? iMode : iSounds, false); // earlier versions only had the old mode's
        recallSynthControlModulationData(s, iMode, -1);
        m_uChanged |= 1u << s;
        // Only a source whose own element is off needs its elements switched. For the others just
        // the effect is completed.
        m_uModeChanged |= unsigned(!aOn[iMode]) << s;
    }
    m_uStaleSources |= m_uChanged;
    if (m_uChanged)
        analyseStaleSources(nullptr);
}

// Completes a change of mode or effect, after the analysis if it needs one
void SampleQuasarPreset::postChangeSynthMode(unsigned uChanged, unsigned uModeChanged, bool bAnalysed)
{
    QuasarShellInterface& shell = *getShellInterface();
    if (bAnalysed)
        recalculateTempoBasedInfo();
    // The value stays the same. Setting it again is meant to renew the connections that belong to
    // the play mode.
    if (uModeChanged && !isLoading())
        set(kQAPlayMode, quick.PlayMode);
    int iFirst = -1;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (uModeChanged >> s & 1) {
            setSynthMode(QuickSynthMode(quick.SynthMode[s].Get()), s);
            notify(kQAS1SynthMode + s);
        }
        if (uChanged >> s & 1) {
            recallSynthControlModulationData(s, quick.SynthMode[s], -1);
            notify(kEffectParams[quick.SynthMode[s]] + s);
            iFirst = iFirst < 0 ? s : iFirst;
        }
    }
    if (!isLoading())
        assignMotionMSEGsToWaveformYTargets();
    updatePerformModulationCache();
    // There is one pitch lock control for all sources, so the first changed source decides.
    if (iFirst >= 0)
        enablePitchLockControl(isSoundPitched(iFirst));
    updateModulationIDsAndArcs();
    for (int s = 0; s < kQuasarSources; ++s)
        if (uChanged >> s & 1) {
            // The knob keeps its ID but now stands for another parameter. Knob 2 of source 1 is
            // kQAS1SynthModeParam1 + 9.
            for (int k = 0; k < 4 && !m_iQuiet; ++k)
                shell.broadcastParameterInfoChange(kQAS1SynthModeParam1 + (4 * k + s));
            // Needed once more, because setSynthMode above has reset some of these parameters
            // through setSynthModeType. The knobs are read from the parameters only after that, in
            // setAllQQValuesFromSynthParams.
            setSynthModeValuesToPreviousOrDefault(s);
        }
    if (getParamIDFromSynthID(quick.SelectedParamID) != kNoParam)
        setCurrentCSFromQQSynthParam(quick.SelectedParamID);
    setAllQQValuesFromSynthParams();
    buildTargetsToSourceMap();
}

// Switches on the element of the mode and switches off the other two. Without a recording all
// three go off, but the type of the effect is still set.
void SampleQuasarPreset::setSynthMode(QuickSynthMode eMode, int iSource)
{
    const bool bSound = !getZoneAudioFilename(iSource, 0).empty();
    set(kAAdOn + iSource, bSound && eMode == kQuickAdditive);
    set(kASpOn + iSource, bSound && eMode == kQuickSpectral);
    set(kAGrOn + iSource, bSound && eMode == kQuickGranular);
    if (eMode == kQuickAdditive) {
        set(kAAdMode + iSource, bSound);
        setSynthModeType(eMode, quick.SynthModeAdd[iSource], iSource);
    } else if (eMode == kQuickSpectral)
        setSynthModeType(eMode, quick.SynthModeSpec[iSource], iSource);
}

// Puts the mode's effect parameters back to neutral first and then switches on what the effect
// needs, so nothing of the effect before is left. For grains it does nothing.
void SampleQuasarPreset::setSynthModeType(QuickSynthMode eMode, int iEffect, int s)
{
    const auto setValue = [this](ControlSignal& signal, float fValue) {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        signal.m_fValue = fValue;
    };
    if (eMode == kQuickAdditive) {
        // Which of the three slots has the effect
        static constexpr struct
        {
            // The row is the number of the effect, so the rows have to keep the order of the
            // effects. A slot of -1 means that no slot is used.
            int slot;
            AdditiveEffectType type;
        } kEffects[kNumQuickAdditive] = {
            { 0, kAdditiveAmpHarmonic }, { 0, kAdditiveAmpVA },       { 0, kAdditiveAmpHarmonic },
            { 0, kAdditiveAmpHarmonic }, { -1, kAdditiveNone },       { -1, kAdditiveNone },
            { 1, kAdditiveDissBeating }, { 1, kAdditiveDissStretch }, { 1, kAdditiveDissShift },
            { 2, kAdditiveEffAutopan },  { 2, kAdditiveEffEq },       { 2, kAdditiveEffSpread },
        };
        set(kAAdPhLk + s, iEffect == kQuickPartialsLock);
        // Slots are four IDs apart, so slot 2 of source 1 is kAAdE1On + 9.
        for (int i = 0; i < 3; ++i)
            set(kAAdE1On + (4 * i + s), 0);
        set(kAFmtSOn + s, 0);
        // The same 0 and 1 are the fallback in setSynthModeValuesToPreviousOrDefault. Change both
        // together, or the value jumps when the knobs are applied.
        setValue(sources[s].AdPVar, iEffect == kQuickPartialsLock ? 0.0f : 1.0f);
        setValue(sources[s].AdSym, getParamDefaultFloat(kAAdSym + s)); // most effects have no knobs for these
        setValue(sources[s].AdNOsc, getParamDefaultFloat(kAAdNOsc + s));
        // An unknown effect ends here, with the neutral settings made and before the table is read
        // out of its range.
        if (iEffect < 0 || iEffect >= kNumQuickAdditive)
            return;
        const auto [iSlot, eType] = kEffects[iEffect];
        if (iSlot >= 0)
            set(kAAdE1On + (4 * iSlot + s), 1);
        // With a slot of -1 the comparison never holds, so all three types become kAdditiveNone.
        for (int i = 0; i < 3; ++i)
            set(kAAdEfT1 + (4 * i + s), i == iSlot ? eType : kAdditiveNone);
        if (iEffect == kQuickAddFormantSynth)
            set(kAFmtSOn + s, 1);
    } else if (eMode == kQuickSpectral) {
        // Indexed by effect, like the additive table. Effects with kSpectralNone work without the
        // effect slot, through the formants, the cuts or kASpMode.
        static constexpr SpectralEffectType kEffects[kNumQuickSpectral] = {
            kSpectralNone,      kSpectralNone,  kSpectralNone,        kSpectralBloom,
            kSpectralBlur,      kSpectralCloud, kSpectralFreqStretch, kSpectralGate,
            kSpectralMetallize, kSpectralNone,  kSpectralFreqStretch
        };
        set(kASpE1On + s, 0);
        set(kAFmtSOn + s, 0);
        set(kASpMode + s, 0);
        // Most effects have no knobs for these two, so what kQuickLowHighCut left here would go on
        // working unseen.
        setValue(sources[s].SpHp, 0.0f);
        setValue(sources[s].SpLp, 1.0f);
        if (iEffect < 0 || iEffect >= kNumQuickSpectral)
            return;
        if (iEffect == kQuickNoise || iEffect == kQuickNoiseStretch)
            set(kASpMode + s, 1);
        if (kEffects[iEffect] != kSpectralNone)
            set(kASpE1On + s, 1);
        set(kASpEfT1 + s, kEffects[iEffect]);
        if (iEffect == kQuickSpecFormantSynth)
            set(kAFmtSOn + s, 1);
    }
}

// Values come back with the mode they were set in

TShared<float>* SampleQuasarPreset::storedValue(int iSource, int iKnob)
{
    // Follows the present mode and effect of the source, so each effect remembers its own four
    // values. An effect outside the range is given the first or last entry, and an unknown mode
    // has none, which callers have to check.
    StoredValues& values = m_aStoredValues[iSource][iKnob];
    switch (quick.SynthMode[iSource]) {
    case kQuickGranular: return &values.granular;
    case kQuickAdditive:
        return &values.additive[std::clamp<int>(quick.SynthModeAdd[iSource], 0, kNumQuickAdditive - 1)];
    case kQuickSpectral:
        return &values.spectral[std::clamp<int>(quick.SynthModeSpec[iSource], 0, kNumQuickSpectral - 1)];
    default: return nullptr;
    }
}

// In these entries -1 means that nothing has been stored, and
// setSynthModeValuesToPreviousOrDefault then takes the default. So -1 can't be kept as a real
// value.
void SampleQuasarPreset::initStoredSynthModeValues(int iSource)
{
    for (StoredValues& values : m_aStoredValues[iSource]) {
        values.granular = -1.0f;
        std::fill(std::begin(values.additive), std::end(values.additive), -1.0f);
        std::fill(std::begin(values.spectral), std::end(values.spectral), -1.0f);
    }
}

void SampleQuasarPreset::storeSynthModeValue(int iSource, int iKnob, float fValue)
{
    if (TShared<float>* const p = storedValue(iSource, iKnob))
        *p = fValue;
}

void SampleQuasarPreset::storeSynthModeValues(int iSource)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource);
    for (int k = 0; k < 4; ++k)
        if (targets.ids[k] != kNoParam)
            storeSynthModeValue(iSource, k, getParamFloat(targets.ids[k], true));
}

void SampleQuasarPreset::setSynthModeValuesToPreviousOrDefault(int iSource)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource);
    m_bApplyingStoredValues = true;
    for (int k = 0; k < 4; ++k) {
        const int id = targets.ids[k];
        if (id == kNoParam)
            continue;
        TShared<float> const* const pStored = storedValue(iSource, k);
        float fValue = pStored ? pStored->Get() : -1.0f;
        // The default here depends on the effect: with nothing stored, kQuickPartialsLock gets 0
        // and other additive effects get 1, whatever the parameter table says.
        if (fValue == -1.0f && id == kAAdPVar + iSource && quick.SynthMode[iSource] == kQuickAdditive)
            fValue = quick.SynthModeAdd[iSource] == kQuickPartialsLock ? 0.0f : 1.0f;
        setFloat(id, fValue == -1.0f ? getParamDefaultFloat(QuasarParamID(id)) : fValue);
    }
    m_bApplyingStoredValues = false;
}

// Forgets the values of all modes and effects, but only the knobs of the present effect change
// now. The others start from their defaults when their effect is chosen.
void SampleQuasarPreset::setDefaultSynthParamsForSource(int iSource)
{
    initStoredSynthModeValues(iSource);
    setSynthModeValuesToPreviousOrDefault(iSource);
    setAllQQValuesFromSynthParams();
    for (int k = 0; k < 4; ++k)
        notify(kQAS1SynthModeParam1 + (4 * k + iSource));
}

void SampleQuasarPreset::setDefaultSynthParamsForCurrentSource()
{
    const HistoryStep step(*this);
    setDefaultSynthParamsForSource(getCurrentSource());
}

// Modulation stays with the knob when the mode changes: the sources' entries carry it over, the last is the clipboard

void SampleQuasarPreset::storeSynthControlModulationData(int iSource, int iMode, bool bToClipboard)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource, iMode);
    for (int k = 0; k < 4; ++k) {
        SynthControls& controls = m_aSynthControls[bToClipboard ? kSynthClipboard : iSource][k];
        // Remembered so that recallSynthControlModulationData can tell whether the selected
        // parameter was at this knob.
        controls.target = targets.ids[k];
        ControlSignal const* const pSignal = targets.ids[k] == kNoParam ? nullptr : signalOf(targets.ids[k]);
        if (!pSignal && !bToClipboard)
            continue; // its modulation comes back with an effect that has this knob
        // Only slots 0 to 4 travel with the knob. Clearing and recalling use the same five, so
        // higher slots keep their settings. On the clipboard, a knob without a parameter gets
        // empty slots, so that nothing from an earlier copy is left.
        for (int i = 0; i < 5; ++i)
            controls.slots[i] = pSignal ? StoredSlot{ pSignal->isSlotActive(i), pSignal->getSlotSelector(i),
                                                      pSignal->getSlotId(i), pSignal->getSlotDepth(i) }
                                        : StoredSlot();
    }
}

void SampleQuasarPreset::forgetSynthControls(int iSource)
{
    std::fill(std::begin(m_aSynthControls[iSource]), std::end(m_aSynthControls[iSource]), SynthControls());
}

void SampleQuasarPreset::clearSynthControlModulationData(int iSource, int iMode)
{
    for (int id : getQuickQuasarSynthIDs(iSource, iMode).ids)
        if (id != kNoParam)
            editSignal(signalOf(id), [this](ControlSignal& signal) {
                for (int i = 0; i < 5; ++i) {
                    signal.setSlotActive(i, false);
                    signal.setSlotSelector(i, kModNone);
                    signal.setSlotDepth(i, 0.0f);
                }
                routeHeightMotion(signal); // no height drives it any more
            });
}

// An iFrom of -1 takes the source's own entries. Otherwise it is the number of another source, or
// kSynthClipboard.
void SampleQuasarPreset::recallSynthControlModulationData(int iSource, int iMode, int iFrom)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource, iMode);
    for (int k = 0; k < 4; ++k) {
        const int id = targets.ids[k];
        if (id == kNoParam)
            continue;
        SynthControls const& controls = m_aSynthControls[iFrom == -1 ? iSource : iFrom][k];
        editSignal(signalOf(id), [&](ControlSignal& signal) {
            for (int i = 0; i < 5; ++i) {
                StoredSlot const& slot = controls.slots[i];
                signal.setSlotActive(i, slot.active);
                // A slot that was off is only switched off here. Its selector, ID and depth stay
                // as they are in the signal.
                if (!slot.active)
                    continue;
                signal.setSlotSelector(i, slot.type);
                signal.setSlotId(i, slot.sourceIn(iSource));
                signal.setSlotDepth(i, slot.depth);
            }
        });
        // Compares with the entry of iSource even if the slots come from elsewhere, because the
        // selection refers to what this source had. Going from grains to kQuickPartialsLock, a
        // selected kAGrSize + iSource becomes kAAdSym + iSource.
        if (quick.SelectedParamID == m_aSynthControls[iSource][k].target)
            setAndNotify(kQASelectedParamID, id);
    }
}

void SampleQuasarPreset::copySynthControlValuesAndModulation(int iSource, int iMode, bool bToClipboard)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource, iMode);
    for (int k = 0; k < 4; ++k)
        if (targets.ids[k] != kNoParam)
            m_aSynthControls[bToClipboard ? kSynthClipboard : iSource][k].value = getParamFloat(targets.ids[k], true);
    storeSynthControlModulationData(iSource, iMode, bToClipboard);
}

// The source must already have the mode and effect that were copied, since values are matched by
// knob number alone. Callers therefore use changeSynthMode first.
void SampleQuasarPreset::pasteSynthControlValuesAndModulation(int iSource, int iMode, int iFrom)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(iSource, iMode);
    for (int k = 0; k < 4; ++k)
        if (targets.ids[k] != kNoParam) {
            setFloat(targets.ids[k], m_aSynthControls[iFrom][k].value);
            notify(targets.ids[k]);
            // Also kept as the stored value. Otherwise postChangeSynthMode, which may run later
            // when an analysis is done, would put back an older value or the default.
            storeSynthModeValue(iSource, k, m_aSynthControls[iFrom][k].value);
        }
    recallSynthControlModulationData(iSource, iMode, iFrom);
    updatePerformModulationCache();
}

// Knobs, and the parameters that they stand for

void SampleQuasarPreset::setQQValueFromSynthParam(int iSource, int iKnob)
{
    // A knob without a parameter keeps the value it last showed.
    const int id = getQuickQuasarSynthIDs(iSource).ids[iKnob];
    if (id == kNoParam)
        return;
    quick.SynthModeParam[iSource][iKnob] = getParamFloat(id, true);
    notify(kQAS1SynthModeParam1 + (4 * iKnob + iSource));
}

// The opposite direction of setQQValueFromSynthParam: here the knob is what counts and the
// parameter follows.
void SampleQuasarPreset::setSynthParamFromQQValue(int iSource, int iKnob)
{
    if (const int id = getQuickQuasarSynthIDs(iSource).ids[iKnob]; id != kNoParam)
        setFloat(id, quick.SynthModeParam[iSource][iKnob]);
}

void SampleQuasarPreset::setAllQQValuesFromSynthParams()
{
    for (int s = 0; s < kQuasarSources; ++s)
        for (int k = 0; k < 4; ++k)
            setQQValueFromSynthParam(s, k);
}

void SampleQuasarPreset::setAllSynthParamsFromQQValue()
{
    for (int s = 0; s < kQuasarSources; ++s)
        for (int k = 0; k < 4; ++k)
            setSynthParamFromQQValue(s, k);
}

int SampleQuasarPreset::mapQuasarFilterToQuickQuasar(QuasarParamID idType, QuasarParamID idQuick)
{
    const int iType = getParamInt(idType, true);
    // A negative position means that the quick list has no such filter. The quick setting then
    // stays as it was, and the type is returned all the same.
    if (const int iPosition = quickFilterPosition(iType); iPosition >= 0)
        storeQuick(idQuick, iPosition);
    return iType;
}

} // namespace QuasarSharedLib2
