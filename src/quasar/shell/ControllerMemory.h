#pragma once
#include "quasar/Types.h"
#include <algorithm>

// Where the player has bender, wheel, pedals and faders. The engine forgets it whenever it begins anew, and nobody moves
// them again only for that. All of it belongs to the audio thread.
class ControllerMemory
{
public:
    static constexpr int kMost = 64;

    void Remember(QuasarMidiEvent const& event)
    {
        constexpr int kBend = 0xE0;
        if (event.status != kBend && !IsPosition(event))
            return;
        QuasarMidiEvent* const pEnd = m_aEvents + m_iEvents;
        QuasarMidiEvent* const p = std::find_if(m_aEvents, pEnd, [&](QuasarMidiEvent const& known) {
            return known.status == event.status && known.channel == event.channel &&
                   (event.status == kBend || known.data1 == event.data1);
        });
        if (p == m_aEvents + kMost)
            return;
        m_iEvents += p == pEnd;
        *p = event;
        p->sampleOffset = 0;
    }
    int PutBefore(QuasarMidiEvent* pEvents, int iEvents) const // that have room for them; how many
    {
        std::move_backward(pEvents, pEvents + iEvents, pEvents + iEvents + m_iEvents);
        std::copy_n(m_aEvents, m_iEvents, pEvents);
        return m_iEvents;
    }

private:
    static bool IsPosition(QuasarMidiEvent const& event) // neither data entry nor a command
    {
        const int i = event.data1;
        return event.status == 0xB0 && i < 120 && i != 6 && i != 38 && !(i >= 96 && i <= 101);
    }

    int m_iEvents = 0;
    QuasarMidiEvent m_aEvents[kMost] = {};
};
