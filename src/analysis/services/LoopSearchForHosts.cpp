/*
 * Lets hosts use CLoopSearch through three classes with the same operations. A constructor or
 * PreProcessBuffer hands the sound to Analyze, which replaces m_pSearch, and both kinds of search
 * then go through Choose. Until there is an analysis, searches answer 1e19 and
 * LoopContinuationScore answers 0. The versions differ in how much of a loop they compare and in
 * whether they offer a stride, a stop flag and the beat phase.
 */
#include "analysis/services/LoopSearchForHosts.h"

inline namespace vxdsp {

CLoopSearchAnalysis::~CLoopSearchAnalysis() = default;

float CLoopSearchAnalysis::BeatPhase() const { return m_fBeatPhase; }

// The spectra are complete, or stopped, when this returns, and the sound isn't read again. Another
// call drops the earlier analysis.
void CLoopSearchAnalysis::Analyze(float const* pSound, long lFrames, long lStride, float fFs, int iWindow, int iOverlap)
{
    // The host may set the int from another thread while tasks poll it, so it is read through
    // atomic_ref, for which volatile is cast away. Later searches use the pointer again: the int
    // must live as long as m_pSearch does. Null never stops.
    const auto isStopped = [p = const_cast<int*>(m_piStop)] { return p && std::atomic_ref<int>(*p) != 0; };
    m_pSearch = std::make_unique<CLoopSearch>(fFs, pSound, lFrames, lStride, iWindow, iOverlap, m_eMatch, isStopped);
}

double CLoopSearchAnalysis::Choose(CLoopSearch::TRequest const& request, int* piStart, int* piEnd)
{
    long lStart = 0, lEnd = 0;
    const double dScore = m_pSearch ? m_pSearch->Search(request, lStart, lEnd) : CLoopSpectra::TPair().m_dScore;
    // Has to follow the search directly, because FindBeatPhase reads the spectra it selected.
    // Without a loop both positions are 0, and so is the phase.
    if (m_bBeatPhase && m_pSearch)
        m_fBeatPhase = m_pSearch->FindBeatPhase(lStart, lEnd);
    if (piStart)
        *piStart = int(lStart);
    if (piEnd)
        *piEnd = int(lEnd);
    return dScore;
}

// Defines the operations for one class. TRequest takes the shortest length before the length to
// compare, but VXDSPChooseLoopPoints9WithPreProcessedAnalysis gets them the other way round.
// VXDSPChooseLoopPoints8 derives its ranges: with iLength 100000, iMargin 1000 and iLeastLength
// 20000, starts run from 0 to 79000 and ends from 20000 to 79000; if iCompare isn't 0, iEndFrom
// and iEndTo give the ends instead. PreProcessBuffer without a sound keeps the earlier analysis.
#define VXDSP_DEFINE_LOOP_SEARCH(TVersion)                                                                            \
    void TVersion::PreProcessBuffer(float const* pSound, int iFrames, int iStride, int iOffset, float fFs, float,     \
                                    float, int iWindow, int iOverlap)                                                 \
    {                                                                                                                 \
        if (pSound)                                                                                                   \
            Analyze(pSound + iOffset, iFrames, iStride, fFs, iWindow, iOverlap);                                      \
    }                                                                                                                 \
    void TVersion::CompactSpectralFramesForSearch(int iFirst, int iEnd, float fLowHz, float fHighHz)                  \
    {                                                                                                                 \
        if (m_pSearch)                                                                                                \
            m_pSearch->Select(iFirst, iEnd, fLowHz, fHighHz);                                                         \
    }                                                                                                                 \
    double TVersion::VXDSPChooseLoopPoints9WithPreProcessedAnalysis(                                                  \
        int iStartFrom, int iStartTo, int iEndFrom, int iEndTo, int iCompare, int iLeastLength, bool bEndBehindStart, \
        int* piStart, int* piEnd, bool, float fLowHz, float fHighHz)                                                  \
    {                                                                                                                 \
        return Choose(                                                                                                \
            { iStartFrom, iStartTo, iEndFrom, iEndTo, iLeastLength, iCompare, bEndBehindStart, fLowHz, fHighHz },     \
            piStart, piEnd);                                                                                          \
    }                                                                                                                 \
    double TVersion::VXDSPChooseLoopPoints8(int iMargin, int iLength, int iLeastLength, int iEndBehindStart,          \
                                            int* piStart, int* piEnd, int iCompare, int iEndFrom, int iEndTo, bool,   \
                                            float fLowHz, float fHighHz)                                              \
    {                                                                                                                 \
        const int iLast = iLength - (iMargin + iLeastLength);                                                         \
        return Choose({ 0, iLast, iCompare ? iEndFrom : iLeastLength, iCompare ? iEndTo : iLast, iLeastLength,        \
                        iCompare, iEndBehindStart != 0, fLowHz, fHighHz },                                            \
                      piStart, piEnd);                                                                                \
    }                                                                                                                 \
    double TVersion::LoopContinuationScore(int iStart, int iEnd, int iCompare, float fLowHz, float fHighHz)           \
    {                                                                                                                 \
        return m_pSearch ? m_pSearch->ContinuationScore(iStart, iEnd, iCompare, fLowHz, fHighHz) : 0.0;               \
    }                                                                                                                 \
    void TVersion::CreateQueue() {}                                                                                   \
    void TVersion::DestroyQueue() {}

// The base class has none of these operations, so each class needs its own expansion. A changed
// signature has to change in the header's macro, too.
VXDSP_DEFINE_LOOP_SEARCH(CLoopSearchV0)
VXDSP_DEFINE_LOOP_SEARCH(CLoopSearchV1)
VXDSP_DEFINE_LOOP_SEARCH(CLoopSearchV2)

CLoopSearchV0::CLoopSearchV0(float fFs, float* pSound, int iFrames, float, float, int iWindow, int iOverlap,
                             bool bBeatPhase)
    : CLoopSearchAnalysis(CLoopSearch::kWholeLoop, bBeatPhase, nullptr)
{
    // Without a sound, PreProcessBuffer has to bring one before a search can find anything. The
    // base is complete by now, so Analyze can use its m_eMatch.
    if (pSound)
        Analyze(pSound, iFrames, 1, fFs, iWindow, iOverlap);
}

// Compares like CLoopSearchV0, but samples may lie apart and the host can stop the work.
CLoopSearchV1::CLoopSearchV1(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow,
                             int iOverlap, bool bBeatPhase, int volatile* piStop)
    : CLoopSearchAnalysis(CLoopSearch::kWholeLoop, bBeatPhase, piStop)
{
    if (pSound)
        Analyze(pSound, iFrames, iStride, fFs, iWindow, iOverlap);
}

// The beat phase is switched off, so BeatPhase stays 0 in this version.
CLoopSearchV2::CLoopSearchV2(float fFs, float const* pSound, int iFrames, int iStride, float, float, int iWindow,
                             int iOverlap, int iQuarter, int volatile* piStop)
    : CLoopSearchAnalysis(iQuarter ? CLoopSearch::kQuarterLoop : CLoopSearch::kLoopOrRest, false, piStop)
{
    if (pSound)
        Analyze(pSound, iFrames, iStride, fFs, iWindow, iOverlap);
}
}
