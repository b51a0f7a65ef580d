/*
 * Runs vxhost's analyses on synthetic sounds and compares the exit code and the text that they
 * leave in out.txt. Each sound is written into a temporary folder as interleaved stereo, so a
 * vector of 48000 values at 48000 Hz lasts for half a second unless Twice has doubled it. The
 * first test goes through cases that are hard for counting notes and measuring loudness, the
 * second one repeats a few analyses at other sample rates.
 */
#include "Material.h"
#include "Sound.h"
#include "host/TemporaryFolder.h"
#include <doctest/doctest.h>

TEST_CASE("vxhost tells what is in a sound file")
{
    const TFolder folder;
    std::vector<float> v(size_t(96000));
    AddNote(v, 0.5, 1.0, 57, 48000.0f);
    const auto Twice = [](std::vector<float> const& vOne) { // left and right
        std::vector<float> vStereo;
        for (const float f : vOne)
            vStereo.insert(vStereo.end(), { f, f });
        return vStereo;
    };
    folder.WriteWav("note.wav", 48000, Twice(v));
    folder.WriteWav("silence.wav", 48000, std::vector<float>(48000));
    CHECK(folder.Run("analyze notes note.wav --json") == 0);
    const std::string sNotes = folder.Read("out.txt");
    CHECK(sNotes.find("[{\"start\":0.5") == 0);
    CHECK(sNotes.find("\"note\":57,") != std::string::npos);
    // One object in the list, thus one note.
    CHECK(sNotes.find("},") == std::string::npos);
    const auto NumNotes = [&](std::vector<float> const& vSound) {
        folder.WriteWav("notes.wav", 48000, Twice(vSound));
        CHECK(folder.Run("analyze notes notes.wav --json") == 0);
        // Each note is one JSON object, so the opening braces count them.
        return std::ranges::count(folder.Read("out.txt"), '{');
    };
    // A string that is plucked again while it rings
    std::vector<float> vRepeats(size_t(120000));
    // Each note lasts for 0.4 s and the next one starts after 0.2 s, so two overlap. Every fourth
    // one is louder; the last one ends at 2.3 s of 2.5 s.
    for (int i = 0; i < 8; ++i)
        AddNote(vRepeats, 0.5 + 0.2 * i, 0.4, 57, 48000.0f, i % 4 ? 0.15f : 0.2f);
    CHECK(NumNotes(vRepeats) == 8);
    for (float& f : vRepeats) // a soft recording
        f *= 0.01f;
    CHECK(NumNotes(vRepeats) == 8);
    // A note whose higher overtones come later, as on a trombone
    std::vector<float> vUnfolds(size_t(96000));
    AddNote(vUnfolds, 0.5, 1.0, 57, 48000.0f, 0.2f, 3);
    AddNote(vUnfolds, 0.56, 0.94, 57, 48000.0f, 0.1f, 20);
    // Takes back what the line before has in common with it, so that only the upper overtones come
    // in, 0.06 s late.
    AddNote(vUnfolds, 0.56, 0.94, 57, 48000.0f, -0.1f, 3);
    CHECK(NumNotes(vUnfolds) == 1);
    // 0 leaves out nothing more, as the overtones start at 2 anyway.
    for (const int iMissing : { 0, 2, 5 }) { // a string without its fundamental, and without another harmonic
        std::vector<float> vLow(size_t(96000));
        for (size_t i = 24000; i < 72000; ++i)
            for (int k = 2; k <= 20; ++k)
                if (k != iMissing)
                    vLow[i] += 0.1f / float(k) * float(std::sin(2.0 * M_PI * NoteHz(36) * k * double(i) / 48000.0));
        CHECK(NumNotes(vLow) == 1);
    }
    // Taken before the fifth is added to v below.
    std::vector<float> vHum = v; // of the mains
    for (size_t i = 0; i < vHum.size(); ++i)
        vHum[i] += 0.0008f * float(std::sin(2.0 * M_PI * 50.0 * double(i) / 48000.0));
    CHECK(NumNotes(vHum) == 1);
    // Seven semitones are nearly 3:2, so two periods of the lower note last as long as three of
    // the upper one, and a single voice an octave below 57 would fit as well.
    AddNote(v, 0.5, 1.0, 64, 48000.0f); // a fifth, which repeats itself as well as one voice
    CHECK(NumNotes(v) == 2);
    std::vector<float> vDistorted(size_t(96000)); // a fifth, with a fundamental that nobody played
    for (const double dNote : { 40.0, 47.0 })
        AddNote(vDistorted, 0.5, 1.0, dNote, 48000.0f);
    for (float& f : vDistorted)
        f = 0.3f * std::tanh(10.0f * f);
    CHECK(NumNotes(vDistorted) > 1);
    CHECK(folder.Run("play D2:0:1:100,A2:0:1:100 fifth.wav --plugin Larkspur") == 0); // a synthesizer's, too
    CHECK(folder.Run("render fifth.wav loud.wav --plugin Distortion --set Drive=15") == 0);
    CHECK(folder.Run("analyze notes loud.wav --json") == 0);
    // D2 is key 50, as C3 is 60.
    CHECK(folder.Read("out.txt").find("\"note\":50,") != std::string::npos);
    CHECK(folder.Run("analyze notes silence.wav --json") == 0);
    CHECK(folder.Read("out.txt") == "[]\n");
    CHECK(folder.Run("analyze loudness silence.wav --json") == 0);
    // JSON has no number for minus infinity, hence null.
    CHECK(folder.Read("out.txt") ==
          "{\"integrated\":null,\"range\":null,\"maxMomentary\":null,\"maxShortTerm\":null,\"truePeak\":null}\n");
    folder.WriteWav("tone.wav", 48000, std::vector<float>(Sine(96000, 997.0f, 0.1f))); // stereo, an octave above
    CHECK(folder.Run("analyze loudness tone.wav") == 0);
    // The amplitude of 0.1 is -20 dB.
    CHECK(folder.Read("out.txt").find("true peak       -19.99") != std::string::npos);    // a little more at its ends
    CHECK(folder.Read("out.txt").find("loudest 3 s          - \n") != std::string::npos); // it lasts for one
    // 18000 frames are 0.375 s, and a loudness block lasts for 0.4 s.
    folder.WriteWav("short.wav", 48000, std::vector<float>(Sine(36000, 997.0f, 0.1f)));   // less than one measurement
    CHECK(folder.Run("analyze loudness short.wav --json") == 0);
    CHECK(folder.Read("out.txt").find("{\"integrated\":null,") == 0);
    std::vector<float> vEnd(size_t(48000));
    // Half-way between two equal samples, ideal interpolation gives each a weight of 2 / pi: 0.5 *
    // 4 / pi = 0.637, or -3.9 dB, while the samples themselves are at -6 dB. They are the last
    // two, so the interpolation has to go on past the end of the file.
    vEnd[47998] = vEnd[47999] = 0.5f; // 4 / pi as much between them
    folder.WriteWav("end.wav", 48000, Twice(vEnd));
    CHECK(folder.Run("analyze loudness end.wav") == 0);
    CHECK(folder.Read("out.txt").find("true peak        -3.9") != std::string::npos);
    // 1 is for a file that cannot be read, 2 for words that make no command.
    CHECK(folder.Run("analyze notes missing.wav") == 1);
    CHECK(folder.Run("analyze nothing note.wav") == 2);
}

