/*
 * Opens the files of the shape library with the loader their folder calls for, then checks how a
 * preset answers when shapes are chosen by path or by option text. The first case walks the folder
 * on disk and counts what loadCsv filled in. The later ones set one shape after another on the
 * same preset, so many checks depend on what the lines before them left behind, above all where a
 * refused choice has to leave the old shape in place. The last case pins down where loadCsv stops
 * reading.
 */
#include "quasar/preset/LibraryShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace QuasarSharedLib2;
namespace fs = std::filesystem;

static const std::string kLibrary = LibraryShell::kLibrary;

namespace {
struct TPreset
{
    // Has to stand in front of m_p: the preset gets its address and so must be made after it and
    // destroyed before it.
    LibraryShell m_Shell;
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(&m_Shell);
    QuasarPreset* operator->() { return m_p.get(); }
};
}

TEST_CASE("Quasar's library: all files open as what they are")
{
    TPreset preset;
    AudioAssetManager& assets = preset.m_Shell.m_Assets;
    bool bAny = false;
    for (auto const& entry : fs::recursive_directory_iterator(LibraryShell::Folder())) {
        if (!entry.is_regular_file())
            continue;
        bAny = true;
        // The folder is the first part of the relative path, so "WaveOsc/Basic/Saw.raw" gives
        // "WaveOsc".
        const std::string s = entry.path(),
                          sFolder = fs::relative(entry.path(), LibraryShell::Folder()).begin()->string();
        CAPTURE(s);
        float a[1100];
        // loadCsv doesn't return how many numbers it read, so the first -77 still in place marks
        // their end. The array is longer than the longest expected file, 1024, so surplus numbers
        // show in the count.
        std::fill_n(a, 1100, -77.0f);
        if (sFolder == "WaveOsc")
            CHECK(assets.getSynthWaveformAsset(s));
        else if (sFolder == "WaveLfo")
            CHECK(assets.getLFOWaveformAsset(s));
        else if (sFolder == "WaveNoise") {
            const AudioAssetRef noise = assets.getNoiseSampleAsset(s, 44100.0f);
            REQUIRE(noise);
            CHECK(noise->getSound()->getNumChannels() == 2);
            CHECK(noise->getSound()->getMaxAmp() > 0.2f);
        } else {
            REQUIRE(preset->loadCsv(s, a, 1100));
            const auto iCount = std::find(a, a + 1100, -77.0f) - a;
            const bool bWide = s.find("UnisonWide") != std::string::npos;
            CHECK(iCount == (sFolder == "Window" ? 500 : sFolder == "Formant" ? 1024 : bWide ? 16 : 600));
            if (sFolder == "Window" || sFolder == "Formant")
                CHECK(*std::max_element(a, a + iCount) == 1.0f);
        }
    }
    // An empty folder would get through the loop without a single check.
    CHECK(bAny);

    float* apA[6];
    float* apB[6];
    preset->getAdditiveEffectAmpA(apA);
    preset->getAdditiveEffectAmpB(apB);
    // The two tables are counterparts: at each of the 600 places they add up to 1.
    for (int t = 0; t < 6; ++t)
        for (int i = 0; i < 600; ++i)
            CHECK(std::abs(apA[t][i] + apB[t][i] - 1.0f) < 1e-5f);
    preset->initVATables(1);
    CHECK(preset->getVATableB(1, 0)[15] == 1.0f);
    // 150 cents are a ratio of 2^(150/1200), about 1.0905.
    CHECK(preset->getVATableC(1, 1)[15] == doctest::Approx(std::exp2(150.0 / 1200.0)));
    CHECK(preset->getVATableA(1, 0)[0] == 0.5f);
}

