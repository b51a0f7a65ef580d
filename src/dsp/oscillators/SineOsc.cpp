#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>

static constexpr int kTableSize = 1024;
static constexpr uint32_t kQuarter = 1u << 30, kTableStep = 1u << 22;       // in phases as integers

const float* const CSineOsc::m_pSine = SineLutTemplate<kTableSize>().getLut();

void CSineOsc::SetWaveform(long lWaveform)
{
    if (lWaveform >= 0 && lWaveform <= 2)
        m_lWaveform = lWaveform;
}

void CSineOsc::OnSetPhase(float fPhase)
{
    m_uPhase = PhaseToInt(AdvancePhase(fPhase));
}

void CSineOsc::Start()
{
    GoToStartPhase();
}

template <class F> static void Render(uint32_t uPhase, uint32_t uStep, float* pOut, long lStride, long lFrames, F&& sine)
{
    for (long i = 0; i < lFrames; ++i) {
        uPhase += uStep;
        pOut[i * lStride] = sine(uPhase);
    }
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
    uint32_t uPhase = m_uPhase;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, pStep += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        const uint32_t uStep = StepsToInt4(Splat4(*pStep))[0];
        if (lWaveform == 2)
            Render(uPhase, uStep, pOut, lStride, lCount, [](uint32_t u) { return SineOfHalfTurns(std::abs(PhaseToFloat(u + kQuarter)) - 0.5f); });
        else if (lWaveform == 1)
            Render(uPhase, uStep, pOut, lStride, lCount, [=](uint32_t u) {
                const float* const p = pSine + u / kTableStep;
                return p[0] + float(u % kTableStep) * (1.0f / kTableStep) * (p[1] - p[0]);
            });
        else
            Render(uPhase, uStep, pOut, lStride, lCount, [=](uint32_t u) { return pSine[u / kTableStep]; });
        uPhase += uStep * uint32_t(lCount);
        pOut += lCount * lStride;
    }
    m_uPhase = uPhase;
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

// Four oscillators from their phases on, two frames at a time; answers the phases behind the last frame
static TUInt4 RenderLanes(TUInt4 vuPhase, const float* pStep, float* pOut, long lFrames, long lBlock, long lVoices)
{
    const auto ToFloat = [](TUInt4 vu) { return __builtin_convertvector(TInt4(vu), TFloat4); };
    WriteLanes(lVoices, [&](auto write) {
        for (long lStart = 0; lStart < lFrames; lStart += lBlock, pStep += 4) {
            const long lCount = std::min(lBlock, lFrames - lStart);
            const TUInt4 vuStep = StepsToInt4(Load4(pStep));
            TUInt4 vuOne = vuPhase + vuStep + kQuarter, vuNext = vuOne + vuStep;
            for (long i = 0; i < lCount; i += 2, vuOne += 2 * vuStep, vuNext += 2 * vuStep) {
                const TInt8 viDistance = TInt8(Join8(ToFloat(vuOne), ToFloat(vuNext))) & INT32_MAX;
                const TFloat8 v = SineOfHalfTurns(TFloat8(viDistance) * 0x1p-31f - 0.5f);
                write(pOut + 4 * i, __builtin_shufflevector(v, v, 0, 1, 2, 3));
                if (i + 1 < lCount)
                    write(pOut + 4 * i + 4, __builtin_shufflevector(v, v, 4, 5, 6, 7));
            }
            pOut += 4 * lCount;
            vuPhase += vuStep * uint32_t(lCount);
        }
    });
    return vuPhase;
}

void CSineOsc::ProcessLanes(long lCount, ICGen** ppOscs)
{
    if (m_bAllowStepCalc)
        ProcessLaneGroup(lCount, ppOscs);
    const auto Osc = [=](long k) -> CSineOsc& { return *static_cast<CSineOsc*>(ppOscs[std::min(k, lCount - 1)]); };
    CSineOsc &a = Osc(0), &b = Osc(1), &c = Osc(2), &d = Osc(3);
    const TUInt4 vuPhase = RenderLanes(TUInt4{ a.m_uPhase, b.m_uPhase, c.m_uPhase, d.m_uPhase }, m_pStepBuf, m_pOutput,
                                       m_pProcData.m_lFrames, m_pProcData.m_lControlBlockSize, lCount);
    d.m_uPhase = vuPhase[3];                            // in this order: lanes without a voice repeat the last one
    c.m_uPhase = vuPhase[2];
    b.m_uPhase = vuPhase[1];
    a.m_uPhase = vuPhase[0];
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
