/*
 * Reads a sample between its frames as weighted sums of the frames around each place. The weights
 * are computed once, when kReadingWeights is constructed, with a table per speed and a row per
 * position between two frames. ReadAtEdge() decides for each lane whether the frames can be read
 * directly, or whether WeighAtEdge() has to supply those beyond the loop's seam or the file's
 * ends.
 */
#include "quasar/audio/sources/granular/SampleReader.h"
#include <complex>
#include <cstring>
#include <vector>

namespace QuasarAudioLib2 {

const ReadingWeights kReadingWeights;

// A sinc under a Kaiser window
ReadingWeights::ReadingWeights()
{
    constexpr int kSide = kFrames / 2 * kPositions; // positions from the middle to the end
    constexpr double kPi = 3.14159265358979323846, kShape = 6.0;
    std::vector<double> vWindow(kSide + 1), vCurve(kSide + 1);
    for (int i = 0; i <= kSide; ++i) {
        // The window is the Bessel function I0, summed as a power series until its terms no longer
        // matter. It needs no normalizing, since each row is scaled by its own sum later.
        const double d = double(i) / double(kSide), dSquare = 0.25 * kShape * kShape * (1.0 - d * d);
        double dTerm = 1.0;
        vWindow[size_t(i)] = 1.0;
        for (int k = 1; dTerm > 1e-7; ++k)
            vWindow[size_t(i)] += dTerm *= dSquare / double(k * k);
    }
    for (int iSpeed = 0; iSpeed < kSpeeds; ++iSpeed) {
        // Each table lowers the cutoff by a quarter octave, so number 4 passes half the band,
        // which suits reading at double speed.
        const double dAngle = kPi * std::exp2(-0.25 * double(iSpeed)) / double(kPositions);
        const std::complex<double> turn = std::polar(1.0, dAngle);
        std::complex<double> z = turn;
        vCurve[0] = vWindow[0];
        for (int i = 1; i <= kSide; ++i, z *= turn)
            vCurve[size_t(i)] = vWindow[size_t(i)] * z.imag() / (dAngle * double(i));

        for (int iRow = 0; iRow <= kPositions; ++iRow) {
            const auto weight = [&](int i) { return vCurve[size_t(std::abs(iRow - (i - kBefore) * kPositions))]; };
            double dSum = 0.0;
            for (int i = 0; i < kFrames; ++i)
                dSum += weight(i);
            // What rounding takes from one weight is given to the next, so that constants stay what they are
            const double dScale = double(kOne) / dSum;
            // Rounds the running sum, not the weights: two of 10.4 give sums of 10 and 21, thus
            // weights of 10 and 11.
            double dExact = 0.0;
            int iGiven = 0;
            for (int i = 0; i < kFrames; ++i) {
                dExact += weight(i) * dScale;
                const int iNow = int(std::lrint(dExact));
                m_aaRows[iSpeed][iRow][i] = short(iNow - iGiven);
                iGiven = iNow;
            }
        }
    }
}

// The loop's last frames and its first ones
void SampleReader::JoinLoop(short* pJoined) const
{
    constexpr int n = ReadingWeights::kFrames;
    const int iStart = m_Seam.m_iStart, iEnd = m_Seam.m_iEnd;
    if (iEnd - iStart >= n) {
        std::memcpy(pJoined, m_pFrames + iEnd - n, n * sizeof(short));
        std::memcpy(pJoined + n, m_pFrames + iStart, n * sizeof(short));
        return;
    }
    // A loop shorter than the weights is repeated as often as needed: A B C continues as A B C A
    // B, and is preceded by B C A B C.
    for (int i = 0, iBack = iEnd, iOn = iStart; i < n; ++i) {
        pJoined[n - 1 - i] = m_pFrames[--iBack];
        pJoined[n + i] = m_pFrames[iOn++];
        iBack = iBack == iStart ? iEnd : iBack;
        iOn = iOn == iEnd ? iStart : iOn;
    }
}

TFloat8 SampleReader::ReadAtEdge(TInt8 vFrames, TInt8 vRows) const
{
    short aJoined[2 * ReadingWeights::kFrames];
    if (m_Seam.m_bBefore || m_Seam.m_bBehind)
        JoinLoop(aJoined);
    TInt8 aSums[8];
    for (int k = 0; k < 8; ++k) {
        const int iFrame = vFrames[k];
        const short* const pWeights = m_pWeights[vRows[k]];
        aSums[k] = iFrame < m_iLowest || iFrame > m_iHighest
                       ? WeighAtEdge(iFrame, pWeights, aJoined)
                       : Weigh(m_pFrames + iFrame - ReadingWeights::kBefore, pWeights);
    }
    return Sums(aSums);
}

TInt8 SampleReader::WeighAtEdge(int iFrame, const short* pWeights, const short* pJoined) const
{
    constexpr int n = ReadingWeights::kFrames, kBefore = ReadingWeights::kBefore;
    // Index n of the joined frames stands for the loop's end and its start alike. The limit on
    // iFrame lets the last window begin at n, so it stays within the 2n values.
    if (m_Seam.m_bBehind && iFrame >= m_Seam.m_iEnd - kBefore - 1)
        return Weigh(pJoined + n - kBefore + std::min(iFrame, m_Seam.m_iEnd + kBefore) - m_Seam.m_iEnd, pWeights);
    if (m_Seam.m_bBefore && iFrame < m_Seam.m_iStart + kBefore)
        return Weigh(pJoined + n - kBefore + std::max(iFrame, m_Seam.m_iStart - kBefore - 1) - m_Seam.m_iStart,
                     pWeights);
    short aFrames[n];
    // Beyond the file its outermost frame is repeated. Limiting iFrame first makes places far
    // outside read like the nearest end.
    const int iFirst = std::clamp(iFrame, 0, m_iLast) - kBefore;
    for (int i = 0; i < n; ++i)
        aFrames[i] = m_pFrames[std::clamp(iFirst + i, 0, m_iLast)];
    return Weigh(aFrames, pWeights);
}
}
