/*
 * Finds stretches where the true peak of any channel goes over 0 dB and turns them into automation
 * points that duck them. OnProcess measures short pieces and gives the loudest level to Record,
 * which keeps one entry for each stretch. GetClippedISPListPointer later builds the list from
 * these entries and the current settings, so a changed setting needs no new measurement.
 */
#include "effects/metering/InterSamplePeakDetectorFX.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

static constexpr long kPiece = 64; // frames: how exactly a peak is placed

CInterSamplePeakDetectorFX::CInterSamplePeakDetectorFX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f)
{
    // m_apMeters has kMaxChannels slots, so this has to come before the loop.
    if (lChannels > kMaxChannels)
        throw std::invalid_argument("CInterSamplePeakDetectorFX: less channels required");
    for (long c = 0; c < lChannels; ++c) {
        m_apMeters[c] = std::make_unique<CLevelMeter>(m_ProcData, 1, true);
        m_apMeters[c]->SetISP(true);
    }
}

void CInterSamplePeakDetectorFX::Reset()
{
    m_uPeaks = 0;
    m_bClips = false;
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->Reset();
}

long CInterSamplePeakDetectorFX::OnProcess(TProcessInfo* pInfo)
{
    // What gets measured below is at most 64 frames long. A peak is placed at the start of its
    // piece, so at 48 kHz it is at most about 1.3 ms early.
    if (pInfo->m_lFrames > kPiece) {
        ProcessPieces(pInfo, kPiece);
        return pInfo->m_lFrames;
    }
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    float fPeak = kNoLevel;
    for (long c = 0; c < m_lNumInputs; ++c) {
        CLevelMeter& meter = *m_apMeters[c];
        meter.SetInput(0, pInfo->m_ppInputs[c]);
        meter.Process();
        fPeak = std::max(fPeak, meter.GetAndResetPeak());
    }
    Record(pInfo->m_lPosition, fPeak);
    Bypass(pInfo, -1);
    return pInfo->m_lFrames;
}

// A stretch that is too loud without a break counts as one peak, at its loudest place
void CInterSamplePeakDetectorFX::Record(long lPosition, float fPeak)
{
    const bool bGoesOn = m_bClips;
    m_bClips = fPeak > 0.0f;
    size_t u = m_uPeaks.load(std::memory_order_relaxed);
    if (!m_bClips || (!bGoesOn && u == kMaxPeaks))
        return;
    if (bGoesOn && u > 0) {
        // Levels are stored negated. After a peak of 1.5 dB, stored as -1.5, one of 2 dB replaces
        // it with -2, and a following 1 dB changes nothing.
        if (-fPeak >= m_vPeaks[--u].m_fLevel)
            return;
    }
    m_vPeaks[u].m_lPosition = lPosition;
    m_vPeaks[u].m_fLevel = -fPeak; // the level that keeps it below full scale
    // The count goes up after the entry is filled, so the main thread doesn't read an empty one.
    // If a stretch goes on, u was lowered above and the count stays the same.
    m_uPeaks.store(u + 1, std::memory_order_release);
}

std::vector<TLevelEvent>* CInterSamplePeakDetectorFX::GetClippedISPListPointer()
{
    m_vAutomation.clear();
    const size_t uPeaks = m_uPeaks.load(std::memory_order_acquire);
    if (uPeaks == 0)
        return &m_vAutomation;
    float fFloor = 0.0f;
    for (size_t i = 0; i < uPeaks; ++i)
        fFloor = std::min(fFloor, float(m_vPeaks[i].m_fLevel));
    fFloor = std::max(fFloor, -m_fMaxAttenuation);
    // With peaks of -1.5 and -3, a limit of 2 dB and an amount of 0.5, the floor is -2 and the
    // base -1. The first peak then gets 0.5 * -1.5 - 1 = -1.75, the second -2.5, which the floor
    // raises to -2.
    const float fAmount = m_fAmount, fBase = (1.0f - fAmount) * fFloor;
    // The base equals the floor here, so one constant level does it.
    if (fAmount == 0.0f) {
        m_vAutomation.push_back({ 0, fFloor });
        return &m_vAutomation;
    }
    // Goes down before each peak and up behind it. Peaks that come too soon after another one are left out.
    const long lAttack = m_lAttack, lRelease = m_lRelease;
    for (size_t i = 0; i < uPeaks; ++i) {
        const long lPosition = m_vPeaks[i].m_lPosition;
        // The last point is where the release of the previous peak ends. The gap keeps the
        // positions in rising order.
        if (!m_vAutomation.empty() && lPosition <= m_vAutomation.back().m_llPosition + lAttack + lRelease)
            continue;
        m_vAutomation.push_back({ std::max(lPosition - lAttack, 0L), fBase });
        m_vAutomation.push_back({ lPosition, std::max(fAmount * m_vPeaks[i].m_fLevel + fBase, fFloor) });
        m_vAutomation.push_back({ lPosition + lRelease, fBase });
    }
    return &m_vAutomation;
}

void CInterSamplePeakDetectorFX::SetLA(int iWhich, float fValue)
{
    switch (iWhich) {
    // Milliseconds to whole frames: 1 ms at 48 kHz is 48.
    case kAttack: m_lAttack = long(fValue * 0.001f * m_fFs); break;
    case kRelease: m_lRelease = long(fValue * 0.001f * m_fFs); break;
    case kMaxAttenuation: m_fMaxAttenuation = fValue; break;
    case kPeakAmount: m_fAmount = fValue; break;
    }
}
void CInterSamplePeakDetectorFX::SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs)
{
    for (long c = 0; c < m_lNumInputs; ++c)
        m_apMeters[c]->SetRMSTimes(lMode, fAttackMs, fReleaseMs);
}
}
