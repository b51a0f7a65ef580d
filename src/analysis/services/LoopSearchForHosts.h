#pragma once
#include "analysis/services/LoopSearch.h"
#include <memory>

inline namespace vxdsp {

// The loop search under the names by which hosts know its three versions, which all use CLoopSearch. Positions and
// lengths are frames; piStart and piEnd may be null.
class CLoopSearchAnalysis
{
public:
    ~CLoopSearchAnalysis();

    // FindBeatPhase's answer for the last loop. Needs the constructor's bBeatPhase.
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

// The operations that each version has under its own name. PreProcessBuffer analyses one channel, whose samples lie
// iStride floats apart and begin at iOffset; its band has no effect. CompactSpectralFramesForSearch chooses the
// spectra, by index, and the band to compare, which each search does, too. The searches (VXDSPChooseLoopPoints...)
// answer the score, the lower the better; 1e19: there is no loop. CreateQueue and DestroyQueue do nothing, because the
// library has its own task queue.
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
class CLoopSearchV2 : public CLoopSearchAnalysis // iQuarter other than 0: compares a quarter of the loop
{
public:
    CLoopSearchV2(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow, int iOverlap,
                  int iQuarter, int volatile* piStop);
    VXDSP_LOOP_SEARCH_OPERATIONS
};
}
