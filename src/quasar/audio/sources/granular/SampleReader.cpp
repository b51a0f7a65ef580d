#include "quasar/audio/sources/granular/SampleReader.h"
#include <cmath>

namespace QuasarAudioLib2 {

const ReadingWeights g_ReadingWeights;

// A sinc under a Kaiser window
ReadingWeights::ReadingWeights()
{
    constexpr double kPi = 3.14159265358979323846, kShape = 6.0;
    const auto bessel = [](double dSquare) { // I0, of the square of half its argument
        double dSum = 1.0, dTerm = 1.0;
        for (int k = 1; k < 20; ++k)
            dSum += dTerm *= dSquare / double(k * k);
        return dSum;
    };
    for (int iRow = 0; iRow <= kPositions; ++iRow) {
        const double dPlace = double(iRow) / double(kPositions), dSine = std::sin(kPi * dPlace) / kPi;
        double aWeights[kFrames], dSum = 0.0;
        for (int i = 0; i < kFrames; ++i) {
            const double d = dPlace - double(i - kBefore), dSide = d / double(kFrames / 2);
            const double dSinc = std::abs(d) < 1e-9 ? 1.0 : ((i - kBefore) % 2 == 0 ? dSine : -dSine) / d;
            aWeights[i] = dSinc * bessel(0.25 * kShape * kShape * std::max(1.0 - dSide * dSide, 0.0));
            dSum += aWeights[i];
        }
        // What rounding takes from one weight is given to the next, so that constants stay what they are
        double dExact = 0.0;
        int iGiven = 0;
        for (int i = 0; i < kFrames; ++i) {
            dExact += aWeights[i] / dSum * double(kOne);
            const int iNow = int(std::lrint(dExact));
            m_aRows[iRow][i] = short(iNow - iGiven);
            iGiven = iNow;
        }
    }
}

TInt8 SampleReader::WeighAtEdge(int iFrame, int iRow) const
{
    short aFrames[ReadingWeights::kFrames];
    const int iLength = m_Seam.m_iEnd - m_Seam.m_iStart;
    const int iFirst = std::clamp(iFrame, 0, m_iLast) - ReadingWeights::kBefore;
    for (int i = 0; i < ReadingWeights::kFrames; ++i) {
        int iFrom = iFirst + i;
        if (m_Seam.m_bBehind && iFrom >= m_Seam.m_iEnd)
            iFrom = m_Seam.m_iStart + (iFrom - m_Seam.m_iEnd) % iLength;
        else if (m_Seam.m_bBefore && iFrom < m_Seam.m_iStart)
            iFrom = m_Seam.m_iEnd - 1 - (m_Seam.m_iStart - 1 - iFrom) % iLength;
        aFrames[i] = m_pFrames[std::clamp(iFrom, 0, m_iLast)];
    }
    return Weigh(aFrames, iRow);
}
}
