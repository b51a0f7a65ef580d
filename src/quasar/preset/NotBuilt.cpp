#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAsset.h"

// Operations that are still to be built. They answer as if there were nothing; the linker prefers any real one. An
// operation that is there needs no line here.
#define NOT_BUILT __attribute__((weak))

namespace QuasarSharedLib2 {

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

} // namespace QuasarSharedLib2
