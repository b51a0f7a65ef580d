#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/Shared.h"
#include <algorithm>
#include <array>
#include <memory>
#include <vector>

// One value for both threads, so that a step is never half an old and half a new one
struct tDS1SeqStep
{
    uint8_t m_uTrigger = 0, m_uVelocity = 95;
    uint8_t m_uGate = 4; // quarters of a step, 1 to 128
    uint8_t m_uSpare = 0;
};

// How the steps of one row move a parameter of its drum
struct tDS1SeqOffset
{
    enum EFlags : uint32_t { kMute = 1, kSolo = 2 };
    TShared<int32_t> m_iParam{ 0 }; // 0: free
    TShared<uint32_t> m_uFlags{ 0 };
    TShared<int8_t> m_aiValues[32]; // percent of the parameter's scale
};
struct tDS1VoiceOffsets
{
    static constexpr long kMax = 56;
    TShared<int32_t> m_iVoice{ 0 }, m_iPattern{ 0 }; // as settings store them
    TShared<int32_t> m_iCount{ 0 }, m_iSelected{ 0 };
    tDS1SeqOffset m_aEntries[kMax]; // without gaps
    bool HasSolo() const;
};
static_assert(sizeof(tDS1VoiceOffsets) == 2256);

// A note that a step plays
struct tDS1SeqEvent
{
    enum EFlags : long { kLast = 0x20, kNote = 0x40, kNewStep = 0x100 }; // kLast: none, and no more in this step
    long m_lFlags = 0;
    int m_iKey = 0, m_iVelocity = 0;
    float m_fAccent = 0.0f;        // dB
    long m_lStart = 0, m_lEnd = 0; // sample positions
    long m_lStep = 0;
};

// The step sequencer: 24 patterns of 25 rows, one for each drum. Any thread reads patterns, one at a time edits them.
// What plays belongs to the audio thread: everything under "Playing".
class CDS1Seq
{
public:
    static constexpr long kPatterns = 24, kRows = 25, kSteps = 32, kAll = 24; // kAll: all patterns, where one is named
    static constexpr long kBaseNote = 36, kResolutions = 5, kTriggerModes = 4;
    static constexpr long kFirstFlagParam = 1283; // a drum's parameters for its rows in the patterns: EFlagBits
    enum EFlagBits : long { kSwing = 1, kNoAccent = 2 };
    using TRow = std::array<tDS1SeqStep, kSteps>;

    struct TRowClipboard; // what is copied of a row

    static char const* const ResStr[kResolutions];
    static char const* const PatternTriggerModeStr[kTriggerModes];
    static char const* const VoiceTriggerModeStr[2];

    explicit CDS1Seq(float fFs);

    // Patterns. A second set of them belongs to a kit that was loaded beside the first; it is never played.
    tDS1SeqStep GetStep(long p, long lRow, long lStep, bool bSecond = false) const
    {
        return m_aSets[bSecond].m_aaaSteps[p][lRow][lStep];
    }
    void SetStep(long p, long lRow, long lStep, tDS1SeqStep step) { m_aSets[0].m_aaaSteps[p][lRow][lStep] = step; }
    bool GetAccent(long p, long lStep) const { return m_aSets[0].m_aaAccents[p][lStep]; } // of all rows
    void SetAccent(long p, long lStep, bool bOn) { m_aSets[0].m_aaAccents[p][lStep] = bOn; }
    // A step as a number: the velocity, trigger (0x80), gate - 1 (from 0x100 on) and accent (0x8000)
    float GetParamFromStep(long p, long lRow, long lStep) const;
    void UpdateStepFromParam(long p, long lRow, long lStep, int iValue, bool bSecond);
    long GetRowFlags(long p, long lRow, bool bSecond = false) const { return m_aSets[bSecond].m_aaFlags[p][lRow]; }
    void SetParam(long lRow, long lParam, float fValue, bool bSecond);          // from kFirstFlagParam on
    void SetAllParams(long lRow, TShared<float> const* pfParams, bool bSecond); // of a drum, from 1000 on

    void SetLength(long p, long lSteps);
    void SetResolution(long p, long lIndex);                                            // an entry of ResStr
    void SetShuffleAmnt(long p, float fPercent) { m_aPatterns[p].m_fSwing = fPercent; } // 50 is straight
    void SetAccentAmnt(long p, float fDB) { m_aPatterns[p].m_fAccent = fDB; }
    long GetLength(long p) const { return m_aPatterns[p].m_lLength; }
    long GetResolution(long p) const { return m_aPatterns[p].m_lResolution; }
    float GetShuffleAmnt(long p) const { return m_aPatterns[p].m_fSwing; }
    float GetAccentAmnt(long p) const { return m_aPatterns[p].m_fAccent; }
    tDS1VoiceOffsets& GetOffsets(long p, long lRow) { return m_vOffsets[p * kRows + lRow]; }
    tDS1VoiceOffsets const& GetOffsets(long p, long lRow) const { return m_vOffsets[p * kRows + lRow]; }

