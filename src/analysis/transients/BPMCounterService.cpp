/*
 * Finds the tempo of a whole recording, mixed to mono. The constructors load or copy the audio,
 * then Build creates the detector and runs Process, so the results are ready after construction.
 * Process keeps a timeline of the changes in tempo, from which the jitter and the time until the
 * final tempo are computed. Without audio there is no detector, and the tempo, rhythmness and
 * jitter are 0.
 */
#include "analysis/transients/BPMCounterService.h"
#include "platform/AudioFileIO.h"
#include "platform/Denormals.h"
#include "platform/FileRef.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Block sizes are clamped to between 1 and this. With 0, the loop in Process would never advance.
static constexpr long kMaxBlock = 1024;

VXDSPBPMCounterService::VXDSPBPMCounterService(CFileRef& file, long lBlockSize)
    : VXDSPBPMCounterService(file, lBlockSize, kVXProgressIndicatorEmptyID)
{}

VXDSPBPMCounterService::VXDSPBPMCounterService(CFileRef const& file, long lBlockSize, unsigned long uProgress)
    : m_lBlockSize(std::clamp(lBlockSize, 1L, kMaxBlock))
{
    if (!file.IsFile())
        return;
    CAudioFileIO io(file, 0);
    long long llFrames = 0;
    if (io.IsOpen())
        m_pAudio.reset(io.CreateMonoBuffer(llFrames, 0, 0));
    m_lFrames = long(llFrames);
    if (m_pAudio)
        Build(float(io.GetSampleRate()), uProgress);
}

VXDSPBPMCounterService::VXDSPBPMCounterService(long lFrames, float fFs, float* pLeft, float* pRight, long lBlockSize)
    : m_lBlockSize(std::clamp(lBlockSize, 1L, kMaxBlock)), m_lFrames(std::max(lFrames, 0L))
{
    if (!pLeft)
        return;
    m_pAudio = std::make_unique<float[]>(size_t(m_lFrames));
    for (long l = 0; l < m_lFrames; ++l)
        m_pAudio[l] = pRight ? 0.5f * (pLeft[l] + pRight[l]) : pLeft[l];
    Build(fFs, kVXProgressIndicatorEmptyID);
}

void VXDSPBPMCounterService::Build(float fFs, unsigned long uProgress)
{
    // The detector gets the context by reference, so the context is created first.
    m_pProcData = std::make_unique<CProcData>(m_lBlockSize, fFs, std::min(m_lBlockSize, 16L));
    m_pDetector = std::make_unique<CBPMDetector>(*m_pProcData, 8, false, 1.0f, true);
    Process(uProgress);
}

bool VXDSPBPMCounterService::Process() { return Process(kVXProgressIndicatorEmptyID); }

bool VXDSPBPMCounterService::Process(unsigned long uProgress)
{
    if (!m_pDetector || m_lFrames == 0)
        return false;
    const CFlushDenormals flush;
    m_vTimeline.clear();
    m_pDetector->ResetHistory();
    for (long lStart = 0; lStart < m_lFrames; lStart += m_lBlockSize) {
        // An answer other than 0 stops the analysis, and the timeline ends with what was found
        // until then.
        if (VXSetProgressIndicatorValue(uProgress, float(lStart) / float(m_lFrames)) != 0)
            return false;
        // The last block may be shorter, so that nothing is read past the audio: 2500 frames in
        // blocks of 1024 end with one of 452.
        m_pProcData->BeginBlock(std::min(m_lFrames - lStart, m_lBlockSize), lStart);
        m_pDetector->SetInput(0, m_pAudio.get() + lStart);
        m_pDetector->ProcessTransient(nullptr, false);
        if (m_vTimeline.empty() || m_vTimeline.back().m_fBPM != m_pDetector->GetBPM())
            m_vTimeline.push_back({ lStart, m_pDetector->GetBPM() });
    }
    return true;
}

float VXDSPBPMCounterService::GetMostConfidentBPM(float& fConfidence) const
{
    if (!m_pDetector)
        return 0.0f;
    fConfidence = 0.001f * float(m_pDetector->GetBestConfidence());
    return m_pDetector->GetBestBPM();
}

float VXDSPBPMCounterService::TimeUntilFinalDisplayBPM() const
{
    // The first time that the final tempo was shown counts, even if others came in between.
    for (const TShown& shown : m_vTimeline)
        if (shown.m_fBPM == GetDisplayBPM())
            return float(shown.m_lPosition) * m_pProcData->m_fInvFs;
    return 0.0f;
}

float VXDSPBPMCounterService::TotalJitter() const
{
    float fSum = 0.0f;
    // Changes up and down both add: 120, 60, 120 give a total of 120, which NormalizedJitter turns
    // into 60 per change.
    for (size_t i = 1; i < m_vTimeline.size(); ++i)
        fSum += std::abs(m_vTimeline[i].m_fBPM - m_vTimeline[i - 1].m_fBPM);
    return fSum;
}

float VXDSPBPMCounterService::NormalizedJitter() const
{
    return m_vTimeline.size() < 2 ? 0.0f : TotalJitter() / float(m_vTimeline.size() - 1);
}

VXDSPBPMCounterService::~VXDSPBPMCounterService() = default;
float VXDSPBPMCounterService::GetDisplayBPM() const { return m_pDetector ? m_pDetector->GetBPM() : 0.0f; }
float VXDSPBPMCounterService::Rhythmness() const { return m_pDetector ? m_pDetector->GetRhythmness() : 0.0f; }
}
