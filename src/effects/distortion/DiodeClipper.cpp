/*
 * Fills a lookup table with the voltage across a diode pair, found by bisection because the
 * circuit equation gives the input for a voltage and not the reverse.
 */
#include "effects/distortion/DiodeClipper.h"
#include <cmath>

inline namespace vxdsp {

CDiodeClipper::CDiodeClipper(CProcData& procData, int iSize, float fSaturation, float fThermal, float fOhm)
    : CHermiteTableLookUp(procData, iSize, 1), m_dSaturation(fSaturation), m_dThermal(fThermal), m_dOhm(fOhm)
{
    float* const pTable = Table(iSize, 0);
    const int iMiddle = iSize / 2;
    const double dTop = InputFor(1.0);
    for (int k = 0; k <= iMiddle; ++k) {
        const double dWanted = dTop * k / iMiddle;
        double dLow = 0.0, dHigh = 1.0;
        // InputFor rises steadily, so halving works; 40 halvings narrow 1 V to about 1e-12, finer
        // than a float near 1.
        for (int i = 0; i < 40; ++i) {
            const double d = 0.5 * (dLow + dHigh);
            (InputFor(d) < dWanted ? dLow : dHigh) = d;
        }
        pTable[iMiddle + k] = float(dHigh);
        pTable[iMiddle - k] = -float(dHigh);
    }
    // The search ends slightly above 0 even for k = 0, so silence needs an exact 0.
    pTable[iMiddle] = 0.0f;
    FinalizeTable();
}

double CDiodeClipper::InputFor(double dVolts) const
{
    // The two opposed diodes together carry Is * (e^x - e^-x), which is 2 * Is * sinh(x).
    return dVolts + m_dOhm * 2.0 * m_dSaturation * std::sinh(dVolts / m_dThermal);
}
}
