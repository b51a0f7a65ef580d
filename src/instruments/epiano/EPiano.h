#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/OnePole.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/analog/tube/TubePowerAmp.h"
#include "effects/distortion/Distortion.h"
#include "effects/modulation/ModDelay.h"
#include "effects/modulation/PhaserFX.h"
#include "effects/modulation/Tremolo.h"
#include "instruments/epiano/KeyNoise.h"
#include "instruments/epiano/PianoModels.h"
#include "platform/HandOver.h"
#include "platform/Shared.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

// The keys of the electric piano as voices of the synth. Voice 0 is the lowest A.
class CEPianoBackplane final : public CSynthBackplane
{
public:
    explicit CEPianoBackplane(CProcData& procData)
        : CSynthBackplane(procData, 2, 0), m_Tines(procData), m_Noise(procData.m_fFs)
    {}

    void Setup() override {}
    void Reset() override;
    void Start(long lKey, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lKey, float) override { m_Tines.Stop(int(lKey)); }
    long Shutdown(long lKey, long lBlocks) override;
    bool SetNoteDetune(long lKey, float fSemitones, bool bAtOnce) override;
    void SetPitchbend(float fSemitones) override;
    void OnSetControlChange(long lController, float fValue) override;
    void SetExpression(float f) override { SetScalingByExpression(f); }
    void Process(float** ppIn, float** ppOut) override;

    // A user's own model in place of the built-in ones. Any thread may publish it.
    struct TOwnModel
    {
        std::array<pianos::TValues, CTines::kKeys> m_aKeys;
        pianos::TKind m_Kind;
        float m_fHarpHz = 0.0f; // of the low-pass behind all keys; 0: off
    };
    THandOver<TOwnModel> m_OwnModels;
    TShared<int> m_iLastKey{ -1 }; // MIDI number of the key struck last; -1: none since it was read

    // Settings for the next notes
    int m_iModel = 0;
    pianos::TVoicing m_Voicing;
    float m_fSpread = 1.0f, m_fWarmth = 0.0f;
    float m_fLevel = 1.0f;          // of the model; ringing notes keep theirs
    bool m_bTurnsParameters = true; // MIDI controllers do, as far as "MIDI Mode" allows

private:
    void SetBend(int iKey);

    CTines m_Tines;
    TOwnModel const* m_pOwnModel = nullptr;
    COnePole m_aHarp[2];
    CKeyNoise m_Noise;
    float m_afDetune[CTines::kKeys] = {}, m_fBend = 0.0f; // semitones
};

// Electric pianos with an equaliser, drive, phaser, tremolo and chorus behind them. All on the audio thread.
class CEPiano final : public CSynth
{
public:
    enum EDrive : long { kOverdrive, kTubes = 2 };
    struct TPhaser
    {
        bool m_bOn = false, m_bSynced = false;
        float m_fRate = 0.0f, m_fBars = 0.0f, m_fNotes = 0.0f; // Hz; if synced, bars or a note value
        float m_fColor = 0.0f, m_fStereo = 0.0f;               // %, degrees
    };

    CEPiano(float fFs, CBasicFXHost* pHost);

    CEPianoBackplane& Keys() { return static_cast<CEPianoBackplane&>(*m_pBackplane); }
    void SetModel(int iModel);                               // while the output is faded out: keys begin silent
    void SetEqualizer(bool bOn, float fBass, float fTreble); // dB
    void SetBassBoost(float fPercent);
    void SetDrive(EDrive eType, float fGain, float fToneHz); // fGain: 0 to 30; 0: off
    void SetPhaser(TPhaser const& phaser);
    void SetTremolo(float fDepth, float fRate, float fPhase); // %; Hz, or below 0 the number of a note value; degrees
    void SetChorus(float fIntensity, float fRate);            // %, Hz

    void ResetFX() override;
    void ProcessFX(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 256, kRest = 1; // frames; seconds until the effects rest

    void ResetRestingFX(); // all but a tremolo that is synced to the song, which never rests

    // Whether an effect has to run: it goes on for half a second after it was switched off
    struct TUse
    {
        bool m_bOn = false;
        static constexpr long kRested = 1L << 40;
        long m_lOff = kRested; // frames since it was on
        bool Runs(long lFrames, float fFs)
        {
            m_lOff = m_bOn && lFrames > 0 ? 0 : m_lOff + lFrames;
            return m_lOff <= long(0.5f * fFs);
        }
    };

    int m_iModel = 0;
    CProcData m_Block; // for the effects that work in control blocks
    CBiquadChain m_Equalizer;
    COverdrive m_Overdrive;
    CTubePowerAmp m_Tubes;
    CPhaserFX m_Phaser;
    CTremolo m_Tremolo;
    CModDelay m_Chorus;
    CTimeSync m_PhaserSync;
    TPhaser m_PhaserSettings;
    CPhaserFX::TSettings m_PhaserFXSettings;
    CModDelay::TSettings m_ChorusSettings;
    TUse m_UsePhaser, m_UseTremolo, m_UseChorus;
    CGlide m_OverdriveShare, m_TubeShare;
    float m_aaDry[2][kMaxFrames];
    long m_lSilent = 0; // frames
    bool m_bRests = false, m_bTremoloInTime = false;
    bool m_bSounds = false; // whether a key sounded in the last block
};
}
