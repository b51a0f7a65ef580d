#pragma once
#include "params/DEPDependency.h"
#include "platform/MidiEvent.h"
#include "platform/Shared.h"
#include <cstdint>

inline namespace vxdsp {

class CCTRLMIDICtrlSelect;

// MIDI learn: a selector set to its learn entry takes the first control that the user moves over a wide enough range.
class CDEPMIDICtrlLearn : public CDEPDependency
{
public:
    explicit CDEPMIDICtrlLearn(CPlugInShell* pShell);

    void RegisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector);
    void UnregisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector);

    // Audio thread, for every channel message. True: learning has taken the message; HandleIdle assigns what was
    // learned.
    bool HandleMidiEvent(unsigned char uStatus, unsigned char uData1, unsigned char uData2);
    bool HandleMidiEvent(CMidiEvent<ZeroExtension> const& event)
    {
        return HandleMidiEvent(uint8_t(event.Kind() | event.Channel()), uint8_t(event.GetData1()),
                               uint8_t(event.GetData2()));
    }
    void HandleIdle(); // main thread; also gives up after 20 s without a message

    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;

private:
    struct TEntry
    {
        int m_iWatched;
        TShared<long> m_lBefore;
        TShared<bool> m_bLearning;
    };
    void FindOutWhetherActive();

    std::vector<TEntry> m_vEntries;
    TShared<bool> m_bActive{ false };
    TShared<double> m_dLastActivity; // seconds
    TShared<uint32_t> m_uRound{ 0 }; // changes whenever learning begins

    // The lowest and highest value seen for each kind of message, by the kind's number in the selectors. Audio thread
    // only.
    static constexpr int kKinds = 133;
    struct TSeen
    {
        uint8_t m_uLowest, m_uHighest;
    };
    TSeen m_aSeen[kKinds];
    uint32_t m_uSeenRound = 0;
    TShared<uint64_t> m_uLearned{ 0 }; // the round, and the kind + 1 (0: none)
};
}
