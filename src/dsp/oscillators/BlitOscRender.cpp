#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/BlitOscLanes.h"
#include "dsp/oscillators/LaneGroup.h"
#include "platform/VectorDSP.h"
#include <bit>

inline namespace vxdsp {

// Adds the impulse of an event fLate frames ago. Mixing two rows of the table keeps its place exact.
void CBlitOsc::PutBlit(float* pImpulse, float fHeight, float fLate) const
{
    const float fRow = std::min(fLate, 1.0f) * float(kRows - 1);
    const long lRow = std::min(long(fRow), kRows - 2);
    const TFloat8 vRow = Load8(m_pBlit + lRow * kTaps), vNext = Load8(m_pBlit + (lRow + 1) * kTaps);
    Store8(pImpulse, Load8(pImpulse) + fHeight * (vRow + (fRow - float(lRow)) * (vNext - vRow)));
}

// Waves that jump down at one phase and up at the start of the cycle. As a cycle starts, next() tells place and size of
// its falling edge; the rising jump takes up the difference to the last one, so that the wave keeps its mean.
template <class F> void CBlitOsc::PlaceEdges(CPhaseWalk& walk, long lEnd, float* pImpulses, F&& next)
{
    while (walk.GoTo(m_bHigh ? double(m_fEdge) : 1.0, lEnd)) {
        float* const pImpulse = pImpulses + walk.m_lFrame;
        if (m_bHigh) {
            PutBlit(pImpulse, -m_fHeight, walk.m_fLate);
        } else {
            walk.m_dPhase -= 1.0;
            const auto [fNewEdge, fNewHeight] = next();
            PutBlit(pImpulse, fNewHeight * (1.0f - fNewEdge) + m_fHeight * m_fEdge, walk.m_fLate);
            m_fEdge = fNewEdge;
            m_fHeight = fNewHeight;
        }
        m_bHigh = !m_bHigh;
    }
}

// Another oscillator started a cycle fLate frames ago, which restarts this one. If the phase also wraps in this frame,
// both make one jump.
void CBlitOsc::SyncSaw(float* pImpulse, float fLate, float fStep)
{
    const float fPhase = float(m_dPhase), fOffset = m_fSyncOffset;
    const float fWrapLate = (fPhase - 1.0f) / fStep;
    PutBlit(pImpulse, fOffset + fPhase - fLate * fStep, fPhase >= 1.0f && fWrapLate >= fLate ? fWrapLate : fLate);
    m_dPhase = double(fLate) * fStep - fOffset;
}

// The falling edge, the wrap and the sync may all lie in this frame; whichever came first decides
void CBlitOsc::SyncPulse(float* pImpulse, float fLate, float fStep)
{
    const float fPhase = float(m_dPhase), fWidth = m_fEdge;
    m_dPhase = double(fLate) * fStep - m_fSyncOffset;
    if (m_bHigh) {
        const float fEdgeLate = (fPhase - fWidth) / fStep;
        if (fPhase < fWidth || fEdgeLate <= fLate)
            return; // still high when the cycle starts again
        PutBlit(pImpulse, -1.0f, fEdgeLate);
    }
    const float fWrapLate = (fPhase - 1.0f) / fStep;
    PutBlit(pImpulse, 1.0f, std::max(fWrapLate, fLate));
    m_bHigh = true;
}

// A bit for every frame in which another oscillator starts a cycle
struct CBlitOsc::TSyncFrames
{
    long Next(long i, long lEnd) const // the next marked frame from i on, or lEnd
    {
        while (i < lEnd) {
            if (const uint64_t u = m_au[i >> 6] >> (i & 63); u != 0)
                return std::min(i + std::countr_zero(u), lEnd);
            i = (i | 63) + 1;
        }
        return lEnd;
    }

    uint64_t m_au[kMaxFrames / 64];
};

// Finds the syncs of one voice, or of all four if lStride is 4. Syncs are rare: looks at 64 values at once.
void CBlitOsc::FindSyncs(long lStride, long lLane, TSyncFrames* pLanes) const
{
    const long lFrames = m_pProcData.m_lFrames, lValues = lFrames * lStride, lWords = (lFrames + 63) / 64;
    const bool bLanes = lStride == 4;
    for (long k = 0; k < (bLanes ? 4 : 1); ++k)
        std::fill_n(pLanes[k].m_au, lWords, uint64_t(0));
    for (long i = 0; i < lValues; i += 64) {
        const float* const p = m_pSyncIn + i;
        const long lCount = std::min(lValues - i, 64L);
        if (lCount == 64) {
            const TFloat8 v = ((Load8(p) + Load8(p + 8)) + (Load8(p + 16) + Load8(p + 24))) // never negative
                              + ((Load8(p + 32) + Load8(p + 40)) + (Load8(p + 48) + Load8(p + 56)));
            if (!AnyLane(v > 0.0f))
                continue;
        }
        const auto mark = [](TSyncFrames& frames, long l) { frames.m_au[l >> 6] |= uint64_t(1) << (l & 63); };
        for (long k = 0; k < lCount; k += bLanes ? 4 : 1)
            if (!bLanes && p[k] > 0.0f && (i + k) % lStride == lLane)
                mark(pLanes[0], (i + k) / lStride);
            else if (bLanes && AnyLane(Load4(p + k) > 0.0f))
                for (long l = 0; l < 4; ++l)
                    if (p[k + l] > 0.0f)
                        mark(pLanes[l], (i + k) / 4);
    }
}

// Waves with one jump per cycle. All positions follow from the first, so that no jump waits for the one before.
void CBlitOsc::PlaceCycles(long lCount, float* pImpulses)
{
    const double dFrames = double(lCount), dPeriod = m_dInvStep;
    double dStarts = 0.0;
    // d: frames since the one before the first
    for (double d = (1.0 - m_dPhase) * dPeriod; d <= dFrames; d += dPeriod) {
        const double dFrame = std::ceil(std::max(d, 1.0));
        PutBlit(pImpulses + long(dFrame) - 1, 1.0f, float(dFrame - d));
        dStarts += 1.0;
    }
    m_dPhase += dFrames * double(m_fLastStep) - dStarts;
}

// The same with a second jump inside the cycle, where the pulse ends. A new width takes effect when a cycle starts.
void CBlitOsc::PlacePulses(long lCount, float* pImpulses, float fWidth)
{
    const double dFrames = double(lCount), dPeriod = m_dInvStep, dHigh = double(fWidth) * dPeriod;
    const auto put = [=, this](double d, float fHeight) {
        const double dFrame = std::ceil(std::max(d, 1.0));
        PutBlit(pImpulses + long(dFrame) - 1, fHeight, float(dFrame - d));
    };
    double dStart = (1.0 - m_dPhase) * dPeriod, dEnd = (double(m_fEdge) - m_dPhase) * dPeriod, dStarts = 0.0;
    bool bHigh = m_bHigh;
    for (;; dStart += dPeriod) {
        if (bHigh) {
            if (dEnd > dFrames)
                break;
            put(dEnd, -1.0f);
            bHigh = false;
        }
        if (dStart > dFrames)
            break;
        put(dStart, 1.0f - fWidth + m_fEdge); // includes the change of width, so that the wave keeps its mean
        m_fEdge = fWidth;
        dEnd = dStart + dHigh;
        dStarts += 1.0;
        bHigh = true;
    }
    m_bHigh = bHigh;
    m_dPhase += dFrames * double(m_fLastStep) - dStarts;
}

void CBlitOsc::PlaceSynced(long lFrom, long lCount, float* pImpulses, TSyncFrames const& syncs, const float* pSync,
                           long lStride)
{
    const bool bSaw = m_lActive == kSyncedSaw;
    const float fStep = m_fLastStep;
    for (long lDone = 0;;) {
        const long i = syncs.Next(lFrom + lDone, lFrom + lCount) - lFrom;
        if (bSaw)
            PlaceCycles(i - lDone, pImpulses + lDone);
        else
            PlacePulses(i - lDone, pImpulses + lDone, m_fEdge);
        if (i >= lCount)
            return;
        m_dPhase += double(fStep);
        const float fLate = std::clamp(pSync[(lFrom + i) * lStride] - 1.0f, 0.0f, 1.0f);
        if (bSaw)
            SyncSaw(pImpulses + i, fLate, fStep);
        else
            SyncPulse(pImpulses + i, fLate, fStep);
        lDone = i + 1;
    }
}

// Keeps the pulse's edges at least a step apart, so that none gets lost
static float LimitedWidth(float fWidth, float fStep) { return fWidth > fStep ? std::min(fWidth, 1.0f - fStep) : fStep; }

// Begins the block with the taps that reached beyond the last one; the rest is 0
inline void CBlitOsc::ClearImpulses(float* pImpulses) const
{
    Store8(pImpulses, Load8(m_aTail));
    float* const pEnd = pImpulses + kTaps + m_pProcData.m_lFrames;
    for (float* p = pImpulses + kTaps; p < pEnd; p += kCleared)
        for (long i = 0; i < kCleared; i += 8)
            Store8(p + i, TFloat8{});
}
inline void CBlitOsc::KeepTail(float const* pImpulses)
{
    const TFloat8 v = Load8(pImpulses + m_pProcData.m_lFrames);
    Store8(m_aTail, v);
    m_bTail = AnyLane(v != 0.0f);
}

// False: the phase stands still
inline bool CBlitOsc::SetStep(float fStep)
{
    if (m_fLastStep != fStep) {
        m_fLastStep = fStep;
        m_dInvStep = 1.0 / double(fStep);
    }
    return fStep > 0.0f;
}

inline bool CBlitOsc::PassStretch(long lCount, float fStep)
{
    const double dNext = m_lActive != kSaw && m_bHigh ? double(m_fEdge) : 1.0;
    if (m_bTail || !SetStep(fStep) || (dNext - m_dPhase) * m_dInvStep <= double(lCount))
        return false;
    m_dPhase += double(lCount) * double(fStep);
    return true;
}

// Frames with the same step and width
inline void CBlitOsc::PlaceStretch(long lCount, float* pImpulses, float fStep, float fWidthMod)
{
    if (!SetStep(fStep))
        return;
    if (m_lActive == kSaw || m_lActive == kImpulses)
        PlaceCycles(lCount, pImpulses);
    else
        PlacePulses(lCount, pImpulses, m_lActive == kTriangle ? 0.5f : LimitedWidth(m_fWidth + fWidthMod, fStep));
}

void CBlitOsc::PlaceImpulses(float* pImpulses, long lStride, long lOffset, TSyncFrames const& syncs)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const bool bSynced = IsSynced(m_lActive),
               bSaw = m_lActive == kSaw || m_lActive == kSyncedSaw || m_lActive == kImpulses,
               bPulse = m_lActive == kSyncedPulse || m_lActive == kPulse || m_lActive == kBipolarImpulses;
    long j = lOffset;
    for (long lStart = 0, lCount; lStart < lFrames; lStart += lCount, j += lStride, pImpulses += lCount) {
        const float fStep = m_pStepBuf[j];
        const float* const pWidthMod = m_pWidthMod + j;
        lCount = std::min(lBlock, lFrames - lStart);
        while (lStart + lCount < lFrames && m_pStepBuf[j + lStride] == fStep &&
               (!bPulse || m_pWidthMod[j + lStride] == *pWidthMod)) {
            lCount = std::min(lCount + lBlock, lFrames - lStart); // usually nothing changes: one stretch
            j += lStride;
        }
        // While the pitch moves, stretches are short, and most have no jump
        const double dEnd = m_dPhase + double(lCount) * double(fStep);
        if (dEnd < (bSaw || !m_bHigh ? 1.0 : double(m_fEdge)) && m_lActive != kSyncedPulse &&
            (!bSynced || syncs.Next(lStart, lStart + lCount) == lStart + lCount)) {
            m_dPhase = dEnd;
            continue;
        }
        if (!bSynced && m_lActive != kSkewedTriangle) {
            PlaceStretch(lCount, pImpulses, fStep, *pWidthMod);
            continue;
        }
        if (!SetStep(fStep))
            continue;
        if (bSynced) {
            m_fEdge = LimitedWidth(m_fWidth + *pWidthMod, fStep);
            PlaceSynced(lStart, lCount, pImpulses, syncs, m_pSyncIn + lOffset, lStride);
        } else {
            CPhaseWalk walk(m_dPhase, fStep);
            PlaceEdges(walk, lCount, pImpulses, [&] {
                const float fEdge = LimitedWidth(pWidthMod[walk.m_lFrame / lBlock * lStride] * 0.5f + 0.5f, fStep);
                return std::pair(fEdge, 1.0f / (fEdge > 0.5f ? 1.5f - fEdge : fEdge + 0.5f));
            });
            m_dPhase = walk.m_dPhase;
        }
    }
}

