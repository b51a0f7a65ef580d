#include "quasar/audio/engine/QuasarAudio.h"

// Operations that are still to be built. They do nothing; the linker prefers any real one. An operation that is there
// needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarAudioLib2 {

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
}
