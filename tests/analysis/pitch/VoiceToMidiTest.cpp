#include "analysis/pitch/VoiceToMidi.h"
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
            std::vector<float> v = Sine(48000, 0.125f * fTuning * std::exp2(float(uNote) / 12.0f), 0.5f);
            const std::vector<float> vIn = v;
            for (size_t i = 0; i < v.size(); i += 100) {
                float* apSound[] = { v.data() + i };
                TProcessInfo info(long(i), 100, apSound, apSound);
                fx.Process(&info);
            }
            CHECK(v == vIn);
            const auto aSemitones = fx.GetSemitones();
            CHECK(size_t(std::ranges::max_element(aSemitones) - aSemitones.begin()) == uNote);
            CHECK(aSemitones[uNote + 1] == 0.0f);
        }
}
