// What else moves when a parameter of the engine does
#include "instruments/monolith/MonolithParams.h"
#include "framework/TestHost.h"
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/shell/MonolithRules.h"
#include "params/CTRLMenu.h"
#include "platform/Random.h"
#include <cmath>
#include <doctest/doctest.h>
#include <sstream>

using namespace Monolith;

// Just enough of a plug-in around the engine: every parameter that it knows
class CMonolithPanel final : public CPlugInShell
{
public:
    CMonolithPanel() : CPlugInShell("Panel", nullptr, nullptr, 0) {}
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kStereo = { 8, 0, {}, 1, { kBusStereo } };
        static constexpr tIOConfig const* kList[] = { &kStereo, nullptr };
        return kList;
    }
    long GetNumControllers() const override { return 630; }
    long OnSetup() override
    {
        // The engine has to exist before the parameters: ControlChange and EngineChange use
        // m_pSynth without a check, and the dependency below takes a reference to it.
        m_pSynth = std::make_unique<CMonolith>(GetSampleRate(), 0L, NumOutputChannels(), this, nullptr);
        static const std::vector<TParamEntry> s_vEntries(6, TParamEntry{ "Entry" });
        for (int i = 1; i < kMorphShown; ++i) {
            // Both envelopes have the same layout, kEnvStep apart, so an index of the second is
            // moved back to the first before it is tested. The times are found by the plain index,
            // on multiples of 4 here and of 3 in the morph envelope; moving the parameters would
            // break this.
            const int iEnv = i >= kEnv2Title ? i - kEnvStep : i;
            const bool bTime = (iEnv >= kEnv1Time1 && iEnv < kEnv1SustainMode && iEnv % 4 == 0) ||
                               (i >= kMorphEnvTime1 && i < kMorphEnvSustainMode && i % 3 == 0);
            const bool bMenu = i == kEnv1DataMode || i == kEnv2DataMode || i == kSelectedPoint || i == kMorphRunMode;
            // The wide range is for whatever isn't singled out below. The low and high resolutions
            // stay in it, as they reach 180 in the first case and would not fit between -10 and
            // 10.
            TParamRow row{ i, EParamKind::Linear, "P", "P", "", -1000, 1000, 200000, 0 };
            if (bTime)
                row = { i, EParamKind::PolySync, "P", "P", "ms", 0, 10000, 10000, 0 };
            else if (bMenu)
                row = { i, EParamKind::Menu, "P", "P", "", 0, 0, 0, 0, "%f", { .sharedMenu = s_vEntries } };
            else if ((i >= kTensionMod && i <= kFilterResonance && i != kResolutionLow && i != kResolutionHigh) ||
                     i >= MorphParam(0, kMorphStiffness)) // what morphs
                row = { i, EParamKind::Linear, "P", "P", "", -10, 10, 20000, 0 };
            AddControllers(std::span(&row, 1));
        }
        NewDependency(std::make_unique<CDEPSelectMorphPoint>(this, *m_pSynth, kMorphX, kMorphY));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // ControlChange passes on the value that the parameter holds now, EngineChange the value that
    // it is given.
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
    // Rounds to hundredths and puts a space after each value, which is why the expected strings
    // end with one.
    std::string Values(std::initializer_list<long> indices) const
    {
        std::ostringstream s;
        for (long i : indices)
            s << std::round(m_pPanel->CtrlValue(i) * 100.0f) / 100.0f << " ";
        return s.str();
    }
    bool Offers(long i, long lEntry) const { return m_pPanel->GetController(int(i))->GetFaderPosEnabled(lEntry); }

    // Must stand before m_PlugIn: members are made in the order of their declaration, and m_PlugIn
    // is made from this pointer.
    CMonolithPanel* m_pPanel = new CMonolithPanel;
    CTestPlugIn m_PlugIn{ m_pPanel, 0 };
};

