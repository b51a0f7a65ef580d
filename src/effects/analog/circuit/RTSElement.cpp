/*
 * Gives circuit elements their common behaviour: checks of nodes and values at construction, and
 * defaults for what a kind does not override. Two-node elements are stamped through their
 * admittance G, while four-node elements have to bring their own stamps. Several defaults throw,
 * so that a kind lacking a needed method stops the analysis and does not yield a wrong result.
 */
#include "effects/analog/circuit/RTSElement.h"
#include <algorithm>
#include <climits>

inline namespace vxdsp {

static constexpr double kSmallestPosition = 1e-6; // keeps admittances finite

int NodeNumber(double dNumber)
{
    // Refuses NaN as well, and keeps the conversion to int within range. Fractions are cut off:
    // 2.7 becomes 2, and -0.5 becomes 0.
    if (!(dNumber > -1.0 && dNumber < double(INT_MAX)))
        throw std::logic_error("node number out of range");
    return int(dNumber);
}

// An element that does not override this adds nothing over frequency, whereas the version in time
// throws.
void RTSElement::Stamp(std::complex<double>*, std::complex<double>*, unsigned long, double) {}

void RTSElement::Stamp(double*, double*, unsigned long, double)
{
    throw std::logic_error("RTSElement: method Stamp() n/a");
}

// Kinds with more than one branch current must override this. The number is kept per mode, since
// the same current may be numbered differently in the two analyses.
void RTSElement::ExtensionIdxs(const std::vector<int>& vIndices, eAnalysisMode eMode)
{
    if (vIndices.size() != 1)
        throw std::logic_error("too many indices, only 1 required");
    m_aExtension[eMode] = vIndices[0];
}

void RTSElement::Update(double*, const double*, int, double, bool)
{
    throw std::logic_error("RTSElement: method Update() n/a");
}

void RTSElement::Integration(double) { throw std::logic_error("RTSElement: method Update() n/a"); }

void RTSElement::SetPosition(double dPosition)
{
    // 0, negative numbers and NaN all end at the smallest position. A value of 10e3 then has an
    // Effective() of 0.01, not 0.
    m_dPosition = dPosition > kSmallestPosition ? std::min(dPosition, 1.0) : kSmallestPosition;
}

// Takes the numbers behind the nodes: value and position
static void TakeValues(RTSElement& element, bool& bControllable, const std::vector<double>& vNumbers, size_t uNodes)
{
    // For the numbers 1, 2, 10e3, 0.5 and two nodes, the value is 10e3 and the position 0.5.
    // Without the fourth number the position stays 1 and the element cannot be turned.
    if (vNumbers.size() > uNodes)
        element.SetValue(vNumbers[uNodes]);
    if (vNumbers.size() > uNodes + 1) {
        element.SetPosition(vNumbers[uNodes + 1]);
        bControllable = true;
    }
}

RTSElement2Node1Value::RTSElement2Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers)
    : RTSElement(pName), m_iNode1(NodeNumber(vNumbers.at(0))), m_iNode2(NodeNumber(vNumbers.at(1)))
{
    if (m_iNode1 == m_iNode2)
        throw std::logic_error("Nodes are identical");
    // Runs during construction, so a SetPosition overridden in a derived class is not reached from
    // here.
    TakeValues(*this, m_bControllable, vNumbers, 2);
}

void RTSElement2Node1Value::Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder,
                                  double dHz)
{
    TStampSystem<std::complex<double>>{ pMatrix, pRight, ulOrder }.AddAdmittance(m_iNode1, m_iNode2, G(dHz));
}

void RTSElement2Node1Value::Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double)
{
    // Ignores the time step and the imaginary part, which suits an admittance that does not depend
    // on frequency; other kinds need their own version.
    TStampSystem<double>{ pMatrix, pRight, ulOrder }.AddAdmittance(m_iNode1, m_iNode2, G(0.0).real());
}

// A kind must override either this or both versions of Stamp.
std::complex<double> RTSElement2Node1Value::G(double) const { throw std::logic_error("RTSElement2Node1Value: n/a"); }

RTSElement3Node1Value::RTSElement3Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers)
    : RTSElement(pName), m_iNode1(NodeNumber(vNumbers.at(0))), m_iNode2(NodeNumber(vNumbers.at(1))),
      m_iNode3(NodeNumber(vNumbers.at(2)))
{
    // The third node is not compared: 1, 2, 2 passes.
    if (m_iNode1 == m_iNode2)
        throw std::logic_error("Control Nodes are identical");
    TakeValues(*this, m_bControllable, vNumbers, 3);
}

RTSElement4Node1Value::RTSElement4Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers)
    : RTSElement(pName), m_iNode1(NodeNumber(vNumbers.at(0))), m_iNode2(NodeNumber(vNumbers.at(1))),
      m_iNode3(NodeNumber(vNumbers.at(2))), m_iNode4(NodeNumber(vNumbers.at(3)))
{
    // The pairs are checked separately and may share nodes: 1, 0, 2, 0 passes.
    if (m_iNode1 == m_iNode2)
        throw std::logic_error("Control Nodes are identical");
    if (m_iNode3 == m_iNode4)
        throw std::logic_error("Source Nodes are identical");
    TakeValues(*this, m_bControllable, vNumbers, 4);
}

// Replaces the empty default of RTSElement, so a four-node kind without a stamp over frequency is
// noticed.
void RTSElement4Node1Value::Stamp(std::complex<double>*, std::complex<double>*, unsigned long, double)
{
    throw std::logic_error("RTSElement4Node1Value: Stamp (complex) n/a");
}

void RTSElement4Node1Value::Stamp(double*, double*, unsigned long, double)
{
    throw std::logic_error("RTSElement4Node1Value: Stamp (real) n/a");
}
}
