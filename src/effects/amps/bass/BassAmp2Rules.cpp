/*
 * Keeps "Model" and the parts of the rig in step in both directions. A change of kModel writes a
 * row of kRigs to the parts, or turns the mix and the page to the direct box. A change of a part
 * goes through FindRig and only alters what "Model" shows. UpdateRequest handles both and tells
 * them apart by lIndex.
 */
#include "effects/amps/bass/BassAmp2Rules.h"
#include "effects/amps/bass/BassAmp2Params.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace BassAmp2;

using C = CCTRLController;

static constexpr struct TBassRig
{
    long m_lID, m_lAmp, m_lSpeaker, m_lMicrophone;
    float m_fX, m_fZ;
    bool m_bEQ;
} kRigs[] = { { 1, 1, 0, 3, 0.4f, 0.4f, true }, { 2, 3, 4, 4, 0.25f, 1.0f, false }, { 3, 5, 5, 1, 0.0f, 1.0f, false } };
static constexpr long kDirectBox = 4;

CDEPMacroModelBass::CDEPMacroModelBass(CPlugInShell* pShell, bool bFull) : CDEPDependency(Need(pShell)), m_bFull(bFull)
{
    // Without cabinets the parts get kFlagFixed, but kModel and kPage don't.
    const int iLocked = bFull ? 0 : C::kFlagFixed;
    for (int i : { kModel, kAmp, kSpeaker })
        Watch(Need(i), C::kUpdateRules, C::kFlagLeads | C::kFlagLed | (i == kModel ? 0 : iLocked));
    for (int i : { kEQ, kMicrophone, kPositionX, kPositionZ, kMix })
        Watch(Need(i), C::kUpdateRules, C::kFlagLed | iLocked);
    Watch(Need(kPage), C::kUpdateRules, C::kFlagLed);
}

// The rig that the parameters make up, or 0. Neither the microphone's place nor the equaliser counts.
long CDEPMacroModelBass::FindRig() const
{
    const auto Value = [this](int i) { return std::lround(m_pShell->CtrlValue(i)); };
    // Off page 0 only the full direct sound counts: a mix of 100 gives 4, a mix of 60 gives 0.
    if (Value(kPage) != 0)
        return Value(kMix) == 100 ? kDirectBox : 0;
    const auto p = std::ranges::find_if(kRigs, [&](const TBassRig& rig) {
        // With cabinets, amplifier 3, speaker 4, microphone 4 and a mix of 0 give rig 2. kChannel
        // isn't compared, so an amplifier's second channel still belongs to the rig.
        return rig.m_lAmp == Value(kAmp) && (m_bFull ? rig.m_lSpeaker : long(kPowerAmpOut)) == Value(kSpeaker) &&
               rig.m_lMicrophone == Value(kMicrophone) && Value(kMix) == 0;
    });
    return p == std::end(kRigs) ? 0 : p->m_lID;
}

void CDEPMacroModelBass::UpdateRequest(long lIndex, long, long lMode, EventSource)
{
    const auto Set = [&](int i, float fValue) {
        m_pShell->GetController(i)->SetValue(fValue, C::kModeHostText, this, lIndex, kSourceLibrary);
    };
    C* const pModel = m_pShell->GetController(kModel);
    if (lIndex != kModel) {
        const long lRig = FindRig();
        static_cast<CCTRLMenu*>(pModel)->EnableValue(0.0f, lRig == 0, true, true);
        pModel->SetValue(float(lRig), C::kSnap | C::kFilter, this, lIndex, kSourceLibrary);
        return;
    }
    if (C::IsLoading(lMode) && m_bFull) // a setting holds the parts themselves
        return;
    const long lModel = std::lround(pModel->GetValue());
    const auto p = std::ranges::find(kRigs, lModel, &TBassRig::m_lID);
    // The direct box has no row in kRigs: it leaves the amplifier's parts alone and changes only
    // mix and page. Entry 0 changes nothing.
    if (p != std::end(kRigs)) {
        Set(kAmp, float(p->m_lAmp));
        Set(kEQ, p->m_bEQ && m_bFull);
        Set(kSpeaker, float(m_bFull ? p->m_lSpeaker : long(kPowerAmpOut)));
        Set(kMicrophone, float(p->m_lMicrophone));
        Set(kPositionX, p->m_fX);
        Set(kPositionZ, p->m_fZ);
    } else if (lModel != kDirectBox)
        return;
    static_cast<CCTRLMenu*>(pModel)->EnableValue(0.0f, false, true, true); // only enabled while the parts match no rig
    Set(kMix, lModel == kDirectBox ? 100.0f : 0.0f);
    Set(kPage, lModel == kDirectBox);
}
}
