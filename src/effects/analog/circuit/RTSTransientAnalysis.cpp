/*
 * Follows the circuit through a short stretch of time and records the solution of each step as a
 * plot point. The usual path stamps and solves the full equations anew at each step before it
 * updates the states. The self-test inverts the matrix once, then repeats the run with the reduced
 * equations and compares. Clearing m_bReducedReady makes the next reduced audio processing prepare
 * again, since both paths overwrite its data.
 */
#include "effects/analog/circuit/RTSAdmittanceMatrix.h"
#include "platform/LinearAlgebra.h"
#include <cstdio>
#include <iostream>

inline namespace vxdsp {

static constexpr double kDuration = 500.0 / 44100.0; // seconds

static void PrintMatrix(const double* p, size_t uRows, size_t uColumns)
{
    for (size_t uRow = 0; uRow < uRows; ++uRow) {
        for (size_t uColumn = 0; uColumn < uColumns; ++uColumn) {
            const double d = p[uRow + uColumn * uRows];
            d == 0.0 ? std::printf("%*d  ", 14, 0) : std::printf("%*E  ", 14, d);
        }
        std::printf("\n");
    }
    std::printf("\n- - - -");
}

static void PrintVariables(const std::vector<double>& v)
{
    for (size_t k = 0; k < v.size(); ++k)
        std::cout << k + 1 << ": " << v[k] << '\n';
}

void RTSAdmittanceMatrix::Tr_Analysis(std::vector<PlotPoint>& vResults, bool bPrint, int iOversampling, bool bSelfTest)
{
    if (iOversampling < 1)
        throw std::logic_error("oversampling must be at least 1");
    const double dTimeStep = 1.0 / (iOversampling * 44100.0);
    m_bReducedReady = false;
    Reset();
    if (bSelfTest)
        return SelfTest(vResults, bPrint, dTimeStep);

    // The time is a running sum, so rounding decides whether the point at the very end is still
    // included.
    for (double t = 0.0; t <= kDuration; t += dTimeStep) {
        StampStep(dTimeStep);
        if (!SolveStep())
            throw std::logic_error("LU factorization failed");
        UpdateState(dTimeStep, false);
        if (bPrint)
            PrintVariables(m_vSolution);
        vResults.push_back({ t, { m_vSolution.begin(), m_vSolution.end() } });
    }
}

// Calculates the step response with the inverse of the full equations and with the reduced ones, and prints where they
// differ
void RTSAdmittanceMatrix::SelfTest(std::vector<PlotPoint>& vResults, bool bPrint, double dTimeStep)
{
    StampStep(dTimeStep);
    // Kept for the reduced run, where the input's row has another number.
    const double dInput = m_vRight[m_iInputRow];
    Invert();
    if (bPrint)
        PrintMatrix(m_vMatrix.data(), m_uOrder, m_uOrder);
    std::printf("\n used indices for current vector:");
    for (int i : m_vWritten)
        std::printf("%*d", 5, i);
    std::printf("\n used indices for voltage vector:");
    for (int i : m_vRead)
        std::printf("%*d", 5, i);
    std::printf("\n");

    const size_t uFirst = vResults.size();
    const int64_t n = int64_t(m_uOrder);
    // One inverse serves the whole run: UpdateState writes the new states straight into m_vRight,
    // and nothing is stamped again.
    for (double t = 0.0; t <= kDuration; t += dTimeStep) {
        MultiplyByVector(n, n, m_vMatrix.data(), m_vRight.data(), m_vSolution.data());
        if (bPrint && t == 0.0)
            PrintVariables(m_vSolution);
        vResults.push_back({ t, { m_vSolution.begin(), m_vSolution.end() } });
        UpdateState(dTimeStep, false);
    }

    // The matrix still holds the inverse, from which this copies.
    Reduce();
    std::printf("\n- reduced matrix -");
    PrintMatrix(m_vReduced.data(), m_vRead.size(), m_vWritten.size());
    Reset();
    m_vRight[m_iReducedInput] = dInput;
    for (size_t uStep = 0; uFirst + uStep < vResults.size(); ++uStep) {
        StepReduced(dTimeStep);
        for (size_t u = 0; u < m_vRead.size(); ++u) {
            const double dReduced = m_vSolution[u];
            // Reduced variables are numbered by their place in m_vRead, which leads back to the
            // full number, counted from 1.
            const double dFull = vResults[uFirst + uStep].values[m_vRead[u] - 1].real();
            // Relative to the reduced value, 2.0 against 1.5 gives 0.25. A reduced value of 0
            // can't be a divisor, so the full value stands in with its sign turned.
            const double dError = dReduced == 0.0 ? -dFull : (dReduced - dFull) / dReduced;
            if (dError != 0.0)
                std::printf("Error[%d] node:%d : %e\n", int(uStep), int(u), dError);
        }
    }
}
}
