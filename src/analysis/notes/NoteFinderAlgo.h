#pragma once
#include "analysis/notes/GlobalTuning.h"
#include "analysis/notes/HarmonicGroups.h"
#include "framework/DSPEvent.h"
#include "platform/ObjectHandOver.h"
#include "platform/Shared.h"
#include "platform/Transients.h"
#include <memory>

inline namespace vxdsp {

class CDownSampler;
class CTransientDetect;

// How strong the harmonics of a note are: 0 at the threshold, 1 at 0 dB
struct TNoteFinderProfile
{
    uint32_t m_uReserved = 0, m_uCount = 0, m_uNote = 0;
    float m_afValues[64]{};
};

// Finds the notes in one channel, also when several sound at once: partials become harmonic groups, and subclasses make
// events of these. The result doesn't depend on the length of the blocks. Setters belong to the thread that processes,
// unless they say otherwise.
class CNoteFinderAlgo : public CGen
{
public:
    // lDecimation: only every n-th sample is analysed, n from 1 to 8. bTransients: onsets are detected, too.
    static long UsualDecimation(float fFs) { return fFs > 64000.0f ? 8 : 4; } // only frequencies below 5 kHz matter
    CNoteFinderAlgo(CProcData& procData, long lDecimation, bool bTransients);
    ~CNoteFinderAlgo() override;

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override { ProcessBuffer(m_pInput); }
    long ProcessBuffer(float* pInput); // answers the number of events that came
    long EndSound();                   // the same; another sound follows, but the events stay

    void SetAnalysis(bool bOn); // off after construction; a change resets, with the next block
    void SetThreshold(float fDB);
    void SetTuning(float fHz); // of A; only frequencies above 0
    void SetAvgAmntPercentage(float fPercent) { m_Tracker.SetAvgAmntPercentage(fPercent); }
    void SetAgeThreshold(long lSpectra) { m_Groups.m_lAgeThreshold = lSpectra; }
    void SetSecondChanceTime(long lSpectra) { m_Groups.m_lSecondChanceTime = lSpectra; }
    void SetMinPartialsPerGroup(long lCount) { m_Groups.m_lMinPartials = lCount; }
    void SetMinPartialsPerLivingGroup(long lCount)
    {
        m_Groups.m_lMinLivingPartials = std::min(lCount, m_Groups.m_lMinPartials);
    }

    long GetFFTSize() const { return kFrame; }
    long GetAnalysisSpan() const { return kFrame * m_lDecimation; } // in samples, like the latencies
    long GetNoteOnLatency() const;
    long GetNoteOffLatency() const;
    // The tuning of all sound since construction, within half a semitone of the set one
    float GetMeasuredTuning() const { return m_fMeasuredTuning; }
    bool GetTuneEnvelope(TNoteFinderProfile& profile) const; // of profile.m_uNote; false: it doesn't sound

    // The events found, for others to read while the list grows. Its memory stays where it is until MakeRoom.
    VXDSPEvents* GetAllEventsPointer() { return &m_Events; }
    void MakeRoom(); // never on the audio thread

    // The notes that a performer is expected to play, in order of position. One thread, which need not be the one that
    // processes, may write the list in place; changes take effect with PublishReferences.
    VXDSPEvents* GetReferenceEventsPointer() { return &m_References; }
    void SetAprioriEvents(VXDSPEvents const& events); // also resets, with the next block
    void PublishReferences();
    VXDSPEvents CreateSimilarEvents(bool bKeepPitch, bool bKeepTiming) const; // the references with a player's mistakes

protected:
    static constexpr long kFrame = 8192, kHop = 256;

    virtual void OnSpectrum() {} // there are new partials
    virtual void OnReset() {}
    virtual void OnSoundEnds(int64_t llEnd) {} // called before the sound is forgotten
    virtual void OnWoundBack() {}              // the song was wound back, but the input goes on
    virtual void OnBlock() {}                  // before each block

    void AddEvent(VXDSPEvent const& event);
    int64_t BirthTime() const { return m_Tracker.GetCurrentSamplePos(); } // of a partial that is new now
    int64_t HopTime() const { return m_Tracker.GetHopPos(); }             // when the spectrum's newest samples came
    VXDSPEvents const& References() const;                                // as published

    // Fills m_Local with the references that are due: one chord, from the lowest note up. False: nothing is left to
    // play.
    bool SetLocalAprioriEvents(int64_t llPosition);
    // The onset nearest to a position within a window around it; null: none, or weaker than fStrength
    CTransient const* FindTransient(int64_t llPosition, int64_t llBefore, int64_t llBehind, float fStrength) const;
    // Moves an event to the nearest onset. References in a quick change, or lenient ones, need no strong onset.
    bool ImproveNoteOnPositionByPossibleTransient(VXDSPEvent& event, bool bReference) const;
    int64_t Window(int64_t llWindow) const { return llWindow < 0 ? m_llQuarterSecond : llWindow; } // unset: the longest
    float StrengthFor(VXDSPEvent const& reference) const; // the least strength of its onset

    const long m_lDecimation;
    const int64_t m_llQuarterSecond;       // samples: the longest window
    CProcData m_InputData, m_AnalysisData; // for pieces of a block; at the lower rate
    CPartialTracker m_Tracker;
    CHarmonicGroups m_Groups;
    float m_fThreshold = -70.0f; // dB
    VXDSPEvents m_Events;
    CTransients m_Transients;             // the latest
    float m_fTransientStrength = 0.0f;    // their mean strength
    TBoundedList<VXDSPEvent, 32> m_Local; // references that are due
    size_t m_uLocalFirst = 0, m_uLocalEnd = 0;

private:
    static constexpr size_t kRoom = 100000; // events
    static constexpr size_t kMaxTransients = 15;

    void ForgetSound();
    void ProcessPiece(float* pInput, long lFrames, int64_t llPosition);
    void ProcessTransients(float* pInput);

    std::unique_ptr<CDownSampler> m_pDown;
    std::unique_ptr<CTransientDetect> m_pTransientDetect;
    CAlignedBuffer<float> m_Decimated;
    CGlobalTuning m_Tuning;
    float m_fMeasuredTuning = 440.0f;
    float* m_pInput = nullptr;
    int64_t m_llDone = 0; // frames since it began to listen
    long m_lNewEvents = 0;
    bool m_bAnalysis = false, m_bResetPending = true;

    VXDSPEvents m_References, m_LastPublished;
    TObjectHandOver<VXDSPEvents> m_Published;
    TShared<bool> m_bBeginAnew{ false };
};
}
