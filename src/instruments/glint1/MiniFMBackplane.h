#pragma once
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "instruments/glint1/FMWaves.h"
#include "synth/SynthBackplane.h"
#include <array>

inline namespace vxdsp {

struct TMiniFMSettings
{
    enum EVoices : long { kLegato, kMono }; // from 2 on: the number of voices
    struct TEnvelope                        // ms and a level
    {
        float m_fAttack = 10.0f, m_fDecay = 500.0f, m_fSustain = 0.5f, m_fRelease = 500.0f;
    };

    long m_lVoices = 8;
    bool m_bUnison = false;
    float m_fGlide = 0.0f;                        // ms
    float m_fTranspose = 0.0f, m_fTune = 0.0f;    // semitones, cents
    float m_fLevel = 0.0f;                        // dB
    float m_fVelocity = 0.0f;                     // how much it counts, 0 to 1
    bool m_bFixedPitch = false;                   // of the carriers
    float m_fCarrier = 1.0f, m_fModulator = 1.0f; // multiples of the note's frequency
    float m_fDetune = 0.0f;                       // cents at middle C; one carrier is tuned down by it, the other up
    float m_fIntensity = 0.0f;                    // of the modulation, 0 to 1
    float m_fWave = 0.0f;                         // 0 to 9
    float m_fSub = 0.0f;                          // 0 to 1; the level grows with its square
    TEnvelope m_Mod, m_Amp;
    float m_fEnvToFM = 0.0f, m_fEnvToPitch = 0.0f;  // -1 to 1; the latter: to the modulator's pitch
    float m_fLfoRate = 6.0f;                        // Hz
    float m_fLfoAmount = 0.0f;                      // -1 to 1; below 0 vibrato, above 0 modulation
    long m_lFMControl = 130, m_lVibratoControl = 1; // MIDI controllers; 130 is pressure
    float m_fFMControl = 0.2f, m_fVibratoControl = 0.2f;
    long m_lBaseChannel = -1;
    float m_fChannelBendRange = 48.0f, m_fBendRange = 2.0f; // semitones
};

// Renders up to 32 voices, eight side by side
class CMiniFMBackplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = 32;

    explicit CMiniFMBackplane(CProcData& procData);
    void Set(TMiniFMSettings const& settings);
    void SetSpread(bool bWide, bool bMono); // bWide: the two voices of a unison go to the left and to the right

    void Setup() override {}
    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    float GetGlideStart(long lVoice) const override
    {
        return m_avpVoices[lVoice]->m_bPlayed ? m_aGroups[lVoice / kLanes].m_Note[Lane(lVoice)] : kNoPitch;
    }
    void SetGlideStart(long lVoice, float fPitch) override
    {
        m_avpVoices[lVoice]->m_bPlayed = true;
        Group(lVoice).m_Note[Lane(lVoice)] = fPitch;
    }
    void Stop(long lVoice, float) override;
    long Shutdown(long lVoice, long lBlocks) override;
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void SetVoicePitchbend(long lVoice, float fSemitones) override;
    void SetPitchbend(float fSemitones) override { m_Bend.m_fTo = fSemitones; }
    void SetPressure(float f) override { m_Pressure.m_fTo = f; }
    void SetPolyPressure(long lVoice, float f) override;
    void OnSetControlChange(long lController, float fValue) override;
    void SetExpression(float f) override;
    void Process(float** ppIn, float** ppOut) override;

private:
    static constexpr long kLanes = 8, kGroups = kVoices / kLanes;

    struct TSmooth
    {
        float m_fValue = 0.0f, m_fTo = 0.0f;
        float Step(float fWeight) { return m_fValue += fWeight * (m_fTo - m_fValue); }
    };
    // Eight voices. Pitches are semitones, 69 is 440 Hz; phases are cycles.
    struct TGroup
    {
        TFloat8 m_Note, m_NoteTo, m_Offset, m_OffsetTo, m_Pressure, m_PressureTo;
        TFloat8 m_BendLeft;                                 // what is left of a bend that newer notes don't have
        TFloat8 m_ModOffset, m_ModOffsetTo;                 // keeps the modulator in tune while its envelope sustains
        TFloat8 m_Lfo;                                      // phase
        TFloat8 m_CarrierA, m_CarrierB, m_Modulator, m_Sub; // phases
        TFloat8 m_Index, m_Amp;                             // at the end of the last control block
        TFloat8 m_aGains[2][3], m_aGainsTo[2][3];           // left and right, of the carriers and the sub oscillator
    };
    struct TVoice
    {
        explicit TVoice(CProcData& procData) : m_Amp(procData), m_Mod(procData) {}
        CADSRrc m_Amp, m_Mod;
        float m_fTuning = 0.0f, m_fBend = 0.0f;
        float m_fLevel = 1.0f; // of the envelopes, from the note's velocity
        bool m_bPlayed = false;
    };

    TGroup& Group(long lVoice) { return m_aGroups[lVoice / kLanes]; }
    static long Lane(long lVoice) { return lVoice % kLanes; }
    bool IsOn(long lVoice) const { return m_avpVoices[lVoice]->m_Amp.GetStage() != CADSRrc::kIdle; }
    bool IsExpressionTaken() const; // whether expression (controller 11) moves FM or vibrato
    void JumpToValues();            // of controllers and settings, without a glide
    void AimOffset(long lVoice, bool bAtOnce);
    float ModulatorOffset(long lVoice) const;
    void MakeGains();
    void RunEnvelopes(long lGroup);
    static void JumpToGains(TGroup& group);
    template <bool kMoves> void Render(long lGroup, long lFrames, bool bMorphs);

    TMiniFMSettings m_Settings;
    std::array<TGroup, kGroups> m_aGroups{};
    std::array<std::unique_ptr<TVoice>, kVoices> m_avpVoices;
    std::array<float, kVoices> m_afPan{};
    CAlignedBuffer<float> m_AmpRows, m_ModRows; // a value per control block and voice, the voices in fours
    std::vector<TFloat8> m_vLeft, m_vRight;     // sums of all groups, by frame
    struct TCommon                              // values that all voices share, by control block
    {
        float m_fBend, m_fVibrato, m_fControl, m_fPressure;
        float m_fIntensity, m_fEnvToFM, m_fLfoToFM, m_fControlToFM;
    };
    std::vector<TCommon> m_vCommon;

    CFMWaves m_aWaves[2]; // the wave that is played (m_iWaves), and the one that it becomes in this block
    int m_iWaves = 0;
    long m_lGainsLeft = 0; // frames until the gains have reached their goals
    TSmooth m_Bend, m_Pressure, m_Vibrato, m_FM, m_Intensity, m_EnvToFM, m_LfoToFM, m_ControlToFM, m_Wave;
    struct TWeights // smoothing per control block: weights of 10, 20 and 50 ms, and of times in the settings
    {
        float m_fFast, m_fMiddle, m_fSlow, m_fGlide = 1.0f, m_fModDecay = 1.0f;
        TWeights OfShare(float f) const;
    };
    TWeights m_Weights, m_LastWeights;                        // the latter: for the last control block, maybe short
    float m_fHzDown = 0.0f, m_fHzUp = 0.0f, m_fDetune = 1.0f; // detuning of the carriers: half in Hz, half a factor
};
}
