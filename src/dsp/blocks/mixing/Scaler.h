#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Multiplies one or two channels by a gain made of up to three control signals: (factor / divisor) ^ depth * second
// factor
class CScaler : public CGen
{
public:
    explicit CScaler(CProcData& procData) : CGen(procData) {}

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;      // 0 and 1
    void SetOutput(long lIndex, float* pBuffer) override;     // the second channel runs while it is connected
    void SetModulation(long lIndex, float* pBuffer) override; // 0 factor, 1 divisor, 2 second factor; null removes it
    void Reset() override { m_fGain = 0.0f; }
    void Process() override;
    virtual void SetDepth(float fDepth) { m_fDepth = fDepth; }

private:
    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    float* m_apOut[2] = { m_pDummyBuf, nullptr };
    float* m_apMod[3] = {};
    float m_fGain = 0.0f; // reached at the end of the last control block
    TShared<float> m_fDepth{ 1.0f };
};
}
