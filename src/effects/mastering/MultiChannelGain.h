/*
 * Scales each channel by one signed factor that joins gain, polarity and mute, and glides there so
 * that a change makes no step. The setters only store values; OnProcess turns them into a target
 * for the next block, while Reset jumps to the target at once.
 */
#pragma once
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// A gain, a polarity and a mute for every channel. For the audio thread.
class CMultiChannelGainFX final : public CBasicFX
{
public:
    CMultiChannelGainFX(float fFs, long lChannels)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, 512),
          m_vChannels(size_t(lChannels), { CGlide(CGlide::Frames(50.0f, fFs), 1.0f) })
    {}

    void SetGain(long lChannel, float fGain) { m_vChannels[lChannel].m_fGain = fGain; } // linear
    void SetMute(long lChannel, bool bMute) { m_vChannels[lChannel].m_bMute = bMute; }
    void SetInvert(long lChannel, bool bInvert) { m_vChannels[lChannel].m_bInvert = bInvert; }

    void Reset() override
    {
        for (TChannel& c : m_vChannels)
            c.m_Glide.JumpTo(c.Target());
    }
    long OnProcess(TProcessInfo* pInfo) override
    {
        // A channel without an input or output buffer is skipped, and its glide stays where it
        // was.
        for (size_t c = 0; c < m_vChannels.size(); ++c)
            if (pInfo->m_ppInputs[c] && pInfo->m_ppOutputs[c])
                m_vChannels[c]
                    .m_Glide.To(m_vChannels[c].Target(), pInfo->m_lFrames)
                    .Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
        return pInfo->m_lFrames;
    }

private:
    struct TChannel
    {
        CGlide m_Glide;
        float m_fGain = 1.0f;
        bool m_bMute = false, m_bInvert = false;
        // Mute wins over polarity: a gain of 0.5 becomes -0.5 when inverted, but 0 when muted.
        // Switching the polarity glides through zero.
        float Target() const { return m_bMute ? 0.0f : m_bInvert ? -m_fGain : m_fGain; }
    };
    std::vector<TChannel> m_vChannels;
};
}
