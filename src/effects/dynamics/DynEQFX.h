#pragma once
#include "effects/dynamics/DynEQ.h"
#include "effects/dynamics/DynEQBands.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"
#include <memory>

inline namespace vxdsp {

// Dynamic equaliser with one band that is set directly, or with many that are spread between two frequencies and share
// one look-ahead
class CDynEQFX final : public CBasicFX
{
public:
    enum EMeter : unsigned { kLevel = 0, kGain = 16 };

    CDynEQFX(float fFs, long lKeys, long lChannels, long lMaxFrames, long lMaxBands, long lGraphPoints);

    long GetProcessDelay() override { return m_Band.GetDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    void Coefficients(long lParam, float fValue); // of all bands, see CDynEQ::EParam
    void SetZeroLatency(bool bOn) { m_Band.SetZeroLatency(bOn); }
    // Only with many bands; 0 leaves their number or a frequency as it is
    void SetNumBandsAndRelatedParams(int iBands, float fLowest, float fHighest);
    void SetThresholdTilt(float fDB); // how much lower the threshold is for the highest band

    float* EQFreqTable() { return m_Band.GetFreqTable(); }
    float GetCurrentTargetEQGaindB(int iBand) const;
    // All bands in one curve, see CDynEQ. Without a preview gain it shows the present gains of sounding, the core that
    // plays: this one, which draws, belongs to the main thread, sounding to the audio thread.
    float* GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB, CDynEQFX const& sounding);

    CSyncValues const* m_pSyncValues = nullptr; // where a single band's meters go

private:
    const long m_lChannels;
    const long m_lStep; // frames between new gains
    long m_lInStep = 0; // frames of the present step that are done; the next block goes on with it
    CProcData m_ProcData;
    CDynEQ m_Band; // with many bands it only delays the signal and draws the curves
    std::unique_ptr<CDynEQBands> m_pBands;
    std::vector<float> m_vCurve;
};
}
