#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/scripts/SongTime.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

inline namespace vxdsp {

CMidiScriptsBaseShell::~CMidiScriptsBaseShell()
{
    ClearDependencies();
    m_vScriptDependencies.clear();
}

bool CMidiScriptsBaseShell::LockWithin(double dSeconds)
{
    ++m_iWaiting;
    const double dEnd = RealMonotonicSeconds() + dSeconds;
    bool bLocked;
    while (!(bLocked = !m_bLocked.exchange(true, std::memory_order_acq_rel)) && RealMonotonicSeconds() < dEnd)
        std::this_thread::sleep_for(std::chrono::microseconds(50));
    --m_iWaiting;
    return bLocked;
}

CMidiScriptsBaseShell::CScriptLock::CScriptLock(CMidiScriptsBaseShell& shell) : m_Shell(shell)
{
    while (!shell.LockWithin(1.0)) {
    }
}

bool CMidiScriptsBaseShell::LockForBlock()
{
    constexpr double kPatience = 1.0; // whoever has the lock may wait for the host, and the host for this block
    return TryLock() || (IsOffline() && !IsMainThread() && LockWithin(kPatience));
}

void CMidiScriptsBaseShell::OnReset()
{
    CMidiPlugInShell::OnReset();
    EndWhatSounds(); // the script forgets these notes, and their ends are lost if they waited
    m_Missed.Reset();
    m_bResetPending = true;
}

// A beat may fall between two frames; it then comes with one of them, as the host rounds. So a position is moved to a
// 960th of a quarter note that lies less than half a frame before it, or less than dAhead frames after it.
static long OnGrid(double dSong, double dAhead, CMusicalContext const& c)
{
    constexpr double kTick = kSongUnitsPerQuarter / 960.0;
    const double dFrame = UnitsPerFrame(c), dGrid = std::ceil((dSong - (0.5 + kHair) * dFrame) / kTick) * kTick;
    return std::llround(dGrid < dSong + (dAhead - kHair) * dFrame ? dGrid : dSong);
}
// Whether the song jumps back to the cycle's start within the block, or right after it
static bool HoldsCycleEnd(CMusicalContext const& c)
{
    const double dHair = kHair * UnitsPerFrame(c);
    const double dFromStart = double(c.lCycleEnd - c.lBlockStart), dFromEnd = double(c.lCycleEnd - c.lBlockEnd);
    return c.bPlaying && c.bCycling && c.lCycleEnd > c.lCycleStart && dFromStart > dHair && dFromEnd <= dHair;
}

// Whether a distance is too small for a jump of the song. A new tempo causes such distances, because plug-ins hear of
// it only with the next block.
static bool IsNear(double dSong) { return std::abs(dSong) < kSongUnitsPerQuarter / 50.0; }

CMidiScriptsBaseShell::TBlock CMidiScriptsBaseShell::BlockAt(long lPosition, long lFrames)
{
    CMusicalContext context(lPosition, lFrames, GetSampleRate());
    const long lSong = context.lBlockStart;
    for (long* p : { &context.lBlockStart, &context.lBlockEnd })
        *p = OnGrid(double(*p), 0.5, context);
    return { lPosition, lFrames, context, lSong, false, 0, 0 };
}

CMidiScriptsBaseShell::TBlock CMidiScriptsBaseShell::NextBlock(long lPosition, long lFrames)
{
    constexpr double kMostMissed = 0.1; // seconds; what was missed earlier no longer matters
    TBlock block = BlockAt(lPosition, lFrames);
    CMusicalContext& context = block.m_Context;
    const long lCycle = context.lCycleEnd - context.lCycleStart;
    // If the last block ended at the cycle's end, or nearly so (rounding, a new tempo), the song is back at the cycle's
    // start now
    if (const double dToEnd = double(context.lCycleEnd - context.lBlockStart);
        m_bWraps && lPosition == m_lNextPosition && dToEnd >= -kHair * UnitsPerFrame(context) && IsNear(dToEnd))
        for (long* p : { &context.lBlockStart, &context.lBlockEnd, &block.m_lSong })
            *p -= lCycle;
    const double dStep = double(context.lBlockStart - m_lNextSong);
    const bool bMoved = lPosition != m_lNextPosition;
    const bool bEarly = // at the cycle's start: the last tempo wouldn't have led there yet
        m_bPlaying && context.bCycling && !IsNear(dStep) && IsNear(dStep + double(lCycle));
    const bool bWentBack = m_bWraps || bEarly;
    const bool bGoesOn = context.bPlaying == m_bPlaying && (!m_bPlaying || IsNear(dStep) || bEarly);
    m_bJumped = m_bJumped || !bGoesOn || (bMoved && !bWentBack);
    if (bEarly || (m_bWraps && m_lUnplayed < m_lNextPosition))
        ++m_iWrapped;
    if (!bGoesOn || bMoved || bWentBack) // what was missed before is too far away to be played now
        m_lUnplayed = lPosition;
    m_lUnplayed = std::max(m_lUnplayed, lPosition - long(kMostMissed * double(GetSampleRate())));
    if (bMoved)
        m_Missed.Move(lPosition - m_lNextPosition);
    m_lJumped += lPosition - m_lNextPosition;
    m_bPlaying = context.bPlaying;
    m_bWraps = HoldsCycleEnd(context);
    m_lNextSong = context.lBlockEnd - (m_bWraps ? context.lCycleEnd - context.lCycleStart : 0);
    if (m_lUnplayed != lPosition)
        block = BlockAt(m_lUnplayed, lPosition + lFrames - m_lUnplayed);
    block.m_bJumped = m_bJumped;
    block.m_iWrapped = m_iWrapped;
    block.m_lJumped = m_lJumped;
    return block;
}

void CMidiScriptsBaseShell::SetPlayed(TBlock const& block)
{
    m_lUnplayed = block.m_lPosition + block.m_lFrames;
    m_bJumped = false;
    m_iWrapped = 0;
}

void CMidiScriptsBaseShell::MoveAll(CMidiEventQueue& from, CMidiEventQueue& to)
{
    for (TEvent event; from.Out(event, true) == CMidiEventQueue::kDone;)
        to.In(event, false);
}

void CMidiScriptsBaseShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const TBlock block = NextBlock(lPosition, lFrames);
    if (!LockForBlock())
        return MoveAll(in, m_Missed);
    MoveAll(m_Missed, in);
    PlayBlock(in, out, block);
    SetPlayed(block);
    Unlock();
}

