/*
 * Makes reverb responses of two kinds, picked by a code of four letters. Coils computes a spring
 * as a spectrum and transforms it into time, while rooms are filtered noise with a short rise.
 * Both then pass through the same fade and LoudnessGain, which has to come last because it
 * measures the finished response.
 */
#include "Recipes.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

namespace datagen {
struct TSpring
{
    char const* m_pCode;
    // Both lists need the same length: entry k of each describes one coil.
    std::vector<double> m_vDelay, m_vT60;
    double m_dLimit, m_dLow;
}; // ms, s, Hz
static const TSpring kCoils[] = {
    { "sisp", { 41 }, { 2.2 }, 4000, 110 },
    { "mesp", { 37, 41, 44.5 }, { 2.8, 2.6, 2.4 }, 4300, 90 },
    { "brsp", { 33, 36 }, { 2.4, 2.2 }, 5500, 160 },
    { "visp", { 39, 45 }, { 3.2, 3.0 }, 3600, 80 },
    { "dasp", { 42, 47 }, { 2.8, 2.6 }, 2800, 70 },
    { "resp", { 35, 35.7 }, { 3.5, 3.4 }, 4200, 120 },
    { "mcsp", { 31, 35, 38, 43 }, { 2.2, 2.2, 2.2, 2.2 }, 4800, 100 },
};
struct TRoom
{
    char const* m_pCode;
    double m_dRise, m_dHigh, m_dT60;
}; // s, Hz, s
static const TRoom kRooms[] = { { "swre", 0.003, 7000, 1.4 },
                                { "rire", 0.004, 5000, 2.4 },
                                { "ware", 0.005, 2500, 2.0 } };

// The gain at which amplifiers and pedals play a response as loud as the dry signal. The convolution reverb, from which
// it comes, begins with a wet level of -10 dB, and springs sound where music is loudest: together 15 dB
static double LoudnessGain(const TSignal& v)
{
    const auto uWindow = size_t(kSpringRate * 4096.0 / 44100.0);
    TSignal a(uWindow), b(uWindow);
    for (size_t i = 0; i < v.size(); ++i) {
        // Folds the response into blocks of 2048 samples, once with equal and once with
        // alternating signs. In the sum of both energies the products of even and odd blocks
        // cancel.
        a[i % uWindow] += v[i];
        b[i % uWindow] += i / uWindow % 2 ? v[i] : -v[i];
    }
    return std::pow(10.0, (2.3 + 10.1 - 15.0) / 20.0) / std::sqrt(Energy(a) + Energy(b));
}

// A pulse runs up and down the coil; high tones take longer, and near the limit they hardly arrive
static TSignal Coils(const TSpring& spring, double dRate, size_t uFrames)
{
    constexpr size_t n = 131072;
    const double df = dRate / double(n);
    TSpectrum s(n);
    std::vector<double> vPhase(spring.m_vDelay.size());
    for (size_t i = 0; i <= n / 2; ++i) {
        // The cap at 0.985 keeps the root below from reaching zero; delays grow to at most about
        // 5.8 times their low value.
        const double f = double(i) * df, x = std::min(f / spring.m_dLimit, 0.985);
        double re = 0.0, im = 0.0;
        for (size_t k = 0; k < vPhase.size(); ++k) {
            const double dDelay = 0.001 * spring.m_vDelay[k] / std::sqrt(1.0 - x * x),
                         dT60 = spring.m_vT60[k] / std::sqrt(1.0 + f * f / 9e6);
            // Delay is the slope of phase over frequency, so the phase is summed up bin by bin
            // instead of being computed from f.
            vPhase[k] += 2.0 * M_PI * dDelay * df;
            const double r = DecayGain(dDelay, dT60), p = vPhase[k], dRe = 1.0 + r * std::cos(p),
                         dIm = -r * std::sin(p), dSquare = dRe * dRe + dIm * dIm;
            // Half a trip divided by 1 + r times a full trip: with 41 ms, low tones arrive after
            // 20.5, 61.5 and 102.5 ms, with alternating signs.
            re += (std::cos(0.5 * p) * dRe - std::sin(0.5 * p) * dIm) / dSquare;
            im += (-std::sin(0.5 * p) * dRe - std::cos(0.5 * p) * dIm) / dSquare;
        }
        const double a = std::pow(10.0, (HighPass(f, spring.m_dLow, 2) + LowPass(f, 0.92 * spring.m_dLimit, 8)) / 20.0);
        s.re[i] = a * re;
        s.im[i] = i == 0 || i == n / 2 ? 0.0 : a * im;
        // The mirrored half with opposite imaginary parts makes the result of the transform real.
        s.re[(n - i) % n] = s.re[i];
        s.im[(n - i) % n] = -s.im[i];
    }
    s.im[0] = s.im[n / 2] = 0.0;
    Transform(s, true);
    s.re.resize(uFrames);
    return s.re;
}

TSignal Spring(char const* pCode, double dRate, size_t uFrames)
{
    TSignal v;
    for (const TSpring& spring : kCoils)
        if (!std::strcmp(spring.m_pCode, pCode))
            v = Coils(spring, dRate, uFrames);
    for (const TRoom& room : kRooms)
        if (!std::strcmp(room.m_pCode, pCode)) {
            v = Noise([&](double f) { return LowPass(f, room.m_dHigh, 2) + HighPass(f, 150, 2); }, room.m_dT60, dRate,
                      uFrames, Code(pCode));
            // A rise of 0.003 s at 22050 Hz covers the first 66 samples.
            for (size_t i = 0; i < size_t(room.m_dRise * dRate); ++i)
                v[i] *= double(i) / (room.m_dRise * dRate);
        }
    Fade(v, uFrames / 10);
    Scale(v, LoudnessGain(v));
    return v;
}
}
}
