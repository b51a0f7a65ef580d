#include "analysis/stretch/PhaseVocoderProcessor.h"
#include "dsp/spectral/SplitComplex.h"
#include "dsp/spectral/Turns.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <map>
#include <mutex>
#include <stdexcept>

CEAPhaseVocoderProcessor::CEAPhaseVocoderProcessor(unsigned uChannels)
    : m_uChannels(uChannels), m_vAnalysed(uChannels), m_vPlayed(uChannels), m_vMagnitude(uChannels),
      m_vShiftPhase(uChannels)
{
    if (!uChannels)
        throw std::invalid_argument("uiNumChannels > 0 required");
}

void CEAPhaseVocoderProcessor::SetFFTSizeAndSamplerate(unsigned& uSize, double)
{
    if (uSize < 2)
        return;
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
    for (auto* pvArrays : { &m_vAnalysed, &m_vPlayed, &m_vMagnitude, &m_vShiftPhase })
        m_Memory.NeedArrayOfBuffers(pvArrays->data(), lChannels, lBins);
    m_Memory.NeedArrayOfBuffers(&m_pFrame, 1, 2 * lBins);
    for (float** pp : { &m_pMagnitude, &m_pPhase, &m_pTurn })
        m_Memory.NeedArrayOfBuffers(pp, 1, lBins);
    m_Memory.NeedArrayOfBuffers(&m_pRegion, 1, lBins);
    m_Memory.NeedArrayOfBuffers(&m_Spectrum, 1, lBins);
    m_Memory.NeedArrayOfBuffers(&m_Shifted, 1, lBins);
    m_Memory.ExecuteAllocationAndUpdatePointers();
    m_uOrder = unsigned(std::bit_width(uSize)) - 1;
    m_uBins = 1u << (m_uOrder - 1);
    m_pWindow = SharedWindow(m_eWindow, m_uOrder);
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
        // What the three frames behind the first one, a quarter apart, leave of the full level
        double dLeft = eType == kSine ? 2.0 : 1.5;
        for (size_t k = uSize / 4; uSize >= 4 && k <= std::min(i, 3 * uSize / 4); k += uSize / 4)
            dLeft -= eType == kSine ? hann(i - k) : hann(i - k) * hann(i - k);
        m_First[i] = float(dLeft);
    }
}

