/*
 * Builds wavetables as levels of 64 harmonics instead of samples. Level gives one harmonic of one
 * table at a point between its first and last row. WavetableRow collects a row, adds its sines up
 * to find the peak of the wave, and scales the levels by it.
 */
#include "Recipes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
// The position of a name is the case number in Level; the last one falls to the default.
const std::array<char const*, 8> kWavetables = { "Saw to Square", "Vowels",      "Organ",   "Bells",
                                                 "Comb",          "Pulse Width", "Formant", "Scattered" };

// The level of a harmonic; part: the way through the table, from 0 to 1
static double Level(int iTable, int n, double dPart)
{
    const double dSaw = 1.0 / n;
    const auto hump = [n](double dCentre, double dWidth) { // over harmonics, on a scale of octaves
        const double d = std::log2(n / dCentre) / dWidth;
        return 1.0 / (1.0 + d * d);
    };
    switch (iTable) {
    case 0: return dSaw * (n % 2 == 1 ? 1.0 : 1.0 - dPart);
    case 1: { // a, e, i, o, u over 110 Hz
        static constexpr double aaFormants[5][2] = {
            { 6.4, 11.1 }, { 4.8, 16.7 }, { 2.5, 20.8 }, { 5.2, 7.6 }, { 2.7, 7.9 }
        };
        const double dVowel = 4.0 * dPart;
        // The cap at 3 keeps i + 1 inside the table when dPart is 1; the last vowel is then
        // reached with a weight of 1.
        const int i = std::min(int(dVowel), 3);
        const auto formant = [&](int f) {
            return aaFormants[i][f] * std::pow(aaFormants[i + 1][f] / aaFormants[i][f], dVowel - i);
        };
        return 0.02 * dSaw + hump(formant(0), 0.15) + 0.5 * hump(formant(1), 0.1);
    }
    case 2: { // drawbars, pulled one by one
        static constexpr int aBars[] = { 1, 2, 3, 4, 6, 8, 10, 12, 16 };
        // Bar i opens while 8 * dPart goes from i - 1 to i. At 0.5 the bars 1, 2, 3, 4 and 6 are
        // out.
        for (int i = 0; i < 9; ++i)
            if (aBars[i] == n)
                return std::clamp(8.0 * dPart - i + 1.0, 0.0, 1.0) * (i == 0 ? 1.0 : 0.7);
        return 0.0;
    }
    case 3: { // sparse partials, dark to bright
        // The gaps grow by one each time: 1, 4, 8, 13, 19 and so on.
        for (int i = 0, iPartial = 1; iPartial <= n; iPartial += 2 + ++i)
            if (iPartial == n)
                return std::pow(0.3 + 0.6 * dPart, i);
        return 0.0;
    }
    case 4: return dSaw * std::abs(std::cos(M_PI * n * (0.03 + 0.3 * dPart)));
    case 5: return dSaw * std::abs(std::sin(M_PI * n * (0.5 - 0.46 * dPart)));
    case 6: return dSaw * (0.3 + 8.0 * hump(2.0 * std::pow(16.0, dPart), 0.2));
    default: { // two draws of chance, and what lies between them
        // Seeds depend on the harmonic alone, so all rows share the same two ends.
        CRandom a{ uint64_t(n) }, b{ uint64_t(n) + 1000 };
        const double dFrom = a.Unit(), dTo = b.Unit();
        return std::sqrt(dSaw) * std::pow(dFrom + dPart * (dTo - dFrom), 3.0);
    }
    }
}

TSignal WavetableRow(int iTable, int iRow)
{
    TSignal v(kWavetableHarmonics);
    for (int n = 1; n <= kWavetableHarmonics; ++n)
        v[size_t(n - 1)] = Level(iTable, n, double(iRow) / (kWavetableRows - 1));
    double dPeak = 0.0; // of the wave
    for (int i = 0; i < 512; ++i) {
        double d = 0.0;
        // The remainder keeps the angle within one cycle. Harmonic 64 still gets 8 points per
        // cycle.
        for (int n = 1; n <= kWavetableHarmonics; ++n)
            d += v[size_t(n - 1)] * std::sin(2.0 * M_PI * ((i * n) % 512) / 512.0);
        dPeak = std::max(dPeak, std::abs(d));
    }
    Scale(v, 0.85 / dPeak);
    return v;
}
}
}
