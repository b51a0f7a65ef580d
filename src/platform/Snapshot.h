#pragma once
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

inline namespace vxdsp {

// An object that any thread may read, the audio thread too, while one thread at a time replaces it. Nobody waits:
// a replaced object is deleted at once if nobody reads, otherwise by a later replacement.
template <class T> class TSnapshot
{
public:
    void Replace(std::unique_ptr<const T> p)
    {
        m_p = p.get();
        m_vOld.push_back(std::exchange(m_pNewest, std::move(p)));
        DeleteOld();
    }
    void DeleteOld()
    {
        if (m_iReaders == 0)
            m_vOld.clear();
    }

    // Calls f with the object, or with null before the first one; the object stays alive until f returns
    template <class F> auto Read(F&& f) const
    {
        const struct TReader
        {
            explicit TReader(std::atomic<int>& iReaders) : m_iReaders(iReaders) { ++m_iReaders; }
            ~TReader() { --m_iReaders; }
            std::atomic<int>& m_iReaders;
        } reader(m_iReaders);
        return f(m_p.load());
    }

private:
    std::unique_ptr<const T> m_pNewest;
    std::vector<std::unique_ptr<const T>> m_vOld;
    std::atomic<const T*> m_p{ nullptr };
    mutable std::atomic<int> m_iReaders{ 0 };
};
}
