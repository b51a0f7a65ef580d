#pragma once
#include <unistd.h>
#include <clocale>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// Numbers of the C library have a decimal comma from then on, as in many hosts. It brings its own locale, for machines
// without one.
inline bool UseDecimalComma()
{
    // What localedef writes: its mark, six items, where they begin, and they themselves
    static constexpr uint32_t kNumeric[] = { 0x20031114, 6,          32,     34,  36,  40,         44,
                                             48,         0x002E002C, 0x0303, ',', '.', 0x2D465455, '8' };
    const auto folder = std::filesystem::temp_directory_path() / ("vxdsp-locale-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder / "comma");
    std::ofstream(folder / "comma" / "LC_NUMERIC", std::ios::binary)
        .write(reinterpret_cast<char const*>(kNumeric), sizeof kNumeric);
    setenv("LOCPATH", folder.c_str(), 1);
    const bool bSet = std::setlocale(LC_NUMERIC, "comma");
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder);
    return bSet;
}
