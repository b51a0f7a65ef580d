#pragma once
#include "dsp/filters/ScalableFIRFilter.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/amps/GuitarAmps.h"
#include "effects/amps/SoftStart.h"
#include "effects/modulation/VibratoTremolo.h"
#include "effects/reverb/spring/SpringNode.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

class CCTRLPolySync;

// A guitar amplifier without its cabinet: preamp, spring reverb, tremolo or vibrato, power amp. Each of the plug-ins
// derives its engine from it and adds the amplifiers' data and the springs.
class CGuitarAmpEngine : public CBasicFX
{
public:
    enum EParam : long {
        kModel, kToneStack,                             // switch at once, with all knobs: set them only in a mute
        kGain, kBass, kMids, kTreble, kPresence, kMaster, // 0 to 10
        kEffect, kEffectType, kEffectDepth,             // on or off, CVibratoTremolo::EModel, 0 to 10
        kReverb, kReverbType, kReverbLevel,             // on or off, menu entry, 0 to 10
        kNumParams
    };
    static constexpr long kMaxFrames = 512;

    void Coefficients(long lParam, float fValue);
    void SetSpeed(const CCTRLPolySync& speed, float fValue); // rate of tremolo or vibrato, in Hz or synced to the song

    long GetProcessDelay() override { return m_Preamp.GetLatency() + m_Power.GetLatency(); }
    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

protected:
    CGuitarAmpEngine(float fFs, long lChannels, CBasicFXHost* pHost, std::span<const TGuitarAmp> amps,
                     std::span<const CModelEQ::EModel> toneStacks); // by menu entry; entries beyond it: the first

    virtual CSpringNode& Springs() = 0;
    virtual void SelectSpring(long lType) = 0;
    virtual float SpringLevel(float fKnob) const { return 0.01f * fKnob * fKnob; }
    virtual void VoiceGain(const TGuitarAmp& amp, float fKnob, TAmpVoicing& voicing) const = 0;

    CProcData m_ProcData;

private:
    void Voice();
    void SelectModel();
    void VoicePreamp();
    bool KnobsMove() const;
    void MoveKnobs(long lFrames);
    void VoiceFineStructure(unsigned uNumber);
    void Run(CGen& node, float* const* ppBuffers);
    void RunEffect(const TProcessInfo& info);

    const std::span<const TGuitarAmp> m_Amps;
    const std::span<const CModelEQ::EModel> m_ToneStacks;
    CAmpPreamp m_Preamp;
    CVibratoTremolo m_Effect;
    CTimeSync m_Song;
    bool m_bFollowsSong = false;
    CWaveShaper m_Power;
    CScalableFIRFilter m_FineStructure;
    unsigned m_uFineStructure = 0; // number of the curve in the filter; 0: none
    CBiquadChain m_Output;
    TChainStage m_aOutput[1]; // as applied to m_Output
    CAlignedBuffer<float> m_aEffect[2];
    CGlide m_EffectShare, m_aKnobs[3]; // m_aKnobs: gain, master and presence
    CSoftStart m_Start;

    float m_afParams[kNumParams] = {};
    bool m_bChanged = true, m_bReset = true, m_bNewSound = false, m_bJumps = false;
    const TGuitarAmp* m_pModel;
};
}
