/*
 * Computes the coefficients of second-order filter sections, their magnitudes and the analog
 * prototypes that some of them start from. DesignBiquad turns a set of parameters into
 * TCoreCoeffs, whose direct part lies beside the recursive one. The prototype functions supply the
 * ai and bi that its low pass, high pass and eBQBandPass2 cases read, and MorphedButterworth
 * derives them from a table for one section of a steeper filter. To plot sections, FillSineTable
 * is called once for the frequencies and ApplyMagnitude then once per section with the same table.
 */
#include "dsp/filters/BiquadDesign.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The upper limit stays below 0.5, where tan(pi * fc) has its pole; the lower one keeps K finite,
// at about 3.2e6.
static constexpr double kMinFreq = 1e-7, kMaxFreq = 0.49; // times the sample rate
static constexpr double kMinQ = 1e-3;

// These also replace NaN
static double AtLeast(double d, double dMin) { return d > dMin ? d : dMin; }
static double AtMost(double d, double dMax) { return d < dMax ? d : dMax; }

// A slope near its limit makes the shelf overshoot
static double ShelfSlope(const TBiquadParams& params)
{
    const double dLevel = std::abs(params.m_dGaindB);
    // A boost of 12 dB allows a slope of 3.8, one of 24 dB 1.68; from about 37 dB on the floor of
    // 0.1 takes over.
    const double dLimit = params.m_dMaxSlope > 0.0 ? params.m_dMaxSlope
                          : dLevel < 21.0          ? 6.2 - 0.2 * dLevel
                                                   : 4.56 - 0.12 * dLevel;
    return AtMost(AtLeast(params.m_dQ, kMinQ), AtLeast(dLimit, 0.1));
}

// The second-order shelves, with the denominator's first term made 1
static TCoreCoeffs DesignShelf(double dOmega, double S, double dGaindB, bool bHigh)
{
    const double A = std::pow(10.0, dGaindB / 40.0);
    const double k = bHigh ? std::cos(dOmega) : -std::cos(dOmega); // a low shelf is a high shelf with z turned to -z
    // The term under the root turns negative when S is too steep for the gain: with A = 2, for S
    // above 5. It then counts as 0, which avoids a NaN.
    const double dSide = std::sqrt(std::max(0.0, (A * A + 1.0) / S - (A - 1.0) * (A - 1.0))) * std::sin(dOmega);
    const double dSign = bHigh ? 1.0 : -1.0;
    const double dScale = 1.0 / ((A + 1.0) - (A - 1.0) * k + dSide);
    TCoreCoeffs c;
    c.a1 = dSign * 2.0 * ((A - 1.0) - (A + 1.0) * k) * dScale;
    c.a2 = ((A + 1.0) - (A - 1.0) * k - dSide) * dScale;
    c.b0 = A * ((A + 1.0) + (A - 1.0) * k + dSide) * dScale;
    c.b1 = dSign * -2.0 * A * ((A - 1.0) + (A + 1.0) * k) * dScale;
    c.b2 = A * ((A + 1.0) + (A - 1.0) * k - dSide) * dScale;
    return c;
}

