/*
 * Finds the starts of transients in a stream that comes in blocks of any length. Process cuts a
 * block into pieces that end with a step at the latest; Watch feeds them to the groups of lanes,
 * and Judge measures the rises found there. With a hold time a transient waits in m_Held until it
 * has ended or lasted long enough, or Finalize is called; otherwise it goes straight to m_Result,
 * where GetTransient finds it. A ring of recent magnitudes serves the search for a place to cut.
 */
#include "analysis/transients/TransientDetect.h"
#include "dsp/FiniteSound.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <bit>
#include <complex>

inline namespace vxdsp {

static constexpr long kStep = CTransientLanes::kStep;
static constexpr long kLanes = CTransientLanes::kLanes;

CTransientDetect::CTransientDetect(CProcData& procData, long lBands, bool bWhole, float fHoldSeconds, bool bRefine,
                                   bool bNeighbours)
    : CGen(procData), m_lBands(lBands), m_lLast(lBands + bWhole - 1), m_lNextLast(m_lLast), m_bRefine(bRefine),
      m_bNeighbours(bNeighbours), m_lHold(long(procData.m_fFs * fHoldSeconds)),
      m_lSliceLimit(long(procData.m_fFs * 0.02f)), m_lAttackCap(long(procData.m_fFs * 0.1f)),
      m_vLanes(size_t((lBands + bWhole + kLanes - 1) / kLanes)), m_vDetectors(size_t(lBands + bWhole))
{
    m_Results.reserve(m_vDetectors.size());
    if (m_bRefine) {
        // A whole number of steps, about half a second: a piece doesn't run over the end of the
        // ring, as pieces stop where steps do.
        m_vStepPeaks.resize(size_t(0.5f * procData.m_fFs) / size_t(kStep) + 1);
        m_vMagnitudes.resize(m_vStepPeaks.size() * size_t(kStep));
    }
    SetFrequencyRange(m_fLowest, m_fHighest);
    // The attack limits come first, because SetTimeLock derives stand and history from them.
    SetAttackTimeLimit(20.0f, 10.0f);
    SetTimeLock(100.0f, 0.0f, 1.0f);
}

CTransientDetect::~CTransientDetect() = default;

void CTransientDetect::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel == 0)
        m_pInput = pBuffer;
}

void CTransientDetect::Clear(CTransient& transient)
{
    // PlaceBand has put the band's frequency here, and it has to outlast the transient.
    const float fFrequency = transient.m_fFrequency;
    transient = { .m_fStrength = 0.0f, .m_fVisibility = 0.0f, .m_fFrequency = fFrequency };
}

void CTransientDetect::Reset()
{
    for (CTransientLanes& lanes : m_vLanes)
        lanes.Reset();
    for (TDetector& detector : m_vDetectors) {
        detector.m_bMasked = false;
        Clear(detector.m_Held);
        Clear(detector.m_Result);
    }
    m_fWholeLevel = 0.0f;
    m_lStepDone = 0;
    m_uWrite = 0;
    std::fill(m_vMagnitudes.begin(), m_vMagnitudes.end(), 0.0f);
    std::fill(m_vStepPeaks.begin(), m_vStepPeaks.end(), 0.0f);
}

// ---- Settings

float CTransientDetect::Spread(float fRatio, long l) const
{
    // With 4 bands, no whole sound and fRatio 16 the factors are 16, 8, 4 and 2.
    return IsWhole(l) ? fRatio : std::pow(fRatio, float(m_lBands - l) / float(NumDetectors()));
}

// Three sections: a Butterworth low pass of third order turned into a band pass
void CTransientDetect::PlaceBand(long lBand, float fHz)
{
    const double dOmega = M_PI * std::min(double(fHz) / double(m_pProcData.m_fFs), 0.49);
    const double dWidth = 2.0 * std::sqrt(double(m_fBandwidth)) * std::tan(dOmega) / dOmega;
    TBiquadParams params;
    params.m_lType = eBQBandPass2;
    params.m_dFreq = dOmega / M_PI;
    const auto Section = [&](double ai, double bi, double dGain) {
        params.m_Proto = { ai, bi };
        params.m_dGain = dGain;
        return DesignBiquad(params);
    };
    // Each of the prototype's complex poles gives one pair with its mirror image, above or below the centre
    const std::complex<double> pole = 0.25 * dWidth * std::complex<double>(-1.0, std::sqrt(3.0));
    // Solves z * z - 2 * pole * z + 1 = 0, which the step from low pass to band pass makes of a
    // pole; the two roots multiply to 1.
    const std::complex<double> root = std::sqrt(pole * pole - 1.0);
    const auto Pair = [&](std::complex<double> z, double dGain) {
        const double bi = 1.0 / std::norm(z);
        return Section(-2.0 * z.real() * bi, bi, dGain);
    };
    const TCoreCoeffs aSections[] = { Section(dWidth, 1.0, dWidth), Pair(pole + root, dWidth * dWidth),
                                      Pair(pole - root, 1.0) };
    LanesOf(lBand).SetFilter(lBand % kLanes, aSections);
    TDetector& detector = m_vDetectors[lBand];
    detector.m_fFrequency = detector.m_Held.m_fFrequency = detector.m_Result.m_fFrequency = fHz;
}

