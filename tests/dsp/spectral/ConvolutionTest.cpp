/*
 * Compares the partitioned FFT convolution and the convolver cell built for long responses with a
 * direct sum delayed by their latency. A node is first given its size, then the response is
 * loaded, and then blocks run through it with buffer pointers set anew for each one. Further cases
 * cover silence, refused memory, switched outputs and loading from a second thread while sound
 * plays.
 */
#include "Sound.h"
#include "dsp/spectral/ConvolverCell.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <stdexcept>
#include <thread>

namespace {
// Sparse input keeps the direct sum short
std::vector<double> Direct(const std::vector<float>& x, const std::vector<float>& h, size_t uLatency)
{
    // The result is as long as x, so whatever part of the tail would sound after the end of x is
    // cut off.
    std::vector<double> y(x.size());
    for (size_t i = 0; i < x.size(); ++i)
        if (x[i] != 0.0f)
            for (size_t k = 0; k < h.size() && i + k + uLatency < y.size(); ++k)
                y[i + k + uLatency] += double(x[i]) * h[k];
    return y;
}

double WorstError(const std::vector<float>& out, const std::vector<double>& expected)
{
    double d = 0.0;
    for (size_t i = 0; i < out.size(); ++i)
        d = std::max(d, std::abs(out[i] - expected[i]) + (out[i] == out[i] ? 0.0 : 1e9));
    return d;
}

void Load(CFFTConvolution& node, std::vector<float>& ir, long lOutput)
{
    const long lHop = node.GetLatency();
    // The response goes in piece by piece, in order, each one latency long except perhaps the
    // last: 193 samples at a latency of 64 make 64, 64, 64 and 1.
    for (long i = 0; i < long(ir.size()); i += lHop)
        node.XformImpulseResponse(ir.data() + i, lOutput, false, std::min(lHop, long(ir.size()) - i));
}

// Runs x through a node in blocks of these lengths, again and again; x itself is the buffer that the first output
// overwrites
template <class FNode>
void Run(CProcData& data, std::vector<float>& x, std::initializer_list<long> blocks, FNode&& process)
{
    for (size_t i = 0, b = 0; i < x.size(); ++b) {
        const long n = std::min(blocks.begin()[b % blocks.size()], long(x.size() - i));
        data.BeginBlock(n);
        process(i);
        i += size_t(n);
    }
}
}

TEST_CASE("FFT convolution: equals the direct sum at any block length, partition size and start position")
{
    const struct { long lLog2n; size_t uLength; std::initializer_list<long> blocks; long lReset; } aCases[] = {
        {7, 193, {64}, 0},                              // one sample into the fourth partition
        {7, 193, {1, 2, 5, 64, 130, 7}, 17},
        {7, 40, {512}, 0},
        {9, 2000, {32}, 0},
        {9, 2000, {33, 100, 1000}, 100},
        {4, 100, {3, 50}, 0}, {2, 9, {5, 1}, 0},
    };
    for (const auto& test : aCases) {
        CAPTURE(test.lLog2n);
        CAPTURE(test.uLength);
        CProcData data(1024, 48000.0f, 8L);
        CFFTConvolution node(data);
        CHECK(node.CConvSetup(test.lLog2n, long(test.uLength), 2) == 0);
        std::vector<float> irA = Noise(test.uLength, 1.0f, 1), irB = Noise(test.uLength / 2, 1.0f, 2),
                           x = Noise(6000, 1.0f, 3), outB(6000);
        Load(node, irA, 0);
        Load(node, irB, 1);
        node.ResetWithSize(test.lReset);
        // Both expected results must be computed before Run, because output 0 overwrites x.
        const std::vector<double> expectedA = Direct(x, irA, size_t(node.GetLatency())),
                                  expectedB = Direct(x, irB, size_t(node.GetLatency()));
        Run(data, x, test.blocks, [&](size_t i) {
            node.SetInput(0, x.data() + i);
            // Output 1 must still come from the original input, although output 0 writes over that
            // same memory.
            node.SetOutput(0, x.data() + i); // in place
            node.SetOutput(1, outB.data() + i);
            node.Process();
        });
        CHECK(WorstError(x, expectedA) < 1e-4);
        CHECK(WorstError(outB, expectedB) < 1e-4);
    }
}

TEST_CASE(
    "FFT convolution: the tail sounds through silence of any block length, and nothing is left when input returns")
{
    for (long lBlock : { 16L, 100L, 1000L, 4000L }) {
        CAPTURE(lBlock);
        CProcData data(4000, 48000.0f, 8L);
        CFFTConvolution node(data);
        node.CConvSetup(7, 700, 1);
        std::vector<float> ir = Noise(700, 1.0f, 1), x(20000), out(20000);
        Load(node, ir, 0);
        // The first impulse sounds until sample 5 + 64 + 699 = 768, the second across the block
        // border at 4000, and the third follows more than 7000 silent samples, when no remainder
        // of the earlier ones may be left.
        x[5] = x[3990] = x[12001] = 1.0f;
        Run(data, x, { lBlock }, [&](size_t i) {
            node.SetInput(0, x.data() + i);
            node.SetOutput(0, out.data() + i);
            node.Process();
        });
        CHECK(WorstError(out, Direct(x, ir, 64)) < 1e-5);
    }
}

