/*
 * Makes the list of bus layouts from their numbers at compile time, finds the number for two
 * formats, and splits a bus into single channels and pairs. The numbers alone decide the formats,
 * by way of LayoutWithID; the split follows a table of speakers in the users' order and looks up
 * where the bus has them.
 */
#include "effects/reverb/roomsimulator/RoomLayout.h"
#include "framework/LayoutList.h"
#include <algorithm>
#include <array>

inline namespace vxdsp {

// From layout 14 on, each format has six numbers: the first is mono into it, the third stereo, the fourth itself
static constexpr tIOConfig LayoutWithID(long lID)
{
    // 3 is mono to mono, 7 mono to stereo, 10 stereo to stereo.
    if (lID <= 10)
        return Layout(lID, lID == 10 ? kBusStereo : kBusMono, lID == 3 ? kBusMono : kBusStereo);
    // 28 gives index 2 and kind 2: stereo into the third format of the list.
    const TAudioBusFormat eFormat = kSurroundFormats[(lID - 14) / 6];
    const long lKind = (lID - 14) % 6;
    return Layout(lID, lKind == 0 ? kBusMono : lKind == 2 ? kBusStereo : eFormat, eFormat);
}

// Only kinds 0, 2 and 3 belong here: LayoutWithID would take the rest for a format into itself.
static constexpr long kIDs[] = { 3,  7,  14, 20, 26, 32, 38, 44, 50, 10, 16, 22, 28, 34, 40, 46, 52, 17, 23, 29,
                                 35, 41, 47, 53, 56, 58, 59, 62, 64, 65, 68, 70, 71, 74, 76, 77, 80, 82, 83 };
static constexpr auto kLayouts = [] {
    std::array<tIOConfig, std::size(kIDs)> a{};
    std::transform(std::begin(kIDs), std::end(kIDs), a.begin(), LayoutWithID);
    return a;
}();
tIOConfig const* const* const kRoomLayouts = kLayoutListOf<kLayouts>.data();

long RoomLayoutID(TAudioBusFormat eInput, TAudioBusFormat eOutput)
{
    for (tIOConfig const& layout : kLayouts)
        if (layout.inputs[0] == eInput && layout.outputs[0] == eOutput)
            return layout.id;
    return 0;
}

// Speakers by format, centre first and LFE last; those side by side belong together
static constexpr struct { int8_t m_aSpeakers[16]; } kOrders[] = {
    {},
    { { 0 } },
    { { 0, 1 } },
    { { 0, 1, 4, 5 } },
    { { 7, 0, 1, 6 } },
    { { 7, 0, 1, 4, 5, 8 } },
    { { 7, 0, 1, 4, 5, 6, 8 } },
    { { 7, 0, 1, 2, 3, 4, 5, 8 } },
    { { 7, 9, 10, 0, 1, 4, 5, 8 } },
    { { 7, 0, 1, 2, 3, 4, 5, 8 } },
    { { 7, 0, 1, 13, 14, 4, 5, 8 } },
    { { 7, 0, 1, 11, 12, 4, 5, 15, 16, 8 } },
    { { 7, 0, 1, 2, 3, 13, 14, 4, 5, 8 } },
    { { 7, 0, 1, 11, 12, 2, 3, 4, 5, 15, 16, 8 } },
    { { 7, 0, 1, 11, 12, 2, 3, 13, 14, 4, 5, 15, 16, 8 } },
};

static bool IsSingle(int iSpeaker)
{
    return iSpeaker == kSpeakerCs || iSpeaker == kSpeakerC || iSpeaker == kSpeakerLFE;
}

std::vector<TRoomBlock> MakeRoomBlocks(TAudioBusFormat eFormat)
{
    std::vector<TRoomBlock> v;
    // A format outside the table gets no channels and so an empty list.
    const int iChannels = eFormat > 0 && size_t(eFormat) < std::size(kOrders) ? NumChannelsForFormat(eFormat) : 0;
    const int* const pBus = ChannelIDsForFormat(eFormat);
    const auto channel = [=](int i) {
        return int(std::find(pBus, pBus + iChannels, int(kOrders[eFormat].m_aSpeakers[i])) - pBus);
    };
    for (int i = 0; i < iChannels;) {
        // Mono uses a speaker that is half of a pair in stereo, hence the test for more than one
        // channel.
        const bool bPair = iChannels > 1 && !IsSingle(kOrders[eFormat].m_aSpeakers[i]);
        v.push_back({ channel(i), bPair ? channel(i + 1) : -1, i + bPair });
        i += 1 + bPair;
    }
    return v;
}
}