namespace {
struct TOneVoice
{
    using TValue = float;
    float Step(long j) const { return m_pSteps[j * m_lStride]; }
    void Impulses(long i, float* pFrames) const
    {
        for (long k = 0; k < 4; ++k)
            pFrames[k] = m_pImpulses[i + k];
    }
    void Put(long i, float f) const { m_pOutput[i * m_lStride] = f; }
    bool KeepsStep(long j) const { return Step(j + 1) == Step(j); }
    bool IsAnyNew() const { return m_Anew; }

    float m_vOnce, m_vTwice;
    bool m_Anew;
    const float* m_pImpulses;
    const float* m_pSteps;
    float* m_pOutput;
    long m_lStride;
};
}

void CBlitOsc::Render(long lStride, long lOffset)
{
    const bool bAnew = BeginBlock();
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    TSyncFrames aSyncs[4];
    if (IsSynced(m_lActive))
        FindSyncs(lStride, lOffset, aSyncs);
    float* const pImpulses = ImpulsesOf(0);
    ClearImpulses(pImpulses);
    PlaceImpulses(pImpulses, lStride, lOffset, aSyncs[lStride == 4 ? lOffset : 0]);
    KeepTail(pImpulses);

    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    float* const pOut = m_pOutput + lOffset;
    TOneVoice voice{ m_fOnce, m_fTwice, bAnew, pImpulses, m_pStepBuf + lOffset, pOut, lStride };
    switch (m_lActive) {
    case kTriangle:
    case kSkewedTriangle: IntegrateBlits<EBlitStage::kTriangle>(voice, lFrames, lBlock); break;
    case kSaw:
    case kSyncedSaw: IntegrateBlits<EBlitStage::kSaw>(voice, lFrames, lBlock); break;
    case kPulse:
    case kSyncedPulse: IntegrateBlits<EBlitStage::kPulse>(voice, lFrames, lBlock); break;
    default: Vec::Copy(pImpulses, 1, pOut, lStride, Vec::TLen(lFrames));
    }
    m_fOnce = voice.m_vOnce;
    m_fTwice = voice.m_vTwice;
}

