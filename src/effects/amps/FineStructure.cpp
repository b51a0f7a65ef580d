/*
 * Calculates a set of irregular frequency responses once and then hands out views of them. Each
 * curve is a sum of bell-shaped peaks over a logarithmic frequency axis plus a rise towards the
 * treble. The peaks come from a random sequence seeded with the curve's number, so a curve is the
 * same on each run.
 */
#include "effects/amps/FineStructure.h"
#include "dsp/RandomSequence.h"
#include <algorithm>
#include <array>
#include <cmath>

inline namespace vxdsp {

static constexpr size_t kPoints = 306, kCurves = 8; // 0 Hz, then 100 points a decade from 20 Hz on

namespace {
struct TCurves
{
    std::array<float, kPoints> m_aFreqs, m_aaLevels[kCurves];
};
} // namespace

static TCurves MakeCurves()
{
    constexpr int kPeaks = 44; // side by side from 120 Hz to 11 kHz
    TCurves curves;
    // Point 1 is 20 Hz, point 101 is 200 Hz and the last one, 305, about 21.9 kHz.
    for (size_t k = 0; k < kPoints; ++k)
        curves.m_aFreqs[k] = k == 0 ? 0.0f : 20.0f * std::pow(10.0f, 0.01f * float(k - 1));
    for (size_t c = 0; c < kCurves; ++c) {
        struct
        {
            float m_fOctave, m_fWidth, m_fHeight; // octaves above 20 Hz, octaves, dB
        } aPeaks[kPeaks + 2] = { { 2.2f, 0.7f, 4.0f }, { 4.5f, 1.0f, -3.0f } };
        TRandomSequence random{ uint32_t(c + 1) };
        for (int i = 0; i < kPeaks; ++i) {
            // Each peak has its own section of the range and is only shifted around its middle.
            // Without a shift the first lies at about 128 Hz and the last at about 10.4 kHz.
            const float fPlace = (float(i) + 0.5f + 0.4f * random()) / float(kPeaks);
            const float fWidth = 0.1f + 0.04f * random();
            aPeaks[i + 2] = { 2.6f + 6.5f * fPlace, fWidth, 4.0f * random() };
        }
        for (size_t k = 0; k < kPoints; ++k) {
            // The point at 0 Hz gets the level of 20 Hz, because it has no logarithm.
            const float fOctave = std::log2(std::max(curves.m_aFreqs[k], 20.0f) / 20.0f);
            float fLevel = 4.0f / (1.0f + std::exp2(4.0f * (7.0f - fOctave))); // presence above 2.5 kHz
            for (const auto& peak : aPeaks) {
                const float d = (fOctave - peak.m_fOctave) / peak.m_fWidth;
                fLevel += peak.m_fHeight * std::exp(-d * d);
            }
            curves.m_aaLevels[c][k] = fLevel;
        }
    }
    return curves;
}

TFineStructure FineStructure(unsigned uNumber)
{
    // Made once, even if several threads call, and kept until the program ends, so the returned
    // spans stay valid. Number 0 gives the first curve, numbers above 8 the last.
    static const TCurves s_Curves = MakeCurves();
    return { s_Curves.m_aFreqs, s_Curves.m_aaLevels[std::clamp(uNumber, 1u, unsigned(kCurves)) - 1] };
}
}
