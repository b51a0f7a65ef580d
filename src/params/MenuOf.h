#pragma once
#include "params/ParamTable.h"
#include <array>

inline namespace vxdsp {

// The menu of a table whose rows have an m_pName: { .sharedMenu = kMenuOf<kTimes> }
template <auto const& kRows>
static constexpr auto kMenuOf = [] {
    std::array<TParamEntry, std::size(kRows)> a;
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = { kRows[i].m_pName };
    return a;
}();
}
