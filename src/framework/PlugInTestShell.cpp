// A plug-in without sound that shows a host switches, sliders and menus, and a curve
#include "framework/PlugInShell.h"
#include <cmath>
#include <numbers>

inline namespace vxdsp {

namespace {
// The first nine rows of kParams spell their ids as plain numbers. A name inserted or moved here
// shifts the constants but not those rows, so CtrlValue(kRate) would then read another row.
enum EPlugInTestParam : int {
    kOnOffMenu = 1, kRate, kIntensity, kTest3, kTest4, kType, kMenu2, kMenu3, kMenuOptions, kMenuActions,
    kMenuCheck, kModTarget1, kModTarget2, kOptions, kActions, kSync, kBypassFilters, kNumParams
};
} // namespace

static constexpr TParamEntry kTypes[] = { { "Sine", 0.0f, "Sine" }, { "Triangle", 1.0f, "Triangle" } };
// Position and value part here: the fourth entry has the value 0.3, not 3. The two GroupA entries
// do not stand next to each other either.
static constexpr TParamEntry kTestMenu02[] = {
    { "Selection1 AD", 0.0f, "s1AD", "GroupA" }, { "Selection1 B", 1.0f }, { "Selection1 A", 2.0f },
    { "Selection1 AC", 0.3f, "s1AC", "GroupA" }, { "", 4.0f }, { "hidden", 5.0f }
};
static constexpr TParamEntry kTestMenu03[] = {
    { "Selection2 A", 0.0f }, { "Selection2 B", 0.1f, "s2B", "GroupA" }, { "Selection2 C", 0.2f, "s2C", "GroupA" },
    { "Selection2 D", 0.3f, "s2D", "GroupB" }, { "Selection2 E", 0.4f, "s2E", "GroupB" },
    { "Selection2 F", 0.5f, "s2F", "GroupB/GroupBB" }, { "Selection2 G", 0.6f, "s2G", "GroupB/GroupBB" }
};
static constexpr TParamEntry kTestMenuOptions[] = { { "Option A", 0.1f, "oA", "Options" },
                                                    { "Option B", 0.1f, "oB", "Options" },
                                                    { "Option C", 0.2f, "oC", "Options" } };
static constexpr TParamEntry kTestMenuActions[] = { { "Action A", 0.1f, "aA", "Actions" },
                                                    { "Action B", 0.1f, "aB", "Actions" },
                                                    { "Action C", 0.2f, "aC", "Actions" } };
static constexpr TParamEntry kModulationTarget12[] = {
    { "OSC Mix", 0.0f, "OSC Mix", "" }, { "OSC1: Pitch", 1.0f, "OSC1: Pitch", "" }, { "OSC1: Fine", 2.0f, "OSC1: Fine", "" },
    { "OSC2: Pitch", 3.0f, "OSC2: Pitch", "" }, { "OSC2: Fine", 4.0f, "OSC2: Fine", "" },
    { "Filter: Freq", 5.0f, "Flt: Freq", "" }, { "Filter: Reso", 6.0f, "Flt: Reso", "" },
    { "Filter: Drive", 7.0f, "Flt: Drive", "" }
};
// The same eight targets as in kModulationTarget12, at the same values 0 to 7, plus Mix at 8.
// Pitch and Fine occur twice, so a name alone does not identify a target.
static constexpr TParamEntry kModulationTarget13[] = {
    { "OSC Mix", 0.0f, "OSC Mix", "" }, { "Pitch", 1.0f, "OSC1: Pitch", "OSC1" }, { "Fine", 2.0f, "OSC1: Fine", "OSC1" },
    { "Pitch", 3.0f, "OSC2: Pitch", "OSC2" }, { "Fine", 4.0f, "OSC2: Fine", "OSC2" }, { "Freq", 5.0f, "Flt: Freq", "Filter" },
    { "Reso", 6.0f, "Flt: Reso", "Filter" }, { "Drive", 7.0f, "Flt: Drive", "Filter" },
    { "Mix", 8.0f, "Flt: Mix", "Filter/Special" }
};
static constexpr TParamEntry kOptionMenu[] = {
    { "Order: 24 dB", 0.0f, "24dB", "Options" }, { "Order: 12 dB", 1.0f, "12dB", "Options" },
    { "Order: 6 dB", 2.0f, "6dB", "Options" }
};
static constexpr TParamEntry kActionMenu[] = { { "Reset To Default", 0.1f, "Reset", "Actions" },
                                               { "Save Configuration", 0.1f, "Act B", "Actions" } };

// Only the Linear rows carry limits, such as 0 to 10 for Rate; Menu rows take their choices from
// sharedMenu. Rows 12 and 13 share both names, so the id and the menu tell them apart.
static constexpr TParamRow kParams[] = {
    {  1,             EParamKind::OnOff,  "OnOffMenu_01", "OnOff_01", "", 0.0f, 0.0f, 0, 0.0f },
    {  2,             EParamKind::Linear, "Rate", "Rate", "%", 0.0f, 10.0f, 100, 2.0f },
    {  3,             EParamKind::Linear, "Intensity", "Intens", "%", 0.0f, 1.0f, 100, 50.0f },
    {  4,             EParamKind::Linear, "Test3", "Test3", "%", 0.0f, 100.0f, 100, 60.0f },
    {  5,             EParamKind::Linear, "Test4", "Test4", "%", 0.0f, 100.0f, 100, 50.0f },
    {  6,             EParamKind::Menu,   "Type", "Type,", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kTypes } },
    {  7,             EParamKind::Menu,   "TestMenu02", "Menu02", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kTestMenu02 } },
    {  8,             EParamKind::Menu,   "TestMenu03", "Menu03", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kTestMenu03 } },
    {  9,             EParamKind::Menu,   "TestMenuOptions", "MenuOpt", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kTestMenuOptions } },
    { kMenuActions,   EParamKind::Menu,   "TestMenuActions", "MenuAct", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kTestMenuActions } },
    { kMenuCheck,     EParamKind::OnOff,  "TestMenuCheck", "MenuCheck", "", 0.0f, 0.0f, 0, 0.0f },
    { kModTarget1,    EParamKind::Menu,   "ModulationTarget", "ModTarget", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kModulationTarget12 } },
    { kModTarget2,    EParamKind::Menu,   "ModulationTarget", "ModTarget", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kModulationTarget13 } },
    { kOptions,       EParamKind::Menu,   "OptionMenu", "OptMenu", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kOptionMenu } },
    { kActions,       EParamKind::Menu,   "ActionMenu", "ActionMenu", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kActionMenu } },
    { kSync,          EParamKind::OnOff,  "Sync", "Sync,", "", 0.0f, 0.0f, 0, 0.0f },
    { kBypassFilters, EParamKind::OnOff,  "Bypass Filters", "BypassFlt", "", 0.0f, 0.0f, 0, 0.0f },
};

