/*
 * Makes MIDI events, reads and writes their values, and describes them as text. Value and SetValue
 * hide where each kind keeps its number: bends use both data bytes, channel pressure the first,
 * and the rest the second.
 */
#include "midi/scripts/MidiProcessorEvent.h"
#include <algorithm>

inline namespace vxdsp {

void CMidiProcessorEvent::Make(uint8_t uStatus, uint8_t uData1, uint8_t uData2, CMidiProcessorEvent const* pSource)
{
    // With a source, the data bytes passed in are ignored and the source's are kept. The status is
    // set afterwards, or the copy would overwrite it.
    if (pSource) {
        *this = *pSource;
    } else {
        *this = CMidiProcessorEvent();
        m_uChannel = m_uPort = 1;
        m_uData1 = uData1;
        m_uData2 = uData2;
    }
    m_uStatus = uStatus;
    m_bValid = true;
}

int CMidiProcessorEvent::Value() const
{
    // A bend's low seven bits come first. Bytes 0 and 64 give 0 + 128 * 64 - 8192 = 0, the centre.
    return Kind() == 0xE0 ? (m_uData1 & 127) + 128 * (m_uData2 & 127) - 8192 : Kind() == 0xD0 ? m_uData1 : m_uData2;
}

void CMidiProcessorEvent::SetValue(long lValue)
{
    if (Kind() == 0xE0) {
        // Clamping keeps the sum within 14 bits: 8191 becomes 16383, which is 127 in both bytes.
        const long lBend = std::clamp(lValue, -8192L, 8191L) + 8192;
        m_uData1 = uint8_t(lBend & 127);
        m_uData2 = uint8_t(lBend >> 7);
    } else {
        (Kind() == 0xD0 ? m_uData1 : m_uData2) = uint8_t(std::clamp(lValue, 0L, 127L));
    }
}

std::string CMidiProcessorEvent::JSTraceStr() const
{
    static constexpr char const* kKinds[] = { "NoteOff",       "NoteOn",          "PolyPressure", "ControlChange",
                                              "ProgramChange", "ChannelPressure", "PitchBend" };
    static constexpr char const* kNotes[] = { "C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B" };
    const auto field = [](char const* pName, int i) { return std::string(" ") + pName + ":" + std::to_string(i); };
    const uint8_t uKind = Kind();
    std::string s = "[";
    // The high four bits choose the name: 0xB0 gives (0xB0 - 0x80) >> 4 = 3, ControlChange. Faders
    // lie below 0x80 and are called Event.
    s += uKind >= 0x80 && uKind < 0xF0 ? kKinds[(uKind - 0x80) >> 4] : "Event";
    s += field("channel", m_uChannel);
    // Key 60 is written as C3: 60 % 12 = 0 and 60 / 12 - 2 = 3.
    if (uKind == 0x80 || uKind == 0x90 || uKind == 0xA0)
        s += field("pitch", m_uData1) + " [" + kNotes[m_uData1 % 12] + std::to_string(m_uData1 / 12 - 2) + "]";
    else if (uKind == 0xB0 || uKind == 0xC0)
        s += field("number", m_uData1);
    if (uKind == 0x80 || uKind == 0x90)
        s += field("velocity", m_uData2);
    else if (uKind >= 0xA0 && uKind < 0xF0 && uKind != 0xC0)
        s += field("value", Value());
    if (m_uArticulation > 0)
        s += field("articulationID", m_uArticulation);
    if (m_uPort > 1)
        s += field("port", m_uPort);
    return s + "]";
}
}
