#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/envelopes/SegEnv.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/synthfilters/FourPoleTV.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "instruments/vela2/Vela2Router.h"
#include "synth/Synth.h"

inline namespace vxdsp {

// What an oscillator plays
struct TVela2Wave
{
    enum EKind : int { kOff, kAnalog, kTable, kFM, kNoise };

    static TVela2Wave FromValue(int iOsc, float fValue); // iOsc 0 to 2, a value of its menu; -1: off
    bool SoundsAs(TVela2Wave const& o) const             // the shape may move while it sounds
    {
        return m_eKind == o.m_eKind && m_lWaveform == o.m_lWaveform && m_bRing == o.m_bRing;
    }
    bool IsSynced() const
    {
        return m_eKind == kAnalog && (m_lWaveform == CBlitOsc::kSyncedSaw || m_lWaveform == CBlitOsc::kSyncedPulse);
    }

    EKind m_eKind = kOff;
    long m_lWaveform = 0;  // CBlitOsc's
    float m_fShape = 0.5f; // pulse width, or FM index
    bool m_bRing = false;  // multiplied with oscillator 1
};

// One note: its nodes, and what belongs to it alone
class CVela2Voice : public CSynthDefines
{
public:
    // Values that glide
    enum EControl { kDetune, kPitch, kBend, kPan, kPressure, kRandom1, kRandom2, kVelocity };
    enum ELevel { kLevel1, kLevel2, kLevel3, kLevelScale, kSineLevel, kBlend };

    // The pitch of an oscillator, whatever it plays
    class CPitch : public COscillator
    {
    public:
        explicit CPitch(CProcData& procData) : COscillator(procData) { SetBase(1.0f); }
        void SetSyncPhase(float fPhase) { m_dSyncPhase = fPhase; }
        bool HasSyncOutput() const { return m_bSyncOut; }
    };
    struct TOsc
    {
        explicit TOsc(CProcData& procData) : m_Pitch(procData), m_Analog(procData), m_Table(procData) {}
        CPitch m_Pitch;
        CBlitOsc m_Analog;
        CDigiOsc m_Table;
        bool m_bInPhase = true; // in phase with other voices: it had no head start yet
    };

    CVela2Voice(CProcData& procData, CVela2Lines& lines, long lOutputs, float const* pfAngles);

    void SetWave(int iOsc, TVela2Wave const& wave); // goes on at the phase of the old one
    void SetStartPhase(float fPhase);               // of all oscillators, see COscillator
    void ResetPhases();                             // as soon as the voice is silent
    void SetGlide(float fTime);                     // ms
    void SetPlace(float fPlace)                     // 0 to 1
    {
        m_fPlace = fPlace;
        AimPan(!IsOn());
    }

    void Reset();
    void Start(float fPitch, float fVelocity, long lMode, float fRandom1, float fRandom2, float fMidiPan,
               CVela2Router::TNoteValues const& mods, float fHeadStart);
    void Stop();
    long Shutdown(long lBlocks);
    void Set(EControl e, float f, bool bAtOnce)
    {
        m_To[e] = f;
        if (bAtOnce)
            m_Now[e] = f;
    }
    float GetGlideStart() const { return m_bPlayed ? m_Now[kPitch] : kNoPitch; }
    void SetGlideStart(float fPitch)
    {
        m_bPlayed = true;
        m_Now[kPitch] = fPitch;
    }
    // Nodes that aren't heard rest. They catch up before a route reads them, and before the note is let go.
    enum ENode { kEnv1, kEnv2, kVector, kLfo, kNumNodes };
    // Before each call. uHeard: the nodes that are heard in it, as bits; fBlocks: its control blocks.
    void Follow(unsigned uHeard, float fBlocks);
    bool IsOn() const { return m_Amp.GetStage() != CADSRrc::kIdle; }
    void RunSine(bool bOn);               // before each call; the sine starts in phase with oscillator 1
    void WireFilters(CVela2Lines& lines); // and the sine, which modulates one of them

    TFloat8 m_Now = {}, m_To = {}, m_Weights = {}; // by EControl
    float m_fBendLeft = 0.0f;                      // see TBendLeft
    TFloat8 m_OwnNow = {}, m_OwnTo = {};           // own controllers: wheel, Ctrl A to F
    TFloat8 m_Levels = {};                         // by ELevel: at the end of the last control block
    bool m_bBegins = true;                         // there was no control block yet
    float m_fLeft = 0.0f, m_fRight = 0.0f;         // gains at the end of the last control block
    long m_lFine = 0;                              // frames of a very short attack that are still to come
    bool m_bFilterReset = false;                   // the filters ring as a note starts

    CPolyLfo m_Lfo;
    CADSRrc m_Env1, m_Env2;
    CADSRrcFRAttack m_Amp;
    CSegEnvV m_Vector;
    TOsc m_aOscs[3];
    CFMOsc m_FM;       // oscillator 1
    CNoiseGen m_Noise; // oscillator 3
    CSineOsc m_Sine;
    CStateVarTV m_Filter1;
    C4poleTV m_Filter2;
    std::unique_ptr<CMixer> m_pSurround; // three or more outputs

private:
    COscillator* Tone(int iOsc); // null: none, or noise
    void StartSine();
    void AimPan(bool bAtOnce);
    void CatchUp(unsigned uNodes = (1u << kNumNodes) - 1);

    CVela2Lines& m_Lines;
    CVela2Lines* m_pFilterLines = nullptr;
    TVela2Wave m_aWaves[3];
    float m_fPlace = 0.5f, m_fMidiPan = 0.0f, m_fGlide = 0.0f, m_fGlideScale = 1.0f, m_fStartPhase = -1.0f;
    bool m_bPlayed = false, m_bSineRuns = false;
    bool m_bPhasesWait = false;       // to be reset once the voice is silent
    float m_afBehind[kNumNodes] = {}; // control blocks that a node has rested, by ENode
};
}
