/*
 * Turns a list of notes and a rhythm into timed notes in a queue. The setters only store values
 * and mark changes; Update then rebuilds steps, cycle and shuffled order and rewinds where needed,
 * so it has to run between a setter and the next Play. Play cuts its frames into pieces, asks the
 * derived class's FindStep whether a step of the rate begins in each, moves the counters on and
 * plans notes or chords. The live class follows the host's song, the offline one a fixed tempo.
 */
#include "midi/arpeggiator/MidiArpNotePlayer.h"
#include "platform/MusicalContext.h"
#include "platform/Random.h"
#include <cmath>
#include <utility>

inline namespace vxdsp {

static uint32_t NextRandom(uint32_t u) { return u * 1664525u + 1013904223u; }
// A part of a step takes up a whole one: 2.5 counts as 3, and 0 still as 1.
static int StepsOf(CArpStep const& step) { return std::max(int(std::ceil(step.m_fLength)), 1); } // steps of the rate

CMidiArpNotePlayerBase::CMidiArpNotePlayerBase() : m_uRandom(PlatformRandom32() & 0x7FFFFFFF) {}

void CMidiArpNotePlayerBase::SetSettings(TSettings const& settings)
{
    m_bNewPattern = m_bNewPattern || settings.m_iPatternLength != m_Settings.m_iPatternLength;
    m_Settings = settings;
    m_Scale = CScaleHeavy(settings.m_iRoot, settings.m_iScale);
    m_bChanged = true;
}

void CMidiArpNotePlayerBase::SetTranspose(int iTranspose)
{
    // No rebuild is needed: FindPitch adds this when a note is planned. Notes already in the queue
    // keep their pitch.
    m_iTranspose = iTranspose;
    m_fCrescendo = 0.0f;
}

void CMidiArpNotePlayerBase::SetRhythm(TArpSteps const& steps, bool bGrid)
{
    // If only velocities differ, the notes stay where they are
    const auto isSame = [](CArpStep const& a, CArpStep const& b) {
        return a.m_eType == b.m_eType && a.m_fLength == b.m_fLength;
    };
    m_bNewPattern = m_bNewPattern || bGrid != m_bGrid ||
                    !std::equal(steps.begin(), steps.end(), m_Rhythm.begin(), m_Rhythm.end(), isSame);
    m_Rhythm = steps;
    m_bGrid = bGrid;
    m_bChanged = true;
}

void CMidiArpNotePlayerBase::SetNotes(std::span<CArpMidiNote const> notes, bool bChordsBetween)
{
    m_Notes = notes;
    m_bChordsBetween = bChordsBetween;
    m_bChanged = true;
}

void CMidiArpNotePlayerBase::Rewind()
{
    // PlayStep counts up before it reads, so -1 makes the first step number 0. The queue is left
    // alone, so notes planned earlier still get their ends.
    m_iNote = m_iStep = m_iStepCounter = m_iCyclePosition = m_iStepsSinceStart = m_iStepsPlayed = -1;
    m_fStepRemaining = m_fCrescendo = 0.0f;
    m_iDisplayVelocity = 0;
}

void CMidiArpNotePlayerBase::Update(bool bPlay, bool bRestart)
{
    const bool bStarts = bPlay && !m_bPlaying;
    m_bPlaying = bPlay;
    m_bJustStarted = bPlay && (m_bJustStarted || bStarts);
    if (std::exchange(m_bChanged, false)) {
        // The order matters: MakeCycle counts m_Steps and needs m_iRhythmSteps, and FindPlace
        // needs the new m_iCycleSteps.
        MakeSteps();
        MakeCycle();
        if (std::exchange(m_bNewPattern, false) && m_bGrid && m_iStepsPlayed >= 0)
            FindPlace();
        Shuffle();
    }
    // A new hand restarts the rhythm only without a grid; a grid pattern keeps its place in the
    // bar.
    if (bStarts || (bRestart && !m_bGrid) || m_Steps.empty())
        Rewind();
    if (bRestart)
        m_fCrescendo = 0.0f;
    if (bStarts || bRestart)
        m_Struck = {};
}

void CMidiArpNotePlayerBase::MakeSteps()
{
    m_Steps = m_Rhythm;
    m_iRhythmSteps = 0;
    if (m_bGrid) {
        m_Steps.clear();
        for (CArpStep step : m_Rhythm)
            if (const int iRoom = m_Settings.m_iPatternLength - m_iRhythmSteps; iRoom > 0) {
                // With lengths 3, 3, 3 and a pattern of 8, the last step is cut to 2. Later steps
                // are dropped and gaps filled with rests, so m_iRhythmSteps ends up as the
                // pattern's length.
                step.m_fLength = std::min(step.m_fLength, float(iRoom));
                m_Steps.push_back(step);
                m_iRhythmSteps += StepsOf(step);
            }
        for (; m_iRhythmSteps < m_Settings.m_iPatternLength; ++m_iRhythmSteps)
            m_Steps.push_back({ 0, CArpStep::kRest, 1.0f });
    } else {
        for (CArpStep const& step : m_Steps)
            m_iRhythmSteps += StepsOf(step);
    }
}

// Whether a step moves on to the next note. Where each note comes once, chords don't leave out any.
bool CMidiArpNotePlayerBase::TakesNote(CArpStep const& step) const
{
    return step.m_eType == CArpStep::kNote ||
           (step.m_eType == CArpStep::kChord && !m_bChordsBetween && m_Settings.m_iRandomVariation != kEachOnce);
}

// After how many steps notes and rhythm begin again
void CMidiArpNotePlayerBase::MakeCycle()
{
    if (m_Settings.m_iCycleLength != 0) {
        m_iCycleSteps = m_Settings.m_iCycleLength < 0 ? m_iRhythmSteps : m_Settings.m_iCycleLength;
        return;
    }
    const int iNotes = int(m_Notes.size()),
              iSounding =
                  int(std::count_if(m_Steps.begin(), m_Steps.end(), [this](auto&step) { return TakesNote(step); }));
    m_iCycleSteps = m_iRhythmSteps;
    if (iSounding == 0 || iNotes <= iSounding)
        return;
    // Whole rounds first, then as much of another as the remaining notes need. Five notes on note,
    // note, note, rest: one round of 4 steps plays three, two more steps play the others, which
    // makes 6.
    int iPlayed = iNotes / iSounding * iSounding;
    m_iCycleSteps = iNotes / iSounding * m_iRhythmSteps;
    if (iNotes == 2 * iSounding || (m_bChordsBetween && iNotes % iSounding == 0))
        return;
    for (CArpStep const& step : m_Steps) {
        // Stops ahead of the step that would need one note too many, so rests after the last note
        // still belong to the cycle.
        iPlayed += TakesNote(step);
        if (iPlayed > iNotes)
            return;
        m_iCycleSteps += StepsOf(step);
    }
}

// A new pattern goes on where it would be, had it played since the start: so it stays in step with the bar
void CMidiArpNotePlayerBase::FindPlace()
{
    int iInto = m_iStepCounter = m_iStepsPlayed % m_iRhythmSteps;
    for (m_iStep = 0; iInto >= StepsOf(m_Steps[m_iStep]); ++m_iStep)
        iInto -= StepsOf(m_Steps[m_iStep]);
    m_fStepRemaining = m_Steps[m_iStep].m_fLength - float(iInto);
    // The cycle begins anew with the first round of the pattern after its end
    const int iRounds = (m_iCycleSteps + m_iRhythmSteps - 1) / m_iRhythmSteps;
    // A cycle of 5 over a rhythm of 4 takes two rounds, or 8 steps: m_iStepsPlayed 14 gives 6
    // since the start, which is position 1 of the cycle. FindRhythmStep restarts at the same
    // points while playing.
    m_iStepsSinceStart = m_iStepsPlayed % (iRounds * m_iRhythmSteps);
    m_iCyclePosition = m_iStepsSinceStart % m_iCycleSteps;
}

// For the same number of notes the order is always the same
void CMidiArpNotePlayerBase::Shuffle()
{
    m_Shuffled.clear();
    const size_t n = m_Notes.size();
    for (size_t i = 0; i < n; ++i)
        m_Shuffled.push_back(uint16_t(i));
    uint32_t u = 1;
    for (size_t i = 0; i + 1 < n; ++i) {
        u = NextRandom(u);
        // Each place swaps with itself or a later one, so every index stays in the list exactly
        // once.
        std::swap(m_Shuffled[i], m_Shuffled[i + (u >> 31 ? 0u - u : u) % (n - i)]);
    }
}

float CMidiArpNotePlayerBase::Random()
{
    m_uRandom = NextRandom(m_uRandom);
    return float(int32_t(m_uRandom)) * 0x1p-31f;
}

size_t CMidiArpNotePlayerBase::ChooseNote()
{
    const auto at = [this](float fShare) {
        return size_t(std::clamp(int(fShare * float(m_Notes.size())), 0, int(m_Notes.size()) - 1));
    };
    if (m_Settings.m_iRandomVariation == kInOrder)
        return size_t(m_iNote);
    if (m_Settings.m_iRandomVariation == kEachOnce)
        return m_Shuffled[m_iNote];
    const float f = Uniform();
    switch (m_Settings.m_iRandomVariation) {
    case kAnyNote: return at(f);
    // Squaring pulls the choice towards the beginning of the list: with eight notes, f = 0.5 picks
    // index 2 here, 4 for kAnyNote and 6 for the default.
    case kMoreLowNotes: return at(f * f);
    default: return at(1.0f - f * f);
    }
}

bool CMidiArpNotePlayerBase::Play(long lPosition, long lFrames)
{
    m_dStepSamples = FindStepSamples(lPosition);
    // A piece of half a step holds one step's beginning at most, which is all that FindStep can
    // report. The cap keeps the value within a 32-bit long, and the minimum of one frame lets the
    // loop move on.
    const long lHalfStep = std::max(long(std::min(m_dStepSamples * 0.5, 1e9)), 1L), lEnd = lPosition + lFrames;
    bool bNews = false;
    while (lPosition < lEnd) {
        const long lPiece = std::min({ lHalfStep, lEnd - lPosition, FramesToJump(lPosition) });
        bNews |= PlayStep(lPosition, lPiece);
        lPosition += lPiece;
    }
    return bNews;
}

// Looks for the step of the rhythm that a new step of the rate begins
bool CMidiArpNotePlayerBase::FindRhythmStep(bool bWrapped, bool& bNotesBegin)
{
    // When the cycle wraps without a grid, notes and rhythm begin again together, even within a
    // long step. With a grid the rhythm first plays its round to the end.
    const bool bRhythmEnds = m_iStep >= int(m_Steps.size()) - 1, bRestarts = bWrapped && !m_bGrid;
    bNotesBegin = bWrapped;
    if (bRestarts)
        m_iStepsSinceStart = 0;
    else if (m_fStepRemaining > 0.0f)
        return false;
    if (!bRestarts && !bRhythmEnds) {
        ++m_iStep;
        return true;
    }
    m_iStep = m_iStepCounter = 0;
    if (m_bGrid && m_iStepsSinceStart >= m_iCycleSteps) {
        m_iCyclePosition = m_iStepsSinceStart = 0;
        bNotesBegin = true;
    }
    return true;
}

bool CMidiArpNotePlayerBase::PlayStep(long lPosition, long lFrames)
{
    long lOffset = 0;
    const int iStep = FindStep(lPosition, lFrames, lOffset, std::exchange(m_bJustStarted, false));
    const bool bGoesOff = m_iDisplayVelocity > 0 && m_lDisplayEnd < lPosition + lFrames;
    if (bGoesOff)
        m_iDisplayVelocity = 0;
    if (iStep < 0 || m_Steps.empty() || m_Notes.empty())
        return bGoesOff;

    const bool bWrapped = m_iCyclePosition >= m_iCycleSteps - 1;
    const int iLeft = bWrapped ? m_iCycleSteps : m_iCycleSteps - m_iCyclePosition - 1; // in the cycle, with this one
    m_iCyclePosition = bWrapped ? 0 : m_iCyclePosition + 1;
    ++m_iStepsSinceStart;
    ++m_iStepsPlayed;
    ++m_iStepCounter;
    // A step of 2.5 leaves 1.5, then 0.5, then -0.5: it takes three steps of the rate, and the
    // fourth begins a new one.
    m_fStepRemaining -= 1.0f;
    bool bNotesBegin;
    if (!FindRhythmStep(bWrapped, bNotesBegin))
        return bGoesOff;

    CArpStep step = m_Steps[m_iStep];
    // Without a grid the rhythm restarts with the cycle, so a step must not outlast it.
    if (!m_bGrid)
        step.m_fLength = std::min(step.m_fLength, float(iLeft));
    m_fStepRemaining = step.m_fLength;
    if (!m_Settings.m_bCrescendo)
        m_fCrescendo = 0.0f;
    if (step.m_eType == CArpStep::kRest) {
        m_iDisplayVelocity = 0;
    } else {
        if (bNotesBegin)
            m_iNote = -1;
        if (TakesNote(step))
            m_iNote = m_iNote >= int(m_Notes.size()) - 1 ? 0 : m_iNote + 1;
        // Steps are counted through the song. Where bars have an odd number of them, each second bar's first one
        // swings: songs rely on it.
        PlayNotes(step, iStep % 2 != 0, lPosition + lOffset);
    }
    // Added after the notes, so the first one keeps its plain velocity; rests count too. A
    // crescendo of 40 over 8 steps adds 10 for a step of length 2. The wrap of the cycle doesn't
    // reset it: it builds up to the limit.
    if (m_Settings.m_bCrescendo) {
        const float fSteps = float(m_bGrid ? int(m_Steps.size()) : m_iCycleSteps);
        m_fCrescendo =
            std::clamp(m_fCrescendo + m_fStepRemaining * float(m_Settings.m_iCrescendo) / fSteps, -126.0f, 126.0f);
    }
    return true;
}

void CMidiArpNotePlayerBase::PlayNotes(CArpStep const& step, bool bOdd, long lTime)
{
    // Cut to whole frames: a note of full length never reaches into the next one, which instruments would slur
    const auto frames = [this](double dSteps) { return long(dSteps * m_dStepSamples + 1e-3); };
    // Cut to frames once and turned back into steps, so that lengths and delay agree. With swing
    // 0.2 and full length, an even note lasts 1.2 steps; the odd one starts there and lasts 0.8,
    // to the end of the pair.
    const long lSwing = frames(double(m_Settings.m_fSwing));
    // A long step is held until its last part, which the note length scales
    const double dSwing = double(lSwing) / m_dStepSamples, dHeld = std::ceil(double(step.m_fLength)) - 1.0,
                 dLast = (bOdd ? 1.0 - dSwing : 1.0 + dSwing) * double(m_Settings.m_fNoteLength) *
                         (double(step.m_fLength) - dHeld),
                 dRandom = 1.0 + double(m_Settings.m_fNoteLengthRandom * Spread());
    const long lOn = lTime + (bOdd ? lSwing : 0L), lLength = std::max(frames(dRandom * (dHeld + dLast)), 1L);
    // Stored ahead of planning, because Plan and PlanChord read the step, its end and the
    // crescendo from here. The newest arrival is 0 again, so keys that an earlier chord had are
    // taken anew.
    m_Struck = { step, lOn, lOn + lLength, m_fCrescendo };
    if (step.m_eType == CArpStep::kChord)
        PlanChord(lOn);
    else
        Plan(m_Notes[ChooseNote()], lOn);
    constexpr long kShortest = 2000; // so that it can be seen
    m_iDisplayVelocity = step.m_ucVelocity;
    m_lDisplayEnd = lOn + std::max(lLength, kShortest);
}

void CMidiArpNotePlayerBase::PlanChord(long lOn)
{
    // Comparing with the value from before the loop lets in all keys that share an arrival. The
    // last key taken sets the new mark, which relies on m_Chord being in order of arrival.
    const int32_t i32Before = m_Struck.m_i32Newest;
    for (CArpMidiNote note : m_Chord)
        if (note.m_i32Arrival > i32Before) {
            m_Struck.m_i32Newest = note.m_i32Arrival;
            note.m_ucVelocity = m_Struck.m_Step.m_ucVelocity;
            Plan(note, lOn);
        }
}

void CMidiArpNotePlayerBase::JoinChord(long lTime)
{
    // A chord delayed by swing may still lie ahead; keys that come before it begin with it.
    if (m_bPlaying && m_Struck.m_Step.m_eType == CArpStep::kChord && lTime < m_Struck.m_lOff)
        PlanChord(std::max(lTime, m_Struck.m_lOn));
}

int CMidiArpNotePlayerBase::FindPitch(CArpMidiNote const& note) const
{
    const auto isKey = [](long l) { return l >= 0 && l <= 127; };
    if (!note.IsNote() || !isKey(note.m_ucNote + m_iTranspose))
        return -1;
    const long l = m_Scale.NoteQuantizeToScaleNote(CNote(note.m_ucNote + m_iTranspose, kSharps), CScaleHeavy::kNearest);
    return isKey(l) ? int(l) : -1;
}

void CMidiArpNotePlayerBase::Plan(CArpMidiNote note, long lOn)
{
    const int iPitch = FindPitch(note);
    if (iPitch < 0)
        return;
    // The distance from the base is scaled: base 80, range 50 and velocity 100 give 90. Chord
    // notes already carry the step's velocity from PlanChord.
    int iVelocity = m_bGrid ? m_Struck.m_Step.m_ucVelocity : note.m_ucVelocity;
    iVelocity =
        m_Settings.m_iVelocityBase + (iVelocity - m_Settings.m_iVelocityBase) * m_Settings.m_iVelocityRange / 100;
    if (!m_Settings.m_bCrescendo && m_Settings.m_iVelocityRandom != 0)
        iVelocity += int(float(m_Settings.m_iVelocityRandom) * 0.01f * Spread() * 126.0f);
    // Not below 1, because MIDI reads a note-on with velocity 0 as a note-off.
    note.m_ucVelocity = uint8_t(std::clamp(iVelocity + int(std::lround(m_Struck.m_fCrescendo)), 1, 127));
    note.m_ucNote = uint8_t(iPitch);
    // A time other than the strike's marks a late key: if its pitch sounds already, the queue
    // prolongs that note instead of striking it again.
    m_Queue.Add(note, lOn, m_Struck.m_lOff, lOn != m_Struck.m_lOn);
}

CMidiArpNotePlayer::CMidiArpNotePlayer(float fFs) : m_fFs(fFs), m_Sync(fFs)
{
    m_Sync.SetNumSteps(2);
    m_Sync.m_fLateWindow960 = 15.0f;
    m_Sync.m_fLateWindowPercent = 25.0f;
}

void CMidiArpNotePlayer::SetSettings(TSettings const& settings)
{
    // Has to come before the base class overwrites m_Settings, or no difference would show.
    if (settings.m_bStartsAtOnce != m_Settings.m_bStartsAtOnce)
        m_Sync.ResetClockOffset();
    CMidiArpNotePlayerBase::SetSettings(settings);
    m_Sync.SetStepLength(settings.m_lRateNumerator, settings.m_lRateDenominator);
}

double CMidiArpNotePlayer::FindStepSamples(long lPosition)
{
    // lTempo counts thousandths of a beat per minute: 120000 makes a whole note 2 seconds, so 1/16
    // at 48000 Hz is 6000 frames.
    return double(m_fFs) * 240000.0 / double(CMusicalContext(lPosition, 0, m_fFs).lTempo) *
           double(m_Settings.m_lRateNumerator) / double(m_Settings.m_lRateDenominator);
}

// Up to the last frame before the end of the cycle: the step clock takes the frames around it for the next round
long CMidiArpNotePlayer::FramesToJump(long lPosition) const
{
    // A block of one frame tells how far the song moves per frame. With 10 frames to the end the
    // result is 9, with 10.4 it is 10, and with about one left there is no limit.
    const CMusicalContext context(lPosition, 1, m_fFs);
    if (!context.bPlaying || !context.bCycling || context.lBlockStart >= context.lCycleEnd)
        return LONG_MAX;
    const double dFrames =
        double(context.lCycleEnd - context.lBlockStart) / double(std::max(context.lBlockEnd - context.lBlockStart, 1L));
    return dFrames > 1.001 ? long(dFrames - 0.001) : LONG_MAX;
}

int CMidiArpNotePlayer::FindStep(long lPosition, long lFrames, long& lOffset, bool bStarts)
{
    long lStep;
    m_Sync.Process(lPosition, lFrames, lStep, lOffset, bStarts, bStarts && m_Settings.m_bStartsAtOnce);
    return int(lStep);
}

int CMidiArpNotePlayerOffline::FindStep(long lPosition, long lFrames, long& lOffset, bool)
{
    const double dStep = FindStepSamples(lPosition);
    // The first step at or after lPosition, cut to a whole frame. With steps of 100.5 frames,
    // position 90 and 20 frames, it is step 1 at frame 100: offset 10, odd.
    const long lStep = long(std::ceil(double(lPosition) / dStep)), lAt = long(double(lStep) * dStep);
    lOffset = lAt - lPosition;
    return lOffset >= 0 && lOffset < lFrames ? int(lStep % 2) : -1;
}
}
