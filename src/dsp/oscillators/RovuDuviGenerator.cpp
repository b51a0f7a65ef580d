/*
 * Computes the built-in harmonic spectra and passes them on to be made into wavetables. FillBasic
 * writes the simple waves; FillStandard copies four of its rows from them and works out the others
 * with StandardLevel. Basic and Standard fill their arrays at the first call and keep them, and
 * since Standard calls Basic itself, callers need no order. The Create methods get their array
 * through GetTableData.
 */
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/DigiOsc2.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

inline namespace vxdsp {

static constexpr int kHarmonics = CRovuDuviGenerator::kHarmonics;

int CRovuDuviDataSimple::GetHarmonicLevels(int iSpectrum, int iCount, float* pLevels) const
{
    if (!pLevels || !m_pSpectra || iSpectrum < 0 || iSpectrum >= m_iSpectra)
        return 0;
    const int iCopied = std::clamp(iCount, 0, m_iHarmonics);
    std::copy_n(m_pSpectra + long(iSpectrum) * m_iHarmonics, iCopied, pLevels);
    std::fill(pLevels + iCopied, pLevels + std::max(iCount, iCopied), 0.0f);
    return iCopied;
}

static float Rounded(double d) { return float(std::round(d * 1e5) * 1e-5); }

static void FillBasic(float* p)
{
    for (int n = 1; n <= kHarmonics; ++n) {
        const bool bOdd = n % 2 == 1;
        // One entry per row: sine, sawtooth, square, triangle, pulse, odd pulse. FillStandard
        // picks rows 0, 2, 4 and 5 by number, so the order must stay.
        const float aLevels[] = {
            n == 1 ? 1.0f : 0.0f,
            Rounded(0.54466 / n),
            bOdd ? Rounded(1.08285 / n) : 0.0f,
            bOdd ? float((n % 4 == 1 ? 0.813144 : -0.813144) / (double(n) * n)) : 0.0f,
            0.01086f,
            bOdd ? 0.02156f : 0.0f,
        };
        for (size_t w = 0; w < std::size(aLevels); ++w)
            p[int(w) * kHarmonics + n - 1] = aLevels[w];
    }
}

// The level of a harmonic in rows 1 to 100. Within a family each row morphs into the next.
static double StandardLevel(int iRow, int n, bool bMeet = true)
{
    const auto part = [=](int iFirst, int iLast) { return double(iRow - iFirst) / (iLast - iFirst); };
    const bool bOdd = n % 2 == 1;
    // Row 62 is 2.5 times row 61 plus its own level, row 63 takes 1.2 times row 61. Passing false
    // keeps the inner call for the same row from recursing forever.
    for (const int iFirst : { 62, 91 }) // blends different families over two rows
        if (bMeet && (iRow == iFirst || iRow == iFirst + 1))
            return (iRow == iFirst ? 2.5 : 1.2) * StandardLevel(iFirst - 1, n, false) + StandardLevel(iRow, n, false);
    // The exponent is -6 in row 1, -2.25 in row 5, -1 in row 9 and -0.5 in row 14.
    if (iRow <= 14) // sine to sawtooth to pulse
        return std::pow(n, iRow <= 9 ? -1.0 - 5.0 * part(9, 1) * part(9, 1) : 0.5 * part(9, 14) - 1.0);
    if (iRow <= 20) // pulse to odd pulse
        return bOdd ? 1.0 : 1.0 - part(15, 20);
    // Counts to 31 although the family ends at 30: even harmonics reach 0.9 of their sawtooth
    // level here, and row 31 goes on from the full sawtooth.
    if (iRow <= 30) // square to sawtooth
        return (bOdd ? 1.0 : part(21, 31)) / n;
    if (iRow <= 45) { // a resonance climbs over the sawtooth
        // The centre climbs from harmonic 2 to 24. The gain is 18 dB there, 9 dB a quarter octave
        // away and about 1 dB a whole octave away.
        const double dOctaves = std::log2(n / (2.0 * std::pow(12.0, part(31, 45))));
        return std::pow(10.0, 18.0 / 20.0 / (1.0 + 16.0 * dOctaves * dOctaves)) / n;
    }
    // The pulse width grows from 1/16 of a cycle in row 46 to 1/2 in row 61, where the even
    // harmonics vanish.
    if (iRow <= 61) // a narrow pulse opens to a square
        return std::abs(std::sin(M_PI * n * std::pow(2.0, part(46, 61) * 3.0 - 4.0))) / n;

    const double dBody = 0.01 / n; // level of the harmonics between a sparse family's partials
    if (iRow <= 75) {              // organ registrations
        // Each pipe swings between -24 and 0 dB at its own pace; the first falls from 0 dB in row
        // 62 to about -3.5 dB in row 75.
        static constexpr int aPipes[] = { 1, 2, 3, 4, 6, 8, 10, 12, 16 };
        for (int i = 0; i < int(std::size(aPipes)); ++i)
            if (aPipes[i] == n)
                return std::pow(10.0,
                                (-12.0 + 12.0 * std::cos(0.25 * (i + 1) * part(62, 75) * M_PI + 1.9 * i * i)) / 20.0);
        return dBody;
    }
    if (iRow <= 90) { // bells, from dark to bright
        // Partials lie at 1, 4, 7, 11, 16, 22 and so on. Each step up loses 12 dB in row 76 but 4
        // dB in row 90, before the cosine varies the level.
        for (int iPartial = 1, i = 0; iPartial <= n; iPartial += std::max(3, ++i + 1))
            if (iPartial == n)
                return std::pow(10.0, -(12.0 - 8.0 * part(76, 90)) * i / 20.0) *
                       (1.0 + 0.5 * std::cos(i * 2.4 + 4.0 * part(76, 90)));
        return dBody;
    }
    // Vowels A E I O U over 110 Hz; the last two rows are the same
    static constexpr double aFormants[][3] = {
        { 700, 1220, 2600 }, { 530, 1840, 2480 }, { 270, 2290, 3010 }, { 570, 840, 2410 }, { 300, 870, 2240 }
    };
    static constexpr double aLevels[] = { 1.0, 0.6, 0.35 }, aWidths[] = { 160.0, 200.0, 280.0 };
    const double dVowel = std::min(iRow - 91, 8) / 2.0;
    // The limit of 3 keeps iVowel + 1 inside the table. In row 99 dVowel is 4, so the exponent
    // below is 1 and gives the last vowel.
    const int iVowel = std::min(int(dVowel), 3);
    double dLevel = 0.03 / n;
    for (int i = 0; i < 3; ++i) {
        // Formants glide by ratio: row 92, halfway from 700 to 530 Hz, has about 609 Hz.
        const double dFormant =
            aFormants[iVowel][i] * std::pow(aFormants[iVowel + 1][i] / aFormants[iVowel][i], dVowel - iVowel);
        const double dAway = (110.0 * n - dFormant) / (0.5 * aWidths[i]);
        dLevel += aLevels[i] / (1.0 + dAway * dAway);
    }
    return dLevel;
}

static void FillStandard(float* p, const float* pBasic)
{
    constexpr int kPoints = 512;
    std::vector<float> vSine(kPoints), vWave(kPoints / 2);
    for (int i = 0; i < kPoints; ++i)
        vSine[i] = float(std::sin(2.0 * M_PI * i / kPoints));

    for (int iRow = 0; iRow < CRovuDuviGenerator::kStandardWaves; ++iRow, p += kHarmonics) {
        const int iBasic = iRow == 0 ? 0 : iRow == 15 ? 4 : iRow == 20 ? 5 : iRow == 21 ? 2 : -1;
        if (iBasic >= 0) {
            std::copy_n(pBasic + iBasic * kHarmonics, kHarmonics, p);
            continue;
        }
        // Harmonics above iLast are not written here and stay 0, because Standard passes a zeroed
        // vector.
        const int iLast = iRow == 62 ? 100 : iRow == 87 ? 82 : iRow == 91 ? 84 : kHarmonics;
        std::fill(vWave.begin(), vWave.end(), 0.0f);
        for (int n = 1; n <= iLast; ++n) {
            p[n - 1] = float(StandardLevel(iRow, n));
            for (int i = 0; i < kPoints / 2; ++i) // the second half cycle is the first one upside down
                vWave[i] += p[n - 1] * vSine[i * n % kPoints];
        }
        float fPeak = 0.0f;
        for (const float f : vWave)
            fPeak = std::max(fPeak, std::abs(f));
        // Brings the peak to 0.85: a wave that reaches 1.7 is halved. The copied rows skip this
        // and keep their levels.
        for (int n = 0; n < iLast; ++n)
            p[n] *= 0.85f / fPeak;
    }
}

static const float* Basic()
{
    static const TForever s_Spectra = [] {
        std::vector<float> v(CRovuDuviGenerator::kBasicWaves * kHarmonics);
        FillBasic(v.data());
        return v;
    }();
    return s_Spectra->data();
}

static const float* Standard()
{
    // The initialiser of a local static runs once, even if several threads arrive together.
    static const TForever s_Spectra = [] {
        std::vector<float> v(CRovuDuviGenerator::kStandardWaves * kHarmonics);
        FillStandard(v.data(), Basic());
        return v;
    }();
    return s_Spectra->data();
}

const CRovuDuviGenerator::TSpectra CRovuDuviGenerator::m_fBasicWavetable{ Basic };
const CRovuDuviGenerator::TSpectra CRovuDuviGenerator::m_fStandardWavetable{ Standard };

bool CRovuDuviGenerator::GetTableData(TWavetableType eType, const float*& pSpectra, int& iWaves, int& iHarmonics)
{
    // An unknown type leaves the outputs unset, so callers may read them only after true. The
    // array stays owned by the static behind it and must not be freed.
    if (eType != kBasic && eType != kStandard)
        return false;
    pSpectra = eType == kBasic ? Basic() : Standard();
    iWaves = eType == kBasic ? kBasicWaves : kStandardWaves;
    iHarmonics = kHarmonics;
    return true;
}

// An unknown type gives nullptr. A table goes back through DeleteDigiOsc1Wavetable.
float* CRovuDuviGenerator::CreateDigiOsc1Wavetable(TWavetableType eType)
{
    const float* pSpectra;
    int iWaves, iHarmonics;
    return GetTableData(eType, pSpectra, iWaves, iHarmonics) ? CDigiOsc::CreateWavetable(pSpectra, iWaves, iHarmonics)
                                                             : nullptr;
}

void CRovuDuviGenerator::DeleteDigiOsc1Wavetable(float* pTable) { CDigiOsc::DeleteWavetable(pTable); }

CDigiOscWavetable* CRovuDuviGenerator::CreateDigiOsc2Wavetable(TWavetableType eType, int iOrder)
{
    const float* pSpectra;
    int iWaves, iHarmonics;
    return GetTableData(eType, pSpectra, iWaves, iHarmonics)
               ? CDigiOsc2::CreateWavetable(pSpectra, iWaves, iHarmonics, iOrder)
               : nullptr;
}

void CRovuDuviGenerator::DeleteDigiOsc2Wavetable(CDigiOscWavetable* pTable) { CDigiOsc2::DeleteWavetable(pTable); }
}
