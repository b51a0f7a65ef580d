/*
 * Makes responses, noises and curves out of levels in dB over the frequency. Shapes are sums of
 * the filter functions, since adding dB multiplies gains. MinimumPhase and Noise sample such a
 * shape at the bins of a spectrum, mirror it so that the signal becomes real, and use Transform to
 * get to time. The signals are returned by value, and the only lasting state is that of a CRandom,
 * whose numbers depend on the order of the draws.
 */
#include "Blocks.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
// A radix-2 Fourier transform in place. The length has to be a power of two, and re and im must
// have the same length.
void Transform(TSpectrum& s, bool bInverse)
{
    const size_t n = s.re.size();
    // j counts along with i, but with its bits reversed, by carrying from the top bit downwards:
    // for n = 8 it goes 4, 2, 6 while i goes 1, 2, 3. Swapping only if i < j keeps a pair from
    // being swapped back.
    for (size_t i = 1, j = 0; i < n; ++i) {
        size_t uBit = n >> 1;
        for (; j & uBit; uBit >>= 1)
            j ^= uBit;
        j ^= uBit;
        if (i < j) {
            std::swap(s.re[i], s.re[j]);
            std::swap(s.im[i], s.im[j]);
        }
    }
    TSignal vCos(n / 2), vSin(n / 2);
    for (size_t i = 0; i < n / 2; ++i) {
        vCos[i] = std::cos(2.0 * M_PI * double(i) / double(n));
        vSin[i] = (bInverse ? 1.0 : -1.0) * std::sin(2.0 * M_PI * double(i) / double(n));
    }
    // Joins transforms of uHalf values into ones of twice that length. The step of t picks the
    // angles for that length from the one table, down to a step of 1 in the last pass.
    for (size_t uHalf = 1; uHalf < n; uHalf *= 2)
        for (size_t k = 0; k < n; k += 2 * uHalf)
            for (size_t i = 0, t = 0; i < uHalf; ++i, t += n / (2 * uHalf)) {
                const size_t a = k + i, b = a + uHalf;
                const double re = s.re[b] * vCos[t] - s.im[b] * vSin[t], im = s.re[b] * vSin[t] + s.im[b] * vCos[t];
                // b is written first, as it needs the old value of a.
                s.re[b] = s.re[a] - re;
                s.im[b] = s.im[a] - im;
                s.re[a] += re;
                s.im[a] += im;
            }
    if (bInverse) {
        Scale(s.re, 1.0 / double(n));
        Scale(s.im, 1.0 / double(n));
    }
}

// Returns 0 or more, but less than 1: the upper 53 bits of the product fill a double exactly. A
// state of 0 would stay 0 forever; the constructor gives seed 0 a state of 1.
double CRandom::Unit()
{
    m_u ^= m_u >> 12;
    m_u ^= m_u << 25;
    m_u ^= m_u >> 27;
    return double((m_u * 0x2545f4914f6cdd1du) >> 11) * 0x1p-53;
}

double CRandom::Normal()
{
    // Each of the 12 numbers has a mean of 1/2 and a variance of 1/12, so the sum less 6 has a
    // mean of 0 and a variance of 1. It can't leave -6 to 6.
    double d = -6.0;
    for (int i = 0; i < 12; ++i)
        d += Unit();
    return d;
}

double Bell(double f, double f0, double dGain, double dQ)
{
    // x is 0 at f0, where the full dGain applies, and has the same size at half and twice f0. The
    // lower limit for f avoids a division by 0 at 0 Hz.
    const double x = dQ * (f / f0 - f0 / std::max(f, 1e-3));
    return dGain / (1.0 + x * x);
}
double HighPass(double f, double fc, int iOrder)
{
    // About -3 dB at fc, then 6 dB an octave for each order. An order of 2 at half of fc gives -10
    // * log10(1 + 16), about -12.3 dB.
    return -10.0 * std::log10(1.0 + std::pow(fc / std::max(f, 1e-3), 2 * iOrder));
}
double LowPass(double f, double fc, int iOrder) { return -10.0 * std::log10(1.0 + std::pow(f / fc, 2 * iOrder)); }
// What the low shelf leaves over: both together are dGain at every frequency, and each has half of
// it at fc.
double HighShelf(double f, double fc, double dGain) { return dGain - LowShelf(f, fc, dGain); }
double LowShelf(double f, double fc, double dGain) { return dGain / (1.0 + f * f / (fc * fc)); }

double DecayGain(double dSeconds, double dT60) { return dT60 > 0.0 ? std::pow(10.0, -3.0 * dSeconds / dT60) : 1.0; }

