/*
 * Feeds the first channel of each block to a tempo detector and copies its readings into shared
 * values that other threads can read.
 */
#include "effects/metering/BPMDetectorFX.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

static constexpr long kMaxFrames = 1024;

CBPMDetectorFX::CBPMDetectorFX(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Detector(m_ProcData, 8, false, 2.0f, true)
{}

long CBPMDetectorFX::OnProcess(TProcessInfo* pInfo)
{
    // Taken between blocks, so that a request from another thread does not meet the detector at
    // work.
    if (m_bForget.Take())
        m_Detector.ResetHistory();
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    m_Detector.SetInput(0, pInfo->m_ppInputs[0]);
    m_Detector.ProcessTransient(nullptr, true);
    m_fBPM = m_Detector.GetBPM();
    m_fConfidence = 0.001f * float(m_Detector.GetConfidence());
    m_lState = m_Detector.GetState();
    if (m_Detector.AudioBeatInfo())
        m_dLastBeat = MainLoop::CoarseNow();
    Bypass(pInfo, -1);
    return 0;
}

long CBPMDetectorFX::GetState() const
{
    static constexpr double kHold =
        2.0; // seconds without a block until the song has stopped; without a beat it takes 4
    // No block updates the state once playback ends, so the age of the last beat decides: with one
    // at 10 s, kNoSignal is reported after 12 s.
    return MainLoop::Now() > m_dLastBeat + kHold ? long(CBPMDetector::kNoSignal) : m_lState.Get();
}
}
