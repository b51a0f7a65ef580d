#include "quasar/audio/voice/QuasarVoice.h"

// What elements will do that are still to be built. The linker prefers any real one; an operation that is there needs
// no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarAudioLib2 {

NOT_BUILT FormantFilters* QuasarVoice::formants(int) { return nullptr; }
NOT_BUILT int QuasarVoice::getAdditiveDisplayData(int, float*, float*) const { return 0; }
NOT_BUILT void QuasarVoice::setAdditiveEffectType(int, int, AdditiveEffectType) {}
}
