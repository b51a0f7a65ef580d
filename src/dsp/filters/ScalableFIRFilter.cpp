/*
 * Turns a magnitude curve, scaled by the apply amount, into an impulse response and loads it into
 * an FIR filter. The setting thread fills a spare curve, hands it over and requests a design.
 * Design keeps the curve it took, so that a later change of the amount needs no new one.
 */
#include "dsp/filters/ScalableFIRFilter.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

// The smallest order whose power of two holds the length: 1000 and 1024 give 10, 1025 gives 11.
static long OrderFor(long lLength) { return lLength < 1 ? 1 : long(std::bit_width(size_t(lLength - 1))); }

CScalableFIRFilter::CScalableFIRFilter(CProcData& procData, long lChannels, long lIRLength, long lMaxPoints)
    : CGen(procData), m_Filter(procData, CFIRFilter::kOneForAll, lChannels, lChannels, 1L << OrderFor(lIRLength)),
      m_pFilled(std::make_unique<TCurve>(lMaxPoints)), m_NewCurve(std::make_unique<TCurve>(lMaxPoints)),
      m_pCurve(std::make_unique<TCurve>(lMaxPoints)), m_IR(procData.m_fFs, OrderFor(lIRLength)),
      m_vLinear(size_t(lMaxPoints))
{
    m_Filter.SetAutoScaleRange(100.0f, 10000.0f);
    m_Filter.SetAutoScaleMode(CFIRFilter::kAverage);
    m_Filter.SetRelWindowWidth(0.25f);
}

void CScalableFIRFilter::SetMagResponse(long lCount, float* pfFreqs, float* pfMags, long lLinear)
{
    TCurve& curve = *m_pFilled;
    // Points beyond the capacity given to the constructor are dropped, since the buffers never
    // grow.
    curve.m_lPoints = std::clamp(lCount, 0L, long(curve.m_vFreqs.size()));
    std::copy_n(pfFreqs, curve.m_lPoints, curve.m_vFreqs.data());
    std::copy_n(pfMags, curve.m_lPoints, curve.m_vMags.data());
    curve.m_bLinear = lLinear != 0;
    // The curve is handed over before the request, so that the design finds it; the reference
    // above must not be used after this.
    m_NewCurve.Put(m_pFilled);
    m_Design.Request();
}

void CScalableFIRFilter::Design()
{
    const bool bNew = m_NewCurve.HasNew();
    if (bNew)
        m_NewCurve.Take(m_pCurve);
    const TCurve& curve = *m_pCurve;
    // Read once, because another thread may change it during the design.
    const float fAmount = m_fApplyAmount;
    if (curve.m_lPoints < 1 || (!bNew && fAmount == m_fApplied))
        return;
    m_fApplied = fAmount;
    if (fAmount == 0.0f)
        return m_Filter.SetIR(0, 0, 1, 0, nullptr, 1.0f);
    // The amount multiplies decibels: +6 dB becomes +3 dB at 0.5 and -6 dB at -1. For linear
    // values that is a power, so 4 becomes 2 at 0.5.
    for (size_t i = 0; i < size_t(curve.m_lPoints); ++i)
        m_vLinear[i] =
            curve.m_bLinear ? std::pow(curve.m_vMags[i], fAmount) : std::pow(10.0f, 0.05f * fAmount * curve.m_vMags[i]);
    m_IR.SetMagResponse(curve.m_lPoints, m_pCurve->m_vFreqs.data(), m_vLinear.data(), true);
    m_Filter.SetIR(0, 0, m_IR.GetIRLengthAboveThreshold(-65.0f), 0, m_IR.GetIRData(), 1.0f);
}

CScalableFIRFilterFX::CScalableFIRFilterFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames,
                                           long lIRLength)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Filter(m_ProcData, lChannels, lIRLength, 8192)
{}

// Without bUpdate the amount waits for the next request, so setting it just before a new curve
// takes one design instead of two.
void CScalableFIRFilterFX::SetApplyAmount(float fAmount, bool bUpdate)
{
    m_Filter.m_fApplyAmount = fAmount;
    if (bUpdate)
        m_Filter.UpdateFIRCoeffs();
}

long CScalableFIRFilterFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Filter);
    return 0;
}
}
