/*
 * Renders a reshaped sine from a 32-bit phase that wraps by itself. Process takes one step per
 * control block from the step buffer, builds a target shape from settings plus modulation and
 * hands both to RenderBlock, which ramps from m_Shape to the target. m_uPhase and m_Shape carry
 * the state from block to block; after Start, m_bStart lets the next rendered block skip the ramp.
 */
#include "dsp/oscillators/PDOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"

inline namespace vxdsp {

void CPDOsc::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        COscillator::SetModulation(0, pBuffer);
    else if (lIndex >= 1 && lIndex <= 3)
        m_apMods[lIndex] = In(pBuffer);
}

void CPDOsc::OnSetPhase(float fPhase)
{
    // In units of two per cycle the rising zero crossing lies midway between the trough at a and
    // the peak at 1, which is 0.25 + 0.25a cycles: an asymmetry of 0.4 puts phase 0 at 0.35.
    m_uPhase = PhaseToInt(AdvancePhase(double(fPhase) + 0.25 + 0.25 * m_fAsymmetry));
}

float CPDOsc::GetPhase() { return 0.5f * PhaseToFloat(m_uPhase) - 0.25f - 0.25f * m_fAsymmetry; }

void CPDOsc::Reset()
{
    if (m_bSyncOut)
        m_dSyncPhase = 0.0;
    OnSetPhase(0.0f);
}

void CPDOsc::Start()
{
    GoToStartPhase();
    m_bStart = true;
}

template <bool bAntiAlias>
void CPDOsc::RenderBlock(float* pOut, long lStride, long lCount, float fStep, const TSineShape& target)
{
    constexpr int N = TSineShape::kNumValues;
    const TSineShape from = m_Shape;
    float aMove[N];
    for (int k = 0; k < N; ++k)
        aMove[k] = (target.m_a[k] - from.m_a[k]) / float(lCount);
    // fStep counts two units per cycle, the integer phase counts whole cycles, hence the half.
    const uint32_t uPhase = m_uPhase, uStep = PhaseToInt(0.5 * fStep);
    const float fTenth = 0.1f / fStep;
    const auto wave = [=](int32_t i, const float* pShape) {
        const float fPhase = PhaseToFloat(uPhase + uint32_t(i + 1) * uStep);
        const float y = SineShapeClip(pShape[TSineShape::kSaturation] * SineShapeLine(fPhase, pShape));
        float f = SineShapeWave(y, pShape);
        if constexpr (bAntiAlias) { // half cycles of fewer than ten frames approach the plain sine
            const float a = pShape[TSineShape::kAsymmetry];
            // Length of the current half cycle in tens of frames. With a = 0 and a step of 0.2 it
            // lasts 5 frames, so fFrames is 0.5 and the plain sine gets half the weight.
            const float fFrames = (fPhase < a ? 1.0f + a : 1.0f - a) * fTenth;
            const float fPlain = fFrames < 1.0f ? 1.0f - fFrames : 0.0f;
            f += fPlain * (SineOfHalfTurns(y) - f);
        }
        return f;
    };
    if (std::equal(from.m_a, from.m_a + N, target.m_a)) {
        for (int32_t i = 0; i < int32_t(lCount); ++i)
            pOut[i * lStride] = wave(i, target.m_a);
    } else {
        // Frame i takes i + 1 moves, so the last frame lands on the target: over 16 frames, an
        // asymmetry going from 0 to 0.32 starts with 0.02.
        for (int32_t i = 0; i < int32_t(lCount); ++i) {
            float aShape[N];
            for (int k = 0; k < N; ++k)
                aShape[k] = from.m_a[k] + float(i + 1) * aMove[k];
            pOut[i * lStride] = wave(i, aShape);
        }
    }
    m_uPhase = uPhase + uint32_t(lCount) * uStep;
    m_Shape = target;
}

void CPDOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    // With an array, this call only loops: each oscillator is called again with a null array, and
    // there lCount is its lane offset, not a count.
    for (long k = 0; ppOscs && k < lCount; ++k)
        static_cast<CPDOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
    if (ppOscs || !GetUsed() || !HasOutput())
        return;
    const long lOffset = lCount, lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    const bool bAntiAlias = m_lAntiAlias == 1;
    long j = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const float fStep = m_pStepBuf[j];
        const TSineShape target(bAntiAlias ? fStep : 0.0f, m_fAsymmetry + m_apMods[1][j], m_fTukey + m_apMods[2][j],
                                m_fSlope + m_apMods[3][j]);
        if (m_bStart)
            m_Shape = target;
        m_bStart = false;
        float* const pOut = m_pOutput + lOffset + lStart * lStride;
        const long lPart = std::min(lBlock, lFrames - lStart);
        if (bAntiAlias)
            RenderBlock<true>(pOut, lStride, lPart, fStep, target);
        else
            RenderBlock<false>(pOut, lStride, lPart, fStep, target);
    }
}

bool CPDOsc::GetGraphData(float* pBuffer, long lPoints)
{
    if (!pBuffer || lPoints <= 0)
        return false;
    const TSineShape shape(0.0f, m_fAsymmetry, m_fTukey, m_fSlope);
    const double dStart = 0.25 + 0.25 * shape.m_a[TSineShape::kAsymmetry]; // the rising zero crossing
    // The end of the cycle is left out: four points lie at 0, 0.25, 0.5 and 0.75.
    for (long i = 0; i < lPoints; ++i)
        pBuffer[i] =
            ShapedSine(PhaseToFloat(PhaseToInt(AdvancePhase(dStart + double(i) / double(lPoints)))), shape.m_a);
    return true;
}
}
