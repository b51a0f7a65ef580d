#pragma once
#include "dsp/blocks/delay/IntWriteDelay.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/FIRFilter.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/SinCos.h"
#include "dsp/synthfilters/StateVarFilter.h"
#include "effects/analog/impulse/DynIR.h"
#include "instruments/organ/rotary/IntWriteWaveGuide.h"
#include <array>
#include <memory>

inline namespace vxdsp {

// A loudspeaker cabinet with a horn for the treble and a drum for the bass, each turned by a motor of its own. Some
// cabinets are models, in which the speakers move along tubes and past two microphones; others play responses that were
// measured at many angles. "Upper" is the horn, "lower" the drum. One input, one or two outputs.
//
// Setters belong to the audio thread, except where another one is named.
class CLeslie : public CGen
{
public:
    enum ESpeed : long { kSlow, kBrake, kFast };
    enum ERotorMode : long { kNormal, kInverse, kOnlyFast, kSync }; // how horn and drum go together: see SetSpeed
    enum ECabinet : long {
        kWood = 1,
        kProline,
        kSingle,
        kSplit,
        kWoodHornIR,
        kProlineHornIR,
        kSplitHornIR,
        kFirstMeasured,
        kRealCabinet = 20
    };
    struct TRotorState
    {
        float m_fHornPhase, m_fDrumPhase; // 0 to 1
        float m_fHornHz, m_fDrumHz;
    };

    // With bResponses it can play a response of the horn, and measured cabinets if their files are there
    CLeslie(CProcData& procData, long lOutputs, bool bResponses);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override; // not the input's buffer
    void Reset() override;
    void WaitOffline() const;            // until the responses are loaded; live threads never wait
    void Restart() { m_bStarts = true; } // after silence, in which the rotors kept turning
    void Process() override;
    void ProcessModulation(); // the rotors keep turning without any sound
    void TickleMemory();      // any thread

    // Rotors; rates in Hz, times in seconds
    void SetSpeed(float fSpeed); // an ESpeed
    void SetRotorMode(long lMode);
    void SetUpperSlowRate(float fHz) { m_Horn.SetSlowFrequency(fHz); }
    void SetLowerSlowRate(float fHz) { m_Drum.SetSlowFrequency(fHz); }
    void SetUpperFastRate(float fHz) { m_Horn.SetFastFrequency(fHz); }
    void SetLowerFastRate(float fHz) { m_Drum.SetFastFrequency(fHz); }
    void SetUpperRate(float fHz) { m_Horn.SetFrequency(fHz); } // at once
    void SetLowerRate(float fHz) { m_Drum.SetFrequency(fHz); }
    void SetUpperAcceleration(float fSeconds) { m_HornTimes.m_fUp = fSeconds; } // from the next change of speed on
    void SetUpperDeceleration(float fSeconds) { m_HornTimes.m_fDown = fSeconds; }
    void SetLowerAcceleration(float fSeconds) { m_DrumTimes.m_fUp = fSeconds; }
    void SetLowerDeceleration(float fSeconds) { m_DrumTimes.m_fDown = fSeconds; }
    void SetAccDecScale(float fScale);
    void SetUpperStopPosition(float fTurn) { SetStopPosition(m_Horn, fTurn); } // 0: wherever it stops
    void SetLowerStopPosition(float fTurn) { SetStopPosition(m_Drum, fTurn); }
    // Any thread
    TRotorState RotorState() const { return { m_fHornPhase, m_fDrumPhase, HornFreq(), DrumFreq() }; }
    float HornPhase() const { return m_fHornPhase; }
    float DrumPhase() const { return m_fDrumPhase; }
    float HornFreq() const { return m_Horn.Frequency(); }
    float DrumFreq() const { return m_Drum.Frequency(); }

    // Cabinet
    void SetCabinetType(long lType); // an ECabinet except kFirstMeasured; 12 to 19: fixed choices of responses
    void SetMode(int iMode);         // below 1 the first model, else the measured cabinet
    long GetCabinetType() const { return m_lCabinet; }
    static bool IsDynIRCabinet(long lType) { return lType >= kFirstMeasured; }
    bool IsDynIRCabinet() const { return IsDynIRCabinet(m_lCabinet); }
    bool HasResponses() const { return m_bResponses; } // any thread
    bool ResponsesLoaded() const { return !m_bResponses || (m_pHornIR->IRLoaded() && m_pDrumIR->IRLoaded()); }
    void SetXoverFrequency(float fHz, float fGap); // the horn from fHz * fGap on, the drum up to fHz / fGap
    void SetBalance(float fPercent);               // 0 the drum alone, 100 the horn alone
    void SetPresetBalance(float fHorn, float fHornGain);
    void SetLeslieOnOff(bool bOn);
    void SetBrakeIsDry(bool bDry) { m_bBrakeIsDry = bDry; } // a braked speaker is bypassed after a second
    void SetDryGain(float fGain) { m_DryGain.Set(fGain); }

    // Microphones
    void SetMicDistance(float fDistance); // 0 to 1
    void SetMicAngle(float fDegrees);     // between the two, 0 to 180
    // fMix: 1 the sound that runs through the cabinet, 0 the one that comes straight from the speaker
    void SetUpperWDMix(float fMix);
    void SetLowerWDMix(float fMix);

    // Measured cabinets. Modes: 0 front, 1 rear, and only for the horn 2 rear without deflector; microphones: 0
    // dynamic, 1 condenser, 2 middle and side
    void SetDynIRHornMode(int iMode);
    void SetDynIRHornMicType(int iMic);
    void SetDynIRDrumMode(int iMode);
    void SetDynIRDrumMicType(int iMic);
    void SetDynIRHornStereoWidth(float fWidth);
    void SetDynIRDrumStereoWidth(float fWidth);
    void SetDynIRHornAngleOffset(float fDegrees);
    void SetDynIRDrumAngleOffset(float fDegrees);
    void SetDynIRBalance(float fPercent);

    // The horn as its microphones hear it
    void SetHornType(long lType); // 0 with a deflector, 1 without
    void SetHornFrequency(float fHz);
    void SetHornQ(float fQ);
    void SetHornPeak(float fGain);
    void SetHornLevel(long lMic, float fGain) { Mic(lMic).SetLevel(fGain); }
    void SetHornAmpMod(long lMic, float fDepth) { Mic(lMic).SetAmpModulation(fDepth); }
    void SetHornAmpForm(long lMic, float fForm) { Mic(lMic).SetAmpModForm(fForm); }
    void SetHornAngle(long lMic, float fDegrees) { Mic(lMic).SetAmpModAngle(fDegrees); }

    // The tubes of the horn (U) and the drum (L): W runs through the cabinet, D is the speaker itself
    void SetUpperDepth(float fMetres);
    void SetLowerDepth(float fMetres);
    void SetUpperAmpMod(float fDepth)
    {
        ForUpper([=](auto& tube) { tube.SetAmpModulation(fDepth); });
    }
    void SetLowerAmpMod(float fDepth)
    {
        ForLower([=](auto& tube) { tube.SetAmpModulation(fDepth); });
    }
    void SetUpperAmpModAngle(float fDegrees)
    {
        ForUpper([=](auto& tube) { tube.SetAmpModAngle(fDegrees); });
    }
    void SetLowerAmpModAngle(float fDegrees)
    {
        ForLower([=](auto& tube) { tube.SetAmpModAngle(fDegrees); });
    }
    void SetUW_InPosition(float fShare) { m_UW.SetInPosition(fShare); }
    void SetUD_InPosition(float fShare) { m_UD.SetInPosition(fShare); }
    void SetLW_InPosition(float fShare) { m_LW.SetInPosition(fShare); }
    void SetLD_InPosition(float fShare) { m_LD.SetInPosition(fShare); }
    void SetUW_OutPosition(long lMic, float fShare) { m_UW.SetOutPosition(lMic, fShare); }
    void SetUD_OutPosition(long lMic, float fShare) { m_UD.SetOutPosition(lMic, fShare); }
    void SetLW_OutPosition(long lMic, float fShare) { m_LW.SetOutPosition(lMic, fShare); }
    void SetLD_OutPosition(long lMic, float fShare) { m_LD.SetOutPosition(lMic, fShare); }
    void SetUW_Type(long lType) { m_UW.SetType(kBothEnds, lType); }
    void SetUW_Frequency(float fHz) { m_UW.SetFrequency(kBothEnds, fHz); }
    void SetUW_Q(float fQ) { m_UW.SetQ(kBothEnds, fQ); }
    void SetUW_Gain(float fGain) { m_UW.SetGain(kBothEnds, fGain); }
    void SetLW_Type(long lType) { m_LW.SetType(kBothEnds, lType); }
    void SetLW_Frequency(float fHz) { m_LW.SetFrequency(kBothEnds, fHz); }
    void SetLW_Q(float fQ) { m_LW.SetQ(kBothEnds, fQ); }
    void SetLW_Gain(float fGain) { m_LW.SetGain(kBothEnds, fGain); }
    void SetUD_Type_rear(long lType) { m_UD.SetType(kRear, lType); }
    void SetUD_Frequency_rear(float fHz) { m_UD.SetFrequency(kRear, fHz); }
    void SetUD_Q_rear(float fQ) { m_UD.SetQ(kRear, fQ); }
    void SetUD_Gain_rear(float fGain) { m_UD.SetGain(kRear, fGain); }
    void SetUD_Type_front(long lType) { m_UD.SetType(kFront, lType); }
    void SetUD_Frequency_front(float fHz) { m_UD.SetFrequency(kFront, fHz); }
    void SetUD_Q_front(float fQ) { m_UD.SetQ(kFront, fQ); }
    void SetUD_Gain_front(float fGain) { m_UD.SetGain(kFront, fGain); }
    void SetLD_Type_rear(long lType) { m_LD.SetType(kRear, lType); }
    void SetLD_Frequency_rear(float fHz) { m_LD.SetFrequency(kRear, fHz); }
    void SetLD_Q_rear(float fQ) { m_LD.SetQ(kRear, fQ); }
    void SetLD_Gain_rear(float fGain) { m_LD.SetGain(kRear, fGain); }
    void SetLD_Type_front(long lType) { m_LD.SetType(kFront, lType); }
    void SetLD_Frequency_front(float fHz) { m_LD.SetFrequency(kFront, fHz); }
    void SetLD_Q_front(float fQ) { m_LD.SetQ(kFront, fQ); }
    void SetLD_Gain_front(float fGain) { m_LD.SetGain(kFront, fGain); }

    // How the sound is made. Cabinets choose it; kHornResponse can be tried with any model.
    enum EProcess : long { kTubes, kHornResponse, kMeasured, kMeasuredDrum };
    void SetProcess(EProcess eProcess) { m_eProcess = eProcess; }

private:
    enum EEnd : long { kRear = 0, kFront = 1, kBothEnds = -1 };
    enum EBuffer : size_t {
        kHornSine,
        kHornCosine,
        kHornAngle,
        kDrumSine,
        kDrumCosine,
        kDrumAngle,
        kHornSound,
        kMicSound,
        kEqualised,
        kFade,
        kUnheard,
        kNumBuffers
    };
    struct TTimes
    {
        float m_fUp, m_fDown;
    };
    struct TWaveCabinet;
    struct TMeasuredCabinet;

    float* Buffer(EBuffer e) { return m_aBuffers[e].data(); }
    CIntWriteDelay& Mic(long i) { return m_aMics[i != 0]; }
    template <class F> void ForUpper(F&& change)
    {
        change(m_UW);
        change(m_UD);
    }
    template <class F> void ForLower(F&& change)
    {
        change(m_LW);
        change(m_LD);
    }
    static void SetStopPosition(CSinCos& rotor, float fTurn);
    void Setup();
    void SetUpHornResponse();
    void SetUpResponses();
    void Wire();
    void Choose(CSinCos& rotor, const TTimes& times, long lSpeed);
    void CalcBalance();
    void SetMicLevels();
    void Apply(const TWaveCabinet& cabinet);
    void Apply(const TMeasuredCabinet& cabinet);
    void SelectHornResponse();
    void SelectDrumResponse();

    bool IsDry() const { return !m_bOn || (m_bBrakeIsDry && m_lSpeed == kBrake); }
    void Start() override;
    void ResetSound();
    void SwitchProcess();
    void PlayTubes(bool bHornResponse);
    void PlayResponses(bool bHorn);
    void MixDry(long lFrames);

    const long m_lOutputs;
    float* m_pInput = m_pNullBuf;
    float* m_apOutputs[2] = {}; // null: nobody listens
    std::array<CAlignedBuffer<float>, kNumBuffers> m_aBuffers;

    CSinCos m_Horn, m_Drum;
    CIntWriteWaveGuide m_UW, m_UD, m_LW, m_LD;
    std::array<CIntWriteDelay, 2> m_aMics;
    CBiquadChain m_HornFilter, m_DrumFilter; // the horn's high-pass and colour; the drum's low-pass, on both outputs
    CStateVarFilter m_HornResonance;
    // For cabinets with responses
    CBiquadChain m_InputEQ;
    std::unique_ptr<CFIRFilter> m_pHornResponse;
    std::unique_ptr<CDynIR> m_pHornIR, m_pDrumIR;
    bool m_bResponses = false;
    int m_iHornMode = 0, m_iHornMic = 1, m_iDrumMode = 0, m_iDrumMic = 1;
    float m_fIRBalance = 50.0f;

    long m_lCabinet = -1, m_lSpeed = kBrake, m_lRotorMode = kNormal;
    TTimes m_HornTimes{ 1.45f, 0.75f }, m_DrumTimes{ 4.8f, 4.2f };
    TShared<float> m_fHornPhase{ 0.0f }, m_fDrumPhase{ 0.0f };
    float m_fHornFrequency = 6000.0f, m_fHornQ = 0.7f, m_fHornPeak = 10.0f;
    // Balance as SetBalance has set it (weight) and as the cabinet has it (preset)
    float m_fHornWeight = 1.0f, m_fDrumWeight = 1.0f, m_fHornPreset = 0.5f, m_fDrumPreset = 0.5f;
    float m_afMicFactors[2] = { 1.0f, 1.0f }, m_fMicDistance = 1.0f;

    EProcess m_eProcess = kTubes, m_ePlayed = kTubes; // one fades out before the next one starts
    CGlide m_Wet, m_HornGain, m_DryGain;
    bool m_bOn = true, m_bBrakeIsDry = false, m_bAsleep = false;
    bool m_bStarts = true, m_bRotorsStart = true;
    float m_fDryFade = 0.0f; // 0 the rotary speaker, 1 the dry signal
    // Frames that a braked speaker goes on until it is bypassed, and how many have passed
    long m_lDryWait, m_lWaited = 0;
};
}
