#pragma once
#include "framework/Gen.h"
#include <algorithm>
#include <array>
#include <utility>

inline namespace vxdsp {

// An envelope through up to 20 points, each with one level or with a vector of levels that move together. The time of a
// point is that of the segment leading to it; time 0 is that of a jump from a loop's end back to its start. Holds at
// the sustain point, or runs a loop there, until the note ends; may run a second loop in the release. One value per
// control block. Times are milliseconds. One thread.
template <int kDims> class TSegEnv : public CGen
{
public:
    static constexpr long kMaxPoints = 20;
    static constexpr bool kVector = kDims > 1;
    enum EKind : long {
        kLinear, kExponential, kCurved, kCurvedMap, kArched, kArchedMap, kSustainHold = 7, kPointHold, kSilent
    };
    // Automatic: rises linear, falls exponential
    enum EMode : long { kAllLinear, kAllExponential, kAutomatic, kShapes, kAllCurved };
    enum EStopMode : long { kReleaseAtStop, kIgnoreStop, kEndAtStop };
    enum ELoopMode : long { kNoLoop, kForward, kBackward, kAlternating };
    using TLevels = std::array<float, kDims>;

    TSegEnv(CProcData& procData, long lPoints, long lDims);

    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0 curve, 1 time scale, 2 depth of the maps
    void Start() override;
    void Stop() override;
    // As if fBlocks control blocks had been processed, for an output that nobody read meanwhile
    void CatchUp(float fBlocks);
    bool GetSignal() const { return m_bActive; }
    bool Rests() const; // true: the output keeps its value until a call changes something

    // Before Start and Stop
    void SetStart(float fVelocity) { SetStart(fVelocity, 0.0f, true); }
    void SetStart(float fVelocity, float fKey, bool bRestart); // bRestart: from point 0, else from the present output
    void SetStop() { SetStop(0.0f); }
    void SetStop(float fReleaseVelocity);

    // Points
    void SetTime(long lPoint, float fTime, long lTimeMode); // 0 milliseconds, 1 whole notes, 2 bars
    float GetTime(long lPoint) const { return lPoint >= 0 && lPoint <= m_lEnd ? m_aPoints[lPoint].m_fTime : -1.0f; }
    void SetLoopTime(float fTime);
    void SetShape(long lPoint, long lKind); // for mode kShapes: up to kArchedMap
    long GetShape(long lPoint) const { return IsSegment(lPoint) ? m_aPoints[lPoint].m_lShape : -1; }
    void SetCurve(long lPoint, float f);
    float GetCurve(long lPoint) const { return IsSegment(lPoint) ? m_aPoints[lPoint].m_fCurve : 0.0f; }
    // Curved segments: below 0 slow at first, above 0 fast at first
    void SetGlobalCurve(float f)
    {
        m_fGlobalCurve = f;
        AllDirty();
    }
    void SetCurveModDepth(float f) { m_fCurveModDepth = f; }
    void SetMapDepth(long lPoint, float f);
    float GetMapDepth(long lPoint) const { return IsSegment(lPoint) ? m_aPoints[lPoint].m_fMapDepth : 0.0f; }
    void SetGlobalMapDepth(float f)
    {
        m_fGlobalMapDepth = f;
        AllDirty();
    }
    void SetMapDepthModDepth(float f) { m_fMapDepthModDepth = f; }
    void SetTimeScaleModDepth(float f) { m_fTimeScaleModDepth = f; }

    // Structure
    void SetSustainSeg(long lPoint);
    void SetEndSeg(long lPoint);
    void SetStopMode(long lMode) { m_lStopMode = lMode < 3 ? lMode : m_lStopMode; }
    void SetDualLoop(bool bDual) { m_bLinked = !bDual; } // false: one loop, before the release or in it
    void SetLoopMode(long lMode);
    void SetLoopCnt(long lCount); // 0 or less: without end
    void SetLoopSeg(long lPoint);
    void SetRLoopMode(long lMode);
    void SetRLoopCnt(long lCount) { m_lReleaseLoopCount = lCount > 0 ? lCount : -1; }
    void SetRLoopSeg(long lPoint);
    long GetSustainSeg() const { return m_lSustain; }
    long GetEndSeg() const { return m_lEnd; }
    long GetLoopSeg() const { return m_lLoop; }
    long GetRLoopSeg() const { return m_lReleaseLoop; }
    void CalcLoopDuration();

    // Velocity and key amounts, read by SetStart and SetStop
    void SetVeloToLevel(float f) { m_fVeloToLevel = f; }
    void SetVeloToAttackLevel(float f) { m_fVeloToAttackLevel = f; }
    void SetRVeloToReleaseLevel(float f) { m_fRVeloToReleaseLevel = f; }
    void SetKeyScaleToTime(float f) { m_fKeyScaleToTime = f; }
    void SetVeloToAttackTime(float f) { m_fVeloToAttackTime = f; }
    void SetRVeloToReleaseTime(float f) { m_fRVeloToReleaseTime = f; }

    // Times that may change while the envelope runs: what is left of the segment is stretched
    void SetWholeNoteDuration(float fTime) { SetDuration(m_afDuration[0], fTime, 1); }
    void SetBarDuration(float fTime) { SetDuration(m_afDuration[1], fTime, 2); }
    void SetRelAttack(float f) { SetRelative(m_fRelAttack, f, m_lPhase == kPhaseAttack); }
    void SetRelDecay(float f)
    {
        SetRelative(m_fRelDecay, f, (m_lPhase == kPhaseDecay || m_lPhase == kPhaseSustain) && m_lKind != kSustainHold);
    }
    void SetRelRelease(float f) { SetRelative(m_fRelRelease, f, m_lPhase == kPhaseRelease); }
    void SetRelSustain(float f) { m_fRelSustain = f; } // factor of the sustained level
    void SetDesLoopDur(float fTime);                   // how long one pass of the loop takes; 0: as its segments say
    void SetDesRLoopDur(float fTime) { m_fDesReleaseLoop = fTime; }
    // The first call in a loop remembers the loop's place; later ones take it back there in lFrames frames
    void SetLoopSyncPoint(long lFrames);
    float GetLoopTimeScale() const;
    float GetRLoopTimeScale() const
    {
        return HasReleaseLoop() && m_fDesReleaseLoop != 0.0f ? m_fDesReleaseLoop * m_fInvReleaseLoop : 1.0f;
    }
    float GetInvLoopDuration() const;
    float GetInvRLoopDuration() const { return HasReleaseLoop() ? m_fInvReleaseLoop : 0.0f; }

    // Editing and display
    void SetAttackPeak(long lPoint); // last point of the attack; negative: found automatically
    void CalcAttackPeak();
    void SoloPoint();
    float GetTimeScale(long lTime) const;
    float GetDuration(float* pWholeNotes) const;
    bool GetGraphDirty(long lSegment) const; // negative: the whole graph

protected:
    enum EPhase : long { kPhaseNone, kPhaseAttack, kPhaseDecay, kPhaseSustain, kPhaseRelease };
    struct TPoint
    {
        TLevels m_aLevels{};
        float m_fTime = 0.0f, m_fRelativeTime = 0.0f; // m_fRelativeTime: in whole notes or bars
        long m_lTimeMode = 0, m_lShape = kLinear;
        float m_fCurve = 0.0f, m_fMapDepth = 0.0f;
        std::array<float const*, kDims> m_apMaps;
        long m_lMapLength = 1;
        bool m_bDirty = true;
    };

    static bool IsSegment(long lPoint) { return lPoint >= 1 && lPoint < kMaxPoints; }
    void DoSetLevel(long lPoint, float const* pLevels);
    void DoSetMap(long lPoint, float const* const* ppMaps, long lLength);
    void DoSetMode(EMode eMode) { m_eMode = eMode; }
    void DoNextSeg(TLevels aValue, long lPoint, long lTime);
    float* DoSetSoloPoint(long lPoint);
    float* DoInsertBreakpoint(long lPoint, float fFraction);
    float* DoDeleteBreakpoint(long lPoint);
    bool DoGetActPos(float& fFraction, float& fElapsed, float& fWholeNotes, float* pValues) const;
    long DoGetGraphData(float* const* ppOut, long lMaxPoints, long lSegment);

    long m_lDims, m_lFirstDim = 0, m_lEndDim; // m_lFirstDim to before m_lEndDim are set and written
    std::array<TPoint, kMaxPoints> m_aPoints;

private:
    // The course of a segment: the distance from its start at a position from 0 to 1. fDelta: distance from start to
    // target.
    struct TShape
    {
        EKind m_eKind;
        float m_fCurve; // exponential segments: as set; others: coefficient of their formula
        float operator()(float fDelta, float fPosition) const;
    };

    TPoint& Point(long l) { return m_aPoints[l]; }
    const TPoint& Point(long l) const { return m_aPoints[l]; }
    void AllDirty();
    void SegmentDirty(long lPoint) { m_bGraphDirty = Point(lPoint).m_bDirty = true; }
    void FindAttackPeak();
    void SetDuration(float& fDuration, float fTime, long lTimeMode);
    void SetRelative(float& fRelative, float f, bool bRunning);
    void Stretch(float fRatio); // changes the time that is left of the segment
    bool LoopIsStretched() const { return m_fDesLoop > 0.0f && (m_bInLoop || m_bReleaseLoopActive); }
    bool HasReleaseLoop() const { return m_lReleaseLoopMode != kNoLoop && m_lReleaseLoop > m_lSustain; }
    bool LoopIsReleaseLoop() const { return m_bLinked && !m_bLoopBeforeSustain; }
    float LevelScale(long lPoint, long& lPhase) const;
    float SegmentBlocks(long lTime) const;
    EKind KindOf(long lTime, float fDelta) const;
    TShape ShapeOf(long lTime, EKind eKind, float fCurveMod) const;
    float MapFactor(long lTime, float fModulation) const;
    float MapTerm(long lTime, int iDim, float fPosition) const;
    bool ChooseNext(long& lPoint, long& lTime); // false: the envelope holds instead
    void Hold(EKind eKind)
    {
        m_lKind = eKind;
        for (int d = 0; d < kDims; ++d)
            m_aValue[d] += std::exchange(m_aOffset[d], 0.0f);
    }
    TLevels Output() const;
    bool Step(float fShare); // true: the segment has ended
    void HoldFor(long lValues, long lOffset, long lStride);
    float HeldScale(long& lPoint) const; // lPoint: where the envelope holds; answers the factor of this point's level
    bool HoldGroup(long lCount, ICGen** ppNodes);

    std::array<float*, kDims> m_apOutputs;
    float *m_pCurveMod = m_pNullBuf, *m_pTimeScaleMod = m_pNullBuf, *m_pMapDepthMod = m_pNullBuf;

    EMode m_eMode = kAllLinear;
    long m_lEnd, m_lSustain, m_lLoop = 0, m_lReleaseLoop = 0, m_lSolo = -1, m_lAttackPeak = 1;
    bool m_bAutoAttackPeak = false, m_bLinked = true, m_bLoopBeforeSustain = true, m_bGraphDirty = true;
    long m_lStopMode = kReleaseAtStop, m_lLoopMode = kNoLoop, m_lReleaseLoopMode = kNoLoop, m_lLoopCount = -1,
         m_lReleaseLoopCount = -1;
    float m_afDuration[2] = { 2000.0f, 2000.0f }; // milliseconds of a whole note and of a bar
    float m_fGlobalCurve = 0.9f, m_fCurveModDepth = 1.0f, m_fGlobalMapDepth = 0.0f, m_fMapDepthModDepth = 1.0f,
          m_fTimeScaleModDepth = 1.0f;
    float m_fRelAttack = 1.0f, m_fRelDecay = 1.0f, m_fRelSustain = 1.0f, m_fRelRelease = 1.0f;
    float m_fVeloToLevel = 0.0f, m_fVeloToAttackLevel = 0.0f, m_fRVeloToReleaseLevel = 0.0f;
    float m_fKeyScaleToTime = 0.0f, m_fVeloToAttackTime = 0.0f, m_fRVeloToReleaseTime = 0.0f;
    float m_fInvLoop = 0.0f, m_fDesLoop = 0.0f, m_fInvReleaseLoop = 0.0f, m_fDesReleaseLoop = 0.0f;

    // State of the current note
    TLevels m_aValue{}, m_aOffset{}; // the output is their sum
    TLevels m_aStart{}, m_aTarget{}, m_aIncrement{};
    bool m_bGate = false, m_bActive = false, m_bRestart = true, m_bInLoop = false, m_bReleaseLoopActive = false;
    long m_lPoint = -1, m_lTime = 0, m_lKind = kSilent, m_lDirection = 1, m_lLoopsLeft = 0, m_lPhase = kPhaseNone;
    float m_fBlocksLeft = 0.0f; // control blocks; a short last one of a call counts as its share
    // Control blocks by which the last segment ended too late: the next one starts with them
    float m_fCarry = 0.0f;
    float m_fFactor = 1.0f, m_fPosition = 0.0f, m_fPositionStep = 0.0f;
    TShape m_Shape{ kLinear, 0.0f };
    float m_fCurveModValue = 0.0f, m_fMapDepthModValue = 0.0f, m_fMapFactor = 1.0f, m_fTimeScale = 1.0f;
    float m_fVelocityLevel = 1.0f, m_fAttackLevel = 1.0f, m_fReleaseLevel = 1.0f, m_fLevelScale = 1.0f;
    float m_fDecayTimeFactor = 1.0f, m_fAttackTimeFactor = 1.0f, m_fReleaseTimeFactor = 1.0f;
    bool m_bSyncArmed = false;
    long m_lSyncPoint = 0, m_lSyncDirection = 1, m_lSyncCountdown = -1; // frames
    float m_fSyncBlocks = -1.0f;
};

class CSegEnv : public TSegEnv<1>
{
public:
    CSegEnv(CProcData& procData, long lPoints) : TSegEnv(procData, lPoints, 1) {}
    void SetLevel(long lPoint, float fLevel) { DoSetLevel(lPoint, &fLevel); }
    float const* GetLevel(long lPoint) const
    {
        return lPoint >= 0 && lPoint <= GetEndSeg() ? m_aPoints[lPoint].m_aLevels.data() : nullptr;
    }
    void SetMode(long lMode) { DoSetMode(EMode(lMode < 4 ? lMode : 4)); }
    // The map isn't copied
    void SetMap(long lPoint, float const* pMap, long lLength) { DoSetMap(lPoint, pMap ? &pMap : nullptr, lLength); }
    void NextSeg(float fValue, long lPoint, long lTime) { DoNextSeg({ fValue }, lPoint, lTime); }
    float* SetSoloPoint(long lPoint) { return DoSetSoloPoint(lPoint); } // holds at that point to be heard; -1: none
    float* InsertBreakpoint(long lPoint, float fFraction) { return DoInsertBreakpoint(lPoint, fFraction); }
    float* DeleteBreakpoint(long lPoint) { return DoDeleteBreakpoint(lPoint); }
    bool GetActPos(float& fFraction, float& fElapsed, float& fWholeNotes, float* pValue) const
    {
        return DoGetActPos(fFraction, fElapsed, fWholeNotes, pValue);
    }
    long GetGraphData(float* pOut, long lMaxPoints, long lSegment)
    {
        return DoGetGraphData(&pOut, lMaxPoints, lSegment);
    }
};

class CSegEnvV : public TSegEnv<10>
{
public:
    CSegEnvV(CProcData& procData, long lPoints, long lDims) : TSegEnv(procData, lPoints, lDims) {}
    void SetLevel(long lPoint, float const* pLevels) { DoSetLevel(lPoint, pLevels); }
    float const* GetLevel(long lPoint) const
    {
        return lPoint >= 0 && lPoint <= GetEndSeg() ? m_aPoints[lPoint].m_aLevels.data() : nullptr;
    }
    void SetActiveDim(long lFirst, long lEnd)
    {
        m_lFirstDim = lFirst >= 0 && lFirst <= m_lDims ? lFirst : 0;
        m_lEndDim = lEnd >= 0 && lEnd <= m_lDims ? lEnd : m_lDims;
    }
    void SetMode(long lMode) // 0 linear, 1 exponential, 2 by point, 3 curved
    {
        static constexpr EMode kModes[] = { kAllLinear, kAllExponential, kShapes, kAllCurved };
        DoSetMode(kModes[lMode < 0 ? 0 : lMode < 3 ? lMode : 3]);
    }
    void SetMap(long lPoint, float** ppMaps, long lLength) { DoSetMap(lPoint, ppMaps, lLength); }
    void NextSeg(float const* pValues, long lPoint, long lTime)
    {
        TLevels a{};
        std::copy_n(pValues, m_lDims, a.begin());
        DoNextSeg(a, lPoint, lTime);
    }
    float* SetSoloPoint(long lPoint) { return DoSetSoloPoint(lPoint); }
    float* InsertBreakpoint(long lPoint, float fFraction) { return DoInsertBreakpoint(lPoint, fFraction); }
    float* DeleteBreakpoint(long lPoint) { return DoDeleteBreakpoint(lPoint); }
    bool GetActPos(float& fFraction, float& fElapsed, float& fWholeNotes, float* pValues) const
    {
        return DoGetActPos(fFraction, fElapsed, fWholeNotes, pValues);
    }
    long GetGraphData(float** ppOut, long lMaxPoints, long lSegment)
    {
        return DoGetGraphData(ppOut, lMaxPoints, lSegment);
    }
};
}
