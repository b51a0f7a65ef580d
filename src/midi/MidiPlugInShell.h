#pragma once
#include "framework/MidiEventQueue.h"
#include "framework/PlugInShell.h"
#include "midi/HeldNotes.h"
#include <array>
#include <map>

inline namespace vxdsp {

// Base of the MIDI effects: events come in, and the events that ProcessMidi makes of them go to the host when their
// time has come. An effect may also turn knobs of other plug-ins, with fader events: the host tells which ones in a
// dictionary for each slot.
class CMidiPlugInShell : public CPlugInShell
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    static constexpr int kMaxFaderSlots = 1000; // as many as a script may have targets

    CMidiPlugInShell(char const* pName, char const* pShortName, char const* pMenuName, long lSubID)
        : CPlugInShell(pName, pShortName, pMenuName, lSubID)
    {}

    // Takes the events of the block out of the first queue and puts its own into the second one. Their times may lie
    // after the block.
    virtual void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) {}
    virtual int GetFaderEventDictCount() const { return 0; } // slots

    tIOConfig const* const* GetIOConfigList() const override;
    long MidiEvent(TEvent* pEvent) override { return m_In.In(*pEvent, false); }
    bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) override;
    __KolxDictionary const* GetFaderEventDict(int iSlot) override;
    long OnSetBypass() override { return 0; } // nothing fades
    long OnClrBypass() override { return 0; }
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override
    {
        m_In.Reset();
        m_Out.Reset();
    }

protected:
    bool IsProcessing() { return !GetBypass(); }
    void EndWhatSounds() // all notes that have gone out, with the next block; events on their way are dropped
    {
        m_Out.Reset();
        m_bEndSounding.Exchange(true);
    }
    // The audio thread: turns an event into a fader event, except for its value; false: the slot has no target
    bool GetFaderEventPrototype(int iSlot, TEvent* pEvent) const;
    bool HasSameFaderTarget(int a, int b) const { return m_auPrototypes[a] == m_auPrototypes[b]; }
    void LoadValues(CStoredSetting const& setting); // what is missing there gets its default
    // Settings hold a record for each slot that has a target. With bSameSize, zeros at the end make up for the others.
    void AddFaderEventDicts(CStoredSetting& setting, bool bSameSize = false);
    void LoadFaderEventDicts(CStoredSetting const& setting);

    long m_lNextPosition = 0; // the audio thread's: end of the last block, where the host goes on unless it jumps

private:
    CMidiEventQueue m_In{ 256 }, m_Out{ 256 };
    CHeldNotes<> m_Sounding; // notes that have gone out and not ended
    TShared<bool> m_bEndSounding{ false };
    std::map<int, KolxRef<__KolxDictionary const>> m_FaderDicts;  // the main thread's
    std::array<TShared<uint32_t>, kMaxFaderSlots> m_auPrototypes; // status << 16 | target; 0: none
};

// The number under a key; iElse if there is none
int32_t NumberInDict(__KolxDictionary const* pDictionary, char const* pKey, int32_t iElse);
}
