#pragma once
#include "effects/analog/circuit/StampSystem.h"
#include "platform/Collections.h"
#include "platform/Shared.h"

inline namespace vxdsp {

enum eAnalysisMode { eAnalysisAC = 0, eAnalysisTransient = 1 };

// One part of a circuit. It knows its nodes and its value, and writes itself into the circuit's equations. Any thread
// may change value and position, also while an analysis runs; that analysis is to be cancelled then.
class RTSElement
{
public:
    explicit RTSElement(__KolxString const* pName) : m_pName(pName) {}
    virtual ~RTSElement() = default;
    RTSElement(const RTSElement&) = delete;
    RTSElement& operator=(const RTSElement&) = delete;

    // From a row of a netlist: null for a comment, std::logic_error for a row that describes no element
    static RTSElement* Create(__KolxArray const* pRow);

    virtual void Nodes(std::vector<int>&) const {} // appends them, one for each terminal
    virtual void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double dHz);
    virtual void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep);

    // Branch currents that the element needs as variables, and the numbers that they were given
    virtual int NumExtensions(eAnalysisMode) const { return 0; }
    virtual void ExtensionIdxs(const std::vector<int>& vIndices, eAnalysisMode eMode);

    // Elements with a state, capacitors and inductors: Update advances it by one time step, from the solution of this
    // step. Integration sets the share of the previous increment that is blended in.
    virtual bool HasState() const { return false; }
    virtual void Update(double* pRight, const double* pSolution, int iOrder, double dTimeStep, bool bReduced);
    virtual void Integration(double dBlend);
    virtual void Reset() {}

    virtual bool IsControllable() const { return m_bControllable; }
    double Position() const { return m_dPosition; }
    virtual void SetPosition(double dPosition); // 0 to 1: a factor of the value, or where a wiper stands
    double Value() const { return m_dValue; }
    void SetValue(double dValue) { m_dValue = dValue; }

    // For equations that are reduced to what is read and written. RequiredNodes appends the variables that the element
    // reads, and the equations whose right-hand side it writes. ReplaceNodes tells where each of them went, counted
    // from 1 (0: left out).
    virtual void RequiredNodes(std::vector<int>&, std::vector<int>&) const {}
    virtual void ReplaceNodes(const std::vector<int>&, const std::vector<int>&) {}

    __KolxString const* Name() const { return m_pName.Get(); }
    int Extension(eAnalysisMode eMode) const { return m_aExtension[eMode]; }

protected:
    double Effective() const { return m_dValue * m_dPosition; }

    TShared<double> m_dValue{ 0.0 };
    TShared<double> m_dPosition{ 1.0 };
    bool m_bControllable = false;

private:
    KolxRef<__KolxString const> m_pName;
    int m_aExtension[2] = { 0, 0 };
};

// Elements by their number of nodes. vNumbers: nodes, value and, where the element can be turned, its position.
class RTSElement2Node1Value : public RTSElement
{
public:
    RTSElement2Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers);
    void Nodes(std::vector<int>& vNodes) const override { vNodes.insert(vNodes.end(), { m_iNode1, m_iNode2 }); }
    void Nodes(int& iNode1, int& iNode2) const { iNode1 = m_iNode1, iNode2 = m_iNode2; }
    void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double dHz) override;
    void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep) override;
    virtual std::complex<double> G(double dHz) const; // its admittance

protected:
    const int m_iNode1, m_iNode2;
};

class RTSElement3Node1Value : public RTSElement
{
public:
    RTSElement3Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers);
    void Nodes(std::vector<int>& vNodes) const override
    {
        vNodes.insert(vNodes.end(), { m_iNode1, m_iNode2, m_iNode3 });
    }
    void Nodes(int& iNode1, int& iNode2, int& iNode3) const { iNode1 = m_iNode1, iNode2 = m_iNode2, iNode3 = m_iNode3; }

protected:
    const int m_iNode1, m_iNode2, m_iNode3;
};

class RTSElement4Node1Value : public RTSElement
{
public:
    RTSElement4Node1Value(__KolxString const* pName, const std::vector<double>& vNumbers);
    void Nodes(std::vector<int>& vNodes) const override
    {
        vNodes.insert(vNodes.end(), { m_iNode1, m_iNode2, m_iNode3, m_iNode4 });
    }
    void Nodes(int& iNode1, int& iNode2, int& iNode3, int& iNode4) const
    {
        iNode1 = m_iNode1, iNode2 = m_iNode2, iNode3 = m_iNode3, iNode4 = m_iNode4;
    }
    void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double dHz) override;
    void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double dTimeStep) override;

protected:
    const int m_iNode1, m_iNode2, m_iNode3, m_iNode4;
};

// For elements that write the same into the equations over frequency and in time: TElement offers Put(system,
// extension)
template <class TElement, class TBase> class TSameStamp : public TBase
{
public:
    using TBase::TBase;
    void Stamp(std::complex<double>* pMatrix, std::complex<double>* pRight, unsigned long ulOrder, double) override
    {
        static_cast<const TElement*>(this)->Put(TStampSystem<std::complex<double>>{ pMatrix, pRight, ulOrder },
                                                this->Extension(eAnalysisAC));
    }
    void Stamp(double* pMatrix, double* pRight, unsigned long ulOrder, double) override
    {
        static_cast<const TElement*>(this)->Put(TStampSystem<double>{ pMatrix, pRight, ulOrder },
                                                this->Extension(eAnalysisTransient));
    }
};

int NodeNumber(double dNumber); // throws std::logic_error for a number that cannot be a node
}
