// The events that a processor sends, until they leave. This is promised:
// 1. Each event leaves at the time for which it was sent.
// 2. A note whose start was moved behind its end doesn't hang: it ends as it begins.
// 3. Some notes wait for a beat at which they are to begin or end. When the song stops or jumps, they end at once, or
//    don't begin at all.
// 4. In a cycle, a note ends in the same pass in which it begins.
// The first promise counts most. For the others, it must be known to which note an end belongs. Numbers in the comments
// below name the promise that a rule keeps.
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/scripts/SongTime.h"
#include <ranges>

inline namespace vxdsp {

// Places in the song are coarse, so that beats that differ only by rounding have the same one
static constexpr double kSongUnitsPerPlace = 65536.0;
static long PlaceOf(double dSong) { return std::lround(dSong / kSongUnitsPerPlace); }
static constexpr long kSame = 2; // frames: times that differ by no more differ only by rounding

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
    if (from.m_pOriginal)
        return Send(*from.m_pOriginal, AfterFrames(0.0));
    const TEvent event = MakeEvent(from);
    if (dAfterMs != 0.0)
        return Send(event, AfterFrames(dAfterMs * 0.001 * double(GetSampleRate())));
    if (dAfterBeats == 0.0 && dAtBeat == 0.0)
        return Send(event, AfterFrames(0.0));
    if (!m_pContext) // the processor doesn't count in beats
        return;
    if (dAfterBeats != 0.0)
        return Send(event, AtBeat((dAtBeat != 0.0 ? dAtBeat : m_dBeat) + dAfterBeats * m_dBeatLength, true));
    if (dAtBeat == from.m_dOriginBeat)
        return Send(event, AfterFrames(0.0));
    Send(event, AtBeat(dAtBeat, false));
}

// When an event is due

TDue CMidiScriptsBaseShell::AfterFrames(double dFrames) const { return AtFrame(m_lEventTime + WholeFrames(dFrames)); }

// While the song stands still, a beat is only a span of time
TDue CMidiScriptsBaseShell::AtBeat(double dBeat, bool bAfterBeats) const
{
    CMusicalContext const& c = *m_pContext;
    const double dFrame = UnitsPerFrame(c), dFramesLater = (dBeat - m_dBeat) * UnitsPerBeat(c) / dFrame;
    const double dSong = std::clamp((dBeat - 1.0) * UnitsPerBeat(c), -0x1p60, 0x1p60);
    const bool bCycles = c.bCycling && c.lBlockStart < c.lCycleEnd, bBehindJump = m_bHandlesEvent && m_bBehindJump;
    const bool bPassed = bCycles && !bBehindJump && dSong < double(c.lBlockStart) - kHair * dFrame;
    if (!c.bPlaying || (m_bHandlesEvent && dFramesLater < 1.0 && !bPassed)) // now, or too late
        return AfterFrames(dFramesLater);
    const long lCycle = PlaceOf(double(c.lCycleEnd - c.lCycleStart));
    TDue due = { m_lGoneBack + PlaceOf(dSong) + (bBehindJump ? lCycle : 0), true };
    due.m_lToNextPass = bPassed ? lCycle : 0;
    due.m_bNever = !bAfterBeats && bCycles && dSong > double(c.lCycleEnd) + kHair * dFrame;
    return due;
}

TDue CMidiScriptsBaseShell::AtFrame(long lTime) const { return { lTime - m_pBlock->m_lJumped }; }

long CMidiScriptsBaseShell::PlaceAt(long lTime) const
{
    return m_lGoneBack + PlaceOf(m_dSong + double(lTime - m_lEventTime) * UnitsPerFrame(m_pBlock->m_Context));
}

long CMidiScriptsBaseShell::TimeOf(TDue const& due, double dRound) const
{
    if (!due.m_bInSong)
        return due.m_lFrameOrPlace + m_pBlock->m_lJumped;
    CMusicalContext const& c = m_pBlock->m_Context;
    const double dSong = double(due.m_lFrameOrPlace + due.m_lToNextPass - m_lGoneBack) * kSongUnitsPerPlace;
    if (!c.bPlaying && dSong >= double(c.lBlockStart))
        return CMidiEventQueue::kNever;
    const double dFrames = (dSong - double(m_pBlock->m_lSong)) / UnitsPerFrame(c);
    return m_pBlock->m_lPosition + long(std::floor(std::clamp(dFrames, -0x1p60, 0x1p60) + dRound + kHair));
}

