/*
 * Describes the organ's tonewheels and how the keys reach them, and holds the registrations that
 * it starts with. Wheels count from 0, the lowest, and the tables by wheel share this index.
 * WireKeys combines offsets, folds and levels into kContacts once at start-up, so that the engine
 * can look up a wheel and level by row and busbar. The pedals have a small function of their own
 * instead of a table. The registrations are written as strings of digits, which FactoryPresets
 * turns into numbers.
 */
#include "instruments/organ/OrganTables.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace organ {
// Level, leakage, crosstalk, random FM, quality of the pick-up's filter, first and last busbar that can reach the wheel
const std::array<TWheelRecord, kWheels> kWheelRecords = { {
    { 50.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 60.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 51.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 },
    { 51.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 58.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 54.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 },
    { 58.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 48.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 45.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 },
    { 49.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 57.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 }, { 52.8f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 3 },
    { 13.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 }, { 14.4f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 }, { 12.8f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 },
    { 13.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 }, { 13.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 }, { 13.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 },
    { 12.8f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 5 }, { 10.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 6 }, { 12.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 6 },
    { 11.2f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 6 }, { 11.2f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 6 }, { 13.0f, 0.01f, 0.08f, 0.001f, 0.5f, 0, 6 },
    { 10.0f, 0.01f, 0.08f, 0.001f, 0.5f, 1, 8 }, { 10.0f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 8 }, { 12.0f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 8 },
    { 12.0f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 8 }, { 12.0f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 10 }, { 10.4f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 10 },
    { 12.0f, 0.02f, 0.08f, 0.001f, 0.5f, 1, 10 }, { 10.4f, 0.02f, 0.01f, 0.001f, 0.5f, 1, 12 }, { 12.0f, 0.02f, 0.01f, 0.001f, 0.5f, 1, 12 },
    { 10.4f, 0.02f, 0.01f, 0.001f, 0.5f, 1, 12 }, { 10.0f, 0.02f, 0.01f, 0.001f, 0.5f, 1, 12 }, { 10.4f, 0.02f, 0.01f, 0.001f, 0.5f, 1, 12 },
    { 13.6f, 0.02f, 0.0f, 0.001f, 0.5f, 1, 15 }, { 10.0f, 0.02f, 0.0f, 0.001f, 0.5f, 1, 15 }, { 13.6f, 0.02f, 0.0f, 0.001f, 0.5f, 1, 15 },
    { 12.0f, 0.02f, 0.0f, 0.001f, 0.5f, 1, 15 }, { 12.0f, 0.02f, 0.0f, 0.001f, 0.5f, 1, 15 }, { 13.6f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 },
    { 16.8f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 }, { 15.2f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 }, { 15.0f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 },
    { 13.6f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 }, { 15.0f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 }, { 16.0f, 0.02f, 0.02f, 0.001f, 0.5f, 1, 15 },
    { 13.0f, 0.2f, 0.9f, 0.0f, 6.0f, 1, 15 }, { 17.6f, 0.3f, 0.5f, 0.0f, 7.0f, 1, 15 }, { 17.6f, 0.3f, 0.01f, 0.0f, 9.0f, 1, 15 },
    { 20.0f, 0.3f, 0.9f, 0.001f, 6.0f, 1, 15 }, { 20.0f, 0.3f, 0.8f, 0.001f, 8.0f, 1, 15 }, { 20.0f, 0.3f, 0.5f, 0.001f, 9.0f, 1, 15 },
    { 20.8f, 0.3f, 0.01f, 0.001f, 8.0f, 1, 15 }, { 18.0f, 0.3f, 0.01f, 0.001f, 8.0f, 1, 15 }, { 22.4f, 0.3f, 0.8f, 0.001f, 6.0f, 1, 15 },
    { 16.8f, 0.3f, 0.78f, 0.001f, 7.0f, 1, 15 }, { 20.0f, 0.3f, 1.2f, 0.001f, 6.0f, 1, 15 }, { 24.0f, 0.3f, 0.5f, 0.001f, 6.0f, 1, 15 },
    { 25.0f, 0.3f, 0.01f, 0.001f, 9.0f, 1, 15 }, { 22.0f, 0.3f, 0.01f, 0.001f, 6.0f, 1, 15 }, { 25.0f, 0.3f, 0.1f, 0.001f, 8.0f, 1, 15 },
    { 24.0f, 0.3f, 0.1f, 0.001f, 7.0f, 1, 15 }, { 27.0f, 0.3f, 0.2f, 0.001f, 9.0f, 1, 15 }, { 26.0f, 0.3f, 0.1f, 0.001f, 6.0f, 1, 15 },
    { 26.5f, 0.3f, 0.01f, 0.002f, 7.0f, 1, 15 }, { 28.0f, 0.3f, 0.5f, 0.001f, 9.0f, 1, 15 }, { 28.0f, 0.3f, 1.3f, 0.001f, 6.0f, 1, 15 },
    { 21.6f, 0.3f, 0.1f, 0.003f, 7.0f, 1, 15 }, { 27.0f, 0.3f, 0.15f, 0.005f, 8.0f, 1, 15 }, { 26.0f, 0.3f, 0.1f, 0.001f, 6.0f, 1, 15 },
    { 32.0f, 0.3f, 0.3f, 0.003f, 9.0f, 1, 15 }, { 33.0f, 0.3f, 1.3f, 0.0021f, 7.0f, 2, 15 }, { 35.0f, 0.3f, 0.0f, 0.001f, 8.0f, 2, 15 },
    { 32.0f, 0.3f, 0.0f, 0.002f, 9.0f, 2, 15 }, { 16.0f, 0.3f, 0.1f, 0.002f, 7.0f, 2, 15 }, { 29.6f, 0.25f, 0.01f, 0.0025f, 7.0f, 2, 15 },
    { 28.0f, 0.25f, 0.1f, 0.0015f, 6.0f, 2, 15 }, { 33.0f, 0.25f, 1.2f, 0.002f, 6.0f, 2, 17 }, { 32.0f, 0.25f, 0.2f, 0.003f, 8.0f, 2, 17 },
    { 31.0f, 0.25f, 0.0f, 0.002f, 7.0f, 2, 17 }, { 28.0f, 0.25f, 1.3f, 0.0015f, 8.0f, 2, 17 }, { 32.0f, 0.25f, 0.0f, 0.001f, 6.0f, 2, 17 },
    { 40.0f, 0.25f, 0.0f, 0.002f, 6.0f, 2, 17 }, { 32.0f, 0.25f, 0.2f, 0.005f, 9.0f, 2, 17 }, { 31.0f, 0.25f, 0.0f, 0.0023f, 8.0f, 2, 17 },
    { 37.0f, 0.25f, 1.3f, 0.002f, 7.0f, 2, 17 }, { 33.0f, 0.25f, 2.18f, 0.0016f, 7.0f, 2, 17 }, { 32.0f, 0.25f, 1.18f, 0.002f, 6.0f, 2, 17 },
    { 37.0f, 0.25f, 1.18f, 0.004f, 6.0f, 2, 17 },
} };

