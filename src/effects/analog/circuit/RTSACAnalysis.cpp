/*
 * Computes a circuit's response over frequency. The elements stamp a complex system for a
 * frequency, CSweepSolver solves four such systems at a time, and a dense LAPACK routine steps in
 * where that result is not exact. Stamping adds to the shared m_vMatrixAC, so it has to be cleared
 * first. Another thread can end a sweep through two counters, which are compared before the sweep
 * and between groups of four.
 */
#include "effects/analog/circuit/RTSAdmittanceMatrix.h"
#include "effects/analog/circuit/SweepSolver.h"
#include "platform/LinearAlgebra.h"
#include <iostream>

inline namespace vxdsp {

using TComplex = std::complex<double>;

// A request is pending while the counters differ. With both at 3, the first call makes it 4 and
// answers false; a second call before TakeCancel finds 4 against 3 and answers true without
// counting again.
bool RTSAdmittanceMatrix::CancelAnalysis()
{
    if (m_u32CancelRequests != m_u32CancelsTaken)
        return true;
    ++m_u32CancelRequests;
    return false;
}

// Marks the requests seen so far as taken, so that one request ends one analysis and not the next
// as well.
bool RTSAdmittanceMatrix::TakeCancel()
{
    const uint32_t u32Requests = m_u32CancelRequests;
    return m_u32CancelsTaken.Exchange(u32Requests) != u32Requests;
}

// Expects a matrix of zeros
void RTSAdmittanceMatrix::StampAt(double dHz)
{
    std::fill(m_vRightAC.begin(), m_vRightAC.end(), 0.0);
    for (RTSElement* p : m_vElements)
        p->Stamp(m_vMatrixAC.data(), m_vRightAC.data(), m_uOrderAC, dHz);
}

// The slow way, for frequencies at which CSweepSolver's result is not exact
void RTSAdmittanceMatrix::SolveDense(TComplex* pSolution)
{
    // zcgesv may overwrite the matrix with its factors, hence the copy. It tries single precision
    // with refinement first, for which vSmallWork holds the matrix and one right-hand side.
    const int64_t n = int64_t(m_uOrderAC), lOne = 1;
    std::vector<TComplex> vMatrix = m_vMatrixAC, vWork(m_uOrderAC);
    std::vector<std::complex<float>> vSmallWork(m_uOrderAC * (m_uOrderAC + 1));
    std::vector<double> vRealWork(m_uOrderAC);
    std::vector<int64_t> vPivots(m_uOrderAC);
    int64_t lIterations = 0, lStatus = 0;
    zcgesv_(&n, &lOne, reinterpret_cast<double*>(vMatrix.data()), &n, vPivots.data(),
            reinterpret_cast<double*>(m_vRightAC.data()), &n, reinterpret_cast<double*>(pSolution), &n,
            reinterpret_cast<double*>(vWork.data()), reinterpret_cast<float*>(vSmallWork.data()), vRealWork.data(),
            &lIterations, &lStatus);
    if (lStatus < 0)
        throw std::logic_error("the " + std::to_string(-lStatus) + "-th argument had an illegal value\n");
    // A status of 0 does not rule out infinite or NaN results; they are reported like a singular
    // matrix.
    for (size_t i = 0; i < m_uOrderAC && !lStatus; ++i)
        lStatus = !std::isfinite(std::abs(pSolution[i]));
    if (lStatus > 0)
        throw std::logic_error("The factorization has been completed, but the factor U is exactly singular, so the "
                               "solution could not be computed.\n");
}

int RTSAdmittanceMatrix::AC_Analysis(std::vector<PlotPoint>& vResults, bool bPrint, bool bLogarithmic, int iPoints,
                                     double dStart, double dEnd, std::vector<std::complex<float>>* pResponse)
{
    // Written as a negation so that NaN is refused too.
    if (bLogarithmic && !(dStart > 0.0))
        throw std::logic_error("For logarithmic AC response, start frequency must be > 0 Hz");
    if (iPoints < 1)
        return 0;
    if (TakeCancel())
        return -1;

    const auto frequency = [&](int i) {
        // Four points from 20 to 20000 Hz on the logarithmic scale give 20, 200, 2000 and 20000. A
        // single point lies at dStart, without a division by 0.
        const double dPart = iPoints > 1 ? double(i) / (iPoints - 1) : 0.0;
        const double dHz = bLogarithmic ? dStart * std::pow(dEnd / dStart, dPart) : dStart + dPart * (dEnd - dStart);
        return dHz == 0.0 ? double(1e-6f) : dHz; // inductors stay finite
    };
    const auto clear = [this] { std::fill(m_vMatrixAC.begin(), m_vMatrixAC.end(), 0.0); };

    // Two frequencies, since entries may cancel each other out at one
    clear();
    StampAt(1.0);
    const std::vector<TComplex> vExample = m_vMatrixAC;
    clear();
    StampAt(12345.0);
    CSweepSolver solver(vExample, m_vMatrixAC, int(m_uOrderAC));
    clear();

    std::vector<TComplex> vSolution(m_uOrderAC);
    for (int iFirst = 0; iFirst < iPoints; iFirst += 4) {
        const int iLanes = std::min(4, iPoints - iFirst);
        for (int i = 0; i < 4; ++i) {
            // In a last group that is not full, the spare lanes repeat the last system: of 10
            // points, the third group holds two, and lanes 2 and 3 load the tenth again.
            if (i < iLanes) {
                solver.ClearEntries(m_vMatrixAC);
                StampAt(frequency(iFirst + i));
            }
            solver.Load(i, m_vMatrixAC, m_vRightAC);
        }
        const bool bExact = solver.Solve();
        for (int i = 0; i < iLanes; ++i) {
            const double dHz = frequency(iFirst + i);
            // The verdict covers the whole group, so one inexact lane sends all of its frequencies
            // through the dense solver.
            if (bExact) {
                solver.Read(i, vSolution.data());
            } else {
                clear();
                StampAt(dHz);
                SolveDense(vSolution.data());
            }
            for (size_t k = 0; bPrint && k < m_uOrderAC; ++k)
                std::cout << k + 1 << ": " << vSolution[k].real() << ", i*" << vSolution[k].imag() << '\n';
            // Ground has no variable, so node k is found at k - 1.
            if (pResponse)
                pResponse->push_back(std::complex<float>(vSolution[m_iOutputNode - 1]));
            else
                vResults.push_back({ dHz, vSolution });
        }
        // Not asked after the last group: a request that comes so late stays pending and ends the
        // next analysis. Results appended before a cancel remain in the caller's vector.
        if (iFirst + 4 < iPoints && TakeCancel())
            return -1;
    }
    return 0;
}
}
