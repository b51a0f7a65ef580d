// The audio thread's part, and the ways of spectra in and out
#include "effects/eq/match/MatchEQ.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr long kFFTOrder = 10;
static constexpr float kResolution = 12.0f; // Hz
static constexpr float kLowestHz = 20.0f;
static constexpr long kPointsPerDecade = 100;
static constexpr float kFadeTime = 20.0f; // ms
static constexpr float kNothing = -1e10f; // dB
// In dB, positive and negative: a difference of two such levels is still a finite gain
static constexpr float kMostLevel = 300.0f;

// m_vHz is built from the clamped m_lPoints, which works because m_lPoints is declared before it
// in the struct. pHz and each spectrum that isn't null must hold that many values. Channels beyond
// kMaxChannels are dropped.
CMatchEQFX::CSpecData::CSpecData(long lChannels, long lPoints, float const* pHz, float const* const* ppSpectra)
    : m_lChannels(std::clamp(lChannels, 0L, kMaxChannels)), m_lPoints(std::max(lPoints, 0L)),
      m_vHz(pHz, pHz + m_lPoints)
{
    for (long c = 0; c < m_lChannels; ++c) {
        m_avSpectra[c].resize(size_t(m_lPoints));
        if (ppSpectra && ppSpectra[c])
            std::copy_n(ppSpectra[c], m_lPoints, m_avSpectra[c].begin());
    }
}

// Called while the base class is initialised, so a bad channel count throws before any member is
// sized by it.
static long Checked(long lChannels)
{
    if (lChannels < 1 || lChannels > CMatchEQFX::kMaxChannels)
        throw std::invalid_argument("Match EQ: channel issue");
    return lChannels;
}

// The initialisers rely on the order of the members in the class: m_Grid and m_lOrder come before
// the analyzer, the filters and the design, which take their sizes from them.
CMatchEQFX::CMatchEQFX(float fFs, long lChannels, CBasicFXHost* pHost)
    : CBasicFX(fFs, Checked(lChannels), lChannels, pHost, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.0004f),
      m_Grid(fFs, kLowestHz, kPointsPerDecade), m_lOrder(CMatchEQGrid::OrderForResolution(fFs, kResolution)),
      m_Analyzer(m_ProcData, lChannels, GetNumGraphPoints(), m_lOrder),
      m_FFTFilter(m_ProcData, lChannels, kFFTOrder, m_lOrder - 1),
      m_FIRFilter(m_ProcData, CFIRFilter::kSeparate, lChannels, lChannels, 1L << m_lOrder),
      m_Design(unsigned(m_lOrder - 1)), m_NewFilter(CGlide::Frames(kFadeTime, fFs)),
      m_vOld(size_t(kMaxFrames * lChannels))
{
    m_Analyzer.SetPeakDecay(10.0f);
    m_Analyzer.SetAverageMode(1);
    m_Analyzer.SetOverlap(4);
    // Skips the grid's first point, 0 Hz. Graphs have one point fewer than the curves for the same
    // reason, so graph point i is curve point i + 1.
    m_Analyzer.SetFrequencyTable(m_Grid.Hz() + 1);
    m_FIRFilter.SetRelWindowWidth(0.0f); // responses come with their ends faded
    m_FIRFilter.SetAutoScaleMode(CFIRFilter::kNone);
    m_lRegionGate = m_FFTFilter.GetLatency() + m_FFTFilter.GetIRLength();

    const size_t uChannels = size_t(lChannels), uPoints = size_t(m_Grid.Count());
    for (TCurves* p : { &m_aSpectra[0], &m_aSpectra[1], &m_aSpectra[2], &m_aSmoothed[0], &m_aSmoothed[1], &m_Difference,
                        &m_Filters })
        p->assign(uChannels, TCurve(uPoints));
    for (TCurve* p : { &m_MeanDifference, &m_MeanModification, &m_Bell, &m_Scratch })
        p->resize(uPoints);
    m_Fade.assign(uPoints, 1.0f);
    m_Settings.m_aEase[3] = m_Grid.Count();
    m_Magnitudes.resize(size_t(m_Design.NumBins()));
    m_Responses.assign(uChannels, TCurve(size_t(m_Design.Length())));
    m_Bins.assign(uChannels, TCurve(size_t(m_Analyzer.GetNumBins())));
    UpdateCoeffAndCaches();
}