TEST_CASE("Analyses hear the same at any sample rate, on one channel, and after digital silence")
{
    const TFolder folder;
    for (const uint32_t uRate : { 8000u, 22050u, 192000u }) {
        CAPTURE(uRate);
        const auto WriteRight = [&](char const* pName, std::vector<float> const& vSound) {
            // uRate values are half as many stereo frames.
            std::vector<float> v(uRate); // half a second of nothing
            // The left channel stays silent, so an analysis of that one alone would find nothing.
            for (const float f : vSound)
                v.insert(v.end(), { 0.0f, f });
            folder.WriteWav(pName, uRate, v);
        };
        WriteRight("drums.wav", Drums(120.0, float(uRate), { .m_dSeconds = 8.0 }).m_vSound);
        WriteRight("voice.wav", Sung(1.0, float(uRate), [](double) { return 220.0; }));
        const auto Says = [&](char const* pWords, char const* pText) {
            CAPTURE(pWords);
            CHECK(folder.Run(std::string("analyze ") + pWords) == 0);
            CHECK(folder.Read("out.txt").find(pText) != std::string::npos);
        };
        Says("tempo drums.wav", "120.0");
        // The silence in front counts: the first hit comes a little more than 0.1 s behind it.
        Says("transients drums.wav --json", "[{\"time\":0.6");
        Says("pitch voice.wav", " 220.");
        // 220 Hz is key 57.
        Says("notes voice.wav --json", "\"note\":57,");
    }
}
