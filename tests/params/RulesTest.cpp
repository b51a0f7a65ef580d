/*
 * Ties the parameters of a small plug-in together with rules, moves one and checks what becomes of
 * the others. TRules sets up a fresh plug-in, Add hands a rule over to it, and Set moves a
 * parameter with the user as the source. Positions, flags or the host's reports then show the
 * result; a report reads as ID, colon and hint, so 2:1 comes from parameter 2. Loading a setting
 * is a mode of its own, in which several rules keep still.
 */
#include "Recorder.h"
#include "framework/TestHost.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/DEPValueString.h"
#include "params/GroupRules.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <array>
#include <doctest/doctest.h>
#include <stdexcept>

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

// Parameters to tie together; a test adds its rules
class CRuleShell : public CPlugInShell
{
public:
    enum { kA = 1, kB, kC, kButton, kButton2, kMenu, kTime, kSelect, kSelect2, kNumParams };
    CRuleShell() : CPlugInShell("Rules", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        // A, B and C have 100 steps for 0 to 100, so position and value are the same number. The
        // tests calculate from their defaults 10, 80 and 50.
        static constexpr TParamRow kParams[] = {
            { kA,       EParamKind::Linear,   "A", "A", "", 0, 100, 100, 10 },
            { kB,       EParamKind::Linear,   "B", "B", "", 0, 100, 100, 80 },
            { kC,       EParamKind::Linear,   "C", "C", "", 0, 100, 100, 50 },
            { kButton,  EParamKind::OnOff,    "Button", "Button", "", 0, 0, 0, 0 },
            { kButton2, EParamKind::OnOff,    "Button 2", "Button 2", "", 0, 0, 0, 0 },
            { kMenu,    EParamKind::Menu,     "Menu", "Menu", "", 0, 0, 0, 0, "%f", { .menu = { { "None" }, { "One" }, { "Two" } } } },
            { kTime,    EParamKind::PolySync, "Time", "Time", "ms", 0, 5000, 500, 500 },
            { kSelect,  EParamKind::MIDICtrl, "MIDI", "MIDI", "", 0, 0, 0, -1, "%f", { .midiSet = S::kAllGroups } },
            { kSelect2, EParamKind::MIDICtrl, "MIDI 2", "MIDI 2", "", 0, 0, 0, 1, "%f", { .midiSet = S::kAllGroups } },
        };
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo*) override {}
    void OnReset() override {}
    long GetNumControllers() const override { return kNumParams; }
};

struct TRules : CTestPlugIn
{
    TRules() : CTestPlugIn(new CRuleShell) { m_Host.TakeReports(); }
    C& Ctrl(int i) { return *m_pPlugIn->GetController(i); }
    long Pos(int i) { return Ctrl(i).GetPosition(); }
    void Set(int i, long p, long lMode = C::kModeHost)
    {
        Ctrl(i).SetFaderPosition(p, lMode, nullptr, -1, kSourceUser, false);
    }
    // If the rule's constructor throws, the plug-in gets nothing. The reference is taken before
    // the move, since pRule is empty afterwards, and it is good for as long as the plug-in keeps
    // the rule.
    template <class TRule, class... TArgs> TRule& Add(TArgs... args)
    {
        auto pRule = std::make_unique<TRule>(m_pPlugIn.get(), args...);
        TRule& rule = *pRule;
        m_pPlugIn->NewDependency(std::move(pRule));
        return rule;
    }
};
using R = CRuleShell;

TEST_CASE("A button falls back at once, or when the mouse lets go")
{
    TRules t;
    t.Add<CDEPAutoOff>(long(R::kButton), 0.0f, true);
    t.Set(R::kButton, 1);
    CHECK(t.Pos(R::kButton) == 0);
    t.Ctrl(R::kButton).ChangeMouseState(true, nullptr, -1);
    t.Set(R::kButton, 1);
    CHECK(t.Pos(R::kButton) == 1);
    t.Ctrl(R::kButton).ChangeMouseState(false, nullptr, -1);
    CHECK(t.Pos(R::kButton) == 0);
}

