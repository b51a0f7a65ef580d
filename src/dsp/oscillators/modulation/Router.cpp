/*
 * Multiplies a source by an amount and writes or adds the product to the destinations. CalcMod
 * turns the stored limits into those in use, and ForEachOutput picks a loop body from them, the
 * via and the add mode. The two Core versions supply the walk over the value indices, by stride
 * for one voice or in one run for interleaved voices.
 */
#include "dsp/oscillators/modulation/Router.h"
#include "framework/ControlSteps.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Linear pieces over hundredths of the amount
float CRouter::PitchAmount(float f)
{
    struct TPiece
    {
        float m_fEnd, m_fStart, m_fSlope, m_fValue;
    };
    static constexpr TPiece kPieces[] = { { 8.0f, 0.0f, 0.012505f, 0.0f }, { 20.0f, 8.0f, 0.0333300f, 0.10004f },
                                          { 28.0f, 20.0f, 0.0625f, 0.5f }, { 36.0f, 28.0f, 0.125f, 1.0f },
                                          { 76.0f, 36.0f, 0.25f, 2.0f },   { 100.0f, 76.0f, 1.0f, 12.0f } };
    // Rounds to whole hundredths. For 0.5 this gives 50, in the piece from 36 to 76: 2 + 14 * 0.25
    // = 5.5 semitones. For 1 the second loop condition holds p on the last piece: 12 + 24 = 36.
    const float i = std::floor(std::min(std::abs(f) * 100.0f + 0.5f, 100.0f));
    const TPiece* p = kPieces;
    while (i >= p->m_fEnd && p != kPieces + 5)
        ++p;
    return std::copysign(p->m_fValue + (i - p->m_fStart) * p->m_fSlope, f);
}

void CRouter::CalcMod()
{
    // Just the two ends are converted and the via runs straight between them: from 0 to 1 a half
    // via gives 18 semitones, not 5.5.
    m_fUsedMin = m_lAmountMode == 1 ? PitchAmount(m_fMin) : m_fMin;
    m_fUsedMax = m_lAmountMode == 1 ? PitchAmount(m_fMax) : m_fMax;
}
void CRouter::SetAmtMode(long lMode)
{
    if (lMode != 0 && lMode != 1)
        return;
    m_lAmountMode = lMode;
    CalcMod();
}
void CRouter::SetScaling(long lOutput, float fScale)
{
    if (lOutput >= 1 && lOutput < 8)
        m_afScales[lOutput] = fScale;
}
void CRouter::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= 8)
        return;
    m_apOutputs[lIndex] = pBuffer;
    // Counts up to the first gap: with outputs 0, 1 and 3 set it is 2, and output 3 gets nothing
    // until 2 is set.
    m_lOutputs = std::find(m_apOutputs, m_apOutputs + 8, nullptr) - m_apOutputs;
}
void CRouter::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pVia = pBuffer;
    else if (lIndex == 1)
        m_pAdd = pBuffer;
}

// Calls run(put) for each output, where put(j) writes value j. The outputs are complete one after another, so that one
// may feed the next.
template <class F> void CRouter::ForEachOutput(F&& run) const
{
    for (long i = 0; i < m_lOutputs; ++i) {
        float* const pOut = m_apOutputs[i];
        float const* const pAdded = m_lAddMode == kAddSource ? m_pAdd : m_lAddMode == kAccumulate ? pOut : nullptr;
        // Limits 0.2 and 0.8 with a via of 0.25 give 0.35, or inverted 0.8 - 0.15 = 0.65.
        const float fBase = m_afScales[i] * (m_bViaInvert && m_pVia ? m_fUsedMax : m_fUsedMin);
        const float fRange = m_afScales[i] * (m_fUsedMax - m_fUsedMin) * (m_bViaInvert ? -1.0f : 1.0f);
        float const *const pVia = fRange != 0.0f ? m_pVia : nullptr, *const pSource = m_pSource;
        if (pAdded)
            run([=](long j) { pOut[j] = pAdded[j] + (pVia ? fBase + fRange * pVia[j] : fBase) * pSource[j]; });
        else if (pVia)
            run([=](long j) { pOut[j] = (fBase + fRange * pVia[j]) * pSource[j]; });
        else
            run([=](long j) { pOut[j] = fBase * pSource[j]; });
    }
}

void CRouter::Core(long lFrames, long lStride, long lOffset, ICGen**)
{
    ForEachOutput([&](auto&& put) {
        for (long j = lOffset, lFrame = 0; lFrame < lFrames; lFrame += m_pProcData.m_lControlBlockSize, j += lStride)
            put(j);
    });
}
void CRouter::Core(long lFrames, long lValues)
{
    // Rounds up to whole control blocks: 100 frames in blocks of 32 with 2 voices make 8 values.
    const long lBlock = m_pProcData.m_lControlBlockSize, lAll = (lFrames + lBlock - 1) / lBlock * lValues;
    ForEachOutput([&](auto&& put) {
        for (long j = 0; j < lAll; ++j)
            put(j);
    });
}

void CRouter::Process() { Process(1, 0, nullptr); }
void CRouter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    Core(m_pProcData.m_lFrames, lStride, lOffset, nullptr);
}
void CRouter::Process(long lValues)
{
    if (GetUsed())
        Core(m_pProcData.m_lFrames, lValues);
}
void CRouter::ProcessFirstStep(long lStride, long lOffset, ICGen** ppNodes)
{
    // Here lOffset is the end of the node list. Nodes from 1 on write at their own index and get
    // no list, which ends the recursion; this router then writes at 0.
    for (long i = 1; ppNodes && i < lOffset; ++i)
        static_cast<CRouter*>(ppNodes[i])->ProcessFirstStep(lStride, i, nullptr);
    if (GetUsed())
        Core(1, lStride, ppNodes ? 0 : lOffset, nullptr);
}
}
