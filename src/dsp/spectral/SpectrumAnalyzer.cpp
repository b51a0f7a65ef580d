/*
 * Measures the power spectrum of several channels and keeps falling peaks and running averages of
 * it for a display. Process collects samples in one ring per channel and calls Analyse at each
 * hop, which goes through PowerSpectrum and the shared m_Power one channel at a time. When a round
 * of channels is complete, Publish copies the results to buffers guarded by m_Mutex, where
 * GetAverages and GetGraphData read them. Setters for order, averaging start and the like only
 * leave flags, which Process and Analyse pick up at points where a change can't split a round.
 */
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "dsp/Units.h"
#include "dsp/spectral/SplitComplex.h"
#include "platform/Preferences.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cfloat>
#include <cmath>

inline namespace vxdsp {

// Allocates for the largest order, so that SetOrder needs no new memory. The initialisers of
// m_FFT, m_lOrder and m_lNowOrder read m_lMaxOrder, which therefore has to be declared before
// them.
CSpectrumAnalyzer::CSpectrumAnalyzer(CProcData& procData, long lChannels, long lDisplayPoints, long lMaxOrder)
    : CGen(procData), m_lMaxOrder(std::max(lMaxOrder, 1L)), m_lDisplayPoints(std::max(lDisplayPoints, 0L)),
      m_vChannels(size_t(std::clamp(lChannels, 1L, 16L))), m_FFT(unsigned(m_lMaxOrder)), m_lOrder(m_lMaxOrder),
      m_lNowOrder(m_lMaxOrder)
{
    const size_t N = size_t(1) << m_lMaxOrder;
    for (TChannel& channel : m_vChannels) {
        channel.pInput = m_pNullBuf;
        channel.ring.Allocate(N);
        for (CAlignedBuffer<float>* p : { &channel.peaks, &channel.display, &channel.averages })
            p->Allocate(N / 2 + 1);
        channel.sums.Allocate(N / 2 + 1);
    }
    // m_Power needs N places although there are only N / 2 + 1 bins, because the transform runs
    // inside it.
    for (CAlignedBuffer<float>* p : { &m_Window, &m_Frame, &m_Power })
        p->Allocate(N + 1);
    m_Graph.Allocate(size_t(m_lDisplayPoints));
    Vec::Hann(m_Window.data(), N, true);
    bool bExists = false;
    if (PrefsGetBool("AnalyzerFlatWindow", bExists) && bExists)
        m_lWindowType = 0;
}

void CSpectrumAnalyzer::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < long(m_vChannels.size()))
        m_vChannels[lChannel].pInput = In(pBuffer);
}

// The order in use, m_lNowOrder, follows only in StartAnew, at the beginning of a block. m_lOrder
// is stored before the flag is raised, so whoever finds the flag also finds the new order.
bool CSpectrumAnalyzer::SetOrder(long lOrder)
{
    if (lOrder < 1 || lOrder > m_lMaxOrder)
        return false;
    m_lOrder = lOrder;
    m_bReset = true;
    return true;
}

bool CSpectrumAnalyzer::SetWindowType(long lType)
{
    if (lType != 0 && lType != 1)
        return false;
    m_lWindowType = lType;
    return true;
}

// Rounds down to a power of two from 1 to 16: 5 becomes 4, 0 becomes 1, 100 becomes 16. Process
// relies on this, as the hop then divides the ring's length.
void CSpectrumAnalyzer::SetOverlap(long lAnalyses)
{
    long lOverlap = 1;
    while (lOverlap < 16 && 2 * lOverlap <= lAnalyses)
        lOverlap *= 2;
    m_lOverlap = lOverlap;
}

void CSpectrumAnalyzer::SetAverageMode(long lMode)
{
    // The sums hold powers in mode 1 but logarithms in mode 2, so they can't be carried from one
    // mode to the other.
    if (m_lAverageMode != lMode)
        m_bResetAverages = true;
    m_lAverageMode = lMode;
    // Removes the published averages at once, without waiting for the next Publish; GetAverages
    // then answers 0.
    if (lMode == 0) {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        m_lAveragedBins = 0;
        for (TChannel& channel : m_vChannels)
            channel.averages.Clear();
    }
}

void CSpectrumAnalyzer::StartAveraging()
{
    m_bReset = true;          // what was heard before doesn't count
    m_bStopAveraging = false; // a stop that no block has seen yet
    m_bStartAveraging = true;
}

