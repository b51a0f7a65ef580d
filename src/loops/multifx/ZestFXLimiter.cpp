/*
 * Clips the sound or runs a look-ahead limiter, depending on the mode, and leaves it as it is in
 * any other mode.
 */
#include "loops/multifx/ZestFXLimiter.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CZestFXLimiter::CZestFXLimiter(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs), m_lChannels(lChannels),
      m_Limiter(procData, int(lChannels), false)
{
    // Set once for all modes, as GetLookAhead asks the limiter for its delay even while clipping
    // is selected.
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, 0.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffLookahead, 2.9f);
    m_Limiter.Coefficients(CLimiter::eCoeffSoftKnee, 1.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffRelease, 4.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffOutputCeiling, 0.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffMode, 1.0f);
    m_Limiter.Reset();
}

void CZestFXLimiter::OnProcess(long, long, ICGen**)
{
    if (m_lMode == kSoftLimiting)
        return m_Limiter.Process();
    // Clips in place, so the output buffer must already hold the sound.
    for (long c = 0; m_lMode == kHardClipping && c < m_lChannels; ++c)
        Vec::Clip(m_apOut[c], -0.9999f, 0.9999f, m_apOut[c], Vec::TLen(m_pProcData.m_lFrames));
}
}
