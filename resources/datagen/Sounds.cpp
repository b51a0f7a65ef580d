/*
 * Computes target spectra, pitch probabilities and short sounds from fixed numbers. The spectra
 * come back as functions of frequency, to be sampled or handed to Noise. The sounds take one path
 * at 44100 Hz: filtered noise, modes or sines are mixed, then SetPeak gives the result its level
 * as the last step. Seeds are constants or come from the caller, never from a clock.
 */
#include "Recipes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
static constexpr double kRate = 44100.0;

// iStyle must be from 0 to 3, as it picks the row unchecked.
TShape ReferenceSpectrum(int iStyle)
{
    static constexpr double kHz[] = { 20, 40, 100, 250, 1000, 4000, 8000, 12000, 16000, 20000 };
    static constexpr double kLevels[4][10] = {
        { -14, -3, 0,  -4, -13, -24, -30, -35, -42, -55 },                  // general
        { -8,  2,  1,  -6, -15, -24, -29, -33, -39, -52 },                  // electronic
        { -22, -8, -1, -3, -11, -25, -33, -40, -48, -62 },                  // acoustic
        { -18, -4, 0,  -4, -11, -20, -28, -35, -44, -58 },                  // loud rock
    };
    std::vector<std::pair<double, double>> v;
    for (size_t i = 0; i < 10; ++i)
        v.push_back({ kHz[i], kLevels[iStyle][i] });
    return Curve(v);
}

TShape VocalSpectrum(int iStyle)
{
    const TShape standard = Curve({ { 100, -12 },
                                    { 200, -3 },
                                    { 500, 0 },
                                    { 1000, -7 },
                                    { 2000, -15 },
                                    { 4000, -22 },
                                    { 8000, -28 },
                                    { 16000, -42 } });
    // The capture is by value, so the returned shape keeps its own curve after this call ends.
    return [=](double f) {
        const double d = standard(f);
        switch (iStyle) {
        case 1: return d + HighShelf(f, 6000, 4);
        case 2: return d + HighShelf(f, 5000, -6) + Bell(f, 300, 2, 1);
        case 3: return d + Bell(f, 2800, 3, 1);
        default: return d;
        }
    };
}

double PitchTransition(int iFrom, int iTo)
{
    // A bell with a deviation of three bins, or 60 cents, on a small floor. The floor keeps the
    // farthest jump above zero, because resgen takes logarithms of the result.
    const auto weight = [iFrom](int i) { return std::exp(-0.5 * double((iFrom - i) * (iFrom - i)) / 9.0) + 1e-4; };
    double dSum = 0.0;
    for (int i = 0; i < kPitchBins; ++i)
        dSum += weight(i);
    return weight(iTo) / dSum;
}

static void SetPeak(TSignal& v, double dDB) { Scale(v, std::pow(10.0, dDB / 20.0) / Peak(v)); }

TSignal ResidueHigh()
{
    TSignal v = Noise([](double f) { return HighPass(f, 2000, 2) + LowPass(f, 8000, 2); }, 0.06, kRate,
                      size_t(0.12 * kRate), 96);
    Fade(v, v.size() / 8);
    SetPeak(v, -12);
    return v;
}

TSignal ResidueLow(uint64_t uSeed)
{
    const auto uFrames = size_t(0.25 * kRate);
    TSignal v = Modes({ { 90, 1, 0.15 }, { 140, 0.7, 0.15 }, { 230, 0.4, 0.15 } }, kRate, uFrames),
            vNoise = Noise([](double f) { return LowPass(f, 400, 2); }, 0.15, kRate, uFrames, uSeed);
    // Fixing the peak before mixing keeps the balance with the modes the same for each seed.
    Scale(vNoise, 0.3 / Peak(vNoise));
    for (size_t i = 0; i < uFrames; ++i)
        v[i] += vNoise[i];
    Fade(v, uFrames / 8);
    SetPeak(v, -12);
    return v;
}

// All partials fit the length a whole number of times, so the end leads into the beginning
TSignal SustainedCymbal()
{
    constexpr size_t n = 4 * 44100;
    CRandom random(590);
    TSignal v = Noise([](double f) { return HighPass(f, 5000, 2) + LowPass(f, 15000, 2); }, 0.0, kRate, n, 591);
    Scale(v, 1.0 / std::sqrt(Energy(v) / double(n)));
    for (int i = 0; i < 60; ++i) {
        // Quarters of a hertz give whole cycles in 4 s: 400.1 Hz becomes 400.0 Hz, which is 1600
        // cycles. Another order of draws would change the partials.
        const double f = std::round(400.0 * std::pow(30.0, random.Unit()) * 4.0) / 4.0, p = 2.0 * M_PI * random.Unit(),
                     a = random.Between(0.1, 0.35);
        for (size_t k = 0; k < n; ++k)
            v[k] += a * std::sin(2.0 * M_PI * f * double(k) / kRate + p);
    }
    SetPeak(v, -3);
    return v;
}

TSignal Clap()
{
    const auto uFrames = size_t(0.4 * kRate);
    TSignal v(uFrames);
    const auto band = [](double f) { return HighPass(f, 900, 2) + LowPass(f, 3000, 2); };
    const auto add = [&](double dAt, double dT60, double dGain, uint64_t uSeed) {
        const auto uFrom = size_t(dAt * kRate);
        const TSignal vBurst = Noise(band, dT60, kRate, uFrames - uFrom, uSeed);
        for (size_t i = uFrom; i < uFrames; ++i)
            v[i] += dGain * vBurst[i - uFrom] / std::sqrt(double(uFrames));
    };
    // Four short bursts at 0, 9, 19 and 30 ms, and a longer, quieter one that starts with the
    // last. SetPeak cancels their common divisor, so just the ratio of the gains counts.
    add(0.0, 0.015, 1.0, 1);
    add(0.009, 0.015, 1.0, 2);
    add(0.019, 0.015, 1.0, 3);
    add(0.030, 0.015, 1.0, 4);
    add(0.030, 0.180, 0.5, 5);
    Fade(v, uFrames / 8);
    SetPeak(v, -3);
    return v;
}
}
}
