#pragma once
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>

inline namespace vxdsp {

// Computes a result from values that any thread may change, without waiting. Call Run after changing a TShared value
// that compute() reads. If another thread is already computing, that thread computes once more, so the last result
// includes every change.
class CRecompute
{
public:
    template <class F> void Run(F&& compute)
    {
        if (m_uRequests.fetch_add(1, std::memory_order_acq_rel) != 0)
            return;
        unsigned uSeen;
        do {
            uSeen = m_uRequests.load(std::memory_order_acquire);
            compute();
        } while (!m_uRequests.compare_exchange_strong(uSeen, 0, std::memory_order_acq_rel));
    }

private:
    std::atomic<unsigned> m_uRequests{ 0 };
};

// Hands a whole set of values to the audio thread. Any thread publishes; one reader takes the newest complete set.
// Neither side waits for the other, so a change made on the audio thread itself may publish too.
template <class T> class THandOver
{
public:
    THandOver() = default;
    explicit THandOver(const T& first)
    {
        for (T& set : m_aSets)
            set = first;
    }

    // Any thread: this set replaces whatever has not been read yet
    void Publish(const T& set)
    {
        unsigned uFree = m_uFree.load(std::memory_order_relaxed);
        while (!uFree || !m_uFree.compare_exchange_weak(uFree, uFree & (uFree - 1), std::memory_order_acquire))
            if (!uFree)
                uFree = m_uFree.load(std::memory_order_relaxed); // happens only with more than four writers at once
        const unsigned iSet = unsigned(std::countr_zero(uFree));
        m_aSets[iSet] = set;
        const unsigned iOld = m_uWaiting.exchange(iSet | kFresh, std::memory_order_acq_rel) & ~kFresh;
        m_uFree.fetch_or(1u << iOld, std::memory_order_release);
    }

    // Any thread: publishes what make() computes, see CRecompute
    template <class F> void Update(F&& make)
    {
        m_Recompute.Run([&] { Publish(make()); });
    }

    // For the reader: true if a set has arrived since the last Latest()
    bool HasNew() const noexcept { return m_uWaiting.load(std::memory_order_relaxed) & kFresh; }

    // For the reader: the newest whole set; it stays valid and unchanged until the next call
    const T& Latest() noexcept
    {
        if (HasNew())
            m_iRead = m_uWaiting.exchange(m_iRead, std::memory_order_acq_rel) & ~kFresh;
        return m_aSets[m_iRead];
    }

private:
    static constexpr unsigned kSets = 6, kFresh = 8;

    T m_aSets[kSets]{}; // one is being read, one waits, the others are free to write
    std::atomic<unsigned> m_uFree{ (1u << kSets) - 4 };
    std::atomic<unsigned> m_uWaiting{ 1 };
    CRecompute m_Recompute;
    unsigned m_iRead = 0; // the set that the reader has
};

// The same for large objects that are created once and filled again and again. One object waits in here; either side
// exchanges its own for it. One thread fills, one reads, and neither waits.
template <class T> class TExchange
{
public:
    explicit TExchange(std::unique_ptr<T> pFirst) : m_uWaiting(reinterpret_cast<uintptr_t>(pFirst.release())) {}
    ~TExchange() { Own(m_uWaiting.load()); }
    TExchange(const TExchange&) = delete;
    TExchange& operator=(const TExchange&) = delete;

    void Put(std::unique_ptr<T>& p) { Swap(p, kFresh); } // gives the filled object; p is then another one, to be filled
    bool HasNew() const { return m_uWaiting.load(std::memory_order_relaxed) & kFresh; }
    void Take(std::unique_ptr<T>& p) { Swap(p, 0); } // only if HasNew(): gives an old object for the newest one

private:
    static constexpr uintptr_t kFresh = 1;
    static_assert(alignof(T) > 1);
    static std::unique_ptr<T> Own(uintptr_t u) { return std::unique_ptr<T>(reinterpret_cast<T*>(u & ~kFresh)); }
    void Swap(std::unique_ptr<T>& p, uintptr_t uFlag)
    {
        p = Own(m_uWaiting.exchange(reinterpret_cast<uintptr_t>(p.release()) | uFlag, std::memory_order_acq_rel));
    }
    std::atomic<uintptr_t> m_uWaiting;
};
}
