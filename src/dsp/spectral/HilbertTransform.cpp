/*
 * Builds an antisymmetric FIR filter that shifts the input by 90 degrees and lets a convolver cell
 * run it. The spectrum class takes that output as the imaginary part and the equally delayed input
 * as the real part, then derives magnitude and phase from the pair, frame by frame.
 */
#include "dsp/spectral/HilbertTransform.h"
#include "platform/Bessel.h"
#include "platform/ComplexVectors.h"
#include <cmath>

inline namespace vxdsp {

CHilbertTransform::CHilbertTransform(CProcData& procData, unsigned long uLength)
    : CGen(procData), m_uLength(uLength), m_Cell(procData, 1)
{
    constexpr double kBeta = 0.1102 * (160.0 - 8.7); // Kaiser window for 160 dB
    const unsigned long uHalf = uLength / 2;
    std::vector<float> fir(uLength);
    // Only taps at odd distances from the centre get a value; the others stay zero. Before the
    // window, k = 1 gives about 0.637 above the centre and -0.637 below it.
    for (unsigned long k = 1; k < uHalf; k += 2) {
        const double x = double(k) / (0.5 * double(uLength - 2));
        const double dWindow =
            x < 1.0 ? BesselI0(kBeta * std::sqrt(1.0 - x * x)) / BesselI0(kBeta) : 1.0 / BesselI0(kBeta);
        fir[uHalf + k] = float(2.0 / (double(k) * M_PI) * dWindow);
        fir[uHalf - k] = -fir[uHalf + k];
    }
    m_Cell.PrepareForIR(uLength);
    m_Cell.PutIR(fir.data(), uLength, 0);
    m_Cell.ResetWithSize(0);
}

void CHilbertTransform::Process()
{
    Vec::Clear(m_Cell.Output(0), Vec::TLen(m_pProcData.m_lFrames));
    m_Cell.Process();
}

CHilbertSpectrum::CHilbertSpectrum(CProcData& procData, unsigned long uLength)
    : CGen(procData), m_Hilbert(procData, uLength), m_Delay(procData, long(m_Hilbert.Filterdelay()) + 1, 1),
      m_Real(size_t(procData.m_lMaxFrames)), m_Imaginary(size_t(procData.m_lMaxFrames))
{
    // Matches the filter's delay, which is 256 + 128 = 384 frames for 512 taps. Otherwise the real
    // and imaginary parts would belong to different moments.
    m_Delay.SetDelayTime(long(m_Hilbert.Filterdelay()));
    m_Delay.SetDry(0.0f);
    m_Delay.SetWet(1.0f);
    m_Delay.SetOutput(0, m_Real.data());
    m_Hilbert.SetOutput(m_Imaginary.data());
    SetInput(nullptr);
}

void CHilbertSpectrum::SetInput(float* pBuffer)
{
    m_Hilbert.SetInput(pBuffer);
    m_Delay.SetInput(0, pBuffer);
}

void CHilbertSpectrum::Reset()
{
    m_Hilbert.Reset();
    m_Delay.Reset();
}

void CHilbertSpectrum::Process()
{
    m_Delay.Process();
    m_Hilbert.Process();
    const DSPSplitComplex signal{ m_Real.data(), m_Imaginary.data() };
    const Vec::TLen n = Vec::TLen(m_pProcData.m_lFrames);
    if (m_apOutputs[eMagnitude])
        Vec::CMagnitude(signal, m_apOutputs[eMagnitude], n);
    if (m_apOutputs[ePhase])
        Vec::CPhase(signal, m_apOutputs[ePhase], n);
}
}
