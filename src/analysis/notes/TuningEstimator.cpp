/*
 * Feeds a mono sound in blocks of 256 samples to a partial tracker, collects the peaks of each new
 * spectrum in m_Tuning and finally asks that for the pitch near the reference. The constructors do
 * the setup, because Analysis needs both m_pProcData and m_pTracker. If a file gives no sound
 * these stay null, and Analysis skips its loop and asks an empty m_Tuning.
 */
#include "analysis/notes/TuningEstimator.h"
#include "platform/AudioFileIO.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kMaxPartials = 16;

VXDSPTuningEstimator::VXDSPTuningEstimator(float* pMono, long long llFrames, float fFs)
    : m_pMono(pMono), m_llFrames(pMono ? llFrames : 0)
{
    Setup(fFs);
}

VXDSPTuningEstimator::VXDSPTuningEstimator(CFileRef& file)
{
    CAudioFileIO reader;
    if (reader.Open(file, 0) != 0)
        return;
    m_pOwned.reset(reader.CreateMonoBuffer(m_llFrames, 0, 0));
    m_pMono = m_pOwned.get();
    if (m_pMono)
        Setup(float(reader.GetSampleRate()));
}

void VXDSPTuningEstimator::Setup(float fFs)
{
    m_pProcData = std::make_unique<CProcData>(kBlock, fFs, 0.0004f);
    CTimeToFreqSetup setup(*m_pProcData);
    // 8192 samples at an overlap of 32 make a hop of 256, the same as kBlock, so Analysis asks for
    // new data once a block.
    setup.m_lLog2Size = 13;
    setup.m_lWindowType = CTimeToFreqSetup::kKaiser;
    setup.m_lOverlap = 32;
    m_pTracker = std::make_unique<CPartialTracker>(
        *m_pProcData, 1, setup, TPartialTrackerSettings{ .m_lMaxPartials = kMaxPartials, .m_bHistory = true });
    m_pTracker->SetMaxPeakFreq(5000.0f);
    m_pTracker->SetGlobalThreshold(-70.0f);
    m_pTracker->SetUseAbsoluteThresh(true);
    m_pTracker->SetLocalThreshold(-50.0f);
    m_pTracker->SetMinEnergyPercentage(0.05f);
    m_pTracker->SetPeakSelectionMode(CSpectralPeakDetector::kIntermediate);
    m_pTracker->SetPeakMinAgeFrames(1);
    m_pTracker->SetSecondChanceFrames(1);
}

void VXDSPTuningEstimator::SetGlobalTuning(float fReferenceHz)
{
    if (fReferenceHz > 0.0f && std::isfinite(fReferenceHz))
        m_fReference = fReferenceHz;
}

void VXDSPTuningEstimator::Reset()
{
    m_Tuning.Reset();
    if (m_pTracker)
        m_pTracker->Reset();
}

float VXDSPTuningEstimator::Analysis()
{
    // Starts afresh, so that a second call doesn't count the same peaks twice.
    Reset();
    for (long long ll = 0; m_pTracker && ll < m_llFrames; ll += kBlock) {
        // 600 frames give blocks of 256, 256 and 88.
        m_pProcData->BeginBlock(long(std::min<long long>(m_llFrames - ll, kBlock)), long(ll));
        m_pTracker->SetInput(0, const_cast<float*>(m_pMono + ll));
        m_pTracker->Process();
        if (CPartialTrackerHist const& peaks = *m_pTracker->GetHist(0, 0); m_pTracker->GetHasNewData())
            m_Tuning.Add({ peaks.begin(), size_t(std::min(peaks.m_lNumPeaks, kMaxPartials)) });
    }
    return m_Tuning.Near(m_fReference);
}
VXDSPTuningEstimator::~VXDSPTuningEstimator() = default;
}
