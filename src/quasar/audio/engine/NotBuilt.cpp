#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/engine/QuasarAudio.h"

// Operations that are still to be built. They do nothing; the linker prefers any real one. An operation that is there
// needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarAudioLib2 {

NOT_BUILT void QuasarArpeggiator::reset() {}
NOT_BUILT void QuasarArpeggiator::clearState() {}
NOT_BUILT void QuasarArpeggiator::updateArpStatus(int, const EngineBlock&, bool) {}
NOT_BUILT void QuasarArpeggiator::processNoteOnMidiEvent(int, const EngineBlock&, const HeldNote&, int, bool) {}
NOT_BUILT void QuasarArpeggiator::processNoteOffMidiEvent(int, bool) {}
NOT_BUILT void QuasarArpeggiator::allNotesOff(int, const EngineBlock&, QuasarVoiceManager&, int) {}
NOT_BUILT void QuasarArpeggiator::switchOffSustain(int, const EngineBlock&, QuasarVoiceManager&, int) {}
NOT_BUILT void QuasarArpeggiator::advanceArpSequencers(int, const EngineBlock&, QuasarVoiceManager&) {}
NOT_BUILT void QuasarArpeggiator::process(int, const EngineBlock&, QuasarVoiceManager&, const bool*) {}
NOT_BUILT float QuasarArpeggiator::getArpSequencerPhase(int) const { return 0.0f; }

NOT_BUILT void QuasarAudio::triggerGlobalMods(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::triggerGlobalAhdsrs(const EngineBlock&, bool) {}
NOT_BUILT void QuasarAudio::advanceGlobalAhdsrs(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::triggerGlobalMsegs(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::advanceGlobalMsegs(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::switchToSnapshot(int) {}
NOT_BUILT void QuasarAudio::sendParameterValueToHost(QuasarParamID) {}
NOT_BUILT void QuasarAudio::resetGlobalMods(QuasarPresetInterface*) {}
NOT_BUILT void QuasarAudio::stepPerformControls(const EngineBlock& block, bool)
{
    m_PerformVolume.Snap(block.m_Preset.getFloatParamValue(kPerVol));
}
NOT_BUILT void QuasarAudio::advanceGlobalMods(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::readFollowerParams(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::followModulators(const EngineBlock&) {}
NOT_BUILT void QuasarAudio::followAudio(const EngineBlock&, FollowerTap, const float*, const float*) {}
NOT_BUILT void QuasarAudio::followVoices(const EngineBlock&) {}

NOT_BUILT void QuasarAudio::resetControllers() {}
NOT_BUILT void QuasarAudio::processEvents(const EngineBlock& block, int iEvents, const QuasarMidiEvent* pEvents)
{
    for (const QuasarMidiEvent* p = pEvents; p != pEvents + iEvents; ++p) {
        const int iOffset = int(p->sampleOffset);
        if (p->status == 0x90 && p->data2)
            m_Voices.processNoteOnMidiEvent(block, { m_uNotes++, p->data1, p->pitchOffset, p->data2, p->channel, true },
                                            iOffset);
        else if (p->status == 0x90 || p->status == 0x80)
            m_Voices.processNoteOffMidiEvent(block, p->data1, iOffset, p->channel);
        else if (p->status == 0xb0 && p->data1 == 64)
            m_Voices.setSustain(block, p->data2, iOffset);
    }
}
NOT_BUILT void QuasarAudio::stepMidiControllers(bool) {}
NOT_BUILT void QuasarAudio::smoothPitchBend(bool, bool) {}

NOT_BUILT float QuasarAudio::getZoneTime() { return -1.0f; }
NOT_BUILT float QuasarAudio::getAhdsrTime() { return -1.0f; }
NOT_BUILT float QuasarAudio::getMsegTime() { return -1.0f; }
NOT_BUILT float QuasarAudio::getSequencerPhase() { return 0.0f; }
NOT_BUILT float QuasarAudio::getArpSequencerPhase(int) { return 0.0f; }
NOT_BUILT float QuasarAudio::getCurrentVoiceTime(int) { return -1.0f; }
NOT_BUILT float QuasarAudio::getSignalLevel(int) { return 0.0f; }
NOT_BUILT int QuasarAudio::getAdditiveDisplayData(int, float*, float*) { return 0; }
NOT_BUILT const float* QuasarAudio::getSpectralDisplayData(int, int& iCount)
{
    iCount = 0;
    return nullptr;
}
NOT_BUILT bool QuasarAudio::getModulatorDisplayData(ModType, int, float*, float*) { return false; }
NOT_BUILT float QuasarAudio::getCurrentModValue(ModType, int) { return -1.0f; }

NOT_BUILT void QuasarVoiceManager::setPitchbendMod(int, float) {}
NOT_BUILT void QuasarVoiceManager::setAftertouch(int, float) {}
NOT_BUILT void QuasarVoiceManager::setModWheel(int, float) {}
NOT_BUILT void QuasarVoiceManager::setModMidiValue(int, int, float) {}
NOT_BUILT float QuasarVoiceManager::setPolytouch(float, int) { return 0.0f; }
NOT_BUILT void QuasarVoiceManager::setPolyMod(int, int, float) {}
}
