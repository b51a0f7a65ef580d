#pragma once
#include "dsp/spectral/TableLookUp.h"

inline namespace vxdsp {

// The timing capacitor of an analogue RMS detector: from the voltage across the logarithmic stage to the step of the
// capacitor's voltage in one sample. It charges as fast as the diode conducts and discharges by a constant current.
class CThat2252CapCurrent : public CHermiteTableLookUp
{
public:
    CThat2252CapCurrent(CProcData& procData, float fFarads, float fAmperes);

    float GetEquilibrium() const { return m_fEquilibrium; } // the voltage at which nothing flows

    // The same curve as ProcessSample, from coefficients computed in advance: faster where a loop waits for the result
    float Step(float fVolts) const
    {
        constexpr float kScale = 0.5f * float(kPoints - 1);
        float p = fVolts * kScale + kScale;
        p = p > 0.0f ? (p < 2.0f * kScale ? p : 2.0f * kScale) : 0.0f;
        const int i = int(p);
        const float f = p - float(i), *c = m_aaCells[i];
        return (c[3] * f + c[2]) * (f * f) + (c[1] * f + c[0]);
    }

private:
    static constexpr int kPoints = 100;

    float m_aaCells[kPoints][4]; // a cubic between each two points
    float m_fEquilibrium;
};
}
