/*
 * Solves four systems of complex linear equations at once, one in each lane, by a sparse
 * elimination whose pivots are reused from call to call. Load fills the lanes, Solve works on them
 * together, and Read fetches the solution of one. Plan chooses pivots and lists the entries they
 * change, Eliminate replays that list, IsExact measures what the solution misses, and Refine uses
 * this to correct it. Each lane needs a system before Solve, because a single inexact lane makes
 * the whole result fail.
 */
#include "effects/analog/circuit/SweepSolver.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr double kExact = 1e-11;       // largest residual of an equation, relative to the sum of its terms
static constexpr double kStrongEnough = 1e-2; // smallest pivot, relative to the column's strongest entry

// Neither factor may be the object itself, as its real part changes before the imaginary part is
// worked out.
inline void CSweepSolver::TLanes::SubtractProduct(const TLanes& a, const TLanes& b)
{
    m_vReal -= a.m_vReal * b.m_vReal - a.m_vImag * b.m_vImag;
    m_vImag -= a.m_vReal * b.m_vImag + a.m_vImag * b.m_vReal;
}

CSweepSolver::CSweepSolver(const std::vector<TComplex>& vExample1, const std::vector<TComplex>& vExample2, int iOrder)
    : m_iOrder(iOrder), m_vRight(size_t(iOrder)), m_vWorkRight(size_t(iOrder)), m_vSolution(size_t(iOrder))
{
    // A place counts when either example has a value there, so a zero by chance in one does no
    // harm. Later matrices may have values at these places only, for Load looks nowhere else. With
    // order 3, index 5 is row 2, column 1.
    for (int i = 0; i < iOrder * iOrder; ++i)
        if (vExample1[i] != 0.0 || vExample2[i] != 0.0)
            m_vEntries.push_back({ i % iOrder, i / iOrder });
    // Entries below this index come from the matrix itself; Plan appends those that elimination
    // creates.
    m_uOwn = m_vEntries.size();
    m_vMatrix.resize(m_uOwn);
}

void CSweepSolver::ClearEntries(std::vector<TComplex>& vMatrix) const
{
    for (size_t i = 0; i < m_uOwn; ++i)
        vMatrix[m_vEntries[i].m_iRow + m_vEntries[i].m_iColumn * m_iOrder] = 0.0;
}

void CSweepSolver::Load(int iLane, const std::vector<TComplex>& vMatrix, const std::vector<TComplex>& vRight)
{
    const auto set = [iLane](TLanes& to, const TComplex& value) {
        to.m_vReal[iLane] = value.real();
        to.m_vImag[iLane] = value.imag();
    };
    for (size_t i = 0; i < m_uOwn; ++i)
        set(m_vMatrix[i], vMatrix[m_vEntries[i].m_iRow + m_vEntries[i].m_iColumn * m_iOrder]);
    for (size_t i = 0; i < vRight.size(); ++i)
        set(m_vRight[i], vRight[i]);
}

void CSweepSolver::Read(int iLane, TComplex* pSolution) const
{
    for (size_t i = 0; i < m_vSolution.size(); ++i)
        pSolution[i] = { m_vSolution[i].m_vReal[iLane], m_vSolution[i].m_vImag[iLane] };
}

// Pivots from an earlier call are tried first, which saves planning. False means that even new
// pivots and one correction left an equation too inexact, or that the matrix is singular.
bool CSweepSolver::Solve()
{
    if (!m_vPivots.empty()) {
        Eliminate();
        if (IsExact() || Refine())
            return true;
    }
    Plan(); // these frequencies need other pivots
    Eliminate();
    return IsExact() || Refine();
}

// Solves once more for the residual, and adds the result: rounding weighs heavily where a potentiometer stands near its
// end
bool CSweepSolver::Refine()
{
    // Eliminate takes its right-hand side from m_vRight and overwrites m_vSolution, hence the
    // copies. m_vMissing comes from the IsExact call just before.
    const std::vector<TLanes> vRight = m_vRight, vRough = m_vSolution;
    m_vRight = m_vMissing;
    Eliminate();
    // Has to be back before IsExact, which measures against the true right-hand side.
    m_vRight = vRight;
    for (size_t i = 0; i < vRough.size(); ++i) {
        m_vSolution[i].m_vReal += vRough[i].m_vReal;
        m_vSolution[i].m_vImag += vRough[i].m_vImag;
    }
    return IsExact();
}

