/*
 * Lets the engine and the editors reach a sound's settings through one abstract class, without
 * knowing how they are kept. Requests go in by parameter identifier or by the index of a source,
 * zone, modulator or arpeggiator. Answers come back as plain numbers, as pointers to signals,
 * envelopes and tables, or as shared pointers where a zone may go away while a note still uses it.
 * Setters change the state that the engine reads for each block, so a thread that changes more
 * than single values needs the preset's mutex meanwhile. Values for display go the other way: the
 * engine leaves what it played, and the display picks it up.
 */
#pragma once
#include "quasar/Types.h"
#include "platform/PlugInTypes.h" // EventSource
#include "platform/Shared.h"
#include <memory>
#include <string>
#include <vector>

// These declarations must stand in the namespace of the definitions. Outside it they would declare
// other classes of the same names, which are never completed. As the namespace is inline, users
// needn't write its name.
inline namespace vxdsp {
class QuasarShellInterface;
class KAZoneInterface;
}

namespace QuasarAudioLib2 {
// Declarations are enough here, because the interface only passes pointers and shared pointers to
// these types. Code that uses their members or steps through an array of them must include the
// definitions.
class AudioFile;
class ControlSignal;
class Envelope;
class SynthWaveform;
class WarpPoints;
class ZoneAdditiveData;
class ZoneSpectralData;
// Keep the word struct as in the definition: some compilers make it part of the linker name of
// functions that use the type.
struct ArpStep;
}

