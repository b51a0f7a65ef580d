/*
 * Sets up potentiometers from a list of numbers: first the nodes, then the total resistance, then
 * the starting position. The derived constructors tell the base how many nodes to expect and check
 * the position through Start.
 */
#include "effects/analog/circuit/RTSPotentiometer.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr double kNearTheEnd = 1e-6; // share of the track that always stays on both sides of the wiper

RTSPotentiometerBase::RTSPotentiometerBase(__KolxString const* pName, const std::vector<double>& vNumbers,
                                           size_t uNodes)
    : RTSElement(pName)
{
    for (size_t i = 0; i < uNodes; ++i)
        m_vNodes.push_back(NodeNumber(vNumbers.at(i)));
    SetValue(vNumbers.at(uNodes));
    m_bControllable = true;
}

void RTSPotentiometerBase::Start(double dPosition)
{
    // The negated test also turns away NaN.
    if (!(dPosition >= 0.0 && dPosition <= 1.0))
        throw std::logic_error("Position of Potentiometer must be in [0..1]");
    SetPosition(dPosition);
}

void RTSPotentiometerBase::SetPosition(double dPosition)
{
    // A wiper right at an end would leave a section without resistance, and its admittance would
    // be infinite. 1.0 becomes 0.999999.
    m_dPosition = dPosition > kNearTheEnd ? std::min(dPosition, 1.0 - kNearTheEnd) : kNearTheEnd;
}

RTSPotentiometer::RTSPotentiometer(__KolxString const* pName, const std::vector<double>& vNumbers)
    : TSameStamp(pName, vNumbers, 3)
{
    Start(vNumbers.at(4));
}

RTSPotentiometerCt::RTSPotentiometerCt(__KolxString const* pName, const std::vector<double>& vNumbers)
    : TSameStamp(pName, vNumbers, 4)
{
    // Sorts a copy, because the order of m_vNodes tells start, end, wiper and tap apart.
    std::vector<int> vSorted = m_vNodes;
    std::sort(vSorted.begin(), vSorted.end());
    if (std::adjacent_find(vSorted.begin(), vSorted.end()) != vSorted.end())
        throw std::logic_error("all nodes must be unique, no shorts allowed with center tapped potentiometer.");
    Start(vNumbers.at(5));
}
}
