#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/dynamics/Limiter.h"
#include "instruments/monolith/MonolithBackplane.h"
#include "instruments/monolith/MonolithParams.h"
#include "synth/Synth.h"
#include <mutex>

inline namespace vxdsp {

// The physical-modelling synthesizer. Every change of a parameter reaches it in two ways (see README.md): ControlChange
// updates the parameters that depend on the changed one, on the thread that made the change; Coefficients sets the
// sound, on the audio thread. Envelope numbers: -1 the morph pad's, 0 and 1 the control envelopes.
class CMonolith final : public CSynth
{
public:
    enum EDataMode : long {
        kEmpty,
        kOrig,      // plays what was recorded
        kEdited,    // plays the edited points
        kOrigAgain, // plays the recording, while the edits are remembered
        kEdit       // a request only: a point was edited
    };

    enum EGraph : long { kEnvGraph1, kEnvGraph2, kMorphEnvGraph, kVibratoLfo, kLfo1, kLfo2, kString, kBody };

    // Angles in degrees for each output of a surround layout, else null
    CMonolith(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, float const* pfAngles);

    // ---- The audio thread
    void Coefficients(long lIndex, float fValue);
    long OnProcess(TProcessInfo* pInfo) override;
    void ProcessAux(long lFrames, long lPosition) override;
    void ProcessFX(TProcessInfo* pInfo) override;
    void ResetFX() override { m_Limiter.Reset(); }
    void FollowMidi(); // call after each block: sets the parameters that MIDI controllers have moved

    // ---- Any thread
    void Reset() override;
    void ControlChange(long lIndex, float fValue);
    void MorphPointAutoSelect(); // selects the point near the pad's position, if automatic selection is on
    CMonolithBackplane& Backplane() { return static_cast<CMonolithBackplane&>(*m_pBackplane); }
    // Ratios of the string's values at low and high keys and after the release to the main values: low and high of
    // resolution, tension modulation and stiffness, then low, high and release of inner and of media loss
    static constexpr long kKeyScales = 12;
    float GetKeyScale(long i) const { return m_afKeyScales[i]; }
    void SetKeyScale(long i, float fRatio);
    // Main thread: whether a graph has changed since it was last fetched; lPoint below 0: any part of it
    bool GetGraphDirty(long lGraph, long lPoint);

    // ---- The main thread
    // Updates an envelope's parameters after a recording or an edit of its points; true: there was one
    bool CheckAndRefreshEnv1()
    {
        return CheckForEnvRecordingFinishedOrDataUpdate(0, Monolith::kEnv1TimeMode, Monolith::kEnv1Record);
    }
    bool CheckAndRefreshEnv2()
    {
        return CheckForEnvRecordingFinishedOrDataUpdate(1, Monolith::kEnv2TimeMode, Monolith::kEnv2Record);
    }
    bool CheckAndRefreshMorphEnv()
    {
        return CheckForEnvRecordingFinishedOrDataUpdate(-1, Monolith::kMorphEnvTimeMode, Monolith::kMorphRecord);
    }
    bool CheckForEnvRecordingFinishedOrDataUpdate(long lEnv, long lTimeMode, long lRecordEnable);
    void SuspendEnvCheck(bool bOn) { m_lSuspended += bOn ? 1 : -1; } // while a setting or clipboard is put in place
    bool SetFreeEnvRecordData(long lEnv, long lLength, long lChannels, float* pData, long lKeyOff, bool bRefresh);
    // Durations of the recording's segments in milliseconds, then its points per second. An empty list, as in older
    // settings: the segments last as long as their time parameters say.
    std::vector<float> GetRecordedTimes(long lEnv);
    void SetRecordedTimes(long lEnv, std::vector<float> const& vTimes);
    void SetFreeEnvDataMode(long lEnv, long lRequest);
    long GetFreeEnvDataMode(long lEnv) const { return IsFreeEnv(lEnv) ? m_aEnvs[lEnv + 1].m_lDataMode.Get() : -1; }
    // The run mode before recording was armed; -1: it isn't armed
    long GetRunModeBefore(long lEnv) const { return m_aEnvs[lEnv + 1].m_lRunModeBefore; }
    // Fills in a graph (EGraph) and answers its number of points. lSegment below 0: the whole envelope. kBody always
    // writes CBodyEQ::kGraphPoints.
    long GetGraphData(long lGraph, float* pX, float* pY, long lCount, long lSegment);

private:
    static constexpr long kStretch = 512; // frames at a time
    static constexpr long kMaxSegments = 8;

    // A recordable envelope
    struct TEnv
    {
        long m_lLevel0, m_lDataModeParam, m_lTimeScale, m_lTimeMode, m_lRunModeParam, m_lSustainPoint;
        TShared<long> m_lRunMode{ -1 }, m_lRunModeBefore{ -1 }; // the latter: before recording was armed
        TShared<long> m_lDataMode{ kEmpty };
        TShared<bool> m_bUpdating{ false }; // its parameters are being set to the recording or to earlier edits
        TShared<bool> m_bRecorded{ false };
        TShared<bool> m_bLoaded{ false }; // the recording was loaded, with its levels and times
        TShared<float> m_afEdits[18] = {};
        TShared<bool> m_bEdits{ false };
        // Durations of the recording's segments in milliseconds. 0, as in older settings: as long as the time parameter
        // says.
        TShared<float> m_afTimes[kMaxSegments] = {};
        TShared<bool> m_bHasTimes{ false };
    };
    TEnv* Env(long lEnv) { return lEnv >= -1 && lEnv <= 1 ? &m_aEnvs[lEnv + 1] : nullptr; }
    static bool IsFreeEnv(long lEnv) { return lEnv == 0 || lEnv == 1; }
    long TimeParam(long lEnv, long lSegment) const
    {
        return m_aEnvs[lEnv + 1].m_lLevel0 + (lEnv == -1 ? 3 * lSegment - 1 : 4 * lSegment - 3);
    }

    // Parameters
    CCTRLController* Param(long lIndex) const { return m_pHost ? m_pHost->GetController(int(lIndex)) : nullptr; }
    float Value(long lIndex) const;
    void Set(long lIndex, float fValue) const;
    void SetQuietly(long lIndex, float fValue) const;

    bool SetGlobal(long lIndex, float fValue);
    bool SetRoute(long lIndex, float fValue);
    bool SetLfo(long lIndex, float fValue);
    bool SetStringAndObjects(long lIndex, float fValue);
    bool SetMorphPoint(long lIndex, float fValue);
    bool SetTone(long lIndex, float fValue);
    bool SetFreeEnv(long lIndex, float fValue);
    bool SetMorphPad(long lIndex, float fValue);
    bool SetMorphEnv(long lIndex, float fValue);
    bool SetDelay(long lIndex, float fValue);
    void SetKybdMode();
    void SetLimiterMode(long lMode);
    void LimiterCoeffs(float fDB);
    void SetBendRanges(float fUp, float fDown);
    void SetSyncableLfoRate(long lIndex, long lLfo, float fValue);
    void GetPolySyncTimeValAndMode(long lIndex, float fValue, long& lMode, float& fTime) const;
    void GetSegmentTime(long lEnv, long lSegment, float fValue, long& lMode, float& fTime) const;
    void DelayTimeCoeffs();
    void DelayCrossfeedCoeffs(bool bAll);
    void TakeKeyScales();

    void UpdateKeyScaled(long lIndex, float fValue);
    void UpdateKeyScaledOfPoint(long lIndex);
    void ChangeRecording(long lIndex, float fValue);
    void Arm(long lEnv, bool bOn);
    void Toggle(long lEnv, long lBit, bool bOn);
    void ChangeBody(long lIndex, float fValue);
    void Randomize();
    void ShowCurrentMorph();
    void UpdateFreeEnvControlsFromOrigData(long lEnv, bool bFull);
    template <class F> void ForEachEdit(TEnv const& env, F&& f) const;

    void RefreshGraph(long lGraph);
    template <class T> void RefreshPoints(T& env, TEnv const& params, long lEnv, long lPoints, long lDims);

    TShared<float> m_afKeyScales[kKeyScales];
    TShared<bool> m_bNewKeyScales{ true };
    TEnv m_aEnvs[3];
    TShared<long> m_lSuspended{ 0 };
    C2DMorph m_MorphWeights; // how much each corner counts at a position

    // The audio thread's
    bool m_abLfoSynced[3] = {};
    CTimeSync m_aSync[4]; // vibrato, LFO 1, LFO 2, tempo
    CLimiter m_Limiter;
    bool m_bLimiter = false;
    float m_fBendUpParam = 2.0f, m_fBendDownParam = 0.0f;
    float m_fSpread = 1.0f, m_fSideGroove = 0.0f, m_fDepthGroove = 0.0f, m_fCrossfeed = 0.0f;
    long m_lCrossfeedMode = 0;
    // Only whole control blocks are rendered. What doesn't fit into the host's block waits here for the next call.
    CAlignedBuffer<float> m_vOut, m_vIn;
    std::vector<float*> m_vpOut, m_vpIn;
    long m_lReady = 0, m_lTaken = 0;
    TShared<bool> m_bStartsAfresh{ false };

    // Graphs
    std::mutex m_Graphs;
    CSegEnv m_aShownEnvs[2];
    CSegEnvV m_ShownMorphEnv;
    std::vector<float> m_avShownPaths[4];
    TShared<bool> m_abNewPaths[3] = { true, true, true };
    float m_fShownShape = -2.0f;
    TShared<bool> m_bStringShown{ false };
};
}
