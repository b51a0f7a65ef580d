#pragma once
#include "analysis/services/LoopSearch.h"
#include <memory>

// The loop search under the names by which hosts know its three versions. One engine stands behind them. Positions and
// lengths are frames; results may be null.
class CLoopSearchAnalysis
{
public:
    ~CLoopSearchAnalysis();

    // One channel: its samples lie iStride floats apart and begin at iOffset. The band has no effect.
    void PreProcessBuffer(float const* pSound, int iFrames, int iStride, int iOffset, float fFs, float fLowHz,
                          float fHighHz, int iWindow, int iOverlap);
    // For spectra; searches do it too
    void CompactSpectralFramesForSearch(int iFirst, int iEnd, float fLowHz, float fHighHz);
    // Answers the score, the lower the better; 1e19: there is no loop
    double VXDSPChooseLoopPoints9WithPreProcessedAnalysis(int iStartFrom, int iStartTo, int iEndFrom, int iEndTo,
                                                          int iCompare, int iLeastLength, bool bEndBehindStart,
                                                          int* piStart, int* piEnd, bool bParallel, float fLowHz,
                                                          float fHighHz);
    double VXDSPChooseLoopPoints8(int iMargin, int iLength, int iLeastLength, int iEndBehindStart, int* piStart,
                                  int* piEnd, int iCompare, int iEndFrom, int iEndTo, bool bParallel, float fLowHz,
                                  float fHighHz);
    // Where in a 48th of the last loop its beats lie: 0 to 1. Needs the constructor's bBeatPhase.
    float BeatPhase() const;
    double LoopContinuationScore(int iStart, int iEnd, int iCompare, float fLowHz, float fHighHz);
    void CreateQueue() {} // the library's tasks have a queue
    void DestroyQueue() {}

protected:
    CLoopSearchAnalysis(CLoopSearch::EMatch eMatch, bool bBeatPhase, std::atomic<int> const* piStop)
        : m_eMatch(eMatch), m_bBeatPhase(bBeatPhase), m_piStop(piStop)
    {}

private:
    CLoopSearch::EMatch m_eMatch;
    bool m_bBeatPhase;
    float m_fBeatPhase = 0.0f;
    std::atomic<int> const* m_piStop;
    std::unique_ptr<CLoopSearch> m_pSearch;
};

class CLoopSearchV0 : public CLoopSearchAnalysis
{
public:
    CLoopSearchV0(float fFs, float* pSound, int iFrames, float fLowHz, float fHighHz, int iWindow, int iOverlap,
                  bool bBeatPhase);
};
class CLoopSearchV1 : public CLoopSearchAnalysis
{
public:
    CLoopSearchV1(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow, int iOverlap,
                  bool bBeatPhase, std::atomic<int> const* piStop);
};
class CLoopSearchV2 : public CLoopSearchAnalysis // a quarter of the loop may be enough
{
public:
    CLoopSearchV2(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow, int iOverlap,
                  int iQuarter, std::atomic<int> const* piStop);
};
