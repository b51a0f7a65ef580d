#pragma once
#include "effects/modulation/ChannelLanes.h"
#include "effects/modulation/SweepLfo.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A phaser of four unlike stages whose resistors are photocells around a pulsing lamp
class CUnivibePhaserFX final : public CBasicFX
{
public:
    // -1 to 1, 0 to 1, a quarter of the sweep's rate in Hz, 0 to 1, cycles
    enum EParam : long { kOffset, kIntensity, kRate, kRange, kStereoWidth };

    CUnivibePhaserFX(float fFs, long lChannels, long lMaxFrames); // one or two channels; with others it does nothing

    void Coefficients(long lParam, float fValue);
    void SetLfoSyncPoint(long lFrame, bool bRecorded) { m_Lfo.SetSyncPoint(lFrame, bRecorded); }
    void FollowSong(float fHz, float fPhase) { m_Lfo.FollowSong(fHz, fPhase); } // see CSweepLfo
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256, kStages = 4;

    CSweepLfo m_Lfo;
    CChannelLanes m_Channels;
    float m_aTime[kStages]; // time constant of each stage at 4700 ohms, in half samples
    TFloat4 m_avState[kStages] = {};
    float m_fIntensity = 0.0f;
    CGlide m_IntensityGlide;
    bool m_bStarts = true;
};
}
