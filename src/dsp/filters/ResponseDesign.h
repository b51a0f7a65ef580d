#pragma once
#include "dsp/spectral/LibFFT.h"
#include <vector>

inline namespace vxdsp {

// Designs impulse responses of 2^order samples from magnitudes, for filters that have to keep to a curve: transforms
// are four times as long as the responses, so that these neither wrap around nor smear. One thread at a time; nothing
// but the constructor allocates.
class CResponseDesign
{
public:
    explicit CResponseDesign(unsigned uOrder);

    long Length() const { return m_lLength; }
    long NumBins() const { return 2 * m_lLength + 1; } // magnitudes that a design takes, from 0 Hz to Nyquist

    // Valid until the next call
    float* LinearPhase(float const* pMagnitudes); // its middle is at half the length
    float* MinimumPhase(float const* pMagnitudes);

private:
    float At(long n) const // sample n of what was transformed
    {
        float const* const pHalf = n & 1 ? m_Data.im : m_Data.re;
        return pHalf[n / 2];
    }

    const long m_lLength;
    CLibFFT m_FFT;
    std::vector<float> m_vData, m_vResponse;
    const DSPSplitComplex m_Data;
};
}