std::shared_ptr<const CEAPhaseVocoderProcessor::TWindow> CEAPhaseVocoderProcessor::SharedWindow(ePVWindowtype eType,
                                                                                                unsigned uOrder)
{
    static std::mutex s_Mutex;
    static std::map<std::pair<ePVWindowtype, unsigned>, std::weak_ptr<const TWindow>> s_Windows;
    const std::lock_guard lock(s_Mutex);
    auto& pKept = s_Windows[{ eType, uOrder }];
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

void CEAPhaseVocoderProcessor::ConvertMSLR(float** ppChannels, unsigned uFrames)
{
    float *pA = ppChannels[0], *pB = ppChannels[1];
    for (unsigned i = 0; i < uFrames; ++i) {
        const float a = pA[i], b = pB[i];
        pA[i] = a + b;
        pB[i] = a - b;
    }
}

float CEAPhaseVocoderProcessor::MaxFromQuadraticRegression(float a, float b, float c)
{
    const float d = (a + c) * 0.5f - b;
    return d == 0.0f ? 0.0f : -(c - d - b) / (2.0f * d);
}

void CEAPhaseVocoderProcessor::PhaseAdjust(float** ppFrames, double dAnalysisHop, double dSynthesisHop,
                                           unsigned uChannels, float fReset)
{
    if (!m_uOrder)
        return;
    uChannels = std::min(uChannels, m_uChannels);
    const bool bFirst = m_bFirstFrame;
    if (bFirst || (uChannels != m_uLastChannels && dAnalysisHop == 0.0))
        fReset = 1.0f;
    m_bFirstFrame = false;
    m_uLastChannels = uChannels;
    const THops hops = { std::max(dAnalysisHop, 0.0), dSynthesisHop, fReset, m_bTransients && !bFirst };

    const unsigned uSize = FFTSize();
    const bool bStereo = uChannels == 2;
    // Both transforms together gain 2 N; overlapping windows add up to their mean over the hop
    float fGain = m_bWindowOutput ? m_fHopFraction / (m_eWindow == kHann ? 0.375f : 0.5f) : 1.0f;
    if (bStereo) {
        ConvertMSLR(ppFrames, uSize);
        fGain *= 0.5f;
    }
    for (unsigned c = 0; c < uChannels; ++c) {
        float* pFrame = ppFrames[c];
        Analyse(pFrame);
        FindRegions();
        TurnPhases(c, hops);
        if (bFirst && m_dTranspose == 1.0) { // its phases are as they were
            Vec::Mul(pFrame, m_pWindow->m_First.data(), pFrame, uSize);
            Vec::Scale(pFrame, fGain, pFrame, uSize);
            continue;
        }
        Synthesise(c, pFrame, dSynthesisHop);
        if (m_bWindowOutput)
            Vec::Mul(pFrame, m_pWindow->m_Frame.data(), pFrame, uSize);
        Vec::Scale(pFrame, fGain / float(2 * uSize), pFrame, uSize);
    }
    if (bStereo)
        ConvertMSLR(ppFrames, uSize);
}

void CEAPhaseVocoderProcessor::Analyse(float const* pFrame)
{
    Vec::Mul(pFrame, m_pWindow->m_Frame.data(), m_pFrame, FFTSize());
    CopySamplesToData(m_pFrame, &m_Spectrum, long(FFTSize()));
    m_FFT.FwdFFT_R_IP(&m_Spectrum, m_uOrder);
    float const *pRe = m_Spectrum.re, *pIm = m_Spectrum.im;
    float *pMagnitude = m_pMagnitude, *pPhase = m_pPhase;
    for (unsigned i = 0; i < m_uBins; ++i) {
        const float fRe = pRe[i], fIm = pIm[i];
        pMagnitude[i] = std::sqrt(fRe * fRe + fIm * fIm);
        pPhase[i] = TurnsOf(fRe, fIm);
    }
    m_pMagnitude[0] = std::abs(m_Spectrum.re[0]); // the lowest bin is packed with the highest one
}

void CEAPhaseVocoderProcessor::FindRegions()
{
    const int iBins = int(m_uBins);
    int* pRegion = m_pRegion;
    for (int i = 0; i < iBins; ++i)
        pRegion[i] = i;
    if (m_eLamination == kFree)
        return;
    float const* m = m_pMagnitude;
    int iLast = -1;
    for (int p = 0; p + 2 < iBins; ++p) {
        if (!(m[p] > m[p + 1]) || (p && !(m[p] > m[p - 1])))
            continue;
        if (m[p + 1] < m[p + 2] || (p > 1 && m[p - 1] < m[p - 2]))
            continue;
        int iFrom = std::max(p - 2, 0);
        if (m_eLamination == kNearestPeak) {
            iFrom = iLast < 0 ? p : (iLast + p) / 2;
            std::fill(pRegion + iLast + 1, pRegion + iFrom, iLast);
        }
        std::fill(pRegion + iFrom, pRegion + std::min(p + 3, iBins), p);
        iLast = p;
    }
    pRegion[iBins - 2] = iBins - 2;
    pRegion[iBins - 1] = iBins - 1;
}

void CEAPhaseVocoderProcessor::TurnPhases(unsigned uChannel, const THops& hops)
{
    float *pAnalysed = m_vAnalysed[uChannel], *pPlayed = m_vPlayed[uChannel], *pBefore = m_vMagnitude[uChannel];
    float *pPhase = m_pPhase, *pTurn = m_pTurn;
    float const* pMagnitude = m_pMagnitude;
    const unsigned uBins = m_uBins;
    const bool bMoves = hops.m_dAnalysis != 0.0;

    if (hops.m_fReset >= 1.0f && !hops.m_bTransients) {
        Vec::Copy(pPhase, pAnalysed, uBins);
        Vec::Copy(pPhase, pPlayed, uBins);
    } else {
        // How far each bin would turn if it were a peak
        const double dTurnsPerBin = hops.m_dAnalysis / double(FFTSize());
        const double dStretch = bMoves ? hops.m_dSynthesis / hops.m_dAnalysis : 1.0;
        const double dReset = double(hops.m_fReset);
        const bool bTransients = hops.m_bTransients;
        for (int i = 0; i < int(uBins); ++i) {
            const double dPhase = double(pPhase[i]);
            const double dCentre = dTurnsPerBin * double(i);
            const double dDetune = WrapTurns(dPhase - double(pAnalysed[i]) - dCentre);
            const double dNext = WrapTurns(double(pPlayed[i]) + dStretch * (dCentre + dDetune));
            const double dGrown = pMagnitude[i] > 2.0f * pBefore[i] ? 1.0 : 0.0;
            const double dBack = (bTransients ? dGrown : dReset) * WrapTurns(dPhase - dNext);
            pTurn[i] = float(dNext + dBack - dPhase);
        }
        pTurn[0] = 0.0f;
        if (bMoves)
            Vec::Copy(pPhase, pAnalysed, uBins);
        int const* pRegion = m_pRegion;
        for (unsigned i = 0; i < uBins; ++i)
            pPhase[i] = WrapTurns(pPhase[i] + pTurn[pRegion[i]]);
        Vec::Copy(pPhase, pPlayed, uBins);
    }
    Vec::Copy(pMagnitude, pBefore, uBins);
}

void CEAPhaseVocoderProcessor::Synthesise(unsigned uChannel, float* pFrame, double dSynthesisHop)
{
    const float fLowest = m_Spectrum.re[0], fHighest = m_Spectrum.im[0];
    float *pRe = m_Spectrum.re, *pIm = m_Spectrum.im;
    float const* pPhase = m_pPhase;
    for (unsigned i = 0; i < m_uBins; ++i)
        UnitOfTurns(pPhase[i], pRe[i], pIm[i]);
    if (m_dTranspose == 1.0) {
        Vec::Mul(pRe, m_pMagnitude, pRe, m_uBins);
        Vec::Mul(pIm, m_pMagnitude, pIm, m_uBins);
        pRe[0] = fLowest;
        pIm[0] = fHighest;
    } else {
        ShiftPeaks(uChannel, dSynthesisHop);
    }
    m_FFT.InvFFT_R_IP(&m_Spectrum, m_uOrder);
    CopyDataToSamples(&m_Spectrum, pFrame, long(FFTSize()));
}

// Peaks with two bins on either side move to their new frequency; what lies between them goes
void CEAPhaseVocoderProcessor::ShiftPeaks(unsigned uChannel, double dSynthesisHop)
{
    const int iBins = int(m_uBins);
    float const* m = m_pMagnitude;
    Vec::Clear(m_Shifted.re, m_uBins);
    Vec::Clear(m_Shifted.im, m_uBins);
    for (int p = 2; p + 3 < iBins; ++p) {
        if (m_pRegion[p] != p || m_pRegion[p - 2] != p || m_pRegion[p + 2] != p)
            continue;
        const double dMove =
            (m_dTranspose - 1.0) * double(float(p) + MaxFromQuadraticRegression(m[p - 1], m[p], m[p + 1]));
        float& fPhase = m_vShiftPhase[uChannel][p];
        fPhase = float(WrapTurns(double(fPhase) + dMove * dSynthesisHop / double(FFTSize())));
        float fCos, fSin;
        UnitOfTurns(fPhase, fCos, fSin);

        const int iMove = int(std::floor(dMove));
        const float fBeyond = float(dMove - std::floor(dMove)); // shared with the next bin
        for (int i = -2; i <= 2; ++i) {
            const int iTo = p + i + iMove;
            if (iTo < 1 || iTo >= iBins)
                continue;
            const float fLevel = m[p + i] + (i > -2 ? fBeyond * (m[p + i - 1] - m[p + i]) : -fBeyond * m[p + i]);
            const float fRe = m_Spectrum.re[p + i], fIm = m_Spectrum.im[p + i];
            m_Shifted.re[iTo] += fLevel * (fRe * fCos - fIm * fSin);
            m_Shifted.im[iTo] += fLevel * (fRe * fSin + fIm * fCos);
        }
    }
    std::swap(m_Spectrum, m_Shifted);
}
