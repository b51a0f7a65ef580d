// What a processor sends, until it leaves: at its frame, or where the song comes to its place. A note's end belongs to
// the note, wherever that is by then.
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/scripts/SongTime.h"

// Places in the song count in these. They are coarse: beats that differ by rounding alone are one.
static constexpr double kGrain = 65536.0;
static long Grains(double dSong) { return std::lround(dSong / kGrain); }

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

// When something is due

TDue CMidiScriptsBaseShell::Later(double dFrames) const { return AtFrame(m_lEventTime + WholeFrames(dFrames)); }

// In a song that stands, beats are a matter of time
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
    due.m_lLater = bPassed ? lCycle : 0;
    due.m_bNever = !bAfterBeats && bCycles && dSong > double(c.lCycleEnd) + kHair * dFrame;
    return due;
}

TDue CMidiScriptsBaseShell::AtFrame(long lTime) const { return { lTime - m_pBlock->m_lJumped }; }

long CMidiScriptsBaseShell::PlaceAt(long lTime) const
{
    return m_lGoneBack + Grains(m_dSong + double(lTime - m_lEventTime) * UnitsPerFrame(m_pBlock->m_Context));
}

long CMidiScriptsBaseShell::TimeOf(TDue const& due, double dRound) const
{
    if (!due.m_bInSong)
        return due.m_lWhen + m_pBlock->m_lJumped;
    CMusicalContext const& c = m_pBlock->m_Context;
    const double dSong = double(due.m_lWhen + due.m_lLater - m_lGoneBack) * kGrain;
    if (!c.bPlaying && dSong >= double(c.lBlockStart))
        return CMidiEventQueue::kNever;
    const double dFrames = (dSong - double(m_pBlock->m_lSong)) / UnitsPerFrame(c);
    return m_pBlock->m_lPosition + long(std::floor(std::clamp(dFrames, -0x1p60, 0x1p60) + dRound + kHair));
}

// Notes

void CMidiScriptsBaseShell::Send(TEvent const& event, TDue const& due)
{
    const long lDelay = TimeOf({ due.m_lWhen, due.m_bInSong }) - m_lEventTime; // without a further pass of the cycle
    if (event.Kind() == 0x90)
        SendStart(event, due, lDelay);
    else if (event.Kind() == 0x80)
        SendEnd(event, due, lDelay);
    else if (!due.m_bNever)
        Leave(event, due);
}

void CMidiScriptsBaseShell::SendStart(TEvent const& event, TDue const& due, long lDelay)
{
    ForgetOldNotes(event);
    int iNote = m_Notes.First(event); // or one whose end was sent first
    while (iNote && !m_Notes[iNote].m_bEndAlone)
        iNote = TimeOf(m_Notes[iNote].m_Start) > m_lEventTime ? CSentNotes::kNone : m_Notes.Next(iNote);
    if (!iNote && !(iNote = m_Notes.Add()))
        return Flood();
    TSentNote& note = m_Notes[iNote];
    note.m_Start = due.m_bNever ? TDue{ Now(), false, true } : due;
    note.m_lSent = Now();
    note.m_lDelay = lDelay;
    note.m_bEndAlone = note.m_bLetGo = false;
    PutInRow(iNote, event);
    if (!due.m_bNever)
        Leave(event, due, iNote);
}

void CMidiScriptsBaseShell::SendEnd(TEvent const& event, TDue const& due, long lDelay)
{
    int iNote = m_bKeyGoesDown ? FindNoteWithoutEnd(event, lDelay) : FindNote(event, lDelay);
    if (!iNote) {
        ForgetOldNotes(event);
        if (!(iNote = m_Notes.Add()))
            return Flood();
        m_Notes[iNote].m_Start = Later(0.0);
        m_Notes[iNote].m_lSent = Now();
        m_Notes[iNote].m_bEndAlone = true;
        PutInRow(iNote, event);
    }
    TSentNote& note = m_Notes[iNote];
    note.m_End = BeforeNext(iNote, EndBehind(note.m_Start, due));
    note.m_lLength = TimeOf(note.m_End) - TimeOf(note.m_Start);
    note.m_bLetGo = !m_bKeyGoesDown;
    if (!note.m_Start.m_bNever)
        Leave(event, note.m_End, iNote);
}

