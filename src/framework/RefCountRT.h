#pragma once
#include <atomic>
#include <cstdint>

inline namespace vxdsp {

// Base of objects that the audio thread plays while others own them: one count for the audio thread (RT) and one for
// all others. The owner deletes the object once a release or CountIsZero() says that neither side holds it.
class CRefCountRT
{
public:
    CRefCountRT() = default;
    CRefCountRT(const CRefCountRT&) = delete;
    CRefCountRT& operator=(const CRefCountRT&) = delete;
    virtual ~CRefCountRT() = default;

    void Retain() { m_uCounts.fetch_add(kOne, std::memory_order_relaxed); }
    void RetainRT() { m_uCounts.fetch_add(kOneRT, std::memory_order_relaxed); }
    bool Release() { return Drop(kOne, kOneRT - 1); } // true: nobody holds it any more
    bool ReleaseRT() { return Drop(kOneRT, ~(kOneRT - 1)); }
    bool CountIsZero() const { return m_uCounts.load(std::memory_order_acquire) == 0; }

private:
    static constexpr uint64_t kOne = 1, kOneRT = uint64_t(1) << 32;

    // Both counts are in one word, so that of two last releases exactly one sees 0. A count never falls below 0.
    bool Drop(uint64_t uOne, uint64_t uMask)
    {
        uint64_t u = m_uCounts.load(std::memory_order_relaxed);
        while (u & uMask)
            if (m_uCounts.compare_exchange_weak(u, u - uOne, std::memory_order_acq_rel, std::memory_order_relaxed))
                return u == uOne;
        return u == 0;
    }

    std::atomic<uint64_t> m_uCounts{ 0 };
};
}
