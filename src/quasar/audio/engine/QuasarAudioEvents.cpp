/*
 * Turns the events of a block into calls to the voices and into targets for the shared controls.
 * processEvents first settles a changed base channel and newly chosen controllers, then walks the
 * events in their order, since each may depend on what earlier ones left behind. Controller values
 * reach the voices at once, by row: row 0 is shared by all notes, and row n + 1 belongs to channel
 * n. For the shared modulators they become targets, from which stepMidiControllers and
 * smoothPitchBend make the points of a block.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/zones/ZoneStartManager.h"
#include <algorithm>
#include <cmath>
#include <utility>

// MIDI events, and those that the shell adds. Notes, the pedal and "all notes off" act at their frame, all others with
// the block

namespace QuasarAudioLib2 {

namespace {
enum Status : uint8_t {
    kShellEvent = 0x00,
    kNoteOff = 0x80,
    kNoteOn = 0x90,
    kPolyPressure = 0xa0,
    kController = 0xb0,
    kPressure = 0xd0,
    kPitchBend = 0xe0,
    kSystem = 0xf0
};
// These stand in data1, and their argument in data2. Snapshots are looked for under the status
// kSystem, the voice reduction under kShellEvent.
enum ShellData : uint8_t { kSelectSnapshot = 0x7d, kReduceVoices = 0x7e };
enum Controller : uint8_t {
    kCtrlModWheel = 1,
    kCtrlVolume = 7,
    kCtrlExpression = 11,
    kCtrlSustain = 64,
    kCtrlAllSoundOff = 120,
    kCtrlAllNotesOff = 123
};
}

// The sample rate has to be set before, as the ramps derive their step from it.
void QuasarAudio::resetControllers()
{
    for (LinearRamp& ramp : m_aMidiRamps) {
        ramp.Snap(0);
        ramp.SetTime(0.015f, 16 / m_fSampleRate);
    }
    // A copy of a ramp that already rests at 0 and has its time set, so this must follow the loop.
    m_PressureRamp = m_aMidiRamps[0];
    m_fMidiVolume = m_fMidiExpression = 1;
    std::fill_n(m_aBendTargets, kBendRows, 0.0f);
    std::fill_n(m_aBends, kBendRows, 0.0f);
    for (auto& aPoints : m_aBendPoints)
        FillPoints(aPoints, 0);
    m_MovingBends.reset();
    m_DroppedNotes.reset();
    // -1: no channel has moved the shared row yet, so restSharedControllers has nothing to undo.
    m_iBendChannel = m_iPressureChannel = m_iWheelChannel = -1;
    std::fill_n(m_aiMidiChannels, kNumMidiModulators, -1);
    // -1 marks a controller that hasn't been received, which differs from a received 0:
    // chooseMidiModulators passes over the former and applies the latter.
    std::fill_n(m_aaControllers[0], 16 * 128, int8_t(-1));
}

// The row for a channel's controllers. Where each note has a channel of its own, the base channel still controls all
// notes
static int RowOf(const EngineBlock& block, int iChannel)
{
    // With channel 0 as the base, channel 3 gets row 4 and channel 0 gets row 0. Without mono
    // mode, all channels share row 0.
    return block.m_iMidiMonoMode != 0 && iChannel != block.m_iBaseChannel ? iChannel + 1 : 0;
}

// Controllers that a channel has moved for all notes go back to rest when the channel gets notes of its own
void QuasarAudio::restSharedControllers(const EngineBlock& block)
{
    // Also forgets the channel when it is lost, so the value is put to rest once. A channel that
    // still controls row 0 stays remembered.
    const auto isLost = [&](int& iChannel) {
        return iChannel >= 0 && RowOf(block, iChannel) != 0 && std::exchange(iChannel, -1) >= 0;
    };
    if (isLost(m_iBendChannel)) {
        m_aBendTargets[0] = 0;
        // The voices get the rest value right away, while the points of row 0 glide there in
        // smoothPitchBend, which skips rows that aren't marked.
        m_MovingBends.set(0);
        m_Voices.setPitchbendMod(0, 0);
    }
    if (isLost(m_iPressureChannel)) {
        m_Voices.setAftertouch(0, 0);
        m_PressureRamp.SetTarget(0);
    }
    if (isLost(m_iWheelChannel))
        m_Voices.setModWheel(0, 0);
    for (int k = 0; k < kNumMidiModulators; ++k)
        if (isLost(m_aiMidiChannels[k])) {
            m_Voices.setModMidiValue(k, 0, 0);
            m_aMidiRamps[k].SetTarget(0);
        }
}

// A newly chosen controller counts from its present value on, and the value of the old one goes to rest
void QuasarAudio::chooseMidiModulators(const EngineBlock& block)
{
    for (int k = 0; k < kNumMidiModulators; ++k) {
        const int iChosen = block.m_Preset.getIntParamValue(kMIDICtrlA + k); // 0: none
        // The choice 1 means controller 2, the choice 2 controller 3 and so on; the mod wheel,
        // controller 1, can't be chosen here.
        const MidiModulator now{ iChosen < 1 ? -1 : iChosen + 1, block.m_Mods.m_aMidiBipolar[k] };
        // The polarity is compared as well: when it alone changes, the same controller value has
        // to be converted anew.
        if (std::exchange(m_aMidiModulators[k], now) == now)
            continue;
        // The old controller may have left values in the rows of several channels, so all of them
        // are cleared before stored values come in.
        for (int iRow = 0; iRow < kBendRows; ++iRow)
            m_Voices.setModMidiValue(k, iRow, 0);
        m_aMidiRamps[k].SetTarget(0);
        m_aiMidiChannels[k] = -1;
        // Beyond these limits there is no column in the table of stored values.
        if (now.m_iController < 0 || now.m_iController > 127)
            continue;
        // If channel 3 moved it last, the order is 4, 5 up to 15, then 0 up to 3; the mask wraps
        // the channel around.
        for (int i = 1; i <= 16; ++i) { // the channel that moved it last comes last, and so decides
            const int iChannel = (m_auMovers[now.m_iController] + i) & 15;
            if (const int iValue = m_aaControllers[iChannel][now.m_iController]; iValue >= 0)
                moveMidiModulator(block, k, iChannel, iValue);
        }
    }
}

void QuasarAudio::moveMidiModulator(const EngineBlock& block, int k, int iChannel, int iValue)
{
    // 64 is the middle, with 64 steps below and 63 above, so each side has its own divisor: 0
    // gives -1, 32 gives -0.5, 64 gives 0 and 127 gives 1.
    const float fBipolar = std::clamp(float(iValue - 64) / (iValue <= 64 ? 64 : 63), -1.0f, 1.0f);
    const float fValue = m_aMidiModulators[k].m_bBipolar ? fBipolar : std::min(float(iValue) / 127, 1.0f);
    const int iRow = RowOf(block, iChannel);
    m_Voices.setModMidiValue(k, iRow, fValue);
    if (iRow == 0)
        m_aiMidiChannels[k] = iChannel;
    // The shared ramp follows the newest value from whatever channel, even if the voices took it
    // for a single channel's row.
    m_aMidiRamps[k].SetTarget(fValue);
}

// Before anybody reads the pad: in the preset, it is at the new snapshot already
void QuasarAudio::selectSnapshots(int iEvents, const QuasarMidiEvent* pEvents)
{
    // data2 counts from 1: 1 stands for snapshot 0, and 0 becomes -1, for which switchToSnapshot
    // sets up no glide.
    for (const QuasarMidiEvent* p = pEvents; p != pEvents + iEvents; ++p)
        if (p->status == kSystem && p->data1 == kSelectSnapshot)
            switchToSnapshot(p->data2 - 1);
}

// In MIDI, a note-on with velocity 0 counts as a note-off, so comparing the status alone would
// leave such notes hanging.
static bool isNoteOff(const QuasarMidiEvent& event)
{
    return event.status == kNoteOff || (event.status == kNoteOn && event.data2 == 0);
}

void QuasarAudio::processEvents(const EngineBlock& block, int iEvents, const QuasarMidiEvent* pEvents)
{
    // Eight keys of this octave choose snapshots; the shell handles them
    const int iOctave = block.m_Preset.getIntParamValue(kPerOctav), iFirstKey = 12 * (iOctave - 1);
    // Before the events, so that a controller moved in this block isn't put back to rest
    // afterwards.
    if (std::exchange(m_iBaseChannel, block.m_iBaseChannel) != block.m_iBaseChannel)
        restSharedControllers(block);
    chooseMidiModulators(block);
    for (const QuasarMidiEvent* p = pEvents; p != pEvents + iEvents; ++p) {
        const int iOffset = int(p->sampleOffset), iRow = RowOf(block, p->channel);
        switch (p->status) {
        case kNoteOn:
        case kNoteOff: {
            // One bit for each key of each channel: key 60 on channel 2 has the index 316. The
            // masks keep the index inside the set.
            const size_t uKey = (p->channel & 15) * 128 + (p->data1 & 127);
            if (isNoteOff(*p)) {
                // The voices learn of the later note-offs in this block before this one is
                // handled, so what they do for it can take those into account.
                for (const QuasarMidiEvent* pLater = p + 1; pLater != pEvents + iEvents; ++pLater)
                    if (isNoteOff(*pLater))
                        m_Voices.expectNoteOff(block, pLater->data1, pLater->channel);
                if (m_DroppedNotes[uKey]) // decided by the note-on: the octave may have moved since
                    m_DroppedNotes.reset(uKey);
                else
                    processNoteOff(block, *p);
                break;
            }
            // Counts dropped notes, too, so a number isn't given out twice.
            const uint64_t uID = m_uNotes++;
            // With octave 3, the keys 24 to 31 are dropped; with octave 0, none. The bit is
            // written in both cases, which clears what an earlier note on the same key may have
            // left.
            m_DroppedNotes[uKey] = iOctave > 0 && p->data1 >= iFirstKey && p->data1 < iFirstKey + 8;
            // The note begins with the newest bend, without a glide, unless others sound with it
            if (iRow ? !m_Voices.hasVoiceOnChannel(p->channel) : m_Voices.usedVoices().empty()) {
                m_aBends[iRow] = m_aBendTargets[iRow];
                // The row has no way to go now, but its points still show the old bend, and
                // smoothPitchBend rewrites marked rows only.
                m_MovingBends.set(size_t(iRow));
            }
            if (!m_DroppedNotes[uKey])
                m_Voices.processNoteOnMidiEvent(block, { uID, p->data1, p->pitchOffset, p->data2, p->channel, true },
                                                iOffset);
            break;
        }
        // The shared ramp gets what setPolytouch returns, not the pressure of this key as such.
        case kPolyPressure: m_PressureRamp.SetTarget(m_Voices.setPolytouch(float(p->data2) / 127, p->data1)); break;
        case kPressure: {
            const float fValue = std::min(float(p->data1) / 127, 1.0f);
            m_Voices.setAftertouch(iRow, fValue);
            if (iRow == 0)
                m_iPressureChannel = p->channel;
            m_PressureRamp.SetTarget(fValue);
            break;
        }
        case kPitchBend: {
            // Two 7-bit halves, the low one first: 0 and 64 give 0, the rest position; 127 and 127
            // give 8191. The next line scales both sides to a full 0.5, though there is one step
            // less above.
            const int iBend = p->data1 + 128 * p->data2 - 8192;
            m_aBendTargets[iRow] = 0.5f * float(iBend) / (iBend > 0 ? 8191 : 8192);
            m_MovingBends.set(size_t(iRow));
            m_Voices.setPitchbendMod(iRow, m_aBendTargets[iRow]);
            if (iRow == 0)
                m_iBendChannel = p->channel;
            break;
        }
        case kController: processController(block, *p, iRow); break;
        case kShellEvent:
            if (p->data1 == kReduceVoices) {
                const auto ePriority = VoicePriorityType(block.m_Preset.getIntParamValue(kPriority));
                // One byte holds two commands: 3 calls killNVoices with 3, and 70 calls
                // killVoicesToN with 6.
                if (p->data2 >= 64)
                    m_Voices.killVoicesToN(p->data2 - 64, ePriority);
                else
                    m_Voices.killNVoices(p->data2, ePriority);
            }
            break;
        default: break;
        }
    }
}

void QuasarAudio::processNoteOff(const EngineBlock& block, const QuasarMidiEvent& event)
{
    const int iOffset = int(event.sampleOffset);
    // The voices come first: releaseGlobalAhdsrs asks them whether notes are still held and has to
    // see this note gone.
    m_Voices.processNoteOffMidiEvent(block, event.data1, iOffset, event.channel);
    m_pPreset->releaseRecordMotion();
    releaseGlobalAhdsrs(block, iOffset);
}

void QuasarAudio::processController(const EngineBlock& block, const QuasarMidiEvent& event, int iRow)
{
    const int iController = event.data1, iValue = event.data2;
    // Stored for all controllers, chosen or not, so that chooseMidiModulators can later start from
    // the present value.
    m_aaControllers[event.channel & 15][iController & 127] = int8_t(iValue & 127);
    m_auMovers[iController & 127] = event.channel;
    // No early exit, as several modulators may have chosen the same controller.
    for (int k = 0; k < kNumMidiModulators; ++k)
        if (iController == m_aMidiModulators[k].m_iController)
            moveMidiModulator(block, k, event.channel, iValue);
    for (const auto& pManager : m_apController)
        if (pManager)
            pManager->controllerChanged(iController, iValue);

    // Looked up before the switch, since lifting the pedal, "all notes off" and "all sound off"
    // may take away the last keys; the comparison after it notices just that change.
    const bool bKeys = m_Voices.hasKeys();
    switch (iController) {
    case kCtrlModWheel:
        m_Voices.setModWheel(iRow, std::min(float(iValue) / 127, 1.0f));
        if (iRow == 0)
            m_iWheelChannel = event.channel;
        break;
    case kCtrlVolume: m_fMidiVolume = float(iValue) / 127; break;
    case kCtrlExpression: m_fMidiExpression = float(iValue) / 127; break;
    case kCtrlSustain: m_Voices.setSustain(block, iValue >= 64, int(event.sampleOffset)); break;
    case kCtrlAllNotesOff: m_Voices.allNotesOff(block, int(event.sampleOffset)); break;
    case kCtrlAllSoundOff: m_Voices.allSoundOff(); break;
    default: break;
    }
    if (bKeys && !m_Voices.hasKeys())
        m_pPreset->releaseRecordMotion(); // as after the last note-off
}

// Each call moves the ramps on by one block. With bJumps they stand at their targets first, so the
// points of the block come out flat.
void QuasarAudio::stepMidiControllers(bool bJumps)
{
    const auto step = [&](LinearRamp& ramp, float* pPoints) {
        if (bJumps)
            ramp.Snap(ramp.m_fTarget);
        ramp.StepBlock(pPoints);
    };
    for (int k = 0; k < kNumMidiModulators; ++k)
        step(m_aMidiRamps[k], m_apModValues[kModMidi] + k * kQuasarBlockPoints);
    step(m_PressureRamp, m_apModValues[kModNoteProperty] + kNoteAftertouch * kQuasarBlockPoints);
}

// The farther a bend has to go, the faster it moves: most of the way takes some 20 ms, the last bit has a constant
// speed
void QuasarAudio::smoothPitchBend(bool bJumps, bool bAllRows)
{
    // All rows jump, even if the loop below visits row 0 alone; the marks of the others stay set
    // until their points are written.
    if (bJumps)
        std::copy_n(m_aBendTargets, kBendRows, m_aBends);
    for (int iRow = 0; m_MovingBends.any() && iRow < (bAllRows ? kBendRows : 1); ++iRow) {
        if (!m_MovingBends[size_t(iRow)])
            continue;
        const float fFrom = m_aBends[iRow], fTarget = m_aBendTargets[iRow];
        // The most it may move in one block. At 48 kHz, a way of 0.5 counts 25-fold and allows
        // about 0.042; from 0.02 down the factor is 1 and the step about 0.0017.
        const float fMost = 80 / m_fSampleRate * std::clamp(std::abs(fFrom - fTarget) / 0.02f, 1.0f, 100.0f);
        // The clamp returns the target itself once it is within reach, so the exact comparison
        // below does become equal.
        const float fTo = m_aBends[iRow] = std::clamp(fTarget, fFrom - fMost, fFrom + fMost);
        for (int k = 0; k < kQuasarBlockPoints; ++k)
            m_aBendPoints[iRow][k] = fFrom + 0.25f * float(k) * (fTo - fFrom);
        // This compares the beginning of the block, not its end: the block that arrives still
        // slopes, and a flat one has to follow before the row may rest.
        m_MovingBends.set(size_t(iRow), fFrom != fTarget); // until all points are there
    }
    // Copied even when nothing moves, as the points of a resting row remain valid.
    CopyPoints(m_aBendPoints[0], m_apModValues[kModNoteProperty] + kNotePitchBend * kQuasarBlockPoints);
}
}