bool CMidiScriptsBaseShell::HasWork()
{
    return m_Waiting.Size() > 0 || m_bResetPending || m_bFlooded || m_bNewProcessor ||
           (m_pProcessor &&
            (m_pProcessor->m_bGaveUp || m_pProcessor->HasChangedParameters() || m_pProcessor->WantsEveryBlock()));
}

void CMidiScriptsBaseShell::PlayBlock(CMidiEventQueue& in, CMidiEventQueue& out, TBlock const& block)
{
    m_pOut = &out;
    m_pBlock = &block;
    m_lNotesEnded = CMidiEventQueue::kNever;
    SetNow(block, block.m_lPosition);
    CMidiProcessor* const p = m_pProcessor.get();
    const bool bReset = m_bResetPending.Take();
    if (bReset) {
        m_Waiting.Reset();
        m_Notes.Clear();
    }
    if (block.m_bJumped)
        GoElsewhere();
    else
        CountPasses(block.m_iWrapped);
    if (p) {
        m_pContext = p->NeedsMusicalContext() ? &block.m_Context : nullptr;
        p->SetMusicalContext(m_pContext);
        p->m_bStarted = true;
        if (bReset) {
            m_pOut = nullptr; // what it sends there is dropped, as outside of blocks
            p->Reset();
            m_pOut = &out;
        }
    }
    const auto notesAreLeft = [&] {
        return std::exchange(m_bNewProcessor, false) | (p && std::exchange(p->m_bGaveUp, false));
    };
    if (notesAreLeft())
        EndNotes(block.m_lPosition);
    if (p && !SettingOperation()) {
        p->CallParameterChanged();
        p->m_bSettingRestored = false;
    }
    HandleMIDILoop(in, block);
    if (p) {
        SendDue(m_lEventTime);
        CallProcessorProcessMidi(block.m_lPosition, block.m_lFrames);
        p->PassTime(block.m_lPosition + block.m_lFrames - m_lEventTime);
        p->SetMusicalContext(nullptr);
    }
    FinishSending();
    const bool bFlooded = m_bFlooded.Take();
    if (bFlooded) { // ends of notes may have been lost
        if (p)
            p->Flooded();
        out.Reset();
        EndWhatSounds();
    }
    if (notesAreLeft() || bFlooded)
        EndNotes(m_lEventTime);
    if (bFlooded)
        m_Waiting.Reset();
    SendDue(block.m_lPosition + block.m_lFrames - 1);
    if (HoldsCycleEnd(block.m_Context))
        CountPasses(1);
    m_pContext = nullptr;
    m_pBlock = nullptr;
    m_pOut = nullptr;
    m_lEventTime = -1;
}

