/*
 * Describes the speakers of a reverb's first input and output bus and decides which input feeds
 * which output. Of asks the host for the ID and angles of each channel, in channel order, so
 * indices into the lists are channel numbers. SourceOf then matches by channel count first and by
 * side, from the speaker ID, where the counts differ.
 */
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"

inline namespace vxdsp {

TReverbSpeakers TReverbSpeakers::Of(CPlugInShell& plugIn)
{
    CHost& host = *plugIn.GetHost();
    const auto find = [&](TAudioBusFormat eFormat, long lChannels) {
        std::vector<TSpeaker> v;
        for (long c = 0; c < lChannels; ++c)
            v.push_back({ host.GetChannelID(eFormat, c), host.GetChannelAngle(eFormat, c),
                          host.GetChannelElevation(eFormat, c) });
        return v;
    };
    return { find(plugIn.GetInputBusFormat(0), plugIn.NumInputChannels()),
             find(plugIn.GetOutputBusFormat(0), plugIn.NumOutputChannels()) };
}

long TReverbSpeakers::FindOutput(int iID) const
{
    for (long j = 0; j < Outputs(); ++j)
        if (m_vOut[j].m_iID == iID)
            return j;
    return -1;
}

TReverbSpeakers::ESide TReverbSpeakers::SideOf(int iID)
{
    switch (iID) {
    case kSpeakerL:
    case kSpeakerLm:
    case kSpeakerLs:
    case kSpeakerLc:
    case kSpeakerLt:
    case kSpeakerLtm:
    case kSpeakerLts: return kLeft;
    case kSpeakerR:
    case kSpeakerRm:
    case kSpeakerRs:
    case kSpeakerRc:
    case kSpeakerRt:
    case kSpeakerRtm:
    case kSpeakerRts: return kRight;
    case kSpeakerLFE: return kLFE;
    default: return kMiddle;
    }
}

// With two inputs and six outputs, a left speaker gets 0, a right one 1, the centre 2 for the sum,
// and LFE -1. With equal counts even an LFE output gets its own number.
long TReverbSpeakers::SourceOf(long lOutput) const
{
    if (Inputs() == 1)
        return 0;
    if (Inputs() == Outputs())
        return lOutput;
    switch (SideOf(m_vOut[lOutput].m_iID)) {
    case kLeft: return 0;
    case kRight: return 1;
    case kMiddle: return Inputs();
    default: return -1;
    }
}
}
