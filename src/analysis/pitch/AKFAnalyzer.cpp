/*
 * Finds the pitch of a frame as the lag at which the frame best resembles itself. Analysis()
 * either removes the mean, windows and correlates the frame in place and hands it to
 * DetectPeriodAKF() and Detect(), or, when there is a tracker, feeds it the new samples and reads
 * its last answer. Both ways leave a peak and a level behind. OnSetOrder() has to run first, since
 * Detect() divides by the window's own correlation.
 */
#include "analysis/pitch/AKFAnalyzer.h"
#include "analysis/pitch/NeuralPitchTracker.h"
#include <cmath>

inline namespace vxdsp {

CAKF_Analyzer::CAKF_Analyzer(CProcData& procData, int iChannels, akfMode eMode) : CCepstrumAnalyzer(procData, iChannels)
{
    SetOrder(12);
    if (eMode != kAutocorrelation)
        m_pTracker = INeuralPitchTracker::Create(procData, iChannels, INeuralPitchTracker::kRefineAKF);
}
CAKF_Analyzer::~CAKF_Analyzer() = default;

void CAKF_Analyzer::OnReset()
{
    m_fLastPeak = 0.0f;
    m_fLastLevel = -100.0f;
    m_llLastPosition = -1;
    if (m_pTracker)
        m_pTracker->Reset();
}
void CAKF_Analyzer::OnSetOrder(int iOrder, bool bChanged)
{
    // Scales in place, so the window must be freshly filled before each call, or the factor would
    // be applied twice. The correlation below is renewed even at an unchanged order, as it has to
    // match the current window.
    Vec::Scale(m_Window.data(), 1.0f / float(FrameLength()), m_Window.data(), Vec::TLen(FrameLength()));
    if (bChanged) {
        m_WindowCorrelation = CAlignedBuffer<float>(size_t(FrameLength()));
        m_Autocorrelation.SetOrder(iOrder);
    }
    m_Autocorrelation.Process(m_Window.data(), m_WindowCorrelation.data());
}
void CAKF_Analyzer::SetLastLevelFromPower(float fPower)
{
    // Zero power, which none() passes in, gets a finite level instead of minus infinity; 0.01
    // gives -20 dB.
    m_fLastLevel = fPower > 0.0f ? 10.0f * std::log10(fPower) : -1000000.0f;
}
void CAKF_Analyzer::SetDiscrimination(float f) { m_fDiscrimination = std::clamp(0.45f * f, 0.0f, 1.0f); }
void CAKF_Analyzer::SetOfflineProcessing(bool bOffline)
{
    if (m_pTracker)
        m_pTracker->SetOfflineProcessing(bOffline);
}
long CAKF_Analyzer::Latency() const { return m_pTracker ? long(m_pProcData.m_fFs * 0.03325f) : FrameLength() / 2; }

// Hands the tracker the samples that are new since the last frame
void CAKF_Analyzer::FeedTracker(float const* pFrame, long long llPosition)
{
    // A step of 1024 passes on the last 1024 samples. If the position stands still, goes back or
    // jumps by more than a frame, nothing is passed on, but the position is still taken over, so
    // that the next frame connects again.
    const long long llNew = llPosition - m_llLastPosition;
    if (llNew >= 1 && llNew <= FrameLength())
        m_pTracker->Analysis(pFrame + FrameLength() - llNew, unsigned(llNew));
    m_llLastPosition = llPosition;
}

int CAKF_Analyzer::Analysis(float& fFrequency, float* pFrame, long long llPosition)
{
    const long n = FrameLength();
    const auto none = [this] {
        SetLastPeak(-1.0f);
        SetLastLevelFromPower(0.0f);
        return 1;
    };
    const bool bSilent = IsSilent(pFrame);
    // Silent frames are fed too: left out, they could add up to a gap longer than a frame, which
    // FeedTracker() drops.
    if (m_pTracker)
        FeedTracker(pFrame, llPosition);
    if (bSilent)
        return none();

    float fPeriod, fPeak = 0.0f;
    bool bPitch;
    if (m_pTracker) {
        SetLastPeak(m_pTracker->GetLastPeak());
        SetLastLevelFromPower(m_pTracker->GetLastEnergy());
        const float fHz = m_pTracker->GetLastFrequency(); // negative: only its best guess
        bPitch = fHz > 0.0f;
        fPeriod = fHz != 0.0f ? m_pProcData.m_fFs / std::abs(fHz) : 1.0f;
    } else {
        const auto four = [p = pFrame, q = n / 4](Vec::TLen i) {
            return (p[i] + p[i + q]) + (p[i + 2 * q] + p[i + 3 * q]);
        };
        const float fMean = Vec::SumOf<float>(Vec::TLen(n / 4), four) / float(n); // four sums in parallel are faster
        m_Autocorrelation.Process(pFrame, fMean, m_Window.data(), pFrame);
        // Detect() divides by lag 0, so it must not be zero. The negated test turns away NaN as
        // well.
        if (!(pFrame[0] > 1e-20f))
            return none();
        SetLastLevelFromPower(pFrame[0]);
        fPeriod = DetectPeriodAKF(pFrame, int(n), fPeak);
        SetLastPeak(fPeak);
        bPitch = fPeak >= m_fDiscrimination;
    }
    fFrequency = 1.0f / fPeriod;
    // 0 means a pitch. The frequency is written even when the answer is 1, so a tracker's guess
    // still reaches the caller.
    return !(bPitch && fFrequency >= m_fMinFrequency && fFrequency <= m_fMaxFrequency);
}

float CAKF_Analyzer::DetectPeriod(float const* pCorrelation, int iLags, float& fPeak)
{
    if (!m_pTracker)
        return DetectPeriodAKF(pCorrelation, iLags, fPeak);
    fPeak = m_pTracker->GetLastPeak();
    return m_pProcData.m_fFs / m_pTracker->GetLastFrequency();
}

// Searches behind the main lobe, which ends at the first negative value
float CAKF_Analyzer::DetectPeriodAKF(float const* pCorrelation, int iLags, float& fPeak)
{
    // Without this the flank beside lag 0 would count as the highest peak. If no value is
    // negative, iStart ends at iLags and Detect() reports a peak of 0.
    int iStart = 1;
    while (iStart < iLags && pCorrelation[iStart] >= 0.0f)
        ++iStart;
    return Detect(pCorrelation, iStart, iLags, fPeak);
}

// Calls fnTake with the lag and height of each peak that is higher than all before, until it answers true
template <class F> static void ForEachRecord(float const* r, int iStart, int iLags, F&& fnTake)
{
    constexpr int kSkip = 128;
    float fHighest = 0.0f;
    bool bRises = false;
    for (int k = iStart; k < iLags; ++k) {
        if (!bRises) { // most lags hold nothing new
            // Blocks are skipped only outside a rise, because within one the very next lag decides
            // whether the peak is over.
            while (k + kSkip <= iLags && Vec::MaxValue(r + k, kSkip) <= fHighest)
                k += kSkip;
            while (k < iLags && !(r[k] > fHighest))
                ++k;
            if (k == iLags)
                break;
        }
        if (r[k] > fHighest) {
            fHighest = r[k];
            bRises = true;
            continue;
        }
        if (bRises) {
            // The values 0.5, 0.8 and 0.7 put the top 0.25 lags behind the middle one, at a height
            // of 0.8125. Lag k - 2 exists because Detect() starts at 2 or later.
            const float fTop = ParabolaTop(r[k - 2], r[k - 1], r[k]);
            if (fnTake(k - 1, r[k - 1] + 0.25f * (r[k] - r[k - 2]) * fTop))
                break;
        }
        bRises = false;
    }
}

// Chooses the highest peak, or an earlier one that is lower only because its top lies between samples: for high tones,
// twice the period may look better
float CAKF_Analyzer::Detect(float const* r, int iStart, int iLags, float& fPeak)
{
    iStart = std::max(iStart, 2);
    int iBest = iStart;
    float fBest = 0.0f;
    ForEachRecord(r, iStart, iLags, [&](int iLag, float fValue) {
        // Records are found by their samples but compared here by interpolated height, so a later
        // one can still be lower.
        if (fValue > fBest) {
            fBest = fValue;
            iBest = iLag;
        }
        return false;
    });
    if (iBest + 1 >= iLags) {
        fPeak = 0.0f;
        return 1.0f; // a period outside any range
    }
    ForEachRecord(r, iStart, iBest, [&](int iLag, float fValue) {
        constexpr float kMost = 0.1f, kFine = 15.0f; // lags
        const float fCoarseness = kFine / float(iLag);
        // The allowance is 10% up to lag 47 and then shrinks with the square of the lag: at 150 it
        // is 1%, so against a best of 0.8 a peak of 0.795 is enough. Answering true ends the
        // search at the earliest such peak.
        const bool bAsHigh = fValue >= fBest * (1.0f - std::min(fCoarseness * fCoarseness, kMost));
        if (bAsHigh) {
            iBest = iLag;
            fBest = fValue;
        }
        return bAsHigh;
    });
    fPeak = fBest / r[0];
    // The window makes later lags lower, which moves flat peaks to earlier ones
    float const* const w = m_WindowCorrelation.data() + iBest;
    // w[-iBest] is lag 0 of the window's correlation; a millionth of it is the least divisor, for
    // lags where the window hardly overlaps itself. Only the position is corrected this way, not
    // fPeak.
    const auto at = [=](int i) { return r[iBest + i] / std::max(w[i], 1e-6f * w[-iBest]); };
    return float(iBest) + ParabolaTop(at(-1), at(0), at(1));
}
}