void CTransientDetect::SetFrequencyRange(float fLow, float fHigh)
{
    if (m_lBands < 1)
        return;
    m_fLowest = fLow;
    m_fHighest = fHigh;
    // 250 to 4000 Hz in 5 bands gives a ratio of 2 and an m_fBandwidth of 0.71. The least ratio
    // keeps the width above 0 when both ends are equal.
    const float fRatio = std::max(1.01f, std::pow(fHigh / fLow, 1.0f / float(std::max(m_lBands - 1, 1L))));
    m_fBandwidth = std::sqrt(fRatio) - 1.0f / std::sqrt(fRatio);
    for (long l = 0; l < m_lBands; ++l)
        PlaceBand(l, fLow * std::pow(fRatio, float(l)));
}

void CTransientDetect::SetBandRange(long lFirst, long lLast)
{
    m_lNextFirst = std::max(lFirst, 0L);
    m_lNextLast = std::min(lLast, NumDetectors() - 1);
}

void CTransientDetect::SetBand(long lDetector)
{
    const bool bAll = lDetector >= NumDetectors();
    SetBandRange(bAll ? 0 : lDetector, bAll ? NumDetectors() - 1 : lDetector);
}

// Only the highest rise in the lock's window counts. The window includes its attack; for most of the rest no higher
// rise may follow.
void CTransientDetect::UpdateStand(long l)
{
    static constexpr long kReserve = 1024;
    TDetector& detector = m_vDetectors[l];
    const long lLeast = std::max(detector.m_lLock / 4, kStep);
    // At 44.1 kHz a lock of 8192 and an attack of 882 frames leave 6286 to stand; with the reserve
    // they fill the lock. A long attack can't press the stand below a quarter of the lock or one
    // step.
    detector.m_lStand = std::max(detector.m_lLock - detector.m_lAttack - kReserve, lLeast);
    LanesOf(l).SetStand(l % kLanes, detector.m_lStand);
}

// Rounds up to a power of two at 44.1 and 48 kHz and their doubles; at other rates the lock lasts as long as there
static long LockOf(float fFrames, float fFs)
{
    const float fOctave = std::exp2(std::round(std::log2(fFs / 46000.0f)));
    const float fRatio = std::clamp(fFs / fOctave, 44100.0f, 48000.0f) * fOctave / fFs;
    // At 32 kHz 100 ms are 3200 frames; fRatio is 0.75, which makes 2400, rounded up to 4096, and
    // 4096 / 0.75 gives 5461 frames. They last 171 ms, as 8192 frames do at 48 kHz.
    return long(float(std::bit_ceil(size_t(fFrames * fRatio))) / fRatio);
}

void CTransientDetect::SetTimeLock(float fMs, float fLastMs, float fReleaseFactor)
{
    static constexpr float kLeastMs = 30.0f;
    const float fLow = std::max(kLeastMs, fMs), fBase = fLastMs != 0.0f ? std::max(kLeastMs, fLastMs) : fLow;
    m_lTimeLock = long(fBase * m_pProcData.m_fFs / 1000.0f);
    long lHistory = 0;
    for (long l = 0; l < NumDetectors(); ++l) {
        const float fFactor = Spread(fLow / fBase, l);
        TDetector& detector = m_vDetectors[l];
        detector.m_lLock = LockOf(fFactor * float(m_lTimeLock), m_pProcData.m_fFs);
        // Replaces the release that SetEnvRelease has set, so a caller who wants that one sets it
        // afterwards.
        LanesOf(l).SetRelease(l % kLanes, SmoothingWeight(fBase * fReleaseFactor * fFactor, m_pProcData.m_fFs));
        UpdateStand(l);
        // The ring has to reach back from the moment of judgement over the stand to the foot of
        // the longest attack.
        lHistory = std::max({ lHistory, detector.m_lLock - kStep, detector.m_lStand + detector.m_lAttack + 1 });
    }
    for (CTransientLanes& lanes : m_vLanes)
        lanes.SetHistory(lHistory);
    Reset();
}

