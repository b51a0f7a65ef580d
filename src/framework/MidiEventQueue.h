#pragma once
#include "platform/MidiEvent.h"
#include "platform/Shared.h"
#include <algorithm>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// Events in the order of their time, and of arrival where times are equal. One thread at a time, but Reset may come
// from any. Never allocates: memory beyond the reserve is only address space until a flood of events needs it.
class CMidiEventQueue
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    enum EStatus : int { kDone, kEmpty, kBeyondReserve, kFull };
    static constexpr size_t kMaxEvents = 4096;
    static constexpr long kNever = INT64_MAX;

    explicit CMidiEventQueue(long lReserve) : m_uReserve(size_t(lReserve)) { m_vHeap.reserve(kMaxEvents); }
    virtual ~CMidiEventQueue() = default;

    EStatus In(TEvent const& event, bool bLate); // bLate: behind others of the same time
    EStatus Out(TEvent& event, bool bRemove);
    EStatus Look(uint8_t& uStatus); // status of the first event; for a note-on of velocity 0 a note-off
    long Look()                     // the first event's time, or kNever
    {
        CheckReset();
        return m_vHeap.empty() ? kNever : m_vHeap.front().m_Event.m_lTime;
    }
    EStatus ClearEvent();                    // drops the first event
    void Reset() { m_bResetPending = true; } // empties the queue at its next use; any thread
    void CheckReset()
    {
        if (m_bResetPending.Take())
            DoReset();
    }
    size_t Size()
    {
        CheckReset();
        return m_vHeap.size();
    }
    template <class F> bool Any(F&& f) // whether f is true for any event; in no particular order
    {
        CheckReset();
        return std::any_of(m_vHeap.begin(), m_vHeap.end(), [&](TElement const& e) { return f(e.m_Event); });
    }
    void Move(long lFrames); // moves all events in time, when the host's position has jumped
    void TickleMemory();
    void FilterZeroLengthNote(); // drops a live note that begins and ends at the same time

private:
    void DoReset();

    struct TElement
    {
        TEvent m_Event;
        uint64_t m_uSequence;
    };
    static bool Later(TElement const& a, TElement const& b)
    {
        return a.m_Event.m_lTime != b.m_Event.m_lTime ? a.m_Event.m_lTime > b.m_Event.m_lTime
                                                      : a.m_uSequence > b.m_uSequence;
    }

    std::vector<TElement> m_vHeap;
    size_t m_uReserve;
    uint64_t m_uSequence = 0;
    TShared<bool> m_bResetPending{ false };
};
}
