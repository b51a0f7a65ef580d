#pragma once
#include "effects/analog/circuit/RTSElement.h"
#include <cmath>

inline namespace vxdsp {

// Resistors, capacitors, inductors and diodes

class RTSResistor final : public RTSElement2Node1Value
{
public:
    using RTSElement2Node1Value::RTSElement2Node1Value;
    std::complex<double> G(double) const override { return 1.0 / Effective(); }
};

// Resistor, inductor and capacitor in series; without the capacitor when its value is 0. Steps in time take its
// admittance at 0 Hz.
class RTSSerialRLC final : public RTSElement2Node1Value
{
public:
    RTSSerialRLC(__KolxString const* pName, const std::vector<double>& vNumbers);
    std::complex<double> G(double dHz) const override;

private:
    const double m_dInductance, m_dCapacitance;
};

// Has no curve: it conducts nothing, and steps in time throw std::logic_error
class RTSDiode final : public RTSElement2Node1Value
{
public:
    using RTSElement2Node1Value::RTSElement2Node1Value;
    void Stamp(std::complex<double>*, std::complex<double>*, unsigned long, double) override {}
    using RTSElement2Node1Value::Stamp;
};

// Base of capacitor and inductor, whose state changes by one increment a step in time
class RTSStateElement : public RTSElement2Node1Value
{
public:
    using RTSElement2Node1Value::RTSElement2Node1Value;
    bool HasState() const override { return true; }
    void Integration(double dBlend) override;
    void Reset() override { m_dState = m_dLastIncrement = 0.0; }

protected:
    double Advance(double dIncrement); // answers how far the state went

    double m_dState = 0.0;

private:
    double m_dBlend = 0.0, m_dLastIncrement = 0.0;
};

// In time it is a voltage source, charged by its own current
class RTSCapacitor final : public RTSStateElement
{
public:
    using RTSStateElement::RTSStateElement;
    std::complex<double> G(double dHz) const override { return { 0.0, 2.0 * M_PI * dHz * Effective() }; }
    using RTSElement2Node1Value::Stamp;
    void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep) override;
    int NumExtensions(eAnalysisMode eMode) const override { return eMode == eAnalysisTransient; }
    void Update(double* pRight, const double* pSolution, int iOrder, double dTimeStep, bool bReduced) override;
    void RequiredNodes(std::vector<int>& vRead, std::vector<int>& vWritten) const override;
    void ReplaceNodes(const std::vector<int>& vRead, const std::vector<int>& vWritten) override;

private:
    int m_iReducedRead = 0, m_iReducedWritten = 0;
};

// In time it is a current source, driven by the voltage across it
class RTSInductor final : public RTSStateElement
{
public:
    using RTSStateElement::RTSStateElement;
    std::complex<double> G(double dHz) const override { return { 0.0, -1.0 / (2.0 * M_PI * dHz * Effective()) }; }
    using RTSElement2Node1Value::Stamp;
    void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep) override;
    void Update(double* pRight, const double* pSolution, int iOrder, double dTimeStep, bool bReduced) override;
    void RequiredNodes(std::vector<int>& vRead, std::vector<int>& vWritten) const override;
    void ReplaceNodes(const std::vector<int>& vRead, const std::vector<int>& vWritten) override;

private:
    int m_aReducedRead[2] = { 0, 0 }, m_aReducedWritten[2] = { 0, 0 };
};
}
