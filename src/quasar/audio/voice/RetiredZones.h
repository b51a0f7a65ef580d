#pragma once
#include <atomic>
#include <memory>

inline namespace vxdsp {
class KAZoneInterface;
}

namespace QuasarAudioLib2 {

// Zones that voices have let go of. Somebody may have removed one while it was playing: then this is its last
// reference, and freeing its sound takes too long for the audio thread.
class RetiredZones
{
public:
    void Add(std::shared_ptr<KAZoneInterface> pZone) // with the preset's mutex held
    {
        const unsigned uAdded = m_uAdded.load(std::memory_order_relaxed);
        if (uAdded - m_uFreed.load(std::memory_order_acquire) == kMost)
            return; // full, because Free wasn't called for long: the zone is released here
        m_apZones[uAdded % kMost] = std::move(pZone);
        m_uAdded.store(uAdded + 1, std::memory_order_release);
    }
    void Free() // one thread at a time, but not the audio thread
    {
        unsigned u = m_uFreed.load(std::memory_order_relaxed);
        for (const unsigned uAdded = m_uAdded.load(std::memory_order_acquire); u != uAdded; ++u)
            m_apZones[u % kMost].reset();
        m_uFreed.store(u, std::memory_order_release);
    }

private:
    static constexpr unsigned kMost = 512;
    std::shared_ptr<KAZoneInterface> m_apZones[kMost];
    std::atomic<unsigned> m_uAdded{ 0 }, m_uFreed{ 0 };
};
}
