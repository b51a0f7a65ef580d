/*
 * Computes both orders of adding and scaling with one formula, a product plus a constant, so the
 * loop needs no branch. Values lie lStride apart from the offset that RunGroup answers.
 */
#pragma once
#include "framework/ControlSteps.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Adds an offset to a control signal and multiplies it, in either order
class CModifier : public CGen
{
public:
    explicit CModifier(CProcData& procData) : CGen(procData), m_pOutput(m_pDummyBuf) {}
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex != 0 ? m_pInput : In(pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex != 0 ? m_pOutput : Out(pBuffer); }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override
    {
        lOffset = RunGroup(lStride, lOffset, ppNodes);
        // Adding first gives (in + add) * scale, which is in * scale + add * scale. For input 2,
        // add 1 and scale 3 that is 9, against 7 when scaling first. The settings are read once,
        // so a change during the loop waits for the next call.
        const float fAdd = m_fAdd, fScale = m_fScale, fOffset = m_bScaleThenAdd ? fAdd : fAdd * fScale;
        for (long j = 0; j < m_pProcData.m_lNumSubBlocks; ++j)
            m_pOutput[lOffset + j * lStride] = m_pInput[lOffset + j * lStride] * fScale + fOffset;
    }
    virtual void SetAdd(float f) { m_fAdd = f; }
    virtual void SetScale(float f) { m_fScale = f; }

    TShared<bool> m_bScaleThenAdd{ false };

private:
    float *m_pInput = m_pNullBuf, *m_pOutput;
    TShared<float> m_fAdd{ 0.0f }, m_fScale{ 1.0f };
};
}
