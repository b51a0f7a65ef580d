/*
 * Renders a sine whose phase is its own running phase plus a modulator times an index. Process
 * sends a lone voice to Render, and a group of up to four interleaved voices to RenderLanes if
 * they share their modulation buffers. Both compute a new index target for every control block and
 * leave phase and index in the object, so a voice can change between the two paths from call to
 * call. GetGraphData draws a cycle without touching that state.
 */
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include "dsp/oscillators/SineTables.h"
#include "platform/Convert.h"
#include <algorithm>

inline namespace vxdsp {

// A power of two, since GetGraphData wraps its table position with a mask.
static constexpr int kGraphTable = 4096;

const float* const CFMOsc::m_afSine = SineLutTemplate<kGraphTable>().getLut();

void CFMOsc::SetModulation(long lIndex, float* pBuffer)
{
    float* const p = In(pBuffer);
    switch (lIndex) {
    case 0: COscillator::SetModulation(0, p); break;
    case 1: m_pOffsetMod = p; break;
    case 2: m_pModulator = p; break;
    case 3: m_pAmountMod = p; break;
    }
}

void CFMOsc::OnSetPhase(float fPhase) { m_dPhase = AdvancePhase(fPhase); }

void CFMOsc::Start()
{
    GoToStartPhase();
    // Keeps the new note from sliding in from the index at which the last one ended.
    m_bStart = true;
}

void CFMOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    // Without an array lCount isn't a count but the voice's place among the interleaved ones.
    if (!ppOscs)
        return Render(lStride, lCount);
    if (!GetUsed() || !HasOutput())
        return;
    CFMOsc* apOscs[4];
    bool bLanes = IsLaneGroup(lStride, lCount, ppOscs);
    for (long k = 0; bLanes && k < 4; ++k) {
        // Spare lanes repeat voice 0, so that all four can be read: three voices give 0, 1, 2, 0.
        // RenderLanes stores results for the first lCount only.
        apOscs[k] = static_cast<CFMOsc*>(ppOscs[k < lCount ? k : 0]);
        // RenderLanes reads all voices through this object's pointers, so a voice with a buffer of
        // its own forces the one-by-one path.
        bLanes = apOscs[k]->m_pModulator == m_pModulator && apOscs[k]->m_pOffsetMod == m_pOffsetMod &&
                 apOscs[k]->m_pAmountMod == m_pAmountMod;
    }
    if (!bLanes) {
        for (long k = 0; k < lCount; ++k)
            static_cast<CFMOsc*>(ppOscs[k])->Render(lStride, k);
        return;
    }
    if (m_bAllowStepCalc)
        COscillator::Process(4, lCount, ppOscs);
    RenderLanes(lCount, apOscs);
}

// The sine of a phase in cycles, which may have any value. Adding and subtracting kRound rounds to whole cycles; an
// infinite or NaN modulator gives a value from -1 to 1 all the same.
template <class V> static inline V ModulatedSine(V fPhase)
{
    // From 2^23 to 2^24 floats are whole numbers, so the sum loses its fraction; the 1.5 leaves
    // room for negative phases too. The parentheses must stay, or nothing is rounded.
    constexpr float kRound = 12582912.0f; // 1.5 * 2^23
    const V fTurn = fPhase + 0.25f;
    // The distance to the nearest whole turn folds the cycle into the rising half of the sine. A
    // phase of 0.1 gives 0.35, then -0.5 + 2 * 0.35 = 0.2 half turns, which has the same sine;
    // 0.75 gives distance 0 and the lowest point, -1.
    V fAway = fTurn - ((fTurn + kRound) - kRound);
    fAway = fAway < 0.0f ? -fAway : fAway;
    const V fHalf = V{} + 0.5f;
    // Written so that NaN fails the comparison and takes fHalf as well.
    fAway = fAway < 0.5f ? fAway : fHalf;
    return SineOfHalfTurns(2.0f * fAway - 0.5f);
}

