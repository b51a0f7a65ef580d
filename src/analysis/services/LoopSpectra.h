#pragma once
#include <functional>
#include <vector>

inline namespace vxdsp {

// The spectra of a sound, and the search for two positions behind which it is most alike. Works on several threads.
class CLoopSpectra
{
public:
    using TStop = std::function<bool(float)>; // gets the share that is done, or -1 if unknown; answers whether to stop

    // Windows of lWindow frames, lHop apart. The samples lie lStride floats apart.
    CLoopSpectra(const float* pSound, long lStride, long lFrames, long lWindow, long lHop, TStop const& fnStop);

    long NumFrames() const { return m_lFrames; }
    long NumBins() const { return m_lBins; }
    bool IsComplete() const { return m_bComplete; } // false: it was stopped

    // Chooses the frames and bins to compare: the bins of the band whose mean is at least average, weighted by their
    // mean. Scores depend on the number of bins in a frame, which has to stay as callers know it. kAllBins: all of
    // these bins, padded with zeros to the next multiple of four; kFours: only a multiple of four, which may be none;
    // kFoursOrFewer: the same, but fewer than four bins are all taken.
    enum EBins { kAllBins, kFours, kFoursOrFewer };
    void Select(long lFirst, long lEnd, long lLowBin, long lHighBin, EBins eBins);
    long NumSelected() const { return m_lSelected; }
    double Average() const { return m_dAverage; } // mean of all bins in the band; scores grow with it

    struct TPair
    {
        double m_dScore = 1e19; // the mean difference divided by the energies: lower is better
        long m_lStart = 0, m_lEnd = 0;
        bool operator<(TPair const& other) const;
    };
    struct TRange
    {
        long m_lFirst, m_lEnd;
        bool Contains(long l) const { return l >= m_lFirst && l < m_lEnd; }
    };
    // The best pair of a start and an end at least lLeastDistance apart. fnRows answers how many frames are compared
    // behind both; 0 leaves the pair out.
    TPair Search(TRange starts, TRange ends, long lLeastDistance, std::function<long(long, long)> const& fnRows,
                 TStop const& fnStop) const;
    float Strength(long lFrame) const;                      // sum of the bins that are compared
    double Score(long lStart, long lEnd, long lRows) const; // all frames have to exist

private:
    float RowDifference(long a, long b) const;

    long m_lFrames, m_lBins, m_lSelected = 0; // m_lSelected is a multiple of 4
    bool m_bComplete = true;
    double m_dAverage = 0.0;
    std::vector<float> m_vMagnitudes, m_vRows; // for each frame: all bins; the selected bins, weighted
    std::vector<double> m_vEnergies;
};
}
