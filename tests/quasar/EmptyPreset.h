/*
 * Answers the calls of QuasarPresetInterface with nothing, so that a test only has to override
 * those its subject makes. Returning {} value-initializes the result: null for a pointer, an empty
 * shared_ptr, string or vector, 0 or false for numbers and flags. Setters and notifications have
 * empty bodies, and no method calls another, so overriding one leaves its relatives as they are.
 * Methods that answer through references or pointers write nothing there, and the caller finds its
 * own values again. Two answers differ: the analysis pitch is -1, and followZone returns the index
 * it was given.
 */
#pragma once
#include "quasar/PresetInterface.h"

// A preset in which everything is 0, off or missing. Tests derive from it and answer what they are about.
class EmptyPreset : public QuasarPresetInterface
{
public:
    // Null, so a subject that reaches the shell through its preset needs an override, for which a
    // class derived from EmptyShell will do.
    QuasarShellInterface* getShellInterface() override { return {}; }
    void clearToInitialState() override {}
    bool beginEdit(int) override { return {}; }
    bool endEdit(int) override { return {}; }
    int getCurrentModulationTarget() override { return {}; }
    // Null, not a signal with the value 0. Code that dereferences the result needs an override,
    // and the same goes for the other getters here that return a ControlSignal pointer.
    QuasarAudioLib2::ControlSignal* getCSParamValue(QuasarParamID) override { return {}; }
    float getFloatParamValue(QuasarParamID) override { return {}; }
    float getParamFloat(int, bool) override { return {}; }
    float getParamDefaultFloat(QuasarParamID) override { return {}; }
    // Drops the value: after setting 0.7, getFloatParamValue and getParamFloat still give 0. A
    // test that writes parameters has to override the setter and the getters together.
    void setParamFloat(int, float, bool, EventSource) override {}
    int getIntParamValue(QuasarParamID) override { return {}; }
    int getParamInt(int, bool) override { return {}; }
    void setParamInt(int, int, bool, EventSource) override {}
    bool getBoolParamValue(QuasarParamID) override { return {}; }
    std::string getParamString(QuasarParamID, float, bool) override { return {}; }
    void setParamString(QuasarParamID, std::string const&, bool, EventSource) override {}
    // Gives 0 for any text and so doesn't undo getParamString: 0.7 becomes an empty string, which
    // becomes 0.
    float convertStringToValue(QuasarParamID, std::string const&) override { return {}; }
    std::string getParamName(int, bool, bool, bool) override { return {}; }
    // The name comes by non-const reference but keeps its prefix; the empty result means that
    // nothing was split off.
    std::string getPrefixAndRemoveFromName(std::string&) override { return {}; }
    std::string getParamCSDisplayName(int, int) override { return {}; }
    std::string getAdditiveEffectParamName(AdditiveEffectType, int, int, bool, bool) override { return {}; }
    std::string getSpectralEffectParamName(SpectralEffectType, int, int, bool, bool) override { return {}; }
    std::string getParamLabel(int) override { return {}; }
    // Writes neither bound. The caller has to initialize both before the call, or it reads
    // indeterminate values afterwards.
    void getParamMinMax(int, float&, float&, bool) override {}
    // Neither fills nor clears the list: one that comes with three entries still has three
    // afterwards.
    void getParamItemValues(QuasarParamID, std::vector<std::string>&) override {}
    // This mapping and the one below undo each other only at 0: position 3 gives value 0, which
    // maps back to position 0.
    int mapParamPosToVal(QuasarParamID, int) override { return {}; }
    int mapParamValToPos(QuasarParamID, int) override { return {}; }
    float getParamModulatedDisplayValue(int, bool) override { return {}; }
    // A parameter isn't hidden, yet the two answers below make each of its items invisible and
    // disabled. A test about menus has to override those as well.
    bool isParamHidden(QuasarParamID) override { return {}; }
    bool isParamItemVisible(QuasarParamID, int) override { return {}; }
    bool isParamItemEnabled(QuasarParamID, int) override { return {}; }
    std::string getCategoryName(QuasarParamCategory) override { return {}; }
    float calculateDisplayValueForPlayModeControl(QuasarParamID) override { return {}; }
    bool isMobixThreeQuarterSR() override { return {}; }
    // A maximum of 0 is a number here, not the absence of a limit: code that takes the smaller of
    // 8 voices and this gets 0. The same holds for the density, taps, partials, quality and poles
    // below.
    int getMobixMaxVoices() override { return {}; }
    bool isMobixFilterOversamplingOff() override { return {}; }
    int getMobixGranularMaxDensity() override { return {}; }
    int getMobixGranularMaxTaps() override { return {}; }
    int getMobixAdditiveMaxPartials() override { return {}; }
    bool isQualityTableFlag() override { return {}; }
    float getMobixAcousticReverbMaxQuality() override { return {}; }
    int getMobixPhaserMaxPoles() override { return {}; }
    bool isMobixMonoVoices() override { return {}; }
    // The three pointers behind the arguments aren't set to null either, so the caller has to do
    // that beforehand if it wants to recognize missing data.
    void getPerformControlData(TShared<float> const**, TShared<float> const**, TShared<bool> const**) override {}
    // Leaves the array of weights as it came, which is not the same as setting the weights to 0.
    void computePerformWeightsFromXY(float*, float, float) override {}
    void updatePerformControlsInSampleQuasarPreset() override {}
    bool isPerSourceVoiceMode() override { return {}; }
    float getPolyPitchBend(int) override { return {}; }
    bool resetPolyPB(int) override { return {}; }
    // Code that looks up a note's frequency by index can't do without a table; StandInPreset
    // supplies one with 129 entries.
    float* getNoteFrequencyTable() override { return {}; }
    int getCurrentSource() override { return {}; }
    bool getLegPorta() override { return {}; }
    bool getLegAdGai() override { return {}; }
    bool getLegSpGai() override { return {}; }
    bool getLegSpVol() override { return {}; }
    int getFilterEffectRouting(int) override { return {}; }
    bool getLegBtRed() override { return {}; }
    bool getLegClip() override { return {}; }
    bool getLegMgGai() override { return {}; }
    bool getLegSVFCu() override { return {}; }
    // Const, unlike isSourceOn below. An override has to repeat the const, or it has a different
    // signature and doesn't compile with the override keyword.
    bool isSourceBeingMorphed(int, bool) const override { return {}; }
    bool getMorLock() override { return {}; }
    bool getLegMorph() override { return {}; }
    bool isLegacyMorph() override { return {}; }
    bool isSourceOn(int) override { return {}; }
    bool isSourceStereo(int) override { return {}; }
    int getSourceLoopMode(int) const override { return {}; }
    QuasarAudioLib2::ControlSignal* getSourceSpeed(int) override { return {}; }
    int getSourceKeyTrack(int) override { return {}; }
    int getSourceEffectRouting(int) override { return {}; }
    bool isSourceFilterOn(int, int) override { return {}; }
    int getSourceFilterType(int, int) override { return {}; }
    int getSourceFilterVersion(int, int) override { return {}; }
    bool isSourceFilterFat(int, int) override { return {}; }
    // Agrees with isSourceFilterOn only because both are false. A test that turns a filter on
    // there has to answer here too if its subject asks both.
    bool isAnySourceFilterOn(int) override { return {}; }
    bool isSourceFilterParallel(int) override { return {}; }
    bool isAdditiveOn(int) override { return {}; }
    int getAdditiveMode(int) override { return {}; }
    QuasarAudioLib2::SynthWaveform* getAdditiveShapeWaveform(int) override { return {}; }
    int isAdditiveShapeSine(int) override { return {}; }
    bool isAdditivePhaseLocked(int) override { return {}; }
    QuasarAudioLib2::Envelope* getAdditiveEnvelope(int) override { return {}; }
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> getZoneAdditiveData(int, int) override { return {}; }
    // No partials, which fits the null envelope below: a loop from 0 up to this count doesn't
    // reach getZoneAdditivePartial. Whoever overrides the count has to supply that many envelopes.
    int getZoneAdditiveNumPartials(int, int) const override { return {}; }
    QuasarAudioLib2::Envelope* getZoneAdditivePartial(int, int, int) const override { return {}; }
    float getZoneAdditiveStartPhase(int, int, int) const override { return {}; }
    // Differs from {} because 0 is a valid MIDI note, the lowest one, while -1 lies outside the
    // range from 0 to 127.
    int getZoneAdditiveAnalysisPitch(int, int) const override { return -1; }
    float getZoneAnalysisCents(int, int) const override { return {}; }
    QuasarAudioLib2::Envelope* getZonePitchOffset(int, int) const override { return {}; }
    QuasarAudioLib2::Envelope* getZoneOriginalPitchOffset(int, int) const override { return {}; }
    // This and the next five take a pointer to a pointer and leave its target alone, so the
    // caller's earlier pointer stays in place instead of becoming null.
    void getAdditiveEffectAmpA(float**) override {}
    void getAdditiveEffectAmpB(float**) override {}
    void getAdditiveEffectPanA(float**) override {}
    void getAdditiveEffectPanB(float**) override {}
    void getAdditiveEffectPitchA(float**) override {}
    void getAdditiveEffectPitchB(float**) override {}
    bool isSpectralOn(int) override { return {}; }
    int getSpectralMode(int) override { return {}; }
    QuasarAudioLib2::Envelope* getSpectralEnvelope(int) override { return {}; }
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> getZoneSpectralData(int, int) override { return {}; }
    bool isZoneLegacySpectral(int, int) override { return {}; }
    bool isFormantAnalysisOn(int) override { return {}; }
    bool isFormantSynthesisOn(int) override { return {}; }
    float* getFormantCurve(int, int) override { return {}; }
    // Signals missing formants by its null result alone. The float** isn't written, so the caller
    // has to check the result before it uses what that points to.
    QuasarAudioLib2::Envelope* getZoneFormants(int, int, float**) override { return {}; }
    bool isDezodArirectionOn(int) override { return {}; }
    int getDezodArirectionMode(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getDezodArirectionAmount(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getDezodArirectionSpeed(int) override { return {}; }
    bool isGranularOn(int) override { return {}; }
    int getGranularMode(int) override { return {}; }
    bool doGrainsFollowWave(int) override { return {}; }
    float* getGranularParams(int) override { return {}; }
    QuasarAudioLib2::AudioFile* getGranularData(int, int) override { return {}; }
    bool isSamplerOn(int) override { return {}; }
    bool isSamplerReversed(int) override { return {}; }
    bool isVAOn(int) override { return {}; }
    QuasarAudioLib2::SynthWaveform* getVAWaveform(int) override { return {}; }
    // All three tables are null. StandInPreset keeps them so even with the element on, so null
    // tables also occur together with isVAOn being true.
    float* getVATableA(int, int) override { return {}; }
    float* getVATableB(int, int) override { return {}; }
    float* getVATableC(int, int) override { return {}; }
    bool isNoiseOn(int) override { return {}; }
    // The two pointers and the int are references to the caller's variables and keep their values;
    // they don't become null and 0.
    void getVANoise(int, float*&, float*&, int&) override {}
    // Sets no flags. The caller's array has to be initialized before it is read.
    void getMidiCtrlBiPolar(bool*) const override {}
    int getLfoTrigger(int) override { return {}; }
    bool isLfoBipolar(int) override { return {}; }
    bool isLfoSynced(int) override { return {}; }
    QuasarAudioLib2::SynthWaveform* getLfoWaveform(int) override { return {}; }
    // For an enumeration, {} means the value 0, whichever enumerator has it. The shapes of the
    // envelope segments below work the same way.
    LfoShapeMode getLfoShapeMode(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getLfoRate(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getLfoDelay(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getLfoAttack(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getLfoPhase(int) override { return {}; }
    int getAhdsrTrigger(int) override { return {}; }
    bool isAhdsrSynced(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getAhdsrAttack(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getAhdsrHold(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getAhdsrDecay(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getAhdsrSustain(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getAhdsrRelease(int) override { return {}; }
    AhdsrShape getAhdsrAttackShape(int) override { return {}; }
    AhdsrShape getAhdsrDecayShape(int) override { return {}; }
    AhdsrShape getAhdsrReleaseShape(int) override { return {}; }
    int getMsegTrigger(int) override { return {}; }
    bool isMsegSynced(int) override { return {}; }
    int getMsegLoop(int) override { return {}; }
    // Start and end are both 0, so an override that switches the loop on alone gets one without
    // length.
    int getMsegLoopStart(int) override { return {}; }
    int getMsegLoopEnd(int) override { return {}; }
    QuasarAudioLib2::Envelope* getMsegEnvelope(int) override { return {}; }
    int getSeqTrigger(int) override { return {}; }
    // With 0 beats per step and 0 steps, a pattern lasts 0 beats. Code that divides by its length
    // or takes a step modulo the count needs both overridden.
    float getSeqStepBeats(int) override { return {}; }
    int getSeqNumSteps(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getSeqSwing(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getSeqAttack(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getSeqHold(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getSeqRelease(int) override { return {}; }
    // Independent of getSeqValue, which answers 0 without reading this array. A test that supplies
    // step values has to override whichever of the two its subject uses, or both.
    float* getSeqStepValues(int) override { return {}; }
    float getSeqValue(int, int, SeqMode) const override { return {}; }
    bool* getSeqStepTies(int) override { return {}; }
    bool getSeqStepTie(int, int) override { return {}; }
    float* getSeqStepLengths(int) override { return {}; }
    float* getSeqStepSwings(int) override { return {}; }
    int getEnvFollowerType(int) override { return {}; }
    int getEnvFollowerSource(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getEnvFollowerGain(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getEnvFollowerAttack(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getEnvFollowerRelease(int) override { return {}; }
    bool isEnvFollowerOn(int) override { return {}; }
    bool isEnvFollowerInUse(int) override { return {}; }
    unsigned getModulatingArpPatterns() override { return {}; }
    QuasarAudioLib2::Envelope* getMmpEnvelope(int) override { return {}; }
    // Gives the maps as one array, while getMmpEnvelope gives a single one. Overriding this one,
    // as StandInPreset does, leaves the other null.
    QuasarAudioLib2::Envelope* getMmpEnvelopes() override { return {}; }
    bool isArpSynced(int) override { return {}; }
    bool isArpCycleReset(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpPattern(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpOctave(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpMode(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpNoteVelocity(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpSplit(int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpLatch(int) override { return {}; }
    int getArpTrigger(int, int) override { return {}; }
    // Fits the null step data below. An override with a higher count also needs an array in
    // getArpStepData with at least that many steps.
    int getArpNumSteps(int, int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpRate(int, int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpSwing(int, int) override { return {}; }
    QuasarAudioLib2::ControlSignal* getArpLength(int, int) override { return {}; }
    QuasarAudioLib2::ArpStep* getArpStepData(int, int) override { return {}; }
    bool getLegArpKl() override { return {}; }
    bool getLegArpSu() override { return {}; }
    bool getLegComp() override { return {}; }
    bool getLegEfAmp() override { return {}; }
    // With no zones, even the 0 from getCurrentZoneIndex is no valid index, and getZone returns an
    // empty pointer for it.
    int getNumZones(int) override { return {}; }
    int getCurrentZoneIndex(int) override { return {}; }
    std::shared_ptr<KAZoneInterface> getZone(int, int) override { return {}; }
    // Keeps the zone where it is: index 5 gives 5. With {} a subject would be sent to zone 0
    // whichever zone it followed. The source and the zone object play no part.
    int followZone(int, int iZone, std::shared_ptr<KAZoneInterface> const&) override { return iZone; }
    int getZoneKey(int, int) override { return {}; }
    // Keys and velocities all range from 0 to 0, so a comparison with these bounds lets only 0
    // through. hasMatchingZone below doesn't consult them and is false even then.
    int getZoneLoKey(int, int) override { return {}; }
    int getZoneHiKey(int, int) override { return {}; }
    int getZoneLoVel(int, int) override { return {}; }
    int getZoneHiVel(int, int) override { return {}; }
    float getZoneVolume(int, int) override { return {}; }
    // Tuning and pan are 0 here, whereas a StandInZone answers 0.5. The preset doesn't ask its
    // zone objects, so a test has to override whichever way its subject takes.
    float getZoneFineTune(int, int) override { return {}; }
    float getZoneCoarseTune(int, int) override { return {}; }
    float getZonePan(int, int) override { return {}; }
    int getZoneLoopMode(int, int) override { return {}; }
    bool getZoneLoopXE(int, int) override { return {}; }
    float getZoneLoopXF(int, int) override { return {}; }
    int getZoneLoopStartMarker(int, int) override { return {}; }
    int getZoneLoopEndMarker(int, int) override { return {}; }
    QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int, int) override { return {}; }
    bool hasMatchingZone(int, int) const override { return {}; }
    bool hasMatchingKeyswitch(int, int) const override { return {}; }
    std::string getZoneSourceSampleFilename(int, int) override { return {}; }
    // False tells the caller that the string and the vector weren't filled. The same goes for the
    // three positions in the next method.
    bool getZoneSampleDetails(int, int, std::string&, std::vector<long long>&) override { return {}; }
    bool getZoneSamplePositions(int, int, long&, long&, long&) override { return {}; }
    bool setZoneSamplePositions(int, int, long, long) override { return {}; }
    // A beat of 60 / tempo seconds has no finite length at 0, so code that divides by the tempo
    // needs an override.
    float inferSampleTempo(int) override { return {}; }
    void recalculateHandlePositions() override {}
    float convertParamToAhdsrLfoTimeWithSync(float, float) override { return {}; }
    // The shown value is lost, and getParamModulatedDisplayValue stays at 0. StandInPreset records
    // it for tests that look at it.
    void setParamModulatedDisplayValue(int, float) override {}
    void clearSourcesAndModulation() override {}
    void clearMotionRecordingPartial(int) override {}
    float getMotionXPosForSource(int) override { return {}; }
    float getMotionYPosForSource(int) override { return {}; }
    float getMotionVolumeForSource(int) override { return {}; }
    float getMotionDurationPos() override { return {}; }
    // Answers 0 and not a negative number, so the result alone doesn't tell a missing parameter
    // from one whose id is 0.
    int getModulatedParamID(int) override { return {}; }
    void notifyTouchedNote(bool, int) override {}
    void notifyTouchedAmp(bool, int) override {}
    void notifyMIDINote() override {}
    void releaseRecordMotion() override {}
    void stopRecordMotion() override {}
    // Stays false after recordMotion, which has an empty body. A test that waits for a recording
    // to begin would wait forever without an override.
    bool isRecordingMotion() override { return {}; }
    bool isMotionControlParam(int) override { return {}; }
    void recordMotion() override {}
    float getMotionDurationScaled() override { return {}; }
    void importToAllSources(std::string const&, bool, long, long) override {}
    void postSetSettings(std::string const&) override {}
    void copyCurrentSourceToAll() override {}
    void clearCurrentSource() override {}
    void setDefaultSynthParamsForCurrentSource() override {}
    void copyCurrentSource() override {}
    void pasteCurrentSource() override {}
    // An empty list by value, so that a loop over it simply doesn't run; there is no pointer to
    // check.
    std::vector<std::string> getSynthParamQuickHelpIDs() override { return {}; }
    std::vector<std::string> getFilterParamQuickHelpIDs() override { return {}; }
    QuasarParamStorage* getParamStorageRecord(int) override { return {}; }
};
