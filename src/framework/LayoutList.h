#pragma once
#include "framework/PlugInShell.h"
#include <array>

inline namespace vxdsp {

// A table of layouts in the form that GetIOConfigList answers: pointers, null at the end
template <auto const& kLayouts>
static constexpr auto kLayoutListOf = [] {
    std::array<tIOConfig const*, std::size(kLayouts) + 1> a{};
    for (size_t i = 0; i < std::size(kLayouts); ++i)
        a[i] = &kLayouts[i];
    return a;
}();

// Surround formats in the order of the layouts' numbers, which go up by 6 from one format to the next: mono to the
// format is 14, 20 ..., stereo to it 16, 22 ..., and the format to itself 17, 23 ...
inline constexpr TAudioBusFormat kSurroundFormats[] = { kBusQuad,     kBusLCRS, kBus51,  kBus61,  kBus71,  kBusSDDS,
                                                        kBus71Legacy, kBus512,  kBus514, kBus712, kBus714, kBus716 };
inline constexpr long kNumFlatFormats = 7; // the first ones, which have no height channels

// One input bus and one output bus
constexpr tIOConfig Layout(long lID, TAudioBusFormat eIn, TAudioBusFormat eOut)
{
    return { lID, 1, { eIn }, 1, { eOut } };
}

// Layouts with the same bus at input and output
inline constexpr tIOConfig kThroughMono = Layout(3, kBusMono, kBusMono),
                           kThroughStereo = Layout(10, kBusStereo, kBusStereo),
                           kThroughQuad = Layout(17, kBusQuad, kBusQuad), kThroughLCRS = Layout(23, kBusLCRS, kBusLCRS),
                           kThrough51 = Layout(29, kBus51, kBus51), kThrough61 = Layout(35, kBus61, kBus61),
                           kThrough71 = Layout(41, kBus71, kBus71), kThroughSDDS = Layout(47, kBusSDDS, kBusSDDS),
                           kThrough71Legacy = Layout(53, kBus71Legacy, kBus71Legacy),
                           kThrough512 = Layout(59, kBus512, kBus512), kThrough514 = Layout(65, kBus514, kBus514),
                           kThrough712 = Layout(71, kBus712, kBus712), kThrough714 = Layout(77, kBus714, kBus714),
                           kThrough716 = Layout(83, kBus716, kBus716);
inline constexpr tIOConfig const* kThroughLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughQuad,
                                                        &kThroughLCRS, &kThrough51,     &kThrough61,
                                                        &kThrough71,   &kThroughSDDS,   &kThrough71Legacy,
                                                        &kThrough512,  &kThrough514,    &kThrough712,
                                                        &kThrough714,  &kThrough716,    nullptr };
}
