/*
 * Checks how long, how sharp and how complete the results of the host's stretch and separate
 * commands are, and which exit status wrong calls get. The inputs are synthetic sounds in a
 * temporary folder, and the expected sizes and times follow from the ratio.
 */
#include "Sound.h"
#include "host/TemporaryFolder.h"
#include <doctest/doctest.h>

TEST_CASE("vxhost stretches a sound file")
{
    const TFolder folder;
    folder.WriteWav("tone.wav", 48000, Sine(48000, 440.0f, 0.5f));
    CHECK(folder.Run("stretch tone.wav long.wav --ratio 1.25") == 0);
    // The 24000 stereo frames become 30000, or 240000 bytes of float. The 200 bytes of leeway are
    // for the header.
    const size_t uSound = 24000 * 5 / 4 * 8, uSize = fs::file_size(folder.m_Path / "long.wav");
    CHECK(uSize > uSound);
    CHECK(uSize < uSound + 200);
    CHECK(folder.Run("stretch tone.wav long.wav") == 2);
    CHECK(folder.Run("stretch tone.wav long.wav --type 2 --transpose 3") == 2);
    CHECK(folder.Run("stretch missing.wav long.wav --ratio 2") == 1);
}

TEST_CASE("Hits stay sharp and in time when a recording of any sample rate is stretched")
{
    const TFolder folder;
    for (const uint32_t uRate : { 8000u, 22050u, 48000u }) {
        CAPTURE(uRate);
        // Gives the index of a left sample: 0.2 seconds at 8000 Hz are 1600 frames, so 3200.
        const auto At = [=](double dSeconds) { return 2 * size_t(std::lround(dSeconds * uRate)); };
        std::vector<float> v(At(2.0));
        // Eight bursts of 30 ms, each a square-like wave of five frames that decays by exp(-300
        // t), to a twentieth after 10 ms.
        for (int i = 0; i < 8; ++i)
            for (size_t j = 0; j < At(0.03); ++j)
                v[At(0.2 + 0.2 * i) + j] =
                    float(std::exp(-300.0 * double(j) / At(1.0))) * (j / 2 % 5 < 2 ? 0.5f : -0.5f);
        folder.WriteWav("hits.wav", uRate, v);
        REQUIRE(folder.Run("stretch hits.wav long.wav --ratio 1.25") == 0);
        const std::string s = folder.Read("long.wav");
        REQUIRE(s.size() == 94 + 4 * At(2.5));
        const auto Peak = [&](double dFrom, double dTo) {
            float fPeak = 0.0f, f;
            for (size_t i = At(dFrom); i < At(dTo); ++i) {
                std::memcpy(&f, &s[94 + 4 * i], 4);
                fPeak = std::max(fPeak, std::abs(f));
            }
            return fPeak;
        };
        for (int i = 0; i < 8; ++i) {
            // A hit at 0.2 + 0.2 * i moves by the ratio of 1.25 to 0.25 + 0.25 * i. The 38 ms that
            // end shortly before it must stay below a tenth of its peak, or the hit is smeared.
            const double d = 0.25 + 0.25 * i;
            CHECK(Peak(d - 0.04, d - 0.002) < 0.1f * Peak(d - 0.001, d + 0.005));
        }
    }
}

TEST_CASE("vxhost takes a mix apart")
{
    const TFolder folder;
    folder.WriteWav("mix.wav", 48000, Sine(48000, 440.0f, 0.5f));
    CHECK(folder.Run("separate mix.wav stems/all") == 0);
    for (char const* pName : { "centre", "percussion", "bass", "left", "right", "ambience" })
        CHECK(fs::file_size(folder.m_Path / "stems/all" / (std::string(pName) + ".wav")) > 24000 * 8);
    // With XFSZ ignored, which the host inherits, a write beyond the limit fails with an error
    // instead of killing the process.
    CHECK(folder.Run("separate mix.wav none", "trap '' XFSZ; ulimit -f 20;") == 1); // as on a full disk
    CHECK(folder.Read("err.txt").find("File too large") != std::string::npos);
    CHECK_FALSE(fs::exists(folder.m_Path / "none"));
    CHECK(folder.Run("separate missing.wav none") == 1);
    CHECK_FALSE(fs::exists(folder.m_Path / "none"));
    CHECK(folder.Run("separate mix.wav") == 2);
}
