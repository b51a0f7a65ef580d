#pragma once
#include <utility>

inline namespace vxdsp {

// A static object that is never destroyed. While a process ends, threads may still play, and plug-ins that the host
// keeps in static objects are deleted after the library's static objects. What they read must still be there.
template <class T> union TForever
{
    template <class... TArgs> constexpr TForever(TArgs&&... args) : m_Object(std::forward<TArgs>(args)...) {}
    TForever(TForever const&) = delete;
    ~TForever() {}

    constexpr T& operator*() { return m_Object; }
    constexpr T const& operator*() const { return m_Object; }
    constexpr T* operator->() { return &m_Object; }
    constexpr T const* operator->() const { return &m_Object; }

    T m_Object;
};
template <class T> TForever(T) -> TForever<T>;
}