    // Editing: the selected pattern, its current row, and the steps within its length
    void SelectPattern(long p) { m_lSelected = p; } // the audio thread plays it with CDS1Backplane's global 394
    long GetSelectedPattern() const { return m_lSelected; }
    void SetCurrentRow(long lRow) { m_lRow = lRow; }
    long GetCurrentRow() const { return m_lRow; }
    static constexpr long kTrigItems = 22, kVelGateItems = 6, kOffsetItems = 4, kPatternItems = 3;
    static char const* const TrigMenuStr[kTrigItems];
    static char const* const VelGateMenuStr[kVelGateItems];
    static char const* const OffsetMenuStr[kOffsetItems];
    static char const* const PatternMenuStr[kPatternItems];
    enum EMenu : long { kTriggerActions, kVelGateActions, kPatternActions = 3 };
    // lRow: the row whose triggers change; negative: the current one. Answers the row's velocities or gates when these
    // have changed.
    float const* SelectMenuAction(EMenu eMenu, long lItem, long lRow);
    bool SelectOffsetMenuAction(tDS1SeqOffset& offset, long lItem); // true: it is empty and may go

    enum ERandom : long { kTriggers, kVelocities, kGates };
    void Rotate(long lAmount, bool bRight); // 1 a step, 2 a beat, 3 half a beat
    void FillStepData(float fDensity, bool bUpbeat);
    float const* RandomizeStepData(float fAmount, ERandom eWhat, bool bAlter);
    void RandomizeOffsets(tDS1SeqOffset& offset, float fAmount, bool bAlter);
    void ReverseStepData();
    void ResetVelGate();
    void ClearSequence(long lRow); // negative: the current one
    void ClearPattern();
    // The clipboard of rows is that of all instances, with a place for each pattern. -1: the selected one, and for
    // pasting the one that was copied last. Nothing is pasted from an empty place.
    void CopySequenceToClipboard(long p, long lRow, bool bSecond);
    void PasteSequenceFromClipboard(long p, long lRow);
    void SwapSequenceWithClipboard(long p, long lRow); // p negative: copies all patterns
    void CopyPatternToClipboard();
    void PastePatternFromClipboard();
    // Answers the new gate of the note before, when that had to be cut, and in lStep which one it is
    long SetStepTrig(long& lStep, bool bTrigger);

    long GetNumStepsSet(bool bWithinLength) const;
    long GetMaxGate(long lStep) const;
    long GetSeqFlag(long p, long lRow, bool bSecond = false) const; // 2: moves parameters, 1: plays, 0: is empty
    uint64_t GetAllPatternSeqFlags(long lRow, bool bSecond) const;  // which patterns play the row
    bool GetSeqOffsetsSet() const;

    // A pattern as numbers: its length in samples, the tempo times 10000, then three for each event, and 0
    enum EExport : int32_t { kPolyPressureCode = 1, kNRPNCode = 2, kResetCode = 0x3FFF };
    std::vector<int32_t> GetAllEvents(uint32_t uMutedRows, bool bWithOffsets) const;

    // Playing
    enum EState : long { kStopped, kRunning, kArmed, kTriggered }; // the last two: keys start patterns
    enum ENews : long { kStateMask = 3, kNewState = 0x80, kNewPattern = 0x200, kHalted = 0x400 };
    void SetSeq(bool bOn);
    bool IsOn() const { return m_bOn; }
    void Reset();
    void Stop();
    void Start(bool bPlainly); // without keys while the song stands
    long SetPatternTrigger(bool bOn);
    long UpdateState(bool bPlayButton);
    void SetPatternTriggerMode(long lMode) { m_lTriggerMode = lMode; }
    void StayStopped() { m_bStaysStopped = m_bOn; } // also if the song starts with the next block
    long Init(long p, long lTime);                  // by a key; a negative time starts it directly
    long NotifyTriggerNoteOff(long p);
    void ForgetKeys() { std::fill_n(m_alDown, kPatterns, 0L); }          // their ends may not come any more
    void PlayPattern(long p) { m_lSelected = m_lPlaying = m_lNext = p; } // without starting again
    long GetState() const { return m_lState; }
    long GetPlayingPattern() const { return m_lPlaying; }
    long GetCurrentStep() const { return m_lStep; }
    bool IsPlaying() const { return m_bOn && !m_bHalted && (m_lState & 1); }
    long Process(long lPosition, long lFrames); // ENews and the state; GetEvent then tells the notes
    tDS1SeqEvent GetEvent();
    // That Process takes at a time: half a step, since a key may have begun the one before late
    long GetMaxFrames() const { return std::max(long(0.5f * m_Clock.m_fStepSamples), 1L); }

private:
    enum EBegin { kBegun, kFromTheTop, kInStep, kGoOn }; // what happens at the next step
    static constexpr long kUnknown = -1;
    static constexpr long kOffBefore = 16; // samples that a note ends before the next step

