// What else moves when a parameter of the engine does
#include "framework/TestHost.h"
#include "instruments/monolith/Monolith.h"
#include "params/CTRLMenu.h"
#include "platform/Random.h"
#include <cmath>
#include <doctest/doctest.h>
#include <sstream>

// Just enough of a plug-in around the engine: every parameter that it knows
class CMonolithPanel final : public CPlugInShell
{
public:
    CMonolithPanel() : CPlugInShell("Panel", nullptr, nullptr, 0) {}
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kStereo = { 8, 0, {}, 1, { 2 } };
        static constexpr tIOConfig const* kList[] = { &kStereo, nullptr };
        return kList;
    }
    long GetNumControllers() const override { return 630; }
    long OnSetup() override
    {
        m_pSynth = std::make_unique<CMonolith>(GetSampleRate(), 0L, NumOutputChannels(), this, nullptr);
        static const std::vector<TParamEntry> s_vEntries(6, TParamEntry{ "Entry" });
        for (int i = 1; i < 630; ++i) {
            const int iEnv = i >= 270 ? i - 50 : i;
            const bool bTime = (iEnv >= 244 && iEnv < 260 && iEnv % 4 == 0) || (i >= 354 && i < 378 && i % 3 == 0);
            const bool bMenu = i == 237 || i == 287 || i == 321 || i == 335;
            TParamRow row{ i, EParamKind::Linear, "P", "P", "", -1000, 1000, 200000, 0 };
            if (bTime)
                row = { i, EParamKind::PolySync, "P", "P", "ms", 0, 10000, 10000, 0 };
            else if (bMenu)
                row = { i, EParamKind::Menu, "P", "P", "", 0, 0, 0, 0, "%f", { .sharedMenu = s_vEntries } };
            else if ((i >= 37 && i <= 110 && i != 47 && i != 48) || i >= 444) // what morphs
                row = { i, EParamKind::Linear, "P", "P", "", -10, 10, 20000, 0 };
            AddControllers(std::span(&row, 1));
        }
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long l) override { m_pSynth->ControlChange(l, CtrlValue(l)); }
    void EngineChange(long l, float f) override { m_pSynth->Coefficients(l, f); }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override { return m_pSynth->MidiEvent(pEvent, false); }

    std::unique_ptr<CMonolith> m_pSynth;
};

struct TPanel
{
    TPanel() { REQUIRE(m_PlugIn.m_lStatus == 0); }
    void Set(long i, float f) { m_pPanel->CtrlSetValue(i, f); }
    float operator[](long i) const { return m_pPanel->CtrlValue(i); }
    std::string Values(std::initializer_list<long> indices) const
    {
        std::ostringstream s;
        for (long i : indices)
            s << std::round(m_pPanel->CtrlValue(i) * 100.0f) / 100.0f << " ";
        return s.str();
    }
    bool Offers(long i, long lEntry) const { return m_pPanel->GetController(int(i))->GetFaderPosEnabled(lEntry); }

    CMonolithPanel* m_pPanel = new CMonolithPanel;
    CTestPlugIn m_PlugIn{ m_pPanel, 0 };
};

TEST_CASE("Monolith's parameters: the values at low and high keys go along with the main one")
{
    TPanel panel;
    panel.Set(36, 60.0f);
    CHECK(panel.Values({ 47, 48 }) == "60 60 ");
    panel.Set(47, 180.0f);
    panel.Set(36, 40.0f);
    CHECK(panel.Values({ 47, 48 }) == "120 40 ");
    CHECK(panel.m_pPanel->m_pSynth->GetKeyScale(0) == doctest::Approx(3.0f));
    panel.Set(39, 0.5f);
    panel.Set(44, 1.0f); // after the release
    panel.Set(39, 0.2f);
    CHECK(panel.Values({ 53, 54, 44 }) == "0.2 0.2 0.4 ");
    panel.Set(39, 0.0f);
    panel.Set(44, 0.7f); // of nothing there is no share
    CHECK(panel.m_pPanel->m_pSynth->GetKeyScale(8) == 1.0f);
}

TEST_CASE("Monolith's parameters: another kind of body resets its knobs, another body doesn't")
{
    TPanel panel;
    panel.Set(395, 3.0f);
    CHECK(panel.Values({ 396, 397, 398, 399 }) == "1 0 0 0.5 ");
    panel.Set(396, 0.3f);
    panel.Set(395, 4.0f);
    CHECK(panel[396] == doctest::Approx(0.3f));
    panel.Set(395, 0.0f);
    CHECK(panel.Values({ 396, 397, 398, 399 }) == "0 0 0 0.69 ");
}

