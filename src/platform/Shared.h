#pragma once
#include <atomic>
#include <type_traits>

inline namespace vxdsp {

// One value that two threads use: a relaxed atomic that reads and writes like its type. It doesn't order other memory
// accesses; values that must fit together cross through THandOver.
template <class T> class TShared
{
public:
    constexpr TShared() noexcept : m_Value(T()) {}
    constexpr TShared(T value) noexcept : m_Value(value) {}
    TShared(const TShared& other) noexcept : m_Value(other.Get()) {}
    TShared& operator=(const TShared& other) noexcept
    {
        Set(other.Get());
        return *this;
    }

    T Get() const noexcept { return m_Value.load(std::memory_order_relaxed); }
    void Set(T value) noexcept { m_Value.store(value, std::memory_order_relaxed); }
    operator T() const noexcept { return Get(); }
    T operator=(T value) noexcept
    {
        Set(value);
        return value;
    }

    // Reads the value and sets another one in a single step, so that no change in between is lost
    T Exchange(T value) noexcept { return m_Value.exchange(value, std::memory_order_acq_rel); }

    // Clears a flag and answers whether it was set; costs next to nothing if it wasn't
    bool Take() noexcept requires std::is_same_v<T, bool> { return Get() && Exchange(false); }
    T operator+=(T value) noexcept requires std::is_integral_v<T>
    {
        return m_Value.fetch_add(value, std::memory_order_relaxed) + value;
    }
    T operator-=(T value) noexcept requires std::is_integral_v<T>
    {
        return m_Value.fetch_sub(value, std::memory_order_relaxed) - value;
    }
    T operator|=(T value) noexcept requires std::is_integral_v<T>
    {
        return m_Value.fetch_or(value, std::memory_order_relaxed) | value;
    }
    T operator&=(T value) noexcept requires std::is_integral_v<T>
    {
        return m_Value.fetch_and(value, std::memory_order_relaxed) & value;
    }
    T operator++() noexcept requires std::is_integral_v<T> { return *this += T(1); }
    T operator--() noexcept requires std::is_integral_v<T> { return *this -= T(1); }

private:
    std::atomic<T> m_Value;
    static_assert(std::atomic<T>::is_always_lock_free);
};
}
