/*
 * Takes a voice from the start of a note to its end. noteOn stores the note, resets what the last
 * one left behind and calls retrigger, which fills the note properties and starts the modulators.
 * From there setGlide can move the voice to another note without triggering its modulators,
 * noteOff releases it while it sounds on, and kill fades it out within 5 ms. m_eStage records how
 * far a note has come, and m_dTime counts its seconds from 0 in noteOn.
 */
#include "platform/Random.h"
#include "quasar/ElementModes.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// How notes start, change and end

namespace QuasarAudioLib2 {

static constexpr double kKillSeconds = 0.005;

void QuasarVoice::noteOn(const EngineBlock& block, const VoiceNote& note, const VoiceStart& start)
{
    const float fTo = float(note.m_iNote) + note.m_fPitchOffset;
    // Without a start pitch above 0, the glide sets out from where this voice is now. getPitch
    // therefore has to be read before the note and the time are replaced below.
    if (start.m_fGlideTime > 0.0f)
        m_Pitch = { 0.0, start.m_fStartPitch > 0.0f ? start.m_fStartPitch : getPitch(), double(start.m_fGlideTime),
                    fTo };
    else
        m_Pitch = { 0.0, fTo, 0.0, fTo };

    m_iSource = start.m_iSource;
    m_iNote = note.m_iNote;
    m_fPitchOffset = note.m_fPitchOffset;
    m_iOriginalKey = note.m_iOriginalKey;
    m_iVelocity = note.m_iVelocity;
    m_iContext = note.m_iContext;
    m_iChannel = note.m_iChannel;
    // Has to come before the voice is marked as held and before retrigger: it asks isPlaying and
    // m_bMono, which still describe the voice as it was.
    takeSources(block, note);
    setKeyDown(note.m_bHeld);
    m_bGivesWay = false;
    // A time of 0 marks the first block of a note: controllers snap to their targets, filter sends
    // change racks without a crossfade, and kill ends the voice at once.
    m_dTime = m_fKeyBend = 0.0f;
    m_uSounds = m_uFiltered = 0;
    if (block.m_Preset.resetPolyPB(m_iNote))
        block.m_Audio.sendParameterValueToHost(kPolPB000 + m_iNote);
    sendNoteOn(block);
    resetRenderers();
    resetFilters();
    std::fill_n(m_aLfos, kQuasarModulators, PresetLfo());
    std::fill_n(m_aAhdsrs, kQuasarModulators, PresetAhdsr());
    std::fill_n(m_aSequencers, kQuasarModulators, PresetSequencer());
    for (PresetFollower& follower : m_Followers) {
        follower.m_Follower.reset();
        follower.m_Gain.reset();
        follower.m_Attack.reset();
        follower.m_Release.reset();
    }
    std::fill_n(m_aPeaks, std::size(m_aPeaks), 0.0f);
    retrigger(block, m_iVelocity, note.m_iOffset, start.m_Steps, start.m_bLegato, false);
    // Even a voice that may need two channels starts with one while it has no pan offset, and
    // m_bCentred remembers that it may have to split. retrigger has to run first, as it decides
    // m_bMono.
    m_bCentred = !m_bMono && m_fPanOffset == 0.0f; // until leaveCentre
    m_bMono |= m_bCentred;
}

void QuasarVoice::takeSources(const EngineBlock& block, const VoiceNote& note)
{
    std::copy_n(note.m_aSources, kQuasarSources, m_aTriggered);
    m_fPanOffset = note.m_fPanOffset;
    // A voice that already sounds with one channel has to split before the new offset can move it
    // to a side.
    if (isPlaying() && m_bMono && m_fPanOffset != 0.0f && !block.m_Preset.isMobixMonoVoices())
        leaveCentre();

    // Of the sources that play partials, a recording leads
    m_iMasterAdditiveSource = -1;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!m_aTriggered[s] || !block.m_Preset.isSourceOn(s) || !block.m_Preset.isAdditiveOn(s))
            continue;
        const bool bRecording = block.m_Preset.getAdditiveMode(s) == kAdditiveResynthesis;
        // The first source found is kept until a recording turns up, which ends the search. If
        // source 0 plays plain partials and source 2 a recording, 2 leads.
        if (bRecording || m_iMasterAdditiveSource == -1)
            m_iMasterAdditiveSource = s;
        if (bRecording)
            break;
    }
    // With no such source the index becomes 0, so that it can be used on arrays without a test.
    m_iMasterAdditiveSource = std::max(m_iMasterAdditiveSource, 0);
}

// Only sources that play the note take a turn of their round robin
void QuasarVoice::sendNoteOn(const EngineBlock& block)
{
    // An m_iSource of -1 means that this voice plays all sources. Without m_pAudio nothing is
    // sent.
    for (int s = 0; s < kQuasarSources && m_pAudio; ++s)
        if (m_iSource == -1 || m_iSource == s)
            m_pAudio->sendNoteOn(s, m_iNote, m_iVelocity,
                                 m_aTriggered[s] && HasZone(block, s, m_iNote, m_fPitchOffset));
}