TEST_CASE("Monolith's parameters: the morph pad selects its points, shows its result, and is varied by chance")
{
    TPanel panel;
    panel.Set(444, 0.2f);
    panel.Set(471, 1.0f); // the first corner
    panel.Set(335, 1.0f);
    panel.Set(322, 1.0f);
    panel.Set(323, -1.0f);
    CHECK(panel[321] == 0.0f);
    panel.Set(324, 0.9f);
    CHECK(panel[321] == 1.0f);
    panel.Set(324, 1.0f);
    CHECK(panel[607] == doctest::Approx(1.0f));
    panel.Set(323, 0.0f);
    panel.Set(324, 0.0f);
    CHECK(panel.Values({ 321, 607 }) == "0 0.2 ");

    panel.Set(321, 2.0f);
    panel.Set(326, 2.0f); // the string
    panel.Set(327, 3.0f); // in the corners
    panel.Set(328, 50.0f);
    SeedPlatformRandom32(1);
    panel.Set(329, 1.0f);
    CHECK(panel.Values({ 321, 329, 61, 93, 109 }) == "2 0 0 0 0 ");
    for (long i : { 37, 38, 39, 40 })
        CHECK(panel[i] != 0.0f);

    CHECK(panel.Offers(321, 4));
    panel.Set(335, 0.0f); // no morph, no corners
    CHECK(panel[321] == 0.0f);
    CHECK(panel.Offers(321, 0));
    CHECK(!panel.Offers(321, 4));
}

TEST_CASE("Monolith's parameters: a recorded envelope is shown, edited, and compared with the recording")
{
    TPanel panel;
    CMonolith& synth = *panel.m_pPanel->m_pSynth;
    panel.Set(221, 1.0f);
    CHECK(panel.Values({ 602, 603 }) == "1 0 ");
    panel.Set(603, 1.0f);
    CHECK(panel[221] == 3.0f);
    panel.Set(602, 0.0f);
    CHECK(panel[221] == 2.0f);
    panel.Set(603, 0.0f); // one of them stays on
    CHECK(panel.Values({ 221, 602, 603 }) == "2 0 1 ");

    panel.Set(221, 3.0f);
    panel.Set(232, 1.0f);
    CHECK(panel[221] == 1.0f);
    panel.Set(232, 0.0f);
    CHECK(panel[221] == 3.0f);

    // Breath rises by steps; the key is released after three quarters
    panel.Set(2, 4.0f);
    panel.Set(19, 2.0f);
    panel.Set(36, 60.0f);
    panel.Set(58, 1.0f);
    panel.Set(59, 1.0f);
    panel.Set(119, 1.0f);
    panel.Set(120, 2000.0f);
    panel.Set(232, 1.0f);
    const auto run = [&](long lBlocks) {
        for (; lBlocks > 0; --lBlocks)
            panel.m_PlugIn.Run(480);
    };
    run(1);
    panel.m_PlugIn.Note(panel.m_PlugIn.m_lPosition, 60, 100);
    for (int i = 0; i < 4; ++i) {
        if (i == 3)
            panel.m_PlugIn.Note(panel.m_PlugIn.m_lPosition, 60, 0);
        CMidiEvent<ZeroExtension> breath(panel.m_PlugIn.m_lPosition, 0xB0, 2, 32 * i);
        panel.m_pPanel->MidiEvent(&breath);
        run(25);
    }
    panel.Set(120, 1.0f);
    run(300);
    REQUIRE(synth.CheckAndRefreshEnv1());
    run(1);
    CHECK(!synth.CheckAndRefreshEnv1());
    CHECK(panel.Values({ 221, 232, 237, 261, 265 }) == "2 0 1 3 100 ");
    CHECK(panel[247] < panel[251]);
    CHECK(panel[251] < panel[255]);
    for (long i : { 244, 248, 252 })
        CHECK(panel[i] == doctest::Approx(250.0f).epsilon(0.05));

    const float fRecorded = panel[251];
    panel.Set(251, 0.1f);
    CHECK(panel[237] == 2.0f);
    CHECK(!panel.Offers(237, 1));
    panel.Set(237, 3.0f);
    CHECK(panel[251] == doctest::Approx(fRecorded).epsilon(0.02));
    panel.Set(237, 2.0f);
    CHECK(panel[251] == doctest::Approx(0.1f));

    float afPath[] = { 0.0f, 0.5f, 1.0f, 0.5f, 0.0f, 0.5f, 1.0f, 0.5f, 0.0f };
    CHECK(synth.SetFreeEnvRecordData(0, 9, 1, afPath, -1, true));
    CHECK(panel[237] == 1.0f);
    CHECK(!synth.SetFreeEnvRecordData(0, 9, 2, afPath, -1, true));
    CHECK(synth.SetFreeEnvRecordData(0, 0, 1, nullptr, -1, true));
    CHECK(panel[237] == 0.0f);
}
