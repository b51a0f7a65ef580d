#pragma once
#include <cstdint>

inline namespace vxdsp {

// A uniform 32-bit number, different in every run of the process. Any thread, the audio thread too.
uint32_t PlatformRandom32() noexcept;

// Makes the following numbers the same each time, for tests and equal bounces
void SeedPlatformRandom32(uint64_t uSeed) noexcept;

// A random generator that an engine and its voices share. Callers may also step the state themselves; the order of
// draws is part of a sound. One thread at a time.
class VXRandomnessSource
{
public:
    // bReproducible: begins with uSeed; otherwise every source begins elsewhere
    VXRandomnessSource(char const* pName, uint32_t uSeed, bool bReproducible)
        : state(bReproducible ? uSeed : PlatformRandom32()), m_pName(pName)
    {}

    uint32_t Next() { return state = state * 196314165u + 907633515u; }
    float Uniform() { return float(Next() >> 9) * 0x1p-23f; }        // 0 to below 1
    float Bipolar() { return float(Next() >> 9) * 0x1p-22f - 1.0f; } // -1 to below 1
    char const* Name() const { return m_pName; }

    uint32_t state;

private:
    char const* m_pName; // a literal
};
}
