/*
 * Generates band-limited waves from single cycles and checks their frames, then sends them through
 * files and back. The file test reuses one object for good and damaged files alike, because a load
 * that fails must leave the wave loaded before as it was.
 */
#include "quasar/audio/sources/SynthWaveform.h"
#include <doctest/doctest.h>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace QuasarAudioLib2;
using doctest::Approx;

namespace {
// The process number keeps test runs at the same time apart, and the destructor removes the file
// even if a REQUIRE ends the test early.
struct TempFile
{
    ~TempFile() { std::remove(m_sPath.c_str()); }
    std::string m_sPath = std::filesystem::temp_directory_path() / ("synthwave" + std::to_string(getpid()));
};
}

static float Saw(int i) { return 1 - float(i) / 1024; }

TEST_CASE("Quasar wave: frames lose their upper harmonics half an octave at a time")
{
    float aCycle[2048];
    for (int i = 0; i < 2048; ++i)
        aCycle[i] = Saw(i);
    SynthWaveform wave;
    wave.generate(aCycle);
    REQUIRE(wave.getNumFrames() == 20);
    CHECK(wave.getFrame(0)[500] == Approx(Saw(500)).epsilon(0.01));
    // The first half of the saw falls from 1 to 0, so its mean is 0.5.
    CHECK(wave.getHalfMeans(0)[0] == Approx(0.5).epsilon(0.01));
    for (int i = 0; i < 2048; i += 100) { // two harmonics are left
        const double x = i * 2 * M_PI / 2048;
        CHECK(wave.getFrame(19)[i] == Approx(2 / M_PI * (std::sin(x) + std::sin(2 * x) / 2)).epsilon(0.01).scale(1));
    }
    // Eight points behind the end repeat the start, so that reading across the seam needs no
    // wrapping.
    for (int i = 0; i < 8; ++i)
        CHECK(wave.getFrame(7)[2048 + i] == wave.getFrame(7)[i]);
}

TEST_CASE("Quasar wave: both kinds of files come back; damaged ones change nothing")
{
    float aCycle[2048];
    for (int i = 0; i < 2048; ++i)
        aCycle[i] = 0.25f * float(std::sin(i * 2 * M_PI / 2048));
    SynthWaveform wave, loaded;
    wave.generate(aCycle);
    TempFile file;
    for (const bool bCompressed : { false, true }) {
        CAPTURE(bCompressed);
        REQUIRE(wave.save(file.m_sPath, bCompressed));
        // The last argument asks for full level, so the peak of 0.25 comes back as 1; getMinMax
        // still tells the original 0.25.
        REQUIRE(loaded.load(file.m_sPath, 20, 8, true));
        for (const int iFrame : { 0, 4, 8, 19 })
            for (int i = 0; i < 2056; i += 7)
                CHECK(loaded.getFrame(iFrame)[i] == Approx(4 * aCycle[i % 2048]).epsilon(5e-3).scale(1));
        CHECK(loaded.getMinMax(10)[1] == Approx(0.25));
        CHECK(loaded.load(file.m_sPath, 1, 8, false) == !bCompressed); // its first frame isn't in a compressed file
        std::filesystem::resize_file(file.m_sPath, std::filesystem::file_size(file.m_sPath) - 1);
        // Counted only now, since the load of a single frame above succeeds for one kind of file
        // and changes the number.
        const int iFrames = loaded.getNumFrames();
        CHECK(!loaded.load(file.m_sPath, 20, 8, false));
        CHECK(loaded.getNumFrames() == iFrames);
    }
    // The length is given because the header contains zero bytes, at which a string would end.
    std::ofstream(file.m_sPath, std::ios::binary).write("QSRSYNWF\x02\x00\x04\x00\x10\x00\x00\x00", 16); // no points
    CHECK(!loaded.load(file.m_sPath, 20, 8, false));
    CHECK(!loaded.load("/nowhere", 20, 8, false));
}
