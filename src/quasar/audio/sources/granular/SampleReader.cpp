#include "quasar/audio/sources/granular/SampleReader.h"
#include <cstring>

namespace QuasarAudioLib2 {

const ReadingWeights g_ReadingWeights;

// A sinc under a Kaiser window
ReadingWeights::ReadingWeights()
{
    constexpr double kPi = 3.14159265358979323846, kShape = 6.0;
    const auto window = [](double d) { // at -1 to 1
        const double dSquare = 0.25 * kShape * kShape * std::max(1.0 - d * d, 0.0);
        double dSum = 1.0, dTerm = 1.0;
        for (int k = 1; dTerm > 1e-7 * dSum; ++k)
            dSum += dTerm *= dSquare / double(k * k);
        return dSum;
    };
    for (int iRow = 0; iRow <= kPositions; ++iRow) {
        double aPlaces[kFrames], aWindow[kFrames];
        for (int i = 0; i < kFrames; ++i) {
            aPlaces[i] = double(iRow) / double(kPositions) - double(i - kBefore);
            aWindow[i] = window(aPlaces[i] / double(kFrames / 2));
        }
        for (int iSpeed = 0; iSpeed < kSpeeds; ++iSpeed) {
            const double dAngle = kPi * std::exp2(-0.25 * double(iSpeed));
            double aWeights[kFrames], dSum = 0.0;
            for (int i = 0; i < kFrames; ++i) {
                const double d = dAngle * aPlaces[i];
                dSum += aWeights[i] = aWindow[i] * (std::abs(d) < 1e-9 ? 1.0 : std::sin(d) / d);
            }
            // What rounding takes from one weight is given to the next, so that constants stay what they are
            double dExact = 0.0;
            int iGiven = 0;
            for (int i = 0; i < kFrames; ++i) {
                dExact += aWeights[i] / dSum * double(kOne);
                const int iNow = int(std::lrint(dExact));
                m_aaRows[iSpeed][iRow][i] = short(iNow - iGiven);
                iGiven = iNow;
            }
        }
    }
}

void SampleReader::JoinLoop()
{
    constexpr int n = ReadingWeights::kFrames;
    const int iStart = m_Seam.m_iStart, iEnd = m_Seam.m_iEnd;
    if (iEnd - iStart >= n) {
        std::memcpy(m_aJoined, m_pFrames + iEnd - n, n * sizeof(short));
        std::memcpy(m_aJoined + n, m_pFrames + iStart, n * sizeof(short));
        return;
    }
    for (int i = 0, iBack = iEnd, iOn = iStart; i < n; ++i) {
        m_aJoined[n - 1 - i] = m_pFrames[--iBack];
        m_aJoined[n + i] = m_pFrames[iOn++];
        iBack = iBack == iStart ? iEnd : iBack;
        iOn = iOn == iEnd ? iStart : iOn;
    }
}

TFloat8 SampleReader::ReadAtEdge(TInt8 vFrames, TInt8 vRows) const
{
    TInt8 aSums[8];
    for (int k = 0; k < 8; ++k) {
        const int iFrame = vFrames[k];
        const short* const pWeights = m_pWeights[vRows[k]];
        aSums[k] = iFrame < m_iLowest || iFrame > m_iHighest
                       ? WeighAtEdge(iFrame, pWeights)
                       : Weigh(m_pFrames + iFrame - ReadingWeights::kBefore, pWeights);
    }
    return Sums(aSums);
}

TInt8 SampleReader::WeighAtEdge(int iFrame, const short* pWeights) const
{
    constexpr int n = ReadingWeights::kFrames, kBefore = ReadingWeights::kBefore;
    if (m_Seam.m_bBehind && iFrame >= m_Seam.m_iEnd - kBefore - 1)
        return Weigh(m_aJoined + n - kBefore + std::min(iFrame - m_Seam.m_iEnd, kBefore), pWeights);
    if (m_Seam.m_bBefore && iFrame < m_Seam.m_iStart + kBefore)
        return Weigh(m_aJoined + n - kBefore + std::max(iFrame - m_Seam.m_iStart, -kBefore - 1), pWeights);
    short aFrames[n];
    const int iFirst = std::clamp(iFrame, 0, m_iLast) - kBefore;
    for (int i = 0; i < n; ++i)
        aFrames[i] = m_pFrames[std::clamp(iFirst + i, 0, m_iLast)];
    return Weigh(aFrames, pWeights);
}
}
