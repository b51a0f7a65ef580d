#pragma once
#include "dsp/spectral/LevelMeter.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"
#include <array>
#include <memory>

inline namespace vxdsp {

// Passes up to 16 channels through, measures each, and posts the readings that its owner has IDs for. Everything but
// the processing and Reset is for any thread. To reset a reading of all channels, pass -1.
class CLevelMeterFX final : public CBasicFX
{
public:
    static constexpr long kMaxChannels = 16;
    using TIDs = std::array<UISyncManager::TID, kMaxChannels>; // 0: not posted

    CLevelMeterFX(float fFs, long lChannels, long lMaxFrames, bool bISPCapable);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void ResetNoProcess(); // when no more blocks come
    void Restart();        // a new measurement of a sound that goes on
    // In place of OnProcess, for a block that needn't be measured; writes no output
    void Skip(long lFrames) { m_ProcData.BeginBlock(lFrames); }

    void SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs);
    void SetPeakDecay(float fdBPerSecond);
    void SetPeakHoldDecay(float fdBPerSecond);
    void SetPeakHoldTime(float fMilliseconds);
    void SetISP(bool bOn); // on: also peaks between the samples, if the meters are capable of it

    // In dB. Without a reading: kNoLevel, for margins -kNoLevel.
    float GetPeak(long lChannel) const; // of the last block
    float GetPeakHold(long lChannel) const;
    float GetRMS(long lChannel) const;
    float GetMargin(long lChannel) const;
    float GetRMSMargin(long lChannel) const;
    void PeakReset(long lChannel);
    void PeakHoldReset(long lChannel);
    void MarginReset(long lChannel);
    void RMSMarginReset(long lChannel);

    bool GetDirty() const { return m_bDirty; } // a block has run since it was cleared, or a reset
    bool SetDirty() { return m_bDirty.Exchange(true); }
    bool ResetDirty() { return m_bDirty.Exchange(false); }

    // Set by the owner after construction
    TIDs m_aPeak{}, m_aRMS{}, m_aPeakHold{}, m_aPeakMargin{}, m_aRMSMargin{};
    long const* m_pChannelMap = nullptr; // for each channel the one whose readings are posted
    TShared<bool> m_bPeakOn{ true }, m_bRMSOn{ true }, m_bPeakHoldOn{ true };

private:
    CLevelMeter* At(long lChannel) const
    {
        return lChannel >= 0 && lChannel < m_lNumInputs ? m_apMeters[lChannel].get() : nullptr;
    }
    template <class F> void Restart(long lChannel, TIDs const& ids, F&& restart);

    CProcData m_ProcData;
    std::array<std::unique_ptr<CLevelMeter>, kMaxChannels> m_apMeters;
    std::array<TShared<float>, kMaxChannels> m_afPeaks; // of the last block, for readers that poll
    TShared<bool> m_bDirty{ true };
};
}
