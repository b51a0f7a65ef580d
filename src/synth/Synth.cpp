/*
 * Turns queued MIDI events into calls on a table of voices and a backplane, and renders each block
 * in pieces that are cut where events fall due. OnProcess first does the resets and tuning changes
 * that other threads asked for through counters, then takes in what the last block left over, and
 * then alternates between rendering and handling events. The list of held notes, the records per
 * key, the voice table and the queue of waiting notes describe the same notes, so they have to be
 * changed together. SetBackplane must come before processing, as the backplane is used without a
 * check.
 */
#include "synth/Synth.h"
#include "params/CTRLController.h"
#include "platform/Memory.h"
#include "platform/MidiControllers.h"
#include "platform/RenderThread.h"
#include "platform/VectorDSP.h"
#include "synth/SynthBackplane.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// A piano's octaves are a little wide
float const CSynth::m_fStretchTune[128] = {
    0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,     0,     0,  0,  0,  0,  0,  0,  0,  0,     0,  -20,
    -19, -18, -17, -16, -15, -14, -13, -12, -11, -10, -9,    -8,    -7, -6, -6, -5, -5, -4, -4, -4,    -4, -4,
    -3,  -3,  -3,  -3,  -3,  -3,  -3,  -3,  -3,  -3,  -2.5f, -2.5f, -2, -2, -2, -2, -2, -2, -2, -1.5f, -1, -1,
    -1,  -1,  -1,  0,   0,   0,   0,   0,   0,   1,   1,     1,     1,  1,  2,  2,  2,  2,  2,  3,     3,  3,
    4,   4,   5,   5,   6,   6,   7,   8,   9,   10,  11,    12,    13, 15, 17, 19, 21, 23, 25, 27,    30, 0,
    0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,     0,     0,  0,  0,  0,  0,  0
};

static constexpr long kReserve = 256;
// RestartVoices copies the held notes into arrays of this size, so HandleNoteOn keeps the list
// from growing past it.
static constexpr size_t kMaxHeld = 128;

CSynth::CSynth(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, float fControlTime)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, fControlTime),
      m_MidiQueue(kReserve), m_DeferredQueue(kReserve), m_LeftOver(kReserve), m_vpInputs(size_t(lInputs)),
      m_vpOutputs(size_t(lOutputs))
{
    // Room for the whole list from the start, so that adding a note during a block doesn't
    // allocate.
    m_HeldNotes.reserve(kMaxHeld);
}

CSynth::~CSynth() = default;

void CSynth::SetBackplane(CSynthBackplane* pBackplane)
{
    // The synth owns the backplane from here on and drops the one before. Null isn't allowed, as
    // the next line writes to it.
    m_pBackplane.reset(pBackplane);
    pBackplane->m_pSynth = this;
}

void CSynth::TickleMemory()
{
    m_pBackplane->TickleMemory();
    m_MidiQueue.TickleMemory();
    TickleMemoryRange(this, sizeof *this);
}

long CSynth::GetNumVoicesInUse() const { return m_pBackplane->m_lNumVoicesInUse; }
long CSynth::GetNumActiveVoices()
{
    return std::count_if(m_aVoice, m_aVoice + kMaxVoices, [](TVoice const& v) { return v.m_bActive; });
}
long CSynth::GetMaxNumVoicesInUse(bool bReset)
{
    // -1 lies below any number of voices, so after a reset the next RenderUpTo stores its own
    // number, even if that is 0.
    return bReset ? m_lMaxVoicesInUse.Exchange(-1) : m_lMaxVoicesInUse.Get();
}
void CSynth::EnableMidiVol(bool b) { m_pBackplane->EnableMidiVol(b); }

// The event comes behind those that the last block left over
int CSynth::MidiEvent(TEvent* pEvent, bool) { return m_MidiQueue.In(*pEvent, true); }

void CSynth::SetBaseChannel(long lChannel)
{
    // 255 stands for no base channel: 15 stays 15, while 16 and -1 become 255, which also turns
    // off the mode in the call below.
    const uint8_t u = uint8_t(lChannel >= 0 && lChannel < 16 ? lChannel : 255);
    const bool bNew = m_cBaseChannel.Exchange(u) != u;
    m_pBackplane->OnMultiMonoChange(u < 16);
    if (!bNew)
        return;
    // From now on a member channel speaks only for its own notes: what it holds for all notes would stay held
    m_pBackplane->m_bGoesToRest = true;
    if (IsMemberChannel(m_uBendChannel)) {
        m_uBendChannel = u;
        BendAll(0);
    }
    if (IsMemberChannel(m_uPressureChannel)) {
        m_uPressureChannel = u;
        PressAll(0.0f);
    }
    if (IsMemberChannel(m_uWheelChannel)) {
        m_uWheelChannel = u;
        m_pBackplane->SetControlChange(kCCModWheel, 0L);
    }
    m_pBackplane->m_bGoesToRest = false;
}

