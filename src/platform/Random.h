#pragma once
#include <cstdint>

// A uniform 32-bit number, different in every run of the process. Any thread, the audio thread too.
uint32_t PlatformRandom32() noexcept;

// For tests: the numbers that follow are the same each time
void SeedPlatformRandom32(uint64_t uSeed) noexcept;
