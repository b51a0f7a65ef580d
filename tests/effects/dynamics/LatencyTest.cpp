/*
 * Changes the look-ahead of the dynamics plug-ins and compares three numbers: the delay that a
 * callback was told, the delay that the plug-in reports, and the place where a click really comes
 * out. If they differed, a host would line up the tracks wrongly. A second test checks that the
 * adaptive limiter has gone quiet by the time it reports for its tail.
 */
#include "Run.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCAdLimitShell();
CPlugInShell* NewInstanceCAspengateShell();
CPlugInShell* NewInstanceCDynEQShell();
CPlugInShell* NewInstanceCEnveloperShell();
CPlugInShell* NewInstanceCLimiterShell();
CPlugInShell* NewInstanceCMBDynEQShell();
CPlugInShell* NewInstanceCNoisegateShell();
CPlugInShell* NewInstanceCTalkOverShell();

TEST_CASE("Dynamics: a new look-ahead is told to the host, and the sound is as late as reported")
{
    // The last two fields are set before the first block, and an index of 0 means that there is
    // nothing to set. The gates use them to lower parameter 1 to -100, so that a click at -40 dB
    // gets through.
    const struct { char m_aWhat[32]; CPlugInShell* (*m_pfnMake)(); int m_iParam; float m_fValue; int m_iFirst = 0; float m_fFirst = 0.0f; } aCases[] = {
        { "limiter",               NewInstanceCLimiterShell,   2,  7.3f },
        { "limiter, true peaks",   NewInstanceCLimiterShell,   7,  1,   2, 0 },
        { "adaptive limiter",      NewInstanceCAdLimitShell,   5,  61 },
        { "adaptive, true peaks",  NewInstanceCAdLimitShell,   5,  61,  9, 1 },
        { "noise gate",            NewInstanceCNoisegateShell, 9,  9.8f, 1, -100 },
        { "Vovor gate",            NewInstanceCAspengateShell, 5,  9.8f, 1, -100 },
        { "enveloper",             NewInstanceCEnveloperShell, 6,  37 },
        { "ducker",                NewInstanceCTalkOverShell,  7,  1 },
        { "dynamic EQ",            NewInstanceCDynEQShell,     11, 23 },
        { "dynamic EQ, many",      NewInstanceCMBDynEQShell,   18, 1 },
    };
    for (const auto& c : aCases) {
        // Odd rates bring out rounding: 7.3 ms are 321.93 frames at 44100 Hz, and the reported
        // delay and the real one have to become the same whole number.
        for (const float fFs : { 8000.0f, 44100.0f, 48000.0f, 96000.0f }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(fFs);
            CTestPlugIn plugIn(c.m_pfnMake(), 1, fFs);
            if (c.m_iFirst)
                plugIn->CtrlSetValue(c.m_iFirst, c.m_fFirst);
            plugIn.Run(512);
            const long lBefore = plugIn->GetProcessDelay();
            // No delay is negative, so -1 remains only if the callback never came.
            long lTold = -1;
            std::pair<CPlugInShell*, long*> context{ &*plugIn, &lTold };
            plugIn->SetHostNotificationCallback(
                [](void* p, long lCode) {
                    auto& [pPlugIn, pTold] = *static_cast<std::pair<CPlugInShell*, long*>*>(p);
                    if (lCode == CPlugInShell::kNewsProcessDelay)
                        *pTold = pPlugIn->GetProcessDelay();
                },
                &context);
            plugIn->CtrlSetValue(c.m_iParam, c.m_fValue);
            plugIn.Run(512);
            const long lDelay = plugIn->GetProcessDelay();
            // Without a real change the other checks could pass on the old delay.
            CHECK(lDelay != lBefore);
            CHECK(lTold == lDelay);

            // A quiet click after everything has settled
            for (int i = 0; i < 200; ++i)
                plugIn.Run(512);
            std::vector<float> vOut;
            // 40 blocks are 20480 frames, more than the longest delay here. The click is the very
            // first frame, so the index of the largest sample is the delay itself.
            for (int i = 0; i < 40; ++i) {
                std::fill(plugIn.m_vIn[0].begin(), plugIn.m_vIn[0].end(), 0.0f);
                plugIn.m_vIn[0][0] = i == 0 ? 0.01f : 0.0f;
                plugIn.Run(512);
                vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
            }
            const auto i =
                std::max_element(vOut.begin(), vOut.end(), [](float a, float b) { return std::abs(a) < std::abs(b); });
            // In pure silence the search would return the first sample, so the value is checked
            // before its place.
            CHECK(*i != 0.0f);
            CHECK(i - vOut.begin() == lDelay);
        }
    }
}

TEST_CASE("Adaptive limiter: after the time that a host is told, it is silent")
{
    constexpr int kRemoveDC = 6, kTruePeak = 9;
    for (const float fRemoveDC : { 0.0f, 1.0f })
        for (const float fTruePeak : { 0.0f, 1.0f }) {
            CAPTURE(fRemoveDC);
            CAPTURE(fTruePeak);
            CTestPlugIn plugIn(NewInstanceCAdLimitShell(), 0, 48000.0f, 24000);
            plugIn->CtrlSetValue(kRemoveDC, fRemoveDC);
            plugIn->CtrlSetValue(kTruePeak, fTruePeak);
            plugIn->Reset();
            // A constant level that stops is hard on the DC filter, whose answer fades slowly. The
            // output then holds only the silent block, and its part after the reported time is
            // checked.
            for (const float f : { 0.5f, 0.0f }) {
                std::ranges::fill(plugIn.m_vIn[0], f);
                plugIn.Run(24000);
            }
            CHECK(Peak(plugIn.m_vOut[0], size_t(plugIn->GetRegionGate())) < 1e-4f);
        }
}
