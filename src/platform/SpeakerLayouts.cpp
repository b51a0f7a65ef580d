/*
 * Answers which speakers a bus format has, in what order, and where they stand. One table of
 * speaker ids is the source for channel counts, membership and angles; the azimuths by channel are
 * computed from it at compile time and only read later. Format numbers from callers go through Row
 * first, which sends unknown ones to the empty layout.
 */
#include "platform/SpeakerLayouts.h"
#include <array>

inline namespace vxdsp {

static constexpr int kMaxChannels = 16, kNumFormats = kBus916 + 1;
static constexpr float kNoDirection = 1000.0f;

// Indexed by format number, so the rows must keep the order of the kBus constants. The extra
// column holds the -1 after 16 channels. Entries behind the -1 are zero, which is also the id of
// L, so loops must stop at the -1.
static constexpr int kIDs[kNumFormats][kMaxChannels + 1] = {
    { -1 },                                                                 // none
    { 0, -1 },                                                              // mono
    { 0, 1, -1 },                                                           // stereo
    { 0, 1, 4, 5, -1 },                                                     // quad
    { 0, 1, 7, 6, -1 },                                                     // LCRS
    { 0, 1, 4, 5, 7, 8, -1 },                                               // 5.1
    { 0, 1, 4, 5, 7, 6, 8, -1 },                                            // 6.1
    { 0, 1, 4, 5, 2, 3, 7, 8, -1 },                                         // 7.1 (legacy)
    { 0, 1, 4, 5, 9, 10, 7, 8, -1 },                                        // 7.1 SDDS
    { 0, 1, 4, 5, 2, 3, 7, 8, -1 },                                         // 7.1
    { 0, 1, 4, 5, 7, 8, 13, 14, -1 },                                       // 5.1.2
    { 0, 1, 4, 5, 7, 8, 11, 12, 15, 16, -1 },                               // 5.1.4
    { 0, 1, 4, 5, 2, 3, 7, 8, 13, 14, -1 },                                 // 7.1.2
    { 0, 1, 4, 5, 2, 3, 7, 8, 11, 12, 15, 16, -1 },                         // 7.1.4
    { 0, 1, 4, 5, 2, 3, 7, 8, 11, 12, 13, 14, 15, 16, -1 },                 // 7.1.6
    { 0, 1, 4, 5, 2, 3, 9, 10, 7, 8, 11, 12, 13, 14, 15, 16, -1 },          // 9.1.6
};

static constexpr char const* kLabels[kNumSpeakers] = { "L",  "R",  "Lm", "Rm", "Ls",  "Rs",  "Cs",  "C",  "LFE",
                                                       "Lc", "Rc", "Lt", "Rt", "Ltm", "Rtm", "Lts", "Rts" };

static constexpr int Row(TAudioBusFormat eFormat) { return eFormat > 0 && eFormat < kNumFormats ? eFormat : 0; }

static constexpr bool Has(int iFormat, int iSpeaker)
{
    for (int const* p = kIDs[iFormat]; *p >= 0; ++p)
        if (*p == iSpeaker)
            return true;
    return false;
}

static constexpr float Azimuth(int iFormat, int iSpeaker)
{
    // Has also rejects ids outside the enum, which keeps the index into kAngles in range.
    if (!Has(iFormat, iSpeaker) || iSpeaker == kSpeakerLFE)
        return kNoDirection;
    // Mono's single channel has the id of L but stands in front, not at -30.
    if (iFormat == kBusMono)
        return 0.0f;
    // Side speakers at 90 degrees push the surrounds back: Ls is at -110 in 5.1 but at -135 in
    // 7.1.
    const float fSurround = Has(iFormat, kSpeakerLm) ? 135.0f : 110.0f;
    const float kAngles[kNumSpeakers] = {
        -30.0f, 30.0f, -90.0f, 90.0f, -fSurround, fSurround, 180.0f, 0.0f, kNoDirection,
        -15.0f, 15.0f, -45.0f, 45.0f, -90.0f, 90.0f, -135.0f, 135.0f
    };
    return kAngles[iSpeaker];
}

static constexpr auto MakeAngles()
{
    std::array<std::array<float, kMaxChannels>, kNumFormats> aTab{};
    for (int f = 0; f < kNumFormats; ++f) {
        bool bEnd = false;
        for (int c = 0; c < kMaxChannels; ++c) {
            // Stays set once the -1 is passed. Otherwise stereo's fourth entry would read a zero
            // as L and get -30 instead of 1000.
            bEnd = bEnd || kIDs[f][c] < 0;
            aTab[f][c] = bEnd ? kNoDirection : Azimuth(f, kIDs[f][c]);
        }
    }
    return aTab;
}
static constexpr auto kAngleTab = MakeAngles();

int NumChannelsForFormat(TAudioBusFormat eFormat)
{
    int n = 0;
    while (kIDs[Row(eFormat)][n] >= 0)
        ++n;
    return n;
}

int const* ChannelIDsForFormat(TAudioBusFormat eFormat) { return kIDs[Row(eFormat)]; }
float GetAngleForChannel(TAudioBusFormat eFormat, int iSpeaker) { return Azimuth(Row(eFormat), iSpeaker); }

float GetElevationAngleForChannel(TAudioBusFormat eFormat, int iSpeaker)
{
    // Relies on the enum's order: ids from kSpeakerLt on are the top speakers. Ltm gives 45 in
    // 5.1.2 but 0 in 5.1, which lacks it.
    return Has(Row(eFormat), iSpeaker) && iSpeaker >= kSpeakerLt ? 45.0f : 0.0f;
}

float const* AngleForChannelTab(TAudioBusFormat eFormat) { return kAngleTab[Row(eFormat)].data(); }
char const* GetChannelLabel(int iSpeaker) { return iSpeaker >= 0 && iSpeaker < kNumSpeakers ? kLabels[iSpeaker] : ""; }
}
