/*
 * Checks how a control's position is carried to target parameters through mappings, from the
 * arithmetic of one curve up to a whole row of slots worked inside a plug-in. The helper functions
 * build the dictionaries that mappings are read from, and a small shell supplies the parameters
 * and logs the key and on/off pairs it is told. The later tests move one parameter at a time, then
 * compare the positions of targets and amounts, and mostly that log, with expected values.
 */
#include "Recorder.h"
#include "framework/Archiver.h"
#include "framework/TestHost.h"
#include "params/MultiMappingSelector.h"
#include "params/ScaleControllers.h"
#include "platform/PropertyLists.h"
#include <doctest/doctest.h>

using C = CCTRLController;

// Targets, the parameters that show a slot's amount, and what plays them
class CPadShell : public CPlugInShell
{
public:
    // Numbering starts at 1, which leaves 0 free: the tests pass 0 to a rule for a role that no
    // parameter plays.
    enum { kTarget = 1, kTarget2, kAmount, kAmount2, kPad, kSelect, kLock, kReset, kMotion, kAxis, kPlay, kNumParams };
    explicit CPadShell(long lPadPositions = 10)
        : CPlugInShell("Pad", nullptr, nullptr, 0), m_lPadPositions(lPadPositions)
    {}
    long OnSetup() override
    {
        for (int i = 1; i < kNumParams; ++i) {
            // Targets have positions 0 to 100, amounts, pad and axis 0 to m_lPadPositions, and the
            // remaining ones are switches with 0 and 1. With the default of 10, pad position 6 is
            // 0.6 and puts a full-range target at 60.
            const long lMax = i <= kTarget2 ? 100 : i <= kPad || i == kAxis ? m_lPadPositions : 1;
            AddController(i, 0.0f, new CCTRLLinear("a", "a", "", 0, 1, lMax, this, false, "%.2f", 0));
        }
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo*) override {}
    void OnReset() override {}
    // Counts the unused index 0 too, so the highest valid index is kNumParams - 1.
    long GetNumControllers() const override { return kNumParams; }
    void SetValueForKey(void const* pKey, void const* pValue) override
    {
        // Appends one entry per call, so both the order and the number of calls matter to a test:
        // key 1 switched on and then off reads "1+ 1- ".
        m_sTold += std::to_string(IntFromKolxNumber(pKey)) + (KolxBoolIsTrue(pValue) ? "+ " : "- ");
    }
    std::string m_sTold;
    long m_lPadPositions;
};
using P = CPadShell;

// Builds the dictionary for one target. It has a main range and one alternative with the ends
// swapped, and both get the same curve.
static KolxRef<__KolxDictionary> Mapping(char const* pName, int iParameter, float fMin, float fMax,
                                         std::vector<std::pair<float, float>> vGraph = {})
{
    const auto MakeSet = [&](float fFrom, float fTo) {
        KolxRef<__KolxDictionary> p = KolxAdopt(__KolxDictionary::CreateMutable());
        p->Put("Min", KolxNumberWithFloat(fFrom));
        p->Put("Max", KolxNumberWithFloat(fTo));
        // Without points the key is left out altogether, which is the straight-line case.
        if (!vGraph.empty()) {
            __KolxArray* pGraph = __KolxArray::CreateMutable();
            for (const auto& [x, y] : vGraph) {
                KolxRef<__KolxDictionary> pPoint = KolxAdopt(__KolxDictionary::CreateMutable());
                pPoint->Put("X", KolxNumberWithFloat(x));
                pPoint->Put("Y", KolxNumberWithFloat(y));
                pGraph->Append(pPoint.Get());
            }
            p->Put("ScalingGraph", pGraph);
        }
        return p;
    };
    KolxRef<__KolxDictionary> p = MakeSet(fMin, fMax);
    p->Put("Name", KolxStringCreate(pName));
    // The index is written as text and counts from 0, while controllers count from 1: 4 finds the
    // controller stored under 5, and 0 means kTarget.
    p->Put("ParameterIndex", KolxStringCreate(std::to_string(iParameter)));
    __KolxArray* pAlternatives = __KolxArray::CreateMutable();
    pAlternatives->Append(MakeSet(fMax, fMin).Get()); // the other way round
    p->Put("Alternatives", pAlternatives);
    return p;
}

static CMultiMapping Multi(std::initializer_list<KolxRef<__KolxDictionary>> mappings)
{
    const KolxRef<__KolxArray> pArray = KolxAdopt(__KolxArray::CreateMutable());
    for (const auto& p : mappings)
        pArray->Append(p.Get());
    const KolxRef<__KolxString> pName = KolxAdopt(KolxStringCreate("Row"));
    return CMultiMapping(pArray.Get(), pName.Get());
}

