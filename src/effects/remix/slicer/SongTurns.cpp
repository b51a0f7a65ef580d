/*
 * Passes automation values between threads through one word per pattern and parameter, so a newer
 * value replaces an older one that nobody has taken yet. Add fills the slot before it raises the
 * flag; Take asks the flag and lets TakeUntil empty the slots.
 */
#include "effects/remix/slicer/SongTurns.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

using namespace Chopshop;

// A thread that afterwards learns of the turn in another way finds it here
void CSongTurns::Add(int iPattern, long lIndex, float fValue)
{
    // The count starts at 1, so even the value 0.0f makes a word other than 0, which stands for an
    // empty slot.
    m_aaTurns[size_t(iPattern)][OwnParam(lIndex)] = uint64_t(++m_uCount) << 32 | std::bit_cast<uint32_t>(fValue);
    m_bAny.Exchange(true);
    std::atomic_thread_fence(std::memory_order_release);
}

void CSongTurns::Take(std::vector<TTurn>& vTurns)
{
    std::atomic_thread_fence(std::memory_order_acquire);
    if (m_bAny.Take())
        TakeUntil(~0u, vTurns);
}

void CSongTurns::TakeUntil(uint32_t uCount, std::vector<TTurn>& vTurns)
{
    const auto uBefore = long(vTurns.size());
    for (int i = 0; i < kNumPatterns; ++i)
        for (size_t u = 0; u < kNumOwnParams; ++u)
            if (TShared<uint64_t>& turn = m_aaTurns[size_t(i)][u]; turn != 0 && turn >> 32 <= uCount)
                if (const uint64_t uTaken = turn.Exchange(0)) // unless another thread was faster
                    vTurns.push_back(
                        { uint32_t(uTaken >> 32), i, IndexOfOwnParam(u), std::bit_cast<float>(uint32_t(uTaken)) });
    // The slots were read by pattern and parameter; their counts restore the order of the turns.
    // Entries from before this call stay in place.
    std::sort(vTurns.begin() + uBefore, vTurns.end(),
              [](TTurn const& a, TTurn const& b) { return a.m_uCount < b.m_uCount; });
}
}
