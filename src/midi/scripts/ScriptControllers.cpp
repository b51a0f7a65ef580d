// Parameters that a processor declares, as controllers of its shell
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/MainLoop.h"
#include <cmath>
#include <optional>
#include <thread>

// Builds controllers from the descriptions that a processor gives of its parameters, and carries
// values both ways: CacheValue to the processor, ParameterChangedCallback back from it.
// Controllers and processor are exchanged while a CRebuild keeps other threads from turning
// parameters; m_iTurning is the counter that both sides share. MakeLearnRules must have run before
// controllers are made or removed. Removed controllers wait in m_vRemoved until IdleRules deletes
// them.
inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;
using TInfo = TMidiProcessorParameterInfo;

// Each thread that turns a parameter counts as 1, so taking off kClosed makes the counter negative
// and leaves the number of those still busy. With two of them it goes from 2 to -1048574 and
// reaches -1048576 when both are done. Two CRebuilds must not overlap: the second would wait for a
// value that can't come.
CMidiScriptsBaseShell::CRebuild::CRebuild(CMidiScriptsBaseShell& shell) : m_Shell(shell)
{
    shell.m_iTurning.fetch_sub(kClosed, std::memory_order_acq_rel);
    // This takes no longer than one change of a parameter
    while (shell.m_iTurning.load(std::memory_order_acquire) != -kClosed)
        std::this_thread::yield();
}

// Automation of a parameter that is being replaced is lost, like that of one that is gone. In a bounce, the host is
// told of the new value only after all locks are released: it may wait for the main thread, and the main thread for
// this one.
void CMidiScriptsBaseShell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    // A CRebuild belongs to the main thread, so the two can't collide here. If it were counted, a
    // change made during its own CRebuild would be dropped.
    if (IsMainThread())
        return CMidiPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
    std::optional<CHold> hold;
    // The wait comes before the count goes up; otherwise a CRebuild on the loading thread would
    // wait for this thread while this one waits for it.
    if (IsOffline() && !hold.emplace(this, true))
        return; // another thread has been loading for long
    // The old value tells whether parameters may be turned. The count is taken back below even
    // after a refusal, or the CRebuild would never see the value it waits for.
    if (m_iTurning.fetch_add(1, std::memory_order_acq_rel) >= 0)
        CMidiPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
    m_iTurning.fetch_sub(1, std::memory_order_acq_rel);
}

void CMidiScriptsBaseShell::MakeLearnRules()
{
    // The shell owns the rules through NewDependency; the plain pointers are for calls that only
    // these types have.
    auto pMIDILearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    auto pFaderLearn = std::make_unique<CDEPFaderEventLearn>(this, true);
    m_pMIDILearn = pMIDILearn.get();
    m_pFaderLearn = pFaderLearn.get();
    NewDependency(std::move(pMIDILearn));
    NewDependency(std::move(pFaderLearn));
}

bool CMidiScriptsBaseShell::SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary)
{
    CMidiPlugInShell::SetFaderEventDict(iSlot, pDictionary); // first, because the host may answer to the rule at once
    return !m_pFaderLearn || m_pFaderLearn->HandleInfoDict(iSlot, pDictionary);
}

void CMidiScriptsBaseShell::SetProcessor(std::unique_ptr<CMidiProcessor> pProcessor)
{
    // This destroys a processor that is still there, under the lock. Choose moves the old one out
    // first to avoid that.
    m_pProcessor = std::move(pProcessor);
    // Set for an empty pointer too, since the notes of the old processor need an end in either
    // case.
    m_bNewProcessor = true;
    if (!m_pProcessor)
        return;
    m_pProcessor->m_fSampleRate = GetSampleRate();
    m_pProcessor->SetMIDIOutCallback(MIDIOutCallback, this);
    m_pProcessor->SetParameterChangedCallback(ParameterChangedCallback, this);
    m_pProcessor->AllocateParameterCaches();
}

void CMidiScriptsBaseShell::CacheValue(long lID, float fValue)
{
    // Controller 23 is parameter 3, or parameter 23 if the processor uses controller indices.
    // Lower IDs are the shell's own and are not passed on.
    if (m_pProcessor && lID >= kFirstScriptController)
        m_pProcessor->CacheParameterValue(lID - FirstParameter(), fValue);
}

void CMidiScriptsBaseShell::ParameterChangedCallback(void* pShell, long lParameter, float fValue)
{
    CMidiScriptsBaseShell& shell = *static_cast<CMidiScriptsBaseShell*>(pShell);
    if (lParameter < 0 || lParameter >= shell.GetNumControllers())
        return;
    // A parameter without a controller is ignored, as CreateAndAddController may have found
    // nothing to show. Those that can't be automated carry kFlagTakenOver and are set as if by a
    // rule.
    if (C* const p = shell.GetController(int(lParameter + shell.FirstParameter())))
        p->SetValue(fValue, p->CheckFlag(C::kFlagTakenOver) ? C::kModeRule : C::kModeHost);
}

void CMidiScriptsBaseShell::DeleteDependenciesForScriptControls() { m_vScriptDependencies.clear(); }

void CMidiScriptsBaseShell::RemoveScriptControllers()
{
    // These rules hold plain pointers to controllers, so they go first, as do the targets'
    // registrations below.
    DeleteDependenciesForScriptControls();
    for (auto const& [lID, pTarget] : m_Targets) {
        m_pMIDILearn->UnregisterMIDICtrlSelect(pTarget);
        m_pFaderLearn->UnregisterMIDICtrlSelect(pTarget);
    }
    m_Targets.clear();
    // Slots are numbered anew, so the next processor's first target gets slot 0.
    m_iFaderSlots = 0;
    for (long i = kFirstScriptController; i < GetNumControllers(); ++i)
        if (auto pController = RemoveController(int(i)))
            m_vRemoved.push_back({ std::move(pController), std::move(m_Infos[i]), MainLoop::Now() });
    m_Infos.clear();
}