inline namespace vxdsp {

// The storage of one parameter, and its state for the display
struct QuasarParamStorage
{
    // The pointer doesn't tell its type, so the reader must know from the parameter what to cast
    // it to; a wrong cast is undefined behaviour. The record has no destructor that frees the
    // storage, so the storage needs an owner that outlives the record's use.
    void* m_pStorage = nullptr;               // a ControlSignalCSD, text, or TShared number; null: kept elsewhere
    // Test for -1, not for 0, since 0 can be a value that was played.
    TShared<float> m_fModulatedValue = -1.0f; // the last value that the engine played; -1: none
    // The flags are bits and can be set together: 3 is hidden and read-only, 0 is neither. Test
    // with & rather than ==, and keep the other bit when you change one.
    TShared<uint32_t> m_uState = 0u;          // kHidden, kReadOnly
    // An unscoped enum, so its constants go into m_uState without a cast. A further flag needs the
    // next free bit, 4.
    enum : uint32_t { kHidden = 1, kReadOnly = 2 };
};

// The sound as the engine sees it: everything a user can set. The engine reads on the audio thread, for each block and
// voice and with the preset's mutex held, so reads take constant time and neither allocate nor lock. Indices aren't
// checked. Values are limited when they are stored.
class QuasarPresetInterface
{
public:
    // Needed so that an implementation can be deleted through a pointer to this interface; without
    // it that would be undefined behaviour.
    virtual ~QuasarPresetInterface() = default;

    // The preset as a whole
    virtual QuasarShellInterface* getShellInterface() = 0;
    virtual void clearToInitialState() = 0;
    virtual bool beginEdit(int id) = 0;
    virtual bool endEdit(int id) = 0;
    virtual int getCurrentModulationTarget() = 0; // the parameter whose modulation slots are being edited

    // Parameters. Plain reads are constant-time. bMaster: where sources share settings, those of the source that has
    // them
    virtual QuasarAudioLib2::ControlSignal* getCSParamValue(QuasarParamID id) = 0; // the signal knows its identifier
    virtual float getFloatParamValue(QuasarParamID id) = 0;
    // If source C shares the settings of source A, a parameter of C gives A's value with bMaster
    // true, and the one kept for C itself with false.
    virtual float getParamFloat(int id, bool bMaster) = 0;
    virtual float getParamDefaultFloat(QuasarParamID id) = 0;
    // As values are limited when stored, a later read may give another number than fValue: in a
    // range of 0 to 1, 1.5 is read back as 1. Read the value again instead of keeping what was
    // passed.
    virtual void setParamFloat(int id, float fValue, bool bMaster, EventSource eSource) = 0;
    virtual int getIntParamValue(QuasarParamID id) = 0;
    virtual int getParamInt(int id, bool bMaster) = 0;
    // Use the same bMaster for a read and the write that follows from it. Otherwise the value may
    // be read from one source and stored in another.
    virtual void setParamInt(int id, int iValue, bool bMaster, EventSource eSource) = 0;
    virtual bool getBoolParamValue(QuasarParamID id) = 0;
    // Takes the value as an argument, so a text can be had for a value that isn't stored. The
    // string may allocate, which makes this a call for the display and not for the audio thread.
    virtual std::string getParamString(QuasarParamID id, float fValue, bool bMaster) = 0;
    virtual void setParamString(QuasarParamID id, std::string const& sText, bool bMaster, EventSource eSource) = 0;
    // The way back from getParamString. It only returns the value; to change the parameter, pass
    // the result to a setter.
    virtual float convertStringToValue(QuasarParamID id, std::string const& sText) = 0;
    virtual std::string getParamName(int id, bool bDisplay, bool bShort, bool bContext) = 0; // bDisplay false: its key
    // sName is both input and output: the prefix is returned and cut from it. Keep a copy if the
    // full name is needed later.
    virtual std::string getPrefixAndRemoveFromName(std::string& sName) = 0;
    virtual std::string getParamCSDisplayName(int id, int iSlot) = 0;
    virtual std::string getAdditiveEffectParamName(AdditiveEffectType eType, int iSource, int iParam, bool bShort,
                                                   bool bMaster) = 0;
    virtual std::string getSpectralEffectParamName(SpectralEffectType eType, int iSource, int iParam, bool bShort,
                                                   bool bMaster) = 0;
    virtual std::string getParamLabel(int id) = 0;
    virtual void getParamMinMax(int id, float& fMin, float& fMax, bool bMaster) = 0;
    virtual void getParamItemValues(QuasarParamID id, std::vector<std::string>& vItems) = 0;
    // An item's place in a list can differ from the number that is stored for it. If position 2
    // shows the item stored as 5, this turns 2 into 5, and mapParamValToPos turns 5 into 2. Store
    // values, not positions.
    virtual int mapParamPosToVal(QuasarParamID id, int iPosition) = 0;
    virtual int mapParamValToPos(QuasarParamID id, int iValue) = 0;
    // -1: none. bMaster: also while no voice plays
    virtual float getParamModulatedDisplayValue(int id, bool bMaster) = 0;
    virtual bool isParamHidden(QuasarParamID id) = 0;
    virtual bool isParamItemVisible(QuasarParamID id, int iItem) = 0;
    virtual bool isParamItemEnabled(QuasarParamID id, int iItem) = 0;
    virtual std::string getCategoryName(QuasarParamCategory eCategory) = 0;
    virtual float calculateDisplayValueForPlayModeControl(QuasarParamID id) = 0;

    // Limits of the chosen quality; 0: no limit
    virtual bool isMobixThreeQuarterSR() = 0;
    // Test for 0 before taking a minimum, as 0 would otherwise leave no voices at all. With 64
    // voices wanted, a limit of 32 gives 32, and 0 leaves 64. The same goes for the other counts
    // of this group.
    virtual int getMobixMaxVoices() = 0;
    virtual bool isMobixFilterOversamplingOff() = 0;
    virtual int getMobixGranularMaxDensity() = 0;
    virtual int getMobixGranularMaxTaps() = 0;
    virtual int getMobixAdditiveMaxPartials() = 0;
    virtual bool isQualityTableFlag() = 0;
    // Differs from the counts around it: here 1 is the mark for no limit, so a test for 0 would be
    // wrong.
    virtual float getMobixAcousticReverbMaxQuality() = 0; // 1: no limit
    virtual int getMobixPhaserMaxPoles() = 0;
    virtual bool isMobixMonoVoices() = 0;

    // Performance
    virtual void getPerformControlData(TShared<float> const** ppRecords, TShared<float> const** ppSnapshotVolumes,
                                       TShared<bool> const** ppLocks) = 0;
    // The caller supplies the array. Its length isn't passed, so it must have room for all weights
    // that are written.
    virtual void computePerformWeightsFromXY(float* pWeights, float fX, float fY) = 0;
    virtual void updatePerformControlsInSampleQuasarPreset() = 0;
    virtual bool isPerSourceVoiceMode() = 0;
    virtual float getPolyPitchBend(int iNote) = 0;
    virtual bool resetPolyPB(int iNote) = 0;    // whether it had been changed
    // One entry more than MIDI has notes, so index n + 1 still exists for note 127. A pitch of
    // 127.5, for example, can be interpolated from entries 127 and 128.
    virtual float* getNoteFrequencyTable() = 0; // Hz, 129 entries
    virtual int getCurrentSource() = 0;

    // How older versions behaved, and where filters send to
    virtual bool getLegPorta() = 0;
    virtual bool getLegAdGai() = 0;
    virtual bool getLegSpGai() = 0;
    virtual bool getLegSpVol() = 0;
    virtual int getFilterEffectRouting(int iFilter) = 0;
    virtual bool getLegBtRed() = 0;
    virtual bool getLegClip() = 0;
    virtual bool getLegMgGai() = 0;
    virtual bool getLegSVFCu() = 0;

    // Sources A to D (0 to 3)
    virtual bool isSourceBeingMorphed(int iSource, bool bRequireOn) const = 0;
    virtual bool getMorLock() = 0;
    virtual bool getLegMorph() = 0;
    virtual bool isLegacyMorph() = 0;
    virtual bool isSourceOn(int iSource) = 0;
    virtual bool isSourceStereo(int iSource) = 0;
    // Zones with modes 1, 1 and 2 give -1, and 1, 1 and 1 give 1. On -1, ask getZoneLoopMode for
    // the zone that plays.
    virtual int getSourceLoopMode(int iSource) const = 0; // -1: its zones differ
    virtual QuasarAudioLib2::ControlSignal* getSourceSpeed(int iSource) = 0;
    virtual int getSourceKeyTrack(int iSource) = 0;
    virtual int getSourceEffectRouting(int iSource) = 0;
    // Source first, then filter. Both are plain numbers, so the compiler won't notice if they are
    // swapped, and nothing checks them at run time.
    virtual bool isSourceFilterOn(int iSource, int iFilter) = 0;
    virtual int getSourceFilterType(int iSource, int iFilter) = 0;
    virtual int getSourceFilterVersion(int iSource, int iFilter) = 0;
    virtual bool isSourceFilterFat(int iSource, int iFilter) = 0;
    virtual bool isAnySourceFilterOn(int iSource) = 0;
    virtual bool isSourceFilterParallel(int iSource) = 0;

    // Additive element
    virtual bool isAdditiveOn(int iSource) = 0;
    virtual int getAdditiveMode(int iSource) = 0;
    virtual QuasarAudioLib2::SynthWaveform* getAdditiveShapeWaveform(int iSource) = 0; // null: none is loaded
    // An int, not a bool: test whether it is zero rather than compare it with true, which would
    // only match 1.
    virtual int isAdditiveShapeSine(int iSource) = 0;
    virtual bool isAdditivePhaseLocked(int iSource) = 0;
    virtual QuasarAudioLib2::Envelope* getAdditiveEnvelope(int iSource) = 0;
    // The returned copy keeps the data alive even if the zone gets other data or is deleted, so
    // hold it as long as you read. Whoever drops the last copy frees the data, which costs time on
    // an audio thread.
    virtual std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> getZoneAdditiveData(int iSource, int iZone) = 0;
    virtual int getZoneAdditiveNumPartials(int iSource, int iZone) const = 0;
    // iPartial runs from 0 to getZoneAdditiveNumPartials - 1: with 64 partials the last is 63, and
    // with none no index is valid.
    virtual QuasarAudioLib2::Envelope* getZoneAdditivePartial(int iSource, int iZone, int iPartial) const = 0;
    virtual float getZoneAdditiveStartPhase(int iSource, int iZone, int iPartial) const = 0;
    virtual int getZoneAdditiveAnalysisPitch(int iSource, int iZone) const = 0; // -1: none
    // Check getZoneAdditiveAnalysisPitch for -1 first, since without a pitch there is nothing to
    // measure from. Pitch 60 and 25 cents make 60.25.
    virtual float getZoneAnalysisCents(int iSource, int iZone) const = 0; // the recording's distance from that pitch
    // Semitones over seconds; null: none
    virtual QuasarAudioLib2::Envelope* getZonePitchOffset(int iSource, int iZone) const = 0;
    virtual QuasarAudioLib2::Envelope* getZoneOriginalPitchOffset(int iSource, int iZone) const = 0;
    // ppRows needs 6 entries here, but 3 in the calls for pan and 4 in those for pitch. A shorter
    // array would be overrun, as its size isn't passed.
    virtual void getAdditiveEffectAmpA(float** ppRows) = 0; // 6 rows of 600
    virtual void getAdditiveEffectAmpB(float** ppRows) = 0;
    virtual void getAdditiveEffectPanA(float** ppRows) = 0; // 3 rows
    virtual void getAdditiveEffectPanB(float** ppRows) = 0;
    virtual void getAdditiveEffectPitchA(float** ppRows) = 0; // 4 rows
    virtual void getAdditiveEffectPitchB(float** ppRows) = 0;

    // Spectral and formant elements, pitch correction
    virtual bool isSpectralOn(int iSource) = 0;
    virtual int getSpectralMode(int iSource) = 0;
    virtual QuasarAudioLib2::Envelope* getSpectralEnvelope(int iSource) = 0;
    virtual std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> getZoneSpectralData(int iSource, int iZone) = 0;
    virtual bool isZoneLegacySpectral(int iSource, int iZone) = 0;
    virtual bool isFormantAnalysisOn(int iSource) = 0;
    virtual bool isFormantSynthesisOn(int iSource) = 0;
    virtual float* getFormantCurve(int iSource, int iCurve) = 0;
    // Gives two results: the envelope is returned, and a data pointer goes out through ppData, for
    // which the caller passes the address of a pointer of its own.
    virtual QuasarAudioLib2::Envelope* getZoneFormants(int iSource, int iZone, float** ppData) = 0;
    virtual bool isDezodArirectionOn(int iSource) = 0;
    virtual int getDezodArirectionMode(int iSource) = 0;
    virtual QuasarAudioLib2::ControlSignal* getDezodArirectionAmount(int iSource) = 0;
    virtual QuasarAudioLib2::ControlSignal* getDezodArirectionSpeed(int iSource) = 0;

    // Granular element and sampler
    virtual bool isGranularOn(int iSource) = 0;
    virtual int getGranularMode(int iSource) = 0;
    virtual bool doGrainsFollowWave(int iSource) = 0;
    // Treat the array as read-only: what is written through this pointer doesn't pass through a
    // setter, and so isn't limited.
    virtual float* getGranularParams(int iSource) = 0;
    // Test for null even if isGranularOn is true: that call knows nothing of the zone.
    virtual QuasarAudioLib2::AudioFile* getGranularData(int iSource, int iZone) = 0; // null: none
    virtual bool isSamplerOn(int iSource) = 0;
    virtual bool isSamplerReversed(int iSource) = 0;

    // Analog element and noise
    virtual bool isVAOn(int iSource) = 0;
    virtual QuasarAudioLib2::SynthWaveform* getVAWaveform(int iSource) = 0; // null: none is loaded
    virtual float* getVATableA(int iSource, int iIndex) = 0;
    virtual float* getVATableB(int iSource, int iIndex) = 0;
    virtual float* getVATableC(int iSource, int iIndex) = 0;
    virtual bool isNoiseOn(int iSource) = 0;
    // All three results go out by reference. iFrames bounds the reads: with 48000 frames the last
    // index is 47999. If it is 0, neither read nor wrap a position with it.
    virtual void getVANoise(int iSource, float*& pLeft, float*& pRight, int& iFrames) = 0;

    // Modulators, 16 of each kind
    virtual void getMidiCtrlBiPolar(bool* pFlags) const = 0; // 4 flags
    virtual int getLfoTrigger(int iLfo) = 0;
    virtual bool isLfoBipolar(int iLfo) = 0;
    virtual bool isLfoSynced(int iLfo) = 0;
    virtual QuasarAudioLib2::SynthWaveform* getLfoWaveform(int iLfo) = 0; // null: none is loaded
    virtual LfoShapeMode getLfoShapeMode(int iLfo) = 0;
    virtual QuasarAudioLib2::ControlSignal* getLfoRate(int iLfo) = 0;
    virtual QuasarAudioLib2::ControlSignal* getLfoDelay(int iLfo) = 0;
    virtual QuasarAudioLib2::ControlSignal* getLfoAttack(int iLfo) = 0;
    virtual QuasarAudioLib2::ControlSignal* getLfoPhase(int iLfo) = 0;
    virtual int getAhdsrTrigger(int iAhdsr) = 0;
    virtual bool isAhdsrSynced(int iAhdsr) = 0;
    virtual QuasarAudioLib2::ControlSignal* getAhdsrAttack(int iAhdsr) = 0;
    virtual QuasarAudioLib2::ControlSignal* getAhdsrHold(int iAhdsr) = 0;
    virtual QuasarAudioLib2::ControlSignal* getAhdsrDecay(int iAhdsr) = 0;
    // A level, while attack, hold, decay and release are times. Converting it to seconds as those
    // would make no sense.
    virtual QuasarAudioLib2::ControlSignal* getAhdsrSustain(int iAhdsr) = 0;
    virtual QuasarAudioLib2::ControlSignal* getAhdsrRelease(int iAhdsr) = 0;
    // Only the stages that move from one level to another have a shape; hold and sustain stay
    // level.
    virtual AhdsrShape getAhdsrAttackShape(int iAhdsr) = 0;
    virtual AhdsrShape getAhdsrDecayShape(int iAhdsr) = 0;
    virtual AhdsrShape getAhdsrReleaseShape(int iAhdsr) = 0;
    virtual int getMsegTrigger(int iMseg) = 0;
    virtual bool isMsegSynced(int iMseg) = 0;
    virtual int getMsegLoop(int iMseg) = 0;
    virtual int getMsegLoopStart(int iMseg) = 0;
    virtual int getMsegLoopEnd(int iMseg) = 0;
    virtual QuasarAudioLib2::Envelope* getMsegEnvelope(int iMseg) = 0;
    virtual int getSeqTrigger(int iSeq) = 0;
    // Beats become seconds with the tempo: 0.25 beats at 120 BPM last 0.25 * 60 / 120 = 0.125 s.
    // The step's time thus changes with the tempo.
    virtual float getSeqStepBeats(int iSeq) = 0;
    // How many of the 128 stored steps count: with 16 these are the indices 0 to 15, and 0 follows
    // 15.
    virtual int getSeqNumSteps(int iSeq) = 0;
    virtual QuasarAudioLib2::ControlSignal* getSeqSwing(int iSeq) = 0;
    virtual QuasarAudioLib2::ControlSignal* getSeqAttack(int iSeq) = 0;
    virtual QuasarAudioLib2::ControlSignal* getSeqHold(int iSeq) = 0;
    virtual QuasarAudioLib2::ControlSignal* getSeqRelease(int iSeq) = 0;
    virtual float* getSeqStepValues(int iSeq) = 0; // 128 steps, as the three below
    virtual float getSeqValue(int iSeq, int iStep, SeqMode eMode) const = 0;
    virtual bool* getSeqStepTies(int iSeq) = 0;
    virtual bool getSeqStepTie(int iSeq, int iStep) = 0;
    virtual float* getSeqStepLengths(int iSeq) = 0;
    virtual float* getSeqStepSwings(int iSeq) = 0;
    virtual int getEnvFollowerType(int iFollower) = 0; // a ModType; 7: an audio input
    virtual int getEnvFollowerSource(int iFollower) = 0;
    virtual QuasarAudioLib2::ControlSignal* getEnvFollowerGain(int iFollower) = 0;
    virtual QuasarAudioLib2::ControlSignal* getEnvFollowerAttack(int iFollower) = 0;
    virtual QuasarAudioLib2::ControlSignal* getEnvFollowerRelease(int iFollower) = 0;
    virtual bool isEnvFollowerOn(int iFollower) = 0;
    // Asked apart from isEnvFollowerOn, since a follower can be on while nothing needs its result.
    virtual bool isEnvFollowerInUse(int iFollower) = 0; // something is modulated by it, or the editor shows it
    // iModMap runs from 0 to 31, unlike the other modulators, whose indices end at 15.
    virtual QuasarAudioLib2::Envelope* getMmpEnvelope(int iModMap) = 0;
    virtual QuasarAudioLib2::Envelope* getMmpEnvelopes() = 0; // all 32

    // Arpeggiators: 0 of all sources, 1 to 4 of sources A to D
    virtual unsigned getModulatingArpPatterns() = 0; // a bit for each pattern that modulates
    // The index is one above that of the source: source B is 1 elsewhere, but its arpeggiator is
    // 2. Passing the source's index would read the arpeggiator of the source before it, or for A
    // that of all sources.
    virtual bool isArpSynced(int iArp) = 0;
    virtual bool isArpCycleReset(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpPattern(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpOctave(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpMode(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpNoteVelocity(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpSplit(int iArp) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpLatch(int iArp) = 0;
    virtual int getArpTrigger(int iArp, int iPattern) = 0;
    virtual int getArpNumSteps(int iArp, int iPattern) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpRate(int iArp, int iPattern) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpSwing(int iArp, int iPattern) = 0;
    virtual QuasarAudioLib2::ControlSignal* getArpLength(int iArp, int iPattern) = 0;
    // Only the first getArpNumSteps steps of the same arpeggiator and pattern count; the rest is
    // storage.
    virtual QuasarAudioLib2::ArpStep* getArpStepData(int iArp, int iPattern) = 0; // 128 steps
    virtual bool getLegArpKl() = 0;
    virtual bool getLegArpSu() = 0;
    virtual bool getLegComp() = 0;
    virtual bool getLegEfAmp() = 0;

    // Zones of a source
    virtual int getNumZones(int iSource) = 0;
    virtual int getCurrentZoneIndex(int iSource) = 0;
    // Keep the pointer together with the index when a note starts. followZone needs both to find
    // the zone again, and the pointer keeps the zone alive after it is deleted from the list.
    virtual std::shared_ptr<KAZoneInterface> getZone(int iSource, int iZone) = 0;
    // The present index of a zone that had the index iZone: the list may have changed. If the zone was deleted, the
    // answer is an index under which it can still be read as long as a note has it. -1: there is no such index left
    virtual int followZone(int iSource, int iZone, std::shared_ptr<KAZoneInterface> const& pZone) = 0;
    virtual int getZoneKey(int iSource, int iZone) = 0;
    virtual int getZoneLoKey(int iSource, int iZone) = 0;
    virtual int getZoneHiKey(int iSource, int iZone) = 0;
    virtual int getZoneLoVel(int iSource, int iZone) = 0;
    virtual int getZoneHiVel(int iSource, int iZone) = 0;
    virtual float getZoneVolume(int iSource, int iZone) = 0;
    virtual float getZoneFineTune(int iSource, int iZone) = 0;
    virtual float getZoneCoarseTune(int iSource, int iZone) = 0;
    virtual float getZonePan(int iSource, int iZone) = 0;
    virtual int getZoneLoopMode(int iSource, int iZone) = 0;
    virtual bool getZoneLoopXE(int iSource, int iZone) = 0;
    virtual float getZoneLoopXF(int iSource, int iZone) = 0;
    virtual int getZoneLoopStartMarker(int iSource, int iZone) = 0;
    virtual int getZoneLoopEndMarker(int iSource, int iZone) = 0;
    // To get a frame, multiply by the sample's own rate, not by the engine's: 1.5 s at 48000 Hz is
    // frame 72000.
    virtual QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int iSource, int iZone) = 0; // seconds
    // Takes no velocity, so true doesn't mean that a zone answers at each velocity: zones have a
    // velocity range too.
    virtual bool hasMatchingZone(int iSource, int iNote) const = 0;
    virtual bool hasMatchingKeyswitch(int iSource, int iNote) const = 0;
    virtual std::string getZoneSourceSampleFilename(int iSource, int iZone) = 0;
    // Fills a string and a vector, which may allocate, so it doesn't belong on the audio thread.
    // Look at the result before using either.
    virtual bool getZoneSampleDetails(int iSource, int iZone, std::string& sPath,
                                      std::vector<long long>& vPositions) = 0;
    // A long has 32 bits on Windows, which limits positions to 2147483647 frames, some 12 hours at
    // 48 kHz.
    virtual bool getZoneSamplePositions(int iSource, int iZone, long& lStart, long& lEnd, long& lFrames) = 0;
    // Sets both positions at once. To move just one, get the other from getZoneSamplePositions and
    // pass it unchanged.
    virtual bool setZoneSamplePositions(int iSource, int iZone, long lStart, long lEnd) = 0;
    virtual float inferSampleTempo(int iSource) = 0;

    // Functions of the sample instrument, and two helpers of the engine
    virtual void recalculateHandlePositions() = 0;
    // The tempo goes into the result, so seconds that were kept from an earlier call are out of
    // date once a synced tempo changes.
    virtual float convertParamToAhdsrLfoTimeWithSync(float fValue, float fBPM) = 0; // seconds
    // The counterpart of getParamModulatedDisplayValue: it is for what the display shows and
    // leaves the value that the user set as it is.
    virtual void setParamModulatedDisplayValue(int id, float fValue) = 0;
    virtual void clearSourcesAndModulation() = 0;
    virtual void clearMotionRecordingPartial(int iSource) = 0;
    virtual float getMotionXPosForSource(int iSource) = 0;
    virtual float getMotionYPosForSource(int iSource) = 0;
    virtual float getMotionVolumeForSource(int iSource) = 0;
    virtual float getMotionDurationPos() = 0;
    virtual int getModulatedParamID(int id) = 0;
    virtual void notifyTouchedNote(bool bOn, int iSource) = 0;
    virtual void notifyTouchedAmp(bool bOn, int iSource) = 0;
    virtual void notifyMIDINote() = 0;
    virtual void releaseRecordMotion() = 0;
    virtual void stopRecordMotion() = 0;
    virtual bool isRecordingMotion() = 0;
    virtual bool isMotionControlParam(int id) = 0;
    virtual void recordMotion() = 0;
    virtual float getMotionDurationScaled() = 0;
    virtual void importToAllSources(std::string const& sPath, bool bUndo, long lStart, long lEnd) = 0;
    virtual void postSetSettings(std::string const& sText) = 0;
    virtual void copyCurrentSourceToAll() = 0;
    virtual void clearCurrentSource() = 0;
    virtual void setDefaultSynthParamsForCurrentSource() = 0;
    virtual void copyCurrentSource() = 0;
    virtual void pasteCurrentSource() = 0;
    virtual std::vector<std::string> getSynthParamQuickHelpIDs() = 0;
    virtual std::vector<std::string> getFilterParamQuickHelpIDs() = 0;
    // Two nulls must be told apart: no record at all, and a record whose m_pStorage is null
    // because the value is kept elsewhere. Check both before you read the storage; in the second
    // case the flags and the played value can still be used.
    virtual QuasarParamStorage* getParamStorageRecord(int id) = 0; // null: the parameter has no record
};
}
