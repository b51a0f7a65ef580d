#pragma once
#include "effects/analog/circuit/RTSElement.h"

inline namespace vxdsp {

// Potentiometers. They are linear: for another law, callers map the control to a position.

class RTSPotentiometerBase : public RTSElement
{
public:
    void Nodes(std::vector<int>& vNodes) const override
    {
        vNodes.insert(vNodes.end(), m_vNodes.begin(), m_vNodes.end());
    }
    void SetPosition(double dPosition) override; // 0: the wiper stands at the start

protected:
    RTSPotentiometerBase(__KolxString const* pName, const std::vector<double>& vNumbers, size_t uNodes);
    void Start(double dPosition);

    std::vector<int> m_vNodes; // start, end, wiper and, where there is one, centre tap
};

class RTSPotentiometer final : public TSameStamp<RTSPotentiometer, RTSPotentiometerBase>
{
public:
    RTSPotentiometer(__KolxString const* pName, const std::vector<double>& vNumbers);

    // A section whose ends are the same node adds nothing
    template <class T> void Put(const TStampSystem<T>& system, int) const
    {
        const double dPosition = m_dPosition, dTotal = m_dValue;
        system.AddAdmittance(m_vNodes[0], m_vNodes[2], 1.0 / (dPosition * dTotal));
        system.AddAdmittance(m_vNodes[1], m_vNodes[2], 1.0 / ((1.0 - dPosition) * dTotal));
    }
};

class RTSPotentiometerCt final : public TSameStamp<RTSPotentiometerCt, RTSPotentiometerBase>
{
public:
    RTSPotentiometerCt(__KolxString const* pName, const std::vector<double>& vNumbers);

    // The wiper divides one half, the other half is whole
    template <class T> void Put(const TStampSystem<T>& system, int) const
    {
        const double dPosition = m_dPosition, dTotal = m_dValue;
        const bool bFirst = dPosition <= 0.5;
        const int iStart = m_vNodes[0], iEnd = m_vNodes[1], iWiper = m_vNodes[2], iCentre = m_vNodes[3];
        const auto add = [&](int iFrom, int iTo, double dPart) {
            system.AddAdmittance(iFrom, iTo, 1.0 / (dTotal * (dPart > 0.0 ? dPart : 1e-6)));
        };
        add(bFirst ? iStart : iCentre, iWiper, bFirst ? dPosition : dPosition - 0.5);
        add(iWiper, bFirst ? iCentre : iEnd, (bFirst ? 0.5 : 1.0) - dPosition);
        add(iCentre, bFirst ? iEnd : iStart, 0.5);
    }
};
}
