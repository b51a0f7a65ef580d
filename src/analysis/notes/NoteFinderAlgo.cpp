/*
 * Turns sound into partials and hands them, spectrum by spectrum, to a subclass that makes events
 * of them. ProcessBuffer takes over new references and pending resets, then cuts the block into
 * pieces. ProcessPiece looks for onsets at the full rate first, then feeds the tracker, decimated
 * if need be, and calls OnSpectrum once the groups have the new partials. Subclasses answer with
 * AddEvent, which counts for the result of ProcessBuffer and EndSound. m_llDone places both the
 * cuts and the decimated samples, so it may grow only after a piece is done.
 */
#include "analysis/notes/NoteFinderAlgo.h"
#include "analysis/transients/TransientDetect.h"
#include "dsp/spectral/UpDownSampler.h"
#include <stdexcept>
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Runs in the initializer of m_lDecimation, the first member, so a bad value throws before the
// sample rate is divided by it.
static long Checked(long lDecimation)
{
    if (lDecimation < 1 || lDecimation > 8)
        throw std::invalid_argument("configuration issue");
    return lDecimation;
}

static CTimeToFreqSetup TrackerSetup(const CProcData& procData, long lDecimation)
{
    CTimeToFreqSetup setup(procData);
    setup.m_lLog2Size = 13;
    setup.m_lWindowType = CTimeToFreqSetup::kKaiser;
    // Keeps spectra one kHop apart in input samples: a window of 8192 with an overlap of 32 * 4
    // advances by 64 samples at a quarter of the rate, which are 256 input samples.
    setup.m_lOverlap = 32 * lDecimation;
    return setup;
}

// The order of declaration in the class matters here: the tracker is built on m_AnalysisData, and
// the groups on the tracker.
CNoteFinderAlgo::CNoteFinderAlgo(CProcData& procData, long lDecimation, bool bTransients)
    : CGen(procData), m_lDecimation(Checked(lDecimation)), m_llQuarterSecond(int64_t(0.25f * procData.m_fFs)),
      m_InputData(kHop, procData.m_fFs, 16L), m_AnalysisData(kHop, procData.m_fFs / float(lDecimation), 16L),
      m_Tracker(m_AnalysisData, 1, TrackerSetup(m_AnalysisData, lDecimation),
                { .m_lMaxPartials = 64, .m_bHistory = true, .m_lDecimation = lDecimation }),
      m_Groups(m_Tracker, procData.m_fFs)
{
    if (lDecimation > 1) {
        m_pDown = std::make_unique<CDownSampler>(m_InputData, m_AnalysisData, nullptr, 9, kSamplerCurve);
        m_Decimated.Allocate(size_t(kHop));
        m_pDown->SetOutput(0, m_Decimated.data());
    }
    if (bTransients) {
        m_pTransientDetect = std::make_unique<CTransientDetect>(m_InputData, 4, true, 0.0f, true, false);
        m_pTransientDetect->SetFrequencyRange(200.0f, 6000.0f);
        m_pTransientDetect->SetThresholddB(0.1f, 0.1f);
        m_pTransientDetect->SetTimeLock(100.0f, 100.0f, 1.0f);
    }
    m_Tracker.SetMaxPeakFreq(5000.0f);
    m_Tracker.SetGlobalThreshold(m_fThreshold);
    m_Tracker.SetLocalThreshold(-16.0f);
    m_Tracker.SetMinEnergyPercentage(0.05f);
    m_Tracker.SetPeakSelectionMode(CSpectralPeakDetector::kIntermediate);
    m_Tracker.SetUseAbsoluteThresh(true);
    m_Tracker.SetAvgAmntPercentage(0.0f);
    m_Transients.reserve(kMaxTransients + 1);
    m_Events.reserve(kRoom);
}

// Stands here because the header only declares CDownSampler and CTransientDetect, and deleting
// them through unique_ptr needs the full types.
CNoteFinderAlgo::~CNoteFinderAlgo() = default;

void CNoteFinderAlgo::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = pBuffer;
}

void CNoteFinderAlgo::SetAnalysis(bool bOn)
{
    // Changes add up: off and on again between two blocks still leaves a reset pending.
    m_bResetPending |= bOn != m_bAnalysis;
    m_bAnalysis = bOn;
}