TEST_CASE("A mapping follows its curve and range")
{
    CRecorder recorder;
    CCTRLLinear target("Target", "Target", "", 0, 100, 100, &recorder, false, "%.0f", 0);
    CMapping::TControllers controllers{ { 5, &target } };
    // The position is the curve's result scaled into the range, times 100. Straight: 0.1 + 0.5 *
    // 0.8 = 0.5, so 50. Halves: 0.025 gives 2.5, which becomes 3. The step has two points at x =
    // 0.5, yet just before it the result is already 50, so it acts as a very steep ramp and not as
    // a jump. Set 1 runs from 0.9 down to 0.2, so x = 0 gives 90, and set -1 ends up at the same
    // one.
    const struct { char m_aWhat[32]; float m_fMin, m_fMax; std::vector<std::pair<float, float>> m_vGraph; int m_iSet; float x; long m_lPosition; } aCases[] = {
        { "straight",                 0.1f, 0.9f, {}, 0, 0.5f, 50 },
        { "the middle half",          0.25f, 0.75f, {}, 0, 1.0f, 75 },
        { "halves go up",             0.0f, 1.0f, {}, 0, 0.025f, 3 },
        { "halfway up a step",        0.0f, 1.0f, { { 0, 0 }, { 0.5f, 0 }, { 0.5f, 1 }, { 1, 1 } }, 0, 0.49995f, 50 },
        { "alternative",              0.2f, 0.9f, {}, 1, 0.0f, 90 },
        { "no such one takes the last", 0.2f, 0.9f, {}, -1, 0.0f, 90 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CMapping mapping(Mapping("a", 4, c.m_fMin, c.m_fMax, c.m_vGraph).Get());
        // Until a controller has been found there is no scale to map onto, and the answer is 0 for
        // every x.
        CHECK(mapping.MapValueToFaderPosition(c.x) == 0);
        CHECK(mapping.SetController(controllers));
        mapping.SetMappingIdx(c.m_iSet);
        CHECK(mapping.MapValueToFaderPosition(c.x) == c.m_lPosition);
    }
    CMapping mapping(Mapping("a", 4, 0, 1).Get());
    mapping.SetController(controllers);
    // The maximum is in the target's own units. Setting it also moves the target there, and it
    // becomes the new top of the range: the driver at 100 of 200 is one half, shown as 32.
    mapping.SetMaximum(64.0f);
    CHECK(target.GetPosition() == 64);
    CCTRLLinear driver("Driver", "Driver", "", 0, 1, 200, &recorder, false, "%.2f", 0);
    driver.m_pStringMapper = std::make_unique<CMappingStringFormatter>(&driver, mapping);
    CHECK(Text(driver, 100) == "32");
}

TEST_CASE("The state of a row: selectors share it, and stored rows of any length and condition are read")
{
    CTestPlugIn plugIn(new CPadShell);
    CSharedMultiMapping row({ Multi({ Mapping("a", 0, 0, 1) }), Multi({ Mapping("b", 1, 0, 1) }) },
                            { plugIn->GetController(P::kAmount), plugIn->GetController(P::kAmount2) });
    // Each selector is gone at the end of its pass, but the row lives on, so what is set through
    // it must survive both the end of one selector and the making of the next.
    for (int i = 0; i < 2; ++i) { // the second one finds the state that the first one made
        CDEPMultiMappingSelector selector(&*plugIn, P::kPad, 0, 0, 0, 0, 0, row, 0);
        row.SetMotionEnableForIndex(1, true);
    }
    row.Lock(0);
    row.SetPreviousPositionForIndex(0, 0.5f);
    // The row has slots 0 and 1 only. An index past the end reads as locked and without motion.
    CHECK((row.IsLocked(2) && !row.IndexIsMotionEnabled(2)));

    CArchiver archiver(7);
    row.StoreInArchiver(archiver);
    std::vector<char> vData;
    archiver.CreateData(vData);
    // The length is given because the text contains zero bytes, and a string made from the bare
    // literal would end at the first of them.
    const std::string sExpected("\1\0\0\0\2\0\0\0\1\0\0\0\x3F\0\0\x38\x93\x45\0\0\0\x80\xBF\1\0\x38\x93\x45", 28);
    // The first five bytes belong to the archiver and are skipped. Read puts five zero bytes in
    // their place, so offsets into sExpected count from the row's own data.
    CHECK(std::string(vData.begin() + 5, vData.end()) == sExpected);

    // Takes a copy, so the caller's string keeps its offsets. Slot 0 is cleared and unlocked and
    // the motion of slot 1 switched off first, so that a flag or position in the answer can only
    // come from the data.
    const auto Read = [&](std::string sState) {
        sState.insert(0, 5, '\0');
        row.DeActivateIndex(0);
        row.Unlock(0);
        row.SetMotionEnableForIndex(1, false);
        CUnArchiver reader(sState.data(), sState.size());
        row.InitWithUnArchiver(reader);
        return std::to_string(row.IsLocked(0)) + " " + std::to_string(row.PreviousPositionForIndex(0)) + " " +
               std::to_string(row.IndexIsMotionEnabled(1));
    };
    CHECK(Read(sExpected) == "1 0.500000 1");
    // The changes to s add up: the huge count is still there when the bad number is read. That
    // number leaves the position at -1, but the motion flag stored after it is still read.
    std::string s = sExpected;
    s[4] = '\x7F';
    s[7] = '\x7F'; // two thousand million slots
    CHECK(Read(s) == "1 0.500000 1");
    s[11] = s[12] = '\xFF'; // not a number
    CHECK(Read(s) == "1 -1.000000 1");
    s[0] = 2;
    CHECK(Read(s) == "0 -1.000000 0"); // another version
}

TEST_CASE("A control, its amount and its targets")
{
    CTestPlugIn plugIn(new CPadShell);
    CMultiMapping mapping = Multi({ Mapping("a", 0, 0, 1), Mapping("b", 1, 0.5f, 1) });
    auto pRule = std::make_unique<CDEPMultiMapping>(&*plugIn, P::kPad, P::kAmount, mapping, P::kPlay);
    // The rule has to be set up before the next line, which moves it into the plug-in and leaves
    // pRule empty.
    pRule->SetEmitterProperty(1000);
    plugIn->NewDependency(std::move(pRule));
    const auto Pos = [&](int i) { return plugIn->GetController(i)->GetPosition(); };
    plugIn->CtrlSetFaderPosition(P::kPad, 4, C::kModeHost, kSourceUser);
    // Pad 4 of 10 is 0.4. The first target gets 40, the second 0.5 + 0.4 * 0.5 = 0.7, so 70.
    CHECK((Pos(P::kTarget) == 40 && Pos(P::kTarget2) == 70 && Pos(P::kAmount) == 4));
    CHECK(Text(*plugIn->GetController(P::kAmount), 4) == "0.40"); // as the first target shows it
    plugIn->CtrlSetFaderPosition(P::kPlay, 1, C::kModeHost, kSourceUser);
    plugIn->CtrlSetFaderPosition(P::kPlay, 0, C::kModeHost, kSourceUser);
    // Releasing play drops the target to 0 but leaves the amount where the pad put it.
    CHECK((Pos(P::kTarget) == 0 && Pos(P::kAmount) == 4));
    CHECK(static_cast<CPadShell&>(*plugIn).m_sTold == "1000+ 1000+ 1000- ");
    plugIn->CtrlSetFaderPosition(P::kPad, 0, C::kModeHost, kSourceUser); // then somebody else may use the targets
    plugIn->CtrlSetFaderPosition(P::kTarget, 30, C::kModeHost, kSourceUser);
    // With the pad at 0, pressing play leaves the position set by hand alone, but releasing it
    // still clears the target.
    for (const long lPlays : { 1, 0 }) {
        plugIn->CtrlSetFaderPosition(P::kPlay, lPlays, C::kModeHost, kSourceUser);
        CHECK(Pos(P::kTarget) == (lPlays ? 30 : 0));
    }
    plugIn.m_Host.TakeReports();
    plugIn->GetController(P::kPad)->ChangeMouseState(true, nullptr, -1);
    // The mouse is on the pad, parameter 5, but the report is for the amount, parameter 3.
    CHECK(plugIn.m_Host.TakeReports() == "3:0 ");
}

TEST_CASE("A control and its amount stand at the same position")
{
    CTestPlugIn plugIn(new CPadShell(100));
    CMultiMapping mapping = Multi({ Mapping("a", 0, 0, 1) });
    plugIn->NewDependency(std::make_unique<CDEPMultiMapping>(&*plugIn, P::kPad, P::kAmount, mapping, 0));
    long lOff = -1;
    // Goes through every position, since a rounding error between position and value may show at a
    // few of them only. lOff keeps the last one that differs, or -1.
    for (long p = 0; p <= 100; ++p) {
        plugIn->CtrlSetFaderPosition(P::kPad, p, C::kModeHost, kSourceUser);
        lOff = plugIn->GetController(P::kAmount)->GetPosition() == p ? lOff : p;
    }
    CHECK(lOff == -1);
}

TEST_CASE("Pad selectors: what a slot does in both modes")
{
    // One move and what must hold after it: the parameter and its new position, then the positions
    // of the first target and its amount, then what the shell was told.
    struct TStep
    {
        int m_iWhat;
        long m_lTo;
        long m_lTarget, m_lAmount;
        char m_aTold[16];
    };
    // The steps of a case build on each other. After a lock, pad 6 and then 3 leaves the target at
    // 60, and unlocking lets it fall to 30. Reset acts on release, not on press. Play raises the
    // target to 100 but not the amount. With an axis, motion takes over from the pad, and a slot
    // in motion keeps following after another is selected, whereas without an axis the selection
    // ends it.
    const struct { char m_aWhat[40]; bool m_bXY; std::vector<TStep> m_vSteps; } aCases[] = {
        { "follows the pad", false, { { P::kPad, 6, 60, 6, "1+ " }, { P::kPad, 0, 0, 0, "1- " } } },
        { "a locked slot only rises", false,
          { { P::kLock, 1, 0, 0, "1- " }, { P::kPad, 6, 60, 6, "1+ " }, { P::kPad, 3, 60, 6, "1+ " }, { P::kLock, 0, 30, 3, "1+ " } } },
        { "motion holds it at full amount", false, { { P::kMotion, 1, 100, 10, "1+ 2+ " }, { P::kPad, 6, 100, 10, "" }, { P::kMotion, 0, 0, 0, "1- 2- " } } },
        { "another slot ends the motion", false, { { P::kMotion, 1, 100, 10, "1+ 2+ " }, { P::kSelect, 1, 0, 0, "1- 1- 2- 1- " } } },
        { "another slot ends the touch", false, { { P::kPad, 6, 60, 6, "1+ " }, { P::kSelect, 1, 0, 0, "1- " }, { P::kPad, 0, 0, 0, "1- " } } },
        { "unless it is locked", false, { { P::kLock, 1, 0, 0, "1- " }, { P::kPad, 6, 60, 6, "1+ " }, { P::kSelect, 1, 60, 6, "1- " } } },
        { "reset", false, { { P::kPad, 6, 60, 6, "1+ " }, { P::kReset, 1, 60, 6, "" }, { P::kReset, 0, 0, 0, "1- 2- " } } },
        { "play holds at full amount", false, { { P::kPad, 6, 60, 6, "1+ " }, { P::kPlay, 1, 100, 6, "1+ " }, { P::kPlay, 0, 0, 6, "1- " } } },
        { "motion follows its axis", true, { { P::kPad, 6, 60, 6, "" }, { P::kAxis, 2, 60, 6, "" }, { P::kMotion, 1, 20, 2, "" }, { P::kAxis, 9, 90, 9, "" }, { P::kPad, 1, 90, 9, "" } } },
        { "a latched slot that isn't selected", true,
          { { P::kLock, 0, 0, 0, "" }, { P::kMotion, 1, 0, 0, "" }, { P::kSelect, 1, 0, 0, "1- " }, { P::kAxis, 7, 70, 7, "" } } },
    };
    for (const auto& c : aCases) {
        // Each case gets a new plug-in and a new row, so no lock or motion is carried over from
        // the case before.
        CTestPlugIn plugIn(new CPadShell);
        CSharedMultiMapping row({ Multi({ Mapping("a", 0, 0, 1) }), Multi({ Mapping("b", 1, 0, 1) }) },
                                { plugIn->GetController(P::kAmount), plugIn->GetController(P::kAmount2) });
        auto pSelector =
            std::make_unique<CDEPMultiMappingSelector>(&*plugIn, P::kPad, P::kSelect, P::kLock, P::kReset, P::kMotion,
                                                       c.m_bXY ? P::kAxis : 0, row, c.m_bXY ? 0 : P::kPlay);
        pSelector->SetEmitterProperty(1);
        pSelector->SetMotionProperty(2);
        plugIn->NewDependency(std::move(pSelector));
        for (const TStep& s : c.m_vSteps) {
            CAPTURE(c.m_aWhat);
            CAPTURE(&s - c.m_vSteps.data());
            // Emptied before each step, so that the log holds only what this step caused.
            static_cast<CPadShell&>(*plugIn).m_sTold.clear();
            plugIn->GetController(s.m_iWhat)->SetFaderPosition(s.m_lTo, C::kModeHostText, nullptr, -1, kSourceUser,
                                                               false);
            CHECK(plugIn->GetController(P::kTarget)->GetPosition() == s.m_lTarget);
            CHECK(plugIn->GetController(P::kAmount)->GetPosition() == s.m_lAmount);
            CHECK(static_cast<CPadShell&>(*plugIn).m_sTold == s.m_aTold);
        }
    }
}
