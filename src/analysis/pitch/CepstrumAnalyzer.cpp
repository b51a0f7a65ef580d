/*
 * Finds a pitch in two ways that share one transform, so each call overwrites the spectrum of the
 * last. Analysis() windows the frame, flattens its logarithmic spectrum, transforms it back into a
 * cepstrum and takes the lag that FindLag() chooses; the caller's frame is overwritten on the way.
 * FFT_Search() looks for the strongest partial instead and leaves the frame as it is. Both need
 * the transform's order to be set.
 */
#include "analysis/pitch/CepstrumAnalyzer.h"
#include "dsp/FastMath.h"
#include <cmath>

inline namespace vxdsp {

void CCepstrumAnalyzer::TickleMemory()
{
    CPitchTrackerBase::TickleMemory();
    m_Transform.TickleMemory();
}

// Turns powers into logarithms. The first m_lRegions groups of loud bins are kept; all others are set to the floor.
void CCepstrumAnalyzer::FlattenSpectrum()
{
    const long lLast = m_Transform.Half();
    float* const p = m_Transform.m_Bins.re;
    float& fHighest = m_Transform.m_Bins.im[0];
    // The highest bin is stored in im[0], not behind the others, so both loops reach it through
    // this.
    const auto at = [&](long k) -> float& { return k < lLast ? p[k] : fHighest; };
    float fLoudest = -1e18f;
    for (long k = 0; k <= lLast; ++k)
        fLoudest = std::max(fLoudest, at(k) = FastLog2(at(k)));
    const float fFloor = fLoudest - m_fCepstrumMargin;
    long lRegions = m_lRegions;
    bool bInside = false, bEnded = false;
    for (long k = 0; k <= lLast; ++k) {
        if (!bEnded && at(k) > fFloor) {
            lRegions -= !bInside;
            bInside = true;
        } else {
            // A region is counted when it begins, so the last one allowed is kept whole; the first
            // quiet bin behind it ends the search, and all later bins go to the floor.
            bEnded = bEnded || lRegions <= 0;
            bInside = false;
            at(k) = fFloor;
        }
    }
}

long CCepstrumAnalyzer::FindLag(float const* q, long lLags) const
{
    struct TPeak
    {
        float m_fValue = 0.0f;
        long m_lLag = 0;
    };
    constexpr long kMaxCandidates = 16;
    TPeak aCandidates[kMaxCandidates], before, at;
    long lCandidates = 0;
    const auto consider = [&](TPeak next) { // keeps peaks that are higher than the peaks beside them
        // A peak is judged only once its successor is known, so the empty one after the loop
        // settles the last. Peaks of 1, 3, 2 and 5 leave 3 and 5.
        if (at.m_fValue > 0.0f && at.m_fValue > before.m_fValue && at.m_fValue > next.m_fValue &&
            lCandidates < kMaxCandidates)
            aCandidates[lCandidates++] = at;
        before = at;
        at = next;
    };
    // The last step reads q[lLags], so the array must be longer than lLags.
    for (long j = 2; j < lLags; ++j)
        if (q[j - 1] < q[j] && q[j] > q[j + 1])
            consider({ q[j], j });
    consider({});
    if (lCandidates == 0)
        return 0;
    TPeak const *const pFirst = aCandidates, *const pEnd = pFirst + lCandidates;
    TPeak const* const pBest =
        std::max_element(pFirst, pEnd, [](TPeak const& a, TPeak const& b) { return a.m_fValue < b.m_fValue; });
    // If another candidate is nearly as strong as the best, there is only a pitch if any of them is an octave from it
    if (lCandidates < 4 || pBest == pFirst)
        return pBest->m_lLag;
    float fRival = 0.0f;
    bool bOctave = false;
    for (TPeak const* p = pFirst; p < pEnd; ++p) {
        if (p != pBest)
            fRival = std::max(fRival, p->m_fValue / pBest->m_fValue);
        // With the best of four candidates at lag 200, a rival of 0.8 at lag 140 gives a ratio of
        // 1.43 and thus no pitch, unless another candidate lies near 100 or 400.
        const float fRatio = float(pBest->m_lLag) / float(p->m_lLag);
        bOctave = bOctave || (fRatio > 0.4f && fRatio < 0.6f) || (fRatio > 1.7f && fRatio < 2.3f);
    }
    return fRival > 0.7f && !bOctave ? 0 : pBest->m_lLag;
}

int CCepstrumAnalyzer::Analysis(float& fFrequency, float* pFrame, long long)
{
    const long n = FrameLength();
    if (n < 8)
        return 1;
    Vec::Mul(pFrame, m_Window.data(), pFrame, Vec::TLen(n));
    m_Transform.Forward(pFrame, n);
    m_Transform.MakePowers();
    FlattenSpectrum();
    m_Transform.Inverse(pFrame, n);
    const long lLag = FindLag(pFrame, n / 2);
    if (lLag == 0)
        return 1;
    const float f = 1.0f / (float(lLag) + ParabolaTop(pFrame[lLag - 1], pFrame[lLag], pFrame[lLag + 1]));
    if (!(f >= m_fMinFrequency && f <= m_fMaxFrequency))
        return 1;
    fFrequency = f;
    return 0;
}

bool CCepstrumAnalyzer::FFT_Search(float& fFrequency, float const* pFrame, bool bCountHarmonics, float fLow,
                                   float fHigh)
{
    const long n = FrameLength(), lLast = n / 2 - 1;
    const float fFrames = float(n);
    fFrequency = 1.0f / fFrames;
    const long lFrom = fLow < 0.0f ? 1 : std::clamp(long(fFrames * fLow + 0.5f), 1L, lLast);
    // At 48 kHz and 8192 frames, 500 Hz is bin 85. The search below stops before lTo itself.
    const long lTo =
        std::min(fHigh < 0.0f ? long(500.0f * fFrames / m_pProcData.m_fFs) : long(fFrames * fHigh + 0.5f), lLast);
    if (lFrom >= lTo)
        return true;
    m_Transform.Forward(pFrame, n);
    m_Transform.MakePowers();
    float const* const p = m_Transform.m_Bins.re;
    const long lBest = lFrom + long(Vec::MaxIndex(p + lFrom, Vec::TLen(lTo - lFrom)));
    if (lBest == lFrom || !(p[lBest] > 0.0f)) // the flank of a partial below the range
        return true;
    const float fBin = float(lBest) + ParabolaTop(p[lBest - 1], p[lBest], p[lBest + 1]);
    long lHarmonic = 1;
    bool bRises = false;
    for (long j = lFrom + 1; bCountHarmonics && j < long(fBin); ++j) {
        // Each change from rising to falling is a peak below the strongest. Peaks at bins 20 and
        // 40 under one at 60 make that the third harmonic, so the fundamental is bin 20. The loop
        // ends before the strongest peak could count itself.
        const bool b = p[j + 1] > p[j - 1];
        lHarmonic += bRises && !b;
        bRises = b;
    }
    if (fBin / float(lHarmonic) < 1.0f)
        return true;
    fFrequency = fBin / float(lHarmonic) / fFrames;
    return false;
}
}
