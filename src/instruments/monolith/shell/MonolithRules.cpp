/*
 * Rules that keep controllers of the shell in step with one another. Each constructor names its
 * controllers with Watch, and UpdateRequest receives the index of one that has changed and adjusts
 * the others, the synth or the visibility of parameters. The enums in the classes number the Watch
 * calls in their order, so Watched and IsWatched find the wrong controller if that order changes.
 */
#include "instruments/monolith/shell/MonolithRules.h"
#include "instruments/monolith/shell/MonolithShell.h"

inline namespace vxdsp {

using C = CCTRLController;
using enum Monolith::EMorphRunMode;

// For controllers that both trigger a rule and are set by it.
static constexpr int kLeadsAndLed = C::kFlagLeads | C::kFlagLed;

CDEPShowCurrentMorph::CDEPShowCurrentMorph(CPlugInShell* pShell, long lTarget, long lRunMode, long lPointClicked)
    : CDEPDependency(Need(pShell))
{
    // The target is merely set by this rule, so it is watched without kUpdateRules.
    Watch(Need(lTarget), 0, C::kFlagLed);
    for (long l : { lRunMode, lPointClicked })
        Watch(Need(l), C::kUpdateRules, C::kFlagLeads);
}

void CDEPShowCurrentMorph::UpdateRequest(long lIndex, long, long, EventSource)
{
    if (!IsWatched(kRunMode, lIndex) && !IsWatched(kPointClicked, lIndex))
        return;
    // While the envelope runs, there is a result only for a point that is being held
    const long lMode = long(Watched(kRunMode)->GetValue());
    // In a mode that belongs to neither group, both flags are false and the display is switched
    // off.
    const bool bPad = lMode == kPadOnly || lMode == kPointSolo, bEnv = lMode >= kEnvOnly && lMode <= kPointSet;
    Watched(kTarget)->SetValue(bPad || (bEnv && Watched(kPointClicked)->GetValue() != 0.0f));
}

// The rule holds a reference to the synth, which must therefore outlive it.
CDEPSelectMorphPoint::CDEPSelectMorphPoint(CPlugInShell* pShell, CMonolith& synth, long lX, long lY)
    : CDEPDependency(Need(pShell)), m_Synth(synth)
{
    for (long l : { lX, lY })
        Watch(Need(l), C::kUpdateRules, 0);
}

void CDEPSelectMorphPoint::UpdateRequest(long, long, long, EventSource eSource)
{
    if (eSource != kSourceAutomation)
        m_Synth.MorphPointAutoSelect();
}

CDEPMorphEnvRunMode::CDEPMorphEnvRunMode(CPlugInShell* pShell, long lRunMode, long lPad, long lEnv, long lPadMode)
    : CDEPDependency(Need(pShell))
{
    for (long l : { lRunMode, lPad, lEnv, lPadMode })
        Watch(Need(l), C::kUpdateRules, kLeadsAndLed);
}

// Works in both directions: a new run mode sets the switches, and a changed switch determines the
// run mode.
void CDEPMorphEnvRunMode::UpdateRequest(long lIndex, long, long, EventSource)
{
    const auto value = [this](int i) { return long(Watched(i)->GetValue()); };
    if (IsWatched(kRunMode, lIndex)) {
        const auto show = [this](int i, long l) { Watched(i)->SetValue(float(l), C::kSnap | C::kFilter); };
        const long lMode = value(kRunMode);
        show(kPad, lMode == kPadOnly || lMode >= kEnvAndPad);
        show(kEnv, lMode >= kEnvOnly);
        // In the other modes the pad mode keeps its value, so that it is there to return to when
        // pad and envelope are both switched on again.
        if (lMode >= kEnvAndPad)
            show(kPadMode, lMode);
    } else if (IsWatched(kPad, lIndex) || IsWatched(kEnv, lIndex) || IsWatched(kPadMode, lIndex)) {
        // Both switches on give the stored pad mode, the envelope alone gives kEnvOnly, and
        // otherwise bPad itself is the mode: 0 for off, or 1, which relies on kPadOnly being 1.
        const bool bPad = value(kPad) > 0, bEnv = value(kEnv) > 0;
        Watched(kRunMode)->SetValue(float(bEnv && bPad ? value(kPadMode)
                                          : bEnv       ? long(kEnvOnly)
                                                       : bPad));
    }
}

CDEPEnvCompare::CDEPEnvCompare(CPlugInShell* pShell, long lDataMode, long lCompare, char* pText, unsigned long uSize)
    : CDEPDependency(Need(pShell)), m_pText(pText), m_uSize(uSize)
{
    Watch(Need(lDataMode), C::kUpdateRules, kLeadsAndLed);
    Watch(Need(lCompare), C::kFilterRules | C::kUpdateRules, kLeadsAndLed);
    // Must follow the calls of Watch, since Watched looks up what they registered. The positions
    // found here are compared with fader positions later, because a position need not equal its
    // value.
    Watched(kDataMode)->MapValueToFaderPos(float(CMonolith::kEdited), m_lEdited);
    Watched(kDataMode)->MapValueToFaderPos(float(CMonolith::kOrigAgain), m_lOriginal);
}

// A position of the data mode is enabled if its data can be chosen, so the comparison needs both
// positions enabled.
bool CDEPEnvCompare::BothExist() const
{
    C const& data = *Watched(kDataMode);
    return data.GetFaderPosEnabled(m_lEdited) && data.GetFaderPosEnabled(m_lOriginal);
}

// Forces the switch to off as long as there is nothing to compare.
long CDEPEnvCompare::FilterRequest(long, long lPosition, long) { return BothExist() ? lPosition : 0; }

void CDEPEnvCompare::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    C *const pData = Watched(kDataMode), *const pCompare = Watched(kCompare);
    if (IsWatched(kDataMode, lIndex)) {
        const bool bCompares = lPosition == m_lEdited || lPosition == m_lOriginal;
        // While comparing, the text is that of the original, whichever version plays, because the
        // switch being on already stands for the edited one. In other modes it names the current
        // data.
        pData->MapFaderPosToString(m_pText, m_uSize, bCompares ? m_lOriginal : lPosition);
        bCompares ? pCompare->ClrFlag(C::kFlagDisabled) : pCompare->SetFlag(C::kFlagDisabled);
        // Text and flag are changed before this, so that whoever reads the description in response
        // gets the new state.
        m_pShell->AutomationCallback(pCompare->GetIndex(), kHintDescriptionsChanged, -1, kSourceLibrary);
        m_pShell->ParameterMenuItemsChanged(pCompare->GetIndex(), nullptr, false);
        pCompare->SetFaderPosition(lPosition == m_lEdited, C::kModeHostText, this, lIndex, eSource, false);
    } else if (IsWatched(kCompare, lIndex) && BothExist()) {
        // On selects the edited version and off the original.
        pData->SetFaderPosition(lPosition != 0 ? m_lEdited : m_lOriginal, lMode, this, lIndex, eSource, false);
    }
}

using S = CMonolithShell;

CDEPHideStringParameterScalingSelectively::CDEPHideStringParameterScalingSelectively(CPlugInShell* pShell)
    : CDEPDependency(Need(pShell))
{
    Watch(Need(S::kScaling), C::kUpdateRules, 0);
}

void CDEPHideStringParameterScalingSelectively::UpdateRequest(long lIndex, long lPosition, long, EventSource)
{
    if (!IsWatched(0, lIndex))
        return;
    enum { kKeyScale = 1, kRelease };
    // Relies on the parameters from kResolutionLow to kMediaLossHigh having consecutive indices.
    // Position 1 shows these, position 2 the two for the release, and any other position hides
    // both groups.
    for (long l = S::kResolutionLow; l <= S::kMediaLossHigh; ++l)
        m_pShell->SetControllerHidden(l, lPosition != kKeyScale);
    for (long l : { S::kInnerLossRelease, S::kMediaLossRelease })
        m_pShell->SetControllerHidden(l, lPosition != kRelease);
    // Sent once after both loops, when the visibility is final.
    m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}
}