void CSpectrumAnalyzer::StartAnew()
{
    m_lPosition = m_lHeard = 0;
    // Past the last channel means that no round is under way; the next hop boundary sets it to 0.
    m_uNext = m_vChannels.size();
    m_lNowOrder = m_lOrder;
    for (TChannel& channel : m_vChannels) {
        channel.ring.Clear();
        channel.peaks.Clear();
    }
    // Lets Publish show the cleared peaks before a new analysis is due.
    m_bWaiting = true;
}

void CSpectrumAnalyzer::Process()
{
    if (!m_lUsed)
        return;
    const bool bInterrupted = m_bInterrupted.Take(), bReset = m_bReset.Take();
    // An interruption alone empties the rings and peaks but keeps the sums of the averages; a
    // reset discards them as well.
    if (bReset)
        m_bResetAverages = true;
    if (bReset || bInterrupted)
        StartAnew();
    const long lFrames = long(m_pProcData.m_lFrames), N = 1L << m_lNowOrder, lHop = std::max(N / m_lOverlap, 1L);
    const size_t uChannels = m_vChannels.size();
    // Short blocks do one channel each: all at once take too long
    const bool bInTurn = lFrames * long(uChannels) <= lHop;
    bool bAnalysed = false;
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        // Stops at each hop boundary. With a hop of 256, position 200 and 128 frames, 56 are
        // copied and then 72.
        n = std::min(lFrames - lDone, lHop - m_lPosition % lHop); // never beyond the ring's end
        for (TChannel& channel : m_vChannels)
            Vec::Copy(channel.pInput + lDone, channel.ring.data() + m_lPosition, Vec::TLen(n));
        m_lPosition = (m_lPosition + n) & (N - 1);
        m_lHeard = std::min(m_lHeard + n, N);
        if (m_lPosition % lHop == 0)
            m_uNext = 0;
        // In turn, a channel is analysed at the end of the block, from the newest samples it has
        // by then. The write position passed on is also the place of the oldest sample, the next
        // to be overwritten.
        if (m_uNext < uChannels && (!bInTurn || lDone + n == lFrames)) {
            Analyse(m_lPosition, bInTurn ? m_uNext + 1 : uChannels);
            bAnalysed |= m_uNext == uChannels;
        }
    }
    m_bAnalysed = bAnalysed;
    // Also repeats a Publish that found the mutex taken in an earlier block.
    if (m_bWaiting)
        Publish();
}

// Analyses the channels from m_uNext to before uEnd
void CSpectrumAnalyzer::Analyse(long lOldest, size_t uEnd)
{
    const size_t N = size_t(1) << m_lNowOrder, uBins = N / 2 + 1;
    // Flags are taken only before the first channel, so all channels of a round agree on whether
    // they add to the averages.
    if (m_uNext == 0) {
        if (m_bResetAverages.Take()) {
            for (TChannel& channel : m_vChannels)
                channel.sums.Clear();
            m_dAverageWeight = 0.0;
        }
        if (m_bStartAveraging.Take())
            m_bAveraging = true;
        // Comes after the start, so a stop wins if both are pending; StartAveraging withdraws an
        // older stop for that reason.
        if (m_bStopAveraging.Take())
            m_bAveraging = false;
        // With N = 1024 and a hop of 256, the analyses after 256, 512 and 768 frames add nothing;
        // the fourth is the first to count.
        m_bAdds = m_bAveraging && m_lHeard == long(N); // a start inside a window would smear over all tones
    }

    // Factors of power per analysis
    const float fHopSeconds = float(std::max(long(N) / m_lOverlap, 1L)) * m_pProcData.m_fInvFs;
    // The decays are in dB per second. At 20 dB per second and a hop of 0.1 s the factor is
    // 10^-0.2, about 0.63, which is 2 dB less. The hop has to match the one in Process, or the
    // speed would depend on the overlap.
    const float fDecay = std::pow(10.0f, -0.1f * m_fPeakDecay * fHopSeconds),
                fForget = std::pow(10.0f, -0.1f * m_fAverageDecay * fHopSeconds);
    const long lMode = m_lAverageMode;
    for (; m_uNext < uEnd; ++m_uNext) {
        TChannel& channel = m_vChannels[m_uNext];
        PowerSpectrum(channel, lOldest);
        float* const pPeaks = channel.peaks.data();
        double* const pSums = channel.sums.data();
        const float* const pPower = m_Power.data();
        for (size_t k = 0; k < uBins; ++k) {
            const float fOld = fDecay * pPeaks[k];
            // A louder bin replaces the peak at once, otherwise the peak falls. Below 1e-16, or
            // -160 dB, a falling peak becomes 0 instead of shrinking into denormal numbers.
            pPeaks[k] = pPower[k] > fOld ? pPower[k] : fOld > 1e-16f ? fOld : 0.0f;
        }
        // Mode 1 leads to the mean of the powers, mode 2 to their geometric mean: powers 4 and 1
        // without forgetting give 2.5 and 2.
        if (m_bAdds && lMode == 1)
            for (size_t k = 0; k < uBins; ++k)
                pSums[k] = pSums[k] * fForget + pPower[k];
        else if (m_bAdds && lMode == 2)
            for (size_t k = 0; k < uBins; ++k)
                pSums[k] = pSums[k] * fForget + FastLog2(pPower[k]);
    }
    if (m_uNext < m_vChannels.size())
        return;
    if (m_bAdds) {
        // The weight forgets at the same rate as the sums, so their quotient is a true mean. With
        // a factor of 0.5, powers 4 and 1 give a sum of 3, a weight of 1.5 and a mean of 2. It
        // grows once a round, after all channels have added.
        m_dAverageWeight = m_dAverageWeight * fForget + 1.0;
        m_bNewAverages = true;
    }
    m_bWaiting = true;
}

