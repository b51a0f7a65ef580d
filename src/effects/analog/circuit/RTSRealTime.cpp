#include "effects/analog/circuit/RTSAdmittanceMatrix.h"
#include "platform/LinearAlgebra.h"
#include <algorithm>

inline namespace vxdsp {

// The circuit in time. Capacitors stand in as voltage sources and inductors as current sources, so the matrix stays the
// same from step to step while no position changes. Its inverse, cut down to the variables that are read and the
// equations that are written, is all that the reduced equations need.

static constexpr double kBaseRate = 44100.0; // steps keep this rate, whatever the sound's is

void RTSAdmittanceMatrix::StampStep(double dTimeStep)
{
    std::fill(m_vMatrix.begin(), m_vMatrix.end(), 0.0);
    std::fill(m_vRight.begin(), m_vRight.end(), 0.0);
    for (RTSElement* p : m_vElements)
        p->Stamp(m_vMatrix.data(), m_vRight.data(), m_uOrder, dTimeStep);
}

// Leaves factors in the matrix; false for equations without a solution
bool RTSAdmittanceMatrix::SolveStep()
{
    const int64_t n = int64_t(m_uOrder), lOne = 1;
    int64_t lStatus = 0;
    m_vSolution = m_vRight;
    dgesv_(&n, &lOne, m_vMatrix.data(), &n, m_vPivots.data(), m_vSolution.data(), &n, &lStatus);
    return lStatus == 0;
}

void RTSAdmittanceMatrix::Invert()
{
    const int64_t n = int64_t(m_uOrder);
    int64_t lStatus = 0;
    dgetrf_(&n, &n, m_vMatrix.data(), &n, m_vPivots.data(), &lStatus);
    if (lStatus != 0)
        throw std::logic_error("LU factorization failed");
    dgetri_(&n, m_vMatrix.data(), &n, m_vPivots.data(), m_vWork.data(), &n, &lStatus);
    if (lStatus != 0)
        throw std::logic_error("matrix inversion failed with code:" + std::to_string(lStatus));
}

// Everything here gets its full size, so that a preparation allocates nothing
void RTSAdmittanceMatrix::FindReducedIndices()
{
    for (RTSElement* p : m_vElements)
        p->RequiredNodes(m_vRead, m_vWritten);
    const auto tidy = [this](std::vector<int>& vIndices, std::vector<int>& vAt) {
        std::sort(vIndices.begin(), vIndices.end());
        vIndices.erase(std::unique(vIndices.begin(), vIndices.end()), vIndices.end());
        if (vIndices.front() == 0) // ground
            vIndices.erase(vIndices.begin());
        vAt.assign(m_uOrder + 1, 0);
        for (size_t i = 0; i < vIndices.size(); ++i)
            vAt[vIndices[i]] = int(i) + 1;
    };
    tidy(m_vRead, m_vReadAt);
    tidy(m_vWritten, m_vWrittenAt);
    m_vReduced.resize(m_vRead.size() * m_vWritten.size());
    m_iReducedInput = m_vWrittenAt[size_t(m_iInputRow) + 1] - 1;
    m_iReducedOutput = m_vReadAt[m_iOutputNode] - 1;
    for (RTSElement* p : m_vState)
        p->ReplaceNodes(m_vReadAt, m_vWrittenAt);
}

// Copies the entries that are needed from the inverse
void RTSAdmittanceMatrix::Reduce()
{
    double* pTo = m_vReduced.data();
    for (int iColumn : m_vWritten)
        for (int iRow : m_vRead)
            *pTo++ = m_vMatrix[size_t(iRow - 1) + size_t(iColumn - 1) * m_uOrder];
}

void RTSAdmittanceMatrix::PrepareAudioProcessing(bool, double dTimeStep)
{
    StampStep(dTimeStep);
    Invert();
    Reduce();
    Reset();
}

void RTSAdmittanceMatrix::UpdateState(double dTimeStep, bool bReduced)
{
    for (RTSElement* p : m_vState)
        p->Update(m_vRight.data(), m_vSolution.data(), int(m_uOrder), dTimeStep, bReduced);
}

void RTSAdmittanceMatrix::StepReduced(double dTimeStep)
{
    MultiplyByVector(int64_t(m_vRead.size()), int64_t(m_vWritten.size()), m_vReduced.data(), m_vRight.data(),
                     m_vSolution.data());
    UpdateState(dTimeStep, true);
}

void RTSAdmittanceMatrix::AudioProcess(float* pBuffer, int iFrames, int iOversampling, bool bReduced)
{
    if (iOversampling < 1) {
        std::fill_n(pBuffer, std::max(iFrames, 0), 0.0f);
        return;
    }
    const double dTimeStep = 1.0 / (iOversampling * kBaseRate);
    if (m_bPositionsChanged || (bReduced && !m_bReducedReady) || iOversampling != m_iOversampling) {
        m_iOversampling = 0; // a failure leaves the circuit unprepared
        PrepareAudioProcessing(bReduced, dTimeStep);
        m_iOversampling = iOversampling;
        m_bPositionsChanged = false;
    }
    m_bReducedReady = bReduced; // the full equations overwrite what the reduced ones keep

    for (int i = 0; i < iFrames; ++i) {
        double dOutput = 0.0;
        for (int iStep = 0; iStep < iOversampling; ++iStep) {
            if (bReduced) {
                m_vRight[m_iReducedInput] = pBuffer[i];
                StepReduced(dTimeStep);
                dOutput = m_vSolution[m_iReducedOutput];
            } else {
                StampStep(dTimeStep);
                m_vRight[m_iInputRow] = pBuffer[i];
                if (!SolveStep())
                    break;
                dOutput = m_vSolution[size_t(m_iOutputNode) - 1];
                UpdateState(dTimeStep, false);
            }
        }
        pBuffer[i] = float(dOutput);
    }
}
}
