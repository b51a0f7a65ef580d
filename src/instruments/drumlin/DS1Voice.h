#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/PDOsc.h"
#include "dsp/oscillators/SampleOsc.h"
#include "dsp/oscillators/envelopes/BezierEnv.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/modulation/Router.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "dsp/strings/FDString.h"
#include "effects/distortion/Bitcrusher.h"
#include "effects/distortion/WaveShaper.h"
#include "effects/mixing/StereoSpread.h"
#include "instruments/drumlin/DrumSamples.h"
#include "instruments/drumlin/PercNoise.h"
#include "instruments/drumlin/TailRing.h"
#include "platform/AlignedBuffer.h"
#include <bit>
#include <span>

inline namespace vxdsp {

// The sound of one drum: two oscillators, noise and a ring modulator. Each can be sent through an effect and a filter;
// equaliser, level and pan follow for all. Parameters have the numbers of CDS1VoiceFaders, from 1000 on. Audio thread;
// editors draw with a voice of their own.
class CDS1Voice
{
public:
    static constexpr long kFirstParam = 1000, kNumParams = 283;
    static constexpr long kAudioLines = 12;        // work memory of a block's length each, shared by the voices
    static constexpr long kControlLines = 31;      // the same for control values
    static constexpr float kControlTime = 0.0004f; // seconds

    // Controllers A to D, with a value for each of the owner's control blocks that the block at hand touches
    struct TControllers
    {
        float const* m_apValues[4] = {};
        long m_lNext = 0; // frames until the second value holds
        long m_lLast = 0; // number of the last value, which stays
        // Where the controllers go, and how much of the way they cover in a control block
        float m_afTargets[4] = {}, m_fWeight = 1.0f;
    };

    // pSineTable (CBiquadChain::FillResponseLUT) is for graphs alone. bPitchOffset: parameter 1007 and bends move both
    // oscillators.
    CDS1Voice(CProcData& procData, float* pAudio, float* pControl, double* pSineTable, long lVoice, bool bPitchOffset);

    void SetParam(long lParam, float fValue);
    void SetAllParams(float const* pfValues) // kNumParams of them
    {
        for (long k = 0; k < kNumParams; ++k)
            SetParam(kFirstParam + k, pfValues[k]);
    }
    // Whether a change of this parameter (counted from 0) cuts off a sounding note
    static bool EndsNote(long lPlace) { return lPlace == 13 || lPlace == 38 || lPlace == 76; }
    void SetPitchOffset(float fSemitones)
    {
        m_fPitchOffset = fSemitones;
        m_bFresh = true;
    }
    void SetPitchbend(float fBend, float fRange)
    {
        m_bFresh = m_bFresh || fBend != m_fBend || fRange != m_fBendRange;
        m_fBend = fBend;
        m_fBendRange = fRange;
    }
    void AssignLeveldB(float fDB) { m_fLevel = fDB; }  // of the mixer
    void SetPreGaindB(float fDB) { m_fPreGain = fDB; } // of the group that it plays in
    void SetAccentdB(float fDB) { m_fAccent = fDB; }   // of the note at hand
    void AssignPan(float fPan);                        // -1 to 1

    // The list has to stay until the next call or UnRegisterSI. Both cut off samples that sound: shut the voice down
    // before.
    void RegisterSI(TSampleList const* pSamples);
    void UnRegisterSI() { RegisterSI(nullptr); }
    TSampleList const* GetSamples() const { return m_pSamples; }
    // To listen to samples. bRepeat: over and over; bFullVoice: with the whole sound, else the samples alone.
    void SamplePlayOnly(bool bPreview, bool bRepeat, bool bFullVoice);

    void SetInput(float const* pLeft, float const* pRight) // the side chain, or null
    {
        m_apInput[0] = pLeft;
        m_apInput[1] = pRight;
    }
    void SetControllers(TControllers const* p) { m_pControllers = p; }
    void SetOutput(long lChannel, float* pBuffer) // with room for a control block more than the longest block
    {
        if (lChannel == 0 || lChannel == 1)
            m_apOutput[lChannel] = pBuffer;
    }

    // Key: a note whose distance from 60 transposes the sound; 0 plays it as it is. Velocity 0 to 1.
    void Start(float fKey, float fVelocity, float fAccentdB);
    void Stop(); // the key is let go
    // Plays voices for lFrames, those with different work memory side by side, and calls f(index) for each. f has to
    // fetch the sound with TakeSound, before the next voice uses the same outputs.
    //
    // A voice renders whole control blocks, which count from its start: a hit sounds the same wherever blocks begin.
    // Surplus frames wait for the next block. Only voices that play the side chain render no surplus, as it can't be
    // had in advance.
    static constexpr long kMaxGroup = 4;
    template <class F>
    static void Play(std::span<CDS1Voice* const> voices, long lFrames, long lPosition, CFilterLanes& lanes, F&& f)
    {
        for (uint64_t uLeft = (uint64_t(1) << voices.size()) - 1; uLeft != 0;) {
            CDS1Voice* apGroup[kMaxGroup];
            long alWhich[kMaxGroup], lCount = 0;
            const long lRendered = voices[std::countr_zero(uLeft)]->FramesFor(lFrames);
            for (uint64_t u = uLeft; u != 0 && lCount < kMaxGroup; u &= u - 1) {
                CDS1Voice* const p = voices[std::countr_zero(u)];
                if (p->FramesFor(lFrames) != lRendered || p->SharesMemory(apGroup, lCount))
                    continue;
                apGroup[lCount] = p;
                alWhich[lCount++] = std::countr_zero(u);
                uLeft &= ~(u & -u);
            }
            Render(apGroup, lCount, lRendered, lPosition, lFrames, &lanes);
            for (long k = 0; k < lCount; ++k)
                f(alWhich[k]);
        }
    }
    void TakeSound(bool bStereo, long lFrames); // into the outputs; mono: the left one
    // Fades the sound out into a ring, which plays it from now on; the voice is ready for the next note. ppWork: two
    // buffers with room for the ring's frames. lValid: how many frames of the side chain there are.
    void FadeInto(CTailRing& ring, float* const* ppWork, bool bStereo, long lValid, float fGain);
    bool GetSignal(); // whether it sounds; always true for a preview, whose next repeat may begin here
    void Reset();
    void ResetWithoutLFOs();

    bool AnySourceActive() const;
    bool PlaysSamples() const
    {
        return IsRendered(kOsc2) && m_lOsc2Type == kSampler && m_pSamples && !m_pSamples->empty();
    }
    bool IsGated() const { return m_bGated; } // ends with its key
    long GetGroup() const { return m_lGroup; }

    // Graphs for editors, within +-0.5, of samples within +-1. lPart: of the samples, 0 is the upper and 1 the lower
    // line; of the equaliser it is a band or, above 1, the whole. False: there is no such graph.
    enum EGraph : long {
        kGraphOsc1, kGraphFM, kGraphOsc2, kGraphSample = 4, kGraphLfo1 = 6, kGraphLfo2, kGraphEQ, kNumGraphs
    };
    bool GetGraphData(long lGraph, long lPart, float* pBuffer, long lPoints);

    static constexpr long kNumModSources = 8, kNumFilterModes = 4, kNumEQModes = 2;
    static char const* const ModSrcStr[kNumModSources];
    static char const* const FXFilterModeStr[kNumFilterModes];
    static char const* const EQFilterModeStr[kNumEQModes];

private:
    enum ESource { kOsc1, kOsc2, kNoise, kRing, kNumSources };
    enum EPath { kFilterPath, kDirectPath, kNumPaths };
    enum EOsc1Type : long { kShaper1, kFM, kSideChain };
    enum EOsc2Type : long { kShaper2, kSampler, kModel };
    enum EPanMode : long { kPanFixed, kSpread, kPanModulated };
    // Values that can be modulated. Each has a control line.
    enum ERoute {
        kOsc1Level, kOsc2Level, kNoiseLevel, kRingLevel, kAmp, kOsc1Pitch, kOsc1Shape, kOsc2Pitch, kOsc2Saturation,
        kDirt, kNoiseCutoff, kCutoff, kResonance, kPan, kNumRoutes
    };
    enum EControlLine {
        kVelocityLine = 1, kFirstRouteLine, kLfoLine = 16, kEnvLine = 18, kControllerLine = 23, kShapeLine = 27
    };
    enum EAudioLine {
        kOsc1Line,
        kOsc2Line,
        kNoiseLine,
        kRingLine,
        kSideLine,
        kSampleLine = 6,
        kMixLine = 8,
        kDryLine = 10
    };
    struct TRole // a parameter's route, and its place in the family of five
    {
        int8_t m_iRoute = -1, m_iPlace = 0;
    };
    struct TRoles;
    static const TRoles kRoles;

    // m_fAtMod and m_fAtVia say where the modulated value goes, not how far
    struct TRoute
    {
        explicit TRoute(CProcData& procData) : m_Router(procData) {}
        CRouter m_Router;
        float m_fBase = 0.0f, m_fAtMod = 0.0f, m_fAtVia = 0.0f;
        long m_lSource = 0, m_lVia = 0;
        bool m_bMoves = false; // changes anything
        bool m_bRuns = false;  // its line is written in this block
        // The amounts at via 0 and 1, and those that they come from while they change
        float m_afAmount[2] = {}, m_afBefore[2] = {};
        CGlide m_Change{ 0, 1.0f };
        CGlide m_Place; // the unmodulated value, with what key and bend add
        TRamp m_Way;    // the way of m_Place in this block
    };
    struct TLfo
    {
        explicit TLfo(CProcData& procData) : m_Lfo(procData, false), m_Sync(procData.m_fFs) {}
        CPolyLfo m_Lfo;
        CTimeSync m_Sync;
        bool m_bOn = true, m_bSynced = false;
        float m_fRate = 10.0f;
    };
    // A parameter of a shaper that no route modulates: it glides to new values as a modulation of its own
    struct TShape
    {
        TShape(CPDOsc& osc, long lModulation) : m_Osc(osc), m_lModulation(lModulation) {}
        CPDOsc& m_Osc;
        long m_lModulation;
        float m_fValue = 0.0f;
        CGlide m_Way;
    };
    enum EShape { kSaturation1, kSlope1, kAsymmetry2, kSlope2, kNumShapes };
    // The structure of the filter path. It changes while nothing is heard.
    struct TFilterPath
    {
        bool m_bFilter = false, m_bSteep = false, m_bEffectFirst = true;
        long m_lMode = 0, m_lEffect = 2;
        bool operator==(TFilterPath const&) const = default;
    };
    // How a source reaches one of the paths
    struct TSend
    {
        CGlide m_Share;
        float m_fGain = 0.0f, m_fMod = 0.0f; // reached in the last block
    };

    // Whether a level is modulated, but stays where it is during a note: fully, or by velocity
    static bool IsSteady(TRoute const& route) { return route.m_lSource == kNumModSources - 1 && route.m_lVia <= 1; }
    float SteadyAmount(TRoute const& route) const
    {
        return route.m_afAmount[0] +
               (route.m_lVia == 1 ? m_fVelocity * (route.m_afAmount[1] - route.m_afAmount[0]) : 0.0f);
    }
    float* Line(long lLine) const { return m_pControl + lLine * m_ProcData.m_lNumControlBlocks; }
    float* RouteLine(long e) const { return Line(kFirstRouteLine + e); }
    float* Audio(long lLine) const { return m_pAudio + lLine * m_ProcData.m_lMaxFrames; }
    // Also true while the source fades out. At a new hit, sources of the last one don't fade any more.
    bool IsSent(EPath ePath, long s) const { return !m_bJump && m_aaSend[ePath][s].m_Share.Value() > 0.0f; }
    bool IsRendered(long s) const { return m_aOn[s] || IsSent(kFilterPath, s) || IsSent(kDirectPath, s); }
    static bool Glides(long e) { return e > kAmp && e < kPan; } // levels and pan glide where they are applied
    float Base(ERoute e) const;
    float PitchShift() const { return m_bHasPitchOffset ? m_fPitchOffset + m_fBend * m_fBendRange : 0.0f; }
    bool IsHeard(ERoute e) const;
    bool UsesFilterPath() const;

    void SetRouteParam(ERoute e, long lPlace, float fValue);
    void SetEnvelopeParam(long lEnv, long lPlace, float fValue);
    void SetLfoParam(TLfo& lfo, long lPlace, float fValue);
    void SetLfoWaveform(CPolyLfo& lfo, float fWave);
    void SetOscType(long lOsc, long lType);
    void UpdateRoute(ERoute e);
    void UpdatePitches();
    void TuneString(); // its pitch is not modulated
    void SetFilterPath(TFilterPath const& path);
    void RenderRoute(TRoute& route, float* pLine);
    void RenderShapes();
    unsigned FindRoutes();
    bool IsStill() const;             // no setting is gliding
    bool IsWanted(long lSource) const // the ring modulator needs both oscillators
    {
        return m_aOn[lSource] && (lSource != kRing || (m_aOn[kOsc1] && m_aOn[kOsc2]));
    }
    float CutoffLimited(float f) const;

    bool IsBarePreview() const { return m_bPreview && !m_bFullVoice; }
    long FramesFor(long lFrames) const; // how many to render, so that lFrames are there
    bool SharesMemory(CDS1Voice* const* ppVoices, long lCount) const
    {
        return std::any_of(ppVoices, ppVoices + lCount, [this](CDS1Voice* p) { return p->m_pAudio == m_pAudio; });
    }
    static void Render(CDS1Voice** ppVoices, long lCount, long lFrames, long lPosition, long lValid,
                       CFilterLanes* pLanes);
    void RenderOutput(bool bStereo, bool bFade);
    void TakeController(long lIndex);
    float Rested(long lModulator, long lUntil); // control blocks since it last ran; it then runs until lUntil
    void RenderLfo(long lIndex);
    float ShiftOf(long eRoute) const; // by key and bend
    void RenderControls();
    void RenderSources(long lValid);
    void RenderEffect(bool bWide);
    void MixFilterPath();
    long GetFilterJobs(long lStage, TFilterJob* pJobs); // one for each channel
    void LimitHighPass(long lStage);
    void MixDirectPath();
    void Mix(EPath ePath, bool bWide);

    CProcData& m_ProcData;
    float *const m_pAudio, *const m_pControl;
    float const* m_apInput[2] = {};
    float* m_apOutput[2] = {};
    TControllers const* m_pControllers = nullptr;
    const bool m_bHasPitchOffset;
    CAlignedBuffer<float> m_aLeft[2];  // rendered for the next block
    long m_lLeft = 0, m_lRendered = 0; // m_lRendered: in this block
    long m_lNextPosition = 0;          // position of the first frame that isn't rendered yet

    // Sources
    CPDOsc m_Shaper1, m_Shaper2;
    CFMOsc m_FM;
    CSampleOsc m_Sampler;
    CFDString m_String;
    CFDExcite m_Exciter;
    CFDPickup m_Pickup;
    CPercNoise m_Noise;
    bool m_aOn[kNumSources] = {}, m_aFiltered[kNumSources] = {}, m_abStarted[2] = {};
    long m_lOsc1Type = kShaper1, m_lOsc2Type = kShaper2;
    float m_afDetune[2] = {}; // cents
    float m_fAsymmetry = 0.0f, m_fFMAmount = 0.0f;
    TShape m_aShapes[kNumShapes] = { { m_Shaper1, 2 }, { m_Shaper1, 3 }, { m_Shaper2, 1 }, { m_Shaper2, 3 } };
    long m_lResolution = 10, m_lExciterType = 0;
    TSampleList const* m_pSamples = nullptr;
    float m_afLayerVel[2] = { 0.0f, 1.0f };
    bool m_bStereoSamples = false;
    // In the block at hand: which oscillators have two sides, and whether any has
    bool m_abWide[2] = {}, m_bWide = false;
    TSend m_aaSend[kNumPaths][kNumSources];
    float m_afSourceGain[kNumSources] = {};
    CGlide m_aLevel[kNumSources];
    TRamp m_aLevelRamp[kNumSources]; // in the block at hand

    // Modulation
    TLfo m_aLfo[2];
    CBezierEnv m_aEnv[4];
    float m_afAttack[4] = {}, m_afSustain[4] = {}; // milliseconds
    TRoute m_aRoute[kNumRoutes];
    // Envelopes 1 to 3 and the LFOs, in this order, rest while nothing listens to them
    static constexpr long kNumResting = 5;
    long m_alRunUntil[kNumResting] = {}; // up to which frame of the note each has run
    long m_lPlayed = 0;                  // frames of the note before the block at hand
    float m_afAhead[4] = {}; // how far controllers are still from their targets: a hit begins at the targets

    // Filter, effects, output
    CStateVarTV m_aaFilter[2][2]; // stage, channel
    TFilterPath m_Path, m_NextPath;
    CGlide m_Dip; // fades all sound out and in for a change of path
    TRamp m_DipRamp;
    CBitcrusher m_aCrusher[2];
    float m_fCrushDrive = 0.0f, m_fCrushClip = 0.0f, m_fDownsampling = 1.0f;
    CWaveShaper m_Shaper;
    CBiquadChain m_Tone, m_DistortOut, m_EQ;
    CGlide m_Wet;
    bool m_abEQ[2] = {}, m_bEQRan = false;
    CStereoSpread m_Spread;
    float m_afSpread[2] = {}; // low, high
    long m_lPanMode = kPanFixed;
    CGlide m_Master, m_PanGlide;
    float m_fMasterdB = 0.0f, m_fMaster = 1.0f; // the same level
    float m_fAmp = 0.0f;                        // the amplitude that was reached
    float m_aafGain[2][2] = {};                 // from each side to each output, reached in the last block
    bool m_bFiltered = false;                   // something takes the filter path in this block
    bool m_bFresh = true;                       // something was set since the last block
    // m_bRests: nothing glides after the last block; m_bStill: nothing did all through it
    bool m_bRests = false, m_bStill = false;
    // One bit for each modulation source that is needed, and for each route that runs
    unsigned m_uSources = 0, m_uRunning = 0;
    bool m_bJump = true; // the next block begins at its levels instead of gliding there

    float m_fLevel = 0.0f, m_fPreGain = 0.0f, m_fAccent = 0.0f; // dB
    float m_fPan = 0.0f, m_fKey = 60.0f, m_fVelocity = 0.0f, m_fKeyTracking = 0.0f;
    float m_fPitchOffset = 0.0f, m_fBend = 0.0f, m_fBendRange = 0.0f;
    bool m_bGated = false;
    long m_lGroup = 0;
    bool m_bPreview = false, m_bRepeat = false, m_bFullVoice = false;
};
}
