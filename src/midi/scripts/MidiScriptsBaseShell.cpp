#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/DEPFaderEventLearn.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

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
    constexpr double kPatience = 1.0; // who has the lock may be waiting for the host, and that for this block
    return TryLock() || (IsOffline() && !IsMainThread() && LockWithin(kPatience));
}

void CMidiScriptsBaseShell::OnReset()
{
    CMidiPlugInShell::OnReset();
    EndWhatSounds(); // the script has forgotten it, and ends that waited are gone
    m_Missed.Reset();
    m_bResetPending = true;
}

// Song positions to frames and back, at the tempo of the block
static double UnitsPerFrame(CMusicalContext const& c)
{
    return c.fSampleRate > 0.0f ? double(c.lTempo) / (60000.0 * double(c.fSampleRate)) * kSongUnitsPerQuarter : 1.0;
}
static double UnitsPerBeat(CMusicalContext const& c) { return 4.0 * kSongUnitsPerQuarter / double(c.lDenominator); }
// Places are coarser: beats that differ by rounding alone are one
static constexpr double kGrain = 65536.0;
static long Grains(double dSong) { return std::lround(dSong / kGrain); }
// Positions are rounded: what lies a hair before a frame belongs to it
static constexpr double kHair = 0.01; // frames
static long WholeFrames(double dFrames) { return long(std::floor(std::clamp(dFrames, 0.0, 1e15) + kHair)); }
// A beat that falls between two frames comes with one of them, as the host rounds. So what lies less than half a frame
// behind a 960th of a quarter note lies on it, and what lies less than dAhead frames before one.
static long OnGrid(double dSong, double dAhead, CMusicalContext const& c)
{
    constexpr double kTick = kSongUnitsPerQuarter / 960.0;
    const double dFrame = UnitsPerFrame(c), dGrid = std::ceil((dSong - (0.5 + kHair) * dFrame) / kTick) * kTick;
    return std::llround(dGrid < dSong + (dAhead - kHair) * dFrame ? dGrid : dSong);
}
// The song jumps back to the cycle's start within the block, or right behind it
static bool HoldsCycleEnd(CMusicalContext const& c)
{
    const double dHair = kHair * UnitsPerFrame(c);
    const double dFromStart = double(c.lCycleEnd - c.lBlockStart), dFromEnd = double(c.lCycleEnd - c.lBlockEnd);
    return c.bPlaying && c.bCycling && c.lCycleEnd > c.lCycleStart && dFromStart > dHair && dFromEnd <= dHair;
}

// A new tempo, which plug-ins hear of with the next block, doesn't take the song further
static bool IsNear(double dSong) { return std::abs(dSong) < kSongUnitsPerQuarter / 50.0; }

CMidiScriptsBaseShell::TBlock CMidiScriptsBaseShell::BlockAt(long lPosition, long lFrames)
{
    CMusicalContext context(lPosition, lFrames, GetSampleRate());
    const long lSong = context.lBlockStart;
    for (long* p : { &context.lBlockStart, &context.lBlockEnd })
        *p = OnGrid(double(*p), 0.5, context);
    return { lPosition, lFrames, context, lSong, false, false, 0 };
}

CMidiScriptsBaseShell::TBlock CMidiScriptsBaseShell::NextBlock(long lPosition, long lFrames)
{
    constexpr double kMostMissed = 0.1; // seconds: what is older is nobody's business any more
    TBlock block = BlockAt(lPosition, lFrames);
    CMusicalContext& context = block.m_Context;
    const long lCycle = context.lCycleEnd - context.lCycleStart;
    // Where the cycle ends between two blocks, but for rounding or a new tempo, the song has gone back by now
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
    m_bWrapped = m_bWrapped || bEarly || (m_bWraps && m_lUnplayed < m_lNextPosition);
    if (!bGoesOn || bMoved || bWentBack)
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
    block.m_bWrapped = m_bWrapped;
    block.m_lJumped = m_lJumped;
    return block;
}

