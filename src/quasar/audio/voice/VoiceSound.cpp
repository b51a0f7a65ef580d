/*
 * Asks the preset once per block for what voices need, and keeps the answers in VoiceSound. Read
 * is the way in: it takes the sources, then the controls of the whole voice and the main filters,
 * and derives shortcuts such as m_bPlain and m_bCentred from them. The modulators of these
 * controls gather in m_Use, which has to be complete before envelopes and controllers are looked
 * up in it. Several fields still hold the last block's state when Read begins, and fades and old
 * routings come from comparing the two, so a second call within a block would lose them.
 */
#include "quasar/audio/voice/VoiceSound.h"
#include "quasar/ElementModes.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/sources/additive/PartialOscillators.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/voice/BlockGains.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace QuasarAudioLib2 {

// Parameters of source A; those of B to D follow each
static constexpr QuasarParamID kSourceParams[kNumSourceControls] = {
    kAAmp,    kAPan,    kATunCrs, kATunFin, kAFilMix, kAWait,   kAPos,    kAStrtch, kAEnd,    kAAdPVar, kAPCorAm,
    kAPCorSp, kAVAVol,  kAVANOsc, kAVAUnis, kAVASym,  kAVASync, kAVAPhas, kANsVol,  kANsTun,  kANsLp,   kANsHp,
    kASpVol,  kASpAmp,  kASpHp,   kASpLp,   kASpEP1,  kASpEP2,  kASpEP3,  kASpEP4,  kASpEP5,  kASpEP6,  kASpEP7,
    kASpEP8,  kAGrVol,  kAGrSize, kAGrDens, kAGrRTim, kAGrRPan, kAGrTaps, kAGrSpac, kAGrStOf, kASampVl, kAAdVol,
    kAAdNOsc, kAAdSym,  kAAdAmp,  kAAdEP1,  kAAdEP2,  kAAdEP3,  kAAdEP4,  kAAdEP5,  kAAdEP6,  kAAdEP7,  kAAdEP8,
    kAAdEP9,  kAAdEP10, kAAdEP11, kAAdEP12, kAFmtASh, kAFmtASi, kAFmtACe, kAFmtAKT, kAFmtASm, kAFmtSSh, kAFmtSSi,
    kAFmtSCe, kAFmtSSe, kAF1Cut,  kAF1Res,  kAF1Drv,  kAF2Cut,  kAF2Res,  kAF2Drv,  kAF3Cut,  kAF3Res,  kAF3Drv,
};
// Has the order of VoiceControl, since one index serves both: kMainFilterCutoff is 19, and so is
// the place of kF1Cut. Leaving one out would shift those after it and put a zero at the end,
// without an error.
static constexpr QuasarParamID kVoiceParams[kNumVoiceControls] = {
    kAmp,      kPan,      kTuneCrs, kTuneFine, kFSerMix,  kF1FxMix,  kF2FxMix,  kMorAllX,  kMorAllY,
    kMorTimeX, kMorTimeY, kMorAddX, kMorAddY,  kMorSpecX, kMorSpecY, kMorFiltX, kMorFiltY, kMorPtchX,
    kMorPtchY, kF1Cut,    kF1Res,   kF1Drive,  kF2Cut,    kF2Res,    kF2Drive,
};

NoiseTable VoiceSound::ReadNoise(QuasarPresetInterface& preset, int iSource)
{
    float *pLeft = nullptr, *pRight = nullptr;
    int iFrames = 0;
    preset.getVANoise(iSource, pLeft, pRight, iFrames);
    // Without a left side the table has no frames, whatever count the preset gave.
    return { pLeft, pRight, pLeft ? iFrames : 0 };
}

// Signals stay where they are as long as the preset does; one without its identifier was cleared
static const ControlSignal& SignalOf(QuasarPresetInterface& preset, QuasarParamID id, VoiceSound::Control& control)
{
    // The old signal is looked into before it is replaced, so it must belong to the preset at
    // hand. Read clears these pointers when another preset comes, and Forget makes it do so even
    // if the next one has the same address.
    if (!control.m_pSignal || control.m_pSignal->m_iParamID != id)
        control.m_pSignal = preset.getCSParamValue(id);
    return *control.m_pSignal;
}