void CMidiScriptsBaseShell::CallProcessorProcessMidi(long lPosition, long lFrames)
{
    m_pProcessor->ProcessMIDI(lPosition, lFrames);
}

// What comes in

void CMidiScriptsBaseShell::SetNow(TBlock const& block, long lTime)
{
    FinishSending(); // what was sent so far counts from the time before
    CMusicalContext const& c = block.m_Context;
    m_lEventTime = lTime;
    double dSong = double(block.m_lSong);
    if (c.bPlaying)
        dSong += double(lTime - block.m_lPosition) * UnitsPerFrame(c);
    long lSong = OnGrid(dSong, 1.0, c);
    m_dSong = double(lSong);
    m_bBehindJump = HoldsCycleEnd(c) && lSong >= c.lCycleEnd;
    if (m_bBehindJump)
        lSong -= c.lCycleEnd - c.lCycleStart;
    m_dBeat = double(lSong) / UnitsPerBeat(c) + 1.0;
}

void CMidiScriptsBaseShell::HandleMIDILoop(CMidiEventQueue& in, TBlock const& block)
{
    if (m_pProcessor && m_pProcessor->FiltersZeroLengthNotes(in))
        in.FilterZeroLengthNote();
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        if (!m_pProcessor) {
            SetNow(block, std::max(event.m_lTime, block.m_lPosition));
            Send(event, AfterFrames(0.0));
            continue;
        }
        if (m_pMIDILearn)
            m_pMIDILearn->HandleMidiEvent(event);
        event.m_lTime = std::max(event.m_lTime, block.m_lPosition);
        m_pProcessor->PassTime(event.m_lTime - m_lEventTime);
        SetNow(block, event.m_lTime);
        SendDue(m_lEventTime);
        const double dBeat = m_pContext ? m_dBeat : 0.0;
        if (event.Kind() == 0xC0 && event.wordA & 1) { // it comes with its bank: the processor gets three messages
            for (int i = 0; i < 2; ++i) {
                TEvent bank(event.m_lTime, uint8_t(0xB0 | event.Channel()), 32 * i,
                            int(event.value >> (8 - 8 * i)) & 127);
                bank.m_uPort = event.m_uPort;
                bank.m_bRealtime = event.m_bRealtime;
                HandleEvent(bank, dBeat);
            }
            event.wordA = 0;
        }
        HandleEvent(event, dBeat);
    }
}

void CMidiScriptsBaseShell::HandleEvent(TEvent const& event, double dBeat)
{
    CMidiProcessorEvent e(dBeat);
    const uint8_t uKind = event.Kind();
    const bool bMessage = uKind >= 0x80 && uKind < 0xF0;
    e.m_uStatus = uKind;
    e.m_uChannel = uint8_t(event.Channel() + 1);
    e.m_uData1 = uint8_t(event.GetData1());
    e.m_uData2 = uKind == 0xC0 || uKind == 0xD0 ? uint8_t(0) : uint8_t(event.GetData2());
    if (event.noteOffMark && uKind == 0x80)
        e.m_uData2 = 64;
    e.m_uArticulation = event.articulation;
    e.m_uPort = uint8_t(event.m_uPort + 1);
    e.m_bRealtime = event.m_bRealtime;
    e.m_fDetune = event.m_iDetune;
    e.m_bValid = true;
    e.m_lTime = event.m_lTime;
    e.m_dBeat = dBeat;
    e.m_pOriginal = bMessage ? nullptr : &event;
    if (m_pContext && (uKind == 0x90 || uKind == 0x80)) {
        uint8_t& uDenominator = m_aauDenominator[event.Channel()][event.index & 127];
        if (uKind == 0x90)
            uDenominator = uint8_t(m_pContext->lDenominator);
        else if (uDenominator > 0)
            m_dBeatLength = double(m_pContext->lDenominator) / double(uDenominator);
    }
    m_bHandlesEvent = true;
    m_iKeyDown = uKind == 0x90 ? KeyOf(event) : kNoKey;
    m_lStrokeUp = uKind == 0x80 ? StrokeOf(KeyOf(event)) : 0;
    m_pProcessor->HandleMIDI(e);
    FinishSending();
    m_iKeyDown = kNoKey;
    m_lStrokeUp = 0;
    m_bHandlesEvent = false;
    m_dBeatLength = 1.0;
}
}
