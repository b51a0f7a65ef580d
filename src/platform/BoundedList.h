/*
 * Keeps a fixed array and a count of the elements in use, so that adding and removing need no
 * allocation by the list itself. Elements stay contiguous and in order: removal closes the gap by
 * moving the later ones down. Indexing and access to the ends aren't checked, so callers test for
 * an empty list first.
 */
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>

inline namespace vxdsp {

// A list of at most N elements in its own memory, for the audio thread. Elements added to a full list are dropped.
template <class T, size_t N> class TBoundedList
{
public:
    bool push_back(T const& value)
    {
        if (m_uSize == N)
            return false;
        m_aValues[m_uSize++] = value;
        return true;
    }
    void insert_front(T const& value)
    {
        if (m_uSize == N)
            return;
        // Copies from the back, as the ranges overlap and a forward copy would overwrite elements
        // before they are moved.
        std::copy_backward(begin(), end(), end() + 1);
        m_aValues[0] = value;
        ++m_uSize;
    }
    T* erase(T* p)
    {
        // The answer points to the element that followed, so a loop goes on there without a step.
        std::copy(p + 1, end(), p);
        --m_uSize;
        return p;
    }
    template <class F> void erase_if(F&& gone) { m_uSize = size_t(std::remove_if(begin(), end(), gone) - begin()); }
    void clear() { m_uSize = 0; }

    size_t size() const { return m_uSize; }
    bool empty() const { return !m_uSize; }
    bool full() const { return m_uSize == N; }
    T* data() { return m_aValues.data(); }
    T const* data() const { return m_aValues.data(); }
    T& operator[](size_t i) { return m_aValues[i]; }
    T const& operator[](size_t i) const { return m_aValues[i]; }
    T& front() { return m_aValues[0]; }
    T const& front() const { return m_aValues[0]; }
    T& back() { return m_aValues[m_uSize - 1]; }
    T const& back() const { return m_aValues[m_uSize - 1]; }
    T* begin() { return data(); }
    T* end() { return data() + m_uSize; }
    T const* begin() const { return data(); }
    T const* end() const { return data() + m_uSize; }

private:
    std::array<T, N> m_aValues; // only the first m_uSize are set
    size_t m_uSize = 0;
};
}
