/*
 * Checks that sung pitches end up on the right semitone, once through the effect with its table of
 * semitone strengths and once through the node with its two frequency outputs. Both are fed block
 * by block, and results are read after the last block.
 */
#include "analysis/pitch/VoiceToMidi.h"
#include "Material.h"
#include "Sound.h"
#include <doctest/doctest.h>

TEST_CASE("Voice to MIDI: the semitone that is sung is the strongest, whatever the tuning")
{
    for (const float fTuning : { 440.0f, 415.0f })
        for (const size_t uNote : { size_t(5), size_t(24), size_t(40) }) {
            CAPTURE(fTuning);
            CAPTURE(uNote);
            CVoiceToMidiFX fx(48000.0f, 1, nullptr);
            fx.Set({ .m_fTimeSlice = 100.0f, .m_fTuning = fTuning, .m_bNoOctaves = true, .m_bNoNeighbours = true });
            // Semitone 0 is the A three octaves below the tuning: 55 Hz for 440. Index 24 is then
            // 220 Hz, or 207.5 with a tuning of 415.
            std::vector<float> v = Sine(48000, 0.125f * fTuning * std::exp2(float(uNote) / 12.0f), 0.5f);
            const std::vector<float> vIn = v;
            for (size_t i = 0; i < v.size(); i += 100) {
                float* apSound[] = { v.data() + i };
                TProcessInfo info(long(i), 100, apSound, apSound);
                fx.Process(&info);
            }
            // The effect only listens: the sound must come back bit for bit.
            CHECK(v == vIn);
            const auto aSemitones = fx.GetSemitones();
            CHECK(size_t(std::ranges::max_element(aSemitones) - aSemitones.begin()) == uNote);
            CHECK(aSemitones[uNote + 1] == 0.0f);
        }
}

TEST_CASE("Voice to MIDI: a voice on two channels has a note, and the note a name")
{
    CHECK(CVoiceToMidi::NoteName(0) == "A 1");
    // Semitones count from A, but the octave number changes at C, so index 3 is the first of
    // octave 2.
    CHECK(CVoiceToMidi::NoteName(4) == "C#2");
    CHECK(CVoiceToMidi::NoteName(74) == "B 7");
    for (const float fFs : { 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        CProcData data(512, fFs, 32L);
        CVoiceToMidi node(data);
        float afDrawn[16], afSung[16];
        node.SetOutput(0, afDrawn);
        node.SetOutput(1, afSung);
        std::vector<float> vVoice = Sung(1.0, fFs, [](double) { return 225.0; }), vSilence(512); // a little above the A
        for (size_t i = 0; i + 512 <= vVoice.size(); i += 512) {
            data.BeginBlock(512, long(i));
            node.SetInput(0, vSilence.data());
            node.SetInput(1, vVoice.data() + i);
            node.Process();
        }
        // Output 1 has the pitch as sung, output 0 the note nearest to it. The tolerance of about
        // 0.45 Hz keeps the two apart.
        CHECK(afSung[15] * fFs == doctest::Approx(225.0).epsilon(0.002));
        CHECK(afDrawn[15] * fFs == doctest::Approx(220.0).epsilon(0.002));
    }
}
