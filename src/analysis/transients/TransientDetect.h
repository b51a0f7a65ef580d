#pragma once
#include "analysis/transients/TransientLanes.h"
#include "framework/Gen.h"
#include "platform/Transients.h"
#include <vector>

inline namespace vxdsp {

// Finds onsets of notes and hits in one channel (input 0). Each band of the sound has a detector, and with bWhole the
// whole sound, too; each detector keeps its latest transient. The result doesn't depend on the length of the blocks.
// Positions are those of the CProcData; a transient is reported late, by up to twice the time lock and fHoldSeconds.
class CTransientDetect : public CGen
{
public:
    // bRefine: positions lie at the foot of an attack, and the best place for a cut before it is found. bNeighbours:
    // IsMasked tells bands that both neighbours drown. With fHoldSeconds a transient is reported when its sound has
    // gone, or after this time, with its length.
    CTransientDetect(CProcData& procData, long lBands, bool bWhole, float fHoldSeconds, bool bRefine, bool bNeighbours);
    ~CTransientDetect() override;

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    // Processes the block from frame lFrom on, to the end of a short step that doesn't depend on the blocks; answers
    // the number of frames. Callers that look at the transients after each step miss none.
    long ProcessStep(long lFrom);
    void Finalize(); // after the last block: reports transients that still sound

    // The latest transient of a detector, or of several. bTake: none is left behind.
    CTransient* GetTransient(long lDetector, bool bTake);
    CTransients* GetTransients(long lDetector, bool bTake); // -1: of all detectors

    void SetFrequencyRange(float fLow, float fHigh); // centres of the first and the last band
    void SetBand(long lDetector);                    // only this detector works; NumDetectors() or more: all
    void SetBandRange(long lFirst, long lLast);
    // The least time between transients, in ms: of the first band and the whole sound, and, unless 0, of the last band.
    // Resets everything. Allocates when it becomes longer than ever before.
    void SetTimeLock(float fMs, float fLastMs, float fReleaseFactor);
    void SetAttackTimeLimit(float fMs, float fLastMs); // how long an attack may take; both as above
    void SetEnvRelease(float fMs);
    void SetLookAhead(float fMs);                    // is added to all positions
    void SetThresholddB(float fWhole, float fBands); // the least strength; not in decibels, in spite of the name
    void SetTableParam(float fExponent);             // exponent that turns rises into strengths

    // Samples from a good place for a cut to the transient
    long FindSliceOffset(CTransient& transient) const;

    long NumBands() const { return m_lBands; }
    long NumDetectors() const { return long(m_vDetectors.size()); }
    bool IsMasked(long lDetector) const { return m_vDetectors[lDetector].m_bMasked; }
    float LowestFrequency() const { return m_fLowest; }
    float HighestFrequency() const { return m_fHighest; }
    long TimeLock() const { return m_lTimeLock; } // in samples, like the next three
    long Hold() const { return m_lHold; }
    long LookAhead() const { return m_lLookAhead; }
    long SliceSearchLimit() const { return m_lSliceLimit; }
    float WholeLevel() const { return m_fWholeLevel; } // slow envelope of the whole sound, and its highest rise
    float WholeHighest() const { return m_fWholeHighest; }

protected:
    float* m_pInput = nullptr;

private:
    struct TDetector
    {
        long m_lAttack = 0; // how far back an attack may begin
        long m_lLock = 0;   // window in which a rise has to be the highest
        long m_lStand = 0;  // how long a rise has to stand before it is judged
        float m_fThreshold = 0.2f, m_fExponent = 0.4f, m_fFrequency = 0.0f;
        bool m_bMasked = false;
        CTransient m_Held, m_Result, m_Taken; // still sounds; the latest; handed out
    };

    static void Clear(CTransient& transient);
    CTransientLanes& LanesOf(long l) { return m_vLanes[l / CTransientLanes::kLanes]; }
    bool IsWhole(long l) const { return l == m_lBands; }
    bool IsActive(long l) const { return l >= m_lFirst && l <= m_lLast; }
    float Spread(float fRatio, long l) const; // from fRatio for the lowest band to 1; fRatio for the whole sound
    void PlaceBand(long lBand, float fHz);
    void UpdateStand(long l);
    void Watch(const float* pIn, long lFrames, int64_t llPosition);
    void ReleaseHeld(long l, int64_t llNow);
    void Judge(long l, int64_t llNow);
    void KeepMagnitudes(const float* pIn, long lFrames);

    long m_lBands, m_lFirst = 0, m_lLast;
    long m_lNextFirst = 0, m_lNextLast; // from the next step on
    bool m_bRefine, m_bNeighbours;
    long m_lHold, m_lTimeLock = 0, m_lLookAhead = 0, m_lSliceLimit, m_lAttackCap;
    float m_fLowest = 250.0f, m_fHighest = 12500.0f, m_fBandwidth = 0.0f;
    float m_fWholeLevel = 0.0f, m_fWholeHighest = 0.0f;
    std::vector<CTransientLanes> m_vLanes;
    std::vector<TDetector> m_vDetectors; // the bands, then the whole sound
    CTransients m_Results;
    long m_lStepDone = 0; // frames of the current step

    // Magnitudes of the last half second, and the largest of each step
    std::vector<float> m_vMagnitudes, m_vStepPeaks;
    size_t m_uWrite = 0;
    int64_t m_llEnd = 0; // position behind the newest magnitude
};
}
