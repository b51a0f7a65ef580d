#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/AlignedBuffer.h"
#include <complex>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// Designs one impulse response of 2^order samples: from magnitudes or a complex spectrum, as a low pass, or given
// ready; and makes any response minimum-phase. Spectra have as many bins as the response has samples, or one more for
// Nyquist, which is 0 otherwise; shorter ones give shorter responses. One thread at a time; nothing but the Matlab
// variant allocates.
class CImpulseResponse
{
public:
    enum eComplexSpectrumMode : int32_t { eCentered, eUnchanged, eDelayed };

    CImpulseResponse(float fFs, long lOrder);
    virtual ~CImpulseResponse() = default;

    long GetIRLength(bool bWithWorkSpace) const { return bWithWorkSpace ? m_lFFTLength : m_lFFTLength / 2; }
    float* GetIRData() { return m_vIR.data(); }
    long GetFFTOrder() const { return m_lFFTOrder; }

    void SetIR(long lCount, float const* pfIR, bool bMinPhase);
    // Without bMinPhase: linear phase, with its peak in the middle
    void SetMagSpectrum(long lBins, float const* pfMags, bool bMinPhase);
    // From a curve, whose points rise in Hz
    void SetMagResponse(long lPoints, float const* pfFreqs, float const* pfMags, bool bMinPhase);
    // The magnitudes of such a curve at the bins; answers their number, or 0 if lBins, the room in pfOut, is too small
    long CalcMagSpectrum(long lPoints, float const* pfFreqs, float const* pfMags, long lBins, float* pfOut);
    // eCentered: with the peak in the middle, as from magnitudes. eUnchanged: as transformed, two samples for each bin.
    // eDelayed: the same, rotated by uDelay samples and faded at both ends.
    void SetComplexSpectrum(const std::vector<std::complex<float>>& spectrum, eComplexSpectrumMode eMode,
                            unsigned uDelay);
    void SincLowpass(float fDivisor, bool bMinPhase, bool bChebyshev, float fSideLobedB); // cutoff at fs / 2 / divisor

    void MakeMinimalPhase(long lCount, float* pfIR); // keeps the magnitudes, except at Nyquist
    // lCount: a power of two; the result is this object's response
    void MakeMinimalPhaseMatLab(long lCount, const float* pfIR);
    // Length up to the last sample that is louder than fdB relative to the peak; all if only the first one is
    long GetIRLengthAboveThreshold(float fdB) const;
    void TickleMemory();

private:
    unsigned OrderForBins(long lBins) const;
    void ToTime(unsigned uOrder, float fScale, float* pfOut);
    void FromTime(const float* pfIn);
    void CenterAndWindow(long lLength);

    float m_fFs;
    long m_lFFTOrder, m_lFFTLength;
    CLibFFT m_FFT;
    CAlignedBuffer<float> m_vIR; // the response and as much work space
    CAlignedBuffer<float> m_vMag;
    CAlignedBuffer<float> m_vWork;
    DSPSplitComplex m_Work;
};
}
