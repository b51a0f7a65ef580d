#pragma once
#include "effects/delay/TapeDelay.h"
#include "effects/remix/LiveRemixerFX.h"

inline namespace vxdsp {

// A tape echo in time with the song. With a feedback near 1 the tape freezes once it is full: it goes round unchanged.
class CLiveRemixerFX_TapeDelay final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_TapeDelay(TRemixStage& stage);

    void SetFeedback(float f);
    void SetMix(float f);
    void SetRate(float fNotes) { m_dNotes = fNotes > 0.0f ? double(fNotes) : 1.0; } // that many in a whole note

private:
    void FXStart() override;
    void FXProcess() override;

    CTapeDelay m_Tape;
    CTapeDelay::TSettings m_Settings;
    double m_dNotes = 1.0;
    float m_fFeedback = 0.0f;
    long m_lFills = 0; // frames since the start, or since the feedback changed before the tape was full
    bool m_bNewFeedback = false, m_bChanged = true;
};
}