// One group from 0 to 5 for each wheel, in the order of kWheelRecords. No two neighbouring wheels
// have the same group.
const std::array<uint8_t, kWheels> kLeakageGroups = { {
    1, 2, 3, 0, 5, 2, 3, 0, 5, 2, 4, 0, 5, 2, 4, 3, 5, 0, 3, 2, 0, 3, 2, 1, 5, 0, 3, 1, 2, 5,
    0, 3, 2, 1, 4, 1, 5, 2, 4, 3, 0, 2, 1, 2, 0, 2, 1, 2, 0, 1, 2, 3, 4, 5, 2, 3, 1, 5, 2, 4,
    1, 5, 2, 4, 3, 5, 1, 3, 2, 5, 3, 2, 1, 5, 2, 3, 1, 2, 4, 3, 2, 1, 4, 1, 5, 2, 4, 3, 4, 2,
    1,
} };

// Deviation of each wheel in cents, which never falls from one wheel to the next: 17 cents flat at
// the bottom, none for wheels 45 to 50 and 51 cents sharp at the top.
static constexpr float kStretchCents[kWheels] = {
    -17, -16, -15, -14, -13, -12, -11, -10, -9, -8, -7, -6, -6, -5, -5, -4, -4, -4, -4, -4,
    -3, -3, -3, -3, -3, -3, -3, -3, -3, -3, -2.5f, -2.5f, -2, -2, -2, -2, -2, -2, -2, -1.5f,
    -1, -1, -1, -1, -1, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 2, 2, 2, 2,
    2, 3, 3, 3, 4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 12, 13, 15, 17, 19,
    21, 23, 25, 27, 30, 33, 36, 39, 43, 47, 51,
};

