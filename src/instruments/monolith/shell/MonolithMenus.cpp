// Menus of modulation targets, and of sources that control the amount of modulation
#include "instruments/monolith/shell/MonolithShell.h"
#include "params/CTRLMenu.h"

// Builds the menus for the modulation parameters and registers them with the shell.
// AddModulationMenus goes through tables that pair a menu's names with parameter indices, and
// creates a separate controller for each index. The target menus are filled from two static
// tables, whose order in the menu depends on m_bMultiChannelOut; the via menus take two of their
// entries from the current names of controllers A and B.
inline namespace vxdsp {

using namespace Monolith;

namespace {
// clang-format off
struct TTarget
{
    char const *m_pName, *m_pShortName;
    // The value goes into the menu together with the name, so a target keeps its value although
    // its position differs between surround and other outputs.
    float m_fValue;
    // Null if the short name serves in both kinds of menu.
    char const* m_pLongerName = nullptr; // where there is room for it
};
} // namespace
// The order is that of the menu. The last four entries, for the wave shaper and the filter, must
// stay last and stay four, because CreateModulationTargetMenu inserts the surround targets in
// front of them by counting from the end.
static constexpr TTarget kTargets[] = {
    { "Pitch", "Pitch", kToPitch }, { "String Stiffness", "Stiffness", kToStiffness }, { "String InnerLoss", "InnerLoss", kToInnerLoss }, { "String MediaLoss", "MediaLoss", kToMediaLoss },
    { "Object1 Position", "Obj1 Pos", kToObject1Position }, { "Object1 Strength", "Obj1 Stren", kToObject1Strength }, { "Object1 Timbre", "Obj1 Tmbr", kToObject1Timbre },
    { "Object1 Variation", "Obj1 Vari", kToObject1Variation }, { "Object2 Position", "Obj2 Pos", kToObject2Position }, { "Object2 Strength", "Obj2 Stren", kToObject2Strength },
    { "Object2 Timbre", "Obj2 Tmbr", kToObject2Timbre }, { "Object2 Variation", "Obj2 Vari", kToObject2Variation }, { "Object3 Position", "Obj3 Pos", kToObject3Position },
    { "Object3 Strength", "Obj3 Stren", kToObject3Strength }, { "Object3 Timbre", "Obj3 Tmbr", kToObject3Timbre }, { "Object3 Variation", "Obj3 Vari", kToObject3Variation },
    { "PickupA Position", "PickA Pos", kToPickupAPosition }, { "PickupB Position", "PickB Pos", kToPickupBPosition }, { "Pickup Pos A+B", "A+B Pos", kToBothPositions, "PkA+B Pos" },
    { "Pickup Pos A-B", "A-B Pos", kToPositionDifference, "PkA-B Pos" }, { "PickupA Pan", "PickA Pan", kToPickupAPan }, { "PickupB Pan", "PickB Pan", kToPickupBPan },
    { "Pickup Pan A+B", "A+B Pan", kToBothPans, "PkA+B Pan" }, { "Pickup Pan A-B", "A-B Pan", kToPanDifference, "PkA-B Pan" },
    { "WaveShape InScale", "WS InScle", kToWaveShapeInScale }, { "WaveShape Vari", "WS Vari", kToWaveShapeVariation }, { "Filter Cutoff", "Cutoff", kToFilterCutoff }, { "Filter Resonance", "Reso", kToFilterResonance, "Resonance" }
};
static constexpr TTarget kDiversityTargets[] = { // surround only
    { "PickupA Diversity", "PickA Div", kToPickupADiversity }, { "PickupB Diversity", "PickB Div", kToPickupBDiversity }, { "Pickup Diversity", "PkA+B Div", kToBothDiversities }
};
// clang-format on

std::unique_ptr<CCTRLController> CMonolithShell::CreateModulationTargetMenu(char const* pName, char const* pShortName,
                                                                            bool bShort)
{
    // The negated flag adds 1 for the blank entry that separates the disabled targets: 28 + 3 = 31
    // entries with surround, 32 without.
    const long lTargets = long(std::size(kTargets)), lDiversity = long(std::size(kDiversityTargets)),
               lEntries = lTargets + lDiversity + !m_bMultiChannelOut;
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", lEntries, this, 0, false);
    int i = 0;
    // Appends at the next position, so the order of the calls is the order of the menu. "Pickup
    // Pos A+B", for example, is abbreviated to "PkA+B Pos" in a normal menu and to "A+B Pos" in a
    // short one, while "Pitch" has one abbreviation for both.
    const auto add = [&](TTarget const& target) {
        pMenu->SetSelectionName(i++, target.m_pName,
                                target.m_pLongerName && !bShort ? target.m_pLongerName : target.m_pShortName, nullptr,
                                target.m_fValue, false);
    };
    if (m_bMultiChannelOut) {
        // 28 - 4 = 24, so positions 0 to 23 hold the targets up to the pickups' pans, 24 to 26 the
        // diversities, and 27 to 30 the wave shaper and the filter.
        constexpr long kBeforeWaveShaper = long(std::size(kTargets)) - 4;
        for (long l = 0; l < kBeforeWaveShaper; ++l)
            add(kTargets[l]);
        for (TTarget const& target : kDiversityTargets)
            add(target);
        for (long l = kBeforeWaveShaper; l < lTargets; ++l)
            add(kTargets[l]);
    } else { // disabled at the end of the menu, for settings that use them
        for (TTarget const& target : kTargets)
            add(target);
        // The blank separator takes position 28, and its value of -1 stands for no target.
        add({ "", "", -1 });
        for (TTarget const& target : kDiversityTargets)
            add(target);
        // Starts at the separator, so positions 28 to 31 are disabled. The entries must have been
        // added before this, as it addresses them by position.
        for (long l = lTargets; l < lEntries; ++l)
            pMenu->EnableSelection(int(l), false, false);
    }
    return pMenu;
}

// Controllers A and B are shown with what they are assigned to
std::unique_ptr<CCTRLController> CMonolithShell::CreateModulationViaMenu(char const* pName, char const* pShortName)
{
    // The names of A and B are read when the menu is made, so m_aacControllerNames must be filled
    // before AddModulationMenus runs. The third member of an entry is its abbreviation; "Off" does
    // without one.
    const TParamEntry aVias[] = {
        { "Off", kFromNone }, { "Velocity Concave", kFromConcaveVelocity, "VelCcv" },
        { "Velocity", kFromVelocity, "Velo" }, { "Velocity Convex", kFromConvexVelocity, "VelCvx" },
        { "KeyScale", kFromKeyScale, "KeyScl" }, { m_aacControllerNames[0], kFromCtrlA, "CtrlA" },
        { m_aacControllerNames[1], kFromCtrlB, "CtrlB" }
    };
    return MakeController({ 0, EParamKind::Menu, pName, pShortName, "", 0, 0, 0, 0, "%f", { .sharedMenu = aVias } },
                          this);
}

// A menu's names may repeat, since "Target 1" exists for both LFOs and both envelopes; the index
// tells the parameters apart. Each controller is handed over to AddController, which needs one of
// its own for every index.
void CMonolithShell::AddModulationMenus()
{
    struct TMenu
    {
        char const *m_pName, *m_pShortName;
        // The lists can be kept in a member because the tables are static: the array behind an
        // initializer_list lives as long as the object that it initialises.
        std::initializer_list<int> m_Indices;
    };
    // clang-format off
    static constexpr TMenu kTargetMenus[] = {
        { "Target 1", "Tgt1", { kLfo1Target1, kLfo2Target1, kEnv1Target1, kEnv2Target1 } }, { "Target 2", "Tgt2", { kLfo1Target2, kLfo2Target2, kEnv1Target2, kEnv2Target2 } }
    };
    // These menus pass true for bShort and therefore never show the longer abbreviations.
    static constexpr TMenu kShortTargetMenus[] = {
        { "Target 1", "Tgt1", { kVeloTarget1, kJitter1Target1, kJitter2Target1, kCtrlATarget1, kCtrlBTarget1 } }, { "Target 2", "Tgt2", { kVeloTarget2, kJitter1Target2, kJitter2Target2, kCtrlATarget2, kCtrlBTarget2 } },
        { "NoteOnRnd 1 Target", "Rnd1 Tgt", { kRandom1Target } }, { "NoteOnRnd 2 Target", "Rnd2 Tgt", { kRandom2Target } }
    };
    static constexpr TMenu kViaMenus[] = {
        { "Via 1", "Via1", { kLfo1Via1, kLfo2Via1, kEnv1Via1, kEnv2Via1 } }, { "Via 2", "Via2", { kLfo1Via2, kLfo2Via2, kEnv1Via2, kEnv2Via2 } },
        { "Rate Mod Src", "RSrc", { kLfo1RateModSource, kLfo2RateModSource } }, { "Vari Mod Src", "VSrc", { kEnv1VariModSource, kEnv2VariModSource } }, { "Depth Mod Src", "DMSrc", { kMorphEnvDepthModSource } }
    };
    // clang-format on
    for (TMenu const& menu : kTargetMenus)
        for (int i : menu.m_Indices)
            AddController(i, 1.0f, CreateModulationTargetMenu(menu.m_pName, menu.m_pShortName, false));
    for (TMenu const& menu : kShortTargetMenus)
        for (int i : menu.m_Indices)
            AddController(i, 1.0f, CreateModulationTargetMenu(menu.m_pName, menu.m_pShortName, true));
    for (TMenu const& menu : kViaMenus)
        for (int i : menu.m_Indices) {
            AddController(i, 0.0f, CreateModulationViaMenu(menu.m_pName, menu.m_pShortName));
            // Collects the menus that contain the names of controllers A and B. Target menus have
            // no such entries and are left out.
            m_vViaMenus.push_back(i);
        }
}
}
