/*
 * Convolves each input with its response and crossfades when a new one is loaded. Process cuts a
 * block at segment borders, ProcessPiece stores the input in the histories, and Convolve makes
 * each output from them. In a partly filled segment, the response's first segment works directly
 * on the samples, while the later ones add a tail made once from spectra. A whole segment goes
 * through spectra at once unless the response counts as direct. A kept tail holds for one segment
 * and one response, so its ready flag must fall when either changes.
 */
#include "dsp/filters/FIRFilter.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

// Runs inside the initializer list, so that too many inputs throw before any buffer is sized from
// the count.
static long CheckInputs(long lNumInputs)
{
    if (lNumInputs > CFIRFilter::kMaxChannels)
        throw std::invalid_argument("CFIRFilter: lNumInputs > kMaxChannels");
    return lNumInputs;
}

// There are as many output pointers as the larger count, since ProcessPiece writes one output per
// input unless the mode is kMatrix. At 48 kHz the default fade takes 240 frames, and the next
// pickup waits at least 2400.
CFIRFilter::CFIRFilter(CProcData& procData, long lIRMode, long lNumInputs, long lNumOutputs, long lLongestIR)
    : CGen(procData), m_lIRMode(lIRMode), m_lNumInputs(CheckInputs(lNumInputs)), m_lNumOutputs(lNumOutputs),
      m_lLongestIR(std::max(lLongestIR, 1L)), m_vInputs(size_t(lNumInputs), m_pNullBuf),
      m_vOutputs(size_t(std::max(lNumInputs, lNumOutputs)), m_pDummyBuf),
      m_LoaderFFT(OrderFor(m_lLongestIR + procData.m_lMaxFrames)), m_lFadeLength(long(procData.m_fFs * 0.005f)),
      m_lUpdateInterval(long(procData.m_fFs * 0.05f)), m_vHistory(size_t(lNumInputs)),
      m_vResult(2 * (kFIRSegment + 32)), m_vSpectrum(2 * kFIRSegment), m_vTails(2 * m_vOutputs.size() * kFIRSegment),
      m_vTailReady(2 * m_vOutputs.size())
{
    for (CFIRHistory& history : m_vHistory)
        history.Setup(m_lLongestIR);
    // A mode other than these three leaves no slots, and Process and SetIR then return at once.
    const long lSlots = lIRMode == kOneForAll  ? 1
                        : lIRMode == kSeparate ? lNumInputs
                        : lIRMode == kMatrix   ? lNumInputs * lNumOutputs
                                               : 0;
    for (long i = 0; i < lSlots; ++i)
        m_vSlots.emplace_back(m_lLongestIR);
    m_vTaps.reserve(size_t(m_lLongestIR));
    m_vSplit.reserve(size_t(1) << OrderFor(m_lLongestIR + procData.m_lMaxFrames));
    m_vPower.reserve(m_vSplit.capacity() / 2 + 1);
}

CFIRFilter::TSlot::TSlot(long lLongestIR)
    : m_pFilled(std::make_unique<TRaw>(lLongestIR)), m_NewRaw(std::make_unique<TRaw>(lLongestIR)),
      m_pRaw(std::make_unique<TRaw>(lLongestIR)), m_pSpare(std::make_unique<TFIRResponse>(lLongestIR)),
      m_Loaded(std::make_unique<TFIRResponse>(lLongestIR)), m_pActive(std::make_unique<TFIRResponse>(lLongestIR)),
      m_pIncoming(std::make_unique<TFIRResponse>(lLongestIR))
{}

void CFIRFilter::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vInputs.size())
        m_vInputs[lIndex] = In(pBuffer);
}

void CFIRFilter::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vOutputs.size())
        m_vOutputs[lIndex] = Out(pBuffer);
}

void CFIRFilter::TickleMemory()
{
    for (const CFIRHistory& history : m_vHistory)
        history.TickleMemory();
    TickleMemoryRange(m_vTails.data(), m_vTails.size() * sizeof(float));
}

