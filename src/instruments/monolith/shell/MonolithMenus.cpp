// The menus in which modulation finds its targets and what controls its amount
#include "instruments/monolith/shell/MonolithShell.h"
#include "params/CTRLMenu.h"

namespace {
// clang-format off
struct TTarget
{
    char const *m_pName, *m_pShortName;
    float m_fValue;
    char const* m_pLongerName = nullptr; // where there is room for it
};
} // namespace
static constexpr TTarget kTargets[] = {
    { "Pitch", "Pitch", 1 }, { "String Stiffness", "Stiffness", 2 }, { "String InnerLoss", "InnerLoss", 3 }, { "String MediaLoss", "MediaLoss", 4 },
    { "Object1 Position", "Obj1 Pos", 5 }, { "Object1 Strength", "Obj1 Stren", 6 }, { "Object1 Timbre", "Obj1 Tmbr", 7 },
    { "Object1 Variation", "Obj1 Vari", 8 }, { "Object2 Position", "Obj2 Pos", 10 }, { "Object2 Strength", "Obj2 Stren", 11 },
    { "Object2 Timbre", "Obj2 Tmbr", 12 }, { "Object2 Variation", "Obj2 Vari", 13 }, { "Object3 Position", "Obj3 Pos", 15 },
    { "Object3 Strength", "Obj3 Stren", 16 }, { "Object3 Timbre", "Obj3 Tmbr", 17 }, { "Object3 Variation", "Obj3 Vari", 18 },
    { "PickupA Position", "PickA Pos", 25 }, { "PickupB Position", "PickB Pos", 26 }, { "Pickup Pos A+B", "A+B Pos", 28, "PkA+B Pos" },
    { "Pickup Pos A-B", "A-B Pos", 27, "PkA-B Pos" }, { "PickupA Pan", "PickA Pan", 29 }, { "PickupB Pan", "PickB Pan", 30 },
    { "Pickup Pan A+B", "A+B Pan", 32, "PkA+B Pan" }, { "Pickup Pan A-B", "A-B Pan", 31, "PkA-B Pan" },
    { "WaveShape InScale", "WS InScle", 33 }, { "WaveShape Vari", "WS Vari", 34 }, { "Filter Cutoff", "Cutoff", 35 }, { "Filter Resonance", "Reso", 36, "Resonance" }
};
static constexpr TTarget kDiversityTargets[] = { // surround only
    { "PickupA Diversity", "PickA Div", 37 }, { "PickupB Diversity", "PickB Div", 38 }, { "Pickup Diversity", "PkA+B Div", 39 }
};
// clang-format on

std::unique_ptr<CCTRLController> CMonolithShell::CreateModulationTargetMenu(char const* pName, char const* pShortName,
                                                                            bool bShort)
{
    const long lTargets = long(std::size(kTargets)), lDiversity = long(std::size(kDiversityTargets)),
               lEntries = lTargets + lDiversity + !m_bMultiChannelOut;
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", lEntries, this, 0, false);
    int i = 0;
    const auto add = [&](TTarget const& target) {
        pMenu->SetSelectionName(i++, target.m_pName,
                                target.m_pLongerName && !bShort ? target.m_pLongerName : target.m_pShortName, nullptr,
                                target.m_fValue, false);
    };
    if (m_bMultiChannelOut) {
        constexpr long kBeforeWaveShaper = long(std::size(kTargets)) - 4;
        for (long l = 0; l < kBeforeWaveShaper; ++l)
            add(kTargets[l]);
        for (TTarget const& target : kDiversityTargets)
            add(target);
        for (long l = kBeforeWaveShaper; l < lTargets; ++l)
            add(kTargets[l]);
    } else { // behind the menu's end, for settings that use them
        for (TTarget const& target : kTargets)
            add(target);
        add({ "", "", -1 });
        for (TTarget const& target : kDiversityTargets)
            add(target);
        for (long l = lTargets; l < lEntries; ++l)
            pMenu->EnableSelection(int(l), false, false);
    }
    return pMenu;
}

// Controllers A and B are shown with what they are assigned to
std::unique_ptr<CCTRLController> CMonolithShell::CreateModulationViaMenu(char const* pName, char const* pShortName)
{
    const TParamEntry aVias[] = {
        { "Off", 0 }, { "Velocity Concave", 5, "VelCcv" }, { "Velocity", 1, "Velo" },
        { "Velocity Convex", 4, "VelCvx" }, { "KeyScale", 6, "KeyScl" },
        { m_aacControllerNames[0], 2, "CtrlA" }, { m_aacControllerNames[1], 3, "CtrlB" }
    };
    return MakeController({ 0, EParamKind::Menu, pName, pShortName, "", 0, 0, 0, 0, "%f", { .sharedMenu = aVias } },
                          this);
}

void CMonolithShell::AddModulationMenus()
{
    struct TMenu
    {
        char const *m_pName, *m_pShortName;
        std::initializer_list<int> m_Indices;
    };
    // clang-format off
    static constexpr TMenu kTargetMenus[] = {
        { "Target 1", "Tgt1", { kLfo1Target1, kLfo2Target1, kEnv1Target1, kEnv2Target1 } }, { "Target 2", "Tgt2", { kLfo1Target2, kLfo2Target2, kEnv1Target2, kEnv2Target2 } }
    };
    static constexpr TMenu kShortTargetMenus[] = {
        { "Target 1", "Tgt1", { kVeloTarget1, kJitter1Target1, kJitter2Target1, kCtrlATarget1, kCtrlBTarget1 } }, { "Target 2", "Tgt2", { kVeloTarget2, kJitter1Target2, kJitter2Target2, kCtrlATarget2, kCtrlBTarget2 } },
        { "NoteOnRnd 1 Target", "Rnd1 Tgt", { 211 } }, { "NoteOnRnd 2 Target", "Rnd2 Tgt", { 214 } }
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
            m_vViaMenus.push_back(i);
        }
}
