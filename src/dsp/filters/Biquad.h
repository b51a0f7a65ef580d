#pragma once
#include "framework/Gen.h"

// One second-order section as a node. Its coefficients glide to a new design in a straight line. Setters and processing
// belong to one thread. The design function also serves code that runs sections of its own.
class CBiquad : public CGen
{
public:
    struct Parameter
    {
        // 0 to 12: the types of EBiquadType up to eBQAllPass2; the second-order shelves have their zeros mirrored and take
        // a slope up to 2 as q. 13 and 14: the RIAA recording curve times 0.1 and the playback curve times 10. Else silence.
        int32_t type = 0;
        float fs = 44100.0f;
        float freq = 1000.0f;
        float q = 0.70710677f;
        float ai = 1.2872f, bi = 0.4142f;               // prototype 1 + ai s + bi s^2
        float gain = 1.0f;                              // linear
        float gaindB = 0.0f;                            // of peaks and shelves
    };
    // w = x - C1 w1 - C0 w2,   y = B0 w + B1 w1 + B2 w2 + P x
    struct Coefficients { float B0 = 0.0f, B1 = 0.0f, B2 = 0.0f, C0 = 0.0f, C1 = 0.0f, P = 0.0f; };

    CBiquad(CProcData& procData, float fSmoothingMs);

    static Coefficients CalcCoefficients(Parameter param);

    using CGen::SetInput;
    using CGen::SetOutput;
    using CGen::Process;
    void SetInput(long, float* pBuffer) override { m_pInput = pBuffer ? pBuffer : m_pNullBuf; }
    void SetOutput(long, float* pBuffer) override { m_pOutput = pBuffer ? pBuffer : m_pDummyBuf; }
    void Reset() override;
    void Process() override;

    void CalcCoeffs() { SetCoefficients(CalcCoefficients(m_Param)); }
    void SetCoefficients(Coefficients target);          // a ready set
    void SetType(long lType) { m_Param.type = int32_t(lType); CalcCoeffs(); }
    void SetAiBi(float ai, float bi) { m_Param.ai = ai; m_Param.bi = bi; CalcCoeffs(); }
    void SetQi(float qi, float fi);                     // quality of the poles, -3 dB point over frequency
    void SetFrequency(float fHz);                       // at most 0.45 of the sample rate
    void SetQ(float q) { m_Param.q = q; CalcCoeffs(); }
    void SetGain(float fGain) { m_Param.gain = fGain; CalcCoeffs(); }
    void SetGaindB(float fdB) { m_Param.gaindB = fdB; CalcCoeffs(); }
    void GetB0B1B2C0C1P(Coefficients& coeffs) const { coeffs = m_Target; }

    float ProcessFrame(float x)
    {
        if (m_iRampCount > 0)
            Ramp();
        return Step(m_Current, x, m_fZ1, m_fZ2);
    }
    void ProcessFrame(float* pSample) { *pSample = ProcessFrame(*pSample); }

    Parameter m_Param;

private:
    static float Step(const Coefficients& c, float x, float& z1, float& z2)
    {
        x += 1e-10f;                                    // keeps the recursion away from denormals
        const float w = x - c.C0 * z2 - c.C1 * z1;
        const float y = (c.B1 * z1 + c.B2 * z2) + c.P * x + c.B0 * w;
        z2 = z1;
        z1 = w;
        return y;
    }
    void Ramp();

    int32_t m_iRampLength, m_iRampCount = 0;            // frames
    Coefficients m_Target, m_Current, m_Step;
    float m_fZ1 = 0.0f, m_fZ2 = 0.0f;
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
};
