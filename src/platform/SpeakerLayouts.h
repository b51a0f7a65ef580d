#pragma once
#include <cstdint>

inline namespace vxdsp {

// One byte that names a bus's channel layout. Songs and settings hold these numbers.
using TAudioBusFormat = int8_t;
inline constexpr TAudioBusFormat kBusNone = 0, kBusMono = 1, kBusStereo = 2, kBusQuad = 3, kBusLCRS = 4, kBus51 = 5,
                                 kBus61 = 6;
inline constexpr TAudioBusFormat kBus71Legacy = 7; // in old songs; the same speakers as kBus71
inline constexpr TAudioBusFormat kBusSDDS = 8;     // 7.1 with five speakers in front
inline constexpr TAudioBusFormat kBus71 = 9;
inline constexpr TAudioBusFormat kBus512 = 10, kBus514 = 11, kBus712 = 12, kBus714 = 13, kBus716 = 14, kBus916 = 15;

// Speaker ids
enum ESpeaker : int {
    kSpeakerL, kSpeakerR, kSpeakerLm, kSpeakerRm, kSpeakerLs, kSpeakerRs, kSpeakerCs, kSpeakerC, kSpeakerLFE,
    kSpeakerLc, kSpeakerRc, kSpeakerLt, kSpeakerRt, kSpeakerLtm, kSpeakerRtm, kSpeakerLts, kSpeakerRts, kNumSpeakers
};

int NumChannelsForFormat(TAudioBusFormat eFormat);       // 0 for an unknown format
int const* ChannelIDsForFormat(TAudioBusFormat eFormat); // speaker ids in bus order, -1 at the end

// Degrees, by speaker id (not by channel index): 0 front, left negative, 180 rear; elevation up positive.
// An azimuth of 1000 is no direction: the LFE, ids that are not in the format and unknown formats. Their elevation is
// 0.
float GetAngleForChannel(TAudioBusFormat eFormat, int iSpeaker);
float GetElevationAngleForChannel(TAudioBusFormat eFormat, int iSpeaker);
float const* AngleForChannelTab(TAudioBusFormat eFormat); // azimuths in bus order
char const* GetChannelLabel(int iSpeaker);                // short name, "" when unknown
inline bool IsLFEChannel(float fAzimuth) { return fAzimuth == 1000.0f; }
}
