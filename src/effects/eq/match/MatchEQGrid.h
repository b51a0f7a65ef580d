#pragma once
#include <vector>

inline namespace vxdsp {

// The frequencies of all match EQ spectra: 0 Hz, then evenly spaced in octaves up to Nyquist
class CMatchEQGrid
{
public:
    CMatchEQGrid(float fFs, float fMinHz, long lPerDecade);

    long Count() const { return long(m_vHz.size()); }
    float const* Hz() const { return m_vHz.data(); }
    long IndexAt(float fHz) const; // the first point at or above it, or Count()
    long CountUpTo20k() const { return m_lUpTo20k; }
    float PerSemitone() const { return m_fPerSemitone; } // points

    // The order of a transform that resolves frequencies fHz apart
    static long OrderForResolution(float fFs, float fHz);
    // Converts the 2^lOrder / 2 + 1 bins of a spectrum at the sample rate fFs to the frequencies of a grid. Bins are
    // interpolated where the grid is denser; elsewhere a point gets the highest of its bins.
    static void FromBins(float const* pBins, long lOrder, float fFs, float const* pHz, float* pOut, long lCount);

private:
    std::vector<float> m_vHz;
    long m_lUpTo20k;
    float m_fPerSemitone;
};
}