TEST_CASE("Choosing shapes")
{
    TPreset preset;
    CHECK(preset->loadAdditiveShape(0, kLibrary + "WaveOsc/Basic/Saw.raw"));
    CHECK(preset->isAdditiveShapeSine(0) == 0);
    CHECK(preset->loadAdditiveShape(0, kLibrary + "WaveOsc/Basic/Sine.raw"));
    CHECK(preset->isAdditiveShapeSine(0) == 1);
    CHECK_FALSE(preset->loadAdditiveShape(0, kLibrary + "WaveOsc/Basic/None.raw")); // the old one plays on
    CHECK(preset->isAdditiveShapeSine(0) == 1);
    // Position 512 is the crest of the sine, so the waveform itself survived the refused load, not
    // just the flag.
    CHECK(preset->getAdditiveShapeWaveform(0)->getFrame(0)[512] == doctest::Approx(1.0));
    // The setting keeps the path that was asked for, although another waveform is playing.
    CHECK(preset->sources[0].AdShpe == kLibrary + "WaveOsc/Basic/None.raw");

    CHECK(preset->loadNoiseShape(3, kLibrary + "WaveNoise/White.wav"));
    float *pLeft, *pRight;
    int iFrames;
    preset->getVANoise(3, pLeft, pRight, iFrames);
    // The noise is converted from 44100 to 48000 Hz: 131072 frames become 142663.4, rounded to
    // 142663. The right channel follows the left in one block, with one extra sample between them.
    CHECK(iFrames == int(131072 * 48000.0 / 44100.0 + 0.5));
    CHECK(pRight - pLeft == iFrames + 1);

    float fPeak;
    CHECK(preset->loadLfoShape(2, kLibrary + "WaveLfo/Basic/Random Glide.raw", fPeak));
    CHECK(fPeak == doctest::Approx(1.0));
    CHECK(preset->getLfoShapeMode(2) == kLfoRandomGlide);
    // The flag outlives loading the same path again and turns the mode into the free one. Another
    // path clears it.
    preset->lfos[2].LegRG = true;
    CHECK(preset->loadLfoShape(2, kLibrary + "WaveLfo/Basic/Random Glide.raw", fPeak)); // the same again
    CHECK(preset->getLfoShapeMode(2) == kLfoRandomGlideFree);
    CHECK(preset->loadLfoShape(2, kLibrary + "WaveLfo/Basic/Random Hold.raw", fPeak));
    CHECK_FALSE(preset->lfos[2].LegRG);
    CHECK(preset->getLfoShapeMode(2) == kLfoRandomHold);

    CHECK(preset->loadFormantShape(1, 2, kLibrary + "Formant/Vowel1 A.csv"));
    CHECK(preset->getFormantCurve(1, 2)[33] > 0.8f); // 700 Hz
    CHECK(preset->loadFormantShape(1, 2, "Off"));
    CHECK(preset->getFormantCurve(1, 2)[1023] == 1.0f);
    CHECK(preset->loadGranularWindow(1, kLibrary + "Window/Hann.csv"));
    CHECK(preset->getGranularParams(1)[250] > 0.99f);
    CHECK_FALSE(preset->loadGranularWindow(1, ""));
}

TEST_CASE("Volumes of partials: modulation maps, and tables of old presets")
{
    TPreset preset;
    const struct
    {
        char m_aText[16];
        int m_iModMap; // -1: refused, -2: none
    } aCases[] = {
        { "Fmt 1", 0 }, { "Fmt 32", 31 }, { "Fmt 0", -1 }, { "Fmt 33", -1 }, { "Fmt 000012", -1 }, { "Off", -2 },
    };
    Envelope* pMaps = preset->modMapCurves;
    for (auto const& c : aCases) {
        CAPTURE(c.m_aText);
        // Gives each case the same start, map index 4, so that a refused text can be told from one
        // that switches the curve off.
        preset->loadSpectralAmpOption(0, "Fmt 5");
        CHECK(preset->loadSpectralAmpOption(0, c.m_aText) == (c.m_iModMap != -1));
        // "Fmt 32" leads to index 31. "Fmt 33" is refused and leaves index 4, while "Off" is
        // accepted and leaves no curve.
        CHECK(preset->getSpectralEnvelope(0) ==
              (c.m_iModMap == -2 ? nullptr : pMaps + (c.m_iModMap < 0 ? 4 : c.m_iModMap)));
        // Unlike the spectral option, this one answers false to "Off" too, and a refused text
        // leaves no curve instead of the old one.
        CHECK(preset->loadAdditiveAmpOption(0, c.m_aText) == (c.m_iModMap >= 0));
        CHECK(preset->getAdditiveEnvelope(0) == (c.m_iModMap >= 0 ? pMaps + c.m_iModMap : nullptr));
    }
    preset->sources[2].AdAmp.m_fValue = 0.375f;
    preset->sources[2].AdEOn[0] = false;
    // The table is no curve, hence false, but the call still has an effect: the single volumes
    // take over the value of AdAmp and are switched on.
    CHECK_FALSE(preset->loadAdditiveAmpOption(2, "OscillatorAmp/Fifths.csv"));
    CHECK(preset->sources[2].AdEP[3].m_fValue == 0.375f);
    CHECK(preset->sources[2].AdEOn[0]);
}

TEST_CASE("Files of numbers end where the numbers do")
{
    TPreset preset;
    // The process id keeps test runs at the same time out of each other's file.
    const std::string sPath = (fs::temp_directory_path() / ("vxdsp-" + std::to_string(getpid()) + ".csv")).string();
    // The stream is a temporary, so the file is written and closed before loadCsv opens it.
    std::ofstream(sPath) << " 1 2.5\n\t-3e-1 4 five 6";
    float a[6] = { 9, 9, 9, 9, 9, 9 };
    CHECK(preset->loadCsv(sPath, a, 3));
    CHECK(a[2] == -0.3f);
    CHECK(a[3] == 9.0f);
    // Room for six, but "five" ends the reading: four numbers arrive, the 6 behind the word is not
    // taken, and the call still succeeds.
    CHECK(preset->loadCsv(sPath, a, 6));
    CHECK(a[3] == 4.0f);
    CHECK(a[4] == 9.0f);
    fs::remove(sPath);
    CHECK_FALSE(preset->loadCsv(sPath, a, 6));
}