// As a key comes up: what it sends is for what it has sent as it went down, with the same delay. A note may have a
// greatest length: the key ends it earlier, if it hasn't ended yet.
int CMidiScriptsBaseShell::FindNote(TEvent const& end, long lDelay)
{
    int iNote = CSentNotes::kNone;
    long lNearest = TDue::kUnknown;
    for (int i = m_Notes.First(end); i && lNearest > 1; i = m_Notes.Next(i)) {
        TSentNote const& note = m_Notes[i];
        if (note.m_bLetGo || TimeOf(note.m_End) <= m_lEventTime + lDelay)
            continue;
        const long lDistance = std::abs(note.m_lDelay - lDelay);
        if (lDistance < lNearest) {
            iNote = i;
            lNearest = lDistance;
        }
    }
    return iNote;
}

// As a key goes down: the last one that begins by then, or else one that goes down with it
int CMidiScriptsBaseShell::FindNoteWithoutEnd(TEvent const& end, long lDelay)
{
    int iNote = CSentNotes::kNone;
    for (int i = m_Notes.Last(end); i; i = m_Notes.Previous(i)) {
        TSentNote const& note = m_Notes[i];
        const bool bNow = note.m_lSent == Now();
        if (note.HasEnd() || (note.m_Start.m_bNever && !bNow))
            continue;
        if (TimeOf(note.m_Start) <= m_lEventTime + lDelay)
            return i;
        if (bNow && !iNote)
            iNote = i;
    }
    return iNote;
}

void CMidiScriptsBaseShell::PutInRow(int iNote, TEvent const& event)
{
    const long lStart = TimeOf(m_Notes[iNote].m_Start);
    m_Notes.Put(iNote, event, [&](TSentNote const& other) { return TimeOf(other.m_Start) > lStart; });
}

// A note ends behind its start, and in the same pass of the cycle
TDue CMidiScriptsBaseShell::EndBehind(TDue const& start, TDue const& end) const
{
    if (!start.m_bInSong && !end.m_bInSong)
        return { std::max(start.m_lWhen, end.m_lWhen) };
    const long lFrom = start.m_bInSong ? start.m_lWhen + start.m_lLater : PlaceAt(m_lEventTime);
    long lEnd = end.m_bInSong ? end.m_lWhen : PlaceAt(TimeOf(end));
    if (start.m_bInSong && lEnd <= lFrom)
        lEnd += start.m_lLater;
    if (lFrom - lEnd > end.m_lLater / 4) // else it's a moment late
        lEnd += end.m_lLater;
    return { start.m_bInSong ? std::max(lEnd, lFrom) : lEnd, true };
}

// Where another note of its key begins, it ends first: that one may have left before its time, or wait in front
TDue CMidiScriptsBaseShell::BeforeNext(int iNote, TDue const& end)
{
    const long lStart = TimeOf(m_Notes[iNote].m_Start), lEnd = TimeOf(end);
    for (int i = m_Notes.Next(iNote); i && TimeOf(m_Notes[i].m_Start) <= lEnd; i = m_Notes.Next(i)) {
        TDue const& next = m_Notes[i].m_Start;
        const bool bInFront = next.m_bInSong ? end.m_bInSong : m_Notes[i].m_lSent != Now();
        if (bInFront && m_Notes[i].Begins() && TimeOf(next) > std::max(lStart, lEnd - 2))
            return { next.m_lWhen + next.m_lLater - 1, next.m_bInSong };
    }
    return end;
}

void CMidiScriptsBaseShell::ForgetOldNotes(TEvent const& event)
{
    constexpr int kMostHeld = 16; // some scripts never end them
    int iHeld = 0;
    for (int i = m_Notes.First(event), iNext; i && TimeOf(m_Notes[i].m_Start) <= m_lEventTime; i = iNext) {
        iNext = m_Notes.Next(i);
        TSentNote const& note = m_Notes[i];
        // Where one didn't begin, its end is lost, or the key wouldn't be struck again
        const bool bLost = !note.Begins() && note.m_lSent != Now();
        if (bLost || TimeOf(note.m_End) <= m_lEventTime)
            m_Notes.LeaveRow(i);
        else
            ++iHeld;
    }
    if (iHeld >= kMostHeld)
        m_Notes.LeaveRow(m_Notes.First(event));
}

// On their way

void CMidiScriptsBaseShell::Leave(TEvent event, TDue const& due, int iNote)
{
    event.m_lTime = due.m_bInSong ? due.m_lWhen + due.m_lLater : TimeOf(due);
    event.m_lTag = due.m_bInSong ? iNote : 0;
    if ((due.m_bInSong ? m_Waiting : *m_pOut).In(event, false) == CMidiEventQueue::kFull)
        Flood();
    else if (due.m_bInSong)
        m_Notes.Use(iNote);
}

