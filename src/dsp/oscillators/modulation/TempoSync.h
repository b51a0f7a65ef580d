#pragma once
#include "platform/Shared.h"
#include <cstdint>

inline namespace vxdsp {

class CMusicalContext;

// Ties periodic modulators to the host's tempo, metre and song position, once per block. A tick is 1 / 15360 quarter
// note.

// The common part: the tempo's scale, and a position that runs on while the transport stands
class CTempoClock
{
protected:
    explicit CTempoClock(float fFs) : m_fFs(fFs) {}
    bool TakeTempo(const CMusicalContext& context); // true: tempo or metre have changed
    // The block's first tick. While the transport stands the position runs on; it may restart at 0 after a gap.
    double Advance(const CMusicalContext& context, long lPosition, long lFrames, bool bRestarts);

    float m_fFs, m_fTempo = 0.0f; // quarter notes a minute
    long m_lNumerator = 0, m_lDenominator = 0;
    double m_dSamplesPerTick = 0.0, m_dTicksPerSample = 0.0;
    double m_dFreeTick = 0.0;
    long m_lNextPosition = 0; // where the block behind the last one begins
    bool m_bRunning = false;
};

// Follows a period of bars and whole notes
class CTimeSync : protected CTempoClock
{
public:
    explicit CTimeSync(float fFs);
    virtual ~CTimeSync() = default;
    void SetSyncPeriod(float fBars, float fNotes);

    // lSync: the frame at which the next period starts, or -1. True: the period's length has changed, and with it the
    // rate to set. fPhase, in: kNoJumps ignores jumps of the host's cycle; out: -1, or the phase to set at the block's
    // first frame, so that the phase is right behind the jump in this block.
    bool Process(long lPosition, long lFrames, long& lSync, float& fPhase);
    bool Process(long lPosition, long lFrames, long& lSync)
    {
        float fPhase = kNoJumps;
        return Process(lPosition, lFrames, lSync, fPhase);
    }
    bool Process(long lPosition, long lFrames)
    {
        long lSync;
        return Process(lPosition, lFrames, lSync);
    }
    float GetPeriodRate() const { return 1000.0f / m_fPeriodMs; } // Hertz
    float GetBlockPhase() const { return m_fBlockPhase; }
    long GetRealignmentBars() const { return m_lRealignmentBars; } // after which a period starts with a bar again
    long GetJumpOffset() const { return m_lJump; }
    float GetJumpPhase() const { return m_fJumpPhase; }
    bool IsRunning() const { return m_bRunning; }

    float m_fWholeNoteMs = 0.0f, m_fBarMs = 0.0f, m_fPeriodMs = 0.0f;
    TShared<float> m_fPeriodBars{ 1.0f }, m_fPeriodNotes{ 0.0f };

    static constexpr float kNoJumps = -10.0f;

private:
    float m_fBlockPhase = 0.0f, m_fJumpPhase = -1.0f;
    double m_dPeriodTicks = 0.0;
    long m_lRealignmentBars = 1, m_lJump = -1;
    TShared<bool> m_bDirty{ true };
};

// Follows one of 34 note values and numbers of bars
class CLfoSync : protected CTempoClock
{
public:
    explicit CLfoSync(float fFs);
    virtual ~CLfoSync() = default;
    void SetLfoRate(int iRate, float fSamplesPerStep); // 1 to 34, from 1/64 triplet to 28 bars; others 32 bars
    // A cycle lasts fMultiplier / fDivisor whole notes, or fDivisor bars
    static void ValueForRate(int iRate, float& fDivisor, float& fMultiplier, bool& bBars);
    // Frames to the next point at which the pattern starts with a bar; it may lie behind the block
    long GetSyncPosition(long lPosition, long lFrames);
    double GetSyncDistance() const { return m_dSyncDistance; } // the same distance, not rounded
    bool IsRunning() const { return m_bRunning; }              // whether the host was playing in the last block

    float m_fPhaseIncrement = 0.0f, m_fPeriodMs = 0.0f; // phase per step, where a cycle is 2; length of a cycle
    bool m_bSyncInBlock = false;                        // the host plays and reaches a sync point in this block

private:
    TShared<float> m_fDivisor{ 0.0f }, m_fMultiplier{ 0.0f }, m_fSamplesPerStep{ 0.0f };
    TShared<bool> m_bBars{ false }, m_bDirty{ true };
    double m_dRealignmentTicks = 0.0, m_dSyncDistance = 0.0;
};

// Tells a step player which step begins in a block, and where
class CStepSync : protected CTempoClock
{
public:
    explicit CStepSync(float fFs);
    virtual ~CStepSync() = default;
    void SetStepLength(long lNumerator, long lDenominator); // of a whole note
    void SetNumSteps(long lSteps)
    {
        m_lNumSteps = lSteps;
        m_bNumStepsChanged = true;
    }
    void ResetClockOffset() { m_lClockOffset = 0; }
    bool IsRunning() const { return m_bRunning; } // whether the host was playing in the last block
    float GetSampleRate() const { return m_fFs; }
    // lStep, lFrame: the step that begins in the block, and where; -1: none. Blocks must be short enough for at most
    // one. bStarts: the player had stopped, if only between two blocks. bResync: step 0 begins now. True: the step's
    // length in samples has changed.
    bool Process(long lPosition, long lFrames, long& lStep, long& lFrame, bool bStarts, bool bResync);

    float m_fStepSamples = 0.0f;
    // After a jump or a start a step may be reported this late: in 1/960 quarter notes, and in percent of a step. The
    // shorter one counts.
    TShared<float> m_fLateWindow960{ 0.0f }, m_fLateWindowPercent{ 0.0f };
    TShared<long> m_lStepNumerator{ 0 }, m_lStepDenominator{ 1 }, m_lNumSteps{ 0 };
    TShared<bool> m_bStepLengthChanged{ true }, m_bNumStepsChanged{ true };

private:
    long m_lStepTicks = 0, m_lClockOffset = 0, m_lDeferredStep = -1;
    int64_t m_i64LastEndTick = INT64_MAX;
};
}
