/*
 * Gives the preset's motion operations weak bodies that do nothing, so that the program links
 * whether or not a strong definition exists. Each one is replaced on its own when a strong
 * definition with the same signature is linked in, without a duplicate symbol error. The results
 * left here are those of a preset that has no motion.
 */
#include "quasar/sampleinstrument/SampleQuasarPreset.h"

// Recorded motion is still to be built. The linker prefers any real operation;
// one that is there needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarSharedLib2 {

// False means that there is no take to keep, which is also the answer whenever the recorder is
// being armed.
NOT_BUILT bool SampleQuasarPreset::armMotionRecorder(bool) { return {}; }
NOT_BUILT void SampleQuasarPreset::notifyMotionControlMoved(int) {}
NOT_BUILT void SampleQuasarPreset::notifyTouchedNote(bool, int) {}
NOT_BUILT void SampleQuasarPreset::notifyTouchedAmp(bool, int) {}
NOT_BUILT void SampleQuasarPreset::notifyMIDINote() {}
NOT_BUILT void SampleQuasarPreset::releaseRecordMotion() {}
NOT_BUILT void SampleQuasarPreset::stopRecordMotion() {}
NOT_BUILT bool SampleQuasarPreset::isRecordingMotion() { return {}; }
NOT_BUILT void SampleQuasarPreset::recordMotion() {}
NOT_BUILT void SampleQuasarPreset::startRecordMotion() {}
// With false, recordMotion() treats a take as the first, so 64 beats limit it and not the length
// of older curves.
NOT_BUILT bool SampleQuasarPreset::motionRecordDataExists() { return {}; }
NOT_BUILT void SampleQuasarPreset::storeMotionMSEGs() {}
NOT_BUILT void SampleQuasarPreset::clearMotionEnvelopes() {}
NOT_BUILT void SampleQuasarPreset::clearMotionRecordingPartial(int) {}
NOT_BUILT void SampleQuasarPreset::setDepthsOfMotionX() {}
NOT_BUILT void SampleQuasarPreset::setMotionDepthsToZero() {}
NOT_BUILT void SampleQuasarPreset::assignMotionMSEGsToWaveformYTargets() {}
NOT_BUILT void SampleQuasarPreset::setDepthsOfWaveformYTargetsForMotionPlayback(bool) {}
NOT_BUILT void SampleQuasarPreset::setMSEGStartLoopFromParamValue(float) {}
NOT_BUILT void SampleQuasarPreset::setMSEGEndLoopFromParamValue(float) {}
NOT_BUILT void SampleQuasarPreset::setMSEGDurationFromParamValue(float) {}
// Positions and volumes are clamped to 0 to 1, so -1 can't be mistaken for a handle at the edge,
// as 0 could.
NOT_BUILT float SampleQuasarPreset::getMotionXPosForSource(int) { return -1.0f; }
NOT_BUILT float SampleQuasarPreset::getMotionYPosForSource(int) { return -1.0f; }
NOT_BUILT float SampleQuasarPreset::getMotionVolumeForSource(int) { return -1.0f; }
// Zero is the start of the time line, a valid place for the playhead.
NOT_BUILT float SampleQuasarPreset::getMotionDurationPos() { return {}; }

} // namespace QuasarSharedLib2