void CFIRFilter::Reset()
{
    for (CFIRHistory& history : m_vHistory)
        history.Clear();
    std::fill(m_vTailReady.begin(), m_vTailReady.end(), 0);
    m_lPos = m_lHold = 0;
    // Lets the next PickUp switch to a waiting response without a fade and without a hold
    // afterwards.
    m_bFirst = true;
    FinishFade();
}

void CFIRFilter::FinishFade()
{
    for (TSlot& slot : m_vSlots)
        if (slot.m_bFades) {
            slot.m_pActive.swap(slot.m_pIncoming); // the old one goes back with the next change
            slot.m_bFades = false;
        }
    // The swap has changed which response belongs to which tail, so both tails of each output are
    // made anew, even within a segment.
    std::fill(m_vTailReady.begin(), m_vTailReady.end(), 0);
    m_bFading = false;
}

void CFIRFilter::PickUp()
{
    // The flag is taken last: while a hold, a fade or the lock is in the way, it stays set and the
    // response waits for a later block.
    if (m_lHold > 0 || m_bFading || m_lUpdateLock != 0 || !m_bFresh.Take())
        return;
    // A slot without news keeps m_bFades false, and Convolve then uses its active response on both
    // sides of the fade.
    for (TSlot& slot : m_vSlots)
        if (slot.m_Loaded.HasNew()) {
            slot.m_Loaded.Take(slot.m_pIncoming);
            slot.m_bFades = true;
        }
    m_bFading = true;
    m_lFaded = 0;
    if (m_bFirst || m_lFadeLength < 1)
        FinishFade();
    m_lHold = m_bFirst ? 0 : m_lUpdateInterval.Get();
}

void CFIRFilter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!m_lUsed || m_lNumInputs < 1 || m_lNumOutputs < 1 || m_vSlots.empty())
        return;
    PickUp();
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    const long lFrames = m_pProcData.m_lFrames;
    // With segments of 64 frames and m_lPos at 48, a block of 100 frames would fall into pieces of
    // 16, 64 and 20, the second being a whole segment.
    for (long lDone = 0, lPiece; lDone < lFrames; lDone += lPiece) {
        lPiece = std::min(lFrames - lDone, kFIRSegment - m_lPos);
        ProcessPiece(lPiece, lStride, lOffset + lDone * lStride);
    }
    if (lFrames > 0)
        m_bFirst = false;
    m_lHold = std::max(m_lHold - lFrames, 0L);
    // Checked once per block, so a fade may reach its end earlier; the gain in ProcessPiece stays
    // at 1 until then.
    if (m_bFading && m_lFaded >= m_lFadeLength)
        FinishFade();
}

// Processes frames of one segment
void CFIRFilter::ProcessPiece(long lFrames, long lStride, long lOffset)
{
    // All inputs are stored before any output is written, so an output may share its buffer with
    // an input.
    for (long i = 0; i < m_lNumInputs; ++i)
        m_vHistory[i].Add(m_vInputs[i] + lOffset, lStride, m_lPos, lFrames);
    // True only from m_lPos 0, since a piece ends at the segment border. The transform must come
    // before Convolve, which then needs the present segment's spectrum too.
    const bool bWhole = lFrames == kFIRSegment;
    if (bWhole)
        for (CFIRHistory& history : m_vHistory)
            history.Transform(m_FFT);

    const float fStep = 1.0f / float(std::max(m_lFadeLength.Get(), 1L));
    for (long j = 0; j < (m_lIRMode == kMatrix ? m_lNumOutputs : m_lNumInputs); ++j) {
        float* pOut = m_vOutputs[j] + lOffset;
        const float* pOld = Convolve(j, false, bWhole, lFrames);
        if (!m_bFading) {
            for (long i = 0; i < lFrames; ++i)
                pOut[i * lStride] = pOld[i];
            continue;
        }
        const float* pNew = Convolve(j, true, bWhole, lFrames);
        // With a fade of 4 frames the gains are 0.25, 0.5, 0.75 and 1. m_lFaded moves on after the
        // loop, so that all outputs share one ramp.
        for (long i = 0; i < lFrames; ++i)
            pOut[i * lStride] = pOld[i] + std::min(fStep * float(m_lFaded + i + 1), 1.0f) * (pNew[i] - pOld[i]);
    }
    m_lFaded += m_bFading ? lFrames : 0;

    m_lPos += lFrames;
    if (m_lPos < kFIRSegment)
        return;
    m_lPos = 0;
    std::fill(m_vTailReady.begin(), m_vTailReady.end(), 0);
    for (CFIRHistory& history : m_vHistory) {
        if (!bWhole && m_lLongestIR > kFIRSegment) // longer responses will ask for it
            history.Transform(m_FFT);
        history.NextSegment();
    }
}

