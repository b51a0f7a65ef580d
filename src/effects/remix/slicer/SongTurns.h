#pragma once
#include "effects/remix/slicer/ChopshopFX.h"
#include "effects/remix/slicer/ChopshopParams.h"

// What the song turns of a pattern's own parameters, on its way: to the engine, which knows whose they are, and from
// there to the main thread, whose patterns follow.
class CSongTurns
{
public:
    struct TTurn
    {
        uint32_t m_uCount; // of ChopshopFX::Turns
        int m_iPattern;
        long m_lIndex;
        float m_fValue;
    };

    // Any thread
    void ToEngine(long lIndex) { m_abToEngine[size_t(lIndex)] = true; }
    bool IsOnWayToEngine(long lIndex) const { return m_abToEngine[size_t(lIndex)]; }

    // The audio thread
    bool TakeForEngine(long lIndex) { return m_abToEngine[size_t(lIndex)].Take(); }
    void FromEngine(TTurn const& turn); // before the engine counts it: whoever knows the count finds the value

    // The main thread
    std::vector<TTurn> TakeFromEngine(); // the newest of each, in their order
    void Forget(int iPattern, long lIndex) { m_aFromEngine[size_t(iPattern)][Chopshop::OwnParam(lIndex)] = 0; }
    void Forget(int iPattern) { m_aFromEngine[size_t(iPattern)].fill(0); }

private:
    std::array<TShared<bool>, Chopshop::kNumParams> m_abToEngine{};
    // For each pattern: the count above the bits of the value, or 0
    std::array<std::array<TShared<uint64_t>, Chopshop::kNumOwnParams>, Chopshop::kNumPatterns> m_aFromEngine{};
};
