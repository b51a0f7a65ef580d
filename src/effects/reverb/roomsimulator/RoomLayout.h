#pragma once
#include "framework/PlugInShell.h"
#include <vector>

inline namespace vxdsp {

// Each format up to 7.1.6 into itself, mono and stereo also into all larger ones; ended by null
extern tIOConfig const* const* const kRoomLayouts;
long RoomLayoutID(TAudioBusFormat eInput, TAudioBusFormat eOutput); // 0: none of them

// A channel of a bus, or two that belong together and share their parameters
struct TRoomBlock
{
    int m_iFirst, m_iSecond; // -1: only one
    int m_iLast;             // position of its last channel among all, in the order that users see

    bool IsPair() const { return m_iSecond >= 0; }
    std::vector<int> Channels() const
    {
        return IsPair() ? std::vector{ m_iFirst, m_iSecond } : std::vector{ m_iFirst };
    }
};

// In the order in which users see them: centre first, LFE last
std::vector<TRoomBlock> MakeRoomBlocks(TAudioBusFormat eFormat);
}
