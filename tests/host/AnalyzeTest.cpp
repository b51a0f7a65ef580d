#include "Material.h"
#include "Sound.h"
#include "host/TemporaryFolder.h"
#include <doctest/doctest.h>

TEST_CASE("vxhost tells what is in a sound file")
{
    const TFolder folder;
    std::vector<float> v(size_t(96000));
    AddNote(v, 0.5, 1.0, 57, 48000.0f);
    std::vector<float> vStereo;
    for (float f : v)
        vStereo.insert(vStereo.end(), { f, f });
    folder.WriteWav("note.wav", 48000, vStereo);
    folder.WriteWav("silence.wav", 48000, std::vector<float>(48000));
    CHECK(folder.Run("analyze notes note.wav --json") == 0);
    const std::string sNotes = folder.Read("out.txt");
    CHECK(sNotes.find("[{\"start\":0.5") == 0);
    CHECK(sNotes.find("\"note\":57,") != std::string::npos);
    CHECK(sNotes.find("},") == std::string::npos);
    CHECK(folder.Run("analyze notes silence.wav --json") == 0);
    CHECK(folder.Read("out.txt") == "[]\n");
    CHECK(folder.Run("analyze loudness silence.wav --json") == 0);
    CHECK(folder.Read("out.txt") ==
          "{\"integrated\":null,\"range\":null,\"maxMomentary\":null,\"maxShortTerm\":null,\"truePeak\":null}\n");
    folder.WriteWav("tone.wav", 48000, std::vector<float>(Sine(96000, 997.0f, 0.1f))); // stereo, an octave above
    CHECK(folder.Run("analyze loudness tone.wav") == 0);
    CHECK(folder.Read("out.txt").find("true peak       -20.0") != std::string::npos);
    CHECK(folder.Run("analyze notes missing.wav") == 1);
    CHECK(folder.Run("analyze nothing note.wav") == 2);
}
