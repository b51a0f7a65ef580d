/*
 * Picks the highest peaks out of one power spectrum, one after another. PeaksFromSpectrum works on
 * a copy of the power in m_Work: it takes the strongest bin, refines it between bins, lets
 * IsPartial judge the hill around it and then flattens that hill, so that the next round meets the
 * next highest one. m_Maxima speeds up this search and has to follow every change of m_Work.
 * Accepted peaks go into a list that can age, sort and trim itself.
 */
#include "analysis/notes/SpectralPeaks.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A peak whose validity runs out here keeps its ages until the next call, which is the one that
// clears them.
void CPartialTrackerHist::UpdatePeaks()
{
    for (CPartialTrackerPeak& peak : *this)
        if (peak.IsValid())
            --peak.m_lValidity;
        else
            peak.m_lAge = peak.m_lAgeAtLevelMax = 0;
}

void CPartialTrackerHist::SortByFreqAndValidity()
{
    std::sort(begin(), end(), ComparePeaksValidityAndFreq);
    m_lNumPeaks = std::find_if(begin(), end(), [](auto const& peak) { return !peak.IsValid(); }) - begin();
}

CSpectralPeakDetector::CSpectralPeakDetector(long lBins, long lMaxPeaks)
    : m_lMaxPeaks(lMaxPeaks), m_Work(size_t(lBins)), m_Maxima(size_t(lBins / kGroup + 1))
{
    m_Peaks.Reserve(lMaxPeaks);
}

void CSpectralPeakDetector::KeepMaxima(long lFirst, long lEnd)
{
    // Starts where the group holding lFirst begins, since a maximum can only be renewed from its
    // whole group: for bins 70 to 129 the groups at 64 and 128 are scanned again.
    for (long l = lFirst / kGroup * kGroup; l < lEnd; l += kGroup)
        m_Maxima[l / kGroup] = Vec::MaxValue(m_Work.data() + l, Vec::TLen(std::min(kGroup, m_Spectrum.m_lNumBins - l)));
}

// The index of the first maximum; quicker than a search that also compares indices
static long IndexOfMaximum(float const* p, long lCount)
{
    // The last value isn't compared: if no earlier one matches, the result is its index, so it
    // stays in range.
    return std::find(p, p + lCount - 1, Vec::MaxValue(p, Vec::TLen(lCount))) - p;
}

long CSpectralPeakDetector::StrongestBin() const
{
    const long lBins = m_Spectrum.m_lNumBins;
    const long lGroup = kGroup * IndexOfMaximum(m_Maxima.data(), (lBins + kGroup - 1) / kGroup);
    return lGroup + IndexOfMaximum(m_Work.data() + lGroup, std::min(kGroup, lBins - lGroup));
}

CSpectralPeakDetector::THill CSpectralPeakDetector::FindHill(long lBin) const
{
    long lLeft = lBin, lRight = lBin;
    while (lLeft > 0 && m_Work[lLeft - 1] <= m_Work[lLeft])
        --lLeft;
    while (lRight < m_Spectrum.m_lNumBins - 1 && m_Work[lRight + 1] <= m_Work[lRight])
        ++lRight;
    return { lBin,
             lLeft,
             lRight,
             m_Spectrum.m_fFreqMin + float(lBin) * m_Spectrum.m_fFreqRes,
             FastPowerToDb(m_Work[lLeft]),
             FastPowerToDb(m_Work[lRight]) };
}

// Takes a hill out, so that the next highest one can be found
void CSpectralPeakDetector::Flatten(THill const& hill)
{
    const long lFirst = hill.m_lLeftBin, lEnd = hill.m_lRightBin;
    const float fFrom = m_Work[lFirst], fTo = m_Work[lEnd];
    if (lEnd - lFirst > 1)
        Vec::RampTo(fFrom, fTo, m_Work.data() + lFirst, Vec::TLen(lEnd - lFirst));
    else
        m_Work[lFirst] = fTo;
    KeepMaxima(lFirst, lEnd);
}

long CSpectralPeakDetector::PeaksFromSpectrum(TPeakSpectrum const& spectrum, float const* pThreshold)
{
    static constexpr float kSilence = -96.0f;
    static constexpr long kMaxFailures = 10;
    const long lBins = spectrum.m_lNumBins;
    m_Peaks.Reset();
    if (!pThreshold || lBins < 3)
        return 0;
    m_Spectrum = spectrum;
    Vec::Copy(spectrum.m_pPower, m_Work.data(), Vec::TLen(lBins));
    if (FastPowerToDb(Vec::MaxValue(m_Work.data(), Vec::TLen(lBins))) < kSilence)
        return 0;
    // Bin 0 is cleared after the silence test but before the sum and the group maxima, so a
    // constant offset can't be picked and doesn't count as energy.
    if (spectrum.m_fFreqMin == 0.0f)
        m_Work[0] = 0.0f;
    m_fInvEnergy = 1.0f / std::max(Vec::Sum(m_Work.data(), Vec::TLen(lBins)), 1e-30f);
    KeepMaxima(0, lBins);

    long lFound = 0, lFailures = 0;
    for (long lTry = 0; lTry < 2 * m_lMaxPeaks - 1 && lFound < m_lMaxPeaks && lFailures < kMaxFailures; ++lTry) {
        const long i = StrongestBin();
        if (i <= 0 || i >= lBins - 1)
            break;
        // A parabola through the three highest bins
        const float fLeft = FastPowerToDb(m_Work[i - 1]), fMiddle = FastPowerToDb(m_Work[i]),
                    fRight = FastPowerToDb(m_Work[i + 1]);
        // With -10, -4 and -6 dB the slope is 2 and the bend -4; the top lies 0.25 bins to the
        // right, at -3.75 dB.
        const float fSlope = 0.5f * (fRight - fLeft), fBend = 0.5f * (fLeft + fRight) - fMiddle;
        const float fShift = fBend != 0.0f ? -0.5f * fSlope / fBend : 0.0f;
        CPartialTrackerPeak peak;
        peak.m_lValidity = 1;
        peak.m_fLevel = fMiddle + fShift * (fSlope + fShift * fBend);
        peak.m_fLevelMax = std::max(peak.m_fLevel, -1000.0f);
        peak.m_fFreq = spectrum.m_fFreqMin + (float(i) + fShift) * spectrum.m_fFreqRes;

        const THill hill = FindHill(i);
        if (peak.m_fLevel <= pThreshold[i])
            ++lFailures;
        else {
            lFailures = 0;
            if (IsPartial(hill, peak) && m_Peaks.AddPeak(peak))
                ++lFound;
        }
        // Done for refused peaks too, or StrongestBin would return the same bin again. It has to
        // follow IsPartial, which reads the hill from m_Work.
        Flatten(hill);
    }
    return lFound;
}

