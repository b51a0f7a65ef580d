#include "dsp/synthfilters/MMFilter.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <random>
#include <thread>
#include <vector>

static float Peak(const std::vector<float>& v)
{
    float fPeak = 0.0f;
    for (float f : v)
        fPeak = std::isfinite(f) ? std::max(fPeak, std::abs(f)) : INFINITY;
    return fPeak;
}

TEST_CASE("Synth filter node: every choice of the catalogue sounds and stays bounded, at both rates and with long blocks")
{
    for (bool bOversample : { false, true })
        for (long lType = 0; lType < kNumTypeAndModes; ++lType) {
            CAPTURE(lType);
            CAPTURE(bOversample);
            CProcData data(8192, 44100.0f, 32L);
            CMMFilter filter(data, 2, 20.0f, 20000.0f, false, bOversample, nullptr, 0.0f, 0.0f, 0, eType_4poleTV_LP6dB);
            if (!filter.SetTypeAndMode(lType)) {
                CHECK((lType == eType_RingMod || lType == eType_Compressor));
                continue;
            }
            std::vector<float> vIn(8192), vLeft(8192), vRight(8192);
            std::mt19937 random(1);
            for (float& f : vIn)
                f = 0.5f * (float(random()) * 0x1p-31f - 1.0f);
            for (long c = 0; c < 2; ++c)
                filter.SetInput(c, vIn.data());
            filter.SetOutput(0, vLeft.data());
            filter.SetOutput(1, vRight.data());
            float fLoudest = 0.0f;
            for (float fCutoff : { 0.6f, 0.0f, 1.0f })
                for (float fResonance : { 0.3f, 1.0f }) {
                    filter.SetCutoff(fCutoff);
                    filter.SetResonance(fResonance);
                    filter.SetDrive(0.5f);
                    for (long lFrames : { 8192L, 1L, 100L, 512L }) {
                        data.BeginBlock(lFrames);
                        filter.Process();
                        fLoudest = std::max({ fLoudest, Peak(vLeft), Peak(vRight) });
                    }
                }
            CHECK(fLoudest > 0.01f);
            CHECK(fLoudest < 400.0f);
            CHECK(vLeft[511] == doctest::Approx(vRight[511]).epsilon(1e-3));
        }
}

TEST_CASE("Synth filter node: the mix glides, jumps after a reset and leaves shared silence alone")
{
    CProcData data(512, 44100.0f, 32L);
    CMMFilter filter(data, 1, 20.0f, 20000.0f, false, true, nullptr, 0.0f, 0.0f, 0, eType_StateVarTV_HP);
    std::vector<float> vOnes(512, 1.0f), vOut(512);
    filter.SetOutput(0, vOut.data());
    data.BeginBlock(512);
    filter.Process();
    CHECK(CGen::m_pNullBuf[0] == 0.0f);
    filter.SetInput(0, vOnes.data());
    filter.SetCutoff(1.0f);
    filter.OnReset();
    filter.SetMix(0.0f);
    filter.Process();
    CHECK(vOut[0] == doctest::Approx(1.0f));
    CHECK(vOut[511] == doctest::Approx(1.0f));
    filter.SetMix(0.5f);
    filter.Process();
    CHECK(vOut[0] > 0.98f);
    CHECK(std::abs(vOut[10] - vOut[11]) < 0.03f);
    CHECK(vOut[40] < 0.65f);
}

TEST_CASE("Synth filter node: types may change while it runs")
{
    CProcData data(64, 44100.0f, 32L);
    CMMFilter filter(data, 1, 20.0f, 20000.0f, false, false, nullptr, 0.0f, 0.0f, 0, eType_4poleTV_LP6dB);
    std::vector<float> vIn(64, 0.1f), vOut(64);
    filter.SetInput(0, vIn.data());
    filter.SetOutput(0, vOut.data());
    std::atomic<bool> bDone{false};
    float fPeak = 0.0f;
    std::thread audio([&] {
        for (int i = 0; i < 3000; ++i) {
            data.BeginBlock(64);
            filter.Process();
            fPeak = std::max(fPeak, Peak(vOut));
        }
        bDone = true;
    });
    for (long l = 0; !bDone; l = (l + 7) % kNumTypeAndModes) {
        filter.SetTypeAndMode(l);
        filter.SetCutoff(float(l % 10) * 0.1f);
    }
    audio.join();
    CHECK(fPeak < 100.0f);
}

TEST_CASE("Comb and FM types are in tune")
{
    CProcData data(8192, 44100.0f, 32L);
    std::vector<float> vIn(8192), vOut(8192);
    vIn[0] = 1.0f;
    CMMFilter comb(data, 1, 20.0f, 20000.0f, false, false, nullptr, 0.0f, 0.0f, 0, eType_Comb_Pos);
    comb.SetInput(0, vIn.data());
    comb.SetOutput(0, vOut.data());
    comb.SetCutoff(std::log10(441.0f / 20.0f) / 3.0f);
    comb.SetResonance(0.9f);
    data.BeginBlock(8192);
    comb.Process();
    size_t uEcho = 50;
    for (size_t i = 50; i < 150; ++i)
        uEcho = std::abs(vOut[i]) > std::abs(vOut[uEcho]) ? i : uEcho;
    CHECK(uEcho == 100);

    CMMFilterType* pFM = CMMFilterType::createFilter(CMMFilterType::kFM, data, 1, 20.0f, 20000.0f, false, 0);
    const std::unique_ptr<CMMFilterType> pOwned(pFM);
    pFM->SetInput(0, vOut.data());
    pFM->SetOutput(0, vOut.data());
    pFM->SetCutoff((69.0f - 12.0f) / 120.0f);
    pFM->Process();
    long lCycles = 0;
    for (size_t i = 1; i < 8192; ++i)
        lCycles += vOut[i - 1] < 0.0f && vOut[i] >= 0.0f;
    CHECK(std::abs(double(lCycles) - 440.0 * 8192.0 / 44100.0) <= 1.0);
}