// Writes the power spectrum of the ring to m_Power; lOldest: place of the ring's oldest sample
void CSpectrumAnalyzer::PowerSpectrum(const TChannel& channel, long lOldest)
{
    const size_t N = size_t(1) << m_lNowOrder, uOldest = size_t(lOldest);
    float* const pFrame = m_Frame.data();
    float* const pPower = m_Power.data();
    // Unrolls the ring into time order, from the oldest sample to its end and then from its start.
    Vec::Copy(channel.ring.data() + uOldest, pFrame, N - uOldest);
    Vec::Copy(channel.ring.data(), pFrame + N - uOldest, uOldest);
    if (Vec::MaxMagnitude(pFrame, N) == 0.0f) {
        Vec::Clear(pPower, N / 2 + 1);
        return;
    }
    const float fScale = 1.0f / float(N);
    if (m_lWindowType == 0)
        Vec::Scale(pFrame, fScale, pFrame, N);
    else if (m_lNowOrder == m_lMaxOrder)
        for (size_t i = 0; i < N; ++i)
            pFrame[i] *= m_Window[i] * fScale;
    else
        for (size_t i = 0, uStep = size_t(1) << (m_lMaxOrder - m_lNowOrder); i < N; ++i)
            pFrame[i] *= m_Window[i * uStep] * fScale;
    // The real parts fill the first half of m_Power, the imaginary parts the second. The two
    // purely real bins share place 0: DC in re, Nyquist in im.
    const DSPSplitComplex data{ pPower, pPower + N / 2 };
    CopySamplesToData(pFrame, &data, long(N));
    m_FFT.FwdFFT_R_IP(&data, unsigned(m_lNowOrder));
    const float fDC = data.re[0], fNyquist = data.im[0];
    if (!std::isfinite(fDC + fNyquist)) { // one NaN or infinite sample is in every bin, and would stay in the averages
        Vec::Clear(pPower, N / 2 + 1);
        return;
    }
    // Each result overwrites only the real part just used, so the imaginary parts survive until
    // they are read. Bin N / 2 lies on im[0] and was saved in fNyquist above.
    for (size_t k = 1; k < N / 2; ++k)
        pPower[k] = data.re[k] * data.re[k] + data.im[k] * data.im[k];
    pPower[0] = fDC * fDC;
    pPower[N / 2] = fNyquist * fNyquist;
}

// Only tries the lock, so Process never waits for a reader here. If it fails, m_bWaiting stays set
// and the next block tries again.
void CSpectrumAnalyzer::Publish()
{
    const std::unique_lock<std::mutex> lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock())
        return;
    const size_t uBins = (size_t(1) << m_lNowOrder) / 2 + 1;
    const long lMode = m_lAverageMode;
    const bool bAverages = lMode && m_dAverageWeight > 0.0;
    const bool bHadAverages = m_lAveragedBins > 0;
    m_lAveragedBins = bAverages ? long(uBins) : 0;
    for (TChannel& channel : m_vChannels) {
        Vec::Copy(channel.peaks.data(), channel.display.data(), uBins);
        if (!bAverages) {
            // Cleared only when averages have just ceased to exist, not at every Publish without
            // them.
            if (bHadAverages)
                channel.averages.Clear();
        } else if (m_bNewAverages) {
            for (size_t k = 0; k < uBins; ++k)
                channel.averages[k] = float(channel.sums[k] / m_dAverageWeight);
            // Turns the mean of the logarithms back into a power.
            if (lMode == 2)
                Vec::Exp2(channel.averages.data(), channel.averages.data(), uBins);
        }
    }
    m_bNewAverages = false;
    m_bWaiting = false;
}

