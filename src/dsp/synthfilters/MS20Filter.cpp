#include "dsp/synthfilters/ModelledFilter.h"

struct TMS20State
{
    TFloat4 g1Last, g2Last, kLast; // gains of the sample before
    TFloat4 g1, g2, k;             // averaged with it
    TFloat4 p, n, d1, d2;          // (1 + g1)(1 + g2), 1 / loop, 1 / (1 + g1), 1 / (1 + g2)
    TFloat4 s1, s2, z;             // integrators, high-pass
};

// Two saturating integrators in a resonant loop whose feedback saturates too. The mode says where the input enters the
// circuit; a bias makes the saturation asymmetric, and a 5 Hz high-pass behind it takes away the offset.
class CMS20TFilter final : public CModelledFilter<CMS20TFilter, TMS20State>
{
public:
    static constexpr bool kVoiceLanes = true;

    using CModelledFilter::CModelledFilter;

    TControls Controls(float fCutoff, float fResonance, float fDrive) const
    {
        const float fGain = 0.41f * std::exp2(4.0f * fDrive);
        return { 1.0069879f * GetLUTFreq(fCutoff), 2.2222223f / 1.0034878f * fResonance, fGain,
                 (2.1f * fGain + 5.937483f) / (6.2095442f * fGain) };
    }

    void Clear(TMS20State& s, const TControls& c)
    {
        m_fHighPass = 15.707964f * m_pProcData.m_fInvFs;
        s.g1Last = s.g2Last = s.g1 = s.g2 = Splat4(c.m_fCutoff);
        s.kLast = s.k = Splat4(c.m_fResonance);
        Factors(s, m_fHighPass);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        const float a = m_fHighPass;
        const float fLow = lMode == 0, fBand = lMode == 1, fHigh = lMode == 2;
        frames([=](TFloat4 x, TMS20State& s, const auto& c) { return Sample(x, s, c, a, fLow, fBand, fHigh); });
    }

private:
    static void Factors(TMS20State& s, float a)
    {
        s.p = (1.0f + s.g1) * (1.0f + s.g2);
        s.n = 1.0f / (s.p * (1.0f + a) - s.k * s.g2);
        s.d1 = 1.0f / (1.0f + s.g1);
        s.d2 = 1.0f / (1.0f + s.g2);
    }

    template <class TC>
    static TFloat4 Sample(TFloat4 vIn, TMS20State& s, const TC& c, float a, float fLow, float fBand, float fHigh)
    {
        const TFloat4 u = c.m_fDrive * vIn, xL = fLow * u, xB = fBand * u, xH = fHigh * u;
        TFloat4 y, e, w1, f, w2;
        const auto Solve = [&] {
            y = s.n * (s.p * s.z + (1.0f + s.g1) * (xH + s.s2) + s.g2 * (xB + s.g1 * xL + s.s1));
            e = xL - xB - s.k * y;
            w1 = s.d1 * (s.g1 * e + s.s1);
            f = s.k * y + xB + w1 - xH;
            w2 = s.d2 * (s.g2 * f + s.s2);
        };
        Solve();
        const TFloat4 g1 = c.m_fCutoff * SaturationFactor(0.4139696f * (e - w1 + 0.35f));
        const TFloat4 g2 = c.m_fCutoff * SaturationFactor(0.4139696f * (f - w2 + 0.35f));
        const TFloat4 v = 0.6912f * c.m_fResonance * y, v2 = v * v;
        const TFloat4 k =
            c.m_fResonance * (0.192f + 0.808f * (v2 * (v2 + 105.0f) + 945.0f) / (v2 * (15.0f * v2 + 420.0f) + 945.0f));
        s.g1 = 0.5f * (g1 + s.g1Last);
        s.g2 = 0.5f * (g2 + s.g2Last);
        s.k = 0.5f * (k + s.kLast);
        s.g1Last = g1;
        s.g2Last = g2;
        s.kLast = k;
        Factors(s, a);
        Solve();
        s.s1 += 2.0f * s.g1 * (e - w1);
        s.s2 += 2.0f * s.g2 * (f - w2);
        s.z -= 2.0f * a * y;
        return c.m_fLevel * y;
    }

    float m_fHighPass = 0.0f;
};

CMMFilterType* NewFilterModelMS20(const TMMFilterArgs& args) { return new CMS20TFilter(args); }
