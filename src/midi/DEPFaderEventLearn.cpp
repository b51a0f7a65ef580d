/*
 * Follows the selectors that can learn a target and carries the exchange with the host.
 * UpdateRequest sees a selector enter or leave its learn entry and tells the host the slot, and
 * HandleInfoDict takes the answer for that slot, names the learned entry and selects it.
 * HandleIdle puts back the earlier choice when nothing has happened for too long. Each entry has
 * its own learning flag, and m_bLearning sums them up, so FindOutWhetherLearning has to run after
 * flags change or entries go.
 */
#include "midi/DEPFaderEventLearn.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Clocks.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

CDEPFaderEventLearn::CDEPFaderEventLearn(CPlugInShell* pShell, bool bMouse)
    : CDEPDependency(Need(pShell)), m_bMouse(bMouse), m_dLastActivity(MonotonicSeconds())
{}

S* CDEPFaderEventLearn::Selector(TEntry const& entry) const { return static_cast<S*>(Watched(entry.m_iWatched)); }

void CDEPFaderEventLearn::RegisterMIDICtrlSelect(S* pSelector, int iSlot)
{
    long lLearn;
    // A selector that has no learn entry can't be mapped here and is left out without notice.
    if (pSelector && pSelector->MapValueToFaderPos(float(S::kLearnParameter), lLearn))
        m_vEntries.push_back(
            { Watch(pSelector, C::kUpdateRules | (m_bMouse ? long(C::kMouseRules) : 0), C::kFlagLed), iSlot });
}

void CDEPFaderEventLearn::UnregisterMIDICtrlSelect(S* pSelector)
{
    if (!pSelector)
        return;
    std::erase_if(m_vEntries, [&](TEntry const& entry) {
        // The comparison comes before Unwatch because Selector finds the selector through the
        // watched index.
        if (Selector(entry) != pSelector)
            return false;
        Unwatch(entry.m_iWatched);
        pSelector->ClrFlag(C::kFlagLed);
        return true;
    });
    // The removed entry may have been the one that was learning. A stale m_bLearning would keep
    // MouseRequest refusing touches when m_bMouse is set.
    FindOutWhetherLearning();
}

int CDEPFaderEventLearn::GetIndexOfRegisteredMIDICtrlSelect(S* pSelector) const
{
    for (TEntry const& entry : m_vEntries)
        if (pSelector && Selector(entry) == pSelector)
            return entry.m_iSlot;
    return -1;
}

void CDEPFaderEventLearn::ControllerReplaced(C* pOld, C* pNew)
{
    CDEPDependency::ControllerReplaced(pOld, pNew);
    // The other methods use Selector(entry) without a null check, so entries left without a
    // selector have to go.
    std::erase_if(m_vEntries, [&](TEntry const& entry) { return !Selector(entry); });
    FindOutWhetherLearning();
}

void CDEPFaderEventLearn::FindOutWhetherLearning()
{
    m_bLearning =
        std::any_of(m_vEntries.begin(), m_vEntries.end(), [](TEntry const& entry) { return entry.m_bLearning; });
}

void CDEPFaderEventLearn::Tell(int iHint, long lValue)
{
    m_pShell->AutomationCallback(-1, TAutoCallbackHint(iHint), lValue, kSourceLibrary);
}

void CDEPFaderEventLearn::UpdateRequest(long lIndex, long lPosition, long, EventSource eSource)
{
    bool bOurs = false;
    for (TEntry& entry : m_vEntries) {
        long lLearn = -1;
        if (!IsWatched(entry.m_iWatched, lIndex) ||
            !Selector(entry)->MapValueToFaderPos(float(S::kLearnParameter), lLearn))
            continue;
        bOurs = true;
        // Exchange yields the state before this change, so the host is told only when learning
        // starts or stops, not when the same position is reported again.
        const bool bLearned = entry.m_bLearning.Exchange(lPosition == lLearn);
        // Keeps the last position that is no learn entry, for HandleIdle to return to.
        if (!Selector(entry)->IsLearnEntry(lPosition))
            entry.m_lBefore = lPosition;
        if (entry.m_bLearning && !bLearned)
            Tell(kLearns, entry.m_iSlot);
        if (!entry.m_bLearning && bLearned && eSource == kSourceLibrary)
            Tell(kLearnsNoMore, entry.m_iSlot);
    }
    // Changes of other controllers must not prolong the wait for an answer.
    if (!bOurs)
        return;
    m_dLastActivity = MonotonicSeconds();
    FindOutWhetherLearning();
}

