#pragma once
#include "platform/Shared.h"
#include <algorithm>
#include <cstddef>
#include <cstdint>

inline namespace vxdsp {

// The last values that the audio thread has made, for an editor that looks now and then. The oldest are forgotten.
template <size_t uRoom> class CRecentValues
{
public:
    void Add(int i)
    {
        m_auValues[m_uMade % uRoom] = uint8_t(i);
        ++m_uMade;
    }
    void Clear() { m_uSeen = m_uMade.Get(); }
    bool HasNews() { return m_uTold.Exchange(m_uMade) != m_uMade; } // since it was last asked
    template <class F> void Take(F&& f)
    {
        const uint32_t uEnd = m_uMade, uSeen = m_uSeen.Exchange(uEnd);
        for (uint32_t u = std::max(uSeen, uEnd > uRoom ? uEnd - uint32_t(uRoom) : 0u); u != uEnd; ++u)
            f(int(m_auValues[u % uRoom]));
    }

private:
    TShared<uint8_t> m_auValues[uRoom];
    TShared<uint32_t> m_uMade{ 0 }, m_uSeen{ 0 }, m_uTold{ 0 };
};
}
