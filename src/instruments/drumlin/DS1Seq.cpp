// The patterns, and how they play
#include "instruments/drumlin/DS1Seq.h"
#include "platform/MusicalContext.h"
#include "platform/Random.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

// Keeps the patterns in two sets and plays one of them in step with the song or from a key. Keys,
// buttons and switches change the state and note where the pattern shall begin; Process acts on
// that once a block, when the clock reports a step. After Process, GetEvent is called until it
// returns kLast and hands out the step's notes one by one. The low bit of the state says that it
// plays, the next bit that keys trigger it, and Rearm and Go move between these states.
// GetAllEvents works apart from this and lists the selected pattern.
inline namespace vxdsp {

// The order is that of kStepsPerNote, which holds the same fractions as numbers.
char const* const CDS1Seq::ResStr[kResolutions] = { "1/8", "1/12", "1/16", "1/24", "1/32" };
char const* const CDS1Seq::PatternTriggerModeStr[kTriggerModes] = { "One-Shot Trig", "Sustain", "Toggle",
                                                                    "Toggle on Step 1" };
char const* const CDS1Seq::VoiceTriggerModeStr[2] = { "Add Notes", "Mute/Unmute" };
namespace {
// In the order of PatternTriggerModeStr, because the menu's value is used as the mode.
enum ETriggerMode : long { kOneShot, kSustain, kToggle, kToggleOnStep1 };
} // namespace
static constexpr long kStepsPerNote[CDS1Seq::kResolutions] = { 8, 12, 16, 24, 32 };
// The least common multiple of 1 to 32. When the clock's count wraps, its remainder by a pattern's
// length goes on without a jump. It needs a long of 64 bits.
static constexpr long kEndless = 144403552893600; // steps: a whole number of patterns of any length
static constexpr double kMostLate = 0.1;          // beats by which a pattern's key may come after its step
// The accent's 12 dB fill the range of a pressure message: 6 dB becomes 63 after truncation.
static constexpr float kPressurePerDb = 127.0f / 12.0f;

bool tDS1VoiceOffsets::HasSolo() const
{
    // The count is clamped, so that a value outside the array's size can't lead beyond it.
    return std::any_of(m_aEntries, m_aEntries + std::clamp(long(m_iCount), 0L, kMax),
                       [](tDS1SeqOffset const& entry) { return entry.m_uFlags & tDS1SeqOffset::kSolo; });
}

CDS1Seq::CDS1Seq(float fFs) : m_vOffsets(size_t(kPatterns * kRows)), m_Random{ PlatformRandom32() }, m_Clock(fFs)
{
    // Rows swing unless they are told otherwise, in both sets.
    for (TSet& set : m_aSets)
        for (auto& aFlags : set.m_aaFlags)
            std::fill(std::begin(aFlags), std::end(aFlags), uint8_t(kSwing));
    m_Clock.SetNumSteps(kEndless);
    m_Clock.m_fLateWindowPercent = 50.0f;
    SetUpClock();
}

// Patterns

float CDS1Seq::GetParamFromStep(long p, long lRow, long lStep) const
{
    const tDS1SeqStep step = GetStep(p, lRow, lStep);
    // Packs a step into 16 bits: velocity in bits 0 to 6, trigger in 7, gate less one in 8 to 14,
    // accent in 15. Velocity 100 with trigger, gate 4 and accent is 100 + 128 + 768 + 32768 =
    // 33764. A float holds all these values exactly.
    return float((step.m_uVelocity & 0x7F) | (step.m_uTrigger ? 0x80 : 0) | ((step.m_uGate - 1) & 0x7F) << 8 |
                 (GetAccent(p, lStep) ? 0x8000 : 0));
}

void CDS1Seq::UpdateStepFromParam(long p, long lRow, long lStep, int iValue, bool bSecond)
{
    m_aSets[bSecond].m_aaaSteps[p][lRow][lStep] =
        tDS1SeqStep{ uint8_t(iValue >> 7 & 1), uint8_t(iValue & 0x7F), uint8_t((iValue >> 8 & 0x7F) + 1) };
    // The accent belongs to the step of the pattern and not to the row, so the row written last
    // decides it for all.
    m_aSets[bSecond].m_aaAccents[p][lStep] = uint8_t(iValue >> 15 & 1);
}

void CDS1Seq::SetParam(long lRow, long lParam, float fValue, bool bSecond)
{
    const long p = lParam - kFirstFlagParam;
    // Other parameters arrive here as well and are ignored; bits other than the two flags are
    // dropped.
    if (p >= 0 && p < kPatterns && lRow >= 0 && lRow < kRows)
        m_aSets[bSecond].m_aaFlags[p][lRow] = uint8_t(long(fValue) & (kSwing | kNoAccent));
}

void CDS1Seq::SetAllParams(long lRow, TShared<float> const* pfParams, bool bSecond)
{
    // The array starts with parameter 1000, hence the subtraction.
    for (long p = 0; p < kPatterns; ++p)
        SetParam(lRow, kFirstFlagParam + p, pfParams[kFirstFlagParam - 1000 + p], bSecond);
}

// At least 1, because the step is found as a remainder by the length.
void CDS1Seq::SetLength(long p, long lSteps) { m_aPatterns[p].m_lLength = std::clamp(lSteps, 1L, kSteps); }
void CDS1Seq::SetResolution(long p, long lIndex)
{
    if (lIndex >= 0 && lIndex < kResolutions)
        m_aPatterns[p].m_lResolution = lIndex;
}
long CDS1Seq::StepsPerNote(long p) const { return kStepsPerNote[m_aPatterns[p].m_lResolution]; }

// A step that swings begins later, and then its note makes way for the next one. Only eighths and sixteenths swing, and
// half as far as in the arpeggiator: songs rely on it.
CDS1Seq::TTiming CDS1Seq::Timing(long p, long lRow, long lStep, long lTime, double dStep) const
{
    // The gate counts quarters of a step, so 4 lasts a whole one.
    long lGate = long(dStep * 0.25 * double(GetStep(p, lRow, lStep).m_uGate));
    const long lNotes = StepsPerNote(p);
    if (lStep % 2 == 0 || !(GetRowFlags(p, lRow) & kSwing) || (lNotes != 16 && lNotes != 8))
        return { lTime, lGate };
    // With a step of 6000 samples and a swing of 60, the note comes 600 late and has 5400 left. A
    // gate of 6000 is cut to that if the next step has a note or the pattern ends here; otherwise
    // it may ring on.
    const long lShift = long(dStep * 0.01 * double(m_aPatterns[p].m_fSwing - 50.0f)), lRest = long(dStep) - lShift;
    if (lRest < lGate && (lStep + 1 >= m_aPatterns[p].m_lLength || GetStep(p, lRow, lStep + 1).m_uTrigger))
        lGate = lRest;
    return { lTime + lShift, lGate };
}

// The list starts with the length in samples and the tempo times 10000, goes on in groups of three
// numbers and ends with a single 0. The steps are the outer loop, so that groups come in the order
// of their steps.
std::vector<int32_t> CDS1Seq::GetAllEvents(uint32_t uMutedRows, bool bWithOffsets) const
{
    const long p = m_lSelected, lLength = m_aPatterns[p].m_lLength;
    // The tempo is stored in thousandths: at 120 beats per minute, 48000 Hz and 16 steps per note,
    // a step has 240 * 48000 / (120 * 16) = 6000 samples.
    const double dTempo = 0.001 * double(GetTransportState().lTempo),
                 dStep = 240.0 * double(m_Clock.GetSampleRate()) / (dTempo * double(StepsPerNote(p)));
    std::vector<int32_t> v = { int32_t(dStep * double(lLength)), int32_t(dTempo * 10000.0) };
    const auto add = [&v](long a, long b, long c) { v.insert(v.end(), { int32_t(a), int32_t(b), int32_t(c) }); };
    // No accent has this value, so the first note is sure to write its pressure. Later ones write
    // it when it changes.
    float fAccent = -1.0f;
    bool bReset = bWithOffsets;
    for (long s = 0; s < lLength; ++s)
        for (long r = 0; r < kRows; ++r) {
            const tDS1SeqStep step = GetStep(p, r, s);
            if (!step.m_uTrigger)
                continue;
            const long lTime = long(dStep * double(s)), lKey = kBaseNote + r;
            const float fNow = GetAccent(p, s) ? float(m_aPatterns[p].m_fAccent) : 0.0f;
            if (std::exchange(fAccent, fNow) != fNow)
                add(kPolyPressureCode + 256 * (long(fNow * kPressurePerDb) & 127), lKey, lTime);
            // Goes out once, before the first offsets, so that these don't add to what was set
            // earlier.
            if (std::exchange(bReset, false))
                add(kNRPNCode, kResetCode, lTime);
            tDS1VoiceOffsets const& offsets = GetOffsets(p, r);
            const bool bSolo = offsets.HasSolo();
            for (long k = 0; bWithOffsets && k < offsets.m_iCount; ++k) {
                tDS1SeqOffset const& entry = offsets.m_aEntries[k];
                // A muted offset is left out even if it is solo. Values are raised by 100, so -30
                // is written as 70, and the parameters of neighbouring rows lie 400 apart.
                if (!(entry.m_uFlags & tDS1SeqOffset::kMute) && (!bSolo || entry.m_uFlags & tDS1SeqOffset::kSolo))
                    add(kNRPNCode + 256 * (100 + long(entry.m_aiValues[s])), entry.m_iParam + 400 * r, lTime);
            }
            const TTiming timing = Timing(p, r, s, lTime, dStep);
            // Key, mute and velocity share one number: 128 marks a muted row, whose notes are
            // listed all the same, and the velocity counts 256 each.
            add(lKey + (uMutedRows >> r & 1 ? 128 : 0) + 256 * step.m_uVelocity, timing.m_lStart,
                timing.m_lGate - kOffBefore);
        }
    v.push_back(0);
    return v;
}

// Playing

void CDS1Seq::Rearm()
{
    // Leaves the state alone if it doesn't fit m_bKeys, and so does Go(), its counterpart.
    if (m_lState == kTriggered && m_bKeys)
        m_lState = kArmed;
    else if (m_lState == kRunning && !m_bKeys)
        m_lState = kStopped;
}

void CDS1Seq::Go()
{
    if (m_lState == kArmed && m_bKeys)
        m_lState = kTriggered;
    else if (m_lState == kStopped && !m_bKeys)
        m_lState = kRunning;
    GoOn();
}

void CDS1Seq::GoOn()
{
    // Has to be read before m_bHalted is cleared. A second call changes nothing, as the wish to
    // start at once is kept until RunClock takes it.
    m_bAtOnce = m_bAtOnce || m_bHalted;
    m_bHalted = false;
}

void CDS1Seq::Halt(bool bRewind)
{
    m_bHalted = true;
    m_bWaitsForTop = m_bToggled = false;
    if (!bRewind)
        return;
    // Process then takes a running song for one that has just started and lines the pattern up
    // again.
    m_bSongPlayed = false;
    m_eBegin = kFromTheTop;
}

void CDS1Seq::SetSeq(bool bOn)
{
    // Must be worked out before m_bOn changes. Process reports it once, with the next block.
    m_bSwitchedOn = bOn && !m_bOn;
    m_bOn = bOn;
    Reset();
}

void CDS1Seq::Reset()
{
    ForgetKeys();
    m_lStruck = 0;
    m_bStaysStopped = false;
    Rearm();
    Halt(true);
}

void CDS1Seq::Stop()
{
    Rearm();
    Halt(false);
}

void CDS1Seq::Start(bool bPlainly)
{
    // A plain start while the song stands gives up waiting for keys. If the clock runs, an armed
    // sequencer stays armed and is merely no longer halted.
    if (m_lState == kArmed && bPlainly && !m_Clock.IsRunning()) {
        m_bKeys = false;
        m_lState = kRunning;
    } else if (m_lState == kStopped || !bPlainly) {
        Go();
    }
    GoOn();
}

long CDS1Seq::SetPatternTrigger(bool bOn)
{
    m_bKeys = bOn;
    return UpdateState(false);
}

long CDS1Seq::UpdateState(bool bPlayButton)
{
    // Keeps whether it plays and swaps the bit for the keys: running, 1, becomes triggered, 3.
    // This relies on the values of the states.
    if (!bPlayButton)
        return m_lState = (m_lState & 1) | (m_bKeys ? 2 : 0);
    switch (m_lState) {
    case kStopped:
        GoOn();
        if (!m_bKeys)
            m_lState = kRunning;
        break;
    case kRunning: Stop(); break;
    case kArmed:
        GoOn();
        if (!GetTransportState().bPlaying) { // the clock may not have run since the song stopped
            m_bKeys = false;
            m_lState = kRunning;
        }
        break;
    case kTriggered: Reset(); break;
    }
    return m_lState;
}

long CDS1Seq::NotifyTriggerNoteOff(long p)
{
    // Several keys may hold a pattern, and the last one released counts. The lower limit absorbs a
    // release without a press.
    m_alDown[p] = std::max(m_alDown[p] - 1, 0L);
    if (m_alDown[p] > 0 || !m_bKeys || p != m_lPlaying || m_lTriggerMode != kSustain)
        return 0;
    Halt(true);
    m_lState = kArmed;
    return News(kHalted);
}

long CDS1Seq::Init(long p, long lTime)
{
    if (p < 0 || p >= kPatterns)
        return 0;
    // Counted even while the sequencer is off, so that the release finds its press. A negative
    // time means that no key was involved.
    m_alDown[p] += lTime >= 0;
    if (!m_bOn)
        return 0;
    const bool bSong = m_Clock.IsRunning();
    const EBegin eBegin = bSong ? kInStep : kFromTheTop;
    if (lTime < 0) {
        m_lPlaying = p;
        m_eBegin = eBegin;
        Go();
        return News(0);
    }
    if (!m_bKeys)
        return 0;
    m_lNext = p;
    // A pattern that has to wait for its turn is only selected when it begins
    if (m_lTriggerMode != kToggleOnStep1 || !m_bToggled)
        m_lSelected = p;
    switch (m_lTriggerMode) {
    case kOneShot:
    case kSustain:
        m_lPlaying = p;
        m_lPending = kUnknown;
        m_eBegin = kFromTheTop;
        m_lKeyTime = lTime;
        m_bWaitsForTop = false;
        break;
    case kToggle:
        m_bWaitsForTop = false;
        // The first key starts the pattern and the same key again stops it. Another key changes
        // the pattern without touching m_eBegin, so the new one goes on from the step that was
        // reached.
        if (!m_bToggled) {
            m_bToggled = true;
            m_eBegin = eBegin;
            m_lKeyTime = lTime;
        } else if (p == m_lPlaying) {
            m_bToggled = false;
            Stop();
            return News(kHalted);
        }
        m_lPlaying = p;
        break;
    case kToggleOnStep1:
        if (!m_bToggled) {
            m_bToggled = true;
            m_eBegin = eBegin;
            m_bWaitsForTop = bSong;
            const bool bNew = std::exchange(m_lPlaying, p) != p;
            Go();
            return News(bNew ? long(kNewPattern) : 0L);
        }
        // With m_bToggled off, GoRound halts at the next first step. A key for another pattern
        // leaves it on, and GoRound then changes to m_lNext.
        if (p == m_lPlaying) { // the pattern plays to its end
            m_bToggled = false;
            return 0;
        }
        GoOn();
        return News(0);
    default: return 0;
    }
    Go();
    return News(kNewPattern);
}

// Sets up the clock for the playing pattern if its steps or its length have changed
void CDS1Seq::SetUpClock()
{
    const long p = m_lPlaying, lSteps = StepsPerNote(p), lLength = m_aPatterns[p].m_lLength;
    if (lSteps == m_lClockSteps && lLength == m_lClockLength && p == m_lClockPattern)
        return;
    // With kGoOn, the next step follows the last one played. A pattern that is tied to the running
    // song, with m_lStart 0, keeps to the song's count instead.
    if (m_eBegin == kBegun && (m_lStart != 0 || !m_Clock.IsRunning())) // the clock's count would jump
        m_eBegin = kGoOn;
    m_lClockPattern = p;
    m_lClockLength = lLength;
    if (std::exchange(m_lClockSteps, lSteps) != lSteps)
        m_Clock.SetStepLength(1, lSteps);
}

long CDS1Seq::Process(long lPosition, long lFrames)
{
    // Comes first, because RunClock divides by m_lClockSteps.
    SetUpClock();
    const TClockStep step = RunClock(lPosition, lFrames);
    long lNews = std::exchange(m_bSwitchedOn, false) ? News(0) : 0;
    const bool bSong = m_Clock.IsRunning(), bSongPlayed = std::exchange(m_bSongPlayed, bSong),
               bStays = std::exchange(m_bStaysStopped, false);
    if (!bSong && bSongPlayed) {
        Reset();
        return News(kHalted);
    }
    if (bSong && !bSongPlayed) {
        // In step with the song, unless a key has just begun a pattern
        if (!step.m_bByKey)
            m_eBegin = kInStep;
        if (!m_bKeys && !bStays) {
            Go();
            lNews = News(0);
        }
    }
    if (m_bHalted)
        return lNews | kHalted;
    if (step.m_lIndex < 0)
        return lNews;
    // The key has found its step and must not shift the next one.
    m_lKeyTime = kUnknown;
    if (m_eBegin == kInStep && m_bWaitsForTop && bSong && step.m_lIndex % m_lClockLength != 0)
        return lNews;
    m_bWaitsForTop = false;
    // Read before BeginStep, which sets m_eBegin to kBegun. A pattern that has just begun is at
    // step 0 too but hasn't gone round.
    const bool bBegins = m_eBegin == kFromTheTop || m_eBegin == kInStep;
    BeginStep(step);
    if (bBegins)
        return News(lNews);
    return m_lStep == 0 ? GoRound(step, lNews) : lNews;
}

CDS1Seq::TClockStep CDS1Seq::RunClock(long lPosition, long lFrames)
{
    // While the song stands there is no beat to wait for
    const bool bAtOnce = std::exchange(m_bAtOnce, false) && !m_bHalted && !GetTransportState().bPlaying;
    // A key that comes a little late has meant the step that has just begun
    const bool bByKey = m_lKeyTime != kUnknown;
    const long lKeyTime = lPosition < 0 ? lPosition : m_lKeyTime; // keys before the song's start are told as 0
    if (lKeyTime < lPosition + lFrames)
        m_lKeyTime = kUnknown;
    // At 48000 Hz and 120 beats per minute a beat has 24000 samples. With 16 steps per note a key
    // may be 2400 late; with 32 the half step is less, 1500.
    const double dBeat = 60000.0 * double(m_Clock.GetSampleRate()) / double(GetTransportState().lTempo),
                 dLate = dBeat * std::min(kMostLate, 2.0 / double(m_lClockSteps)); // at most half a step
    m_Clock.m_fLateWindow960 =
        bByKey ? float(960.0 * (dLate - double(std::max(lKeyTime - lPosition, 0L))) / dBeat) : 0.0f;
    long lIndex, lOffset;
    m_Clock.Process(lPosition, lFrames, lIndex, lOffset, bByKey, bAtOnce);
    const long lTime = lPosition + lOffset, lSince = lTime - m_lStepTime;
    // A key that comes far behind the step, in a long block, means the next step
    if (bByKey && m_Clock.IsRunning() && double(lKeyTime - lTime) > dLate)
        lIndex = kUnknown;
    // The last value says that the key hit a step that had already begun, so BeginStep keeps
    // m_lStruck and its notes don't sound twice.
    return { lIndex, lTime, bByKey, bByKey && !bAtOnce && lSince >= 0 && double(lSince) <= dLate };
}

void CDS1Seq::BeginStep(TClockStep const& step)
{
    // For clock step 40 and a length of 16, kFromTheTop gives step 0 and kInStep gives 8. With
    // kGoOn after step 6, the start becomes 33 and the step 7.
    switch (std::exchange(m_eBegin, kBegun)) {
    case kFromTheTop: m_lStart = step.m_lIndex; break;
    case kInStep: m_lStart = 0; break;
    case kGoOn: m_lStart = step.m_lIndex - m_lStep - 1; break;
    case kBegun: break;
    }
    const long lLength = m_lClockLength;
    // The remainder of a negative number is negative, hence the second one: -2 becomes 14 for a
    // length of 16.
    m_lStep = ((step.m_lIndex - m_lStart) % lLength + lLength) % lLength;
    m_lStepTime = step.m_lTime;
    if (!step.m_bAgain)
        m_lStruck = 0;
    m_lPending = kUnknown;
}

// The pattern is back at its first step
long CDS1Seq::GoRound(TClockStep const& step, long lNews)
{
    // With kSustain, the pattern goes on until its key is released
    const bool bGoesOn =
        !m_bKeys || (m_lTriggerMode == kSustain ? m_lState == kTriggered : m_lTriggerMode != kOneShot && m_bToggled);
    if (!bGoesOn) {
        Rearm();
        Halt(false);
        m_eBegin = kFromTheTop; // so that this step doesn't play
        return News(kHalted);
    }
    // The pattern goes round; from here on its state is that of playing.
    Go();
    if (m_bKeys && m_lTriggerMode == kToggleOnStep1 && m_lPlaying != m_lNext) {
        m_lPlaying = m_lNext; // its first step is now
        m_lStart = step.m_lIndex;
        lNews |= kNewPattern;
    }
    return lNews;
}

tDS1SeqEvent CDS1Seq::GetEvent()
{
    tDS1SeqEvent event;
    const long p = m_lPlaying, s = m_lStep;
    // Nothing has begun, or the pattern has been shortened below the current step since.
    if (m_eBegin == kFromTheTop || m_eBegin == kInStep || s < 0 || s >= m_aPatterns[p].m_lLength) {
        event.m_lFlags = tDS1SeqEvent::kLast;
        return event;
    }
    event.m_lStep = s;
    // The first call for a step collects its rows as bits, without those already struck. The
    // following calls use them up.
    if (m_lPending == kUnknown) {
        event.m_lFlags = tDS1SeqEvent::kNewStep;
        m_lPending = 0;
        for (long r = 0; r < kRows; ++r)
            m_lPending |= long(GetStep(p, r, s).m_uTrigger != 0) << r;
        m_lPending &= ~m_lStruck;
        m_lStruck |= m_lPending;
    }
    if (m_lPending == 0) {
        event.m_lFlags |= tDS1SeqEvent::kLast;
        return event;
    }
    const long r = std::countr_zero(uint64_t(m_lPending));
    // Clears the lowest bit, which was row r: of rows 2 and 4, row 4 is left.
    m_lPending &= m_lPending - 1;
    event.m_lFlags |= tDS1SeqEvent::kNote;
    event.m_iKey = int(kBaseNote + r);
    event.m_iVelocity = GetStep(p, r, s).m_uVelocity;
    event.m_fAccent = GetAccent(p, s) ? float(m_aPatterns[p].m_fAccent) : 0.0f;
    const TTiming timing = Timing(p, r, s, m_lStepTime, double(m_Clock.m_fStepSamples));
    event.m_lStart = timing.m_lStart;
    // Ends a little early to make room for the next note, but a very short gate still gets a
    // length above zero as long as kOffBefore is positive.
    event.m_lEnd = timing.m_lStart + std::max(timing.m_lGate - kOffBefore, kOffBefore);
    return event;
}
}
