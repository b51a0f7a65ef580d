#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

// Blends two signals by a third: 0 gives the first, 1 the second
class CXfader : public CGen
{
public:
    explicit CXfader(CProcData& procData) : CGen(procData) {}

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override; // 0 and 1
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0: the position between them
    // 0 all three are control signals, 1 the position alone is, 2 none; anything else writes nothing
    void SetMode(long lMode) { m_lMode = lMode; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

private:
    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    float* m_pPosition = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    TShared<long> m_lMode{ 0 };
};
