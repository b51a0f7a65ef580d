#pragma once
#include "dsp/blocks/delay/SimpleDelay.h"
#include "dsp/spectral/ConvolverCell.h"

inline namespace vxdsp {

// The input turned by 90 degrees at all frequencies, by a windowed FIR filter. For callers outside the library.
class CHilbertTransform : public CGen
{
public:
    CHilbertTransform(CProcData& procData, unsigned long uLength); // taps of the filter

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* pBuffer) override { m_Cell.SetInput(pBuffer); }
    void SetOutput(float* pBuffer) override { m_Cell.SetOutput(0, pBuffer); }
    void Reset() override { m_Cell.ResetWithSize(0); }
    void Process() override;
    long GetLatency() override { return long(Filterdelay()); }
    unsigned long Filterdelay() const { return m_uLength / 2 + 128; }

private:
    unsigned long m_uLength;
    CConvolverCell m_Cell;
};

// Envelope and phase of the input, late by Filterdelay
class CHilbertSpectrum : public CGen
{
public:
    enum eOutput { eMagnitude = 0, ePhase = 1 };        // phase in radians; each is only computed if it has an output

    CHilbertSpectrum(CProcData& procData, unsigned long uLength);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(float* pBuffer) override;
    void SetOutputForResult(float* pBuffer, eOutput eWhich) { m_apOutputs[eWhich] = pBuffer; }
    void Reset() override;
    void Process() override;
    long GetLatency() override { return m_Hilbert.GetLatency(); }
    unsigned long Filterdelay() const { return m_Hilbert.Filterdelay(); }

private:
    CHilbertTransform m_Hilbert;
    CSimpleDelay m_Delay;
    CAlignedBuffer<float> m_Real, m_Imaginary;
    float* m_apOutputs[2] = {};
};
}
