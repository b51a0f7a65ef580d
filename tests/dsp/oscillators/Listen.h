#pragma once
#include "Tuning.h"
#include "framework/Gen.h"
#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>
#include <vector>

// A context and what a test needs to run nodes on it
struct TRig
{
    explicit TRig(long lMax = 512, float fFs = 48000.0f, long lControlRate = 32) : m_Data(lMax, fFs, lControlRate) {}

    // Runs blocks of these lengths in turn and gathers lWidth floats per frame from pBlock
    template <class F>
    std::vector<float> Run(long lFrames, const std::vector<long>& vBlocks, const float* pBlock, long lWidth,
                           F&& process)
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

// Plain transform for lengths that are powers of two
inline void Transform(std::complex<double>* p, size_t n)
{
    if (n < 2)
        return;
    std::vector<std::complex<double>> v(p, p + n);
    for (size_t i = 0; i < n; ++i)
        p[i / 2 + (i & 1) * (n / 2)] = v[i];
    Transform(p, n / 2);
    Transform(p + n / 2, n / 2);
    for (size_t k = 0; k < n / 2; ++k) {
        const auto odd = p[k + n / 2] * std::polar(1.0, -2.0 * M_PI * double(k) / double(n));
        p[k + n / 2] = p[k] - odd;
        p[k] += odd;
    }
}

// What is no harmonic below dTop (cycles per sample), against the whole sound, in dB. The length is a power of two that
// holds lCycles whole cycles.
inline double NoiseFloorDb(const std::vector<float>& v, long lCycles, double dTop)
{
    std::vector<std::complex<double>> vSpectrum(v.begin(), v.end());
    Transform(vSpectrum.data(), vSpectrum.size());
    double dAll = 0.0, dNoise = 1e-30;
    for (long k = 1; k < long(v.size()) / 2; ++k) {
        const double dPower = std::norm(vSpectrum[size_t(k)]);
        dAll += dPower;
        if (k % lCycles != 0 && double(k) < dTop * double(v.size()))
            dNoise += dPower;
    }
    return 10.0 * std::log10(dNoise / dAll);
}
