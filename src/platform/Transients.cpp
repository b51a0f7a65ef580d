/*
 * Sorts transients by ascending position, keeping the order of equal ones, and supplies an empty
 * swap callback.
 */
#include "platform/Transients.h"
#include <algorithm>

inline namespace vxdsp {

void CTransients::SortByPos()
{
    std::stable_sort(begin(), end(),
                     [](const CTransient& a, const CTransient& b) { return a.m_llPosition < b.m_llPosition; });
}

void SwapTransientCallback(void*, long, unsigned char) {}
}
