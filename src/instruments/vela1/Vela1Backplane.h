#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "synth/SynthBackplane.h"
#include <array>
#include <limits>

inline namespace vxdsp {

// A complete sound. Where there are two values, the first belongs to the softest note (or the wheel down), the second
// to the hardest one (or the wheel up).
struct TVela1Settings
{
    // From kPulse on: a pulse of 50 %, then half a percent less with each value
    enum EWave : int { kTriangle, kSawtooth, kPulse };
    enum ESubWave : int { kOctaveSquare, kPulse25, kSquare, kSteps1, kSteps2, kSubOff, kNoise, kExternal };
    enum EFilterMode : int { k12dB, k18dB, k24dBFat, k24dB, k18dBFat, k12dBHalfFat }; // the menu has the first four
    enum EAmpMode : int { kAR, kADSR, kGate };
    enum ELfoWave : int {
        kLfoTriangle, kLfoFalling, kLfoRising, kLfoRectangle, kLfoSteps, kLfoRandom, kLfoExternal
    };
    // The last two are only for the modulation envelope
    enum ETarget : int { kPitch, kPulseWidth, kMix, kCutoff, kResonance, kAmp, kFilterFM, kLfoAmount };
    struct TRange
    {
        float m_fSoft, m_fHard;
    };
    struct TSources // levels in %, which replace wave, sub wave and mix
    {
        bool m_bUsed = false;
        float m_fTriangle = 0.0f, m_fSawtooth = 0.0f, m_fPulse = 0.0f, m_fOneDown = 0.0f, m_fTwoDown = 0.0f,
              m_fNoise = 0.0f;
    };

    float m_fGlide = 0.0f;  // ms
    float m_fTune = 0.0f;   // cents
    float m_fOctave = 2.0f; // 0: 32 feet, 2: as written
    int m_iWave = kSawtooth, m_iSubWave = kOctaveSquare;
    float m_fMix = 0.0f, m_fDrive = 0.0f; // %
    TSources m_Sources = {};
    float m_fCutoff = 100.0f, m_fResonance = 0.0f; // %
    int m_iFilterMode = k24dBFat;
    float m_fKeyFollow = 100.0f;      // %
    TRange m_FilterEnv{ 0.0f, 0.0f }; // %
    bool m_bBoost = false;
    TRange m_Amp{ 0.0f, 100.0f }; // %
    int m_iAmpMode = kADSR;
    int m_iLfoWave = kLfoTriangle;
    float m_fLfoRate = 6.6f; // Hz; 0 stands still; below 0 a note value, see CLfoSync
    TRange m_LfoDepth{ 0.0f, 0.0f };
    int m_iLfoTarget = kPitch;
    float m_fModTime = 0.0f; // ms; below 0 the envelope falls, above it rises
    TRange m_ModEnv{ 0.0f, 0.0f };
    int m_iModTarget = kCutoff;
    float m_fAttack = 2.5f, m_fDecay = 5000.0f, m_fSustain = 100.0f, m_fRelease = 2.5f; // ms, %
    float m_fLevel = -6.0f;                                                             // dB
    float m_fBendUp = 2.0f, m_fBendDown = -1.0f;                                        // semitones; -1: as up
    float m_fAnalog = 1.0f;                                                             // %
    long m_lVoices = 16;                                                                // CVela1::EVoices
};

// Renders up to 96 voices, eight side by side
class CVela1Backplane : public CSynthBackplane
{
public:
    CVela1Backplane(CProcData& procData, bool bRemote);

    void Set(TVela1Settings const& settings);
    void FollowSong(CLfoSync const& sync, long lSync, long lFrames); // lSync: from sync.GetSyncPosition for this block
    void BeginBlock();                                               // a block of the host begins
    bool m_bMidiRemote = false, m_bKeyVoices = false;

    void Setup() override;
    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    float GetGlideStart(long lVoice) const override;
    void SetGlideStart(long lVoice, float fPitch) override;
    void Stop(long lVoice, float fRelease) override;
    long Shutdown(long lVoice, long lBlocks) override;
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void FirstVoiceOn(float fVelocity, long lKey) override;
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fSemitones) override;
    void SetExpression(float f) override { SetScalingByExpression(f); }
    void OnSetControlChange(long lController, float fValue) override;

private:
    static constexpr long kLanes = 8, kGroups = kMaxVoices / kLanes;
    static constexpr long kCutoffs = 1024; // positions of the cutoff, 20 Hz to 20 kHz

    // Eight voices
    struct TGroup
    {
        // Oscillator: phases from -1 to 1, two a cycle
        TFloat8 m_Phase, m_Step, m_StepTo, m_InverseStep, m_Threshold, m_Pulse, m_Sub, m_Sample;
        TInt8 m_SubStep;
        TUInt8 m_Seed;
        // Envelopes: value, target, weight per frame
        TFloat8 m_Filter, m_FilterTo, m_FilterWeight, m_Amp, m_AmpTo, m_AmpWeight, m_Mod, m_ModTo;
        TFloat8 m_Level, m_LevelTo; // of the note
        TFloat8 m_BendLeft;         // what is left of a bend that newer notes don't have
        // Filter
        TFloat8 m_Cutoff, m_CutoffTo, m_KeyFollow, m_KeyFollowTo, m_EnvDepth, m_EnvDepthTo;
        TFloat8 m_aStage[4], m_Feedback, m_HighPass;
        TFloat8 m_Fade, m_FadeStep; // of a voice that is shut down
        TFloat8 m_On;               // 1: sounds
    };
    struct TVoice
    {
        float m_fPitch = 60.0f, m_fTuning = 0.0f, m_fVelocity = 0.0f; // of its note
        bool m_bGate = false, m_bPlayed = false;                      // the latter: since the reset
        bool m_bNew = false; // the note began in this block, or while new destinations wait
        float m_fLeftStep = 0.0f, m_fLeftKeyFollow = 0.0f; // where the glide was when it fell silent
    };
    // How much of the LFO and of the modulation envelope reaches each target
    struct TDepths
    {
        float m_fPitch = 0.0f, m_fPulseWidth = 0.0f, m_fMix = 0.0f, m_fCutoff = 0.0f, m_fResonance = 0.0f,
              m_fAmp = 0.0f, m_fFM = 0.0f;
        void Set(int iTarget);
    };

    TGroup& Group(long lVoice) { return m_aGroups[lVoice / kLanes]; }
    static long Lane(long lVoice) { return lVoice % kLanes; }
    void MakeTables();
    void Aim(long lVoice); // sets the goals that settings and note ask for
    void AimEnvelopes(long lVoice);
    void AimModulation();
    void AimVoices();
    bool IsOn(long lVoice) { return Group(lVoice).m_On[Lane(lVoice)] != 0.0f; }
    void TurnOff(long lVoice);
    float PulseMean() const;
    void MakeLfo(float const* pInput, long lFrames);
    void LookUp(TFloat8 position, TFloat8& g, TFloat8& a, TFloat8& r) const;
    bool IsFilterSteady(TGroup const& group) const;
    template <bool kNoisy, bool kSteady> void Render(TGroup& group, float const* pInput, long lFrames);
    float TimeWeight(float fMs, float fNatural = 2300.0f) const;

    const bool m_bRemote;
    TVela1Settings m_Settings, m_Asked; // LFO depths: in the former scaled for the target, in the latter as set
    std::array<TGroup, kGroups> m_aGroups{};
    std::array<TVoice, kMaxVoices> m_aVoices{};
    CAlignedBuffer<float> m_Tables; // four for each cutoff: the stages' pole, their gain, the limit of the resonance
    CAlignedBuffer<float> m_Lfo, m_Bend;
    std::vector<TFloat8> m_vSum; // sum of all groups, by frame

    CGlide m_AmpByFilter; // how much the filter's envelope is the amplifier's, too
    TRamp m_ByFilter;
    CGlide m_LfoShare, m_EnvShare; // how much of LFO and modulation envelope is heard while their destinations change
    TRamp m_LfoWay, m_EnvWay;
    bool m_bNewTargets = false;
    int m_iLfoTarget = 0, m_iModTarget = 0; // those that are heard; m_Asked may have new ones

    // From the setting
    float m_fTriangle = 0.0f, m_fSawtooth = 0.0f, m_fPulse = 0.0f, m_fNoise = 0.0f, m_fExternal = 0.0f;
    float m_fMain = 1.0f, m_fTrim = 1.0f, m_fPulseWidth = 0.0f;
    float m_aSubSteps[4] = {};
    float m_fResonance = 0.0f, m_fFat = 0.0f, m_fBoost = 1.0f;
    int m_iTap = 3; // the stage that is heard
    float m_fGlide = 1.0f, m_fHighPass, m_fSmooth, m_fLevelGlide;
    float m_fAttack = 1.0f, m_fDecay = 1.0f, m_fRelease = 1.0f, m_fSustain = 1.0f, m_fAmpAttack = 1.0f, m_fDamp = 1.0f;
    float m_fModWeight = 1.0f;
    TVela1Settings::TRange m_ModFrom{}, m_ModTo{};
    TDepths m_LfoTo, m_EnvTo;
    float m_fSteadyAmp = 1.0f, m_fSteadyLfo = 1.0f; // 0: the modulation envelope takes their place

    // LFO, wheel and bend
    double m_dLfoPhase = -1.0; // -1 to 1; the steps of slow LFOs are too small for a float
    float m_fLfoOut = 0.0f, m_fLfoHeld = 0.0f, m_fLfoWeight = 0.2f;
    bool m_bLfoHeard = false, m_bBends = false; // in the current block
    uint32_t m_uLfoSeed = 1;
    float m_fLfoSpeed = 1.0f; // how fast the output follows: slow after the LFO has leapt while a note sounds
    float m_fSyncStep = 0.0f;
    long m_lSyncFrame = -1; // frame of the block at which an LFO cycle starts; -1: none
    static constexpr double kNowhere = std::numeric_limits<double>::quiet_NaN();
    double m_dSongPhase = kNowhere; // in cycles, where the synced LFO will be as the next block begins
    float m_fWheel = 0.0f, m_fWheelTo = 0.0f, m_fBend = 0.0f, m_fBendTo = 0.0f, m_fBrightness = 0.0f;
};
}
