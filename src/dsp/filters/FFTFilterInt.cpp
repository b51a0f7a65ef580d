#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/FFTFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

CFFTFilterInt::CFFTFilterInt(CProcData& procData, long lChannels, long lFFTOrder, long lIROrder, long lBands)
    : CGen(procData), m_lChannels(std::min(lChannels, kMaxChannels)), m_lBands(lBands),
      m_vInputs(size_t(m_lChannels), m_pNullBuf), m_vOutputs(size_t(m_lChannels * lBands)),
      m_vNew(size_t(procData.m_lMaxFrames * lBands)), m_TakeOver(CGlide::Frames(20.0f, procData.m_fFs))
{
    for (long c = 0; c < m_lChannels; ++c)
        m_vFilters.push_back(std::make_unique<CFFTFilter>(procData, kSlots * lBands, lFFTOrder, lIROrder));
    EnableSlots();
}

CFFTFilterInt::~CFFTFilterInt() = default;

void CFFTFilterInt::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_vInputs[lChannel] = In(pBuffer);
}

void CFFTFilterInt::SetOutputForBand(long lChannel, long lBand, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels && lBand >= 0 && lBand < m_lBands)
        m_vOutputs[lChannel * m_lBands + lBand] = pBuffer;
}

long CFFTFilterInt::GetLatency() { return m_vFilters.empty() ? 0 : m_vFilters[0]->GetLatency(); }
long CFFTFilterInt::GetIRLength() { return m_vFilters.empty() ? 0 : m_vFilters[0]->GetIRLength(); }

// Calls load(filter, channel, band, output) for each channel and band
template <class F> void CFFTFilterInt::Load(F&& load)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    for (long c = 0; c < m_lChannels; ++c)
        for (long b = 0; b < m_lBands; ++b)
            load(*m_vFilters[c], c, b, Output(m_lSpare, b));
    m_bPending = true;
}

void CFFTFilterInt::SetIR(long lChannels, long lCount, float** ppfIRs, bool bMinPhase)
{
    Load([&](CFFTFilter& f, long c, long, long lOutput) {
        f.SetIR(lOutput, lCount, ppfIRs[lChannels == m_lChannels ? c : 0], bMinPhase);
    });
}

void CFFTFilterInt::SetMagSpectrum(long lChannels, long lBins, float** ppfMags, bool bMinPhase)
{
    Load([&](CFFTFilter& f, long c, long, long lOutput) {
        f.SetMagSpectrum(lOutput, lBins, ppfMags[lChannels == m_lChannels ? c : 0], bMinPhase);
    });
}

void CFFTFilterInt::SetResponse(long lChannels, long lPoints, float* pfFreqs, float** ppfMags, bool bMinPhase)
{
    Load([&](CFFTFilter& f, long c, long, long lOutput) {
        f.SetMagResponse(lOutput, lPoints, pfFreqs, ppfMags[lChannels == m_lChannels ? c : 0], bMinPhase);
    });
}

void CFFTFilterInt::SetBandIRs(long lCount, float** ppfIRs)
{
    Load([&](CFFTFilter& f, long, long b, long lOutput) { f.SetIR(lOutput, lCount, ppfIRs[b], false); });
}

void CFFTFilterInt::EnableSlots()
{
    for (auto& pFilter : m_vFilters)
        for (long s = 0; s < kSlots; ++s)
            for (long b = 0; b < m_lBands; ++b)
                pFilter->EnableOutput(Output(s, b), s == m_lCurrent || s == m_lIncoming);
}

void CFFTFilterInt::Reset()
{
    for (auto& pFilter : m_vFilters)
        pFilter->Reset();
    if (m_lIncoming >= 0) {
        m_lCurrent = std::exchange(m_lIncoming, -1);
        m_TakeOver.Stop();
        EnableSlots();
    }
    m_bJustReset = true;
}

void CFFTFilterInt::TakeResponse()
{
    if (m_lIncoming >= 0 || !m_bPending)
        return;
    const std::unique_lock<std::mutex> lock(m_Mutex, std::try_to_lock);
    if (!lock.owns_lock())
        return;
    m_bPending = false;
    const long lTaken = m_lSpare;
    m_lSpare = (lTaken + 1) % kSlots; // in turn, so that it is neither of the other two
    if (m_bJustReset) {
        m_lCurrent = lTaken;
    } else { // the first one too: it comes in from silence
        m_lIncoming = lTaken;
        m_TakeOver.Begin(GetLatency()); // the convolution has the past; it only lacks the block in progress
    }
    EnableSlots();
}

void CFFTFilterInt::Process()
{
    if (!m_lUsed)
        return;
    TakeResponse();
    const long lFrames = m_pProcData.m_lFrames, lMaxFrames = m_pProcData.m_lMaxFrames;
    const TRamp share = m_TakeOver.Next(lFrames);
    for (long c = 0; c < m_lChannels; ++c) {
        CFFTFilter& filter = *m_vFilters[c];
        float** ppOut = &m_vOutputs[c * m_lBands];
        if (std::all_of(ppOut, ppOut + m_lBands, [](float* p) { return !p; }))
            continue;
        filter.SetInput(0, m_vInputs[c]);
        for (long b = 0; b < m_lBands; ++b) {
            if (m_lCurrent >= 0)
                filter.SetOutput(Output(m_lCurrent, b), ppOut[b]);
            if (m_lIncoming >= 0)
                filter.SetOutput(Output(m_lIncoming, b), &m_vNew[b * lMaxFrames]);
        }
        filter.Process();
        for (long b = 0; b < m_lBands; ++b) {
            float* pOut = ppOut[b];
            if (pOut && m_lCurrent < 0)
                Vec::Clear(pOut, (unsigned long)lFrames);
            if (pOut && m_lIncoming >= 0)
                share.Mix(pOut, &m_vNew[b * lMaxFrames], pOut, lFrames);
        }
    }
    m_bJustReset &= lFrames < 1;
    if (m_lIncoming >= 0 && !m_TakeOver.Runs()) {
        m_lCurrent = std::exchange(m_lIncoming, -1);
        EnableSlots();
    }
}

CFFTFilterFX::CFFTFilterFX(float fFs, long lChannels, long lMaxFrames, long lFFTOrder, long lIROrder)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
      m_Filter(m_ProcData, lChannels, lFFTOrder, lIROrder)
{}

long CFFTFilterFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Filter);
    return 0;
}
}