void CNoteFinderAlgo::SetThreshold(float fDB)
{
    m_fThreshold = std::min(fDB, -1.0f); // levels are shown as shares of it
    m_Tracker.SetGlobalThreshold(m_fThreshold);
}

void CNoteFinderAlgo::SetTuning(float fHz)
{
    if (fHz > 0.0f && std::isfinite(fHz))
        m_Groups.m_fTuning = fHz;
}

long CNoteFinderAlgo::GetNoteOnLatency() const
{
    return long(0.6f * float(GetAnalysisSpan())) + kHop * m_Tracker.GetPeakMinAgeFrames();
}

long CNoteFinderAlgo::GetNoteOffLatency() const
{
    return long(0.78125 * double(GetAnalysisSpan())) +
           kHop * (m_Groups.m_lSecondChanceTime + m_Tracker.GetSecondChanceFrames() - 1);
}

void CNoteFinderAlgo::AddEvent(VXDSPEvent const& event)
{
    static constexpr long kKept = 1000; // events that stay in a full list: the newest
    // Dropping old events keeps push_back within the capacity, so the memory doesn't move under
    // the readers. With 100000 events in a list for 100000, the newest 1000 stay and the new one
    // is number 1001.
    if (m_Events.size() == m_Events.capacity())
        m_Events.erase(m_Events.begin(), m_Events.end() - kKept);
    m_Events.push_back(event);
    ++m_lNewEvents;
}

void CNoteFinderAlgo::MakeRoom()
{
    if (m_Events.capacity() - m_Events.size() < kRoom / 2)
        m_Events.reserve(m_Events.size() + kRoom);
}

void CNoteFinderAlgo::Reset()
{
    m_Events.clear();
    m_bResetPending = false;
    ForgetSound();
}

long CNoteFinderAlgo::EndSound()
{
    m_lNewEvents = 0;
    // Must come before ForgetSound: subclasses still need the groups to close their notes. The
    // events they add make up the answer.
    OnSoundEnds(m_pProcData.m_lPosition + m_pProcData.m_lFrames);
    ForgetSound();
    return m_lNewEvents;
}

void CNoteFinderAlgo::ForgetSound()
{
    m_fTransientStrength = 0.0f;
    if (m_pTransientDetect)
        m_pTransientDetect->Reset();
    if (m_pDown)
        m_pDown->Reset();
    m_Tracker.Reset();
    m_Groups.Reset();
    m_Transients.clear();
    m_Local.clear();
    m_uLocalFirst = m_uLocalEnd = 0;
    m_llDone = 0;
    OnReset();
}

// Processes pieces that end where the next spectrum is due, whatever the block's length
long CNoteFinderAlgo::ProcessBuffer(float* pInput)
{
    if (m_Published.HasNew()) {
        m_Published.TakeNew();
        m_uLocalFirst = m_uLocalEnd = 0;
    }
    // Take stands first so that it is called even if a reset is pending already. Resets also
    // happen while the analysis is off.
    if (m_bBeginAnew.Take() || m_bResetPending)
        Reset();
    OnBlock();
    if (!m_bAnalysis || !pInput)
        return 0;
    m_lNewEvents = 0;
    const long lFrames = long(m_pProcData.m_lFrames);
    for (long l = 0, n; l < lFrames; l += n) {
        // With 100 frames done, a block of 600 is cut into 156, 256 and 188, and the next block
        // begins with a piece of up to 68.
        n = std::min(kHop - long(m_llDone % kHop), lFrames - l);
        ProcessPiece(pInput + l, n, m_pProcData.m_lPosition + l);
        m_llDone += n;
    }
    return m_lNewEvents;
}

