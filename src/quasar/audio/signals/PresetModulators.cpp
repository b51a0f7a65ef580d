/*
 * Connects the preset's settings to the modulators that do the work. In each block, a modulator's
 * control signals are rendered to their end values, converted to seconds or Hz where needed, and
 * handed on with the switches and shapes read from the preset. The renderers and the inner
 * modulators keep their state between blocks, while settings are read anew, so an edit of the
 * preset is heard in the next block. Only the delay and phase of an LFO wait for its next trigger.
 */
#include "quasar/audio/signals/PresetModulators.h"
#include "quasar/ControlScales.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// The same control value means a length that depends on the tempo when synced, and a fixed time
// otherwise.
static float Seconds(QuasarPresetInterface& preset, float fValue, bool bSynced, float fTempo)
{
    return bSynced ? preset.convertParamToAhdsrLfoTimeWithSync(fValue, fTempo) : SecondsOfControl(fValue);
}

// Delay and phase are rendered only here, so modulation of them counts at the moment of the
// trigger. Their renderers are reset first, so that nothing is left from the previous note. Rate
// and attack are left to advance.
void PresetLfo::trigger(const ModSources& sources, int i, float fTempo, bool bReport, VXRandomnessSource& random)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_Delay.reset();
    m_Phase.reset();
    const float fPhase = m_Phase.getEndValue(sources, *preset.getLfoPhase(i), bReport);
    const float fDelay = m_Delay.getEndValue(sources, *preset.getLfoDelay(i), bReport);
    m_Lfo.trigger(fPhase, Seconds(preset, fDelay, preset.isLfoSynced(i), fTempo), preset.getLfoShapeMode(i), random);
}

void PresetLfo::advance(const ModSources& sources, int i, float fTempo, const double* pSongPosition, bool bReport,
                        float* pPoints, VXRandomnessSource& random)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const bool bSynced = preset.isLfoSynced(i);
    const LfoShapeMode eMode = preset.getLfoShapeMode(i);
    const float fRate = m_Rate.getEndValue(sources, *preset.getLfoRate(i), bReport);
    const float fAttack = m_Attack.getEndValue(sources, *preset.getLfoAttack(i), bReport);
    float fHz = RateOfControl(fRate);
    if (bSynced) {
        const float fBeats = getRateSyncTableEntryForValue(kRateSyncAll, fRate, false, false);
        // At a tempo of 120, 4 beats give 120 / (60 * 4) = 0.5 Hz. The lower limit of 1 keeps the
        // LFO moving when the tempo is 0.
        fHz = std::max(fTempo, 1.0f) / (60 * fBeats);
        if (pSongPosition)
            m_Lfo.setPhase(QuasarLfo::computePhaseFromPpq(*pSongPosition, fBeats), eMode);
    }
    // Comes after setPhase, so that this block already starts at the song's phase.
    m_Lfo.advance(sources.m_fSampleRate, eMode, sources.m_pLfoBipolar[i], Seconds(preset, fAttack, bSynced, fTempo),
                  fHz, preset.getLfoWaveform(i), pPoints, random);
}

// From the values of its five controls
static Ahdsr::Settings AhdsrSettings(QuasarPresetInterface& preset, int i, const float* pValues, bool bSynced,
                                     float fTempo)
{
    // Both callers fill pValues in the order attack, hold, decay, sustain, release. Sustain is a
    // level and isn't converted to a time.
    const auto seconds = [&](float fValue) { return Seconds(preset, fValue, bSynced, fTempo); };
    return { .m_fAttack = seconds(pValues[0]),
             .m_fHold = seconds(pValues[1]),
             .m_fDecay = seconds(pValues[2]),
             .m_fSustain = pValues[3],
             .m_fRelease = seconds(pValues[4]),
             .m_eAttackShape = preset.getAhdsrAttackShape(i),
             .m_eDecayShape = preset.getAhdsrDecayShape(i),
             .m_eReleaseShape = preset.getAhdsrReleaseShape(i) };
}

// The times are computed for the tempo given here, so a new tempo or an edited control needs
// another Read before voices use the result.
void StillAhdsr::Read(QuasarPresetInterface& preset, int i, float fTempo)
{
    const ControlSignal* const apSignals[5] = { preset.getAhdsrAttack(i), preset.getAhdsrHold(i),
                                                preset.getAhdsrDecay(i), preset.getAhdsrSustain(i),
                                                preset.getAhdsrRelease(i) };
    m_bStill = std::none_of(std::begin(apSignals), std::end(apSignals),
                            [](const ControlSignal* p) { return p->m_uNumModulators > 0; });
    // The other members keep what they had and mean nothing now, so m_bStill has to be tested
    // before they are used.
    if (!m_bStill)
        return;
    // The plain control values are kept beside the converted ones, because a voice compares its
    // renderers with them before it takes the shortcut.
    for (int k = 0; k < 5; ++k)
        m_aStills[k] = apSignals[k]->m_fValue;
    m_bSynced = preset.isAhdsrSynced(i);
    m_Settings = AhdsrSettings(preset, i, m_aStills, m_bSynced, fTempo);
}

