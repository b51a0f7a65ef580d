#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include <memory>

inline namespace vxdsp {

// An impulse response with its spectrum (real, then imaginary parts) and with its magnitudes and unwrapped phases. In
// both, element 0 is bin 0 and element N / 2 is bin N / 2, both real.
class CIRIntDataPoint
{
public:
    // Throws std::invalid_argument without an FFT
    CIRIntDataPoint(long lIRLength, float const* pIR, long lLog2n, CLibFFT* pFFT, DSPSplitComplex scratch);
    virtual ~CIRIntDataPoint() = default;

    long m_lLength; // 2^log2n: the response is cut or filled with zeros
    CAlignedBuffer<float> m_Time, m_Spectrum, m_MagPhase;
};

// Blends up to 24 impulse responses, each with its own weight. One thread at a time.
class CIRInterpolator
{
public:
    // What is blended. kTime: the samples. The others blend magnitudes, and as phases: kPhase the phases, kMeanPhase
    // the phases weighted by magnitude, kSumPhase the phases of the summed spectra.
    enum EMode : long { kTime = 0, kPhase = 1, kMeanPhase = 2, kSumPhase = 3 };

    CIRInterpolator(long lLog2n, long lMaxDataPoints);
    virtual ~CIRInterpolator() = default;

    void SetDataPointWithIR(long lIRLength, float* pIR, long lIndex);
    void SetMaxDataPoints(long lPoints); // of the blend; at most 24
    void RemoveAllDataPoints();
    void CalcInterpolatedIR(float* pWeights, long lMode); // a weight for each possible data point; those above 0 count
    float* GetInterpolatedIR() { return m_Result.m_Time.data(); }
    long GetInterpolatedIRLength() const { return m_Result.m_lLength; }

private:
    static constexpr long kMaxPoints = 24;

    void PolarToTime();

    long m_lLog2n, m_lMaxPoints = kMaxPoints;
    CLibFFT m_FFT;
    CAlignedBuffer<float> m_Scratch;
    CIRIntDataPoint m_Result;
    std::unique_ptr<CIRIntDataPoint> m_apPoints[kMaxPoints];
};
}
