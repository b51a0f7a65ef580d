#pragma once
#include <array>
#include <cstdint>

inline namespace vxdsp {

// The wiring of a tonewheel organ: which wheels a key reaches, and how strongly. Each manual has 18 busbars; some share
// a drawbar, so that a key which has run out of wheels finds one an octave away.
namespace organ {
constexpr int kWheels = 91, kBusbars = 18, kDrawbars = 9, kRows = 85, kPedalKeys = 25, kPedalContacts = 8;
enum EManual : long { kUpper, kLower, kPedal, kManuals };

struct TWheelRecord
{
    float m_fLevel; // times 10
    float m_fLeakage, m_fCrosstalk, m_fRandomFM, m_fQ;
    int m_iFirstBusbar, m_iLastBusbar;
};
extern const std::array<TWheelRecord, kWheels> kWheelRecords;
extern const std::array<uint8_t, kWheels> kLeakageGroups; // 0 to 5

struct TContact
{
    int m_iWheel = -1; // none
    float m_fTaper = 0.0f;
};
using TContactTable = std::array<std::array<TContact, kBusbars>, kRows>;
extern const TContactTable kContacts; // row 0 is the C of MIDI note 24

int PedalWheel(int iKey, int iContact); // -1: none

float WheelHertz(int iWheel);   // in equal temperament
float WheelStretch(int iWheel); // a ratio, as a stretched piano tuning would have it
// Of each drawbar, 16' first (which has busbar 0, too); busbars up to the next one follow its level
extern const int kFirstBusbar[kDrawbars];

constexpr int kPresets = 13; // none, the keys C# to B, and one for the morph
struct TPresets
{
    char m_aPositions[2][kPresets][kDrawbars]; // of drawbars, 0 to 8; upper and lower manual
};
TPresets FactoryPresets(bool bSimple);
}
}
