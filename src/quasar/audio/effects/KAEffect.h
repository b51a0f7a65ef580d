#pragma once
#include "quasar/Types.h"
#include <memory>

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {
class ControlSignalRenderer;
class Envelope;
struct ModSources;
}

inline namespace vxdsp {

// What the engine hands to each effect with a block
struct SProcessParams
{
    const QuasarAudioLib2::ModSources& mods; // for KAEffect::Param
    float* scratchLeft;                      // 64 floats to work in; their values on entry mean nothing
    float* scratchRight;
};

// An effect in a slot of a rack. Plays on the audio thread, always 64 frames of stereo in place. It reads its
// parameters anew in each block; which ones they are follows from its slot.
class KAEffect
{
public:
    KAEffect();
    virtual ~KAEffect();
    KAEffect(const KAEffect&) = delete;
    KAEffect& operator=(const KAEffect&) = delete;

    void setPresetInterface(QuasarPresetInterface* pPreset) { m_pPreset = pPreset; }
    void setEffectIndex(int iIndex); // 16 x rack + slot
    void csReset();                  // the next block starts at each parameter's value, without a ramp
    // Keeps the present values for the effect's last block: the slot's parameters will be those of another effect
    void KeepValues();

    // Clears all audio state; parameters keep their ramps. Allocates only the first time and for a new sample rate
    virtual void reset(float fSampleRate) = 0;
    // Called when the effect is switched on again: it brings back no old echoes. Those that follow the level keep their
    // gain, since a held chord would burst out
    virtual void forget() { reset(m_fSampleRate); }
    // fTempo in beats a minute, dSongPosition in beats
    virtual void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                         double dSongPosition) = 0;

    // Called when nothing has been heard for long, so that the remaining state doesn't matter: settings that change
    // meanwhile hold from the next sound on, without a fade
    virtual void rest() { reset(m_fSampleRate); }

    // For some effects only. The first three are called with the preset's mutex held, the others also without it
    virtual void setBPFilter(KAEffect*, bool /*bComesLater*/) {} // a band reject's band-pass filter; null: none
    // Fades what a band-pass filter has removed from the last block
    virtual void fadeRejected(const float* /*pGains*/) {}
    virtual bool bringsBack() const { return false; } // whether a band reject added what its filter removes
    virtual void setEnvelope(const QuasarAudioLib2::Envelope*, bool /*bAtOnce*/) {}
    virtual void setWaveform(const float* /*pLeft*/, const float* /*pRight*/, int /*iFrames*/, float /*fRate*/) {}
    virtual void updatePreRender() {}       // a later block has the response made anew
    virtual bool render() { return false; } // makes it at once, on this thread

protected:
    static constexpr int kMaxParams = 17, kMaxSettings = 13; // no effect has more

    struct ParamRamp
    {
        float m_fStart, m_fEnd; // at the block's ends
    };

    // Parameters that can be modulated, 0 to 1, by their place in the effect's list. Read each once a block.
    float Param(int iParam, const SProcessParams& params) // at the block's end
    {
        return ParamOverBlock(iParam, params).m_fEnd;
    }
    ParamRamp ParamOverBlock(int iParam, const SProcessParams& params);

    // Settings that can't be modulated
    int Setting(int iSetting) const;
    float SettingValue(int iSetting) const; // 0 to 1
    bool IsSettingOn(int iSetting) const { return Setting(iSetting) > 0; }

    QuasarPresetInterface* m_pPreset = nullptr;
    float m_fSampleRate = 44100.0f; // set it in reset()

private:
    struct KeptValues
    {
        float m_afParams[kMaxParams];
        float m_afSettings[kMaxSettings];
        int m_aiSettings[kMaxSettings];
    };

    int m_iFirstParam = 0, m_iFirstSetting = 0;
    float m_afReached[kMaxParams] = {}; // at the end of the last block
    std::unique_ptr<const KeptValues> m_pKept;
    std::unique_ptr<QuasarAudioLib2::ControlSignalRenderer[]> m_aRenderers;
};
}
