#pragma once
#include "platform/BoundedList.h"
#include "quasar/Types.h"
#include <algorithm>

inline namespace vxdsp {

// The positions of pitch bender, wheel, pedals and faders. The engine forgets them whenever it begins anew, and the
// player doesn't move them again only for that. All of it belongs to the audio thread.
class ControllerMemory
{
public:
    static constexpr int kMost = 256; // hosts may set a dozen on each channel

    void Remember(QuasarMidiEvent const& event)
    {
        constexpr int kBend = 0xE0;
        if (event.status != kBend && !IsPosition(event))
            return;
        m_Events.erase_if([&](QuasarMidiEvent const& known) {
            return known.status == event.status && known.channel == event.channel &&
                   (event.status == kBend || known.data1 == event.data1);
        });
        if (m_Events.full())
            m_Events.erase(m_Events.begin());
        m_Events.push_back(event);
        m_Events.back().sampleOffset = 0;
    }
    // Inserts the positions before the events, which need room for them. Answers how many there are
    int PutBefore(QuasarMidiEvent* pEvents, int iEvents) const
    {
        std::move_backward(pEvents, pEvents + iEvents, pEvents + iEvents + m_Events.size());
        std::copy(m_Events.begin(), m_Events.end(), pEvents);
        return int(m_Events.size());
    }

private:
    static bool IsPosition(QuasarMidiEvent const& event) // neither data entry nor a command
    {
        const int i = event.data1;
        return event.status == 0xB0 && i < 120 && i != 6 && i != 38 && !(i >= 96 && i <= 101);
    }

    // In the order of their last moves, because channels may share a control
    TBoundedList<QuasarMidiEvent, kMost> m_Events;
};
}
