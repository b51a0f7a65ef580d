/*
 * Owns a block from std::aligned_alloc whose size is rounded up to whole 64-byte units, and hands
 * it over by swapping pointer and count.
 */
#pragma once
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

inline namespace vxdsp {

// A zeroed, 64-byte aligned array of numbers that owns its memory. Sized at set-up, never on the audio thread.
template <class T> class CAlignedBuffer
{
public:
    CAlignedBuffer() = default;
    explicit CAlignedBuffer(size_t uCount) { Allocate(uCount); }
    // Copies bytes, so T has to be trivially copyable. An empty source has no memory and is
    // skipped.
    CAlignedBuffer(const CAlignedBuffer& other) : CAlignedBuffer(other.m_uCount)
    {
        if (m_uCount)
            std::memcpy(m_p, other.m_p, m_uCount * sizeof(T));
    }
    CAlignedBuffer(CAlignedBuffer&& other) noexcept { Swap(other); }
    // The parameter is already a copy or a moved object, so a failed allocation can't damage this
    // one, and self-assignment works.
    CAlignedBuffer& operator=(CAlignedBuffer other) noexcept
    {
        Swap(other);
        return *this;
    }
    ~CAlignedBuffer() { std::free(m_p); }

    void Allocate(size_t uCount) // drops the old content
    {
        T* p = nullptr;
        if (uCount) {
            // Rounded up because aligned_alloc wants a multiple of the alignment: 10 floats, 40
            // bytes, take 64.
            const size_t uBytes = (uCount * sizeof(T) + 63) / 64 * 64;
            // The count is limited to 2^40 bytes, which also rejects counts whose byte size would
            // overflow.
            p = uCount <= (size_t(1) << 40) / sizeof(T) ? static_cast<T*>(std::aligned_alloc(64, uBytes)) : nullptr;
            if (!p)
                throw std::bad_alloc();
            std::memset(p, 0, uBytes);
        }
        // Freed only after the new block exists, so an exception leaves the old content intact.
        std::free(m_p);
        m_p = p;
        m_uCount = uCount;
    }
    void Clear()
    {
        if (m_uCount)
            std::memset(m_p, 0, m_uCount * sizeof(T));
    }
    void Swap(CAlignedBuffer& other) noexcept
    {
        std::swap(m_p, other.m_p);
        std::swap(m_uCount, other.m_uCount);
    }

    T* data() noexcept { return m_p; }
    const T* data() const noexcept { return m_p; }
    size_t size() const noexcept { return m_uCount; }
    bool empty() const noexcept { return !m_uCount; }
    // The index isn't checked; it must be below size().
    T& operator[](size_t i) noexcept { return m_p[i]; }
    const T& operator[](size_t i) const noexcept { return m_p[i]; }
    T* begin() noexcept { return m_p; }
    T* end() noexcept { return m_p + m_uCount; }
    const T* begin() const noexcept { return m_p; }
    const T* end() const noexcept { return m_p + m_uCount; }

private:
    T* m_p = nullptr;
    size_t m_uCount = 0;
};
}
