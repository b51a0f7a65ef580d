#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Flags of a hidden mix that sets the dry and the wet level, for hosts that know no other parameter
inline constexpr int kHiddenMix =
    CCTRLController::kFlagAccessible | CCTRLController::kFlagTakenOver | CCTRLController::kFlagHidden;

// Common base of reverbs that are used in a channel or on a bus
class CReverbBaseShell : public CPlugInShell
{
public:
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // as every tail does

protected:
    using CPlugInShell::CPlugInShell;

    // Dry and wet follow the mix, but not the other way round
    void FollowMix(int iMix, int iDry, int iWet)
    {
        const float fMix = CtrlValue(iMix);
        GetController(iWet)->SetValue(fMix, CCTRLController::kModeRule);
        GetController(iDry)->SetValue(100.0f - fMix, CCTRLController::kModeRule);
    }
};
}