TCoreCoeffs DesignBiquad(const TBiquadParams& params)
{
    const double fc = std::isnan(params.m_dFreq) ? kMaxFreq : std::clamp(params.m_dFreq, kMinFreq, kMaxFreq);
    const double q = AtLeast(params.m_dQ, kMinQ);
    const double ai = params.m_Proto.ai, bi = params.m_Proto.bi;
    const double dGaindB = params.m_dGaindB;
    const bool bCut = dGaindB < 0.0;
    const double V = std::pow(10.0, dGaindB / 20.0);
    const double dTheta = M_PI * fc;
    // The bilinear transform: s becomes K * (1 - 1/z) / (1 + 1/z), which puts the prototype's
    // corner exactly at fc.
    const double K = 1.0 / std::tan(dTheta);

    TCoreCoeffs c;
    switch (params.m_lType) {
    case eBQLowPass:
    case eBQBandPass2: {
        const double D = 1.0 / (1.0 + ai * K + bi * K * K);
        c.a1 = 2.0 * (1.0 - bi * K * K) * D;
        c.a2 = (1.0 - ai * K + bi * K * K) * D;
        if (params.m_lType == eBQLowPass) {
            c.b0 = c.b2 = D;
            c.b1 = 2.0 * D;
        } else {
            c.b0 = K * D;
            c.b2 = -c.b0;
        }
        break;
    }
    case eBQHighPass: {
        const double D = 1.0 / (K * K + ai * K + bi);
        c.a1 = 2.0 * (bi - K * K) * D;
        c.a2 = (K * K - ai * K + bi) * D;
        c.b0 = c.b2 = K * K * D;
        c.b1 = -2.0 * c.b0;
        break;
    }
    case eBQBandPass:
    case eBQPeakBandOnly:
    case eBQPeak: {
        const bool bPeak = params.m_lType != eBQBandPass;
        // A peak's width is corrected for the frequency warping; a cut mirrors the boost of the same size.
        const double x = bPeak ? 1.0 / ((bCut ? q * V : q) * dTheta) : K / q;
        const double D = 1.0 / (K * K + x + 1.0);
        const double u = x * D;
        c.a1 = 2.0 * (1.0 - K * K) * D;
        c.a2 = 1.0 - 2.0 * u;
        // At the centre the band pass part has gain 1, so the direct path plus V - 1 times that
        // part gives V there; far from the centre only the direct 1 is left. eBQPeakBandOnly keeps
        // that path at 0.
        c.b0 = bPeak ? (V - 1.0) * u : u;
        c.b2 = -c.b0;
        c.direct = params.m_lType == eBQPeak;
        break;
    }
    case eBQHighShelf1: {
        // For a cut the pole moves down by V, which brings the zero close to where a boost of the
        // same size has its pole. With -6 dB, V is about 0.5 and the angle is halved.
        const double Km = 1.0 / std::tan(bCut ? dTheta * V : dTheta);
        const double u = Km / (Km + 1.0);
        c.a1 = 1.0 - 2.0 * u;
        c.b0 = (V - 1.0) * u;
        c.b1 = -c.b0;
        c.direct = 1.0;
        break;
    }
    case eBQLowShelf1: {
        const double u = 1.0 / ((bCut ? V / dTheta : K) + 1.0);
        c.a1 = 2.0 * u - 1.0;
        c.b0 = c.b1 = (V - 1.0) * u;
        c.direct = 1.0;
        break;
    }
    case eBQHighShelf2: c = DesignShelf(2.0 * dTheta, ShelfSlope(params), dGaindB, true); break;
    case eBQLowShelf2: c = DesignShelf(2.0 * dTheta, ShelfSlope(params), dGaindB, false); break;
    case eBQHighShelfMirrored:
        c = DesignShelf(2.0 * dTheta, ShelfSlope(params), dGaindB, true);
        // Reversing the numerator keeps the magnitude and changes the phase only. The direct path
        // is 0 here, so b0 to b2 are the whole numerator.
        std::swap(c.b0, c.b2);
        break;
    case eBQLowPass1: {
        const double u = 1.0 / (K + 1.0);
        c.a1 = 2.0 * u - 1.0;
        c.b0 = c.b1 = u;
        break;
    }
    case eBQHighPass1: {
        const double v = K / (K + 1.0);
        c.a1 = 1.0 - 2.0 * v;
        c.b0 = v;
        c.b1 = -v;
        break;
    }
    case eBQAllPass1: {
        // The limit holds from fc = 0.49 / 1.5537, about 0.315, upwards; the corner then stays
        // where it is.
        const double k = 1.0 / std::tan(std::min(1.5537 * dTheta, 0.49 * M_PI)); // beyond pi/2 it would be unstable
        c.a1 = c.b0 = (1.0 - k) / (1.0 + k);
        c.b1 = 1.0;
        break;
    }
    case eBQAllPass2: {
        const double x = K / q;
        const double D = 1.0 / (K * K + x + 1.0);
        c.a1 = c.b1 = 2.0 * (1.0 - K * K) * D;
        c.a2 = c.b0 = (K * K - x + 1.0) * D;
        c.b2 = 1.0;
        break;
    }
    case eBQResonator:
        c.a1 = -2.0 * std::cos(2.0 * dTheta);
        c.a2 = 1.0;
        c.b0 = 1.0;
        break;
    case eBQResonatorBandPass: {
        // With fc 0.1 and Q 1, r is 1 - 0.314 = 0.686. A very low Q would make it negative, so it
        // ends at 0.
        const double r = AtLeast(1.0 - dTheta / q, 0.0); // half the bandwidth off the unit circle
        c.a1 = -(1.0 + r * r) * std::cos(2.0 * dTheta);
        c.a2 = r * r;
        c.b0 = 0.5 * (1.0 - r * r);
        c.b2 = -c.b0;
        break;
    }
    case eBQNotch: {
        const double dAlpha = std::sin(2.0 * dTheta) / (2.0 * q);
        const double D = 1.0 / (1.0 + dAlpha);
        c.a1 = c.b1 = -2.0 * std::cos(2.0 * dTheta) * D;
        c.a2 = (1.0 - dAlpha) * D;
        c.b0 = c.b2 = D;
        break;
    }
    default: break;
    }
    // The gain goes to the numerator and the direct path; a1 and a2 must stay as they are, or the
    // poles would move.
    c.direct *= params.m_dGain;
    c.b0 *= params.m_dGain;
    c.b1 *= params.m_dGain;
    c.b2 *= params.m_dGain;
    return c;
}

