/*
 * Drives a synthesizer plug-in from outside: parameters are set by index, notes and MIDI events go
 * in, and parameter values, names, settings or rendered sound are checked. The first case alone
 * needs no plug-in and compares the waves of the table directly. The others build fresh instances,
 * so nothing carries over from case to case. Sound is rendered in blocks of 480 samples, joined to
 * one vector and measured by Partial, whose frequency is in cycles per sample, hence the divisions
 * by 48000.
 */
#include "dsp/Units.h"
#include "dsp/oscillators/DigiOsc.h"
#include "framework/TestHost.h"
#include "instruments/vocoder/MurmurWaves.h"
#include "Sound.h"
#include <doctest/doctest.h>
#include <cstring>
#include <string>

CPlugInShell* NewInstanceCMurmurSynthiShell();

// These indices have to match the plug-in's own numbering. Two follow from their neighbours:
// kBendRange is 23 and kKeyboard is 26.
enum {
    kVoices = 20, kAnalog = 22, kBendRange, kSynthesis = 25, kKeyboard, kDetune = 28, kSemitones = 30, kCutoff = 33,
    kMix = 37, kUnison = 45, kEnsemble = 48
};

TEST_CASE("Vocoder synthesizer: no two of its waves sound alike")
{
    const auto wave = [](long w) { return MurmurWaves::Table() + w * CDigiOsc::kWaveSize; };
    const auto product = [&](long a, long b) {
        double d = 0.0;
        for (long i = 0; i < CDigiOsc::kSamples; ++i)
            d += double(wave(a)[i]) * double(wave(b)[i]);
        return d;
    };
    // With b below a, each pair is met once and no wave is compared with itself, which would fail.
    for (long a = 0; a < MurmurWaves::kCount; ++a)
        for (long b = 0; b < a; ++b) {
            CAPTURE(a);
            CAPTURE(b);
            // The quotient of the two sides, without the 0.985, is 1 for equal shapes at whatever
            // volume, so a copy at half level fails too. A silent wave gives 0 < 0 and fails as
            // well.
            CHECK(product(a, b) < 0.985 * std::sqrt(product(a, a) * product(b, b)));
        }
}

TEST_CASE("Vocoder synthesizer: stacked voices halve the number of notes, and give it back")
{
    CTestPlugIn p(NewInstanceCMurmurSynthiShell());
    // The steps build on each other, so their order matters. With kUnison on, 12 voices are cut to
    // 8 while 5 stay; turning it off doubles the 5 to 10. With kKeyboard at 1 or 2 the 16 stay
    // whole even under kUnison, and going back to 0 halves them to 8.
    const struct
    {
        int m_iIndex;
        float m_fValue, m_fVoices;
    } aSteps[] = { { kUnison, 1, 8 },  { kVoices, 12, 8 },  { kVoices, 5, 5 },
                   { kUnison, 0, 10 }, { kVoices, 16, 16 }, { kKeyboard, 1, 16 },
                   { kUnison, 1, 16 }, { kKeyboard, 0, 8 }, { kKeyboard, 2, 16 } };
    for (const auto& step : aSteps) {
        CAPTURE(step.m_iIndex);
        CAPTURE(step.m_fValue);
        p->CtrlSetValue(step.m_iIndex, step.m_fValue);
        CHECK(p->CtrlValue(kVoices) == step.m_fVoices);
    }
}

TEST_CASE("Vocoder synthesizer: the ratio of FM takes the place of detuning, each keeps its value")
{
    CTestPlugIn p(NewInstanceCMurmurSynthiShell());
    const auto name = [&](long i) {
        char ac[50];
        p->CtrlGetName(i, ac, sizeof ac);
        return std::string(ac);
    };
    // Set before the switch to FM and expected again after the switch back. In between, the same
    // index holds a separate value, which starts at 1.
    p->CtrlSetValue(kSemitones, -7.0f);
    p->CtrlSetValue(kSynthesis, 1.0f);
    CHECK(name(kSemitones) == "Ratio Coarse");
    CHECK(name(kDetune) == "Ratio Fine");
    CHECK(p->CtrlValue(kSemitones) == 1.0f);
    p->CtrlSetValue(kSemitones, 3.0f);
    // GetSettings is given no size, so the buffer must hold all it writes. The settings are taken
    // under FM with a ratio of 3; loading them has to restore the mode too, or -7 would still
    // show.
    std::vector<char> vSettings(600);
    p->GetSettings(vSettings.data(), nullptr);
    p->CtrlSetValue(kSynthesis, 0.0f);
    CHECK(name(kSemitones) == "Osc2 Semitone");
    CHECK(p->CtrlValue(kSemitones) == -7.0f);
    REQUIRE(p->SetSettings(vSettings.data(), 600, 0, nullptr) == 0);
    CHECK(p->CtrlValue(kSemitones) == 3.0f);

    const float fHertz = 2000.0f; // as older songs have the cutoff
    std::memcpy(vSettings.data() + sizeof(tSetHeader) + 4 * 99, &fHertz, 4);
    REQUIRE(p->SetSettings(vSettings.data(), 600, 0, nullptr) == 0);
    CHECK(p->CtrlValue(kCutoff) == doctest::Approx(0.67));
}

