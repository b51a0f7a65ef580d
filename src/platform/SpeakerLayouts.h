#pragma once
#include <cstdint>

// One byte that names a bus's channel layout: 0 none, 1 mono, 2 stereo ... 15 9.1.6
using TAudioBusFormat = int8_t;

// Speaker ids
enum ESpeaker : int {
    kSpeakerL, kSpeakerR, kSpeakerLm, kSpeakerRm, kSpeakerLs, kSpeakerRs, kSpeakerCs, kSpeakerC, kSpeakerLFE,
    kSpeakerLc, kSpeakerRc, kSpeakerLt, kSpeakerRt, kSpeakerLtm, kSpeakerRtm, kSpeakerLts, kSpeakerRts, kNumSpeakers
};

int NumChannelsForFormat(TAudioBusFormat eFormat);       // 0 for an unknown format
int const* ChannelIDsForFormat(TAudioBusFormat eFormat); // speaker ids in bus order, ended by -1

// Degrees, by speaker id (not by channel index): 0 front, left negative, 180 rear; elevation up positive.
// An azimuth of 1000 is no direction: the LFE, ids that are not in the format and unknown formats. Their elevation is
// 0.
float GetAngleForChannel(TAudioBusFormat eFormat, int iSpeaker);
float GetElevationAngleForChannel(TAudioBusFormat eFormat, int iSpeaker);
float const* AngleForChannelTab(TAudioBusFormat eFormat); // azimuths in bus order
char const* GetChannelLabel(int iSpeaker);                // short name, "" when unknown
inline bool IsLFEChannel(float fAzimuth) { return fAzimuth == 1000.0f; }
