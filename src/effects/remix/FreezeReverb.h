#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/reverb/classic/JuniperVerb.h"
#include <memory>

inline namespace vxdsp {

// Holds the reverberation of the sound that was just heard, from the second half of a sixteenth on. Two sets of rooms
// run all the time: one gets the sound before the effects, the other the sound after them. The effect plays the set
// that has heard the sound it comes in with.
class CLiveRemixerFX_FreezeReverb final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_FreezeReverb(TRemixStage& stage);

    void SetMix(float f);
    void SetReverbTime(float fSeconds);
    void SetTone(int iTone); // 0 dark, 1 medium, 2 bright

    enum EPlace { kBefore, kBehind };
    void Hear(EPlace ePlace, float* const* ppSound, long lFrames); // to be called for every block
    void Forget();

private:
    // Speakers that mirror each other share a room
    struct TRoom
    {
        std::vector<long> m_vChannels;
        std::unique_ptr<CJuniperVerb> m_pReverb;
    };

    struct TSet
    {
        std::vector<TRoom> m_vRooms;
        CGlide m_Input;
        long m_lSilent = 0; // frames for which nothing has come in
    };

    long FXWaits(long lFrames) override;
    void FXStart() override;
    void FXProcess() override;
    void BuildRooms(TSet& set);
    void Apply();
    void RunRooms(TSet& set, long lFrames);

    TSet m_aSets[2];
    EPlace m_ePlayed = kBefore;
    float m_fMix = 0.0f, m_fTime = 1.0f, m_fInput = 1.0f; // m_fInput: gain of the input while the reverb is held
    int m_iTone = 1;
    bool m_bFrozen = false;
    long m_lUntilHold = 0; // frames for which the input is still open
};
}
