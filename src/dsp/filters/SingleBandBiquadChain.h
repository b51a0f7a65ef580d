/*
 * Declares an EQ band that keeps its own settings and drives a single biquad chain, and an effect
 * that wraps it for a host. Audio calls go straight to the chain, while the setters go through the
 * stored settings, which decide what the chain's bands are given. Users of the effect reach these
 * setters through GetChain.
 */
#pragma once
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

namespace SingleBandBiquadChain {
// The values index the table of shapes in the source file, and the shelves and the peak must stay
// next to each other for IsShelfOrPeak.
enum Mode : int32_t { eLowCut, eLowShelf, ePeak, eHighShelf, eHighCut };
}

// One EQ band of selectable shape; the cuts fall by 6 to 48 dB per octave
class ICSingleBandBiquadChain : public ICGen
{
public:
    virtual void SetFilterMode(SingleBandBiquadChain::Mode eMode) = 0; // before the first call the input passes
    virtual void SetFrequency(float fHz) = 0;
    // Other orders are stored but leave the chain unchanged.
    virtual void SetOrder(int iOrder) = 0; // for the cuts: 1, 2, 3, 4, 6 or 8
    virtual void SetQ(float fQ) = 0;       // for the peak and the cuts
    virtual void SetShelfQ(float fQ) = 0;
    // For the shelves and the peak; a cut only stores it.
    virtual void SetGain(float fdB) = 0;
    virtual void SetActive(bool bOn) = 0;
};

class CSingleBandBiquadChain : public ICSingleBandBiquadChain
{
public:
    CSingleBandBiquadChain(int iChannels, CProcData& procData, bool bInterpolate, bool bPerChannel);

    void SetInput(long lChannel, float* pBuffer) override { m_Chain.SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_Chain.SetOutput(lChannel, pBuffer); }
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void Reset() override { m_Chain.Reset(); }
    void Process() override { m_Chain.Process(); }
    void Process(long, long, ICGen**) override {}
    void SetUsed(bool bUsed) override { m_Chain.SetUsed(bUsed); }
    long GetUsed() override { return m_Chain.GetUsed(); }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    void SetFilterMode(SingleBandBiquadChain::Mode eMode) override;
    void SetFrequency(float fHz) override;
    void SetOrder(int iOrder) override;
    void SetQ(float fQ) override;
    void SetShelfQ(float fQ) override;
    void SetGain(float fdB) override;
    void SetActive(bool bOn) override;

private:
    bool IsCut() const
    {
        return m_eMode == SingleBandBiquadChain::eLowCut || m_eMode == SingleBandBiquadChain::eHighCut;
    }
    bool IsShelfOrPeak() const
    {
        // Mode -1 lies below the range and so counts as neither shape nor cut.
        return m_eMode >= SingleBandBiquadChain::eLowShelf && m_eMode <= SingleBandBiquadChain::eHighShelf;
    }
    void UpdateCut();
    void UpdateShape();

    CBiquadChain m_Chain;
    // An int, as -1 stands for no shape and is not among the modes.
    int m_eMode = -1;
    int m_iOrder = 0;
    // All zero until set, so frequency, Q and gain should be given before a shape is selected.
    float m_fFrequency = 0.0f, m_fQ = 0.0f, m_fShelfQ = 0.0f, m_fGaindB = 0.0f;
    bool m_bActive = true;
};

class CSingleBandBiquadChainFX : public CBasicFX
{
public:
    CSingleBandBiquadChainFX(float fFs, long lChannels, long lMaxFrames, bool bPerChannel);

    void Reset() override { m_Chain.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    CSingleBandBiquadChain* GetChain() { return &m_Chain; }

private:
    // Declared before the chain, whose constructor takes it, and so also destroyed after it.
    CProcData m_ProcData;
    CSingleBandBiquadChain m_Chain;
};
}
