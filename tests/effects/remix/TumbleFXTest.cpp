#include "Sound.h"
#include "effects/remix/LiveRemixerShell.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <cmath>
#include <cstring>

namespace {
using TBlocks = std::vector<long>;

struct TTumble : CTestPlugIn
{
    explicit TTumble(double dTempo = 120.0, long lLayout = 1) : CTestPlugIn(new CLiveRemixerShell, lLayout)
    {
        m_Host.m_bRecord = false;
        m_Transport.SetTempo(dTempo);
        m_Transport.Play();
    }
    void Set(int iIndex, float fValue) { m_pPlugIn->CtrlSetValue(iIndex, fValue); }
    // The first channel; a parameter is turned before the block that begins at a frame or behind it
    std::vector<float> Play(std::vector<float> const& vIn, TBlocks const& vBlocks, long lAt = -1, int iIndex = 0,
                            float fValue = 1.0f)
    {
        std::vector<float> vOut;
        for (long lDone = 0, b = 0, n; lDone < long(vIn.size()); lDone += n, ++b) {
            n = std::min(vBlocks[size_t(b) % vBlocks.size()], long(vIn.size()) - lDone);
            if (lAt >= lDone)
                n = std::min(n, std::max(lAt - lDone, 1L));
            if (lDone == lAt)
                Set(iIndex, fValue);
            for (auto& v : m_vIn)
                std::copy_n(vIn.data() + lDone, n, v.data());
            Run(n);
            vOut.insert(vOut.end(), m_vOut[0].data(), m_vOut[0].data() + n);
        }
        return vOut;
    }
};
const TBlocks kEven = { 512 }, kOdd = { 64, 441, 1, 100, 512, 17 };
constexpr int kRepeat = 28, kReverse = 41;
}

TEST_CASE("Tumble FX: each effect sounds the same in blocks of any length")
{
    const std::vector<float> vIn = Noise(60000, 0.3f);
    for (int i : { 1, 4, 10, 16, 20, 24, 28, 31, 33, 36, 41, 44, 46 }) {
        CAPTURE(i);
        const auto play = [&](TBlocks const& vBlocks) {
            TTumble plugIn(133.0);
            for (auto [iIndex, f] : std::initializer_list<std::pair<int, float>>{
                     { 2, -0.4f }, { 3, 0.5f }, { 5, 11 }, { 11, 0.4f }, { 12, 0.5f }, { 13, 9 }, { 15, 0.5f }, { 17, 9 }, { 18, 0.5f }, { 21, 0.6f },
                     { 25, 0.5f }, { 26, 0.6f }, { 30, 12 }, { 34, 0.8f }, { 37, 0.3f }, { 38, 0.5f }, { 39, 9 }, { 40, 0.5f }, { 43, 16 }, { 49, 16 } })
                plugIn.Set(iIndex, f);
            return plugIn.Play(vIn, vBlocks, 9000, i);
        };
        const std::vector<float> vSound = play(kEven);
        CHECK(Difference(vSound, vIn) > 0.01f);
        const float d = Difference(play(kOdd), vSound);
        CAPTURE(d);
        CHECK(d < 1e-3f);
    }
}