CMatchEQFX::~CMatchEQFX() = default;

long CMatchEQFX::DelayOf(EPhase ePhase) const
{
    auto& filter = const_cast<CFFTFilterInt&>(m_FFTFilter); // GetLatency isn't const
    // A linear-phase response is symmetrical about its middle, so it adds half its length to the
    // latency of the FFT filter: 1024 frames for a length of 2048. Minimal phase adds nothing to
    // that latency.
    return ePhase == kZeroLatency ? 0 : filter.GetLatency() + (ePhase == kLinear ? m_Design.Length() / 2 : 0);
}

void CMatchEQFX::Coefficients(long lParam, float fValue)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Set(EParam(lParam), fValue);
    Update();
}

void CMatchEQFX::SetChannelIsLFE(long lChannel, bool bLFE)
{
    if (lChannel < 0 || lChannel >= m_lNumInputs)
        return;
    m_abLFE[lChannel] = bLFE;
    UpdateCoeffAndCaches();
}

void CMatchEQFX::Suspend(bool bOn)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_bSuspended = bOn;
    Update();
}

void CMatchEQFX::UpdateCoeffAndCaches()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Update();
}

bool CMatchEQFX::UsesModification()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    return m_Settings.m_bModification && m_bHasModification;
}

bool CMatchEQFX::IsModificationOutdated()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    return m_bSpectrumLearned && !m_Settings.m_bModification;
}

bool CMatchEQFX::IsNonZero(float const* const* ppCurves, long lChannels, long lCount)
{
    float fSum = 0.0f;
    for (long c = 0; c < lChannels; ++c)
        fSum += Vec::SumSquares(ppCurves[c], Vec::TLen(lCount));
    // The limit applies to the sum over all channels and points: a single value of 0.2 gives 0.04
    // and counts, while a hundred values of 0.005 give 0.0025 and don't.
    return fSum >= 0.01f;
}

long CMatchEQFX::SetSpecData(long lSet, long lChannels, long lPoints, float const* pHz, float const* const* ppSpectra)
{
    if (lSet < 0 || lSet >= kNumSpectra)
        return 0;
    if (m_lFileSpectrum == lSet) { // the new spectrum replaces the file that is being read
        m_lFileSpectrum = -1;
        m_File.Stop();
        TellGraph(kProgressReference + lSet);
    }
    // The copy is made before the lock is taken, so the lock isn't held while memory for it is
    // allocated.
    auto pRecord = std::make_unique<CSpecData>(lChannels, lPoints, pHz, ppSpectra);
    CSpecData& record = *pRecord;
    // A point above Nyquist at 48 kHz
    if (record.m_lPoints > 0 && record.m_vHz.back() > 24000.0f && record.m_vHz.back() < 25000.0f)
        --record.m_lPoints;

    const std::lock_guard<std::mutex> lock(m_Mutex);
    const long n = m_Grid.Count(), lCommon = std::min(record.m_lPoints, n);
    // Without points, only a record without channels fits, and it sets the spectrum to zeros.
    // Otherwise lCommon is at least 1, which keeps the index lCommon - 1 below valid.
    bool bFits = record.m_lPoints > 0 || record.m_lChannels == 0;
    // Each shared point may be off by 1 %: a grid point at 1000 Hz accepts 990 to 1010 Hz. At 0 Hz
    // the tolerance is 0, so the first point must match exactly.
    for (long i = 0; i < lCommon; ++i)
        bFits &= std::abs(record.m_vHz[i] - m_Grid.Hz()[i]) <= 0.01f * m_Grid.Hz()[i];
    for (long c = 0; c < record.m_lChannels; ++c)
        bFits &= std::all_of(record.m_avSpectra[c].begin(), record.m_avSpectra[c].end(),
                             [](float f) { return std::isfinite(f); });
    if (bFits) {
        // Six channels handed to a stereo effect give both inputs the mean of all six, each with a
        // share of 1/6 and averaged in dB. Equal numbers map one to one, and a single channel goes
        // to every input.
        const bool bMean = record.m_lChannels > 1 && record.m_lChannels != m_lNumInputs;
        for (long c = 0; c < m_lNumInputs; ++c) {
            TCurve& to = m_aSpectra[lSet][c];
            std::fill(to.begin(), to.end(), 0.0f);
            for (long k = 0; k < record.m_lChannels; ++k) {
                if (!bMean && k != (record.m_lChannels > 1 ? c : 0))
                    continue;
                const float fShare = bMean ? 1.0f / float(record.m_lChannels) : 1.0f;
                for (long i = 0; i < n; ++i) // the last point is repeated up to the grid's end
                    to[i] +=
                        fShare * std::clamp(record.m_avSpectra[k][std::min(i, lCommon - 1)], -kMostLevel, kMostLevel);
            }
        }
        Accept(lSet);
    }
    // The record keeps the values as they were handed in, not clamped or averaged, even if they
    // didn't fit. With the changed flag cleared, GetSpecData gives them back like that.
    m_apRecords[lSet] = std::move(pRecord);
    m_abChanged[lSet] = false;
    return n;
}

