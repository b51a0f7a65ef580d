#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>

static constexpr int kTableSize = 1024;

const float* const CSineOsc::m_pSine = SineLutTemplate<kTableSize>().getLut();

void CSineOsc::SetWaveform(long lWaveform)
{
    if (lWaveform >= 0 && lWaveform <= 2)
        m_lWaveform = lWaveform;
}

void CSineOsc::OnSetPhase(float fPhase)
{
    m_dPhase = AdvancePhase(fPhase);
}

void CSineOsc::Start()
{
    GoToStartPhase();
}

template <class F> static double Render(double dPhase, double dStep, float* pOut, long lStride, long lFrames, F&& sine)
{
    for (long i = 0; i < lFrames; ++i) {
        dPhase += dStep;
        dPhase = dPhase >= 1.0 ? dPhase - 1.0 : dPhase;
        pOut[i * lStride] = sine(dPhase);
    }
    return dPhase;
}

void CSineOsc::Process(long lStride, long lOffset)
{
    if (!GetUsed() || !HasOutput())
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lWaveform = m_lWaveform;
    float* pOut = m_pOutput + lOffset;
    const float* pStep = m_pStepBuf + lOffset;
    const float* pSine = m_pSine;
    double dPhase = m_dPhase;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, pStep += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        if (lWaveform == 2)
            dPhase = Render(dPhase, *pStep, pOut, lStride, lCount, [](double d) {
                const float f = std::abs(float(d) - 0.25f) - 0.5f;
                return SineOfHalfTurns(2.0f * std::abs(f) - 0.5f);
            });
        else if (lWaveform == 1)
            dPhase = Render(dPhase, *pStep, pOut, lStride, lCount, [=](double d) {
                const double dPos = d * kTableSize;
                const int k = int(dPos);
                return pSine[k] + float(dPos - k) * (pSine[k + 1] - pSine[k]);
            });
        else
            dPhase = Render(dPhase, *pStep, pOut, lStride, lCount, [=](double d) { return pSine[int(d * kTableSize)]; });
        pOut += lCount * lStride;
    }
    m_dPhase = dPhase;
}

void CSineOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!ppOscs)
        return Process(lStride, lCount);
    if (!GetUsed() || !HasOutput())
        return;
    bool bLanes = IsLaneGroup(lStride, lCount, ppOscs);
    for (long k = 0; k < lCount && bLanes; ++k)
        bLanes = static_cast<CSineOsc*>(ppOscs[k])->m_lWaveform == 2;
    if (bLanes)
        return ProcessLanes(lCount, ppOscs);
    for (long k = 0; k < lCount; ++k)
        static_cast<CSineOsc*>(ppOscs[k])->Process(lStride, k);
}

// Four oscillators from their phases on; answers the phases behind the last frame
static TUInt4 RenderLanes(TUInt4 vuPhase, const float* pStep, float* pOut, int32_t iFrames, int32_t iBlock, long lVoices)
{
    WriteLanes(lVoices, [&](auto write) {
        for (int32_t iStart = 0; iStart < iFrames; iStart += iBlock, pStep += 4) {
            const TUInt4 vuStep = StepsToInt4(Load4(pStep));
            for (int32_t i = std::min(iBlock, iFrames - iStart); i > 0; --i, pOut += 4) {
                vuPhase += vuStep;
                write(pOut, SineOfHalfTurns(Abs4(PhaseToFloat(vuPhase + (1u << 30))) - 0.5f));
            }
        }
    });
    return vuPhase;
}

void CSineOsc::ProcessLanes(long lCount, ICGen** ppOscs)
{
    if (m_bAllowStepCalc)
        COscillator::Process(4, lCount, ppOscs);
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    TUInt4 vuPhase = {};
    for (long k = 0; k < lCount; ++k) {
        auto* const pOsc = static_cast<CSineOsc*>(ppOscs[k]);
        vuPhase[k] = PhaseToInt(pOsc->m_dPhase);
        // Kept apart from the lanes' phase, whose rounding would add up
        double dCycles = pOsc->m_dPhase;
        const float* pStep = m_pStepBuf + k;
        for (long i = 0; i < lFrames; i += lBlock, pStep += 4)
            dCycles += double(*pStep) * double(std::min(lBlock, lFrames - i));
        pOsc->m_dPhase = AdvancePhase(dCycles);
    }
    RenderLanes(vuPhase, m_pStepBuf, m_pOutput, int32_t(lFrames), int32_t(lBlock), lCount);
}

void ZUDOrarivo_CSineOsc_Process(TSineOscLanes* pLanes)
{
    TUInt4 vuPhase;
    for (int k = 0; k < 4; ++k) {
        const double dHalf = 0.5 * double(pLanes->m_aTriangle[k]);
        vuPhase[k] = PhaseToInt(pLanes->m_aDirection[k] > 0.0f ? dHalf : 0.5 - dHalf);
    }
    vuPhase = RenderLanes(vuPhase, pLanes->m_pSteps, pLanes->m_pOutput, pLanes->m_iFrames, pLanes->m_iControlBlockSize, pLanes->m_iLanes);
    for (int k = 0; k < 4; ++k) {
        const float fPhase = float(vuPhase[k]) * 0x1p-32f;
        const bool bFalling = fPhase >= 0.25f && fPhase < 0.75f;
        pLanes->m_aDirection[k] = bFalling ? -1.0f : 1.0f;
        pLanes->m_aTriangle[k] = bFalling ? 1.0f - 2.0f * fPhase : 2.0f * fPhase - (fPhase < 0.25f ? 0.0f : 2.0f);
    }
}
