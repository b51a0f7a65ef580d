#pragma once
#include "quasar/ElementModes.h"
#include "quasar/Morphing.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/signals/ControlSignal.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/preset/settings/SharedText.h"

inline namespace vxdsp {
class KAZone;
class KAZoneGroup;
class KARoundRobinManagerInterface;
class KAKeyswitchManagerInterface;
class KAControllerManagerInterface;
}

namespace QuasarSharedLib2 {

using QuasarAudioLib2::ArpStep;
using QuasarAudioLib2::ControlSignal;
using QuasarAudioLib2::ControlSignalCSD;
using QuasarAudioLib2::Envelope;

// The sound: every parameter, and the other data that the engine reads. Members that hold a parameter are named after
// its key in presets: `A-AdVol` is sources[0].AdVol, `Lfo3Rate` lfos[2].Rate, `MorAll` MorAll. Most that begin with a
// small letter belong to no parameter. Where a key has a number in it, an array stands in its place: `B-F2Cut` is
// sources[1].F[1].Cut.

struct FilterSettings
{
    TShared<bool> On, Fat;
    TShared<int> Type, Ver;
    ControlSignalCSD Cut, Res, Drive, FxMix; // FxMix: main filters only
};

struct SourceSettings
{
    TShared<bool> On, Stereo, Morph, MorOn, Solo;
    TShared<int> KeyTrk, EfxRot;
    TShared<float> SSTempo;
    std::string File;
    ControlSignalCSD Amp, Pan, TunCrs, TunFin, Pos, Strtch, Wait, End, IntKSw, FilMix, Porta;

    FilterSettings F[3];
    TShared<bool> FiPar;

    // Additive element. Its effects: three slots with four parameters each
    TShared<bool> AdOn, AdShMd, AdPhLk;
    TShared<int> AdMode;
    TShared<int> additiveShapeIsSine;
    TShared<float> AdDet;
    std::string AdShpe, AdAmpS, AdPanS, AdPitS;
    ControlSignalCSD AdVol, AdSym, AdPVar, AdNOsc, AdPtch, AdAmp, AdPan;
    TShared<bool> AdEOn[3];
    TShared<int> AdEfT[3]; // AdditiveEffectType
    ControlSignalCSD AdEP[12];

    // Spectral element. Parameters exist for a third slot, too, but nothing stores them
    TShared<bool> SpOn, SpKtrk, LegacySpectralNoiseGain;
    TShared<int> SpMode;
    std::string SpAmpS;
    ControlSignalCSD SpVol, SpAmp, SpHp, SpLp;
    TShared<bool> SpEOn[2];
    TShared<int> SpEfT[2]; // SpectralEffectType
    ControlSignalCSD SpEP[8];

    // Formants of the sound and of a table, and correction of the sound's pitch
    TShared<bool> FmtAOn, FmtSOn, PCorOn;
    TShared<int> PCorMd;
    std::string FmtSS[4];
    ControlSignalCSD FmtASh, FmtASi, FmtASm, FmtAKT, FmtACe, FmtSSh, FmtSSi, FmtSCe, FmtSSe, PCorAm, PCorSp;

    // Granular element; in mode 1 it is the sampler
    TShared<bool> GrOn, GrSRev;
    TShared<int> GrMode;
    TShared<bool> grainsFollowWave = false; // false for recordings that were imported before this existed
    std::string GrWind;
    ControlSignalCSD GrVol, GrSize, GrDens, GrRTim, GrRPan, GrTaps, GrSpac, GrStOf, SampVl;

