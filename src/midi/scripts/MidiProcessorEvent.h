#pragma once
#include "platform/MidiEvent.h"
#include <string>

inline namespace vxdsp {

// One event as MIDI processors see it. The status of an event that comes in is its kind alone (the low four bits are
// 0); that of an event that goes out may be a whole status byte.
struct CMidiProcessorEvent
{
    static constexpr uint8_t kFader = 0x50; // turns a parameter, of this or another plug-in

    CMidiProcessorEvent() = default;
    explicit CMidiProcessorEvent(double dBeat) : m_dOriginBeat(dBeat) {}

    uint8_t m_uStatus = 0, m_uChannel = 0; // channels count from 1
    uint8_t m_uData1 = 0, m_uData2 = 0;
    long m_lTime = 0;                         // sample position
    uint8_t m_uArticulation = 0, m_uPort = 0; // ports count from 1
    bool m_bRealtime = false;
    double m_dBeat = 0.0; // beats count from 1; 0: not known
    bool m_bValid = false;
    float m_fTargetValue = 0.0f; // of a fader event, 0 to 1
    int m_iTarget = 0;           // the script's parameter that says what this event turns
    float m_fDetune = 0.0f;      // cents
    double m_dOriginBeat = 0.0;  // the beat at which it came in: if it is sent for this very beat, it leaves at once
    // An event of a kind for which scripts have no class: it leaves unchanged
    CMidiEvent<ZeroExtension> const* m_pOriginal = nullptr;

    // Each sets the kind, and copies the rest from pSource if there is one
    void MakeNoteOn(CMidiProcessorEvent const* pSource = nullptr) { Make(0x90, 60, 100, pSource); }
    void MakeNoteOff(CMidiProcessorEvent const* pSource = nullptr) { Make(0x80, 60, 64, pSource); }
    void MakePolyPressure(CMidiProcessorEvent const* pSource = nullptr) { Make(0xA0, 60, 0, pSource); }
    void MakeControlChange(CMidiProcessorEvent const* pSource = nullptr) { Make(0xB0, 0, 0, pSource); }
    void MakeProgramChange(CMidiProcessorEvent const* pSource = nullptr) { Make(0xC0, 0, 0, pSource); }
    void MakeChannelPressure(CMidiProcessorEvent const* pSource = nullptr) { Make(0xD0, 0, 0, pSource); }
    void MakePitchBend(CMidiProcessorEvent const* pSource = nullptr) { Make(0xE0, 0, 64, pSource); }
    void MakeFader(CMidiProcessorEvent const* pSource = nullptr) { Make(kFader, 0, 0, pSource); }

    uint8_t Kind() const { return m_uStatus & 0xF0; }
    bool IsFader() const { return Kind() == kFader; }
    int Value() const; // of pressure and controllers 0 to 127, of bends -8192 to 8191
    void SetValue(long lValue);
    std::string JSTraceStr() const; // in one line of text

private:
    void Make(uint8_t uStatus, uint8_t uData1, uint8_t uData2, CMidiProcessorEvent const* pSource);
};
}