bool CSpectralPeakDetector::IsPartial(THill const& hill, CPartialTrackerPeak& peak) const
{
    // m_fLocalThreshold is negative by default, so subtracting it raises the bar: at -15, valleys
    // of -50 and -42 dB call for a peak of at least -27 dB.
    const bool bStandsOut = peak.m_fLevel >= hill.m_fLeftLevel - m_fLocalThreshold &&
                            peak.m_fLevel >= hill.m_fRightLevel - m_fLocalThreshold;
    if (!bStandsOut)
        return false;
    // The two milder modes judge the whole hill; kPicky, below, takes just the bins within a main
    // lobe's reach of the peak. HasEnergy and HasSteadyPhase also fill in the peak, so with kLoose
    // its phase gradient stays 0.
    if (m_eMode != kPicky)
        return hill.m_fBinFreq >= m_fMinFreq && hill.m_lRightBin - hill.m_lLeftBin >= 3 &&
               HasEnergy(hill.m_lLeftBin, hill.m_lRightBin, peak) &&
               (m_eMode == kLoose || HasSteadyPhase(hill.m_lLeftBin, hill.m_lRightBin, hill.m_lPeakBin, peak));

    const float fBin = (peak.m_fFreq - m_Spectrum.m_fFreqMin) / m_Spectrum.m_fFreqRes;
    const long lReach = long(m_fMainLobeBandwidth + 0.5f);
    const long lFirst = std::max(hill.m_lLeftBin, hill.m_lPeakBin - lReach),
               lLast = std::min(hill.m_lRightBin, hill.m_lPeakBin + lReach);
    return fBin >= 5.0f && fBin <= float(m_Spectrum.m_lNumBins - 5) && IsNarrow(hill, peak.m_fLevel) &&
           HasEnergy(lFirst, lLast, peak) && HasSteadyPhase(lFirst, lLast, hill.m_lPeakBin, peak);
}

// Whether the peak's width at -6 dB is less than twice that of the window's main lobe
bool CSpectralPeakDetector::IsNarrow(THill const& hill, float fLevel) const
{
    const float fQuarter = 0.25f * FastGainFromDb(2.0f * fLevel);
    const long lLast = m_Spectrum.m_lNumBins - 1;
    const auto edge = [&](long lStep, long lEnd) {
        for (long l = hill.m_lPeakBin + lStep; l != lEnd; l += lStep) {
            // A rise before the power has fallen to a quarter means there is no edge: the
            // spectrum's end is taken instead, which widens the result.
            if (m_Work[l] > m_Work[l - lStep])
                return lStep < 0 ? 0L : lLast;
            if (m_Work[l] < fQuarter)
                return l;
        }
        return lStep < 0 ? 0L : lLast;
    };
    // For a peak at bin 1 the leftward walk starts at bin 0, so its end must be 0 as well, or it
    // would run out of the buffer.
    return float(edge(1, lLast) - edge(-1, std::min(1L, hill.m_lPeakBin - 1))) < 2.0f * m_fMainLobeBandwidth;
}

bool CSpectralPeakDetector::HasEnergy(long lFirst, long lLast, CPartialTrackerPeak& peak) const
{
    // Hills flattened earlier count with their flattened values, while m_fInvEnergy stems from the
    // spectrum before any was taken out.
    peak.m_fEnergy = m_fInvEnergy * Vec::Sum(m_Work.data() + lFirst, Vec::TLen(lLast - lFirst + 1));
    return peak.m_fEnergy >= m_fMinEnergy;
}

// Whether the phase steps from bin to bin hardly differ around the peak, as for a single sine
bool CSpectralPeakDetector::HasSteadyPhase(long lFirst, long lLast, long lPeakBin, CPartialTrackerPeak& peak) const
{
    static constexpr float kMaxSpread = 0.2f; // radians
    const float *re = m_Spectrum.m_tSpectrum.re, *im = m_Spectrum.m_tSpectrum.im;
    float fSum = 0.0f, fMin = 10.0f, fMax = -10.0f;
    long lSteps = 0;
    for (long j = std::max(lFirst + 1, lPeakBin - 1); j <= std::min(lLast, lPeakBin + 1); ++j, ++lSteps) {
        // The angle of this bin times the conjugate of the one before, which is their phase
        // difference within plus or minus pi.
        const float fStep = std::atan2(im[j] * re[j - 1] - re[j] * im[j - 1], re[j] * re[j - 1] + im[j] * im[j - 1]);
        fSum += fStep;
        fMin = std::min(fMin, fStep);
        fMax = std::max(fMax, fStep);
    }
    peak.m_fPhaseGrad = lSteps ? fSum / float(lSteps) : 0.0f;
    return fMax - fMin < kMaxSpread;
}
}
