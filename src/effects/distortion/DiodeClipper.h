#pragma once
#include "dsp/spectral/TableLookUp.h"

// Two diodes back to back behind a resistor: the voltage across them over the one that goes in, both from -1 to 1
class CDiodeClipper final : public CHermiteTableLookUp
{
public:
    CDiodeClipper(CProcData& procData, int iSize, float fSaturation, float fThermal, float fOhm); // A, V; odd size

private:
    double InputFor(double dVolts) const; // what brings that voltage across the diodes

    const double m_dSaturation, m_dThermal, m_dOhm;
};
