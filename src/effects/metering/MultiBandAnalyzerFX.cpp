/*
 * Measures the sound in a row of frequency bands and passes it through. For each block OnProcess
 * chooses or mixes the sources, runs the bands in use on them, and posts peak or RMS readings
 * under the owner's IDs. Settings that make the drawn graph wrong set a pending flag; the next
 * block takes it and empties the graph's buffers instead of posting.
 */
#include "effects/metering/MultiBandAnalyzerFX.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

CMultiBandAnalyzerFX::CMultiBandAnalyzerFX(float fFs, long lChannels, long lMaxFrames, long lMaxBands)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 64L),
      m_lMaxBands(lMaxBands), m_lBands(lMaxBands), m_Sum(size_t(lMaxFrames))
{
    // Both limits protect fixed arrays, of channels and of bands.
    if (lChannels > kMaxChannels)
        throw std::invalid_argument("CMultiBandAnalyzerFX: channel configuration issue");
    if (lMaxBands > kMaxBands)
        throw std::invalid_argument("CMultiBandAnalyzerFX: too many channels");
    m_abActive.fill(true);
    for (TShared<float>& f : m_afPeaks)
        f = kNoBand;
    for (long b = 0; b < lMaxBands; ++b)
        m_apBands[b] = std::make_unique<CAnalyzerBand>(m_ProcData, lChannels);
    // Comes after the bands are made, because it tunes them.
    SetNumBands(lMaxBands);
}

void CMultiBandAnalyzerFX::CalcFrequencies(long lBands, float* pHz, float& fBandwidth, float& fRatio)
{
    struct TLayout
    {
        long m_lBands;
        int m_iPerOctave;
        float m_fLowest; // its nominal frequency
    };
    static constexpr TLayout kLayouts[] = {
        { 10, 1, 31.5f }, { 11, 1, 15.625f }, { 30, 3, 20.0f }, { 31, 3, 20.0f },    { 32, 3, 15.625f },
        { 60, 6, 20.0f }, { 61, 6, 20.0f },   { 62, 6, 18.0f }, { 63, 6, 15.625f },
    };
    for (TLayout const& layout : kLayouts)
        if (layout.m_lBands == lBands) {
            // iBelow is how many bands lie under 1 kHz. For 31 bands, log2(1000 / 20) * 3 + 0.5 is
            // 17.4, cut to 17: band 17 is exactly 1000 Hz and band 0 about 19.7 Hz.
            const int k = layout.m_iPerOctave, iBelow = int(std::log2(1000.0f / layout.m_fLowest) * float(k) + 0.5f);
            fRatio = std::exp2(1.0f / float(k));
            // Negative here, as bands per octave; the even spacing below gives a positive ratio.
            fBandwidth = -float(k);
            for (long i = 0; i < lBands; ++i)
                pHz[i] = 1000.0f * std::exp2(float(i - iBelow) / float(k));
            return;
        }
    // Other counts are spread evenly in pitch from 20 Hz to 20 kHz: 4 bands have a ratio of 10 and
    // lie at 20, 200, 2000 and 20000 Hz. The max avoids a division by zero for a single band.
    fRatio = fBandwidth = std::pow(1000.0f, 1.0f / float(std::max(lBands - 1, 1L)));
    for (long i = 0; i < lBands; ++i)
        pHz[i] = float(20.0 * std::pow(double(fRatio), double(i)));
}

void CMultiBandAnalyzerFX::SetNumBands(long lBands)
{
    if (lBands < 0 || lBands > m_lMaxBands)
        return;
    m_lBands = lBands;
    float aHz[kMaxBands], fBandwidth = 0.0f, fRatio = 0.0f;
    CalcFrequencies(lBands, aHz, fBandwidth, fRatio);
    for (long b = 0; b < lBands; ++b) {
        m_apBands[b]->SetCenterFrequency(aHz[b]);
        m_apBands[b]->SetRelBandwidth(fBandwidth);
    }
    // Band numbers now stand for other frequencies, so what was drawn no longer fits.
    m_bGraphPending = true;
}

void CMultiBandAnalyzerFX::SetInputMode(long lMode)
{
    // With one input there is no second channel to choose and nothing to sum.
    m_lInputMode = m_lNumInputs == 1 ? long(kFirst) : lMode;
    // Bands beyond the present count are set too, so that they are right when SetNumBands brings
    // them in.
    for (long b = 0; b < m_lMaxBands; ++b)
        m_apBands[b]->SetInputMode(m_lInputMode == kLoudest ? 3 : 0);
    Reset();
}
void CMultiBandAnalyzerFX::SetRMSMode(long lMode)
{
    for (long b = 0; b < m_lMaxBands; ++b)
        m_apBands[b]->SetRMSMode(lMode);
}
void CMultiBandAnalyzerFX::SetRMSEnabled(bool bOn)
{
    m_bRMS = bOn;
    m_bLivePending = true;
}
void CMultiBandAnalyzerFX::SetPeakHoldTime(float fMilliseconds)
{
    for (long b = 0; b < m_lMaxBands; ++b)
        m_apBands[b]->SetPeakHoldTime(fMilliseconds);
}
void CMultiBandAnalyzerFX::SetChannelActive(long lChannel, bool bOn)
{
    if (lChannel >= 0 && lChannel < m_lNumInputs)
        m_abActive[lChannel] = bOn;
}

