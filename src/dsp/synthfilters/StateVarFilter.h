/*
 * Keeps the settings and the two integrators of a mono filter whose mode selects a two-pole
 * response, a one-pole response or the difference of neighbouring samples.
 */
#pragma once
#include "framework/Gen.h"

inline namespace vxdsp {

// State-variable filter with fixed coefficients, set in hertz. Silent until SetParameter has been called.
class CStateVarFilter : public CGen
{
public:
    // SetParameter clamps to the first and last of these, so a new mode has to go between them.
    // The last three are computed without Run.
    enum EMode : long {
        kHighPass, kBandPass, kBandPassAdd, kLowPass, kPeak, kNotch, kBell, kBandPassNorm, kHighPassNorm,
        kOnePoleHighPass, kOnePoleLowPass, kDifference
    };

    explicit CStateVarFilter(CProcData& procData) : CGen(procData) {}

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override
    {
        // There is a single input; other indices are ignored.
        if (lIndex == 0)
            m_pInput = In(pBuffer);
    }
    void SetOutput(long lIndex, float* pBuffer) override
    {
        if (lIndex == 0)
            m_pOutput = Out(pBuffer);
    }
    // Clears just the memory of the signal; coefficients, mode and volume stay.
    void Reset() override { m_fBand = m_fLow = 0.0f; }
    void Process() override;

    void SetParameter(float fFreq, float fVolume, float fQ, long lMode);
    void SetVolume(float fVolume);
    void SetFrequency(float fFreq);

private:
    template <class F> void Run(F&& output);

    float m_fCoeff = 0.0f, m_fOnePole = 0.0f, m_fDamping = 0.0f;
    float m_fBand = 0.0f, m_fLow = 0.0f;
    long m_lMode = kLowPass;
    float m_fVolume = 0.0f;
    // Until buffers are connected these defaults give Process something to read and write.
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
};
}
