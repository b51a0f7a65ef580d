#pragma once

inline namespace vxdsp {

// The bands of a vocoder: in equal ratios from the lowest to the highest, each made of two resonances that stand a
// little apart, which gives it a flat top
struct TMurmurBands
{
    static constexpr long kMax = 20;
    static constexpr long kGroups = 3, kLanes = 8 * kGroups; // eight bands side by side

    TMurmurBands(long lCount, float fLow, float fHigh);
    float Frequency(long b) const; // Hz

    long m_lCount;
    float m_fLow, m_fRatio;
    float m_fQ; // of each resonance
    // The lower resonance is at the band's centre times this, the upper one at the centre divided by it
    float m_fStagger;
};

inline long MurmurGroups(long lBands) { return (lBands + 7) / 8; }
}