void CTransientDetect::SetAttackTimeLimit(float fMs, float fLastMs)
{
    const float fBase = fLastMs != 0.0f ? fLastMs : fMs;
    const float fFrames = std::trunc(fBase * m_pProcData.m_fFs / 1000.0f);
    for (long l = 0; l < NumDetectors(); ++l) {
        m_vDetectors[l].m_lAttack = std::min(m_lAttackCap, long(Spread(fMs / fBase, l) * fFrames));
        UpdateStand(l);
    }
}

void CTransientDetect::SetEnvRelease(float fMs)
{
    for (long l = 0; l < NumDetectors(); ++l) {
        const float fFactor = IsWhole(l) ? 1.0f : 2.0f - float(l) / float(NumDetectors());
        LanesOf(l).SetRelease(l % kLanes, SmoothingWeight(fFactor * fMs, m_pProcData.m_fFs));
    }
}

void CTransientDetect::SetLookAhead(float fMs)
{
    m_lLookAhead = long(std::max(0.0f, fMs) * (m_pProcData.m_fFs * 0.001f));
}

void CTransientDetect::SetThresholddB(float fWhole, float fBands)
{
    for (long l = 0; l < NumDetectors(); ++l)
        m_vDetectors[l].m_fThreshold = IsWhole(l) ? fWhole : fBands;
}

void CTransientDetect::SetTableParam(float fExponent)
{
    for (TDetector& detector : m_vDetectors)
        detector.m_fExponent = fExponent;
}

// ---- Results

void CTransientDetect::Finalize()
{
    for (long l = m_lFirst; l <= m_lLast; ++l)
        if (TDetector& detector = m_vDetectors[l]; detector.m_Held.IsFound()) {
            detector.m_Result = detector.m_Held;
            Clear(detector.m_Held); // reported once
        }
}

CTransient* CTransientDetect::GetTransient(long lDetector, bool bTake)
{
    TDetector& detector = m_vDetectors[lDetector];
    if (!bTake)
        return &detector.m_Result;
    // The copy keeps the pointer useful after the clearing, until the next transient is taken from
    // this detector.
    detector.m_Taken = detector.m_Result;
    Clear(detector.m_Result);
    return &detector.m_Taken;
}

CTransients* CTransientDetect::GetTransients(long lDetector, bool bTake)
{
    // The list belongs to this object and lasts until the next call. It is ordered by detector,
    // not by time.
    m_Results.clear();
    for (long l = 0; l < NumDetectors(); ++l)
        if (lDetector < 0 || l == lDetector)
            if (const CTransient* p = GetTransient(l, bTake); p->IsFound())
                m_Results.push_back(*p);
    return &m_Results;
}

// ---- Analysis

void CTransientDetect::Process()
{
    if (GetUsed())
        for (long lDone = 0; lDone < m_pProcData.m_lFrames;)
            lDone += ProcessStep(lDone);
}

long CTransientDetect::ProcessStep(long lFrom)
{
    const long lFrames = std::min(m_pProcData.m_lFrames - lFrom, kStep - m_lStepDone);
    float aIn[kStep];
    CopyFinite(In(m_pInput) + lFrom, aIn, lFrames);
    Watch(aIn, lFrames, m_pProcData.m_lPosition + lFrom);
    return lFrames;
}

// Analyses these frames, which reach at most to the end of a step
void CTransientDetect::Watch(const float* pIn, long lFrames, int64_t llPosition)
{
    // Comes before the lanes, because Judge searches this ring and takes m_llEnd for the position
    // behind its newest sample.
    if (m_bRefine)
        KeepMagnitudes(pIn, lFrames);
    m_llEnd = llPosition + lFrames;
    if (m_lStepDone == 0) { // each detector gets whole steps only
        m_lFirst = m_lNextFirst;
        m_lLast = m_lNextLast;
    }
    if (m_lStepDone == 0 && m_lHold > 0)
        for (long l = m_lFirst; l <= m_lLast; ++l)
            ReleaseHeld(l, llPosition);

    for (long lGroup = 0; lGroup < long(m_vLanes.size()); ++lGroup) {
        const long lFrom = lGroup * kLanes, lTo = std::min(lFrom + kLanes, NumDetectors());
        if (m_lLast < lFrom || m_lFirst >= lTo)
            continue;
        CTransientLanes& lanes = m_vLanes[lGroup];
        lanes.Feed(pIn, lFrames);
        // Heard counts from the start of the step, llPosition from the start of this piece: with 4
        // frames done before, llPosition 1000 and 10 heard, the rise is judged at 1005.
        while (lanes.FindRise())
            for (long l = lFrom; l < lTo; ++l)
                if (IsActive(l) && lanes.HasRisen(l - lFrom))
                    Judge(l, llPosition + lanes.Heard() - 1 - m_lStepDone);
        if (m_lStepDone + lFrames == kStep)
            lanes.EndStep();
    }
    if (m_lBands < NumDetectors()) {
        m_fWholeLevel = LanesOf(m_lBands).Slow(m_lBands % kLanes);
        m_fWholeHighest = LanesOf(m_lBands).Highest(m_lBands % kLanes);
    }
    m_lStepDone = (m_lStepDone + lFrames) % kStep;
}

