#include "Sound.h"
#include "dsp/HalfRateWrapperFX.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

class CDouble final : public CBasicFX // twice as loud
{
public:
    CDouble() : CBasicFX(24000.0f, 1, 1, nullptr, 512) {}
    void Reset() override {}
    long OnProcess(TProcessInfo* pInfo) override
    {
        m_bGaps = m_bGaps || (m_lNext >= 0 && pInfo->m_lPosition != m_lNext);
        m_lNext = pInfo->m_lPosition + pInfo->m_lFrames;
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            pInfo->m_ppOutputs[0][i] = 2.0f * pInfo->m_ppInputs[0][i];
        return pInfo->m_lFrames;
    }
    long m_lNext = -1;
    bool m_bGaps = false;
};

TEST_CASE("Half-rate wrapper: blocks of any length give the same sound, as late as it says")
{
    for (long lBlock : { 512L, 64L, 33L, 1L, 7L }) {
        CAPTURE(lBlock);
        CDouble fx;
        CHalfRateWrapperFX wrapper(48000.0f, &fx, nullptr, 0.0f, 512);
        const long lDelay = wrapper.GetProcessDelay();
        std::vector<float> vIn(4096), vOut(4096);
        for (size_t i = 0; i < vIn.size(); ++i)
            vIn[i] = std::sin(0.05f * float(i));
        for (long l = 0; l < 4096; l += lBlock) {
            float *pIn = &vIn[size_t(l)], *pOut = &vOut[size_t(l)];
            TProcessInfo info(l + 1, std::min(lBlock, 4096 - l), &pIn, &pOut);
            wrapper.Process(&info);
        }
        float fWorst = 0.0f;
        for (size_t i = 200; i < vIn.size(); ++i)
            KeepLargest(fWorst, vOut[i] - 2.0f * vIn[i - size_t(lDelay)]);
        CHECK(fWorst < 0.01f);
        CHECK_FALSE(fx.m_bGaps);
    }
}

TEST_CASE("Buffer splitter: the pieces cover the call and come back to their places")
{
    CBufferSplitter splitter(1, 1, 64);
    std::vector<float> vIn(100), vOut(100);
    float *pIn = vIn.data(), *pOut = vOut.data();
    for (long lCall = 0; lCall < 3; ++lCall) {
        for (size_t i = 0; i < 100; ++i)
            vIn[i] = float(100 * lCall + long(i));
        TProcessInfo source(1000 + 100 * lCall, 100, &pIn, &pOut), *pInfo;
        splitter.SetSourceInfo(&source);
        std::vector<unsigned long> vLengths;
        for (unsigned long u = 32; splitter.GetSplittedInfo(&pInfo, u); u = 32) {
            vLengths.push_back(u);
            std::copy_n(pInfo->m_ppInputs[0], u, pInfo->m_ppOutputs[0]);
            splitter.WriteBackToSourceInfo();
        }
        CHECK(vLengths == std::vector<unsigned long>{ 32, 32, 32, 4 });
        CHECK(vOut == vIn);
    }
}
