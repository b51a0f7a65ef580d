#pragma once
#include <vector>

// The frequencies of all match EQ spectra: 0 Hz, then evenly spaced in octaves up to half the sample rate
class CMatchEQGrid
{
public:
    CMatchEQGrid(float fFs, float fMinHz, long lPerDecade);

    long Count() const { return long(m_vHz.size()); }
    float const* Hz() const { return m_vHz.data(); }
    long IndexAt(float fHz) const; // the first point at or above it, or Count()
    long CountUpTo20k() const { return m_lUpTo20k; }
    float PerSemitone() const { return m_fPerSemitone; } // points

    // Transforms that tell frequencies apart by so many Hz
    static long OrderForResolution(float fFs, float fHz);
    // 2^lOrder / 2 + 1 bins of a spectrum at that sample rate to the frequencies of a grid: interpolated where the grid
    // is denser, else the highest one
    static void FromBins(float const* pBins, long lOrder, float fFs, float const* pHz, float* pOut, long lCount);

private:
    std::vector<float> m_vHz;
    long m_lUpTo20k;
    float m_fPerSemitone;
};
