#pragma once
#include "dsp/spectral/TableLookUp.h"

// The timing capacitor of an analogue RMS detector: from the voltage across the logarithmic stage to the step of the
// capacitor's voltage in one sample. It charges as fast as the diode conducts and discharges by a constant current.
class CThat2252CapCurrent : public CHermiteTableLookUp
{
public:
    CThat2252CapCurrent(CProcData& procData, float fFarads, float fAmperes);

    float GetEquilibrium() const { return m_fEquilibrium; }                 // the voltage at which nothing flows

private:
    float m_fEquilibrium;
};