const float* CFIRFilter::Convolve(long lOut, bool bIncoming, bool bWhole, long lFrames)
{
    // The old and the new response have separate halves, because ProcessPiece still reads the
    // first result after the second call. The 32 extra floats take what AddHead writes beyond
    // lFrames.
    float* pResult = m_vResult.data() + (bIncoming ? kFIRSegment + 32 : 0);
    Vec::Clear(pResult, (unsigned long)lFrames + 32);
    const size_t uTail = size_t(lOut) * 2 + bIncoming;
    float* pTail = &m_vTails[uTail * kFIRSegment];
    const DSPSplitComplex spectrum = { m_vSpectrum.data(), m_vSpectrum.data() + kFIRSegment };
    bool bSpectrum = false, bTail = false;

    const long lFirstInput = m_lIRMode == kMatrix ? 0 : lOut,
               lEndInput = m_lIRMode == kMatrix ? m_lNumInputs : lOut + 1;
    for (long i = lFirstInput; i < lEndInput; ++i) {
        // In a matrix of 2 inputs and 3 outputs, input 1 and output 2 use slot 5.
        const TSlot& slot = m_vSlots[m_lIRMode == kMatrix ? i * m_lNumOutputs + lOut : m_lIRMode == kSeparate ? i : 0];
        const TFIRResponse* pResponse = (bIncoming && slot.m_bFades ? slot.m_pIncoming : slot.m_pActive).get();
        if (!pResponse->m_lLength)
            continue;
        const CFIRHistory& history = m_vHistory[i];
        const bool bHead = !bWhole || pResponse->IsDirect();
        if (bHead)
            history.AddHead(*pResponse, m_lPos, lFrames, pResult);
        if (bHead && pResponse->m_lSegments < 2)
            continue;
        bTail |= !bWhole;
        // The tail depends on finished segments alone, so the first piece computes it for the
        // whole segment and later pieces add their part from m_lPos on.
        if (!bWhole && m_vTailReady[uTail])
            continue;
        if (!bSpectrum)
            m_vSpectrum.Clear();
        bSpectrum = true;
        // Inputs are summed as spectra, so one inverse transform per output is enough. A partial
        // piece starts at response segment 1, as AddHead has done segment 0.
        history.AddSpectrum(*pResponse, bWhole ? 0 : 1, spectrum);
    }
    if (bWhole && bSpectrum)
        AddSegment(spectrum, m_FFT, pResult);
    if (!bTail)
        return pResult;
    if (bSpectrum) {
        Vec::Clear(pTail, kFIRSegment);
        AddSegment(spectrum, m_FFT, pTail);
        m_vTailReady[uTail] = 1;
    }
    Vec::Add(pResult, pTail + m_lPos, pResult, (unsigned long)lFrames);
    return pResult;
}

CFIRFilterFX::CFIRFilterFX(float fFs, long lInputs, long lOutputs, long lMaxFrames, long lLongestIR,
                           CFIRFilter::EIRMode eMode)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Filter(m_ProcData, eMode, lInputs, lOutputs, lLongestIR)
{}

long CFIRFilterFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Filter);
    return 0;
}
}
