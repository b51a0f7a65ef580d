#pragma once
#include <atomic>
#include <memory>
#include <utility>

inline namespace vxdsp {

// Hands large objects (responses, tables) to the audio thread, which plays the newest one. Replaced objects come back
// to the publishing side and are deleted there. One thread publishes at a time; neither side waits.
template <class T> class TObjectHandOver
{
public:
    TObjectHandOver() = default;
    ~TObjectHandOver()
    {
        delete m_pWaiting.load();
        delete m_pPlaying;
        delete m_pFading;
        DeleteReturned();
    }
    TObjectHandOver(const TObjectHandOver&) = delete;
    TObjectHandOver& operator=(const TObjectHandOver&) = delete;

    void Publish(std::unique_ptr<const T> pObject)
    {
        delete m_pWaiting.exchange(new TNode{ std::move(pObject), nullptr }, std::memory_order_acq_rel);
        DeleteReturned();
    }
    void DeleteReturned()
    {
        for (TNode* p = m_pReturned.exchange(nullptr, std::memory_order_acquire); p;)
            delete std::exchange(p, p->m_pNext);
    }

    // For the audio thread:
    bool HasNew() const { return m_pWaiting.load(std::memory_order_relaxed) != nullptr; }
    const T* Playing() const { return m_pPlaying ? m_pPlaying->m_pObject.get() : nullptr; }
    const T* TakeNew() // the object played before must not be used any more; null before the first one
    {
        TakeNewAndFade();
        EndFade();
        return Playing();
    }

    // The same for cross-fades: until EndFade, the object played before may still be used. One fade at a time.
    void TakeNewAndFade()
    {
        if (TNode* const pNew = m_pWaiting.exchange(nullptr, std::memory_order_acquire))
            m_pFading = std::exchange(m_pPlaying, pNew);
    }
    const T* Fading() const { return m_pFading ? m_pFading->m_pObject.get() : nullptr; }
    void EndFade()
    {
        if (TNode* const pOld = std::exchange(m_pFading, nullptr)) {
            pOld->m_pNext = m_pReturned.load(std::memory_order_relaxed);
            while (!m_pReturned.compare_exchange_weak(pOld->m_pNext, pOld, std::memory_order_release,
                                                      std::memory_order_relaxed)) {
            }
        }
    }

private:
    struct TNode
    {
        std::unique_ptr<const T> m_pObject;
        TNode* m_pNext;
    };
    std::atomic<TNode*> m_pWaiting{ nullptr }, m_pReturned{ nullptr };
    TNode *m_pPlaying = nullptr, *m_pFading = nullptr; // only the audio thread uses them
};
}
