#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/distortion/Distortion.h"
#include "effects/dynamics/Compressor.h"
#include "effects/filters/Wah.h"
#include "effects/modulation/ModulationDelay.h"
#include "effects/modulation/PhaserFX.h"
#include "instruments/clavinet/ClavinetModels.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

// Plays the clavinet's strings for the synth: each voice is a string
class CClavinetBackplane final : public CSynthBackplane
{
public:
    CClavinetBackplane(CProcData& procData, long lOutputs);

    void Setup() override {}
    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float fRelease) override;
    long Shutdown(long lVoice, long lBlocks) override;
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void SetPitchbend(float fSemitones) override { m_fBendGoal = fSemitones; }
    void SetVoicePitchbend(long lVoice, float fSemitones) override { m_aVoices[lVoice].m_fBendGoal = fSemitones; }
    void SetPressure(float f) override { m_fPressureGoal = f; }
    void SetPolyPressure(long lVoice, float f) override { m_aVoices[lVoice].m_fPressure = f; }
    void SetExpression(float f) override;
    void OnSetControlChange(long lController, float fValue) override;
    void Process(float** ppIn, float** ppOut) override;

    int GetModel() const { return m_iModel; }
    void SetModel(int iModel)
    {
        m_iModel = iModel;
        m_bChanged = true;
    }
    clavinet::TVoicing& Change() // the voicing, to be changed; sounding strings take it over, too
    {
        m_bChanged = true;
        return m_Voicing;
    }
    void SetDamper(float f) { m_fDamperGoal = f; }
    void SetControllers(long lDamper, long lWah);
    float m_fVelocityCurve = 1.0f;   // above 0: exponent of the velocity; up to 0: all notes have the velocity 1 + this
    float m_fPressureToPitch = 0.0f; // -1 to 1

private:
    struct TVoice
    {
        float m_fKey = 60.0f, m_fKeyGoal = 60.0f, m_fKeyStep = 0.0f; // semitones; the last: per frame
        float m_fNote = 60.0f, m_fDetune = 0.0f, m_fDetuneGoal = 0.0f, m_fPressure = 0.0f;
        float m_fBend = 0.0f, m_fBendGoal = 0.0f; // pitch bend of the voice's own MIDI channel
        float m_fBendLeft = 0.0f;                 // what is left of a shared bend that newer notes don't have
        float m_fPan = 0.0f;                      // the player's pan position when the note began
        bool m_bHeld = false;
    };
    float Frequency(TVoice const& voice) const;
    TStringTone Tone(TVoice const& voice) const;
    float PressureGoal() const;
    // The current value of a parameter. Strings get the values of a song that was just loaded only once the old sound
    // has faded out.
    float Param(int iParam) const;
    // Whether a parameter assigns something to this MIDI controller
    bool IsMoved(int iAssignment, long lController) const { return long(Param(iAssignment)) == lController; }
    void Glide();
    // If no string sounds, pitch bend, pressure and damper jump to the player's positions: there is nothing to glide
    // from
    void JumpFromSilence();

    CStrings m_Strings;
    TVoice m_aVoices[CStrings::kStrings];
    clavinet::TVoicing m_Voicing;
    int m_iModel = 0;
    bool m_bChanged = false;
    float m_fBend = 0.0f, m_fBendGoal = 0.0f, m_fPressure = 0.0f, m_fPressureGoal = 0.0f;
    float m_fDamper = 0.0f, m_fDamperGoal = 0.0f;
    long m_lDamperController = 1, m_lWahController = 4;
    CAlignedBuffer<float> m_Right; // takes the right channel if there is only one output
};

// The clavinet: struck strings, a filter with colour switches, then wah, modulation, compressor and distortion in any
// order. All calls on the audio thread.
class CClavinet final : public CSynth
{
public:
    enum EEffect : int { kWah, kModulation, kCompressor, kDistortion, kNumEffects };
    enum EModulation : int { kChorus = 1, kFlanger, kPhaser };

    CClavinet(float fFs, long lOutputs, CBasicFXHost* pHost);

    CClavinetBackplane& Keys() { return static_cast<CClavinetBackplane&>(*m_pBackplane); }
    void SetColor(int iSwitches);
    void SetVoices(int iVoices); // 0 legato, 1 mono

    void SetBypass(bool b) { m_bBypass = b; }
    void SetOrder(int iOrder) { m_iOrder = iOrder; } // three bits for each effect, the first effect lowest
    void SetOn(EEffect e, bool bOn) { m_abOn[e] = bOn; }
    CWah& Wah() { return m_Wah; }
    void SetRatio(float f) { m_Compressor.Coefficients(-1, CCompressorBase::kRatio, f); }
    void SetDistortion(float fGain, float fToneHz) { m_Distortion.Coefficients(fGain, fToneHz, 0.0f, 0.0f); }
    void SetModulation(EModulation e, float fIntensity);
    void SetRate(float fHz);
    void SetSyncedRate(float fBars, float fNotes);
    void SetModel(int iModel); // while the output is faded out: the new model begins with silent strings

    void MidiAction() override;
    void ResetFX() override;
    void ProcessFX(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 256;

    void FollowSong();

    CProcData m_Block; // for the effects that work in control blocks
    CBiquadChain m_Color;
    CWah m_Wah;
    CModulationDelay m_Chorus, m_Flanger;
    CPhaserFX m_Phaser;
    CCompressor m_Compressor;
    CDistortion m_Distortion;
    CTimeSync m_Sync;
    EModulation m_eModulation = kPhaser;
    float m_fRate = 0.6f;
    bool m_abOn[kNumEffects] = {}, m_bBypass = false, m_bSynced = false, m_bRests = false;
    void const* m_apRan[kNumEffects] = {}; // the effect that ran in the last block, by EEffect; null: none
    int m_iOrder = 720;
    long m_lSilent = 0; // frames since the last string fell silent
};
}
