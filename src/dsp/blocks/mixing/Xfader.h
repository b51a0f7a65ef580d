#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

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
    // Which of the three are control signals, with one value per control block: 0 all, 1 only the position, 2 none. In
    // any other mode nothing is written.
    void SetMode(long lMode) { m_lMode = lMode; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

private:
    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    float* m_pPosition = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    TShared<long> m_lMode{ 0 };
};
}