// Reports a transient once its sound has gone or lasts too long
void CTransientDetect::ReleaseHeld(long l, int64_t llNow)
{
    TDetector& detector = m_vDetectors[l];
    CTransient& held = detector.m_Held;
    if (!held.IsFound())
        return;
    // A peak of 0.5 is gone below 0.035; for peaks under about 0.29 the floor of 0.02 decides.
    const bool bGone = LanesOf(l).Newest(l % kLanes) < std::max(0.07f * held.m_fPeak, 0.02f);
    if (bGone || long(held.m_uLength) >= m_lHold) {
        detector.m_Result = held;
        Clear(held);
        return;
    }
    // Counts to the end of the step that begins now, without the look-ahead. The clamp lets the
    // length only grow and stop at m_lHold, which makes the next call report it.
    const int64_t llLength = llNow + kStep - (held.m_llPosition - m_lLookAhead);
    held.m_uLength = uint32_t(std::clamp(llLength, int64_t(held.m_uLength), int64_t(m_lHold)));
}

// How many frames before the top a ring's lowest value lies, the latest of equal ones
static long FindFoot(const float* pRing, uint32_t uMask, uint32_t uTop, long lFrames)
{
    // With a mask of 7, the top at 2 and 5 frames the first is 6, so the stretch wraps and is
    // searched in two pieces, 0 to 2 and 6 to 7.
    const uint32_t uFirst = (uTop - uint32_t(lFrames - 1)) & uMask;
    const float fLowest = uFirst <= uTop ? Vec::MinValue(pRing + uFirst, Vec::TLen(lFrames))
                                         : std::min(Vec::MinValue(pRing, uTop + 1ul),
                                                    Vec::MinValue(pRing + uFirst, uMask + 1ul - uFirst));
    long lFoot = 0;
    while (lFoot < lFrames - 1 && pRing[(uTop - uint32_t(lFoot)) & uMask] > fLowest)
        ++lFoot;
    return lFoot;
}

