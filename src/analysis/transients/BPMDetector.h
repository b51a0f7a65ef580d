#pragma once
#include "analysis/transients/TransientDetect.h"

inline namespace vxdsp {

// Finds the tempo from transients: intervals that fit a regular beat make candidates, and the one that leads by far is
// the tempo. The tempo of taps is found apart from that.
class CBPMDetector : public CTransientDetect
{
public:
    enum EState : long { kNoSignal, kAnalyzing, kConfident };

    CBPMDetector(CProcData& procData, long lBands, bool bWhole, float fHoldSeconds, bool bRefine);

    void Reset() override; // forgets the tempo, but not the transients that it came from
    void ResetHistory();   // forgets those, too

    // Takes the current block (null), or a transient that the caller has found. bAdaptive: weak transients don't count.
    void ProcessTransient(const CTransient* pTransient, bool bAdaptive);
    // The same for transients found elsewhere. pLatest: the latest of every detector; lFrames: since the call before
    void FollowBeat(const CTransient* pLatest, long lFrames, bool bAdaptive);
    // The tempo of a list in order of position, 0 for none
    float GetBPMFromList(const CTransients& transients, float& fConfidence, bool bAdaptive);
    // The tempo of taps in the current block, or 0
    float DetectTapTempo();

    void AllowHistory(float fSeconds) { m_lHistoryAllowance = long(fSeconds * m_pProcData.m_fFs); }
    void SetBPMTolerance(float fShare) { m_fBPMTolerance = fShare; }
    void SetConfidenceThreshold(long lMargin) { m_lConfidenceThreshold = lMargin; }
    void SetKnownBPM(float fBPM); // from a file that contains it

    float GetBPM() const { return m_fBPM; }         // 0: not found yet
    float GetBestBPM() const { return m_fBestBPM; } // the one with the largest lead so far
    long GetConfidence() const { return m_lConfidence; }
    long GetBestConfidence() const { return m_lBestConfidence; }
    long GetState() const { return m_lState; }
    bool AudioBeatInfo() const { return m_lHoldCounter > 0; } // a transient or a reset in the last two seconds
    long GetTapAlive() const { return m_lTapAlive; } // samples from a row's first tap to just behind its last one
    float GetRhythmness() const;                     // 0 to 1
    float ValidBPM(float fBPM, int iSteps) const;    // doubled or halved into the range of tempi; 0 if it doesn't fit

private:
    struct TBPMCandidate
    {
        int32_t m_i32Score;
        float m_fBPM;
    };

    bool IsSame(float fBPM, float fOther) const;
    bool AddToHistory(CTransients& history, const CTransient& transient);
    bool CompareIntervals(const CTransients& history, bool bAdaptive);
    int32_t Score(const CTransient& newest, const CTransient& earlier, int64_t llBeat) const;
    void AddCandidate(float fBPM, int32_t i32Score);
    void MergeCandidates();
    void LimitScores();
    long Margin() const;
    void Evaluate();
    void AdjustRange();
    float RestartTaps(const CTransient& tap);

    std::vector<CTransients> m_vHistories; // by detector, oldest first
    std::vector<CTransient> m_vLatest;
    std::vector<TBPMCandidate> m_vCandidates; // by rising score
    long m_lHistoryAllowance;                 // samples
    float m_fBPMTolerance = 0.003f;
    long m_lConfidenceThreshold = 100;
    float m_fBPM = 0.0f, m_fBestBPM = 0.0f;
    long m_lConfidence = 0, m_lBestConfidence = 0;
    long m_lMinBPM = 70; // tempi lie from here to below twice as much
    long m_lState = kNoSignal;
    long m_lHoldFrames, m_lHoldCounter;
    int64_t m_llSamplesProcessed = 0;

    CTransientDetect m_TapDetector;
    std::vector<CTransient> m_vTapHistory;
    bool m_bTapMode = true; // until a tempo is found, that of the taps counts
    float m_fTapBPM = 0.0f;
    long m_lTapAlive = 0;
};
}
