#pragma once
#include "effects/metering/CorrelationMeter.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Passes a bus through and measures pairs of its channels; a side of a pair may be the sum of chosen channels
class CCorrelationMeterFX final : public CBasicFX
{
public:
    static constexpr long kSum = -2, kNone = -1; // in place of a channel

    // IDs under which a pair's readings are posted; 0: not posted
    struct TIDs
    {
        UISyncManager::TID m_Correlation = 0, m_HoldMin = 0, m_HoldMax = 0, m_LongTimeMin = 0, m_Balance = 0,
                           m_CorrForBalance = 0;
    };

    // One pair stands for left and right, so it needs a stereo bus; throws std::invalid_argument else
    CCorrelationMeterFX(float fFs, long lChannels, long lMaxFrames, long lPairs);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    void SetChannelPair(long lPair, long lFirst, long lSecond); // before the first block
    // Any thread
    void SetChannelActive(long lChannel, bool bOn); // whether it is part of the sum
    void ResetHold();
    template <class F> void ForAll(F&& change) // for settings of every pair's meter
    {
        for (TPair& pair : m_vPairs)
            change(*pair.m_pMeter);
    }
    void ResetNoProcess();
    CCorrelationMeter const& Pair(long lPair) const { return *m_vPairs[lPair].m_pMeter; }
    TIDs& IDs(long lPair) { return m_vPairs[lPair].m_IDs; }
    long GetNumPairs() const { return long(m_vPairs.size()); }

    bool GetDirty() const { return m_bDirty; } // blocks have run since it was cleared
    bool SetDirty() { return m_bDirty.Exchange(true); }
    bool ResetDirty() { return m_bDirty.Exchange(false); }

private:
    struct TPair
    {
        std::unique_ptr<CCorrelationMeter> m_pMeter;
        long m_lFirst = kNone, m_lSecond = kNone;
        TIDs m_IDs;
    };
    void MakeSum(TProcessInfo const* pInfo);

    CProcData m_ProcData;
    std::vector<TPair> m_vPairs;
    std::vector<TShared<bool>> m_vSummed;
    CAlignedBuffer<float> m_Sum;
    TShared<bool> m_bDirty{ true };
};
}
