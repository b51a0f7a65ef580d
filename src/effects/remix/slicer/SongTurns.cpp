#include "effects/remix/slicer/SongTurns.h"
#include <algorithm>
#include <bit>

using namespace Chopshop;

void CSongTurns::FromEngine(TTurn const& turn)
{
    m_aFromEngine[size_t(turn.m_iPattern)][OwnParam(turn.m_lIndex)] =
        uint64_t(turn.m_uCount) << 32 | std::bit_cast<uint32_t>(turn.m_fValue);
    std::atomic_thread_fence(std::memory_order_release);
}

std::vector<CSongTurns::TTurn> CSongTurns::TakeFromEngine()
{
    std::atomic_thread_fence(std::memory_order_acquire);
    std::vector<TTurn> vTurns;
    for (int i = 1; i < kNumPatterns; ++i) // number 0 stays as it is
        for (size_t u = 0; u < kNumOwnParams; ++u)
            if (TShared<uint64_t>& turn = m_aFromEngine[size_t(i)][u]; turn != 0) {
                const uint64_t uTaken = turn.Exchange(0);
                const float fValue = std::bit_cast<float>(uint32_t(uTaken));
                vTurns.push_back({ uint32_t(uTaken >> 32), i, IndexOfOwnParam(u), fValue });
            }
    std::sort(vTurns.begin(), vTurns.end(), [](TTurn const& a, TTurn const& b) { return a.m_uCount < b.m_uCount; });
    return vTurns;
}