void CMidiScriptsBaseShell::SetPlayed(TBlock const& block)
{
    m_lUnplayed = block.m_lPosition + block.m_lFrames;
    m_bJumped = m_bWrapped = false;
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
    return m_Waiting.Size() > 0 || m_bResetPending || m_bFlooded ||
           (m_pProcessor &&
            (m_pProcessor->m_bEndNotes || m_pProcessor->HasChangedParameters() || m_pProcessor->WantsEveryBlock()));
}

void CMidiScriptsBaseShell::PlayBlock(CMidiEventQueue& in, CMidiEventQueue& out, TBlock const& block)
{
    m_pOut = &out;
    m_pBlock = &block;
    m_lNotesEnded = CMidiEventQueue::kNever;
    GoTo(block, block.m_lPosition);
    CMidiProcessor* const p = m_pProcessor.get();
    const bool bReset = m_bResetPending.Take();
    if (bReset) {
        m_Waiting.Reset();
        m_Notes.Clear();
    }
    if (block.m_bJumped) {
        EndWaiting(block.m_lPosition);
        m_Waiting.Move(-std::exchange(m_lGoneBack, 0));
    } else if (block.m_bWrapped) {
        GoBack();
    }
    if (p) {
        m_pContext = p->NeedsMusicalContext() ? &block.m_Context : nullptr;
        p->SetMusicalContext(m_pContext);
        p->m_bStarted = true;
        if (bReset) {
            m_pOut = nullptr; // what it sends there is dropped, as outside of blocks
            p->Reset();
            m_pOut = &out;
        }
        if (std::exchange(p->m_bEndNotes, false))
            EndNotes(block.m_lPosition);
        if (!SettingOperation()) {
            p->CallParameterChanged();
            p->m_bSettingRestored = false;
        }
    } else if (std::exchange(m_bEndNotes, false)) {
        EndNotes(block.m_lPosition);
    }
    HandleMIDILoop(in, block);
    if (p) {
        SendDue(m_lEventTime, true);
        CallProcessorProcessMidi(block.m_lPosition, block.m_lFrames);
        p->PassTime(block.m_lPosition + block.m_lFrames - m_lEventTime);
        p->SetMusicalContext(nullptr);
    }
    const bool bFlooded = m_bFlooded.Take();
    if (bFlooded) { // some ends of notes were lost
        if (p)
            p->Flooded();
        out.Reset();
        EndWhatSounds();
    }
    if ((p && std::exchange(p->m_bEndNotes, false)) || bFlooded)
        EndNotes(m_lEventTime);
    if (bFlooded)
        m_Waiting.Reset();
    SendDue(block.m_lPosition + block.m_lFrames - 1, false);
    if (HoldsCycleEnd(block.m_Context))
        GoBack();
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

void CMidiScriptsBaseShell::GoTo(TBlock const& block, long lTime)
{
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
            GoTo(block, std::max(event.m_lTime, block.m_lPosition));
            Send(event, Later(0.0));
            continue;
        }
        if (m_pMIDILearn)
            m_pMIDILearn->HandleMidiEvent(event);
        event.m_lTime = std::max(event.m_lTime, block.m_lPosition);
        m_pProcessor->PassTime(event.m_lTime - m_lEventTime);
        GoTo(block, event.m_lTime);
        SendDue(m_lEventTime, true);
        const double dBeat = m_pContext ? m_dBeat : 0.0;
        if (event.Kind() == 0xC0 && event.wordA & 1) { // with its bank: three messages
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
    CMidiProcessorEvent e(dBeat, event.m_lTime);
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
    m_bStrikes = uKind == 0x90;
    m_pProcessor->HandleMIDI(e);
    m_bHandlesEvent = m_bStrikes = false;
    m_dBeatLength = 1.0;
}

// What goes out

CMidiScriptsBaseShell::TEvent CMidiScriptsBaseShell::MakeEvent(CMidiProcessorEvent const& from) const
{
    TEvent event;
    event.SetMidi1Message(uint8_t((from.m_uStatus & 0xF0) | ((std::max(int(from.m_uChannel), 1) - 1) & 15)),
                          from.m_uData1, from.m_uData2, from.m_uArticulation);
    event.m_iDetune = std::isfinite(from.m_fDetune) ? int8_t(std::clamp(from.m_fDetune, -128.0f, 127.0f)) : int8_t(0);
    event.m_uPort = uint8_t(std::max(int(from.m_uPort), 1) - 1);
    event.m_bRealtime = from.m_bRealtime;
    if (from.IsFader() || from.Kind() == 0x40) {
        const auto it = m_Targets.find(from.m_iTarget + FirstParameter());
        const int iSlot = it == m_Targets.end() || !m_pFaderLearn
                              ? -1
                              : m_pFaderLearn->GetIndexOfRegisteredMIDICtrlSelect(it->second);
        if (!GetFaderEventPrototype(iSlot, &event))
            event.m_uFaderTarget = uint16_t(from.m_iTarget);
        event.m_fFaderValue = std::clamp(from.m_fTargetValue, 0.0f, 1.0f);
    }
    return event;
}

void CMidiScriptsBaseShell::MIDIOutCallback(void* pShell, CMidiProcessorEvent& event, double dAfterMs,
                                            double dAfterBeats, double dAtBeat)
{
    static_cast<CMidiScriptsBaseShell*>(pShell)->Send(event, dAfterMs, dAfterBeats, dAtBeat);
}

void CMidiScriptsBaseShell::Send(CMidiProcessorEvent const& from, double dAfterMs, double dAfterBeats, double dAtBeat)
{
    if (!m_pOut) // outside a block
        return;
    if (from.m_pOriginal) {
        m_pOut->In(*from.m_pOriginal, false);
        return;
    }
    const TEvent event = MakeEvent(from);
    if (dAfterMs != 0.0)
        return Send(event, Later(dAfterMs * 0.001 * double(GetSampleRate())));
    if (dAfterBeats == 0.0 && dAtBeat == 0.0)
        return Send(event, Later(0.0));
    if (!m_pContext) // the processor doesn't count in beats
        return;
    if (dAfterBeats != 0.0)
        return Send(event, AtBeat((dAtBeat != 0.0 ? dAtBeat : m_dBeat) + dAfterBeats * m_dBeatLength, true));
    if (dAtBeat == from.m_dOriginBeat) // the one that it was made for
        return Send(event, Later(double(from.m_lOriginTime - m_lEventTime)));
    Send(event, AtBeat(dAtBeat, false));
}

TDue CMidiScriptsBaseShell::Later(double dFrames) const
{
    return { m_lEventTime + WholeFrames(dFrames) - m_pBlock->m_lJumped };
}

// In a song that stands it is a matter of time
TDue CMidiScriptsBaseShell::AtBeat(double dBeat, bool bAfterBeats) const
{
    CMusicalContext const& c = *m_pContext;
    const double dFrame = UnitsPerFrame(c), dFramesLater = (dBeat - m_dBeat) * UnitsPerBeat(c) / dFrame;
    const double dSong = std::clamp((dBeat - 1.0) * UnitsPerBeat(c), -0x1p60, 0x1p60);
    const bool bCycles = c.bCycling && c.lBlockStart < c.lCycleEnd, bBehindJump = m_bHandlesEvent && m_bBehindJump;
    const bool bPassed = bCycles && !bBehindJump && dSong < double(c.lBlockStart) - kHair * dFrame;
    if (!c.bPlaying || (m_bHandlesEvent && dFramesLater < 1.0 && !bPassed)) // now, or too late
        return Later(dFramesLater);
    const long lCycle = Grains(double(c.lCycleEnd - c.lCycleStart));
    TDue due = { m_lGoneBack + Grains(dSong) + (bBehindJump ? lCycle : 0), true };
    due.m_bNever = !bAfterBeats && bCycles && dSong > double(c.lCycleEnd) + kHair * dFrame;
    due.m_lLater = bPassed ? lCycle : 0;
    return due;
}

void CMidiScriptsBaseShell::Send(TEvent event, TDue due)
{
    if (event.Kind() == 0x80)
        return SendEnd(event, due);
    const long lDelay = TimeOf(due) - m_lEventTime;
    due.m_l += due.m_lLater;
    const int iNote = event.Kind() == 0x90 ? AddNote(event, due, lDelay) : CSentNotes::kNone;
    if (!due.m_bNever && (iNote || event.Kind() != 0x90))
        Leave(event, due, iNote);
}

int CMidiScriptsBaseShell::AddNote(TEvent const& event, TDue const& start, long lDelay)
{
    const long lStart = TimeOf(start);
    const auto isLater = [&](auto& note) { return TimeOf(note.m_Start) > lStart; };
    TSentNote note = { start, TSentNote::kUnknown, lDelay, event.m_uPort };
    note.m_bAhead = !start.m_bInSong && lStart > m_lEventTime;
    if (start.m_bNever)
        note.m_Start = { m_lEventTime - m_pBlock->m_lJumped, false, true };

    int iHeld = 0;
    for (int i = m_Notes.First(event), iNext; i && TimeOf(m_Notes[i].m_Start) <= m_lEventTime; i = iNext) {
        TSentNote& other = m_Notes[i];
        iNext = m_Notes.Next(i);
        const bool bNow = TimeOf(other.m_Start) == m_lEventTime;
        if (other.m_bEndAlone && bNow && TimeOf(other.m_End) > lStart) { // it was sent first
            note.m_End = other.m_End;
            note.m_iUses = other.m_iUses;
            other = note;
            m_Notes.Put(i, event, isLater);
            return i;
        }
        // Where it didn't begin its end is lost, or the key wouldn't be struck again
        if (TimeOf(other.m_End) <= m_lEventTime || (!bNow && (other.m_bEndAlone || other.m_Start.m_bNever)))
            m_Notes.LeaveRow(i);
        else
            ++iHeld;
    }
    constexpr int kMostHeld = 16; // some scripts never end them
    if (iHeld >= kMostHeld)
        m_Notes.LeaveRow(m_Notes.First(event));
    const int iNote = m_Notes.Add(event, note, isLater);
    if (!iNote)
        Flood();
    return iNote;
}

void CMidiScriptsBaseShell::SendEnd(TEvent const& end, TDue due)
{
    const int iNote = FindNote(end, TimeOf(due));
    if (iNote && m_Notes[iNote].m_Start.m_bNever)
        return m_Notes.LeaveRow(iNote);
    if (!iNote) {
        due = EndBehind(Later(0.0), due);
        Leave(end, due, m_Notes.Add(end, { Later(0.0), due, 0, end.m_uPort, false, true }, [&](auto& other) {
            return TimeOf(other.m_Start) > m_lEventTime;
        }));
        return;
    }
    TSentNote& note = m_Notes[iNote];
    note.m_End = EndBehind(note.m_Start, due);
    // Where another one of its key begins, it ends before that
    const long lStart = TimeOf(note.m_Start), lEnd = TimeOf(note.m_End);
    for (int i = m_Notes.Next(iNote); i && TimeOf(m_Notes[i].m_Start) <= lEnd; i = m_Notes.Next(i)) {
        TDue const& next = m_Notes[i].m_Start;
        if (TimeOf(next) > std::max(lStart, lEnd - 2) &&
            (m_Notes[i].m_bAhead || (next.m_bInSong && note.m_End.m_bInSong)))
            note.m_End = { next.m_l - 1, next.m_bInSong };
    }
    Leave(end, note.m_End, iNote);
    if (!m_bStrikes) // else the key may still end it before that
        m_Notes.LeaveRow(iNote);
}

// What a key's end sends is for what its start has sent, with the same delay. An end that is sent as a key goes down is
// for a note that begins before it.
int CMidiScriptsBaseShell::FindNote(TEvent const& end, long lEnd)
{
    if (m_bStrikes) {
        int i = m_Notes.Last(end);
        const auto isMeant = [&](TSentNote const& note) {
            const long lStart = TimeOf(note.m_Start);
            return !note.HasEnd() && (note.m_Start.m_bNever ? lStart == m_lEventTime : lStart <= lEnd + 1);
        };
        while (i && !isMeant(m_Notes[i]))
            i = m_Notes.Previous(i);
        return i;
    }
    int iNote = CSentNotes::kNone;
    long lNearest = 0;
    for (int i = m_Notes.First(end); i; i = m_Notes.Next(i)) {
        if (m_Notes[i].HasEnd() && !SoundsAt(m_Notes[i], lEnd))
            continue;
        const long lDistance = std::abs(m_Notes[i].m_lDelay - (lEnd - m_lEventTime));
        if (iNote && lDistance >= lNearest)
            break;
        iNote = i;
        lNearest = lDistance;
    }
    return iNote;
}

// It comes behind its start, and in the same pass of the cycle
TDue CMidiScriptsBaseShell::EndBehind(TDue const& start, TDue end) const
{
    if (start.m_bInSong && !end.m_bInSong)
        end = { PlaceAt(TimeOf(end)), true };
    if (end.m_bInSong) {
        const long lFrom = start.m_bInSong ? start.m_l : PlaceAt(m_lEventTime);
        if (start.m_bInSong && end.m_l <= lFrom)
            end.m_l += start.m_lLater;
        if (lFrom - end.m_l > end.m_lLater / 4) // else it's a moment late
            end.m_l += end.m_lLater;
    }
    if (end.m_bInSong == start.m_bInSong)
        end.m_l = std::max(end.m_l, start.m_l);
    return end;
}

void CMidiScriptsBaseShell::Leave(TEvent event, TDue const& due, int iNote)
{
    event.m_lTime = due.m_bInSong ? due.m_l : TimeOf(due);
    event.m_lTag = due.m_bInSong ? iNote : 0;
    if ((due.m_bInSong ? m_Waiting : *m_pOut).In(event, false) == CMidiEventQueue::kFull)
        Flood();
    else if (event.m_lTag)
        m_Notes.Use(iNote);
}

void CMidiScriptsBaseShell::Flood()
{
    m_bFlooded = true;
    if (m_pProcessor)
        m_pProcessor->Flooded();
}

// Where the song is at a frame
long CMidiScriptsBaseShell::PlaceAt(long lTime) const
{
    return m_lGoneBack + Grains(m_dSong + double(lTime - m_lEventTime) * UnitsPerFrame(m_pBlock->m_Context));
}

long CMidiScriptsBaseShell::TimeOf(TDue const& due, double dRound) const
{
    if (!due.m_bInSong)
        return due.m_l + m_pBlock->m_lJumped;
    CMusicalContext const& c = m_pBlock->m_Context;
    const double dSong = double(due.m_l - m_lGoneBack) * kGrain;
    if (!c.bPlaying && dSong >= double(c.lBlockStart))
        return CMidiEventQueue::kNever;
    const double dFrames = (dSong - double(m_pBlock->m_lSong)) / UnitsPerFrame(c);
    return m_pBlock->m_lPosition + long(std::floor(std::clamp(dFrames, -0x1p60, 0x1p60) + dRound + kHair));
}

bool CMidiScriptsBaseShell::SoundsAt(TSentNote const& note, long lTime) const
{
    return TimeOf(note.m_Start) < lTime && TimeOf(note.m_End) > lTime && !note.m_Start.m_bNever && !note.m_bEndAlone;
}

// What waits for the song leaves where that comes to a frame. While more is to come on this one, notes don't begin
// whose keys still sound: they may be let go there.
//
// A beat may fall between two frames. Ends come with the first one and all else with the nearest, as hosts round: so a
// note isn't cut off by the end of one before it.
void CMidiScriptsBaseShell::SendDue(long lTime, bool bMoreComes)
{
    const auto sounds = [&](TEvent const& event) {
        int i = m_Notes.First(event);
        while (i && TimeOf(m_Notes[i].m_Start) < lTime && !SoundsAt(m_Notes[i], lTime))
            i = m_Notes.Next(i);
        return i && SoundsAt(m_Notes[i], lTime);
    };
    for (TEvent event;
         TimeOf({ m_Waiting.Look(), true }, 0.0) <= lTime && m_Waiting.Out(event, true) == CMidiEventQueue::kDone;) {
        const int iNote = int(event.m_lTag);
        const bool bStarts = event.Kind() == 0x90, bEnds = event.Kind() == 0x80;
        const long lDue = TimeOf({ event.m_lTime, true }, bEnds ? 0.0 : 0.5);
        if (lDue > lTime || (bStarts && bMoreComes && lDue == lTime && sounds(event)) ||
            (bEnds && iNote && m_Notes[iNote].m_Start.m_bInSong)) {
            m_Kept.In(event, false);
            continue;
        }
        if (!bEnds || !iNote || !m_Notes[iNote].m_Start.m_bNever)
            Leave(event,
                  { std::max(lDue, bEnds && iNote ? TimeOf(m_Notes[iNote].m_Start) : lDue) - m_pBlock->m_lJumped });
        if (bStarts && iNote)
            m_Notes[iNote].m_Start = { lDue - m_pBlock->m_lJumped };
        if (iNote)
            m_Notes.Release(iNote);
    }
    MoveAll(m_Kept, m_Waiting);
}

// The song goes on at the cycle's start, but places count on
void CMidiScriptsBaseShell::GoBack()
{
    CMusicalContext const& c = m_pBlock->m_Context;
    m_lGoneBack += Grains(double(c.lCycleEnd - c.lCycleStart));
}

// Notes that wait for their end end now, and those that wait to begin don't
void CMidiScriptsBaseShell::EndWaiting(long lTime)
{
    for (TEvent event; m_Waiting.Out(event, true) == CMidiEventQueue::kDone;) {
        const int iNote = int(event.m_lTag);
        if (event.Kind() != 0x80 && event.Kind() != 0x90) {
            m_Kept.In(event, false);
            continue;
        }
        if (event.Kind() == 0x90) // its end goes with it
            m_Notes[iNote].m_Start = { lTime - m_pBlock->m_lJumped, false, true };
        else if (!iNote || !m_Notes[iNote].m_Start.m_bNever)
            Leave(event, { std::max(lTime, iNote ? TimeOf(m_Notes[iNote].m_Start) : lTime) - m_pBlock->m_lJumped });
        if (iNote)
            m_Notes.Release(iNote);
    }
    MoveAll(m_Kept, m_Waiting);
}

void CMidiScriptsBaseShell::DropStarts(CMidiEventQueue& queue, long lAfter)
{
    for (TEvent event; queue.Out(event, true) == CMidiEventQueue::kDone;)
        if (event.Kind() != 0x90 || event.m_lTime <= lAfter)
            m_Kept.In(event, false);
    MoveAll(m_Kept, queue);
}

// Nobody else will
void CMidiScriptsBaseShell::EndNotes(long lTime)
{
    m_lNotesEnded = lTime;
    DropStarts(*m_pOut, lTime);
    EndWaiting(lTime);
    m_Notes.ForAll([&](TSentNote const& note, int iChannel, int iKey) {
        if (note.HasEnd() || note.m_Start.m_bNever || TimeOf(note.m_Start) > lTime)
            return;
        TEvent end(lTime, uint8_t(0x80 | iChannel), iKey, 64);
        end.m_uPort = note.m_uPort;
        Leave(end, { lTime - m_pBlock->m_lJumped });
    });
    m_Notes.Clear();
}
