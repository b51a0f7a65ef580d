#include "quasar/audio/voice/QuasarVoice.h"

// Operations that are still to be built: a voice that never plays. The linker prefers any real one; an operation that
// is there needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarAudioLib2 {

NOT_BUILT QuasarVoice::QuasarVoice(VoiceShared&, float) {}
NOT_BUILT QuasarVoice::~QuasarVoice() {}
NOT_BUILT void QuasarVoice::reset(QuasarAudio*, float, QuasarPresetInterface*) {}
NOT_BUILT void QuasarVoice::noteOn(const EngineBlock&, const VoiceNote&, const VoiceStart&) {}
NOT_BUILT void QuasarVoice::retrigger(const EngineBlock&, int, int, const NoteSteps&, bool, bool) {}
NOT_BUILT void QuasarVoice::noteOff(const EngineBlock&, int) {}
NOT_BUILT void QuasarVoice::kill() {}
NOT_BUILT bool QuasarVoice::setGlide(const EngineBlock&, int, float, int, float, int) { return false; }
NOT_BUILT void QuasarVoice::processSources(const EngineBlock&, float*) {}
NOT_BUILT void QuasarVoice::processMainFilters(const EngineBlock&, QuasarVoice* const*, int) {}
NOT_BUILT void QuasarVoice::processOutput(const EngineBlock&) {}
NOT_BUILT float QuasarVoice::getPitch() const { return float(m_iNote) + m_fPitchOffset; }
NOT_BUILT float QuasarVoice::getSignalLevel(int) const { return 0.0f; }
NOT_BUILT int QuasarVoice::getActiveGroupsWithPoly(const KAZoneGroup**) const { return 0; }
NOT_BUILT bool QuasarVoice::hasActiveZoneWithinGroup(const KAZoneGroup*) const { return false; }
NOT_BUILT void QuasarVoice::killVoiceZoneWithinGroup(const KAZoneGroup*) {}
NOT_BUILT int QuasarVoice::getFirstActiveZoneWithinSource(int) const { return -1; }
NOT_BUILT float QuasarVoice::getZoneTime(int, int, QuasarPresetInterface*) const { return -1.0f; }
NOT_BUILT const float* QuasarVoice::getSpectralDisplayData(int, QuasarPresetInterface*, int& iCount) const
{
    iCount = 0;
    return nullptr;
}
NOT_BUILT int QuasarVoice::getAdditiveDisplayData(int, float*, float*) const { return 0; }
NOT_BUILT void QuasarVoice::getModulatorDisplayData(ModType, int, float*, bool) const {}
NOT_BUILT float QuasarVoice::getAhdsrTime(int) const { return 0.0f; }
NOT_BUILT float QuasarVoice::getMsegTime(int) const { return 0.0f; }
NOT_BUILT float QuasarVoice::getSequencerPhase(int) const { return 0.0f; }
NOT_BUILT void QuasarVoice::setModMidiValue(int, int, float) {}
NOT_BUILT void QuasarVoice::setAftertouch(int, float) {}
NOT_BUILT void QuasarVoice::setPitchbendMod(int, float) {}
NOT_BUILT void QuasarVoice::setModWheel(int, float) {}
NOT_BUILT float QuasarVoice::getAftertouch(int) const { return 0.0f; }
NOT_BUILT void QuasarVoice::setPolyMod(int, int, float) {}
NOT_BUILT void QuasarVoice::setAdditiveEffectType(int, int, AdditiveEffectType) {}
NOT_BUILT void QuasarVoice::setSpectralEffectType(int, int, SpectralEffectType) {}
}
