/*
 * Runs the phaser stages on a block, with sweep positions that come from another node. Process
 * reads sound and sweep into lanes of four channels, filters, mixes and writes the outputs. The
 * mix glides to its target, except in the first block after Reset.
 */
#include "effects/modulation/Phaser.h"

inline namespace vxdsp {

CPhaser::CPhaser(CProcData& procData, int iChannels)
    : CGen(procData), m_Channels(iChannels, procData.m_lMaxFrames), m_Sweep(iChannels, procData.m_lMaxFrames),
      m_Stages(procData.m_fFs, iChannels), m_MixGlide(CGlide::Frames(30.0f, procData.m_fFs)),
      m_vWet(size_t(m_Stages.GetNumGroups() * procData.m_lMaxFrames))
{}

void CPhaser::SetModulation(long lChannel, float* pBuffer)
{
    for (long c = 0; c < m_Sweep.GetNumChannels(); ++c)
        if (lChannel == -1 || c == lChannel)
            m_Sweep.SetInput(c, pBuffer);
}

void CPhaser::Reset()
{
    m_Stages.Reset();
    m_bStarts = true;
}

void CPhaser::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_lUsed || lFrames < 1)
        return;
    if (m_bStarts)
        m_MixGlide.JumpTo(m_fMix);
    m_bStarts = false;
    const TRamp mix = m_MixGlide.To(m_fMix, lFrames);
    if (mix.Is(0.0f)) {
        m_Channels.CopyThrough(lFrames);
        // Clears the filters while only the dry sound is heard, so that no old sound returns with
        // the mix.
        m_Stages.Reset();
        return;
    }
    m_Channels.ReadInputs(lFrames);
    m_Sweep.ReadInputs(lFrames);
    TFloat4* const pSweep = m_Sweep.Group(0, lFrames);
    // The groups lie one behind the other, so a single loop limits them all to 0 to 1.
    for (long i = 0; i < m_Sweep.GetNumGroups() * lFrames; ++i)
        pSweep[i] = Max4(Min4(pSweep[i], Splat4(1.0f)), TFloat4{});
    m_Stages.Process(m_Channels.Group(0, lFrames), pSweep, m_vWet.data(), lFrames);
    MixPhased(mix, m_vWet.data(), m_Channels, lFrames);
    m_Channels.WriteOutputs(lFrames);
}
}
