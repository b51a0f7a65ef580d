/*
 * Splits the input into bands at adjustable boundaries by running one chain of four biquad
 * sections per band on the same buffers. The setters store a frequency, an order or the bypass,
 * then have CalcFilter set the chains again from what is stored. Process runs the band chains
 * only. The all-pass chains have inputs and memory of their own and run when ProcessAllpass is
 * called, so that a path beside the bands can follow their phase.
 */
#include "dsp/filters/MinimalPhaseCrossover.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace MinimalPhaseCrossoverFilterTypes;

// There is one boundary less than bands. Every section starts switched off, and CalcFilter
// switches on those that have a boundary: the lowest band gets no high pass, the highest no low
// pass, and a single band neither.
CMinimalPhaseCrossoverFilter::CMinimalPhaseCrossoverFilter(CProcData& procData, long lChannels, long lBands,
                                                           TOrder eOrder)
    : m_fFs(procData.m_fFs), m_vFrequency(size_t(std::max(lBands - 1, 0L))), m_eOrder(eOrder)
{
    for (long c = 0; c < lChannels; ++c)
        m_vAllpass.push_back(std::make_unique<CBiquadChain>(1, int(std::max(lBands - 1, 1L)), procData, true, false));
    for (long b = 0; b < lBands; ++b) {
        m_vChains.push_back(std::make_unique<CBiquadChain>(int(lChannels), 4, procData, true, false));
        for (int i = 0; i < 4; ++i)
            m_vChains.back()->SetActive(-1, i, false, false);
    }
    CalcFilter();
}

void CMinimalPhaseCrossoverFilter::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0)
        for (auto& pChain : m_vChains)
            pChain->SetInput(lChannel, pBuffer);
}

void CMinimalPhaseCrossoverFilter::SetOutputForBand(long lChannel, long lBand, float* pBuffer)
{
    if (lBand >= 0 && size_t(lBand) < m_vChains.size())
        m_vChains[lBand]->SetOutput(lChannel, pBuffer);
}

void CMinimalPhaseCrossoverFilter::Reset()
{
    for (auto& pChain : m_vChains)
        pChain->Reset();
    for (auto& pAllpass : m_vAllpass)
        pAllpass->Reset();
}

void CMinimalPhaseCrossoverFilter::Process()
{
    for (auto& pChain : m_vChains)
        pChain->Process();
}

void CMinimalPhaseCrossoverFilter::SetType(TOrder eOrder)
{
    m_eOrder = eOrder;
    CalcFilter();
}

void CMinimalPhaseCrossoverFilter::SetFrequencyForIdx(int iBoundary, float fHz)
{
    // The negated range test also turns away NaN, for which both comparisons are false. An
    // unchanged frequency returns early, which saves setting every boundary again.
    if (iBoundary < 0 || size_t(iBoundary) >= m_vFrequency.size() || !(fHz > 0.0f && fHz < m_fFs) ||
        m_vFrequency[iBoundary] == fHz)
        return;
    m_vFrequency[iBoundary] = fHz;
    CalcFilter();
}

float CMinimalPhaseCrossoverFilter::FrequencyForIdx(int iBoundary)
{
    return iBoundary >= 0 && size_t(iBoundary) < m_vFrequency.size() ? m_vFrequency[iBoundary] : 0.0f;
}

void CMinimalPhaseCrossoverFilter::SetBypass(bool bBypass)
{
    // The flag has to change first. When it is on, CalcFilter returns at once and the sections can
    // be switched off below; when it is off, CalcFilter brings in any order and frequencies stored
    // during the bypass.
    m_bBypass = bBypass;
    CalcFilter();
    if (!bBypass)
        return;
    for (auto& pChain : m_vChains)
        for (int i = 0; i < 4; ++i)
            pChain->SetActive(-1, i, false, false);
    for (auto& pAllpass : m_vAllpass)
        for (size_t i = 0; i < m_vFrequency.size(); ++i)
            pAllpass->SetActive(-1, int(i), false, false);
}

// Second order: two equal first-order poles, and the upper band inverted, or the two would cancel at the boundary.
// Fourth order: two Butterworth sections.
void CMinimalPhaseCrossoverFilter::SetCut(CBiquadChain& chain, int iFirst, long lType, float fHz)
{
    const bool bFourth = m_eOrder == eFourthOrder;
    for (int i = iFirst; i < iFirst + 2; ++i) {
        chain.SetType(-1, i, lType, false);
        chain.SetFrequency(-1, i, fHz, false);
        // With 2 and 1 the denominator is (1 + s)^2, and low pass less high pass gives (1 - s^2) /
        // (1 + s)^2 = (1 - s) / (1 + s), a first-order all pass.
        chain.SetAiBi(-1, i, bFourth ? float(M_SQRT2) : 2.0f, 1.0f, false);
        chain.SetGain(-1, i, !bFourth && lType == eBQHighPass ? -1.0f : 1.0f, true);
        // Second order uses the first section of the pair only, so the gain of -1 inverts once,
        // not twice.
        chain.SetActive(-1, i, bFourth || i == iFirst, false);
    }
}

void CMinimalPhaseCrossoverFilter::CalcFilter()
{
    if (m_bBypass || (m_eOrder != eSecondOrder && m_eOrder != eFourthOrder))
        return;
    // With three bands, boundary 0 sets sections 2 and 3 of band 0 and sections 0 and 1 of band 1;
    // boundary 1 does the same for bands 1 and 2.
    for (size_t i = 0; i < m_vFrequency.size(); ++i) {
        const float fHz = m_vFrequency[i];
        SetCut(*m_vChains[i], 2, eBQLowPass, fHz);
        SetCut(*m_vChains[i + 1], 0, eBQHighPass, fHz);
        // The sum of the two bands: an all pass of half their order with the same poles
        const int iBand = int(i);
        for (auto& pAllpass : m_vAllpass) {
            pAllpass->SetType(-1, iBand, m_eOrder == eFourthOrder ? eBQAllPass2 : eBQAllPass1, false);
            pAllpass->SetQ(-1, iBand, float(M_SQRT1_2), -3.0f, false);
            // The first-order type has its corner at 1.5537 times its frequency
            pAllpass->SetFrequency(-1, iBand, m_eOrder == eFourthOrder ? fHz : fHz / 1.5537f, true);
            pAllpass->SetActive(-1, iBand, true, false);
        }
    }
}

void CMinimalPhaseCrossoverFilter::ProcessAllpass(std::vector<float*>& inputs, std::vector<float*>& outputs)
{
    if (inputs.size() == outputs.size())
        for (size_t c = 0; c < inputs.size(); ++c)
            ProcessAllpass(long(c), inputs[c], outputs[c]);
}

void CMinimalPhaseCrossoverFilter::ProcessAllpass(long lChannel, float* pIn, float* pOut)
{
    for (long c = 0; c < long(m_vAllpass.size()); ++c) {
        if (lChannel != c && lChannel != -1)
            continue;
        // Each of these chains has a single channel, hence index 0 whatever lChannel is.
        m_vAllpass[c]->SetInput(0, pIn);
        if (lChannel == c)
            m_vAllpass[c]->SetOutput(0, pOut);
        m_vAllpass[c]->Process();
    }
}
}