void CDEPFaderEventLearn::Choose(TEntry const& entry, float fNumber, CDEPDependency* pSender)
{
    // Without a sender the change counts as the library's own, the one source for which
    // UpdateRequest reports kLearnsNoMore.
    Selector(entry)->SetValue(fNumber, C::kModeHost, pSender, -1, pSender ? kSourceRule : kSourceLibrary);
}

// Gives for example "Synth | Cutoff". A name that isn't found becomes empty, but the separator
// stays.
static std::string NameInDict(__KolxDictionary const* pDictionary, char const* pPlugIn, char const* pKnob)
{
    const auto text = [&](char const* pKey) {
        auto const* const p = KolxCast<__KolxString>(pDictionary->Get(pKey));
        return p ? std::string(p->Text()) : std::string();
    };
    return text(pPlugIn) + " | " + text(pKnob);
}

bool CDEPFaderEventLearn::HandleInfoDict(int iSlot, __KolxDictionary const* pDictionary)
{
    const bool bFromSetting = pDictionary && pDictionary->Get("LoadedFromSetting");
    bool bTell = false;
    for (TEntry& entry : m_vEntries) {
        if (entry.m_iSlot != iSlot)
            continue;
        S* const pSelector = Selector(entry);
        if (!pDictionary) {
            pSelector->SetLearnedName("", "");
            pSelector->EnableValue(float(S::kLearned), false);
            Choose(entry, float(S::kOff), nullptr);
        } else if (bFromSetting) { // the host answers with the names, maybe at once
            pSelector->SetLearnedName("Loading from Setting...", "Loading...");
            pSelector->EnableValue(float(S::kLearned), true);
            bTell = true;
        } else {
            pSelector->SetLearnedName(NameInDict(pDictionary, "plugName", "ctrlName").c_str(),
                                      NameInDict(pDictionary, "plugShortName", "ctrlShortName").c_str());
            pSelector->EnableValue(float(S::kLearned), true);
            Tell(kHintDescriptionsChanged, pSelector->GetIndex());
            // The flag is cleared before the entry is chosen, so an UpdateRequest for that change
            // doesn't take it for an abandoned learning. A selector that wasn't learning gets the
            // new name but keeps its position.
            if (entry.m_bLearning.Exchange(false)) {
                Choose(entry, float(S::kLearned), this);
                entry.m_lBefore = pSelector->GetPosition();
            }
        }
    }
    FindOutWhetherLearning();
    // Told after the loop, since an answer that comes at once would otherwise be overwritten by
    // the loading text in entries still to be visited.
    if (bTell)
        Tell(kTargetFromSetting, iSlot);
    return true;
}

void CDEPFaderEventLearn::HandleIdle()
{
    constexpr double kPatience = 20.0; // seconds
    if (!m_bLearning || MonotonicSeconds() - m_dLastActivity <= kPatience)
        return;
    // Every change comes back as an UpdateRequest, which ends the learning of its selector
    for (size_t i = 0; i < m_vEntries.size(); ++i) {
        // A copy, because the UpdateRequest set off below writes to the entry itself.
        const TEntry entry = m_vEntries[i];
        S* const pSelector = Selector(entry);
        if (!entry.m_bLearning)
            continue;
        // -1 means that no position outside the learn entries has been seen yet, so the preset
        // value has to serve.
        if (entry.m_lBefore >= 0)
            pSelector->SetFaderPosition(entry.m_lBefore);
        else
            pSelector->SetValue(pSelector->GetPresetValue());
    }
}
}
