/*
 * Looks for the two positions in a sound behind which its spectra differ least. The constructor
 * turns the sound into spectra m_lHop frames apart; Search converts a request from frames to
 * spectra, has Select keep the rows and bins that count, lets CLoopSpectra score the pairs and
 * converts the best one back. FindBeatPhase reads the rows that the latest Select left, so it has
 * to run before ContinuationScore or another Select replaces them. VXDSPLoopSearch adds lasting
 * settings and makes a new analysis for each search.
 */
#include "analysis/services/LoopSearch.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kFour = 4.0; // hosts expect scores summed over four bins; not from searches with kWholeLoop

// m_Spectra calls IsStopped while it is being constructed, so m_fnStop must stay declared before
// it. A window of 2048 with an overlap of 4 gives a hop of 512. A hop of 0 gives no spectra, and
// the methods check for that before they divide by it.
CLoopSearch::CLoopSearch(float fFs, const float* pSound, long lFrames, long lStride, long lWindow, long lOverlap,
                         EMatch eMatch, std::function<bool()> fnStop)
    : m_fFs(fFs), m_lLength(lFrames), m_lWindow(lWindow), m_lHop(lOverlap > 0 ? lWindow / lOverlap : 0),
      m_eMatch(eMatch), m_fnStop(std::move(fnStop)),
      m_Spectra(pSound, lStride, lFrames, lWindow, m_lHop, [this](float) { return IsStopped(); })
{}

void CLoopSearch::Select(long lFirst, long lEnd, float fLowHz, float fHighHz)
{
    // With a window of 2048 at 48000 Hz, 1000 Hz is 42.7 and so bin 42. CLoopSpectra::Select then
    // limits it to half the window.
    const auto bin = [this](float fHz) {
        return long(std::clamp(float(m_lWindow) * fHz / m_fFs, 0.0f, float(m_lWindow)));
    };
    if (m_eMatch == kWholeLoop)
        m_Spectra.Select(lFirst, lEnd, std::max(bin(fLowHz), 1L), bin(fHighHz), CLoopSpectra::kAllBins);
    else
        m_Spectra.Select(lFirst, lEnd, bin(fLowHz), bin(fHighHz), CLoopSpectra::kFours);
}

double CLoopSearch::Search(TRequest const& request, long& lStart, long& lEnd)
{
    lStart = lEnd = 0;
    const long lFrames = m_Spectra.NumFrames();
    if (lFrames == 0 || IsStopped())
        return CLoopSpectra::TPair().m_dScore;
    const bool bWhole = m_eMatch == kWholeLoop;
    const long lLeast = std::max(request.m_lLeastLength / m_lHop, 1L),
               lCompare = (bWhole ? std::min(request.m_lCompare, request.m_lLeastLength) : request.m_lCompare) / m_lHop;
    // From frames to spectra. The start is held back so that the shortest loop still fits behind
    // it, if there are enough spectra.
    const auto range = [&](long lFrom, long lTo) {
        const long lFirst = std::clamp(lFrom / m_lHop, 0L, std::max(lFrames - lLeast, 0L));
        return CLoopSpectra::TRange{ lFirst, std::clamp(lTo / m_lHop, lFirst, lFrames) };
    };
    CLoopSpectra::TRange starts = range(request.m_lStartFrom, request.m_lStartTo);
    if (bWhole)
        starts.m_lEnd = std::max(starts.m_lEnd, starts.m_lFirst + 1); // an empty range still has its start
    const CLoopSpectra::TRange ends = range(request.m_lEndFrom, request.m_lEndTo);
    // kWholeLoop also needs the frames behind the ranges, which are compared
    const long lBehind = !bWhole ? 0 : lCompare > 0 ? lCompare : std::max(lLeast, ends.m_lEnd);
    // Rows from lLimit on are not selected and stay zero, so the row count below must not let a
    // pair reach them.
    const long lLimit = std::min(std::max(starts.m_lEnd, ends.m_lEnd) + lBehind, lFrames);
    Select(std::min(starts.m_lFirst, ends.m_lFirst), lLimit, request.m_fLowHz, request.m_fHighHz);

    // How many spectra to compare behind s and e; 0 rules the pair out. With kQuarterLoop, s =
    // 100, e = 500 and lLimit = 560, a quarter of the distance is 100, which doesn't fit and
    // becomes 59. If the shortest loop is 200, that is enough, since 59 is at least 50.
    const auto rows = [&](long s, long e) -> long {
        const long lDistance = std::abs(e - s), lLast = std::max(s, e);
        if (request.m_bEndBehindStart && e < s)
            return 0;
        long n = lCompare > 0 ? lCompare : lDistance;
        if (bWhole)
            return lLast + n <= lLimit ? n : 0;
        const long lPart = m_eMatch == kQuarterLoop ? 4 : 1;
        n /= lPart;
        if (lLast + n > lLimit)
            n = lLimit - 1 - lLast;
        return n <= lDistance && n >= lLeast / lPart && lLast + n < lLimit ? n : 0;
    };
    const CLoopSpectra::TPair best =
        m_Spectra.Search(starts, ends, lLeast, rows, [this](float) { return IsStopped(); });
    lStart = best.m_lStart * m_lHop;
    lEnd = best.m_lEnd * m_lHop;
    // Without a loop both positions are 0, and the score has to stay 1e19, unscaled.
    return bWhole || lStart == lEnd ? best.m_dScore : kFour * best.m_dScore;
}

