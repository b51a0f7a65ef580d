#pragma once
#include "platform/SpeakerLayouts.h"
#include <array>
#include <cstdint>

inline namespace vxdsp {

class CHost;

// Two channels that a surround meter compares, as its editor gets them
struct TCorrelationPair
{
    int64_t m_llFirst = 0, m_llSecond = 0; // channels; CCorrelationMeterFX::kSum stands for the chosen sum
    uint64_t m_uKind = 0;                  // the pair's number in the editor's picture, 0: not there
    bool m_bSwapped = false;               // the picture has the pair in the other order
    char m_acName[15] = "";
};
static_assert(sizeof(TCorrelationPair) == 40);

// All pairs of a layout: first those that mirror each other, then neighbours around the listener, then the LFE against
// the sum, and the centre with the speakers beyond its neighbours
struct TCorrelationPairs
{
    static constexpr long kMaxPairs = 16, kMaxChannels = 8;

    TCorrelationPairs() = default;
    TCorrelationPairs(CHost& host, TAudioBusFormat eLayout);

    std::array<TCorrelationPair, kMaxPairs> m_aPairs{};
    std::array<uint64_t, kMaxChannels> m_auChannelIDs{}; // the host's IDs
    long m_lCount = 0, m_lSymmetric = 0;
    long m_lLFE = -1;      // channel
    long m_lFeatured = -1; // pair whose readings are all shown

private:
    void Add(CHost* pHost, TAudioBusFormat eLayout, long lFirst, long lSecond);
};
}