TEST_CASE("FFT convolution: outputs switch, one partition too many silences, memory may be refused")
{
    CProcData data(64, 48000.0f, 8L);
    CFFTConvolution node(data);
    node.BasicSetup(7, 2);
    CHECK(!node.GetOutputState(0));
    SimulateLowMemory(true);
    // The failed allocation must leave a node that still runs and writes zeros over the 5.0 in its
    // outputs. The simulation has to be off again before memory is prepared for real.
    CHECK(node.PrepareIR_Memory(64) == 1);
    SimulateLowMemory(false);
    std::vector<float> x(64, 1.0f), a(64, 5.0f), b(64, 5.0f), ir(64, 1.0f);
    node.SetInput(0, x.data());
    node.SetOutput(0, a.data());
    node.SetOutput(1, b.data());
    data.BeginBlock(64);
    node.Process();
    CHECK((a[0] == 0.0f && b[63] == 0.0f));
    CHECK(node.PrepareIR_Memory(64) == 0);
    Load(node, ir, 0);
    Load(node, ir, 1);
    node.EnableOutput(1, false);
    CHECK((node.GetOutputState(0) && !node.GetOutputState(1) && !node.GetOutputState(2)));
    b[0] = 5.0f;
    for (int i = 0; i < 3; ++i)
        node.Process();
    // 64 ones convolved with a constant 1 settle at 64. Three blocks suffice: one for the latency,
    // one to fill the response, one in the steady state.
    CHECK(a[63] == doctest::Approx(64.0f));
    CHECK(b[0] == 5.0f); // a disabled output is left alone
    node.EnableOutput(1, true);
    for (int i = 0; i < 3; ++i)
        node.Process();
    CHECK(b[63] == doctest::Approx(64.0f));
    // Memory was prepared for 64 samples, a single partition, and output 0 already has it. The
    // extra one turns that output off, while output 1 plays on.
    Load(node, ir, 0);
    CHECK(!node.GetOutputState(0));
    node.Process();
    CHECK((a[63] == 0.0f && b[63] == doctest::Approx(64.0f)));
}

TEST_CASE("Convolver cell: 128 frames late for short and long responses, added to the outputs")
{
    // 3968 is 31 * 128, so 3969 reaches one sample into a further stretch of 128.
    for (size_t uLength : { 1u, 3968u, 3969u, 10000u, 20000u })
        for (std::initializer_list<long> blocks : { std::initializer_list<long>{ 512 }, { 64, 1, 300 } }) {
            CAPTURE(uLength);
            CProcData data(512, 48000.0f, 8L);
            CConvolverCell cell(data, 1);
            std::vector<float> ir = Noise(uLength, 1.0f, 4), x(40000), out(40000, 1.0f);
            // 79 impulses keep the direct sum at no more than 79 * 20000 products.
            for (size_t i = 0; i < x.size(); i += 511)
                x[i] = float(i % 7) - 3.0f;
            REQUIRE(cell.PrepareForIR(uLength) == 0);
            cell.PutIR(ir.data(), uLength, 0);
            Run(data, x, blocks, [&](size_t i) {
                cell.SetInput(x.data() + i);
                cell.SetOutput(0, out.data() + i);
                cell.Process();
            });
            // The outputs started at 1 and the cell adds to them, so that 1 has to come off before
            // the comparison.
            for (float& f : out)
                f -= 1.0f;
            CHECK(WorstError(out, Direct(x, ir, 128)) < 1e-4);
        }
    // A maximum block length of 0 is refused by the constructor.
    CProcData none(0, 48000.0f, 8L);
    CHECK_THROWS_AS(CConvolverCell(none, 1), std::invalid_argument);
}

TEST_CASE("Convolver cell: responses of changing length load while it plays")
{
    CProcData data(128, 48000.0f, 8L);
    CConvolverCell cell(data, 1);
    std::vector<float> ir(30000, 1e-4f), x(128, 1.0f), out(128);
    cell.SetInput(x.data());
    cell.SetOutput(0, out.data());
    std::atomic<bool> bStop{ false };
    std::thread loader([&] {
        for (unsigned long i = 0; i < 60; ++i) {
            // Lengths jump about between 100 and 29099, within the 30000 samples of ir. For i = 4
            // the product 31676 wraps to 2676, which gives 2776.
            const unsigned long uLength = 100 + i * 7919 % 29000;
            cell.PrepareForIR(uLength);
            cell.PutIR(ir.data(), uLength, 0);
        }
        bStop = true;
    });
    float fPeak = 0.0f;
    while (!bStop) {
        // The cell adds to its output, so without clearing it the peaks would pile up from pass to
        // pass.
        std::fill(out.begin(), out.end(), 0.0f);
        data.BeginBlock(128);
        cell.Process();
        KeepLargest(fPeak, Peak(out));
    }
    loader.join();
    // The longest response sums to 29099 * 0.0001 = 2.91 for a constant input of 1, so a higher
    // peak would mean that responses were mixed while being exchanged.
    CHECK(fPeak < 3.1f);
}
