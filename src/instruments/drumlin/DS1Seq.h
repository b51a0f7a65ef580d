#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/Shared.h"
#include <algorithm>
#include <array>
#include <memory>
#include <vector>

inline namespace vxdsp {

// Read and written as a whole, so that no thread sees a step that is half old and half new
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
    TShared<int32_t> m_iVoice{ 0 }, m_iPattern{ 0 }; // row and pattern in the setting; nothing reads them
    TShared<int32_t> m_iCount{ 0 }, m_iSelected{ 0 };
    tDS1SeqOffset m_aEntries[kMax]; // without gaps
    bool HasSolo() const;
};
static_assert(sizeof(tDS1VoiceOffsets) == 2256);

// A note that a step plays
struct tDS1SeqEvent
{
    // kLast: no note, and no more follow in this step
    enum EFlags : long { kLast = 0x20, kNote = 0x40, kNewStep = 0x100 };
    long m_lFlags = 0;
    int m_iKey = 0, m_iVelocity = 0;
    float m_fAccent = 0.0f;        // dB
    long m_lStart = 0, m_lEnd = 0; // sample positions
    long m_lStep = 0;
};

// The step sequencer: 24 patterns of 25 rows, one for each drum. Any thread may read patterns, one at a time may edit
// them. Everything under "Playing" belongs to the audio thread.
class CDS1Seq
{
public:
    // kAll: in place of a pattern, all of them
    static constexpr long kPatterns = 24, kRows = 25, kSteps = 32, kAll = 24;
    static constexpr long kBaseNote = 36, kResolutions = 5, kTriggerModes = 4;
    // From here on, a drum has one parameter for its row in each pattern: EFlagBits
    static constexpr long kFirstFlagParam = 1283;
    enum EFlagBits : long { kSwing = 1, kNoAccent = 2 };
    using TRow = std::array<tDS1SeqStep, kSteps>;

    struct TRowClipboard; // a copied row; see DS1SeqEditing.cpp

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
    bool GetAccent(long p, long lStep) const { return m_aSets[0].m_aaAccents[p][lStep]; } // the accent is for all rows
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

    // Editing: the selected pattern and its current row. Clearing and copying take all steps, most others those within
    // the pattern's length.
    void SelectPattern(long p) { m_lSelected = p; } // for editing; CDS1Backplane::kPattern chooses the one that plays
    long GetSelectedPattern() const { return m_lSelected; }
    void SetCurrentRow(long lRow) { m_lRow = lRow; }
    long GetCurrentRow() const { return m_lRow; }
    static constexpr long kTrigItems = 22, kVelGateItems = 6, kOffsetItems = 4, kPatternItems = 3;
    static char const* const TrigMenuStr[kTrigItems];
    static char const* const VelGateMenuStr[kVelGateItems];
    static char const* const OffsetMenuStr[kOffsetItems];
    static char const* const PatternMenuStr[kPatternItems];
    enum EMenu : long { kTriggerActions, kVelGateActions, kPatternActions = 3 };
    // lRow: the row whose triggers change; negative: the current one. Answers the velocities or gates that were
    // randomised, else null.
    float const* SelectMenuAction(EMenu eMenu, long lItem, long lRow);
    // True: a reset found it empty, and it may be removed
    bool SelectOffsetMenuAction(tDS1SeqOffset& offset, long lItem);

    enum ERandom : long { kTriggers, kVelocities, kGates };
    void Rotate(long lAmount, bool bRight); // lAmount: 1 a step, 2 a beat, 3 half a beat
    // fDensity: 1 few to 4 many triggers in place of the old ones, at regular intervals, from which some then move;
    // below 1 adds one to each beat. bUpbeat: begins with the first upbeat.
    void FillStepData(float fDensity, bool bUpbeat);
    // New random triggers, velocities or gates; bAlter: changes the old ones a little instead. For velocities and
    // gates, answers the new ones; null: no step has a trigger.
    float const* RandomizeStepData(float fAmount, ERandom eWhat, bool bAlter);
    void RandomizeOffsets(tDS1SeqOffset& offset, float fAmount, bool bAlter);
    void ReverseStepData();
    void ResetVelGate();
    void ClearSequence(long lRow); // negative: the current one
    void ClearPattern();
    // All instances share the clipboard of rows, which has a place for each pattern. p -1: the selected pattern; for
    // pasting, the place that was copied to last. A single place is pasted into the selected pattern, unless it is
    // empty.
    void CopySequenceToClipboard(long p, long lRow, bool bSecond);
    void PasteSequenceFromClipboard(long p, long lRow);
    void SwapSequenceWithClipboard(long p, long lRow); // p negative: copies all patterns
    void CopyPatternToClipboard();
    void PastePatternFromClipboard();
    // Sets or clears a trigger in the current row. Answers the new gate of the note before if that had to be cut, else
    // 0; lStep becomes the step of the note before.
    long SetStepTrig(long& lStep, bool bTrigger);

