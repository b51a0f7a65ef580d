/*
 * Computes the modulators that exist once for the whole engine and writes their points into the
 * arrays of block.m_ppModValues. advanceGlobalMods moves the generators on by a block, and the
 * trigger functions start them over. For the followers, readFollowerParams lists those in use, and
 * followModulators, followAudio and followVoices each serve the entries with their kind of tap.
 * Perform controls come from the pad while it glides to a snapshot, otherwise from the preset; the
 * mod wheel may then shift one of them before they pass through ramps.
 */
#include "platform/Random.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <cmath>

// Modulators that all voices and the effects share, and the player's controls: perform controls and snapshots

namespace QuasarAudioLib2 {

static constexpr float kGlideSeconds = 0.015f; // of a control that was turned

// The arrays hold kQuasarModulators entries, so a larger number in the preset must not get through
// to the loops.
static int Count(const EngineBlock& block, QuasarParamID id)
{
    return std::min(block.m_Preset.getIntParamValue(id), kQuasarModulators);
}

// The points of one modulator lie next to each other, followed by those of the next. The pointer
// leads into the shared array, so writing there publishes the values.
static float* Points(const EngineBlock& block, ModType eType, int i)
{
    return block.m_ppModValues[eType] + i * kQuasarBlockPoints;
}

void QuasarAudio::resetGlobalMods(QuasarPresetInterface* pPreset)
{
    for (PresetLfo& lfo : m_aLfos) {
        lfo = {};
        lfo.m_Lfo.trigger(0, 0, kLfoTable, m_Random);
    }
    std::fill_n(m_aAhdsrs, kQuasarModulators, PresetAhdsr());
    std::fill_n(m_aMsegs, kQuasarModulators, PresetMseg());
    std::fill_n(m_aSequencers, kQuasarModulators, PresetSequencer());
    for (auto& aLevels : m_aTapLevels)
        FillPoints(aLevels, 0);

    // Control ramps count in steps of 16 frames, but the volume takes a single step in a block.
    // The step lengths differ so that both glides last 15 ms.
    for (LinearRamp& ramp : m_aPerformRamps)
        ramp.SetTime(kGlideSeconds, 16 / m_fSampleRate);
    m_PerformVolume.SetTime(kGlideSeconds, kQuasarBlock / m_fSampleRate);
    // Makes the next stepPerformControls write all points, even if the targets happen to equal the
    // old ones.
    m_bPerformRests = false;
    // Without a preset the pad starts at 0, 0.
    m_aPad[0] = pPreset ? pPreset->getFloatParamValue(kRemixX) : 0;
    m_aPad[1] = pPreset ? pPreset->getFloatParamValue(kRemixY) : 0;
}

// In each block

void QuasarAudio::advanceGlobalMsegs(const EngineBlock& block)
{
    for (int i = 0, iCount = Count(block, kMsgNum); i < iCount; ++i)
        m_aMsegs[i].advance(block.m_Mods, i, block.m_fTempo, Points(block, kModMseg, i));
}

void QuasarAudio::advanceGlobalAhdsrs(const EngineBlock& block)
{
    const int iShown = block.m_Preset.getIntParamValue(kAhdCur);
    for (int i = 0, iCount = Count(block, kAhdNum); i < iCount; ++i)
        m_aAhdsrs[i].advance(block.m_Mods, i, block.m_fTempo, i == iShown, Points(block, kModAhdsr, i));
}

// With bHeard false, the sequencer moves on but gets no place for its points, and the array keeps
// the earlier ones.
void QuasarAudio::advanceGlobalSequencer(const EngineBlock& block, int i, bool bHeard)
{
    m_aSequencers[i].advance(block.m_Mods, i, block.m_fTempo, i == block.m_Preset.getIntParamValue(kSeqCur),
                             bHeard ? Points(block, kModSequencer, i) : nullptr);
}

void QuasarAudio::advanceGlobalLfo(const EngineBlock& block, int i, bool bHeard)
{
    // The address of the song position goes to advance in the one case, null in the other.
    const bool bInSong = block.m_Preset.getLfoTrigger(i) != 0; // else notes restart it
    m_aLfos[i].advance(block.m_Mods, i, block.m_fTempo, bInSong ? &block.m_dSongPosition : nullptr,
                       i == block.m_Preset.getIntParamValue(kLfoCur), bHeard ? Points(block, kModLfo, i) : nullptr,
                       m_Random);
}

// Sequencers and LFOs run on through silent blocks, so they are at the right place when sound
// returns; MSEGs and AHDSRs stand still there.
void QuasarAudio::advanceGlobalMods(const EngineBlock& block, bool bHeard)
{
    if (!block.m_bSilent) // the first note after silence restarts them
        advanceGlobalMsegs(block);
    for (int i = 0, iCount = Count(block, kSeqNum); i < iCount; ++i)
        advanceGlobalSequencer(block, i, bHeard);
    if (!block.m_bSilent)
        advanceGlobalAhdsrs(block);
    for (int i = 0, iCount = Count(block, kLfoNum); i < iCount; ++i)
        advanceGlobalLfo(block, i, bHeard);
}

// For new notes. Modulators that start over are advanced, too, so that this block has their beginning

void QuasarAudio::triggerGlobalMods(const EngineBlock& block)
{
    // A trigger setting of 0 means that notes restart the modulator; with another value it is
    // passed over here and keeps its place.
    QuasarPresetInterface& preset = block.m_Preset;
    for (int i = 0, iCount = Count(block, kAhdNum); i < iCount; ++i)
        if (preset.getAhdsrTrigger(i) == 0) {
            m_aAhdsrs[i].m_Ahdsr.trigger(true);
            // Writes to the same points as advanceGlobalAhdsrs; the later of the two calls in a
            // block decides what readers see.
            m_aAhdsrs[i].advance(block.m_Mods, i, block.m_fTempo, i == preset.getIntParamValue(kAhdCur),
                                 Points(block, kModAhdsr, i));
        }
    for (int i = 0, iCount = Count(block, kMsgNum); i < iCount; ++i)
        if (preset.getMsegTrigger(i) == 0) {
            m_aMsegs[i].m_Mseg.trigger();
            m_aMsegs[i].advance(block.m_Mods, i, block.m_fTempo, Points(block, kModMseg, i));
        }
    for (int i = 0, iCount = Count(block, kSeqNum); i < iCount; ++i)
        if (preset.getSeqTrigger(i) == 0) {
            m_aSequencers[i].m_Sequencer.trigger();
            advanceGlobalSequencer(block, i);
        }
    for (int i = 0, iCount = Count(block, kLfoNum); i < iCount; ++i)
        if (preset.getLfoTrigger(i) == 0) {
            // Unlike the others, the LFO is triggered through its wrapper, which is given the
            // modulation, the tempo and the random source for its start.
            m_aLfos[i].trigger(block.m_Mods, i, block.m_fTempo, i == preset.getIntParamValue(kLfoCur), m_Random);
            advanceGlobalLfo(block, i);
        }
}

// Pays no regard to the trigger setting. With bOnlyReleased, envelopes that are still held go on
// undisturbed; otherwise all of them begin from a fresh state. No points are written until the
// next advance.
void QuasarAudio::triggerGlobalAhdsrs(const EngineBlock& block, bool bOnlyReleased)
{
    for (int i = 0, iCount = Count(block, kAhdNum); i < iCount; ++i)
        if (!bOnlyReleased)
            m_aAhdsrs[i] = {}; // also their controls, which may have been turned while nothing was heard
        else if (m_aAhdsrs[i].m_Ahdsr.isReleased())
            m_aAhdsrs[i].m_Ahdsr.trigger(true);
}

void QuasarAudio::releaseGlobalAhdsrs(const EngineBlock& block, int iOffset)
{
    // Other held notes keep the shared envelopes up. The voices must have handled the note-off
    // before this question.
    if (m_Voices.holdsNotes())
        return;
    // The held flag falls for the whole block, whereas the envelopes below learn the exact moment.
    FillPoints(block.NoteProperty(kNoteHeld), 0.0f);
    // Goes through the whole array, not just the number set in the preset. One that is released
    // already is left alone, or its release would start again. The offset becomes seconds: 48
    // frames at 48 kHz are 1 ms.
    for (PresetAhdsr& ahdsr : m_aAhdsrs)
        if (!ahdsr.m_Ahdsr.isReleased())
            ahdsr.m_Ahdsr.release(float(iOffset) / m_fSampleRate);
}

// Restarts MSEGs whatever their trigger setting; their points follow with the next advance.
void QuasarAudio::triggerGlobalMsegs(const EngineBlock& block)
{
    for (int i = 0, iCount = Count(block, kMsgNum); i < iCount; ++i)
        m_aMsegs[i].m_Mseg.trigger();
}

// Envelope followers

void QuasarAudio::resetFollower(int i)
{
    PresetFollower& follower = m_Followers[size_t(i)];
    follower.m_Follower.reset();
    follower.m_Gain.reset();
    follower.m_Attack.reset();
    follower.m_Release.reset();
    // The follow functions skip followers that aren't in use, so an old level would otherwise stay
    // in the array.
    FillPoints(m_apModValues[kModEnvFollower] + i * kQuasarBlockPoints, 0);
}

// Goes by the list from the latest readFollowerParams, which therefore has to run before the
// follow functions of a block. The call must not change the list.
template <class F> void QuasarAudio::forFollowersInUse(F&& call)
{
    for (const FollowerInUse& follower : m_FollowersInUse)
        call(follower.m_iNumber, follower.m_iTap);
}

void QuasarAudio::readFollowerParams(const EngineBlock& block)
{
    QuasarPresetInterface& preset = block.m_Preset;
    // A copy, since the list is rebuilt in place and the old one is needed to find the followers
    // that dropped out.
    const auto before = m_FollowersInUse;
    m_FollowersInUse.clear();
    // The tap decides who serves the follower: -1, for one that listens to a modulator, goes to
    // followModulators; 0 up to kFirstGlobalTap - 1 to followVoices; higher ones to followAudio.
    for (int i = 0, iCount = Count(block, kEfNum); i < iCount; ++i)
        if (preset.isEnvFollowerInUse(i))
            m_FollowersInUse.push_back(
                { i, preset.getEnvFollowerType(i) == kModEnvFollower ? preset.getEnvFollowerSource(i) : -1 });
    // A follower that isn't used any more doesn't come back with its old level
    for (const FollowerInUse& follower : before)
        if (std::none_of(m_FollowersInUse.begin(), m_FollowersInUse.end(),
                         [&](const FollowerInUse& now) { return now.m_iNumber == follower.m_iNumber; }))
            resetFollower(follower.m_iNumber);
    const int iShown = preset.getIntParamValue(kEfCur);
    forFollowersInUse([&](int i, int iTap) {
        const bool bOfVoices = iTap >= 0 && iTap < kFirstGlobalTap; // then the voices show it
        m_Followers[i].readParams(block.m_Mods, i, i == iShown && !bOfVoices);
    });
}

void QuasarAudio::followModulators(const EngineBlock& block)
{
    forFollowersInUse([&](int i, int iTap) {
        if (iTap < 0)
            m_Followers[i].followModulator(block.m_Mods, i, Points(block, kModEnvFollower, i));
    });
}

void QuasarAudio::followAudio(const EngineBlock& block, FollowerTap eTap, const float* pLeft, const float* pRight)
{
    forFollowersInUse([&](int i, int iTap) {
        if (iTap != eTap)
            return;
        m_Followers[i].followAudio(pLeft, pRight, Points(block, kModEnvFollower, i));
        // Several followers may share a tap. Each gets its own points above, but the levels of the
        // tap are measured for the first one alone, until the flag is cleared again.
        if (std::exchange(m_aTapMeasured[eTap - kFirstGlobalTap], true))
            return;
        float* pLevels = m_aTapLevels[eTap - kFirstGlobalTap];
        // The last point of the previous measurement becomes the first of this one, so the curve
        // has no gap. It must be moved before MeasureLevels writes from index 1 on.
        pLevels[0] = pLevels[4];
        EnvelopeFollowerBlock::MeasureLevels(pLeft, pRight, pLevels + 1);
    });
}

void QuasarAudio::followVoices(const EngineBlock& block)
{
    forFollowersInUse([&](int i, int iTap) {
        if (iTap < 0 || iTap >= kFirstGlobalTap)
            return;
        float* const pPoints = Points(block, kModEnvFollower, i);
        float aLeast[kQuasarBlockPoints]; // the least values: a voice may end before its follower is at rest
        // Taken before the points are cleared, as the fall has to start from the previous level.
        std::copy_n(pPoints, kQuasarBlockPoints, aLeast);
        m_Followers[i].letGo(m_fSampleRate, aLeast);
        // If no voice contributes, the points stay 0 and the falling level alone counts.
        FillPoints(pPoints, 0);
        m_Voices.computeGlobalEnvFollowerModValues(block.m_Preset, iTap, i, block.m_ppModValues[kModEnvFollower]);
        // The greater value wins: with 0.2 from the voices and 0.6 still left of the fall, the
        // follower shows 0.6 and doesn't drop when a loud voice ends.
        for (int k = 0; k < kQuasarBlockPoints; ++k)
            pPoints[k] = std::max(pPoints[k], aLeast[k]);
    });
}

// Perform controls. Eight snapshots of them lie on the edges of the transform pad, in two rows of four

void QuasarAudio::switchToSnapshot(int iSnapshot)
{
    if (!m_pPreset)
        return;
    // A setting of 0.5 gives 16, the table entry for the length of the glide. From 31.5 on there
    // is no glide, and stepPadGlide takes the place from the preset.
    const float fRate = 32 * m_pPreset->getFloatParamValue(kRemxRate);
    m_PadGlide = {};
    if (iSnapshot < 0 || int(fRate + 0.5f) >= 32) // at once
        return;
    iSnapshot = std::min(iSnapshot, 7);
    int iRates;
    const float* pRates = getRateSyncTable(kRateSyncAll, iRates);
    // Starts where the pad is now, so a snapshot chosen during a glide continues from there
    // without a jump.
    std::copy_n(m_aPad, 2, m_PadGlide.m_aFrom);
    // Snapshot 5 lies in column 1 of the second row: x = 1/3, y = 0. Snapshots 0 to 3 have y = 1.
    m_PadGlide.m_aTo[0] = float(iSnapshot % 4) / 3;
    m_PadGlide.m_aTo[1] = iSnapshot < 4 ? 1.0f : 0.0f;
    m_PadGlide.m_fBeats = pRates[std::clamp(int(fRate), 0, iRates - 1)];
    // An elapsed time from 0 on, but below the length, marks a glide under way.
    m_PadGlide.m_fElapsed = 0;
}

// Moves the pad on its way to a snapshot. False: it isn't on the way. pControls: 16 values; fVolume: the volume
bool QuasarAudio::stepPadGlide(const EngineBlock& block, float* pControls, float& fVolume)
{
    // 2 beats at tempo 120 make 1 second. Worked out in each block, so the present tempo counts;
    // the lower limit avoids a division by zero.
    const float fSeconds = m_PadGlide.m_fBeats * 60 / std::max(block.m_fTempo, 1.0f);
    if (m_PadGlide.m_fElapsed < 0 || m_PadGlide.m_fElapsed >= fSeconds) {
        // At rest, pControls and fVolume stay unset, and the caller has to fill them from the
        // preset.
        m_PadGlide.m_fBeats = m_PadGlide.m_fElapsed = -1;
        m_aPad[0] = block.m_Preset.getFloatParamValue(kRemixX);
        m_aPad[1] = block.m_Preset.getFloatParamValue(kRemixY);
        return false;
    }
    // Read before the time moves on, so the first block is exactly at the start. The end comes
    // from the preset, in the branch above.
    const float fWay = m_PadGlide.m_fElapsed / fSeconds;
    m_PadGlide.m_fElapsed += kQuasarBlock / m_fSampleRate;
    for (int i = 0; i < 2; ++i)
        m_aPad[i] = m_PadGlide.m_aFrom[i] + (m_PadGlide.m_aTo[i] - m_PadGlide.m_aFrom[i]) * fWay;

    constexpr int kSnapshots = 8, kRecord = 10; // a control's values in all snapshots, then the one it is locked at
    float aWeights[kSnapshots];
    TShared<float> const *pRecords, *pVolumes;
    TShared<bool> const* pLocks;
    block.m_Preset.getPerformControlData(&pRecords, &pVolumes, &pLocks);
    block.m_Preset.computePerformWeightsFromXY(aWeights, m_aPad[0], m_aPad[1]);
    const auto mix = [&](TShared<float> const* pValues) {
        float fSum = 0;
        for (int k = 0; k < kSnapshots; ++k)
            fSum += aWeights[k] * pValues[k];
        return std::clamp(fSum, 0.0f, 1.0f);
    };
    // The last perform value is the mod wheel, which snapshots don't hold; the caller adds it.
    for (int c = 0; c < kNumPerformValues - 1; ++c) {
        // The record of control 2 begins at entry 20, and its locked value is entry 28.
        TShared<float> const* pRecord = pRecords + c * kRecord;
        pControls[c] = pLocks[c] ? pRecord[kSnapshots].Get() : mix(pRecord);
    }
    fVolume = mix(pVolumes);
    return true;
}

void QuasarAudio::stepPerformControls(const EngineBlock& block, bool bJumps)
{
    QuasarPresetInterface& preset = block.m_Preset;
    constexpr int kWheel = kNumPerformValues - 1;
    float aControls[kNumPerformValues], fVolume;
    if (!stepPadGlide(block, aControls, fVolume)) {
        for (int c = 0; c < kWheel; ++c)
            aControls[c] = preset.getFloatParamValue(kContrl1 + c);
        fVolume = preset.getFloatParamValue(kPerVol);
    }

    // The mod wheel may move one of the other controls: up, or down
    const float fWheel = aControls[kWheel] = preset.getFloatParamValue(kModWheel);
    // Targets below kWheel go up, the next kWheel ones down. With a control at 0.4 and the wheel
    // at 0.5, up gives 0.4 + 0.5 * 0.6 = 0.7 and down gives 0.2. A wheel at 0 changes nothing, and
    // other target numbers leave all controls alone.
    if (!preset.getBoolParamValue(kLegModWl)) {
        const int iTarget = preset.getIntParamValue(kPerModWl);
        if (iTarget >= 0 && iTarget < kWheel)
            aControls[iTarget] += fWheel * (1 - aControls[iTarget]);
        else if (iTarget >= kWheel && iTarget < 2 * kWheel)
            aControls[iTarget - kWheel] *= 1 - fWheel;
    }

    // The points in the array already show these values, so nothing needs writing. The volume
    // isn't covered by the flag and still has to take its step.
    if (m_bPerformRests && std::equal(aControls, aControls + kNumPerformValues, m_aPerformTargets))
        return stepPerformVolume(fVolume, bJumps);
    std::copy_n(aControls, kNumPerformValues, m_aPerformTargets);
    m_bPerformRests = true;
    for (int c = 0; c < kNumPerformValues; ++c) {
        if (bJumps)
            m_aPerformRamps[c].Snap(aControls[c]);
        m_aPerformRamps[c].SetTarget(aControls[c]);
        m_aPerformRamps[c].StepBlock(Points(block, kModPerform, c));
        // Looks at the first point: if it is at the target, the ramp had arrived before this block
        // and all points are equal. The last point could be there after a slope, which would then
        // stay in the array.
        m_bPerformRests &= Points(block, kModPerform, c)[0] == aControls[c]; // and will stay there
    }
    stepPerformVolume(fVolume, bJumps);
}

// One step stands for a whole block, as set up in resetGlobalMods, so this must run once in each
// block on both paths of stepPerformControls.
void QuasarAudio::stepPerformVolume(float fVolume, bool bJumps)
{
    if (bJumps)
        m_PerformVolume.Snap(fVolume);
    m_PerformVolume.SetTarget(fVolume);
    m_PerformVolume.Step();
}

// Passes on the ID alone, without the value, and does nothing if there is no receiver.
void QuasarAudio::sendParameterValueToHost(QuasarParamID id)
{
    if (m_pMessageReceiver)
        m_pMessageReceiver->sendMessage(id);
}
}
