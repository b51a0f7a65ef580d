#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongPasses.h"

// Plays a note of what is heard backwards, over and over, between two lines of the song. A longer note begins there,
// too: its passes follow from where it ends, which may be between the song's own notes of that length. What is still to
// come when it is switched on is heard forwards until the middle of the note, where it turns round.
class CLiveRemixerFX_Reverse final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Reverse(TRemixStage& stage);

    void SetMix(float fMix) { m_Mix.Set(fMix); } // 1: only the reversed sound
    void SetRate(float fNotes);
    void TickleMemory() override { m_Memory.TickleMemory(); }

private:
    long FXWaits(long lFrames) override;
    void FXStart() override;
    void FXProcess() override;
    void PlanPass();
    void Turn(long lFrame); // a pass begins, or the song is elsewhere
    void ReadBackwards(long c, long lFrom, long lFrames, float* pOut) const;

    CSoundMemory m_Memory;
    double m_dNotes = 4.0, m_dStartTicks = 0.0; // the latter: where in the song the note began
    CSongPasses m_Passes;
    long m_lStart = 0, m_lForwardTo = 0;
    long m_lLast = 0, m_lLastBefore = 0; // the frame that sounds at a time is this less the time
    const long m_lJoin;
    long m_lJoinLeft = 0;
    bool m_bElsewhere = false;
    CGlide m_Mix;
    CAlignedBuffer<float> m_vBefore;
};
