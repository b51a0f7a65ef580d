#include "effects/amps/OldCabinets.h"
#include "datagen/Recipes.h"
#include <algorithm>
#include <span>

inline namespace vxdsp {

namespace {
struct TOldCabinet
{
    long m_lNumber;
    datagen::TCabinet m_Cabinet;
};
} // namespace

static constexpr TOldCabinet kGuitar[] = {
    //       code    resonance low     middle   presence high     speakers
    { 3,  { "u412", 112, 5, 80,  4, 410, -3, 2800, 6, 4900, 6, 4, false } }, // UK 4x12
    { 4,  { "u112", 105, 4, 82,  2, 480, -2, 3100, 5, 5200, 5, 1, false } }, // UK 1x12
    { 5,  { "s112", 75,  6, 58,  4, 420, -3, 2600, 5, 5000, 5, 1, false } }, // US 1x12 bass reflex
    { 6,  { "so12", 95,  4, 75,  2, 500, -4, 3300, 6, 5500, 5, 1, false } }, // US 1x12 open back 2
    { 7,  { "anlg", 100, 3, 80,  2, 600, -2, 2500, 3, 4000, 4, 0, false } }, // Analog simulation
    { 8,  { "sx12", 98,  3, 78,  2, 550, -5, 2900, 4, 5000, 5, 1, false } }, // US 1x12 open back
    { 9,  { "sbrd", 70,  3, 50,  2, 400, -1, 4000, 4, 7500, 4, 1, false } }, // US broad range
    { 10, { "so13", 88,  5, 70,  2, 450, -2, 2500, 6, 4700, 5, 1, false } }, // US 1x12 open back 3
    { 13, { "u212", 105, 5, 78,  4, 430, -4, 3100, 7, 5100, 6, 2, false } }, // UK 2x12 closed
    { 14, { "u4sl", 118, 5, 82,  4, 390, -3, 2600, 7, 4700, 6, 4, false } }, // UK 4x12 closed slanted
    { 15, { "s110", 125, 4, 95,  2, 560, -2, 3000, 5, 5300, 5, 1, false } }, // US 1x10 open back
    { 16, { "so11", 92,  4, 72,  2, 470, -3, 3000, 5, 5200, 5, 1, false } }, // US 1x12 open back 1
    { 17, { "uo12", 108, 4, 84,  2, 500, -3, 3400, 6, 5400, 5, 1, false } }, // UK 1x12 open back
    { 18, { "uo22", 100, 4, 76,  2, 470, -3, 3300, 7, 5600, 5, 2, false } }, // UK 2x12 open back
};
static constexpr TOldCabinet kBass[] = {
    { 1,  { "b810", 68,  3, 56,  2, 480, -3, 2300, 4, 4100, 5, 8, true } }, // 8x10
    { 2,  { "b81b", 74,  4, 60,  2, 520, -2, 1900, 5, 3800, 5, 8, true } }, // 8x10 b
    { 3,  { "b3wy", 55,  4, 42,  2, 380, -4, 3200, 4, 6000, 4, 2, true } }, // 3way
    { 4,  { "b31w", 48,  5, 38,  2, 340, -4, 2600, 4, 5600, 4, 3, true } }, // 3+1way
    { 5,  { "b31b", 52,  3, 40,  2, 420, -2, 3600, 5, 6500, 4, 3, true } }, // 3+1way b
};

bool MakeOldCabinet(long lCabinet, long lMicrophone, bool bBass, float fFs, TCabinetResponses& responses)
{
    const std::span<const TOldCabinet> cabinets = bBass ? std::span<const TOldCabinet>(kBass) : kGuitar;
    const auto p = std::ranges::find(cabinets, lCabinet, &TOldCabinet::m_lNumber);
    if (p == cabinets.end())
        return false;
    const int iMicrophone = lMicrophone == 2 ? 87 : lMicrophone == 1 && !bBass ? 57 : 20;
    datagen::TCabinet cabinet = p->m_Cabinet;
    if (bBass)
        cabinet.m_dBreakUps = 2.5; // a guitar speaker's break-ups would pile up above 2 kHz
    responses = { 2, 1, {} };
    for (long lX = 0; lX < 2; ++lX) {
        const datagen::TSignal v = datagen::Cabinet(cabinet, iMicrophone, lX ? 3 : 0, false);
        responses.m_vResponses.push_back(
            { lX, 0, CabinetAtRate({ v.begin(), v.end() }, float(datagen::kCabinetRate), fFs) });
    }
    return true;
}
}
