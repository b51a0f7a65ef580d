/*
 * Rotates the spectra of overlapping frames so that partials stay in phase when the frames are
 * played at another spacing than they were read. PhaseAdjust drives it in a fixed order: Analyse
 * collects power and phase advance by bin, FindRegions assigns bins to peaks, TurnRegions updates
 * one rotation per bin, and Synthesise applies it to each channel. Spectra, powers and rotations
 * carry over from frame to frame, so frames have to come in playing order, and unrelated sound
 * needs Clear or a full reset first. Until a size is set, PhaseAdjust leaves the frames as they
 * are.
 */
#include "analysis/stretch/PhaseVocoderProcessor.h"
#include "dsp/spectral/SplitComplex.h"
#include "dsp/spectral/Turns.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <map>
#include <mutex>
#include <stdexcept>

inline namespace vxdsp {

CEAPhaseVocoderProcessor::CEAPhaseVocoderProcessor(unsigned uChannels)
    : m_uChannels(uChannels), m_vSpectrum(uChannels), m_vBefore(uChannels)
{
    if (!uChannels)
        throw std::invalid_argument("uiNumChannels > 0 required");
}

void CEAPhaseVocoderProcessor::SetFFTSizeAndSamplerate(unsigned& uSize, double)
{
    if (uSize < 2)
        return;
    // Rounds down to a power of two, which the caller gets back: 3000 has 12 bits, so the order is
    // 11 and the size 2048. An unchanged order returns below and so keeps the phases.
    const unsigned uOrder = unsigned(std::bit_width(std::min(uSize, kMaxSize))) - 1;
    uSize = 1u << uOrder;
    if (uOrder == m_uOrder)
        return;
    AllocateMemoryBuffersForFFTSize(int(uSize), int(m_uChannels));
    CreateWindow(m_eWindow, uOrder);
}

void CEAPhaseVocoderProcessor::AllocateMemoryBuffersForFFTSize(int iSize, int iChannels)
{
    const unsigned uSize = unsigned(std::clamp(iSize, 2, int(kMaxSize)));
    const long lChannels = std::clamp(long(iChannels), 1L, long(m_uChannels)), lBins = long(uSize / 2);
    m_Memory.NeedArrayOfBuffers(m_vSpectrum.data(), lChannels, lBins);
    m_Memory.NeedArrayOfBuffers(m_vBefore.data(), lChannels, lBins);
    for (float** pp :
         { &m_pPower, &m_pPowerBefore, &m_pTurn, &m_pNext, &m_pDetune, &m_pShift, &m_pShiftTurn, &m_pScale })
        m_Memory.NeedArrayOfBuffers(pp, 1, lBins);
    for (DSPSplitComplex* p : { &m_Advance, &m_Played, &m_Shifted })
        m_Memory.NeedArrayOfBuffers(p, 1, lBins);
    m_Memory.NeedArrayOfBuffers(&m_pRegion, 1, lBins);
    m_Memory.NeedArrayOfBuffers(&m_pFrame, 1, 2 * lBins);
    m_Memory.ExecuteAllocationAndUpdatePointers();
    m_uOrder = unsigned(std::bit_width(uSize)) - 1;
    m_uBins = 1u << (m_uOrder - 1);
    m_pWindow = SharedWindow(m_eWindow, m_uOrder);
    // Stored phases and powers go by bin and mean nothing at another size, so the next frame has
    // to start afresh.
    m_bFirstFrame = true;
}

void CEAPhaseVocoderProcessor::CreateWindow(ePVWindowtype eType, unsigned uOrder)
{
    if (eType > kSine)
        return;
    m_eWindow = eType;
    if (m_uOrder && uOrder == m_uOrder)
        m_pWindow = SharedWindow(eType, uOrder);
}

CEAPhaseVocoderProcessor::TWindow::TWindow(ePVWindowtype eType, unsigned uOrder)
    : m_Frame(size_t(1) << uOrder), m_First(size_t(1) << uOrder)
{
    const size_t uSize = m_Frame.size();
    const auto hann = [uSize](size_t i) { return 0.5 - 0.5 * std::cos(2.0 * M_PI * double(i) / double(uSize)); };
    for (size_t i = 0; i < uSize; ++i) {
        m_Frame[i] = float(eType == kSine ? std::sin(M_PI * double(i) / double(uSize)) : hann(i));
        // The first frame's window: the full level less the three frames behind it, which lie a quarter apart
        double dLeft = eType == kSine ? 2.0 : 1.5;
        // For size 2 a quarter is 0, and the loop would never end. Sine example, sample 5 of 8: 2
        // - hann(3) - hann(1) = 2 - 0.854 - 0.146 = 1.
        for (size_t k = uSize / 4; uSize >= 4 && k <= std::min(i, 3 * uSize / 4); k += uSize / 4)
            dLeft -= eType == kSine ? hann(i - k) : hann(i - k) * hann(i - k);
        m_First[i] = float(dLeft);
    }
}

std::shared_ptr<const CEAPhaseVocoderProcessor::TWindow> CEAPhaseVocoderProcessor::SharedWindow(ePVWindowtype eType,
                                                                                                unsigned uOrder)
{
    static std::mutex s_Mutex;
    static TForever<std::map<std::pair<ePVWindowtype, unsigned>, std::weak_ptr<const TWindow>>> s_Windows;
    // The lock is held while a window is built, so that two processors asking at once share one.
    // The map only has weak pointers: a window goes with its last processor.
    const std::lock_guard lock(s_Mutex);
    auto& pKept = (*s_Windows)[{ eType, uOrder }];
    std::shared_ptr<const TWindow> pWindow = pKept.lock();
    if (!pWindow)
        pKept = pWindow = std::make_shared<const TWindow>(eType, uOrder);
    return pWindow;
}

void CEAPhaseVocoderProcessor::Clear()
{
    if (!m_bFirstFrame)
        m_Memory.Clear();
    m_bFirstFrame = true;
}

float CEAPhaseVocoderProcessor::MaxFromQuadraticRegression(float a, float b, float c)
{
    // The parabola passes through a, b and c at -1, 0 and 1; c - d - b is its slope at 0. For 1, 3
    // and 2, d is -1.5 and the slope 0.5, so the extremum is at 1/6. A straight line gives 0.
    const float d = (a + c) * 0.5f - b;
    return d == 0.0f ? 0.0f : -(c - d - b) / (2.0f * d);
}

void CEAPhaseVocoderProcessor::PhaseAdjust(float** ppFrames, double dAnalysisHop, double dSynthesisHop,
                                           unsigned uChannels, float fReset)
{
    uChannels = std::min(uChannels, m_uChannels);
    if (!m_uOrder || !uChannels)
        return;
    const bool bFirst = m_bFirstFrame, bMoves = dAnalysisHop > 0.0;
    // A first frame has no predecessor, and while the sound is held, a changed set of channels may
    // lack the stored spectrum to measure against. Both play their phases as analysed.
    if (bFirst || (uChannels != m_uLastChannels && !bMoves))
        fReset = 1.0f;
    m_bFirstFrame = false;
    m_uLastChannels = uChannels;

    for (unsigned c = 0; c < uChannels; ++c)
        Analyse(ppFrames[c], c);
    FindRegions();
    TurnRegions(bMoves ? dAnalysisHop : 0.0, dSynthesisHop, fReset, m_bTransients && !bFirst);
    if (m_dTranspose != 1.0)
        MeasureShift(dSynthesisHop);
    if (IsScaled())
        ScaleBins();

    // Overlapping windows add up to their mean divided by the hop fraction
    const unsigned uSize = FFTSize();
    // Frames are windowed before and after the transforms, so the mean is that of the squared
    // window. With a hop of a quarter, sine windows add up to 0.5 / 0.25 = 2, and the gain is 0.5.
    const float fGain = m_bWindowOutput ? m_fHopFraction / (m_eWindow == kHann ? 0.375f : 0.5f) : 1.0f;
    for (unsigned c = 0; c < uChannels; ++c) {
        float* pFrame = ppFrames[c];
        // The caller's frame is still untouched, because Analyse works on a copy. m_First stands
        // for both windows at once.
        if (bFirst && m_dTranspose == 1.0 && !IsScaled()) { // its phases are as they were
            Vec::Mul(pFrame, m_pWindow->m_First.data(), pFrame, uSize);
            Vec::Scale(pFrame, fGain, pFrame, uSize);
        } else {
            Synthesise(pFrame, c);
            if (m_bWindowOutput)
                Vec::Mul(pFrame, m_pWindow->m_Frame.data(), pFrame, uSize);
            Vec::Scale(pFrame, fGain / float(2 * uSize), pFrame, uSize); // both transforms together gain 2 N
        }
        // Held frames leave m_vBefore alone, so that the same frame is measured against the same
        // predecessor again and yields the same advance each time.
        if (bFirst || bMoves)
            std::swap(m_vSpectrum[c], m_vBefore[c]);
    }
    std::swap(m_pPower, m_pPowerBefore);
    m_bHeld = !bFirst && !bMoves;
}

void CEAPhaseVocoderProcessor::Analyse(float const* pFrame, unsigned uChannel)
{
    const DSPSplitComplex spectrum = m_vSpectrum[uChannel], before = m_vBefore[uChannel];
    Vec::Mul(pFrame, m_pWindow->m_Frame.data(), m_pFrame, FFTSize());
    CopySamplesToData(m_pFrame, &spectrum, long(FFTSize()));
    m_FFT.FwdFFT_R_IP(&spectrum, m_uOrder);

    float *pPower = m_pPower, *pAdvanceRe = m_Advance.re, *pAdvanceIm = m_Advance.im;
    float const *pRe = spectrum.re, *pIm = spectrum.im, *pReBefore = before.re, *pImBefore = before.im;
    for (unsigned i = 0; i < m_uBins; ++i) {
        const float fPower = pRe[i] * pRe[i] + pIm[i] * pIm[i];
        // A product with the conjugate of the earlier spectrum: its angle is the advance of the
        // phase since then. Channel 0 overwrites what the last frame left, so it has to come
        // first.
        const float fRe = pRe[i] * pReBefore[i] + pIm[i] * pImBefore[i];
        const float fIm = pIm[i] * pReBefore[i] - pRe[i] * pImBefore[i];
        const bool bLoudest = uChannel == 0 || fPower > pPower[i];
        pPower[i] = bLoudest ? fPower : pPower[i];
        pAdvanceRe[i] = bLoudest ? fRe : pAdvanceRe[i];
        pAdvanceIm[i] = bLoudest ? fIm : pAdvanceIm[i];
    }
}

void CEAPhaseVocoderProcessor::FindRegions()
{
    const int iBins = int(m_uBins);
    int* pRegion = m_pRegion;
    for (int i = 0; i < iBins; ++i)
        pRegion[i] = i;
    if (m_eLamination == kFree)
        return;
    float const* p = m_pPower;
    int iLast = -1;
    for (int i = 2; i + 3 < iBins; ++i) {
        if (!(p[i] > p[i + 1] && p[i] > p[i - 1]) || p[i + 1] < p[i + 2] || p[i - 1] < p[i - 2])
            continue;
        int iFrom = i - 2, iTo = i + 2;
        if (m_eLamination == kNearestPeak) {
            // Bins between peaks go to the nearer one: with peaks at 10 and 20, bins 11 to 14
            // follow 10, and those from 15 on follow 20. Bins below the first peak follow bin 0,
            // which isn't turned.
            iFrom = iLast < 0 ? i : (iLast + i) / 2;
            std::fill(pRegion + iLast + 1, pRegion + iFrom, std::max(iLast, 0));
        } else if (m_eLamination == kToValleys && !m_bTransients) {
            while (iFrom > 1 && p[iFrom - 1] <= p[iFrom])
                --iFrom;
            while (iTo + 1 < iBins && p[iTo + 1] <= p[iTo])
                ++iTo;
        }
        // Where regions overlap, the later peak wins: peaks at 10 and 14 both reach bin 12, which
        // goes to 14. MeasureShift then passes over peak 10.
        std::fill(pRegion + iFrom, pRegion + iTo + 1, i);
        iLast = i;
    }
}

bool CEAPhaseVocoderProcessor::IsHarmonic(int iBin) const
{
    const float fFrom = m_fToneFrom * float(FFTSize()), fTo = m_fToneTo * float(FFTSize()); // bins
    // The number of the nearest harmonic, at least 1. At size 2048, a tone from 0.010 to 0.011
    // covers 20.5 to 22.5 bins; bin 43 gets number 2, whose span of 41 to 45 is widened by a bin
    // on either side.
    const float fNumber = std::max(std::round(2.0f * float(iBin) / (fFrom + fTo)), 1.0f);
    return fFrom > 0.0f && float(iBin) > fNumber * fFrom - 1.0f && float(iBin) < fNumber * fTo + 1.0f;
}

// A peak's gain holds down to the next valleys
void CEAPhaseVocoderProcessor::ScaleBins()
{
    const int iBins = int(m_uBins);
    float const* const p = m_pPower;
    std::fill_n(m_pScale, m_uBins, m_fRest);
    for (int i = 1; i + 1 < iBins; ++i) {
        // A bin without a peak also points to itself, so the upper neighbour has to point here as
        // well. With kFree no bin passes, and m_fRest holds throughout.
        if (m_pRegion[i] != i || m_pRegion[i + 1] != i)
            continue;
        const float fScale = m_pScale[i] = IsHarmonic(i) ? m_fHarmonics : m_fRest;
        for (int k = i + 1; k < iBins && p[k] <= p[k - 1]; ++k)
            m_pScale[k] = fScale;
        for (int k = i - 1; k > 0 && p[k] <= p[k + 1]; --k)
            m_pScale[k] = fScale;
    }
}

void CEAPhaseVocoderProcessor::TurnRegions(double dAnalysisHop, double dSynthesisHop, float fReset, bool bTransients)
{
    const int iBins = int(m_uBins);
    float *pTurn = m_pTurn, *pNext = m_pNext;
    if (fReset >= 1.0f && !bTransients)
        return Vec::Clear(pTurn, m_uBins);

    // How far each bin would turn if it were a peak
    const double dTurnsPerBin = dAnalysisHop / double(FFTSize());
    // The analysed phases already contain one advance, so only the excess is added: hops of 256
    // and 512 add it once more. The first held frame lies a synthesis hop further on and needs
    // nothing; later ones repeat that frame and need a full advance each.
    const double dStretch = dAnalysisHop > 0.0 ? dSynthesisHop / dAnalysisHop - 1.0 : m_bHeld ? 1.0 : 0.0;
    float const *pRe = m_Advance.re, *pIm = m_Advance.im, *pPower = m_pPower, *pBefore = m_pPowerBefore;
    const double dBins = dAnalysisHop > 0.0 ? 1.0 / dTurnsPerBin : 0.0;
    const float fKept = 1.0f - fReset;
    static constexpr float kSteady = 0.1f; // bins: a partial that holds its pitch sounds on through a transient
    float* pDetune = m_pDetune;
    for (int i = 0; i < iBins; ++i) {
        const double dCentre = dTurnsPerBin * double(i);
        // The angle leaves whole turns open, so the smallest distance from the bin's centre is
        // taken. At size 2048 and hop 512, the centre of bin 10 advances 2.5 turns; a measured
        // -0.4 differs by -2.9, which wraps to 0.1 turns, or 0.4 bins.
        const double dDetune = WrapTurns(double(TurnsOf(pRe[i], pIm[i])) - dCentre);
        const float fDetune = float(dDetune * dBins);
        const bool bSteady = std::abs(fDetune - pDetune[i]) < kSteady;
        pDetune[i] = fDetune;
        const float fKeep = !bTransients ? fKept : pPower[i] > 4.0f * pBefore[i] ? 0.0f : bSteady ? 1.0f : fKept;
        pNext[i] = fKeep * float(WrapTurns(double(pTurn[i]) + dStretch * (dCentre + dDetune)));
    }
    pNext[0] = 0.0f; // the lowest bin has no phase
    int const* pRegion = m_pRegion;
    // The peak's rotation becomes the bin's own, so that a bin which joins another peak in the
    // next frame goes on from what was played.
    for (int i = 0; i < iBins; ++i)
        pTurn[i] = pNext[pRegion[i]];
}

void CEAPhaseVocoderProcessor::Synthesise(float* pFrame, unsigned uChannel)
{
    float const *pRe = m_vSpectrum[uChannel].re, *pIm = m_vSpectrum[uChannel].im, *pTurn = m_pTurn;
    float *pPlayedRe = m_Played.re, *pPlayedIm = m_Played.im;
    for (unsigned i = 0; i < m_uBins; ++i) {
        float fCos, fSin;
        UnitOfTurns(pTurn[i], fCos, fSin);
        pPlayedRe[i] = pRe[i] * fCos - pIm[i] * fSin;
        pPlayedIm[i] = pRe[i] * fSin + pIm[i] * fCos;
    }
    // The gains go by analysed bins, so they have to be applied before the peaks move.
    if (IsScaled()) {
        Vec::Mul(pPlayedRe, m_pScale, pPlayedRe, m_uBins);
        Vec::Mul(pPlayedIm, m_pScale, pPlayedIm, m_uBins);
    }
    if (m_dTranspose != 1.0)
        ShiftPeaks();
    m_FFT.InvFFT_R_IP(&m_Played, m_uOrder);
    CopyDataToSamples(&m_Played, pFrame, long(FFTSize()));
}

// For each peak with two bins on either side: how many bins it moves. Others get 0.
void CEAPhaseVocoderProcessor::MeasureShift(double dSynthesisHop)
{
    int const* r = m_pRegion;
    Vec::Clear(m_pShift, m_uBins);
    for (int i = 2; i + 3 < int(m_uBins); ++i) {
        if (r[i] != i || r[i - 2] != i || r[i + 2] != i)
            continue;
        const float fPeak = float(i) + MaxFromQuadraticRegression(std::sqrt(m_pPower[i - 1]), std::sqrt(m_pPower[i]),
                                                                  std::sqrt(m_pPower[i + 1]));
        // With a factor of 1.5, a peak at 20.4 moves by 10.2 bins. Its higher frequency adds 10.2
        // * 512 / 2048 = 2.55 turns in a hop of 512 at size 2048. These add up from frame to
        // frame, so this runs once a frame, not once a channel.
        const double dShift = (m_dTranspose - 1.0) * double(fPeak);
        m_pShift[i] = float(dShift);
        m_pShiftTurn[i] = float(WrapTurns(double(m_pShiftTurn[i]) + dShift * dSynthesisHop / double(FFTSize())));
    }
}

// Moves peaks to their new frequency, and drops the bins between them
void CEAPhaseVocoderProcessor::ShiftPeaks()
{
    const int iBins = int(m_uBins);
    Vec::Clear(m_Shifted.re, m_uBins);
    Vec::Clear(m_Shifted.im, m_uBins);
    for (int iPeak = 2; iPeak + 3 < iBins; ++iPeak) {
        if (m_pShift[iPeak] == 0.0f)
            continue;
        float fCos, fSin;
        UnitOfTurns(m_pShiftTurn[iPeak], fCos, fSin);
        // A shift of 10.2 takes bin 20 to 30, with 0.8 of its own level and 0.2 of that of bin 19.
        // Rounding down also suits negative shifts: -3.3 becomes -4 and 0.7.
        const float fWhole = std::floor(m_pShift[iPeak]), fPart = m_pShift[iPeak] - fWhole;
        float fBelow = 0.0f; // the level of the bin before, which shares its place
        for (int i = iPeak - 2; i <= iPeak + 2; ++i) {
            const float fRe = m_Played.re[i], fIm = m_Played.im[i], fLevel = std::sqrt(fRe * fRe + fIm * fIm);
            const float fScale = (fLevel + fPart * (fBelow - fLevel)) / (fLevel + 1e-30f);
            fBelow = fLevel;
            if (const int iTo = i + int(fWhole); iTo > 0 && iTo < iBins) {
                m_Shifted.re[iTo] += fScale * (fRe * fCos - fIm * fSin);
                m_Shifted.im[iTo] += fScale * (fRe * fSin + fIm * fCos);
            }
        }
    }
    std::swap(m_Played, m_Shifted);
}
}
