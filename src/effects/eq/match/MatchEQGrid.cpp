/*
 * Lays out a logarithmic frequency grid and brings the linear bins of a transform onto it. The
 * constructor fixes the points, and FromBins() works with any ascending list of frequencies.
 */
#include "effects/eq/match/MatchEQGrid.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static long CountUpTo(float fHz, float fMinHz, long lPerDecade)
{
    // The 2 stands for 0 Hz and for fMinHz itself. From 20 Hz to 24 kHz at 100 per decade,
    // floor(307.9) + 2 = 309 points, the last at about 23.5 kHz.
    return long(std::floor(std::log10(fHz / fMinHz) * float(lPerDecade))) + 2;
}

CMatchEQGrid::CMatchEQGrid(float fFs, float fMinHz, long lPerDecade)
    : m_vHz(size_t(CountUpTo(0.5f * fFs, fMinHz, lPerDecade))),
      m_lUpTo20k(std::min(CountUpTo(20000.0f, fMinHz, lPerDecade), Count())),
      m_fPerSemitone(float(lPerDecade) * 0.025085852f) // log10(2) / 12, slightly rounded
{
    for (size_t i = 1; i < m_vHz.size(); ++i)
        m_vHz[i] = float(double(fMinHz) * std::pow(10.0, double(i - 1) / double(lPerDecade)));
}

long CMatchEQGrid::IndexAt(float fHz) const
{
    return std::lower_bound(m_vHz.begin(), m_vHz.end(), fHz) - m_vHz.begin();
}

long CMatchEQGrid::OrderForResolution(float fFs, float fHz) { return long(std::ceil(std::log2(fFs / fHz))); }

void CMatchEQGrid::FromBins(float const* pBins, long lOrder, float fFs, float const* pHz, float* pOut, long lCount)
{
    const long lTop = 1L << lOrder >> 1;
    const float fPerHz = float(2 * lTop) / fFs;
    const auto Bin = [&](long i) { return i < lCount ? std::min(fPerHz * pHz[i], float(lTop)) : float(lTop); };
    long lStart = long(Bin(0)); // the first bin that no point has taken yet
    for (long i = 0; i < lCount; ++i) {
        const float fHere = Bin(i);
        const long lHere = long(fHere), lMiddle = long((fHere + Bin(i + 1)) * 0.5f + 0.5f);
        // With fewer than two free bins up to here and up to the middle to the next point, the
        // grid is denser and bins are interpolated.
        if (lMiddle - lStart < 2 && lHere - lStart < 2) {
            const float fNext = pBins[std::min(lHere + 1, lTop)];
            pOut[i] = pBins[lHere] + (fHere - float(lHere)) * (fNext - pBins[lHere]);
            lStart = lHere + 1;
            continue;
        }
        // Takes at least one bin if any are left. The next point starts at lEnd, so no peak is
        // skipped.
        const long lEnd = std::min(std::max(lMiddle, lStart + 1), lTop + 1);
        pOut[i] = lStart < lEnd ? *std::max_element(pBins + lStart, pBins + lEnd) : pBins[lTop];
        lStart = lEnd;
    }
}
}
