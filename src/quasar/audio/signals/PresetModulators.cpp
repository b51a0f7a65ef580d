#include "quasar/audio/signals/PresetModulators.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>

namespace QuasarAudioLib2 {

static float SixthPower(float f)
{
    const float f2 = f * f;
    return f2 * f2 * f2;
}

float ModulatorSeconds(float fValue) { return 19.875f * SixthPower(fValue) + 0.125f * fValue; }

static float Seconds(const ModSources& sources, float fValue, bool bSynced, float fTempo)
{
    return bSynced ? sources.m_Preset.convertParamToAhdsrLfoTimeWithSync(fValue, fTempo) : ModulatorSeconds(fValue);
}

void PresetLfo::trigger(const ModSources& sources, int i, float fTempo, bool bReport, VXRandomnessSource& random)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_Delay.reset();
    m_Phase.reset();
    const float fPhase = m_Phase.getEndValue(sources, *preset.getLfoPhase(i), bReport);
    const float fDelay = m_Delay.getEndValue(sources, *preset.getLfoDelay(i), bReport);
    m_Lfo.trigger(fPhase, Seconds(sources, fDelay, preset.isLfoSynced(i), fTempo), preset.getLfoShapeMode(i), random);
}

void PresetLfo::advance(const ModSources& sources, int i, float fTempo, double dSongPosition, bool bReport,
                        float* pPoints, VXRandomnessSource& random)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const bool bSynced = preset.isLfoSynced(i);
    const LfoShapeMode eMode = preset.getLfoShapeMode(i);
    const float fRate = m_Rate.getEndValue(sources, *preset.getLfoRate(i), bReport);
    const float fAttack = m_Attack.getEndValue(sources, *preset.getLfoAttack(i), bReport);
    float fHz = 219.87f * SixthPower(fRate) + 0.13f * fRate;
    if (bSynced) {
        const float fBeats = getRateSyncTableEntryForValue(kRateSyncAll, fRate, false, false);
        fHz = std::max(fTempo, 1.0f) / (60 * fBeats);
        if (preset.getLfoTrigger(i)) // no note restarts it: it is where the song is
            m_Lfo.setPhase(QuasarLfo::computePhaseFromPpq(dSongPosition, fBeats), eMode);
    }
    m_Lfo.advance(sources.m_fSampleRate, eMode, sources.m_pLfoBipolar[i], Seconds(sources, fAttack, bSynced, fTempo),
                  fHz, preset.getLfoWaveform(i), pPoints, random);
}

void PresetAhdsr::advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const bool bSynced = preset.isAhdsrSynced(i);
    const auto seconds = [&](ControlSignalRenderer& renderer, ControlSignal* pSignal) {
        return Seconds(sources, renderer.getEndValue(sources, *pSignal, bReport), bSynced, fTempo);
    };
    const Ahdsr::Settings settings = { .m_fAttack = seconds(m_Attack, preset.getAhdsrAttack(i)),
                                       .m_fHold = seconds(m_Hold, preset.getAhdsrHold(i)),
                                       .m_fDecay = seconds(m_Decay, preset.getAhdsrDecay(i)),
                                       .m_fSustain =
                                           m_Sustain.getEndValue(sources, *preset.getAhdsrSustain(i), bReport),
                                       .m_fRelease = seconds(m_Release, preset.getAhdsrRelease(i)),
                                       .m_eAttackShape = preset.getAhdsrAttackShape(i),
                                       .m_eDecayShape = preset.getAhdsrDecayShape(i),
                                       .m_eReleaseShape = preset.getAhdsrReleaseShape(i) };
    m_Ahdsr.advance(sources.m_fSampleRate, fTempo, bSynced, settings, pPoints);
}

void PresetMseg::advance(const ModSources& sources, int i, float fTempo, float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_Mseg.advance(sources.m_fSampleRate, fTempo, *preset.getMsegEnvelope(i), preset.isMsegSynced(i),
                   preset.getMsegLoop(i), preset.getMsegLoopStart(i), preset.getMsegLoopEnd(i), pPoints);
}

void PresetMseg::release(const ModSources& sources, int i)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_Mseg.release(sources.m_fSampleRate, *preset.getMsegEnvelope(i), preset.getMsegLoop(i), preset.getMsegLoopEnd(i));
}

void PresetSequencer::advance(const ModSources& sources, int i, float fTempo, double dSongPosition, bool bReport,
                              float* pPoints)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    const float* pValues = preset.getSeqStepValues(i);
    const float fBefore = 0;
    const StepSequencer::Pattern pattern = {
        .m_fStepBeats = preset.getSeqStepBeats(i),
        .m_iSteps = preset.getSeqNumSteps(i),
        .m_iLanes = pValues ? 1 : 0,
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
    m_Sequencer.advance(sources.m_fSampleRate, fTempo, false, dSongPosition, kTriggerOn, pattern, &pPoints);
}

void PresetFollower::readParams(const ModSources& sources, int i, bool bReport)
{
    QuasarPresetInterface& preset = sources.m_Preset;
    m_fGain = m_Gain.getEndValue(sources, *preset.getEnvFollowerGain(i), bReport);
    m_fAttackTime = ModulatorSeconds(m_Attack.getEndValue(sources, *preset.getEnvFollowerAttack(i), bReport));
    m_fReleaseTime = ModulatorSeconds(m_Release.getEndValue(sources, *preset.getEnvFollowerRelease(i), bReport));
}

void PresetFollower::followModulator(const ModSources& sources, int i, float* pPoints)
{
    const int iType = sources.m_Preset.getEnvFollowerType(i), iSource = sources.m_Preset.getEnvFollowerSource(i);
    float aInput[4] = {};
    if (iType != kModNone) {
        const float fOffset = iType == kModLfo && sources.m_pLfoBipolar[iSource] ? 0.5f : 0.0f;
        for (int k = 0; k < 4; ++k)
            aInput[k] = sources.m_ppValues[iType][iSource * kQuasarBlockPoints + k + 1] + fOffset;
    }
    pPoints[0] = pPoints[4];
    m_Follower.processMono4(pPoints + 1, aInput, m_fGain, m_fAttackTime, m_fReleaseTime);
}

void PresetFollower::followAudio(const float* pLeft, const float* pRight, float* pPoints)
{
    pPoints[0] = pPoints[4];
    m_Follower.processStereo64(pPoints + 1, pLeft, pRight, 5 * m_fGain, m_fAttackTime, m_fReleaseTime);
}
}