    // Analog element and noise
    TShared<bool> VAOn, VAWideUnison, NsOn;
    std::string VAShpe, NsShpe;
    ControlSignalCSD VAVol, VASym, VANOsc, VAPhas, VAUnis, VASync, NsVol, NsTun, NsLp, NsHp;
};

struct LfoSettings
{
    TShared<int> Trig;
    TShared<bool> BiPol, Sync, LegRG, LegRGS;
    TShared<int> shapeMode = kLfoTable; // LfoShapeMode
    ControlSignalCSD Rate, Delay, Attck, Phase;
    std::string shapePath, presetName;
};

struct AhdsrSettings
{
    TShared<int> Trig;
    TShared<bool> Sync;
    TShared<int> AttcS, DecaS, RelsS; // AhdsrShape
    ControlSignalCSD Attck, Hold, Decay, Sustn, Relse;
    std::string presetName;
};

struct MsegSettings
{
    TShared<int> Trig, Mode, Snap, Loop, LoopS, LoopE;
    TShared<bool> Sync;
    Envelope envelope{ 2 }; // level, and curve of the segment behind the point
    std::string presetName;
};

struct SequencerSettings
{
    TShared<int> Trig, Quant, Dur, NStep;
    ControlSignalCSD Shuff, Attck, Sustn, Relse;
    float values[kQuasarSteps], lengths[kQuasarSteps], swings[kQuasarSteps];
    bool ties[kQuasarSteps];
    std::string presetName;
    void clearSteps();
};

struct EnvFollowerSettings
{
    TShared<int> Type, Src;
    ControlSignalCSD Gain, Attck, Relse;
    std::string presetName;
};

struct ModMapSettings
{
    TShared<int> SnapX, SnapY;
    TShared<bool> Mode;
    std::string presetName;
};

// Arpeggiator 0 is that of all sources, 1 to 4 those of A to D. Trigger, quantisation, rate, swing and length are
// parameters for the first pattern only
struct ArpSettings
{
    TShared<bool> Sync, CycleReset;
    ControlSignalCSD Cur, Oct, Mod, KVl, Spl, Lat;
    TShared<int> Trig[kQuasarArpPatterns], storedTrig[kQuasarArpPatterns], Quant[kQuasarArpPatterns],
        NStep[kQuasarArpPatterns];
    ControlSignalCSD Rat[kQuasarArpPatterns], Shf[kQuasarArpPatterns], Sus[kQuasarArpPatterns];
    ArpStep steps[kQuasarArpPatterns][kQuasarSteps];
};

// A performance control: its value in each of the eight snapshots, and the current one. The engine knows this layout
struct PerformValueBlock
{
    TShared<float> snapshot[8];
    TShared<float> current;
    TShared<float> pending; // SnapUpd 2: the value that the edited snapshot had before
};
constexpr int kPerformSources = 17; // controls 1 to 8, both pads (x, y), attack to release, mod wheel

// Holds the defaults of the parameter table at first. It has no lock of its own: writers hold the preset's mutex. It is
// large, so it is made on the heap only, and nothing copies it.
class QuasarSettings : public QuasarPresetInterface
{
public:
    explicit QuasarSettings(QuasarShellInterface* pShell); // the shell outlives it
    ~QuasarSettings() override;
    QuasarSettings(QuasarSettings const&) = delete;
    QuasarSettings& operator=(QuasarSettings const&) = delete;

    QuasarParamStorage* getParamStorageRecord(int id) override;
    void setParamModulatedDisplayValue(int id, float fValue) final;

    // Operations on the sound as a whole
    void setTuning(float const* pCents); // 128 offsets; null: equal temperament
    void forgetModuleNames();            // modules are no longer what the library has under these names
    std::string getAllRemixPadText() const;
    bool isSourceInMorphMode(int iSource) const;
    // The source whose settings count for a morphed source; the source itself if it isn't morphed
    int getMasterMorphSource(int iSource) const;
    int getMasterAdditiveSource(int iSource) const;
    int getMasterVASource(int iSource) const;
    int getMasterNoiseSource(int iSource) const;
    int getMasterSpectralSource(int iSource) const;
    int getMasterPitchSource(int iSource) const;
    int getMasterFormantSource(int iSource) const;
    QuasarParamID getParamIDForMasterSource(QuasarParamID id) const;
    bool isArpeggiatorOn(int iArp);
    QuasarParamID convertLegacyEffectParam(QuasarParamID id) const; // identifier that it has in a slot now; 0: none
    int arpIndex(int iArp) const { return LegV1Arp ? legacyArp.Get() : iArp; }

