#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/audio/zones/KAZoneInterface.h"
#include <algorithm>
#include <cmath>

// For all elements that play recordings, or analyses of them: where each source is in its recording, and how its pitch
// moves there

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;

// From standstill to normal speed, then up to five times as fast
static double Speed(float fControl)
{
    if (fControl <= 0.5f)
        return std::max(2.0 * double(fControl), 0.0);
    const double y = 2.0 * double(fControl) - 1.0;
    return 1.0 + 4.0 * (0.686 * y * y * y * y + 0.314 * y);
}

// Where several are morphed, the first one that has a zone for this note leads
int QuasarVoice::firstWithZone(const SourceSet& members) const
{
    for (int s = members.m_iFirst; s < kQuasarSources; ++s)
        if (members.m_aIn[s] && m_aZones[0][s].IsOn())
            return s;
    return members.m_iFirst;
}

ValuePair QuasarVoice::weighByVolume(const Context& c, const SourceSet& members, SourceControl eVolume,
                                     WeightPair& weights, float* pVolume)
{
    if (members.m_iCount == 1) {
        render(c, members.m_iFirst, eVolume, pVolume, true);
        return weights[members.m_iFirst];
    }
    ValuePair level;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!members.m_aIn[s])
            continue;
        render(c, s, eVolume, pVolume, true);
        level.m_fStart += weights.m_Start[s] *= pVolume[0] * m_aSourceLevels[s][0];
        level.m_fEnd += weights.m_End[s] *= pVolume[4] * m_aSourceLevels[s][4];
    }
    FillPoints(pVolume, 1.0f);
    return level;
}

bool QuasarVoice::isOver(const Context& c, int iLayer, int iSource, float fSeconds) const
{
    const ActiveZone& zone = m_aZones[iLayer][iSource];
    const WarpPoints* const pMarkers = c.m_Block.m_Preset.getZoneWarpMarkers(iSource, zone.m_iZone);
    return zone.m_eLoop == kLoopNone && (!pMarkers || float(pMarkers->maxX()) <= fSeconds);
}

SourceMotion QuasarVoice::readMotion(const Context& c, const SourceGroup& group)
{
    const int iMaster = firstWithZone(group.m_Members);
    const MorphWeights& end = group.m_Envelope.m_End;
    // With the same weights at the start and the end, a pad that moves doesn't count as a position that moves
    const ValuePair position = renderMean(c, group.m_Members, { end, end }, kSourcePosition);

    SourceMotion motion;
    std::copy_n(end.m_a, kQuasarSources, motion.m_aWeights);
    motion.m_dSpeed = Speed(renderMean(c, group.m_Members, group.m_Envelope, kSourceSpeed).m_fEnd);
    const VoiceSound::Source& master = c.m_Sound.m_aSources[iMaster];
    if (master.m_fTempo != 0.0f && c.m_Block.m_bTempoTold) // without one, recordings keep their own speed
        motion.m_dSpeed *= double(c.m_Block.m_fTempo) / double(master.m_fTempo);
    motion.m_dPositionStart = double(position.m_fStart);
    motion.m_dPositionEnd = double(position.m_fEnd);
    motion.m_dEnd = double(renderMean(c, group.m_Members, group.m_Envelope, kSourceEnd).m_fEnd);
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    motion.m_bReverse = master.m_bSampler && preset.isSamplerReversed(iMaster) && m_aZones[0][iMaster].IsOn() &&
                        preset.getGranularData(iMaster, m_aZones[0][iMaster].m_iZone);
    return motion;
}