void CMultiBandAnalyzerFX::Reset()
{
    for (long b = 0; b < m_lBands; ++b) {
        m_apBands[b]->Reset();
        m_afPeaks[b] = kNoBand;
    }
    m_bGraphPending = true;
}
// Unlike Reset, this sets no pending flag, so the graph is not emptied.
void CMultiBandAnalyzerFX::ResetNoProcess()
{
    for (long b = 0; b < m_lBands; ++b) {
        m_apBands[b]->ResetNoProcess();
        m_afPeaks[b] = kNoBand;
    }
}
void CMultiBandAnalyzerFX::PeakHoldReset()
{
    for (long b = 0; b < m_lBands; ++b) {
        m_apBands[b]->PeakHoldReset();
        UISyncManager::SharedInstance(0)->ResetParameterBuffer(m_aPeakHold[b]);
    }
}
void CMultiBandAnalyzerFX::ResetGraph(bool bHeldToo)
{
    // Goes over all bands, not just those in use, because a smaller band count leaves old values
    // in the buffers above it. An ID of 0 is skipped, which is also how held peaks are left out.
    for (size_t b = 0; b < size_t(m_lMaxBands); ++b)
        for (UISyncManager::TID id : { m_aPeak[b], m_aRMS[b], bHeldToo ? m_aPeakHold[b] : 0 })
            if (id != 0)
                UISyncManager::SharedInstance(0)->ResetParameterBuffer(id);
}

float CMultiBandAnalyzerFX::GetCenterFrequency(long lBand) const
{
    return Has(lBand) ? m_apBands[lBand]->GetCenterFrequency() : -1.0f;
}
float CMultiBandAnalyzerFX::GetPeak(long lBand) const { return Has(lBand) ? float(m_afPeaks[lBand]) : kNoBand; }
float CMultiBandAnalyzerFX::GetPeakHold(long lBand) const
{
    return Has(lBand) ? m_apBands[lBand]->GetPeakHold() : kNoBand;
}
float CMultiBandAnalyzerFX::GetRMS(long lBand) const
{
    return Has(lBand) && m_bRMS ? m_apBands[lBand]->GetRMS() : kNoBand;
}

// Collects the signals for the bands in m_apSources, and answers how many there are
long CMultiBandAnalyzerFX::CollectSources(TProcessInfo* pInfo)
{
    long lSources = 0;
    // kFirst and kSecond are 0 and 1, so the mode itself is the channel number; the later modes
    // take all active channels.
    for (long c = 0; c < m_lNumInputs; ++c)
        if (m_abActive[c] && pInfo->m_ppInputs[c] && (m_lInputMode > kSecond || c == m_lInputMode))
            m_apSources[lSources++] = pInfo->m_ppInputs[c];
    if (m_lInputMode == kMonoSum && lSources > 1) {
        const auto uFrames = Vec::TLen(pInfo->m_lFrames);
        Vec::Add(m_apSources[0], m_apSources[1], m_Sum.data(), uFrames);
        for (long i = 2; i < lSources; ++i)
            Vec::Add(m_Sum.data(), m_apSources[i], m_Sum.data(), uFrames);
        // Dividing by the number of sources makes a mean, so channels that are off don't make it
        // quieter.
        Vec::Scale(m_Sum.data(), 1.0f / float(lSources), m_Sum.data(), uFrames);
        m_apSources[0] = m_Sum.data();
        lSources = 1;
    }
    // The bands need at least one input, so with no channel to measure they get the null buffer.
    if (lSources == 0)
        m_apSources[lSources++] = CGen::m_pNullBuf;
    return lSources;
}

long CMultiBandAnalyzerFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    const long lSources = CollectSources(pInfo), lBands = m_lBands;
    const bool bAnew = m_bGraphPending.Take(), bLiveAnew = m_bLivePending.Take(), bPost = !bAnew && !bLiveAnew;
    for (long b = 0; b < lBands; ++b) {
        CAnalyzerBand& band = *m_apBands[b];
        if (m_lInputMode == kLoudest)
            band.SetNumActiveChannels(lSources);
        for (long i = 0; i < lSources; ++i)
            band.SetInput(i, m_apSources[i]);
        band.Process();
        if (bPost) // else the next block posts it
            m_afPeaks[b] = band.GetAndResetPeak();
    }
    Bypass(pInfo, -1);
    if (!bPost) {
        // Held peaks are emptied only after a reset or a new band count; switching RMS keeps them.
        ResetGraph(bAnew);
        return pInfo->m_lFrames;
    }
    const auto post = [=](UISyncManager::TID id, float f) {
        if (id != 0)
            UISyncManager::SharedInstance(0)->SetValueAtSamplePosition(id, double(f),
                                                                       pInfo->m_lPosition + pInfo->m_lFrames, 0.0);
    };
    for (size_t b = 0; b < size_t(lBands); ++b) {
        post(m_aPeakHold[b], m_afPeaks[b]);
        // Just one of the live curves gets values, as SetRMSEnabled chose. The hold ID gets the
        // block's peak either way.
        if (m_bRMS)
            post(m_aRMS[b], GetRMS(long(b)));
        else
            post(m_aPeak[b], m_afPeaks[b]);
    }
    return pInfo->m_lFrames;
}
}