// Contacts have resistors: low keys are softer on deep drawbars and louder on high ones. Each value holds up to a row.
struct TTaper
{
    int m_iLastRow = 0;
    float m_fLevel = 0.0f;
};
// Rows must ascend within a list, as Taper takes the first entry that reaches its row. Most lists
// are shorter than ten entries, and the rest is filled with row 0 and level 0.
static constexpr TTaper kTapering[kDrawbars][10] = {
    { { 11, 0.3f }, { 20, 0.23f }, { 21, 0.25f }, { 22, 0.2f }, { 23, 0.17f }, { 27, 0.45f }, { 35, 0.66f }, { 47, 1.0f }, { 59, 1.5f }, { 84, 2.3f } },
    { { 9, 0.1f }, { 11, 0.5f }, { 25, 0.7f }, { 49, 1.0f }, { 61, 1.5f }, { 72, 2.3f }, { 78, 1.5f }, { 83, 1.0f } },
    { { 11, 0.3f }, { 17, 1.0f }, { 21, 0.7f }, { 26, 0.5f }, { 34, 0.7f }, { 48, 1.0f }, { 60, 1.5f }, { 84, 2.3f } },
    { { 11, 0.5f }, { 24, 0.7f }, { 50, 1.0f }, { 72, 0.7f }, { 78, 0.5f } },
    { { 23, 2.3f }, { 31, 1.5f }, { 51, 1.0f }, { 63, 0.7f }, { 78, 0.5f }, { 83, 0.3f } },
    { { 22, 2.3f }, { 29, 1.5f }, { 52, 1.0f }, { 66, 0.7f }, { 78, 0.5f } },
    { { 29, 1.5f }, { 53, 1.0f }, { 62, 0.7f }, { 72, 0.5f }, { 74, 0.3f } },
    { { 53, 1.0f }, { 59, 0.7f }, { 72, 0.5f }, { 83, 0.3f } },
    { { 54, 1.0f }, { 72, 0.5f }, { 78, 0.3f } },
};

// The gaps leave room for more contacts: drawbar 4 has busbars 6 and 7, and drawbar 8 has 15 to
// 17. Busbars 0 and 4 are for the low keys of drawbars 0 and 2. This has to agree with kFolds in
// WireKeys.
const int kFirstBusbar[kDrawbars] = { 1, 2, 3, 5, 6, 8, 10, 12, 15 };

static float Taper(int iDrawbar, int iRow)
{
    const TTaper* p = kTapering[iDrawbar];
    // Nothing stops the search at the end of a list, so the last entry must cover the highest row
    // asked for. Drawbar 3 ends at row 78 because 78 + 12 is wheel 90, the last one; WireKeys
    // therefore asks only after it has found a wheel. Row 24 of drawbar 0 passes five entries and
    // gets 0.45.
    while (p->m_iLastRow < iRow)
        ++p;
    return p->m_fLevel;
}

