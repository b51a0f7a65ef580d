#pragma once
#include "dsp/spectral/LibFFT.h"
#include "dsp/spectral/SplitComplex.h"
#include "platform/AlignedBuffer.h"
#include "platform/ComplexVectors.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <memory>

inline namespace vxdsp {

// The spectrum of one real frame at a time, scaled as in platform/FFT.h: bins are twice the sum, and forward and
// inverse transform together multiply the frame by twice its size. Element 0 holds bin 0 in its real part and the
// highest bin in its imaginary one.
class CFrameTransform
{
public:
    void SetOrder(int iOrder) // allocates
    {
        m_pFFT = std::make_unique<CLibFFT>(unsigned(iOrder));
        m_iOrder = iOrder;
        m_Data = CAlignedBuffer<float>(size_t(Size()));
        m_Bins = { m_Data.data(), m_Data.data() + Size() / 2 };
    }
    long Size() const { return 1L << m_iOrder; }
    long Half() const { return Size() / 2; }

    void Forward(float const* p, long lFrames) // padded with zeros
    {
        std::fill(m_Data.begin(), m_Data.end(), 0.0f);
        CopySamplesToData(p, &m_Bins, std::min(lFrames, Size()));
        m_pFFT->FwdFFT_R_IP(&m_Bins);
    }
    void MakePowers() // in the real parts; the highest bin's in im[0]
    {
        const float fFirst = m_Bins.re[0], fLast = m_Bins.im[0];
        Vec::CMagnitudeSquared(m_Bins, m_Bins.re, Vec::TLen(Half()));
        Vec::Clear(m_Bins.im, Vec::TLen(Half()));
        m_Bins.re[0] = fFirst * fFirst;
        m_Bins.im[0] = fLast * fLast;
    }
    void Inverse(float* p, long lFrames)
    {
        m_pFFT->InvFFT_R_IP(&m_Bins);
        CopyDataToSamples(&m_Bins, p, lFrames);
    }
    void TickleMemory() const { TickleMemoryRange(m_Data.data(), m_Data.size() * sizeof(float)); }

    DSPSplitComplex m_Bins{};

private:
    std::unique_ptr<CLibFFT> m_pFFT;
    CAlignedBuffer<float> m_Data;
    int m_iOrder = 0;
};

// The top of a parabola through three neighbouring values, as a distance from the middle one: -0.5 to 0.5 at a peak
template <class T> T ParabolaTop(T before, T at, T behind)
{
    const T bend = before + behind - 2 * at;
    return bend == 0 ? T(0) : T(0.5) * (before - behind) / bend;
}
}
