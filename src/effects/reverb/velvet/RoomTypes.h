#pragma once
#include <span>

inline namespace vxdsp {

// The macros that shape a room. Decay is in s, width in %, the others are 0 to 1. Fixed is for values that no macro
// changes.
enum class EMacro { Fixed, Decay, Attack, Size, Density, Distance, Width, Modulation, kCount };
struct TRoomMacros
{
    float m_a[size_t(EMacro::kCount)] = {};
    float& operator[](EMacro e) { return m_a[size_t(e)]; }
    float operator[](EMacro e) const { return m_a[size_t(e)]; }
};

// The reverbs' settings that result from the macros. Rooms with a tank don't set the network's values, and the others
// don't set the tank's.
struct TRoomSound
{
    // In Hz; 20 and 20000 are off
    float m_fEarlyLowCut = 0.0f, m_fEarlyHighCut = 0.0f, m_fLateLowCut = 0.0f, m_fLateHighCut = 0.0f;
    float m_fEarlyLevel = 0.0f, m_fLateLevel = 0.0f; // gains
    float m_fEarlyWidth = 0.0f, m_fLateWidth = 0.0f; // %, up to 150
    float m_fEarlyAttack = 0.0f, m_fEarlyDecay = 0.0f, m_fEarlySize = 0.0f, m_fEarlyDensity = 0.0f,
          m_fEarlyMinDistance = 0.0f; // the pattern: see EarlyPattern.h
    float m_fEarlyCrossfeed = 0.0f, m_fEarlyDiffusion = 0.0f, m_fEarlyIntoLate = 0.0f; // 0 to 1
    float m_fEarlyModFreq = 0.0f, m_fEarlyModAmount = 0.0f, m_fEarlyModWave = 0.0f;
    float m_fLateNumInputAllpass = 0.0f, m_fLateNumTankPaths = 0.0f; // up to 10, 1 to 8
    // Gains of the allpasses: before the tank, and in it
    float m_fInputDiff1 = 0.0f, m_fInputDiff2 = 0.0f, m_fDecayDiff1 = 0.0f, m_fDecayDiff2 = 0.0f;
    // Of the tank: offset in ms; 0 to 1; factor of its delays
    float m_fLatePredelayOffset = 0.0f, m_fLateAttack = 0.0f, m_fLateDelayFactor = 0.0f;
    float m_fFxMix = 0.0f, m_fFxTime = 0.0f; // the reversed sound: gain, ms
    float m_fNetDecayTime = 0.0f, m_fNetRoomSize = 0.0f, m_fNetAttack = 0.0f, m_fNetSpread = 0.0f, m_fNetDensity = 0.0f,
          m_fNetRoomWidth = 0.0f, m_fNetEchoIntensity = 0.0f, m_fNetEchoSize = 0.0f; // of the network

    bool operator==(const TRoomSound&) const = default;
};

struct TRoomCurve;
struct TRoomType
{
    char const* m_pName;
    bool m_bTank;     // false: a room of the network
    float m_fPattern; // the seed of the tank's early reflections, or the network's room type
    std::span<const TRoomCurve> m_Curves;

    TRoomSound Sound(const TRoomMacros& macros) const;
    float Passage(const TRoomSound& sound) const; // s until sound has passed through the room, without its decay
};
static constexpr long kNumVelvetRooms = 14;
extern const TRoomType kRoomTypes[kNumVelvetRooms];
}
