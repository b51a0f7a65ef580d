/*
 * Checks the tables of a synth wave and the byte streams they are stored with, on real files in
 * the temporary folder. One ramp is compared as it was made, after a packed save and after a plain
 * one, through its spectrum and through the polynomials that can stand in for its last frames. The
 * steps share one path, so each load has to come before the next save overwrites the file.
 */
#include <doctest/doctest.h>
#include "platform/FileTools.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <vector>
#include <unistd.h>

using namespace QuasarAudioLib2;

static std::string TempPath(char const* pName)
{
    // The process number keeps test runs at the same time from using each other's files.
    return (std::filesystem::temp_directory_path() / (std::to_string(getpid()) + pName)).string();
}

TEST_CASE("Waves: harmonics end half an octave lower from frame to frame, also after a file")
{
    std::vector<float> v(2048);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.5f - float(i) / 2048.0f;
    SynthWaveform made, packed, plain;
    made.generate(v.data());
    const std::string sPath = TempPath("wave.raw");
    REQUIRE(made.save(sPath, true));
    // Sixteen frames of two bytes a sample: one of 2048 samples, four each of 1024, 512 and 256,
    // and three of 128, as frames with fewer harmonics need fewer samples.
    CHECK(std::filesystem::file_size(sPath) == 14 + 16 * 18 + 2 * (2048 + 4 * (1024 + 512 + 256) + 3 * 128));
    REQUIRE(packed.load(sPath, 20, 8, false));
    CHECK_FALSE(packed.load(sPath, 1, 8, false)); // its first frame isn't in there
    CHECK(packed.getNumFrames() == 20);
    REQUIRE(made.save(sPath, false));
    REQUIRE(plain.load(sPath, 20, 8, false));

    FFTWrapper fft(11);
    std::vector<std::complex<float>> vBins(2048);
    for (int f : { 0, 6, 10, 14, 19 }) {
        CAPTURE(f);
        // The first harmonic that is gone. Frame 6 has 2048 / 8 = 256, so 255 is its last; the
        // limit of 1024 is half the table.
        const int iEnd = std::min(int(2048.0 / std::pow(2.0, 0.5 * f) + 0.5), 1024);
        for (SynthWaveform const* p : { &made, &packed, &plain }) {
            fft.forward(p->getFrame(f), vBins.data());
            // A falling ramp of this height has 1 / (pi n)
            CHECK(std::abs(vBins[size_t(iEnd) - 1]) / 1024.0 == doctest::Approx(1.0 / M_PI / (iEnd - 1)).epsilon(0.02));
            if (iEnd < 1024)
                CHECK(std::abs(vBins[size_t(iEnd) + 1]) / 1024.0 < 2e-4);
            // The start of the period is repeated behind its end, so reading may run past 2048.
            CHECK(p->getFrame(f)[2048 + 3] == p->getFrame(f)[3]);
        }
    }
    // The packed file starts at frame 4, which fills the places of those before it.
    CHECK(packed.getFrame(0)[100] == packed.getFrame(4)[100]);

    // The last frames can be computed instead
    CHECK(made.getPolynomial(15).m_iHarmonics == 0);
    for (int f = 16; f < 20; ++f)
        for (SynthWaveform const* p : { &made, &packed }) {
            CAPTURE(f);
            SynthWaveform::Polynomial const& wave = p->getPolynomial(f);
            CHECK(wave.m_iHarmonics == std::min(int(2048.0 / std::pow(2.0, 0.5 * f) + 0.5), 1024) - 1);
            const float fMean = 0.5f * (p->getHalfMeans(f)[0] + p->getHalfMeans(f)[1]);
            for (int i = 0; i < 2048; i += 31) {
                const double dPhase = 2.0 * M_PI * i / 2048.0, dCos = std::cos(dPhase);
                double dEven = 0.0, dOdd = 0.0;
                // Cosines of multiples of a phase are polynomials in its cosine, and sines are
                // that times the sine. So the wave comes from two Horner sums, without its mean,
                // which is why fMean is taken off the frame.
                for (int k = wave.m_iHarmonics; k >= 0; --k) {
                    dEven = dEven * dCos + double(wave.m_aEven[k]);
                    dOdd = dOdd * dCos + double(wave.m_aOdd[k]);
                }
                CHECK(std::abs(dEven + std::sin(dPhase) * dOdd - double(p->getFrame(f)[i] - fMean)) < 0.005);
            }
        }

    // The samples are scaled to a peak of 1, while getMinMax still tells the height of about 0.5.
    REQUIRE(plain.load(sPath, 1, 8, true)); // as an LFO has it
    float fPeak = 0.0f;
    for (int i = 0; i < 2048; ++i)
        fPeak = std::max(fPeak, std::abs(plain.getFrame(0)[i]));
    CHECK(fPeak == 1.0f);
    CHECK(plain.getMinMax(0)[1] == doctest::Approx(0.5).epsilon(0.01));
    CHECK_FALSE(plain.save(sPath, true));

    v[7] = std::numeric_limits<float>::quiet_NaN();
    REQUIRE(ReplaceFileContent(sPath, { reinterpret_cast<char const*>(v.data()), 4 * v.size() }));
    CHECK_FALSE(plain.load(sPath, 1, 8, false));
    // NaN isn't equal to itself, so this also shows that none got into the frame.
    CHECK(plain.getFrame(0)[7] == plain.getFrame(0)[2048 + 7]);
    std::filesystem::remove(sPath);
}

TEST_CASE("Byte streams: ends, growth, and files that can't be written")
{
    const std::string sPath = TempPath("bytes");
    FileIO io;
    REQUIRE(io.openWrite(sPath, 8));
    // Twelve bytes, more than the 8 that openWrite was given.
    for (uint32_t u : { 1u, 2u, 3u })
        io.writeValue(u);
    CHECK_FALSE(io.seek(0));
    CHECK(io.close());
    REQUIRE(io.openRead(sPath));
    CHECK(io.getLength() == 12);
    // The end itself is a valid position. A seek beyond it fails and stays, one below zero fails
    // and goes to the start, from where the buffer is read next.
    CHECK(io.seek(12));
    CHECK_FALSE(io.seek(13));
    CHECK(io.getPosition() == 12);
    CHECK_FALSE(io.seek(-1));
    CHECK(io.getPosition() == 0);
    FileBuffer buffer;
    // Asks for a gigabyte and fails, but keeps the 12 bytes that were there.
    CHECK_FALSE(buffer.readBufferFromFile(io, 1 << 30));
    CHECK(buffer.size() == 12);
    uint16_t u;
    CHECK_FALSE(io.readValue(u));
    std::filesystem::remove(sPath);
    CHECK_FALSE(io.openRead(sPath));
    CHECK_FALSE(io.openWrite("/nowhere/at/all", 8));
}
