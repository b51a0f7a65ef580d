/*
 * Compares two buffers window by window. Collect appends the current block of the CProcData to one
 * window per side, Measure runs the filters of each side over a full window, and the distances of
 * the results become a difference of at most 1. CalcDiff and Calc answer block by block, while
 * CalcCompleteDiff moves the CProcData through the whole length itself. SetBufferInfo must come
 * first, since it sets the sounds and the window, and Reset belongs before a jump to another place
 * in the sounds.
 */
#include "analysis/services/SimilarityAnalyzer.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Each side has its own filters with the same settings, so that the state left by one sound can't
// colour the other. With a count of 0 the filter stays null and its vector empty, which adds
// nothing to the distance.
CSimilarityAnalyzer::CSimilarityAnalyzer(CProcData& procData, bool bPeaks, int iBands, int iResonators)
    : CGen(procData), m_bPeaks(bPeaks)
{
    for (TSide& side : m_aSides) {
        if (iBands > 0)
            side.m_pBank = std::make_unique<CFilterBank>(procData, iBands);
        if (iResonators > 0)
            side.m_pResonators = std::make_unique<CGoertzel>(procData, iResonators, 40, 20, 1);
        side.m_vBands.resize(size_t(std::max(iBands, 0)));
        side.m_vPowers.resize(size_t(std::max(iResonators, 0)));
    }
    SetFrequencyRanges(100.0f, 10000.0f);
}

void CSimilarityAnalyzer::SetBufferInfo(float* pA, float* pB, float fWindowSeconds, long long llFrames)
{
    m_aSides[0].m_pSound = pA;
    m_aSides[1].m_pSound = pB;
    m_llFrames = llFrames;
    // At 44100 Hz, 0.01 seconds give 432 frames (27 times 16). The 16 at the end keeps the loop in
    // Collect finite, as a window of 0 would never be used up.
    m_lWindow = std::max(long(m_pProcData.m_fFs * fWindowSeconds) / 16 * 16, 16L);
    m_lFilled = 0;
    // Less than a window is left over between blocks, so one more block of m_lMaxFrames still fits
    // behind it.
    for (TSide& side : m_aSides)
        side.m_vWindow.assign(size_t(m_lWindow + m_pProcData.m_lMaxFrames), 0.0f);
}

void CSimilarityAnalyzer::SetFrequencyRanges(float fLow, float fHigh)
{
    SetFilterBankFrequencyRange(fLow, fHigh);
    SetGoertzelFrequencyRange(fLow, fHigh);
}

void CSimilarityAnalyzer::SetFilterBankFrequencyRange(float fLow, float fHigh)
{
    for (TSide& side : m_aSides)
        if (side.m_pBank)
            side.m_pBank->SetFrequencyRange(fLow, fHigh);
}

void CSimilarityAnalyzer::SetGoertzelFrequencyRange(float fLow, float fHigh)
{
    for (TSide& side : m_aSides)
        if (side.m_pResonators)
            side.m_pResonators->SetFrequencyRange(fLow, fHigh);
}

void CSimilarityAnalyzer::SetGoertzelFrequency(int iResonator, float fHz)
{
    // The size check covers missing resonators, too, for then m_vPowers is empty.
    for (TSide& side : m_aSides)
        if (iResonator >= 0 && size_t(iResonator) < side.m_vPowers.size())
            side.m_pResonators->SetFreq(iResonator, fHz);
}

void CSimilarityAnalyzer::Reset()
{
    m_lFilled = 0;
    for (TSide& side : m_aSides) {
        if (side.m_pBank)
            side.m_pBank->Reset();
        if (side.m_pResonators)
            side.m_pResonators->Reset();
    }
}

// Measures the highest values within the window. The caller uses m_pProcData, too: its block is restored.
void CSimilarityAnalyzer::Measure(TSide& side)
{
    const auto keepHighest = [](std::vector<float>& v, const float* pNew) {
        Vec::Max(v.data(), pNew, v.data(), v.size());
    };
    std::fill(side.m_vBands.begin(), side.m_vBands.end(), 0.0f);
    std::fill(side.m_vPowers.begin(), side.m_vPowers.end(), 0.0f);
    if (!side.m_pBank && !side.m_pResonators)
        return;
    const long lFrames = m_pProcData.m_lFrames, lPosition = m_pProcData.m_lPosition;
    // A window of 432 frames with hops of 128 runs as 128, 128, 128 and 48. The filters aren't
    // reset between windows.
    for (long l = 0; l < m_lWindow; l += GetHopSize()) {
        m_pProcData.BeginBlock(std::min(m_lWindow - l, GetHopSize()), l);
        if (side.m_pBank) {
            side.m_pBank->SetInput(0, &side.m_vWindow[l]);
            side.m_pBank->Process();
            keepHighest(side.m_vBands, side.m_pBank->GetPeaks());
        }
        if (side.m_pResonators) {
            side.m_pResonators->SetInput(0, &side.m_vWindow[l]);
            side.m_pResonators->Process();
            keepHighest(side.m_vPowers, side.m_pResonators->GetOutput(0));
        }
    }
    m_pProcData.BeginBlock(lFrames, lPosition);
}

