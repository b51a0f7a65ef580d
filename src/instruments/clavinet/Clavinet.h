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

// The clavinet's strings as the synth plays them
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
    clavinet::TVoicing& Change() // takes effect in sounding strings too
    {
        m_bChanged = true;
        return m_Voicing;
    }
    void SetDamper(float f) { m_fDamperGoal = f; }
    void SetControllers(long lDamper, long lWah);
    float m_fVelocityCurve = 1.0f;   // an exponent; up to 0 every note is as loud: 1 + it
    float m_fPressureToPitch = 0.0f; // -1 to 1

private:
    struct TVoice
    {
        float m_fKey = 60.0f, m_fKeyGoal = 60.0f, m_fKeyStep = 0.0f; // semitones; a frame
        float m_fNote = 60.0f, m_fDetune = 0.0f, m_fDetuneGoal = 0.0f, m_fPressure = 0.0f;
        float m_fBend = 0.0f, m_fBendGoal = 0.0f; // of its own channel
        float m_fPan = 0.0f;                      // the player's when it began
        bool m_bHeld = false;
    };
    float Frequency(TVoice const& voice) const;
    TStringTone Tone(TVoice const& voice) const;
    float PressureGoal() const;
    // Parameters as they are now: those of a song that was just loaded reach the strings once the old sound has faded
    float Param(int iParam) const;
    bool IsMoved(int iAssignment, long lController) const { return long(Param(iAssignment)) == lController; }
    void Glide();
    void JumpFromSilence(); // bender, pressure and damper are where the player has them: there is nothing to glide from

    CStrings m_Strings;
    TVoice m_aVoices[CStrings::kStrings];
    clavinet::TVoicing m_Voicing;
    int m_iModel = 0;
    bool m_bChanged = false;
    float m_fBend = 0.0f, m_fBendGoal = 0.0f, m_fPressure = 0.0f, m_fPressureGoal = 0.0f;
    float m_fDamper = 0.0f, m_fDamperGoal = 0.0f;
    long m_lDamperController = 1, m_lWahController = 4;
    CAlignedBuffer<float> m_Right; // where there is one output
};

// Struck strings, colour switches, and wah, modulation, compressor and distortion in any order. All on the audio
// thread.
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
    void SetOrder(int iOrder) { m_iOrder = iOrder; } // three bits for each effect
    void SetOn(EEffect e, bool bOn) { m_abOn[e] = bOn; }
    CWah& Wah() { return m_Wah; }
    void SetRatio(float f) { m_Compressor.Coefficients(-1, CCompressorBase::kRatio, f); }
    void SetDistortion(float fGain, float fToneHz) { m_Distortion.Coefficients(fGain, fToneHz, 0.0f, 0.0f); }
    void SetModulation(EModulation e, float fIntensity);
    void SetRate(float fHz);
    void SetSyncedRate(float fBars, float fNotes);
    void SetModel(int iModel); // with a fade, and silent strings

    void ResetFX() override;
    void ProcessFX(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 256;

    void FollowSong();

    CProcData m_Block; // of the effects, which know control blocks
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
    void const* m_apRan[kNumEffects] = {}; // what was at work in the last block
    int m_iOrder = 720;
    long m_lSilent = 0; // frames
};
