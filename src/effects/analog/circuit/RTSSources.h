/*
 * Writes sources, controlled sources and the ideal amplifier into the equations of a circuit.
 * Where a current can't be expressed through node voltages, NumExtensions asks for a variable of
 * its own, and the row with the same number takes the law that the element imposes. Put fills real
 * and complex systems alike, while the two elements without it write complex ones.
 */
#pragma once
#include "effects/analog/circuit/RTSElement.h"

inline namespace vxdsp {

// Sources, controlled sources, and the ideal operational amplifier

class RTSVoltageSrc final : public TSameStamp<RTSVoltageSrc, RTSElement2Node1Value>
{
public:
    using TSameStamp::TSameStamp;
    int NumExtensions(eAnalysisMode) const override { return 1; }
    // Nothing is read, for the source has no state that would depend on its current.
    void RequiredNodes(std::vector<int>&, std::vector<int>& vWritten) const override
    {
        vWritten.push_back(Extension(eAnalysisTransient));
    }

    template <class T> void Put(const TStampSystem<T>& system, int iCurrent) const
    {
        // The current leaves node 1 and enters node 2; the row demands that their voltages differ
        // by the source's value.
        system.AddBranchCurrent(m_iNode1, m_iNode2, iCurrent);
        system.AddVoltage(iCurrent, m_iNode1, m_iNode2);
        system.AddRight(iCurrent, Effective());
    }
};

// The current flows from node 1 through the source to node 2
class RTSCurrentSrc final : public TSameStamp<RTSCurrentSrc, RTSElement2Node1Value>
{
public:
    using TSameStamp::TSameStamp;
    void RequiredNodes(std::vector<int>& vRead, std::vector<int>& vWritten) const override
    {
        Nodes(vRead);
        Nodes(vWritten);
    }

    template <class T> void Put(const TStampSystem<T>& system, int) const
    {
        // A known current belongs on the right-hand side, where one that leaves a node counts as
        // negative.
        system.AddRight(m_iNode1, -Effective());
        system.AddRight(m_iNode2, Effective());
    }
};

// The output (node 3) drives whatever current makes both inputs equal
class RTSIdealOpAmp final : public TSameStamp<RTSIdealOpAmp, RTSElement3Node1Value>
{
public:
    using TSameStamp::TSameStamp;
    int NumExtensions(eAnalysisMode) const override { return 1; }

    template <class T> void Put(const TStampSystem<T>& system, int iCurrent) const
    {
        // The output current appears in node 3 alone, as it returns through ground, which has no
        // equation. The rows of the inputs get nothing, so they draw no current.
        system.Add(m_iNode3, iCurrent, 1.0);
        system.AddVoltage(iCurrent, m_iNode1, m_iNode2);
    }
};

// Nodes 1 and 2 control, nodes 3 and 4 are the output
class RTSVCVoltageSrc final : public TSameStamp<RTSVCVoltageSrc, RTSElement4Node1Value>
{
public:
    using TSameStamp::TSameStamp;
    int NumExtensions(eAnalysisMode) const override { return 1; }

    template <class T> void Put(const TStampSystem<T>& system, int iCurrent) const
    {
        system.AddBranchCurrent(m_iNode3, m_iNode4, iCurrent);
        system.AddVoltage(iCurrent, m_iNode3, m_iNode4);
        // The row reads v3 - v4 - gain * (v1 - v2) = 0: with a gain of 10, 0.2 V between the
        // inputs give 2 V at the output.
        system.AddVoltage(iCurrent, m_iNode1, m_iNode2, T(-Effective()));
    }
};

// Nodes 1 and 2 are the ends of a sensing branch, whose current also sets the output. One variable
// serves both: 0.01 A sensed with a gain of 5 makes 0.05 A leave node 3 and enter node 4.
class RTSCCCurrentSrc final : public TSameStamp<RTSCCCurrentSrc, RTSElement4Node1Value>
{
public:
    using TSameStamp::TSameStamp;
    int NumExtensions(eAnalysisMode) const override { return 1; }

    template <class T> void Put(const TStampSystem<T>& system, int iCurrent) const
    {
        system.AddBranchCurrent(m_iNode1, m_iNode2, iCurrent);
        system.AddBranchCurrent(m_iNode3, m_iNode4, iCurrent, T(Effective()));
        // Holds the sensing branch at 0 V, so that it acts as a plain wire.
        system.AddVoltage(iCurrent, m_iNode1, m_iNode2);
    }
};

// The next two have no equations for steps in time

class RTSVCCurrentSrc final : public RTSElement4Node1Value
{
public:
    using RTSElement4Node1Value::RTSElement4Node1Value;
    using RTSElement4Node1Value::Stamp;
    void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double) override
    {
        const TStampSystem<std::complex<double>> system{ pMatrix, pRight, ulOrder };
        // The output current follows directly from the control voltages, so it goes into the rows
        // of the output nodes and needs no variable.
        system.AddVoltage(m_iNode3, m_iNode1, m_iNode2, Effective());
        system.AddVoltage(m_iNode4, m_iNode1, m_iNode2, -Effective());
    }
};

class RTSCCVoltageSrc final : public RTSElement4Node1Value
{
public:
    using RTSElement4Node1Value::RTSElement4Node1Value;
    int NumExtensions(eAnalysisMode) const override { return 2; }
    void ExtensionIdxs(const std::vector<int>& vIndices, eAnalysisMode eMode) override
    {
        RTSElement::ExtensionIdxs({ vIndices.at(0) }, eMode); // the output current has the next number
    }
    using RTSElement4Node1Value::Stamp;
    void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double) override
    {
        const TStampSystem<std::complex<double>> system{ pMatrix, pRight, ulOrder };
        // Only the first number is stored, so both variables must be numbered one after the other.
        const int iSensed = Extension(eAnalysisAC), iOutput = iSensed + 1;
        system.AddBranchCurrent(m_iNode1, m_iNode2, iSensed);
        system.AddBranchCurrent(m_iNode3, m_iNode4, iOutput);
        system.AddVoltage(iSensed, m_iNode1, m_iNode2);
        system.AddVoltage(iOutput, m_iNode3, m_iNode4);
        // Completes v3 - v4 - factor * sensed current = 0: 0.002 A with a factor of 1000 give 2 V.
        system.Add(iOutput, iSensed, -Effective());
    }
};
}