// Correlates the strength of the spectra with 48 half waves per loop, for all phases and for loop lengths up to 4 %
// shorter or longer. The phase that fits best is the answer.
float CLoopSearch::FindBeatPhase(long lStart, long lEnd) const
{
    static constexpr int kSteps = 100;
    static constexpr float kPulses = 48.0f, kRange = 0.04f, kTurn = 6.2831853f;
    const float fLength = float(lEnd - lStart);
    if (m_lHop == 0 || fLength <= 0.0f)
        return 0.0f;
    const long lFirst = lStart / m_lHop, lMost = long(fLength * (1.0f + kRange) / float(m_lHop)) + 1;
    std::vector<float> vStrengths;
    for (long f = lFirst; f < std::min(lFirst + lMost, m_Spectra.NumFrames()); ++f)
        vStrengths.push_back(m_Spectra.Strength(f));
    std::vector<float> vSin(vStrengths.size()), vCos(vStrengths.size());
    float fBest = 0.0f;
    int iBest = 0;
    for (int l = 0; l < kSteps; ++l) {
        // From 0.96 to 1.0392 times the loop's length. For 96000 frames and a hop of 512, the wave
        // advances by 1.61 radians per spectrum.
        const float fTried = fLength * (1.0f - kRange + 2.0f * kRange * float(l) / float(kSteps));
        const size_t uFrames = std::min(size_t(fTried / float(m_lHop) + 1.0f), vStrengths.size());
        const double dStep = double(kPulses * kTurn) * double(m_lHop) / double(fTried);
        for (size_t i = 0; i < uFrames; ++i) {
            vSin[i] = vStrengths[i] * float(std::sin(dStep * double(i)));
            vCos[i] = vStrengths[i] * float(std::cos(dStep * double(i)));
        }
        // sin(x + phase) = cos(phase) sin(x) + sin(phase) cos(x), so the products above serve all
        // phases of this length. Negative half waves count as 0.
        for (int p = 0; p < kSteps; ++p) {
            const float fPhase = kTurn * float(p) / float(kSteps), fSin = std::sin(fPhase), fCos = std::cos(fPhase);
            const float fSum =
                Vec::SumOf<float>(uFrames, [&](size_t i) { return std::max(fCos * vSin[i] + fSin * vCos[i], 0.0f); });
            if (fSum > fBest) {
                fBest = fSum;
                iBest = p;
            }
        }
    }
    return float(iBest) / float(kSteps);
}

double CLoopSearch::ContinuationScore(long lStart, long lEnd, long lCompare, float fLowHz, float fHighHz)
{
    if (m_lHop == 0)
        return 0.0;
    lStart = std::clamp(lStart, 0L, m_lLength) / m_lHop;
    lEnd = std::clamp(lEnd, 0L, m_lLength) / m_lHop;
    // A lCompare of 4096 at a hop of 512 asks for 8 rows; near the end of the sound only those
    // behind the later position are left.
    const long lRows = std::min(lCompare / m_lHop, m_Spectra.NumFrames() - std::max(lStart, lEnd));
    if (lRows < 1)
        return 0.0;
    Select(std::min(lStart, lEnd), std::max(lStart, lEnd) + lRows, fLowHz, fHighHz);
    return kFour * m_Spectra.Score(lStart, lEnd, lRows);
}

VXDSPLoopSearch::VXDSPLoopSearch(float fFs, float, float, int iWindow, int iOverlap)
    : m_fFs(fFs), m_lWindow(iWindow), m_lOverlap(iOverlap)
{
    // Both setters read m_fFs, which is set by now: at 44100 Hz, 0 stands for 132300 and for
    // 1411200 frames.
    SetMinLoopLength(0);
    SetLoopSearchAnalyzeSize(0);
}

void VXDSPLoopSearch::SetMinLoopLength(long long llFrames)
{
    m_llLeastLength = llFrames ? llFrames : (long long)(3.0f * m_fFs);
}

void VXDSPLoopSearch::SetLoopSearchAnalyzeSize(long long llFrames)
{
    m_llAnalysed = llFrames ? llFrames : (long long)(32.0f * m_fFs);
}

bool VXDSPLoopSearch::Search(const float* pSound, long long llFrames, long long& llStart, long long& llLength,
                             CLoopSearch::EMatch eMatch)
{
    // A Cancel meant for an earlier search must not stop this one.
    m_iCancelled = 0;
    const long lFrames = long(std::min(m_llAnalysed, llFrames));
    // Here llStart and llLength stay as they were; after a search without a loop both are 0.
    if (lFrames < m_llLeastLength)
        return false;
    CLoopSearch search(m_fFs, pSound, lFrames, 1, m_lWindow, m_lOverlap, eMatch, [this] { return m_iCancelled != 0; });
    CLoopSearch::TRequest request{ 0, lFrames, 0, lFrames, long(m_llLeastLength) };
    long lStart, lEnd;
    search.Search(request, lStart, lEnd);
    llStart = lStart;
    llLength = lEnd - lStart;
    return llLength > 0;
}

void VXDSPLoopSearch::SetSampleRate(float fFs) { m_fFs = fFs; }
void VXDSPLoopSearch::SetOverlap(int iOverlap) { m_lOverlap = iOverlap; }
void VXDSPLoopSearch::Cancel() { ++m_iCancelled; }
bool VXDSPLoopSearch::CalcLoopLength(const float* pSound, long long llFrames, long long& llStart, long long& llLength)
{
    return Search(pSound, llFrames, llStart, llLength, CLoopSearch::kWholeLoop);
}
bool VXDSPLoopSearch::CalcLoopLengthKeymap(const float* pSound, long long llFrames, long long& llStart,
                                           long long& llLength)
{
    return Search(pSound, llFrames, llStart, llLength, CLoopSearch::kQuarterLoop);
}
VXDSPLoopSearch::~VXDSPLoopSearch() = default;
}
