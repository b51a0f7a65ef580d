#pragma once
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A second-order filter for loops, made of two integrators: a new frequency makes it neither jump nor ring up
class CTwoPole
{
public:
    // The low-pass 1 / (1 + s / Q + s^2) and its band-pass; the frequency is limited to 0.45 of the sample rate
    void Set(float fHz, float fQ, float fFs) { SetWarped(std::tan(M_PI * std::min(fHz / fFs, 0.45f)), 1.0 / fQ); }
    // The prototype 1 / (1 + a s + b s^2) with s = 1 at the frequency
    void SetPrototype(float fHz, double a, double b, float fFs)
    {
        SetWarped(std::tan(M_PI * std::min(fHz / fFs, 0.45f)) / std::sqrt(b), a / std::sqrt(b));
    }
    // A band pass with its centre at the angle (radians) and its poles at the radius in the z plane
    void SetPoles(double dRadius, double dAngle)
    {
        const double g = std::tan(0.5 * dAngle), r2 = dRadius * dRadius;
        const float fBefore = m_fDamping;
        SetWarped(g, (1.0 + g * g) / g * (1.0 - r2) / (1.0 + r2));
        if (m_fDamping > fBefore) { // what a narrow band has stored would burst out of a wide one
            m_fBand *= fBefore / m_fDamping;
            m_fLow *= fBefore / m_fDamping;
        }
    }

    void Reset() { m_fBand = m_fLow = 0.0f; }
    float LowPass(float x)
    {
        Step(x);
        return m_fLowOut;
    }
    float BandPass(float x) // 0 dB at the centre
    {
        Step(x);
        return m_fDamping * m_fBandOut;
    }
    bool IsFinite() const { return std::isfinite(m_fBand + m_fLow); }

private:
    void SetWarped(double g, double k)
    {
        const double a = 1.0 / (1.0 + g * (g + k));
        m_fA = float(a);
        m_fAG = float(a * g);
        m_fAGG = float(a * g * g);
        m_fDamping = float(k);
    }
    void Step(float x)
    {
        const float d = x - m_fLow;
        m_fBandOut = m_fA * m_fBand + m_fAG * d;
        m_fLowOut = m_fLow + m_fAG * m_fBand + m_fAGG * d;
        m_fBand = 2.0f * m_fBandOut - m_fBand;
        m_fLow = 2.0f * m_fLowOut - m_fLow;
    }

    float m_fA = 0.0f, m_fAG = 0.0f, m_fAGG = 0.0f, m_fDamping = 1.0f;
    float m_fBand = 0.0f, m_fLow = 0.0f, m_fBandOut = 0.0f, m_fLowOut = 0.0f;
};
}