// Finds pivots for the first lane: strong ones, and of those the ones that add the fewest new entries
void CSweepSolver::Plan()
{
    m_vPivots.clear();
    // Drops the entries that an earlier plan appended.
    m_vEntries.resize(m_uOwn);
    std::vector<int> vIndex(size_t(m_iOrder) * size_t(m_iOrder), -1); // index of the entry at each place; -1: none
    std::vector<TComplex> vValues(vIndex.size());
    const auto at = [this](int iRow, int iColumn) { return size_t(iRow + iColumn * m_iOrder); };
    for (size_t i = 0; i < m_uOwn; ++i) {
        const size_t uAt = at(m_vEntries[i].m_iRow, m_vEntries[i].m_iColumn);
        vIndex[uAt] = int(i);
        // The other lanes have no say in the choice; IsExact finds out whether the pivots suit
        // them too.
        vValues[uAt] = { m_vMatrix[i].m_vReal[0], m_vMatrix[i].m_vImag[0] };
    }

    std::vector<bool> vRowDone(size_t(m_iOrder), false), vColumnDone(size_t(m_iOrder), false);
    for (int iStep = 0; iStep < m_iOrder; ++iStep) {
        std::vector<int> vInRow(size_t(m_iOrder), 0), vInColumn(size_t(m_iOrder), 0);
        std::vector<double> vStrongest(size_t(m_iOrder), 0.0);
        const auto forAllLeft = [&](auto&& f) {
            for (int iColumn = 0; iColumn < m_iOrder; ++iColumn)
                for (int iRow = 0; iRow < m_iOrder; ++iRow)
                    if (!vColumnDone[iColumn] && !vRowDone[iRow] && vIndex[at(iRow, iColumn)] >= 0)
                        f(iRow, iColumn, std::abs(vValues[at(iRow, iColumn)]));
        };
        forAllLeft([&](int iRow, int iColumn, double dStrength) {
            ++vInRow[iRow];
            ++vInColumn[iColumn];
            vStrongest[iColumn] = std::max(vStrongest[iColumn], dStrength);
        });
        int iBest = -1, iFewest = m_iOrder * m_iOrder;
        forAllLeft([&](int iRow, int iColumn, double dStrength) {
            // Upper limit for the entries this pivot can create: with 3 in its row and 4 in its
            // column, 2 * 3 = 6. Some of those places may be filled already.
            const int iNew = (vInRow[iRow] - 1) * (vInColumn[iColumn] - 1);
            // If the strongest entry of a column is 5, a pivot there needs at least 0.05. The test
            // against 0 keeps out columns that have cancelled completely.
            if (iNew < iFewest && dStrength > 0.0 && dStrength >= kStrongEnough * vStrongest[iColumn]) {
                iFewest = iNew;
                iBest = vIndex[at(iRow, iColumn)];
            }
        });
        if (iBest < 0)
            break; // singular; IsExact will tell

        const auto [iPivotRow, iPivotColumn] = m_vEntries[iBest];
        // Marked before the lists are made, so that the pivot isn't among its own neighbours.
        vRowDone[iPivotRow] = vColumnDone[iPivotColumn] = true;
        TPivot pivot{ iBest, {}, {}, {} };
        for (int i = 0; i < m_iOrder; ++i) {
            if (!vRowDone[i] && vIndex[at(i, iPivotColumn)] >= 0)
                pivot.m_vBelow.push_back(vIndex[at(i, iPivotColumn)]);
            if (!vColumnDone[i] && vIndex[at(iPivotRow, i)] >= 0)
                pivot.m_vRight.push_back(vIndex[at(iPivotRow, i)]);
        }
        for (int iBelow : pivot.m_vBelow) {
            const int iRow = m_vEntries[iBelow].m_iRow;
            const TComplex factor = vValues[at(iRow, iPivotColumn)] / vValues[at(iPivotRow, iPivotColumn)];
            for (int iRight : pivot.m_vRight) {
                const int iColumn = m_vEntries[iRight].m_iColumn;
                int& iTarget = vIndex[at(iRow, iColumn)];
                // Elimination fills an empty place here, which gets the next index behind the
                // existing entries.
                if (iTarget < 0) {
                    iTarget = int(m_vEntries.size());
                    m_vEntries.push_back({ iRow, iColumn });
                }
                // Eliminate walks through the targets with one running pointer, so its loops must
                // keep this order: rows below outside, entries to the right inside.
                pivot.m_vTargets.push_back(iTarget);
                vValues[at(iRow, iColumn)] -= factor * vValues[at(iPivotRow, iColumn)];
            }
        }
        m_vPivots.push_back(std::move(pivot));
    }
    m_vWork.resize(m_vEntries.size());
}