static void ReadControl(QuasarPresetInterface& preset, QuasarParamID id, VoiceSound::Control& control)
{
    const ControlSignal& signal = SignalOf(preset, id, control);
    // Not a number equals nothing, so a test such as m_fStill == 0.5f fails for a modulated
    // control without a check of its own, and != 0.5f holds. This needs a build that keeps the
    // usual rules for such numbers.
    control.m_fStill = signal.m_uNumModulators ? std::numeric_limits<float>::quiet_NaN() : signal.m_fValue.Get();
}

// Needs m_bResynth of this block, so ReadSource sets that first.
static void ReadAdditive(QuasarPresetInterface& preset, int s, VoiceSound::Source& source)
{
    VoiceSound::Source::Additive& additive = source.m_Additive;
    additive.m_pWave = preset.getAdditiveShapeWaveform(s);
    additive.m_pCurve = preset.getAdditiveEnvelope(s);
    additive.m_bSine = preset.isAdditiveShapeSine(s);
    additive.m_bSamePhases = preset.isAdditivePhaseLocked(s);
    for (int i = 0; i < 3; ++i) {
        // Parameters of an effect lie side by side for the four sources, and the next effect
        // follows: the second effect of source C is at 2 + 4 * 1 = 6.
        const bool bOn = preset.getBoolParamValue(kAAdE1On + s + 4 * i);
        additive.m_aEffects[i] =
            bOn ? AdditiveEffectType(preset.getIntParamValue(kAAdEfT1 + s + 4 * i)) : kAdditiveNone;
    }
    // Asks the preset rather than m_aControls, which ReadSource fills later. kAAdPtch isn't among
    // those controls at all.
    const auto Moves = [&](QuasarParamID id) { return preset.getCSParamValue(id + s)->m_uNumModulators > 0; };
    // Recordings hold their pitch unless the legacy option is on and something modulates the
    // tuning, the pitch or the second effect. That effect's four settings count only while it is
    // switched on.
    additive.m_bHoldPitch =
        source.m_bResynth &&
        !(preset.getBoolParamValue(kLegAdOpt) &&
          (Moves(kATunFin) || Moves(kATunCrs) || Moves(kAAdPtch) ||
           (additive.m_aEffects[1] && (Moves(kAAdEP5) || Moves(kAAdEP6) || Moves(kAAdEP7) || Moves(kAAdEP8)))));
}