void CSynth::MidiChangedCtrl(long lIndex, float fValue, EventSource eSource)
{
    CCTRLController* p = m_pHost ? m_pHost->GetController(int(lIndex)) : nullptr;
    // Unknown and fixed controllers are left alone. The position is rounded to the nearest: with a
    // maximum of 127, 0.5 gives long(63.5 + 0.5) = 64.
    if (p && !p->CheckFlag(CCTRLController::kFlagFixed))
        p->SetFaderPosition(long(float(p->GetMaxPosition()) * std::clamp(fValue, 0.0f, 1.0f) + 0.5f),
                            CCTRLController::kModeRule, nullptr, -1, eSource, false);
    if (CRenderThread::IsPlaying() && m_bProcessing) // some instruments also call this when idle, or after the block
        m_bParametersMoved = true;
}

// A note starts with the parameters that MIDI moved before it, as if these had come with the next block. If a change
// has to fade out first, the note fades out with it and starts again then.
void CSynth::HandOverParameters()
{
    // HandleNoteOn calls this before it numbers its note. If the fade is needed when m_uPressed is
    // 5, the note gets 6 and so counts as new. A second fade at 7 doesn't raise the limit, as the
    // minimum keeps 5.
    if (std::exchange(m_bParametersMoved, false) && !m_pHost->HandOverControls())
        m_uPressedBeforeFade = std::min(m_uPressedBeforeFade, m_uPressed);
}

// Any thread: the voices belong to the audio thread, which takes the new tuning with its next block
long CSynth::NotifyTuningChanged(long lTime)
{
    // The time is written before the counter goes up with release order, so OnProcess, which reads
    // the counter with acquire order, also sees this time.
    m_lTuningTime = lTime;
    m_u32TuningRequest.fetch_add(1, std::memory_order_release);
    return GetNumVoicesInUse() > 0;
}

void CSynth::TakeTuning(long lTime)
{
    for (long v = 0; v < m_lNumVoices; ++v) // unison partners too
        if (InUse(v) && m_aVoice[v].m_lKey < 128)
            m_pBackplane->SetNoteDetune(v, Tuning(m_aVoice[v].m_lKey, lTime), false);
}

// Resets: asked for on any thread, done on the audio thread

void CSynth::Reset()
{
    // Raised before the voice request, whose release order publishes both: when the audio thread
    // sees the voice reset, it sees this one, too, although it is relaxed.
    m_u32ResetFXRequest.fetch_add(1, std::memory_order_relaxed);
    ResetNoFX();
}
void CSynth::ResetNoFX()
{
    m_MidiQueue.Reset();
    m_pBackplane->m_lNumVoicesInUse = 0; // the next block ends them unheard
    m_u32ResetRequest.fetch_add(1, std::memory_order_release);
}

void CSynth::DoPendingResets(bool bFX)
{
    // Requests are counted, and only a difference matters: three requests between two blocks take
    // the counter from 4 to 7 and cause a single reset.
    if (const uint32_t u32 = m_u32ResetRequest.load(std::memory_order_acquire);
        std::exchange(m_u32ResetDone, u32) != u32)
        ResetMIDIHandlingVoiceAllocationAndBackplane();
    // The effects' request stays open here, as its done count isn't touched, and the next
    // OnProcess carries it out.
    if (!bFX)
        return;
    if (const uint32_t u32 = m_u32ResetFXRequest.load(std::memory_order_relaxed);
        std::exchange(m_u32ResetFXDone, u32) != u32)
        ResetFX();
}

void CSynth::ResetMIDIHandlingVoiceAllocationAndBackplane()
{
    // Cleared here and not in ResetVoices, because RestartVoices calls that as well and leaves the
    // waiting events in place.
    m_LeftOver.Reset();
    ResetVoices();
    ResetControllers();
}

void CSynth::ResetVoices()
{
    m_HeldNotes.clear();
    std::fill_n(m_aNote, 128, TNote());
    std::fill_n(m_aVoice, kMaxVoices, TVoice());
    ClearDeferred();
    m_pBackplane->Reset();
    m_fLastPitch = kNoPitch;
    m_lLastVoice = m_lRobCounter = 0;
}

// RestartVoices doesn't call this, so notes that start again find the pedal, bends and pressures
// as they were.
void CSynth::ResetControllers()
{
    m_pBackplane->ResetNRPN();
    m_pBackplane->ResetMidiVolAndPanAndExpression();
    m_bSustain = m_bReleaseVelocitySeen = false;
    std::fill_n(m_afChannelBend, 16, 0.0f);
    std::fill_n(m_afChannelPressure, 16, 0.0f);
    m_aaChannelControls = {};
    std::fill_n(m_afKeyPressure, 128, 0.0f);
}

