#pragma once
#include "dsp/filters/BiquadDesign.h"
#include "framework/Gen.h"
#include <cmath>

inline namespace vxdsp {

// One second-order section as a node, in double precision. Its coefficients glide to a new design in a straight line.
// Setters and processing belong to one thread. The design function also serves code that runs sections of its own.
class CBiquad : public CGen
{
public:
    struct Parameter
    {
        // 0 to 12: the types of EBiquadType up to eBQAllPass2; the second-order shelves have their zeros mirrored and
        // take a slope up to 2 as q. 13 and 14: the RIAA recording curve times 0.1 and the playback curve times 10.
        // Anything else: silence.
        int32_t type = 0;
        float fs = 44100.0f;
        float freq = 1000.0f;
        float q = 0.70710677f;
        float ai = 1.2872f, bi = 0.4142f; // of low and high passes, which ignore q: prototype 1 + ai s + bi s^2
        float gain = 1.0f;                // linear
        float gaindB = 0.0f;              // for peaks and shelves
    };
    // w = x - C1 w1 - C0 w2,   y = B0 w + B1 w1 + B2 w2 + P x
    struct Coefficients
    {
        float B0 = 0.0f, B1 = 0.0f, B2 = 0.0f, C0 = 0.0f, C1 = 0.0f, P = 0.0f;
    };

    CBiquad(CProcData& procData, float fSmoothingMs);

    static Coefficients CalcCoefficients(Parameter param);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_pInput = In(pBuffer); }
    void SetOutput(long, float* pBuffer) override { m_pOutput = Out(pBuffer); }
    void Reset() override;
    void Process() override;

    void CalcCoeffs() { GlideTo(Design(m_Param)); }
    // A ready set, without a design
    void SetCoefficients(Coefficients c) { GlideTo({ c.P, c.C1, c.C0, c.B0, c.B1, c.B2 }); }
    void SetType(long lType)
    {
        m_Param.type = int32_t(lType);
        CalcCoeffs();
    }
    void SetAiBi(float ai, float bi)
    {
        m_Param.ai = ai;
        m_Param.bi = bi;
        CalcCoeffs();
    }
    void SetQi(float qi, float fi); // qi: Q of the poles; fi: a low-pass's -3 dB point / frequency
    void SetFrequency(float fHz);   // at most 0.45 of the sample rate
    void SetQ(float q)
    {
        m_Param.q = q;
        CalcCoeffs();
    }
    void SetGain(float fGain)
    {
        m_Param.gain = fGain;
        CalcCoeffs();
    }
    void SetGaindB(float fdB)
    {
        m_Param.gaindB = fdB;
        CalcCoeffs();
    }
    void GetB0B1B2C0C1P(Coefficients& coeffs) const { coeffs = Rounded(m_Target); }

    float ProcessFrame(float x)
    {
        if (m_iRampCount > 0)
            Ramp();
        const auto y = float(Step(m_Current, double(x + kBias), m_dZ1, m_dZ2));
        if (!std::isfinite(m_dZ1)) [[unlikely]] // NaN and infinity would stay for ever
            m_dZ1 = m_dZ2 = 0.0;
        return y;
    }
    void ProcessFrame(float* pSample) { *pSample = ProcessFrame(*pSample); }

    Parameter m_Param;

private:
    static TCoreCoeffs Design(const Parameter& param);
    static Coefficients Rounded(const TCoreCoeffs& c)
    {
        return { float(c.b0), float(c.b1), float(c.b2), float(c.a2), float(c.a1), float(c.direct) };
    }
    static constexpr float kBias = 1e-10f; // keeps the recursion away from denormals
    template <class V> static V Step(const TCoreCoeffs& c, V x, V& z1, V& z2)
    {
        const V w = x - c.a2 * z2 - c.a1 * z1;
        const V y = (c.b1 * z1 + c.b2 * z2) + c.direct * x + c.b0 * w;
        z2 = z1;
        z1 = w;
        return y;
    }
    void GlideTo(const TCoreCoeffs& target);
    void Ramp();

    int32_t m_iRampLength, m_iRampCount = 0; // frames
    TCoreCoeffs m_Target, m_Current, m_Step;
    double m_dZ1 = 0.0, m_dZ2 = 0.0;
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
};
}
