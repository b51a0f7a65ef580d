#pragma once
#include "effects/analog/circuit/RTSAdmittanceMatrix.h"
#include "effects/analog/circuit/RTSElement.h"
#include <memory>

inline namespace vxdsp {

// A circuit made from its netlist (Netlist.h): owns the elements and the equations over them. std::logic_error tells
// what is wrong with a netlist.
class CCircuit
{
public:
    explicit CCircuit(char const* pNetlist);

    // By their order in the netlist, comments left out
    RTSElement& Element(size_t uIndex) { return *m_vElements.at(uIndex); }
    size_t NumElements() const { return m_vElements.size(); }
    RTSAdmittanceMatrix& Matrix() { return *m_pMatrix; }

private:
    std::vector<std::unique_ptr<RTSElement>> m_vElements;
    std::unique_ptr<RTSAdmittanceMatrix> m_pMatrix;
};
}