TEST_CASE("Monolith's parameters: the values at low and high keys go along with the main one")
{
    TPanel panel;
    panel.Set(kResolution, 60.0f);
    CHECK(panel.Values({ kResolutionLow, kResolutionHigh }) == "60 60 ");
    // Low keys now have 180 / 60 = 3 times the main value, and it is this factor that is kept: 40
    // gives them 120, while the high keys stay at a factor of 1.
    panel.Set(kResolutionLow, 180.0f);
    panel.Set(kResolution, 40.0f);
    CHECK(panel.Values({ kResolutionLow, kResolutionHigh }) == "120 40 ");
    CHECK(panel.m_pPanel->m_pSynth->GetKeyScale(0) == doctest::Approx(3.0f));
    panel.Set(kInnerLoss, 0.5f);
    // The factor is 1.0 / 0.5 = 2, so a main value of 0.2 brings the release to 0.4.
    panel.Set(kInnerLossRelease, 1.0f); // after the release
    panel.Set(kInnerLoss, 0.2f);
    CHECK(panel.Values({ kInnerLossLow, kInnerLossHigh, kInnerLossRelease }) == "0.2 0.2 0.4 ");
    panel.Set(kInnerLoss, 0.0f);
    panel.Set(kInnerLossRelease, 0.7f); // of nothing there is no share
    CHECK(panel.m_pPanel->m_pSynth->GetKeyScale(8) == 1.0f);

    panel.Set(kMorphRunMode, 1.0f); // and with the scene
    panel.Set(MorphParam(0, kMorphStiffness), 0.4f);
    panel.Set(MorphParam(1, kMorphStiffness), 0.2f);
    panel.Set(kStiffness, 0.4f);
    // The factor of 0.8 / 0.4 = 2 holds for whichever point is shown: point 1 has 0.2, so its low
    // keys show 0.4.
    panel.Set(kStiffnessLow, 0.8f);
    panel.Set(kSelectedPoint, 1.0f);
    CHECK(panel.Values({ kStiffnessLow, kStiffnessHigh }) == "0.4 0.2 ");
    panel.Set(kSelectedPoint, 0.0f);
    CHECK(panel.Values({ kStiffnessLow, kStiffnessHigh }) == "0.8 0.4 ");
}

TEST_CASE("Monolith's parameters: another kind of body resets its knobs, another body doesn't")
{
    TPanel panel;
    // Models 3 and 4 are of one kind, so 0.3 survives the change between them. Model 0 is of
    // another kind and brings its own start values, such as 0.69 for the middle frequency.
    panel.Set(kEQModel, 3.0f);
    CHECK(panel.Values({ kEQLow, kEQMid, kEQHigh, kEQMidFreq }) == "1 0 0 0.5 ");
    panel.Set(kEQLow, 0.3f);
    panel.Set(kEQModel, 4.0f);
    CHECK(panel[kEQLow] == doctest::Approx(0.3f));
    panel.Set(kEQModel, 0.0f);
    CHECK(panel.Values({ kEQLow, kEQMid, kEQHigh, kEQMidFreq }) == "0 0 0 0.69 ");
}

