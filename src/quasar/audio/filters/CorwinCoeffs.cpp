/*
 * Turns frequencies, gains and decay rates into filter coefficients, and glides from one set to
 * another. The numerator is stored as ratios to c[0], and the feedback terms carry the sign that
 * lets a caller add them. For a glide, interpolateTo maps a set to numbers meant to be positive
 * and divides the distance between their bit patterns into integer steps. After that, step moves
 * the patterns and coeffs maps them back. Nothing counts the calls of step, so more than m_steps
 * of them run past the target.
 */
#include "quasar/audio/filters/CorwinCoeffs.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kTwoPi = 6.2831855f;

void FFXCorwinBiquadCoeffs::cook(int type, float f, float q)
{
    const float w = std::min(f, 0.49f) * kTwoPi;
    cookFast(type, std::cos(w), std::sin(w), 1.0f / q);
}

void FFXCorwinBiquadCoeffs::cookFast(int type, float cosW, float sinW, float invQ)
{
    const float c = cosW, alpha = 0.5f * sinW * invQ, fInv = 1.0f / (1.0f + alpha);
    // These are also the denominator's terms, so a type without a case below cancels to a gain of
    // 1.
    float n0 = 1.0f + alpha, n1 = -2.0f * c, n2 = 1.0f - alpha;
    switch (type) {
    case kLowPass:
        n0 = n2 = 0.5f * (1.0f - c);
        n1 = 1.0f - c;
        break;
    case kHighPass:
        n0 = n2 = 0.5f * (1.0f + c);
        n1 = -(1.0f + c);
        break;
    case kBandPass:
        n0 = alpha;
        n1 = 0.0f;
        n2 = -alpha;
        break;
    case kNotch: n0 = n2 = 1.0f; break;
    case kAllPass: std::swap(n0, n2); break;
    default: break;
    }
    if (std::abs(n0) < 1e-9f) { // n1 and n2 are stored as ratios to it
        // Low-pass and high-pass keep their shape of 1, 2, 1 or 1, -2, 1 at a tiny gain. For the
        // others only the divisor changes, and the product with c[0] still restores n1 and n2.
        if (type == kLowPass || type == kHighPass) {
            n1 = n0 = n2 = 1e-9f;
            n1 *= type == kLowPass ? 2.0f : -2.0f;
        } else {
            n0 = 1e-9f;
        }
    }
    m_c = { n0 * fInv, n1 / n0, n2 / n0, 2.0f * c * fInv, -(1.0f - alpha) * fInv };
}

void FFXCorwinBiquadCoeffs::cookPeaking(float f, float bandwidthOctaves, float gain)
{
    // The lower band edge gets the root of the gain, which is half of it in dB. One octave around
    // 0.1 with gain 4 puts gain 2 at 0.0707.
    cookPeaking(1.0f, f * std::exp2(-0.5f * bandwidthOctaves), std::sqrt(gain), f, gain);
}