void QuasarVoice::advanceRecordings(const Context& c, const SourceGroup& group, SourceMotion motion, int iLayer)
{
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    ActiveZone* const pZones = m_aZones[iLayer];
    int iLoops = -1;  // the source whose loop holds: the one with the largest weight
    int iPlaced = -1; // the source whose place all take: the first of those heard last
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!group.m_Members.m_aIn[s] || !pZones[s].IsOn())
            continue;
        motion.m_apMarkers[s] = preset.getZoneWarpMarkers(s, pZones[s].m_iZone);
        if (iLoops == -1 || motion.m_aWeights[s] > motion.m_aWeights[iLoops])
            iLoops = s;
        if (iPlaced == -1 || pZones[s].m_dLastPlayed > pZones[iPlaced].m_dLastPlayed)
            iPlaced = s;
    }
    if (iLoops == -1)
        return;
    motion.m_bFirstBlock = pZones[iPlaced].m_dLastPlayed < 0.0;
    motion.m_iLoopStart = preset.getZoneLoopStartMarker(iLoops, pZones[iLoops].m_iZone);
    motion.m_iLoopEnd = preset.getZoneLoopEndMarker(iLoops, pZones[iLoops].m_iZone);
    motion.m_eLoop = LoopMode(pZones[iLoops].m_pZone->getLoopMode());
    if (motion.m_eLoop == kLoopSustain && !isGateOpen())
        motion.m_eLoop = kLoopNone;

    float aStart[kQuasarSources], aEnd[kQuasarSources];
    ValuePair aLoops[kQuasarSources];
    SourcePlace place = pZones[iPlaced].m_Place;
    const double dLastPlayed = pZones[iPlaced].m_dLastPlayed;
    updateUnitSourceTimes(motion, m_fSampleRate, place, aStart, aEnd, aLoops);
    // Only the first layer is morphed. The second one joins it there, should the morph end
    for (int i = iLayer; i < (group.m_bMorphed ? kLayers : iLayer + 1); ++i)
        for (int s = 0; s < kQuasarSources; ++s) {
            if (!group.m_Members.m_aIn[s])
                continue;
            ActiveZone& zone = m_aZones[i][s];
            if (zone.m_dLastPlayed < dLastPlayed) // samplers go on by themselves; after a pause they join the others
                m_aGranular[i].player(s).reset();
            zone.m_Place = place;
            zone.m_dLastPlayed = m_dTime;
            zone.m_eLoop = motion.m_eLoop;
            zone.m_fStartTime = aStart[s];
            zone.m_fEndTime = aEnd[s];
            zone.m_Loop = aLoops[s];
        }
}

float QuasarVoice::playPlace(int iLayer, int iSource) const
{
    if (m_Shared.m_Sound.m_aSources[iSource].m_bSampler) // it goes at the speed of its pitch
        return m_aGranular[iLayer].player(iSource).getProgress();
    return float(std::clamp(m_aZones[iLayer][iSource].m_Place.m_dPlace, 0.0, 1.0));
}

// The place of the newest zone is a modulator
void QuasarVoice::stepPlayheads(const SourceGroup& group)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!group.m_Members.m_aIn[s])
            continue;
        const int iLayer = m_aZones[1][s].IsOn() ? 1 : 0;
        const float fPlace = m_aZones[iLayer][s].IsOn() ? playPlace(iLayer, s) : 0.0f;
        if (m_dTime == 0.0)
            m_aPlayheads[s].Snap(fPlace);
        m_aPlayheads[s].SetTarget(fPlace);
        m_aPlayheads[s].StepBlock(notePoints(kNotePlayheadA + s));
    }
}

// Where correction wants a pitch to be, in semitones around the root key
static float CorrectedPitch(int iMode, float fPitch)
{
    const float fOctave = std::round(fPitch / 12.0f) * 12.0f, fFifth = std::round(fPitch / 7.0f) * 7.0f;
    switch (iMode) {
    case 0: return 0.0f;
    case 1: return fOctave;
    case 2: return fFifth;
    case 3: return std::abs(fOctave - fPitch) < std::abs(fFifth - fPitch) ? fOctave : fFifth;
    case 4: return std::round(fPitch);
    default: return fPitch;
    }
}