// Compares the source with its state in the last block. One that was just switched off stays on
// for another block with a fade from 1 to 0; in the next block both states are off, and it returns
// early. With a new preset the old state is taken to be the present one, so nothing fades.
static void ReadSource(QuasarPresetInterface& preset, int s, bool bNewPreset, VoiceSound::Source& source,
                       ModulatorUse& use)
{
    const bool bOn = preset.isSourceOn(s), bWasOn = bNewPreset ? bOn : source.m_bGoesOn;
    source.m_bGoesOn = bOn;
    source.m_bOn = bOn || bWasOn; // fades out
    if (!source.m_bOn)
        return;
    source.m_Fade = { bWasOn ? 1.0f : 0.0f, bOn ? 1.0f : 0.0f };
    // After a pause the states of the elements are out of date, as the early return above left
    // them alone. They are then ignored, and the fade of the source does the work; otherwise an
    // element could fade in twice at once.
    const bool bPlayed = bWasOn && !bNewPreset; // in the last block
    source.m_bMorphed = preset.isSourceBeingMorphed(s, true);
    source.m_bStereo = preset.isSourceStereo(s);
    // Stores the new state and returns true also in the block in which the element fades out, so
    // its settings and controls are still read there.
    const auto IsElementOn = [&](SourceElement e, bool bOn) {
        const bool bWas = std::exchange(source.m_aElementGoesOn[e], bOn), bBefore = bPlayed ? bWas : bOn;
        source.m_aElementFades[e] = { bBefore ? 1.0f : 0.0f, bOn ? 1.0f : 0.0f };
        return bOn || bBefore;
    };
    source.m_bAdditive = IsElementOn(kAdditiveElement, preset.isAdditiveOn(s));
    source.m_bSpectral = IsElementOn(kSpectralElement, preset.isSpectralOn(s));
    source.m_bGranular = IsElementOn(kGranularElement, preset.isGranularOn(s));
    source.m_bVA = IsElementOn(kVAElement, preset.isVAOn(s));
    source.m_bNoise = IsElementOn(kNoiseElement, preset.isNoiseOn(s));
    source.m_bResynth = source.m_bAdditive && preset.getAdditiveMode(s) == kAdditiveResynthesis;
    const bool bSampler = source.m_bGranular && preset.getGranularMode(s) == kGranularSampler;
    const bool bWasSampler = std::exchange(source.m_bSampler, bSampler);
    const bool bGranularPlayed = bPlayed && source.m_aElementFades[kGranularElement].m_fStart > 0.0f;
    // If the granular element didn't sound in the last block, there is no earlier mode to change
    // from, and both flags are the same.
    source.m_bWasSampler = bGranularPlayed ? bWasSampler : bSampler;
    source.m_iKeyTrack = preset.getSourceKeyTrack(s);
    const int iRouting = preset.getSourceEffectRouting(s);
    source.m_iOldRouting = bPlayed ? source.m_iRouting : iRouting;
    source.m_iRouting = iRouting;
    source.m_fTempo = source.HasRecording() ? 1000.0f * preset.getFloatParamValue(kASSTempo + s) : 0.0f;

    VoiceSound::Source::Spectral& spectral = source.m_Spectral;
    if (source.m_bSpectral) {
        spectral.m_iMode = preset.getSpectralMode(s);
        spectral.m_bKeyTrack = preset.getBoolParamValue(kASpKtrk + s);
        spectral.m_bLegacyNoiseGain = preset.getBoolParamValue(kS1LegacySpectralNoiseGain + s);
        for (int i = 0; i < 2; ++i) {
            const bool bOn = preset.getBoolParamValue(kASpE1On + s + 4 * i);
            spectral.m_aEffects[i] =
                bOn ? SpectralEffectType(preset.getIntParamValue(kASpEfT1 + s + 4 * i)) : kSpectralNone;
        }
        spectral.m_pCurve = preset.getSpectralEnvelope(s);
    }

    // Has to come before the controls are read, because the effects found here decide which of
    // them are needed.
    if (source.m_bAdditive)
        ReadAdditive(preset, s, source);
    const bool bSpectra = source.m_bAdditive || source.m_bSpectral;
    source.m_bFormants = bSpectra && preset.isFormantAnalysisOn(s);
    source.m_bVowels = bSpectra && preset.isFormantSynthesisOn(s);

    source.m_Filters.Read(preset, s);
    // Controls of elements that are off aren't read, unless the source is morphed: then their settings are mixed with
    // others
    const auto Read = [&](int iFirst, int iEnd, bool bUsed) {
        if (bUsed || source.m_bMorphed)
            for (int i = iFirst; i < iEnd; ++i) {
                // The signal must be found before its modulators can be added in the next line.
                // Controls that are skipped keep an old m_fStill, so look at one only if its
                // element is on.
                ReadControl(preset, kSourceParams[i] + s, source.m_aControls[i]);
                use.add(preset, *source.m_aControls[i].m_pSignal);
            }
    };
    // These ranges rely on the order of SourceControl: a new control belongs inside the range of
    // its element, or it is read under the wrong condition.
    Read(0, kSourcePosition, true);
    Read(kSourcePosition, kVAVolume, source.HasRecording());
    Read(kVAVolume, kSpectralVolume, source.IsAnalog());
    Read(kSpectralVolume, kSpectralEffect1, source.m_bSpectral);
    for (int i = 0; i < 2; ++i)
        Read(kSpectralEffect1 + 4 * i, kSpectralEffect1 + 4 * (i + 1), source.m_bSpectral && spectral.m_aEffects[i]);
    Read(kGranularVolume, kAdditiveVolume, source.m_bGranular);
    Read(kAdditiveVolume, kAdditiveEffect1, source.m_bAdditive);
    for (int i = 0; i < 3; ++i)
        Read(kAdditiveEffect1 + 4 * i, kAdditiveEffect1 + 4 * (i + 1),
             source.m_bAdditive && source.m_Additive.m_aEffects[i]);
    Read(kFormantShift, kSourceFilterCutoff, source.HasFormants());
    for (int f = 0; f < SourceFilters::kFilters; ++f)
        Read(kSourceFilterCutoff + 3 * f, kSourceFilterCutoff + 3 * (f + 1), source.m_Filters.m_on[f]);
    source.m_bCentred = false;
    if (source.m_bVA) {
        source.m_pWave = preset.getVAWaveform(s);
        source.m_bWide = preset.getBoolParamValue(kAVAWideUnison + s);
        source.m_Spread = { source.m_bStereo || source.m_bMorphed ? preset.getVATableA(s, source.m_bWide) : nullptr,
                            preset.getVATableB(s, source.m_bWide), preset.getVATableC(s, source.m_bWide) };
        // With a noise, a recording, a filter or morphing the sides may differ, so only a lone
        // oscillator element qualifies. Its first pan must be in the middle; no pan table counts
        // as that.
        source.m_bCentred = !source.m_bNoise && !source.HasRecording() && !source.m_bMorphed &&
                            !source.m_Filters.IsOn() &&
                            (!source.m_Spread.m_pPans || source.m_Spread.m_pPans[0] == 0.5f);
    }
    if (source.m_bNoise)
        source.m_Noise = VoiceSound::ReadNoise(preset, s);
    if (source.m_bGranular) {
        source.m_pOldGrainWindow = std::exchange(source.m_pGrainWindow, preset.getGranularParams(s));
        source.m_bGrainsFollowWave = preset.doGrainsFollowWave(s);
    }
}

