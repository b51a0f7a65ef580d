/*
 * Tests how the fuzz-wah's shell converts old settings, and that the order of its stages changes
 * the sound without touching the host's buffers.
 */
#include "../OldSetting.h"
#include "Sound.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kWahMode = 15, kWahOn };

CPlugInShell* NewInstanceCWahShell();

TEST_CASE("Fuzz-Wah: old settings switch the wah by its mode, the others by their amounts")
{
    // The switches follow kWahOn: the first is on unless the old mode is -1, the second with a
    // ratio above 1, the third with a gain other than 0.
    const struct
    {
        float m_fMode, m_fRatio, m_fGain;
        float m_aSwitches[3];
    } aCases[] = { { -1, 1, 0, { 0, 0, 0 } }, { 3, 1, 6, { 1, 0, 1 } }, { 0, 4, 0, { 1, 1, 0 } } };
    for (const auto& c : aCases) {
        CTestPlugIn wah(NewInstanceCWahShell());
        std::vector<float> vValues = { 0, c.m_fMode, -2, 0.5f, 0, 1, 0, 0, 50, 150, 0.4f, c.m_fRatio, c.m_fGain, 6000 };
        const std::vector<char> vSetting = Setting(*wah, vValues);
        REQUIRE(wah->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        for (int i = 0; i < 3; ++i)
            CHECK(wah->CtrlValue(kWahOn + i) == c.m_aSwitches[i]);
        // The old mode -1 meant off; the switch now says so, and the mode becomes 6.
        CHECK(wah->CtrlValue(kWahMode) == (c.m_fMode < 0.0f ? 6.0f : c.m_fMode));
        // One value fewer than the 14 of the layout above has to be refused.
        vValues.resize(13);
        const std::vector<char> vOlder = Setting(*wah, vValues);
        CHECK(wah->SetSettings(vOlder.data(), long(vOlder.size()), 0, nullptr) != 0);
    }
}

TEST_CASE("Fuzz-Wah: the order of the stages is heard, and the host's buffers are left as they were")
{
    const auto play = [](float fOrder) {
        CTestPlugIn wah(NewInstanceCWahShell(), 0);
        for (const auto& [lIndex, fValue] :
             { std::pair{ 18L, 1.0f }, { 17L, 1.0f }, { 11L, 8.0f }, { 12L, 20.0f }, { 14L, fOrder } })
            wah->CtrlSetValue(lIndex, fValue);
        wah->Reset();
        std::copy_n(Sine(512, 300.0f, 0.5f).data(), 512, wah.m_vIn[0].data());
        // A copy of the pointers, to show after the runs that the plug-in has not exchanged them.
        const auto vpIn = wah.m_vpIn;
        for (int i = 0; i < 20; ++i)
            wah.Run(512);
        CHECK(wah.m_vpIn == vpIn);
        CHECK(wah.m_vIn[0] == Sine(512, 300.0f, 0.5f));
        return wah.m_vOut[0];
    };
    // Three stages have 3 * 2 * 1 = 6 orders, and every pair of them is compared once.
    for (float a = 0.0f; a < 6.0f; ++a)
        for (float b = 0.0f; b < a; ++b)
            CHECK(Difference(play(a), play(b)) > 1e-3f);
}
