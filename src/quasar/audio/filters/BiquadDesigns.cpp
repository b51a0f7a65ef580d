/*
 * Turns a frequency, a width and a gain into the five coefficients of a second-order section.
 * TAngle works out the cosine and the width term for the bilinear-transform designs, LowPass to
 * Peaking; each builds its own numerator from them, and Store scales the result to a0 = 1.
 * MatchedPeaking places its poles without that transform, and the shelf does its own sums in
 * float, for a recursion that adds its feedback. The sums don't read the old coefficients, so a
 * design depends on its arguments alone.
 */
#include "quasar/audio/filters/BiquadDesigns.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

namespace {

double Sinh(double x) // std::sinh takes three times as long
{
    // Near 0, e and 1 / e are almost equal and their difference would lose digits. The first term
    // left out of the series, x^9 / 362880, is about 5e-11 at 0.3.
    if (x < 0.3)
        return x * (1.0 + x * x / 6.0 * (1.0 + x * x / 20.0 * (1.0 + x * x / 42.0)));
    const double e = std::exp(x);
    return 0.5 * (e - 1.0 / e);
}

struct TAngle
{
    TAngle(float fs, float f, float qOrBandwidth, bool useQ)
    {
        // Sine and cosine of half the angle, which is below pi / 2, by their series: exact to 1e-10
        const double x = M_PI * double(f) / double(fs), x2 = x * x;
        const double s1 =
            x * (1.0 + x2 * (-1.0 / 6 +
                             x2 * (1.0 / 120 + x2 * (-1.0 / 5040 + x2 * (1.0 / 362880 +
                                                                         x2 * (-1.0 / 39916800 +
                                                                               x2 * (1.0 / 6227020800 +
                                                                                     x2 * (-1.0 / 1307674368000))))))));
        const double c1 =
            1.0 +
            x2 * (-0.5 + x2 * (1.0 / 24 +
                               x2 * (-1.0 / 720 +
                                     x2 * (1.0 / 40320 + x2 * (-1.0 / 3628800 +
                                                               x2 * (1.0 / 479001600 + x2 * (-1.0 / 87178291200)))))));
        // Double-angle formulas lead back to the full angle: a quarter of the sample rate has x =
        // pi / 4, so s = 1 and c = 0.
        const double s = 2.0 * s1 * c1;
        c = 1.0 - 2.0 * s1 * s1;
        // x / s grows towards half the sample rate, which makes up for the transform squeezing the
        // band there. With a bandwidth, f must be above 0, or x / s is 0 / 0.
        alpha = useQ ? s / (2.0 * double(qOrBandwidth)) : s * Sinh(M_LN2 * double(qOrBandwidth) * x / s);
    }
    double c, alpha;
};

void Store(TBiquadCoeffs& to, double a0, double b0, double b1, double b2, double a1, double a2)
{
    const double r = 1.0 / a0;
    to = { float(b0 * r), float(b1 * r), float(b2 * r), float(a1 * r), float(a2 * r) };
}

} // namespace

void TBiquadCoeffs::LowPass(float fs, float f, float qOrBandwidth, bool useQ)
{
    const TAngle w(fs, f, qOrBandwidth, useQ);
    const double b = 1.0 - w.c;
    // The numerator adds up to 2 b and the denominator to 2 - 2 c, which is the same, so the gain
    // at 0 Hz is 1.
    Store(*this, 1.0 + w.alpha, 0.5 * b, b, 0.5 * b, -2.0 * w.c, 1.0 - w.alpha);
}

void TBiquadCoeffs::HighPass(float fs, float f, float qOrBandwidth, bool useQ)
{
    const TAngle w(fs, f, qOrBandwidth, useQ);
    const double b = 1.0 + w.c;
    Store(*this, 1.0 + w.alpha, 0.5 * b, -b, 0.5 * b, -2.0 * w.c, 1.0 - w.alpha);
}

void TBiquadCoeffs::Notch(float fs, float f, float qOrBandwidth, bool useQ)
{
    const TAngle w(fs, f, qOrBandwidth, useQ);
    Store(*this, 1.0 + w.alpha, 1.0, -2.0 * w.c, 1.0, -2.0 * w.c, 1.0 - w.alpha);
}

void TBiquadCoeffs::AllPass(float fs, float f, float qOrBandwidth, bool useQ)
{
    const TAngle w(fs, f, qOrBandwidth, useQ);
    // The numerator is the denominator in reverse order, so only the phase changes.
    Store(*this, 1.0 + w.alpha, 1.0 - w.alpha, -2.0 * w.c, 1.0 + w.alpha, -2.0 * w.c, 1.0 - w.alpha);
}

void TBiquadCoeffs::BandPass(float fs, float f, float bandwidth, float gain)
{
    const TAngle w(fs, f, bandwidth, false);
    const double b = double(gain) * w.alpha;
    Store(*this, 1.0 + w.alpha, b, 0.0, -b, -2.0 * w.c, 1.0 - w.alpha);
}