// Ends all voices and lets only the new notes start again with the next block. The notes and their
// glide starts are copied first, since ResetVoices empties the list, the key records and the
// voices that they come from.
void CSynth::RestartVoices()
{
    THeldNote aNew[kMaxHeld];
    float afGlideStarts[kMaxHeld];
    size_t uNew = 0;
    for (THeldNote const& note : m_HeldNotes)
        if (m_aNote[note.m_uKey].m_uPressed > m_uPressedBefore) {
            afGlideStarts[uNew] = GlideStartOf(note.m_uKey);
            aNew[uNew++] = note;
        }
    ResetVoices();
    for (size_t i = 0; i < uNew; ++i)
        StartAgain(TEvent(0, uint8_t(0x90 | (aNew[i].m_uChannel & 15)), aNew[i].m_uKey, aNew[i].m_uVelocity),
                   afGlideStarts[i]);
}

void CSynth::RestartNewNotes()
{
    const auto isNew = [this](THeldNote const& note) { return m_aNote[note.m_uKey].m_uPressed > m_uPressedBefore; };
    if (IsMono()) { // a key that follows other held keys goes on with their voice
        if (!m_HeldNotes.empty() && std::all_of(m_HeldNotes.begin(), m_HeldNotes.end(), isNew))
            RestartVoices();
        return;
    }
    // The index stays where it is after an erase, because the next note has moved to that place.
    // The loop still ends, since StartAgain puts the note into m_LeftOver and not back into this
    // list.
    for (size_t i = 0; i < m_HeldNotes.size();) {
        const THeldNote note = m_HeldNotes[i];
        bool bWaits = false; // the note waits until a voice has faded, and starts then in any case
        for (long v = 0; v < m_lNumVoices; ++v)
            bWaits = bWaits || (m_abVoicePending[v] && m_aWaiting[v].m_uKey == note.m_uKey);
        if (bWaits || !isNew(note)) {
            ++i;
            continue;
        }
        // Read before the voice is stopped below, while it still holds its glide start.
        const float fGlideStart = GlideStartOf(note.m_uKey);
        m_HeldNotes.erase(m_HeldNotes.begin() + long(i));
        // HandleNoteOn will count the key again when the note comes back, so it is taken off here.
        // If another channel holds the key, too, 2 becomes 1 and the record stays.
        if (--m_aNote[note.m_uKey].m_lHeld <= 0)
            m_aNote[note.m_uKey] = TNote();
        for (long v = 0; v < m_lNumVoices; ++v)
            if (m_aVoice[v].m_bActive && m_aVoice[v].m_lKey == note.m_uKey)
                StopFastSpecificVoice(v);
        StartAgain(TEvent(0, uint8_t(0x90 | (note.m_uChannel & 15)), note.m_uKey, note.m_uVelocity), fGlideStart);
    }
}

void CSynth::StartAgain(TEvent noteOn, float fGlideStart)
{
    // The block's start lies in the past when the next block comes, so the note is due at its
    // first frame. The fader field merely carries the glide start along.
    noteOn.m_lTime = m_lBlockPosition;
    noteOn.m_lTag = kStartsAgain;
    noteOn.m_fFaderValue = fGlideStart;
    m_LeftOver.In(noteOn, false);
}

float CSynth::GlideStartOf(long lKey) const
{
    // An active voice with this key decides. Otherwise the backplane is asked about the last voice
    // that the key waits for, or about voice 0 if it waits for none.
    long lNext = 0; // the voice that the note still waits for
    for (long v = 0; v < m_lNumVoices; ++v)
        if (m_abVoicePending[v] && m_aWaiting[v].m_uKey == lKey)
            lNext = v;
        else if (m_aVoice[v].m_bActive && m_aVoice[v].m_lKey == lKey)
            return m_aVoice[v].m_fGlideStart;
    return m_pBackplane->GetGlideStart(lNext);
}

// Drops the notes that wait for a voice, and clears the voices' marks
void CSynth::ClearDeferred()
{
    // Both go together: a mark without its queued note would make RestartNewNotes believe that the
    // note still waits, and skip it.
    m_DeferredQueue.Reset();
    std::fill_n(m_abVoicePending, kMaxVoices, false);
}

void CSynth::ShutdownAllVoices()
{
    // A negative result means that this voice can't be faded out. The full reset then ends the
    // other voices as well, so there is no need to go on.
    for (long v = 0; v < m_lNumVoices; ++v)
        if (InUse(v) && m_pBackplane->Shutdown(v, m_lShutdownBlocks) < 0) {
            ResetMIDIHandlingVoiceAllocationAndBackplane(); // now, as notes may follow in this block
            ResetFX();
            return;
        }
}

// The block

