/*
 * Runs one second-order section whose coefficients can glide instead of jumping. The setters alter
 * m_Param and redesign at once; GlideTo then makes the result the target and computes a step per
 * frame. A glide advances only as frames are processed: Process goes frame by frame while it lasts
 * and finishes with a loop on fixed coefficients. Both paths continue from the same state, m_dZ1
 * and m_dZ2.
 */
#include "dsp/filters/Biquad.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The bilinear transform, not prewarped, of (1 + s t2)(1 + s p) / ((1 + s t1)(1 + s t3)). The time constant p puts a
// zero near the top of the band, where the transform alone would fall too low.
static TCoreCoeffs DesignRIAA(double fs, bool bPlayback)
{
    const double T = 1.0 / fs, t1 = 3180e-6, t2 = 318e-6, t3 = 75e-6, p = 0.3629773 * T + 2.43764e-7;
    // Coefficients of z^0, z^-1 and z^-2 after replacing s by 2 / T * (1 - z^-1) / (1 + z^-1) and
    // clearing the fractions.
    const double n[3] = { (T + 2.0 * p) * (T + 2.0 * t2), 2.0 * T * T - 8.0 * p * t2, (T - 2.0 * p) * (T - 2.0 * t2) };
    const double d[3] = { (T + 2.0 * t1) * (T + 2.0 * t3), 2.0 * T * T - 8.0 * t1 * t3,
                          (T - 2.0 * t1) * (T - 2.0 * t3) };
    const double* pOver = bPlayback ? n : d;
    const double* pUnder = bPlayback ? d : n;
    // Step assumes a leading denominator coefficient of 1, hence the division by pUnder[0].
    const double dScale = (bPlayback ? 10.0 : 0.1) / pUnder[0];
    return {
        0.0, pUnder[1] / pUnder[0], pUnder[2] / pUnder[0], dScale * pOver[0], dScale * pOver[1], dScale * pOver[2]
    };
}

// A shelf with a steeper slope than this quotient rings for ever
static double MaxSlope(double dGaindB)
{
    const double A = std::pow(10.0, dGaindB / 40.0);
    // At 0 dB, A is 1 and the quotient infinite, so the limit is 2. At 40 dB, A is 10 and the
    // limit is 0.9 * 101 / 81 = 1.12.
    return std::min(2.0, 0.9 * (A * A + 1.0) / ((A - 1.0) * (A - 1.0)));
}

TCoreCoeffs CBiquad::Design(const Parameter& param)
{
    if (param.type == 13 || param.type == 14) {
        TCoreCoeffs c = DesignRIAA(param.fs, param.type == 14);
        c.b0 *= param.gain;
        c.b1 *= param.gain;
        c.b2 *= param.gain;
        return c;
    }
    if (param.type < 0 || param.type > 12)
        return {};
    const bool bShelf = param.type == eBQHighShelf2 || param.type == eBQLowShelf2;
    TCoreCoeffs c = DesignBiquad({ param.type,
                                   double(param.freq) / double(param.fs),
                                   param.q,
                                   param.gain,
                                   param.gaindB,
                                   { param.ai, param.bi },
                                   bShelf ? MaxSlope(param.gaindB) : 0.0 });
    if (bShelf)
        std::swap(c.b0, c.b2);
    return c;
}

CBiquad::Coefficients CBiquad::CalcCoefficients(Parameter param) { return Rounded(Design(param)); }

CBiquad::CBiquad(CProcData& procData, float fSmoothingMs)
    : CGen(procData), m_iRampLength(int32_t(fSmoothingMs * 0.001f * procData.m_fFs))
{
    m_Param.fs = procData.m_fFs;
    m_Target = m_Current = Design(m_Param);
}

void CBiquad::Reset()
{
    m_dZ1 = m_dZ2 = 0.0;
    m_Current = m_Target;
    m_iRampCount = 0;
}

template <class F> static TCoreCoeffs Combine(const TCoreCoeffs& a, const TCoreCoeffs& b, F&& f)
{
    return { f(a.direct, b.direct), f(a.a1, b.a1), f(a.a2, b.a2), f(a.b0, b.b0), f(a.b1, b.b1), f(a.b2, b.b2) };
}

void CBiquad::GlideTo(const TCoreCoeffs& target)
{
    m_Target = target;
    m_iRampCount = m_iRampLength;
    if (m_iRampLength < 1) {
        m_Current = target;
        return;
    }
    const double dPerFrame = 1.0 / double(m_iRampLength);
    // The step starts from the coefficients in use, so a new target in mid-glide causes no jump.
    m_Step = Combine(m_Target, m_Current, [=](double dTo, double dFrom) { return (dTo - dFrom) * dPerFrame; });
}

void CBiquad::Ramp()
{
    // Counting back from the target makes the last frame hit it exactly, without summed rounding
    // errors. From 0 to 1 in 4 frames, 0.75, 0.5, 0.25 and 0 are subtracted, giving 0.25, 0.5,
    // 0.75 and 1.
    const double dLeft = double(--m_iRampCount);
    m_Current = Combine(m_Target, m_Step, [=](double dTo, double dStep) { return dTo - dLeft * dStep; });
}

void CBiquad::SetQi(float qi, float fi)
{
    const TPrototype proto = PrototypeForPoles(qi, fi);
    SetAiBi(float(proto.ai), float(proto.bi));
}

void CBiquad::SetFrequency(float fHz)
{
    // Keeps the design below half the sample rate: at 48 kHz the limit is 21.6 kHz.
    m_Param.freq = std::min(fHz, 0.45f * m_pProcData.m_fFs);
    CalcCoeffs();
}

void CBiquad::Process()
{
    if (!m_lUsed)
        return;
    const long lFrames = m_pProcData.m_lFrames;
    const float* pIn = m_pInput;
    float* pOut = m_pOutput;
    long i = 0;
    for (; i < lFrames && m_iRampCount > 0; ++i)
        pOut[i] = ProcessFrame(pIn[i]);

    // Everything twice: for single doubles the compiler's copies from register to register wait for the old content
    const auto twice = [](double d) { return TDouble2{ d, d }; };
    const TCoreCoeffs c = m_Current;
    TDouble2 z1 = twice(m_dZ1), z2 = twice(m_dZ2);
    for (; i < lFrames; ++i)
        pOut[i] = float(Step(c, twice(pIn[i] + kBias), z1, z2)[0]);
    // One test on the sum covers both states, since NaN or infinity in either makes it non-finite.
    const bool bSound = std::isfinite(z1[0] + z2[0]); // NaN and infinity would stay for ever
    m_dZ1 = bSound ? z1[0] : 0.0;
    m_dZ2 = bSound ? z2[0] : 0.0;
}
}
