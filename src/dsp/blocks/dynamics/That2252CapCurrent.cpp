/*
 * Tabulates how far a capacitor's voltage moves in one sample, for differences from -1 to 1 V: a
 * diode's exponential current less a constant one. The table's zero is searched, steps are limited
 * by it, and each cell gets its cubic's coefficients.
 */
#include "dsp/blocks/dynamics/That2252CapCurrent.h"
#include <cmath>

inline namespace vxdsp {

CThat2252CapCurrent::CThat2252CapCurrent(CProcData& procData, float fFarads, float fAmperes)
    : CHermiteTableLookUp(procData, kPoints, 1)
{
    constexpr double kDiode = 2e-11, kThermal = 0.026; // saturation current, volts
    int iSize;
    float* pSteps = Table(iSize, 0);
    const auto volts = [](int i) { return 2.0 * i / (kPoints - 1) - 1.0; };
    for (int i = 0; i < kPoints; ++i)
        pSteps[i] = float((kDiode * std::expm1(volts(i) / kThermal) - fAmperes) / (double(fFarads) * procData.m_fFs));
    FinalizeTable();

    // The step grows with the voltage, so halving the interval closes in on the zero.
    float fLow = -1.0f, fHigh = 1.0f; // the search takes the table as it is read, not the formula
    for (int i = 0; i < 30; ++i) {
        m_fEquilibrium = 0.5f * (fLow + fHigh);
        float fStep = m_fEquilibrium;
        ProcessSample(fStep);
        (fStep >= 0.0f ? fHigh : fLow) = m_fEquilibrium;
    }
    for (int i = 0; i < kPoints; ++i) { // no step goes beyond the equilibrium
        const auto fAbove = float(volts(i) - m_fEquilibrium);
        // The exponential would overshoot at large differences; the limited step lands on the
        // equilibrium.
        if (fAbove > 0.0f && fAbove < pSteps[i])
            pSteps[i] = fAbove;
    }
    FinalizeTable();
    for (int i = 0; i < kPoints; ++i) {
        // The cubic runs from p[1] to p[2]; the four coefficients add up to p[2].
        const float *p = TableSpan().data() + i, fSlope = 0.5f * (p[2] - p[0]), fNextSlope = 0.5f * (p[3] - p[1]),
                    fRise = p[2] - p[1];
        float* c = m_aaCells[i];
        c[0] = p[1];
        c[1] = fSlope;
        c[2] = 3.0f * fRise - 2.0f * fSlope - fNextSlope;
        c[3] = fSlope + fNextSlope - 2.0f * fRise;
    }
}
}
