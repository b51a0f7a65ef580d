/*
 * Offers three ways to draw a floor under a spectrum, and a factory that picks one by type. The
 * rank order one repeats a minimum and a maximum filter and needs a work buffer, so it alone takes
 * the size. The other two run along the bins and keep nothing between calls.
 */
#include "analysis/notes/NoiseFloor.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

std::unique_ptr<CNoiseFloorEstimatorBase> CNoiseFloorEstimatorBase::CreateNoiseFloorEstimator(
    ENoiseFloorEstimatorType eType, int iSize)
{
    switch (eType) {
    case kRankOrder: return std::make_unique<CNoiseFloorEstimatorRankOrder>(iSize);
    case kNRSF: return std::make_unique<CNoiseFloorEstimatorNRSF>();
    case kLocalMins: return std::make_unique<CNoiseFloorEstimatorLocalMins>();
    }
    return nullptr;
}

// Running minimum or maximum: for each bin the value that comes first by before(), among iWidth bins around it
template <class F> static void Slide(float const* pIn, float* pOut, int iBins, int iWidth, F&& before)
{
    // Lies before the first window, so the first bin searches its whole window.
    int iBest = -1;
    for (int i = 0; i < iBins; ++i) {
        // An even width reaches one bin further down than up: 2 covers i-1 and i, 3 covers i-1 to
        // i+1.
        const int iFirst = std::max(i - iWidth / 2, 0), iEnd = std::min(i + (iWidth + 1) / 2, iBins);
        // A full search is needed only when the best bin has left the window. Otherwise just the
        // newest bin can beat it.
        if (iBest < iFirst)
            iBest = int(std::min_element(pIn + iFirst, pIn + iEnd, before) - pIn);
        else if (before(pIn[iEnd - 1], pIn[iBest]))
            iBest = iEnd - 1;
        pOut[i] = pIn[iBest];
    }
}

void CNoiseFloorEstimatorRankOrder::OpenSpectrum(float* pSpectrum, int iBins, int iWidth)
{
    // The minimum removes peaks narrower than the window, and the maximum widens again what is
    // left. The order matters: swapped, it would fill valleys instead.
    Slide(pSpectrum, m_Work.data(), iBins, iWidth, std::less<>());
    Slide(m_Work.data(), pSpectrum, iBins, iWidth, std::greater<>());
}

void CNoiseFloorEstimatorRankOrder::EstimateNoiseFloor(float* pOut, float const* pIn, int iBins)
{
    static constexpr int kFewestBins = 24;
    static constexpr float kSmallChange = 0.01f;
    Vec::Copy(pIn, pOut, Vec::TLen(iBins));
    if (iBins < kFewestBins)
        return;
    float fEnergy = Vec::SumSquares(pOut, Vec::TLen(iBins));
    // Each pass works on the result of the one before. With 24 bins only width 2 is tried.
    for (int iWidth = 2; iWidth < iBins / 8; ++iWidth) {
        OpenSpectrum(pOut, iBins, iWidth);
        const float fNew = Vec::SumSquares(pOut, Vec::TLen(iBins));
        // Ends when a pass changes the energy by less than one percent, or when nothing is left.
        if (fNew == 0.0f || std::abs(fNew - fEnergy) < kSmallChange * fNew)
            return;
        fEnergy = fNew;
    }
}

void CNoiseFloorEstimatorNRSF::EstimateNoiseFloor(float* pOut, float const* pIn, int iBins)
{
    static constexpr float kStepLow = 1.125f, kStepHigh = 1.01f; // at the lowest and the highest bin
    const float fSlope = (kStepHigh - kStepLow) / float(iBins);
    float fFloor = pIn[iBins / 4];
    const auto follow = [&](int i) {
        const float fStep = kStepLow + fSlope * float(i);
        // Moves by a factor whatever the distance, so a narrow peak lifts the floor little: near
        // bin 0, a floor of 1 becomes 1.125 or 0.889.
        fFloor = pIn[i] >= fFloor ? fFloor * fStep : fFloor / fStep;
    };
    for (int i = iBins / 4; i >= 0; --i) // finds the level to start from
        follow(i);
    pOut[0] = fFloor;
    for (int i = 1; i < iBins; ++i) {
        follow(i);
        pOut[i] = fFloor;
    }
}

void CNoiseFloorEstimatorLocalMins::EstimateNoiseFloor(float* pOut, float const* pIn, int iBins)
{
    if (iBins < 1)
        return;
    int iLast = 0;
    pOut[0] = pIn[0];
    // If the second bin isn't lower, bin 0 already counts as a valley.
    bool bRising = iBins > 1 && pIn[1] >= pIn[0];
    for (int i = 1; i < iBins - 1; ++i) {
        // Equal neighbours don't end a rise, nor a fall below, so a flat valley counts at its last
        // bin.
        if (bRising)
            bRising = pIn[i] <= pIn[i + 1];
        else if (pIn[i] < pIn[i + 1]) {
            Vec::RampTo(pIn[iLast], pIn[i], pOut + iLast, Vec::TLen(i - iLast + 1));
            iLast = i;
            bRising = true;
        }
    }
    // A fall at the very end makes no valley: 5 1 3 2 gives 5 1 1 1.
    Vec::Fill(pIn[iLast], pOut + iLast, Vec::TLen(iBins - iLast));
}
}