long CMatchEQFX::SetSpecData(long lSet, CSpecData const& data)
{
    float const* apSpectra[kMaxChannels];
    // Pointers are set for all 16 channels, but those from m_lChannels on aren't read.
    std::transform(std::begin(data.m_avSpectra), std::end(data.m_avSpectra), apSpectra,
                   [](TCurve const& v) { return v.data(); });
    return SetSpecData(lSet, data.m_lChannels, data.m_lPoints, data.m_vHz.data(), apSpectra);
}

std::unique_ptr<CMatchEQFX::CSpecData> CMatchEQFX::GetSpecData(long lSet, bool bRefresh)
{
    if (lSet < 0 || lSet >= kNumSpectra)
        return nullptr;
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // A new record is made from the working curves only if they have changed or the caller
    // insists; otherwise the spectrum goes out as it came in. The caller gets a copy, as the
    // record stays here for the next call.
    if (m_abChanged[lSet] || bRefresh) {
        std::vector<float const*> vpSpectra;
        for (TCurve const& curve : m_aSpectra[lSet])
            vpSpectra.push_back(curve.data());
        m_apRecords[lSet] = std::make_unique<CSpecData>(m_lNumInputs, m_Grid.Count(), m_Grid.Hz(), vpSpectra.data());
        m_abChanged[lSet] = false;
    }
    return m_apRecords[lSet] ? std::make_unique<CSpecData>(*m_apRecords[lSet]) : nullptr;
}

long CMatchEQFX::GetGraphData(long lGraph, long lChannel, float* pOut, long lCapacity)
{
    if (lGraph < 0 || lGraph >= kNumGraphs || lCapacity < 1)
        return 0;
    // Cleared before the data is fetched, so a change that arrives meanwhile marks the graph again
    // instead of being lost.
    m_abGraphChanged[lGraph] = false;
    if (lGraph == kProgressReference || lGraph == kProgressCurrent) {
        *pOut = m_lFileSpectrum == lGraph - kProgressReference ? m_File.Progress() : -1.0f;
        return 1;
    }
    const bool bOne = lChannel >= 0 && lChannel < m_lNumInputs;
    const long lLearnt = lGraph - kGraphReference, n = std::min(GetNumGraphPoints(), lCapacity);
    // The check for the two sets matters: kGraphLive gives lLearnt = -1, which equals m_lLearning
    // while nothing is learnt. A spectrum that is being learnt is drawn from the analyzer, since
    // its average is still growing there.
    const bool bLearns = (lLearnt == kReference || lLearnt == kCurrent) && m_lLearning == lLearnt;
    if (lGraph == kGraphLive || bLearns)
        return m_Analyzer.GetGraphData(bLearns, bOne ? lChannel : -1, pOut, lCapacity);

    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (lGraph == kGraphBell) {
        std::copy_n(&m_Bell[1], n, pOut);
        if (m_Settings.m_fBellQ == 0.0f) // no bell to draw
            std::fill_n(pOut, n, 0.0f);
        return n;
    }
    TCurves const& curves = lGraph == kGraphReference ? m_aSpectra[kReference]
                            : lGraph == kGraphCurrent ? m_aSpectra[kCurrent]
                                                      : m_Filters;
    // Starts far below real levels so that the first channel taken always wins the maximum. LFE
    // channels that bypass the filter are left out of the joint kGraphFilter curve, but not of
    // kGraphFilterAll or when asked for singly.
    std::fill_n(pOut, n, kNothing);
    for (long c = 0; c < m_lNumInputs; ++c)
        if (bOne ? c == lChannel : !(lGraph == kGraphFilter && m_bBypassLFE && m_abLFE[c]))
            Vec::Max(pOut, &curves[c][1], pOut, Vec::TLen(n));
    return n;
}

