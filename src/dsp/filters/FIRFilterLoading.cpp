// How a response is prepared: everything that runs on the thread that sets it
#include "dsp/filters/FIRFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

// The smallest order whose transform holds lLength points: 1000 and 1024 give 10, 1025 gives 11.
// It is at least kFIROrder, because the same FFT object also transforms the segments of a
// response. lLength must be 1 or more.
unsigned CFIRFilter::OrderFor(long lLength)
{
    return std::max(kFIROrder, unsigned(std::bit_width(size_t(lLength - 1))));
}

// Loads what is new, or all responses after a change of a setting. When another thread is loading, that one does it
// when it is done.
void CFIRFilter::Reload()
{
    // The flag is read again after the lock is released at the end of each round. A thread that
    // fails to get the lock has set the flag before, so the holder still sees it and no change is
    // left behind.
    while (m_bToLoad) {
        const std::unique_lock<std::mutex> lock(m_Loading, std::try_to_lock);
        if (!lock.owns_lock())
            return;
        // Cleared before the slots are searched, so that a change during the search sets it again
        // and causes another round.
        if (!m_bToLoad.exchange(false))
            continue;
        const bool bAll = m_bReload.exchange(false);
        for (TSlot& slot : m_vSlots) {
            const bool bNew = slot.m_NewRaw.HasNew();
            // m_pRaw keeps the response as it was set, so a later change of a setting starts from
            // it and not from shortened taps.
            if (bNew)
                slot.m_NewRaw.Take(slot.m_pRaw);
            if (bNew || bAll)
                Load(slot);
        }
    }
}

template <class T> void CFIRFilter::Change(TShared<T>& setting, T value)
{
    if (setting.Exchange(value) == value)
        return;
    // Must come before m_bToLoad: a loader that sees the latter then also finds that all slots
    // need loading.
    m_bReload = true;
    m_bToLoad = true;
    Reload();
}

void CFIRFilter::SetRelLength(float fLength) { Change(m_fRelLength, std::clamp(fLength, 0.0f, 1.0f)); }
void CFIRFilter::SetRelWindowWidth(float fWidth) { Change(m_fRelWindowWidth, std::clamp(fWidth, 0.0f, 1.0f)); }
void CFIRFilter::SetMix(float fMix) { Change(m_fMix, std::clamp(fMix, 0.0f, 1.0f)); }
void CFIRFilter::SetAutoScaleMode(long lMode) { Change(m_lAutoScaleMode, lMode); }
void CFIRFilter::SetAutoScaleSmoothing(float fSemitones) { Change(m_fScaleSmoothing, std::max(fSemitones, 0.0f)); }

void CFIRFilter::SetAutoScaleRange(float fMin, float fMax)
{
    Change(m_fScaleMin, std::max(fMin, 0.0f));
    Change(m_fScaleMax, std::min(fMax, 0.5f * m_pProcData.m_fFs));
}

void CFIRFilter::SetIR(long lIn, long lOut, long lLength, long lPeakPos, float const* pfIR, float fGain)
{
    if (lIn < 0 || lOut < 0 || lIn >= m_lNumInputs || lOut >= m_lNumOutputs || m_vSlots.empty())
        return;
    TSlot& slot = m_vSlots[m_lIRMode == kMatrix ? lIn * m_lNumOutputs + lOut : m_lIRMode == kSeparate ? lIn : 0];
    // Each of the slot's raw buffers has room for m_lLongestIR taps, so the clamped assignment
    // does not allocate.
    TSlot::TRaw& raw = *slot.m_pFilled;
    if (pfIR)
        raw.m_v.assign(pfIR, pfIR + std::clamp(lLength, 0L, m_lLongestIR));
    else
        raw.m_v.assign(1, 1.0f);
    raw.m_lPeakPos = pfIR ? std::clamp(lPeakPos, 0L, std::max(long(raw.m_v.size()) - 1, 0L)) : 0;
    // The gain sets the level against the dry signal. Without a dry part, the automatic scaling
    // cancels its size.
    Vec::Scale(raw.m_v.data(), fGain, raw.m_v.data(), raw.m_v.size());
    // Put comes before the flag; otherwise a loader could clear the flag and find nothing new.
    slot.m_NewRaw.Put(slot.m_pFilled);
    m_bToLoad = true;
    Reload();
}

