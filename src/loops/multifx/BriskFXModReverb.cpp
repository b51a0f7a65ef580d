/*
 * Renders the reverb's wet sound into buffers of its own and then blends it with the input by the
 * mix signal, so in each block the reverb has to run before the mixer.
 */
#include "loops/multifx/BriskFXModReverb.h"

inline namespace vxdsp {

CBriskFXModReverb::CBriskFXModReverb(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs,
                                     float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs), m_lChannels(lChannels),
      m_Reverb(procData, lChannels, { .m_iQuality = 1, .m_fPreDelay = 100.0f }), m_Mix(procData)
{
    m_Reverb.SetMode(kReverbDefault);
    m_Reverb.SetDry(0.0f);
    m_Reverb.SetWet(1.0f);
    // m_avWet holds two buffers, so lChannels may be at most 2; each has room for the longest
    // block.
    for (long c = 0; c < lChannels; ++c) {
        m_avWet[c].Allocate(size_t(procData.m_lMaxFrames));
        m_Reverb.SetOutput(c, m_avWet[c].data());
    }
}

void CBriskFXModReverb::OnSetInput(long lChannel, float* pBuffer)
{
    m_apIn[lChannel & 1] = In(pBuffer);
    m_Reverb.SetInput(lChannel, pBuffer);
}

void CBriskFXModReverb::OnReset()
{
    m_Reverb.Reset();
    m_Mix.Reset();
}

void CBriskFXModReverb::OnProcess(long, long, ICGen**)
{
    m_Reverb.Process();
    float const* const apWet[2] = { m_avWet[0].data(), m_avWet[1].data() };
    m_Mix.Process(m_pMix, m_apIn, apWet, m_apOut, m_lChannels);
}
}
