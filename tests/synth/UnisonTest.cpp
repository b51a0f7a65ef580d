/*
 * Plays notes through freshly made plug-ins with stacked voices and compares the energy of
 * stretches of the output. Each case builds its own instrument, but the notes within a case share
 * it, so what earlier notes leave behind can show up in later levels. The limits are relative,
 * between notes or moments, not fixed loudness values.
 */
#include "../instruments/Player.h"
#include "instruments/larkspur/LarkspurParams.h"
#include "instruments/vela2/Vela2Params.h"
#include <doctest/doctest.h>
#include <numeric>
#include <set>

using namespace Larkspur;

CPlugInShell* NewInstanceCVela2Shell_68();
CPlugInShell* NewInstanceCLarkspurShell();

TEST_CASE("Unison: first notes are as loud as later ones, after a reset too")
{
    const struct
    {
        CPlugInShell* (*m_pNew)();
        long m_lVoices, m_lDetune;
        float m_fVoices, m_fDetune;
    } aCases[] = { { NewInstanceCVela2Shell_68, Vela2Param::kVoices, Vela2Param::kAnalog, 32.0f, 0.3f },
                   { NewInstanceCLarkspurShell, kUnison, kVoiceDetune, 8.0f, 0.3f },
                   { NewInstanceCLarkspurShell, kUnison, kVoiceDetune, 8.0f, 0.0f } };
    for (auto const& c : aCases)
        for (int iKey : { 36, 57 }) {
            CTestPlugIn plugIn(c.m_pNew(), 6);
            plugIn->CtrlSetValue(c.m_lVoices, c.m_fVoices);
            plugIn->CtrlSetValue(c.m_lDetune, c.m_fDetune);
            const auto level = [&] { // of a note, in dB
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, iKey } }, 1.5);
                // Keeps the logarithm finite: pure silence gives -200 dB instead of minus
                // infinity.
                double d = 1e-20;
                for (auto const& v : out)
                    for (size_t i = 0; i < 14400; ++i)
                        d += double(v[i] * v[i]);
                return 10.0 * std::log10(d);
            };
            const double dFirst = level();
            double dLater = 0.0;
            for (int i = 1; i < 20; ++i) {
                const double d = level();
                // Notes 1 to 9 are played but not counted; the ten from 10 to 19 weigh 0.1 each,
                // so dLater is their mean in dB.
                dLater += i < 10 ? 0.0 : 0.1 * d;
            }
            plugIn->Reset();
            CAPTURE(plugIn->GetNameText());
            CAPTURE(iKey);
            CHECK(std::abs(dFirst - dLater) < 4.0);
            // Here level() plays the first note since Reset(), so nothing may be played in
            // between.
            CHECK(std::abs(level() - dLater) < 4.0);
        }
}

TEST_CASE("Unison: with hardly any detune a stack stays together")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    plugIn->CtrlSetValue(kUnison, 1.0f); // two voices
    plugIn->CtrlSetValue(kVoiceDetune, 0.04f);
    const TSound out = PlayNotes(plugIn, { { 0.0, 10.0, 96 } }, 10.0); // the higher, the sooner they would drift apart
    const auto level = [&](size_t iFrom) {
        // Energy of 4800 samples of the first channel; the later call reads up to sample 474800,
        // so the output must be at least that long.
        return std::inner_product(&out[0][iFrom], &out[0][iFrom + 4800], &out[0][iFrom], 0.0);
    };
    CHECK(level(470000) == doctest::Approx(level(48000)).epsilon(0.1));
}

TEST_CASE("Unison: a loaded sound is as loud with every note, whatever was played before")
{
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6);
    plugIn->CtrlSetValue(kUnison, 1.0f); // two voices
    // Taken before the detune is raised, so loading it below brings back the earlier value after
    // eight detuned notes.
    const std::vector<char> vInTune = SettingOf(*plugIn);
    plugIn->CtrlSetValue(kVoiceDetune, 0.3f);
    for (int i = 0; i < 8; ++i)
        PlayNotes(plugIn, { { 0.0, 0.3, 50 + i } }, 0.4);
    REQUIRE(plugIn->SetSettings(vInTune.data(), long(vInTune.size()), 0, nullptr) == 0);
    PlayNotes(plugIn, {}, 0.3);
    std::set<float> levels;
    for (int i = 0; i < 8; ++i) {
        const std::vector<float> v = PlayNotes(plugIn, { { 0.0, 0.3, 48 } }, 0.4)[0];
        levels.insert(std::inner_product(&v[2400], &v[12000], &v[2400], 0.0f));
    }
    // The set is sorted, so this compares loudest with quietest; 1.5 times the energy is about 1.8
    // dB.
    CHECK(*levels.rbegin() < 1.5f * *levels.begin());
}