// Events that the last block left over are due now, whether this block follows it or the host has jumped; notes that
// wait for a fade still wait for the rest of it
void CSynth::MeetBlock(long lPosition)
{
    const long lJump = lPosition - m_lExpectedPosition;
    // Waiting notes only need work after a jump; when the block follows the last one, their times
    // are still right.
    if (m_LeftOver.Size() == 0 && (lJump == 0 || m_DeferredQueue.Size() == 0))
        return;
    TEvent event;
    while (m_LeftOver.Out(event, true) == CMidiEventQueue::kDone) {
        // If the host jumps to 5000, the event gets 4999, which OnProcess takes as offset 0.
        if (lJump != 0)
            event.m_lTime = lPosition - 1; // before the new events
        m_MidiQueue.In(event, false);
    }
    if (lJump == 0)
        return;
    // The shift keeps the rest of the wait: with 1000 expected and 5000 met, a note due at 1100
    // moves to 5100, still 100 frames away. The emptied m_LeftOver holds the notes in between,
    // because this loop would take them out again if they went straight back into the queue it
    // reads.
    while (m_DeferredQueue.Out(event, true) == CMidiEventQueue::kDone) {
        event.m_lTime += lJump;
        m_LeftOver.In(event, false);
    }
    while (m_LeftOver.Out(event, true) == CMidiEventQueue::kDone)
        m_DeferredQueue.In(event, false);
}

void CSynth::RenderUpTo(long lEnd, long lFrames)
{
    // An empty piece is skipped, except in a block of 0 frames, which still reaches the backplane
    // once.
    const long n = lEnd - m_lDone;
    if (n < 1 && lFrames > 0)
        return;
    m_ProcData.BeginBlock(n, Now());
    m_pBackplane->Process(m_vpInputs.data(), m_vpOutputs.data());
    // Read after Process, which may change the number of voices in use.
    m_lMaxVoicesInUse = std::max(m_lMaxVoicesInUse.Get(), GetNumVoicesInUse());
    for (float*& p : m_vpOutputs)
        p += n;
    // An input that isn't connected stays null instead of becoming a small, invalid address.
    for (float*& p : m_vpInputs)
        p = p ? p + n : nullptr;
    m_lDone = lEnd;
}

long CSynth::OnProcess(TProcessInfo* pInfo)
{
    if (!pInfo)
        return 0;
    // Done before the size check, so that a block which is refused still carries out the resets.
    DoPendingResets(true);
    if (const uint32_t u32 = m_u32TuningRequest.load(std::memory_order_acquire);
        std::exchange(m_u32TuningDone, u32) != u32)
        TakeTuning(m_lTuningTime);
    const long lFrames = pInfo->m_lFrames, lGrid = m_ProcData.m_lControlBlockSize;
    if (lFrames > m_lMaxFrames)
        return 0;
    m_bProcessing = true;
    // A missing input takes the first one's signal, so a mono source feeds all inputs.
    for (size_t c = 0; c < m_vpInputs.size(); ++c)
        m_vpInputs[c] = pInfo->m_ppInputs[c] ? pInfo->m_ppInputs[c] : pInfo->m_ppInputs[0];
    for (size_t c = 0; c < m_vpOutputs.size(); ++c) {
        // Cleared first, so that an output which the backplane doesn't write is silent.
        m_vpOutputs[c] = pInfo->m_ppOutputs[c];
        Vec::Clear(m_vpOutputs[c], (unsigned long)lFrames);
    }
    m_lBlockPosition = m_lPosition;
    m_lDone = 0;
    if (m_lPosition == m_lWholePosition) {
        // Notes with a higher number are new to the restart methods. With m_uPressed at 9 and a
        // fade that was asked for at 6, the limit is 6, and notes 7 to 9 count as new.
        m_uPressedBefore = std::min(m_uPressed, std::exchange(m_uPressedBeforeFade, kNoFade));
        m_bParametersMoved = false;
        // The request is used up here, so the next time this branch runs, the gain goes back to 1
        // unless another fade was asked for.
        const bool bFadesOut = std::exchange(m_bFadesOut, false);
        m_Fade.Set(bFadesOut ? 0.0f : 1.0f);
        if (!bFadesOut && GetNumVoicesInUse() == 0)
            m_Fade.Jump(); // nothing comes back, and new notes have their whole attack
    }
    MeetBlock(m_lBlockPosition);
    ProcessAux(lFrames, m_lBlockPosition);

    for (;;) {
        const long lTime = std::min(m_MidiQueue.Look(), m_DeferredQueue.Look());
        if (lTime == CMidiEventQueue::kNever || lTime - m_lBlockPosition > lFrames)
            break;
        // Rounds up to the next control block: with a grid of 64, an event 70 frames into the
        // block gives (70 + 63) / 64 * 64 = 128, and one at 64 stays there. Events that are
        // already late give 0.
        const long lOffset = std::max(0L, (lTime - m_lBlockPosition + lGrid - 1) / lGrid * lGrid);
        // In a block of 128 frames, the event at 70 would land on 128, outside, so it stays in the
        // queue. The next block finds it 58 frames late and plays it at offset 0, the same moment.
        if (lOffset >= lFrames)
            break;
        // The maximum keeps an event that falls before the rendered part from moving the end
        // backwards; it is handled at once, without rendering.
        RenderUpTo(std::max(lOffset, m_lDone), lFrames);
        // When both queues are due at the same time, the MIDI event goes first.
        if (m_MidiQueue.Look() == lTime)
            MidiAction();
        else
            StartDeferred();
    }
    RenderUpTo(lFrames, lFrames);
    // Whatever wasn't due moves to m_LeftOver with its time unchanged, and MeetBlock brings it
    // back.
    while (m_MidiQueue.Size() > 0) {
        TEvent event;
        if (m_MidiQueue.Out(event, true) == CMidiEventQueue::kDone) // the queue may have been reset just now
            m_LeftOver.In(event, false);
    }
    m_lExpectedPosition = m_lBlockPosition + lFrames;

    // Two voices would give a factor of 1 / sqrt(0.5 * 2) = 1, so the work starts at three. Eight
    // voices give 1 / sqrt(4) = 0.5.
    if (const long lUnison = m_bUnisonLevelComp ? UnisonSize() : 1; lUnison > 2)
        for (size_t c = 0; c < m_vpOutputs.size(); ++c)
            Vec::Scale(pInfo->m_ppOutputs[c], 1.0f / std::sqrt(0.5f * float(lUnison)), pInfo->m_ppOutputs[c],
                       (unsigned long)lFrames);
    // Comes before ProcessFX, so the ramp acts on what enters the effects and not on what they
    // still hold.
    if (const TRamp fade = m_Fade.Next(lFrames); !fade.Is(1.0f))
        for (size_t c = 0; c < m_vpOutputs.size(); ++c)
            fade.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    // The pieces have left their own length and position in m_ProcData; the effects need those of
    // the whole block.
    m_ProcData.BeginBlock(lFrames, m_lBlockPosition);
    TProcessInfo fx(m_lBlockPosition, lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs, pInfo->m_pEventSink);
    ProcessFX(&fx);
    m_bProcessing = false;
    return lFrames;
}

