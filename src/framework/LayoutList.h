#pragma once
#include "framework/PlugInShell.h"
#include <array>

// A table of layouts as GetIOConfigList answers it: pointers, ended by null
template <auto const& kLayouts>
static constexpr auto kLayoutListOf = [] {
    std::array<tIOConfig const*, std::size(kLayouts) + 1> a{};
    for (size_t i = 0; i < std::size(kLayouts); ++i)
        a[i] = &kLayouts[i];
    return a;
}();
