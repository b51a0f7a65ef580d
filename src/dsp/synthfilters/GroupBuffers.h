#pragma once
#include "dsp/oscillators/LaneGroup.h"
#include "platform/LaneLimits.h"

inline namespace vxdsp {

// The buffers of four nodes side by side, or of two times four: then V has eight lanes and each four a buffer of its
// own
template <class T, class V> struct TGroupBuffers
{
    static constexpr long kGroups = long(sizeof(V) / sizeof(TFloat4));

    V Load(long i) const // i: floats from the start, a multiple of four
    {
        if constexpr (kGroups == 2)
            return Join8(Load4(m_ap[0] + i), Load4(m_ap[1] + i));
        else
            return Load4(m_ap[0] + i);
    }
    void Store(long i, V v) const
    {
        if constexpr (kGroups == 2) {
            Store4(m_ap[0] + i, __builtin_shufflevector(v, v, 0, 1, 2, 3));
            Store4(m_ap[1] + i, __builtin_shufflevector(v, v, 4, 5, 6, 7));
        } else {
            Store4(m_ap[0] + i, v);
        }
    }

    T* m_ap[kGroups];
};
}
