#include "dsp/filters/ScalableFIRFilter.h"
#include "platform/Memory.h"
#include <algorithm>
#include <bit>
#include <cmath>

static long OrderFor(long lLength) { return lLength < 1 ? 1 : long(std::bit_width(size_t(lLength - 1))); }

CScalableFIRFilter::CScalableFIRFilter(CProcData& procData, long lChannels, long lIRLength, long lMaxPoints)
    : CGen(procData), m_Filter(procData, CFIRFilter::kOneForAll, lChannels, lChannels, 1L << OrderFor(lIRLength)),
      m_IR(procData.m_fFs, OrderFor(lIRLength)), m_vFreqs(size_t(lMaxPoints)), m_vMags(size_t(lMaxPoints)),
      m_vLinear(size_t(lMaxPoints))
{
    m_Filter.SetAutoScaleRange(100.0f, 10000.0f);
    m_Filter.SetAutoScaleMode(CFIRFilter::kAverage);
    m_Filter.SetRelWindowWidth(0.25f);
}

void CScalableFIRFilter::TickleMemory()
{
    m_IR.TickleMemory();
    m_Filter.TickleMemory();
    for (const std::vector<float>* p : { &m_vFreqs, &m_vMags, &m_vLinear })
        TickleMemoryRange(p->data(), p->size() * sizeof(float));
}

void CScalableFIRFilter::SetMagResponse(long lCount, float* pfFreqs, float* pfMags, long lLinear)
{
    m_lNumPoints = std::clamp(lCount, 0L, long(m_vFreqs.size()));
    std::copy_n(pfFreqs, m_lNumPoints, m_vFreqs.data());
    std::copy_n(pfMags, m_lNumPoints, m_vMags.data());
    m_bLinear = lLinear != 0;
    m_bDesigned = false;
    UpdateFIRCoeffs();
}

void CScalableFIRFilter::UpdateFIRCoeffs()
{
    const float fAmount = m_fApplyAmount;
    if (m_lNumPoints < 1 || (m_bDesigned && fAmount == m_fApplied))
        return;
    m_bDesigned = true;
    m_fApplied = fAmount;
    if (fAmount == 0.0f)
        return m_Filter.SetIR(0, 0, 1, 0, nullptr, 1.0f);
    for (size_t i = 0; i < size_t(m_lNumPoints); ++i)
        m_vLinear[i] = m_bLinear ? std::pow(m_vMags[i], fAmount) : std::pow(10.0f, 0.05f * fAmount * m_vMags[i]);
    m_IR.SetMagResponse(m_lNumPoints, m_vFreqs.data(), m_vLinear.data(), true);
    m_Filter.SetIR(0, 0, m_IR.GetIRLengthAboveThreshold(-65.0f), 0, m_IR.GetIRData(), 1.0f);
}

CScalableFIRFilterFX::CScalableFIRFilterFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames,
                                           long lIRLength)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Filter(m_ProcData, lChannels, lIRLength, 8192)
{}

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
