/*
 * Runs the transient detectors over sound that arrives in pieces and turns their reports into a
 * list of events and a tempo. Process has each worker watch its own range of bands, on several
 * threads for long input, then merges the reports by time, passes them to the first worker's
 * detector for the beat, and bundles what is old enough. FinalProcess flushes the detectors and
 * bundles everything anew, so its list replaces the provisional one. A consumed count of 0 marks
 * the start of a sound and makes Process clear the state of the last one.
 */
#include "analysis/transients/TransientService.h"
#include "platform/Denormals.h"
#include "platform/Progress.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <thread>

inline namespace vxdsp {

static bool IsEarlier(const CTransient& a, const CTransient& b) { return a.m_llPosition < b.m_llPosition; }

// The time lock is rounded down to a multiple of four, 882 frames at 22050 Hz becoming 880; Init
// replaces it and the hold time with the detector's own values. NumDetectors reads m_lBands, so
// that member has to stay declared before the vectors sized by it. expm1 keeps the digits that 1 -
// exp would lose for so small an exponent.
VXDSPTransientService::VXDSPTransientService(float fFs, long lBands, float fHoldSeconds, float fHighHz, bool bNormalise,
                                             bool bBorders)
    : m_fFs(fFs), m_fHoldSeconds(fHoldSeconds), m_fHighHz(fHighHz), m_lBands(lBands), m_bNormalise(bNormalise),
      m_bBorders(bBorders), m_lTimeLock(long(fFs * 0.04f) & ~3L), m_lHold(long(fFs * fHoldSeconds)),
      m_vBandLists(size_t(NumDetectors())), m_vLatest(size_t(NumDetectors())),
      m_fEnvelopeRelease(-std::expm1(-2300.0f / (fFs * 100.0f))), m_lHintPrefix(long(fFs * 0.01f)),
      m_lHintHalfWindow(long(fFs * 0.02f))
{
    m_List.m_iMaterial = CTransients::kUnknown;
}

VXDSPTransientService::~VXDSPTransientService() = default;

void VXDSPTransientService::Init()
{
    // The pointer doubles as the mark that the workers exist, so every entry point can call Init
    // cheaply.
    if (m_pTempo)
        return;
    const long lWorkers = std::max(NumDetectors() / CTransientLanes::kLanes, 1L);
    for (long l = 0; l < lWorkers; ++l) {
        auto pWorker = std::make_unique<TWorker>(m_fFs, m_lBands, m_fHoldSeconds);
        pWorker->m_lFirst = l * CTransientLanes::kLanes;
        // Ranges include their last band, and the last worker takes the remainder: 16 bands make
        // 17 detectors and two workers, with 0 to 7 and 8 to 16.
        pWorker->m_lLast = l + 1 < lWorkers ? pWorker->m_lFirst + CTransientLanes::kLanes - 1 : m_lBands;
        m_vWorkers.push_back(std::move(pWorker));
        // The worker must be in the vector by now, as it is looked up by its index.
        SetBPMDefaultParams(int(l));
        m_vWorkers.back()->m_pDetector->SetBandRange(m_vWorkers.back()->m_lFirst, m_vWorkers.back()->m_lLast);
    }
    m_pTempo = m_vWorkers.front()->m_pDetector.get();
    m_lTimeLock = m_pTempo->TimeLock();
    m_lHold = m_pTempo->Hold();
    Reset();
}

void VXDSPTransientService::Reset()
{
    m_llConsumed = 0;
    m_uHint = 0;
    m_vHintHistory.clear();
    m_List.clear();
    m_List.m_iFromFile = 0;
}

void VXDSPTransientService::SetList(CTransients& list)
{
    CTransients own = list; // list may be m_List
    // Has to come before the list is stored, because a first Init ends with a Reset that empties
    // m_List.
    Init();
    Reset(); // the next sound is another one
    m_List = std::move(own);
    unsigned uBins = kMaxBins;
    CreateHistogram(m_List, uBins, m_fHistogramThreshold, 0.05f);
}

CTransients& VXDSPTransientService::GetNewTrs(bool bEmptyList)
{
    // The caller's reference stays untouched while Process fills m_New again, but only until the
    // next call of this method.
    m_HandedOut = std::move(m_New);
    m_New.clear();
    if (bEmptyList)
        m_List.clear();
    return m_HandedOut;
}

float VXDSPTransientService::GetMostConfidentBPM(float& fConfidence) const
{
    if (!m_pTempo)
        return 0.0f;
    fConfidence = 0.001f * float(m_pTempo->GetBestConfidence());
    return m_pTempo->GetBestBPM();
}

long VXDSPTransientService::Alive()
{
    Init();
    return m_pTempo->GetTapAlive();
}

// ---- Analysis

long long VXDSPTransientService::Process(float const* pIn, long long llFrames, void** ppProgress)
{
    if (IsCancelled())
        return m_llConsumed;
    Init();
    // Must come before m_llSkipTo is set below, which StartAnalysis puts back to 0.
    if (m_llConsumed == 0)
        StartAnalysis();
    if (!pIn)
        m_llSkipTo = m_llConsumed + llFrames;
    else if (llFrames > 0)
        Analyse(pIn, llFrames,
                ppProgress ? *reinterpret_cast<unsigned long const*>(ppProgress) : kVXProgressIndicatorEmptyID);
    return m_llConsumed += llFrames;
}

void VXDSPTransientService::ProcessAll(float const* pIn, long long llFrames)
{
    static constexpr long long kPiece = 4096;
    m_llConsumed = 0;
    for (long long ll = 0; ll < llFrames; ll += kPiece)
        Process(pIn + ll, std::min(kPiece, llFrames - ll), nullptr);
    FinalProcess();
}

void VXDSPTransientService::StartAnalysis()
{
    for (CTransients* pList : { &m_List, &m_New, &m_Taps, &m_Collected })
        pList->clear();
    for (CTransients& list : m_vBandLists)
        list.clear();
    // No frame has position -1, so these differ from a transient at the very start of the sound.
    std::fill(m_vLatest.begin(), m_vLatest.end(), CTransient{ .m_llPosition = -1 });
    m_List.m_iMaterial = CTransients::kUnknown;
    // These are indices into m_Collected and are only valid together with its contents.
    m_uBundleStart = m_uBundleNext = 0;
    m_llSkipTo = 0;
    for (auto& pWorker : m_vWorkers)
        pWorker->m_pDetector->ResetHistory();
}

// Every worker always has the same bands, so that threads change nothing but the time it takes
void VXDSPTransientService::Analyse(float const* pIn, long long llFrames, unsigned long uProgress)
{
    static constexpr float kThreadedSeconds = 60.0f;
    static constexpr long long kPiece = 64 * kMaxFrames;
    std::atomic<bool> bStop{ false };
    const auto Run = [&](size_t uFirst, size_t uEnd) {
        // Made inside Run so that each thread has its own, as floating-point modes belong to a
        // thread.
        const CFlushDenormals flush;
        for (long long ll = 0; ll < llFrames && !bStop; ll += kPiece) {
            const long long llPiece = std::min(kPiece, llFrames - ll);
            for (size_t u = uFirst; u < uEnd; ++u)
                Watch(*m_vWorkers[u], pIn + ll, llPiece, m_llConsumed + ll);
            // Only the run with the first worker reports, which is on the calling thread. An
            // answer of 1 stops all runs before their next piece.
            if (uFirst == 0 && VXSetProgressIndicatorValue(
                                   uProgress, m_Progress.At(float(ll + llPiece) / float(llFrames)), 0.01f) == 1)
                bStop = true;
        }
    };
    if (llFrames > (long long)(kThreadedSeconds * m_fFs)) {
        std::vector<std::thread> vThreads;
        for (size_t u = 1; u < m_vWorkers.size(); ++u)
            vThreads.emplace_back([&, u] {
                BeginThread("Transient");
                Run(u, u + 1);
            });
        // The calling thread does the first worker's share. The others use locals of this method
        // by reference and fill their m_vFound, so they must be joined before anything below.
        Run(0, 1);
        for (std::thread& thread : vThreads)
            thread.join();
    } else
        Run(0, m_vWorkers.size());
    // Later calls of Process are refused, but what was found up to here is still gathered and
    // bundled.
    if (bStop)
        CancelProcess();

    const std::vector<TFound> vFound = GatherFound();
    FollowBeat(vFound, m_llConsumed + llFrames);
    Collect(vFound);
    // Holds back the newest second plus the hold time, since reports come later than the
    // transients themselves: at 48000 Hz with a hold of 96000 frames, bundles must start 144000
    // frames before the end. A negative limit bundles nothing.
    BundleNew(m_llConsumed + llFrames - (long long)(m_fFs + float(m_lHold)));
}

void VXDSPTransientService::Watch(TWorker& worker, float const* pIn, long long llFrames, long long llPosition)
{
    for (long long ll = 0; ll < llFrames; ll += kMaxFrames) {
        const long lBlock = long(std::min<long long>(kMaxFrames, llFrames - ll));
        worker.m_Context.BeginBlock(lBlock, llPosition + ll);
        worker.m_pDetector->SetInput(0, const_cast<float*>(pIn + ll)); // it only reads
        // Reports are taken after every step, so their time is exact to a step and not just to the
        // block.
        for (long lDone = 0; lDone < lBlock;) {
            lDone += worker.m_pDetector->ProcessStep(lDone);
            TakeFound(worker, llPosition + ll + lDone);
        }
    }
}

void VXDSPTransientService::TakeFound(TWorker& worker, long long llTime)
{
    for (long l = worker.m_lFirst; l <= worker.m_lLast; ++l)
        if (worker.m_pDetector->GetTransient(l, false)->IsFound())
            worker.m_vFound.push_back({ llTime, l, *worker.m_pDetector->GetTransient(l, true) });
}

std::vector<VXDSPTransientService::TFound> VXDSPTransientService::GatherFound()
{
    std::vector<TFound> vFound;
    for (auto& pWorker : m_vWorkers) {
        vFound.insert(vFound.end(), pWorker->m_vFound.begin(), pWorker->m_vFound.end());
        pWorker->m_vFound.clear();
    }
    // Reports of the same time keep the order of the workers and so of the bands, whether or not
    // threads were used.
    std::stable_sort(vFound.begin(), vFound.end(),
                     [](const TFound& a, const TFound& b) { return a.m_llTime < b.m_llTime; });
    return vFound;
}

// Tells the tempo detector of the transients found, as if it had listened itself
void VXDSPTransientService::FollowBeat(std::vector<TFound> const& vFound, long long llEnd)
{
    // Process advances m_llConsumed only after the analysis, so this is still the start of the new
    // frames.
    long long llTime = m_llConsumed;
    const auto Follow = [&](long long llNow) {
        m_pTempo->FollowBeat(m_vLatest.data(), long(llNow - llTime), true);
        llTime = llNow;
    };
    for (size_t i = 0; i < vFound.size(); ++i) {
        m_vLatest[vFound[i].m_lDetector] = vFound[i].m_Transient;
        // Reports of the same time are entered together before the beat moves on. Times 256, 256
        // and 512 with an end at 1024 advance it by 256, 256 and 512 frames when starting from 0.
        if (i + 1 == vFound.size() || vFound[i + 1].m_llTime != vFound[i].m_llTime)
            Follow(vFound[i].m_llTime);
    }
    Follow(llEnd);
}

void VXDSPTransientService::Collect(std::vector<TFound> const& vFound)
{
    const long lOld = long(m_Collected.size());
    for (const TFound& found : vFound) {
        m_vBandLists[found.m_lDetector].push_back(found.m_Transient);
        m_Collected.push_back(found.m_Transient);
    }
    // Without new records, middle would be the end and must not be dereferenced below.
    if (vFound.empty())
        return;
    // Only the last of the old ones can be later than a new one
    const auto middle = m_Collected.begin() + lOld;
    std::stable_sort(middle, m_Collected.end(), IsEarlier);
    // Old records up to the earliest new position stay where they are, which keeps the merge short
    // and the indices of finished bundles valid.
    std::inplace_merge(std::upper_bound(m_Collected.begin(), middle, *middle, IsEarlier), middle, m_Collected.end(),
                       IsEarlier);
}

// Bundles transients before llLimit, to which no neighbours can be added any more
void VXDSPTransientService::BundleNew(long long llLimit)
{
    static constexpr size_t kAverage = 10;
    CTransient bundle;
    while (m_uBundleStart < m_Collected.size() && m_Collected[m_uBundleStart].m_llPosition < llLimit &&
           NextBundle(m_Collected, bundle, m_uBundleStart, m_uBundleNext, m_lTimeLock)) {
        // Dropped from the results only; NextBundle has already moved the indices on.
        if (bundle.m_llPosition < m_llSkipTo)
            continue;
        m_List.push_back(bundle);
        m_New.push_back(bundle);
        const size_t uCount = std::min(kAverage, m_List.size());
        float fSum = 0.0f;
        for (size_t i = m_List.size() - uCount; i < m_List.size(); ++i)
            fSum += m_List[i].m_fStrength;
        m_LastBundle = bundle;
        m_LastBundle.m_fVisibility = fSum / float(uCount);
    }
}

void VXDSPTransientService::FinalProcess()
{
    if (!m_pTempo)
        return;
    for (auto& pWorker : m_vWorkers) {
        // The detectors may still hold something back at the end of the sound, so they are asked
        // once more after Finalize.
        pWorker->m_pDetector->Finalize();
        TakeFound(*pWorker, m_llConsumed);
    }
    const std::vector<TFound> vFound = GatherFound();
    FollowBeat(vFound, m_llConsumed);
    Collect(vFound);
    if (!m_Collected.empty()) {
        m_Collected.erase(m_Collected.begin(), std::find_if(m_Collected.begin(), m_Collected.end(),
                                                            [&](auto& t) { return t.m_llPosition >= m_llSkipTo; }));
        // BundleNew left out the newest transients and did not limit lengths, so the whole list is
        // made again from all that was collected.
        m_List = BundleList(m_Collected, unsigned(m_lTimeLock));
    }
    if (m_bNormalise) {
        NormalizeWeights(m_List, 1e-6f, 1.0f); // BundleList doesn't normalise a single transient
        NormalizeAmplitudes(m_List, 1.0f / 127.0f, 1.0f);
    } else
        m_fNormalisation = 1.0f;
    // Comes after normalising, because NormalizeWeights overwrites the visibility of the records
    // it scales.
    SetDefaultVisibility(m_List);
    m_fBPM = m_pTempo->GetBestBPM();
    CompileMaterialType();
}

void VXDSPTransientService::TapTempoAnalysis(long long llPosition, float const* pIn, long long llFrames)
{
    Init();
    m_Taps.clear();
    // Context and detector are the ones that Process uses, so a tap analysis in the middle of a
    // sound disturbs it.
    CProcData& context = m_vWorkers.front()->m_Context;
    for (long long ll = 0; ll < llFrames;) {
        const long lBlock = long(std::min<long long>(kMaxFrames, llFrames - ll));
        context.BeginBlock(lBlock, llPosition + ll);
        m_pTempo->SetInput(0, const_cast<float*>(pIn + ll));
        ll += lBlock;
        const float fBPM = m_pTempo->DetectTapTempo();
        // Only a change is recorded, at the end of its block: answers of 120, 120, 0, 120 and 125
        // give two entries, 120 and 125.
        if (fBPM > 0.0f && (m_Taps.empty() || m_Taps.back().m_fStrength != fBPM))
            m_Taps.push_back({ .m_llPosition = llPosition + ll, .m_fStrength = fBPM });
    }
}

// Takes effect at the next call of Process; a running analysis looks only at its own bStop.
void VXDSPTransientService::CancelProcess() { ++m_iCancelled; }
bool VXDSPTransientService::IsCancelled() const { return m_iCancelled > 0; }
CTransients VXDSPTransientService::TapTempoList() const { return m_Taps; }
CTransients VXDSPTransientService::GetList() const { return m_List; }
CTransients* VXDSPTransientService::GetListPointer() { return &m_List; }
std::vector<CTransients>& VXDSPTransientService::GetLists() { return m_vBandLists; }
float VXDSPTransientService::FrequencyLow() const { return 100.0f; }
float VXDSPTransientService::FrequencyHigh() const { return m_fHighHz; }
float VXDSPTransientService::GetBPM() const { return m_fBPM; }
float VXDSPTransientService::GetRhythmness() const { return m_pTempo ? m_pTempo->GetRhythmness() : 0.0f; }
float VXDSPTransientService::MaxSliceFrames() const { return m_pTempo ? float(m_pTempo->SliceSearchLimit()) : 0.0f; }
CTransient* VXDSPTransientService::AverageEnergy() { return &m_LastBundle; }
float VXDSPTransientService::TransientNormalisationFactor() const { return m_fNormalisation; }
void VXDSPTransientService::SetTimeScale(double d) { m_dTimeScale = d; }

// Init calls this before it reads the time lock and hold time from the detector; later calls don't
// refresh those two members. An index without a worker is ignored.
void VXDSPTransientService::SetBPMDefaultParams(int iWorker)
{
    if (iWorker < 0 || size_t(iWorker) >= m_vWorkers.size())
        return;
    CBPMDetector& detector = *m_vWorkers[size_t(iWorker)]->m_pDetector;
    detector.SetThresholddB(0.15f, 0.15f);
    detector.SetFrequencyRange(FrequencyLow(), m_fHighHz);
    detector.SetAttackTimeLimit(65.0f, 32.5f);
    detector.SetTimeLock(150.0f, 50.0f, 1.0f);
    detector.AllowHistory(8.0f);
}
}
