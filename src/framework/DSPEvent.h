#pragma once
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

inline namespace vxdsp {

// A timed event that analyses report, such as a note that was found. The host reads and writes these records in place.
struct VXDSPEvent
{
    static constexpr int64_t kNoWindow = INT64_MIN + 1;
    enum EFlags : uint32_t {
        kMatched = 1, kExtraNote = 2, // a reference event that was found; a note that the reference lacks
        kNeedsOnset = 4,              // a reference event that needs an onset: a chord, or the same pitch again
        kUnchecked = 8,               // on the first reference event of a group: an onset is enough, at any pitch
        kFastChange = 16, kLenient = 32 // on all events of a group: a weaker match is enough
    };

    int64_t m_llPosition = 0, m_llLength = 0;              // in samples
    uint16_t m_u16Status = 0;                              // as in MIDI; 0x100: a candidate note
    uint8_t m_u8Channel = 0, m_u8Data1 = 0, m_u8Data2 = 0; // note and velocity
    float m_fDetune = 0.0f;                                // semitones
    uint32_t m_u32Flags = 0, m_u32Reserved = 0;
    int64_t m_llPreWindow = kNoWindow, m_llPostWindow = kNoWindow; // how far around the position a match may lie

    bool operator==(VXDSPEvent const&) const = default;
};
static_assert(sizeof(VXDSPEvent) == 56);

enum class TTraceVXDSPEvents : int { Default };
class VXDSPEvents : public std::vector<VXDSPEvent>
{
public:
    void TraceAsPushBackList(std::string, TTraceVXDSPEvents) const {}
};

// Writes one line without a line end; leaves the stream set to decimal numbers
std::ostream& operator<<(std::ostream& stream, VXDSPEvent const& event);
}
