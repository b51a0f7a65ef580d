/*
 * Builds the table of 50 waves that the vocoder's oscillator plays, from levels of harmonics
 * rather than from samples. Four waves have their first four harmonics written out, followed by a
 * computed formant; the other 46 are rows of the standard wavetable, brought to a common level.
 * Table makes all of them by wave number first, then lays them out in the order of the selector
 * and hands them on as one block.
 */
#include "instruments/vocoder/MurmurWaves.h"
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

inline namespace vxdsp {

static constexpr int kHarmonics = CRovuDuviGenerator::kHarmonics;
using TSpectrum = std::array<float, kHarmonics>;

namespace {
// The first harmonics of four waves; the following ones are a formant
struct TBeginning
{
    // Wave number as kOrder uses it, not the position in the selector.
    int m_iWave;
    // m_fFormant is the number of the harmonic on which the formant is centred, m_fLevel the level
    // of everything from the fifth harmonic up.
    float m_aFirst[4], m_fFormant, m_fLevel;
};
} // namespace
static constexpr TBeginning kBeginnings[] = {
    { 0,  { 0.5209f, 0.2403f, 0.0002f, 0.0002f }, 6.0f,  0.0f },
    { 2,  { 0.8774f, 0.0065f, 0.0278f, 0.0071f }, 7.0f,  0.25f },
    { 3,  { 0.9337f, 0.0085f, 0.0289f, 0.0262f }, 14.0f, 0.25f },
    { 49, { 0.6760f, 0.1781f, 0.2716f, 0.0789f }, 20.0f, 0.1f },
};

// The other waves are rows of the standard table that differ from each other
static constexpr int kStandard[] = { 8,  15, 17, 19, 21, 25, 31, 32, 33, 34, 36, 37, 38, 40, 41, 42,
                                     44, 45, 46, 47, 48, 50, 51, 52, 53, 54, 56, 58, 60, 63, 64, 67,
                                     69, 73, 75, 84, 86, 91, 92, 93, 94, 95, 96, 97, 98, 99 };
// 46 rows and 4 beginnings make 50. With a row too few, Table would read past the end of
// kStandard.
static_assert(std::size(kStandard) + std::size(kBeginnings) == size_t(MurmurWaves::kCount));

// The wave for each position of the wave selector
static constexpr int kOrder[MurmurWaves::kCount] = { 24, 12, 49, 5,  7,  21, 23, 6,  8,  9,  10, 11, 13, 15, 18, 19, 28,
                                                     29, 32, 40, 41, 43, 47, 0,  1,  2,  3,  4,  16, 17, 20, 22, 25, 26,
                                                     27, 30, 31, 35, 37, 39, 42, 44, 45, 46, 14, 33, 34, 36, 38, 48 };

static float Level(TSpectrum const& spectrum, int iFrom = 0)
{
    float f = 0.0f;
    for (int i = iFrom; i < kHarmonics; ++i)
        f += spectrum[i] * spectrum[i];
    return std::sqrt(f);
}

static TSpectrum Begun(TBeginning const& beginning)
{
    TSpectrum spectrum{};
    for (int i = 4; i < kHarmonics; ++i) {
        // Distance from the formant in octaves. With the formant at 7, harmonic 14 is one octave
        // away and gets 1 / (14 * 17) before scaling.
        const float fOctaves = std::log2(float(i + 1) / beginning.m_fFormant);
        spectrum[i] = 1.0f / (float(i + 1) * (1.0f + 16.0f * fOctaves * fOctaves));
    }
    // A level of 0, as in wave 0, silences the fifth harmonic and all above it.
    const float fScale = beginning.m_fLevel / Level(spectrum, 4);
    for (float& f : spectrum)
        f *= fScale;
    // Copied after the scaling, so that the written levels stay as they are.
    std::copy_n(beginning.m_aFirst, 4, spectrum.begin());
    return spectrum;
}

static TSpectrum Chosen(int iRow, float fLevel)
{
    TSpectrum spectrum;
    const bool bFlat = (iRow > 9 && iRow <= 20) || (iRow >= 62 && iRow <= 90); // pulses, organs and bells
    // In the flat rows harmonic 4 is halved and harmonic 16 quartered.
    for (int i = 0; i < kHarmonics; ++i)
        spectrum[i] = CRovuDuviGenerator::m_fStandardWavetable[iRow * kHarmonics + i] *
                      (bFlat ? 1.0f / std::sqrt(float(i + 1)) : 1.0f);
    const float fScale = fLevel / Level(spectrum);
    for (float& f : spectrum)
        f *= fScale;
    return spectrum;
}

float const* MurmurWaves::Table()
{
    static float const* const s_pTable = [] {
        std::vector<TSpectrum> vWaves(kCount);
        std::vector<bool> vBegun(kCount);
        for (TBeginning const& beginning : kBeginnings) {
            vWaves[beginning.m_iWave] = Begun(beginning);
            vBegun[beginning.m_iWave] = true;
        }
        // uRow moves on only for waves without a beginning: wave 1 gets row 8, wave 4 row 15, wave
        // 48 row 99. Wave 0 must exist by now, as its level, about 0.57, is the measure for them.
        for (size_t w = 0, uRow = 0; w < vWaves.size(); ++w)
            if (!vBegun[w])
                vWaves[w] = Chosen(kStandard[uRow++], Level(vWaves[0]));
        std::vector<TSpectrum> vOffered;
        for (const int i : kOrder)
            vOffered.push_back(vWaves[i]);
        // The arrays lie in the vector without gaps, so the address of the first one leads to all
        // 50.
        return CDigiOsc::CreateWavetable(vOffered[0].data(), int(kCount), kHarmonics);
    }();
    return s_pTable;
}
}
