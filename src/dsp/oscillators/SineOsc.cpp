/*
 * Renders sines from 32-bit integer phases, whose overflow is the wrap at the end of a cycle.
 * Waveform 0 reads the nearest lower table entry, 1 interpolates between entries, and 2 computes
 * the sine. Groups of four lanes go through RenderLanes if all use waveform 2; otherwise the
 * oscillators render in turn. Steps come from the step buffer, one per control block, and phases
 * are stored a quarter cycle ahead.
 */
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include "dsp/oscillators/SineTables.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr int kTableSize = 1024;
// A cycle is 2^32, so a quarter is 2^30 and one of 1024 table entries covers 2^22.
static constexpr uint32_t kQuarter = 1u << 30, kTableStep = 1u << 22; // as integer phases

const float* const CSineOsc::m_pSine = SineLutTemplate<kTableSize>().getLut();

void CSineOsc::SetWaveform(long lWaveform)
{
    // Other values are ignored, as the group test below relies on the range 0 to 2.
    if (lWaveform >= 0 && lWaveform <= 2)
        m_lWaveform = lWaveform;
}

// The quarter suits the computed sine, which takes the distance from phase 0 minus a half: a
// stored quarter gives 0.5 - 0.5 = 0, the start of a sine. The table waveforms subtract it again.
void CSineOsc::OnSetPhase(float fPhase) { m_uPhase = PhaseToInt(AdvancePhase(fPhase)) + kQuarter; }

void CSineOsc::Start() { GoToStartPhase(); }

template <class F>
static void Render(uint32_t uPhase, uint32_t uStep, float* pOut, long lStride, long lFrames, F&& sine)
{
    // The phase moves before the sine is taken, so the first frame is already one step on.
    // RenderLanes does the same.
    for (long i = 0; i < lFrames; ++i) {
        uPhase += uStep;
        pOut[i * lStride] = sine(uPhase);
    }
}

void CSineOsc::Process(long lStride, long lOffset)
{
    if (!m_lUsed || !HasOutput())
        return;
    // If the calculation is switched off, the steps already in the buffer are used.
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
            Render(uPhase, uStep, pOut, lStride, lCount,
                   [](uint32_t u) { return SineOfHalfTurns(std::abs(PhaseToFloat(u)) - 0.5f); });
        else if (lWaveform == 1)
            Render(uPhase - kQuarter, uStep, pOut, lStride, lCount, [=](uint32_t u) {
                // A phase of 1.5 table steps lies halfway between entries 1 and 2. In the last
                // step p[1] is entry 1024, so the table needs one value beyond the cycle.
                const float* const p = pSine + u / kTableStep;
                return p[0] + float(u % kTableStep) * (1.0f / kTableStep) * (p[1] - p[0]);
            });
        else
            Render(uPhase - kQuarter, uStep, pOut, lStride, lCount, [=](uint32_t u) { return pSine[u / kTableStep]; });
        // Render advances a copy. The product wraps like the single additions, so the phase
        // matches the last frame.
        uPhase += uStep * uint32_t(lCount);
        pOut += lCount * lStride;
    }
    m_uPhase = uPhase;
}

// Renders four oscillators, two frames at a time; answers the phases after the last frame
static TUInt4 RenderLanes(TUInt4 vuPhase, const float* pStep, float* pOut, long lFrames, long lBlock, long lVoices)
{
    const auto Sine = [](TUInt8 vu) {
        // Converts the phase as a signed number and clears the float's sign bit, which gives the
        // distance from 0. The product with 2^-31 brings it to 0 to 1.
        const TInt8 viDistance = TInt8(__builtin_convertvector(TInt8(vu), TFloat8)) & INT32_MAX;
        return SineOfHalfTurns(TFloat8(viDistance) * 0x1p-31f - 0.5f);
    };
    TUInt8 vuStart = Join8(vuPhase, vuPhase);
    WriteLanes(lVoices, [&](auto write) {
        for (long lLeft = lFrames; lLeft > 0; lLeft -= lBlock, pStep += 4) {
            const long lCount = std::min(lBlock, lLeft);
            const TUInt4 vuOne = StepsToInt4(Load4(pStep));
            // The lower half of the vector is one frame and the upper half the next, so they start
            // one and two steps on and then both move by two.
            const TUInt8 vuFirst = Join8(vuOne, 2 * vuOne), vuTwo = Join8(2 * vuOne, 2 * vuOne);
            TUInt8 vu = vuStart + vuFirst;
            float* const pLast = pOut + 4 * (lCount - 1);
            // With 5 frames this writes two pairs and stops at the last frame; with 4 it writes
            // two pairs and the part below is skipped.
            for (; pOut < pLast; pOut += 8, vu += vuTwo)
                write(pOut, Sine(vu));
            // Writes half a vector, since a whole one would reach beyond this block.
            if (lCount & 1) {
                write(pLast, __builtin_shufflevector(Sine(vu), TFloat8{}, 0, 1, 2, 3));
                vu += Join8(vuOne, vuOne);
            }
            pOut = pLast + 4;
            // Takes off the lead of one and two steps, so both halves hold the phase of the last
            // frame again, whatever the count.
            vuStart = vu - vuFirst;
        }
    });
    return __builtin_shufflevector(vuStart, vuStart, 0, 1, 2, 3);
}

void CSineOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    // Without a list of oscillators the second argument is the offset of this one's lane.
    if (!ppOscs)
        return Process(lStride, lCount);
    if (!m_lUsed || !HasOutput())
        return;
    if (!IsLaneGroup(lStride, lCount, ppOscs))
        return ProcessInTurn(lStride, lCount, ppOscs);
    const auto Osc = [=](long k) -> CSineOsc& { return *static_cast<CSineOsc*>(ppOscs[k]); };
    CSineOsc &a = *this, &b = Osc(1), &c = Osc(ThirdLane(lCount)), &d = Osc(lCount - 1);
    // Of the waveforms 0, 1 and 2 only 2 has this bit
    if ((a.m_lWaveform & b.m_lWaveform & c.m_lWaveform & d.m_lWaveform) != 2)
        return ProcessInTurn(lStride, lCount, ppOscs);

    if (m_bAllowStepCalc)
        ProcessLaneGroup(lCount, ppOscs);
    const TUInt4 vuPhase = RenderLanes(TUInt4{ a.m_uPhase, b.m_uPhase, c.m_uPhase, d.m_uPhase }, m_pStepBuf, m_pOutput,
                                       m_pProcData.m_lFrames, m_pProcData.m_lControlBlockSize, lCount);
    // Backwards: lanes without a voice share the last oscillator, and its own lane has to be written last
    d.m_uPhase = vuPhase[3];
    c.m_uPhase = vuPhase[2];
    b.m_uPhase = vuPhase[1];
    a.m_uPhase = vuPhase[0];
}

[[gnu::noinline]] void CSineOsc::ProcessInTurn(long lStride, long lCount, ICGen** ppOscs)
{
    // The index is also the lane, which the call adds to the oscillator's own output and step
    // pointers.
    for (long k = 0; k < lCount; ++k)
        static_cast<CSineOsc*>(ppOscs[k])->Process(lStride, k);
}

void ZUDOrarivo_CSineOsc_Process(TSineOscLanes* pLanes)
{
    TUInt4 vuPhase;
    for (int k = 0; k < 4; ++k) {
        // The triangle runs from -0.5 to 0.5 and meets each value twice a cycle, so the direction
        // picks the phase: 0.2 is 0.1 when rising and 0.5 - 0.1 = 0.4 when falling.
        const double dHalf = 0.5 * double(pLanes->m_aTriangle[k]);
        vuPhase[k] = PhaseToInt(pLanes->m_aDirection[k] > 0.0f ? dHalf : 0.5 - dHalf) + kQuarter;
    }
    vuPhase =
        RenderLanes(vuPhase, pLanes->m_pSteps, pLanes->m_pOutput, pLanes->m_iFrames, pLanes->m_iControlBlockSize, 4);
    for (int k = 0; k < 4; ++k) {
        // The way back: phase 0.4 is falling and gives 1 - 0.8 = 0.2, while 0.875 is rising and
        // gives 1.75 - 2 = -0.25.
        const float fPhase = float(vuPhase[k] - kQuarter) * 0x1p-32f;
        const bool bFalling = fPhase >= 0.25f && fPhase < 0.75f;
        pLanes->m_aDirection[k] = bFalling ? -1.0f : 1.0f;
        pLanes->m_aTriangle[k] = bFalling ? 1.0f - 2.0f * fPhase : 2.0f * fPhase - (fPhase < 0.25f ? 0.0f : 2.0f);
    }
}
}
