#pragma once
#include "analysis/services/LoopSearch.h"
#include <memory>

// The loop search under the names by which hosts know its three versions. One engine stands behind them. Positions and
// lengths are frames; results may be null.
class CLoopSearchAnalysis
{
public:
    ~CLoopSearchAnalysis();

    // Where in a 48th of the last loop its beats lie: 0 to 1. Needs the constructor's bBeatPhase.
    float BeatPhase() const;

protected:
    CLoopSearchAnalysis(CLoopSearch::EMatch eMatch, bool bBeatPhase, int volatile* piStop)
        : m_eMatch(eMatch), m_bBeatPhase(bBeatPhase), m_piStop(piStop)
    {}

    void Analyze(float const* pSound, long lFrames, long lStride, float fFs, int iWindow, int iOverlap);
    double Choose(CLoopSearch::TRequest const& request, int* piStart, int* piEnd);
    std::unique_ptr<CLoopSearch> m_pSearch;

private:
    CLoopSearch::EMatch m_eMatch;
    bool m_bBeatPhase;
    float m_fBeatPhase = 0.0f;
    int volatile* m_piStop; // 0: go on
};

// What each version offers under its own name. PreProcessBuffer takes one channel: its samples lie iStride floats apart
// and begin at iOffset; the band has no effect. To compact chooses the spectra and bins that are compared, which each
// search does too. The search answers the score, the lower the better; 1e19: there is no loop. The library's tasks have
// a queue, whatever is created.
#define VXDSP_LOOP_SEARCH_OPERATIONS                                                                                  \
    void PreProcessBuffer(float const* pSound, int iFrames, int iStride, int iOffset, float fFs, float fLowHz,        \
                          float fHighHz, int iWindow, int iOverlap);                                                  \
    void CompactSpectralFramesForSearch(int iFirst, int iEnd, float fLowHz, float fHighHz);                           \
    double VXDSPChooseLoopPoints9WithPreProcessedAnalysis(                                                            \
        int iStartFrom, int iStartTo, int iEndFrom, int iEndTo, int iCompare, int iLeastLength, bool bEndBehindStart, \
        int* piStart, int* piEnd, bool bParallel, float fLowHz, float fHighHz);                                       \
    double VXDSPChooseLoopPoints8(int iMargin, int iLength, int iLeastLength, int iEndBehindStart, int* piStart,      \
                                  int* piEnd, int iCompare, int iEndFrom, int iEndTo, bool bParallel, float fLowHz,   \
                                  float fHighHz);                                                                     \
    double LoopContinuationScore(int iStart, int iEnd, int iCompare, float fLowHz, float fHighHz);                    \
    void CreateQueue();                                                                                               \
    void DestroyQueue();

class CLoopSearchV0 : public CLoopSearchAnalysis
{
public:
    CLoopSearchV0(float fFs, float* pSound, int iFrames, float fLowHz, float fHighHz, int iWindow, int iOverlap,
                  bool bBeatPhase);
    VXDSP_LOOP_SEARCH_OPERATIONS
};
class CLoopSearchV1 : public CLoopSearchAnalysis
{
public:
    CLoopSearchV1(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow, int iOverlap,
                  bool bBeatPhase, int volatile* piStop);
    VXDSP_LOOP_SEARCH_OPERATIONS
};
class CLoopSearchV2 : public CLoopSearchAnalysis // a quarter of the loop may be enough
{
public:
    CLoopSearchV2(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow, int iOverlap,
                  int iQuarter, int volatile* piStop);
    VXDSP_LOOP_SEARCH_OPERATIONS
};
