#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/amps/GuitarAmps.h"
#include "effects/modulation/VibratoTremolo.h"
#include "effects/reverb/spring/SpringReverb.h"
#include "framework/BasicFX.h"

// A guitar amplifier without its cabinet: preamp, spring reverb, tremolo or vibrato, power amp
class CGuitarAmp2FX final : public CBasicFX
{
public:
    enum EParam : long {
        kModel, kToneStack,                             // another sound at once: set them while nothing is heard
        kGain, kBass, kMids, kTreble, kPresence, kMaster, // 0 to 10
        kEffect, kEffectType, kEffectDepth,             // on or off, CVibratoTremolo::EModel, 0 to 10
        kReverb, kReverbType, kReverbLevel,             // on or off, slot, 0 to 10
        kNumParams
    };
    static constexpr long kMaxFrames = 512;

    // Light: a small room in place of the springs
    CGuitarAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight);

    void Coefficients(long lParam, float fValue);
    void SetRate(float fHz);                   // of the effect
    void SetPeriod(float fBars, float fNotes); // the same in time with the song, in bars plus whole notes

    long GetProcessDelay() override { return m_Preamp.GetLatency() + m_Power.GetLatency(); }
    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr int kFineStages = 15;

    void LoadSprings();
    void Voice();
    void VoiceFineStructure(unsigned uSeed);
    void Run(CGen& node, float* const* ppBuffers);
    void RunEffect(const TProcessInfo& info);

    CProcData m_ProcData;
    CAmpPreamp m_Preamp;
    CSpringReverb m_Springs;
    CVibratoTremolo m_Effect;
    CTimeSync m_Song;
    bool m_bFollowsSong = false;
    CWaveShaper m_Power;
    CBiquadChain m_FineStructure, m_Output;
    TChainStage m_aFine[kFineStages], m_aOutput[1]; // as the chains have them
    CAlignedBuffer<float> m_aEffect[2];
    CGlide m_EffectShare;

    float m_afParams[kNumParams] = {};
    bool m_bChanged = true, m_bReset = true;
    const TGuitarAmp* m_pModel;
};