void TBiquadCoeffs::Peaking(float fs, float f, float bandwidth, float gainDb)
{
    const TAngle w(fs, f, bandwidth, false);
    // 10^(gainDb / 40). The gain at the centre is a * a: 12 dB gives a = 2 and a gain of 4,
    // rounded.
    const double a = double(std::exp2(gainDb * float(M_LN10 / M_LN2 / 40.0)));
    Store(*this, 1.0 + w.alpha / a, 1.0 + w.alpha * a, -2.0 * w.c, 1.0 - w.alpha * a, -2.0 * w.c, 1.0 - w.alpha / a);
}

// The poles of the analog peak by impulse invariance; the zeros make the response right at 0, a sixth and a third of
// the sample rate.
void TBiquadCoeffs::MatchedPeaking(float fs, float f, float bandwidth, float gainDb, bool scaleQ)
{
    const double u = double(f) / double(fs), w0 = 2.0 * M_PI * u;
    // The sign is dropped here: a cut is designed as a boost and turned over at the end.
    const double a = std::clamp(std::exp2(std::abs(double(gainDb)) * (M_LN10 / M_LN2 / 40.0)), 1e-6, 1e6);
    const double dWidth = std::exp2(0.5 * double(bandwidth));
    // One octave gives 1.414. A bandwidth of 0 would divide by 0.
    double q = dWidth / (dWidth * dWidth - 1.0);
    if (scaleQ)
        q = gainDb < 0.0f ? q * a : q / a;
    const double qPole = a * q, qZero = q / a, zeta = 0.5 / qPole;

    const double e = std::exp(-zeta * w0);
    // A pole Q of 0.5 or less has two real poles, hence cosh; the root for cos would be of a
    // negative number.
    const double p1 =
        -2.0 * e *
        (qPole > 0.5 ? std::cos(w0 * std::sqrt(1.0 - zeta * zeta)) : std::cosh(w0 * std::sqrt(zeta * zeta - 1.0)));
    const double p2 = e * e;

    const auto square = [](double x) { return x * x; };
    const auto boost = [&](double w) { // the analog power gain at w times the centre
        const double d = square(1.0 - w * w);
        return (d + square(w / qZero)) / (d + square(w / qPole));
    };
    const double w1 = 1.0 / (6.0 * u);
    // m1 and m2 are the squared magnitudes that the numerator needs at a sixth and a third of the
    // sample rate: the analog power gain times the denominator's.
    const double p0 = 1.0 + p1 + p2, m1 = boost(w1) * (1.0 + p1 + p1 * p1 + p1 * p2 - p2 + p2 * p2),
                 m2 = boost(2.0 * w1) * (1.0 - p1 + p1 * p1 - p1 * p2 - p2 + p2 * p2);
    // z0 + z1 + z2 = p0 keeps the gain at 0 Hz at 1, and m1 - m2 = 2 z1 (p0 - z1) then gives z1.
    // The limits at 0 avoid NaN where no exact solution exists.
    const double z1 = 0.5 * (p0 - std::sqrt(std::max(p0 * p0 - 2.0 * m1 + 2.0 * m2, 0.0)));
    const double p = p0 - z1;
    const double r = std::sqrt(std::max(12.0 * m1 - 3.0 * p0 * p0 - 6.0 * p0 * z1 - 3.0 * z1 * z1, 0.0));
    // Taking the smaller root for z2 leaves z0 positive and no smaller than z2 in size; a cut
    // divides by z0 and has z2 in its feedback.
    const double z2 = (3.0 * p - r) / 6.0, z0 = p - z2;
    if (gainDb >= 0.0f)
        Store(*this, 1.0, z0, z1, z2, p1, p2);
    else
        Store(*this, z0, 1.0, p1, p2, z1, z2);
}

void Filter::Coeffs::shelf(float normalisedFrequency, float gainDb, float direction)
{
    // a is 10^(gainDb / 40), as in Peaking, and r is its square root.
    const float r = std::pow(10.0f, 0.0125f * gainDb), a = r * r;
    const float w = std::min(normalisedFrequency, 0.49f) * 6.283184f;
    const float t = 1.4142135f * r * std::sin(w), u = direction * std::cos(w);
    const float fInv = 1.0f / ((a + 1.0f) + (a - 1.0f) * u + t);
    b0 = a * ((a + 1.0f) - (a - 1.0f) * u + t) * fInv;
    b1 = 2.0f * a * ((a - 1.0f) - (a + 1.0f) * u) * direction * fInv;
    b2 = a * ((a + 1.0f) - (a - 1.0f) * u - t) * fInv;
    // c0 and c1 have the opposite sign of a1 and a2, since this recursion adds them.
    c0 = 2.0f * ((a - 1.0f) + (a + 1.0f) * u) * direction * fInv;
    c1 = -((a + 1.0f) + (a - 1.0f) * u - t) * fInv;
}

} // namespace QuasarAudioLib2
