#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/spectral/BufferUpDownSampler.h"
#include "framework/BasicFX.h"
#include <memory>

inline namespace vxdsp {

// A chain for equalisers that can also run at twice the sample rate, where the curves keep their shape up to Nyquist.
// Both chains know every setting; the setters are those of CBiquadChain.
class CBiquadChainDualRateFX : public CBasicFX
{
public:
    CBiquadChainDualRateFX(float fFs, long lChannels, long lMaxFrames, long lBands, bool bDoubleRate, bool bPerChannel);

    long GetProcessDelay() override { return m_bDoubleRate ? m_pDouble->m_Sampler.GetLatency(false) : 0; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    void SetDoubleRate(bool bOn) { m_bDoubleRate = bOn && m_pDouble; } // ignored when not asked for at construction
    // A channel that is bypassed passes unfiltered
    void SetChannelBypass(long lChannel, bool bBypass) { m_vBypass[lChannel] = bBypass; }

    void SetType(int iChannel, int iBand, long lType, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetType(iChannel, iBand, lType, bCalc); });
    }
    void SetFrequency(int iChannel, int iBand, float fHz, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetFrequency(iChannel, iBand, fHz, bCalc); });
    }
    void SetGain(int iChannel, int iBand, float fGain, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetGain(iChannel, iBand, fGain, bCalc); });
    }
    void SetGaindB(int iChannel, int iBand, float fdB, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetGaindB(iChannel, iBand, fdB, bCalc); });
    }
    void SetQ(int iChannel, int iBand, float fQ, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetQ(iChannel, iBand, fQ, -3.0f, bCalc); });
    }
    void SetAiBi(int iChannel, int iBand, float ai, float bi, bool bCalc)
    {
        Both([=](CBiquadChain& c) { c.SetAiBi(iChannel, iBand, ai, bi, bCalc); });
    }
    void SetQ_VariButtN(int iChannel, int iBand, float fResonance, int iOrder, int iSection)
    {
        Both([=](CBiquadChain& c) { c.SetQ_VariButtN(iChannel, iBand, fResonance, iOrder, iSection, true); });
    }
    void SetActive(int iChannel, int iBand, bool bOn)
    {
        Both([=](CBiquadChain& c) { c.SetActive(iChannel, iBand, bOn, false); });
    }
    void SetTransposed(bool bTransposed)
    {
        Both([=](CBiquadChain& c) { c.SetTransposed(bTransposed); });
    }
    void SetDoublePrecision(bool bDouble)
    {
        Both([=](CBiquadChain& c) { c.SetDoublePrecision(bDouble); });
    }
    void SetGlideTime(int iChannel, int iBand, float fMilliseconds)
    {
        Both([=](CBiquadChain& c) { c.SetGlideTime(iChannel, iBand, fMilliseconds); });
    }
    long NumActive() const { return m_Chain.NumActive(); }

    CBiquadChain* GetChain() { return &m_Chain; }
    CBiquadChain* GetDoubleRateChain() { return m_pDouble ? &m_pDouble->m_Chain : nullptr; }
    // The curves that are heard; at sample rates below 40 kHz those of the double rate, if there is one. A look-up
    // table holds both rates.
    bool ShowsDoubleRate() const { return m_pDouble && (m_bDoubleRate || m_fFs < 40000.0f); }
    long GetResponseLUTSize(long lCount) const { return (m_pDouble ? 8 : 4) * lCount; }
    long FillResponseLUT(long lCount, float* pfFreqs, double* pdLUT);
    long FrequencyResponse(float* pIn, float* pOut, double* pdLUT, long lCount);
    long FrequencyResponse(int iChannel, int iBand, float* pIn, float* pOut, double* pdLUT, long lCount);

private:
    // At the double rate these are twice as many, the most that a chain takes
    static constexpr long kMaxFrames = CGen::kMaxFrames / 2;

    struct TDoubleRate
    {
        TDoubleRate(float fFs, long lChannels, long lMaxFrames, long lBands, bool bPerChannel);
        CProcData m_ProcData;
        CBiquadChain m_Chain;
        CBufferUpDownSampler m_Sampler;
        CAlignedBuffer<float> m_vBuffer;
        std::vector<float*> m_vpBuffers; // per channel
    };

    template <class F> void Both(F&& set)
    {
        set(m_Chain);
        if (m_pDouble)
            set(m_pDouble->m_Chain);
    }

    CProcData m_ProcData;
    CBiquadChain m_Chain;
    std::unique_ptr<TDoubleRate> m_pDouble;
    std::vector<TShared<bool>> m_vBypass;
    TShared<bool> m_bDoubleRate{ false };
    bool m_bRunsDouble = false; // whether the last block ran at the double rate
};
}