void CSweepSolver::Eliminate()
{
    std::copy(m_vMatrix.begin(), m_vMatrix.end(), m_vWork.begin());
    // Appended entries have no value in the matrix and start from zero.
    std::fill(m_vWork.begin() + long(m_uOwn), m_vWork.end(), TLanes{});
    m_vWorkRight = m_vRight;
    std::fill(m_vSolution.begin(), m_vSolution.end(), TLanes{});

    for (const TPivot& pivot : m_vPivots) {
        TLanes& inverse = m_vWork[pivot.m_iEntry];
        const TDouble4 vNorm = inverse.m_vReal * inverse.m_vReal + inverse.m_vImag * inverse.m_vImag;
        // The pivot gives way to its reciprocal, which the back substitution needs again: 3 + 4i
        // has the norm 25 and becomes 0.12 - 0.16i.
        inverse = { inverse.m_vReal / vNorm, -inverse.m_vImag / vNorm };
        const TLanes& right = m_vWorkRight[m_vEntries[size_t(pivot.m_iEntry)].m_iRow];
        const int* pTarget = pivot.m_vTargets.data();
        for (int iBelow : pivot.m_vBelow) {
            TLanes factor{};
            // Subtracting from zero yields the negative product, and the next line turns its sign.
            factor.SubtractProduct(m_vWork[iBelow], inverse);
            factor = { -factor.m_vReal, -factor.m_vImag };
            m_vWorkRight[m_vEntries[size_t(iBelow)].m_iRow].SubtractProduct(factor, right);
            for (int iRight : pivot.m_vRight)
                m_vWork[*pTarget++].SubtractProduct(factor, m_vWork[iRight]);
        }
    }
    // Backwards, because the other variables in a pivot's row belong to later pivots and must be
    // known first.
    for (size_t i = m_vPivots.size(); i-- > 0;) {
        const TPivot& pivot = m_vPivots[i];
        const TEntry& entry = m_vEntries[pivot.m_iEntry];
        TLanes rest = m_vWorkRight[entry.m_iRow];
        for (int iRight : pivot.m_vRight)
            rest.SubtractProduct(m_vWork[iRight], m_vSolution[m_vEntries[size_t(iRight)].m_iColumn]);
        // The solution starts at zero, so subtracting the negated rest times the reciprocal leaves
        // their plain product.
        m_vSolution[entry.m_iColumn].SubtractProduct({ -rest.m_vReal, -rest.m_vImag }, m_vWork[pivot.m_iEntry]);
    }
}

bool CSweepSolver::IsExact()
{
    const auto size = [](const TLanes& v) {
        const auto abs = [](TDouble4 v) { return v > 0.0 ? v : -v; };
        return abs(v.m_vReal) + abs(v.m_vImag);
    };
    // Starts as the right-hand side and loses each product of matrix and solution; what remains is
    // the residual, complete for Refine even when the answer is false.
    m_vMissing = m_vRight;
    std::vector<TDouble4> vTerms(m_vRight.size());
    for (size_t i = 0; i < m_vRight.size(); ++i)
        vTerms[i] = size(m_vRight[i]);
    for (size_t i = 0; i < m_uOwn; ++i) {
        const TLanes& factor = m_vSolution[m_vEntries[i].m_iColumn];
        m_vMissing[m_vEntries[i].m_iRow].SubtractProduct(m_vMatrix[i], factor);
        // The sizes add up without signs, which gives the scale against which rounding is judged,
        // even where the terms cancel.
        vTerms[m_vEntries[i].m_iRow] += size(m_vMatrix[i]) * size(factor);
    }
    for (size_t i = 0; i < vTerms.size(); ++i)
        for (int iLane = 0; iLane < 4; ++iLane)
            if (!(size(m_vMissing[i])[iLane] <= kExact * vTerms[i][iLane]))
                return false;
    // With too few pivots the matrix is singular, though a right-hand side of zeros would pass the
    // test above.
    return int(m_vPivots.size()) == m_iOrder;
}
}
