#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongPasses.h"

inline namespace vxdsp {

// Moves a record to and fro under the needle: two sweeps a note, which turn half way between the song's lines. The
// first sweep plays the input as it comes in.
class CLiveRemixerFX_Scratcher final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Scratcher(TRemixStage& stage);

    void SetMix(float fMix) { m_Mix.Set(fMix); }                        // 1: only the record
    void SetSlope(float f) { m_Slope.Set(std::clamp(f, 0.0f, 0.99f)); } // how much faster the middle of a sweep goes
    void SetRate(float fNotes);
    void TickleMemory() override { m_Memory.TickleMemory(); }

private:
    void FXStart() override;
    void FXProcess() override;
    void StartSweep();
    void ChooseStart(long lKnowsFrom);
    void NextSweep(long lFrame);
    void FitWindow(long lFrame);
    void PlanNeedle(TRamp const& slope);
    void Join(long lFrame, double dNeedle, double dSpeed);
    double Position(float fSlope) const; // of the needle

    CSoundMemory m_Memory;
    double m_dSweeps = 16.0; // per whole note
    CSongPasses m_Passes;
    bool m_bEnters = false, m_bBackwards = false;
    long m_lStart = 0, m_lWindow = 1; // the frames under the needle: the first one, and how many
    double m_dSweep = 0.0;            // share of the sweep that has passed
    double m_dNeedle = 0.0, m_dSpeed = 1.0;
    float m_fLoudness = 1.0f, m_fLoudnessBefore = 1.0f;
    // After a jump, the needle's old way fades out
    const long m_lJoin;
    long m_lJoinFrom = 0, m_lJoinLeft = 0; // frame of the block at which this begins; frames left
    double m_dBefore = 0.0, m_dSpeedBefore = 0.0;
    CGlide m_Mix, m_Slope;
    double m_aNeedle[TRemixStage::kMaxFrames], m_aNeedleBefore[TRemixStage::kMaxFrames];
    float m_aLoudness[TRemixStage::kMaxFrames], m_aBefore[TRemixStage::kMaxFrames];
};
}