long CSpectrumAnalyzer::GetAverages(long lCapacity, float** ppOut, bool bdB)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (lCapacity < m_lAveragedBins)
        return 0;
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        for (long k = 0; k < m_lAveragedBins; ++k) {
            const float fPower = m_vChannels[c].averages[k];
            ppOut[c][k] = bdB ? FastPowerToDb(fPower) : std::sqrt(fPower);
        }
    return m_lAveragedBins;
}

// Kind 0 draws the peaks, 1 the averages; channel -1 takes the loudest channel in each bin.
// Invalid arguments or missing frequencies give 0 and leave pOut untouched.
long CSpectrumAnalyzer::GetGraphData(long lKind, long lChannel, float* pOut, long lCapacity)
{
    const long lChannels = long(m_vChannels.size());
    float const* const pHz = m_pFrequencies;
    if (!pOut || lChannel < -1 || lChannel >= lChannels || m_lDisplayPoints > lCapacity || !pHz ||
        (lKind != 0 && lKind != 1))
        return 0;
    // Until Process has taken the reset, the published bins may belong to the old order, while the
    // scale below would follow the new one.
    if (m_bReset) {
        Vec::Fill(-FLT_MAX, pOut, Vec::TLen(m_lDisplayPoints));
        return m_lDisplayPoints;
    }
    const std::lock_guard<std::mutex> lock(m_Mutex);
    const long lLast = (1L << m_lOrder) / 2; // Nyquist
    const float fBinsPerHz = float(2 * lLast) * m_pProcData.m_fInvFs;
    const auto bin = [&](long p) {
        const float f = fBinsPerHz * pHz[p];
        // Written so that NaN, like a negative frequency, ends at bin 0 and can't become an index.
        return f > 0.0f ? std::min(f, float(lLast)) : 0.0f;
    };
    const auto power = [&](long k) {
        // The interpolation below asks for bin i + 1, which lies past the end when i is Nyquist.
        k = std::min(k, lLast);
        float f = 0.0f;
        for (long c = std::max(lChannel, 0L); c < (lChannel < 0 ? lChannels : lChannel + 1); ++c)
            f = std::max(f, (lKind ? m_vChannels[c].averages : m_vChannels[c].display)[k]);
        return f;
    };
    long lFrom = m_lDisplayPoints ? long(bin(0)) : 0; // the first bin that no point has shown yet
    for (long p = 0; p < m_lDisplayPoints; ++p) {
        const float f = bin(p), fNext = p + 1 < m_lDisplayPoints ? bin(p + 1) : float(lLast);
        const long i = long(f), lMiddle = long((f + fNext) * 0.5f + 0.5f);
        // Where points are as dense as bins, the curve is interpolated in dB. From lFrom = 10,
        // points at bins 10.3 and 10.6 put lMiddle at 10, and the first mixes 0.7 of bin 10 with
        // 0.3 of bin 11.
        if (lMiddle - lFrom <= 1 && i - lFrom <= 1) {
            const float t = f - float(i);
            pOut[p] = (1.0f - t) * FastPowerToDb(power(i)) + t * FastPowerToDb(power(i + 1));
            lFrom = i + 1;
        } else {
            // Where bins are denser, a point shows the loudest bin up to halfway to the next
            // point, so narrow peaks don't fall between points. From lFrom = 95, points at bins
            // 100 and 110 give bins 95 to 104 to the first, and the next goes on at 105.
            const long lEnd = lMiddle == lFrom ? lMiddle + 1 : lMiddle;
            float fLoudest = 0.0f;
            for (long k = lFrom; k < lEnd; ++k)
                fLoudest = std::max(fLoudest, power(k));
            pOut[p] = FastPowerToDb(fLoudest);
            lFrom = lEnd;
        }
    }
    return m_lDisplayPoints;
}

// The result lies in m_Graph, which the analyser owns and the next call overwrites. lPoints has to
// equal the number of points given to the constructor, otherwise the answer is null.
float* CSpectrumAnalyzer::GetSpectrumGraph(long lPoints, long lChannel, long lKind)
{
    return lPoints == m_lDisplayPoints && GetGraphData(lKind, lChannel, m_Graph.data(), lPoints) ? m_Graph.data()
                                                                                                 : nullptr;
}
}
