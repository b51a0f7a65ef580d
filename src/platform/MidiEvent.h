#pragma once
#include <cstdint>
#include <memory>
#include <vector>

inline namespace vxdsp {

using TMidi2Data = int64_t; // holds an unsigned 32-bit value

// The message part of a MIDI event, in high resolution
struct VXMidiEvent
{
    uint8_t status = 0;   // kind in the high nibble, channel in the low one; 0x40 to 0x5F: the host's fader events
    int32_t index = 0;    // note or controller number
    TMidi2Data value = 0; // program change: program << 24, bank MSB << 8, bank LSB
    uint8_t articulation = 0;
    uint16_t wordA = 0; // bit 0: a program change has a bank
    uint32_t wordB = 0;
    bool noteOffMark = false; // the event came as a note-on of velocity 0; value is then 0x80000000

    // 7 bits to 32 and back: 0, 64 and 127 become 0, the centre and the maximum
    TMidi2Data _M1toM2Data(int iValue) const
    {
        const uint32_t v = uint32_t(iValue) & 0x7F;
        uint32_t r = v << 25;
        if (v > 64)
            for (uint32_t k = (v & 0x3F) << 19; k; k >>= 6)
                r |= k;
        return r;
    }
    int _M2toM1Data(TMidi2Data data) const
    {
        return int((data < 0 ? 0 : data > 0xFFFFFFFF ? 0xFFFFFFFF : data) >> 25) & 0x7F;
    }

    void SetMidi1Message(uint8_t uStatus, int iData1, int iData2, uint8_t uArticulation = 0)
    {
        *this = VXMidiEvent();
        status = uStatus;
        index = iData1;
        articulation = uArticulation;
        switch (uStatus & 0xF0) {
        case 0x90:
            noteOffMark = iData2 == 0;
            value = noteOffMark ? 0x80000000 : _M1toM2Data(iData2);
            break;
        case 0xC0:
            index = 0;
            value = TMidi2Data(iData1 & 0x7F) << 24;
            break;
        case 0xD0:
            index = 0;
            value = _M1toM2Data(iData1);
            break;
        case 0xE0: value = BendToData((iData1 & 0x7F) | (iData2 & 0x7F) << 7); break;
        default: value = _M1toM2Data(iData2); break;
        }
    }
    static TMidi2Data BendToData(int iBend) // 14 bits; 8192 is the centre
    {
        uint32_t r = uint32_t(iBend) << 18;
        if (iBend > 0x2000)
            for (uint32_t k = (uint32_t(iBend) & 0x1FFF) << 5; k; k >>= 13)
                r |= k;
        return r;
    }
};

namespace VOVoze {
// System-exclusive bytes, shared by the copies of an event
class SysexData
{
public:
    SysexData() = default;
    SysexData(void const* pBytes, long lLength)
        : m_pBytes(std::make_shared<std::vector<uint8_t>>(static_cast<uint8_t const*>(pBytes),
                                                          static_cast<uint8_t const*>(pBytes) + lLength))
    {}
    uint8_t const* Bytes() const { return m_pBytes ? m_pBytes->data() : nullptr; }
    long Length() const { return m_pBytes ? long(m_pBytes->size()) : 0; }

private:
    std::shared_ptr<std::vector<uint8_t> const> m_pBytes;
};
}

struct ZeroExtension
{};

// A MIDI event on its way into, through or out of a plug-in
template <class TExtension> class CMidiEvent : public VXMidiEvent
{
public:
    CMidiEvent() = default;
    CMidiEvent(long lTime, uint8_t uStatus, int iData1, int iData2) : m_lTime(lTime)
    {
        SetMidi1Message(uStatus, iData1, iData2);
    }

    // The kind that counts: a note-on with noteOffMark is a note-off
    uint8_t Kind() const
    {
        return (status & 0xF0) == 0x90 && noteOffMark && value == 0x80000000 ? 0x80 : status & 0xF0;
    }
    int Channel() const { return status & 0x0F; }
    int GetData1() const
    {
        switch (Kind()) {
        case 0xC0: return int(value >> 24) & 0x7F;
        case 0xD0: return _M2toM1Data(value);
        case 0xE0: return int((value < 0 ? 0 : value) >> 18) & 0x7F;
        default: return index;
        }
    }
    int GetData2() const { return _M2toM1Data(value); }
    void SetData1(int v)
    {
        switch (Kind()) {
        case 0xC0: value = (value & 0x7F7F) | TMidi2Data(v) << 24; break;
        case 0xD0: value = _M1toM2Data(v); break;
        case 0xE0:
            index = v;
            value = BendToData((v & 0x7F) | GetData2() << 7);
            break;
        default: index = v; break;
        }
    }

    long m_lTime = 0; // sample position on the same scale as TProcessInfo::m_lPosition, not an offset into the block
    long m_lTag = 0;  // where a note comes from, for the plug-in that made it; 0: played
    int8_t m_iDetune = 0; // cents
    uint8_t m_uPort = 0;
    uint16_t m_uFaderTarget = 0xFFFF; // the controller that a fader event addresses
    float m_fFaderValue = 0.0f;       // 0 to 1
    VOVoze::SysexData m_Sysex;
    uint64_t m_uExtra = 0x0000000CFFFFFFFF;
    [[no_unique_address]] TExtension m_Extension;
    bool m_bRealtime = false; // played live
    long m_lLength = 0;       // samples, for notes whose length is known
};

// Takes the events that a plug-in sends during a block
class IMidiEventSink
{
public:
    virtual ~IMidiEventSink() = default;
    virtual void MidiEvent(CMidiEvent<ZeroExtension>* pEvent) = 0;
};
}