// A rise has stood for its time: is it a transient, and where does that begin?
void CTransientDetect::Judge(long l, int64_t llNow)
{
    const long lLane = l % kLanes;
    CTransientLanes& lanes = LanesOf(l);
    TDetector& detector = m_vDetectors[l];
    const float fHighest = lanes.Highest(lLane), fStrong = std::pow(fHighest, detector.m_fExponent);
    if (fHighest <= lanes.Lowest(lLane) || fStrong <= detector.m_fThreshold)
        return;

    const float* pHistory = lanes.History(lLane);
    const uint32_t uMask = lanes.Mask(), uTop = lanes.RisenAt(lLane);
    const auto Back = [=](long lFrames) { return pHistory[(uTop - uint32_t(lFrames)) & uMask]; };
    const long lKept = long(uMask) - kStep - detector.m_lStand;
    // SetAttackTimeLimit doesn't enlarge the history, so the search is held to the frames that the
    // ring still has.
    const long lFoot = FindFoot(pHistory, uMask, uTop, std::clamp(detector.m_lAttack, 1L, std::max(lKept, 1L)));
    // With the exponent 0.4 a rise from 0.1 to 0.5 has the strength 0.76 - 0.40 = 0.36 and passes
    // a threshold of 0.2; one from 0.3 to 0.5 has 0.14 and fails.
    const float fLowest = Back(lFoot), fStrength = fStrong - std::pow(fLowest, detector.m_fExponent);
    // The first test above holds later rises against this height, even if this one proves too weak
    // below.
    lanes.SetLowest(lLane, fHighest);
    if (fStrength <= detector.m_fThreshold)
        return;

    // The steep part of the attack, counted back from its top
    long lStart = lFoot, lEnd = 0;
    // Take levels of 0.6, 0.4, 0.18, 0.12 and 0.1, back from the top: lStart ends at 3, the last
    // below a tenth of the range, and lEnd at 1, the last above a fifth. The transient is placed
    // at 0.4, with 2 samples before it to search for a cut.
    if (m_bRefine) {
        const float fRange = fHighest - fLowest;
        while (lStart > 0 && Back(lStart) < fLowest + 0.1f * fRange)
            --lStart;
        lStart = std::min(lStart + 1, lFoot);
        while (lEnd < lStart && Back(lEnd) > fHighest - 0.8f * fRange)
            ++lEnd;
        lEnd = std::max(lEnd - 1, 0L);
    }

    CTransient found;
    found.m_llPosition = std::max<int64_t>(0, llNow - detector.m_lStand - 1 - lEnd + m_lLookAhead - 1);
    found.m_fStrength = fStrength;
    found.m_fPeak = fHighest;
    found.m_fFrequency = detector.m_fFrequency;
    found.m_uLength = uint32_t(std::max<int64_t>(0, llNow - found.m_llPosition));
    // Goes into FindSliceOffset as the width of the search; the next line replaces it by the
    // result.
    found.m_iSliceOffset = int32_t(std::min<int64_t>(found.m_llPosition, lStart - lEnd));
    found.m_iSliceOffset = int32_t(FindSliceOffset(found));
    if (m_lHold > 0) {
        if (detector.m_Held.IsFound())
            detector.m_Result = detector.m_Held;
        detector.m_Held = found;
    } else
        detector.m_Result = found;
    // A peak of 0.3 is masked between 0.5 and 0.2, as half of it is below both. The lowest band
    // counts 0 for the neighbour it lacks, so it isn't masked.
    if (m_bNeighbours && !IsWhole(l)) {
        const auto HighestOf = [&](long k) {
            return k >= 0 && k < NumDetectors() ? LanesOf(k).Highest(k % kLanes) : 0.0f;
        };
        detector.m_bMasked = 0.5f * fHighest < std::min(HighestOf(l - 1), HighestOf(l + 1));
    }
}

// ---- Where to cut

void CTransientDetect::KeepMagnitudes(const float* pIn, long lFrames)
{
    float& fPeak = m_vStepPeaks[m_uWrite / size_t(kStep)];
    if (m_lStepDone == 0)
        fPeak = 0.0f;
    fPeak = std::max(fPeak, Vec::MaxMagnitude(pIn, Vec::TLen(lFrames)));
    Vec::Abs(pIn, m_vMagnitudes.data() + m_uWrite, Vec::TLen(lFrames));
    m_uWrite = (m_uWrite + size_t(lFrames)) % m_vMagnitudes.size();
}

long CTransientDetect::FindSliceOffset(CTransient& transient) const
{
    const int64_t llPosition = transient.m_llPosition;
    const long lRing = long(m_vMagnitudes.size()), lAge = long(m_llEnd - (llPosition - m_lLookAhead));
    const long lSearch = std::min<long>(transient.m_iSliceOffset, m_lSliceLimit);
    transient.m_iSliceOffset = int32_t(lSearch);
    // Nothing lies before position 0, and the stretch to search has to be in the ring still.
    // Without bRefine the ring is empty, and these tests return before anything is divided by
    // lRing.
    if (llPosition == 0 || lSearch <= 0 || lAge < 1 || lAge + m_lSliceLimit >= lRing)
        return 0;
    // Before(0) is the sample of the transient itself; twice lRing keeps the index from going
    // negative.
    const auto Before = [&](long lFrames) {
        return m_vMagnitudes[(long(m_uWrite) - lAge - lFrames + 2 * lRing) % lRing];
    };
    long lBest = lSearch;
    // Goes towards the transient and takes equal values, so of several quietest samples the one
    // nearest to it wins.
    for (long i = lSearch - 1; i >= 0; --i)
        if (Before(i) <= Before(lBest))
            lBest = i;
    // Still loud there: look further back, for silence if there is any
    const float fLoudest = Vec::MaxValue(m_vStepPeaks.data(), m_vStepPeaks.size());
    // With 0.8 as the loudest magnitude in the ring, the search goes on if the best is above
    // 0.008, and stops at 0.0008 or less.
    if (Before(lBest) > 0.01f * fLoudest)
        for (long i = lSearch + 1; i <= m_lSliceLimit; ++i)
            if (Before(i) < Before(lBest)) {
                lBest = i;
                if (Before(i) <= 0.001f * fLoudest)
                    break;
            }
    return std::min<int64_t>(lBest, llPosition);
}
}