// Notes

void CMidiScriptsBaseShell::Send(TEvent const& event, TDue const& due)
{
    if (m_vSent.size() == kMostSent)
        return Flood();
    // In this pass of the cycle, because it may be just late
    const long lTime = TimeOf({ due.m_lFrameOrPlace, due.m_bInSong });
    const long lNow = m_bHandlesEvent ? m_lEventTime : m_pBlock->m_lPosition; // before which nothing leaves
    m_vSent.push_back({ event, due, std::max(lTime, lNow), ++m_lSent });
}

// Called when the processor has sent all that it sends for one event. Ends find their notes, and all events go on their
// way in the order in which they were sent. Some scripts send an end before its start, so all notes are added before
// ends look for theirs.
void CMidiScriptsBaseShell::FinishSending()
{
    m_vEnds.clear();
    for (TSent& sent : m_vSent)
        if (sent.m_Event.Kind() == 0x90)
            AddNote(sent);
        else if (sent.m_Event.Kind() == 0x80)
            m_vEnds.push_back(&sent);
    FindNotes();
    for (TSent const& sent : m_vSent)
        if (sent.m_Event.Kind() == 0x80 ? m_Notes[sent.m_iNote].Begins() : !sent.m_Due.m_bNever)
            Enqueue(sent.m_Event, sent.m_Due, sent.m_iNote);
    for (TSent const& sent : m_vSent)
        if (sent.m_Event.Kind() == 0x90)
            ForgetOldNotes(sent.m_Event);
    m_vSent.clear();
    if (m_lStrokeUp)
        EndWithKey();
}

void CMidiScriptsBaseShell::AddNote(TSent& start)
{
    start.m_iNote = m_Notes.Add();
    if (!start.m_iNote)
        return Flood();
    TSentNote& note = m_Notes[start.m_iNote];
    const long lStart = TimeOf(start.m_Due);
    note.m_lNumber = start.m_lNumber;
    note.m_iKey = m_iKeyDown;
    note.m_lKeyDown = AtFrame(m_lEventTime).m_lFrameOrPlace;
    note.m_lStroke = m_vSent[0].m_lNumber;
    note.m_Start = start.m_Due.m_bNever ? NeverAt(lStart) : start.m_Due;
    m_Notes.Put(start.m_iNote, start.m_Event, [&](TSentNote const& other) { return TimeOf(other.m_Start) > lStart; });
}

// Finds the note for each end. Three rules are tried in turn, and the first one that finds a note counts. When all ends
// have had their turn, the last two rules are tried again, less strictly. An end without a note leaves all the same
// (1).
void CMidiScriptsBaseShell::FindNotes()
{
    const auto key = [](TSent const* p) { return KeyOf(p->m_Event); };
    std::ranges::sort(m_vEnds, {}, [&](TSent const* p) { return std::tuple(key(p), p->m_lTime, p->m_lNumber); });
    for (auto it = m_vEnds.begin(); m_lStrokeUp && it != m_vEnds.end();) {
        const auto next = std::find_if(it, m_vEnds.end(), [&](TSent const* p) { return key(p) != key(*it); });
        FindNotesOfStroke({ it, next });
        it = next;
    }
    for (bool bAgain : { false, true }) {
        for (TSent* pEnd : m_vEnds | std::views::reverse)
            if (!pEnd->m_iNote)
                FindNoteBefore(*pEnd, bAgain);
        for (TSent* pEnd : m_vEnds)
            if (!pEnd->m_iNote)
                FindNoteBehind(*pEnd, bAgain);
    }
}

// 1st rule: what a script sends as a key comes up ends what it has sent as the key went down: the first end the first
// note, and so on. So each end goes with its own note wherever the song goes (3, 4). A note that begins after an end
// waits for a later end; if there is none, it ends as it begins (2). If there are more notes than ends, notes that the
// song has left out get none. All ends are of one pitch, and in the order of their time.
void CMidiScriptsBaseShell::FindNotesOfStroke(std::span<TSent* const> ends)
{
    const int iFirst = m_Notes.First(ends[0]->m_Event);
    const auto needsEnd = [&](int i) { return m_Notes[i].m_lStroke == m_lStrokeUp && !m_Notes[i].HasEnd(); };
    long lTooMany = -long(ends.size()); // notes
    for (int i = iFirst; i; i = m_Notes.Next(i))
        lTooMany += needsEnd(i);
    const auto find = [&](int i) { // the next note that gets an end
        while (i && !(needsEnd(i) && (m_Notes[i].Begins() || lTooMany-- <= 0)))
            i = m_Notes.Next(i);
        return i;
    };
    int i = find(iFirst);
    for (bool bBehind : { false, true })
        for (TSent* pEnd : ends)
            if (i && !pEnd->m_iNote && (bBehind || TimeOf(m_Notes[i].m_Start) <= pEnd->m_lTime + kSame)) {
                SetEnd(*pEnd, i);
                i = find(m_Notes.Next(i));
            }
}

