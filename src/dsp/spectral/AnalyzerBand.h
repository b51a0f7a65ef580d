#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/spectral/LevelMeter.h"

inline namespace vxdsp {

// The level of one frequency band: a steep band pass, or a fourth-order low or high pass, in front of a level meter
class CAnalyzerBand : public CGen
{
public:
    enum TFilterType : int32_t { eBandPass = 0, eHighPass = 1, eLowPass = 2 };

    CAnalyzerBand(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    virtual void ResetNoProcess();

    virtual void SetCenterFrequency(float fHz);
    virtual float GetCenterFrequency() { return m_fFrequency; }
    virtual void SetRelBandwidth(float fBandwidth); // -n: 1/n octave; from 0 on: 2 sqrt(bandwidth) times the frequency
    virtual void SetFilterType(TFilterType eType);
    // lMode, the measured signal: 0 or 1 that input, 2 the mean of all, 3 the loudest of the active ones, -n input n
    virtual void SetInputMode(long lMode);
    void SetNumActiveChannels(long lChannels);
    virtual void SetRMSMode(long lMode); // 0 slow, 1 fast

    virtual void PeakHoldReset() { m_Meter.PeakHoldReset(); }
    virtual void MarginReset() { m_Meter.MarginReset(); }
    virtual float GetMargin() { return m_Meter.GetMargin(); }
    virtual float GetRMS() { return m_Meter.GetRMS(); }
    virtual float GetAndResetPeak() { return m_Meter.GetAndResetPeak(); }
    virtual float GetPeak() { return m_Meter.GetPeak(); }
    virtual float GetAndResetPeakHold() { return m_Meter.GetAndResetPeakHold(); }
    virtual float GetPeakHold() { return m_Meter.GetPeakHold(); }
    virtual void SetPeakDecay(float fdBPerSecond) { m_Meter.m_fPeakDecay = fdBPerSecond; }
    virtual void SetPeakHoldDecay(float fdBPerSecond) { m_Meter.m_fHoldDecay = fdBPerSecond; }
    virtual void SetPeakHoldTime(float fMilliseconds) { m_Meter.m_fHoldTime = fMilliseconds; }

protected:
    virtual void SetFilterParams();

private:
    void SetMeasured(long lChannels);

    std::vector<float*> m_vInputs;
    std::vector<CAlignedBuffer<float>> m_vBands; // the filter's output for each input
    CBiquadChain m_Filter;
    CLevelMeter m_Meter;
    bool m_bMean = false;
    long m_lInputMode = 2, m_lActive, m_lRMSMode = 2;
    float m_fFrequency = 1000.0f, m_fBandwidth = -3.0f;
    TFilterType m_eType = eBandPass;
};
}
