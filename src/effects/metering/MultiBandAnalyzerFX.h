#pragma once
#include "dsp/spectral/AnalyzerBand.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"
#include <array>
#include <memory>

inline namespace vxdsp {

// Passes up to 8 channels through and measures up to 66 frequency bands. Settings are for the audio thread, readings
// for any.
class CMultiBandAnalyzerFX final : public CBasicFX
{
public:
    static constexpr long kMaxBands = 66, kMaxChannels = 8;
    enum EInputMode : long { kFirst, kSecond, kMonoSum, kLoudest };
    using TIDs = std::array<UISyncManager::TID, kMaxBands>; // 0: not posted

    CMultiBandAnalyzerFX(float fFs, long lChannels, long lMaxFrames, long lMaxBands);

    // Centres in Hz, and the bandwidth as CAnalyzerBand::SetRelBandwidth takes it, for lBands bands; those of a third,
    // a sixth or a whole octave lie around 1 kHz
    static void CalcFrequencies(long lBands, float* pHz, float& fBandwidth, float& fRatio);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void SetNumBands(long lBands);
    void SetInputMode(long lMode);
    void SetRMSMode(long lMode); // 0 slow, 1 fast
    void SetRMSEnabled(bool bOn);
    void SetPeakHoldTime(float fMilliseconds); // below 0: for ever
    void SetChannelActive(long lChannel, bool bOn);

    // Any thread
    void ResetNoProcess();
    void PeakHoldReset();
    long GetNumBands() const { return m_lBands; }
    float GetCenterFrequency(long lBand) const;
    float GetPeak(long lBand) const; // of the last block; dB, -100000 without a band
    float GetPeakHold(long lBand) const;
    float GetRMS(long lBand) const;

    TIDs m_aPeak{}, m_aPeakHold{}, m_aRMS{}; // set by the owner

private:
    static constexpr float kNoBand = -100000.0f;

    bool Has(long lBand) const { return lBand >= 0 && lBand < m_lBands; }
    void ResetGraph(bool bHeldToo);
    long CollectSources(TProcessInfo* pInfo);

    CProcData m_ProcData;
    std::array<std::unique_ptr<CAnalyzerBand>, kMaxBands> m_apBands;
    std::array<TShared<float>, kMaxBands> m_afPeaks; // of the last block, for readers that poll
    long m_lMaxBands;
    TShared<long> m_lBands;
    long m_lInputMode = kFirst;
    TShared<bool> m_bRMS{ true }, m_bGraphPending{ false }, m_bLivePending{ false };
    std::array<bool, kMaxChannels> m_abActive;
    CAlignedBuffer<float> m_Sum;
    float* m_apSources[kMaxChannels] = {};
};
}
