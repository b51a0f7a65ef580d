/*
 * Computes the modulator's waves as sums of sines and mixes the one that is played. Spectrum gives
 * the levels of a wave's partials, Tables turns them into one row per wave and level, and Play
 * blends two neighbouring waves into m_Played. The tables are made once, at the first call, and
 * shared by all objects; m_Played belongs to one object.
 */
#include "instruments/glint1/FMWaves.h"
#include "dsp/RandomSequence.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <array>
#include <cmath>

inline namespace vxdsp {

static constexpr long kTable = CFMWaves::kLevels * CFMWaves::kRow;

// Levels of the partials. From wave 2 on the first four are given; the following ones fall at random around a formant,
// and are scaled so that the wave is as strong as the sine.
static std::array<float, CFMWaves::kPartials> Spectrum(long lWave)
{
    std::array<float, CFMWaves::kPartials> a{};
    if (lWave == 0) {
        a[0] = 1.0f;
        return a;
    }
    if (lWave == 1) {
        for (size_t n = 1; n <= a.size(); n += 2)
            a[n - 1] = 1.0918f / float(n * n);
        return a;
    }
    struct TFamily
    {
        float m_aFirst[4];
        float m_fFall;    // exponent of the partial's number
        float m_fFormant; // the partial that stands out
    };
    static constexpr TFamily kFamilies[] = {
        { { 0.7261f, 0.0235f, 0.0170f, 0.1869f }, 1.2f, 7.0f },   { { 0.8265f, 0.2712f, 0.1251f, 0.0348f }, 1.8f, 12.0f },
        { { 0.2706f, 0.3097f, 0.0724f, 0.1065f }, 0.9f, 6.0f },   { { 0.0713f, 0.2732f, 0.0522f, 0.0075f }, 0.8f, 9.0f },
        { { 0.5416f, 0.2485f, 0.4455f, 0.0004f }, 1.0f, 16.0f },  { { 0.3891f, 0.0970f, 0.4349f, 0.1264f }, 0.7f, 24.0f },
        { { 0.0058f, 0.0459f, 0.0460f, 0.0304f }, 0.5f, 13.0f },  { { 0.3447f, 0.0014f, 0.0069f, 0.0013f }, 0.6f, 33.0f },
    };
    const TFamily& family = kFamilies[lWave - 2];
    std::copy_n(family.m_aFirst, 4, a.begin());
    TRandomSequence random{ uint32_t(lWave) };
    float fFirst = 0.0f, fRest = 0.0f;
    for (size_t k = 0; k < a.size(); ++k) {
        if (k >= 4) {
            // fFar is the distance to the formant in octaves: at the formant itself a partial is
            // raised fivefold, an octave away by only 1 percent.
            const float n = float(k + 1), fFar = std::log2(n / family.m_fFormant);
            a[k] = std::pow(n, -family.m_fFall) * (0.4f + 0.6f * std::abs(random())) *
                   (1.0f + 4.0f * std::exp(-6.0f * fFar * fFar));
        }
        (k < 4 ? fFirst : fRest) += a[k] * a[k];
    }
    // The squares of all levels shall add up to 1: in wave 2 the given four make 0.563, which
    // leaves 0.437 for the others.
    const float fScale = std::sqrt((1.0f - fFirst) / fRest);
    std::for_each(a.begin() + 4, a.end(), [=](float& f) { f *= fScale; });
    return a;
}

CAlignedBuffer<float> const& CFMWaves::Tables()
{
    static const TForever s_Tables = [] {
        CAlignedBuffer<float> tables(size_t(kWaves * kTable));
        std::vector<double> vSine(kSamples);
        for (size_t i = 0; i < vSine.size(); ++i)
            vSine[i] = std::sin(2.0 * M_PI * double(i) / double(kSamples));
        for (long lWave = 0; lWave < kWaves; ++lWave) {
            const auto aSpectrum = Spectrum(lWave);
            std::vector<double> vSum(kSamples);
            long lPartial = 0;
            // From the dullest version to the fullest: level 7 has 1 partial, level 6 has 2, level
            // 0 has 128. vSum and lPartial carry on, so a level adds only what is new.
            for (long lLevel = kLevels - 1; lLevel >= 0; --lLevel) {
                for (; lPartial < kPartials >> lLevel; ++lPartial)
                    for (long i = 0; i < kSamples; ++i)
                        vSum[i] += double(aSpectrum[lPartial]) * vSine[(lPartial + 1) * i % kSamples];
                float* const p = tables.data() + lWave * kTable + lLevel * kRow;
                for (long i = 0; i < kSamples; ++i) {
                    p[2 * i] = float(vSum[i]);
                    // The last sample's difference leads back to the first, so a reader can
                    // interpolate across the end of the cycle.
                    p[2 * i + 1] = float(vSum[(i + 1) % kSamples] - vSum[i]);
                }
            }
        }
        return tables;
    }();
    return *s_Tables;
}

void CFMWaves::Play(float fWave)
{
    if (fWave == m_fWave)
        return;
    m_fWave = fWave;
    // Ends at wave 8 because the loop reads the next table, too: 3.25 is wave 3 with a share of
    // 0.25 of wave 4, and 9 is wave 8 with a share of 1.
    const long lWave = std::clamp(long(fWave), 0L, kWaves - 2);
    const float fShare = std::clamp(fWave - float(lWave), 0.0f, 1.0f);
    float const* const p = Tables().data() + lWave * kTable;
    for (long i = 0; i < kTable; ++i)
        m_Played[i] = p[i] + fShare * (p[i + kTable] - p[i]);
}
}
