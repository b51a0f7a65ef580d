/*
 * Runs the limiter on whole blocks and measures what goes in and comes out. OnProcess announces
 * the block to the shared CProcData, hands the buffers to the limiter, lets it work and then
 * meters the finished outputs; Post passes the levels on if m_pSyncValues is set. In the mobile
 * variant OnProcess returns right after MobixProcess, so no meter runs there.
 */
#include "effects/dynamics/LimiterFX.h"

inline namespace vxdsp {

CLimiterFX::CLimiterFX(float fFs, long lChannels, long lMaxFrames, bool bAllowTruePeak, bool bMobile)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
      m_Limiter(m_ProcData, int(lChannels), bAllowTruePeak), m_bMobile(bMobile)
{
    for (long c = 0; c < lChannels; ++c)
        m_vMeters.push_back(std::make_unique<CLevelMeter>(m_ProcData, 1, bAllowTruePeak));
}

long CLimiterFX::GetProcessDelay() { return m_bMobile ? m_Limiter.GetMobixDelay() : m_Limiter.GetDelay(); }

void CLimiterFX::Reset()
{
    m_Limiter.Reset();
    for (auto& pMeter : m_vMeters)
        pMeter->Reset();
}

long CLimiterFX::Coefficients(eCoeffIndex eIndex, float fValue)
{
    if (eIndex == CLimiter::eCoeffTruePeak)
        for (auto& pMeter : m_vMeters)
            pMeter->SetISP(fValue > 0.0f);
    return m_Limiter.Coefficients(eIndex, fValue);
}

long CLimiterFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition);
    if (m_bMobile) {
        m_Limiter.MobixProcess(pInfo);
        return lFrames;
    }
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Limiter.SetInput(c, pInfo->m_ppInputs[c]);
        m_Limiter.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    // Read once, so that the whole block sees the same switch even if SetMetersActive is called
    // meanwhile.
    const bool bMeters = m_bMetersActive;
    if (bMeters && !m_bMetered)
        for (long c = 0; c < m_lNumInputs; ++c)
            GetInputLevel_dB(int(c)); // drops peaks from the time without meters
    m_bMetered = bMeters;
    m_Limiter.Process();
    if (bMeters) {
        for (long c = 0; c < m_lNumInputs; ++c) {
            m_vMeters[c]->SetInput(0, pInfo->m_ppOutputs[c]);
            m_vMeters[c]->Process();
        }
        Post(pInfo->m_lPosition + lFrames);
    }
    return lFrames;
}

void CLimiterFX::Post(long lEnd)
{
    using M = TLimiterMeters;
    if (!m_pSyncValues)
        return;
    const bool bStereo = m_lNumInputs == 2;
    const float fIn = GetInputLevel_dB(0), fOut = GetOutputLevel_dB(0);
    // What enters now leaves GetDelay() frames later: with a delay of 480, outputs up to frame
    // 10000 belong to inputs up to 9520.
    const long lOut = lEnd - m_Limiter.GetDelay(); // levels of the same sound are shown together
    m_pSyncValues->Post(M::kInputLeft, fIn, lEnd);
    // Reading an input level sets it back to 0, so without a second channel the first result is
    // posted again instead of being read twice.
    m_pSyncValues->Post(M::kInputRight, bStereo ? GetInputLevel_dB(1) : fIn, lEnd);
    m_pSyncValues->Post(M::kOutputLeft, fOut, lOut);
    m_pSyncValues->Post(M::kOutputRight, bStereo ? GetOutputLevel_dB(1) : fOut, lOut);
    m_pSyncValues->Post(M::kReduction, -GetGRPeakdB(), lEnd);
}
}
