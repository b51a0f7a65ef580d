/*
 * Keeps the lowest and highest value that each controller has sent since the last Clear, in a
 * fixed table, and reports a controller once the distance between the two exceeds the threshold.
 */
#pragma once
#include <algorithm>
#include <cstdint>

inline namespace vxdsp {

enum MidiCtrlType : int {}; // a controller's number

// Finds the controller that the user moves: the first whose values have spread far enough
class QuasarMidiLearnHandler
{
public:
    explicit QuasarMidiLearnHandler(uint8_t uThreshold) : m_uThreshold(uThreshold) {}

    void Clear() { m_lCount = 0; }
    bool registerCtrl(MidiCtrlType eType, uint8_t uValue) // true: this one
    {
        TRecord* const pEnd = m_aRecords + m_lCount;
        TRecord* const p = std::find_if(m_aRecords, pEnd, [=](const TRecord& r) { return r.m_eType == eType; });
        if (p == pEnd) {
            // A full table ignores further new controllers until Clear.
            if (m_lCount < kCapacity)
                m_aRecords[m_lCount++] = { eType, uValue, uValue };
            return false;
        }
        p->m_uMin = std::min(p->m_uMin, uValue);
        p->m_uMax = std::max(p->m_uMax, uValue);
        // With a threshold of 10, the values 60, 65 and 71 give false, false and true, as 71 - 60
        // = 11.
        return p->m_uMax - p->m_uMin > m_uThreshold;
    }

private:
    static constexpr long kCapacity = 64;
    struct TRecord
    {
        MidiCtrlType m_eType;
        uint8_t m_uMin, m_uMax;
    };
    TRecord m_aRecords[kCapacity] = {};
    long m_lCount = 0;
    const uint8_t m_uThreshold;
};
}
