/*
 * Sweeps a low-pass in time with the song. Cutoff, depth and resonance are smoothed into one value
 * per control block; then the song's ramp, scaled by the depth, is added to the cutoff before the
 * filters run. Starting the effect resets the ramp, the smoothed values and the filters together.
 */
#include "effects/remix/AutoFilter.h"

inline namespace vxdsp {

CLiveRemixerFX_AutoFilter::CLiveRemixerFX_AutoFilter(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_ProcData(stage.kMaxFrames, stage.m_fFs, 8L), m_Ramp(stage.m_fFs),
      m_Cutoff(m_ProcData, 0), m_Depth(m_ProcData, 0), m_Resonance(m_ProcData, 0), m_vRamp(size_t(stage.kMaxFrames)),
      m_vCutoff(size_t(m_ProcData.m_lNumControlBlocks)), m_vDepth(m_vCutoff.size()), m_vResonance(m_vCutoff.size()),
      m_Filters(m_ProcData, stage.m_lChannels, CStateVarTV::kLowPass, 1)
{
    m_Cutoff.SetOutput(0, m_vCutoff.data());
    m_Depth.SetOutput(0, m_vDepth.data());
    m_Resonance.SetOutput(0, m_vResonance.data());
    for (CSource* p : { &m_Cutoff, &m_Depth, &m_Resonance })
        p->SetTime(50.0f);
}

void CLiveRemixerFX_AutoFilter::FXStart()
{
    m_Ramp.Reset();
    for (CSource* p : { &m_Cutoff, &m_Depth, &m_Resonance })
        p->Reset();
    m_Filters.Reset();
}

void CLiveRemixerFX_AutoFilter::FXProcess()
{
    const long lFrames = m_Stage.Frames(), lControl = m_ProcData.m_lControlBlockSize;
    m_ProcData.BeginBlock(lFrames);
    m_Ramp.WriteAbsolute(m_Stage.m_Song, m_vRamp.data(), lFrames);
    for (CSource* p : { &m_Cutoff, &m_Depth, &m_Resonance })
        p->Process();
    // Filters reach each value at the end of its control block
    for (long k = 0, lEnd = 0; lEnd < lFrames; ++k) {
        // The last control block may be short: 20 frames in blocks of 8 end at 8, 16 and 20, so
        // the ramp is read at 7, 15 and 19.
        lEnd = std::min(lEnd + lControl, lFrames);
        m_vCutoff[k] += m_vDepth[k] * m_vRamp[lEnd - 1];
    }
    m_Filters.Process(m_Stage.m_vpIn.data(), m_Stage.m_vpOut.data(), m_vCutoff.data(), m_vResonance.data());
}
}
