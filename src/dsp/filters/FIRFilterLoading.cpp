// How a response is prepared: everything that runs on the thread that sets it
#include "dsp/filters/FIRFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>

unsigned CFIRFilter::OrderFor(long lLength) { return std::max(8u, unsigned(std::bit_width(size_t(lLength - 1)))); }

template <class T>
void CFIRFilter::Change(T& setting, T value)
{
    const std::lock_guard<std::mutex> lock(m_Loading);
    if (setting == value)
        return;
    setting = value;
    for (TSlot& slot : m_vSlots)
        Load(slot);
}

void CFIRFilter::SetRelLength(float fLength) { Change(m_fRelLength, std::clamp(fLength, 0.0f, 1.0f)); }
void CFIRFilter::SetRelWindowWidth(float fWidth) { Change(m_fRelWindowWidth, std::clamp(fWidth, 0.0f, 1.0f)); }
void CFIRFilter::SetMix(float fMix) { Change(m_fMix, std::clamp(fMix, 0.0f, 1.0f)); }
void CFIRFilter::SetAutoScaleMode(long lMode) { Change(m_lAutoScaleMode, lMode); }
void CFIRFilter::SetAutoScaleSmoothing(float fSemitones) { Change(m_fScaleSmoothing, fSemitones); }

void CFIRFilter::SetAutoScaleRange(float fMin, float fMax)
{
    Change(m_fScaleMin, std::max(fMin, 0.0f));
    Change(m_fScaleMax, std::min(fMax, 0.5f * m_pProcData.m_fFs));
}

void CFIRFilter::SetIR(long lIn, long lOut, long lLength, long lPeakPos, float const* pfIR, float fGain)
{
    if (lIn < 0 || lOut < 0 || lIn >= m_lNumInputs || lOut >= m_lNumOutputs || m_vSlots.empty())
        return;
    const std::lock_guard<std::mutex> lock(m_Loading);
    TSlot& slot = m_vSlots[size_t(m_lIRMode == kMatrix ? lIn * m_lNumOutputs + lOut : m_lIRMode == kSeparate ? lIn : 0)];
    if (pfIR)
        slot.m_vRaw.assign(pfIR, pfIR + std::clamp(lLength, 0L, m_lLongestIR));
    else
        slot.m_vRaw.assign(1, 1.0f);
    slot.m_lPeakPos = pfIR ? std::clamp(lPeakPos, 0L, std::max(long(slot.m_vRaw.size()) - 1, 0L)) : 0;
    Vec::Scale(slot.m_vRaw.data(), fGain, slot.m_vRaw.data(), slot.m_vRaw.size());
    Load(slot);
}

void CFIRFilter::Load(TSlot& slot)
{
    const std::vector<float> vTaps = Prepare(slot);
    auto pNew = std::make_unique<TFIRResponse>(vTaps.data(), long(vTaps.size()), m_LoaderFFT);
    {
        const std::lock_guard<std::mutex> lock(m_HandOver);
        slot.m_pLoaded.swap(pNew);
        slot.m_bFresh = true;
        m_bFresh = true;
    }
}

std::vector<float> CFIRFilter::Prepare(const TSlot& slot) const
{
    const long lLength = long(slot.m_vRaw.size()), lPeak = long(m_fRelLength * float(slot.m_lPeakPos));
    if (m_fMix == 0.0f || lLength == 0) {               // only the dry signal
        std::vector<float> vTaps(size_t(lPeak + 1));
        vTaps[size_t(lPeak)] = 1.0f - m_fMix;
        return vTaps;
    }
    // Both sides of the peak shrink alike. The ends fade in straight lines.
    const long lKept = long(m_fRelLength * float(lLength - 1)) + 1;
    std::vector<float> vTaps(size_t(std::max(lKept, lPeak + 1)));
    std::copy_n(&slot.m_vRaw[size_t(slot.m_lPeakPos - lPeak)], lKept, vTaps.data());
    const long lIn = std::min(long(m_fRelWindowWidth * m_fRelLength * float(slot.m_lPeakPos)), lKept);
    const long lOut = std::min(long(m_fRelWindowWidth * m_fRelLength * float(lLength - slot.m_lPeakPos)), lKept - lIn);
    for (long i = 0; i < lIn; ++i)
        vTaps[size_t(i)] *= float(i + 1) / float(lIn);
    for (long i = 0; i < lOut; ++i)
        vTaps[size_t(lKept - lOut + i)] *= 1.0f - float(i + 1) / float(lOut);
    Vec::Scale(vTaps.data(), m_fMix, vTaps.data(), vTaps.size());
    vTaps[size_t(lPeak)] += 1.0f - m_fMix;
    Vec::Scale(vTaps.data(), ScaleFor(vTaps), vTaps.data(), vTaps.size());
    return vTaps;
}

