/*
 * Computes the power amplifier's curves from formulas or short measured lists and stores them as
 * tables, so that processing needs little more than a lookup. Each table is written point by point
 * and then closed by FinalizeTable, which comes before any lookup; the phase splitter searches its
 * finished table for its own zero.
 */
#include "effects/analog/tube/TubeTables.h"
#include "framework/Interpolator.h"
#include <cmath>

inline namespace vxdsp {

// Plate voltage of a measured phase splitter over its grid voltage
static constexpr float kPhaseSplitter[59] = {
    -0.51128f, -0.49980f, -0.48304f, -0.45905f, -0.43174f, -0.40235f, -0.37273f, -0.34364f, -0.31591f, -0.28778f,
    -0.26151f, -0.23464f, -0.20936f, -0.18335f, -0.15865f, -0.13331f, -0.10895f, -0.08452f, -0.05963f, -0.03597f,
    -0.01148f,  0.01199f,  0.03419f,  0.05652f,  0.07717f,  0.09659f,  0.11548f,  0.13271f,  0.14846f,  0.16339f,
     0.17682f,  0.18874f,  0.19975f,  0.20964f,  0.21812f,  0.22586f,  0.23328f,  0.23876f,  0.24353f,  0.24939f,
     0.25490f,  0.26004f,  0.26401f,  0.26578f,  0.26638f,  0.26731f,  0.26831f,  0.26874f,  0.26893f,  0.26925f,
     0.26962f,  0.26989f,  0.27014f,  0.27037f,  0.27057f,  0.27075f,  0.27090f,  0.27102f,  0.27122f,
};
// Brings entry 14, -0.15865, to almost 0. That entry lies at 2 * 14 / 58 - 1 = -0.52, so the
// offset found below comes out near there.
static constexpr float kPhaseSplitterShift = 0.158649f;

// Bias shift in 1/76, for levels from -20 to 0 dB in steps of 1 dB
static constexpr int kBiasShift[21] = { 0, 0, 0, 0, 0, 1, 2, 3, 4, 6, 8, 11, 15, 19, 25, 32, 39, 48, 56, 65, 76 };

// m_fStep is a frame's time over the capacitance: 15 nF at 48 kHz gives about 1389 V a frame for
// one ampere.
CGridCurrent::CGridCurrent(CProcData& procData, float fFarads, float fOhms, float fSteepness, float fScale)
    : CLinearTableLookUp(procData, 501), m_fInvOhms(1.0f / fOhms), m_fStep(procData.m_fInvFs / fFarads)
{
    CalcTable(fSteepness, fScale);
}

void CGridCurrent::CalcTable(float fSteepness, float fScale)
{
    for (int i = 0; i < m_iTableSize; ++i) {
        const float x = 2.0f * float(i) / float(m_iTableSize) - 1.0f;
        // Far above 0 this approaches fScale * x and far below it 0; a negative fSteepness swaps
        // the sides. It must not be 0.
        m_vTable[i] = float(double(fScale) / fSteepness * std::log(1.0 + std::exp(fSteepness * x)));
    }
    FinalizeTable();
}

float CGridCurrent::DeltaU(float u, float v) const
{
    float fCurrent = u - v;
    ProcessSample(fCurrent);
    return (fCurrent + u * m_fInvOhms) * m_fStep;
}

// At the bias point, 2.63 / fKneeSteepness below fKnee, the knee's term has a tenth of its height
// at the knee.
C6550GridToPlate::C6550GridToPlate(CProcData& procData, float fRange, float fSteepness, float fKneeSteepness,
                                   float fKnee)
    : CLinearTableLookUp(procData, 501), m_fInvRange(1.0f / fRange),
      m_fBiasPoint(std::log(std::exp(0.1f * std::log(2.0f)) - 1.0f) / fKneeSteepness + fKnee)
{
    for (int i = 0; i < m_iTableSize; ++i) {
        const float x = (2.0f * float(i) / float(m_iTableSize - 1) - 1.0f) * fRange;
        // Above the knee both ramps climb with slope 1, so their difference levels off at about
        // fKnee.
        m_vTable[i] = std::log(1.0f + std::exp(fSteepness * x)) / fSteepness -
                      std::log(1.0f + std::exp(fKneeSteepness * (x - fKnee))) / fKneeSteepness;
    }
    FinalizeTable();
}

CPhaseSplitterTable::CPhaseSplitterTable(CProcData& procData) : CHermiteTableLookUp(procData, 59, 1)
{
    for (int i = 0; i < m_iTableSize; ++i)
        Cells(0)[i + 1] = kPhaseSplitter[i] + kPhaseSplitterShift;
    FinalizeTable();

    // The curve rises: halve the interval around its zero
    for (float fLow = -1.0f, fHigh = 1.0f; fLow < fHigh;) {
        m_fOffset = 0.5f * (fLow + fHigh);
        float y = m_fOffset;
        ProcessSample(y);
        // The midpoint meets a bound once float can't divide the interval further; without that
        // test the loop might never end.
        if (std::abs(y) < 1e-6f || m_fOffset == fLow || m_fOffset == fHigh)
            break;
        (y < 0.0f ? fLow : fHigh) = m_fOffset;
    }
}

void CPhaseSplitterTable::Process()
{
    for (long i = 0; i < m_pProcData.m_lFrames; ++i)
        m_pOutput[i] = m_pInput[i] * m_fScale + m_fOffset;
    ProcessBuffers(int(m_pProcData.m_lFrames), m_pOutput, m_pOutput);
}

CBiasTable::CBiasTable(CProcData& procData) : CHermiteTableLookUp(procData, 201, 1)
{
    float aLevels[21], aShifts[21];
    for (int i = 0; i < 21; ++i) {
        aLevels[i] = std::pow(10.0f, float(i - 20) / 20.0f);
        aShifts[i] = float(kBiasShift[i]) / 76.0f;
    }
    const CInterpolator shifts(aLevels, aShifts, 21);
    // The table is even, so a negative peak shifts the bias like a positive one: -10 dB, a level
    // of 0.316, gives 8 / 76 = 0.105.
    for (int i = 0; i < m_iTableSize; ++i)
        Cells(0)[i + 1] = shifts.GetValue(std::abs(2.0f * float(i) / float(m_iTableSize - 1) - 1.0f));
    FinalizeTable();
}

// Limits and slope around 0 follow measured amplifiers: the first table has a limit of 0.644 and a slope of 0.91, the
// last one 0.689 and 0.28
CTubeAmpOutput::CTubeAmpOutput(CProcData& procData) : CHermiteTableLookUp(procData, kPoints, kTables)
{
    for (int t = 0; t < kTables; ++t) {
        const double dPart = double(t) / (kTables - 1);
        const double dLimit = 0.6442 + 0.045 * dPart, dSlope = 0.91 + 0.3 * dPart;
        // The slope at 0 falls to 0.5 in the middle of the family
        const double dCentre = 0.91 - 0.915 * dPart + 0.285 * dPart * dPart;
        // The bell lowers the slope at 0 from dSlope to dCentre: not at all in the first table,
        // from 1.21 to 0.28 in the last.
        const double dDip = 1.0 - dCentre / dSlope, dWidth = 0.15;
        for (int i = 0; i < kPoints; ++i) {
            const double x = 2.0 * i / (kPoints - 1) - 1.0;
            // The integral of a constant slope less a bell around 0
            const double u = dSlope * (x - dDip * dWidth * std::sqrt(M_PI / 2.0) * std::erf(x / (dWidth * M_SQRT2)));
            // A soft limit: small values pass almost unchanged and large ones approach dLimit. In
            // the first table 0.91 at full input becomes 0.639.
            const double r = std::pow(std::abs(u / dLimit), 8.0);
            Cells(t)[i + 1] = float(u / std::pow(1.0 + r, 0.125));
        }
    }
    FinalizeTable();
}
}
