#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/FFT.h"
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// A peak of one spectrum, or a partial followed through several. Levels are decibels of power.
struct CPartialTrackerPeak
{
    int64_t m_lValidity = 0; // spectra for which it still counts; 0: free
    int64_t m_lBirthPos = 0; // samples
    float m_fFreq = 0.0f, m_fLevel = 0.0f, m_fLevelMax = -1000.0f;
    float m_fPhaseGrad = 0.0f;                   // radians a bin
    float m_fEnergy = 0.0f;                      // share of the spectrum's
    int64_t m_lAge = 0, m_lAgeAtLevelMax = 0;    // spectra
    int64_t m_lRiseCount = 0, m_lPrevIndex = -1; // m_lPrevIndex: in the last spectrum's list
    float m_fLevelAvg = 0.0f, m_fFreqGrad = 0.0f;

    bool IsValid() const { return m_lValidity > 0; }
};

// The peaks of one spectrum. Never grows on its own: when it is full, further peaks are dropped.
class CPartialTrackerHist
{
public:
    void Reserve(long lCount) { m_tPeaks.assign(size_t(lCount), {}), m_lNumPeaks = 0; }
    void Reset() { m_lNumPeaks = 0; }
    bool AddPeak(CPartialTrackerPeak const& peak)
    {
        if (m_lNumPeaks >= long(m_tPeaks.size()))
            return false;
        m_tPeaks[m_lNumPeaks++] = peak;
        return true;
    }
    void UpdatePeaks();           // once a spectrum, before new peaks come
    void SortByFreqAndValidity(); // keeps the valid ones
    static bool ComparePeaksValidityAndFreq(CPartialTrackerPeak const& a, CPartialTrackerPeak const& b)
    {
        return a.IsValid() && (!b.IsValid() || a.m_fFreq < b.m_fFreq);
    }

    CPartialTrackerPeak* begin() { return m_tPeaks.data(); }
    CPartialTrackerPeak* end() { return m_tPeaks.data() + m_lNumPeaks; }
    CPartialTrackerPeak const* begin() const { return m_tPeaks.data(); }
    CPartialTrackerPeak const* end() const { return m_tPeaks.data() + m_lNumPeaks; }
    CPartialTrackerPeak const& operator[](long i) const { return m_tPeaks[i]; }

    std::vector<CPartialTrackerPeak> m_tPeaks;
    long m_lNumPeaks = 0;
};

// The spectrum in which peaks are searched
struct TPeakSpectrum
{
    long m_lNumBins;
    float m_fFreqMin, m_fFreqRes; // Hz
    float const* m_pPower;
    DSPSplitComplex m_tSpectrum;
};

// Finds the peaks of a spectrum, the highest first, and judges which of them are partials
class CSpectralPeakDetector
{
public:
    enum ePeakSelectionMode : long { kPicky, kIntermediate, kLoose };

    CSpectralPeakDetector(long lBins, long lMaxPeaks);

    void SetPeakSelectionMode(ePeakSelectionMode eMode)
    {
        if (eMode >= kPicky && eMode <= kLoose)
            m_eMode = eMode;
    }
    ePeakSelectionMode GetPeakSelectionMode() const { return m_eMode; }

    // pThreshold has one value a bin, in dB. Answers the number of peaks.
    long PeaksFromSpectrum(TPeakSpectrum const& spectrum, float const* pThreshold);
    CPartialTrackerHist const& Peaks() const { return m_Peaks; }
    CPartialTrackerHist& Peaks() { return m_Peaks; }

    float m_fLocalThreshold = -15.0f;  // dB between a peak and the valleys beside it
    float m_fMinEnergy = 0.0001f;      // share of the spectrum's
    float m_fMainLobeBandwidth = 0.0f; // bins; for kPicky only
    float m_fMinFreq = 60.0f;          // Hz; not for kPicky

private:
    struct THill
    {
        long m_lPeakBin, m_lLeftBin, m_lRightBin; // the valleys beside the peak
        float m_fBinFreq, m_fLeftLevel, m_fRightLevel;
    };
    static constexpr long kGroup = 64; // bins whose maximum is kept

    void KeepMaxima(long lFirst, long lEnd);
    long StrongestBin() const;
    THill FindHill(long lBin) const;
    void Flatten(THill const& hill);
    bool IsPartial(THill const& hill, CPartialTrackerPeak& peak) const;
    bool IsNarrow(THill const& hill, float fLevel) const;
    bool HasEnergy(long lFirst, long lLast, CPartialTrackerPeak& peak) const;
    bool HasSteadyPhase(long lFirst, long lLast, long lPeakBin, CPartialTrackerPeak& peak) const;

    ePeakSelectionMode m_eMode = kPicky;
    const long m_lMaxPeaks;
    CPartialTrackerHist m_Peaks;
    CAlignedBuffer<float> m_Work, m_Maxima; // the spectrum without the peaks found; its groups' maxima
    // The current spectrum
    TPeakSpectrum m_Spectrum{};
    float m_fInvEnergy = 0.0f;
};
}
