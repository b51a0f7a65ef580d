/*
 * Keeps a sliding window of the newest sound and, once a hop of new samples has arrived, converts
 * it to the model's rate and has Evaluate find the pitch. Evaluate takes the model's activations,
 * lets m_Path choose a state and may refine its frequency by autocorrelation or harmonics. It runs
 * on the caller's thread or on the worker; the results pass between threads in shared values, and
 * Analysis touches the working buffers only while the worker is idle.
 */
#include "analysis/pitch/NeuralPitchTracker.h"
#include <cmath>
#include <complex>

inline namespace vxdsp {

// In cents: a refined pitch that is unsure counts only if it is this near to the model's pitch
static constexpr float kTolerance = 15.0f;
static float CentsBetween(float a, float b) { return 1200.0f * std::log2(a / b); }

std::unique_ptr<INeuralPitchTracker> INeuralPitchTracker::Create(CProcData& procData, int iChannels,
                                                                 RefinementType eType)
{
    return std::make_unique<CNeuralPitchTracker>(procData, iChannels, eType);
}

CNeuralPitchTracker::CNeuralPitchTracker(CProcData& procData, int, RefinementType eType)
    : m_ProcData(procData), m_fFs(procData.m_fFs), m_eType(eType),
      m_lFrames(long(std::ceil(m_fFs / kModelFs * float(kModelFrames)))), m_lHop(m_fFs < 48001.0f ? 512 : 1024),
      m_Converter(double(m_fFs), double(kModelFs), &m_Filler, 0, 64), m_vActivations(kNumPitches),
      m_vFrame(size_t(m_lFrames)), m_vHann(size_t(m_lFrames)), m_Worker("LastPitch", [this] { Evaluate(); })
{
    m_lMargin = m_Converter.SetupForRealtime();
    m_lHostMargin = long(std::ceil(std::round(m_fFs / kModelFs) * float(m_lMargin)));
    m_vModelSound.resize(size_t(kModelFrames + 2 * m_lMargin));
    m_vWindow.resize(size_t(m_lFrames + 2 * m_lHostMargin));
    Vec::Hann(m_vHann.data(), Vec::TLen(m_lFrames), false);
    // Order 10 fits the model's 1024 samples, from which the harmonics are read. The
    // autocorrelation needs twice the host's frame against wrap-around: at 48000 Hz that frame has
    // 3072 samples, so the order becomes 13.
    int iOrder = 10;
    if (m_eType != kRefineHarmonics)
        while ((1L << iOrder) < 2 * m_lFrames)
            ++iOrder;
    m_Transform.SetOrder(iOrder);
}
// Evaluate uses the other members on the worker's thread, so the worker has to stop before they
// are destroyed.
CNeuralPitchTracker::~CNeuralPitchTracker() { m_Worker.Stop(); }

bool CNeuralPitchTracker::Analysis(float const* pSamples, unsigned uCount)
{
    m_lCollected += uCount;
    // With a window of 4000 and 512 new samples, the last 3488 move to the front and the new ones
    // follow. Of a block longer than the window only the end is kept.
    const size_t uKept = m_vWindow.size() - std::min<size_t>(uCount, m_vWindow.size());
    std::copy(m_vWindow.end() - long(uKept), m_vWindow.end(), m_vWindow.begin());
    std::copy(pSamples + uCount - (m_vWindow.size() - uKept), pSamples + uCount, m_vWindow.begin() + long(uKept));
    // While the worker is busy m_lCollected keeps growing, so the next call tries again with newer
    // sound.
    if (m_lCollected < m_lHop || !m_Worker.IsIdle())
        return m_fHz < 0.0f;

    m_lCollected = 0;
    m_Converter.Reset();
    m_Filler.m_pBuffer = m_vWindow.data();
    m_Filler.m_uLength = m_vWindow.size();
    m_Filler.m_uPos = 0;
    m_Converter.RenderOutput(m_vModelSound.data(), m_vModelSound.size());
    // Evaluate works on copies, because later calls shift m_vWindow while the worker may still be
    // running.
    std::copy_n(m_vWindow.begin() + m_lHostMargin, m_lFrames, m_vFrame.begin());
    // Blocks under 5 ms, 240 samples at 48000 Hz, leave the model to the worker, so the answer
    // below may still belong to an earlier evaluation.
    if (m_ProcData.m_lFrames < long(0.005f * m_fFs) && !m_bOffline)
        m_Worker.Request();
    else
        Evaluate();
    return m_fHz < 0.0f;
}

void CNeuralPitchTracker::Reset()
{
    std::fill(m_vWindow.begin(), m_vWindow.end(), 0.0f);
    m_lCollected = 0;
    m_fHz = m_fPeak = m_fEnergy = 0.0f;
    // The worker may be using m_Path, so the next Evaluate resets it.
    m_bFresh = true;
}

void CNeuralPitchTracker::Evaluate()
{
    if (m_bFresh.Take())
        m_Path.Reset();
    m_Model.Predict(m_vModelSound.data() + m_lMargin, m_vActivations);
    const auto uLoudest = Vec::MaxIndex(m_vActivations.data(), kNumPitches);
    const float fPeak = m_vActivations[uLoudest];
    const uint32_t uState = m_Path.HMMForwardPath(m_vActivations, fPeak);
    if (uState == PitchTrackerRTForwardPath::kUnvoiced) {
        // The loudest bin still gives a guess, and the minus sign marks it as one.
        m_fHz = -HzAround(long(uLoudest));
        m_fPeak = 0.0f;
        return;
    }
    float fHz = HzAround(long(uState));
    if (m_eType == kRefineAKF || m_eType == kRefineHarmonics) {
        bool bSure = false;
        const float f = m_eType == kRefineAKF ? RefineAKF(fHz, bSure) : RefineHarmonics(fHz, bSure);
        // At 440 Hz the tolerance is about 3.8 Hz.
        if (f > 0.0f && (bSure || std::abs(CentsBetween(f, fHz)) < kTolerance))
            fHz = f;
    }
    m_fHz = fHz;
    m_fPeak = fPeak;
}

// The frequency at the centre of the activations around a bin
float CNeuralPitchTracker::HzAround(long lBin) const
{
    // Equal activations at bins 100 and 101 alone give 100.5. If all are close to 0, the bin
    // itself counts, which avoids dividing by 0.
    float fWeight = 0.0f, fSum = 0.0f;
    for (long i = std::max(lBin - 4, 0L); i < std::min(lBin + 5, long(kNumPitches)); ++i) {
        fWeight += m_vActivations[i];
        fSum += m_vActivations[i] * float(i);
    }
    return PitchOfBin(fWeight >= 1e-7f ? fSum / fWeight : float(lBin));
}

// The autocorrelation of a Hann window by lag, in shares of the window's length; 1 at lag 0
static float WindowCorrelation(float fLag)
{
    // Half the window's length gives 0.5 * (2 - 1) / 3 + 0, about 0.17.
    const float x = 2.0f * float(M_PI) * fLag;
    return (1.0f - fLag) * (2.0f + std::cos(x)) / 3.0f + std::sin(x) / (2.0f * float(M_PI));
}

// The frequency of the autocorrelation's peak near the period of fHz; -1: none
float CNeuralPitchTracker::RefineAKF(float fHz, bool& bSure)
{
    const float fMean = Vec::Mean(m_vFrame.data(), Vec::TLen(m_lFrames));
    for (size_t i = 0; i < m_vFrame.size(); ++i)
        m_vFrame[i] = (m_vFrame[i] - fMean) * m_vHann[i];
    m_Transform.Forward(m_vFrame.data(), m_lFrames & ~1L);
    m_Transform.MakePowers();
    m_Transform.Inverse(m_vFrame.data(), m_lFrames & ~1L);
    Vec::Scale(m_vFrame.data(), 0.25f / float(m_Transform.Size()), m_vFrame.data(), Vec::TLen(m_lFrames));
    float* const r = m_vFrame.data();
    m_fEnergy = r[0];
    const float fRange = std::exp2(kTolerance / 1200.0f);
    // At 48000 Hz a pitch of 100 Hz has a period of 480 samples, so lags 476 to 484 are searched.
    const long lFrom = std::max(std::lround(m_fFs / (fHz * fRange)), 1L),
               lTo = std::min(std::lround(m_fFs / (fHz / fRange)), m_lFrames - 2);
    if (!(r[0] > 0.0f) || lFrom >= m_lFrames - 2)
        return -1.0f;
    // Goes one lag further on both sides, for the comparisons and the parabola below. The floor of
    // 0.01 limits the gain for long lags.
    for (long i = lFrom - 1; i <= std::max(lTo, lFrom) + 1; ++i) // the window's slope would move the peak
        r[i] /= std::max(WindowCorrelation(float(i) / float(m_lFrames)), 0.01f);
    const long k = lFrom + long(Vec::MaxIndex(r + lFrom, Vec::TLen(std::max(lTo - lFrom, 0L) + 1)));
    bSure = r[0] > 1e-8f * float(m_lFrames) && r[k] > 0.05f * r[0] && r[k] > r[k - 1] && r[k] > r[k + 1];
    return m_fFs / (float(k) + ParabolaTop(r[k - 1], r[k], r[k + 1]));
}

// The mean of the fundamentals that the harmonics indicate, each interpolated between bins
float CNeuralPitchTracker::RefineHarmonics(float fHz, bool& bSure)
{
    constexpr float kBin = kModelFs / float(kModelFrames);
    constexpr long kLast = kModelFrames / 2 - 2;
    m_Transform.Forward(m_vModelSound.data() + m_lMargin, kModelFrames);
    const auto at = [this](long k) {
        return std::complex<double>(double(m_Transform.m_Bins.re[k]), double(m_Transform.m_Bins.im[k]));
    };
    // Up to 7 harmonics, fewer if they would pass the last usable bin: 2000 Hz leaves 7968.75 /
    // 2000, so 3.
    long lHarmonics = 7, lFound = 0, lCounted = 0;
    if (std::lround(8.0f * fHz / kBin) >= kLast)
        lHarmonics = long(kBin * float(kLast) / fHz);
    double dFirst = 0.0, dSum = 0.0;
    for (long h = 1; h <= lHarmonics; ++h) {
        const long k = std::lround(float(h) * fHz / kBin);
        if (k < 2 || k >= kLast)
            continue;
        const std::complex<double> a = at(k - 1), b = at(k), c = at(k + 1);
        if (!(std::abs(b) > std::abs(a) && std::abs(b) > std::abs(c)))
            continue;
        ++lFound;
        bSure = bSure || h == 1;
        // The complex neighbours place the peak between bins, which are 15.625 Hz apart; dividing
        // by h leads back to the fundamental.
        const double dHz = (double(k) + std::real((a - c) / (2.0 * b - a - c))) * double(kBin) / double(h);
        if (std::abs(b) < 1.0 || (dFirst > 0.0 && 1200.0 * std::log2(dHz / dFirst) > 10.0))
            continue;
        if (h == 1)
            dFirst = dHz;
        dSum += dHz;
        ++lCounted;
    }
    // Finding the fundamental itself is enough, or else more than half of the harmonics, such as 4
    // of 7.
    bSure = bSure || lFound > lHarmonics / 2;
    return lCounted > 0 ? float(dSum / double(lCounted)) : -1.0f;
}
}
