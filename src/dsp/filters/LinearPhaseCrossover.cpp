/*
 * Designs one impulse response for each band and hands them all to a partitioned FFT filter in one
 * call. The setters only store a value and request a design; Design then runs aside, reads the
 * stored values and fills m_vBandIRs through m_IR. Linear phase shares out magnitudes between the
 * bands, minimum phase multiplies complex low and high passes.
 */
#include "dsp/filters/LinearPhaseCrossover.h"
#include "dsp/FastMath.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kPartitionOrder = 7;
static constexpr unsigned kMinPhaseDelay = 64; // frames before the responses begin

CLinearPhaseCrossover::CLinearPhaseCrossover(CProcData& procData, long lChannels, long lBands)
    : CGen(procData), m_lBands(lBands),
      m_Filter(procData, lChannels, kPartitionOrder, OrderForFs(procData.m_fFs) + 1, lBands),
      m_vFrequency(size_t(lBands)), m_vSlope(size_t(lBands)), m_vGain(size_t(lBands), TShared<float>(1.0f)),
      m_IR(procData.m_fFs, OrderForFs(procData.m_fFs)),
      m_vBandIRs(size_t(lBands), CAlignedBuffer<float>(size_t(m_IR.GetIRLength(true)))),
      m_vLeft(size_t(m_IR.GetIRLength(false))), m_vMags(m_vLeft.size() + 1), m_vAbove(m_vLeft.size()),
      m_vBand(m_vLeft.size())
{
    for (CAlignedBuffer<float>& ir : m_vBandIRs)
        m_vpBandIRs.push_back(ir.data());
}

long CLinearPhaseCrossover::DelayAt(float fFs, bool bMinPhase)
{
    // At 48 kHz this is 64 + 512 = 576 frames for linear phase, whose peak lies in the middle of
    // 1024 samples, and 64 + 64 = 128 for minimum phase.
    return (1L << kPartitionOrder) / 2 + (bMinPhase ? long(kMinPhaseDelay) : (1L << OrderForFs(fFs)) / 2);
}

void CLinearPhaseCrossover::Set(std::vector<TShared<float>>& v, int i, float fValue)
{
    // An unchanged value must not cost a new design.
    if (i < 0 || size_t(i) >= v.size() || v[i] == fValue)
        return;
    v[i] = fValue;
    m_Design.Request();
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
    // Stored before the request, since the design reads it.
    m_bMinPhase = bMinPhase;
    m_Design.Request();
}

void CLinearPhaseCrossover::Design()
{
    // Linear phase fills only the first half of each buffer; the second would keep the tail of an
    // earlier minimum-phase design.
    for (CAlignedBuffer<float>& ir : m_vBandIRs)
        ir.Clear();
    if (m_bMinPhase)
        DesignMinPhase();
    else
        DesignLinearPhase();
    for (CAlignedBuffer<float>& ir : m_vBandIRs) // inaudible samples would only cost time
        for (size_t i = ir.size(); i > 0 && std::abs(ir[i - 1]) < 3e-7f; --i)
            ir[i - 1] = 0.0f;
    m_Filter.SetBandIRs(m_IR.GetIRLength(true), m_vpBandIRs.data());
}

// Each band takes its part of what the bands below it have left; the last one takes the rest
void CLinearPhaseCrossover::DesignLinearPhase()
{
    const int iBins = int(m_vLeft.size());
    float *const pLeft = m_vLeft.data(), *const pMags = m_vMags.data();
    std::fill_n(pLeft, iBins, 1.0f);
    for (long b = 0; b < m_lBands; ++b) {
        const float fFreq = std::max(m_vFrequency[b].Get(), 1.0f), x = m_vSlope[b] + 1.0f, a2 = std::exp2(2.0f / x);
        const float fBin = 0.5f * m_pProcData.m_fFs / (float(iBins) * fFreq);
        if (b + 1 < m_lBands)
            for (int k = 0; k < iBins; ++k) {
                const float w = fBin * float(k), w2 = w * w;
                // At the boundary w is 1 and the sum equals a2, so the low pass is 0.5 for every
                // slope. Far above, it falls with w to the power of -2x. If it is 0.7 and then 0.9
                // at a bin, three bands get 0.7, 0.27 and 0.03, in sum 1.
                pMags[k] = pLeft[k] * ExactExp2(-0.5f * x * ExactLog2((1.0f - w2) * (1.0f - w2) + a2 * w2));
                pLeft[k] -= pMags[k];
            }
        else
            std::copy_n(pLeft, iBins, pMags);
        // Left out, Nyquist would count as 0 and the bands would no longer add up to 1 there.
        pMags[iBins] = pMags[iBins - 1]; // Nyquist
        m_IR.SetMagSpectrum(iBins + 1, pMags, false);
        std::copy_n(m_IR.GetIRData(), iBins, m_vBandIRs[b].data());
    }
}

void CLinearPhaseCrossover::DesignMinPhase()
{
    using C = std::complex<double>;
    const long lBins = m_IR.GetIRLength(false);
    std::fill(m_vAbove.begin(), m_vAbove.end(), 1.0); // the high pass of the boundary below
    for (long b = 0; b < m_lBands; ++b) {
        const double dFreq = std::max(m_vFrequency[b].Get(), 1.0f), dGain = m_vGain[b];
        for (long k = 0; k < lBins; ++k) {
            C& above = m_vAbove[k];
            if (b + 1 == m_lBands) {
                m_vBand[k] = std::complex<float>(dGain * above);
                continue;
            }
            const double w = 0.5 * m_pProcData.m_fFs * double(k) / double(lBins) / dFreq;
            // A second-order Butterworth pair; squared below, each gives the fourth order. At w =
            // 1 both squares are -0.5, so neighbouring bands meet in phase at half the amplitude.
            const C low = 1.0 / C(1.0 - w * w, M_SQRT2 * w), high = -w * w * low;
            m_vBand[k] = std::complex<float>(dGain * above * low * low);
            // Only now, as the band above needs this boundary's high pass, while the present band
            // has just used the one before.
            above = high * high;
        }
        m_IR.SetComplexSpectrum(m_vBand, CImpulseResponse::eDelayed, kMinPhaseDelay);
        // The delayed response takes up the whole transform, work space included.
        std::copy_n(m_IR.GetIRData(), m_IR.GetIRLength(true), m_vBandIRs[b].data());
    }
}
}