// 2nd rule: an end is for the last note that begins before it and has no end yet. The latest end chooses first, so
// notes that overlap end in the order in which they begin. Notes that were sent together with the end come first, and
// notes that the song has left out come last. bCuts: the end may also cut a note that would end later, because some
// scripts send a greatest length with each note.
void CMidiScriptsBaseShell::FindNoteBefore(TSent& end, bool bCuts)
{
    const auto rank = [&](int i) { return IsNew(m_Notes[i]) ? 2 : int(m_Notes[i].Begins()); };
    int iFound = CSentNotes::kNone;
    for (int i = m_Notes.First(end.m_Event); i && TimeOf(m_Notes[i].m_Start) < end.m_lTime - kSame; i = m_Notes.Next(i))
        if ((bCuts || !m_Notes[i].HasEnd()) && TimeOf(m_Notes[i].m_End) > end.m_lTime + kSame &&
            (!iFound || rank(i) >= rank(iFound)))
            iFound = i;
    if (iFound)
        SetEnd(end, iFound);
}

// 3rd rule: an end may be for a note that was sent together with it, and before it, but begins later. Such a note ends
// as it begins (2). But while its key is down, it may still get an end that is sent as the key comes up. bOthers: the
// end may also be for a note that was sent for another event and begins just then. In this way a script that plays one
// note at a time ends all notes of a chord but the last.
void CMidiScriptsBaseShell::FindNoteBehind(TSent& end, bool bOthers)
{
    const auto fits = [&](TSentNote const& note) {
        return !note.HasEnd() && note.m_lNumber < end.m_lNumber &&
               (IsNew(note) || (bOthers && note.Begins() && TimeOf(note.m_Start) <= end.m_lTime + kSame));
    };
    int i = m_Notes.First(end.m_Event);
    while (i && !fits(m_Notes[i]))
        i = m_Notes.Next(i);
    if (i && m_iKeyDown != kNoKey && IsNew(m_Notes[i]))
        m_Notes[i].m_bEndsWithKey = true;
    else if (i)
        SetEnd(end, i);
}

// Finds the stroke that ends as a key comes up; 0: none. If two strokes overlap, the first one ends first. But some
// hosts press a key twice and release it once. A stroke that is left over from then comes last. Otherwise each later
// stroke would be ended only by the end of the next one. Only a stroke that has just begun comes even later, because in
// a legato line of one pitch each note ends a moment after the next one has begun.
long CMidiScriptsBaseShell::StrokeOf(int iKey)
{
    constexpr double kMostOverlap = 0.1; // seconds
    const long lJustNow = AtFrame(m_lEventTime - long(kMostOverlap * double(GetSampleRate()))).m_lFrameOrPlace;
    enum EOrder { kFirst, kLeftOver, kJustBegun, kNone };
    std::pair first{ kNone, 0L };
    m_Notes.ForAll([&](int i, TEvent const&) {
        TSentNote& note = m_Notes[i];
        if (note.m_iKey != iKey)
            return;
        const bool bWasUp = std::exchange(note.m_bKeyWasUp, true);
        const EOrder eOrder = bWasUp ? kLeftOver : note.m_lKeyDown > lJustNow ? kJustBegun : kFirst;
        first = std::min(first, { eOrder, note.m_lStroke });
    });
    return first.second;
}

// Ends notes that must end with their key at the latest, if nothing that was sent for the key has ended them
void CMidiScriptsBaseShell::EndWithKey()
{
    m_Notes.ForAll([&](int i, TEvent const& event) {
        TSentNote& note = m_Notes[i];
        if (note.m_lStroke == m_lStrokeUp)
            note.m_iKey = kNoKey;
        if (!note.m_bEndsWithKey || !note.m_bKeyWasUp || note.HasEnd())
            return;
        TSent end = { event, AfterFrames(0.0), m_lEventTime, 0 };
        SetEnd(end, i);
        if (note.Begins())
            Enqueue(end.m_Event, end.m_Due, i);
    });
}

