#pragma once
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/envelopes/SegEnv.h"
#include "dsp/oscillators/modulation/Modifier.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/modulation/Router.h"
#include "dsp/strings/FDString.h"
#include "effects/distortion/WaveShaper.h"
#include "framework/Source.h"
#include "synth/Synth.h"
#include <array>
#include <memory>

inline namespace vxdsp {

// Lines of the control bus, with one value per control block. Before each voice the backplane restores the lines that
// all voices share, and clears those from kStiffness on.
struct TMonolithLines
{
    enum ELine : long {
        kCtrlA,
        kCtrlB,
        kMorphX,
        kMorphY,
        kMorphScan,
        kVibratoCtrl,
        kChannelPressure, // the channel's pressure, once keys have their own; 0 before
        kPressure,
        kGlide, // semitones from the struck key to where the glide is now
        kBend,
        kPitch, // key number with bend and modulation, in semitones
        kNote,  // the same without the channel's bend and modulation
        kKeyScale,
        kRandomA,
        kRandomB,
        kHeldA,
        kHeldB,
        kVelocity,
        kConvex,
        kConcave,
        kLfo, // the first of five LFOs
        kEnvCtrl1 = 27,
        kEnv1,
        kEnvCtrl2,
        kEnv2,
        kMorphEnvX,
        kMorphEnvY,
        kAmp = 36,
        // Targets of modulation
        kStiffness,
        kInnerLoss,
        kMediaLoss,
        kTensionMod,
        kObject, // position, strength, timbre and variation of each of three objects
        kPickupPosition = 53,
        kPickupPan = 55,
        kWaveShape = 57,
        kCutoff = 59,
        kResonance,
        kDiversity,
        kNumLines = 63
    };
};

// Two equal nodes, left and right, that are switched on and off together with a short fade
template <class TNode> class TMonolithStage : public CGenXFade
{
public:
    template <class... TArgs>
    explicit TMonolithStage(CProcData& procData, TArgs... args)
        : CGenXFade(procData, 2, 2, nullptr, 5.0f, 5.0f), m_aNodes{ TNode(procData, args...), TNode(procData, args...) }
    {}
    template <class F, class... A> void Set(F f, A... a)
    {
        for (TNode& node : m_aNodes)
            (node.*f)(a...);
    }
    bool GetSignal() const { return m_aNodes[0].GetSignal() || m_aNodes[1].GetSignal(); }

private:
    void OnSetInput(long lIndex, float* pBuffer) override { m_aNodes[lIndex].SetInput(0, pBuffer); }
    void OnSetOutput(long lIndex, float* pBuffer) override { m_aNodes[lIndex].SetOutput(0, pBuffer); }
    void OnReset() override { Set(&TNode::Reset); }
    void OnProcess() override { Set(static_cast<void (TNode::*)()>(&TNode::Process)); }
    void OnProcess(long, long, ICGen**) override { OnProcess(); }

    std::array<TNode, 2> m_aNodes;
};

// A voice: a string with up to four objects that act on it and two pickups, its modulators, and the wave shaper, filter
// and limiter behind them. Voices share the control bus and the audio lines, so they are rendered one after another:
// ProcessSrcNoMod and ProcessSrcMod, the instrument's routing, ProcessDst. Audio thread.
class CMonolithVoice : public CSynthDefines, public TMonolithLines
{
public:
    enum TCtrl : long { kCtrlASource, kCtrlBSource, kVibratoSource };

    // pfAngles: the speakers' angles in degrees for more than two outputs, else null. Throws std::invalid_argument for
    // more than four objects (lExciters) or two pickups.
    CMonolithVoice(CProcData& procData, long lMaxElements, long lExciters, long lPickups, long lOutputs,
                   float const* pfAngles);
    CMonolithVoice(CMonolithVoice const&) = delete;
    virtual ~CMonolithVoice() = default;

    static void SetUp(CSegEnv& env);
    static void SetUp(CSegEnvV& env);
    // Call once. pAudio: two lines for the voice's own sound, then the outputs, to which it adds.
    void Setup(float* pBus, float* pAudio);
    void Reset();
    void Start(float fKey, float fVelocity, long lMode, float fRandomA, float fRandomB, float fBendRange);
    void Stop();
    bool Shutdown(long lControlBlocks); // fades out; false: it was silent already
    bool GetSignal();

    bool SetNoteDetune(float fSemitones, bool bAtOnce)
    {
        m_Detune.SetValue(fSemitones, bAtOnce);
        return true;
    }
    void SetPitchbend(float fSemitones);
    void SetPressure(float f);
    float GetPressure() { return m_VoicePressure.GetUsed() && GetSignal() ? m_VoicePressure.GetValue(true) : -1.0f; }
    // On: the voice's own values (SetCtrlValue) are added to the instrument's controllers A, B and vibrato
    void EnableVoiceCtrlProcessing(bool bOn);
    void SetCtrlValue(TCtrl eCtrl, bool bCommon, float f); // the value is the sum of a common part and the voice's own
    void SetInput(long lIndex, float* pBuffer);            // 0: the signal that external objects play

    void ProcessSrcNoMod();
    void ProcessSrcMod();
    // For a struck note: the voice's own controllers jump to where they glide to. True: one was still gliding.
    bool TakeHeadStart();
    // Smooths modulation targets. After a change of settings (bChanged) each glides from its old value to the new one,
    // except those in uLeaping, a bit each. The objects of a struck note jump to their new values.
    void SoftenTargets(bool bChanged, bool bStruck, uint32_t uLeaping);
    void ProcessDst();

    // The string
    void SetGlide(float fMs) { m_Pitch.SetTime(fMs); }
    void SetTensionMod(float f) { m_String.SetTensionMod(f); }
    void SetTensionModKeyScale(long lPoint, float f) { m_String.SetTensModKeyScale(lPoint, f); }
    void SetStiffness(float f) { m_String.SetStiffness(f); }
    void SetStiffnessKeyScale(long lPoint, float f) { m_String.SetStiffKeyScale(lPoint, f); }
    void SetInnerLoss(float f) { m_String.SetInnerLoss(f); }
    void SetInnerLossKeyScale(long lPoint, float f) { m_String.SetInnerKeyScale(lPoint, f); }
    void SetInnerLossReleaseScale(float f) { m_String.SetInnerStopScale(f); }
    void SetMediaLoss(float f) { m_String.SetMediaLoss(f); }
    void SetMediaLossKeyScale(long lPoint, float f) { m_String.SetMediaKeyScale(lPoint, f); }
    void SetMediaLossReleaseScale(float f) { m_String.SetMediaStopScale(f); }
    void SetNumElemKeyScale(long lPoint, float f) { m_String.SetNumElemKeyScale(lPoint, f); }
    void SetNumElements(long l) { m_String.SetNumElements(l); }
    void SetNumElementsKeyScaleLimit(long l) { m_String.SetNumElementsKeyScaleLimit(l); }
    void SetStringAnimation(bool b) { m_String.SetAnimation(b); }
    long GetStringGraphData(float* pLow, float* pHigh, long lMaxPoints)
    {
        return m_String.GetGraphData(pLow, pHigh, lMaxPoints);
    }

    // Objects and pickups
    void SetExciteUsed(long i, bool b) { m_vpExciters[i]->SetUsed(b); }
    void SetExciteType(long i, long lObject); // lObject: Monolith::EObjectType
    void SetExciteGateMode(long i, long l) { m_vpExciters[i]->SetGateMode(l); }
    void SetExciteWidth(long i, float f) { m_vpExciters[i]->SetWidth(f); }
    void SetExcitePos(long i, float f) { m_vpExciters[i]->SetRelPosition(f); }
    void SetExciteVeloSens(long i, float f) { m_vpExciters[i]->SetVeloSens(f); }
    void SetExciteStrength(long i, float f) { m_vpExciters[i]->SetStrength(f); }
    void SetExciteTimbre(long i, float f) { m_vpExciters[i]->SetTimbre(f); }
    void SetExciteTweak1(long i, float f) { m_vpExciters[i]->SetTweak1(f); }
    void SetExciteTweak2(long i, float f) { m_vpExciters[i]->SetTweak2(f); }
    void SetPickupPos(long i, float f) { m_vpPickups[i]->SetRelPosition(f); }
    void SetPickupLevel(long i, float f) { m_PickupMixer.SetLevel(i, f); }
    void SetPickupPan(long i, float f) { OutputMixer().SetPan(i, f); }
    void SetKeyPan(long i, float f) { OutputMixer().SetKeyPan(i, f); }
    void SetVoicePan(float f) { OutputMixer().SetPanOffset(f); }
    // Surround only
    void SetPanAngle(float fDegrees);
    void SetDiversity(float f);
    void UseLegacySurroundLevelMode(bool bLegacy);

    // Wave shaper and filter
    void SetWaveShapeUsed(bool b) { m_WaveShaper.SetUsed(b); }
    void SetWaveShapeType(long l)
    {
        m_lWaveShape = l;
        TakeWaveShape();
    }
    void SetWaveShapeInScale(float f) { m_WaveShaper.Set(&CWaveShaper::SetInputScale, f); }
    void SetWaveShapeVari(float f) { m_WaveShaper.Set(&CWaveShaper::SetShape, f); }
    void SetWSLimiterType(long l) { m_Limiter.SetType(CWaveShaper::eWSType(l)); }
    void SetFilterUsed(bool b) { m_Filter.SetUsed(b); }
    void SetFilterType(long lType); // Monolith::EFilterType
    void SetFilterResonance(float f) { m_Filter.Set(&CStateVarTV::SetQ, f); }
    void SetFilterCutoff(float f) { ChangeCutoff(m_fFilterCutoff, f); }
    void SetFilterKeyTrack(float f) { ChangeCutoff(m_fFilterKeyTrack, f); }
    void SetFilterVeloSens(float f) { ChangeCutoff(m_fFilterVeloSens, f); }
    void CalcFilterCutoff(bool bAtOnce);

    // LFOs: 0 vibrato, 1 and 2 the LFOs of that name, 3 and 4 the jitters
    void SetLfoUsed(long i, bool b) { OfLfo(i, &CPolyLfo::SetUsed, b); }
    void SetLfoRate(long i, float fHz) { OfLfo(i, &CPolyLfo::SetRate, fHz); }
    void SetLfoSyncPoint(long i, long lFrame, bool b) { OfLfo(i, &CPolyLfo::SetSyncPoint, lFrame, b); }
    void SetLfoRateModAmount(long i, float f) { OfLfo(i, &CPolyLfo::SetRateModDepth, f); }
    void SetLfoRateModSource(long i, float* p) { OfLfo(i, &CPolyLfo::SetModulation, 0L, p); }
    void SetLfoDelay(long i, float fMs) { OfLfo(i, &CPolyLfo::SetDelay, fMs); }
    void SetLfoWave(long i, float f) { OfLfo(i, &CPolyLfo::SetWave, long(f)); }
    void SetLfoCurve(long i, float f) { OfLfo(i, &CPolyLfo::SetCurve, f); }
    void SetLfoPhase(long i, float f) { OfLfo(i, &CPolyLfo::SetPhase, f); }

    // The amplitude's envelope
    void SetEnvAttackSoft(long i, float fMs) { OfAmpEnv(i, &CADSRrc::SetAttack, fMs); }
    void SetEnvAttackHard(long i, float fMs) { OfAmpEnv(i, &CADSRrc::SetMaxVeloAttack, fMs); }
    void SetEnvDecay(long i, float fMs) { OfAmpEnv(i, &CADSRrc::SetDecay, fMs); }
    void SetEnvSustain(long i, float f) { OfAmpEnv(i, &CADSRrc::SetSustain, f); }
    void SetEnvRelease(long i, float fMs) { OfAmpEnv(i, &CADSRrc::SetRelease, fMs); }

    // The two control envelopes
    void SetFreeEnvUsed(long i, bool b) { OfEnv(i, &CSegEnv::SetUsed, b); }
    void SetFreeEnvTime(long i, long lSegment, float f, long lMode) { OfEnv(i, &CSegEnv::SetTime, lSegment, f, lMode); }
    void SetFreeEnvLevel(long i, long lPoint, float f) { OfEnv(i, &CSegEnv::SetLevel, lPoint, f); }
    void SetFreeEnvCurve(long i, long lSegment, float f) { OfEnv(i, &CSegEnv::SetCurve, lSegment, f); }
    void SetFreeEnvVari(long i, long lSegment, float f) { OfEnv(i, &CSegEnv::SetMapDepth, lSegment, f); }
    void SetFreeEnvVariModAmount(long i, float f) { OfEnv(i, &CSegEnv::SetMapDepthModDepth, f); }
    void SetFreeEnvVariModSource(long i, float* p) { OfEnv(i, &CSegEnv::SetModulation, 2L, p); }
    void SetFreeEnvMap(long i, long lSegment, float* p, long lLength)
    {
        OfEnv(i, &CSegEnv::SetMap, lSegment, p, lLength);
    }
    void SetFreeEnvLevelVeloSens(long i, float f) { OfEnv(i, &CSegEnv::SetVeloToLevel, f); }
    void SetFreeEnvAttackVeloSens(long i, float f) { OfEnv(i, &CSegEnv::SetVeloToAttackTime, f); }
    void SetFreeEnvTimeScaleModAmount(long i, float f) { OfEnv(i, &CSegEnv::SetTimeScaleModDepth, f); }
    void SetFreeEnvTimeScaleModSource(long i, float* p) { OfEnv(i, &CSegEnv::SetModulation, 1L, p); }
    void SetFreeEnvSustainPoint(long i, long lPoint) { OfEnv(i, &CSegEnv::SetSustainSeg, lPoint); }
    void SetFreeEnvLoopPoint(long i, long lPoint) { OfEnv(i, &CSegEnv::SetLoopSeg, lPoint); }
    void SetFreeEnvTimeScale(long i, float fScale);
    void SetFreeEnvSustainMode(long i, long lMode);

    // The morph pad's envelope
    CSegEnvV& MorphEnv() { return m_MorphEnv; }
    void SetMorphEnvUsed(bool b) { m_MorphEnv.SetUsed(b); }
    void SetMorphEnvSoloPoint(long lPoint) { m_MorphEnv.SetSoloPoint(lPoint); }
    void SetMorphEnvTime(long lSegment, float f, long lMode) { m_MorphEnv.SetTime(lSegment, f, lMode); }
    void SetMorphEnvMap(long lSegment, float** pp, long lLength) { m_MorphEnv.SetMap(lSegment, pp, lLength); }
    void SetMorphEnvVeloSens(float f) { m_MorphEnv.SetVeloToLevel(f); }
    void SetMorphEnvSustainPoint(long lPoint) { m_MorphEnv.SetSustainSeg(lPoint); }
    void SetMorphEnvLoopPoint(long lPoint) { m_MorphEnv.SetLoopSeg(lPoint); }
    void SetMorphEnvLevelX(long lPoint, float x) { SetMorphEnvLevel(lPoint, 0, x); }
    void SetMorphEnvLevelY(long lPoint, float y) { SetMorphEnvLevel(lPoint, 1, y); }
    void SetMorphEnvCurve(long lSegment, float f); // lSegment below 0: all segments
    void SetMorphEnvVari(long lSegment, float f);
    void SetMorphEnvTimeScale(float fScale);
    void SetMorphEnvSustainMode(long lMode);
    void SetTempoData(float fBarMs, float fWholeNoteMs);

private:
    static constexpr long kMaxExciters = 4, kMaxPickups = 2, kLfos = 5;

    template <class F, class... A> void OfLfo(long i, F f, A... a)
    {
        if (i >= 0 && i < kLfos)
            (m_aLfos[i].*f)(a...);
    }
    template <class F, class... A> void OfEnv(long i, F f, A... a)
    {
        if (i == 0 || i == 1)
            (m_aCtrlEnvs[i].*f)(a...);
    }
    template <class F, class... A> void OfAmpEnv(long i, F f, A... a)
    {
        if (i == 0)
            (m_AmpEnv.*f)(a...);
    }
    template <class F> void ForEachNode(F&& f);
    CMixer& OutputMixer() { return m_pSurroundMixer ? *m_pSurroundMixer : m_PickupMixer; }
    CSource& Ctrl(TCtrl e) { return e == kCtrlASource ? m_CtrlA : e == kCtrlBSource ? m_CtrlB : m_VibratoCtrl; }
    void ChangeCutoff(float& fSetting, float f)
    {
        fSetting = f;
        CalcFilterCutoff(!GetSignal());
    }
    void SetMorphEnvLevel(long lPoint, int iAxis, float f);
    void ListExciters();
    void TakeWaveShape();
    void FadeOut();

    CProcData& m_ProcData;
    const long m_lOutputs;

    CSource m_Detune, m_Pitch, m_Cutoff, m_Velocity, m_Convex, m_Concave, m_VoiceBend, m_VoicePressure, m_RandomA,
        m_RandomB, m_VibratoCtrl, m_CtrlA, m_CtrlB, m_HeldA, m_HeldB;
    CModifier m_KeyScale;
    std::array<CPolyLfo, kLfos> m_aLfos;
    std::array<CSegEnv, 2> m_aCtrlEnvs;
    CSegEnvV m_MorphEnv;
    CADSRrc m_AmpEnv;
    CRouter m_PitchRouter; // adds the bend

    CFDString m_String;
    std::vector<std::unique_ptr<CFDExcite>> m_vpExciters;
    std::vector<std::unique_ptr<CFDPickup>> m_vpPickups;
    std::array<CBoundGuard, 2> m_aGuards;
    CMixer m_PickupMixer;
    std::unique_ptr<CMixer> m_pSurroundMixer;
    TMonolithStage<CWaveShaper> m_WaveShaper;
    long m_lWaveShape = 0, m_lOldWaveShape = -1;
    TMonolithStage<CStateVarTV> m_Filter;
    CWaveShaper m_Limiter;

    struct TTarget
    {
        float m_fLast = 0.0f, m_fStep = 0.0f; // the last value from modulation, and its last change
        float m_fRest = 0.0f;                 // offset from it that is still fading out
    };
    std::array<TTarget, kNumLines - kStiffness> m_aTargets;
    float *m_pTargets = nullptr, *m_pNote = nullptr, *m_pGlide = nullptr; // lines on the bus
    bool m_bTargetsKnown = false;
    const float m_fTargetWeight;

    float* m_apSound[2] = {}; // the pickups' signals, processed in place
    float* m_apOutputs[2] = {};
    float m_fVelocity = 0.0f, m_fKey = 60.0f, m_fStruckKey = 60.0f;
    float m_fFilterCutoff = 0.5f, m_fFilterKeyTrack = 0.0f, m_fFilterVeloSens = 0.0f;
    long m_lFadeLeft = 0, m_lFadeLength = 1; // frames
};
}
