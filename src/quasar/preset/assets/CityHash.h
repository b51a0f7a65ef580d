#pragma once
#include <cstdint>
#include <string_view>

inline namespace vxdsp {

// CityHash64 in version 1.0.2. Names of stored files hold its numbers: later versions give others.
uint64_t CityHash64(std::string_view s);
}
