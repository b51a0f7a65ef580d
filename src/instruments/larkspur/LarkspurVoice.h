#pragma once
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/DigiOsc2.h"
#include "dsp/oscillators/FFMOscLight.h"
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/modulation/LfoGlide.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/synthfilters/FourPoleTV.h"
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "instruments/larkspur/LarkspurSettings.h"
#include "synth/Synth.h"
#include "synth/VoiceGroup.h"

inline namespace vxdsp {

// The signals that the nodes of four voices, which are rendered side by side, read and write
struct TLarkspurLines
{
    enum EControl {
        kLfoRate,
        kVibratoRate,
        kLfo,
        kVibrato,
        kFilterEnv,
        kAmp,
        kPitch1,
        kPitch2,
        kSinePitch,
        kSteps1,
        kSteps2,
        kSineSteps,
        kFMSteps,
        kShape1,
        kShape2,
        kFormant,
        kInharmonic,
        kFMShape,
        kCutoff,
        kResonance,
        kDrive,
        kFMDepth,
        kPan,
        kNumControls
    };
    enum EAudio { kOsc1, kOsc2, kMarks, kSine, kFM, kNumAudios };
};
class CLarkspurLines : public TLarkspurLines,
                       public TVoiceLines<TLarkspurLines::EControl, TLarkspurLines::kNumControls,
                                          TLarkspurLines::EAudio, TLarkspurLines::kNumAudios>
{
public:
    using TVoiceLines::TVoiceLines;
};

// One note: its nodes, and what belongs to it alone
class CLarkspurVoice : public CSynthDefines
{
public:
    static constexpr int kTableOrder = 11; // of the wavetables
    enum EOscillator { kFirst, kSecond, kSineOsc, kNumOscillators };
    // Controls that glide
    enum EControl { kDetune, kBend, kPressure, kPan, kWheel, kControlX, kGlide, kVelocity };
    struct TDeviation // each at most 0.1 up or down
    {
        float m_fCutoff = 0.0f, m_fResonance = 0.0f, m_fEnvelopes = 0.0f, m_fLfo = 0.0f, m_fVibrato = 0.0f;
    };

    CLarkspurVoice(CProcData& procData, CLarkspurLines& lines);
    void Apply(TLarkspurSettings const& settings); // changes only what differs
    void SetDeviation(TDeviation const& deviation);
    void SetLfoRate(float fHertz) { m_Lfo.SetRate(fHertz * m_fLfoScale); }
    void SetVibratoRate(float fHertz) { m_Vibrato.SetRate(fHertz * m_fVibratoScale); }
    void Reset();
    void Start(float fPitch, float fVelocity, long lMode, float fLastPitch, float fHeadStart);
    void Stop();
    void Set(EControl e, float f, bool bAtOnce)
    {
        m_To[e] = f;
        if (bAtOnce)
            m_Now[e] = f;
    }
    float GetGlideStart(float fLastPitch) const { return m_bPlayed ? m_fNote + m_Now[kGlide] : fLastPitch; }
    void SetGlideStart(float fPitch)
    {
        m_bPlayed = true;
        m_fNote = fPitch;
        m_Now[kGlide] = 0.0f;
    }
    bool IsOn() const { return m_Amp.GetStage() != CADSRrc::kIdle; }
    // Whether the filter can run for two groups at once
    bool HasPlainFilter() const { return m_pFilter == &m_FourPole || m_pFilter == &m_StateVar; }
    void WireFilter(CLarkspurLines& lines); // a plain one
    // Before each call. Oscillators that aren't heard rest. If one is heard again during a note, it gets the phase that
    // it would have.
    void Follow(unsigned uHeard); // by EOscillator, as bits
    void StartFMOsc();            // in phase with the others
    void SetFilterFM(bool bOn);   // on while it is heard or glides
    float DriveSign() const { return m_pFilter == &m_FourPole && m_Settings.m_fVintage != 0.0f ? -1.0f : 1.0f; }

    TFloat8 m_Now = {}, m_To = {};            // by EControl
    float m_fNote = 60.0f;                    // as played
    float m_fBendLeft = 0.0f;                 // see TBendLeft
    float m_fWidth1 = 0.5f, m_fWidth2 = 0.5f; // pulse widths at the note's start
    float m_fLeft = 0.0f, m_fRight = 0.0f;    // gains at the end of the last control block
    long m_lFine = 0;                         // frames of a very short attack that are still to come
    uint32_t m_uVersion = 0;                  // of the settings that it has
    bool m_bFMRuns = false;
    bool m_bNewSound = false; // its phases begin anew with the next note from silence

    CPolyLfo m_Lfo, m_Vibrato;
    CLfoGlide m_LfoGlide{ 50 }, m_VibratoGlide{ 50 }; // 20 ms
    CADSRrcFRAttack m_Amp;
    CADSRrc m_FilterEnv;
    CBlitOsc m_Osc1, m_Osc2;
    CNoiseGen m_Noise;
    class CClock : public COscillator // of the sync: tells where the note's cycles begin
    {
    public:
        using COscillator::COscillator;
        float GetSyncPhase() const { return float(m_dSyncPhase); }
        void SetSyncPhase(float f) { m_dSyncPhase = f; }
    } m_Clock;
    CDigiOsc2 m_Table1, m_Table2;
    CFFMOscLight m_FM;
    CSineOsc m_Sine;
    CDigiOsc m_FilterFM;
    CGen* m_pFilter; // one of the filters below

private:
    static constexpr unsigned kAllOscillators = (1u << kNumOscillators) - 1;

    void SetFilter(int iType);
    float NotePhase(unsigned uRunning); // the note's phase, in cycles, from the oscillators that run

    CLarkspurLines* m_pFilterLines;
    TLarkspurSettings m_Settings;
    TDeviation m_Deviation;
    float m_fLfoScale = 1.0f, m_fVibratoScale = 1.0f;
    bool m_bFilterFM = false;
    bool m_bPlayed = false;
    bool m_bInPhase = true;              // in phase with other voices: it had no head start yet
    unsigned m_uHeard = kAllOscillators; // in the last call
    C4poleTV m_FourPole;
    CStateVarTV m_StateVar;
    std::unique_ptr<CMMFilterType> m_apModelled[3];
};
}
