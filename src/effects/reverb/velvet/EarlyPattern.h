#pragma once

inline namespace vxdsp {

// The first echoes of a room, at random times: the same seed always gives the same pattern
struct TEarlyPattern
{
    static constexpr long kMaxTaps = 100;
    struct TSettings
    {
        float m_fSeed = 0.0f;
        float m_fSize = 100.0f, m_fDistance = 10.0f; // ms: of the whole pattern, and from echo to echo
        float m_fDensity = 1.0f, m_fDecay = 0.9f;    // share of possible echoes; gain from echo to echo
        float m_fAttack = 0.5f;                      // 0 to 1: how many echoes rise before the others fall
        bool operator==(const TSettings&) const = default;
    };
    struct TTap
    {
        long m_lDelay; // frames
        float m_fGain;
    };

    TEarlyPattern() = default;
    TEarlyPattern(const TSettings& s, float fFs);

    long m_lTaps = 0;
    TTap m_aaTaps[2][kMaxTaps] = {};
};
}