void CNoteFinderAlgo::ProcessPiece(float* pInput, long lFrames, int64_t llPosition)
{
    m_InputData.BeginBlock(lFrames, llPosition);
    if (m_pTransientDetect)
        ProcessTransients(pInput);
    float* pSound = pInput;
    if (m_pDown) {
        m_pDown->SetInput(0, pInput);
        lFrames = m_pDown->ProcessAndGetLength();
        pSound = m_Decimated.data();
        // Position of the first sample that is kept: with 6 frames done and a decimation of 4 it
        // lies 2 samples into the piece, since 8 is the next multiple of 4. The sampler's latency
        // is then taken off.
        llPosition += (m_lDecimation - m_llDone % m_lDecimation) % m_lDecimation - m_pDown->GetLatency();
    }
    m_AnalysisData.BeginBlock(lFrames, llPosition);
    m_Tracker.SetInput(0, pSound);
    for (long l = 0; l < lFrames;) {
        l += m_Tracker.ProcessToNextSpectrum(l);
        if (!m_Tracker.GetHasNewData())
            continue;
        m_Groups.TakePartials();
        m_Tuning.Add(m_Groups.Partials());
        if (const float fTuning = m_Tuning.Near(m_Groups.m_fTuning); fTuning > 0.0f)
            m_fMeasuredTuning = fTuning;
        OnSpectrum();
    }
}

// Onsets in several bands within 60 ms are one
void CNoteFinderAlgo::ProcessTransients(float* pInput)
{
    const int64_t llTogether = int64_t(0.06f * m_InputData.m_fFs);
    m_pTransientDetect->SetInput(0, pInput);
    m_pTransientDetect->Process();
    CTransients& found = *m_pTransientDetect->GetTransients(-1, true);
    if (found.empty())
        return;
    std::sort(found.begin(), found.end(), [](auto const& a, auto const& b) { return a.m_llPosition < b.m_llPosition; });
    if (!m_Transients.empty() && found.front().m_llPosition < m_Transients.back().m_llPosition - m_llQuarterSecond) {
        m_Transients.clear();
        OnWoundBack();
    }
    for (CTransient const& transient : found) {
        // The first onset of a cluster keeps its position, so clusters can't stretch: at 48 kHz,
        // where 60 ms are 2880 samples, onsets at 1000 and 3000 become one at 1000, and 5000
        // starts another. This also keeps the list in order.
        if (!m_Transients.empty() && m_Transients.back().m_llPosition + llTogether >= transient.m_llPosition) {
            m_Transients.back().m_fStrength += transient.m_fStrength;
            continue;
        }
        if (m_Transients.size() >= kMaxTransients)
            m_Transients.erase(m_Transients.begin());
        m_Transients.push_back(transient);
    }
    float fSum = 0.0f;
    for (CTransient const& transient : m_Transients)
        fSum += transient.m_fStrength;
    m_fTransientStrength = fSum / float(m_Transients.size());
}

bool CNoteFinderAlgo::GetTuneEnvelope(TNoteFinderProfile& profile) const
{
    auto const& groups = m_Groups.Candidates();
    const auto group = std::find_if(groups.begin(), groups.end(),
                                    [&](auto const& g) { return m_Groups.Note(g.m_fHz) == int(profile.m_uNote); });
    if (group == groups.end())
        return false;
    profile.m_uCount = 0;
    const auto add = [&](float fStrength) { profile.m_afValues[profile.m_uCount++] = fStrength; };
    float fHarmonic = 1.0f;
    // Walks partials and harmonics side by side, so the partials must rise in frequency. With a
    // fundamental of 100 Hz and partials at 100 and 300 Hz it writes a level, 0 and a level: the
    // partial at 300 waits while the second harmonic is found missing.
    for (size_t i = 0; i < group->m_Partials.size() && profile.m_uCount < std::size(profile.m_afValues);) {
        const CPartialTrackerPeak& partial = *group->m_Partials[i];
        const float fReach = CHarmonicGroups::Tolerance(fHarmonic),
                    fRatio = partial.m_fFreq / (group->m_fHz * fHarmonic);
        if (fRatio <= 1.0f - fReach) {
            ++i;
            continue;
        }
        if (fRatio < 1.0f + fReach) {
            // At a threshold of -70 dB, a level of -35 dB gives 0.5, and levels below the
            // threshold give 0.
            add(1.0f - std::max(m_fThreshold, partial.m_fLevelAvg) / m_fThreshold);
            ++i;
        } else
            add(0.0f); // this harmonic is missing
        ++fHarmonic;
    }
    return true;
}
}
