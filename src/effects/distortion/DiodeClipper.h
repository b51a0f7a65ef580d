#pragma once
#include "dsp/spectral/TableLookUp.h"

inline namespace vxdsp {

// Two diodes back to back behind a resistor: the voltage across them as a function of the input voltage, which is
// scaled so that 1 gives 1 V
class CDiodeClipper final : public CHermiteTableLookUp
{
public:
    // iSize: odd; fSaturation: saturation current in A; fThermal: thermal voltage in V
    CDiodeClipper(CProcData& procData, int iSize, float fSaturation, float fThermal, float fOhm);

private:
    double InputFor(double dVolts) const; // the input voltage that brings dVolts across the diodes

    const double m_dSaturation, m_dThermal, m_dOhm;
};
}
