#pragma once
#include "framework/Gen.h"
#include <span>
#include <vector>

inline namespace vxdsp {

// Maps samples from -1 to 1 through a table, with straight lines between its entries
class CLinearTableLookUp : public CGen
{
public:
    CLinearTableLookUp(CProcData& procData, int iSize);

    // The owner fills the entries, then finalises
    float* Table(int& iSize)
    {
        iSize = m_iTableSize;
        return m_vTable.data();
    }
    void FinalizeTable() { m_vTable[m_iTableSize] = m_vTable[size_t(m_iTableSize) - 1]; }

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* p) override { m_pInput = In(p); }
    void SetOutput(float* p) override { m_pOutput = Out(p); }
    void Process() override { ProcessBuffers(int(m_pProcData.m_lFrames), m_pInput, m_pOutput); }
    virtual void ProcessBuffers(int iFrames, float* pIn, float* pOut);
    void ProcessSample(float& f) const;

protected:
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    int m_iTableSize;
    float m_fIndexScale;
    std::vector<float> m_vTable; // one more entry at the end, so that no lookup has to test for the last one
};

// The same with cubic Hermite interpolation. Several tables are blended by a modulation input from 0 to 1.
class CHermiteTableLookUp : public CGen
{
public:
    CHermiteTableLookUp(CProcData& procData, int iSize, int iTables);

    float* Table(int& iSize, int iTable)
    {
        iSize = m_iTableSize;
        return Cells(iTable) + 1;
    }
    // The first table, with its guards
    std::span<float> TableSpan() { return { m_vTables.data(), size_t(m_iTableSize) + 3 }; }
    void FinalizeTable();

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* p) override { m_pInput = In(p); }
    void SetOutput(float* p) override { m_pOutput = Out(p); }
    void SetModulation(long, float* p) override { m_pModulation = p; }
    void Process() override;
    void ProcessBuffers(int iFrames, float* pIn, float* pOut); // the first table only
    void ProcessSample(float& f) const;                        // the first table only

protected:
    float* Cells(int iTable) { return m_vTables.data() + size_t(iTable) * (size_t(m_iTableSize) + 3); }

    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    float* m_pModulation = nullptr;
    int m_iNumTables, m_iTableSize;
    float m_fIndexScale;
    std::vector<float> m_vTables; // each with one guard before and two behind its entries
};
}
