#pragma once
#include <span>

inline namespace vxdsp {

namespace RoomSimulator {
// What the loops are designed from
struct Parameter
{
    float m_fReverbTime = 2.5f;                                 // s to -60 dB
    float m_fLowFactor = 1.0f, m_fHighFactor = 1.0f;            // of the time, below and above the crossovers
    float m_fLowCrossover = 100.0f, m_fHighCrossover = 4000.0f; // Hz, of the YardStick
    float m_fDensity = 100.0f;                                  // %, 0 to 200
    int m_iRoomSize = 4;                                        // 0 to 6: powers of ten in m³
    int m_iLoops = 64;                                          // 16, 32 or 64 of the YardStick; the QRS always has 16
    bool m_bFreeze = false;                                     // nothing decays
    bool m_bFlush = false;                                      // no feedback, unless enhanced: the loops empty
    bool m_bSubsonic = false;                                   // the lowest tones add up in large rooms too
    bool m_bEnhance = false;                                    // QRS: short combs in place of the room

    bool operator==(const Parameter&) const = default;
    bool SameRoom(const Parameter& other) const
    {
        return m_iRoomSize == other.m_iRoomSize && m_iLoops == other.m_iLoops && m_bEnhance == other.m_bEnhance;
    }
};
}

// A bank of recirculating delays. Every loop filters what comes round, so that lows and highs decay in their own time.
class RoomSimulatorLoops
{
public:
    static constexpr long kMaxFrames = 64; // of one call
    static constexpr long kPadding = 8;    // floats behind every output buffer that may be written as well
    static constexpr int kNumRoomSizes = 7;
    static constexpr float kGlideMs = 20.0f;

    virtual ~RoomSimulatorLoops() = default;
    void Set(const RoomSimulator::Parameter& parameter) // coefficients glide, but another room starts empty
    {
        if (parameter == m_Parameter)
            return;
        const bool bNewRoom = !parameter.SameRoom(m_Parameter);
        m_Parameter = parameter;
        Design(bNewRoom);
    }
    virtual void Reset() = 0;
    virtual void TickleMemory() const = 0;
    // Loop i gets feed i % feeds.size(). The number of feeds divides 8.
    virtual void Process(std::span<float* const> feeds, float* const* ppOut, long lFrames) = 0;

protected:
    virtual void Design(bool bNewRoom) = 0; // constructors pass true

    RoomSimulator::Parameter m_Parameter;
};
}
