/*
 * Measures the level of one frequency band by sending the chosen inputs through a chain of three
 * biquad sections into a meter. The setters for frequency, bandwidth and type recompute the whole
 * filter, those for inputs and modes the routing. Process forms the mean if that mode is set, then
 * filters, then meters. The buffers in m_vBands link these stages: the filter writes them, the
 * meter reads them, and the first one also holds the mean.
 */
#include "dsp/spectral/AnalyzerBand.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// There is at least one input, whatever lChannels says, so m_vBands[0] exists for the mean. The
// filter and the meter are given raw pointers into m_vBands, so its buffers must not be
// reallocated later.
CAnalyzerBand::CAnalyzerBand(CProcData& procData, long lChannels)
    : CGen(procData), m_vInputs(size_t(std::max(lChannels, 1L)), m_pNullBuf), m_vBands(m_vInputs.size()),
      m_Filter(int(m_vInputs.size()), 3, procData, false, false), m_Meter(procData, long(m_vInputs.size()), false),
      m_lActive(long(m_vInputs.size()))
{
    m_Filter.SetTransposed(true);
    m_Filter.SetDoublePrecision(true);
    for (size_t c = 0; c < m_vBands.size(); ++c) {
        m_vBands[c].Allocate(size_t(std::max(procData.m_lMaxFrames, int64_t(1))));
        m_Filter.SetOutput(long(c), m_vBands[c].data());
        m_Meter.SetInput(long(c), m_vBands[c].data());
    }
    SetFilterParams();
    SetInputMode(m_lInputMode);
    Reset();
}

void CAnalyzerBand::Reset()
{
    m_Meter.Reset();
    m_Filter.Reset();
}

void CAnalyzerBand::ResetNoProcess()
{
    m_Meter.ResetNoProcess();
    m_Filter.Reset();
}

void CAnalyzerBand::SetCenterFrequency(float fHz)
{
    m_fFrequency = fHz;
    SetFilterParams();
}

void CAnalyzerBand::SetRelBandwidth(float fBandwidth)
{
    m_fBandwidth = fBandwidth;
    SetFilterParams();
}

void CAnalyzerBand::SetFilterType(TFilterType eType)
{
    m_eType = eType;
    SetFilterParams();
}

void CAnalyzerBand::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= long(m_vInputs.size()))
        return;
    m_vInputs[lChannel] = In(pBuffer);
    // Routes again, as the filter was given the channel's old pointer.
    SetInputMode(m_lInputMode);
}

void CAnalyzerBand::SetMeasured(long lChannels)
{
    m_Filter.SetNumChannels(int(lChannels));
    m_Meter.SetNumActiveInputs(lChannels);
}

// A mode that can't be met leaves the old routing in place: with two inputs, -1 selects input 1,
// while -2 and 4 change nothing.
void CAnalyzerBand::SetInputMode(long lMode)
{
    const long lChannels = long(m_vInputs.size()), lInput = lMode < 0 ? -lMode : lMode;
    if (lMode == 2) {
        // The filter works in place here: this buffer is its output for channel 0 too.
        m_Filter.SetInput(0, m_vBands[0].data());
        SetMeasured(1);
    } else if (lMode == 3) {
        for (long c = 0; c < m_lActive; ++c)
            m_Filter.SetInput(c, m_vInputs[c]);
        SetMeasured(m_lActive);
    } else if (lMode < 2 && lInput < lChannels) {
        m_Filter.SetInput(0, m_vInputs[lInput]);
        SetMeasured(1);
    } else
        return;
    m_lInputMode = lMode;
    m_bMean = lMode == 2;
}

void CAnalyzerBand::SetNumActiveChannels(long lChannels)
{
    if (lChannels < 1 || lChannels > long(m_vInputs.size())) {
        SetInput(0, nullptr);
        return;
    }
    m_lActive = lChannels;
    SetInputMode(m_lInputMode);
}