void VoiceSound::ReadPlain(Source& source)
{
    const auto Still = [&](SourceControl e) { return source.m_aControls[e].m_fStill; };
    const bool bWasPlain = source.m_bPlain;
    // The element has to be fully on from start to end of the block, as the plain settings know no
    // fades. A modulated wait fails its test too, as not a number isn't 0.
    source.m_bPlain = source.m_bVA && source.m_aElementFades[kVAElement] == ValuePair{ 1.0f, 1.0f } &&
                      !source.m_bNoise && !source.HasRecording() && !source.m_bMorphed && !source.m_Filters.IsOn() &&
                      Still(kSourceWait) == 0.0f &&
                      std::none_of(std::begin(kPlainControls), std::end(kPlainControls),
                                   [&](SourceControl e) { return std::isnan(Still(e)); });
    if (!source.m_bPlain)
        return;
    Source::Plain& plain = source.m_Plain;
    bool bSame = bWasPlain;
    // The loop must not stop at the first difference, since it also stores the new values for the
    // next block; &= evaluates both sides, unlike &&.
    for (size_t i = 0; i < std::size(kPlainControls); ++i)
        bSame &= std::exchange(plain.m_aStills[i], Still(kPlainControls[i])) == Still(kPlainControls[i]);
    // One number serves all sources, so a change in one of them makes the others look changed too.
    m_uPlain += !bSame;

    const auto Both = [](float f) { return ValuePair{ f, f }; };
    const float fVolume = Still(kVAVolume), fPan = Still(kSourcePan);
    const float fLevel = LevelGain(m_bLegacyMorph ? 1.0f : Still(kSourceVolume));
    // Nothing moves within the block, so both ends of each pair are equal. A count control of 0
    // gives one oscillator, 0.2 gives 1 + 15 * 0.2 = 4, and 1 gives 16. Volume is cubed: 0.5
    // becomes a gain of 0.125.
    plain.m_Settings = { .m_pWave = source.m_pWave,
                         .m_Spread = source.m_Spread,
                         .m_bWide = source.m_bWide,
                         .m_Count = Both(1.0f + 15.0f * Still(kVACount)),
                         .m_Gain = Both(fVolume * fVolume * fVolume),
                         .m_Hz = {},
                         .m_Detune = Both(Still(kVADetune)),
                         .m_Symmetry = Both(Still(kVASymmetry)),
                         .m_Sync = Both(Still(kVASync)),
                         .m_fPhase = Still(kVAPhase) };
    plain.m_fLevel = fLevel;
    plain.m_aSides[0] = fLevel * PanGain(1.0f - fPan);
    plain.m_aSides[1] = fLevel * PanGain(fPan);
}

// Each doubt makes this false, including modulated pans, as they differ from 0.5. A stereo source
// passes only if m_bCentred holds and the count control rests at 0, which means a single
// oscillator. m_bCentred is tested first, and implies that the count was read in this block.
bool VoiceSound::IsCentred() const
{
    for (const MainFilter& filter : m_aMainFilters)
        if (filter.m_bOn && !MMFilter::canJoinSides(filter.m_Settings))
            return false;
    for (const Source& source : m_aSources)
        if (source.m_bOn &&
            (source.m_aControls[kSourcePan].m_fStill != 0.5f ||
             (source.m_bStereo && !(source.m_bCentred && source.m_aControls[kVACount].m_fStill == 0.0f))))
            return false;
    return m_aControls[kVoicePan].m_fStill == 0.5f;
}

