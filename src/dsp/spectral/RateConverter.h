#pragma once
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// Turns one value per control block into one per sample. Output 0 gets the values, output 1, if it is set, their
// reciprocals, interpolated on their own. For callers outside the library.
class CRateConverter : public CGen
{
public:
    explicit CRateConverter(CProcData& procData) : CGen(procData) {}

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Process(long, long, ICGen**) override {}

    // When a control block's value is reached: 0, the default, at the end of the block; 1 and 2 at the start of the
    // next one; 2 has no reciprocals. Only 1 and 2 can be set; others answer false.
    virtual bool SetMode(long lMode);

private:
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    float* m_pReciprocals = nullptr;
    float m_fLast = 0.0f, m_fLastReciprocal = 0.0f; // where the last block ended
    long m_lMode = 0;
};
}