    // Answers for the engine
    QuasarShellInterface* getShellInterface() final { return m_pShell; }
    bool isMobixThreeQuarterSR() final;
    int getMobixMaxVoices() final;
    bool isMobixFilterOversamplingOff() final;
    int getMobixGranularMaxDensity() final;
    int getMobixGranularMaxTaps() final;
    int getMobixAdditiveMaxPartials() final;
    bool isQualityTableFlag() final;
    float getMobixAcousticReverbMaxQuality() final;
    int getMobixPhaserMaxPoles() final;
    bool isMobixMonoVoices() final;
    void getPerformControlData(TShared<float> const** ppRecords, TShared<float> const** ppSnapshotVolumes,
                               TShared<bool> const** ppLocks) final;
    bool isPerSourceVoiceMode() final { return PerSrcVc != 0 && (MorAll == kXFadeLine || MorAll == kXFadePad); }
    float getPolyPitchBend(int iNote) final { return PolPB[iNote]; }
    float* getNoteFrequencyTable() final { return noteFrequencies; }
    int getCurrentSource() override { return SCur; }
    bool getLegPorta() final { return LegPorta; }
    bool getLegAdGai() final { return LegAdGai; }
    bool getLegSpGai() final { return LegSpGai; }
    bool getLegSpVol() final { return LegSpVol; }
    int getFilterEffectRouting(int iFilter) final { return FEfxRot[iFilter]; }
    bool getLegBtRed() final { return LegBtRed; }
    bool getLegClip() final { return LegClip; }
    bool getLegMgGai() final { return LegMgGai; }
    bool getLegSVFCu() final { return LegSVFCu; }
    bool isSourceBeingMorphed(int iSource, bool bRequireOn) const override;
    bool getMorLock() final { return MorLock; }
    bool getLegMorph() final { return LegMorph; }
    // False for crossfades (MorAll 0 and 2), which have always worked in the same way
    bool isLegacyMorph() final { return LegMorph && MorAll != kXFadeLine && MorAll != kXFadePad; }
    bool isSourceOn(int iSource) final { return sources[iSource].On; }
    bool isSourceStereo(int iSource) final { return sources[iSource].Stereo; }
    ControlSignal* getSourceSpeed(int iSource) final { return &sources[iSource].Strtch; }
    int getSourceKeyTrack(int iSource) final { return sources[iSource].KeyTrk; }
    int getSourceEffectRouting(int iSource) final { return sources[iSource].EfxRot; }
    bool isSourceFilterOn(int iSource, int iFilter) final { return filterOf(iSource, iFilter).On; }
    int getSourceFilterType(int iSource, int iFilter) final { return filterOf(iSource, iFilter).Type; }
    int getSourceFilterVersion(int iSource, int iFilter) final { return filterOf(iSource, iFilter).Ver; }
    bool isSourceFilterFat(int iSource, int iFilter) final { return filterOf(iSource, iFilter).Fat; }
    bool isAnySourceFilterOn(int iSource) final;
    bool isSourceFilterParallel(int iSource) final { return sources[iSource].FiPar; }
    bool isAdditiveOn(int iSource) final { return sources[iSource].AdOn; }
    int getAdditiveMode(int iSource) final { return sources[iSource].AdMode; }
    int isAdditiveShapeSine(int iSource) final { return sources[iSource].additiveShapeIsSine; }
    bool isAdditivePhaseLocked(int iSource) final { return sources[iSource].AdPhLk; }
    bool isSpectralOn(int iSource) final { return sources[iSource].SpOn; }
    int getSpectralMode(int iSource) final { return sources[iSource].SpMode; }
    bool isFormantAnalysisOn(int iSource) final { return sources[iSource].FmtAOn; }
    bool isFormantSynthesisOn(int iSource) final { return sources[iSource].FmtSOn; }
    bool isDezodArirectionOn(int iSource) final { return sources[iSource].PCorOn; }
    int getDezodArirectionMode(int iSource) final { return sources[iSource].PCorMd; }
    ControlSignal* getDezodArirectionAmount(int iSource) final { return &sources[iSource].PCorAm; }
    ControlSignal* getDezodArirectionSpeed(int iSource) final { return &sources[iSource].PCorSp; }
    bool isGranularOn(int iSource) override { return sources[iSource].GrOn; }
    int getGranularMode(int iSource) override { return sources[iSource].GrMode; }
    bool isSamplerOn(int iSource) override
    {
        return isGranularOn(iSource) && getGranularMode(iSource) == kGranularSampler;
    }
    bool isSamplerReversed(int iSource) override { return isSamplerOn(iSource) && sources[iSource].GrSRev; }
    bool doGrainsFollowWave(int iSource) final { return sources[iSource].grainsFollowWave; }
    bool isVAOn(int iSource) final { return sources[iSource].VAOn; }
    bool isNoiseOn(int iSource) final { return sources[iSource].NsOn; }
    int getLfoTrigger(int iLfo) final { return lfos[iLfo].Trig; }
    bool isLfoBipolar(int iLfo) final { return lfos[iLfo].BiPol; }
    bool isLfoSynced(int iLfo) final { return lfos[iLfo].Sync; }
    LfoShapeMode getLfoShapeMode(int iLfo) final { return LfoShapeMode(lfos[iLfo].shapeMode.Get()); }
    ControlSignal* getLfoRate(int iLfo) final { return &lfos[iLfo].Rate; }
    ControlSignal* getLfoDelay(int iLfo) final { return &lfos[iLfo].Delay; }
    ControlSignal* getLfoAttack(int iLfo) final { return &lfos[iLfo].Attck; }
    ControlSignal* getLfoPhase(int iLfo) final { return &lfos[iLfo].Phase; }
    int getAhdsrTrigger(int iAhdsr) final { return ahdsrs[iAhdsr].Trig; }
    bool isAhdsrSynced(int iAhdsr) final { return ahdsrs[iAhdsr].Sync; }
    ControlSignal* getAhdsrAttack(int iAhdsr) final { return &ahdsrs[iAhdsr].Attck; }
    ControlSignal* getAhdsrHold(int iAhdsr) final { return &ahdsrs[iAhdsr].Hold; }
    ControlSignal* getAhdsrDecay(int iAhdsr) final { return &ahdsrs[iAhdsr].Decay; }
    ControlSignal* getAhdsrSustain(int iAhdsr) final { return &ahdsrs[iAhdsr].Sustn; }
    ControlSignal* getAhdsrRelease(int iAhdsr) final { return &ahdsrs[iAhdsr].Relse; }
    AhdsrShape getAhdsrAttackShape(int iAhdsr) final { return AhdsrShape(ahdsrs[iAhdsr].AttcS.Get()); }
    AhdsrShape getAhdsrDecayShape(int iAhdsr) final { return AhdsrShape(ahdsrs[iAhdsr].DecaS.Get()); }
    AhdsrShape getAhdsrReleaseShape(int iAhdsr) final { return AhdsrShape(ahdsrs[iAhdsr].RelsS.Get()); }
    int getMsegTrigger(int iMseg) final { return msegs[iMseg].Trig; }
    bool isMsegSynced(int iMseg) final { return msegs[iMseg].Sync; }
    int getMsegLoop(int iMseg) final { return msegs[iMseg].Loop; }
    int getMsegLoopStart(int iMseg) final { return msegs[iMseg].LoopS; }
    int getMsegLoopEnd(int iMseg) final { return msegs[iMseg].LoopE; }
    Envelope* getMsegEnvelope(int iMseg) final { return &msegs[iMseg].envelope; }
    int getSeqTrigger(int iSeq) final { return sequencers[iSeq].Trig; }
    float getSeqStepBeats(int iSeq) final; // 0: no such length
    int getSeqNumSteps(int iSeq) final { return sequencers[iSeq].NStep; }
    ControlSignal* getSeqSwing(int iSeq) final { return &sequencers[iSeq].Shuff; }
    ControlSignal* getSeqAttack(int iSeq) final { return &sequencers[iSeq].Attck; }
    ControlSignal* getSeqHold(int iSeq) final { return &sequencers[iSeq].Sustn; }
    ControlSignal* getSeqRelease(int iSeq) final { return &sequencers[iSeq].Relse; }
    float* getSeqStepValues(int iSeq) final { return sequencers[iSeq].values; }
    float getSeqValue(int iSeq, int iStep, SeqMode eMode) const final;
    bool* getSeqStepTies(int iSeq) final { return sequencers[iSeq].ties; }
    bool getSeqStepTie(int iSeq, int iStep) final { return sequencers[iSeq].ties[iStep]; }
    float* getSeqStepLengths(int iSeq) final { return sequencers[iSeq].lengths; }
    float* getSeqStepSwings(int iSeq) final { return sequencers[iSeq].swings; }
    int getEnvFollowerType(int iFollower) final { return envFollowers[iFollower].Type; }
    int getEnvFollowerSource(int iFollower) final; // limited to the sources that its type has
    ControlSignal* getEnvFollowerGain(int iFollower) final { return &envFollowers[iFollower].Gain; }
    ControlSignal* getEnvFollowerAttack(int iFollower) final { return &envFollowers[iFollower].Attck; }
    ControlSignal* getEnvFollowerRelease(int iFollower) final { return &envFollowers[iFollower].Relse; }
    Envelope* getMmpEnvelope(int iModMap) final { return &modMapCurves[iModMap]; }
    Envelope* getMmpEnvelopes() final { return modMapCurves; }
    bool isArpSynced(int iArp) final { return arps[iArp].Sync; }
    bool isArpCycleReset(int iArp) final { return arps[iArp].CycleReset; }
    ControlSignal* getArpPattern(int iArp) final { return &arps[arpIndex(iArp)].Cur; }
    ControlSignal* getArpOctave(int iArp) final { return &arps[arpIndex(iArp)].Oct; }
    ControlSignal* getArpMode(int iArp) final { return &arps[arpIndex(iArp)].Mod; }
    ControlSignal* getArpNoteVelocity(int iArp) final { return &arps[arpIndex(iArp)].KVl; }
    ControlSignal* getArpSplit(int iArp) final { return &arps[arpIndex(iArp)].Spl; }
    ControlSignal* getArpLatch(int iArp) final { return &arps[arpIndex(iArp)].Lat; }
    int getArpTrigger(int iArp, int iPattern) final { return arps[arpIndex(iArp)].Trig[iPattern]; }
    int getArpNumSteps(int iArp, int iPattern) final { return arps[arpIndex(iArp)].NStep[iPattern]; }
    ControlSignal* getArpRate(int iArp, int iPattern) final { return &arps[arpIndex(iArp)].Rat[iPattern]; }
    ControlSignal* getArpSwing(int iArp, int iPattern) final { return &arps[arpIndex(iArp)].Shf[iPattern]; }
    ControlSignal* getArpLength(int iArp, int iPattern) final { return &arps[arpIndex(iArp)].Sus[iPattern]; }
    ArpStep* getArpStepData(int iArp, int iPattern) final { return arps[arpIndex(iArp)].steps[iPattern]; }
    bool getLegArpKl() final { return LegArpKl; }
    bool getLegArpSu() final { return LegArpSu; }
    bool getLegComp() final { return LegComp; }
    bool getLegEfAmp() final { return LegEfAmp; }
    int getNumZones(int iSource) final { return numZones[iSource]; }
    int getCurrentZoneIndex(int iSource) final { return currentZones[iSource]; }
    std::shared_ptr<KAZoneInterface> getZone(int iSource, int iZone) final;
    int followZone(int iSource, int iZone, std::shared_ptr<KAZoneInterface> const& pZone) final;
    // For a zone that doesn't exist, they answer the values of a new one
    int getZoneKey(int iSource, int iZone) final;
    int getZoneLoKey(int iSource, int iZone) final;
    int getZoneHiKey(int iSource, int iZone) final;
    int getZoneLoVel(int iSource, int iZone) final;
    int getZoneHiVel(int iSource, int iZone) final;
    float getZoneVolume(int iSource, int iZone) final;
    float getZoneFineTune(int iSource, int iZone) final;
    float getZoneCoarseTune(int iSource, int iZone) final;
    float getZonePan(int iSource, int iZone) final;
    int getZoneLoopMode(int iSource, int iZone) final;
    bool getZoneLoopXE(int iSource, int iZone) final;
    float getZoneLoopXF(int iSource, int iZone) final;
    bool hasMatchingZone(int iSource, int iNote) const final;
    bool hasMatchingKeyswitch(int iSource, int iNote) const final;