    struct TSet
    {
        TShared<tDS1SeqStep> m_aaaSteps[kPatterns][kRows][kSteps];
        TShared<uint8_t> m_aaFlags[kPatterns][kRows]; // EFlagBits
        TShared<uint8_t> m_aaAccents[kPatterns][kSteps];
    };
    struct TPattern
    {
        TShared<long> m_lLength{ kSteps }, m_lResolution{ 2 };
        TShared<float> m_fSwing{ 50.0f }, m_fAccent{ 0.0f };
    };
    struct TTiming
    {
        long m_lStart, m_lGate;
    };
    struct TClockStep // that begins in a block
    {
        long m_lIndex; // on the clock; negative: none
        long m_lTime;
        bool m_bByKey; // of a pattern
        bool m_bAgain; // it has just begun for another pattern, whose drums aren't struck again
    };
    struct TPatternClipboard
    {
        TPattern m_Pattern;
        TRow m_aRows[kRows];
        bool m_abAccents[kSteps];
        uint8_t m_auFlags[kRows];
        tDS1VoiceOffsets m_aOffsets[kRows];
    };

    TRow GetRow(long p, long lRow, bool bSecond = false) const;
    void SetRow(long p, long lRow, TRow const& row);
    TRow GetCurrent() const { return GetRow(m_lSelected, m_lRow); }
    void SetCurrent(TRow const& row) { SetRow(m_lSelected, m_lRow, row); }
    long Length() const { return m_aPatterns[m_lSelected].m_lLength; }
    long StepsPerNote(long p) const; // a whole one
    static long NextTrigger(TRow const& row, long lStep, long lLength);
    static void CutGates(TRow& row, long lLength);
    void AddTriggers(long lFirst, long lInterval);
    void MoveTriggers(TRow& row, long lLength);
    void PutRow(TRowClipboard const& from, long p, long lRow);
    TRowClipboard TakeRow(long p, long lRow, bool bSecond) const;
    TTiming Timing(long p, long lRow, long lStep, long lTime, double dStepSamples) const;

    void SetUpClock();
    TClockStep RunClock(long lPosition, long lFrames);
    void BeginStep(TClockStep const& step);
    long GoRound(TClockStep const& step, long lNews);
    void Halt(bool bRewind);
    void Rearm(); // no longer plays
    void Go();    // plays
    void GoOn();  // is no longer halted
    long News(long lMore) const { return m_lState | kNewState | lMore; }

    TSet m_aSets[2];
    TPattern m_aPatterns[kPatterns];
    std::vector<tDS1VoiceOffsets> m_vOffsets;
    std::unique_ptr<TPatternClipboard> m_pClipboard;
    TShared<long> m_lSelected{ 0 }, m_lRow{ 0 };
    TRandomSequence m_Random;
    float m_afResult[kSteps] = {};

    // Playing
    CStepSync m_Clock;
    long m_lClockSteps = 0, m_lClockLength = 0, m_lClockPattern = 0; // what it is set up for
    long m_lState = kStopped;
    bool m_bOn = false, m_bSwitchedOn = false, m_bHalted = true, m_bKeys = false, m_bToggled = false;
    bool m_bSongPlayed = false, m_bWaitsForTop = false, m_bAtOnce = false, m_bStaysStopped = false;
    long m_lKeyTime = kUnknown;    // of one that has started a pattern, until its first step
    long m_alDown[kPatterns] = {}; // how many notes hold its key
    EBegin m_eBegin = kFromTheTop;
    long m_lStart = 0;          // where the pattern's first step was on the clock; 0: in step with the song
    long m_lPending = kUnknown; // rows that still have to play in this step
    long m_lStruck = 0;         // those that have played in it
    long m_lTriggerMode = 0;
    long m_lPlaying = 0, m_lStep = -1, m_lStepTime = 0;
    long m_lNext = 0; // waits for the playing pattern's end
};
