#pragma once
#include "effects/remix/AutoFilter.h"
#include "effects/remix/BitCrusher.h"
#include "effects/remix/Downsampler.h"
#include "effects/remix/Filter.h"
#include "effects/remix/Flanger.h"
#include "effects/remix/FreezeReverb.h"
#include "effects/remix/Gater.h"
#include "effects/remix/Phaser.h"
#include "effects/remix/Repeater.h"
#include "effects/remix/Reverse.h"
#include "effects/remix/Scratcher.h"
#include "effects/remix/TapeDelay.h"
#include "effects/remix/TapeStop.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Thirteen effects to perform with. Those that are on run in series in the order in which they came in, so that each
// one gets the sound of those before it. When none is on, the sound passes and is only recorded.
class CLiveRemixer final : public CBasicFX
{
public:
    enum ETransportNews : int { kNoNews, kStopped, kStarted };

    CLiveRemixer(float fFs, TAudioBusFormat eFormat);

    void Coefficients(long lParameter, float fValue); // the plug-in's parameters, counted from 0
    ETransportNews TakeTransportNews() { return ETransportNews(m_iTransportNews.Exchange(kNoNews)); } // any thread
    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    void FollowTransport();
    void ListenForSong();
    long BringIn(long lFrames);
    void RunEffects(float* const* ppSound, long lFrames);

    TRemixStage m_Stage;
    CLiveRemixerFX_Filter m_Filter;
    CLiveRemixerFX_Gater m_Gater;
    CLiveRemixerFX_Flanger m_Flanger;
    CLiveRemixerFX_Phaser m_Phaser;
    CLiveRemixerFX_BitCrusher m_BitCrusher;
    CLiveRemixerFX_TapeDelay m_TapeDelay;
    CLiveRemixerFX_Repeater m_Repeater;
    CLiveRemixerFX_TapeStop m_TapeStop;
    CLiveRemixerFX_FreezeReverb m_FreezeReverb;
    CLiveRemixerFX_AutoFilter m_AutoFilter;
    CLiveRemixerFX_Reverse m_Reverse;
    CLiveRemixerFX_Downsampler m_Downsampler;
    CLiveRemixerFX_Scratcher m_Scratcher;

    CLiveRemixerFX* const m_apAll[13] = { &m_Filter,    &m_Gater,       &m_Flanger,  &m_Phaser,       &m_BitCrusher,
                                          &m_TapeDelay, &m_Repeater,    &m_TapeStop, &m_FreezeReverb, &m_AutoFilter,
                                          &m_Reverse,   &m_Downsampler, &m_Scratcher };
    // The order of effects that come in together when none was on: those that repeat sound come last, behind the others
    CLiveRemixerFX* const m_apTogether[13] = { &m_Filter,      &m_Gater,     &m_Flanger,      &m_Phaser,
                                               &m_BitCrusher,  &m_TapeDelay, &m_TapeStop,     &m_AutoFilter,
                                               &m_Downsampler, &m_Scratcher, &m_FreezeReverb, &m_Reverse,
                                               &m_Repeater };
    // Effects that go on playing the sound with which they came in, as long as they are on. TapeStop isn't among them:
    // a tape that stands plays nothing.
    CLiveRemixerFX* const m_apHolding[4] = { &m_Scratcher, &m_FreezeReverb, &m_Reverse, &m_Repeater };
    std::vector<CLiveRemixerFX*> m_vpIn; // effects that are heard, in their order
    long m_lFirst = 0;                   // frame at which the first one came in, or the song was started
    long m_lSongHeard = 0;               // frame until which the song was heard
    bool m_bFresh = true, m_bPlays = false;
    float m_fNoiseLevel = 0.0f, m_fNoiseOn = 1.0f;
    TShared<int> m_iTransportNews{ kNoNews };
    std::vector<float*> m_vpSound;
};
}