void CMidiScriptsBaseShell::SetEnd(TSent& end, int iNote)
{
    end.m_iNote = iNote;
    TSentNote& note = m_Notes[iNote];
    end.m_Due = EndBehind(note.m_Start, end.m_Due);
    end.m_Due = BeforeNext(end);
    note.m_End = end.m_Due;
    note.m_lLength = TimeOf(note.m_End) - TimeOf(note.m_Start);
}

// A note ends after its start (2), and in the same pass of the cycle (4)
TDue CMidiScriptsBaseShell::EndBehind(TDue const& start, TDue const& end) const
{
    if (!start.m_bInSong && !end.m_bInSong)
        return { std::max(start.m_lFrameOrPlace, end.m_lFrameOrPlace) };
    const long lFrom = start.m_bInSong ? start.m_lFrameOrPlace + start.m_lToNextPass : PlaceAt(m_lEventTime);
    long lEnd = end.m_bInSong ? end.m_lFrameOrPlace : PlaceAt(TimeOf(end));
    if (start.m_bInSong && lEnd <= lFrom) // the start may have been moved to the next pass
        lEnd += start.m_lToNextPass;
    if (lFrom - lEnd > end.m_lToNextPass / 4) // otherwise the end is only a moment late
        lEnd += end.m_lToNextPass;
    return { start.m_bInSong ? std::max(lEnd, lFrom) : lEnd, true };
}

// If a note ends just as the next one of its pitch begins, its end comes first (1), even if the next one was sent
// earlier. Events that were sent together for a frame are in order already.
TDue CMidiScriptsBaseShell::BeforeNext(TSent const& end)
{
    const long lEnd = TimeOf(end.m_Due), lStart = TimeOf(m_Notes[end.m_iNote].m_Start);
    for (int i = m_Notes.Next(end.m_iNote); i && TimeOf(m_Notes[i].m_Start) <= lEnd; i = m_Notes.Next(i)) {
        TDue const& next = m_Notes[i].m_Start;
        const bool bInFront = next.m_bInSong ? end.m_Due.m_bInSong : !IsNew(m_Notes[i]);
        if (bInFront && m_Notes[i].Begins() && TimeOf(next) > std::max(lStart, lEnd - kSame))
            return { next.m_lFrameOrPlace + next.m_lToNextPass - 1, next.m_bInSong };
    }
    return end.m_Due;
}

void CMidiScriptsBaseShell::ForgetOldNotes(TEvent const& event)
{
    constexpr int kMostHeld = 16; // some scripts never end them
    int iHeld = 0;
    for (int i = m_Notes.First(event), iNext; i && TimeOf(m_Notes[i].m_Start) <= m_lEventTime; i = iNext) {
        iNext = m_Notes.Next(i);
        TSentNote const& note = m_Notes[i];
        if (TimeOf(note.m_End) <= m_lEventTime)
            m_Notes.LeaveRow(i);
        else
            ++iHeld;
    }
    if (iHeld >= kMostHeld)
        m_Notes.LeaveRow(m_Notes.First(event));
}

// Events on their way

void CMidiScriptsBaseShell::Enqueue(TEvent event, TDue const& due, int iNote)
{
    event.m_lTime = due.m_bInSong ? due.m_lFrameOrPlace + due.m_lToNextPass : TimeOf(due);
    event.m_lTag = due.m_bInSong ? iNote : 0;
    if (event.Kind() == 0x80 && iNote && !due.m_bInSong)
        event.m_lLength = event.m_lTime - TimeOf(m_Notes[iNote].m_Start); // for DropStarts
    if ((due.m_bInSong ? m_Waiting : *m_pOut).In(event, false) == CMidiEventQueue::kFull)
        Flood();
    else if (due.m_bInSong)
        m_Notes.Use(iNote);
}

// An end doesn't leave before its start, or without it
void CMidiScriptsBaseShell::EnqueueEnd(TEvent const& event, long lTime)
{
    TSentNote& note = m_Notes[int(event.m_lTag)];
    note.m_End = AtFrame(std::max(lTime, TimeOf(note.m_Start)));
    if (!note.m_Start.m_bNever)
        Enqueue(event, note.m_End, int(event.m_lTag));
}

void CMidiScriptsBaseShell::Flood()
{
    m_bFlooded = true;
    if (m_pProcessor)
        m_pProcessor->Flooded();
}

