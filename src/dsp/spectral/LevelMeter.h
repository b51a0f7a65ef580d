#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "framework/ProcData.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

class CTruePeak;

constexpr float kNoLevel = -1e30f; // dB

// What a meter answers on any thread. Levels are in dB; margins tell how far below full scale the highest level stayed.
class ILevelMeter : public ICGen
{
public:
    virtual float GetRMS() = 0; // the first call, also after a reset, starts the measurement
    virtual float GetAndResetPeak() = 0;
    // Mode 0: the given times; 1: 1000 ms, 2: 125 ms, 3: 35 and 1500 ms
    virtual void SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs) = 0;
    virtual void SetISP(bool bOn) = 0; // peaks between the samples
    virtual void ResetNoProcess() = 0;
    virtual void MarginReset() = 0;
    virtual void RMSMarginReset() = 0;
    virtual float GetMargin() = 0;
    virtual float GetRMSMargin() = 0;
    virtual float GetPeak() = 0;
    virtual float GetAndResetPeakHold() = 0;
    virtual float GetPeakHold() = 0;
    virtual void PeakHoldReset() = 0;
};

// The loudest of several channels: peak with decay and hold, mean square, and the highest of both since they were reset
class CLevelMeter : public ILevelMeter
{
public:
    CLevelMeter(CProcData& procData, long lChannels, bool bISPCapable);
    ~CLevelMeter() override;

    void SetInput(long lChannel, float* pBuffer) override; // the last connected channel is the last measured
    void SetOutput(long, float*) override {}
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void Reset() override;
    void Process() override;
    void Process(long, long, ICGen**) override {}
    void SetUsed(bool bUsed) override { m_Gen.SetUsed(bUsed); }
    long GetUsed() override { return m_Gen.GetUsed(); }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    float GetRMS() override;
    float GetAndResetPeak() override;
    void SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs) override;
    void SetISP(bool bOn) override { m_bISP = bOn && m_pTruePeak; }
    void ResetNoProcess() override;
    void MarginReset() override { m_fMargin = kNoLevel; }
    void RMSMarginReset() override { m_fRMSMargin = kNoLevel; }
    float GetMargin() override;
    float GetRMSMargin() override;
    float GetPeak() override { return m_bRestartPeak ? kNoLevel : float(m_fPeak); }
    float GetAndResetPeakHold() override;
    float GetPeakHold() override { return m_bRestartHold ? GetPeak() : float(m_fHold); }
    void PeakHoldReset() override { m_bRestartHold = true; }
    void SetNumActiveInputs(long lChannels)
    {
        if (lChannels <= long(m_vChannels.size()))
            m_lActive = lChannels;
    }

    TShared<float> m_fPeakDecay{ 0.0f }, m_fHoldDecay{ 0.0f }; // dB per second
    TShared<float> m_fHoldTime{ 3.4028235e38f };               // milliseconds; below 0 for ever

private:
    struct TChannel
    {
        float* pInput = nullptr;
        TShared<float> fMeanSquare{ 0.0f };
        CHistoryBuffer history; // only with m_pTruePeak
    };
    float FindTruePeak(TChannel& channel, bool bGap);
    void CalculateRMS(TChannel& channel);

    CGen m_Gen;
    std::vector<TChannel> m_vChannels;
    TShared<long> m_lActive;
    TShared<bool> m_bRMS{ false }, m_bISP{ false }, m_bRestartPeak{ false }, m_bRestartHold{ false };
    TShared<float> m_fAttack, m_fRelease;                           // weights per sample
    TShared<float> m_fMargin{ kNoLevel }, m_fRMSMargin{ kNoLevel }; // highest magnitude; highest power
    TShared<float> m_fPeak{ kNoLevel }, m_fHold{ kNoLevel };
    float m_fHeld = 0.0f; // milliseconds since the hold was raised
    uint64_t m_uMeasured; // the context's total frames at the last block: shows whether blocks were left out since
    std::unique_ptr<const CTruePeak> m_pTruePeak; // only if bISPCapable
    CAlignedBuffer<float> m_TruePeaks;
};
}