// Not before its start, and not without it
void CMidiScriptsBaseShell::LeaveEnd(TEvent const& event, long lTime)
{
    TSentNote& note = m_Notes[int(event.m_lTag)];
    note.m_End = AtFrame(std::max(lTime, TimeOf(note.m_Start)));
    if (!note.m_Start.m_bNever)
        Leave(event, note.m_End);
}

void CMidiScriptsBaseShell::Flood()
{
    m_bFlooded = true;
    if (m_pProcessor)
        m_pProcessor->Flooded();
}

// What waits for the song leaves as it comes to a frame. While more is to come on this one, no note begins there whose
// key still sounds: it may be let go first.
//
// A beat may fall between two frames. Ends come with the first one and all else with the nearest, as hosts round: so a
// note isn't cut off by the end of one before it.
void CMidiScriptsBaseShell::SendDue(long lTime, bool bMoreComes)
{
    const auto keySounds = [&](TEvent const& event) {
        for (int i = m_Notes.First(event); i && TimeOf(m_Notes[i].m_Start) < lTime; i = m_Notes.Next(i))
            if (m_Notes[i].Begins() && TimeOf(m_Notes[i].m_End) > lTime)
                return true;
        return false;
    };
    for (TEvent event; m_Waiting.Size() > 0 && TimeOf({ m_Waiting.Look(), true }, 0.0) <= lTime;) {
        m_Waiting.Out(event, true);
        const int iNote = int(event.m_lTag);
        const bool bStarts = event.Kind() == 0x90, bEnds = event.Kind() == 0x80;
        const long lDue = TimeOf({ event.m_lTime, true }, bEnds ? 0.0 : 0.5);
        const bool bStays = bEnds     ? m_Notes[iNote].m_Start.m_bInSong
                            : bStarts ? lDue > lTime || (lDue == lTime && bMoreComes && keySounds(event))
                                      : lDue > lTime;
        if (bStays) {
            m_Kept.In(event, false);
            continue;
        }
        if (bStarts)
            m_Notes[iNote].m_Start = AtFrame(lDue);
        bEnds ? LeaveEnd(event, lDue) : Leave(event, AtFrame(lDue));
        m_Notes.Release(iNote);
    }
    MoveAll(m_Kept, m_Waiting);
}

// The song goes on at the cycle's start, but places count on
void CMidiScriptsBaseShell::GoBack(int iPasses)
{
    CMusicalContext const& c = m_pBlock->m_Context;
    m_lGoneBack += iPasses * Grains(double(c.lCycleEnd - c.lCycleStart));
}

// The song has gone elsewhere, and places count from there
void CMidiScriptsBaseShell::GoElsewhere()
{
    EndWaiting(m_pBlock->m_lPosition);
    m_Waiting.Move(-std::exchange(m_lGoneBack, 0));
}

// Notes that wait for their end end now, and those that wait to begin don't. What begins by time still does, and lasts
// as long.
void CMidiScriptsBaseShell::EndWaiting(long lTime)
{
    for (TEvent event; m_Waiting.Out(event, true) == CMidiEventQueue::kDone;) {
        TSentNote& note = m_Notes[int(event.m_lTag)];
        if (event.Kind() == 0x90)
            note.m_Start = { AtFrame(lTime - 1).m_lWhen, false, true };
        else if (event.Kind() == 0x80)
            LeaveEnd(event, TimeOf(note.m_Start) > lTime ? TimeOf(note.m_Start) + note.m_lLength : lTime);
        else
            m_Kept.In(event, false);
        m_Notes.Release(int(event.m_lTag));
    }
    MoveAll(m_Kept, m_Waiting);
}

// Notes that would begin later don't, and have no end
void CMidiScriptsBaseShell::DropStarts(CMidiEventQueue& queue, long lAfter)
{
    uint16_t aauDropped[16][128] = {};
    for (TEvent event; queue.Out(event, true) == CMidiEventQueue::kDone;) {
        uint16_t& uDropped = aauDropped[event.Channel()][event.index & 127];
        if (event.Kind() == 0x90 && event.m_lTime > lAfter)
            ++uDropped;
        else if (event.Kind() == 0x80 && uDropped > 0)
            --uDropped;
        else
            m_Kept.In(event, false);
    }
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
        Leave(end, AtFrame(lTime));
    });
    m_Notes.Clear();
}