// Events

void CSynth::MidiAction()
{
    // Outside a block nobody else has done the waiting reset. Left for later, it would wipe out
    // what this event is about to start.
    if (!m_bProcessing)
        DoPendingResets(false);
    TEvent event;
    if (m_MidiQueue.Out(event, true) != CMidiEventQueue::kDone)
        return;
    const uint8_t uKind = event.Kind(), uChannel = uint8_t(event.Channel());
    // A program change has a single data byte, so none is read for the second.
    const int iData1 = event.GetData1(), iData2 = uKind == 0xC0 ? 0 : event.GetData2();
    const bool bInRange = iData1 >= 0 && iData1 < 128;
    const uint8_t uData1 = uint8_t(iData1 & 127), uData2 = uint8_t(iData2);
    const long lTime = event.m_lTime;
    if (!bInRange && uKind != 0)
        return;
    switch (uKind) {
    case 0x80: HandleNoteOff(event, uChannel, uData1, ReleaseVelocity(event, uChannel, uData1, uData2), lTime); break;
    case 0x90:
        // A note-on with velocity 0 is a note-off that has no release velocity of its own, so the
        // middle value 64 stands in.
        if (uData2 == 0)
            HandleNoteOff(event, uChannel, uData1, ReleaseVelocity(event, uChannel, uData1, 64), lTime);
        else
            HandleNoteOn(event, uChannel, uData1, uData2, float(event.m_iDetune), lTime);
        break;
    case 0xA0: HandlePolyPressure(uChannel, uData1, uData2); break;
    case 0xB0: HandleControlChange(uChannel, uData1, uData2, lTime); break;
    case 0xD0: HandleChannelPressure(uChannel, uData1); break;
    // The second byte holds the upper seven bits: 64 and 0 give 64 * 128 + 0 - 8192 = 0, the
    // centre, and 0 and 0 give -8192.
    case 0xE0: HandlePitchBend(uChannel, uData2 * 128 + uData1 - 8192); break;
    case 0xF0:
        // For this kind the low four bits are no channel but part of the message, so the whole
        // status is compared.
        if (event.status == 0xFA)
            m_pBackplane->OnMidiStart();
        else if (event.status == 0xFB)
            m_pBackplane->OnMidiContinue();
        else if (event.status == 0xFC)
            m_pBackplane->OnMidiStop();
        break;
    case 0x00:
        if (iData1 == 126)
            HandleKillVoices(iData2);
        break;
    default: break;
    }
}