// Goes through each row and drawbar, finds the wheel and the busbar, and stores them with the
// level. Contacts that get no wheel keep the value that the table starts with.
static TContactTable WireKeys()
{
    static constexpr int kOffsets[kDrawbars] = { -12, 7, 0, 12, 19, 24, 28, 31, 36 }; // from the row to the wheel
    static constexpr int kFolds[kDrawbars] = { 0, 0, 0, 0, 1, 1, 1, 2, 2 }; // further busbars, an octave down each
    TContactTable table;
    for (int iRow = 0; iRow < kRows; ++iRow)
        for (int d = 0; d < kDrawbars; ++d) {
            int iWheel = iRow + kOffsets[d], iBusbar = kFirstBusbar[d];
            // With the usual offset of -12, rows 0 to 11 would ask for wheels below 0. Rows below
            // 24 use the wheel of their own number, on a busbar of their own.
            if (d == 0 && iRow < 24) { // the deepest ones repeat the octave above
                iWheel = iRow;
                iBusbar = 0;
            } else if (d == 2 && iRow < 12) {
                // Row 0 takes wheel 12 instead of wheel 0, so this drawbar doesn't reach the
                // twelve lowest wheels.
                iWheel = iRow + 12;
                iBusbar = 4;
            } else if (d == 1 && iRow < 10) {
                // Row 5 takes wheel 5 and row 6 wheel 12, so this drawbar leaves out wheels 6 to
                // 11. Row 10 is back at the usual offset, with wheel 17. The busbar stays the
                // same.
                iWheel = iRow < 6 ? iRow : iRow + 6;
            }
            // Keys that would need wheels above the last one go down by octaves. Row 80 of drawbar
            // 7 starts at wheel 111 and ends at 87, two busbars further on, at 14.
            for (int i = 0; i < kFolds[d] && iWheel >= kWheels; ++i) {
                iWheel -= 12;
                ++iBusbar;
            }
            // When the folds are used up and the wheel is still too high, the key has no contact
            // for this drawbar. The level depends on the row and not on the wheel, so a folded key
            // keeps the level of its own place on the keyboard.
            if (iWheel < kWheels)
                table[iRow][iBusbar] = { iWheel, Taper(d, iRow) };
        }
    return table;
}
// Filled while the program starts, so static objects in other files mustn't read it in their
// constructors: it may still be empty then.
const TContactTable kContacts = WireKeys();

// iContact goes from 0 to 7. Contact 1 doesn't use its offset: keys 0 to 6 take wheels 12 to 18,
// keys 7 to 11 have no wheel and give -1, and from key 12 on it is 19 higher, starting with wheel
// 31. Callers have to check for -1 before they use the result as an index.
int PedalWheel(int iKey, int iContact)
{
    static constexpr int kOffsets[kPedalContacts] = { 0, 0, 12, 24, 31, 36, 40, 43 };
    if (iContact == 1)
        return iKey < 7 ? iKey + 12 : iKey < 12 ? -1 : iKey + 19;
    return iKey + kOffsets[iContact];
}

// The lowest wheel: 20 Hz * 85 / 52, 0.6 cents below key 24
float WheelHertz(int iWheel) { return 32.692307f * std::exp2(float(iWheel) / 12.0f); }
// A factor for the frequency from WheelHertz, which is in equal temperament: about 0.990 for the
// lowest wheel, 1 for wheels 45 to 50 and 1.030 for the highest.
float WheelStretch(int iWheel) { return std::exp2(kStretchCents[iWheel] / 1200.0f); }

// Positions of the drawbars, 16' first, for the keys C# to B
static constexpr char kUpperPresets[11][10] = {
    "008740000", "008408004", "008080840", "088800880", "608088000", "004685300", "608807006", "006888654",
    "768878667", "888878007", "888000000",
};

static constexpr char kSimplePresets[11][10] = {
    "888888888", "008844000", "008000000", "800000008", "808088000", "800000368", "808807006", "888888000",
    "888800000", "838000000", "888000000",
};

static constexpr char kLowerPresets[11][10] = {
    "004545440", "004432000", "004800000", "003800460", "006554322", "005642200", "435434334", "008030000",
    "847767666", "848000000", "008800000",
};

// String 0 belongs to preset 1: "008740000" sets its drawbars 2, 3 and 4 to 8, 7 and 4. Presets 0
// and 12 have no string and stay at zero. bSimple changes the upper manual only; the lower one is
// the same in both plug-ins.
TPresets FactoryPresets(bool bSimple)
{
    TPresets presets = {};
    for (int p = 0; p < 11; ++p)
        for (int d = 0; d < kDrawbars; ++d) {
            presets.m_aPositions[kUpper][p + 1][d] = char((bSimple ? kSimplePresets : kUpperPresets)[p][d] - '0');
            presets.m_aPositions[kLower][p + 1][d] = char(kLowerPresets[p][d] - '0');
        }
    return presets;
}
}
}
