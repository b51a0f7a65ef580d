/*
 * Keeps parameters that depend on each other in step. The constructors of both rules register
 * their controllers with Watch, and UpdateRequest gets them back by number through Watched, so the
 * order of the Watch calls must be that of the enum in the class. UpdateRequest finds out which
 * controller moved and sets the others from it. OfferMicrophones is no rule but a function that
 * adapts one menu when called.
 */
#include "effects/amps/AmpRules.h"
#include "effects/amps/GuitarRigs.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

// Only "Model" has to exist: mobile hosts lack some of the other parameters
CDEPMacroModel::CDEPMacroModel(CPlugInShell* pShell, const TControls& controls) : CDEPDependency(Need(pShell))
{
    constexpr int kLeadsAndLed = C::kFlagLeads | C::kFlagLed;
    // Called for missing parameters, too, so that the order still fits the enum.
    const auto Add = [&](long lIndex, int iFlags) {
        Watch(pShell->GetController(int(lIndex)), C::kUpdateRules, iFlags);
    };
    Watch(Need(controls.m_lModel), C::kUpdateRules, kLeadsAndLed);
    Add(controls.m_lAmp, kLeadsAndLed);
    Add(controls.m_lCabinet, kLeadsAndLed);
    Add(controls.m_lMicrophone, C::kFlagLed);
    Add(controls.m_lX, C::kFlagLed);
    Add(controls.m_lZ, C::kFlagLed);
}

void CDEPMacroModel::UpdateRequest(long lIndex, long, long, EventSource)
{
    const auto Set = [&](int i, float fValue, long lMode) {
        if (C* p = Watched(i))
            p->SetValue(fValue, lMode, this, lIndex, kSourceLibrary);
    };
    C *pModel = Watched(kModel), *pAmp = Watched(kAmp), *pCabinet = Watched(kCabinet);
    if (!pModel)
        return;
    if (IsWatched(kModel, lIndex)) {
        const TGuitarRig* pRig = FindGuitarRig(std::lround(pModel->GetValue()));
        // An entry that names no rig leaves the other parameters alone.
        if (!pRig)
            return;
        Set(kAmp, float(pRig->m_lAmp), C::kModeHostText);
        Set(kCabinet, float(pRig->m_lCabinet), C::kModeHostText);
        // A negative number means that the rig has no microphone; the chosen one then stays.
        if (pRig->m_lMicrophone >= 0)
            Set(kMicrophone, float(pRig->m_lMicrophone), C::kModeHostText);
        Set(kX, pRig->m_fX, C::kModeHostText);
        Set(kZ, pRig->m_fZ, C::kModeHostText);
    } else if (pAmp && pCabinet) {
        const TGuitarRig* pRig = FindGuitarRig(std::lround(pAmp->GetValue()), std::lround(pCabinet->GetValue()));
        // Entry 0 can be chosen only while no rig has this pair of amplifier and cabinet. It is
        // enabled before the next line selects it.
        static_cast<CCTRLMenu*>(pModel)->EnableValue(0.0f, !pRig, true, true);
        Set(kModel, pRig ? float(pRig->m_lID) : 0.0f, C::kSnap | C::kFilter);
    }
}

CDEPOffIfDefault::CDEPOffIfDefault(CPlugInShell* pShell, long lSwitch, long lWatched) : CDEPDependency(Need(pShell))
{
    C *pSwitch = Need(lSwitch), *pWatched = Need(lWatched);
    Watch(pSwitch, 0, C::kFlagLed);
    Watch(pWatched, C::kUpdateRules, C::kFlagLeads);
}

void CDEPOffIfDefault::UpdateRequest(long lIndex, long, long, EventSource)
{
    C *pSwitch = Watched(kSwitch), *pWatched = Watched(kWatched);
    // Only a change of the watched parameter counts. The comparison is exact, which suits menus
    // with whole numbers.
    if (pSwitch && pWatched && IsWatched(kWatched, lIndex))
        pSwitch->SetValue(pWatched->GetValue() == pWatched->GetPresetValue() ? 0.0f : 1.0f, C::kModeReset, this, lIndex,
                          kSourceLibrary);
}

void OfferMicrophones(CPlugInShell& shell, int iMenu, bool bHasMicrophone, float fLast)
{
    CCTRLMenu& menu = static_cast<CCTRLMenu&>(*shell.GetController(iMenu));
    // With a microphone entries 1 and 2 are enabled, without one only entry 0.
    for (int i = 0; i < 3; ++i)
        menu.EnableValue(float(i), (i != 0) == bHasMicrophone, true, true);
    if ((menu.GetValue() != 0.0f) != bHasMicrophone)
        menu.SetValue(bHasMicrophone ? fLast : 0.0f, C::kModeHostText);
}
}
