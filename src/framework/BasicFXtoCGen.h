#pragma once
#include "framework/BasicFX.h"
#include "framework/Gen.h"
#include "platform/Denormals.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Lets a block effect sit in a graph of nodes. Its side-chain channels are the last inputs; a missing one is passed on
// as null, so that the effect uses another key instead.
template <class T> class CBasicFXtoCGen : public CGen
{
public:
    CBasicFXtoCGen(CProcData& procData, std::unique_ptr<T> pFX)
        : CGen(procData), m_pFX(std::move(pFX)), m_vInputs(size_t(m_pFX->GetNumInputs()), m_pNullBuf),
          m_vOutputs(size_t(m_pFX->GetNumOutputs()), m_pDummyBuf)
    {
        m_vInputs.resize(m_vInputs.size() + size_t(m_pFX->GetNumKeys()));
        m_Info.m_ppInputs = m_vInputs.data();
        m_Info.m_ppOutputs = m_vOutputs.data();
    }

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override
    {
        Set(m_vInputs, lIndex, pBuffer || lIndex >= m_pFX->GetNumInputs() ? pBuffer : m_pNullBuf);
    }
    void SetOutput(long lIndex, float* pBuffer) override { Set(m_vOutputs, lIndex, Out(pBuffer)); }
    void Reset() override { m_pFX->Reset(); }
    void Process() override
    {
        const CFlushDenormals flush;
        m_Info.m_lPosition = m_pProcData.m_lPosition;
        m_Info.m_lFrames = m_pProcData.m_lFrames;
        m_pFX->Process(&m_Info);
    }
    T& GetFX() { return *m_pFX; }

private:
    static void Set(std::vector<float*>& v, long lIndex, float* pBuffer)
    {
        if (lIndex >= 0 && size_t(lIndex) < v.size())
            v[lIndex] = pBuffer;
    }

    std::unique_ptr<T> m_pFX;
    std::vector<float*> m_vInputs, m_vOutputs;
    TProcessInfo m_Info;
};
}
