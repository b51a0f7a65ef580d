#include "framework/Source.h"
#include "framework/ControlSteps.h"
#include "platform/VectorDSP.h"
#include <cmath>

CSource::CSource(CProcData& procData, int iSubValues) : m_Gen(procData), m_vSubValues(iSubValues > 0 ? size_t(iSubValues) : 0) {}

void CSource::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    m_pInput = pBuffer;
    m_eMode = pBuffer ? kAdd : kWrite;
}

void CSource::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex != 0 && lIndex != 1)
        return;
    m_pOutput = pBuffer;
    m_eMode = lIndex == 1 ? kMultiply : m_pInput ? kAdd : kWrite;
}

void CSource::Reset()
{
    m_fCurrent = m_fTarget;
    m_fIncrement = 0.0f;
    m_fRemaining = 0.0f;
    m_bFirst = true;
}

void CSource::SetValue(float fValue, bool bImmediate)
{
    m_fTarget = fValue;
    if (bImmediate || !m_Gen.GetUsed() || m_bFirst)
        m_fCurrent = fValue;
    if (!m_bExponential)
        StartRamp();
}

void CSource::SetSubValue(float fValue, int iIndex, bool bImmediate)
{
    if (iIndex < 0 || size_t(iIndex) >= m_vSubValues.size())
        return;
    m_vSubValues[size_t(iIndex)] = fValue;
    SetValue(Vec::Sum(m_vSubValues.data(), m_vSubValues.size()), bImmediate);
}

void CSource::SetTime(float fMilliseconds)
{
    m_fTime = fMilliseconds;
    CalcCoeffs();
}

void CSource::SetMode(bool bExponential)
{
    m_bExponential = bExponential;
    CalcCoeffs();
}

void CSource::SetTimeMod(float fModifier)
{
    float f = fModifier + 3.0f;
    f *= f;
    f *= f;
    f *= f;
    m_fTimeMod = f * 0.00015241579f;                    // 3 to the power of -8
    CalcCoeffs();
}

void CSource::CalcCoeffs()
{
    if (!m_bExponential) {
        StartRamp();
        return;
    }
    const float fTicksPerSecond = m_Gen.m_pProcData.m_fFs * m_Gen.m_pProcData.m_fInvControlRate;
    const float fTime = m_fTime * m_fTimeMod;
    m_fCoeff = fTime != 0.0f ? 1.0f - std::exp(-2300.0f / (fTime * fTicksPerSecond)) : 1.0f;
}

void CSource::StartRamp()
{
    const float fTicks = m_fTimeMod * m_fTime * (m_Gen.m_pProcData.m_fFs * m_Gen.m_pProcData.m_fInvControlRate * 0.001f);
    m_fCoeff = 0.0f;
    m_fRemaining = std::floor(fTicks);
    m_fIncrement = fTicks > 0.0f ? (m_fTarget - m_fCurrent) / fTicks : 0.0f;
}

// One value per control block of the call, into the buffer as the mode says
template <class F>
void CSource::Run(long lOffset, long lStride, F&& next)
{
    const TControlSteps steps(m_Gen.m_pProcData);
    float* pOut = m_pOutput + lOffset;
    const float* pIn = m_pInput ? m_pInput + lOffset : nullptr;
    for (long j = 0; j < steps.m_lCount; ++j) {
        const float v = next(steps.Share(j));
        switch (m_eMode) {
        case kWrite:    pOut[j * lStride] = v; break;
        case kAdd:      pOut[j * lStride] = pIn[j * lStride] + v; break;
        case kMultiply: pOut[j * lStride] *= v; break;
        }
    }
}

void CSource::Process(long lStride, long lCount, ICGen** ppSources)
{
    long lOffset = lCount;
    if (ppSources) {
        for (long i = 1; i < lCount; ++i)
            ppSources[i]->Process(lStride, i, nullptr);
        lOffset = 0;
    }
    if (!m_Gen.GetUsed() || !m_pOutput || m_pOutput == m_Gen.m_pDummyBuf)
        return;

    const float fTarget = m_fTarget;
    float fCurrent = m_fCurrent;
    if (m_fCoeff != 0.0f) {
        const float fCoeff = m_fCoeff;
        Run(lOffset, lStride, [&](float fShare) { return fCurrent += WeightOfShare(fCoeff, fShare) * ((fTarget - fCurrent) + 1e-10f); });
    } else {
        float fRemaining = m_fRemaining;
        const float fIncrement = m_fIncrement;
        Run(lOffset, lStride, [&](float fShare) {
            if (fRemaining < fShare) {                  // a later ramp starts from what was heard
                fRemaining = 0.0f;
                return fCurrent = fTarget;
            }
            fRemaining -= fShare;
            return fCurrent += fIncrement * fShare;
        });
        m_fRemaining = fRemaining;
    }
    m_fCurrent = fCurrent;
    m_bFirst = false;
}