// The full way, for modulated settings or renderers that haven't settled yet. It renders all five
// signals, which also brings them closer to the state in which the overload with a StillAhdsr can
// skip this work.
void PresetAhdsr::advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const float aValues[5] = { m_Attack.getEndValue(sources, *preset.getAhdsrAttack(i), bReport),
                               m_Hold.getEndValue(sources, *preset.getAhdsrHold(i), bReport),
                               m_Decay.getEndValue(sources, *preset.getAhdsrDecay(i), bReport),
                               m_Sustain.getEndValue(sources, *preset.getAhdsrSustain(i), bReport),
                               m_Release.getEndValue(sources, *preset.getAhdsrRelease(i), bReport) };
    const bool bSynced = preset.isAhdsrSynced(i);
    m_Ahdsr.advance(sources.m_fSampleRate, fTempo, bSynced, AhdsrSettings(preset, i, aValues, bSynced, fTempo),
                    pPoints);
}

// Loop points are read in each block and may move while the curve plays; Mseg copes with a limit
// that has passed its place.
void PresetMseg::advance(const ModSources& sources, int i, float fTempo, float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_Mseg.advance(sources.m_fSampleRate, fTempo, *preset.getMsegEnvelope(i), preset.isMsegSynced(i),
                   preset.getMsegLoop(i), preset.getMsegLoopStart(i), preset.getMsegLoopEnd(i), pPoints);
}

void PresetMseg::release(const ModSources& sources, int i)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    // The loop's end is also the release point, so a release leaves a sustaining loop by jumping
    // to its end.
    m_Mseg.release(sources.m_fSampleRate, *preset.getMsegEnvelope(i), preset.getMsegLoop(i), preset.getMsegLoopEnd(i));
}

void PresetSequencer::advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const float* pValues = preset.getSeqStepValues(i);
    const float fBefore = 0;
    // The pattern points to the locals pValues and fBefore, so it is valid only during this call.
    // Without values or an output it has no lanes, and the sequencer just keeps time.
    const StepSequencer::Pattern pattern = {
        .m_fStepBeats = preset.getSeqStepBeats(i),
        .m_iSteps = preset.getSeqNumSteps(i),
        .m_iLanes = pValues && pPoints ? 1 : 0,
        .m_ppValues = &pValues,
        .m_pBefore = &fBefore,
        .m_pTies = preset.getSeqStepTies(i),
        .m_pLengths = preset.getSeqStepLengths(i),
        .m_pSwings = preset.getSeqStepSwings(i),
        .m_fSwing = m_Swing.getEndValue(sources, *preset.getSeqSwing(i), bReport),
        .m_fAttack = m_Attack.getEndValue(sources, *preset.getSeqAttack(i), bReport),
        .m_fHold = m_Hold.getEndValue(sources, *preset.getSeqHold(i), bReport),
        .m_fRelease = m_Release.getEndValue(sources, *preset.getSeqRelease(i), bReport),
    };
    // The address of the single pointer serves as a list of outputs with one lane.
    m_Sequencer.advance(sources.m_fSampleRate, fTempo, false, 0, kTriggerOn, pattern, &pPoints);
}

// Has to run before the other methods in a block, letGo included, as they use the times stored
// here. These times are never synced to the tempo.
void PresetFollower::readParams(const ModSources& sources, int i, bool bReport)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_fGain = m_Gain.getEndValue(sources, *preset.getEnvFollowerGain(i), bReport);
    m_fAttackTime = SecondsOfControl(m_Attack.getEndValue(sources, *preset.getEnvFollowerAttack(i), bReport));
    m_fReleaseTime = SecondsOfControl(m_Release.getEndValue(sources, *preset.getEnvFollowerRelease(i), bReport));
}

void PresetFollower::followModulator(const ModSources& sources, int i, float* pPoints)
{
    const int iType = sources.m_Preset.getEnvFollowerType(i), iSource = sources.m_Preset.getEnvFollowerSource(i);
    float aInput[4] = {};
    if (iType != kModNone) {
        // Lifts a bipolar LFO from -0.5 to 0.5 up to 0 to 1, so that the follower sees the same
        // range from both kinds. Without a source, the input stays 0.
        const float fOffset = iType == kModLfo && sources.m_pLfoBipolar[iSource] ? 0.5f : 0.0f;
        // Skips the source's point 0, which repeats the last one of the block before. Source 2 is
        // read at 11 to 14.
        for (int k = 0; k < 4; ++k)
            aInput[k] = sources.m_ppValues[iType][iSource * kQuasarBlockPoints + k + 1] + fOffset;
    }
    // The caller has to keep pPoints from block to block: the old last point becomes the first,
    // before the follower overwrites it.
    pPoints[0] = pPoints[4];
    m_Follower.processMono4(pPoints + 1, aInput, m_fGain, m_fAttackTime, m_fReleaseTime);
}

void PresetFollower::followAudio(const float* pLeft, const float* pRight, float* pPoints)
{
    pPoints[0] = pPoints[4];
    m_Follower.processStereo64(pPoints + 1, pLeft, pRight, 5 * m_fGain, m_fAttackTime, m_fReleaseTime);
}

void PresetFollower::letGo(float fSampleRate, float* pPoints) const
{
    // Each point is 16 frames, and e to the power of -2.3 is about 0.1, so the level falls to a
    // tenth within the release time. With 0.1 s at 48000 Hz the factor is about 0.992 a point,
    // over 300 points. A release of 0 drops to 0 at point 1.
    const float fFall = m_fReleaseTime > 0 ? std::exp(-2.3f * 16 / (m_fReleaseTime * fSampleRate)) : 0.0f;
    pPoints[0] = pPoints[4];
    for (int k = 1; k < kQuasarBlockPoints; ++k)
        pPoints[k] = fFall * pPoints[k - 1];
}
}