void CSynth::HandleNoteOn(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity,
                          float fDetune, long lTime)
{
    if (m_bVelocityAsController)
        m_pBackplane->SetControlChange(CSynthBackplane::kVelocity, float(uVelocity) / 127.0f);
    HandOverParameters();
    // The oldest note falls out of a full list, but its key keeps its count in m_aNote, so its
    // note-off is still accepted.
    if (m_HeldNotes.size() >= kMaxHeld)
        m_HeldNotes.erase(m_HeldNotes.begin());
    m_HeldNotes.push_back({ uKey, uChannel, uVelocity });
    // The key has number 0 while AllocateVoice runs and gets its own only afterwards. A late event
    // counts from the position already reached, not from its earlier time.
    m_aNote[uKey] = { 0, m_aNote[uKey].m_lHeld + 1, uVelocity, std::max(lTime, Now()) };
    AllocateVoice(event, uChannel, uKey, uVelocity, fDetune, lTime, -1);
    m_aNote[uKey].m_uPressed = ++m_uPressed;
}

// Mode 1 is for keyboards that always send 64: then the velocity of the note-on says how the key is let go
uint8_t CSynth::ReleaseVelocity(TEvent const& event, uint8_t uChannel, uint8_t uKey, uint8_t uVelocity)
{
    const bool bReal = (event.status & 0xF0) == 0x80;
    if (m_lReleaseVelocityMode == 0)
        return bReal ? uVelocity : 64;
    if (m_lReleaseVelocityMode == 1) {
        // Note-offs with 64 give the note-on's velocity at first. After one with 30, real values
        // are believed, also a later 64, until ResetControllers clears the mark.
        m_bReleaseVelocitySeen = m_bReleaseVelocitySeen || (bReal && uVelocity != 64);
        if (bReal && m_bReleaseVelocitySeen)
            return uVelocity;
    } else if (m_lReleaseVelocityMode != 2) {
        return uVelocity;
    }
    // MidiAction calls this before HandleNoteOff takes the note off the list; afterwards the
    // velocity couldn't be found and 64 would be returned.
    for (THeldNote const& note : m_HeldNotes)
        if (note.m_uKey == uKey && note.m_uChannel == uChannel)
            return note.m_uVelocity;
    return 64;
}

void CSynth::HandleNoteOff(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity,
                           long lTime)
{
    const auto i = std::find_if(m_HeldNotes.begin(), m_HeldNotes.end(),
                                [=](THeldNote const& n) { return n.m_uKey == uKey && n.m_uChannel == uChannel; });
    const bool bListed = i != m_HeldNotes.end();
    if (bListed)
        m_HeldNotes.erase(i);
    TNote& note = m_aNote[uKey];
    if (!bListed && note.m_lHeld <= 0) {
        m_afKeyPressure[uKey & 127] = 0.0f; // the voices may have been restarted under a pressed key
        return;
    }
    note.m_lHeld = std::max(note.m_lHeld - 1, 0L); // 0 already when another channel has let the key go
    // Under the pedal the key keeps its number, and HandleCCSustain clears it when the pedal comes
    // up.
    if (note.m_lHeld == 0 && !m_bSustain)
        note.m_uPressed = 0;
    DeallocateVoice(event, uChannel, uKey, uVelocity, lTime, false);
    if (note.m_lHeld == 0) {
        m_afKeyPressure[uKey & 127] = 0.0f;
        ReleaseStrays(uKey);
    }
}

// Releases voices that began under another keyboard mode, polyphony or unison: the present settings don't look for them
void CSynth::ReleaseStrays(long lKey)
{
    // From kPedal on, a voice is already held by the pedal and waits for HandleCCSustain.
    for (long v = 0; v < m_lNumVoices; ++v)
        if (m_aVoice[v].m_bActive && m_aVoice[v].m_lKey == lKey && m_aVoice[v].m_lAge < kPedal)
            m_bSustain ? HoldByPedal(v) : void(StopSpecificVoice(v, 0.0f));
}

// Calls f for the voices that play this channel, with their unison partners
template <class F> void CSynth::ForMemberVoices(long lChannel, bool bActiveOnly, F&& f)
{
    // Only the leading voices are searched, and ForStack adds the partners.
    const long lEnd = IsMono() ? 1 : std::min(m_lPolyphony.Get(), m_lNumVoices);
    for (long v = 0; v < lEnd; ++v)
        if (m_aVoice[v].m_lChannel == lChannel && (m_aVoice[v].m_bActive || !bActiveOnly))
            ForStack(v, [&](long lVoice, int) { f(lVoice); });
}

