/*
 * Turns each frame of line spectral pairs into the gains of a filter that flattens the formants.
 * The pairs become prediction coefficients, whose spectrum is small where a formant is strong. Its
 * magnitudes are taken at the kept points and multiplied by the emphasis.
 */
#include "quasar/audio/samples/InverseFilter.h"
#include "dsp/spectral/LSPFormants.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/samples/ZoneData.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace QuasarAudioLib2 {

// The points that are kept from the 80th on: each 1.45 % above the one before
static constexpr short kPoints[] = {
    81, 82, 83, 84, 85, 87, 88, 89, 90, 92, 93, 94, 96, 97, 99, 100, 102, 103, 104, 106, 108, 109, 111, 112, 114, 116,
    117, 119, 121, 122, 124, 126, 128, 130, 132, 134, 135, 137, 139, 141, 144, 146, 148, 150, 152, 154, 157, 159, 161,
    163, 166, 168, 171, 173, 176, 178, 181, 183, 186, 189, 192, 194, 197, 200, 203, 206, 209, 212, 215, 218, 221, 225,
    228, 231, 235, 238, 241, 245, 248, 252, 256, 259, 263, 267, 271, 275, 279, 283, 287, 291, 296, 300, 304, 309, 313,
    318, 322, 327, 332, 337, 341, 346, 351, 357, 362, 367, 372, 378, 383, 389, 394, 400, 406, 412, 418, 424, 430, 436,
    443, 449, 456, 462, 469, 476, 483, 490, 497, 504, 512, 519, 527, 534, 542, 550, 558, 566, 574, 583, 591, 600, 608,
    617, 626, 635, 644, 654, 663, 673, 683, 693, 703, 713, 723, 734, 745, 755, 766, 778, 789, 800, 812, 824, 836, 848,
    860, 873, 886, 898, 911, 925, 938, 952, 966, 980, 1024,
};

// Up to 79 the number is the point itself, then the table goes on: 80 gives 81, 253 gives 980, and
// 254 gives 1024, which is one past the emphasis table.
int InverseFilterPoint(int iKept) { return iKept < 80 ? iKept : kPoints[iKept - 80]; }

// How the analysis lifts high frequencies before it looks for formants, to four decimals
static const std::array<float, kFormantPoints> s_aEmphasis = [] {
    std::array<float, kFormantPoints> a;
    // The magnitude of 1 - 0.97 / z on the unit circle: 0.03 at point 0, 1.3932 at point 512 and
    // nearly 1.97 at the top.
    for (int i = 0; i < kFormantPoints; ++i)
        a[size_t(i)] = float(std::round(1e4 * std::abs(1.0 - std::polar(0.97, -M_PI * i / kFormantPoints))) * 1e-4);
    return a;
}();
const float* FormantEmphasis() { return s_aEmphasis.data(); }

void computeInverseFilterCompressed(Envelope const& formants, std::vector<float>& vOut)
{
    const int iFrames = formants.getNumPoints(), iPairs = formants.getNumValuesPerPoint();
    // Zeroed at full size first, so that too many pairs for the transform give gains of 0, not an
    // empty result.
    vOut.assign(size_t(iFrames) * kFormantPointsKept, 0.0f);
    if (iPairs >= 2 * kFormantPoints)
        return;
    // 2^11 = 2048 points, twice kFormantPoints, so that a bin's number is also the number of its
    // point.
    FFTWrapper fft(11);
    // The zeros behind the coefficients fill up the transform. They aren't renewed between frames.
    std::vector<float> vCoefficients(2 * kFormantPoints, 0.0f);
    std::vector<std::complex<float>> vBins(2 * kFormantPoints);
    std::vector<float> vPairs(size_t(iPairs), 0.0f);
    std::vector<double> vScratch(size_t(8 * iPairs + 10));
    for (int f = 0; f < iFrames; ++f) {
        // The conversion gets a copy, as the envelope is const.
        std::copy_n(formants.getValuePtr(f), iPairs, vPairs.data());
        CLSPFormants::LSPToLPC(vPairs.data(), vCoefficients.data(), size_t(iPairs), vScratch.data());
        fft.forward(vCoefficients.data(), vBins.data());
        float* p = vOut.data() + size_t(f) * kFormantPointsKept;
        for (int i = 0; i < kFormantPointsKept; ++i) {
            const auto u = size_t(InverseFilterPoint(i));
            // The formants were found in the emphasized sound, so the filter for the plain sound
            // includes the emphasis. The tiny addend keeps a gain from being exactly 0.
            p[i] = std::fma(std::abs(vBins[u]), s_aEmphasis[u], 1e-13f);
        }
    }
}
}