// 2^uOrder / 2 + 1 powers
std::vector<double> CFIRFilter::PowerSpectrum(const std::vector<float>& vTaps, unsigned uOrder) const
{
    const size_t uHalf = size_t(1) << uOrder >> 1;
    std::vector<float> vSplit(2 * uHalf);
    const DSPSplitComplex split = { vSplit.data(), vSplit.data() + uHalf };
    for (size_t i = 0; i < vTaps.size(); ++i)           // even samples are the real parts
        vSplit[i / 2 + i % 2 * uHalf] = 0.5f * vTaps[i];
    m_LoaderFFT.FwdFFT_R_IP(&split, uOrder);
    std::vector<double> vPower(uHalf + 1);
    for (size_t k = 1; k < uHalf; ++k)
        vPower[k] = double(split.re[k]) * split.re[k] + double(split.im[k]) * split.im[k];
    vPower[0] = double(split.re[0]) * split.re[0];
    vPower[uHalf] = double(split.im[0]) * split.im[0];
    return vPower;
}

// What brings the spectrum, averaged over bands of equal width in semitones, to 0 dB: its loudest band, or the mean level of
// a range with each octave counting the same
float CFIRFilter::ScaleFor(const std::vector<float>& vTaps) const
{
    if (m_lAutoScaleMode != kPeak && m_lAutoScaleMode != kAverage)
        return 1.0f;
    const bool bAverage = m_lAutoScaleMode == kAverage;
    const unsigned uOrder = OrderFor(long(vTaps.size()));
    std::vector<double> vSum = PowerSpectrum(vTaps, uOrder);                // becomes a running sum, so that a band is a difference
    const long lBins = long(vSum.size()) - 1;
    double dSum = 0.0, dLoudest = vSum[0];
    for (double& d : vSum) {
        const double dHere = bAverage ? 10.0 * std::log10(std::max(d, 1e-38)) : d;
        d = dSum;
        dSum += dHere;
    }
    const double dBin = double(m_pProcData.m_fFs) / double(1L << uOrder), dEdge = std::exp2(double(m_fScaleSmoothing) / 24.0);
    double dLevels = 0.0, dWeights = 0.0;
    for (long k = 1; k < lBins; ++k) {
        const long lLow = std::max(long(double(k) / dEdge), 0L), lHigh = std::min(long(double(k) * dEdge) + 1, lBins);
        const double dMean = (vSum[size_t(lHigh)] - vSum[size_t(lLow)]) / double(std::max(lHigh - lLow, 1L));
        const double dFreq = dBin * double(k);
        dLoudest = std::max(dLoudest, dMean);
        if (dFreq > m_fScaleMin && dFreq < m_fScaleMax) {
            dLevels += dMean / dFreq;
            dWeights += 1.0 / dFreq;
        }
    }
    if (bAverage)
        return dWeights > 0.0 ? float(std::pow(10.0, -0.05 * dLevels / dWeights)) : 1.0f;
    return dLoudest > 1e-30 ? float(1.0 / std::sqrt(dLoudest)) : 1.0f;
}

long CFIRFilter::FrequencyResponse(float* pfIn, float* pfOut, float* pfFreqs, long lCount)
{
    if (!m_lUsed || m_lIRMode != kOneForAll) {
        Vec::Copy(pfIn, pfOut, (unsigned long)std::max(lCount, 0L));
        return 0;
    }
    const std::lock_guard<std::mutex> lock(m_Loading);
    const std::vector<float> vTaps = Prepare(m_vSlots[0]);
    const unsigned uOrder = OrderFor(m_lLongestIR);
    const std::vector<double> vPower = PowerSpectrum(vTaps, uOrder);
    const long lBins = long(vPower.size()) - 1;
    const double dPerHz = double(1L << uOrder) / double(m_pProcData.m_fFs);
    const auto Bin = [&](long i) { return std::clamp(double(pfFreqs[i]) * dPerHz, 0.0, double(lBins)); };
    long lBefore = 0;
    for (long i = 0; i < lCount; ++i) {
        const double dHere = Bin(i);
        const long lHere = long(dHere), lNext = i + 1 < lCount ? long(Bin(i + 1)) : lBins;
        double dMagnitude;
        if (lHere - lBefore > 1 || lNext - lHere > 1) { // points far apart show the peak between them
            const long lFrom = (lBefore + lHere) / 2, lTo = std::max((lHere + lNext) / 2, lFrom + 1);
            dMagnitude = std::sqrt(*std::max_element(&vPower[size_t(lFrom)], &vPower[size_t(lTo)]));
        } else {
            const double t = dHere - double(lHere);
            dMagnitude = (1.0 - t) * std::sqrt(vPower[size_t(lHere)]) + t * std::sqrt(vPower[size_t(std::min(lHere + 1, lBins))]);
        }
        pfOut[i] = pfIn[i] * float(dMagnitude);
        lBefore = lHere;
    }
    return 0;
}
