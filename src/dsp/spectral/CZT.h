#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Chirp-z transform: the spectrum of a real block at evenly spaced frequencies between any two limits, the upper one
// excluded. Plain sums, without the factor 2 of the real transforms; the first bin's imaginary part is 0, as in a
// packed spectrum.
class CCZT
{
public:
    virtual ~CCZT() = default;
    // uLength and uBins have to be powers of two, f1 and f2 differ and lie between 0 and Nyquist. Answers 0 if not.
    int Setup(unsigned int uLength, unsigned int uBins, float fFs, float f1, float f2);
    void Execute(float* pIn, DSPSplitComplex* pOut); // does nothing before a successful Setup
    void GetInfo(float& fMin, float& fMax, float& fStep) const;

private:
    std::unique_ptr<CLibFFT> m_pFFT;
    unsigned int m_uLength = 0, m_uBins = 0, m_uSize = 0;
    float m_fMin = 0.0f, m_fMax = 0.0f, m_fStep = 0.0f;
    CAlignedBuffer<float> m_Memory;
    DSPSplitComplex m_Work{}, m_Before{}, m_After{}, m_Filter{};
};

// The primes below 200000, and 200003
class CPrimes
{
public:
    CPrimes();
    virtual ~CPrimes() = default;
    bool IsPrime(long n) const { return n >= 0 && n < kSize && m_vFlags[n]; }
    long get_NextPrime(long n) const; // n itself if it is one; unchanged beyond the last

private:
    static constexpr long kSize = 200010, kLast = 200003;
    std::vector<bool> m_vFlags;
};
}