void QuasarVoice::computeRecordingPitch(const Context& c, const SourceGroup& group)
{
    const SourceSet& members = group.m_Members;
    const VoiceSound& sound = c.m_Sound;
    bool bResynth = false, bSpectral = false;
    for (int s = 0; s < kQuasarSources; ++s)
        if (members.m_aIn[s]) {
            render(c, s, kSourcePitchVariation, m_aPitchVariation[s]);
            const bool bHeard = m_aZones[0][s].IsOn() || m_aZones[1][s].IsOn();
            bResynth |= bHeard && sound.m_aSources[s].m_bResynth;
            bSpectral |= bHeard && sound.m_aSources[s].m_bSpectral;
        }
    const int iFirst = firstWithZone(members);
    const int iKeyTrack = sound.m_aSources[members.m_iFirst].m_iKeyTrack; // shared by all, whichever of them plays
    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer)
        for (int k = 0; k < kPoints; ++k) {
            const ActiveZone& zone = m_aZones[iLayer][iFirst];
            m_aLayerNotes[iLayer][k] = sourceNote(zone, iKeyTrack, k, zone.m_fTune);
            m_aLayerHz[iLayer][k] = sound.NoteHz(m_aLayerNotes[iLayer][k]);
            m_aLayerFineTune[iLayer] = zone.m_fFineTune;
        }
    m_fHarmonicsTune = m_aZones[0][iFirst].m_fBeside;
    m_bCorrectsPitch = false;
    if (!bResynth && !bSpectral)
        return;

    const WeightPair& weights = sound.m_bLegacyMorph ? group.m_Envelope : group.m_Pitch;
    const float fAmount = renderMean(c, members, weights, kSourceCorrection).m_fEnd;
    const float fSpeed = renderMean(c, members, weights, kSourceCorrectionSpeed).m_fEnd;
    const float fMost = fSpeed == 1.0f ? 1e10f : 16.0f / m_fSampleRate * (1.0f + 127.0f * fSpeed * fSpeed * fSpeed);
    // The source whose switches hold for all, even if it has no zone itself
    const bool bPartials =
        members.m_aIn[m_iMasterAdditiveSource] && sound.m_aSources[m_iMasterAdditiveSource].m_bResynth;
    const int iSwitches = bPartials ? m_iMasterAdditiveSource : members.m_iFirst;
    const int iMaster = m_aZones[0][iSwitches].IsOn() ? iSwitches : iFirst;
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    m_bCorrectsPitch = preset.isDezodArirectionOn(iSwitches);
    const int iMode = preset.getDezodArirectionMode(iSwitches);

    for (int iLayer = 0; iLayer < m_iLayers; ++iLayer) {
        ActiveZone& master = m_aZones[iLayer][iMaster];
        if (!master.IsOn())
            continue;
        for (int k = 0; k < kPoints; ++k) {
            const float fWay = 0.25f * float(k);
            float fPitch = sound.m_bMorphKeepsPitch ? 0.0f : -float(master.m_iRootKey);
            float fTune = 0.0f, fKnownTune = 0.0f; // of all zones; of zones with a known pitch, which is corrected, too
            for (int s = 0; s < kQuasarSources; ++s) {
                const ActiveZone& zone = m_aZones[iLayer][s];
                const float fWeight = (1.0f - fWay) * weights.m_Start[s] + fWay * weights.m_End[s];
                if (!members.m_aIn[s] || !zone.IsOn() || fWeight <= 0.0f)
                    continue;
                float fOwn = sound.m_bMorphKeepsPitch ? 0.0f : float(zone.m_iRootKey);
                if (const Envelope* const pPitch = preset.getZonePitchOffset(s, zone.m_iZone);
                    pPitch && !pPitch->empty()) {
                    const float fNow =
                        zone.PitchAt(*pPitch, zone.m_fStartTime + fWay * (zone.m_fEndTime - zone.m_fStartTime));
                    fOwn += zone.m_fBeside + (fNow - zone.m_fBeside) * (bResynth ? m_aPitchVariation[s][k] : 1.0f);
                    fKnownTune += fWeight * zone.m_fFineTune;
                } else if (zone.m_iAnalysisPitch == -1) { // only a sample: its tuning doesn't concern the others
                    fOwn += zone.m_fBeside;
                    fKnownTune -= fWeight * zone.m_fBeside;
                }
                fPitch += fWeight * fOwn;
                fTune += fWeight * ownTune(iLayer, zone);
            }
            const float fHeard = fPitch + fKnownTune;
            const float fTarget = m_bCorrectsPitch ? fAmount * (CorrectedPitch(iMode, fHeard) - fHeard) : 0.0f;
            if (k > 0) // the first point is the last one of the block before
                master.m_fCorrection = std::clamp(fTarget, master.m_fCorrection - fMost, master.m_fCorrection + fMost);
            m_aPitchOffsets[iLayer][k] = fPitch + fTune + master.m_fCorrection;
        }
    }
}

void QuasarVoice::recordingHz(int iLayer, const ActiveZone& zone, float* pHz) const
{
    const float fRatio = std::exp2(ownTune(iLayer, zone) / 12.0f);
    for (int k = 0; k < kPoints; ++k)
        pHz[k] = fRatio * m_aLayerHz[iLayer][k];
}
}
