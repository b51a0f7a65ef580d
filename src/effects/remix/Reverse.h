#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongPasses.h"

inline namespace vxdsp {

// Plays a note of the sound backwards, over and over, between two lines of the song. If a longer note is chosen
// meanwhile, it begins at the same place, so its passes may lie between the song's own notes of that length. The part
// of the note that is still to come when the effect is switched on is heard forwards until the middle of the note,
// where the sound turns round.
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
    void Turn(long lFrame); // a pass begins, or the song has jumped
    void ReadBackwards(long c, long lFrom, long lFrames, float* pOut) const;

    CSoundMemory m_Memory;
    double m_dNotes = 4.0, m_dStartTicks = 0.0; // m_dStartTicks: where in the song the note began
    CSongPasses m_Passes;
    long m_lStart = 0, m_lForwardTo = 0;
    long m_lLast = 0, m_lLastBefore = 0; // at frame t, frame m_lLast - t is played
    const long m_lJoin;
    long m_lJoinLeft = 0;
    bool m_bElsewhere = false;
    CGlide m_Mix;
    CAlignedBuffer<float> m_vBefore;
};
}
