/*
 * Cuts the blocks of the host at the borders of control steps and sends each piece through a
 * single dynamic band or through many parallel ones. m_Band exists in both cases: with many bands
 * it still supplies the delayed signal, converts times to frames and draws the curves. Parameters
 * therefore go to m_Band first and then to the settings of m_pBands.
 */
#include "effects/dynamics/DynEQFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CDynEQFX::CDynEQFX(float fFs, long lKeys, long lChannels, long lMaxFrames, long lMaxBands, long lGraphPoints)
    : CBasicFX(fFs, lKeys + lChannels, lChannels, nullptr, lMaxFrames), m_lChannels(std::min(lChannels, 2L)),
      m_lStep(fFs < 50000.0f ? 16 : 32), m_ProcData(m_lStep, fFs, m_lStep),
      m_Band(m_ProcData, int(m_lChannels), int(lGraphPoints)), m_vCurve(size_t(lGraphPoints))
{
    // Has to exist before the defaults below, so that they reach its settings too, and Reset comes
    // last to start from them.
    if (lMaxBands > 1)
        m_pBands = std::make_unique<CDynEQBands>(fFs, m_lStep, int(m_lChannels));
    Coefficients(CDynEQ::kDetectorType, CDynDetect::kBandPass);
    Coefficients(CDynEQ::kTargetType, CDynTarget::kBell);
    Coefficients(CDynEQ::kRange, -12.0f);
    Coefficients(CDynEQ::kLookahead, 10.0f);
    Coefficients(CDynEQ::kRelease, 100.0f);
    Reset();
}

// With the counter at 0 the next piece begins a new step, in line with the cleared states of the
// bands.
void CDynEQFX::Reset()
{
    m_lInStep = 0;
    m_Band.Reset();
    if (m_pBands)
        m_pBands->Reset();
}

void CDynEQFX::Coefficients(long lParam, float fValue)
{
    m_Band.SetParam(int(lParam), fValue);
    if (!m_pBands)
        return;
    CDynEQBands::TSettings& s = m_pBands->m_Settings;
    switch (lParam) {
    case CDynEQ::kMonitor: s.m_bMonitor = fValue > 0.0f; break;
    case CDynEQ::kThreshold: s.m_fThreshold = fValue; break;
    case CDynEQ::kTargetQ: s.m_fQ = fValue; break;
    case CDynEQ::kRatio: s.m_fRatio = fValue; break;
    case CDynEQ::kRange: s.m_fRange = fValue; break;
    // Read back from m_Band, which has to know the new value by now: 10 ms at 48 kHz become 480
    // frames.
    case CDynEQ::kLookahead: s.m_lAttack = m_Band.GetAttack(); break;
    case CDynEQ::kRelease: s.m_lRelease = m_Band.GetRelease(); break;
    }
}

// Arguments of 0 or less leave their setting as it is. At least two bands are needed, because the
// share of each band follows from the distance between the first two.
void CDynEQFX::SetNumBandsAndRelatedParams(int iBands, float fLowest, float fHighest)
{
    if (!m_pBands)
        return;
    CDynEQBands::TSettings& s = m_pBands->m_Settings;
    if (fLowest > 0.0f)
        s.m_fLowest = fLowest;
    if (fHighest > 0.0f)
        s.m_fHighest = fHighest;
    if (iBands > 0)
        s.m_iBands = std::clamp(iBands, 2, CDynEQBands::kMaxBands);
}

void CDynEQFX::SetThresholdTilt(float fDB)
{
    if (m_pBands)
        m_pBands->m_Settings.m_fTilt = fDB;
}

float CDynEQFX::GetCurrentTargetEQGaindB(int iBand) const
{
    if (iBand < 0 || iBand >= (m_pBands ? int(m_pBands->m_Settings.m_iBands) : 1))
        return 0.0f;
    return m_pBands ? m_pBands->GetGaindB(iBand) : m_Band.GetParam(CDynEQ::kCurrentGain);
}

long CDynEQFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_lChannels < 1)
        return pInfo->m_lFrames;
    for (long lFrom = 0, lFrames; lFrom < pInfo->m_lFrames; lFrom += lFrames) {
        const bool bBegins = m_lInStep == 0;
        // A piece never crosses the end of a step. With steps of 16 frames, 10 of them done, a
        // block of 40 is cut into 6, 16, 16 and 2, and the next block starts with up to 14.
        lFrames = std::min(m_lStep - m_lInStep, long(pInfo->m_lFrames) - lFrom);
        m_lInStep = (m_lInStep + lFrames) % m_lStep;
        m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition + lFrom);
        // Null marks a buffer that isn't there and must stay null, so the offset is added only to
        // real ones.
        const auto at = [=](float* p) { return p ? p + lFrom : nullptr; };
        for (long c = 0; c < m_lNumInputs; ++c)
            m_Band.SetInput(c, at(pInfo->m_ppInputs[c]));
        for (long c = 0; c < m_lChannels; ++c)
            m_Band.SetOutput(c, at(pInfo->m_ppOutputs[c]));
        if (!m_pBands) {
            m_Band.Process();
            continue;
        }
        const float* apKey[2] = {};
        float* apOut[2] = {};
        for (long c = 0; c < m_lChannels; ++c) {
            // Chosen for each channel: its key, else its own signal, else the null buffer.
            float* pKey = m_lChannels + c < m_lNumInputs ? at(pInfo->m_ppInputs[m_lChannels + c]) : nullptr;
            float* pSignal = at(pInfo->m_ppInputs[c]);
            apKey[c] = pKey ? pKey : pSignal ? pSignal : CGen::m_pNullBuf;
            // Apply writes to all channels, so a null output is replaced by a buffer whose content
            // nobody hears.
            apOut[c] = pInfo->m_ppOutputs[c] ? at(pInfo->m_ppOutputs[c]) : m_ProcData.m_pDummyBuf;
        }
        // The order matters: ReadDelayed writes the outputs, which may be the same memory as the
        // inputs, so the keys have to be read before. Apply then changes the delayed signal in
        // place.
        m_pBands->Detect(apKey, lFrames, bBegins);
        m_Band.ReadDelayed();
        m_pBands->Apply(apOut, lFrames);
    }
    if (m_pSyncValues && !m_pBands) {
        // The values are those at the end of the block, so they are posted with that position.
        const long lEnd = pInfo->m_lPosition + pInfo->m_lFrames;
        m_pSyncValues->Post(kLevel, m_Band.GetParam(CDynEQ::kHeldLevel), lEnd);
        m_pSyncValues->Post(kGain, m_Band.GetParam(CDynEQ::kCurrentGain), lEnd);
    }
    return pInfo->m_lFrames;
}

float* CDynEQFX::GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB, CDynEQFX const& sounding)
{
    if (!m_pBands)
        return m_Band.GetGraphData(iWhich, iCount, fScale,
                                   fPreviewGaindB != 0.0f ? fPreviewGaindB : sounding.GetCurrentTargetEQGaindB(0));
    CDynEQBands::TSettings const& s = m_pBands->m_Settings;
    const auto uCount = Vec::TLen(iCount);
    // m_Band serves as a pen: it is tuned to one band after the other and stays at the last one.
    // The gains come from the other core, unless a preview replaces them.
    for (int i = 0; i < s.m_iBands; ++i) {
        m_Band.SetParam(iWhich ? CDynEQ::kTargetFreq : CDynEQ::kDetectorFreq, m_pBands->GetFreq(i));
        const float fGain = fPreviewGaindB != 0.0f ? fPreviewGaindB : sounding.GetCurrentTargetEQGaindB(i);
        float* pBand = m_Band.GetGraphData(iWhich, iCount, fScale, fGain);
        if (iWhich == 0 && i > 0)
            Vec::Scale(pBand, 1.0f + s.m_fTilt * float(i) / 24.0f, pBand, uCount);
        // The curves are joined by their outermost value and not added up: the lowest for a target
        // that cuts, else the highest. The result stays in m_vCurve until the next call overwrites
        // it, and iCount must not exceed the graph points given to the constructor.
        if (i == 0)
            Vec::Copy(pBand, m_vCurve.data(), uCount);
        else if (iWhich != 0 && s.m_fRange < 0.0f)
            Vec::Min(m_vCurve.data(), pBand, m_vCurve.data(), uCount);
        else
            Vec::Max(m_vCurve.data(), pBand, m_vCurve.data(), uCount);
    }
    return m_vCurve.data();
}
}
