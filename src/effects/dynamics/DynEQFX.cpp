#include "effects/dynamics/DynEQFX.h"
#include "dsp/FastMath.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

CDynEQFX::CDynEQFX(float fFs, long lKeys, long lChannels, long lMaxFrames, long lMaxBands, long lGraphPoints)
    : CBasicFX(fFs, lKeys + lChannels, lChannels, nullptr, lMaxFrames), m_lChannels(lChannels), m_lStep(fFs < 50000.0f ? 16 : 32), m_ProcData(m_lStep, fFs, m_lStep),
      m_fGlide(SmoothingWeight(30.0f, fFs / float(m_lStep)))
{
    for (long i = 0; i < std::max(lMaxBands, 1L); ++i)
        m_vBands.push_back(std::make_unique<CDynEQ>(m_ProcData, int(std::max(lChannels, 1L)), int(lGraphPoints)));
    for (long i = 0; lMaxBands > 1 && i < lMaxBands; ++i) {
        m_vBells.emplace_back().m_pBand = std::make_unique<CBiquadChain>(int(std::max(lChannels, 1L)), 1, m_ProcData, true, false);
        CBiquadChain& band = *m_vBells.back().m_pBand;
        band.SetType(-1, 0, eBQBandPass, true);
        for (int c = 0; c < 2; ++c) {
            band.SetInput(c, m_aaDelayed[c]);
            band.SetOutput(c, m_aaBand[c]);
        }
    }
    Coefficients(CDynEQ::kDetectorType, CDynDetect::kBandPass);
    Coefficients(CDynEQ::kTargetType, CDynTarget::kBell);
    Coefficients(CDynEQ::kRange, -12.0f);
    Reset();
}

void CDynEQFX::Reset()
{
    for (auto& pBand : m_vBands)
        pBand->Reset();
    for (size_t i = 0; i < m_vBells.size(); ++i) {
        m_vBells[i].m_pBand->Reset();
        m_vBells[i].m_Glide.Reset();
        m_vBells[i].m_fGain = 0.0f;
        m_vBells[i].m_fPresence = int(i) < m_iBands;
    }
}

void CDynEQFX::Coefficients(long lParam, float fValue)
{
    if (lParam == CDynEQ::kThreshold)
        m_fThreshold = fValue;
    else if (lParam == CDynEQ::kTargetQ)
        m_fQ = fValue;
    else if (lParam == CDynEQ::kMonitor)
        m_bMonitor = fValue > 0.0f;
    if (lParam != CDynEQ::kMonitor || m_vBands.size() == 1)
        for (auto& pBand : m_vBands)
            pBand->SetParam(int(lParam), fValue);
    Spread();
}

void CDynEQFX::SetZeroLatency(bool bOn)
{
    for (auto& pBand : m_vBands)
        pBand->SetZeroLatency(bOn);
}

void CDynEQFX::SetNumBandsAndRelatedParams(int iBands, float fLowest, float fHighest)
{
    if (fLowest > 0.0f)
        m_fLowest = fLowest;
    if (fHighest > 0.0f)
        m_fHighest = fHighest;
    if (iBands > 0)
        m_iBands = std::min(iBands, int(m_vBands.size()));
    Spread();
}

void CDynEQFX::SetThresholdTilt(float fDB)
{
    m_fTilt = fDB;
    Spread();
}

void CDynEQFX::Spread()
{
    const int iBands = m_iBands;
    if (iBands <= 1)
        return;
    const float fRatio = std::pow(m_fHighest / m_fLowest, 1.0f / float(iBands - 1));
    float fHz = m_fLowest;
    for (int i = 0; i < iBands; ++i, fHz *= fRatio) {
        CDynEQ& band = *m_vBands[size_t(i)];
        band.SetParam(CDynEQ::kDetectorFreq, fHz);
        band.SetParam(CDynEQ::kTargetFreq, fHz);
        band.SetParam(CDynEQ::kThreshold, m_fThreshold - m_fTilt * float(i) / float(iBands - 1));
    }
}

// Neighbours that overlap do only this much each, so that together they do what one is asked for
float CDynEQFX::Share(float fQ, float fRatio) const { return std::clamp(2.0f / float(M_PI) * fQ * std::log(fRatio), 0.0f, 1.0f); }

