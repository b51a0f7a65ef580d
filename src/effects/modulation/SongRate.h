#pragma once
#include "dsp/oscillators/modulation/TempoSync.h"
#include "framework/ProcessInfo.h"
#include "params/SyncControllers.h"

inline namespace vxdsp {

// Ties an oscillator to the song: its rate, and its phase at any position of the song
class CSongRate
{
public:
    explicit CSongRate(float fFs) : m_Sync(fFs) {}

    // fValue: the value of the rate's parameter, in Hertz or a note value. T is a CCTRLSync or a CCTRLPolySync.
    template <class T> void Set(T const& rate, float fValue)
    {
        const long lType = rate.GetValueType(fValue);
        m_bOn = lType != 0;
        if (m_bOn)
            m_Sync.SetSyncPeriod(lType == 1 ? fValue / rate.GetBarValue() : 0.0f, lType == 1 ? 0.0f : fValue);
    }
    bool IsOn() const { return m_bOn; }
    void BeginBlock(const TProcessInfo& info) { m_Sync.Process(info.m_lPosition, info.m_lFrames); }
    float GetHertz() const { return m_Sync.GetPeriodRate(); }
    float GetPhase() const { return m_Sync.GetBlockPhase(); } // of the block's first frame, 0 to 1

private:
    CTimeSync m_Sync;
    bool m_bOn = false;
};
}