// Also right at half the sample rate, where the analog peak has the gain g1
void FFXCorwinBiquadCoeffs::cookPeaking(float gRest, float fBand, float gBand, float fCentre, float g)
{
    const float fRise = g * g - gRest * gRest;
    // With centre and rest alike, 1 / (fRise * u) below would blow up, so the filter becomes the
    // plain gain gRest.
    if (std::abs(fRise) < 1e-6f * gRest * gRest) {
        m_c = { gRest, 0.0f, 0.0f, 0.0f, 0.0f };
        return;
    }
    const float w0 = kTwoPi * std::min(fCentre, 0.49f), wB = kTwoPi * std::min(fBand, 0.48f);
    const float w2 = w0 * w0, w4 = w2 * w2, wB2 = wB * wB;
    // 97.4, 19.7 and 9.87 are pi^4, 2 pi^2 and pi^2
    const float n = (gBand * gBand - g * g) * wB2 * (w4 + 97.4091f), m = fRise * 19.73921f * wB2 * w2;
    const float k = (gRest * gRest - gBand * gBand) * 9.869605f * (wB2 * wB2 + w4);
    // The analog curve's squared gain at the angle pi. k, m and n come from expanding it after the
    // bandwidth was eliminated by means of the gain at the band's edge.
    const float g1Squared = (g * g * k + gRest * gRest * n + gBand * gBand * m) / (k + m + n);
    const float g1 = std::sqrt(std::max(g1Squared, 0.0f));

    const auto square = [](float x) { return x * x; };
    const float t = square(std::tan(0.5f * w0)), u = square(std::tan(0.5f * 0.31830987f * w2));
    const float v = 1.0f / (fRise * u);
    const float r = std::abs(u * v) * std::sqrt(std::max(fRise * (g * g - g1Squared), 0.0f));
    const float ww = t * r, fRest = gRest * gRest - g1Squared;
    const float a2 = std::max(t * (2.0f * (r - 1.0f) - fRest * t * v), 0.0f);
    const float b2 = std::max(ww * (2.0f * g1 * (gRest - g1) - fRise * ww * fRest * v) + g1Squared * a2, 0.0f);
    const float a = std::sqrt(a2), b = std::sqrt(b2);
    const float fInv = 1.0f / (1.0f + ww + a), fSum = g1 + gRest * ww + b;
    // Two gains can be checked from the sums: 4 gRest ww / (4 ww) = gRest at DC, and 4 g1 / 4 = g1
    // at half the sample rate.
    m_c = { fSum * fInv, 2.0f * (gRest * ww - g1) / fSum, (g1 + gRest * ww - b) / fSum, -2.0f * (ww - 1.0f) * fInv,
            -(1.0f + ww - a) * fInv };
}

void FFXCorwinBiquadCoeffs::cookShelf(float f, float a, float direction)
{
    const float w = kTwoPi * std::min(f, 0.49f);
    const float t = 1.4142135f * std::sqrt(a) * std::sin(w), u = direction * std::cos(w);
    const float fInv = 1.0f / (t + (a + 1.0f) + (a - 1.0f) * u), b0 = a * (t + (a + 1.0f) - (a - 1.0f) * u);
    m_c = { b0 * fInv, 2.0f * a * ((a - 1.0f) - (a + 1.0f) * u) * direction / b0,
            a * ((a + 1.0f) - (a - 1.0f) * u - t) / b0, 2.0f * ((a - 1.0f) + (a + 1.0f) * u) * direction * fInv,
            -((a + 1.0f) + (a - 1.0f) * u - t) * fInv };
}

int FFXCorwinBiquadCoeffs::param2type(float p) { return std::min(int(4.0f * p), 3); }

const char* FFXCorwinBiquadCoeffs::type2name(int type)
{
    static constexpr const char* kNames[] = { "Lowpass", "Highpass", "Bandpass", "Notch", "Allpass" };
    return kNames[unsigned(type) < 5 ? type : 4];
}

void FFXCorwinOnePoleOneZeroCoeffs::cookShelf(double gDC, double f, double gF, double gNyquist)
{
    const double t = std::tan(M_PI * std::min(f, 0.49));
    const double k =
        std::sqrt((std::abs(gF * gF - gDC * gDC) + 1e-30) / (std::abs(gNyquist * gNyquist - gF * gF) + 1e-30));
    // k makes the gain at f equal gF, provided that gF lies between the other two. Gains of 4, 2
    // and 1 at f = 0.25 give t = 1, k = sqrt(12 / 3) = 2 and c = { 2, 1/3, 1/3 }, so DC has 2 *
    // (4/3) / (2/3) = 4.
    m_c = { float((t * gDC + k * gNyquist) / (t + k)), float(-(t - k) / (t + k)),
            float((t * gDC - k * gNyquist) / (t * gDC + k * gNyquist)) };
}

void FFXCorwinOnePoleOneZeroCoeffs::cookLowshelf(float f, float g)
{
    const float fRoot = std::sqrt(g);
    if (fRoot == g)
        cookUnity();
    else
        cookShelf(double(g), double(f), double(fRoot), 1.0);
}

