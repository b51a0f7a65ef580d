#pragma once
#include "effects/dynamics/DynEQ.h"
#include "framework/BasicFX.h"
#include "platform/SyncValues.h"

// Dynamic equaliser bands behind one look-ahead. A single band is set directly. Several are bells side by side that spread between
// two frequencies, with thresholds that may fall towards the top.
class CDynEQFX final : public CBasicFX
{
public:
    enum EMeter : unsigned { kLevel = 0, kGain = 16 };

    CDynEQFX(float fFs, long lKeys, long lChannels, long lMaxFrames, long lMaxBands, long lGraphPoints);

    long GetProcessDelay() override { return m_vBands[0]->GetDelay(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void Coefficients(long lParam, float fValue);       // of all bands, see CDynEQ::EParam
    void SetZeroLatency(bool bOn);
    void SetNumBandsAndRelatedParams(int iBands, float fLowest, float fHighest);        // 0 keeps a value
    void SetThresholdTilt(float fDB);

    float* EQFreqTable() { return m_vBands[0]->GetFreqTable(); }
    float GetCurrentTargetEQGaindB(int iBand) const { return iBand >= 0 && iBand < m_iBands ? m_vBands[size_t(iBand)]->GetParam(CDynEQ::kCurrentGain) : 0.0f; }
    float* GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB);    // all bands in one curve, see CDynEQ

    CSyncValues const* m_pSyncValues = nullptr;         // where a single band's meters go

private:
    // What a bell adds to the signal: its band with a gain that moves
    struct TBell
    {
        std::unique_ptr<CBiquadChain> m_pBand;
        float m_fGain = 0.0f;                           // linear; -1 takes the band out
        CFilterGlide m_Glide;
        float m_fPresence = 0.0f;                       // 0 to 1 while the number of bands changes
    };

    void Spread();
    float Share(float fQ, float fRatio) const;
    void AddBells(float* const* ppOut, int iBands);

    const long m_lChannels;
    const long m_lStep;                                 // frames between new gains
    CProcData m_ProcData;
    std::vector<std::unique_ptr<CDynEQ>> m_vBands;
    std::vector<TBell> m_vBells;                        // only for several bands
    float m_aaDelayed[2][32], m_aaBand[2][32];
    TShared<int> m_iBands{1};
    TShared<float> m_fLowest{1000.0f}, m_fHighest{1000.0f}, m_fTilt{0.0f}, m_fThreshold{-6.0f}, m_fQ{1.0f};
    TShared<bool> m_bMonitor{false};
    const float m_fGlide;
};
