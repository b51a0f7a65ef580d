/*
 * Turns a sound into magnitude spectra and finds the two positions from which on they are most
 * alike. The constructor computes the magnitudes in parallel tasks; Select then reduces them to
 * weighted rows of the stronger bins and notes the energy of each spectrum. Score, Strength and
 * Search work on these rows and energies, so Select must come first, and its range bounds what
 * they can compare. Several tasks may call fnStop at the same time.
 */
#include "analysis/services/LoopSpectra.h"
#include "dsp/spectral/LibFFT.h"
#include "platform/TaskQueue.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <mutex>
#include <tuple>

inline namespace vxdsp {

// 10240 frames with a window of 2048 and a hop of 512 give 16 spectra of 1024 bins. A sound
// shorter than the window gives none.
CLoopSpectra::CLoopSpectra(const float* pSound, long lStride, long lFrames, long lWindow, long lHop,
                           TStop const& fnStop)
    : m_lFrames(lHop > 0 && lWindow > 1 ? std::max((lFrames - lWindow) / lHop, 0L) : 0),
      m_lBins(std::max(lWindow / 2, 0L)), m_vMagnitudes(size_t(m_lFrames * m_lBins))
{
    static constexpr long kFramesPerTask = 64;
    if (m_lFrames == 0)
        return;
    auto vWindow = std::vector<float>(size_t(lWindow));
    Vec::Hann(vWindow.data(), vWindow.size(), true);
    // A window of 2048 gives order 11; 3000 gives order 12, an FFT of 4096.
    const unsigned uOrder = unsigned(std::bit_width(size_t(lWindow - 1))); // shorter windows are padded with zeros
    std::atomic<bool> bStopped{ false };
    TaskGroup group;
    // Each task writes only the rows of its own frames, so m_vMagnitudes needs no lock.
    for (long lFirst = 0; lFirst < m_lFrames; lFirst += kFramesPerTask)
        group.Async(TaskQueue::Global(TaskQueue::Priority::Low), [&, lFirst] {
            CLibFFT fft(uOrder);
            std::vector<float> vReal(size_t(1) << uOrder), vImaginary(vReal.size());
            const DSPSplitComplex data{ vReal.data(), vImaginary.data() };
            for (long f = lFirst; f < std::min(lFirst + kFramesPerTask, m_lFrames); ++f) {
                if (bStopped || (fnStop && f % 16 == 0 && fnStop(-1.0f))) {
                    bStopped = true;
                    return;
                }
                // The FFT works in place, so the last spectrum must go, and what the window
                // doesn't fill has to be zero.
                std::fill(vReal.begin(), vReal.end(), 0.0f);
                std::fill(vImaginary.begin(), vImaginary.end(), 0.0f);
                for (long i = 0; i < lWindow; ++i) // even samples are the real parts
                    (i & 1 ? vImaginary : vReal)[i / 2] = pSound[(f * lHop + i) * lStride] * vWindow[i];
                fft.FwdFFT_R_IP(&data);
                float* const pRow = &m_vMagnitudes[f * m_lBins];
                // The FFT keeps it beside bin 0, whose magnitude would otherwise contain it.
                vImaginary[0] = 0.0f; // the highest bin, which isn't compared
                for (long k = 0; k < m_lBins; ++k)
                    pRow[k] = 0.5f * std::sqrt(vReal[k] * vReal[k] + vImaginary[k] * vImaginary[k]);
            }
        });
    // The tasks hold references to locals, so they must end before this returns.
    group.Wait();
    m_bComplete = !bStopped;
}

void CLoopSpectra::Select(long lFirst, long lEnd, long lLowBin, long lHighBin, EBins eBins)
{
    lFirst = std::clamp(lFirst, 0L, m_lFrames);
    lEnd = std::clamp(lEnd, lFirst, m_lFrames);
    lLowBin = std::clamp(lLowBin, 0L, m_lBins);
    lHighBin = std::clamp(lHighBin, lLowBin, m_lBins);
    const size_t uBand = size_t(lHighBin - lLowBin);
    std::vector<double> vMeans(uBand);
    for (long f = lFirst; f < lEnd; ++f)
        for (size_t b = 0; b < uBand; ++b)
            vMeans[b] += double(m_vMagnitudes[size_t(f * m_lBins + lLowBin) + b]) / double(lEnd - lFirst);

    m_dAverage = Vec::Mean(vMeans.data(), uBand);
    std::vector<size_t> vSelected;
    for (size_t b = 0; b < uBand; ++b)
        if (vMeans[b] >= m_dAverage && vMeans[b] > 0.0)
            vSelected.push_back(b);
    // Of 11 chosen bins, kFours keeps the lowest 8, while kAllBins makes 12 columns, the last of
    // them zero. Of 3 bins, kFours keeps none, and Search then finds no loop.
    const size_t uFours = vSelected.size() / 4 * 4;
    m_lSelected = long(eBins == kAllBins ? uFours + 4 : eBins == kFours ? uFours : std::max<size_t>(uFours, 4));
    vSelected.resize(std::min(vSelected.size(), size_t(m_lSelected)));
    m_vRows.assign(size_t(m_lFrames * m_lSelected), 0.0f);
    m_vEnergies.assign(size_t(m_lFrames), 0.0);
    // Rows outside the range stay zero. Bins with a higher mean weigh more in the rows, while the
    // energy is the plain sum of the whole band.
    for (long f = lFirst; f < lEnd; ++f) {
        const float* const pBins = &m_vMagnitudes[f * m_lBins + lLowBin];
        m_vEnergies[f] = double(Vec::Sum(pBins, uBand));
        for (size_t j = 0; j < vSelected.size(); ++j)
            m_vRows[size_t(f * m_lSelected) + j] = float(vMeans[vSelected[j]]) * pBins[vSelected[j]];
    }
}

float CLoopSpectra::RowDifference(long a, long b) const
{
    const float *pA = &m_vRows[a * m_lSelected], *pB = &m_vRows[b * m_lSelected];
    return Vec::SumOf<float>((unsigned long)m_lSelected, [=](size_t k) { return std::abs(pA[k] - pB[k]); });
}

float CLoopSpectra::Strength(long lFrame) const
{
    return Vec::Sum(m_vRows.data() + lFrame * m_lSelected, (unsigned long)m_lSelected);
}

// Equal scores go to the earlier start, then to the earlier end, so the order in which tasks
// finish doesn't decide between them.
bool CLoopSpectra::TPair::operator<(TPair const& other) const
{
    return std::tie(m_dScore, m_lStart, m_lEnd) < std::tie(other.m_dScore, other.m_lStart, other.m_lEnd);
}

// The mean difference per row and column, relative to the energy of the first two spectra: a sum
// of 32 over 2 rows of 8 columns is 2, and energies of 3 and 5 make it 0.25.
double CLoopSpectra::Score(long lStart, long lEnd, long lRows) const
{
    if (m_lSelected == 0 || lRows < 1)
        return 0.0;
    double dSum = 0.0;
    for (long r = 0; r < lRows; ++r)
        dSum += double(RowDifference(lStart + r, lEnd + r));
    return dSum / double(lRows * m_lSelected) / (m_vEnergies[lStart] + m_vEnergies[lEnd]);
}

// Pairs at the same distance compare the same rows, each pair a different stretch of them: with running sums each score
// is one difference
CLoopSpectra::TPair CLoopSpectra::Search(TRange starts, TRange ends, long lLeastDistance,
                                         std::function<long(long, long)> const& fnRows, TStop const& fnStop) const
{
    static constexpr long kDistancesPerTask = 8;
    TPair best;
    if (m_lSelected == 0)
        return best;
    std::mutex mutex;
    std::atomic<bool> bStopped{ false };
    std::atomic<long> lDone{ 0 };
    TaskGroup group;
    for (long lFirst = std::max(lLeastDistance, 0L); lFirst < m_lFrames; lFirst += kDistancesPerTask)
        group.Async(TaskQueue::Global(TaskQueue::Priority::Low), [&, lFirst] {
            std::vector<double> vSums(size_t(m_lFrames + 1));
            TPair mine;
            for (long d = lFirst; d < std::min(lFirst + kDistancesPerTask, m_lFrames); ++d) {
                if (bStopped || (fnStop && fnStop(float(lDone) / float(m_lFrames)))) {
                    bStopped = true;
                    return;
                }
                ++lDone;
                const long lRows = m_lFrames - d;
                // Differences of 1, 2 and 3 give the sums 0, 1, 3 and 6; the last two rows alone
                // are then 6 - 1 = 5.
                for (long a = 0; a < lRows; ++a)
                    vSums[a + 1] = vSums[a] + double(RowDifference(a, a + d));
                const auto consider = [&](long lStart, long lEnd, long lLower) {
                    if (!starts.Contains(lStart) || !ends.Contains(lEnd))
                        return;
                    // With 100 spectra, a distance of 10 and lLower at 85, only 5 pairs of rows
                    // are left.
                    const long n = std::min(fnRows(lStart, lEnd), lRows - lLower);
                    if (n < 1)
                        return;
                    const double dScore = (vSums[lLower + n] - vSums[lLower]) / double(n * m_lSelected) /
                                          (m_vEnergies[lStart] + m_vEnergies[lEnd]);
                    if (std::isfinite(dScore)) // silence is alike everywhere, but no loop
                        mine = std::min(mine, TPair{ dScore, lStart, lEnd });
                };
                // The difference is the same in both directions, so the sums serve loops whose end
                // lies before the start, too; fnRows may rule these out.
                for (long a = 0; a < lRows; ++a) {
                    consider(a, a + d, a);
                    consider(a + d, a, a);
                }
            }
            // Tasks share only the final result, so one lock per task is enough.
            const std::lock_guard lock(mutex);
            best = std::min(best, mine);
        });
    group.Wait();
    return best;
}
}
