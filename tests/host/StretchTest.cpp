#include "Sound.h"
#include "host/TemporaryFolder.h"
#include <doctest/doctest.h>

TEST_CASE("vxhost stretches a sound file")
{
    const TFolder folder;
    folder.WriteWav("tone.wav", 48000, Sine(48000, 440.0f, 0.5f));
    CHECK(folder.Run("stretch tone.wav long.wav --ratio 1.25") == 0);
    const size_t uSound = 24000 * 5 / 4 * 8, uSize = fs::file_size(folder.m_Path / "long.wav");
    CHECK(uSize > uSound);
    CHECK(uSize < uSound + 200);
    CHECK(folder.Run("stretch tone.wav long.wav") == 2);
    CHECK(folder.Run("stretch missing.wav long.wav --ratio 2") == 1);
}

TEST_CASE("vxhost takes a mix apart")
{
    const TFolder folder;
    folder.WriteWav("mix.wav", 48000, Sine(48000, 440.0f, 0.5f));
    CHECK(folder.Run("separate mix.wav stems/all") == 0);
    for (char const* pName : { "centre", "percussion", "bass", "left", "right", "ambience" })
        CHECK(fs::file_size(folder.m_Path / "stems/all" / (std::string(pName) + ".wav")) > 24000 * 8);
    CHECK(folder.Run("separate mix.wav none", "trap '' XFSZ; ulimit -f 20;") == 1); // as on a full disk
    CHECK(folder.Read("err.txt").find("File too large") != std::string::npos);
    CHECK_FALSE(fs::exists(folder.m_Path / "none"));
    CHECK(folder.Run("separate missing.wav none") == 1);
    CHECK_FALSE(fs::exists(folder.m_Path / "none"));
    CHECK(folder.Run("separate mix.wav") == 2);
}
