/*
 * Computes what one ear hears of a short click from a given direction. The angle between source
 * and ear sets the shadow of the head, the elevation moves the notches, and MinimumPhase makes a
 * response of both. The delay is then added in the spectrum, where it needn't be a whole number of
 * frames.
 */
#include "Recipes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
// A rigid head casts a shadow, and the outer ear puts notches where the height of the source wants them
TSignal Ear(double dAzimuth, double dElevation, bool bRight)
{
    constexpr double kRate = 44100.0, kRadius = 0.083, kSound = 343.0;
    constexpr size_t kFrames = 256, n = kShapeSize;
    const double dTurn = dAzimuth * M_PI / 180.0, dLift = dElevation * M_PI / 180.0;
    // The cosine of the angle between the source and the axis of the ear: 1 for a source at 90
    // degrees and the right ear. Rounding could push it past 1, where acos gives no number.
    const double dToEar = std::clamp((bRight ? 1.0 : -1.0) * std::sin(dTurn) * std::cos(dLift), -1.0, 1.0),
                 dAngle = std::acos(dToEar);
    const double dBehind = std::max(0.0, -std::cos(dTurn) * std::cos(dLift)), dAbove = std::max(0.0, std::sin(dLift));
    // dAlpha is the gain that high frequencies tend to: 2, or 6 dB, straight at the ear, and 0.1,
    // or -20 dB, from 150 degrees on.
    const double dAlpha = 1.05 + 0.95 * std::cos(std::min(1.2 * dAngle, M_PI)), dNotch = 7500.0 + 45.0 * dElevation;
    const double dDepth = -14.0 * std::clamp(2.0 - 2.0 * dAngle / M_PI, 0.35, 1.0);
    TSignal v = MinimumPhase(
        [&](double f) {
            const double x = M_PI * f * kRadius / kSound;
            return 10.0 * std::log10((1.0 + dAlpha * dAlpha * x * x) / (1.0 + x * x)) + Bell(f, dNotch, dDepth, 4) +
                   Bell(f, 1.55 * dNotch, -5, 4) + Bell(f, 4300, 5, 1.2) + HighShelf(f, 5000, -6.0 * dBehind) +
                   HighShelf(f, 7000, 3.0 * dAbove);
        },
        kRate, kFrames);

    // The way to the ear, straight or around the head
    const double dDelay = 24.0 + kRate * kRadius / kSound * (dAngle < M_PI / 2 ? -dToEar : dAngle - M_PI / 2);
    // The spectrum is far longer than the response, so the delayed end doesn't wrap around into
    // the beginning.
    TSpectrum s(n);
    std::copy(v.begin(), v.end(), s.re.begin());
    Transform(s, false);
    for (size_t i = 0; i <= n / 2; ++i) {
        const double p = -2.0 * M_PI * double(i) * dDelay / double(n),
                     a = std::pow(10.0, LowPass(double(i) * kRate / double(n), 19500, 8) / 20.0);
        const double re = a * (s.re[i] * std::cos(p) - s.im[i] * std::sin(p)),
                     im = a * (s.re[i] * std::sin(p) + s.im[i] * std::cos(p));
        // re and im are both computed before this, as each needs the old values of both. The
        // mirrored half gets the opposite imaginary part, which makes the result real.
        s.re[i] = s.re[(n - i) % n] = re;
        s.im[i] = i == 0 || i == n / 2 ? 0.0 : im;
        s.im[(n - i) % n] = -s.im[i];
    }
    Transform(s, true);
    s.re.resize(kFrames);
    Fade(s.re, 32);
    return s.re;
}
}
}
