/*
 * Declares a phaser node that has no LFO of its own. Most setters go straight to the stages,
 * whereas the mix is only stored and Process glides to it. The class remembers the sweep's
 * settings, because the stages take all three together.
 */
#pragma once
#include "effects/modulation/PhaserStages.h"
#include "framework/Gen.h"

inline namespace vxdsp {

// A phaser as a node: another node's signal sweeps it
class CPhaser final : public CGen
{
public:
    CPhaser(CProcData& procData, int iChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override
    {
        // Channels out of range are ignored, so a caller may offer more than there are.
        if (IsChannel(lChannel))
            m_Channels.SetInput(lChannel, pBuffer);
    }
    void SetOutput(long lChannel, float* pBuffer) override
    {
        if (IsChannel(lChannel))
            m_Channels.SetOutput(lChannel, pBuffer);
    }
    void SetModulation(long lChannel, float* pBuffer) override; // 0 to 1, a value a sample; -1: all channels
    void Reset() override;
    void Process() override;

    // Stores the new start within the call and passes it on with the other two remembered values;
    // the next two setters do the same for theirs.
    void SetSweepStart(float fHz) { SetSweep(m_fStart = fHz, m_fStop, m_bExponential); }
    void SetSweepStop(float fHz) { SetSweep(m_fStart, m_fStop = fHz, m_bExponential); }
    void SetLogSweep(bool b) { SetSweep(m_fStart, m_fStop, m_bExponential = b); }
    void SetMix(float f) { m_fMix = f; }                   // -1 to 1; below 0 the phased sound is inverted
    void SetFeedback(float f) { m_Stages.SetFeedback(f); } // 0 to 1
    void SetOrder(int iStages) { m_Stages.SetStages(iStages); }
    void SetFeedbackFilter(bool b) { m_Stages.SetBandLimit(b); }
    void SetWarmth(bool b) { m_Stages.SetWarmth(b); }
    void SetFeedbackLowCut(float fHz) { m_Stages.SetLowCut(fHz); }
    void SetFeedbackHiCut(float fHz) { m_Stages.SetHighCut(std::min(fHz, 20000.0f)); }

private:
    void SetSweep(float fStart, float fStop, bool bExponential) { m_Stages.SetSweep(fStart, fStop, bExponential); }
    bool IsChannel(long l) const { return l >= 0 && l < m_Channels.GetNumChannels(); }

    CChannelLanes m_Channels, m_Sweep;
    // Has to stay ahead of m_vWet, whose size the constructor takes from the number of groups in
    // here.
    CPhaserStages m_Stages;
    float m_fStart = 600.0f, m_fStop = 6000.0f, m_fMix = 1.0f;
    // m_bStarts makes the next block that is processed jump to the mix instead of gliding there.
    bool m_bExponential = false, m_bStarts = true;
    CGlide m_MixGlide;
    CAlignedBuffer<TFloat4> m_vWet;
};
}