void CDynEQFX::AddBells(float* const* ppOut, int iBands)
{
    const long lFrames = long(m_ProcData.m_lFrames);
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Copy(ppOut[c], m_aaDelayed[c], Vec::TLen(lFrames));
    const float fRatio = std::pow(m_fHighest / m_fLowest, 1.0f / float(iBands - 1));
    float fHz = m_fLowest;
    for (int i = 0; i < iBands; ++i, fHz *= fRatio) {
        TBell& bell = m_vBells[size_t(i)];
        bell.m_Glide.SetFreq(fHz);
        bell.m_Glide.SetQ(m_fQ);
        if (bell.m_Glide.Step(m_fGlide)) {
            bell.m_pBand->SetQ(-1, 0, bell.m_Glide.Q(), -3.0f, false);
            bell.m_pBand->SetFrequency(-1, 0, bell.m_Glide.Freq(), true);
        }
    }
    const float fShare = Share(m_vBells[0].m_Glide.Q(), m_vBells[1].m_Glide.Freq() / m_vBells[0].m_Glide.Freq());
    for (int i = 0; i < int(m_vBells.size()); ++i) {
        TBell& bell = m_vBells[size_t(i)];
        const bool bActive = i < iBands;
        bell.m_fPresence += m_fGlide * (float(bActive) - bell.m_fPresence);
        if (!bActive && bell.m_fPresence < 1e-3f) {
            if (!bell.m_Glide.IsReset())
                bell.m_pBand->Reset();
            bell.m_Glide.Reset();
            bell.m_fGain = bell.m_fPresence = 0.0f;
            continue;
        }
        const float fTo = fShare * bell.m_fPresence * (FastGainFromDb(m_vBands[size_t(i)]->GetParam(CDynEQ::kCurrentGain)) - 1.0f), fStep = (fTo - bell.m_fGain) / float(lFrames);
        bell.m_pBand->Process();
        for (long c = 0; c < m_lChannels; ++c) {
            float fGain = bell.m_fGain;
            Vec::RampMulAdd(m_aaBand[c], fGain, fStep, ppOut[c], Vec::TLen(lFrames));
        }
        bell.m_fGain = fTo;
    }
}

long CDynEQFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_lChannels < 1)
        return pInfo->m_lFrames;
    const int iBands = m_iBands;
    for (long lFrom = 0; lFrom < pInfo->m_lFrames; lFrom += m_lStep) {
        const long lFrames = std::min(m_lStep, long(pInfo->m_lFrames) - lFrom);
        m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition + lFrom);
        for (int i = 0; i < iBands; ++i) {
            CDynEQ& band = *m_vBands[size_t(i)];
            for (long c = 0; c < m_lNumInputs; ++c)
                band.SetInput(c, pInfo->m_ppInputs[c] ? pInfo->m_ppInputs[c] + lFrom : nullptr);
            for (long c = 0; c < m_lChannels; ++c)
                band.SetOutput(c, pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] + lFrom : nullptr);
            band.ProcessDetect();
        }
        if (iBands == 1) {
            m_vBands[0]->ProcessTarget();
            continue;
        }
        m_vBands[0]->ReadDelayed();
        float* apOut[2] = {};
        for (long c = 0; c < m_lChannels; ++c)
            apOut[c] = pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] + lFrom : m_ProcData.m_pDummyBuf;
        if (m_bMonitor) {
            for (long c = 0; c < m_lChannels; ++c)
                Vec::Clear(apOut[c], Vec::TLen(lFrames));
            for (int i = 0; i < iBands; ++i)
                m_vBands[size_t(i)]->AddMonitor(Share(m_fQ, std::pow(m_fHighest / m_fLowest, 1.0f / float(iBands - 1))));
        } else {
            AddBells(apOut, iBands);
        }
    }
    if (m_pSyncValues && m_vBands.size() == 1) {
        const long lEnd = pInfo->m_lPosition + pInfo->m_lFrames;
        m_pSyncValues->Post(kLevel, m_vBands[0]->GetParam(CDynEQ::kHeldLevel), lEnd);
        m_pSyncValues->Post(kGain, m_vBands[0]->GetParam(CDynEQ::kCurrentGain), lEnd);
    }
    return pInfo->m_lFrames;
}

float* CDynEQFX::GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB)
{
    float* pCurve = m_vBands[0]->GetGraphData(iWhich, iCount, fScale, fPreviewGaindB);
    const auto uCount = Vec::TLen(iCount);
    const bool bCuts = m_vBands[0]->GetParam(CDynEQ::kRange) < 0.0f;
    for (int i = 1; i < m_iBands; ++i) {
        float* pOther = m_vBands[size_t(i)]->GetGraphData(iWhich, iCount, fScale, fPreviewGaindB);
        if (iWhich == 0)
            Vec::Scale(pOther, 1.0f + m_fTilt * float(i) / 24.0f, pOther, uCount);
        if (iWhich != 0 && bCuts)
            Vec::Min(pCurve, pOther, pCurve, uCount);
        else
            Vec::Max(pCurve, pOther, pCurve, uCount);
    }
    return pCurve;
}
