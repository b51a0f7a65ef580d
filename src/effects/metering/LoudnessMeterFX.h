#pragma once
#include "effects/metering/LoudnessMeter.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

// Passes the sound through, measures its loudness, and posts the readings that its owner has IDs for
class CLoudnessMeterFX final : public CBasicFX
{
public:
    CLoudnessMeterFX(float fFs, long lChannels, long lMaxFrames, TAudioBusFormat eLayout);

    void Reset() override { m_Meter.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void SetRunning(bool bOn) { m_Meter.m_bIntegrates = m_Meter.m_bRanges = bOn; } // pausing keeps what was measured
    void Restart();                                                                // forgets what it has heard
    CLoudnessMeter const& Meter() const { return m_Meter; }

    UISyncManager::TID m_Momentary = 0, m_ShortTerm = 0, m_Integrated = 0, m_Range = 0; // 0: not posted

private:
    CProcData m_ProcData;
    CLoudnessMeter m_Meter;
};
}
