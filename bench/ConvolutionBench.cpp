// Stereo convolution in blocks of 512 at 48 kHz: nanoseconds a frame, and the slowest block beside the mean
#include "dsp/spectral/ConvolverCell.h"
#include "platform/Denormals.h"
#include <algorithm>
#include <chrono>
#include <cstdio>

// Measures two convolver cells, left and right, with noise responses of 0.1, 2 and 6 seconds. For
// each length the cells are prepared, given the response, reset and wired, and then process the
// same input block over and over. Times are kept separately for each position in a cycle of 64
// blocks. The median for each position goes into both the mean and the worst case, which shows how
// evenly the work is spread over the blocks.
int main()
{
    const CFlushDenormals flush;
    constexpr long kFrames = 512, kBlocks = 64; // the work repeats every 4096 frames
    for (const double dSeconds : { 0.1, 2.0, 6.0 }) {
        CProcData data(kFrames, 48000.0f, 8L);
        CConvolverCell left(data, 1), right(data, 1);
        std::vector<float> ir(size_t(dSeconds * 48000.0)), aIn[2], aOut[2];
        unsigned u = 1;
        // The shift leaves 24 bits, which are moved and scaled to -1 up to just below 1. The seed
        // restarts for each length, so runs use the same numbers.
        const auto noise = [&] { return float(int((u = u * 1664525u + 1013904223u) >> 8) - 8388608) / 8388608.0f; };
        for (float& f : ir)
            f = 0.01f * noise();
        CConvolverCell* const apCells[2] = { &left, &right };
        for (int c = 0; c < 2; ++c) {
            aIn[c].resize(kFrames);
            aOut[c].resize(kFrames);
            for (float& f : aIn[c])
                f = noise();
            apCells[c]->PrepareForIR(ir.size());
            apCells[c]->PutIR(ir.data(), ir.size(), 0);
            apCells[c]->ResetWithSize(kFrames);
            apCells[c]->SetInput(aIn[c].data());
            apCells[c]->SetOutput(0, aOut[c].data());
        }
        // Each block of the cycle on its own, so that an interruption does not count as a slow block
        std::vector<std::vector<double>> vTimes(kBlocks);
        for (long lRound = 0; lRound < 60; ++lRound)
            for (std::vector<double>& times : vTimes) {
                // Starting the block and clearing the outputs stay outside the two clock readings.
                data.BeginBlock(kFrames);
                const auto tStart = std::chrono::steady_clock::now();
                left.Process();
                right.Process();
                times.push_back(
                    std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - tStart).count());
                std::fill(aOut[0].begin(), aOut[0].end(), 0.0f);
                std::fill(aOut[1].begin(), aOut[1].end(), 0.0f);
            }
        double dSum = 0.0, dWorst = 0.0;
        for (std::vector<double>& times : vTimes) {
            // Puts the upper median of the 60 rounds at index 30 without a full sort.
            std::nth_element(times.begin(), times.begin() + 30, times.end());
            dSum += times[30];
            dWorst = std::max(dWorst, times[30]);
        }
        // With 63 medians of 10 and one of 20 the mean is 10.16, and the slowest block is printed
        // as 1.97.
        std::printf("%.1f s  %6.1f ns a frame, slowest block %.2f times the mean\n", dSeconds,
                    dSum / double(kBlocks * kFrames), dWorst * kBlocks / dSum);
    }
}
