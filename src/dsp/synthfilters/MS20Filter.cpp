#include "dsp/synthfilters/ModelledFilter.h"

struct TMS20State
{
    TFloat4 g1, g2, k;       // gains of the integrators and of the feedback, of the sample before
    TFloat4 yz, y1, y2, yIn; // shares of the high-pass, the integrators and the input in the output
    TFloat4 r1, r2, kMean;   // gain / (1 + gain), feedback: averaged with the sample before
    TFloat4 s1, s2, z;       // integrators, high-pass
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
        const float g = c.m_fCutoff, n = 1.0f / ((1.0f + g) * (1.0f + g) * (1.0f + m_fHighPass) - c.m_fResonance * g);
        s.g1 = s.g2 = Splat4(g);
        s.k = s.kMean = Splat4(c.m_fResonance);
        s.r1 = s.r2 = Splat4(g / (1.0f + g));
        s.yz = Splat4((1.0f + g) * (1.0f + g) * n);
        s.y1 = Splat4(g * n);
        s.y2 = Splat4((1.0f + g) * n);
        s.yIn = Splat4(g * g * n);
    }

    template <class F> void Run(long lMode, F&& frames) const
    {
        const float a = m_fHighPass;
        const float fLow = lMode == 0, fBand = lMode == 1, fHigh = lMode == 2;
        frames([=](TFloat4 x, TMS20State& s, const auto& c) { return Sample(x, s, c, a, fLow, fBand, fHigh); });
    }

private:
    // Every sample waits for the last one, so what waits for the output y is a single step: a sum and a share of y. Of
    // two products that are added, the later one stands first: it is joined with the addition.
    template <class TC>
    static TFloat4 Sample(TFloat4 vIn, TMS20State& s, const TC& c, float a, float fLow, float fBand, float fHigh)
    {
        const auto g = c.m_fCutoff, k = c.m_fResonance;
        const TFloat4 u = c.m_fDrive * vIn, xL = fLow * u, xB = fBand * u, xH = fHigh * u;

        // With the gains of the sample before
        TFloat4 d1 = 1.0f - s.r1, vFeedback = d1 * s.kMean;
        const TFloat4 d2 = 1.0f - s.r2;
        TFloat4 y = (s.y1 * s.s1 + (s.yz * s.z + s.y1 * xB)) + (s.y2 * s.s2 + (s.y2 * xH + s.yIn * xL));
        const TFloat4 vBias = 0.4139696f * (d2 * (s.r1 * (xL - xB) + (xB - xH)) + 0.35f);
        const TSaturation first((0.4139696f * (d1 * (xL - xB) + 0.35f) - (0.4139696f * d1) * s.s1) -
                                (0.4139696f * vFeedback) * y),
            second((0.4139696f * d2 * vFeedback) * y + ((0.4139696f * d2) * (d1 * s.s1 - s.s2) + vBias));
        const TFloat4 v = 0.6912f * k * y, v2 = v * v, v4 = v2 * v2;
        const TFloat4 vOver = v4 + (105.0f * v2 + 945.0f), vUnder = 15.0f * v4 + (420.0f * v2 + 945.0f);

        // The new gains are averages with the last ones. All are quotients, brought to one division for the output:
        // g1 = n1 / (2 under1), 1 + g1 = m1 / (2 under1)
        const TFloat4 n1 = g * first.m_vOver + s.g1 * first.m_vUnder, n2 = g * second.m_vOver + s.g2 * second.m_vUnder;
        const TFloat4 m1 = 2.0f * first.m_vUnder + n1, m2 = 2.0f * second.m_vUnder + n2;
        const TFloat4 nk = 0.404f * k * vOver + (0.096f * k + 0.5f * s.k) * vUnder;
        const TFloat4 n = vUnder / (((1.0f + a) * vUnder * m1) * m2 - (2.0f * first.m_vUnder * nk) * n2);
        y = n * (m1 * (m2 * s.z + 2.0f * second.m_vUnder * (xH + s.s2)) +
                 n2 * (2.0f * first.m_vUnder * (xB + s.s1) + n1 * xL));
        s.yz = n * (m1 * m2);
        s.y1 = n * (2.0f * first.m_vUnder * n2);
        s.y2 = n * (2.0f * second.m_vUnder * m1);
        s.yIn = n * (n1 * n2);
        s.r1 = n1 / m1;
        s.r2 = n2 / m2;
        s.kMean = nk / vUnder;
        s.g1 = g * first.m_vOver / first.m_vUnder;
        s.g2 = g * second.m_vOver / second.m_vUnder;
        s.k = k * (0.192f + 0.808f * vOver / vUnder);

        d1 = 1.0f - s.r1;
        vFeedback = 2.0f * s.kMean;
        const TFloat4 f = d1 * s.s1 + (s.r1 * (xL - xB) + (xB - xH));
        s.s1 = (s.s1 + 2.0f * s.r1 * (xL - xB - s.s1)) - (s.r1 * vFeedback) * y;
        s.s2 = (s.r2 * d1 * vFeedback) * y + (s.s2 + 2.0f * s.r2 * (f - s.s2));
        s.z -= 2.0f * a * y;
        return c.m_fLevel * y;
    }

    float m_fHighPass = 0.0f;
};

CMMFilterType* NewFilterModelMS20(const TMMFilterArgs& args) { return new CMS20TFilter(args); }
