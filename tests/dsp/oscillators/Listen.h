#pragma once
#include "framework/Gen.h"
#include <cmath>
#include <complex>
#include <memory>
#include <vector>

// A context and what a test needs to run nodes on it
struct TRig
{
    explicit TRig(long lMax = 512, float fFs = 48000.0f, long lControlRate = 32) : m_Data(lMax, fFs, lControlRate) {}

    // Runs blocks of these lengths in turn and gathers lWidth floats per frame from pBlock
    template <class F> std::vector<float> Run(long lFrames, const std::vector<long>& vBlocks, const float* pBlock, long lWidth, F&& process)
    {
        std::vector<float> vOut;
        for (size_t i = 0; lFrames > 0; ++i) {
            const long lBlock = std::min(vBlocks[i % vBlocks.size()], lFrames);
            m_Data.BeginBlock(lBlock);
            process();
            vOut.insert(vOut.end(), pBlock, pBlock + lBlock * lWidth);
            lFrames -= lBlock;
        }
        return vOut;
    }
    std::vector<float> Run(CGen& gen, long lFrames, const std::vector<long>& vBlocks = { 256 })
    {
        std::vector<float> vBlock(size_t(m_Data.m_lMaxFrames));
        gen.SetOutput(0, vBlock.data());
        auto vOut = Run(lFrames, vBlocks, vBlock.data(), 1, [&] { gen.Process(); });
        gen.SetOutput(0, nullptr);
        return vOut;
    }

    CProcData m_Data;
};

// Strength and phase of one frequency (cycles per sample), Hann window
inline std::complex<double> Partial(const float* p, long n, double dFrequency)
{
    std::complex<double> sum = 0.0;
    double dWeight = 0.0;
    for (long i = 0; i < n; ++i) {
        const double w = 0.5 - 0.5 * std::cos(2.0 * M_PI * (double(i) + 0.5) / double(n));
        sum += w * double(p[i]) * std::polar(1.0, -2.0 * M_PI * dFrequency * double(i));
        dWeight += w;
    }
    return 2.0 * sum / dWeight;
}

// How far the fundamental lies off the expected frequency, in cents: its phase slips between two stretches
inline double CentsOff(const std::vector<float>& v, double dFrequency)
{
    const long n = long(v.size()) / 2;
    const auto a = Partial(v.data(), n, dFrequency), b = Partial(v.data() + n, n, dFrequency) * std::polar(1.0, -2.0 * M_PI * dFrequency * double(n));
    const double dSlip = std::arg(b / a) / (2.0 * M_PI * double(n));       // cycles per sample
    return 1200.0 * std::log2((dFrequency + dSlip) / dFrequency);
}

// Everything that is no harmonic, against the whole, in dB. The frequency has to fit the length a whole number of times.
inline double NoiseFloorDb(const std::vector<float>& v, long lCycles)
{
    const long n = long(v.size());
    double dAll = 0.0, dTones = 0.0, dMean = 0.0;
    for (float f : v) {
        dAll += double(f) * f;
        dMean += f;
    }
    dMean /= double(n);
    dAll = dAll / double(n) - dMean * dMean;
    for (long h = lCycles; h < n / 2; h += lCycles) {
        std::complex<double> sum = 0.0;
        const std::complex<double> turn = std::polar(1.0, -2.0 * M_PI * double(h) / double(n));
        std::complex<double> w = 1.0;
        for (long i = 0; i < n; ++i, w *= turn)
            sum += w * double(v[size_t(i)]);
        dTones += 2.0 * std::norm(sum / double(n));
    }
    return 10.0 * std::log10(std::max(dAll - dTones, 1e-16) / dAll);
}