    long GetNumStepsSet(bool bWithinLength) const;
    long GetMaxGate(long lStep) const;
    long GetSeqFlag(long p, long lRow, bool bSecond = false) const; // 2: moves parameters, 1: plays, 0: is empty
    // One bit for each pattern in which the row has triggers
    uint64_t GetAllPatternSeqFlags(long lRow, bool bSecond) const;
    bool GetSeqOffsetsSet() const;

    // The selected pattern as numbers: its length in samples, the tempo times 10000, then three for each event, and 0
    enum EExport : int32_t { kPolyPressureCode = 1, kNRPNCode = 2, kResetCode = 0x3FFF };
    std::vector<int32_t> GetAllEvents(uint32_t uMutedRows, bool bWithOffsets) const;

    // Playing
    enum EState : long { kStopped, kRunning, kArmed, kTriggered }; // the last two: keys start patterns
    enum ENews : long { kStateMask = 3, kNewState = 0x80, kNewPattern = 0x200, kHalted = 0x400 };
    void SetSeq(bool bOn);
    bool IsOn() const { return m_bOn; }
    void Reset();
    void Stop();
    void Start(bool bPlainly); // bPlainly: doesn't wait for a key while the song stands
    long SetPatternTrigger(bool bOn);
    long UpdateState(bool bPlayButton);
    void SetPatternTriggerMode(long lMode) { m_lTriggerMode = lMode; }
    void StayStopped() { m_bStaysStopped = m_bOn; } // also if the song starts with the next block
    long Init(long p, long lTime);                  // started by a key at lTime; negative: without a key
    long NotifyTriggerNoteOff(long p);
    void ForgetKeys() { std::fill_n(m_alDown, kPatterns, 0L); } // their note-offs may not come any more
    // Goes on in another pattern, without a new start
    void PlayPattern(long p) { m_lSelected = m_lPlaying = m_lNext = p; }
    long GetState() const { return m_lState; }
    long GetPlayingPattern() const { return m_lPlaying; }
    long GetCurrentStep() const { return m_lStep; }
    bool IsPlaying() const { return m_bOn && !m_bHalted && (m_lState & 1); }
    long Process(long lPosition, long lFrames); // answers ENews, with kNewState the state; GetEvent tells the notes
    tDS1SeqEvent GetEvent();
    // The most frames that Process takes at a time: half a step, since a key may have begun the step before late
    long GetMaxFrames() const { return std::max(long(0.5f * m_Clock.m_fStepSamples), 1L); }

private:
    // The next step: kBegun: goes on with the clock's count; kFromTheTop: begins the pattern; kInStep: is the one at
    // which the song is; kGoOn: follows the current step, although the clock's count has jumped
    enum EBegin { kBegun, kFromTheTop, kInStep, kGoOn };
    static constexpr long kUnknown = -1;
    static constexpr long kOffBefore = 16; // samples by which a note ends before its gate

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
    struct TClockStep // a step that begins in a block
    {
        long m_lIndex; // on the clock; negative: none
        long m_lTime;
        bool m_bByKey; // a pattern's key has started it
        bool m_bAgain; // a key begins this step again: drums that it has struck aren't struck twice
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
    long StepsPerNote(long p) const; // in a whole note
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
    void Rearm(); // from playing to stopped or armed
    void Go();    // from stopped or armed to playing
    void GoOn();  // ends a halt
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
    long m_lClockSteps = 0, m_lClockLength = 0, m_lClockPattern = 0; // what the clock is set up for
    long m_lState = kStopped;
    // m_bSwitchedOn: since the last Process; m_bKeys: keys start patterns; m_bToggled: a key has switched a pattern on,
    // and the next key switches it off or to another one
    bool m_bOn = false, m_bSwitchedOn = false, m_bHalted = true, m_bKeys = false, m_bToggled = false;
    // m_bSongPlayed: in the last Process; m_bWaitsForTop: until the song reaches the pattern's first step; m_bAtOnce:
    // begins without waiting for a beat; m_bStaysStopped: doesn't start with the song
    bool m_bSongPlayed = false, m_bWaitsForTop = false, m_bAtOnce = false, m_bStaysStopped = false;
    long m_lKeyTime = kUnknown;    // of the key that has started a pattern, until its first step
    long m_alDown[kPatterns] = {}; // how many notes hold the key of each pattern
    EBegin m_eBegin = kFromTheTop;
    long m_lStart = 0;          // where the pattern's first step was on the clock; 0: in step with the song
    long m_lPending = kUnknown; // rows that still have to play in this step
    long m_lStruck = 0;         // rows that have played in this step
    long m_lTriggerMode = 0;
    long m_lPlaying = 0, m_lStep = -1, m_lStepTime = 0;
    long m_lNext = 0; // the pattern that follows at the playing one's end
};
}