TEST_CASE("Two handles keep their distance")
{
    // A starts at 10 and B at 80. Without pushing, the moved handle stops: A sent to 90 ends at 80
    // - 5 = 75. With pushing the other one gives way: A at 78 takes B to 83. The end of the range
    // stops both, so A sent to 99 ends at 95 with B at 100. Loading skips the rule and leaves 90
    // and 80.
    const struct { bool m_bPush; int m_iMoved; long m_lTo, m_lMode, m_lLow, m_lHigh; } aCases[] = {
        { false, R::kA, 90, C::kModeHost, 75, 80 }, { false, R::kB, 3, C::kModeHost, 10, 15 }, { false, R::kA, 90, C::kModeLoad, 90, 80 },
        { true, R::kA, 78, C::kModeHost, 78, 83 },  { true, R::kB, 12, C::kModeHost, 7, 12 },  { true, R::kA, 99, C::kModeHost, 95, 100 },
        { true, R::kB, 1, C::kModeHost, 0, 5 },     { true, R::kA, 90, C::kModeLoad, 90, 80 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lTo);
        TRules t;
        t.Add<CDEPDoubleSlider>(long(R::kA), long(R::kB), c.m_bPush, 5L);
        t.Set(c.m_iMoved, c.m_lTo, c.m_lMode);
        CHECK(t.Pos(R::kA) == c.m_lLow);
        CHECK(t.Pos(R::kB) == c.m_lHigh);
    }
}

