/*
 * Measures gain by correlating a filter's output with the input's frequency, once it has settled.
 * The process argument is called with 64 floats to change in place, and its filter has to keep its
 * state between calls.
 */
#pragma once
#include <cmath>
#include <complex>
#include <vector>

// Level of a steady sine behind something that works on blocks of 64 in place, relative to the level in front of it
template <class F> double ResponseAt(double dFs, double dFreq, F&& process, float fLevel = 0.01f, double dSeconds = 0.3)
{
    // Measures 4 blocks and about 20 periods: 1 kHz at 48 kHz takes 4 + 15.
    const long lSettle = long(dSeconds * dFs) / 64, lMeasure = 4 + long(20.0 * dFs / dFreq) / 64;
    std::complex<double> sum;
    double dWeight = 0.0;
    for (long b = 0, i = 0; b < lSettle + lMeasure; ++b) {
        float af[64];
        for (long k = 0; k < 64; ++k)
            af[k] = fLevel * float(std::sin(2.0 * M_PI * dFreq / dFs * double(i + k)));
        process(af);
        for (long k = 0; k < 64; ++k, ++i)
            if (b >= lSettle) {
                // Hann window, so periods needn't fit the measured stretch.
                const double w =
                    1.0 - std::cos(2.0 * M_PI * (double((b - lSettle) * 64 + k) + 0.5) / double(lMeasure * 64));
                sum += w * double(af[k]) * std::polar(1.0, -2.0 * M_PI * dFreq / dFs * double(i));
                dWeight += w;
            }
    }
    return 2.0 * std::abs(sum) / dWeight / double(fLevel);
}

// Silence gives -240 dB, not minus infinity.
inline double ToDb(double dGain) { return 20.0 * std::log10(dGain + 1e-12); }
inline double NoteHz(double dNote) { return 440.0 * std::exp2((dNote - 69.0) / 12.0); }