// "Reset all controllers" (121) does nothing: songs rely on it
void CSynth::HandleControlChange(unsigned char uChannel, unsigned char uController, unsigned char uValue, long lTime)
{
    // These messages are tested before the channel, so member channels can send them, too, and
    // they act on all notes.
    if (uController == kCCAllNotesOff)
        HandleCCAllNotesOff(lTime);
    else if (uController == kCCAllSoundOff)
        HandleCCAllSoundOff(lTime);
    else if (uController == kCCSustain && m_bSustainAsController)
        m_pBackplane->SetControlChange(kCCSustain, float(uValue) / 127.0f);
    else if (uController == kCCSustain)
        HandleCCSustain(uChannel, uValue, lTime);
    else if (!IsMemberChannel(uChannel)) {
        m_pBackplane->SetControlChange(long(uController), long(uValue));
        if (uController == kCCModWheel)
            m_uWheelChannel = uChannel;
        // If the channel becomes a member later, all notes keep its controllers, except the wheel: its own notes
        // mustn't get them twice
        if (uController < kVoiceControllers) {
            // A stored 80 falls to 20 when the controller goes to 20 and stays 80 when it goes to
            // 100. The wheel simply takes the new value.
            uint8_t& uHeld = m_aaChannelControls[uChannel & 15][uController];
            uHeld = uController == kCCModWheel ? uValue : std::min(uHeld, uValue);
        }
    } else if (uController < kVoiceControllers) {
        // Kept even if no voice of the channel is active now, while the call below reaches only
        // the active ones.
        m_aaChannelControls[uChannel & 15][uController] = uValue;
        m_abControlSeen[uController] = true;
        ForMemberVoices(uChannel, true, [&](long v) { m_pBackplane->SetVoiceControlChange(v, uController, uValue); });
    }
}

// Later events of the block stay: a host may send on the notes that still sound
void CSynth::HandleCCAllSoundOff(long)
{
    // The pedal stays as it is, unlike in HandleCCAllNotesOff, unless a voice can't fade and this
    // call ends in a full reset.
    ShutdownAllVoices();
    m_lRobCounter = 0;
    ClearDeferred();
    std::fill_n(m_aNote, 128, TNote());
    std::fill_n(m_aVoice, kMaxVoices, TVoice());
    std::fill_n(m_afKeyPressure, 128, 0.0f);
    m_HeldNotes.clear();
}

void CSynth::HandleCCAllNotesOff(long lTime)
{
    m_bSustain = false;  // it lifts the pedal, too: songs rely on it
    m_HeldNotes.clear(); // no voice may go back to a key
    std::fill_n(m_aNote, 128, TNote());
    ClearDeferred();
    const bool bKeyVoices = m_eKybdMode == kKeyVoices;
    TEvent event;
    // With a voice for each key, only their keys are visited: from 36 on, 49 voices cover 36 to
    // 84. The limit of 128 cuts off a range that would run past the last key.
    for (long k = bKeyVoices ? m_lLowestKey : 0; k < (bKeyVoices ? std::min(m_lLowestKey + m_lNumVoices, 128L) : 128L);
         ++k)
        DeallocateVoice(event, 255, uint8_t(k), 64, lTime, true);
    for (long v = 0; v < m_lNumVoices; ++v) // also voices that began in another keyboard mode
        if (m_aVoice[v].m_bActive)
            StopSpecificVoice(v, 0.0f);
    m_lRobCounter = 0;
    std::fill_n(m_afKeyPressure, 128, 0.0f);
}

void CSynth::HandleCCSustain(unsigned char uChannel, unsigned char uValue, long lTime)
{
    // A member's pedal is ignored, except when it lets go what it held before the channel was a member
    const bool bReleased = uValue < 64 && m_bSustain && uChannel == m_uSustainChannel;
    if (IsMemberChannel(uChannel) && !bReleased)
        return;
    m_bSustain = uValue >= 64;
    m_uSustainChannel = uChannel;
    if (m_bSustain)
        return;
    // Keys that were let go under the pedal kept their number until now.
    for (TNote& note : m_aNote)
        if (note.m_lHeld == 0)
            note.m_uPressed = 0;
    if (IsMono() && InUse(0) && !IsHeld(m_aVoice[0].m_lKey)) {
        TEvent event;
        DeallocateVoice(event, 255, uint8_t(m_aVoice[0].m_lKey), 64, lTime, false);
    }
    // A single voice goes on while another keyboard holds its key
    const long lKept = IsMono() && IsHeld(m_aVoice[0].m_lKey) ? UnisonSize() : 0;
    bool bAnyOff = false;
    for (long v = 0; v < m_lNumVoices; ++v) {
        long& lAge = m_aVoice[v].m_lAge;
        // Ages from kPedal to kOldestPedal mark the voices that only the pedal holds; the others
        // aren't touched.
        if (lAge < kPedal || lAge > kOldestPedal)
            continue;
        if (v < lKept) {
            // Age 1 puts the voice back among those held by a key, as PressAll counts them.
            lAge = 1;
            continue;
        }
        if (InUse(v))
            StopSpecificVoice(v, 0.0f);
        else
            MarkStopped(v); // it has died away meanwhile
        bAnyOff = true;
    }
    // Reported only if this pedal release ended something and no voice is active any more.
    if (bAnyOff && std::none_of(m_aVoice, m_aVoice + m_lNumVoices, [](TVoice const& v) { return v.m_bActive; }))
        m_pBackplane->LastVoiceOff();
}

