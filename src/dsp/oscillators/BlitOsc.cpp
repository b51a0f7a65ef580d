/*
 * Keeps the settings of a band-limited oscillator and chooses how a block gets rendered. A new
 * waveform or phase waits until a block begins; SetPhaseNow then loads phase, edge and integrators
 * together, so that the wave goes on at the level belonging to its phase. Process renders one
 * voice alone, one lane of interleaved buffers, or a matching group side by side.
 */
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/BlitService.h"
#include "dsp/oscillators/LaneGroup.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CBlitOsc::CBlitOsc(CProcData& procData) : COscillator(procData), m_pBlit(CBlitService::BlitTable(kRows, kTaps, true))
{
    SetBase(1.0f);
    SetPhaseNow(0.0f);
}

void CBlitOsc::SetWaveform(long lWaveform)
{
    // Other values leave the waveform as it was.
    if (lWaveform >= kTriangle && lWaveform <= kBipolarImpulses)
        m_lRequested = lWaveform;
}

void CBlitOsc::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 1)
        m_pWidthMod = In(pBuffer);
    else
        COscillator::SetModulation(lIndex, pBuffer);
}

float CBlitOsc::GetPhase()
{
    if (m_lRequested == kBipolarImpulses)
        return 0.0f;
    const float fNewPhase = m_fNewPhase;
    // NaN means that no phase is waiting, and it alone differs from itself.
    if (fNewPhase == fNewPhase)
        return fNewPhase;
    const bool bAhead = m_lActive == kTriangle || m_lActive == kSkewedTriangle;
    // Takes back the triangles' lead: 0.1 becomes 0.85, 0.6 becomes 0.35.
    return float(bAhead ? m_dPhase + (m_dPhase < 0.25 ? 0.75 : -0.25) : m_dPhase);
}

void CBlitOsc::Start()
{
    float fOwnPlace = 0.0f; // triangles: their peak; saws and pulses: shortly before the first jump
    switch (m_lRequested) {
    case kTriangle:
    case kSkewedTriangle: fOwnPlace = 0.25f; break;
    case kSaw:
    case kSyncedSaw: fOwnPlace = 0.95f; break;
    case kPulse:
    case kSyncedPulse: fOwnPlace = 0.95f * m_fWidth; break;
    default:
        // Impulses have no place of their own: a negative start phase leaves them where they are.
        if (m_fStartPhase < 0.0f)
            return;
    }
    GoToStartPhase(fOwnPlace);
}

void CBlitOsc::SetPhaseNow(float fPhase)
{
    fPhase = float(AdvancePhase(fPhase));
    m_lActive = m_lRequested;
    m_fHeight = 1.0f;
    switch (m_lActive) {
    case kTriangle:
    case kSkewedTriangle:
        // Phase 0.8 becomes 0.05: the wave rises, m_fOnce is 0.5 and m_fTwice -0.4.
        m_dPhase = fPhase + 0.25 - (fPhase >= 0.75f ? 1.0 : 0.0);
        m_bHigh = m_dPhase < 0.5;
        m_fEdge = 0.5f;
        m_fOnce = m_bHigh ? 0.5f : -0.5f;
        m_fTwice = float(m_bHigh ? 2.0 * m_dPhase - 0.5 : 1.5 - 2.0 * m_dPhase);
        break;
    case kSaw:
    case kSyncedSaw:
        m_dPhase = fPhase;
        m_fOnce = 0.5f - fPhase;
        break;
    case kPulse:
    case kSyncedPulse:
        m_dPhase = fPhase;
        m_fEdge = std::clamp<float>(m_fWidth, 0.0f, 1.0f);
        m_bHigh = m_fEdge > fPhase;
        // Width 0.25 gives 0.75 while high and -0.25 while low, so the mean is 0.
        m_fOnce = (m_bHigh ? 1.0f : 0.0f) - m_fEdge;
        break;
    }
    // Leftover taps would shift the level just set.
    std::fill_n(m_aTail, kTaps, 0.0f);
}

void CBlitOsc::Process()
{
    if (!GetUsed() || !HasOutput())
        return;
    Render(1, 0);
}

void CBlitOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!m_lUsed || !HasOutput())
        return;
    // Without a group, lCount is this voice's lane.
    if (!ppOscs) {
        if (PlaysInGroup(m_lRequested))
            Render(lStride, lCount);
        else
            Vec::Clear(m_pOutput + lCount, lStride, Vec::TLen(m_pProcData.m_lFrames));
        return;
    }
    const long lRequested = m_lRequested;
    bool bLanes = PlaysInGroup(lRequested) && IsLaneGroup(lStride, lCount, ppOscs) && HasRoomForLanes();
    // One kernel integrates all lanes, so a differing waveform sends each voice through Render.
    for (long k = 1; k < lCount && bLanes; ++k)
        bLanes = static_cast<CBlitOsc*>(ppOscs[k])->m_lRequested == lRequested;
    if (bLanes)
        return RenderLanes(lCount, ppOscs);
    for (long k = 0; k < lCount; ++k)
        static_cast<CBlitOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
}
}