    // About the preset
    std::string Name, Product, PrsetLoc, DataLoc, Author, UserData, Comments, SrchText, Browse1, Browse2;
    TShared<int> PresetId, Stars, PrstSrt, PresetMilestone, GuiMode;
    TShared<int> ZPMAudioDataLimitMB, TransformPadHeight;
    TShared<bool> ATransformPadResizable;
    TShared<float> LegLogN, LegXfad;
    std::vector<std::pair<std::string, std::string>> textPairs;
    std::vector<std::string> presetTags;
    std::vector<int> presetAttributes, searchAttributes, searchColumns; // numbers of the preset database

    // Quality, and limits for small devices
    TShared<int> Quality, MaxPartials, MobixMaxVoices, MobixAcousticReverbMaxQuality;
    TShared<int> MobixGranularMaxDensity, MobixGranularMaxTaps, MobixPhaserMaxPoles;
    TShared<bool> MobixStereoVoices, MobixFilterOversampling, MobixThreeQuarterSR;
    TShared<int> NmViKra3, NmViKra4, NmViVel1, NmViVel2;

    // Performance. The last of 17 belongs to the mod wheel, whose value is in ModWheel
    PerformValueBlock performValues[kPerformSources] = {}; // current: `_Contrl1` to `_EnvRel`
    PerformValueBlock performVolume;                       // current: `PerVol`
    TShared<float> RemixX, RemixY;
    TShared<bool> locks[kPerformSources] = {}; // `Ctl1Lock` to `RelLock`
    TShared<bool> LblAto[kPerformSources];     // the label follows what the control drives
    CSharedText labels[kPerformSources];       // `Cont1Lbl` to `Xy2yLbl`
    CSharedText PadLbl[8];
    std::string PAhdLbl[4];
    TShared<int> labelledSnapshot = 0; // the snapshot whose label storeSnapshot copies
    TShared<float> PerTime, RemxRate, ModWheel;
    TShared<int> PerNum, PerCur, SnapUpd, PerOctav, RmOctKey, PerModWl;
    TShared<bool> LegModWl;

