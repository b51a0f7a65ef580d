/*
 * Sets up the equations of a circuit from its elements and passes positions, integration and
 * resets on to them. Node k becomes variable k - 1 and ground has none; branch currents follow the
 * nodes, counted separately for the two kinds of analysis. The constructor's order matters: nodes
 * are checked before they are counted on, and numbering comes before the search for the input and
 * the sizing of the buffers.
 */
#include "effects/analog/circuit/RTSAdmittanceMatrix.h"
#include "effects/analog/circuit/RTSSources.h"
#include <algorithm>
#include <map>

inline namespace vxdsp {

// Throws unless every node has two terminals or more, and no number is missing
static void CheckNodes(const std::map<int, int>& terminals)
{
    std::string sMissing;
    // The map's size is the number of distinct nodes, so numbers without a gap fill 0 to size - 1.
    // Nodes 0, 1 and 3 make a size of 3, and 2 is reported.
    for (int i = 0; i < int(terminals.size()); ++i) {
        const auto it = terminals.find(i);
        if (it == terminals.end())
            sMissing.append(sMissing.empty() ? "" : ",").append(std::to_string(i));
        else if (it->second == 1)
            throw std::logic_error("Singular node found: " + std::to_string(i) + "\n");
    }
    if (!sMissing.empty())
        throw std::logic_error("Nodes are not consecutive: " + sMissing);
}

RTSAdmittanceMatrix::RTSAdmittanceMatrix(const std::vector<RTSElement*>& vElements) : m_vElements(vElements)
{
    std::map<int, int> terminals;
    for (RTSElement* p : vElements) {
        std::vector<int> vNodes;
        p->Nodes(vNodes);
        for (int iNode : vNodes)
            ++terminals[iNode];
        if (p->IsControllable())
            m_vControllable.push_back(p);
        if (p->HasState())
            m_vState.push_back(p);
    }
    CheckNodes(terminals);
    Number(eAnalysisAC, int(terminals.size()));
    Number(eAnalysisTransient, int(terminals.size()));
    FindInputAndOutput();

    m_vMatrixAC.resize(m_uOrderAC * m_uOrderAC);
    m_vRightAC.resize(m_uOrderAC);
    m_vMatrix.resize(m_uOrder * m_uOrder);
    m_vRight.resize(m_uOrder);
    m_vSolution.resize(m_uOrder);
    m_vWork.resize(m_uOrder);
    m_vPivots.resize(m_uOrder);
    FindReducedIndices();
}

// Branch currents are numbered after the nodes
void RTSAdmittanceMatrix::Number(eAnalysisMode eMode, int iNodes)
{
    // With nodes 0 to 3, iNodes is 4: the first branch current gets number 4, and the order
    // becomes 4, for three nodes and one current.
    int iNext = iNodes;
    for (RTSElement* p : m_vElements) {
        std::vector<int> vIndices(size_t(p->NumExtensions(eMode)));
        for (int& i : vIndices)
            i = iNext++;
        if (!vIndices.empty())
            p->ExtensionIdxs(vIndices, eMode);
    }
    (eMode == eAnalysisAC ? m_uOrderAC : m_uOrder) = size_t(std::max(iNext - 1, 0));
}

void RTSAdmittanceMatrix::FindInputAndOutput()
{
    for (RTSElement* p : m_vElements) {
        // Extensions count ground as 0, rows do not, hence the - 1. If several elements bear the
        // name, the last one counts.
        if (dynamic_cast<RTSVoltageSrc*>(p) && p->Name()->Text() == "Uin")
            m_iInputRow = p->Extension(eAnalysisTransient) - 1;
        if (auto const* pOutput = dynamic_cast<RTSCurrentSrc*>(p); pOutput && p->Name()->Text() == "Iout") {
            int iNode1, iNode2;
            pOutput->Nodes(iNode1, iNode2);
            // With one end at ground this picks the other: 2 and 0 give 2. Between two other
            // nodes, the higher number is read.
            m_iOutputNode = std::max(iNode1, iNode2);
        }
    }
    if (m_iInputRow < 0)
        throw std::logic_error("There's no input Uin. Please add one.");
    if (!m_iOutputNode)
        throw std::logic_error("There's no output Iout. Please add one.");
}

double RTSAdmittanceMatrix::PositionForIdx(int iIndex) const
{
    // The cast turns a negative index into a huge one, so one comparison covers both ends.
    return size_t(iIndex) < m_vControllable.size() ? m_vControllable[iIndex]->Position() : 0.0;
}

void RTSAdmittanceMatrix::SetPositionForIdx(double dPosition, int iIndex)
{
    if (size_t(iIndex) >= m_vControllable.size())
        return;
    m_vControllable[iIndex]->SetPosition(dPosition);
    // Calling SetPosition on the element directly changes its value but leaves this flag unset.
    m_bPositionsChanged = true;
}

__KolxString const* RTSAdmittanceMatrix::NameOfControllableElement(int iIndex) const
{
    return size_t(iIndex) < m_vControllable.size() ? m_vControllable[iIndex]->Name() : nullptr;
}

int RTSAdmittanceMatrix::NumDisplayNodes(eAnalysisMode eMode) const
{
    // Branch currents count as well as nodes.
    return int(eMode == eAnalysisTransient ? m_uOrder : m_uOrderAC);
}

void RTSAdmittanceMatrix::SetIntegration(float fBlend)
{
    for (RTSElement* p : m_vState)
        p->Integration(fBlend);
}

// Clears the elements' states together with the vectors in time; the matrices and the flags stay
// as they are.
void RTSAdmittanceMatrix::Reset()
{
    for (RTSElement* p : m_vState)
        p->Reset();
    std::fill(m_vRight.begin(), m_vRight.end(), 0.0);
    std::fill(m_vSolution.begin(), m_vSolution.end(), 0.0);
}
}
