#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAsset.h"

// Operations that are still to be built. They answer as if there were nothing; the linker prefers any real one. An
// operation that is there needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarSharedLib2 {

NOT_BUILT void QuasarPreset::purgeUnusedAssets() {}
NOT_BUILT void QuasarPreset::forgetUndo() {}
NOT_BUILT void QuasarPreset::autoAssignPerformControls(bool, int, bool, bool) {}
NOT_BUILT bool QuasarPreset::autoAssignPerformEffectsParam(int) { return {}; }
NOT_BUILT void QuasarPreset::randomize(std::string&) {}
NOT_BUILT void QuasarPreset::randomizeCS(ControlSignal&, float) {}
NOT_BUILT void QuasarPreset::randomizeLfo(int) {}
NOT_BUILT void QuasarPreset::randomizeAhdsr(int) {}
NOT_BUILT void QuasarPreset::randomizeEnvFollower(int) {}
NOT_BUILT void QuasarPreset::randomizeMseg(int) {}
NOT_BUILT void QuasarPreset::randomizeSeq(int) {}
NOT_BUILT void QuasarPreset::randomizeArp(int, ArpStepModes) {}
NOT_BUILT void QuasarPreset::randomizeSource(int) {}
NOT_BUILT int QuasarPreset::getNumGroups(int) const { return {}; }
NOT_BUILT std::shared_ptr<KAZoneGroup> QuasarPreset::getGroup(int, int) const { return {}; }
NOT_BUILT int QuasarPreset::getGroupIndex(int, std::shared_ptr<KAZoneGroup> const&) const { return {}; }
NOT_BUILT int QuasarPreset::getZoneGroupIndex(int, std::shared_ptr<KAZoneGroup> const&) const { return {}; }
NOT_BUILT int QuasarPreset::getZoneGroupIndex(int, int) const { return {}; }
NOT_BUILT void QuasarPreset::setZoneGroupIndex(int, int, int) {}
NOT_BUILT void QuasarPreset::setZoneGroup(int, int, std::shared_ptr<KAZoneGroup> const&) {}
NOT_BUILT std::shared_ptr<KAZoneGroup> QuasarPreset::addGroup(int, std::shared_ptr<KAZoneGroup> const&) { return {}; }
NOT_BUILT std::shared_ptr<KAZoneGroup> QuasarPreset::getDefaultGroup(int) { return {}; }
NOT_BUILT std::shared_ptr<KAZoneGroup> QuasarPreset::createNewGroup(int, KAZoneTrigger, int, int) { return {}; }
NOT_BUILT std::shared_ptr<KAZoneGroup> QuasarPreset::getGroupMatching(int, KAZoneTrigger, int, int) { return {}; }
NOT_BUILT void QuasarPreset::removeGroup(int, int) {}
NOT_BUILT void QuasarPreset::clearGroups(int) {}
NOT_BUILT void QuasarPreset::clearZones(int, std::shared_ptr<KAZoneGroup> const&, bool) {}
NOT_BUILT bool QuasarPreset::hasIntKeyswitches(int) const { return {}; }
NOT_BUILT void QuasarPreset::getMIDIKeyswitches(int, std::vector<int>&) {}
NOT_BUILT void QuasarPreset::setZoneSeqPosition(int, int, int) {}
NOT_BUILT void QuasarPreset::setZoneSwitchLast(int, int, int) {}
NOT_BUILT void QuasarPreset::setZoneController(int, int, KAZoneStartControllerID, float, float) {}
NOT_BUILT void QuasarPreset::setNumZones(int, int, bool) {}
NOT_BUILT void QuasarPreset::ensureAtLeastOneZone(int) {}
NOT_BUILT void QuasarPreset::clearZone(int, int, std::shared_ptr<KAZoneGroup> const&, bool) {}
NOT_BUILT void QuasarPreset::deleteZone(int, int) {}
NOT_BUILT std::shared_ptr<QuasarZone> QuasarPreset::getCurrentZone() { return {}; }
NOT_BUILT std::string QuasarPreset::getZoneName(int, int) { return {}; }
NOT_BUILT std::string QuasarPreset::getZoneDisplayName(int, int) { return {}; }
NOT_BUILT void QuasarPreset::updateZoneEndPoint(int, int, bool, bool, bool) {}
NOT_BUILT int QuasarPreset::getZoneLoopStartIndex(int, int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneLoopEndIndex(int, int) { return {}; }
NOT_BUILT void QuasarPreset::setZoneLoopStartIndex(int, int, int) {}
NOT_BUILT void QuasarPreset::setZoneLoopEndIndex(int, int, int) {}
NOT_BUILT void QuasarPreset::setZoneLoopMode(int, int, LoopMode) {}
NOT_BUILT void QuasarPreset::setZoneLoopXFade(int, int, float) {}
NOT_BUILT void QuasarPreset::setZoneLoopXFadeEnable(int, int, bool) {}
NOT_BUILT int QuasarPreset::getSourceLoopMode(int) const { return {}; }
NOT_BUILT void QuasarPreset::setSourceLoopMode(int, LoopMode) {}
NOT_BUILT int QuasarPreset::findSourceWithZones() { return {}; }
NOT_BUILT void QuasarPreset::fixAllLoopMarkers() {}
NOT_BUILT void QuasarPreset::updateSoloState(int, bool) {}
NOT_BUILT void QuasarPreset::updateSoloStatesFromSourceEnable(QuasarParamID) {}
NOT_BUILT void QuasarPreset::resetSoloStates() {}
NOT_BUILT bool QuasarPreset::isLayered() { return {}; }
NOT_BUILT std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> QuasarPreset::getZoneAdditiveData(int, int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneAdditiveNumPartials(int, int) const { return {}; }
NOT_BUILT Envelope* QuasarPreset::getZoneAdditivePartial(int, int, int) const { return {}; }
NOT_BUILT float QuasarPreset::getZoneAdditiveStartPhase(int, int, int) const { return {}; }
NOT_BUILT int QuasarPreset::getZoneAdditiveAnalysisPitch(int, int) const { return {}; }
NOT_BUILT Envelope* QuasarPreset::getZonePitchOffset(int, int) const { return {}; }
NOT_BUILT Envelope* QuasarPreset::getZoneOriginalPitchOffset(int, int) const { return {}; }
NOT_BUILT std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> QuasarPreset::getZoneSpectralData(int, int) { return {}; }
NOT_BUILT bool QuasarPreset::isZoneLegacySpectral(int, int) { return {}; }
NOT_BUILT Envelope* QuasarPreset::getZoneFormants(int, int, float**) { return {}; }
NOT_BUILT QuasarAudioLib2::AudioFile* QuasarPreset::getGranularData(int, int) { return {}; }
NOT_BUILT void QuasarPreset::setZonePitchOffset(int, int, Envelope const&) {}
NOT_BUILT void QuasarPreset::setZoneOriginalPitchOffset(int, int, Envelope const&) {}
NOT_BUILT void QuasarPreset::setZoneSoundIsPitched(int, int, bool) {}
NOT_BUILT void QuasarPreset::setZoneAdditiveStartPhase(int, int, int, float) {}
NOT_BUILT void QuasarPreset::setZoneAdditivePartial(int, int, int, Envelope const&) {}
NOT_BUILT void QuasarPreset::setZoneAdditiveNumPartials(int, int, int) {}
NOT_BUILT Envelope* QuasarPreset::getZoneAdditivePartials(int, int) { return {}; }
NOT_BUILT float QuasarPreset::getZoneAdditiveDuration(int, int) const { return {}; }
NOT_BUILT void QuasarPreset::createEmptyAdditivePartials(int, int, int, float) {}
NOT_BUILT void QuasarPreset::clearZoneAdditiveData(int, int, bool) {}
NOT_BUILT void QuasarPreset::setZoneSpectralData(int, int, std::shared_ptr<ZoneSpectralData>&, bool, bool) {}
NOT_BUILT bool QuasarPreset::hasSpectralData(int) { return {}; }
NOT_BUILT bool QuasarPreset::hasAdditiveData(int) { return {}; }
NOT_BUILT bool QuasarPreset::hasMissingData(int) { return {}; }
NOT_BUILT bool QuasarPreset::sourceHasAlignableAudio(int) { return {}; }
NOT_BUILT int QuasarPreset::refreshTimeAlignStatus() { return {}; }
NOT_BUILT std::string QuasarPreset::getZoneSourceSampleFilename(int, int) { return {}; }
NOT_BUILT bool QuasarPreset::getZoneSampleDetails(int, int, std::string&, std::vector<long long>&) { return {}; }
NOT_BUILT bool QuasarPreset::getZoneSamplePositions(int, int, long&, long&, long&) { return {}; }
NOT_BUILT bool QuasarPreset::setZoneSamplePositions(int, int, long, long) { return {}; }
NOT_BUILT float QuasarPreset::inferSampleTempo(int) { return {}; }
NOT_BUILT float QuasarPreset::getZoneSampleRate(int, int) { return {}; }
NOT_BUILT float QuasarPreset::getSoundDuration(int, int) { return {}; }
NOT_BUILT double QuasarPreset::getZoneLength(int, int) { return {}; }
NOT_BUILT void QuasarPreset::trimZone(int, int, double, double) {}
NOT_BUILT float QuasarPreset::getSourcePitchOffset(int) { return {}; }
NOT_BUILT void QuasarPreset::setMissingAudioAsset(int, int, std::string const&, AudioAssetType) {}
NOT_BUILT void QuasarPreset::setZoneAudioAssetFlag(int, int) {}
NOT_BUILT void QuasarPreset::setZoneFilename(int, int, std::string const&) {}
NOT_BUILT void QuasarPreset::setZoneTransform(int, int, std::string const&, PitchLockImportMode, bool) {}
NOT_BUILT std::string QuasarPreset::getZoneNameForAudioAsset(AudioAssetRef) { return {}; }
NOT_BUILT std::string QuasarPreset::getZoneAudioFilename(int, int) { return {}; }
NOT_BUILT std::string QuasarPreset::importedQSAFilename(int, int, std::string const&) { return {}; }
NOT_BUILT std::string QuasarPreset::getQsaSourceFilename(int, int) { return {}; }
NOT_BUILT void QuasarPreset::setQsaSourceFilename(int, int, std::string const&) {}
NOT_BUILT float QuasarPreset::getZoneOverallEnvelope(int, int, Envelope&, float, float, float, float, float&, bool)
{
    return {};
}
NOT_BUILT void QuasarPreset::previewAudioFile(std::string const&) {}
NOT_BUILT void QuasarPreset::previewAudio(float const*, float const*, int) {}
NOT_BUILT void QuasarPreset::previewZonesStart(int, std::vector<int> const&, float, int) {}
NOT_BUILT void QuasarPreset::previewZonesEnd() {}
NOT_BUILT QuasarAudioLib2::WarpPoints* QuasarPreset::getZoneWarpMarkers(int, int) { return {}; }
NOT_BUILT int QuasarPreset::addZoneWarpMarker(int, int, double) { return {}; }
NOT_BUILT void QuasarPreset::equaliseZoneWarpMarkers(int, int) {}
NOT_BUILT void QuasarPreset::setZoneWarpMarkers(int, int, WarpPoints const&) {}
NOT_BUILT void QuasarPreset::reverseZoneWarpMarkers(int, int, WarpPoints const&) {}
NOT_BUILT void QuasarPreset::setWarpMarkersToNDivisions(int) {}
NOT_BUILT void QuasarPreset::computeWarpMarkers(int, int, ZoneKeyMarkers const&) {}
NOT_BUILT void QuasarPreset::computeOtherWarpMarkers(int, int, bool) {}
NOT_BUILT void QuasarPreset::updateMorphingWarpMarkers(bool&) {}
NOT_BUILT void QuasarPreset::resetMorphingWarpMarkers() {}
NOT_BUILT void QuasarPreset::clearSource(int, bool, bool, bool) {}
NOT_BUILT void QuasarPreset::clearAdditive(int) {}
NOT_BUILT bool QuasarPreset::initAdditiveForSource(int, int, bool, bool, bool, bool, bool, bool) { return {}; }
NOT_BUILT bool QuasarPreset::initSpectralForSource(int, bool, bool, bool, bool, bool) { return {}; }
NOT_BUILT void QuasarPreset::initSourceForAnalysisType(TImportAnalysisType, bool, int, bool, bool) {}
NOT_BUILT TImportAnalysisType QuasarPreset::analysisTypeForSource(int, bool&) { return {}; }
NOT_BUILT void QuasarPreset::setAdditiveEffectType(int, int, AdditiveEffectType, bool) {}
NOT_BUILT void QuasarPreset::setSpectralEffectType(int, int, SpectralEffectType) {}
NOT_BUILT void QuasarPreset::setAdditiveEffectToDefaults(int, int, int) {}
NOT_BUILT void QuasarPreset::setSpectralEffectToDefaults(int, int, int) {}
NOT_BUILT void QuasarPreset::updateMorphAdditiveEffectSlaveControls(int) {}
NOT_BUILT void QuasarPreset::updateMorphSpectralEffectSlaveControls(int) {}
NOT_BUILT bool QuasarPreset::isAdditiveEffectTypeInUse(int) const { return {}; }
NOT_BUILT ConvolutionWaveformInfo* QuasarPreset::getConvolutionWaveformInfo(int, int) { return {}; }
NOT_BUILT bool QuasarPreset::convolutionWaveformLoad(int, int, std::string const&, std::string const&) { return {}; }
NOT_BUILT void QuasarPreset::convolutionWaveformUnload(int, int, bool) {}
NOT_BUILT void QuasarPreset::swapConvolutionWaveforms(int, int, int) {}
NOT_BUILT void QuasarPreset::convolutionUpdatePreRender(int, int) {}
NOT_BUILT bool QuasarPreset::getRealTimeDisplayData(int, int*, float const**, int*, float*, float*) { return {}; }
NOT_BUILT bool QuasarPreset::initAdditiveForSource(int, bool, bool, bool) { return {}; }
NOT_BUILT void QuasarPreset::clearZoneAdditiveData(bool) {}
NOT_BUILT bool QuasarPreset::isAdditiveResynthOn() { return {}; }
NOT_BUILT void QuasarPreset::setSourceStereo(bool) {}
NOT_BUILT void QuasarPreset::createEmptyAdditivePartials(int, float) {}
NOT_BUILT void QuasarPreset::updateZoneEndPoint(bool, bool, bool) {}
NOT_BUILT void QuasarPreset::setZoneImportImageFilename(std::string const&) {}
NOT_BUILT void QuasarPreset::setZoneAudioAssetFlag() {}
NOT_BUILT void QuasarPreset::setZoneAdditiveDataEdited() {}
NOT_BUILT int QuasarPreset::getZoneAdditiveNumPartials() const { return {}; }
NOT_BUILT void QuasarPreset::setZoneAdditiveNumPartials(int) {}
NOT_BUILT Envelope* QuasarPreset::getZoneAdditivePartial(int) const { return {}; }
NOT_BUILT void QuasarPreset::setZoneAdditivePartial(int, Envelope const&) {}
NOT_BUILT float QuasarPreset::getZoneAdditiveStartPhase(int) const { return {}; }
NOT_BUILT void QuasarPreset::setZoneAdditiveStartPhase(int, float) {}
NOT_BUILT Envelope* QuasarPreset::getZonePitchOffset() const { return {}; }
NOT_BUILT void QuasarPreset::setZonePitchOffset(Envelope const&) {}
NOT_BUILT int QuasarPreset::getNumZones() { return {}; }
NOT_BUILT int QuasarPreset::getCurrentZoneIndex() { return {}; }
NOT_BUILT bool QuasarPreset::isCurrSourceVAOrAddVA() { return {}; }
NOT_BUILT KAZone* QuasarPreset::copyZone(int) const { return {}; }
NOT_BUILT int QuasarPreset::getZoneRootKey(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneLowKey(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneHighKey(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneLowVelocity(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneHighVelocity(int) { return {}; }
NOT_BUILT float QuasarPreset::getZoneVolume(int) { return {}; }
NOT_BUILT float QuasarPreset::getZoneFineTune(int) { return {}; }
NOT_BUILT float QuasarPreset::getZoneCoarseTune(int) { return {}; }
NOT_BUILT float QuasarPreset::getZonePan(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneLoopMode(int) { return {}; }
NOT_BUILT int QuasarPreset::getZoneGroupIndex(int) { return {}; }
NOT_BUILT void QuasarPreset::callZoneDataReaderFunctor(ZoneDataReaderFunctor&) const {}
NOT_BUILT void QuasarPreset::setCurrentZone(int) {}
NOT_BUILT void QuasarPreset::insertZone(KAZone const*, int) {}
NOT_BUILT void QuasarPreset::deleteZone(int) {}
NOT_BUILT void QuasarPreset::setZoneRootKey(int, int) {}
NOT_BUILT void QuasarPreset::setZoneLowKey(int, int) {}
NOT_BUILT void QuasarPreset::setZoneHighKey(int, int) {}
NOT_BUILT void QuasarPreset::setZoneLowVelocity(int, int) {}
NOT_BUILT void QuasarPreset::setZoneHighVelocity(int, int) {}
NOT_BUILT void QuasarPreset::setZoneVolume(int, float) {}
NOT_BUILT void QuasarPreset::setZoneFineTune(int, float) {}
NOT_BUILT void QuasarPreset::setZoneCoarseTune(int, float) {}
NOT_BUILT void QuasarPreset::setZonePan(int, float) {}
NOT_BUILT void QuasarPreset::setZoneLoopMode(int, int) {}
NOT_BUILT void QuasarPreset::setZoneGroup(int, int) {}
NOT_BUILT void QuasarPreset::callZoneDataWriterFunctor(ZoneDataWriterFunctor&) {}
NOT_BUILT int QuasarPreset::getMorphWarpMarkerSource(int) { return {}; }
NOT_BUILT QuasarAudioLib2::WarpPoints* QuasarPreset::getCurrentZoneWarpMarkers() { return {}; }
NOT_BUILT QuasarAudioLib2::WarpPoints* QuasarPreset::getZoneWarpMarkers() const { return {}; }
NOT_BUILT QuasarAudioLib2::WarpPoints* QuasarPreset::getZoneWarpMarkers(int) { return {}; }
NOT_BUILT void QuasarPreset::setZoneWarpMarkers(WarpPoints const&) {}
NOT_BUILT int QuasarPreset::addZoneWarpMarker(double) { return {}; }
NOT_BUILT void QuasarPreset::deleteZoneWarpMarker(int) {}
NOT_BUILT int QuasarPreset::getZoneLoopStartIndex() { return {}; }
NOT_BUILT void QuasarPreset::setZoneLoopStartIndex(int) {}
NOT_BUILT int QuasarPreset::getZoneLoopEndIndex() { return {}; }
NOT_BUILT void QuasarPreset::setZoneLoopEndIndex(int) {}
NOT_BUILT bool QuasarPreset::getZoneLoopCrossfadeOn() { return {}; }
NOT_BUILT void QuasarPreset::setZoneLoopCrossfadeOn(bool) {}
NOT_BUILT float QuasarPreset::getZoneLoopCrossfade() { return {}; }
NOT_BUILT void QuasarPreset::setZoneLoopCrossfade(float) {}
NOT_BUILT void QuasarPreset::callWarpMarkerDataReaderFunctor(WarpMarkerDataFunctor&) const {}
NOT_BUILT void QuasarPreset::callWarpMarkerDataWriterFunctor(WarpMarkerDataFunctor&) {}
NOT_BUILT bool QuasarPreset::initSpectralForSource(bool) { return {}; }
NOT_BUILT bool QuasarPreset::currentSourceHasSpectralData() { return {}; }
NOT_BUILT bool QuasarPreset::hasStandardSpectralMode() { return {}; }
NOT_BUILT std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> QuasarPreset::createNewSpectralData() { return {}; }
NOT_BUILT std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> QuasarPreset::getZoneSpectralData(int) { return {}; }
NOT_BUILT std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> QuasarPreset::copySpectralData(
    std::shared_ptr<ZoneSpectralData> const&)
{
    return {};
}
NOT_BUILT void QuasarPreset::setZoneSpectralData(std::shared_ptr<ZoneSpectralData>&) {}
NOT_BUILT QuasarLoadError QuasarPreset::load(std::string const&, bool, QuasarProgressBarDrawer*) { return {}; }
NOT_BUILT QuasarLoadError QuasarPreset::load(QuasarLoadManager&, QuasarProgressBarDrawer*) { return {}; }
NOT_BUILT bool QuasarPreset::save(std::string const&, bool, bool, bool) { return {}; }
NOT_BUILT bool QuasarPreset::save(QuasarSaveManager&) { return {}; }
NOT_BUILT void QuasarPreset::validatePresetForSave(QuasarSaveManager&) {}
NOT_BUILT void QuasarPreset::getAllFilePaths(std::vector<std::string>&) {}
NOT_BUILT bool QuasarPreset::setAllFilePaths(std::vector<std::string> const&, std::vector<std::string> const&, bool)
{
    return {};
}
NOT_BUILT bool QuasarPreset::saveSource(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadSource(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::saveEffects(std::string const&, bool, bool, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadEffects(std::string const&, int, float) { return {}; }
NOT_BUILT bool QuasarPreset::saveEffect(int, int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadEffect(int, int, bool, std::string const&, EffectType) { return {}; }
NOT_BUILT bool QuasarPreset::saveLfo(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadLfo(int, std::string const&, float&) { return {}; }
NOT_BUILT bool QuasarPreset::saveAhdsr(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadAhdsr(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveMseg(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadMseg(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveSeq(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadSeq(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveEnvFollower(int, std::string const&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadEnvFollower(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveModMap(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadModMap(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveArp(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadArp(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveZone(int, int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadZone(int, int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::saveSnapshot(int, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadSnapshot(int, std::string const&) { return {}; }
NOT_BUILT std::string QuasarPreset::clipboardFilename(std::string const&, std::string const&) { return {}; }
NOT_BUILT bool QuasarPreset::importMidiToSeq(std::string const&, int, bool, bool) { return {}; }
NOT_BUILT bool QuasarPreset::importMidiToArp(std::string const&, int) { return {}; }
NOT_BUILT int QuasarPreset::zpmMaxWrittenPartials(int) { return {}; }
NOT_BUILT bool QuasarPreset::saveSource(int, QuasarSaveManager&, bool) { return {}; }
NOT_BUILT QuasarLoadError QuasarPreset::loadSource(QuasarLoadManager&, int, QuasarProgressBar*, bool) { return {}; }
NOT_BUILT bool QuasarPreset::saveGroup(QuasarSaveManager&, std::shared_ptr<KAZoneGroup> const&) { return {}; }
NOT_BUILT bool QuasarPreset::loadGroup(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT QuasarLoadError QuasarPreset::loadZone(QuasarLoadManager&, int, int, bool) { return {}; }
NOT_BUILT bool QuasarPreset::saveLfo(QuasarSaveManager&, int, bool, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadLfo(QuasarLoadManager&, int, float&, bool, float) { return {}; }
NOT_BUILT bool QuasarPreset::saveAhdsr(QuasarSaveManager&, int, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadAhdsr(QuasarLoadManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveMseg(QuasarSaveManager&, int, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadMseg(QuasarLoadManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveSeq(QuasarSaveManager&, int, bool, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadSeq(QuasarLoadManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveEnvFollower(QuasarSaveManager&, int, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadEnvFollower(QuasarLoadManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveModMap(QuasarSaveManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadModMap(QuasarLoadManager&, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveArp(QuasarSaveManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadArp(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveArps(QuasarSaveManager&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadArps(QuasarLoadManager&) { return {}; }
NOT_BUILT bool QuasarPreset::saveEffects(QuasarSaveManager&, bool, bool, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadEffects(QuasarLoadManager&, float*, int, bool, bool, float) { return {}; }
NOT_BUILT void QuasarPreset::saveEffect(QuasarSaveManager&, int, int, bool) {}
NOT_BUILT bool QuasarPreset::loadEffect(QuasarLoadManager&, bool, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveConvRevEnv(QuasarSaveManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadConvRevEnv(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveConvRevFile(QuasarSaveManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadConvRevFile(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::saveWaveshaperEnv(QuasarSaveManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadWaveshaperEnv(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadEffectsCompatibility(QuasarLoadManager&, float*, int, bool, float) { return {}; }
NOT_BUILT bool QuasarPreset::loadLegacyEffect(QuasarLoadManager&, EffectType, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadLegacyEffect(QuasarLoadManager&, EffectType, int, int const*) { return {}; }
NOT_BUILT void QuasarPreset::updateLegacySVFCutoff() {}
NOT_BUILT void QuasarPreset::updateLegacyMoogGain() {}
NOT_BUILT void QuasarPreset::updateSpectralLegacyFlags() {}
NOT_BUILT void QuasarPreset::updateLegacyNoiseVolume() {}
NOT_BUILT void QuasarPreset::switchOffLegacyArpMode() {}
NOT_BUILT void QuasarPreset::switchArpLegacySource(int) {}
NOT_BUILT float QuasarPreset::getCSValueInInitialState(ControlSignal*) { return {}; }
NOT_BUILT bool QuasarPreset::loadLegacyArp(QuasarLoadManager&, int, int) { return {}; }
NOT_BUILT bool QuasarPreset::loadFakeSeq(QuasarLoadManager&, bool) { return {}; }
NOT_BUILT bool QuasarPreset::loadAutomationMaps(QuasarLoadManager&) { return {}; }
NOT_BUILT bool QuasarPreset::loadMIDIMaps(QuasarLoadManager&) { return {}; }
NOT_BUILT void QuasarPreset::setupLegacyArps(int) {}
NOT_BUILT int QuasarPreset::findMasterArp(ControlSignal*, bool&, float&) { return {}; }
NOT_BUILT int QuasarPreset::findArpSwitches(int, ControlSignal*, float&) { return {}; }
NOT_BUILT int QuasarPreset::convertFilterTypeAfterXDRemoval(int) { return {}; }
NOT_BUILT void QuasarPreset::convertRingModMixParameters() {}
NOT_BUILT void QuasarPreset::convertRingModMixStaticValueAndModulation(int) {}
NOT_BUILT int QuasarPreset::mapLegacyPerformId(int, bool) { return {}; }
NOT_BUILT int QuasarPreset::convertControlSignalIDForSaveOnly(int, int, bool) { return {}; }
NOT_BUILT void QuasarPreset::setControlSignalIdWithinRange(ControlSignal*, int, int, int) {}
NOT_BUILT int QuasarPreset::envFollowerForSource(int) { return {}; }
NOT_BUILT void QuasarPreset::validateEnvFollowerSources() {}
NOT_BUILT bool QuasarPreset::hasNewEnvFollowers() { return {}; }

} // namespace QuasarSharedLib2
