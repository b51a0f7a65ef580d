/*
 * Checks an FM synthesizer by its spectrum: notes are rendered and the strength of single
 * frequencies is compared with theory, with other frequencies or with a second rendering. Other
 * tests look at the modulator's wave tables directly, count the voices in use or read parameters
 * back. As renderings on one plug-in continue each other, a note held for 9 s in one call can be
 * changed by a parameter or a pitch bend and then measured in a later call.
 */
#include "../../effects/OldSetting.h"
#include "../Player.h"
#include "instruments/glint1/FMWaves.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCMiniFMShell();

// Indices into the plug-in's parameters, so they must keep to its numbering. Entries without a
// number continue from the one before: kVolSustain is 44 and kRandomize is 59.
enum EGlint1Param : long {
    kVoices = 2,
    kTune = 5,
    kVelocity = 7,
    kGlide = 9,
    kIntensity = 13,
    kDetune,
    kModHarmonic = 19,
    kWave = 21,
    kEnvToPitch = 36,
    kVolAttack = 41,
    kVolDecay = 43,
    kVolSustain,
    kVolRelease,
    kRandomAmount = 58,
    kRandomize,
    kCtrlFMAmount = 64
};

TEST_CASE("Glint1: in tune, and its partials are those of two-operator FM")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (int iKey : { 45, 81 }) {
            CTestPlugIn plugIn(NewInstanceCMiniFMShell(), 1, fFs);
            plugIn->CtrlSetValue(kIntensity, 0.4f); // an index of 50 * 0.1 * 0.1 cycles
            plugIn->CtrlSetValue(kVolSustain, 1.0f);
            const TSound out = PlayNotes(plugIn, { { 0.0, 1.5, iKey } }, 1.5);
            const double dHz = 440.0 * std::exp2((iKey - 69) / 12.0);
            CAPTURE(fFs);
            CAPTURE(iKey);
            CHECK(std::abs(CentsOff(out[0], 0.5, dHz, double(fFs))) < 1.0);
            // sin(a + I sin a): partial n has the level J(n-1) +- J(n+1)
            const auto level = [&](int n) {
                // Measures half a second from 0.5 s on. The keys are 110 and 880 Hz, so whole
                // periods fit in: 55 and 440.
                return std::abs(Partial(out[0].data() + long(0.5f * fFs), long(0.5f * fFs), n * dHz / double(fFs)));
            };
            // The index of 0.5 cycles is pi in radians. Side frequencies below zero fold back onto
            // the partials, which gives the second term. For n = 1, 2 and 3 the results are about
            // 0.790, 0.618 and 0.334, so the ratios to the first are 0.78 and 0.42; using ratios
            // removes the output level.
            const auto expected = [](int n) {
                return std::abs(std::cyl_bessel_j(n - 1, M_PI) -
                                std::pow(-1.0, n - 1) * std::cyl_bessel_j(n + 1, M_PI));
            };
            for (int n : { 2, 3 })
                CHECK(level(n) / level(1) == doctest::Approx(expected(n) / expected(1)).epsilon(0.05));
        }
}

TEST_CASE("Glint1: a held note stays in tune when the sensitivity to velocity is turned")
{
    CTestPlugIn plugIn(NewInstanceCMiniFMShell());
    for (const auto& [lParam, fValue] :
         { std::pair(long(kIntensity), 0.2f), { kModHarmonic, 3.0f }, { kEnvToPitch, 0.5f }, { kVolSustain, 1.0f } })
        plugIn->CtrlSetValue(lParam, fValue);
    PlayNotes(plugIn, { { 0.0, 9.0, 45, 64 } }, 2.0);
    plugIn->CtrlSetValue(kVelocity, 1.0f);
    PlayNotes(plugIn, {}, 2.0);
    const TSound out = PlayNotes(plugIn, {}, 0.5);
    const auto level = [&](double dHz) { return std::abs(Partial(out[0].data(), 24000, dHz / 48000.0)); };
    // Key 45 is 110 Hz and the modulator runs at three times that, so their sum is 440 Hz. If the
    // modulator had drifted when the sensitivity changed, this partial would have moved away.
    CHECK(level(440.0) > 0.02 * level(110.0)); // carrier and modulator together
}

TEST_CASE("Glint1: all waves of the modulator are as strong as the sine and unlike each other")
{
    std::vector<std::vector<float>> vvWaves;
    CFMWaves waves;
    for (long w = 0; w < CFMWaves::kWaves; ++w) {
        waves.Play(float(w));
        std::vector<float> v(CFMWaves::kSamples);
        for (size_t i = 0; i < v.size(); ++i)
            v[i] = waves.Played()[2 * i];
        vvWaves.push_back(v);
    }
    const auto product = [](const std::vector<float>& a, const std::vector<float>& b) {
        double d = 0.0;
        for (size_t i = 0; i < a.size(); ++i)
            d += double(a[i]) * double(b[i]);
        return d / double(a.size());
    };
    for (size_t a = 0; a < vvWaves.size(); ++a) {
        // The mean square of a sine with amplitude 1 is 0.5.
        CHECK(product(vvWaves[a], vvWaves[a]) == doctest::Approx(0.5).epsilon(0.2));
        // Two equal waves of that strength would reach 0.5 here, so staying below 0.49 tells them
        // apart. The wider limit applies to a single pair, waves 1 and 0.
        for (size_t b = 0; b < a; ++b)
            CHECK(product(vvWaves[a], vvWaves[b]) < (a == 1 ? 0.56 : 0.49));
    }
}

