#pragma once
#include "dsp/synthfilters/StateVarFilter.h"
#include "effects/modulation/ScannerVibrato.h"
#include "instruments/organ/OrganEffects.h"
#include "instruments/organ/OrganLeakage.h"
#include "instruments/organ/Tonewheels.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

class COrgan;

// The sound of all three manuals: they share one generator and the effects behind it. The manuals close the generator's
// contacts; OrganMidiMaps.cpp has the controllers that move parameters.
class COrganBackplane final : public CSynthBackplane
{
public:
    COrganBackplane(CProcData& procData, COrgan& organ, long lOutputs, bool bSimple);

    void Reset() override;
    void Setup() override {}
    void TickleMemory() override;
    void Stop(long, float) override {}
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fSemitones) override;
    void SetBendRange(float fUp, float fDown); // semitones; a bender that is held follows
    void OnSetControlChange(long lController, float fValue) override;
    void SetPressure(float f) override { OnSetControlChange(kPressure, f); }
    void SetExpression(float f) override;
    void SetNRPN(long lNumber, long lValue) override;
    void SetControlOfManual(organ::EManual eManual, long lController, float fValue); // on the manual's own channel

    // iKey counts from a manual's first key
    void SetKey(organ::EManual eManual, int iKey, float fVelocity, bool bDown);
    void KeyPressed(organ::EManual eManual, float fVelocity, bool bFirst);
    void KeyReleased(organ::EManual eManual, float fVelocity);
    void BeginHostBlock() { m_fMissedStrike = 0.0f; }
    void EndTails(organ::EManual eManual); // with smart sustain: fading notes end soon
    void CutTails(organ::EManual eManual) { m_Wheels.CutTails(eManual); }
    void SetKeyDetune(organ::EManual eManual, int iKey, float fSemitones); // detunes the wheels of its pitch class
    void SetWheelTuning(const float* pCents);                              // in cents, by MIDI note
    void SetRowOffset(int iRow) { m_iRowOffset = iRow; }                   // the row of the manuals' first key

    void Coefficients(long lParam, float fValue); // an EOrganParam that the sound depends on
    // Levels of the drawbars, 16' first; the pedal has 16' and 8'
    void SetDrawbars(organ::EManual eManual, const float* pLevels);
    // Whether held keys strike the percussion: when it comes on, in any case, or not at all
    enum EStrike { kIfNew, kStrike, kSilently };
    void SetPercussion(bool bOn, EStrike eStrike);
    // As if held keys were pressed again; bSounds false: let go
    void PresetChanged(organ::EManual eManual, bool bSounds);
    long GetPlayedSpeed() const { return m_lPlayedSpeed; } // any thread: the rotors' speed, which MIDI may have changed
    bool UsesController(long lController) const
    {
        return lController == m_lWahController || lController == m_lMorphController ||
               lController == m_SpeedControl.m_lController;
    }

    COrganEffects m_Effects;

private:
    enum EClick { kUpperNoise, kLowerNoise, kPedalNoise, kPercussionNoise, kClicks };
    enum EPercussion : long { kFirstKey, kPolyphonic, kEveryKey };
    enum ESpeedControl : long { kFollows, kToggles, kHolds }; // how the speed follows its controller
    struct TSpeedControl
    {
        long m_lController;
        ESpeedControl m_eMode;
    };

    // The generator
    void Retune();
    bool Brakes() const { return m_bBrake && m_fBend < 0.0f; }
    float MotorTarget() const;
    void MoveMotor(long lFrames);
    void SetLevels();
    void UpdateClicks();
    void TriggerPercussion(float fVelocity);
    void RunPercussion(float* pSound, long lFrames);
    void RenderWheels(long lFrames);
    void JumpToLevels();
    // MIDI
    void SetHostParam(long lParam, float fValue);
    void SetBySpecialController(long lController, float fValue);
    bool SetByModelNumber(long lNumber, long lValue);
    void SetByCommonNumber(long lNumber, long lValue);
    void SetSpeedControl(long lControl);
    void SetSpeedByMidi(float fValue);
    void SendSpeed(long lSpeed);
    void CheckControllers();

    COrgan& m_Organ;
    const bool m_bSimple;
    const float m_fFs;
    CTonewheels m_Wheels;
    COrganLeakage m_Leakage;
    CAlignedBuffer<float> m_aBuses[CTonewheels::kBuses], m_aHigh[CTonewheels::kBuses], m_aLeakageRows, m_aNoise;
    CTonewheels::TSound m_Piece;
    std::array<CStateVarFilter, CTonewheels::kBuses> m_aHighPass; // for the generator's upper half
    CStateVarFilter m_ClickColour;
    CManualClick m_aClicks[kClicks];
    CBiquadChain m_Tone; // of upper and lower manual and pedal
    CBiquadChain m_PercussionTone;
    CScannerVibrato m_Vibrato;

    // Tuning
    int m_iRowOffset = 12;
    float m_aTuning[organ::kWheels], m_fTune = 0.0f, m_fBend = 0.0f; // ratios, cents, semitones
    float m_fLowerStretch = 0.0f, m_fUpperStretch = 0.0f, m_fWarmth = 0.0f;
    bool m_bBrake = false, m_bRetune = true;
    float m_fMotor = 1.0f, m_fVibratoRate = 6.86f;

    // Levels
    float m_fTonalBalance = 0.5f, m_fShape = 0.0f, m_fLeakageLevel = 0.0f;
    bool m_bUltraBass = false, m_bPedalRoundEffects = false;
    float m_aNorms[organ::kManuals] = {}; // overall levels of the drawbars
    float m_fClickOn = 0.0f, m_fClickOff = 0.0f, m_fPedalClick = 0.0f;
    CGlide m_aVolumes[organ::kManuals]; // of the whole organ, the lower manual and the pedal
    uint32_t m_uNoise = 0;
    bool m_bSmartSustain = false;

    // Percussion
    bool m_bPercussion = false;
    long m_lPercussionMode = kFirstKey;
    float m_fPercLevel = 1.0f, m_fPercVelocity = 0.0f, m_fPercDecay = 0.0f, m_fUpperLevel = 1.0f;
    // The decay, the limit that holds it for its first 20 ms, and the gain that follows both
    float m_fPercEnvelope = 0.0f, m_fPercCeiling = 0.0f, m_fPercGain = 0.0f;
    CGlide m_PercussionShare; // fades out percussion that still sounds when it is switched off
    // Velocity of a key in this block that found the percussion off: a preset that switches it on may come with the key
    float m_fMissedStrike = 0.0f;

    long m_lHold = 0; // frames that the effects may still sound
    bool m_bRests = true;

    // MIDI
    long m_lMidiMode = 0, m_lWahController = -1, m_lMorphController = -1;
    TSpeedControl m_SpeedControl{ -1, kFollows };
    // m_lPressed: frames since the speed control was pressed; -1: it isn't
    long m_lSpeed = 0, m_lSpeedBefore = 0, m_lPressed = -1;
    TShared<long> m_lPlayedSpeed{ 0 };
    bool m_bSpeedByController = true, m_bRotorBrake = false, m_bRotorToggle = false, m_abPercussionTabs[2] = {};
    float m_fVibratoDepth = 0.0f;
    bool m_bVibratoSwitch = false;
};
}