TEST_CASE("Vocoder synthesizer: a keyboard sets the bend range, and the parameter follows")
{
    CTestPlugIn p(NewInstanceCMurmurSynthiShell());
    p->CtrlSetValue(kEnsemble, 0.0f);
    const auto send = [&](uint8_t uStatus, int iData1, int iData2) {
        CMidiEvent<ZeroExtension> event(p.m_lPosition, uStatus, iData1, iData2);
        p->MidiEvent(&event);
    };
    const auto setRange = [&](int iSemitones) {
        // Controllers 101 and 100 select registered parameter 0, the bend range, and must come
        // before controller 6, which enters its value in semitones.
        for (const auto& [iController, iValue] : { std::pair(101, 0), { 100, 0 }, { 6, iSemitones } })
            send(0xB0, iController, iValue);
    };
    setRange(12);
    p.Note(0, 69, 100);
    send(0xE0, 127, 127); // an octave up
    std::vector<float> v;
    // One second in all, of which the second half is measured. Key 69 is 440 Hz, so a full bend
    // over 12 semitones gives 880; with the range still at 5 it would end near 587.
    for (int n = 0; n < 100; ++n) {
        p.Run(480);
        v.insert(v.end(), p.m_vOut[0].begin(), p.m_vOut[0].begin() + 480);
    }
    const auto at = [&](double dHz) { return std::abs(Partial(v.data() + 24000, 24000, dHz / 48000.0)); };
    CHECK(at(880.0) > 20.0 * at(440.0));
    // The sound has followed the new range already, but the parameter shows it only after Idle. So
    // the settings taken here still contain 5.
    CHECK(p->CtrlValue(kBendRange) == 5.0f);
    const std::vector<char> vSong = SettingOf(*p);
    p->Idle();
    CHECK(p->CtrlValue(kBendRange) == 12.0f);

    // This 7 is still waiting for Idle when the song is loaded. Loading has to discard it, or Idle
    // would put it over the song's 5.
    setRange(7); // just before another song
    REQUIRE(p->SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0);
    p->Idle();
    CHECK(p->CtrlValue(kBendRange) == 5.0f);
}

TEST_CASE("Vocoder synthesizer: all voices sound alike, whatever they have played before")
{
    CTestPlugIn p(NewInstanceCMurmurSynthiShell());
    for (const auto& [iIndex, f] : { std::pair(int(kEnsemble), 0.0f), { kMix, 0.5f }, { kAnalog, 0.05f } })
        p->CtrlSetValue(iIndex, f);
    const auto play = [&](std::initializer_list<int> keys, int iVelocity) {
        std::vector<float> v;
        // The second round, with velocity 0, releases the keys. Each round lasts 14400 samples, so
        // the held part is the first half of the result.
        for (const int iLoudness : { iVelocity, 0 }) {
            for (const int iKey : keys)
                p.Note(p.m_lPosition, iKey, iLoudness);
            for (int n = 0; n < 30; ++n) {
                p.Run(480);
                v.insert(v.end(), p.m_vOut[0].begin(), p.m_vOut[0].begin() + 480);
            }
        }
        return v;
    };
    const struct
    {
        int m_iIndex;
        float m_fValue;
    } aSteps[] = { { kMix, 0.5f },    { kSynthesis, 1 }, { kSemitones, 2 }, { kSynthesis, 0 },  { kSemitones, 7 },
                   { kSemitones, 0 }, { kDetune, 20 },   { kDetune, 0 },    { kSemitones, -12 } };
    for (auto const& step : aSteps) {
        CAPTURE(step.m_iIndex);
        CAPTURE(step.m_fValue);
        p->CtrlSetValue(step.m_iIndex, step.m_fValue);
        play({ 50, 53, 59, 66 }, 100);
        // 7 and 20 only lead away from the plain setting. The steps back to 0 that follow are the
        // ones measured, to show that the detour leaves no trace.
        if (step.m_fValue == 7.0f || step.m_fValue == 20.0f)
            continue; // on the way
        float fLeast = 100.0f, fMost = -100.0f;
        for (const auto& keys : { std::initializer_list<int>{ 57 }, { 100, 57 }, { 100, 101, 57 } }) { // the next voice
            // Samples 4800 to 14400 lie within the held part and contain 44 whole cycles of 220
            // Hz, the pitch of key 57. Keys 100 and 101 lie above 2600 Hz and don't disturb the
            // measurement.
            const float f = DbFromGain(float(std::abs(Partial(play(keys, 100).data() + 4800, 9600, 220.0 / 48000.0))));
            fLeast = std::min(fLeast, f);
            fMost = std::max(fMost, f);
        }
        CHECK(fMost - fLeast < 0.2f);
    }
}

TEST_CASE("Vocoder synthesizer: the first notes of a stack have their fundamental")
{
    for (const float fAnalog : { 0.1f, 0.02f })
        for (const float fVoices : { 4.0f, 8.0f, 16.0f }) {
            CAPTURE(fAnalog);
            CAPTURE(fVoices);
            CTestPlugIn p(NewInstanceCMurmurSynthiShell());
            enum { kVoices = 20, kKeyboard = 26, kUnison = 45, kOutputs = 46 };
            // The first pair sets the type for the whole list. Its int() lets constants of both
            // the local and the outer enum fit in.
            for (const auto& [iIndex, f] : { std::pair(int(kEnsemble), 0.0f),
                                             { kAnalog, fAnalog },
                                             { kVoices, fVoices },
                                             { kKeyboard, 1.0f },
                                             { kUnison, 1.0f } })
                p->CtrlSetValue(iIndex, f);
            p->Reset();
            p.Note(0, 57, 100);
            std::vector<float> v;
            for (int n = 0; n < 40; ++n) {
                p.Run(480);
                v.insert(v.end(), p.m_vOut[0].begin(), p.m_vOut[0].begin() + 480);
            }
            const auto at = [&](double dHz) { return std::abs(Partial(v.data() + 4800, 14400, dHz / 48000.0)); };
            // If the stacked voices cancelled each other at 220 Hz, the octave above would stand
            // out. The window of 14400 samples contains 66 whole cycles of the fundamental.
            CHECK(at(220.0) > 0.5 * at(440.0));
        }
}