void FillSineTable(double dFs, const float* pfFreqs, long lCount, double* pdTable)
{
    for (long i = 0; i < lCount; ++i) {
        const double w = 2.0 * M_PI / dFs * double(pfFreqs[i]);
        pdTable[i] = std::sin(w);
        pdTable[lCount + i] = std::cos(w);
        pdTable[2 * lCount + i] = std::sin(2.0 * w);
        pdTable[3 * lCount + i] = std::cos(2.0 * w);
    }
}

void ApplyMagnitude(const TCoreCoeffs& c, const double* pdTable, const float* pIn, float* pOut, long lCount)
{
    // Brings the direct path over the common denominator: direct * (1 + a1/z + a2/z^2) is added to
    // the numerator.
    const double n0 = c.direct + c.b0, n1 = c.direct * c.a1 + c.b1, n2 = c.direct * c.a2 + c.b2;
    const double* pS1 = pdTable;
    const double* pC1 = pdTable + lCount;
    const double* pS2 = pdTable + 2 * lCount;
    const double* pC2 = pdTable + 3 * lCount;
    for (long i = 0; i < lCount; ++i) {
        // 1/z is cos - j sin; the minus can be left out because the imaginary parts are only
        // squared. pIn[i] is read before pOut[i] is written, so both may be one buffer.
        const double nr = n0 + n1 * pC1[i] + n2 * pC2[i], ni = n1 * pS1[i] + n2 * pS2[i];
        const double dr = 1.0 + c.a1 * pC1[i] + c.a2 * pC2[i], di = c.a1 * pS1[i] + c.a2 * pS2[i];
        pOut[i] = pIn[i] * float(std::sqrt((nr * nr + ni * ni) / (dr * dr + di * di)));
    }
}

// Solves (1 - bi)^2 + bi / q^2 = 1 / e for the larger root: power gain e at the corner
static double LevelMatchedBi(double q2, double e)
{
    // With q2 = 0.5 and e = 0.5 the root is 0.5 and bi is 1, the Butterworth prototype. A level
    // that this Q cannot reach makes the radicand negative, which counts as 0.
    const double dRoot = std::sqrt(std::max(0.0, 4.0 * e * q2 * q2 + e * e - 4.0 * e * e * q2));
    return (dRoot - (e - 2.0 * e * q2)) / (2.0 * e * q2);
}

TPrototype PrototypeForQ(float fQ, float fAttenuation)
{
    const double q = AtLeast(fQ, kMinQ), q2 = q * q;
    const double dBlend = std::clamp(2.0 * (q2 - 0.5), 0.0, 1.0); // the attenuation fades to 3 dB as Q rises
    const double e = std::pow(10.0, -0.1 * (3.0 * dBlend + std::abs(double(fAttenuation)) * (1.0 - dBlend)));
    // Above Q 0.7071 bi follows only the fading attenuation, and Q enters through ai: Q 2 gives bi
    // about 0.998 and ai about 0.499, with the resonance nearly at the corner.
    const double bi = LevelMatchedBi(std::min(q2, 0.5), e);
    return { std::sqrt(bi) / q, bi };
}

TPrototype PrototypeForPoles(float fQ, float fRatio)
{
    const double q = AtLeast(fQ, kMinQ), q2 = q * q, r = AtLeast(fRatio, 1e-6);
    // Solves (1 - b)^2 + b / q^2 = 2, the half-power point, for b = bi * r^2. With Q 0.7071 a
    // ratio of 1 gives bi = 1 and a ratio of 2 gives 0.25.
    const double bi = (2.0 * q2 - 1.0 + std::sqrt(8.0 * q2 * q2 - 4.0 * q2 + 1.0)) / (2.0 * q2 * r * r);
    return { std::sqrt(bi) / q, bi };
}