// bKeepLevels is for a voice whose sound goes on: its delay, its number of channels and the values
// of its own followers then stay as they are.
void QuasarVoice::retrigger(const EngineBlock& block, int iVelocity, int iOffset, const NoteSteps& steps, bool bLegato,
                            bool bKeepLevels)
{
    m_bLegato = bLegato;
    m_iVelocity = iVelocity;
    activateZones(block, false);
    takeModulators(block, bKeepLevels);
    if (!bKeepLevels) {
        // The voice computes whole blocks from its own start, and addOutput shifts them by this
        // many samples. Clearing m_uLate drops the samples of an earlier note that still wait
        // there.
        m_iDelay = iOffset;
        m_uLate = 0;
        m_bMono = !needsStereo(block.m_Preset);
    }

    // Has to follow takeModulators, which overwrites the voice's values with those of the engine.
    setNoteProperties(block);
    FillPoints(notePoints(kNoteSpeed), steps.m_fSpeed);
    FillPoints(notePoints(kNoteHeld), 1.0f);
    FillPoints(notePoints(kNoteFlipFlop), steps.m_fFlipFlop);
    FillPoints(notePoints(kNoteFlipFlop2), steps.m_fFlipFlop2);
    FillPoints(notePoints(kNoteStepped4), steps.m_fStepped4);
    FillPoints(notePoints(kNoteStepped8), steps.m_fStepped8);
    FillPoints(notePoints(kNoteStepped16), steps.m_fStepped16);
    FillPoints(notePoints(kNoteMax), 1.0f);
    FillPoints(notePoints(kNoteSteppedA2), steps.m_fSteppedA2);
    FillPoints(notePoints(kNoteSteppedA3), steps.m_fSteppedA3);
    FillPoints(notePoints(kNoteSteppedA4), steps.m_fSteppedA4);
    for (int s = 0; s < kQuasarSources; ++s)
        FillPoints(notePoints(kNotePlayheadA + s), 0.0f);
    // These values are held, so a step within the last block must not be repeated
    for (int i = kNoteArpModA1; i < kNoteKeyFollowPitchFixed; ++i)
        FillPoints(notePoints(i), notePoints(i)[kQuasarBlockPoints - 1]);
    startModulators(block, bKeepLevels);
}

// Takes the engine's values, but not those of followers that have heard other notes
void QuasarVoice::takeModulators(const EngineBlock& block, bool bKeepLevels)
{
    QuasarPresetInterface& preset = block.m_Preset;
    float* const pFollowers = m_apModValues[kModEnvFollower];
    // Stays at 0 unless levels are kept, so the followers of a new note start from silence.
    float aOwn[kQuasarModulators * kQuasarBlockPoints] = {};
    if (bKeepLevels)
        std::copy_n(pFollowers, std::size(aOwn), aOwn);
    std::copy_n(block.m_pModStore, kNumModValues, m_aModValues);
    // The copy above has replaced all followers. Those of type kModEnvFollower that listen to
    // modulators keep the engine's values, the others get their own back.
    for (int i = 0, iCount = std::min(preset.getIntParamValue(kEfNum), kQuasarModulators); i < iCount; ++i)
        if (preset.getEnvFollowerType(i) != kModEnvFollower ||
            preset.getEnvFollowerSource(i) < VoiceSound::kHearsModulators)
            CopyPoints(aOwn + i * kQuasarBlockPoints, pFollowers + i * kQuasarBlockPoints);
}

void QuasarVoice::setNoteProperties(const EngineBlock& block)
{
    // computePitch may later overwrite the two key follow values without "Fixed" as the pitch
    // moves, while the fixed ones keep the key set here. setGlide comes here too, so a glide also
    // draws new random values.
    const float fTuned = TunedKeyFollow(block.m_Preset, float(m_iNote) + m_fPitchOffset);
    FillPoints(notePoints(kNoteVelocity), float(m_iVelocity) / 127.0f);
    FillPoints(notePoints(kNoteKeyFollowFixed), KeyFollow(m_iNote));
    FillPoints(notePoints(kNoteKeyFollow), KeyFollow(m_iNote));
    FillPoints(notePoints(kNoteAftertouch), 0.0f);
    FillPoints(notePoints(kNoteKeyFollowPitchFixed), fTuned);
    FillPoints(notePoints(kNoteKeyFollowPitch), fTuned);
    for (int i = 0; i < 4; ++i)
        FillPoints(notePoints(kNoteRandom1 + i), block.m_Random.Uniform());
}

