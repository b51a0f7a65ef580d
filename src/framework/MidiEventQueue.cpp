/*
 * Queues MIDI events in a binary heap ordered by Later, with the next event at the front. In adds
 * events, Out and ClearEvent take the front one away, and Look only reads its status. Those calls,
 * Move and FilterZeroLengthNote begin with CheckReset, before they touch the heap. Whatever
 * changes the heap must leave it in heap order, or the front is no longer the next event.
 */
#include "framework/MidiEventQueue.h"
#include "platform/Memory.h"
#include <algorithm>

inline namespace vxdsp {

void CMidiEventQueue::DoReset()
{
    // Clearing keeps the vector's capacity, so refilling it to the same size allocates nothing.
    m_vHeap.clear();
    m_uSequence = 0;
}

CMidiEventQueue::EStatus CMidiEventQueue::In(TEvent const& event, bool bLate)
{
    CheckReset();
    if (m_vHeap.size() >= kMaxEvents)
        return kFull;
    // Beyond the reserve the event is still queued and the status merely says so; only kFull turns
    // it away.
    const bool bBeyond = m_vHeap.size() >= m_uReserve;
    // With bLate, arrival number 5 is stored as 1005, the number of an event 1000 arrivals later.
    m_vHeap.push_back({ event, m_uSequence++ + (bLate ? 1000 : 0) });
    m_vHeap.back().m_Event.m_lTime = std::max(event.m_lTime, -kNever / 2); // differences to it don't overflow
    // The parent of the last element is at n / 2 - 1: for n = 5, element 4 has parent 1.
    if (const size_t n = m_vHeap.size();
        n > 1 && Later(m_vHeap[n / 2 - 1], m_vHeap.back())) // else it is in place already: most come in order
        std::push_heap(m_vHeap.begin(), m_vHeap.end(), Later);
    return bBeyond ? kBeyondReserve : kDone;
}

CMidiEventQueue::EStatus CMidiEventQueue::Out(TEvent& event, bool bRemove)
{
    CheckReset();
    if (m_vHeap.empty())
        return kEmpty;
    if (bRemove) {
        std::pop_heap(m_vHeap.begin(), m_vHeap.end(), Later);
        event = std::move(m_vHeap.back().m_Event);
        m_vHeap.pop_back();
    } else {
        event = m_vHeap.front().m_Event;
    }
    return kDone;
}

CMidiEventQueue::EStatus CMidiEventQueue::Look(uint8_t& uStatus)
{
    CheckReset();
    if (m_vHeap.empty())
        return kEmpty;
    TEvent const& event = m_vHeap.front().m_Event;
    uStatus = event.Kind() == 0x80 ? event.status & 0x8F : event.status;
    return kDone;
}

CMidiEventQueue::EStatus CMidiEventQueue::ClearEvent()
{
    CheckReset();
    if (m_vHeap.empty())
        return kEmpty;
    std::pop_heap(m_vHeap.begin(), m_vHeap.end(), Later);
    m_vHeap.pop_back();
    return kDone;
}

void CMidiEventQueue::Move(long lFrames)
{
    CheckReset();
    // Equal shifts keep the differences between the times.
    for (TElement& element : m_vHeap)
        element.m_Event.m_lTime += lFrames;
}

void CMidiEventQueue::TickleMemory() { TickleMemoryRange(m_vHeap.data(), m_vHeap.size() * sizeof(TElement)); }

// Removes at most one pair per call: a note end and a start of the same note at the same time. A
// note-on with velocity 0 counts as an end.
void CMidiEventQueue::FilterZeroLengthNote()
{
    CheckReset();
    const auto IsEnd = [](TEvent const& e) {
        return e.m_bRealtime && (e.Kind() == 0x80 || (e.Kind() == 0x90 && e.GetData2() == 0));
    };
    const auto IsStart = [](TEvent const& e) { return e.m_bRealtime && e.Kind() == 0x90 && e.GetData2() > 0; };
    for (size_t i = 0; i < m_vHeap.size(); ++i) {
        TEvent const& end = m_vHeap[i].m_Event;
        if (!IsEnd(end))
            continue;
        const auto j = std::find_if(m_vHeap.begin(), m_vHeap.end(), [&](TElement const& element) {
            return IsStart(element.m_Event) && element.m_Event.GetData1() == end.GetData1() &&
                   element.m_Event.m_lTime == end.m_lTime;
        });
        if (j == m_vHeap.end())
            continue;
        const size_t u = size_t(j - m_vHeap.begin());
        // The higher index goes first, because erasing the lower one would shift it.
        m_vHeap.erase(m_vHeap.begin() + long(std::max(i, u)));
        m_vHeap.erase(m_vHeap.begin() + long(std::min(i, u)));
        // Erasing from the middle moves elements to other places in the heap, so the order must be
        // rebuilt.
        std::make_heap(m_vHeap.begin(), m_vHeap.end(), Later);
        return;
    }
}
}
