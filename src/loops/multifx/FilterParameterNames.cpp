#include "loops/multifx/FilterKnobs.h"
#include "loops/multifx/ZestBriskFXBaseShell.h"
#include "params/CTRLMenu.h"

inline namespace vxdsp {

using C = CCTRLController;
using CNames = CZestBriskFXBaseShell::CDEPFilterParameterName;

CNames::CDEPFilterParameterName(CZestBriskFXBaseShell* pShell, long lType, long lSwitch, long lCutoff, long lResonance,
                                long lDrive, std::vector<long> const& vMenus)
    : CDEPDependency(Need(pShell)), m_Shell(*pShell)
{
    std::vector<C*> vpOthers = { Need(lSwitch), Need(lCutoff), Need(lResonance), lDrive < 0 ? nullptr : Need(lDrive) };
    for (long lMenu : vMenus)
        vpOthers.push_back(Need(lMenu));
    C* const pType = Need(lType);
    Watch(pType, C::kUpdateRules, C::kFlagLeads);
    for (C* p : vpOthers)
        m_iLast = Watch(p, p == vpOthers[2] ? long(C::kUpdateRules) : 0L, 0);
    vpOthers[1]->m_pStringMapper = std::make_unique<CFilterKnobDisplay>(vpOthers[1], pType, true);
    vpOthers[2]->m_pStringMapper = std::make_unique<CFilterKnobDisplay>(vpOthers[2], pType, false);
}

// A resonance that nobody has turned rests at 0. For bipolar types 0 is the negative end, at which a comb howls, so
// if the user chooses such a type by hand, the resonance moves to the middle. Automation that chooses the type was made
// for 0, unless the user has just chosen the same type by hand: then it may be a recording of that.
void CNames::RestResonance(long lType, bool bBipolar, EventSource eSource)
{
    C* const pKnob = Watched(kResonance);
    const uint64_t uType = uint64_t(1) << lType;
    const bool bInMiddle = m_bInMiddle, bByHand = eSource == kSourceUser;
    if (!pKnob || (!bInMiddle && pKnob->GetPosition() > 0))
        return;
    if (bByHand && bBipolar)
        m_uTried = m_uTried | uType;
    if (const bool b = bBipolar && (m_uTried & uType); b != bInMiddle) {
        m_bInMiddle = b;
        pKnob->SetFaderPosition(b ? pKnob->GetMaxPosition() / 2 : 0, C::kModeHost, this, Watched(kType)->GetIndex(),
                                bByHand ? kSourceLibrary : eSource, false); // which hosts record
    }
}

void CNames::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (IsWatched(kResonance, lIndex) || C::IsLoading(lMode)) {
        m_bInMiddle = false;
        m_uTried = 0;
    }
    if (!IsWatched(kType, lIndex))
        return;
    const TFilterKnobs knobs = FilterKnobs(long(Watched(kType)->GetValue()));
    if (!C::IsLoading(lMode))
        RestResonance(lPosition, knobs.m_bBipolar, eSource);
    const bool bOn = Watched(kSwitch) && Watched(kSwitch)->GetValue() > 0.0f;
    for (int k = 0; k < 3; ++k) {
        C* const pKnob = Watched(kCutoff + k);
        if (!pKnob)
            continue;
        const TFilterKnob& knob = knobs.m_aKnobs[k];
        pKnob->m_pName = knob.m_pName;
        knob.m_bUsed ? pKnob->ClrFlag(C::kFlagHidden) : pKnob->SetFlag(C::kFlagHidden);
        if (k == 1)
            knobs.m_bBipolar ? pKnob->SetFlag(C::kFlagSymmetric) : pKnob->ClrFlag(C::kFlagSymmetric);
        const long lKnob = pKnob->GetIndex();
        m_pShell->BroadcastParameterInfoChange(lKnob, nullptr, false);
        m_pShell->BroadcastParameterValueChange(lKnob, nullptr, false);

        for (int i = kFirstMenu; i <= m_iLast; ++i) {
            auto* const pMenu = static_cast<CCTRLMenu*>(Watched(i));
            for (long p = 0; pMenu && p <= pMenu->GetMaxPosition(); ++p)
                if (float f = 0.0f; pMenu->MapFaderPosToValue(p, f) && f == float(lKnob)) {
                    pMenu->SetSelectionName(int(p), knob.m_pTarget, knob.m_pShortTarget, nullptr, f, true);
                    pMenu->EnableSelection(int(p), bOn && knob.m_bUsed, true);
                }
        }
    }
    m_Shell.NameAxes(); // the pad's axes may be named after these knobs
    m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}
}