void QuasarVoice::startModulators(const EngineBlock& block, bool bKeepLevels)
{
    const Context c(block, *this);
    const int iLfos = block.m_Preset.getIntParamValue(kLfoNum);
    for (int i = 0; i < kQuasarModulators; ++i) { // each draws its random values, whether it is used or not
        if (i < iLfos)
            m_aLfos[i].trigger(c.m_Mods, i, block.m_fTempo, m_bDisplayed, block.m_Random);
        else
            m_aLfos[i].m_Lfo.trigger(0.0f, 0.0f, kLfoTable, block.m_Random);
        m_aAhdsrs[i].m_Ahdsr.trigger(!bKeepLevels);
        m_aMsegs[i].m_Mseg.trigger();
        m_aSequencers[i].m_Sequencer.trigger();
    }
}

// Whether both channels can differ. A voice that needs only one takes half the time
bool QuasarVoice::needsStereo(QuasarPresetInterface& preset) const
{
    if (preset.isMobixMonoVoices())
        return false;
    const auto LeavesCentre = [&](QuasarParamID id) {
        // Both limits start at the centre, so a pan for which nothing is written counts as
        // centred. One that can move either way needs two channels, even if it rests in the middle
        // now.
        float fMin = 0.5f, fMax = 0.5f;
        preset.getParamMinMax(id, fMin, fMax, false);
        return std::abs(fMin - 0.5f) > 0.0001f || std::abs(fMax - 0.5f) > 0.0001f;
    };
    if (m_fPanOffset != 0.0f || LeavesCentre(kPan))
        return true;
    for (int s = 0; s < kQuasarSources; ++s)
        if (preset.isSourceOn(s) && (preset.isSourceStereo(s) || LeavesCentre(kAPan + s)))
            return true;
    return false;
}

void QuasarVoice::noteOff(const EngineBlock& block, int iOffset)
{
    // A note is released once. A repeated note-off must not start the release of its envelopes
    // again.
    if (!isGateOpen())
        return;
    m_eStage = kReleased;
    if (m_pAudio)
        m_pAudio->sendNoteOff(m_iSource, m_iNote);
    activateZones(block, true);
    FillPoints(notePoints(kNoteHeld), 0.0f);

    // A block later: levels already move from the start of the block in which the release begins
    const float fSeconds = float(iOffset - m_iDelay + kQuasarBlock) / m_fSampleRate;
    // m_iDelay is taken off because the voice's own time begins that many samples into a block:
    // with a delay of 10, a note-off at 30 lies 20 samples into the voice's block, plus the one
    // block added.
    for (PresetAhdsr& ahdsr : m_aAhdsrs)
        ahdsr.m_Ahdsr.release(fSeconds);
    const Context c(block, *this);
    for (int i = 0, iCount = std::min(block.m_Preset.getIntParamValue(kMsgNum), kQuasarModulators); i < iCount; ++i)
        m_aMsegs[i].release(c.m_Mods, i);
}

void QuasarVoice::kill()
{
    // Asked before the stage changes. A voice that was released has already sent its note-off.
    if (isGateOpen() && m_pAudio)
        m_pAudio->sendNoteOff(m_iSource, m_iNote);
    // A second kill must not start the fade again from full level.
    if (!isPlaying() || isKilled())
        return;
    m_eStage = kKilled;
    // processOutput multiplies the volume by this fade, which takes 240 samples at 48000 Hz, and
    // stops the voice once it is silent.
    m_Fade = { m_dTime, 1.0f, m_dTime + kKillSeconds, 0.0f };
    if (m_dTime == 0.0)
        stopPlaying(); // nothing of it was heard yet
}

bool QuasarVoice::setGlide(const EngineBlock& block, int iNote, float fPitchOffset, int iOriginalKey, float fGlideTime,
                           int iChannel)
{
    const bool bOther = iNote != m_iNote;
    if (bOther) {
        // Checked before anything changes, so that a refused glide leaves the voice as it was.
        if (!HasZone(block, m_iSource, iNote, fPitchOffset))
            return false;
        // Goes out while m_iNote is still the old key; the note-on for the new key follows once it
        // is stored.
        if (m_pAudio)
            m_pAudio->sendNoteOff(m_iSource, m_iNote);
    }
    m_iNote = iNote;
    m_fPitchOffset = fPitchOffset;
    if (bOther)
        sendNoteOn(block);
    m_iOriginalKey = iOriginalKey;
    if (std::exchange(m_iChannel, iChannel) != iChannel) // how controllers moved there for other notes isn't heard
        for (auto& aRows : m_aControllers)
            aRows[iChannel + 1].Snap(aRows[iChannel + 1].m_fTarget);
    m_eStage = kKeyDown;
    m_bGivesWay = false;
    const float fTo = float(iNote) + fPitchOffset;
    // Starting from the present time and pitch, a new glide can take over from one still under
    // way. From 60 to 67 in 0.1 s at time 2.0 gives 2.0, 60, 2.1, 67. Without a glide time both
    // ends are the target, and the pitch jumps.
    m_Pitch = fGlideTime > 0.0f ? Glide{ m_dTime, getPitch(), m_dTime + double(fGlideTime), fTo }
                                : Glide{ 0.0, fTo, 0.0, fTo };
    setNoteProperties(block);
    return true;
}
}