void FFXCorwinOnePoleOneZeroCoeffs::cookHighshelf(float f, float g)
{
    const float fRoot = std::sqrt(g);
    if (fRoot == g)
        cookUnity();
    else
        cookShelf(1.0, double(f), double(fRoot), double(g));
}

void FFXCorwinOnePoleOneZeroCoeffs::cookVariableSlope(double f, double slope)
{
    f = std::min(f, 0.49);
    const float e = std::abs(slope) < 0.01 ? 0.01f : float(-slope);
    const float fNyquist = float(f / std::sqrt(f * f + 0.25));
    cookShelf(1.0, f, double(std::pow(0.70710677f, e)), double(std::pow(fNyquist, e)));
}

void FFXCorwinOnePoleOneZeroCoeffs::cookReverbShelf(double rLow, double f, double rMid, double rHigh, double t)
{
    // The loss is 60 dB times r * t. A decay of 2 s (r = 0.5) and t = 0.1 s give 3 dB, a gain of
    // 0.708.
    const auto gain = [t](double r) { return double(std::pow(0.001f, float(r * t))); };
    cookShelf(gain(rLow), f, gain(rMid), gain(rHigh));
}

// Just above 1, so that all values stay positive for stable filters
static constexpr float kEdge = 1.000002f;

static std::array<float, 5> Represent(const FFXCorwinBiquadCoeffs& coeffs)
{
    // A stable recursion has c[4] above -1 and c[3] + c[4] below 1, which makes the second and
    // third value positive. The excess in kEdge covers limits such as a high-pass with c[1] = -2
    // and c[2] = 1, where 0 would result otherwise.
    const auto& c = coeffs.m_c;
    return { c[0], c[4] + kEdge, kEdge - c[3] - c[4], kEdge - c[2], kEdge + c[1] + c[2] };
}
static void Take(FFXCorwinBiquadCoeffs& to, const std::array<float, 5>& a)
{
    // c4 and c2 come first because the other two need them. An array of ones, the smoother's
    // initial state, decodes to nearly a unity filter.
    const float c4 = a[1] - kEdge, c2 = kEdge - a[3];
    to.m_c = { a[0], a[4] - kEdge - c2, c2, kEdge - a[2] - c4, c4 };
}
static std::array<float, 3> Represent(const FFXCorwinOnePoleOneZeroCoeffs& coeffs)
{
    const auto& c = coeffs.m_c;
    return { c[0], kEdge - c[1], c[2] + kEdge };
}
static void Take(FFXCorwinOnePoleOneZeroCoeffs& to, const std::array<float, 3>& a)
{
    to.m_c = { a[0], kEdge - a[1], a[2] - kEdge };
}

template <class TCoeffs, unsigned N> void TCorwinSmoother<TCoeffs, N>::interpolateTo(const TCoeffs& coeffs, int steps)
{
    m_steps = std::max(steps, 1);
    const auto target = std::bit_cast<std::array<int32_t, N>>(Represent(coeffs));
    // The division truncates toward zero, so a glide may end slightly short of its target but not
    // beyond it. From 1 to 4 in two steps the value passes 2, since equal steps in the bits double
    // it twice.
    for (unsigned i = 0; i < N; ++i)
        m_increments[i] = int32_t((int64_t(target[i]) - m_current[i]) / m_steps);
}

template <class TCoeffs, unsigned N> void TCorwinSmoother<TCoeffs, N>::step()
{
    for (unsigned i = 0; i < N; ++i)
        m_current[i] += m_increments[i];
}

template <class TCoeffs, unsigned N> TCoeffs TCorwinSmoother<TCoeffs, N>::coeffs() const
{
    TCoeffs coeffs;
    Take(coeffs, std::bit_cast<std::array<float, N>>(m_current));
    return coeffs;
}

template class TCorwinSmoother<FFXCorwinBiquadCoeffs, 5>;
template class TCorwinSmoother<FFXCorwinOnePoleOneZeroCoeffs, 3>;

} // namespace QuasarAudioLib2
