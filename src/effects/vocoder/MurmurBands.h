#pragma once

// How the bands of a vocoder lie: in equal ratios from the lowest to the highest, each made of two resonances that
// stand a little apart, which gives it a flat top
struct TMurmurBands
{
    static constexpr long kMax = 20;
    static constexpr long kGroups = 3, kLanes = 8 * kGroups; // eight bands side by side

    TMurmurBands(long lCount, float fLow, float fHigh);
    float Frequency(long b) const; // Hz

    long m_lCount;
    float m_fLow, m_fRatio;
    float m_fQ;       // of each resonance
    float m_fStagger; // factor from the band's centre to the lower one; the upper one lies as far above it
};

inline long MurmurGroups(long lBands) { return (lBands + 7) / 8; }