// An element that is off may be switched on while a note sounds, and its modulators should then be where the note has
// them. Looking at all controls in each block would take too long, and hardly ever finds anything new
void VoiceSound::LookForModulators(QuasarPresetInterface& preset, int iControls)
{
    for (; iControls > 0; --iControls) {
        // Sources come first, with the controls of the voice after them as if they were one more
        // source: with 77 controls in each of four sources, 80 is control 3 of source B, and 310
        // is kTuneCrs of the voice. That works as long as a voice has no more controls than a
        // source.
        const int i = m_iLookedAt, s = i / kNumSourceControls, k = i % kNumSourceControls;
        m_Found.add(preset, s < kQuasarSources ? SignalOf(preset, kSourceParams[k] + s, m_aSources[s].m_aControls[k])
                                               : SignalOf(preset, kVoiceParams[k], m_aControls[k]));
        if (++m_iLookedAt == kAllControls) {
            m_iLookedAt = 0;
            // Results are handed over only after a whole round, so m_OfAll is never half filled. A
            // modulator connected just after its control was passed can take almost two rounds to
            // appear here.
            m_OfAll = std::exchange(m_Found, {});
        }
    }
}

// Not the opposite of IsCentred: a stereo source with its pan in the middle is neither centred nor
// panned.
bool VoiceSound::IsPanned() const
{
    return m_aControls[kVoicePan].m_fStill != 0.5f ||
           std::any_of(std::begin(m_aSources), std::end(m_aSources), [](const Source& source) {
               return source.m_bOn && source.m_aControls[kSourcePan].m_fStill != 0.5f;
           });
}

