/*
 * Renders one block of sound from a preset, MIDI events and the host's transport. process()
 * gathers the inputs in an EngineBlock, which the later steps share and which it updates twice on
 * the way. Voices are rendered first; racks 1 and up then pass their sound to the main rack, rack
 * 0, or straight to the output, and the main rack joins the output when the master gain is
 * applied. Counters of quiet frames, one for the engine and one for each further rack, decide when
 * effects may rest after the last sound. The limiter comes last, so previews pass through it too.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

// The order of work in a block: modulators, notes, voices, effects, output

namespace QuasarAudioLib2 {

// Both outputs are overwritten with kQuasarBlock frames. Silence is tested three times, because
// events and then arpeggiators can start voices; the mixing at the end goes by the last answer.
void QuasarAudio::process(QuasarPresetInterface& preset, int iHostFrames, int iEvents, QuasarMidiEvent* pEvents,
                          float fBPM, bool bRunning, double dSongPosition, bool bCanChangeMidiMonoMode,
                          float* pSideLeft, float* pSideRight, float* pLeft, float* pRight)
{
    // Reading the flag also clears it, so a reset is acted on in one block only.
    const bool bJustReset = std::exchange(m_bJustReset, false);
    // A used voice, or a tail counter of 0, means that sound may still be heard, and values then
    // have to glide. Without either they can jump to where they belong.
    const bool bQuiet = m_Voices.usedVoices().empty() && m_iTailFrames > 0; // there is nothing to glide from
    if (bJustReset) {
        if (m_bReproducible)
            m_Random.state = kRandomSeed;
        m_bInSong = false;
    }
    // This stays set after the transport stops, until no voice is left (see below), so that
    // arpeggiators don't break off with the transport.
    m_bInSong |= bRunning;
    m_pPreset->recordMotion();
    // LFOs beyond the preset's number must read as unipolar, so all flags are cleared before those
    // in use are set.
    std::fill_n(m_aLfoBipolar, kQuasarModulators, false);
    const int iLfos = std::min(preset.getIntParamValue(kLfoNum), kQuasarModulators);
    for (int i = 0; i < iLfos; ++i)
        m_aLfoBipolar[i] = preset.isLfoBipolar(i);

    // If the shell can't change the mode, each note has a channel of its own
    const int iMidiMonoMode = bCanChangeMidiMonoMode ? preset.getIntParamValue(kMidiMonoMode) : 1;
    const ModSources mods(preset, m_fSampleRate, m_apModValues, m_aLfoBipolar);
    // A tempo of 0 or less counts as not told and is replaced by kTempoUntilTold, so m_fTempo can
    // be used without a check. m_bSongStarts holds only in the block where bRunning turns from
    // false to true, because m_bRan takes the new state in the same expression.
    EngineBlock block{
        .m_Audio = *this,
        .m_Preset = preset,
        .m_Random = m_Random,
        .m_fSampleRate = m_fSampleRate,
        .m_fTempo = fBPM > 0.0f ? fBPM : kTempoUntilTold,
        .m_dSongPosition = dSongPosition,
        .m_bRunning = bRunning,
        .m_bSongStarts = !std::exchange(m_bRan, bRunning) && bRunning,
        .m_bTempoTold = fBPM > 0.0f,
        .m_iHostFrames = iHostFrames,
        .m_bSilent = isSilent(),
        .m_Mods = mods,
        .m_ppModValues = m_apModValues,
        .m_pModStore = m_aModStore,
        .m_pLfoBipolar = m_aLfoBipolar,
        .m_pKeyswitches = m_aKeyswitches,
        .m_bPerSource = preset.isPerSourceVoiceMode(),
        .m_bEqualPowerXFade = preset.getBoolParamValue(kEPXfade),
        .m_bShown = m_Display.m_iWatched > 0,
        .m_bSameChance = m_bReproducible,
        .m_iMidiMonoMode = iMidiMonoMode,
        .m_iBaseChannel = iMidiMonoMode - 1,
        .m_iBendRange = bCanChangeMidiMonoMode ? preset.getIntParamValue(kMidiMonoPitchbendRange) : 48,
        .m_pBends = m_aBendPoints,
        .m_pLeft = pLeft,
        .m_pRight = pRight,
        .m_pBuses = m_aBuses,
    };

    selectSnapshots(iEvents, pEvents);
    stepPerformControls(block, bQuiet);
    // Global modulators also count as heard while an editor watches, a key is held or a follower
    // is in use, even if the engine itself is silent.
    const bool bHeard =
        !block.m_bSilent || iEvents || block.m_bShown || m_Voices.hasKeys() || !m_FollowersInUse.empty();
    advanceGlobalMods(block, bHeard);
    readFollowerParams(block);
    for (int s = 0; s < kQuasarSources; ++s) {
        const ControlSignal& signal = *preset.getCSParamValue(kAIntKSw + s);
        m_aKeyswitchRenderers[s].skipGlide(signal);
        // Rounds to the nearest of ten steps: 0 gives 0, 0.5 gives int(4.5 + 0.5) = 5, and 1 gives
        // 9. The block points to this array, so it has to be filled before the events are
        // processed.
        m_aKeyswitches[s] = int(9.0f * m_aKeyswitchRenderers[s].getEndValue(mods, signal, true) + 0.5f);
    }

    block.m_bRunning = m_bInSong; // for arpeggiators
    m_Voices.updateArpStatus(block, bJustReset);
    m_Voices.processNoteOnsForTransferredNotes(block);
    processEvents(block, iEvents, pEvents);
    stepMidiControllers(bQuiet);
    // The events may have started voices since the block was set up, and the arpeggiators need the
    // present state.
    block.m_bSilent = isSilent();
    m_Voices.processArp(block);
    releaseGlobalAhdsrs(block, 0); // the pedal, a latch or a message may have ended the last note
    if (!bRunning && m_Voices.usedVoices().empty())
        m_bInSong = false;
    smoothPitchBend(bQuiet, iMidiMonoMode != 0);

    ClearBlocks(pLeft, 1);
    ClearBlocks(pRight, 1);
    followModulators(block);
    std::fill_n(m_aTapMeasured, std::size(m_aTapMeasured), false);
    const bool bSilent = isSilent(); // unless an arpeggiator has played
    // In silence the mask becomes 0, so when sound returns, each rack that works counts as rested.
    // If the mask goes from binary 001 to 101, rack 0 carries on and rack 2 starts anew.
    const unsigned uWorked = std::exchange(m_uActiveRacks, bSilent ? 0 : activeRacks(preset));
    for (int iRack = 0; iRack < kQuasarRacks; ++iRack) {
        if (!(m_uActiveRacks >> iRack & 1))
            continue;
        // Buses are mixed into, so they have to be empty before the voices and the other racks add
        // to them.
        ClearBlocks(Bus(iRack), 2);
        if (!(uWorked >> iRack & 1)) { // the rack has rested: changes since then hold at once
            m_aSendRenderers[iRack].reset();
            m_Racks.StartAnew(iRack);
        }
    }
    m_Voices.process(block);
    stepPlayheads(block);
    followAudio(block, kTapSideChain, pSideLeft, pSideRight);
    if (!bSilent) {
        // Only the voices' direct sound is in the output at this point; each rack has a DC blocker
        // of its own.
        m_OutputDCBlocker.Process(pLeft, pRight, m_fSampleRate);
        if (m_iTailFrames < TailLimit())
            processRacks(block);
    }
    // This is called in silence too, because the gain has to follow its controls while nothing
    // sounds.
    applyMasterGain(block, bQuiet, bSilent);
    followAudio(block, kTapOutput, pLeft, pRight);
    followVoices(block);
    updateDisplay(block);
    // Previews are added after the master gain and the output tap, so neither the volume nor the
    // followers of that tap are affected by them.
    for (QuasarPreviewVoice& voice : m_aPreviewVoices)
        voice.process(preset, m_Shared, m_Random, pLeft, pRight);
    m_AudioPreview.Add(pLeft, pRight, kQuasarBlock);
    limitOutput(preset, pLeft, pRight);
}

// The position of each source's newest voice in its recording
void QuasarAudio::stepPlayheads(const EngineBlock& block)
{
    // A source without a voice gets no new target, so its playhead stays with the last one. A
    // voice with no active zone sends it to 0.
    for (int s = 0; s < kQuasarSources; ++s) {
        const QuasarVoice* const pVoice = block.m_bPerSource ? m_Voices.getNewestVoiceForSource(s) : nullptr;
        if (pVoice) { // none if voices play all sources at once
            const int iZone = pVoice->getFirstActiveZoneWithinSource(s);
            const float f = iZone == -1 ? 0.0f : pVoice->getZoneTime(s, iZone, &block.m_Preset);
            m_aPlayheads[s].SetTarget(std::clamp(f, 0.0f, 1.0f));
        }
        m_aPlayheads[s].StepBlock(block.NoteProperty(kNotePlayheadA + s));
    }
}

// A bit for each rack that works: something is sent there, or was and still echoes
unsigned QuasarAudio::activeRacks(QuasarPresetInterface& preset) const
{
    // Bit 0 is always set, as the main rack takes in the others. Routings 1 and 2 give 2u << 0,
    // rack 1; routings 7 and 8 give 2u << 3, rack 4. The division binds more tightly than the
    // shift.
    unsigned uActive = 1;
    for (int iRack = 1; iRack < kQuasarRacks; ++iRack)
        if (m_aiQuietFrames[iRack] < TailLimit())
            uActive |= 1u << iRack;
    // Routings of sources: 0 none, then two numbers for each rack; of filters: the rack
    for (int s = 0; s < kQuasarSources; ++s)
        if (const int iRouting = preset.getIntParamValue(kSAEfxRot + s); iRouting >= 1 && iRouting <= 8)
            uActive |= 2u << (iRouting - 1) / 2;
    for (int i = 0; i < 2; ++i)
        if (const int iRouting = preset.getIntParamValue(kF1EfxRot + i); iRouting >= 1 && iRouting < kQuasarRacks)
            uActive |= 1u << iRouting;
    return uActive;
}

// Looks at the first and last frame of each channel only. A wave that happens to cross zero there
// passes for quiet, but the callers add up many blocks, and one loud block sets their count back
// to 0.
static bool IsQuiet(const float* pLeft, const float* pRight)
{
    constexpr float kSilence = 0x1p-15f;
    return std::abs(pLeft[0]) < kSilence && std::abs(pLeft[kQuasarBlock - 1]) < kSilence &&
           std::abs(pRight[0]) < kSilence && std::abs(pRight[kQuasarBlock - 1]) < kSilence;
}

void QuasarAudio::processRacks(const EngineBlock& block)
{
    const SProcessParams params{ block.m_Mods, m_aScratch, m_aScratch + kQuasarBlock };
    // The further racks have to come first, since their sends add to the bus that rack 0 then
    // processes.
    for (int iRack = 1; iRack < kQuasarRacks; ++iRack)
        if (m_uActiveRacks >> iRack & 1)
            processRack(block, iRack, params);
    processRack(block, 0, params);

    // The tail is counted only once no voice is left, so a pause within a held note can't put the
    // effects to rest.
    if (!m_Voices.usedVoices().empty())
        return;
    // Other racks may end in the output, past the main one
    const bool bQuiet = IsQuiet(Bus(0), Bus(0) + kQuasarBlock) && IsQuiet(block.m_pLeft, block.m_pRight);
    // This is measured before the master gain, so turning the volume down doesn't cut the tail
    // short.
    m_iTailFrames = bQuiet ? m_iTailFrames + kQuasarBlock : 0;
    m_pPreset->stopRecordMotion();
}

// Processes a rack's bus in place. Slots that are switched off are still called, with their state
// as an argument. Rack 0 leaves its result in the bus for applyMasterGain(); the others split
// theirs between the main bus and the output.
void QuasarAudio::processRack(const EngineBlock& block, int iRack, const SProcessParams& params)
{
    float* const pLeft = Bus(iRack);
    float* const pRight = pLeft + kQuasarBlock;
    m_aRackDCBlockers[iRack].Process(pLeft, pRight, m_fSampleRate);
    if (iRack == 0)
        followAudio(block, kTapBeforeEffects, pLeft, pRight);
    for (int iSlot = 0; iSlot < kQuasarRackSlots; ++iSlot)
        if (m_Racks.IsUsed(iRack, iSlot))
            m_Racks.Process(iRack, iSlot, block.m_Preset.getBoolParamValue(QuasarSlotOn(iRack, iSlot)), pLeft, pRight,
                            params, block.m_fTempo, block.m_dSongPosition);
    m_Racks.FinishBlock(iRack, pLeft, pRight);
    if (iRack == 0)
        return;
    // The count stops at TailLimit(), where activeRacks() lets the rack rest unless something is
    // routed there, and so it can't overflow.
    m_aiQuietFrames[iRack] = IsQuiet(pLeft, pRight) ? std::min(m_aiQuietFrames[iRack] + kQuasarBlock, TailLimit()) : 0;

    // Sends the rack's output to the main rack, or past it
    float fSend, fSendEnd;
    const ControlSignal& send = *block.m_Preset.getCSParamValue(kEfxMastA + (iRack - 1));
    m_aSendRenderers[iRack].getStartEndValues(block.m_Mods, send, fSend, fSendEnd, true);
    const float fStep = (fSendEnd - fSend) / float(kQuasarBlock);
    float* const apMain[2] = { Bus(0), Bus(0) + kQuasarBlock };
    float* const apOut[2] = { block.m_pLeft, block.m_pRight };
    const float* const apRack[2] = { pLeft, pRight };
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kQuasarBlock; ++i) {
            // The two shares add up to 1: a send of 0.25 puts a quarter into the main rack and
            // three quarters straight into the output. The ramp ends one step short of fSendEnd,
            // where the next block can go on without a jump.
            const float fGain = fSend + float(i) * fStep;
            apMain[c][i] += apRack[c][i] * fGain;
            apOut[c][i] += apRack[c][i] * (1.0f - fGain);
        }
}

void QuasarAudio::applyMasterGain(const EngineBlock& block, bool bJumps, bool bSilent)
{
    constexpr float kVolumeAtTop = 1.2586532f; // 2 * its third power is +12 dB
    const ControlSignal& volume = *block.m_Preset.getCSParamValue(kVolume);
    if (bJumps)
        m_VolumeRenderer.skipGlide(volume);
    const float fVolume = kVolumeAtTop * m_VolumeRenderer.getEndValue(block.m_Mods, volume, true, true);
    const float fPerform = m_PerformVolume.m_fCurrent;
    // The volume acts by its third power, so a value of 0.5 gives about 3.99 / 8 = 0.5, or -6 dB.
    // The performance volume is cubed as well, MIDI volume is squared, and expression is linear.
    const float fTarget = 2.0f * fVolume * fVolume * fVolume * fPerform * fPerform * fPerform * m_fMidiVolume *
                          m_fMidiVolume * m_fMidiExpression;
    const float fStart = bJumps ? fTarget : m_fOutputGain;
    m_fOutputGain = fTarget;
    // The gain is stored by now, so the next sound starts from it. The buses weren't cleared in a
    // silent block, and adding the main one would bring back what an earlier block left there.
    if (bSilent)
        return;
    const float fStep = (fTarget - fStart) / float(kQuasarBlock);
    const float* const pMain = Bus(0);
    for (int i = 0; i < kQuasarBlock; ++i) {
        const float fGain = fStart + float(i) * fStep;
        block.m_pLeft[i] = (block.m_pLeft[i] + pMain[i]) * fGain;
        block.m_pRight[i] = (block.m_pRight[i] + pMain[kQuasarBlock + i]) * fGain;
    }
}

// The limiter's output is late: it fades in once it has the sound, and not the silence before it
void QuasarAudio::limitOutput(QuasarPresetInterface& preset, float* pLeft, float* pRight)
{
    const bool bOn = preset.getBoolParamValue(kOutputLimiterOn);
    // A negative count marks the first block: the limiter takes the preset's state at once,
    // without a fade, as if its delay had already been filled.
    if (m_iLimiterHeard < 0) {
        m_Limited.JumpTo(bOn ? 1.0f : 0.0f);
        m_iLimiterHeard = bOn ? m_Limiter.getLatency() : 0;
    }
    // Once the fade-out is complete the limiter is skipped. The count of 0 makes it start afresh
    // when it is switched on again, without old sound in its delay.
    if (!bOn && m_Limited.Value() == 0.0f) {
        m_iLimiterHeard = 0;
        return;
    }
    if (m_iLimiterHeard == 0)
        m_Limiter.initRuntime();
    // The test comes before the count, so with a latency of two and a half blocks the fade starts
    // in the fourth. Until then the limiter runs, but only the plain sound is heard.
    const bool bHeard = m_iLimiterHeard >= m_Limiter.getLatency();
    m_iLimiterHeard += bHeard ? 0 : kQuasarBlock;
    const TRamp share = m_Limited.To(bOn && bHeard ? 1.0f : 0.0f, kQuasarBlock);
    if (share.Is(1.0f))
        return m_Limiter.process(pLeft, pRight, kQuasarBlock);
    float aaPlain[2][kQuasarBlock];
    // The limiter works in place, so the plain sound has to be kept for the mix.
    std::copy_n(pLeft, kQuasarBlock, aaPlain[0]);
    std::copy_n(pRight, kQuasarBlock, aaPlain[1]);
    m_Limiter.process(pLeft, pRight, kQuasarBlock);
    share.Mix(aaPlain[0], pLeft, pLeft, kQuasarBlock);
    share.Mix(aaPlain[1], pRight, pRight, kQuasarBlock);
}
}
