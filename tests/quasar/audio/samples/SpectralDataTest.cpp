/*
 * Checks the spectral data and the transforms around it against numbers known beforehand. The
 * first two tests cover the storage: frames of two channels that grow and shrink, and old float
 * frames that turn into records of codes. The others feed made-up signals to the peak search, the
 * inverse filter and the Fourier transforms, and compare with what theory gives.
 */
#include <doctest/doctest.h>
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include <cmath>

using namespace QuasarAudioLib2;

TEST_CASE("Spectral data: the right channel follows when frames are added or taken")
{
    ZoneSpectralData data;
    // Set before the frames are made, so that the mask gets its 128 bytes for each frame and
    // channel too.
    data.hasMask = true;
    data.setNumFrames(3, false);
    CHECK(data.frameData.size() == 2 * 3 * 5637);
    // The right channel lies behind the whole left one, so its start moves with the number of
    // frames. These marks, 1 to 3 and 11 to 13, show whether its bytes moved along.
    for (int c = 0; c < 2; ++c)
        for (int f = 0; f < 3; ++f)
            data.record(f, c)[0] = uint8_t(1 + f + 10 * c);
    data.mask[0] = 1;
    data.mask[3 * 128] = 2;
    data.setNumFrames(5, false);
    for (int f = 0; f < 5; ++f) {
        CHECK(data.record(f, 0)[0] == (f < 3 ? 1 + f : 0));
        CHECK(data.record(f, 1)[0] == (f < 3 ? 11 + f : 0));
    }
    CHECK(data.mask[5 * 128] == 2);
    // Frames go from the records but not from the mask, which stays at five. When both grow later,
    // each has to move its right half from its own old size.
    data.setNumFrames(2, false);
    CHECK(data.record(1, 1)[0] == 12);
    data.setNumFrames(4, false); // the mask still has five
    CHECK(data.record(1, 1)[0] == 12);
    // Zero and not the 13 that was there before the frame was taken away.
    CHECK(data.record(2, 1)[0] == 0);
    CHECK(data.mask.size() == 2 * 5 * 128);
    data.setNumFrames(6, false);
    CHECK(data.mask[6 * 128] == 2);
    CHECK(data.mask[0] == 1);
}

TEST_CASE("Spectral data: old frames become records")
{
    ZoneSpectralData data;
    data.clearData(1024, 2, true);
    data.setNumFrames(2, false);
    CHECK(data.legacyFrames.getX(1) == doctest::Approx(2048.0 / 44100.0));
    // Three blocks of 1025 come before it: the left channel's levels, frequencies and phases. The
    // pointer goes into the old frames, so it's used up before they are converted.
    float* p = data.legacyFrames.getValuePtr(1) + 3 * 1025;
    CHECK(p[1025 + 10] == doctest::Approx(10.0 * 22050.0 / 1024.0));
    p[10] = 1024.0f;
    p[11] = 256.0f;
    p[2050 + 10] = -1.0f;
    data.switchOffLegacyMode();
    REQUIRE(data.numFrames == 2);
    uint8_t const* pRecord = data.record(1, 1);
    // 1024 is the loudest level and sets the scale, so it gets the highest code; 256 has to
    // survive on the same scale.
    CHECK(data.ampCode(pRecord, 10) == 0xffffffffu);
    CHECK(data.amp(pRecord, 11) == doctest::Approx(256.0));
    // Phases from -1 to 1, in units of pi, become bytes from 0 to 255.
    CHECK(pRecord[data.phaseOffset + 10] == 0);
    CHECK(data.getMaxAmpValueFloat() == doctest::Approx(1024.0));
}

