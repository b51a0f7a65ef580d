/*
 * Sends one NaN or infinity into each dynamics plug-in and checks that normal sound returns. Such
 * a value would stay for ever in a filter or envelope that feeds back on itself.
 */
#include "Run.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <limits>

CPlugInShell* NewInstanceCAdLimitShell();
CPlugInShell* NewInstanceCDeEsserLegacyShell();
CPlugInShell* NewInstanceCDeEsserShell();
CPlugInShell* NewInstanceCEnveloperShell();
CPlugInShell* NewInstanceCLimiterShell();
CPlugInShell* NewInstanceCMBDynEQShell();
CPlugInShell* NewInstanceCNoisegateShell();

TEST_CASE("Dynamics: the sound comes back after a sample that is no number")
{
    // Each row names the plug-in for the report, its factory, and the one parameter that is moved
    // from its default.
    const struct { char m_aWhat[24]; CPlugInShell* (*m_pfnMake)(); int m_iParam; float m_fValue; } aCases[] = {
        { "limiter",          NewInstanceCLimiterShell,       7, 1 },
        { "adaptive limiter", NewInstanceCAdLimitShell,       9, 1 },
        { "noise gate",       NewInstanceCNoisegateShell,     13, 1 },
        { "enveloper",        NewInstanceCEnveloperShell,     2, 50 },
        { "de-esser",         NewInstanceCDeEsserShell,       10, 1 },
        { "older de-esser",   NewInstanceCDeEsserLegacyShell, 1, -15 },
        { "dynamic EQ, many", NewInstanceCMBDynEQShell,       5, 0 },
    };
    for (const auto& c : aCases) {
        for (const float fBad : { std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity() }) {
            CAPTURE(c.m_aWhat);
            CTestPlugIn plugIn(c.m_pfnMake());
            plugIn->CtrlSetValue(c.m_iParam, c.m_fValue);
            // Three whole periods, so that repeated blocks join smoothly.
            const std::vector<float> v = Sine(480, 300.0f, 0.25f);
            for (int i = 0; i < 200; ++i) {
                // Refilling before each run also removes the bad sample again, so it is heard
                // once, in block 20. The 179 blocks after it are 1.79 s to recover.
                for (auto& in : plugIn.m_vIn)
                    std::copy(v.begin(), v.end(), in.begin());
                if (i == 20)
                    plugIn.m_vIn[0][100] = fBad;
                plugIn.Run(480);
            }
            CHECK(std::isfinite(plugIn.m_vOut[0][479]));
            // Being finite isn't enough: a plug-in that stayed silent would pass the check above.
            CHECK(Peak(plugIn.m_vOut[0], 0, 480) > 0.2f);
        }
    }
}