// Power gain at the corner in dB and Q, each at five resonances with straight lines between
static constexpr float kResonances[5] = { 0.1f, 0.5f, 0.7071078f, 1.0f, 100.0f };
static constexpr float kInvSqrt2 = 0.7071078f, kNever = 1000.0f;
static constexpr struct
{
    int m_iOrder, m_iSection;
    bool m_bFirstOrder;
    float m_adB[5], m_aQ[5];
    float m_fResonant; // above it the section is a plain resonance at the corner
} kSections[] = {
    { 1, 1, true, { -3.01f, -3.01f, -3.01f, -3.01f, -3.01f }, {}, 0.0f },
    { 2, 1, false, { -3.01f, -3.01f, -3.01f, -3.01f, -3.01f }, { 0.1f, 0.5f, 0.7071078f, 1.0f, 100.0f }, kInvSqrt2 },
    { 3, 1, true, { -1.0f, -1.0f, -3.01f, -1.5f, -1.5f }, {}, 0.0f },
    { 3, 2, false, { -2.01f, -2.01f, 0.0f, 0.0f, 0.0f }, { 0.1f, 0.5f, 1.0f, 1.1892f, 118.920006f }, kInvSqrt2 },
    { 4, 1, false, { -1.505f, -1.505f, -5.33f, -4.5f, -4.5f }, { 0.1f, 0.5f, 0.54f, 0.7071078f, 0.7071078f }, kNever },
    { 4, 2, false, { -1.505f, -1.505f, 2.322f, 0.0f, 0.0f }, { 0.1f, 0.5f, 1.31f, 1.6818f, 168.18001f }, kInvSqrt2 },
    { 6,
      1,
      false,
      { -1.003f, -1.003f, -5.72f, -3.01f, -3.01f },
      { 0.2f, 0.5f, 0.52f, 0.7071078f, 0.7071078f },
      kNever },
    { 6,
      2,
      false,
      { -1.003f, -1.003f, -3.01f, -3.01f, -3.01f },
      { 0.2f, 0.5f, 0.7071078f, 0.7071078f, 0.7071078f },
      kNever },
    { 6, 3, false, { -1.003f, -1.003f, 5.72f, 0.0f, 0.0f }, { 0.2f, 0.5f, 1.932f, 2.0f, 200.0f }, kInvSqrt2 },
    { 8,
      1,
      false,
      { -0.7525f, -0.7525f, -5.8522f, -2.006f, -2.006f },
      { 0.25f, 0.5f, 0.5098f, 0.7071078f, 0.7071078f },
      kNever },
    { 8,
      2,
      false,
      { -0.7525f, -0.7525f, -4.4173f, -2.006f, -2.006f },
      { 0.25f, 0.5f, 0.601f, 0.7071078f, 0.7071078f },
      kNever },
    { 8,
      3,
      false,
      { -0.7525f, -0.7525f, -0.9151f, -2.006f, -2.006f },
      { 0.25f, 0.5f, 0.9f, 0.7071078f, 0.7071078f },
      kNever },
    { 8, 4, false, { -0.7525f, -0.7525f, 8.174f, 0.0f, 0.0f }, { 0.25f, 0.5f, 2.563f, 2.0f, 200.0f }, kInvSqrt2 },
};

static double AtResonance(const float (&aValues)[5], float fResonance)
{
    // Written with ! so that NaN takes the first value as well.
    if (!(fResonance > kResonances[0]))
        return aValues[0];
    for (int i = 0; i < 4; ++i)
        if (fResonance < kResonances[i + 1])
            return aValues[i] + (aValues[i + 1] - aValues[i]) *
                                    double((fResonance - kResonances[i]) / (kResonances[i + 1] - kResonances[i]));
    return aValues[4];
}

bool MorphedButterworth(float fResonance, int iOrder, int iSection, TButterworthSection& section)
{
    for (const auto& s : kSections) {
        if (s.m_iOrder != iOrder || s.m_iSection != iSection)
            continue;
        section.m_bFirstOrder = s.m_bFirstOrder;
        section.m_dPower = std::pow(10.0, 0.1 * AtResonance(s.m_adB, fResonance));
        // The Q row of a first-order section is all zeros and must not be divided by. m_Proto
        // stays as it was; such a section needs only m_dPower, for FrequencyScale.
        if (s.m_bFirstOrder)
            return true;
        const double q = AtResonance(s.m_aQ, fResonance);
        // On its way from damped to resonant the last section of order 8 passes levels that no filter of its Q has
        constexpr double kLeast = 0.002;
        const double bi = fResonance > s.m_fResonant ? 1.0 : std::max(LevelMatchedBi(q * q, section.m_dPower), kLeast);
        section.m_Proto = { std::sqrt(bi) / q, bi };
        return true;
    }
    return false;
}

double TButterworthSection::FrequencyScale(bool bLowPass) const
{
    // A first-order low pass has the power P = 1 / (1 + (f / fc)^2), solved here for fc / f. With
    // -1 dB, P is 0.794 and the factor 1.965; a high pass takes the reciprocal, 0.509. P must be
    // below 1.
    const double dRatio = std::sqrt(m_dPower / (1.0 - m_dPower));
    return bLowPass ? dRatio : 1.0 / dRatio;
}
}
