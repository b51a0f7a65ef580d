/*
 * Carries log texts from many writers to one reader through a fixed ring of slots, without locks.
 * A writer claims the next number, copies its text into that number's slot and passes the turn to
 * the reader; a main loop timer drains the ring into the handler. The read position is a plain
 * number, so reading and flushing must stay on one thread.
 */
#include "platform/RealtimeLogger.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

inline namespace vxdsp {

// A ring of texts. A slot's turn says who may use it: at n the writer of text n, at n + 1 its reader.
class VXRealtimeLogger
{
public:
    explicit VXRealtimeLogger(int iCapacity) : m_vSlots(size_t(std::max(iCapacity, 64)))
    {
        for (size_t i = 0; i < m_vSlots.size(); ++i)
            m_vSlots[i].m_uTurn = i;
    }
    // The timer holds a bare this, so it has to stop before the object goes.
    ~VXRealtimeLogger() { KolxTimerInvalidate(m_pTimer.Get()); }

    void Write(char const* pText, size_t uBytes)
    {
        size_t uNumber = m_uWritten.load(std::memory_order_relaxed);
        for (;;) {
            TSlot& slot = m_vSlots[uNumber % m_vSlots.size()];
            const size_t uTurn = slot.m_uTurn.load(std::memory_order_acquire);
            if (uTurn == uNumber && m_uWritten.compare_exchange_weak(uNumber, uNumber + 1, std::memory_order_relaxed)) {
                // The bytes need no closing zero: the scan ends at uBytes or 1023, which leaves
                // room for the zero below.
                const size_t n = strnlen(pText, std::min(uBytes, sizeof slot.m_acText - 1));
                std::memcpy(slot.m_acText, pText, n);
                slot.m_acText[n] = 0;
                // Release publishes the finished copy: Read sees the new turn only together with
                // the text.
                slot.m_uTurn.store(uNumber + 1, std::memory_order_release);
                return;
            }
            if (uTurn < uNumber)
                return; // the ring is full
            uNumber = m_uWritten.load(std::memory_order_relaxed);
        }
    }

    bool Read(char* pText)
    {
        TSlot& slot = m_vSlots[m_uRead % m_vSlots.size()];
        if (slot.m_uTurn.load(std::memory_order_acquire) != m_uRead + 1)
            return false;
        if (pText)
            std::strcpy(pText, slot.m_acText);
        // Frees the slot for the next round: with 64 slots, text 3 leaves turn 67 in slot 3, and
        // 67 % 64 is 3 again.
        slot.m_uTurn.store(m_uRead + m_vSlots.size(), std::memory_order_release);
        ++m_uRead;
        return true;
    }

    void Ingest(double dInterval, VXLogHandler handler)
    {
        m_Handler = std::move(handler);
        KolxTimerInvalidate(m_pTimer.Get());
        m_pTimer = KolxAdopt(KolxTimerCreate(
            MainLoop::Now() + dInterval, dInterval, 0.0,
            [](__KolxRunLoopTimer*, void* p) { static_cast<VXRealtimeLogger*>(p)->Deliver(); }, this));
        KolxTimerAdd(m_pTimer.Get());
    }

private:
    struct TSlot
    {
        std::atomic<size_t> m_uTurn;
        char m_acText[1024];
    };
    void Deliver()
    {
        char acText[1024];
        // The slot is free again before the handler runs. The number passed also counts texts that
        // are claimed but not yet fully copied.
        while (Read(acText))
            m_Handler(acText, int(m_uWritten.load(std::memory_order_relaxed) - m_uRead));
    }

    std::vector<TSlot> m_vSlots;
    std::atomic<size_t> m_uWritten{ 0 };
    size_t m_uRead = 0;
    VXLogHandler m_Handler;
    KolxRef<__KolxRunLoopTimer> m_pTimer;
};

VXRealtimeLogger* VXRealtimeLoggerCreate(int iCapacity) { return new VXRealtimeLogger(iCapacity); }
void VXRealtimeLoggerRelease(VXRealtimeLogger* pLogger) { delete pLogger; }
void VXRealtimeLogBytes(VXRealtimeLogger* pLogger, void const* pText, unsigned long uBytes)
{
    pLogger->Write(static_cast<char const*>(pText), uBytes);
}
void VXRealtimeLogFlush(VXRealtimeLogger* pLogger)
{
    while (pLogger->Read(nullptr)) {
    }
}
void VXRealtimeLogIngestPeriodic(VXRealtimeLogger* pLogger, int iIntervalMs, VXLogHandler handler)
{
    pLogger->Ingest(0.001 * iIntervalMs, std::move(handler));
}
}