// Events that wait for a place in the song leave at the frame where the song gets there (1). If a beat falls between
// two frames, ends of notes come with the first one, and all else with the nearest, as hosts round: so a note isn't cut
// off by the end of the one before it. Late events come at the start of the block, after the ends of notes that a jump
// has ended there.
void CMidiScriptsBaseShell::SendDue(long lTime)
{
    for (TEvent event; m_Waiting.Size() > 0 && TimeOf({ m_Waiting.Look(), true }, 0.0) <= lTime;) {
        m_Waiting.Out(event, true);
        const int iNote = int(event.m_lTag);
        const bool bStarts = event.Kind() == 0x90, bEnds = event.Kind() == 0x80;
        const long lDue = std::max(TimeOf({ event.m_lTime, true }, bEnds ? 0.0 : 0.5), m_pBlock->m_lPosition);
        if (bEnds ? m_Notes[iNote].m_Start.m_bInSong : lDue > lTime) {
            m_Kept.In(event, false);
            continue;
        }
        if (bStarts)
            m_Notes[iNote].m_Start = AtFrame(lDue);
        bEnds ? EnqueueEnd(event, lDue) : Enqueue(event, AtFrame(lDue));
        m_Notes.Release(iNote);
    }
    MoveAll(m_Kept, m_Waiting);
}

// The song goes on at the cycle's start, but places count on (4)
void CMidiScriptsBaseShell::CountPasses(int iPasses)
{
    CMusicalContext const& c = m_pBlock->m_Context;
    m_lGoneBack += iPasses * PlaceOf(double(c.lCycleEnd - c.lCycleStart));
}

// The song has jumped: places are plain song positions again
void CMidiScriptsBaseShell::GoElsewhere()
{
    EndWaiting(m_pBlock->m_lPosition);
    m_Waiting.Move(-std::exchange(m_lGoneBack, 0));
}

// Notes whose end waits for a place in the song end now, and notes whose start waits for one never begin (3). Notes
// that begin at a frame still do, and keep their length. A pedal that waits to come up does so now; but if it would
// first go down, both events wait on.
void CMidiScriptsBaseShell::EndWaiting(long lTime)
{
    const auto liftsPedal = [&](TEvent const& event) {
        constexpr int kFirstPedal = 64, kLastPedal = 69, kDown = 64;
        return event.Kind() == 0xB0 && event.index >= kFirstPedal && event.index <= kLastPedal &&
               event.GetData2() < kDown && !m_Kept.Any([&](TEvent const& other) {
                   return other.status == event.status && other.index == event.index && other.m_uPort == event.m_uPort;
               });
    };
    for (TEvent event; m_Waiting.Out(event, true) == CMidiEventQueue::kDone;) {
        TSentNote& note = m_Notes[int(event.m_lTag)];
        if (event.Kind() == 0x90)
            note.m_Start = NeverAt(lTime);
        else if (event.Kind() == 0x80)
            EnqueueEnd(event, TimeOf(note.m_Start) > lTime ? TimeOf(note.m_Start) + note.m_lLength : lTime);
        else if (liftsPedal(event))
            Enqueue(event, AtFrame(lTime));
        else
            m_Kept.In(event, false);
        m_Notes.Release(int(event.m_lTag));
    }
    MoveAll(m_Kept, m_Waiting);
}

// Removes notes that would begin after lAfter, with their ends, and later ends without a note. Notes of one pitch may
// overlap, so each end holds the length of its own note.
void CMidiScriptsBaseShell::DropStarts(CMidiEventQueue& queue, long lAfter)
{
    for (TEvent event; queue.Out(event, true) == CMidiEventQueue::kDone;) {
        const bool bEnds = event.Kind() == 0x80, bNote = event.Kind() == 0x90 || bEnds;
        if (!bNote || event.m_lTime - (bEnds ? event.m_lLength : 0) <= lAfter)
            m_Kept.In(event, false);
    }
    MoveAll(m_Kept, queue);
}

// Ends all notes whose end isn't due at a known frame, because nobody else will
void CMidiScriptsBaseShell::EndNotes(long lTime)
{
    m_lNotesEnded = lTime;
    DropStarts(*m_pOut, lTime);
    EndWaiting(lTime);
    m_Notes.ForAll([&](int i, TEvent const& end) {
        TSentNote const& note = m_Notes[i];
        if (!note.HasEnd() && note.Begins() && TimeOf(note.m_Start) <= lTime)
            Enqueue(end, AtFrame(lTime));
    });
    m_Notes.Clear();
}
}
