#pragma once
#include <functional>
#include <vector>

// The spectra of a sound, and the search for two places from which it goes on alike. Works on several threads.
class CLoopSpectra
{
public:
    using TStop = std::function<bool(float)>; // told the share done, or -1; answers whether to stop

    // Windows of lWindow frames, lHop apart. The samples lie lStride floats apart.
    CLoopSpectra(const float* pSound, long lStride, long lFrames, long lWindow, long lHop, TStop const& fnStop);

    long NumFrames() const { return m_lFrames; }
    long NumBins() const { return m_lBins; }
    bool IsComplete() const { return m_bComplete; } // false: it was stopped

    // Which frames and bins are compared: of those bins the ones above the average, and the stronger the more. Scores
    // are known by how many bins there are to a frame: all of them and zeros up to the next multiple of four, or only a
    // multiple of four, which may be none, or else the few that there are.
    enum EBins { kAllBins, kFours, kFoursOrFewer };
    void Select(long lFirst, long lEnd, long lLowBin, long lHighBin, EBins eBins);
    long NumSelected() const { return m_lSelected; }
    double Average() const { return m_dAverage; } // of all those bins; scores grow with it

    struct TPair
    {
        double m_dScore = 1e19; // the mean difference over the energies: lower is better
        long m_lStart = 0, m_lEnd = 0;
        bool operator<(TPair const& other) const;
    };
    struct TRange
    {
        long m_lFirst, m_lEnd;
        bool Contains(long l) const { return l >= m_lFirst && l < m_lEnd; }
    };
    // The best of all pairs at least so far apart. fnRows tells how many frames have to be alike behind both; 0 leaves
    // the pair out.
    TPair Search(TRange starts, TRange ends, long lLeastDistance, std::function<long(long, long)> const& fnRows,
                 TStop const& fnStop) const;
    float Strength(long lFrame) const;                      // of what is compared
    double Score(long lStart, long lEnd, long lRows) const; // of frames that are there

private:
    float RowDifference(long a, long b) const;

    long m_lFrames, m_lBins, m_lSelected = 0; // the last one a multiple of 4
    bool m_bComplete = true;
    double m_dAverage = 0.0;
    std::vector<float> m_vMagnitudes, m_vRows; // frame by frame: all bins; the selected ones, weighted
    std::vector<double> m_vEnergies;
};
