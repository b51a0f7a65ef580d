#pragma once
#include "platform/Lanes.h"
#include <complex>
#include <vector>

inline namespace vxdsp {

// Solves one circuit's equations at many frequencies, four side by side. Only a few entries of such a matrix are not
// zero, and they are the same ones at every frequency: the order of elimination is found once and kept while results
// are exact.
class CSweepSolver
{
public:
    using TComplex = std::complex<double>;

    // Matrices lie column after column. Entries that are 0 in both examples count as 0 in all later matrices.
    CSweepSolver(const std::vector<TComplex>& vExample1, const std::vector<TComplex>& vExample2, int iOrder);

    void ClearEntries(std::vector<TComplex>& vMatrix) const; // leaves a matrix of zeros
    void Load(int iLane, const std::vector<TComplex>& vMatrix, const std::vector<TComplex>& vRight);
    bool Solve(); // false when a lane's result is not exact
    void Read(int iLane, TComplex* pSolution) const;

private:
    struct TLanes
    {
        TDouble4 m_vReal, m_vImag;
        void SubtractProduct(const TLanes& a, const TLanes& b);
    };
    struct TEntry // an entry of the matrix, or one that elimination adds
    {
        int m_iRow, m_iColumn;
    };
    struct TPivot
    {
        int m_iEntry;
        std::vector<int> m_vBelow, m_vRight; // entries in its column and row that are still to come
        std::vector<int> m_vTargets;         // entries from which the products of two of those are subtracted
    };

    void Plan();
    void Eliminate();
    bool IsExact();
    bool Refine();

    const int m_iOrder;
    std::vector<TEntry> m_vEntries;
    size_t m_uOwn; // number of entries that the matrix itself has; they come first
    std::vector<TPivot> m_vPivots;
    std::vector<TLanes> m_vMatrix, m_vRight; // as loaded
    std::vector<TLanes> m_vWork, m_vWorkRight, m_vSolution, m_vMissing;
};
}