// Whether four values are the same in every control block
static bool AreSteady(float const* p, long lBlocks)
{
    TInt4 moves = {};
    for (long j = 1; j < lBlocks; ++j)
        moves |= Load4(p + 4 * j) != Load4(p);
    return !AnyLane(moves);
}

void CBlitOsc::RenderLanes(long lCount, ICGen** ppOscs)
{
    const long lFrames = m_pProcData.m_lFrames, lBlocks = m_pProcData.m_lNumSubBlocks;
    TBlitOscLanes lanes;
    lanes.m_pSteps = m_pStepBuf;
    lanes.m_pOutput = m_pOutput;
    lanes.m_iFrames = int32_t(lFrames);
    lanes.m_iLanes = int32_t(lCount);
    TSyncFrames aSyncs[4];
    if (IsSynced(m_lRequested))
        FindSyncs(4, 0, aSyncs);
    const bool bStepsLater = m_bAllowStepCalc && m_bSyncOut; // sync marks are written after BeginBlock, as in Render
    if (m_bAllowStepCalc && !bStepsLater)
        ProcessLaneGroup(lCount, ppOscs);
    // Usually a note keeps its pitch
    const bool bSteady = !bStepsLater && m_lRequested <= kPulse && AreSteady(m_pStepBuf, lBlocks) &&
                         (m_lRequested != kPulse || AreSteady(m_pWidthMod, lBlocks));
    lanes.m_iControlBlockSize = int32_t(bSteady ? lFrames : m_pProcData.m_lControlBlockSize);
    const auto Osc = [=](long k) -> CBlitOsc& { return *static_cast<CBlitOsc*>(ppOscs[k]); };
    for (long k = 0; k < lCount; ++k) { // a loop of its own: the next one would have to wait for memory just written
        lanes.m_aAnew[k] = Osc(k).BeginBlock() ? -1 : 0;
        const bool bPasses = bSteady && Osc(k).PassStretch(lFrames, m_pStepBuf[k]); // frequent if blocks are short
        lanes.m_apImpulses[k] = bPasses ? m_pNullBuf : ImpulsesOf(k);
        if (!bPasses)
            Osc(k).ClearImpulses(ImpulsesOf(k));
    }
    for (long k = 0; k < lCount; ++k) {
        if (lanes.m_apImpulses[k] == m_pNullBuf)
            continue;
        CBlitOsc& osc = Osc(k);
        float* const pImpulses = ImpulsesOf(k);
        if (bSteady && osc.m_pWidthMod == m_pWidthMod) {
            osc.PlaceStretch(lFrames, pImpulses, m_pStepBuf[k], m_pWidthMod[k]);
        } else {
            if (bStepsLater)
                osc.COscillator::Process(4, k);
            osc.PlaceImpulses(pImpulses, 4, k, aSyncs[k]);
        }
    }
    for (long k = 0; k < 4; ++k) {
        if (k >= lCount) {
            lanes.m_apImpulses[k] = lanes.m_apImpulses[0];
            lanes.m_aAnew[k] = 0;
        } else if (lanes.m_apImpulses[k] != m_pNullBuf) {
            Osc(k).KeepTail(lanes.m_apImpulses[k]);
        }
    }
    const CBlitOsc &a = *this, &b = Osc(1), &c = Osc(ThirdLane(lCount)), &d = Osc(lCount - 1);
    Store4(lanes.m_aOnce, TFloat4{ a.m_fOnce, b.m_fOnce, c.m_fOnce, d.m_fOnce });
    Store4(lanes.m_aTwice, TFloat4{ a.m_fTwice, b.m_fTwice, c.m_fTwice, d.m_fTwice });
    switch (m_lActive) {
    case kTriangle: ZUDOrarivo_CBlitOsc_Triangle(&lanes); break;
    case kSaw:
    case kSyncedSaw: ZUDOrarivo_CBlitOsc_Saw(&lanes); break;
    default: ZUDOrarivo_CBlitOsc_Pulse(&lanes);
    }
    for (long k = 0; k < lCount; ++k) {
        CBlitOsc& osc = *static_cast<CBlitOsc*>(ppOscs[k]);
        osc.m_fOnce = lanes.m_aOnce[k];
        osc.m_fTwice = lanes.m_aTwice[k];
    }
}
}
