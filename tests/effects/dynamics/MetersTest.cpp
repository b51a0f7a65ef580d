/*
 * Checks what open editors are told about levels and gain reduction while dynamics plug-ins play.
 * The first test reads meters through UISyncManager by the id of a synchronised value; the others
 * use editors that collect property changes, which the tests prompt with UserIdle after playing.
 * An editor is connected before the sound starts and disconnected while it still exists.
 */
#include "Run.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "platform/SyncValues.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCAdLimitShell();
CPlugInShell* NewInstanceCDeEsserLegacyShell();
CPlugInShell* NewInstanceCDeEsserShell();
CPlugInShell* NewInstanceCDynEQShell();
CPlugInShell* NewInstanceCExpanderShell();
CPlugInShell* NewInstanceCLimiterShell();
CPlugInShell* NewInstanceCMBCompressorShell();
CPlugInShell* NewInstanceCNoisegateShell();
CPlugInShell* NewInstanceCSurroundCompressorShell();

// The expected values follow from the levels: with 12 dB of gain, the left input of -6 dB shows 6
// dB and the right one of -12 dB shows 0 dB. The output is held at 0 dB, which takes a reduction
// of 6 dB on the left. The noise gate's meter shows 1 for closed and 0 for open.
TEST_CASE("Meters of the dynamics plug-ins while an editor is open")
{
    // A sine at -6 dB on the left, -12 dB on the right; what the meter of an index and channel shows
    const struct { char m_aWhat[40]; CPlugInShell* (*m_pfnMake)(); int m_iParam; float m_fValue; long m_lIndex, m_lChannel; double m_dShown; } aCases[] = {
        { "limiter, input after the gain", NewInstanceCLimiterShell,   1, 12,  0, 0, 6.0 },
        { "limiter, right input",          NewInstanceCLimiterShell,   1, 12,  0, 1, 0.0 },
        { "limiter, right, true peaks",    NewInstanceCLimiterShell,   7, 1,   0, 1, -12.0 },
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
        { "expander, expansion",           NewInstanceCExpanderShell,  1, -50, 2, 0, 6.8 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn plugIn(c.m_pfnMake());
        VXPlugInUser editor;
        const long long llUser = plugIn->ConnectUser(&editor, true);
        plugIn->CtrlSetValue(c.m_iParam, c.m_fValue);
        for (size_t i = 0; i < plugIn.m_vIn.size(); ++i) {
            // 480 frames are ten whole periods of 1 kHz at 48 kHz, so the same block can be played
            // again and again without a jump. Even channels get 0.5012, which is -6 dB, odd ones
            // 0.2512, which is -12 dB.
            const std::vector<float> v = Sine(480, 1000.0f, i % 2 ? 0.2512f : 0.5012f);
            std::copy(v.begin(), v.end(), plugIn.m_vIn[i].begin());
        }
        UISyncManager::TID id = 0;
        {
            // Limits the life of the objects made for the query to this block; just the id is
            // needed afterwards.
            const KolxReleaseScope scope;
            id = VXPlugInUserDataCpp_SyncValueInfo(plugIn->GetSyncValueInfo(MakeSyncValueID(c.m_lIndex, c.m_lChannel)))
                     .GetID();
        }
        double dShown = 0.0;
        // 40 blocks of 480 frames give the meter 0.4 s to settle. It is read after each block, as
        // a screen would do it, and the last reading counts.
        for (int i = 0; i < 40; ++i) {
            plugIn.Run(480);
            dShown = UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(id);
        }
        // The tolerance is absolute, so it also works for an expected 0, and it is small enough to
        // tell an open gate (0) from a closed one (1).
        CHECK(std::abs(dShown - c.m_dShown) < 0.3);
        // The editor is declared after the plug-in and so is destroyed before it; it has to be
        // disconnected first.
        plugIn->DisconnectUser(llUser);
    }
}

// What an editor of the adaptive limiter was last told
struct TLevelEditor : VXPlugInUser
{
    // Levels are overwritten with each message and not compared with earlier ones. If a short peak
    // shows up here, it is the plug-in that has kept it.
    void PropertyChanged(void const* pID, void const* pValue) override
    {
        const long lMain = VXPropertyIDCpp(pID).GetMainID();
        if (lMain >= 1000 && lMain < 1004)
            m_afLevel[lMain - 1000] = float(DoubleFromKolxNumber(pValue));
        // Once set, the flag stays set, even if a later message takes the warning back. The value
        // is compared by its address with the constant.
        m_bInputOver = m_bInputOver || (lMain == 1008 && pValue == kKolxTrue);
        if (lMain == 1012)
            m_sInputPeak = KolxCast<__KolxString>(pValue)->Text();
    }
    float m_afLevel[4] = {};
    bool m_bInputOver = false;
    std::string m_sInputPeak;
};

TEST_CASE("Adaptive limiter: the editor sees the highest levels between two looks")
{
    CTestPlugIn plugIn(NewInstanceCAdLimitShell());
    TLevelEditor editor;
    const long long llUser = plugIn->ConnectUser(&editor, true);
    for (int i = 0; i < 20; ++i) { // one short peak, then quiet sound
        // Only the left channel is filled, so the level at index 1 has to stay at silence. Block 4
        // is at full scale, the others at -20 dB.
        std::fill(plugIn.m_vIn[0].begin(), plugIn.m_vIn[0].end(), i == 4 ? 1.0f : 0.1f);
        plugIn.Run(512);
    }
    const KolxReleaseScope scope;
    // The first look comes after all 20 blocks; the peak in block 4 is long over by then and must
    // still be reported.
    plugIn->UserIdle();
    CHECK(editor.m_afLevel[0] == doctest::Approx(3.0f).epsilon(0.01)); // with the gain of 3 dB
    CHECK(editor.m_afLevel[1] <= -100.0f);
    CHECK(editor.m_afLevel[2] > -20.0f);
    CHECK(editor.m_bInputOver);
    CHECK(editor.m_sInputPeak == "3.0 dB");
    // The first look has used up the peak. One more quiet block must show -20 dB plus the gain of
    // 3 dB, which is -17 dB.
    plugIn.Run(512);
    plugIn->UserIdle();
    CHECK(editor.m_afLevel[0] == doctest::Approx(-17.0f).epsilon(0.01));
    plugIn->DisconnectUser(llUser);
}

// Reads the reduction whenever it is told to: the surround compressor's, the lowest band's gain, or whether the
// de-esser is active
struct TGraphEditor : VXPlugInUser
{
    // A message may carry the value itself. If it is null, it only says that something has
    // changed, and the value is fetched from the plug-in; which property is read depends on the
    // id.
    void PropertyChanged(void const* pID, void const* pValue) override
    {
        const long lMain = VXPropertyIDCpp(pID).GetMainID();
        if (pValue)
            m_fGain = float(DoubleFromKolxNumber(pValue));
        else if (lMain == 1001)
            m_fGain = float(DoubleFromKolxNumber(m_pPlugIn->GetProperty(MakeCompletePropertyID(1004, 0))));
        else if (lMain == 1000)
            m_fGain = static_cast<float const*>(VXPlugInUserDataCpp_Data(m_pPlugIn->GetProperty(pID)).GetBytes())[8];
    }
    // Not owned. It has to be set before the editor is connected, as a message without a value is
    // answered through it.
    CPlugInShell* m_pPlugIn = nullptr;
    float m_fGain = -1.0f;
};

TEST_CASE("Compressors, de-esser: the editor shows no reduction once the sound has ended")
{
    const struct
    {
        // The plug-ins number their parameters differently, hence the indices of threshold and
        // ratio; m_fNone is the reading that stands for no reduction.
        CPlugInShell* (*m_pfnMake)();
        int m_iThreshold, m_iRatio;
        float m_fNone;
    } aCases[] = { { NewInstanceCSurroundCompressorShell, 24, 2, 0.0f },
                   { NewInstanceCMBCompressorShell, 41, 42, 0.496f },
                   { NewInstanceCDeEsserLegacyShell, 1, 2, 0.0f } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iThreshold);
        CTestPlugIn plugIn(c.m_pfnMake());
        TGraphEditor editor;
        editor.m_pPlugIn = &*plugIn;
        const long long llUser = plugIn->ConnectUser(&editor, true);
        plugIn->CtrlSetValue(c.m_iThreshold, -40.0f);
        plugIn->CtrlSetValue(c.m_iRatio, 10.0f);
        const KolxReleaseScope scope;
        for (int i = 0; i < 100; ++i) { // 6 kHz
            // The sign changes every 4 frames, which makes a period of 8. As 512 is a multiple of
            // 8, the blocks join without a break. At 0.5 the sound lies some 34 dB above the
            // threshold of -40 dB.
            for (auto& v : plugIn.m_vIn)
                for (size_t n = 0; n < v.size(); ++n)
                    v[n] = n / 4 % 2 ? 0.5f : -0.5f;
            plugIn.Run(512);
            plugIn->UserIdle();
        }
        CHECK(std::abs(editor.m_fGain - c.m_fNone) > 0.1f);
        // No block is played any more, not even silence, so the reading can return only by the
        // time that passes in the main loop.
        MainLoop::Advance(1.0);
        plugIn->UserIdle();
        CHECK(editor.m_fGain == doctest::Approx(c.m_fNone).epsilon(0.01));
        plugIn->DisconnectUser(llUser);
    }
}