static float Semitones(int iBend, float fUp, float fDown)
{
    // The two directions differ by one step, so each has its own divisor: 8191 with a range of 2
    // gives exactly 2, and -8192 with 12 gives exactly -12.
    return iBend >= 0 ? float(iBend) * fUp / 8191.0f : float(iBend) * fDown / 8192.0f;
}

void CSynth::HandlePitchBend(unsigned char uChannel, int iBend)
{
    // The stored bend uses the channel's own range, the same up and down, while BendAll uses the
    // two separate ranges.
    const float fBend = m_afChannelBend[uChannel & 15] = Semitones(iBend, m_fChannelBendRange, m_fChannelBendRange);
    if (IsMemberChannel(uChannel))
        return ForMemberVoices(uChannel, true, [&](long v) { m_pBackplane->SetVoicePitchbend(v, fBend); });
    m_uBendChannel = uChannel;
    BendAll(iBend);
}

void CSynth::BendAll(int iBend)
{
    m_pBackplane->SetControlChange(CSynthBackplane::kPitchBend, long(iBend));
    m_pBackplane->SetPitchbend(Semitones(iBend, m_fBendUp, m_fBendDown));
}

void CSynth::HandleChannelPressure(unsigned char uChannel, unsigned char uValue)
{
    const float fPressure = m_afChannelPressure[uChannel & 15] = float(uValue) / 127.0f;
    if (IsMemberChannel(uChannel)) {
        m_bKeyPressureSeen = true; // a voice that other notes take over later still has it
        return ForMemberVoices(uChannel, false, [&](long v) { m_pBackplane->SetPolyPressure(v, fPressure); });
    }
    m_uPressureChannel = uChannel;
    PressAll(fPressure);
}

void CSynth::PressAll(float fPressure)
{
    if (!m_bPressureToVoices) {
        m_pBackplane->SetPressure(fPressure);
        m_pBackplane->SetControlChange(CSynthBackplane::kPressure, fPressure);
    } else {
        // Only voices with an age from 1 to kOldestHeld get the pressure, so released ones and
        // those on the pedal keep theirs.
        for (long v = 0; v < m_lNumVoices; ++v)
            if (m_aVoice[v].m_lAge >= 1 && m_aVoice[v].m_lAge <= kOldestHeld)
                m_pBackplane->SetPolyPressure(v, fPressure);
    }
}

void CSynth::HandlePolyPressure(unsigned char uChannel, unsigned char uKey, unsigned char uValue)
{
    const float fPressure = float(uValue) / 127.0f;
    m_afKeyPressure[uKey & 127] = fPressure;
    m_bKeyPressureSeen = true;
    // A member channel presses only its own voices with this key; any other channel presses every
    // voice with the key, released ones included.
    const auto Press = [&](long v) {
        if (m_aVoice[v].m_lKey == uKey)
            m_pBackplane->SetPolyPressure(v, fPressure);
    };
    if (IsMemberChannel(uChannel))
        ForMemberVoices(uChannel, false, Press);
    else
        for (long v = 0; v < m_lNumVoices; ++v)
            Press(v);
}

// Ends lAmount voices; from 64 on all but lAmount - 64
void CSynth::HandleKillVoices(long lAmount)
{
    // With 10 voices in use, 3 ends three, and 68 ends 10 - 4 = 6 and leaves four. If fewer than
    // four sound, the number is negative and the loop doesn't run.
    const long lInUse = GetNumVoicesInUse(),
               lWanted = lAmount < 64 ? std::min(lInUse, lAmount) : lInUse - (lAmount - 64);
    // A voice that fades may still be in use, so the marks keep the search from choosing it twice.
    bool abDone[kMaxVoices] = {};
    for (long lKilled = 0; lKilled < lWanted;) {
        const long lVictim = FindVoiceRobbingCandidate(abDone);
        if (lVictim < 0)
            break;
        // A whole unison stack ends together and each voice counts: with stacks of two, a wish for
        // three ends four.
        ForStack(lVictim, [&](long v, int) {
            // A voice that can't be shut down is released in the normal way instead.
            if (m_pBackplane->Shutdown(v, m_lShutdownBlocks) < 0)
                StopSpecificVoice(v, 0.5f);
            abDone[v] = true;
            ++lKilled;
        });
    }
}
}
