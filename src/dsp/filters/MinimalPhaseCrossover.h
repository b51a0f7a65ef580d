#pragma once
#include "dsp/filters/BiquadChain.h"
#include <memory>

inline namespace vxdsp {

namespace MinimalPhaseCrossoverFilterTypes {
enum TOrder : int32_t { eSecondOrder, eFourthOrder };
}

class ICMinimalPhaseCrossoverFilter : public ICGen
{
public:
    virtual void SetOutputForBand(long lChannel, long lBand, float* pBuffer) = 0;
    virtual void SetFrequencyForIdx(int iBoundary, float fHz) = 0;
    virtual float FrequencyForIdx(int iBoundary) = 0;
    // Shifts the phase of a parallel path as the sum of the bands does
    virtual void ProcessAllpass(std::vector<float*>& inputs, std::vector<float*>& outputs) = 0;
    virtual void ProcessAllpass(long lChannel, float* pIn, float* pOut) = 0; // -1: all inputs, the outputs as they are
    virtual void SetBypass(bool bBypass) = 0;                                // every band passes its input
    virtual void SetType(MinimalPhaseCrossoverFilterTypes::TOrder eOrder) = 0;
};

// Linkwitz-Riley crossover without delay. With two bands, their sum is the input with shifted phase.
class CMinimalPhaseCrossoverFilter : public ICMinimalPhaseCrossoverFilter
{
public:
    CMinimalPhaseCrossoverFilter(CProcData& procData, long lChannels, long lBands,
                                 MinimalPhaseCrossoverFilterTypes::TOrder eOrder);

    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long, float*) override {}
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void Reset() override;
    void Process() override;
    void Process(long, long, ICGen**) override {}
    void SetUsed(bool) override {}
    long GetUsed() override { return 1; }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    void SetOutputForBand(long lChannel, long lBand, float* pBuffer) override;
    void SetFrequencyForIdx(int iBoundary, float fHz) override;
    float FrequencyForIdx(int iBoundary) override;
    void ProcessAllpass(std::vector<float*>& inputs, std::vector<float*>& outputs) override;
    void ProcessAllpass(long lChannel, float* pIn, float* pOut) override;
    void SetBypass(bool bBypass) override;
    void SetType(MinimalPhaseCrossoverFilterTypes::TOrder eOrder) override;

private:
    void CalcFilter();
    void SetCut(CBiquadChain& chain, int iFirst, long lType, float fHz);

    const float m_fFs;
    std::vector<std::unique_ptr<CBiquadChain>> m_vChains;  // per band: bands 0 and 1 cut below, 2 and 3 above
    std::vector<std::unique_ptr<CBiquadChain>> m_vAllpass; // per channel: a band per boundary
    std::vector<float> m_vFrequency;                       // per boundary
    MinimalPhaseCrossoverFilterTypes::TOrder m_eOrder;
    bool m_bBypass = false;
};
}