void CFIRFilter::Load(TSlot& slot)
{
    Prepare(slot);
    slot.m_pSpare->Set(m_vTaps.data(), long(m_vTaps.size()), m_LoaderFFT);
    slot.m_Loaded.Put(slot.m_pSpare);
    m_bFresh.Exchange(true);
}

// Length 101, peak at 20 and a relative length of 0.5 give lPeak 10 and lKept 51: raw taps 10 to
// 60 are copied, and the peak lands on tap 10. A window of 0.5 then fades 5 taps in and 20 out.
void CFIRFilter::Prepare(const TSlot& slot)
{
    // Read once: they may change meanwhile
    const float fRelLength = m_fRelLength, fWindow = m_fRelWindowWidth, fMix = m_fMix;
    const long lLength = long(slot.m_pRaw->m_v.size()), lPeak = long(fRelLength * float(slot.m_pRaw->m_lPeakPos));
    // The dry tap sits where the peak would be, so the delay stays the same when the mix reaches
    // 0. This path skips Scale. A slot that has had no response ends here too, with length 0.
    if (fMix == 0.0f || lLength == 0) { // only the dry signal
        m_vTaps.assign(size_t(lPeak + 1), 0.0f);
        m_vTaps[lPeak] = 1.0f - fMix;
        return;
    }
    // Both sides of the peak shrink alike. The ends fade in straight lines.
    const long lKept = long(fRelLength * float(lLength - 1)) + 1;
    m_vTaps.assign(size_t(std::max(lKept, lPeak + 1)), 0.0f);
    std::copy_n(&slot.m_pRaw->m_v[slot.m_pRaw->m_lPeakPos - lPeak], lKept, m_vTaps.data());
    const long lIn = std::min(long(fWindow * fRelLength * float(slot.m_pRaw->m_lPeakPos)), lKept);
    // Limited to what the fade-in leaves, so the two ramps do not overlap. With 4 taps the factors
    // are 0.75, 0.5, 0.25 and 0.
    const long lOut = std::min(long(fWindow * fRelLength * float(lLength - slot.m_pRaw->m_lPeakPos)), lKept - lIn);
    for (long i = 0; i < lIn; ++i)
        m_vTaps[i] *= float(i + 1) / float(lIn);
    for (long i = 0; i < lOut; ++i)
        m_vTaps[lKept - lOut + i] *= 1.0f - float(i + 1) / float(lOut);
    Vec::Scale(m_vTaps.data(), fMix, m_vTaps.data(), m_vTaps.size());
    // Added after the wet part is scaled by the mix and before Scale, which measures the sum of
    // both.
    m_vTaps[lPeak] += 1.0f - fMix;
    Vec::Scale(m_vTaps.data(), Scale(), m_vTaps.data(), m_vTaps.size());
}

// Fills m_vPower with 2^uOrder / 2 + 1 bins
void CFIRFilter::PowerSpectrum(unsigned uOrder)
{
    // The transform must have at least as many points as m_vTaps has taps, or the loop below
    // writes outside its half.
    const size_t uHalf = size_t(1) << uOrder >> 1;
    m_vSplit.assign(2 * uHalf, 0.0f);
    const DSPSplitComplex split = { m_vSplit.data(), m_vSplit.data() + uHalf };
    for (size_t i = 0; i < m_vTaps.size(); ++i) // even samples are the real parts
        m_vSplit[i / 2 + i % 2 * uHalf] = 0.5f * m_vTaps[i];
    m_LoaderFFT.FwdFFT_R_IP(&split, uOrder);
    m_vPower.resize(uHalf + 1);
    for (size_t k = 1; k < uHalf; ++k)
        m_vPower[k] = double(split.re[k]) * split.re[k] + double(split.im[k]) * split.im[k];
    // The packed format keeps two real values in the first bin: 0 Hz in re and Nyquist in im.
    m_vPower[0] = double(split.re[0]) * split.re[0];
    m_vPower[uHalf] = double(split.im[0]) * split.im[0];
}