namespace {
// No signal passes through this class. Rate, Intensity and Type shape the curve that Graph()
// computes when the property kGraph is fetched; the other fourteen controllers have no effect
// here.
class CPlugInTestShell final : public CPlugInShell
{
public:
    CPlugInTestShell() : CPlugInShell("PlugInTest", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(32766), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for testing hosts: menus and parameters";
    }

    long OnSetup() override
    {
        AddControllers(kParams);
        // Has to follow AddControllers(), because the defaults come with the rows added there.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Touches no buffer, so the outputs keep what they held. GetPeculiarities() reports this, and
    // the two must change together.
    void OnExecute(TProcessInfo*) override {}
    // It has no engine
    unsigned GetPeculiarities() const override { return kLeavesOutputs; }
    void OnReset() override {}
    // This is 18 for 17 rows, because the ids start at 1.
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }

    // Ids other than kGraph go on to the base class, which keeps its own properties reachable.
    // OnGetProperty() must test for the same id, so that what is described here can also be
    // fetched.
    void const* GetPropertyInfo(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kGraph ? VXPlugInUserDataCpp_PropertyInfo(true, true)
                                                          : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kGraph ? Graph() : CPlugInShell::OnGetProperty(pID);
    }

private:
    // Properties of PlugInTest: a graph, "x" and "y" with as many floats each; never announced
    static constexpr long kGraph = 1000;

    // Computes the curve anew on each call from the present controller values. Each step adds one
    // float to both arrays, which keeps them equally long.
    void const* Graph() const
    {
        const float fRate = CtrlValue(kRate), fIntensity = CtrlValue(kIntensity);
        std::vector<float> vX, vY;
        // Position 1 is Triangle in kTypes; Sine, at 0, takes the other branch.
        if (CtrlGetFaderPosIntern(kType) == 1) {
            // x is i / (2 * fRate): a rate of 2 gives four points at 0, 0.25, 0.5 and 0.75. The
            // count is cut to a whole number, so below a rate of 0.5 the loop does not run. Both
            // arrays then stay empty, and a rate of 0 is never divided by.
            for (long i = 0; i < long(2.0f * fRate); ++i) {
                vX.push_back(float(i) * (1.0f / fRate) * 0.5f);
                vY.push_back(fIntensity);
            }
        } else {
            // The number of points does not depend on the rate, and x ends at 0.99.
            for (int i = 0; i < 100; ++i) {
                vX.push_back(float(i) * 0.01f);
                vY.push_back(fIntensity * std::sin(float(2.0 * std::numbers::pi * double(fRate) * i)));
            }
        }
        __KolxDictionary* pGraph = __KolxDictionary::CreateMutable();
        // The length is in bytes, 4 per float: 100 points make 400.
        pGraph->Put("x", __KolxData::Create(vX.data(), long(4 * vX.size())));
        pGraph->Put("y", __KolxData::Create(vY.data(), long(4 * vY.size())));
        return KolxLend(pGraph);
    }
};
} // namespace
}

// The class has internal linkage, so other files create it through this function.
CPlugInShell* NewInstanceCPlugInTestShell() { return new CPlugInTestShell; }