TEST_CASE("Monolith's parameters: the morph pad selects its points, shows its result, and is varied by chance")
{
    TPanel panel;
    panel.Set(MorphParam(0, kMorphStiffness), 0.2f);
    panel.Set(MorphParam(1, kMorphStiffness), 1.0f); // the first corner
    panel.Set(kMorphRunMode, 1.0f);
    panel.Set(kAutoSelect, 1.0f);
    // The place (-1, 0) is as far from the centre as from the first corner at (-1, 1), and the
    // centre stays selected. At 0.9 the corner is nearer and takes over.
    panel.Set(kMorphX, -1.0f);
    CHECK(panel[kSelectedPoint] == 0.0f);
    panel.Set(kMorphY, 0.9f);
    CHECK(panel[kSelectedPoint] == 1.0f);
    // Exactly on a corner the other points have no share left, so the result is that corner's 1.0.
    panel.Set(kMorphY, 1.0f);
    CHECK(panel[kCurrentStiffness] == doctest::Approx(1.0f));
    panel.Set(kMorphX, 0.0f);
    panel.Set(kMorphY, 0.0f);
    CHECK(panel.Values({ kSelectedPoint, kCurrentStiffness }) == "0 0.2 ");

    panel.Set(kSelectedPoint, 2.0f);
    panel.Set(kRandomGroup, 2.0f); // the string
    panel.Set(kRandomPoint, 3.0f); // in the corners
    panel.Set(kRandomIntensity, 50.0f);
    // A fixed seed gives the same random values in each run, so the checks for values other than
    // zero can't fail by chance.
    SeedPlatformRandom32(1);
    panel.Set(kRandomTrigger, 1.0f);
    // The trigger falls back to 0 by itself. Object, pickup and filter are outside the chosen
    // group and must not move.
    CHECK(panel.Values({ kSelectedPoint, kRandomTrigger, kObject1Position, kPickupAPosition, kFilterCutoff }) ==
          "2 0 0 0 0 ");
    for (long i : { kTensionMod, kStiffness, kInnerLoss, kMediaLoss })
        CHECK(panel[i] != 0.0f);

    CHECK(panel.Offers(kSelectedPoint, 4));
    panel.Set(kMorphRunMode, 0.0f); // no morph, no corners
    CHECK(panel[kSelectedPoint] == 0.0f);
    CHECK(panel.Offers(kSelectedPoint, 0));
    CHECK(!panel.Offers(kSelectedPoint, 4));
    // Taken after the mode has changed, because the panel shows the centre from then on. Chance is
    // still aimed at the corners, so without a morph the trigger has nothing to vary.
    const std::string sBefore = panel.Values({ kTensionMod, kStiffness, kInnerLoss, kMediaLoss });
    panel.Set(kRandomTrigger, 1.0f);
    CHECK(panel.Values({ kTensionMod, kStiffness, kInnerLoss, kMediaLoss }) == sBefore);
}

