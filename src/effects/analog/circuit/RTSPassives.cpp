/*
 * Works out the admittance of a series branch at a frequency, and carries capacitors and inductors
 * through steps in time. Stamp writes the present state into the equations; once these are solved,
 * Update reads the solution, moves the state through Advance and renews the right-hand side.
 * ReplaceNodes has to run before an Update with bReduced, which finds its variables through the
 * places stored there.
 */
#include "effects/analog/circuit/RTSPassives.h"
#include <algorithm>

inline namespace vxdsp {

RTSSerialRLC::RTSSerialRLC(__KolxString const* pName, const std::vector<double>& vNumbers)
    : RTSElement2Node1Value(pName, vNumbers), m_dInductance(vNumbers.at(3)), m_dCapacitance(vNumbers.at(4))
{
    SetPosition(1.0); // the base took the inductance for a position
    m_bControllable = false;
}

std::complex<double> RTSSerialRLC::G(double dHz) const
{
    const double dOmega = 2.0 * M_PI * dHz;
    // A capacitor blocks at 0 Hz, where its reactance would divide by zero. Without one the
    // resistance remains: 10 ohms give 0.1.
    if (m_dCapacitance > 0.0 && dOmega == 0.0)
        return 0.0;
    const double dReactance = dOmega * m_dInductance - (m_dCapacitance > 0.0 ? 1.0 / (dOmega * m_dCapacitance) : 0.0);
    return 1.0 / std::complex<double>(Effective(), dReactance);
}

void RTSStateElement::Integration(double dBlend) { m_dBlend = std::clamp(dBlend, 0.0, 1.0); }

double RTSStateElement::Advance(double dIncrement)
{
    // With a blend of 0.5, a last increment of 2 and a new one of 4, the state moves by 3. The
    // unblended increment is kept for the next step.
    const double dStep = (1.0 - m_dBlend) * dIncrement + m_dBlend * m_dLastIncrement;
    m_dLastIncrement = dIncrement;
    m_dState += dStep;
    return dStep;
}

void RTSCapacitor::Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep)
{
    if (dTimeStep == 0.0)
        throw std::logic_error("Time step is 0.0!!");
    const TStampSystem<double> system{ pMatrix, pRight, ulOrder };
    const int iCurrent = Extension(eAnalysisTransient);
    // The branch equation says that the voltage between the nodes equals the state, which leaves
    // the current to be solved for.
    system.AddBranchCurrent(m_iNode1, m_iNode2, iCurrent);
    system.AddVoltage(iCurrent, m_iNode1, m_iNode2);
    system.AddRight(iCurrent, m_dState);
}

void RTSCapacitor::Update(double* pRight, const double* pSolution, int, double dTimeStep, bool bReduced)
{
    const int iRead = bReduced ? m_iReducedRead : Extension(eAnalysisTransient);
    const int iWritten = bReduced ? m_iReducedWritten : iRead;
    // 1 mA during 10 microseconds into 1 microfarad is an increment of 0.01 V.
    Advance(pSolution[iRead - 1] * dTimeStep / Effective());
    pRight[iWritten - 1] = m_dState;
}

void RTSCapacitor::RequiredNodes(std::vector<int>& vRead, std::vector<int>& vWritten) const
{
    vRead.push_back(Extension(eAnalysisTransient));
    vWritten.push_back(Extension(eAnalysisTransient));
}

void RTSCapacitor::ReplaceNodes(const std::vector<int>& vRead, const std::vector<int>& vWritten)
{
    m_iReducedRead = vRead[Extension(eAnalysisTransient)];
    m_iReducedWritten = vWritten[Extension(eAnalysisTransient)];
}

void RTSInductor::Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double)
{
    const TStampSystem<double> system{ pMatrix, pRight, ulOrder };
    system.AddRight(m_iNode1, -m_dState);
    system.AddRight(m_iNode2, m_dState);
}

void RTSInductor::Update(double* pRight, const double* pSolution, int, double dTimeStep, bool bReduced)
{
    const int aNodes[2] = { m_iNode1, m_iNode2 };
    const int* const pRead = bReduced ? m_aReducedRead : aNodes;
    const int* const pWritten = bReduced ? m_aReducedWritten : aNodes;
    // Ground has no entry in the solution and counts as 0 V.
    const auto voltage = [&](int iNode) { return iNode ? pSolution[iNode - 1] : 0.0; };
    const double dStep = Advance((voltage(pRead[0]) - voltage(pRead[1])) * dTimeStep / Effective());
    // Other elements may add to the same nodes, so just the change goes in, whereas the capacitor
    // sets its own row outright.
    if (pWritten[0])
        pRight[pWritten[0] - 1] -= dStep;
    if (pWritten[1])
        pRight[pWritten[1] - 1] += dStep;
}

void RTSInductor::RequiredNodes(std::vector<int>& vRead, std::vector<int>& vWritten) const
{
    Nodes(vRead);
    Nodes(vWritten);
}

void RTSInductor::ReplaceNodes(const std::vector<int>& vRead, const std::vector<int>& vWritten)
{
    const int aNodes[2] = { m_iNode1, m_iNode2 };
    for (int i = 0; i < 2; ++i) {
        m_aReducedRead[i] = vRead[aNodes[i]];
        m_aReducedWritten[i] = vWritten[aNodes[i]];
    }
}
}
