/*
 * Decides with which sign each output of the room hears each loop, and how loud. DiscorValues
 * lists the patterns a menu may offer, and a number from such a list goes to PatternSign together
 * with the same count of loops. With 16 loops the signs come from a written table; with more they
 * are worked out from the bits of two indices. CorrelationGain then weighs a loop by whether both
 * outputs of a pair play it with the same sign.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorPatterns.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

inline namespace vxdsp {

// Patterns that can be chosen; the last one is silent
static constexpr uint8_t kPatternsOf16[] = { 5, 6, 7, 11, 13, 14, 15, 16 };
static constexpr uint8_t kPatternsOf32[] = { 6, 7, 8, 9, 16, 17, 18, 19, 20, 21, 26, 27, 28, 29, 31, 32 };
// A subset of kPatternsOf32, so a pattern chosen in surround also exists in the longer list.
static constexpr uint8_t kSurroundPatternsOf32[] = { 16, 17, 18, 26, 27, 28, 31, 32 };
static constexpr uint8_t kPatternsOf64[] = { 7,  8,  9,  10, 11, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 42,
                                             43, 44, 45, 46, 47, 48, 49, 50, 51, 57, 58, 59, 60, 61, 63, 64 };
static constexpr uint8_t kFourChannelPatternsOf64[] = {
    22, 23, 24, 25, 42, 43, 44, 45, 46, 47, 57, 58, 59, 60, 63, 64
};
static constexpr uint8_t kSurroundPatternsOf64[] = { 22, 42, 43, 44, 57, 58, 59, 63, 64 };

// Signs of 16 loops, by pattern
static constexpr char kSigns16[16][17] = {
    "+-+-+-+-+-+-+-+-",
    "++--++--++--++--",
    "++++----++++----",
    "++++++++--------",
    "-++--++--++--++-",
    "-+-++-+--+-++-+-",
    "-+-+-+-++-+-+-+-",
    "--++++----++++--",
    "--++--++++--++--",
    "----++++++++----",
    "-++-+--+-++-+--+",
    "--++++--++----++",
    "-+-++-+-+-+--+-+",
    "-++--++-+--++--+",
    "+--+-++--++-+--+",
    "0000000000000000",
};

// Signs of the enhanced QRS, by output
static constexpr char kEnhancedSigns[8][17] = {
    "----+-+-++++-+-+",
    "+-+--+-++-+--+-+",
    "--++--++--++--++",
    "++--+--+--++-++-",
    "-+-++-+-+-+--+-+",
    "-++--++-+--++--+",
    "+--+-++--++-+--+",
    "0000000000000000",
};

// The spans point to static arrays, so they stay valid for as long as the program runs.
std::span<const uint8_t> DiscorValues(long lInputs, ERoomMode eMode)
{
    if (eMode == kRoomMedium) {
        if (lInputs > 2)
            return kSurroundPatternsOf32;
        return kPatternsOf32;
    }
    if (eMode != kRoomComplex)
        return kPatternsOf16;
    if (lInputs > 4)
        return kSurroundPatternsOf64;
    if (lInputs > 2)
        return kFourChannelPatternsOf64;
    return kPatternsOf64;
}

// The rows of a Hadamard matrix, sorted by the number of bits set in their index; among equals, those with lower bits
// come first
template <size_t kLoops> static constexpr std::array<uint8_t, kLoops - 1> SortedRows()
{
    // Mirrors the bits of an index: with 32 loops, 1 becomes 16 and 3 becomes 24.
    const auto reversed = [](unsigned u) {
        unsigned r = 0;
        for (unsigned uBit = 1; uBit < kLoops; uBit *= 2)
            r = 2 * r + ((u & uBit) != 0);
        return r;
    };
    // Row 0 is left out, as all its signs are equal.
    std::array<uint8_t, kLoops - 1> a;
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = uint8_t(i + 1);
    std::sort(a.begin(), a.end(), [&](unsigned x, unsigned y) {
        // With 32 loops, patterns 1 to 5 are the rows with one bit, 1, 2, 4, 8 and 16. Pattern 6
        // is then row 3 and pattern 7 row 5, as their mirrored values are 24 and 20.
        return std::popcount(x) != std::popcount(y) ? std::popcount(x) < std::popcount(y) : reversed(x) > reversed(y);
    });
    return a;
}

static float Sign(char c) { return c == '+' ? 1.0f : c == '-' ? -1.0f : 0.0f; }

float PatternSign(long lLoops, int iPattern, long lLoop)
{
    static constexpr auto kRows32 = SortedRows<32>();
    static constexpr auto kRows64 = SortedRows<64>();
    // The last number, equal to lLoops, is the silent pattern. It has to leave here, because the
    // sorted rows end at lLoops - 1.
    if (iPattern < 1 || iPattern >= lLoops)
        return 0.0f;
    if (lLoops == 16)
        return Sign(kSigns16[iPattern - 1][lLoop]);
    const unsigned uRow = lLoops == 32 ? kRows32[iPattern - 1] : kRows64[iPattern - 1];
    // An odd count of shared bits inverts a loop. Adding the row's own bits and 1 turns whole rows
    // over so that the last loop is negative in each. Pattern 6 of 32 is row 3: loop 0 gives 0 + 2
    // + 1 = 3, so -1, and loop 1 gives 1 + 2 + 1 = 4, so 1.
    return (std::popcount(uRow & unsigned(lLoop)) + std::popcount(uRow) + 1) % 2 ? -1.0f : 1.0f;
}

// Outputs from the eighth on share the last row, which is silent.
float EnhancedSign(long lOutput, long lLoop) { return Sign(kEnhancedSigns[std::min(lOutput, 7L)][lLoop]); }

float CorrelationGain(float fCorrelation, bool bSameSign)
{
    static constexpr float kGains[] = { 0.71824586f, 0.889f, 1.0f, 1.1f, 1.21824586f };
    const long lStep = std::clamp(std::lround(4.0f * fCorrelation), -2L, 2L);
    // The squares of two mirrored gains add up to about 2, so raising one kind of loop and
    // lowering the other keeps the power where a pair has as many equal signs as opposite ones. A
    // correlation of 0.25 is step 1: 1.1 for equal signs, 0.889 for opposite ones.
    return kGains[bSameSign ? 2 + lStep : 2 - lStep];
}
}