TEST_CASE("Monolith's parameters: a recorded envelope is shown, edited, and compared with the recording")
{
    TPanel panel;
    CMonolith& synth = *panel.m_pPanel->m_pSynth;
    panel.Set(kEnv1RunMode, 1.0f);
    // The mode reads as two bits: 1 is the controller, 2 the envelope and 3 both.
    CHECK(panel.Values({ kEnv1ByCtrl, kEnv1ByEnv }) == "1 0 ");
    panel.Set(kEnv1ByEnv, 1.0f);
    CHECK(panel[kEnv1RunMode] == 3.0f);
    panel.Set(kEnv1ByCtrl, 0.0f);
    CHECK(panel[kEnv1RunMode] == 2.0f);
    panel.Set(kEnv1ByEnv, 0.0f); // one of them stays on
    CHECK(panel.Values({ kEnv1RunMode, kEnv1ByCtrl, kEnv1ByEnv }) == "2 0 1 ");

    panel.Set(kEnv1RunMode, 3.0f);
    // During a recording the envelope's own part is off, so 3 becomes 1. The mode from before
    // comes back afterwards.
    panel.Set(kEnv1Record, 1.0f);
    CHECK(panel[kEnv1RunMode] == 1.0f);
    panel.Set(kEnv1Record, 0.0f);
    CHECK(panel[kEnv1RunMode] == 3.0f);

    // Breath rises by steps; the key is released after three quarters
    panel.Set(kPolyphony, 4.0f);
    panel.Set(kEnv1Assign, 2.0f);
    panel.Set(kResolution, 60.0f);
    panel.Set(kObject1On, 1.0f);
    panel.Set(kObject1Type, 1.0f);
    panel.Set(kAmpSustain, 1.0f);
    // The long release keeps the voice sounding after the key-off, so that the last quarter is
    // recorded too. Further down it is cut to 1, which ends the voice and with it the recording.
    panel.Set(kAmpRelease, 2000.0f);
    panel.Set(kEnv1Record, 1.0f);
    const auto run = [&](long lBlocks) {
        for (; lBlocks > 0; --lBlocks)
            panel.m_PlugIn.Run(480);
    };
    run(1);
    panel.m_PlugIn.Note(panel.m_PlugIn.m_lPosition, 60, 100);
    for (int i = 0; i < 4; ++i) {
        if (i == 3)
            panel.m_PlugIn.Note(panel.m_PlugIn.m_lPosition, 60, 0);
        // Controller 2 is the breath that kEnv1Assign selects. It goes through 0, 32, 64 and 96,
        // each held for 25 blocks of 480 frames: 12000 frames, or the 250 ms that are expected
        // below.
        CMidiEvent<ZeroExtension> breath(panel.m_PlugIn.m_lPosition, 0xB0, 2, 32 * i);
        panel.m_pPanel->MidiEvent(&breath);
        run(25);
    }
    panel.Set(kAmpRelease, 1.0f);
    run(300);
    // Answers true once for a new recording and fills in the envelope's parameters; the next call
    // finds nothing new.
    REQUIRE(synth.CheckAndRefreshEnv1());
    run(1);
    CHECK(!synth.CheckAndRefreshEnv1());
    // Mode 2 means that the envelope now plays what was recorded. The sustain point is 3 because
    // the key was released at the end of the third quarter.
    CHECK(panel.Values({ kEnv1RunMode, kEnv1Record, kEnv1DataMode, kEnv1SustainPoint, kEnv1TimeScale }) ==
          "2 0 1 3 100 ");
    CHECK(panel[kEnv1Level1] < panel[kEnv1Level2]);
    CHECK(panel[kEnv1Level2] < panel[kEnv1Level3]);
    for (long i : { kEnv1Time1, kEnv1Time2, kEnv1Time3 })
        CHECK(panel[i] == doctest::Approx(250.0f).epsilon(0.05));

    const float fRecorded = panel[kEnv1Level2];
    // Data mode 1 is a recording as it came, 2 an edited one and 3 the recording shown for
    // comparison. The first edit leads from 1 to 2 and closes entry 1; the edited values are kept
    // while 3 is shown.
    panel.Set(kEnv1Level2, 0.1f);
    CHECK(panel[kEnv1DataMode] == 2.0f);
    CHECK(!panel.Offers(kEnv1DataMode, 1));
    panel.Set(kEnv1DataMode, 3.0f);
    CHECK(panel[kEnv1Level2] == doctest::Approx(fRecorded).epsilon(0.02));
    panel.Set(kEnv1DataMode, 2.0f);
    CHECK(panel[kEnv1Level2] == doctest::Approx(0.1f));

    float afPath[] = { 0.0f, 0.5f, 1.0f, 0.5f, 0.0f, 0.5f, 1.0f, 0.5f, 0.0f };
    // An envelope takes a single track, so two are refused. A length of 0 is accepted even with a
    // null path, and clears the recording.
    CHECK(synth.SetFreeEnvRecordData(0, 9, 1, afPath, -1, true));
    CHECK(panel[kEnv1DataMode] == 1.0f);
    CHECK(!synth.SetFreeEnvRecordData(0, 9, 2, afPath, -1, true));
    CHECK(synth.SetFreeEnvRecordData(0, 0, 1, nullptr, -1, true));
    CHECK(panel[kEnv1DataMode] == 0.0f);

    // Index -1 is the pad, with two tracks: 100 values need 200 floats. The key-off at 50 puts
    // point 4 on 49, whichever sustain point is set.
    std::vector<float> vPad(200);
    for (float fPoint : { 2.0f, 7.0f }) { // a movement of the pad is cut by its key-off, wherever it is held now
        panel.Set(kMorphSustainPoint, fPoint);
        CHECK(synth.SetFreeEnvRecordData(-1, 100, 2, vPad.data(), 50, true));
        CHECK(synth.Backplane().GetRecorder(-1)->GetSegmentStart(4) == 49);
    }
}
