#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/DEPFaderEventLearn.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/Clocks.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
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
    return { lPosition, lFrames, context, lSong, false, false };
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
    m_lJump += lPosition - m_lNextPosition;
    m_bPlaying = context.bPlaying;
    m_bWraps = HoldsCycleEnd(context);
    m_lNextSong = context.lBlockEnd - (m_bWraps ? context.lCycleEnd - context.lCycleStart : 0);
    if (m_lUnplayed != lPosition)
        block = BlockAt(m_lUnplayed, lPosition + lFrames - m_lUnplayed);
    block.m_bJumped = m_bJumped;
    block.m_bWrapped = m_bWrapped;
    return block;
}

void CMidiScriptsBaseShell::SetPlayed(TBlock const& block)
{
    m_lUnplayed = block.m_lPosition + block.m_lFrames;
    m_bJumped = m_bWrapped = false;
    m_lJump = 0;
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

bool CMidiScriptsBaseShell::HasWork() const
{
    return !m_vWaiting.empty() || m_bResetPending || m_bFlooded ||
           (m_pProcessor &&
            (m_pProcessor->m_bEndNotes || m_pProcessor->HasChangedParameters() || m_pProcessor->WantsEveryBlock()));
}

void CMidiScriptsBaseShell::PlayBlock(CMidiEventQueue& in, CMidiEventQueue& out, TBlock const& block)
{
    m_pOut = &out;
    m_lNotesEnded = CMidiEventQueue::kNever;
    GoTo(block, block.m_lPosition);
    CMidiProcessor* const p = m_pProcessor.get();
    const bool bReset = m_bResetPending.Take();
    if (bReset) {
        m_vWaiting.clear();
        std::memset(m_aauSounding, 0, sizeof m_aauSounding);
        std::memset(m_aauBegunByTime, 0, sizeof m_aauBegunByTime);
        for (auto& notes : m_aPlayed)
            notes.reset();
    } else if (block.m_bJumped || block.m_bWrapped) {
        if (!block.m_bJumped)
            MoveToNextPass(block.m_Context);
        EndWaiting(block.m_lPosition, !block.m_bJumped);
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
            EndNotes(block.m_lPosition, false);
        if (!SettingOperation()) {
            p->CallParameterChanged();
            p->m_bSettingRestored = false;
        }
    } else if (std::exchange(m_bEndNotes, false)) {
        EndNotes(block.m_lPosition, false);
    }
    HandleMIDILoop(in, block);
    if (p) {
        SendEndsBeforeEvent(block);
        CallProcessorProcessMidi(block.m_lPosition, block.m_lFrames);
        p->PassTime(block.m_lPosition + block.m_lFrames - m_lEventTime);
        p->SetMusicalContext(nullptr);
    }
    SendWhatIsDue(block);
    const bool bFlooded = m_bFlooded.Take();
    if (bFlooded) { // some ends of notes were lost
        if (p)
            p->Flooded();
        out.Reset();
    }
    if ((p && std::exchange(p->m_bEndNotes, false)) || bFlooded)
        EndNotes(m_lEventTime, bFlooded);
    m_pContext = nullptr;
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
            Remember(event); // for the next one
            m_pOut->In(event, false);
            continue;
        }
        if (m_pMIDILearn)
            m_pMIDILearn->HandleMidiEvent(event);
        event.m_lTime = std::max(event.m_lTime, block.m_lPosition);
        m_pProcessor->PassTime(event.m_lTime - m_lEventTime);
        GoTo(block, event.m_lTime);
        SendEndsBeforeEvent(block);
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
    m_pProcessor->HandleMIDI(e);
    m_bHandlesEvent = false;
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

void CMidiScriptsBaseShell::Remember(TEvent const& event)
{
    if (event.Kind() != 0x90 && event.Kind() != 0x80)
        return;
    uint8_t& uSounding = m_aauSounding[event.Channel()][event.index & 127];
    if (event.Kind() == 0x90) {
        constexpr uint8_t kMost = 16; // at a time
        uSounding += uSounding < kMost;
        m_aauPort[event.Channel()][event.index & 127] = event.m_uPort;
        m_aPlayed[event.Channel()].set(size_t(event.index & 127));
    } else {
        uSounding -= uSounding > 0;
    }
}

void CMidiScriptsBaseShell::Flood()
{
    m_bFlooded = true;
    if (m_pProcessor)
        m_pProcessor->Flooded();
}

void CMidiScriptsBaseShell::Emit(TEvent& event, double dFramesLater)
{
    event.m_lTime = m_lEventTime + WholeFrames(dFramesLater);
    Remember(event);
    if (m_pOut->In(event, false) == CMidiEventQueue::kFull)
        Flood();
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
    TEvent event = MakeEvent(from);
    if (dAfterMs != 0.0)
        return Emit(event, dAfterMs * 0.001 * double(GetSampleRate()));
    if (dAfterBeats == 0.0 && dAtBeat == 0.0)
        return Emit(event, 0.0);
    if (!m_pContext) // the processor doesn't count in beats
        return;
    if (dAfterBeats != 0.0) {
        const double dFrom = dAtBeat != 0.0 ? dAtBeat : m_dBeat;
        return SendAtBeat(event, dFrom + dAfterBeats * m_dBeatLength, true);
    }
    if (dAtBeat == from.m_dOriginBeat) // the one that it was made for
        return Emit(event, double(from.m_lOriginTime - m_lEventTime));
    SendAtBeat(event, dAtBeat, false);
}

void CMidiScriptsBaseShell::SendAtBeat(TEvent& event, double dBeat, bool bAfterBeats)
{
    CMusicalContext const& c = *m_pContext;
    const double dFrame = UnitsPerFrame(c), dFramesLater = (dBeat - m_dBeat) * UnitsPerBeat(c) / dFrame;
    if (GoesByTime(event, bAfterBeats))
        return Emit(event, dFramesLater);
    const double dSong = std::clamp((dBeat - 1.0) * UnitsPerBeat(c), -0x1p60, 0x1p60);
    const bool bBehindJump = m_bHandlesEvent && m_bBehindJump;
    // Round the cycle the song comes to it again
    const bool bPassed = c.bCycling && !bBehindJump && dSong < double(c.lBlockStart) - kHair * dFrame;
    if (m_bHandlesEvent && dFramesLater < 1.0 && !bPassed) // now, or too late
        return Emit(event, dFramesLater);
    WaitForBeat(event, { dSong, bBehindJump || bPassed }, bAfterBeats);
}

// What begins in a song that stands comes after its time, wherever the song is by then, and so does its end
bool CMidiScriptsBaseShell::GoesByTime(TEvent const& event, bool bAfterBeats)
{
    const bool bPlaying = m_pContext->bPlaying;
    uint8_t& uBegun = m_aauBegunByTime[event.Channel()][event.index & 127];
    if (bAfterBeats && event.Kind() == 0x90)
        uBegun = bPlaying ? uint8_t(0) : uint8_t(std::min(uBegun + 1, 255));
    if (bAfterBeats && event.Kind() == 0x80 && uBegun > 0) {
        --uBegun;
        return true;
    }
    return !bPlaying;
}

double CMidiScriptsBaseShell::TPlace::DistanceTo(TWaiting const& other) const
{
    if (other.m_bNextPass != m_bNextPass)
        return other.m_bNextPass ? HUGE_VAL : -HUGE_VAL;
    return double(other.m_lSong) - m_dSong;
}

void CMidiScriptsBaseShell::WaitForBeat(TEvent const& event, TPlace place, bool bAfterBeats)
{
    if (m_vWaiting.size() == m_vWaiting.capacity())
        return Flood();
    place = FollowStart(event, place);
    const double dFrame = UnitsPerFrame(*m_pContext);
    const auto itStart = std::find_if(m_vWaiting.begin(), m_vWaiting.end(), [&](TWaiting const& other) {
        return other.Begins(event) && std::abs(place.DistanceTo(other)) < dFrame;
    });
    const bool bEndsNote = event.Kind() == 0x80 && (itStart == m_vWaiting.end() || SoundsUntil(event, place));
    Remember(event);
    // In the order of their beats, in which they leave after a jump; what belongs to one frame stays as it was sent
    auto it = m_vWaiting.end();
    while (it != m_vWaiting.begin() && place.DistanceTo(it[-1]) > 0.5 * dFrame)
        --it;
    if (bEndsNote) // an echo may be as long as the time to the next one
        it = std::min(it, itStart);
    m_vWaiting.insert(it, { event, long(place.m_dSong), place.m_bNextPass, bEndsNote, bAfterBeats });
}

// Where the cycle ends in the block, notes that begin there have gone to its start by now, and their ends follow
CMidiScriptsBaseShell::TPlace CMidiScriptsBaseShell::FollowStart(TEvent const& event, TPlace const& place) const
{
    CMusicalContext const& c = *m_pContext;
    if (event.Kind() != 0x80 || place.m_bNextPass || !HoldsCycleEnd(c))
        return place;
    const TPlace next = { place.m_dSong - double(c.lCycleEnd - c.lCycleStart), true };
    const bool bHasGone = std::any_of(m_vWaiting.begin(), m_vWaiting.end(), [&](TWaiting const& other) {
        return other.Begins(event) && other.m_bNextPass && next.DistanceTo(other) < UnitsPerFrame(c);
    });
    return bHasGone ? next : place;
}

// Whether a note of that key still sounds as the beat comes
bool CMidiScriptsBaseShell::SoundsUntil(TEvent const& event, TPlace const& place) const
{
    const double dFrame = UnitsPerFrame(*m_pContext);
    int iSounding = m_aauSounding[event.Channel()][event.index & 127]; // without what begins or ends from there on
    for (TWaiting const& other : m_vWaiting) {
        const double dDistance = place.DistanceTo(other);
        if (!other.IsOfKey(event) || !(dDistance > -dFrame))
            continue;
        if (other.m_Event.Kind() == 0x90)
            --iSounding;
        else if (other.m_Event.Kind() == 0x80 && !(dDistance < dFrame && other.m_bEndsNote))
            ++iSounding;
    }
    return iSounding > 0;
}

// Where the cycle ends in the block, that goes on at the cycle's start, which is the same moment as the end. What waits
// behind that won't be reached, but a note's end comes with it. kNever: the block doesn't come to it.
//
// A beat may fall between two frames. Ends come with the first one and all else with the nearest, as hosts round: so a
// note isn't cut off by the end of one before it.
long CMidiScriptsBaseShell::DueTime(TWaiting const& waiting, TBlock const& block) const
{
    CMusicalContext const& c = block.m_Context;
    const double dFrame = UnitsPerFrame(c);
    const auto timeOf = [&](long lSong) {
        return block.m_lPosition +
               WholeFrames(double(lSong - block.m_lSong) / dFrame + (waiting.m_bEndsNote ? 0.0 : 0.5));
    };
    long lSong = waiting.m_lSong;
    const bool bJumpsBack = HoldsCycleEnd(c);
    if (bJumpsBack && !waiting.m_bNextPass) {
        const bool bBehind = double(lSong - c.lCycleEnd) > kHair * dFrame;
        return bBehind && waiting.m_Event.Kind() != 0x80 ? CMidiEventQueue::kNever
                                                         : timeOf(std::min(lSong, c.lCycleEnd));
    }
    if (waiting.m_bNextPass)
        lSong += c.lCycleEnd - c.lCycleStart;
    const long lTime = timeOf(lSong);
    const bool bComes = c.bPlaying ? lTime < block.m_lPosition + block.m_lFrames : lSong < c.lBlockStart;
    return bComes && (bJumpsBack || !waiting.m_bNextPass) ? lTime : CMidiEventQueue::kNever;
}

// What waits for time to pass goes on waiting behind the cycle's end. Notes that begin with it begin the next pass, and
// last as long there.
void CMidiScriptsBaseShell::MoveToNextPass(CMusicalContext const& c)
{
    const double dFrame = UnitsPerFrame(c);
    const auto move = [&](TWaiting& waiting) {
        waiting.m_lSong -= c.lCycleEnd - c.lCycleStart;
        waiting.m_bNextPass = true;
    };
    for (auto it = m_vWaiting.begin(); it != m_vWaiting.end(); ++it) {
        const double dFromEnd = double(it->m_lSong - c.lCycleEnd);
        const bool bStarts = it->m_Event.Kind() == 0x90, bGoesOn = it->m_bAfterBeats && dFromEnd > kHair * dFrame;
        if (it->m_bNextPass || !(bGoesOn || (bStarts && dFromEnd > -dFrame && dFromEnd < 0.5 * dFrame)))
            continue;
        move(*it);
        if (!bStarts)
            continue;
        const auto itEnd = std::find_if(it + 1, m_vWaiting.end(), [&](TWaiting const& other) {
            return !other.m_bNextPass && other.m_Event.Kind() == 0x80 && other.IsOfKey(it->m_Event);
        });
        if (itEnd != m_vWaiting.end())
            move(*itEnd);
    }
}

// A key that is struck again is let go first
void CMidiScriptsBaseShell::SendEndsBeforeEvent(TBlock const& block)
{
    if (HoldsCycleEnd(block.m_Context))
        MoveToNextPass(block.m_Context);
    std::erase_if(m_vWaiting, [&](TWaiting& waiting) {
        const long lTime = waiting.m_bEndsNote ? DueTime(waiting, block) : CMidiEventQueue::kNever;
        // Where the cycle was moved behind it, its note may be due with it, and goes first
        const bool bLeftBehind = waiting.m_bNextPass &&
                                 double(block.m_Context.lCycleStart - waiting.m_lSong) > UnitsPerFrame(block.m_Context);
        if (lTime > m_lEventTime || bLeftBehind)
            return false;
        waiting.m_Event.m_lTime = lTime;
        m_pOut->In(waiting.m_Event, false);
        return true;
    });
}

void CMidiScriptsBaseShell::SendWhatIsDue(TBlock const& block)
{
    const bool bJumpsBack = HoldsCycleEnd(block.m_Context);
    if (bJumpsBack)
        MoveToNextPass(block.m_Context);
    std::erase_if(m_vWaiting, [&](TWaiting& waiting) {
        const long lTime = DueTime(waiting, block);
        if (lTime != CMidiEventQueue::kNever) {
            waiting.m_Event.m_lTime = lTime;
            m_pOut->In(waiting.m_Event, false);
            return true;
        }
        return bJumpsBack && !std::exchange(waiting.m_bNextPass, false) && waiting.m_Event.Kind() == 0x90;
    });
}

// The song has gone elsewhere: notes that wait for their end end now, those that wait to begin don't. At the cycle's
// start that's not for those which have waited for it.
void CMidiScriptsBaseShell::EndWaiting(long lTime, bool bWrapped)
{
    std::erase_if(m_vWaiting, [&](TWaiting& waiting) {
        if (std::exchange(waiting.m_bNextPass, false) && bWrapped)
            return false;
        if (waiting.m_Event.Kind() == 0x80) {
            waiting.m_Event.m_lTime = lTime;
            m_pOut->In(waiting.m_Event, false);
        }
        return waiting.m_Event.Kind() == 0x80 || waiting.m_Event.Kind() == 0x90;
    });
}

void CMidiScriptsBaseShell::DropStarts(CMidiEventQueue& queue, long lAfter)
{
    for (TEvent event; queue.Out(event, true) == CMidiEventQueue::kDone;)
        if (event.Kind() != 0x90 || event.m_lTime <= lAfter)
            m_Kept.In(event, false);
    MoveAll(m_Kept, queue);
}

void CMidiScriptsBaseShell::EndNotes(long lTime, bool bAll)
{
    m_lNotesEnded = lTime;
    DropStarts(*m_pOut, lTime); // nobody would end them
    EndWaiting(lTime, false);
    const auto end = [&](int iChannel, int iNote) {
        TEvent event(lTime, uint8_t(0x80 | iChannel), iNote, 64);
        event.m_uPort = m_aauPort[iChannel][iNote];
        m_pOut->In(event, false);
    };
    for (int c = 0; c < 16; ++c)
        for (int i = 0; i < 128 && m_aPlayed[c].any(); ++i)
            for (int k = bAll ? m_aPlayed[c].test(size_t(i)) : m_aauSounding[c][i]; k > 0; --k)
                end(c, i);
    std::memset(m_aauSounding, 0, sizeof m_aauSounding);
}
