/*
 * Turns a netlist's text into elements, then into the equations over them.
 */
#include "effects/analog/circuit/Circuit.h"
#include "effects/analog/circuit/Netlist.h"

inline namespace vxdsp {

CCircuit::CCircuit(char const* pNetlist)
{
    const KolxRef<__KolxArray> pRows = KolxAdopt(RTSCreateValuesFromText(pNetlist));
    std::vector<RTSElement*> vElements;
    for (long i = 0; i < pRows->Count(); ++i) {
        std::unique_ptr<RTSElement> pElement(RTSElement::Create(KolxCast<__KolxArray>(pRows->At(i))));
        if (!pElement)
            continue;
        // The matrix gets plain pointers; they survive the move because the element itself stays
        // where it is.
        vElements.push_back(pElement.get());
        m_vElements.push_back(std::move(pElement));
    }
    m_pMatrix = std::make_unique<RTSAdmittanceMatrix>(vElements);
}
}
