#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/reverb/classic/JuniperVerb.h"
#include <memory>

// Holds the reverberation of what was just heard. The room is filled when it is wanted, with the last two seconds, and
// comes in in the second half of a sixteenth.
class CLiveRemixerFX_FreezeReverb final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_FreezeReverb(TRemixStage& stage);

    void SetMix(float f);
    void SetReverbTime(float fSeconds);
    void SetTone(int iTone); // 0 dark, 1 medium, 2 bright

private:
    // Speakers that mirror each other share a room
    struct TRoom
    {
        std::vector<long> m_vChannels;
        std::unique_ptr<CJuniperVerb> m_pReverb;
    };

    long FXWaits(long lFrames) override;
    void FXStart() override;
    void FXProcess() override;
    void BuildRooms();
    void Apply(bool bFrozen);
    void RunRooms(long lFrames);

    std::vector<TRoom> m_vRooms;
    float m_fMix = 0.0f, m_fTime = 1.0f;
    int m_iTone = 1;
    bool m_bFrozen = false;
    long m_lHeard = -1;       // up to this frame; -1: the rooms are empty
    long m_lWaited = 0;       // the first one of the last block that it waited for
    long m_lReady = 0;        // by this one they are full
    bool m_bMayStart = false; // the second half of a sixteenth has begun since it was wanted
    long m_lUntilHold = 0;    // frames for which the input is still open
    CGlide m_Input;
};
