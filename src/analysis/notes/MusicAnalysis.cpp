/*
 * Follows a stream of mono sound and reports through a small state machine when music starts,
 * stops and resumes, or when the tuner is asked for. Process cuts each buffer into blocks; every
 * block feeds the onset detector, the partial tracker if wanted, and the levels. Whenever the
 * levels report news, the Watch method that fits the current state judges these histories and
 * moves on through Change. WatchGesture runs on blocks instead, outside of playing. All of them
 * share m_llPosition, which counts samples and advances only after a block was judged.
 */
#include "analysis/notes/MusicAnalysis.h"
#include "platform/VectorDSP.h"
#include <numeric>

inline namespace vxdsp {

// kRetention is both how long onsets are kept and how far back a start may be reported, so the
// onsets that a start can fall on are still there.
static constexpr double kRetention = 10.1, kPreRoll = 0.1, kTogether = 0.06; // seconds
// Two octaves are a ratio of 4; the rest leaves two percent for a partial that is slightly sharp.
static constexpr float kLowest = 70.0f, kReach = 4.08f; // of partials that count: Hz, and as a ratio

static CTimeToFreqSetup TrackerSetup(const CProcData& procData)
{
    CTimeToFreqSetup setup(procData);
    // 2^14 = 16384 samples, about a third of a second at 48 kHz, for bins about 2.9 Hz apart.
    setup.m_lLog2Size = 14;
    setup.m_lWindowType = CTimeToFreqSetup::kKaiser;
    setup.m_lOverlap = 2;
    return setup;
}

// m_ProcData is declared first in TParts because the detector and the tracker are built from it.
VXDSPMusicAnalysis::TParts::TParts(float fFs)
    : m_ProcData(kBlock, fFs, 0.0004f), m_Onsets(m_ProcData, 4, false, 0.0f, false, false),
      m_Tracker(m_ProcData, 1, TrackerSetup(m_ProcData), { .m_lMaxPartials = 12, .m_bHistory = true }), m_Levels(fFs)
{
    m_Tracker.SetMaxPeakFreq(4000.0f);
    m_Tracker.SetGlobalThreshold(-70.0f);
    m_Tracker.SetLocalThreshold(-15.0f);
    m_Tracker.SetUseAbsoluteThresh(true);
}

VXDSPMusicAnalysis::VXDSPMusicAnalysis(float fFs, bool bStartStop, bool bTuningGesture, bool bPartials)
    : m_bStartStop(bStartStop), m_bGesture(bTuningGesture), m_bPartials(bPartials)
{
    Initialize(fFs);
}

void VXDSPMusicAnalysis::Initialize(float fFs)
{
    m_fFs = fFs;
    // The tuner was built on the m_ProcData of the old parts, so it goes before they do.
    m_pTuner.reset();
    m_pParts = std::make_unique<TParts>(fFs);
    MakeTuner();
    m_Onsets.clear();
    // FindOnset takes this capacity as its limit. One onset in 60 ms makes about 168 in the 10.1
    // seconds that are kept.
    m_Onsets.reserve(256);
    m_llPosition = m_llStateChange = m_llSafetyDelay = 0;
    m_eState = kIdle;
    m_fStartConfidence = m_fGestureConfidence = m_fLastPeak = 0.0f;
    m_fQuiet = 9999.0f;
    m_bNewOnset = m_bNewPeak = m_bArmed = false;
}

void VXDSPMusicAnalysis::MakeTuner()
{
    // Without parts only the wish is remembered, and Initialize makes the tuner later. Once made,
    // it is kept when the gesture is switched off.
    if (m_bGesture && m_pParts && !m_pTuner)
        m_pTuner = std::make_unique<CZuzeZavav>(m_pParts->m_ProcData);
}

void VXDSPMusicAnalysis::SetTuningGesture(bool bOn)
{
    m_bGesture = bOn;
    MakeTuner();
}

void VXDSPMusicAnalysis::SetState(int iState, long long llPosition)
{
    m_eState = EState(iState);
    m_llStateChange = llPosition;
}

void VXDSPMusicAnalysis::ResetState()
{
    m_eState = kIdle;
    m_fGestureConfidence = 0.0f;
    // No position is -1, so the next WatchGesture resets the tuner and waits for all strings
    // again.
    m_llTunerEnd = -1;
}

long long VXDSPMusicAnalysis::ProcessDelay() const
{
    return m_pParts ? int64_t(kRetention * double(m_fFs)) : INT64_MAX;
}

void VXDSPMusicAnalysis::ResetLongTermRMS()
{
    if (m_pParts)
        m_pParts->m_Levels.ResetLongTermRMS();
}
void VXDSPMusicAnalysis::ResetLongTermPeak()
{
    if (m_pParts)
        m_pParts->m_Levels.ResetLongTermPeak();
}

bool VXDSPMusicAnalysis::NewTransient(CTransient& transient)
{
    if (!m_bNewOnset)
        return false;
    // Reading takes the news away, and so does the next call of Process: ask after each buffer.
    m_bNewOnset = false;
    if (!m_Onsets.empty())
        transient = m_Onsets.back();
    return true;
}

bool VXDSPMusicAnalysis::NewPeakLevel(float& fPeak)
{
    if (!m_bNewPeak)
        return false;
    m_bNewPeak = false;
    fPeak = m_fLastPeak;
    return true;
}

bool VXDSPMusicAnalysis::NewZuzeZavavResult(float*& pResults) const
{
    // The pointer is set whatever the answer is, and is null without a tuner.
    pResults = m_pTuner ? m_pTuner->GetTuneResultPointer() : nullptr;
    return m_eState == kTuningGesture;
}

// Always true, so that callers can write a condition && Change(...) and return the result.
bool VXDSPMusicAnalysis::Change(EState eState, int64_t llPosition)
{
    m_eState = eState;
    m_llStateChange = llPosition;
    return true;
}

bool VXDSPMusicAnalysis::Process(float* pMono, long long llFrames)
{
    if (!m_pParts || !pMono)
        return false;
    // kStopped lasts until the next buffer, so the host can read it in between. The step to
    // kWaiting isn't reported by the return value.
    if (m_eState == kStopped)
        Change(kWaiting, -1);
    const float fPeak = Vec::MaxMagnitude(pMono, Vec::TLen(llFrames));
    // Unlike an onset, a new peak stays news over several buffers until it is read.
    m_bNewPeak |= fPeak != m_fLastPeak;
    m_fLastPeak = fPeak;
    m_bNewOnset = false;
    // Measured from the start of the buffer, not of the block, and never before the first sample.
    const int64_t llEarliest = std::max<int64_t>(m_llPosition - ProcessDelay(), 0);
    bool bChanged = false;
    for (long long ll = 0; ll < llFrames; ll += kBlock) {
        // The last block may be shorter: 2500 frames make 1024, 1024 and 452.
        const long lFrames = long(std::min<long long>(kBlock, llFrames - ll));
        bChanged |= ProcessBlock(const_cast<float*>(pMono + ll), lFrames, llEarliest);
    }
    return bChanged;
}

bool VXDSPMusicAnalysis::ProcessBlock(float* pIn, long lFrames, int64_t llEarliest)
{
    m_pParts->m_ProcData.BeginBlock(lFrames, m_llPosition);
    m_bNewOnset |= FindOnset(pIn);
    if (m_bPartials) {
        m_pParts->m_Tracker.SetInput(0, pIn);
        m_pParts->m_Tracker.Process();
        if (m_pParts->m_Tracker.GetHasNewData()) {
            const float f = Harmonicity();
            // Favours clear harmony: a share of 1 gives 0.41, but 0.5 only 0.12.
            m_pParts->m_Levels.AddHarmonicity(std::sqrt(1.0f + f * f) - 1.0f);
        }
    }
    bool bChanged = false;
    // Levels come first in the condition, so the long-term values go on even when start and stop
    // aren't watched.
    if (m_pParts->m_Levels.Process(pIn, lFrames) && m_bStartStop)
        switch (m_eState) {
        case kPlaying:
        case kResumed: bChanged = WatchStop(); break;
        case kWaiting: bChanged = WatchReturn(); break;
        case kIdle:
        case kStartPending: bChanged = WatchStart(llEarliest); break;
        default: break;
        }
    // Tested after the switch, because a start found in this very block has just turned the
    // gesture off.
    if (m_bGesture && m_eState != kPlaying && m_eState != kTuningGesture)
        bChanged |= WatchGesture(pIn, lFrames);
    m_llPosition += lFrames;
    return bChanged;
}

// One onset for all bands that hear it, and at most one in 60 ms
bool VXDSPMusicAnalysis::FindOnset(float* pIn)
{
    m_pParts->m_Onsets.SetInput(0, pIn);
    m_pParts->m_Onsets.Process();
    const CTransients& found = *m_pParts->m_Onsets.GetTransients(-1, true);
    // The newest onset stays however old it is, so an empty list means that none was heard so far.
    while (m_Onsets.size() > 1 && m_Onsets.front().m_llPosition + ProcessDelay() < m_llPosition)
        m_Onsets.erase(m_Onsets.begin());
    const int64_t llTogether = int64_t(kTogether * double(m_fFs));
    if (found.empty() || (!m_Onsets.empty() && found.front().m_llPosition < m_Onsets.back().m_llPosition + llTogether))
        return false;
    // The bands report one attack at slightly different times: the earliest gives the position,
    // and the strengths add up, so 0.5 and 0.3 make 0.8.
    CTransient onset = *std::min_element(found.begin(), found.end(),
                                         [](auto const& a, auto const& b) { return a.m_llPosition < b.m_llPosition; });
    onset.m_fStrength = std::accumulate(found.begin(), found.end(), 0.0f,
                                        [](float f, CTransient const& t) { return f + t.m_fStrength; });
    if (m_Onsets.size() < m_Onsets.capacity())
        m_Onsets.push_back(onset);
    return true;
}

// The share of partials up to two octaves above the lowest one that lie whole semitones from it
float VXDSPMusicAnalysis::Harmonicity()
{
    CPartialTrackerHist const& partials = *m_pParts->m_Tracker.GetHist(0, 0);
    CPartialTrackerPeak const* const pBase =
        std::find_if(partials.begin(), partials.end(), [](auto const& p) { return p.m_fFreq >= kLowest; });
    if (partials.m_lNumPeaks <= 3 || pBase == partials.end())
        return 0.0f;
    // The lowest partial counts but is no hit, so the share stays below 1. Partials at 110, 220,
    // 330 and 400 Hz give 2 hits of 4, as 400 lies a third of a semitone off.
    long lCount = 1, lHits = 0;
    for (CPartialTrackerPeak const* p = pBase + 1; p != partials.end() && p->m_fFreq < kReach * pBase->m_fFreq; ++p) {
        const float fSemitones = 12.0f * std::log2(p->m_fFreq / pBase->m_fFreq),
                    fOff = fSemitones - std::round(fSemitones);
        ++lCount;
        // One percent is about a sixth of a semitone. Partials that round to the base itself are
        // no hits.
        lHits += std::abs(std::exp2(fOff / 12.0f) - 1.0f) < 0.01f && fSemitones > 0.5f;
    }
    return float(lHits) / float(lCount);
}

bool VXDSPMusicAnalysis::OnsetWithin(size_t uBack, double dSeconds) const
{
    // The size is tested first, as the index would wrap around with too few onsets.
    return m_Onsets.size() > uBack &&
           m_Onsets[m_Onsets.size() - 1 - uBack].m_llPosition + int64_t(dSeconds * double(m_fFs)) >= m_llPosition;
}

// Music starts where it becomes loud after a quiet time, and stays so for three seconds
bool VXDSPMusicAnalysis::WatchStart(int64_t llEarliest)
{
    TStart start{};
    if (m_Onsets.empty() || !FindStart(start))
        return false;
    float fScore = 100.0f * start.m_fConfidence;
    if (m_bPartials) {
        float fHarmonicity = 0.0f;
        for (int i = 0; i < 5; ++i)
            fHarmonicity += m_pParts->m_Levels.Back(i).m_fHarmonicity;
        // Maps 20 to 100 onto 0 to 100: 50 becomes 37.5, and 20 or less becomes 0. Loud sound
        // without harmony thus scores nothing.
        fScore = std::max(1.25f * (fScore * std::min(fHarmonicity, 1.0f) - 20.0f), 0.0f);
        start.m_bDefinite = start.m_bDefinite && fHarmonicity > 1.0f;
    }
    const bool bNewScore = fScore != m_fStartConfidence;
    m_fStartConfidence = fScore;
    if (start.m_bDefinite)
        return Begin(start, llEarliest);
    // A score that stays the same isn't reported again.
    return bNewScore && Change(kStartPending, m_llPosition);
}

bool VXDSPMusicAnalysis::FindStart(TStart& start) const
{
    CMusicLevels const& levels = m_pParts->m_Levels;
    static constexpr int kFrames = CMusicLevels::kFrames;
    float fQuietest = 9999.0f, fLoudest = CMusicLevels::TFrame::kNone;
    int iQuietest = 0;
    for (int i = 0; i < kFrames; ++i) {
        if (levels[i].IsValid() && levels[i].m_fRMS < fQuietest) {
            fQuietest = levels[i].m_fRMS;
            iQuietest = i;
        }
        fLoudest = std::max(fLoudest, levels[i].m_fRMS);
    }
    // 18 dB below the loudest frame, but never under -40: a loudest of -10 gives -28, one of -30
    // gives -40.
    const float fGate = std::max(fLoudest - 18.0f, -40.0f);
    const auto isLoud = [&](int i) { return levels[i].m_fRMS > fGate && levels[i].m_fPeak > -30.0f; };
    const auto count = [&](int iFrom, int iCount, int iEnough) { // loud frames minus the others
        for (int i = iFrom; i < kFrames && iCount < iEnough; ++i) {
            // Every return to zero moves the start. Loud, loud, quiet, quiet, loud counts 1, 2, 1,
            // 0, 1 and starts at the fifth frame, so a short noise before the music is left out.
            if (iCount == 0)
                start.m_iFrame = i;
            iCount = std::max(iCount + (isLoud(i) ? 1 : -1), 0);
        }
        return iCount;
    };
    // Frame 5 is still empty, so there was no quiet time to rise from. Otherwise the quietest
    // frame must be at least 12 dB under the loudest and among the first ten.
    if (!levels[5].IsValid() && isLoud(7) && count(8, 1, 10) == 10) // it was loud from the beginning
        start = { 1.0f, 5, true };
    else if (fQuietest + 12.0f > fLoudest || iQuietest >= 10)
        return false;
    else {
        const int iLoud = count(iQuietest + 1, 0, 6);
        // Four of six loud frames give 0.67, which is a score of 67 before harmonicity is applied.
        start.m_fConfidence = float(iLoud) / 6.0f;
        start.m_bDefinite = iLoud == 6;
    }
    return true;
}

bool VXDSPMusicAnalysis::Begin(TStart const& start, int64_t llEarliest)
{
    CMusicLevels const& levels = m_pParts->m_Levels;
    const int64_t llFrame = levels.FrameLength(), llPreRoll = int64_t(kPreRoll * double(m_fFs));
    // Frame kFrames would begin at the current position, so earlier indices count back from there.
    int64_t llStart = m_llPosition + (start.m_iFrame - CMusicLevels::kFrames) * llFrame;
    const auto onset =
        std::find_if(m_Onsets.begin(), m_Onsets.end(), [=](CTransient const& t) { return t.m_llPosition >= llStart; });
    // An onset soon after the frame's start is more exact than the frame, which is only a coarse
    // step.
    if (onset != m_Onsets.end() && onset->m_llPosition < llStart + llPreRoll + 2 * llFrame)
        llStart = onset->m_llPosition;
    // WatchStop measures silence against this level, so it is taken now, while the quiet time
    // before the music is still in the history.
    m_fQuiet = 9999.0f;
    for (int i = 0; i < CMusicLevels::kFrames; ++i)
        if (levels[i].IsValid())
            m_fQuiet = std::min(m_fQuiet, levels[i].m_fRMS);
    m_fGestureConfidence = 0.0f;
    // The host has to call SetTuningGesture again to get the gesture back.
    m_bArmed = m_bGesture = false; // nobody tunes while music plays
    return Change(kPlaying, std::max(llEarliest, llStart - llPreRoll));
}

// Music stops after two quiet seconds without tones, with no onset in the last one
bool VXDSPMusicAnalysis::WatchStop()
{
    static constexpr float kQuiet = 9.0f, kTones = 0.8f; // dB above the quietest; harmonicity
    const int64_t llSecond = int64_t(m_fFs);
    CMusicLevels const& levels = m_pParts->m_Levels;
    m_llSafetyDelay = llSecond;
    int iQuiet = 0;
    float fHarmonicity = 0.0f;
    // Counts quiet frames from the newest back and stops at the first loud one. With a quietest
    // level of -60 dB, all four must stay below -51.
    for (; iQuiet < 4; ++iQuiet) {
        fHarmonicity += levels.Back(iQuiet).m_fHarmonicity;
        if (levels.Back(iQuiet).m_fRMS >= m_fQuiet + kQuiet)
            break;
    }
    if (!OnsetWithin(0, 1.0) && iQuiet == 4 && fHarmonicity < kTones) {
        // The reported end plus this delay is the current position, also in the first second,
        // where the end is held at 0.
        m_llSafetyDelay = std::min(llSecond, m_llPosition);
        // WatchReturn compares with this level.
        m_fLevelAtStop = levels.MeanRMS();
        return Change(kStopped, std::max<int64_t>(m_llPosition - llSecond, 0));
    }
    // While resumed, the state is reported again with each new position; while playing, the
    // position of the start must stay.
    return m_eState == kResumed && Change(kResumed, m_llPosition);
}

bool VXDSPMusicAnalysis::WatchReturn()
{
    // Either three onsets in two seconds, as index 2 is the third newest, or a mean level 12 dB
    // above that at the stop.
    return (OnsetWithin(2, 2.0) || m_pParts->m_Levels.MeanRMS() > m_fLevelAtStop + 12.0f) &&
           Change(kResumed, m_llPosition);
}

// The gesture: all six strings were heard, and now they die away
bool VXDSPMusicAnalysis::WatchGesture(float* pIn, long lFrames)
{
    static constexpr int kFrames = CMusicLevels::kFrames;
    if (m_llTunerEnd != m_llPosition) { // the tuner has paused: the strings that it heard may sound no longer
        m_pTuner->Reset();
        m_bArmed = false;
    }
    // Equals m_llPosition in the next call only if no block was left out in between.
    m_llTunerEnd = m_llPosition + lFrames;
    m_pTuner->SetInput(0, pIn);
    m_pTuner->Process();
    if (!m_bArmed) {
        m_fGestureConfidence = m_pTuner->GetSoundingStrings();
        // Once armed, the strings aren't counted any more, as they fall silent one by one while
        // they die away.
        m_bArmed = m_fGestureConfidence >= 1.0f;
    }
    // A fresh onset means that somebody still plays, so the last one must be over two seconds old.
    if (!m_bArmed || m_Onsets.empty() || OnsetWithin(0, 2.0))
        return false;
    CMusicLevels const& levels = m_pParts->m_Levels;
    int iLoudest = 0;
    // The newest frame is left out, as it is compared with the loudest below. Of equal peaks the
    // latest wins.
    for (int i = 0; i < kFrames - 1; ++i)
        if (levels[i].m_fPeak >= levels[iLoudest].m_fPeak)
            iLoudest = i;
    const float fPeak = levels[iLoudest].m_fPeak;
    // The peak must be recent and loud enough, and the sound must have dropped by more than 9 dB:
    // from -20 to below -29.
    return iLoudest >= kFrames - 10 && fPeak > -36.0f && levels.Back(0).m_fPeak < fPeak - 9.0f &&
           Change(kTuningGesture, m_llPosition);
}

// Leaves m_pParts null: Process then returns false, and the long-term levels read -200 dB.
VXDSPMusicAnalysis::VXDSPMusicAnalysis() = default;
int VXDSPMusicAnalysis::State() const { return m_eState; }
long long VXDSPMusicAnalysis::StateChangePos() const { return m_llStateChange; }
float VXDSPMusicAnalysis::MusicStartConfidence() const { return m_fStartConfidence; }
float VXDSPMusicAnalysis::TuningGestureConfidence() const { return m_fGestureConfidence; }
long long VXDSPMusicAnalysis::SafetyDelayAfterEndForCutting() const { return m_llSafetyDelay; }
float VXDSPMusicAnalysis::LongTermRMSDb() const { return m_pParts ? m_pParts->m_Levels.LongTermRMS() : -200.0f; }
float VXDSPMusicAnalysis::LongTermPeakDb() const { return m_pParts ? m_pParts->m_Levels.LongTermPeak() : -200.0f; }
VXDSPMusicAnalysis::~VXDSPMusicAnalysis() = default;
}
