#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/glide/SoftGlide.h"
#include "dsp/oscillators/modulation/ModShaper.h"
#include "dsp/spectral/BufferUpDownSampler.h"
#include "effects/delay/CrossfeedDelay.h"
#include "instruments/monolith/2DMorph.h"
#include "instruments/monolith/BodyEQ.h"
#include "instruments/monolith/ModRecorder.h"
#include "instruments/monolith/MonolithParams.h"
#include "instruments/monolith/MonolithVoice.h"
#include "platform/HandOver.h"
#include "synth/SynthBackplane.h"
#include <array>

inline namespace vxdsp {

// The voices of the physical-modelling synthesizer and what they share: modulation, the morph pad, recorders, body and
// delay. Every voice exists twice, at the host's sample rate and at double that rate; the render mode chooses which of
// the two plays new notes. Settings go to both.
//
// Envelope numbers: -1 the morph pad's, 0 and 1 the control envelopes. Morph points: 0 the centre, 1 to 4 the corners,
// -1 the selected one (not for the functions under "Morph pad"). Functions belong to the audio thread unless a comment
// names another.
class CMonolithBackplane final : public CSynthBackplane, public TMonolithLines
{
public:
    using V = CMonolithVoice;
    using TMonolithLines::kPressure;
    using TMonolithLines::kVelocity;
    using enum Monolith::EMorphValue;
    enum TRenderMode : long { kBasic, kExtended, kHighDefinition };
    enum EControl : long {
        kForCtrlA,
        kForCtrlB,
        kForVibrato,
        kForMorphX,
        kForMorphY,
        kForEnv1,
        kForEnv2 = 7,
        kNumControls = 9
    };
    enum ERecordTrigger : long { kAtNoteOn, kByMovement, kByPedal };
    static constexpr long kNumVoices = 16, kMorphValues = 22, kMorphPoints = 5;
    // Slots of the modulation matrix, mostly two per source. Each control envelope has one more, which adds its
    // controller to the envelope; the morph pad has one for x and one for y.
    enum ERouter : long {
        kVeloRouter1, kVeloRouter2, kLfo1Routers, kLfo2Routers = 4, kJitter1Routers = 6, kJitter2Routers = 8,
        kRandomRouters = 10, kVibratoRouter = 12, kCtrlRouters, kEnv1Router = 17, kEnv2Router = 20,
        kMorphRouters = 23, kNumRouters = 25
    };

    // lInputs: 0, or 1 for a side chain that external objects play. pfAngles: the speakers' angles in degrees for more
    // than two outputs, else null.
    CMonolithBackplane(CProcData& procData, long lOutputs, long lInputs, float const* pfAngles);

    void Reset() override;
    void Setup() override {}
    void Start(long lVoice, float fDetune, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float) override { GetVoice(int(lVoice)).Stop(); }
    long Shutdown(long lVoice, long lControlBlocks) override;
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void FirstVoiceOn(float, long) override;
    void LastVoiceOff() override;
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fSemitones) override { m_Bend.SetValue(fSemitones, false); }
    void SetVoicePitchbend(long lVoice, float fSemitones) override;
    void SetPressure(float f) override { m_Pressure.SetValue(f, false); }
    void SetPolyPressure(long lVoice, float f) override;
    void OnMultiMonoChange(bool bOn) override { All(&V::EnableVoiceCtrlProcessing, bOn); }
    void OnSetControlChange(long lController, float fValue) override;
    void OnSetVoiceControlChange(long lVoice, long lController, float fValue) override;

    static void PlaceMorphPoints(C2DMorph& morph); // the centre and four corners
    bool PedalRecords() const; // the sustain pedal controls recordings, and holds no notes until it is released
    CMonolithVoice& GetVoice(int iVoice) { return *m_aavpVoices[m_lSet][iVoice]; }
    // Takes effect with new notes. Notes that sound fade out on a change to or from high definition.
    void SetRenderMode(long lMode) { m_lWantedMode = lMode; }
    void SoftenModulation() { m_bSoften = true; } // notes that sound glide to the settings just made, within 20 ms
    void SetGUIOpen(bool bOpen);                  // any thread
    void SetLevel(float fGain) { m_fLevel = fGain; }

    // Assigns a MIDI controller to a control (EControl); -1: none
    void SetControlNumber(long lControl, long lNumber);
    bool IsUsedForCtrlAssign(long lNumber) const;
    // Takes one parameter that a MIDI controller has moved since the last call; false: none
    struct TMoved
    {
        long m_lIndex;
        float m_fValue; // 0 to 1 along its fader
    };
    bool TakeMoved(TMoved& moved);

    // String
    void SetGlide(float fMs) { All(&V::SetGlide, fMs); }
    void SetStiffness(float f, long lPoint) { SetMorphable(kMorphStiffness, lPoint, f, &V::SetStiffness); }
    void SetInnerLoss(float f, long lPoint) { SetMorphable(kMorphInnerLoss, lPoint, f, &V::SetInnerLoss); }
    void SetMediaLoss(float f, long lPoint) { SetMorphable(kMorphMediaLoss, lPoint, f, &V::SetMediaLoss); }
    void SetTensionMod(float f, long lPoint) { SetMorphable(kMorphTensionMod, lPoint, f, &V::SetTensionMod); }
    void SetNumElements(long l) { All(&V::SetNumElements, l); }
    // Factors by key: 0 low, 1 middle, 2 high
    void SetNumElemKeyScale(long lKey, float f) { All(&V::SetNumElemKeyScale, lKey, f); }
    void SetTensionModKeyScale(long lKey, float f) { All(&V::SetTensionModKeyScale, lKey, f); }
    void SetStiffnessKeyScale(long lKey, float f) { All(&V::SetStiffnessKeyScale, lKey, f); }
    void SetInnerLossKeyScale(long lKey, float f) { All(&V::SetInnerLossKeyScale, lKey, f); }
    void SetMediaLossKeyScale(long lKey, float f) { All(&V::SetMediaLossKeyScale, lKey, f); }
    void SetInnerLossReleaseScale(float f) { All(&V::SetInnerLossReleaseScale, f); }
    void SetMediaLossReleaseScale(float f) { All(&V::SetMediaLossReleaseScale, f); }
    void SetStringAnimation(bool bOn); // any thread
    // Main thread. lVoice: -1 the sum of all voices, -2 the first one that sounds.
    long GetStringGraphData(long lVoice, float* pLow, float* pHigh, long lCapacity);

    // Objects and pickups
    void SetExciteUsed(long i, bool b) { All(&V::SetExciteUsed, i, b); }
    void SetExciteType(long i, long lObject) { All(&V::SetExciteType, i, lObject); }
    void SetExciteGateMode(long i, long l) { All(&V::SetExciteGateMode, i, l); }
    void SetExciteWidth(long i, float f) { All(&V::SetExciteWidth, i, f); }
    void SetExciteVeloSens(long i, float f) { All(&V::SetExciteVeloSens, i, f); }
    void SetExcitePos(long i, float f, long lPoint)
    {
        SetMorphable(kMorphObject1Position + 4 * i, lPoint, f, &V::SetExcitePos, i);
    }
    void SetExciteStrength(long i, float f, long lPoint)
    {
        SetMorphable(kMorphObject1Strength + 4 * i, lPoint, f, &V::SetExciteStrength, i);
    }
    void SetExciteTimbre(long i, float f, long lPoint)
    {
        SetMorphable(kMorphObject1Timbre + 4 * i, lPoint, f, &V::SetExciteTimbre, i);
    }
    void SetExciteTweak1(long i, float f, long lPoint)
    {
        SetMorphable(kMorphObject1Variation + 4 * i, lPoint, f, &V::SetExciteTweak1, i);
    }
    void SetPickupPos(long i, float f, long lPoint)
    {
        SetMorphable(kMorphPickupAPosition + i, lPoint, f, &V::SetPickupPos, i);
    }
    void SetPickupLevel(long i, float f) { All(&V::SetPickupLevel, i, f); }
    void SetPickupPan(long i, float f) { All(&V::SetPickupPan, i, f); }
    void SetKeyPan(long i, float f) { All(&V::SetKeyPan, i, f); }
    void SetPanAngle(float fDegrees) { All(&V::SetPanAngle, fDegrees); }
    void SetDiversity(float f) { All(&V::SetDiversity, f); }
    void UseLegacySurroundLevelMode(bool bLegacy);

    // Wave shaper, limiter, filter, amplitude
    void SetWaveShapeUsed(bool b) { All(&V::SetWaveShapeUsed, b); }
    void SetWaveShapeType(long lEntry);
    void SetWaveShapeInScale(float f, long lPoint)
    {
        SetMorphable(kMorphWaveShapeInScale, lPoint, f, &V::SetWaveShapeInScale);
    }
    void SetWaveShapeVari(float f, long lPoint)
    {
        SetMorphable(kMorphWaveShapeVariation, lPoint, f, &V::SetWaveShapeVari);
    }
    void SetWSLimiterType(long l) { All(&V::SetWSLimiterType, l); }
    void SetFilterUsed(bool b) { All(&V::SetFilterUsed, b); }
    void SetFilterType(long l) { All(&V::SetFilterType, l); }
    void SetFilterCutoff(float f, long lPoint) { SetMorphable(kMorphFilterCutoff, lPoint, f, &V::SetFilterCutoff); }
    void SetFilterResonance(float f, long lPoint)
    {
        SetMorphable(kMorphFilterResonance, lPoint, f, &V::SetFilterResonance);
    }
    void SetFilterKeyTrack(float f) { All(&V::SetFilterKeyTrack, f); }
    void SetFilterVeloSens(float f) { All(&V::SetFilterVeloSens, f); }
    void SetEnvAttackSoft(long i, float fMs) { All(&V::SetEnvAttackSoft, i, fMs); }
    void SetEnvAttackHard(long i, float fMs) { All(&V::SetEnvAttackHard, i, fMs); }
    void SetEnvDecay(long i, float fMs) { All(&V::SetEnvDecay, i, fMs); }
    void SetEnvSustain(long i, float f) { All(&V::SetEnvSustain, i, f); }
    void SetEnvRelease(long i, float fMs) { All(&V::SetEnvRelease, i, fMs); }

    // LFOs: 0 vibrato, 1 and 2 the LFOs of that name; 3 and 4, the jitters, exist only in the voices
    void SetLfoWave(long i, float f) { OfLfo(i, &V::SetLfoWave, f, &CPolyLfo::SetWave, long(f)); }
    void SetLfoCurve(long i, float f) { OfLfo(i, &V::SetLfoCurve, f, &CPolyLfo::SetCurve, f); }
    void SetLfoRate(long i, float fHz) { OfLfo(i, &V::SetLfoRate, fHz, &CPolyLfo::SetRate, fHz); }
    void SetLfoRateModAmount(long i, float f) { OfLfo(i, &V::SetLfoRateModAmount, f, &CPolyLfo::SetRateModDepth, f); }
    void SetLfoRateModSource(long i, long lSource);
    void SetLfoDelay(long i, float fMs) { OfLfo(i, &V::SetLfoDelay, fMs, &CPolyLfo::SetDelay, fMs); }
    // lFrame: where the song begins an LFO cycle, counted from the next frame to be rendered; may lie beyond the next
    // stretch; -1: not in this block. fPhase: the song's place in the cycle as the block begins; -1: the LFO runs free.
    void SetLfoSyncPoint(long i, long lFrame, float fPhase);
    void SetLfoPhaseRnd(long i, float f); // -1: one LFO for all voices; 0: notes start at a random phase, 1: at phase 0
    long GetLfoGraphData(long i, float* pOut, long lCount); // main thread
    bool GetLfoGraphDirty(long i) const { return i >= 0 && i < kCommonLfos && m_aLfos[i].IsGraphDirty(); }

    // Routing. i: ERouter; lSource: Monolith::EModSource; lTarget: Monolith::EModTarget. The via is a source that
    // controls the amount.
    void SetRouterActive(long i, bool bOn) { m_vRouters[i].SetUsed(bOn); }
    void SetRouterSource(long i, long lSource);
    void SetRouterDest(long i, long lTarget);
    void SetRouterVia(long i, long lSource);
    void SetRouterMin(long i, float f);
    void SetRouterMax(long i, float f);
    float* GetSourceBuffer(long lSource);
    void GetDestBuffer(long lTarget, float*& pFirst, float*& pSecond, float& fFirst, float& fSecond, long& lPitch);

    // Morph pad. Points and values may be read on any thread.
    void SelectMorphPoint(long lPoint) { m_lMorphPoint = lPoint; }
    long GetSelectedMorphPoint() const { return m_lMorphPoint; }
    void SetMorphValue(long lPoint, long lValue, float f) { m_Morph.SetValue(lPoint, lValue, f); }
    float GetMorphValue(long lPoint, long lValue) { return m_Morph.GetValue(lPoint, lValue); }
    float GetDistanceToMorphPoint(long lPoint);
    void SetMorphX(float x) { SetMorphPad(m_MorphX, x); }
    void SetMorphY(float y) { SetMorphPad(m_MorphY, y); }
    void SetMorphScan(float f) { m_MorphScan.SetValue(f, false); }

    // The morph pad's envelope
    void SetMorphEnvRunMode(long lMode);
    void SetMorphEnvSelectedPoint(long lPoint);
    void SetMorphEnvTime(long lSegment, float f, long lMode);
    void SetMorphEnvLevelX(long lPoint, float x) { All(&V::SetMorphEnvLevelX, lPoint, x); }
    void SetMorphEnvLevelY(long lPoint, float y) { All(&V::SetMorphEnvLevelY, lPoint, y); }
    void SetMorphEnvCurve(long lSegment, float f) { All(&V::SetMorphEnvCurve, lSegment, f); }
    void SetMorphEnvVari(long lSegment, float f) { All(&V::SetMorphEnvVari, lSegment, f); }
    void SetMorphEnvVeloSens(float f) { All(&V::SetMorphEnvVeloSens, f); }
    void SetMorphEnvTimeScale(float f) { All(&V::SetMorphEnvTimeScale, f); }
    void SetMorphEnvSustainMode(long lMode); // Monolith::ESustainMode; kScan: SetMorphScan sets the place
    void SetMorphEnvSustainPoint(long lPoint) { All(&V::SetMorphEnvSustainPoint, lPoint); }
    void SetMorphEnvLoopPoint(long lPoint) { All(&V::SetMorphEnvLoopPoint, lPoint); }
    void SetMorphEnvDepth(float f) { SetMorphDepth(f, m_fMorphDepthMod); }
    void SetMorphEnvDepthModAmount(float f) { SetMorphDepth(m_fMorphDepth, f); }
    // Place in the morph envelope of the newest note, or where it is scanned: as a share of the whole, in milliseconds,
    // in whole notes, and as x and y. Main thread; 0: the envelope isn't running, or a point is held (kPointSolo).
    long GetMorphEnvActPos(float& fPosition, float& fTime, float& fNotes, float* pXY);

    // Control envelopes
    void SetFreeEnvTime(long lEnv, long lPoint, float f, long lMode);
    void SetFreeEnvLevel(long lEnv, long lPoint, float f) { All(&V::SetFreeEnvLevel, lEnv, lPoint, f); }
    void SetFreeEnvCurve(long lEnv, long lPoint, float f) { All(&V::SetFreeEnvCurve, lEnv, lPoint, f); }
    void SetFreeEnvVari(long lEnv, long lPoint, float f) { All(&V::SetFreeEnvVari, lEnv, lPoint, f); }
    void SetFreeEnvVariModAmount(long lEnv, float f) { All(&V::SetFreeEnvVariModAmount, lEnv, f); }
    void SetFreeEnvVariModSource(long lEnv, long l) { All(&V::SetFreeEnvVariModSource, lEnv, GetSourceBuffer(l)); }
    void SetFreeEnvLevelVeloSens(long lEnv, float f) { All(&V::SetFreeEnvLevelVeloSens, lEnv, f); }
    void SetFreeEnvAttackVeloSens(long lEnv, float f) { All(&V::SetFreeEnvAttackVeloSens, lEnv, f); }
    void SetFreeEnvTimeScale(long lEnv, float f) { All(&V::SetFreeEnvTimeScale, lEnv, f); }
    void SetFreeEnvTimeScaleModAmount(long lEnv, float f) { All(&V::SetFreeEnvTimeScaleModAmount, lEnv, f); }
    void SetFreeEnvTimeScaleModSource(long lEnv, long l)
    {
        All(&V::SetFreeEnvTimeScaleModSource, lEnv, GetSourceBuffer(l));
    }
    void SetFreeEnvSustainMode(long lEnv, long l) { All(&V::SetFreeEnvSustainMode, lEnv, l >= 0 && l <= 4 ? l : 1); }
    void SetFreeEnvSustainPoint(long lEnv, long lPoint) { All(&V::SetFreeEnvSustainPoint, lEnv, lPoint); }
    void SetFreeEnvLoopPoint(long lEnv, long lPoint) { All(&V::SetFreeEnvLoopPoint, lEnv, lPoint); }
    void SetFreeEnvRunMode(long lEnv, long lMode); // Monolith::EEnvRunMode

    // Recordings for all three envelopes
    void SetFreeEnvRecordEnable(long lEnv, bool bOn);
    void SetFreeEnvRecordTriggerMode(long lEnv, long lMode);
    CModRecorder* GetRecorder(long lEnv) { return lEnv >= -1 && lEnv <= 1 ? &m_aRecorders[lEnv + 1] : nullptr; }
    // The main thread
    void SetFreeEnvUseOriginal(long lEnv, bool bOn);
    void SetFreeEnvPointDef(long lEnv, long lPoint, long lPosition);
    bool SetFreeEnvRecordData(long lEnv, long lLength, long lChannels, float* pData, long lKeyOff, bool bRefresh);
    bool FreeEnvRefresh(long lEnv); // after a recording or an edit; true: parameters have to follow it

    // Body and delay
    CBodyEQ& GetBodyEQ() { return m_BodyEQ; } // its settings: any thread
    void SetTempoData(float fBarMs, float fWholeNoteMs);
    void SetDelayUsed(bool bOn);
    void SetDelayLevel(float fWet);
    void SetDelayInputBalance(float f) { m_Delay.SetInputBalance(f); }
    void SetDelayStereoBase(float f) { m_Delay.SetStereoBase(f); }
    void SetDelayTimeBase(float fTime, long lUnit) { m_Delay.SetDelayTimeBase(fTime, lUnit); }
    void SetDelayTimeScale(long lDelay, float f) { m_Delay.SetDelayTimeScale(lDelay, f); }
    void SetDelayFeedback(long lFrom, long lTo, float f) { m_Delay.SetFeedback(lFrom, lTo, f); }
    void SetDelayFeedbackLPFreq(float fHz) { m_Delay.SetFeedbackLPFreq(fHz); }
    void SetDelayFeedbackHPFreq(float fHz) { m_Delay.SetFeedbackHPFreq(fHz); }

private:
    static constexpr long kCommonLfos = 3;
    static constexpr long kElements = 1004, kBasicElements = 124;

    template <class F, class... A> void All(F f, A... a)
    {
        for (auto& avpVoices : m_aavpVoices)
            for (auto& pVoice : avpVoices)
                (pVoice.get()->*f)(a...);
    }
    template <class F, class... A> void SetMorphable(long lValue, long lPoint, float f, F set, A... a)
    {
        if (lPoint == -1)
            lPoint = m_lMorphPoint;
        m_Morph.SetValue(lPoint, lValue, f);
        if (lPoint != 0)
            return;
        All(set, a..., f); // corners add their difference from the centre
        // The voices smooth these values themselves: positions, wave shape and cutoff
        constexpr uint32_t kSmoothed = 1 << kMorphObject1Position | 1 << kMorphObject2Position |
                                       1 << kMorphObject3Position | 1 << kMorphPickupAPosition |
                                       1 << kMorphPickupBPosition | 1 << kMorphWaveShapeInScale |
                                       1 << kMorphWaveShapeVariation | 1 << kMorphFilterCutoff;
        if (!(kSmoothed >> lValue & 1))
            m_uLeaping |= uint32_t(1) << MorphTarget(lValue);
    }
    static constexpr long MorphTarget(long lValue) // the value's line on the bus, counted from kStiffness
    {
        return lValue < kMorphWaveShapeInScale ? lValue : kWaveShape - kStiffness + lValue - kMorphWaveShapeInScale;
    }
    template <class F, class T, class G, class U> void OfLfo(long i, F voice, T v, G common, U c)
    {
        if (i >= 0 && i < kCommonLfos)
            (m_aLfos[i].*common)(c);
        All(voice, i, v);
    }
    static constexpr long kShared = 10;
    std::array<CSource*, kShared> SharedSources()
    {
        return { &m_Bend,   &m_CtrlA,  &m_CtrlB,     &m_VibratoCtrl, &m_Pressure,
                 &m_MorphX, &m_MorphY, &m_MorphScan, &m_EnvCtrl1,    &m_EnvCtrl2 };
    }
    float* Line(long l) { return m_vBus.data() + l * m_pProcData.m_lNumControlBlocks; }
    float* Audio(long lSet, long l) { return m_avAudio[lSet].data() + (l * m_pProcData.m_lMaxFrames << lSet); }
    void Wire();
    void CheckRenderMode();
    void ForwardSyncPoints();
    void TakeNewPaths();
    void ProcessCommon();
    void ProcessScan();
    long RenderVoices(long lSet, float* pInput);
    void Render(V& voice, long lVoice, float* pInput); // lVoice -1: the voice is of the set that fades out
    void MeasureHeadStarts();
    // Lets a new note hear the shared sources at their targets; false: none is gliding
    bool AddHeadStart(long lVoice);
    void CopyVoicePressure();
    void RenderHighDefinition(float* pInput, long& lRendered);
    void ProcessOutput(float** ppOut, bool bSounds);
    void ProcessDelay();
    void PublishMorphPosition();
    bool IsKeyHeld() const { return m_pSynth && m_pSynth->IsAnyNoteHeld(); }
    void OnPedal(long lEnv);
    bool IsPedalDown() const { return m_fPedal >= 0.5f; } // some never come up to 0
    void FollowController(long lEnv, CSource& source, float fValue);
    void ReportMoved(long lSlot, long lIndex, float fValue);
    void SetMorphPad(CSource& source, float f);
    void SetMorphDepth(float fDepth, float fModulation);

    const long m_lBusLines; // surround has more
    CProcData m_HighData;   // at twice the rate
    CAlignedBuffer<float> m_vBus, m_vCommon, m_avAudio[2], m_vGain;
    std::array<std::array<std::unique_ptr<V>, kNumVoices>, 2> m_aavpVoices;
    TShared<long> m_lSet{ 0 };
    long m_lMode = kBasic, m_lWantedMode = kBasic;
    // Voices of the playing set, a bit each: which have played a note, and which are struck in this block
    uint32_t m_uBegun = 0, m_uStruck = 0;
    CBufferUpDownSampler m_Sampler;
    long m_lHighTail = 0;               // frames until the resampler's filters are empty
    TShared<uint32_t> m_uSounding{ 0 }; // voices, a bit each

    // Modulation that all voices share
    CSource m_Bend, m_CtrlA, m_CtrlB, m_VibratoCtrl, m_Pressure, m_MorphX, m_MorphY, m_MorphScan, m_EnvCtrl1,
        m_EnvCtrl2;
    // Shared sources glide for notes that sound, but a new note hears them at their targets: by how much each voice is
    // ahead of each source
    float m_aafAhead[kNumVoices][kShared] = {};
    std::array<CPolyLfo, kCommonLfos> m_aLfos;
    long m_alSync[kCommonLfos] = { -1, -1, -1 };
    float m_afSongPhase[kCommonLfos] = { -1.0f, -1.0f, -1.0f };
    float m_afPhaseRnd[kCommonLfos] = {};
    std::vector<CRouter> m_vRouters;
    C2DMorph m_Morph;
    bool m_bSoften = false;
    // Targets whose centre value has jumped since the last block, a bit each: the corners' difference from it jumps,
    // too
    uint32_t m_uLeaping = 0;
    std::array<CModRecorder, 3> m_aRecorders; // of the morph pad, then of the control envelopes
    TShared<bool> m_abUseOriginal[3] = { true, true, true };
    long m_alTrigger[3] = {};
    float m_fPedal = 0.0f;       // the sustain pedal, while it controls recordings
    bool m_abUnderPedal[3] = {}; // a key started the recording while the pedal was already down
    TRandomSequence m_Random;

    // MIDI
    long m_alControl[kNumControls] = { 1, 4, 130, 16, 17, -1, -1, -1, -1 };
    std::atomic<uint64_t> m_auMoved[3] = {}; // index and value of parameters that controllers have moved; 0: none
    bool m_bPolyPressure = false;

    // Morph pad
    TShared<long> m_lMorphPoint{ 0 };
    CModShaper m_ScanShaper; // the morph envelope by scan position
    CAlignedBuffer<float> m_avScanPath[2];
    bool m_bScan = false, m_bSolo = false, m_bPointSet = false, m_bMorphEnv = false;
    long m_lMorphEnvPoint = 0;
    float m_fMorphDepth = 0.0f, m_fMorphDepthMod = 0.0f;
    struct TMorphPosition
    {
        float m_fPosition = 0.0f, m_fTime = 0.0f, m_fNotes = 0.0f, m_afXY[2] = {};
        bool m_bOn = false;
    };
    THandOver<TMorphPosition> m_MorphPosition;
    long m_lLastVoice = -1;

    // Effects on the sum of the voices
    CBodyEQ m_BodyEQ;
    CCrossfeedDelay m_Delay;
    float m_fDelayWet = 0.5f;
    bool m_bDelay = false;
    CGlide m_DelayInput;
    long m_lDelayFade = 0, m_lTail = 0; // frames
    float m_fExpression = 1.0f, m_fLevel = 1.0f;
    CSoftGlide m_Expression;
    CGlide m_Level;
    long m_lQuietFrames = 0; // how long the output before the level control has been silent
    TShared<bool> m_bGUIOpen{ false }, m_bAnimation{ false };
};
}
