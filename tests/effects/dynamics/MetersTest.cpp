#include "Run.h"
#include "framework/TestHost.h"
#include "platform/SyncValues.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCAdLimitShell();
CPlugInShell* NewInstanceCDeEsserShell();
CPlugInShell* NewInstanceCDynEQShell();
CPlugInShell* NewInstanceCExpanderShell();
CPlugInShell* NewInstanceCLimiterShell();
CPlugInShell* NewInstanceCNoisegateShell();

TEST_CASE("Meters of the dynamics plug-ins while an editor is open")
{
    // A sine at -6 dB on the left, -12 dB on the right; what the meter of an index and channel shows
    const struct { char m_aWhat[40]; CPlugInShell* (*m_pfnMake)(); int m_iParam; float m_fValue; long m_lIndex, m_lChannel; double m_dShown; } aCases[] = {
        { "limiter, input after the gain", NewInstanceCLimiterShell,   1, 12,  0, 0, 6.0 },
        { "limiter, right input",          NewInstanceCLimiterShell,   1, 12,  0, 1, 0.0 },
        { "limiter, output",               NewInstanceCLimiterShell,   1, 12,  1, 0, 0.0 },
        { "limiter, reduction",            NewInstanceCLimiterShell,   1, 12,  2, 0, 6.0 },
        { "adaptive limiter, input",       NewInstanceCAdLimitShell,   2, 12,  0, 0, 6.0 },
        { "adaptive limiter, output",      NewInstanceCAdLimitShell,   2, 12,  1, 1, 0.0 },
        { "adaptive limiter, reduction",   NewInstanceCAdLimitShell,   2, 12,  2, 0, 6.0 },
        { "noise gate, closed",            NewInstanceCNoisegateShell, 1, 0,   0, 0, 1.0 },
        { "noise gate, open",              NewInstanceCNoisegateShell, 1, -60, 0, 0, 0.0 },
        { "de-esser, nothing to do",       NewInstanceCDeEsserShell,   2, 0,   0, 0, 0.0 },
        { "dynamic EQ, gain",              NewInstanceCDynEQShell,     5, -30, 1, 0, -12.0 },
        { "expander, input",               NewInstanceCExpanderShell,  1, 0,   0, 1, -12.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn plugIn(c.m_pfnMake());
        VXPlugInUser editor;
        const long long llUser = plugIn->ConnectUser(&editor, true);
        plugIn->CtrlSetValue(c.m_iParam, c.m_fValue);
        for (size_t i = 0; i < plugIn.m_vIn.size(); ++i) {
            const std::vector<float> v = Sine(480, 1000.0f, i % 2 ? 0.2512f : 0.5012f);
            std::copy(v.begin(), v.end(), plugIn.m_vIn[i].begin());
        }
        UISyncManager::TID id = 0;
        {
            const KolxReleaseScope scope;
            id = VXPlugInUserDataCpp_SyncValueInfo(plugIn->GetSyncValueInfo(MakeSyncValueID(c.m_lIndex, c.m_lChannel))).GetID();
        }
        double dShown = 0.0;
        for (int i = 0; i < 40; ++i) {
            plugIn.Run(480);
            dShown = UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(id);
        }
        CHECK(std::abs(dShown - c.m_dShown) < 0.3);
        plugIn->DisconnectUser(llUser);
    }
}