void CFMOsc::Render(long lStride, long lOffset)
{
    if (!GetUsed() || !HasOutput())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // Has to precede the loop, whose first SetTarget would otherwise ramp from the old index.
    if (m_bSmoothing && m_bStart)
        m_Index.JumpTo(Index(m_pOffsetMod[lOffset], m_pAmountMod[lOffset]));
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    double dPhase = m_dPhase;
    long k = lOffset;
    // Control values are interleaved like the frames: with a stride of 4, an offset of 2 and
    // blocks of 32, the second block reads control value 6 and starts at sample 130.
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, k += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        m_Index.SetTarget(Index(m_pOffsetMod[k], m_pAmountMod[k]), m_bSmoothing ? lCount : 0);
        const float* const pMod = m_pModulator + lOffset + lStart * lStride;
        float* const pOut = m_pOutput + lOffset + lStart * lStride;
        const double dStep = m_pStepBuf[k];
        const float fIncrement = m_Index.m_fIncrement;
        float fIndex = m_Index.m_fCurrent;
        for (long i = 0; i < lCount; ++i) {
            dPhase += dStep;
            // One subtraction is enough as long as a step is from 0 to below 1.
            dPhase = dPhase >= 1.0 ? dPhase - 1.0 : dPhase;
            fIndex += fIncrement;
            pOut[i * lStride] = ModulatedSine(pMod[i * lStride] * fIndex + float(dPhase));
        }
        m_Index.m_fCurrent = fIndex;
    }
    m_dPhase = dPhase;
    m_bStart = false;
}

// Four voices at once, in the buffers that they share
void CFMOsc::RenderLanes(long lCount, CFMOsc** ppOscs)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    TUInt4 vuPhase;
    TFloat4 vIndex, vScale, vOffset, vAmount;
    TInt4 viRamp;
    for (long k = 0; k < 4; ++k) {
        CFMOsc& osc = *ppOscs[k];
        vuPhase[k] = PhaseToInt(osc.m_dPhase);
        vScale[k] = osc.m_fIndexScale;
        vOffset[k] = osc.m_fIndexOffset;
        vAmount[k] = osc.m_fIndexAmount;
        // All bits set selects the running index below; 0 selects the target, which makes the
        // increment 0.
        viRamp[k] = osc.m_bSmoothing ? -1 : 0;
        vIndex[k] = osc.m_bStart ? osc.Index(m_pOffsetMod[k], m_pAmountMod[k]) : osc.m_Index.m_fCurrent;
    }
    for (long lStart = 0, j = 0; lStart < lFrames; lStart += lBlock, j += 4) {
        const long lBlockFrames = std::min(lBlock, lFrames - lStart);
        // Still the plain amount; the next line multiplies it in twice, in the same order as Index
        // does.
        const TFloat4 vSquared = vAmount + Load4(m_pAmountMod + j);
        const TFloat4 vTarget = vSquared * vScale * vSquared + (vOffset + Load4(m_pOffsetMod + j));
        vIndex = viRamp ? vIndex : vTarget;
        const TFloat4 vIncrement = (vTarget - vIndex) * (1.0f / float(lBlockFrames));
        const TUInt4 vuStep = StepsToInt4(Load4(m_pStepBuf + j));
        WriteLanes(lCount, [&](auto write) {
            const float* pMod = m_pModulator + 4 * lStart;
            float* pOut = m_pOutput + 4 * lStart;
            for (long i = 0; i < lBlockFrames; ++i, pMod += 4, pOut += 4) {
                vuPhase += vuStep;
                vIndex += vIncrement;
                write(pOut, ModulatedSine(Load4(pMod) * vIndex + 0.5f * PhaseToFloat(vuPhase)));
            }
        });
        // The phase in double precision advances on its own and is not read back from vuPhase. The
        // next call loads the lanes from it again, so the rounding of the integer steps doesn't
        // add up from call to call.
        for (long k = 0; k < lCount; ++k)
            ppOscs[k]->m_dPhase = AdvancePhase(ppOscs[k]->m_dPhase, m_pStepBuf[j + k], lBlockFrames);
    }
    for (long k = 0; k < lCount; ++k) {
        ppOscs[k]->m_Index.JumpTo(vIndex[k]);
        ppOscs[k]->m_bStart = false;
    }
}

bool CFMOsc::GetGraphData(float* pBuffer, long lPoints, float fRatio)
{
    if (!pBuffer || lPoints <= 0)
        return false;
    const float fStep = m_fPhaseRange / float(lPoints), fIndex = Index(0.0f, 0.0f);
    // The mask also wraps negative phases: -0.25 gives -1024, and & 4095 makes that 3072, three
    // quarters of the table.
    const auto sine = [](float fPhase) { return m_afSine[ToInt64(fPhase * float(kGraphTable)) & (kGraphTable - 1)]; };
    float fCarrier = 0.0f, fModulator = 0.0f;
    for (long i = 0; i < lPoints; ++i) {
        // Both phases move before they are used, so the first point lies one step into the cycle.
        fModulator += fStep * fRatio * 0.125f;
        fModulator -= std::floor(fModulator);
        fCarrier += fStep;
        fCarrier -= std::floor(fCarrier);
        pBuffer[i] = sine(sine(fModulator) * fIndex + fCarrier);
    }
    return true;
}
}
