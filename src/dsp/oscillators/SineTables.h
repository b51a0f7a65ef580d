#pragma once
#include <cmath>

inline namespace vxdsp {

// One cycle of a sine in N steps, shared by all instances. Phases count in steps.
template <unsigned N> class SineLutTemplate
{
    static_assert((N & (N - 1)) == 0);

public:
    int getTwoPiUnits() const { return int(N); }
    const float* getLut() const { return s_Lut.m_a; } // N + 1 values

    float getValue(float x) const // interpolated; 0 <= x < N
    {
        const int i = int(x);
        return s_Lut.m_a[i] + (s_Lut.m_a[i + 1] - s_Lut.m_a[i]) * (x - float(i));
    }
    float getValueWrap(float x) const // any x
    {
        x -= std::floor(x * (1.0f / N)) * N;
        return x >= 0.0f && x < float(N) ? getValue(x) : 0.0f;
    }
    float getValueFast(float x) const { return s_Lut.m_a[int(x + 0.5f)]; } // the nearest value; 0 <= x < N

private:
    struct TLut
    {
        TLut()
        {
            for (unsigned i = 0; i <= N; ++i)
                m_a[i] = float(std::sin(2.0 * M_PI * double(i % N) / N));
        }
        alignas(32) float m_a[N + 1];
    };
    static inline const TLut s_Lut;
};

// Cosine and sine of N equal angles, in pairs
template <unsigned N> class SineCosineLutTemplate
{
public:
    int getTwoPiUnits() const { return int(N); }
    const float* getLut() const { return s_Lut.m_a; } // N + 1 pairs
    float getSineValue(int i) const { return s_Lut.m_a[2 * i + 1]; }
    float getCosineValue(int i) const { return s_Lut.m_a[2 * i]; }

private:
    struct TLut
    {
        TLut()
        {
            for (unsigned i = 0; i <= N; ++i) {
                m_a[2 * i] = float(std::cos(2.0 * M_PI * double(i) / N));
                m_a[2 * i + 1] = float(std::sin(2.0 * M_PI * double(i) / N));
            }
        }
        alignas(32) float m_a[2 * (N + 1)];
    };
    static inline const TLut s_Lut;
};

// Prepares a sine for the recursion y[n] = m_dCoeff * y[n - 1] - y[n - 2]
class CFastSin
{
public:
    CFastSin(float fFs, float fHz, float fPhase) : m_dHz(fHz), m_dPhase(fPhase) { SetSamplerate(fFs, false); }

    void SetSamplerate(float fFs, bool)
    {
        if (fFs > 1.0f) {
            m_dFs = fFs;
            m_bUpdate = true;
        }
    }
    void SetFrequencyInHz(float fHz, bool)
    {
        if (fHz > 0.0f) {
            m_dHz = fHz;
            m_bUpdate = true;
        }
    }
    // In radians
    void SetInitialPhase(float fPhase, bool)
    {
        m_dPhase = fPhase;
        m_bUpdate = true;
    }
    void Update()
    {
        const double dStep = 2.0 * M_PI * m_dHz / m_dFs;
        m_dCoeff = 2.0 * std::cos(dStep);
        m_dPrevious = std::sin(m_dPhase - dStep);
        m_dBefore = std::sin(m_dPhase - 2.0 * dStep);
        m_bUpdate = false;
    }

    double m_dFs = 44100.0, m_dHz, m_dPhase;
    double m_dCoeff = 0.0, m_dPrevious = 0.0, m_dBefore = 0.0;
    bool m_bUpdate = true; // a setting has changed since Update
};
}