void CMidiScriptsBaseShell::IdleRules()
{
    // A controller removed at 100.0 is deleted by the first call after 105.0.
    const double dLongAgo = MainLoop::Now() - 5.0;
    std::erase_if(m_vRemoved, [=](auto const& removed) { return removed.m_dRemoved < dLongAgo; });
    m_pMIDILearn->HandleIdle();
    m_pFaderLearn->HandleIdle();
}

// A script may give any range; that of a logarithmic scale must rise and lie above 0
static std::unique_ptr<C> MakeNumber(TInfo const& info, char const* pShortName, CCTRLDelegate* pDelegate)
{
    const long lSteps = std::max(info.m_iSteps, 1);
    if (info.m_iType != TInfo::kLog)
        return std::make_unique<CCTRLLinear>(info.m_sName.c_str(), pShortName, info.m_sUnit.c_str(), info.m_fMin,
                                             info.m_fMax, lSteps, pDelegate, false, "%f", 0);
    // A range of -5 to 0.5 becomes 1 to 10, and 20 to 20 becomes 20 to 200.
    const float fMin = info.m_fMin > 0.0f ? info.m_fMin : 1.0f, fMax = info.m_fMax > fMin ? info.m_fMax : 10.0f * fMin;
    return std::make_unique<CCTRLLog>(info.m_sName.c_str(), pShortName, info.m_sUnit.c_str(), fMin, fMax, lSteps,
                                      pDelegate, false, "r#3.2f", 2);
}

// Each return of false comes before anything is registered or stored, so an ID without a
// controller leaves no trace in m_Targets or m_Infos.
bool CMidiScriptsBaseShell::CreateAndAddController(long lID)
{
    std::unique_ptr<TInfo> pInfo = m_pProcessor->CreateParameterInfo(lID - FirstParameter());
    if (!pInfo || pInfo->m_sName.empty())
        return false;
    TInfo const& info = *pInfo;
    char const* const pName = info.m_sName.c_str();
    char const* const pShortName = info.m_sShortName.empty() ? pName : info.m_sShortName.c_str();
    const bool bAutomatable = info.m_uFlags & TInfo::kAutomatable;
    float fDefault = info.m_fDefault;
    std::unique_ptr<C> pController;
    switch (info.m_iType) {
    case TInfo::kText: pController = std::make_unique<C>(pName, this); break;
    case TInfo::kCheckbox:
        pController = std::make_unique<CCTRLMenuOnOff>(pName, pShortName, this, bAutomatable ? 0 : C::kFlagTakenOver);
        break;
    case TInfo::kMenu: {
        const long lEntries = long(info.m_vValues.size());
        if (lEntries == 0)
            return false;
        auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, info.m_sUnit.c_str(), lEntries, this,
                                                 bAutomatable ? 0 : C::kFlagTakenOver, false);
        // An entry's value is its index. There may be fewer paths than entries; the rest get none.
        for (size_t i = 0; i < info.m_vValues.size(); ++i)
            pMenu->SetSelectionName(int(i), info.m_vValues[i].c_str(), nullptr,
                                    i < info.m_vPaths.size() ? info.m_vPaths[i].c_str() : nullptr, float(i), false);
        pController = std::move(pMenu);
        break;
    }
    case TInfo::kTarget:
        pController =
            std::make_unique<S>(pName, pShortName, false,
                                UseExtendedControlSelection()
                                    ? S::kPlayedGroups | S::kGroupPedals | S::kGroupPitchBend | S::kGroupLearnParameter
                                    : S::kGroupOff | S::kGroupLearnParameter,
                                this, C::kFlagTakenOver, true);
        fDefault = float(S::kOff);
        break;
    case TInfo::kMomentary: {
        char const* const pLabel = info.m_vValues.empty() ? pName : info.m_vValues[0].c_str();
        pController = std::make_unique<CCTRLMenuToggle>(pName, pShortName, this, pLabel, pLabel, C::kFlagTakenOver);
        // The rule takes the value back to 0, which makes the toggle a button; hence one label
        // serves both states.
        m_vScriptDependencies.push_back(std::make_unique<CDEPAutoOff>(this, pController.get(), 0.0f, false));
        break;
    }
    default:
        pController = MakeNumber(info, pShortName, this);
        if (!bAutomatable)
            pController->SetFlag(C::kFlagTakenOver);
        break;
    }
    if (info.m_iType == TInfo::kTarget) {
        auto* const pTarget = static_cast<S*>(pController.get());
        m_Targets[lID] = pTarget;
        m_pMIDILearn->RegisterMIDICtrlSelect(pTarget);
        // The slot is the target's place among the targets in order of creation, and the counter
        // afterwards is what GetFaderEventDictCount reports.
        m_pFaderLearn->RegisterMIDICtrlSelect(pTarget, m_iFaderSlots++);
    }
    if (info.m_uFlags & TInfo::kHidden)
        pController->SetFlag(C::kFlagHidden);
    if (info.m_uFlags & TInfo::kReadOnly)
        pController->SetFlag(C::kFlagTakenOver | C::kFlagFixed);
    if (info.m_uFlags & TInfo::kUnrestricted)
        pController->SetFlag(C::kFlagUnrestricted);
    // The names passed to the controller lie in this description. Moving the pointer leaves them
    // where they are, and m_Infos keeps them alive.
    m_Infos[lID] = std::move(pInfo);
    // Comes last, so that the controller has its flags and registrations before it can be found by
    // its ID.
    AddController(int(lID), fDefault, std::move(pController));
    return true;
}
}