    // Output and voices. Arrays of five: for all sources together, then for A to D
    TShared<bool> OutputLimiterOn;
    ControlSignalCSD Volume, Amp, Pan, TuneCrs, TuneFine, Porto;
    TShared<int> PerSrcVc;
    TShared<int> PlayMode[5], NmVoices[5], Priority[5], PortMode[5], PbUp[5], PbDown[5];
    TShared<bool> PbDownLk[5];
    TShared<float> PolPB[128];
    TShared<bool> polyPitchBendSet[128] = {};
    float noteFrequencies[129]; // Hz; the last is that of note 127 again
    TShared<int> MidiMonoMode, MidiMonoPitchbendRange, MIDICtrl[4];
    TShared<bool> MIDICtrlBipolar;

    // What is being edited: the source, and the parameter whose modulation slots are shown. CSCurDep and CSCurDp2: 0,
    // or the slots (counted from 1) whose depths lead to the slots that are shown.
    TShared<int> SCur, CSCur, CSCurDep, CSCurDp2;

    // Main filters, morphing, old behaviour
    FilterSettings mainFilters[2]; // `F1On` …
    ControlSignalCSD FSerMix;
    TShared<int> FEfxRot[2];
    TShared<bool> FilterFreqNoteMode;
    TShared<bool> LegPorta, LegAdGai, LegAdOpt, LegSpGai, LegSpVol, LegGrFB, LegBtRed, LegClip, LegMgGai, LegSVFCu;
    TShared<int> MorAll, MorLinMd;
    TShared<bool> MorLock, MorAutoGain, MorTimeAlign, EPXfade, LegMorph, LegPchMr, LegMorphLinXF;
    ControlSignalCSD MorAllX, MorAllY, MorTimeX, MorTimeY, MorPtchX, MorPtchY, MorAddX, MorAddY, MorSpecX, MorSpecY,
        MorFiltX, MorFiltY;