TEST_CASE("Glint1: a sound that has decayed to nothing frees its voice")
{
    CTestPlugIn plugIn(NewInstanceCMiniFMShell());
    plugIn->CtrlSetValue(kVolSustain, 0.0f);
    plugIn->CtrlSetValue(kVolDecay, 50.0f);
    // The key stays down for 9 s, so the voice can only become free because its sound has decayed,
    // not because of a release.
    PlayNotes(plugIn, { { 0.0, 9.0, 60 } }, 0.1);
    CHECK(plugIn->GetNumUsedVoices() == 1);
    PlayNotes(plugIn, {}, 1.0);
    CHECK(plugIn->GetNumUsedVoices() == 0);
}

TEST_CASE("Glint1: the randomizer moves the sound alone; older settings take the whole controller")
{
    CTestPlugIn plugIn(NewInstanceCMiniFMShell());
    const auto values = [&] {
        std::vector<float> v;
        // Covers the parameters 9 to 57. kVoices and kTune lie below that range and are checked by
        // themselves.
        for (long i = 9; i < kRandomAmount; ++i)
            v.push_back(plugIn->CtrlValue(i));
        return v;
    };
    const auto vBefore = values();
    plugIn->CtrlSetValue(kRandomize, 1.0f);
    CHECK(plugIn->CtrlValue(kRandomize) == 0.0f);
    CHECK(values() != vBefore);
    CHECK(plugIn->CtrlValue(kVoices) == 8.0f);
    CHECK(plugIn->CtrlValue(kTune) == 0.0f);
    // Sixty values reach up to index 59, so kCtrlFMAmount at 64 has none in the setting and must
    // get its value from the loading.
    const auto vBlob = Setting(*plugIn, std::vector<float>(60));
    CHECK(plugIn->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kCtrlFMAmount) == 1.0f);
}

TEST_CASE("Glint1: a voice that rests stays where its last note left the glide, while another one sounds, too")
{
    CTestPlugIn plugIn(NewInstanceCMiniFMShell());
    plugIn->CtrlSetValue(kGlide, 2000.0f);
    plugIn->CtrlSetValue(kVolRelease, 0.0f);
    // Key 21 is held throughout, so another voice sounds during the whole pause. Key 72 lasts only
    // 0.05 s, which lets its slow glide from the region of key 48 (131 Hz) get just a little way
    // towards 523 Hz.
    PlayNotes(plugIn, { { 0.0, 9.0, 21 }, { 0.1, 0.4, 48 }, { 0.6, 0.05, 72 } }, 2.5);
    const std::vector<float> v = PlayNotes(plugIn, { { 0.0, 1.0, 72 } }, 0.1)[0];
    const auto level = [&](double dHz) { return std::abs(Partial(v.data(), 4800, dHz / 48000.0)); };
    // A glide that stood still during the pause continues near 150 Hz; one that ran on unheard
    // would be around 460 Hz by now.
    CHECK(level(150.0) > 3.0 * level(460.0));
}

TEST_CASE("Glint1: a high note sounds the same struck and bent up to it")
{
    const auto level = [](int iKey, int iBend) {
        CTestPlugIn plugIn(NewInstanceCMiniFMShell());
        for (auto [lParam, f] :
             { std::pair<long, float>(kModHarmonic, 36.0f), { kIntensity, 0.5f }, { kVolSustain, 1.0f } })
            plugIn->CtrlSetValue(lParam, f);
        PlayNotes(plugIn, { { 0.0, 9.0, iKey } }, 0.1);
        CMidiEvent<ZeroExtension> bend(plugIn.m_lPosition, uint8_t(0xE0), 0, iBend);
        plugIn->MidiEvent(&bend);
        const std::vector<float> v = PlayNotes(plugIn, {}, 1.0)[0];
        return std::abs(Partial(v.data() + 24000, 4800, 740.0 / 48000.0));
    };
    // Key 76 bent up by two semitones meets key 78 with the wheel in the middle, both at 740 Hz.
    // With the modulator at 36 times the note, key 76 has it at about 23730 Hz and key 78 at 26640
    // Hz, so the bend carries it across 24000 Hz, half the rate.
    CHECK(level(76, 127) / level(78, 64) == doctest::Approx(1.0).epsilon(0.05));
}
