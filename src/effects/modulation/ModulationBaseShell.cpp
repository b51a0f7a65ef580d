/*
 * Gives the modulation effects a common start: plug-in information, the mix setting for use on a
 * bus, and the two parameters that control how the channels' phases are spread. AddPhaseParameters
 * depends on the number of output channels, so it can be called once that is known.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/DEPRandomize.h"
#include "params/CTRLMenu.h"

inline namespace vxdsp {

using C = CCTRLController;

CModulationBaseShell::CModulationBaseShell(char const* pName, char const* pShortName, EPlugInID eID, int iMix,
                                           long lSubID)
    : CPlugInShell(pName, pShortName, nullptr, lSubID), m_iMix(iMix)
{
    SetPluginInfo(eID, kHasEditor, s_pModulationPath, nullptr);
}

long CModulationBaseShell::SetControlsForBusUsage()
{
    // Index 0 stands for no mix parameter; nothing is changed then, and the result is 0.
    if (m_iMix == 0)
        return 0;
    GetController(m_iMix)->SetValue(100.0f);
    return 1;
}

void CModulationBaseShell::AddPhaseParameters(int iMode, int iSeed)
{
    static constexpr int kHidden = C::kFlagHidden | C::kFlagTakenOver;
    static constexpr TParamEntry kModes[] = { { "Circular", 0 }, { "Left<>Right", 2 }, { "Front<>Rear", 3 },
                                              { "Random", 1 },   { "-", 1000 },        { "New Random", -1 } };
    // Positions in kModes, not the values there: "New Random" is at position 5 and has the value
    // -1.
    enum { kRandom = 3, kSeparator, kNewRandom };
    const bool bSurround = NumOutputChannels() > 2;
    const TParamRow aRows[] = {
        { iMode,
          EParamKind::Menu,
          "Phase Mode",
          "Phase Mode",
          "",
          0,
          0,
          0,
          0,
          "%f",
          { .flags = bSurround ? int(C::kFlagTakenOver) : kHidden, .sharedMenu = kModes } },
        { iSeed, EParamKind::Linear, "Random Seed", "Seed", "", 0, 10000, 10000, 0, "%.0f", { .flags = kHidden } },
    };
    AddControllers(aRows);
    static_cast<CCTRLMenu*>(GetController(iMode))->EnableSelection(kSeparator, false, false);
    // Up to two channels get the same controllers, but hidden and without the rule that ties the
    // seed to the menu.
    if (bSurround) {
        auto pRule = std::make_unique<CDEPRandomize>(this, iMode, kNewRandom, kRandom, -1);
        pRule->RegisterControl(GetController(iSeed));
        NewDependency(std::move(pRule));
    }
}
}