float CMatchEQFX::GraphRelXToFreq(float fX) const
{
    const long n = GetNumGraphPoints();
    // With 300 graph points, 0.5 gives point 150, which is entry 151 of the grid; 1.0 would give
    // 300 and is held at 299, the last point.
    return m_Grid.Hz()[1 + std::clamp(long(float(n) * fX), 0L, n - 1)];
}

float CMatchEQFX::GraphFreqToRelX(float fHz) const
{
    const long n = GetNumGraphPoints();
    // Finds the last graph point at or below fHz, the reverse of GraphRelXToFreq: with 300 points,
    // the frequency of grid entry 151 gives lAbove = 151 and so 150 / 300 = 0.5. Frequencies below
    // the first point give 0.
    const long lAbove = std::upper_bound(m_Grid.Hz() + 1, m_Grid.Hz() + 1 + n, fHz) - (m_Grid.Hz() + 1);
    return float(std::max(lAbove - 1, 0L)) / float(n);
}

bool CMatchEQFX::GenerateSpectrumFromAudioFile(long lSet, CFileRef const* pFile, bool bDeleteWhenDone)
{
    if (!pFile || (lSet != kReference && lSet != kCurrent) || !m_File.Start(*pFile, kResolution, bDeleteWhenDone))
        return false;
    // Set only after Start has succeeded: a request refused because another file is being read
    // must not redirect that file's result.
    m_lFileSpectrum = lSet;
    return true;
}

bool CMatchEQFX::DoIdleTasks()
{
    if (!m_File.IsBusy())
        return false;
    TellGraph(kProgressReference + m_lFileSpectrum);
    CFileSpectrum::TResult result;
    if (!m_File.Idle(result))
        return false;
    // Set to -1 before SetSpecData runs, which would otherwise take this spectrum for one that
    // replaces a file still being read.
    const long lSet = std::exchange(m_lFileSpectrum, -1);
    if (result.m_vChannels.empty())
        return true;
    // The undo step is triggered before the spectrum is replaced, and not at all for a file that
    // failed or was cancelled.
    if (m_pHost)
        m_pHost->TriggerFullSettingUndoStep();
    std::vector<float const*> vpSpectra;
    for (std::vector<float>& vBins : result.m_vChannels) {
        TCurve points(size_t(m_Grid.Count()));
        CMatchEQGrid::FromBins(vBins.data(), result.m_lOrder, result.m_fFs, m_Grid.Hz(), points.data(), m_Grid.Count());
        // The points move into the result, which keeps them alive until SetSpecData has copied
        // them; the pointer is therefore taken after the move.
        vBins = std::move(points);
        vpSpectra.push_back(vBins.data());
    }
    SetSpecData(lSet, long(vpSpectra.size()), m_Grid.Count(), m_Grid.Hz(), vpSpectra.data());
    UpdateCoeffAndCaches();
    return true;
}

void CMatchEQFX::Reset()
{
    if (m_lLearning < 0)
        m_Analyzer.Reset();
    else
        m_Analyzer.Interrupt(); // a song is learnt through stops and jumps
    m_FFTFilter.Reset();
    m_FIRFilter.Reset();
    // Goes straight to the filter for the current phase and ends a running take-over, so there is
    // no fade from sound before the reset.
    m_lFilter = m_lPhase == kZeroLatency;
    m_NewFilter.Stop();
}

