#pragma once
#include "effects/remix/slicer/ChopshopFX.h"
#include "effects/remix/slicer/ChopshopParams.h"

inline namespace vxdsp {

// Turns: values that the song's automation gives to the patterns' own parameters, on their way from one thread to
// another one. Only the newest value of each parameter counts.
class CSongTurns
{
public:
    struct TTurn
    {
        uint32_t m_uCount;
        int m_iPattern;
        long m_lIndex;
        float m_fValue;
    };
    static constexpr size_t kMost = Chopshop::kNumPatterns * Chopshop::kNumOwnParams;

    void Add(int iPattern, long lIndex, float fValue); // any thread
    uint32_t Count() const { return m_uCount; }        // of the newest turn
    // Both append to vTurns, in the order of the turns. Take takes all, and costs nothing when there are none.
    void Take(std::vector<TTurn>& vTurns);
    void TakeUntil(uint32_t uCount, std::vector<TTurn>& vTurns);
    void Forget(int iPattern, long lIndex) { m_aaTurns[size_t(iPattern)][Chopshop::OwnParam(lIndex)] = 0; }
    void Forget(int iPattern) { m_aaTurns[size_t(iPattern)].fill(0); }

private:
    TShared<uint32_t> m_uCount{ 0 };
    TShared<bool> m_bAny{ false };
    // For each pattern: the count above the bits of the value, or 0
    std::array<std::array<TShared<uint64_t>, Chopshop::kNumOwnParams>, Chopshop::kNumPatterns> m_aaTurns{};
};
}