    SourceSettings sources[kQuasarSources];

    // Modulators. Num: how many are in use, Cur: the one being edited, CS…Cur: the one whose parameter is modulated
    TShared<int> LfoNum, LfoCur, CSLfoCur, AhdNum, AhdCur, CSAhdCur, MsgNum, MsgCur, SeqNum, SeqCur, CSSeqCur, EfNum,
        EfCur, CSEfCur, MmpNum, MmpCur, MxyCurX, MxyCurY, MxyCurEn;
    LfoSettings lfos[kQuasarModulators];
    AhdsrSettings ahdsrs[kQuasarModulators];
    MsegSettings msegs[kQuasarModulators];
    SequencerSettings sequencers[kQuasarModulators];
    EnvFollowerSettings envFollowers[kQuasarModulators];
    ModMapSettings modMaps[kQuasarModMaps];
    Envelope modMapCurves[kQuasarModMaps]; // the engine takes them as one array

    // Arpeggiators
    ArpSettings arps[kQuasarArps];
    TShared<int> ArpSourc, CSArpCur, ArpStepViewMode;
    std::string arpPresetNames[kQuasarArpPatterns];
    ControlSignalCSD ArpAmp, ArpPan, ArpTCrs, ArpTFine, ArpSrc;
    TShared<bool> LegV1Arp; // all arpeggiators play arps[legacyArp]
    TShared<int> legacyArp = 0;
    TShared<bool> LegArpKl, LegArpSu;

