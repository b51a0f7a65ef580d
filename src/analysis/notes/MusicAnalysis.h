#pragma once
#include "analysis/notes/MusicLevels.h"
#include "analysis/notes/PartialTracker.h"
#include "analysis/notes/ZuzeZavav.h"
#include "analysis/transients/TransientDetect.h"
#include <memory>

inline namespace vxdsp {

// Listens to the input while a host waits for somebody to play: tells when music starts and stops, where notes begin,
// how loud it is, and when a guitarist asks for the tuner by letting all six strings ring. Call it on one thread.
// For callers outside the library.
class VXDSPMusicAnalysis
{
public:
    enum EState : int { kIdle, kPlaying, kStopped, kStartPending, kWaiting, kResumed, kTuningGesture };

    VXDSPMusicAnalysis(); // call Initialize before Process
    VXDSPMusicAnalysis(float fFs, bool bStartStop, bool bTuningGesture, bool bPartials);
    ~VXDSPMusicAnalysis();
    void Initialize(float fFs); // forgets the sound so far

    bool Process(float* pMono, long long llFrames); // true: a state was reported, perhaps the same again
    int State() const;
    long long StateChangePos() const; // samples since the beginning; -1 while waiting
    void SetState(int iState, long long llPosition);
    void ResetState();

    float MusicStartConfidence() const;    // percent
    float TuningGestureConfidence() const; // share of the strings
    long long SafetyDelayAfterEndForCutting() const;
    long long ProcessDelay() const; // samples: how far back a reported start may lie

    float LongTermRMSDb() const;
    float LongTermPeakDb() const;
    void ResetLongTermRMS();
    void ResetLongTermPeak();

    // True: there is something new since the last call
    bool NewTransient(CTransient& transient);        // in the last buffer
    bool NewPeakLevel(float& fPeak);                 // of the last buffer
    bool NewZuzeZavavResult(float*& pResults) const; // one value a string; true as long as the state is kTuningGesture
    void SetTuningGesture(bool bOn);                 // music that starts switches it off

private:
    static constexpr long kBlock = 1024;
    struct TParts // whatever depends on the sample rate
    {
        explicit TParts(float fFs);
        CProcData m_ProcData;
        CTransientDetect m_Onsets;
        CPartialTracker m_Tracker;
        CMusicLevels m_Levels;
    };
    struct TStart
    {
        float m_fConfidence;
        int m_iFrame;
        bool m_bDefinite;
    };

    void MakeTuner();
    bool ProcessBlock(float* pIn, long lFrames, int64_t llEarliest);
    bool FindOnset(float* pIn);
    float Harmonicity();
    bool Change(EState eState, int64_t llPosition);
    bool WatchStart(int64_t llEarliest);
    bool FindStart(TStart& start) const;
    bool Begin(TStart const& start, int64_t llEarliest);
    bool WatchStop();
    bool WatchReturn();
    bool WatchGesture(float* pIn, long lFrames);
    bool OnsetWithin(size_t uBack, double dSeconds) const; // uBack: 0 is the newest onset

    float m_fFs = 44100.0f;
    bool m_bStartStop = true, m_bGesture = false, m_bPartials = true;
    std::unique_ptr<TParts> m_pParts;
    std::unique_ptr<CZuzeZavav> m_pTuner;
    CTransients m_Onsets; // of the last ten seconds

    int64_t m_llPosition = 0;
    int64_t m_llTunerEnd = 0; // end of the sound that the tuner has heard; -1: it starts again
    EState m_eState = kIdle;
    int64_t m_llStateChange = 0, m_llSafetyDelay = 0;
    float m_fStartConfidence = 0.0f, m_fGestureConfidence = 0.0f;
    float m_fQuiet = 9999.0f, m_fLevelAtStop = 0.0f; // dB
    float m_fLastPeak = 0.0f;
    bool m_bNewOnset = false, m_bNewPeak = false, m_bArmed = false;
};
}