// The factor that brings the spectrum, averaged over bands of equal width in semitones, to 0 dB: either its loudest
// band, or the mean level of a range in which each octave counts the same
float CFIRFilter::Scale()
{
    const long lMode = m_lAutoScaleMode;
    if (lMode != kPeak && lMode != kAverage)
        return 1.0f;
    const bool bAverage = lMode == kAverage;
    const float fMin = m_fScaleMin, fMax = m_fScaleMax;
    // At least 256 points, since the level of short responses depends on their number
    const unsigned uOrder = unsigned(std::bit_width((m_vTaps.size() - 1) | 255));
    PowerSpectrum(uOrder);
    std::vector<double>& vSum = m_vPower; // becomes a running sum, so that a band is a difference
    const long lBins = long(vSum.size()) - 1;
    double dSum = 0.0, dLoudest = vSum[0];
    for (double& d : vSum) {
        // The average works on decibels, the peak on power. The floor keeps the logarithm finite
        // for empty bins.
        const double dHere = bAverage ? 10.0 * std::log10(std::max(d, 1e-38)) : d;
        d = dSum;
        dSum += dHere;
    }
    const double dBin = double(m_pProcData.m_fFs) / double(1L << uOrder),
                 dEdge = std::exp2(double(m_fScaleSmoothing) / 24.0);
    double dLevels = 0.0, dWeights = 0.0;
    for (long k = 1; k < lBins; ++k) {
        // Smoothing over 4 semitones gives dEdge 1.122, so bin 100 takes the mean of bins 89 to
        // 112. Smoothing 0 leaves just bin k.
        const long lLow = std::max(long(double(k) / dEdge), 0L), lHigh = std::min(long(double(k) * dEdge) + 1, lBins);
        const double dMean = (vSum[lHigh] - vSum[lLow]) / double(std::max(lHigh - lLow, 1L));
        const double dFreq = dBin * double(k);
        dLoudest = std::max(dLoudest, dMean);
        if (dFreq > fMin && dFreq < fMax) {
            // An octave has twice the bins of the one below, and the weight 1 / dFreq makes up for
            // that.
            dLevels += dMean / dFreq;
            dWeights += 1.0 / dFreq;
        }
    }
    // A mean of -20 dB gives a factor of 10. A range without bins leaves the level alone.
    if (bAverage)
        return dWeights > 0.0 ? float(std::pow(10.0, -0.05 * dLevels / dWeights)) : 1.0f;
    return dLoudest > 1e-30 ? float(1.0 / std::sqrt(dLoudest)) : 1.0f;
}

// Shows the response as the present settings would make it, not the one being played. Unlike the
// setters it waits for the mutex, since it overwrites the loader's buffers.
long CFIRFilter::FrequencyResponse(float* pfIn, float* pfOut, float* pfFreqs, long lCount)
{
    if (!m_lUsed || m_lIRMode != kOneForAll) {
        Vec::Copy(pfIn, pfOut, (unsigned long)std::max(lCount, 0L));
        return 0;
    }
    std::unique_lock<std::mutex> lock(m_Loading);
    const unsigned uOrder = OrderFor(m_lLongestIR + m_pProcData.m_lMaxFrames);
    Prepare(m_vSlots[0]);
    PowerSpectrum(uOrder);
    const std::vector<double>& vPower = m_vPower;
    const long lBins = long(vPower.size()) - 1;
    const double dPerHz = double(1L << uOrder) / double(m_pProcData.m_fFs);
    const auto Bin = [&](long i) { return std::clamp(double(pfFreqs[i]) * dPerHz, 0.0, double(lBins)); };
    long lBefore = 0;
    for (long i = 0; i < lCount; ++i) {
        const double dHere = Bin(i);
        const long lHere = long(dHere), lNext = i + 1 < lCount ? long(Bin(i + 1)) : lBins;
        double dMagnitude;
        if (lHere - lBefore > 1 || lNext - lHere > 1) { // points far apart show the peak between them
            // For points at bins 10, 20 and 40, the middle one takes the maximum of bins 15 to 29,
            // and the next starts at 30, so no peak falls between two points. This relies on
            // ascending frequencies.
            const long lFrom = (lBefore + lHere) / 2, lTo = std::max((lHere + lNext) / 2, lFrom + 1);
            dMagnitude = std::sqrt(*std::max_element(&vPower[lFrom], &vPower[lTo]));
        } else {
            const double t = dHere - double(lHere);
            dMagnitude = (1.0 - t) * std::sqrt(vPower[lHere]) + t * std::sqrt(vPower[std::min(lHere + 1, lBins)]);
        }
        pfOut[i] = pfIn[i] * float(dMagnitude);
        lBefore = lHere;
    }
    lock.unlock();
    Reload(); // what has come meanwhile
    return 0;
}
}
