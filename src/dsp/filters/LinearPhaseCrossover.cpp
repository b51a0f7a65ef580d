#include "dsp/filters/LinearPhaseCrossover.h"
#include <algorithm>
#include <cmath>

static constexpr unsigned kMinPhaseDelay = 64;          // frames before the responses begin

CLinearPhaseCrossover::CLinearPhaseCrossover(CProcData& procData, long lChannels, long lBands)
    : CGen(procData), m_lBands(lBands), m_Filter(procData, lChannels, 7, OrderForFs(procData.m_fFs) + 1, lBands),
      m_vFrequency(size_t(lBands)), m_vSlope(size_t(lBands)), m_vGain(size_t(lBands), TShared<float>(1.0f)),
      m_IR(procData.m_fFs, OrderForFs(procData.m_fFs)), m_vBandIRs(size_t(lBands), CAlignedBuffer<float>(size_t(m_IR.GetIRLength(true))))
{
}

long CLinearPhaseCrossover::GetDelay()
{
    return m_Filter.GetLatency() + (m_bMinPhase ? long(kMinPhaseDelay) : m_IR.GetIRLength(false) / 2);
}

void CLinearPhaseCrossover::Set(std::vector<TShared<float>>& v, int i, float fValue)
{
    if (i < 0 || size_t(i) >= v.size() || v[size_t(i)] == fValue)
        return;
    v[size_t(i)] = fValue;
    CalcFilter();
}

void CLinearPhaseCrossover::SetFrequencyForIdx(int iBoundary, float fHz)
{
    if (fHz > 0.0f && fHz < m_pProcData.m_fFs)
        Set(m_vFrequency, iBoundary, fHz);
}

void CLinearPhaseCrossover::SetSlopeForIdx(int iBoundary, float fSlope)
{
    if (fSlope > 0.0f && fSlope <= 1.0f)
        Set(m_vSlope, iBoundary, fSlope);
}

void CLinearPhaseCrossover::SetGainForIdx(int iBand, float fGain) { Set(m_vGain, iBand, fGain); }

void CLinearPhaseCrossover::SetMinPhase(bool bMinPhase)
{
    if (m_bMinPhase == bMinPhase)
        return;
    m_bMinPhase = bMinPhase;
    CalcFilter();
}

void CLinearPhaseCrossover::CalcFilter()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    for (CAlignedBuffer<float>& ir : m_vBandIRs)
        ir.Clear();
    if (m_bMinPhase)
        DesignMinPhase();
    else
        DesignLinearPhase();
    std::vector<float*> vpIRs;
    for (CAlignedBuffer<float>& ir : m_vBandIRs)
        vpIRs.push_back(ir.data());
    m_Filter.SetBandIRs(m_IR.GetIRLength(true), vpIRs.data());
}

// Each band takes its part of what the bands below it have left; the last one takes the rest
void CLinearPhaseCrossover::DesignLinearPhase()
{
    const long lBins = m_IR.GetIRLength(false);
    std::vector<double> vLeft(size_t(lBins), 1.0);
    std::vector<float> vMags(vLeft.size() + 1);
    for (long b = 0; b < m_lBands; ++b) {
        const double dFreq = std::max(m_vFrequency[size_t(b)].Get(), 1.0f), x = m_vSlope[size_t(b)] + 1.0, a = std::exp2(1.0 / x);
        for (long k = 0; k < lBins; ++k) {
            const double w = 0.5 * m_pProcData.m_fFs * double(k) / double(lBins) / dFreq, w2 = w * w;
            double& dLeft = vLeft[size_t(k)];
            const double dBand = b + 1 < m_lBands ? dLeft * std::pow((1.0 - w2) * (1.0 - w2) + a * a * w2, -0.5 * x) : dLeft;
            vMags[size_t(k)] = float(dBand);
            dLeft -= dBand;
        }
        vMags.back() = vMags[size_t(lBins - 1)];        // half the sample rate
        m_IR.SetMagSpectrum(lBins + 1, vMags.data(), false);
        std::copy_n(m_IR.GetIRData(), lBins, m_vBandIRs[size_t(b)].data());
    }
}

void CLinearPhaseCrossover::DesignMinPhase()
{
    using C = std::complex<double>;
    const long lBins = m_IR.GetIRLength(false);
    std::vector<C> vAbove(size_t(lBins), 1.0);          // the high pass of the boundary below
    std::vector<std::complex<float>> vBand(vAbove.size());
    for (long b = 0; b < m_lBands; ++b) {
        const double dFreq = std::max(m_vFrequency[size_t(b)].Get(), 1.0f), dGain = m_vGain[size_t(b)];
        for (long k = 0; k < lBins; ++k) {
            C& above = vAbove[size_t(k)];
            if (b + 1 == m_lBands) {
                vBand[size_t(k)] = std::complex<float>(dGain * above);
                continue;
            }
            const double w = 0.5 * m_pProcData.m_fFs * double(k) / double(lBins) / dFreq;
            const C low = 1.0 / C(1.0 - w * w, M_SQRT2 * w), high = -w * w * low;
            vBand[size_t(k)] = std::complex<float>(dGain * above * low * low);
            above = high * high;
        }
        m_IR.SetComplexSpectrum(vBand, CImpulseResponse::eDelayed, kMinPhaseDelay);
        std::copy_n(m_IR.GetIRData(), m_IR.GetIRLength(true), m_vBandIRs[size_t(b)].data());
    }
}
