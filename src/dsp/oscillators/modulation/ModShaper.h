#pragma once
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// Maps a control value through breakpoints, to up to 20 outputs with values of their own
class CModShaper : private CGen
{
public:
    CModShaper(CProcData& procData, long lOutputs, long lBreakpoints);
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex != 0 ? m_pInput : In(pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override;
    void Process() override { ProcessBuffers(m_pInput, m_apOutputs, m_pProcData.m_lNumSubBlocks); }
    virtual void ProcessBuffers(float* pInput, float** ppOutputs, long lCount);

    // Spaces the breakpoints equally. bActive: only the active ones, else all. Answers the position behind the last
    // one.
    float SetBreakpoints(float fStart, float fStep, bool bActive);
    void SetBreakpoints(float* pPositions, bool bActive); // ascending, at least two
    void SetNumActiveBreakpoints(long lCount)
    {
        m_lActive = lCount < 1 ? 1 : lCount > m_lBreakpoints ? m_lBreakpoints : lCount;
    }
    void SetValue(long lOutput, long lBreakpoint, float fValue);
    void SetValues(long lOutput, float* pValues, bool bActive);

private:
    long m_lOutputs, m_lBreakpoints, m_lActive;
    float* m_pInput = m_pNullBuf;
    float* m_apOutputs[20];
    std::vector<float> m_vPositions, m_vInvWidths, m_vValues; // m_vValues: by breakpoint, then by output
    bool m_bEquallySpaced = true;
};

// Adds a random deviation to what the output holds. It depends on the input value and stays the same for the life of
// the node.
class CModCrackler : private CGen
{
public:
    CModCrackler(CProcData& procData, long lSize); // at least 2
    void SetInput(long lIndex, float* pBuffer) override { m_pInput = lIndex != 0 ? m_pInput : In(pBuffer); }
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex != 0 ? m_pOutput : Out(pBuffer); }
    void Process() override;
    void SetRange(float fLow, float fHigh);
    void SetIntensity(float f) { m_fIntensity = f; }

private:
    float *m_pInput = m_pNullBuf, *m_pOutput;
    std::vector<float> m_vValues;
    float m_fLow = 0.0f, m_fInvWidth, m_fIntensity = 0.0f;
};
}
