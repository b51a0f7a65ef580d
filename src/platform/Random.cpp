#include "platform/Random.h"
#include <atomic>
#include <random>

inline namespace vxdsp {

static uint64_t FirstSeed()
{
    std::random_device device;
    return uint64_t(device()) << 32 | device();
}

static std::atomic<uint64_t> s_uCounter{ FirstSeed() };

// Mixes a counter until neighbouring values have nothing in common (splitmix64). It needs no lock.
uint32_t PlatformRandom32() noexcept
{
    constexpr uint64_t kStep = 0x9E3779B97F4A7C15u;
    uint64_t u = s_uCounter.fetch_add(kStep, std::memory_order_relaxed) + kStep;
    u = (u ^ (u >> 30)) * 0xBF58476D1CE4E5B9u;
    u = (u ^ (u >> 27)) * 0x94D049BB133111EBu;
    return uint32_t((u ^ (u >> 31)) >> 32);
}

void SeedPlatformRandom32(uint64_t uSeed) noexcept { s_uCounter.store(uSeed, std::memory_order_relaxed); }
}
