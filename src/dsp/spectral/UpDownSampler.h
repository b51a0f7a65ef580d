#pragma once
#include "dsp/filters/FFTFilter.h"

inline namespace vxdsp {

// The filter of both samplers below. The Chebyshev windows have 80, 65 (CDownSampler: 60) and 60 dB. CDownSampler has
// no short filter: it is silent then.
enum ESamplerFilter : long { kSamplerCurve = 0, kSamplerSteep = 1, kSamplerMedium = 2, kSamplerShort = 3 };

// Base of two nodes for one channel that change the rate by a whole number. The filter runs at the high rate. The first
// context in the constructors of both is the input's, the second the output's; the high-rate one needs its block begun.
// pBlock: a buffer for a block at the high rate; null: an own one.
class CRateSampler : public CFFTFilter
{
public:
    using CFFTFilter::Process;
    using CFFTFilter::SetInput;
    using CFFTFilter::SetOutput;
    void Reset() override;     // after a change of the sample rates too
    void Process() override {} // only ProcessAndGetLength
    // In frames of the high rate. The curve's response is centred one sample later than the others.
    long GetLatency() override { return m_Convolution.GetLatency() + GetIRLength() / 2 - (m_lMode != kSamplerCurve); }
    virtual long GetTargetBlockStart() = 0;
    virtual long ProcessAndGetLength() = 0; // answers the frames written

    virtual void Setup() = 0; // rates, buffer and filter

protected:
    CRateSampler(CProcData& high, CProcData& low, float* pBlock, long lFFTOrder, long lMode);
    void Design(float fSincDivisor, float fAttenuation);
    void Curve();
    void AllocateBlock();

    CProcData& m_LowData;
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = nullptr;
    float* m_pBlock; // a block at the high rate
    CAlignedBuffer<float> m_OwnBlock;
    float m_fLowFs = 0.0f, m_fHighFs = 0.0f;
    const float m_fDesignFs; // the rate for which the impulse response is computed
    long m_lRatio = 1;
    long m_lPhase = 0; // place of the next low-rate sample in the block
    const long m_lMode;
};

// Sets zeros between the samples and filters the images away
class CUpSampler : public CRateSampler
{
public:
    CUpSampler(CProcData& low, CProcData& high, float* pBlock, long lFFTOrder, long lMode);
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    long GetTargetBlockStart() override { return m_lRatio * long(m_pProcData.m_lPosition); }
    long ProcessAndGetLength() override;
    void Setup() override;
};

// Filters and keeps every n-th sample. Their number differs from block to block if the ratio doesn't divide the block
// length.
class CDownSampler : public CRateSampler
{
public:
    // Throws std::invalid_argument without frames
    CDownSampler(CProcData& high, CProcData& low, float* pBlock, long lFFTOrder, long lMode);
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    long GetTargetBlockStart() override { return long(m_pProcData.m_lPosition) / m_lRatio; }
    long ProcessAndGetLength() override;
    void Setup() override;
};
}
