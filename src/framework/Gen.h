#pragma once
#include "framework/ProcData.h"

inline namespace vxdsp {

// The interface of DSP nodes
class ICGen
{
public:
    virtual ~ICGen() = default;
    virtual void SetInput(long lIndex, float* pBuffer) = 0;
    virtual void SetOutput(long lIndex, float* pBuffer) = 0;
    virtual void SetInput(float* pBuffer) = 0;
    virtual void SetOutput(float* pBuffer) = 0;
    virtual void Reset() = 0;
    virtual void Process() = 0;
    // Processes the context's current frames; successive output elements lie lStride floats apart. Without ppNodes,
    // lOffset is the offset of the first element. With it, lOffset counts the nodes in it and this is node 0: it runs
    // nodes 1 onward, each at its own index as offset, then itself at 0, so that a group fills one interleaved buffer.
    virtual void Process(long lStride, long lOffset, ICGen** ppNodes) = 0;
    virtual void SetUsed(bool bUsed) = 0;
    virtual long GetUsed() = 0;
    virtual long GetLatency() = 0;
    virtual void SetModulation(long lIndex, float* pBuffer) = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0;
};

// Base of the DSP nodes: everything does nothing until a node overrides it
class CGen : public ICGen
{
public:
    static constexpr long kMaxFrames = 8192;
    static constexpr long kSharedBufFrames = 4 * kMaxFrames;

    explicit CGen(CProcData& procData); // throws std::logic_error above kMaxFrames

    void SetInput(long, float*) override {}
    void SetOutput(long, float*) override {}
    void SetInput(float* pBuffer) override { SetInput(0, pBuffer); }
    void SetOutput(float* pBuffer) override { SetOutput(0, pBuffer); }
    void Reset() override {}
    void Process() override {}
    void Process(long, long, ICGen**) override {}
    void SetUsed(bool bUsed) override { m_lUsed = bUsed ? -1 : 0; }
    long GetUsed() override { return m_lUsed; }
    long GetLatency() override { return 0; }
    void SetModulation(long, float*) override {}
    void Start() override {}
    void Stop() override {}

    // Stand in for missing or constant inputs, shared by the whole process: never write to them
    static float* const m_pOnesBuf;
    static float* const m_pNullBuf;

    // The buffer, or a substitute if it is missing
    static float* In(float* pBuffer) { return pBuffer ? pBuffer : m_pNullBuf; }
    float* Out(float* pBuffer) const { return pBuffer ? pBuffer : m_pDummyBuf; }

    CProcData& m_pProcData;
    float* const m_pDummyBuf; // replaces a missing output; belongs to the context
    long m_lUsed = 1;
};

// For Process(lStride, lOffset, ppNodes): runs nodes 1 onward of a group, each writing lRow floats behind the one
// before. Answers the offset of this node, which the caller then runs: 0 in a group.
inline long RunGroup(long lStride, long lOffset, ICGen** ppNodes, long lRow = 1)
{
    if (!ppNodes)
        return lOffset;
    for (long i = 1; i < lOffset; ++i)
        ppNodes[i]->Process(lStride, i * lRow, nullptr);
    return 0;
}
}
