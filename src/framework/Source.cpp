/*
 * Turns set values into a control signal with one value per control block. Setters store a new
 * target, time or mode and then raise a flag; on that flag ProcessOne calculates a jump, an
 * exponential approach or a linear ramp. Once the target is reached the source rests, and Process
 * repeats the last value by a shorter path until a setter raises the flag again.
 */
#include "framework/Source.h"
#include "framework/ControlSteps.h"
#include "platform/VectorDSP.h"
#include <cmath>

inline namespace vxdsp {

CSource::CSource(CProcData& procData, int iSubValues)
    : m_Gen(procData), m_vSubValues(iSubValues > 0 ? size_t(iSubValues) : 0)
{}

void CSource::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    // Either setter chooses the mode anew: setting input 0 ends multiply mode, so output 1 has to
    // be set after the input.
    m_pInput = pBuffer;
    m_eMode = pBuffer ? kAdd : kWrite;
    Changed();
}

void CSource::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex != 0 && lIndex != 1)
        return;
    m_pOutput = pBuffer;
    m_eMode = lIndex == 1 ? kMultiply : m_pInput ? kAdd : kWrite;
    Changed();
}

void CSource::Reset()
{
    JumpTo(m_fTarget);
    m_bNewRamp = true;
    m_bFirst = true;
    Changed();
}

void CSource::SetValue(float fValue, bool bImmediate)
{
    m_fTarget = fValue;
    // An unused source, or one that has put out nothing since Reset, has no earlier value to glide
    // from and starts at the new one.
    if (bImmediate || !m_Gen.GetUsed() || m_bFirst)
        JumpTo(fValue);
    m_bNewRamp = true;
    Changed();
}

void CSource::SetSubValue(float fValue, int iIndex, bool bImmediate)
{
    if (iIndex < 0 || size_t(iIndex) >= m_vSubValues.size())
        return;
    m_vSubValues[iIndex] = fValue;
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
    // Three squarings give the 8th power of fModifier + 3, scaled to 1 at 0. For -1 this is 2^8 /
    // 3^8, about 0.039 of the set time.
    float f = fModifier + 3.0f;
    f *= f;
    f *= f;
    f *= f;
    m_fTimeMod = f * 0.00015241579f; // 3 to the power of -8
    CalcCoeffs();
}

void CSource::CalcCoeffs()
{
    m_fCoeff = m_bExponential ? WeightOfTime(m_Gen.m_pProcData, m_fTime * m_fTimeMod) : 0.0f;
    m_bNewRamp = true;
    Changed();
}

// One value per control block of the call, into the buffer as the mode says
template <class F> void CSource::Run(long lOffset, long lStride, F&& next)
{
    const TControlSteps steps(m_Gen.m_pProcData);
    float* pOut = m_pOutput + lOffset;
    const auto Put = [&](auto&& put) {
        for (long j = 0; j < steps.m_lCount; ++j, pOut += lStride)
            put(next(steps.Share(j)));
    };
    if (m_eMode == kWrite) {
        Put([&](float v) { *pOut = v; });
    } else if (m_eMode == kAdd) {
        const float* pIn = m_pInput + lOffset;
        Put([&](float v) {
            *pOut = *pIn + v;
            pIn += lStride;
        });
    } else {
        Put([&](float v) { *pOut *= v; });
    }
}

void CSource::Process(long lStride, long lCount, ICGen** ppSources)
{
    const long lOffset = RunGroup(lStride, lCount, ppSources);
    if (!m_bRests || m_bChanged.Take())
        return ProcessOne(lStride, lOffset);
    const float fValue = m_fCurrent;
    // Most of the time the value rests
    float* pOut = m_pOutput + lOffset;
    const float* pIn = m_eMode == kAdd ? m_pInput + lOffset : pOut; // the other modes have no input
    for (long j = m_Gen.m_pProcData.m_lNumSubBlocks; j > 0; --j, pOut += lStride, pIn += lStride)
        *pOut = m_eMode == kWrite ? fValue : m_eMode == kAdd ? *pIn + fValue : *pOut * fValue;
}

void CSource::ProcessOne(long lStride, long lOffset)
{
    // Stays false if the method returns early. The short path in Process doesn't check the output
    // pointer and relies on this.
    m_bRests = false;
    if (!m_Gen.m_lUsed || !m_pOutput || m_pOutput == m_Gen.m_pDummyBuf)
        return;
    // The flags are taken before the values are read, while setters store the value first. A value
    // that arrives in between leaves its flag for the next call.
    const bool bNewRamp = m_bNewRamp.Take();
    const float fTarget = m_fTarget, fCoeff = m_fCoeff;
    float fCurrent = m_bJumps.Take() ? m_fJump : m_fCurrent;
    if (fCurrent == fTarget && m_fRemaining <= 0.0f) {
        Run(lOffset, lStride, [=](float) { return fTarget; });
    } else if (fCoeff != 0.0f) {
        Run(lOffset, lStride,
            [&](float fShare) { return fCurrent += WeightOfShare(fCoeff, fShare) * (fTarget - fCurrent); });
        // The constant part lets a target of 0 be reached too, where the relative part vanishes.
        if (std::abs(fTarget - fCurrent) <= 1e-6f * std::abs(fTarget) + 1e-10f)
            fCurrent = fTarget; // arrived; this also avoids denormals
    } else {
        if (bNewRamp) {
            const float fTicks =
                m_fTimeMod * m_fTime * (m_Gen.m_pProcData.m_fFs * m_Gen.m_pProcData.m_fInvControlRate * 0.001f);
            // For 4.5 blocks m_fRemaining is 4 and each step covers 1/4.5 of the way. Four whole
            // blocks reach 8/9, and the fifth lands exactly on the target. Below one block the
            // first value is already the target.
            m_fRemaining = std::floor(fTicks);
            m_fIncrement = fTicks > 0.0f ? (fTarget - fCurrent) / fTicks : 0.0f;
        }
        Run(lOffset, lStride, [&](float fShare) {
            if (m_fRemaining < fShare) { // arrived; a later ramp starts from the value that was heard
                m_fRemaining = 0.0f;
                return fCurrent = fTarget;
            }
            m_fRemaining -= fShare;
            return fCurrent += m_fIncrement * fShare;
        });
    }
    m_fCurrent = fCurrent;
    m_bFirst = false;
    m_bRests = fCurrent == fTarget && m_fRemaining <= 0.0f;
}
}
