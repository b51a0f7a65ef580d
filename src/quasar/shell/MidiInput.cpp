// MIDI events from the host, the shell's own reactions to them, and notes that editors trigger
#include "platform/Clocks.h"
#include "platform/Host.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/PlayingThread.h"
#include "quasar/shell/QuasarBaseShell.h"

inline namespace vxdsp {

using namespace QuasarParams;

long QuasarBaseShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!m_bReady || pEvent->status < 0x80 || pEvent->status >= 0xF0)
        return 0;
    const CPlayingThread playing;
    CheckAndHandleRPN(pEvent, m_pPreset->MidiMonoMode - 1);
    const uint8_t uKind = pEvent->Kind();
    const int iFirst = pEvent->GetData1(), iSecond = uKind == 0xC0 ? 0 : pEvent->GetData2();
    if (iFirst < 0 || iFirst > 127) // a key that MIDI doesn't have: the host has transposed a track too far
        return 0;

    if (m_bLearnBegins && m_bLearnBegins.exchange(false))
        m_LearnHandler.Clear();
    if (m_iLearnSlot != -1 && uKind == 0xB0 && iFirst >= 1) {
        m_dLearnStart = MonotonicSeconds();
        if (int iNone = -1; m_LearnHandler.registerCtrl(MidiCtrlType(iFirst), uint8_t(iSecond)))
            m_iLearned.compare_exchange_strong(iNone, iFirst); // the first one, until the next Idle takes it
    }
    m_Stream.AddEvent(pEvent->m_lTime, { 0, 0.01f * float(pEvent->m_iDetune), uKind, uint8_t(pEvent->Channel()),
                                         uint8_t(iFirst), uint8_t(iSecond) });
    return 0;
}

// For the audio thread, which has locked the preset. Host and editor learn of the value with the next idle work.
void QuasarBaseShell::SetWhilePlaying(int id, float fValue)
{
    m_pPreset->setParamFloat(id, fValue, true, kSourceLibrary);
    sendMessage(id);
}

void QuasarBaseShell::ActOnEvent(QuasarMidiEvent const& event)
{
    constexpr int kSnapshotKeys = 8, kModWheelController = 1, kInverted = 16, kNoControl = 32;
    const int iLow = 12 * m_pPreset->PerOctav - 12, iHigh = iLow + kSnapshotKeys;
    const int iNote = event.data1;
    m_Controllers.Remember(event);
    switch (event.status) {
    case 0x90:
        m_iLastNoteChannel = event.channel;
        if (iNote >= iLow && iNote < iHigh) {
            m_iPendingSnapshot = iNote - iLow + 1;
            m_pPreset->setParamInt(kPerCur, iNote - iLow, true, kSourceLibrary);
            sendMessage(kPerCur);
            m_bPadMoved = true;
        }
        [[fallthrough]];
    case 0x80: handleNoteEvent(event, iLow, iHigh); break;
    case 0xB0:
        if (event.data1 == kModWheelController) {
            const float fValue = float(event.data2) / 127.0f;
            SetWhilePlaying(kModWheel, fValue);
            const int iControl = m_pPreset->PerModWl;
            if (m_pPreset->LegModWl && iControl >= 0 && iControl < kNoControl)
                SetWhilePlaying(kContrl1 + iControl % kInverted, iControl >= kInverted ? 1.0f - fValue : fValue);
        }
        break;
    default: break;
    }
}

// From registered parameter number 0 (RPN). Stored for the next block, which locks the preset.
void QuasarBaseShell::SetPBRangeFromRPN(int iRange, bool bOtherChannel)
{
    if (canChangeMIDIMonoMode())
        m_aiBendRanges[bOtherChannel] = iRange;
}

void QuasarBaseShell::SetBendRanges(int iRange, bool bOfNotes)
{
    if (bOfNotes) { // notes that have channels of their own
        m_pPreset->setParamInt(kMidiMonoPitchbendRange, iRange, false, kSourceLibrary);
        notifyParameterListChanged(-1);
        return;
    }
    for (int i = 0; i < kQuasarArps; ++i) {
        m_pPreset->setParamInt(kPbUp + i, iRange, false, kSourceLibrary);
        m_pPreset->setParamInt(kPbDown + i, -iRange, false, kSourceLibrary);
        sendMessage(kPbUp + i);
        sendMessage(kPbDown + i);
    }
}

void QuasarBaseShell::triggerMidiNote(MidiTriggerEventMode eMode, int iNote, int iVelocity)
{
    switch (eMode) {
    case kTriggerNoteOn: m_iNoteOnWanted = (iNote & 0x7F) << 8 | (iVelocity & 0x7F); break;
    case kTriggerNoteOff: m_bNoteOffWanted = true; break;
    case kTriggerReset:
        m_iNoteOnWanted = -1;
        m_bNoteOffWanted = false;
        break;
    }
}

// Starts or ends the note that an editor triggers. It starts only while no other note is held, and ends in a later
// block.
void QuasarBaseShell::AddTriggeredNote(EngineStream::TBlock& block)
{
    uint8_t uStatus = 0;
    if (const int iNote = Take(m_iNoteOnWanted);
        iNote >= 0 && m_pAudio->getNumHeldNotes() == 0 && m_pAudio->getNumArpNotes() == 0) {
        m_iTriggeredNote = iNote;
        m_iTriggeredChannel = m_iLastNoteChannel;
        m_bTriggeredSounds = true;
        uStatus = 0x90;
    } else if (m_bNoteOffWanted && m_bNoteOffWanted.exchange(false) && std::exchange(m_bTriggeredSounds, false)) {
        uStatus = 0x80;
    }
    if (!uStatus)
        return;
    const int iNote = m_iTriggeredNote >> 8, iVelocity = m_iTriggeredNote & 0x7F;
    if (m_pHostBlock->m_pEventSink) {
        CMidiEvent<ZeroExtension> event(m_pHostBlock->m_lPosition, uint8_t(uStatus | m_iTriggeredChannel), iNote,
                                        iVelocity);
        m_pHostBlock->m_pEventSink->MidiEvent(&event);
    }
    block.m_pEvents[block.m_iEvents++] = {
        0, 0.0f, uStatus, uint8_t(m_iTriggeredChannel), uint8_t(iNote), uint8_t(iVelocity)
    };
}

long QuasarBaseShell::NotifyTuningChanged(long lTime)
{
    if (!m_pPreset)
        return 1;
    std::array<float, 128> aCents;
    for (int i = 0; i < 128; ++i)
        aCents[size_t(i)] = GetNoteTuning(i, lTime);
    m_Tuning.Publish(aCents);
    if (const auto lock = LockPreset())
        m_pPreset->setTuning(m_Tuning.Latest().data());
    return 1;
}
}