    // Effects, by rack, slot and place
    TShared<bool> SltOn[kQuasarRacks][kQuasarRackSlots];
    TShared<int> SltType[kQuasarRacks][kQuasarRackSlots]; // EffectType
    ControlSignalCSD EfxMast[kQuasarRacks - 1];
    ControlSignalCSD effectParams[kQuasarRacks][kQuasarRackSlots][kQuasarSlotParams];
    TShared<float> effectSettings[kQuasarRacks][kQuasarRackSlots][kQuasarSlotParams];
    std::string effectPresetPaths[kQuasarRacks];
    // Slots of the main rack with the effects that old presets know by their EffectType; -1: none
    TShared<int> legacyEffectSlots[24];
    TShared<bool> LegComp, LegEfAmp;
    TShared<int> EffectRack;

    // Zones, by source. numZones is the length of the list; the managers are the engine's, and the shell sets them
    TShared<int> numZones[kQuasarSources] = {}, currentZones[kQuasarSources] = {}, zonePages[kQuasarSources] = {};
    std::vector<std::shared_ptr<KAZone>> sourceZones[kQuasarSources];
    static constexpr int kFirstDeletedZone = 1 << 20;                // indices of deleted zones begin there
    std::vector<std::weak_ptr<KAZone>> deletedZones[kQuasarSources]; // notes that still play them fade out
    std::vector<std::shared_ptr<KAZoneGroup>> sourceGroups[kQuasarSources];
    std::shared_ptr<KAZoneGroup> defaultGroups[kQuasarSources];
    std::shared_ptr<KARoundRobinManagerInterface> roundRobinManagers[kQuasarSources];
    std::shared_ptr<KAKeyswitchManagerInterface> keyswitchManagers[kQuasarSources];
    std::shared_ptr<KAControllerManagerInterface> controllerManagers[kQuasarSources];
    TShared<int> ImpMode, ImpTFAcc, ImpDetal;
    TShared<bool> ImpModeF;

protected:
    int qualityLevel();

    // The member that stores a parameter, by ParameterIndex; null: it has none of its own
    template <class T> T* storedAt(int iIndex) const { return static_cast<T*>(m_aStorage[iIndex].m_pStorage); }

private:
    FilterSettings& filterOf(int iSource, int iFilter)
    {
        return sources[iSource].F[unsigned(iFilter) < 2 ? iFilter : 2];
    }
    KAZone const& zoneOr(int iSource, int iZone) const; // a new zone if there is none
    template <class Is> int masterSource(int iSource, Is&& is) const;

    // Each makes a member the place of a parameter, and gives it the table's default
    void keep(int id, ControlSignalCSD& cell);
    void keep(int id, TShared<bool>& b);
    void keep(int id, TShared<int>& i);
    void keep(int id, TShared<float>& f);
    void keep(int id, std::string& s);
    void keep(int id, CSharedText& s);
    template <class T, int N> void keep(int idFirst, T (&a)[N]);
    template <class T, int N, class Member> void keep(int idFirst, T (&a)[N], Member&& member);
    void keepPreset();
    void keepOutput();
    void keepSources();
    void keepModulators();
    void keepArps();
    void keepEffects();

    QuasarShellInterface* m_pShell;
    QuasarParamStorage m_aStorage[7646]; // by ParameterIndex
};

} // namespace QuasarSharedLib2