void CAnalyzerBand::SetRMSMode(long lMode)
{
    if (lMode != 0 && lMode != 1)
        return;
    m_Meter.SetRMSTimes(lMode ? 2 : 1, 100.0f, 100.0f);
    // m_lRMSMode starts at 2, so the first valid call resets the meter even for mode 0.
    if (lMode != m_lRMSMode)
        m_Meter.Reset();
    m_lRMSMode = lMode;
}

void CAnalyzerBand::SetFilterParams()
{
    if (m_eType == eBandPass) { // a third-order Butterworth low pass, transformed to a band pass
        // For -3, x is 2^(1/6) = 1.1225 and the width 1.1225 - 0.8909 = 0.2316 times the
        // frequency. A bandwidth of 0.25 gives 2 * 0.5 = 1.
        const float x = std::exp2(-0.5f / m_fBandwidth);
        const float fWidth = m_fBandwidth < 0.0f ? x - 1.0f / x : 2.0f * std::sqrt(m_fBandwidth);
        // A band above Nyquist would be unstable
        const float fAngle = float(M_PI * std::clamp(m_fFrequency / m_pProcData.m_fFs, 1e-5f, 0.49f));
        // Makes up for the bilinear transform, which squeezes high frequencies. At a quarter of
        // the sample rate the factor is tan(pi/4) / (pi/4) = 1.27. The lower clamp keeps the
        // divisor off zero.
        const float B = fWidth * std::tan(fAngle) / fAngle;
        float ai1, bi1, ai2, bi2, fGain;
        m_Filter.GetAiBiLP2BP(1.0f, 1.0f, B, ai1, bi1, ai2, bi2, fGain);
        const float aSections[3][3] = { { B, 1.0f, B }, { ai1, bi1, fGain }, { ai2, bi2, 1.0f } };
        for (int i = 0; i < 3; ++i) {
            m_Filter.SetActive(-1, i, true, false);
            m_Filter.SetType(-1, i, eBQBandPass2, false);
            m_Filter.SetFrequency(-1, i, m_fFrequency, false);
            m_Filter.SetAiBi(-1, i, aSections[i][0], aSections[i][1], false);
            m_Filter.SetGain(-1, i, aSections[i][2], true);
        }
    } else if (m_eType == eHighPass || m_eType == eLowPass) {
        for (int i = 0; i < 2; ++i) {
            m_Filter.SetActive(-1, i, true, false);
            m_Filter.SetType(-1, i, m_eType == eHighPass ? eBQHighPass : eBQLowPass, false);
            m_Filter.SetFrequency(-1, i, m_fFrequency, false);
            m_Filter.SetGain(-1, i, 1.0f, false);
            m_Filter.SetQ_VariButtN(-1, i, 0.707f, 4, i + 1, true);
        }
        // The band pass needs three sections, these types only two: after a change of type the
        // third would go on filtering.
        m_Filter.SetActive(-1, 2, false, true);
    }
}

void CAnalyzerBand::Process()
{
    if (!m_lUsed)
        return;
    if (m_bMean) {
        const Vec::TLen n = Vec::TLen(m_pProcData.m_lFrames);
        float* const pMean = m_vBands[0].data();
        int iInputs = 0;
        // Inputs still at m_pNullBuf don't count: 0.2, 0.6 and an unconnected third give 0.8 / 2 =
        // 0.4. The first one is copied, which saves clearing the buffer.
        for (const float* p : m_vInputs)
            if (p != m_pNullBuf) {
                iInputs++ ? Vec::Add(pMean, p, pMean, n) : Vec::Copy(p, pMean, n);
            }
        if (!iInputs)
            Vec::Clear(pMean, n);
        else if (iInputs > 1)
            Vec::Scale(pMean, 1.0f / float(iInputs), pMean, n);
    }
    m_Filter.Process();
    m_Meter.Process();
}
}
