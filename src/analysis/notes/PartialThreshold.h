#pragma once
#include "analysis/notes/NoiseFloor.h"
#include "analysis/notes/TimeToFreq.h"

inline namespace vxdsp {

// The level that a spectral peak must pass, for every bin, in dB: fixed, below the spectrum's maximum (at first), or
// above the noise. StartPollThresholdAlgo listens for a while and then chooses.
class CPartialTrackerThreshold
{
public:
    explicit CPartialTrackerThreshold(CTimeToFreq const& timeToFreq);

    void SetGlobalThreshold(float fDB);
    void SetUseAbsoluteThresh(bool bOn);
    void SetUseNoiseFloor(bool bOn);
    void SetUseFreqDepThreshold(bool bOn, float fLastBinDB); // fLastBinDB: at the highest frequency
    void StartPollThresholdAlgo(float fSamples);

    void Compute(float const* pPower, long lBins); // once a spectrum
    float const* Curve() const { return m_Curve.data(); }
    float AtFrequency(float fHz) const;

    float GetGlobalThreshold() const { return m_fGlobal; }
    float GetLastBinThreshold() const { return m_fLastBin; }
    bool UsesAbsolute() const { return m_bAbsolute; }
    bool UsesNoiseFloor() const { return m_bNoiseFloor; }
    bool UsesFreqDependence() const { return m_bFreqDependent; }

private:
    struct TPoll // counts of spectra
    {
        long m_lLength = 0, m_lDone = 0, m_lSilent = 0, m_lTonal = 0, m_lNoisy = 0;
        float m_fHighestFloor = -132.0f;
    };
    template <class T> void Change(T& value, T newValue);
    void Poll(float const* pPower, long lBins);
    void Decide();
    void Prepare(float const* pPower, long lBins);
    void FillCurve(float fAbove); // fAbove: dB that are added to the settings

    CTimeToFreqSetup m_Setup; // of the spectra whose bins the curve covers
    const long m_lFrameLength;
    std::unique_ptr<CNoiseFloorEstimatorBase> m_pEstimator;
    CAlignedBuffer<float> m_Curve, m_Floor;
    float m_fGlobal = -70.0f, m_fLastBin = -70.0f;
    bool m_bAbsolute = false, m_bNoiseFloor = false, m_bFreqDependent = false;
    bool m_bPolling = false, m_bRecompute = true;
    TPoll m_Poll;
};
}