// Adds the block to the windows. Answers how many of them are complete, and the sum of their differences.
long CSimilarityAnalyzer::Collect(float& fSum)
{
    fSum = 0.0f;
    const long long llFrom = m_pProcData.m_lPosition;
    if (m_lWindow == 0 || llFrom < 0)
        return 0;
    // Frames beyond the end of the sounds are left out: of a block of 64 at 960 in 1000 frames, 40
    // are added.
    const long lNew = long(std::clamp<long long>(m_llFrames - llFrom, 0, m_pProcData.m_lFrames));
    for (TSide& side : m_aSides)
        std::copy_n(side.m_pSound + llFrom, lNew, &side.m_vWindow[m_lFilled]);
    m_lFilled += lNew;

    const auto distance = [](std::vector<float> const& a, std::vector<float> const& b) {
        return Vec::SumOf<float>(a.size(), [&](size_t i) { return std::abs(a[i] - b[i]); });
    };
    auto& [a, b] = m_aSides;
    long lComplete = 0;
    // A block may complete several windows: with a window of 16, 10 frames waiting and 64 new
    // ones, four are measured and 10 remain.
    for (; m_lFilled >= m_lWindow; ++lComplete) {
        const size_t uWindow = size_t(m_lWindow);
        Measure(a);
        Measure(b);
        float f = distance(a.m_vBands, b.m_vBands) + distance(a.m_vPowers, b.m_vPowers);
        if (m_bPeaks)
            f += std::abs(Vec::MaxValue(a.m_vWindow.data(), uWindow) - Vec::MaxValue(b.m_vWindow.data(), uWindow));
        // The limit applies to each window, so a single extreme one can't outweigh the rest.
        fSum += std::min(f, 1.0f);
        m_lFilled -= m_lWindow;
        for (TSide& side : m_aSides)
            std::copy_n(side.m_vWindow.begin() + m_lWindow, m_lFilled, side.m_vWindow.begin());
    }
    return lComplete;
}

bool CSimilarityAnalyzer::CalcDiff(float& fDifference)
{
    // Without a complete window the result is 0 and false, so Calc then writes a similarity of 1
    // that has no meaning.
    const long lComplete = Collect(fDifference);
    fDifference /= float(std::max(lComplete, 1L));
    return lComplete > 0;
}

bool CSimilarityAnalyzer::Calc(float& fSimilarity)
{
    const bool bComplete = CalcDiff(fSimilarity);
    fSimilarity = 1.0f - fSimilarity;
    return bComplete;
}

float CSimilarityAnalyzer::CalcCompleteDiff()
{
    if (m_llFrames < 1)
        return 1.0f;
    Reset();
    double dSum = 0.0;
    for (long long ll = 0; ll < m_llFrames; ll += GetHopSize()) {
        m_pProcData.BeginBlock(long(std::min<long long>(m_llFrames - ll, GetHopSize())), long(ll));
        float f;
        Collect(f);
        dSum += double(f);
    }
    // Weighs the windows by their length: two with 0.5 each, of 432 frames, make 0.432 in 1000
    // frames.
    return float(std::min(1.0, dSum * double(m_lWindow) / double(m_llFrames)));
}

float CSimilarityAnalyzer::PhaseCancelBuffers() const
{
    // Reads both buffers directly, so neither the window nor earlier blocks matter. Without frames
    // the result is 0.
    const float *pA = m_aSides[0].m_pSound, *pB = m_aSides[1].m_pSound;
    float fLargest = 0.0f;
    for (long long ll = 0; ll < m_llFrames; ++ll)
        fLargest = std::max(fLargest, std::abs(pA[ll] - pB[ll]));
    return fLargest;
}

float CSimilarityAnalyzer::CalcComplete() { return 1.0f - CalcCompleteDiff(); }
bool CSimilarityAnalyzer::PhaseCancelBuffersWithTolerance(float fTolerance) const
{
    return PhaseCancelBuffers() <= fTolerance;
}
}
