#include "Material.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCAudioQuantizeShell();

static constexpr long kFs = 48000;
static constexpr double kEighth = 0.25; // seconds, at 120 beats a minute

static std::vector<float> PlayAlong(const std::vector<float>& v, float fIntensity, long lBlock, bool bPlaying)
{
    CTestPlugIn plugIn(NewInstanceCAudioQuantizeShell(), 0);
    plugIn->CtrlSetValue(2, fIntensity);
    plugIn.m_Transport.SetTempo(120.0);
    bPlaying ? plugIn.m_Transport.Play() : plugIn.m_Transport.Stop();
    std::vector<float> vOut;
    for (size_t u = 0; u + size_t(lBlock) <= v.size(); u += size_t(lBlock)) {
        std::copy_n(v.begin() + long(u), lBlock, plugIn.m_vIn[0].begin());
        plugIn.Run(lBlock);
        vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + lBlock);
    }
    return vOut;
}

// How far hits are from the nearest eighth, in milliseconds: the largest distance
static double Looseness(const std::vector<float>& v, size_t uFrom)
{
    double dWorst = 0.0;
    for (size_t i = uFrom; i + 1000 < v.size(); ++i)
        if (std::abs(v[i]) > 0.2f) {
            const double t = double(i) / double(kFs) / kEighth;
            dWorst = std::max(dWorst, std::abs(t - std::round(t)) * kEighth * 1000.0);
            i += size_t(0.15 * kFs);
        }
    return dWorst;
}

TEST_CASE("Loose hits move onto the grid, a second late")
{
    std::vector<float> vLoose(size_t(8 * kFs));
    uint32_t u = 7;
    for (int i = 1; i < 31; ++i) {
        u = u * 1664525u + 1013904223u;
        const double dLoose = 0.05 * (double(u >> 8) / 8388608.0 - 1.0); // 50 ms either way
        AddHit(vLoose, i * kEighth + dLoose, float(kFs), 0.7f, 800.0f, 0.3f, 0.02, 7);
    }
    CHECK(Looseness(vLoose, 0) > 40.0);
    const std::vector<float> vTight = PlayAlong(vLoose, 100.0f, 512, true);
    CHECK(Peak(vTight, 0, size_t(kFs)) == 0.0f);
    CHECK(Looseness(vTight, size_t(kFs) + 12000) < 9.0);
    CHECK(Peak(vTight) > 0.6f);
    // Blocks don't matter
    const std::vector<float> vOther = PlayAlong(vLoose, 100.0f, 100, true);
    CHECK(Largest(0, size_t(7.9 * kFs), [&](size_t i) { return vOther[i] - vTight[i]; }) < 1e-4f);
    // Without intensity, and while the song stands, nothing moves
    const std::vector<float> vAsItWas = PlayAlong(vLoose, 0.0f, 512, true);
    CHECK(Largest(size_t(kFs), size_t(7 * kFs), [&](size_t i) { return vAsItWas[i] - vLoose[i - size_t(kFs)]; }) ==
          0.0f);
    const std::vector<float> vStanding = PlayAlong(vLoose, 100.0f, 512, false);
    CHECK(Largest(0, size_t(7 * kFs), [&](size_t i) { return vStanding[i] - vLoose[i]; }) == 0.0f);
}
