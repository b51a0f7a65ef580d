/*
 * Lets selectors pick up a MIDI control while the user moves it. UpdateRequest notices a selector
 * that goes to its learn entry and opens a round; HandleMidiEvent, on the audio thread, then
 * tracks the range of each kind of message and posts the first one that moved far enough in
 * m_uLearned; HandleIdle collects it on the main thread and sets the waiting selectors. Round
 * numbers tie the three together, so that a result or a range from an earlier round isn't used.
 */
#include "params/DEPMIDICtrlLearn.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Clocks.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

static bool LearnPosition(C* pSelector, long& lPosition)
{
    return pSelector && pSelector->MapValueToFaderPos(float(CCTRLMIDICtrlSelect::kLearnMIDI), lPosition);
}

CDEPMIDICtrlLearn::CDEPMIDICtrlLearn(CPlugInShell* pShell)
    : CDEPDependency(Need(pShell)), m_dLastActivity(MonotonicSeconds())
{}

void CDEPMIDICtrlLearn::RegisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector)
{
    long lPosition;
    if (LearnPosition(pSelector, lPosition))
        m_vEntries.push_back({ Watch(pSelector, C::kUpdateRules, C::kFlagLed), -1, false });
}

void CDEPMIDICtrlLearn::UnregisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector)
{
    if (!pSelector)
        return;
    std::erase_if(m_vEntries, [&](TEntry const& entry) {
        if (Watched(entry.m_iWatched) != pSelector)
            return false;
        Unwatch(entry.m_iWatched);
        pSelector->ClrFlag(C::kFlagLed);
        return true;
    });
    FindOutWhetherActive();
}

void CDEPMIDICtrlLearn::FindOutWhetherActive()
{
    m_bActive =
        std::any_of(m_vEntries.begin(), m_vEntries.end(), [](TEntry const& entry) { return entry.m_bLearning; });
}

void CDEPMIDICtrlLearn::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    CDEPDependency::ControllerReplaced(pOld, pNew);
    // Entries must go before the state is worked out again: one left behind in learning would keep
    // m_bActive true, and HandleMidiEvent would go on taking messages.
    std::erase_if(m_vEntries, [&](TEntry const& entry) { return !Watched(entry.m_iWatched); });
    FindOutWhetherActive();
}

void CDEPMIDICtrlLearn::UpdateRequest(long lIndex, long lPosition, long, EventSource)
{
    bool bOurs = false;
    for (TEntry& entry : m_vEntries) {
        long lLearn = -1;
        if (!IsWatched(entry.m_iWatched, lIndex) || !LearnPosition(Watched(entry.m_iWatched), lLearn))
            continue;
        bOurs = true;
        entry.m_bLearning = lPosition == lLearn;
        // Remembers the last position that is no learn entry, to which HandleIdle returns when it
        // gives up.
        if (!static_cast<CCTRLMIDICtrlSelect*>(Watched(entry.m_iWatched))->IsLearnEntry(lPosition))
            entry.m_lBefore = lPosition;
    }
    if (!bOurs)
        return;
    const bool bWasActive = m_bActive;
    // The time is renewed before m_bActive turns true; otherwise HandleIdle could meet an old time
    // and give up at once.
    m_dLastActivity = MonotonicSeconds();
    if (!bWasActive)
        ++m_uRound; // makes the audio thread forget the messages that it has seen
    FindOutWhetherActive();
}

bool CDEPMIDICtrlLearn::HandleMidiEvent(unsigned char uStatus, unsigned char uData1, unsigned char uData2)
{
    constexpr int kMinSpread = 20;
    if (!m_bActive)
        return false;
    int iKind;
    uint8_t uValue = uData2;
    switch (uStatus & 0xF0) {
    case 0xA0: iKind = CCTRLMIDICtrlSelect::kAftertouch; break;
    case 0xB0: iKind = uData1; break;
    case 0xC0:
        iKind = CCTRLMIDICtrlSelect::kProgramChange;
        uValue = uData1;
        break;
    case 0xD0:
        iKind = CCTRLMIDICtrlSelect::kAftertouch;
        uValue = uData1;
        break;
    case 0xE0: iKind = CCTRLMIDICtrlSelect::kPitchBend; break;
    default: return false;
    }
    // iKind indexes m_aSeen, which has 133 entries, while a data byte could be as high as 255.
    if ((uStatus & 0xF0) == 0xB0 && uData1 > 127)
        return false;

    m_dLastActivity = MonotonicSeconds();
    const uint32_t uRound = m_uRound;
    if (uRound != m_uSeenRound) {
        std::fill(std::begin(m_aSeen), std::end(m_aSeen), TSeen{ 255, 0 });
        m_uSeenRound = uRound;
    }
    TSeen& seen = m_aSeen[iKind];
    seen.m_uLowest = std::min(seen.m_uLowest, uValue);
    seen.m_uHighest = std::max(seen.m_uHighest, uValue);
    const uint64_t uBefore = m_uLearned;
    // Starting from 255 and 0, a first value of 40 makes both ends 40; a value of 60 gives a
    // spread of 20, which is not enough, and 61 gives 21. A result of this round that still waits
    // is not overwritten, so the first control wins.
    if (seen.m_uHighest - seen.m_uLowest > kMinSpread && (uBefore >> 32 != uRound || uint32_t(uBefore) == 0))
        m_uLearned = uint64_t(uRound) << 32 | uint32_t(iKind + 1);
    return true;
}

void CDEPMIDICtrlLearn::HandleIdle()
{
    constexpr double kPatience = 20.0; // seconds
    const uint64_t uLearned = m_uLearned.Exchange(0);
    const bool bLearned = uint32_t(uLearned) != 0 && uLearned >> 32 == m_uRound;
    const bool bGivesUp = MonotonicSeconds() - m_dLastActivity > kPatience;
    if (!m_bActive || (!bLearned && !bGivesUp))
        return;
    // Every SetFaderPosition comes back as an UpdateRequest, which ends the learning of its selector
    for (size_t i = 0; i < m_vEntries.size(); ++i) {
        // A copy, because SetFaderPosition leads back to UpdateRequest, which changes this entry.
        const TEntry entry = m_vEntries[i];
        C* pSelector = Watched(entry.m_iWatched);
        if (!entry.m_bLearning || !pSelector)
            continue;
        // Still -1 if the selector has reported no other position since it was registered; giving
        // up then falls back to its preset value.
        long lPosition = entry.m_lBefore;
        // If the menu doesn't offer the learned control, its neighbour would be taken: the selector waits for another
        // one
        if (bLearned ? pSelector->MapValueToFaderPos(float(uint32_t(uLearned) - 1), lPosition) &&
                           pSelector->GetFaderPosEnabled(lPosition)
                     : lPosition >= 0)
            pSelector->SetFaderPosition(lPosition);
        else if (!bLearned)
            pSelector->SetValue(pSelector->GetPresetValue());
    }
}
}