// Calls the shape from 0 Hz up to half the rate, so it has to give a finite level at 0 Hz too.
// uFrames should not exceed kShapeSize, beyond which there would be only zeros.
TSignal MinimumPhase(const TShape& shape, double dRate, size_t uFrames)
{
    constexpr size_t n = kShapeSize;
    constexpr double kFloor = -90.0, kNeper = M_LN10 / 20.0;
    TSpectrum s(n);
    double dHighest = -1000.0;
    for (size_t i = 0; i <= n / 2; ++i)
        dHighest = std::max(dHighest, s.re[i] = shape(double(i) * dRate / double(n)));
    // Mirrors the levels, as the spectrum of a real signal needs, and turns dB into natural
    // logarithms of gains. Very deep valleys are raised to 90 dB below the highest level, which
    // keeps the logarithm within bounds.
    for (size_t i = 0; i <= n / 2; ++i)
        s.re[i] = s.re[(n - i) % n] = kNeper * std::max(s.re[i], dHighest + kFloor);
    Transform(s, true); // the cepstrum: folded to the positive side
    // Doubling the positive side and clearing the negative one leaves the level as it is, but
    // gives the logarithm an imaginary part, which is the phase with the least delay. Entries 0
    // and n / 2 are their own mirror images and stay.
    for (size_t i = 1; i < n / 2; ++i) {
        s.re[i] *= 2.0;
        s.re[n - i] = 0.0;
    }
    std::fill(s.im.begin(), s.im.end(), 0.0);
    Transform(s, false);
    for (size_t i = 0; i < n; ++i) {
        const double a = std::exp(s.re[i]);
        s.re[i] = a * std::cos(s.im[i]);
        s.im[i] = a * std::sin(s.im[i]);
    }
    Transform(s, true);
    s.re.resize(uFrames);
    Fade(s.re, uFrames / 4);
    return s.re;
}

TSignal Noise(const TShape& shape, double dT60, double dRate, size_t uFrames, uint64_t uSeed)
{
    size_t n = 1;
    while (n < uFrames)
        n *= 2;
    CRandom random(uSeed);
    TSpectrum s(n);
    for (size_t i = 1; i <= n / 2; ++i) { // noise of exactly the shape's level has random phases alone
        // The root of n makes up for the division in the inverse transform: a shape of 0 dB gives
        // a mean square of about 1. Bin 0 stays empty, so the noise has no offset.
        const double a = std::pow(10.0, shape(double(i) * dRate / double(n)) / 20.0) * std::sqrt(double(n)),
                     p = 2.0 * M_PI * random.Unit();
        s.re[i] = a * std::cos(p);
        s.im[i] = i == n / 2 ? 0.0 : a * std::sin(p);
        s.re[n - i] = s.re[i];
        s.im[n - i] = -s.im[i];
    }
    Transform(s, true);
    if (dT60 <= 0.0 && n > uFrames) { // a cut end runs into the beginning
        // The noise repeats after n frames, so the frames behind the cut are the true continuation
        // of its end. They are blended into the beginning, which starts with frame uFrames itself.
        // The roots keep the power even, as the squares of both weights add up to 1. For 44100
        // frames n is 65536, and the blend takes 5512.
        const size_t uFade = std::min(n - uFrames, uFrames / 8);
        for (size_t i = 0; i < uFade; ++i) {
            const double w = double(i) / double(uFade);
            s.re[i] = std::sqrt(w) * s.re[i] + std::sqrt(1.0 - w) * s.re[uFrames + i];
        }
    }
    s.re.resize(uFrames);
    for (size_t i = 0; i < uFrames; ++i)
        s.re[i] *= DecayGain(double(i) / dRate, dT60);
    return s.re;
}

TSignal Modes(const std::vector<TMode>& vModes, double dRate, size_t uFrames)
{
    TSignal v(uFrames);
    for (const TMode& mode : vModes)
        for (size_t i = 0; i < uFrames; ++i)
            v[i] +=
                mode.a * std::sin(2.0 * M_PI * mode.f * double(i) / dRate) * DecayGain(double(i) / dRate, mode.dT60);
    return v;
}

// Two points for each entry make a flat step. Entries 0 and 2 with a last entry of 4 give (0, 0),
// (0.5, 0), (0.5, 0.5), (1, 0.5). iLast must not be 0.
std::vector<std::pair<double, double>> Stairs(const std::vector<int>& vEntries, int iLast)
{
    std::vector<std::pair<double, double>> v;
    const auto n = double(vEntries.size());
    for (size_t k = 0; k < vEntries.size(); ++k) {
        const double y = double(vEntries[k]) / double(iLast);
        v.push_back({ double(k) / n, y });
        v.push_back({ double(k + 1) / n, y });
    }
    return v;
}

// Needs at least one point, in ascending order of frequencies above 0, because of the logarithms.
// Between (100, 0) and (1000, -20) the level at 316 Hz is about -10.
TShape Curve(std::vector<std::pair<double, double>> vPoints)
{
    return [v = std::move(vPoints)](double f) {
        size_t i = 0;
        while (i < v.size() && v[i].first <= f)
            ++i;
        if (i == 0 || i == v.size())
            return v[i ? i - 1 : 0].second;
        const auto &a = v[i - 1], &b = v[i];
        return a.second + (b.second - a.second) * std::log(f / a.first) / std::log(b.first / a.first);
    };
}

double Peak(const TSignal& v)
{
    double d = 0.0;
    for (double x : v)
        d = std::max(d, std::abs(x));
    return d;
}
// The sum of the squares, not their mean; callers divide by the size where they need a level.
double Energy(const TSignal& v)
{
    double d = 0.0;
    for (double x : v)
        d += x * x;
    return d;
}
void Scale(TSignal& v, double f)
{
    for (double& x : v)
        x *= f;
}
void Fade(TSignal& v, size_t uLast)
{
    uLast = std::min(uLast, v.size());
    // i + 1 makes the very last factor 0: over 4 frames the factors are about 0.85, 0.5, 0.15 and
    // 0.
    for (size_t i = 0; i < uLast; ++i)
        v[v.size() - uLast + i] *= 0.5 + 0.5 * std::cos(M_PI * double(i + 1) / double(uLast));
}
}
}