TEST_CASE("A handle that a lane pushes comes back with the lane, unless somebody has set it meanwhile")
{
    enum EWho : int { kHand = kSourceUser, kLane = kSourceAutomation, kSetting = -1 };
    struct TStep
    {
        int m_iWho, m_iWhat;
        long m_lTo, m_lLow, m_lHigh;
    };
    // While a lane pushes, B's own place is remembered: A at 90 takes B to 95, at 80 to 85, and at
    // 20 B is back at 80. A hand that pushes, or a move of B itself, makes the new place B's own,
    // even if B is set to the 95 it already has. A hand on A that pushes nothing leaves the memory
    // alone, so at 72 the lane brings B back to 80.
    const struct { char m_aWhat[40]; std::vector<TStep> m_vSteps; } aCases[] = { // they begin at 10 and 80, 5 apart
        { "up and down", { { kLane, R::kA, 90, 90, 95 }, { kLane, R::kA, 80, 80, 85 }, { kLane, R::kA, 20, 20, 80 } } },
        { "down and up", { { kLane, R::kB, 5, 0, 5 }, { kLane, R::kB, 12, 7, 12 }, { kLane, R::kB, 50, 10, 50 } } },
        { "a hand pushes for good", { { kHand, R::kA, 90, 90, 95 }, { kHand, R::kA, 20, 20, 95 }, { kLane, R::kA, 10, 10, 95 } } },
        { "also what a lane has pushed", { { kLane, R::kA, 85, 85, 90 }, { kHand, R::kA, 90, 90, 95 }, { kLane, R::kA, 20, 20, 95 } } },
        { "a hand beside the lane", { { kLane, R::kA, 90, 90, 95 }, { kHand, R::kA, 70, 70, 95 }, { kLane, R::kA, 72, 72, 80 } } },
        { "moved meanwhile", { { kLane, R::kA, 90, 90, 95 }, { kHand, R::kB, 97, 90, 97 }, { kLane, R::kA, 20, 20, 97 } } },
        { "set to where it stands", { { kLane, R::kA, 90, 90, 95 }, { kLane, R::kB, 95, 90, 95 }, { kLane, R::kA, 20, 20, 95 } } },
        { "a setting is loaded", { { kLane, R::kA, 90, 90, 95 }, { kSetting, R::kB, 95, 90, 95 }, { kLane, R::kA, 20, 20, 95 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TRules t;
        t.Add<CDEPDoubleSlider>(long(R::kA), long(R::kB), true, 5L);
        for (const TStep& s : c.m_vSteps) {
            CAPTURE(s.m_lTo);
            t.m_Host.TakeReports();
            const long lBefore = t.Pos(R::kB);
            if (s.m_iWho == kSetting)
                t.Set(s.m_iWhat, s.m_lTo, C::kModeLoad);
            else
                t.Ctrl(s.m_iWhat).SetFaderPosition(s.m_lTo, C::kModeHost, nullptr, -1, EventSource(s.m_iWho), false);
            CHECK(t.Pos(R::kA) == s.m_lLow);
            CHECK(t.Pos(R::kB) == s.m_lHigh);
            // B's report has to come exactly when B moved, neither missing after a push nor sent
            // for a B that stood still.
            if (s.m_iWho == kLane && s.m_iWhat == R::kA) // a host that records the other one gets what was heard
                CHECK((t.m_Host.TakeReports().find("2:2 ") != std::string::npos) == (t.Pos(R::kB) != lBefore));
        }
    }
}

TEST_CASE("Links, mirrors and switches")
{
    TRules t;
    t.Add<CDEPLinkByValue>(long(R::kA), long(R::kB), false, true);
    CHECK(t.Pos(R::kB) == 10);
    t.Set(R::kB, 33);
    CHECK(t.Pos(R::kA) == 33);
    t.Set(R::kB, 44, C::kModeLoad); // a setting holds both
    CHECK(t.Pos(R::kA) == 33);

    t.Add<CDEPEnableUnlessValueX>(long(R::kMenu), long(R::kC), 2.0f);
    t.Set(R::kMenu, 2);
    CHECK(t.Ctrl(R::kC).CheckFlag(C::kFlagDisabled));
    t.Set(R::kMenu, 1);
    CHECK(!t.Ctrl(R::kC).CheckFlag(C::kFlagDisabled));
    // The menu has entries 0 to 2 but no 9, and no parameter has the ID 99. Add lets the exception
    // through.
    CHECK_THROWS_AS(t.Add<CDEPEnableUnlessValueX>(long(R::kMenu), long(R::kC), 9.0f), std::invalid_argument);
    CHECK_THROWS_AS(t.Add<CDEPEnableUnlessValueX>(long(R::kMenu), 99L, 1.0f), std::invalid_argument);

    TRules m;
    m.Add<CDEPSurroundPanRadius>(long(R::kA), long(R::kB));
    m.Set(R::kA, 30);
    CHECK(m.Pos(R::kB) == 70);
    m.m_Host.TakeReports();
    // The touch of B has to reach the host under A's ID alone; the whole text is compared, so a
    // second report would show.
    m.Ctrl(R::kB).ChangeMouseState(true, nullptr, -1);
    CHECK(m.m_Host.TakeReports() == "1:0 "); // as a touch of A

    CDEPHandlePolySync& sync = m.Add<CDEPHandlePolySync>(long(R::kButton));
    sync.RegisterPolySync(&m.Ctrl(R::kTime));
    m.Set(R::kButton, 1);
    CHECK(Text(m.Ctrl(R::kTime), m.Pos(R::kTime)) == "1/4");
}

TEST_CASE("A time that is automated together with its switch has the position that was sent")
{
    TRules t;
    t.Add<CDEPHandlePolySync>(long(R::kButton)).RegisterPolySync(&t.Ctrl(R::kTime));
    const long lHalfSecond = t.Pos(R::kTime);
    // The time arrives first, the switch right after it. Converting the time would move it away
    // from 250, but the lane has already said where it should stand.
    t->CtrlSetFaderPosition(R::kTime, 250, kSourceAutomation);
    t->CtrlSetFaderPosition(R::kButton, 1, kSourceAutomation);
    CHECK(t.Pos(R::kTime) == 250);
    t.Run(16);
    t->CtrlSetFaderPosition(R::kTime, 250, kSourceAutomation); // it is there already
    t->CtrlSetFaderPosition(R::kButton, 0, kSourceAutomation);
    CHECK(t.Pos(R::kTime) == 250);
    // When some time has passed since the lane's last position, the switch counts as coming alone
    // and the rule converts: 500 ms become 1/4, and switching back restores the old position.
    // Processing or the main loop's clock may let that time pass.
    for (const bool bRuns : { true, false }) { // alone it goes on as fast, also where the host stands still
        CAPTURE(bRuns);
        t->CtrlSetFaderPosition(R::kTime, lHalfSecond, kSourceAutomation);
        bRuns ? void(t.Run(16)) : MainLoop::Advance(5.0);
        t->CtrlSetFaderPosition(R::kButton, 1, kSourceAutomation);
        CHECK(Text(t.Ctrl(R::kTime), t.Pos(R::kTime)) == "1/4");
        t->CtrlSetFaderPosition(R::kButton, 0, kSourceAutomation);
        CHECK(t.Pos(R::kTime) == lHalfSecond);
    }
    for (CTestHost::TReport const& report : t.m_Host.m_vReports) // hosts record no time that only follows the switch
        CHECK((report.m_eHint != kHintChanged || report.m_eSource == kSourceAutomation));
}

TEST_CASE("Parameters are disabled while all, or any, of the others stand where they should")
{
    for (const bool bAny : { false, true }) {
        CAPTURE(bAny);
        TRules t;
        // The third value turns a comparison round, so the second condition holds while the button
        // is not at 0. ID 99 belongs to no parameter and must not keep B from being handled.
        t.Add<CDEPControlEnableState>(
            std::vector<CDEPControlEnableState::TCondition>{ { R::kMenu, 2 }, { R::kButton, 0, true } },
            std::vector<long>{ R::kA, 99, R::kB }, bAny);
        // m_iHold counts the conditions that hold: menu 2 with the button on makes 2, menu 1 with
        // it off makes 0. One is enough for any, all needs both.
        const struct
        {
            long m_lMenu, m_lButton;
            int m_iHold;
        } aCases[] = { { 2, 0, 1 }, { 2, 1, 2 }, { 1, 1, 1 }, { 1, 0, 0 } };
        for (const auto& c : aCases) {
            t.Set(R::kMenu, c.m_lMenu);
            t.Set(R::kButton, c.m_lButton);
            for (int i : { R::kA, R::kB })
                CHECK(t.Ctrl(i).CheckFlag(C::kFlagDisabled) == (c.m_iHold >= (bAny ? 1 : 2)));
        }
        // With the button hidden, the menu at 2 leaves A enabled even where one condition would be
        // enough.
        t.Ctrl(R::kButton).SetFlag(C::kFlagHidden);
        t.Set(R::kMenu, 2);
        CHECK_FALSE(t.Ctrl(R::kA).CheckFlag(C::kFlagDisabled)); // what is hidden decides nothing
    }
}

TEST_CASE("Rules go on with a parameter that takes another one's place, and forget one that is removed")
{
    TRules t;
    t.Add<CDEPLinkByValue>(long(R::kA), long(R::kB), false, false);
    t.Add<CDEPAutoOff>(long(R::kButton), 0.0f, false);
    // The new B has 200 positions for 0 to 200, so a value of 20 is still position 20 and the link
    // can be checked by positions.
    t->ReplaceControllerAtID(R::kB, 0.0f,
                             std::make_unique<CCTRLLinear>("New", "New", "", 0.0f, 200.0f, 200, &*t, false, "%f", 0));
    t.Set(R::kA, 20);
    CHECK(t.Pos(R::kB) == 20);
    t.Set(R::kB, 60);
    CHECK(t.Pos(R::kA) == 60);
    // The test owns the two from here on. Declared after t, they are destroyed before it, so the
    // rules outlive them and must not touch them when they end.
    const std::unique_ptr<C> pButton = t->RemoveController(R::kButton), pB = t->RemoveController(R::kB);
    t.Set(R::kA, 5);
    CHECK(pB->GetPosition() == 60);
    CHECK(!pButton->HasDependencies()); // the address sanitizer watches the rules' end
}

TEST_CASE("Radio buttons and a menu are one choice")
{
    TRules t;
    CDEPMenuToRadioButton& radio = t.Add<CDEPMenuToRadioButton>(&t.Ctrl(R::kMenu), 0.0f);
    radio.RegisterButton(&t.Ctrl(R::kButton), 1.0f);
    radio.RegisterButton(&t.Ctrl(R::kButton2), 2.0f);
    radio.RegisterButton(&t.Ctrl(R::kC), 7.0f); // no such entry
    // The steps build on one another. Choosing 1 with the first button puts out the second;
    // switching it off sends the menu to the 0 given above. The fourth step loads a setting, which
    // leaves the menu alone, so Button 2 is on with the menu at 0. The last one must not disturb
    // that.
    const struct { int m_iWhat; long m_lTo, m_lMode, m_lMenu, m_lButton, m_lButton2; } aSteps[] = {
        { R::kMenu, 2, C::kModeHost, 2, 0, 1 },   { R::kButton, 1, C::kModeHost, 1, 1, 0 }, { R::kButton, 0, C::kModeHost, 0, 0, 0 },
        { R::kButton2, 1, C::kModeLoad, 0, 0, 1 }, { R::kButton, 0, C::kModeHostText, 0, 0, 1 },
    };
    for (const auto& s : aSteps) {
        t.Set(s.m_iWhat, s.m_lTo, s.m_lMode);
        CHECK(t.Pos(R::kMenu) == s.m_lMenu);
        CHECK(t.Pos(R::kButton) == s.m_lButton);
        CHECK(t.Pos(R::kButton2) == s.m_lButton2);
    }
}

TEST_CASE("Grouped sliders, voices behind a proxy, halving and doubling")
{
    for (const bool bSame : { false, true }) {
        TRules t;
        int iStatus = 1;
        // There is room for three, so a fourth is refused. With bSame the others take A's
        // position, otherwise they keep their distance: A from 10 to 20 takes C from 50 to 60 and
        // B from 80 to 90.
        CDEPSliderGroup& group = t.Add<CDEPSliderGroup>(3, &iStatus, bSame);
        for (int i : { R::kA, R::kC, R::kB })
            CHECK(group.AddControllerWithID(i));
        CHECK((iStatus == 0 && !group.AddControllerWithID(R::kButton)));
        t.Set(R::kA, 20);
        CHECK(t.Pos(R::kC) == (bSame ? 20 : 60));
        CHECK(t.Pos(R::kB) == (bSame ? 20 : 90));
        group.RemoveControllerWithID(R::kC);
        t.Set(R::kA, 10);
        CHECK(t.Pos(R::kC) == (bSame ? 20 : 60));
        CHECK(t.Pos(R::kB) == (bSame ? 10 : 80));
    }
    TRules v; // the button selects A or B, C shows it
    v.Add<CDEPVoiceSelect>(long(R::kButton), long(R::kC), long(R::kA), 1L);
    v.Set(R::kButton, 1);
    CHECK(v.Pos(R::kC) == 80);
    v.Set(R::kC, 70);
    CHECK((v.Pos(R::kB) == 70 && v.Pos(R::kA) == 10));
    v.m_Host.TakeReports();
    // The touch goes to B as 2:0. When the voice changes in the middle of it, B needs its 2:1, or
    // the host would go on taking it as held.
    v.Ctrl(R::kC).ChangeMouseState(true, nullptr, -1);
    v.Set(R::kButton, 0, C::kUpdate); // ends the touch of the voice before
    CHECK(v.m_Host.TakeReports() == "2:0 2:1 3:3 ");
    v.Set(R::kA, 12);
    CHECK(v.Pos(R::kC) == 12);

    // A step above 0 is added or taken away: 50 + 12 = 62. What would leave 0 to 100, such as 95 +
    // 12 or 10 - 12, isn't done at all, instead of stopping at the end. A step of 0 doubles or
    // halves, so 40 becomes 80 or 20.
    const struct
    {
        int m_iStep;
        long m_lFrom;
        int m_iButton;
        long m_lTo;
    } aSteps[] = {
        { 12, 95, R::kButton2, 95 }, { 12, 50, R::kButton2, 62 }, { 12, 10, R::kButton, 10 },
        { 0, 40, R::kButton2, 80 },  { 0, 40, R::kButton, 20 },
    };
    for (const auto& s : aSteps) {
        TRules d;
        d.Add<CDEPDoubleHalveValue>(long(R::kA), long(R::kButton), long(R::kButton2), s.m_iStep, -1L, false);
        d.Set(R::kA, s.m_lFrom);
        d.Set(s.m_iButton, 1);
        CHECK(d.Pos(R::kA) == s.m_lTo);
        CHECK(d.Pos(s.m_iButton) == 0);
    }
}

// A, B and C were saved at 10; a leap in the song has them at 60, 60 and 40
TEST_CASE("Grouped sliders stand where the song's lanes have them, in whatever order a host sends them")
{
    const auto grouped = [](TRules& t) -> CDEPSliderGroup& {
        int iStatus = 1;
        CDEPSliderGroup& group = t.Add<CDEPSliderGroup>(3, &iStatus, false);
        group.LetLanesPart();
        for (int i : { R::kA, R::kB, R::kC }) {
            t.Set(i, 10);
            group.AddControllerWithID(i);
        }
        return group;
    };
    const auto song = [](TRules& t, int i, long p) {
        t.Ctrl(i).SetFaderPosition(p, C::kModeHost, nullptr, -1, kSourceAutomation, false);
    };
    const auto stand = [](TRules& t) { return std::array{ t.Pos(R::kA), t.Pos(R::kB), t.Pos(R::kC) }; };
    // Sorted by ID at first, because next_permutation answers false when it comes round to the
    // sorted order; so all six orders are tried.
    std::array aOrder{ std::pair(int(R::kA), 60L), std::pair(int(R::kB), 60L), std::pair(int(R::kC), 40L) };
    do {
        TRules t;
        CDEPSliderGroup& group = grouped(t);
        for (int iPass = 0; iPass < 2; ++iPass) {
            for (auto [i, p] : aOrder)
                song(t, i, p);
            CHECK(stand(t) == std::array{ 60L, 60L, 40L });
            // C stood 20 below the others, yet the hand brings it to 10 as well: the distances
            // made by the lanes are gone, and those from before, here none, count again.
            group.ForgetLanes();
            t.Set(R::kA, 10); // a hand moves all
            CHECK(stand(t) == std::array{ 10L, 10L, 10L });
        }
    } while (std::ranges::next_permutation(aOrder).found);

    TRules t; // a single lane moves all, also where a host repeats what stands, or somebody has clicked on a fader
    grouped(t);
    t.Set(R::kB, 10);
    for (long p : { 20L, 30L, 40L }) {
        song(t, R::kA, p);
        // C is sent the position that A has just given it. If this made a lane of its own, C would
        // stay behind at the next step.
        song(t, R::kC, t.Pos(R::kC));
        CHECK(stand(t) == std::array{ p, p, p });
    }
}

TEST_CASE("MIDI learn takes the control that moved far enough, and gives up after a while")
{
    TRules t;
    CDEPMIDICtrlLearn& learn = t.Add<CDEPMIDICtrlLearn>();
    for (int i : { R::kSelect, R::kSelect2 })
        learn.RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(&t.Ctrl(i)));
    const auto Learn = [&](int i) {
        t.Ctrl(i).SetValue(CCTRLMIDICtrlSelect::kLearnMIDI, C::kModeHost, nullptr, -1, kSourceUser);
    };
    CHECK(!learn.HandleMidiEvent(0xB0, 7, 10));
    // A control has to move by more than 20 steps: 10 to 31 is enough, 10 to 30 isn't. The second
    // case also needs the first one forgotten, since from its 31 down to 10 would be 21 steps.
    // Both kinds of pressure count as one control, with the value in the second data byte for 0xA0
    // and in the first for 0xD0, here 1 and then 99.
    const struct { char m_aWhat[24]; unsigned char m_aMessages[4][3]; float m_fLearned; } aCases[] = {
        { "21 steps of a control", { { 0xB0, 74, 10 }, { 0xB3, 74, 31 }, { 0xB0, 1, 5 }, { 0x90, 60, 99 } }, 74 },
        { "20 steps are too few",  { { 0xB0, 74, 10 }, { 0xB0, 74, 30 }, { 0xB0, 1, 5 }, { 0xB0, 200, 0 } }, CCTRLMIDICtrlSelect::kLearnMIDI },
        { "pitch bend",            { { 0xE0, 0, 64 }, { 0xE0, 0, 127 }, { 0xB0, 1, 5 }, { 0xB0, 1, 6 } }, CCTRLMIDICtrlSelect::kPitchBend },
        { "not to be chosen",      { { 0xB0, 7, 0 }, { 0xB0, 7, 127 }, { 0xB0, 1, 5 }, { 0xB0, 1, 6 } }, CCTRLMIDICtrlSelect::kLearnMIDI },
        { "pressure",              { { 0xA0, 60, 1 }, { 0xD0, 99, 0 }, { 0xB0, 1, 5 }, { 0xB0, 1, 6 } }, CCTRLMIDICtrlSelect::kAftertouch },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Learn(R::kSelect);
        Learn(R::kSelect2);
        for (const auto& m : c.m_aMessages)
            learn.HandleMidiEvent(m[0], m[1], m[2]);
        CHECK(t.Ctrl(R::kSelect).GetValue() == CCTRLMIDICtrlSelect::kLearnMIDI); // the audio thread assigns nothing
        // HandleMidiEvent has just noted the control. HandleIdle gives it to the selectors that
        // are learning, here both of them.
        learn.HandleIdle();
        for (int i : { R::kSelect, R::kSelect2 })
            CHECK(t.Ctrl(i).GetValue() == c.m_fLearned);
        t.Ctrl(R::kSelect).SetValue(11, C::kModeHost, nullptr, -1, kSourceUser);
        t.Ctrl(R::kSelect2).SetValue(12, C::kModeHost, nullptr, -1, kSourceUser);
    }
    Learn(R::kSelect);
    // Learning is still on after 19 and given up after 21, when the selector takes back the 11 it
    // had before.
    MainLoop::Advance(19.0);
    learn.HandleIdle();
    CHECK(t.Ctrl(R::kSelect).GetValue() == CCTRLMIDICtrlSelect::kLearnMIDI);
    MainLoop::Advance(2.0);
    learn.HandleIdle();
    CHECK(t.Ctrl(R::kSelect).GetValue() == 11);
}

TEST_CASE("Texts composed from values")
{
    TRules t;
    char aText[16];
    CDEPValueString& rule = t.Add<CDEPValueString>();
    // The composed text, Ctrl A (One), needs 12 characters and the closing zero, which fit into
    // the 16.
    rule.RegisterStringServer(&t.Ctrl(R::kMenu), "Ctrl A", " (", ")", aText, sizeof aText);
    rule.RegisterStringUser(&t.Ctrl(R::kC));
    t.Ctrl(R::kC).SetDirty(false);
    t.Set(R::kMenu, 1);
    CHECK(std::string(aText) == "Ctrl A (One)");
    CHECK(t.Ctrl(R::kC).IsDirty());
    rule.EnableStringServer(&t.Ctrl(R::kMenu), false);
    CHECK(std::string(aText) == "Ctrl A");
}