TEST_CASE("Peaks: a sine lies where its phases say, and keeps its bin")
{
    ZoneSpectralData data;
    data.setNumFrames(4, false);
    data.clearPeakBins();
    // A sine 100.3 bins up: from frame to frame it turns by 50.15 times pi. In the last frame its neighbour is louder.
    for (int f = 0; f < 4; ++f)
        for (int k = 98; k < 103; ++k) {
            uint8_t* p = data.record(f, 0);
            data.setAmp(p, k, 100.0f / float(1 + std::abs(k - (f == 3 ? 101 : 100))));
            // Bin 100 itself would turn by 50 times pi a frame, which is whole turns. The 0.15
            // left over, at half of pi for each bin, put the sine 0.3 bins above.
            p[data.phaseOffset + k] = data.phaseCode(float(std::remainder(50.15 * f + 0.4, 2.0)));
        }
    for (int f = 0; f < 4; ++f) {
        // Frames go in order, as the last one is expected to keep bin 100 from the frame before
        // although 101 is louder.
        SpectralSoundAnalyser::computeZoneSpectralPeakBinsForFrame(data, f, 1024);
        CHECK(data.peakBins[0][size_t(f)] == std::vector<uint16_t>{ 100 });
        // A silent channel gets a single peak at bin 0, not an empty list.
        CHECK(data.peakBins[1][size_t(f)] == std::vector<uint16_t>{ 0 });
        // A byte spans -2 to 2 bins in steps of 4 / 255: code 147 gives 0.306.
        CHECK(4.0 * data.record(f, 0)[data.freqDevOffset] / 255.0 - 2.0 == doctest::Approx(0.3).epsilon(0.1));
    }
}

TEST_CASE("Inverse filter: evenly spread pairs leave the emphasis alone")
{
    // An odd and an even number of pairs.
    for (int iPairs : { 57, 58 }) {
        Envelope formants(iPairs);
        std::vector<float> v, vOut;
        for (int i = 1; i <= iPairs; ++i)
            v.push_back(0.5f * float(i) / float(iPairs + 1));
        formants.insert(0.0f, v);
        computeInverseFilterCompressed(formants, vOut);
        REQUIRE(vOut.size() == 254);
        // What remains is the size of 1 - 0.97 e^(iw): 0.03 at zero and about 1.97 at the last
        // value.
        CHECK(vOut[0] == doctest::Approx(0.03).epsilon(1e-3));
        CHECK(vOut[253] == doctest::Approx(std::abs(1.0 - std::polar(0.97, M_PI * 980.0 / 1024.0))).epsilon(1e-3));
    }
}

TEST_CASE("Fourier transforms: scales and layouts")
{
    for (unsigned uLog : { 2u, 5u, 11u }) {
        FFTWrapper fft(uLog);
        const size_t n = fft.getSize();
        std::vector<float> vA(n), vB(n), vBack(n);
        for (size_t i = 0; i < n; ++i) {
            vA[i] = float(i % 7) - 2.0f;
            vB[i] = float(i * i % 5);
        }
        std::vector<std::complex<float>> vBins(n), vBinsA(n), vBinsB(n), vOut(n);
        fft.forward(vA.data(), vBins.data());
        fft.forward(vA.data(), vB.data(), vBinsA.data(), vBinsB.data());
        std::complex<double> expected;
        // Bin 1 summed up directly. For real input, bin n - 1 has to be its conjugate.
        for (size_t i = 0; i < n; ++i)
            expected += std::polar(double(vA[i]), -2.0 * M_PI * double(i) / double(n));
        // Grows with the size, as sums of more terms collect more rounding: 0.02 for 2048.
        const double dLeeway = 1e-5 * double(n);
        CHECK(std::abs(std::complex<double>(vBins[1]) - expected) < dLeeway);
        CHECK(std::abs(std::complex<double>(vBins[n - 1]) - std::conj(expected)) < dLeeway);
        CHECK(std::abs(std::complex<double>(vBinsA[1]) - expected) < dLeeway);
        fft.reverse(vBinsB.data(), vOut.data());
        for (size_t i = 0; i < n; i += 3)
            CHECK(std::abs(vOut[i] - vB[i]) < 1e-4f);
        // The real transform back takes packed bins. Those at 0 and n / 2 are both real for a real
        // signal, so the second goes where the imaginary part of the first would be.
        vBins[0].imag(vBins[n / 2].real());
        fft.reverse(reinterpret_cast<float const*>(vBins.data()), vBack.data());
        for (size_t i = 0; i < n; i += 3)
            CHECK(std::abs(vBack[i] - vA[i]) < 1e-4f);
    }
}
