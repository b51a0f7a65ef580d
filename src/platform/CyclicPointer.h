#pragma once
#include <algorithm>

inline namespace vxdsp {

// A position in a ring buffer. For callers outside the library.
template <class T> class CyclicPointer
{
public:
    CyclicPointer() = default; // without a buffer: may be moved, not read
    CyclicPointer(T* pStart, long lLength) : m_p(pStart), m_pStart(pStart), m_lLength(lLength) {}

    T* Get() const { return m_p; }
    long Position() const { return m_p - m_pStart; }
    CyclicPointer& operator+=(long l) // by any distance, also backwards
    {
        if (m_lLength > 0) {
            const long lPlace = (Position() + l) % m_lLength;
            m_p = m_pStart + (lPlace < 0 ? lPlace + m_lLength : lPlace);
        }
        return *this;
    }
    CyclicPointer& operator-=(long l) { return *this += -l; }

    // Read or write from this position on, without moving; at most the buffer's length
    void Read(T* pTo, long lCount) const
    {
        const long lFirst = std::min(lCount, m_lLength - Position());
        std::copy_n(m_p, lFirst, pTo);
        std::copy_n(m_pStart, lCount - lFirst, pTo + lFirst);
    }
    void Write(const T* pFrom, long lCount) const
    {
        const long lFirst = std::min(lCount, m_lLength - Position());
        std::copy_n(pFrom, lFirst, m_p);
        std::copy_n(pFrom + lFirst, lCount - lFirst, m_pStart);
    }

private:
    T *m_p = nullptr, *m_pStart = nullptr;
    long m_lLength = 0;
};
}
