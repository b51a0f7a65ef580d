/*
 * Compares the power spectrum of CGoertzel with a plain Fourier sum and with a single resonator,
 * then checks that a sine peaks at its own semitone. Input goes in block by block: SetInput,
 * BeginBlock with the block's length, Process, and GetOutput once a slice is full. Bank and
 * resonator get the same blocks, and the resonator must report its slice in the last of them.
 */
#include "dsp/spectral/Goertzel.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

TEST_CASE("Goertzel bank: every slice gives the power of its first samples, faded in, at any block length")
{
    const struct { long lBlock, lBlocks; float fWindowMs; } aCases[] = {
        {512, 1, 0.0f},                                 // the slice ends inside the block
        {128, 4, 0.0f},                                 // and here in the fourth
        {63, 7, 5.0f}, {1, 441, 20.0f},
    };
    for (const auto& c : aCases) {
        CAPTURE(c.lBlock);
        CProcData data(512, 44100.0f, 1L);
        CGoertzel bank(data, 19, 1, 0, 1); // a slice of 10 ms at least
        bank.SetFrequencyRange(400.0f, 4000.0f);
        bank.SetWindowTime(c.fWindowMs);
        CGoertzel::CResonator single(data, 400.0f, 10.0f, c.fWindowMs, 1);
        // 10 ms at 44100 Hz are 441 samples. The cases with 512 samples leave 71 over, and the
        // second slice must begin with the next block, not with these.
        for (long lSlice = 0; lSlice < 2; ++lSlice) {
            std::vector<float> in(size_t(c.lBlock * c.lBlocks));
            for (size_t i = 0; i < in.size(); ++i)
                in[i] = float(std::sin(0.1 * double(i)) + 0.5 * std::sin(0.33 * double(i) + double(lSlice)));
            for (long b = 0; b < c.lBlocks; ++b) {
                bank.SetInput(0, in.data() + b * c.lBlock);
                bank.SetInput(2, nullptr);
                data.BeginBlock(c.lBlock);
                bank.Process();
                CHECK(single.Process(in.data() + b * c.lBlock, 0) == (b == c.lBlocks - 1));
            }
            // 5 ms give floor(220.5) + 1 = 221, so the fade reaches 1 at sample 220; 20 ms give
            // 883, so the slice ends halfway up.
            const double dWindow = std::floor(c.fWindowMs * 44.1) + 1.0;
            for (int r = 0; r < 19; ++r) {
                const double w = 2.0 * M_PI * 400.0 * std::pow(10.0, r / 18.0) / 44100.0;
                double re = 0.0, im = 0.0;
                for (int i = 0; i < 441; ++i) {
                    const double x = in[size_t(i)] * std::min((i + 1) / dWindow, 1.0);
                    re += x * std::cos(w * i);
                    im += x * std::sin(w * i);
                }
                const double dPower = re * re + im * im;
                CHECK(std::abs(bank.GetOutput(0)[r] - dPower) < 2.0 + 2e-3 * dPower); // of up to 48000
                if (r == 0)
                    CHECK(std::abs(single.GetResult(0) - dPower) < 2.0 + 2e-3 * dPower);
            }
        }
    }
}

TEST_CASE("Goertzel bank: a sine rings its own semitone loudest")
{
    CProcData data(512, 44100.0f, 1L);
    CGoertzel bank(data, 200, 100, 20, 2); // 127 at most
    CHECK(bank.GetNumResonators() == 127);
    bank.SetAllFreqsToSemitonesStartingAt(55.0f);
    bank.SetTimeSlice(40.0f);
    std::vector<float> in(512);
    for (int b = 0, i = 0; b < 4; ++b) {
        for (float& f : in)
            f = std::sin(float(2.0 * M_PI * 440.0 / 44100.0) * float(i++));
        bank.SetInput(0, in.data());
        data.BeginBlock(512);
        bank.Process();
    }
    const float* p = bank.GetOutput(0);
    // 440 Hz is three octaves above 55 Hz, hence 36 semitones. 40 ms are 1764 samples, so the
    // slice fills only in the fourth block.
    CHECK(std::max_element(p, p + 127) - p == 36);
    bank.Reset();
    // 64 samples cannot fill a slice, so the zeros must come from Reset, and p has to stay valid
    // across it.
    data.BeginBlock(64);
    bank.Process();
    CHECK(*std::max_element(p, p + 127) == 0.0f);
}
