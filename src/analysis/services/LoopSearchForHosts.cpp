#include "analysis/services/LoopSearchForHosts.h"

CLoopSearchAnalysis::~CLoopSearchAnalysis() = default;

void CLoopSearchAnalysis::PreProcessBuffer(float const* pSound, int iFrames, int iStride, int iOffset, float fFs, float,
                                           float, int iWindow, int iOverlap)
{
    if (pSound)
        m_pSearch = std::make_unique<CLoopSearch>(fFs, pSound + iOffset, iFrames, iStride, iWindow, iOverlap, m_eMatch,
                                                  m_piStop);
}

void CLoopSearchAnalysis::CompactSpectralFramesForSearch(int iFirst, int iEnd, float fLowHz, float fHighHz)
{
    if (m_pSearch)
        m_pSearch->Select(iFirst, iEnd, fLowHz, fHighHz);
}

double CLoopSearchAnalysis::VXDSPChooseLoopPoints9WithPreProcessedAnalysis(int iStartFrom, int iStartTo, int iEndFrom,
                                                                           int iEndTo, int iCompare, int iLeastLength,
                                                                           bool bEndBehindStart, int* piStart,
                                                                           int* piEnd, bool, float fLowHz,
                                                                           float fHighHz)
{
    long lStart = 0, lEnd = 0;
    const double dScore = m_pSearch ? m_pSearch->Search({ iStartFrom, iStartTo, iEndFrom, iEndTo, iLeastLength,
                                                          iCompare, bEndBehindStart, fLowHz, fHighHz },
                                                        lStart, lEnd)
                                    : CLoopSpectra::TPair().m_dScore;
    if (m_bBeatPhase && m_pSearch)
        m_fBeatPhase = m_pSearch->FindBeatPhase(lStart, lEnd);
    if (piStart)
        *piStart = int(lStart);
    if (piEnd)
        *piEnd = int(lEnd);
    return dScore;
}

double CLoopSearchAnalysis::VXDSPChooseLoopPoints8(int iMargin, int iLength, int iLeastLength, int iEndBehindStart,
                                                   int* piStart, int* piEnd, int iCompare, int iEndFrom, int iEndTo,
                                                   bool bParallel, float fLowHz, float fHighHz)
{
    const int iLast = iLength - (iMargin + iLeastLength);
    return VXDSPChooseLoopPoints9WithPreProcessedAnalysis(
        0, iLast, iCompare ? iEndFrom : iLeastLength, iCompare ? iEndTo : iLast, iCompare, iLeastLength,
        iEndBehindStart != 0, piStart, piEnd, bParallel, fLowHz, fHighHz);
}

float CLoopSearchAnalysis::BeatPhase() const { return m_fBeatPhase; }

double CLoopSearchAnalysis::LoopContinuationScore(int iStart, int iEnd, int iCompare, float fLowHz, float fHighHz)
{
    return m_pSearch ? m_pSearch->ContinuationScore(iStart, iEnd, iCompare, fLowHz, fHighHz) : 0.0;
}

CLoopSearchV0::CLoopSearchV0(float fFs, float* pSound, int iFrames, float fLowHz, float fHighHz, int iWindow,
                             int iOverlap, bool bBeatPhase)
    : CLoopSearchAnalysis(CLoopSearch::kWholeLoop, bBeatPhase, nullptr)
{
    PreProcessBuffer(pSound, iFrames, 1, 0, fFs, fLowHz, fHighHz, iWindow, iOverlap);
}

CLoopSearchV1::CLoopSearchV1(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow,
                             int iOverlap, bool bBeatPhase, std::atomic<int> const* piStop)
    : CLoopSearchAnalysis(CLoopSearch::kWholeLoop, bBeatPhase, piStop)
{
    PreProcessBuffer(pSound, iFrames, iStride, 0, fFs, 0.0f, 0.0f, iWindow, iOverlap);
}

CLoopSearchV2::CLoopSearchV2(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow,
                             int iOverlap, int iQuarter, std::atomic<int> const* piStop)
    : CLoopSearchAnalysis(iQuarter ? CLoopSearch::kQuarterLoop : CLoopSearch::kWholeLoop, false, piStop)
{
    PreProcessBuffer(pSound, iFrames, iStride, 0, fFs, 0.0f, 0.0f, iWindow, iOverlap);
}
