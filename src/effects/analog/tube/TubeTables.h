#pragma once
#include "dsp/spectral/TableLookUp.h"

inline namespace vxdsp {

// The curves of the tube power amplifier, over inputs from -1 to 1. All are complete after construction.

// Grid current: none below 0, then a ramp; mirrored for a negative fSteepness. It charges the coupling capacitor
// before the grid.
class CGridCurrent : public CLinearTableLookUp
{
public:
    CGridCurrent(CProcData& procData, float fFarads, float fOhms, float fSteepness, float fScale);
    void CalcTable(float fSteepness, float fScale);

    // What the capacitor's voltage v gains in one frame while the signal before it is u
    float DeltaU(float u, float v) const;
    float ResistorStep() const { return m_fStep * m_fInvOhms; } // volts a frame, for a volt across the resistor
    float CurrentStep() const { return m_fStep; }               // volts a frame, for an ampere into the grid

private:
    const float m_fInvOhms, m_fStep;
};

class C12AU7GridCurrent final : public CGridCurrent
{
public:
    explicit C12AU7GridCurrent(CProcData& procData) : CGridCurrent(procData, 15e-9f, 1e6f, -20.0f, 0.01f) {}
};

class C6550GridCurrent final : public CGridCurrent
{
public:
    C6550GridCurrent(CProcData& procData, float fSteepness) : CGridCurrent(procData, 100e-9f, 220e3f, fSteepness, 0.01f)
    {}
};

// From grid to plate: a soft begin at cut-off, a soft end at the knee
class C6550GridToPlate final : public CLinearTableLookUp
{
public:
    C6550GridToPlate(CProcData& procData, float fRange, float fSteepness, float fKneeSteepness, float fKnee);
    float InvRange() const { return m_fInvRange; }
    float BiasPoint() const { return m_fBiasPoint; }

private:
    const float m_fInvRange, m_fBiasPoint;
};

// The phase splitter's curve: steep below, flat above. The input is moved so that 0 gives 0.
class CPhaseSplitterTable final : public CHermiteTableLookUp
{
public:
    explicit CPhaseSplitterTable(CProcData& procData);
    using CGen::Process;
    void Process() override;
    float Scale() const { return m_fScale; }
    float Offset() const { return m_fOffset; }

private:
    const float m_fScale = 1.0f;
    float m_fOffset = 0.0f;
};

// How much a level shifts the bias: nothing up to -16 dB, 1 at full scale
class CBiasTable final : public CHermiteTableLookUp
{
public:
    explicit CBiasTable(CProcData& procData);
};

// Output stages from class A (modulation 0) to class B (1): the flatter around 0, the more crossover distortion
class CTubeAmpOutput final : public CHermiteTableLookUp
{
public:
    static constexpr int kTables = 14, kPoints = 75;
    explicit CTubeAmpOutput(CProcData& procData);
};
}