// The reference is learnt from the side chain, if there is one
void CMatchEQFX::Analyze(float** ppInputs, float** ppOutputs, long lFrames, long lLearning)
{
    for (long c = 0; c < m_lNumInputs; ++c) {
        float* pSource = ppOutputs ? ppOutputs[c] : ppInputs[c];
        // The key inputs follow the main ones. A channel without its own key input uses the first
        // key input, and if that is missing too, the main signal. LFE channels are taken out only
        // of the live display, not of what is learnt.
        if (lLearning == kReference && m_lNumKeys > 0) {
            float* const pFirst = ppInputs[m_lNumInputs];
            float* const pOwn = ppInputs[m_lNumInputs + c];
            pSource = pOwn ? pOwn : pFirst ? pFirst : pSource;
        } else if (lLearning < 0 && m_bBypassLFE && m_abLFE[c]) {
            pSource = nullptr;
        }
        m_Analyzer.SetInput(c, pSource);
    }
    m_Analyzer.Process();
    if (!m_Analyzer.HasAnalysed())
        return;
    if (lLearning >= 0) {
        m_bHasLearnt = true;
        TellGraph(kGraphReference + lLearning);
    }
    TellGraph(kGraphLive);
}

// If the phase changes between the filters with and without latency, the new one takes over once it has processed
// enough of the sound
void CMatchEQFX::Filter(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lWanted = m_lPhase == kZeroLatency;
    CGen* const apFilters[] = { &m_FFTFilter, &m_FIRFilter };
    // lWanted is also the index into apFilters. A phase change during a take-over waits until that
    // has ended, because only two filters exist and both are in use.
    if (lWanted != m_lFilter && !m_NewFilter.Runs()) {
        m_lFilter = lWanted;
        // The wait is the latency plus the response length of the FFT filter, so the filter that
        // was just reset has filled up with sound before it is heard.
        m_NewFilter.Begin(m_lRegionGate);
        apFilters[lWanted]->Reset();
    }
    const auto Run = [&](long lFilter, auto&& output) {
        for (long c = 0; c < m_lNumInputs; ++c) {
            apFilters[lFilter]->SetInput(c, pInfo->m_ppInputs[c]);
            apFilters[lFilter]->SetOutput(c, output(c));
        }
        apFilters[lFilter]->Process();
    };
    const auto Old = [&](long c) { return &m_vOld[c * kMaxFrames]; };
    const TRamp share = m_NewFilter.Next(lFrames);
    // The old filter runs only until the new one has taken over fully; after that, a block costs
    // one filter.
    if (!share.Is(1.0f)) // first, because outputs may share buffers with inputs
        Run(1 - m_lFilter, Old);
    Run(m_lFilter, [&](long c) { return pInfo->m_ppOutputs[c]; });
    for (long c = 0; c < m_lNumInputs; ++c)
        share.Mix(Old(c), pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
}

long CMatchEQFX::OnProcess(TProcessInfo* pInfo)
{
    // Read once, so that the whole block uses the same value even if another thread changes it
    // meanwhile.
    const long lFrames = pInfo->m_lFrames, lLearning = m_lLearning;
    m_ProcData.BeginBlock(lFrames, m_lPosition);
    const bool bWasAnalyzing = std::exchange(m_bAnalyzes, m_bAnalyzer || lLearning >= 0);
    // Learning takes the sound before the filter whatever the analyzer's setting; otherwise the
    // filter would shape the very spectrum it is made from.
    const bool bBehind = lLearning < 0 && m_bAnalyzerBehind;
    // Starts afresh after a pause, so that old sound doesn't mix with the new.
    if (m_bAnalyzes && !bWasAnalyzing)
        m_Analyzer.Reset();
    // Must come before Filter, which may overwrite the inputs when buffers are shared.
    if (m_bAnalyzes && !bBehind)
        Analyze(pInfo->m_ppInputs, nullptr, lFrames, lLearning);
    Filter(pInfo);
    if (m_bAnalyzes && bBehind)
        Analyze(pInfo->m_ppInputs, pInfo->m_ppOutputs, lFrames, lLearning);
    return 0;
}
}
