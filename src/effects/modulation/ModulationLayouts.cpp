/*
 * Builds four lists of channel layouts at compile time and publishes each as a pointer to its
 * first entry. Surround makes whole families of layouts and TList strings pointers to them
 * together in the order to show. Its array starts zeroed, which leaves the null behind the last
 * entry. The lists hold only addresses, so the layouts are static constants too.
 */
#include "effects/modulation/ModulationLayouts.h"
#include "framework/LayoutList.h"
#include <array>

inline namespace vxdsp {

static constexpr long kNumFormats = std::size(kSurroundFormats);

static constexpr tIOConfig kMonoToStereo = Layout(7, kBusMono, kBusStereo);

// eInput kBusNone: each layout into itself
static constexpr std::array<tIOConfig, kNumFormats> Surround(long lFirstID, TAudioBusFormat eInput)
{
    std::array<tIOConfig, kNumFormats> a{};
    // The families start at 14, 16 and 17 and step by 6 (14, 20, 26; 16, 22, 28; 17, 23, 29), so
    // their IDs never meet.
    for (long i = 0; i < kNumFormats; ++i)
        a[i] = Layout(lFirstID + 6 * i, eInput ? eInput : kSurroundFormats[i], kSurroundFormats[i]);
    return a;
}
static constexpr std::array kFromMono = Surround(14, kBusMono), kFromStereo = Surround(16, kBusStereo),
                            kSame = Surround(17, kBusNone);

namespace {
// A list of layouts that Add makes longer; the entry behind the last one is null
struct TList
{
    // Room for three single layouts, three whole families and the closing null; the first two
    // lists fill it exactly.
    std::array<tIOConfig const*, 3 + 3 * kNumFormats + 1> m_ap{};
    size_t m_uCount = 0;
    constexpr TList& Add(tIOConfig const& config)
    {
        m_ap[m_uCount++] = &config;
        return *this;
    }
    // Takes the first lCount layouts, so the flat formats have to come first in kSurroundFormats.
    constexpr TList& Add(std::array<tIOConfig, kNumFormats> const& a, long lCount = kNumFormats)
    {
        for (long i = 0; i < lCount; ++i)
            Add(a[i]);
        return *this;
    }
    constexpr TList& AddSame() // LCRS comes before quad
    {
        Add(kSame[1]).Add(kSame[0]);
        for (size_t i = 2; i < kNumFormats; ++i)
            Add(kSame[i]);
        return *this;
    }
};
} // namespace
static constexpr TList kLists[] = {
    TList().Add(kThroughMono).Add(kMonoToStereo).Add(kThroughStereo).Add(kFromMono).Add(kFromStereo).AddSame(),
    TList().Add(kThroughMono).Add(kMonoToStereo).Add(kFromMono).Add(kThroughStereo).Add(kFromStereo).AddSame(),
    TList()
        .Add(kThroughMono)
        .Add(kMonoToStereo)
        .Add(kThroughStereo)
        .Add(kFromMono, kNumFlatFormats)
        .Add(kFromStereo, kNumFlatFormats),
    TList().Add(kMonoToStereo),
};

tIOConfig const* const* const kMonoToSurround = kLists[0].m_ap.data();
tIOConfig const* const* const kPhaserLayouts = kLists[1].m_ap.data();
tIOConfig const* const* const kEnsembleLayouts = kLists[2].m_ap.data();
tIOConfig const* const* const kMonoToStereoOnly = kLists[3].m_ap.data();
}
