#pragma once
#include "analysis/notes/PartialThreshold.h"
#include "analysis/notes/SpectralPeaks.h"
#include <vector>

inline namespace vxdsp {

struct TPartialTrackerSettings
{
    long m_lMaxPartials = -1;  // in a spectrum; -1: no limit
    bool m_bHistory = false;   // the lists of the last spectra are kept
    long m_lHistoryLength = 2; // spectra
    long m_lDecimation = 1;    // sample rate of the positions divided by that of the input
};

// Follows the partials of up to 16 channels from spectrum to spectrum. Takes blocks of any length; callers that need
// every spectrum use ProcessToNextSpectrum.
class CPartialTracker : public CGen
{
public:
    using ePeakSelectionMode = CSpectralPeakDetector::ePeakSelectionMode;

    CPartialTracker(CProcData& procData, long lChannels, CTimeToFreqSetup const& setup,
                    TPartialTrackerSettings const& settings);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override { m_TimeToFreq.SetInput(lChannel, pBuffer); }
    void Reset() override;
    void Process() override;

    // Takes the block's frames from an offset on, up to the next spectrum or the end; answers how many
    long ProcessToNextSpectrum(long lOffset);
    bool GetHasNewData() const { return m_bNewData; } // a spectrum was analysed in the last call

    void SetMinEnergyPercentage(float fPercent);
    void SetMinFreq(float fHz);
    void SetMaxPeakFreq(float fHz);
    void SetPeakSelectionMode(ePeakSelectionMode eMode);
    void SetLocalThreshold(float fDB); // below 0: how far peaks stand above the valleys beside them
    void SetMainLobeBandwidth(float fBins);
    void SetGlobalThreshold(float fDB);
    void SetUseAbsoluteThresh(bool bOn);
    void SetUseFreqDepThreshold(bool bOn, float fLastBinDB);
    void SetUseNoiseFloor(bool bOn);
    void PollBestThresholdAlgo(float fSeconds); // chooses the threshold after listening for so long
    void SetAvgAmntPercentage(float fPercent);  // how slowly average levels move, in history mode
    void SetPeakMinAgeFrames(long lFrames) { m_lMinAge = lFrames; }
    void SetSecondChanceFrames(long lFrames) { m_lSecondChance = lFrames; }
    void SetSecondChanceTime(float fMilliseconds);

    float GetGlobalThreshold_dB() const { return m_vChannels[0].m_Threshold.GetGlobalThreshold(); }
    float GetLocalThreshold_dB() const { return m_vChannels[0].m_Detector.m_fLocalThreshold; }
    long GetPeakMinAgeFrames() const { return m_lMinAge; }
    long GetSecondChanceFrames() const { return m_lSecondChance; }
    long GetHopSize() const { return m_TimeToFreq.GetHop(); }
    long GetMaxSpectrumSize() const { return m_TimeToFreq.GetNumBins(); }
    long GetHopPos() const { return m_lHopPos; }                // where the newest hop of the latest spectrum begins
    long GetCurrentSamplePos() const { return m_lSpectrumPos; } // the start of partials that are new in it

    // The current partials; null, or the value behind each line, if there is no such channel or partial
    CPartialTrackerHist* GetCurrentPeaks(long lChannel);
    float GetPeakFreq(long lChannel, long lIndex) const;     // -1
    float GetPeakLevel(long lChannel, long lIndex) const;    // -1000
    float GetPeakLevelMax(long lChannel, long lIndex) const; // -1000
    // Write the indices of at most lMax partials; GetPeaks_FreqOrdered may answer more. Energies in percent, ages in
    // milliseconds; fMaxAge limits how long a partial has been rising. In history mode rises aren't counted.
    long GetStrongestPeaks(long lChannel, long lMax, long* pIndices, float fMinAge) const; // only among the first lMax
    long GetRisingPeaks(long lChannel, long lMax, long* pIndices, float fMinEnergy, float fMaxAge) const;
    long GetPeaks_FreqOrdered(long lChannel, long lMax, long* pIndices, float fMinEnergy, float fMaxAge) const;
    long GetNumRisingPeaks(float fMinEnergy, float fMinAge) const; // in all channels; fMinAge: of the rise
    long GetNumPeaks(float fMinEnergy, float fMinAge) const;
    long GetMagPowerSpectrum(long lChannel, float* pPower) const; // answers the number of bins
    bool HasEnergyAtFreq(long lChannel, float fHz, float& fLevel) const;

    // The lists of the last spectra, 0 is the latest; in history mode only
    CPartialTrackerHist const* GetHist(long lChannel, long lBack) const;
    long GetHistNumPeaks(long lChannel, long lFrames, long* pCounts) const;
    // One partial back through time, at most to its birth; answers the number of values
    long GetHistPeakFreq(long lChannel, long lFrames, long lIndex, float* pOut) const;
    long GetHistPeakLevel_dB(long lChannel, long lFrames, long lIndex, float* pOut) const;
    long GetHistPeakPhaseGrad(long lChannel, long lFrames, long lIndex, float* pOut) const;
    long GetHistPeakEnergyPrc(long lChannel, long lFrames, long lIndex, float* pOut) const;

private:
    struct TChannel
    {
        TChannel(CTimeToFreq const& timeToFreq, long lMaxPartials, TPartialTrackerSettings const& settings);
        CSpectralPeakDetector m_Detector;
        CPartialTrackerThreshold m_Threshold;
        CPartialTrackerHist m_Current;
        std::vector<CPartialTrackerHist> m_vHistory;
        CAlignedBuffer<float> m_Power;
    };

    void Analysis();
    void BasicTracking(TChannel& channel);
    void PeakMatching(TChannel& channel);
    CPartialTrackerPeak* FindMatch(CPartialTrackerPeak const& partial, CPartialTrackerPeak const* pNext,
                                   CPartialTrackerHist& detections) const;
    CPartialTrackerPeak Continued(CPartialTrackerPeak const& partial, CPartialTrackerPeak const& detection) const;
    CPartialTrackerPeak Born(CPartialTrackerPeak const& detection) const;
    template <class F> long CountIf(F&& counts) const;
    template <class F> long Follow(long lChannel, long lFrames, long lIndex, float* pOut, F&& value) const;
    TChannel const* Channel(long lChannel) const;
    float HopMilliseconds() const { return 1000.0f * float(GetHopSize()) / m_pProcData.m_fFs; }

    CTimeToFreq m_TimeToFreq;
    const long m_lDecimation;
    const bool m_bHistory;
    const long m_lHistoryLength;
    long m_lAnalysedBins;
    std::vector<TChannel> m_vChannels;
    CPartialTrackerHist m_New; // being built
    mutable std::vector<std::pair<float, long>> m_vSorted;
    long m_lHistoryIndex = 0, m_lHopPos = 0, m_lSpectrumPos = 0;
    long m_lMinAge = 3, m_lSecondChance = 3; // spectra
    float m_fAverage = 0.5f;                 // share that the average level keeps
    bool m_bNewData = false;
};
}