void VoiceSound::Read(QuasarPresetInterface& preset, float fTempo)
{
    const bool bNewPreset = m_pPreset != &preset;
    if (bNewPreset) {
        // The number outlives the reset and moves on, so that plain settings of the former preset
        // aren't taken for those of the new one.
        const unsigned uPlain = m_uPlain;
        *this = {};
        m_uPlain = uPlain + 1;
        m_pPreset = &preset;
    }
    // A new preset gets one full round at once, which starts at 0 after the reset and therefore
    // fills m_OfAll before it is copied below. Later blocks look at 8 controls each.
    LookForModulators(preset, bNewPreset ? kAllControls : 8);
    m_Use = m_OfAll;
    m_bRecordings = false;
    m_bLegacyMorph = preset.isLegacyMorph();
    bool bMorphed = false;
    for (int s = 0; s < kQuasarSources; ++s) {
        Source& source = m_aSources[s];
        ReadSource(preset, s, bNewPreset, source, m_Use);
        if (!source.m_bOn)
            continue;
        ReadPlain(source);
        m_bRecordings |= source.HasRecording();
        bMorphed |= source.m_bMorphed;
    }
    const auto ReadControls = [&](int iFirst, int iEnd, bool bUsed) {
        for (int i = iFirst; bUsed && i < iEnd; ++i) {
            ReadControl(preset, kVoiceParams[i], m_aControls[i]);
            m_Use.add(preset, *m_aControls[i].m_pSignal);
        }
    };
    ReadControls(0, kMorphEnvelopeX, true);
    ReadControls(kMorphEnvelopeX, kMainFilterCutoff, bMorphed);
    m_pNoteHz = preset.getNoteFrequencyTable();
    const auto eMorph = MorphMode(preset.getIntParamValue(kMorAll));
    const bool bLine = eMorph == kMorphLine || eMorph == kMorphElementsLine;
    m_Morph = { eMorph, bLine ? preset.getIntParamValue(kMorLinMd) : kLineAToD,
                preset.getBoolParamValue(kLegMorphLinXF) };
    m_bLegacyNoiseVolume = preset.getLegSpVol();
    m_bMorphKeepsPitch = preset.getMorLock();
    m_bMorphAutoGain = preset.getBoolParamValue(kMorAutoGain);
    m_bLegacySpectralGain = preset.getLegSpGai();
    m_iQuality = preset.getIntParamValue(kQuality);
    m_bMonoRecordings =
        preset.isMobixMonoVoices() && std::any_of(std::begin(m_aSources), std::end(m_aSources),
                                                  [](const Source& s) { return s.m_bOn && !s.m_bSampler; });
    for (int i = 0; i < 2; ++i) {
        MainFilter& filter = m_aMainFilters[i];
        const bool bOn = preset.getBoolParamValue(i ? kF2On : kF1On);
        // The old state is exchanged even for a new preset, which then doesn't count as a switch.
        filter.m_bSwitched = std::exchange(filter.m_bOn, bOn) != bOn && !bNewPreset;
        ReadControls(kMainFilterCutoff + 3 * i, kMainFilterCutoff + 3 * (i + 1), bOn || filter.m_bSwitched);
        // A filter that was just switched off keeps its last settings, while its controls are read
        // for one more block.
        if (filter.m_bOn)
            filter.m_Settings = { preset.getIntParamValue(i ? kF2Type : kF1Type), preset.getLegBtRed(),
                                  preset.getIntParamValue(i ? kF2Ver : kF1Ver), !preset.isMobixFilterOversamplingOff(),
                                  preset.getBoolParamValue(i ? kF2Fat : kF1Fat) ? kSaturationFat : kSaturationDefault };
    }
    // Both tests look at sources, voice controls and main filters, so these must have been read by
    // now.
    m_bCentred = IsCentred();
    m_bPanned = IsPanned() && !preset.isMobixMonoVoices();
    m_bClipFilters = preset.getLegClip();
    // A limit of 0 or less means none, and one above iAll is cut to it.
    const auto Most = [](int iLimit, int iAll) { return iLimit > 0 ? std::min(iLimit, iAll) : iAll; };
    m_iMaxPartials = Most(preset.getMobixAdditiveMaxPartials(), PartialRow::kMost);
    m_iMaxGrains = Most(preset.getMobixGranularMaxDensity(), GrainCloud::kMaxDensity);
    m_iMaxTaps = Most(preset.getMobixGranularMaxTaps(), GrainCloud::kMaxTaps);
    m_bLegacyGrains = preset.getBoolParamValue(kLegGrFB);
    for (int i = 0; i < 2; ++i)
        m_aOldFilterSends[i] =
            std::exchange(m_aFilterSends[i], std::clamp(preset.getFilterEffectRouting(i), 0, kQuasarRacks - 1));

    const auto Count = [&](QuasarParamID id) { return std::min(preset.getIntParamValue(id), kQuasarModulators); };
    m_iLfos = Count(kLfoNum);
    m_iAhdsrs = Count(kAhdNum);
    m_iMsegs = Count(kMsgNum);
    m_iSequencers = Count(kSeqNum);
    const bool bPerSource = preset.isPerSourceVoiceMode();
    // Runs over 1 to kQuasarSources if sources have bends of their own, where source B has index
    // 2, and otherwise over 0 alone. The other places aren't updated.
    for (int i = bPerSource; i <= (bPerSource ? kQuasarSources : 0); ++i) {
        m_aBendsUp[i] = preset.getIntParamValue(kPbUp + i);
        m_aBendsDown[i] = preset.getIntParamValue(kPbDown + i);
    }

    std::fill_n(m_aFollowers, std::size(m_aFollowers), 0u);
    for (int i = 0, iCount = Count(kEfNum); i < iCount; ++i) {
        if (!preset.isEnvFollowerInUse(i))
            continue;
        m_Use.add(preset, kModEnvFollower, i);
        const int iHeard = preset.getEnvFollowerType(i) == kModEnvFollower ? preset.getEnvFollowerSource(i) : -1;
        // A follower that hears no source or filter has -1 and goes to the last place. Follower 3
        // hearing source B sets bit 8 in m_aFollowers[1]. The shift needs kQuasarModulators to be
        // no more than 32.
        if (iHeard < kHearsModulators) // the engine runs the others
            m_aFollowers[iHeard < 0 ? int(kHearsModulators) : iHeard] |= 1u << i;
    }
    // From here on m_Use must not grow, or an envelope added later would be left unread. Unused
    // ones lose m_bStill, so that values from an earlier block aren't taken for current ones.
    for (int i = 0; i < m_iAhdsrs; ++i)
        if (m_Use.isUsed(kModAhdsr, i))
            m_aStillAhdsrs[i].Read(preset, i, fTempo);
        else
            m_aStillAhdsrs[i].m_bStill = false;
    m_uControllers = 0;
    for (size_t i = 0; i < std::size(kControllers); ++i)
        m_uControllers |= unsigned(m_Use.isUsed(kControllers[i].m_eType, kControllers[i].m_iID)) << i;
    m_iShownLfo = preset.getIntParamValue(kLfoCur);
    m_iShownAhdsr = preset.getIntParamValue(kAhdCur);
    m_iShownSequencer = preset.getIntParamValue(kSeqCur);
    m_iShownFollower = preset.getIntParamValue(kEfCur);
}
}
